/*
 * Keeps a list of files with their page counts in a dialog and runs a job over them. Files come by
 * button, by drop or through BeginWith(), and countPages() decides on those that need checking
 * before they become rows. The rows themselves are the list: GetFiles() reads order and paths from
 * them. Changes of rows lead to updateTotals(), which ends in updateButtons(). Run() brackets the
 * job with setBusy(), and while busy_ is set, the controls that would change the list are off.
 */
#include "utils/multifiledlg.h"

#include <QCollator>
#include <QDir>
#include <QDragEnterEvent>
#include <QHeaderView>
#include <QKeyEvent>
#include <QLabel>
#include <QMimeData>
#include <QProgressBar>
#include <QPushButton>
#include <QTreeWidget>
#include <algorithm>

#include "dkd/document/dkdoc.h"
#include "dkd/document/dkdoccollection.h"
#include "dkd/document/dkdocoptions.h"
#include "dkd/security/dkprotection.h"
#include "global/vnkerror.h"
#include "global/vnkimagein.h"
#include "platform/busy.h"
#include "platform/resource.h"
#include "utils/appservices.h"
#include "utils/filedialogs.h"
#include "utils/msgbox.h"
#include "utils/openfile.h"
#include "utils/progress.h"

namespace {

enum Column { kName, kPages, kRange };
constexpr int kPath = Qt::UserRole;  // of the name

// The full path is kept as data of the name, where GetFiles() reads it, because the visible text
// is only the file name. The range stays empty until updateTotals() fills it in.
QTreeWidgetItem* makeRow(const QString& path, int pages) {
  auto* row = new QTreeWidgetItem({QFileInfo(path).fileName(), QString::number(pages)});
  row->setData(kName, kPath, path);
  row->setToolTip(kName, path);
  row->setTextAlignment(kPages, Qt::AlignCenter);
  row->setTextAlignment(kRange, Qt::AlignCenter);
  row->setFlags(row->flags() & ~Qt::ItemIsDropEnabled);  // files are dragged between others, not into them
  return row;
}

}  // namespace

CMultiFileDialog::CMultiFileDialog(const QString& form, const Rules& rules, QWidget* parent)
    : CDialog(form, parent), rules_(rules), list_(Item<QTreeWidget>("files")) {
  setAcceptDrops(true);
  list_->setSelectionMode(QAbstractItemView::ExtendedSelection);
  list_->setDragDropMode(QAbstractItemView::InternalMove);
  list_->setColumnHidden(kRange, !rules_.ranges);
  list_->header()->setStretchLastSection(false);
  list_->header()->setSectionResizeMode(kName, QHeaderView::Stretch);
  for (const Column column : {kPages, kRange}) list_->setColumnWidth(column, 80);
  // Key presses go to the list, not to the dialog, so Delete and Backspace have to be caught
  // there.
  list_->installEventFilter(this);
  for (const char* line : {"status0", "status1"})  // a long path must not widen the window
    Item<QLabel>(line)->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
  const auto onClick = [this](const char* button, auto action) {
    connect(Item<QPushButton>(button), &QPushButton::clicked, this, action);
  };
  onClick("add", [this] { AddFiles(askOpenFiles(this, translated("Select PDF files for the batch"), rules_.filter)); });
  onClick("addFolder", [this] { addFolder(); });
  onClick("remove", [this] { removeSelected(); });
  onClick("up", [this] { moveSelected(-1); });
  onClick("down", [this] { moveSelected(1); });
  connect(list_, &QTreeWidget::itemSelectionChanged, this, [this] { updateButtons(); });
  // Added, moved and dragged rows all arrive by insertion. Removal doesn't, so removeSelected()
  // updates the totals itself.
  connect(list_->model(), &QAbstractItemModel::rowsInserted, this, [this] { updateTotals(); });
  // Brings the dialog into its idle state: empty status lines, no progress bar, fresh totals and
  // buttons.
  setBusy(nullptr);
}

// ---- The list

QStringList CMultiFileDialog::GetFiles() const {
  QStringList files;
  for (int i = 0; i < list_->topLevelItemCount(); ++i) files << list_->topLevelItem(i)->data(kName, kPath).toString();
  return files;
}

