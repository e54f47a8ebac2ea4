/*
 * Runs a search or a replacement over a list of PDF files, one after the other, and shows in each
 * row what came of it. findAll and replaceAll both hand a function for a single file to run, which
 * walks the list, sets the states, adds up the matches and deals with errors and cancelling. The
 * function searches page text or, with the hyperlinks box ticked, the links. The rows of the tree
 * widget are the only store of the list: path, present place and status are kept there as item
 * data. A replacement first asks in a second dialog where changed and failed files go.
 */
#include "editor/find/findfilesdlg.h"

#include <QCheckBox>
#include <QComboBox>
#include <QDir>
#include <QFileInfo>
#include <QHeaderView>
#include <QKeyEvent>
#include <QLabel>
#include <QPushButton>
#include <QSet>
#include <QTreeWidget>
#include <optional>

#include "commandnames.h"
#include "dkd/document/dkdoc.h"
#include "editor/find/findresults.h"
#include "editor/find/findsource.h"
#include "global/vnkbackup.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "platform/profile.h"
#include "platform/resource.h"
#include "platform/windowplace.h"
#include "sevo/document/portfoliomembers.h"
#include "sevo/shell/mainframe.h"
#include "utils/appservices.h"
#include "utils/filedialogs.h"
#include "utils/msgbox.h"
#include "utils/pagenumber.h"
#include "utils/progress.h"

namespace {

enum Column { NameColumn, StatusColumn, CommentColumn };
// These values are kept in NameColumn, whatever column shows something of them. TargetData differs
// from PathData once a run has put a copy into another folder.
enum Data {
  PathData = Qt::UserRole,
  TargetData,
  StatusData
};  // of a row: the file, where it is now, what became of it

constexpr char kLastFolder[] = "FindReplaceFileDialog/lastFolder";
constexpr char kIgnoreKey[] = "FindRepFile/Ignore Errors", kLinksKey[] = "FindRepFile/Hyperlinks";

// Where changed files go, and those that failed.
class SetupFolders : public CDialog {
 public:
  explicit SetupFolders(QWidget* parent) : CDialog("SetupFolders", parent) {
    Bind("processed", saveProcessed, "Batch/Processed Check");
    Bind("processedFolder", processedFolder, "Batch/Processed Path");
    Bind("errors", saveErrors, "Batch/Error Check");
    Bind("errorFolder", errorFolder, "Batch/Error Path");
    for (const char* box : {"processed", "errors"}) OnUser(box, [this] { enable(); });
    browse("browseProcessed", "processed", processedFolder, "Choose a folder for completed files");
    browse("browseErrors", "errors", errorFolder, "Choose a folder for error files");
  }

  bool saveProcessed = false, saveErrors = false;
  QString processedFolder, errorFolder;

 protected:
  void OnInitDialog() override { enable(); }
  // A return without End leaves the dialog open, so that the folder can be corrected. Once End is
  // reached, each ticked folder exists, or the user has agreed to overwrite the originals.
  void OnOK() override {
    if (saveErrors && !isFolder(errorFolder, "Please select a location to move the Error Files")) return;
    if (saveProcessed && !isFolder(processedFolder, "Please choose a location for your processed files.")) return;
    if (!saveProcessed && !showMessage(translated("Your original files will be overwritten.\nPlease ensure you have "
                                                  "backups.\n\nAre you sure you want to continue?"),
                                       true))
      return;
    End(Accepted);
  }

