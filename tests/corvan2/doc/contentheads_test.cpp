// Headers and footers, and what seems to be some.
#include "corvan2/doc/content/contentheads.h"
#include "corvan2/doc/items/itemtexts.h"

#include <gtest/gtest.h>

#include "corvan2/doc/content/contentheadings.h"
#include "corvan2/doc/items/pageitems.h"
#include "corvan2/page/headings.h"
#include "tests/corvan2/readcontents.h"

// The first pages of a book count by themselves, and some show no number.
TEST(ContentHeads, PagesKnowTheirNumbers) {
  // The first and the fifth page show no number, so theirs follows from their neighbours: "ii" on
  // the second makes the first r1, and "2" on the sixth makes the fifth D1.
  const struct {
    const char *text, *number;
  } shown[] = {{"A title", ""},        {"Thanks to all", "ii"}, {"What it is for", "iii"}, {"How to read it", "iv"},
               {"Here it begins", ""}, {"Apples are red", "2"}, {"Pears are not", "3"},    {"Plums end it", "4"}};
  std::vector<std::string> pages;
  // Td moves from the start of the line before, so the number stands at x 20 + 125 = 145 and y 150
  // - 135 = 15, near the foot. The pages without a number show an empty string there.
  for (const auto& each : shown)
    pages.push_back(std::string("BT /F 10 Tf 20 150 Td (") + each.text + ") Tj 125 -135 Td (" + each.number +
                    ") Tj ET");
  std::string numbers;
  const VNKContent content = readPages(pages);
  for (const VNKPageLook& page : content.pages) numbers += page.numbers + std::to_string(page.number) + ' ';
  // The letter is the style and the digit the count, which starts again at 1 where the small Roman
  // numbers give way to decimal ones.
  EXPECT_EQ(numbers, "r1 r2 r3 r4 D1 D2 D3 D4 ");
  // Both ways of counting share one footer line. U+FFFC holds the place of the number, so the text
  // is the same for "ii" and for "4".
  ASSERT_EQ(content.footer.size(), 1U);
  EXPECT_EQ(textOf(content.footer[0]), u"\uFFFC");
}

// They have no heads and feet. What differs in the number of its page alone is the same.
TEST(ContentHeads, SpreadsheetsHaveThemOnceWhereTheyStand) {
  std::vector<std::string> pages;
  // The first word grows from "a" to "aaaa", so the upper lines differ in more than a number and
  // all four must stay. The lower lines differ in the number alone.
  for (int i = 1; i < 5; ++i)
    pages.push_back("BT /F 10 Tf 20 150 Td (" + std::string(i, 'a') +
                    " word is what this one says) Tj 0 -135 Td (The price of fruit, page " + std::to_string(i) +
                    " of 4) Tj ET");
  const VNKContent content = readPages(pages, {.onlyTables = true});
  EXPECT_TRUE(content.header.empty() && content.footer.empty());
  // The price line comes once, after the words of page 1 and with the number of that page; those
  // of pages 2 to 4 are dropped.
  EXPECT_EQ(istrtoUTF8(vnkItemsGetText(content.items)),
            "a word is what this one says The price of fruit, page 1 of 4 aa word is what this one says "
            "aaa word is what this one says aaaa word is what this one says");
}

// Vouchers end alike, right below what each of them says; nothing of that is a footer.
TEST(ContentHeads, LastLinesThatComeAgainAreText) {
  // T* goes down by the leading that TL sets, so the voucher has lines at 120, 106 and 92. The
  // small ones follow at 80 and 70, only 12 below the text and far from the foot.
  const auto page = [](const std::string& text) {
    return "BT /F 12 Tf 14 TL 20 120 Td (" + text +
           ") Tj T* (and it goes on and on) Tj T* (until it ends here.) Tj "
           "/F 8 Tf 10 TL 0 -12 Td (Thank you for using this one today) Tj T* (and come again soon) Tj ET";
  };
  const std::string text = textsOf({page("One for apples"), page("This is for pears"), page("Another for all plums")});
  // The bar ends a paragraph in what textsOf returns. Finding it right behind "soon" shows that
  // the two small lines were joined to one paragraph and stayed in the text.
  EXPECT_NE(text.find("today and come again soon|"), std::string::npos) << text;
}

// "Apples" stands at the same place on two slides that follow each other, as a running head would.
// It must come out on both, since a slide without its title would lose part of what it says.
TEST(ContentHeads, SlidesKeepTheTitlesThatGoOnOnTheNextOne) {
  const auto slide = [](const std::string& title, const std::string& text) {
    return "BT /F 24 Tf 20 160 Td (" + title + ") Tj /F 12 Tf 0 -40 Td (" + text + " is what this one says) Tj ET";
  };
  EXPECT_EQ(textsOf({slide("Apples", "Green"), slide("Apples", "Red"), slide("Pears", "Yellow"), slide("Plums", "Blue"),
                     slide("Nuts", "Brown")}),
            "Apples|Green is what this one says|page:Apples|Red is what this one says|page:Pears|Yellow is what this "
            "one says|page:Plums|Blue is what this one says|page:Nuts|Brown is what this one says|");
}

// Lines of programs begin with small numbers.
TEST(ContentHeads, ThoseAsLargeAsMostLettersAreNoTitles) {
  // The small 1 is the same on all five pages and shares its baseline with the text at 150, where
  // it ends just before x 28. Only the number at y 15 follows the page, from 1 to 5.
  std::vector<std::string> pages;
  for (int i = 0; i < 5; ++i)
    pages.push_back("BT /F 6 Tf 20 150 Td (1) Tj /F 10 Tf 8 0 Td (" + std::string(i + 1, 'a') +
                    " word is what this one says) Tj 100 -135 Td (" + std::to_string(i + 1) + ") Tj ET");
  const VNKContent content = readPages(pages);
  // The footer holds nothing but the place of the page number.
  EXPECT_EQ(istrtoUTF8(vnkItemsGetText(content.footer)), "\uFFFC");
}

