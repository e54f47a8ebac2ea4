// Commands that change what the window shows: pages, zoom, switches, bars, the work mode.
#pragma once

#include "platform/command.h"

enum class WorkMode;

class ViewCommands : public CCmdTarget {
 public:
  ViewCommands();

 private:
  void OnGoToPage();
  void OnPage(int id);
  void OnUpdatePage(CCmdUI& ui);
  void OnHistory(int id);
  void OnUpdateHistory(CCmdUI& ui);
  void OnZoomIn();
  void OnZoomOut();
  void OnFitMode(int id);
  void OnUpdateFitMode(CCmdUI& ui);
  void OnShowWidgets();
  void OnUpdateShowWidgets(CCmdUI& ui);
  void bringTools(WorkMode mode);
  void OnWorkMode(int id);
  void OnUpdateWorkMode(CCmdUI& ui);
  void OnCustomise();
  void OnUpdateOpen(CCmdUI& ui);
};
