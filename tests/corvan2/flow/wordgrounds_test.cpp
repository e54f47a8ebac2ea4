// Colours behind some words of a line: buttons, marked terms, program text.
#include "dkd/edit/dkselformat.h"
#include "tests/corvan2/flowingpages.h"

namespace {

// A yellow ground with two points of white at both sides of "Save".
constexpr char kText[] =
    "1 1 0 rg 87 697 28 12 re f 0 g BT /F 10 Tf 12 TL 50 700 Td (Press) Tj 39 0 Td (Save) Tj 28 0 Td (and go on with "
    "the "
    "next step of this description, which is below.) Tj -67 -12 Td (It has two lines.) Tj ET";

// "Save" begins at 89 and its ground at 87, so 88 must be yellow and 85 must not. A ground that is
// too wide fails as one that is too narrow does.
bool isOnGround(const EditedPage& edited, istrview word) {
  const DKPageText text = vnkPageGetText(edited.page());
  const std::size_t at = text.text.find(word);
  if (at == istr::npos) return false;
  const Rect &first = text.boxes[at], &last = text.boxes[at + word.size() - 1];
  // The ground reaches from 697 to 709. At 708 it is seen above the letters, whose ink would hide
  // it farther down.
  const auto isYellow = [&edited](double x) { return edited.Colour(std::lround(x), 708) == "FFFF00"; };
  return isYellow(first.left - 1) && isYellow(last.right + 1) && !isYellow(first.left - 4) && !isYellow(last.right + 4);
}

}  // namespace

TEST(WordGrounds, AreAsWideAsTheirWords) {
  const EditedPage edited(letterPage(kText));
  ASSERT_TRUE(isOnGround(edited, u"Save"));
  Typed typed(edited, u"Sa");
  typed.Type(u"mpl");
  EXPECT_TRUE(isOnGround(edited, u"Samplve"));
  // Backwards from behind the "l", this takes "l", "p", "m" and the "a" that was there before,
  // which leaves "Sve".
  typed.Delete(4);
  EXPECT_TRUE(isOnGround(edited, u"Sve"));

  DKTLSelection at = placeBehind(edited.page(), u"Sve");
  // Moving `first` back by three letters selects the word, so the insertion replaces it.
  at.first = at.last - 3;
  ASSERT_EQ(vnkChangeStory(*at.story, [&](DKTLStory&) { return dkTLInsertText(at, u"Store"); }), 0);
  EXPECT_TRUE(isOnGround(edited, u"Store")) << "it took the place of the others";

  at = placeBehind(edited.page(), u"Store");
  at.first = at.last - 5;
  ASSERT_EQ(vnkChangeStory(*at.story, [&](DKTLStory&) { return dkTLSelectSetFormat(at, {.scale = 1.5}); }), 0);
  EXPECT_TRUE(isOnGround(edited, u"Store"));
}
