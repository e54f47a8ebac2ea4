// Asks into which language a page or a document is to be translated.
#pragma once

#include <vector>

#include "platform/dialog.h"
#include "talvek3/translate/transtext.h"

class AutoTranslateDialog : public CDialog {
 public:
  /// `who` says what will translate, and where the text goes for that.
  AutoTranslateDialog(Translator& translator, const QString& who, QWidget* parent, const char* form = "AutoTranslate");

  TransLanguage language;  ///< after OK

 protected:
  void OnOK() override;
  std::vector<TransLanguage> languages_;
};

class TranslateDocumentDialog : public AutoTranslateDialog {
 public:
  TranslateDocumentDialog(Translator& translator, const QString& who, QWidget* parent);

  std::string from;  ///< empty: it is found out
  bool preview = false, sideBySide = false;

 protected:
  void OnOK() override;
};
