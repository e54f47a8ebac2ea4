// What the names of glyphs tell of their characters.
#include "dkd/font/dkglyphnames.h"

#include <gtest/gtest.h>

TEST(GlyphNames, SignsOfFormulasAreKnown) {
  for (const auto& [name, text] : std::initializer_list<std::pair<const char*, istr>>{{"epsilon1", u"\u03F5"},
                                                                                      {"parenleftBig", u"("},
                                                                                      {"floorrightbigg", u"\u230B"},
                                                                                      {"summationdisplay", u"\u2211"},
                                                                                      {"f_f_i", u"ffi"},
                                                                                      {"nothing", u""}})
    EXPECT_EQ(istrtoUTF8(dkGlyphNameToUnicode(name)), istrtoUTF8(text)) << name;
}
