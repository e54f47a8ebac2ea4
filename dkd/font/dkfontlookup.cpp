#include "dkd/font/dkfontlookup.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <set>
#include <tuple>

#include "dkd/document/dkdoc.h"
#include "dkd/document/dksettings.h"
#include "dkd/font/dkfontaliases.h"
#include "dkd/font/dkfontcodes.h"
#include "dkd/font/dkfontembed.h"
#include "dkd/font/dkfontextend.h"
#include "dkd/font/dkfontfind.h"
#include "dkd/font/dkfontlist.h"
#include "dkd/font/dkfontlooks.h"
#include "dkd/font/dkfontwidths.h"
#include "dkd/font/dkreplacedict.h"
#include "global/vnkutils.h"

// Few files flag it. Subsets have their characters under any codes.
bool dkFontIsFixedPitch(const DKFont* font) {
  if (font->wish().fixed) return true;
  double width = 0;
  int letters = 0;
  if (font->kind() == DKFont::Kind::Composite) return font->HasOneWidth();
  for (std::uint32_t i = 0; i < 256; ++i) {
    const std::uint32_t code = (i + 'a') & 255;  // letters soon tell that they aren't
    if (!font->CanShow(code, 1)) continue;
    const char byte = static_cast<char>(code);
    std::size_t at = 0;
    const double each = font->Next({&byte, 1}, at).width;
    if (++letters > 1 && each != width) return false;
    width = each;
  }
  return letters > 4;
}

namespace {

template <class Test>
DKFont* findInDocument(DKDoc* doc, const Test& test) {
  for (const DKFontListEntry& entry : dkDocGetFontList(doc)) {
    if (test(entry)) return dkDocGetFont(doc, DKObj(entry.dict));
  }
  return nullptr;
}

// ---- Installed fonts, which some documents must not take for their text

const std::vector<DKInstalledFont>& installedFonts() {
  static const std::vector<DKInstalledFont> kNone;
  return dkSettings().noSystemFonts ? kNone : dkGetInstalledFontList();
}

using InstalledFonts = std::vector<const DKInstalledFont*>;
const InstalledFonts kNoFonts;

const InstalledFonts& installedByName(const std::string& nameKey) {
  return dkSettings().noSystemFonts ? kNoFonts : dkInstalledFontsByName(nameKey);
}

const InstalledFonts& installedByFamily(const std::string& familyKey) {
  return dkSettings().noSystemFonts ? kNoFonts : dkInstalledFontsByFamily(familyKey);
}

DKFont* load(DKDoc* doc, const DKInstalledFont* font) {
  return font ? dkLoadFontFileFont(doc, *font) : nullptr;
}

// The usual one of a family in a style.
const DKInstalledFont* findStyled(std::string_view family, DKFontStyle style) {
  const InstalledFonts& fonts = installedByFamily(dkFontFamilyKey(family));
  const auto found = std::find_if(fonts.begin(), fonts.end(), [&](const auto* font) { return font->code == style; });
  return found == fonts.end() ? nullptr : *found;
}

// The name may be one of several that a family has, or a well-known one that others stand in for.
const DKInstalledFont* findFamilyOrStandIn(std::string_view name, DKFontStyle style) {
  std::vector<std::string> families = dkFontStandInFamilies(name);
  families.insert(families.begin(), {std::string(name), dkECNameLookup(name)});
  for (const std::string& family : families) {
    if (const DKInstalledFont* font = family.empty() ? nullptr : findStyled(family, style)) return font;
  }
  return nullptr;
}

// Fonts of most documents are about as wide as these. Those with the most characters are wider.
std::vector<std::string> usualFamilies(bool fixed, bool serif, bool narrow) {
  if (fixed) return {"Liberation Mono", "Nimbus Mono PS"};
  if (serif) return {"Liberation Serif", "Nimbus Roman"};
  if (narrow) return {"Liberation Sans Narrow", "Nimbus Sans Narrow"};
  return {"Liberation Sans", "Nimbus Sans"};
}

// Measured, for names tell of few fonts.
bool isNarrow(const DKFontLooks& looks) {
  const DKInstalledFont *wide = findStyled("Liberation Sans", DKFontStyle::Regular),
                        *narrow = findStyled("Liberation Sans Narrow", DKFontStyle::Regular);
  if (!looks.known() || !wide || !narrow) return false;
  const auto off = [&](const DKInstalledFont* font) {
    return std::fabs(std::log(looks.WidthBeside(dkInstalledFontGetLooks(*font))));
  };
  return off(narrow) < off(wide);
}

// Which style of a family comes nearer to letters that are called medium, or only by a number.
DKFontStyle styleNearest(const DKFontLooks& looks, std::string_view family, DKFontStyle named) {
  const bool italic = dkFontStyleIsItalic(named);
  const DKInstalledFont *regular = findStyled(family, dkFontStyleMake(false, italic)),
                        *bold = findStyled(family, dkFontStyleMake(true, italic));
  if (!looks.known() || !regular || !bold) return named;
  const auto off = [&](const DKInstalledFont* font) {
    return std::fabs(looks.stem - dkInstalledFontGetLooks(*font).stem);
  };
  return dkFontStyleMake(off(bold) < off(regular), italic);
}

// What a font looks like, for comparing installed ones with it.
struct Look {
  explicit Look(const DKFont* font) : Look(font, font->wish().name.empty() ? dkFontFindByWidths(font) : nullptr) {}

