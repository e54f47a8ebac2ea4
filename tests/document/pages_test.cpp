// Pages go from one document into another with what belongs to them, and with nothing else.
#include <gtest/gtest.h>

#include "dkd/document/dkcopy.h"
#include "dkd/document/dkdocoptions.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/document/dkguides.h"
#include "dkd/document/dkpageresize.h"
#include "dkd/document/dkpagetree.h"
#include "dkd/document/dkrespages.h"
#include "dkd/document/dktag.h"
#include "dkd/file/dkstream.h"
#include "dkd/form/dkbookmark.h"
#include "dkd/form/dkfield.h"
#include "dkd/form/dkformaction.h"
#include "dkd/form/dklayer.h"
#include "dkd/form/dkplaces.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dksave.h"
#include "dkd/security/dksecurity.h"
#include "dkd/visual/dkpagecontent.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkprogress.h"
#include "tests/support/drawnpage.h"
#include "tests/support/pdfbuilder.h"
#include "tests/support/tempfolder.h"

namespace {

using Doc = std::unique_ptr<DKDoc>;

// Both ends are included, so extract(doc, out, 2, 2) writes one page. The result is the error code
// of the writer, 0 for success.
int extract(DKDoc* doc, const std::string& path, int first, int last) {
  std::vector<DKPage*> pages;
  for (int page = first; page <= last; ++page) pages.push_back(dkDocGetPage(doc, page));
  return dkPagesWriteFile(pages, path);
}

// Three pages that inherit their size and share a font; the first links to the second by name and to the third
// directly. The second has a field, the third a hidden layer. Bookmarks lead to the first and the third.
std::string source() {
  // Objects are numbered in the order in which they are added, from 1 on: pages 3 to 5, font 6,
  // content 8, field group 9, layer 10, bookmarks 11. Something new belongs at the end, or the
  // references stop fitting.
  PdfBuilder pdf;
  pdf.Add(
      "<</Type/Catalog/Pages 2 0 R/Dests<</there[4 0 R/Fit]>>/AcroForm<</Fields[9 0 R]/DA(/F 9 Tf)>>"
      "/OCProperties<</OCGs[10 0 R]/D<</OFF[10 0 R]>>>>/Outlines 11 0 R>>");
  pdf.Add("<</Type/Pages/Count 3/Kids[3 0 R 4 0 R 5 0 R]/MediaBox[0 0 70 90]/Resources<</Font<</F 6 0 R>>>>>>");
  // The second link stands directly in the array and has no object number, unlike the first, so
  // both ways of storing an annotation are covered.
  pdf.Add("<</Type/Page/Parent 2 0 R/Contents 8 0 R/Annots[7 0 R<</Subtype/Link/A<</S/GoTo/D[5 0 R/Fit]>>>>]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Annots[13 0 R]/StructParents 7>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Annots[15 0 R]/Resources<</Font<</F 6 0 R>>/Properties<</L 10 0 R>>>>>>");
  // The prefix of six letters marks a subset font. The test of resource pages relies on this font
  // being found as "Shared".
  pdf.Add("<</Type/Font/Subtype/Type1/BaseFont/ABCDEF+Shared>>");
  pdf.Add("<</Subtype/Link/Dest/there/P 3 0 R>>");
  pdf.AddStream("", "(first)Tj");
  // A field without a widget of its own, whose two kids lie on different pages. Taking one page
  // must not pull in the other through this parent.
  pdf.Add("<</T(group)/Kids[13 0 R 15 0 R]>>");
  pdf.Add("<</Type/OCG/Name(Hidden)>>");
  pdf.Add("<</Type/Outlines/First 12 0 R/Last 14 0 R/Count 2>>");
  pdf.Add("<</Title(One)/Parent 11 0 R/Next 14 0 R/Dest[3 0 R/Fit]>>");
  pdf.Add("<</Subtype/Widget/FT/Tx/T(name)/Parent 9 0 R/P 4 0 R/Rect[0 0 1 1]>>");
  pdf.Add("<</Title(Three)/Parent 11 0 R/Prev 12 0 R/Dest[5 0 R/Fit]>>");
  pdf.Add("<</Subtype/Widget/FT/Tx/T(other)/V(of the third page)/Parent 9 0 R/P 5 0 R/Rect[0 0 1 1]>>");
  return pdf.File();
}

// EXPECT lets the function return even when opening failed; the test then reports the error text
// and goes on.
Doc open(const std::string& path, istrview password = {}) {
  Doc doc;
  EXPECT_EQ(dkDocOpen(path, password, doc), 0) << vnkErrorMessage();
  return doc;
}

DKDict* pageDict(const Doc& doc, int index) {
  return dkDocGetPage(doc.get(), index)->dict;
}
DKDict* annot(const Doc& doc, int page, std::size_t index) {
  return dkArrayGet(dkDictGetArray(pageDict(doc, page), DKN.Annots), index).asDict();
}
// Accepts a name as well as an array, as dkDocFindDest resolves both. The result is the index of
// the page, or -1 where the destination is not found or does not begin with a reference to an
// object.
int linkTarget(const Doc& doc, const DKObj& dest) {
  const DKArray* array = dkDocFindDest(doc.get(), dest);
  return array && array->items[0].type == DKType::Ref ? dkDocFindPage(doc.get(), array->items[0].ref) : -1;
}
DKDict* fontOf(const Doc& doc, int page) {
  const DKDict* fonts = dkDictGetDict(dkDocGetPage(doc.get(), page)->resources, DKN.Font);
  return dkDictGetDict(fonts, DKN.F);
}

TEST(Pages, GoThroughMemoryOneByOne) {
  const TempFolder folder;
  const Doc doc = open(folder.write("a.pdf", source()));
  // This page has its content before the run starts. It must still have it afterwards, while the
  // others are let go again.
  dkPageGetContent(dkDocGetPage(doc.get(), 1));
  const auto run = [&](int stopAt, int failAt) {
    VNKProgress progress(50);
    // The third callback says when to stop. For stopAt 2 the bound is about 32.3, between one
    // page's share of 50 (16.7) and that of two (33.3), so two pages are seen. For stopAt 4 it is
    // 65.7, which is not reached.
    progress.SetCallbacks({{}, {}, [&] { return progress.position() > 50.0 / 3 * stopAt - 1; }});
    std::string seen;
    const auto look = [&](DKPage* page, int index) {
      dkPageGetContent(page);
      seen += std::to_string(index);
      return index == failAt ? vnkErrorSet(VNK_PARSING) : 0;
    };
    // The pages are asked for from back to front, so the string "210" proves the order as well as
    // the number of visits.
    const int error = dkDocForEachPage(doc.get(), {2, 1, 0}, &progress, look);
    // Checked after success, cancelling and failure alike: only the content that was loaded
    // beforehand is still in memory.
    for (int i = 0; i < 3; ++i) EXPECT_EQ(dkDocGetPage(doc.get(), i)->content != nullptr, i == 1) << i;
    return std::pair(error, seen);
  };
  EXPECT_EQ(run(4, -1), std::pair(0, std::string("210")));
  EXPECT_EQ(run(2, -1), std::pair(int(VNK_CANCEL), std::string("21")));
  // An error from the callback ends the walk at once and is passed on, so page 0 is not visited.
  EXPECT_EQ(run(4, 1), std::pair(int(VNK_PARSING), std::string("21")));
}

}  // namespace

