// Whether fonts have the letters that a text needs.
#pragma once

#include <string>
#include <vector>

#include "dkd/font/dkfontnames.h"
#include "global/ichar.h"
#include "global/quad.h"

struct DKDoc;
struct DKPage;

/// What a text is to show in a font.
struct DKFontNeed {
  std::string font = {};  ///< as dkFontGetName gives it
  istr letters = {};      ///< each once
  istr missing = {};      ///< filled by dkFontAuditNeeds: neither the font nor its substitute has them
  int page = -1;          ///< of the first text that wants it, with its place there
  Point at = {};
};

/// Looks which letters are missing. Returns whether any are. Changes nothing.
bool dkFontAuditNeeds(DKDoc* doc, std::vector<DKFontNeed>& needs);

/// The letters of a text that no font of this name has, in the document or installed, each once. A ligature is there
/// when its letters are. Fonts of symbols and those whose glyphs are little pages lack nothing: nobody writes texts in
/// them.
istr dkFontNameFindMissing(DKDoc* doc, std::string_view font, istrview letters);

// ---- All fonts of a document

/// The fonts of a document with one name, such as several subsets of one.
struct DKFontAudit {
  std::string name;                                     ///< without the tag of a subset
  int page = -1;                                        ///< the first that has it
  int count = 0;                                        ///< of these fonts
  istr missing;                                         ///< none of them has it, and neither has an installed one
  istr onlyInstalled;                                   ///< an installed one has it: other computers may not
  int unembedded = 0, withoutTexts = 0, ambiguous = 0;  ///< how many; two glyphs that read as one letter are ambiguous
  int unmapped = 0;                                     ///< not embedded, and nothing says what their letters are
  bool installed = false;
  DKFontStyle style = DKFontStyle::Regular;
  bool styles[4] = {};  ///< that the family has, in the document or installed

  bool HasProblem() const {
    return !missing.empty() || !onlyInstalled.empty() || unembedded || withoutTexts || ambiguous;
  }
};

/// Looks at all fonts, or at those with these names, for the letters of `wanted`. Changes nothing.
std::vector<DKFontAudit> dkDocCheckFonts(DKDoc* doc, istrview wanted, const std::vector<std::string>& names = {});

/// The letters of a language ("pl", "de_DE"), capitals too, with its punctuation and the digits; empty when nobody
/// knows it.
istr dkLanguageGetLetters(const std::string& language);
/// The letters that a page shows, each once.
istr dkPageGetLetters(DKPage* page);
