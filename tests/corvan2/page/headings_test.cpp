// What is a heading, and how headings of a document are ranked.
#include <gtest/gtest.h>

#include "corvan2/page/basics/labels.h"
#include "corvan2/page/headings.h"
#include "dkd/form/dkbookmark.h"
#include "tests/visual/editedpage.h"

namespace {

constexpr char kFonts[] =
    "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/B<</Type/Font/Subtype/Type1/BaseFont/Helvetica-Bold>>"
    "/I<</Type/Font/Subtype/Type1/BaseFont/Helvetica-Oblique>>>>";

// `length` is where the label ends, and 0 means that the text is no caption. A mark right after
// the number counts, as in "Figure 3:" with 9, but the bar after "Fig. 1" does not, nor does the
// colon after "ábra", where the number comes first.
TEST(Headings, LabelsOfCaptionsAreNoSentences) {
  const struct {
    const char16_t* text;
    std::size_t length;
  } cases[] = {{u"Figure 3: A page", 9},
               {u"Figure 3. A page", 9},
               {u"Table 2", 7},
               {u"Fig. 2.1 Pages", 8},
               {u"Tabelle 4: Preise", 10},
               {u"Рис. 5. Схема", 7},
               {u"TABLE IV", 8},
               {u"tABLE 6. number of deaths", 8},
               {u"3. ábra: Oldal", 7},
               {u"Table A1: Prices", 9},
               {u"Table BR3. Cases", 10},
               {u"Supplemental Table 2. Genes", 21},
               {u"Extended Data Fig. 1 | Cells", 20},
               {u"See Table 2. There", 0},
               {u"Appendix A", 0},
               {u"Figure 3 shows that", 0},
               {u"Figure 3, which is", 0},
               {u"figure 3: a page", 0},
               {u"Figures are nice", 0},
               {u"Table of contents", 0},
               {u"", 0}};
  for (const auto& each : cases) EXPECT_EQ(vnkGetCaptionLabel(each.text), each.length) << istrtoUTF8(each.text);
}

// `depth` counts the parts of the number, and `end` is where the title proper begins, past the dot
// and the space: "3.1.2. Pages" has depth 3 and end 7. Without a number both are 0; a word such as
// "CHAPTER" has depth 1 even when it stands alone.
TEST(Headings, NumbersTellTheDepth) {
  const struct {
    const char16_t* text;
    int depth;
    std::size_t end;
  } cases[] = {{u"3 Pages", 1, 2},          {u"3.1 Pages", 2, 4},     {u"3.1.2. Pages", 3, 7}, {u"A.1 More", 2, 4},
               {u"Chapter 4 Pages", 1, 10}, {u"Anhang B", 1, 8},      {u"IV. Results", 1, 4},  {u"CHAPTER", 1, 7},
               {u"A page", 0, 0},           {u"2024 was good", 0, 0}, {u"Introduction", 0, 0}};
  for (const auto& each : cases) {
    const VNKHeadingNumber number = vnkGetHeadingNumber(each.text);
    EXPECT_EQ(number.depth, each.depth) << istrtoUTF8(each.text);
    EXPECT_EQ(number.end, each.end) << istrtoUTF8(each.text);
  }
}

// A page of text with the titles that `content` shows.
std::string withText(const std::string& content) {
  std::string text = "BT " + content + " /F 5 Tf 6 TL 10 60 Td ";
  for (int i = 0; i < 9; ++i) text += "(This is a line of the text that goes on and on and on and on) Tj T* ";
  return text + "ET";
}

// Writes each heading as its rank, a space, its title and a bar, so "1 1 Large|" is rank 1 with
// the title "1 Large". An empty string means that there are no headings.
std::string headingsOf(DKDoc* doc, const VNKHeadingSources& sources = {}) {
  VNKHeadings found;
  EXPECT_EQ(vnkDocFindHeadings(doc, 0, sources, nullptr, found), 0);
  std::string text;
  for (const VNKHeading& heading : found.all) {
    text += std::to_string(heading.rank) + " " + istrtoUTF8(heading.title) + "|";
    // Compares addresses: `Find` has to give back the very element of `found.all`, not an equal
    // one, when asked with the first start of a heading.
    EXPECT_EQ(found.Find(heading.page, heading.starts.front()), &heading);
  }
  EXPECT_EQ(found.Find(0, {1, 1}), nullptr);
  return text;
}

TEST(Headings, AreRankedByLooksNumbersAndBookmarks) {
  const EditedPage edited(PdfBuilder::Page(
      withText("/B 9 Tf 1 0 0 1 10 88 Tm (1 Large) Tj /B 6 Tf 1 0 0 1 10 78 Tm (1.1 Less) Tj 1 0 0 1 10 68 Tm (1.1.1 "
               "Least) Tj 1 0 0 1 0 0 Tm"),
      kFonts));
  // The last two titles share font and size, so only their numbers put one below the other.
  EXPECT_EQ(headingsOf(edited.doc()), "1 1 Large|2 1.1 Less|3 1.1.1 Least|");
  EXPECT_EQ(headingsOf(edited.doc(), {true, true, {"times"}}), "");

  DKDest dest;
  dest.page = 0;
  // The bookmark has the title without its number and still counts for "1.1 Less". That heading
  // rises from rank 2 to 1, and the one below it follows from 3 to 2.
  dkBookmarkAdd(edited.doc(), nullptr, u"Less", dest);
  EXPECT_EQ(headingsOf(edited.doc()), "1 1 Large|1 1.1 Less|2 1.1.1 Least|");
}

TEST(Headings, WhoWroteTheTextBelowIsNone) {
  const auto article = [](const std::string& title, const std::string& writer, int y) {
    // Title and second line are both bold, at 9 and 4, and the text below is as small as the
    // second line. Both articles share this layout, so only the words can tell a writer from "By
    // the sea", which stays a heading of rank 2.
    std::string text = "BT /B 9 Tf 10 " + std::to_string(y) + " Td (" + title + ") Tj /B 4 Tf 0 -8 Td (" + writer +
                       ") Tj /F 4 Tf 5 TL 0 -8 Td ";
    for (int i = 0; i < 4; ++i) text += "(This is a line of the text that goes on and on and on and on) Tj T* ";
    return text + "ET ";
  };
  const EditedPage edited(PdfBuilder::Page(
      article("Apples", "By Anna Berg and Tom Miller", 88) + article("Pears", "By the sea", 42), kFonts));
  EXPECT_EQ(headingsOf(edited.doc()), "1 Apples|1 Pears|2 By the sea|");
}

TEST(Headings, NamesBelowTheTitleOfAPaperAreNone) {
  const auto paper = [](const std::string& below) {
    // The line below the title has the size of the section's heading, 7, but is not bold. Each
    // `Td` is relative: 50 85, then 0 -12 and -40 -14, brings "1 Apples" to 10 59.
    return "BT /F 12 Tf 50 85 Td (On Fruit) Tj /F 7 Tf 0 -12 Td (" + below +
           ") Tj /B 7 Tf -40 -14 Td (1 Apples) Tj /F 5 Tf 6 TL 0 -9 Td (This is a line of the text that goes on and on "
           "and on and on) Tj T* (This is a line of the text that goes on and on and on and on) Tj T* (and ends here.) "
           "Tj ET ";
  };
  // The temporary `EditedPage` lives until the whole expression ends, so its document outlasts the
  // call, and what comes back is a string of its own.
  EXPECT_EQ(headingsOf(EditedPage(PdfBuilder::Page(paper("Anna Berg"), kFonts)).doc()), "1 1 Apples|");
}

TEST(Headings, OfOnePageAreNoTitleUnlessOneStandsAlone) {
  const auto section = [](const std::string& title, int y, const std::string& font = "B") {
    const std::string at = std::to_string(y);
    return "BT /" + font + " 9 Tf 10 " + at + " Td (" + title + ") Tj /F 5 Tf 6 TL 0 -9 Td " +
           "(This is a line of the text that goes on and on and on and on) Tj T* (and ends here.) Tj ET ";
  };
  const EditedPage two(PdfBuilder::Page(section("Apples", 85) + section("Pears", 50), kFonts));
  EXPECT_EQ(headingsOf(two.doc()), "1 Apples|1 Pears|");
  // Both titles are still at size 9 above text at 5, as in the page before. Only the font of the
  // second one changes, and that is enough to leave no heading at all.
  const EditedPage bill(PdfBuilder::Page(section("Due on Friday", 85) + section("Pay now", 50, "F"), kFonts));
  EXPECT_EQ(headingsOf(bill.doc()), "") << "they don't look like each other";
}

// Neither what has no number, set larger than sections, nor an index that is set larger than all.
TEST(Headings, OthersDoNotComeBetweenNumbers) {
  std::string content;
  int y = 270;
  // Each title goes 22 below the last: the seven run from 270 down to 138, well above the body at
  // 60. This is why the page is made 300 high below.
  const auto add = [&](int size, const char* title) {
    content += "/B " + std::to_string(size) + " Tf 1 0 0 1 10 " + std::to_string(y) + " Tm (" + title + ") Tj ";
    y -= 22;
  };
  add(20, "The Manual");
  for (const char* chapter : {"1 Pages", "2 Letters"}) {
    add(12, chapter);
    // `chapter[0]` is a single character, so the rest has to be a `std::string`; added to a plain
    // literal it would move a pointer instead. This makes "1.1 Sizes" and "2.1 Sizes".
    add(8, (chapter[0] + std::string(".1 Sizes")).c_str());
  }
  // Size 10 lies between the chapters at 12 and their sections at 8. It has no number, so it gets
  // rank 2 and chapter 3 keeps rank 1.
  add(10, "Version one");
  add(12, "3 Colours");
  PdfBuilder pdf = PdfBuilder::Page(withText(content + "1 0 0 1 0 0 Tm"), kFonts);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 200 300]>>");
  // Objects are referred to by number, so the order counts: this page has to become 5, as `Kids`
  // says, and the stream added next 6, as its `Contents` says.
  pdf.Add("<</Type/Page/Parent 2 0 R/Resources<<" + std::string(kFonts) + ">>/Contents 6 0 R>>");
  pdf.AddStream("", withText("/B 20 Tf 1 0 0 1 10 90 Tm (Index) Tj 1 0 0 1 0 0 Tm"));
  EXPECT_EQ(headingsOf(EditedPage(pdf).doc()),
            "1 1 Pages|2 1.1 Sizes|1 2 Letters|2 2.1 Sizes|2 Version one|1 3 Colours|1 Index|");
}