  /// `twin`: what a font without a name was made from, if that is known.
  Look(const DKFont* font, const DKInstalledFont* twin)
      : wishedName(twin ? twin->name : font->wish().name),
        style(twin ? twin->code : dkFontGetStyleCode(font)),
        name(wishedName.empty() ? std::string() : dkFontNameKey(wishedName)),
        family(dkFontFamilyKey(wishedName)),
        standIns(dkFontStandInFamilies(wishedName)),
        nearest(style),
        size(dkFontGetDesignSize(wishedName)),
        fixed(dkFontIsFixedPitch(font)),
        serif(twin ? dkFontNameLooksSerif(wishedName) : dkFontHasSerifs(font)),
        narrow(dkFontNameLooksNarrow(wishedName) || (!fixed && !serif && isNarrow(dkFontGetLooks(font)))) {
    if (standIns.empty()) {
      standIns = usualFamilies(fixed, serif, narrow);
      if (!twin) nearest = styleNearest(dkFontGetLooks(font), standIns.front(), style);
    }
    for (std::string& standIn : standIns) standIn = dkFontFamilyKey(standIn);
  }

  /// 0 is the same font.
  int Unlikeness(const DKInstalledFont& installed) const {
    // Some programs leave out the hyphen of the style, so the family isn't known: "URWGothicDemi". Others call the
    // italics of a variable font like the font.
    if (!name.empty() && installed.nameKey == name && dkFontStyleIsItalic(installed.code) == dkFontStyleIsItalic(style))
      return 0;
    const auto standIn = std::find(standIns.begin(), standIns.end(), installed.familyKey);
    int cost = installed.familyKey == family ? 1
               : standIn != standIns.end()   ? 10 + static_cast<int>(standIn - standIns.begin())
                                             : 100;
    const DKFontStyle wished = installed.familyKey == family ? style : nearest;
    if (dkFontStyleIsBold(installed.code) != dkFontStyleIsBold(wished)) cost += 20;
    if (dkFontStyleIsItalic(installed.code) != dkFontStyleIsItalic(wished)) cost += 20;
    if (cost < 100) return cost;
    if (installed.fixed != fixed) cost += 30;
    if (installed.serif != serif) cost += 10;
    if (installed.narrow != narrow) cost += 5;
    return installed.symbol ? cost + 100 : cost;
  }

  /// Titles have finer letters than text.
  double SizeOff(const DKInstalledFont& installed) const {
    const double other = size > 0 ? dkFontGetDesignSize(installed.name) : 0;
    return other > 0 ? std::fabs(other - size) : 0;
  }

  const std::string wishedName;
  const DKFontStyle style;
  const std::string name, family;
  std::vector<std::string> standIns;
  DKFontStyle nearest;  ///< of the installed ones
  const double size;    ///< that it was drawn for; 0 when that isn't known
  const bool fixed, serif, narrow;
};

bool hasStyle(DKDoc* doc, const DKFontListEntry& entry, DKFontStyle style) {
  return dkFontGetStyleCode(dkDocGetFont(doc, DKObj(entry.dict))) == style;
}

}  // namespace