// "Case 1" to "Case 5" count along with the slides, just as "1 / 5" does at the foot. Counting
// alone must not make a head of them: at 13 points they are larger than the text of 12, and they
// are titles.
TEST(ContentHeads, SlidesKeepTitlesThatCount) {
  std::vector<std::string> slides;
  for (int i = 0; i < 5; ++i) {
    const std::string number = std::to_string(i + 1);
    slides.push_back("BT /F 13 Tf 20 170 Td (Case " + number + ") Tj /F 12 Tf 0 -50 Td (" + std::string(i + 1, 'a') +
                     " word is what this one says) Tj /F 6 Tf 120 -110 Td (" + number + " / 5) Tj ET");
  }
  const std::string text = textsOf(slides);
  // A running head would show up as "head:" in this text. The loop below then looks for the five
  // titles, each as a paragraph of its own, which the bar behind the number proves.
  EXPECT_EQ(text.find("head:"), std::string::npos) << text;
  for (int i = 1; i <= 5; ++i) EXPECT_NE(text.find("Case " + std::to_string(i) + "|"), std::string::npos) << text;
}

// Apart from the name, these pages are the same from top to bottom. Such a series is one document
// printed for several people, so the title on top and the line at the foot belong to the text of
// each copy.
TEST(ContentHeads, SeriesKeepWhatTheirPagesHaveInCommon) {
  const auto card = [](const std::string& name) {
    return "BT /F 16 Tf 100 180 Td (Certificate) Tj /F 10 Tf -40 -50 Td (This is to certify that " + name +
           ") Tj 0 -20 Td (has completed the course.) Tj 0 -90 Td (Head of school) Tj ET";
  };
  const std::string text = textsOf({card("Anna"), card("Tom"), card("Maria")});
  // The search minds case and the colon, so "Head of school" at the foot of the card doesn't match
  // it.
  EXPECT_EQ(text.find("head:"), std::string::npos) << text;
  for (const char* name : {"Anna", "Tom", "Maria"})
    EXPECT_NE(text.find(std::string("certify that ") + name), std::string::npos) << text;
  std::size_t found = 0;
  // Moving on by one after a match keeps the search from finding the same place again; npos ends
  // the loop. Three matches mean that no copy lost its title.
  for (std::size_t at = 0; (at = text.find("Certificate|", at)) != std::string::npos; ++at) ++found;
  EXPECT_EQ(found, 3U) << text;
  EXPECT_NE(text.find("page:Certificate"), std::string::npos) << "each begins a page: " << text;
}

// The sender's two lines are the same on all three letters, but they are text like the rest. The
// test checks that they also keep their distances, which become the space after a paragraph.
TEST(ContentHeads, WhatIsTextOnEachPageStandsWhereItDid) {
  const auto letter = [](const std::string& name) {
    return "BT /F 14 Tf 20 180 Td (Miller and Sons) Tj /F 10 Tf 0 -14 Td (12 Mill Lane) Tj 0 -30 Td (" + name +
           ") Tj 0 -20 Td (Dear " + name + ",) Tj 0 -14 Td (we thank you for your order.) Tj ET";
  };
  const VNKContent content = readPages({letter("Anna"), letter("Tom"), letter("Maria")});
  EXPECT_LT(content.pages[0].top, 15) << "its margin ends there";
  // The next lines read items 0 and 1 as the sender and the address, so the test stops here if the
  // order is another one.
  ASSERT_EQ(textOf(content.items[1]), u"12 Mill Lane");
  EXPECT_LT(std::get<ParaInfo>(content.items[0].what).props.spaceAfter, 5);
  // The baselines of the address and the name are 30 apart, at 166 and 136. A line of about 10
  // takes its part of that, which leaves some 20. Between the first two lines there are only 14,
  // hence the limit of 5 above.
  EXPECT_NEAR(std::get<ParaInfo>(content.items[1].what).props.spaceAfter, 20, 4);
}

// All five pages have something at y 20, but on the first it is a remark and on the others their
// number. The numbers become the footer, and the remark must not vanish with them.
TEST(ContentHeads, WhatOnlyOneFootSaysIsText) {
  const auto page = [](const std::string& text, const std::string& foot) {
    return "BT /F 10 Tf 20 150 Td (" + text + " are what this page is about) Tj 0 -130 Td (" + foot + ") Tj ET";
  };
  const VNKContent content = readPages({page("Apples", "Submitted in June"), page("Pears", "2"), page("Plums", "3"),
                                        page("Nuts", "4"), page("Figs", "5")});
  istr text;
  // A bar behind each item shows the order across pages: the remark has to come after the text of
  // its own page and before "Pears", which begins the next one.
  for (const DItem& item : content.items) text += textOf(item) + u'|';
  EXPECT_NE(text.find(u"about|Submitted in June|Pears"), istr::npos) << istrtoUTF8(text);
  ASSERT_EQ(content.footer.size(), 1U);
  EXPECT_EQ(textOf(content.footer[0]), u"\uFFFC");
}

// The last line to sign on is a tab that leads to its end, beside the number of the page.
TEST(ContentHeads, FeetKeepTheirLinesToSignOn) {
  // The foot is one line at y 10 made of two pieces, the blanks to sign on at x 20 and the page
  // number at x 220.
  const auto page = [](const std::string& text, const std::string& number) {
    return "BT /F 10 Tf 20 170 Td (" + text + " are what this page is about) Tj 0 -15 Td (and all that they say) Tj " +
           "/F 8 Tf 0 -145 Td (Initials: ______ ______) Tj 200 0 Td (Page " + number + " of 3) Tj ET";
  };
  const VNKContent content = readPages({page("Apples", "1"), page("Pears", "2"), page("Plums", "3")});
  ASSERT_EQ(content.footer.size(), 1U);
  const auto& tabs = std::get<ParaInfo>(content.footer[0].what).props.tabs;
  // One stop is for the line to sign on and the other for the number. The test ends here without
  // both, as the lines below read them by index; an empty optional stops the condition before its
  // size is asked for.
  ASSERT_TRUE(tabs && tabs->size() == 2) << istrtoUTF8(textOf(content.footer[0]));
  // The leader draws the line to sign on, so it has to belong to the first stop, the one on the
  // left.
  EXPECT_TRUE((*tabs)[0].leader);
  EXPECT_LT((*tabs)[0].at, (*tabs)[1].at);
}

