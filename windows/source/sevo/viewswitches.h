// What is painted over the pages to help with the layout, and the commands that switch it: grid, guides, boundaries of
// texts, shaded form fields; besides the view of outlines and the rulers.
#pragma once

#include <QPoint>
#include <memory>

#include "platform/command.h"

class CMainFrame;
class PageRulers;
class QPainter;
struct DKDocOptions;

class ViewSwitches : public CCmdTarget {
 public:
  explicit ViewSwitches(CMainFrame& frame);
  ~ViewSwitches() override;

  /// A guide that is being dragged out of a ruler, at a point of the window; then it is left there, or given up.
  void ShowGuide(bool vertical, QPoint client);
  void PlaceGuide(bool vertical, QPoint client);

 private:
  void OnShowGrid();
  void OnSnapToGrid();
  void OnGridSpacing();
  void OnShowGuides();
  void OnOutlines();
  void OnFieldShading();
  void OnBoundaries();
  void OnRulers();
  void OnUpdateGrid(CCmdUI& ui);
  void OnUpdateGuides(CCmdUI& ui);
  void OnUpdateSwitch(CCmdUI& ui);

  void change(bool DKDocOptions::*option);
  void repaint();
  void paint(QPainter& painter, int page) const;

  CMainFrame& frame_;
  std::unique_ptr<PageRulers> rulers_;
  enum class Dragged { None, Vertical, Horizontal } dragged_ = Dragged::None;
  QPoint place_;
};
