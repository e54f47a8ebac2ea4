// A text that would harm its page comes there in a more modest way, and nothing is left of that when it is deleted.
#include "corvan2/flow/net/framewhite.h"
#include "corvan2/flow/net/pageguard.h"
#include "corvan2/flow/net/torndrawings.h"
#include "dkd/form/dkannotlist.h"
#include "tests/corvan2/flowingpages.h"
#include "tests/layout/flowingpage.h"

TEST(ModestWays, WordsEndBeforeALineThatBeginsBehindThem) {
  const EditedPage edited(PdfBuilder::Page("0.4 w 45 42 m 150 42 l S BT /F 6 Tf 10 40 Td (Street) Tj ET", kFonts));
  const DrawnPage before(edited.doc(), 4);
  Typed typed(edited, u"Street");
  typed.Type(u" and Sons");
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_EQ(vnkPageCountHarm(edited.page()).Sum(), 0);
  typed.Delete(9);
  EXPECT_EQ(before.Difference(DrawnPage(edited.doc(), 4)), 0);
}

// The foot of the words would stand on it.
TEST(ModestWays, WordsEndBeforeAThickBarThatBeginsBehindThem) {
  const EditedPage edited(PdfBuilder::Page("1.5 w 45 40.3 m 150 40.3 l S BT /F 6 Tf 10 40 Td (Street) Tj ET", kFonts));
  const DrawnPage before(edited.doc(), 4);
  Typed typed(edited, u"Street");
  typed.Type(u" and Sons");
  EXPECT_TRUE(typed.HasRoom());
  const DKPageText text = vnkPageGetText(edited.page());
  EXPECT_LT(text.boxes[text.text.find(u"Sons") + 3].right, 45);
  typed.Delete(9);
  EXPECT_EQ(before.Difference(DrawnPage(edited.doc(), 4)), 0);
}

// An upright line parts a label from what stands beside it. It may run between two letters, and then crosses none.
TEST(ModestWays, ALabelStaysOnItsSideOfALine) {
  const EditedPage edited(PdfBuilder::Page(
      "0.4 w 60 10 m 60 60 l S BT /F 6 Tf 10 40 Td (Department) Tj 0 -7 Td (Revenue service with names) Tj ET",
      kFonts));
  const DrawnPage before(edited.doc(), 4);
  Typed typed(edited, u"Department");
  typed.Type(u" if any");
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_LT(std::stod(placeOf(edited.page(), u"any")), 55);
  typed.Delete(7);
  EXPECT_EQ(before.Difference(DrawnPage(edited.doc(), 4)), 0);
}

// The label of a box to tick stays at its height, though the next box stands between it and the next label.
TEST(ModestWays, ALabelOfABoxToTickStaysOnItsLine) {
  std::string boxes = "0.5 w ", texts = "BT /F 8 Tf ";
  for (const int base : {52, 40}) {
    const std::string row = std::to_string(base), foot = std::to_string(base - 1);
    boxes += "10 " + foot + " 9 9 re S 90 " + foot + " 9 9 re S ";
    texts += "1 0 0 1 22 " + row + " Tm (Partnership) Tj 1 0 0 1 101 " + row + " Tm (Trust) Tj ";
  }
  PdfBuilder pdf = letterPage(boxes + texts + "ET");
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + std::string(kFonts) +
                     ">>/Annots[<</Type/Annot/Subtype/Widget/FT/Tx/T(a)/Rect[10 5 90 15]>>]>>");
  const EditedPage edited(pdf);
  const std::string before = placeOf(edited.page(), u"Partnership");
  Typed typed(edited, u"Partnership");
  typed.Type(u" of them");
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_EQ(placeOf(edited.page(), u"Partnership of them"), before) << "on one line";
}

// No line can end in an amount, and what stands behind its blank keeps its place.
TEST(ModestWays, AnAmountThatIsTooLongKeepsToItsBlank) {
  const EditedPage edited(PdfBuilder::Page(
      "BT /F 6 Tf 10 40 Td (Fee is ______ % of the loan) Tj ET BT /F 6 Tf 33 40.5 Td (500) Tj ET", kFonts));
  const DrawnPage before(edited.doc(), 4);
  Typed typed(edited, u"500");
  typed.Type(u".000,00");
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_NE(placeOf(edited.page(), u"500.000,00"), "");
  EXPECT_EQ(vnkPageCountHarm(edited.page()).Sum(), 0);
  typed.Delete(7);
  EXPECT_EQ(before.Difference(DrawnPage(edited.doc(), 4)), 0);
}

