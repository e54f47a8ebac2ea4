// Name and version of the program.
#pragma once

#include "platform/dialog.h"

class AboutDlg : public CDialog {
 public:
  explicit AboutDlg(QWidget* parent);
};
