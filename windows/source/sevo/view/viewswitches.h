// What is painted over the pages to help with the layout, and the commands that switch it: grid, guides, boundaries of
// texts, marks for their blanks and line ends, shaded form fields; besides the view of outlines and the rulers.
#pragma once

#include <QPoint>
#include <QTimer>
#include <map>
#include <memory>
#include <vector>

#include "global/quad.h"
#include "platform/command.h"

class CTalvekSevoDoc;
class CTalvekSevoView;
class PageRulers;
class QPainter;
struct DKDocOptions;

class ViewSwitches : public CCmdTarget {
 public:
  ViewSwitches(CTalvekSevoView& view, CTalvekSevoDoc& document);
  ~ViewSwitches() override;

  PageRulers& GetRulers() { return *rulers_; }

  struct Guide {
    int page = -1;  ///< -1: none
    bool vertical = false;
    double place = 0;  ///< in page space
  };
  /// The guide at a point of the window.
  Guide GuideAt(QPoint client) const;
  /// A guide that is being dragged: a new one out of a ruler, without a page, or one that is there.
  void ShowGuide(const Guide& guide, QPoint client);
  /// Leaves it at a point of the window; beside the pages it goes. False when it was not dragged.
  bool PlaceGuide(const Guide& guide, QPoint client);
  /// Lights up the guides and margins that an edge of a dragged box has come to, in points of the page as it is shown.
  void PaintCaught(QPainter& painter, int page, const QRectF& box) const;
  /// The drag was given up. False when there was none.
  bool DropGuide();

 private:
  void OnShowGrid();
  void OnSnapToGrid();
  void OnGridSpacing();
  void OnShowGuides();
  void OnOutlines();
  void OnFadeLocked();
  void OnChanges();
  void OnFieldShading();
  void OnBoundaries();
  void OnInvisibles();
  void OnRulers();
  void OnUpdateGrid(CCmdUI& ui);
  void OnUpdateGuides(CCmdUI& ui);
  void OnUpdateSwitch(CCmdUI& ui);

  void change(bool DKDocOptions::*option);
  void repaint();
  void paint(QPainter& painter, int page);
  void readFrames();

  CTalvekSevoView& view_;
  CTalvekSevoDoc& document_;
  std::unique_ptr<PageRulers> rulers_;
  enum class Dragged { None, Vertical, Horizontal } dragged_ = Dragged::None;
  QPoint place_;
  std::map<int, std::vector<Quad>> frames_;  ///< of the texts on each page that was read
  bool framesChanged_ = false;               ///< by an edit since then
  QTimer framesWanted_;
};
