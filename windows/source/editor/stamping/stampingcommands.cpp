/*
 * Puts watermarks, headers, footers and numbers on pages of the open document, takes them off
 * again and brings fields up to date. A handler packs its work into a function that returns 0 or
 * an error and hands it to the document's Edit or EditSlowly, with the permission, the extent of
 * the change and the text for a failure. After some of these edits the pages are looked at for
 * covered text or a watermark that can't be seen, and a notice with an Undo button tells of it.
 * covered_ holds that notice, so a new one replaces the old.
 */
#include "editor/stamping/stampingcommands.h"

#include "commandnames.h"
#include "corvan2/doc/replace/pagenumbers.h"
#include "dkd/content/dkpageplace.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/form/dkheaderfooter.h"
#include "dkd/security/dksecurity.h"
#include "editor/stamping/batesfiledlg.h"
#include "editor/stamping/headerfooterdlg.h"
#include "editor/stamping/watermarkdlg.h"
#include "global/vnkerror.h"
#include "platform/resource.h"
#include "rip/rip.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/msgbox.h"
#include "utils/pagenumber.h"

StampingCommands::StampingCommands(CMainFrame& frame) : frame_(frame) {
  using Me = StampingCommands;
  Command(Cmd::AddWatermark, &Me::OnAddWatermark, frame_.WhenAllowed(DK_PERM_MODIFY));
  Command(Cmd::RemoveWatermark, &Me::OnRemoveWatermark, frame_.WhenAllowed(DK_PERM_MODIFY));
  Command(Cmd::UpdateFields, &Me::OnUpdateFields, frame_.WhenAllowed(DK_PERM_MODIFY));
  Command(Cmd::HeadersAndFooters, &Me::OnAddHeaders, frame_.WhenAllowed(DK_PERM_MODIFY));
  // Has no condition, unlike the others, so the handler itself must cope with a document that has
  // no file yet.
  Command(Cmd::PageAndBatesNumbersHeadersFooters, &Me::OnAddBatesNumbering);
  Command(Cmd::RemoveHeadersFooters, &Me::OnRemoveHeaders, frame_.WhenAllowed(DK_PERM_MODIFY));
}

// The objects of pages are not read for it, so damaged pages get theirs too.
static DocChange allPages(CMainFrame& frame) {
  const int current = frame.GetSevoView().GetCurrentPage();
  return {DocChange::PageList, current, current};
}

static bool editAllPages(CMainFrame& frame, const char* name, const std::function<int()>& change, const char* failure) {
  return frame.GetActiveDocument().Edit(name, DK_PERM_MODIFY, allPages(frame), change, failure);
}

// A small picture of a page, to see whether something has changed there.
static std::vector<unsigned char> pictureOf(int index) {
  constexpr double kScale = 0.3;
  const VNKErrorGuard guard;
  RipParams params;
  params.page = dkDocGetPage(GetActiveDKDoc(), index);
  params.scaleX = params.scaleY = kScale;
  std::unique_ptr<RipSurface> surface;
  if (!params.page || ripRender(params, surface) || !surface) return {};
  const RipBox& box = surface->box();
  const unsigned char* first = surface->at(box.left, box.top);
  // Four bytes a pixel, with the rows following one another without a gap: 180 by 250 pixels make
  // 180000 bytes. They are copied, for the surface is gone when this function returns.
  return {first,
          first + std::size_t{4} * static_cast<std::size_t>(box.width()) * static_cast<std::size_t>(box.height())};
}

void StampingCommands::OnAddWatermark() {
  // The dialog calls this from its OnOK while it is still open. The result decides whether it
  // closes, so a failed or stopped edit leaves the user's choices in place.
  const auto place = [&](const DKWatermark& watermark, const std::vector<int>& pages) {
    const auto change = [&](VNKProgress* progress) {
      return dkPagesAddWatermark(GetActiveDKDoc(), pages, watermark, progress);
    };
    // Must be taken before the edit, for afterwards the old look is gone. The dialog calls with at
    // least one page, so there is a first one.
    const std::vector<unsigned char> before = pictureOf(pages.front());
    const bool done = frame_.GetActiveDocument().EditSlowly("Add Watermark", DK_PERM_MODIFY, allPages(frame_), change,
                                                            "The watermark could not be added.");
    // A watermark behind the page can vanish under its contents. The first page stands for the
    // others here.
    if (done && watermark.behind && before == pictureOf(pages.front()))
      tell(pages.front(),
           "The watermark can't be seen, for the page has a ground of its own. Put it in the foreground.");
    return done;
  };
  WatermarkDialog dialog(GetActiveDKDoc(), frame_.GetPageSelection(), place, &frame_);
  dialog.DoModal();
}

