/*
 * Runs text recognition on the open document or on a copy, the correction of recognised text, and
 * scanning into a new or the open document. Recognition first asks about pages that have hidden
 * text already, then works on the pages that are left and reports what came of it. Scanning goes
 * through scan, scanStack and takePage, which share one ScannedPages: where the next page goes,
 * how many have come, and whether the editing step was begun. The scanned pages can then go on to
 * recognise.
 */
#include "editor/scan/scancommands.h"

#include <QFileInfo>
#include <numeric>

#include "commandnames.h"
#include "corvan2/doc/recognise/vnkrecognise.h"
#include "dkd/document/dkimagepage.h"
#include "dkd/document/dklayoutinfo.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dkocrlayer.h"
#include "dkd/security/dksecurity.h"
#include "editor/scan/scannerdlg.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "platform/resource.h"
#include "sevo/document/passworddlg.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/msgbox.h"
#include "utils/progress.h"
#include "utils/taskdialog.h"

namespace {

constexpr char kRecogniseText[] = "Recognise Text";

// Takes pages out whose text is to stay. False when the user gave up.
bool askForReplacedText(DKDoc* doc, std::vector<int>& pages, CMainFrame& frame) {
  std::vector<int> found;
  {
    CProgressDialog progress(translated(kRecogniseText), &frame);
    // An error ends the command in the same way as giving up does.
    if (vnkDocFindHiddenText(doc, pages, &progress.progress(), found)) return false;
  }
  std::optional<OcrAnswer> forAll;
  for (const int page : found) {
    // The dialog can fill forAll; the pages after that take this answer without a question.
    const OcrAnswer answer = forAll ? *forAll : showOcrTaskDlg(&frame, page, forAll);
    if (answer == OcrAnswer::Cancel) return false;
    // The order of the other pages is kept. The list may be empty in the end, so OnRecogniseText
    // checks it before it calls recognise.
    if (answer == OcrAnswer::Keep) std::erase(pages, page);
  }
  return true;
}

}  // namespace

ScanCommands::ScanCommands(CMainFrame& frame) : frame_(frame) {
  using Me = ScanCommands;
  Command(Cmd::RecogniseText, &Me::OnRecogniseText, frame_.WhenAllowed(DK_PERM_MODIFY));
  // Needs an open document but no permission to modify it, as the changes go into a copy.
  Command(Cmd::RecogniseTextInACopy, &Me::OnRecogniseInCopy, frame_.WhenOpen());
  Command(Cmd::StartCorrections, &Me::OnStartCorrections, &Me::OnUpdateCorrections);
  Command(Cmd::FinishCorrections, &Me::OnFinishCorrections, &Me::OnUpdateCorrections);
  Command(Cmd::HideAllText, &Me::OnHideAllText, &Me::OnUpdateCorrections);
  Command(Cmd::CreatePDFFromScanner, &Me::OnCreateFromScanner);
  Command(Cmd::InsertFromScanner, &Me::OnInsertFromScanner, &Me::OnUpdateInsertFromScanner);
  const CTalvekSevoDoc& document = frame.GetActiveDocument();
  QObject::connect(&document, &CTalvekSevoDoc::Edited, &frame, [this, &document] {
    if (document.GetRedoName() == translated(kRecogniseText)) HideNotice(notice_);  // it was undone
  });
}

void ScanCommands::OnRecogniseText() {
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  RecogniseTextDialog dialog(dkDocGetPageCount(document.GetDKDoc()), frame_.GetPageSelection(), &frame_);
  if (dialog.DoModal() != QDialog::Accepted) return;
  std::vector<int> pages = dialog.pages;
  if (askForReplacedText(document.GetDKDoc(), pages, frame_) && !pages.empty()) recognise(pages, dialog.GetOptions());
  vnkErrorClear();
}

void ScanCommands::recognise(std::vector<int> pages, const RecogniseControls& options) {
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  VNKRecognition recognition;
  recognition.codes = options.GetCodes();
  recognition.editable = options.IsEditable();
  recognition.pages = std::move(pages);
  // The change is announced as the range from the first to the last page, so pages must not be
  // empty and have to be in rising order: 2, 5, 9 is told as 2 to 9.
  const bool done = document.EditSlowly(
      kRecogniseText, DK_PERM_MODIFY,
      {DocChange::Look | DocChange::Text, recognition.pages.front(), recognition.pages.back()},
      [&](VNKProgress* progress) { return vnkDocRecognise(document.GetDKDoc(), recognition, progress); },
      "An error occurred while running OCR on this PDF");
  // Refused pages are reported before anything else, whether or not the edit as a whole succeeded.
  if (!recognition.refused.empty())
    showMessage(translated("Pages that could not be read to their end, and stay as they are: %1")
                    .arg(recognition.refused.size()));
  else if (done && recognition.recognised == 0)
    showMessage(translated("There are no pictures on these pages that could show text."));
  else if (done)
    tell(recognition);
}

