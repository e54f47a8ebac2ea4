#include "utils/filedialogs.h"

#include <QFileDialog>

#include "platform/resource.h"
#include "sevo/appservices.h"

namespace {

QStringList run(QFileDialog& dialog) {
  if (dialog.exec() != QDialog::Accepted || dialog.selectedFiles().isEmpty()) return {};
  SetDialogStartFolder(dialog.selectedFiles().constFirst());
  return dialog.selectedFiles();
}

QStringList askExisting(QWidget* parent, const QString& title, const QString& filter, QFileDialog::FileMode mode) {
  QFileDialog dialog(parent, title, GetDialogStartFolder());
  dialog.setFileMode(mode);
  dialog.setNameFilters({translated(filter), translated("All Files (*)")});
  return run(dialog);
}

}  // namespace

QString askOpenFile(QWidget* parent, const QString& title, const QString& filter) {
  return askExisting(parent, title, filter, QFileDialog::ExistingFile).value(0);
}

QStringList askOpenFiles(QWidget* parent, const QString& title, const QString& filter) {
  return askExisting(parent, title, filter, QFileDialog::ExistingFiles);
}

QString askSaveFile(QWidget* parent, const QString& title, const QString& proposed, const QString& filter,
                    const QString& suffix) {
  const QFileInfo info(proposed);
  QFileDialog dialog(parent, title, info.absolutePath());
  dialog.setAcceptMode(QFileDialog::AcceptSave);
  dialog.setNameFilters({translated(filter), translated("All Files (*)")});
  dialog.setDefaultSuffix(suffix);
  dialog.selectFile(info.fileName());
  return run(dialog).value(0);
}

QString askFolder(QWidget* parent, const QString& title) {
  const QString folder = QFileDialog::getExistingDirectory(parent, title, GetDialogStartFolder());
  if (!folder.isEmpty()) SetDialogStartFolder(folder + QStringLiteral("/."));
  return folder;
}
