// Links and marked areas are read, made and changed as people set them up.
#include "corvan2/page/basics/annots.h"

#include <gtest/gtest.h>

#include <climits>

#include "dkd/form/dkannotlist.h"
#include "dkd/object/dknames.h"
#include "tests/support/pdfbuilder.h"
#include "tests/support/tempfolder.h"

namespace {

// Makes four pages, of which the second alone, object 4, holds the given annotations. Objects are
// referred to by the order in which they are added, so a target of 6 0 R is the fourth page. The
// tests ask for page 1, as pages count from 0.
std::unique_ptr<DKDoc> openWith(const std::string& annots) {
  const TempFolder folder;
  PdfBuilder pdf;
  pdf.Add("<</Type/Catalog/Pages 2 0 R>>");
  pdf.Add("<</Type/Pages/Count 4/Kids[3 0 R 4 0 R 5 0 R 6 0 R]/MediaBox[0 0 70 90]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Annots[" + annots + "]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R>>");
  pdf.Add("<</Type/Page/Parent 2 0 R>>");
  std::unique_ptr<DKDoc> doc;
  EXPECT_EQ(dkDocOpen(folder.write("a.pdf", pdf.File()), {}, doc), 0);
  return doc;
}

// The higher corner comes first, 50 before 20, so the corners have to be put in order before the
// top of what is read lies above its bottom.
std::string area(const std::string& action) {
  return "<</Type/Annot/Subtype/Link/Rect[10 50 60 20]/A<<" + action + ">>>>";
}

}  // namespace

TEST(MarkedAreas, HoldForPagesThatThereAre) {
  // The last page is 3 here. End 2 reaches to page 2, INT_MAX is cut to page 3, and -3 lies before
  // the area's own page and becomes page 1. The web link, the null, the number and the action that
  // is no dictionary count for nothing.
  const auto doc = openWith(area("/S/Velno#20Table#20Box/End 2/Flags 1") +
                            area("/S/Velno#20Crop#20Box/End " + std::to_string(INT_MAX)) +
                            area("/S/Velno#20Image#20Box/End -3") + area("/S/URI/URI(a)") + "null 7 <</A 5>>");
  const std::vector<VNKAnnot> areas = vnkDocReadAnnots(doc.get());
  // The loop reads three areas, so a wrong number has to end the test here.
  ASSERT_EQ(areas.size(), 3u);
  const int last[] = {2, 3, 1};
  for (std::size_t i = 0; i < 3; ++i) {
    EXPECT_EQ(areas[i].first, 1);
    EXPECT_EQ(areas[i].last, last[i]);
    EXPECT_GT(areas[i].rect.top, areas[i].rect.bottom);
  }
  EXPECT_TRUE(vnkAnnotGetSetup(areas[0].annot).ignoresBorders);
}

// Whoever made a link may have written more into it than is asked here.
TEST(Links, KeepWhatNobodyChanges) {
  const auto doc = openWith(
      "<</Type/Annot/Subtype/Link/Rect[0 0 9 9]/Dest[6 0 R/FitH 5]/BS<</W 2/S/D>>/Contents(x)>>"
      "<</Type/Annot/Subtype/Link/Rect[0 0 9 9]/A<</S/Launch/F<</F(a.txt)/Desc(b)>>/NewWindow true/Next 1>>>>"
      "<</Type/Annot/Subtype/Link/Rect[0 0 9 9]/A<</S/GoToR/F(a.pdf)/D[0/Fit]>>>>");
  const DKPage* page = dkDocGetPage(doc.get(), 1);
  DKDict *place = dkPageGetAnnot(page, 0), *file = dkPageGetAnnot(page, 1);
  // A setup that goes back just as it was read is no change, so the counter has to stay.
  const std::uint64_t changes = doc->changes;
  for (DKDict* annot : {place, file}) EXPECT_EQ(vnkAnnotAlter(annot, vnkAnnotGetSetup(annot)), 0);
  EXPECT_EQ(doc->changes, changes);
  EXPECT_FALSE(vnkAnnotIsActive(dkPageGetAnnot(page, 2)));

  VNKAnnotSetup setup = vnkAnnotGetSetup(place);
  setup.visible = false;
  EXPECT_EQ(vnkAnnotAlter(place, setup), 0);
  EXPECT_TRUE(dkDictFind(place, DKN.Dest));
  EXPECT_FALSE(vnkAnnotGetSetup(place).visible);

  setup = vnkAnnotGetSetup(file);
  // The new name goes into the file's own dictionary: Desc beside it and Next in the action have
  // to outlast it.
  setup.link.target = "c.txt";
  EXPECT_EQ(vnkAnnotAlter(file, setup), 0);
  const DKDict* action = dkDictGetDict(file, DKN.A);
  EXPECT_EQ(dkDictGetInt(action, DKN.Next), 1);
  EXPECT_TRUE(dkDictFind(dkDictGetDict(action, DKN.F), dkNameCreate("Desc")));
  EXPECT_EQ(vnkAnnotGetSetup(file).link.target, "c.txt");

  // A link becomes a marked area, and nothing of its target stays.
  setup = {};
  setup.kind = VNKAnnotKind::Table;
  setup.pages = 2;
  EXPECT_EQ(vnkAnnotAlter(place, setup), 0);
  EXPECT_FALSE(dkDictFind(place, DKN.Dest));
  EXPECT_EQ(vnkDocReadAnnots(doc.get()).size(), 1u);

  setup = {};
  setup.link.kind = DKLink::Place;
  // There is no page 9 among four, so no link is made, and the page must not keep a part of one
  // either.
  setup.link.dest.page = 9;
  const int count = dkPageGetAnnotCount(page);
  EXPECT_EQ(vnkAnnotCreate(dkDocGetPage(doc.get(), 1), {9, 0, 0, 9}, setup), nullptr);
  EXPECT_EQ(dkPageGetAnnotCount(page), count);
}
