// Lists and trees of panes, whose rows are dragged while pages are drawn.
#pragma once

#include <QGuiApplication>
#include <QKeyEvent>
#include <QTimer>

#include "platform/busy.h"

/// Begins a drag only when no drawing is under way: a drag runs a loop of its own, which would keep the drawing, and
/// with it the drop, waiting.
template <class View>
class CalmDrag : public View {
 protected:
  // The key marks all rows here, not the text of the page: the Delete key that follows is for the rows, too.
  bool event(QEvent* event) override {
    if (event->type() == QEvent::ShortcutOverride && static_cast<QKeyEvent*>(event)->matches(QKeySequence::SelectAll)) {
      event->accept();
      return true;
    }
    return View::event(event);
  }
  void startDrag(Qt::DropActions actions) override {
    waiting_ = CBusyScope::busy();
    if (!waiting_) return View::startDrag(actions);
    CInputWatch::Interrupt();
    QTimer::singleShot(10, this, [this, actions] {
      waiting_ = false;
      if (QGuiApplication::mouseButtons() & Qt::LeftButton) startDrag(actions);
    });
  }
  void mouseMoveEvent(QMouseEvent* event) override {
    if (!waiting_) View::mouseMoveEvent(event);
  }

 private:
  bool waiting_ = false;
};
