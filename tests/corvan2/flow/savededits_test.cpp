// Pages on which somebody has worked before: what an earlier edit has left tells the next one no less.
#include <algorithm>
#include <array>

#include "corvan2/doc/replace/deleterow.h"
#include "corvan2/flow/newrows.h"
#include "corvan2/flow/tree/takenodes.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/tree/nodeslike.h"
#include "corvan2/page/tree/pagetree.h"
#include "tests/corvan2/flowingpages.h"

namespace {

// Tm sets the place anew each time, so these pieces can follow each other in any order within one
// BT.
std::string at(int x, int y, const std::string& text) {
  return "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + text + ") Tj ";
}

// A bill with its head, which somebody has changed on the first page, and rows from there on. `lower`: by a line that
// was added above.
std::string bill(const std::string& date, int first, int count, int lower = 0) {
  // The name stays at 780, and all from the invoice number on goes down by `lower`, which makes
  // room for "Norway" at 766.
  std::string text = "BT /F 10 Tf " + at(50, 780, "Katie Smith") + (lower ? at(50, 766, "Norway") : "") +
                     at(50, 740 - lower, "Invoice 4711") + at(50, 726 - lower, "Date") + at(150, 726 - lower, date) +
                     at(50, 690 - lower, "Item") + at(300, 690 - lower, "Price") + at(300, 678 - lower, "in EUR");
  // `first` lets a second page go on counting where the first one ended. Prices are 17 apart, as
  // 11.50 and 28.50, so no two are alike.
  for (int i = 0; i < count; ++i)
    text += at(50, 650 - lower - 20 * i, "Thing " + std::string(1, static_cast<char>('A' + first + i))) +
            at(300, 650 - lower - 20 * i, std::to_string(17 * (first + i) + 11) + ".50");
  return text + "ET";
}

}  // namespace

TEST(SavedEdits, TheHeadOfABillIsOneThoughTheFirstPageHasAnotherDateOrAddress) {
  // First the date differs from that of the second page, then the address, then both.
  const struct {
    const char* date;
    int lower;
  } kCases[] = {{"7 June 2024", 0}, {"7 May 2024", 14}, {"7 June 2024", 14}};
  for (const auto& [date, lower] : kCases) {
    // Thirty rows end at 70. Lowered by 14 they would end at 56, so there is one less, and the
    // last is at 76.
    PdfBuilder pdf = pages(bill(date, 0, lower ? 29 : 30, lower), bill("7 May 2024", 30, 4));
    pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 595 842]>>");
    const EditedPage edited(pdf);
    // The point is just above the baseline of "Thing B", 630 without `lower`. "Thing C" then moves
    // up to it, and its place is given 3 points lower, as 627.
    ASSERT_EQ(vnkPageDeleteRow(edited.page(), {52, 633.0 - lower}), 0);
    EXPECT_EQ(placeOf(edited.page(), u"Thing C"), "50 " + std::to_string(627 - lower));
    // These are still the places for the baselines 726, 690 and 678: the head of the second page
    // must not move up with the rows, as it would if it were taken for a part of them.
    for (const auto& [word, place] : {std::pair{u"Date", "50 723"}, {u"Price", "300 687"}, {u"in EUR", "300 675"}})
      EXPECT_EQ(placeOf(edited.page(1), word), place) << date << lower;
  }
}

// Two of three columns are as wide as each other, but the items of the first one end with it.
TEST(SavedEdits, ItemsBesideColumnsCloseUp) {
  std::string text = "BT /F 10 Tf ";
  for (int i = 0; i < 8; ++i)
    text += at(50, 700 - 20 * i, std::to_string(2 * i + 2)) + at(70, 700 - 20 * i, "Item " + std::to_string(i));
  for (const int left : {200, 400})
    for (int i = 0; i < 14; ++i)
      text += at(left, 705 - 12 * i, "A column of words " + std::to_string(i + left) + " here");
  PdfBuilder pdf = pages(text + "ET", "BT /F 10 Tf " + at(50, 700, "The end") + "ET");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 595 842]>>");
  const EditedPage edited(pdf);
  std::unordered_set<const DKVisual*> item;
  const VNKPageTree tree = vnkPageMakeTree(edited.page());
  // 660 is the baseline of the third item, which is two texts, "6" and "Item 2". Both have to be
  // taken for the next item to move up from 640.
  for (const VNKNode* each : vnkNodeGetTexts(*tree.root))
    if (each->base == 660 && each->box.left < 100) item.insert(each->visuals.begin(), each->visuals.end());
  ASSERT_EQ(vnkPageTakeNodes(edited.page(), item), 0);
  EXPECT_EQ(placeOf(edited.page(), u"Item 3"), "70 657");
}