// Letters of another language become some of the chosen one, whatever they look like.
void ScanCommands::tell(const VNKRecognition& recognition) {
  // The old notice goes first, so that no two results stand side by side.
  HideNotice(notice_);
  if (recognition.doubtful > 0)
    notice_ = ShowNotice(translated("Pages on which little could be recognised for certain: %1. Their text may be in "
                                    "another language than the one that was chosen.")
                             .arg(recognition.doubtful),
                         {Cmd::RecogniseText});
  else if (!recognition.editable)
    notice_ = ShowNotice(
        translated("Text was recognised. The pages look as before, but can be searched and copied from now."));
}

// The open document stays as it is, also when it has no file.
void ScanCommands::OnRecogniseInCopy() {
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  const std::vector<VNKOCRLanguage> languages = vnkOCRLanguages();
  // Refers into languages, which therefore has to live until the end of the method.
  const VNKOCRLanguage& language = GetRecognisedLanguage(languages);
  if (const std::string package = vnkOCRMissingPackage(language.code); !package.empty())
    return void(showMessage(translated("To recognise this language, install the package %1").arg(package.c_str())));
  const std::optional<bool> editable = showRecognizeTextTaskDlg(&frame_, translated(language.name));
  if (!editable) return;
  const QString path = document.AskCopyName(translated(kRecogniseText), *editable ? "-e-ocr" : "-s-ocr");
  if (path.isEmpty()) return;
  VNKRecognition recognition;
  const int error = document.SaveChangedCopy(path, [&](std::unique_ptr<DKDoc>& copy) {
    recognition.codes = language.code;
    recognition.editable = *editable;
    recognition.pages = dkDocGetAllPages(copy.get());
    // Giving up is passed on as an error, so that the copy does not count as finished; below it
    // brings no message.
    if (!askForReplacedText(copy.get(), recognition.pages, frame_)) return int{VNK_CANCEL};
    CProgressDialog progress(translated(kRecogniseText), &frame_);
    return vnkDocRecognise(copy.get(), recognition, &progress.progress());
  });
  // The copy was opened by now, so the notice appears beside the text it speaks of. A result
  // without doubtful pages needs none.
  if (!error && frame_.OpenFile(path) && recognition.doubtful > 0) tell(recognition);
  if (!error) return;
  if (error != VNK_CANCEL) showErrorMessage(translated("An error occurred while running OCR on this PDF"));
}

// ---- Corrections

void ScanCommands::OnUpdateCorrections(CCmdUI& ui) {
  // One rule for three commands: the right side is false for StartCorrections and true for the
  // other two. So starting is possible while the mode is off, finishing and hiding while it is on.
  ui.Enable(frame_.GetActiveDocument().CheckPermission(DK_PERM_MODIFY) &&
            dkDocGetOCRCorrectionMode(frame_.GetActiveDocument().GetDKDoc()) == (ui.m_nID != Cmd::StartCorrections));
}

void ScanCommands::OnStartCorrections() {
  if (!showOCRCorrectionsTaskDlg(&frame_)) return;
  dkDocSetOCRCorrectionMode(frame_.GetActiveDocument().GetDKDoc(), true);
  frame_.GetSevoView().SetToolMode(CTalvekSevoView::TextTool);
  frame_.GetSevoView().Redraw();
}

void ScanCommands::OnFinishCorrections() {
  dkDocSetOCRCorrectionMode(frame_.GetActiveDocument().GetDKDoc(), false);
  frame_.GetSevoView().Redraw();
}

void ScanCommands::OnHideAllText() {
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  int pages = 0;
  QString leftOut;
  document.EditEachPage(
      "Hide All Text", dkDocGetAllPages(document.GetDKDoc()),
      [&pages](DKPage* page) {
        // Counts pages, not pieces of text: a page on which five were hidden adds 1.
        pages += dkPageHideTextOverPictures(page) > 0;
        return 0;
      },
      leftOut);
  frame_.SetStatusText(translated("Pages with text over pictures, which is hidden now: %1").arg(pages) +
                       (leftOut.isEmpty() ? QString() : u' ' + leftOut));
}

