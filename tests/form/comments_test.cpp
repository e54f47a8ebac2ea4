// Comments are made, moved, resized and restyled, and nothing else of them or their page changes.
#include <gtest/gtest.h>

#include "dkd/document/dksettings.h"
#include "dkd/form/dkannotdraw.h"
#include "dkd/form/dkannotitem.h"
#include "dkd/form/dkannotstyle.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dksave.h"
#include "global/vnkerror.h"
#include "tests/support/drawnpage.h"
#include "tests/support/tempfolder.h"

namespace {

// A page of 200 by 100 points.
class Comments : public ::testing::Test {
 protected:
  // Each test starts with a small grey square in the corner; those that need other annotations
  // open another file in its place.
  void SetUp() override { Open(PdfBuilder::Page("0.5 g 0 0 5 5 re f")); }
  // page_ belongs to doc_, so the two are always set together. Annotations taken from the document
  // before must not be used afterwards.
  void Open(const PdfBuilder& pdf) {
    ASSERT_EQ(dkDocOpen(folder_.write("in.pdf", pdf.File()), {}, doc_), 0);
    page_ = dkDocGetPage(doc_.get(), 0);
  }
  void OpenWith(const std::string& annots, const std::string& objects = "") {
    PdfBuilder pdf = PdfBuilder::Page("");
    pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Annots[" + annots + "]>>");
    // This becomes object 5, which annotations name as /N 5 0 R. Its line is red and covers 1 to 3
    // at the left, its fill is blue and its middle, from 4 to 6, green, so that one point tells
    // which colour has changed.
    pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 10 10]" + objects,
                  "1 0 0 RG 0 0 1 rg 2 w 2 2 6 6 re B 0 1 0 rg 4 4 2 2 re f");
    Open(pdf);
  }
  DKDict* Add(const DKNewComment& comment) {
    DKDict* annot = dkAnnotItemNew(page_, comment);
    EXPECT_TRUE(annot);
    return annot;
  }
  // Left edge at x 20, its line covering 18 to 22, no fill, and the colour that new comments get,
  // which the tests expect to be red.
  DKDict* AddSquare() {
    DKNewComment square;
    square.subtype = DKN.Square;
    square.rect = {60, 20, 20, 100};
    square.lineWidth = 4;
    return Add(square);
  }
  // The page is drawn anew for each point, so this shows the present state without saving.
  std::string At(double x, double y) { return DrawnPage(doc_.get(), 1).At(x, y); }
  // As it stands in the saved file, with that open in place of the old one.
  DKDict* Saved(int index = 0) {
    // The document is replaced, so annotation pointers from before the call are no longer good;
    // callers go on with the one returned.
    EXPECT_EQ(dkDocSave(doc_.get(), folder_.file("out.pdf")), 0);
    EXPECT_EQ(dkDocOpen(folder_.file("out.pdf"), {}, doc_), 0);
    page_ = dkDocGetPage(doc_.get(), 0);
    return dkPageGetAnnot(page_, index);
  }

  const TempFolder folder_;
  std::unique_ptr<DKDoc> doc_;
  DKPage* page_ = nullptr;
};

Rect rectOf(const DKDict* annot) {
  Rect rect;
  EXPECT_TRUE(dkAnnotGetRect(annot, rect));
  return rect;
}

}  // namespace

TEST_F(Comments, ShapesAreDrawnWhereTheyWereMade) {
  AddSquare();
  DKDict* square = Saved();
  EXPECT_EQ(At(20, 40), "FF0000") << "its line lies on the rectangle that was drawn";
  EXPECT_EQ(At(60, 40), "FFFFFF");
  // Half of the line lies outside the rectangle that was asked for, so the annotation needs a
  // larger one. The inner rectangle has to lead back to 20 and 60.
  const Rect inner = dkAnnotGetInnerRect(square, rectOf(square));
  EXPECT_NEAR(inner.left, 20, 0.01) << "and another look would lie there too";
  EXPECT_NEAR(inner.top, 60, 0.01);
}

