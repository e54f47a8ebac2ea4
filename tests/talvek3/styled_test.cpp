// Texts with markup, from values made by hand, and the macros that styles are written with.
#include "talvek3/writers/styledwriter.h"

#include <gtest/gtest.h>

#include "global/icharencode.h"
#include "global/vnkerror.h"
#include "global/vnkprogress.h"
#include "talvek3/macros/srep.h"
#include "talvek3/macros/vnkstyle.h"
#include "talvek3/writers/exportencodings.h"
#include "talvek3/writers/exportscene.h"
#include "talvek3/writers/exporttabs.h"
#include "tests/support/tempfolder.h"
#include "tests/talvek3/textitem.h"
#include "tests/visual/editedpage.h"

namespace {

// The bullet sign is the one label that makes a bulleted list. Other labels, the dash of a later
// test among them, make a numbered one.
DItem item(istrview label, istrview words, int level = 1) {
  DItem made = text(words);
  ParaInfo& para = std::get<ParaInfo>(made.what);
  para.label = label;
  para.props.list = label == u"•" ? DKTLList::Bullets : DKTLList::Numbers;
  para.props.level = static_cast<std::uint8_t>(level);
  return made;
}

// Runs choose their style by index into the three set here: 0 is plain, 1 bold and 2 struck out. A
// failed export is recorded without ending the test, and the file is read back before the
// temporary folder goes.
std::string write(std::string_view style, std::vector<DItem> items, istrview title = u"Title",
                  const ExportSettings& settings = {}, std::vector<DItem> header = {}) {
  VNKContent content;
  content.header = std::move(header);
  content.items = std::move(items);
  content.styles = {{.family = "Arial", .size = 10},
                    {.family = "Arial", .size = 10, .bold = true},
                    {.family = "Arial", .size = 10, .strike = true}};
  content.title = title;
  const TempFolder folder;
  VNKProgress progress;
  EXPECT_EQ(exportWriteStyled(style, nullptr, content, settings, folder.file("out"), progress), 0) << vnkErrorMessage();
  return readWholeFile(folder.file("out"));
}

std::string bodyOf(const std::string& page) {
  // The tag may carry attributes, so its end is sought from where it begins. The 2 steps over the
  // ">" and the line break after it.
  const std::size_t start = page.find('>', page.find("<BODY")) + 2;
  return page.substr(start, page.find("</BODY>") - start);
}

// X writes its arguments in brackets with a bar after each, so that empty ones and the borders
// between them can be seen. It is the only macro known here, which makes any other name an error.
std::string expand(std::string_view text, int expected = 0) {
  Srep macros;
  macros.Push("X", [](const Srep::Arguments& arguments, std::string& out) {
    out += '(';
    for (const std::string& each : arguments) out += each + '|';
    out += ')';
    return 0;
  });
  std::string out;
  EXPECT_EQ(macros.Expand(text, out), expected) << text;
  return out;
}

}  // namespace

TEST(Srep, CallsAreTakenApartAndExpandedFromWithin) {
  // A doubled opening bracket gives a plain one, and a closing bracket outside a call stands for
  // itself.
  EXPECT_EQ(expand("a[[b]c"), "a[b]c");
  EXPECT_EQ(expand("[ X ] [X a  b] [X 'a b'] [X a'b c'd]"), "() (a|b|) (a b|) (ab cd|)");
  // An inner call is expanded first and its result is one argument: [X 1] gives (1|), which the
  // outer call takes beside 2. Empty quotes still count as an argument, and a doubled bracket
  // becomes a single one within quotes too.
  EXPECT_EQ(expand("[X [X 1] 2] [X '' b] [X '[[']"), "((1|)|2|) (|b|) ([|)");
  // Four ways to fail, each with its own code: a call that is not closed, a quote that is not
  // closed, a name that was never pushed, and ten arguments.
  expand("[X a", VNK_BAD_EXPRESSION);
  expand("[X 'a]", 8);
  expand("[Y]", 9);
  expand("[X 1 2 3 4 5 6 7 8 9 10]", 7);
}

TEST(Styled, ListsStandWithinTheirItems) {
  // The bullet is one level deeper, so its list goes inside the still open item "a", and "2." goes
  // on with the outer list. The paragraph closes that list, so "3." must open a new one whose
  // START comes from its label.
  const std::string page = write("html", {text(u"One", 1), item(u"1.", u"a"), item(u"•", u"b", 2), item(u"2.", u"c"),
                                          text(u"between"), item(u"3.", u"d")});
  EXPECT_EQ(bodyOf(page),
            "<H1>One</H1>\n\n<OL START=\"1\" TYPE=\"1\">\n<LI>a<UL>\n<LI>b</LI>\n</UL>\n\n</LI>\n<LI>c</LI>\n</OL>\n\n"
            "<P>between</P>\n\n<OL START=\"3\" TYPE=\"1\">\n<LI>d</LI>\n</OL>\n\n");
}

