// What is printed on a form stays beside the numbers and fields that it belongs to.
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/readpage.h"
#include "tests/corvan2/flowingpages.h"

namespace {

// Fields as "LEFT BOTTOM RIGHT TOP".
PdfBuilder form(const std::string& content, const std::vector<std::string>& fields) {
  PdfBuilder pdf = PdfBuilder::Page(content, kFonts);
  std::string annots;
  for (const std::string& place : fields) annots += "<</Subtype/Widget/FT/Tx/T(a)/Rect[" + place + "]>>";
  // Object 3 is the page. It is replaced as a whole, so its parent, contents and fonts have to be
  // named again beside the fields.
  pdf.Replace(
      3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + std::string(kFonts) + ">>/Annots[" + annots + "]>>");
  return pdf;
}

// Counted, with a field behind the last line of each.
PdfBuilder countedRows() {
  constexpr const char* kLabels[][2] = {
      {"Wages that the taxpayer has got from all of his", "farms and ships . . . . . . ."},
      {"Interest that any of his banks has paid to him", "or to his spouse . . . . . . ."},
      {"Rents of all the houses that he has let . .", nullptr},
      {"Gains of the horses that he has sold . . . .", nullptr}};
  std::string content = "BT /F 5 Tf 1 0 0 1 10 88 Tm 6 TL ";
  std::vector<std::string> fields;
  int base = 88, number = 0;
  for (const auto& [first, second] : kLabels) {
    // The -900 moves on by 4.5 points at size 5. With 2.8 for the number this makes the 7.3 by
    // which a second line is set in, so that both lines begin below each other.
    content += "[(" + std::to_string(++number) + ") -900 (" + first + ")] TJ T* ";
    // The Td back is needed as T* keeps the indent of the line before it. The base goes down
    // before the field is placed, so the field of "Interest" goes from 69 to 75, beside its line
    // at 70 and not the one at 76.
    if (second) content += "7.3 0 Td (" + std::string(second) + ") Tj -7.3 0 Td T* ", base -= 6;
    fields.push_back("140 " + std::to_string(base - 1) + " 190 " + std::to_string(base + 5));
    base -= 6;
  }
  return form(content + "ET", fields);
}

}  // namespace

TEST(FormRows, ARowThatIsTakenOutMovesNoOther) {
  const EditedPage edited(countedRows());
  const std::string third = placeOf(edited.page(), u"Rents"), last = placeOf(edited.page(), u"Gains");
  DKTLSelection gone = placeBehind(edited.page(), u"Interest");
  dkTLSelectParagraph(gone);
  ASSERT_EQ(vnkChangeStory(*gone.story, [&](DKTLStory&) { return dkTLSelectionDelete(gone); }), 0);
  EXPECT_EQ(placeOf(edited.page(), u"Interest"), "");
  EXPECT_EQ(placeOf(edited.page(), u"Rents"), third);
  EXPECT_EQ(placeOf(edited.page(), u"Gains"), last);
}

TEST(FormRows, ALongerRowMovesNoOther) {
  const EditedPage edited(countedRows());
  const std::string third = placeOf(edited.page(), u"Rents"), last = placeOf(edited.page(), u"Gains");
  // The next row begins at 64, right below the second line at 70, so the longer label has to do
  // with the room it has.
  Typed typed(edited, u"Interest");
  typed.Type(u" and gains");
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_EQ(placeOf(edited.page(), u"Rents"), third);
  EXPECT_EQ(placeOf(edited.page(), u"Gains"), last);
}

TEST(FormRows, EachHasAllLinesOfItsLabel) {
  const EditedPage edited(countedRows());
  const DKTLSelection label = placeBehind(edited.page(), u"Interest");
  const istr text = dkTLGetStr(*label.story, 0, dkTLStoryEnd(*label.story));
  // The words come from both lines: the first ends with "to him" and the second begins with "or
  // to". "farms" stands in the last line of the row above and "Rents" begins the one below, so
  // finding either would mean that rows were joined.
  EXPECT_NE(text.find(u"to him or to his spouse"), istr::npos);
  EXPECT_EQ(text.find(u"farms"), istr::npos);
  EXPECT_EQ(text.find(u"Rents"), istr::npos);
}

