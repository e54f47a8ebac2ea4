/*
 * Shows the files of the open portfolio as rows with a picture and a name, and runs the commands
 * that add, remove, move, export and describe them. Signals of the document lead to refresh or
 * showEdit, which rebuild the rows or drop a stale picture; a row chosen by the user goes through
 * openCurrent to the document. Row numbers serve as indexes into the portfolio's file list, so the
 * rows have to match that list. While following_ is set, a change of the current row opens
 * nothing. A single-shot timer drives drawNext, which draws one visible picture at a time.
 */
#include "editor/portfolio/collectionpane.h"

#include <QDir>
#include <QKeyEvent>
#include <QLabel>
#include <QListWidget>
#include <QMimeData>
#include <QPainter>
#include <QScrollBar>
#include <QStyledItemDelegate>
#include <QUrl>
#include <algorithm>

#include "commandnames.h"
#include "dkd/document/dkportfolio.h"
#include "dkd/save/dksave.h"
#include "dkd/security/dksecurity.h"
#include "editor/portfolio/createcollectiondlg.h"
#include "editor/portfolio/filepropsdlg.h"
#include "global/vnkerror.h"
#include "platform/busy.h"
#include "platform/icons.h"
#include "platform/resource.h"
#include "sevo/document/collectiondlg.h"
#include "sevo/shell/mainframe.h"
#include "sevo/shell/wishes.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/calmdrag.h"
#include "utils/filedialogs.h"
#include "utils/msgbox.h"
#include "utils/progress.h"

namespace {

constexpr QSize kPicture(150, 120);
constexpr int kIconSize = 64;    // of files without a picture
constexpr int kDrawDelay = 60;   // milliseconds after an input or a scroll
constexpr int kEditPause = 500;  // until a page that somebody edits is drawn here too

// The pixmap has ratio times as many pixels and knows its ratio, so the painter works in logical
// units. The icon is centred: (150 - 64) / 2 = 43 from the left and (120 - 64) / 2 = 28 from the
// top.
QPixmap iconFor(DKCollectionFile::Kind kind, double ratio) {
  using Kind = DKCollectionFile::Kind;
  const char* icon = kind == Kind::Image ? "file-image" : kind == Kind::Media ? "file-media" : "file-other";
  QPixmap picture(kPicture * ratio);
  picture.setDevicePixelRatio(ratio);
  picture.fill(Qt::transparent);
  QPainter painter(&picture);
  const QPoint corner((kPicture.width() - kIconSize) / 2, (kPicture.height() - kIconSize) / 2);
  themedIcon(kind == Kind::PDF ? "new" : icon).paint(&painter, QRect(corner, QSize(kIconSize, kIconSize)));
  return picture;
}

// What is selected keeps its colours.
QIcon unchanging(const QPixmap& picture) {
  QIcon icon(picture);
  // For a selected row QIcon would otherwise derive a tinted picture from the normal one.
  icon.addPixmap(picture, QIcon::Selected);
  return icon;
}

}  // namespace

// Files of the list and of other programs are dropped between two rows.
class CollectionPane::List : public CalmDrag<QListWidget> {
 public:
  explicit List(CollectionPane& pane) : pane_(pane) {}

 protected:
  // The view accepts a drag by these types, so without this one files from other programs would be
  // turned away.
  QStringList mimeTypes() const override { return QListWidget::mimeTypes() << "text/uri-list"; }
  Qt::DropActions supportedDropActions() const override { return Qt::MoveAction | Qt::CopyAction; }
  void dropEvent(QDropEvent* event) override {
    const bool below = dropIndicatorPosition() == BelowItem;
    const QModelIndex index = indexAt(event->position().toPoint());
    // The target is the row before which things go: a drop on the lower edge of row 2 gives 3, one
    // where no row is gives the number of rows.
    const int target = index.isValid() ? index.row() + below : count();
    QStringList files;
    for (const QUrl& url : event->mimeData()->urls()) files << url.toLocalFile();
    const bool own = event->source() == this;
    event->setDropAction(Qt::CopyAction);  // whoever dragged must not remove anything
    event->accept();
    // The drop handler of the base class is not called, so the view has to be taken out of its
    // dragging state here.
    setState(NoState);
    // The drag still goes on: rows change when it is done.
    const auto take = [=, this] { own ? pane_.MoveItemsTo(target) : pane_.addFiles(files); };
    // The lambda holds copies of own, target and files, because the event is gone by the time it
    // runs.
    QMetaObject::invokeMethod(this, take, Qt::QueuedConnection);
  }
  void keyPressEvent(QKeyEvent* event) override {
    if (event->key() == Qt::Key_Delete || event->key() == Qt::Key_Backspace)
      CommandRouter::get().Run(Cmd::RemovePortfolioItems);
    else if (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter)
      pane_.openElsewhere();
    else
      CalmDrag::keyPressEvent(event);
  }