TEST_F(Comments, AStyleChangesWhatItIsAboutAndNothingElse) {
  DKDict* square = AddSquare();
  ASSERT_EQ(dkAnnotItemSetContents(page_, square, u"żółć"), 0);
  ASSERT_EQ(dkAnnotItemSetStrokeColour(page_, square, {0, 0, 1}), 0);
  EXPECT_EQ(At(20, 40), "0000FF");
  EXPECT_EQ(At(60, 40), "FFFFFF");
  ASSERT_EQ(dkAnnotItemSetFillColour(page_, square, DKRGB{0, 1, 0}), 0);
  EXPECT_EQ(At(60, 40), "00FF00");
  EXPECT_EQ(At(20, 40), "0000FF");
  ASSERT_EQ(dkAnnotItemSetLineWidth(page_, square, 10), 0);
  // A line of 10 around x 20 covers 15 to 25, where one of 4 covered 18 to 22. The annotation's
  // rectangle has to grow with it.
  EXPECT_EQ(At(16.5, 40), "0000FF") << "wider to both sides, and not cut off";
  EXPECT_EQ(At(23.5, 40), "0000FF");
  ASSERT_EQ(dkAnnotItemSetOpacity(page_, square, 0.5), 0);
  // Half green over white keeps the green part at FF, while the red part is no longer 00 as it was
  // with full green.
  EXPECT_EQ(At(60, 40).substr(2, 2), "FF");
  EXPECT_NE(At(60, 40).substr(0, 2), "00");
  square = Saved();
  ASSERT_EQ(dkAnnotItemSetOpacity(page_, square, 1), 0);
  // An empty colour means no fill, unlike white: the page shows through again.
  ASSERT_EQ(dkAnnotItemSetFillColour(page_, square, {}), 0);
  EXPECT_EQ(At(60, 40), "FFFFFF");
  EXPECT_EQ(At(20, 40), "0000FF");
  EXPECT_EQ(dkAnnotGetContents(square), u"żółć");
}

TEST_F(Comments, ResizingKeepsTheWidthOfLines) {
  DKDict* square = AddSquare();
  const Rect rect = rectOf(square);
  // Top and right move, left and bottom stay: the right line goes from x 100 to 160, the upper one
  // from 60 to 90.
  ASSERT_EQ(dkAnnotItemSetRect(page_, square, {rect.top + 30, rect.left, rect.bottom, rect.right + 60}), 0);
  EXPECT_EQ(At(160, 50), "FF0000");
  // The line covers 158 to 162. A look that was only stretched, some 1.7 times, would make it
  // nearly 7 wide and reach 157.
  EXPECT_EQ(At(157, 50), "FFFFFF");
  EXPECT_EQ(At(163, 50), "FFFFFF");
  EXPECT_EQ(At(90, 90), "FF0000");
  // However small, there is something left of it.
  ASSERT_EQ(dkAnnotItemSetRect(page_, square, {10, 10, 10, 10}), 0);
  EXPECT_GT(rectOf(square).width(), 4);

  DKNewComment line;
  line.subtype = dkNameCreate("Line");
  line.strokes = {{{50, 20}, {50, 80}}};
  DKDict* upright = Add(line);
  const Rect narrow = rectOf(upright);
  // Moving the left side by 20 and the right one by 60 moves the middle by 40, so x goes from 50
  // to 90. The points have no width of their own from which a scale could be worked out.
  ASSERT_EQ(dkAnnotItemSetRect(page_, upright, {narrow.top, narrow.left + 20, narrow.bottom, narrow.right + 60}), 0);
  const std::vector<std::vector<Point>> strokes = dkAnnotGetStrokes(upright);
  EXPECT_NEAR(strokes[0][0].x, 90, 0.01) << "what has no width is only moved";
  EXPECT_NEAR(strokes[0][1].y, 80, 0.01);
}

