// Flyers, cards and slides keep their design when their texts grow.
#include <gtest/gtest.h>

#include "corvan2/doc/replace/vnkreplace.h"
#include "corvan2/page/basics/listsbeside.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/readpage.h"
#include "corvan2/page/vnkpagetext.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextreplace.h"
#include "tests/corvan2/flowingpages.h"
#include "tests/visual/editedpage.h"

namespace {

// `size` is the width and height of the paper, written into the page tree that the page belongs
// to. The font has letters half as wide as they are high, so widths can be worked out: ten letters
// of size 12 take 60 points.
template <class Page = EditedPage>
Page pageOf(const std::string& content, const std::string& size = "200 200") {
  PdfBuilder pdf = PdfBuilder::Page(content, evenFont());
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 " + size + "]>>");
  return Page(pdf);
}

// Takes the first place where the word stands, so it has to be unlike all before it. A word that
// isn't there gives -1, which is below anything on the page. Dividing by the unit of the page
// makes this comparable with the boxes of paths.
double bottomOf(DKPage* page, istrview word) {
  const DKPageText text = vnkPageGetText(page);
  const std::size_t at = text.text.find(word);
  return at == istr::npos ? -1 : text.boxes[at].bottom / pageUnitOf(page->doc);
}

// Goes through the tree in the order of drawing, so an index here is the place of a shape in the
// content string. Texts and images are left out and don't count.
std::vector<Rect> boxesOfPaths(DKPage* page) {
  std::vector<Rect> boxes;
  const DKGroup* root = dkPageGetContent(page)->root;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
    if (each->kind == DKVisualKind::Path)
      boxes.push_back(dkPathGetBounds(static_cast<const DKPathObject*>(each)->path));
  const double unit = pageUnitOf(page->doc);
  for (Rect& box : boxes) box = {box.top / unit, box.left / unit, box.bottom / unit, box.right / unit};
  return boxes;
}

std::vector<double> bottomsOfPaths(DKPage* page) {
  std::vector<double> bottoms;
  for (const Rect& box : boxesOfPaths(page)) bottoms.push_back(box.bottom);
  return bottoms;
}

}  // namespace

// It is as wide as the slide, whatever stands below it, and that may go down beyond the ornaments.
TEST(Designs, ATitleSlideKeepsAllItsTexts) {
  const EditedPage edited = pageOf(
      "BT /F 40 Tf 20 120 Td (CANDY) Tj /F 9 Tf 10 TL 2 -30 Td (What people like who) Tj T* (come into our shop on) Tj "
      "T* (most days, and when.) Tj ET 0.5 g 22 42 4 4 re 32 42 4 4 re f",
      "320 180");
  DKPage* page = edited.page();
  typeBehind(page, u"CANDY", u" AND SWEETS");
  EXPECT_NEAR(bottomOf(page, u"AND"), bottomOf(page, u"CANDY"), 0.01);
  // Sixteen letters of 20 points need 320, and from 20 on the paper has 300, so SWEETS breaks into
  // a second line. The small lines must give way to it, keep their distances and still end above
  // the foot of the page.
  const double sweets = bottomOf(page, u"SWEETS"), text = bottomOf(page, u"What"), last = bottomOf(page, u"most days");
  EXPECT_LT(text, sweets);
  EXPECT_GT(last, 0);
  EXPECT_LT(last, text - 15);
}

TEST(Designs, APointGrowsAwayFromTheBadgeBehindIt) {
  const EditedPage edited = pageOf(
      "BT /F 12 Tf 20 150 Td (First) Tj ET 0.5 g 140 88 20 20 re f 0 g BT /F 12 Tf 106 94 Td (Then) Tj 40 0 Td (2) Tj "
      "ET");
  DKPage* page = edited.page();
  const DKPageText before = vnkPageGetText(page);
  typeBehind(page, u"Then", u" we buy it");
  const DKPageText after = vnkPageGetText(page);
  // "Then" ends at 130 and the badge begins at 140. Ten more letters of 6 points would run across
  // it, so the right end has to stay and the text grows to the left.
  EXPECT_NEAR(after.boxes[after.text.find(u"it") + 1].right, before.boxes[before.text.find(u"Then") + 3].right, 0.5);
  EXPECT_NEAR(after.boxes[after.text.find(u'2')].left, before.boxes[before.text.find(u'2')].left, 0.01);
}

