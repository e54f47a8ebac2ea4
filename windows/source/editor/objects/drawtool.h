// The drawing tools: rectangle, ellipse, line, pencil and pen add paths on top of a page. Return ends what is being
// drawn, Escape gives it up; trackers.h tells what the mouse does.
#pragma once

#include <string>
#include <vector>

#include "sevo/view/trackers.h"
#include "sevo/view/viewtool.h"
#include "utils/colourvalue.h"

class CMainFrame;
class ObjectTool;
struct DKColour;
struct DKPage;

/// What new objects are painted with.
struct DrawingStyle {
  ColourValue fill{ColourValue::State::None}, line{ColourModel::Grey, {100}};
  double width = 1;
  /// How the colours are told (dkColourGetText) that are the document's own. They keep their inks and spaces.
  std::string fillInk = {}, lineInk = {};

  DKColour GetFill(DKPage* page) const;
  DKColour GetLine(DKPage* page) const;
};

class DrawTool : public ViewTool {
 public:
  enum Shape { Pencil = 16, Rectangle = 17, Line = 18, Ellipse = 19, Pen = 20 };  // by the numbers of their tools

  explicit DrawTool(CMainFrame& frame);

  DrawingStyle style;

  bool OnMouse(QMouseEvent& event) override;
  bool OnKey(QKeyEvent& event) override;
  QCursor GetCursor(QPoint, Qt::KeyboardModifiers) const override { return Qt::CrossCursor; }
  const char* GetHint(int tool) const override;
  int GetPermission(int) const override;
  void Paint(QPainter& painter, int page) override;
  bool EndPendingEdit() override;
  void Leave() override;
  int GetKeptPage() const override { return tracker_.page(); }

 private:
  void draw();

  CMainFrame& frame_;
  ShapeTracker tracker_;
};

/// Takes the colours of the object that is clicked for what is drawn next, and gives them to the selected objects.
class PipetteTool : public ViewTool {
 public:
  /// `style` is that of the drawing tools.
  PipetteTool(CMainFrame& frame, ObjectTool& objects, DrawingStyle& style)
      : frame_(frame), objects_(objects), style_(style) {}
  bool OnMouse(QMouseEvent& event) override;
  QCursor GetCursor(QPoint, Qt::KeyboardModifiers) const override { return Qt::CrossCursor; }
  const char* GetHint(int) const override;
  bool KeepsSelection() const override { return true; }
  void Paint(QPainter& painter, int page) override;
  void Leave() override;
  int GetKeptPage() const override;

 private:
  CMainFrame& frame_;
  ObjectTool& objects_;
  DrawingStyle& style_;
};

DrawingStyle GetStyleOf(const struct DKVisual* visual);
/// Whether objects are such as people draw, so that what is chosen for them holds for the next one too.
bool AreShapes(const std::vector<DKVisual*>& objects);
