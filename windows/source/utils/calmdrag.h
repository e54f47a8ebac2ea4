// Lists and trees whose rows are dragged while pages are drawn.
#pragma once

#include <QGuiApplication>
#include <QTimer>

#include "platform/busy.h"

/// Begins a drag only when no drawing is under way: a drag runs a loop of its own, which would keep the drawing, and
/// with it the drop, waiting.
template <class View>
class CalmDrag : public View {
 protected:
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
