/*
 * Asks fontconfig for the system's fonts and answers questions about names, families and
 * characters from the result. The list is made at the first request: each pattern becomes a
 * record, unusable ones are dropped, variable fonts are tidied and the rest is sorted. Two indexes
 * then point into the list, which doesn't change afterwards, so pointers to its fonts stay good.
 * The name map has to be loaded before, since names are replaced while the records are made.
 */
#include "dkd/font/dkinstalledfonts.h"

#include <fontconfig/fontconfig.h>

#include <algorithm>
#include <set>
#include <sstream>
#include <unordered_map>

#include "global/vnkfile.h"
#include "global/vnkutils.h"

namespace {

// Applied in the order of the file, so a later pair also sees what an earlier one has put in.
std::vector<std::pair<std::string, std::string>> nameMap;

std::string mapped(std::string name) {
  for (const auto& [from, to] : nameMap) {
    // Going on behind the new text keeps a pair such as "A" to "AA" from running forever. `from`
    // must not be empty, which the loader sees to.
    for (std::size_t at = 0; (at = name.find(from, at)) != std::string::npos; at += to.size())
      name.replace(at, from.size(), to);
  }
  return name;
}

// `number` picks one of several values. The text belongs to the pattern, so it is copied; a
// missing one gives an empty string.
std::string textOf(FcPattern* pattern, const char* key, int number = 0) {
  FcChar8* text = nullptr;
  return FcPatternGetString(pattern, key, number, &text) == FcResultMatch ? reinterpret_cast<const char*>(text) : "";
}

int numberOf(FcPattern* pattern, const char* key, int otherwise) {
  int number = otherwise;
  return FcPatternGetInteger(pattern, key, 0, &number) == FcResultMatch ? number : otherwise;
}

bool flagOf(FcPattern* pattern, const char* key) {
  FcBool flag = FcFalse;
  return FcPatternGetBool(pattern, key, 0, &flag) == FcResultMatch && flag;
}

DKInstalledFont fontOf(FcPattern* pattern) {
  DKInstalledFont font;
  font.name = mapped(textOf(pattern, FC_POSTSCRIPT_NAME));
  font.family = mapped(textOf(pattern, FC_FAMILY));
  font.style = textOf(pattern, FC_STYLE);
  font.path = textOf(pattern, FC_FILE);
  font.index = numberOf(pattern, FC_INDEX, 0);
  const int weight = numberOf(pattern, FC_WEIGHT, FC_WEIGHT_REGULAR);
  const bool bold = weight >= FC_WEIGHT_DEMIBOLD;
  // Any slant counts, oblique as well as italic.
  font.code = dkFontStyleMake(bold, numberOf(pattern, FC_SLANT, FC_SLANT_ROMAN) != FC_SLANT_ROMAN);
  // Measured from the usual weight of its own style: a condensed demibold is 180 against 200 and
  // 75 against 100, so 20 + 25 = 45.
  font.oddness = std::abs(weight - (bold ? FC_WEIGHT_BOLD : FC_WEIGHT_REGULAR)) +
                 std::abs(numberOf(pattern, FC_WIDTH, FC_WIDTH_NORMAL) - FC_WIDTH_NORMAL);
  font.fixed = numberOf(pattern, FC_SPACING, FC_PROPORTIONAL) >= FC_MONO;
  font.symbol = flagOf(pattern, FC_SYMBOL);
  font.serif = dkFontNameLooksSerif(font.family);
  font.narrow = dkFontNameLooksNarrow(font.name);
  font.nameKey = dkFontNameKey(font.name);
  font.familyKey = dkFontFamilyKey(font.family);
  // Ends at the first number without a family name. The keys come from mapped names, as the main
  // one does.
  for (int i = 0; !textOf(pattern, FC_FAMILY, i).empty(); ++i)
    font.familyKeys.push_back(dkFontFamilyKey(mapped(textOf(pattern, FC_FAMILY, i))));
  FcCharSet* characters = nullptr;
  if (FcPatternGetCharSet(pattern, FC_CHARSET, 0, &characters) != FcResultMatch) return font;
  font.characterCount = FcCharSetCount(characters);
  // The set belongs to the pattern, which goes away with the list of results. The copy holds a
  // reference of its own, which the last record to let go gives back.
  font.characters = std::shared_ptr<const void>(FcCharSetCopy(characters), [](const void* set) {
    FcCharSetDestroy(static_cast<FcCharSet*>(const_cast<void*>(set)));
  });
  return font;
}

// Hidden fonts begin with a dot.
bool isUsable(FcPattern* pattern, const DKInstalledFont& font) {
  // FC_VARIABLE marks the entry for a file's whole range of weights; its named instances come as
  // entries of their own and pass.
  const std::string format = textOf(pattern, FC_FONTFORMAT);
  return (format == "TrueType" || format == "CFF") && !flagOf(pattern, FC_VARIABLE) && !font.name.empty() &&
         font.name[0] != '.' && !font.path.empty();
}

// ---- Variable fonts: one file has all weights, and names some of them

// Their names in the file can be those of numbers, or the same for all.
void nameInstance(DKInstalledFont& font) {
  // "Noto Sans" with "SemiBold" becomes "NotoSans-SemiBold". What was derived from the old name
  // has to be made anew, or look-ups would miss it.
  font.name = font.family + '-' + font.style;
  std::erase(font.name, ' ');
  font.narrow = dkFontNameLooksNarrow(font.name);
  font.nameKey = dkFontNameKey(font.name);
}

// The file's own default often has the name of another weight, which then is meant. Outlines of the CFF kind can't be
// cut out of a file for all weights.
void tidyVariable(std::vector<DKInstalledFont>& fonts, const std::set<std::string>& cff) {
  // All instances are gathered before anything is erased, since a file's default may stand before
  // them in the list.
  std::set<std::tuple<std::string, std::string, std::string>> named;
  for (DKInstalledFont& font : fonts) {
    if (!dkInstalledFontIsVariable(font)) continue;
    nameInstance(font);
    named.emplace(font.path, font.family, font.style);
  }
  std::erase_if(fonts, [&](const DKInstalledFont& font) {
    // Everything from such a file goes, its default included.
    return cff.contains(font.path) ||
           (!dkInstalledFontIsVariable(font) && named.contains({font.path, font.family, font.style}));
  });
}

}  // namespace