TEST(Styled, NothingFromTheDocumentIsMarkupOrAMacro) {
  // Were the text expanded, [TITLE] would turn into the title. The control character at its end
  // has no place in the page and is left out.
  const std::string page = write("html4css", {text(u"</P><script>[TITLE]&\x01")}, u"</title><script>[Y]");
  EXPECT_EQ(page.find("<script>"), std::string::npos);
  EXPECT_NE(page.find("<TITLE>&lt;/title&gt;&lt;script&gt;[Y]</TITLE>"), std::string::npos);
  EXPECT_NE(page.find(">&lt;/P&gt;&lt;script&gt;[TITLE]&amp;</P>"), std::string::npos);
  const std::string rich = write("rtf", {text(u"}{\\par \u0142\U0001F600\u00E9\u2019")}, u"}");
  EXPECT_NE(rich.find("\\}\\{\\\\par \\u322\\'2a\\u-10179\\'2a\\u-8704\\'2a\\u233\\'e9\\u8217\\'92\\par"),
            std::string::npos);
  EXPECT_NE(rich.find("{\\title \\}}"), std::string::npos);
}

TEST(Styled, PlainTextHasWholeParagraphsAndLabels) {
  // A second level is set in by two blanks, an empty line follows the list as a whole and not its
  // items, and U+2028 breaks the line without ending the paragraph.
  EXPECT_EQ(write("text", {text(u"Head", 1), item(u"1.", u"a"), item(u"–", u"b", 2), text(u"one\u2028two")}),
            "Head\n\n1. a\n  – b\n\none\ntwo\n\n");
}

TEST(Styled, PlainTextBeginsWithTheHeadOfItsPagesButNotTheirNumber) {
  const struct {
    std::vector<istr> head;
    // U+FFFC holds the place of the page number. The run that has it is dropped whole, so "Page "
    // goes with it in the last case and no head is left to write. Blanks and tabs left over at
    // either end go too.
    const char* written;
  } kCases[] = {{{u"No. 22-451", u"\t", u"\uFFFC"}, "No. 22-451\n\na\n\n"},
                {{u"\uFFFC", u" ", u"No. 22-451"}, "No. 22-451\n\na\n\n"},
                {{u"Page \uFFFC"}, "a\n\n"}};
  for (const auto& each : kCases) {
    DItem head = text(u"");
    std::vector<TextRun>& runs = std::get<ParaInfo>(head.what).runs;
    // The runs are put in one by one, because the cases depend on where one run ends and the next
    // begins.
    runs.clear();
    for (const istr& run : each.head) runs.push_back({run});
    EXPECT_EQ(write("text", {text(u"a")}, u"", {}, {head}), each.written);
  }
}

TEST(Styled, MarkupOfLettersNests) {
  DItem para = text(u"a");
  // The second value of a run is its index into the styles of write(). Runs without one have the
  // plain style 0.
  std::get<ParaInfo>(para.what).runs = {{u"a "}, {u"b", 1}, {u" c"}, {u"d", 2}};
  EXPECT_EQ(bodyOf(write("html", {para})), "<P>a <B>b</B> c<STRIKE>d</STRIKE></P>\n\n");
}

TEST(Styled, UsualTextHasItsFontWhereNoStyleSheetNamesIt) {
  EXPECT_EQ(bodyOf(write("html4", {text(u"a")})), "<P><FONT FACE=\"Arial,sans-serif\" SIZE=\"3\">a</FONT></P>\n\n");
  EXPECT_EQ(bodyOf(write("html4css", {text(u"a")})), "<P>a</P>\n\n");
}

