#include "dkd/visual/dktextchars.h"

#include "global/icharorder.h"

istr dkTextOfCode(const DKFont* font, std::uint32_t code, int length) {
  const istr letters = istrSpellOut(font->Unicode(code, length));
  return letters.size() > 1 && !font->vertical() ? istrToShow(letters, letters) : letters;
}
