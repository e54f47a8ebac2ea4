#include "corvan2/flow/tree/textcolumns.h"

#include "tests/corvan2/flowingpages.h"

namespace {

// Lines of a column that is as long as a sheet of paper; each third one ends its paragraph.
std::string linesAt(int left, int top, int first, int count, int noted = -1) {
  // Line i shows the number 100 + i: i = 3 reads "103 goes on" and i = 5 reads "105 ends it". T*
  // goes down by the leading that the caller has set with TL.
  std::string content = "1 0 0 1 " + std::to_string(left) + " " + std::to_string(top) + " Tm ";
  for (int i = first; i < first + count; ++i) {
    content += "(" + std::to_string(100 + i) +
               (i % 3 == 2 ? " ends it" : " goes on with words to the end of its li" + std::string(1, 'a' + i % 26));
    // The mark of a note is small and raised. Size and rise are set back before T*, else the lines
    // after it would be small and raised as well.
    content += i == noted ? ") Tj /F 6 Tf 4 Ts (1) Tj 0 Ts /F 10 Tf T* " : ") Tj T* ";
  }
  return content;
}

PdfBuilder papers(const std::string& first, const std::string& second) {
  PdfBuilder pdf = letterPage("BT /F 10 Tf 12 TL " + first + "ET");
  // The page added next becomes object 5 and its content object 6, and both are named here by
  // number. So the page has to be added before its stream.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 595 842]>>");
  pdf.Add(std::string("<</Type/Page/Parent 2 0 R/Contents 6 0 R/Resources<<") + kFonts + ">>>>");
  pdf.AddStream("", "BT /F 10 Tf 12 TL " + second + "ET");
  return pdf;
}

// With a leading of 12, sixty lines reach from 776 down to 776 - 59 * 12 = 68.
constexpr int kLeft = 57, kRight = 308, kTop = 776, kLines = 60;

}  // namespace

TEST(TextColumns, GoOnInTheNextOneAndOnTheNextPageAndComeBack) {
  // The first page has 100 to 159 on the left and 160 to 219 on the right, the second 220 to 279
  // and 280 to 309. Only the last column has white below it.
  EditedPage edited(papers(linesAt(kLeft, kTop, 0, kLines) + linesAt(kRight, kTop, kLines, kLines),
                           linesAt(kLeft, kTop, 2 * kLines, kLines) + linesAt(kRight, kTop, 3 * kLines, 30)));
  const DrawnPage first(edited.doc(), 2), second(edited.doc(), 2, 1);
  const std::string right = placeOf(edited.page(), u"160"), next = placeOf(edited.page(1), u"220");
  Typed(edited, u"103 goes").Type(istr(kSentence) + istr(kSentence));
  // 157 to 159 are one paragraph, which now heads the right column; in the same way 217 to 219
  // leave the right column for the next page.
  EXPECT_EQ(placeOf(edited.page(), u"157"), right);
  EXPECT_EQ(placeOf(edited.page(1), u"217"), next);
  edited.SaveAndReopen(false);
  // The document was opened again, so the end of the typed text is looked up anew and deleted from
  // there.
  Typed again(edited, u"by hand. One more sentence was typed here by hand.");
  again.Delete(2 * kSentence.size());
  EXPECT_EQ(placeOf(edited.page(), u"160"), right);
  EXPECT_EQ(first.Difference(DrawnPage(edited.doc(), 2)), 0);
  EXPECT_EQ(second.Difference(DrawnPage(edited.doc(), 2, 1)), 0);
}

// The first column begins with a caption, which doesn't keep the text behind it.
TEST(TextColumns, EndBeforeAPageThatHasOthers) {
  // The caption takes the first line of its column, so the text begins at 764 and has 59 lines,
  // which again end at 68.
  const std::string caption = "1 0 0 1 57 776 Tm (Figure 1: The harbour) Tj ";
  PdfBuilder pdf = papers(caption + linesAt(kLeft, kTop - 12, 0, kLines - 1) + linesAt(kRight, kTop, kLines, kLines),
                          linesAt(kLeft, kTop, 2 * kLines, kLines) + linesAt(kRight, kTop, 3 * kLines, kLines - 12));
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R 7 0 R]/Count 3/MediaBox[0 0 595 842]>>");
  pdf.Add(std::string("<</Type/Page/Parent 2 0 R/Contents 8 0 R/Resources<<") + kFonts + ">>>>");
  // Small print in three columns, numbered from 400 so that no number occurs twice.
  pdf.AddStream("", "BT /F 6 Tf 8 TL " + linesAt(57, kTop, 300, 80) + linesAt(230, kTop, 380, 80) +
                        linesAt(403, kTop, 460, 80) + "ET");
  const EditedPage edited(pdf);
  const DrawnPage second(edited.doc(), 2, 1), third(edited.doc(), 2, 2);
  const std::string next = placeOf(edited.page(1), u"220");
  Typed typed(edited, u"103 goes");
  typed.Type(istr(kSentence) + istr(kSentence));
  // The last column of the second page has 48 lines where 60 fit, so what comes over finds room
  // there and the third page keeps its picture.
  EXPECT_EQ(placeOf(edited.page(1), u"217"), next);
  EXPECT_EQ(third.Difference(DrawnPage(edited.doc(), 2, 2)), 0);
  typed.Delete(2 * kSentence.size());
  EXPECT_EQ(second.Difference(DrawnPage(edited.doc(), 2, 1)), 0);
}

