// Pages let go of their objects, changed ones too, and nobody notices.
#include "dkd/document/dkdocstates.h"
#include "dkd/document/dklayoutinfo.h"
#include "dkd/visual/dkvistransform.h"
#include "tests/visual/editedpage.h"

namespace {

// Edits a page, lets go of its objects and checks that the edit survives in what is drawn, in the
// stored states and in a save. Moving the red square by 50 is the edit throughout: it leaves 20,
// 20 white and turns 70, 20 red. Whether the page is held has to be checked before anything asks
// for the page or draws it.
constexpr char kSquares[] = "1 0 0 rg 0 0 40 40 re f 0 0 1 rg 60 60 40 40 re f";
constexpr char kRed[] = "FF0000", kWhite[] = "FFFFFF";

// Looks into the document's own slot, since asking through page() could bring the page back.
bool isHeld(const EditedPage& edited) {
  return edited.doc()->pages[0].page != nullptr;
}

}  // namespace

TEST(PageRelease, EditsOutliveTheObjects) {
  const EditedPage edited(PdfBuilder::Page(kSquares));
  DKDocStates states(edited.doc());
  ASSERT_EQ(states.Add(edited.doc()), 0);
  ASSERT_EQ(dkVisualTransform(edited.page(), edited.At(0), dkMatrixTranslation(50, 0)), 0);
  dkPageRelease(edited.doc(), 0);
  ASSERT_FALSE(isHeld(edited));
  ASSERT_EQ(states.Add(edited.doc()), 0);
  EXPECT_FALSE(isHeld(edited)) << "a state needs no page to be read again";

  EXPECT_EQ(edited.Colour(20, 20), kWhite);
  EXPECT_EQ(edited.Colour(70, 20), kRed);
  EXPECT_TRUE(dkPageIsChanged(edited.page()));

  // States come back last one first, so the edited one is taken before the untouched one.
  const std::unique_ptr<DKDoc> edit = states.Take(), before = states.Take();
  ASSERT_TRUE(edit && before);
  EXPECT_TRUE(dkPageIsChanged(dkDocGetPage(edit.get(), 0)));
  EXPECT_FALSE(dkPageIsChanged(dkDocGetPage(before.get(), 0)));
  EXPECT_EQ(DrawnPage(before.get(), 1).At(20, 20), kRed);
}

TEST(PageRelease, ASaveCountsForReleasedPages) {
  const EditedPage edited(PdfBuilder::Page(kSquares));
  ASSERT_EQ(dkVisualTransform(edited.page(), edited.At(0), dkMatrixTranslation(50, 0)), 0);
  dkPageRelease(edited.doc(), 0);
  const TempFolder folder;
  ASSERT_EQ(dkDocSave(edited.doc(), folder.file("new.pdf")), 0);
  EXPECT_FALSE(isHeld(edited));
  // The save has written the edit, so the page no longer counts as changed although its objects
  // were gone by then.
  EXPECT_FALSE(dkPageIsChanged(edited.page()));
}

TEST(PageRelease, PagesThatCannotBeWrittenStay) {
  const EditedPage edited(PdfBuilder::Page(kSquares));
  ASSERT_EQ(dkVisualTransform(edited.page(), edited.At(0), dkMatrixTranslation(50, 0)), 0);
  // Content that is not complete cannot be written out, so letting go of the objects here would
  // lose the move.
  edited.page()->content->complete = false;
  dkPageRelease(edited.doc(), 0);
  EXPECT_TRUE(isHeld(edited));
  EXPECT_EQ(edited.Colour(70, 20), kRed);
}
