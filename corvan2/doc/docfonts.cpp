#include "corvan2/doc/docfonts.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "dkd/edit/dkselformat.h"
#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontfind.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/font/dkinstalledfonts.h"

namespace {

// Families that nearly every office program has, by the beginning of their keys; longer ones first.
struct Known {
  // In `kWellKnown` the beginning of a family key is enough, while `kStandIns` needs the whole
  // name as the engine gives it.
  std::string_view key;
  const char* family;
};
// The first match wins, so a shorter key in front would hide a longer one: with "arial" first,
// "arialnarrow" would come out as Arial.
constexpr Known kWellKnown[] = {{"arialnarrow", "Arial Narrow"},
                                {"arialblack", "Arial Black"},
                                {"arial", "Arial"},
                                {"helveticanarrow", "Arial Narrow"},
                                {"helvetica", "Arial"},
                                {"timesnewroman", "Times New Roman"},
                                {"times", "Times New Roman"},
                                {"couriernew", "Courier New"},
                                {"courier", "Courier New"},
                                {"calibri", "Calibri"},
                                {"cambria", "Cambria"},
                                {"candara", "Candara"},
                                {"consolas", "Consolas"},
                                {"constantia", "Constantia"},
                                {"corbel", "Corbel"},
                                {"georgia", "Georgia"},
                                {"garamond", "Garamond"},
                                {"verdana", "Verdana"},
                                {"tahoma", "Tahoma"},
                                {"trebuchet", "Trebuchet MS"},
                                {"segoeui", "Segoe UI"},
                                {"centurygothic", "Century Gothic"},
                                {"bookantiqua", "Book Antiqua"},
                                {"palatinolinotype", "Palatino Linotype"},
                                {"comicsans", "Comic Sans MS"},
                                {"lucidaconsole", "Lucida Console"},
                                {"impact", "Impact"}};

// The families that the engine takes as stand-ins, as office programs know their like.
constexpr Known kStandIns[] = {{"Liberation Sans Narrow", "Arial Narrow"},
                               {"Nimbus Sans Narrow", "Arial Narrow"},
                               {"Liberation Sans", "Arial"},
                               {"Nimbus Sans", "Arial"},
                               {"Latin Modern Sans", "Arial"},
                               {"Liberation Serif", "Times New Roman"},
                               {"Nimbus Roman", "Times New Roman"},
                               {"Latin Modern Roman", "Times New Roman"},
                               {"Liberation Mono", "Courier New"},
                               {"Nimbus Mono PS", "Courier New"},
                               {"Latin Modern Mono", "Courier New"},
                               {"Carlito", "Calibri"},
                               {"Caladea", "Cambria"},
                               {"P052", "Palatino Linotype"},
                               {"C059", "Century Schoolbook"},
                               {"URW Gothic", "Century Gothic"},
                               {"URW Bookman", "Bookman Old Style"},
                               {"Z003", "Monotype Corsiva"}};

// With a unit of 0.1, 11.96 and 12.04 both become 12, so they can share a style.
double rounded(double value, double unit) {
  return std::round(value / unit) * unit;
}

}  // namespace

std::string vnkFontGetFamily(const DKFont* font) {
  const DKFontWish& wish = font->wish();
  const std::string key = dkFontFamilyKey(wish.name);
  for (const Known& known : kWellKnown)
    if (key.starts_with(known.key)) return known.family;
  if (const auto& installed = dkInstalledFontsByFamily(key); !key.empty() && !installed.empty())
    return installed.front()->family;
  for (const std::string& family : dkFontStandInFamilies(wish.name)) {
    const auto known = std::ranges::find(kStandIns, std::string_view(family), &Known::key);
    if (known != std::end(kStandIns)) return known->family;
  }
  // Nothing was found by name, so only the kind counts. Fixed pitch is asked before serifs, since
  // a typewriter face with serifs would otherwise become Times New Roman.
  if (wish.fixed || dkFontIsFixedPitch(font)) return "Courier New";
  return wish.serif || dkFontNameLooksSerif(wish.name) ? "Times New Roman" : "Arial";
}

CharStyle VNKDocFonts::GetStyle(const DKTLFormat& format) {
  constexpr double kSizes = 0.1;  // points: smaller steps come from scaling, and nobody wants them
  const DKFont* font = format.font.value_or(nullptr);
  // The family is looked up once for each font. A missing font gets an entry too, which keeps the
  // defaults of the style.
  const auto [known, fresh] = fonts_.try_emplace(font);
  if (fresh && font) {
    known->second.font = font->wish().name;
    known->second.family = vnkFontGetFamily(font);
    // The family also tells, because `vnkFontGetFamily` may have found the fixed pitch in the font
    // itself where the wish doesn't say so.
    known->second.fixed = font->wish().fixed || known->second.family == "Courier New";
    known->second.serif = font->wish().serif || dkFontNameLooksSerif(font->wish().name);
  }
  // A copy, so that size, colour and the like of this text don't get into the entry kept for the
  // font.
  CharStyle style = known->second;
  style.size = rounded(format.size.value_or(0), kSizes);
  style.bold = format.bold.value_or(false);
  style.italic = format.italic.value_or(false);
  style.underline = format.underline && format.underline->on;
  style.strike = format.strike && format.strike->on;
  style.script = format.script.value_or(0);
  // A pattern has no single colour, so the style keeps the one it starts with.
  if (format.fill && format.fill->on && !format.fill->colour.isPattern()) style.colour = format.fill->colour.rgb();
  return style;
}

int vnkContentAddStyle(VNKContent& content, const CharStyle& style) {
  const auto same = std::ranges::find(content.styles, style);
  if (same == content.styles.end()) content.styles.push_back(style);
  // Searches again because `push_back` may have moved the list and made `same` invalid. The index
  // itself stays good as long as styles are only added at the end.
  return static_cast<int>(std::distance(content.styles.begin(), std::ranges::find(content.styles, style)));
}
