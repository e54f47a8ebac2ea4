// Pages that are written anew from their objects look and read as before.
#include <gtest/gtest.h>

#include "dkd/document/dkdocpages.h"
#include "dkd/file/dkfilters.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dksave.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpagepaste.h"
#include "dkd/visual/dktextreplace.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvispaint.h"
#include "global/vnkfile.h"
#include "tests/support/drawnpage.h"
#include "tests/support/tempfolder.h"

namespace {

std::unique_ptr<DKDoc> opened(const PdfBuilder& pdf) {
  std::unique_ptr<DKDoc> doc;
  EXPECT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
  return doc;
}

// The page is marked as changed, so saving builds its content from the objects instead of keeping
// the old stream. The given document is altered by this; a picture to compare with has to be drawn
// before.
std::unique_ptr<DKDoc> rewritten(DKDoc* doc) {
  const TempFolder folder;
  const std::string path = (folder.path() / "new.pdf").string();
  dkPageSetChanged(dkDocGetPage(doc, 0));
  EXPECT_EQ(dkDocSave(doc, path), 0);
  std::unique_ptr<DKDoc> again;
  EXPECT_EQ(dkDocOpen(path, {}, again), 0);
  return again;
}

// Contents has to be a single stream here, not an array of them.
std::string contentOf(DKDoc* doc) {
  DKStreamData data;
  EXPECT_EQ(dkStreamDecode(dkDictGet(dkDocGetPage(doc, 0)->dict, DKN.Contents).asStream(), data), 0);
  return data.bytes;
}

struct Case {
  const char* name;
  const char* content;
  const char* resources = "";
};

constexpr char kFont[] = "/Font<</F1<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
// Each page would look different if one detail of its state got lost. With the matrix 10 0 0 1, a
// pen of width 2 is 20 wide and 2 high on the page, which no line width alone can express. In text
// mode 7 the glyphs of AB and CD form one clip until ET; as two clips they would have nothing in
// common and hide the blue ground. Dashes set before a fill are of no use to it, yet the line
// behind it needs them.
constexpr Case kCases[] = {
    {"dashes of lines behind filled paths", "0.5 w [3] 0 d 1 0 0 rg 5 5 20 20 re f 10 50 m 190 50 l S"},
    {"thin lines", "0 w 10 10 m 100 90 l S [4 2] 1 d 10 20 m 100 95 l S"},
    {"flattened pens", "q 10 0 0 1 0 0 cm 2 w 2 10 m 15 80 l S Q 3 w 0 0 1 RG 20 5 m 180 20 l S"},
    {"outlines of text with a flattened pen",
     "q 3 0 0 0.8 0 0 cm BT /F1 60 Tf 1 Tr 4 w 1 30 Td (a) Tj 30 0 Td (b) Tj ET Q BT /F1 20 Tf 150 20 Td (c) Tj ET",
     kFont},
    {"clips within clips",
     "q 10 10 80 80 re W n 1 0 0 rg 0 0 50 50 re f q 30 30 90 90 re W* n 0 g 0 0 200 100 re f Q "
     "0 1 0 rg 60 10 40 10 re f Q 150 10 20 20 re f"},
    {"texts that clip together",
     "q BT /F1 60 Tf 7 Tr 10 20 Td (AB) Tj 1 0 0 rg 90 0 Td (CD) Tj ET 0 0 1 rg 0 0 200 100 re f Q 5 5 9 9 re f",
     kFont},
    {"text state",
     "BT /F1 20 Tf 3 Tc 5 Tw 80 Tz 4 Ts 10 50 Td (a b) Tj [(c) -500 (d)] TJ 0 Tc 100 Tz 1 Tr 0.3 w (e) Tj "
     "ET",
     kFont},
    {"colour spaces", "/S cs 0.7 scn 5 5 50 50 re f /DeviceCMYK cs 60 5 50 50 re f 0.2 0.4 0 0 k 120 5 50 50 re f",
     "/ColorSpace<</S[/Separation/Spot/DeviceRGB<</FunctionType 2/Domain[0 1]/C0[1 1 1]/C1[1 0 0]/N 1>>]>>"},
    {"a pattern, then the colour before it",
     "0 0 1 rg 0 0 40 40 re f /Pattern cs /P scn 50 0 60 60 re f 0 0 1 rg 120 0 "
     "40 40 re f",
     "/Pattern<</P<</PatternType 2/Shading<</ShadingType 2/"
     "ColorSpace/DeviceRGB/Coords[50 0 110 0]/Function<</FunctionType 2/Domain[0 1]/C0[1 0 0]/C1[0 1 0]/N 1>>>>>>>>"},
    {"no pattern chosen, at first and after one",
     "1 0 0 rg 0 0 9 9 re f /Pattern cs 0 0 200 50 re f /P scn 50 0 60 60 re f "
     "/Pattern cs 0 0 200 100 re f 0 g 150 0 9 9 re f",
     "/Pattern<</P<</PatternType 2/Shading<</ShadingType 2/"
     "ColorSpace/DeviceRGB/Coords[50 0 110 0]/Function<</FunctionType 2/Domain[0 1]/C0[1 0 0]/C1[0 1 0]/N 1>>>>>>>>"},
    {"fonts that are lost", "BT /F1 20 Tf 5 50 Td (first) Tj /G 20 Tf 0 -40 Td (second) Tj ET",
     "/Font<</F1<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/G 77 0 R>>"},
    {"opacity that ends", "1 0 0 rg 0 0 100 100 re f q /G gs 0 0 1 rg 50 0 100 60 re f Q 0 1 0 rg 90 50 60 40 re f",
     "/ExtGState<</G<</ca 0.5/BM/Multiply>>>>"},
    {"inline images",
     "q 50 0 0 50 10 10 cm BI /W 2 /H 2 /BPC 8 /CS /RGB /F /AHx ID ff000000ff000000ffffff00>EI Q 0 0 1 rg "
     "100 10 20 20 re f"},
    {"shadings", "q 0.5 0 0 0.5 20 20 cm /Sh sh Q",
     "/Shading<</Sh<</ShadingType 3/ColorSpace/DeviceGray/Coords[80 80 0 80 "
     "80 60]/Function<</FunctionType 2/Domain[0 1]/C0[0]/C1[0.8]/N 1>>>>>>"},
    {"marks with properties of a wrong kind",
     "/Span <4141414141414141414141414141414141414141> BDC 5 5 50 50 re f EMC /P [(BBBBBBBBBBBBBBBBBBBBBBBB)] BDC EMC"},
    {"marks that are not closed", "/P <</MCID 0>> BDC 1 0 0 rg 5 5 50 50 re f EMC EMC /Span BMC 70 5 50 50 re f"},
};

}  // namespace

