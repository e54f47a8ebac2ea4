// Annotations whose file gives them no appearance are drawn all the same.
#include <gtest/gtest.h>

#include "dkd/document/dksettings.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkstamp.h"
#include "rip/rip.h"
#include "tests/support/drawnpage.h"
#include "tests/support/tempfolder.h"

namespace {

// Draws small PDF pages and checks colours at chosen points, to see how annotations look when
// their file brings no picture for them. Most tests hand the annotations to this function as PDF
// source; it wraps them into a page 200 wide and 100 high and returns the drawing. Points are
// given on the page as it is shown, with y growing upwards, so a page with /Rotate 90 is 100 wide
// and 200 high. Settings such as the stamp folder and the translation aren't passed in but reach
// the drawing through dkSettings, so they must be set before it is made.
DrawnPage draw(const std::string& annots, const std::string& pageKeys = "") {
  PdfBuilder pdf;
  pdf.Add("<</Type/Catalog/Pages 2 0 R>>");
  pdf.Add("<</Type/Pages/Kids[3 0 R]/Count 1>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]" + pageKeys + "/Annots[" + annots + "]>>");
  return DrawnPage(pdf);
}

}  // namespace

TEST(AnnotLooks, NotesShowTheirIconInTheirColour) {
  // Four notes: one with a rectangle of no size and a prefixed icon name, one without a colour,
  // one with the Hidden flag, and one whose appearance dictionary is there but empty.
  const DrawnPage page = draw(
      "<</Subtype/Text/Name/SHParagraph/C[0 1 0]/Rect[10 34 10 34]>>"
      "<</Subtype/Text/Name/NewParagraph/Rect[50 14 70 34]>>"
      "<</Subtype/Text/Name/Paragraph/F 2/Rect[90 10 110 30]>>"
      "<</Subtype/Text/Name/Paragraph/AP<<>>/Rect[130 10 150 30]>>");
  ASSERT_TRUE(page.ok());
  EXPECT_EQ(page.At(13.5, 13.5), "00FF00") << "hangs from its upper left corner in its own size";
  EXPECT_EQ(page.At(53.5, 30.5), "FFFFFF") << "white without a colour";
  // Colours are compared as text. Digits sort before letters, so a smaller string means a darker
  // red part here, which is enough to tell the outline from white.
  EXPECT_LT(page.At(51, 20), "AAAAAA") << "but there";
  EXPECT_EQ(page.At(93.5, 13.5), "FFFFFF") << "hidden";
  EXPECT_EQ(page.At(133.5, 13.5), "FFFFFF") << "an appearance without a picture is meant to be empty";
}

TEST(AnnotLooks, StampsFillTheirRectangleUpright) {
  const std::string stamp = "<</Subtype/Stamp/C[1 0 0]/Rect[0 0 200 100]/Name/";
  const DrawnPage approved = draw(stamp + "Approved>>"), prefixed = draw(stamp + "SBApproved>>");
  const DrawnPage unknown = draw(stamp + "Whatever>>"), confidential = draw(stamp + "Confidential>>");
  EXPECT_EQ(approved.Difference(prefixed), 0);
  // A stamp without a name counts as Draft, the default of the PDF format.
  EXPECT_EQ(draw("<</Subtype/Stamp/C[1 0 0]/Rect[0 0 200 100]>>").Difference(draw(stamp + "Draft>>")), 0);
  // A name that nobody knows gets the look of Confidential, and the next check makes sure that
  // this look differs from another stamp's.
  EXPECT_EQ(unknown.Difference(confidential), 0);
  EXPECT_GT(approved.Difference(confidential), 100);
  EXPECT_EQ(approved.At(2.5, 50), "FF0000") << "the frame";

  // As it is shown, this page is 100 wide: so is the stamp.
  EXPECT_EQ(draw(stamp + "Approved>>", "/Rotate 90").At(1.5, 100), "FF0000");
}