// Three lines of the title would be more than the white above the bar.
TEST(Designs, ATitleTakesTheWhiteBelowSmallPrint) {
  const PaperPage edited = pageOf<PaperPage>(
      "BT /F 20 Tf 15 170 Td (Street Market) Tj /F 5 Tf 0 -60 Td (Bread and cheese from the farms) Tj ET "
      "0.8 g 0 0 200 25 re f 0 g BT /F 5 Tf 15 10 Td (The Town Office) Tj ET");
  DKPage* page = edited.page();
  const double print = bottomOf(page, u"Bread"), foot = bottomOf(page, u"Office");
  typeBehind(page, u"Market", u" and Fair");
  // The title needs 220 points and gets a second line, which is 1.2 times its size of 20. The
  // small print goes down by these 24, and the bar with the office stays at the foot.
  EXPECT_NEAR(bottomOf(page, u"Bread"), print - 24, 1) << "as far below the title as before";
  EXPECT_NEAR(bottomOf(page, u"Office"), foot, 0.01);
}

// Its pictures have room down to the edge of the paper, and the line beside the title gets longer with that.
TEST(Designs, NothingLeavesACoverForALongerTitle) {
  const std::string fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>";
  PdfBuilder pdf = PdfBuilder::Page(
      "0.5 g 12 125 1 55 re f 15 45 170 55 re f 0 g BT /F 16 Tf 18 TL 16 165 Td (A Report) Tj T* (of Ours) Tj /F 8 Tf "
      "0 -18 Td (Last year) Tj ET",
      fonts);
  std::string text = "BT /F 8 Tf 10 TL 15 180 Td ";
  for (int i = 0; i < 13; ++i) text += "(Text " + std::to_string(i) + " goes on to the end of line) Tj T* ";
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 200 290]>>");
  // Added objects take the next free numbers: the page must come first to be the 5 in Kids, and
  // its stream second to be the 6 in Contents.
  pdf.Add("<</Type/Page/Parent 2 0 R/Contents 6 0 R/Resources<<" + fonts + ">>>>");
  pdf.AddStream("", text + "ET");
  const PaperPage edited(pdf);
  const std::vector<Rect> before = boxesOfPaths(edited.page());
  typeBehind(edited.page(), u"of Ours", u" on many other things");
  // Shape 0 is the thin line beside the title and shape 1 the picture. The line keeps its top and
  // grows downwards; the picture moves but keeps its height, and has to end above the edge of the
  // paper.
  const std::vector<Rect> after = boxesOfPaths(edited.page());
  ASSERT_EQ(after.size(), 2u);
  EXPECT_NEAR(after[0].top, before[0].top, 0.1);
  EXPECT_LT(after[0].bottom, before[0].bottom - 5);
  EXPECT_GT(after[1].bottom, 5);
  EXPECT_NEAR(after[1].height(), before[1].height(), 0.1);
}

TEST(Designs, ABoxIsAsHighAsThePictureBesideItsText) {
  const EditedPage edited = pageOf(
      "0.9 g 10 100 180 70 re f 0.4 g 120 106 60 58 re f 0 g BT /F 6 Tf 8 TL 16 158 Td (The train goes to) Tj T* (all "
      "of the towns) Tj T* (and says what one) Tj T* (can do there now.) Tj T* (It stays for days.) Tj T* (Then it "
      "goes "
      "on.) Tj T* (People like it.) Tj ET BT /F 6 Tf 16 80 Td (Below the box) Tj ET");
  DKPage* page = edited.page();
  const std::vector<Rect> before = boxesOfPaths(page);
  const double below = bottomOf(page, u"Below");
  DKTLSelection text = placeBehind(page, u"like it.");
  ASSERT_NE(text.story, nullptr);
  // Widens the empty selection behind the last word to the 50 characters before it, which is more
  // than the last two lines.
  text.first -= 50;
  ASSERT_EQ(vnkChangeStory(*text.story, [&](DKTLStory&) { return dkTLSelectionDelete(text); }), 0);
  const std::vector<Rect> after = boxesOfPaths(page);
  // The remaining text would fit into a lower box, but the picture reaches down to 106 and needs
  // the box to end at 100. So the text below has no reason to come up either.
  EXPECT_NEAR(after[0].bottom, before[0].bottom, 2);
  EXPECT_NEAR(after[1].bottom, before[1].bottom, 0.1);
  EXPECT_NEAR(bottomOf(page, u"Below"), below, 2);
}

TEST(Designs, ASmallLabelBehindTheNameOfABoxMovesNothingInIt) {
  const EditedPage edited = pageOf(
      "0.2 g 20 150 120 20 re f 0.8 g 20 90 120 58 re f 1 g BT /F 12 Tf 24 156 Td (Client) Tj /F 6 Tf 46 0 Td "
      "(client.conf) Tj 0 g 8 TL -46 -18 Td (Director {) Tj T* (Name = dir) Tj T* (}) Tj ET");
  DKPage* page = edited.page();
  const double label = bottomOf(page, u"client"), text = bottomOf(page, u"Director");
  // The label grows from 33 to 39 points and still ends before the bar does. There is thus no new
  // line, and nothing below has to make room.
  typeBehind(page, u"client.conf", u"ig");
  EXPECT_NEAR(bottomOf(page, u"ig"), label, 0.01);
  EXPECT_NEAR(bottomOf(page, u"Director"), text, 0.01);
}

