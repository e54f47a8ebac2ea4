// Whether fonts have the letters that a text needs.
#pragma once

#include <string>
#include <vector>

#include "global/ichar.h"
#include "global/quad.h"

struct DKDoc;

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
