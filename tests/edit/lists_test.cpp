// Lists: found, made, counted and ended.
#include "corvan2/flow/frames/beginedit.h"
#include "dkd/document/dkchanges.h"
#include "dkd/edit/dkclauses.h"
#include "dkd/edit/dklabels.h"
#include "dkd/edit/dkparaformat.h"
#include "dkd/edit/dkselcopy.h"
#include "dkd/layout/dklists.h"
#include "tests/layout/flowingpage.h"

namespace {

// Checks what becomes of labels when the text around them is edited. A label is part of the text,
// a sign or number at the start of its paragraph with a tab or blank behind it, so many tests
// compare the whole text of a story. They build a small page, turn paragraphs into items or type
// numbers in front of them, then insert, delete or paste, and expect the labels behind to be right
// at once. Labels move the letters behind them, so places are looked up by words again after a
// change, while the selection handed to an edit comes back as the caret.
const std::vector<std::string> kPlain = {"Bread\n", "Milk\n", "Some honey\n"};

// A range that touches a paragraph changes it as a whole, so the ends may lie inside the first and
// last one, and the same word twice means one paragraph. After an error nothing is shown.
int setList(FlowingPage& page, istrview from, istrview to, DKTLList list) {
  DKTLSelection range{&page.story, page.Behind(from).last, page.Behind(to).last};
  if (const int error = dkTLSelectSetParaFormat(range, {.list = list})) return error;
  return dkTLShow(page.story);
}

// The ends of paragraphs come out as line breaks, but the range stops before the last one, so the
// expected texts don't end with a break.
std::string textOf(const FlowingPage& page) {
  return istrtoUTF8(dkTLGetStr(page.story, 0, dkTLStoryEnd(page.story)));
}

}  // namespace

TEST(Lists, LabelsGoOnAsTheyBegan) {
  // What stands before decides where a label can be read in two ways: i. alone is a Roman one and
  // leads to ii., but behind h. it is a letter and leads to j. Likewise v. behind iv. leads to
  // vi., not to w.
  const struct {
    istrview before, label, next;
  } cases[] = {{u"", u"1.", u"2."},         {u"", u"9)", u"10)"},      {u"", u"999.", u"1000."},
               {u"", u"1000.", u"1001."},   {u"", u"(b)", u"(c)"},     {u"", u"i.", u"ii."},
               {u"h.", u"i.", u"j."},       {u"iv.", u"v.", u"vi."},   {u"", u"III.", u"IV."},
               {u"", u"\u2022", u"\u2022"}, {u"(iv)", u"(v)", u"(vi)"}};
  for (const auto& each : cases)
    EXPECT_EQ(dkTLLabelGetNext(each.label, each.before), each.next) << istrtoUTF8(each.label);
  for (const istrview text : {u"3", u"Dr.", u"(", u"and", u".", u"()"})
    EXPECT_EQ(dkTLLabelGetKind(text), DKTLList::None) << istrtoUTF8(text);
}

TEST(Lists, ParagraphsBecomeItemsAndParagraphsAgain) {
  FlowingPage page(kPlain);
  const std::string tree = page.Tree();
  ASSERT_EQ(setList(page, u"Bread", u"Some", DKTLList::Numbers), 0);
  EXPECT_EQ(textOf(page), "1.\tBread\n2.\tMilk\n3.\tSome honey");
  // The list goes on behind a paragraph that leaves it: Some honey becomes 2. and doesn't begin
  // again at 1.
  ASSERT_EQ(setList(page, u"Milk", u"Milk", DKTLList::None), 0);
  EXPECT_EQ(textOf(page), "1.\tBread\nMilk\n2.\tSome honey");
  ASSERT_EQ(setList(page, u"Bread", u"Some", DKTLList::Bullets), 0);
  EXPECT_EQ(textOf(page), "\u2022\tBread\n\u2022\tMilk\n\u2022\tSome honey");
  ASSERT_EQ(setList(page, u"Bread", u"Some", DKTLList::None), 0);
  EXPECT_EQ(page.Tree(), tree);
}

TEST(Lists, ItemsThatAreCountedFromNowOnStayWhereTheyAre) {
  FlowingPage page(kPlain);
  ASSERT_EQ(setList(page, u"Bread", u"Some", DKTLList::Bullets), 0);
  DKTLSelection all{&page.story, 0, dkTLStoryEnd(page.story)};
  // The value of first is given relative to start but kept as a place of its own: 60 - 20 = 40, as
  // the loop below finds.
  ASSERT_EQ(dkTLSelectSetParaFormat(all, {.start = 60, .first = -20}), 0);
  ASSERT_EQ(setList(page, u"Milk", u"Milk", DKTLList::Numbers), 0);
  // A number between bullets has none to count on from, so it is 1., while indent and level stay
  // those of the bullet that it replaces.
  EXPECT_EQ(textOf(page), "\u2022\tBread\n1.\tMilk\n\u2022\tSome honey");
  for (const DKTLPara& para : page.story.paras) {
    EXPECT_DOUBLE_EQ(para.props.start, 60);
    EXPECT_DOUBLE_EQ(para.props.first, 40);
    EXPECT_EQ(para.props.level, 1);
  }
}

TEST(Lists, ReturnMakesTheNextItemAndEndsTheList) {
  FlowingPage page(kPlain);
  ASSERT_EQ(setList(page, u"Bread", u"Some", DKTLList::Numbers), 0);
  // Return opens an empty item that has its number at once, and the items behind it go from 2. and
  // 3. to 3. and 4.
  page.Type(u"Bread", u"\n");
  EXPECT_EQ(textOf(page), "1.\tBread\n2.\t\n3.\tMilk\n4.\tSome honey");
  DKTLSelection at = page.Behind(u"2.\t");
  // In an item with nothing but its label, Return takes the label away instead of adding another
  // item, and the numbers behind close up again.
  ASSERT_EQ(dkTLInsertText(at, u"\n"), 0);
  EXPECT_EQ(textOf(page), "1.\tBread\n\n2.\tMilk\n3.\tSome honey");
  ASSERT_EQ(dkTLDeleteChar(at, true), 0);
  EXPECT_EQ(textOf(page), "1.\tBread\n2.\tMilk\n3.\tSome honey");
  ASSERT_EQ(dkTLShow(page.story), 0);
  page.SaveAndReopen(false);
}

