// Footnotes go where the line with their sign goes.
#include "corvan2/doc/replace/deletetext.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/markedtext.h"
#include "tests/corvan2/flowingpages.h"

namespace {

// A column with the sign of a footnote behind its last line.
std::string withSign(int left, int first, int lines, const std::string& number) {
  std::string text = column(left, 90, first, lines);
  // The sign goes in before the last T*, which ends the last line, so it stands right behind that
  // line's words. It is in size 3 and raised by 2. Size and rise are set back at once, or whatever
  // a caller appends would be small and raised as well.
  return text.insert(text.rfind("T*"), "/F 3 Tf 2 Ts (" + number + ") Tj 0 Ts /F 5 Tf ");
}

// Below a short line at the foot of a column.
std::string noteAt(int left, const std::string& number, const std::string& note) {
  const std::string x = std::to_string(left);
  // Paths can't be drawn inside a text object, so ET closes the one of the caller and BT opens
  // another, which stays open. A caller needs a BT before this and an ET after it. The line is 30
  // long at height 29, and the note has its baseline at 21. The last Tf goes back to size 5, so
  // that a column can follow.
  return "ET 0.5 w " + x + " 29 m " + std::to_string(left + 30) + " 29 l S BT /F 3 Tf 2 Ts 1 0 0 1 " + x + " 21 Tm (" +
         number + ") Tj 0 Ts /F 4 Tf (" + note + ") Tj /F 5 Tf ";
}

// How high the line above the notes stands.
double ruleOf(DKPage* page) {
  // The first visible path in the order of the tree is taken for the rule, so this fits only pages
  // that draw no other path before it. The height is the middle of its box, which makes stroked
  // lines and thin filled boxes comparable.
  const DKGroup* root = dkPageGetContent(page)->root;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
    if (each->kind == DKVisualKind::Path && !each->hidden) return rectCentre(each->bbox).y;
  // Zero means that the page has no visible path. No test that asks for a height draws its rule
  // that low, so the two can't be mixed up.
  return 0;
}

}  // namespace

TEST(Footnotes, FollowTheirTextToTheNextPageAndComeBack) {
  EditedPage edited(pages(
      "BT /F 5 Tf " + column(10, 90, 0, 12) + withSign(105, 12, 9, "1") + noteAt(105, "1", "Told by a friend.") + "ET",
      "BT /F 5 Tf " + column(10, 90, 21, 12) + column(105, 90, 33, 6) + "ET"));
  enlarge(edited);
  const DrawnPage first(edited.doc(), 2, 0), second(edited.doc(), 2, 1);
  // The short sentence at the end is there to be found again after saving. The caret is then set
  // behind it, and Delete takes letters before the caret, so the length of the whole text removes
  // all that was typed.
  const istr text = istr(kSentence) + istr(kSentence) + u" So it ends.";
  Typed(edited, u"103 goes").Type(text);
  EXPECT_EQ(placeOf(edited.page(0), u"Told by"), "");
  EXPECT_NE(placeOf(edited.page(1), u"Told by"), "");
  edited.SaveAndReopen(false);
  Typed(edited, u"So it ends.").Delete(text.size());
  EXPECT_LE(first.Difference(DrawnPage(edited.doc(), 2, 0)), 3);
  EXPECT_LE(second.Difference(DrawnPage(edited.doc(), 2, 1)), 3);
}

// The last paragraph above them is marked and taken out: the note below its place has not come nearer.
TEST(Footnotes, TextFromTheNextPageComesBackAboveThem) {
  const PaperPage edited(pages("BT /F 5 Tf " + column(10, 90, 0, 12) + withSign(105, 12, 6, "1") +
                                   column(105, 54, 18, 3) + noteAt(105, "1", "Told by a friend.") + "ET",
                               "BT /F 5 Tf " + column(10, 90, 21, 12) + column(105, 90, 33, 6) + "ET"));
  // 118 begins the paragraph that is taken out, and 121 is the first line of the next page. As
  // nothing else stands between them, 121 must end up exactly where 118 was.
  const std::string place = placeOf(edited.page(0), u"118"), note = placeOf(edited.page(0), u"Told by");
  const DKPageText text = vnkPageGetMarkedText(edited.page(0));
  // The 13 added are the letters of "120 ends itu.", so the range includes the full stop. The call
  // below takes a start and a length, not a start and an end.
  const std::size_t first = text.text.find(u"118"), end = text.text.find(u"120 ends itu.") + 13;
  ASSERT_EQ(vnkPageDeleteText(edited.page(0), text, {first, end - first}), 0);
  EXPECT_EQ(placeOf(edited.page(0), u"121"), place);
  EXPECT_EQ(placeOf(edited.page(0), u"Told by"), note);
}