// "2a" comes nearer to its text than "1", and the last row has its field behind its second line.
TEST(FormRows, LettersCountThemToo) {
  // Texts begin at 20, "1", "2a" and "3" at 10 and "b" at 15. The lines stand at 88, 82, 76, 70,
  // 64 and 58; the one at 70 has neither number nor field, and the last field is beside 58.
  const EditedPage edited(
      form("BT /F 5 Tf 1 0 0 1 10 88 Tm (1) Tj 10 0 Td (Did the owner leave a will?) Tj "
           "-10 -6 Td (2a) Tj 10 0 Td (Has a court named anybody?) Tj -5 -6 Td (b) Tj 5 0 Td "
           "(if not, will anybody be named?) Tj 0 -6 Td (If you said so, he has to ask for it.) "
           "Tj -10 -6 Td (3) Tj 10 0 Td (As the one who asks for it, will you pay out all) Tj "
           "0 -6 Td (of it as the laws say?) Tj ET",
           {"140 87 150 92", "140 81 150 86", "140 75 150 80", "140 57 150 62"}));
  for (const istrview row : {u"leave a will?", u"named anybody?", u"be named?", u"ask for it."}) {
    const DKTLSelection at = placeBehind(edited.page(), row);
    // The end of the row is the end of its story, so no row has been joined with the next.
    EXPECT_EQ(at.last, dkTLStoryEnd(*at.story)) << istrtoUTF8(row);
  }
  const std::string text = placeOf(edited.page(), u"if not"), last = placeOf(edited.page(), u"As the one");
  Typed(edited, u"be named?").Type(u"\nWhen?");
  const std::string added = placeOf(edited.page(), u"When?");
  // What stands before the blank is the left edge: 20 for the text, and 15 if the new line had
  // begun below "b".
  EXPECT_EQ(added.substr(0, added.find(' ')), text.substr(0, text.find(' '))) << "below the text, not its number";
  DKTLSelection gone = placeBehind(edited.page(), u"named anybody?");
  dkTLSelectParagraph(gone);
  ASSERT_EQ(vnkChangeStory(*gone.story, [&](DKTLStory&) { return dkTLSelectionDelete(gone); }), 0);
  // The place was read before "When?" was typed, so neither that line nor the loss of the row
  // above may move this one.
  EXPECT_EQ(placeOf(edited.page(), u"if not"), text);
}

// The file has a blank behind the number, and moves on from there. With its dots a row stands in the middle of its
// cell.
TEST(FormRows, TextKeepsItsEdgeInACell) {
  // Three cells of 20 points, parted by rules at 90, 70, 50 and 30, with a column for the fields
  // from 140 to 195.
  std::string content = "0.5 w 5 30 m 195 30 l S 5 30 m 5 90 l S 140 30 m 140 90 l S 195 30 m 195 90 l S ";
  int base = 83, number = 1;
  for (const char* label : {"Wages of the year", "Rents of the year", "Gains of the year"}) {
    // The third row begins at 15 instead of 13. The -1500 is 7.5 points at size 5, on top of the
    // blank in the string.
    content += "5 " + std::to_string(base + 7) + " m 195 " + std::to_string(base + 7) + " l S BT /F 5 Tf 1 0 0 1 " +
               (number == 3 ? "15 " : "13 ") + std::to_string(base) + " Tm [(" + std::to_string(number) + " ) -1500 (" +
               label + ")] TJ ";
    for (double dot = 74.6; dot < 132; dot += 8)
      content += "1 0 0 1 " + std::to_string(dot) + " " + std::to_string(base) + " Tm (.) Tj ";
    content += "ET ";
    base -= 20, ++number;
  }
  const EditedPage edited(form(content, {"150 72 190 88", "150 52 190 68", "150 32 190 48"}));
  const std::string second = placeOf(edited.page(), u"2"), text = placeOf(edited.page(), u"Rents");
  Typed(edited, u"Rents of the year").Type(u" from all the houses that he has let to others");
  EXPECT_EQ(placeOf(edited.page(), u"2"), second);
  EXPECT_EQ(placeOf(edited.page(), u"Rents"), text);
  const DKTLStory& story = *placeBehind(edited.page(), u"Rents").story;
  ASSERT_EQ(story.lines.size(), 2U);
  // stod reads up to the blank, which is the left edge of the text as it was before typing.
  EXPECT_NEAR(story.lines[1].x, std::stod(text), 0.6) << "below the text, not its number";
}

