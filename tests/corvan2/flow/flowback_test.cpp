// What was pushed on comes back when there is room again, also after saving, and pages that were added go.
#include "corvan2/flow/state/flowtext.h"
#include "corvan2/page/readpage.h"
#include "dkd/visual/dktextreplace.h"
#include "dkd/visual/dktreeedit.h"
#include "tests/corvan2/flowingpages.h"

// Pushes lines on in five rounds with a save after each one, and checks the first page every time.
// A page that took one line more per save would still pass a check made after the first round
// alone.
TEST(FlowBack, PagesGetNoLongerWithEachSave) {
  EditedPage edited(pages("BT /F 5 Tf " + column(10, 90, 0, 13) + "ET", "BT /F 5 Tf " + column(10, 90, 13, 8) + "ET"));
  // The rounds go up and down the column. Typing goes in behind these words, so the words that
  // later rounds look for stay whole.
  for (const istrview behind : {u"103 goes", u"101 goes", u"100 goes", u"104 goes", u"106 goes"}) {
    Typed(edited, behind).Type(u" with some typed words that need a line");
    edited.SaveAndReopen(false);
    // Starts above the column, whose first line is at 90, so the result is the bottom of a real
    // letter. Empty boxes are passed over, as they say nothing about where text stands.
    double lowest = 100;
    for (const Rect& box : vnkPageGetText(edited.page()).boxes)
      if (!rectIsEmpty(box)) lowest = std::min(lowest, box.bottom);
    EXPECT_GT(lowest, 9);
  }
  // 112 ended the first page. An empty place means that the words aren't on that page, so this
  // also tells that the line went on and wasn't lost.
  EXPECT_NE(placeOf(edited.page(1), u"112"), "");
}

// The only page is full with 100 to 112. One sentence more moves 112 but still finds room, and
// deleting it puts 112 back exactly where it was.
TEST(FlowBack, AFullLastPageTakesALineMoreBeforeTextIsLost) {
  const PaperPage edited(PdfBuilder::Page("BT /F 5 Tf " + column(10, 90, 0, 13) + "ET", kFonts));
  const std::string last = placeOf(edited.page(), u"112");
  Typed typed(edited, u"101 goes");
  typed.Type(kSentence);
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_NE(placeOf(edited.page(), u"112"), last);
  // Deletes backwards from where typing ended, so the same Typed has to be used and the count has
  // to be that of the letters typed.
  typed.Delete(kSentence.size());
  EXPECT_EQ(placeOf(edited.page(), u"112"), last);
}

// Two full columns, 100 to 114 and 115 to 129, grow to two pages, then to three, and shrink to one
// again. The same Typed goes through all steps, so its place in the text has to stay right while
// pages come and go.
TEST(FlowBack, BehindTheLastPageComesANewOneAndGoesAgain) {
  const PaperPage edited(
      PdfBuilder::Page("BT /F 5 Tf " + column(10, 90, 0, 15) + column(105, 90, 15, 15) + "ET", kFonts));
  const DrawnPage before(edited.doc(), 2);
  Typed typed(edited, u"103 goes");
  typed.Type(kSentence, 3);
  EXPECT_TRUE(typed.HasRoom());
  ASSERT_EQ(dkDocGetPageCount(edited.doc()), 2);
  // A place is written as x, a blank and y. The blank belongs to the comparison: without it, 105,
  // where the second column begins, would pass for 10 as well.
  EXPECT_EQ(placeOf(edited.page(1), u"129").substr(0, 3), "10 ") << placeOf(edited.page(1), u"129");
  typed.Type(kSentence, 30);
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_EQ(dkDocGetPageCount(edited.doc()), 3);
  // Takes away the 3 and the 30 sentences in one go, so both added pages have to go at once.
  typed.Delete(33 * kSentence.size());
  EXPECT_EQ(dkDocGetPageCount(edited.doc()), 1);
  EXPECT_EQ(before.Difference(DrawnPage(edited.doc(), 2)), 0);
  // Typing again after the pages have gone shows that a new one can still be added, and that 129
  // goes there again.
  typed.Type(kSentence, 3);
  EXPECT_EQ(dkDocGetPageCount(edited.doc()), 2);
  EXPECT_NE(placeOf(edited.page(1), u"129"), "");
}

