/*
 * Shows the pages of the active document as a column of small pictures and lets the user pick,
 * delete, move and insert pages there. The model supplies row count and labels, the delegate lays
 * out cells and paints cached pictures, and the list turns drags into a target between two pages.
 * Edits go through the document; its signals then drop pictures or reset the rows, and a single
 * timer starts the drawing of what is missing in view, one picture at a time. The flag following_
 * is shared by the parts that select rows, so that following the page view does not send it
 * elsewhere.
 */
#include "editor/pages/thumbnailpane.h"

#include <QDrag>
#include <QKeyEvent>
#include <QListView>
#include <QMimeData>
#include <QPainter>
#include <QScrollBar>
#include <QStyledItemDelegate>
#include <QUrl>
#include <algorithm>

#include "commandnames.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/security/dksecurity.h"
#include "editor/pages/pagecommands.h"
#include "editor/pages/pagedialogs.h"
#include "editor/pages/pageops.h"
#include "global/vnkerror.h"
#include "platform/busy.h"
#include "platform/resource.h"
#include "sevo/document/docidle.h"
#include "sevo/shell/mainframe.h"
#include "sevo/shell/oemdll.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/calmdrag.h"
#include "utils/msgbox.h"
#include "utils/pagenumber.h"

namespace {

// A list 250 pixels wide with a scroll bar of 15 gives 250 - 15 - 28 = 207; results outside 90 to
// 300 are clamped.
constexpr int kNarrowest = 90, kWidest = 300;  // pictures; between these they are as wide as the pane
constexpr int kBeside = 14, kAbove = 8;        // pixels around them
constexpr int kDragged = 64;                   // the same of a page that is dragged
constexpr int kTypingPause = 500;              // until the page that somebody types into is drawn here too
constexpr int kDrawDelay = 60;                 // milliseconds after an input or a scroll
// 48 << 20 is 48 MiB, applied after each picture that is drawn.
constexpr qsizetype kBytes = 48 << 20;         // that the pictures may take
constexpr char kPagesFormat[] = "application/x-dovra-pages";

// The same with and without a scroll bar, for its coming and going must not change the pictures.
int pictureWidth(const QWidget* list) {
  // The width of the bar is asked from the style and not from the bar itself, so it counts even
  // while the bar is hidden.
  const int bar = list->style()->pixelMetric(QStyle::PM_ScrollBarExtent, nullptr, list);
  return std::clamp(list->width() - bar - 2 * kBeside, kNarrowest, kWidest);
}

// The size in logical pixels, within a box of width by 1.5 times width. At width 200 a page of 595
// by 842 becomes 200 by 283, while one of 100 by 400 is held by the height and becomes 75 by 300.
// Neither side falls below 1, however narrow the page is, so later divisions and scalings have
// something to work with.
QSize pictureSize(const DKPage* page, int width) {
  constexpr double kHighest = 1.5;  // times as high as wide
  return QSizeF(dkPageGetShownWidth(page), dkPageGetShownHeight(page))
      .scaled(width, width * kHighest, Qt::KeepAspectRatio)
      .toSize()
      .expandedTo({1, 1});
}

}  // namespace

// The pages as rows, which can be dragged to another place.
class ThumbnailPane::Model : public QAbstractListModel {
 public:
  // Selection and current row are lost in a reset, so the pane has to select the current page
  // again afterwards.
  void Reset() {
    beginResetModel();
    const DKDoc* doc = GetActiveDKDoc();
    count_ = doc ? dkDocGetPageCount(doc) : 0;
    endResetModel();
  }
  int rowCount(const QModelIndex& parent) const override { return parent.isValid() ? 0 : count_; }
  QVariant data(const QModelIndex& index, int role) const override {
    DKDoc* doc = GetActiveDKDoc();
    if (role != Qt::DisplayRole || !doc) return {};
    return GetPageName(doc, index.row());
  }
  // The invalid index stands for the space outside the rows. It takes drops too, which makes it
  // possible to drop behind the last page.
  Qt::ItemFlags flags(const QModelIndex& index) const override {
    if (!index.isValid()) return Qt::ItemIsDropEnabled;
    return Qt::ItemIsEnabled | Qt::ItemIsSelectable | Qt::ItemIsDragEnabled | Qt::ItemIsDropEnabled;
  }
  // Copy is among them because dropEvent answers with it, for pages as well as for files.
  Qt::DropActions supportedDropActions() const override { return Qt::MoveAction | Qt::CopyAction; }
  QStringList mimeTypes() const override { return {kPagesFormat, "text/uri-list"}; }
  // The data holds no page numbers, just the number of this process: movePages reads the selection
  // when the drop is carried out.
  QMimeData* mimeData(const QModelIndexList&) const override {
    auto* data = new QMimeData;
    data->setData(kPagesFormat, QByteArray::number(QCoreApplication::applicationPid()));
    return data;
  }