 private:
  // Read comes first, because the two flags still hold the state from before the click.
  void enable() {
    Read();
    Enable({"processedFolder", "browseProcessed"}, saveProcessed);
    Enable({"errorFolder", "browseErrors"}, saveErrors);
  }
  // The click handler keeps a reference to `folder`, so it must be a member of this dialog and not
  // a local string.
  void browse(const char* button, const char* box, QString& folder, const char* prompt) {
    connect(Item<QPushButton>(button), &QPushButton::clicked, this, [this, box, prompt, &folder] {
      // Takes over what has been typed so far, because Show below writes the members back into the
      // controls.
      Read();
      const QString start = folder.isEmpty() ? GetDialogStartFolder() : folder;
      const QString chosen = askExistingFolder(this, translated(prompt), start);
      if (!chosen.isEmpty()) folder = chosen;
      Item<QCheckBox>(box)->setChecked(true);
      Show();
    });
  }
  // True only if the folder exists at the end, be it found or just created. A name of blanks
  // counts as missing. mkpath also creates the folders above it.
  bool isFolder(const QString& folder, const char* missing) {
    if (folder.trimmed().isEmpty()) return showMessage(translated(missing)), false;
    if (QFileInfo(folder).isDir()) return true;
    const QString question =
        translated("Folder: \"%1\"\ndoes not exist.\n\nWould you like to create it now?").arg(folder);
    if (!showMessage(question, true)) return false;
    if (QDir().mkpath(folder)) return true;
    showMessage(translated("The folder could not be created."));
    return false;
  }
};

// A name in a folder that no file has: two files of one name can come from different folders.
QString newPath(const QString& folder, const QString& file) {
  const QFileInfo info(file);
  QString path = folder + u'/' + info.fileName();
  // Counts up from 2 until a name is free: if "plan.v1.pdf" is taken, "plan.v1 2.pdf" is tried,
  // then "plan.v1 3.pdf". completeBaseName keeps all up to the last dot, so "v1" stays in the
  // name.
  for (int number = 2; QFileInfo::exists(path); ++number)
    path = folder + u'/' + info.completeBaseName() + u' ' + QString::number(number) + u'.' + info.suffix();
  return path;
}

// As if it had been moved there: with its dates.
int copyFile(const QString& path, const QString& target) {
  if (const int error = vnkCopyFile(path.toStdString(), target.toStdString())) return error;
  QFile copy(target);
  // The time can be set only on an open file, and ReadWrite, unlike WriteOnly, does not empty it.
  // If this fails the copy still counts as made, only with a new date.
  if (copy.open(QIODevice::ReadWrite))
    copy.setFileTime(QFileInfo(path).lastModified(), QFileDevice::FileModificationTime);
  return 0;
}

}  // namespace

CFindFilesDialog::CFindFilesDialog(CMainFrame& frame, FindResults& results)
    : CDialog("FindFiles", &frame),
      frame_(frame),
      results_(results),
      fields_(*this, "FindRepFile", "Find Replace File/Find Save", "Find Replace File/Replace Save"),
      replacement_(*this, frame),
      range_(*this, SearchRangeLink::Files),
      links_(MakeLinkSource()),
      list_(Item<QTreeWidget>("files")) {
  // Several rows can be marked for removal. "Remove all" needs this mode too, since selectAll does
  // nothing in a list with single selection.
  list_->setSelectionMode(QAbstractItemView::ExtendedSelection);
  for (const int column : {NameColumn, StatusColumn})
    list_->header()->setSectionResizeMode(column, QHeaderView::ResizeToContents);
  // Brings the key presses of the list to eventFilter, which removes rows with Delete or
  // Backspace.
  list_->installEventFilter(this);
  const auto onClick = [this](const char* button, auto action) {
    connect(Item<QPushButton>(button), &QPushButton::clicked, this, action);
  };
  onClick("add", [this] { AddFiles(askOpenFiles(this, translated("Select PDF files for the batch"), kPdfFilter)); });
  onClick("addFolder", [this] {
    const QString before = profile().value(kLastFolder, GetDialogStartFolder()).toString();
    const QString folder =
        askExistingFolder(this, translated("Add a folder (and sub-folders) to the batch of files"), before);
    if (folder.isEmpty()) return;
    // Kept only after a folder was chosen, so a cancelled dialog leaves the last one in place.
    profile().setValue(kLastFolder, folder);
    AddFiles({folder});
  });
  onClick("remove", [this] { removeFiles(list_->selectedItems()); });
  onClick("removeAll", [this] {
    if (!showMessage(translated("Remove all files from the list?"), true)) return;
    list_->selectAll();
    removeFiles(list_->selectedItems());
  });
  onClick("view", [this] { view(list_->currentItem()); });
  onClick("findAll", [this] { findAll(); });
  onClick("replaceAll", [this] { replaceAll(); });
  results.AddButton(*this);
  // Both boxes start as they were left and are stored at each click, without waiting for a run.
  // The hyperlinks box also decides which buttons make sense, hence updateButtons.
  for (const auto& [box, key] : {std::pair("ignoreErrors", kIgnoreKey), std::pair("hyperlinks", kLinksKey)}) {
    Item<QCheckBox>(box)->setChecked(profile().value(key).toBool());
    OnUser(box, [this, box, key] {
      profile().setValue(key, Item<QCheckBox>(box)->isChecked());
      updateButtons();
    });
  }
  connect(list_, &QTreeWidget::itemSelectionChanged, this, [this] { updateButtons(); });
  connect(list_, &QTreeWidget::itemDoubleClicked, this, [this](const QTreeWidgetItem* row) { view(row); });
  connect(Item<QComboBox>("text"), &QComboBox::editTextChanged, this, [this] { updateButtons(); });
  fields_.changed = replacement_.changed = [this] { updateButtons(); };
  Item<QPushButton>("findAll")->setDefault(true);
  // Comes after the boxes and fields have their stored values, as the state of the buttons depends
  // on them.
  updateButtons();
  Command(Cmd::FindInFiles, &CFindFilesDialog::OnFindInFiles);
}

