// Makes a portfolio of files.
#pragma once

#include "utils/multifiledlg.h"

/// What can become a part of one, as its users know it: texts and sounds too.
constexpr char kPortfolioFilter[] = "All Files (*);;PDF Document (*.pdf)";

class CreateCollectionDlg : public CMultiFileDialog {
 public:
  explicit CreateCollectionDlg(QWidget* parent);

 protected:
  bool IsAcceptableFile(const QString& path) const override;
  void OnOK() override;
};
