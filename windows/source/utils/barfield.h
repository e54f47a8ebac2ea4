// A field of a toolbar: a click marks all of it, so that typing replaces what stood there, and Escape gives that back.
#pragma once

#include <QKeyEvent>
#include <QLineEdit>
#include <QMainWindow>
#include <QTimer>

class BarField : public QLineEdit {
 protected:
  void focusInEvent(QFocusEvent* event) override {
    QLineEdit::focusInEvent(event);
    before_ = text();
    QTimer::singleShot(0, this, [this] {  // the press itself still places the caret
      if (hasFocus()) selectAll();
    });
  }
  // The next keys are for the pages again. In a dialog Escape is for the dialog.
  void keyPressEvent(QKeyEvent* event) override {
    const auto* frame = qobject_cast<QMainWindow*>(window());
    if (event->key() != Qt::Key_Escape || !frame) return QLineEdit::keyPressEvent(event);
    setText(before_);
    frame->centralWidget()->setFocus();
  }

 private:
  QString before_;
};