// Else the last letters of a short word would come to stand below it.
TEST(Styled, CellsOfRichTextHaveNoMoreWhiteThanTheTableLeaves) {
  DItem word = text(u"Pos.");
  std::get<ParaInfo>(word.what).props.leading = 12;
  VNKTable table{.columns = {24}, .rows = {{{.items = {word}}}}};
  // Each call sets the boxes of the shared table anew. \trgaph is the white on one side of a cell
  // in twips, twenty to a point. A word 20 wide in a column of 24 leaves 4 points, or 80 twips,
  // and two sides of 32 fit into that. A word of 10 leaves 14 points, and the white stops at 60,
  // which is 3 points.
  const auto whiteOf = [&](double width) {
    table.rows[0][0].items[0].box = {.top = 12, .left = 2, .bottom = 2, .right = 2 + width};
    table.rows[0][0].box = {.top = 14, .left = 0, .bottom = 0, .right = 24};
    const std::string made = write("rtf", {{.what = table}});
    return std::stoi(made.substr(made.find("\\trgaph") + 7));
  };
  EXPECT_EQ(whiteOf(20), 32);
  EXPECT_EQ(whiteOf(10), 60);
}

TEST(Styles, AllThatComeWithTheProgramAreSound) {
  for (const char* name : {"html", "html3", "html4", "html4css", "rtf", "text"}) {
    VNKStyle style;
    EXPECT_EQ(style.Load(vnkStyleFind(name), [](std::string_view) { return true; }), 0) << name;
    // A style can load well and still fail once its macros run, so each one also writes a
    // paragraph.
    EXPECT_FALSE(write(name, {text(u"x")}).empty());
  }
}

TEST(Styled, SettingsAct) {
  ExportSettings settings;
  // Settings go back to their defaults after each text is written, so a case has to set again
  // whatever it needs, as pageBreaks is below.
  const auto changed = [&](std::string_view style, std::vector<DItem> items) {
    const std::string made = write(style, std::move(items), u"Title", settings);
    settings = {};
    return made;
  };
  DItem second = text(u"b");
  second.page = 1;
  settings.pageBreaks = 1;
  // These are a backslash and the letter n, not a line break. The writer turns them into one.
  settings.pageBreakText = u"--\\n";
  EXPECT_EQ(changed("text", {text(u"a"), second}), "a\n\n--\nb\n\n");
  settings.pageBreaks = 1;
  EXPECT_EQ(bodyOf(changed("html", {text(u"a"), second})), "<P>a</P>\n\n<HR>\n<P>b</P>\n\n");
  // The quote has to come out as &quot;, or it would end the attribute and the rest would be read
  // as tags.
  settings.backgroundColour = "\"><script>";
  EXPECT_NE(changed("html", {}).find("<BODY bgcolor=\"&quot;&gt;&lt;script&gt;\">"), std::string::npos);
  settings.characterEncoding = 35;  // Western European (ISO)
  // The first letter has a byte of its own in this encoding, E4. The second has none, so the web
  // page gets a numeric reference and plain text its hexadecimal number in brackets.
  const std::string page = changed("html", {text(u"\u00E4\u0142")});
  EXPECT_NE(page.find("CHARSET=iso-8859-1"), std::string::npos);
  EXPECT_EQ(bodyOf(page), "<P>\xE4&#x0142;</P>\n\n");
  settings.characterEncoding = 35;
  EXPECT_EQ(changed("text", {text(u"\u00E4\u0142")}), "\xE4[0142]\n\n");
}

TEST(Styled, EachPageOfTheWebHasTheFilesThatPeopleChose) {
  const TempFolder folder;
  ExportSettings settings;
  settings.pageHeader = settings.pageFooter = true;
  settings.pageHeaderFile = folder.write("above", "<!--above-->");
  settings.pageFooterFile = folder.write("below", "<!--below-->");
  std::vector<DItem> items{text(u"One"), item(u"1.", u"Two"), text(u"Three")};
  // The third item moves to the next page. The list must be closed before the footer of the first
  // page, and both files come once for each page.
  items[2].page = 1;
  EXPECT_EQ(bodyOf(write("html", items, u"Title", settings)),
            "<!--above-->\n<P>One</P>\n\n<OL START=\"1\" TYPE=\"1\">\n<LI>Two</LI>\n</OL>\n\n<!--below-->\n"
            "<!--above-->\n<P>Three</P>\n\n<!--below-->\n");
}

TEST(Encodings, AllAreKnown) {
  for (const ExportEncoding& each : exportGetEncodings()) {
    std::string bytes;
    EXPECT_EQ(istrToEncoding(
                  "abc", each.converter, [](char32_t) { return std::string(); }, bytes),
              0)
        << each.name;
    EXPECT_FALSE(bytes.empty());
  }
  // The exact number shows when an encoding is added to the list or lost from it.
  EXPECT_EQ(exportGetEncodings().size(), 38U);
}

