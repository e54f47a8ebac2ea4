#include "sevo/view/view.h"

#include <QAccessibleWidget>
#include <QPainter>
#include <QRubberBand>
#include <QScrollBar>
#include <algorithm>
#include <cmath>

#include "dkd/document/dkpage.h"
#include "dkd/visual/dkpagecontent.h"
#include "global/vnkhistory.h"
#include "platform/busy.h"
#include "platform/resource.h"
#include "sevo/document/document.h"
#include "utils/appservices.h"
#include "utils/pagenumber.h"

// Screen readers call it a document, and not a part of the window that only fills it.
static QAccessibleInterface* makeAccessible(const QString& name, QObject* object) {
  if (name != QLatin1String(CTalvekSevoView::staticMetaObject.className())) return nullptr;
  return new QAccessibleWidget(qobject_cast<QWidget*>(object), QAccessible::Document);
}

CTalvekSevoView::CTalvekSevoView(CTalvekSevoDoc& document, QWidget* parent) : PageCanvas(parent), document_(document) {
  setFocusPolicy(Qt::StrongFocus);
  viewport()->setMouseTracking(true);
  QAccessible::installFactory(makeAccessible);  // once is enough, which it knows
  connect(this, &CTalvekSevoView::PositionChanged, this, &CTalvekSevoView::tellPlace);
  connect(this, &PageCanvas::Scrolled, this, &CTalvekSevoView::updateCurrent);
  connect(&edgeTimer_, &QTimer::timeout, this, &CTalvekSevoView::scrollAtEdge);
  connect(&document, &CTalvekSevoDoc::PagesGoing, this, [this] { SetToolMode(tool_); });
  connect(&document, &CTalvekSevoDoc::Edited, this, &CTalvekSevoView::showChange);
  connect(&document, &CTalvekSevoDoc::WentBack, this, &CTalvekSevoView::goToChange);
}

// ---- The document comes and goes

void CTalvekSevoView::SetUpDocument(int page, int tool) {
  current_ = std::max(page, 0);
  isUsed_ = page >= 0;
  SetToolMode(tool);
  layOut();
  // After a save or Undo the pages look as before until they are drawn anew.
  if (page < 0 || column_.sizes() != sizesBefore_) pictures_.Clear();
  GoToPageIndex(current_);
}

void CTalvekSevoView::ShowAgain(double zoom, int mode, QPoint scroll) {
  if (column_.sizes() == sizesBefore_) {
    mode_ = mode;
    keepsZoom_ = true;  // which may have been fitted to another page, or to what stood there
    arrange(zoom);
    arrange(zoom);  // the scroll bars have their places now
    keepsZoom_ = false;
  } else {
    SetZoom(zoom, mode);
  }
  SetScrollPosition(scroll);
}

void CTalvekSevoView::FreePageState() {
  takeBack();
  if (ViewTool* tool = currentTool()) tool->Leave();
  stopDrawing();
  items_.Forget();
  pictures_.DropAll();
  sizesBefore_ = column_.sizes();
  flawed_.clear();
  column_ = {};
  current_ = -1;
  arrange(zoom_);
}

void CTalvekSevoView::RecalcLayout() {
  pictures_.Clear();
  layOut();
}

static std::vector<DKRef> refsOf(const DKDoc* doc) {
  std::vector<DKRef> pages;
  for (int i = 0; doc && i < dkDocGetPageCount(doc); ++i) pages.push_back(doc->pages[static_cast<std::size_t>(i)].ref);
  return pages;
}

void CTalvekSevoView::layOut() {
  measurePages();
  pages_ = refsOf(document_.GetDKDoc());
  current_ = std::min(current_, static_cast<int>(column_.sizes().size()) - 1);
  arrange(mode_ == Custom ? zoom_ : fitZoom(mode_));
}

void CTalvekSevoView::RedrawPart(int page, const QRectF& part) {
  if (!patch(page, part)) RedrawPage(page);
}

bool CTalvekSevoView::EndPendingEdit() {
  ViewTool* tool = currentTool();
  return !tool || tool->EndPendingEdit();
}

bool CTalvekSevoView::LeaveEditingState() {
  if (!EndPendingEdit()) return false;
  takeBack();
  if (ViewTool* tool = currentTool()) tool->Leave();
  items_.Leave();
  return true;
}

