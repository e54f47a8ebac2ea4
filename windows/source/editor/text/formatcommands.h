// The looks of letters: the Text Format bar with its commands and keys.
//
// They act on what is selected in the text, else on the word around the caret; between two words on what is typed next.
// With the object tool they act on all text of the selected objects.
#pragma once

#include <QObject>
#include <functional>

#include "dkd/edit/dkselformat.h"
#include "editor/text/texteditors.h"
#include "editor/text/textobjects.h"
#include "platform/command.h"

class CCustFontComboBox;
class CMainFrame;
class QComboBox;
struct ColourPair;
struct DKPage;

class FormatCommands : public QObject, public CCmdTarget {
 public:
  FormatCommands(CMainFrame& frame, const TextEditors& editors);

 private:
  /// What all letters have that a command would change.
  const DKTLFormat& current();
  const DKTLFormat& now();  ///< the same, for a command that may follow another at once
  ColourPair coloursOf(const DKTLFormat& format) const;
  bool canFormat();
  void apply(const char* name, const DKTLFormat& format);
  /// Returns an error code; 0 where nothing was selected.
  using Change = TextObjects::Change;
  int change(const char* name, const Change& change);
  void changeRuns(const char* name, const std::function<void(DKTLFormat& format)>& step);
  void tell(int error);
  DKPage* getPage() const;  ///< whose colours are meant

  void makeBoxes();
  void fontChosen();
  void sizeChosen();
  void leaveBoxes();
  bool fillsForms() const;
  void showState();

  void OnFonts();
  void OnFontSize();
  void OnSpacing();
  void OnScale();
  void OnRise();
  void OnColour();
  void OnShortcuts();
  void OnLineOptions(int id);
  void OnUpdateLineOptions(CCmdUI& ui);
  void OnSizeStep(int id);
  void OnSpacingStep(int id);
  void OnCase(int id);
  void OnUpdateText(CCmdUI& ui);
  void OnUpdateSize(CCmdUI& ui);
  void OnUpdateSelected(CCmdUI& ui);
  void OnStyle(int id);
  void OnUpdateStyle(CCmdUI& ui);

  CMainFrame& frame_;
  const TextEditors editors_;
  TextObjects objects_;
  CCustFontComboBox* fonts_;
  QComboBox* sizes_;

  DKTLFormat current_;
  bool known_ = false;              ///< it holds until the next input
  const TextEditor* of_ = nullptr;  ///< the open one that it was read from; a click may open one before that
  bool hasText_ = false;            ///< there is something that can have a format
  bool ofObjects_ = false;          ///< that the object tool has selected
};
