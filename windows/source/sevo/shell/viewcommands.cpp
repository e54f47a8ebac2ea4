/*
 * Connects the commands for pages, zoom, form fields, work mode and bars with handlers that pass
 * the work on to the main frame, its view, the restrictions or the profile. The constructor pairs
 * handlers with update functions, which set enabling and check marks from the current state, so no
 * copy of that state is kept here. Several neighbouring commands share one handler that takes the
 * distance from the first id as a number, so the order of these ids must not change without the
 * code that counts on it.
 */
#include "sevo/shell/viewcommands.h"

#include <QToolBar>
#include <algorithm>

#include "commandnames.h"
#include "dkd/document/dkdocoptions.h"
#include "dkd/document/dklayoutinfo.h"
#include "dkd/document/dkpage.h"
#include "dkd/document/dksettings.h"
#include "dkd/security/dksecurity.h"
#include "platform/profile.h"
#include "sevo/document/restrictions.h"
#include "sevo/shell/customisedlg.h"
#include "sevo/shell/gotopagedlg.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/msgbox.h"

namespace {

// Fetched anew at each use, so nothing here holds on to a frame or view. The main frame must exist
// before a handler runs.
CMainFrame& frame() {
  return *GetMainFrame();
}
CTalvekSevoView& view() {
  return frame().GetSevoView();
}

}  // namespace

ViewCommands::ViewCommands() {
  using Me = ViewCommands;
  Command(Cmd::GoToPage, &Me::OnGoToPage, &Me::OnUpdateOpen);
  CommandRange(Cmd::FirstPage, Cmd::LastPage, &Me::OnPage, &Me::OnUpdatePage);
  CommandRange(Cmd::Back, Cmd::Forwards, &Me::OnHistory, &Me::OnUpdateHistory);
  Command(Cmd::ZoomIn, &Me::OnZoomIn, &Me::OnUpdateOpen);
  Command(Cmd::ZoomOut, &Me::OnZoomOut, &Me::OnUpdateOpen);
  CommandRange(Cmd::ActualSize, Cmd::FitPageWidth, &Me::OnFitMode, &Me::OnUpdateFitMode);
  // A range of one, since OnFitMode needs the id and this one stands apart from the range above.
  CommandRange(Cmd::FitVisible, Cmd::FitVisible, &Me::OnFitMode, &Me::OnUpdateFitMode);
  Command(Cmd::InteractiveFormFields, &Me::OnShowWidgets, &Me::OnUpdateShowWidgets);
  CommandRange(Cmd::ModeViewing, Cmd::ModeEditing, &Me::OnWorkMode, &Me::OnUpdateWorkMode);
  Command(Cmd::Customise, &Me::OnCustomise);
}

void ViewCommands::OnUpdateOpen(CCmdUI& ui) {
  ui.Enable(frame().IsDocumentOpen());
}

// ---- Pages

void ViewCommands::OnGoToPage() {
  GoToPageDialog dialog(dkDocGetPageCount(GetActiveDKDoc()), view().GetCurrentPage(), &frame());
  if (dialog.DoModal() == QDialog::Accepted) frame().GoToPage(dialog.GetPage());
}

void ViewCommands::OnPage(int id) {
  const int current = view().GetCurrentPage(), last = dkDocGetPageCount(GetActiveDKDoc()) - 1;
  // In the order of the ids from FirstPage on: first, previous, next, last.
  const int pages[] = {0, current - 1, current + 1, last};
  // With ten pages, Next on page 9 asks for 10 and stays at 9; Previous on page 0 asks for -1 and
  // stays at 0.
  frame().GoToPage(std::clamp(pages[id - Cmd::FirstPage], 0, last));
  view().setFocus();
}

void ViewCommands::OnUpdatePage(CCmdUI& ui) {
  const int current = view().GetCurrentPage();
  const bool forward = ui.m_nID >= Cmd::NextPage;
  // Pages count from 0: of five, the last is 4, and 4 + 1 < 5 fails, so Next and Last are disabled
  // there. The page count is not asked for while no document is open.
  ui.Enable(frame().IsDocumentOpen() && (forward ? current + 1 < dkDocGetPageCount(GetActiveDKDoc()) : current > 0));
}