// The frame of a number with its date is as wide as these, and nobody meant it to be.
TEST(ModestWays, DatesTakeTheWhiteBesideThemBeforeTheyBreak) {
  const EditedPage edited(
      PdfBuilder::Page("0.4 w 10 5 m 190 5 l S BT /F 6 Tf 10 80 Td (Number) Tj 0 -8 Td (Date) Tj 50 8 Td (30064443) Tj "
                       "0 -8 Td (7. May 2014) "
                       "Tj -50 -30 Td (Items) "
                       "Tj ET",
                       kFonts));
  const std::string items = placeOf(edited.page(), u"Items");
  const DrawnPage before(edited.doc(), 4);
  Typed typed(edited, u"7. May 2014");
  typed.Type(u" and later");
  EXPECT_NE(placeOf(edited.page(), u"2014 and later"), "");
  EXPECT_EQ(placeOf(edited.page(), u"Items"), items);
  typed.Delete(10);
  EXPECT_EQ(before.Difference(DrawnPage(edited.doc(), 4)), 0);
}

// Its frame gets a little wider for the first letters. They break after all when there are more, and the line that
// comes then counts like any other.
TEST(ModestWays, ATextThatWasWidenedMovesWhatIsBelowItWhenItBreaks) {
  PdfBuilder pdf = PdfBuilder::Page(
      "BT /F 8 Tf 20 240 Td (Trip) Tj /F 6 Tf 7 TL 0 -9 Td (We walked eleven long) Tj T* (miles on foot.) Tj "
      "0 -14 Td (More) Tj 0 -40 Td (Next week) Tj ET BT /F 8 Tf 120 240 Td (Sale) Tj /F 6 Tf 7 TL 0 -9 Td "
      "(We sold a lot of) Tj T* (cakes.) Tj 0 -14 Td (More) Tj ET 0.4 w 12 195 93 60 re S 112 195 85 60 re S",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 220 300]>>");
  const PaperPage edited(pdf);
  const auto heightOf = [&edited](istrview word) {
    const std::string place = placeOf(edited.page(), word);
    return std::stoi(place.substr(place.find(' ')));
  };
  const int more = heightOf(u"More"), next = heightOf(u"Next");
  Typed typed(edited, u"foot.");
  typed.Type(u" Tomorrow we rest");
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_EQ(heightOf(u"More"), more - 7);
  EXPECT_EQ(heightOf(u"Next"), next - 7);
}

// The upright lines of this table are drawn row by row, and none of them may come apart from the next.
TEST(ModestWays, ALongRemarkLeavesItsTableWhole) {
  std::string lines = "0.4 w ", texts = "BT /F 6 Tf ";
  for (int row = 0; row < 6; ++row) {
    const std::string bottom = std::to_string(80 - 10 * row), top = std::to_string(90 - 10 * row);
    for (const char* x : {"70", "130"}) lines += std::string(x) + " " + bottom + " m " + x + " " + top + " l S ";
    for (const char* x : {"10", "75", "135"})
      texts += "1 0 0 1 " + std::string(x) + " " + std::to_string(83 - 10 * row) + " Tm (" +
               std::to_string(1000 + row) + ") Tj ";
  }
  const EditedPage edited(PdfBuilder::Page(lines + texts + "ET", kFonts));
  const DrawnPage before(edited.doc(), 4);
  const VNKDrawingsBefore drawings(edited.page());
  Typed typed(edited, u"1002");
  const istr more = u" with a remark that is longer";
  typed.Type(more);
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_EQ(drawings.CountTorn(edited.page(), {}), 0);
  typed.Delete(more.size());
  EXPECT_EQ(before.Difference(DrawnPage(edited.doc(), 4)), 0);
}

