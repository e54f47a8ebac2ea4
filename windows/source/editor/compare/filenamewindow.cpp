/*
 * Keeps a small label with a file's name near the lower left corner of a page canvas and moves it
 * when the viewport is resized. GetCovered finds the label again by the object name that the
 * constructor sets, so both must use the same one.
 */
#include "editor/compare/filenamewindow.h"

#include <QEvent>
#include <algorithm>

#include "sevo/view/pagecanvas.h"

static constexpr char kName[] = "FileName";

CFileNameWindow::CFileNameWindow(const PageCanvas& canvas, const QString& name) : QLabel(name, canvas.viewport()) {
  setObjectName(kName);
  setAttribute(Qt::WA_TransparentForMouseEvents);
  setFocusPolicy(Qt::NoFocus);
  setTextFormat(Qt::PlainText);
  setAutoFillBackground(true);
  setBackgroundRole(QPalette::Window);
  setFrameShape(QFrame::Box);
  setMargin(4);
  parentWidget()->installEventFilter(this);
  place();
  show();
}

bool CFileNameWindow::eventFilter(QObject*, QEvent* event) {
  if (event->type() == QEvent::Resize) place();
  return false;
}

QRect CFileNameWindow::GetCovered(const PageCanvas& canvas) {
  const auto* name = canvas.viewport()->findChild<QWidget*>(kName);
  return name ? QRect(name->mapToGlobal(QPoint()), name->size()) : QRect();
}

void CFileNameWindow::place() {
  constexpr int kFromEdge = 20;
  const QSize room = parentWidget()->size();
  // A view 30 pixels wide leaves max(30 - 40, 0) = 0 here, not a negative width.
  const QSize size = sizeHint().boundedTo({std::max(room.width() - 2 * kFromEdge, 0), room.height()});
  setGeometry({{kFromEdge, room.height() - kFromEdge - size.height()}, size});
}
