// What the boxes of a tagged page tell about the white where a browser has cut it.
#include "corvan2/page/basics/pagetags.h"
#include "corvan2/page/tree/nodeslike.h"
#include "dkd/document/dkdoc.h"
#include "dkd/document/dktag.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkvisflags.h"
#include "tests/corvan2/flowingpages.h"

namespace {

// Checks where boxes of a printed web page come to stand, and with how much white, when text moves
// between its two pages. Printed gathers the content of both pages along with a tag for each text,
// and Make() turns them into a document with a structure tree. Each test then names the Producer,
// types or deletes in the text of the first page so that what is below it moves, and looks up
// where words or shapes are now. The order of the Add calls sets the order of drawing, of the tree
// and of the marked content alike.
constexpr int kFoot = 56;  // of the window that the browser shows its pages through

constexpr char kBothFonts[] =
    "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/C<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>";

// Two pages of a browser. Each text has a box of its own, in one list, but for program code: that is in the last one.
class Printed {
 public:
  // The MCID is the number of texts that the page has so far, so contents_ and texts_ have to grow
  // together, or the tree would name the wrong text. The content says /P whatever the tag is; that
  // goes into the tree in Make(). Lines are 14 apart: 43 of them from 798 end at 210.
  void Add(int page, const std::string& tag, int left, int base, const std::vector<std::string>& lines) {
    std::string& content = contents_[page];
    content += "/P<</MCID " + std::to_string(texts_[page].size()) + (tag == "Code" ? ">>BDC BT /C" : ">>BDC BT /F") +
               " 10 Tf 14 TL " + std::to_string(left) + " " + std::to_string(base) + " Td ";
    for (const std::string& line : lines) content += "(" + line + ") Tj T* ";
    content += "ET EMC ";
    texts_[page].push_back(tag);
  }
  // A field is a mere rectangle: left and foot are its lower left corner, and size is the width
  // and height as the re operator takes them. It uses up an MCID just as a text does.
  void AddField(int page, int left, int foot, const std::string& size = "120 30") {
    contents_[page] += "/Form<</MCID " + std::to_string(texts_[page].size()) + ">>BDC " + std::to_string(left) + " " +
                       std::to_string(foot) + " " + size + " re f EMC ";
    texts_[page].push_back("Form");
  }
  // The same element on both pages, as heads of tables are.
  void AddAgain(int left, int base, const std::string& text, int first) {
    // first counts from 0 the elements that Make() creates, those of the first page before those
    // of the second. The "=" tells it from a tag.
    contents_[1] += "/P<</MCID " + std::to_string(texts_[1].size()) + ">>BDC BT /F 10 Tf " + std::to_string(left) +
                    " " + std::to_string(base) + " Td (" + text + ") Tj ET EMC ";
    texts_[1].push_back("=" + std::to_string(first));
  }

  PdfBuilder Make() const {
    // The window reaches from 28 to 567 across and from 56 up to 814.
    const std::string window = "q 28 " + std::to_string(kFoot) + " 539 758 re W n ";
    PdfBuilder pdf = letterPage(window + contents_[0] + "Q");
    pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 595 842]>>");
    const auto page = [](int contents, int number) {
      return "<</Type/Page/Parent 2 0 R/Contents " + std::to_string(contents) + " 0 R/StructParents " +
             std::to_string(number) + "/Resources<<" + kBothFonts + ">>>>";
    };
    pdf.Replace(3, page(4, 0));
    pdf.Add(page(6, 1));
    pdf.AddStream("", window + contents_[1] + "Q");
    // Numbers follow from the order of the calls: 3 and 4 are the first page and its content, 5
    // and 6 the second page and its own, 7 is the list. From 8 on a text takes two: its box, and
    // the element in it that holds the marked content.
    constexpr int kList = 7;
    int next = kList + 1, last = next;  // the latter: a box
    std::string boxes, parents, found[2];
    std::vector<int> own;
    // Keeps number 7 for the list, which can't be written before its boxes are known.
    pdf.Add("");
    for (int i = 0; i < 2; ++i)
      for (const std::string& tag : texts_[i]) {
        // The place of an entry in found[i] is the MCID of its text, as the parent tree needs it.
        // So an element that comes again gets an entry here, though no new object.
        if (tag.starts_with("=")) {
          found[i] += std::to_string(own[std::stoul(tag.substr(1))]) + " 0 R ";
          continue;
        }
        // Code gets a box in the list, but its content names the last box that isn't code as its
        // parent. With a paragraph at 8 and 9 and a heading at 10 and 11, the first line of code
        // is 12 and 13, and 13 names 10.
        if (tag != "Code") last = next;
        pdf.Add("<</S/" + tag + "/P 7 0 R/K " + std::to_string(next + 1) + " 0 R>>");
        pdf.Add("<</S/NonStruct/P " + std::to_string(last) + " 0 R/K 0>>");
        boxes += std::to_string(next) + " 0 R ";
        own.push_back(next + 1);
        found[i] += std::to_string(next + 1) + " 0 R ";
        next += 2;
      }
    pdf.Replace(kList, "<</S/L/K[" + boxes + "]>>");
    // The keys 0 and 1 are the StructParents of the two pages.
    pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/StructTreeRoot<</K 7 0 R/ParentTree<</Nums[0[" + found[0] + "]1[" +
                       found[1] + "]]>>>>>>");
    return pdf;
  }

