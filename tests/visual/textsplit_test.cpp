// Texts that are cut and joined show the same characters at the same places, also in a file that is read again.
#include "dkd/visual/dktextsplit.h"

#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dktextreplace.h"
#include "tests/visual/editedpage.h"

namespace {

constexpr char kFont[] = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";

// One character as a reader sees it: what it means, and where its origin lies on the page.
struct Shown {
  istr unicode;
  Point place;
};

// Runs all texts together into one list. Where one text ends and the next begins doesn't show in
// it, so a cut text can be compared with a whole one.
std::vector<Shown> charsOf(const EditedPage& edited) {
  std::vector<Shown> chars;
  for (int i = 0; const DKVisual* each = edited.At(i); ++i) {
    if (each->kind != DKVisualKind::Text) continue;
    const auto* text = static_cast<const DKText*>(each);
    dkTextForEachChar(text, [&](const DKPlacedChar& c) {
      chars.push_back({text->font->Unicode(c.code, c.length), dkPointTransform({0, 0}, c.matrix)});
    });
  }
  return chars;
}

void expectSame(const std::vector<Shown>& before, const std::vector<Shown>& now) {
  // The sizes must match before the loop reads both lists by one index. A failure here leaves this
  // function, but the calling test goes on.
  ASSERT_EQ(before.size(), now.size());
  for (std::size_t i = 0; i < now.size(); ++i) {
    EXPECT_EQ(before[i].unicode, now[i].unicode) << i;
    EXPECT_TRUE(pointsNear(before[i].place, now[i].place, 0.001)) << i;
  }
}

// Each text in its own brackets.
std::string textsOf(const EditedPage& edited) {
  std::string all;
  for (int i = 0; DKVisual* each = edited.At(i); ++i)
    if (each->kind == DKVisualKind::Text) all += '[' + istrtoUTF8(dkTextGetString(static_cast<DKText*>(each))) + ']';
  return all;
}

DKText* textAt(const EditedPage& edited, int index) {
  return static_cast<DKText*>(edited.At(index));
}

}  // namespace

TEST(TextSplit, CutAndJoinedAgainNothingHasMoved) {
  // Turned, spaced, narrowed and raised, so that a cut which forgets one of these settings moves
  // the letters behind it.
  EditedPage edited(
      PdfBuilder::Page("0.9 0.3 -0.3 0.9 20 10 cm BT /F 14 Tf 1.5 Tc 4 Tw 90 Tz 2 Ts 10 20 Td "
                       "[(Sp) 40 (lit) -50 (ting ) 30 (words)] TJ ET",
                       kFont));
  const std::vector<Shown> before = charsOf(edited);
  // The cuts fall behind "Sp" and "Split", where the pen is also moved by a number, and within
  // "ting". Each round starts from one text again, as reading the saved file joins the parts.
  for (const std::size_t index : {2, 5, 7}) {
    const std::string whole = textsOf(edited);
    ASSERT_TRUE(dkTextSplitAt(edited.page(), textAt(edited, 0), index));
    EXPECT_EQ(dkTextGetCodeCount(textAt(edited, 0)), index);
    expectSame(before, charsOf(edited));
    edited.SaveAndReopen(false);
    EXPECT_EQ(textsOf(edited), whole);
    edited.SaveAndReopen();
    expectSame(before, charsOf(edited));
  }
  // A cut at either end would leave a part without characters, so it is refused.
  EXPECT_FALSE(dkTextSplitAt(edited.page(), textAt(edited, 0), 0));
  EXPECT_FALSE(dkTextSplitAt(edited.page(), textAt(edited, 0), dkTextGetCodeCount(textAt(edited, 0))));
}

TEST(TextSplit, WideGapsPartTexts) {
  // The numbers open gaps of 3000 / 1000 * 10 = 30 and of 25, too wide for blanks between words.
  // Blanks that are characters stay in their text, even at its start and end.
  EditedPage edited(
      PdfBuilder::Page("BT /F 10 Tf 5 50 Td [(Name) -3000 (Price each) -2500 (12)] TJ 0 -20 Td (  two blanks ) "
                       "Tj ET",
                       kFont));
  const std::vector<Shown> before = charsOf(edited);
  EXPECT_EQ(textsOf(edited), "[Name][Price each][12][  two blanks ]");
  edited.SaveAndReopen();
  EXPECT_EQ(textsOf(edited), "[Name][Price each][12][  two blanks ]");
  expectSame(before, charsOf(edited));
}

TEST(TextSplit, ATableInOneTextOpensAtOnce) {
  // No time is measured. Work that grew with the square of the cells would show as a test that
  // hardly ends.
  constexpr int kCells = 40000;
  std::string cells;
  for (int i = 0; i < kCells; ++i) cells += "(ab)-3000";
  const EditedPage edited(PdfBuilder::Page("BT /F 1 Tf 5 50 Td [" + cells + "] TJ ET", kFont));
  int texts = 0;
  const DKText* last = nullptr;
  for (const DKVisual* each = edited.At(0); each; each = each->next, ++texts) last = static_cast<const DKText*>(each);
  EXPECT_EQ(texts, kCells);
  // A text that was parted from a long one must hold its own piece and not those of the other
  // cells.
  EXPECT_EQ(last->pieceCount, 1u);
  // At size 1 "a" and "b" are 0.556 wide each and the gap is 3, so a cell takes 4.112.
  EXPECT_NEAR(last->matrix.e, 5 + (kCells - 1) * 4.112, 0.1);
}

TEST(TextSplit, OnlyWhatBelongsTogetherIsJoined) {
  // What stands between the two halves in the content, and the texts this must give. Any change of
  // colour, size, place, drawing mode or mark keeps them apart.
  const struct {
    const char *between, *texts;
  } cases[] = {
      {"", "[whole]"},
      {"0 0 1 rg", "[who][le]"},
      {"/F 10.5 Tf", "[who][le]"},
      {"0.01 0 Td", "[who][le]"},  // back to the start of the line
      {"1 Tr", "[who][le]"},
      {"/P BMC", "[who][le]"},
  };
  for (const auto& each : cases) {
    const EditedPage edited(
        PdfBuilder::Page("BT /F 10 Tf 5 50 Td (who) Tj " + std::string(each.between) + " (le) Tj ET", kFont));
    EXPECT_EQ(textsOf(edited), each.texts) << each.between;
  }
}
