// The distances between the lines and the paragraphs that are selected. The window stays open beside the work.
#pragma once

#include <optional>

#include "platform/dialog.h"

class CMainFrame;
class ParaTarget;

class CTextSpacingDialog : public CDialog {
 public:
  CTextSpacingDialog(CMainFrame& frame, ParaTarget& target);
  void Open();

 protected:
  void OnCancel() override;

 private:
  void refresh();
  void setSpaceAfter();
  void setLeading();

  CMainFrame& frame_;
  ParaTarget& target_;
};
