// What people saw when they signed, and what the page shows now.
#include "dkd/security/dksignlooks.h"

#include <gtest/gtest.h>

#include <chrono>

#include "dkd/document/dkpage.h"
#include "dkd/form/dkannotlist.h"
#include "global/vnkfile.h"
#include "global/vnkprogress.h"
#include "tests/support/pdfbuilder.h"

namespace {

// Compares a page as it was signed with the page as it is now, to see whether a later field,
// comment or drawing spoils what the signer saw. Tests build both pages from short drawing
// commands, list what came later in a DKLaterLooks and call dkPageFindOtherLook. That returns 0
// even when it finds a change: the verdict is in `where`, which stays empty for a harmless page
// and else names the page, at times with the words concerned. Both documents have to live until
// the comparison is over.
const std::string kFont = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
const std::string kPage =
    "BT /F 12 Tf 10 80 Td (A price of 1,000 Euro.) Tj 0 -50 Td (_______ ......) Tj ET 10 60 90 1 re f 150 50 9 9 re S "
    "BT /F 12 Tf 137 20 Td (/   /) Tj ET ";

// A page whose last annotation, if any, draws `look` over all of it.
std::unique_ptr<DKDoc> pageWith(const std::string& content, const std::string& look, const std::string& keys,
                                const std::string& box = "[0 0 200 100]") {
  // Replaces the page, object 3, and adds the annotation as 5 and its look as 6; the references in
  // the text rely on this order. Rect and BBox are the same box, so a look uses the coordinates of
  // the page. Without a look there is no annotation to ask for.
  PdfBuilder pdf = PdfBuilder::Page(content, kFont);
  const std::string annots = look.empty() ? "" : "/Annots[5 0 R]";
  pdf.Replace(
      3, "<</Type/Page/Parent 2 0 R/MediaBox" + box + "/Contents 4 0 R" + annots + "/Resources<<" + kFont + ">>>>");
  if (!look.empty()) {
    pdf.Add("<</Rect" + box + "/AP<</N 6 0 R>>" + keys + ">>");
    pdf.AddStream("/Subtype/Form/BBox" + box + "/Resources<<" + kFont + ">>", look);
  }
  std::unique_ptr<DKDoc> doc;
  EXPECT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
  return doc;
}

}  // namespace

TEST(SignLooks, WhatWasSignedIsStillSeenAndNothingElse) {
  // Flag 4 prints an annotation, and 36 adds 32, which hides it on the screen, so it is seen on
  // paper alone.
  const std::string field = "/Subtype/Widget/FT/Sig/T(s)/F 4", paper = "/Subtype/Widget/FT/Sig/T(s)/F 36";
  std::string hatch = "1 G 2.9 w ", other = kPage, text = kPage;
  // The strokes are 2 points apart sideways, but as they slant, just 1.3 from one to the next.
  // With a width of 2.9 they overlap, and together they hide the whole row.
  for (int x = -20; x < 140; x += 2) hatch += std::to_string(x) + " 76 m " + std::to_string(x + 20) + " 94 l S ";
  other.replace(other.find("1,000"), 1, "7");
  // Text mode 3 paints nothing. The page looks the same, yet the added text counts as a change,
  // with no visible words to name.
  text.insert(0, "q BT 3 Tr /F 9 Tf 10 9 Td (unseen) Tj ET Q ");
  const std::string said = "page 1, \"A price of 1,000 Euro.\"";
  // `later` and `comments` tell how the annotation is announced; with neither, its look is a
  // change, even on paper alone. An announced field may cover what is there to sign on, such as
  // underscores and the empty box. A pen may zigzag through words, but neither a straight line
  // through them nor strokes through the price will do.
  const struct {
    const char* name;
    std::string content, look, keys;
    bool later, comments;
    std::string where;
  } cases[] = {
      {"nothing came", kPage, "", "", true, false, ""},
      {"another price", other, "", "", true, false, said},
      {"text that nobody sees", text, "", "", true, false, "page 1"},
      {"a look that nobody has signed", kPage, "0 0 9 9 re f", field, false, false, "page 1"},
      {"the same on paper alone", kPage, "0 0 9 9 re f", paper, false, false, "page 1"},
      {"thin white lines over the price", kPage, hatch, field, true, false, said},
      {"a date on its strokes", kPage, "BT /F 12 Tf 129 20 Td (5/12/26) Tj ET", field, true, false, ""},
      {"a nought that becomes a C", kPage, "1 g 78 78 4 13 re f", field, true, false, said},
      {"a one that becomes a four", kPage, "1.2 w 64 82 m 71 82 l S", field, true, false, said},
      {"a white box on paper alone", kPage, "1 g 0 70 200 30 re f", paper, true, false, said},
      {"a white box where people sign", kPage, "1 g 0 0 200 70 re f", field, true, false, ""},
      {"a pen's strokes through words", kPage, "1 w 10 70 m 20 95 l 30 75 l 40 95 l 50 70 l S", field, true, false, ""},
      {"a line through them", kPage, "1 w 5 84 m 62 84 l S", field, true, false, said},
      {"and through the price", kPage, "1 w 50 70 m 60 95 l 75 75 l 90 95 l 99 70 l S", field, true, false, said},
      {"a comment", kPage, "0 0 9 9 re f", "/Subtype/Square/F 4", false, true, ""},
  };
  const std::unique_ptr<DKDoc> before = pageWith(kPage, "", "");
  for (const auto& each : cases) {
    const std::unique_ptr<DKDoc> now = pageWith(each.content, each.look, each.keys);
    DKPage* page = dkDocGetPage(now.get(), 0);
    DKLaterLooks later;
    if (each.comments) later.comments = {dkPageGetAnnot(page, 0)->ref};
    if (each.later && !each.look.empty()) later.widgets = {dkPageGetAnnot(page, 0)->ref};
    std::string where;
    EXPECT_EQ(dkPageFindOtherLook(dkDocGetPage(before.get(), 0), page, later, nullptr, where), 0) << each.name;
    EXPECT_EQ(where, each.where) << each.name;
  }
}

