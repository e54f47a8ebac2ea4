// The distances between the lines and the paragraphs at the caret. The window stays open beside the work.
#pragma once

#include <optional>

#include "platform/dialog.h"

class CMainFrame;
class QDoubleSpinBox;
class TextEditor;

class CTextSpacingDialog : public CDialog {
 public:
  CTextSpacingDialog(CMainFrame& frame, TextEditor& editor);
  void Open();

 protected:
  void OnCancel() override;

 private:
  void refresh();
  void setSpaceAfter();
  void setLeading();
  double lineHeight() const;

  CMainFrame& frame_;
  TextEditor& editor_;
};
