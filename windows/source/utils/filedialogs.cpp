/*
 * Asks for files and folders, starting where the user was last. The functions for opening and
 * saving set up a FileDialog and pass it to run(), which shows it, collects the chosen paths and
 * remembers the place for the next dialog. Folders are asked for without run(), so askFolder
 * remembers them itself. Before existing files are replaced under names that the dialog has not
 * asked about, mayReplace puts the question.
 */
#include "utils/filedialogs.h"

#include <QDir>
#include <QFileDialog>
#include <QHeaderView>
#include <QLineEdit>
#include <QRegularExpression>
#include <QTreeView>
#include <algorithm>

#include "platform/profile.h"
#include "platform/resource.h"
#include "utils/appservices.h"
#include "utils/msgbox.h"

namespace {

// Sizes and dates can be read; long names have what room is left. Dialogs of the desktop have no such list.
void widenColumns(const QFileDialog& dialog) {
  const auto* files = dialog.findChild<QTreeView*>(QStringLiteral("treeView"));
  if (!files) return;
  // This sets all columns at once, so the exception for the names in column 0 has to follow it.
  files->header()->setSectionResizeMode(QHeaderView::ResizeToContents);
  files->header()->setSectionResizeMode(0, QHeaderView::Stretch);
}

// Of what is typed with its whole path the dialog takes the folder, when that is the one that it shows.
class FileDialog : public QFileDialog {
 public:
  using QFileDialog::QFileDialog;

 protected:
  // With the folder /docs shown, "/docs/a.pdf" is shortened to "a.pdf" before the dialog checks
  // it. Without the field `typed` is empty and thus not absolute, so `edit` is not touched.
  void accept() override {
    auto* edit = findChild<QLineEdit*>(QStringLiteral("fileNameEdit"));
    const QFileInfo typed(edit ? edit->text() : QString());
    if (typed.isAbsolute() && !typed.fileName().isEmpty() && QDir(typed.absolutePath()) == directory())
      edit->setText(typed.fileName());
    QFileDialog::accept();
  }
};

// Several names are typed in quotation marks. The dialog takes only those of them that its filter shows.
QStringList filesOf(const QFileDialog& dialog) {
  const auto* edit = dialog.findChild<QLineEdit*>(QStringLiteral("fileNameEdit"));
  QStringList files;
  // More than two quotation marks mean at least two names. Splitting at the marks leaves the names
  // at the odd places: "a" "b" gives an empty part, a, a blank, b and an empty part. If one of the
  // files does not exist, the dialog's own selection counts instead.
  if (edit && dialog.fileMode() == QFileDialog::ExistingFiles && edit->text().count(u'"') > 2) {
    const QStringList parts = edit->text().split(u'"');
    for (qsizetype i = 1; i < parts.size(); i += 2) {
      const QString file = dialog.directory().absoluteFilePath(parts[i]);
      if (!QFileInfo::exists(file)) return dialog.selectedFiles();
      files << file;
    }
  }
  return files.isEmpty() ? dialog.selectedFiles() : files;
}

// An empty list means that the user cancelled; the start folder then stays as it was.
QStringList run(QFileDialog& dialog) {
  widenColumns(dialog);
  if (dialog.exec() != QDialog::Accepted) return {};
  const QStringList files = filesOf(dialog);
  if (!files.isEmpty()) SetDialogStartFolder(files.constFirst());
  return files;
}

QStringList askExisting(QWidget* parent, const QString& title, const QString& filter, QFileDialog::FileMode mode,
                        int* chosen = nullptr) {
  FileDialog dialog(parent, title, GetDialogStartFolder());
  dialog.setFileMode(mode);
  QStringList filters = translated(filter).split(QStringLiteral(";;"));
  const auto isForAll = [](const QString& each) { return each.endsWith(QLatin1String("(*)")); };
  if (std::ranges::none_of(filters, isForAll)) filters << translated("All Files (*)");
  dialog.setNameFilters(filters);
  // A number beyond the list falls back to the first filter.
  if (chosen) dialog.selectNameFilter(filters.value(*chosen, filters[0]));
  const QStringList files = run(dialog);
  // The number counts in the list with "All Files" added, so after two filters of the caller it
  // can be 2. It is written after a cancel too, and is 0 if the filter is not found.
  if (chosen) *chosen = static_cast<int>(std::max<qsizetype>(filters.indexOf(dialog.selectedNameFilter()), 0));
  return files;
}

// Whether files of these names may be written into a folder.
bool mayReplace(const QString& folder, const QStringList& names) {
  // Collects all names first, so that one question covers them; No is the default.
  QStringList existing;
  for (const QString& name : names) {
    if (QFileInfo::exists(folder + u'/' + name)) existing << name;
  }
  if (existing.isEmpty()) return true;
  const QString question = translated("These files are in the folder already. Do you want to replace them?");
  return askMessage(question + QStringLiteral("\n\n") + shortList(existing), QMessageBox::Yes | QMessageBox::No,
                    QMessageBox::No) == QMessageBox::Yes;
}

// Whether a name ends as one of the offered kinds does. Under "All Files" people can give other endings, but for PDF
// files, which nobody could open by a double click then.
bool hasEnding(const QString& file, const QFileDialog& dialog) {
  // Captures the ending with its dot, ".pdf" from "*.pdf". "(*)" has none, which is how "All
  // Files" is recognised.
  static const QRegularExpression ending(QStringLiteral("\\*(\\.[^ *)]+)"));
  const bool any = !ending.match(dialog.selectedNameFilter()).hasMatch();
  if (any && dialog.defaultSuffix() != QLatin1String("pdf")) return true;
  // The endings of all filters count, not just of the selected one, and "A.PDF" passes as well.
  for (const QRegularExpressionMatch& each : ending.globalMatch(dialog.nameFilters().join(u' '))) {
    if (file.endsWith(each.captured(1), Qt::CaseInsensitive)) return true;
  }
  return false;
}

}  // namespace