// With a single page there is nothing to compare, so the foot must show itself by how it looks: 6
// points instead of 10, and at y 10, far below the last line at 165.
TEST(ContentHeads, ALetterOfOnePageHasItsFoot) {
  const std::string letter = "BT /F 10 Tf 20 180 Td (Dear Anna,) Tj 0 -15 Td (thank you for your letter.) Tj ET ";
  const VNKContent content = readPages({letter + "BT /F 6 Tf 60 10 Td (14 Harbour Road, Bristol) Tj ET"});
  ASSERT_EQ(content.footer.size(), 1U);
  EXPECT_EQ(textOf(content.footer[0]), u"14 Harbour Road, Bristol");
  EXPECT_GT(content.pages[0].bottom, 15) << "the text ends above it";
  // A closing line in the size of the text, 25 below it, is still part of the letter and makes no
  // footer.
  EXPECT_TRUE(readPages({letter + "BT /F 10 Tf 20 140 Td (Yours, Tom) Tj ET"}).footer.empty());
}

TEST(ContentHeads, LinesOfProofsAreCountedAndWatermarksAreSaidOnce) {
  // The matrix of "Draft" turns it by 45 degrees, as its sine and cosine parts are both 0.7. Text
  // lines are 8 apart and the numbers beside them 10, so the fourteenth line is at 76 and its
  // number at 50: heights alone don't pair them.
  const auto page = [](int first) {
    std::string text = "BT /F 40 Tf 0.7 0.7 -0.7 0.7 30 20 Tm (Draft) Tj ET BT /F 8 Tf 8 TL 40 180 Td ", numbers;
    for (int i = 0; i < 14; ++i) {
      // The row of x makes each line differ without using a digit, so that a digit found in the
      // text later can only be a line number that was left there.
      text += "(Nobody reads line " + std::string(static_cast<std::size_t>(i + 1), 'x') + " of a draft) Tj T* ";
      numbers += " BT /F 5 Tf 10 " + std::to_string(180 - 10 * i) + " Td (" + std::to_string(first + i) + ") Tj ET";
    }
    return text + "ET" + numbers;
  };
  VNKReadOptions word;
  word.sides = true;
  // The second page goes on at 15, after 1 to 14 on the first, so the numbers count through the
  // document.
  const VNKContent inWord = readPages({page(1), page(15)}, word);
  ASSERT_EQ(inWord.header.size(), 1U);
  // With sides asked for, the watermark goes to the header as an entity of its own and keeps its
  // turn. Without them, as read below, it is plain text.
  EXPECT_EQ(std::get<ParaInfo>(inWord.header[0].what).entity, "Watermark");
  EXPECT_NEAR(inWord.header[0].turn, 45, 1);
  const VNKContent content = readPages({page(1), page(15)});
  EXPECT_TRUE(content.countsLines);
  istr text;
  for (const DItem& item : content.items) text += textOf(item) + u'|';
  // The numbers are replaced by the flag countsLines, so no digit may be left in the items.
  EXPECT_EQ(text.find_first_of(u"0123456789"), istr::npos) << istrtoUTF8(text);
  EXPECT_EQ(text.find(u"Draft|"), 0U) << istrtoUTF8(text);
  // First and last match are both at 0, so the word of the two pages is said once, at the very
  // start. The lines end in a small "draft", which this search passes over.
  EXPECT_EQ(text.rfind(u"Draft"), 0U) << istrtoUTF8(text);
}

TEST(ContentHeads, LeftAndRightPagesHaveTheirOwn) {
  const std::vector<std::string> pages = bookWithTwoHeads();
  VNKReadOptions options;
  // The default leaves sides off, and then heads stays empty. The same pages are read again with
  // it on, so the option alone makes the difference.
  const VNKContent one = readPages(pages, options);
  EXPECT_TRUE(one.heads.empty()) << "nobody asked";
  options.sides = true;
  const VNKContent content = readPages(pages, options);
  ASSERT_EQ(content.heads.size(), 1U);
  // The number stands behind the title here and before it on even pages, so it is at the outer
  // edge of both. The tab keeps the two parts at opposite ends of the line.
  EXPECT_EQ(istrtoUTF8(vnkItemsGetText(content.heads[0].header.all)), "How they grow\t\uFFFC");
  EXPECT_EQ(istrtoUTF8(vnkItemsGetText(content.heads[0].header.even)), "\uFFFC\tA Book of Fruit");
  EXPECT_EQ(content.items.size(), 6U);
}

// What is read of the head of three pages, with their number behind it, and the stops of its tabs.
static std::pair<std::string, std::vector<DKTLTab>> readHead(const std::string& head) {
  // The head given must end with a Td, because the number is shown right where that leads. The
  // size is read before the page is added, so the numbers are 1, 2 and 3.
  std::vector<std::string> pages;
  for (const char* text : {"Apples", "Pears", "Plums"})
    pages.push_back("BT /F 8 Tf 20 185 Td " + head + " (" + std::to_string(pages.size() + 1) +
                    ") Tj ET BT /F 10 Tf 20 150 Td (" + text +
                    " are the subject of this page, and of no other one) Tj ET");
  const VNKContent content = readPages(pages);
  // Without exactly one line in the header the result is empty, which fails the comparisons of the
  // callers rather than reading a line that isn't there.
  if (content.header.size() != 1) return {};
  const DItem& line = content.header.front();
  return {istrtoUTF8(textOf(line)), std::get<ParaInfo>(line.what).props.tabs.value_or(std::vector<DKTLTab>())};
}

TEST(ContentHeads, EachPartHasItsPlace) {
  // The moves add up: the parts begin at x 20, 125, 200 and 276, with the page number last.
  const auto [text, tabs] = readHead("(Ann) Tj 105 0 Td (Problem set) Tj 75 0 Td (Dr. Hill) Tj 76 0 Td");
  EXPECT_EQ(text, "Ann\tProblem set\tDr. Hill\t\uFFFC");
  ASSERT_EQ(tabs.size(), 3U);
  // Stops are measured from where the line begins, so "Dr. Hill" at x 200 gives 200 - 20 = 180.
  // The last stop is one that text ends at, which keeps numbers of any width at the right edge.
  EXPECT_NEAR(tabs[1].at, 180, 1);
  EXPECT_EQ(tabs[2].kind, DKTLTabKind::End);
}

// "1  INTRODUCTION" isn't parted by the tab that leads to the number of the page.
TEST(ContentHeads, TitlesStandBehindTheNumberOfTheirChapter) {
  // The chapter number is 1 on all three pages and stays as text, though on the first page it
  // equals the number of the page. The title begins at x 32, 12 behind it, and the page number at
  // 276.
  const auto [text, tabs] = readHead("(1) Tj 12 0 Td (INTRODUCTION) Tj 244 0 Td");
  EXPECT_EQ(text, "1\tINTRODUCTION\t\uFFFC");
  ASSERT_EQ(tabs.size(), 2U);
  EXPECT_NEAR(tabs[0].at, 12, 1);
}

