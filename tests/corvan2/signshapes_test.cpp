/*
 * Takes glyphs from an installed DejaVuSansMono and has one VNKSignShapes read them, first with
 * the wish for that same font and then with one for LiberationMono. Signs must come back as
 * themselves, letters and digits as an empty string.
 */
#include "corvan2/doc/signshapes.h"

#include <gtest/gtest.h>

// Fonts that aren't alike in weight and height: what one has is read by another.
TEST(SignShapes, SignsAreToldByTheirLooksAndLettersAreLeft) {
  DKFontWish same, other;
  same.name = "DejaVuSansMono";
  other.name = "LiberationMono";
  const std::shared_ptr<DKFontFace> face = dkFontFindInstalled(same);
  ASSERT_TRUE(face);
  VNKSignShapes shapes;
  for (const char16_t sign : std::u16string(u"…•─│├└")) {
    SCOPED_TRACE(static_cast<int>(sign));
    EXPECT_EQ(shapes.Read(*face, face->GlyphByUnicode(sign), same, false), istr(1, sign));
  }
  EXPECT_EQ(shapes.Read(*face, face->GlyphByUnicode(u'…'), other, false), u"…");
  EXPECT_EQ(shapes.Read(*face, face->GlyphByUnicode(u'~'), other, true), u"~");
  for (char16_t letter = u'0'; letter <= u'z'; ++letter) {
    // Between '0' and 'z' there are also signs such as ':' and '_', for which nothing is expected.
    const bool isLetter = letter <= u'9' || (letter >= u'A' && letter <= u'Z') || letter >= u'a';
    for (const DKFontWish& wish : {same, other}) {
      if (isLetter) {
        EXPECT_EQ(shapes.Read(*face, face->GlyphByUnicode(letter), wish, false), u"") << static_cast<char>(letter);
      }
    }
  }
}