// Each title stands beside a box with a dot on it and an arrow behind it, in a frame that is as high as their row.
TEST(Designs, ADrawingBesideItsLabelStays) {
  std::string content;
  // The same drawing is shifted to three heights. Its shapes come in the order box, frame, dot and
  // arrow, which gives the first row the indices 0 to 3.
  for (const auto& [title, y] : {std::pair{"One", "150"}, {"Two", "100"}, {"Three", "50"}})
    content +=
        std::string("q 1 0 0 1 0 ") + y +
        " cm 0.7 g 20 0 60 24 re f 0.3 g 16 -4 70 32 re S 20 12 m 20 20 36 20 36 12 c 36 4 20 4 20 12 c f 80 4 m "
        "90 12 l 80 20 l f 0 g BT /F 10 Tf 100 16 Td (" +
        title + ") Tj /F 6 Tf 7 TL 0 -10 Td (Some words about what) Tj T* (is meant here.) Tj ET Q ";
  const EditedPage edited = pageOf(content);
  DKPage* page = edited.page();
  const std::vector<double> before = bottomsOfPaths(page);
  const double below = bottomOf(page, u"Some words");
  typeBehind(page, u"One", u" and more words");
  EXPECT_LT(bottomOf(page, u"Some words"), below - 5);
  const std::vector<double> after = bottomsOfPaths(page);
  ASSERT_EQ(after.size(), before.size());
  // Index 1 is left out: the frame is as high as the row and may grow with it. The box, the dot
  // and the arrow must not move.
  for (const std::size_t i : {0U, 2U, 3U}) EXPECT_NEAR(after[i], before[i], 0.01) << i;
}

// Newsletters have small pictures below their headings.
TEST(Designs, APictureGoesWithTheParagraphThatBeginsBesideIt) {
  const EditedPage edited = pageOf(
      "BT /F 5 Tf 6 TL 10 180 Td (The path along the river is open.) Tj T* (Many people came to see it.) Tj "
      "/F 8 Tf 0 -14 Td (Library open longer) Tj /F 5 Tf 34 -9 Td (The library has) Tj T* (longer hours from) Tj T* "
      "(next month on, and) Tj T* (its books can be) Tj -34 -6 Td (returned on all days, also in) Tj T* (the box at "
      "the "
      "door.) Tj ET 0.5 g 10 130 30 25 re f");
  enlarge(edited);
  DKPage* page = edited.page();
  const double picture = bottomsOfPaths(page).front(), text = bottomOf(page, u"The library");
  typeBehind(page, u"to see it.", u" There was soup for everybody, and then a band played until it rained.");
  // The picture reaches from 155 to 130, beside the four indented lines and below the heading. It
  // must go down by just as much as those lines do, or it would lose its place beside them.
  const double down = text - bottomOf(page, u"The library");
  EXPECT_GT(down, 5);
  EXPECT_NEAR(bottomsOfPaths(page).front(), picture - down, 0.01);
}

TEST(Designs, ALineByItselfKeepsOffThePictureBehindIt) {
  const EditedPage edited = pageOf(
      "BT /F 8 Tf 9 TL 10 180 Td (Farmers and bakers meet here for a day) Tj T* (with food, and music, and games.) Tj "
      "0 "
      "-20 Td (Harbour Square) Tj ET q 80 0 0 60 80 97 cm BI /W 1 /H 1 /BPC 8 /CS /G ID x EI Q");
  DKPage* page = edited.page();
  const double line = bottomOf(page, u"Harbour");
  typeBehind(page, u"Square", u" from ten to six");
  // The line ends at 66 and the picture begins at 80. With 30 letters of 4 points it would reach
  // 130, so it has to break before the picture, while its first part keeps its height.
  EXPECT_NEAR(bottomOf(page, u"Harbour"), line, 0.01);
  EXPECT_LT(bottomOf(page, u"to six"), line - 5);
}

