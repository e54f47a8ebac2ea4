// Puts the number of a page into its text.
#pragma once

#include "platform/command.h"

class CMainFrame;
class TextEditor;

class PageNumberCommands : public CCmdTarget {
 public:
  PageNumberCommands(CMainFrame& frame, TextEditor& editor);

 private:
  void OnInsert();
  void OnUpdateInsert(CCmdUI& ui);

  CMainFrame& frame_;
  TextEditor& editor_;
};
