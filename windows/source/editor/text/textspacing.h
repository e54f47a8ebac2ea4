// The distances between the letters, words, lines and paragraphs that are selected. The window stays open beside the
// work.
#pragma once

#include <optional>

#include "dkd/layout/dktlpara.h"
#include "platform/dialog.h"

class CMainFrame;
class ParaTarget;

class TextSpacingDlg : public CDialog {
 public:
  TextSpacingDlg(CMainFrame& frame, ParaTarget& target);
  void Open();

 protected:
  void OnCancel() override;
  /// Return goes on to the next field.
  void keyPressEvent(QKeyEvent* event) override;

 private:
  void refresh();
  void setLetters(const char* field);
  void reset();
  void setSpaceAfter();
  void setLeadingMode();
  void setLeading();

  CMainFrame& frame_;
  ParaTarget& target_;
  DKTLLeading mode_ = DKTLLeading::Multiple;  ///< that is shown
};
