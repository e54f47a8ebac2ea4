/*
 * Shows a document's pages as one scrolled column and draws their pictures in small turns of a
 * timer, so that painting never waits for a page. A derived class supplies the document and calls
 * measurePages, then arrange. Scrolling, arranging and redrawing each repaint the window with the
 * pictures there are and call drawSoon. That leads to drawNext, which draws one missing picture
 * and starts the timer again until nextWish finds nothing more. drawing_ keeps a second drawing,
 * or a patch, from starting while one runs.
 */
#include "sevo/view/pagecanvas.h"

#include <QPainter>
#include <QScrollBar>
#include <QWheelEvent>
#include <algorithm>
#include <cmath>

#include "dkd/document/dkpage.h"
#include "dkd/visual/dkpagecontent.h"
#include "platform/busy.h"

namespace {

constexpr qsizetype kPictureBytes = qsizetype(192) << 20;
constexpr int kPauseAfterInput = 40;  // milliseconds until an interrupted drawing is taken up again
constexpr int kShadow = 4;            // pixels to the right of a page and below it
constexpr QColor kShadowColour(0, 0, 0, 80);
constexpr int kSeenAgain = 40;  // pixels that stay when the window is turned on: a line may have been cut there

}  // namespace

PageCanvas::PageCanvas(QWidget* parent) : QAbstractScrollArea(parent) {
  setFrameShape(NoFrame);
  viewport()->setBackgroundRole(QPalette::Mid);
  horizontalScrollBar()->setSingleStep(40);
  verticalScrollBar()->setSingleStep(40);
  // Starting a timer that already waits only restarts it, so many calls of drawSoon in a row end
  // in one drawNext.
  drawTimer_.setSingleShot(true);
  connect(&drawTimer_, &QTimer::timeout, this, &PageCanvas::drawNext);
}

// ---- Layout

void PageCanvas::measurePages() {
  DKDoc* doc = shownDoc();
  std::vector<QSizeF> sizes;
  for (int i = 0; doc && i < dkDocGetPageCount(doc); ++i) {
    const DKPage* page = dkDocGetPage(doc, i);
    sizes.emplace_back(dkPageGetShownWidth(page), dkPageGetShownHeight(page));
  }
  // This replaces the sizes and the highest zoom only. The column's rectangles stay the old ones
  // until arrange, which therefore has to follow before pages are looked up.
  column_.SetSizes(std::move(sizes));
}

void PageCanvas::arrange(double zoom) {
  arranging_ = true;  // the scroll bars' new ranges are no scrolling
  zoom_ = std::min(zoom, column_.highestZoom());
  const QSize window = viewport()->size();
  column_.Arrange(zoom_, window);
  // A column narrower than the window gives 0 here, hence nothing to scroll. An empty one, whose
  // size is negative, does too.
  horizontalScrollBar()->setRange(0, std::max(0, column_.size().width() - window.width()));
  horizontalScrollBar()->setPageStep(window.width());
  verticalScrollBar()->setRange(0, std::max(0, column_.size().height() - window.height()));
  // A window 800 pixels high turns on by 760; one lower than 40 still by 1.
  verticalScrollBar()->setPageStep(std::max(window.height() - kSeenAgain, 1));
  arranging_ = false;
  viewport()->update();
  drawSoon();
}

QPoint PageCanvas::GetScrollPosition() const {
  return {horizontalScrollBar()->value(), verticalScrollBar()->value()};
}

// The bars keep the values within their ranges, so the position reached can differ from the one
// asked for. Each bar that changes calls scrollContentsBy by itself.
void PageCanvas::SetScrollPosition(QPoint position) {
  horizontalScrollBar()->setValue(position.x());
  verticalScrollBar()->setValue(position.y());
}

void PageCanvas::scrollContentsBy(int, int) {
  if (arranging_) return;
  Q_EMIT Scrolled();
  viewport()->update();
  drawSoon();
}

// A notch of the wheel is 120; touch pads send less at a time.
void PageCanvas::wheelEvent(QWheelEvent* event) {
  if (event->modifiers() & Qt::ControlModifier) {
    // The power lets parts of a notch multiply up to a whole one: 120 gives 1.2, four times 30
    // gives the same, and -120 gives 1 / 1.2.
    ZoomAbout(event->position().toPoint(), std::pow(1.2, event->angleDelta().y() / 120.0));
  } else if (event->modifiers() & Qt::ShiftModifier) {
    horizontalScrollBar()->setValue(horizontalScrollBar()->value() - event->angleDelta().y());
  } else {
    const QPoint pixels = event->pixelDelta().isNull() ? event->angleDelta() : event->pixelDelta();
    SetScrollPosition(GetScrollPosition() - pixels);
  }
  event->accept();
}

