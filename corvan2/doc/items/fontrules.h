// What the user says of fonts by their names: sections "FONT MAP:Name" of the settings, where "*" and "?" stand for
// others. That codes of a font mean other characters is said there, too, see dkd/font/dkfontremap.h.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "global/ichar.h"

struct Prefs;

struct VNKFontRule {
  std::string pattern = {};
  bool ignored = false;     ///< its letters are no text
  bool keepsLines = false;  ///< lines end where they end on the page
  bool raised = false, lowered = false;
  int symbol = -1, fixed = -1, serif = -1;  ///< 1 when it is such a font, 0 when not; -1: its file tells
  bool glyphNames = false;                  ///< the names of its signs are written in their place
  istr glyphStart = u"[", glyphEnd = u"]";  ///< around them
  std::string glyphFormat = {};             ///< in place of both: a text with macros
};

/// A sign of a font.
struct VNKGlyph {
  std::string name;
  char32_t character;
  std::uint32_t code;
};

struct VNKFontRules {
  std::vector<VNKFontRule> rules;
  /// Writes a sign as a rule's `glyphFormat` wants it.
  std::function<istr(const std::string& format, const VNKGlyph& glyph)> write;

  /// The rule with the longest pattern that names the font; nullptr for none.
  const VNKFontRule* Find(const std::string& font) const;
};

/// Those that a settings file has.
VNKFontRules vnkReadFontRules(const Prefs& file);
