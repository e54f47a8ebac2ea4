// Makes a portfolio of files.
#pragma once

#include "utils/multifiledlg.h"

class CreateCollectionDlg : public CMultiFileDialog {
 public:
  explicit CreateCollectionDlg(QWidget* parent);

 protected:
  bool IsAcceptableFile(const QString& path) const override;
  void OnOK() override;
};