// Neither the number of a line nor the white letters on a badge have room for a sentence, and nobody may write into the
// cells around them. The row of the number makes room for it, and those below stay whole.
TEST(ModestWays, WhatHasNoRoomGoesOnInTheNearestWhite) {
  std::string cells = "0.5 w ", texts = "BT /F 8 Tf ";
  for (int row = 0; row < 4; ++row) {
    const int bottom = 700 - 14 * row;
    for (const char* x : {"40 ", "64 ", "300 "})
      cells += x + std::to_string(bottom) +
               (*x == '6'   ? " 236 14 re S "
                : *x == '4' ? " 24 14 re S "
                            : " 120 14 re S ");
    texts += "1 0 0 1 43 " + std::to_string(bottom + 4) + " Tm (" + std::to_string(21 + row) + "a) Tj 1 0 0 1 67 " +
             std::to_string(bottom + 4) + " Tm (Credit for boats of kind " + std::to_string(row) + ") Tj ";
  }
  cells += "0 g 40 730 28 12 re f ";
  texts += "1 g 1 0 0 1 43 733 Tm (Part) Tj 0 g 1 0 0 1 75 733 Tm (Boats and harbours) Tj ET";
  PdfBuilder pdf = letterPage(cells + texts);
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + std::string(kFonts) +
                     ">>/Annots[<</Type/Annot/Subtype/Widget/FT/Tx/T(a)/Rect[302 702 418 712]>>]>>");
  for (const istrview word : {u"22a", u"Part"}) {
    const EditedPage edited(pdf);
    const DrawnPage before(edited.doc(), 2);
    const auto heightOf = [&edited](istrview of) {
      const std::string place = placeOf(edited.page(), of);
      return std::stoi(place.substr(place.find(' ')));
    };
    const int own = heightOf(word), next = heightOf(u"23a");
    Typed typed(edited, word);
    typed.Type(kSentence);
    EXPECT_TRUE(typed.HasRoom());
    EXPECT_EQ(vnkPageCountHarm(edited.page()).Sum(), 0) << istrtoUTF8(word);
    EXPECT_EQ(heightOf(u"23a") < next, word == u"22a");
    EXPECT_EQ(heightOf(u"23a"), heightOf(u"Credit for boats of kind 2"));
    EXPECT_NEAR(heightOf(kSentence.substr(kSentence.rfind(u' '))), own, 30) << "people see where it goes on";
    EXPECT_GE(typed.Size(), 8) << "its own letters stay as they were";
    typed.Delete(kSentence.size());
    EXPECT_EQ(before.Difference(DrawnPage(edited.doc(), 2)), 0) << istrtoUTF8(word);
  }
}

// Drawings are cut out close to their words, which may even begin a little beyond the edge.
TEST(ModestWays, AWordAtTheEdgeOfADrawingGrowsOnIt) {
  std::string words = "BT /F 8 Tf ";
  for (const std::string place : {"8", "20", "32", "44", "56"})
    words += "0 1 -1 0 " + place + " -1 Tm (Word" + place + ") Tj 0 1 -1 0 " + place + " 60 Tm (Other) Tj ";
  const EditedPage edited(PdfBuilder::Page(words + "ET 2 50 190 1 re f", kFonts));
  const DrawnPage before(edited.doc(), 4);
  Typed typed(edited, u"Word32");
  typed.Type(kSentence);
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_EQ(vnkPageCountHarm(edited.page()).Sum(), 0);
  typed.Delete(kSentence.size());
  EXPECT_EQ(before.Difference(DrawnPage(edited.doc(), 4)), 0);
}

// Some programs lay a shape under each text that nobody sees. It keeps no other text off.
TEST(ModestWays, ClearShapesAreWhite) {
  const std::string fonts = std::string(kFonts) + "/ExtGState<</N<</ca 0>>/A<</ca 1>>>>";
  const std::string shapes = "/N gs 12 8 176 40 re f 12 57 176 40 re f 42 48 146 9 re f /A gs ";
  const EditedPage edited(
      PdfBuilder::Page("0.5 w 10 6 180 92 re S " + shapes + "BT /F 6 Tf 20 50 Td (Core) Tj ET", fonts));
  const DrawnPage before(edited.doc(), 4);
  Typed typed(edited, u"Core");
  typed.Type(kSentence);
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_EQ(typed.Size(), 6);
  typed.Delete(kSentence.size());
  EXPECT_EQ(before.Difference(DrawnPage(edited.doc(), 4)), 0);
}

// The line of a printer outside the page has a white rim around each letter, and crop marks around all that are one
// path. Diagrams have coloured cells that are painted with no strength.
TEST(ModestWays, WhiteRimsAndClearFormsKeepNoTextOut) {
  std::string rims = "1 G 0.4 w ";
  for (int x = 10; x < 45; x += 4) rims += std::to_string(x) + " 50 m 1 54 2 54 " + std::to_string(x + 3) + " 50 c S ";
  for (const std::string& beneath :
       {"0 G 5 5 m 5 15 l 190 5 m 190 15 l 5 85 m 5 95 l 190 85 m 190 95 l S " + rims, std::string("/N gs /P Do ")}) {
    PdfBuilder pdf = PdfBuilder::Page(beneath + "/A gs BT /F 6 Tf 10 50 Td (14/09) Tj ET",
                                      std::string(kFonts) + "/ExtGState<</N<</ca 0>>/A<</ca 1>>>>/XObject<</P 5 0 R>>");
    pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 200 100]/Group<</S/Transparency>>",
                  "1 0 0 rg 26 48 20 9 re f 46 48 20 9 re f");
    const EditedPage edited(pdf);
    std::vector<DKTLStory*> stories;
    ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
    const DKTLStory& story = *stories.front();
    for (const Rect& drawn : vnkGalleyFindNeighbours(story, story.galleys.front()).drawn)
      EXPECT_FALSE(drawn.left > 5 && drawn.right < 190 && vnkStandsBeside(story.lines.front(), drawn)) << beneath;
  }
}