// Of the same kind, with as much black.
TEST(SignLooks, APictureIsNotReplacedByAnother) {
  // Makes a chessboard of cells 7 by 9 on white. `first` swaps black and white; either way five
  // cells in each of six rows are black, so the amount of ink can't tell the boards apart.
  const auto cells = [](int first) {
    std::string drawn = "1 g 130 5 70 54 re f 0 g ";
    for (int row = 0; row < 6; ++row)
      for (int column = (row + first) % 2; column < 10; column += 2)
        drawn += std::to_string(130 + column * 7) + ' ' + std::to_string(5 + row * 9) + " 7 9 re f ";
    return drawn;
  };
  const std::unique_ptr<DKDoc> before = pageWith(cells(0), "", "");
  for (const int first : {0, 1}) {
    const std::unique_ptr<DKDoc> now = pageWith(cells(0), cells(first), "/Subtype/Widget/FT/Sig/T(s)/F 4");
    DKPage* page = dkDocGetPage(now.get(), 0);
    DKLaterLooks later;
    later.widgets = {dkPageGetAnnot(page, 0)->ref};
    std::string where;
    EXPECT_EQ(dkPageFindOtherLook(dkDocGetPage(before.get(), 0), page, later, nullptr, where), 0);
    EXPECT_EQ(where, first ? "page 1" : "");
  }
}

TEST(SignLooks, DrawingsAreNotCoveredUnlessTheyAreThereToWriteOn) {
  const struct {
    const char *name, *page;
    // True where the white field may cover the drawing. Black just as large as the field is a bar
    // that may not vanish, while black over the whole page counts as ground to write on.
    bool sound;
  } cases[] = {
      {"bars", "20 20 10 60 re 50 20 10 60 re 80 20 10 60 re f", false},
      {"one large bar", "20 20 160 60 re f", false},
      {"a shading", "q 20 20 160 60 re W n /S sh Q", false},
      {"a line", "20 40 160 1 re f", true},
      {"a frame", "2 w 20 20 160 60 re S", true},
      {"a dark page", "0 0 200 100 re f", true},
      {"a light box on it", "0 0 200 100 re f 1 g 20 20 160 60 re f", true},
      {"a pale ground", ".8 g 20 20 160 60 re f", true},
  };
  for (const auto& each : cases) {
    const auto page = [&](const std::string& look) {
      PdfBuilder pdf = PdfBuilder::Page(each.page);
      // `look` holds keys of the page here. Both documents have the same objects, and /Annots
      // alone brings the field into view.
      pdf.Replace(
          3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Contents 4 0 R/Resources<</Shading<</S 7 0 R>>>>" + look +
                 ">>");
      pdf.Add("<</Subtype/Widget/FT/Tx/T(t)/F 4/Rect[20 20 180 80]/AP<</N 6 0 R>>>>");
      pdf.AddStream("/Subtype/Form/BBox[0 0 160 60]", "1 g 0 0 160 60 re f");
      pdf.Add(
          "<</ShadingType 2/ColorSpace/DeviceGray/Coords[20 0 180 0]"
          "/Function<</FunctionType 2/Domain[0 1]/C0[0]/C1[1]/N 1>>>>");
      std::unique_ptr<DKDoc> doc;
      EXPECT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
      return doc;
    };
    const std::unique_ptr<DKDoc> before = page(""), now = page("/Annots[5 0 R]");
    DKLaterLooks later;
    later.widgets = {dkRefMake(5, 0)};
    std::string where;
    EXPECT_EQ(dkPageFindOtherLook(dkDocGetPage(before.get(), 0), dkDocGetPage(now.get(), 0), later, nullptr, where), 0);
    EXPECT_EQ(where, each.sound ? "" : "page 1") << each.name;
  }
}

