#include "dkd/visual/dktextchars.h"

#include <algorithm>
#include <utility>

#include "dkd/font/dkfontface.h"
#include "global/icharorder.h"

istr dkTextOfCode(const DKFont* font, std::uint32_t code, int length) {
  istr read = font->Unicode(code, length);
  if (read.size() == 1 && read[0] >= u' ' && !icharIsForm(read[0])) return read;
  istr letters = istrSpellOut(read);
  std::replace_if(
      letters.begin(), letters.end(), [](ichar c) { return c < u' '; }, u' ');  // as some maps have it
  return letters.size() > 1 && !font->vertical() ? istrToShow(letters, letters) : letters;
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
