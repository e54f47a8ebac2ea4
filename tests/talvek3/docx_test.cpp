// Word files from values made by hand: what office programs refuse, and what people would miss.
#include "talvek3/writers/docx.h"

#include <gtest/gtest.h>

#include "dkd/document/dkdoc.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkprogress.h"
#include "global/vnkzip.h"
#include "talvek3/writers/docxfit.h"
#include "talvek3/writers/docxstyles.h"
#include "talvek3/writers/exportkinds.h"
#include "talvek3/writers/exportletters.h"
#include "talvek3/writers/exportplaced.h"
#include "tests/support/tempfolder.h"
#include "tests/talvek3/textitem.h"
#include "tests/visual/editedpage.h"

namespace {

// Makes a paragraph whose label was already split off, so words holds only what stands behind it.
// Just the bullet sign gives a list of bullets; "a)" counts as a number just as "1." does. The
// flag first marks an item that begins a list, which decides whether it may join the list before
// it.
DItem item(istrview label, istrview words, bool first = false) {
  DItem made = text(words);
  ParaInfo& para = std::get<ParaInfo>(made.what);
  para.label = label;
  para.firstItem = first;
  para.props.list = label == u"•" ? DKTLList::Bullets : DKTLList::Numbers;
  para.props.level = 1;
  return made;
}

// Gives the items one style, number 0, in Arial of 10 points. A test that needs a second look
// pushes it behind as style 1. No pages are set, so a test in which margins or places matter has
// to add them itself.
VNKContent contentOf(std::vector<DItem> items) {
  VNKContent content;
  content.items = std::move(items);
  content.styles = {{.family = "Arial", .size = 10}};
  return content;
}

// Returns the error code instead of checking it, because the test of cancelling expects a failure.
// The document is only given where a picture has to be drawn from a real page.
int write(const VNKContent& content, const std::string& path, VNKProgress& progress, DKDoc* doc = nullptr) {
  return exportWriteDocx(doc, content, {}, path, progress);
}

// Reads one part of the zipped file. A part that isn't there gives an empty string without a
// failure here, so it is the caller's check for some text that notices it.
std::string readPart(const std::string& path, const char* name) {
  std::shared_ptr<VNKSource> source;
  VNKZipReader reader;
  std::string part;
  EXPECT_EQ(VNKSource::Open(path, source), 0);
  EXPECT_EQ(reader.Open(source), 0);
  const VNKZipEntry* entry = reader.Find(name);
  EXPECT_EQ(entry ? reader.Read(*entry, part) : 0, 0);
  return part;
}

// Writes the whole file anew at each call, into a folder of its own. So a test can change its
// content between two calls and compare, and two parts read from the same content come from two
// exports.
std::string partOf(const VNKContent& content, const char* name, DKDoc* doc = nullptr) {
  const TempFolder folder;
  VNKProgress progress;
  EXPECT_EQ(write(content, folder.file("out.docx"), progress, doc), 0);
  return readPart(folder.file("out.docx"), name);
}

// Goes on one character behind the last match, so matches that overlap count too. The tests count
// whole tags or attributes with it, which makes one too many fail as well as one too few.
std::size_t countOf(const std::string& xml, std::string_view part) {
  std::size_t count = 0;
  for (std::size_t at = xml.find(part); at != std::string::npos; at = xml.find(part, at + 1)) ++count;
  return count;
}

}  // namespace

// Items join the list before them if their number follows on, even with plain text between. "2."
// goes on to list 1, while "a)" and the second "1." are marked as first and open lists 2 and 3.
// "3." isn't marked, but follows on "1.", so it gets list 4.
TEST(Docx, ListsCountOnAndBeginAnew) {
  const VNKContent content = contentOf({item(u"1.", u"one", true), text(u"between"), item(u"2.", u"two"),
                                        item(u"a)", u"other", true), item(u"1.", u"again", true), item(u"3.", u"far")});
  const std::string xml = partOf(content, "word/document.xml");
  EXPECT_EQ(countOf(xml, "<w:numId w:val=\"1\"/>"), 2U);  // goes on behind the text
  EXPECT_EQ(countOf(xml, "<w:numId w:val=\"2\"/>"), 1U);
  EXPECT_EQ(countOf(xml, "<w:numId w:val=\"3\"/>"), 1U);
  EXPECT_EQ(countOf(xml, "<w:numId w:val=\"4\"/>"), 1U);  // no item before it says "2."
  EXPECT_EQ(xml.find(">1."), std::string::npos) << "the label is no text";
  const std::string numbering = partOf(content, "word/numbering.xml");
  EXPECT_EQ(countOf(numbering, "<w:lvlText w:val=\"%1)\"/>"), 1U);
  // List 4 has to be told where it starts, or Word would show "1." instead of "3.".
  EXPECT_EQ(countOf(numbering, "<w:startOverride w:val=\"3\"/>"), 1U);
  // A list may also begin at 0, which must not be taken for "no number given".
  const VNKContent contents = contentOf({item(u"0.", u"How to read this", true), item(u"1.", u"Words")});
  EXPECT_EQ(countOf(partOf(contents, "word/numbering.xml"), "<w:startOverride w:val=\"0\"/>"), 1U);
}

// Here the numbers are part of the words, and the export has to find out which of them are labels.
// A number is one if it fits behind those before it: 2.1 follows the title 2, but 2.5 doesn't
// follow 2.1 and so remains text.
TEST(Docx, ClausesAreCountedWithTheTitlesAboveThem) {
  const VNKContent content =
      contentOf({text(u"1. Fees", 1), text(u"1.1 The fee is paid at once."), text(u"1.2 It is EUR 5."),
                 text(u"1.2.1 Or six."), text(u"2. Term", 1), text(u"2.1 It ends in May."),
                 text(u"2.5 million people live there."), text(u"7.3 This part begins within a chapter."),
                 text(u"7.4 So its title is missing."), text(u"7.4.1 Or it was left out.")});
  const std::string xml = partOf(content, "word/document.xml"), numbering = partOf(content, "word/numbering.xml");
  // These are 1, 1.1, 1.2, 1.2.1, 2 and 2.1, all in one list, so that Word counts them on together
  // when a clause is added.
  EXPECT_EQ(countOf(xml, "<w:numId w:val=\"1\"/>"), 6U);
  EXPECT_EQ(countOf(xml, "<w:numId w:val=\"2\"/>"), 3U);
  // The second level has index 1: 1.1, 1.2 and 2.1 from the first list, 7.3 and 7.4 from the
  // second.
  EXPECT_EQ(countOf(xml, "<w:ilvl w:val=\"1\"/>"), 5U);
  EXPECT_EQ(countOf(xml, ">Fees<"), 1U) << "the number is no text";
  EXPECT_EQ(countOf(xml, ">2.5 million people live there.<"), 1U);
  // No title 7 was found that Word could count, so the second list has the 7 as fixed text in its
  // labels and counts just the levels below it. With "%1" there, Word would put its own count in
  // that place.
  for (const char* form : {"%1.", "%1.%2", "%1.%2.%3", "7.%2", "7.%2.%3"})
    EXPECT_GE(countOf(numbering, "<w:lvlText w:val=\"" + std::string(form) + "\"/>"), 1U) << form;
}

// The first item has its text begin 18 points in, the others have no such place. One numbering
// can't have both forms, so the list is split: items 2 and 3 share a second one, which has a space
// behind its labels and starts at 2.
TEST(Docx, OnlyTextThatHangsStandsBehindATab) {
  std::vector<DItem> items = {item(u"1.", u"hangs", true), item(u"2.", u"goes on below its label"),
                              item(u"3.", u"too")};
  std::get<ParaInfo>(items[0].what).props.start = 18;
  const VNKContent content = contentOf(std::move(items));
  EXPECT_EQ(countOf(partOf(content, "word/document.xml"), "<w:numId w:val=\"2\"/>"), 2U);
  const std::string numbering = partOf(content, "word/numbering.xml");
  EXPECT_EQ(countOf(numbering, "<w:suff w:val=\"space\"/>"), 1U);
  // Word measures in twentieths of a point: 18 points are 360.
  EXPECT_EQ(countOf(numbering, "w:hanging=\"360\""), 1U);
  EXPECT_EQ(countOf(numbering, "<w:startOverride w:val=\"2\"/>"), 1U);
}

