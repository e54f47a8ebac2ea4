// Listed programs go on from page to page.
#include "tests/corvan2/flowingpages.h"

// Sets listings in Courier between lines of Helvetica, types sentences near the top of a page and
// looks up where the listing lines end up. The two fonts, F and T, part running text from programs
// on these pages. A test builds its content, notes places or pictures where it needs them, types
// behind a word and then compares coordinates or colours. Where typed text is deleted again the
// noted state has to come back, so it must be noted before the first key.
static constexpr char kBoth[] =
    "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/T<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>";

// Object 2 is the page tree, so replacing it sets the sheet size of both pages at once. Its Kids
// must go on naming objects 3 and 5, which are the pages.
static PdfBuilder programPages(const std::string& first, const std::string& second) {
  PdfBuilder pdf = pages(first, second, kBoth);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 110 100]>>");
  return pdf;
}

TEST(ProgramFlow, LinesThatGoToTheNextPageStandAsFarFromTheRestAsFromEachOther) {
  const auto program = [](int top, int first, int count) {
    std::string content = "/T 4 Tf 5 TL 1 0 0 1 10 " + std::to_string(top) + " Tm ";
    // The number gives each line a name to search for, and the letter follows from it: 217 % 26 is
    // 9, so that line has nine times j in its braces.
    for (int i = first; i < first + count; ++i)
      content += "(  begin" + std::to_string(i) + "{" + std::string(9, static_cast<char>('a' + i % 26)) + "}%) Tj T* ";
    return content;
  };
  const PaperPage edited(
      programPages("BT /F 5 Tf " + column(10, 90, 0, 6) + program(51, 210, 8) + "ET",
                   "BT " + program(90, 218, 4) + "/F 5 Tf " + column(10, 61, 6, 3) + program(40, 222, 3) + "ET"));
  Typed(edited, u"101 goes").Type(kSentence, 2);
  const auto heightOf = [&](istrview word) {
    const std::string place = placeOf(edited.page(1), word);
    // The place reads "x y", and stoi skips the blank that the cut begins with. A word that is not
    // on the page counts as 0.
    return place.empty() ? 0 : std::stoi(place.substr(place.find(' ')));
  };
  ASSERT_GT(heightOf(u"begin217"), 0);
  EXPECT_EQ(heightOf(u"begin217") - heightOf(u"begin218"), 5);
}

// A title would go along.
TEST(ProgramFlow, ALineByItselfStaysWhereTheTextBelowItHasNoRoom) {
  const PaperPage edited(programPages("BT /F 5 Tf " + column(10, 90, 0, 9) +
                                          "/T 5 Tf 1 0 0 1 10 32 Tm (Run{this}) Tj /F 5 Tf " + column(10, 22, 9, 3) +
                                          "ET",
                                      "BT /F 5 Tf " + column(10, 90, 12, 14) + "ET"));
  Typed(edited, u"101 goes").Type(kSentence, 2);
  // 109 is the first line below the title, and it has to leave while the title stays.
  EXPECT_EQ(placeOf(edited.page(), u"109"), "");
  EXPECT_NE(placeOf(edited.page(), u"Run{this}"), "");
}

TEST(ProgramFlow, AGroundPartsWithTheProgramOnIt) {
  std::string program = "/T 4 Tf 5 TL 1 0 0 1 10 80 Tm ";
  // Twelve lines, a to l, stand 5 apart from 80 down to 25, on a ground that reaches from 22 to
  // 86.
  for (char name = 'a'; name < 'm'; ++name) program += std::string("(let{") + name + "}%) Tj T* ";
  PdfBuilder pdf = programPages("0.8 g 9 22 92 64 re f 0 g BT /F 5 Tf " + column(10, 305, 0, 36) + program + "ET",
                                "BT /F 5 Tf " + column(10, 305, 36, 48) + "ET");
  // The text starts at 305 here, so the sheet of 110 by 100 from programPages is replaced by a
  // higher one.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 200 327]>>");
  const EditedPage edited(pdf);
  enlarge(edited);
  // Both pages are drawn before typing, as the last two checks compare with them.
  const DrawnPage page(edited.doc(), 2), next(edited.doc(), 2, 1);
  const std::string ground = page.At(247, 65);
  Typed typed(edited, u"101 goes");
  typed.Type(kSentence, 2);
  EXPECT_NE(placeOf(edited.page(), u"let{b}"), "");
  EXPECT_NE(placeOf(edited.page(1), u"let{l}"), "");
  EXPECT_EQ(edited.Colour(247, 65), ground);
  EXPECT_EQ(DrawnPage(edited.doc(), 2, 1).At(247, 790), ground);
  typed.Delete(2 * kSentence.size());
  EXPECT_EQ(page.Difference(DrawnPage(edited.doc(), 2)), 0);
  EXPECT_EQ(next.Difference(DrawnPage(edited.doc(), 2, 1)), 0);
}