// Only the number is raised: "there (1)", and "(1) Told by a friend."
TEST(Footnotes, FollowSignsInParentheses) {
  // It must search from the end. Once the note has its opening parenthesis, "(\() Tj" in it also
  // ends with "() Tj", and a search from the front would change that instead of the empty string
  // of the note's words.
  const auto replaceIn = [](std::string text, std::string_view old, std::string_view now) {
    return text.replace(text.rfind(old), old.size(), now);
  };
  // The last line now shows " (" in size 5, the raised 1 in size 3 and ")" in size 5 again. Inside
  // a PDF string a parenthesis has a backslash before it, which C++ needs written twice.
  const std::string sign =
      replaceIn(replaceIn(withSign(105, 12, 9, "1"), "/F 3", "( \\() Tj /F 3"), "/F 5 Tf ", "/F 5 Tf (\\)) Tj ");
  // The note is made with no words, so that its "() Tj" can be filled in the outer step. The inner
  // step moves Tm before the parenthesis, which thus begins the line at 105 in size 4, and only
  // then turns to the small raised number.
  const std::string note = replaceIn(replaceIn(noteAt(105, "1", ""), "/F 3 Tf 2 Ts 1 0 0 1 105 21 Tm",
                                               "/F 4 Tf 1 0 0 1 105 21 Tm (\\() Tj /F 3 Tf 2 Ts"),
                                     "() Tj", "(\\) Told by a friend.) Tj");
  const EditedPage edited(pages("BT /F 5 Tf " + column(10, 90, 0, 12) + sign + note + "ET",
                                "BT /F 5 Tf " + column(10, 90, 21, 12) + column(105, 90, 33, 6) + "ET"));
  enlarge(edited);
  Typed(edited, u"103 goes").Type(istr(kSentence) + istr(kSentence));
  EXPECT_EQ(placeOf(edited.page(0), u"Told by"), "");
  EXPECT_NE(placeOf(edited.page(1), u"Told by"), "");
}

// Word processors draw their line on pages without any, too.
TEST(Footnotes, TheirLineStaysAtTheFootWithoutThem) {
  const std::string rule = "ET 0.5 w 10 10 m 190 10 l S";
  const EditedPage edited(
      pages("BT /F 5 Tf " + column(10, 90, 0, 9) + rule, "BT /F 5 Tf " + column(10, 90, 21, 12) + "ET"));
  // The column ends at height 42 with 108, and four more sentences push that line to the next
  // page. The rule at 10 has no note below it, so it must neither go along nor leave its height:
  // the second page still has no path.
  Typed(edited, u"103 goes").Type(istr(kSentence) + istr(kSentence) + istr(kSentence) + istr(kSentence));
  EXPECT_NE(placeOf(edited.page(1), u"108"), "");
  EXPECT_NEAR(ruleOf(edited.page(0)), 10, 0.1);
  EXPECT_EQ(ruleOf(edited.page(1)), 0);
}

// It goes with no words that happen to end above it.
TEST(Footnotes, TheirLineStaysWhereItTouchesTheText) {
  // The last of the nine lines has its baseline at 90 - 8 * 6 = 42, so the rule at 38.8 is only
  // 3.2 below it, about as near as a line under words.
  const EditedPage edited(PdfBuilder::Page("BT /F 5 Tf " + column(10, 90, 0, 9) +
                                               "ET 0.5 w 10 38.8 m 40 38.8 l S "
                                               "BT /F 4 Tf 10 34 Td (1 Told by a friend.) Tj ET",
                                           kFonts));
  // If the rule is no longer found, at() throws and the test fails, rather than comparing a box
  // that isn't there.
  const auto findLine = [&] { return vnkPageFindRules(edited.page()).at(0); };
  const Rect before = findLine();
  // 107 is the middle line of its paragraph, so the added word changes what stands in the short
  // last line right above the rule.
  Typed(edited, u"107 goes").Type(u" far");
  EXPECT_TRUE(rectEqual(findLine(), before)) << findLine().left;
}

