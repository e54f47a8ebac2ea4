// What the names of glyphs tell of their characters.
#include "dkd/font/dkglyphnames.h"

#include <gtest/gtest.h>

#include "dkd/object/dknames.h"

TEST(GlyphNames, SignsOfFormulasAreKnown) {
  // A size ending such as Big, bigg or display is dropped, parts joined by underscores are put
  // together, and an unknown name gives an empty string.
  for (const auto& [name, text] : std::initializer_list<std::pair<const char*, istr>>{{"epsilon1", u"\u03F5"},
                                                                                      {"parenleftBig", u"("},
                                                                                      {"floorrightbigg", u"\u230B"},
                                                                                      {"summationdisplay", u"\u2211"},
                                                                                      {"f_f_i", u"ffi"},
                                                                                      {"nothing", u""}})
    EXPECT_EQ(istrtoUTF8(dkGlyphNameToUnicode(name)), istrtoUTF8(text)) << name;
}

TEST(GlyphNames, EachCodeOfWinAnsiHasItsSign) {
  const char* const* names = dkEncodingGlyphNames(DKN.WinAnsiEncoding);
  for (int code = 0x20; code < 0x100; ++code) EXPECT_STRNE(names[code], "") << code;
  // From 0xA1 on, codes equal their Unicode values: 0xE4 is named adieresis, which must lead back
  // to U+00E4. Below that they can differ, as 0x80 is the euro sign, U+20AC.
  for (char32_t sign = 0xA1; sign < 0x100; ++sign) {
    if (sign == 0xAD) continue;  // a hyphen like others
    EXPECT_EQ(dkGlyphNameToUnicode(names[sign]), istr(1, static_cast<ichar>(sign))) << names[sign];
  }
}