 private:
  // Kept here and not asked from the document each time, since a view must see its row count
  // change only inside a reset. Until then it may differ from the document, so code that takes a
  // row to a page has to allow for a null page.
  int count_ = 0;
};

namespace {

// Centred across the cell and kAbove below its top. Painting and dragging both use it, so the
// picture that is grabbed is exactly the one on screen.
QRect pictureIn(const QRect& cell, const DKPage* page, int width) {
  const QSize size = pictureSize(page, width);
  return {QPoint(cell.left() + (cell.width() - size.width()) / 2, cell.top() + kAbove), size};
}

// Carries a small picture beside the pointer, so that the place where it would be dropped stays in sight.
class PageList : public QListView {
 protected:
  void startDrag(Qt::DropActions actions) override {
    const QModelIndexList pages = selectedIndexes();
    const DKPage* page = dkDocGetPage(GetActiveDKDoc(), currentIndex().row());
    if (pages.isEmpty() || !page) return;
    // In device pixels: 64 becomes 96 on a screen with a ratio of 1.5.
    const int side = qRound(kDragged * devicePixelRatioF());
    QPixmap picture = viewport()->grab(pictureIn(visualRect(currentIndex()), page, pictureWidth(this)));
    picture = picture.scaled(side, side, Qt::KeepAspectRatio, Qt::SmoothTransformation);
    {
      // The block ends the painter before the picture is handed to the drag.
      QPainter painter(&picture);
      const QRectF whole(QPointF(), picture.deviceIndependentSize());
      painter.drawRect(whole.adjusted(0, 0, -1, -1));
      // Just the current page is pictured, so for several the picture is paled and their number
      // written over it.
      if (pages.size() > 1) {
        painter.fillRect(whole.adjusted(1, 1, -2, -2), QColor(255, 255, 255, 160));
        painter.drawText(whole, Qt::AlignCenter, QString::number(pages.size()));
      }
    }
    auto* drag = new QDrag(this);
    drag->setMimeData(model()->mimeData(pages));
    drag->setPixmap(picture);
    drag->setHotSpot({-12, -12});
    // The result is left unused. Nothing is removed from the rows here; a move is done by
    // dropEvent and movePages.
    drag->exec(actions, defaultDropAction());
  }
};

}  // namespace

// Pages and files are dropped between two pages, where a line shows it.
class ThumbnailPane::List : public CalmDrag<PageList> {
 public:
  // Qt's own indicator is off because paintEvent draws the line.
  explicit List(ThumbnailPane& pane) : pane_(pane) { setDropIndicatorShown(false); }

 protected:
  void dragMoveEvent(QDragMoveEvent* event) override {
    PageList::dragMoveEvent(event);
    // Comes after the base class, which may have refused the event at this place; between pages a
    // drop is welcome everywhere.
    event->accept();
    target_ = targetAt(event->position().toPoint());
    viewport()->update();
  }
  void dragLeaveEvent(QDragLeaveEvent* event) override {
    QListView::dragLeaveEvent(event);
    endDrag();
  }
  void dropEvent(QDropEvent* event) override {
    const int target = targetAt(event->position().toPoint());
    endDrag();
    event->setDropAction(Qt::CopyAction);  // whoever dragged must not remove anything
    event->accept();
    // The drag still goes on in the list: its rows change when it is done.
    if (event->source() == this) {
      // The list is the context of the call, so a call that still waits is discarded if the list
      // is destroyed first.
      QMetaObject::invokeMethod(
          this, [=, this] { pane_.movePages(target); }, Qt::QueuedConnection);
      return;
    }
    QStringList files;
    for (const QUrl& url : event->mimeData()->urls()) files << url.toLocalFile();
    // The other program waits until the drop is done: ask for passwords only afterwards.
    QMetaObject::invokeMethod(
        this, [=, this] { pane_.insertFiles(files, target); }, Qt::QueuedConnection);
  }
  // What was on top stays there.
  void resizeEvent(QResizeEvent* event) override {
    // A persistent index, taken before the layout changes: afterwards another page may lie at this
    // point.
    const QPersistentModelIndex top = indexAt({viewport()->width() / 2, kAbove});
    PageList::resizeEvent(event);
    // Pictures depend on the width alone, so a change of height needs no new layout.
    if (event->size().width() == event->oldSize().width()) return;
    doItemsLayout();
    if (top.isValid()) scrollTo(top, PositionAtTop);
    pane_.drawTimer_.start(kDrawDelay);
  }
  void paintEvent(QPaintEvent* event) override {
    QListView::paintEvent(event);
    if (target_ < 0) return;
    // Behind the last page there is no row to draw above, so the line goes below the last one. The
    // lower bound of 0 keeps it in sight when the first cell touches the top of the view.
    const bool end = target_ == model()->rowCount();
    const QRect cell = visualRect(model()->index(end ? target_ - 1 : target_, 0));
    QPainter painter(viewport());
    painter.fillRect(QRect(8, std::max(0, end ? cell.bottom() - 1 : cell.top() - 1), viewport()->width() - 16, 3),
                     palette().highlight());
  }