CFindFilesDialog::~CFindFilesDialog() = default;

void CFindFilesDialog::OnFindInFiles() {
  fields_.TakeMarked();
  fields_.Open();
}

// Only hides the dialog, so the list with its states is still there when it is opened again.
void CFindFilesDialog::OnCancel() {
  keepWindowPlace(*this, objectName());
  hide();
}

// ---- The list

void CFindFilesDialog::AddFiles(const QStringList& paths) {
  QSet<QString> known;
  // Starts from the rows already there, so that a file is also recognised when it was added by an
  // earlier call. Names are compared as absolute paths: "a.pdf" and "./a.pdf" give one row.
  for (int i = 0; i < list_->topLevelItemCount(); ++i)
    known.insert(list_->topLevelItem(i)->data(NameColumn, PathData).toString());
  const auto add = [&](const QString& path) {
    const QString absolute = QFileInfo(path).absoluteFilePath();
    if (known.contains(absolute)) return;
    known.insert(absolute);
    // The list owns the row from here on. setStatus needs it there already, because it takes the
    // colours from the row's tree.
    auto* row = new QTreeWidgetItem(list_, {QFileInfo(path).fileName()});
    row->setToolTip(NameColumn, absolute);
    row->setData(NameColumn, PathData, absolute);
    setStatus(*row, Waiting);
  };
  for (const QString& path : paths) {
    if (!QFileInfo(path).isDir()) {
      add(path);
      continue;
    }
    std::vector<std::string> files = vnkListFiles(path.toStdString(), "*.pdf", true);
    vnkDropBackups(files);  // they are there to stay as they were
    for (const std::string& file : files) add(QString::fromStdString(file));
  }
  showCounts();
  updateButtons();
}

void CFindFilesDialog::removeFiles(const QList<QTreeWidgetItem*>& rows) {
  // Deleting an item also takes it out of its tree. The rows must therefore come as a list of
  // their own, as selectedItems returns, and no pointer to them may be used afterwards.
  qDeleteAll(rows);
  showCounts();
  updateButtons();
}

bool CFindFilesDialog::eventFilter(QObject* watched, QEvent* event) {
  // Key 0 stands for events that are no key press, so they fall through to the base class with the
  // rest.
  const int key = event->type() == QEvent::KeyPress ? static_cast<QKeyEvent*>(event)->key() : 0;
  if (watched != list_ || (key != Qt::Key_Delete && key != Qt::Key_Backspace))
    return CDialog::eventFilter(watched, event);
  removeFiles(list_->selectedItems());
  return true;
}