// One paragraph runs from the first page to the second, where another one stands in a section of its own.
TEST(Pages, TakeTheirTagsWithThem) {
  PdfBuilder pdf;
  pdf.Add("<</Type/Catalog/Pages 2 0 R/StructTreeRoot 5 0 R>>");
  pdf.Add("<</Type/Pages/Count 2/Kids[3 0 R 4 0 R]/MediaBox[0 0 9 9]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/StructParents 0>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/StructParents 1>>");
  // The parent tree leads from marks to tags: entry 0 is for the first page, entry 1 for the
  // second, where mark 0 belongs to the long paragraph and mark 1 to the one in the section.
  pdf.Add("<</Type/StructTreeRoot/K[6 0 R 7 0 R]/ParentTree<</Nums[0[6 0 R]1[6 0 R 8 0 R]]>>>>");
  pdf.Add("<</S/P/P 5 0 R/Pg 3 0 R/K[0<</Type/MCR/Pg 4 0 R/MCID 0>>]>>");
  pdf.Add("<</S/Sect/P 5 0 R/K 8 0 R>>");
  pdf.Add("<</S/P/P 7 0 R/Pg 4 0 R/K 1>>");
  for (const int page : {0, 1}) {
    Doc doc;
    ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
    ASSERT_EQ(dkDocDeletePages(doc.get(), page, page), 0);
    const std::vector<DKObj> kids = dkTagGetKids(doc.get(), nullptr);
    // Without the first page both tags of the root keep something. Without the second, the section
    // has nothing left and goes, so one remains.
    ASSERT_EQ(kids.size(), page == 0 ? 2u : 1u);
    const std::vector<DKObj> left = dkTagGetKids(doc.get(), kids[0].asDict());
    ASSERT_EQ(left.size(), 1u);
    // The paragraph keeps the half on the remaining page: the entry that names its page is a
    // dictionary, the plain mark a number.
    EXPECT_EQ(left[0].type, page == 0 ? DKType::Dict : DKType::Int);
    // The second argument is the key under StructParents and not a page index. With one page left,
    // the survivor of deleting page 0 is still found under 1.
    EXPECT_EQ(dkDocFindTagElem(doc.get(), page, 0), nullptr);
    EXPECT_EQ(dkDocFindTagElem(doc.get(), 1 - page, 0), kids[0].asDict());
  }
}

TEST(Pages, AreInsertedWithLinksFieldsLayersAndBookmarks) {
  const TempFolder folder;
  const std::string path = folder.write("source.pdf", source()), out = folder.file("out.pdf");
  {
    const Doc doc = dkDocCreate(100, 100);
    dkDocInsertBlankPage(doc.get(), 1, 200, 100);
    Doc from = open(path);
    // The three pages go between the two that are there, so source page n becomes page n + 1 and
    // the blank page ends up at index 4.
    ASSERT_EQ(dkDocInsertPages(doc.get(), 1, from.get(), 0, 2), 0) << vnkErrorMessage();
    EXPECT_FALSE(dkDocIsModified(from.get()));
    from.reset();  // the copy needs nothing of it
    ASSERT_EQ(dkDocSave(doc.get(), out), 0) << vnkErrorMessage();
  }
  // An outside program judges the structure of the file. It must be installed, and it reports
  // errors and warnings through an exit code other than 0.
  ASSERT_EQ(std::system(("qpdf --check '" + out + "' >/dev/null 2>&1").c_str()), 0);
  const Doc doc = open(out);
  ASSERT_EQ(dkDocGetPageCount(doc.get()), 5);
  // The width of 70 stood in the source's page tree, not on the pages, so it has to be carried
  // over or they would take on another size.
  for (const int page : {1, 2, 3}) EXPECT_NEAR(dkDocGetPage(doc.get(), page)->mediaBox.width(), 70, 0.01) << page;
  DKStreamData content;
  ASSERT_EQ(dkStreamDecode(dkDictGet(pageDict(doc, 1), DKN.Contents).asStream(), content), 0);
  EXPECT_EQ(content.bytes, "(first)Tj");
  // The name "there" was defined in the source's catalog. It has to resolve in the new document,
  // to the second of the three pages.
  EXPECT_EQ(linkTarget(doc, dkDictGet(annot(doc, 1, 0), DKN.Dest)), 2) << "a named destination";
  EXPECT_EQ(linkTarget(doc, dkDictGet(dkDictGetDict(annot(doc, 1, 1), DKN.A), DKN.D)), 3);
  EXPECT_EQ(dkDictGetDict(annot(doc, 1, 0), DKN.P), pageDict(doc, 1));
  EXPECT_EQ(fontOf(doc, 1), fontOf(doc, 3));
  // The source has no structure tree, so the number 7 on its second page leads nowhere and would
  // only collide with tags made later.
  EXPECT_FALSE(dkDictFind(pageDict(doc, 2), DKN.StructParents));

  // The group arrives as one field with its widgets below it; the widgets are not listed as fields
  // of their own.
  const DKArray* fields = dkDictGetArray(dkDictGetDict(doc->catalog, DKN.AcroForm), DKN.Fields);
  ASSERT_EQ(dkArrayGetCount(fields), 1u);
  EXPECT_EQ(dkArrayGet(dkDictGetArray(dkArrayGet(fields, 0).asDict(), DKN.Kids), 0).asDict(), annot(doc, 2, 0));
  const DKDict* layers = dkDictGetDict(doc->catalog, DKN.OCProperties);
  EXPECT_EQ(dkArrayGetCount(dkDictGetArray(layers, DKN.OCGs)), 1u);
  EXPECT_EQ(dkArrayGetCount(dkDictGetArray(dkDictGetDict(layers, DKN.D), DKN.OFF)), 1u);

  const DKDict* heading = dkDictGetDict(dkDictGetDict(doc->catalog, DKN.Outlines), DKN.First);
  // Bookmarks that come in are gathered under a heading named after their file, so they do not mix
  // with those of the document.
  EXPECT_EQ(dkDictGet(heading, DKN.Title).asString(), "Bookmarks from source.pdf");
  const DKDict* one = dkDictGetDict(heading, DKN.First);
  EXPECT_EQ(linkTarget(doc, dkDictGet(one, DKN.Dest)), 1);
  EXPECT_EQ(linkTarget(doc, dkDictGet(dkDictGetDict(one, DKN.Next), DKN.Dest)), 3);
}

TEST(Pages, ThatWereNotTakenAreNotDraggedAlong) {
  const TempFolder folder;
  const Doc from = open(folder.write("source.pdf", source()));
  const std::string out = folder.file("out.pdf");
  DKDocOptions options;
  options.showGrid = true;
  dkDocWriteOptions(from.get(), options);
  // Only the third page is taken. Neither the text of the first nor its bookmark may be in the
  // file, though links and outlines connect them, while the options of the document do come along.
  ASSERT_EQ(extract(from.get(), out, 2, 2), 0) << vnkErrorMessage();
  const Doc doc = open(out);
  EXPECT_EQ(dkDocGetPageCount(doc.get()), 1);
  EXPECT_TRUE(dkDocReadOptions(doc.get()).showGrid);
  const std::string saved = readWholeFile(out);
  EXPECT_EQ(saved.find("first"), std::string::npos);
  EXPECT_EQ(saved.find("(One)"), std::string::npos);
  // The second page's widget reaches the third page's value through the parent that they share, so
  // the list of kids has to be cut down to what was taken.
  ASSERT_EQ(extract(from.get(), out, 1, 1), 0) << vnkErrorMessage();
  EXPECT_EQ(readWholeFile(out).find("of the third page"), std::string::npos) << "they share a field";
}