// Each folder once: links can lead in circles. Hidden files stay out.
void CMultiFileDialog::findFiles(const QString& folder, QSet<QString>& seen, QStringList& found) const {
  // Resolves links, so one that leads back to a parent gives a path already in `seen`. It is empty
  // for a folder that doesn't exist.
  const QString real = QFileInfo(folder).canonicalFilePath();
  if (real.isEmpty() || seen.contains(real)) return;
  seen.insert(real);
  QFileInfoList entries = QDir(folder).entryInfoList(QDir::Dirs | QDir::Files | QDir::NoDotAndDotDot);
  QCollator order;  // "page 9" before "page 10"
  order.setNumericMode(true);
  order.setCaseSensitivity(Qt::CaseInsensitive);
  std::ranges::stable_sort(
      entries, [&](const QFileInfo& a, const QFileInfo& b) { return order.compare(a.fileName(), b.fileName()) < 0; });
  // Folders and files are sorted together, so the files of a folder come where its name stands
  // among its neighbours.
  for (const QFileInfo& entry : std::as_const(entries)) {
    if (entry.isDir())
      findFiles(entry.filePath(), seen, found);
    else if (IsAcceptableFile(entry.filePath()))
      found << entry.filePath();
  }
}

// Returns 0 or an error code: VNK_PERMISSION for a file that must not be changed, or wants a password.
int CMultiFileDialog::countPages(const QString& path, int& count) {
  // Stands for files that are not opened, or that can't be.
  count = 1;
  const bool image = IsImageFile(path);
  // Images are always checked here, other files only where the rules let them in unopened. The
  // rest are tested by opening them below.
  if ((image || rules_.unopened) && !IsAcceptableFile(path))
    return vnkErrorSet(VNK_UNEXPECTED_FORMAT, "%s", path.toUtf8().constData());
  // At least 1, even when the pages of the image can't be counted.
  if (image) count = std::max(vnkImageGetPageCount(path.toStdString()), 1);
  if (image || (rules_.unopened && QFileInfo(path).suffix().toLower() != u"pdf")) return 0;
  std::unique_ptr<DKDoc> doc;
  int error = dkDocOpen(path.toStdString(), {}, doc);
  if (!error) {
    count = dkDocCollectionPageCount(doc.get());
    noteSigned(path, doc.get());
  }
  // A document that opens without owner access is reported like one that wants a password, so
  // AddFiles() can name both in one message.
  if (error == VNK_MISMATCH || (doc && !dkDocHasOwnerAccess(doc.get()))) error = VNK_PERMISSION;
  // Where files may stay unopened, a failure to open is no reason to refuse one; it then counts as
  // one page.
  return rules_.unopened ? 0 : error;
}

// Those in portfolios were opened too, to count their pages.
void CMultiFileDialog::noteSigned(const QString& path, DKDoc* doc) {
  // A signature deep inside a portfolio marks the outer file, as only that one is in the list.
  if (dkDocIsSigned(doc)) signed_.insert(path);
  for (const DKCollectionFile& file : dkDocGetCollectionFiles(doc)) {
    if (file.doc) noteSigned(path, file.doc.get());
  }
}

bool CMultiFileDialog::MayBreakSignatures() const {
  QStringList files = GetFiles();
  // Removing a row leaves its path in signed_, so only files still in the list are asked about.
  files.removeIf([this](const QString& path) { return !signed_.contains(path); });
  return files.isEmpty() ||
         showMessage(translated("These files are signed. In the new files their signatures will not be valid:\n\n%1\n\n"
                                "Do you want to continue?")
                         .arg(shortList(files)),
                     true);
}

void CMultiFileDialog::SelectFile(const QString& path) {
  const qsizetype row = GetFiles().indexOf(path);
  if (row >= 0) list_->setCurrentItem(list_->topLevelItem(static_cast<int>(row)));
}

