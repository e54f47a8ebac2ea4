// Names text, so that other text can be put there later: the tag dialog.
#pragma once

#include <functional>

#include "dkd/edit/dkfields.h"
#include "platform/dialog.h"

class CMainFrame;
class TextEditor;

class CTextAttribsDlg : public CDialog {
 public:
  /// `setSpacing` gives the text another letter spacing at once, in thousandths of its size.
  CTextAttribsDlg(const DKFieldAttribs& attribs, bool isNew, std::function<void(int)> setSpacing, QWidget* parent);

  static constexpr int Removed = Accepted + 1;
  const DKFieldAttribs& GetAttribs() const { return attribs_; }

 protected:
  void OnInitDialog() override;
  void OnOK() override;

 private:
  void showAlignments();
  void enable();

  DKFieldAttribs attribs_;
  const bool isNew_;
  const std::function<void(int)> setSpacing_;
  QString name_;
  int reflow_, spacing_, letterSpace_, control_, type_, case_;
};

/// Asks for the field of the selected text, or of the one that the caret stands in.
void EditTextTag(CMainFrame& frame, TextEditor& editor);