// Letters of a page are known, and on scans every sign can be a figure.
TEST(SignLooks, NumbersDontGoOnBesideThem) {
  // Helvetica's digits are 0.556 wide: 3 * 0.556 * 12 makes 20 points, counted from 10.
  const std::string text = "BT /F 12 Tf 10 40 Td (100) Tj ET ";  // ends at 30
  std::string scan;                                              // the same as outlines
  // Triangles in place of figures: they can't be read as letters, so noughts beside them are
  // refused as they are behind a real number.
  for (const int x : {10, 17, 24})
    scan += std::to_string(x) + " 40 m " + std::to_string(x + 5) + " 40 l " + std::to_string(x + 2) + " 48.5 l h f ";
  // At 31 the noughts are 1 point behind the number and make 100000 of it; at 50 they are 20
  // points off, but still in its row.
  const auto noughts = [](int left) { return "BT /F 12 Tf " + std::to_string(left) + " 40 Td (000) Tj ET "; };
  const std::string field = "/Subtype/Widget/FT/Sig/T(s)/F 4";
  const struct {
    const char* name;
    std::string page, look;
    // The noughts that pass are smaller and on another baseline, 7 points at 41 instead of 12 at
    // 40. A short bar close before the number reads as a minus, but a rule of 190 points or a
    // frame doesn't.
    bool sound;
  } cases[] = {
      {"noughts behind a number", text, noughts(31), false},
      {"in one drawing with a frame", text, noughts(31) + "5 5 190 90 re S", false},
      {"in the same row", text, noughts(50), false},
      {"apart from it", text, "BT /F 7 Tf 60 41 Td (000) Tj ET ", true},
      {"a minus before it", text, "4 43.5 4 1 re f", false},
      {"a line below it", text, "0 36 190 1 re f", true},
      {"a frame around it", text, "7 30 40 25 re S", true},
      {"noughts on a scan", scan, noughts(31), false},
      {"apart from it there", scan, "BT /F 7 Tf 60 41 Td (000) Tj ET ", true},
  };
  for (const auto& each : cases) {
    const std::unique_ptr<DKDoc> before = pageWith(each.page, "", ""), now = pageWith(each.page, each.look, field);
    DKPage* page = dkDocGetPage(now.get(), 0);
    DKLaterLooks later;
    later.widgets = {dkPageGetAnnot(page, 0)->ref};
    std::string where;
    EXPECT_EQ(dkPageFindOtherLook(dkDocGetPage(before.get(), 0), page, later, nullptr, where), 0) << each.name;
    EXPECT_EQ(where.empty(), each.sound) << each.name << ": " << where;
  }
}