// Letter paper of pictures is no drawing that text has to keep off. Nor has a cell edges where its paragraphs
// are coloured once more.
TEST(ModestWays, GroundsOfOneColourAndLetterPaperAreWhite) {
  std::string text = "BT /F 8 Tf 10 TL 1 0 0 1 40 700 Tm ";
  for (int i = 0; i < 30; ++i) text += "(What the office says of line " + std::to_string(i) + " of the list.) Tj T* ";
  std::string paper;
  for (int strip = 0; strip < 28; ++strip) paper += "q 595 0 0 30 0 " + std::to_string(30 * strip) + " cm /P Do Q ";
  const std::string cell = "0.9 0.9 0.6 rg 300 500 60 60 re f 304 536 52 12 re f 0 g 0.5 w 300 500 60 60 re S ";
  PdfBuilder pdf = letterPage(paper + cell + text + "ET BT /F 8 Tf 306 539 Td (Port) Tj ET");
  const int picture =
      pdf.AddStream("/Type/XObject/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray", "\xff");
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</XObject<</P " + std::to_string(picture) +
                     " 0 R>>" + std::string(kFonts) + ">>>>");
  const EditedPage edited(pdf);
  Typed typed(edited, u"Port");
  typed.Type(u" and the harbour with ships");
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_EQ(typed.Size(), 8);
  EXPECT_EQ(placeOf(edited.page(), u"ships").substr(0, 1), "3") << "it stays in its cell";
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  for (const Rect& drawn : vnkGalleyFindNeighbours(*stories.front(), stories.front()->galleys.front()).drawn)
    EXPECT_LT(drawn.width(), 500) << "a strip of the paper";
}

// A form whose rows stand so close that a label has no room for another line: its row grows, and the white above the
// remark gives room for that. Rows stay whole, with their lines and fields, and the remark stays where it is.
TEST(ModestWays, ARowGrowsIntoTheWhiteBelowTheForm) {
  std::string lines = "0.5 w ", texts = "BT /F 8 Tf ", fields;
  for (int row = 0; row < 6; ++row) {
    const int bottom = 700 - 11 * row;
    const std::string y = std::to_string(bottom), base = std::to_string(bottom + 3);
    lines += "300 " + y + " 20 11 re S 320 " + y + " 100 11 re S ";
    texts += "1 0 0 1 40 " + base + " Tm (Tax of kind " + std::to_string(row) + ") Tj 1 0 0 1 305 " + base + " Tm (" +
             std::to_string(row + 21) + ") Tj ";
    fields += "<</Type/Annot/Subtype/Widget/FT/Tx/T(f" + std::to_string(row) + ")/Rect[321 " +
              std::to_string(bottom + 1) + " 419 " + std::to_string(bottom + 10) + "]>>";
  }
  texts += "1 0 0 1 40 560 Tm (Send it to the office) Tj 1 0 0 1 40 540 Tm (Remarks) Tj ET";
  PdfBuilder pdf = letterPage(lines + texts);
  pdf.Replace(
      3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + std::string(kFonts) + ">>/Annots[" + fields + "]>>");
  const EditedPage edited(pdf);
  const DrawnPage before(edited.doc(), 2);
  const VNKDrawingsBefore drawings(edited.page());
  const auto heightOf = [&edited](istrview word) {
    const std::string place = placeOf(edited.page(), word);
    return std::stoi(place.substr(place.find(' ')));
  };
  const auto bottomOf = [&edited](int field) {
    Rect box;
    dkAnnotGetRect(dkPageGetAnnot(edited.page(), field), box);
    return box.bottom;
  };
  const int first = heightOf(u"Tax of kind 2"), remarks = heightOf(u"Remarks");
  Typed typed(edited, u"Tax of kind 2");
  typed.Type(u"\nLocal tax");
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_GE(typed.Size(), 8);
  const int own = heightOf(u"Tax of kind 2"), added = heightOf(u"Local tax"), next = heightOf(u"Tax of kind 3");
  EXPECT_EQ(own, first);
  EXPECT_LT(added, own);
  EXPECT_LT(next, added);
  EXPECT_EQ(heightOf(u"24"), next) << "its number stays beside it";
  EXPECT_NEAR(bottomOf(3) - next, 1, 1) << "and its field";
  EXPECT_NEAR(bottomOf(1), 690, 0.01);
  EXPECT_EQ(heightOf(u"Remarks"), remarks);
  EXPECT_EQ(drawings.CountTorn(edited.page(), {}), 0);
  typed.Delete(10);
  EXPECT_EQ(before.Difference(DrawnPage(edited.doc(), 2)), 0);
  EXPECT_NEAR(bottomOf(3), 668, 0.01);
}