void CFindFilesDialog::view(const QTreeWidgetItem* row) {
  // Opens the file where the last run left it, for example the changed copy in the folder for
  // processed files. Without a current row nothing happens.
  if (row) frame_.OpenFile(row->data(NameColumn, TargetData).toString());
}

void CFindFilesDialog::updateButtons() {
  const bool any = list_->topLevelItemCount() > 0, links = searchesLinks();
  const DKTextSearch search = fields_.Get();
  Enable({"remove", "view"}, !list_->selectedItems().isEmpty());
  Enable({"removeAll"}, any);
  // Links are searched by text alone, so there a format without text is not enough to start.
  const bool ready = any && !(links ? search.text.empty() : search.IsEmpty());
  Enable({"format", "replaceFormat", "options"}, !links);
  Enable({"findAll"}, ready);
  // For links an empty replacement is allowed and takes the found text out of them. For page text
  // the replacement fields must hold something.
  Enable({"replaceAll"}, ready && (links || !replacement_.IsEmpty()));
}

// ---- The files one after the other

void CFindFilesDialog::setStatus(QTreeWidgetItem& row, Status status, const QString& comment) {
  // The order must follow the Status enum, which is used as the index. The comparisons with Error
  // and Working below rely on that order as well.
  static constexpr const char* kTexts[] = {"Not Processed", "Processing...", "Processed", "Error", "Failed!"};
  const QPalette colours = row.treeWidget()->palette();
  // Chooses lighter shades of green and red on a dark background, where the dark ones would be
  // hard to read.
  const bool dark = colours.base().color().lightness() < 128;
  QBrush brush = colours.text();
  if (status == Done) brush = dark ? QColor(120, 210, 120) : QColor(0, 120, 0);
  if (status >= Error) brush = dark ? QColor(255, 130, 130) : QColor(200, 0, 0);
  row.setText(StatusColumn, translated(kTexts[status]));
  row.setText(CommentColumn, comment);
  row.setToolTip(CommentColumn, comment);
  row.setData(NameColumn, StatusData, status);
  // A row that waits or is being worked on points to its original again, so a new run forgets the
  // copy made by the one before.
  if (status <= Working) row.setData(NameColumn, TargetData, row.data(NameColumn, PathData));
  for (const int column : {StatusColumn, CommentColumn}) row.setForeground(column, brush);
}

void CFindFilesDialog::showCounts() {
  // One counter for each status, with the status as index. Rows with Error are shown as skipped;
  // Failed is given only to the file at which the user stopped the run.
  int counts[Failed + 1] = {};
  for (int i = 0; i < list_->topLevelItemCount(); ++i)
    ++counts[list_->topLevelItem(i)->data(NameColumn, StatusData).toInt()];
  const QString text = translated("Matches: %1. Files processed: %2, skipped: %3, failed: %4, unprocessed: %5");
  Item<QLabel>("status")->setText(
      text.arg(matches_).arg(counts[Done]).arg(counts[Error]).arg(counts[Failed]).arg(counts[Waiting]));
}

static QString commentOf(const VNKFileMatches& matches) {
  QString text = QString::number(matches.count.replaced);
  // Adds up three reasons for leaving a match alone: with 12 replaced, 1 left and 2 collided the
  // text begins "12 (left unchanged: 3)". Parts with a count of zero are not mentioned.
  if (const int left = matches.count.left + matches.count.collided + matches.count.locked)
    text += u' ' + translated("(left unchanged: %1)").arg(left);
  if (matches.count.scanned)
    text += u' ' + translated("(%1 in scans, whose pictures show the old words)").arg(matches.count.scanned);
  if (matches.lostPages) text += u' ' + translated("(pages that could not be read: %1)").arg(matches.lostPages);
  if (matches.count.overset)
    text += u' ' + translated("Some text has flowed off the bottom of a text box and has become invisible (overset).");
  if (!matches.unread.empty())
    text += u' ' + translated("(could not be opened: %1)").arg(QString::fromStdString(matches.unread));
  return text;
}

