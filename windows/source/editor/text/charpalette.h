// The Character Palette: all signs of a font, to be put into the text at the caret. It stays open beside the work.
#pragma once

#include "platform/command.h"
#include "platform/dialog.h"
#include "utils/signbrowser.h"

class CMainFrame;
class TextEditor;

class InsertCharDialog : public CDialog, public CCmdTarget {
 public:
  InsertCharDialog(CMainFrame& frame, TextEditor& editor);

 protected:
  void OnOK() override { insert(); }
  void OnCancel() override;

 private:
  void OnPalette();
  void insert();
  void remap();
  void offerFonts(char32_t character);
  void updateButtons();

  CMainFrame& frame_;
  TextEditor& editor_;
  SignBrowser browser_;
  QString lacking_;        ///< what to say of a character that the font lacks
  std::string elsewhere_;  ///< the first font that has it; Return goes there
};
