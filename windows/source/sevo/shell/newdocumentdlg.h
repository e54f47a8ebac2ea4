// Size and number of pages of a new document.
#pragma once

#include "utils/pagecontrols.h"

class NewDocumentDialog : public CDialog {
 public:
  explicit NewDocumentDialog(QWidget* parent);

  double width = 0, height = 0;  ///< in points
  int pages = 1;
  bool newWindow = false;

 protected:
  void OnOK() override;

 private:
  PageSizeControls size_;
};
