/*
 * Collects PDF files and stamps headers, footers and running numbers on them. OnOK takes one of
 * two paths: the open document alone is changed in place through edit_, while any other list is
 * read from disk and saved into a folder that the user picks. The texts come from a
 * HeaderFooterDlg in both. A cancelled question on either path returns to the list of files, and
 * nothing has been stamped by then.
 */
#include "editor/stamping/batesfiledlg.h"

#include <QFileInfo>

#include "dkd/document/dkdoccollection.h"
#include "dkd/document/dkdocoptions.h"
#include "dkd/save/dkheaderfiles.h"
#include "editor/stamping/headerfooterdlg.h"
#include "global/vnkerror.h"
#include "platform/resource.h"
#include "utils/appservices.h"
#include "utils/filedialogs.h"
#include "utils/msgbox.h"

CBatesFileDialog::CBatesFileDialog(const QString& open, std::function<bool(HeaderFooterRun& run)> edit,
                                   std::function<bool()> save, QWidget* parent)
    : CMultiFileDialog("BatesFiles", {.filter = kPdfFilter, .minimum = 1}, parent),
      open_(open),
      edit_(std::move(edit)),
      save_(std::move(save)) {
  // The page count comes from the document in memory, so the open file need not be read again for
  // the list.
  if (!open.isEmpty()) BeginWith(open, dkDocGetPageCount(GetActiveDKDoc()));
}

bool CBatesFileDialog::IsAcceptableFile(const QString& path) const {
  return QFileInfo(path).suffix().toLower() == u"pdf";
}

void CBatesFileDialog::OnOK() {
  if (GetFiles() == QStringList(open_)) {
    HeaderFooterDlg texts(this);
    if (texts.DoModal() != Accepted) return;
    HeaderFooterRun run = texts.GetRun();
    // If the edit reports false, this dialog stays open with its list.
    return edit_(run) ? End(Accepted) : void();
  }
  // The run reads files from disk, so changes in the open document have to be dealt with before
  // anything else is asked.
  if (GetFiles().contains(open_) && !save_()) return;
  std::vector<HeaderFooterFile> files;
  for (const QString& path : GetFiles()) files.emplace_back().path = path.toStdString();
  QStringList names;
  for (const std::string& name : vnkHeaderFileNames(files)) names << QString::fromStdString(name);
  if (!MayBreakSignatures()) return;
  const QString folder = askFolder(this, translated("Select a folder for the saved document/s"), names);
  if (folder.isEmpty()) return;
  HeaderFooterDlg texts(this);
  if (texts.DoModal() != Accepted) return;

  HeaderFooterRun run = texts.GetRun();
  // The run notes its outcome in each entry of files: the saved name, or an error with its
  // message. The summary below is built from these.
  const int error = Run(
      [&](VNKProgress& progress) { return vnkAddHeaderFooterToFiles(files, folder.toStdString(), run, &progress); });
  // Cancelling is no failure here: it goes on to the summary, which then says "Stopped." and
  // counts the files finished until then.
  if (error && error != VNK_CANCEL) return showErrorMessage(translated("Unable to start processing"));
  vnkErrorClear();
  qsizetype done = 0;
  QStringList failed;
  for (const HeaderFooterFile& file : files) {
    done += !file.saved.empty();
    if (file.error) failed << QString::fromStdString(file.path + "\n  " + file.message);
  }
  QString text =
      done == 1 ? translated(error ? "Stopped.\nProcessed 1 file\n" : "Completed.\nProcessed 1 file\n")
                : translated(error ? "Stopped.\nProcessed %1 files\n" : "Completed.\nProcessed %1 files\n").arg(done);
  if (!failed.isEmpty()) text += u'\n' + translated("These could not be processed:") + u'\n' + shortList(failed);
  // showDone is kept for a run that was neither stopped nor had a failed file.
  error || !failed.isEmpty() ? void(showMessage(text)) : showDone(text);
  End(Accepted);
}
