// Finds text and redacts it, match by match or all at once; and how redacted places look.
#pragma once

#include "editor/find/searchfields.h"
#include "editor/find/textfinder.h"
#include "platform/command.h"
#include "platform/dialog.h"

class CFindRedactDialog : public CDialog, public CCmdTarget {
 public:
  explicit CFindRedactDialog(CMainFrame& frame);

 protected:
  void OnCancel() override;

 private:
  void OnFindRedact();
  void OnRedactSelection();
  void OnStyle();
  void OnUpdateSelection(CCmdUI& ui);

  void redactNext();
  void redactAll();
  void say(const QString& text);

  CMainFrame& frame_;
  TextFinder finder_;
  SearchFields fields_;
};
