// How far below a text a paragraph stands that is typed behind it.
#include "corvan2/flow/stories.h"
#include "tests/corvan2/readpages.h"

namespace {

// The blank at the end lets more operators be appended. `T*` goes down by the 12 points of `TL`,
// so "Monday" begins the second line.
constexpr char kText[] = "(Our people look after the garden of your house each) Tj T* (Monday, and cut the lawn.) Tj ";

// Between the baselines of the last line that begins with a word and of a paragraph typed behind its text.
double dropBehind(const std::string& content, std::string_view word) {
  PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf 12 TL " + content + " ET", evenFont());
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 400 400]>>");
  const EditedPage edited(pdf);
  std::vector<DKTLStory*> stories;
  EXPECT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  for (DKTLStory* story : stories) {
    // The caret stands one character before the end of the last paragraph, and the break typed
    // there begins the new one.
    const std::uint32_t end = story->paras.back().end - 1;
    if (!istrtoUTF8(dkTLGetStr(*story, story->lines.back().first, end)).starts_with(word)) continue;
    // Kept before the change, since `lines.back()` is the line of "New" afterwards. Heights shrink
    // down the page, so the drop is positive.
    const double was = story->lines.back().y;
    const auto type = [end](DKTLStory& changed) {
      DKTLSelection at{&changed, end, end};
      return dkTLInsertText(at, u"\nNew");
    };
    EXPECT_EQ(vnkChangeStory(*story, type), 0);
    return was - story->lines.back().y;
  }
  ADD_FAILURE() << word;
  return 0;
}

}  // namespace

TEST(WhiteBehind, IsThatOfOtherParagraphsOrOfWhatStandsAround) {
  const std::string text = kText, title = "1 0 0 1 20 360 Tm /F 16 Tf (Gardens) Tj /F 10 Tf ";
  // The second line stands at 308 and `0 -20 Td` leads to 288, so these paragraphs are 20 apart.
  const std::string letter = "1 0 0 1 20 320 Tm " + text + "0 -20 Td " + text + "0 -20 Td " + text;
  EXPECT_NEAR(dropBehind(title + letter + "1 0 0 1 20 180 Tm " + text, "Monday"), 20, 0.5) << "as the others";
  EXPECT_NEAR(dropBehind(title + "1 0 0 1 20 342 Tm " + text, "Monday"), 18, 1) << "as below the title";
  // The text stands 160 below the title here, and that much must not be taken over.
  EXPECT_NEAR(dropBehind(title + "1 0 0 1 20 200 Tm " + text, "Monday"), 19, 1) << "no more than others have";
  EXPECT_NEAR(dropBehind(letter + "1 0 0 1 20 180 Tm (Ann Lee) Tj T* (Hill Road 4) Tj", "Hill"), 12, 0.5) << "address";
}
