#include "editor/scan/scancommands.h"

#include "corvan2/doc/vnkrecognise.h"
#include "dkd/document/dkpage.h"
#include "dkd/security/dksecurity.h"
#include "editor/scan/recognisedlg.h"
#include "global/vnkerror.h"
#include "platform/resource.h"
#include "sevo/shell/mainframe.h"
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
}

void ScanCommands::OnUpdateRecogniseText(CCmdUI& ui) {
  ui.Enable(frame_.GetActiveDocument().CheckPermission(DK_PERM_MODIFY));
}

void ScanCommands::OnRecogniseText() {
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  RecogniseTextDialog dialog(dkDocGetPageCount(document.GetDKDoc()), frame_.GetPageSelection(), &frame_);
  if (dialog.DoModal() != QDialog::Accepted) return;
  VNKRecognition recognition;
  recognition.codes = dialog.GetCodes();
  recognition.pages = dialog.pages;
  if (!askForReplacedText(recognition.pages, frame_) || recognition.pages.empty()) return vnkErrorClear();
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

void AddScan(CMainFrame& frame) {
  frame.AddCommands(std::make_unique<ScanCommands>(frame));
}
