// Numbers behind items and clauses that are taken out.
#include "corvan2/doc/replace/countedlabels.h"

#include <array>

#include "corvan2/doc/replace/deletetext.h"
#include "corvan2/page/markedtext.h"
#include "tests/corvan2/flowingpages.h"

namespace {

// The text matrix is set anew for each piece, so pieces don't depend on those before them. The
// text goes into the PDF string as it is, which is why callers write parentheses with a backslash.
std::string at(int x, int y, const std::string& text) {
  return "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + text + ") Tj ";
}

// What is left of a page when all between two words and the end of others has gone.
std::string takeOut(const EditedPage& edited, istrview before, istrview to) {
  const DKPageText text = vnkPageGetMarkedText(edited.page());
  // The range begins one character behind `before`, past the blank or break that follows it, and
  // ends with the first `to` from there on. With "1." and "Exercise 1" in "1. Exercise 1 2.
  // Exercise 2" it is {3, 10}, without the number. Both strings must be on the page in this order.
  const std::size_t first = text.text.find(before) + before.size() + 1, end = text.text.find(to, first) + to.size();
  EXPECT_EQ(vnkPageDeleteText(edited.page(), text, {first, end - first}), 0);
  return istrtoUTF8(vnkPageGetText(edited.page()).text);
}

}  // namespace

TEST(CountedLabels, ItemsCountOnAndOtherFiguresStay) {
  const struct {
    std::string before, after, behind;
    bool countsOn;
    // Where the labels start. The articles run from 401 to 404, the rest from 1 to 4.
    int first = 1;
  } kCases[] = {{"", ".", "Item", true},          {"\\(", "\\)", "Item", true},
                {"\247 ", "", "Item", true},      {"", "", "Item", true},
                {"3.", "", "Item", true},         {"", "", "Item", false, 401},  // of articles
                {"", ".", "May 2026 Item", false}};                              // days
  for (const auto& [before, after, behind, countsOn, first] : kCases) {
    std::string content = "BT /F 10 Tf ";
    for (int i = 0; i < 4; ++i)
      content += at(50, 700 - 20 * i, before + std::to_string(first + i) + after) +
                 at(80, 700 - 20 * i, behind + std::string(1, static_cast<char>('A' + i)) + " of 2");
    // What is marked begins behind the first item and ends with the next "of 2", so the second
    // item goes together with its label.
    const std::string now = takeOut(EditedPage(letterPage(content + "ET ")), utf8toistr(behind + "A of 2"), u"of 2");
    const std::string last = std::to_string(first + 3) + (after == "." ? "." : "");
    // Three items are left. If they count on they end with 3, and the old last number is nowhere
    // on the page; otherwise 4 or 404 is still there.
    EXPECT_EQ(now.find(last) == std::string::npos, countsOn) << now;
  }
}

// The second of four goes, and the last one is called so then.
TEST(CountedLabels, ItemsThatSayTheirNumberCountOn) {
  std::string content = "BT /F 10 Tf ";
  for (int i = 1; i <= 3; ++i)
    content += at(50, 700 - 20 * i, std::to_string(i) + ".") + at(80, 700 - 20 * i, "Exercise " + std::to_string(i));
  // The mark covers "Exercise 1" but not the "1." before it. That label has to go too, and both
  // the labels and the numbers within the texts must drop by one.
  const std::string now = takeOut(EditedPage(letterPage(content + "ET ")), u"1.", u"Exercise 1");
  EXPECT_NE(now.find("1. Exercise 2 2. Exercise 3"), std::string::npos) << now;
}

