// How a text box and its text come to fit each other: the dialog for that, and where text stands in a box that is
// higher.
#pragma once

#include "dkd/layout/dkautofit.h"
#include "platform/command.h"
#include "platform/dialog.h"

class CMainFrame;
class TextEditor;

/// What was last chosen for any box, or is proposed for the first one.
DKTLAutofitSettings LoadGalleyFittingSettings();

class CGalleyFittingSimple : public CDialog {
 public:
  CGalleyFittingSimple(const DKTLAutofitSettings& settings, QWidget* parent);
  DKTLAutofitSettings settings;

 protected:
  void OnInitDialog() override;
  void OnOK() override;

 private:
  bool wasAdjusted_;
  int reduceBy_;  ///< into the list of the form
};

class FittingCommands : public CCmdTarget {
 public:
  FittingCommands(CMainFrame& frame, TextEditor& editor);

 private:
  void OnFitting();
  void OnVAlign(int id);
  void OnUpdate(CCmdUI& ui);
  void OnUpdateVAlign(CCmdUI& ui);

  CMainFrame& frame_;
  TextEditor& editor_;
};
