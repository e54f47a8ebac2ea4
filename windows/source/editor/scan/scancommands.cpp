#include "editor/scan/scancommands.h"

#include <numeric>

#include "corvan2/doc/vnkrecognise.h"
#include "dkd/document/dkimagepage.h"
#include "dkd/document/dkpage.h"
#include "dkd/security/dksecurity.h"
#include "editor/scan/scannerdlg.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "platform/resource.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/msgbox.h"
#include "utils/progress.h"
#include "utils/taskdialog.h"

namespace {

constexpr char kRecogniseText[] = "Recognise Text";

// Takes pages out whose text is to stay. False when the user gave up.
bool askForReplacedText(std::vector<int>& pages, CMainFrame& frame) {
  std::vector<int> found;
  {
    CProgressDialog progress(translated(kRecogniseText), &frame);
    if (vnkDocFindHiddenText(frame.GetActiveDocument().GetDKDoc(), pages, &progress.progress(), found)) return false;
  }
  std::optional<OcrAnswer> forAll;
  for (const int page : found) {
    const OcrAnswer answer = forAll ? *forAll : showOcrTaskDlg(&frame, page, forAll);
    if (answer == OcrAnswer::Cancel) return false;
    if (answer == OcrAnswer::Keep) std::erase(pages, page);
  }
  return true;
}

}  // namespace

ScanCommands::ScanCommands(CMainFrame& frame) : frame_(frame) {
  using Me = ScanCommands;
  Command(4726, &Me::OnRecogniseText, &Me::OnUpdateRecogniseText);
  Command(4727, &Me::OnCreateFromScanner);
  Command(4728, &Me::OnInsertFromScanner, &Me::OnUpdateInsertFromScanner);
}

void ScanCommands::OnUpdateRecogniseText(CCmdUI& ui) {
  ui.Enable(frame_.GetActiveDocument().CheckPermission(DK_PERM_MODIFY));
}

void ScanCommands::OnRecogniseText() {
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  RecogniseTextDialog dialog(dkDocGetPageCount(document.GetDKDoc()), frame_.GetPageSelection(), &frame_);
  if (dialog.DoModal() != QDialog::Accepted) return;
  std::vector<int> pages = dialog.pages;
  if (askForReplacedText(pages, frame_) && !pages.empty()) recognise(pages, dialog.GetCodes());
  vnkErrorClear();
}

void ScanCommands::recognise(std::vector<int> pages, const std::string& codes) {
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  VNKRecognition recognition;
  recognition.codes = codes;
  recognition.pages = std::move(pages);
  const bool done = document.EditSlowly(
      kRecogniseText, DK_PERM_MODIFY,
      {DocChange::Look | DocChange::Text, recognition.pages.front(), recognition.pages.back()},
      [&](VNKProgress* progress) { return vnkDocRecognise(document.GetDKDoc(), recognition, progress); },
      "An error occurred while running OCR on this PDF");
  if (!recognition.refused.empty())
    showMessage(translated("Pages that could not be read to their end, and stay as they are: %1")
                    .arg(recognition.refused.size()));
  else if (done && recognition.recognised == 0)
    showMessage(translated("There are no pictures on these pages that could show text."));
}

// ---- From the scanner

void ScanCommands::OnCreateFromScanner() {
  CCreateFromScannerDlg dialog(&frame_);
  if (dialog.DoModal() == QDialog::Accepted && frame_.GetActiveDocument().SaveModified()) scan(dialog, {});
}

void ScanCommands::OnUpdateInsertFromScanner(CCmdUI& ui) {
  ui.Enable(frame_.GetActiveDocument().CheckPermission(DK_PERM_ASSEMBLE));
}

void ScanCommands::OnInsertFromScanner() {
  const DKDoc* doc = frame_.GetActiveDocument().GetDKDoc();
  CInsertFromScannerDlg dialog(dkDocGetPageCount(doc), frame_.GetSevoView().GetCurrentPage(), &frame_);
  if (dialog.DoModal() == QDialog::Accepted) scan(dialog, dialog.GetIndex());
}

void ScanCommands::scan(const ScannerDialog& dialog, std::optional<int> index) {
  int count = 0;
  for (bool more = true; more;) {
    const int error = scanStack(dialog, index, count);
    if (error == VNK_CANCEL && count == 0) return vnkErrorClear();
    const QString reason = error && error != VNK_CANCEL ? lastErrorText() + QStringLiteral("\n\n") : QString();
    vnkErrorClear();
    more = askMessage(reason + translated("Continue Scanning?"), QMessageBox::Yes | QMessageBox::No,
                      reason.isEmpty() ? QMessageBox::No : QMessageBox::Yes) == QMessageBox::Yes;
  }
  if (count == 0 || dialog.GetCodes().empty()) return;
  std::vector<int> pages(static_cast<std::size_t>(count));
  std::iota(pages.begin(), pages.end(), *index - count);
  recognise(pages, dialog.GetCodes());
}

int ScanCommands::scanStack(const ScannerDialog& dialog, std::optional<int>& index, int& count) {
  constexpr int kPatience = 20;  // milliseconds
  CProgressDialog progress(dialog.windowTitle(), &frame_);
  VNKScan scan;
  if (const int error = scan.Start(dialog.GetDevice(), dialog.GetSource())) return error;
  for (bool ended = false; !ended;) {
    ended = scan.Poll(kPatience);
    for (std::string page; !(page = scan.TakePage()).empty(); ++count) {
      const int error = takePage(page, index);
      vnkUnlink(page);
      if (error) return error;
    }
    progress.progress().Status(0, "Scanning page %d...", count + 1);
    progress.SetPercent(scan.percent());
    if (!ended && progress.progress().PollStep()) return VNK_CANCEL;
  }
  return scan.Finish();
}

int ScanCommands::takePage(const std::string& path, std::optional<int>& index) {
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  if (!index) {
    std::unique_ptr<DKDoc> doc = dkDocCreate(1, 1);
    if (const int error = dkDocAddFileAsPage(doc.get(), path, true)) return error;
    document.TakeNewDocument(std::move(doc));
    index = 1;
    return 0;
  }
  int error = 0, pages = 0;
  document.Edit("Insert From Scanner", DK_PERM_ASSEMBLE, {DocChange::PageList, *index, *index},
                [&] { return error = dkDocInsertFileAsPages(document.GetDKDoc(), path, *index, pages); });
  *index += pages;
  return error;
}

void AddScan(CMainFrame& frame) {
  frame.AddCommands(std::make_unique<ScanCommands>(frame));
}