// In the contents of a book it would go on to the number of the page.
TEST(Docx, ATabStandsOnlyBehindLabelsThatLeaveRoomForIt) {
  // In Arial at 10 points "1." is about 8 points wide and leaves room before the text at 18.
  // "100." takes about 19, so a tab behind it would jump past that place to the next stop, and a
  // space has to do.
  for (const auto& [label, blanks] : {std::pair{u"1.", 0U}, {u"100.", 1U}}) {
    std::vector<DItem> items = {item(label, u"hangs", true)};
    std::get<ParaInfo>(items[0].what).props.start = 18;
    EXPECT_EQ(countOf(partOf(contentOf(std::move(items)), "word/numbering.xml"), "<w:suff w:val=\"space\"/>"), blanks);
  }
}

TEST(Docx, NothingFromTheDocumentIsMarkup) {
  // XML can't hold a control character such as 1, the value FFFF or half of a surrogate pair, not
  // even escaped; one of them would make the file unreadable. They are dropped, while brackets and
  // ampersands are escaped and stay visible.
  VNKContent content = contentOf({text(u"a</w:t><w:x/>&\x01\xFFFF\xD800 b", 2)});
  content.title = u"</dc:title><script>";
  EXPECT_NE(partOf(content, "word/document.xml").find("a&lt;/w:t&gt;&lt;w:x/&gt;&amp; b</w:t>"), std::string::npos);
  EXPECT_NE(partOf(content, "docProps/core.xml").find("&lt;/dc:title&gt;&lt;script&gt;"), std::string::npos);
}

// The first cell is two rows high and the second two columns wide. The model names a tall cell
// once, in its first row, but Word wants a cell in the rows below too, marked as going on.
TEST(Docx, CellsFromAboveGoOn) {
  VNKTable table;
  table.ruled = true;
  table.columns = {50, 60, 70};
  const auto cell = [](istrview words, int rows, int columns) { return VNKTableCell{rows, columns, {text(words)}}; };
  table.rows.push_back({cell(u"tall", 2, 1), cell(u"wide", 1, 2)});
  // This row leaves out the column that the tall cell covers: "middle" stands in the second column
  // and the empty cell in the third.
  table.rows.push_back({cell(u"middle", 1, 1), {}});
  table.rows[0][0].ruleLeft = ParaRule{.height = 1};
  table.headed = true;
  const std::string xml = partOf(contentOf({{.what = table}}), "word/document.xml");
  // Two cells in the first row and three in the second, where the tall one is written again.
  EXPECT_EQ(countOf(xml, "<w:tc>"), 5U);
  // Word refuses a cell without a paragraph, so even a cell with nothing in it gets an empty one.
  EXPECT_EQ(countOf(xml, "</w:tcBorders></w:tcPr><w:p><w:pPr><w:spacing w:after=\"0\"/></w:pPr></w:p></w:tc>"), 1U);
  // The wide cell spans the columns of 60 and 70 points: 130 times 20 gives 2600.
  EXPECT_EQ(countOf(xml, "<w:tcW w:w=\"2600\" w:type=\"dxa\"/><w:gridSpan w:val=\"2\"/>"), 1U);
  EXPECT_EQ(countOf(xml, "<w:vMerge/><w:tcBorders><w:left "), 1U) << "and so do their lines";
  EXPECT_EQ(countOf(xml, "<w:tblHeader/>"), 1U) << "its first row comes again on each page";
}

// Boxes are top, left, bottom and right in points, counted from the lower edge of the page. The
// logo drawn at 150, 60 with sides of 30 is therefore {90, 150, 60, 180}. The cases differ only in
// the texts around it, which decide whether it may float beside them.
TEST(Docx, LogosStandBesideTheLinesOfTheSender) {
  const EditedPage page(PdfBuilder::Page("150 60 30 30 re f", ""));
  const auto sheet = [](std::vector<Rect> texts) {
    std::vector<DItem> items;
    for (const Rect& box : texts) {
      items.push_back(text(u"The school"));
      items.back().box = box;
      std::get<ParaInfo>(items.back().what).props.leading = 10;
    }
    // The logo goes in behind the first text, so sheet needs at least one box. It has to match the
    // square drawn on the page, as that is what the picture is made from.
    items.insert(items.begin() + 1, {.box = {90, 150, 60, 180}, .what = PictureInfo{}});
    VNKContent content = contentOf(std::move(items));
    content.pages = {{0, 200, 100}};
    return content;
  };
  // Both lines end at 80, well to the left of the logo at 150, so it can hang on one of them.
  const std::string beside = partOf(sheet({{90, 10, 80, 80}, {78, 10, 68, 80}}), "word/document.xml", page.doc());
  EXPECT_EQ(countOf(beside, "<wp:anchor"), 1U) << beside;
  EXPECT_EQ(countOf(beside, "<w:p>"), 2U) << "it needs no line of its own";
  // The second text is 50 points high at a leading of 10, about five lines. That is no line of a
  // sender any more, so the logo stays in the flow.
  const std::string column = partOf(sheet({{98, 10, 92, 80}, {90, 10, 40, 80}}), "word/document.xml", page.doc());
  EXPECT_EQ(countOf(column, "<wp:anchor"), 0U) << "running text may be another column";
  // This paragraph reaches across to 180, over the place of the logo, so its lines have to wrap
  // around it.
  const std::string sign = partOf(sheet({{90, 60, 50, 180}}), "word/document.xml", page.doc());
  EXPECT_EQ(countOf(sign, "<wp:wrapSquare"), 1U) << "the first lines of a paragraph leave it room";
  VNKContent labels = sheet({{90, 10, 60, 140}});
  // The table takes a copy of the text before the next line puts the table in the place of that
  // same item. The other way round the words would be lost.
  VNKTable table{.placed = true, .columns = {30, 150}, .rows = {{{.items = {labels.items[0]}}, VNKTableCell()}}};
  labels.items[0].what = table;
  const std::string rows = partOf(labels, "word/document.xml", page.doc());
  EXPECT_EQ(countOf(rows, "<wp:wrapNone/>"), 1U) << "a table can't run around it: " << rows;
  // The logo needs a paragraph to hang on. It has to come before the table, for behind it the logo
  // would be placed from the table's lower end.
  EXPECT_LT(rows.find("<wp:anchor"), rows.find("<w:tbl>"));
}

// It would go to a page of its own, behind an empty one.
TEST(Docx, APictureAsHighAsItsPageGetsSmaller) {
  // The picture covers the whole sheet of 100 by 200 points.
  const EditedPage page(PdfBuilder::Page("0 0 100 200 re f", ""));
  VNKContent content = contentOf({{.box = {200, 0, 0, 100}, .what = PictureInfo{}}});
  content.pages = {{0, 100, 200}};
  const std::string xml = partOf(content, "word/document.xml", page.doc());
  const std::size_t at = xml.find(" cy=\"");
  ASSERT_NE(at, std::string::npos) << xml;
  // Drawings are measured in 12700ths of a point. The number begins five characters behind the
  // match, and stod stops at the closing quote. The limit of 170 leaves room for margins and for
  // the line that the picture stands in.
  EXPECT_LT(std::stod(xml.substr(at + 5)) / 12700, 170);
}