// The rule is a filled bar from y 170 to 171. It is 14 below the baseline of the head at 185,
// while the letters of the first text line rise from 150 to a little nearer than that. It must
// still go to the head.
TEST(ContentHeads, HaveTheirLineThoughTextComesNearer) {
  std::vector<std::string> pages;
  for (const char* text : {"Apples", "Pears", "Plums"})
    pages.push_back("BT /F 8 Tf 20 185 Td (A Book of Fruit) Tj /F 10 Tf 12 TL 0 -35 Td (" + std::string(text) +
                    " are the subject of this page, and of no other) Tj T* (one, as all of us have heard from others "
                    "before we began) Tj T* (to read this book of fruit and what there is to say of it.) Tj ET "
                    "20 170 260 1 re f");
  VNKReadOptions options;
  options.grounds = true;
  const VNKContent content = readPages(pages, options);
  // Whether the line is taken as a header or stays the first item doesn't matter here; it has to
  // keep its rule in both cases.
  const DItem& head = content.header.empty() ? content.items.at(0) : content.header[0];
  EXPECT_EQ(textOf(head), u"A Book of Fruit");
  EXPECT_TRUE(std::get<ParaInfo>(head.what).ruleBelow);
}

TEST(ContentHeads, NumbersOfCasesAreSaidOnce) {
  // Odd pages name the case and even ones its number, both at x 80 behind the page number at x 20.
  // So each of the two texts is there twice in what is read.
  std::vector<std::string> pages;
  for (int i = 1; i <= 4; ++i)
    pages.push_back("BT /F 8 Tf 20 185 Td (" + std::to_string(i) + ") Tj 60 0 Td (" +
                    (i % 2 ? "Smith and Jones" : "No. 22-451") + ") Tj /F 10 Tf -60 -65 Td (" + std::string(i, 'a') +
                    " is what this page is about) Tj ET");
  const VNKContent content = readPages(pages);
  istr all;
  // The search runs over all lists of text in the content, the items as well as heads and feet, so
  // a text that was both kept in the items and made a head would be found twice.
  for (const std::vector<DItem>* each : vnkContentListTexts(content)) all += vnkItemsGetText(*each) + u'|';
  for (const istrview head : {u"22-451", u"Smith and Jones"}) {
    EXPECT_NE(all.find(head), istr::npos) << istrtoUTF8(all);
    // The first and the last match are the same place only if the text comes once.
    EXPECT_EQ(all.find(head), all.rfind(head)) << istrtoUTF8(all);
  }
}

// What a page of a copy has above its text.
std::string headOf(const VNKContent& content, int page) {
  // This takes the last heads that begin at or before the page. With heads at 0 and 6, page 5 uses
  // those of 0 and page 6 those of 6. They must be sorted by page, and one must begin no later
  // than the page asked for, or there is nothing before the bound.
  const VNKHeads& heads = *std::prev(std::ranges::upper_bound(content.heads, page, {}, &VNKHeads::page));
  // Even goes by the number the page is given, not by its index: index 1 is page 2 if the count
  // begins with 1.
  const bool even = heads.sides && content.pages.at(static_cast<std::size_t>(page)).number % 2 == 0;
  const bool first = heads.ownFirst && page == heads.page;
  // The first page of its part comes before the question of sides, so an own first head wins on an
  // even page too.
  return istrtoUTF8(vnkItemsGetText(first ? heads.header.first : even ? heads.header.even : heads.header.all));
}

TEST(ContentHeads, ChaptersOfBooksHaveTheirOwn) {
  // The first book has heads throughout, as bare equals its count of pages. In the second, the
  // second chapter begins at index 10 and the pages from 12 to 15 have none, so heads must also be
  // able to end.
  constexpr struct {
    int pages, second, bare;  // where the second chapter begins, and pages without heads
  } kBooks[] = {{10, 6, 10}, {16, 10, 12}};
  for (const auto& book : kBooks) {
    std::vector<std::string> pages;
    for (int i = 0; i < book.pages; ++i) {
      const std::string number = std::to_string(i + 1), chapter = i < book.second ? "Growing them" : "Eating them";
      std::string& page = pages.emplace_back();
      // An odd index is an even page: its number is on the left and the chapter at x 220. The
      // others show only their number, at x 270, so the chapter can be learned from even pages
      // alone.
      page = i % 2 ? "BT /F 8 Tf 20 185 Td (" + number + ") Tj 200 0 Td (" + chapter + ") Tj ET "
                   : "BT /F 8 Tf 270 185 Td (" + number + ") Tj ET ";
      // This has to come before the title and the text are added, as it empties all that the page
      // has so far.
      if (i >= book.bare) page.clear();
      if (i == 0 || i == book.second) page += "BT /F 18 Tf 20 155 Td (" + chapter + ") Tj ET ";
      page += "BT /F 10 Tf 20 120 Td (" + std::string(static_cast<std::size_t>(i + 1), 'a') +
              " is what this page is about) Tj ET";
    }
    VNKReadOptions options;
    options.sides = true;
    const VNKContent content = readPages(pages, options);
    EXPECT_EQ(istrtoUTF8(vnkItemsGetText(content.header)), "\uFFFC") << "others have one for all";
    for (int i = 0; i < book.pages; ++i) {
      const std::string chapter = i < book.second ? "Growing them" : "Eating them";
      // In the first book index 5 still says "Growing them" and index 7 "Eating them". Index 6,
      // where the chapter begins, has an even index and so shows the number alone.
      EXPECT_EQ(headOf(content, i), i >= book.bare ? "" : i % 2 ? "\uFFFC\t" + chapter : "\uFFFC") << i;
    }
  }
}

// Also on three pages whose heads have nothing in common but their numbers.
TEST(ContentHeads, NumbersThatCountOnMakeAHead) {
  const auto page = [](const std::string& head, const std::string& text) {
    return "BT /F 8 Tf 20 185 Td (" + head + ") Tj ET BT /F 10 Tf 20 150 Td (" + text + " are its subject) Tj ET";
  };
  VNKReadOptions options;
  options.sides = true;
  // Each head closes its string and opens another one further right, so one argument makes two
  // pieces of a line. On the third page the volume is 3 as well, yet the number that counts on is
  // the one at x 270.
  const VNKContent content =
      readPages({page("Fruit, vol. 3) Tj 250 0 Td (1", "Apples"), page("2) Tj 200 0 Td (On growing it", "Pears"),
                 page("Fruit, vol. 3) Tj 250 0 Td (3", "Plums")},
                options);
  EXPECT_EQ(istrtoUTF8(vnkItemsGetText(content.heads.at(0).header.even)), "\uFFFC\tOn growing it");
  // One item for each page is left, so no part of a head stayed in the text.
  EXPECT_EQ(content.items.size(), 3U);
}