// Two pages share one list. Each draws an image, one by itself and one in a form; an annotation looks for a third.
TEST(Pages, LeaveThePicturesOfOthersBehind) {
  // Eight grey pixels are eight bytes, just the length of "picture1", so each image can be
  // recognised in the file by its own data.
  constexpr char kImage[] = "/Subtype/Image/Width 8/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray";
  constexpr char kForm[] = "/Type/XObject/Subtype/Form/BBox[0 0 9 9]";
  // The shared list is reached in three ways: a whole resource dictionary by reference, an own
  // dictionary with the list by reference, and nothing on the page, so that it is inherited from
  // the tree.
  const std::string lists[] = {"/Resources 5 0 R", "/Resources<</XObject 6 0 R>>", ""};
  for (const std::string& list : lists) {
    SCOPED_TRACE(list);
    PdfBuilder pdf;
    pdf.Add("<</Type/Catalog/Pages 2 0 R>>");
    pdf.Add("<</Type/Pages/Count 2/Kids[3 0 R 4 0 R]/MediaBox[0 0 9 9]/Resources 5 0 R>>");
    pdf.Add("<</Type/Page/Parent 2 0 R/Contents 7 0 R" + list + ">>");
    pdf.Add("<</Type/Page/Parent 2 0 R/Contents 8 0 R/Annots[<</Subtype/Stamp/Rect[0 0 9 9]/AP<</N 13 0 R>>>>]" + list +
            ">>");
    pdf.Add("<</XObject 6 0 R>>");
    // Objects 10 and 13 are forms without resources of their own. What they draw is looked up in
    // this list, so pictures 2 and 3 are needed although the page's own content does not name
    // them.
    pdf.Add("<</One 9 0 R/Form 10 0 R/Two 11 0 R/Three 12 0 R>>");
    pdf.AddStream("", "/One Do");
    pdf.AddStream("", "/Form Do");
    pdf.AddStream(kImage, "picture1");
    pdf.AddStream(kForm, "/Two Do");
    pdf.AddStream(kImage, "picture2");
    pdf.AddStream(kImage, "picture3");
    pdf.AddStream(kForm, "/Three Do");
    const TempFolder folder;
    const std::string path = folder.write("a.pdf", pdf.File()), out = folder.file("b.pdf");
    // Gives the digits of the pictures found in the file last written, such as "23", so that one
    // comparison shows both what is missing and what is too much.
    const auto pictures = [&] {
      const std::string file = readWholeFile(out);
      std::string found;
      for (const char each : {'1', '2', '3'}) {
        if (file.find(std::string("picture") + each) != std::string::npos) found += each;
      }
      return found;
    };
    for (const int page : {0, 1}) {
      const std::string own = page == 0 ? "1" : "23";
      const Doc doc = open(path);
      ASSERT_EQ(extract(doc.get(), out, page, page), 0);
      EXPECT_EQ(pictures(), own) << "extracted";
      // The same document is used after the extraction, which therefore must not have taken
      // anything away from it. Deleting the other page has to leave the same pictures as
      // extracting this one.
      ASSERT_EQ(dkDocDeletePages(doc.get(), 1 - page, 1 - page), 0);
      ASSERT_EQ(dkDocSave(doc.get(), out), 0);
      EXPECT_EQ(pictures(), own) << "left";
    }
  }
}

TEST(Pages, ACancelledImportLeavesNothingHalfDone) {
  const TempFolder folder;
  const Doc from = open(folder.write("source.pdf", source())), doc = dkDocCreate(10, 10);
  VNKProgress progress;
  // Cancelled before the import begins, so the call must return with the document as it was: one
  // page and not modified.
  progress.Cancel();
  EXPECT_EQ(dkDocInsertPages(doc.get(), 1, from.get(), 0, 2, &progress), VNK_CANCEL);
  EXPECT_EQ(dkDocGetPageCount(doc.get()), 1);
  EXPECT_FALSE(dkDocIsModified(doc.get()));
  // The same two documents are used again. Anything that the cancelled try remembered as copied,
  // but did not finish, would show up here as a missing font or content.
  ASSERT_EQ(dkDocInsertPages(doc.get(), 1, from.get(), 0, 2), 0);
  EXPECT_TRUE(dkDocIsModified(doc.get()));
  EXPECT_TRUE(fontOf(doc, 1));
  EXPECT_TRUE(dkDictGet(pageDict(doc, 1), DKN.Contents).asStream());
}

TEST(Pages, TheSamePageTwiceSharesItsFontButNotItsAnnotations) {
  const TempFolder folder;
  const Doc from = open(folder.write("source.pdf", source())), doc = dkDocCreate(10, 10);
  ASSERT_EQ(dkDocInsertPages(doc.get(), 1, from.get(), 1, 1), 0);
  ASSERT_EQ(dkDocInsertPages(doc.get(), 2, from.get(), 1, 1), 0);
  // Fonts can be shared between copies, but an annotation belongs to one page and names it under
  // P, so each copy needs its own.
  EXPECT_EQ(fontOf(doc, 1), fontOf(doc, 2));
  EXPECT_NE(annot(doc, 1, 0), annot(doc, 2, 0));
  EXPECT_EQ(dkDictGetDict(annot(doc, 2, 0), DKN.P), pageDict(doc, 2));
  // Both copies came from one open source, so their widgets end up under the same parent field, as
  // two kids of it.
  EXPECT_EQ(dkArrayGetCount(dkDictGetArray(dkDictGetDict(annot(doc, 1, 0), DKN.Parent), DKN.Kids)), 2u);
}

TEST(Pages, DataThatTheDocumentHasIsNotCopiedAgain) {
  const TempFolder folder;
  const std::string keys = "/Subtype/Image/Width 40/Height 40/BitsPerComponent 8/ColorSpace/DeviceGray";
  const auto withImage = [&](char first) {
    PdfBuilder pdf = PdfBuilder::Page("/I Do", "/XObject<</I 5 0 R>>");
    // One letter and 1599 more bytes make the 40 x 40 pixels. The images of a and b differ in the
    // first byte alone, so size and keys are not enough to tell them apart.
    pdf.AddStream(keys, first + std::string(1599, 'x'));
    return folder.write(std::string(1, first) + ".pdf", pdf.File());
  };
  const std::string a = withImage('a'), b = withImage('b');
  const Doc doc = open(a);
  const auto image = [&](int page) {
    return dkDictGetDict(dkDictGetDict(dkDocGetPage(doc.get(), page)->resources, DKN.XObject), DKN.I);
  };
  // The source is opened anew for each import, so nothing remembered from an earlier copy can
  // help; the image has to be recognised by what it is.
  ASSERT_EQ(dkDocInsertPages(doc.get(), 1, open(a).get(), 0, 0), 0);
  ASSERT_EQ(dkDocInsertPages(doc.get(), 2, open(b).get(), 0, 0), 0);
  EXPECT_EQ(image(0), image(1));
  EXPECT_NE(image(0), image(2));
  ASSERT_EQ(dkDocInsertPages(doc.get(), 3, open(b).get(), 0, 0), 0);
  EXPECT_EQ(image(2), image(3)) << "the one that came with an import";
}

TEST(Pages, AreResizedFromTheirCornerCentreOrShownTop) {
  struct {
    DKResize kind;
    int rotation;
    // The boxes are given as top, left, bottom, right, with y pointing up. The page is 600 wide
    // and 800 high, its crop box 580 by 780.
    Rect media, crop;
  } cases[] = {
      {DKResize::FromCorner, 0, {1600, 10, 0, 1210}, {1580, 30, 20, 1190}},
      {DKResize::Centred, 0, {1200, -290, -400, 910}, {1180, -270, -380, 890}},
      {DKResize::ShownHeight, 0, {800, 10, -800, 610}, {790, 20, -770, 600}},
      {DKResize::ShownHeight, 1, {800, 10, 0, 1210}, {790, 20, 10, 1180}},
      {DKResize::ShownHeight, 3, {800, -590, 0, 610}, {790, -560, 10, 600}},
  };
  for (const auto& c : cases) {
    const Doc doc = dkDocCreate(10, 10);
    DKPage* page = dkDocGetPage(doc.get(), 0);
    dkPageSetMediaBox(page, {800, 10, 0, 610});
    dkPageSetCropBox(page, {790, 20, 10, 600});
    dkPageSetRotation(page, c.rotation);
    // The size asked for is twice what is shown, and that is the crop box: 1160 by 1560 when the
    // page is upright. It has to be read before resizing, since the page changes.
    const double width = 2 * dkPageGetShownWidth(page), height = 2 * dkPageGetShownHeight(page);
    // From the corner, left and bottom stay at 10 and 0. Centred, the middle stays at 310, 400.
    // With ShownHeight the edge that is shown on top stays: the upper one, the left one after one
    // quarter turn, the right one after three.
    ASSERT_EQ(dkDocResizePages(page->doc, {0}, width, height, c.kind), 0);
    for (const auto& [got, wanted] : {std::pair{page->mediaBox, c.media}, {page->cropBox, c.crop}}) {
      EXPECT_NEAR(got.top, wanted.top, 0.01);
      EXPECT_NEAR(got.left, wanted.left, 0.01);
      EXPECT_NEAR(got.bottom, wanted.bottom, 0.01);
      EXPECT_NEAR(got.right, wanted.right, 0.01);
    }
    // A page without any extent is refused, whichever way of resizing is asked for.
    EXPECT_NE(dkDocResizePages(page->doc, {0}, 0, 0, c.kind), 0);
  }
}