TEST(Docx, TheFirstTextStandsAsFarBelowItsLogoAsItDid) {
  const EditedPage page(PdfBuilder::Page("10 50 30 40 re f", ""));
  DItem name = text(u"The school");
  name.box = {66, 80, 58, 180};
  std::get<ParaInfo>(name.what).props.leading = 10;
  VNKContent content = contentOf({{.box = {90, 10, 50, 40}, .what = PictureInfo{}}, name});
  content.pages = {{.width = 200, .height = 100, .left = 18, .right = 18, .top = 18, .bottom = 18}};
  const std::string xml = partOf(content, "word/document.xml", page.doc());
  // The text area begins 18 points below the top of the sheet, at 82. The name begins at 66, so it
  // needs 16 points of white, which are 320 twentieths.
  EXPECT_EQ(countOf(xml, "<w:spacing w:before=\"320\""), 1U) << xml;
  EXPECT_LT(xml.find("w:before=\"320\""), xml.find("<wp:anchor")) << "the logo hangs on a paragraph without white";
}

TEST(Docx, ALogoTakesNoLineOfItsOwnBesideTheWordsOfTheHead) {
  const EditedPage page(PdfBuilder::Page("10 50 30 40 re f", ""));
  DItem name = text(u"The school");
  // The name, from 88 to 80, lies within the height of the logo, from 90 to 50. So both fit in one
  // paragraph of the header, which keeps the header low and the text below it in its place.
  name.box = {88, 80, 80, 180};
  VNKContent content = contentOf({text(u"Apples are red.")});
  content.pages = {{.width = 200, .height = 100, .left = 18, .right = 18, .top = 50, .bottom = 18}};
  content.heads = {{.header = {.all = {{.box = {90, 10, 50, 40}, .what = PictureInfo{}}, name}}}};
  const std::string head = partOf(content, "word/header1.xml", page.doc());
  EXPECT_EQ(countOf(head, "<w:p>"), 1U);
  EXPECT_EQ(countOf(head, "<w:drawing>"), 1U);
  // Now the name begins at 48, just below the logo's lower edge at 50. Nothing is beside the logo
  // any more, and it gets its own paragraph.
  content.heads[0].header.all[1].box = {48, 80, 40, 180};
  EXPECT_EQ(countOf(partOf(content, "word/header1.xml", page.doc()), "<w:p>"), 2U) << "it stands above them";
}

// A new section is needed where the numbers don't count on or the sheet changes. The second page
// starts at 1 behind a roman iii, and the third lies across, so each page becomes a section.
TEST(Docx, PagesAreNumberedAsTheyWere) {
  VNKContent content = contentOf({text(u"before"), text(u"chapter"), text(u"more")});
  content.items[1].page = 1;
  content.items[2].page = 2;
  content.pages = {{.page = 0, .width = 300, .height = 400, .number = 3, .numbers = 'r'},
                   {.page = 1, .width = 300, .height = 400, .number = 1},
                   {.page = 2, .width = 400, .height = 300, .number = 2}};
  const std::string xml = partOf(content, "word/document.xml");
  EXPECT_EQ(countOf(xml, "<w:sectPr>"), 3U);
  EXPECT_EQ(countOf(xml, "<w:pgNumType w:fmt=\"lowerRoman\" w:start=\"3\"/>"), 1U);
  EXPECT_EQ(countOf(xml, "<w:pgNumType w:start=\"1\"/>"), 1U);
  // The third page is number 2, which is what Word counts to by itself behind 1. A start written
  // there would be wrong as soon as somebody adds a page.
  EXPECT_EQ(countOf(xml, "<w:pgNumType"), 2U) << "the last ones count on";
}

// The table begins at 130 and the margin is 50, so it stands 80 points in. Its columns agree with
// the text in the second cell: 130 and 60 give the 190 where "Ben" begins.
TEST(Docx, TextsBesideEachOtherBeginWhereTheyDid) {
  DItem last = text(u"Ben");
  last.box = {300, 190, 290, 270};
  const VNKTable names{.placed = true, .columns = {60, 80}, .rows = {{{.items = {text(u"Ann")}}, {.items = {last}}}}};
  VNKContent content = contentOf({text(u"Title"), {.box = {300, 130, 290, 350}, .what = names}});
  content.pages = {{0, 400, 400, 50, 50, 50, 50}};
  EXPECT_EQ(countOf(partOf(content, "word/document.xml"), "<w:tblInd w:w=\"1560\""), 1U);
  std::get<VNKTable>(content.items[1].what).placed = false;
  // As a real table it gets the full 80 points, 1600 twentieths; texts that only stand side by
  // side get 2 points less, 1560.
  EXPECT_EQ(countOf(partOf(content, "word/document.xml"), "<w:tblInd w:w=\"1600\""), 1U) << "tables do so, too";
}

// Two fills are drawn: a band across the top and a box behind the second text. The numbers in
// parts pick them in the order in which the page draws them. The band keeps its place on the page,
// the box moves along with its text.
TEST(Docx, WhatLiesBehindTextsHangsOnThem) {
  const EditedPage page(PdfBuilder::Page("0.9 g 0 80 200 20 re f 20 20 60 40 re f", ""));
  VNKContent content = contentOf({text(u"above"), text(u"within")});
  content.items[0].box = {78, 20, 68, 80};
  content.items[1].box = {50, 30, 40, 70};
  content.pages = {{0, 200, 100}};
  content.backdrops = {{.box = {100, 0, 80, 200}, .what = PictureInfo{.captions = {}, .parts = {0}}},
                       {.box = {60, 20, 20, 80}, .what = PictureInfo{.captions = {}, .parts = {1}}}};
  const std::string xml = partOf(content, "word/document.xml", page.doc());
  EXPECT_EQ(countOf(xml, "behindDoc=\"1\""), 2U);
  EXPECT_LT(xml.find("<wp:positionV relativeFrom=\"page\"><wp:posOffset>0<"), xml.find("above"));
  // The box begins at 60 and its text at 50, so it hangs 10 points above the paragraph. In drawing
  // units that is -127000, negative because Word counts downwards.
  EXPECT_GT(xml.find("<wp:positionV relativeFrom=\"paragraph\"><wp:posOffset>-127000<"), xml.find("above"));
}

// The date of a festival, violet on its yellow badge beside a title: on the violet head nobody could read it.
TEST(Docx, BadgesBesideATitleStay) {
  DItem title = text(u"Festival"), date = text(u"3 July");
  title.box = {58, 20, 44, 80};
  date.box = {56, 150, 46, 180};
  const VNKTable beside{.placed = true, .columns = {120, 60}, .rows = {{{.items = {title}}, {.items = {date}}}}};
  VNKContent content = contentOf({{.box = {58, 20, 44, 200}, .what = beside}});
  content.pages = {{0, 200, 100}};
  const Rect badge{60, 140, 42, 190};
  content.backdrops = {{.box = badge, .what = PictureInfo{.captions = {}, .boxes = {{badge, {1, 1, 0}, 4}}}}};
  EXPECT_EQ(countOf(partOf(content, "word/document.xml"), "<a:srgbClr val=\"FFFF00\"/>"), 1U);
}

TEST(Docx, ABarCodeHangsOnTheTextBesideIt) {
  // All bars belong to one fill and so are one part of the page, number 0. Together they reach
  // from 150 to 184, like the box below.
  const EditedPage page(PdfBuilder::Page("150 60 2 20 re 154 60 6 20 re 164 60 20 20 re f", ""));
  VNKContent content = contentOf({text(u"above"), text(u"beside"), text(u"number")});
  content.items[0].box = {98, 20, 88, 80};
  content.items[1].box = {78, 20, 68, 80};
  content.items[2].box = {58, 150, 48, 184};
  content.pages = {{0, 200, 100}};
  content.backdrops = {{.box = {80, 150, 60, 184}, .what = PictureInfo{.captions = {}, .parts = {0}}}};
  const std::string xml = partOf(content, "word/document.xml", page.doc());
  ASSERT_EQ(countOf(xml, "<pic:pic>"), 1U);
  // "beside" stands at the same height as the bars, from 78 to 68, while the number below them
  // starts at 58. So the picture has to be written behind "above" and before "beside".
  EXPECT_GT(xml.find("<pic:pic>"), xml.find("above"));
  EXPECT_LT(xml.find("<pic:pic>"), xml.find("beside"));
}