TEST(Rewrite, LooksAsBefore) {
  for (const Case& c : kCases) {
    SCOPED_TRACE(c.name);
    const std::unique_ptr<DKDoc> doc = opened(PdfBuilder::Page(c.content, c.resources));
    const DrawnPage before(doc.get(), 2);
    const std::unique_ptr<DKDoc> again = rewritten(doc.get());
    EXPECT_LE(before.Difference(DrawnPage(again.get(), 2)), 3) << contentOf(again.get());
    const std::string once = contentOf(again.get());
    // Rewriting has to settle at once: a second round gives the same bytes, or a page would go on
    // changing each time it is saved.
    EXPECT_EQ(contentOf(rewritten(again.get()).get()), once);
  }
}

// In the first three cases the font is a dead reference, no dictionary, or missing, but its name
// can still be written. The fourth has text and no Tf at all, so the page must not count as
// editable. The fifth shows an empty string, so nothing can be lost.
TEST(Rewrite, NoTextIsLostForItsFont) {
  const struct {
    const char *content, *resources;
    bool isEditable;
  } cases[] = {
      {"BT /G 20 Tf 5 50 Td (text) Tj ET", "/Font<</G 77 0 R>>", true},
      {"BT /G 20 Tf 5 50 Td (text) Tj ET", "/Font<</G[1]>>", true},
      {"BT /G 20 Tf 5 50 Td (text) Tj ET", "", true},
      {"BT 5 50 Td (text) Tj ET", "", false},
      {"BT 5 50 Td () Tj ET", "", true},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.content);
    const std::unique_ptr<DKDoc> doc = opened(PdfBuilder::Page(c.content, c.resources));
    EXPECT_EQ(dkPageIsEditable(dkDocGetPage(doc.get(), 0)), c.isEditable);
    if (c.isEditable && std::string_view(c.content).find("text") != std::string_view::npos) {
      EXPECT_NE(contentOf(rewritten(doc.get()).get()).find("text"), std::string::npos);
    }
  }
}