TEST(FlowBack, ANewPageHasTheHeadsOfTheOneBeforeAndItsOwnNumber) {
  // The ninth page is the second one here.
  const auto page = [](const std::string& number, int first) {
    // The part follows from the first line: 0 / 12 + 3 gives Part 3 on the first page, and 12 / 12
    // + 3 gives Part 4 on the second. So the number of the page has to count on from 9 to 10,
    // while the part has to be copied as it is.
    return "BT /F 5 Tf 1 0 0 1 10 94 Tm (A Manual) Tj 1 0 0 1 90 94 Tm (Part " + std::to_string(first / 12 + 3) +
           ") Tj 1 0 0 1 170 94 Tm (Page " + number + ") Tj " + column(10, 80, first, 12) + "ET 10 92 m 190 92 l S";
  };
  PaperPage edited(pages(page("8", 0), page("9", 12)));
  Typed typed(edited, u"103 goes");
  typed.Type(kSentence, 4);
  // Marks the end of what was typed, so that the place can be found again after the document is
  // reopened.
  typed.Type(u" So it ends.");
  ASSERT_EQ(dkDocGetPageCount(edited.doc()), 3);
  EXPECT_EQ(placeOf(edited.page(2), u"A Manual"), placeOf(edited.page(1), u"A Manual"));
  EXPECT_NE(placeOf(edited.page(2), u"Page 10"), "");
  EXPECT_NE(placeOf(edited.page(2), u"Part 4"), "");  // which no other page has
  edited.SaveAndReopen(false);
  // 12 is the length of " So it ends." with its blank. The words are looked for anew, as the
  // document has been reopened, and the added page has to go although it now comes from the saved
  // file.
  Typed(edited, u"So it ends.").Delete(4 * kSentence.size() + 12);
  EXPECT_EQ(dkDocGetPageCount(edited.doc()), 2);
}

TEST(FlowBack, ANewPageDrawsItsHeadsInTheOrderOfTheOneBefore) {
  const auto page = [](int first) {
    return "BT /F 5 Tf 1 0 0 1 10 94 Tm (Manual) Tj 1 0 0 1 90 94 Tm (Garden) Tj 1 0 0 1 170 94 Tm (Tools) Tj " +
           column(10, 80, first, 12) + "ET 10 92 m 190 92 l S";
  };
  const PaperPage edited(pages(page(0), page(12)));
  // Gives the texts in the order of the tree, which is the order they are drawn in, and not by
  // where they stand.
  const auto textsOf = [&edited](int number) {
    std::vector<DKText*> found;
    const DKGroup* root = dkPageGetContent(edited.page(number))->root;
    for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
      if (each->kind == DKVisualKind::Text) found.push_back(static_cast<DKText*>(each));
    return found;
  };
  // Puts Manual behind the other texts of both pages. The order of drawing then differs from that
  // of reading, from left to right at 10, 90 and 170, so a new page that sorted its heads by place
  // would fail.
  for (const int number : {0, 1}) ASSERT_EQ(dkVisListBringToFront(edited.page(number), {textsOf(number).front()}), 0);
  Typed(edited, u"103 goes").Type(kSentence, 4);
  ASSERT_EQ(dkDocGetPageCount(edited.doc()), 3);
  std::vector<istr> heads;
  // Takes just the first three texts, so the heads also have to come before the lines of the
  // column on the new page.
  for (const DKText* each : textsOf(2))
    if (heads.size() < 3) heads.push_back(dkTextGetString(each));
  EXPECT_EQ(heads, (std::vector<istr>{u"Garden", u"Tools", u"Manual"}));
}

// Both lie in one form.
TEST(FlowBack, ANewPageHasItsGroundWithTheLogoOnThat) {
  const std::string resources = std::string(kFonts) + "/XObject<</G 7 0 R>>";
  const auto page = [](int first) { return "/G Do BT /F 5 Tf " + column(10, 80, first, 12) + "ET"; };
  PdfBuilder pdf = PdfBuilder::Page(page(0), resources);
  // The page tree has to name the second page, which gets number 5 below. The narrow sheet of 110
  // points leaves room for one column.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 110 100]>>");
  // Objects are numbered in the order they are added: this page is 5, its contents 6, and the form
  // 7, which is what /G refers to. Another order would break these references.
  pdf.Add("<</Type/Page/Parent 2 0 R/Contents 6 0 R/Resources<<" + resources + ">>>>");
  pdf.AddStream("", page(12));
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 110 100]", "0.9 g 0 0 110 100 re f 1 0 0 rg 95 90 10 9 re f");
  const PaperPage edited(pdf);
  Typed typed(edited, u"115 goes", 1);
  typed.Type(kSentence, 4);
  ASSERT_EQ(dkDocGetPageCount(edited.doc()), 3);
  // The logo covers 95 to 105 across and 90 to 99 up, so this point lies within it. It is red only
  // if the form is there and the logo is drawn after the grey ground.
  EXPECT_EQ(DrawnPage(edited.doc(), 1, 2).At(100, 95), "FF0000");
}

