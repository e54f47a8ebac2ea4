// Bookmarks made of headings: nested by their ranks, without what comes again on each page.
#include <gtest/gtest.h>

#include "corvan2/doc/autobookmarks.h"
#include "dkd/font/dkfontnames.h"
#include "dkd/form/dkbookmark.h"
#include "global/vnkprogress.h"
#include "tests/visual/editedpage.h"

namespace {

// F is for the running text and B for the titles, so that a font alone can tell the two apart.
constexpr char kFonts[] =
    "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/B<</Type/Font/Subtype/Type1/BaseFont/Times-Bold>>>>";

// Each page has text below these lines, which are "SIZE Y TITLE".
PdfBuilder pagesWith(const std::vector<std::vector<std::string>>& pages) {
  PdfBuilder pdf;
  std::string kids;
  std::vector<std::string> contents;
  for (const std::vector<std::string>& titles : pages) {
    std::string text = "BT ";
    for (const std::string& title : titles) {
      // Only the first two spaces part the fields, so a title may have spaces itself. In "12 86 1
      // First" they are at 2 and 5, which gives the size "12", the height "86" and the title "1
      // First".
      const std::size_t size = title.find(' '), y = title.find(' ', size + 1);
      text += "/B " + title.substr(0, size) + " Tf 1 0 0 1 10 " + title.substr(size + 1, y - size - 1) + " Tm (" +
              title.substr(y + 1) + ") Tj ";
    }
    // Eight lines of size 5, 6 points apart, go from 50 down to 8. This gives each page more text
    // than titles, and the titles of these tests are all larger than 5.
    text += "/F 5 Tf 6 TL 1 0 0 1 10 50 Tm ";
    for (int i = 0; i < 8; ++i) text += "(This is a line of the text that goes on and on and on and on) Tj T* ";
    contents.push_back(text + "ET");
  }
  pdf = PdfBuilder::Page(contents.front(), kFonts);
  kids = "3 0 R";
  // Objects are numbered in the order they are added, so each page must come right before its
  // stream: the second page is 5 with its contents in 6, the third 7 with 8.
  for (std::size_t i = 1; i < contents.size(); ++i) {
    const auto number = std::to_string(3 + 2 * i);
    kids += " " + number + " 0 R";
    pdf.Add("<</Type/Page/Parent 2 0 R/Contents " + std::to_string(4 + 2 * i) + " 0 R/Resources<<" + kFonts + ">>>>");
    pdf.AddStream("", contents[i]);
  }
  // The tree can be written only now that all pages are known. It also gives them their size, 200
  // by 100.
  pdf.Replace(2,
              "<</Type/Pages/Kids[" + kids + "]/Count " + std::to_string(contents.size()) + "/MediaBox[0 0 200 100]>>");
  return pdf;
}

// Writes each bookmark as a dot for each level, its title, "@", the page counted from 0, and "|".
// One of level 1 on the first page reads ".Some of it@0|".
std::string bookmarksOf(DKDoc* doc) {
  std::string text;
  for (const DKBookmark& bookmark : dkDocGetBookmarks(doc)) {
    const DKLink link = dkBookmarkGetLink(doc, bookmark.item);
    text += std::string(static_cast<std::size_t>(bookmark.level), '.') + istrtoUTF8(bookmark.title) + "@" +
            std::to_string(link.dest.page) + "|";
  }
  return text;
}

TEST(AutoBookmarks, NestByRankAndReplaceThoseOfTheirPages) {
  const EditedPage edited(pagesWith({{"12 86 1 First", "8 66 Some of it"}, {"12 86 2 Second", "8 70 All   of it"}}));
  int count = 0;
  ASSERT_EQ(vnkDocCreateBookmarks(edited.doc(), 0, {}, nullptr, count), 0);
  EXPECT_EQ(count, 4);
  const std::string all = bookmarksOf(edited.doc());
  // Titles of size 12 are at the top and those of size 8 below them. The three spaces in "All   of
  // it" have become one.
  EXPECT_EQ(all, "1 First@0|.Some of it@0|2 Second@1|.All of it@1|");
  // Starts at the second page. Its two bookmarks must be replaced: if the new ones were only
  // added, "2 Second" would be there twice.
  ASSERT_EQ(vnkDocCreateBookmarks(edited.doc(), 1, {}, nullptr, count), 0);
  EXPECT_EQ(bookmarksOf(edited.doc()), all) << "those to earlier pages stay";
  ASSERT_EQ(vnkDocCreateBookmarks(edited.doc(), 0, {dkFontFaceKey("Times-Bold")}, nullptr, count), 0);
  EXPECT_EQ(bookmarksOf(edited.doc()), all) << "in the only font that headings have";
  // Helvetica is on the pages, but only in the running text. The other two are of the same family
  // as the headings, yet another style of it must not match.
  for (const char* font : {"Helvetica", "Times-Roman", "Times-BoldItalic"}) {
    ASSERT_EQ(vnkDocCreateBookmarks(edited.doc(), 0, {dkFontFaceKey(font)}, nullptr, count), 0);
    EXPECT_EQ(count, 0) << font;
    EXPECT_EQ(bookmarksOf(edited.doc()), all) << "without headings nothing is lost";
  }

  // Being stopped is no failure: the call returns 0 as a full run does, and the count tells that
  // nothing was made.
  VNKProgress stopped;
  stopped.Cancel();
  EXPECT_EQ(vnkDocCreateBookmarks(edited.doc(), 0, {}, &stopped, count), 0);
  EXPECT_EQ(count, 0);
}

TEST(AutoBookmarks, KeepLongTitlesWhole) {
  const std::string title =
      "What members have to know about the meeting in spring and the one in autumn, and about the tea";
  // Size 6 is just one point above the text. The title is one string on one line, too long for the
  // width of the page, and must come back uncut.
  const EditedPage edited(pagesWith({{"6 86 " + title}}));
  int count = 0;
  ASSERT_EQ(vnkDocCreateBookmarks(edited.doc(), 0, {}, nullptr, count), 0);
  EXPECT_EQ(bookmarksOf(edited.doc()), title + "@0|");
}

TEST(AutoBookmarks, LeaveOutRunningHeads) {
  // The two reports differ only in their number and stand at the same height, 86, as a head with a
  // page number does. "Another" stands at 80, and the smaller titles share no words.
  const EditedPage edited(pagesWith(
      {{"12 86 Report 1", "8 70 One"}, {"12 86 Report 2", "8 70 Two is more"}, {"12 80 Another", "8 70 Three, then"}}));
  int count = 0;
  ASSERT_EQ(vnkDocCreateBookmarks(edited.doc(), 0, {}, nullptr, count), 0);
  EXPECT_EQ(bookmarksOf(edited.doc()).find("Report"), std::string::npos);
}

}  // namespace
