/*
 * Turns the "FONT MAP:" sections of the settings into rules, in the order of `file.sections`, and
 * picks the one that fits a font's name. The reader leaves `write` empty, so it has to be set
 * before it is called.
 */
#include "corvan2/doc/items/fontrules.h"

#include <fnmatch.h>
#include <algorithm>

#include "global/prefs.h"
#include "global/vnkutils.h"

VNKFontRules vnkReadFontRules(const Prefs& file) {
  constexpr std::string_view kSection = "FONT MAP:";
  VNKFontRules found;
  for (const PrefsSection& section : file.sections) {
    const std::string& name = section.name();
    if (!name.starts_with(kSection)) continue;
    VNKFontRule rule;
    // Blanks behind the colon are skipped. With nothing but blanks there the search gives npos,
    // which `substr` would throw on; the size gives an empty pattern instead.
    rule.pattern = name.substr(std::min(name.find_first_not_of(' ', kSection.size()), name.size()));
    const auto number = [&](const char* key, int whenAbsent) { return prefsGetInt(file, name, key, whenAbsent); };
    rule.ignored = number("Ignore", 0) != 0;
    rule.keepsLines = number("Preserve Line Breaks", 0) != 0;
    rule.raised = number("Superscript", 0) != 0;
    rule.lowered = number("Subscript", 0) != 0;
    rule.symbol = number("Symbol", -1);
    rule.fixed = number("Monospace", -1);
    rule.serif = number("Serif", -1);
    rule.glyphNames = number("Glyph Names", 0) != 0;
    // Without the key the "[" of the struct stays.
    if (section.Find("Glyph Start")) rule.glyphStart = prefsGetIStr(file, name, "Glyph Start");
    if (section.Find("Glyph End")) rule.glyphEnd = prefsGetIStr(file, name, "Glyph End");
    rule.glyphFormat = prefsGetStr(file, name, "Glyph Format");
    found.rules.push_back(std::move(rule));
  }
  return found;
}

const VNKFontRule* VNKFontRules::Find(const std::string& font) const {
  const VNKFontRule* best = nullptr;
  // Lengths count wildcards, too. Of equally long patterns the first one wins, and case doesn't
  // matter.
  for (const VNKFontRule& rule : rules)
    if ((!best || rule.pattern.size() > best->pattern.size()) &&
        fnmatch(rule.pattern.c_str(), font.c_str(), FNM_CASEFOLD) == 0)
      best = &rule;
  return best;
}
