// As in a curriculum vitae: titles with a rule under each, and text between them.
#include "corvan2/flow/frames/titlerules.h"

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/frames/makeroom.h"
#include "corvan2/flow/textboxes.h"
#include "dkd/edit/dkselformat.h"
#include "dkd/edit/dktledit.h"
#include "dkd/layout/dktlplace.h"
#include "tests/driver/findwords.h"
#include "tests/visual/editedpage.h"

namespace {

// The rule stands 3 points below the title.
constexpr char kText[] =
    "BT /F 5 Tf 10 90 Td (Some words about the first of two matters.) Tj 0 -12 Td (Title) Tj ET 10 75 m 150 75 l S "
    "BT /F 6 Tf 10 68 Td (Words about the other one.) Tj ET ";
constexpr char kFonts[] = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";

class RuledPage : public EditedPage {
 public:
  explicit RuledPage(const std::string& more = {}) : EditedPage(PdfBuilder::Page(kText + more, kFonts)) {}

  void Replace(std::uint32_t count, istrview text) {
    DKTLSelection at{Stories().at(0), 4, 4 + count};
    ASSERT_EQ(text.empty() ? dkTLSelectionDelete(at) : dkTLInsertText(at, text), 0);
    ASSERT_EQ(vnkShowStory(*at.story), 0);
  }
  void Enlarge(istrview word, double size) {
    DKTLSelection range = findWords(Stories(), word);
    ASSERT_TRUE(range.story);
    DKTLFormat format;
    format.size = size;
    ASSERT_EQ(dkTLSelectSetFormat(range, format), 0);
    ASSERT_EQ(vnkShowStory(*range.story), 0);
  }
  /// Where the title, the rule and the text below stand.
  std::string Places() {
    std::string places;
    for (const DKTLStory* story : Stories()) {
      const DKTLLine& line = story == Stories().front() ? story->lines.back() : story->lines.front();
      places += std::to_string(std::lround(line.y)) + (line.flags & DKTL_LINE_OVERSET ? "! " : " ");
    }
    for (const DKVisual* each = root()->first; each; each = dkVisGetNextInTree(each, root()))
      if (each->kind == DKVisualKind::Path)
        places += std::to_string(std::lround((each->bbox.top + each->bbox.bottom) / 2));
    return places;
  }

 private:
  std::vector<DKTLStory*> Stories() {
    std::vector<DKTLStory*> stories;
    EXPECT_EQ(vnkPageBeginEdit(page(), stories), 0);
    return stories;
  }
};

}  // namespace

TEST(TitleRules, GoUpAndDownWithTheTitle) {
  RuledPage page;
  ASSERT_EQ(page.Places(), "78 68 75");
  page.Replace(0, u"\nmore\n");
  EXPECT_EQ(page.Places(), "54 44 51");
  page.Replace(6, {});
  EXPECT_EQ(page.Places(), "78 68 75");
  page.Replace(39, {});
  EXPECT_EQ(page.Places(), "90 80 87");
}

TEST(TitleRules, ALargerTitleStaysInSight) {
  RuledPage page;
  page.Enlarge(u"Title", 10);
  EXPECT_EQ(page.Places().find('!'), std::string::npos) << page.Places();
}

TEST(TitleRules, TheBordersOfATableStay) {
  RuledPage page("BT /F 5 Tf 110 90 Td (Another column) Tj 0 -12 Td (of it) Tj ET");
  page.Replace(0, u"\nmore\n");
  EXPECT_TRUE(page.Places().ends_with(" 75")) << page.Places();
}

// Who takes hold of a title gets its rule; cells of a table leave their lines where they are.
TEST(TitleRules, BelongToTheBoxOfTheirTitle) {
  const auto findRules = [](const EditedPage& page) {
    VNKTextBox box;
    const DKVisual* text = page.root()->first;
    while (text->kind != DKVisualKind::Text) text = dkVisGetNextInTree(text, page.root());
    EXPECT_TRUE(vnkPageFindTextBox(page.page(), text, box));
    return std::ranges::count(box.objects, DKVisualKind::Path, &DKVisual::kind);
  };
  EXPECT_EQ(findRules(RuledPage()), 1);
  std::string table;
  for (const char* y : {"90", "70", "50"}) table += std::string("10 ") + y + " m 190 " + y + " l S ";
  for (const char* x : {"10", "100", "190"}) table += std::string(x) + " 50 m " + x + " 90 l S ";
  for (const char* at : {"12 74", "102 74", "12 54", "102 54"})
    table += std::string("BT /F 8 Tf ") + at + " Td (Some words in it) Tj ET ";
  EXPECT_EQ(findRules(EditedPage(PdfBuilder::Page(table, kFonts))), 0);
}
