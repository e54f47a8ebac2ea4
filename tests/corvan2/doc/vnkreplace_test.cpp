// What is replaced on a page, and nothing else.
#include "corvan2/doc/replace/vnkreplace.h"

#include "corvan2/flow/net/pageguard.h"
#include "tests/corvan2/flowingpages.h"

TEST(Replace, OnlyAShadowChangesTogetherWithItsWords) {
  const struct {
    const char *content, *expected;
    istr old, with;
  } kCases[] = {{"(hello) Tj", "hexlo", u"l", u"x"},
                {"(hel) Tj 13.34 0 Td (lo) Tj", "hexlo", u"l", u"x"},
                {"(hello) Tj 1 -1 Td (hello) Tj", "jelly jelly", u"hello", u"jelly"},
                {"(hello) Tj 0 -12 Td (hello) Tj", "jelly hello", u"hello", u"jelly"}};
  for (const auto& [content, expected, old, with] : kCases) {
    const EditedPage edited(PdfBuilder::Page("BT /F 10 Tf 10 40 Td " + std::string(content) + " ET", kFonts));
    DKReplaceCount count;
    EXPECT_EQ(vnkPageReplaceText(edited.page(), {{old}, with}, count, 0), 0);
    istr text = vnkPageGetText(edited.page()).text;
    std::ranges::replace(text, u'\n', u' ');
    EXPECT_EQ(istrtoUTF8(text), expected);
  }
}

TEST(Replace, WiderWordsOfAsManyLettersLieOnNoOthers) {
  const EditedPage edited(
      PdfBuilder::Page("BT /F 8 Tf 10 40 Td (illlli) Tj /F 5 Tf 20 0 Td (another text) Tj ET", kFonts));
  DKReplaceCount count;
  EXPECT_EQ(vnkPageReplaceText(edited.page(), {{u"illlli"}, u"WMWMWM"}, count), 0);
  EXPECT_EQ(vnkPageCountHarm(edited.page()).Sum(), 0);
}
