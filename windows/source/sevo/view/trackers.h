// From the mouse to a rectangle or a path on a page. What becomes of it is up to whoever tracks it.
//
// Guides and grid attract; Shift makes squares, circles, and lines at steps of 45 degrees. A polygon gets a corner with
// each click; a double click, or a click on its first corner, ends it.
#pragma once

#include <QPainterPath>
#include <vector>

class CTalvekSevoView;
class QMouseEvent;

class RectTracker {
 public:
  explicit RectTracker(const CTalvekSevoView& view) : view_(view) {}
  virtual ~RectTracker() = default;

  enum Answer { Ignored, Follows, Finished };
  /// Takes presses, movements and releases. It begins with a press on a page; what is finished stays until the next
  /// one.
  virtual Answer OnMouse(const QMouseEvent& event);
  void Cancel();

  bool IsRunning() const { return running_; }
  int page() const { return page_; }  ///< -1: there is nothing
  QRectF GetRect() const;             ///< in points of the page as it is shown

 protected:
  Answer begin(const QMouseEvent& event);
  Answer finish();
  /// Where the mouse is on the page, and where that leads.
  QPointF at(const QMouseEvent& event) const;
  QPointF place(const QMouseEvent& event) const;

  const CTalvekSevoView& view_;
  int page_ = -1;
  bool running_ = false;
  bool square_ = true;           ///< what Shift makes; else steps of 45 degrees
  std::vector<QPointF> points_;  ///< the last one follows the mouse
};

class ShapeTracker : public RectTracker {
 public:
  enum Shape { Rectangle, Ellipse, Line, Scribble, Polygon };
  using RectTracker::RectTracker;

  /// Gives up what is being drawn.
  void SetShape(Shape shape);
  Shape shape() const { return shape_; }

  Answer OnMouse(const QMouseEvent& event) override;
  /// Ends it as it is, a polygon at its last corner. False when there is nothing to be seen of it.
  bool End();

  /// In points of the page as it is shown; empty while there is none.
  QPainterPath GetPath() const;
  bool IsClosed() const { return shape_ == Rectangle || shape_ == Ellipse || closed_; }

 private:
  Answer scribble(const QMouseEvent& event);
  Answer addCorner(const QMouseEvent& event);

  Shape shape_ = Rectangle;
  bool closed_ = false;  ///< the polygon ended at its first corner
};