void CTalvekSevoView::showChange(const DocChange& what) {
  if (what.Has(DocChange::PageList)) {
    showPageList(what.first);
  } else if (what.atOnce && patch(what.first, what.area)) {
    return;
  } else if (what.Has(DocChange::Look | DocChange::Text | DocChange::Annots | DocChange::Values)) {
    pictures_.Drop(what.first, what.last);
    viewport()->update();
    drawSoon();
  }
}

// What people look at stays where it is, or the page behind it when that has gone. Only new pages are gone to.
void CTalvekSevoView::showPageList(int changed) {
  const std::vector<DKRef> before = pages_;
  const QPoint scroll = GetScrollPosition();
  const int top = column_.At(scroll.y());
  const double part = top < 0 ? 0 : double(scroll.y() - column_.page(top).top()) / column_.page(top).height();
  pages_ = refsOf(document_.GetDKDoc());
  const auto placeOf = [this, &before](int old) {
    for (std::size_t i = static_cast<std::size_t>(std::max(old, 0)); i < before.size(); ++i) {
      const auto now = std::find(pages_.begin(), pages_.end(), before[i]);
      if (now != pages_.end()) return static_cast<int>(now - pages_.begin());
    }
    return static_cast<int>(pages_.size()) - 1;
  };
  const bool fresh = changed >= 0 && changed < static_cast<int>(pages_.size()) &&
                     std::find(before.begin(), before.end(), pages_[static_cast<std::size_t>(changed)]) == before.end();
  const int now = placeOf(top);
  const bool same =
      top >= 0 && now >= 0 && pages_[static_cast<std::size_t>(now)] == before[static_cast<std::size_t>(top)];
  current_ = placeOf(current_);
  RecalcLayout();
  if (fresh || top < 0 || !same) return GoToPageIndex(fresh ? changed : now);
  const int keep = current_;
  SetScrollPosition(
      {horizontalScrollBar()->value(), column_.page(now).top() + qRound(part * column_.page(now).height())});
  current_ = keep;
  Q_EMIT PositionChanged();
}

// What is seen already stays where it is.
void CTalvekSevoView::goToChange(const DocChange& what) {
  if (what.first < 0 || what.first >= column_.count()) return;
  const auto [first, last] = GetVisiblePages();
  if (what.last < first || what.first > last) GoToPageIndex(what.first);
  if (what.area.isNull()) return;
  // What reaches far down, as when text has moved, is seen where it begins.
  constexpr int kLine = 20;  // pixels: so much of a change is noticed
  const QSize area = PageRectToClient(what.first, what.area).size().boundedTo({kLine, kLine}),
              seen = (PageRectToClient(what.first, what.area) & viewport()->rect()).size();
  if (seen.boundedTo(area) != area) EnsureRectVisible(what.first, what.area);
}

// Whoever may change the field itself can do so at once.
bool CTalvekSevoView::lendToFields(QPoint client) {
  if (tool_ != HandTool && tool_ != ObjectTool) return false;  // others type into it
  if (!fields_ || !document_.CheckPermission(fields_->GetPermission(0)) || !EndPendingEdit()) return false;
  items_.Leave();
  fields_->GetContextMenu(0, client);
  if (fields_->GetSubject().isEmpty()) return false;
  lent_ = fields_;
  return true;
}

void CTalvekSevoView::takeBack() {
  if (lent_) std::exchange(lent_, nullptr)->Leave();
}

// The Menu key means what is selected; the mouse, what lies under it.
void CTalvekSevoView::contextMenuEvent(QContextMenuEvent* event) {
  ViewTool* tool = currentTool();
  const bool byKey = event->reason() == QContextMenuEvent::Keyboard;
  QRect subject = byKey ? GetSubject() : QRect();
  if (!subject.isEmpty()) subject.moveTopLeft(viewport()->mapFromGlobal(subject.topLeft()));
  const QPoint place = subject.isEmpty() ? event->pos() : subject.center();
  if (!byKey) takeBack();
  if (byKey && lent_) tool = lent_;
  if (!byKey && tool && tool->FillsFields() && items_.IsFilledIn(place)) {
    if (lendToFields(place)) return Q_EMIT MenuWanted("field", place);
    // A text field has the keyboard then, and the menu is about what it holds.
    const bool text = items_.Press(place);
    items_.Release();
    if (text) return Q_EMIT MenuWanted("text", place);
    tool = GetTool(HandTool);  // which has clicks there, too
  }
  const char* menu = !tool   ? nullptr
                     : byKey ? tool->GetMenuOfSelected(tool_, place)
                             : tool->GetContextMenu(tool_, place);
  if (menu) Q_EMIT MenuWanted(menu, byKey && !subject.isEmpty() ? subject.bottomLeft() : place);
}