// A curriculum and the letter that goes with it have the same head, and the pages between them none.
TEST(ContentHeads, LetterheadsAreText) {
  // Name and address share a baseline but are 180 apart, and come out as two paragraphs. On the
  // first and the last of the four pages they must both stay.
  const std::string head = "BT /F 14 Tf 20 180 Td (Ada Miller) Tj /F 8 Tf 180 0 Td (ada@example.org) Tj ET ";
  const auto text = [](const std::string& words) { return "BT /F 10 Tf 20 140 Td (" + words + ") Tj ET"; };
  EXPECT_EQ(
      textsOf({head + text("She worked in mills"), text("and went on to a school"), text("where she taught"),
               head + text("Dear Tom, please read this")}),
      "Ada Miller|ada@example.org|She worked in mills|page:and went on to a school|page:where she taught|page:Ada "
      "Miller|ada@example.org|Dear Tom, please read this|");
}

// Its lines stand at the heights of those on the other pages, some by chance.
TEST(ContentHeads, LetterheadsAreTextAsAWhole) {
  // The right column has lines at 188, 178, 168 and 158, the left one at 176 and 163. The pages
  // between have text at 188, 176 and 164, so "Mobile", "Ada Miller" and "Teacher" each meet a
  // line at about their own height.
  const std::string head =
      "BT /F 8 Tf 10 TL 240 188 Td (Mobile) Tj T* (At home) Tj T* (ada@x.org) Tj T* (www.x.org) Tj ET "
      "BT /F 16 Tf 20 176 Td (Ada Miller) Tj /F 11 Tf 0 -13 Td (Teacher) Tj ET ";
  const auto text = [](const std::string& word) {
    return "BT /F 10 Tf 12 TL 20 188 Td (" + word +
           " is what this page is about, and it goes on to the end) Tj T* (of " + word +
           " and of this line, which is as long as the other, and) Tj T* (then ends.) Tj ET";
  };
  // The words close and open strings themselves, so each letter has three lines, at 130, 118 and
  // 106.
  const auto letter = [](const std::string& words) { return "BT /F 10 Tf 12 TL 20 130 Td (" + words + ") Tj ET"; };
  const VNKContent content =
      readPages({head + letter("She worked in mills) Tj T* (and then in a school) Tj T* (for all"), text("Wood"),
                 text("Paper"), head + letter("Dear Tom) Tj T* (please read this) Tj T* (and write to me")});
  ASSERT_FALSE(content.items.empty());
  // The two columns of the letterhead become a table. Its first cell must have both the name and
  // the line below, which shows that none of them was taken away by itself.
  const auto* table = std::get_if<VNKTable>(&content.items[0].what);
  ASSERT_TRUE(table) << istrtoUTF8(vnkItemsGetText(content.items));
  EXPECT_EQ(istrtoUTF8(vnkItemsGetText(table->rows[0][0].items)), "Ada Miller Teacher");
}

// Journals say there where an article stands.
TEST(ContentHeads, FirstPagesMayHaveTheirOwn) {
  const auto page = [](const std::string& head, const std::string& text) {
    return "BT /F 8 Tf 20 185 Td (" + head + ") Tj ET BT /F 10 Tf 20 150 Td (" + text + " are its subject) Tj ET";
  };
  // The three heads share no words, only a number that counts on. The first also has 1 and 3 in
  // its page range, which must stay as they are.
  const std::vector<std::string> pages = {page("Fruit news, May, pp. 1-3) Tj 250 0 Td (1", "Apples"),
                                          page("2) Tj 200 0 Td (On growing it", "Pears"),
                                          page("All about fruit) Tj 250 0 Td (3", "Plums")};
  VNKReadOptions options;
  options.sides = true;
  const VNKContent content = readPages(pages, options);
  EXPECT_EQ(istrtoUTF8(vnkItemsGetText(content.heads.at(0).header.first)), "Fruit news, May, pp. 1-3\t\uFFFC");
  // Read without sides, the head of the first page has no place of its own, so its words begin the
  // text instead of being lost.
  EXPECT_EQ(istrtoUTF8(vnkItemsGetText(readPages(pages).items)).find("Fruit news"), 0U) << "others say it in the text";
}

// A form has its date and number there, others have that of the page.
TEST(ContentHeads, TheFirstFootMaySayWhatNoOtherDoes) {
  // The items are made by hand here, so that heights are exact and it is certain which lines are
  // already running ones. The results are read from content, which the items work on.
  VNKContent content;
  const VNKReadOptions options{.sides = true};
  VNKPageItems items{content, options};
  content.styles = {{.size = 10}};
  // Boxes are given as top, left, bottom and right, with heights growing upwards. Each line is 10
  // high.
  const auto add = [](std::vector<DItem>& list, int page, const istr& text, double bottom) {
    ParaInfo para;
    para.runs = {{text}};
    list.push_back({.page = page, .box = {bottom + 10, 20, bottom, 120}, .what = para});
  };
  for (int page = 0; page < 2; ++page) content.pages.push_back({.page = page, .width = 200, .height = 300});
  // From the top down, the first page has three lines of text, its number at 22 and the date at 8.
  // The last line of text, at 35, is only 3 above the top of the number and must still stay.
  for (const auto& [text, bottom] : {std::pair(u"Apples", 200.0),
                                     {u"are red", 100.0},
                                     {u"and pears are not", 35.0},
                                     {u"-1-", 22.0},
                                     {u"June 2013", 8.0}})
    add(content.items, 0, text, bottom);
  add(content.items, 1, u"Plums", 200);
  add(items.running, 1, u"-2-", 10);
  // The list was filled directly and not by Add, which is given the start of each item, so starts
  // has to be brought to the same length before heads are taken.
  items.starts.resize(items.size());
  vnkItemsTakeHeads(items);
  EXPECT_EQ(vnkItemsGetText(content.items), u"Apples are red and pears are not Plums");
  // The number and the date of page 0 have joined "-2-", which was there before.
  EXPECT_EQ(items.running.size(), 3U);
  // The page now ends at the bottom of "and pears are not", the lowest line left in its text.
  EXPECT_EQ(content.pages[0].bottom, 35);
}

