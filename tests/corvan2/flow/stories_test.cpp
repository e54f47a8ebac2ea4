// Articles of a newspaper page, and the stems of words.
#include <gtest/gtest.h>

#include "corvan2/page/basics/hyphens.h"
#include "corvan2/page/basics/stems.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/columns/pagestories.h"
#include "corvan2/page/columns/vnkblock.h"
#include "corvan2/page/readpage.h"
#include "corvan2/page/sheet/lookaround.h"
#include "global/vnkerror.h"
#include "tests/visual/editedpage.h"

namespace {

// Draws newspaper pages as raw PDF content, has them analysed, and compares the articles that come
// out with a short written form of them. Page does the steps in the order they need: it builds the
// document, analyses its page and finds the blocks; a test then calls vnkPageFindStories, and
// Stories() tells what that has put into page.stories. The tests of form letters and tables stop
// after the analysis and look at its galleys. Those of stems and hyphens hand in strings, some
// with a vocabulary read from a page or put together by hand.
constexpr char kFonts[] = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";

// Tm sets the place anew, so calls can be chained in one content without moving each other. The
// leading is size + 1: 8 lines of size 4 from y = 68 have their bases at 68, 63 and so on down to
// 33. The text goes into a PDF string as it is, so it must have no lone parenthesis or backslash.
std::string textAt(int size, int x, int y, std::string_view text, int lines = 1) {
  std::string content = "BT /F " + std::to_string(size) + " Tf " + std::to_string(size + 1) + " TL 1 0 0 1 " +
                        std::to_string(x) + " " + std::to_string(y) + " Tm ";
  for (int i = 0; i < lines; ++i) content += "(" + std::string(text) + ") Tj T* ";
  return content + "ET ";
}

// Object 2 is the root of the page tree, and the page inherits its MediaBox. The width stays 200,
// so the columns of a test have to fit into that.
PdfBuilder pageOf(const std::string& content, int height) {
  PdfBuilder pdf = PdfBuilder::Page(content, kFonts);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 " + std::to_string(height) + "]>>");
  return pdf;
}

// edited stands before page since members are built in this order and destroyed in the reverse
// one: the document is there before its page is analysed, and outlives what was read from it.
struct Page {
  explicit Page(const std::string& content, int height = 100) : edited(pageOf(content, height)) {
    page = vnkPageAnalyse(edited.page());
    vnkPageFindBlocks(page, vnkPageLookAround(page, kPagesAround));
  }
  // The first words of an article's blocks, each behind what it is.
  std::string Stories() const {
    // Blocks are told by role and not by their place on the page. The "# " behind each story keeps
    // two stories of one block apart from one story of two.
    std::string text;
    for (const VNKStory& story : page.stories) {
      for (const auto* list : {&story.headlines, &story.bylines, &story.breakOuts, &story.body, &story.pictures})
        for (const std::uint32_t i : *list) {
          // A block without lines gives its two letters and an empty word, such as "Te: ". Where a
          // line has no blank, find gives npos and substr takes it whole.
          const VNKBlock& block = page.blocks[i];
          const istr line = block.lines.empty() ? istr() : vnkLineText(page, page.lines[block.lines.front()]);
          text += std::string(block.entity.substr(0, 2)) + ":" + istrtoUTF8(line.substr(0, line.find(u' '))) + " ";
        }
      text += "# ";
    }
    return text;
  }
  EditedPage edited;
  VNKPage page;
};

TEST(Stories, RunThroughTheColumnsBelowTheirHeadline) {
  // The second column begins at 76, higher than the first one at 68, which has the byline above
  // it; yet One has to come before Two. Another shares the base 86 with the first headline and
  // still begins an article of its own.
  Page page(textAt(10, 10, 86, "Headline over two") + textAt(4, 10, 78, "by Jane Doe") +
            textAt(4, 10, 68, "One goes on and on and on", 8) + textAt(4, 74, 76, "Two goes on and on and on", 11) +
            textAt(8, 138, 86, "Another") + textAt(4, 138, 74, "Three goes on and on", 11));
  ASSERT_EQ(vnkPageFindStories(page.page, 4), 0);
  EXPECT_EQ(page.Stories(), "He:Headline By:by Te:One Te:Two # He:Another Te:Three # ");
}