TEST(Pages, HaveTheirNewSizeInOtherProgramsToo) {
  for (const double width : {300.0, 595.0}) {  // the one that it has, and another
    const Doc doc = dkDocCreate(300, 400);
    DKPage* page = dkDocGetPage(doc.get(), 0);
    // With a unit of 2 the numbers 300 and 400 stand for a page of twice that size in points,
    // which a program that ignores UserUnit would not know.
    dkDictPut(page->dict, DKN.UserUnit, DKObj(2));
    // Factors of 1 change nothing, so the unit stays. A size in points does remove it, even when
    // the numbers equal those of the media box.
    ASSERT_EQ(dkDocResizePages(doc.get(), {0}, 1, 1, DKResize::Contents, nullptr, DKNewSize::Factors), 0);
    EXPECT_TRUE(dkDictFind(page->dict, DKN.UserUnit));
    ASSERT_EQ(dkDocResizePages(doc.get(), {0}, width, 400, DKResize::Contents), 0);
    EXPECT_FALSE(dkDictFind(page->dict, DKN.UserUnit));
  }
}

TEST(Pages, GrowWithAllThatLiesOnThem) {
  // The second Q has no q in this content. If the content were just wrapped in one q with a
  // scaling, that Q would end the scaling early and the pattern fill after it would stay small.
  PdfBuilder pdf = PdfBuilder::Page("0 0 1 rg 10 10 30 20 re f q Q Q /Pattern cs /P scn 100 40 60 40 re f");
  pdf.Replace(3,
              "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Contents 4 0 R/Resources 5 0 R/TrimBox[10 10 190 90]"
              "/Annots[6 0 R 7 0 R 8 0 R]>>");
  pdf.Replace(1,
              "<</Type/Catalog/Pages 2 0 R/OpenAction[3 0 R/XYZ 10 90 null]/AcroForm<</Fields[7 0 R]/DA(/F 9 Tf)>>>>");
  // A pattern's matrix refers to the page and not to the scaling in force when it is used, so it
  // has to be adapted on its own. The shading would show it by its colours if it were not.
  pdf.Add(
      "<</Pattern<</P<</PatternType 2/Matrix[1 0 0 1 100 0]/Shading<</ShadingType 2/ColorSpace/DeviceRGB/Coords[0 0 60 "
      "0]/Function<</FunctionType 2/Domain[0 1]/C0[1 0 0]/C1[0 1 0]/N 1>>>>>>>>>>");
  pdf.Add(
      "<</Subtype/Link/Border[0 0 0]/Rect[10 10 40 30]/QuadPoints[10 10 40 10 40 30 10 30]/Dest[3 0 R/FitR 10 20 30 "
      "40]>>");
  pdf.Add("<</Subtype/Widget/FT/Tx/T(a)/Rect[10 60 60 80]>>");
  pdf.Add("<</Subtype/Text/F 30/Rect[100 60 120 80]/Contents(note)>>");
  Doc doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
  DKPage* page = dkDocGetPage(doc.get(), 0);
  dkPageAddGuide(page, {50, 0}, true);
  // The small page is drawn at 2 and the large one at 1, so both pictures have the same number of
  // pixels and can be compared directly.
  const DrawnPage before(doc.get(), 2);
  ASSERT_EQ(dkDocResizePages(doc.get(), {0}, 400, 200, DKResize::Contents), 0);
  const DrawnPage after(doc.get(), 1);
  EXPECT_LT(before.Difference(after), 4);

  // With from = 2 the page and the kind of a destination are skipped. A null becomes -1 through
  // the default of asReal, so it can be compared like a number.
  const auto numbers = [](const DKArray* array, std::size_t from = 0) {
    std::vector<double> values;
    for (std::size_t i = from; i < dkArrayGetCount(array); ++i) values.push_back(dkArrayGet(array, i).asReal(-1));
    return values;
  };
  using Numbers = std::vector<double>;
  const DKDict *link = annot(doc, 0, 0), *field = annot(doc, 0, 1), *note = annot(doc, 0, 2);
  EXPECT_EQ(numbers(dkDictGetArray(link, DKN.Rect)), (Numbers{20, 20, 80, 60}));
  EXPECT_EQ(numbers(dkDictGetArray(link, DKN.QuadPoints)), (Numbers{20, 20, 80, 20, 80, 60, 20, 60}));
  EXPECT_EQ(numbers(dkDictGetArray(link, DKN.Dest), 2), (Numbers{20, 40, 60, 80}));
  // The position 10, 90 doubles to 20, 180, while the null for the zoom must remain one.
  EXPECT_EQ(numbers(dkDictGetArray(doc->catalog, DKN.OpenAction), 2), (Numbers{20, 180, -1}));
  // The field had no appearance string itself and used the 9 points of the form. It needs one of
  // its own now, as the form's also serves fields on other pages.
  EXPECT_EQ(dkDictGet(field, DKN.DA).asString(), "/F 18 Tf");
  // The upper left corner moves from 100, 80 to 200, 160, but width and height remain 20.
  EXPECT_EQ(numbers(dkDictGetArray(note, DKN.Rect)), (Numbers{200, 140, 220, 160})) << "notes keep their size";
  EXPECT_EQ(numbers(dkDictGetArray(page->dict, DKN.TrimBox)), (Numbers{20, 20, 380, 180}));
  EXPECT_EQ(dkPageGetGuides(page).x, Numbers{100});
}

// A square on a letter page, on a slide and on a turned page stays one, and slides stay slides.
TEST(Pages, KeepTheShapesOnThemWhateverTheirSize) {
  struct {
    double width, height;
    int rotation;
    double newWidth, newHeight;
  } cases[] = {{612, 792, 0, 595, 842}, {720, 540, 0, 842, 595}, {612, 792, 1, 842, 595}};
  for (const auto& c : cases) {
    Doc doc;
    ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(PdfBuilder::Page("100 100 200 200 re f").File()), {}, doc), 0);
    DKPage* page = dkDocGetPage(doc.get(), 0);
    dkPageSetMediaBox(page, {c.height, 0, 0, c.width});
    dkPageSetCropBox(page, {c.height, 0, 0, c.width});
    dkPageSetRotation(page, c.rotation);
    // Three sizes in a row, ending with the first, so that losses of one step would add up and be
    // seen.
    for (const auto& [width, height] : {std::pair{595.0, 842.0}, {612.0, 792.0}, {595.0, 842.0}}) {
      // Paper sizes follow the way the page lies: 595 x 842 becomes 842 x 595 for the slide, and
      // for the letter page that is shown turned.
      ASSERT_EQ(dkDocResizePages(doc.get(), {0}, width, height, DKResize::Contents, nullptr, DKNewSize::Paper), 0);
      const Rect square = dkPageGetContent(page)->root->first->bbox;
      // The paper has other proportions than the page, so the square stays one only if both
      // directions use the same factor. The lower bound keeps the drawing from shrinking away over
      // the three steps.
      EXPECT_NEAR(square.width(), square.height(), 0.01);
      EXPECT_GT(square.width(), 150);
    }
    EXPECT_NEAR(dkPageGetShownWidth(page), c.newWidth, 0.01);
    EXPECT_NEAR(dkPageGetShownHeight(page), c.newHeight, 0.01);
  }
}

