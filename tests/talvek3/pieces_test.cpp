// Exports in several files that belong together.
#include "talvek3/writers/exportpieces.h"

#include <gtest/gtest.h>

#include "corvan2/doc/items/itemtexts.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/form/dkthread.h"
#include "dkd/object/dknames.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkprogress.h"
#include "tests/corvan2/readcontents.h"
#include "tests/support/tempfolder.h"

namespace {

// A note gets a run of its own, a "*" behind the words. Link and note are indexes into the lists
// of the content, so 0 is a real one and -1 stands for none.
DItem text(istrview words, int link = -1, int note = -1) {
  ParaInfo para;
  para.runs = {{.text = istr(words), .link = link}};
  if (note >= 0) para.runs.push_back({.text = u"*", .note = note});
  return {.what = para};
}

}  // namespace

TEST(Pieces, LinksLeadToTheFileWhereTheirPlaceIsAndEachHasItsOwnNotes) {
  VNKContent content;
  content.styles = {{.family = "Arial", .size = 10}};
  // The link names place 7, which is set on an item of the second piece below. `targets` is 8 so
  // that it covers the number 7.
  content.links = {{{}, 7}};  // to the second piece
  content.targets = 8;
  content.notes = {{text(u"First note")}, {text(u"Second note")}};
  // The notes are crossed: the first piece points to note 1 and the second to note 0. A writer
  // that gave out notes in the order of the files, or all of them to each file, would fail below.
  std::vector<ExportPiece> pieces = {{u"", "a01", {text(u"There", 0, 1)}}, {u"", "a02", {text(u"Here", 0, 0)}}};
  pieces[1].items[0].targets = {7};
  const TempFolder folder;
  VNKProgress progress;
  const ExportKind* kind = exportFindKind("Simple HTML");
  ASSERT_EQ(exportWritePieces(nullptr, content, pieces, *kind, {}, folder.path(), "", progress), 0)
      << vnkErrorMessage();
  const std::string first = readWholeFile(folder.file("a01.html")), second = readWholeFile(folder.file("a02.html"));
  const auto has = [](const std::string& file, const char* part) { return file.find(part) != std::string::npos; };
  // The same link is written in two ways: with the file name from the other piece, and as a bare
  // "#Place7" from the piece that has the place itself.
  EXPECT_TRUE(has(first, "<A HREF=\"a02.html#Place7\">There</A>")) << first;
  EXPECT_TRUE(has(first, "Second note") && !has(first, "First note")) << first;
  EXPECT_TRUE(has(first, "<A HREF=\"a02.html\">Next -&gt;</A>") && !has(first, "Previous")) << first;
  EXPECT_TRUE(has(second, "<A HREF=\"#Place7\">Here</A>") && has(second, "First note")) << second;
  EXPECT_TRUE(has(second, "<A HREF=\"a01.html\">")) << second;
}

// However large the first letters of the document are.
TEST(Pieces, LinksToOtherPagesLookLikeTextOnTheirPage) {
  std::vector<std::string> pages;
  // Each title has 30 points and the text below it 10. The link has to begin right behind <P>, so
  // markup for another size between the two would fail the test.
  for (const char* title : {"Apples", "Pears"})
    pages.push_back("BT /C 30 Tf 20 150 Td (" + std::string(title) +
                    ") Tj /F 10 Tf 0 -40 Td (Words that people read on this page, and) Tj 0 -12 Td (some more of them "
                    "below the first line.) Tj ET");
  const EditedPage edited(pagesOf(pages));
  const TempFolder folder;
  VNKProgress progress;
  ExportCount count;
  // The numbers in the file names have two digits and begin at 01, so page index 1 is in
  // fruit02.html and links back to fruit01.html.
  ASSERT_EQ(exportWriteEachPage(edited.doc(), {0, 1}, *exportFindKind("HTML 4 - CSS"), {}, folder.path(), "fruit",
                                progress, count),
            0);
  const std::string second = readWholeFile(folder.file("fruit02.html"));
  EXPECT_NE(second.find("<P><A HREF=\"fruit01.html\">&lt;- Previous</A>"), std::string::npos) << second;
  EXPECT_EQ(second.find("<HR>"), std::string::npos) << "a page of its own";
}