TEST(Headings, NamesInLowerCaseAreSomeWhereTheirLookIsKnown) {
  const auto headingsWith = [](const char* second, const char* third) {
    std::string titles = "/B 9 Tf 1 0 0 1 10 97 Tm (Fruit) Tj /B 5 Tf ";
    int y = 88;
    for (const char* title : {"Apples", second, third, "figs"}) {
      titles += "1 0 0 1 10 " + std::to_string(y) + " Tm (" + title + ") Tj ";
      y -= 8;
    }
    // The last title stands at 64. Moving the body down by 6 starts it at 54 instead of 60, which
    // leaves a gap below "figs".
    return headingsOf(EditedPage(PdfBuilder::Page(withText(titles + "1 0 0 1 0 -6 Tm"), kFonts)).doc());
  };
  // The small titles have the size of the text and differ by being bold. With three capitalised
  // ones "figs" is taken along; with "Apples" alone none of the four is, and "Fruit" remains.
  EXPECT_EQ(headingsWith("Pears", "Plums"), "1 Apples|1 Pears|1 Plums|1 figs|");
  EXPECT_EQ(headingsWith("pears", "plums"), "1 Fruit|") << "terms";
}

// Its table has more letters than the rest of a bill, but smaller ones.
TEST(Headings, TextAroundATableIsNone) {
  std::string table = "10 179 180 96 re 100 179 m 100 275 l ",
              texts = "BT /B 9 Tf 1 0 0 1 10 285 Tm (Bill) Tj /F 4 Tf ";
  // Twelve rows of two cells with 33 characters each make 792, against 416 in the eight lines
  // below. Size 4 is thus the most frequent, and the text at 5 is larger than it without being a
  // heading.
  for (int y = 181; y < 275; y += 8) {
    table += "10 " + std::to_string(y - 2) + " m 190 " + std::to_string(y - 2) + " l ";
    for (const char* x : {"12 ", "102 "})
      texts += std::string("1 0 0 1 ") + x + std::to_string(y) + " Tm (work that was done for you in May) Tj ";
  }
  texts += "/F 5 Tf ";
  for (int y = 100; y > 10; y -= 12)
    texts += "1 0 0 1 10 " + std::to_string(y) + " Tm (Please pay what it says above before the end of June) Tj ";
  // The paths are stroked before the text begins, since a text object may not contain operators
  // that build paths.
  PdfBuilder pdf = PdfBuilder::Page(table + "S " + texts + "ET", kFonts);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 300]>>");
  EXPECT_EQ(headingsOf(EditedPage(pdf).doc()), "1 Bill|");
}

