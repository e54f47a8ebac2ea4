// Commands about comments that belong to no tool: the stamps, and highlights of marked text.
#pragma once

#include "platform/command.h"

class CAnnotMaster;
class CMainFrame;
class QMenu;

class CommentCommands : public CCmdTarget {
 public:
  CommentCommands(CMainFrame& frame, CAnnotMaster& master);

 private:
  void OnStamp(int id);
  void OnUpdateStamp(CCmdUI& ui);
  void OnStampFolder();
  void OnUpdateStampFolder(CCmdUI& ui);
  void takeStamp(std::string_view name);
  void addUserStamps(QMenu& menu);

  CMainFrame& frame_;
  CAnnotMaster& master_;
};
