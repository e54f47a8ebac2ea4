// The fonts of the document, and where each is first used.
#pragma once

#include <string>

#include "platform/dialog.h"

struct DKDoc;

class CDocumentFonts : public CDialog {
 public:
  static constexpr int kReplace = 2, kRemap = 3;  ///< what DoModal gives when that is wanted for the chosen font

  CDocumentFonts(DKDoc* doc, QWidget* parent);
  /// By its name; empty when none is chosen.
  std::string GetFont() const;

 private:
  void showPage();

  DKDoc* doc_;
};
