// The name of the file that a page view shows, in its lower left corner. Takes neither mouse nor keyboard.
#pragma once

#include <QLabel>

class PageCanvas;

class CFileNameWindow : public QLabel {
 public:
  CFileNameWindow(const PageCanvas& canvas, const QString& name);
  /// What such a name covers of the screen; empty when the view has none.
  static QRect GetCovered(const PageCanvas& canvas);

 protected:
  bool eventFilter(QObject* watched, QEvent* event) override;

 private:
  void place();
};