// It may stand as near to the last line of the text as a line under words, but that would end with one.
TEST(Footnotes, TheirLineIsNoneUnderWords) {
  // The eleventh line has its baseline at 90 - 10 * 6 = 30. The first rule is 2 below it and runs
  // to x = 43, the second is 1.4 below it and runs to 10 + 20.6 = 30.6. Only the second counts as
  // a line under words and is kept as a mark of the story.
  const struct {
    const char* rule;
    std::size_t marks;
  } kCases[] = {{"10 28 33 0.1 re f", 0}, {"10 28.6 20.6 0.1 re f", 1}};
  for (const auto& [rule, marks] : kCases) {
    const EditedPage edited(PdfBuilder::Page(
        "BT /F 5 Tf " + column(10, 90, 0, 11) + "/F 4 Tf 1 0 0 1 10 20 Tm (1 Told by a friend.) Tj ET " + rule,
        kFonts));
    // The paragraph that is deleted, 103 to 105, is not the one above the rule. The marks counted
    // afterwards are therefore those of the last line, after the story has changed elsewhere.
    DKTLSelection gone = placeBehind(edited.page(), u"103 goes");
    dkTLSelectParagraph(gone);
    ASSERT_EQ(vnkChangeStory(*gone.story, [&](DKTLStory&) { return dkTLSelectionDelete(gone); }), 0);
    EXPECT_EQ(gone.story->marks.size(), marks) << rule;
  }
}

// Where pages end as high as their text does, notes stand higher on some of them.
TEST(Footnotes, TakeTheirRuleAlongFromAPageThatEndsHigher) {
  EditedPage edited(pages("BT /F 5 Tf " + withSign(10, 0, 9, "1") + noteAt(10, "1", "Told by a friend.") + "ET",
                          "BT /F 5 Tf " + column(10, 90, 21, 14) + "ET"));
  enlarge(edited);
  // The place is written as "x y", so what follows the blank is the height, and stod skips the
  // blank itself. An empty place would make substr throw, which is why the note is asserted to be
  // on the second page before its white is measured there. On the first page it is about 29 - 21 =
  // 8.
  const auto findWhite = [&edited](int page) {
    const std::string note = placeOf(edited.page(page), u"Told by");
    return ruleOf(edited.page(page)) - std::stod(note.substr(note.find(' ')));
  };
  const double white = findWhite(0);
  // The second page has 14 lines and goes down to 90 - 13 * 6 = 12, below the height of 21 that
  // the note had on the first. The note can't simply keep its height there, and the rule has to
  // keep its distance from it.
  Typed(edited, u"103 goes").Type(istr(kSentence) + istr(kSentence) + istr(kSentence) + istr(kSentence));
  ASSERT_EQ(placeOf(edited.page(0), u"Told by"), "");
  ASSERT_NE(placeOf(edited.page(1), u"Told by"), "");
  EXPECT_NEAR(findWhite(1), white, 1);
}

// The sign is behind 117 in the right column, but its note is at the foot of the left one. The new
// sentence pushes lines from the left column into the right one, and the note must stay at the
// left.
TEST(Footnotes, StayWhereTheyStoodInAnotherColumnThanTheirSign) {
  const PaperPage edited(pages("BT /F 5 Tf " + column(10, 90, 0, 9) + noteAt(10, "1", "Told by a friend.") +
                                   withSign(105, 12, 6, "1") + column(105, 54, 18, 6) + "ET",
                               "BT /F 5 Tf " + column(10, 90, 24, 12) + column(105, 90, 36, 6) + "ET"));
  const std::string place = placeOf(edited.page(0), u"Told by");
  Typed(edited, u"103 goes").Type(kSentence);
  EXPECT_EQ(placeOf(edited.page(0), u"Told by"), place);
}

