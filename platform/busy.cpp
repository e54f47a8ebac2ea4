#include "platform/busy.h"

#include <QApplication>
#include <QKeyEvent>
#include <QWheelEvent>
#include <QWindow>
#include <utility>

namespace {

constexpr int kPollInterval = 30;  // milliseconds between two looks at the event queue
constexpr int kPollDuration = 20;  // milliseconds that one look may take

int depth = 0;
CInputWatch* currentWatch = nullptr;

bool isInput(QEvent::Type type) {
  switch (type) {
    case QEvent::KeyPress:
    case QEvent::KeyRelease:
    case QEvent::ShortcutOverride:
    case QEvent::Shortcut:
    case QEvent::MouseButtonPress:
    case QEvent::MouseButtonRelease:
    case QEvent::MouseButtonDblClick:
    case QEvent::MouseMove:
    case QEvent::Wheel:
    case QEvent::ContextMenu:
    case QEvent::DragEnter:
    case QEvent::DragMove:
    case QEvent::Drop:
    case QEvent::Close:
    case QEvent::TouchBegin:
    case QEvent::TabletPress:
      return true;
    default:
      return false;
  }
}

bool belongsTo(const QObject* object, const QWidget* window) {
  if (const auto* widget = qobject_cast<const QWidget*>(object)) return widget->window() == window;
  if (const auto* native = qobject_cast<const QWindow*>(object)) return native == window->windowHandle();
  return false;
}

}  // namespace

bool CBusyScope::busy() {
  return depth > 0;
}

CBusyScope::CBusyScope(QWidget& window) : window_(&window) {
  ++depth;
  last_.start();
  qApp->installEventFilter(this);
}

CBusyScope::~CBusyScope() {
  --depth;
}

bool CBusyScope::Poll() {
  if (!stop_ && last_.elapsed() >= kPollInterval) {
    QCoreApplication::processEvents(QEventLoop::AllEvents, kPollDuration);
    last_.restart();
  }
  return stop_;
}

bool CBusyScope::eventFilter(QObject* watched, QEvent* event) {
  if (!isInput(event->type())) return false;
  if (window_ && belongsTo(watched, window_)) {
    if (event->type() == QEvent::KeyPress && static_cast<QKeyEvent*>(event)->key() == Qt::Key_Escape) {
      stop_ = true;
      return true;
    }
    return false;
  }
  if (event->type() == QEvent::Close) event->ignore();
  return true;
}

// ---- Work that input interrupts

CInputWatch::CInputWatch() {
  ++depth;
  currentWatch = this;
  qApp->installEventFilter(this);
}

CInputWatch::~CInputWatch() {
  --depth;
  currentWatch = nullptr;
  for (Kept& kept : kept_) {
    if (kept.receiver) QCoreApplication::postEvent(kept.receiver, kept.event.release());
  }
  for (std::function<void()>& command : commands_)
    QMetaObject::invokeMethod(
        qApp, [command = std::move(command)] { RunBetween(command); }, Qt::QueuedConnection);
}

void CInputWatch::RunBetween(std::function<void()> command) {
  if (!currentWatch) return command();
  currentWatch->commands_.push_back(std::move(command));
  Interrupt();
}

void CInputWatch::Interrupt() {
  if (currentWatch) currentWatch->stop_ = true;
}

bool CInputWatch::Poll() {
  QCoreApplication::processEvents(QEventLoop::AllEvents, kPollDuration);
  return stop_;
}

bool CInputWatch::eventFilter(QObject* watched, QEvent* event) {
  switch (event->type()) {
    case QEvent::KeyPress:
    case QEvent::KeyRelease:
    case QEvent::Shortcut:
    case QEvent::MouseButtonPress:
    case QEvent::MouseButtonRelease:
    case QEvent::MouseButtonDblClick:
    case QEvent::ContextMenu:
    case QEvent::TouchBegin:
    case QEvent::TabletPress:
    case QEvent::Close:
      kept_.push_back({watched, std::unique_ptr<QEvent>(event->clone())});
      break;
    case QEvent::Wheel:
      if (!(static_cast<QWheelEvent*>(event)->modifiers() & Qt::ControlModifier)) return false;
      kept_.push_back({watched, std::unique_ptr<QEvent>(event->clone())});
      break;
    case QEvent::DragEnter:  // these only ask whether the drop will be taken; the work has ended when it comes
    case QEvent::DragMove:
      stop_ = true;
      return false;
    case QEvent::Drop:
      event->ignore();
      break;
    default:
      return false;
  }
  if (event->type() == QEvent::Close) event->ignore();
  stop_ = true;
  return true;
}
