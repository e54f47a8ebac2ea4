// Headers, footers and Bates numbers.
#include "dkd/form/dkheaderfooter.h"

#include <gtest/gtest.h>

#include <fstream>

#include "corvan2/page/vnkpagetext.h"
#include "dkd/content/dkpageplace.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/save/dkheaderfiles.h"
#include "dkd/save/dksave.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkvisual.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "tests/support/pdfbuilder.h"
#include "tests/support/tempfolder.h"

namespace {

// A run with one item, all else at its default: the margins, the digits of a Bates number and the
// pages that it covers.
HeaderFooterRun runWith(istrview text, HeaderFooterItem::Position position) {
  HeaderFooterRun run;
  run.items.resize(1);
  run.items[0].text = text;
  run.items[0].position = position;
  return run;
}

// Trailing blanks are cut, so tests can compare whole texts. The cast matters: bytes of UTF-8
// above 127 are negative where char is signed, and would be cut as if they were blanks.
std::string textOf(DKDoc* doc, int page) {
  std::string text = istrtoUTF8(vnkPageGetText(dkDocGetPage(doc, page)).text);
  while (!text.empty() && static_cast<unsigned char>(text.back()) <= ' ') text.pop_back();
  return text;
}

// A new document already has a page, so the loop adds the others. They are all blank, so it
// doesn't matter where they go in.
std::unique_ptr<DKDoc> documentOf(int pages) {
  std::unique_ptr<DKDoc> doc = dkDocCreate(300, 200);
  while (dkDocGetPageCount(doc.get()) < pages) dkDocInsertBlankPage(doc.get(), 0, 300, 200);
  return doc;
}

}  // namespace

TEST(HeaderFooter, TextsAreSplitAtMacros) {
  // The pieces put together give the text again. A bracket that begins no macro stays as text, but
  // a piece still begins there, as in a[b.
  const std::pair<istrview, std::vector<istr>> cases[] = {
      {u"Page [PAGENUM] of [PAGECOUNT]", {u"Page ", u"[PAGENUM]", u" of ", u"[PAGECOUNT]"}},
      {u"[[PAGENUM]", {u"[", u"[PAGENUM]"}},
      {u"a[b", {u"a", u"[b"}},
      {u"", {}},
  };
  for (const auto& [text, pieces] : cases) EXPECT_EQ(dkHeaderSplitTextIntoMacros(text), pieces);
}

TEST(HeaderFooter, NumbersAndCountsAreBroughtUpToDateAndBatesNumbersStay) {
  const std::unique_ptr<DKDoc> doc = documentOf(4);
  HeaderFooterRun run = runWith(u"[BATES]: [PAGENUM]", HeaderFooterItem::TopRight);
  // The first number is the page and the second the count of pages.
  run.pageFormat = "%d/%d";
  run.batesNumber = 98;
  run.batesDigits = 3;
  run.batesPrefix = u"A";
  // Even goes by the number that readers see, so the texts land on the indexes 1 and 3.
  run.pages = HeaderFooterRun::Even;
  ASSERT_EQ(dkDocAddHeaderFooter(doc.get(), run, nullptr), 0);
  // Two pages used 98 and 99. The run is left at the next free number, so it can go on in another
  // document.
  EXPECT_EQ(run.batesNumber, 100);
  EXPECT_EQ(textOf(doc.get(), 0), "");
  EXPECT_EQ(textOf(doc.get(), 1), "A098: 2/4");
  EXPECT_EQ(textOf(doc.get(), 3), "A099: 4/4");

  // Without its first page, the pages numbered 2 and 4 become 1 and 3 of 3. The update has to
  // write those numbers anew but leave A098 and A099, which belong to the page for good.
  ASSERT_EQ(dkDocDeletePages(doc.get(), 0, 0), 0);
  int count = 0;
  ASSERT_EQ(vnkFieldMacrosUpdate(doc.get(), count), 0);
  EXPECT_EQ(count, 2);
  EXPECT_EQ(textOf(doc.get(), 0), "A098: 1/3");
  EXPECT_EQ(textOf(doc.get(), 2), "A099: 3/3");
  ASSERT_EQ(vnkFieldMacrosUpdate(doc.get(), count), 0);
  // Nothing is out of date after the first update, so a second one changes nothing.
  EXPECT_EQ(count, 0);
}