 private:
  CollectionPane& pane_;
};

// The name stands below the picture.
class CollectionPane::Delegate : public QStyledItemDelegate {
 public:
  using QStyledItemDelegate::QStyledItemDelegate;

 protected:
  void initStyleOption(QStyleOptionViewItem* option, const QModelIndex& index) const override {
    QStyledItemDelegate::initStyleOption(option, index);
    option->decorationPosition = QStyleOptionViewItem::Top;
    option->decorationAlignment = option->displayAlignment = Qt::AlignCenter;
    // A long name loses its middle, so that its start and its extension can still be read.
    option->textElideMode = Qt::ElideMiddle;
  }
};

CollectionPane::CollectionPane(CMainFrame& frame)
    : CDockablePane("Portfolio", translated("Portfolios"), &frame),
      frame_(frame),
      document_(frame.GetActiveDocument()),
      list_(new List(*this)) {
  using Me = CollectionPane;
  Command(Cmd::NewPortfolio, &Me::OnCreate);
  Command(Cmd::AddPortfolioItems, &Me::OnAdd, &Me::OnUpdateEdit);
  Command(Cmd::RemovePortfolioItems, &Me::OnRemove, &Me::OnUpdateRemove);
  Command(Cmd::ExportPortfolioItems, &Me::OnExport, &Me::OnUpdateExport);
  Command(Cmd::PortfolioItemProperties, &Me::OnProperties, &Me::OnUpdateProperties);
  SetContent(
      {Cmd::AddPortfolioItems, Cmd::RemovePortfolioItems, Cmd::ExportPortfolioItems, Cmd::PortfolioItemProperties},
      list_);
  list_->setItemDelegate(new Delegate(list_));
  list_->setIconSize(kPicture);
  list_->setSelectionMode(QAbstractItemView::ExtendedSelection);
  list_->setDragDropMode(QAbstractItemView::DragDrop);
  list_->setDefaultDropAction(Qt::MoveAction);
  list_->setVerticalScrollMode(QAbstractItemView::ScrollPerPixel);
  list_->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  // Qt may measure one row and take its size for all, so rows must not differ in size.
  list_->setUniformItemSizes(true);
  list_->setFrameShape(QFrame::NoFrame);
  list_->setMinimumWidth(kPicture.width() + 30);
  // This comes also when the code itself changes the row; openCurrent then looks at following_.
  connect(list_, &QListWidget::currentRowChanged, this, [this] { openCurrent(); });
  connect(list_, &QListWidget::itemDoubleClicked, this, [this] { openElsewhere(); });
  drawTimer_.setSingleShot(true);
  connect(&drawTimer_, &QTimer::timeout, this, [this] { drawNext(); });
  connect(list_->verticalScrollBar(), &QScrollBar::valueChanged, this, [this] { drawTimer_.start(kDrawDelay); });
  connect(this, &QDockWidget::visibilityChanged, this, [this](bool visible) {
    // It was there when the program ended.
    if (visible && !HasContent()) QMetaObject::invokeMethod(this, &QWidget::hide, Qt::QueuedConnection);
    // drawNext does nothing while the pane is hidden, so pictures may be missing when it appears.
    drawTimer_.start(kDrawDelay);
  });
  connect(&document_, &CTalvekSevoDoc::ContentLoaded, this, &CollectionPane::showDocument);
  // Closing is handled like opening: the pictures go, and the pane hides when there is no
  // portfolio.
  connect(&document_, &CTalvekSevoDoc::ContentClosed, this, [this] { showDocument(CTalvekSevoDoc::Load::Opened); });
  connect(&document_, &CTalvekSevoDoc::Edited, this, &CollectionPane::showEdit);
}

// ---- The list

