#include "dkd/visual/dkcolourarray.h"

#include <algorithm>

#include "dkd/visual/dkvispaint.h"
#include "tests/visual/editedpage.h"

namespace {

constexpr double kRed[] = {200 / 255.0, 10 / 255.0, 10 / 255.0}, kBlue[] = {0, 0, 1};

DKReplaceColours redToBlue() {
  const DKColourSpace* rgb = dkColourDevice(DKColourSpace::Family::RGB);
  return {.from = {rgb, kRed, {}}, .to = {rgb, kBlue, {}}};
}

std::size_t replaced(DKPage* page, const DKReplaceColours& request) {
  std::size_t count = 0;
  EXPECT_EQ(dkPageReplaceColours(page, request, count), 0);
  return count;
}

}  // namespace

TEST(ColourArray, EachColourIsListedOnce) {
  const std::string inks =
      "/ColorSpace<</S[/Separation/Gold/DeviceRGB<</FunctionType 2/Domain[0 1]/N 1/C0[1 1 1]/C1[1 .8 0]>>]"
      "/T[/Separation/Gold/DeviceRGB<</FunctionType 2/Domain[0 1]/N 1/C0[1 1 1]/C1[1 .8 0]>>]>>"
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
  const EditedPage edited{
      PdfBuilder::Page("/S cs 1 scn 0 0 9 9 re f /T cs 1 scn 20 0 9 9 re f 0 1 0 0 k 40 0 9 9 re f "
                       "BT /F 9 Tf 9 50 Td (Text) Tj ET",
                       inks)};
  const std::vector<DKSwatch>& swatches = dkDocGetColourCatalogue(edited.doc(), nullptr);
  const auto find = [&](std::string_view text) {
    const auto is = [&](const DKSwatch& each) { return dkColourGetText(edited.doc(), each.colour) == text; };
    EXPECT_EQ(std::count_if(swatches.begin(), swatches.end(), is), 1) << text;
    return std::find_if(swatches.begin(), swatches.end(), is);
  };
  EXPECT_FALSE(find("Gold=100")->text);
  EXPECT_TRUE(find("C=0 M=100 Y=0 K=0")->text);
  dkVisSetFillColour(edited.page(), edited.At(0), redToBlue().to);
  dkDocGetColourCatalogue(edited.doc(), nullptr);
  find("R=0 G=0 B=255");
}

TEST(ColourArray, AFileBringsColoursAlongWithTheirNumbers) {
  PdfBuilder pdf = PdfBuilder::Page("0 0 1 rg 0 0 9 9 re f");
  const int form = pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 99 99]/VKA_OFFSET 7", "0 1 0 rg 0 0 9 9 re f");
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/VKA_AP " + std::to_string(form) + " 0 R>>");
  const EditedPage edited(pdf);
  const std::vector<DKSwatch>& swatches = dkDocGetColourCatalogue(edited.doc(), nullptr);
  ASSERT_EQ(swatches.size(), 4U) << "black and red are always there";
  EXPECT_EQ(dkColourGetText(edited.doc(), swatches[0].colour), "R=0 G=255 B=0");
  EXPECT_EQ(swatches[0].number, 7);
  EXPECT_EQ(dkColourGetText(edited.doc(), swatches[3].colour), "R=0 G=0 B=255");
  EXPECT_EQ(swatches[3].number, 10);
  EXPECT_FALSE(dkDictFind(edited.doc()->catalog, dkNameCreate("VKA_AP"))) << "they are not written again";
}

TEST(ColourArray, OnlyWhatLooksAlikeIsReplaced) {
  const char* const content =
      "0.784 0.039 0.039 rg 0 0 9 9 re f 0.831 0 0.086 rg 20 0 9 9 re f 0.835 0.039 0.039 rg 40 0 9 9 re f "
      "0.784 0.039 0.039 RG q 60 0 20 9 re W n 60 0 9 9 re S Q BT /F 9 Tf 0.784 0.039 0.039 rg 9 50 Td (Text) Tj ET";
  const std::string fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
  const struct {
    bool fills, lines, texts, shapes;
    std::size_t count;
  } cases[] = {{true, true, true, true, 4},
               {false, true, true, true, 1},
               {true, false, true, true, 3},
               {true, true, false, true, 3},
               {true, true, true, false, 1}};
  for (const auto& each : cases) {
    EditedPage edited(PdfBuilder::Page(content, fonts));
    DKReplaceColours request = redToBlue();
    request.fills = each.fills;
    request.lines = each.lines;
    request.texts = each.texts;
    request.shapes = each.shapes;
    EXPECT_EQ(replaced(edited.page(), request), each.count);
    EXPECT_EQ(replaced(edited.page(), request), 0u) << "there is none left";
    edited.SaveAndReopen();
  }
}

TEST(ColourArray, PagesGoOnSharingTheirLetterhead) {
  PdfBuilder pdf = PdfBuilder::Page("/X Do");
  const int form = pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 99 99]", "0.784 0.039 0.039 rg 0 0 9 9 re f");
  const std::string page =
      "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</XObject<</X " + std::to_string(form) + " 0 R>>>>>>";
  pdf.Replace(3, page);
  const int second = pdf.Add(page), third = pdf.Add(page);
  pdf.Replace(2, "<</Type/Pages/Count 3/MediaBox[0 0 200 100]/Kids[3 0 R " + std::to_string(second) + " 0 R " +
                     std::to_string(third) + " 0 R]>>");
  const EditedPage edited(pdf);
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(replaced(edited.page(i), redToBlue()), 1u);
    dkPageRelease(edited.doc(), i);
  }
  const auto letterhead = [&](int i) {
    return static_cast<const DKGroup*>(dkPageGetContent(edited.page(i))->root->first)->form;
  };
  EXPECT_EQ(letterhead(0), letterhead(1));
  EXPECT_NE(letterhead(0), letterhead(2)) << "other pages keep the old one";
}

// One with colours of its own, one that is painted in a colour of the page.
TEST(ColourArray, ColoursOfPatternsAreReplacedToo) {
  PdfBuilder pdf = PdfBuilder::Page("/Pattern cs /C scn 0 0 20 20 re f /U cs 0.784 0.039 0.039 /P scn 40 0 20 20 re f",
                                    "/ColorSpace<</U[/Pattern/DeviceRGB]>>/Pattern<</C 5 0 R/P 6 0 R>>");
  const std::string cell = "/PatternType 1/TilingType 1/BBox[0 0 9 9]/XStep 9/YStep 9/Resources<<>>/PaintType ";
  pdf.AddStream(cell + "1", "0.784 0.039 0.039 rg 0 0 9 9 re f");
  pdf.AddStream(cell + "2", "0 0 9 9 re f");
  EditedPage edited(pdf);
  EXPECT_EQ(replaced(edited.page(), redToBlue()), 2U);
  for (const double x : {5, 45}) EXPECT_EQ(edited.Colour(x, 5), "0000FF") << x;
  edited.SaveAndReopen();
}
