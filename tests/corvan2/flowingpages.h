// Pages of text for tests that type in them.
#pragma once

#include "corvan2/doc/replace/vnkreplace.h"
#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/stories.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/vnkpagetext.h"
#include "dkd/edit/dktledit.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/layout/dkrunaround.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/visual/dkpagecontent.h"
#include "tests/corvan2/evenpage.h"
#include "tests/corvan2/paperpage.h"
#include "tests/visual/editedpage.h"

inline constexpr char kFonts[] = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";

// Paragraphs of three lines, with a number in each line, from the upper left corner on. None reads like another one, as
// running heads do.
inline std::string column(int left, int top, int first, int count) {
  std::string content = "1 0 0 1 " + std::to_string(left) + " " + std::to_string(top) + " Tm 6 TL ";
  for (int i = first; i < first + count; ++i)
    content += "(" + std::to_string(100 + i) + (i % 3 == 2 ? " ends it" : " goes on with words to its en") +
               static_cast<char>('a' + i % 26) + (i % 3 == 2 ? ".) Tj T* " : ") Tj T* ");
  return content;
}

// At the foot of the page: "Row1" and "1.50", and so on.
inline std::string ruledTable(int rows) {
  constexpr int kFoot = 14, kRow = 8;
  const int top = kFoot + rows * kRow;
  std::string content = "0.5 w BT /F 5 Tf 8 TL 1 0 0 1 12 " + std::to_string(top - 6) + " Tm ";
  for (int row = 1; row <= rows; ++row)
    content += "(Row" + std::to_string(row) + ") Tj 90 0 Td (" + std::to_string(row) + ".50) Tj -90 0 Td T* ";
  content += "ET ";
  for (int edge = top; edge >= kFoot; edge -= kRow)
    content += "10 " + std::to_string(edge) + " m 130 " + std::to_string(edge) + " l S ";
  for (const char* side : {"10", "100", "130"})
    content += std::string(side) + " 14 m " + side + " " + std::to_string(top) + " l S ";
  return content;
}

// A page as large as a sheet of paper.
inline PdfBuilder letterPage(const std::string& content, const std::string& fonts = kFonts) {
  PdfBuilder pdf = PdfBuilder::Page(content, fonts);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 595 842]>>");
  return pdf;
}

// Pages of two full columns.
inline PdfBuilder pages(const std::string& first, const std::string& second, const std::string& fonts = kFonts) {
  PdfBuilder pdf = PdfBuilder::Page(first, fonts);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 200 100]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Contents 6 0 R/Resources<<" + fonts + ">>>>");
  pdf.AddStream("", second);
  return pdf;
}

class Typed {
 public:
  Typed(const EditedPage& edited, istrview behind, int page = 0)
      : edited_(edited), at_(placeBehind(edited.page(page), behind)) {}

  // Each key by itself.
  void Type(istrview text, int times = 1) {
    for (; times > 0; --times)
      for (const ichar key : text)
        ASSERT_EQ(vnkChangeStory(*at_.story, [&](DKTLStory&) { return dkTLInsertText(at_, istrview(&key, 1)); }), 0);
  }
  void Delete(std::size_t count) {
    for (; count > 0; --count)
      ASSERT_EQ(vnkChangeStory(*at_.story, [&](DKTLStory&) { return dkTLDeleteChar(at_, true); }), 0);
  }
  double Size() const { return static_cast<double>(at_.story->lines.front().size); }
  bool HasRoom() const {
    return std::none_of(at_.story->lines.begin(), at_.story->lines.end(),
                        [](const DKTLLine& line) { return line.flags & DKTL_LINE_OVERSET; });
  }

 private:
  const EditedPage& edited_;
  DKTLSelection at_;
};

// Where a word stands on a page; nothing when it isn't there, or there is no page.
inline std::string placeOf(DKPage* page, istrview word) {
  if (!page) return {};
  const DKPageText text = vnkPageGetText(page);
  const std::size_t at = text.text.find(word);
  if (at == istr::npos) return {};
  const double unit = pageUnitOf(page->doc);
  return std::to_string(std::lround(text.boxes[at].left / unit)) + " " +
         std::to_string(std::lround(text.boxes[at].bottom / unit));
}

inline constexpr istrview kSentence = u" One more sentence was typed here by hand.";

// Types until a new page comes between the two there are. The second one stays as it was.
inline void typeOntoNewPage(const EditedPage& edited, Typed& typed) {
  const DrawnPage second(edited.doc(), 2, 1);
  typed.Type(kSentence, 4);
  EXPECT_TRUE(typed.HasRoom());
  ASSERT_EQ(dkDocGetPageCount(edited.doc()), 3);
  EXPECT_EQ(second.Difference(DrawnPage(edited.doc(), 2, 2)), 0);
}