// The row begins to grow between the middle of a box and the baseline of its label.
TEST(ModestWays, BoxesToTickGoDownWithTheirLabels) {
  std::string shapes = "0.5 w 38 674 m 438 674 l S ", texts = "BT /F 8 Tf 1 0 0 1 40 700 Tm (Filing status) Tj ";
  constexpr int kRows = 2;
  for (int row = 0; row < kRows; ++row) {
    const std::string base = std::to_string(697 - 11 * row);
    shapes += "130 " + base + " 9 9 re S ";
    texts += "1 0 0 1 142 " + base + " Tm (Kind " + std::to_string(row) + ") Tj ";
  }
  texts +=
      "1 0 0 1 40 690 Tm (on the federal return:) Tj 1 0 0 1 50 679 Tm (Fill in one) Tj 1 0 0 1 40 640 Tm (Name) Tj ET";
  std::string fields;
  for (int left = 80; left < 380; left += 60)
    fields += "<</Type/Annot/Subtype/Widget/FT/Tx/T(f" + std::to_string(left) + ")/Rect[" + std::to_string(left) +
              " 638 " + std::to_string(left + 50) + " 650]>>";
  PdfBuilder pdf = letterPage(shapes + texts);
  pdf.Replace(
      3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + std::string(kFonts) + ">>/Annots[" + fields + "]>>");
  const EditedPage edited(pdf);
  Typed typed(edited, u"return:");
  typed.Type(u" if there is any");
  const DKVisual* box = dkPageGetContent(edited.page())->root->first;
  const DKPageText text = vnkPageGetText(edited.page());
  for (int row = 0; row < kRows; ++row) {
    box = box->next;
    const Rect& label = text.boxes[text.text.find(istr(u"Kind ") + static_cast<ichar>(u'0' + row))];
    EXPECT_NEAR(label.bottom - box->bbox.bottom, 0.7, 0.1) << row;
    EXPECT_LT(label.bottom, row > 0 ? 675 : 700);
  }
}

// A form that is full down to the foot of its page. Its rows have fields; `notes` are lines of text below these.
static PdfBuilder fullForm(int notes) {
  constexpr int kRows = 63;
  std::string lines = "0.5 w ", texts = "BT /F 8 Tf ", fields;
  for (int row = 0; row < kRows; ++row) {
    const int bottom = 700 - 11 * row;
    const std::string y = std::to_string(bottom), base = std::to_string(bottom + 3);
    const std::string begin = "1 0 0 1 40 " + base + " Tm (", number = std::to_string(row + 21);
    if (row >= kRows - notes) {
      texts += begin + number + ". This holds for all rows above it.) Tj ";
      continue;
    }
    lines += "300 " + y + " 20 11 re S 320 " + y + " 100 11 re S 200 " + y + " m 300 " + y + " l S ";
    texts += begin + "Tax of kind " + number +
             " . . . . . . . . . . . . . . . . . . . . . . . . . . . . . . . . .) Tj " + "1 0 0 1 305 " + base +
             " Tm (" + number + ") Tj ";
    fields += "<</Type/Annot/Subtype/Widget/FT/Tx/T(f" + number + ")/Rect[321 " + y + " 419 " +
              std::to_string(bottom + 11) + "]>>";
  }
  PdfBuilder pdf = letterPage(lines + texts + "ET");
  pdf.Replace(
      3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + std::string(kFonts) + ">>/Annots[" + fields + "]>>");
  return pdf;
}

// Nobody reads specks on paper. Lines of text come closer, and where there are none, a new one goes on behind its
// label.
TEST(ModestWays, LettersStayLegibleOnAFullForm) {
  for (const int notes : {0, 8}) {
    const EditedPage edited(fullForm(notes));
    const DrawnPage before(edited.doc(), 2);
    const VNKDrawingsBefore drawings(edited.page());
    const auto heightOf = [&edited](istrview word) {
      const std::string place = placeOf(edited.page(), word);
      return std::stoi(place.substr(place.find(' ')));
    };
    const int next = heightOf(u"Tax of kind 24");
    Typed typed(edited, u"Tax of kind 23");
    typed.Type(u"\nLocal tax");
    EXPECT_TRUE(typed.HasRoom());
    EXPECT_EQ(typed.Size(), 8);
    EXPECT_EQ(heightOf(u"Local tax") < heightOf(u"Tax of kind 23"), notes > 0);
    EXPECT_EQ(heightOf(u"Tax of kind 24") < next, notes > 0);
    EXPECT_EQ(vnkPageCountHarm(edited.page()).Sum(), 0);
    EXPECT_EQ(drawings.CountTorn(edited.page(), {}), 0) << "the line under the dots belongs to the field";
    typed.Delete(10);
    EXPECT_EQ(before.Difference(DrawnPage(edited.doc(), 2)), 0);
  }
}

