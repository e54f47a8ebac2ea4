// Objects come to pages of other documents with what they use, and share what is there already.
#include <gtest/gtest.h>

#include "dkd/document/dkdocstates.h"
#include "dkd/font/dkfontlist.h"
#include "dkd/visual/dkpagepaste.h"
#include "dkd/visual/dkpagequery.h"
#include "tests/visual/editedpage.h"

namespace {

// Both fonts are read from the system, so the tests need them installed at these paths. They are
// told apart by the shape of their letters.
constexpr char kSans[] = "/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf";
constexpr char kSerif[] = "/usr/share/fonts/truetype/dejavu/DejaVuSerif.ttf";

// A page with a word in an embedded font whose name and widths tell nothing of its letters.
PdfBuilder pageWithFont(const char* program, const std::string& name) {
  PdfBuilder pdf = PdfBuilder::Page("BT /F 40 Tf 20 30 Td (AA) Tj ET", "/Font<</F 5 0 R>>");
  // The references are written as plain numbers, so the order of the calls matters: the font
  // becomes object 5, its descriptor 6 and the font program 7.
  pdf.Add("<</Type/Font/Subtype/TrueType/BaseFont/" + name +
          "/FirstChar 65/LastChar 65/Widths[700]/Encoding/WinAnsiEncoding/FontDescriptor 6 0 R>>");
  pdf.Add("<</Type/FontDescriptor/FontName/" + name + "/Flags 32/FontFile2 7 0 R>>");
  const std::string data = readWholeFile(program);
  pdf.AddStream("/Length1 " + std::to_string(data.size()), data);
  return pdf;
}

// Copies all objects of a page through a file, as the clipboard does.
std::vector<DKVisual*> copyTo(const EditedPage& from, const EditedPage& to, double x) {
  // Folder and exported document are gone when the function returns, so what the callers check and
  // save has to stand without them.
  const TempFolder folder;
  std::vector<DKVisual*> objects, pasted;
  // Collected before anything is pasted, since source and target may be the same page. Groups go
  // as one object together with what they hold.
  for (DKVisual* each = from.root()->first; each; each = each->next) objects.push_back(each);
  EXPECT_EQ(dkPageExportObjects(from.page(), objects, folder.file("part.pdf")), 0);
  std::unique_ptr<DKDoc> part;
  EXPECT_EQ(dkDocOpen(folder.file("part.pdf"), {}, part), 0);
  EXPECT_EQ(dkPagePasteObjects(to.page(), dkDocGetPage(part.get(), 0), dkMatrixTranslation(x, 0), pasted), 0);
  return pasted;
}

}  // namespace

TEST(Paste, ContentBringsTheNamesItFoundAroundIt) {
  // The outer form gives the inner one its own Cs and the page's Other; the pattern has no resources at all.
  PdfBuilder pdf =
      PdfBuilder::Page("/Outer Do /Pattern cs /P scn 100 0 50 50 re f",
                       "/XObject<</Outer 5 0 R>>/Pattern<</P 7 0 R>>/ColorSpace<</Cs/DeviceGray/Other/DeviceRGB>>");
  pdf.AddStream(
      "/Type/XObject/Subtype/Form/BBox[0 0 200 100]/Resources<</XObject<</Inner 6 0 R>>/ColorSpace<</Cs/DeviceCMYK>>>>",
      "/Inner Do");
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 200 100]/Resources<</Font<<>>>>",
                "/Cs cs 1 0 0 0 sc 0 0 50 50 re f /Other cs 1 0 0 sc 50 0 50 50 re f");
  pdf.AddStream("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 9 9]/XStep 9/YStep 9",
                "/Other cs 0 0 1 sc 0 0 9 9 re f");
  const EditedPage from(pdf);
  // The target knows both names too, but as grey. A pasted object that looked them up here would
  // lose its colour.
  EditedPage to(PdfBuilder::Page("", "/ColorSpace<</Cs/DeviceGray/Other/DeviceGray>>"));
  // One point in each square. The first is drawn in cyan ink, whose look on the screen depends on
  // the conversion, so it is only compared with itself.
  const std::string places[] = {from.Colour(25, 25), from.Colour(75, 25), from.Colour(125, 25)};
  EXPECT_EQ(places[1], "FF0000");
  EXPECT_EQ(places[2], "0000FF");
  copyTo(from, to, 0);
  to.SaveAndReopen();
  for (int i = 0; i < 3; ++i) EXPECT_EQ(to.Colour(25 + 50 * i, 25), places[i]) << i;
}