void ViewCommands::OnHistory(int id) {
  const bool back = id == Cmd::Back;
  if (back) view().RememberPlace();  // to come forward to it again
  // Without a step in that direction the result is null, and the view stays where it is.
  if (const VNKHistoryPos* place = frame().GetActiveDocument().HistoryStep(back)) view().ShowPlace(*place);
  view().setFocus();
}

void ViewCommands::OnUpdateHistory(CCmdUI& ui) {
  const VNKHistory& history = frame().GetActiveDocument().GetHistory();
  ui.Enable(frame().IsDocumentOpen() && (ui.m_nID == Cmd::Back ? history.CanGoBack() : history.CanGoForward()));
}

// ---- Zoom

void ViewCommands::OnZoomIn() {
  view().ZoomIn();
}

void ViewCommands::OnZoomOut() {
  view().ZoomOut();
}

// FitVisible has to be named, as its id does not follow the others; for those, the distance from
// ActualSize is the mode.
static int fitModeOf(int id) {
  return id == Cmd::FitVisible ? CTalvekSevoView::FitVisible : id - Cmd::ActualSize;
}

void ViewCommands::OnFitMode(int id) {
  view().SetZoom(1, fitModeOf(id));
}

void ViewCommands::OnUpdateFitMode(CCmdUI& ui) {
  // No command stands for -1, so nothing is checked unless the view fills in a mode.
  int mode = -1;
  view().GetZoom(nullptr, &mode);
  ui.Enable(frame().IsDocumentOpen());
  ui.SetCheck(frame().IsDocumentOpen() && mode == fitModeOf(ui.m_nID));
}

// ---- Switches, modes

void ViewCommands::OnShowWidgets() {
  // The setting is itself the state of the switch: OnUpdateShowWidgets reads its check mark from
  // the same place.
  dkSettings().showFields = !dkSettings().showFields;
  view().Redraw();
}

void ViewCommands::OnUpdateShowWidgets(CCmdUI& ui) {
  ui.Enable(frame().IsDocumentOpen());
  ui.SetCheck(dkSettings().showFields);
}

// Whoever comments wants the tools for it at hand. They go again with the mode that brought them.
void ViewCommands::bringTools(WorkMode mode) {
  constexpr char kBrought[] = "DovraPrefs/CommentToolsOfMode";
  QToolBar* bar = frame().Bar(QStringLiteral("AnnotBar"));
  if (!bar || !frame().IsDocumentOpen()) return;
  // The bar counts as brought only if it was hidden before. If it was already there when
  // commenting began, the flag stays unset and the bar outlives the mode. The flag lies in the
  // profile, so it still holds after a restart.
  if (mode == WorkMode::Commenting && bar->isHidden()) {
    bar->show();
    profile().setValue(kBrought, true);
  } else if (mode != WorkMode::Commenting && profile().value(kBrought).toBool()) {
    bar->hide();
    profile().setValue(kBrought, false);
  }
}

void ViewCommands::OnWorkMode(int id) {
  GetRestrictions().SetWorkMode(static_cast<WorkMode>(id - Cmd::ModeViewing));
  profile().setValue("DovraPrefs/WorkMode", id - Cmd::ModeViewing);
  // Decided by the mode that the restrictions now report, not by the id. Outside of Editing the
  // view goes back to tool 0.
  if (GetRestrictions().GetWorkMode() != WorkMode::Editing) view().SetToolMode(0);
  bringTools(GetRestrictions().GetWorkMode());
}

void ViewCommands::OnUpdateWorkMode(CCmdUI& ui) {
  // Counts on WorkMode having its values in the order of the ids from ModeViewing on, as
  // OnWorkMode does.
  ui.SetCheck(static_cast<int>(GetRestrictions().GetWorkMode()) == ui.m_nID - Cmd::ModeViewing);
}

void ViewCommands::OnCustomise() {
  frame().ShowBarsAgain();  // to be seen while they are chosen
  CustomiseDialog(frame()).DoModal();
  // The dialog is modal, so this runs once it is closed, however it was left.
  frame().ShowBarsForDocument();
}
