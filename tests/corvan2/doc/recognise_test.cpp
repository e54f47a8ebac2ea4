// Scans get their text, and nothing else of them changes.
#include <chrono>
#include <cstdlib>

#include "corvan2/doc/recognise/vnkrecognise.h"
#include "corvan2/doc/replace/deletetext.h"
#include "corvan2/doc/replace/vnkreplace.h"
#include "corvan2/flow/frames/showstory.h"
#include "corvan2/flow/textboxes.h"
#include "corvan2/page/vnkpagetext.h"
#include "dkd/content/dkimageinfo.h"
#include "dkd/document/dkimagepage.h"
#include "dkd/document/dklayoutinfo.h"
#include "dkd/edit/dknewtext.h"
#include "dkd/edit/dktledit.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/visual/dktreeedit.h"
#include "global/vnkfile.h"
#include "global/vnkprogress.h"
#include "rip/ripfile.h"
#include "tests/visual/editedpage.h"

namespace {

// A page of 200 by 100 points becomes a picture of about 833 by 417 pixels, the size that the
// made-up reading below gives for its page.
constexpr double kDotsPerInch = 300;

// The lines stand at 80, 66, 52 and 38: TL sets the 14 points between them, and each ' operator
// moves down by that before it shows its words. Tests that look for boxes or draw over the words
// rely on these places.
EditedPage printedPage() {
  return EditedPage(
      PdfBuilder::Page("BT /F 8 Tf 14 TL 20 80 Td (Five judges from Quebec were brown) Tj (A table lay quietly in the "
                       "room) ' (while nobody asked for more paper) ' (because the other printer stood) ' ET",
                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
}

// Renders the printed page to a PNG and makes a page of it, so that the words are only pixels. The
// same resolution goes into the scale and into the file; that gives the scan the size of the
// print, and places on both can be compared in points.
std::unique_ptr<DKDoc> scan(const EditedPage& printed) {
  const TempFolder folder;
  RipParams params;
  params.page = printed.page();
  params.scaleX = params.scaleY = kDotsPerInch / 72;
  RipImageFile file;
  file.path = folder.file("scan.png");
  file.dotsPerInch = kDotsPerInch;
  EXPECT_EQ(ripRenderImage(params, file), 0);
  std::unique_ptr<DKDoc> doc = dkDocCreate(1, 1);
  EXPECT_EQ(dkDocAddFileAsPage(doc.get(), file.path, true), 0);
  return doc;
}

std::string textOf(DKDoc* doc) {
  return istrtoUTF8(vnkPageGetText(dkDocGetPage(doc, 0)).text);
}

// Puts invisible words over page 0. The count is filled in even when an error is returned, so
// callers check the error first.
int recognise(DKDoc* doc, int& count) {
  VNKRecognition recognition;
  recognition.codes = "eng";
  recognition.pages = {0};
  const int error = vnkDocRecognise(doc, recognition, nullptr);
  count = recognition.recognised;
  return error;
}

}  // namespace

TEST(Recognise, WordsLieInvisiblyOverThePrintedOnesHoweverThePageIsTurned) {
  const EditedPage printed = printedPage();
  const DKPageText wanted = vnkPageGetText(printed.page());
  for (int turn = 0; turn < 4; ++turn) {
    SCOPED_TRACE(turn);
    const std::unique_ptr<DKDoc> doc = scan(printed);
    dkPageSetRotation(dkDocGetPage(doc.get(), 0), turn);
    // Drawn after the page is turned and before anything is recognised, so that the words alone
    // could make a difference.
    const DrawnPage before(doc.get(), 1);
    int pages = 0;
    ASSERT_EQ(recognise(doc.get(), pages), 0);
    EXPECT_EQ(pages, 1);
    EXPECT_EQ(before.Difference(DrawnPage(doc.get(), 1)), 0);
    const DKPageText text = vnkPageGetText(dkDocGetPage(doc.get(), 0));
    // Each of these words is printed once, and they are spread over all four lines.
    for (const char16_t* word : {u"Quebec", u"table", u"paper", u"stood"}) {
      SCOPED_TRACE(istrtoUTF8(word));
      const std::vector<DKTextRange> found = dkPageTextFind(text, {word});
      ASSERT_EQ(found.size(), 1u);
      const Rect box = dkPageTextGetBoxes(text, found[0])[0];
      // The boxes are compared with those of the print that was never turned. The text must
      // therefore lie in the page's own coordinates, whatever its rotation is.
      const Rect print = dkPageTextGetBoxes(wanted, dkPageTextFind(wanted, {word})[0])[0];
      EXPECT_NEAR(box.left, print.left, 1.5);
      EXPECT_NEAR(box.right, print.right, 1.5);
      EXPECT_NEAR((box.top + box.bottom) / 2, (print.top + print.bottom) / 2, 1.5);
    }
  }
}

// They don't tell how they are turned, but upside down they are no words.
TEST(Recognise, AFewWordsOnTheirHeadAreRead) {
  const std::unique_ptr<DKDoc> doc = scan(
      EditedPage(PdfBuilder::Page("BT /F 12 Tf 14 TL 20 60 Td (Five brown judges) Tj (quietly asked for paper) ' ET",
                                  "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>")));
  // Two quarter turns put the page on its head, while the picture in it stays as it was. The whole
  // text is compared, so nothing misread upside down may be left beside the right words.
  dkPageSetRotation(dkDocGetPage(doc.get(), 0), 2);
  int pages = 0;
  ASSERT_EQ(recognise(doc.get(), pages), 0);
  EXPECT_EQ(textOf(doc.get()), "Five brown judges quietly asked for paper");
}

// As it happens in narrow columns. The first reading of the page is given: "27." of "27.86", then two words that have
// all their print, one before a rule and one before the next column, and would be read rightly if they were read again.
TEST(Recognise, AWordThatWasCutIsReadAgainAndNoOther) {
  const std::unique_ptr<DKDoc> doc = scan(EditedPage(
      PdfBuilder::Page("BT /F 12 Tf 24 TL 20 76 Td (Apples) Tj 100 0 Td (27.86) Tj -100 -24 Td (Milk) Tj 100 "
                       "0 Td (1.55) Tj -100 -24 Td (Bread) Tj 100 0 Td (1.40) Tj 29 0 Td (each) Tj ET "
                       "147 40 m 147 70 l S",
                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>")));
  // Writes one word as a line of hOCR, in pixels from the upper edge, while the arguments are
  // points from the lower one. For "27." the left edge 120 becomes 500, and the base 76 lies 24
  // points from the top, which is pixel 100.
  const auto word = [](double left, double right, double base, const char* text) {
    constexpr double kPixels = kDotsPerInch / 72;
    const auto pixel = [](double points) { return std::to_string(std::lround(points * kPixels)) + ' '; };
    const std::string box = "bbox " + pixel(left) + pixel(100 - base - 9) + pixel(right) + pixel(100 - base);
    return "<span class='ocr_line' title='" + box + "; baseline 0 0; x_size 46'><span class='ocrx_word' title='" + box +
           "; x_wconf 95'>" + text + "</span></span>";
  };
  const TempFolder folder;
  // A script that stands in front of the real tesseract. It answers the reading of the whole page,
  // which is called with --psm 1, with fixed words; the blank after the 1 keeps modes such as 10
  // or 11 from matching. Any other call goes to the real program. The script cuts its own folder
  // off PATH before that, as it would otherwise start itself again and again.
  const std::string path = folder.write(
      "tesseract",
      "#!/bin/sh\ncase \"$*\" in *'--psm 1 '*) cat <<END\n<div class='ocr_page' title='bbox 0 0 833 417'>" +
          word(20, 58, 76, "Apples") + word(120, 137, 76, "27.") + word(20, 41, 52, "Milk") +
          word(120, 144, 52, "whole") + word(20, 52, 28, "Bread") + word(120, 144, 28, "too") +
          word(149, 175, 28, "each") + "</div>\nEND\n;; *) PATH=${PATH#*:} exec tesseract \"$@\";; esac\n");
  // The shell and the system find a program in PATH only if it may be executed.
  std::filesystem::permissions(path, std::filesystem::perms::owner_all);
  // Kept as a copy, since the pointer from getenv need not survive the setenv that follows.
  const std::string before = std::getenv("PATH");
  setenv("PATH", (folder.path().string() + ':' + before).c_str(), 1);
  int pages = 0;
  const int error = recognise(doc.get(), pages);
  // PATH is put back before the first ASSERT. A failed ASSERT leaves the test at once, and the
  // tests after it would then find the script instead of tesseract.
  setenv("PATH", before.c_str(), 1);
  ASSERT_EQ(error, 0);
  const DKPageText text = vnkPageGetText(dkDocGetPage(doc.get(), 0));
  // "whole" and "too" are given where 1.55 and 1.40 are printed. They are wrong on purpose: a
  // second reading would turn them into the amounts, so finding them shows that there was none.
  for (const char16_t* kept : {u"Apples", u"Milk", u"whole", u"Bread", u"too", u"each"})
    EXPECT_EQ(dkPageTextFind(text, {kept}).size(), 1U) << istrtoUTF8(kept);
  const std::vector<DKTextRange> amount = dkPageTextFind(text, {u"27.86"});
  ASSERT_EQ(amount.size(), 1U) << istrtoUTF8(text.text);
  const Rect box = dkPageTextGetBoxes(text, amount[0])[0];
  EXPECT_NEAR(box.left, 120, 1.5);
  // The first reading ended at 137. Four digits and a point of Helvetica at size 12 take 30
  // points, so the whole amount ends at 150.
  EXPECT_NEAR(box.right, 150, 1.5);
  EXPECT_NEAR((box.top + box.bottom) / 2, 80, 2);
}

TEST(Recognise, HiddenTextIsReplacedAndVisibleTextIsNotReadAgain) {
  const std::unique_ptr<DKDoc> doc = scan(printedPage());
  DKPage* page = dkDocGetPage(doc.get(), 0);
  DKFont* font = dkDocGetDefaultFont(doc.get());
  DKText *hidden = nullptr, *covered = nullptr, *visible = nullptr;
  ASSERT_EQ(dkPageInsertText(page, {20, 20}, font, 8, u"hidden", hidden), 0);
  ASSERT_EQ(dkPageInsertText(page, {50, 50}, font, 8, u"covered", covered), 0);
  ASSERT_EQ(dkPageInsertText(page, {120, 15}, font, 8, u"visible", visible), 0);
  // Mode 3 draws neither fill nor outline. The other way of hiding is the next line, where the
  // text goes behind the picture of the scan.
  hidden->mode = 3;
  ASSERT_EQ(dkVisListSendToBack(page, {covered}), 0);
  std::vector<int> pages;
  ASSERT_EQ(vnkDocFindHiddenText(doc.get(), {0}, nullptr, pages), 0);
  EXPECT_EQ(pages, std::vector{0});
  std::string first;
  // The second run meets the invisible words of the first one. It must replace them, or each word
  // would be there twice.
  for (int run = 0; run < 2; ++run) {
    int count = 0;
    ASSERT_EQ(recognise(doc.get(), count), 0);
    const std::string text = textOf(doc.get());
    EXPECT_EQ(text.find("hidden"), std::string::npos);
    EXPECT_EQ(text.find("covered"), std::string::npos);
    EXPECT_NE(text.find("visible"), std::string::npos);
    // The first and the last place are the same only if the word occurs once. It would occur twice
    // if it were also read from the drawn page.
    EXPECT_EQ(text.find("visible"), text.rfind("visible"));
    EXPECT_NE(text.find("judges"), std::string::npos);
    if (run > 0) {
      EXPECT_EQ(text, first);
    }
    first = text;
  }
}

TEST(Recognise, PagesWithoutPicturesAreLeftAndStopKeepsWhatIsDone) {
  const EditedPage printed = printedPage();
  int count = 0;
  ASSERT_EQ(recognise(printed.doc(), count), 0);
  EXPECT_EQ(count, 0);
  EXPECT_FALSE(dkPageIsChanged(printed.page()));

  const std::unique_ptr<DKDoc> doc = scan(printed);
  VNKRecognition recognition;
  recognition.codes = "eng";
  recognition.pages = {0};
  VNKProgress progress;
  int asked = 0;
  // The first five questions are answered with no, and from the sixth on the answer is yes, so the
  // stop comes while the work is going on.
  progress.SetCallbacks({.status = {}, .percent = {}, .cancel = [&asked] { return ++asked > 5; }});
  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(vnkDocRecognise(doc.get(), recognition, &progress), VNK_CANCEL);
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(1500)) << "with drawing the page";
  // A stop must not leave pictures behind in the temporary folder, nor half a reading on the page.
  EXPECT_TRUE(vnkListFiles(vnkTmpDir(), "*.bmp", true).empty());
  EXPECT_EQ(textOf(doc.get()), "");
}

// Like recognise, but the words become visible letters and their print is taken out of the
// picture.
static int makeEditable(DKDoc* doc) {
  VNKRecognition recognition;
  recognition.codes = "eng";
  recognition.editable = true;
  recognition.pages = {0};
  return vnkDocRecognise(doc, recognition, nullptr);
}

TEST(Recognise, APictureWithNothingElseGoes) {
  for (const bool line : {false, true}) {
    const std::string drawing = line ? "20 20 m 60 20 l S " : "";
    const EditedPage printed(PdfBuilder::Page(
        drawing +
            "BT /F 8 Tf 14 TL 20 80 Td (Five judges from Quebec were brown) Tj (A table lay quietly in the room) ' ET",
        "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
    const std::unique_ptr<DKDoc> doc = scan(printed);
    ASSERT_EQ(makeEditable(doc.get()), 0);
    EXPECT_NE(textOf(doc.get()).find("judges from Quebec"), std::string::npos);
    // Once the words are taken out, the picture shows bare paper and goes. With the line from 20
    // to 60 it still shows something and has to stay.
    EXPECT_EQ(dkPageGetImageArray(dkDocGetPage(doc.get(), 0), true).size(), line ? 1U : 0U);
  }
}

TEST(Recognise, LettersTakeThePlaceOfThePrintedOnesAndTheRestStays) {
  // Grey paper with a blue line under dark red words.
  const EditedPage printed(
      PdfBuilder::Page("0.9 g 0 0 200 100 re f 0 0 1 rg 20 20 160 2 re f 0.6 0 0 rg BT /F 8 Tf 14 TL 20 80 Td (Five "
                       "judges from Quebec were brown) Tj (A table lay quietly in the room) ' (while nobody asked for "
                       "more paper) ' ET",
                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
  const std::unique_ptr<DKDoc> doc = scan(printed);
  ASSERT_EQ(makeEditable(doc.get()), 0);
  EXPECT_NE(textOf(doc.get()).find("judges from Quebec"), std::string::npos);
  int letters = 0;
  // Collected first and removed later, because the walk through the tree needs the current object
  // to find the next one.
  std::vector<DKVisual*> texts;
  DKGroup* root = dkPageGetContent(dkDocGetPage(doc.get(), 0))->root;
  for (DKVisual* each = root; each; each = dkVisGetNextInTree(each, root)) {
    if (each->kind != DKVisualKind::Text) continue;
    texts.push_back(each);
    const auto* text = static_cast<const DKText*>(each);
    letters += text->mode == 0;
    EXPECT_NEAR(text->size, 8, 1);
    const DKRGB ink = text->gstate->fill.rgb();
    // The ink is 0.6 red without blue. A difference above 0.3 rules out black letters and leaves
    // room for what the scan does to the colour.
    EXPECT_GT(ink.r, ink.b + 0.3F);
  }
  EXPECT_GT(letters, 12);
  for (DKVisual* text : texts) dkPageRemoveVisObject(dkDocGetPage(doc.get(), 0), text);
  // Without them there is the paper, to the last point, and the line.
  const DrawnPage drawn(doc.get(), 3);
  for (double x = 18; x < 182; x += 0.5) {
    // This strip is where the first line of words was. Grey 0.9 is 229.5 of 255, so it may be
    // rounded to E5 or E6.
    for (double y = 77; y < 90; y += 0.5)
      ASSERT_TRUE(drawn.At(x, y) == "E6E6E6" || drawn.At(x, y) == "E5E5E5") << x << ' ' << y;
  }
  // The line reaches from 20 to 22, and 21 is its middle.
  EXPECT_EQ(drawn.At(100, 21), "0000FF");
}

// Rules right beside the words of a table are no part of their letters, on a scan that lies a little askew, either.
TEST(Recognise, WordsBetweenRulesKeepTheirSize) {
  // The matrix turns everything clockwise by 0.4 degrees: over 180 points a rule sinks by about
  // 1.3. It is also moved up by 1.
  std::string content = "q 0.99998 -0.00698 0.00698 0.99998 0 1 cm 0.5 w BT /F 8 Tf ";
  // Tm sets each place anew instead of adding to the last one. Words begin 2 points to the right
  // of a rule and stand 6 above one.
  for (const auto& [y, item, price] :
       {std::tuple{82, "Chairs", "480.00"}, {62, "Desks", "920.00"}, {42, "Lamps", "135.50"}})
    content += "1 0 0 1 22 " + std::to_string(y) + " Tm (" + item + ") Tj 1 0 0 1 102 " + std::to_string(y) + " Tm (" +
               price + ") Tj ";
  content +=
      "ET 20 36 m 20 96 l 100 36 m 100 96 l 180 36 m 180 96 l 20 36 m 180 36 l 20 56 m 180 56 l 20 76 m 180 76 l "
      "20 96 m 180 96 l S Q";
  const EditedPage printed(PdfBuilder::Page(content, "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
  const std::unique_ptr<DKDoc> doc = scan(printed);
  ASSERT_EQ(makeEditable(doc.get()), 0);
  const DKGroup* root = dkPageGetContent(dkDocGetPage(doc.get(), 0))->root;
  int words = 0;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    if (each->kind != DKVisualKind::Text) continue;
    // The rows are 20 points high. If a rule counted as part of a word, the word would seem much
    // taller and get a larger size than 8.
    EXPECT_NEAR(static_cast<const DKText*>(each)->size, 8, 1);
    ++words;
  }
  EXPECT_GE(words, 6);
}

// The words of both fonts are about as wide; only their strokes tell them apart.
TEST(Recognise, LettersAreAsWideAndOfTheSameKindHoweverThePageLies) {
  for (const auto& [printedFont, wanted] :
       {std::pair{"Helvetica", "LiberationSans"}, {"Times-Roman", "LiberationSerif"}}) {
    const EditedPage printed(PdfBuilder::Page(
        "BT /F 10 Tf 14 TL 12 80 Td (Five judges to conversion up on it) Tj (in an oblong container to go) ' ET",
        std::string("/Font<</F<</Type/Font/Subtype/Type1/BaseFont/") + printedFont + ">>>>"));
    // Only the turned pages are tried here.
    for (int turn = 1; turn < 4; ++turn) {
      SCOPED_TRACE(printedFont + std::to_string(turn));
      const std::unique_ptr<DKDoc> doc = scan(printed);
      DKPage* page = dkDocGetPage(doc.get(), 0);
      dkPageSetRotation(page, turn);
      ASSERT_EQ(makeEditable(doc.get()), 0);
      const DKGroup* root = dkPageGetContent(page)->root;
      int letters = 0;
      for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
        if (each->kind != DKVisualKind::Text) continue;
        const auto* text = static_cast<const DKText*>(each);
        // Liberation Sans and Liberation Serif have the widths of Helvetica and Times, so the
        // choice must follow the kind of print.
        EXPECT_EQ(text->font->wish().name, wanted);
        // Letters of a wrong width would have to be squeezed to fit over the print. Turned pages
        // must not lead to that.
        EXPECT_GT(text->scale, 0.8);
        letters += text->mode == 0;
      }
      EXPECT_GT(letters, 10);
    }
  }
}

TEST(Recognise, WhoSignedAcrossAWordKeepsTheInk) {
  const EditedPage printed(
      PdfBuilder::Page("BT /F 8 Tf 14 TL 20 80 Td (Five judges from Quebec were brown) Tj (A table lay quietly in the "
                       "room) ' (while nobody asked for more paper) ' ET 0.1 0.2 0.7 RG 1 w 46 85 m 46 74 l S",
                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
  const std::unique_ptr<DKDoc> doc = scan(printed);
  ASSERT_EQ(makeEditable(doc.get()), 0);
  EXPECT_NE(textOf(doc.get()).find("asked for more"), std::string::npos);
  const DrawnPage drawn(doc.get(), 3);
  // The stroke at 46 crosses "judges", which reaches from about 37 to 61. Colours are hex strings
  // and compare from the left, so this looks at red: the ink of 0.1 is near 1A, while white paper
  // begins with FF.
  for (double y = 75; y < 84; y += 0.5) EXPECT_LT(drawn.At(46, y), "60") << y;
}

// The new word is seen, and its picture no longer shows the old one. The scan can lie a little askew, and a rule below
// the words stays.
TEST(Recognise, ARecognisedWordIsReplacedWhereItIsSeen) {
  // The second matrix turns the page clockwise by one degree and lifts it by 3 points.
  for (const char* place : {"1 0 0 1 0 0", "0.99985 -0.01745 0.01745 0.99985 0 3"}) {
    SCOPED_TRACE(place);
    const EditedPage printed(PdfBuilder::Page(
        std::string(place) +
            " cm BT /F 8 Tf 14 TL 20 80 Td (Five judges from Quebec were brown) Tj (A table lay quietly in the room) ' "
            "0 -26 Td (Nobody asked for more paper) Tj ET 20 34 150 1 re f",
        "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
    const std::unique_ptr<DKDoc> doc = scan(printed);
    int pages = 0;
    ASSERT_EQ(recognise(doc.get(), pages), 0);
    DKPage* page = dkDocGetPage(doc.get(), 0);
    const DrawnPage before(doc.get(), 3);
    // Reads the page anew on each call, since boxes from before an edit no longer hold. A lambda
    // that returns a value can't use ASSERT, so a missing word is reported and gives an empty box.
    const auto boxOf = [page](const char16_t* word) {
      const DKPageText text = vnkPageGetText(page);
      const std::vector<DKTextRange> found = dkPageTextFind(text, {word});
      EXPECT_EQ(found.size(), 1U) << istrtoUTF8(word) << " in " << istrtoUTF8(text.text);
      return found.empty() ? Rect() : dkPageTextGetBoxes(text, found[0])[0];
    };
    const Rect old = boxOf(u"Quebec");
    VNKReplaceWhat what{{u"Quebec"}, u"Oslo"};
    DKReplaceCount count;
    ASSERT_EQ(vnkPageReplaceText(page, what, count), 0);
    EXPECT_EQ(count.replaced, 1);
    EXPECT_EQ(count.scanned, 0);
    const DKPageText text = vnkPageGetText(page);
    const std::vector<DKTextRange> found = dkPageTextFind(text, {u"judges from Oslo were"});
    ASSERT_EQ(found.size(), 1U) << istrtoUTF8(text.text);
    // The match begins with "judges", so it is the owner of that word which is looked at: it must
    // be visible text now, no longer mode 3.
    EXPECT_EQ(text.owners[found[0].first]->mode, 0);
    EXPECT_NEAR(text.owners[found[0].first]->size, 8, 0.8);
    EXPECT_NEAR(boxOf(u"Oslo").left, old.left, 2);
    const std::vector<DKTextRange> marked = dkPageTextFind(text, {u"asked for more"});
    ASSERT_EQ(marked.size(), 1U);
    const DrawnPage after(doc.get(), 3);
    // The strip from 28 to 48 holds the third line and the rule below it. Replacing a word further
    // up must not touch a single point there.
    for (double x = 10; x < 190; ++x)
      for (double y = 28; y < 48; ++y) ASSERT_EQ(after.At(x, y), before.At(x, y)) << x << ' ' << y;
    // The box is taken before the words are deleted, because its old place has to be empty
    // afterwards.
    const Rect paper = boxOf(u"paper");  // it moves to the left
    // The text that was read after the replacement still fits, as the page has only been drawn
    // since.
    ASSERT_EQ(vnkPageDeleteText(page, text, marked[0]), 0);
    EXPECT_NE(textOf(doc.get()).find("Nobody paper"), std::string::npos) << textOf(doc.get());
    const DrawnPage deleted(doc.get(), 3);
    for (double x = paper.left; x < paper.right; x += 0.5)
      ASSERT_GT(deleted.At(x, (paper.top + paper.bottom) / 2), "F0");
    std::vector<DKVisual*> letters;
    for (DKVisual* each = dkPageGetContent(page)->root->first; each; each = each->next)
      if (each->kind == DKVisualKind::Text) letters.push_back(each);
    for (DKVisual* each : letters) dkPageRemoveVisObject(page, each);
    const DrawnPage picture(doc.get(), 3);
    // With all letters gone, only the picture is left. Where "Quebec" was printed it must show
    // paper; the comparison with F0 again looks at red first.
    for (double x = old.left; x < old.right; x += 0.5)
      for (double y = old.bottom + 1; y < old.top - 1; y += 0.5) ASSERT_GT(picture.At(x, y), "F0") << x << ' ' << y;
  }
}

// A frame so narrow that it parts words within: no blank stays of such a line when the word is corrected.
TEST(Correction, AWordOverSeveralLinesIsSetAnew) {
  const EditedPage edited(PdfBuilder::Page(""));
  DKTLSelection at;
  ASSERT_EQ(vnkPageNewTextBox(edited.page(), {90, 50, 50, 66}, dkDocGetDefaultFont(edited.doc()), 10, u"m", at), 0);
  ASSERT_EQ(dkTLInsertText(at, u"mmmmmm"), 0);
  // Only a word that lies on several lines tries what is meant here: seven letters on at least
  // four lines.
  ASSERT_GT(at.story->lines.size(), 3);
  dkDocSetOCRCorrectionMode(edited.doc(), true);
  // Six of the seven letters are selected, as the end is not included. One m stays behind the new
  // i, which gives "im".
  at.first = 0;
  at.last = 6;
  ASSERT_EQ(dkTLInsertText(at, u"i"), 0);
  EXPECT_EQ(dkTLGetStr(*at.story, 0, dkTLStoryEnd(*at.story)), u"im");
  // No line may be left empty after the word has shrunk.
  for (const DKTLLine& line : at.story->lines) EXPECT_LT(line.first, line.end);
  EXPECT_EQ(vnkShowStory(*at.story), 0);
}