// A fill with a colour and rounded corners can be a shape of Word's own, which people can
// recolour. No document is given, so there would be no page to draw a picture from.
TEST(Docx, ColouredBoxesNeedNoPicture) {
  VNKContent content = contentOf({text(u"within")});
  content.items[0].box = {50, 30, 40, 70};
  content.pages = {{0, 200, 100}};
  const Rect box{60, 20, 20, 80};
  content.backdrops = {{.box = box, .what = PictureInfo{.captions = {}, .boxes = {{box, {1, 0, 0}, 4}}}}};
  const std::string xml = partOf(content, "word/document.xml");
  EXPECT_EQ(countOf(xml, "behindDoc=\"1\""), 1U);
  // Word gives the corner as a share of the shorter side in 100000ths. The box is 60 by 40 with a
  // radius of 4, and 4 / 40 gives 10000.
  EXPECT_EQ(countOf(xml, "fmla=\"val 10000\""), 1U) << xml;
  // The last paragraph is the one with the text. Its lines have a fixed height, for in a taller
  // font they would grow past the lower edge of the box, which doesn't grow with them.
  EXPECT_NE(xml.find("w:lineRule=\"exact\"", xml.rfind("<w:p>")), std::string::npos) << "its text stays in it";
  EXPECT_EQ(countOf(xml, "<a:srgbClr val=\"FF0000\"/>"), 1U);
  EXPECT_EQ(countOf(xml, "<pic:pic>"), 0U);
}

TEST(Docx, FootersCountThePagesOfTheCopy) {
  constexpr struct {
    const char16_t* parts[2];
    std::size_t counts;
  } kCases[] = {{{u"Page \uFFFC of ", u"2"}, 1},    {{u"\uFFFC/2", u""}, 1},
                {{u"Page \uFFFC of 12", u""}, 0},   {{u"\uFFFC, 2 June", u""}, 0},
                {{u"Part 2, page \uFFFC", u""}, 0}, {{u"\uFFFC Chapter 2", u""}, 0}};
  for (const auto& each : kCases) {
    VNKContent content = contentOf({text(u"one"), text(u"two")});
    content.pages = {{.page = 0, .width = 300, .height = 400}, {.page = 1, .width = 300, .height = 400}};
    content.heads = {{.footer = {.all = {text(each.parts[0])}}}};
    // The second half comes as a run of its own. In the first case "of " and "2" are apart, so the
    // search must look across the border of two runs.
    std::get<ParaInfo>(content.heads[0].footer.all[0].what).runs.push_back({each.parts[1]});
    EXPECT_EQ(countOf(partOf(content, "word/footer1.xml"), " NUMPAGES "), each.counts) << istrtoUTF8(each.parts[0]);
  }
}

TEST(Docx, ACancelLeavesTheOldFile) {
  const TempFolder folder;
  ASSERT_EQ(vnkWriteFile(folder.file("out.docx"), "old"), 0);
  VNKProgress progress;
  // Cancelled before the export begins, so it has to stop at its first look at the progress.
  progress.Cancel();
  EXPECT_EQ(write(contentOf({text(u"new")}), folder.file("out.docx"), progress), VNK_CANCEL);
  std::string content;
  EXPECT_EQ(vnkReadFile(folder.file("out.docx"), content), 0);
  EXPECT_EQ(content, "old");
  // One file means that nothing half-written was left beside the old one.
  EXPECT_EQ(vnkListFiles(folder.path(), "*", false).size(), 1U);
}

// A watermark has no place in the text: it is a shape in the header, and Word shows it only on
// pages that use that header. With different left and right pages it therefore has to be written
// into both.
TEST(Docx, HeadersOfBothSidesHaveTheWatermark) {
  VNKContent content = contentOf({text(u"Apples are red.")});
  content.pages.emplace_back();
  DItem mark = text(u"Draft & more");
  mark.turn = 45;
  mark.box = {100, 0, 0, 100};
  std::get<ParaInfo>(mark.what).entity = "Watermark";
  content.heads = {{.sides = true, .header = {.all = {mark, text(u"Right")}, .even = {mark, text(u"Left")}}}};
  for (const auto& [part, words] : {std::pair("word/header1.xml", "Right"), {"word/header2.xml", "Left"}}) {
    const std::string xml = partOf(content, part);
    EXPECT_NE(xml.find("string=\"Draft &amp; more\""), std::string::npos) << xml;
    // The page model turns against the clock and this shape with it, so 45 becomes 360 - 45 = 315.
    EXPECT_NE(xml.find("rotation:315"), std::string::npos) << xml;
    EXPECT_NE(xml.find(words), std::string::npos) << xml;
  }
  EXPECT_EQ(countOf(partOf(content, "word/document.xml"), "w:type=\"even\""), 1U);
  // Word passes over the even headers unless the settings switch them on.
  EXPECT_EQ(countOf(partOf(content, "word/settings.xml"), "evenAndOddHeaders"), 1U);
}

TEST(Docx, TheFirstPageMayHaveItsOwnHeader) {
  VNKContent content = contentOf({text(u"Apples are red.")});
  content.pages.emplace_back();
  content.heads = {{.ownFirst = true,
                    .header = {.all = {text(u"On fruit")}, .first = {text(u"Fruit news, pp. 1-3")}},
                    .footer = {.all = {text(u"May")}, .first = {text(u"May")}}}};
  EXPECT_NE(partOf(content, "word/header2.xml").find("Fruit news"), std::string::npos);
  const std::string xml = partOf(content, "word/document.xml");
  EXPECT_EQ(countOf(xml, "<w:titlePg/>"), 1U);
  // One reference is for the header and one for the footer. With a title page switched on, Word
  // would leave the first foot blank if it had no reference, so it is written though its words are
  // the same.
  EXPECT_EQ(countOf(xml, "w:type=\"first\""), 2U) << "its footer is that of the others";
}

TEST(Docx, FootersStandWhereTheyDidButLeaveTheTextItsRoom) {
  // The text ends 60 points above the edge of the sheet. A footer of 10 points stays at 20. One of
  // 40 points would reach up to the text from there, so it goes down to 5. One that ends below the
  // sheet gets 0, as the distance can't be negative.
  constexpr struct { double top, bottom, place; } kCases[] = {{30, 20, 20}, {60, 20, 5}, {8, -2, 0}};
  for (const auto& [top, bottom, place] : kCases) {
    VNKContent content = contentOf({text(u"Apples are red.")});
    content.pages = {{0, 300, 400, 50, 50, 50, 60}};
    content.footer = {text(u"May")};
    content.footer[0].box = {top, 50, bottom, 250};
    content.heads = {{.footer = {.all = content.footer}}};
    const std::string xml = partOf(content, "word/document.xml");
    EXPECT_NE(xml.find("w:footer=\"" + std::to_string(twips(place)) + "\""), std::string::npos) << xml;
  }
}

// The words of the first cell fill 59 of its 60 points, so no white fits beside them. The gap has
// to come from the second cell, where "7" takes only 6.
TEST(Docx, AFullCellTakesNoWhiteFromOthers) {
  const auto cellOf = [](istrview words, double left, double width) {
    VNKTableCell cell{.items = {text(words)}, .box = {20, left, 0, left + 60}};
    std::get<ParaInfo>(cell.items[0].what).props.leading = 12;
    cell.items[0].box = {12, left, 0, left + width};
    return cell;
  };
  const VNKTable table{.columns = {60, 60}, .rows = {{cellOf(u"2014 to 2015", 0, 59), cellOf(u"7", 60, 6)}}};
  const std::string xml = partOf(contentOf({{.box = {20, 0, 0, 120}, .what = table}}), "word/document.xml");
  // The search begins at the words of the first cell. Margins are written before the words of
  // their cell, so what is found from there on is the margin of the second: 3 points, or 60
  // twentieths.
  EXPECT_NE(xml.find("<w:tcMar><w:left w:w=\"60\"", xml.find("2015")), std::string::npos) << xml;
  EXPECT_EQ(countOf(xml, "<w:tcMar>"), 1U) << xml;
}

