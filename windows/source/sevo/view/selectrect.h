// A frame around something on a page, with handles: what the mouse takes hold of there, and the movement that follows
// from dragging it. What is moved, and how, is up to the owner.
#pragma once

#include <QPointF>
#include <QPolygonF>
#include <optional>

#include "global/quad.h"

class CTalvekSevoView;
class QPainter;

class CSevoSelectRect {
 public:
  enum Handles {
    None,
    Corners,  ///< always in proportion
    All,
    Free,     ///< the same, and what is dragged past the opposite side is mirrored
    Turning,  ///< corners turn, sides slant
    Ends      ///< of a line, see SetUpLine
  };
  struct Grip {
    enum On { Outside, Inside, Corner, Side } on = Outside;
    int index = 0;  ///< corners as those of a Quad; a side lies between its corner and the next one
  };

  /// Around a quad in points of the page as it is shown. What is being dragged stays so.
  void SetUp(int page, const Quad& shown, Handles handles);
  /// A line has grips at its ends, the corners 0 and 2.
  void SetUpLine(int page, Point from, Point to) { SetUp(page, {{from, from, to, to}}, Ends); }
  bool IsLine() const { return handles_ == Ends; }
  /// What is moved stays on its page, where people can take hold of it again. `box` is what counts of it.
  void StayOnPage(const Rect& box) { staying_ = box; }
  /// How far such a box can be moved, in points of the page as it is shown.
  static QPointF LimitToPage(const struct DKPage* page, const Rect& box, QPointF by);
  int page() const { return page_; }
  const Quad& quad() const { return quad_; }

  /// At a point of the window.
  Grip HitTest(const CTalvekSevoView& view, QPoint client) const;
  static constexpr bool IsHandle(Grip grip) { return grip.on == Grip::Corner || grip.on == Grip::Side; }

  /// A drag begins at a point of the document, which may scroll until it ends.
  void Begin(Grip grip, QPoint document);
  /// From what is in the frame to where the mouse has brought it, in points of the page as it is shown. Guides and grid
  /// attract it; Shift keeps the direction of a movement and the proportions, and turns by steps.
  DKMatrix Follow(const CTalvekSevoView& view, QPoint client, Qt::KeyboardModifiers keys) const;

  Qt::CursorShape GetCursor(Grip grip) const;
  /// The frame, moved by `drag`. The handles belong to a frame that rests.
  void Paint(const CTalvekSevoView& view, QPainter& painter, const DKMatrix& drag) const;
  void PaintHandles(const CTalvekSevoView& view, QPainter& painter) const;

  /// A quad of a page where it lies in the window.
  static QPolygonF ToClient(const CTalvekSevoView& view, int page, const Quad& quad);

 private:
  QPointF corner(int index) const { return {quad_.p[index % 4].x, quad_.p[index % 4].y}; }
  QPointF place(Grip grip) const;
  /// Calls `each` for the handles that there are and their places in the window, until it returns true.
  template <class Each>
  void forEachHandle(const CTalvekSevoView& view, const Each& each) const;
  DKMatrix stretch(const DKPage* page, QPointF by, double reach, bool evenly) const;
  DKMatrix turn(QPointF from, QPointF to, bool steps) const;
  DKMatrix dragEnd(const DKPage* page, QPointF to, double reach, bool steps) const;

  int page_ = -1;
  Quad quad_;
  Handles handles_ = None;
  std::optional<Rect> staying_;
  Grip grip_;
  QPoint pressed_;
};
