/*
 * Reads the settings file into options for reading pages, and into rules for fonts. Tables pair
 * each name in the file with a member of the options, so a further setting needs only a further
 * row. What the file doesn't name keeps its value, and a file that is missing or can't be read
 * changes nothing, turns no feature on and gives no rules. Each function reads the file anew and
 * holds a VNKErrorGuard meanwhile.
 */
#include "talvek3/writers/exportconfig.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <span>

#include "corvan2/doc/items/fontrules.h"
#include "corvan2/page/tables/tables.h"
#include "global/prefs.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkutils.h"
#include "talvek3/macros/srep.h"

namespace {

using O = VNKReadOptions;
using L = VNKReadLimits;

// A pointer to a member lets one loop set any option. "De-hyphenation =false" is off, which
// differs from `opposite`, so keepHyphens becomes true.
struct Feature {
  const char* name;
  bool O::*option;
  bool opposite = false;  ///< the option is off where the feature is on
};
// Pages are read without the others: these belong to steps that nobody needs any more. The last ones win.
constexpr Feature kFeatures[] = {
    {"De-hyphenation", &O::keepHyphens, true},
    {"Para Gaps", &O::spaces},
    {"Captions", &O::captions},
    {"Article Sorting", &O::articles},
    {"XY Sorting", &O::byHeight},
    {"Column Sorting", &O::byColumns},
    {"No Sorting", &O::byDrawing},
    {"Illustrations", &O::drawings},
    {"Render Text", &O::textInPictures, true},
    {"Remove Rendered Text", &O::textInPictures, true},
    {"SpanGalleys", &O::acrossFrames},
    {"Galley Gaps", &O::frameSpaces},
    {"Line Breaks", &O::keepLines},
    {"Drop Caps", &O::initials},
    {"Speechmark Recognition", &O::dialogue},
    {"Crop white", &O::darkLetters},
    {"Collapse Spaces", &O::singleBlanks},
    {"Hebrew", &O::fromRight},
    {"Ignore Text", &O::textInPictures, true},
};
// Apart from the others because it is looked up in a section of its own, "DOCUMENT XFEATURES".
constexpr Feature kMoreFeatures[] = {{"List Breaks", &O::lists}};

// `read` turns the number of the file into the unit of the option: "MinFontSize =60" becomes 6
// points. Rows that divide by the value guard against 0: "FontSizeGapRatio" makes 0.5 of 20 but 0
// of 0, and "TableSpacingFactor" counts as at least 1.
struct Limit {
  const char* name;
  double L::*limit;
  double (*read)(double value);  ///< from the unit of the file
};
constexpr double as(double value) {
  return value;
}
constexpr double asTenths(double value) {
  return value / 10;
}
constexpr double asPercent(double value) {
  return value / 100;
}
// Texts have any length, so that "MinBuffSize" means nothing.
constexpr Limit kLimits[] = {
    {"MaxWordsInHeading", &L::headingWords, as},
    {"BigGapRatio", &L::tab, as},
    {"BreakOutLines", &L::breakOutLines, as},
    {"BreakOutLen", &L::breakOutWords, as},
    {"FontSizeDiff", &L::centredSizes, as},
    {"AngleDiffLimit", &L::angle, asTenths},
    {"SuperScriptSizeRatio", &L::scriptSize, asPercent},
    {"ParaFontDiff", &L::fontBegins, as},
    {"TableSpacingFactor", &L::cellBlank, [](double value) { return kCellBlank / std::max(value, 1.0); }},
    {"MinFontSize", &L::size, asTenths},
    {"MinAnalAccuracy", &L::confidence, as},
    {"FontSizeGapRatio", &L::blank, [](double value) { return value > 0 ? 10 / value : 0; }},
    {"PageComplexity", &L::objects, as},
    {"GalleyTolerance", &L::frame, asPercent},
};

// On is "true", as vnkStricmp compares it, or a number above 0: "2" is on, while "yes", "-1" and
// an empty value are off.
bool isOn(const std::string& value) {
  // For a value that is empty or all blanks the search gives npos; the limit keeps substr and the
  // pointer within the string.
  const std::size_t start = std::min(value.find_first_not_of(" \t"), value.size());
  return !vnkStricmp(value.substr(start), "true") || std::atoi(value.c_str() + start) > 0;
}

}  // namespace

void exportReadConfig(const std::string& path, VNKReadOptions& options) {
  const VNKErrorGuard guard;
  Prefs file;
  if (path.empty() || !vnkFileExists(path) || prefsReadFile(file, path)) return;
  const auto readFeatures = [&](const char* section, std::span<const Feature> features) {
    for (const Feature& each : features)
      if (prefsGetValue(file, section, each.name))
        options.*each.option = isOn(prefsGetStr(file, section, each.name)) != each.opposite;
  };
  readFeatures("DOCUMENT FEATURES", kFeatures);
  readFeatures("DOCUMENT XFEATURES", kMoreFeatures);
  // atoi takes the whole number at the beginning, so "12.5" counts as 12 and a word as 0.
  for (const Limit& each : kLimits)
    if (prefsGetValue(file, "LIMITS", each.name))
      options.limits.*each.limit = each.read(std::atoi(prefsGetStr(file, "LIMITS", each.name).c_str()));
}

// The name is looked up as it stands and needs no row in the tables. The file has to be read
// before the value is asked for, so the order of the conditions matters.
bool exportHasFeature(const std::string& path, const char* name) {
  const VNKErrorGuard guard;
  Prefs file;
  return !path.empty() && vnkFileExists(path) && !prefsReadFile(file, path) &&
         isOn(prefsGetStr(file, "DOCUMENT FEATURES", name));
}

std::shared_ptr<const VNKFontRules> exportReadFontRules(const std::string& path) {
  const VNKErrorGuard guard;
  Prefs file;
  if (path.empty() || !vnkFileExists(path) || prefsReadFile(file, path)) return nullptr;
  auto rules = std::make_shared<VNKFontRules>(vnkReadFontRules(file));
  if (rules->rules.empty()) return nullptr;
  // Captures nothing from here, so the rules can be used long after `file` is gone. Macros are
  // made anew for each glyph, since they hold its values.
  rules->write = [](const std::string& format, const VNKGlyph& glyph) {
    Srep macros;
    std::string out;
    // The inner function keeps a copy of `value`, because the parameter is gone when the macro
    // runs. Digits have no leading zeros: 0xE9 gives "e9". The 0 after the comma reports success.
    const auto hexadecimal = [](std::uint32_t value) {
      return [value](const Srep::Arguments&, std::string& text) {
        char digits[16];
        std::snprintf(digits, sizeof digits, "%x", value);
        return text += digits, 0;
      };
    };
    macros.Push("GLYPHNAME", [&glyph](const Srep::Arguments&, std::string& text) { return text += glyph.name, 0; });
    macros.Push("UCHARVAL", hexadecimal(glyph.character));
    macros.Push("CHARVAL", hexadecimal(glyph.code));
    // A format that can't be expanded gives an empty text instead of half of one.
    return macros.Expand(format, out) ? istr() : utf8toistr(out);
  };
  return rules;
}