 private:
  std::string contents_[2];
  std::vector<std::string> texts_[2];
};

std::vector<std::string> linesOf(int count) {
  std::vector<std::string> lines;
  for (int i = 0; i < count; ++i)
    lines.push_back(std::to_string(100 + i) + " goes on with many words to its very en" +
                    static_cast<char>('a' + i % 26));
  return lines;
}

// Of the box around a text.
std::string tagOf(DKPage* page, const istr& said) {
  // The last element is taken for the one around the marked content, and its parent gives the tag.
  // An empty result says that the page has no such text.
  for (const auto& [visual, elements] : vnkPageReadTags(page))
    if (visual->kind == DKVisualKind::Text && vnkVisualGetLetters(visual) == said)
      return std::string(dkTagGetName(dkDictGetDict(elements.back(), DKN.P))->view());
  return "";
}

}  // namespace

// What explains a word stands beside it, a line further down. So nothing is right above the next word but the one
// before.
TEST(StripBoxes, AWordComesBackAsFarBelowItsLikeAsOthers) {
  Printed printed;
  printed.Add(0, "P", 50, 798, linesOf(43));
  for (int i = 0; i < 3; ++i) {
    printed.Add(0, "Lbl", 50, 178 - 46 * i, {"Word" + std::to_string(i)});
    printed.Add(0, "P", 120, 164 - 46 * i, {"What that means"});
  }
  printed.Add(1, "Lbl", 50, 803, {"Late"});
  printed.Add(1, "P", 120, 789, {"What that means"});
  const EditedPage edited(printed.Make());
  dkDocSetInfo(edited.doc(), "Producer", u"Skia/PDF m150");
  Typed(edited, u"its very enm").Delete(90);  // two lines
  // Word2 was drawn at 86, and two lines less bring it up by 28 to 114; placeOf tells its foot,
  // which is 3 lower. Words are 46 apart, so Late has to come to 111 - 46 = 65.
  ASSERT_EQ(placeOf(edited.page(), u"Word2"), "50 111");
  EXPECT_EQ(placeOf(edited.page(), u"Late"), "50 65");
}

// Only white between boxes goes where a page is cut, not that between the lines of program code, whose words have
// elements of their own.
TEST(StripBoxes, ABlankLineOfAProgramGoesToTheNextPageWithWhatIsBelowIt) {
  Printed printed;
  printed.Add(0, "P", 50, 798, linesOf(40));
  printed.Add(0, "NonStruct", 50, 217, {"A program:"});
  // The place of i = 6, at 196 - 84 = 112, stays empty. This is the blank line, and no element
  // tells of it.
  for (int i = 0; i < 10; ++i)
    if (i != 6) printed.Add(0, "Code", 50, 196 - 14 * i, {"call" + std::to_string(i)});
  printed.Add(1, "Code", 50, 803, {"call10"});
  const EditedPage edited(printed.Make());
  dkDocSetInfo(edited.doc(), "Producer", u"Skia/PDF m150");
  Typed(edited, u"103 goes").Type(kSentence, 4);
  EXPECT_EQ(placeOf(edited.page(), u"call7"), "");
  // A line right at the head of the page would have its foot near 800, so 787 leaves the blank
  // line above call7.
  EXPECT_EQ(placeOf(edited.page(1), u"call7"), "50 787");
  EXPECT_EQ(tagOf(edited.page(1), u"call7"), "NonStruct") << "it is read to nobody";
}