// Most text of the last page begins farther to the right than that of the first one: these are no margins of a book.
TEST(FlowBack, ANewPageBehindColumnsOfUnlikeWidthHasThemWhereTheyWere) {
  std::string notes;
  for (int i = 0; i < 13; ++i)
    notes += "1 0 0 1 10 " + std::to_string(90 - 6 * i) + " Tm (note " + std::to_string(i) + ") Tj ";
  const PaperPage edited(
      pages("BT /F 5 Tf " + column(10, 90, 0, 13) + "ET", "BT /F 5 Tf " + notes + column(110, 90, 13, 13) + "ET"));
  Typed(edited, u"115 goes", 1).Type(kSentence, 3);
  ASSERT_EQ(dkDocGetPageCount(edited.doc()), 3);
  EXPECT_EQ(placeOf(edited.page(2), u"125").substr(0, 4), "110 ") << placeOf(edited.page(2), u"125");
}

// Types four sentences and an end mark, saves, deletes them in the reopened document and compares
// the pages with how they looked at first. It returns nothing, as ASSERT_EQ leaves a function by a
// plain return. That ends only this function, and the calling test goes on.
static void typeAndDelete(EditedPage& edited) {
  const int count = dkDocGetPageCount(edited.doc());
  istr text;
  for (int i = 0; i < 4; ++i) text += kSentence;
  text += u" So it ends.";
  std::vector<DrawnPage> before;
  // Drawn before typing, since the document itself is changed and nothing else keeps its first
  // look.
  for (int i = 0; i < count; ++i) before.emplace_back(edited.doc(), 2, i);
  Typed(edited, u"103 goes").Type(text);
  edited.SaveAndReopen(false);
  Typed(edited, u"So it ends.").Delete(text.size());
  // Has to hold before the pages are compared, because the loop below draws as many pages as there
  // were at first.
  ASSERT_EQ(dkDocGetPageCount(edited.doc()), count);
  for (int i = 0; i < count; ++i)
    EXPECT_LE(before[static_cast<std::size_t>(i)].Difference(DrawnPage(edited.doc(), 2, i)), 3) << i;
}

TEST(FlowBack, WhatWentOnComesBackAfterSavingToo) {
  // Full pages of one column and of two, and a last page.
  const std::string one = "BT /F 5 Tf " + column(10, 90, 0, 13) + "ET";
  const std::string two = "BT /F 5 Tf " + column(10, 90, 0, 13) + column(105, 90, 13, 13) + "ET";
  // The last page has room left in both cases: 126 to 138 and only five lines of a second column,
  // or just 113 to 119. So text goes on to a page that is already there.
  for (const PdfBuilder& pdf : {pages(two, "BT /F 5 Tf " + column(10, 90, 26, 13) + column(105, 90, 39, 5) + "ET"),
                                pages(one, "BT /F 5 Tf " + column(10, 90, 13, 7) + "ET")}) {
    PaperPage edited(pdf);
    typeAndDelete(edited);
  }
  // The same full page alone has none to go on to, so here a page has to be added and has to go
  // again after saving.
  EditedPage only(PdfBuilder::Page(two, kFonts));
  typeAndDelete(only);
}

