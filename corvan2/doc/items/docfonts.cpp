#include "corvan2/doc/items/docfonts.h"

#include <algorithm>
#include <cmath>

#include "dkd/edit/dkselformat.h"
#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontfind.h"
#include "dkd/font/dkfontlooks.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/font/dkinstalledfonts.h"

namespace {

// Families that nearly every office program has, by the beginning of their keys; longer ones first.
struct Known {
  // In kWellKnown the beginning of a family key, in kStandIns a whole family name that has to
  // match exactly.
  std::string_view key;
  const char* family;
  bool sameWidths = false;  ///< programs without it have one that is as wide
};
constexpr Known kWellKnown[] = {{"arialnarrow", "Arial Narrow"},
                                {"arialblack", "Arial Black"},
                                {"arial", "Arial", true},
                                {"helveticanarrow", "Arial Narrow"},
                                {"helvetica", "Arial", true},
                                {"timesnewroman", "Times New Roman", true},
                                {"times", "Times New Roman", true},
                                {"couriernew", "Courier New", true},
                                {"courier", "Courier New", true},
                                {"calibri", "Calibri", true},
                                {"cambria", "Cambria", true},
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
                                {"palatinolinotype", "Palatino Linotype", true},
                                {"comicsans", "Comic Sans MS"},
                                {"lucidaconsole", "Lucida Console"},
                                {"impact", "Impact"}};

// The families that the engine takes as stand-ins, as office programs know their like.
constexpr Known kStandIns[] = {{"Liberation Sans Narrow", "Arial Narrow"},
                               {"Nimbus Sans Narrow", "Arial Narrow"},
                               {"Liberation Sans", "Arial", true},
                               {"Nimbus Sans", "Arial", true},
                               {"Latin Modern Sans", "Arial", true},
                               {"Liberation Serif", "Times New Roman", true},
                               {"Nimbus Roman", "Times New Roman", true},
                               {"Latin Modern Roman", "Times New Roman", true},
                               {"Liberation Mono", "Courier New", true},
                               {"Nimbus Mono PS", "Courier New", true},
                               {"Latin Modern Mono", "Courier New", true},
                               {"Carlito", "Calibri", true},
                               {"Caladea", "Cambria", true},
                               {"P052", "Palatino Linotype", true},
                               {"C059", "Century Schoolbook", true},
                               {"URW Gothic", "Century Gothic"},
                               {"URW Bookman", "Bookman Old Style", true},
                               {"Z003", "Monotype Corsiva"}};

// Some programs flag each of their fonts.
bool isFixed(const DKFont* font) {
  return font->kind() == DKFont::Kind::Composite ? font->HasOneWidth() : dkFontIsFixedPitch(font);
}

// To the nearest multiple of `unit`, which must not be 0: 11.96 by 0.1 is 119.6 steps, so 120, and
// gives 12.
double rounded(double value, double unit) {
  return std::round(value / unit) * unit;
}

}  // namespace

std::string vnkFontGetFamily(const DKFont* font, bool sameWidths, bool variable) {
  const DKFontWish& wish = font->wish();
  const std::string key = dkFontFamilyKey(wish.name);
  const auto serves = [sameWidths](const Known& known) { return known.sameWidths || !sameWidths; };
  // Only the first match counts, hence the order of the table: were "arial" above "arialnarrow",
  // narrow fonts would come out as Arial. With `sameWidths` a narrow one fails the next test and
  // isn't tried as Arial either.
  const auto* const known =
      std::ranges::find_if(kWellKnown, [&key](const Known& each) { return key.starts_with(each.key); });
  if (known != std::end(kWellKnown) && serves(*known)) return known->family;
  const auto like = [&serves](const std::string& family) {
    const auto* const other = std::ranges::find(kStandIns, std::string_view(family), &Known::key);
    return other != std::end(kStandIns) && serves(*other) ? other->family : nullptr;
  };
  if (const auto& installed = dkInstalledFontsByFamily(key); !key.empty() && !installed.empty())
    if (variable ||
        std::ranges::none_of(installed, [](const auto* each) { return dkInstalledFontIsVariable(*each); })) {
      const std::string& family = installed.front()->family;  // whoever gets the copy may not have it
      // Installed Liberation Sans comes out as Arial. Liberation Sans Narrow keeps its own name
      // with `sameWidths`, for Arial Narrow isn't marked as equally wide.
      const char* const other = like(family);
      return other ? other : family;
    }
  for (const std::string& family : dkFontStandInFamilies(wish.name))
    if (const char* const other = like(family)) return other;
  if (isFixed(font)) return "Courier New";
  // Fonts that only draw their letters, as dots that can't be measured, were set for paper, mostly long ago.
  const bool dots = font->kind() == DKFont::Kind::Type3 && !dkFontGetLooks(font).known();
  return dots || dkFontHasSerifs(font) ? "Times New Roman" : "Arial";
}

CharStyle VNKDocFonts::GetStyle(const DKTLFormat& format) {
  constexpr double kSizes = 0.1;  // points: smaller steps come from scaling, and nobody wants them
  const DKFont* font = format.font.value_or(nullptr);
  // Letters without a font share the entry of nullptr, which is never filled: its font and family
  // stay empty.
  const auto [known, fresh] = fonts_.try_emplace(font);
  if (fresh && font) {
    known->second.font = font->wish().name;
    known->second.family = vnkFontGetFamily(font, sameWidths_, variable_);
    // The family counts too, so that letters written in Courier New are fixed whatever their own
    // font says.
    known->second.fixed = isFixed(font) || known->second.family == "Courier New";
    known->second.serif = dkFontHasSerifs(font);
  }
  // A copy: size, colour and the like belong to this format and must not get into the kept entry.
  CharStyle style = known->second;
  // Sizes of 10.02 and 9.98 both become 10, so looks that differ in nothing else are equal for
  // vnkContentAddStyle.
  style.size = rounded(format.size.value_or(0), kSizes);
  style.bold = format.bold.value_or(false);
  style.italic = format.italic.value_or(false);
  style.underline = format.underline && format.underline->on;
  style.strike = format.strike && format.strike->on;
  style.script = format.script.value_or(0);
  // Patterns have no single colour; for them, and without a fill, the default of CharStyle stays.
  if (format.fill && format.fill->on && !format.fill->colour.isPattern()) style.colour = format.fill->colour.rgb();
  return style;
}

int vnkContentAddStyle(VNKContent& content, const CharStyle& style) {
  const auto same = std::ranges::find(content.styles, style);
  if (same == content.styles.end()) content.styles.push_back(style);
  // Searched again, as push_back may have moved the styles and left `same` dangling. New looks go
  // to the end, so numbers given out before stay right.
  return static_cast<int>(std::distance(content.styles.begin(), std::ranges::find(content.styles, style)));
}
