#include "editor/find/findfilesdlg.h"

#include <QCheckBox>
#include <QComboBox>
#include <QDirIterator>
#include <QFileDialog>
#include <QFileInfo>
#include <QHeaderView>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QSet>
#include <QTreeWidget>

#include "dkd/document/dkdoc.h"
#include "utils/combohistory.h"
#include "editor/find/findresults.h"
#include "global/vnkerror.h"
#include "platform/profile.h"
#include "platform/resource.h"
#include "sevo/shell/mainframe.h"
#include "utils/appservices.h"
#include "utils/filedialogs.h"
#include "utils/msgbox.h"
#include "utils/progress.h"

namespace {

constexpr char kHistoryKey[] = "Find Replace File/Find", kReplacementKey[] = "Find Replace File/Replace";

// Where changed files go, and those that failed.
class SetupFolders : public CDialog {
 public:
  explicit SetupFolders(QWidget* parent) : CDialog("SetupFolders", parent) {
    Bind("processed", saveProcessed, "Batch/Processed Check");
    Bind("processedFolder", processedFolder, "Batch/Processed Path");
    Bind("errors", saveErrors, "Batch/Error Check");
    Bind("errorFolder", errorFolder, "Batch/Error Path");
    for (const char* box : {"processed", "errors"}) OnUser(box, [this] { enable(); });
    browse("browseProcessed", "processed", processedFolder);
    browse("browseErrors", "errors", errorFolder);
  }

  bool saveProcessed = false, saveErrors = false;
  QString processedFolder, errorFolder;

 protected:
  void OnInitDialog() override { enable(); }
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
  void enable() {
    Read();
    Enable({"processedFolder", "browseProcessed"}, saveProcessed);
    Enable({"errorFolder", "browseErrors"}, saveErrors);
  }
  void browse(const char* button, const char* box, QString& folder) {
    connect(Item<QPushButton>(button), &QPushButton::clicked, this, [this, box, &folder] {
      Read();
      const QString start = folder.isEmpty() ? GetDialogStartFolder() : folder;
      const QString chosen = QFileDialog::getExistingDirectory(this, translated("Setup Folders"), start);
      if (!chosen.isEmpty()) folder = chosen;
      Item<QCheckBox>(box)->setChecked(true);
      Show();
    });
  }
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
  for (int number = 2; QFileInfo::exists(path); ++number)
    path = folder + u'/' + info.completeBaseName() + u' ' + QString::number(number) + u'.' + info.suffix();
  return path;
}

}  // namespace

CFindFilesDialog::CFindFilesDialog(CMainFrame& frame, FindResults& results)
    : CDialog("FindFiles", &frame), frame_(frame), results_(results), list_(Item<QTreeWidget>("files")) {
  LoadComboHistory(*Item<QComboBox>("text"), kHistoryKey);
  LoadComboHistory(*Item<QComboBox>("replacement"), kReplacementKey);
  list_->setSelectionMode(QAbstractItemView::ExtendedSelection);
  list_->header()->setSectionResizeMode(0, QHeaderView::ResizeToContents);
  const auto onClick = [this](const char* button, auto action) {
    connect(Item<QPushButton>(button), &QPushButton::clicked, this, action);
  };
  onClick("add", [this] { AddFiles(askOpenFiles(this, translated("Select PDF files for the batch"), kPdfFilter)); });
  onClick("addFolder", [this] {
    const QString folder = QFileDialog::getExistingDirectory(
        this, translated("Add a folder (and sub-folders) to the batch of files"), GetDialogStartFolder());
    if (!folder.isEmpty()) AddFiles({folder});
  });
  onClick("remove", [this] {
    qDeleteAll(list_->selectedItems());
    updateButtons();
  });
  onClick("findAll", [this] { findAll(); });
  onClick("replaceAll", [this] { replaceAll(); });
  connect(list_, &QTreeWidget::itemSelectionChanged, this, [this] { updateButtons(); });
  connect(list_, &QTreeWidget::itemDoubleClicked, this,
          [this](const QTreeWidgetItem* row) { frame_.OpenFile(row->toolTip(0)); });
  connect(Item<QComboBox>("text"), &QComboBox::editTextChanged, this, [this] { updateButtons(); });
  Item<QPushButton>("findAll")->setDefault(true);
  updateButtons();
  Command(3259, "OnTextReplaceInFiles", &CFindFilesDialog::OnFindInFiles);
}

void CFindFilesDialog::OnFindInFiles() {
  QDialog::show();
  activateWindow();
  Item<QComboBox>("text")->setFocus();
  Item<QComboBox>("text")->lineEdit()->selectAll();
}

void CFindFilesDialog::OnCancel() {
  hide();
}

