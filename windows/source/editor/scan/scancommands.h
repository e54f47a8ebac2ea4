// Scans: text that is recognised on them, and corrected.
#pragma once

#include "platform/command.h"

class CMainFrame;

class ScanCommands : public CCmdTarget {
 public:
  explicit ScanCommands(CMainFrame& frame);

 private:
  void OnRecogniseText();
  void OnUpdateRecogniseText(CCmdUI& ui);

  CMainFrame& frame_;
};
