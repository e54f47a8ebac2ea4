// File > Save As Other > PDF/A: a copy for archives, while the open document stays as it is.
#pragma once

#include "platform/command.h"

class CMainFrame;

class ArchiveCommands : public CCmdTarget {
 public:
  explicit ArchiveCommands(CMainFrame& frame);

 private:
  void OnSavePDFA();
  void OnUpdateSavePDFA(CCmdUI& ui);

  CMainFrame& frame_;
};