// The letters that rows begin with are a column of their own, and answers stand a little higher than their question.
// All that lies on letter paper, which is drawn in strips.
TEST(ModestWays, RowsStayWholeWhereTheirAnswerGoesOnBelow) {
  std::string boxes;
  for (int strip = 0; strip < 28; ++strip) boxes += "q 595 0 0 30 0 " + std::to_string(30 * strip) + " cm /P Do Q ";
  boxes += "0.5 w 40 600 m 560 600 l S ";
  std::string texts = "BT /F 8 Tf ", fields;
  for (int row = 0; row < 5; ++row) {
    const int base = 680 - 12 * row;
    const std::string y = std::to_string(base), above = std::to_string(base + 2);
    texts += "1 0 0 1 40 " + y + " Tm (" + std::string(1, static_cast<char>('G' + row)) + ") Tj 1 0 0 1 60 " + y +
             " Tm (Did you use boats of kind " + std::to_string(row) +
             " for the whole of this year, or did you lend them to others who had none of their own?) Tj ";
    for (const char* x : {"480 ", "520 "}) {
      boxes += x + above + " 7 7 re S ";
      fields += "<</Type/Annot/Subtype/Widget/FT/Btn/T(" + (x + y) + ")/Rect[" + x + above + " " +
                std::to_string(std::stoi(x) + 7) + " " + std::to_string(base + 9) + "]>>";
      texts += "1 0 0 1 " + std::to_string(std::stoi(x) + 10) + " " + above + " Tm (" + (x[1] == '8' ? "Yes" : "No") +
               std::to_string(row) + ") Tj ";
    }
  }
  PdfBuilder pdf = letterPage(boxes + texts + "ET");
  const int picture =
      pdf.AddStream("/Type/XObject/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray", "\xff");
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</XObject<</P " + std::to_string(picture) +
                     " 0 R>>" + std::string(kFonts) + ">>/Annots[" + fields + "]>>");
  const EditedPage edited(pdf);
  const DrawnPage before(edited.doc(), 2);
  const auto heightOf = [&edited](istrview word) {
    const std::string place = placeOf(edited.page(), word);
    return std::stoi(place.substr(place.find(' ')));
  };
  const int own = heightOf(u"Yes1"), question = heightOf(u"boats of kind 1"), next = heightOf(u"boats of kind 2");
  Typed typed(edited, u"Yes1");
  typed.Type(kSentence);
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_EQ(heightOf(u"Yes1"), own);
  EXPECT_EQ(heightOf(u"boats of kind 1"), question);
  EXPECT_EQ(heightOf(u"H"), question);
  EXPECT_LT(heightOf(u"boats of kind 2"), next);
  EXPECT_EQ(heightOf(u"I"), heightOf(u"boats of kind 2"));
  EXPECT_EQ(heightOf(u"Yes2"), heightOf(u"boats of kind 2") + 2);
  EXPECT_EQ(vnkPageCountHarm(edited.page()).Sum(), 0);
  typed.Delete(kSentence.size());
  EXPECT_EQ(before.Difference(DrawnPage(edited.doc(), 2)), 0);
}

// Between two lines there is no room for that: the row gets as high as smaller letters need.
TEST(ModestWays, TheRowOfANarrowCellGrowsWithSmallerLetters) {
  std::string lines = "0.5 w ", texts = "BT /F 12 Tf ";
  for (int row = 0; row < 6; ++row) {
    const int bottom = 700 - 16 * row;
    for (int column = 0; column < 12; ++column) {
      const std::string x = std::to_string(40 + 40 * column), y = std::to_string(bottom);
      lines += x + " " + y + " 40 16 re S ";
      texts += "1 0 0 1 " + std::to_string(46 + 40 * column) + " " + std::to_string(bottom + 4) + " Tm (" +
               std::to_string(100 + 12 * row + column) + ") Tj ";
    }
  }
  const EditedPage edited(letterPage(lines + texts + "ET"));
  const DrawnPage before(edited.doc(), 2);
  Typed typed(edited, u"129");
  typed.Type(kSentence);
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_EQ(vnkPageCountHarm(edited.page()).Sum(), 0);
  EXPECT_EQ(placeOf(edited.page(), u"128"), "206 668");
  EXPECT_EQ(std::stoi(placeOf(edited.page(), u"here")), 246);
  const std::string below = placeOf(edited.page(), u"141");
  EXPECT_LT(std::stoi(below.substr(below.find(' '))), 600);
  EXPECT_GT(typed.Size(), 6);
  typed.Delete(kSentence.size());
  EXPECT_EQ(before.Difference(DrawnPage(edited.doc(), 2)), 0);
}

