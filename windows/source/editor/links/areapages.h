// For how many pages an area is marked, and the dialog that asks so when a new one was drawn.
#pragma once

#include "corvan2/page/basics/annots.h"
#include "platform/dialog.h"

/// The controls of the form AreaPages, for the dialogs that include it.
class AreaPagesControls {
 public:
  explicit AreaPagesControls(CDialog& dialog);

  /// An area on this page holds for so many pages from there on.
  void SetUp(int page, int pageCount, int pages);
  int GetPages() const;

 private:
  enum Choice { Current, ToEnd, ToPage };

  CDialog& dialog_;
  int choice_ = Current, lastPage_ = 1, page_ = 0, pageCount_ = 1;
};

/// Completes the setup of a new area.
class CLinkPageRangeDialog : public CDialog {
 public:
  CLinkPageRangeDialog(VNKAnnotSetup& setup, int page, int pageCount, QWidget* parent);

 protected:
  void OnOK() override;

 private:
  VNKAnnotSetup& setup_;
  AreaPagesControls pages_;
};