// A contract goes on on a new page with its eighth section.
TEST(Lists, TheNextItemGetsTheNumberOfTheFirstThatGoes) {
  FlowingPage page({"His pass\n", "Bread\n", "Milk\n", "Some honey\n"});
  ASSERT_EQ(setList(page, u"Bread", u"Some", DKTLList::Numbers), 0);
  DKTLSelection at = page.Behind(u"1.\tBread");
  // Sets the label of this one paragraph. The update that follows counts on from it and makes 9.
  // and 10. of the items behind.
  ASSERT_EQ(dkTLSetLabel(at, 1, u"8."), 0);
  std::uint32_t end = 2;
  ASSERT_EQ(dkTLUpdateLabels(at, end, end), 0);
  ASSERT_EQ(textOf(page), "His pass\n8.\tBread\n9.\tMilk\n10.\tSome honey");
  // From the end of pass to the end of Bread, so the end of a paragraph and the label 8. lie
  // within. Milk inherits the 8, although no item is left before it to count from.
  at = {&page.story, page.Behind(u"pass").last, page.Behind(u"Bread").last};
  ASSERT_EQ(dkTLSelectionDelete(at), 0);
  EXPECT_EQ(textOf(page), "His pass\n8.\tMilk\n9.\tSome honey");
}

// Office programs leave a blank behind the last word.
TEST(Lists, ReturnEndsAListInAnItemWithNothingButABlank) {
  FlowingPage page({"Bread\n", "Milk \n", "Some honey\n"});
  DKTLSelection all{&page.story, 0, dkTLStoryEnd(page.story)};
  ASSERT_EQ(dkTLSelectSetParaFormat(all, {.list = DKTLList::Bullets}), 0);
  // Typed between the last letter and the blank, so the blank moves into the new item, which then
  // isn't quite empty.
  page.Type(u"Milk", u"\n");
  DKTLSelection at = page.Behind(u"Milk\n\u2022\t");
  ASSERT_EQ(dkTLInsertText(at, u"\n"), 0);
  EXPECT_EQ(textOf(page), "\u2022\tBread\n\u2022\tMilk\n \n\u2022\tSome honey");
}

// As those of the second level below numbered headings do.
TEST(Lists, ReturnEndsAListThatCannotGoFartherOut) {
  FlowingPage page(kPlain);
  DKTLSelection all{&page.story, 0, page.Behind(u"Some").last};
  ASSERT_EQ(dkTLSelectSetParaFormat(all, {.list = DKTLList::Bullets, .level = 2}), 0);
  all = {&page.story, 0, dkTLStoryEnd(page.story)};
  // Puts the bullets at 12 - 12 = 0, the edge of the frame. The items are on level 2, but there is
  // no room for a step out to level 1, so Return has to end the list.
  ASSERT_EQ(dkTLSelectSetParaFormat(all, {.start = 12, .first = -12}), 0);
  ASSERT_EQ(dkTLShow(page.story), 0);
  page.Type(u"Milk", u"\n");
  DKTLSelection at = page.Behind(u"Milk\n\u2022\t");
  ASSERT_EQ(dkTLInsertText(at, u"\n"), 0);
  EXPECT_EQ(textOf(page), "\u2022\tBread\n\u2022\tMilk\n\n\u2022\tSome honey");
}

// As in minutes: the text below each heading begins below its number, and has lists of its own.
TEST(Lists, HeadingsCountOnPastTheListsBelowThem) {
  FlowingPage page({"Fair\n", "We want:\n", "a band\n", "a cake\n", "Roof\n", "Tasks\n", "Ann\n", "Bob\n", "Next\n"});
  // Headings and items get the same level and differ in start alone, 12 against 40. Setting a list
  // inserts labels, so the range is looked up again before the indents are set.
  const auto make = [&page](istrview from, istrview to, DKTLList list, double start) {
    DKTLSelection range{&page.story, page.Behind(from).last, page.Behind(to).last};
    ASSERT_EQ(dkTLSelectSetParaFormat(range, {.list = list, .level = 1}), 0);
    range = {&page.story, page.Behind(from).last, page.Behind(to).last};
    ASSERT_EQ(dkTLSelectSetParaFormat(range, {.start = start, .first = -12}), 0);
  };
  make(u"a band", u"a cake", DKTLList::Bullets, 40);
  make(u"Ann", u"Bob", DKTLList::Numbers, 40);
  for (const auto& [heading, number] :
       {std::pair(u"Fair", u"1."), {u"Roof", u"2."}, {u"Tasks", u"3."}, {u"Next", u"4."}}) {
    make(heading, heading, DKTLList::Numbers, 12);
    DKTLSelection at = page.Behind(heading);
    ASSERT_EQ(dkTLSetLabel(at, dkTLParaOf(page.story, at.last), number), 0);
  }
  DKTLSelection roof = page.Behind(u"Roof");
  dkTLSelectParagraph(roof);
  ASSERT_EQ(dkTLDeleteWithClauses(roof), 0);
  // Tasks counts on from Fair across the bullets, so 3. becomes 2., and Next goes from 4. to 3.
  // across the names. Those keep 1. and 2., as they are a list of their own.
  EXPECT_EQ(textOf(page), "1.\tFair\nWe want:\n\u2022\ta band\n\u2022\ta cake\n2.\tTasks\n1.\tAnn\n2.\tBob\n3.\tNext");
  page.Type(u"Ann", u"\nCid");
  // Cid pushes Bob on to 3., while the 3. of Next belongs to the headings and stays.
  EXPECT_TRUE(textOf(page).ends_with("2.\tTasks\n1.\tAnn\n2.\tCid\n3.\tBob\n3.\tNext")) << textOf(page);
}

