// What looks otherwise on the pages of two versions.
#include <gtest/gtest.h>

#include "corvan2/doc/compare/vnkcomparelooks.h"
#include "dkd/document/dkdoc.h"
#include "tests/support/pdfbuilder.h"
#include "tests/support/tempfolder.h"

namespace {

class CompareLooks : public testing::Test {
 protected:
  std::unique_ptr<DKDoc> open(const std::string& file) {
    std::unique_ptr<DKDoc> doc;
    // ASSERT_EQ needs a function that returns void. A failure is therefore only recorded here, and
    // the caller gets doc as it stands.
    EXPECT_EQ(dkDocOpen(folder_.write("a.pdf", file), {}, doc), 0);
    return doc;
  }
  // By default nothing is left out of the comparison. {true, false} leaves out text and {false,
  // true} images. Page 0 of one file is compared with page 0 of the other.
  VNKDifference compare(const char* other, const char* now, const VNKComparedLooks& what = {}) {
    const auto resources = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
    const auto a = open(PdfBuilder::Page(other, resources).File()), b = open(PdfBuilder::Page(now, resources).File());
    VNKDifference difference;
    EXPECT_EQ(vnkPagesCompareLooks(a.get(), b.get(), {{0, 0}}, what, nullptr, difference), 0);
    return difference;
  }
  // The documents are locals of compare() or of a test's body, so they are gone before the folder
  // is.
  TempFolder folder_;
};

}  // namespace

TEST_F(CompareLooks, AreasAreWhatPeopleSee) {
  // The space at the end lets further operators be appended.
  constexpr const char* kText = "BT /F 12 Tf 20 50 Td (A text with some letters) Tj ET ";
  const std::string text = kText;
  const VNKDifference square = compare(kText, (text + "120 10 24 24 re f").c_str());
  ASSERT_EQ(square.sides[1].places.size(), 1u);
  const Rect place = square.sides[1].places[0].second;
  EXPECT_NEAR(place.left, 120, 0.5);
  // Places keep the coordinates of PDF, which grow upwards: the square begins at y 10 and is 24
  // high, so its top is 34.
  EXPECT_NEAR(place.top, 34, 0.5);
  EXPECT_NEAR(place.width(), 24, 0.6);
  // The square covers 576 of the page's 20000 units, which is 2.88 percent.
  EXPECT_NEAR(square.percent, 100.0 * 24 * 24 / (200 * 100), 0.05);

  // Other edges of the same letters are no change, a pale ground is one.
  EXPECT_TRUE(compare(kText, "BT /F 12 Tf 20.05 50.05 Td (A text with some letters) Tj ET").sides[1].places.empty());
  // The ground is drawn first and the colour set back to black, so that the letters stay as they
  // are and only the ground differs.
  EXPECT_EQ(compare(kText, ("0.97 g 20 5 60 30 re f 0 g " + text).c_str()).sides[1].places.size(), 1u);
  EXPECT_EQ(compare(kText, "BT /F 12 Tf 20 50 Td (A text with same letters) Tj ET").sides[1].places.size(), 1u);
  EXPECT_TRUE(compare(kText, "", {true, false}).sides[1].places.empty()) << "without text";
  // One grey pixel, enlarged to 50 by 50 by the matrix.
  constexpr const char* kPicture = "q 50 0 0 50 10 10 cm BI /W 1 /H 1 /CS /G /BPC 8 ID 0 EI Q";
  EXPECT_EQ(compare(kPicture, "").sides[1].places.size(), 1u);
  EXPECT_TRUE(compare(kPicture, "", {false, true}).sides[1].places.empty()) << "without images";
}

TEST_F(CompareLooks, AnotherFigureInAPriceIsTold) {
  const auto make = [this](const std::string& price) {
    PdfBuilder pdf = PdfBuilder::Page("BT /F 11 Tf 72 700 Td (Hosting and monitoring: " + price + ") Tj ET");
    // The text stands at y 700, far above a page that is 100 high, so the page object is replaced
    // by one with a larger box. It must still point to the contents in object 4.
    pdf.Replace(3,
                "<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]/Contents 4 0 R"
                "/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>>>");
    return open(pdf.File());
  };
  const auto other = make("2,400.00"), now = make("2,450.00");
  VNKComparedPages pages[2];
  ASSERT_EQ(pages[0].Read(other.get(), nullptr), 0);
  ASSERT_EQ(pages[1].Read(now.get(), nullptr), 0);
  VNKDocLooks looks;
  VNKComparison result;
  ASSERT_EQ(looks.Compare(other.get(), now.get(), pages, nullptr, 1, result), 0);
  // The changed figure alters both the words and the look of the page, yet one row has to tell it.
  EXPECT_EQ(result.differences.size(), 1U);
}

// Pages without text find each other by what they show.
TEST_F(CompareLooks, PagesThatOnlyOneVersionHasAreNamed) {
  const auto make = [this](std::initializer_list<int> drawings) {
    PdfBuilder pdf;
    pdf.Add("<</Type/Catalog/Pages 2 0 R>>");
    // Holds the number 2 for the page tree. The pages name it as their parent before the list of
    // kids is known, and Replace fills it in below.
    pdf.Add("");
    std::string kids;
    for (const int each : drawings) {
      // Gives each number a place of its own: 1 is drawn at 61, 37 and 2 at 122, 4. The first
      // rectangle fits on the page, since x + 40 is at most 189 and y + 20 at most 89.
      const std::string x = std::to_string(each * 61 % 150), y = std::to_string(each * 37 % 70);
      const int stream = pdf.AddStream("", x + " " + y + " 40 20 re f " + y + " " + x + " 20 10 re f");
      kids += std::to_string(pdf.Add("<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Contents " +
                                     std::to_string(stream) + " 0 R>>")) +
              " 0 R ";
    }
    pdf.Replace(2, "<</Type/Pages/Kids[" + kids + "]/Count " + std::to_string(drawings.size()) + ">>");
    return open(pdf.File());
  };
  // Drawings 7 and 8 are new and 5 has gone; the others keep their order and should find their
  // partners.
  const auto other = make({1, 2, 3, 4, 5, 6}), now = make({1, 2, 7, 8, 3, 4, 6});
  VNKComparedPages pages[2];
  EXPECT_EQ(pages[0].Read(other.get(), nullptr), 0);
  EXPECT_EQ(pages[1].Read(now.get(), nullptr), 0);
  VNKDocLooks looks;
  VNKComparison result;
  ASSERT_EQ(looks.Compare(other.get(), now.get(), pages, nullptr, 1, result), 0);
  ASSERT_EQ(result.differences.size(), 2u);
  EXPECT_EQ(result.differences[0].kind, VNKDifference::PagesOnly);
  EXPECT_EQ(result.differences[0].sides[1].page, 2);
  // 7 and 8 follow each other, so they are one row of two pages, from index 2 on.
  EXPECT_EQ(result.differences[0].sides[1].pages, 2);
  // Drawing 5 is at index 4 of the other version, counted from 0.
  EXPECT_EQ(result.differences[1].sides[0].page, 4);
  // The pages that have partners are drawn alike, so the average is 0 although three pages have
  // none.
  EXPECT_EQ(looks.GetAverage(), 0);
}
