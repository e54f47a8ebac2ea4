// Lines under letters and through them.
#include "dkd/edit/dkselformat.h"
#include "tests/layout/flowingpage.h"

namespace {

const std::vector<std::string> kText = {"The quick brown fox jumps over the", "lazy dog and sleeps.\n",
                                        "Another paragraph stands here.\n"};
// Under "lazy dog", in blue.
constexpr char kLine[] = "0 0 1 rg 20 74 39.5 0.6 re f";

DKTLSelection select(FlowingPage& page, istrview words) {
  DKTLSelection range = page.Behind(words);
  range.first -= static_cast<std::uint32_t>(words.size());
  return range;
}
void underline(FlowingPage& page, istrview words, bool on) {
  DKTLSelection range = select(page, words);
  DKTLFormat format;
  format.underline = {.on = on};
  ASSERT_EQ(dkTLSelectSetFormat(range, format), 0);
  ASSERT_EQ(dkTLShow(page.story), 0);
}

}  // namespace

TEST(LetterLines, ThoseOfTheFileGrowAndComeBack) {
  FlowingPage page(kText, {}, "", kLine);
  const DKTLFormat format = dkTLSelectGetFormat(select(page, u"lazy dog"));
  ASSERT_TRUE(format.underline && format.underline->on);
  EXPECT_TRUE(format.underline->colour) << "the letters are black";
  EXPECT_FALSE(dkTLSelectGetFormat(select(page, u"dog and")).underline);
  const std::string tree = page.Tree();
  EXPECT_EQ(page.Colour(40, 74.3), "0000FF");
  EXPECT_EQ(page.Colour(75, 74.3), "FFFFFF");
  page.Type(u"lazy", u" and sleepy");
  EXPECT_EQ(page.Colour(95, 74.3), "0000FF") << "what is typed in it has it too";
  page.Delete(u"lazy and sleepy", 11);
  EXPECT_EQ(page.Colour(75, 74.3), "FFFFFF");
  EXPECT_EQ(page.Tree(), tree);
  underline(page, u"lazy dog", false);
  EXPECT_EQ(page.Colour(40, 74.3), "FFFFFF");
  page.SaveAndReopen(false);
}

TEST(LetterLines, EachLineOfTextHasItsPart) {
  FlowingPage page(kText);
  const std::string tree = page.Tree();
  underline(page, u"over the lazy", true);
  const auto countPaths = [&] {
    const std::string now = page.Tree();
    return std::count(now.begin(), now.end(), 'P');
  };
  EXPECT_EQ(countPaths(), 2);
  page.Type(u"quick", u", very quick and slim");
  EXPECT_EQ(countPaths(), 1) << "they stand side by side now";
  page.Delete(u", very quick and slim", 21);
  underline(page, u"over the lazy", false);
  EXPECT_EQ(page.Tree(), tree);
}