// Pages have the heads of both sides when they are written one by one; articles have none.
TEST(Pieces, LeftPagesHaveTheirOwnHeads) {
  const EditedPage edited(pagesOf(bookWithTwoHeads()));
  // The bead starts the first article of the document, which is number 0 in the call of
  // exportWriteArticles below.
  ASSERT_TRUE(dkThreadInsertBead(nullptr, edited.page(), {160, 10, 140, 290}));
  // The writer below is a lambda without captures, which can reach a static variable but no local
  // one. A static also keeps its values when the test is repeated in one process, hence the
  // clear().
  static std::vector<VNKContent> written;
  written.clear();
  // This kind writes no file. It keeps the content that it is given, and the comma makes the
  // lambda return 0, which the export takes as success.
  const ExportKind kind = {"Sides",
                           "txt",
                           {.sides = true},
                           [](DKDoc*, const VNKContent& content, const ExportSettings&, const std::string&,
                              VNKProgress&) { return written.push_back(content), 0; }};
  const TempFolder folder;
  VNKProgress progress;
  ExportCount count;
  ASSERT_EQ(exportWriteEachPage(edited.doc(), {0, 1, 2, 3, 4, 5}, kind, {}, folder.path(), "fruit", progress, count),
            0);
  ASSERT_EQ(written.size(), 6U);
  // Index 1 is the second page, a left one, so its head is looked for on the even side.
  EXPECT_EQ(vnkItemsGetText(written[1].heads.at(0).header.even), u"\uFFFC\tA Book of Fruit");
  // The article is handed over as one content, which lands behind the six pages at index 6.
  ASSERT_EQ(exportWriteArticles(edited.doc(), {0}, kind, {}, folder.file("one.txt"), "fruit", progress), 0);
  ASSERT_EQ(written.size(), 7U);
  EXPECT_TRUE(written[6].header.empty() && written[6].heads.at(0).header.even.empty());
}

TEST(Pieces, DrawingsBehindTextsStayOnTheirPageOrAreCounted) {
  // The curve is drawn before the words, so it lies behind them. Two of the three pages have it,
  // from which come the 2 lost drawings and the {1, 1, 0} below.
  const std::string words =
                        "BT /F 10 Tf 40 150 Td (Words that people read on this page, and) Tj 0 -12 Td (some more "
                        "of them below the first line.) Tj ET",
                    curve = "1 0 0 RG 4 w 0 20 m 100 200 200 -50 300 190 c S " + words;
  const EditedPage edited(pagesOf({curve, curve, words}));
  const TempFolder folder;
  VNKProgress progress;
  ExportCount count;
  // Simple HTML counts both curves as lost, while Word keeps them and counts 0. The count is read
  // after each export, so it has to start anew although `count` is used again.
  for (const auto& [name, lost] : {std::pair("Simple HTML", 2), {"Microsoft Word (.docx)", 0}}) {
    const ExportKind& kind = *exportFindKind(name);
    ASSERT_EQ(exportWritePages(edited.doc(), {0, 1, 2}, kind, {}, folder.file("all"), progress, count), 0);
    EXPECT_EQ(count.backdrops, lost) << name;
  }
  static std::vector<std::size_t> written;
  written.clear();
  // This kind just records how many drawings each page hands to its writer. Written page by page,
  // a drawing has to stay with its own page and not move to the next.
  const ExportKind pages = {"Pages",
                            "txt",
                            {},
                            [](DKDoc*, const VNKContent& content, const ExportSettings&, const std::string&,
                               VNKProgress&) { return written.push_back(content.backdrops.size()), 0; }};
  ASSERT_EQ(exportWriteEachPage(edited.doc(), {0, 1, 2}, pages, {}, folder.path(), "fruit", progress, count), 0);
  EXPECT_EQ(written, (std::vector<std::size_t>{1, 1, 0}));
}

TEST(Pieces, AnArticleOnAnEmptyPageHasItsTitle) {
  // The page has no text at all, so the title of the article is the one thing to write. Inserting
  // the bead is what creates thread 0, hence that comes before its title is set.
  const auto doc = dkDocCreate(200, 300);
  ASSERT_TRUE(dkThreadInsertBead(nullptr, dkDocGetPage(doc.get(), 0), {100, 10, 50, 90}));
  dkThreadSetiInfo(dkDocGetThread(doc.get(), 0), DKN.Title, u"Still to be written");
  const TempFolder folder;
  for (const char* name : {"Microsoft Word (.docx)", "Rich Text (.rtf)", "Epub", "Simple HTML"}) {
    const ExportKind* kind = exportFindKind(name);
    VNKProgress progress;
    const std::string path = folder.file("article." + std::string(kind->suffix));
    EXPECT_EQ(exportWriteArticles(doc.get(), {0}, *kind, {}, path, "news", progress), 0) << name;
  }
  // The title is looked for in the HTML file alone, as the Word and Epub files are zip archives in
  // which a plain search finds no text. For the other kinds the export just has to succeed.
  EXPECT_NE(readWholeFile(folder.file("article.html")).find("Still to be written"), std::string::npos);
}