void CollectionPane::showDocument(CTalvekSevoDoc::Load how) {
  // Another file of the same portfolio is shown: the rows stay, and just the selection moves.
  if (how == CTalvekSevoDoc::Load::Member) return selectShown();
  // Pictures outlive a load of the kind Again. Other loads may bring a different portfolio, whose
  // keys could happen to be the same, so the pictures must go.
  if (how != CTalvekSevoDoc::Load::Again) {
    pictures_.clear();
    setVisible(HasContent());
    if (HasContent()) raise();
  }
  refresh();
}

// The first page of the file that is shown may look different.
void CollectionPane::showEdit(const DocChange& what) {
  if (what.Has(DocChange::Members)) return refresh();
  const int shown = document_.GetPortfolioItem();
  // The picture shows page 0, so an edit that begins behind it changes nothing here.
  if (shown < 0 || what.first > 0) return;
  pictures_.erase(keyOf(shown));
  // Each further edit starts the pause anew, so that steady typing does not draw the page again
  // and again. The row keeps its old picture meanwhile.
  drawTimer_.start(kEditPause);
}

// A key holds no row number, so a picture is found again after files were moved or removed. Needs
// an open portfolio and a row within its list.
CollectionPane::Key CollectionPane::keyOf(int row) const {
  const DKCollectionFile& file = dkDocGetCollectionFiles(document_.GetPortfolio())[static_cast<std::size_t>(row)];
  return {file.fileSpec->ref, file.name};
}

void CollectionPane::refresh() {
  // Clearing and filling the list can change the current row, which would otherwise make
  // openCurrent open a file.
  const QScopedValueRollback<bool> following(following_, true);
  const int scroll = list_->verticalScrollBar()->value();
  list_->clear();
  if (DKDoc* portfolio = document_.GetPortfolio()) {
    std::map<DKCollectionFile::Kind, QIcon> icons;
    for (const DKCollectionFile& file : dkDocGetCollectionFiles(portfolio)) {
      const auto known = pictures_.find({file.fileSpec->ref, file.name});
      auto* row = new QListWidgetItem(QString::fromStdString(file.name), list_);
      // The icon of a kind is drawn at its first use and shared by the rows of that kind that have
      // no picture.
      QIcon& icon = icons[file.kind];
      if (icon.isNull()) icon = unchanging(iconFor(file.kind, devicePixelRatioF()));
      row->setIcon(known == pictures_.end() ? icon : unchanging(known->second));
      // Otherwise something could be dropped onto a row; now drops fall between rows.
      row->setFlags(row->flags() & ~Qt::ItemIsDropEnabled);
      row->setToolTip(row->text());
    }
  }
  list_->verticalScrollBar()->setValue(scroll);
  selectShown();
  drawTimer_.start(kDrawDelay);
}

void CollectionPane::selectShown() {
  // When refresh calls this, the flag goes back to true at the end, not to false, so the rest of
  // refresh stays covered.
  const QScopedValueRollback<bool> following(following_, true);
  const int shown = document_.GetPortfolioItem();
  if (shown >= 0 && list_->currentRow() != shown) list_->setCurrentRow(shown);
}

// Files of other kinds open in the desktop's programs, when somebody asks for it.
void CollectionPane::openCurrent() {
  const int row = list_->currentRow();
  if (following_ || row < 0) return;
  const DKCollectionFile& file = dkDocGetCollectionFiles(document_.GetPortfolio())[static_cast<std::size_t>(row)];
  // The notice belongs to the row that was chosen before, so it goes whatever the new file is.
  HideNotice(std::exchange(otherKind_, 0));
  if (file.kind != DKCollectionFile::Kind::PDF) {
    using Kind = DKCollectionFile::Kind;
    const char* open = file.kind == Kind::Image ? "Open Image" : file.kind == Kind::Media ? "Play Media" : "Open Media";
    otherKind_ = ShowNotice(
        translated("'%1' is not a PDF document. Another program can show it.").arg(QString::fromStdString(file.name)),
        {{translated(open), [this] { openElsewhere(); }}});
    return;
  }
  // When opening fails, the selection returns to the file that the document still shows.
  if (!document_.OpenPortfolioItem(row)) return selectShown();
  if (dkDocHasCollectionFiles(document_.GetDKDoc()))
    ShowNotice(translated("This file is a portfolio itself. Export it to open the files in it."),
               {Cmd::ExportPortfolioItems});
}

