// Asks into which language a page or a document is to be translated.
#pragma once

#include <vector>

#include "editor/translate/translationsetup.h"
#include "platform/dialog.h"

class AutoTranslateDialog : public CDialog {
 public:
  explicit AutoTranslateDialog(const ChosenTranslator& chosen, QWidget* parent, const char* form = "AutoTranslate");

  // After OK
  TransLanguage language;
  bool flip = false;  ///< the page

 protected:
  void OnOK() override;
  std::vector<TransLanguage> languages_;
};

class TranslateDocumentDialog : public AutoTranslateDialog {
 public:
  TranslateDocumentDialog(const ChosenTranslator& chosen, QWidget* parent);

  std::string from;  ///< empty: it is found out
  bool preview = false, sideBySide = false;

 protected:
  void OnOK() override;
};