// After cs no pattern is chosen yet, and black, the colour at the start, must not take its place.
TEST(Rewrite, WithoutAPatternNothingIsPainted) {
  EXPECT_EQ(DrawnPage(PdfBuilder::Page("/Pattern cs 0 0 200 100 re f")).At(30, 30), "FFFFFF");
}

// They lie in the page's own memory, which is gone when the document is saved.
TEST(Rewrite, NoResourceHoldsPropertiesOfAWrongKind) {
  // The properties are a string, where BDC takes a name or a dictionary. The mark is kept with an
  // empty dictionary written in place, and no entry is made under Properties.
  const std::unique_ptr<DKDoc> doc = opened(PdfBuilder::Page("/Span <4141414141414141> BDC 5 5 50 50 re f EMC"));
  const std::unique_ptr<DKDoc> again = rewritten(doc.get());
  EXPECT_NE(contentOf(again.get()).find("/Span <<>>"), std::string::npos) << contentOf(again.get());
  EXPECT_EQ(dkDictGetDict(dkDocGetPage(again.get(), 0)->resources, DKN.Properties), nullptr);
}

// A content stream cannot hold references, so P with its Metadata 4 0 R has to be named through
// the resources. The dictionary with Lang has none and may stand in the content itself.
TEST(Rewrite, ReferencesOfMarksStayInTheResources) {
  const std::unique_ptr<DKDoc> doc =
      opened(PdfBuilder::Page("/Placed /P BDC 5 5 50 50 re f EMC /Span <</Lang(de)>> BDC 60 5 9 9 re f EMC",
                              "/Properties<</P<</Metadata 4 0 R>>>>"));
  const std::string content = contentOf(rewritten(doc.get()).get());
  EXPECT_NE(content.find("/Placed /P"), std::string::npos) << content;
  EXPECT_NE(content.find("/Lang"), std::string::npos) << content;
}

// A mark with nothing before its EMC goes, except Tx. The search for /P would also hit a longer
// name such as /Pattern, so this page must not use one.
TEST(Rewrite, MarksAroundNothingGo) {
  const std::string content = contentOf(
      rewritten(opened(PdfBuilder::Page("/P <</MCID 3>> BDC EMC /Tx BMC EMC /Q BMC 0 0 9 9 re f EMC")).get()).get());
  EXPECT_EQ(content.find("/P"), std::string::npos) << content;
  EXPECT_NE(content.find("/Tx BMC"), std::string::npos) << "an empty field has it";
  EXPECT_NE(content.find("/Q BMC"), std::string::npos);
}

// The form's lines take their width from the page's state, and its matrix moves a soft mask that was set before.
TEST(Rewrite, KeepsFormsAndMasks) {
  // The form is drawn at twice its size and moved by 10, so its red rectangle covers 30 to 90
  // across and 50 to 80 up. The mask is white from 0 to 25 in the same space, which becomes 10 to
  // 60. So 40, 60 is red and 80, 60 is hidden.
  PdfBuilder pdf =
      PdfBuilder::Page("5 w [8 4] 0 d 0 0 1 RG q 2 0 0 2 10 10 cm /M gs /Fm Do Q 0 0 m 200 100 l S",
                       "/XObject<</Fm 5 0 R/Unused 5 0 R>>/ExtGState<</M<</SMask<</S/Luminosity/G 6 0 R>>>>>>");
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 50 40]/Resources<<>>",
                "0 10 m 50 10 l S 1 0 0 rg 10 20 30 15 re f");
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 50 40]/Group<</S/Transparency/CS/DeviceGray>>",
                "1 g 0 0 25 40 re f");
  const std::unique_ptr<DKDoc> doc = opened(pdf);
  const DrawnPage before(doc.get(), 2);
  EXPECT_EQ(before.At(40, 60), "FF0000");
  EXPECT_EQ(before.At(80, 60), "FFFFFF");
  const std::unique_ptr<DKDoc> again = rewritten(doc.get());
  EXPECT_LE(before.Difference(DrawnPage(again.get(), 2)), 3) << contentOf(again.get());
  // Unused points to the same object as Fm; entries are kept by the names in use, not by the
  // objects they lead to.
  EXPECT_EQ(dkDictGetDict(dkDocGetPage(again.get(), 0)->resources, DKN.XObject)->count, 1U);
}