// All lines have the same words in another order, so they end at one place; every fourth ends a paragraph.
static std::string filledColumn(int first, int count, std::vector<std::string> words) {
  // Twelve lines from 0 make 15 with the three short ones behind 103, 107 and 111. At 5.5 points
  // each they go from 92 down to 15.
  std::string content = "BT /F 5 Tf 10 92 Td 5.5 TL ";
  for (int i = first; i < first + count; ++i) {
    // Turns the words on by one or two, starting from the order of the line before: with kWide,
    // 100 begins with "some" and 101 with "words". The list is a copy, so the caller's stays as it
    // is. It needs at least two words, or the step would go past its end.
    std::rotate(words.begin(), words.begin() + 1 + i % 2, words.end());
    content += "(" + std::to_string(100 + i);
    for (const std::string& word : words) content += " " + word;
    content += i % 4 == 3 ? ") Tj T* (ends it.) Tj T* " : ") Tj T* ";
  }
  return content + "ET";
}
static const std::vector<std::string> kWide{"and", "some", "more", "words", "that", "fill", "all", "of", "it", "here"};
// Gives the right end of the line that reaches farthest. The page needs at least one line, since
// the largest of none can't be read.
static double findWidest(DKPage* page) {
  const std::shared_ptr<const VNKPage> read = vnkPageRead(page);
  return std::ranges::max_element(read->lines, {}, &VNKLine::right)->right;
}

TEST(FlowBack, LinesKeepTheirWidthOnAPageWithNothingButAGreeting) {
  const PaperPage edited(pages(filledColumn(0, 12, kWide),
                               "BT /F 5 Tf 10 92 Td (Yours sincerely,) Tj 0 -12 Td (Emma of the house) Tj ET"));
  Typed(edited, u"101 ").Type(istr(kSentence) + istr(kSentence));
  // Without a line that went on, the check below would measure the greeting alone, whose short
  // lines tell nothing about the width of the column.
  ASSERT_NE(placeOf(edited.page(1), u"111"), "");
  EXPECT_NEAR(findWidest(edited.page(1)), findWidest(edited.page(0)), 1);
}

// It goes down only when the text comes near.
TEST(FlowBack, WhatStandsFarBelowComesBackAfterSavingToo) {
  PaperPage edited(
      PdfBuilder::Page("BT /F 5 Tf 10 90 Td (Write your name here) Tj 0 -40 Td (And so on) Tj ET", kFonts));
  const DrawnPage before(edited.doc(), 2);
  // The same document is used for all three lengths, and the picture from before the first one is
  // the measure for each. What one round leaves behind would show in the next.
  for (int times = 1; times <= 3; ++times) {
    istr text;
    for (int i = 0; i < times; ++i) text += kSentence;
    text += u" So it ends.";
    Typed(edited, u"name here").Type(text);
    edited.SaveAndReopen(false);
    Typed(edited, u"So it ends.").Delete(text.size());
    EXPECT_EQ(before.Difference(DrawnPage(edited.doc(), 2)), 0) << times;
  }
}

TEST(FlowBack, TextBelowWhiteBecomesShorterAtItsEnd) {
  const PaperPage edited(PdfBuilder::Page("BT /F 5 Tf " + column(10, 94, 0, 2) +
                                              "/F 9 Tf 1 0 0 1 10 50 Tm (Title) Tj "
                                              "/F 5 Tf " +
                                              column(10, 40, 3, 5) + "ET 10 8 60 3 re f",
                                          kFonts));
  const std::string first = placeOf(edited.page(), u"103 goes"), title = placeOf(edited.page(), u"Title");
  // These words have 33 letters, so deleting 40 takes the whole line and reaches into the end of
  // 103. The beginning of 103 and the title above have to stay, so the room is closed from below.
  Typed(edited, u"104 goes on with words to its ene").Delete(40);
  EXPECT_EQ(placeOf(edited.page(), u"103 goes"), first);
  EXPECT_EQ(placeOf(edited.page(), u"Title"), title);
}

// As those at both sides of an address, above a table.
TEST(FlowBack, WhatComesUpStopsUnderPicturesBesideTheText) {
  EditedPage edited(
      PdfBuilder::Page("0.8 g 10 60 25 32 re f 165 60 25 32 re f 0 g BT /F 5 Tf 6 TL 60 85 Td "
                       "(One address line) Tj T* (A second line here) Tj T* (The last line of it) Tj ET "
                       "10 58 180 0.5 re f 10 48 180 0.5 re f 10 48 0.5 10 re f 190 48 0.5 10 re f "
                       "100 48 0.5 10 re f BT /F 5 Tf 12 51 Td (Below) Tj 98 0 Td (the pictures) Tj ET",
                       kFonts));
  enlarge(edited);
  const std::string below = placeOf(edited.page(), u"Below");
  // 19 is the line's 18 letters and one break. A line is 6 points high, but the pictures end at 60
  // and the table begins at 58.5, so the table can't follow the text up by a line.
  Typed(edited, u"A second line here").Delete(19);
  EXPECT_EQ(placeOf(edited.page(), u"Below"), below);
  edited.SaveAndReopen(false);
  // Puts the line back after saving. The table never came up, so it mustn't go down now.
  Typed(edited, u"One address line").Type(u"\nA second line here");
  EXPECT_EQ(placeOf(edited.page(), u"Below"), below);
}

