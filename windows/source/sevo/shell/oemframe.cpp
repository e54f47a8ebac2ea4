/*
 * Routes commands and events between the main window and the library's hooks. The constructor
 * claims two ranges of command numbers, and the menu functions tie the library's actions to the
 * router, which leads back to OnCommand or OnHook. Report compares the present zoom and selection
 * with the stored ones and passes on what differs.
 */
#include "sevo/shell/oemframe.h"

#include <QMenu>
#include <QMenuBar>

#include "dkd/security/dksecurity.h"
#include "platform/busy.h"
#include "sevo/shell/languages.h"
#include "sevo/shell/mainframe.h"
#include "sevo/shell/oemdll.h"
#include "sevo/view/view.h"

OEMFrame::OEMFrame(CMainFrame& frame) : frame_(frame) {
  using Me = OEMFrame;
  CommandRange(OEM_FIRST_COMMAND, OEM_LAST_COMMAND, &Me::OnCommand);
  CommandRange(OEM_FIRST_HOOK, OEM_LAST_HOOK, &Me::OnHook, &Me::OnUpdateHook);
  // Without a library paintsGround stays as it was, so the view isn't sent to an empty hook.
  if (!GetOEMDLL().IsLoaded()) return;
  frame.GetSevoView().paintsGround = [](QPainter& painter, const QRect& area) {
    painter.save();
    GetOEMDLL().GetMainFrameOD().OnDrawBackground(painter, area);
    painter.restore();
  };
}

void OEMFrame::AddMenus() {
  GetOEMDLL().InsertMenu(*frame_.menuBar());
  connectActions(*frame_.menuBar());
}

void OEMFrame::ChangeMenu(QMenu& menu) {
  if (!GetOEMDLL().IsLoaded()) return;
  GetOEMDLL().GetMainFrameOD().OnShowPopupMenu(menu);
  connectActions(menu);
}

// Actions of the library run through the router, as all others do.
void OEMFrame::connectActions(const QWidget& menu) {
  for (QAction* action : menu.actions()) {
    if (action->menu()) connectActions(*action->menu());
    const int id = action->data().toInt();
    // An action without a number gives 0 and falls out here. Menus can come through repeatedly;
    // the unique connection keeps one click from running a command twice.
    if (id >= OEM_FIRST_COMMAND && !CommandRouter::get().Action(id))
      connect(action, &QAction::triggered, this, &OEMFrame::runAction, Qt::UniqueConnection);
  }
}

void OEMFrame::runAction() {
  const int id = qobject_cast<QAction*>(sender())->data().toInt();
  CInputWatch::RunBetween([id] { CommandRouter::get().Run(id); });
}

void OEMFrame::OnCommand(int id) {
  GetOEMDLL().ProcessMenuItem(frame_, id, GetUILanguage().shortCode);
}

void OEMFrame::OnHook(int id) {
  GetOEMDLL().GetMainFrameOD().OnCommand(frame_, id);
}

void OEMFrame::OnUpdateHook(CCmdUI& ui) {
  ui.Enable(GetOEMDLL().GetMainFrameOD().IsCommandEnabled(ui.m_nID));
}

void OEMFrame::Report() {
  if (!GetOEMDLL().IsLoaded()) return;
  OEMMainFrameOD& hooks = GetOEMDLL().GetMainFrameOD();
  // No document counts as 0, which is stored but not reported. Closing at zoom 1 and opening at 1
  // again therefore reports 1 anew.
  const double zoom = frame_.IsDocumentOpen() ? frame_.GetSevoView().GetZoomScale() : 0;
  if (std::exchange(zoom_, zoom) != zoom && zoom > 0) hooks.OnZoomChanged(frame_, zoom);
  OEMSelection selection = OEM_NO_SELECTION;
  if (frame_.GetActiveDocument().CheckPermission(DK_PERM_MODIFY)) Q_EMIT frame_.AskSelection(selection);
  if (std::exchange(selection_, selection) != selection) hooks.OnSelectionChanged(frame_, selection);
}