// A copy, in a folder that goes with the program. Links to files are followed in the same way, but for programs.
void CollectionPane::openElsewhere() {
  const int row = list_->currentRow();
  if (row < 0 || !HasContent()) return;
  const auto index = static_cast<std::size_t>(row);
  const DKCollectionFile& file = dkDocGetCollectionFiles(document_.GetPortfolio())[index];
  if (file.kind == DKCollectionFile::Kind::PDF) return;
  std::set<std::string> taken;
  if (!copies_) copies_ = std::make_unique<QTemporaryDir>();
  // A folder for each row keeps files of the same name apart: row 3 uses folder 3, row 5 uses
  // folder 5.
  const QString folder = copies_->filePath(QString::number(row));
  const QString path = folder + u'/' + QString::fromStdString(collectionFreeName(file.name, taken));
  if (!QDir().mkpath(folder) || dkDocExtractCollectionFile(document_.GetPortfolio(), index, path.toStdString()))
    return showErrorMessage(translated("The file could not be opened."));
  Q_EMIT frame_.GetSevoView().LinkActivated(path, true);
}

std::vector<int> CollectionPane::selectedRows() const {
  std::vector<int> rows;
  for (const QModelIndex& index : list_->selectionModel()->selectedIndexes()) rows.push_back(index.row());
  // Qt gives the selected rows in no fixed order, but OnRemove and MoveItemsTo count on rising
  // numbers.
  std::ranges::sort(rows);
  return rows;
}

// ---- Commands

void CollectionPane::CreatePortfolio(const QStringList& files) {
  CreateCollectionDlg dialog(&frame_);
  dialog.AddFiles(files);
  // The result stays empty when the portfolio was saved but is not to be opened.
  if (dialog.DoModal() == QDialog::Accepted && !dialog.result.isEmpty()) frame_.OpenFile(dialog.result);
}

void CollectionPane::OnUpdateEdit(CCmdUI& ui) {
  ui.Enable(document_.MayEditPortfolio());
}

void CollectionPane::OnAdd() {
  addFiles(askOpenFiles(&frame_, translated("Add a file to the portfolio"), kPortfolioFilter));
}

void CollectionPane::addFiles(const QStringList& files) {
  std::vector<std::string> paths;
  QStringList others;
  for (const QString& file : files) {
    // Files that cannot be taken are named in one message, and the others are still added.
    dkPortfolioTakes(file.toStdString()) ? paths.push_back(file.toStdString()) : others.push_back(file);
  }
  if (!others.isEmpty())
    showMessage(translated("Portfolios can't hold these:") + QStringLiteral("\n\n") + shortList(others));
  if (paths.empty()) return;
  const auto change = [&] {
    CProgressDialog progress(translated("Add Items"), &frame_);
    return dkDocAddToPortfolio(document_.GetPortfolio(), paths, &progress.progress());
  };
  document_.EditPortfolio("Add Items", change, "Unable To Insert Document/s into portfolio");
  list_->setFocus();
}

void CollectionPane::OnUpdateRemove(CCmdUI& ui) {
  ui.Enable(document_.MayEditPortfolio() && !list_->selectedItems().isEmpty());
}

void CollectionPane::OnRemove() {
  const std::vector<int> rows = selectedRows();
  // At least one file has to stay. An empty list, with 0 of 0 selected, ends here as well.
  if (static_cast<int>(rows.size()) == list_->count())
    return void(showMessage(translated("You cannot delete all documents in the portfolio.")));
  if (!showMessage(translated("Are you sure that you want to delete the selected document/s from the portfolio?"),
                   true))
    return;
  const auto change = [&] {
    int error = 0;
    // From the last to the first, so that the numbers still to come stay right: of rows 1 and 3,
    // removing 1 first would turn 3 into 2. The first error ends the loop and is handed to
    // EditPortfolio.
    for (auto row = rows.rbegin(); row != rows.rend() && !error; ++row)
      error = dkDocDeletePortfolio(document_.GetPortfolio(), static_cast<std::size_t>(*row));
    return error;
  };
  document_.EditPortfolio("Remove Items", change, "Unable To Delete Document/s from portfolio");
}

