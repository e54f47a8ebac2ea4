// What the window shows while no document is open: the files that were used last, and how to open another one.
#pragma once

#include <QWidget>

class CMainFrame;
class QVBoxLayout;

class StartPage : public QWidget {
 public:
  explicit StartPage(CMainFrame& frame);

 protected:
  void showEvent(QShowEvent* event) override;

 private:
  void listFiles();

  CMainFrame& frame_;
  QVBoxLayout* files_;
};