TEST_F(Comments, ArrowHeadsKeepTheirProportions) {
  OpenWith("<</Subtype/Line/C[1 0 0]/BS<</W 2>>/Rect[10 40 60 60]/L[20 50 50 50]/LE[/None/ClosedArrow]>>");
  DKDict* arrow = dkPageGetAnnot(page_, 0);
  // The file brings no look for the arrow, so one is written first. Its rectangle is read after
  // that, as it stands when the resizing starts.
  ASSERT_EQ(dkAnnotItemWriteAppearance(page_, arrow), 0);
  const Rect rect = rectOf(arrow);
  ASSERT_EQ(dkAnnotItemSetRect(page_, arrow, {rect.top, rect.left, rect.bottom, rect.right + 100}), 0);
  // The line used to end at x 50, so the shaft has grown even though the head has not.
  EXPECT_EQ(At(100, 50), "FF0000");
  EXPECT_EQ(At(125, 53), "FFFFFF") << "a head three times as long would reach there";
}

// The look is blue though the comment says yellow.
TEST_F(Comments, MarksGoWithTheirLines) {
  PdfBuilder pdf = PdfBuilder::Page("");
  pdf.Replace(3,
              "<</Type/Page/Parent 2 0 R/Annots[<</Subtype/Highlight/C[1 1 0]/Rect[20 40 120 80]"
              "/QuadPoints[20 80 120 80 20 62 120 62 20 58 60 58 20 40 60 40]/AP<</N 5 0 R>>>>]>>");
  // Put at 20, 40 by the Rect, the two areas lie exactly on the two quads: 20 to 120 above and 20
  // to 60 below.
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 100 40]", "0 0 1 rg 0 22 100 18 re 0 0 40 18 re f");
  Open(pdf);
  const DrawnPage before(doc_.get(), 1);
  // One matrix for each line, in the order of the QuadPoints. The upper line goes to 25 to 125,
  // the lower one to 85 to 125.
  const std::vector<DKMatrix> there = {dkMatrixTranslation(5, 0), dkMatrixTranslation(65, 0)},
                              back = {dkMatrixTranslation(-5, 0), dkMatrixTranslation(-65, 0)};
  ASSERT_EQ(dkAnnotItemMoveLines(page_, dkPageGetAnnot(page_, 0), there), 0);
  DKDict* annot = Saved();
  // The first three points lie in the moved lines, and 22 is left of the upper one by now. Blue
  // shows that the parts of the old look were moved and not drawn anew from the yellow of C.
  EXPECT_EQ(At(122, 70) + At(122, 50) + At(88, 50) + At(22, 70), "0000FF0000FF0000FFFFFFFF");
  EXPECT_EQ(At(82, 50), "FFFFFF");
  ASSERT_EQ(dkAnnotItemMoveLines(page_, annot, back), 0);
  EXPECT_LE(before.Difference(DrawnPage(doc_.get(), 1)), 3);
}

// Two comments share one look, of which another program knows more than we do.
TEST_F(Comments, LooksOfOthersAreChangedNotReplaced) {
  OpenWith(
      "<</Subtype/Square/C[1 0 0]/IC[0 0 1]/BS<</W 2>>/X 7/NM(a)/Rect[10 10 20 20]/AP<</N 5 0 R>>>>"
      "<</Subtype/Square/C[1 0 0]/IC[0 0 1]/BS<</W 2>>/Rect[50 10 60 20]/AP<</N 5 0 R>>>>");
  // Both squares name object 5, so the first one needs a look of its own before its colour
  // changes.
  ASSERT_EQ(dkAnnotItemSetStrokeColour(page_, dkPageGetAnnot(page_, 0), {1, 1, 0}), 0);
  const DKDict* first = Saved();
  // With the corner at 10, the point 12 is 2 in the look, on the line; 15 is 5, in the middle;
  // 13.5 is 3.5, in the fill between them. At 52 the second square shows its line in the same way.
  EXPECT_EQ(At(12, 15), "FFFF00");
  EXPECT_EQ(At(15, 15), "00FF00") << "what has a colour of its own";
  EXPECT_EQ(At(13.5, 13.5), "0000FF");
  EXPECT_EQ(At(52, 15), "FF0000") << "the other comment";
  EXPECT_EQ(dkDictGetInt(first, dkNameCreate("X")), 7);
  EXPECT_EQ(dkDictGet(first, DKN.NM).asString(), "a");
  EXPECT_NE(first->ref, 0u) << "what stood in the list of the page is an object by now";
}

