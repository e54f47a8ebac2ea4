/*
 * Replaces single characters of a text by markup that a style gives, and hands the stretches
 * between them to markupAppendText in the form of the output. Load fills the table and the
 * settings that Escape and encoding() read. SetCase and Append share the case state, so a text may
 * come in several pieces.
 */
#include "talvek3/macros/outputmap.h"

#include <cstdio>

#include "global/prefs.h"
#include "global/vnkerror.h"
#include "global/vnkutils.h"

int OutputMap::Load(const Entries& section) {
  constexpr std::uint32_t kOnce = 255;  // codes below it
  std::map<ichar, std::string> texts;
  for (const auto& [key, value] : section) {
    std::uint32_t code = 0;
    if (!vnkStricmp(key, "Dbl Byte Esc Start")) {
      escapeStart_ = value;
      escapes_ = true;
    } else if (!vnkStricmp(key, "Dbl Byte Esc End")) {
      escapeEnd_ = value;
    } else if (!vnkStricmp(key, "Dbl Byte Format")) {
      decimal_ = !vnkStricmp(value, "dec");
    } else if (!vnkStricmp(key, "Encoding")) {
      encoding_ = value;
    } else if (prefsReadCode(key, code) && code <= 0xFFFF) {
      // A code below 255 may stand there once; from 255 on, the last value silently replaces the
      // one before.
      const auto [place, fresh] = texts.insert_or_assign(static_cast<ichar>(code), value);
      if (!fresh && code < kOnce)
        return vnkErrorSet(VNK_PARSING, "Duplicate definition in [CHAR MAP] of char %o (octal) - \"%s\"", code,
                           value.c_str());
    }
  }
  // Without such an entry the first table stays, which makes a blank of U+E001; with one it is
  // gone.
  if (!texts.empty()) texts_ = std::move(texts);
  return 0;
}

int OutputMap::SetCase(int mode) {
  constexpr int kTitle = 3;
  if (mode < 0 || mode > kTitle) return vnkErrorSet(VNK_INVALID_ARGUMENT, "Case mode invalid");
  case_ = mode;
  state_ = {};
  return 0;
}

void OutputMap::Append(std::string& out, istrview text, MarkupForm form) {
  istr changed;
  // The case changes before the lookup, so the keys meet the changed letters, and markup from the
  // map keeps its own case.
  if (case_) text = changed = istrChangeCaseRun(text, static_cast<IstrCase>(case_), state_);
  constexpr ichar kZero = u'\uE002';  // stands for a character that texts can't hold
  std::size_t plain = 0;
  for (std::size_t at = 0; at < text.size(); ++at) {
    const auto found = texts_.find(text[at] == kZero ? u'\0' : text[at]);
    if (found == texts_.end()) continue;
    markupAppendText(out, text.substr(plain, at - plain), form);
    out += found->second;
    plain = at + 1;
  }
  markupAppendText(out, text.substr(plain), form);
}

// U+FF08 gives "ff08" in hex, and in decimal 65288 - 65536 = -248.
std::string OutputMap::Escape(char32_t c) const {
  if (!escapes_) return {};
  char number[16];
  // In decimal as Rich Text has them: two bytes with a sign.
  if (decimal_)
    std::snprintf(number, sizeof number, "%d", c > 0xFFFF ? static_cast<int>(c) : static_cast<std::int16_t>(c));
  else
    std::snprintf(number, sizeof number, "%04x", static_cast<unsigned>(c));
  return escapeStart_ + number + escapeEnd_;
}
