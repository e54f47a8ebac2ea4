// Asks for the page that one wants to see.
#pragma once

#include "platform/dialog.h"

class GoToPageDialog : public CDialog {
 public:
  GoToPageDialog(int pageCount, int currentPage, QWidget* parent);
  int GetPage() const { return page_ - 1; }

 private:
  int page_;
};