// Also when the page was written anew since, and its own text is one of its objects.
TEST(HeaderFooter, NewTextsReplaceThoseOfTheSameKindAndPlace) {
  const std::unique_ptr<DKDoc> doc = documentOf(3);
  const auto put = [&doc](istrview text, HeaderFooterItem::Position position) {
    HeaderFooterRun run = runWith(text, position);
    return dkDocAddHeaderFooter(doc.get(), run, nullptr);
  };
  ASSERT_EQ(put(u"Offer", HeaderFooterItem::TopLeft), 0);
  ASSERT_EQ(put(u"[PAGENUM]", HeaderFooterItem::BottomCentre), 0);
  // Plain text at the same place replaces Offer; the page number is of another kind and stays.
  ASSERT_EQ(put(u"Contract", HeaderFooterItem::TopLeft), 0);
  EXPECT_EQ(textOf(doc.get(), 1), "Contract 2");
  dkPageGetContent(dkDocGetPage(doc.get(), 2));
  // The page is marked as changed so that its content is written from its objects. The texts
  // placed before must still be known as such afterwards.
  dkPageSetChanged(dkDocGetPage(doc.get(), 2));
  ASSERT_EQ(dkDocDeletePages(doc.get(), 0, 0), 0);
  ASSERT_EQ(put(u"[PAGENUM]", HeaderFooterItem::BottomRight), 0);
  // The number at the bottom right replaces the one at the bottom centre, or the old one would be
  // read here as well.
  EXPECT_EQ(textOf(doc.get(), 0), "Contract 1");
  EXPECT_EQ(textOf(doc.get(), 1), "Contract 2");
  int count = 0;
  ASSERT_EQ(dkDocRemovePlaced(doc.get(), DKPlaced::Header, count), 0);
  // Two pages with two texts each give 2, so pages are counted, not texts.
  EXPECT_EQ(count, 2);
  EXPECT_EQ(textOf(doc.get(), 1), "");
  ASSERT_EQ(put(u"[BATES]", HeaderFooterItem::BottomLeft), 0);
  const std::string bates = textOf(doc.get(), 1);
  ASSERT_EQ(put(u"Draft", HeaderFooterItem::TopLeft), 0);
  ASSERT_EQ(put(u"Draft", HeaderFooterItem::BottomLeft), 0);
  // Both drafts are added and the Bates number stays, although one draft has its corner. Each adds
  // a separator and five letters, 12 bytes together.
  EXPECT_EQ(textOf(doc.get(), 1).size(), bates.size() + 2 * std::string(" Draft").size());
}

TEST(HeaderFooter, TextThatWasThereIsNoticed) {
  for (const bool isThere : {true, false}) {
    // At 96 the digit lies where the centred number will go, at 150 it lies beside it.
    const std::string x = isThere ? "96" : "150";
    const PdfBuilder pdf = PdfBuilder::Page("BT /F 12 Tf " + x + " 36 Td (7) Tj ET",
                                            "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>");
    std::unique_ptr<DKDoc> doc;
    ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
    HeaderFooterRun run = runWith(u"[PAGENUM]", HeaderFooterItem::BottomCentre);
    // The function looks at headers that were placed, and there are none yet, so both cases give
    // -1.
    EXPECT_EQ(dkDocFindHeaderOnText(doc.get(), run), -1);
    ASSERT_EQ(dkDocAddHeaderFooter(doc.get(), run, nullptr), 0);
    EXPECT_EQ(dkDocFindHeaderOnText(doc.get(), run), isThere ? 0 : -1);
  }
}

TEST(HeaderFooter, PlacesLieWithinTheMargins) {
  HeaderFooterItem item;
  const auto place = [&](HeaderFooterItem::Position position, double width, double height) {
    item.position = position;
    const Rect r = dkHeaderFooterGetRect(item, width, height);
    return std::vector{r.left, r.bottom, r.right, r.top};
  };
  // The area is at most 400 by 200 and keeps 36 from the edges: 612 - 36 = 576 on the right, and
  // 576 - 400 = 176 on the left.
  EXPECT_EQ(place(HeaderFooterItem::BottomRight, 612, 792), (std::vector<double>{176, 36, 576, 236}));
  EXPECT_EQ(place(HeaderFooterItem::TopCentre, 612, 792), (std::vector<double>{106, 556, 506, 756}));
  // The page is too small for the full area, so it shrinks to what the margins leave: 200 - 72 =
  // 128 wide and 150 - 72 = 78 high.
  EXPECT_EQ(place(HeaderFooterItem::TopLeft, 200, 150), (std::vector<double>{36, 36, 164, 114}));
  // Margins of 36 don't fit into a height of 50. Instead of a negative height, a strip of 15 is
  // left around the middle, 25.
  EXPECT_EQ(place(HeaderFooterItem::TopLeft, 200, 50), (std::vector<double>{36, 17.5, 164, 32.5})) << "a receipt";
}