// What text operators have set outside a form holds in it too, unless the form sets its own.
TEST(Rewrite, KeepsTheTextStateOfForms) {
  // 18 TL is of no use to the page's own texts, but the form needs it. The last Do falls under
  // text mode 7 and the clip of the A, which have to hold for the form as well.
  PdfBuilder pdf =
      PdfBuilder::Page("BT /F1 20 Tf 12 Tc 5 80 Td (wide) Tj ET 0 Tc 18 TL q /Fm Do Q BT 7 Tr 0 0 Td (A) Tj ET /Fm Do",
                       "/XObject<</Fm 5 0 R>>/Font<</F1<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>");
  // The form sets no font: F1 at 20 comes from the page, and the ' operator goes down by the
  // page's leading, from 50 to 32.
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 200 100]/Resources<<>>", "BT 5 50 Td (first) Tj (second) ' ET");
  const std::unique_ptr<DKDoc> doc = opened(pdf);
  const DrawnPage before(doc.get(), 2);
  const std::unique_ptr<DKDoc> again = rewritten(doc.get());
  EXPECT_LE(before.Difference(DrawnPage(again.get(), 2)), 3) << contentOf(again.get());
}

// An image that was deleted must not stay in the file only because some old form has no resources of its own.
TEST(Rewrite, KeepsOnlyResourcesThatAreUsed) {
  // The form Fm has no resources and finds Inner in those of the page; Inner in turn finds F1
  // there. Deleted leads to the same object as Inner but no content names it. Gone has no object,
  // and F2 is a form, not a font.
  PdfBuilder pdf = PdfBuilder::Page("/Fm Do",
                                    "/XObject<</Fm 5 0 R/Inner 6 0 R/Deleted 6 0 R>>/Font<</F1<</Type/Font"
                                    "/Subtype/Type1/BaseFont/Helvetica>>/Gone 99 0 R/F2 5 0 R>>");
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 200 100]", "/Inner Do");
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 200 100]", "BT /F1 40 Tf 5 50 Td (text) Tj ET");
  const std::unique_ptr<DKDoc> doc = opened(pdf);
  const DrawnPage before(doc.get(), 1);
  const auto entries = [](DKDoc* of, DKName category) {
    return dkDictGetDict(dkDocGetPage(of, 0)->resources, category)->count;
  };
  const std::unique_ptr<DKDoc> again = rewritten(doc.get());
  EXPECT_LE(before.Difference(DrawnPage(again.get(), 1)), 3);
  EXPECT_EQ(entries(again.get(), DKN.XObject), 2U);
  EXPECT_EQ(entries(again.get(), DKN.Font), 1U);

  // This page is saved without being changed, and unused names are no reason to drop an entry
  // then: Deleted stays and makes 3.
  const std::unique_ptr<DKDoc> untouched = opened(pdf);
  const TempFolder folder;
  const std::string path = (folder.path() / "new.pdf").string();
  ASSERT_EQ(dkDocSave(untouched.get(), path), 0);
  std::unique_ptr<DKDoc> saved;
  ASSERT_EQ(dkDocOpen(path, {}, saved), 0);
  EXPECT_EQ(entries(saved.get(), DKN.XObject), 3U);
  EXPECT_EQ(entries(saved.get(), DKN.Font), 1U) << "entries that lead nowhere, and what is no font, go";
}

TEST(Rewrite, FormsFindOutsideWhatTheirResourcesLack) {
  PdfBuilder pdf = PdfBuilder::Page("/Fm Do",
                                    "/XObject<</Fm 5 0 R/Unused 5 0 R>>/ColorSpace<</Cs/DeviceRGB>>/Font<</F1<<"
                                    "/Type/Font/Subtype/Type1/BaseFont/Helvetica>>/F2 6 0 R>>");
  // The form's Font dictionary is present but has no F1, and its ColorSpace is missing; for both
  // the search has to go on to the page.
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 200 100]/Resources<</Font<<>>>>",
                "/Cs cs 1 0 0 sc 150 50 20 20 re f BT /F1 40 Tf 5 50 Td (text) Tj ET");
  // F2 is a real font, so it can only go because it is not used.
  pdf.Add("<</Type/Font/Subtype/Type1/BaseFont/Courier>>");
  const std::unique_ptr<DKDoc> doc = opened(pdf);
  const DrawnPage before(doc.get(), 1);
  EXPECT_EQ(before.At(160, 60), "FF0000");
  const std::unique_ptr<DKDoc> again = rewritten(doc.get());
  const DKDict* resources = dkDocGetPage(again.get(), 0)->resources;
  EXPECT_TRUE(dkDictFind(dkDictGetDict(resources, DKN.Font), dkNameCreate("F1")));
  EXPECT_FALSE(dkDictFind(dkDictGetDict(resources, DKN.Font), dkNameCreate("F2")));
  EXPECT_LE(before.Difference(DrawnPage(again.get(), 1)), 3);
}