// Two people's copies of a form: one field for each of them, which the buttons of their own page name.
TEST(Pages, BringFieldsWithNamesOfTheirOwn) {
  const auto form = [](const char* value) {
    PdfBuilder pdf = PdfBuilder::Page("");
    pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[5 0 R 6 0 R 9 0 R]/DA(/F 9 Tf)>>>>");
    // The order of this list gives the indices used below: 0 is the text field, 1 and 2 are the
    // choices, 3 is the button.
    pdf.Replace(3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Annots[5 0 R 7 0 R 8 0 R 9 0 R]>>");
    pdf.Add("<</Subtype/Widget/FT/Tx/T(name)/V(" + std::string(value) + ")/Rect[10 60 60 80]>>");
    pdf.Add("<</T(choice)/FT/Btn/Ff 49152/Kids[7 0 R 8 0 R]>>");
    pdf.Add("<</Subtype/Widget/Parent 6 0 R/Rect[70 60 80 80]>>");
    pdf.Add("<</Subtype/Widget/Parent 6 0 R/Rect[90 60 99 80]>>");
    pdf.Add("<</Subtype/Widget/FT/Btn/Ff 65536/T(clear)/Rect[1 1 9 9]/A 10 0 R>>");
    // One action hides a field by its name, the next resets two by theirs. "choice.a" begins with
    // the name of a real field, while "other" fits none in this form.
    pdf.Add("<</S/Hide/T(name)/Next[<</S/ResetForm/Fields[(choice.a)(other)]>>]>>");
    return pdf.File();
  };
  Doc doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(form("Ann")), {}, doc), 0);
  for (const char* value : {"Ben", "Cy"}) {
    Doc from;
    ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(form(value)), {}, from), 0);
    ASSERT_EQ(dkDocInsertPages(doc.get(), dkDocGetPageCount(doc.get()), from.get(), 0, 0), 0) << vnkErrorMessage();
  }
  const char* const ends[] = {"", " 2", " 3"};
  for (int page = 0; page < 3; ++page) {
    const std::string end = ends[page];
    // The widgets of the choice have no T, so their name comes from the parent; renaming the
    // parent has to be enough for both.
    const auto name = [&](int widget) { return istrtoUTF8(dkFieldGetName(annot(doc, page, widget))); };
    EXPECT_EQ(name(0), "name" + end);
    EXPECT_EQ(name(1), "choice" + end);
    EXPECT_EQ(name(2), "choice" + end);
    const DKDict* hide = dkDictGetDict(annot(doc, page, 3), DKN.A);
    EXPECT_EQ(dkDictGet(hide, DKN.T).asString(), "name" + end);
    const DKDict* reset = dkArrayGet(dkDictGet(hide, dkNameCreate("Next")).asArray(), 0).asDict();
    const DKArray* names = dkDictGetArray(reset, DKN.Fields);
    // Just the part that names the renamed field is replaced, so "choice.a" becomes "choice 2.a".
    // The name that fits no field stays as it was.
    EXPECT_EQ(dkArrayGet(names, 0).asString(), "choice" + end + ".a");
    EXPECT_EQ(dkArrayGet(names, 1).asString(), "other");
  }
  // Fields that still had the same name would take on the value together, so a change on the first
  // page must leave the others alone.
  ASSERT_EQ(dkAcroFormSetValue(doc.get(), annot(doc, 0, 0), u"Anne"), 0);
  EXPECT_EQ(dkAcroFormGetValue(annot(doc, 1, 0)), u"Ben");
  EXPECT_EQ(dkAcroFormGetValue(annot(doc, 2, 0)), u"Cy");
}

// "All fields" are those of one's own form, also where a script says it, and fields reckon with those beside them.
TEST(Pages, KeepButtonsAndScriptsToTheirOwnFields) {
  const auto form = [](const char* name) {
    PdfBuilder pdf = PdfBuilder::Page("");
    pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[5 0 R 6 0 R 7 0 R 8 0 R]/CO[6 0 R]>>>>");
    pdf.Replace(3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Annots[5 0 R 6 0 R 7 0 R 8 0 R]>>");
    pdf.Add("<</Subtype/Widget/FT/Tx/T(" + std::string(name) + ")/V(filled)/Rect[10 60 60 80]>>");
    // The script has the names in double and in single quotes, the word "sum" also as the kind of
    // calculation, and an "a" in a remark. Only the names in the array may be changed.
    pdf.Add(
        "<</Subtype/Widget/FT/Tx/T(sum)/V(3)/Rect[70 60 99 80]/AA<</C<</S/JavaScript/JS"
        "(AFSimple_Calculate\\(\"sum\", new Array\\(\"a\", 'sum'\\)\\); // a)>>>>>>");
    pdf.Add("<</Subtype/Widget/FT/Btn/Ff 65536/T(clear)/Rect[1 1 9 9]/A<</S/ResetForm>>>>");
    pdf.Add(
        "<</Subtype/Widget/FT/Btn/Ff 65536/T(send)/Rect[1 1 9 9]/A<</S/SubmitForm/Flags 5/Fields[(sum)]/F(x)"
        "/Next<</S/JavaScript/JS(this.resetForm\\(\\))>>>>>>");
    return pdf.File();
  };
  Doc doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(form("a")), {}, doc), 0);
  // The first import clashes in every name, the second in all but "b", so a free name and a taken
  // one occur in the same form.
  for (const char* name : {"a", "b"}) {
    Doc from;
    ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(form(name)), {}, from), 0);
    ASSERT_EQ(dkDocInsertPages(doc.get(), dkDocGetPageCount(doc.get()), from.get(), 0, 0), 0) << vnkErrorMessage();
  }
  struct {
    std::string name, sum, script;
  } const cases[] = {{"a", "sum", R"(new Array("a", 'sum')"},
                     {"a 2", "sum 2", R"(new Array("a 2", 'sum 2')"},
                     {"b", "sum 3", R"(new Array("a", 'sum 3')"}};
  for (int page = 0; page < 3; ++page) {
    const auto& c = cases[page];
    const auto actionOf = [&](int widget) { return dkDictGetDict(annot(doc, page, widget), DKN.A); };
    const auto script = [](const DKDict* action) {
      return istrtoUTF8(dkString2ichar(dkDictGet(action, dkNameCreate("JS")).asString()));
    };
    const DKDict* events = dkDictGetDict(annot(doc, page, 1), DKN.AA);
    EXPECT_EQ(script(dkDictGetDict(events, dkNameCreate("C"))), "AFSimple_Calculate(\"sum\", " + c.script + ")); // a");
    // A call without arguments means all fields of the document, which would now include those of
    // other forms. It gets the names of its own fields written out, also on the page that was
    // there first.
    EXPECT_EQ(script(dkDictGetDict(actionOf(3), dkNameCreate("Next"))),
              "this.resetForm([\"" + c.name + "\", \"" + c.sum + "\"])");
    // With the lowest bit of Flags set, the list names what is left out. "All but sum" would take
    // in the fields of other forms, so it is turned round into the fields to be sent, and 5
    // becomes 4.
    const DKArray* sent = dkDictGetArray(actionOf(3), DKN.Fields);
    ASSERT_EQ(dkArrayGetCount(sent), 1u);
    EXPECT_EQ(dkArrayGet(sent, 0).asString(), c.name);
    EXPECT_EQ(dkDictGetInt(actionOf(3), DKN.Flags), 4);
  }
  // The button's reset action names no fields at all, yet it may empty the field of its own page
  // only.
  ASSERT_EQ(dkAcroFormExecuteResetAction(doc.get(), annot(doc, 1, 2)), 0);
  EXPECT_EQ(dkAcroFormGetValue(annot(doc, 0, 0)), u"filled");
  EXPECT_EQ(dkAcroFormGetValue(annot(doc, 1, 0)), u"");
  EXPECT_EQ(dkAcroFormGetValue(annot(doc, 2, 0)), u"filled");
  // This document's own button is held to the same rule: the field on the last page keeps its
  // value.
  ASSERT_EQ(dkAcroFormExecuteResetAction(doc.get(), annot(doc, 0, 2)), 0);
  EXPECT_EQ(dkAcroFormGetValue(annot(doc, 0, 0)), u"");
  EXPECT_EQ(dkAcroFormGetValue(annot(doc, 2, 0)), u"filled");
  // The order of calculation takes in the sums of the imported forms behind the first one.
  const DKArray* order = dkDictGetArray(dkDictGetDict(doc->catalog, DKN.AcroForm), dkNameCreate("CO"));
  ASSERT_EQ(dkArrayGetCount(order), 3u);
  EXPECT_EQ(dkArrayGet(order, 2).asDict(), annot(doc, 2, 1));
}

