#include "editor/pages/joinfilesdlg.h"

#include <QFileInfo>
#include <QListWidget>
#include <QPushButton>

#include "dkd/document/dkdoccollection.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/save/dksave.h"
#include "editor/pages/pagecommands.h"
#include "global/vnkerror.h"
#include "platform/resource.h"
#include "utils/appservices.h"
#include "utils/filedialogs.h"
#include "utils/msgbox.h"
#include "utils/openfile.h"
#include "utils/progress.h"

namespace {
enum RowData { kPath = Qt::UserRole, kPassword };
}

int joinFiles(const std::vector<JoinedFile>& files, const QString& target, VNKProgress& progress) {
  std::unique_ptr<DKDoc> joined;
  for (std::size_t i = 0; i < files.size(); ++i) {
    std::unique_ptr<DKDoc> source;
    progress.Status(0, translated("Joining file %1 of %2").arg(i + 1).arg(files.size()).toStdString());
    if (const int error = openPagesFile(files[i].path, files[i].password, source)) return error;
    if (const int error = dkDocJoinCollection(source)) return error;
    if (!joined) {
      joined = std::move(source);
      continue;
    }
    const int end = dkDocGetPageCount(joined.get()), last = dkDocGetPageCount(source.get()) - 1;
    if (const int error = dkDocInsertPages(joined.get(), end, source.get(), 0, last, &progress)) return error;
  }
  return dkDocSave(joined.get(), target.toStdString(), &progress);
}

CJoinFilesDialog::CJoinFilesDialog(QWidget* parent) : CDialog("JoinFiles", parent), list_(Item<QListWidget>("files")) {
  list_->setDragDropMode(QAbstractItemView::InternalMove);
  Item<QPushButton>("ok")->setText(translated("&Join"));
  const auto onClick = [this](const char* button, auto action) {
    connect(Item<QPushButton>(button), &QPushButton::clicked, this, action);
  };
  onClick("add", [this] { AddFiles(askOpenFiles(this, translated("Select PDF files to join"))); });
  onClick("remove", [this] {
    delete list_->currentItem();
    updateButtons();
  });
  onClick("up", [this] { move(-1); });
  onClick("down", [this] { move(1); });
  connect(list_, &QListWidget::currentRowChanged, this, [this] { updateButtons(); });
  updateButtons();
}

void CJoinFilesDialog::AddFiles(const QStringList& files) {
  for (const QString& file : files) {
    const std::unique_ptr<DKDoc> doc = OpenPageSource(file, this);
    if (!doc) continue;
    const int pages = dkDocGetPageCount(doc.get());
    auto* row = new QListWidgetItem(translated("%1 (pages: %2)").arg(QFileInfo(file).fileName()).arg(pages), list_);
    row->setData(kPath, file);
    row->setData(kPassword, QString::fromStdU16String(doc->password));
    row->setToolTip(file);
  }
  updateButtons();
}

void CJoinFilesDialog::move(int by) {
  const int row = list_->currentRow();
  list_->insertItem(row + by, list_->takeItem(row));
  list_->setCurrentRow(row + by);
}

void CJoinFilesDialog::updateButtons() {
  const int row = list_->currentRow(), count = list_->count();
  Enable({"remove"}, row >= 0);
  Enable({"up"}, row > 0);
  Enable({"down"}, row >= 0 && row + 1 < count);
  Enable({"ok"}, count > 1);
}

void CJoinFilesDialog::OnOK() {
  std::vector<JoinedFile> files;
  for (int i = 0; i < list_->count(); ++i) {
    const QListWidgetItem* row = list_->item(i);
    files.push_back({row->data(kPath).toString(), row->data(kPassword).toString().toStdU16String()});
  }
  const QString target = askSaveFile(this, translated("Save Merged Document As..."),
                                     GetDialogStartFolder() + QStringLiteral("/Merged Document"), kPdfFilter);
  if (target.isEmpty()) return;
  int error = 0;
  {
    CProgressDialog progress(translated("Join Files"), this);
    error = joinFiles(files, target, progress.progress());
  }
  if (error) return showErrorMessage(translated("The files could not be joined."));
  if (!showMessage(translated("Document creation complete.\nWould you like to open the new document?"), true)) return;
  result = target;
  End(Accepted);
}
