// Hidden objects are out of sight but not out of the file; locked ones stay locked in it.
#include "dkd/visual/dkvisflags.h"

#include "dkd/visual/dktextsplit.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvisquery.h"
#include "tests/visual/editedpage.h"

namespace {

// Red, green and blue, each 20 further up and to the right and each over the one before. All three
// cover (50, 50), red and green cover (30, 30), green and blue cover (70, 70), so a colour at
// these points tells which squares are drawn.
constexpr char kSquares[] = "1 0 0 rg 0 0 60 60 re f 0 1 0 rg 20 20 60 60 re f 0 0 1 rg 40 40 60 60 re f";
constexpr char kGreen[] = "00FF00", kBlue[] = "0000FF";

// EXPECT and not ASSERT, because the latter returns without a value and can't be used in a
// function that has one.
std::unique_ptr<DKDoc> saved(DKDoc* doc) {
  const TempFolder folder;
  std::unique_ptr<DKDoc> again;
  EXPECT_EQ(dkDocSave(doc, folder.file("new.pdf")), 0);
  EXPECT_EQ(dkDocOpen(folder.file("new.pdf"), {}, again), 0);
  return again;
}

}  // namespace

TEST(VisFlags, HiddenObjectsAreSavedButNotSeen) {
  const EditedPage edited(PdfBuilder::Page(kSquares));
  DKPage* page = edited.page();
  DKVisual* blue = edited.At(2);
  dkVisSetHidden(page, blue, true);
  EXPECT_FALSE(dkDocIsModified(edited.doc()));
  EXPECT_EQ(edited.Colour(50, 50), kGreen);
  EXPECT_EQ(dkPageFindObjectAt(page, {50, 50}, 1), edited.At(1));
  EXPECT_FALSE(dkPageObjectIsPickable(page, blue));
  // The objects are asked for anew with At() from here on, and the pointer to the blue square
  // isn't used again.
  dkPageRelease(edited.doc(), 0);
  EXPECT_EQ(edited.Colour(50, 50), kGreen) << "the window lets go of pages that it doesn't show";

  // The path without paint isn't written, and so must not count where the hidden one is looked for.
  dkPageSetChanged(page);
  // Without its fill the red square has nothing to paint. In memory blue is still object 2, but in
  // the new file green is 0 and blue is 1, which is the place expected at the end.
  static_cast<DKPathObject*>(edited.At(0))->fill = false;
  const auto again = saved(edited.doc());
  EXPECT_EQ(DrawnPage(again.get(), 2).At(50, 50), kBlue);
  // The file itself doesn't say what is hidden, as the blue square just drawn from it shows. The
  // list is handed over separately, and the page released so that it is read again with the list
  // in force.
  dkDocSetHiddenObjects(again.get(), dkDocGetHiddenObjects(edited.doc()));
  ASSERT_EQ(dkDocGetHiddenObjects(again.get()).size(), 1u) << "before the page was read";
  dkPageRelease(again.get(), 0);
  EXPECT_EQ(DrawnPage(again.get(), 2).At(50, 50), kGreen);
  EXPECT_EQ(dkDocGetHiddenObjects(again.get()).at(0).places, std::vector<std::uint32_t>{1});
}

// Pages are read anew after a save, and the parts of a text then become one.
TEST(VisFlags, HiddenObjectsAreFoundBehindJoinedTexts) {
  const EditedPage edited(PdfBuilder::Page("BT /F 10 Tf 100 5 Td (whole) Tj ET " + std::string(kSquares),
                                           "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
  // The split makes two objects of the text, so red, green and blue move from 1, 2, 3 to 2, 3, 4.
  // In the saved file the text is one again and green is back at 2. Taking the old number 3 there
  // would hide blue, and (70, 70) would be green.
  ASSERT_TRUE(dkTextSplitAt(edited.page(), static_cast<DKText*>(edited.At(0)), 3));
  dkVisSetHidden(edited.page(), edited.At(3), true);
  const auto again = saved(edited.doc());
  dkDocSetHiddenObjects(again.get(), dkDocGetHiddenObjects(edited.doc()));
  const DrawnPage drawn(again.get(), 2);
  EXPECT_EQ(drawn.At(70, 70), kBlue);
  EXPECT_EQ(drawn.At(30, 30), "FF0000") << "the green one is hidden";
}

TEST(VisFlags, ALockedObjectKeepsClicksFromWhatItCovers) {
  const EditedPage edited(PdfBuilder::Page(kSquares));
  dkVisSetLocked(edited.page(), edited.At(2), true);
  EXPECT_FALSE(dkPageFindObjectAt(edited.page(), {50, 50}, 1));
  EXPECT_EQ(dkPageFindObjectAt(edited.page(), {30, 30}, 1), edited.At(1));
  EXPECT_EQ(dkPageNextObjectBeneath(edited.page(), edited.At(2), {50, 50}, 1), edited.At(1)) << "who asks for more";
}

TEST(VisFlags, LockedObjectsStayLockedInTheFile) {
  EditedPage edited(PdfBuilder::Page(std::string(kSquares) + " /P BMC 100 0 9 9 re f EMC q 0 0 90 90 re W n "
                                                             "80 80 20 20 re f 70 70 20 20 re f Q"));
  DKGroup* group;
  ASSERT_EQ(dkGroupCreate(edited.page(), edited.At(1), edited.At(2), group), 0);
  dkVisSetLocked(edited.page(), group, true);
  dkVisSetLocked(edited.page(), edited.At(4), true);
  dkVisSetLocked(edited.page(), edited.At(5), true);  // a clip: its objects
  // At() counts the group and the clip as well as what is in them, but not the marks, which Tree()
  // shows as M. The clip is object 5 and keeps its minus: locking it locks 6 and 7.
  const auto locked = [&] {
    std::string text;
    for (int i = 0; DKVisual* each = edited.At(i); ++i) text += dkVisIsLocked(each) ? '+' : '-';
    return text;
  };
  // The first pass checks the page as it was edited, the second as it was read back. Since the
  // tree must stay the same, a lock may not leave marks or groups that add up from save to save.
  for (int saves = 0; saves < 2; ++saves) {
    EXPECT_EQ(edited.Tree(), "Pgroup(PP)MPMclip(PP)");
    EXPECT_EQ(locked(), "-++++-++");
    EXPECT_FALSE(dkPageFindObjectAt(edited.page(), {75, 75}, 1));
    dkPageSetChanged(edited.page());
    edited.SaveAndReopen();
  }
  EXPECT_TRUE(dkPageHasLockedObjects(edited.page()));
  // Only the group was locked, and its two members count as locked through it. Freeing one of them
  // frees the group too, so the lock has to pass to the other member.
  dkVisSetLocked(edited.page(), edited.At(2), false);
  EXPECT_EQ(locked(), "---++-++") << "the other one in the group keeps its lock";
}

TEST(VisFlags, ExcludedObjectsAreNotWritten) {
  const EditedPage edited(PdfBuilder::Page(kSquares));
  edited.At(2)->excluded = true;
  EXPECT_EQ(edited.Colour(50, 50), kGreen);
  // The flag is set directly in the object, so the page must be told that it has changed before it
  // is saved.
  dkPageSetChanged(edited.page());
  EXPECT_EQ(DrawnPage(saved(edited.doc()).get(), 2).At(50, 50), kGreen);
}