TEST(Pages, GiveTheirLinksToThoseThatTakeTheirPlace) {
  const TempFolder folder;
  const Doc doc = open(folder.write("source.pdf", source()));
  // Links to page 1 now lead to page 2. The second link went there already and must not be
  // disturbed.
  dkDocRedirectDests(doc.get(), dkDocGetPage(doc.get(), 1)->ref, dkDocGetPage(doc.get(), 2)->ref);
  EXPECT_EQ(linkTarget(doc, dkDictGet(annot(doc, 0, 0), DKN.Dest)), 2) << "by name";
  EXPECT_EQ(linkTarget(doc, dkDictGet(dkDictGetDict(annot(doc, 0, 1), DKN.A), DKN.D)), 2) << "another page's";
  // The entry P also refers to the page, but it says where the annotation stands and is no
  // destination, so it must not be redirected.
  dkDocRedirectDests(doc.get(), dkDocGetPage(doc.get(), 0)->ref, dkDocGetPage(doc.get(), 1)->ref);
  EXPECT_EQ(dkDocFindPage(doc.get(), dkDictGetDict(annot(doc, 0, 0), DKN.P)->ref), 0) << "notes stay on their page";
}

TEST(Pages, ThatADownloadHasLostAreCounted) {
  PdfBuilder pdf = PdfBuilder::Page("0 0 9 9 re f");
  pdf.Replace(2, "<</Type/Pages/Count 2/Kids[3 0 R 5 0 R]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Contents 6 0 R>>");
  pdf.AddStream("", "2 2 9 9 re f");
  const std::string whole = pdf.File();
  // Cut before object 6, the second page lacks its content; cut before object 5, it lacks itself.
  // Either way one page counts as lost, and the number of pages is still 2.
  for (const auto& [length, lost] :
       {std::pair{whole.size(), 0}, {whole.find("6 0 obj"), 1}, {whole.find("5 0 obj"), 1}}) {
    Doc doc;
    ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(whole.substr(0, length)), {}, doc), 0);
    EXPECT_EQ(dkDocGetPageCount(doc.get()), 2);
    EXPECT_EQ(dkDocCountLostPages(doc.get()), lost) << length;
  }
}

TEST(Pages, AreCountedAnewWhereTheirTreeIsWrong) {
  constexpr char kRoot[] = "<</Type/Pages/Count 2/Kids[5 0 R]>>",
                 kNode[] = "<</Parent 2 0 R/Count 2/Kids[3 0 R 6 0 R]>>";
  // The last page names either the node that lists it or the root above. Only the first row has
  // counts and parents that agree throughout; each of the others has one thing wrong.
  const struct {
    const char *root, *node, *last;
    bool isWrong;
  } cases[] = {
      {kRoot, kNode, "5 0 R", false},
      {"<</Type/Pages/Count 1/Kids[5 0 R]>>", kNode, "5 0 R", true},
      {"<</Type/Pages/Kids[5 0 R]>>", kNode, "5 0 R", true},
      {kRoot, "<</Parent 2 0 R/Count 3/Kids[3 0 R 6 0 R]>>", "5 0 R", true},
      {kRoot, "<</Count 2/Kids[3 0 R 6 0 R]>>", "5 0 R", true},
      {kRoot, kNode, "2 0 R", true},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(std::string(c.root) + c.node + c.last);
    PdfBuilder pdf = PdfBuilder::Page("");
    pdf.Replace(2, c.root);
    pdf.Replace(3, "<</Type/Page/Parent 5 0 R/MediaBox[0 0 9 9]>>");
    pdf.Add(c.node);
    pdf.Add("<</Type/Page/MediaBox[0 0 9 9]/Parent " + std::string(c.last) + ">>");
    const TempFolder folder;
    const std::string path = folder.write("a.pdf", pdf.File()), out = folder.file("b.pdf");
    const Doc doc = open(path);
    // Opening notices the wrong tree and marks the pages as changed. Saving then has to write a
    // tree with the right count, which a second opening finds nothing wrong with.
    EXPECT_EQ(doc->pagesChanged, c.isWrong);
    ASSERT_EQ(dkDocSave(doc.get(), out), 0);
    const Doc saved = open(out);
    EXPECT_EQ(dkDictGetInt(dkDictGetDict(saved->catalog, DKN.Pages), DKN.Count), 2);
    EXPECT_FALSE(saved->pagesChanged);
  }
}

TEST(Pages, OfAnEncryptedFileAreExtractedEncrypted) {
  const TempFolder folder;
  const std::string plain = folder.write("plain.pdf", source()), path = folder.file("encrypted.pdf"),
                    out = folder.file("out.pdf");
  // RC4 and AES with 128 bits, then AES with 256. The weak one is why qpdf has to be told to allow
  // it.
  for (const char* kind : {"128 --use-aes=n", "128 --use-aes=y", "256"}) {
    const std::string command = "qpdf --allow-weak-crypto --encrypt user owner " + std::string(kind) + " -- '" + plain +
                                "' '" + path + "' 2>/dev/null";
    ASSERT_EQ(std::system(command.c_str()), 0) << kind;
    // The file is opened with the user's password, but the extract must still open with the
    // owner's, so the protection has to be carried over as a whole.
    const Doc from = open(path, u"user");
    ASSERT_EQ(extract(from.get(), out, 0, 0), 0) << kind << vnkErrorMessage();
    Doc locked;
    // Without a password the extract must not open; this shows that it was not written in the
    // clear.
    EXPECT_EQ(dkDocOpen(out, {}, locked), VNK_MISMATCH) << kind;
    const Doc doc = open(out, u"owner");
    DKStreamData content;
    ASSERT_EQ(dkStreamDecode(dkDictGet(pageDict(doc, 0), DKN.Contents).asStream(), content), 0);
    EXPECT_EQ(content.bytes, "(first)Tj") << kind;
  }
}

TEST(Pages, WhatDecryptsAFileIsNoPage) {
  const TempFolder folder;
  const std::string plain = folder.write("plain.pdf", source()), path = folder.file("damaged.pdf");
  // Objects must stand in the file as text, since the reference is moved by searching. The user
  // password is empty, so the file opens without one.
  const std::string command =
      "qpdf --object-streams=disable --encrypt '' owner 256 -- '" + plain + "' '" + path + "' 2>/dev/null";
  ASSERT_EQ(std::system(command.c_str()), 0);
  const int count = dkDocGetPageCount(open(path).get());
  std::string file = readWholeFile(path);
  // The search begins at the count of three to reach the page tree and not the kids of the field
  // group. Both offsets point right behind the words found.
  const std::size_t encrypt = file.rfind("/Encrypt ") + 9, kids = file.find("/Kids [", file.find("/Count 3")) + 7;
  // The reference to the encryption dictionary, from its number up to and including R, becomes the
  // first kid. That dictionary is no page and may neither be counted nor lead to its loss on
  // saving.
  file.insert(kids, " " + file.substr(encrypt, file.find('R', encrypt) + 1 - encrypt));
  const Doc doc = open(folder.write("damaged.pdf", file));
  EXPECT_EQ(dkDocGetPageCount(doc.get()), count);
  ASSERT_EQ(dkDocSave(doc.get(), path), 0);
  EXPECT_EQ(dkDocGetPageCount(open(path).get()), count);
}

