// Commands that do something with objects on many pages at once: copies to the same place, deleting what lies there,
// and a document whose texts are shapes.
#pragma once

#include <vector>

#include "dkd/visual/dkacrosspages.h"
#include "platform/command.h"
#include "utils/pagecontrols.h"

class CMainFrame;
class ObjectTool;

class CDuplicateAcrossPagesDialog : public PageRangeDialog {
 public:
  CDuplicateAcrossPagesDialog(bool deletes, int pageCount, const PageSelection& selection, QWidget* parent);
  DKAcrossPages::What GetWhat() const;

 private:
  const bool deletes_;
  bool replace_ = false;
};

class AcrossPages : public CCmdTarget {
 public:
  AcrossPages(CMainFrame& frame, ObjectTool& tool);

 private:
  void OnAcross(int id);
  void OnUpdateAcross(CCmdUI& ui);
  void OnOutlines();
  bool confirmPlaces(const std::vector<int>& pages, bool deletes) const;
  bool deleteHeaders(const std::vector<int>& pages);

  CMainFrame& frame_;
  ObjectTool& tool_;
};