// The name of a newsletter stands above all columns; these titles don't.
TEST(Stories, BeginSideBySide) {
  Page page(textAt(8, 10, 88, "First title") + textAt(3, 10, 74, "One goes on and on and on", 15) +
            textAt(3, 55, 74, "Two goes on and on and on", 9) + textAt(8, 105, 88, "Second one") +
            textAt(3, 105, 74, "Three goes on and on and", 15) + textAt(3, 150, 74, "Four goes on and on and", 11));
  ASSERT_EQ(vnkPageFindStories(page.page, 4), 0);
  EXPECT_EQ(page.Stories(), "He:First Te:One Te:Two # He:Second Te:Three Te:Four # ");
}

// As small advertisements do.
TEST(Stories, AreAsManyAsThereAreHeadlines) {
  constexpr int kRows = 30, kColumns = 3, kStep = 30;
  std::string content;
  for (int i = 0; i < kRows * kColumns; ++i) {
    // Division gives the row and the remainder the column: i = 89 is row 29, column 2, so x = 140
    // and y = 880. Its title at 894 fits into the height of 30 * 30 + 20 = 920. The three lines
    // end at y - 2, and the next title below stands at y - 16.
    const int x = 10 + i % kColumns * 65, y = 10 + i / kColumns * kStep;
    content += textAt(8, x, y + 14, "For sale") + textAt(3, x, y + 6, "One goes on and on and on", 3);
  }
  Page page(content, kRows * kStep + 20);
  ASSERT_EQ(vnkPageFindStories(page.page, 3), 0);
  EXPECT_EQ(page.page.stories.size(), std::size_t{kRows * kColumns});
}