void StampingCommands::OnRemoveWatermark() {
  int count = 0;
  const bool done = editAllPages(
      frame_, "Remove Watermark", [&] { return dkDocRemovePlaced(GetActiveDKDoc(), DKPlaced::Watermark, count); },
      "The watermarks could not be removed.");
  // Tells a document that had no watermark from a removal that failed, for which Edit was given a
  // text of its own.
  if (done && count == 0) showMessage(translated("There is no watermark in this document."));
}

void StampingCommands::OnRemoveHeaders() {
  int count = 0;
  const bool done = editAllPages(
      frame_, "Remove Headers and Footers",
      [&] { return dkDocRemovePlaced(GetActiveDKDoc(), DKPlaced::Header, count); },
      "The headers and footers could not be removed.");
  if (done && count == 0)
    showMessage(translated("There are no headers or footers in this document that were added here."));
}

void StampingCommands::OnUpdateFields() {
  int count = 0;
  const bool done = editAllPages(
      frame_, "Update Fields",
      [&] {
        // The second update runs when the first gave 0. Otherwise its error goes back to Edit and
        // the second is left out.
        const int error = vnkFieldMacrosUpdate(GetActiveDKDoc(), count);
        return error ? error : vnkDocUpdateNumbers(GetActiveDKDoc(), count);
      },
      "The fields could not be updated.");
  if (done) SetStatusText(translated("Fields updated: %1").arg(count));
}

bool StampingCommands::addHeaders(HeaderFooterRun& run) {
  const auto change = [&](VNKProgress* progress) { return dkDocAddHeaderFooter(GetActiveDKDoc(), run, progress); };
  const bool done = frame_.GetActiveDocument().EditSlowly("Add Header and Footer", DK_PERM_MODIFY, allPages(frame_),
                                                          change, "Unable to start processing");
  // The run goes on as the edit left it. After a failure there is nothing new on the pages to look
  // at.
  if (done) tellCovered(run);
  return done;
}

void StampingCommands::OnAddHeaders() {
  HeaderFooterDlg texts(&frame_);
  if (texts.DoModal() != QDialog::Accepted) return;
  HeaderFooterRun run = texts.GetRun();
  addHeaders(run);
}

void StampingCommands::OnAddBatesNumbering() {
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  QString open = document.GetPathName();
  // SaveForReading gets the path by reference, to fill it in. When it returns false the command
  // ends without a dialog.
  if (open.isEmpty() && !document.SaveForReading(open)) return;  // it needs a file to be in the list
  // DoModal returns when the dialog is done, so these functions may hold references to the locals
  // here.
  CBatesFileDialog(
      open, [this](HeaderFooterRun& run) { return addHeaders(run); }, [&] { return document.SaveModified(); }, &frame_)
      .DoModal();
}

void StampingCommands::tellCovered(const HeaderFooterRun& run) {
  // An older notice goes first, even when nothing is covered this time.
  HideNotice(covered_);
  const int page = dkDocFindHeaderOnText(GetActiveDKDoc(), run);
  if (page >= 0) tell(page, "The new text stands on text that was there before. Other margins help.");
}

void StampingCommands::tell(int page, const char* text) {
  HideNotice(covered_);
  covered_ = ShowNotice(
      translated("Page %1").arg(GetPageName(GetActiveDKDoc(), page)) + QStringLiteral(": ") + translated(text),
      {{translated("Undo"), [this] {
          // The notice goes before the undoing, so its button can't be pressed a second time.
          HideNotice(covered_);
          frame_.GetActiveDocument().Undo();
        }}});
  // Its button would take back something else then.
  QObject::connect(
      &frame_.GetActiveDocument(), &CTalvekSevoDoc::Edited, &frame_, [this] { HideNotice(covered_); },
      Qt::SingleShotConnection);
}

void AddStamping(CMainFrame& frame) {
  frame.AddCommands(std::make_unique<StampingCommands>(frame));
}
