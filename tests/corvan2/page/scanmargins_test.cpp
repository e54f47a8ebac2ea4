// Scans lose the paper around what they show, and nothing else does.
#include "corvan2/page/sheet/scanmargins.h"

#include <gtest/gtest.h>

#include <random>

#include "dkd/document/dkpage.h"
#include "tests/visual/editedpage.h"

namespace {

// A scan of 400 by 200 pixels: paper that gets darker to the right, with noise, dust, and a block of ink.
std::string scan(int paper, bool ink) {
  // The fixed seed gives the same noise on each run, so a failure can be repeated.
  std::mt19937 random(1);
  std::string pixels;
  for (int y = 0; y < 200; ++y) {
    for (int x = 0; x < 400; ++x) {
      const bool inked = ink && x >= 100 && x < 240 && y >= 40 && y < 160;
      const bool dust = (x == 30 && y == 90) || (x == 390 && y == 12);
      // Levels have to fit a byte: paper 240 goes from at most 240 + 7 = 247 at the left to at
      // least 240 - 24 - 8 = 208 at the right.
      const int level = inked || dust ? 20 : paper - x / 16 + static_cast<int>(random() % 16) - 8;
      pixels += static_cast<char>(level);
    }
  }
  return pixels;
}

Rect contentOf(const std::string& pixels, const char* matrix = "200 0 0 100 0 0", int rotation = 0) {
  PdfBuilder pdf = PdfBuilder::Page("q " + std::string(matrix) + " cm /I Do Q", "/XObject<</I 5 0 R>>");
  pdf.AddStream("/Type/XObject/Subtype/Image/Width 400/Height 200/BitsPerComponent 8/ColorSpace/DeviceGray", pixels);
  const EditedPage edited(pdf);
  dkPageSetRotation(edited.page(), rotation);
  Rect content;
  // A page that keeps its whole area must return 0 as well. ASSERT_EQ can't stand here, as the
  // function returns a value.
  EXPECT_EQ(vnkScanFindContent(edited.page(), nullptr, content), 0);
  return content;
}

void expectNear(const Rect& rect, const Rect& wanted) {
  EXPECT_NEAR(rect.left, wanted.left, 3);
  EXPECT_NEAR(rect.top, wanted.top, 3);
  EXPECT_NEAR(rect.right, wanted.right, 3);
  EXPECT_NEAR(rect.bottom, wanted.bottom, 3);
}

}  // namespace

TEST(ScanMargins, ThePaperGoes) {
  // A pixel is half a point and rows count downwards: columns 100 to 240 become 50 to 120, rows 40
  // to 160 become 80 to 20. Counting the dust at column 30 would move the left edge to 15, far
  // beyond the tolerance of 3.
  const Rect whole{100, 0, 0, 200}, ink{80, 50, 20, 120};
  expectNear(contentOf(scan(240, true)), ink);
  // Turning the page must leave the result in the coordinates of the unturned page.
  expectNear(contentOf(scan(240, true), "200 0 0 100 0 0", 1), ink);
  expectNear(contentOf(scan(240, false)), whole);
  expectNear(contentOf(scan(90, true)), whole);
  expectNear(contentOf(scan(240, true), "80 0 0 40 0 0"), whole);
}