// The same letter to three people: what comes again there is no head of the page, and belongs to its paragraph.
TEST(Stories, OfFormLettersStayWhole) {
  const std::string text = "The meeting of all members begins at seven, and there will be tea";
  PdfBuilder pdf = PdfBuilder::Page(textAt(5, 10, 80, text, 5) + textAt(5, 10, 50, "and cake."), kFonts);
  // Kids names 5 and 6 before they exist, so the two Add calls below have to be the next ones that
  // get a number.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R 6 0 R]/Count 3/MediaBox[0 0 200 100]>>");
  for (int i = 0; i < 2; ++i)
    pdf.Add("<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + std::string(kFonts) + ">>>>");
  const EditedPage edited(pdf);
  // Page 1 is the middle one, with its like on both sides. Its five long lines go from 80 to 56 in
  // steps of 6, and "and cake." at 50 keeps that step.
  const VNKPage page = vnkPageAnalyse(edited.page(1));
  ASSERT_EQ(page.galleys.size(), 1U);
  EXPECT_EQ(page.galleys[0].paras.size(), 1U);
}

// The second line reaches further to the right than the first, and below another cell.
TEST(Stories, OfShortLinesBelowATableStayWhole) {
  // Lines at x = 10, 35 and 90 and at y = 60, 75 and 90 make four cells; these and the text below
  // them are the five galleys. "A pen" ends near x = 23 and the line below it near 46, past the
  // side at 35.
  const std::string grid =
      "0.3 w 10 60 m 90 60 l 10 75 m 90 75 l 10 90 m 90 90 l 10 60 m 10 90 l 35 60 m 35 90 l 90 60 m 90 90 l S ";
  const EditedPage edited(PdfBuilder::Page(grid + textAt(5, 12, 80, "Chair") + textAt(5, 37, 80, "1,249.50 each") +
                                               textAt(5, 12, 65, "Table") + textAt(5, 37, 65, "899.00 each") +
                                               textAt(5, 10, 52, "A pen") + textAt(5, 10, 44, "All of the papers"),
                                           kFonts));
  const VNKPage page = vnkPageAnalyse(edited.page());
  ASSERT_EQ(page.galleys.size(), 5U);
  EXPECT_EQ(page.galleys.back().lines.size(), 2U);
}

TEST(Stories, SayWhenTooMuchBelongsToNone) {
  Page page(textAt(4, 10, 78, "Text without a headline", 10));
  EXPECT_EQ(vnkPageFindStories(page.page, 4), 0);
  EXPECT_TRUE(page.page.stories.empty());
  Page half(textAt(4, 10, 90, "Text before the headline", 8) + textAt(10, 10, 40, "Headline") +
            textAt(4, 10, 30, "Text of the article", 6));
  // Both calls work on the same page, so the second must leave no story, whatever the first has
  // put there. Eight lines of text come before the headline and six after it, which is too little
  // certainty for 90. Having no articles at all is no error: that gives 0.
  EXPECT_EQ(vnkPageFindStories(half.page, 4, {.confidence = 90}), VNK_LOW_CONFIDENCE);
  EXPECT_EQ(vnkPageFindStories(half.page, 4, {.headlineWords = 0}), 0);
  EXPECT_TRUE(half.page.stories.empty());
}

TEST(Stories, HaveThePicturesBesideThemButNoAdvertisements) {
  // A picture that is taken in adds a bare "Te:", as Stories() finds no first word for it. With a
  // caption that looks like the name of a file, the story ends after its body.
  for (const auto& [caption, picture] : {std::pair("The new bridge", " Te:"), {"tea-time.eps", ""}}) {
    Page page(textAt(10, 10, 86, "Headline") + textAt(4, 10, 76, "One goes on and on and on", 13) +
              "120 40 60 30 re f " + textAt(3, 120, 35, caption));
    ASSERT_EQ(vnkPageFindStories(page.page, 4), 0);
    EXPECT_EQ(page.Stories(), "He:Headline Te:One" + std::string(picture) + " # ");
  }
}

TEST(Stems, AreThoseOfPorter) {
  // Many words are here for their contrast: hopping loses its doubled letter, falling keeps it,
  // and the longer controll loses one again; agreed gets shorter, but feed has too little before
  // its ending. A word of two letters, such as is, stays as it is.
  const struct {
    const char *word, *stem;
  } cases[] = {{"caresses", "caress"},
               {"ponies", "poni"},
               {"cats", "cat"},
               {"feed", "feed"},
               {"agreed", "agre"},
               {"plastered", "plaster"},
               {"hopping", "hop"},
               {"falling", "fall"},
               {"filing", "file"},
               {"happy", "happi"},
               {"sky", "sky"},
               {"relational", "relat"},
               {"possibly", "possibl"},
               {"archaeology", "archaeolog"},
               {"triplicate", "triplic"},
               {"adoption", "adopt"},
               {"generalization", "gener"},
               {"controll", "control"},
               {"rate", "rate"},
               {"is", "is"}};
  for (const auto& each : cases) EXPECT_EQ(vnkPorterStem(each.word), each.stem) << each.word;
}

TEST(Stems, TellWhatALineEndHasParted) {
  const Page page(textAt(4, 10, 90, "Over there an overhead of heads and of bytes has an order of its own"));
  // The text has no "overheads", but overhead has the same stem, so those parts join. Nothing in
  // it is like "orderbytes".
  const VNKVocabulary known = vnkPageLookAround(page.page, 0).vocabulary;
  EXPECT_TRUE(vnkHyphenJoin(known, u"many over-", u"heads are")) << "another form of a word of the text";
  EXPECT_FALSE(vnkHyphenJoin(known, u"their order-", u"bytes are")) << "two words of it";
  // None of these hyphens may go; the last value tells whether a blank follows it once the line
  // end is gone. It does where a word leaves out what a later one has, as Beton- does before
  // Stahlbetonarbeiten, and not where the hyphen ties two words, as in cinquante-deux.
  for (const auto& [before, behind, blank] : {std::tuple(u"f\u00FCr Beton-", u"und Stahlbetonarbeiten", true),
                                              {u"short-", u"and long-term", true},
                                              {u"prendre rendez-", u"vous au", false},
                                              {u"est-", u"il possible", false},
                                              {u"cinquante-", u"deux s\u00E9ances", false}}) {
    EXPECT_FALSE(vnkHyphenJoin(known, before, behind)) << istrtoUTF8(behind);
    EXPECT_EQ(vnkHyphenHasBlank(known, before, behind), blank) << istrtoUTF8(behind);
  }
  EXPECT_TRUE(vnkHyphenJoin(known, u"ein Juni-", u"or der")) << "no word begins there";
}

TEST(Hyphens, StayWhereNoOtherLineHasOne) {
  // The same question gets two answers. Where none of the 100 lines ends in a hyphen, the one
  // behind non stays; where every tenth does, it goes. "gation" is no word of the page in either
  // round, so obli- loses its hyphen in both.
  for (const bool parts : {false, true}) {
    auto page = std::make_shared<VNKPageWords>();
    for (int i = 0; i < 100; ++i)
      page->Add(parts && i % 10 == 0 ? u"what it says of the fulfillment of an obli-"
                                     : u"what it says of the fulfillment of a duty",
                false);
    // The set is filled from page->words, so this has to follow the loop: lines added later would
    // be missing from it.
    const VNKVocabulary known{{page}, std::make_shared<VNKWordSet>(page->words.begin(), page->words.end())};
    EXPECT_EQ(vnkHyphenJoin(known, u"partial non-", u"fulfillment of"), parts);
    EXPECT_TRUE(vnkHyphenJoin(known, u"of an obli-", u"gation"));
  }
}

}  // namespace