TEST(Designs, CaptionsStayBelowThePicturesThatStandBesideEachOther) {
  const EditedPage edited =
      pageOf("0.5 g 10 100 80 60 re f 110 100 80 60 re f 0 g BT /F 10 Tf 40 88 Td (Barn) Tj 102.5 0 Td (Hut) Tj ET");
  DKPage* page = edited.page();
  typeBehind(page, u"Barn", u" and the end of it");
  const DKPageText text = vnkPageGetText(page);
  const Rect &first = text.boxes[text.text.find(u"Barn")], &other = text.boxes[text.text.find(u"Hut")];
  // "Barn" has its middle at 50, like its picture from 10 to 90. The longer caption needs 110
  // points and breaks, and being centred it now begins close to the left edge of the picture.
  // "Hut" keeps its own middle at 150.
  EXPECT_GT(first.left, 9);
  EXPECT_LT(first.left, 20);
  EXPECT_LT(bottomOf(page, u"it"), first.bottom - 5) << "it breaks below its picture";
  EXPECT_NEAR(other.left, 142.5, 0.5);
}

// A caption stays below its picture when a title beside that gets shorter, but the text beside both goes up as a whole.
TEST(Designs, TextBesideACaptionIsNotTornWhereThatStays) {
  const EditedPage edited = pageOf(
      "0.8 g 10 100 60 52 re f 0 g BT /F 4 Tf 5 TL 10 94.5 Td (The barn on the hill) Tj T* (by the river) Tj /F 9 Tf "
      "10 TL 1 0 0 1 80 145 Tm (A new barn has been) Tj T* (built here) Tj /F 5 Tf 6 TL 1 0 0 1 80 108 Tm (It has "
      "room for all of the cows and) Tj T* (for the hay that they eat, so that) Tj T* (nobody has to go out when it) "
      "Tj T* (snows as much as last year.) Tj ET 10 78 180 0.5 re f BT /F 5 Tf 10 70 Td (Below the line there is more "
      "text, and it says) Tj ET",
      "200 160");
  enlarge(edited);
  DKPage* page = edited.page();
  const double first = bottomOf(page, u"It has"), last = bottomOf(page, u"snows"), caption = bottomOf(page, u"hill");
  DKTLSelection title = placeBehind(page, u"built here");
  ASSERT_NE(title.story, nullptr);
  // Selects "built here" and the break before it, 11 characters. Putting a full stop in their
  // place leaves the title one line instead of two.
  title.first -= 11;
  ASSERT_EQ(vnkChangeStory(*title.story, [&](DKTLStory&) { return dkTLInsertText(title, u"."); }), 0);
  EXPECT_GT(bottomOf(page, u"It has"), first + 5);
  // The text stands beside the foot of the picture and beside its caption. Its first and last line
  // must rise by the same amount, although the caption doesn't move.
  EXPECT_NEAR(bottomOf(page, u"It has") - bottomOf(page, u"snows"), first - last, 0.01);
  EXPECT_NEAR(bottomOf(page, u"hill"), caption, 1);
}

TEST(Designs, CardsOfOneSheetKeepTheirSize) {
  std::string content = "0.5 w ";
  for (const char* y : {"130", "70", "10"})
    for (const char* x : {"10", "100"})
      content += std::string("q 1 0 0 1 ") + x + " " + y +
                 " cm 0 0 90 60 re S BT /F 6 Tf 7 TL 8 46 Td (Jane Miller) Tj T* (Phone 12 34) Tj ET Q ";
  const EditedPage edited = pageOf(content);
  DKPage* page = edited.page();
  const std::vector<double> before = bottomsOfPaths(page);
  typeBehind(page, u"12 34", u" or at night on other days 56 78");
  // The longer text needs more than one line in a card 90 wide. It has to end above 130, where the
  // first card ends, since the edges of all six cards must be exactly where they were.
  EXPECT_GT(bottomOf(page, u"56 78"), 130);
  EXPECT_EQ(bottomsOfPaths(page), before);
}

// Such a line is no box: the white below the points isn't theirs.
TEST(Designs, ANewPointMovesTheNextJobBesideItsLine) {
  const PaperPage edited = pageOf<PaperPage>(
      "0.5 g 20 190 0.8 95 re f 20 120 0.8 70 re f 0 g BT /F 10 Tf 12 TL 30 270 Td (Manager) Tj /F 8 Tf 5 -14 Td "
      "(Leads a team) Tj T* (Cut costs) Tj /F 10 Tf -5 -60 Td (Assistant) Tj /F 8 Tf 5 -14 Td (Booked rooms) Tj ET",
      "200 300");
  DKPage* page = edited.page();
  const double next = bottomOf(page, u"Assistant"), last = bottomOf(page, u"Booked");
  // The return begins a new point, one line of 12 lower. The white above "Assistant" could hold
  // it, but the next job must move by the full 12 and keep its distance.
  typeBehind(page, u"costs", u"\rWon an award");
  EXPECT_NEAR(bottomOf(page, u"Assistant"), next - 12, 0.5);
  EXPECT_NEAR(bottomOf(page, u"Booked"), last - 12, 0.5);
}

