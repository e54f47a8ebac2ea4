// What comments and later signers may hide or go on with, whatever their looks are here.
#include "dkd/form/dkcovered.h"

#include <gtest/gtest.h>

#include "dkd/document/dkpage.h"
#include "dkd/form/dkannotitem.h"
#include "dkd/object/dknames.h"
#include "global/vnkfile.h"
#include "tests/support/pdfbuilder.h"

namespace {

const std::string kFont = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";

// The page itself is objects 1 to 4, so the annotation becomes object 5 and its look object 6. The
// references are written out by number, so the order of the two Add calls must stay. With an empty
// annot both are still in the file, but the page lists none.
std::unique_ptr<DKDoc> pageWith(const std::string& content, const std::string& annot, const std::string& look,
                                int rotation = 0) {
  PdfBuilder pdf = PdfBuilder::Page(content, kFont);
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Contents 4 0 R/Rotate " + std::to_string(rotation) +
                     (annot.empty() ? "" : "/Annots[5 0 R]") + "/Resources<<" + kFont + ">>>>");
  // An annot that names /AP, even as null, gets no look from here. The print flag 4 stands first,
  // so a case can put its own /F behind it; the hidden one needs that later entry to count.
  pdf.Add((annot.find("/AP") == annot.npos ? "<</AP<</N 6 0 R>>/F 4" : "<</F 4") + annot + ">>");
  // /M is Multiply: a look that says /M gs lets dark text show through its fills, and without it a
  // fill paints over the text.
  pdf.AddStream("/Subtype/Form/BBox[0 0 200 100]/Resources<</ExtGState<</M<</BM/Multiply>>>>" + kFont + ">>", look);
  std::unique_ptr<DKDoc> doc;
  EXPECT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
  return doc;
}

// Compares the same content without and with the annotation, and names object 5 as the one that
// was added.
std::string coveredBy(const std::string& content, const std::string& annot, const std::string& look, int turn = 0) {
  const std::unique_ptr<DKDoc> before = pageWith(content, "", "", turn), now = pageWith(content, annot, look, turn);
  return dkPageFindAdded(dkDocGetPage(before.get(), 0), dkDocGetPage(now.get(), 0), {dkRefMake(5, 0)}).covered;
}

const std::string kPage = "BT /F 12 Tf 10 40 Td (costs 100 EUR) Tj ET ";  // from 10 to 91, "100" from 41 to 62

}  // namespace

// The look n paints nothing, so place and kind must decide. A square from x 46 to 62 touches only
// "100", yet the whole line is told; a signature on the same rectangle counts for "100" alone. The
// text ends at 91: a free text that begins at 92 or even at 150 still counts for its last word, a
// signature at 92 for none.
TEST(Covered, PlacesCountAndNotWhatIsDrawnThere) {
  const struct {
    const char* name;
    std::string annot, look;
    const char* words;
  } cases[] = {
      {"a square that draws nothing", "/Subtype/Square/Rect[46 38 62 48]", "n", "costs 100 EUR"},
      {"a remark far below", "/Subtype/FreeText/Rect[10 2 190 20]", "n", ""},
      {"a fee behind the price", "/Subtype/FreeText/Rect[92 38 140 50]", "n", "EUR"},
      {"the end of the line, farther away", "/Subtype/FreeText/Rect[150 38 190 50]", "n", "EUR"},
      {"a line far from its place", "/Subtype/FreeText/Rect[150 1 190 9]/CL[0 45 99 45 150 5]", "n", "costs 100 EUR"},
      {"a broad line", "/Subtype/Line/Rect[10 5 90 15]/L[10 10 90 10]/BS<</W 9>>/AP null", "n", "costs 100 EUR"},
      {"a later signature on it", "/Subtype/Widget/FT/Sig/Rect[46 38 62 48]", "n", "100"},
      {"a later signature beside it", "/Subtype/Widget/FT/Sig/Rect[92 38 140 50]", "n", ""},
      {"the icon of a note", "/Subtype/Text/Rect[116 38 136 58]", "0 0 200 100 re f", ""},
      {"one that could be the next figure", "/Subtype/Text/Rect[97 38 117 58]", "0 0 200 100 re f", "EUR"},
      {"a hidden one", "/Subtype/Square/Rect[46 38 62 48]/F 2", "n", ""},
  };
  // A filled shape from x 2 to 9, and no text. A remark from x 20 on misses it; one from x 5 on
  // meets it, and with no words to quote the report is the page alone.
  const std::string drawing = "2 2 m 9 9 l 2 9 l 9 2 l 5 0 l f ";
  EXPECT_EQ(coveredBy(drawing, "/Subtype/FreeText/Rect[20 2 190 20]", "n"), "");
  EXPECT_EQ(coveredBy(drawing, "/Subtype/FreeText/Rect[5 2 190 20]", "n"), "page 1");
  for (const auto& each : cases) {
    const std::string words = each.words;
    EXPECT_EQ(coveredBy(kPage, each.annot, each.look), words.empty() ? "" : "page 1, \"" + words + '"') << each.name;
  }
}

