// What an edition's library adds to the main window: its menu entries, its commands, and what it wants to hear.
#pragma once

#include <QObject>

#include "platform/command.h"
#include "sevo/shell/oemplugin.h"

class CMainFrame;
class QMenu;

class OEMFrame : public QObject, public CCmdTarget {
 public:
  explicit OEMFrame(CMainFrame& frame);
  /// The frame's own menus are there: the library inserts its entries.
  void AddMenus();
  /// The same for a menu that is about to be shown.
  void ChangeMenu(QMenu& menu);
  /// Tells the library what has changed since the last time.
  void Report();

 private:
  void connectActions(const QWidget& menu);
  void runAction();
  void OnCommand(int id);
  void OnHook(int id);
  void OnUpdateHook(CCmdUI& ui);

  CMainFrame& frame_;
  double zoom_ = 0;
  OEMSelection selection_ = OEM_NO_SELECTION;
};
