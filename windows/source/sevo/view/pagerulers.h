// The rulers above and beside the pages. They measure the current page, or every page in sight, from its upper left
// corner in the unit of the preferences; with a guest that edits something, from the corner of that. Guides are dragged
// out of them.
#pragma once

#include <QObject>
#include <QRectF>

class CTalvekSevoView;
class QMouseEvent;
class QPainter;
class RulerBar;
class ViewSwitches;

/// What is measured while it is edited, and has marks of its own on the ruler above the page.
class RulerGuest {
 public:
  virtual ~RulerGuest() = default;
  /// In points from the lower left corner of the page as it is shown, `bottom` being its upper edge; false when there
  /// is nothing now.
  virtual bool GetFrame(int& page, QRectF& frame) const = 0;
  /// Its text is read from the right: it is measured from there, and what is painted is mirrored.
  virtual bool IsFromRight() const { return false; }
  /// `painter` begins at the frame's left edge, or at the right one.
  virtual void Paint(QPainter& painter, double zoom) const = 0;
  /// `place` counts from there too, in pixels. False when the ruler may take the event for itself.
  virtual bool OnMouse(const QMouseEvent& event, QPointF place, double zoom) = 0;
};

class PageRulers : public QObject {
 public:
  PageRulers(CTalvekSevoView& view, ViewSwitches& switches);
  void SetVisible(bool on);
  /// It must live as long as the view.
  void SetGuest(RulerGuest* guest);
  void Refresh();

 protected:
  bool eventFilter(QObject* watched, QEvent* event) override;

 private:
  void place();

  CTalvekSevoView& view_;
  RulerBar *across_, *down_;  ///< children of the view
};