// The page is pasted into itself, so the first round copies one text and the second two, the
// original and the first copy. All of them must point to the very same font.
TEST(Paste, TextsShareTheFontsOfTheDocument) {
  EditedPage page(pageWithFont(kSans, "ABCDEF+F1"));
  const DKFont* font = static_cast<DKText*>(page.At(0))->font;
  for (int times = 1; times < 3; ++times) {
    const std::vector<DKVisual*> pasted = copyTo(page, page, 60);
    ASSERT_EQ(pasted.size(), std::size_t(times));
    for (const DKVisual* each : pasted) EXPECT_EQ(static_cast<const DKText*>(each)->font, font);
  }
  EXPECT_EQ(dkDocGetFontList(page.doc()).size(), 1u);
  // Counted again after reopening, because a second copy of the font could also arise while the
  // file is written.
  page.SaveAndReopen();
  EXPECT_EQ(dkDocGetFontList(page.doc()).size(), 1u);
}

// Apart from the six letters and the plus sign in front, both names are F1, and widths and
// encoding agree as well. Only the font programs differ, and sharing by name would draw the serif
// letters without serifs.
TEST(Paste, FontsOfOneNameWithOtherLettersStayApart) {
  const EditedPage from(pageWithFont(kSerif, "GHIJKL+F1"));
  EditedPage to(pageWithFont(kSans, "ABCDEF+F1"));
  const DrawnPage serif(from.doc(), 2);
  // With its own text out of sight, the target shows nothing but the pasted one and can be
  // compared with the source as a whole.
  static_cast<DKText*>(to.At(0))->matrix = dkMatrixTranslation(0, 200);  // off the page
  copyTo(from, to, 0);
  to.SaveAndReopen();
  EXPECT_EQ(dkDocGetFontList(to.doc()).size(), 2u);
  EXPECT_EQ(serif.Difference(DrawnPage(to.doc(), 2)), 0);
}

TEST(Paste, TheListOfFontsGoesAlongWithUndoAndRedo) {
  EditedPage page(pageWithFont(kSans, "ABCDEF+F1"));
  DKDocStates states(page.doc());
  ASSERT_EQ(states.Add(page.doc()), 0);
  // Enters a bare font, known by its name alone, both as an object of the document and in its
  // list. The list has to be told, as it does not follow from adding the object.
  const auto addFont = [](DKDoc* doc) {
    DKDict* font = dkDictCreate(doc, doc->pool);
    dkDictPut(font, dkNameCreate("BaseFont"), DKObj(dkNameCreate("New")));
    dkDocAddObj(doc, DKObj(font));
    dkDocAddToFontList(doc, font);
  };
  addFont(page.doc());
  ASSERT_EQ(dkDocGetFontList(page.doc()).size(), 2U);
  DKDocStates later(page.doc());
  ASSERT_EQ(later.Add(page.doc()), 0);
  // The first state was noted before the new font came, the second after it.
  const std::unique_ptr<DKDoc> undone = states.Take(), redone = later.Take();
  dkDocPassFontList(page.doc(), undone.get());
  // The font added later does not exist in this state, so its entry must be dropped. The one that
  // remains has to point into this document and not into the one that is left behind.
  ASSERT_EQ(dkDocGetFontList(undone.get()).size(), 1U);
  EXPECT_EQ(dkDocGetFontList(undone.get())[0].dict->doc, undone.get());
  addFont(undone.get());  // again, in place of a Redo
  dkDocPassFontList(undone.get(), redone.get());
  // The list passed on and the document both know the new font; it must be counted once, giving 2
  // and not 3.
  EXPECT_EQ(dkDocGetFontList(redone.get()).size(), 2U);
}

// A page comes as people see it: what its crop box hides would cover the text that is there.
TEST(Paste, PlacedPagesStayCropped) {
  for (const char* turn : {"0", "90"}) {
    // Blue lies wholly outside the crop box, red wholly inside, and green crosses its edge at x =
    // 100.
    PdfBuilder pdf = PdfBuilder::Page("0 0 1 rg 120 0 80 100 re f 1 0 0 rg 10 10 20 20 re f 0 1 0 rg 40 40 100 20 re f");
    // Object 3 is the page itself. The expected points are the same for both angles, so a page is
    // placed in its own coordinates whatever its rotation.
    pdf.Replace(3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/CropBox[0 0 100 100]/Contents 4 0 R/Rotate " +
                       std::string(turn) + ">>");
    const EditedPage source(pdf);
    EditedPage target(PdfBuilder::Page(""));
    DKGroup* group = nullptr;
    ASSERT_EQ(dkPagePlacePage(target.page(), source.page(), dkMatrixTranslation(50, 0), group), 0);
    ASSERT_TRUE(group);
    target.SaveAndReopen();
    EXPECT_EQ(target.Tree(), "group(clip(PP))");
    EXPECT_EQ(target.Colour(70, 20), "FF0000");
    // With the shift of 50, this is x = 90 of the source, inside the crop box; 160 below is x =
    // 110, where the same green bar is cut off.
    EXPECT_EQ(target.Colour(140, 50), "00FF00");
    EXPECT_EQ(target.Colour(160, 50), "FFFFFF") << "it was cropped";
    EXPECT_EQ(target.Colour(180, 20), "FFFFFF") << "it did not come at all";
  }
}
