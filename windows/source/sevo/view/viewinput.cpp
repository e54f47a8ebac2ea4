// What the mouse and the keys do in the page view.
#include <QApplication>
#include <QDesktopServices>
#include <QFile>
#include <QMouseEvent>
#include <QPainter>
#include <QRubberBand>
#include <QScrollBar>
#include <QSvgRenderer>
#include <QToolTip>
#include <QUrl>
#include <algorithm>
#include <cmath>

#include "dkd/form/dkannotlist.h"
#include "dkd/form/dklink.h"
#include "dkd/object/dknames.h"
#include "sevo/document/document.h"
#include "sevo/view/view.h"

namespace {
constexpr int kEdgeInterval = 50;  // milliseconds between steps of scrolling
const DKName kTooltip = dkNameCreate("TU");
}  // namespace

static DKLink linkAt(const CTalvekSevoView& view, DKDoc* doc, QPoint client);

void CTalvekSevoView::SetToolMode(int tool) {
  const bool sameObjects = tool != tool_ && usesSelection(tool_) && usesSelection(tool);
  if (ViewTool* before = currentTool(); before && !sameObjects) before->Leave();
  const bool clipsBefore = showsClips(tool_);
  tool_ = tool;
  if (showsClips(tool) != clipsBefore) {
    pictures_.ShowClips(showsClips(tool));
    Redraw();
  }
  delete band_;
  band_ = nullptr;
  panning_ = false;
  updateCursor(viewport()->mapFromGlobal(QCursor::pos()));
}

void CTalvekSevoView::mousePressEvent(QMouseEvent* event) {
  if (toolTakes(*event)) return;
  pressed_ = event->position().toPoint();
  pressedScroll_ = GetScrollPosition();
  moved_ = false;
  panning_ = event->button() == Qt::MiddleButton || (event->button() == Qt::LeftButton && tool_ == HandTool);
  if (event->button() == Qt::LeftButton && marksArea(tool_)) {
    band_ = new QRubberBand(QRubberBand::Rectangle, viewport());
    band_->setGeometry(QRect(pressed_, QSize()));
  }
  if (event->button() == Qt::LeftButton && tool_ == HandTool) press(pressed_);
  updateCursor(pressed_);
}

void CTalvekSevoView::mouseMoveEvent(QMouseEvent* event) {
  watchEdges(*event);
  if (toolTakes(*event)) return;
  const QPoint place = event->position().toPoint();
  moved_ |= event->buttons() && (place - pressed_).manhattanLength() >= QApplication::startDragDistance();
  if (panning_ && moved_) {
    SetScrollPosition(pressedScroll_ - (place - pressed_));
  } else if (band_ && moved_) {
    band_->setGeometry(QRect(pressed_ + pressedScroll_ - GetScrollPosition(), place).normalized());
    band_->show();
  } else {
    updateCursor(place);
  }
}

// What is dragged out of the window takes the page along, the faster the farther it is.
void CTalvekSevoView::watchEdges(const QMouseEvent& event) {
  const bool outside = (event.buttons() & Qt::LeftButton) && !panning_ && (band_ || currentTool()) &&
                       !viewport()->rect().contains(event.position().toPoint());
  if (outside && !edgeTimer_.isActive()) edgeTimer_.start(kEdgeInterval);
  if (!outside) edgeTimer_.stop();
}

void CTalvekSevoView::scrollAtEdge() {
  const QPoint place = viewport()->mapFromGlobal(QCursor::pos());
  const QRect window = viewport()->rect();
  const auto beyond = [](int at, int low, int high) { return at < low ? at - low : std::max(at - high, 0); };
  const QPoint step(beyond(place.x(), window.left(), window.right()), beyond(place.y(), window.top(), window.bottom()));
  if (step.isNull() || !(QApplication::mouseButtons() & Qt::LeftButton)) return edgeTimer_.stop();
  SetScrollPosition(GetScrollPosition() + step / 2);
  QMouseEvent move(QEvent::MouseMove, place, viewport()->mapToGlobal(place), Qt::NoButton, Qt::LeftButton,
                   QApplication::keyboardModifiers());
  mouseMoveEvent(&move);
}

