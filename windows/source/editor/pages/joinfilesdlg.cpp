/*
 * Merges PDF and image files into one document and saves it under a name the user picks. The
 * dialog gathers the files and the target, then runs joinFiles, which opens them one after another
 * and gathers their pages in a single document in memory. Nothing is written to the target until
 * the last file has been added.
 */
#include "editor/pages/joinfilesdlg.h"

#include <QFileInfo>
#include <QLabel>
#include <QPushButton>

#include "dkd/document/dkdoccollection.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/document/dkpagelabels.h"
#include "dkd/save/dksave.h"
#include "global/vnkprogress.h"
#include "platform/resource.h"
#include "utils/appservices.h"
#include "utils/filedialogs.h"
#include "utils/msgbox.h"
#include "utils/openfile.h"

int joinFiles(const QStringList& files, const QString& target, VNKProgress& progress, QString* failed) {
  std::unique_ptr<DKDoc> joined;
  for (qsizetype i = 0; i < files.size(); ++i) {
    std::unique_ptr<DKDoc> source;
    // Set before the file is opened, so that on an early return it names the file that stopped the
    // work.
    if (failed) *failed = files[i];
    progress.Status(0, "Joining file %lld of %lld", static_cast<long long>(i + 1),
                    static_cast<long long>(files.size()));
    if (const int error = openPagesFile(files[i], {}, source)) return error;
    if (const int error = dkDocJoinCollection(source)) return error;
    // The first document becomes the base and takes the pages of the others.
    if (!joined) {
      joined = std::move(source);
    } else {
      // Taken before the insertion, as the labels must start at the same index: with 3 pages
      // there, 2 new ones get indexes 3 and 4.
      const int end = dkDocGetPageCount(joined.get());
      std::vector<DKPage*> pages;
      for (int page = 0; page < dkDocGetPageCount(source.get()); ++page)
        pages.push_back(dkDocGetPage(source.get(), page));
      if (const int error = dkDocInsertPages(joined.get(), end, pages, &progress)) return error;
      dkDocCopyPageLabels(joined.get(), end, pages);
    }
    if (progress.Add(progress.total() / static_cast<double>(files.size()))) return VNK_CANCEL;
  }
  // An error in saving belongs to no single file, so the message then goes without a name.
  if (failed) failed->clear();
  return dkDocSave(joined.get(), target.toStdString(), &progress);
}

CJoinFilesDialog::CJoinFilesDialog(QWidget* parent)
    : CMultiFileDialog("JoinFiles", {.filter = kPagesFilter, .ranges = true}, parent) {
  Item<QPushButton>("ok")->setText(translated("&Join"));
}

bool CJoinFilesDialog::IsAcceptableFile(const QString& path) const {
  return IsImageFile(path) || QFileInfo(path).suffix().toLower() == u"pdf";
}

void CJoinFilesDialog::OnOK() {
  if (!MayBreakSignatures()) return;
  const QString target = askSaveFile(this, translated("Save Merged Document As..."),
                                     GetDialogStartFolder() + "/" + translated("Merged Document"), kPdfFilter);
  if (target.isEmpty()) return;
  QString failed;
  if (Run([&](VNKProgress& progress) { return joinFiles(GetFiles(), target, progress, &failed); })) {
    SelectFile(failed);
    const QString name = failed.isEmpty() ? QString() : QStringLiteral("\n\n") + QFileInfo(failed).fileName();
    return showErrorMessage(translated("The files could not be joined.") + name);
  }
  Item<QLabel>("status0")->setText(translated("Completed joining %1 files").arg(GetFiles().size()));
  // On a no the dialog stays open and `result` is not set.
  if (!showMessage(translated("Document creation complete.\nWould you like to open the new document?"), true)) return;
  result = target;
  End(Accepted);
}