TEST(Pages, ResourcePagesStayOutsideTheTreeAndAreSaved) {
  const TempFolder folder;
  const std::string path = folder.write("source.pdf", source()), out = folder.file("out.pdf");
  const Doc doc = dkDocCreate(10, 10);
  // Without resource pages there is nothing to extract, which is an error and not an empty file.
  EXPECT_NE(dkDocExtractResourcePage(doc.get(), out), 0);
  ASSERT_EQ(dkDocAddResourcePage(doc.get(), path), 0);
  ASSERT_EQ(dkDocAddResourcePage(doc.get(), path), 0) << "they replace the first ones";
  ASSERT_EQ(dkDocSave(doc.get(), out), 0);
  const Doc saved = open(out);
  // The three resource pages survive saving without showing up among the pages of the document.
  EXPECT_EQ(dkDocGetPageCount(saved.get()), 1);
  EXPECT_EQ(dkDocGetResourcePages(saved.get()).size(), 3u);
  EXPECT_TRUE(dkDocFindResourceFont(saved.get(), "Shared"));
  EXPECT_FALSE(dkDocFindResourceFont(saved.get(), "Other"));
  DKDict* font = dkDictCreate(saved.get(), saved->pool);
  // The resource pages limit which fonts may be used: "Other" is not among them, so it is refused
  // here, but allowed in a document that has no such pages.
  dkDictPut(font, DKN.BaseFont, DKObj(dkNameCreate("Other")));
  EXPECT_FALSE(dkDocFontAvailable(saved.get(), font));
  EXPECT_TRUE(dkDocFontAvailable(dkDocCreate(1, 1).get(), font)) << "no resource pages, no limits";
  // The subset prefix differs from the one in the file and must not count when names are compared.
  dkDictPut(font, DKN.BaseFont, DKObj(dkNameCreate("XYZXYZ+Shared")));
  EXPECT_TRUE(dkDocFontAvailable(saved.get(), font));
  const std::string extracted = folder.file("extracted.pdf");
  ASSERT_EQ(dkDocExtractResourcePage(saved.get(), extracted), 0) << vnkErrorMessage();
  EXPECT_EQ(dkDocGetPageCount(open(extracted).get()), 3);
  dkDocRemoveResourcePage(saved.get());
  ASSERT_EQ(dkDocSave(saved.get(), out), 0);
  EXPECT_TRUE(dkDocGetResourcePages(open(out).get()).empty());
}

// What a resource page has besides its fonts is nothing of the document, and goes with the page.
TEST(Pages, ResourcePagesBringNoFieldsAndLayers) {
  const TempFolder folder;
  PdfBuilder pdf = PdfBuilder::Page("/OC /L BDC 0 0 9 9 re f EMC", "/Properties<</L 6 0 R>>");
  pdf.Replace(1,
              "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[5 0 R]>>"
              "/OCProperties<</OCGs[6 0 R]/D<</OFF[6 0 R]/Order[6 0 R]>>>>>>");
  pdf.Replace(3,
              "<</Type/Page/Parent 2 0 R/Contents 4 0 R/MediaBox[0 0 200 100]/Annots[5 0 R]"
              "/Resources<</Properties<</L 6 0 R>>>>>>");
  pdf.Add("<</Type/Annot/Subtype/Widget/FT/Tx/T(pay)/V(Salary 123456)/Rect[0 0 50 20]>>");
  pdf.Add("<</Type/OCG/Name(Hidden notes)>>");
  const Doc doc = dkDocCreate(10, 10);
  ASSERT_EQ(dkDocAddResourcePage(doc.get(), folder.write("form.pdf", pdf.File())), 0);
  // Adding the page must leave the catalog without a form and without layers, or the field would
  // become part of the document.
  EXPECT_EQ(dkDictFind(doc->catalog, DKN.AcroForm), nullptr);
  EXPECT_EQ(dkDictFind(doc->catalog, DKN.OCProperties), nullptr);
  const auto saved = [&] {
    const std::string out = folder.file("out.pdf"), plain = folder.file("plain.pdf");
    EXPECT_EQ(dkDocSave(doc.get(), out), 0);
    // The file is unpacked by qpdf first, as text inside compressed streams could not be found by
    // a plain search.
    const std::string command = "qpdf --qdf --object-streams=disable '" + out + "' '" + plain + "'";
    EXPECT_EQ(std::system(command.c_str()), 0);
    return readWholeFile(plain);
  };
  // The field's value is expected while the page is there. Without this, the checks after the
  // removal would pass even if the search could find nothing.
  EXPECT_NE(saved().find("Salary"), std::string::npos);
  dkDocRemoveResourcePage(doc.get());
  const std::string rest = saved();
  EXPECT_EQ(rest.find("Salary"), std::string::npos);
  EXPECT_EQ(rest.find("Hidden notes"), std::string::npos);
}

TEST(Pages, ABlankPageTakesTheSizeOfItsModel) {
  const Doc doc = dkDocCreate(300, 400);
  dkPageSetRotation(dkDocGetPage(doc.get(), 0), 1);
  const DKPage* page = dkDocInsertPageLike(doc.get(), 1, dkDocGetPage(doc.get(), 0));
  EXPECT_EQ(page->mediaBox.width(), 300);
  EXPECT_EQ(page->cropBox.height(), 400);
  // The rotation was set after the model was created, so it has to be taken over along with the
  // boxes.
  EXPECT_EQ(page->rotation, 1);
  EXPECT_EQ(dkDocFindPage(doc.get(), page->ref), 1);
}

// Broken outlines may not name their last item; what they have stays all the same.
TEST(Pages, BookmarksOfInsertedPagesFollowThoseThatAreThere) {
  PdfBuilder pdf = PdfBuilder::Page("");
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/Outlines 5 0 R>>");
  // There is neither Last nor Count. The new heading has to be put behind "own" by following the
  // items themselves, or the existing bookmark would be lost.
  pdf.Add("<</First 6 0 R>>");
  pdf.Add("<</Title(own)/Parent 5 0 R/Dest[3 0 R/Fit]>>");
  std::unique_ptr<DKDoc> doc, source;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, source), 0);
  ASSERT_EQ(dkDocInsertPages(doc.get(), 1, source.get(), 0, 0), 0);
  const DKDict* first = dkDictGetDict(dkDictGetDict(doc->catalog, DKN.Outlines), DKN.First);
  EXPECT_EQ(dkDictGet(first, DKN.Title).asString(), "own");
  EXPECT_EQ(dkDictGet(dkDictGetDict(dkDictGetDict(first, DKN.Next), DKN.First), DKN.Title).asString(), "own");
}

TEST(Pages, BookmarksToNowhereAreNotTakenForAddresses) {
  PdfBuilder pdf = PdfBuilder::Page("");
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/Outlines 5 0 R>>");
  pdf.Add("<</First 6 0 R/Last 7 0 R>>");
  pdf.Add("<</Title(lost)/Parent 5 0 R/Next 7 0 R/A<</S/GoTo/D(missing)>>>>");
  pdf.Add("<</Title(web)/Parent 5 0 R/Prev 6 0 R/A<</S/URI/URI(http://localhost)>>>>");
  std::unique_ptr<DKDoc> source;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, source), 0);
  const Doc doc = dkDocCreate(10, 10);
  ASSERT_EQ(dkDocInsertPages(doc.get(), 1, source.get(), 0, 0), 0);
  const std::vector<DKBookmark> bookmarks = dkDocGetBookmarks(doc.get());
  // The heading for the import comes first in the list, followed by the two bookmarks of the
  // source.
  ASSERT_EQ(bookmarks.size(), 3U);
  EXPECT_EQ(bookmarks[1].title, u"lost");
  // The destination "missing" is defined nowhere. The bookmark stays, but its link is none at all
  // and not one to an address of that name.
  EXPECT_EQ(dkBookmarkGetLink(doc.get(), bookmarks[1].item).kind, DKLink::None);
  EXPECT_EQ(bookmarks[2].title, u"web");
}

