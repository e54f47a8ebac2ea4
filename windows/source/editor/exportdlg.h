// Asks as what, and how finely, pages are exported.
#pragma once

#include "editor/pagedialogs.h"
#include "sevo/pageexport.h"

class ExportDialog : public PageRangeDialog {
 public:
  ExportDialog(int pageCount, const PageSelection& selection, QWidget* parent);
  ExportSettings GetSettings() const;

 protected:
  void OnInitDialog() override { allowWhatFits(); }
  void OnOK() override;

 private:
  void allowWhatFits();

  int format_, resolution_, depth_;
};