// One number is a text by itself.
TEST(FormRows, ARowStaysBesideItsNumber) {
  // The texts stand at 80, 74, 68 and 62, and "32" at 68, beside the third. The one field is far
  // below and beside none of them.
  const EditedPage edited(
      form("BT /F 5 Tf 1 0 0 1 24 80 Tm (If he has lost some, he must go on to the next row.) Tj "
           "0 -6 Td (If he has got some, he ends here.) Tj 0 -6 Td (If he has lost any ship, he says which one it was) "
           "Tj 0 -6 Td (and where it went down.) Tj 1 0 0 1 10 68 Tm (32) Tj ET",
           {"150 10 190 20"}));
  const std::string row = placeOf(edited.page(), u"If he has lost any");
  DKTLSelection gone = placeBehind(edited.page(), u"got some");
  dkTLSelectParagraph(gone);
  ASSERT_EQ(vnkChangeStory(*gone.story, [&](DKTLStory&) { return dkTLSelectionDelete(gone); }), 0);
  EXPECT_EQ(placeOf(edited.page(), u"got some"), "");
  // Had it closed up by 6 into the free place, "32" would stand beside its second line.
  EXPECT_EQ(placeOf(edited.page(), u"If he has lost any"), row);
}

// "1 a" is written as two words, with a blank behind them that is as wide as their text is away.
TEST(FormRows, AMoreLineBeginsBelowTheText) {
  const EditedPage edited(
      form("BT /F 5 Tf 10 80 Td [(1 a ) -1200 (Name of the ship)] TJ 0 -12 Td [(1 b ) -1200 (Its port)] TJ ET",
           {"100 78 190 88", "100 66 190 76"}));
  const std::string text = placeOf(edited.page(), u"Name");
  Typed(edited, u"the ship").Type(u"\nand its owner");
  const std::string more = placeOf(edited.page(), u"and its");
  EXPECT_EQ(placeOf(edited.page(), u"Name"), text);
  EXPECT_EQ(more.substr(0, more.find(' ')), text.substr(0, text.find(' ')));
}

// The sides of the boxes part no label from its number.
TEST(FormRows, ALabelStaysBesideItsBox) {
  // The boxes go from 32 to 37, between the numbers at 10 and the texts at 40, so two upright
  // strokes stand between the parts of each line.
  const EditedPage edited(form(
      "0.5 w 32 70 5 5 re S 32 62 5 5 re S BT /F 5 Tf 1 0 0 1 10 71 Tm (32a) Tj 30 0 Td (All of it is at risk.) Tj "
      "-30 -8 Td (32b) Tj 30 0 Td (Some of it is not.) Tj ET 5 55 m 195 55 l S",
      {"32 70 37 75", "32 62 37 67"}));
  const std::string label = placeOf(edited.page(), u"All of it"), next = placeOf(edited.page(), u"Some of it");
  Typed typed(edited, u"at risk.");
  typed.Type(u"\nSee page 9.");
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_EQ(placeOf(edited.page(), u"All of it"), label);
  // The rows are 8 apart, which is too little for another line of size 5 between them, so the next
  // one has to give way.
  EXPECT_NE(placeOf(edited.page(), u"Some of it"), next);
}

// They are one line with gaps, which some programs write several times.
class FormDots : public testing::TestWithParam<const char*> {};
// To the eye each pattern comes round every 6 points: 0.5 and 5.5, 3 and 3, and the last is the
// same dashes written twice, 12 in all.
INSTANTIATE_TEST_SUITE_P(Lines, FormDots, testing::Values("[0.5 5.5]", "[3 3]", "[3 3 3 3]"));
TEST_P(FormDots, BeginBehindTheLabel) {
  const EditedPage edited(
      form("BT /F 5 Tf 10 60 Td (Did he leave it?) Tj ET 1 w " + std::string(GetParam()) + " 0 d 47 60 m 140 60 l S",
           {"145 58 155 66"}));
  const auto begin = [&edited] {
    // Goes along the top level of the page to the first path, which must be there as the loop has
    // no other end.
    const DKVisual* dots = dkPageGetContent(edited.page())->root->first;
    while (dots->kind != DKVisualKind::Path) dots = dots->next;
    return static_cast<const DKPathObject*>(dots)->path.points[0].x;
  };
  const double first = begin();
  Typed typed(edited, u"leave it?");
  typed.Type(u" When?");
  const DKTLSelection end = placeBehind(edited.page(), u"When?");
  const DKTLLine& line = end.story->lines.front();
  // The start lies behind the end of the text, give or take half a point, and within one step of
  // 6.
  EXPECT_GT(begin(), line.x + line.width - 0.5);
  EXPECT_LT(begin(), line.x + line.width + 6);
  // remainder gives the distance to the nearest multiple of 6: a start that moved by 18 gives 0,
  // one that moved by 20 gives 2.
  EXPECT_NEAR(std::remainder(begin() - first, 6), 0, 0.01) << "below those of other rows";
  typed.Delete(6);
  EXPECT_NEAR(begin(), first, 0.01);
}

