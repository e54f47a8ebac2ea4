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
  bool addHeaders(HeaderFooterRun& run);
  void OnAddHeaders();
  void OnAddBatesNumbering();
  void tellCovered(const HeaderFooterRun& run);
  void tell(int page, const char* text);  ///< what is wrong with what was just added, with a way back

  CMainFrame& frame_;
  int covered_ = 0;  ///< the notice that says so
};