// A mark passes only if the word stays readable in its look and also in what others may draw from
// its colour and corners. The yellow fill passes with Multiply and fails without it, and it fails
// again when /C is missing.
TEST(Covered, MarksOnWholeWordsHideNothing) {
  // The corners go upper left, upper right, lower left, lower right. quad is the box of "100";
  // part ends behind its first figure; bar is one point wide and could pass for a 1. turned holds
  // the corners of quad in another order: its last two, taken as the lower edge, make an upright
  // line at x 41.
  const std::string quad = "/Rect[0 0 200 100]/QuadPoints[41 50 62 50 41 37 62 37]",
                    part = "/Rect[0 0 200 100]/QuadPoints[41 50 48 50 41 37 48 37]",
                    tall = "/Rect[0 0 200 100]/QuadPoints[41 70 62 70 41 37 62 37 41 70 62 70 41 37 62 37]",
                    bar = "/Rect[0 0 200 100]/QuadPoints[48 50 49 50 48 37 49 37]",
                    turned = "/Rect[0 0 200 100]/QuadPoints[62 50 62 37 41 50 41 37]";
  const struct {
    const char* name;
    std::string annot, look;
    bool harmless;
  } cases[] = {
      {"a yellow marker", "/Subtype/Highlight/C[1 1 0]" + quad, "/M gs 1 1 0 rg 41 37 21 13 re f", true},
      {"one that hides the word", "/Subtype/Highlight/C[1 1 0]" + quad, "1 1 0 rg 41 37 21 13 re f", false},
      {"a black one", "/Subtype/Highlight/C[1 1 0]" + quad, "/M gs 0 g 41 37 21 13 re f", false},
      {"one that others draw black", "/Subtype/Highlight" + quad, "/M gs 1 1 0 rg 41 37 21 13 re f", false},
      {"one on a figure", "/Subtype/Highlight/C[1 1 0]" + part, "/M gs 1 1 0 rg 41 37 7 13 re f", true},
      {"one that could be a figure", "/Subtype/Highlight/C[1 1 0]" + bar, "/M gs 1 1 0 rg 48 37 1 13 re f", false},
      {"a line below", "/Subtype/Underline/C[1 0 0]" + quad, "1 0 0 RG 41 38 m 62 38 l S", true},
      {"a line with a comma", "/Subtype/Underline/C[1 0 0]" + quad, "41 37.5 m 62 37.5 l S 54 37 m 54 39.5 l S", false},
      {"a bar on its letters", "/Subtype/Highlight/C[1 1 0]" + quad,
       "/M gs 1 1 0 rg 41 37 21 13 re f 0 g 41 46 21 4 re f", false},
      {"a word above it", "/Subtype/Highlight/C[1 1 0]" + tall, "BT /F 9 Tf 41 54 Td (not) Tj ET", false},
      {"a point behind the word", "/Subtype/Underline/C[1 0 0]" + quad, "63 40 1 1 re f", false},
      {"a line with a point", "/Subtype/Underline/C[1 0 0]" + quad, "41 37 21 1 re 48 40 1 1 re f", false},
      {"one that is only printed", "/Subtype/Underline/C[1 0 0]/F 36" + quad, "41 43 21 1 re f", false},
      {"a white one", "/Subtype/StrikeOut/C[1 1 1]" + quad, "1 G 41 43 m 62 43 l S", false},
      {"a short one", "/Subtype/StrikeOut/C[1 0 0]" + quad, "1 0 0 RG 41 43 m 48 43 l S", false},
      {"a word instead", "/Subtype/StrikeOut/C[1 0 0]" + quad, "BT /F 12 Tf 44 40 Td (900) Tj ET", false},
      {"a word struck out", "/Subtype/StrikeOut/C[1 0 0]" + quad, "1 0 0 RG 41 43 m 62 43 l S", false},
      {"a marker without a look", "/Subtype/Highlight/C[1 1 0]/AP null" + quad, "n", true},
      {"a marker that strikes out", "/Subtype/Highlight/C[1 1 0]" + quad, "/M gs 1 .6 0 RG 41 43 m 62 43 l S", false},
      {"a marker with a figure", "/Subtype/Highlight/C[1 1 0]" + quad, "/M gs 41 37 21 1 re 63 37 1 13 re f", false},
      {"a line without a look", "/Subtype/Underline/C[1 0 0]/AP null" + quad, "n", true},
      {"one that some draw upright", "/Subtype/Underline/C[1 0 0]/AP null" + turned, "n", false},
  };
  for (const auto& each : cases) EXPECT_EQ(coveredBy(kPage, each.annot, each.look).empty(), each.harmless) << each.name;
}