// A line goes with its note, and the rule above that comes along.
TEST(TextColumns, TakeTheirFootnotesAlong) {
  // Paths can't be drawn inside a text object. So the note ends that of papers(), draws its rule
  // and begins a new one, which papers() ends.
  const std::string note = "ET 0.5 w 57 76 m 150 76 l S BT /F 8 Tf 1 0 0 1 57 66 Tm (1 Told by a friend.) Tj ";
  PdfBuilder pdf = papers(linesAt(kLeft, kTop, 0, 57, 56) + note, linesAt(kLeft, kTop, 57, 30));
  const EditedPage edited(pdf);
  const DrawnPage first(edited.doc(), 2), second(edited.doc(), 2, 1);
  const std::string place = placeOf(edited.page(), u"Told by");
  Typed typed(edited, u"103 goes");
  typed.Type(istr(kSentence) + istr(kSentence) + istr(kSentence));
  // placeOf gives an empty string for words that aren't on the page.
  EXPECT_EQ(placeOf(edited.page(), u"156"), "");
  EXPECT_EQ(placeOf(edited.page(), u"Told by"), "");
  EXPECT_NE(placeOf(edited.page(1), u"Told by"), "");
  typed.Delete(3 * kSentence.size());
  EXPECT_EQ(placeOf(edited.page(), u"Told by"), place);
  EXPECT_LE(first.Difference(DrawnPage(edited.doc(), 2)), 3);
  EXPECT_LE(second.Difference(DrawnPage(edited.doc(), 2, 1)), 3);
}

TEST(TextColumns, AreNoneBesideATranslation) {
  constexpr const char *kGerman =
                           "(Das Bad ist nicht an allen Tagen offen und es) Tj T* "
                           "(wird von uns auch oft in der Nacht geputzt) Tj T* ",
                       *kEnglish =
                           "(The pool is not open on all of the days and it) Tj T* "
                           "(is often cleaned by us in the night once more) Tj T* ";
  // Both calls lay out twelve lines on either side at the same heights, so only the words can make
  // the difference.
  const auto countColumns = [](const char* left, const char* right) {
    std::string content = "BT /F 10 Tf 14 TL 1 0 0 1 50 767.5 Tm ";
    for (int i = 0; i < 6; ++i) content += left;
    content += "1 0 0 1 310 767.5 Tm ";
    for (int i = 0; i < 6; ++i) content += right;
    const EditedPage page(letterPage(content + "ET"));
    return vnkPageReadColumns(page.page()).columns.size();
  };
  EXPECT_EQ(countColumns(kGerman, kEnglish), 0);
  EXPECT_EQ(countColumns(kGerman, kGerman), 2);
}

// White between two paragraphs goes where one of them begins a column, and is there again when text comes above it.
TEST(TextColumns, KeepTheWhiteBetweenParagraphs) {
  const auto paragraphsAt = [](int left, int first, int count) {
    // Paragraphs begin 42 points apart and have 24 from their first baseline to their last, which
    // leaves 18 to the next one instead of 12.
    std::string content;
    for (int i = 0; i < count; ++i) content += linesAt(left, kTop - 42 * i, first + 3 * i, 3);
    return content;
  };
  const EditedPage edited(papers(paragraphsAt(kLeft, 0, 17) + paragraphsAt(kRight, 51, 17),
                                 paragraphsAt(kLeft, 102, 17) + paragraphsAt(kRight, 153, 6)));
  Typed(edited, u"103 goes").Type(kSentence, 8);
  const auto heightOf = [&edited](istrview word) {
    const std::string place = placeOf(edited.page(), word);
    return std::stoi(place.substr(place.find(' ')));
  };
  // 151 began the right column at first, with 150 at the foot of the left one. Now 150 stands
  // above it, with the 18 points between them.
  EXPECT_EQ(placeOf(edited.page(), u"151").substr(0, 3), "308");
  EXPECT_EQ(heightOf(u"150") - heightOf(u"151"), 18) << "from the last line of one to the next one";
}

// On an only page columns are full that end together at its foot. Who wrote the text stands beside it, in small print.
TEST(TextColumns, GoOnBesideSmallPrintAndBelowAnInitial) {
  // The print sets a leading of 8, so 12 has to be set again before linesAt is used.
  const std::string print =
      "/F 7 Tf 8 TL 1 0 0 1 36 700 Tm (Ann Example) Tj 1 0 0 1 36 86 Tm (Ann Example is) Tj T* "
      "(an economist) Tj T* (in the office.) Tj ";
  EditedPage edited(
      letterPage("BT /F 20 Tf 1 0 0 1 120 740 Tm (All that is new in the world this year) Tj /F 9 Tf 1 0 0 1 400 39 Tm "
                 "(Monthly Review) Tj " +
                 print +
                 "/F 10 Tf 12 TL /F 36 Tf 1 0 0 1 120 676 Tm (T) Tj /F 10 Tf 1 0 0 1 145 700 Tm (his is "
                 "where the text of it begins) Tj 1 0 0 1 145 688 Tm (and it goes on with some words) Tj 1 "
                 "0 0 1 145 676 Tm (beside its large initial letter) Tj " +
                 linesAt(120, 664, 0, 50) + linesAt(360, 700, 50, 53) + "ET"));
  const std::string right = placeOf(edited.page(), u"150"), left = placeOf(edited.page(), u"economist");
  Typed(edited, u"103 goes").Type(istr(kSentence) + istr(kSentence));
  // Both columns end at 76: 664 - 49 * 12 and 700 - 52 * 12. Two lines go over to the right, which
  // is full too, so its end needs a second page.
  EXPECT_EQ(placeOf(edited.page(), u"148"), right);
  EXPECT_EQ(placeOf(edited.page(), u"economist"), left);
  EXPECT_EQ(dkDocGetPageCount(edited.doc()), 2);
}