// What stands at the foot keeps its place while there is white above it.
TEST(Designs, TextBesideACardMovesNothingOnIt) {
  const EditedPage edited = pageOf(
      "0.9 g 160 60 120 130 re f 0 g BT /F 16 Tf 10 150 Td (River) Tj /F 8 Tf 0 -20 Td (Bring warm socks) Tj 0 -120 Td "
      "(Address) Tj /F 12 Tf 160 160 Td (Prices) Tj /F 8 Tf 0 -20 Td (One) Tj 60 0 Td (8.00) Tj -60 -20 Td (Ten) Tj "
      "60 0 Td (65.00) Tj ET",
      "300 200");
  DKPage* page = edited.page();
  const DKPageText before = vnkPageGetText(page);
  const double socks = bottomOf(page, u"socks");
  // The title would be 192 points wide and the card begins 150 to its right, so it breaks. The
  // socks below it go down; the card beside it and the address at 10 stay.
  typeBehind(page, u"River", u" and the boat house");
  EXPECT_LT(bottomOf(page, u"socks"), socks - 10);
  for (const istrview word : {u"Prices", u"One", u"65.00", u"Address"})
    EXPECT_NEAR(bottomOf(page, word), before.boxes[before.text.find(word)].bottom, 0.01) << istrtoUTF8(word);
}

TEST(Designs, TextOnASideBarBreaksThere) {
  const PaperPage edited = pageOf<PaperPage>(
      "q 0 0 300 200 re W n 0.3 g 0 0 90 200 re f 0.5 g 20 150 50 40 re f 1 g 10 92 60 4 re f BT /F 8 Tf 10 130 Td "
      "(Mill Lane) Tj 0 -30 Td (Skills) Tj ET Q 0 g BT /F 8 Tf 110 130 Td (Some work) Tj 0 -30 Td (More work) Tj ET",
      "300 200");
  DKPage* page = edited.page();
  // Shape 2 is the thin white bar just below "Skills", after the side bar and the grey square. The
  // clipping rectangle is not among the shapes.
  const double skills = bottomOf(page, u"Skills"), bar = bottomsOfPaths(page)[2], work = bottomOf(page, u"More");
  typeBehind(page, u"Lane", u" behind the old school");
  const double down = skills - bottomOf(page, u"Skills");
  EXPECT_GT(down, 5);
  EXPECT_NEAR(bar - bottomsOfPaths(page)[2], down, 0.1) << "drawn below the word";
  EXPECT_NEAR(bottomOf(page, u"More"), work, 0.01);
  const DKPageText text = vnkPageGetText(page);
  // The index plus 5 is the last letter of "school". It must end within the side bar, which is 90
  // wide, and not run on into the other column.
  EXPECT_LT(text.boxes[text.text.find(u"school") + 5].right / pageUnitOf(page->doc), 90);
}

// It is made anew with each letter, and stays a little beside and below its words.
TEST(Designs, WordsChangeWithTheirShadow) {
  const EditedPage edited = pageOf("0.5 g BT /F 30 Tf 21 99 Td (Rolls) Tj ET 0 g BT /F 30 Tf 20 100 Td (Rolls) Tj ET");
  // Gives each text that is still shown with its words, its left edge and the red of its fill in
  // hundredths: 50 is the grey shadow and 0 the black text on top of it.
  const auto findTexts = [&edited] {
    std::vector<std::string> texts;
    const DKGroup* root = edited.root();
    for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
      if (each->kind == DKVisualKind::Text && !each->excluded) {
        const auto* text = static_cast<const DKText*>(each);
        texts.push_back(istrtoUTF8(dkTextGetString(text)) + ' ' + std::to_string(std::lround(text->matrix.e)) + ' ' +
                        std::to_string(std::lround(100 * text->gstate->fill.rgb().r)));
      }
    return texts;
  };
  DKReplaceCount count;
  ASSERT_EQ(vnkPageReplaceText(edited.page(), {{u"Rolls"}, u"Warm tea"}, count, 0), 0);
  // There are two text objects but one word for the reader, so it counts once although both get
  // the new words.
  EXPECT_EQ(count.replaced, 1);
  EXPECT_EQ(findTexts(), (std::vector<std::string>{"Warm tea 21 50", "Warm tea 20 0"}));
  typeBehind(edited.page(), u"Warm", u"er");
  EXPECT_EQ(findTexts(), (std::vector<std::string>{"Warmer tea 21 50", "Warmer tea 20 0"}));
}