TEST(Lists, ReturnBehindAClauseBeginsTheNextOne) {
  FlowingPage page({"Parties\n", "The first one.\n", "The second one.\n"});
  // The numbers are typed as text and not set as a list. The start of each paragraph is asked for
  // in its turn, because the number before has moved it.
  for (const auto& [para, number] : {std::pair(0U, u"1.1\t"), {1U, u"1.2\t"}, {2U, u"1.3\t"}}) {
    const std::uint32_t start = dkTLParaStart(page.story, para);
    DKTLSelection at{&page.story, start, start};
    ASSERT_EQ(dkTLInsertText(at, number), 0);
  }
  EXPECT_FALSE(dkTLIsAtClauseEnd(page.Behind(u"Parties"))) << "a heading";
  EXPECT_FALSE(dkTLIsAtClauseEnd(page.Behind(u"first")));
  DKTLSelection at = page.Behind(u"first one.");
  ASSERT_TRUE(dkTLIsAtClauseEnd(at));
  // Adds 1.3 and moves the old 1.3 on to 1.4. The second call below meets a clause that has just
  // its number and takes that back, which leaves an empty paragraph and 1.3 for the last clause.
  ASSERT_EQ(dkTLEndClause(at), 0);
  EXPECT_EQ(textOf(page), "1.1\tParties\n1.2\tThe first one.\n1.3\t\n1.4\tThe second one.");
  ASSERT_TRUE(dkTLIsAtClauseEnd(at)) << "it has only its number";
  ASSERT_EQ(dkTLEndClause(at), 0);
  EXPECT_EQ(textOf(page), "1.1\tParties\n1.2\tThe first one.\n\n1.3\tThe second one.");
  DKTLSelection first = page.Behind(u"The first one.");
  // The clause has 14 letters, so the range holds its text without the number. After the backspace
  // its paragraph is still there but empty, and the clause behind counts on from 1.1 as 1.2.
  first.first -= 14;
  ASSERT_EQ(dkTLDeleteWithClauses(first), 0);
  ASSERT_EQ(dkTLDeleteChar(first, true), 0);
  EXPECT_EQ(textOf(page), "1.1\tParties\n\n\n1.2\tThe second one.");
}

TEST(Lists, ClausesThatArePastedBehindANumberGetThat) {
  // The copies begin with numbers of their own and go behind a new 2.2, which wins over 1.1; a
  // second clause becomes 2.3 and Four. moves on behind it. In the last case 2.50 is an amount, so
  // it is pasted as text, and at the end of the page it keeps its value.
  const struct {
    istrview from, to;
    const char* expected;
  } cases[] = {{u"One.", u"One.", "2.1 Three.\n2.2 One.\n2.3 Four.\n2.50 pounds are due."},
               {u"One.", u"Two.", "2.1 Three.\n2.2 One.\n2.3 Two.\n2.4 Four.\n2.50 pounds are due."},
               {u"due.", u"due.", "2.1 Three.\n2.2 2.50 pounds are due.\n2.3 Four.\n2.50 pounds are due."}};
  for (const auto& each : cases) {
    FlowingPage page({"1.1 One.\n", "1.2 Two.\n", "2.1 Three.\n", "2.2 Four.\n", "2.50 pounds are due.\n"});
    const std::uint32_t first = dkTLParaStart(page.story, dkTLParaOf(page.story, page.Behind(each.from).last));
    const DKTLCopy copy = dkTLCopy({&page.story, first, page.Behind(each.to).last});
    DKTLSelection at = page.Behind(u"Three.");
    ASSERT_EQ(dkTLEndClause(at), 0);
    ASSERT_EQ(dkTLPaste(at, copy), 0);
    EXPECT_TRUE(textOf(page).ends_with(each.expected)) << textOf(page);
  }
}

TEST(Lists, ClausesBeforeABlankAreKnownByTheirNeighbours) {
  // The first number has the form of a clause, but no neighbour counts with it, so it is no
  // clause. The other three confirm each other.
  FlowingPage page({"24.12. We are closed.\n", "1.1. One.\n", "1.2. Two.\n", "1.3. Three.\n"});
  EXPECT_FALSE(dkTLIsAtClauseEnd(page.Behind(u"closed.")));
  DKTLSelection at = page.Behind(u"One.");
  ASSERT_TRUE(dkTLIsAtClauseEnd(at));
  ASSERT_EQ(dkTLEndClause(at), 0);
  EXPECT_EQ(textOf(page), "24.12. We are closed.\n1.1. One.\n1.2. \n1.3. Two.\n1.4. Three.");
  // Paragraph 4 is Three. by now. As its lines hang 20 behind the number, the next clause gets a
  // tab, where the one made above got a blank like its neighbours.
  page.story.paras[4].props.start = page.story.paras[4].props.first + 20;
  at = page.Behind(u"Three.");
  ASSERT_EQ(dkTLEndClause(at), 0);
  EXPECT_TRUE(textOf(page).ends_with("Three.\n1.5.\t")) << "where its lines hang";
}

TEST(Lists, SentencesGoWithOneBlank) {
  // Without Two. there would be two blanks, and without One. a blank at the start, so one goes in
  // both cases. One without its full stop isn't a sentence, and the blanks stay as they are.
  for (const auto& [gone, left] :
       {std::pair(u"One.", "Two. Three."), {u"Two.", "One. Three."}, {u"One", ". Two. Three."}}) {
    FlowingPage page({"One. Two. Three.\n"});
    DKTLSelection at = page.Behind(gone);
    at.first -= static_cast<std::uint32_t>(istrview(gone).size());
    ASSERT_EQ(dkTLDeleteWithClauses(at), 0);
    EXPECT_EQ(textOf(page), left);
  }
}

// Its text can be marked, but not the sign behind it.
TEST(Lists, TheLastItemGoesWithItsLabel) {
  FlowingPage page({"We need:\n", "Bread.\n", "Milk.\n", "Salt.\n"});
  ASSERT_EQ(setList(page, u"Bread", u"Salt", DKTLList::Numbers), 0);
  DKTLSelection salt = page.Behind(u"Salt");
  dkTLSelectParagraph(salt);
  // The range ends with the text, yet the label goes, too, and the paragraph with it: no empty
  // line is left behind Milk.
  ASSERT_EQ(dkTLDeleteWithClauses(salt), 0);
  EXPECT_EQ(textOf(page), "We need:\n1.\tBread.\n2.\tMilk.");
  // Begins inside a word, so the item keeps its label and its first two letters.
  DKTLSelection some{&page.story, page.Behind(u"Mi").last, dkTLStoryEnd(page.story)};
  ASSERT_EQ(dkTLDeleteWithClauses(some), 0);
  EXPECT_EQ(textOf(page), "We need:\n1.\tBread.\n2.\tMi");
}