TEST(ContentHeads, TheNumberOfAPageIsNoPartOfTheirCount) {
  std::vector<std::string> pages;
  // The letters go from "aaa" to "ddd", so the texts differ. The total is 14, which has the digits
  // of pages 1 and 4 in it.
  for (const char* number : {"1", "2", "3", "4"})
    pages.push_back("BT /F 10 Tf 20 150 Td (This one says " + std::string(3, 'a' + number[0] - '1') +
                    ") Tj 100 -135 Td (Page " + number + " of 14) Tj ET");
  VNKReadOptions options;
  options.sides = true;
  const VNKContent content = readPages(pages, options);
  // Only the page number gives way to the placeholder. If a digit of 14 did too, the feet of pages
  // 1 and 4 would differ from the others.
  EXPECT_EQ(istrtoUTF8(vnkItemsGetText(content.footer)), "Page \uFFFC of 14");
  // Odd and even pages have the same foot, so there is no need to tell sides apart.
  EXPECT_FALSE(content.heads.at(0).sides);
}

TEST(ContentHeads, LogosOfAllPagesAreOne) {
  std::vector<std::string> pages;
  // The picture is a single grey pixel of one byte, which the matrix makes 40 wide and 20 high at
  // (240, 175). The q and Q around it keep that scale from the text.
  for (const char* text : {"Apples are red", "Pears are not", "Plums are blue"})
    pages.push_back("q 40 0 0 20 240 175 cm BI /W 1 /H 1 /CS /G /BPC 8 ID x EI Q BT /F 10 Tf 20 140 Td (" +
                    std::string(text) + ") Tj ET");
  const VNKContent content = readPages(pages);
  EXPECT_EQ(content.items.size(), 3U);
  ASSERT_EQ(content.header.size(), 1U);
  EXPECT_TRUE(std::holds_alternative<PictureInfo>(content.header[0].what));
}

// Reports have boxes with a logo, a title and a version there. A picture of all that would say it twice.
TEST(ContentHeads, BoxesAroundThemAreNoPictures) {
  // The string stops inside a text object, right after a Td, so each page can add its number as
  // the third line of the right cell and then go on with its text at (20, 125).
  const std::string box =
      "0.5 w 20 175 m 280 175 l S 20 196 m 280 196 l S 20 175 m 20 196 l S 280 175 m 280 196 l S 70 175 m 70 195 l S "
      "200 175 m 200 195 l S q 30 0 0 15 25 178 cm BI /W 1 /H 1 /CS /G /BPC 8 ID x EI Q BT /F 7 Tf 100 183 Td (Work "
      "instruction) Tj /F 4 Tf 102 8 Td (Document 12) Tj 0 -5 Td (Version two) Tj 0 -5 Td ";
  std::vector<std::string> pages;
  for (const char* text :
       {"(Page 1 of 3) Tj /F 8 Tf -182 -56 Td (Apples are red", "(Page 2 of 3) Tj /F 8 Tf -182 -56 Td (Pears are not",
        "(Page 3 of 3) Tj /F 8 Tf -182 -56 Td (Plums are blue"})
    pages.push_back(box + text + ") Tj 0 -10 Td (and this is what it says about them, at some length) Tj ET");
  const VNKContent content = readPages(pages);
  EXPECT_NE(vnkItemsGetText(content.header).find(u"Version two"), istr::npos);
  const auto isPicture = [](const DItem& item) { return std::holds_alternative<PictureInfo>(item.what); };
  const auto logo = std::ranges::find_if(content.header, isPicture);
  ASSERT_NE(logo, content.header.end());
  // The logo is 30 wide and the box around it 260. The width tells whether the picture is the logo
  // alone or one of the whole box.
  EXPECT_NEAR(logo->box.width(), 30, 1);
}

// Two pages are all there is to compare, and on the second one the number equals the total. Only
// the first 2 of "2 of 2" is the page number, so both feet come to the same text.
TEST(ContentHeads, TheLastPageIsNumberedAsTheOthersAre) {
  std::vector<std::string> pages;
  for (const char* text : {"Apples are red) Tj 120 -130 Td (1 of 2", "Pears are not) Tj 120 -130 Td (2 of 2"})
    pages.push_back("BT /F 10 Tf 20 150 Td (" + std::string(text) + ") Tj ET");
  EXPECT_EQ(istrtoUTF8(vnkItemsGetText(readPages(pages).footer)), "\uFFFC of 2");
}

TEST(ContentHeads, TheNumberBesideTheSameWordsOnAllPagesStays) {
  std::vector<std::string> pages;
  for (const char* text : {"Apples are red) Tj 0 -130 Td (Fruit Club) Tj 240 0 Td (1/2",
                           "Pears are not) Tj 0 -130 Td (Fruit Club) Tj 240 0 Td (2/2"})
    pages.push_back("BT /F 10 Tf 20 150 Td (" + std::string(text) + ") Tj ET");
  // The words at x 20 and the number at x 260 are one line with a tab between them. The total
  // behind the slash stays as text, also on page 2, where it equals the number.
  EXPECT_EQ(istrtoUTF8(vnkItemsGetText(readPages(pages).footer)), "Fruit Club\t\uFFFC/2");
}

TEST(ContentHeads, TheNumberOfASectionIsNotThatOfItsPage) {
  // The section goes from 3.1 to 3.3 just as the pages go from 1 to 3, but the pages have their
  // own number at the foot. A placeholder behind "3." would show that the section was taken for
  // it.
  std::vector<std::string> pages;
  for (const char* number : {"1", "2", "3"})
    pages.push_back("BT /F 8 Tf 200 185 Td (Rivers | 3." + std::string(number) +
                    ") Tj ET BT /F 10 Tf 20 150 Td (Here are some words) Tj ET BT /F 8 Tf 150 12 Td (" + number +
                    ") Tj ET");
  EXPECT_EQ(textsOf(pages).find("3.\uFFFC"), std::string::npos) << textsOf(pages);
}

