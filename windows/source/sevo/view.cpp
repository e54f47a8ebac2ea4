/*
 * Lays the pages out in one column, scrolls and zooms it, and paints what can be seen.
 * RecalcLayout works out the zoom of a fit mode, the rectangle of each page in pixels of the
 * column, and the ranges of the scroll bars; painting, scrolling and going to a page rely on these
 * rectangles. Rendered parts are kept by page until the layout changes or Redraw drops them.
 * Whatever changes the pages has to call RecalcLayout, as the rectangles are not checked against
 * the document.
 */
#include "sevo/view.h"

#include <QPainter>
#include <QScrollBar>
#include <algorithm>
#include <cmath>

#include "dkd/document/dkpage.h"
#include "global/vnkerror.h"
#include "rip/rip.h"
#include "sevo/document.h"

namespace {
constexpr int kMargin = 15, kGap = 30;  // pixels round the pages, and between two
// In pixels a point. At 96 dpi, 100 % is 96 / 72 = 1.333, so 32 is 2400 % and 0.0833 about 6 %.
constexpr double kLowestZoom = 0.0833, kHighestZoom = 32;
}  // namespace

CTalvekSevoView::CTalvekSevoView(CTalvekSevoDoc& document, QWidget* parent)
    : QAbstractScrollArea(parent), document_(document) {
  viewport()->setBackgroundRole(QPalette::Mid);
  setFrameShape(NoFrame);
  setFocusPolicy(Qt::StrongFocus);
}

void CTalvekSevoView::SetUpDocument(int page, int tool) {
  tool_ = tool;
  // Set before the layout, which fits the zoom to the current page and lowers a number beyond the
  // last one.
  current_ = std::max(page, 0);
  RecalcLayout();
  Q_EMIT PositionChanged();
}

void CTalvekSevoView::FreePageState() {
  pictures_.clear();
  pages_.clear();
  current_ = -1;
  RecalcLayout();
}

void CTalvekSevoView::RecalcLayout() {
  DKDoc* doc = document_.GetDKDoc();
  pictures_.clear();
  pages_.clear();
  size_ = {};
  const int count = doc ? dkDocGetPageCount(doc) : 0;
  current_ = std::min(current_, count - 1);
  // Must come before the loop, as the boxes of the pages depend on the zoom.
  if (mode_ != Custom) zoom_ = fitZoom(mode_);
  int y = kMargin, width = 0;
  // Two pages 800 high get their tops at 15 and 845, and the column is 1660 high. They are centred
  // afterwards, once the widest one is known.
  for (int i = 0; i < count; ++i) {
    const RipBox box = ripPageBox(dkDocGetPage(doc, i), zoom_, zoom_);
    pages_ << QRect(0, y, box.width(), box.height());
    width = std::max(width, box.width());
    y += box.height() + kGap;
  }
  size_ = QSize(width + 2 * kMargin, y - kGap + kMargin);
  const QSize window = viewport()->size();
  for (QRect& page : pages_) page.moveLeft((std::max(size_.width(), window.width()) - page.width()) / 2);
  // The rectangles must be complete by now: a bar whose value no longer fits moves, and
  // scrollContentsBy then reads them.
  horizontalScrollBar()->setRange(0, std::max(0, size_.width() - window.width()));
  horizontalScrollBar()->setPageStep(window.width());
  verticalScrollBar()->setRange(0, std::max(0, size_.height() - window.height()));
  verticalScrollBar()->setPageStep(window.height());
  verticalScrollBar()->setSingleStep(40);
  viewport()->update();
}

void CTalvekSevoView::Redraw() {
  pictures_.clear();
  viewport()->update();
}

DKPage* CTalvekSevoView::GetCurrentDKPage() const {
  return document_.GetDKDoc() ? dkDocGetPage(document_.GetDKDoc(), current_) : nullptr;
}

void CTalvekSevoView::GoToPageIndex(int page) {
  if (pages_.isEmpty()) return;
  current_ = std::clamp(page, 0, static_cast<int>(pages_.size()) - 1);
  // Scrolling makes the page in the middle of the window the current one, which may be another.
  // With pages 300 high in a window of 1000, page 0 at the top leaves page 1 in the middle, so the
  // chosen one is put back.
  const int chosen = current_;
  verticalScrollBar()->setValue(pages_[chosen].top() - kMargin);
  current_ = chosen;
  Q_EMIT PositionChanged();
}