TEST(Lists, ClausesBehindOneThatGoesCountOn) {
  FlowingPage page({"One.\n", "Two.\n", "Part of two.\n", "Three.\n", "Four.\n", "Part of four.\n", "Other.\n"});
  std::uint32_t para = 0;
  for (const istrview number : {u"3.1\t", u"3.2\t", u"3.2.1\t", u"3.3\t", u"3.4\t", u"3.4.1\t", u"4.1\t"}) {
    const std::uint32_t start = dkTLParaStart(page.story, para++);
    DKTLSelection at{&page.story, start, start};
    ASSERT_EQ(dkTLInsertText(at, number), 0);
  }
  // Marks the number alone, without the tab. When it has been deleted and typed again, the clauses
  // around it must have the numbers that they had before.
  DKTLSelection number{&page.story, page.Behind(u"Three.\n").last, page.Behind(u"3.4").last};
  ASSERT_EQ(dkTLDeleteWithClauses(number), 0);
  ASSERT_EQ(dkTLInsertText(number, u"3.4"), 0);
  EXPECT_EQ(textOf(page),
            "3.1\tOne.\n3.2\tTwo.\n3.2.1\tPart of two.\n3.3\tThree.\n3.4\tFour.\n3.4.1\tPart of four.\n4.1\tOther.");
  DKTLSelection two{&page.story, page.Behind(u"One.").last, page.Behind(u"Part of two.").last};
  ASSERT_EQ(dkTLDeleteWithClauses(two), 0);
  // Three. goes from 3.3 to 3.2 and Four. from 3.4 to 3.3. The part below takes its beginning from
  // Four., so 3.4.1 becomes 3.3.1, while 4.1 is in another section and stays.
  EXPECT_EQ(textOf(page), "3.1\tOne.\n3.2\tThree.\n3.3\tFour.\n3.3.1\tPart of four.\n4.1\tOther.");
  DKTLSelection one = page.Behind(u"One");
  dkTLSelectParagraph(one);
  ASSERT_EQ(dkTLDeleteWithClauses(one), 0);
  EXPECT_EQ(textOf(page), "3.1\tThree.\n3.2\tFour.\n3.2.1\tPart of four.\n4.1\tOther.");
  const std::uint32_t end = page.Behind(u"Three.").last;
  // The six letters of the clause and the end of its paragraph.
  DKTLSelection three{&page.story, end - 6, end + 1};
  ASSERT_EQ(dkTLDeleteWithClauses(three), 0);
  EXPECT_EQ(textOf(page), "3.1\tFour.\n3.1.1\tPart of four.\n4.1\tOther.") << "its number wasn't marked";
}

TEST(Lists, SectionsBehindOneThatGoesCountOn) {
  // The sign and the word Article count sections, so 3 and 4 become 2 and 3 when 2 goes. A room
  // has its number for good, so Room 3 stays although Room 2 is no longer there. The plain
  // paragraph behind the first one mustn't stop the count.
  const struct {
    istr name;
    const char* left;
  } kCases[] = {{u"\u00a7", "\u00a7 1\tRent\nIt is due.\n\u00a7 2\tKeys\n\u00a7 3\tEnd"},
                {u"Article", "Article 1\tRent\nIt is due.\nArticle 2\tKeys\nArticle 3\tEnd"},
                {u"Room", "Room 1\tRent\nIt is due.\nRoom 3\tKeys\nRoom 4\tEnd"}};
  for (const auto& [name, left] : kCases) {
    FlowingPage page({"Rent\n", "It is due.\n", "Deposit\n", "Keys\n", "End\n"});
    for (const auto& [para, number] : {std::pair(0U, u" 1\t"), {2U, u" 2\t"}, {3U, u" 3\t"}, {4U, u" 4\t"}}) {
      const std::uint32_t start = dkTLParaStart(page.story, para);
      DKTLSelection at{&page.story, start, start};
      ASSERT_EQ(dkTLInsertText(at, name + number), 0);
    }
    DKTLSelection gone = page.Behind(u"Deposit");
    dkTLSelectParagraph(gone);
    ASSERT_EQ(dkTLDeleteWithClauses(gone), 0);
    EXPECT_EQ(textOf(page), left);
  }
}

TEST(Lists, ClausesFollowTheNumberOfTheirHeading) {
  FlowingPage page({"Parties\n", "The first one.\n", "Payment\n", "In June.\n", "In cash.\n", "Courts\n", "None.\n"});
  for (const istrview heading : {u"Parties", u"Payment", u"Courts"})
    ASSERT_EQ(setList(page, heading, heading, DKTLList::Numbers), 0);
  for (const auto& [para, number] : {std::pair(1U, u"1.1\t"), {3U, u"2.1\t"}, {4U, u"2.1.1\t"}, {6U, u"3.1\t"}}) {
    const std::uint32_t start = dkTLParaStart(page.story, para);
    DKTLSelection at{&page.story, start, start};
    ASSERT_EQ(dkTLInsertText(at, number), 0);
  }
  DKTLSelection parties{&page.story, 0, page.Behind(u"first one.\n").last};
  ASSERT_EQ(dkTLDeleteWithClauses(parties), 0);
  // Payment goes from 2. to 1., and its clauses follow at both depths: 2.1 becomes 1.1 and 2.1.1
  // becomes 1.1.1. In the same way Courts becomes 2. and 3.1 becomes 2.1.
  EXPECT_EQ(textOf(page), "1.\tPayment\n1.1\tIn June.\n1.1.1\tIn cash.\n2.\tCourts\n2.1\tNone.");
}

TEST(Lists, HeadingsBelowAListKeepTheirNumbers) {
  FlowingPage page({"Draw a box.\n", "Fill it.\n", "Align\n", "Delete\n"});
  ASSERT_EQ(setList(page, u"Draw", u"Fill", DKTLList::Numbers), 0);
  for (const auto& [para, number] : {std::pair(2U, u"2.2\t"), {3U, u"2.3\t"}}) {  // of the section that the list is in
    const std::uint32_t start = dkTLParaStart(page.story, para);
    DKTLSelection at{&page.story, start, start};
    ASSERT_EQ(dkTLInsertText(at, number), 0);
  }
  // Moves Fill it. from 2. to 3. By its number 2.2 could be a clause below that item and would
  // then turn into 3.2, but it has to stay.
  page.Type(u"box.", u"\nTurn it.");
  EXPECT_EQ(textOf(page), "1.\tDraw a box.\n2.\tTurn it.\n3.\tFill it.\n2.2\tAlign\n2.3\tDelete");
}