TEST(SavedEdits, ANewRowHasTheDashedLineWithItsDots) {
  std::string content;
  // Each row has three paths: a dot, a dashed line and another dot. The line is drawn 0.3 higher
  // because its width of 0.6 spreads to both sides, so that it covers the same height as the dots.
  for (const int y : {700, 670, 640, 610})
    content += "BT /F 9 Tf " + at(60, y, "Name " + std::to_string(y)) + at(300, y, std::to_string(y) + ".50") +
               "ET 60 " + std::to_string(y - 12) + " 0.6 0.6 re f 0.6 w [1 1] 0 d 60.6 " + std::to_string(y - 12) +
               ".3 m 339.4 " + std::to_string(y - 12) + ".3 l S 339.4 " + std::to_string(y - 12) + " 0.6 0.6 re f ";
  const EditedPage edited(letterPage(content));
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(edited.page(), {62, 702}, made), 0);
  // Counts the paths of each row by their height. The lines are at 688, 658, 628 and 598, and the
  // new one is at 568: (689 - 688) / 30 gives 0, and (689 - 568) / 30 gives 4. at() throws for
  // anything a row lower.
  std::array<int, 5> lines{};
  for (const DKVisual* each = edited.root()->first; each; each = dkVisGetNextInTree(each, edited.root()))
    if (each->kind == DKVisualKind::Path) ++lines.at(static_cast<std::size_t>((689 - each->bbox.bottom) / 30));
  EXPECT_EQ(lines, (std::array{3, 3, 3, 3, 3}));
}

// Word processors draw the sides of a box line by line, also beside the white between them.
TEST(SavedEdits, SidesOfABoxGoOnBesideANewLine) {
  std::string content = "BT /F 9 Tf " + at(60, 702, "Begins on Monday") + at(60, 676, "Lasts a week") + "ET ";
  // Each side is two pieces, from 712 to 686 and from there to 673, which meet without a gap.
  for (const char* x : {"54", "300"}) content += std::string(x) + " 686 0.5 26 re f " + x + " 673 0.5 13 re f ";
  const EditedPage edited(letterPage(content + "54 712 246.5 0.5 re f 54 672.5 246.5 0.5 re f"));
  Typed(edited, u"Lasts a week").Type(u"\nEnds on Sunday");
  double sides = 0;
  for (const DKVisual* each = edited.root()->first; each; each = dkVisGetNextInTree(each, edited.root()))
    if (each->kind == DKVisualKind::Path && each->bbox.width() < 1) sides += each->bbox.height();
  // Only the sides are narrower than a point. They were 26 + 13 high, and a new line needs at
  // least the 9 points of its letters on both of them.
  EXPECT_GT(sides, 2 * (26 + 13 + 9)) << "a line more, without a gap";
}