// Its pages say much the same, but they are no letters to several people.
TEST(ContentHeads, AnInvoiceOfTwoPagesHasOneFoot) {
  // The page number stands beside the first line at 150, so the foot at 30 and 22 has nothing that
  // counts. It is known by coming again and by its small letters.
  const auto page = [](const std::string& number, const std::string& goods) {
    return "BT /F 10 Tf 20 150 Td (Miller and Sons, mills of all kinds) Tj 200 0 Td (Page " + number +
           " / 2) Tj -200 -40 Td (" + goods + ") Tj /F 6 Tf 0 -80 Td (Please pay within a month, and name the number " +
           "of the invoice) Tj 0 -8 Td (Bank of Bristol, 123 456 789) Tj ET";
  };
  const VNKContent content = readPages({page("1", "Two wheels"), page("2", "A long belt")});
  EXPECT_EQ(istrtoUTF8(vnkItemsGetText(content.footer)),
            "Please pay within a month, and name the number of the invoice Bank of Bristol, 123 456 789");
}

TEST(ContentHeads, TheFootOfALetterMayHaveColumns) {
  // Only the second lines of the two columns, at y 9, differ between the calls; size and places
  // are the same, so the words alone decide.
  const auto letter = [](const std::string& left, const std::string& right) {
    return readPages(
        {"BT /F 10 Tf 20 180 Td (Dear Anna,) Tj 0 -15 Td (thank you for your letter.) Tj ET "
         "BT /F 6 Tf 20 16 Td (Harbour Road 14) Tj 0 -7 Td (" +
         left + ") Tj ET BT /F 6 Tf 120 16 Td (Telephone 4960182) Tj 0 -7 Td (" + right + ") Tj ET"});
  };
  const VNKContent content = letter("Bristol", "office@example.org");
  ASSERT_EQ(content.footer.size(), 1U);
  EXPECT_TRUE(std::holds_alternative<VNKTable>(content.footer[0].what));
  EXPECT_EQ(istrtoUTF8(vnkItemsGetText(content.items)), "Dear Anna, thank you for your letter.");
  // Texts that end in a colon wait to be filled in, so these small lines belong to the letter and
  // no footer is made.
  EXPECT_TRUE(letter("Signed:", "Place and date:").footer.empty()) << "a form";
}

// At the edge of the paper lines count as running ones.
TEST(ContentHeads, ColumnsOfAFootKeepAllTheirLines) {
  const auto lineAt = [](const char16_t* words, double left, double top) {
    DItem item{.box = {top, left, top - 8, left + 60}};
    item.what.emplace<ParaInfo>().runs = {{.text = words}};
    return item;
  };
  // The table has the first line of each column, and the second lines, 9 below, are already among
  // the running ones. The argument is the one on the right, so that the same layout can be tried
  // with a name and with a page number.
  const auto takeFoot = [&](const char16_t* last) {
    VNKContent content;
    content.pages = {{.page = 0, .width = 600, .height = 800}};
    DItem foot{.box = {60, 50, 52, 500}};
    VNKTable& table = foot.what.emplace<VNKTable>();
    table.placed = true;
    table.rows.resize(1);
    table.rows[0].push_back({.items = {lineAt(u"Marlow Ltd", 52, 60)}, .box = {60, 50, 52, 250}});
    table.rows[0].push_back({.items = {lineAt(u"Directors:", 252, 60)}, .box = {60, 250, 52, 500}});
    content.items = {lineAt(u"Dear Anna", 50, 700), std::move(foot)};
    const VNKReadOptions options;
    VNKPageItems items{content, options};
    items.starts.resize(2);
    // These lie at x 52 and 252, where the texts of the two cells begin; that is how each finds
    // its column.
    items.running = {lineAt(u"12 Quay Street", 52, 51), lineAt(last, 252, 51)};
    return vnkItemsGetText(vnkItemsTakeFoot(items));
  };
  // Each running line comes right behind the one above it, column by column, rather than both
  // after the table.
  EXPECT_EQ(takeFoot(u"Helen Marlow"), u"Marlow Ltd 12 Quay Street Directors: Helen Marlow");
  EXPECT_EQ(takeFoot(u"\uFFFC"), u"") << "the number of the page is none of them";
}

// Who the letter is from, its board and its bank; "Page 1" stands beside other texts, and counts all the same.
TEST(ContentHeads, TheFootOfAllPagesMayHaveColumns) {
  const auto page = [](const std::string& number, const std::string& goods) {
    std::string text = "BT /F 10 Tf 20 180 Td (Miller and Sons) Tj 150 0 Td (Page " + number + ") Tj -150 -30 Td (" +
                       goods + ") Tj ET ";
    const char* const columns[][3] = {{"Miller and Sons", "Harbour Road 14", "Bristol"},
                                      {"Board: Anna Miller", "Court of Bristol", "HRB 4711"},
                                      {"Bank of Bristol", "IBAN GB12 3456", "SWIFT BRISGB"}};
    // The columns begin at x 20, 110 and 200, with lines at y 23, 16 and 9.
    for (int i = 0; i < 3; ++i)
      for (int line = 0; line < 3; ++line)
        text += "BT /F 6 Tf " + std::to_string(20 + 90 * i) + " " + std::to_string(23 - 7 * line) + " Td (" +
                columns[i][line] + ") Tj ET ";
    return text;
  };
  const VNKContent content = readPages({page("1", "Two wheels of the best kind"), page("2", "A long belt")});
  ASSERT_EQ(content.footer.size(), 1U);
  const auto* table = std::get_if<VNKTable>(&content.footer[0].what);
  // One row with three cells means that the lines of a column were kept together, instead of
  // making a row of each height. The next line reads the second cell, which has to exist for that.
  ASSERT_TRUE(table && table->rows.size() == 1 && table->rows[0].size() == 3);
  EXPECT_EQ(vnkItemsGetText(table->rows[0][1].items), u"Board: Anna Miller Court of Bristol HRB 4711");
}

TEST(ContentHeads, WhatOnlyTheFirstPageHasIsTextWithoutItsNumber) {
  // Numbers change sides from page to page, and "Apples" is the head of all pages but the first.
  // So the words of the first page are in no other head.
  const char* heads[] = {"Journal of Fruit, volume 7) Tj 200 0 Td (1", "2) Tj 200 0 Td (Apples",
                         "Apples) Tj 200 0 Td (3", "4) Tj 200 0 Td (Apples"};
  const char* texts[] = {"Apples are what it is about", "They are red", "Pears are not", "Plums are blue"};
  std::vector<std::string> pages;
  for (int i = 0; i < 4; ++i)
    pages.push_back("BT /F 8 Tf 20 185 Td (" + std::string(heads[i]) + ") Tj ET BT /F 10 Tf 20 150 Td (" + texts[i] +
                    ") Tj ET");
  // The two paragraphs are 27 and 28 characters long with their bars, 55 in all. A page number
  // left between them would shift the rest and fail the comparison.
  EXPECT_EQ(textsOf(pages).substr(0, 55), "Journal of Fruit, volume 7|Apples are what it is about|");
}