DKFont* dkDocGetFontByName(DKDoc* doc, std::string_view name, bool documentFirst) {
  if (name.empty()) return nullptr;
  const std::string key = dkFontNameKey(name);
  const std::string_view plain = stripSubsetTag(name);
  // The name of a list entry leads to this entry, though others may differ from it only in the subset's tag.
  if (DKFont* font = findInDocument(doc, [&](const DKFontListEntry& entry) { return entry.name == name; });
      font && (documentFirst || plain != name))
    return font;
  const auto inDocument = [&](bool exact) {
    return findInDocument(doc, [&](const DKFontListEntry& entry) {
      return entry.nameKey == key && (!exact || stripSubsetTag(entry.name) == plain);
    });
  };
  const auto installed = [&](bool exact) {
    const InstalledFonts& fonts = installedByName(key);
    const auto found =
        std::find_if(fonts.begin(), fonts.end(), [&](const auto* font) { return !exact || font->name == plain; });
    return found == fonts.end() ? nullptr : load(doc, *found);
  };
  for (const bool exact : {true, false}) {
    for (const bool document : {documentFirst, !documentFirst}) {
      if (DKFont* font = document ? inDocument(exact) : installed(exact)) return font;
    }
  }
  return load(doc, findFamilyOrStandIn(plain, dkFontGetStyleCode(name)));
}

DKFont* dkFontListLoadByPath(DKDoc* doc, std::string_view path, int index) {
  const auto& fonts = installedFonts();
  const auto found = std::find_if(fonts.begin(), fonts.end(), [&](const DKInstalledFont& font) {
    return font.path == path && font.index == index;
  });
  return found == fonts.end() ? nullptr : dkLoadFontFileFont(doc, *found);
}

DKFont* dkDocFindFontByFamilyStyle(DKDoc* doc, std::string_view family, DKFontStyle style) {
  if (const DKInstalledFont* font = findStyled(family, style)) return dkLoadFontFileFont(doc, *font);
  const std::string key = dkFontFamilyKey(family);
  return findInDocument(
      doc, [&](const DKFontListEntry& entry) { return entry.familyKey == key && hasStyle(doc, entry, style); });
}

DKFont* dkDocFindFamilyStyle(DKDoc* doc, DKFont* font, DKFontStyle style, istrview text) {
  if (dkFontGetStyleCode(font) == style && dkFontFindMissing(font, text).empty()) return font;
  const std::string& name = font->wish().name;
  if (name.empty()) return nullptr;
  const std::string key = dkFontFamilyKey(name);
  DKFont* found = findInDocument(doc, [&](const DKFontListEntry& entry) {
    return entry.familyKey == key && hasStyle(doc, entry, style) &&
           dkFontFindMissing(dkDocGetFont(doc, DKObj(entry.dict)), text).empty();
  });
  if (found) return found;
  const DKInstalledFont* installed = findFamilyOrStandIn(name, style);
  return installed && dkInstalledFontHasText(*installed, text) ? dkLoadFontFileFont(doc, *installed) : nullptr;
}

std::vector<DKFont*> dkDocGetMatchingFontsArray(DKDoc* doc, std::string_view name, std::optional<DKFontStyle> style) {
  std::vector<DKFont*> fonts;
  const std::string key = dkFontNameKey(name);
  for (const DKFontListEntry& entry : dkDocGetFontList(doc)) {
    if (entry.nameKey == key && (!style || hasStyle(doc, entry, *style)))
      fonts.push_back(dkDocGetFont(doc, DKObj(entry.dict)));
  }
  return fonts;
}

std::vector<DKFont*> dkSystemFontGetMatchingFontsArray(DKDoc* doc, std::string_view name,
                                                       std::optional<DKFontStyle> style) {
  std::vector<DKFont*> fonts;
  for (const DKInstalledFont* installed : installedByName(dkFontNameKey(name))) {
    if (style && installed->code != *style) continue;
    if (DKFont* font = dkLoadFontFileFont(doc, *installed)) fonts.push_back(font);
  }
  return fonts;
}

// "NotoSerifCJKjp" and "NotoSerifCJKkr" are cut for different readers, and a name says for whom.
static std::size_t countSameStart(std::string_view a, std::string_view b) {
  constexpr std::size_t kLeast = 8;  // letters; fewer are chance
  const auto same = static_cast<std::size_t>(std::ranges::mismatch(a, b).in1 - a.begin());
  return same < kLeast ? 0 : same;
}

// The installed fonts that show all of a text, those that look most like the wished one first. Of a document, those of
// its own families come before others that are no more alike: its author's program had letters to find, too.
static std::vector<const DKInstalledFont*> findAlike(const Look& look, istrview text, DKDoc* doc = nullptr) {
  struct Found {
    int cost;
    double sizeOff;
    std::size_t sameName;
    const DKInstalledFont* font;
  };
  constexpr int kOther = 100, kOwn = 50;  // see Look::Unlikeness
  std::set<std::string_view> own;
  if (doc)
    for (const DKFontListEntry& entry : dkDocGetFontList(doc)) own.insert(entry.familyKey);
  std::vector<Found> found;
  for (const DKInstalledFont& installed : installedFonts()) {
    if (!dkInstalledFontHasText(installed, text)) continue;
    const int cost = look.Unlikeness(installed);
    found.push_back({cost == kOther && own.contains(installed.familyKey) ? kOwn : cost, look.SizeOff(installed),
                     countSameStart(look.name, installed.nameKey), &installed});
  }
  // Of equals the one with the most characters: the others are made for single scripts.
  std::ranges::stable_sort(found, [](const Found& a, const Found& b) {
    return std::tuple(a.cost, a.sizeOff, b.sameName, b.font->characterCount) <
           std::tuple(b.cost, b.sizeOff, a.sameName, a.font->characterCount);
  });
  std::vector<const DKInstalledFont*> fonts;
  for (const Found& each : found) fonts.push_back(each.font);
  return fonts;
}