TEST(StripBoxes, AFieldIsNotCutAndComesToStandOnItsGround) {
  Printed printed;
  // The lines end at 140, and the field reaches from 72 to 102, so it stands above the foot at 56
  // until something is typed.
  printed.Add(0, "P", 50, 798, linesOf(48));
  printed.AddField(0, 50, 72);
  // From 28 it reaches to 569, which is 2 more than the window shows.
  printed.AddField(1, 28, 500, "541 314");  // the window cuts its side
  printed.Add(1, "P", 50, 803, {"Late"});
  printed.AddField(1, 28, 490, "541 5");
  const EditedPage edited(printed.Make());
  dkDocSetInfo(edited.doc(), "Producer", u"Skia/PDF m150");
  Typed(edited, u"103 goes").Type(kSentence, 4);
  std::vector<int> heights;
  for (int page = 0; page < 2; ++page)
    for (const DKVisual* each : dkPageGetPickable(edited.page(page)))
      if (each->kind == DKVisualKind::Path) heights.push_back(100 * page + static_cast<int>(each->bbox.height()));
  // The hundreds hold the page: these are heights of 314, 30 and 5, all on the second one. A field
  // that was cut would leave a piece with a number below 100. It is listed after the tall ground
  // on which it stands.
  EXPECT_EQ(heights, (std::vector{414, 130, 105}));
}

// Its rows go on below it.
TEST(StripBoxes, TheHeadOfATableThatIsPrintedAgainStays) {
  Printed printed;
  printed.Add(0, "P", 50, 798, linesOf(40));
  printed.Add(0, "TH", 50, 208, {"Name"});
  printed.Add(0, "TH", 300, 208, {"Place"});
  // Rows are 24 apart, and the last of these is at 64; one more, at 40, would be below the foot of
  // the window.
  for (int i = 0; i < 6; ++i) {
    printed.Add(0, "TD", 50, 184 - 24 * i, {"Someone" + std::to_string(i)});
    printed.Add(0, "TD", 300, 184 - 24 * i, {"Somewhere"});
  }
  // The paragraph is element 0, so 1 and 2 are Name and Place.
  printed.AddAgain(50, 803, "Name", 1);
  printed.AddAgain(300, 803, "Place", 2);
  for (int i = 6; i < 9; ++i) {
    printed.Add(1, "TD", 50, 779 - 24 * (i - 6), {"Someone" + std::to_string(i)});
    printed.Add(1, "TD", 300, 779 - 24 * (i - 6), {"Somewhere"});
  }
  const EditedPage edited(printed.Make());
  dkDocSetInfo(edited.doc(), "Producer", u"Skia/PDF m150");
  Typed(edited, u"103 goes").Type(kSentence);
  EXPECT_EQ(placeOf(edited.page(1), u"Name"), "50 800");
  // Someone5 takes the place that Someone6 had right below the head, and that one goes down by a
  // row of 24.
  EXPECT_EQ(placeOf(edited.page(1), u"Someone5"), "50 776");
  EXPECT_EQ(placeOf(edited.page(1), u"Someone6"), "50 752");
}

// Style sheets that write the address of a link behind it keep titles and short paragraphs whole, too.
TEST(StripBoxes, AddressesBehindLinksTellWhatElseAPageHasForPaper) {
  // Gives one digit for each of four texts: 1 where it is gone from the first page, 0 where it is
  // still there.
  const auto findPages = [](const std::string& link) {
    Printed printed;
    printed.Add(0, "P", 50, 798, linesOf(42));
    printed.Add(0, "P", 50, 198, {link});
    printed.Add(0, "H2", 50, 170, {"Title"});
    printed.Add(0, "P", 50, 142, {"First words of three lines", "second words", "third words"});
    printed.Add(1, "P", 50, 803, {"Late"});
    const EditedPage edited(printed.Make());
    dkDocSetInfo(edited.doc(), "Producer", u"Skia/PDF m150");
    // The annotation is the same in both rounds and lies around the line at 198. What differs is
    // the text printed there, so the outcome hangs on that alone.
    DKDict* annot = dkDocCreateLinkAnnot(edited.doc(), {208, 48, 194, 300});
    dkAnnotAddAction(annot, "URI");
    dkAnnotSetURL(annot, "https://example.com/more");
    EXPECT_EQ(dkPageAddAnnot(edited.page(), annot), 0);
    Typed(edited, u"103 goes").Type(kSentence, 4);
    std::string pages;
    for (const istrview text : {u"Title", u"First", u"second", u"third"})
      pages += placeOf(edited.page(), text).empty() ? '1' : '0';
    return pages;
  };
  // The second call shows that just the third line has no room; here the title and the whole
  // paragraph go along with it. The parentheses are balanced, so they can stand in a PDF string
  // without a backslash.
  EXPECT_EQ(findPages("More (https://example.com/more)"), "1111");
  EXPECT_EQ(findPages("More of that"), "0001");
}