// A short line at the foot of a page with columns: none of them ends there.
TEST(ModestWays, ALineThatNothingEndsBesideGoesOnIntoTheWhite) {
  std::string texts = "BT /F 9 Tf ";
  for (int line = 0; line < 20; ++line)
    for (const char* x : {"40 ", "310 "})
      texts += std::string("1 0 0 1 ") + x + std::to_string(700 - 11 * line) +
               " Tm (Words of a column that has some twenty lines of them) Tj ";
  const EditedPage edited(letterPage(texts + "1 0 0 1 190 60 Tm (Cat. No. 27979M) Tj ET"));
  const DrawnPage before(edited.doc(), 2);
  Typed typed(edited, u"27979M");
  typed.Type(kSentence);
  const std::string end = placeOf(edited.page(), u"hand.");
  EXPECT_EQ(end.substr(end.find(' ')), " 57");
  typed.Delete(kSentence.size());
  EXPECT_EQ(before.Difference(DrawnPage(edited.doc(), 2)), 0);
}

// Words on a picture grow upwards, but the first of them never leave their line for what has no room there.
TEST(ModestWays, ALegendOnAPictureStaysWhereItsLinesAre) {
  std::string drawn = "q 300 0 0 200 100 500 cm /P Do Q ",
              texts = "BT /F 8 Tf 1 0 0 1 100 494 Tm (Source: all offices of these lands) Tj ";
  for (int row = 0; row < 3; ++row)
    for (const int x : {150, 190})
      texts += "1 0 0 1 " + std::to_string(x) + " " + std::to_string(532 - 13 * row) + " Tm (Land" +
               std::to_string(2 * row + x / 190) + ") Tj ";
  PdfBuilder pdf = letterPage(drawn + texts + "ET");
  const int picture =
      pdf.AddStream("/Type/XObject/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray", "\xcc");
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</XObject<</P " + std::to_string(picture) +
                     " 0 R>>" + std::string(kFonts) + ">>>>");
  const EditedPage edited(pdf);
  const DrawnPage before(edited.doc(), 2);
  const auto heightOf = [&edited](istrview word) {
    const std::string place = placeOf(edited.page(), word);
    return std::stoi(place.substr(place.find(' ')));
  };
  const int own = heightOf(u"Land4");
  Typed typed(edited, u"Land4");
  for (const ichar c : kSentence) {
    typed.Type(istr(1, c));
    ASSERT_GE(heightOf(u"Land4"), own);
  }
  typed.Delete(kSentence.size());
  EXPECT_EQ(before.Difference(DrawnPage(edited.doc(), 2)), 0);
}

// The button of a form hides what runs under it, were it only a figure. Another text lies on the beginning of the line.
TEST(ModestWays, NoFigureVanishesUnderAButton) {
  PdfBuilder pdf = PdfBuilder::Page("BT /F 5 Tf 10 60 Td (You may) Tj 17 0 Td (yes, lose some.) Tj ET", kFonts);
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + std::string(kFonts) +
                     ">>/Annots[<</Type/Annot/Subtype/Widget/FT/Btn/Ff 65536/T(a)/Rect[81 58 110 66]>>]>>");
  const EditedPage edited(pdf);
  Typed typed(edited, u"lose some.");
  typed.Type(u" See 9.");
  EXPECT_FALSE(vnkPageCountHarm(edited.page()).Any());
}

// A sheet that lies on its side: its rows grow to the right of the paper.
TEST(ModestWays, RowsOfSheetsOnTheirSideGrowToo) {
  std::string lines = "0 1 -1 0 612 0 cm 0.5 w ", texts = "BT /F 8 Tf ";
  for (int row = 0; row < 6; ++row) {
    const std::string bottom = std::to_string(500 - 11 * row), base = std::to_string(503 - 11 * row);
    for (const char* x : {"100 ", "200 "}) lines += x + bottom + " 100 11 re S ";
    texts += "1 0 0 1 103 " + base + " Tm (Country " + std::to_string(row) + ") Tj 1 0 0 1 203 " + base + " Tm (" +
             std::to_string(row + 21) + ") Tj ";
  }
  const EditedPage edited(letterPage(lines + texts + "ET"));
  const DrawnPage before(edited.doc(), 2);
  const auto placeOn = [&edited](istrview word) { return std::stoi(placeOf(edited.page(), word)); };
  const int second = placeOn(u"Country 2"), third = placeOn(u"Country 3");
  Typed typed(edited, u"Country 2");
  typed.Type(kSentence);
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_EQ(typed.Size(), 8);
  EXPECT_EQ(placeOn(u"Country 2"), second);
  EXPECT_GE(placeOn(u"Country 3"), third + 9);
  EXPECT_EQ(placeOn(u"24"), placeOn(u"Country 3")) << "cells stay beside each other";
  EXPECT_EQ(vnkPageCountHarm(edited.page()).Sum(), 0);
  typed.Delete(kSentence.size());
  EXPECT_EQ(before.Difference(DrawnPage(edited.doc(), 2)), 0);
}

