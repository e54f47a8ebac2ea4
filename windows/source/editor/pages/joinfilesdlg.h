// Joins files into one new document, in the order of a list.
#pragma once

#include "utils/multifiledlg.h"

class CJoinFilesDialog : public CMultiFileDialog {
 public:
  explicit CJoinFilesDialog(QWidget* parent);

 protected:
  bool IsAcceptableFile(const QString& path) const override;
  void OnOK() override;
};

/// Writes the pages of all files, in their order, into a new one. Returns 0 or an error code.
int joinFiles(const QStringList& files, const QString& target, VNKProgress& progress, QString* failed = nullptr);