// A later signer may write a name on a line, but not on with what others have signed.
TEST(SignLooks, WordsDontGoOnBesideThem) {
  const auto text = [](const std::string& place, const std::string& said) {
    return "BT /F 12 Tf " + place + " Tm (" + said + ") Tj ET ";
  };
  const std::string page = text("1 0 0 1 10 40", "costs 100 EUR"),  // ends at 87
      fee = text("1 0 0 1 92 40", "+ 9 fee"), upright = text("0 1 -1 0 100 10", "costs");
  const struct {
    const char* name;
    std::string page, look;
    // Words that go on with a row are refused even if paler, 3 points lower or 43 points away.
    // Underscores, a colon or a rule that begins after the words invite writing, but a rule under
    // the whole row doesn't. Small print beside a row, a name across it and a framed stamp stand
    // for themselves, though small size is no excuse for a word between two lines.
    bool sound;
  } cases[] = {
      {"a fee behind the price", page, fee, false},
      {"pale", page, ".8 g " + fee, false},
      {"a little lower", page, text("1 0 0 1 92 37", "+ 9 fee"), false},
      {"with another line", page, fee + text("1 0 0 1 92 26", "a day"), false},
      {"farther away in the same row", page, text("1 0 0 1 130 40", "+ 9 fee"), false},
      {"small print of some lines there", text("1 0 0 1 10 40", "no service"),
       "BT /F 9 Tf 9 TL 100 49 Td (Digitally) Tj T* (Signed by) Tj T* (Bo Miller) Tj ET", true},
      {"a word before the others", text("1 0 0 1 60 40", "liable"), text("1 0 0 1 38 40", "not"), false},
      {"beside a line that runs up", upright, text("0 1 -1 0 100 46", "less"), false},
      {"across such a line", upright, text("1 0 0 1 80 46", "Bo Miller"), true},
      {"a name on a line", text("1 0 0 1 10 40", "Signed") + "52 38 90 .6 re f", text("1 0 0 1 55 40", "Bo"), true},
      {"on underscores", text("1 0 0 1 10 40", "Signed _________"), text("1 0 0 1 52 40", "Bo"), true},
      {"on a line below the whole row", page + "5 37 190 .6 re f", fee, false},
      {"behind a colon", text("1 0 0 1 10 40", "Date:"), text("1 0 0 1 42 40", "1.2.26"), true},
      {"a line below the last one", page, text("1 0 0 1 10 25", "and 9 more"), false},
      {"a name of another size there", page, "BT /F 7 Tf 14 25 Td (Bo Miller) Tj ET", true},
      {"a word between two lines", page + text("1 0 0 1 10 12", "and no more"), "BT /F 6 Tf 40 27 Td (not) Tj ET",
       false},
      {"a ticked box", "1 w 10 40 10 10 re S " + text("1 0 0 1 24 40", "insured"), "1 w 12 42 m 18 48 l S", false},
      {"a stamp", page, "1 w 100 28 70 34 re S " + text("1 0 0 1 106 40", "PAID"), true},
  };
  for (const auto& each : cases) {
    const std::unique_ptr<DKDoc> before = pageWith(each.page, "", ""),
                                 now = pageWith(each.page, each.look, "/Subtype/Widget/FT/Sig/T(s)/F 4");
    DKLaterLooks later;
    later.widgets = {dkPageGetAnnot(dkDocGetPage(now.get(), 0), 0)->ref};
    std::string where;
    EXPECT_EQ(dkPageFindOtherLook(dkDocGetPage(before.get(), 0), dkDocGetPage(now.get(), 0), later, nullptr, where), 0);
    EXPECT_EQ(where.empty(), each.sound) << each.name << ": " << where;
  }
}

// A hostile page may have so many small signs, old and new, that nobody could wait until all are compared.
TEST(SignLooks, ComparingStopsWhenItsTimeIsUp) {
  constexpr std::chrono::milliseconds kLimit{1000}, kLate{8000};
  std::string page = "BT /F 3 Tf ", look = "BT /F 3.5 Tf ";
  // This gives 139 rows of 800 letters on the page and as many new ones, each row 3.8 points below
  // an old one, so there are a great many pairs to compare.
  for (int y = 10; y < 1400; y += 10) {
    page += "1 0 0 1 10 " + std::to_string(y) + " Tm (";
    look += "1 0 0 1 4 " + std::to_string(y - 4) + ".2 Tm (";
    for (int i = 0; i < 400; ++i) page += "xo", look += "no";
    page += ") Tj ", look += ") Tj ";
  }
  const std::string box = "[0 0 1400 1400]";
  const std::unique_ptr<DKDoc> before = pageWith(page + "ET", "", "", box),
                               now = pageWith(page + "ET", look + "ET", "/Subtype/Widget/FT/Sig/T(s)/F 4", box);
  DKLaterLooks later;
  later.widgets = {dkPageGetAnnot(dkDocGetPage(now.get(), 0), 0)->ref};
  // Taken after both documents are open, so the limit counts the comparison alone.
  const auto begin = std::chrono::steady_clock::now();
  VNKProgress progress;
  // The third callback is asked whether to stop, and says yes once a second has gone by.
  progress.SetCallbacks({{}, {}, [=] { return std::chrono::steady_clock::now() > begin + kLimit; }});
  std::string where;
  EXPECT_EQ(dkPageFindOtherLook(dkDocGetPage(before.get(), 0), dkDocGetPage(now.get(), 0), later, &progress, where),
            VNK_CANCEL);
  // Stopping may lag behind the limit, but by less than seven seconds.
  EXPECT_LT(std::chrono::steady_clock::now() - begin, kLate);
}

