// Asks into which language a page or a document is to be translated.
#pragma once

#include <vector>

#include "editor/translate/translationsetup.h"
#include "platform/dialog.h"

/// Into which of `languages` a text is likely to be translated that is in the language `textIn`, as "en", or empty; by
/// the name of the one that was last chosen.
int ChooseTargetLanguage(const std::vector<TransLanguage>& languages, const std::string& textIn,
                         const std::string& last);
/// Whether it is the language `code`, in whatever country.
bool IsLanguage(const TransLanguage& language, const std::string& code);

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