// A longer address moves all below it alike, and nothing more does when the letter is changed afterwards.
TEST(FlowBack, ALetterMovesAsAWholeWithItsAddress) {
  const EditedPage edited(letterPage(
      "BT /F 12 Tf 14.4 TL 57 651 Td (Else Berger) Tj T* (12 Long Street) Tj T* (Old Town) Tj 0 -81 Td (Our sign) Tj "
      "380 0 Td (3 May 2026) Tj -380 -30 Td (Your house) Tj 0 -42 Td (Dear Madam,) Tj 0 -30 Td "
      "(the roof of your house was mended last week, and the men who did it have told us that it) Tj T* "
      "(will keep out the rain for many years. They have sent their bill to the office in the town,) Tj T* "
      "(which will pay it.) Tj ET"));
  // Reads the y out of a place by skipping "57 ", so it works only for words at an x of two
  // digits. The date stands at 57 + 380 = 437, which is why its place is cut after four characters
  // instead.
  const auto heightOf = [&edited](istrview word) { return std::stoi(placeOf(edited.page(), word).substr(3)); };
  // The date is 30 points above "Your house" and that is 42 above the greeting, so the two are 72
  // apart.
  const int between = std::stoi(placeOf(edited.page(), u"3 May").substr(4)) - heightOf(u"Dear");
  Typed(edited, u"Long Street").Type(u"\nSecond floor");
  // Taken after the address has grown, as the second edit is measured against this state and not
  // against the first one.
  const std::string date = placeOf(edited.page(), u"3 May"), greeting = placeOf(edited.page(), u"Dear");
  EXPECT_EQ(std::stoi(date.substr(4)) - heightOf(u"Dear"), between);
  Typed typed(edited, u"will pay it.");
  typed.Type(kSentence, 3);
  EXPECT_EQ(placeOf(edited.page(), u"3 May"), date);
  EXPECT_EQ(placeOf(edited.page(), u"Dear"), greeting);
}

// Frames of both pages have the same numbers, and lines that went on aren't taken for those beside the list.
TEST(FlowBack, AListPushesTheTextBelowItThoughLinesOfThatHaveGoneOn) {
  // Three columns of towns at 60, 220 and 380. Each Td counts from the start of the current line,
  // so going up 24 from the third row leads back to the first.
  std::string first =
      "BT /F 10 Tf 12 TL 60 780 Td (These are all the) Tj T* (towns that we know.) Tj 0 -28 Td (Aachen) Tj T* (Berlin) "
      "Tj T* (Bremen) Tj 160 24 Td (Dresden) Tj T* (Essen) Tj T* (Freiburg) Tj 160 24 Td (Hamburg) Tj T* (Kassel) Tj "
      "-320 -38 Td ";
  // 26 terms of two lines take 24 points each, so term10 is at 690 and term35 at 90, near the foot
  // of the page. A few lines more are enough to push the last ones on.
  for (int i = 10; i < 36; ++i)
    first += "(term" + std::to_string(i) + ") Tj 15 -12 Td (tells what it means" +
             (i % 4 == 0 ? " in many more words, for this one needs a line that is as wide as the page" : "") +
             ".) Tj -15 -12 Td ";
  PdfBuilder pdf = pages(first + "ET",
                         "BT /F 10 Tf 12 TL 60 780 Td (The second page goes on with words that fill the line up to its "
                         "end, as all of them) Tj T* (do here.) Tj ET");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 595 842]>>");
  std::string pushed;
  // The round without pushed lines has to come first, as it sets the place that the second round
  // is compared with.
  for (const bool wentOn : {false, true}) {
    const EditedPage edited(pdf);
    const std::string before = placeOf(edited.page(), u"term10");
    // These lines come in below term10, so its place is still the one taken before.
    if (wentOn) Typed(edited, u"term12").Type(u"\nnew\nnew\nnew\nnew");
    ASSERT_EQ(placeOf(edited.page(), u"term35").empty(), wentOn);
    // The last column has two towns and gets two more. That makes four rows where the other
    // columns have three, so the text below has to go down.
    Typed(edited, u"Kassel").Type(u"\nLeipzig\nMainz");
    if (!wentOn) pushed = placeOf(edited.page(), u"term10");
    EXPECT_NE(pushed, before);
    EXPECT_EQ(placeOf(edited.page(), u"term10"), pushed);
  }
}