// Long tables in small letters are most of the document.
TEST(Headings, SentencesAndPointsAroundTablesAreNone) {
  // All that stands above the table is at size 6 and the cells are at 4, so size cannot decide: of
  // the sentence, the point and "Work", only the last is bold. The doubled backslash leaves the
  // octal escape to the reader of the PDF.
  std::string table = "10 19 180 96 re 100 19 m 100 115 l ",
              texts =
                  "BT /F 6 Tf 1 0 0 1 10 150 Tm (This is said here and goes on to) Tj 0 -8 Td (the next line.) Tj "
                  "0 -10 Td (\\225 A point) Tj /B 6 Tf 0 -8 Td (Work) Tj /F 4 Tf ";
  for (int y = 21; y < 115; y += 8) {
    table += "10 " + std::to_string(y - 2) + " m 190 " + std::to_string(y - 2) + " l ";
    for (const char* x : {"12 ", "102 "})
      texts += std::string("1 0 0 1 ") + x + std::to_string(y) + " Tm (work that was done for you in May) Tj ";
  }
  PdfBuilder pdf = PdfBuilder::Page(table + "S " + texts + "ET", kFonts);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 300]>>");
  EXPECT_EQ(headingsOf(EditedPage(pdf).doc()), "1 Work|");
}

TEST(Headings, SlantedTitlesAreSomeWhereThereAreMany) {
  const auto headingsWith = [](int count) {
    std::string titles = "/B 9 Tf 1 0 0 1 10 97 Tm (Fruit) Tj /I 5 Tf ";
    // The slanted titles stand at 88, 80 and 72 in the size of the text, so only their slant sets
    // them apart. Three are enough to count as headings, two are not.
    for (int i = 0; i < count; ++i)
      titles += "1 0 0 1 10 " + std::to_string(88 - 8 * i) + " Tm (" +
                (i == 0   ? "Apples"
                 : i == 1 ? "Pears"
                          : "Plums") +
                ") Tj ";
    return headingsOf(EditedPage(PdfBuilder::Page(withText(titles + "1 0 0 1 0 0 Tm"), kFonts)).doc());
  };
  EXPECT_EQ(headingsWith(3), "1 Apples|1 Pears|1 Plums|");
  EXPECT_EQ(headingsWith(2), "1 Fruit|") << "names";
}

