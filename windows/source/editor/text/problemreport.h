// The Problem Report: a list of the text boxes that need a look. It stays open while they are mended.
#pragma once

#include <vector>

#include "corvan2/dkflightcheck.h"
#include "platform/command.h"
#include "utils/resultsdialog.h"

class CMainFrame;
class TextEditor;

class CFlightCheckResults : public CResultsBaseDlg, public CCmdTarget {
 public:
  CFlightCheckResults(CMainFrame& frame, TextEditor& editor);

 protected:
  void GoToResult(int row) override;

 private:
  void OnFlightCheck();
  void OnUpdateFlightCheck(CCmdUI& ui);
  void refresh();
  void updateButtons();
  void autoFix();
  bool run();
  void fillResults();

  CMainFrame& frame_;
  TextEditor& editor_;
  std::vector<DKFlightCheckItem> items_;
};