TEST(Docx, CellsMayHaveLinesOfTheirOwn) {
  VNKTableCell cell{.items = {text(u"Ada Miller")}, .ruleAbove = ParaRule{.height = 1, .distance = 6}};
  const VNKTable table{.placed = true, .columns = {100}, .rows = {{cell}}};
  const std::string xml = partOf(contentOf({{.what = table}}), "word/document.xml");
  // Lines are measured in eighths of a point, so 1 point is 8. The white below the line is in
  // twentieths: 6 points are 120.
  EXPECT_NE(xml.find("<w:tcBorders><w:top w:val=\"single\" w:sz=\"8\""), std::string::npos) << xml;
  EXPECT_NE(xml.find("<w:tcMar><w:top w:w=\"120\""), std::string::npos) << xml;
}

TEST(Docx, TextsBesideEachOtherKeepTheirHeights) {
  DItem labels = text(u"Amount to pay"), value = text(u"7720 4418");
  labels.box = {90, 10, 80, 80};
  value.box = {60, 110, 50, 160};
  VNKTable table{.placed = true, .columns = {100, 100}, .rows = {{{.items = {labels}}, {.items = {value}}}}};
  // Takes the table by reference, so the second call sees that placed was changed. Without the
  // white, find gives npos, the largest value, and the comparison is false.
  const auto begins = [&table] {
    const std::string xml = partOf(contentOf({{.what = table}}), "word/document.xml");
    return xml.find("w:line=\"600\" w:lineRule=\"exact\"") < xml.find("7720 4418");
  };
  // The value begins at 60 and the label at 90. A row of Word starts all its cells at the top, so
  // a line of exactly 600 twentieths pushes the value down.
  EXPECT_TRUE(begins()) << "30 points lower";
  table.placed = false;
  EXPECT_FALSE(begins()) << "cells of a table begin at the top of their row";
}

TEST(Docx, TablesStayOnThePage) {
  VNKContent content = contentOf({});
  content.pages = {{0, 300, 400, 100, 50, 50, 50}};
  VNKTable table;
  table.columns = {120, 160};
  table.rows = {{{.items = {text(u"Note")}}, {.items = {text(u"What it is about")}}}};
  content.items = {{.box = {300, 20, 280, 260}, .what = table}};
  const std::string xml = partOf(content, "word/document.xml");
  // The table begins at 20 and the margin is 100, so it is moved out by 80 points to the left.
  EXPECT_NE(xml.find("<w:tblInd w:w=\"-1600\""), std::string::npos) << "it begins in the margin: " << xml;
  // The columns add up to 280 and would end at 300, the very edge of the sheet. So the second one
  // can't keep its 160 points, which would be 3200.
  EXPECT_EQ(xml.find("<w:gridCol w:w=\"3200\"/>"), std::string::npos) << "as wide as there is room: " << xml;
}

// A column of 30 points is too narrow for "Sterilization" in the font that Word will use, and the
// word would break in the middle. The first column has plenty of white to give away, while the
// third must not be the one that pays.
TEST(Docx, ColumnsGiveWordsInWiderFontsTheirRoom) {
  VNKContent content = contentOf({});
  content.pages = {{0, 400, 400, 50, 50, 50, 50}};
  VNKTable table;
  table.columns = {200, 30, 30};
  const auto row = [](std::initializer_list<istrview> texts) {
    std::vector<VNKTableCell> cells;
    for (const istrview each : texts) cells.push_back({.items = {text(each)}});
    return cells;
  };
  table.rows = {row({u"Method", u"Sterilization", u"Pill"}), row({u"All", u"42.9", u"9.7"})};
  content.items = {{.box = {300, 50, 280, 310}, .what = table}};
  const std::string xml = partOf(content, "word/document.xml");
  std::vector<int> columns;
  constexpr std::string_view kColumn = "<w:gridCol w:w=\"";
  // Reads the widths in the order of the columns; atoi stops at the closing quote.
  for (std::size_t at = xml.find(kColumn); at != std::string::npos; at = xml.find(kColumn, at + 1))
    columns.push_back(std::atoi(xml.c_str() + at + kColumn.size()));
  ASSERT_EQ(columns.size(), 3U);
  EXPECT_LT(columns[0], 4000);
  EXPECT_GT(columns[1], 1000) << "the word is about 58 points wide";
  EXPECT_GT(columns[2], 480) << "it keeps what it needs";
  // The table stays as wide as it was: 260 points are 5200 twentieths. Each of the three widths
  // may be rounded, so the sum may be off by as much.
  EXPECT_NEAR(columns[0] + columns[1] + columns[2], 5200, 3);
}

TEST(Docx, NamesOfNarrowColumnsStandOnTheirSide) {
  VNKTable table;
  table.columns = {50, 50};
  DItem name = text(u"Melissa");
  name.turn = 90;
  // The box is 40 high and 10 wide: the name is read from below upwards, and upright it would need
  // more than its share of a narrow heading row.
  name.box = {100, 60, 60, 70};
  table.rows = {{{.items = {text(u"City")}}, {.items = {name}}}};
  const std::string xml = partOf(contentOf({{.what = table}}), "word/document.xml");
  EXPECT_EQ(countOf(xml, "<w:textDirection w:val=\"btLr\"/>"), 1U);
}

// People turn the sheet to read a wide table of a book, but not a screen.
TEST(Docx, TablesThatLieAcrossTheirPageTurnIt) {
  // Gives the text of a copy whose second page holds just the table, 500 points high and 300 wide.
  // With withUpright a line that stands normally joins it, and then turning the sheet would only
  // move the trouble to that line.
  const auto copy = [](double turn, bool withUpright) {
    VNKTable table;
    table.columns = {200, 300};
    DItem cell = text(u"74.8");
    cell.turn = turn;
    table.rows = {{{.items = {cell}}, {.items = {cell}}}};
    VNKContent content = contentOf({{.page = 1, .box = {650, 100, 150, 400}, .what = table}});
    content.items.insert(content.items.begin(), text(u"The page before"));
    if (withUpright) content.items.push_back(text(u"Text")), content.items.back().page = 1;
    content.pages = {{0, 500, 800, 50, 50, 50, 50}, {1, 500, 800, 100, 100, 150, 150}};
    return partOf(content, "word/document.xml");
  };
  // It doesn't matter to which side the table was turned, for in Word it is upright on a sheet
  // that lies across.
  for (const double turn : {90, -90}) {
    const std::string xml = copy(turn, false);
    EXPECT_EQ(countOf(xml, "<w:pgSz w:w=\"16000\" w:h=\"10000\" w:orient=\"landscape\"/>"), 1U) << turn;
    EXPECT_EQ(countOf(xml, "<w:pgSz w:w=\"10000\" w:h=\"16000\"/>"), 1U) << "the page before stays";
    // The turned sheet is 800 wide with 150 on both sides, which leaves 500: just the columns of
    // 200 and 300. On the upright sheet there were only 300.
    EXPECT_EQ(countOf(xml, "<w:gridCol w:w=\"6000\"/>"), 1U) << "there is room for all of it";
    EXPECT_EQ(countOf(xml, "textDirection"), 0U);
  }
  EXPECT_EQ(countOf(copy(90, true), "landscape"), 0U);
  EXPECT_EQ(countOf(copy(0, false), "landscape"), 0U);
}

