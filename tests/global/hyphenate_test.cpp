/*
 * Writes small TeX pattern files, loads them with vnkHyphenGet and compares the places that
 * vnkHyphenateWord finds, shown as hyphens by parted, with the expected spelling. Further tests
 * take real language files and files that fail to load.
 */
#include "global/hyphenate.h"

#include <gtest/gtest.h>

#include "global/vnkerror.h"
#include "tests/support/tempfolder.h"

namespace {

// With a hyphen wherever there may be one.
std::string parted(const DKHyphenDict& dict, const char* word) {
  istr text = utf8toistr(word);
  const std::vector<std::uint32_t> places = vnkHyphenateWord(dict, text);
  // Going from the last place to the first keeps the earlier places valid while the text grows.
  for (auto place = places.rbegin(); place != places.rend(); ++place) text.insert(*place, 1, u'-');
  return istrtoUTF8(text);
}

}  // namespace

TEST(Hyphenate, ReadsPatternsAndExceptions) {
  const TempFolder folder;
  // The percent sign hides the brace behind c1d too, so the group goes on to the next line, where
  // ^^e9 stands for é.
  folder.write("more.tex", "\\patterns{ 1ba a1b\n% c1d }\n^^e91x }\n");
  const std::string path = folder.write("hyph.tex",
                                        "% \\patterns{ x1y }\n\\input more\n\\message{nothing}\n"
                                        "\\hyphenation{ % words\nta-ble\n}\n");
  const auto dict = vnkHyphenGet(path);
  ASSERT_TRUE(dict);
  EXPECT_EQ(vnkHyphenGet(path), dict) << "it is read once";
  // The capital of Table doesn't hinder the exception ta-ble, and in ab-ab only the part before
  // the hyphen is divided.
  const std::pair<const char*, const char*> kWords[] = {{"ab", "a-b"}, {"cd", "cd"},        {"xy", "xy"},
                                                        {"éx", "é-x"}, {"Table", "Ta-ble"}, {"ab-ab", "a-b-ab"},
                                                        {"", ""},      {"a", "a"}};
  for (const auto& [word, expected] : kWords) EXPECT_EQ(parted(*dict, word), expected);
  // The pattern a1b fits at the end, but a word of 301 letters gets no places.
  EXPECT_TRUE(vnkHyphenateWord(*dict, istr(300, u'a') + u"b").empty());
}

TEST(Hyphenate, EachLanguageKeepsLettersTogetherAtTheEnds) {
  const std::string folder = DOVRA_HYPHENATION "/hyph-";
  const struct {
    const char *language, *word, *expected;
  } kWords[] = {{"en-gb", "hastily", "hast-ily"},
                {"en-us", "hyphenation", "hy-phen-ation"},
                {"en-us", "table", "ta-ble"},
                {"de-1996", "Silbentrennung", "Sil-ben-tren-nung"},
                {"fr", "bonjour", "bon-jour"}};
  for (const auto& each : kWords) {
    const auto dict = vnkHyphenGet(folder + each.language + ".tex");
    ASSERT_TRUE(dict) << each.language;
    EXPECT_EQ(parted(*dict, each.word), each.expected) << each.language;
  }
}

TEST(Hyphenate, TellsWhatIsWrongWithAFile) {
  const TempFolder folder;
  EXPECT_FALSE(vnkHyphenGet(folder.file("none.tex")));
  EXPECT_NE(vnkErrorMessage().find("none.tex"), std::string::npos);
  EXPECT_FALSE(vnkHyphenGet(folder.write("a.tex", "\\input\n")));
  EXPECT_FALSE(vnkHyphenGet(folder.write("b.tex", "\\input ../secret\n")));
  // A file that includes itself still loads instead of recursing without end.
  EXPECT_TRUE(vnkHyphenGet(folder.write("loop.tex", "\\input loop\n")));
  vnkErrorClear();
}
