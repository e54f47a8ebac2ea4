#include "dkd/visual/dktextchars.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "dkd/font/dkfontface.h"
#include "dkd/visual/dktextsplit.h"
#include "global/icharorder.h"

istr dkTextOfCode(const DKFont* font, std::uint32_t code, int length) {
  istr read = font->Unicode(code, length);
  if (read.size() == 1 && read[0] >= u' ' && !icharIsForm(read[0])) return read;
  istr letters = istrSpellOut(read);
  std::replace_if(
      letters.begin(), letters.end(), [](ichar c) { return c < u' '; }, u' ');  // as some maps have it
  return letters.size() > 1 && !font->vertical() ? istrToShow(letters, letters) : letters;
}

double dkTextGetLetterSpace(const DKText* text) {
  constexpr double kSeen = 0.02, kNone = 0.012, kBlank = 0.15;  // of the size
  if (std::fabs(text->charSpace) < kSeen * std::fabs(text->size)) return text->charSpace;
  const double space = text->charSpace / text->size;
  std::int64_t none = 0, all = static_cast<std::int64_t>(dkTextGetCodeCount(text)) - 1;  // places between letters
  for (std::uint32_t i = 0; i + 1 < text->pieceCount; ++i) {
    const double taken = text->pieces[i].adjust / 1000;
    if (std::fabs(taken) > kBlank) --all;
    none += std::fabs(space - taken) < kNone;
  }
  return 2 * none > all ? 0 : text->charSpace;
}

bool dkTextGetInk(const DKText* text, Rect& ink) {
  bool any = false;
  dkTextForEachChar(text, [&](const DKPlacedChar& c) {
    const DKFontGlyph glyph = text->font->Glyph(c.code, c.length);
    if (!glyph.face) return;
    for (const Point& each : glyph.face->Outline(glyph.glyph).points) {
      const Point p = dkPointTransform({each.x * glyph.stretch, each.y}, c.matrix);
      if (!std::exchange(any, true)) ink = {p.y, p.x, p.y, p.x};
      rectAddPoint(ink, p);
    }
  });
  return any;
}