void CFindFilesDialog::run(const char* title, const Work& work) {
  fields_.KeepText();
  const int count = list_->topLevelItemCount();
  matches_ = 0;
  // Held in an optional so that it can be taken down for a question and set up again within the
  // loop.
  std::optional<CProgressDialog> progress(std::in_place, translated(title), this);
  for (int i = 0; i < count; ++i) setStatus(*list_->topLevelItem(i), Waiting);
  // The share of a file is added before its work begins, and the same call tells whether the user
  // has cancelled. Files not reached stay Waiting.
  for (int done = 0; done < count && !progress->progress().Add(100.0 / count); ++done) {
    QTreeWidgetItem& row = *list_->topLevelItem(done);
    list_->scrollToItem(&row);
    setStatus(row, Working);
    const QString path = row.data(NameColumn, PathData).toString();
    QString target = path;
    VNKFileMatches found;
    const int error = work(path, target, found, progress->progress());
    // The text must be fetched before the error is cleared below, and clearing keeps it from being
    // taken for an error of the next file.
    const QString trouble = error == VNK_MISMATCH ? translated("This file needs a password.")
                            : error               ? lastErrorText()
                                                  : QString();
    vnkErrorClear();
    // Cancelling is no fault of the file: its row goes back to Waiting, is counted as unprocessed
    // and points to the original.
    if (error == VNK_CANCEL) {
      setStatus(row, Waiting);
      break;
    }
    // Lost pages mark the row as Error although the work succeeded; its comment then gives the
    // counts, and its matches still go into the total.
    setStatus(row, error || found.lostPages ? Error : Done, error ? trouble : commentOf(found));
    // Must follow setStatus(row, Working), which resets the place to the original.
    row.setData(NameColumn, TargetData, target);
    matches_ += error ? 0 : found.count.replaced;
    // With the box ticked the run goes on without asking, and the row alone tells of the error.
    if (error && !Item<QCheckBox>("ignoreErrors")->isChecked()) {
      progress.reset();  // it takes all input
      const QString question = translated("Error:\n%1\n\nDo you wish to stop the entire process?")
                                   .arg(row.text(NameColumn) + QStringLiteral(": ") + trouble);
      if (askMessage(question, QMessageBox::Yes | QMessageBox::No, QMessageBox::No) == QMessageBox::Yes) {
        setStatus(row, Failed, trouble);
        break;
      }
      progress.emplace(translated(title), this);
      // Brings the new dialog to where the old one stood. With 4 files and an error in the second
      // it starts at 50, and the loop adds 25 for the third, which gives 75 as without the break.
      progress->progress().Add(100.0 * (done + 1) / count);
    }
  }
  vnkErrorClear();
  showCounts();
}

// ---- Find

bool CFindFilesDialog::searchesLinks() const {
  return Item<QCheckBox>("hyperlinks")->isChecked();
}

void CFindFilesDialog::findAll() {
  // Begins the new result list before the run, since the files add to it while they are searched.
  results_.Begin(fields_.Get(), searchesLinks() ? FindResults::Links : FindResults::Text);
  run("Find All", [this](const QString& path, QString&, VNKFileMatches& matches, VNKProgress& progress) {
    return findInFile(path, matches, progress);
  });
}

int CFindFilesDialog::findInFile(const QString& path, VNKFileMatches& matches, VNKProgress& progress) {
  std::unique_ptr<DKDoc> doc;
  // Opened without a password. A file that asks for one ends here, and run puts the error into its
  // row.
  if (const int error = dkDocOpen(path.toStdString(), {}, doc)) return error;
  // The file's own document and those it contains as a portfolio go through the same function.
  // `member` and its name are kept with each result to tell them apart.
  return vnkForEachDocument(doc.get(), matches, [&](DKDoc* one, int member) {
    const QString name = GetMemberName(doc.get(), member);
    // findLinks has no error to report, so the comma operator supplies the 0.
    if (searchesLinks()) return findLinks(path, one, member, name, matches), 0;
    return vnkDocFindText(one, fields_.Get(), range_.range.pages, &progress, matches,
                          [&](int page, const DKPageText& text, const DKTextRange& range) {
                            results_.Add({path, member, name, page, GetPageName(one, page), range.first}, text, range);
                          });
  });
}

