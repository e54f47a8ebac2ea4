// Puts headers, footers and running numbers on the pages of many files, or on those of the open document.
#pragma once

#include <functional>

#include "utils/multifiledlg.h"

struct HeaderFooterRun;

class CBatesFileDialog : public CMultiFileDialog {
 public:
  /// `open` is the file of the open document. When it is alone in the list, `edit` changes the document itself. Among
  /// others it is read as it was saved last, and `save` asks about changes before that; false when the user cancelled.
  CBatesFileDialog(const QString& open, std::function<bool(HeaderFooterRun& run)> edit, std::function<bool()> save,
                   QWidget* parent);

 protected:
  bool IsAcceptableFile(const QString& path) const override;
  void OnOK() override;

 private:
  const QString open_;
  const std::function<bool(HeaderFooterRun& run)> edit_;
  const std::function<bool()> save_;
};