// The default appearance names another font, size and colour than the box shows, as in files of several programs.
TEST_F(Comments, NewTextOfABoxIsSetLikeTheOldOne) {
  PdfBuilder pdf = PdfBuilder::Page("");
  pdf.Replace(3,
              "<</Type/Page/Parent 2 0 R/Annots[<</Subtype/FreeText/DA(0 g /Cour 8 Tf)/RC(<p>Hi</p>)/Rect[20 40 60 60]"
              "/AP<</N 5 0 R>>>>]>>");
  pdf.AddStream(
      "/Type/XObject/Subtype/Form/BBox[0 0 40 20]/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"
      ">>",
      "BT 0 1 0 rg /F 20 Tf 0 4 Td (Hi) Tj ET");
  Open(pdf);
  DKDict* box = dkPageGetAnnot(page_, 0);
  EXPECT_EQ(dkAnnotItemGetShownText(page_, box), u"Hi") << "it stands nowhere else";
  // The second text starts from the look and the DA that the first one wrote, so the style must
  // survive more than one change.
  for (const char16_t* text : {u"Hi there", u"Hi there, you"}) ASSERT_EQ(dkAnnotItemSetContents(page_, box, text), 0);
  EXPECT_EQ(dkDictGet(box, DKN.DA).asString(), "/Helvetica 20 Tf 0 1 0 rg");
  // In Helvetica the letters of "Hi there, you" are 5.669 times the size wide in all, which is
  // 113.4 at 20 points. The box was 40 wide and has grown with its line.
  EXPECT_NEAR(rectOf(box).width(), 113.4, 1) << "text without a frame goes on in its line";
  EXPECT_NEAR(rectOf(box).height(), 20, 5);
  ASSERT_EQ(dkAnnotItemSetContents(page_, box, u"Hi there, you who read this"), 0);
  // This text is some 238 points long, but from x 20 the page has only 180 left, so it breaks and
  // the box grows in height.
  EXPECT_LE(rectOf(box).right, 200) << "but not off the page";
  EXPECT_GT(rectOf(box).height(), 40);
}

TEST_F(Comments, WordsThatStandInTheLookOnlyStayApart) {
  PdfBuilder pdf = PdfBuilder::Page("");
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Annots[<</Subtype/FreeText/Rect[20 40 60 70]/AP<</N 5 0 R>>>>]>>");
  pdf.AddStream(
      "/Type/XObject/Subtype/Form/BBox[0 0 40 30]/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"
      ">>",
      "BT /F 10 Tf 0 18 Td (One) Tj 0 -12 Td (two) Tj ET");
  Open(pdf);
  // Neither string has a blank in it; the step of 12 points down between them has to part the
  // words.
  EXPECT_EQ(dkAnnotItemGetShownText(page_, dkPageGetAnnot(page_, 0)), u"One two");
}

TEST_F(Comments, MovingChangesPlacesOnly) {
  DKNewComment ink;
  ink.subtype = dkNameCreate("Ink");
  ink.strokes = {{{20, 20}, {40, 40}, {60, 20}}};
  ink.popup = DKPopup{{90, 100, 40, 150}, true};
  DKDict* annot = Add(ink);
  // A copy, taken before the move, to compare with. A look is fitted into the Rect when it is
  // drawn, so moving the Rect is enough and the look itself need not be written again.
  const DKObj look = *dkDictFind(dkDictGetDict(annot, DKN.AP), DKN.N);
  ASSERT_EQ(dkAnnotItemMove(page_, annot, 30, 10), 0);
  EXPECT_NEAR(dkAnnotGetStrokes(annot)[0][1].x, 70, 0.001);
  EXPECT_TRUE(dkObjEqual(look, *dkDictFind(dkDictGetDict(annot, DKN.AP), DKN.N)));
  ASSERT_TRUE(dkAnnotItemGetPopup(annot));
  // The window moves along, from 100 to 130.
  EXPECT_EQ(dkAnnotItemGetPopup(annot)->box.left, 130);
}

