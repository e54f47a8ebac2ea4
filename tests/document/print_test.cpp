// What is printed shows the pages as they are, and nothing in it can be taken off or run.
#include <gtest/gtest.h>

#include "dkd/document/dkpage.h"
#include "dkd/save/dkprint.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkvisflags.h"
#include "global/vnkfile.h"
#include "tests/support/drawnpage.h"
#include "tests/support/tempfolder.h"

namespace {

// A red field at the left, which the content leaves scaled and saved; a comment for paper, one for the screen, a pen
// mark over the red, and a field.
PdfBuilder document() {
  // The last q stays open at half scale, so nothing a print adds may be drawn under it: the stamp
  // at x 50 to 90 would land at 25 to 45, and the check at x 70 would find white.
  PdfBuilder pdf = PdfBuilder::Page("1 0 0 rg 0 0 40 100 re f 0 0 1 rg 100 80 20 20 re f q 0.5 0 0 0.5 0 0 cm");
  pdf.Replace(1,
              "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[6 0 R]>>/OpenAction<</S/JavaScript/JS(app.alert)>>"
              "/Outlines<</First 7 0 R/Last 7 0 R>>>>");
  pdf.Replace(3,
              "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<>>/PieceInfo<</Maker<</Secret(x)>>>>"
              "/Annots[<</Subtype/Stamp/F 4/Rect[50 0 90 100]/AP<</N 5 0 R>>/A<</S/JavaScript/JS(x)>>>>"
              "<</Subtype/Stamp/Rect[160 0 200 100]/AP<</N 5 0 R>>>>"
              "<</Subtype/Highlight/F 4/Rect[0 0 20 40]/AP<</N 5 0 R>>>> 6 0 R]>>");
  // Objects are numbered in the order they are added: this stream is 5, the field 6 and the
  // outline entry 7, as the strings above refer to them. All four annotations share this green
  // shape, fitted to their own Rect.
  pdf.AddStream("/BBox[0 0 40 100]", "0 1 0 rg 0 0 40 100 re f");
  pdf.Add("<</Type/Annot/Subtype/Widget/FT/Btn/T(Ok)/F 4/Rect[120 0 150 60]/AP<</N 5 0 R>>>>");
  pdf.Add("<</Title(Chapter)/Dest[3 0 R/Fit]>>");
  return pdf;
}

struct Print {
  std::unique_ptr<DKDoc> doc;
  std::string bytes;
  std::string At(double x, double y) const { return DrawnPage(doc.get(), 1).At(x, y); }
};

// Prints the first page and opens the result. These are EXPECT checks because ASSERT works only in
// functions that return void. The last one holds the rule that comments are merged into the output
// alone, while the open document stays unmodified.
Print printed(DKDoc* doc, const DKPrintOptions& options) {
  const TempFolder folder;
  Print print;
  EXPECT_EQ(dkPagesPrint({dkDocGetPage(doc, 0)}, folder.file("a.pdf"), options), 0);
  EXPECT_EQ(dkDocOpen(folder.file("a.pdf"), {}, print.doc), 0);
  EXPECT_FALSE(dkDocIsModified(doc));
  return print;
}

}  // namespace