// The "(a)" at x = 32 is on the baseline of the fifth line of the second page, 90 - 4 * 6 = 66,
// while the text there begins at 40. The note must begin at 40 on its new page, not at 32.
TEST(Footnotes, StandAtTheEdgeOfTextThatHasNamesBesideIt) {
  const std::string name = "1 0 0 1 32 66 Tm (a) Tj ";
  EditedPage edited(pages("BT /F 5 Tf " + withSign(40, 0, 9, "1") + noteAt(40, "1", "Told by a friend.") + "ET",
                          "BT /F 5 Tf " + column(40, 90, 21, 6) + name + "ET"));
  enlarge(edited);
  const std::string place = placeOf(edited.page(0), u"Told by");
  Typed(edited, u"103 goes").Type(istr(kSentence) + istr(kSentence) + istr(kSentence) + istr(kSentence));
  const std::string after = placeOf(edited.page(1), u"Told by");
  // Only the part before the blank, the x, is compared, since the height may differ. If the note
  // had not come to the second page, its place would be empty and the test would fail, too.
  EXPECT_EQ(after.substr(0, after.find(' ')), place.substr(0, place.find(' ')));
}

// What is set right beside the text of the next page is no part of it.
TEST(Footnotes, LetNothingComeUpFromTheNextMargin) {
  std::string beside;
  // It starts one step too high, because each line lowers it by 6 before it is written: the first
  // stands at 90, the last at 42. They share the baselines of the column at 105, and their left
  // edges are ragged, as names in a margin are.
  int top = 96;
  for (const auto& [left, line] :
       std::initializer_list<std::pair<const char*, const char*>>{{"33.3", "names of all that stand here"},
                                                                  {"45.0", "and of those who left it"},
                                                                  {"36.9", "when they had gone away"},
                                                                  {"49.7", "to the other side of it"},
                                                                  {"35.0", "with more words at the end"},
                                                                  {"35.0", "and some that are here too"},
                                                                  {"33.0", "as people say when they go"},
                                                                  {"43.9", "by the river in the north"},
                                                                  {"49.1", "where it ends at last."}})
    beside += "1 0 0 1 " + std::string(left) + " " + std::to_string(top -= 6) + " Tm (" + line + ") Tj ";
  const PaperPage edited(pages("BT /F 5 Tf " + withSign(105, 0, 9, "1") + noteAt(105, "1", "Told by a friend.") + "ET",
                               "BT /F 5 Tf " + beside + column(105, 90, 21, 9) + "ET"));
  constexpr istrview kPara = u"103 goes on with words to its end 104 goes on with words to its ene 105 ends itf.";
  // Deleting the letters of 103 to 105 leaves their paragraph as one empty line with the caret, in
  // the place of 103. So 106 must move up to where 104 was, not to where 103 was.
  const std::string second = placeOf(edited.page(0), u"104");
  Typed(edited, kPara).Delete(kPara.size());
  EXPECT_EQ(placeOf(edited.page(0), u"names of"), "");
  EXPECT_EQ(placeOf(edited.page(0), u"106"), second) << "below the caret";
}

// A line whose note had no room below its column begins the next page, and leaves white there.
TEST(Footnotes, ComeBackWithTheirLine) {
  // The sign goes right behind the first line, 121: the search finds the end of its string, and 4
  // is the length of ") Tj". So the line that comes back first is the one that brings a note.
  std::string next = column(10, 90, 21, 9);
  next.insert(next.find(") Tj") + 4, " /F 3 Tf 2 Ts (1) Tj 0 Ts /F 5 Tf");
  const EditedPage edited(
      pages("BT /F 5 Tf " + column(10, 90, 0, 12) + column(105, 90, 12, 9) + "ET",
            "BT /F 5 Tf " + next + noteAt(10, "1", "Told by a friend.") + column(105, 90, 30, 12) + "ET"));
  enlarge(edited);
  constexpr istrview kPara =
      u"103 goes on with words to its end 104 goes on with words to its ene 105 ends itf.\n"
      u"106 goes on with words to its eng 107 goes on with words to its enh 108 ends iti.";
  // Two paragraphs, six lines, are taken out of the first page, whose right column had ended at
  // 42. That makes room for 121 and for its note below the column.
  Typed(edited, kPara).Delete(kPara.size());
  EXPECT_NE(placeOf(edited.page(), u"121"), "");
  EXPECT_NE(placeOf(edited.page(), u"Told by"), "");
}