TEST(Headings, NumbersAndCapitalsTellSomeInTheLettersOfTheText) {
  const auto contract = [](const std::vector<std::string>& titles) {
    std::string text = "BT /F 5 Tf 6 TL 10 90 Td ";
    // Titles have the font and size of the text. The doubled `T*` leaves an empty line on both
    // sides, so a section takes 24 and the titles stand at 90, 66 and 42.
    for (const std::string& title : titles)
      text += "(" + title + ") Tj T* T* (This is a line of the text that goes on and on and on and on) Tj T* T* ";
    return headingsOf(EditedPage(PdfBuilder::Page(text + "ET", kFonts)).doc());
  };
  EXPECT_EQ(contract({"I. PARTIES", "II. PRICE", "III. TERM"}), "1 I. PARTIES|1 II. PRICE|1 III. TERM|");
  EXPECT_EQ(contract({"1. Parties", "2. Price", "3. Term"}), "") << "these may be items";
  // Numbers and capitals are both here too, but a day, a month and a year make a date and no
  // title.
  EXPECT_EQ(contract({"3 MAY 2024", "4 MAY 2024", "5 MAY 2024"}), "");
}

TEST(Headings, ATableOfContentsHasNone) {
  // Both titles are there twice in the same font and size: first with a page number at 150 on
  // their line, then above the text. Each may come out once only.
  const EditedPage edited(PdfBuilder::Page(
      withText("/B 9 Tf 1 0 0 1 10 88 Tm (1 Large) Tj 1 0 0 1 150 88 Tm (1) Tj 1 0 0 1 10 76 Tm (2 Wide) "
               "Tj 1 0 0 1 150 76 Tm (1) Tj 1 0 0 1 10 60 Tm (1 Large) Tj /F 5 Tf 1 0 0 1 10 53 Tm (It "
               "is said here with more letters than pages have numbers.) Tj /B 9 Tf 1 0 0 1 10 43 Tm (2 "
               "Wide) Tj 1 0 0 1 0 0 Tm"),
      kFonts));
  EXPECT_EQ(headingsOf(edited.doc()), "1 1 Large|1 2 Wide|");
}