void CTalvekSevoView::mouseReleaseEvent(QMouseEvent* event) {
  edgeTimer_.stop();
  if (toolTakes(*event)) return;
  const QPoint place = event->position().toPoint();
  const bool click = !moved_ && event->button() == Qt::LeftButton;
  panning_ = false;
  release();
  if (band_) {
    const QRect marked = band_->geometry();
    delete std::exchange(band_, nullptr);
    if (moved_)
      areaMarked(marked);
    else if (tool_ == ZoomTool)
      zoomAbout(place, event->modifiers() & Qt::ControlModifier ? 1 / kZoomStep : kZoomStep);
  }
  updateCursor(place);
  if (click && tool_ == HandTool && !followLink(place)) showTip(place);
}

bool CTalvekSevoView::toolTakes(QMouseEvent& event) {
  ViewTool* tool = currentTool();
  if (!tool || panning_ || !tool->OnMouse(event)) return false;
  updateCursor(event.position().toPoint());
  return true;
}

void CTalvekSevoView::areaMarked(const QRect& client) {
  const QRect marked = client.translated(GetScrollPosition());
  if (tool_ == ZoomTool) return ZoomToRect(marked);
  const int page = column_.At(marked.center().y());
  if (page < 0) return;
  const QRect part = marked & column_.page(page);
  if (part.width() < 4 || part.height() < 4) return;
  const QRectF area(column_.ToPage(page, part.topLeft()), column_.ToPage(page, part.bottomRight() + QPoint(1, 1)));
  Q_EMIT AreaMarked(tool_, page, area.normalized());
}

// A notch of the wheel is 120; touch pads send less at a time.
void CTalvekSevoView::wheelEvent(QWheelEvent* event) {
  if (event->modifiers() & Qt::ControlModifier) {
    zoomAbout(event->position().toPoint(), std::pow(1.2, event->angleDelta().y() / 120.0));
  } else if (event->modifiers() & Qt::ShiftModifier) {
    horizontalScrollBar()->setValue(horizontalScrollBar()->value() - event->angleDelta().y());
  } else {
    const QPoint pixels = event->pixelDelta().isNull() ? event->angleDelta() : event->pixelDelta();
    SetScrollPosition(GetScrollPosition() - pixels);
  }
  event->accept();
}

bool CTalvekSevoView::viewportEvent(QEvent* event) {
  if (event->type() == QEvent::ToolTip) {
    if (!showTip(static_cast<QHelpEvent*>(event)->pos())) QToolTip::hideText();
    return true;
  }
  if (event->type() == QEvent::NativeGesture) {
    const auto* gesture = static_cast<QNativeGestureEvent*>(event);
    if (gesture->gestureType() == Qt::ZoomNativeGesture) {
      zoomAbout(gesture->position().toPoint(), 1 + gesture->value());
      return true;
    }
  }
  return QAbstractScrollArea::viewportEvent(event);
}

void CTalvekSevoView::keyPressEvent(QKeyEvent* event) {
  if (ViewTool* tool = currentTool(); tool && tool->OnKey(*event)) return;
  QScrollBar* bar = verticalScrollBar();
  switch (event->key()) {
    case Qt::Key_Up:
      bar->triggerAction(QScrollBar::SliderSingleStepSub);
      break;
    case Qt::Key_Down:
      bar->triggerAction(QScrollBar::SliderSingleStepAdd);
      break;
    case Qt::Key_PageUp:
      turnWindow(-1);
      break;
    case Qt::Key_PageDown:
      turnWindow(1);
      break;
    case Qt::Key_Space:
      turnWindow(event->modifiers() & Qt::ShiftModifier ? -1 : 1);
      break;
    case Qt::Key_Left:
      GoToPageIndex(current_ - 1);
      break;
    case Qt::Key_Right:
      GoToPageIndex(current_ + 1);
      break;
    case Qt::Key_Home:
      JumpToPage(0);
      break;
    case Qt::Key_End:
      JumpToPage(column_.count() - 1);
      break;
    case Qt::Key_Escape:
      SetToolMode(tool_);
      break;
    default:
      QAbstractScrollArea::keyPressEvent(event);
  }
}