namespace {

// A line of two words at their places, as contents of layouts have it.
VNKContent laidOut(DItem line = text(u"One two")) {
  VNKContent content;
  content.styles = {{.family = "Arial", .size = 10}};
  content.pages = {{.page = 0, .width = 200, .height = 100}};
  line.box = {90, 20, 78, 60};
  line.frame = 0;
  std::get<ParaInfo>(line.what).lines = {{{20, 80}, 40, 9, -2, {{0, 3, 0, 18}, {4, 7, 22, 40}}}};
  content.items = {line};
  return content;
}

std::string writeLaidOut(std::string_view style, const VNKContent& content) {
  const TempFolder folder;
  VNKProgress progress;
  ExportSettings settings;
  settings.retainLayout = 1;
  EXPECT_EQ(exportWriteStyled(style, nullptr, content, settings, folder.file("out"), progress), 0) << vnkErrorMessage();
  return readWholeFile(folder.file("out"));
}

}  // namespace

TEST(StyledWriter, LayoutsKeepThePlacesOfWords) {
  const std::string web = writeLaidOut("html4css", laidOut());
  // The first word takes 22 points, from its own left edge at 0 to that of "two", while its
  // letters are stretched to the 18 they really cover. The baseline is 100 - 80 = 20 points below
  // the top of the page, and the paragraph begins a little above it.
  EXPECT_NE(web.find("<P STYLE=\"left: 20pt; top: 16.6pt; font-size: 10pt\"><SPAN CLASS=\"w\" STYLE=\"width: 22pt"),
            std::string::npos)
      << "a word is as wide as up to the next one, and a line stands on its baseline\n"
      << bodyOf(web);
  EXPECT_NE(web.find("two</SPAN></SPAN></P>"), std::string::npos);
  EXPECT_NE(web.find("width: 18pt; transform: scaleX(1."), std::string::npos) << "so are its letters";

  VNKContent scanned = laidOut();
  // Up is positive here but down is positive in CSS, hence the -3pt.
  std::get<ParaInfo>(scanned.items[0].what).lines[0].words[1].up = 3;
  EXPECT_NE(writeLaidOut("html4css", scanned).find("; position: relative; top: -3pt\"><SPAN CLASS=\"textStyle0\">two"),
            std::string::npos)
      << "which stands above its line";

  VNKContent down = laidOut();
  // In a line that goes down, the same 22 points become a height, and the top is the plain 100 -
  // 80 = 20.
  std::get<ParaInfo>(down.items[0].what).vertical = true;
  EXPECT_NE(writeLaidOut("html4css", down)
                .find("<P class=v STYLE=\"left: 20pt; top: 20pt; font-size: 10pt\"><SPAN "
                      "CLASS=\"w\" STYLE=\"height: 22pt\">"),
            std::string::npos)
      << "letters that stand upright in a line that goes down";

  DItem white = text(u"One two");
  VNKContent dark = laidOut(white);
  // Parts of a colour run from 0 to 1 here and to 255 in RTF. Places become twips, so the left
  // edge of 20 points is 400, and 208 is 10.4 points from the top, 9.6 above the baseline.
  dark.styles[0].colour = {1, 1, 1};
  const std::string rich = writeLaidOut("rtf", dark);
  EXPECT_NE(rich.find("\\shpleft400\\shptop208"), std::string::npos) << rich;
  EXPECT_NE(rich.find("\\red255\\green255\\blue255"), std::string::npos) << "it stands on the ground that it had";
}

TEST(StyledWriter, TextFromTheRightKeepsItsSizeAndEdgeInRichTextLayouts) {
  VNKContent content = laidOut(text(u"\u0627\u0628 \u0627"));
  std::get<ParaInfo>(content.items[0].what).fromRight = true;
  const std::string rich = writeLaidOut("rtf", content);
  EXPECT_NE(rich.find("\\rtlpar\\qr"), std::string::npos) << rich;
  // RTF takes the font of text from the right from \af and \afs and that of other text from \f and
  // \fs, so both are written. Sizes are in half points: 20 for 10.
  EXPECT_NE(rich.find("\\rtlch\\af0\\afs20\\ltrch\\f0\\fs20"), std::string::npos) << rich;
}

TEST(StyledWriter, LabelsInLayoutsKeepTheirColour) {
  VNKContent content = laidOut();
  // The words keep style 0, and red belongs to the label's style alone.
  content.styles.push_back({.family = "Arial", .size = 10, .colour = {1, 0, 0}});
  auto& para = std::get<ParaInfo>(content.items[0].what);
  para.label = u"\u2022";
  para.labelStyle = 1;
  para.props.list = DKTLList::Bullets;
  EXPECT_NE(writeLaidOut("rtf", content).find("\\red255\\green0\\blue0"), std::string::npos);
}

