/*
 * Chooses an installed font to stand in for one that lacks the letters of a language. A fixed
 * table joins each language to Noto families; the installed fonts are first narrowed to those
 * families, or to the Noto fonts that no row names. The names of the missing font and of every
 * candidate are then turned into bits for their looks, and the bits are compared. Nothing is kept
 * between calls, and the result points into the caller's list, so it lives no longer than that.
 */
#include "talvek3/translate/notofonts.h"

#include <algorithm>
#include <bit>
#include <string>
#include <vector>

#include "dkd/font/dkinstalledfonts.h"
#include "global/vnkutils.h"

namespace {

// The words have to be in lower case, because they are looked for in a name that has been made
// lower case.
struct Keyword {
  const char* word;
  unsigned bit;
};
// Has a name of its own because a candidate that differs in this bit is refused, whatever else it
// has in common.
constexpr unsigned kMono = 1;
// Words with the same bit count as the same look, such as "condensed" and "narrow". Parts of words
// count too: "SemiBold" gives 1048576 + 512, and "Noto Sans" gives 0.
constexpr Keyword kKeywords[] = {{"mono", kMono},  {"serif", 2},      {"condensed", 16}, {"narrow", 16},
                                 {"italic", 64},   {"obliq", 64},     {"wide", 256},     {"extended", 256},
                                 {"bold", 512},    {"thin", 1024},    {"light", 2048},   {"medium", 4096},
                                 {"black", 16384}, {"extra", 524288}, {"semi", 1048576}};

struct Row {
  const char *code, *name, *family;
};
// A language may have several rows. Their order is the order of the candidates, so of two fonts
// that fit equally well the one from the earlier row is taken.
constexpr Row kRows[] = {{"am", "Amharic", "Noto Serif Ethiopic"},
                         {"am", "Amharic", "Noto Sans Ethiopic"},
                         {"ar", "Arabic", "Noto Sans Arabic"},
                         {"as", "Assamese", "Noto Sans Bengali"},
                         {"bn", "Bengali", "Noto Serif Bengali"},
                         {"bn", "Bengali", "Noto Sans Bengali"},
                         {"yue", "Cantonese (Traditional)", "Noto Sans Mono CJK TC"},
                         {"yue", "Cantonese (Traditional)", "Noto Serif CJK TC"},
                         {"yue", "Cantonese (Traditional)", "Noto Sans CJK TC"},
                         {"zh-Hant", "Chinese (Traditional)", "Noto Sans Mono CJK TC"},
                         {"zh-Hant", "Chinese (Traditional)", "Noto Serif CJK TC"},
                         {"zh-Hant", "Chinese (Traditional)", "Noto Sans CJK TC"},
                         {"zh-Hans", "Chinese (Simplified)", "Noto Serif CJK SC"},
                         {"zh-Hans", "Chinese (Simplified)", "Noto Sans CJK SC"},
                         {"gu", "Gujarati", "Noto Serif Gujarati"},
                         {"gu", "Gujarati", "Noto Sans Gujarati"},
                         {"he", "Hebrew", "Noto Serif Hebrew"},
                         {"he", "Hebrew", "Noto Sans Hebrew"},
                         {"hi", "Hindi", "Noto Serif Devanagari"},
                         {"hi", "Hindi", "Noto Sans Devanagari"},
                         {"iu", "Inuktituk", "Noto Sans Canadian Aboriginal"},
                         {"ja", "Japanese", "Noto Sans Mono CJK JP"},
                         {"ja", "Japanese", "Noto Serif CJK JP"},
                         {"ja", "Japanese", "Noto Sans CJK JP"},
                         {"kn", "Kannada", "Noto Sans Kannada"},
                         {"ko", "Korean", "Noto Sans Mono CJK KR"},
                         {"ko", "Korean", "Noto Serif CJK KR"},
                         {"ko", "Korean", "Noto Sans CJK KR"},
                         {"lo", "Lao", "Noto Sans Lao"},
                         {"lo", "Lao", "Noto Serif Lao"},
                         {"ml", "Malayalam", "Noto Serif Malayalam"},
                         {"ml", "Malayalam", "Noto Sans Malayalam"},
                         {"om", "Oromo", "Noto Serif Ethiopic"},
                         {"om", "Oromo", "Noto Sans Ethiopic"},
                         {"fa", "Persian", "Noto Sans Arabic"},
                         {"pa", "Punjabi", "Noto Sans Gurmukhi"},
                         {"prs", "Dari", "Noto Sans Arabic"},
                         {"ps", "Pashto", "Noto Sans Arabic"},
                         {"ta", "Tamil", "Noto Serif Tamil"},
                         {"ta", "Tamil", "Noto Sans Tamil"},
                         {"te", "Telugu", "Noto Serif Telugu"},
                         {"te", "Telugu", "Noto Sans Telugu"},
                         {"th", "Thai", "Noto Serif Thai"},
                         {"th", "Thai", "Noto Sans Thai"},
                         {"ti", "Tigrinya", "Noto Serif Ethiopic"},
                         {"ti", "Tigrinya", "Noto Sans Ethiopic"},
                         {"ur", "Urdu", "Noto Sans Arabic"}};

using Fonts = std::vector<const DKInstalledFont*>;

bool contains(const std::string& text, std::string_view part) {
  return vnkStrLower(text).find(vnkStrLower(part)) != std::string::npos;
}

// Codes and names are compared whole but without regard to case: "ZH-hant" is found, "zh" alone is
// not.
bool isOf(const Row& row, std::string_view language) {
  const std::string wanted = vnkStrLower(language);
  return vnkStrLower(row.code) == wanted || vnkStrLower(row.name) == wanted;
}

// Gives pointers into the span, ordered by row first and then by installed font.
Fonts fontsFor(std::span<const DKInstalledFont> fonts, std::string_view language) {
  Fonts found;
  for (const Row& row : kRows) {
    if (!isOf(row, language)) continue;
    for (const DKInstalledFont& font : fonts)
      if (contains(font.family, row.family)) found.push_back(&font);
  }
  // Reached with nothing found in two cases: the language has no row, or none of its families is
  // installed.
  if (!found.empty()) return found;
  for (const DKInstalledFont& font : fonts) {
    const auto isHis = [&font](const Row& row) { return contains(font.family, row.family); };
    // Fonts of a family in the table are left out here, as they are meant for one script.
    if (contains(font.name, "Noto") && std::ranges::none_of(kRows, isHis)) found.push_back(&font);
  }
  return found;
}

}  // namespace