void CTalvekSevoView::tellPlace() {
  const QString name = current_ < 0 ? QString()
                                    : translated("%1, page %2 of %3")
                                          .arg(document_.GetTitle(), GetPageName(document_.GetDKDoc(), current_))
                                          .arg(column_.count());
  if (name != accessibleName()) setAccessibleName(name);
}

// ---- Layout and zoom

double CTalvekSevoView::fitZoom(int mode) const {
  if (mode == ActualSize || current_ < 0) return logicalDpiX() / 72.0;
  double width = 0;
  if (mode == FitVisible && GetCurrentDKPage()) {
    const Rect seen = dkPageVisibleBounds(GetCurrentDKPage());
    width = GetCurrentDKPage()->rotation % 2 ? seen.height() : seen.width();
  }
  return column_.FitZoom(mode == FitPage, current_, findWindow(mode == FitPage, width), width);
}

// What scroll bars leave of the window at the zoom that fits. Those that are shown now don't count: where pages are of
// several sizes they might come and go with each zoom, without end.
QSize CTalvekSevoView::findWindow(bool whole, double width) const {
  const int bar = style()->pixelMetric(QStyle::PM_ScrollBarExtent, nullptr, this);
  const QSize all = maximumViewportSize();
  QSize window = all;
  for (int bars = 0; bars < 2; ++bars) {
    PageColumn column = column_;
    column.Arrange(column_.FitZoom(whole, current_, window, width), window);
    if (column.size().height() > window.height()) window.setWidth(all.width() - bar);
    if (column.size().width() > window.width()) window.setHeight(all.height() - bar);
  }
  return window;
}

// A wider page elsewhere makes the column wider than the window: the current page has to be in sight, as far as the
// window can show it.
void CTalvekSevoView::alignSideways() {
  DKPage* page = GetCurrentDKPage();
  if (!page) return;
  const QRect place = column_.page(current_);
  const int left = horizontalScrollBar()->value(), right = left + viewport()->width();
  const bool fits = place.width() <= viewport()->width();
  const bool inSight = fits
                           ? place.left() >= left && place.right() < right
                           : place.left() - PageColumn::kMargin <= left && place.right() + PageColumn::kMargin >= right;
  if (!isFitted() && inSight) return;
  double centre = place.center().x();
  if (mode_ == FitVisible) {
    const Rect seen = dkRectTransform(dkPageVisibleBounds(page), dkPageGetMatrix(page));
    centre = column_.FromPage(current_, {(seen.left + seen.right) / 2, 0}).x();
  }
  horizontalScrollBar()->setValue(static_cast<int>(std::lround(centre)) - viewport()->width() / 2);
}

void CTalvekSevoView::GetZoom(double* zoom, int* mode) const {
  if (zoom) *zoom = zoom_;
  if (mode) *mode = mode_;
}

double CTalvekSevoView::GetZoomScale() const {
  return std::round(zoom_ * 72 / logicalDpiX() * 100) / 100;
}

void CTalvekSevoView::SetZoom(double zoom, int mode) {
  mode_ = mode;
  const double wanted = mode == Custom ? std::max(zoom, kLowestZoom) : fitZoom(mode);
  if (mode == FitPage && current_ >= 0) {  // the whole page is to be seen, not what was in the middle
    arrange(wanted);
    verticalScrollBar()->setValue(column_.page(current_).top() - PageColumn::kMargin);
    alignSideways();
    Q_EMIT PositionChanged();
    return;
  }
  // Whoever saw the whole page goes on at its top.
  const QRect page = current_ < 0 ? QRect() : column_.page(current_).translated(-GetScrollPosition());
  const bool whole = !page.isEmpty() && page.top() >= 0 && page.bottom() < viewport()->height();
  zoomTo(whole ? QPoint(middle().x(), page.top()) : middle(), wanted);
  if (isFitted()) alignSideways();
}

