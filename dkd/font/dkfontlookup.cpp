#include "dkd/font/dkfontlookup.h"

#include <algorithm>

#include "dkd/font/dkfontcodes.h"
#include "dkd/font/dkfontembed.h"
#include "dkd/font/dkfontextend.h"
#include "dkd/font/dkfontfind.h"
#include "dkd/font/dkfontlist.h"
#include "global/vnkutils.h"

namespace {

template <class Test>
DKFont* findInDocument(DKDoc* doc, const Test& test) {
  for (const DKFontListEntry& entry : dkDocGetFontList(doc)) {
    if (test(entry)) return dkDocGetFont(doc, DKObj(entry.dict));
  }
  return nullptr;
}

template <class Test>
const DKInstalledFont* findInstalled(const Test& test) {
  const auto& fonts = dkGetInstalledFontList();
  const auto found = std::find_if(fonts.begin(), fonts.end(), test);
  return found == fonts.end() ? nullptr : &*found;
}

template <class Test>
DKFont* loadInstalled(DKDoc* doc, const Test& test) {
  const DKInstalledFont* font = findInstalled(test);
  return font ? dkLoadFontFileFont(doc, *font) : nullptr;
}

auto ofFamily(std::string key, DKFontStyle style) {
  return [key = std::move(key), style](const DKInstalledFont& font) {
    return font.code == style &&
           std::find(font.familyKeys.begin(), font.familyKeys.end(), key) != font.familyKeys.end();
  };
}

// Many files do not flag what a font looks like, but most names tell.
bool hasWord(std::string_view name, std::initializer_list<std::string_view> words) {
  return std::any_of(words.begin(), words.end(),
                     [&](std::string_view word) { return stristr(name, word) != std::string_view::npos; });
}

bool looksSerif(std::string_view name) {
  return !hasWord(name, {"sans"}) &&
         hasWord(name, {"serif",   "roman",   "times",    "nimbusrom", "p052",    "c059",   "palatino", "palladio",
                        "bookman", "century", "garamond", "georgia",   "cambria", "minion", "caslon",   "cmr",
                        "cmbx",    "cmti",    "cmcsc",    "mincho",    "ming",    "song",   "batang"});
}

bool looksNarrow(std::string_view name) {
  return hasWord(name, {"narrow", "condensed"});
}

// Are all letters of a simple font equally wide? Few files flag it.
bool isFixedPitch(const DKFont* font) {
  if (font->kind() != DKFont::Kind::Simple) return false;
  double width = 0;
  int letters = 0;
  for (int code = '!'; code < 0x7F; ++code) {
    const char byte = static_cast<char>(code);
    std::size_t at = 0;
    const double each = font->Next({&byte, 1}, at).width;
    if (each == 0) continue;
    if (++letters > 1 && each != width) return false;
    width = each;
  }
  return letters > 4;
}

// How unlike a font an installed one looks; 0 is the same.
int unlikeness(const DKInstalledFont& installed, const DKFontWish& wish, DKFontStyle style) {
  const std::string family = dkFontFamilyKey(wish.name), standIn = dkFontFamilyKey(dkFontStandInFamily(wish.name));
  int cost = installed.familyKey == family ? 0 : installed.familyKey == standIn ? 10 : 100;
  if (dkFontStyleIsBold(installed.code) != dkFontStyleIsBold(style)) cost += 20;
  if (dkFontStyleIsItalic(installed.code) != dkFontStyleIsItalic(style)) cost += 20;
  if (cost < 100) return cost;
  if (installed.fixed != wish.fixed) cost += 30;
  if (looksSerif(installed.family) != (wish.serif || looksSerif(wish.name))) cost += 10;
  if (looksNarrow(installed.name) != looksNarrow(wish.name)) cost += 5;
  return installed.symbol ? cost + 100 : cost;
}

}  // namespace

DKFont* dkDocGetFontByName(DKDoc* doc, std::string_view name, bool documentFirst) {
  if (name.empty()) return nullptr;
  const std::string key = dkFontNameKey(name);
  const std::string_view plain = stripSubsetTag(name);
  const auto inDocument = [&](bool exact) {
    return findInDocument(doc, [&](const DKFontListEntry& entry) {
      return exact ? stripSubsetTag(entry.name) == plain : dkFontNameKey(entry.name) == key;
    });
  };
  const auto among = [&](bool exact) {
    return loadInstalled(doc,
                         [&](const DKInstalledFont& font) { return exact ? font.name == plain : font.nameKey == key; });
  };
  for (const bool exact : {true, false}) {
    for (const bool document : {documentFirst, !documentFirst}) {
      if (DKFont* font = document ? inDocument(exact) : among(exact)) return font;
    }
  }
  // The name may be one of several that a family has, or a well-known one that others stand in for.
  const DKFontStyle style = dkFontGetStyleCode(name);
  if (DKFont* font = loadInstalled(doc, ofFamily(dkFontFamilyKey(name), style))) return font;
  const std::string_view standIn = dkFontStandInFamily(name);
  return standIn.empty() ? nullptr : loadInstalled(doc, ofFamily(dkFontFamilyKey(standIn), style));
}

