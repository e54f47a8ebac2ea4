// Articles stay closed rings whose parts their pages know, whatever a file makes of them.
#include <gtest/gtest.h>

#include <algorithm>

#include "dkd/document/dkdocpages.h"
#include "dkd/form/dkthread.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dksave.h"
#include "global/vnkerror.h"
#include "tests/support/pdfbuilder.h"
#include "tests/support/tempfolder.h"

namespace {

std::unique_ptr<DKDoc> open(const std::string& path) {
  std::unique_ptr<DKDoc> doc;
  EXPECT_EQ(dkDocOpen(path, {}, doc), 0);
  return doc;
}

// The pages of its parts. Each must be closed both ways, and each part stand in its page's list once.
std::vector<int> pagesOf(DKDoc* doc, const DKDict* thread) {
  std::vector<int> pages;
  const std::vector<DKDict*> beads = dkThreadGetBeads(thread);
  for (std::size_t i = 0; i < beads.size(); ++i) {
    // The modulo joins the last part to the first: of three parts, index 2 is followed by (2 + 1)
    // % 3 = 0. A single part has to point to itself.
    DKDict* next = beads[(i + 1) % beads.size()];
    EXPECT_EQ(dkDictGetDict(beads[i], DKN.N), next);
    EXPECT_EQ(dkDictGetDict(next, DKN.V), beads[i]);
    pages.push_back(dkDocFindPage(doc, dkDictGetDict(beads[i], DKN.P)->ref));
    // All pages are searched, not only the one the part names, so a part that also stands in the
    // list of another page counts as 2.
    int listed = 0;
    for (int page = 0; page < dkDocGetPageCount(doc); ++page) {
      const DKArray* list = dkDictGetArray(dkDocGetPage(doc, page)->dict, DKN.B);
      for (std::uint32_t j = 0; j < dkArrayGetCount(list); ++j) listed += dkArrayGet(list, j).asDict() == beads[i];
    }
    EXPECT_EQ(listed, 1);
  }
  return pages;
}

}  // namespace

TEST(Articles, StayWholeWhileTheyAndTheirPagesChange) {
  const TempFolder folder;
  auto doc = dkDocCreate(200, 300);
  while (dkDocGetPageCount(doc.get()) < 6) dkDocInsertBlankPage(doc.get(), 1, 200, 300);
  const Rect rect{100, 10, 50, 90};
  const DKDict* first = dkThreadInsertBead(nullptr, dkDocGetPage(doc.get(), 0), rect);
  DKDict* thread = dkDocGetThread(doc.get(), 0);
  // 99 lies far behind the last page and is accepted: pages 1 to 5 get one part each.
  ASSERT_EQ(dkThreadExtendToPages(doc.get(), thread, first, 99), 0);
  // With first given, the new part comes right behind it and not at the end. Page 5 now holds two
  // parts.
  dkThreadInsertBead(thread, dkDocGetPage(doc.get(), 5), rect, first);
  EXPECT_EQ(pagesOf(doc.get(), thread), (std::vector{0, 5, 1, 2, 3, 4, 5}));
  dkThreadSetiInfo(thread, DKN.Title, u"Żniwa");

  // The parts stand on pages 0, 5, 1, 2, 3, 4, 5. With page 0 moved to the end they are on 5, 4,
  // 0, 1, 2, 3, 4; without pages 1 and 2 the others are on 3, 2, 0, 1, 2; without the first two
  // parts 0, 1, 2 remain.
  ASSERT_EQ(dkDocMovePages(doc.get(), 0, 0, 6), 0);
  ASSERT_EQ(dkDocDeletePages(doc.get(), 1, 2), 0);
  ASSERT_EQ(dkThreadDeleteBeads(doc.get(), thread, 0, 1), 0);
  ASSERT_EQ(dkDocSave(doc.get(), folder.file("a.pdf")), 0);
  doc = open(folder.file("a.pdf"));
  thread = dkDocGetThread(doc.get(), 0);
  EXPECT_EQ(pagesOf(doc.get(), thread), (std::vector{0, 1, 2}));
  EXPECT_EQ(dkThreadGetiInfo(thread, DKN.Title), u"Żniwa");

  // Parts count from 0, so 3 is one too far for a ring of three. The next call takes page numbers,
  // of which 3 is the last, and returns how many parts went.
  EXPECT_EQ(dkThreadDeleteBeads(doc.get(), thread, 0, 3), VNK_OUT_OF_RANGE);
  EXPECT_EQ(dkThreadDeleteBeadsOnPages(doc.get(), thread, 0, 3), 3);
  EXPECT_EQ(dkDocGetThreadCount(doc.get()), 0);
  for (int i = 0; i < dkDocGetPageCount(doc.get()); ++i)
    EXPECT_FALSE(dkDictFind(dkDocGetPage(doc.get(), i)->dict, DKN.B));
}

