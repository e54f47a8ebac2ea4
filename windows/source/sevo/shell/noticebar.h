// A strip above the pages with what the user should know about the document, such as that it cannot be changed. It asks
// for nothing and stops nobody; a click on its cross takes it away.
#pragma once

#include <QFrame>
#include <QStringList>

class QLabel;
class QPushButton;

class NoticeBar : public QFrame {
 public:
  NoticeBar();
  /// Notices stand below one another; one that is shown already is not repeated. A command that helps gets a button.
  void Add(const QString& text, int command = 0);
  void Clear();

 protected:
  void paintEvent(QPaintEvent* event) override;

 private:
  QLabel* text_;
  QPushButton* help_;
  int command_ = 0;
  QStringList notices_;
};