// Patterns, masks and glyphs are no part of the page's content, but look into its resources too.
TEST(Rewrite, KeepsWhatIsNamedOnlyBelow) {
  constexpr char kText[] = "BT /F1 80 Tf 5 20 Td (HHH) Tj ET";
  // Object 5 is the pattern, mask or glyph that names F1. It is also listed as Unused, which no
  // content calls, so the whole XObject category has to go.
  const auto page = [&](const char* content, const std::string& resources, const char* keys, const char* drawn) {
    PdfBuilder pdf = PdfBuilder::Page(content, kFont + resources + "/XObject<</Unused 5 0 R>>");
    pdf.AddStream(keys, drawn);
    return pdf;
  };
  // The pattern has empty resources, the form of the mask and the glyph font have none; each has
  // to find F1 in those of the page.
  const PdfBuilder pages[] = {
      page("/Pattern cs /P scn 0 0 200 100 re f", "/Pattern<</P 5 0 R>>",
           "/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 200 100]/XStep 200/YStep 100/Resources<<>>", kText),
      page("/G gs 0 0 200 100 re f", "/ExtGState<</G<</SMask<</S/Alpha/G 5 0 R>>>>>>",
           "/Subtype/Form/Group<</S/Transparency>>/BBox[0 0 200 100]", kText),
      page("/T 1 Tf BT 5 20 Td (a) Tj ET",
           "/Font<</T<</Type/Font/Subtype/Type3/FontBBox[0 0 200 100]/FontMatrix[1 0 0 1 0 0]/FirstChar 97/LastChar 97"
           "/Widths[200]/Encoding<</Differences[97/a]>>/CharProcs<</a 5 0 R>>>>/F1<</Type/Font/Subtype/Type1/BaseFont"
           "/Helvetica>>>>",
           "", "200 0 d0 BT /F1 80 Tf (HHH) Tj ET")};
  for (const PdfBuilder& pdf : pages) {
    const std::unique_ptr<DKDoc> doc = opened(pdf);
    const DrawnPage before(doc.get(), 1);
    // This point lies on the first H, so the comparison below is not one of two empty pages.
    EXPECT_EQ(before.At(18, 50), "000000");
    const std::unique_ptr<DKDoc> again = rewritten(doc.get());
    EXPECT_LE(before.Difference(DrawnPage(again.get(), 1)), 3);
    EXPECT_TRUE(dkDictFind(dkDictGetDict(dkDocGetPage(again.get(), 0)->resources, DKN.Font), dkNameCreate("F1")));
    EXPECT_FALSE(dkDictFind(dkDocGetPage(again.get(), 0)->resources, DKN.XObject));
  }
}

