// Watermarks on the pages of the open document, and texts with numbers on those of many files.
#pragma once

#include "platform/command.h"

class CMainFrame;
struct HeaderFooterRun;

class StampingCommands : public CCmdTarget {
 public:
  explicit StampingCommands(CMainFrame& frame);

 private:
  void OnAddWatermark();
  void OnRemoveWatermark();
  void OnRemoveHeaders();
  void OnUpdateFields();
  void OnAddBatesNumbering();
  void tellCovered(const HeaderFooterRun& run);

  CMainFrame& frame_;
  int covered_ = 0;  ///< the notice that a new text stands on an old one
};