bool PageCanvas::viewportEvent(QEvent* event) {
  if (event->type() == QEvent::NativeGesture) {
    const auto* gesture = static_cast<QNativeGestureEvent*>(event);
    if (gesture->gestureType() == Qt::ZoomNativeGesture) {
      // The gesture tells the change since its last event: 0.05 means a factor of 1.05.
      ZoomAbout(gesture->position().toPoint(), 1 + gesture->value());
      return true;
    }
  }
  return QAbstractScrollArea::viewportEvent(event);
}

void PageCanvas::ZoomToRect(const QRect& document) {
  // A rectangle this small is no area to zoom to, and an empty one would divide by zero below.
  if (document.width() < 3 || document.height() < 3) return;
  const double factor = std::min(static_cast<double>(viewport()->width()) / document.width(),
                                 static_cast<double>(viewport()->height()) / document.height());
  // Taken before zooming, which moves the scroll position. As ZoomAbout leaves this point in
  // place, it still shows the rectangle's centre afterwards and can be scrolled to the middle.
  const QPoint centre = DocToClient(document.center());
  ZoomAbout(centre, factor);
  SetScrollPosition(GetScrollPosition() + centre - middle());
}

std::pair<int, int> PageCanvas::GetVisiblePages() const {
  const int top = verticalScrollBar()->value();
  return column_.Between(top, top + viewport()->height() - 1);
}

int PageCanvas::PointToPage(QPoint client, QPointF& point) const {
  const QPoint document = ClientToDoc(client);
  const int page = column_.At(document.y());
  // The column also names the nearest page for heights in a gap, and knows nothing of the sides.
  // `point` stays untouched when this fails.
  if (page < 0 || !column_.page(page).contains(document)) return -1;
  point = column_.ToPage(page, document);
  return page;
}

QRect PageCanvas::PageRectToClient(int page, const QRectF& rect) const {
  const QPointF a = column_.FromPage(page, rect.topLeft()), b = column_.FromPage(page, rect.bottomRight());
  // A page counts upward and the window downward, so the corners change places and have to be
  // normalized. Rounding goes outward, so that no part of the rectangle is cut off.
  return QRectF(a, b).normalized().toAlignedRect().translated(-GetScrollPosition());
}

void PageCanvas::EnsureRectVisible(int page, const QRectF& rect, const QRect& covered) {
  // Worked out anew at each use, because every scrolling below moves it. The margin of 10 is in
  // points of the page.
  const auto place = [&] { return PageRectToClient(page, rect.normalized().adjusted(-10, -10, 10, 10)); };
  const QRect cover(viewport()->mapFromGlobal(covered.topLeft()), covered.size());
  if (viewport()->rect().contains(place()) && !place().intersects(cover)) return;
  SetScrollPosition(GetScrollPosition() + place().center() - middle());
  if (!place().intersects(cover)) return;
  // Where the place fits under the covering window it goes there, otherwise above it. With the
  // cover's bottom at 300 and the place's top at 250, scrolling by -51 puts that top at 301.
  const bool below = cover.bottom() + place().height() < viewport()->height();
  SetScrollPosition(GetScrollPosition() +
                    QPoint(0, below ? place().top() - cover.bottom() - 1 : place().bottom() - cover.top() + 1));
}

// ---- Drawing

void PageCanvas::Redraw() {
  Q_EMIT Redrawn();
  pictures_.DropAll();
  viewport()->update();
  drawSoon();
}

void PageCanvas::RedrawPage(int page) {
  pictures_.Drop(page);
  viewport()->update();
  drawSoon();
}

bool PageCanvas::patch(int page, const QRectF& part) {
  // While a drawing runs, pictures are left to it. On false nothing was repainted, and the caller
  // has to see to the page.
  if (drawing_ || !pictures_.Patch(shownDoc(), page, part, wishFor(page, {}).annots)) return false;
  viewport()->update(PageRectToClient(page, part).adjusted(-2, -2, 2, 2));
  return true;
}

// `window` is the part of the document to be seen.
PagePictures::Wish PageCanvas::wishFor(int page, const QRect& window) const {
  const double ratio = devicePixelRatioF();
  const QRect place = column_.page(page);
  const QRect seen = (window & place).translated(-place.topLeft());
  // The area is in device pixels from the page's upper left corner. With a zoom of 1.5 and a ratio
  // of 2 the scale is 3, and 400 x 300 seen pixels become 800 x 600.
  return {page, zoom_ * ratio, QRectF(seen.topLeft() * ratio, QSizeF(seen.size()) * ratio).toAlignedRect(), looks()};
}