TEST(FormRows, WhatStandsBelowADeclarationStaysThere) {
  std::string content = "BT /F 5 Tf 6 TL 10 90 Td ";
  for (const char* line :
       {"I declare that what I have said here is true", "and that I have kept no part of it from the",
        "office. All that I know of it is said there,", "and nothing of it has been changed since."})
    content += "(" + std::string(line) + ") Tj T* ";
  // The declaration stands at 90, 84, 78 and 72, "Signed" at 52 and "Date" at 40, each with two
  // fields beside it.
  const EditedPage edited(form(content + "0 -14 Td (Signed) Tj 0 -12 Td (Date) Tj ET",
                               {"40 50 90 58", "100 50 150 58", "40 38 90 46", "100 38 150 46", "40 20 90 30"}));
  const std::string signedAt = placeOf(edited.page(), u"Signed");
  // The break between the last two lines counts as one blank here. More than a whole line goes
  // with these words.
  constexpr istrview kGone = u" All that I know of it is said there, and nothing of it has been changed since.";
  Typed typed(edited, u"changed since.");
  typed.Delete(kGone.size());
  EXPECT_EQ(placeOf(edited.page(), u"Signed"), signedAt);
  typed.Type(kGone);
  typed.Type(u" So it is.");
  // The 20 points between 72 and 52 take what is added, so it need not go down.
  EXPECT_EQ(placeOf(edited.page(), u"Signed"), signedAt) << "there is white above it";
}

// It stands in the middle of the title above it by chance.
TEST(FormRows, AnAnswerBeginsWhereItWasWritten) {
  // "Anna Green" stands at 50.3 and 81, one point above the line for the tenant at 80. The words
  // may grow to the right, but not around their middle.
  const EditedPage edited(PdfBuilder::Page(
      "BT /F 5 Tf 10 88 Td (This is the first title of all, and it is as wide as this) Tj 0 -8 Td (The tenant "
      "________________________________________) Tj 0 -8 Td (And what is written here goes on to the end) Tj 40.3 9 Td "
      "(Anna Green) Tj ET",
      kFonts));
  const std::string begin = placeOf(edited.page(), u"Anna");
  Typed(edited, u"Anna Green").Type(u" and Sons");
  EXPECT_EQ(placeOf(edited.page(), u"Anna"), begin);
}

// White gives way to the first edit, and comes back with the second one.
TEST(FormRows, AnswersGoWithTheirLinesInLaterSessions) {
  const std::string items = "(What is said first) Tj T* (What comes then) Tj T* (What ends it all) Tj 0 -14 Td ";
  // The tenant's line stands at 58 and the answer at 65, in smaller type; what counts is that
  // distance, not where both are.
  PaperPage edited(pages("BT /F 5 Tf 6 TL 10 90 Td " + items +
                             "(The tenant ______________________________) Tj 0 -14 Td (The owner "
                             "______________________________) Tj 0 -14 Td (Both of them agree on this) Tj T* (and have "
                             "said so) Tj T* (more than once.) Tj /F 4 Tf 1 0 0 1 45 65 Tm (Anna Green) Tj ET",
                         "BT /F 5 Tf " + column(10, 90, 0, 12) + "ET"));
  const auto apart = [&edited] {
    const DKPageText text = vnkPageGetText(edited.page());
    return text.boxes[text.text.find(u"Anna")].bottom - text.boxes[text.text.find(u"tenant")].bottom;
  };
  const double before = apart();
  Typed(edited, u"said first").Type(u"\nWhat was forgotten\nand what was not");
  EXPECT_NEAR(apart(), before, 0.1);
  edited.SaveAndReopen(false);
  // The fifteen characters and the break behind them, so the whole line goes.
  Typed(edited, u"What comes then\n").Delete(16);
  EXPECT_NEAR(apart(), before, 0.1);
}