// Lines of running text break before their letters get smaller.
TEST(ModestWays, ItemsBelowALongerOneGoDownWithTheLineUnderThem) {
  PdfBuilder pdf = letterPage(
      "40 660 500 0.5 re f BT /F 10 Tf 12 TL 1 0 0 1 40 700 Tm (You must ask for it if all of this is true.) Tj T* "
      "(\\225 You think that you were paid for what others have done in your place for years.) Tj T* "
      "(\\225 Nobody has told the office.) Tj T* (\\225 The last one is true, too.) Tj "
      "1 0 0 1 40 648 Tm (Reasons) Tj 1 0 0 1 40 600 Tm (Signed) Tj ET");
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + std::string(kFonts) +
                     ">>/Annots[<</Type/Annot/Subtype/Widget/FT/Tx/T(a)/Rect[100 595 300 610]>>]>>");
  const EditedPage edited(pdf);
  const auto heightOf = [&edited](istrview word) {
    const std::string place = placeOf(edited.page(), word);
    return std::stoi(place.substr(place.find(' ')));
  };
  const int apart = heightOf(u"Nobody") - heightOf(u"The last"), reasons = heightOf(u"Reasons");
  Typed typed(edited, u"for years.");
  typed.Type(u" You have to show this with a letter of theirs, which names the day and the place of it.");
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_GE(typed.Size(), 10) << "letters stay as large as those around them";
  EXPECT_EQ(heightOf(u"Nobody") - heightOf(u"The last"), apart);
  EXPECT_LT(heightOf(u"Reasons"), reasons);
  EXPECT_LT(heightOf(u"Reasons"), heightOf(u"The last"));
}

// The sign before a centred line is a text of its own. The line gets smaller, and neither lies on it nor breaks.
TEST(ModestWays, ACentredLineKeepsBehindItsSign) {
  const EditedPage edited(PdfBuilder::Page(
      "0.4 w 10 36 m 190 36 l S 10 20 180 60 re S BT /F 6 Tf 40 60 Td (A form of the office) Tj 0 -20 Td "
      "(See the office for help with it) Tj ET BT /F 6 Tf 33 40 Td (*) Tj ET",
      kFonts));
  Typed typed(edited, u"for help");
  typed.Type(u" and more");
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_NE(placeOf(edited.page(), u"See the office for help and more with it"), "") << "on one line";
  EXPECT_EQ(vnkPageCountHarm(edited.page()).Sum(), 0);
}

// An arrow that has no letter goes along with its line, so the line needn't keep off it.
TEST(ModestWays, TheArrowOfACentredLineIsNoNeighbour) {
  DKTLParaProps props;
  props.align = DKTLAlign::Centre;
  FlowingPage page({"Attach to your tax return.\n"}, props, "", "BT /F 10 Tf 14 88 Td (\\001) Tj ET");
  page.Type(u"return", u"s");
  ASSERT_EQ(page.story.marks.size(), 1);
  EXPECT_TRUE(vnkGalleyFindNeighbours(page.story, page.story.galleys.front()).texts.empty());
}

// The line with the larger number has more room above it than the first of two.
TEST(ModestWays, ALabelKeepsItsHeightWhenTheLargerNumberBehindItGoesOnBelow) {
  const EditedPage edited(
      PdfBuilder::Page("0.5 w 88 38 72 16 re S BT /F 6 Tf 96 42 Td (Sequence No. ) Tj /F 9 Tf (21) Tj ET", kFonts));
  const std::string before = placeOf(edited.page(), u"Sequence");
  Typed typed(edited, u"Sequence");
  typed.Type(u" and Sons");
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_EQ(placeOf(edited.page(), u"Sequence"), before);
}

// It counts letters, so the next word had room behind each line, and belongs to it.
TEST(LinesOfAProgram, FlowOnWhereASentenceDoes) {
  const std::string clause =
      "(This clause is provided for demonstration purposes only and carries no legal weight. It ex) Tj 0 -14 Td (ists "
      "so "
      "the page has body text beneath each heading.) Tj ";
  const EditedPage edited(letterPage("BT /F 16 Tf 72 718 Td (PART I - DEFINITIONS) Tj /F 10 Tf 0 -17 Td " + clause +
                                     "/F 13 Tf 18 -29 Td (1. Interpretation) Tj /F 10 Tf 0 -17 Td " + clause + "ET"));
  const DKTLStory& story = *placeBehind(edited.page(), u"carries no").story;
  const std::size_t lines = story.lines.size();
  Typed(edited, u"carries no").Type(u" binding");
  EXPECT_EQ(story.lines.size(), lines);
}