TEST(AnnotLooks, StampsOfTheUserComeFromTheirFolder) {
  const TempFolder folder;
  folder.write("Mine.pdf", PdfBuilder::Page("0 0 1 rg 50 20 100 50 re f").File());
  const DKSettingsScope settings;
  dkSettings().userStampFolder = folder.path();
  const std::string stamp = "<</Subtype/Stamp/C[1 0 0]/Rect[0 0 200 100]/Name/";
  // The drawn box is 100 by 50 on its page. Upright it is doubled to fill 200 by 100; on the
  // turned page it has a width of 100 to fill, keeps its size and leaves the rest white.
  const DrawnPage mine = draw(stamp + "Mine>>"), turned = draw(stamp + "Mine>>", "/Rotate 90");
  EXPECT_EQ(mine.At(2, 50), "0000FF") << "what the page shows fills the rectangle";
  EXPECT_EQ(mine.At(198, 98), "0000FF");
  EXPECT_EQ(turned.At(2, 100), "0000FF") << "as wide as the page that lies";
  EXPECT_EQ(turned.At(50, 20), "FFFFFF");
  PdfBuilder lying = PdfBuilder::Page("1 0 0 rg 50 20 50 50 re f 0 0 1 rg 100 20 50 50 re f");
  // Red lies left of blue in the file. A quarter turn clockwise brings the left side to the top,
  // and the result is 50 wide and 100 high, so it stands in the middle of the rectangle.
  lying.Replace(3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Contents 4 0 R/Rotate 90>>");
  folder.write("Lying.pdf", lying.File());
  const DrawnPage upright = draw(stamp + "Lying>>");
  EXPECT_EQ(upright.At(100, 90), "FF0000") << "turned as the stamp's page is shown: red above blue";
  EXPECT_EQ(upright.At(100, 10), "0000FF");
  const DrawnPage confidential = draw(stamp + "Confidential>>");
  // In a PDF name #2F is a slash, so the last two would be paths that leave the stamp folder. They
  // have to look like an unknown name.
  for (const char* name : {"Other", "..#2FMine", "#2Fetc#2Fpasswd"})
    EXPECT_EQ(draw(stamp + name + ">>").Difference(confidential), 0) << name;
}

TEST(AnnotLooks, CaptionsAreInTheLanguageOfTheInterface) {
  const std::string stamp = "<</Subtype/Stamp/C[1 0 0]/Rect[0 0 200 100]/Name/Draft>>";
  const DrawnPage english = draw(stamp);
  const DKSettingsScope settings;
  // Stands in for the interface's translations and changes a single caption; other texts come back
  // as they are.
  dkSettings().translate = [](const char* text) {
    return std::string(text == std::string("Draft") ? "Entwürfe" : text);
  };
  EXPECT_GT(draw(stamp).Difference(english), 100);
  const istr caption = dkStampGetCaption(*dkStampFind("SBDraft"));
  // The capitals are made after the translation, and the umlaut has to follow too.
  EXPECT_EQ(caption, u"ENTWÜRFE");
}

TEST(AnnotLooks, NotesKeepTheirSizeAndDarkenWhenPressed) {
  PdfBuilder pdf = PdfBuilder::Page("");
  pdf.Replace(3,
              "<</Type/Page/Parent 2 0 R/Annots[<</Subtype/Text/Name/Paragraph/F 28/C[0 1 0]/Rect[20 60 41 84]>>]>>");
  const TempFolder folder;
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpen(folder.write("note.pdf", pdf.File()), {}, doc), 0);
  DKPage* page = dkDocGetPage(doc.get(), 0);
  RipParams params;
  params.page = page;
  std::unique_ptr<RipSurface> surface;
  const auto redAt = [&](int x, int y) {
    EXPECT_EQ(ripRender(params, surface), 0);
    // Rows of the surface count from the top, while the page counts from the bottom and is 100
    // high.
    return surface->at(x, 100 - y)[0];
  };
  EXPECT_LT(redAt(39, 63), 100);
  // At this zoom the icon covers a third of its 21 by 24 points, measured from the upper left
  // corner (20,84): x from 20 to 27 and y from 76 to 84. So (39,63) turns white and (23,81) shows
  // the edge of the icon.
  params.annotView.zoom = 3;
  EXPECT_EQ(redAt(39, 63), 255);
  EXPECT_LT(redAt(23, 81), 200);
  // Back to full size, as the points tested from here on lie outside the small icon.
  params.annotView.zoom = 1;
  const DKDict* note = dkPageGetAnnot(page, 0);
  // Hits must follow the drawn size, not the rectangle in the file, or a click beside the small
  // icon would still find the note.
  EXPECT_TRUE(dkAnnotIsAt(page, note, {39, 62}, 1));
  EXPECT_FALSE(dkAnnotIsAt(page, note, {39, 62}, 3));
  EXPECT_TRUE(dkAnnotIsAt(page, note, {22, 82}, 3)) << "the upper left corner stays";

  ASSERT_TRUE(dkAnnotHasPressedLook(note));
  const auto green = [&] {
    EXPECT_EQ(ripRender(params, surface), 0);
    return surface->at(23, 100 - 64)[1];
  };
  EXPECT_EQ(green(), 255);
  // The pressed note is told by its pointer, so it must be the one from this page.
  params.annotView.pressed = note;
  EXPECT_LT(green(), 200);
}

