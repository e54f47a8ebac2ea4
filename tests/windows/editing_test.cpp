// What holds for every edit: who may do it, what Undo and Redo bring back, and that they show it.
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QTest>

#include "commandnames.h"
#include "dkd/document/dkpage.h"
#include "dkd/security/dksecurity.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkvisquery.h"
#include "editor/pages/pagecommands.h"
#include "global/vnkerror.h"
#include "sevo/document/restrictions.h"
#include "tests/support/pdfbuilder.h"
#include "tests/windows/editorwindow.h"

namespace {

class Editing : public EditorWindow {
 protected:
  // The built file goes to the shared test folder and is opened, then the object tool is chosen so
  // that the next click picks objects. A failed ASSERT returns from this helper alone; the calling
  // test goes on.
  void open(const char* name, const PdfBuilder& pdf) {
    ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write(name, pdf.File()))));
    ASSERT_TRUE(run(Cmd::ObjectTool));
    QTest::qWait(50);
  }
  // Left edges of a page's objects, in tens of points.
  std::vector<int> lefts(int page = 0) {
    // Visits the root's direct children in the order of the list. qRound makes 20 points a 2 and
    // 120 points a 12.
    std::vector<int> all;
    const DKGroup* root = dkPageGetContent(dkDocGetPage(document().GetDKDoc(), page))->root;
    for (const DKVisual* each = root->first; each; each = each->next) all.push_back(qRound(each->bbox.left / 10));
    return all;
  }
  // The point is in page coordinates of the first page, from its lower left corner, and goes
  // through the column and the client area to the viewport. That page has to be scrolled into view
  // first.
  void click(double x, double y) {
    const QPoint place = view().DocToClient(view().column().FromPage(0, {x, y}).toPoint());
    QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, place);
  }
};

}  // namespace

TEST_F(Editing, AStepHoldsWhatWasChangedAndNothingElse) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("steps.pdf", 3))));
  int heard = 0;
  const auto connection =
      QObject::connect(&document(), &CTalvekSevoDoc::Edited, &document(), [&](const DocChange&) { ++heard; });
  // The page is turned before the error is returned, which makes the edit fail half way. The inner
  // lambda copies the error, as the outer call has ended by the time it runs.
  const auto turn = [&](int error) {
    return [this, error] {
      dkPageSetRotation(dkDocGetPage(document().GetDKDoc(), 0), 1);
      return error ? vnkErrorSet(error) : 0;
    };
  };
  const DocChange what{DocChange::PageList, 0, 0};
  EXPECT_TRUE(document().Edit("Nothing", DK_PERM_MODIFY, what, [] { return 0; }));
  EXPECT_FALSE(document().Edit("Cancelled", DK_PERM_MODIFY, what, [] { return vnkErrorSet(VNK_CANCEL); }));
  EXPECT_FALSE(document().CanUndo() || document().IsModified());
  EXPECT_EQ(heard, 0);
  EXPECT_NE(messageOf([&] { EXPECT_FALSE(document().Edit("Half", DK_PERM_MODIFY, what, turn(VNK_WRITE_FAILED))); }),
            "");
  EXPECT_EQ(document().GetUndoName(), "Half") << "what a failed edit did can be undone";
  EXPECT_EQ(heard, 1);
  // The document lives until TearDown, longer than the counter that the connection refers to, so
  // the connection ends here.
  QObject::disconnect(connection);
  document().Undo();
  EXPECT_EQ(dkDocGetPage(document().GetDKDoc(), 0)->rotation, 0);
  EXPECT_FALSE(document().IsModified());

  // The same place, and a border that is not there: neither has anything to undo.
  MovePagesTo({1}, 1);
  // Seen as gaps between pages, 1 lies in front of page 1 and 2 behind it; both leave the order 0,
  // 1, 2.
  MovePagesTo({1}, 2);
  EXPECT_FALSE(document().CanUndo() || document().IsModified());
  open("picture.pdf", PdfBuilder::Page("q 40 0 0 40 20 20 cm BI /W 1 /H 1 /BPC 8 /CS /G ID x EI Q"));
  ASSERT_TRUE(run(Cmd::SelectAll));
  ASSERT_TRUE(run(Cmd::NoBorder));
  EXPECT_FALSE(document().CanUndo() || document().IsModified());
}

