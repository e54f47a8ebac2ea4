// Commands that do something with objects on many pages at once: copies to the same place, deleting what lies there,
// and a document whose texts are shapes.
#pragma once

#include <functional>
#include <vector>

#include "dkd/visual/dkacrosspages.h"
#include "platform/command.h"
#include "utils/pagecontrols.h"

class CMainFrame;
class ObjectTool;

/// Changes the objects of pages, one page after the other, and shows how far that is. `change` returns 0 or an error
/// code. What was done stays when it is stopped or fails, and is one step for Undo. `leftOut` becomes a sentence about
/// pages that could not be read to their end, and are passed over.
bool EditEachPage(CMainFrame& frame, const char* name, const std::vector<int>& pages,
                  const std::function<int(DKPage* page)>& change, QString& leftOut);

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
  void OnUpdateOutlines(CCmdUI& ui);
  bool confirmPlaces(const std::vector<int>& pages, bool deletes) const;
  bool deleteHeaders(const std::vector<int>& pages);

  CMainFrame& frame_;
  ObjectTool& tool_;
};
