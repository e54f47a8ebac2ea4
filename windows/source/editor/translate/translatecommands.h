// Translation of the open document, by a machine or by people.
#pragma once

#include "platform/command.h"

class CMainFrame;

class TranslateCommands : public CCmdTarget {
 public:
  explicit TranslateCommands(CMainFrame& frame);

 private:
  void OnAutoTranslate();
  void OnUpdateChange(CCmdUI& ui);

  CMainFrame& frame_;
};