// A title has its page for itself, and a page that is nearly full only ends there.
TEST(Docx, PagesThatEndEarlyEndInWordToo) {
  VNKContent content = contentOf({text(u"A Title"), text(u"Thanks"), text(u"Text"), text(u"More")});
  // Where the text of the four pages ends. The first two stop far above the usual foot, so the
  // pages behind them need a break. The third ends at 80, only 30 above the fourth, and just flows
  // on.
  constexpr double kEnds[] = {300, 320, 80, 50};
  for (int page = 0; page < 4; ++page) {
    content.pages.push_back({page, 300, 400, 50, 50, 50, kEnds[page]});
    content.items[static_cast<std::size_t>(page)].page = page;
    content.items[static_cast<std::size_t>(page)].box = {350, 50, kEnds[page], 250};
  }
  const std::string xml = partOf(content, "word/document.xml");
  EXPECT_EQ(countOf(xml, "<w:pageBreakBefore/>"), 2U) << xml;
  // The first page must not ask for a break, or Word might begin with an empty one.
  EXPECT_GT(xml.find("<w:pageBreakBefore/>"), xml.find("A Title"));
}

// An exam has room to write in, which is no place for the next page.
TEST(Docx, WideWhiteStaysOnItsPage) {
  VNKContent content = contentOf({text(u"Question"), text(u"Other"), text(u"At the foot"), text(u"Next")});
  constexpr double kTops[] = {350, 250, 70, 350};
  for (std::size_t i = 0; i < 4; ++i) {
    content.items[i].page = i < 3 ? 0 : 1;
    content.items[i].box = {kTops[i], 50, kTops[i] - 20, 250};
  }
  content.pages = {{0, 300, 400, 50, 50, 50, 50}, {1, 300, 400, 50, 50, 50, 50}};
  const std::string xml = partOf(content, "word/document.xml");
  // 1160 twentieths are 58 points and 2320 are 116, so both gaps give up the same share. If they
  // stayed whole, slightly taller lines would push the last text to the next page.
  EXPECT_NE(xml.find("w:after=\"1160\""), std::string::npos) << "of 80 points, for other fonts need more room: " << xml;
  EXPECT_NE(xml.find("w:after=\"2320\""), std::string::npos) << xml;
  EXPECT_EQ(countOf(xml, "<w:pageBreakBefore/>"), 1U) << xml;
  // The last text now ends at 150 and leaves 100 points free below it, so the first gap keeps its
  // full 80 points, or 1600.
  content.items[2].box = {170, 50, 150, 250};
  EXPECT_NE(partOf(content, "word/document.xml").find("w:after=\"1600\""), std::string::npos)
      << "all of it, where the page has room";
}

// Price lists and leaflets are full to their foot, and each page has its title.
TEST(Docx, PagesWithTitlesOfOneSizeStayApart) {
  // Both pages are full down to 50, so the early end of a page can't be the reason for a break.
  // The sign is the title at the top of each, in the same larger style.
  VNKContent content = contentOf({text(u"Loans"), text(u"All that we lend"), text(u"Savings"), text(u"All you save")});
  for (std::size_t i = 0; i < 4; ++i) {
    content.items[i].page = static_cast<int>(i / 2);
    content.items[i].box = i % 2 ? Rect{320, 50, 50, 250} : Rect{350, 50, 325, 250};
    std::get<ParaInfo>(content.items[i].what).runs[0].style = i % 2 ? 0 : 1;
  }
  content.pages = {{0, 300, 400, 50, 50, 50, 50}, {1, 300, 400, 50, 50, 50, 50}};
  content.styles.push_back({.family = "Arial", .size = 20});
  EXPECT_EQ(countOf(partOf(content, "word/document.xml"), "<w:pageBreakBefore/>"), 1U);
  // At 12 points above text of 10 the first lines are no longer large enough to be titles of
  // pages, and the text flows on.
  content.styles[1].size = 12;
  EXPECT_EQ(countOf(partOf(content, "word/document.xml"), "<w:pageBreakBefore/>"), 0U);
}

// Office programs would take a second line along, and each page behind it would end elsewhere.
TEST(Docx, LoneLinesStayWhereTheyWere) {
  VNKContent content = contentOf({text(u"A text that goes on on the next page")});
  content.pages = {{0, 300, 400, 50, 50, 50, 50}, {1, 300, 400, 50, 50, 50, 50}};
  auto& para = std::get<ParaInfo>(content.items[0].what);
  para.props.leading = 12;
  para.lineCount = 4;
  // This many of the four lines stand on the first page. With 1 the first line is alone there,
  // with 3 the last one is alone on the next page, and only then must Word's rule against such
  // lines be off. With 2 both pages have two, and with 4 nothing is split.
  for (const int lines : {1, 2, 3, 4}) {
    content.items[0].box = {50.0 + 12 * lines, 50, 50, 250};
    EXPECT_EQ(countOf(partOf(content, "word/styles.xml"), "<w:widowControl w:val=\"0\"/>"), lines % 2) << lines;
  }
}

// Word numbers notes by itself, so a "1" that comes in its turn is left to it and its text isn't
// written. A dagger can't be counted and is written as a sign of its own, both in the text and at
// the note. The notes are 0 and 1 in the content but 1 and 2 in the file.
TEST(Docx, NotesKeepTheirSigns) {
  VNKContent content = contentOf({text(u"As he said")});
  auto& runs = std::get<ParaInfo>(content.items[0].what).runs;
  runs.push_back({.text = u"1", .note = 0});
  runs.push_back({.text = u"†", .note = 1});
  content.notes = {{text(u"In May")}, {text(u"In June")}};
  const std::string xml = partOf(content, "word/document.xml"), notes = partOf(content, "word/footnotes.xml");
  EXPECT_EQ(countOf(xml, "<w:footnoteReference w:id=\"1\"/></w:r>"), 1U) << xml;
  EXPECT_EQ(countOf(xml, "<w:footnoteReference w:customMarkFollows=\"1\" w:id=\"2\"/><w:t>†</w:t>"), 1U) << xml;
  EXPECT_EQ(countOf(notes, "<w:footnoteRef/>"), 1U) << notes;
  EXPECT_EQ(countOf(notes, "<w:t>†</w:t>"), 1U) << notes;
}

// Something stands at the foot of one page alone.
TEST(Docx, FullPagesGoOnOnTheNext) {
  VNKContent content = contentOf({text(u"One"), text(u"Two"), text(u"Three"), text(u"Mark")});
  for (int page = 0; page < 4; ++page) {
    // Three pages end at 50 and one goes down to 5. If that one set the usual foot, the others
    // would seem to end early and get breaks that tear the text apart.
    const double end = page < 3 ? 50 : 5;
    content.pages.push_back({page, 300, 400, 50, 50, 50, end});
    content.items[static_cast<std::size_t>(page)].page = page;
    content.items[static_cast<std::size_t>(page)].box = {350, 50, end, 250};
  }
  EXPECT_EQ(countOf(partOf(content, "word/document.xml"), "<w:pageBreakBefore/>"), 0U);
}

// A table that is too high for its page gets lower rows, but not where it has two pages.
TEST(Docx, RowsGiveTheirWhiteToFullPages) {
  const auto heightOf = [](int pages) {
    VNKTable table;
    table.columns = {100};
    // Twelve rows of 30 points need 360, but the page has only 300 between its margins.
    table.heights.assign(12, 30);
    for (int row = 0; row < 12; ++row) table.rows.push_back({VNKTableCell{.items = {text(u"Row")}}});
    VNKContent content = contentOf({{.box = {350, 50, 50, 150}, .what = table}});
    for (int page = 0; page < pages; ++page) content.pages.push_back({page, 300, 400, 50, 50, 50, 50});
    const std::string xml = partOf(content, "word/document.xml");
    // The number begins 19 characters behind the start of the tag. The first row stands for the
    // others, as all were given the same height.
    return std::stoi(xml.substr(xml.find("<w:trHeight w:val=\"") + 19));
  };
  EXPECT_LT(heightOf(1), 560);
  // With a second page to go on to, the rows keep their 30 points, which are 600 twentieths.
  EXPECT_EQ(heightOf(2), 600);
}

