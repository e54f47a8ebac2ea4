// Glyphs leave font programs without a trace, and all others stay.
#include "dkd/font/dkfontempty.h"

#include <gtest/gtest.h>

#include "dkd/font/dkcff.h"
#include "dkd/font/dkfontface.h"
#include "global/vnkfile.h"

namespace {

// The compact program in an OpenType font, which PDF files embed by itself.
std::string compactPart(const std::string& font) {
  // The first byte counts most, so 00 00 01 2C reads as 300. The cast to unsigned char keeps bytes
  // from 0x80 up from turning negative and flooding the upper bits.
  const auto number = [&](std::size_t at) {
    std::uint32_t value = 0;
    for (int i = 0; i < 4; ++i) value = value << 8 | static_cast<unsigned char>(font[at++]);
    return value;
  };
  // An entry of the table directory holds tag, checksum, offset and length at four bytes apiece,
  // so the offset stands 8 bytes and the length 12 bytes after the tag's start.
  const std::size_t entry = font.find("CFF ");
  return font.substr(number(entry + 8), number(entry + 12));
}

}  // namespace

TEST(FontEmpty, AGlyphLeavesEveryKindOfProgram) {
  const struct {
    const char *name, *path;
  } cases[] = {
      {"TrueType", "/usr/share/fonts/truetype/liberation/LiberationSans-Regular.ttf"},
      {"Type 1", "/usr/share/fonts/type1/urw-base35/NimbusSans-Regular.t1"},
      {"compact", "/usr/share/texmf/fonts/opentype/public/lm/lmroman10-regular.otf"},
  };
  for (const auto& [name, path] : cases) {
    std::string program;
    // A font that isn't installed is passed over, so the test also succeeds where none of the
    // three files exist.
    if (vnkReadFile(path, program) != 0) continue;
    if (program.starts_with("OTTO")) program = compactPart(program);
    const auto before = DKFontFace::FromMemory(program);
    ASSERT_TRUE(before) << name;
    const unsigned glyph = before->GlyphByUnicode(U'R'), other = before->GlyphByUnicode(U'D');
    ASSERT_NE(glyph, 0u) << name;
    // Accented letters can be made of the plain one, and go with it.
    std::set<unsigned> gone{glyph};
    // A letter without a glyph gives 0, so gone may hold glyph 0 too.
    for (const char32_t letter : {U'Ŕ', U'Ř', U'Ŗ'}) gone.insert(before->GlyphByUnicode(letter));
    const std::size_t size = program.size();
    ASSERT_TRUE(dkFontProgramEmpty(*before, program, gone)) << name;
    // Emptying may rewrite parts of a program, but may not let it grow by a tenth: 50000 bytes
    // must end below 55000.
    EXPECT_LT(program.size(), size + size / 10) << name;
    const auto after = DKFontFace::FromMemory(program);
    ASSERT_TRUE(after) << name;
    EXPECT_EQ(after->GlyphByUnicode(U'R'), 0u) << name;
    // D is looked up anew in the changed program, so the check holds even if its glyph got another
    // number.
    EXPECT_EQ(after->Outline(after->GlyphByUnicode(U'D')).points.size(), before->Outline(other).points.size()) << name;
    EXPECT_NE(after->GlyphByUnicode(U'e'), 0u) << name;
  }
}

// Their numbers are CIDs, which leave gaps in a subset, and end with its last letter.
TEST(FontEmpty, LettersByCidsGoWhereverTheyStand) {
  DKGlyphOutline triangle;
  triangle.ops = {DKGlyphOutline::Move, DKGlyphOutline::Line, DKGlyphOutline::Line, DKGlyphOutline::Close};
  triangle.points = {{0, 0}, {0.5, 0}, {0.25, 0.7}};
  const std::vector<unsigned> cids = {2, 3, 40, 900};
  std::vector<DKCompactGlyph> glyphs;
  // The glyphs share one outline by pointer, so triangle has to live until the font is written.
  for (const unsigned cid : cids) glyphs.push_back({{}, cid, &triangle, 1, 0.5});
  DKCompactFont font;
  font.Create("Triangles", glyphs, "Adobe-Japan1", 6);
  const std::string whole = font.Write();
  const auto before = DKFontFace::FromMemory(whole);
  ASSERT_TRUE(before);
  // First, inner and last letters go alone, then two at once. With 3 and 900 gone, 2 and 40 must
  // still have ink.
  for (const std::set<unsigned>& gone : {std::set<unsigned>{2}, {3}, {40}, {900}, {3, 900}}) {
    SCOPED_TRACE(*gone.begin());
    // A fresh copy for each round, or the letters taken out before would be missing as well.
    std::string program = whole;
    EXPECT_TRUE(dkFontProgramEmpty(*before, program, gone));
    const auto after = DKFontFace::FromMemory(program);
    ASSERT_TRUE(after);
    for (const unsigned cid : cids) EXPECT_EQ(after->HasInk(cid), !gone.contains(cid)) << cid;
  }
}
