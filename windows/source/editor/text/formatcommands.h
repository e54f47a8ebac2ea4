// The looks of letters: the Text Format bar with its commands and keys.
//
// They act on what is selected in the text, else on the word around the caret; between two words on what is typed next.
// With the object tool they act on all text of the selected objects.
#pragma once

#include <QObject>

#include "dkd/edit/dkselformat.h"
#include "platform/command.h"

class CCustFontComboBox;
class CMainFrame;
class QComboBox;
class TextEditor;

class FormatCommands : public QObject, public CCmdTarget {
 public:
  FormatCommands(CMainFrame& frame, TextEditor& editor);

 private:
  /// What the object tool has selected, and the text in it.
  struct Objects {
    DKPage* page = nullptr;
    std::vector<DKVisual*> all;
    std::vector<DKTLSelection> texts;
  };
  Objects selectedObjects() const;
  /// What all letters have that a command would change.
  const DKTLFormat& current();
  bool canFormat();
  void apply(const char* name, const DKTLFormat& format);
  /// These return an error code; see dkTLSelectSetFormat.
  int applyToText(const char* name, const DKTLFormat& format, istr* missing);
  int applyToObjects(const char* name, const DKTLFormat& format, istr* missing);

  void makeBoxes();
  void fontChosen();
  void sizeChosen();
  void leaveBoxes();
  void showState();

  void OnStyle(int id);
  void OnUpdateStyle(CCmdUI& ui);

  CMainFrame& frame_;
  TextEditor& editor_;
  CCustFontComboBox* fonts_;
  QComboBox* sizes_;

  DKTLFormat current_;
  bool known_ = false;    ///< it holds until the next input
  bool hasText_ = false;  ///< there is something that can have a format
};