// A longer caption has taken a little of the white above the others.
TEST(FlowBack, TextThatArrivesDoesNotPartAPictureFromItsCaption) {
  // Makes the lines from first up to but not including end. Each number that 4 divides ends a
  // paragraph and adds 2 to 6 points of white: 12 adds 2 + 12 % 5 = 4, and 16 adds 3.
  const auto text = [](int top, int first, int end, const std::string& words) {
    std::string content = "BT /F 10 Tf 12 TL 72 " + std::to_string(top) + " Td ";
    for (int i = first; i < end; ++i)
      content += "(" + std::to_string(i) + (i % 4 ? words + ") Tj T* " : " ends it here.) Tj T* 0 -") +
                 (i % 4 ? "" : std::to_string(2 + i % 5) + " Td ");
    return content + "ET ";
  };
  const auto figure = [](int number, int bottom) {
    return "0.5 g 240 " + std::to_string(bottom) + " 115 100 re f 0 g BT /F 9 Tf 221 " + std::to_string(bottom - 15) +
           " Td (Figure " + std::to_string(number) + ". Human Computer Interaction) Tj ET ";
  };
  PdfBuilder pdf =
      pages(text(760, 10, 65, " goes on with words that fill the line up to its end, as all of them do here, and so"),
            figure(1, 670) + figure(2, 500) +
                text(416, 66, 92, " Other people have written this page about their travels through many places"));
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 595 842]>>");
  EditedPage edited(pdf);
  const std::string caption = placeOf(edited.page(1), u"Figure 1");
  Typed(edited, u"Figure 2. Human Computer Interaction", 1)
      .Type(u" of all kinds, which was drawn by hand a long time ago, and is shown here once more for all", 3);
  EXPECT_EQ(placeOf(edited.page(1), u"Figure 1"), caption);
  edited.SaveAndReopen(false);
  // The height of the white between the upper picture and its caption, 670 - 655 = 15 as the page
  // is built. The upper picture is the path with the highest bottom edge, since y grows upwards.
  // The caption stands at 221, so its y begins after four characters.
  const auto whiteAboveCaption = [&edited] {
    const DKGroup* root = dkPageGetContent(edited.page(1))->root;
    double bottom = 0;  // of the upper picture
    for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
      if (each->kind == DKVisualKind::Path) bottom = std::max(bottom, each->bbox.bottom);
    return std::lround(bottom - std::stod(placeOf(edited.page(1), u"Figure 1").substr(4)));
  };
  const long white = whiteAboveCaption();
  Typed(edited, u"22 goes").Type(u"\nnew\nnew\nnew\nnew\nnew");
  // 64 is the last line of the first page. If it hadn't arrived here, the white would be the same
  // for no reason worth testing.
  ASSERT_NE(placeOf(edited.page(1), u"64 ends"), "");
  EXPECT_EQ(whiteAboveCaption(), white);
}

// What moves nothing while it is typed doesn't do so either when it is deleted in another session.
TEST(FlowBack, TextThatMovedNothingBeforeSavingMovesNothingLater) {
  const std::string form = "BT /F 5 Tf 10 90 Td (Write your name here) Tj 0 -50 Td (And so on) Tj ET";
  PdfBuilder fields = PdfBuilder::Page(form);
  // The page gets its fonts here along with a field from 20 to 35, close below the second line at
  // 40.
  fields.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + std::string(kFonts) +
                        ">>/Annots[<</Type/Annot/Subtype/Widget/FT/Tx/T(a)/Rect[10 20 90 35]>>]>>");
  const std::string drawing =
      "1 0 0 RG 10 10 60 80 re S 100 10 90 80 re S BT /F 3 Tf 43.8 30 Td (Sales, in Paris) Tj "
      "/F 20 Tf 58 0 Td (SUMMER) Tj ET";
  istr text;
  for (int i = 0; i < 3; ++i) text += kSentence;
  text += u" So it ends.";
  for (const auto& [pdf, words] : {std::pair(fields, u"name here"), {PdfBuilder::Page(drawing, kFonts), u"Paris"}}) {
    EditedPage edited(pdf);
    const DrawnPage before(edited.doc(), 4);
    Typed(edited, words).Type(text);
    edited.SaveAndReopen(false);
    Typed(edited, u"So it ends.").Delete(text.size());
    EXPECT_EQ(before.Difference(DrawnPage(edited.doc(), 4)), 0) << istrtoUTF8(words);
  }
}

