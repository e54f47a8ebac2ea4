/*
 * Turns each run of shaped or joined letters into the glyphs that a font draws for the whole word.
 * dkTLShapeWords widens the given part to whole words and reads each one back as plain letters;
 * findLook then picks a font and its glyphs, and makeChars turns these into characters that
 * replace the old ones. A word is replaced whole or not at all. As the number of characters may
 * change, the caret is found again by counting letters from the word's end.
 */
#include "dkd/edit/dkshapewords.h"

#include <algorithm>

#include "dkd/document/dkpage.h"
#include "dkd/edit/dktledit.h"
#include "dkd/font/dkfontextend.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/font/dkfontshape.h"
#include "dkd/layout/dktlstyle.h"

namespace {

// A DKTL_PART has no text and so the unit 0, which neither test of letters would know; without the
// flag a word would be cut in two there.
bool isShaped(const DKTLStory& story, std::uint32_t at) {
  const DKTLChar& c = story.chars[at];
  return c.flags & DKTL_PART || (c.code != kNoCode && (dkCharIsShaped(c.unit) || dkCharIsJoined(c.unit)));
}

struct Look {
  std::uint16_t style = 0;
  std::vector<DKSetGlyph> glyphs;
  double length = 0;
};

// Any of the word's own fonts that has all of its letters, else another one.
Look findLook(DKTLStory& story, std::uint32_t first, std::uint32_t end, const istr& word) {
  Look look;
  const auto suits = [&](DKFont* font) {
    if (!dkFontIsFromFile(font)) return false;  // what other programs embedded only has the glyphs that they needed
    look.glyphs = dkFontShape(font, word, look.length);
    return !look.glyphs.empty();
  };
  for (std::uint32_t i = first; i < end; ++i) {
    look.style = story.chars[i].style;
    // Shapes the word once for each run of one style, not for each letter. On success `suits` has
    // left the glyphs and length in `look`.
    if ((i == first || look.style != story.chars[i - 1].style) && suits(story.styles[look.style].font)) return look;
  }
  DKTLStyle style = story.styles[story.chars[first].style];
  DKDoc* doc = story.pages.front().page->doc;
  const std::vector<DKFont*> installed = dkSystemFontGetMatchingFontsArray(doc, style.font->wish().name);
  DKFont* font = installed.empty() ? nullptr : installed.front();
  if (!font || !suits(font)) {
    // For Arabic, another font would look worse than letters of the file.
    font = dkCharIsJoined(word[0]) ? nullptr : dkFontFindSubstituteForText(doc, style.font, word);
    if (!font || !suits(font)) return {};
  }
  dkTLStyleSetFont(style, font);
  look.style = dkTLStyleAdd(story, style, story.chars[first].style);
  return look;
}

std::vector<DKTLChar> makeChars(DKTLStory& story, const DKTLChar& model, const Look& look) {
  // A copy, for dkTLStyleAdd below may add to story.styles.
  const DKTLStyle style = story.styles[look.style];
  std::vector<DKShapedGlyph> glyphs;
  for (const DKSetGlyph& each : look.glyphs) glyphs.push_back(each.glyph);
  const std::vector<std::optional<DKFontCode>> codes = dkFontAddGlyphs(style.font, glyphs);
  std::vector<DKTLChar> made;
  for (std::size_t i = 0; i < codes.size(); ++i) {
    // One glyph without a code gives up the whole word, and the caller leaves its characters as
    // they were.
    if (!codes[i]) return {};
    const DKSetGlyph& each = look.glyphs[i];
    DKTLStyle raised = style;
    raised.rise += each.y * style.size;
    DKTLChar c = model;
    c.code = codes[i]->code;
    c.length = static_cast<std::uint8_t>(codes[i]->length);
    c.style = each.y == 0 ? look.style : dkTLStyleAdd(story, raised, look.style);
    c.advance = dkTLStyleGetAdvance(story.styles[c.style], *codes[i]);
    const double next = i + 1 < codes.size() ? look.glyphs[i + 1].x : look.length;
    // Thousandths of the size, positive where the next glyph comes nearer: with x 0, width 0.6 and
    // the next at 0.5 it is 100. The last glyph is measured against the word's length.
    c.adjust = 1000 * (each.x + each.width - next);
    c.unit = each.glyph.text.empty() ? u'\0' : each.glyph.text[0];
    c.flags = static_cast<std::uint16_t>(model.flags & (DKTL_TYPED | DKTL_OTHER_FONT | DKTL_BESIDE));
    if (each.glyph.text.empty()) c.flags |= DKTL_PART;
    made.push_back(c);
  }
  return made;
}

}  // namespace

void dkTLShapeWords(DKTLSelection& caret, std::uint32_t first, std::uint32_t end) {
  DKTLStory& story = *caret.story;
  while (first > 0 && isShaped(story, first - 1)) --first;
  while (end < dkTLStoryEnd(story) && isShaped(story, end)) ++end;
  for (std::uint32_t at = first; at < end; ++at) {
    if (!isShaped(story, at)) continue;
    std::uint32_t behind = at;
    while (behind < end && isShaped(story, behind)) ++behind;
    const istr word = dkTLGetStr(story, at, behind);
    // Letters between the caret and the word's end, counted before the characters change; a caret
    // outside the word is clamped to its edge.
    const std::size_t rest = dkTLGetStr(story, std::clamp(caret.last, at, behind), behind).size();
    const Look look = findLook(story, at, behind, word);
    const std::vector<DKTLChar> made = makeChars(story, story.chars[at], look);
    if (!made.empty()) {
      const bool within = caret.last >= at && caret.last <= behind;
      dkTLReplaceChars(caret, at, behind, made);
      // With a word from 10 to 14, `end` 20 and 3 new characters, `end` becomes 19.
      end = end - behind + at + static_cast<std::uint32_t>(made.size());
      behind = at + static_cast<std::uint32_t>(made.size());
      // Behind the syllable that has the letter before it. That can be two now, such as a vowel with two parts.
      std::uint32_t place = at;
      while (within && place < behind &&
             (dkTLGetStr(story, place, behind).size() > rest || story.chars[place].flags & DKTL_PART))
        ++place;
      // Overrides where dkTLReplaceChars put the caret, which knows nothing of letters.
      if (within) caret.first = caret.last = place;
    }
    at = behind;
  }
}

istr dkTLSyllableWithoutLast(const DKTLSelection& caret) {
  const std::uint32_t first = dkTLStepLeft(*caret.story, caret.last);
  istr letters = dkTLGetStr(*caret.story, first, caret.last);
  // Ligatures of other letters give nothing here either; dkTLDeleteChar opens those itself.
  if (letters.size() < 2 || !(dkCharIsShaped(letters[0]) || dkCharIsJoined(letters[0]))) return {};
  letters.pop_back();
  return letters;
}