// No strip of it is a photo with words at its foot.
TEST(Designs, TextOnALetterPaperInStripsGrowsDownwards) {
  std::string paper;
  for (const char* bottom : {"0", "100", "200"})
    paper += "q 300 0 0 100 0 " + std::string(bottom) + " cm BI /W 1 /H 1 /CS /G /BPC 8 ID x EI Q ";
  const EditedPage edited = pageOf(paper + "BT /F 12 Tf 20 215 Td (Stones) Tj ET", "300 300");
  DKPage* page = edited.page();
  const double first = bottomOf(page, u"Stones");
  typeBehind(page, u"Stones", u" and hills for all who like them much, and for all the others as well");
  // The text stands 15 above the lower edge of the top strip. Taken for words at the foot of a
  // photo, it would grow upwards; here the first line has to stay and the rest go down.
  EXPECT_NEAR(bottomOf(page, u"Stones"), first, 0.1);
  EXPECT_LT(bottomOf(page, u"well"), first - 10);
}

TEST(Designs, ListsWithTitlesOfTheirOwnStandBesideEachOther) {
  std::string content = "BT /F 14 Tf ";
  for (const int x : {20, 120})
    for (const int y : {180, 100})
      content += "1 0 0 1 " + std::to_string(x) + ' ' + std::to_string(y) + " Tm (Meals) Tj ";
  content += "/F 8 Tf ";
  for (const int x : {20, 120})
    for (const int y : {160, 140, 120, 80, 60, 40})
      content += "1 0 0 1 " + std::to_string(x) + ' ' + std::to_string(y) + " Tm (Soup of stones) Tj ";
  const EditedPage edited = pageOf(content + "1 0 0 1 20 10 Tm (Ask us what else we have in our shop) Tj ET");
  const VNKPage page = vnkPageAnalyse(edited.page());
  const VNKListsBeside lists(page, 0);
  // Each column has two titles with three entries below each, but counts as one list. Lists are
  // numbered from the left beginning with 1, so a place beside the lower entries at 60 is in list
  // 1 as well.
  EXPECT_EQ(lists.count(), 2);
  EXPECT_EQ(lists.Find({20, 60}), 1);
  EXPECT_EQ(lists.Find({120, 140}), 2);
  EXPECT_EQ(lists.Find({20, 10}), 0) << "a line below both belongs to none";
}

// The fullest one needs its height.
TEST(Designs, CardsInARowStayAsHighAsEachOther) {
  const EditedPage edited = pageOf(
      "4 0 0 4 0 0 cm 0.9 g 10 100 80 80 re f 100 100 80 80 re f 0 g BT /F 10 Tf 12 TL 20 160 Td (Soup and) Tj T* "
      "(bread) Tj T* "
      "(here) Tj "
      "90 24 Td (Cake and) Tj T* (coffee) Tj T* (there) Tj -90 -70 Td (Ask us what else we have) Tj ET",
      "800 800");
  DKPage* page = edited.page();
  const std::vector<double> bottoms = bottomsOfPaths(page);
  const double below = bottomOf(page, u"Ask");
  DKTLSelection line = placeBehind(page, u"here");
  ASSERT_NE(line.story, nullptr);
  const istr text = dkTLGetStr(*line.story, 0, dkTLStoryEnd(*line.story));
  // Positions in a story differ from those in the text of the page, so "bread" is looked up in the
  // story itself. The selection then holds the last two lines of the first card.
  line.first = static_cast<std::uint32_t>(text.find(u"bread"));
  ASSERT_EQ(vnkChangeStory(*line.story, [&](DKTLStory&) { return dkTLSelectionDelete(line); }), 0);
  // One line is left in the first card, but the other still has three. Both keep their height, and
  // the text below stays.
  EXPECT_EQ(bottomsOfPaths(page), bottoms);
  EXPECT_NEAR(bottomOf(page, u"Ask"), below, 0.1);
}

// Without a frame, each below a bar of its own. The second one is fuller, and the row ends above the next text.
TEST(Designs, CardsBelowBarsShareTheirHeight) {
  const EditedPage edited = pageOf(
      "0.2 0.4 0.8 rg 10 180 90 4 re f 110 180 90 4 re f 0 g BT /F 8 Tf 10 TL 10 165 Td (Anna Hill) Tj T* (Sales) Tj "
      "100 10 Td (Tom Reed) Tj T* (Service) Tj T* (and tools) Tj T* (since May) Tj -100 -40 Td (We all look forward to "
      "hearing from you) Tj ET");
  enlarge(edited);
  DKPage* page = edited.page();
  const double below = bottomOf(page, u"forward"), other = bottomOf(page, u"since");
  // The first card has two lines and the second four. Two new ones make them equal and use height
  // that the row already has.
  typeBehind(page, u"Sales", u"\rand parts\rin York");
  EXPECT_NEAR(bottomOf(page, u"since"), other, 0.01);
  EXPECT_NEAR(bottomOf(page, u"forward"), below, 0.01) << "the other card needs that height";
  // A fifth line is more than the other card needs, so from here on the text below has to give
  // way, while the other card stays.
  typeBehind(page, u"York", u"\rand Leeds");
  EXPECT_NEAR(bottomOf(page, u"since"), other, 0.01);
  EXPECT_LT(bottomOf(page, u"forward"), below - 5);
}