// Many files keep the list of a page's annotations in an object of its own.
TEST(Pages, TheSamePageTwiceHasTwoListsOfAnnotations) {
  const TempFolder folder;
  PdfBuilder pdf;
  pdf.Add("<</Type/Catalog/Pages 2 0 R>>");
  pdf.Add("<</Type/Pages/Count 1/Kids[3 0 R]/MediaBox[0 0 70 90]>>");
  // The list is object 4 and not part of the page. Copied as a shared object it would serve both
  // pages, and deleting from one would empty the other.
  pdf.Add("<</Type/Page/Parent 2 0 R/Annots 4 0 R>>");
  pdf.Add("[5 0 R]");
  pdf.Add("<</Subtype/Square/Rect[1 2 3 4]>>");
  const Doc from = open(folder.write("a.pdf", pdf.File())), doc = dkDocCreate(10, 10);
  ASSERT_EQ(dkDocInsertPages(doc.get(), 1, from.get(), 0, 0), 0);
  ASSERT_EQ(dkDocInsertPages(doc.get(), 2, from.get(), 0, 0), 0);
  EXPECT_NE(annot(doc, 1, 0), annot(doc, 2, 0));
  dkArrayDelete(dkDictGetArray(pageDict(doc, 1), DKN.Annots), 0);
  EXPECT_TRUE(annot(doc, 2, 0)) << "what is deleted on one copy stays on the other";
}

TEST(Pages, WhatACopyDoesNotNeedAnyMoreIsThereForTheNextOne) {
  const TempFolder folder;
  // The graphics states are an object of their own, which makes them easy to share between two
  // copies.
  PdfBuilder pdf = PdfBuilder::Page("/G gs", "/ExtGState 5 0 R");
  pdf.Add("<</G<</CA 0.5>>>>");
  const Doc from = open(folder.write("a.pdf", pdf.File())), doc = dkDocCreate(10, 10);
  const auto states = [&](int page) { return dkDictGetDict(dkDocGetPage(doc.get(), page)->resources, DKN.ExtGState); };
  ASSERT_EQ(dkDocInsertPages(doc.get(), 1, from.get(), 0, 0), 0);
  // The first copy loses an entry that the source still has. The next import must bring the full
  // set, not point to the one that was cut down.
  dkDictRemove(states(1), dkNameCreate("G"));
  ASSERT_EQ(dkDocInsertPages(doc.get(), 2, from.get(), 0, 0), 0);
  EXPECT_TRUE(dkDictFind(states(2), dkNameCreate("G")));
}

TEST(Pages, LayersStayShownWhereOthersAreHiddenAtFirst) {
  const TempFolder folder;
  const auto file = [&](const char* name, const char* state) {
    PdfBuilder pdf;
    pdf.Add(std::string("<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[4 0 R 5 0 R]/D<<") + state + ">>>>>>");
    pdf.Add("<</Type/Pages/Count 1/Kids[3 0 R]/MediaBox[0 0 70 90]>>");
    pdf.Add("<</Type/Page/Parent 2 0 R/Resources<</Properties<</A 4 0 R/B 5 0 R>>>>>>");
    pdf.Add("<</Type/OCG/Name(A)>>");
    pdf.Add("<</Type/OCG/Name(B)>>");
    return open(folder.write(name, pdf.File()));
  };
  // Both files show A and hide B, but by opposite means: one hides everything except A, the other
  // shows everything except B.
  const Doc doc = file("a.pdf", "/BaseState/OFF/ON[4 0 R]"), from = file("b.pdf", "/OFF[5 0 R]");
  ASSERT_EQ(dkDocInsertPages(doc.get(), 1, from.get(), 0, 0), 0);
  const auto shown = [&](int page, const char* name) {
    const DKDict* layers = dkDictGetDict(dkDocGetPage(doc.get(), page)->resources, DKN.Properties);
    return dkLayerIsVisible(doc.get(), dkDictGetDict(layers, dkNameCreate(name)));
  };
  EXPECT_TRUE(shown(0, "A"));
  EXPECT_FALSE(shown(0, "B"));
  // The imported A was shown by default only. In a document that hides by default it must be named
  // as shown, or it would disappear.
  EXPECT_TRUE(shown(1, "A"));
  EXPECT_FALSE(shown(1, "B"));
}

TEST(Pages, TakeTheValuesOfTheirFieldsWithThemWhenTheyAreDeleted) {
  const TempFolder folder;
  PdfBuilder pdf;
  // Both fields also stand in the order of calculation. A reference left there would keep the
  // deleted field, and its value, in the file.
  pdf.Add("<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[5 0 R 6 0 R]/CO[5 0 R 6 0 R]>>>>");
  pdf.Add("<</Type/Pages/Count 2/Kids[3 0 R 4 0 R]/MediaBox[0 0 70 90]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Annots[5 0 R]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Annots[7 0 R]>>");
  pdf.Add("<</Subtype/Widget/FT/Tx/T(a)/V(stays)/Rect[0 0 1 1]>>");
  // The value is on the parent, which lies on no page itself. When its only widget goes with the
  // page, the field has to go as well.
  pdf.Add("<</FT/Tx/T(b)/V(goes)/Kids[7 0 R]>>");
  pdf.Add("<</Subtype/Widget/Parent 6 0 R/Rect[0 0 1 1]>>");
  const Doc doc = open(folder.write("a.pdf", pdf.File()));
  ASSERT_EQ(dkDocDeletePages(doc.get(), 1, 1), 0);
  DKSaveOptions options;
  options.form = DKSaveOptions::Form::Table;
  ASSERT_EQ(dkDocSave(doc.get(), folder.file("b.pdf"), nullptr, options), 0);
  const std::string saved = readWholeFile(folder.file("b.pdf"));
  EXPECT_NE(saved.find("(stays)"), std::string::npos);
  EXPECT_EQ(saved.find("(goes)"), std::string::npos);
}

TEST(Pages, LeaveNoHolesInArticlesWhenTheyAreDeleted) {
  const TempFolder folder;
  PdfBuilder pdf;
  pdf.Add("<</Type/Catalog/Pages 2 0 R/Threads[6 0 R 7 0 R]>>");
  pdf.Add("<</Type/Pages/Count 3/Kids[3 0 R 4 0 R 5 0 R]/MediaBox[0 0 70 90]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/B[8 0 R]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/B[9 0 R]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/B[10 0 R]>>");
  pdf.Add("<</F 8 0 R/I<</Title(Long)>>>>");
  pdf.Add("<</F 11 0 R/I<</Title(Short)>>>>");
  // The parts of an article form a ring through N and V: 8, 9, 10 and back to 8. Only the first
  // names its article under T.
  pdf.Add("<</T 6 0 R/P 3 0 R/N 9 0 R/V 10 0 R/R[0 0 1 1]>>");
  pdf.Add("<</P 4 0 R/N 10 0 R/V 8 0 R/R[0 0 2 2]>>");
  pdf.Add("<</P 5 0 R/N 8 0 R/V 9 0 R/R[0 0 3 3]>>");
  // An article of a single part, which is its own next and previous one.
  pdf.Add("<</T 7 0 R/P 3 0 R/N 11 0 R/V 11 0 R/R[0 0 4 4]>>");
  Doc doc = open(folder.write("a.pdf", pdf.File()));
  // This page has the first part of the long article and the whole of the short one.
  ASSERT_EQ(dkDocDeletePages(doc.get(), 0, 0), 0);
  ASSERT_EQ(dkDocSave(doc.get(), folder.file("b.pdf")), 0);
  doc = open(folder.file("b.pdf"));
  const DKArray* threads = dkDictGetArray(doc->catalog, dkNameCreate("Threads"));
  ASSERT_EQ(dkArrayGetCount(threads), 1u) << "an article without a page goes";
  const DKDict* thread = dkArrayGet(threads, 0).asDict();
  // The article now has to begin at the former second part, which must take over the entry T.
  const DKDict *first = dkDictGetDict(thread, DKN.F), *second = dkDictGetDict(first, DKN.N);
  EXPECT_EQ(dkDictGetDict(first, DKN.P), dkDocGetPage(doc.get(), 0)->dict);
  EXPECT_EQ(dkDictGetDict(first, dkNameCreate("T")), thread);
  EXPECT_EQ(dkDictGetDict(second, DKN.P), dkDocGetPage(doc.get(), 1)->dict);
  // With two parts left, each is both the next and the previous one of the other, so the ring is
  // closed again.
  EXPECT_EQ(dkDictGetDict(second, DKN.N), first);
  EXPECT_EQ(dkDictGetDict(first, DKN.V), second);
}