TEST(ContentHeads, ALineThatEndsEarlyStaysOneInItsHeading) {
  // The lines of the heading begin at x 124.7, 53.5 and 115, so they are set to the middle. The
  // small text below tells what size is usual on the page.
  const VNKContent content = readPages(
      {"BT /F 14 Tf 124.7 175 Td (On Fruit) Tj ET BT /F 14 Tf 53.5 159 Td (What apples and pears are like) Tj ET "
       "BT /F 14 Tf 115 143 Td (in a garden) Tj ET BT /F 10 Tf 12 TL 20 90 Td (Apples are red, and pears are not, as "
       "everybody knows who) Tj T* (has seen some of them on a tree, and these people are) Tj T* (many, as there are "
       "fruit trees in most of our gardens.) Tj ET"});
  ASSERT_FALSE(content.items.empty());
  // U+2028 breaks a line within a paragraph. The break behind the short first line is kept, while
  // the long second line only ran out of room and is joined to the third with a space.
  EXPECT_EQ(textOf(content.items[0]), u"On Fruit\u2028What apples and pears are like in a garden");
  // An address in large letters.
  const VNKContent letter = readPages(
      {"BT /F 14 Tf 16 TL 20 175 Td (Anna Miller) Tj T* (Harbour Road 14) Tj T* (Bristol) Tj ET BT /F 10 Tf 12 TL 20 "
       "90 "
       "Td (Apples are red, and pears are not, as everybody knows who) Tj T* (has seen some of them on a tree, and "
       "these people are) Tj T* (many, as there are fruit trees in most of our gardens.) Tj ET"});
  // All three lines begin at x 20 and are short, so both breaks are kept.
  EXPECT_EQ(textOf(letter.items.at(0)), u"Anna Miller\u2028Harbour Road 14\u2028Bristol");
}

// "Manual - 2 Oil" is on page 2 by chance: the feet have the numbers.
TEST(ContentHeads, OfThoseThatNameChaptersTheFirstOneIsText) {
  // On the first four pages the chapter has the same number as the page; the fifth goes on with
  // chapter 4 and has no title of its own, which begins says.
  constexpr struct {
    const char *chapter, *text;
    bool begins = true;
  } kPages[] = {{"1 Safety first", "Never open it while it turns, or you lose a hand"},
                {"2 Oil and water", "Both are poured in from above each month"},
                {"3 Broken wheels", "Whoever hears a creak should call us at once"},
                {"4 Spare parts", "Belts, bolts and lamps are sold in our shop"},
                {"4 Spare parts", "Others come by mail within some days", false}};
  std::vector<std::string> pages;
  for (const auto& [chapter, text, begins] : kPages)
    pages.push_back("BT /F 8 Tf 20 185 Td (Millers manual - " + std::string(chapter) + ") Tj 0 -170 Td (Page " +
                    std::to_string(pages.size() + 1) + " of 5) Tj /F 16 Tf 0 135 Td (" + (begins ? chapter : "") +
                    ") Tj /F 10 Tf 0 -30 Td (" + text + ") Tj ET");
  const std::string text = textsOf(pages);
  EXPECT_EQ(text.find("head:"), std::string::npos) << text;
  EXPECT_EQ(text.find("Millers manual - 1 Safety first|"), 0U) << text;
  // With the check before, this proves that the head is said once, on the first page, though the
  // other pages name other chapters.
  EXPECT_EQ(text.rfind("Millers manual"), 0U) << text;
}

TEST(ContentHeads, NumbersMayStandALittleLower) {
  VNKContent content;
  const VNKReadOptions options;
  VNKPageItems items{content, options};
  const auto text = [](const istr& words, double bottom, double left) {
    DItem item{.box = {bottom + 10, left, bottom, left + 40}};
    item.what.emplace<ParaInfo>().runs = {{words}};
    return item;
  };
  content.pages = {{.width = 300, .height = 200}};
  content.items = {text(u"12", 178, 250), text(u"Apples are red", 120, 20), text(u"7", 100, 20)};
  items.starts.resize(3);
  items.running = {text(u"On fruit", 182, 130)};
  vnkItemsTakeHeads(items);
  EXPECT_EQ(vnkItemsGetText(content.items), u"Apples are red 7");
  // The 12 has joined "On fruit", and the 7 has stayed.
  EXPECT_EQ(items.running.size(), 2U);
}

TEST(ContentHeads, WhatStandsAboveATitleBeginsItsPage) {
  VNKContent content;
  const VNKReadOptions options;
  VNKPageItems items{content, options};
  VNKHeadings titles;
  const auto text = [](int page, double top) {
    ParaInfo para;
    para.runs = {{u"Fruit"}};
    return DItem{.page = page, .box = {top, 20, top - 20, 120}, .what = para};
  };
  for (int page = 0; page < 3; ++page) {
    content.pages.push_back({.page = page, .width = 150, .height = 200, .top = 50});
    // The second argument is where the text starts, its left and its bottom: a top of 180 less the
    // height of 20 gives 160.
    items.Add(text(page, 180), {20, 160});
    items.Add(text(page, 150), {20, 130});
    titles.all.emplace_back().page = page;
    // This equals the start given to the second paragraph, which is how the title finds its item.
    titles.all.back().starts = {{20, 130}};
  }
  vnkItemsMarkHeadings(items, titles);
  // Each page has two items, so 2 and 3 are those of page 1: the line above the title and the
  // title itself. The break goes to the upper one.
  EXPECT_TRUE(items.GetPara(2)->newPage);
  EXPECT_FALSE(items.GetPara(3)->newPage) << "it would stand alone";
  items.InsertByHeight(text(1, 199));
  // The new line has its top at 199, above the 180 of the first one, so it becomes item 2 and the
  // old one moves to 3. The break must move up with it, or the new line would stay behind on the
  // page before.
  EXPECT_TRUE(items.GetPara(2)->newPage);
  EXPECT_FALSE(items.GetPara(3)->newPage);
}
