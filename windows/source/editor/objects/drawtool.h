// The drawing tools: rectangle, ellipse, line, pencil and pen add paths on top of a page.
//
// Shift makes squares, circles and lines at steps of 45 degrees. The pen sets a corner with each click; a double click,
// Return, or a click on the first corner ends it. Escape gives up what is being drawn.
#pragma once

#include <QPointF>
#include <vector>

#include "sevo/view/viewtool.h"
#include "utils/colourvalue.h"

class CMainFrame;
class ObjectTool;
class QPainterPath;

/// What new objects are painted with.
struct DrawingStyle {
  ColourValue fill{ColourValue::State::None}, line{ColourModel::RGB, {0, 0, 0}};
  double width = 1;
};

class DrawTool : public ViewTool {
 public:
  enum Shape { Pencil = 16, Rectangle = 17, Line = 18, Ellipse = 19, Pen = 20 };  // by the numbers of their tools

  explicit DrawTool(CMainFrame& frame) : frame_(frame) {}

  DrawingStyle style;

  bool OnMouse(QMouseEvent& event) override;
  bool OnKey(QKeyEvent& event) override;
  Qt::CursorShape GetCursor() const override { return Qt::CrossCursor; }
  int GetPermission(int) const override;
  void Paint(QPainter& painter, int page) override;
  bool EndPendingEdit() override;
  void Leave() override;
  int GetKeptPage() const override { return page_; }

 private:
  Shape shape() const;
  QPointF place(const QMouseEvent& event) const;
  bool closesPen(QPointF place) const;
  QPainterPath path() const;
  void finish();

  CMainFrame& frame_;
  int page_ = -1;
  std::vector<QPointF> points_;  ///< of the page as it is shown; the last one follows the mouse
  bool closed_ = false;
};

/// Takes the colours of the object that is clicked for what is drawn next, and gives them to the selected objects.
class PipetteTool : public ViewTool {
 public:
  /// `style` is that of the drawing tools.
  PipetteTool(CMainFrame& frame, ObjectTool& objects, DrawingStyle& style)
      : frame_(frame), objects_(objects), style_(style) {}
  bool OnMouse(QMouseEvent& event) override;
  Qt::CursorShape GetCursor() const override { return Qt::CrossCursor; }
  void Paint(QPainter& painter, int page) override;
  void Leave() override;
  int GetKeptPage() const override;

 private:
  CMainFrame& frame_;
  ObjectTool& objects_;
  DrawingStyle& style_;
};

DrawingStyle GetStyleOf(const struct DKVisual* visual);