TEST_F(Editing, ViewModeHolds) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("viewed.pdf", 3))));
  // One real step has to be there before the mode changes, or Undo would be off merely for lack of
  // anything to undo.
  answering({[](QDialog& dialog) { dialog.accept(); }}, [&] { ASSERT_TRUE(run(Cmd::RotatePages)); });
  EXPECT_TRUE(CommandRouter::get().IsEnabled(Cmd::Undo));
  GetRestrictions().SetWorkMode(WorkMode::Viewing);
  EXPECT_FALSE(CommandRouter::get().IsEnabled(Cmd::Undo)) << "it changes the document, too";
  for (const int command :
       {Cmd::InsertBlankPages, Cmd::DeletePages, Cmd::ReorderPages, Cmd::RotatePages, Cmd::ResizePages, Cmd::CropExact,
        Cmd::PageLabels, Cmd::AddResourcePage, Cmd::InsertNewBookmark})
    EXPECT_FALSE(run(command)) << command;
  const auto isOff = [](const char* control) {
    return [control](QDialog& dialog) {
      EXPECT_FALSE(dialog.findChild<QWidget*>(control)->isEnabled()) << control;
      dialog.accept();
    };
  };
  answering({isOff("title")}, [&] { EXPECT_TRUE(run(Cmd::DocumentProperties)); });
  answering({isOff("level")}, [&] { EXPECT_TRUE(run(Cmd::DocumentSecurity)); });
  EXPECT_NE(messageOf([&] {
              EXPECT_FALSE(document().Edit("Title", DK_PERM_MODIFY, {DocChange::Facts}, [this] {
                dkDocSetInfo(document().GetDKDoc(), "Title", u"Other");
                return 0;
              }));
            }),
            "");
  EXPECT_EQ(dkDocGetInfo(document().GetDKDoc(), "Title"), u"");
  // The mode sits behind a global accessor and not in the fixture, so it is put back by hand.
  GetRestrictions().SetWorkMode(WorkMode::Editing);
}

TEST_F(Editing, UndoStaysWhereAPartOfTheChangeIsSeen) {
  open("high.pdf", PdfBuilder::Page("1 0 0 rg 20 20 40 40 re f"));
  view().SetZoom(800, CTalvekSevoView::Custom);
  const auto heightOf = [this](const QRectF& area) { return view().PageRectToClient(0, area).height(); };
  const QRectF page(0, 0, 200, 100);
  // With the page more than twice as high as the viewport, less than 50 of its 100 points fit in
  // at once.
  ASSERT_GT(heightOf(page), 2 * view().viewport()->height()) << "no picture has room for all of it";
  // From the top, a changed area as large as the page is partly seen, so Undo must not scroll. The
  // strip from 0 to 4 points lies at the lower edge, out of sight, and Undo has to go there.
  for (const auto& [area, stays] : {std::pair(page, true), std::pair(QRectF(0, 0, 200, 4), false)}) {
    view().SetScrollPosition({0, 0});
    const QPoint scroll = view().GetScrollPosition();
    ASSERT_TRUE(document().Edit("Typing", 0, {DocChange::Text, 0, 0, area}, [&] {
      // Marking the page as changed is enough for a step; an edit that changes nothing would leave
      // nothing to undo.
      dkPageSetChanged(dkDocGetPage(document().GetDKDoc(), 0));
      return 0;
    }));
    document().Undo();
    EXPECT_EQ(view().GetScrollPosition() == scroll, stays);
  }
}

TEST_F(Editing, UndoAndRedoGoToThePlaceAndSelectWhatIsThere) {
  open("far.pdf", PdfBuilder::Page("1 0 0 rg 20 20 40 40 re f 0 0 1 rg 120 20 40 40 re f"));
  // Six runs of one page each, put behind the last, give 7 pages and 6 steps.
  for (int times = 0; times < 6; ++times) {
    answering({fill({{"pages", 1}, {"position.last", 0}})}, [&] { EXPECT_TRUE(run(Cmd::InsertBlankPages)); });
  }
  view().GoToPageIndex(0);
  click(40, 40);
  QTest::keyClick(&view(), Qt::Key_Delete);
  ASSERT_EQ(lefts(), (std::vector{12}));
  view().GoToPageIndex(6);
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(view().GetCurrentPage(), 0);
  EXPECT_EQ(lefts(), (std::vector{2, 12}));
  CommandRouter::get().UpdateAll();
  EXPECT_EQ(CommandRouter::get().Action(Cmd::Redo)->text(), "Redo Delete Objects");
  // Nothing was clicked since Undo, so the key can move the square from 2 to 3 only if Undo has
  // selected it.
  QTest::keyClick(&view(), Qt::Key_Right, Qt::ShiftModifier);
  EXPECT_EQ(lefts(), (std::vector{3, 12})) << "what came back is selected";
  EXPECT_FALSE(run(Cmd::Redo)) << "a new edit leaves nothing to be done again";
  ASSERT_TRUE(document().DoSave());
  QTest::keyClick(&view(), Qt::Key_Right, Qt::ShiftModifier);
  EXPECT_EQ(lefts(), (std::vector{4, 12})) << "a save keeps the selection";

  for (int steps = 0; steps < 2; ++steps) ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(lefts(), (std::vector{2, 12}));
  view().GoToPageIndex(6);
  for (int steps = 0; steps < 2; ++steps) ASSERT_TRUE(run(Cmd::Redo));
  EXPECT_EQ(view().GetCurrentPage(), 0);
  EXPECT_EQ(lefts(), (std::vector{4, 12}));
  EXPECT_FALSE(run(Cmd::Redo));
  // The steps are six insertions and two moves; the undone deletion was dropped by the first move.
  // Eight undos therefore lead back to the one page of the file, and eight redos to 7 pages.
  for (int steps = 0; steps < 8; ++steps) ASSERT_TRUE(run(Cmd::Undo)) << steps;
  EXPECT_EQ(dkDocGetPageCount(document().GetDKDoc()), 1);
  for (int steps = 0; steps < 8; ++steps) ASSERT_TRUE(run(Cmd::Redo)) << steps;
  EXPECT_EQ(dkDocGetPageCount(document().GetDKDoc()), 7);
  EXPECT_EQ(lefts(), (std::vector{4, 12}));
}

