// A field of a toolbar: a click marks all of it, so that typing replaces what stood there.
#pragma once

#include <QLineEdit>
#include <QTimer>

class BarField : public QLineEdit {
 protected:
  void focusInEvent(QFocusEvent* event) override {
    QLineEdit::focusInEvent(event);
    QTimer::singleShot(0, this, &QLineEdit::selectAll);  // the press itself still places the caret
  }
};