bool dkInstalledFontIsVariable(const DKInstalledFont& font) {
  // The instance's number, counted from 1, stands above the low 16 bits: 0x20000 is the second
  // instance of face 0.
  return font.index > 0xFFFF;  // see FreeType
}

int dkLoadFontNameMap(const std::string& path) {
  std::string text;
  // When reading fails, the former map stays in use.
  if (const int error = vnkReadFile(path, text)) return error;
  nameMap.clear();
  std::istringstream lines(text);
  for (std::string line; std::getline(lines, line);) {
    std::istringstream fields(line);
    std::string from, to;
    std::getline(fields, from, '\t');
    std::getline(fields, to, '\t');
    // Takes away the end of a Windows line too. If nothing but blanks is there, npos + 1 is 0 and
    // the whole text goes, so the line is skipped.
    to.erase(to.find_last_not_of(" \r") + 1);
    if (!from.empty() && !to.empty()) nameMap.emplace_back(from, to);
  }
  return 0;
}

const std::vector<DKInstalledFont>& dkGetInstalledFontList() {
  static const std::vector<DKInstalledFont> fonts = [] {
    std::vector<DKInstalledFont> list;
    FcPattern* all = FcPatternCreate();
    // Patterns carry only the properties named here. One that is read elsewhere but not listed
    // would look missing and get its default.
    FcObjectSet* keys =
        FcObjectSetBuild(FC_POSTSCRIPT_NAME, FC_FAMILY, FC_STYLE, FC_FILE, FC_INDEX, FC_WEIGHT, FC_WIDTH, FC_SLANT,
                         FC_SPACING, FC_SYMBOL, FC_CHARSET, FC_FONTFORMAT, FC_VARIABLE, nullptr);
    if (FcFontSet* found = FcFontList(nullptr, all, keys)) {
      std::set<std::string> variableCFF;
      for (int i = 0; i < found->nfont; ++i) {
        DKInstalledFont font = fontOf(found->fonts[i]);
        // Has to come before the next check, which drops this very entry and otherwise moves the
        // record away.
        if (flagOf(found->fonts[i], FC_VARIABLE) && textOf(found->fonts[i], FC_FONTFORMAT) == "CFF")
          variableCFF.insert(font.path);
        if (isUsable(found->fonts[i], font)) list.push_back(std::move(font));
      }
      FcFontSetDestroy(found);
      tidyVariable(list, variableCFF);
    }
    FcObjectSetDestroy(keys);
    FcPatternDestroy(all);
    // Within a family and style the least odd font comes first. Style, path and index settle what
    // is still equal, so the order doesn't depend on how fontconfig lists the files.
    std::sort(list.begin(), list.end(), [](const DKInstalledFont& a, const DKInstalledFont& b) {
      if (const int order = vnkStricmp(a.family, b.family)) return order < 0;
      return std::tie(a.code, a.oddness, a.style, a.path, a.index) <
             std::tie(b.code, b.oddness, b.style, b.path, b.index);
    });
    return list;
  }();
  return fonts;
}

