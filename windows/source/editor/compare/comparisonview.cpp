/*
 * Shows the other version in a canvas of its own and keeps it level with the open view. Zoom comes
 * from the open view, while scrolling works both ways: follow() moves this canvas after the open
 * one, lead() does the reverse, and both use align(), which asks the anchors for the matching
 * height. While aligning_ is set, the Scrolled signals that this causes don't start the opposite
 * move. The mouse pans or zooms here according to the tool of the open view.
 */
#include "editor/compare/comparisonview.h"

#include <QMouseEvent>
#include <QRubberBand>
#include <QScopedValueRollback>
#include <algorithm>
#include <cmath>

#include "commandnames.h"
#include "dkd/document/dkdoc.h"
#include "editor/compare/filenamewindow.h"
#include "platform/resource.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"

CComparisonView::CComparisonView(std::shared_ptr<DKDoc> doc, CTalvekSevoView& open) : PageCanvas(nullptr), open_(open) {
  setFocusPolicy(Qt::NoFocus);
  viewport()->setMouseTracking(true);
  setAccessibleName(translated("Other document"));
  connect(this, &PageCanvas::Scrolled, this, &CComparisonView::lead);
  // Two filters are needed: the viewport reports its moves and sizes for standLevel(), the view
  // itself its keys for the cursor.
  open.viewport()->installEventFilter(this);
  open.installEventFilter(this);
  connect(&open, &PageCanvas::Scrolled, this, &CComparisonView::follow);
  connect(&open, &CTalvekSevoView::PositionChanged, this, &CComparisonView::follow);
  connect(&open, &PageCanvas::Redrawn, this, &PageCanvas::Redraw);
  connect(&open, &CTalvekSevoView::ToolChanged, this,
          [this] { updateCursor(viewport()->mapFromGlobal(QCursor::pos())); });
  SetDocument(std::move(doc));
}

CComparisonView::~CComparisonView() = default;

void CComparisonView::SetDocument(std::shared_ptr<DKDoc> doc) {
  // Drawing stops and the old pictures go before doc_ is replaced, because the assignment may free
  // the old document. Anchors belong to one pair of documents, so they fall back to page beside
  // page until new ones are set.
  stopDrawing();
  pictures_.DropAll();
  doc_ = std::move(doc);
  measurePages();
  arrange(open_.column().zoom());
  SetAnchors({});
}

void CComparisonView::Leave() {
  stopDrawing();
  gone_ = true;
  hide();
}

void CComparisonView::SetAnchors(std::span<const VNKAnchor> anchors) {
  if (anchors.empty())
    anchors_.Set(column(), open_.column());
  else
    anchors_.Set(anchors, doc_.get(), open_.GetDKPage(0)->doc);
  follow();
}

DKAnnotView CComparisonView::looks() const {
  DKAnnotView looks;
  // Turns the column's pixels per point into a scale where 1 is natural size: at 96 dpi a column
  // zoom of 4/3 gives 1.
  looks.zoom = column().zoom() * 72 / logicalDpiX();
  return looks;
}

// ---- In step

// Beside each other the pages begin at one height, though those of the open document may have a ruler above them.
void CComparisonView::standLevel() {
  const bool beside = y() == open_.y();
  // With a frame of 1 and a ruler of 20 pixels the open viewport begins at 21, which gives a
  // margin of 20 here. When the views don't start at the same height, no margin is needed.
  setViewportMargins(0, beside ? open_.viewport()->y() - open_.frameWidth() : 0, 0, 0);
}

bool CComparisonView::eventFilter(QObject* object, QEvent* event) {
  // Others also come while the open document's view is being taken down, and nobody may ask it for anything then.
  const bool moves = event->type() == QEvent::Move || event->type() == QEvent::Resize;
  if (moves && object == open_.viewport()) standLevel();
  const bool isKey = event->type() == QEvent::KeyPress || event->type() == QEvent::KeyRelease;
  if (isKey && object == &open_)  // Ctrl changes what the lens does
    updateCursor(viewport()->mapFromGlobal(QCursor::pos()), static_cast<QKeyEvent*>(event)->modifiers());
  return PageCanvas::eventFilter(object, event);
}

void CComparisonView::follow() {
  if (aligning_ || open_.column().count() == 0) return;
  const QScopedValueRollback<bool> scope(aligning_, true);
  // The zoom has to be equal before align(), which reckons with the positions of both columns.
  if (column().zoom() != open_.column().zoom()) arrange(open_.column().zoom());
  align(*this, open_);
}

void CComparisonView::lead() {
  if (aligning_ || open_.column().count() == 0) return;
  const QScopedValueRollback<bool> scope(aligning_, true);
  align(open_, *this);
}