 private:
  // The row before which a drop would insert, from 0 to the row count. Over the upper half of row
  // 4 it is 4, over the lower half 5; where no row lies it is the row count.
  int targetAt(QPoint place) const {
    const QModelIndex index = indexAt(place);
    if (!index.isValid()) return model()->rowCount();
    return index.row() + (place.y() > visualRect(index).center().y() ? 1 : 0);
  }
  // Neither dropEvent nor dragLeaveEvent leaves this to the base class alone: without it the view
  // could go on scrolling, and the line would stay.
  void endDrag() {
    stopAutoScroll();
    setState(NoState);
    target_ = -1;
    viewport()->update();
  }

  ThumbnailPane& pane_;
  // The line is drawn before this row; -1 means that no drag is over the list.
  int target_ = -1;
};

class ThumbnailPane::Delegate : public QStyledItemDelegate {
 public:
  explicit Delegate(ThumbnailPane& pane) : pane_(pane) {}

  // Uses the same picture size as paint, so both must change together. A picture 283 high with a
  // label of 16 gives 283 + 16 + 16 = 315.
  QSize sizeHint(const QStyleOptionViewItem& option, const QModelIndex& index) const override {
    const DKPage* page = dkDocGetPage(GetActiveDKDoc(), index.row());
    const int height = page ? pictureSize(page, pictureWidth(pane_.list_)).height() : 0;
    return {kNarrowest, height + 2 * kAbove + option.fontMetrics.height()};
  }
  void paint(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const override {
    const DKPage* page = dkDocGetPage(GetActiveDKDoc(), index.row());
    if (!page) return;
    const int width = pictureWidth(pane_.list_);
    const QRect cell = option.rect, place = pictureIn(cell, page, width);
    const bool selected = option.state & QStyle::State_Selected;
    if (selected) {
      painter->setPen(Qt::NoPen);
      painter->setBrush(option.palette.highlight());
      // Half of kBeside, 7 pixels, shows on either side of the widest picture; narrower pages get
      // the same frame.
      const int around = width + kBeside;
      painter->drawRoundedRect(cell.center().x() - around / 2, cell.top() + 1, around, cell.height() - 2, 4, 4);
    }
    PaintPaper(*painter, place);
    const double ratio = painter->device()->devicePixelRatioF();
    painter->save();
    // Keeps the picture from covering the frame or the label. The restore below lifts the clip
    // again before the label is drawn.
    painter->setClipRect(place);
    pane_.pictures_.Paint(*painter, index.row(), place, pane_.wishFor(index.row()).scale, ratio);
    painter->restore();
    painter->setPen(option.palette.color(selected ? QPalette::HighlightedText : QPalette::Text));
    painter->drawText(QRect(QPoint(cell.left(), place.bottom() + 1), cell.bottomRight()), Qt::AlignCenter,
                      option.fontMetrics.elidedText(index.data().toString(), Qt::ElideMiddle, cell.width() - 12));
  }

 private:
  ThumbnailPane& pane_;
};

ThumbnailPane::ThumbnailPane(CMainFrame& frame)
    : CDockablePane("Thumbnails", translated("Thumbnails"), &frame),
      frame_(frame),
      model_(new Model),
      list_(new List(*this)) {
  // Must come before the connection to the selection model below, because setting a model gives
  // the view a new selection model.
  list_->setModel(model_);
  list_->setItemDelegate(new Delegate(*this));
  list_->viewport()->setBackgroundRole(QPalette::Mid);  // as in the page view
  list_->setSelectionMode(QAbstractItemView::ExtendedSelection);
  list_->setDragDropMode(QAbstractItemView::DragDrop);
  list_->setDefaultDropAction(Qt::MoveAction);
  list_->setVerticalScrollMode(QAbstractItemView::ScrollPerPixel);
  list_->setFrameShape(QFrame::NoFrame);
  list_->setContextMenuPolicy(Qt::CustomContextMenu);
  list_->setMinimumWidth(kNarrowest + 60);
  // The pane sees keys before the list does, which eventFilter needs to give some of them another
  // meaning.
  list_->installEventFilter(this);
  if (GetOEMDLL().HasThumbnailToolbar() == OEM_HANDLED) {
    SetContent({Cmd::RotatePages, Cmd::InsertBlankPages, Cmd::InsertPages, Cmd::InsertFromScanner, Cmd::ExtractPages,
                Cmd::ReplacePages, Cmd::DeletePages},
               list_);
  } else {
    setWidget(list_);
  }
  // A row chosen by the user takes the page view there. Without the test of following_ a selection
  // made by selectCurrent would come back as a jump.
  connect(list_->selectionModel(), &QItemSelectionModel::currentChanged, this, [this](const QModelIndex& index) {
    if (!following_ && index.isValid()) frame_.GoToPage(index.row());
  });
  connect(list_, &QWidget::customContextMenuRequested, this,
          [this](QPoint place) { frame_.PopupMenu("thumbnails")->popup(list_->viewport()->mapToGlobal(place)); });
  drawTimer_.setSingleShot(true);
  connect(&drawTimer_, &QTimer::timeout, this, [this] { drawNext(); });
  // Starting a running timer begins its wait anew, so pictures are drawn when scrolling pauses.
  connect(list_->verticalScrollBar(), &QScrollBar::valueChanged, this, [this] { drawTimer_.start(kDrawDelay); });
  connect(this, &QDockWidget::visibilityChanged, this, [this](bool visible) {
    if (visible) refresh();
  });
  CTalvekSevoDoc& document = frame.GetActiveDocument();
  connect(&document, &CTalvekSevoDoc::ContentLoaded, this, &ThumbnailPane::showDocument);
  connect(&document, &CTalvekSevoDoc::ContentClosed, this, &ThumbnailPane::refresh);
  connect(&document, &CTalvekSevoDoc::Edited, this, &ThumbnailPane::showEdit);
  connect(&frame.GetSevoView(), &CTalvekSevoView::PositionChanged, this, &ThumbnailPane::selectCurrent);
  frame.getSelectedPages = [this] { return selectedPages(); };
}

ThumbnailPane::~ThumbnailPane() {
  delete list_;  // before the model and the pictures that it looks at
  // The list does not own its model.
  delete model_;
}

// For a document or a list of pages that is new. The guard is needed because a reset can change
// the current row, and selectCurrent sets it for itself afterwards.
void ThumbnailPane::refresh() {
  pictures_.Clear();
  following_ = true;
  model_->Reset();
  following_ = false;
  drawTimer_.start(kDrawDelay);
  selectCurrent();
}

// After a save or Undo the list stays as the user left it.
void ThumbnailPane::showDocument(CTalvekSevoDoc::Load how) {
  // Rows are kept only if their number still fits; an Undo that brings back a deleted page needs a
  // full refresh.
  const bool same = how == CTalvekSevoDoc::Load::Again && model_->rowCount({}) == dkDocGetPageCount(GetActiveDKDoc());
  same ? refreshPictures() : refresh();
}

// The order matters: a changed page list makes the finer cases pointless, and a change of layers
// concerns the pictures of all pages. Facts do not end the method, since one edit may bring other
// changes with them.
void ThumbnailPane::showEdit(const DocChange& what) {
  if (what.Has(DocChange::PageList)) return refresh();
  if (what.Has(DocChange::Facts)) list_->viewport()->update();  // labels
  if (what.Has(DocChange::Layers)) return refreshPictures();
  if (!what.Has(DocChange::Look | DocChange::Text | DocChange::Annots | DocChange::Values)) return;
  pictures_.Drop(what.first, what.last);
  // During typing each further edit puts the drawing off again.
  drawTimer_.start(what.atOnce ? kTypingPause : kDrawDelay);
}

void ThumbnailPane::refreshPictures() {
  pictures_.DropAll();
  if (!isVisible()) return;  // all of it comes anew when it is shown
  list_->doItemsLayout();    // pages may have been turned or resized
  drawTimer_.start(kDrawDelay);
}

// A page that is already selected changes nothing. So with pages 2 to 5 selected, going to page 3
// keeps all four selected.
void ThumbnailPane::selectCurrent() {
  const QModelIndex index = model_->index(frame_.GetSevoView().GetCurrentPage(), 0);
  if (!isVisible() || !index.isValid() || list_->selectionModel()->isSelected(index)) return;
  following_ = true;
  // Not by the list itself: it would look at the keyboard, and Ctrl+End adds the page to those that are selected.
  list_->selectionModel()->setCurrentIndex(index, QItemSelectionModel::ClearAndSelect);
  following_ = false;
  list_->scrollTo(index);
  drawTimer_.start(kDrawDelay);
}

// Ascending, as the page operations require; the selection model gives rows in no promised order.
// A hidden pane has no selected pages, whatever its list still holds.
std::vector<int> ThumbnailPane::selectedPages() const {
  std::vector<int> pages;
  if (!isVisible()) return pages;
  for (const QModelIndex& index : list_->selectionModel()->selectedIndexes()) pages.push_back(index.row());
  std::sort(pages.begin(), pages.end());
  return pages;
}

// ---- Drawing

PagePictures::Wish ThumbnailPane::wishFor(int page) const {
  // A wish is a page, a scale and an area in device pixels. A picture of 200 by 283 on a screen
  // with a ratio of 2 is 400 by 566; for a page 842 high the scale is 566 / 842, about 0.67. A
  // missing page gets scale 0, which nextWish passes over.
  const DKPage* record = dkDocGetPage(GetActiveDKDoc(), page);
  if (!record) return {page, 0, {}};
  const QSize size = pictureSize(record, pictureWidth(list_)) * devicePixelRatioF();
  return {page, size.height() / dkPageGetShownHeight(record), QRect({}, size)};
}

// Finds the topmost page in view whose picture is missing, and leaves it in wish. When it returns
// false, wish may still have been overwritten.
bool ThumbnailPane::nextWish(PagePictures::Wish& wish) const {
  const QRect window = list_->viewport()->rect();
  const QModelIndex first = list_->indexAt({window.center().x(), window.top() + 8});
  // Where no row was hit, row() is -1 and the search begins at the first page.
  for (int row = std::max(first.row(), 0); row < model_->rowCount({}); ++row) {
    if (list_->visualRect(model_->index(row, 0)).top() > window.bottom()) return false;
    wish = wishFor(row);
    if (wish.scale > 0 && !pictures_.Has(wish)) return true;
  }
  return false;
}

// Draws one picture and starts the timer for the next, until nextWish finds none; then the timer
// rests until a scroll, an edit or a new size starts it again.
void ThumbnailPane::drawNext() {
  PagePictures::Wish wish;
  if (!isVisible() || !GetActiveDKDoc()) return;
  // Tries again later instead of giving up, as nothing else might start the timer.
  if (CBusyScope::busy()) return drawTimer_.start(kDrawDelay);
  if (!nextWish(wish)) return;
  bool interrupted = false;
  {
    CInputWatch input;
    // The answer goes back to the drawing and is also kept, to choose the delay below.
    pictures_.Draw(GetActiveDKDoc(), wish, [&](bool) { return interrupted = input.Poll(); });
  }
  frame_.GetSevoView().ReleasePage(wish.page);
  pictures_.Limit(wish.page, kBytes);
  list_->update(model_->index(wish.page, 0));
  // A delay of 0 still returns to the event loop, so input is handled between two pictures. After
  // an interruption the user gets a longer pause.
  drawTimer_.start(interrupted ? kDrawDelay : 0);
}

// ---- Pages are deleted, moved, inserted

// Keys and the mouse aren't greyed as menus are: who uses them is told why nothing happens.
static bool mayEdit(int command) {
  return GetActiveDocument().MayEdit(DK_PERM_ASSEMBLE) && CommandRouter::get().IsEnabled(command);
}

bool ThumbnailPane::eventFilter(QObject* watched, QEvent* event) {
  if (watched == list_ && event->type() == QEvent::KeyPress) {
    const int key = static_cast<QKeyEvent*>(event)->key();
    if (key == Qt::Key_Delete || key == Qt::Key_Backspace) {
      deleteSelected();
      return true;
    }
    // Pages follow each other, though they stand below each other.
    const int step = key == Qt::Key_Right ? 1 : key == Qt::Key_Left ? -1 : 0;
    // With Shift or Ctrl the arrows go on to the list. The keypad flag is ignored, since some
    // keyboards set it for arrow keys.
    if (step && !(static_cast<QKeyEvent*>(event)->modifiers() & ~Qt::KeypadModifier)) {
      // Before the first page and behind the last the index is invalid: the selection stays, but
      // the key is still consumed.
      const QModelIndex next = model_->index(list_->currentIndex().row() + step, 0);
      if (next.isValid()) list_->setCurrentIndex(next);
      return true;
    }
  }
  return CDockablePane::eventFilter(watched, event);
}

void ThumbnailPane::deleteSelected() {
  const std::vector<int> pages = selectedPages();
  if (pages.empty() || !mayEdit(Cmd::DeletePages)) return;
  // Checked before the question, so that nobody confirms what cannot be done.
  if (static_cast<int>(pages.size()) == model_->rowCount({})) {
    showMessage(translated("You cannot delete all pages in the document."));
    return;
  }
  if (!showMessage(translated(pages.size() == 1 ? "Are you sure that you want to delete the selected page?"
                                                : "Are you sure that you want to delete the selected pages?"),
                   true))
    return;
  EditPages("Delete Pages", pages.front(), "Unable To Delete Page/s",
            [&] { return DeletePages(GetActiveDKDoc(), pages); });
}

void ThumbnailPane::movePages(int target) {
  const std::vector<int> pages = selectedPages();
  if (pages.empty() || !mayEdit(Cmd::ReorderPages)) return;
  // Comparing states tells whether anything moved. If not, the numbers worked out below would be
  // wrong and the selection must stay.
  const auto before = GetDocState();
  MovePagesTo(pages, target);
  if (GetDocState() == before) return;
  // They stay selected, all of them.
  const int first = target - static_cast<int>(std::ranges::lower_bound(pages, target) - pages.begin());
  // Pages taken from before the target shift it down. With pages 1, 2 and 6 and target 5, two lie
  // before it, so first is 5 - 2 = 3 and last is 3 + 3 - 1 = 5.
  const int last = first + static_cast<int>(pages.size()) - 1;
  list_->selectionModel()->select({model_->index(first, 0), model_->index(last, 0)},
                                  QItemSelectionModel::ClearAndSelect);
}

// All files are opened first: one that cannot be leaves the document as it is. Of several pages people choose.
void ThumbnailPane::insertFiles(const QStringList& files, int target) {
  // With no document open the files are not inserted but handed to the frame, before any question
  // of permission.
  if (!files.isEmpty() && !frame_.IsDocumentOpen()) return frame_.DropFiles(files);
  if (files.isEmpty() || !mayEdit(Cmd::InsertPages)) return;
  struct Source {
    std::unique_ptr<DKDoc> doc;
    std::vector<int> pages;
  };
  std::vector<Source> sources;
  for (const QString& file : files) {
    // Page 0 is the choice for a file with a single page, which gets no dialog.
    sources.push_back({OpenPageSource(file, &frame_), {0}});
    Source& source = sources.back();
    // Leaving here or at a cancelled dialog also closes the files opened so far, which sources
    // owns.
    if (!source.doc) return;
    if (dkDocGetPageCount(source.doc.get()) < 2) continue;
    InsertPagesDialog dialog(file, source.doc.get(), &frame_);
    if (dialog.DoModal() != QDialog::Accepted) return;
    source.pages = dialog.pages;
  }
  EditPagesSlowly("Insert Document", target, "Unable To Insert Page/s into Document", [&](VNKProgress* progress) {
    int index = target;
    for (const auto& [doc, pages] : sources) {
      if (const int error = InsertPagesFromFile(GetActiveDKDoc(), index, doc.get(), pages, progress)) return error;
      // The next file goes behind the pages just inserted: with target 3 and two pages from the
      // first file, the second starts at 5.
      index += static_cast<int>(pages.size());
    }
    return 0;
  });
}