TEST(AnnotLooks, MarkupFollowsItsQuads) {
  const std::string quad = "/Rect[20 40 120 60]/QuadPoints[20 60 120 60 20 40 120 40]";
  const DrawnPage highlight = draw("<</Subtype/Highlight/C[1 1 0]" + quad + ">>");
  EXPECT_EQ(highlight.At(60.5, 50.5), "FFFF00");
  EXPECT_EQ(highlight.At(130.5, 50.5), "FFFFFF");
  const DrawnPage struck = draw("<</Subtype/StrikeOut/C[0 0 1]" + quad + ">>");
  EXPECT_NE(struck.At(60.5, 50.5), "FFFFFF");
  // The stroke runs through the middle of the quad, at 50, and is too thin to reach this point.
  EXPECT_EQ(struck.At(60.5, 45.5), "FFFFFF");
  // Without /C the markup draws nothing.
  const DrawnPage colourless = draw("<</Subtype/Highlight" + quad + ">>");
  EXPECT_EQ(colourless.At(60.5, 50.5), "FFFFFF");
  // Damaged numbers draw nothing and do no harm.
  EXPECT_TRUE(draw("<</Subtype/Squiggly/C[0 0 1]/Rect[0 0 1 1]/QuadPoints[0 0 1e30 0 0 9 -1e30 9]>>").ok());
}

TEST(AnnotLooks, FieldsShowTheirValues) {
  const std::string field = "<</Subtype/Widget/FT/Tx/Rect[0 0 200 100]/DA(/Helv 40 Tf 0 0 1 rg)";
  const DrawnPage empty = draw(field + ">>"), left = draw(field + "/V(MM)>>"), right = draw(field + "/V(MM)/Q 2>>");
  EXPECT_EQ(empty.At(10.5, 50.5), "FFFFFF");
  // Looks along the middle of the field for pure blue, the colour in /DA. Two letters M of 40
  // points are about 67 wide, so they fit within 80 from either side.
  const auto inked = [](const DrawnPage& page, int from, int to) {
    for (int x = from; x < to; ++x) {
      if (page.At(x + 0.5, 50.5) == "0000FF") return true;
    }
    return false;
  };
  EXPECT_TRUE(inked(left, 0, 80));
  EXPECT_FALSE(inked(left, 100, 200));
  EXPECT_FALSE(inked(right, 0, 100));
  EXPECT_TRUE(inked(right, 120, 200));
  EXPECT_EQ(draw(field + "/MK<</BG[1 0 0]>>>>").At(100, 50), "FF0000");
  const std::string list =
      "<</Subtype/Widget/FT/Ch/Rect[0 0 200 100]/DA(/Helv 40 Tf 0 0 1 rg)/Opt[[(a)(MM)](b)]/V(a)>>";
  EXPECT_TRUE(inked(draw(list), 0, 80)) << "as the list names it";

  const std::string box = "<</Subtype/Widget/FT/Btn/Rect[50 0 150 100]/AS/";
  EXPECT_EQ(draw(box + "Off>>").At(100, 50), "FFFFFF");
  // The file has no picture for this state, so the mark has to be drawn from the name in /AS.
  EXPECT_NE(draw(box + "Yes>>").At(100, 50), "FFFFFF");
  // Flag 32768 makes the button a radio button, whose dot covers the centre.
  EXPECT_EQ(draw("<</Subtype/Widget/FT/Btn/Ff 32768/AS/Yes/Rect[50 0 150 100]>>").At(100, 50), "000000");
}