TEST(Lists, ClausesBelowAHeadingThatGoesBelongToTheOneAbove) {
  // Builds a page for each call and returns its text. ASSERT can't be used where a value is
  // returned, so the checks inside are EXPECT.
  const auto without = [](istrview heading) {
    FlowingPage page({"Parties\n", "The first one.\n", "Payment\n", "In June.\n", "In cash.\n", "Courts\n", "None.\n"});
    for (const istrview each : {u"Parties", u"Payment", u"Courts"})
      EXPECT_EQ(setList(page, each, each, DKTLList::Numbers), 0);
    for (const auto& [para, number] : {std::pair(1U, u"1.1\t"), {3U, u"2.1\t"}, {4U, u"2.1.1\t"}, {6U, u"3.1\t"}}) {
      const std::uint32_t start = dkTLParaStart(page.story, para);
      DKTLSelection at{&page.story, start, start};
      EXPECT_EQ(dkTLInsertText(at, number), 0);
    }
    DKTLSelection going = page.Behind(heading);
    dkTLSelectParagraph(going);
    EXPECT_EQ(dkTLDeleteWithClauses(going), 0);
    return textOf(page);
  };
  // Here the heading goes alone and its clauses stay. In June. counts on from 1.1 as 1.2, In cash.
  // follows as 1.2.1, and Courts closes the gap as 2.
  EXPECT_EQ(without(u"Payment"),
            "1.\tParties\n1.1\tThe first one.\n1.2\tIn June.\n1.2.1\tIn cash.\n2.\tCourts\n2.1\tNone.");
  EXPECT_EQ(without(u"Courts"),
            "1.\tParties\n1.1\tThe first one.\n2.\tPayment\n2.1\tIn June.\n2.1.1\tIn cash.\n2.2\tNone.");
}

// What the text says of them stays true.
TEST(Lists, OnlyTheLastSourceIsFollowedByAnother) {
  FlowingPage page({"Trees by night, 2015\n", "Cool streets, 2018\n"});
  for (const istrview number : {u"[2]\t", u"[1]\t"}) {
    // The figure in the brackets picks the paragraph: [2] goes to 2 - 1 = 1 and [1] to 0.
    const std::uint32_t start = dkTLParaStart(page.story, number[1] - u'1');
    DKTLSelection at{&page.story, start, start};
    ASSERT_EQ(dkTLInsertText(at, number), 0);
  }
  // A source put in behind [1] would turn [2] into [3], and words that cite [2] would then mean
  // another one.
  EXPECT_FALSE(dkTLIsAtClauseEnd(page.Behind(u"2015")));
  DKTLSelection at = page.Behind(u"2018");
  ASSERT_TRUE(dkTLIsAtClauseEnd(at));
  ASSERT_EQ(dkTLEndClause(at), 0);
  ASSERT_EQ(dkTLInsertText(at, u"Parks"), 0);
  EXPECT_EQ(textOf(page), "[1]\tTrees by night, 2015\n[2]\tCool streets, 2018\n[3]\tParks");
  ASSERT_EQ(dkTLEndClause(at), 0);
  ASSERT_EQ(dkTLEndClause(at), 0);
  EXPECT_EQ(textOf(page), "[1]\tTrees by night, 2015\n[2]\tCool streets, 2018\n[3]\tParks\n");
}

TEST(Lists, ClausesAreAsFarApartAsOthersThoughMoreWhiteEndsTheirSection) {
  FlowingPage page({"1.1\tThe first one.\n", "Signed in June\n", "Signed in July\n"});
  DKTLSelection clause = page.Behind(u"first");
  // The space of 30 parts the clause from the signatures. When 1.2 follows, that space has to move
  // on to it, or a wide gap would open between the two clauses.
  ASSERT_EQ(dkTLSelectSetParaFormat(clause, {.start = 20, .first = -20, .spaceAfter = 30}), 0);
  page.Type(u"first one.", u"\n1.2\tAnother one.");
  EXPECT_LT(page.story.paras[0].props.spaceAfter, 10);
  EXPECT_EQ(page.story.paras[1].props.spaceAfter, 30);
}

// Until the pasted paragraphs are plain text they are items, too, and "4." seems to count on from them.
TEST(Lists, NumbersFarBehindAPasteStay) {
  FlowingPage page({"Bread\n", "Soup\n", "Cake\n", "Milk\n", "Some honey\n"});
  ASSERT_EQ(setList(page, u"Bread", u"Bread", DKTLList::Numbers), 0);
  ASSERT_EQ(setList(page, u"Milk", u"Some", DKTLList::Numbers), 0);
  DKTLSelection at{&page.story, 0, 0};
  ASSERT_EQ(dkTLSetLabel(at, 3, u"4."), 0);
  ASSERT_EQ(dkTLSetLabel(at, 4, u"5."), 0);
  // Soup and Cake with the ends of their paragraphs, up to the start of Milk. Pasted behind the
  // label of Bread, they come to stand before it as plain text, and Bread keeps its 1.
  const DKTLCopy copy = dkTLCopy({&page.story, dkTLParaStart(page.story, 1), dkTLParaStart(page.story, 3)});
  at = {&page.story, dkTLLabelEnd(page.story, 0), dkTLLabelEnd(page.story, 0)};
  ASSERT_EQ(dkTLPaste(at, copy), 0);
  EXPECT_EQ(textOf(page), "Soup\nCake\n1.\tBread\nSoup\nCake\n4.\tMilk\n5.\tSome honey");
}