// The line at a third of the window's height leads: there people read.
void CComparisonView::align(PageCanvas& follower, const PageCanvas& leader) {
  const int read = viewport()->height() / 3;
  const int at = leader.GetScrollPosition().y() + read;
  // Side 0 is this document and 1 the open one. In a window 900 high, scrolled to 1000, the line
  // is 1300; if its counterpart lies at 1450, the follower scrolls to 1150. Sideways, the centres
  // of both pages get the same distance from the left edge of their windows.
  const double there = anchors_.Find(&leader == this ? 0 : 1, at, column(), open_.column());
  const int page = leader.column().At(at), beside = follower.column().At(static_cast<int>(there));
  if (page < 0 || beside < 0) return;
  const int middle = leader.column().page(page).center().x() - leader.GetScrollPosition().x();
  follower.SetScrollPosition(
      {follower.column().page(beside).center().x() - middle, static_cast<int>(std::lround(there)) - read});
}

void CComparisonView::ShowPlaces(int page, const QRectF& place, int openPage, const QRectF& openPlace) {
  if (openPage >= 0 && openPage < open_.column().count())
    open_.EnsureRectVisible(openPage, openPlace, CFileNameWindow::GetCovered(open_));
  // The open view has moved first and may have drawn this one along. From here on the flag keeps
  // lead() out, so that scrolling to the place on this side doesn't pull the open view away from
  // its own.
  const QScopedValueRollback<bool> scope(aligning_, true);
  if (page >= 0 && page < column().count()) EnsureRectVisible(page, place, CFileNameWindow::GetCovered(*this));
}

// Its file may have been written anew meanwhile.
void CComparisonView::tellFlaw(int) {
  ShowNotice(translated("Some pages of the other file could not be shown. If it has changed, read it again."),
             {Cmd::Refresh});
}

void CComparisonView::resizeEvent(QResizeEvent*) {
  standLevel();
  arrange(column().zoom());
  follow();
}

// ---- The mouse works as in the open document, on both of them

void CComparisonView::ZoomAbout(QPoint client, double factor) {
  const int page = column().At(ClientToDoc(client).y());
  if (page < 0) return;
  // The point is kept in page coordinates, which outlast the change of zoom. The open view zooms,
  // follow() takes its zoom over, and the point is then scrolled back under the mouse: at (500,
  // 2000) in the column and (100, 200) in the window, the scroll position becomes (400, 1800).
  const QPointF point = column().ToPage(page, ClientToDoc(client));
  open_.ZoomAbout(open_.viewport()->rect().center(), factor);
  SetScrollPosition((column().FromPage(page, point) - client).toPoint());
}

bool CComparisonView::isZooming() const {
  return open_.GetToolMode() == CTalvekSevoView::ZoomTool;
}

void CComparisonView::mousePressEvent(QMouseEvent* event) {
  pressed_ = event->position().toPoint();
  pressedScroll_ = GetScrollPosition();
  const bool left = event->button() == Qt::LeftButton;
  panning_ = event->button() == Qt::MiddleButton || (left && !isZooming());
  if (left && isZooming()) band_ = std::make_unique<QRubberBand>(QRubberBand::Rectangle, viewport());
  updateCursor(pressed_);
}

void CComparisonView::mouseMoveEvent(QMouseEvent* event) {
  const QPoint place = event->position().toPoint();
  // Reckoned from the press, not from the last move, so that rounding or a stop at the edge
  // doesn't add up.
  if (panning_) SetScrollPosition(pressedScroll_ - (place - pressed_));
  if (band_ && (place - pressed_).manhattanLength() >= QApplication::startDragDistance()) {
    band_->setGeometry(QRect(pressed_, place).normalized());
    band_->show();
  }
  updateCursor(place);
}

void CComparisonView::mouseReleaseEvent(QMouseEvent* event) {
  constexpr double kStep = CTalvekSevoView::kZoomStep;
  panning_ = false;
  // Taking the band out of the member ends the drag and frees it on return. It becomes visible
  // only after the drag distance, so a hidden one means a click. Its geometry is in window
  // coordinates and needs the scroll position added.
  if (const auto band = std::exchange(band_, nullptr)) {
    if (band->isVisible())
      ZoomToRect(band->geometry().translated(GetScrollPosition()));
    else
      ZoomAbout(pressed_, event->modifiers() & Qt::ControlModifier ? 1 / kStep : kStep);
  }
  updateCursor(event->position().toPoint());
}

void CComparisonView::updateCursor(QPoint client, Qt::KeyboardModifiers keys) {
  const ViewTool* lens = open_.GetTool(CTalvekSevoView::ZoomTool);
  viewport()->setCursor(panning_      ? Qt::ClosedHandCursor
                        : isZooming() ? lens->GetCursor(client, keys)
                                      : QCursor(Qt::OpenHandCursor));
}