// A page's own resources hide those of the page tree only as far as they go.
TEST(Rewrite, FindsWhatStandsAboveThePage) {
  // Fm stands in both places and the page's own has to win: the other would cover the whole page
  // with the red that is still set, and 75, 75 would not be white. C and D stand only in the page
  // tree, in a category that the page lacks.
  PdfBuilder pdf = PdfBuilder::Page("/C cs 1 scn 0 0 50 50 re f /Fm Do", "/XObject<</Fm 5 0 R>>");
  pdf.Replace(2,
              "<</Type/Pages/Kids[3 0 R 3 0 R]/Count 2/Resources<</XObject<</Fm 6 0 R/Unused 6 0 R>>/ColorSpace<</D"
              "/DeviceGray/C[/Separation/S/DeviceRGB<</FunctionType 2/Domain[0 1]/C0[1 1 1]/C1[1 0 0]/N 1>>]>>>>>>");
  pdf.AddStream("/Subtype/Form/BBox[0 0 200 100]/Resources<</ColorSpace<<>>>>", "/D cs 0.2 sc 100 0 50 50 re f");
  pdf.AddStream("/Subtype/Form/BBox[0 0 200 100]", "0 0 200 100 re f");
  // C turns tint 1 into its C1, red. D is gray, and 0.2 * 255 = 51 is 33 in hex.
  const auto check = [](DKDoc* doc) {
    const DrawnPage drawn(doc, 1);
    EXPECT_EQ(drawn.At(25, 25), "FF0000");
    EXPECT_EQ(drawn.At(125, 25), "333333");
    EXPECT_EQ(drawn.At(75, 75), "FFFFFF");
  };
  const std::unique_ptr<DKDoc> doc = opened(pdf);
  check(doc.get());
  EXPECT_EQ(dkDictGetDict(dkDocGetPage(doc.get(), 0)->dict, DKN.Resources)->count, 1U) << "reading changes nothing";
  check(rewritten(doc.get()).get());

  // A page that goes elsewhere takes along what it needs.
  const TempFolder folder;
  std::unique_ptr<DKDoc> other;
  // Opened afresh, because doc was rewritten above and no longer shows what a page needs from the
  // tree.
  const std::unique_ptr<DKDoc> from = opened(pdf);
  ASSERT_EQ(dkPagesWriteFile({dkDocGetPage(from.get(), 0)}, folder.file("one.pdf")), 0);
  ASSERT_EQ(dkDocOpen(folder.file("one.pdf"), {}, other), 0);
  check(other.get());
  EXPECT_EQ(dkDictGetDict(dkDocGetPage(other.get(), 0)->resources, DKN.XObject)->count, 1U);
  const std::unique_ptr<DKDoc> moved = opened(pdf);
  // Object 3 stands twice in Kids, so the page that is left is the same object as the one deleted
  // and still has to find C and D.
  ASSERT_EQ(dkDocDeletePages(moved.get(), 1, 1), 0);
  ASSERT_EQ(dkDocSave(moved.get(), folder.file("two.pdf")), 0);
  ASSERT_EQ(dkDocOpen(folder.file("two.pdf"), {}, other), 0);
  check(other.get());
}

// Layers have to stay in the resources, where viewers look for them.
TEST(Rewrite, KeepsLayers) {
  const std::unique_ptr<DKDoc> doc =
      opened(PdfBuilder::Page("/OC /L BDC 0 0 50 50 re f EMC", "/Properties<</L<</Type/OCG/Name(Notes)>>>>"));
  const std::unique_ptr<DKDoc> again = rewritten(doc.get());
  // The mark is an object of its own, and the path follows it as a sibling, not as a child; the
  // layer is asked of the path.
  const DKVisual* mark = dkPageGetContent(dkDocGetPage(again.get(), 0))->root->first;
  ASSERT_TRUE(mark && mark->next && mark->next->layer);
  EXPECT_EQ(dkDictGet(mark->next->layer->layer.asDict(), DKN.Name).asString(), "Notes");
}

// What was not read whole must not replace the page.
TEST(Rewrite, LeavesDamagedPagesAlone) {
  PdfBuilder pdf = PdfBuilder::Page("0 0 10 10 re f");
  const std::unique_ptr<DKDoc> doc = opened(pdf);
  DKPage* page = dkDocGetPage(doc.get(), 0);
  // Set by hand, as this content is sound: saving has to refuse a page that is both incomplete and
  // changed, and to leave the old stream in place.
  dkPageGetContent(page)->complete = false;
  dkPageSetChanged(page);
  const TempFolder folder;
  EXPECT_NE(dkDocSave(doc.get(), (folder.path() / "new.pdf").string()), 0);
  EXPECT_EQ(contentOf(doc.get()), "0 0 10 10 re f");
}

// One edit that cannot be saved would hold up all others.
TEST(Rewrite, DamagedPagesCannotBeEdited) {
  PdfBuilder pdf = PdfBuilder::Page("");
  pdf.Replace(4, "<</Filter/FlateDecode/Length 9>>stream\nnot flate\nendstream");
  const std::unique_ptr<DKDoc> doc = opened(pdf);
  DKPage* page = dkDocGetPage(doc.get(), 0);
  // The edit is refused at once, and the page does not count as changed. Otherwise saving would
  // fail as it does in LeavesDamagedPagesAlone.
  EXPECT_EQ(dkPageDrawRect(page, {20, 10, 10, 20}, {}), nullptr);
  const TempFolder folder;
  EXPECT_EQ(dkDocSave(doc.get(), (folder.path() / "new.pdf").string()), 0);
}