namespace {

struct Index {
  std::unordered_map<std::string, std::vector<const DKInstalledFont*>> byName, byFamily;
};

const Index& fontIndex() {
  static const Index index = [] {
    Index made;
    for (const DKInstalledFont& font : dkGetInstalledFontList()) {
      made.byName[font.nameKey].push_back(&font);
      // Two names of a family can have the same key; the set keeps the font from being entered
      // twice under it.
      for (const std::string& key : std::set<std::string>(font.familyKeys.begin(), font.familyKeys.end()))
        made.byFamily[key].push_back(&font);
    }
    return made;
  }();
  return index;
}

const std::vector<const DKInstalledFont*>& fontsOf(const decltype(Index::byName)& fonts, const std::string& key) {
  // Lives on after the call, so that a reference can be returned for unknown keys too.
  static const std::vector<const DKInstalledFont*> kNone;
  const auto found = fonts.find(key);
  return found == fonts.end() ? kNone : found->second;
}

}  // namespace

const std::vector<const DKInstalledFont*>& dkInstalledFontsByName(const std::string& nameKey) {
  return fontsOf(fontIndex().byName, nameKey);
}

const std::vector<const DKInstalledFont*>& dkInstalledFontsByFamily(const std::string& familyKey) {
  return fontsOf(fontIndex().byFamily, familyKey);
}

bool dkInstalledFontHasText(const DKInstalledFont& font, istrview text) {
  const auto* characters = static_cast<const FcCharSet*>(font.characters.get());
  // An empty text passes even for a font without a character set; any other text fails there.
  for (std::size_t at = 0; at < text.size();) {
    if (!characters || !FcCharSetHasChar(characters, istrNext(text, at))) return false;
  }
  return true;
}

std::vector<char32_t> dkInstalledFontGetCharacters(const DKInstalledFont& font) {
  std::vector<char32_t> list;
  const auto* characters = static_cast<const FcCharSet*>(font.characters.get());
  if (!characters) return list;
  list.reserve(font.characterCount);
  // Each page covers 256 characters, one bit for each, in words of 32.
  constexpr int kPageSize = 32 * FC_CHARSET_MAP_SIZE;
  FcChar32 map[FC_CHARSET_MAP_SIZE], next = 0;
  for (FcChar32 page = FcCharSetFirstPage(characters, map, &next); page != FC_CHARSET_DONE;
       page = FcCharSetNextPage(characters, map, &next)) {
    for (int i = 0; i < kPageSize; ++i) {
      // For i = 65 this is bit 1 of word 2, so on page 0 it stands for U+0041.
      if (map[i / 32] >> i % 32 & 1) list.push_back(page + static_cast<FcChar32>(i));
    }
  }
  return list;
}
