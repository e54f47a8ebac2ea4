/*
 * Takes glyphs from installed fonts and checks which characters their shapes are read as, given
 * the wish for a font that may be a different one. Signs have to come back as themselves, while
 * letters and digits have to give an empty string. One VNKSignShapes serves all the calls, so
 * whatever it keeps from one font is there when the next is read.
 */
#include "corvan2/page/basics/signshapes.h"

#include <gtest/gtest.h>

// Fonts that aren't alike in weight and height: what one has is read by another.
TEST(SignShapes, SignsAreToldByTheirLooksAndLettersAreLeft) {
  DKFontWish same, other;
  same.name = "DejaVuSansMono";
  other.name = "LiberationMono";
  const std::shared_ptr<DKFontFace> face = dkFontFindInstalled(same);
  // The face is dereferenced below, so a font that isn't installed has to end the test here.
  ASSERT_TRUE(face);
  VNKSignShapes shapes;
  for (const char16_t sign : std::u16string(u"…─│├└")) {
    SCOPED_TRACE(static_cast<int>(sign));
    EXPECT_EQ(shapes.Read(*face, face->GlyphByUnicode(sign), same, false), istr(1, sign));
  }
  EXPECT_EQ(shapes.Read(*face, face->GlyphByUnicode(u'…'), other, false), u"…");
  EXPECT_EQ(shapes.Read(*face, face->GlyphByUnicode(u'~'), other, true), u"~");
  for (const char* name : {"DejaVuSansMono", "LiberationSerif", "LiberationSans", "Carlito", "DejaVuSans-Bold"}) {
    DKFontWish wish;
    wish.name = name;
    const std::shared_ptr<DKFontFace> letters = dkFontFindInstalled(wish);
    ASSERT_TRUE(letters);
    for (const char16_t letter : std::u16string(u"0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz")) {
      // Only the wish changes in this loop, and the glyphs still come from the face found above.
      // The first round compares a font with its own name.
      for (const char* like : {name, "LiberationMono", "Cambria", "Arial"}) {
        wish.name = like;
        EXPECT_EQ(shapes.Read(*letters, letters->GlyphByUnicode(letter), wish, false), u"")
            << static_cast<char>(letter) << " of " << name << " as in " << like;
      }
    }
  }
  // Where a font is installed, it tells its letters.
  const VNKSignShapes::Same read = shapes.ReadSame(*face, face->GlyphByUnicode(u'е'), same);  // a Cyrillic one
  // The Latin e looks the same, so the test asks only that the Cyrillic one is among the
  // characters.
  EXPECT_NE(read.characters.find(u'е'), istr::npos);
}