void CTalvekSevoView::ZoomAbout(QPoint client, double factor) {
  mode_ = Custom;
  // A sheet that was fitted may be smaller than the lowest zoom makes it.
  zoomTo(client, std::max(zoom_ * factor, std::min(kLowestZoom, zoom_)));
}

// The point of the page under this place of the window stays there.
void CTalvekSevoView::zoomTo(QPoint client, double zoom) {
  const int page = column_.At(ClientToDoc(client).y());
  if (page < 0) {
    arrange(zoom);
    return;
  }
  const QPointF point = column_.ToPage(page, ClientToDoc(client));
  arrange(zoom);
  SetScrollPosition((column_.FromPage(page, point) - client).toPoint());
  updateCurrent();
  Q_EMIT PositionChanged();
}

void CTalvekSevoView::ZoomToRect(const QRect& document) {
  RememberPlace();
  PageCanvas::ZoomToRect(document);
}

// ---- Scrolling and pages

void CTalvekSevoView::updateCurrent() {
  const int top = verticalScrollBar()->value();
  const int page = column_.Main(top, top + viewport()->height());
  if (page == current_) return;
  current_ = page;
  Q_EMIT PositionChanged();
}

DKPage* CTalvekSevoView::GetDKPage(int page) const {
  return document_.GetDKDoc() ? dkDocGetPage(document_.GetDKDoc(), page) : nullptr;
}

void CTalvekSevoView::GoToPageIndex(int page) {
  if (column_.count() == 0) return;
  page = std::clamp(page, 0, column_.count() - 1);
  const bool sameSize = current_ >= 0 && column_.points(page) == column_.points(current_);
  current_ = page;
  if (!sameSize && isFitted()) arrange(fitZoom(mode_));
  verticalScrollBar()->setValue(column_.page(page).top() - PageColumn::kMargin);
  current_ = page;                                        // also when the window shows more of another page
  if (!sameSize || mode_ != FitVisible) alignSideways();  // what is visible takes long to know
  current_ = page;
  Q_EMIT PositionChanged();
}

void CTalvekSevoView::JumpToPage(int page) {
  RememberPlace();
  GoToPageIndex(page);
  RememberPlace();
}

// Where pages are fitted as a whole, the next one; else what follows in the window.
void CTalvekSevoView::turnWindow(int direction) {
  if (mode_ == FitPage) return GoToPageIndex(current_ + direction);
  verticalScrollBar()->triggerAction(direction > 0 ? QScrollBar::SliderPageStepAdd : QScrollBar::SliderPageStepSub);
}

int CTalvekSevoView::PointToPageSpace(QPoint client, Point& point) const {
  QPointF shown;
  DKMatrix toPage;
  const int index = PointToPage(client, shown);
  const DKPage* page = index < 0 ? nullptr : dkDocGetPage(document_.GetDKDoc(), index);
  if (!page || !calcInverseMatrix(toPage, dkPageGetMatrix(page))) return -1;
  point = dkPointTransform({shown.x(), shown.y()}, toPage);
  return index;
}

QRectF CTalvekSevoView::GetSeenPart(int page) const {
  const QRectF whole(QPointF(), column_.points(page));
  const QRect window = viewport()->rect().translated(GetScrollPosition());
  const QRectF seen = QRectF(column_.ToPage(page, window.topLeft()), column_.ToPage(page, window.bottomRight()));
  const QRectF part = whole & seen.normalized();
  return part.isEmpty() ? whole : part;
}

int CTalvekSevoView::RectToPage(const QRect& document, QRectF& part) const {
  constexpr int kLeast = 4;  // pixels
  const int page = column_.At(document.center().y());
  const QRect covered = page < 0 ? QRect() : document & column_.page(page);
  if (covered.width() < kLeast || covered.height() < kLeast) return -1;
  part = QRectF(column_.ToPage(page, covered.topLeft()), column_.ToPage(page, covered.bottomRight() + QPoint(1, 1)))
             .normalized();
  return page;
}