TEST(Articles, GoAlongWithCopiedPages) {
  auto source = dkDocCreate(200, 300), target = dkDocCreate(200, 300);
  while (dkDocGetPageCount(source.get()) < 4) dkDocInsertBlankPage(source.get(), 1, 200, 300);
  const DKDict* first = dkThreadInsertBead(nullptr, dkDocGetPage(source.get(), 0), {100, 10, 50, 90});
  DKDict* thread = dkDocGetThread(source.get(), 0);
  ASSERT_EQ(dkThreadExtendToPages(source.get(), thread, first, 3), 0);
  dkThreadSetiInfo(thread, DKN.Title, u"Harvest");
  // Pages 2 and 3 land behind the only page of the target. Two of the four parts come along and
  // must close into a ring of their own.
  ASSERT_EQ(dkDocInsertPages(target.get(), 1, source.get(), 2, 3), 0);
  ASSERT_EQ(dkDocGetThreadCount(target.get()), 1);
  thread = dkDocGetThread(target.get(), 0);
  EXPECT_EQ(pagesOf(target.get(), thread), (std::vector{1, 2}));
  EXPECT_EQ(dkThreadGetiInfo(thread, DKN.Title), u"Harvest");
}

TEST(Articles, OfDamagedFilesAreWhatCanBeReached) {
  const TempFolder folder;
  PdfBuilder pdf;
  // Objects are numbered from 1 as they are added. Of these entries 5, 6 and 10 are threads, 3 is
  // a page and 99 does not exist.
  pdf.Add("<</Type/Catalog/Pages 2 0 R/Threads[5 0 R 3 0 R 99 0 R 6 0 R 10 0 R]>>");
  pdf.Add("<</Type/Pages/Count 2/Kids[3 0 R 4 0 R]/MediaBox[0 0 70 90]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R>>");
  pdf.Add("<</Type/Page/Parent 2 0 R>>");
  pdf.Add("<</F 7 0 R>>");
  pdf.Add("<</F 3 0 R>>");                     // its first part is a page
  pdf.Add("<</P 3 0 R/N 8 0 R/R[0 0 1 1]>>");  // leads into a ring that leaves it out
  pdf.Add("<</N 9 0 R/R[0 0 2 2]>>");          // stands on the page of the next one
  pdf.Add("<</P 4 0 R/N 8 0 R/R[0 0 3 3]>>");
  pdf.Add("<</F 9 0 R>>");  // has the parts of another one
  auto doc = open(folder.write("a.pdf", pdf.File()));
  const std::vector<DKBeadPlace> beads = dkDocGetBeads(doc.get());
  // From 5 the way goes over 7, 8 and 9 back to 8, where it must stop. 6 leads to a page and 10 to
  // a part already counted, so neither adds any.
  ASSERT_EQ(beads.size(), 3u);
  EXPECT_EQ(beads[1].page, 1);

  // The next change closes the ring.
  dkThreadInsertBead(beads[0].thread, dkDocGetPage(doc.get(), 0), {1, 0, 0, 1});
  EXPECT_EQ(dkThreadGetBeads(beads[0].thread).size(), 4u);
  EXPECT_EQ(dkDictGetDict(beads[0].bead, DKN.V), dkThreadGetBeads(beads[0].thread).back());

  // Articles without parts can be deleted, and no page goes with them.
  ASSERT_EQ(dkThreadDeleteBeads(doc.get(), dkDocGetThread(doc.get(), 3), 0, 0), 0);
  // Indexes count the entries of the array, unusable ones too: index 3 was object 6, and index 1
  // is the page.
  EXPECT_EQ(dkDocGetThread(doc.get(), 1), nullptr);
  ASSERT_EQ(dkDocSave(doc.get(), folder.file("b.pdf")), 0);
  EXPECT_EQ(dkDocGetPageCount(open(folder.file("b.pdf")).get()), 2);
}