// What is missing on the screen comes first, then what scrolling brings next of the pages beside it.
bool PageCanvas::nextWish(PagePictures::Wish& wish) const {
  const QRect window = viewport()->rect().translated(GetScrollPosition());
  const auto [first, last] = GetVisiblePages();
  for (int page = first; page <= last; ++page) {
    wish = wishFor(page, window);
    if (!pictures_.Has(wish)) return true;
  }
  for (const int page : {last + 1, first - 1}) {
    if (page < 0 || page >= column_.count() || first > last) continue;
    QRect then = window;
    // The window as it would stand on reaching that page: at the top of the next one, or at the
    // bottom of the previous one. So only a windowful is drawn ahead.
    page > last ? then.moveTop(column_.page(page).top()) : then.moveBottom(column_.page(page).bottom());
    wish = wishFor(page, then);
    if (!pictures_.Has(wish)) return true;
  }
  return false;
}

void PageCanvas::drawSoon(int delay) {
  // Nothing is lost by refusing during a drawing, since drawNext calls this again when it ends.
  if (column_.count() && !drawing_ && isVisible()) drawTimer_.start(delay);
}

void PageCanvas::stopDrawing() {
  // A running drawing ends only when its callback next sees this; drawing_ stays set until then.
  stopDrawing_ = true;
  drawTimer_.stop();
}

void PageCanvas::drawNext() {
  PagePictures::Wish wish;
  if (drawing_ || !shownDoc() || !nextWish(wish)) return;
  if (CBusyScope::busy()) return drawSoon(kPauseAfterInput);
  drawing_ = true;
  stopDrawing_ = false;
  bool interrupted = false;
  {
    CInputWatch input;
    pictures_.Draw(shownDoc(), wish, [&](bool fresh) {
      if (fresh) viewport()->update();
      interrupted |= input.Poll();
      const auto [first, last] = GetVisiblePages();
      // Position and zoom are read afresh each time. With pages 3 to 5 visible, 2 to 6 are still
      // wanted; at another scale the picture would be of no use.
      const bool wanted = wish.page >= first - 1 && wish.page <= last + 1 && wish.scale == zoom_ * devicePixelRatioF();
      return interrupted || stopDrawing_ || !wanted;
    });
    // Has to be cleared before drawSoon below, which would otherwise do nothing and end the chain
    // of drawings.
    drawing_ = false;
  }
  if (pictures_.TakeFlaw(wish.page)) tellFlaw(wish.page);
  pictures_.Limit(mainPage(), kPictureBytes);
  releaseHidden();
  viewport()->update();
  drawSoon(interrupted ? kPauseAfterInput : 0);
}

int PageCanvas::mainPage() const {
  const int top = verticalScrollBar()->value();
  return column_.Main(top, top + viewport()->height());
}

bool PageCanvas::needsPage(int page) const {
  const auto [first, last] = GetVisiblePages();
  // One page further than nextWish draws ahead, so pages just drawn keep their objects.
  return page >= first - 2 && page <= last + 2;
}

void PageCanvas::ReleasePage(int page) {
  if (shownDoc() && !needsPage(page)) dkPageRelease(shownDoc(), page);
}

// Only pages near the window keep their objects in memory.
void PageCanvas::releaseHidden() {
  DKDoc* doc = shownDoc();
  for (std::size_t i = 0; doc && i < doc->pages.size(); ++i) {
    if (doc->pages[i].page && doc->pages[i].page->content) ReleasePage(static_cast<int>(i));
  }
}

void PageCanvas::PaintPicture(QPainter& painter, int page) const {
  const double ratio = devicePixelRatioF();
  pictures_.Paint(painter, page, column_.page(page).translated(-GetScrollPosition()), zoom_ * ratio, ratio);
}

void PageCanvas::paintEvent(QPaintEvent* event) {
  QPainter painter(viewport());
  if (paintsGround) paintsGround(painter, event->rect());
  const QRect area = event->rect().translated(GetScrollPosition());
  // A page that ends up to 4 pixels above the area still throws its shadow into it.
  const auto [first, last] = column_.Between(area.top() - kShadow, area.bottom() + kShadow);
  // Long edits let the window paint, and may have taken pages away that the column still has.
  const int there = shownDoc() ? dkDocGetPageCount(shownDoc()) : 0;
  for (int i = first; i <= last; ++i) {
    const QRect place = column_.page(i).translated(-GetScrollPosition());
    painter.fillRect(place.translated(kShadow, kShadow), kShadowColour);
    PaintPaper(painter, place);
    painter.save();
    painter.setClipRect(place);
    PaintPicture(painter, i);
    if (i < there)
      for (const Layer& layer : layers_) layer(painter, i);
    painter.restore();
  }
  // A second round, after all papers are painted: otherwise the next page would cover what reaches
  // beyond this one.
  for (int i = first; i <= std::min(last, there - 1); ++i) {
    painter.save();
    paintOver(painter, i);
    painter.restore();
  }
}