const DKInstalledFont* dkFontFindInstalledAlike(const DKFont* font, istrview text) {
  const std::vector<const DKInstalledFont*> fonts = findAlike(Look(font), text);
  return fonts.empty() ? nullptr : fonts.front();
}

DKFont* dkFontFindSubstituteForText(DKDoc* doc, DKFont* font, istrview text) {
  DKFont* chosen = dkReplaceDictGetFont(doc, font);
  if (chosen && chosen->vertical() == font->vertical() && dkFontAddCharacters(chosen, text).empty()) return chosen;
  const Look look(font);
  const std::string key = font->wish().name.empty() ? std::string() : look.name;
  // Another subset of the same font may have the characters. Browsers call the italics of a variable font like the
  // font.
  DKFont* same = findInDocument(doc, [&](const DKFontListEntry& entry) {
    istr missing;
    if (key.empty() || entry.nameKey != key || !hasStyle(doc, entry, look.style)) return false;
    DKFont* other = dkDocGetFont(doc, DKObj(entry.dict));
    dkFontTextToString(other, text, &missing);
    return missing.empty() && other->vertical() == font->vertical();
  });
  if (same) return same;
  // So may one of its family: a semibold letter among bold ones is hardly seen.
  DKFont* sibling = findInDocument(doc, [&](const DKFontListEntry& entry) {
    if (key.empty() || entry.familyKey != look.family || !installedByFamily(look.family).empty()) return false;
    DKFont* other = dkDocGetFont(doc, DKObj(entry.dict));
    return hasStyle(doc, entry, look.style) && other->vertical() == font->vertical() &&
           dkFontFindMissing(other, text).empty();
  });
  if (sibling && dkFontAddCharacters(sibling, text).empty()) return sibling;

  for (const DKInstalledFont* installed : findAlike(look, text, doc)) {
    DKFont* loaded = dkLoadFontFileFont(doc, *installed, font->vertical());
    if (loaded && dkFontAddCharacters(loaded, text).empty()) return loaded;
  }
  // Some documents want no others than their own.
  for (const bool alike : {true, false}) {
    DKFont* other = findInDocument(doc, [&](const DKFontListEntry& entry) {
      DKFont* each = dkDocGetFont(doc, DKObj(entry.dict));
      return each->vertical() == font->vertical() && (!alike || dkFontGetStyleCode(each) == look.style) &&
             dkFontFindMissing(each, text).empty();
    });
    if (other && dkFontAddCharacters(other, text).empty()) return other;
  }
  return nullptr;
}

namespace {
struct Substitutes {
  std::map<std::tuple<const DKFont*, char32_t, std::string>, DKFont*> found;  ///< with the one that users chose
};
}  // namespace

DKFont* dkFontFindSubstitute(DKDoc* doc, DKFont* font, char32_t character) {
  const auto [place, fresh] =
      dkDocCache<Substitutes>(doc).found.try_emplace({font, character, dkReplaceDictLookup(doc, font->wish().name)});
  if (!fresh) return place->second;
  istr text;
  istrAppend(text, character);
  return place->second = dkFontFindSubstituteForText(doc, font, text);
}

// It also draws what a document has already, such as fields that name a font nobody knows.
DKFont* dkDocGetDefaultFont(DKDoc* doc) {
  const DKSettingsScope settings;
  dkSettings().noSystemFonts = false;
  for (const char* name : {"Helvetica", "Arial"}) {
    if (DKFont* font = dkDocGetFontByName(doc, name)) return font;
  }
  const auto& fonts = installedFonts();
  const auto found = std::find_if(fonts.begin(), fonts.end(), [](const DKInstalledFont& font) {
    return font.code == DKFontStyle::Regular && !font.symbol && dkInstalledFontHasText(font, u"Aa");
  });
  return found == fonts.end() ? nullptr : dkLoadFontFileFont(doc, *found);
}