// Word processors paint such a shadow as a picture, which shows the old words.
TEST(SavedEdits, ChangedWordsKeepASoftShadow) {
  PdfBuilder pdf = letterPage("q 63 0 0 40 52 686 cm /I Do Q BT /F 20 Tf " + at(60, 700, "Salad") + "ET",
                              std::string(kFonts) + "/XObject<</I 5 0 R>>");
  const std::string size = "/Type/XObject/Subtype/Image/Width 8/Height 5/BitsPerComponent 8/ColorSpace";
  // 8 by 5 pixels with three bytes each are 120, all of them black. What shows of the picture is
  // up to its mask.
  pdf.AddStream(size + "/DeviceRGB/SMask 6 0 R", std::string(120, '\0'));
  std::string soft(40, '\0');
  // The mask has 8 pixels in a row, so 17 is the second one of the third row. Six at half strength
  // leave a clear one at each end, and clear rows above and below.
  std::fill_n(&soft[17], 6, '\x80');
  pdf.AddStream(size + "/DeviceGray", soft);
  EditedPage edited(pdf);
  ASSERT_EQ(edited.Tree(), "IT");
  Typed(edited, u"Salad").Type(u" Niz");
  edited.SaveAndReopen(false);
  // The second edit knows only the saved page, so it has to find the shadow again in what the
  // first one left.
  Typed(edited, u"Niz").Type(u"za");
  std::string texts;
  for (const DKVisual* each = edited.root()->first; each; each = each->next)
    if (const istr letters = vnkVisualGetLetters(each); !letters.empty())
      texts += istrtoUTF8(letters) + (each->gstate->fillAlpha < 1 ? " below " : "");
  // The picture has given way to a text of lower opacity, drawn before the words and changed along
  // with them. The letters come without their spaces.
  EXPECT_EQ(texts, "SaladNizza below SaladNizza");
}

// Browsers paint it through a mask, below words that can't be seen. These may have a font of their own.
TEST(SavedEdits, SoftShadowsOfBrowsersLeaveNothingBehind) {
  const auto line = [](int x, int y, const std::string& words) {
    const std::string shadow = "/M gs " + std::to_string(x - 2) + " " + std::to_string(y - 6) + " 200 26 re f /N gs ";
    return shadow + "BT /G 20 Tf " + at(x, y, words) + "ET /A gs BT /F 20 Tf " + at(x, y, words) + "ET ";
  };
  PdfBuilder pdf = letterPage(line(60, 700, "Salad with olives") + line(60, 676, "and nuts"),
                              "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>"
                              "/G<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>>>"
                              "/ExtGState<</N<</ca 0/SMask/None>>/A<</ca 1>>/M<</SMask<</S/Luminosity/G 5 0 R>>>>>>");
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 612 792]/Group<</S/Transparency/CS/DeviceGray>>",
                "0.3 g 0 0 612 792 re f");
  EditedPage edited(pdf);
  Typed typed(edited, u"olives");
  // The same Typed goes on from word to word, so each edit meets what the last one has made of the
  // shadow.
  for (const char16_t* more : {u" and", u" feta", u" cheese"}) typed.Type(more);
  edited.SaveAndReopen(false);
  int soft = 0;
  std::string seen;
  for (const DKVisual* each = edited.root()->first; each; each = dkVisGetNextInTree(each, edited.root())) {
    // A masked path left from either line would count here. Unseen copies aren't added to `seen`,
    // so each word must turn up there once.
    soft += each->kind == DKVisualKind::Path && each->gstate->softMask;
    if (each->kind == DKVisualKind::Text && each->gstate->fillAlpha > 0) seen += istrtoUTF8(vnkVisualGetLetters(each));
  }
  EXPECT_EQ(soft, 0);
  EXPECT_EQ(seen, "Saladwitholivesandfetacheeseandnuts");
}

TEST(SavedEdits, ASoftGroundStaysBelowUnseenWordsAmongOthers) {
  PdfBuilder pdf = letterPage("/M gs 50 400 400 300 re f /N gs BT /F 12 Tf " + at(70, 660, "News of today") +
                                  "ET /A gs BT /F 12 Tf " + at(70, 600, "Unseen") + "ET",
                              "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"
                              "/ExtGState<</N<</SMask/None>>/A<</ca 0>>/M<</SMask<</S/Luminosity/G 5 0 R>>>>>>");
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 612 792]/Group<</S/Transparency/CS/DeviceGray>>",
                "0.3 g 0 0 612 792 re f");
  const EditedPage edited(pdf);
  // The first thing on the page is the masked ground. It lies below "Unseen" but also below words
  // that can be seen, so it must not pass for the shadow of a text.
  EXPECT_EQ(vnkGetTextOfShadow(edited.page(), edited.root()->first), nullptr);
}