TEST(Print, CommentsAndFieldsBecomeAPartOfThePage) {
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(document().File()), {}, doc), 0);
  const Print all = printed(doc.get(), {});
  EXPECT_EQ(all.At(70, 50), "00FF00") << "the comment for paper";
  EXPECT_EQ(all.At(180, 50), "FFFFFF") << "the one for the screen";
  // The highlight multiplies: green over red leaves zero in each channel, where plain painting
  // would give 00FF00. It covers x 0 to 20 and y 0 to 40, so the next point still shows the bare
  // red.
  EXPECT_EQ(all.At(10, 20), "000000") << "a pen darkens what is there";
  EXPECT_EQ(all.At(30, 50), "FF0000");
  EXPECT_EQ(all.At(135, 30), "00FF00") << "the field";
  const DKDict* page = dkDocGetPage(all.doc.get(), 0)->dict;
  for (const char* key : {"Annots", "PieceInfo"}) EXPECT_FALSE(dkDictFind(page, dkNameCreate(key))) << key;
  for (const char* key : {"AcroForm", "OpenAction", "Outlines", "Names"})
    EXPECT_FALSE(dkDictFind(all.doc->catalog, dkNameCreate(key))) << key;

  DKPrintOptions plain;
  plain.comments = false;
  const Print fields = printed(doc.get(), plain);
  EXPECT_EQ(fields.At(70, 50), "FFFFFF");
  EXPECT_EQ(fields.At(10, 20), "FF0000");
  EXPECT_EQ(fields.At(135, 30), "00FF00") << "fields stay";
}

TEST(Print, EditsAreThereAndWhatIsHiddenIsNot) {
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(document().File()), {}, doc), 0);
  DKPage* page = dkDocGetPage(doc.get(), 0);
  // The first pickable object is the red field, so its place turns white while the blue square
  // stays. Its hidden mark must still be set on the open page after printing.
  dkVisSetHidden(page, dkPageGetPickable(page).at(0), true);
  const Print print = printed(doc.get(), {});
  EXPECT_EQ(print.At(30, 50), "FFFFFF");
  EXPECT_EQ(print.At(110, 90), "0000FF");
  EXPECT_TRUE(dkVisIsHidden(page, dkPageGetContent(page)->root->first));
}

TEST(Print, PagesAreLaidOnPaperAsTheyFit) {
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(document().File()), {}, doc), 0);
  DKPrintOptions options;
  // The sheet becomes 400 by 300. The page of 200 by 100 is scaled by min(400/200, 300/100) = 2 to
  // 400 by 200, which leaves a margin of 50 above and below. So y 55 is inside and y 45 is not,
  // and (140, 150) shows the source point (70, 50), the stamp.
  options.paperWidth = 300;  // upright paper, which is turned for this page
  options.paperHeight = 400;
  const Print print = printed(doc.get(), options);
  const DKPage* page = dkDocGetPage(print.doc.get(), 0);
  EXPECT_EQ(dkPageGetShownWidth(page), 400);
  EXPECT_EQ(dkPageGetShownHeight(page), 300);
  EXPECT_EQ(print.At(60, 55), "FF0000") << "twice as large, and in the middle";
  EXPECT_EQ(print.At(60, 45), "FFFFFF");
  EXPECT_EQ(print.At(140, 150), "00FF00");
}

TEST(Print, SeveralPagesShareASheet) {
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(document().File()), {}, doc), 0);
  DKPage* page = dkDocGetPage(doc.get(), 0);  // 200 points wide and 100 high
  DKPrintOptions options;
  options.paperWidth = 200;
  options.paperHeight = 400;
  // Each half of the sheet is 200 by 200, so a page keeps its size and is centred at y 50 to 150
  // or 250 to 350. The upper half is filled first, which puts the third page at the top of the
  // second sheet.
  options.perSheet = 2;
  const TempFolder folder;
  ASSERT_EQ(dkPagesPrint({page, page, page}, folder.file("a.pdf"), options), 0);
  Print print;
  ASSERT_EQ(dkDocOpen(folder.file("a.pdf"), {}, print.doc), 0);
  EXPECT_EQ(dkDocGetPageCount(print.doc.get()), 2);
  EXPECT_EQ(print.At(20, 100), "FF0000");
  EXPECT_EQ(print.At(20, 300), "FF0000");
  EXPECT_EQ(print.At(20, 200), "FFFFFF") << "between them";
  EXPECT_EQ(DrawnPage(print.doc.get(), 1, 1).At(20, 300), "FF0000");
  EXPECT_EQ(DrawnPage(print.doc.get(), 1, 1).At(20, 100), "FFFFFF") << "there is no fourth one";
}