// Most files have the corners in one of three orders, and some a quad for each letter.
TEST_F(Comments, MarkedTextIsReadInWhateverOrderItsCornersStand) {
  const std::pair<const char*, const char*> cases[] = {
      {"10 30 110 30 10 10 110 10", "rows from the top"},
      {"10 10 110 10 10 30 110 30", "rows from below"},
      {"10 10 10 30 110 10 110 30", "columns"},
      {"10 10 110 10 110 30 10 30", "round"},
      {"10 10 10 30 20 10 20 30 20 10 20 30 30 10 30 30", "letters"},
  };
  for (const auto& [points, what] : cases) {
    OpenWith("<</Subtype/Underline/Rect[10 10 110 30]/QuadPoints[" + std::string(points) + "]>>");
    // Whatever the order in the file, p[0] is the lower left corner, p[1] the upper left one and
    // p[3] the lower right one.
    const Quad quad = dkAnnotGetMarkedQuads(dkPageGetAnnot(page_, 0))[0];
    EXPECT_TRUE(pointsEqual(quad.p[0], {10, 10})) << what;
    EXPECT_TRUE(pointsEqual(quad.p[1], {10, 30})) << what;
    EXPECT_EQ(quad.p[3].y, 10) << what;
    // Only "greater" is asked for, as the right side is 110 for a whole line but nearer where each
    // letter has its quad.
    EXPECT_GT(quad.p[3].x, 10) << what;
  }
}

TEST_F(Comments, StampsKeepTheirHeightWhenTheyAreExchanged) {
  DKNewComment stamp;
  stamp.subtype = DKN.Stamp;
  stamp.name = "Sold";
  stamp.rect = {80, 10, 50, 100};
  DKDict* annot = Add(stamp);
  const Rect before = rectOf(annot);
  ASSERT_EQ(dkAnnotItemSetIconName(page_, annot, "NotForPublicRelease"), 0);
  const Rect after = rectOf(annot);
  // Height and left side stay, and the width follows from the shape of the new stamp, which is
  // much longer because of its name.
  EXPECT_NEAR(after.height(), before.height(), 0.1);
  EXPECT_NEAR(after.left, before.left, 0.1);
  EXPECT_GT(after.width(), 2 * before.width());
}

TEST_F(Comments, StampsOfTheUserGoIntoTheFile) {
  folder_.write("Mine.pdf", PdfBuilder::Page("0 0 1 rg 50 20 100 50 re f").File());
  DKNewComment stamp;
  stamp.subtype = DKN.Stamp;
  // The name is that of the file in the stamp folder, without its ending.
  stamp.name = "Mine";
  stamp.rect = {80, 10, 30, 110};
  {
    // The folder is set within this block only. Saving and drawing come after it, so the stamp has
    // to be found in the document itself.
    const DKSettingsScope settings;
    dkSettings().userStampFolder = folder_.path();
    Add(stamp);
  }
  Saved();
  // The middle of the stamp's rectangle: halfway from 10 to 110 and from 30 to 80.
  EXPECT_EQ(At(60, 55), "0000FF") << "whoever has no such stamp sees it too";
}

