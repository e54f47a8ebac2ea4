// Puts headers, footers and running numbers on the pages of many files.
#pragma once

#include "utils/multifiledlg.h"

class CBatesFileDialog : public CMultiFileDialog {
 public:
  explicit CBatesFileDialog(QWidget* parent);

 protected:
  bool IsAcceptableFile(const QString& path) const override;
  void OnOK() override;
};
