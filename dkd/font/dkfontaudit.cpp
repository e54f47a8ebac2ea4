#include "dkd/font/dkfontaudit.h"

#include <algorithm>

#include "dkd/font/dkfontextend.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/font/dkinstalledfonts.h"
#include "dkd/font/dkreplacedict.h"
#include "global/icharorder.h"
#include "global/ichartype.h"

namespace {

bool isForSymbols(const DKFont* font) {
  if (font->kind() == DKFont::Kind::Type3) return true;
  const std::vector<std::string> standIns = dkFontStandInFamilies(font->wish().name);
  return !standIns.empty() && (standIns[0] == "Standard Symbols PS" || standIns[0] == "D050000L");
}

// Calls `lacks(text)` for each letter, and for the letters of ligatures that are lacking.
template <class Lacks>
istr collectMissing(istrview letters, const Lacks& lacks) {
  istr missing;
  for (std::size_t at = 0; at < letters.size();) {
    const char32_t character = istrNext(letters, at);
    istr text;
    istrAppend(text, character);
    if (vnkIsSpace(character) || missing.find(text) != istr::npos || !lacks(text)) continue;
    const istr parts = istrSpellOut(text);
    if (parts == text || lacks(parts)) missing += text;
  }
  return missing;
}

}  // namespace

istr dkFontNameFindMissing(DKDoc* doc, std::string_view name, istrview letters) {
  const std::vector<DKFont*> fonts = dkDocGetMatchingFontsArray(doc, name);
  if (std::ranges::any_of(fonts, isForSymbols)) return {};
  const auto& installed = dkInstalledFontsByName(dkFontNameKey(name));
  return collectMissing(letters, [&](const istr& text) {
    return std::ranges::none_of(fonts, [&](DKFont* font) { return dkFontFindMissing(font, text).empty(); }) &&
           std::ranges::none_of(installed, [&](const auto* font) { return dkInstalledFontHasText(*font, text); });
  });
}

bool dkFontAuditNeeds(DKDoc* doc, std::vector<DKFontNeed>& needs) {
  bool any = false;
  for (DKFontNeed& need : needs) {
    need.missing = dkFontNameFindMissing(doc, need.font, need.letters);
    const std::string by = need.missing.empty() ? std::string() : dkReplaceDictLookup(doc, need.font);
    if (by == kDKReplaceIgnore)
      need.missing.clear();
    else if (!by.empty())
      need.missing = dkFontNameFindMissing(doc, by, need.missing);
    any |= !need.missing.empty();
  }
  return any;
}