// The selected files keep their order. Each finds its place behind the one before it.
void CollectionPane::MoveItemsTo(int target) {
  const std::vector<int> rows = selectedRows();
  const auto change = [&] {
    int before = 0, error = 0;
    for (std::size_t i = 0; i < rows.size() && !error; ++i) {
      // Here before counts the files already moved down; each of them has shifted the rows between
      // by one. Take files A to E, rows 0 and 3, target 2: A goes from 0 to 1, behind B, and
      // before becomes 1. D then goes from 3 to 2 + 1 - 1 = 2, before C. The order is now B A D C
      // E.
      const bool down = rows[i] < target;
      const int from = down ? rows[i] - before : rows[i],
                to = down ? target - 1 : target + static_cast<int>(i) - before;
      before += down;
      error = dkDocMovePortfolioMember(document_.GetPortfolio(), static_cast<std::size_t>(from),
                                       static_cast<std::size_t>(to), !down);
    }
    return error;
  };
  if (!document_.EditPortfolio("Re-order Items", change, "Unable To Reorder Pages/s")) return;
  // The moved files stand together. Their first row is the target less the selected rows that were
  // above it: 2 - 1 = 1 in that example, so rows 1 and 2 are selected again.
  const int first = target - static_cast<int>(std::ranges::lower_bound(rows, target) - rows.begin());
  list_->clearSelection();
  for (int i = 0; i < static_cast<int>(rows.size()); ++i) list_->item(first + i)->setSelected(true);
}

void CollectionPane::OnUpdateExport(CCmdUI& ui) {
  // HasContent comes first, so that the permission is not asked of a null portfolio.
  ui.Enable(HasContent() && dkDocIsAllowed(document_.GetPortfolio(), DK_PERM_ASSEMBLE));
}

// Files that were changed here are written as they are now, all others byte for byte.
static int exportFile(DKDoc* portfolio, std::size_t index, const std::string& path) {
  const DKCollectionFile& file = dkDocGetCollectionFiles(portfolio)[index];
  if (!dkCollectionFileIsModified(file)) return dkDocExtractCollectionFile(portfolio, index, path);
  // What is written is the document in memory, so it stays locked until the save has returned.
  const DKModifyLock lock(file.doc.get());
  DKSaveOptions options;
  options.alone = true;
  return dkDocSave(file.doc.get(), path, nullptr, options);
}

void CollectionPane::OnExport() {
  DKDoc* portfolio = document_.GetPortfolio();
  // Changed files are exported from memory, so editing in the view has to end first; if it does
  // not, nothing is exported.
  if (!frame_.GetSevoView().LeaveEditingState()) return;
  std::vector<DKCollectionFile>& files = dkDocGetCollectionFiles(portfolio);
  if (CollectionDlg(portfolio, CollectionDlg::Export, &frame_).DoModal() != QDialog::Accepted) return;
  std::vector<std::pair<std::size_t, QString>> chosen;
  std::set<std::string> taken;
  QStringList names, failed;
  for (std::size_t i = 0; i < files.size(); ++i) {
    // Reads the user's mark and sets it back to true in one go, which leaves each file marked
    // after the loop.
    if (!std::exchange(files[i].selected, true)) continue;
    names << QString::fromStdString(collectionFreeName(files[i].name, taken));
    chosen.emplace_back(i, names.last());
  }
  const QString folder =
      names.isEmpty() ? QString()
                      : askFolder(&frame_, translated("Select folder into which content will be extracted."), names);
  // Nothing was marked, or no folder was chosen.
  if (folder.isEmpty()) return;
  for (const auto& [index, name] : chosen) {
    const VNKErrorGuard guard;
    // A file that fails is noted with its reason, and the next ones are still written.
    if (exportFile(portfolio, index, (folder + u'/' + name).toStdString()))
      failed << name + QStringLiteral("\n  ") + lastErrorText();
  }
  if (!failed.isEmpty()) showMessage(translated("These could not be processed:") + u'\n' + shortList(failed));
}

void CollectionPane::OnUpdateProperties(CCmdUI& ui) {
  ui.Enable(HasContent() && !list_->selectedItems().isEmpty());
}