// The first page has a note at its foot, below the columns 100 to 110 and 111 to 123. Four
// sentences push 110 into the second column, and reading the page again mustn't change where the
// first one ends.
TEST(FlowBack, TextStaysAboveTheNotesOfAPageThatIsReadAgain) {
  const std::string note =
      "BT /F 3 Tf 1 0 0 1 14 9 Tm (1) Tj /F 4 Tf 1 0 0 1 17 8 Tm (A note at the foot) Tj ET 10 14 30 0.3 re f ";
  const EditedPage edited(pages(note + "BT /F 5 Tf " + column(10, 90, 0, 11) + column(105, 90, 11, 13) + "ET",
                                "BT /F 5 Tf " + column(10, 90, 24, 13) + column(105, 90, 37, 5) + "ET"));
  const std::string foot = placeOf(edited.page(), u"A note");
  Typed typed(edited, u"103 goes");
  typed.Type(kSentence, 4);
  const std::string last = placeOf(edited.page(), u"110");
  ASSERT_EQ(last.substr(0, 4), "105 ");
  dkPageRelease(edited.doc(), 1);  // as when it is out of sight
  // One letter makes the text flow again on the page as newly read. If its columns now ended
  // elsewhere, 110 would move or the note would be pushed.
  Typed(edited, u"103 goes").Type(u"x");
  EXPECT_EQ(placeOf(edited.page(), u"110"), last);
  EXPECT_EQ(placeOf(edited.page(), u"A note"), foot);
}

// Its letters are smaller, which doesn't make a heading of the text above it.
TEST(FlowBack, TextComesBackFromAboveTheCaptionOfATable) {
  const EditedPage edited(PdfBuilder::Page("BT /F 5 Tf " + column(10, 90, 0, 13) + column(105, 90, 13, 4) +
                                               "/F 4 Tf 1 0 0 1 105 66 Tm (Table 1: What they said) Tj ET",
                                           kFonts));
  const std::string first = placeOf(edited.page(), u"112");
  constexpr std::size_t kFourLines = 115;  // letters
  Typed(edited, u"106 goes on with words to its eng").Delete(kFourLines);
  // With four lines gone, 113 to 116 come back from the second column, and 116 ends up where 112
  // ended the first one.
  EXPECT_EQ(placeOf(edited.page(), u"116"), first);
  EXPECT_EQ(placeOf(edited.page(), u"Table").substr(0, 4), "105 ");
}

// Most lines of its page belong to a list that is set in.
TEST(FlowBack, TextFromAboveAListStandsInItsNewColumn) {
  // The first page is full with 100 to 125. The second one begins with 126 to 128 at 10, above
  // nine lines of a list at 22.
  const EditedPage edited(
      pages("BT /F 5 Tf " + column(10, 90, 0, 13) + column(105, 90, 13, 13) + "ET",
            "BT /F 5 Tf " + column(10, 90, 26, 3) + column(22, 66, 30, 9) + column(105, 90, 40, 13) + "ET"));
  constexpr istrview kText =
      u" goes on with words to its end 104 goes on with words to its ene 105 ends itf.\n"
      u"106 goes on with words to its eng 107 goes on with words to its enh 108";
  // What is left of 103 and 108 joins in one line, which makes room for five lines on the first
  // page.
  Typed(edited, kText).Delete(kText.size());
  // 126 has to begin exactly where the second column does. Measured against the list, it would
  // seem to stand 12 points too far left.
  EXPECT_EQ(placeOf(edited.page(), u"126").substr(0, 4), "105 ") << placeOf(edited.page(), u"126");
}