TEST(Headings, LinesToWriteOnAreNoTableOfContents) {
  for (const char letter : {'_', '.'}) {
    std::string form = "/B 9 Tf 1 0 0 1 10 92 Tm (Trip) Tj /F 5 Tf ";
    int y = 16;
    for (const char* asked : {"Name:", "Class:", "Telephone:"}) {
      // Each word is followed by 22 underscores or dots, which look much like the leaders of a
      // table of contents.
      form += "1 0 0 1 10 " + std::to_string(y) + " Tm (" + asked + " " + std::string(22, letter) + ") Tj ";
      y -= 6;
    }
    // The form stands at 16, 10 and 4, so the body moves up by 15 and runs from 75 to 27, between
    // it and the title.
    EXPECT_EQ(headingsOf(EditedPage(PdfBuilder::Page(withText(form + "1 0 0 1 0 15 Tm"), kFonts)).doc()), "1 Trip|");
  }
}

TEST(Headings, LettersOfAnIndexStandBelowIt) {
  std::string index = "/B 9 Tf 1 0 0 1 10 90 Tm (1 Fruit) Tj 1 0 0 1 100 90 Tm (2 Index) Tj ";
  int y = 80;
  for (const char* letter : {"A", "B", "C", "D"}) {
    // The letters are bold at the size of the entries, 6 above the entry they belong to. Having no
    // number, they go below "2 Index" with rank 2.
    index += "/B 5 Tf 1 0 0 1 100 " + std::to_string(y) + " Tm (" + letter + ") Tj /F 5 Tf 1 0 0 1 100 " +
             std::to_string(y - 6) + " Tm (" + letter + " fruit, 3) Tj ";
    y -= 16;
  }
  const EditedPage edited(PdfBuilder::Page(withText("") + " BT " + index + "ET", kFonts));
  EXPECT_EQ(headingsOf(edited.doc()), "1 1 Fruit|1 2 Index|2 A|2 B|2 C|2 D|");
}

// Neither is taken for a running head, though it comes again at its place, nor for a line of a table of contents.
TEST(Headings, ChaptersMayHaveTheirNumberBelowTheWord) {
  const auto chapter = [](const char* number, const char* title, const char* section) {
    // Word, number and title are three lines at sizes 6, 9 and 9 that have to come out as one
    // heading, "CHAPTER ONE PAGES". The closing `0 -8 Td` adds to the one in `withText`, so the
    // body starts at 52, below the section at 62.
    return withText(std::string("/B 6 Tf 1 0 0 1 10 92 Tm (CHAPTER) Tj /B 9 Tf 1 0 0 1 10 82 Tm (") + number +
                    ") Tj 1 0 0 1 10 72 Tm (" + title + ") Tj /B 7 Tf 1 0 0 1 10 62 Tm (" + section +
                    ") Tj 1 0 0 1 0 0 Tm 0 -8 Td");
  };
  PdfBuilder pdf = PdfBuilder::Page(chapter("ONE", "PAGES", "1.1 Sizes"), kFonts);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R 7 0 R]/Count 3/MediaBox[0 0 200 100]>>");
  const std::string page = "<</Type/Page/Parent 2 0 R/Resources<<" + std::string(kFonts) + ">>/Contents ";
  // Pages and streams are added in turns to get the numbers 5 to 8 that `Kids` and each `Contents`
  // name; a page may refer to a stream that is added after it.
  pdf.Add(page + "6 0 R>>");
  pdf.AddStream("", chapter("TWO", "LETTERS", "2.1 Fonts"));
  pdf.Add(page + "8 0 R>>");
  pdf.AddStream("", chapter("THREE", "COLOURS", "3.1 Greys"));
  EXPECT_EQ(headingsOf(EditedPage(pdf).doc()),
            "1 CHAPTER ONE PAGES|2 1.1 Sizes|1 CHAPTER TWO LETTERS|2 2.1 Fonts|1 CHAPTER THREE COLOURS|2 3.1 Greys|");
}

}  // namespace