// ---- From the scanner

void ScanCommands::OnCreateFromScanner() {
  CCreateFromScannerDlg dialog(&frame_);
  // Without an index the first scanned page becomes a new document in place of the open one, so
  // changes to that one have to be dealt with before.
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

// Scans stack after stack until the user has no more. Without an index the pages make a new
// document, otherwise they are inserted from that index on.
void ScanCommands::scan(const ScannerDialog& dialog, std::optional<int> index) {
  ScannedPages pages{index};
  for (bool more = true; more;) {
    const int error = scanStack(dialog, pages);
    // Giving up before the first page ends everything without a question. Later the pages that
    // came are kept, and the user is asked whether to go on.
    if (error == VNK_CANCEL && pages.count == 0) return vnkErrorClear();
    // The text has to be fetched before the error is cleared. After an error Yes is the default,
    // to make another try easy; otherwise it is No.
    const QString reason = error && error != VNK_CANCEL ? lastErrorText() + QStringLiteral("\n\n") : QString();
    vnkErrorClear();
    more = askMessage(reason + translated("Continue Scanning?"), QMessageBox::Yes | QMessageBox::No,
                      reason.isEmpty() ? QMessageBox::No : QMessageBox::Yes) == QMessageBox::Yes;
  }
  if (pages.count == 0 || !dialog.GetOptions()) return;
  std::vector<int> numbers(static_cast<std::size_t>(pages.count));
  // The index stands behind the last scanned page. Three pages inserted from 4 on leave it at 7,
  // so the numbers begin at 7 - 3 = 4 and are 4, 5 and 6. In a new document index and count are
  // both 3, which gives 0, 1 and 2.
  std::iota(numbers.begin(), numbers.end(), *pages.index - pages.count);
  recognise(numbers, *dialog.GetOptions());
}

int ScanCommands::scanStack(const ScannerDialog& dialog, ScannedPages& pages) {
  constexpr int kPatience = 20;  // milliseconds
  CProgressDialog progress(dialog.windowTitle(), &frame_);
  VNKScan scan;
  if (const int error = scan.Start(dialog.GetDevice(), dialog.GetSource())) return error;
  for (bool ended = false; !ended;) {
    ended = scan.Poll(kPatience);
    // Takes all pages that are waiting; an empty path means there are none. This runs once more
    // after the scan has ended, so that the last pages are not lost.
    for (std::string page; !(page = scan.TakePage()).empty();) {
      const int error = takePage(page, pages);
      // The scanner's file is removed whether or not the page could be taken.
      vnkUnlink(page);
      if (error) return error;
    }
    progress.progress().Status(0, "Scanning page %d...", pages.count + 1);
    progress.SetPercent(scan.percent());
    // Once the scan has ended, a late request to stop no longer counts.
    if (!ended && progress.progress().PollStep()) return VNK_CANCEL;
  }
  return scan.Finish();
}

int ScanCommands::takePage(const std::string& path, ScannedPages& pages) {
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  // The first page of a new document. From here on the index is set, so the pages that follow are
  // inserted behind it.
  if (!pages.index) {
    std::unique_ptr<DKDoc> doc = dkDocCreate(1, 1);
    if (const int error = dkDocAddFileAsPage(doc.get(), path, true)) return error;
    document.TakeNewDocument(std::move(doc));
    pages.index = pages.count = 1;
    return 0;
  }
  int error = 0, count = 0;
  // The first page names the editing step; the later ones pass no name, also those of further
  // stacks, as stepBegun lasts for the whole scan.
  document.Edit(pages.stepBegun ? nullptr : "Insert From Scanner", DK_PERM_ASSEMBLE,
                {DocChange::PageList, *pages.index, *pages.index},
                [&] { return error = dkDocInsertFileAsPages(document.GetDKDoc(), path, *pages.index, count); });
  // One file can bring several pages, so index and count move on by what was really inserted.
  pages.stepBegun = true;
  *pages.index += count;
  pages.count += count;
  return error;
}

void AddScan(CMainFrame& frame) {
  frame.AddCommands(std::make_unique<ScanCommands>(frame));
}