TEST(Lists, CountOnBeyondAThousand) {
  FlowingPage page({"999. Bread\n", "1000. Milk\n", "1001. Some honey\n"});
  // The typed numbers become labels, so the count begins at 999 and not at 1.
  ASSERT_EQ(setList(page, u"Bread", u"Some", DKTLList::Numbers), 0);
  DKTLSelection all{&page.story, 0, dkTLStoryEnd(page.story)};
  ASSERT_EQ(dkTLSelectSetParaFormat(all, {.start = 12, .first = -12}), 0);
  page.Type(u"Bread", u"\nEggs");
  EXPECT_EQ(textOf(page), "999.\tBread\n1000.\tEggs\n1001.\tMilk\n1002.\tSome honey");
  for (const DKTLLine& line : page.story.lines) {
    // A label ends behind its tab, so the tab is the letter before that place. Its width is the
    // room between the number and the text.
    const std::uint32_t tab = dkTLLabelEnd(page.story, dkTLParaOf(page.story, line.first)) - 1;
    EXPECT_GT(dkTLCharWidth(page.story, page.story.chars[tab]), 2) << "numbers that are too long don't touch the text";
  }
}

TEST(Lists, ItemsThatGoAreNotCounted) {
  FlowingPage page(kPlain);
  ASSERT_EQ(setList(page, u"Bread", u"Some", DKTLList::Numbers), 0);
  DKTLSelection first = page.Behind(u"Bread");
  dkTLSelectParagraph(first);
  ASSERT_EQ(dkTLSelectionDelete(first), 0);
  EXPECT_EQ(textOf(page), "1.\tMilk\n2.\tSome honey");
  DKTLSelection at = page.Behind(u"2.\t");
  // Backspace behind a label takes number and tab together. The text stays a paragraph of its own
  // and isn't joined to Milk.
  ASSERT_EQ(dkTLDeleteChar(at, true), 0);
  EXPECT_EQ(textOf(page), "1.\tMilk\nSome honey") << "the label goes first";
}

TEST(Lists, LevelsCountByThemselves) {
  FlowingPage page(kPlain);
  ASSERT_EQ(setList(page, u"Bread", u"Some", DKTLList::Numbers), 0);
  DKTLSelection at = page.Behind(u"Milk");
  // On the level below, Milk begins at 1. and Some honey counts on from Bread as 2. Of the two
  // steps back, the first leads to the old level and the second out of the list.
  ASSERT_EQ(dkTLSelectIndent(at, 18), 0);
  EXPECT_EQ(textOf(page), "1.\tBread\n1.\tMilk\n2.\tSome honey");
  EXPECT_EQ(page.story.paras[1].props.start, page.story.paras[0].props.start + 18);
  ASSERT_EQ(dkTLSelectIndent(at, -18), 0);
  ASSERT_EQ(dkTLSelectIndent(at, -18), 0);
  EXPECT_EQ(textOf(page), "1.\tBread\nMilk\n2.\tSome honey");
}

TEST(Lists, ASignThatIsThereIsTakenOver) {
  FlowingPage page({"- Bread\n", "5. Milk\n"});
  EXPECT_EQ(page.story.paras[0].props.list, DKTLList::None);
  // The dash isn't turned into a round bullet, nor the 5 into a 1; the blank behind them gives way
  // to a tab.
  ASSERT_EQ(setList(page, u"Bread", u"Bread", DKTLList::Bullets), 0);
  ASSERT_EQ(setList(page, u"Milk", u"Milk", DKTLList::Numbers), 0);
  EXPECT_EQ(textOf(page), "-\tBread\n5.\tMilk");
}

TEST(Lists, AreFoundByHangingLinesOrNeighbours) {
  // The count decides here: 2. follows 1., but 4. doesn't follow 2. and stays text.
  const FlowingPage list({"1. Bread\n", "2. Milk\n", "4. Honey\n"});
  EXPECT_EQ(list.story.paras[1].props.list, DKTLList::Numbers);
  EXPECT_EQ(list.story.paras[2].props.list, DKTLList::None);
  // Spoken words may begin with dashes, too, and a year with a full stop looks like a number.
  // Neither makes a list.
  const FlowingPage talk({"- Hello.\n", "- Good morning.\n", "1999. A year.\n"});
  for (const DKTLPara& para : talk.story.paras) EXPECT_EQ(para.props.list, DKTLList::None);
}

// Contracts have them, with a blank of any width behind the number where lines are justified.
TEST(Lists, CountOnWhereLinesBeginBelowTheNumber) {
  FlowingPage page({"(1)  Bread and", "butter\n", "(2) Milk\n", "(3) Honey\n"});
  page.Type(u"butter", u"\nEggs");
  // Of the two blanks behind (1), one stays and the other becomes the tab. The second line of that
  // item begins at 0, below the number, and the new item has to do the same.
  EXPECT_EQ(textOf(page), "(1) \tBread and butter\n(2)\tEggs\n(3)\tMilk\n(4)\tHoney");
  for (const DKTLPara& para : page.story.paras) EXPECT_EQ(para.props.start, 0);
}

TEST(Lists, PartsOfAClauseThatBeginBelowItsNumberCountByThemselves) {
  FlowingPage page({"1. Bread", "and\n", "a. butter", "or\n", "b. honey\n", "2. Milk\n"});
  page.Type(u"honey", u"\njam");
  // Eggs comes between the first item and its parts. It is counted with the figures, so Milk
  // becomes 3., while a. to c. go on as they were.
  page.Type(u"and", u"\nEggs");
  EXPECT_EQ(textOf(page), "1.\tBread and\n2.\tEggs\na.\tbutter or\nb.\thoney\nc.\tjam\n3.\tMilk");
}

// As in contracts, whose letters and headings may stand on one level.
TEST(Lists, LettersAndFiguresDontCountOnFromEachOther) {
  FlowingPage page({"7. Bread\n", "(a) white\n", "(b) brown\n", "(c) rye\n", "8. Milk\n", "9. Honey\n"});
  // Puts figures and letters on one level, so that the form of the label is all that parts them.
  // When (c) goes, Milk mustn't move into its place but stays 8. behind 7.
  for (DKTLPara& para : page.story.paras) para.props.level = 1;
  DKTLSelection last = page.Behind(u"rye");
  dkTLSelectParagraph(last);
  ASSERT_EQ(dkTLSelectionDelete(last), 0);
  EXPECT_EQ(textOf(page), "7.\tBread\n(a)\twhite\n(b)\tbrown\n8.\tMilk\n9.\tHoney");
}