// The six lines are 12 apart and end at 30, just 6 above the rule at 24. One more step would lead
// to 18, below the rule, so the lines have to go to the next page while the note keeps its place.
TEST(Footnotes, StayBelowLinesThatStandFarApart) {
  const auto lines = [](int first) {
    std::string text = "BT /F 5 Tf 12 TL 1 0 0 1 10 90 Tm ";
    for (int i = first; i < first + 6; ++i)
      text += "(" + std::to_string(i) + " goes on with words to the en" + static_cast<char>('a' + i % 26) + ") Tj T* ";
    return text + "ET ";
  };
  const std::string note = "0.3 w 10 24 m 50 24 l S BT /F 3 Tf 1 0 0 1 12 20 Tm (1 Read this) Tj ET";
  const EditedPage edited(pages(lines(100) + note, lines(106)));
  const std::string place = placeOf(edited.page(), u"Read this");
  Typed typed(edited, u"102 goes");
  typed.Type(kSentence);
  EXPECT_EQ(placeOf(edited.page(), u"Read this"), place);
}

// The two small lines at 19 and 14.5 have no rule above them, and the left column ends at 36. Its
// last lines must pass over them into the right column: 108 then begins at x = 105, and the notes
// stay.
TEST(Footnotes, LetTextPassThoughNoLineIsAboveThem) {
  const std::string notes =
      "/F 4 Tf 1 0 0 1 10 19 Tm (The author works at a) Tj 1 0 0 1 10 14.5 Tm (university by the sea) Tj ";
  const EditedPage edited(
      PdfBuilder::Page("BT /F 5 Tf " + column(10, 90, 0, 10) + column(105, 90, 10, 9) + notes + "ET", kFonts));
  const std::string foot = placeOf(edited.page(), u"university");
  Typed typed(edited, u"103 goes");
  typed.Type(kSentence, 2);
  EXPECT_EQ(placeOf(edited.page(), u"university"), foot);
  EXPECT_EQ(placeOf(edited.page(), u"108").substr(0, 4), "105 ");
}

// The number of the note is raised by its place, 21.5 against 20, and not by a text rise. Below it
// the number of the page stands at 8, which has to stay there when the text above grows.
TEST(Footnotes, KeepTheNumberOfTheirPageBelowThem) {
  const std::string foot =
      "1 0 0 1 10 30 Tm (It ends here.) Tj /F 2 Tf 1 0 0 1 12 21.5 Tm (1) Tj /F 4 Tf 0 -1.5 Td (The author says so) Tj "
      "/F 5 Tf 1 0 0 1 95 8 Tm (- 7 -) Tj ET 0.3 w 10 25.5 m 40 25.5 l S";
  const EditedPage edited(PdfBuilder::Page("BT /F 5 Tf " + column(10, 90, 0, 9) + foot, kFonts));
  const std::string number = placeOf(edited.page(), u"- 7");
  Typed typed(edited, u"103 goes");
  typed.Type(kSentence);
  EXPECT_EQ(placeOf(edited.page(), u"- 7"), number);
}

// The first note is made longer while the last one may not move, so the notes can only grow
// upwards and take lines from both columns. 110, the last of the left column, goes to the right
// one, and 121, the last of that, to the next page.
TEST(Footnotes, UnderSeveralColumnsGrowUpwards) {
  const std::string notes =
      "BT /F 3 Tf 1 0 0 1 14 15 Tm (1) Tj /F 4 Tf 1 0 0 1 17 14 Tm (This note at the foot of the page is so long "
      "that it reaches under its other column, too) Tj /F 3 Tf 1 0 0 1 14 10 Tm (2) Tj /F 4 Tf 1 0 0 1 17 9 Tm (The "
      "last note) Tj ET 10 18.5 30 0.3 re f ";
  const PaperPage edited(pages("BT /F 5 Tf " + column(10, 90, 0, 11) + column(105, 90, 11, 11) + "ET " + notes,
                               "BT /F 5 Tf " + column(10, 90, 22, 13) + column(105, 90, 35, 5) + "ET"));
  const std::string last = placeOf(edited.page(), u"The last");
  Typed typed(edited, u"This note");
  typed.Type(kSentence, 5);
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_EQ(placeOf(edited.page(), u"The last"), last);
  EXPECT_EQ(placeOf(edited.page(), u"110").substr(0, 4), "105 ");
  // The blank belongs to what is compared: without it, a line at x = 105 would pass for one at 10.
  EXPECT_EQ(placeOf(edited.page(1), u"121").substr(0, 3), "10 ");
}

