// Texts within patterns and soft masks: they are found where they are seen, and a change stays with its page.
#include "dkd/visual/dksheets.h"

#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkoutlines.h"
#include "dkd/visual/dktextreplace.h"
#include "dkd/visual/dktreeedit.h"
#include "global/ichar.h"
#include "tests/visual/editedpage.h"

namespace {

// Both the page and the form take their resources from here. The object numbers hold by order
// alone: a new page fills numbers 1 to 4, so what sheetPage adds counts on from 5.
constexpr char kResources[] = "/Font<</F 9 0 R>>/Pattern<</T 5 0 R>>/ExtGState<</M 6 0 R>>/XObject<</Fm 8 0 R>>";

// A pattern with a word, which is also seen through a mask with another one, and a form that sets both itself.
PdfBuilder sheetPage() {
  // One fill with the pattern covers x 100 to 200 and y 0 to 50. Next a red square is drawn
  // through mask M, and last comes the form. The q and Q keep the mask from the form, which would
  // otherwise be drawn through it as well.
  PdfBuilder pdf =
      PdfBuilder::Page("/Pattern cs /T scn 100 0 100 50 re f q /M gs 1 0 0 rg 0 60 100 40 re f Q /Fm Do", kResources);
  // Becomes object 5. The calls after it make 6 the graphics state, 7 the mask's group, 8 the form
  // and 9 the font, so their order must stay as it is.
  pdf.AddStream(
      "/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 40 10]/XStep 40/YStep 20/Resources<</Font<</F 9 0 R>>>>",
      "BT /F 10 Tf 2 2 Td (Tile) Tj ET");
  pdf.Add("<</SMask<</S/Alpha/G 7 0 R>>>>");
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 200 200]/Group<</S/Transparency>>/Resources<</Font<</F 9 0 R>>>>",
                "BT /F 30 Tf 5 65 Td (Mask) Tj ET");
  // The matrix lifts what the form draws by 120, so its fill covers y 120 to 140 on the page.
  pdf.AddStream(
      "/Type/XObject/Subtype/Form/BBox[0 0 99 99]/Matrix[1 0 0 1 0 120]/Resources<<" + std::string(kResources) + ">>",
      "/Pattern cs /T scn 0 0 80 20 re f");
  pdf.Add("<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>");
  return pdf;
}

// Collects the texts of the sheets in the order they are visited, and their boxes in the same
// order if asked. It walks the whole tree of a sheet, so texts inside groups count too.
std::vector<std::string> wordsOn(DKPage* page, std::vector<Rect>* boxes = nullptr) {
  std::vector<std::string> words;
  const int error = dkPageForEachSheet(page, [&](DKSheet& sheet) {
    const DKGroup* root = sheet.page.content->root;
    for (const DKVisual* each = root; each; each = dkVisGetNextInTree(each, root)) {
      if (each->kind != DKVisualKind::Text) continue;
      words.push_back(istrtoUTF8(dkTextGetString(static_cast<const DKText*>(each))));
      if (boxes) boxes->push_back(each->bbox);
    }
    return 0;
  });
  EXPECT_EQ(error, 0);
  return words;
}

}  // namespace

TEST(Sheets, HaveTheirObjectsWhereTheyAreSeen) {
  EditedPage edited(sheetPage());
  std::vector<Rect> boxes;
  // Pattern object 5 is used twice, by the page and by the form, and gives its word once for each
  // use.
  EXPECT_EQ(wordsOn(edited.page(), &boxes), (std::vector<std::string>{"Tile", "Mask", "Tile"}));
  ASSERT_EQ(boxes.size(), 3U);
  // Cells are 40 wide and start at 0, 40, 80. The one at 80 is the first to pass x 100, where the
  // square begins, and its word starts 2 further in.
  EXPECT_NEAR(boxes[0].left, 82, 1) << "the first cell that reaches into the square";
  EXPECT_NEAR(boxes[1].left, 5, 1);
  EXPECT_NEAR(boxes[2].bottom, 120, 3) << "the form lies higher";
  EXPECT_FALSE(edited.page()->changed) << "looking is no change";
}

TEST(Sheets, PlacesOfThePageLeadToEachPartThatIsSeenThere) {
  EditedPage edited(sheetPage());
  std::size_t count = 0;
  // Covers x 130 to 170 and y 0 to 30. With cells of 40 by 20 it touches the columns at 120 and
  // 160 and the rows at 0 and 20, hence four places below.
  const Quad place = quadFromRect({30, 130, 0, 170});  // as wide as a cell, as high as one and a half
  dkPageForEachSheet(edited.page(), [&](DKSheet& sheet) {
    const auto places = dkSheetGetPlaces(sheet, {&place, 1});
    if (count++ > 0) return 0;
    EXPECT_EQ(places.size(), 4U);
    for (const Quad& each : places) EXPECT_TRUE(rectOverlap(rectFromQuad(each), sheet.page.content->root->first->bbox));
    return 0;
  });
  EXPECT_GT(count, 0U);
}

TEST(Sheets, AChangeTakesAnotherResourceForThisPage) {
  PdfBuilder pdf = sheetPage();
  EditedPage edited(pdf);
  const DKStream* pattern = dkDocGetObj(edited.doc(), dkRefMake(5, 0)).asStream();
  const std::uint64_t length = pattern->length;
  const std::string before = edited.Colour(140, 10);
  ASSERT_EQ(dkPageForEachSheet(edited.page(),
                               [](DKSheet& sheet) {
                                 DKGroup* root = sheet.page.content->root;
                                 // There is no check for the end of the tree, so this relies on a
                                 // text in each sheet, as sheetPage provides.
                                 DKVisual* each = root;
                                 while (each->kind != DKVisualKind::Text) each = dkVisGetNextInTree(each, root);
                                 return dkPageRemoveVisObject(&sheet.page, each);
                               }),
            0);
  EXPECT_EQ(wordsOn(edited.page()).size(), 0U);
  // The stream that was object 5 at the start keeps its length, so the removal was written to some
  // other object.
  EXPECT_EQ(pattern->length, length) << "others may use it";
  edited.SaveAndReopen();
  EXPECT_EQ(wordsOn(edited.page()).size(), 0U);
}

TEST(Sheets, TheirTextsBecomeShapesToo) {
  EditedPage edited(sheetPage());
  const DrawnPage before(edited.doc(), 2);
  std::size_t kept = 0;
  ASSERT_EQ(dkPageConvertTextObjects(edited.page(), kept), 0);
  EXPECT_EQ(kept, 0U);
  EXPECT_EQ(wordsOn(edited.page()).size(), 0U);
  EXPECT_LE(before.Difference(DrawnPage(edited.doc(), 2)), 60) << "edges of letters";
  edited.SaveAndReopen();
  // Entry 0 heads the list of free objects in a PDF, so the search starts at 1. With no text left,
  // object 9 must not come back as a font.
  for (std::size_t i = 1; i < edited.doc()->xref.entries.size(); ++i) {
    const DKDict* dict = dkDocGetObj(edited.doc(), dkRefMake(static_cast<std::uint32_t>(i), 0)).asDict();
    EXPECT_NE(dkDictGetName(dict, DKN.Type), DKN.Font);
  }
}
