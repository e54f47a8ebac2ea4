// What the text layout keeps in a document, and when a file's stored layout is still to be trusted.
#include <gtest/gtest.h>

#include "dkd/document/dklayoutinfo.h"

#include "dkd/document/dkchanges.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/document/dksettings.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dksave.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkvisquery.h"
#include "global/vnkfile.h"
#include "tests/support/drawnpage.h"
#include "tests/support/tempfolder.h"

namespace {

// The old document lives until the caller assigns the result over it, so it may be saved to the
// path it was itself read from.
std::unique_ptr<DKDoc> saveAndOpen(DKDoc* doc, const std::string& path) {
  std::unique_ptr<DKDoc> saved;
  EXPECT_EQ(dkDocSave(doc, path), 0);
  EXPECT_EQ(dkDocOpen(path, {}, saved), 0);
  return saved;
}

}  // namespace

TEST(LayoutInfo, HoldsUntilSomethingElseChangesTheFile) {
  const TempFolder folder;
  const std::string path = folder.file("a.pdf");
  std::unique_ptr<DKDoc> doc = dkDocCreate(100, 100);
  dkDocInsertBlankPage(doc.get(), 1, 100, 100);
  dkDocInsertBlankPage(doc.get(), 2, 100, 100);
  // Takes doc by reference, so after each saveAndOpen it asks the newly opened document.
  const auto valid = [&](int page) { return dkPageHasValidStructure(dkDocGetPage(doc.get(), page)); };
  EXPECT_FALSE(dkDocLayoutInfoValid(doc.get()));
  // The second page has a layout of earlier times.
  dkArrayAppend(dkDictMakeArray(dkDocGetPage(doc.get(), 1)->dict, dkNameCreate("GIDArray")), DKObj(1));
  dkPageSetValidStructure(dkDocGetPage(doc.get(), 0), true);
  dkPageSetValidStructure(dkDocGetPage(doc.get(), 2), true);
  doc = saveAndOpen(doc.get(), path);
  // The middle page has an old array but was not marked, and saving must not make it valid.
  EXPECT_TRUE(valid(0) && !valid(1) && valid(2));

  // Changes the page without renewing its mark. The save must then drop the mark of this page and
  // keep that of page 0.
  dkPageSetChanged(dkDocGetPage(doc.get(), 2));
  doc = saveAndOpen(doc.get(), path);
  EXPECT_TRUE(valid(0) && !valid(2)) << "the content was written without its layout";
  {
    const DKSettingsScope settings;
    dkSettings().storeLayoutInfo = false;
    // Without stored layout the written file is not valid as a whole. Only the copy b.pdf is
    // affected, and the document goes on with its marks.
    EXPECT_FALSE(dkDocLayoutInfoValid(saveAndOpen(doc.get(), folder.file("b.pdf")).get()));
  }
  doc = saveAndOpen(doc.get(), path);
  // The marks hold only together with the modification date they were saved with. Another date
  // means that someone else wrote the file, so even the untouched page 0 loses its mark.
  dkDocSetInfo(doc.get(), "ModDate", u"D:20300101000000");  // as another program would
  EXPECT_FALSE(valid(0));
}

TEST(LayoutInfo, NumbersAndNamesStayWithTheDocument) {
  const TempFolder folder;
  std::unique_ptr<DKDoc> doc = dkDocCreate(100, 100);
  EXPECT_EQ(dkDocNextGID(doc.get()), 1);
  EXPECT_EQ(dkDocNextGID(doc.get()), 2);
  DKPage* page = dkDocInsertBlankPage(doc.get(), 1, 100, 100);
  // Only the number 2 is put on a page. The 1 was given out but is on none, so the search for it
  // at the end finds nothing.
  dkArrayAppend(dkDictMakeArray(page->dict, dkNameCreate("GIDArray")), DKObj(2));
  dkDocKeepGIDs(doc.get());
  ASSERT_EQ(dkDocMovePages(doc.get(), 1, 1, 0), 0);
  doc = saveAndOpen(doc.get(), folder.file("a.pdf"));
  // The count goes on at 3 after reopening, so a number already given out isn't used again.
  EXPECT_EQ(dkDocNextGID(doc.get()), 3);
  // The number follows its page, which was moved from index 1 to 0.
  EXPECT_EQ(dkDocFindPageByGID(doc.get(), 2), 0);
  EXPECT_EQ(dkDocFindPageByGID(doc.get(), 1), -1);
}

TEST(LayoutInfo, FramesAreFittedOnceWhenEditingEnds) {
  const std::unique_ptr<DKDoc> doc = dkDocCreate(100, 100);
  std::string fitted;
  // Both are 0 on purpose: it is the address that tells the frames apart, not the value.
  const int a = 0, b = 0;
  const auto fit = [&](char name) { return [&fitted, name] { fitted += name; }; };
  EXPECT_FALSE(dkDocQueueAutoFit(doc.get(), &a, fit('x'))) << "nothing is edited";
  EXPECT_FALSE(dkDocSetAutoFitQueuing(doc.get(), true));
  // Each frame is queued twice but fitted once, in the order in which it first came: b, then a.
  // The second run finds nothing left to do.
  for (int i = 0; i < 2; ++i) {
    EXPECT_TRUE(dkDocQueueAutoFit(doc.get(), &b, fit('b')));
    EXPECT_TRUE(dkDocQueueAutoFit(doc.get(), &a, fit('a')));
  }
  EXPECT_EQ(fitted, "");
  dkDocRunAutoFit(doc.get());
  dkDocRunAutoFit(doc.get());
  EXPECT_EQ(fitted, "ba");
  EXPECT_FALSE(dkDocSetAutoFitQueuing(doc.get(), false));
}

TEST(LayoutInfo, RecognisedTextIsCorrectedOverAPalePage) {
  // A scanned page in small: one black pixel stretched over 200 by 100, and on it a red letter in
  // text mode 3, which is invisible. The point 32, 50 lies on the letter and the image, 150, 50 on
  // the image alone.
  const PdfBuilder pdf = PdfBuilder::Page(
      "q 200 0 0 100 0 0 cm BI /W 1 /H 1 /BPC 8 /CS /G /F /AHx ID 00> EI Q BT 1 0 0 rg 3 Tr /F 90 Tf 20 20 Td (I) Tj "
      "ET",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica-Bold>>>>");
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
  DKPage* page = dkDocGetPage(doc.get(), 0);
  // Drawn before the mode changes, so it shows the page as it is: the image is black and the
  // letter unseen.
  const DrawnPage scanned(doc.get(), 1);
  EXPECT_EQ(scanned.At(32, 50), "000000");
  EXPECT_TRUE(dkPageFindObjectAt(page, {150, 50}, 1));
  dkDocSetOCRCorrectionMode(doc.get(), true);
  const DrawnPage corrected(doc.get(), 1);
  EXPECT_EQ(corrected.At(32, 50), "FF0000");
  // Black becomes BF, 191 of 255, so the image keeps about a quarter of its strength and the
  // letter stands out.
  EXPECT_EQ(corrected.At(150, 50), "BFBFBF");
  EXPECT_FALSE(dkPageFindObjectAt(page, {150, 50}, 1)) << "images are locked";
  EXPECT_TRUE(dkPageFindObjectAt(page, {32, 50}, 1));
}