TEST(CountedLabels, LettersAndRomanNumbersCountOnAndNamesAndAmountsStay) {
  // An "i" can be a letter or a Roman one, and its neighbours decide: after "(h)" the four labels
  // end as "(j)", but "i." to "iv." end as "iii." Where `last` is the fourth label itself, nothing
  // may be renumbered.
  const struct {
    std::array<std::string, 4> labels;
    std::string last;
    int text = 80;  ///< where that begins
  } kCases[] = {{{"a\\)", "b\\)", "c\\)", "d\\)"}, "c)"},
                {{"\\(h\\)", "\\(i\\)", "\\(j\\)", "\\(k\\)"}, "(j)"},
                {{"i.", "ii.", "iii.", "iv."}, "iii."},
                {{"I.", "II.", "III.", "IV."}, "III."},
                {{"A. Meyer", "B. Braun", "C. Clark", "D. Dunn"}, "D. Dunn", 150},
                {{"1", "2", "3", "4"}, "4", 58},  // as recipes have it
                {{"1 x", "2 x", "3 x", "4 x"}, "4 x"}};
  for (const auto& [labels, last, left] : kCases) {
    std::string content = "BT /F 10 Tf ";
    for (int i = 0; i < 4; ++i)
      content += at(50, 700 - 15 * i, labels[static_cast<std::size_t>(i)]) +
                 at(left, 700 - 15 * i,
                    std::array{"onions", "carrots", "tomatoes", "leaves of basil"}[static_cast<std::size_t>(i)]);
    // The range starts behind "onions", so it holds the second label as well as "carrots".
    const std::string now = takeOut(EditedPage(letterPage(content + "ET ")), u"onions", u"carrots");
    EXPECT_NE(now.find(last + " leaves of basil"), std::string::npos) << now;
    EXPECT_EQ(now.find("carrots"), std::string::npos) << now;
  }
}

// Though only what stands behind the number is marked.
TEST(CountedLabels, HeadingsGoWithTheirNumbersAndCountOn) {
  for (const std::array<std::string, 5>& numbers : {std::array<std::string, 5>{"1", "2", "3", "4", "5"},
                                                    std::array<std::string, 5>{"A.", "B.", "C.", "D.", "E."}}) {
    std::string content = "BT /F 10 Tf ";
    for (int i = 0; i < 5; ++i) {
      const int y = 700 - 60 * i;
      content +=
          at(50, y, numbers[static_cast<std::size_t>(i)] + " Section" + std::string(1, static_cast<char>('P' + i)));
      for (const int down : {20, 34})
        content += at(50, y - down, "What holds for hired machines of kind " + std::to_string(i) + " and for others.");
    }
    const EditedPage edited(letterPage(content + "ET "));
    const DKPageText text = vnkPageGetMarkedText(edited.page());
    // The range runs from the name of the second heading to the last letter before the third
    // label; the 1 taken off is the blank between them. The label "2" lies outside and has to be
    // found from what is marked.
    const std::size_t first = text.text.find(u"SectionQ"), end = text.text.find(utf8toistr(numbers[2] + " SectionR"));
    ASSERT_EQ(vnkPageDeleteText(edited.page(), text, {first, end - 1 - first}), 0);
    const std::string now = istrtoUTF8(vnkPageGetText(edited.page()).text);
    for (const std::string& heading :
         {numbers[0] + " SectionP", numbers[1] + " SectionR", numbers[2] + " SectionS", numbers[3] + " SectionT"})
      EXPECT_NE(now.find(heading), std::string::npos) << heading << " in " << now;
    // Five headings became four, so the fifth label has no heading left.
    EXPECT_EQ(now.find(numbers[4] + " Section"), std::string::npos) << now;
  }
}