// "HOOD" runs down beside the text.
TEST(FormRows, LettersBelowEachOtherBelongToNoLineBesideThem) {
  std::string content = "BT /F 5 Tf 6 TL 10 90 Td ";
  for (int i = 0; i < 2; ++i)
    for (const char* line : {"What is said here goes on to its end", "and it does so in each of the lines",
                             "that are set so, which end anywhere,", "but all of them come near to the edge"})
      content += "(" + std::string(line) + ") Tj T* ";
  // The letters stand at 84, 75, 66 and 57, so "H" and the second "O" share their height with a
  // line of the text.
  content += "/F 6 Tf 1 0 0 1 96 84 Tm 9 TL ";
  for (const char letter : {'H', 'O', 'O', 'D'}) content += "(" + std::string(1, letter) + ") Tj T* ";
  const EditedPage edited(PdfBuilder::Page(content + "ET", kFonts));
  const DKTLSelection text = placeBehind(edited.page(), u"What is");
  // The lines beside them have none of these capitals, so one that is found comes from the column.
  EXPECT_EQ(dkTLGetStr(*text.story, 0, dkTLStoryEnd(*text.story)).find_first_of(u"HOD"), istr::npos);
}

// One and a half ems are no gap in the head of a table, but each stands above a column of fields.
TEST(FormRows, HeadsOfFieldsAreTextsOfTheirOwn) {
  std::vector<std::string> fields;
  // Four rows of three fields, which begin at 20, 72 and 124 and are 48 wide, with 4 points
  // between them.
  for (int bottom = 20; bottom < 70; bottom += 15)
    for (int left = 20; left < 170; left += 52)
      fields.push_back(std::to_string(left) + " " + std::to_string(bottom) + " " + std::to_string(left + 48) + " " +
                       std::to_string(bottom + 10));
  const EditedPage edited(
      form("BT /F 5 Tf 1 0 0 1 30 85 Tm (You) Tj 42 0 Td (Your own partner) Tj 47 0 Td (Other members) Tj ET", fields));
  for (const istrview head : {u"partner", u"members"}) {
    const DKTLSelection label = placeBehind(edited.page(), head);
    EXPECT_EQ(dkTLGetStr(*label.story, 0, dkTLStoryEnd(*label.story)).find(u"partner Other"), istr::npos);
  }
}

// People know a form by its places.
TEST(FormRows, ALabelGetsSmallerBeforeAllBelowItGoesDown) {
  // The cell of the second label goes from 130 to 190, which leaves 58 points for letters that
  // begin at 132. The labels below stand at 65 and 44.
  const EditedPage edited(form(
      "0.5 w 10 56 180 34 re S 10 74 m 190 74 l S 10 58 m 190 58 l S 130 58 m 130 90 l S BT /F 8 Tf 12 82 Td "
      "(Name of the owner) Tj 120 0 Td (Number of ship) Tj -120 -17 Td (Length over all) Tj 0 -21 Td (Width at its "
      "widest place) Tj ET",
      {"132 75 188 81", "12 75 128 81", "132 59 188 72", "130 42 188 52", "12 59 128 72", "130 30 188 40"}));
  const std::string below = placeOf(edited.page(), u"Length"), last = placeOf(edited.page(), u"Width");
  Typed typed(edited, u"of ship");
  typed.Type(u" A12");
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_EQ(placeOf(edited.page(), u"Length"), below);
  EXPECT_EQ(placeOf(edited.page(), u"Width"), last);
}

// As worksheets have it, with lines to fill in at both sides of their head.
TEST(FormRows, ACentredTitleIsNoPartOfWhatStandsAboveItsEnd) {
  // A title centred on a page 595 wide that begins at 241.5 ends at 353.5, so its end stands below
  // "Class:" at 310.
  const EditedPage edited(letterPage(
      "BT /F 10 Tf 1 0 0 1 57 780 Tm (Name: ____________) Tj 1 0 0 1 310 780 Tm (Class: ________ Date: ____________) "
      "Tj /F 16 Tf 1 0 0 1 241.5 750 Tm (The water cycle) Tj ET"));
  const std::shared_ptr<const VNKPage> page = vnkPageRead(edited.page());
  EXPECT_TRUE(std::ranges::all_of(page->galleys, [](const VNKGalley& each) { return each.lines.size() == 1; }));
}