unsigned dkFontClassOfName(std::string_view name) {
  const std::string small = vnkStrLower(name);
  unsigned bits = 0;
  for (const Keyword& each : kKeywords)
    if (small.find(each.word) != std::string::npos) bits |= each.bit;
  return bits;
}

// Asks the table alone; whether such a font is installed plays no part.
bool dkLanguageHasFonts(std::string_view language) {
  return std::ranges::any_of(kRows, [language](const Row& row) { return isOf(row, language); });
}

// One that looks just so, else that which has most in common and says least besides.
const DKInstalledFont* dkFontClassifyChoose(std::span<const DKInstalledFont> fonts, std::string_view missing,
                                            std::string_view language) {
  const unsigned wanted = dkFontClassOfName(missing);
  const DKInstalledFont* best = nullptr;
  int bestCommon = 0, bestOwn = 0;
  for (const DKInstalledFont* font : fontsFor(fonts, language)) {
    const unsigned bits = dkFontClassOfName(font->name);
    // The first candidate with exactly the same looks ends the search, even if an earlier one was
    // already noted as best.
    if (bits == wanted) return font;
    if ((bits ^ wanted) & kMono) continue;
    const int common = std::popcount(bits & wanted), own = std::popcount(bits);
    // For a missing serif bold italic font (2 + 512 + 64), a bold candidate has 1 in common, and a
    // bold italic condensed one has 2 in common and 3 of its own, so it wins. A plain bold italic
    // one then replaces it with 2 and 2. Equal counts keep the earlier font.
    if (best && (common < bestCommon || (common == bestCommon && own >= bestOwn))) continue;
    best = font;
    bestCommon = common;
    bestOwn = own;
  }
  // Still null when there were no candidates or all of them differed in kMono.
  return best;
}