TEST(StyledWriter, PlainLayoutsAreGridsOfLetters) {
  VNKContent content = laidOut();
  DItem right = content.items[0];
  right.frame = 1;
  right.box = {90, 120, 78, 160};
  // The box and the start of the line have to move together. The words need no change, since they
  // are measured from that start.
  std::get<ParaInfo>(right.what).lines[0].start.x = 120;
  content.items.push_back(right);
  DItem below = content.items[0];
  below.frame = 2;
  below.box = {66, 32, 54, 72};
  std::get<ParaInfo>(below.what).lines[0].start = {32, 56};
  content.items.push_back(below);
  // The leftmost text is column 0. A start 100 points further right lands in column 17 and one 12
  // points further in column 2, so a letter takes about six points. The third line is 24 points
  // lower, which leaves one empty row between.
  EXPECT_EQ(writeLaidOut("text", content), "One two          One two\n\n  One two\n");
  const std::string table = writeLaidOut("html3", content);
  EXPECT_NE(table.find("HEIGHT=\"16\""), std::string::npos) << table;
  content.targets = 1;
  // The anchor comes after the two blanks and takes up no column, so the words stay where they
  // were.
  content.items[2].targets = {0};
  const std::string web = writeLaidOut("html", content);
  EXPECT_NE(web.find("\n  <A NAME=\"Place0\"></A>One two\n"), std::string::npos) << web;
}

TEST(StyledWriter, PagesCanBeRowsAndColumnsOfText) {
  const auto cellAt = [](double left, double top) {
    DItem item = text(u"x");
    item.box = {top, left, top - 10, left + 30};
    return item;
  };
  VNKContent content;
  content.pages = {{.page = 0, .width = 200, .height = 100}};
  // Tops of 90 and 91 make one row, and left edges of 120 and 124 one column. The columns are 120
  // - 20 = 100 wide and, up to the edge of the page, 200 - 120 = 80. The first row ends at 80 and
  // the last begins at 55, a gap of 25 with rows 10 high.
  content.items = {cellAt(20, 90), cellAt(120, 91), cellAt(124, 55)};
  exportMakeTabs(content);
  ASSERT_EQ(content.items.size(), 1U);
  const VNKTable& table = std::get<VNKTable>(content.items[0].what);
  EXPECT_EQ(table.columns, (std::vector<double>{100, 80}));
  ASSERT_EQ(table.rows.size(), 4U) << "two and a half rows of white are two empty ones";
  EXPECT_EQ(table.rows[0][1].items.size(), 1U);
  EXPECT_TRUE(table.rows[3][0].items.empty());
  EXPECT_EQ(table.rows[3][1].items.size(), 1U);
}

TEST(ExportMacros, FilesAreTakenInLineByLine) {
  const TempFolder folder;
  const std::string list = folder.write("list.txt", "a:1\r\nb [TITLE]:2\n");
  VNKContent content;
  ExportScene scene;
  scene.content = &content;
  scene.sections = exportFindSections(content);
  Srep macros;
  exportAddMacros(macros, scene);
  const auto expandAll = [&](const std::string& text, int expected = 0) {
    std::string out;
    EXPECT_EQ(macros.Expand(text, out), expected) << text << ": " << vnkErrorMessage();
    return out;
  };
  // Each line is parted at its colon and the quoted pattern is expanded for it. Lines end in \r\n
  // in the result even where the file has \n alone.
  EXPECT_EQ(expandAll("[INCLUDE '" + list + "' true '[INCLUDEFROM] = [INCLUDETO]']"), "a = 1\r\nb [TITLE] = 2\r\n")
      << "what a file says is never expanded";
  // With false, a file that can't be found gives nothing, while the last check shows that it is an
  // error otherwise. Outside an INCLUDE, the name of the line stands as it was written.
  EXPECT_EQ(expandAll("[INCLUDE /none false]|[INCLUDELINE]"), "|[INCLUDELINE]");
  // Setting and adding write nothing. Only the bare call gives the number, 3 + 2.
  EXPECT_EQ(expandAll("[COUNTER set 3][COUNTER 2][COUNTER]"), "5");
  std::string out;
  EXPECT_NE(macros.Expand("[INCLUDE /none]", out), 0);
}