TEST(Lists, GoOnInFramesThatBeginElsewhere) {
  constexpr double kMargin = 15;
  FlowingPage page({"1. Bread\n", "2. Milk\n", "3. Honey\n"});
  DKTLGalley next = page.story.galleys.front();
  // The second frame begins 15 farther left and the last item gets a start that is 15 larger, so
  // its text is at the same place on the page. It has to count on although the two values of start
  // differ.
  next.box.left -= kMargin;
  page.story.galleys.push_back(next);
  page.story.lines.back().galley = 1;
  page.story.paras.back().props.start += kMargin;
  dkTLFindLists(page.story);
  page.Type(u"Bread", u"\nButter");
  EXPECT_EQ(textOf(page), "1.\tBread\n2.\tButter\n3.\tMilk\n4.\tHoney");
}

// Such as one that somebody has just begun, when its page is read anew.
TEST(Lists, ANumberWithoutTextIsAnItem) {
  FlowingPage page({"1. Bread\n", "2.\n", "3. Honey\n"});
  // Finds the lists again with the bare 2. among them. If that weren't an item, 3. would have no
  // number before it to follow.
  dkTLFindLists(page.story);
  page.Type(u"2.\t", u"Milk");
  EXPECT_EQ(textOf(page), "1.\tBread\n2.\tMilk\n3.\tHoney");
}

TEST(Lists, CountOnBehindAnItemThatBeginsWithAFraction) {
  // The second item begins with small figures at 69 and 61, above and below a stroke at 67.5,
  // while its words are at 65. These heights belong to one line, which has to keep its label.
  const EditedPage edited(PdfBuilder::Page(
      "BT /F 10 Tf 20 85 Td (\\(a\\)) Tj 20 0 Td (Bread and butter) Tj -20 -20 Td (\\(b\\)) Tj "
      "/F 7 Tf 21.2 4 Td (1) Tj 0 -8 Td (2) Tj /F 10 Tf 6 4 Td (of the milk) Tj ET 41.2 67.5 m 45 67.5 l S "
      "BT /F 10 Tf 20 45 Td (\\(c\\)) Tj 20 0 Td (Some honey) Tj ET",
      kHelvetica));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  ASSERT_EQ(stories.size(), 1u);
  DKTLStory& story = *stories[0];
  // The last place of the first item, before the end of its paragraph.
  DKTLSelection at{&story, story.paras[0].end - 1, story.paras[0].end - 1};
  ASSERT_EQ(dkTLInsertText(at, u"\nEggs"), 0);
  std::string labels;
  for (std::uint32_t i = 0; i < story.paras.size(); ++i) labels += istrtoUTF8(dkTLLabelGetStr(story, i));
  EXPECT_EQ(labels, "(a)(b)(c)(d)");
}