void CFindFilesDialog::findLinks(const QString& path, DKDoc* doc, int member, const QString& name,
                                 VNKFileMatches& matches) {
  for (const FindEntry& link : links_->Read(doc)) {
    if (!range_.range.Has(link.page) || !istrFind(link.text, fields_.Get().text, fields_.GetOptions())) continue;
    // Finds are counted in `replaced` too, so that run can add up searches and replacements in the
    // same way.
    ++matches.count.replaced;
    results_.AddLink({path, member, name, link.page, GetPageName(doc, link.page), link.place, link.text});
  }
}

// ---- Replace

int CFindFilesDialog::replaceIn(DKDoc* doc, VNKProgress& progress, VNKFileMatches& matches) const {
  if (searchesLinks()) return replaceLinks(doc, matches);
  VNKReplaceWhat what{fields_.Get(), replacement_.GetText(), {}, range_.range.pages};
  // The format is worked out anew for each document, and an error here returns before any text of
  // it is replaced.
  const int error = replacement_.GetInfo(doc, what.how);
  return error ? error : vnkDocReplaceText(doc, what, &progress, matches.count);
}

int CFindFilesDialog::replaceLinks(DKDoc* doc, VNKFileMatches& matches) const {
  const istr replacement = Item<QComboBox>("replacement")->currentText().toStdU16String();  // paths have backslashes
  for (const FindEntry& link : links_->Read(doc)) {
    // Works on a copy, because Replace gets the link as it was read together with its new text.
    istr text = link.text;
    if (!range_.range.Has(link.page) || !istrReplaceAll(text, fields_.Get().text, replacement, fields_.GetOptions()))
      continue;
    // Stops at the first link that fails; the count then holds only those replaced before it.
    if (const int error = links_->Replace(doc, link, text)) return error;
    ++matches.count.replaced;
  }
  return 0;
}

void CFindFilesDialog::replaceAll() {
  SetupFolders folders(this);
  if (folders.DoModal() != Accepted) return;
  fields_.KeepReplacement();
  const QFileInfo open(frame_.GetActiveDocument().GetPathName());
  run("Replace All", [&](const QString& path, QString& target, VNKFileMatches& matches, VNKProgress& progress) {
    // Refuses to write over the document that is open in the window. With a folder for processed
    // files the original is only read, so there the open file is allowed. QFileInfo compares the
    // files, not the spelling of their paths.
    if (!folders.saveProcessed && QFileInfo(path) == open)
      return vnkErrorSet(VNK_LOCK, "The file is open in this window");
    if (folders.saveProcessed) target = newPath(folders.processedFolder, path);
    // The changes go to `target`, which is the original itself if no folder was chosen. Only with
    // a separate target is there anything to copy when no match was replaced.
    int error = vnkFileChange(path.toStdString(), target.toStdString(), &progress, matches,
                              [&](DKDoc* doc) { return replaceIn(doc, progress, matches); });
    // The folder gets all files, so that they can be passed on together.
    if (!error && !matches.count.replaced && target != path) error = copyFile(path, target);
    if (!error) return 0;
    // No changed copy is to be shown after an error, so the row points to the original, or to the
    // copy in the error folder if that could be made.
    target = path;
    // A cancelled file is not a faulty one and does not go into the error folder.
    if (error == VNK_CANCEL || !folders.saveErrors) return error;
    const VNKErrorGuard guard;  // the list tells the first one
    const QString copy = newPath(folders.errorFolder, path);
    if (copyFile(path, copy) == 0) target = copy;
    return error;
  });
  if (matches_ > 0) results_.Clear();  // it would list words that are gone
}
