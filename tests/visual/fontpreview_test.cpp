// The look at a page that shows where a font is used.
#include "dkd/visual/dkfontpreview.h"

#include <gtest/gtest.h>

#include "dkd/document/dkpage.h"
#include "global/vnkfile.h"
#include "rip/rip.h"
#include "tests/support/pdfbuilder.h"

// Draws three texts in three fonts on one page and asks for a look at it in which one font family
// stands out. The family's texts have to come out black and opaque, the other text faint, and the
// blue ground gone. The page is then rendered before, with and after the look, which shows that
// the look is a content of its own that leaves the page alone.
TEST(FontPreview, ShowsTheTextsOfAFamily) {
  // Squares as letters: the family's are red and half transparent on the page.
  PdfBuilder pdf = PdfBuilder::Page(
      "0 0 1 rg 0 0 200 100 re f q 0 0 200 50 re W n /G gs 1 0 0 rg BT /A 40 Tf 10 10 Td (n) Tj ET Q "
      "BT /B 40 Tf 60 10 Td (n) Tj /C 40 Tf 50 0 Td (n) Tj ET",
      "/Font<</A 5 0 R/B 6 0 R/C 7 0 R>>/ExtGState<</G<</ca .5>>>>");
  // These become objects 5 to 7, so A and C are of the family: neither the ABCDEF+ in front, the
  // ",Bold" behind nor the space in the name asked for may hinder the match.
  for (const char* name : {"ABCDEF+ZapfDingbats", "Courier", "ZapfDingbats,Bold"})
    pdf.Add("<</Type/Font/Subtype/Type1/BaseFont/" + std::string(name) + "/Encoding<</Differences[110/a73]>>>>");
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
  DKPage* page = dkDocGetPage(doc.get(), 0);
  const auto look = dkPageShowFontFamily(page, "Zapf Dingbats");
  std::vector<std::string> seen;
  for (const DKVisual* at = look->root->first; at; at = dkVisGetNextInTree(at, look->root)) {
    if (at->kind == DKVisualKind::Group) continue;
    ASSERT_EQ(at->kind, DKVisualKind::Text) << "nothing else is there";
    const DKRGB colour = at->gstate->fill.rgb();
    seen.push_back(std::string(colour == DKRGB() ? "black " : "other ") +
                   (at->gstate->fillAlpha == 1 ? "full" : "faint"));
  }
  EXPECT_EQ(seen, (std::vector<std::string>{"black full", "other faint", "black full"}));

  RipParams params;
  params.page = page;
  std::unique_ptr<RipSurface> before, shown, after;
  ASSERT_EQ(ripRender(params, before), 0);
  params.content = look.get();
  ASSERT_EQ(ripRender(params, shown), 0);
  params.content = nullptr;
  ASSERT_EQ(ripRender(params, after), 0);
  // The end is 4 bytes past the start of the last pixel, so the whole picture of 200 by 100 is
  // compared.
  const auto same = [](RipSurface& a, RipSurface& b) { return std::equal(a.at(0, 0), a.at(199, 99) + 4, b.at(0, 0)); };
  EXPECT_FALSE(same(*before, *shown));
  EXPECT_TRUE(same(*before, *after)) << "the page stays as it is";
}
