// Apertium: a translator on this computer, run as a program. Packages bring its pairs of languages.
#pragma once

#include "talvek3/translate/transtext.h"

class Apertium : public Translator {
 public:
  /// VNK_NOT_AVAILABLE, with the packages that are missing, when there is none.
  int GetLanguages(std::vector<TransLanguage>& languages) override;
  int Translate(std::vector<std::string>& paragraphs, const std::string& to, VNKProgress& progress) override;
};

/// Its name in English and its own, and its direction; `code` with two or three letters, and maybe a region.
TransLanguage transFindLanguage(std::string_view code);