QRect CTalvekSevoView::GetSubject() const {
  const ViewTool* tool = lent_ ? lent_ : currentTool();
  const QRect subject = (band_ ? band_->geometry() : tool ? tool->GetSubject() : QRect()) & viewport()->rect();
  return subject.isEmpty() ? QRect() : subject.translated(viewport()->mapToGlobal(QPoint()));
}

// ---- Places that Back and Forward return to

void CTalvekSevoView::RememberPlace() {
  if (current_ < 0) return;
  const QPointF corner = column_.ToPage(current_, GetScrollPosition());
  const QPointF end = column_.ToPage(current_, ClientToDoc(viewport()->rect().bottomRight()));
  VNKHistoryPos place;
  place.page = current_;
  place.mode = mode_;
  place.zoom = isFitted() ? 0 : zoom_;  // it then follows from the window
  place.view = {corner.y(), corner.x(), end.y(), end.x()};
  document_.RememberViewPosition(place);
}

void CTalvekSevoView::ShowPlace(const VNKHistoryPos& place) {
  if (place.page < 0 || place.page >= column_.count()) return;
  current_ = place.page;
  mode_ = place.mode;
  arrange(mode_ == Custom ? place.zoom : fitZoom(mode_));
  SetScrollPosition(column_.FromPage(place.page, {place.view.left, place.view.top}).toPoint());
  Q_EMIT PositionChanged();
}

// ---- Drawing

DKDoc* CTalvekSevoView::shownDoc() const {
  return document_.GetDKDoc();
}

DKAnnotView CTalvekSevoView::looks() const {
  return items_.GetLooks(zoom_ * 72 / logicalDpiX());
}

bool CTalvekSevoView::needsPage(int page) const {
  const ViewTool* tool = currentTool();
  return PageCanvas::needsPage(page) || page == current_ || (tool && tool->KeepsPage(page));
}

void CTalvekSevoView::tellFlaw(int page) {
  if (!flawed_.insert(page).second) return;
  ShowNotice(translated("An error occurred when parsing the page, the page may not display correctly"));
}

// Frames and handles reach beyond their page.
void CTalvekSevoView::paintOver(QPainter& painter, int page) {
  if (ViewTool* tool = currentTool()) tool->Paint(painter, page);
  if (lent_) lent_->Paint(painter, page);
}

ViewTool* CTalvekSevoView::GetTool(int number) const {
  const auto found = tools_.find(number);
  return found == tools_.end() ? nullptr : found->second;
}

MarkedText CTalvekSevoView::GetMarkedText() const {
  ViewTool* tool = currentTool();
  return tool && document_.GetDKDoc() ? tool->GetMarkedText() : MarkedText();
}

CCmdTarget* CTalvekSevoView::GetToolCommands() const {
  ViewTool* tool = lent_ ? lent_ : currentTool();
  return tool ? tool->GetCommands() : nullptr;
}

void CTalvekSevoView::resizeEvent(QResizeEvent*) {
  const int top = viewport()->mapTo(window(), QPoint()).y(), moved = top - std::exchange(top_, top);
  if (column_.count() == 0 || keepsZoom_) return;
  const int page = current_;
  // Who works with a page has it under the mouse: a notice that comes or goes above it moves nothing there.
  const int down = isUsed_ ? moved : 0;
  const QPoint scroll = GetScrollPosition() + QPoint(0, down);
  const QPointF corner = column_.ToPage(page, scroll);
  const int above = column_.page(page).top() - scroll.y();  // is as high at any zoom
  // The bounds of what is visible on a page cannot change with the window.
  const bool keeps = down != 0 || mode_ == Custom || mode_ == ActualSize || (isDrawing() && mode_ == FitVisible);
  arrange(keeps ? zoom_ : fitZoom(mode_));
  verticalScrollBar()->setValue(above > 0 ? column_.page(page).top() - above
                                          : static_cast<int>(std::lround(column_.FromPage(page, corner).y())));
  current_ = page;
  if (down == 0 && isFitted() && (!isDrawing() || mode_ != FitVisible)) alignSideways();
  Q_EMIT PositionChanged();
}