// An empty cell still holds a paragraph, and that is as high as its font. A row of 5 points needs
// a font of 4, given in half points as 8, and a line of 100 twentieths. The row of 40 has room for
// a normal one and is left alone.
TEST(Docx, RowsOfWhiteStayAsLowAsTheyWere) {
  VNKTable table;
  table.columns = {100};
  table.heights = {5, 40};
  table.rows = {{VNKTableCell()}, {VNKTableCell()}};
  const std::string xml = partOf(contentOf({{.what = table}}), "word/document.xml");
  EXPECT_EQ(countOf(xml, "w:line=\"100\" w:lineRule=\"atLeast\"/><w:rPr><w:sz w:val=\"8\"/>"), 1U) << xml;
}

// Only paragraphs can say that they begin a page.
TEST(Docx, TablesBeginTheirPage) {
  VNKTable table;
  table.columns = {50, 50};
  table.rows = {{VNKTableCell(), VNKTableCell()}};
  VNKContent content = contentOf({text(u"The End"), {.what = table}});
  for (int page = 0; page < 2; ++page) {
    content.pages.push_back({page, 300, 400, 50, 50, 50, 300});
    content.items[static_cast<std::size_t>(page)].page = page;
    content.items[static_cast<std::size_t>(page)].box = {350, 50, 300, 250};
  }
  const std::string xml = partOf(content, "word/document.xml");
  const std::size_t begin = xml.find("<w:pageBreakBefore/>");
  EXPECT_GT(begin, xml.find("The End")) << xml;
  EXPECT_LT(begin, xml.find("<w:tbl>")) << xml;
}

TEST(Docx, ColumnsAreSectionsOfTheirPage) {
  VNKContent content = contentOf({text(u"Title"), text(u"Left"), text(u"Right"), text(u"Below")});
  content.items[1].column = {2, 0, 50, 20};
  content.items[2].column = {2, 1, 180, 20};
  const std::string xml = partOf(content, "word/document.xml");
  // One section for the title, one for the two columns and one for the text below. Those behind
  // the first are continuous, or each would begin a new page.
  EXPECT_EQ(countOf(xml, "<w:sectPr>"), 3U) << xml;
  EXPECT_EQ(countOf(xml, "\"continuous\""), 2U);
  // Word keeps the settings of a section in its last paragraph, so they are found behind "Left",
  // where the columns are about to end, and not before it. The gap of 20 points is 400.
  const std::size_t columns = xml.find("<w:cols w:num=\"2\" w:space=\"400\"/>");
  EXPECT_GT(columns, xml.find("Left"));
  EXPECT_LT(columns, xml.find("Below"));
}

TEST(Docx, TitlesBeginWhereTheyDidOnTheirPage) {
  VNKContent content = contentOf({text(u"A Title"), text(u"Text")});
  // The first page has a top margin of 150 and the second one of 50. Word gets one section for
  // both, so the title needs the difference as white above it: 100 points, or 2000.
  content.pages = {{0, 300, 400, 50, 50, 150, 200}, {1, 300, 400, 50, 50, 50, 60}};
  content.items[0].box = {250, 50, 200, 250};
  content.items[1].page = 1;
  content.items[1].box = {350, 50, 60, 250};
  const std::string xml = partOf(content, "word/document.xml");
  EXPECT_EQ(countOf(xml, "w:before=\"2000\""), 1U) << xml;
}

TEST(Docx, BoldLinesStayWithTheTextBelowThem) {
  VNKContent content = contentOf({text(u"§ 9"), text(u"Liability"), text(u"Text"), text(u"Bold at the end")});
  content.styles.push_back({.family = "Arial", .size = 10, .bold = true});
  double top = 300;
  // The items are taken by reference, both to change them and because the third is told from the
  // others by its address. All are bold but that one, and each stands 20 points below the last.
  for (DItem& item : content.items) {
    ParaInfo& para = std::get<ParaInfo>(item.what);
    para.props.leading = 12;
    para.runs[0].style = &item == &content.items[2] ? 0 : 1;
    item.box = {top, 50, top - 12, 250};
    top -= 20;
  }
  const std::string xml = partOf(content, "word/document.xml");
  // "§ 9" has to stay with "Liability", and that with the text. The last bold line has nothing
  // below it to stay with.
  EXPECT_EQ(countOf(xml, "<w:keepNext/>"), 2U) << xml;
}

// Office programs would set them farther apart, and the page would end sooner.
TEST(Docx, TightLinesStayAsNearToEachOther) {
  // Gives the first five letters of the rule, which stand behind the 11 characters of its name and
  // a quote: "exact", or "atLea" for a least height.
  const auto ruleOf = [](double leading) {
    VNKContent content = contentOf({text(u"Text")});
    std::get<ParaInfo>(content.items[0].what).props.leading = leading;
    const std::string styles = partOf(content, "word/styles.xml");
    const std::size_t rule = styles.find("w:lineRule=");
    return rule == std::string::npos ? "" : styles.substr(rule + 12, 5);
  };
  // Arial of 10 points asks for about 11.5 from line to line. A leading of 10.5 is held only by a
  // fixed height, while 12 is more than the font wants and may grow. At 7 a fixed height would do
  // more harm than good.
  EXPECT_EQ(ruleOf(10.5), "exact");
  EXPECT_EQ(ruleOf(12), "atLea");
  EXPECT_EQ(ruleOf(7), "atLea") << "its letters would be cut off";
}

TEST(Docx, TitlesStayOnTheirLineInWiderFonts) {
  // The title in bold capitals is about 8.1 times as wide as its size. The line has 300 points: at
  // 20 the title takes about 162, but at 40 about 324, and its letters have to be set narrower to
  // stay on one line.
  const auto narrowed = [](double size) {
    VNKContent content = contentOf({text(u"SUMMER PARTY"), text(u"Text")});
    content.pages = {{0, 400, 400, 50, 50, 50, 50}};
    content.styles.push_back({.family = "Liberation Sans", .size = size, .bold = true});
    ParaInfo& title = std::get<ParaInfo>(content.items[0].what);
    title.runs[0].style = 1;
    title.props.leading = size;
    content.items[0].box = {350, 50, 350 - size, 350};
    content.items[1].box = {250, 50, 240, 350};
    return countOf(partOf(content, "word/document.xml"), "<w:w w:val=");
  };
  EXPECT_EQ(narrowed(20), 0U) << "there is room";
  EXPECT_EQ(narrowed(40), 1U);
}

// Else the last words of each paragraph would make a line more, and all paragraphs a page.
TEST(Docx, ParagraphsKeepTheirLinesInWiderFonts) {
  VNKContent content =
      contentOf({text(u"All that we know of apples is that they are red and round, and not of pears")});
  // The style is set before the widths are measured, as these depend on its font.
  content.styles = {{.family = "Liberation Sans", .size = 10}};
  ParaInfo& para = std::get<ParaInfo>(content.items[0].what);
  const ExportLetterWidths widths(content, {});
  const auto fitTo = [&](double column) { return docxFitToLines(content, para, widths, column); };
  EXPECT_EQ(fitTo(180), 1) << "nobody knows how many they were";
  para.lineCount = 2;
  // Looks for the border by steps of half a point: the first column in which two lines no longer
  // hold the text as it is. Just there a little narrowing must be enough to keep them.
  double narrowest = 400;  // where they have room as they are
  while (fitTo(narrowest) == 1) narrowest -= 0.5;
  EXPECT_GT(narrowest, 150);
  EXPECT_LT(fitTo(narrowest), 1);
  // In so narrow a column the letters would have to be squeezed beyond reading, so the text is
  // left as it is and takes its extra line.
  EXPECT_EQ(fitTo(100), 1) << "it can't be";
}