QString askOpenFile(QWidget* parent, const QString& title, const QString& filter, int* chosen) {
  return askExisting(parent, title, filter, QFileDialog::ExistingFile, chosen).value(0);
}

// Borrows the common start folder: it is set to the one under the key, if that still exists, and
// put back afterwards, also after a cancel, because run() changes it on success. The key is
// written only when a file was chosen.
QString askOpenFileFrom(const char* key, QWidget* parent, const QString& title, const QString& filter) {
  const QString others = GetDialogStartFolder();
  const QString own = profile().value(key).toString();
  if (QFileInfo(own).isDir()) SetDialogStartFolder(own + QStringLiteral("/."));
  const QString path = askOpenFile(parent, title, filter);
  if (!path.isEmpty()) profile().setValue(key, QFileInfo(path).absolutePath());
  SetDialogStartFolder(others + QStringLiteral("/."));
  return path;
}

QStringList askOpenFiles(QWidget* parent, const QString& title, const QString& filter) {
  return askExisting(parent, title, filter, QFileDialog::ExistingFiles);
}

QString askSaveFile(QWidget* parent, const QString& title, const QString& proposed, const QString& filter,
                    const QString& suffix, QString* chosenFilter) {
  // A mere name is placed in the start folder; a full path brings its own folder along.
  const QFileInfo info(QDir(GetDialogStartFolder()), proposed);
  FileDialog dialog(parent, title, info.absolutePath());
  dialog.setAcceptMode(QFileDialog::AcceptSave);
  // "All Files" is left out of this list on purpose: choosing it changes neither the suffix nor
  // `chosenFilter`.
  const QStringList filters = translated(filter).split(QStringLiteral(";;"));
  dialog.setNameFilters(filters + QStringList(translated("All Files (*)")));
  dialog.setDefaultSuffix(suffix);
  // The suffix follows the filter: "PNG (*.png)" makes it "png". With a single filter the caller's
  // suffix stays.
  QObject::connect(&dialog, &QFileDialog::filterSelected, &dialog, [&dialog, &filters](const QString& chosen) {
    if (filters.size() > 1 && filters.contains(chosen))
      dialog.setDefaultSuffix(chosen.section(QStringLiteral("(*."), 1).section(u')', 0, 0));
  });
  if (chosenFilter && filters.contains(*chosenFilter)) dialog.selectNameFilter(*chosenFilter);
  // What stands behind a dot would be taken for the extension.
  const QString name = info.fileName();
  dialog.selectFile(name.contains(u'.') ? name + u'.' + suffix : name);
  QString file = run(dialog).value(0);
  // The dialog takes what stands behind any dot, such as the year of a date, for an ending.
  while (!file.isEmpty() && !hasEnding(file, dialog)) {
    // "Report 2024.05" becomes "Report 2024.05.pdf". The dialog asked about the shorter name, so
    // the question is put again for this one; after a No the dialog comes back, and cancelling it
    // ends the loop with an empty path.
    file += u'.' + dialog.defaultSuffix();
    const QFileInfo whole(file);
    if (mayReplace(whole.absolutePath(), {whole.fileName()})) break;
    file = run(dialog).value(0);
  }
  if (chosenFilter && filters.contains(dialog.selectedNameFilter())) *chosenFilter = dialog.selectedNameFilter();
  return file;
}

QString askExistingFolder(QWidget* parent, const QString& title, const QString& start) {
  FileDialog dialog(parent, title, start);
  dialog.setFileMode(QFileDialog::Directory);
  dialog.setOption(QFileDialog::ShowDirsOnly);
  widenColumns(dialog);
  return dialog.exec() == QDialog::Accepted ? dialog.selectedFiles().value(0) : QString();
}

QString askFolder(QWidget* parent, const QString& title, const QStringList& names) {
  for (;;) {
    const QString folder = askExistingFolder(parent, title, GetDialogStartFolder());
    if (folder.isEmpty()) return {};
    // Remembered before the question, so that after a No the next round opens in this folder.
    SetDialogStartFolder(folder);
    if (mayReplace(folder, names)) return folder;
  }
}

// Pages count from 0: 6 gives "-007" and 1234 gives "-1235". The size is compared first because
// the unsigned subtraction would wrap for four digits.
std::string GetPageNumberSuffix(int page) {
  const std::string number = std::to_string(page + 1);
  return '-' + std::string(number.size() < 3 ? 3 - number.size() : 0, '0') + number;
}

// The list must not be empty. Its first and last entries are taken as they stand, without sorting.
std::string GetPageNumberSuffix(const std::vector<int>& pages) {
  return GetPageNumberSuffix(pages.front()) + (pages.size() > 1 ? GetPageNumberSuffix(pages.back()) : "");
}
