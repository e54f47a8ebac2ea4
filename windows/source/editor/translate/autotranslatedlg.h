// Asks into which language a page or a document is to be translated.
#pragma once

#include <vector>

#include "editor/translate/translationsetup.h"
#include "platform/dialog.h"

class AutoTranslateDialog : public CDialog {
 public:
  /// `textIn`: the language of the text, as "en"; empty when nobody knows.
  AutoTranslateDialog(const ChosenTranslator& chosen, const std::string& textIn, QWidget* parent,
                      const char* form = "AutoTranslate");

  // After OK
  TransLanguage language;
  bool flip = false;  ///< the page

 protected:
  void OnOK() override;
  std::vector<TransLanguage> languages_;
};

class TranslateDocumentDialog : public AutoTranslateDialog {
 public:
  TranslateDocumentDialog(const ChosenTranslator& chosen, const std::string& textIn, QWidget* parent);

  std::string from;  ///< empty: it is found out
  bool preview = false, sideBySide = false;

 protected:
  void OnOK() override;
};