// In two columns and on the next page, each with a list of its own.
TEST(CountedLabels, ClausesCountOnWithTheirPartsAndWhatRefersToThem) {
  // A clause takes 72 points: two parts of 14 and 12 points, and 20 in the loop header, so `y` is
  // moved in both places. The points are numbered 10 * i + part, which tells the texts apart after
  // their labels have changed.
  const auto clauses = [](int x, int first, int end, int y = 780) {
    std::string content = "BT /F 10 Tf ";
    for (int i = first; i <= end; ++i, y -= 20) {
      const std::string number = std::to_string(i);
      content += at(x, y, number + ".") + at(x + 30, y, "Clause" + number);
      for (int part = 1; part <= 2; ++part) {
        y -= 14;
        content += at(x, y, number + "." + std::to_string(part)) +
                   at(x + 30, y, "The parties have agreed on point " + std::to_string(10 * i + part));
        y -= 12;
        content += at(x + 30, y, "as section 9 and clause 4.1 say it.");
      }
    }
    return content + "ET ";
  };
  PdfBuilder pdf =
      pages(clauses(40, 1, 4) + clauses(320, 5, 7),
            "BT /F 10 Tf " + at(40, 800, "What holds for hired machines:") + "ET " + clauses(40, 8, 10, 650));
  // Object 2 is the page tree. It has to name both pages and their count, and gives them a common
  // size.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 595 842]>>");
  const EditedPage edited(pdf);
  // From behind the last line of part 2.2 to that of part 3.2 is the whole of clause 3, with its
  // heading and both parts.
  std::string now =
      takeOut(edited, u"point 22 as section 9 and clause 4.1 say it.", u"point 32 as section 9 and clause 4.1 say it.");
  now += ' ' + istrtoUTF8(vnkPageGetText(edited.page(1)).text);
  for (const char* clause :
       {"2.2 The parties have agreed on point 22", "3. Clause4", "3.2 The parties have agreed on point 42",
        "4. Clause5", "6. Clause7", "7. Clause8", "7.1 The parties have agreed on point 81", "9. Clause10",
        "9.2 The parties have agreed on point 102"})
    EXPECT_NE(now.find(clause), std::string::npos) << clause << " in " << now;
  int references = 0;
  // Nine clauses with two parts each are left, so 18 references must have gone from section 9 and
  // clause 4.1 to 8 and 3.1. Going on one character behind a match keeps it from being counted
  // twice.
  for (std::size_t found = 0; (found = now.find("section 8 and clause 3.1", found)) != std::string::npos; ++found)
    ++references;
  EXPECT_EQ(references, 18);
}

// Laws have sections of their own.
TEST(CountedLabels, WhatRefersToANumberClosesUpBehindAShorterOne) {
  std::string content = "BT /F 10 Tf ";
  for (int i = 1; i <= 10; ++i)
    content += at(50, 740 - 40 * i, std::to_string(i) + ". Part" + static_cast<char>('A' + i)) +
               at(50, 726 - 40 * i, "What clause 10 says, as section 10 of the Housing Act does.");
  const EditedPage edited(letterPage(content + "ET "));
  // `before` is all of the first clause, so the second one is marked up to its first "does."
  // Clause 10 becomes 9, while section 10 belongs to the Act and stays.
  const std::string now =
      takeOut(edited, u"1. PartB What clause 10 says, as section 10 of the Housing Act does.", u"does.");
  EXPECT_NE(now.find("9. PartK What clause 9 says, as section 10 of the Housing Act does."), std::string::npos) << now;
  const DKPageText text = vnkPageGetText(edited.page());
  // The text is read again because the old boxes no longer fit. The gap between "9" and "says"
  // must be one space, 0.278 of the size 10; without closing up it would be wider by the digit
  // that went.
  EXPECT_NEAR(text.boxes[text.text.rfind(u"says")].left - text.boxes[text.text.rfind(u"9 says")].right, 2.78, 0.1);
}

TEST(CountedLabels, VersionsStayInTheirTable) {
  std::string table = "BT /F 10 Tf ", lines;
  for (int i = 0; i < 4; ++i) {
    const std::string y = std::to_string(715 - 20 * i);
    table += at(55, 701 - 20 * i, "1." + std::to_string(i + 1)) +
             at(110, 701 - 20 * i, std::string("Draft ") + static_cast<char>('A' + i));
    lines += "50 " + y + " m 300 " + y + " l S ";
  }
  lines += "50 635 m 300 635 l S 50 635 m 50 715 l S 100 635 m 100 715 l S 300 635 m 300 715 l S ";
  // This takes the row of 1.2. The labels look like parts of a clause, but in a ruled table they
  // must stay, so 1.4 is still beside Draft D.
  const std::string now = takeOut(EditedPage(letterPage(table + "ET " + lines)), u"Draft A", u"Draft B");
  EXPECT_NE(now.find("1.4 Draft D"), std::string::npos) << now;
}

