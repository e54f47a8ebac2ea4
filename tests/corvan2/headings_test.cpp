// What is a heading, and how headings of a document are ranked.
#include <gtest/gtest.h>

#include "corvan2/page/headings.h"
#include "corvan2/page/labels.h"
#include "dkd/form/dkbookmark.h"
#include "tests/visual/editedpage.h"

namespace {

// `F` is the regular face for running text and `B` the bold one for titles.
constexpr char kFonts[] =
    "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/B<</Type/Font/Subtype/Type1/BaseFont/Helvetica-Bold>>>>";

// The length counts the mark behind the number: "Figure 3:" gives 9, while "Fig. 2.1" has none and
// gives 8. Zero means no label, as where a sentence goes on behind the number.
TEST(Headings, LabelsOfCaptionsAreNoSentences) {
  const struct {
    const char16_t* text;
    std::size_t length;
  } cases[] = {{u"Figure 3: A page", 9},
               {u"Figure 3. A page", 9},
               {u"Table 2", 7},
               {u"Fig. 2.1 Pages", 8},
               {u"Tabelle 4: Preise", 10},
               {u"Рис. 5. Схема", 7},
               {u"TABLE IV", 8},
               {u"3. ábra: Oldal", 7},
               {u"Figure 3 shows that", 0},
               {u"Figure 3, which is", 0},
               {u"figure 3: a page", 0},
               {u"Figures are nice", 0},
               {u"Table of contents", 0},
               {u"", 0}};
  for (const auto& each : cases) EXPECT_EQ(vnkGetCaptionLabel(each.text), each.length) << istrtoUTF8(each.text);
}

TEST(Headings, NumbersTellTheDepth) {
  // `end` is where the title itself begins, behind the blank: 4 for "3.1 Pages". The depth counts
  // the parts of the number, and a word such as "Chapter" counts as depth 1. A year gives 0.
  const struct {
    const char16_t* text;
    int depth;
    std::size_t end;
  } cases[] = {{u"3 Pages", 1, 2},          {u"3.1 Pages", 2, 4},     {u"3.1.2. Pages", 3, 7}, {u"A.1 More", 2, 4},
               {u"Chapter 4 Pages", 1, 10}, {u"Anhang B", 1, 8},      {u"IV. Results", 1, 4},  {u"CHAPTER", 1, 7},
               {u"A page", 0, 0},           {u"2024 was good", 0, 0}, {u"Introduction", 0, 0}};
  for (const auto& each : cases) {
    const VNKHeadingNumber number = vnkGetHeadingNumber(each.text);
    EXPECT_EQ(number.depth, each.depth) << istrtoUTF8(each.text);
    EXPECT_EQ(number.end, each.end) << istrtoUTF8(each.text);
  }
}

// A page of text with the titles that `content` shows.
std::string withText(const std::string& content) {
  // `10 60 Td` adds to the place where `content` ends, so callers that moved the text must finish
  // with `1 0 0 1 0 0 Tm`. The nine lines in 5 points are what titles are compared with.
  std::string text = "BT " + content + " /F 5 Tf 6 TL 10 60 Td ";
  for (int i = 0; i < 9; ++i) text += "(This is a line of the text that goes on and on and on and on) Tj T* ";
  return text + "ET";
}

std::string headingsOf(DKDoc* doc, const VNKHeadingSources& sources = {}) {
  VNKHeadings found;
  EXPECT_EQ(vnkDocFindHeadings(doc, 0, sources, nullptr, found), 0);
  std::string text;
  for (const VNKHeading& heading : found.all) {
    text += std::to_string(heading.rank) + " " + istrtoUTF8(heading.title) + "|";
    // Looking a heading up by its page and first start must lead to the same object, not to an
    // equal copy.
    EXPECT_EQ(found.Find(heading.page, heading.starts.front()), &heading);
  }
  EXPECT_EQ(found.Find(0, {1, 1}), nullptr);
  return text;
}

TEST(Headings, AreRankedByLooksNumbersAndBookmarks) {
  // The first title is larger than the others. The second and third look the same, and only their
  // numbers part rank 2 from rank 3.
  const EditedPage edited(PdfBuilder::Page(
      withText("/B 9 Tf 1 0 0 1 10 88 Tm (1 Large) Tj /B 6 Tf 1 0 0 1 10 78 Tm (1.1 Less) Tj 1 0 0 1 10 68 Tm (1.1.1 "
               "Least) Tj 1 0 0 1 0 0 Tm"),
      kFonts));
  EXPECT_EQ(headingsOf(edited.doc()), "1 1 Large|2 1.1 Less|3 1.1.1 Least|");
  EXPECT_EQ(headingsOf(edited.doc(), {true, true, {"times"}}), "");

  // The bookmark has the title without its number and still matches "1.1 Less". It lifts that
  // heading to rank 1, and the one below it moves up from 3 to 2.
  DKDest dest;
  dest.page = 0;
  dkBookmarkAdd(edited.doc(), nullptr, u"Less", dest);
  EXPECT_EQ(headingsOf(edited.doc()), "1 1 Large|1 1.1 Less|2 1.1.1 Least|");
}

TEST(Headings, ATableOfContentsHasNone) {
  // Both titles are shown twice in the same bold 9 points. The upper ones have a page number at
  // 150 and are entries of the contents, so each title is expected once.
  const EditedPage edited(PdfBuilder::Page(
      withText("/B 9 Tf 1 0 0 1 10 88 Tm (1 Large) Tj 1 0 0 1 150 88 Tm (1) Tj 1 0 0 1 10 76 Tm (2 Wide) "
               "Tj 1 0 0 1 150 76 Tm (1) Tj 1 0 0 1 10 60 Tm (1 Large) Tj /F 5 Tf 1 0 0 1 10 53 Tm (It "
               "is said here with more letters than pages have numbers.) Tj /B 9 Tf 1 0 0 1 10 43 Tm (2 "
               "Wide) Tj 1 0 0 1 0 0 Tm"),
      kFonts));
  EXPECT_EQ(headingsOf(edited.doc()), "1 1 Large|1 2 Wide|");
}

}  // namespace