void CollectionPane::OnProperties() {
  // Needs a selected row; OnUpdateProperties enables the command when there is one.
  const int row = selectedRows().front();
  const DKCollectionFile& file = dkDocGetCollectionFiles(document_.GetPortfolio())[static_cast<std::size_t>(row)];
  // The properties of a PDF file are asked for the document in the window, so that file has to be
  // opened first.
  if (file.kind != DKCollectionFile::Kind::PDF)
    FilePropsDialog(document_.GetPortfolio(), static_cast<std::size_t>(row), &frame_).DoModal();
  else if (document_.OpenPortfolioItem(row))
    Q_EMIT GetWishes().ShowProperties(document_.GetDKDoc());
}

// ---- Pictures

void CollectionPane::drawNext() {
  // Each call draws at most one picture and starts the timer for the next, so that input is
  // handled in between. When the visible PDF files have their pictures, the loop ends without a
  // start, and the timer rests until a scroll, an edit or a refresh.
  if (!isVisible() || !HasContent()) return;
  if (CBusyScope::busy()) return drawTimer_.start(kDrawDelay);
  const std::vector<DKCollectionFile>& files = dkDocGetCollectionFiles(document_.GetPortfolio());
  const QRect window = list_->viewport()->rect();
  for (int row = 0; row < list_->count(); ++row) {
    if (files[static_cast<std::size_t>(row)].kind != DKCollectionFile::Kind::PDF || pictures_.contains(keyOf(row)) ||
        !list_->visualItemRect(list_->item(row)).intersects(window))
      continue;
    QPixmap picture = iconFor(DKCollectionFile::Kind::PDF, devicePixelRatioF());  // of files that cannot be opened
    const bool interrupted = !draw(row, picture);
    // An unfinished picture is thrown away and tried again after 60 ms. For a file that cannot be
    // opened the icon is stored as its picture, so that it is not tried over and over.
    if (!interrupted) {
      pictures_[keyOf(row)] = picture;
      list_->item(row)->setIcon(unchanging(picture));
    }
    return drawTimer_.start(interrupted ? kDrawDelay : 0);
  }
}

// False when an input came between. The file is let go again.
bool CollectionPane::draw(int row, QPixmap& picture) {
  const VNKErrorGuard guard;
  DKDoc *portfolio = document_.GetPortfolio(), *member = nullptr;
  // This counts as done: the icon that the caller put into picture stays.
  if (dkDocOpenCollectionFile(portfolio, static_cast<std::size_t>(row), portfolio->password, member)) return true;
  bool interrupted = false;
  if (DKPage* page = dkDocGetPage(member, 0)) {
    const double ratio = devicePixelRatioF();
    const QSizeF shown(dkPageGetShownWidth(page), dkPageGetShownHeight(page));
    // The page is fitted into 142 by 112, which leaves a margin: 595 by 842 becomes 79 by 112. A
    // side of an extremely narrow page could round to 0, so each is at least 1.
    const QSize size = shown.scaled(kPicture - QSize(8, 8), Qt::KeepAspectRatio).toSize().expandedTo({1, 1});
    // The scale counts device pixels: at a ratio of 2 that page gets 112 * 2 / 842, about 0.27.
    const PagePictures::Wish wish{0, size.height() * ratio / shown.height(), QRect({}, size * ratio)};
    PagePictures pictures;
    {
      CInputWatch input;
      pictures.Draw(member, wish, [&](bool) { return interrupted = input.Poll(); });
    }
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    // Centred, so that 79 by 112 begins at (35, 4).
    const QRect place(QPoint((kPicture.width() - size.width()) / 2, (kPicture.height() - size.height()) / 2), size);
    PaintPaper(painter, place);
    painter.setClipRect(place);
    pictures.Paint(painter, 0, place, wish.scale, ratio);
  }
  if (member == document_.GetDKDoc()) frame_.GetSevoView().ReleasePage(0);
  // Reached after an interruption too, so that each file opened above is released again.
  document_.ReleasePortfolioItem(row);
  return !interrupted;
}

void AddPortfolio(CMainFrame& frame) {
  auto* pane = new CollectionPane(frame);
  frame.AddPane(pane, Cmd::Portfolio);
  // It is showDocument that brings the pane up when a portfolio is loaded.
  pane->hide();
  frame.TakeDropped(
      "portfolio",
      [](const DroppedFiles& files) {
        return files.AreSeveralDocuments() && CommandRouter::get().IsEnabled(Cmd::NewPortfolio);
      },
      [pane](const DroppedFiles& files) { pane->CreatePortfolio(files.paths); });
}