TEST(Docx, LinesOfFormsStayWholeBehindTheirNumbers) {
  VNKContent content = contentOf({text(u"j\tSmall employers and what they paid")});
  content.styles = {{.family = "Liberation Sans", .size = 10}};
  ParaInfo& para = std::get<ParaInfo>(content.items[0].what);
  // The tab leads to 40, so the words behind it need their own width and 40 more, however short
  // the "j" is. A column with 50 more has room; one with 35 lacks 5 points, and the letters get
  // narrower.
  para.props.tabs.emplace().push_back({40});
  const ExportLetterWidths widths(content, {});
  const double width = widths.GetOwn(0, u"Small employers and what they paid");
  EXPECT_EQ(docxFitToLine(para, widths, width + 50), 1);
  EXPECT_LT(docxFitToLine(para, widths, width + 35), 1) << "the tab leads there anyway";
  // A line break takes the place of the tab. The words then begin at the left edge, and 10 points
  // more than their width are enough.
  para.runs[0].text[1] = u'\u2028';
  EXPECT_EQ(docxFitToLine(para, widths, width + 10), 1) << "its own line";
}

TEST(Docx, LongLinesOfProgramsRunIntoTheMargin) {
  VNKContent content = contentOf({text(u"if (apples > pears) then buy more pears"), text(u"Text")});
  content.pages = {{0, 400, 400, 50, 100, 50, 50}};
  // The lines of a program mean something as they are, so this one may not be wrapped or narrowed.
  std::get<ParaInfo>(content.items[0].what).props.keepLines = true;
  content.items[0].box = {350, 50, 340, 350};
  content.items[1].box = {330, 50, 320, 300};
  // The text area ends at 300 and the line at 350. A negative indent lets it run those 50 points
  // into the margin, with one more to spare: 51 times 20 is 1020.
  EXPECT_EQ(countOf(partOf(content, "word/document.xml"), "w:right=\"-1020\""), 1U);
}

// A poster in Word is there to have its words changed, not to be set anew.
TEST(Docx, DesignedPagesKeepTheirPlaces) {
  // Goes the whole way from a real page, as it is the look of the page that decides. The colour
  // goes before the words, so the same sentence stands either on a dark ground over the whole
  // sheet or on plain white.
  const auto hasBoxes = [](const std::string& ground) {
    const EditedPage page(PdfBuilder::Page(ground + "BT /F 10 Tf 20 60 Td (Come and see us) Tj ET",
                                           "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
    const TempFolder folder;
    VNKProgress progress;
    ExportCount count;
    const std::string path = folder.file("out.docx");
    EXPECT_EQ(exportWritePages(page.doc(), {0}, *exportFindKind("docx"), {}, path, progress, count), 0);
    const std::string text = readPart(path, "word/document.xml");
    // A text in a box must not be written into the running text as well.
    EXPECT_EQ(countOf(text, "Come and see us"), 1U);
    return text.find("<w:txbxContent>") != std::string::npos;
  };
  EXPECT_TRUE(hasBoxes("0 0 0.4 rg 0 0 1000 1000 re f 1 g "));
  EXPECT_FALSE(hasBoxes(""));
}

TEST(Docx, ACoverKeepsItsPlacesThoughTheTextBehindItFlows) {
  const auto onPage = [](int page, istrview words) {
    DItem item = text(words);
    item.page = page;
    item.box = {350, 50, 340, 200};
    return item;
  };
  VNKContent content = contentOf({onPage(0, u"Cover set anew"), onPage(1, u"Running text"), onPage(4, u"End")});
  for (int page = 0; page < 5; ++page) content.pages.push_back({page, 400, 400, 50, 50, 50, 50});
  // Both pages look designed, but the second has text that runs on to later pages. Fixed boxes
  // would cut it there, so only page 0 is to be placed.
  content.pages[0].designed = content.pages[1].designed = true;
  content.pages[1].runs = true;
  EXPECT_EQ(exportFindPlaced(content), std::vector{0});
  EXPECT_EQ(countOf(partOf(content, "word/document.xml"), "<w:sectPr>"), 1U) << "until its places are known";
  content.heads = {{.header = {.all = {onPage(1, u"Head")}}}};
  content.notes = {{onPage(0, u"of the cover")}, {onPage(1, u"of the text")}};
  std::get<ParaInfo>(content.items[1].what).runs.push_back({u"2", 0, -1, 1});
  content.items[0].targets = {0};
  // The second reading of the cover, with the place of its line. It brings its own list of styles,
  // where number 0 is another font than in the content, so the numbers have to be matched when the
  // two are joined.
  VNKContent placed = contentOf({onPage(0, u"Cover")});
  placed.styles[0].family = "Poster";
  std::get<ParaInfo>(placed.items[0].what).lines = {{{50, 342}, 30, 9, -2, {{0, 5, 0, 30}}}};
  placed.pages = {content.pages[0]};
  // Takes the placed items over in place of those that page 0 had. It comes last, so that the
  // heads, notes and link targets set above show what survives the exchange.
  exportPlacePages(std::move(placed), content);
  const std::string xml = partOf(content, "word/document.xml");
  const std::size_t box = xml.find("<w:txbxContent>"), cover = xml.find("Cover<"), section = xml.find("<w:sectPr>"),
                    running = xml.find("Running text");
  EXPECT_TRUE(box < cover && cover < section && section < running && running != std::string::npos) << xml;
  EXPECT_EQ(countOf(xml, "<w:txbxContent>"), 1U);
  EXPECT_EQ(countOf(xml, "<w:sectPr>"), 2U);
  EXPECT_EQ(xml.find("set anew"), std::string::npos);
  // The cover's style 0 must still mean its own font here and not the Arial of the running text.
  EXPECT_LT(xml.find("Poster"), section) << "its own look";
  EXPECT_LT(xml.find("_Place0"), section) << "is still led to";
  EXPECT_LT(xml.find("<w:headerReference"), section + 20) << "a bare head: the cover has all that it shows";
  // The note of the cover was dropped with its items, so the note of the text moves up from the
  // second place to number 1.
  EXPECT_NE(xml.find("<w:footnoteReference w:id=\"1\"/>"), std::string::npos) << "the cover's note is gone";
}

TEST(Docx, StampsInTheMarginStayThere) {
  VNKContent content = contentOf({text(u"Text"), text(u"arXiv")});
  content.pages = {{0, 400, 400, 50, 50, 50, 50}};
  content.items[0].box = {350, 50, 340, 350};
  // The stamp lies between 10 and 22, wholly left of the margin at 50. In the flow it would push
  // the text down, so it gets a box of its own with turned letters.
  content.items[1].box = {300, 10, 200, 22};
  content.items[1].turn = 90;
  EXPECT_EQ(countOf(partOf(content, "word/document.xml"), "vert=\"vert270\""), 1U);
  // Now it stands inside the text area and comes first in the order, like the label at the side of
  // a chart.
  content.items[1].box = {300, 60, 200, 72};
  std::swap(content.items[0], content.items[1]);
  const std::string label = partOf(content, "word/document.xml");
  // The label begins at 300 and the paragraph it hangs on at 350, so it is 50 points lower: 50
  // times 12700 is 635000.
  EXPECT_EQ(countOf(label, "relativeFrom=\"paragraph\"><wp:posOffset>635000"), 1U) << "goes with its chart: " << label;
  // With both texts turned there is no upright text that a box could stand beside, so none is
  // made.
  content.items[1].turn = 90;  // all of the page
  EXPECT_EQ(countOf(partOf(content, "word/document.xml"), "vert=\"vert270\""), 0U);
}
