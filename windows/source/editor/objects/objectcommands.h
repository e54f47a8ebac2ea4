// The commands of the Object menu: they change what the object tool has selected.
#pragma once

#include "dkd/visual/dkborder.h"
#include "platform/command.h"

class CMainFrame;
class LayersPane;
struct DrawingStyle;
class ObjectTool;

class ObjectCommands : public CCmdTarget {
 public:
  ObjectCommands(CMainFrame& frame, ObjectTool& tool, const LayersPane& layers, DrawingStyle& next);

  /// The buttons for arrow heads, dashes and widths show what the selected lines have.
  void ShowChoices() const;

 private:
  DrawingStyle& next_;
  void OnAlign(int id);
  void OnDistribute(int id);
  void OnArrange(int id);
  void OnUpdateArrange(CCmdUI& ui);
  void OnRotate();
  void OnScale();
  void OnGroup();
  void OnUngroup();
  void addFrame(const DKFrame& frame);
  void removeFrame(DKFrame::Kind kind);
  void OnBorder(int id);
  void OnUpdateBorder(CCmdUI& ui);
  void OnToggleBorder();
  void OnUpdateToggleBorder(CCmdUI& ui);
  void OnBackground(int id);
  void OnUpdateBackground(CCmdUI& ui);
  void OnLineWidth(int id);
  void OnUpdateLineWidth(CCmdUI& ui);
  void OnLineDash(int id);
  void OnUpdateLineDash(CCmdUI& ui);
  void OnArrow(int id);
  void OnUpdateArrow(CCmdUI& ui);
  void OnOpacity();
  void OnSendToLayer();
  void OnLock();
  void OnUnlockAll();
  void OnHide();
  void OnShowAll();
  void OnMakeClip();
  void cropToFrame(DKVisual* object);
  void OnReleaseClip();
  void OnAddToClip();
  void OnRemoveFromClip();
  void OnUpdateLayer(CCmdUI& ui);
  void OnUpdateLock(CCmdUI& ui);
  void OnUpdateUnlockAll(CCmdUI& ui);
  void OnUpdateShowAll(CCmdUI& ui);
  void OnUpdateMakeClip(CCmdUI& ui);
  void OnUpdateAddToClip(CCmdUI& ui);
  void OnUpdateClipped(CCmdUI& ui);
  void OnUpdateHide(CCmdUI& ui);
  void OnUpdateSelected(CCmdUI& ui);
  void OnUpdateScale(CCmdUI& ui);
  void OnUpdateSeveral(CCmdUI& ui);
  void OnUpdateDistribute(CCmdUI& ui);
  void OnUpdateUngroup(CCmdUI& ui);

  CMainFrame& frame_;
  ObjectTool& tool_;
  const LayersPane& layers_;
  double borderWidth_ = 1;  ///< the last one that was chosen
};
