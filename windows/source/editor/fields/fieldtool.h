// The tools that make form fields: dragging draws a new one; a click selects one, to be moved, resized, copied, deleted
// or changed in its properties.
#pragma once

#include <unordered_set>

#include "dkd/form/dkfieldadd.h"
#include "sevo/view/boxtool.h"

class CMainFrame;

class FieldTool : public BoxTool {
 public:
  enum Tool { Text = 24, Button, CheckBox, Combo, Radio, List };
  explicit FieldTool(CMainFrame& frame);

  bool OnMouse(QMouseEvent& event) override;
  const char* GetHint(int tool) const override;
  const char* GetContextMenu(int tool, QPoint client) override;

 protected:
  std::vector<DKDict*> getBoxes(int page) const override;
  void add(int page, const Rect& rect) override;
  void remove() override;
  void showProperties() override;
  int place(const Rect& rect) override;
  const char* moveName() const override { return "Move Form Field"; }

 private:
  void OnCopy();
  void OnCut();
  void OnPaste();
  void OnUpdateCopy(CCmdUI& ui);
  void OnUpdateCut(CCmdUI& ui);
  void OnUpdatePaste(CCmdUI& ui);

  CMainFrame& frame_;
  QObject connections_;  ///< to the document
  DKFieldCopy copied_;
  std::unordered_set<DKRef> unnamed_;  ///< drawn, and not looked at yet
};