// A form that could only be read in part is drawn as far as it goes, and stays in the file as it is.
TEST(Rewrite, DamagedFormsCannotBeEdited) {
  // The spaces make the data long enough to be cut at 500 bytes behind the text: the form still
  // has its word, but its end is missing.
  const std::string text = "BT /F1 20 Tf 5 50 Td (text) Tj ET " + std::string(1000, ' ');
  PdfBuilder pdf = PdfBuilder::Page("/Fm Do", std::string(kFont) + "/XObject<</Fm 5 0 R>>");
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 200 100]/Filter/FlateDecode",
                dkFlateEncode(text, 0).substr(0, 500));
  const std::unique_ptr<DKDoc> doc = opened(pdf);
  DKPage* page = dkDocGetPage(doc.get(), 0);
  DKGroup* root = dkPageGetContent(page)->root;
  DKVisual* found = root->first;
  while (found && found->kind != DKVisualKind::Text) found = dkVisGetNextInTree(found, root);
  ASSERT_TRUE(found);
  // Both edits would need the form's content written anew or moved into the page, and part of that
  // content was never read.
  EXPECT_NE(dkTextSetString(page, static_cast<DKText*>(found), u"tent"), 0);
  EXPECT_NE(dkGroupDissolve(page, static_cast<DKGroup*>(root->first)), 0);
  // The page's own content was read whole and only calls the form, so it may be rewritten while
  // the form's stream stays.
  dkPageSetChanged(page);
  const TempFolder folder;
  EXPECT_EQ(dkDocSave(doc.get(), folder.file("new.pdf")), 0);
}

TEST(Rewrite, FormsFromOtherPagesKeepTheirResources) {
  PdfBuilder pdf = PdfBuilder::Page("/Fm Do", "/XObject<</Fm 5 0 R>>/ColorSpace<</Cs/DeviceRGB>>");
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 200 100]", "/Cs cs 1 0 0 sc 0 0 200 100 re f");
  // Both pages have a Cs, one gray and one RGB. The form has no resources, so after pasting it
  // would find the gray one unless its own goes with it.
  const std::unique_ptr<DKDoc> doc = opened(PdfBuilder::Page("", "/ColorSpace<</Cs/DeviceGray>>")),
                               source = opened(pdf);
  std::vector<DKVisual*> pasted;
  ASSERT_EQ(dkPagePasteObjects(dkDocGetPage(doc.get(), 0), dkDocGetPage(source.get(), 0), {}, pasted), 0);
  const std::unique_ptr<DKDoc> again = rewritten(doc.get());
  EXPECT_EQ(DrawnPage(again.get(), 1).At(100, 50), "FF0000");
}

// What a page has from its content alone stays in its resources when its objects are released.
TEST(Rewrite, ResourcesOutliveThePagesObjects) {
  const std::unique_ptr<DKDoc> doc = opened(
      PdfBuilder::Page("/OC <</Type/OCMD/P/AnyOn>> BDC BT /Courier 20 Tf 5 50 Td (text) Tj ET EMC 0 0 9 9 re f"));
  const TempFolder folder;
  // Each round after the first has to read the page from what the one before has made, as the
  // release drops its objects. An entry that pointed into them would be lost or broken by then.
  for (int i = 0; i < 3; ++i) {
    dkPageSetChanged(dkDocGetPage(doc.get(), 0));
    ASSERT_EQ(dkDocSave(doc.get(), folder.file("new.pdf")), 0);
    dkPageRelease(doc.get(), 0);
  }
  std::unique_ptr<DKDoc> again;
  ASSERT_EQ(dkDocOpen(folder.file("new.pdf"), {}, again), 0);
  const DKDict* resources = dkDocGetPage(again.get(), 0)->resources;
  // Gives the name under key in the category's first entry, or null without any entry. The
  // comparisons below are of pointers, so they rely on dkNameCreate giving the same one for the
  // same text.
  const auto first = [&](DKName category, DKName key) {
    const DKDict* entries = dkDictGetDict(resources, category);
    return entries && entries->count ? dkDictGetName(dkDictGetDict(entries, entries->entries[0].key), key) : nullptr;
  };
  EXPECT_EQ(first(DKN.Font, DKN.BaseFont), dkNameCreate("Courier"));
  EXPECT_EQ(first(DKN.Properties, DKN.Type), dkNameCreate("OCMD"));
}