// Works in three steps: folders are resolved to files, each new file is checked, and then all good
// ones are added together. Files that can't be added are collected and reported at the end, so one
// bad file doesn't stop the others.
void CMultiFileDialog::AddFiles(const QStringList& paths) {
  QStringList files = GetFiles(), found, locked, refused;
  // `known` starts with the files in the list and grows with each new one, so a file given twice,
  // or both alone and in its folder, is added once.
  QSet<QString> known(files.begin(), files.end()), folders;
  for (const QString& path : paths) {
    if (QFileInfo(path).isDir())
      findFiles(path, folders, found);
    else
      found << path;
  }
  QList<QTreeWidgetItem*> rows;
  {
    // The block ends the progress dialog before any message is shown.
    CProgressDialog progress(translated("Add Files"), this);
    for (const QString& file : std::as_const(found)) {
      const QString path = QFileInfo(file).absoluteFilePath();
      progress.SetStatusText(0, QFileInfo(file).fileName());
      // Each file advances the bar by its share, 25 for each of four. When this stops the loop,
      // the rows made so far are still added.
      if (progress.progress().Add(100.0 / static_cast<double>(found.size()))) break;
      if (known.contains(path)) continue;
      known.insert(path);
      const VNKErrorGuard guard;
      int pages = 0;
      const int error = countPages(path, pages);
      if (!error) rows << makeRow(path, pages);
      if (error == VNK_PERMISSION) locked << path;
      // The error text is fetched at once, before the next file can set another error.
      if (error && error != VNK_PERMISSION) refused << path + QStringLiteral("\n") + lastErrorText();
    }
  }
  // Added in one go, so the totals are counted once and not for each file.
  list_->addTopLevelItems(rows);
  if (!rows.isEmpty()) list_->scrollToItem(rows.last());
  if (!locked.isEmpty())
    showMessage(translated("Encrypted file\n\n%1\n\nPlease remove the encryption before\ntrying to add this file.")
                    .arg(shortList(locked)));
  if (!refused.isEmpty()) showMessage(translated("Cannot add document: %1").arg(shortList(refused)));
}

// A page count other than 0 is taken as given, without opening the file; with 0 the pages are
// counted here. A file that fails this is left out without a message.
void CMultiFileDialog::BeginWith(const QString& path, int shown) {
  const VNKErrorGuard guard;
  int pages = shown;
  if (!path.isEmpty() && (pages || countPages(path, pages) == 0)) list_->insertTopLevelItem(0, makeRow(path, pages));
}

void CMultiFileDialog::addFolder() {
  const QString folder = askExistingFolder(this, translated("Add a folder (and sub-folders) to the batch of files"),
                                           GetDialogStartFolder());
  if (folder.isEmpty()) return;
  SetDialogStartFolder(folder);
  AddFiles({folder});
}

QList<int> CMultiFileDialog::selectedRows() const {
  QList<int> rows;
  for (QTreeWidgetItem* row : list_->selectedItems()) rows << list_->indexOfTopLevelItem(row);
  // Qt doesn't promise the selection in the order of the rows, which removing and moving rely on.
  std::ranges::sort(rows);
  return rows;
}

void CMultiFileDialog::removeSelected() {
  const QList<int> rows = selectedRows();
  if (rows.isEmpty()) return;
  // Deleting an item also takes it out of the tree.
  qDeleteAll(list_->selectedItems());
  // Selects the row that moved into the first gap: with rows 1 and 2 of five removed, the former
  // row 3. After the last row it falls back to the new last one, and in an empty list to none.
  list_->setCurrentItem(list_->topLevelItem(std::min(rows.first(), list_->topLevelItemCount() - 1)));
  updateTotals();
}

// All selected files move by one place.
void CMultiFileDialog::moveSelected(int by) {
  QList<int> rows = selectedRows();
  // Going down, the lowest row must move first. With rows 2 and 3 selected, 3 goes to 4 and then 2
  // to 3; the other way round, row 2 would move twice and row 3 not at all.
  if (by > 0) std::ranges::reverse(rows);
  QList<QTreeWidgetItem*> moved;
  for (const int row : std::as_const(rows)) {
    moved << list_->takeTopLevelItem(row);
    // Stays within the list, and `moved` isn't empty below, because updateButtons() turns the
    // buttons off without a selection or when its end has been reached.
    list_->insertTopLevelItem(row + by, moved.last());
  }
  // Taking a row out loses its selection. NoUpdate sets only the current row, and the loop then
  // selects all moved ones again.
  list_->setCurrentItem(moved.first(), 0, QItemSelectionModel::NoUpdate);
  for (QTreeWidgetItem* row : std::as_const(moved)) row->setSelected(true);
  list_->setFocus();
}