TEST(Footnotes, NotesOfATableDontComeBetweenTwoPartsOfASentence) {
  constexpr const char* kTrees[] = {"alder", "birch", "cedar", "elder",  "fir",   "hazel",  "ivy",   "larch",
                                    "maple", "oak",   "pine",  "quince", "rowan", "spruce", "tulip", "willow"};
  const auto lines = [&kTrees](std::size_t first, std::size_t count) {
    std::string text = "BT /F 5 Tf 1 0 0 1 10 90 Tm 6 TL ";
    // 7 * i + 3 is never the same as i modulo 16, since their difference is odd, so no line names
    // one tree twice. The first line, for instance, has the alder beside the elder.
    for (std::size_t i = first; i < first + count; ++i)
      text += std::string("(and the ") + kTrees[i % 16] + " grows beside the " + kTrees[(i * 7 + 3) % 16] +
              " in all of the old woods here) Tj T* ";
    return text;
  };
  PaperPage edited(pages(lines(0, 10) +
                             "/F 4 Tf 5 TL 1 0 0 1 10 24 Tm (NOTE: These trees were counted by hand in the year of the "
                             "great storm, so) Tj T* (some may be missing.) Tj T* (SOURCE: Our own books.) Tj ET",
                         lines(10, 12) + "ET"));
  // The sentence of the table runs on from one page to the next. The longer note must not push the
  // source over, where it would stand between two lines of that sentence.
  Typed(edited, u"storm").Type(u" which nobody here will ever forget, for it came at night and took the roofs");
  EXPECT_NE(placeOf(edited.page(0), u"SOURCE"), "");
  EXPECT_EQ(placeOf(edited.page(1), u"SOURCE"), "");
}

// Typesetters stretch their columns, so that the last line always stands as far above the notes.
TEST(Footnotes, KeepTheirWhiteWhenTheyGrowBelowAStretchedColumn) {
  const double gaps[] = {10.2, 9.1, 10.9, 9.6, 10.5, 9.3};
  std::string first = "BT /F 5 Tf ";
  double y = 190;
  int number = 100;
  for (const double gap : gaps) {
    // The step down is taken after line has been counted up, so it is 6 behind the first two lines
    // of a paragraph and the paragraph's own gap behind the third. Only the sixth paragraph
    // doesn't end, since it goes on at the top of the second column.
    for (int line = 0; line < 3; ++line, ++number, y -= line < 3 ? 6 : gap)
      first += "1 0 0 1 10 " + std::to_string(y) + " Tm (" + std::to_string(number) +
               (line == 2 && gap != gaps[5]
                    ? " ends it.) Tj "
                    : " goes on with words to its en" + std::string(1, static_cast<char>('a' + number % 26)) + ") Tj ");
  }
  // The loop also takes the last gap off, though no paragraph follows, so it is added again. That
  // gives 190 - 6 * 12 - 50.3 = 67.7 for the last baseline, with the rule 9 and the note 15 below
  // it.
  const double last = y + gaps[5];
  const std::string second = "BT /F 5 Tf 1 0 0 1 105 190 Tm (and ends there.) Tj ET ";
  const std::string rule = "10 " + std::to_string(last - 9) + " 30 0.3 re f ";
  const std::string note =
      "BT /F 3 Tf 2 Ts 1 0 0 1 10 " + std::to_string(last - 15) + " Tm (1) Tj 0 Ts /F 4 Tf (A note to be read) Tj ET ";
  PdfBuilder pdf = PdfBuilder::Page(first + "ET " + second + rule + note, kFonts);
  // The text begins at 190, so the page is made 200 high.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 200]>>");
  const PaperPage edited(pdf);
  const auto whiteOf = [&edited] {
    double lowest = 200;
    const DKPageText text = vnkPageGetText(edited.page());
    // Letters left of 90 belong to the first column, as the second begins at 105, and those above
    // the rule are not the note's. The lowest bottom among them is the edge from which the white
    // is measured.
    for (std::size_t i = 0; i < text.text.size(); ++i)
      if (text.owners[i] && text.boxes[i].left < 90 && text.boxes[i].bottom > ruleOf(edited.page()))
        lowest = std::min(lowest, text.boxes[i].bottom);
    return lowest - ruleOf(edited.page());
  };
  const double white = whiteOf();
  Typed typed(edited, u"read");
  typed.Type(u" by all who want to know more about it");
  // The middle of the rule was at last - 8.85, so it must have risen by more than 1.85.
  EXPECT_GT(ruleOf(edited.page()), last - 7) << "the note has another line";
  EXPECT_NEAR(whiteOf(), white, 0.2);
}
