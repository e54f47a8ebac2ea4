/*
 * Compares a text's font name, size on the page and painted colours with a wanted format, and
 * stops at the first that differs.
 */
#include "dkd/visual/dktextformat.h"

#include <cmath>

#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontnames.h"
#include "dkd/visual/dkvisquery.h"
#include "global/icharfind.h"

static bool looksAlike(const DKColour& colour, const DKRGB& wanted) {
  constexpr float kSeen = 12.5F / 255;  // files write one colour in many ways
  // Each channel may be off by 12 of 255 steps, but not by 13.
  if (!colour.space || colour.isPattern()) return false;
  const DKRGB is = colour.rgb();
  return std::abs(is.r - wanted.r) < kSeen && std::abs(is.g - wanted.g) < kSeen && std::abs(is.b - wanted.b) < kSeen;
}

static bool hasName(const DKText* text, const std::string& wanted) {
  const std::string name = text->font ? dkFontNameKey(text->font->wish().name) : std::string();
  if (wanted.find_first_of("*?") == std::string::npos) return name == wanted;
  const istr letters = utf8toistr(name);
  const IstrMatch match = istrFind(letters, utf8toistr(wanted), {.matchCase = true, .wildcards = true});
  // The pattern has to cover the whole name: "a?c" finds three letters in "abcd" and is refused.
  return match && match.at == 0 && match.length == letters.size();
}

double dkTextGetSize(const DKText* text) {
  // The matrix's c and d give the height under rotation too: size 10 with c 0 and d 1.2 is 12.
  return std::abs(text->size) * std::hypot(text->matrix.c, text->matrix.d);
}

bool dkTextHasFormat(const DKText* text, const DKTextFormat& format) {
  constexpr double kRounded = 0.1;  // sizes are shown with one decimal
  if (!format.fontKey.empty() && !hasName(text, format.fontKey)) return false;
  if (format.size > 0 && std::abs(dkTextGetSize(text) - format.size) > kRounded) return false;
  // A fill colour counts only if the text is filled, whatever its state holds.
  if (format.fill && !(dkVisIsFilled(text) && looksAlike(text->gstate->fill, *format.fill))) return false;
  return !format.line || (dkVisIsStroked(text) && looksAlike(text->gstate->stroke, *format.line));
}
