// The document's layers as a tree with boxes that show and hide them. The file does not change by that.
#pragma once

#include "platform/frame.h"

class CMainFrame;
struct DKDict;
struct DKLayerLink;
class QTreeWidget;
class QTreeWidgetItem;

class LayersPane : public CDockablePane {
 public:
  explicit LayersPane(CMainFrame& frame);

  bool HasContent() const override;

  /// The layer that the user has chosen in the list; nullptr when that is none.
  DKDict* GetSelectedLayer() const;
  /// Selects the layer of an object, once for each other object.
  void SelectLayer(const DKLayerLink* layer);

 private:
  /// The document is about to be read anew, as after each save: what is hidden is to stay hidden.
  void rememberStates();
  /// The document is another one, or the same one `again`.
  void refresh(bool again);
  void itemChanged(QTreeWidgetItem* row);
  void rename(QTreeWidgetItem* row);
  void showStates();
  void OnRename();
  void OnUpdateRename(CCmdUI& ui);

  CMainFrame& frame_;
  QTreeWidget* tree_;
  std::vector<bool> states_;  ///< of the rows, from the top
  const DKLayerLink* selected_ = nullptr;
  bool filling_ = false;
};