// A letter is typed where there is a caret, though it may be the key of a command too.
bool CTalvekSevoView::event(QEvent* event) {
  const ViewTool* tool = event->type() == QEvent::ShortcutOverride ? currentTool() : nullptr;
  if (tool && tool->TakesKey(*static_cast<QKeyEvent*>(event))) {
    event->accept();
    return true;
  }
  return QAbstractScrollArea::event(event);
}

void CTalvekSevoView::inputMethodEvent(QInputMethodEvent* event) {
  ViewTool* tool = currentTool();
  if (!tool || !tool->OnInputMethod(*event)) QAbstractScrollArea::inputMethodEvent(event);
}

QVariant CTalvekSevoView::inputMethodQuery(Qt::InputMethodQuery query) const {
  const ViewTool* tool = currentTool();
  const QVariant answer = tool ? tool->GetInputState(query) : QVariant();
  if (answer.isValid()) return answer;
  return query == Qt::ImEnabled ? QVariant(false) : QAbstractScrollArea::inputMethodQuery(query);
}

// ---- Notes and other annotations

DKDict* CTalvekSevoView::annotAt(QPoint client, int& page) const {
  Point point;
  page = drawing_ ? -1 : PointToPageSpace(client, point);
  if (page < 0) return nullptr;
  return dkPageFindAnnotAt(dkDocGetPage(document_.GetDKDoc(), page), point, zoom_ * 72 / logicalDpiX());
}

void CTalvekSevoView::press(QPoint client) {
  int page = -1;
  const DKDict* annot = annotAt(client, page);
  if (!annot || !dkAnnotHasPressedLook(annot)) return;
  pressedAnnot_ = annot;
  pressedPage_ = page;
  RedrawPage(page);
}

void CTalvekSevoView::release() {
  if (std::exchange(pressedAnnot_, nullptr)) RedrawPage(pressedPage_);
}

// What somebody wrote there, or where a link leads.
bool CTalvekSevoView::showTip(QPoint client) {
  static constexpr qsizetype kLongest = 2000;
  int page = -1;
  const DKDict* annot = annotAt(client, page);
  if (page < 0) return false;
  const bool field = annot && dkDictGetName(annot, DKN.Subtype) == DKN.Widget;
  const QString author = annot && !field ? QString::fromStdU16String(dkAnnotGetTitle(annot)) : QString();
  QString text = QString::fromStdU16String(field   ? dkString2ichar(dkDictGet(annot, kTooltip).asString())
                                           : annot ? dkAnnotGetContents(annot)
                                                   : istr());
  const DKLink link = annot ? DKLink() : linkAt(*this, document_.GetDKDoc(), client);
  if (link.kind != DKLink::Place) text += QString::fromStdString(link.target);
  if (text.trimmed().isEmpty()) return false;
  if (text.size() > kLongest) text = text.first(kLongest) + QChar(0x2026);
  text = text.toHtmlEscaped().replace(u'\r', QStringLiteral("<br>")).replace(u'\n', QStringLiteral("<br>"));
  if (!author.isEmpty()) text.prepend(QStringLiteral("<b>%1</b><br>").arg(author.toHtmlEscaped()));
  // Notes are wrapped to a handy width, addresses are not.
  text = QStringLiteral("<p style='white-space:%1'>%2</p>").arg(annot ? "normal" : "pre", text);
  QToolTip::showText(viewport()->mapToGlobal(client), text, viewport());
  return true;
}

// ---- Links

static DKLink linkAt(const CTalvekSevoView& view, DKDoc* doc, QPoint client) {
  Point point;
  const int index = view.PointToPageSpace(client, point);
  return index < 0 ? DKLink() : dkPageFindLink(dkDocGetPage(doc, index), point);
}