DKFont* dkDocFindFontByFamilyStyle(DKDoc* doc, std::string_view family, DKFontStyle style) {
  const std::string key = dkFontFamilyKey(family);
  if (DKFont* font = loadInstalled(doc, ofFamily(key, style))) return font;
  return findInDocument(doc, [&](const DKFontListEntry& entry) {
    return dkFontFamilyKey(entry.name) == key && dkFontGetStyleCode(dkDocGetFont(doc, DKObj(entry.dict))) == style;
  });
}

DKFont* dkDocFindFamilyStyle(DKDoc* doc, DKFont* font, DKFontStyle style) {
  if (dkFontGetStyleCode(font) == style) return font;
  if (!font->baseFont()) return nullptr;
  const std::string_view name = font->baseFont()->view();
  const std::string key = dkFontFamilyKey(name);
  DKFont* found = findInDocument(doc, [&](const DKFontListEntry& entry) {
    return dkFontFamilyKey(entry.name) == key && dkFontGetStyleCode(dkDocGetFont(doc, DKObj(entry.dict))) == style;
  });
  if (!found) found = loadInstalled(doc, ofFamily(key, style));
  const std::string_view standIn = dkFontStandInFamily(name);
  return found || standIn.empty() ? found : loadInstalled(doc, ofFamily(dkFontFamilyKey(standIn), style));
}

bool dkDocHasFamilyStyle(DKDoc* doc, DKFont* font, DKFontStyle style) {
  if (dkFontGetStyleCode(font) == style) return true;
  if (!font->baseFont()) return false;
  const std::string_view name = font->baseFont()->view();
  const std::string key = dkFontFamilyKey(name);
  const std::string_view standIn = dkFontStandInFamily(name);
  return findInstalled(ofFamily(key, style)) ||
         (!standIn.empty() && findInstalled(ofFamily(dkFontFamilyKey(standIn), style))) ||
         findInDocument(doc, [&](const DKFontListEntry& entry) {
           return dkFontFamilyKey(entry.name) == key &&
                  dkFontGetStyleCode(dkDocGetFont(doc, DKObj(entry.dict))) == style;
         });
}

DKFont* dkFontFindSubstituteForText(DKDoc* doc, DKFont* font, istrview text) {
  const DKFontStyle style = dkFontGetStyleCode(font);
  DKFontWish wish = font->wish();
  wish.fixed |= isFixedPitch(font);
  const std::string key = font->baseFont() ? dkFontNameKey(font->baseFont()->view()) : std::string();
  // Another subset of the same font may have the characters.
  DKFont* same = findInDocument(doc, [&](const DKFontListEntry& entry) {
    istr missing;
    if (key.empty() || dkFontNameKey(entry.name) != key) return false;
    dkFontTextToString(dkDocGetFont(doc, DKObj(entry.dict)), text, &missing);
    return missing.empty();
  });
  if (same) return same;

  std::vector<std::pair<int, const DKInstalledFont*>> candidates;
  for (const DKInstalledFont& installed : dkGetInstalledFontList()) {
    if (dkInstalledFontHasText(installed, text))
      candidates.emplace_back(unlikeness(installed, wish, style), &installed);
  }
  // Of equals the one with the most characters: the others are made for single scripts.
  std::stable_sort(candidates.begin(), candidates.end(), [](const auto& a, const auto& b) {
    return a.first != b.first ? a.first < b.first : a.second->characterCount > b.second->characterCount;
  });
  for (const auto& [cost, installed] : candidates) {
    DKFont* loaded = dkLoadFontFileFont(doc, *installed);
    if (loaded && dkFontAddCharacters(loaded, text).empty()) return loaded;
  }
  return nullptr;
}

DKFont* dkDocGetDefaultFont(DKDoc* doc) {
  for (const char* name : {"Helvetica", "Arial"}) {
    if (DKFont* font = dkDocGetFontByName(doc, name)) return font;
  }
  return loadInstalled(doc, [](const DKInstalledFont& font) {
    return font.code == DKFontStyle::Regular && !font.symbol && dkInstalledFontHasText(font, u"Aa");
  });
}
