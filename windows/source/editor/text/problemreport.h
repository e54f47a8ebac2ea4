// The Problem Report: a list of what needs a look. It stays open while that is mended.
#pragma once

#include <vector>

#include "corvan2/doc/dkflightcheck.h"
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
  void refresh();
  void updateButtons();
  /// False when its file of the portfolio didn't open.
  bool goToText();
  void autoFix();
  void run();
  void fillResults();
  /// nullptr when none is selected.
  const DKFlightCheckItem* getItem() const;
  bool isShown(const DKFlightCheckItem& item) const;

  CMainFrame& frame_;
  TextEditor& editor_;
  std::vector<DKFlightCheckItem> items_;
  std::vector<std::size_t> rows_;  ///< into them
};
