// Bookmarks: their tree is read whatever state it is in, and stays sound when it is edited.
#include <gtest/gtest.h>

#include "dkd/document/dkdocpages.h"
#include "dkd/form/dkbookmark.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dksave.h"
#include "tests/support/pdfbuilder.h"
#include "tests/support/tempfolder.h"

namespace {

// "A(B C) D" for A with B and C below it, and D behind A.
std::string shape(DKDoc* doc) {
  std::string text;
  int level = 0;
  for (const DKBookmark& each : dkDocGetBookmarks(doc)) {
    // Each step down in the tree opens a bracket and each step up closes one, so a jump over
    // several levels gives several.
    for (; level < each.level; ++level) text += '(';
    for (; level > each.level; --level) text += ')';
    // A blank parts neighbours, also after a closing bracket, but the first title below another
    // follows its bracket directly.
    if (!text.empty() && text.back() != '(') text += ' ';
    text += istrtoUTF8(each.title);
  }
  // Levels that are still open at the last bookmark are closed here: a list that ends at level 1
  // gets one bracket.
  return text + std::string(static_cast<std::size_t>(level), ')');
}

// Gives the first bookmark with this title, or nullptr. The list is read anew at each call, so it
// fits the tree as the last edit left it; titles in a test have to differ.
DKDict* find(DKDoc* doc, istrview title) {
  for (const DKBookmark& each : dkDocGetBookmarks(doc)) {
    if (each.title == title) return each.item;
  }
  return nullptr;
}

// A file of one page whose outline is made of these objects, from number 4 on.
std::unique_ptr<DKDoc> withOutline(const TempFolder& folder, std::initializer_list<const char*> objects) {
  PdfBuilder pdf;
  // These three become objects 1 to 3. The references between them, and those in the outlines
  // passed in, rely on that order.
  pdf.Add("<</Type/Catalog/Pages 2 0 R/Outlines 4 0 R>>");
  pdf.Add("<</Type/Pages/Kids[3 0 R]/Count 1>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]>>");
  for (const char* each : objects) pdf.Add(each);
  std::unique_ptr<DKDoc> doc;
  EXPECT_EQ(dkDocOpen(folder.write("in.pdf", pdf.File()), {}, doc), 0);
  return doc;
}

}  // namespace

TEST(Bookmarks, EditsKeepTheTreeSoundAndAreSaved) {
  const TempFolder folder;
  auto doc = dkDocCreate(200, 100);
  dkDocInsertBlankPage(doc.get(), 1, 200, 100);
  DKDict* last = nullptr;
  DKDest place;
  place.page = 1;
  // Each one goes behind the one before; the first has nothing to follow and starts the outline.
  for (const istrview title : {u"A", u"B", u"C", u"D"}) last = dkBookmarkAdd(doc.get(), last, title, place);
  EXPECT_EQ(shape(doc.get()), "A B C D");
  EXPECT_EQ(dkBookmarkMove(doc.get(), find(doc.get(), u"B"), find(doc.get(), u"A"), DKBookmarkPlace::Below), 0);
  // Behind B means on B's level, so D leaves the top and becomes the second child of A.
  EXPECT_EQ(dkBookmarkMove(doc.get(), find(doc.get(), u"D"), find(doc.get(), u"B"), DKBookmarkPlace::Behind), 0);
  EXPECT_EQ(shape(doc.get()), "A(B D) C");
  // D lies below A, so this would hang A into its own branch and cut both off from the outline. It
  // is refused, and the tree stays as it was.
  EXPECT_NE(dkBookmarkMove(doc.get(), find(doc.get(), u"A"), find(doc.get(), u"D"), DKBookmarkPlace::Behind), 0);
  EXPECT_EQ(dkBookmarkMove(doc.get(), find(doc.get(), u"C"), find(doc.get(), u"B"), DKBookmarkPlace::Before), 0);
  EXPECT_EQ(shape(doc.get()), "A(C B D)");
  EXPECT_EQ(dkBookmarkMove(doc.get(), find(doc.get(), u"C"), find(doc.get(), u"A"), DKBookmarkPlace::Before), 0);
  EXPECT_EQ(shape(doc.get()), "C A(B D)");
  // Behind A means behind its whole branch: C comes after B and D, on the level of A.
  EXPECT_EQ(dkBookmarkMove(doc.get(), find(doc.get(), u"C"), find(doc.get(), u"A"), DKBookmarkPlace::Behind), 0);
  dkBookmarkSetTitle(doc.get(), find(doc.get(), u"C"), u"Größe");
  dkBookmarkDelete(doc.get(), find(doc.get(), u"B"));
  EXPECT_EQ(shape(doc.get()), "A(D) Größe");
  // The outline counts what is visible when it is opened: A, D below it, and Größe.
  EXPECT_EQ(dkDictGetInt(dkDictGetDict(doc->catalog, DKN.Outlines), DKN.Count), 3);

  const std::string path = folder.file("saved.pdf");
  ASSERT_EQ(dkDocSave(doc.get(), path), 0);
  std::unique_ptr<DKDoc> saved;
  ASSERT_EQ(dkDocOpen(path, {}, saved), 0);
  EXPECT_EQ(shape(saved.get()), "A(D) Größe");
  const DKLink link = dkBookmarkGetLink(saved.get(), find(saved.get(), u"D"));
  EXPECT_EQ(link.kind, DKLink::Place);
  EXPECT_EQ(link.dest.page, 1);
  // D is not named, yet the outline is empty afterwards: deleting A takes along what is below it.
  // Each title is looked up after the deletion before it.
  for (const istrview title : {u"A", u"Größe"}) dkBookmarkDelete(saved.get(), find(saved.get(), title));
  EXPECT_FALSE(dkDictFind(saved->catalog, DKN.Outlines)) << "an empty outline goes";
}

