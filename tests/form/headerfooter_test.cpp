// Headers, footers and Bates numbers.
#include "dkd/form/dkheaderfooter.h"

#include <gtest/gtest.h>

#include <fstream>

#include "corvan2/vnkpagetext.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/save/dkheaderfiles.h"
#include "dkd/save/dksave.h"
#include "global/vnkerror.h"
#include "tests/support/tempfolder.h"

namespace {

HeaderFooterRun runWith(istrview text, HeaderFooterItem::Position position) {
  HeaderFooterRun run;
  run.items.resize(1);
  run.items[0].text = text;
  run.items[0].position = position;
  return run;
}

std::string textOf(DKDoc* doc, int page) {
  std::string text = istrtoUTF8(vnkPageGetText(dkDocGetPage(doc, page)).text);
  while (!text.empty() && text.back() <= ' ') text.pop_back();
  return text;
}

std::unique_ptr<DKDoc> documentOf(int pages) {
  std::unique_ptr<DKDoc> doc = dkDocCreate(300, 200);
  while (dkDocGetPageCount(doc.get()) < pages) dkDocInsertBlankPage(doc.get(), 0, 300, 200);
  return doc;
}

}  // namespace

TEST(HeaderFooter, TextsAreSplitAtMacros) {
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
  run.pageFormat = "%d/%d";
  run.batesNumber = 98;
  run.batesDigits = 3;
  run.batesPrefix = u"A";
  run.pages = HeaderFooterRun::Even;
  ASSERT_EQ(dkDocAddHeaderFooter(doc.get(), run, nullptr), 0);
  EXPECT_EQ(run.batesNumber, 100);
  EXPECT_EQ(textOf(doc.get(), 0), "");
  EXPECT_EQ(textOf(doc.get(), 1), "A098: 2/4");
  EXPECT_EQ(textOf(doc.get(), 3), "A099: 4/4");

  ASSERT_EQ(dkDocDeletePages(doc.get(), 0, 0), 0);
  int count = 0;
  ASSERT_EQ(vnkFieldMacrosUpdate(doc.get(), count), 0);
  EXPECT_EQ(count, 2);
  EXPECT_EQ(textOf(doc.get(), 0), "A098: 1/3");
  EXPECT_EQ(textOf(doc.get(), 2), "A099: 3/3");
  ASSERT_EQ(vnkFieldMacrosUpdate(doc.get(), count), 0);
  EXPECT_EQ(count, 0);
}

TEST(HeaderFooter, PlacesLieWithinTheMargins) {
  HeaderFooterItem item;
  const auto place = [&](HeaderFooterItem::Position position, double width, double height) {
    item.position = position;
    const Rect r = dkHeaderFooterGetRect(item, width, height);
    return std::vector{r.left, r.bottom, r.right, r.top};
  };
  EXPECT_EQ(place(HeaderFooterItem::BottomRight, 612, 792), (std::vector<double>{176, 36, 576, 236}));
  EXPECT_EQ(place(HeaderFooterItem::TopCentre, 612, 792), (std::vector<double>{106, 556, 506, 756}));
  EXPECT_EQ(place(HeaderFooterItem::TopLeft, 200, 150), (std::vector<double>{36, 36, 164, 114}));
}

TEST(HeaderFooter, BatesNumbersGoOnFromFileToFileAndOverThoseThatFail) {
  const TempFolder folder;
  const auto path = [&](const char* name) { return (folder.path() / name).string(); };
  std::filesystem::create_directories(folder.path() / "a");
  std::filesystem::create_directories(folder.path() / "b");
  ASSERT_EQ(dkDocSave(documentOf(2).get(), path("a/x.pdf")), 0);
  ASSERT_EQ(dkDocSave(documentOf(1).get(), path("b/x.pdf")), 0);
  std::ofstream(path("broken.pdf")) << "no document";

  std::vector<HeaderFooterFile> files(3);
  files[0].path = path("a/x.pdf");
  files[1].path = path("broken.pdf");
  files[2].path = path("b/x.pdf");
  HeaderFooterRun run = runWith(u"[BATES] [DOCNUM]/[DOCCOUNT]", HeaderFooterItem::BottomLeft);
  ASSERT_EQ(vnkAddHeaderFooterToFiles(files, folder.path().string(), run, nullptr), 0);
  EXPECT_NE(files[1].error, 0);
  EXPECT_EQ(files[1].saved, "");
  EXPECT_NE(files[1].message, "");
  EXPECT_EQ(files[2].saved, path("x-2.pdf"));
  std::unique_ptr<DKDoc> last;
  ASSERT_EQ(dkDocOpen(files[2].saved, {}, last), 0);
  EXPECT_EQ(textOf(last.get(), 0), "000003 3/3");
}