// Marks made by dkAnnotItemNew go through the same check as those of others, so a change to how
// they are drawn can break this.
TEST(Covered, OwnMarksOnWordsHideNothing) {
  for (const std::string kind : {"Highlight", "Underline", "StrikeOut", "Squiggly"}) {
    const std::unique_ptr<DKDoc> before = pageWith(kPage, "", ""), now = pageWith(kPage, "", "");
    DKNewComment mark;
    mark.subtype = dkNameCreate(kind);
    mark.quads = {{{{41, 37}, {41, 51}, {62, 51}, {62, 37}}}};
    if (kind == "Highlight") mark.colour = {1, 1, 0};
    const DKDict* annot = dkAnnotItemNew(dkDocGetPage(now.get(), 0), mark);
    ASSERT_TRUE(annot) << kind;
    const DKAddedToPage added =
        dkPageFindAdded(dkDocGetPage(before.get(), 0), dkDocGetPage(now.get(), 0), {annot->ref});
    EXPECT_EQ(added.shown, "") << kind;
    EXPECT_EQ(added.covered, kind == "StrikeOut" ? "page 1, \"100\"" : "") << kind;
  }
}

// The first clip, 40 to 63 by 36 to 52, holds the whole fill. The second is one point high, so the
// same fill is left as a thin line through the word and must be told.
TEST(Covered, AMarkThatIsCutCanBeALine) {
  const std::string mark = "/Subtype/Highlight/C[1 1 0]/Rect[0 0 200 100]/QuadPoints[41 51 62 51 41 37 62 37]";
  EXPECT_EQ(coveredBy(kPage, mark, "/M gs 1 1 0 rg 40 36 23 16 re W n 41 37 21 14 re f"), "");
  EXPECT_NE(coveredBy(kPage, mark, "/M gs 1 1 0 rg 40 43 23 1 re W n 41 37 21 14 re f"), "");
}

TEST(Covered, MarksOfCloseLinesMeet) {
  // Baselines are 12 points apart and marks 14 high, so neighbours share 2 points: 67 to 81 and 55
  // to 69 both paint 67 to 69. Multiply makes that strip darker, which must not be taken for a
  // line, while the small black boxes added last must be told.
  const std::string page =
      "BT /F 12 Tf 12 TL 10 70 Td (costs 100 EUR) Tj T* (costs 200 EUR) Tj T* (costs 300 EUR) Tj ET ";
  std::string quads, look = "/M gs 1 0.8 0 rg ";
  for (const int y : {67, 55, 43}) {
    const std::string low = std::to_string(y), high = std::to_string(y + 14);
    quads += " 10 " + high + " 91 " + high + " 10 " + low + " 91 " + low;
    look += "10 " + low + " 81 14 re f ";
  }
  const std::string mark = "/Subtype/Highlight/C[1 0.8 0]/Rect[0 0 200 100]/QuadPoints[" + quads + "]";
  EXPECT_EQ(coveredBy(page, mark, look), "");
  EXPECT_NE(coveredBy(page, mark, look + "0 g 41 66 3 2 re 50 66 3 2 re f"), "");
}

TEST(Covered, MarksCanHideAWordTogether) {
  const std::string quad = " 41 51 62 51 41 37 62 37";
  // Each fill multiplies the light by 0.75. Two leave 0.56, on which black text can be read;
  // twelve leave about 0.03, nearly black. None hides the word alone, so they must be judged
  // together.
  for (const auto& [marks, words] : {std::pair(2, ""), {12, "page 1, \"100\""}}) {
    std::string quads, look = "/M gs 0.75 g ";
    for (int i = 0; i < marks; ++i) {
      quads += quad;
      look += "41 37 21 14 re f ";
    }
    EXPECT_EQ(coveredBy(kPage, "/Subtype/Highlight/C[.75]/Rect[0 0 200 100]/QuadPoints[" + quads + "]", look), words);
  }
}