// An image of two by one pixels on a layer, a table beside it, and an article.
TEST(ExportMacros, TellOfPicturesTablesAndArticles) {
  // The image must become object 5 and its layer object 6, as the references say, so the order of
  // the two additions matters. It covers 144 by 36 points, 2 by half an inch, so 300 by 150 pixels
  // give the 150x300 of PIC_REZ.
  PdfBuilder pdf = PdfBuilder::Page("q 144 0 0 36 10 10 cm /I Do Q", "/XObject<</I 5 0 R>>");
  pdf.AddStream(
      "/Type/XObject/Subtype/Image/Width 300/Height 150/BitsPerComponent 1/ColorSpace/DeviceGray/OC 6 0 R"
      "/OPI<</2.0<</Type/OPI/Version 2.0/F(C:\\\\press\\\\big.tif)/Tags 7>>>>",
      std::string(38 * 150, '\xAA'));
  // The ampersand shows that names of layers are escaped for the form of the scene, here HTML.
  pdf.Add("<</Type/OCG/Name(Photos & more)>>");
  const EditedPage page(pdf);
  VNKContent content;
  content.styles = {{.size = 10, .bold = true}};
  content.items.emplace_back().what = PictureInfo{.object = 0, .captions = {text(u"Above"), text(u"Below")}};
  content.items[0].box = {46, 10, 10, 154};
  auto& captions = std::get<PictureInfo>(content.items[0].what).captions;
  // Captions are told apart by place: this one lies above the picture's top of 46, the next below
  // its bottom of 10.
  captions[0].box = {60, 10, 50, 100};
  captions[1].box = {8, 10, 0, 100};
  VNKTable table;
  table.columns = {30, 20, 50};
  table.rows = {{{1, 2, {text(u"x")}}, {}}};
  ExportScene scene;
  scene.doc = page.doc();
  scene.content = &content;
  scene.usual = docxFindStyles(content);
  scene.sections = exportFindSections(content);
  scene.item = &content.items[0];
  scene.form = MarkupForm::HTML;
  scene.pictures = 1;
  // This width, not the 300 of the image, sets the size of the data: 101 pixels of one bit need 13
  // bytes, and 150 rows of them 1950.
  scene.pictureWidth = 101;
  Srep macros;
  exportAddMacros(macros, scene);
  const auto expandAll = [&](const std::string& text, int expected = 0) {
    std::string out;
    EXPECT_EQ(macros.Expand(text, out), expected) << text << ": " << vnkErrorMessage();
    return out;
  };
  EXPECT_EQ(expandAll("[PIC_NUM]/[PIC_COUNT] [PIC_DISP_NUM] [PIC_SPACE] [PIC_DEPTH] [PIC_REZ]"),
            "01/01 01 DeviceGray 1 150x300");
  EXPECT_EQ(expandAll("[BYTES_PER_LINE] [NUM_BYTES] [OPINAME none] [OPI Tags] [IMAGE_TAG] [IMAGE_XID]"),
            "13 1950 big.tif 7 Image 5");
  EXPECT_EQ(expandAll("[PICLAYER] [PICLAYERVIS]"), "Photos &amp; more 1");
  EXPECT_EQ(expandAll("[CAPTION top]|[CAPTION]"), "Above|Above Below");
  expandAll("[CAPTION middle]", VNK_INVALID_ARGUMENT);
  // Neither a table nor an article has been set yet, so macros that tell of them must fail rather
  // than write nothing.
  expandAll("[NUMROWS]", VNK_NOT_IN_SCOPE);
  expandAll("[THREAD]", VNK_NOT_IN_SCOPE);
  ExportCell cell{.cell = &table.rows[0][0], .columns = 2, .width = 50};
  // The macros look at the scene when they are expanded, not when they were added, so what is set
  // now counts. The scene and all it points to must therefore outlive their use.
  scene.table = &table;
  scene.cell = &cell;
  scene.row = scene.column = 1;
  EXPECT_EQ(expandAll("[NUMCOLS] [NUMROWS] [ROWINDEX] [COLINDEX] [COLSPANCHAR |] [CELLWIDTH] [SYLKFORMAT]"),
            "3 1 1 1 || 4 SDM23");
  // Articles count from 0 here and from 1 in the text, so 2 is written as 03. An offset of -5
  // would go before the first one and gives 01.
  content.thread = 2;
  EXPECT_EQ(expandAll("[THREAD_ID] [THREAD_ID -5]"), "03 01");
  expandAll("[COUNTER add 7]", VNK_SYNTAX);
  expandAll("[COUNTER set]", VNK_OUT_OF_RANGE);
}