TEST(Bookmarks, ThoseThatWereClosedStaySoWhenOthersCome) {
  const TempFolder folder;
  // Object 5, "unsaid", has a child but no Count, and the outline has none either; only object 7
  // says with a Count above 0 that it is open.
  const std::unique_ptr<DKDoc> doc = withOutline(
      folder,
      {"<</First 5 0 R/Last 7 0 R>>", "<</Title(unsaid)/Parent 4 0 R/Next 7 0 R/First 6 0 R/Last 6 0 R>>",
       "<</Title(in it)/Parent 5 0 R>>", "<</Title(open)/Parent 4 0 R/Prev 5 0 R/First 8 0 R/Last 8 0 R/Count 1>>",
       "<</Title(there)/Parent 7 0 R>>"});
  DKDest place;
  place.page = 0;
  DKDict* added = dkBookmarkAdd(doc.get(), nullptr, u"new", place);
  // The new one goes two levels down into the open branch, so the counts above it have to change,
  // which must not open "unsaid".
  ASSERT_EQ(dkBookmarkMove(doc.get(), added, find(doc.get(), u"there"), DKBookmarkPlace::Below), 0);
  std::string open;
  for (const DKBookmark& each : dkDocGetBookmarks(doc.get()))
    if (each.open) open += istrtoUTF8(each.title) + ' ';
  // "there" is open because it has just got its first child. "unsaid" stays closed, and those
  // without children do not count as open.
  EXPECT_EQ(open, "open there ");
}

TEST(Bookmarks, ACircularTreeIsReadOnce) {
  const TempFolder folder;
  const std::unique_ptr<DKDoc> doc =
      withOutline(folder, {"<</First 5 0 R/Last 6 0 R>>", "<</Title(one)/Parent 4 0 R/Next 6 0 R/First 5 0 R>>",
                           "<</Title(two)/Parent 4 0 R/Prev 5 0 R/Next 5 0 R/First 4 0 R>>"});
  // Object 5 names itself as its child, 6 leads back to 5 and has the outline, object 4, below it.
  // So three dictionaries can be reached, and each is taken once.
  EXPECT_EQ(dkDocGetBookmarks(doc.get()).size(), 3);
  dkBookmarkDelete(doc.get(), find(doc.get(), u"one"));
  // Deleting in a ring has to come to an end; what exactly is left is not laid down, only that it
  // has not grown.
  EXPECT_LE(dkDocGetBookmarks(doc.get()).size(), 3);
}

TEST(Bookmarks, PagesBringThoseThatTellTheirPlaceByItsNumber) {
  const TempFolder folder;
  const std::unique_ptr<DKDoc> source = withOutline(
      folder, {"<</First 5 0 R/Last 7 0 R/Count 3>>", "<</Title(Number)/Dest[0/Fit]/Parent 4 0 R/Next 6 0 R>>",
               "<</Title(Words only)/Parent 4 0 R/Prev 5 0 R/Next 7 0 R>>",
               "<</Title(Lost)/Dest(no such name)/Parent 4 0 R/Prev 6 0 R>>"});
  const std::unique_ptr<DKDoc> doc = dkDocCreate(100, 100);
  // The new document has one page, so the page that was number 0 in the source is number 1 here.
  ASSERT_EQ(dkDocInsertPages(doc.get(), 1, source.get(), 0, 0), 0);
  // All three come, below a new bookmark named after the file, even the one without a destination
  // and the one whose name leads nowhere.
  EXPECT_EQ(shape(doc.get()), "Bookmarks from in.pdf(Number Words only Lost)");
  // Its Dest holds the plain number 0, which would now mean the wrong page, so it has to be
  // changed to 1.
  EXPECT_EQ(dkBookmarkGetLink(doc.get(), find(doc.get(), u"Number")).dest.page, 1);
  EXPECT_EQ(dkBookmarkGetLink(doc.get(), find(doc.get(), u"Bookmarks from in.pdf")).dest.page, 1);
}
