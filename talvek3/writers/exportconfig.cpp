#include "talvek3/writers/exportconfig.h"

#include <cstdio>
#include <cstdlib>

#include "corvan2/doc/fontrules.h"
#include "global/prefs.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkutils.h"
#include "talvek3/macros/srep.h"

namespace {

using O = VNKReadOptions;

struct Feature {
  const char* name;
  bool O::*option;
  bool opposite = false;  ///< the option is off where the feature is on
};
// Pages are read without the others: these belong to steps that nobody needs any more. The last ones win.
constexpr Feature kFeatures[] = {
    {"De-hyphenation", &O::keepHyphens, true},
    {"Captions", &O::captions},
    {"Article Sorting", &O::articles},
    {"XY Sorting", &O::byHeight},
    {"Illustrations", &O::drawings},
    {"Render Text", &O::textInPictures, true},
    {"Remove Rendered Text", &O::textInPictures, true},
    {"Line Breaks", &O::keepLines},
    {"Speechmark Recognition", &O::dialogue},
    {"Hebrew", &O::fromRight},
    {"Ignore Text", &O::textInPictures, true},
};

bool isOn(const std::string& value) {
  const std::size_t start = std::min(value.find_first_not_of(" \t"), value.size());
  return !vnkStricmp(value.substr(start), "true") || std::atoi(value.c_str() + start) > 0;
}

}  // namespace

void exportReadConfig(const std::string& path, VNKReadOptions& options) {
  const VNKErrorGuard guard;
  Prefs file;
  if (path.empty() || !vnkFileExists(path) || prefsReadFile(file, path)) return;
  for (const Feature& each : kFeatures)
    if (prefsGetValue(file, "DOCUMENT FEATURES", each.name))
      options.*each.option = isOn(prefsGetStr(file, "DOCUMENT FEATURES", each.name)) != each.opposite;
  constexpr double kTenths = 10;
  if (prefsGetValue(file, "LIMITS", "MinFontSize"))
    options.leastSize = std::atoi(prefsGetStr(file, "LIMITS", "MinFontSize").c_str()) / kTenths;
  if (prefsGetValue(file, "LIMITS", "MaxWordsInHeading"))
    options.mostHeadingWords = std::atoi(prefsGetStr(file, "LIMITS", "MaxWordsInHeading").c_str());
}

std::shared_ptr<const VNKFontRules> exportReadFontRules(const std::string& path) {
  const VNKErrorGuard guard;
  Prefs file;
  if (path.empty() || !vnkFileExists(path) || prefsReadFile(file, path)) return nullptr;
  auto rules = std::make_shared<VNKFontRules>(vnkReadFontRules(file));
  if (rules->rules.empty()) return nullptr;
  rules->write = [](const std::string& format, const VNKGlyph& glyph) {
    Srep macros;
    std::string out;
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
    return macros.Expand(format, out) ? istr() : utf8toistr(out);
  };
  return rules;
}