void CTalvekSevoView::GetZoom(double* zoom, int* mode) const {
  if (zoom) *zoom = zoom_;
  if (mode) *mode = mode_;
}

double CTalvekSevoView::GetZoomScale() const {
  return zoom_ * 72 / logicalDpiX();
}

double CTalvekSevoView::fitZoom(int mode) const {
  const DKPage* page = GetCurrentDKPage();
  if (!page || mode == ActualSize) return logicalDpiX() / 72.0;
  // Less the margins, a window of 830 by 630 leaves 800 by 600. For a page of 400 by 600 points
  // that is 2 by width and 1 by height: FitPage takes 1, the other fit modes take 2.
  const double byWidth = (viewport()->width() - 2 * kMargin) / dkPageGetShownWidth(page);
  const double byHeight = (viewport()->height() - 2 * kMargin) / dkPageGetShownHeight(page);
  return std::clamp(mode == FitPage ? std::min(byWidth, byHeight) : byWidth, kLowestZoom, kHighestZoom);
}

void CTalvekSevoView::SetZoom(double zoom, int mode) {
  mode_ = mode;
  zoom_ = std::clamp(zoom, kLowestZoom, kHighestZoom);
  RecalcLayout();
  // The zoom moves the tops of the pages, so the current one is scrolled to again; this also emits
  // PositionChanged.
  GoToPageIndex(current_);
}

QPoint CTalvekSevoView::GetScrollPosition() const {
  return {horizontalScrollBar()->value(), verticalScrollBar()->value()};
}

void CTalvekSevoView::SetScrollPosition(QPoint position) {
  horizontalScrollBar()->setValue(position.x());
  verticalScrollBar()->setValue(position.y());
}

void CTalvekSevoView::resizeEvent(QResizeEvent*) {
  RecalcLayout();
}

void CTalvekSevoView::scrollContentsBy(int, int) {
  const int middle = verticalScrollBar()->value() + viewport()->height() / 2;
  for (int i = 0; i < pages_.size(); ++i) {
    // The gap is shared between its neighbours: a page reaches 15 pixels below its bottom edge.
    // The last one takes whatever follows.
    if (middle > pages_[i].bottom() + kGap / 2 && i + 1 < pages_.size()) continue;
    if (i != current_) {
      current_ = i;
      Q_EMIT PositionChanged();
    }
    break;
  }
  viewport()->update();
}

QImage CTalvekSevoView::image(int page, const QRect& part) {
  // One picture is kept for each page, of the part rendered last. A part inside of it is cut out;
  // any other is rendered and takes its place.
  Picture& picture = pictures_[page];
  if (picture.part.contains(part)) return picture.image.copy(part.translated(-picture.part.topLeft()));
  std::unique_ptr<RipSurface> surface;
  RipParams params;
  params.page = dkDocGetPage(document_.GetDKDoc(), page);
  params.scaleX = params.scaleY = zoom_;
  // QRect::right() is the last pixel inside, so 1 is added for the edge: a part of 100 pixels from
  // 0 has right() 99 and ends at 100.
  params.area = {part.left(), part.top(), part.right() + 1, part.bottom() + 1};
  if (ripRender(params, surface) || !surface) {
    // A page that cannot be rendered stays white, and the error is not left behind for others.
    vnkErrorClear();
    return {};
  }
  const RipBox& box = surface->box();
  picture.part = QRect(box.left, box.top, box.width(), box.height());
  // The QImage only borrows the pixels of the surface, which is gone after this function; hence
  // the copy.
  picture.image =
      QImage(surface->at(box.left, box.top), box.width(), box.height(), QImage::Format_RGBA8888_Premultiplied).copy();
  return picture.image;
}

void CTalvekSevoView::paintEvent(QPaintEvent*) {
  QPainter painter(viewport());
  const QPoint scroll = GetScrollPosition();
  const QRect window = viewport()->rect().translated(scroll);
  for (int i = 0; i < pages_.size(); ++i) {
    const QRect seen = pages_[i] & window;
    if (seen.isEmpty()) continue;
    // The shadow comes first, so that the white page covers all but its edge at the right and
    // below.
    painter.fillRect(pages_[i].translated(-scroll + QPoint(3, 3)), QColor(0, 0, 0, 70));
    painter.fillRect(pages_[i].translated(-scroll), Qt::white);
    painter.drawImage(seen.topLeft() - scroll, image(i, seen.translated(-pages_[i].topLeft())));
  }
}
