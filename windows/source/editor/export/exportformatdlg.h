// Asks for what one of the formats of exports can have. The answers go into the preferences.
#pragma once

#include <QString>

#include "platform/dialog.h"

struct ExportKind;

class ExportFormatDialog : public CDialog {
 public:
  ExportFormatDialog(const ExportKind& kind, QWidget* parent);

 protected:
  void OnOK() override;

 private:
  bool hyperlinks_, images_, subfolder_, pageBreaks_, borders_;
  int encoding_;  ///< 0 for UTF-8, then as exportGetEncodings has them
  QString pageBreakText_, colour_, background_;
};