// In a card that each of its lines fills.
TEST(Designs, TwoLinesWithAPostcodeAreAnAddress) {
  const EditedPage edited(
      letterPage("BT /F 11 Tf 15 TL 51 580 Td (Payment is due within thirty days of the invoice. We) Tj T* "
                 "(thank you for your order and your trust in our work.) Tj ET .9 g 354 547 190.5 48 re f 0 g BT "
                 "/F 11 Tf 15 TL 369 575 Td (3 The Old Bakery, Harbour Street) Tj T* (Newcastle upon Tyne NE1 "
                 "4XD) Tj ET"));
  // The address is drawn last and is the last galley to be read. Street and town must stay two
  // paragraphs, though such a full first line looks like text that runs on into the next.
  const VNKGalley& address = vnkPageRead(edited.page())->galleys.back();
  EXPECT_EQ(address.paras.size(), 2U);
}

// The first entry may stand in the middle of the rule by chance.
TEST(Designs, EntriesBelowARuledTitleBeginWhereTheyDo) {
  const EditedPage edited(
      letterPage("0.1 0.3 0.8 rg 40 100 175 700 re f 1 g 53 706.5 151 1 re f BT /F 12 Tf 53 711 Td (Contact) Tj "
                 "/F 10 Tf 16.5 -22 Td (office@northwind.example) Tj 0 -16 Td (030 1234567) Tj 0 -16 Td (York "
                 "YO1 7HH) Tj ET 0 g BT /F 10 Tf 16 TL 232 720 Td (Payment is due within thirty days of the "
                 "invoice. If you have any) Tj T* (questions, please ring us at any time.) Tj ET"));
  const VNKGalley& entries = vnkPageRead(edited.page())->galleys.front();
  // The title and the three entries. The rule goes from 53 to 204 and has its middle at 128.5; an
  // entry whose middle is there too must not make the list a centred one, since all three begin at
  // 69.5.
  ASSERT_EQ(entries.paras.size(), 4U);
  for (const VNKPara& para : entries.paras) EXPECT_EQ(para.props.align, DKTLAlign::Left);
}

TEST(Designs, ATitleAtTheMarginIsNoPartOfTheCardAboveIt) {
  const EditedPage edited(
      letterPage("0 g 40 615 165 3 re f 215 615 165 3 re f BT /F 11 Tf 1 0 0 1 80.75 562 Tm (Birthday cake for) "
                 "Tj 1 0 0 1 106.4 546 Tm (twelve) Tj 1 0 0 1 71.85 526 Tm (The goods leave our) Tj 1 0 0 1 73.7 "
                 "508 Tm (workshop within ten) Tj /F 16 Tf 1 0 0 1 97.55 465 Tm (132.00) Tj 1 0 0 1 40 406 Tm "
                 "(Visit us) Tj /F 11 Tf 1 0 0 1 273.45 562 Tm (Oak table) Tj 1 0 0 1 233.1 546 Tm (If you have "
                 "any questions,) Tj 1 0 0 1 251 528 Tm (ring us at any time.) Tj 18 TL 1 0 0 1 40 383 Tm (Our "
                 "shop will be closed during the holidays. The) Tj T* (goods leave our workshop within ten "
                 "days.) Tj ET"));
  const VNKGalley& card = vnkPageRead(edited.page())->galleys.front();
  // The five centred lines from the name to the price. "Visit us" is as large as the price and
  // comes next below it, but begins at 40, where the bar does, and not around its middle at 122.5.
  EXPECT_EQ(card.lines.size(), 5U);
}

// The title above them is wider than the days, and says nothing of the room that the hours have.
TEST(Designs, HoursReachNearToTheirDay) {
  std::string content = "BT /F 14 Tf 20 150 Td (Opening hours) Tj /F 8 Tf ";
  int y = 133;
  for (const auto& [day, hours] : {std::pair("Monday", "closed"), {"Friday", "9 to 13"}, {"Sunday", "10 to 14"}}) {
    // Puts the right end of all hours at 180. "closed" takes 24 points and begins at 156.
    const auto left = 180 - 4 * std::string_view(hours).size();  // each letter is half as wide as it is high
    content += "1 0 0 1 20 " + std::to_string(y) + " Tm (" + day + ") Tj 1 0 0 1 " + std::to_string(left) + " " +
               std::to_string(y) + " Tm (" + hours + ") Tj ";
    y -= 14;
  }
  const EditedPage edited = pageOf(content + "ET");
  DKPage* page = edited.page();
  const double friday = bottomOf(page, u"Friday");
  // With 20 letters the hours begin at 100 and "Monday" ends at 44, so they fit on their line by
  // growing to the left. The title reaches to 111, and would leave no room if it counted as part
  // of the column of days.
  typeBehind(page, u"closed", u" in all winter");
  EXPECT_NEAR(bottomOf(page, u"winter"), bottomOf(page, u"Monday"), 0.1);
  EXPECT_NEAR(bottomOf(page, u"Friday"), friday, 0.1);
}

