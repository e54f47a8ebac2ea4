#include "dkd/visual/dktextchars.h"

#include <algorithm>

#include "global/icharorder.h"

istr dkTextOfCode(const DKFont* font, std::uint32_t code, int length) {
  istr letters = istrSpellOut(font->Unicode(code, length));
  std::replace_if(
      letters.begin(), letters.end(), [](ichar c) { return c < u' '; }, u' ');  // as some maps have it
  return letters.size() > 1 && !font->vertical() ? istrToShow(letters, letters) : letters;
}