TEST(HeaderFooter, BatesNumbersGoOnFromFileToFileAndOverThoseThatFail) {
  const TempFolder folder;
  const auto path = [&](const char* name) { return (folder.path() / name).string(); };
  std::filesystem::create_directories(folder.path() / "a");
  std::filesystem::create_directories(folder.path() / "b");
  ASSERT_EQ(dkDocSave(documentOf(2).get(), path("a/x.pdf")), 0);
  ASSERT_EQ(dkDocSave(documentOf(1).get(), path("b/x.pdf")), 0);
  // The stream is a temporary, so the file is closed and complete at the end of this line.
  std::ofstream(path("broken.pdf")) << "no document";

  std::vector<HeaderFooterFile> files(3);
  files[0].path = path("a/x.pdf");
  files[1].path = path("broken.pdf");
  files[2].path = path("b/x.pdf");
  HeaderFooterRun run = runWith(u"[BATES] [DOCNUM]/[DOCCOUNT]", HeaderFooterItem::BottomLeft);
  // One broken file doesn't make the whole call fail; its error and message are in its own entry.
  ASSERT_EQ(vnkAddHeaderFooterToFiles(files, folder.path().string(), run, nullptr), 0);
  EXPECT_NE(files[1].error, 0);
  EXPECT_EQ(files[1].saved, "");
  EXPECT_NE(files[1].message, "");
  // Both inputs are called x.pdf and go to one folder, so the second gets a number.
  EXPECT_EQ(files[2].saved, path("x-2.pdf"));
  std::unique_ptr<DKDoc> last;
  ASSERT_EQ(dkDocOpen(files[2].saved, {}, last), 0);
  // The first file used the Bates numbers 1 and 2, and the broken one used none. It still counts
  // as a document, hence 3/3.
  EXPECT_EQ(textOf(last.get(), 0), "000003 3/3");
}

TEST(HeaderFooter, NoResultReplacesAFileThatIsStillToBeRead) {
  const TempFolder folder;
  std::filesystem::create_directories(folder.file("in"));
  std::filesystem::create_directories(folder.file("out"));
  std::vector<HeaderFooterFile> files(4);
  const char* names[] = {"in/a.pdf", "out/a.pdf", "in/b.pdf", "out/a-2.pdf"};
  for (std::size_t i = 0; i < files.size(); ++i) files[i].path = folder.file(names[i]);
  // The result of in/a.pdf can't be a.pdf or a-2.pdf, since both are inputs in that folder, so it
  // becomes a-3.pdf. An input there may keep its own name.
  EXPECT_EQ(vnkHeaderFileNames(files, folder.file("out")),
            (std::vector<std::string>{"a-3.pdf", "a.pdf", "b.pdf", "a-2.pdf"}));
  // Without a folder the names only have to differ from each other. The second a.pdf skips
  // a-2.pdf, which the last file has.
  EXPECT_EQ(vnkHeaderFileNames(files), (std::vector<std::string>{"a.pdf", "a-3.pdf", "b.pdf", "a-2.pdf"}));
}

TEST(HeaderFooter, LettersHaveOutlinesAlsoAfterAnUpdate) {
  const std::unique_ptr<DKDoc> doc = documentOf(1);
  HeaderFooterRun run = runWith(u"[PAGENUM]", HeaderFooterItem::TopLeft);
  // Without a fill colour only the outline is left, which is text mode 1 in PDF.
  run.items[0].colour.clear();
  run.items[0].stroke = "1 0 0 rg";
  run.items[0].strokeWidth = 2.5;
  ASSERT_EQ(dkDocAddHeaderFooter(doc.get(), run, nullptr), 0);
  const auto mode = [&](int page) { return vnkPageGetText(dkDocGetPage(doc.get(), page)).owners.at(0)->mode; };
  const auto width = [&](int page) {
    return vnkPageGetText(dkDocGetPage(doc.get(), page)).owners.at(0)->gstate->lineWidth;
  };
  EXPECT_EQ(mode(0), 1);
  EXPECT_EQ(width(0), 2.5);
  // The header moves to index 1 and its number from 1 to 2, so the update has to write it anew.
  // Mode and line width must come along.
  dkDocInsertBlankPage(doc.get(), 0, 300, 200);
  int updated = 0;
  ASSERT_EQ(vnkFieldMacrosUpdate(doc.get(), updated), 0);
  EXPECT_EQ(updated, 1);
  EXPECT_EQ(mode(1), 1);
  EXPECT_EQ(width(1), 2.5);
}

TEST(HeaderFooter, TextsReadAsTheyWereTyped) {
  const std::unique_ptr<DKDoc> doc = documentOf(3);
  const istrview texts[] = {u"\u0391\u03B8\u03AE\u03BD\u03B1", u"\u6771\u4EAC", u"\u0645\u0631\u062D\u0628\u0627 12"};
  for (int i = 0; i < 3; ++i) {
    HeaderFooterRun run = runWith(texts[i], HeaderFooterItem::TopLeft);
    // The run covers just one page, so each page has one script.
    run.first = run.last = i;
    ASSERT_EQ(dkDocAddHeaderFooter(doc.get(), run, nullptr), 0);
    // Arabic runs from right to left and its digits from left to right, so the letters must be put
    // back into the order of typing.
    EXPECT_EQ(textOf(doc.get(), i), istrtoUTF8(texts[i]));
  }
}