// Before anybody has drawn there.
TEST(SignLooks, APlaceToSignIsFreeOfSigns) {
  const std::unique_ptr<DKDoc> doc = pageWith(kPage, "", "");
  DKPage* page = dkDocGetPage(doc.get(), 0);
  const auto isFree = [&](const Rect& place) {
    DKLaterLooks later;
    // The page is compared with itself, so nothing has changed. `anything` names a place where
    // whatever may come, and what lies there decides.
    later.anything = place;
    std::string where;
    EXPECT_EQ(dkPageFindOtherLook(page, page, later, nullptr, where), 0);
    return where.empty();
  };
  // Rect is top, left, bottom, right. This place holds the underscores, the rule, the square and
  // the slashes.
  EXPECT_TRUE(isFree({70, 5, 5, 195})) << "lines and boxes are there to sign on";
  EXPECT_FALSE(isFree({95, 100, 85, 195})) << "it touches letters";
}

// Some programs draw fields above all comments, and what one of both hides is seen there.
TEST(SignLooks, FieldsAndCommentsHideNothingOfEachOther) {
  const std::string paper = "1 g 0 0 90 20 re f 0 g ", nine = "BT /F 12 Tf 4 6 Td (900) Tj ET",
                    one = "BT /F 12 Tf 4 6 Td (100) Tj ET";
  // The field is object 5 with look 7 and the comment 6 with look 8, both in the same rectangle;
  // `flags` are those of the comment.
  const auto pageOf = [&](const std::string& field, const std::string& comment, const std::string& flags = "4") {
    PdfBuilder pdf = PdfBuilder::Page(kPage, kFont);
    pdf.Replace(3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Contents 4 0 R/Annots[5 0 R 6 0 R]>>");
    pdf.Add("<</Subtype/Widget/FT/Sig/T(s)/F 4/Rect[100 20 190 40]/AP<</N 7 0 R>>>>");
    pdf.Add("<</Subtype/FreeText/F " + flags + "/Rect[100 20 190 40]/AP<</N 8 0 R>>>>");
    for (const std::string& look : {field, comment})
      pdf.AddStream("/Subtype/Form/BBox[0 0 90 20]/Resources<<" + kFont + ">>", look);
    std::unique_ptr<DKDoc> doc;
    EXPECT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
    return doc;
  };
  // The document from pageOf lives until the end of the full expression, long enough for its page.
  // A blank field gives the same picture above or below the comment.
  EXPECT_TRUE(dkPageHasOneOrder(dkDocGetPage(pageOf(" ", paper + nine).get(), 0), nullptr));
  // Both paint white paper first, so whichever is drawn last shows its number, 100 or 900, and
  // hides the other.
  EXPECT_FALSE(dkPageHasOneOrder(dkDocGetPage(pageOf(paper + one, paper + nine).get(), 0), nullptr));
  EXPECT_FALSE(dkPageHasOneOrder(dkDocGetPage(pageOf(paper + one, paper + nine, "36").get(), 0), nullptr))
      << "on paper";

  // Here the field lies under the comment; other comments that came later make no difference.
  const std::unique_ptr<DKDoc> before = pageOf(" ", one), now = pageOf(paper + nine, one);
  DKLaterLooks later;
  later.widgets = {dkPageGetAnnot(dkDocGetPage(now.get(), 0), 0)->ref};
  // Object 99 isn't among the annotations of this page, so the comment here isn't announced as
  // new.
  later.comments = {dkRefMake(99, 0)};
  std::string where;
  EXPECT_EQ(dkPageFindOtherLook(dkDocGetPage(before.get(), 0), dkDocGetPage(now.get(), 0), later, nullptr, where), 0);
  EXPECT_EQ(where, "page 1");
}
