// Commands that colour the selected objects, or what is drawn next, and exchange colours in the whole document.
#pragma once

#include <optional>

#include "platform/command.h"
#include "utils/colourpair.h"

class CMainFrame;
class ObjectTool;
class ObjectColourDialog;
struct DrawingStyle;

class ColourCommands : public CCmdTarget {
 public:
  /// `next` is how objects are drawn that are still to come.
  ColourCommands(CMainFrame& frame, ObjectTool& tool, DrawingStyle& next);

  /// Shows the present colours on the button of the bar.
  void Refresh();

 private:
  void setNext(const ObjectColourDialog& dialog);
  void OnColour();
  void OnNoFill();
  void OnNoLine();
  void OnReplace();
  void OnUpdateNoFill(CCmdUI& ui);
  void OnUpdateNoLine(CCmdUI& ui);
  void OnUpdateReplace(CCmdUI& ui);

  /// Of the selected objects; without any, of what is drawn next.
  ColourPair getColours() const;
  void replace(const ColourValue& find, const ColourValue& replacement);

  CMainFrame& frame_;
  ObjectTool& tool_;
  DrawingStyle& next_;
  std::optional<ColourPair> shown_;
};