// What it says of itself can be something else.
TEST(Covered, WhatCommentsShowIsTold) {
  const auto shownBy = [](const std::string& annot, const std::string& look) {
    const std::unique_ptr<DKDoc> before = pageWith(kPage, "", ""), now = pageWith(kPage, annot, look);
    return dkPageFindAdded(dkDocGetPage(before.get(), 0), dkDocGetPage(now.get(), 0), {dkRefMake(5, 0)}).shown;
  };
  const std::string stamp = "/Subtype/Stamp/Contents(nothing)/Rect[0 0 200 100]",
                    text = "BT /F 12 Tf 10 10 Td (and 900 EUR) Tj ET ", letter = "99 9 m 104 14 l 109 9 l 99 12 l S ";
  EXPECT_EQ(shownBy(stamp, text), "page 1, \"and 900 EUR\"");
  EXPECT_EQ(shownBy(stamp, text + letter), "page 1, \"and 900 EUR\", a drawing");
  EXPECT_EQ(shownBy(stamp, letter), "page 1, a drawing");
  EXPECT_EQ(shownBy(stamp, "1 1 98 18 re S"), "") << "a frame alone";
  EXPECT_EQ(shownBy(stamp, "0 0 m 40 0 l S 0 0 m 0 40 l S"), "page 1, a drawing") << "letters of long lines";
  // The white run stands first in the look, yet the black text is quoted and the white one only
  // counted, as +1.
  const std::string white = "1 g BT /F 12 Tf 5 30 Td (" + std::string(95, '8') + ") Tj ET 0 g ";
  EXPECT_EQ(shownBy(stamp, white + text), "page 1, \"and 900 EUR\" +1") << "what nobody sees is left out first";
  // With no look the report follows what readers draw from the entries: /Cap true makes /Contents
  // a caption of the line, so it is told although the line is white.
  const std::string line = "/Subtype/Line/C[1 1 1]/L[100 80 190 80]/Rect[100 70 190 90]/Contents(void)/AP null";
  EXPECT_EQ(shownBy(line + "/Cap true", ""), "page 1, \"void\"");
  EXPECT_EQ(shownBy(line, ""), "");
  const std::string bare = "/Subtype/Stamp/Rect[100 5 190 20]/AP null";
  EXPECT_EQ(shownBy(bare, ""), "page 1, \"DRAFT\"");
  EXPECT_EQ(shownBy(bare + "/Name/SBFinal", ""), "page 1, \"FINAL\"");
  EXPECT_EQ(shownBy("/Subtype/FreeText/Rect[100 5 190 20]/DA(/F 9 Tf)/AP null/RC(<p>&#57;00</p>)", ""),
            "page 1, \"900\"");
  EXPECT_EQ(shownBy(bare + "/Name/Paid#20900", ""), "page 1, \"CONFIDENTIAL Paid 900\"") << "some write its name";
}

// Each line is an annotation of its own. Two make a corner and are let go; the third makes an arch
// of them, so added annotations have to be judged together.
TEST(Covered, LinesThatMeetCanBeLetters) {
  for (const auto& [count, shown] : {std::pair(2u, ""), {3u, "page 1, a drawing"}}) {
    PdfBuilder pdf = PdfBuilder::Page(kPage, kFont);
    std::string refs;
    std::set<DKRef> added;
    for (const char* ends : {"20 5 20 25", "20 25 30 25", "30 5 30 25"}) {
      if (added.size() == count) break;
      const int line = pdf.Add("<</Subtype/Line/F 4/C[0]/Rect[" + std::string(ends) + "]/L[" + ends + "]>>");
      added.insert(dkRefMake(static_cast<std::uint32_t>(line), 0));
      refs += std::to_string(line) + " 0 R ";
    }
    pdf.Replace(3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Contents 4 0 R/Annots[" + refs + "]>>");
    std::unique_ptr<DKDoc> doc;
    ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
    DKPage* page = dkDocGetPage(doc.get(), 0);
    EXPECT_EQ(dkPageFindAdded(page, page, added).shown, shown);
  }
}

// Some programs turn a note with its page, and others don't.
TEST(Covered, OnTurnedPagesBothPlacesCount) {
  // Flag 16, added to 4 in the second call, keeps a note upright on a turned page by turning it
  // about its upper left corner, here (100, 20). At 180 degrees it then lies at x 10 to 100 and y
  // 20 to 35, close below the text; without the flag it stays beyond x 100.
  const std::string annot = "/Subtype/Stamp/Rect[100 5 190 20]/F ";
  EXPECT_EQ(coveredBy(kPage, annot + "4", "n", 180), "");
  EXPECT_NE(coveredBy(kPage, annot + "20", "n", 180), "");
}

TEST(Covered, OfManyWordsTheFiguresAreTold) {
  // The figure stands last, after twelve lines of plain words, and must still be quoted; the plus
  // sign after it shows that others are only counted.
  std::string page = "BT /F 5 Tf 5 TL 0 95 Td ";
  for (int i = 0; i < 12; ++i) page += "(all that was agreed upon) Tj T* ";
  EXPECT_TRUE(coveredBy(page + "(1000) Tj ET", "/Subtype/Square/Rect[0 0 200 100]", "n").find("1000\" +") !=
              std::string::npos);
}