// Others use such signs for other things, as a mail that quotes does.
TEST(Lists, AnySignThatComesAgainBeforeAlignedTextIsABullet) {
  const auto countItems = [](double gap, int count) {
    std::string content;
    for (int i = 0; i < count; ++i)
      content += "BT /F 10 Tf 20 " + std::to_string(80 - 15 * i) + " Td (>) Tj " + std::to_string(gap) +
                 " 0 Td (Bread and butter) Tj ET ";
    const EditedPage edited(PdfBuilder::Page(content, "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
    std::vector<DKTLStory*> stories;
    EXPECT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
    std::ptrdiff_t items = 0;
    for (const DKTLStory* story : stories)
      items += std::ranges::count_if(story->paras,
                                     [](const DKTLPara& para) { return para.props.list == DKTLList::Bullets; });
    return items;
  };
  EXPECT_EQ(countItems(18, 3), 3);
  EXPECT_EQ(countItems(18, 1), 0);
  // The sign is 5.84 wide, so a step of 8.5 leaves 2.66 behind it, about as much as a blank of
  // 2.78. With 18 the gap is 12.16, and the words stand in a column of their own.
  EXPECT_EQ(countItems(8.5, 3), 0);
}

// Word processors write them so: a code without a meaning, from a font with symbols that may be known or not.
TEST(Lists, SignsOfOtherFontsAreBullets) {
  std::string content;
  for (int y = 80; y > 20; y -= 15)
    content += "BT /S 10 Tf 20 " + std::to_string(y) + " Td (\\267) Tj /F 10 Tf 24 0 Td (Bread and butter) Tj ET ";
  for (const std::string font : {"Symbol", "StandardSymbolsPS"}) {
    PdfBuilder pdf = PdfBuilder::Page(content,
                                      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>"
                                      "/S<</Type/Font/Subtype/Type1/BaseFont/" +
                                          font + "/ToUnicode 5 0 R>>>>");
    // Octal 267 is B7, and the map makes F0B7 of it, in the private use area of Unicode. The
    // letter alone therefore doesn't tell that it is a bullet.
    pdf.AddStream("", "1 begincodespacerange <00> <FF> endcodespacerange 1 beginbfchar <B7> <F0B7> endbfchar");
    const EditedPage edited(pdf);
    std::vector<DKTLStory*> stories;
    ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
    ASSERT_EQ(stories.size(), 1u) << font;
    ASSERT_EQ(stories[0]->paras.size(), 4u);
    for (const DKTLPara& para : stories[0]->paras) EXPECT_EQ(para.props.list, DKTLList::Bullets);
  }
}

TEST(Lists, LongNumbersMoveOutOfTheirText) {
  FlowingPage page({"Bread\n", "Milk\n"});
  DKTLSelection all{&page.story, 0, dkTLStoryEnd(page.story)};
  ASSERT_EQ(dkTLSelectSetParaFormat(all, {.first = -12, .list = DKTLList::Numbers}), 0);
  const double text = dkTLGetColumn(page.story, {dkTLLabelEnd(page.story, 1), false});
  // Each turn adds an item right behind Bread, which makes 2 + 12 = 14, so the last number has two
  // figures.
  for (int i = 0; i < 12; ++i) page.Type(u"Bread", u"\nx");
  const auto last = static_cast<std::uint32_t>(page.story.paras.size() - 1);
  EXPECT_EQ(dkTLLabelGetStr(page.story, last), u"14.");
  // The words stay in their column. The longer number gets its room on the left, which is why
  // first is smaller there than in the first item.
  EXPECT_NEAR(dkTLGetColumn(page.story, {dkTLLabelEnd(page.story, last), false}), text, 0.1);
  EXPECT_LT(page.story.paras[last].props.first, page.story.paras[0].props.first);
}

TEST(Lists, CopiedItemsBringNoSecondSign) {
  FlowingPage page(kPlain);
  ASSERT_EQ(setList(page, u"Bread", u"Some", DKTLList::Numbers), 0);
  const DKTLSelection two{&page.story, page.Behind(u"Bre").last, page.Behind(u"Mil").last};
  const istr copied = dkTLSelectionGetText(two);
  // The copy carries the label of Milk. When it is typed behind the third item, its line break
  // makes the next one, whose own 4. stands there instead of the copied 2.
  EXPECT_EQ(copied, u"ad\n2.\tMil");
  page.Type(u"honey", copied);
  EXPECT_EQ(textOf(page), "1.\tBread\n2.\tMilk\n3.\tSome honeyad\n4.\tMil");
}

// Who doesn't expect that Return makes the number types it, letter by letter or at once.
TEST(Lists, ANumberThatIsTypedTwiceStandsThereOnce) {
  // Return makes the 2. by itself, so the typed one goes with its blank. What follows belongs to
  // dates and has to stay, although 3. at the start of the text looks like a number, too.
  const istrview typed = u"\n2. 3. May, 2. June";
  for (const bool atOnce : {false, true}) {
    FlowingPage page(kPlain);
    ASSERT_EQ(setList(page, u"Bread", u"Some", DKTLList::Numbers), 0);
    if (atOnce) {
      page.Type(u"Bread", typed);
    } else {
      DKTLSelection at = page.Behind(u"Bread");
      for (const ichar letter : typed) ASSERT_EQ(dkTLInsertText(at, istrview(&letter, 1)), 0);
    }
    EXPECT_EQ(textOf(page), "1.\tBread\n2.\t3. May, 2. June\n3.\tMilk\n4.\tSome honey") << atOnce;
  }
}

TEST(Lists, ANewLevelLooksLikeTheOneAboveIt) {
  const EditedPage edited(
      PdfBuilder::Page("BT /F 10 Tf 26 90 Td 0 0 1 rg (\\226) Tj 14 0 Td 0 g (Bread and butter) Tj -14 -12 Td "
                       "0 0 1 rg (\\226) Tj 14 0 Td 0 g (Milk) Tj -14 -12 Td 0 0 1 rg (\\226) Tj 14 0 Td 0 g (Honey) "
                       "Tj ET BT /F 10 Tf 20 20 Td (Words below that tell where the frame begins) Tj ET",
                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>>>"));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  DKTLStory& story = *stories[0];
  ASSERT_EQ(story.paras[1].props.list, DKTLList::Bullets);
  // A copy of the values to compare with, whereas props below is a reference and shows the
  // paragraph after each further step.
  const DKTLParaProps above = story.paras[0].props;
  const std::uint32_t milk = dkTLLabelEnd(story, 1);
  DKTLSelection item{&story, milk, milk};
  ASSERT_EQ(dkTLSelectIndent(item, 18), 0);
  const DKTLParaProps& props = story.paras[1].props;
  EXPECT_EQ(props.level, 2);
  // A step of 18 is asked for, but the dash goes to where the words of the item above begin, from
  // 6 to 20 behind the edge of the frame. Its words hang 14 behind it as before, at 34.
  EXPECT_NEAR(props.first, above.start, 0.5);
  EXPECT_NEAR(props.start, above.start + 14, 0.5);
  EXPECT_EQ(dkTLLabelGetStr(story, 1), u"\u2013");
  EXPECT_EQ(story.styles[story.chars[dkTLParaStart(story, 1)].style].gstate->fill.rgb(), (DKRGB{0, 0, 1}));
  ASSERT_EQ(dkTLSelectIndent(item, -18), 0);
  EXPECT_EQ(props.level, 1);
  EXPECT_NEAR(props.start, above.start, 0.5);
  EXPECT_EQ(dkTLLabelGetStr(story, 1), u"\u2013");
}

TEST(Lists, NewOnesLookLikeThoseOfTheDocument) {
  const EditedPage edited(
      PdfBuilder::Page("BT /F 10 Tf 20 90 Td 0 0 1 rg (\\225) Tj 14 0 Td 0 g (Bread and butter) Tj -14 -12 Td "
                       "0 0 1 rg (\\225) Tj 14 0 Td 0 g (Milk) Tj ET BT /F 10 Tf 20 30 Td (Words far below) Tj ET",
                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>>>"));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  ASSERT_EQ(stories.size(), 2u);
  DKTLSelection words{stories[1], 0, 0};
  ASSERT_EQ(dkTLSelectSetParaFormat(words, {.list = DKTLList::Bullets}), 0);
  // This paragraph had no list. It takes the distance of 14 between sign and words from the
  // bullets above, and the blue for its sign, while its own words keep their colour.
  EXPECT_NEAR(stories[1]->paras[0].props.start, 14, 0.5);
  EXPECT_NEAR(stories[1]->paras[0].props.first, 0, 0.5);
  const DKTLStory& made = *stories[1];
  EXPECT_EQ(made.styles[made.chars[0].style].gstate->fill.rgb(), (DKRGB{0, 0, 1}));
  EXPECT_EQ(made.styles[made.chars[dkTLLabelEnd(made, 0)].style].gstate->fill.rgb(), DKRGB());
  ASSERT_EQ(dkTLShow(*stories[1]), 0);
  // The look is kept in the document's private data as well: the first entry for bullets has the
  // sign 2022, the indent of 14 and the blue as 0000FF.
  const DKDict* styles = dkDictGetDict(dkDocGetPrivateDict(edited.doc(), false), dkNameCreate("NamedStyles"));
  const DKDict* level = dkArrayGet(dkDictGetArray(styles, dkNameCreate("Bullet")), 0).asDict();
  EXPECT_EQ(dkDictGetInt(level, dkNameCreate("Char")), 0x2022);
  EXPECT_NEAR(dkDictGetReal(level, dkNameCreate("StartIndent")), 14, 0.5);
  EXPECT_EQ(dkDictGetInt(level, dkNameCreate("Col")), 0xFF);
}
