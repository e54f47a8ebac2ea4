// Asks into which language pages are to be translated.
#pragma once

#include <vector>

#include "platform/dialog.h"
#include "talvek3/translate/transtext.h"

class AutoTranslateDialog : public CDialog {
 public:
  AutoTranslateDialog(Translator& translator, const QString& who, QWidget* parent);

  TransLanguage language;  ///< after OK

 protected:
  void OnOK() override;

 private:
  std::vector<TransLanguage> languages_;
};
