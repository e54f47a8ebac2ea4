// What pages on a screen have that prints and exports don't: lines on whole rows of pixels, and letters in the colours
// of the screen.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <vector>

#include "dkd/document/dkdocpages.h"
#include "global/vnkfile.h"
#include "rip/rip.h"
#include "tests/support/pdfbuilder.h"

namespace {

// Draws pages as a screen shows them and measures the darkness of their pixels. Both tests draw
// through this function, which opens the page from memory and hands back a surface that outlives
// its document. Rules are checked by the ink along one column, letters by the tint of their left
// edges and by their total ink, with RipScreen::None for what paper gets.
std::unique_ptr<RipSurface> drawn(const PdfBuilder& pdf, double scale, RipScreen screen) {
  std::unique_ptr<DKDoc> doc;
  EXPECT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
  RipParams params;
  params.page = dkDocGetPage(doc.get(), 0);
  params.scaleX = params.scaleY = scale;
  params.screen = screen;
  std::unique_ptr<RipSurface> surface;
  EXPECT_EQ(ripRender(params, surface), 0);
  return surface;
}

// How dark each row is at a column, or each column at a row.
std::vector<int> ink(RipSurface& surface, bool rows, int at) {
  std::vector<int> found;
  const RipBox& box = surface.box();
  for (int i = rows ? box.top : box.left; i < (rows ? box.bottom : box.right); ++i)
    found.push_back(255 - (rows ? surface.at(at, i) : surface.at(i, at))[0]);
  return found;
}

}  // namespace

TEST(Screen, ThinRulesAreAlikeAtEveryZoom) {
  std::string rules;
  for (const char* width : {"0 w ", "0.4 w "}) {
    // Rules of no width take the left half of the page and those of 0.4 points the right, so a
    // column crosses one kind.
    const int from = width[1] == ' ' ? 0 : 100;
    rules += width;
    for (int i = 0; i < 7; ++i) {
      // Steps of 13.27 points put the rules at different fractions of a pixel.
      const std::string at = std::to_string(5 + 13.27 * i), start = std::to_string(from),
                        end = std::to_string(from + 95);
      rules += start + ' ' + at + " m " + end + ' ' + at + " l S ";
    }
  }
  const PdfBuilder pdf = PdfBuilder::Page(rules);
  for (const double scale : {96 / 72.0, 105.6 / 72, 120 / 72.0}) {
    const auto surface = drawn(pdf, scale, RipScreen::Grey);
    for (const int column : {50, 150}) {
      std::vector<int> rows = ink(*surface, true, static_cast<int>(column * scale));
      std::erase(rows, 0);
      ASSERT_EQ(rows.size(), 7u) << "one row each, at " << scale;
      const auto [palest, darkest] = std::ranges::minmax(rows);
      EXPECT_LE(darkest - palest, 2);
      // At 96/72 a rule of 0.4 points is 0.53 pixels wide, which coverage alone would make 136
      // dark.
      EXPECT_GT(palest, column == 50 ? 95 : 170);
    }
  }
  // On paper their ink lies where they do.
  const auto printed = drawn(pdf, 105.6 / 72, RipScreen::None);
  // Pixel 220 is at 150 points. A rule that straddles two rows inks both, so seven rules give more
  // than seven rows.
  EXPECT_GT(std::ranges::count_if(ink(*printed, true, 220), [](int row) { return row > 0; }), 7);
}

TEST(Screen, LettersHaveTheColoursOfTheScreenAndTheSameInk) {
  const std::string fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
  const PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf 20 50 Td (Illuminated) Tj ET", fonts);
  const struct {
    RipScreen screen;
    int sign;  // of red less blue at the left edge of the first letter
  } cases[] = {{RipScreen::None, 0}, {RipScreen::Grey, 0}, {RipScreen::RGB, 1}, {RipScreen::BGR, -1}};
  double first = 0;
  for (const auto& each : cases) {
    const auto surface = drawn(pdf, 96 / 72.0, each.screen);
    double total = 0;
    int most = 0;
    const RipBox& box = surface->box();
    for (int y = box.top; y < box.bottom; ++y) {
      bool edge = true;
      for (int x = box.left; x < box.right; ++x) {
        const std::uint8_t* pixel = surface->at(x, y);
        total += 3 * 255 - pixel[0] - pixel[1] - pixel[2];
        const int difference = pixel[0] - pixel[2];
        // Looks at the first inked pixel of a row alone. A dark letter begins within it, so the
        // stripe farthest to the left, red on RGB screens and blue on BGR ones, stays the
        // brightest.
        if (edge && pixel[0] + pixel[1] + pixel[2] < 3 * 250 && std::abs(difference) > std::abs(most))
          most = difference;
        edge &= pixel[0] + pixel[1] + pixel[2] >= 3 * 250;
      }
    }
    EXPECT_EQ(most > 20 ? 1 : most < -20 ? -1 : 0, each.sign) << most;
    if (first == 0) first = total;
    // Filtering may spread ink to neighbours but not add to it.
    EXPECT_NEAR(total / first, 1, 0.02);
  }
}