TEST(Designs, ADishWithANoteBelowItIsAnEntryOfItsList) {
  std::string content = "BT ";
  int y = 180;
  for (const auto& [dish, note] : {std::pair("Soup", "with bread"), {"Fish", "with leeks"}, {"Cake", "with cream"}}) {
    const std::string at = " " + std::to_string(y) + " Tm (";
    content += "/F 10 Tf 1 0 0 1 20" + at + dish + ") Tj 1 0 0 1 150" + at + "7.50) Tj /F 8 Tf 1 0 0 1 20 " +
               std::to_string(y - 11) + " Tm (" + note + ") Tj ";
    y -= 35;
  }
  const EditedPage edited = pageOf(content + "ET");
  const VNKPage page = vnkPageAnalyse(edited.page());
  // Three dishes with a name, a price and a note make nine galleys. The notes are 11 below their
  // dishes and the next dish is 35 below, and they must count as cells like the others.
  EXPECT_EQ(std::ranges::count_if(page.galleys, &VNKGalley::cell), 9);
}

// It takes the white beside it, and not a line of its own that would stand on what is below.
TEST(Designs, AHeadlineOfTwoLinesGetsWiderBeforeItBreaks) {
  const EditedPage edited = pageOf(
      "q 280 0 0 120 10 170 cm BI /W 1 /H 1 /CS /G /BPC 8 ID x EI Q BT /F 20 Tf 22 TL 20 220 Td (Fresh bread,) Tj T* "
      "(every morning now) Tj /F 8 Tf 0 -15 Td (Baked in an oven of stone since then) Tj "
      "0 -100 Td (What people like who come into our shop on most of the days) Tj ET",
      "300 300");
  DKPage* page = edited.page();
  const double first = bottomOf(page, u"Fresh"), second = bottomOf(page, u"every");
  // The first line grows from 120 to 220 points. That is wider than the second with its 170, but
  // from 20 on it ends at 240, still on the picture. So there is no new line and the second one
  // doesn't move.
  typeBehind(page, u"bread", u" and cakes");
  EXPECT_NEAR(bottomOf(page, u"cakes"), first, 0.1);
  EXPECT_NEAR(bottomOf(page, u"every"), second, 0.1);
}

// The panel is as large as most of the page, and begins right below the title. `more`: what else is drawn.
static void growTitleOfSlide(const std::string& more) {
  // The two rectangles come first, so the panel is shape 1 whatever `more` adds after them.
  std::string text = "0.5 g 0 0 300 200 re f 1 g 10 10 280 150 re f 1 1 0 rg BT /F 14 Tf 12 170 Td (Summary) Tj ET " +
                     more + "0 g BT /F 8 Tf 10 TL 20 140 Td ";
  for (int i = 0; i < 8; ++i) text += "(What stands on the panel of a slide says more than its title) Tj T* ";
  const EditedPage edited = pageOf(text + "ET", "300 200");
  DKPage* page = edited.page();
  // The title now needs about 357 points and the paper has 288 from there on, so it gets a second
  // line, for which the white above the panel is too low.
  typeBehind(page, u"Summary", u" of all that you can do with it on each page");
  // Read after typing, since the panel itself may have moved. The title has to end above its top,
  // and the text on it to begin 10 to 30 below that, about where it began before.
  const double panel = boxesOfPaths(page)[1].top;
  EXPECT_GT(bottomOf(page, u"each page"), panel);
  EXPECT_LT(bottomOf(page, u"What"), panel - 10);
  EXPECT_GT(bottomOf(page, u"What"), panel - 30);
}

TEST(Designs, TitlesEndAboveThePanelOfTheirSlide) {
  growTitleOfSlide("");
}

// A logo may be drawn with so many shapes that nobody looks for harm on the page.
TEST(Designs, TitlesEndAboveThePanelOnMaps) {
  std::string logo;
  // All these squares lie on the same spot beside the title; it is their number that matters and
  // not their look. The title has to fit without a later check that would undo a bad result.
  for (int i = 0; i < 6500; ++i) logo += "280 190 1 1 re f ";
  growTitleOfSlide(logo);
}