// Its lines have gone two by two, and nobody has put it there by hand.
TEST(ProgramFlow, AProgramComesBackFromTheNextColumnAfterSaving) {
  PaperPage edited(pages(
      "0.8 g 9 15 82 21 re f 0 g BT /F 5 Tf " + column(10, 90, 0, 9) +
          "/T 4 Tf 5 TL 1 0 0 1 10 32 Tm (begin{a}%) Tj T* (let{b}%) Tj T* (let{c}%) Tj T* (end{d}%) Tj /F 5 Tf " +
          column(105, 90, 12, 9) + "ET",
      "BT /F 5 Tf " + column(10, 90, 24, 12) + "ET", kBoth));
  const std::string place = placeOf(edited.page(), u"let{c}");
  Typed(edited, u"101 goes").Type(kSentence, 2);
  EXPECT_EQ(placeOf(edited.page(), u"let{c}").substr(0, 3), "105");
  const DrawnPage typed(edited.doc(), 2);
  int dark = 0;
  // Colours are compared as text: black begins with 0 and counts, while the CC of the ground sorts
  // behind 9. Letters hidden below their ground would not be counted.
  for (int x = 105; x < 125; ++x)
    for (int y = 75; y < 95; ++y) dark += typed.At(x, y) < "9";
  EXPECT_GT(dark, 9) << "stands on its ground";
  edited.SaveAndReopen(false);
  // The search text runs across both typed sentences, so the caret lands behind the second and the
  // deletion takes them both.
  Typed(edited, u"typed here by hand. One more sentence was typed here by hand.").Delete(2 * kSentence.size());
  EXPECT_EQ(placeOf(edited.page(), u"let{c}"), place);
}

// Each line is one text with blanks in it, as programs print them.
TEST(ProgramFlow, ALineMoreInAListOfAnswersLeavesThemBesideTheirQuestions) {
  std::string content = "BT /T 5 Tf 6 TL 10 90 Td (Features:) Tj T* ";
  for (const char* question : {"Index:", "Pictures:", "Manual:", "Tests:", "Fonts:"}) {
    std::string text = std::string(2, ' ') + question;
    // Padding to 20 characters lines up the answers: a Courier letter is 3 wide at size 5, so they
    // start at 10 + 60 = 70.
    text.resize(20, ' ');
    content += "(" + text + question[0] + "yes) Tj T* ";
  }
  const EditedPage edited(PdfBuilder::Page(content + "ET", kBoth));
  const std::string first = placeOf(edited.page(), u"Pictures:");
  Typed(edited, u"Pyes").Type(u"\nColours");
  const auto heightOf = [&](istrview word) {
    const std::string place = placeOf(edited.page(), word);
    return place.empty() ? 0 : std::stoi(place.substr(place.find(' ')));
  };
  EXPECT_EQ(placeOf(edited.page(), u"Pictures:"), first);
  // The new line is typed behind an answer, but is expected at the left edge of the questions, one
  // leading of 6 below Pyes.
  EXPECT_EQ(placeOf(edited.page(), u"Colours"),
            first.substr(0, first.find(' ') + 1) + std::to_string(heightOf(u"Pyes") - 6));
  for (const auto& [question, answer] : {std::pair(u"Manual:", u"Myes"), {u"Tests:", u"Tyes"}, {u"Fonts:", u"Fyes"}})
    EXPECT_EQ(heightOf(question), heightOf(answer));
  EXPECT_EQ(heightOf(u"Myes"), heightOf(u"Pyes") - 12);
}

// TeX draws each word of a listing by itself, a whole number of letters apart.
TEST(ProgramFlow, OptionsStayBesideWhatTheyDoWhenAnotherOneComes) {
  std::string content = "BT /F 5 Tf 10 92 Td (These are all of its options:) Tj /T 5 Tf ";
  int y = 84;
  for (const char* option : {"--check", "--output", "--name", "--help", "--version"}) {
    for (const auto& [x, text] : {std::pair(10, std::string(option)), {70, std::string("says ") + option}})
      content += "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + text + ") Tj ";
    y -= 6;
  }
  const EditedPage edited(PdfBuilder::Page(content + "ET", kBoth));
  Typed(edited, u"says --output").Type(u"\n--quiet");
  // The blank belongs to the comparison, as it keeps an x of 100 or more from passing.
  EXPECT_EQ(placeOf(edited.page(), u"--quiet").substr(0, 3), "10 ");
  for (const istrview option : {u"--name", u"--help", u"--version"}) {
    const std::string place = placeOf(edited.page(), option), says = placeOf(edited.page(), u"says " + istr(option));
    EXPECT_EQ(says, "70" + place.substr(place.find(' '))) << istrtoUTF8(option);
  }
}