TEST_F(Comments, DashesAreThoseOfTheFile) {
  const struct {
    const char *style, *at30, *at40;
  } cases[] = {{"/BS<</W 4/S/D/D[15 10]>>", "FF0000", "FFFFFF"},
               {"/BS<</W 4/S/D/D[0 5]>>", "FFFFFF", "FFFFFF"},
               {"/BS<</W 4/S/D/D[0 0]>>", "FF0000", "FF0000"},
               {"/BS<</W 4/S/S/D[15 10]>>", "FF0000", "FF0000"},
               {"/Border[0 0 4[15 10]]", "FF0000", "FFFFFF"}};
  for (const auto& each : cases) {
    OpenWith(std::string("<</Subtype/Line/C[1 0 0]/Rect[10 40 100 60]/L[20 50 90 50]") + each.style + ">>");
    // The line starts at 20, so [15 10] draws up to 35 and leaves a gap up to 45: 30 is red and 40
    // white. Dashes of no length with gaps show nothing, two zeros would never get on and give a
    // full line, and with style S the dashes are not used.
    EXPECT_EQ(At(30, 50), each.at30) << each.style;
    EXPECT_EQ(At(40, 50), each.at40) << each.style;
  }
}

TEST_F(Comments, RepliesOutliveWhatTheyAnswer) {
  DKDict* square = AddSquare();
  DKNewComment note;
  note.subtype = DKN.Text;
  note.popup = DKPopup{{90, 100, 40, 150}, false};
  DKDict* reply = Add(note);
  dkDictPut(reply, dkNameCreate("IRT"), DKObj::Ref(square->ref));
  // The reply names the square through IRT. That entry has to go with the square, or it would
  // point at an object that is no longer there.
  ASSERT_EQ(dkAnnotItemDelete(page_, square), 0);
  EXPECT_GE(dkPageFindAnnot(page_, reply), 0);
  EXPECT_FALSE(dkDictFind(reply, dkNameCreate("IRT")));
  // It is no longer in the list of the page, so a second deletion fails and leaves an error, which
  // is cleared before the test goes on.
  EXPECT_NE(dkAnnotItemDelete(page_, square), 0) << "it is gone";
  vnkErrorClear();
  const int before = dkPageGetAnnotCount(page_);
  ASSERT_EQ(dkAnnotItemDelete(page_, reply), 0);
  EXPECT_EQ(dkPageGetAnnotCount(page_), before - 2) << "with its window";
}

TEST_F(Comments, DamagedOnesDoNoHarm) {
  std::string ink;
  // 300,000 points in one stroke, so work that grows faster than their number, or goes deeper with
  // each, would show here.
  for (int i = 0; i < 300'000; ++i) ink += "1 2 ";
  // Beside the long stroke these have list entries that are no strokes, coordinates of a billion,
  // rectangles without size, insets larger than the rectangle, a negative width and a quad whose
  // corners all coincide.
  OpenWith("<</Subtype/Ink/C[0 0 1]/Rect[0 0 0 0]/InkList[[" + ink +
           "][]5[1]]>>"
           "<</Subtype/Line/C[0 0 1]/Rect[-1e9 -1e9 1e9 1e9]/L[1e9 0 -1e9 0]/LE[/Circle/Nothing]>>"
           "<</Subtype/Square/C[0 0 1]/Rect[5 5 5 5]/AP<</N 4 0 R>>>>"
           "<</Subtype/Circle/C[0 0 1]/Rect[10 10 20 20]/RD[50 50 50 50]/BS<</W -5/S/D/D[0]>>>>"
           "<</Subtype/Highlight/C[0 0 1]/Rect[5 5 9 9]/QuadPoints[0 0 0 0 0 0 0 0]>>");
  EXPECT_TRUE(DrawnPage(doc_.get(), 1).ok());
  for (int i = 0; i < dkPageGetAnnotCount(page_); ++i) {
    DKDict* annot = dkPageGetAnnot(page_, i);
    // The results are not checked, as a call may well refuse such an annotation. What counts is
    // that each returns and that the page can still be drawn and saved.
    dkAnnotItemSetStrokeColour(page_, annot, {1, 0, 0});
    dkAnnotItemSetLineWidth(page_, annot, 1e9);
    dkAnnotItemSetRect(page_, annot, {20, 10, 10, 20});
    dkAnnotItemMove(page_, annot, 1, 1);
    vnkErrorClear();
  }
  EXPECT_TRUE(DrawnPage(doc_.get(), 1).ok());
  // Checks by itself that the file can be written and opened again.
  Saved();
}