// Its number goes with all that stands in its row, and with no less.
TEST(CountedLabels, ARowKeepsItsNumberWhenOneOfItsCellsIsEmptied) {
  for (const std::string head : {"No.", "Pin"}) {
    std::string table = "BT /F 10 Tf ", lines;
    for (int i = 0; i <= 5; ++i) {
      const int y = 715 - 20 * i;
      const std::string letter(1, static_cast<char>('A' + i));
      table += at(55, y - 14, i ? std::to_string(i) : head) + at(110, y - 14, i ? "Name " + letter : "Who") +
               at(210, y - 14, i ? "Place " + letter : "Where");
      lines += "50 " + std::to_string(y) + " m 300 " + std::to_string(y) + " l S ";
    }
    for (const char* x : {"50", "100", "200", "300"}) lines += std::string(x) + " 595 m " + x + " 715 l S ";
    const PdfBuilder page = letterPage(table + "ET " + lines + "50 595 m 300 595 l S ");
    // The 2 is part of `before`, so just the name is marked. "Place C" still stands in that row,
    // which therefore keeps its number.
    std::string now = takeOut(EditedPage(page), u"1 Name B Place B 2", u"Name C");
    EXPECT_NE(now.find("2 Place C 3 Name D"), std::string::npos) << now;
    // Now all but the number is marked, and the row goes with it. Below "No." the next row becomes
    // 2, below "Pin" it keeps its 3. A fresh page is made so that the first deletion has no part
    // in this.
    now = takeOut(EditedPage(page), u"1 Name B Place B 2", u"Name C Place C");
    EXPECT_NE(now.find(head == "Pin" ? "Place B 3 Name D" : "Place B 2 Name D"), std::string::npos) << now;
  }
}

// The second of eleven rows goes; numbers stand in the middle of their column.
TEST(CountedLabels, OnlyNumbersThatCountTheRowsOfATableCountOn) {
  const struct {
    std::string head;
    bool countsOn;
  } kCases[] = {{"No.", true}, {"#", true}, {"Pin #", false}, {"Room", false}, {"", false}};
  for (const auto& [head, countsOn] : kCases) {
    constexpr int kRows = 11;
    std::string table = "BT /F 10 Tf ", lines;
    // Row 0 is the head. A table without one begins with row 1.
    for (int i = head.empty() ? 1 : 0; i <= kRows; ++i) {
      const int y = 715 - 20 * i;
      // One digit begins at 73 and two at 70, so that both have their middle near 75, halfway
      // between the lines at 50 and 100.
      table += at(i > 9 ? 70 : 73, y - 14, i ? std::to_string(i) : head) +
               at(110, y - 14, i ? "Ground of " + std::string(1, static_cast<char>('A' + i)) : "Name");
      lines += "50 " + std::to_string(y) + " m 300 " + std::to_string(y) + " l S ";
    }
    for (const char* x : {"50", "100", "300"}) lines += std::string(x) + " 475 m " + x + " 715 l S ";
    const std::string now = takeOut(EditedPage(letterPage(table + "ET " + lines + "50 475 m 300 475 l S ")),
                                    u"Ground of B", u"Ground of C");
    EXPECT_EQ(now.find("Ground of C"), std::string::npos) << now;
    // `countsOn` is taken off as 0 or 1. Row 10 turning into 9 also loses a digit, and so changes
    // where a centred number begins.
    for (const auto& [row, letter] : {std::pair(4, 'E'), {9, 'J'}, {10, 'K'}, {11, 'L'}})
      EXPECT_NE(now.find(std::to_string(row - countsOn) + " Ground of " + letter), std::string::npos) << head << now;
  }
}

// Programs leave blanks at the ends of paragraphs, which nobody marks.
TEST(CountedLabels, ABulletGoesWithItsItemThoughABlankEndsThat) {
  std::string content = "BT /F 10 Tf ";
  for (int i = 0; i < 4; ++i)
    content +=
        at(50, 700 - 28 * i, "\225 A transfer of things that people have in their shop number " + std::to_string(i)) +
        at(57, 688 - 28 * i, "goes on here. ");
  // Octal 225 is a bullet in WinAnsiEncoding, so the font has to name that encoding.
  const EditedPage edited(pages(content + "ET ", "BT /F 10 Tf " + at(50, 700, "More of it.") + "ET ",
                                "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>>>"));
  // The second bullet is the end of `before` and the blank behind "here." is left out, so neither
  // is marked. Three of four bullets show that it went with its item.
  const std::string now = takeOut(edited, u"number 0 goes on here. \u2022", u"number 1 goes on here.");
  EXPECT_EQ(std::ranges::count(utf8toistr(now), u'\u2022'), 3) << now;
}
