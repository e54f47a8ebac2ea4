// As in a curriculum vitae: titles with a rule under each, and text between them.
#include "corvan2/flow/frames/titlerules.h"

#include "corvan2/flow/textboxes.h"
#include "tests/visual/editedpage.h"

namespace {

// The rule stands 3 points below the title.
constexpr char kText[] =
    "BT /F 5 Tf 10 90 Td (Some words about the first of two matters.) Tj 0 -12 Td (Title) Tj ET 10 75 m 150 75 l S "
    "BT /F 6 Tf 10 68 Td (Words about the other one.) Tj ET ";
constexpr char kFonts[] = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";

}  // namespace

TEST(TitleRules, BelongToTheBoxOfTheirTitle) {
  // Looks up the box of the first text on the page and counts the paths in it. The loop stops only
  // at a text, so the page must have one.
  const auto findRules = [](const EditedPage& page) {
    VNKTextBox box;
    const DKVisual* text = page.root()->first;
    while (text->kind != DKVisualKind::Text) text = dkVisGetNextInTree(text, page.root());
    EXPECT_TRUE(vnkPageFindTextBox(page.page(), text, box));
    return std::ranges::count(box.objects, DKVisualKind::Path, &DKVisual::kind);
  };
  EXPECT_EQ(findRules(EditedPage(PdfBuilder::Page(kText, kFonts))), 1);
  // Two rows of two cells, with level lines at 90, 70 and 50. The words stand 4 points above a
  // line, much like a title above its rule, yet no line may be counted: the lines belong to the
  // table and not to the text in its cell.
  std::string table;
  for (const char* y : {"90", "70", "50"}) table += std::string("10 ") + y + " m 190 " + y + " l S ";
  for (const char* x : {"10", "100", "190"}) table += std::string(x) + " 50 m " + x + " 90 l S ";
  for (const char* at : {"12 74", "102 74", "12 54", "102 54"})
    table += std::string("BT /F 8 Tf ") + at + " Td (Some words in it) Tj ET ";
  EXPECT_EQ(findRules(EditedPage(PdfBuilder::Page(table, kFonts))), 0);
}