bool CTalvekSevoView::followLink(QPoint client) {
  const DKLink link = linkAt(*this, document_.GetDKDoc(), client);
  FollowLink(link);
  return link.kind != DKLink::None;
}

void CTalvekSevoView::FollowLink(const DKLink& link) {
  if (link.kind == DKLink::Place)
    ShowDest(link.dest);
  else if (link.kind != DKLink::None)
    Q_EMIT LinkActivated(QString::fromStdString(link.target), link.kind == DKLink::File);
}

void CTalvekSevoView::ShowDest(const DKDest& dest) {
  const DKPage* page = dkDocGetPage(document_.GetDKDoc(), dest.page);
  if (!page) return;
  RememberPlace();
  const DKMatrix shown = dkPageGetMatrix(page);
  current_ = dest.page;
  switch (dest.fit) {
    case DKDest::Page:
      SetZoom(0, FitPage);
      break;
    case DKDest::Width:
      SetZoom(0, FitWidth);
      break;
    case DKDest::VisibleWidth:
      SetZoom(0, FitVisible);
      break;
    case DKDest::Position:
      if (dest.zoom > 0) SetZoom(dest.zoom * logicalDpiX() / 72, Custom);
      break;
    case DKDest::Rectangle: {
      const Point a = dkPointTransform({dest.view.left, dest.view.bottom}, shown);
      const Point b = dkPointTransform({dest.view.right, dest.view.top}, shown);
      const QRectF place(column_.FromPage(dest.page, {a.x, a.y}), column_.FromPage(dest.page, {b.x, b.y}));
      ZoomToRect(place.normalized().toRect());
      RememberPlace();
      return;
    }
  }
  const Point corner = dkPointTransform({dest.left, dest.top}, shown);
  const QPoint place = column_.FromPage(dest.page, {corner.x, corner.y}).toPoint();
  SetScrollPosition({dest.hasLeft ? place.x() : GetScrollPosition().x(),
                     dest.hasTop ? place.y() : column_.page(dest.page).top() - PageColumn::kMargin});
  current_ = dest.page;
  RememberPlace();
  Q_EMIT PositionChanged();
}

// A lens in black with a white edge, to be seen on every page.
static QCursor lensCursor(const char* icon) {
  constexpr int kSize = 28, kMiddle = 12;
  QFile file(QStringLiteral(":/icons/%1.svg").arg(icon));
  const QByteArray svg = file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
  QPixmap picture(kSize, kSize);
  picture.fill(Qt::transparent);
  QPainter painter(&picture);
  for (const auto& [colour, width] : {std::pair("white", "4"), std::pair("black", "1.6")}) {
    QByteArray drawn = svg;
    drawn.replace("currentColor", colour).replace("stroke-width=\"1.6\"", "stroke-width=\"" + QByteArray(width) + '"');
    QSvgRenderer(drawn).render(&painter);
  }
  painter.end();
  return QCursor(picture, kMiddle, kMiddle);
}

void CTalvekSevoView::updateCursor(QPoint client) {
  if (tool_ == ZoomTool && !panning_) {
    static const QCursor in = lensCursor("zoom-in"), out = lensCursor("zoom-out");
    viewport()->setCursor(QApplication::keyboardModifiers() & Qt::ControlModifier ? out : in);
    return;
  }
  Qt::CursorShape shape = Qt::ArrowCursor;
  if (panning_)
    shape = Qt::ClosedHandCursor;
  else if (const ViewTool* tool = currentTool())
    shape = tool->GetCursor();
  else if (marksArea(tool_))
    shape = Qt::CrossCursor;
  else if (tool_ == HandTool && column_.count())
    shape = !drawing_ && linkAt(*this, document_.GetDKDoc(), client).kind != DKLink::None ? Qt::PointingHandCursor
                                                                                          : Qt::OpenHandCursor;
  if (viewport()->cursor().shape() != shape) viewport()->setCursor(shape);
}