void CFindFilesDialog::AddFiles(const QStringList& paths) {
  QSet<QString> known;
  for (int i = 0; i < list_->topLevelItemCount(); ++i) known.insert(list_->topLevelItem(i)->toolTip(0));
  const auto add = [&](const QString& path) {
    const QString absolute = QFileInfo(path).absoluteFilePath();
    if (known.contains(absolute)) return;
    known.insert(absolute);
    auto* row = new QTreeWidgetItem(list_, {QFileInfo(path).fileName(), translated("Not Processed")});
    row->setToolTip(0, absolute);
  };
  for (const QString& path : paths) {
    if (!QFileInfo(path).isDir()) {
      add(path);
      continue;
    }
    QDirIterator files(path, {QStringLiteral("*.pdf")}, QDir::Files, QDirIterator::Subdirectories);
    while (files.hasNext()) add(files.next());
  }
  updateButtons();
}

void CFindFilesDialog::updateButtons() {
  const bool ready = list_->topLevelItemCount() > 0 && !Item<QComboBox>("text")->currentText().isEmpty();
  Enable({"remove"}, !list_->selectedItems().isEmpty());
  Enable({"findAll", "replaceAll"}, ready);
}

DKTextSearch CFindFilesDialog::getSearch() const {
  return {Item<QComboBox>("text")->currentText().toStdU16String(), Item<QCheckBox>("matchCase")->isChecked(),
          Item<QCheckBox>("wholeWords")->isChecked(), Item<QCheckBox>("wildcards")->isChecked()};
}

void CFindFilesDialog::run(const char* title,
                           const std::function<int(const QString& path, VNKFileMatches&, VNKProgress&)>& work) {
  SaveComboHistory(*Item<QComboBox>("text"), kHistoryKey);
  const int count = list_->topLevelItemCount();
  int matches = 0, failed = 0, done = 0;
  {
    CProgressDialog progress(translated(title), this);
    for (int i = 0; i < count; ++i) list_->topLevelItem(i)->setText(1, translated("Not Processed"));
    for (; done < count && !progress.progress().Add(100.0 / count); ++done) {
      QTreeWidgetItem* row = list_->topLevelItem(done);
      VNKFileMatches found;
      const int error = work(row->toolTip(0), found, progress.progress());
      if (error == VNK_CANCEL) break;
      tell(*row, error, found);
      failed += error != 0;
      matches += error ? 0 : found.count.replaced;
      vnkErrorClear();
    }
  }
  vnkErrorClear();
  QString text = translated("Files: %1, matches: %2, failed: %3").arg(done).arg(matches).arg(failed);
  if (done < count) text += u'\n' + translated("The search was stopped.");
  Item<QLabel>("status")->setText(text);
}

void CFindFilesDialog::tell(QTreeWidgetItem& row, int error, const VNKFileMatches& matches) {
  QString text = error ? lastErrorText() : QString::number(matches.count.replaced);
  if (!error && matches.count.left) text += u' ' + translated("(left unchanged: %1)").arg(matches.count.left);
  if (!error && !matches.unread.empty())
    text += u' ' + translated("(could not be opened: %1)").arg(QString::fromStdString(matches.unread));
  row.setText(1, translated(error ? "Failed!" : "Processed"));
  row.setText(2, text);
}

void CFindFilesDialog::findAll() {
  const DKTextSearch search = getSearch();
  results_.Begin(search);
  run("Find All", [&](const QString& path, VNKFileMatches& matches, VNKProgress& progress) {
    std::unique_ptr<DKDoc> doc;
    if (const int error = dkDocOpen(path.toStdString(), {}, doc)) return error;
    return vnkDocFindText(
        doc.get(), search, &progress, matches,
        [&](int page, const DKPageText& text, const DKTextRange& range) { results_.Add(path, page, text, range); });
  });
}

void CFindFilesDialog::replaceAll() {
  SetupFolders folders(this);
  if (folders.DoModal() != Accepted) return;
  SaveComboHistory(*Item<QComboBox>("replacement"), kReplacementKey);
  const VNKReplaceWhat what{getSearch(), Item<QComboBox>("replacement")->currentText().toStdU16String()};
  const QString open = frame_.GetActiveDocument().GetPathName();
  run("Replace All", [&](const QString& path, VNKFileMatches& matches, VNKProgress& progress) {
    if (!folders.saveProcessed && path == open) return vnkErrorSet(VNK_LOCK, "The file is open in this window");
    const QString target = folders.saveProcessed ? newPath(folders.processedFolder, path) : path;
    const int error = vnkFileReplaceText(path.toStdString(), target.toStdString(), what, &progress, matches);
    if (error && error != VNK_CANCEL && folders.saveErrors) QFile::copy(path, newPath(folders.errorFolder, path));
    return error;
  });
}
