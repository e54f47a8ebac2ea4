// What a portfolio says of a file that is no PDF.
#pragma once

#include "platform/dialog.h"

struct DKDoc;

class FilePropsDialog : public CDialog {
 public:
  FilePropsDialog(DKDoc* portfolio, std::size_t index, QWidget* parent);

 private:
  QString name_, file_, type_, size_;
};