// Buttons without looks are told apart by their places, in one field or in several of one name.
TEST(AnnotLooks, OnlyOneOfSeveralRadioButtonsIsOn) {
  for (const bool field : {true, false}) {
    // Either both buttons are kids of object 6, or each is a field of its own with the same name
    // and value. The value 1 counts from zero and so means the second button.
    const std::string own = field ? "/Parent 6 0 R" : "/FT/Btn/Ff 32768/T(r)/V/1";
    PdfBuilder pdf;
    pdf.Add("<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[" + std::string(field ? "" : "4 0 R 5 0 R") + "]>>>>");
    pdf.Add("<</Type/Pages/Kids[3 0 R]/Count 1>>");
    pdf.Add("<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Annots[4 0 R 5 0 R]>>");
    pdf.Add("<</Subtype/Widget/Rect[0 0 100 100]" + own + ">>");
    pdf.Add("<</Subtype/Widget/Rect[100 0 200 100]" + own + ">>");
    pdf.Add("<</FT/Btn/Ff 32768/V/1/Kids[4 0 R 5 0 R]>>");
    const DrawnPage page(pdf);
    EXPECT_EQ(page.At(50, 50), "FFFFFF") << own;
    EXPECT_EQ(page.At(150, 50), "000000") << own;
  }
}

TEST(AnnotLooks, ALineHasItsWordsInAGapOrAbove) {
  // The words are two letters with a wide space between them, so the middle of the gap has no ink
  // and shows white. The line runs from right to left.
  const std::string line = "<</Subtype/Line/C[1 0 0]/BS<</W 4>>/Rect[0 0 200 100]/L[190 50 10 50]/Contents(I        I)";
  const DrawnPage plain = draw(line + ">>"), within = draw(line + "/Cap true>>"),
                  above = draw(line + "/Cap true/CP/Top>>");
  EXPECT_EQ(plain.At(100, 50), "FF0000");
  EXPECT_EQ(within.At(100, 50), "FFFFFF");
  EXPECT_EQ(within.At(40, 50), "FF0000");
  EXPECT_EQ(above.At(100, 50), "FF0000");
  // Differs from the plain line although the line itself isn't broken, so the words must have been
  // drawn beside it.
  EXPECT_GT(above.Difference(plain), 0);
}

// The program that filled in the form has left the texts to the reader; the boxes it has drawn itself.
TEST(AnnotLooks, OldAppearancesOfTextsDoNotCountWhereTheFormSaysSo) {
  for (const bool asks : {false, true}) {
    PdfBuilder pdf;
    pdf.Add(std::string("<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[5 0 R 6 0 R]/NeedAppearances ") +
            (asks ? "true>>>>" : "false>>>>"));
    pdf.Add("<</Type/Pages/Kids[3 0 R]/Count 1>>");
    pdf.Add("<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Annots[5 0 R 6 0 R]>>");
    // Becomes object 4, the red picture that both fields use as their appearance.
    pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 100 100]", "1 0 0 rg 0 0 100 100 re f");
    pdf.Add("<</Subtype/Widget/FT/Tx/T(a)/V(new)/MK<</BG[0 0 1]>>/AP<</N 4 0 R>>/Rect[0 0 100 100]>>");
    pdf.Add("<</Subtype/Widget/FT/Btn/T(b)/AP<</N 4 0 R>>/Rect[100 0 200 100]>>");
    const DrawnPage page(pdf);
    // Near the corner, away from the letters: blue is the background of a field drawn anew, red
    // the old picture.
    EXPECT_EQ(page.At(5, 5), asks ? "0000FF" : "FF0000");
    EXPECT_EQ(page.At(150, 50), "FF0000");
  }
}