TEST_F(Editing, PastedObjectsLandWhereTheUserLooks) {
  open("seen.pdf", PdfBuilder::Page("1 0 0 rg 4 4 8 8 re f"));
  ASSERT_TRUE(run(Cmd::SelectAll));
  ASSERT_TRUE(run(Cmd::Copy));
  view().SetZoom(40, CTalvekSevoView::Custom);
  view().EnsureRectVisible(0, {150, 70, 4, 4});
  ASSERT_TRUE(run(Cmd::Paste));
  const DKVisual* pasted = dkPageGetContent(view().GetCurrentDKPage())->root->last;
  EXPECT_TRUE(view().GetSeenPart(0).contains(rectCentre(pasted->bbox).x, rectCentre(pasted->bbox).y));
  // The paste has modified the document; without this, opening the next file could bring up a
  // question about saving.
  dkDocSetUnmodified(document().GetDKDoc());
  open("other.pdf", PdfBuilder::Page(""));
  ASSERT_TRUE(run(Cmd::Paste));
  EXPECT_NEAR(dkPageGetContent(view().GetCurrentDKPage())->root->last->bbox.left, 4, 0.01)
      << "in another document nothing lies in the old place";
}

TEST_F(Editing, NothingIsPastedBesideASmallerPage) {
  PdfBuilder tall = PdfBuilder::Page("1 0 0 rg 4 180 8 8 re f 4 4 8 8 re f");
  tall.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 200]>>");
  open("tall.pdf", tall);
  ASSERT_TRUE(run(Cmd::SelectAll));
  ASSERT_TRUE(run(Cmd::Copy));
  PdfBuilder low = PdfBuilder::Page("");
  low.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 400 186]>>");
  open("low.pdf", low);
  ASSERT_TRUE(run(Cmd::Paste));
  const DKGroup* root = dkPageGetContent(view().GetCurrentDKPage())->root;
  // The copied squares reach from 4 to 188. On a page 186 high they have to come down by at least
  // 2 points, and there is room for that, as together they are 184 high.
  for (const DKVisual* each = root->first; each; each = each->next) EXPECT_LT(each->bbox.top, 186.01);
}

// A stroke that was seen to run across still does, and stays in its corner.
TEST_F(Editing, WhatIsPastedOnATurnedPageIsUpright) {
  open("turned.pdf", PdfBuilder::Page("1 0 0 rg 4 94 20 2 re f"));
  ASSERT_TRUE(run(Cmd::SelectAll));
  ASSERT_TRUE(run(Cmd::Copy));
  for (const int rotation : {1, 2, 3}) {
    dkPageSetRotation(view().GetCurrentDKPage(), rotation);
    // The rotation was set without Edit, so the view has to be told to lay out its pages anew.
    view().RecalcLayout();
    ASSERT_TRUE(run(Cmd::PasteInOriginalPosition));
    DKPage* page = view().GetCurrentDKPage();
    const Rect shown = dkRectTransform(dkPageGetContent(page)->root->last->bbox, dkPageGetMatrix(page));
    EXPECT_NEAR(shown.left, 4, 0.01) << rotation;
    EXPECT_NEAR(shown.width(), 20, 0.01) << rotation;
    // The stroke's top was at 96 of 100, so 4 below the upper edge. When the 200 by 100 page is
    // turned once, its shown height is 200 and the top has to be at 196.
    EXPECT_NEAR(dkPageGetShownHeight(page) - shown.top, 4, 0.01) << rotation;
  }
}

TEST_F(Editing, EditsWithoutANameJoinTheStepBefore) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("joined.pdf", 1))));
  const auto turn = [this](const char* name) {
    EXPECT_TRUE(document().Edit(name, DK_PERM_MODIFY, {DocChange::PageList, 0, 0}, [this] {
      DKPage* page = dkDocGetPage(document().GetDKDoc(), 0);
      dkPageSetRotation(page, page->rotation + 1);
      return 0;
    }));
  };
  const auto rotation = [this] { return dkDocGetPage(document().GetDKDoc(), 0)->rotation; };
  turn("First");
  turn("Second");
  // Without a name the third turn joins "Second", so one Undo takes back two turns: 3 becomes 1.
  turn(nullptr);
  EXPECT_EQ(rotation(), 3);
  document().Undo();
  EXPECT_EQ(rotation(), 1);
  // After that Undo, the turn from 1 to 2 is a step by itself; had it joined "First", the next
  // Undo would have led to 0.
  turn(nullptr);
  document().Undo();
  EXPECT_EQ(rotation(), 1) << "after Undo there is nothing to join";
  EXPECT_EQ(document().GetUndoName(), "First");
}
