// Watermarks on the pages of the open document, and texts with numbers on those of many files.
#pragma once

#include "platform/command.h"

class CMainFrame;

class StampingCommands : public CCmdTarget {
 public:
  explicit StampingCommands(CMainFrame& frame);

 private:
  void OnAddWatermark();
  void OnRemoveWatermark();
  void OnRemoveHeaders();
  void OnUpdateFields();
  void OnAddBatesNumbering();

  CMainFrame& frame_;
};