void CMultiFileDialog::updateTotals() {
  const int count = list_->topLevelItemCount();
  int pages = 0;
  for (int i = 0; i < count; ++i) {
    QTreeWidgetItem* row = list_->topLevelItem(i);
    // Ranges run on through the files: 3 and 5 pages give 1-3 and 4-8. Rewriting them also removes
    // the "Done" that a job has left.
    const int first = pages + 1;
    pages += row->text(kPages).toInt();
    row->setText(kRange, QStringLiteral("%1-%2").arg(first).arg(pages));
  }
  Item<QLabel>("total")->setText(translated("Files: %1    Pages: %2").arg(count).arg(pages));
  updateButtons();
}

void CMultiFileDialog::updateButtons() {
  const int count = list_->topLevelItemCount();
  // True only with a selected row, so the first and last items used below exist.
  const bool any = !busy_ && !list_->selectedItems().isEmpty();
  Enable({"add", "addFolder"}, !busy_);
  Enable({"remove"}, any);
  Enable({"up"}, any && !list_->topLevelItem(0)->isSelected());
  Enable({"down"}, any && !list_->topLevelItem(count - 1)->isSelected());
  Enable({"ok"}, !busy_ && count >= rules_.minimum);
}

bool CMultiFileDialog::eventFilter(QObject* watched, QEvent* event) {
  if (watched == list_ && event->type() == QEvent::KeyPress) {
    const int key = static_cast<QKeyEvent*>(event)->key();
    if (key == Qt::Key_Delete || key == Qt::Key_Backspace) {
      if (!busy_) removeSelected();
      // Both keys are consumed during a job too, though they then do nothing.
      return true;
    }
  }
  return CDialog::eventFilter(watched, event);
}

void CMultiFileDialog::dragEnterEvent(QDragEnterEvent* event) {
  if (event->mimeData()->hasUrls() && !busy_) event->acceptProposedAction();
}

void CMultiFileDialog::dropEvent(QDropEvent* event) {
  // Copied out of the event, which no longer exists when the queued call runs.
  QStringList files;
  for (const QUrl& url : event->mimeData()->urls()) files << url.toLocalFile();
  event->acceptProposedAction();
  // The other program waits until the drop is done.
  QMetaObject::invokeMethod(
      this, [=, this] { AddFiles(files); }, Qt::QueuedConnection);
}

// ---- The work

int CMultiFileDialog::Run(const std::function<int(VNKProgress& progress)>& work) {
  CBusyScope busy(*this);
  VNKProgress progress(100);
  // The callbacks refer to `busy` and to this dialog, so the job must not keep `progress` after it
  // returns. Level 0 writes to the first status line, other levels to the second.
  progress.SetCallbacks({[this](int level, const std::string& text) {
                           Item<QLabel>(level == 0 ? "status0" : "status1")->setText(QString::fromStdString(text));
                         },
                         [this](int percent) { showProgress(percent); }, [&] { return busy.Poll(); }});
  setBusy(&busy);
  const int error = work(progress);
  // busy_ points to a local object, so it has to be reset before this method returns.
  setBusy(nullptr);
  return error;
}

void CMultiFileDialog::setBusy(CBusyScope* busy) {
  busy_ = busy;
  // No row is being worked on yet, so the first report of progress selects row 0.
  row_ = -1;
  for (const char* line : {"status0", "status1"}) Item<QLabel>(line)->clear();
  item("progress")->setVisible(busy);
  Item<QProgressBar>("progress")->setValue(0);
  // During a job the column is shown even where ranges are not wanted, because "Done" appears in
  // it.
  list_->setColumnHidden(kRange, !busy && !rules_.ranges);
  list_->setDragEnabled(!busy);
  updateTotals();
}

// The file that is worked on is selected, those before it are done. Saving the result counts anew, which shows nothing.
void CMultiFileDialog::showProgress(int percent) {
  // With 5 files, 50 percent gives row 2. At 100 percent the result would be 5, so it is held to
  // the last row, 4.
  const int count = list_->topLevelItemCount(), row = std::min(percent * count / 100, count - 1);
  if (row <= row_) return;
  // One step may pass several files: from row 1 to row 4, rows 1, 2 and 3 are marked.
  for (int i = std::max(row_, 0); i < row; ++i) list_->topLevelItem(i)->setText(kRange, translated("Done"));
  row_ = row;
  list_->setCurrentItem(list_->topLevelItem(row));
  Item<QProgressBar>("progress")->setValue(percent);
}

void CMultiFileDialog::OnCancel() {
  // During a job the dialog stays open and only the job is told to stop; otherwise it closes as
  // rejected.
  busy_ ? busy_->Stop() : End(Rejected);
}
