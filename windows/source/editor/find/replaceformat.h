// What replaced text looks like and what becomes of the text around it, with the dialogs and controls for that.
#pragma once

#include <functional>

#include "dkd/edit/dkreplace.h"
#include "platform/dialog.h"
#include "utils/colourvalue.h"
#include "utils/fontsample.h"

class CMainFrame;

struct ReplaceFormat {
  enum Reflow { NewText, Line, Paragraph };
  enum Align { Auto, Left, Centre, Right, Full };  // new text has no Auto and no Full

  bool useStyle = false;  ///< else the new text looks like the old one
  FontVariation font = {};
  double size = 0;  ///< 0: as it is
  bool fill = false, line = false;
  ColourValue fillColour{ColourModel::Grey, {100, 0, 0, 0}}, lineColour = fillColour;
  bool resetSpacing = false;
  bool keepText = false;  ///< only the format changes

  int reflow = Paragraph;
  int lineAlign = Auto, textAlign = 0;
  bool fit = false;
  DKTLAutofitSettings fitting = {};
  bool keepClear = false;  ///< stops where the new text would lie on other text

  bool HasStyle() const { return resetSpacing || (useStyle && (!font.name.empty() || size > 0 || fill || line)); }
  /// "Arial, 12 pt, Containing Line": what differs from the usual. Empty when nothing does.
  QString GetText() const;
  /// For one document, which gets the font. Returns 0, or an error code when it can't.
  int GetInfo(DKDoc* doc, DKReplaceInfo& info) const;
};

/// The controls "replacement", "replaceFormat" and "options" of a dialog.
class ReplaceFields {
 public:
  ReplaceFields(CDialog& dialog, CMainFrame& frame);

  /// Whether there is anything to be changed.
  bool IsEmpty() const { return format_.keepText && !format_.HasStyle(); }
  /// "\n" and "\\" stand for a new line and a backslash there.
  istr GetText() const;
  /// Returns 0 or an error code, see ReplaceFormat.
  int GetInfo(DKDoc* doc, DKReplaceInfo& info) const;

  /// The user wants something else.
  std::function<void()> changed;
  /// A dialog is about to open over the pages.
  std::function<void(QDialog&)> opens;

 private:
  void chooseFormat();
  void chooseOptions();
  void showFormat();

  CDialog& dialog_;
  CMainFrame& frame_;
  const QString caption_;  ///< of the button for the format
  ReplaceFormat format_;
};
