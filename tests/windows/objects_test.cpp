// Objects of a page: selecting, changing, drawing and copying them.
#include <QCheckBox>
#include <QColorDialog>
#include <QComboBox>
#include <QDoubleSpinBox>
#include <QPushButton>
#include <QTabBar>
#include <QTest>
#include <QToolBar>
#include <QTreeWidget>
#include <tuple>

#include "commandnames.h"
#include "corvan2/flow/frames/beginedit.h"
#include "dkd/content/dkimageinfo.h"
#include "dkd/document/dkchanges.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkarrows.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpathshape.h"
#include "dkd/visual/dkvisflags.h"
#include "dkd/visual/dkvispaint.h"
#include "dkd/visual/dkvisplaces.h"
#include "dkd/visual/dkvisquery.h"
#include "platform/profile.h"
#include "tests/support/pdfbuilder.h"
#include "tests/windows/editorwindow.h"
#include "utils/colourpicker.h"

namespace {

// Runs the editor's object commands, mouse gestures and dialogs on small pages and checks what
// they leave in the page content. A test typically builds a PDF, writes it to the fixture's
// folder, opens it in the frame, chooses a tool and sends events to the viewport at places
// converted from page points. Commands work on the selection that the step before has left, so the
// order of steps is part of what is checked. answering() takes one function for each dialog that
// is to come up, in their order, and then the action that opens them. Results are read anew from
// dkPageGetContent() or from the states in CommandRouter.
class Objects : public EditorWindow {};

}  // namespace

// The picture covers 20 to 60 both ways. A right click beside it, at x = 120, asks for the text
// menu; one on it asks for the object menu and changes from the text tool to the object tool.
TEST_F(Objects, APictureHasItsOwnMenuWhileTextIsEdited) {
  const PdfBuilder pdf = PdfBuilder::Page("q 40 0 0 40 20 20 cm BI /W 1 /H 1 /BPC 8 /CS /G ID x EI Q");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("picture.pdf", pdf.File()))));
  ASSERT_TRUE(run(Cmd::TextEditTool));
  QTest::qWait(50);
  std::string menu;
  // The signal brings the name of the menu. The variable keeps its last value when no signal
  // comes, so a second click that asked for nothing would return "text" again and fail.
  QObject::connect(&view(), &CTalvekSevoView::MenuWanted, [&menu](const char* name) { menu = name; });
  const auto clickRight = [&](double x, double y) {
    const QPoint place = view().DocToClient(view().column().FromPage(0, {x, y}).toPoint());
    // A context menu event carries its place twice, within the viewport and on the screen, and
    // both have to agree.
    QContextMenuEvent event(QContextMenuEvent::Mouse, place, view().viewport()->mapToGlobal(place));
    QApplication::sendEvent(view().viewport(), &event);
    // A menu that has come up would take the next click for itself, so it is closed before the
    // place is tried again.
    if (QWidget* popup = QApplication::activePopupWidget()) popup->close();
    return menu;
  };
  EXPECT_EQ(clickRight(120, 40), "text");
  EXPECT_EQ(clickRight(40, 40), "object");
  EXPECT_EQ(view().GetToolMode(), CTalvekSevoView::ObjectTool);
}

// Follows two squares, with left edges at 20 and 120, through a drag, arrow keys, undo, deletion
// and a save. Only left edges are compared, so what the gestures do to the height is not checked
// here.
TEST_F(Objects, ObjectsAreSelectedMovedAndDeleted) {
  const PdfBuilder pdf = PdfBuilder::Page("1 0 0 rg 20 20 40 40 re f 0 0 1 rg 120 20 40 40 re f");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("objects.pdf", pdf.File()))));
  ASSERT_TRUE(run(Cmd::ObjectTool));
  QTest::qWait(50);
  const auto at = [&](double x, double y) { return view().DocToClient(view().column().FromPage(0, {x, y}).toPoint()); };
  const auto boxes = [&] {
    std::vector<int> lefts;
    const DKGroup* root = dkPageGetContent(view().GetCurrentDKPage())->root;
    // The walk goes down into groups too, and the test for selectable leaves out those that are
    // there for structure only.
    for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
      if (dkVisIsSelectable(each)) lefts.push_back(qRound(each->bbox.left));
    }
    return lefts;
  };
  QTest::mousePress(view().viewport(), Qt::LeftButton, {}, at(40, 40));
  QTest::mouseMove(view().viewport(), at(50, 45));
  // The place of the release counts, not the one of the move before: 70 - 40 = 30 takes the square
  // from 20 to 50.
  QTest::mouseRelease(view().viewport(), Qt::LeftButton, {}, at(70, 40));
  EXPECT_EQ(boxes(), (std::vector{50, 120}));
  // With Shift an arrow key moves by 10, without it by 1: from 50 to 60, and then in three presses
  // to 63.
  QTest::keyClick(&view(), Qt::Key_Right, Qt::ShiftModifier);
  EXPECT_EQ(boxes(), (std::vector{60, 120}));
  // The first press is a fresh one and the other two are repeats of a key held down. keyClick()
  // cannot mark a repeat, so the events are made by hand, with no release between them.
  for (const bool held : {false, true, true}) {
    QKeyEvent key(QEvent::KeyPress, Qt::Key_Right, {}, {}, held);
    QApplication::sendEvent(&view(), &key);
  }
  EXPECT_EQ(boxes(), (std::vector{63, 120}));
  // One undo takes back all 13 points of the four key presses, but not the drag, which stays a
  // step of its own.
  EXPECT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(boxes(), (std::vector{50, 120})) << "keys that follow each other are one step";
  // The first square now reaches from 50 to 90, so this click selects it. The next one, without
  // Shift, selects the other square instead of adding it, and so Delete leaves the first.
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, at(80, 40));
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, at(140, 40));
  QTest::keyClick(&view(), Qt::Key_Delete);
  EXPECT_EQ(boxes(), (std::vector{50}));
  ASSERT_TRUE(document().DoSave());
  EXPECT_EQ(boxes(), (std::vector{50}));
  // The deletion was made before the save, and can still be undone after it.
  EXPECT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(boxes(), (std::vector{50, 120}));
}

// As people see it: one thing, with what is printed on it. Words beside it stay, and so does a text that goes on there.
TEST_F(Objects, ACardTakesItsWordsAlong) {
  // In the order of painting: a grey card from 20 to 80, the words on it, a small red square on it
  // at 60 to 70, and other words at 130, outside the card.
  const PdfBuilder pdf = PdfBuilder::Page(
      "0.8 g 20 20 60 40 re f 0 g BT /F 6 Tf 25 45 Td (On it) Tj ET 1 0 0 rg 60 25 10 10 re f 0 g "
      "BT /F 6 Tf 130 45 Td (Beside) Tj ET",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("card.pdf", pdf.File()))));
  ASSERT_TRUE(run(Cmd::ObjectTool));
  QTest::qWait(50);
  const auto at = [&](double x, double y) { return view().DocToClient(view().column().FromPage(0, {x, y}).toPoint()); };
  const auto lefts = [&] {
    std::vector<int> found;
    const DKGroup* root = dkPageGetContent(view().GetCurrentDKPage())->root;
    for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
      if (dkVisIsSelectable(each)) found.push_back(qRound(each->bbox.left));
    return found;
  };
  // Taken before the drag and in the order of painting, so that each of the four can be compared
  // with its own old place.
  const std::vector<int> before = lefts();
  ASSERT_EQ(before.size(), 4U);
  // A bare spot of the card: the words stand higher, at 45, and the red square begins at x = 60.
  // So it is the card that is taken hold of, and the rest has to follow by itself.
  QTest::mousePress(view().viewport(), Qt::LeftButton, {}, at(40, 27));
  QTest::mouseMove(view().viewport(), at(45, 27));
  QTest::mouseRelease(view().viewport(), Qt::LeftButton, {}, at(60, 27));
  // All that lies on the card goes 60 - 40 = 20 with it, and the words beside it stay where they
  // were.
  EXPECT_EQ(lefts(), (std::vector{before[0] + 20, before[1] + 20, before[2] + 20, before[3]}));
  EXPECT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(lefts(), before) << "in one step";
}

// The last text starts in a corner of its own and is dropped on the end of a line of the others.
// Editing the page afterwards must find two stories, of which one makes room for the other.
TEST_F(Objects, TextThatIsMovedOverOtherTextPushesIt) {
  const PdfBuilder pdf = PdfBuilder::Page(
      "BT /F 10 Tf 12 TL 10 80 Td (One two three four five six seven) Tj T* (eight nine ten eleven twelve) Tj T* "
      "(end.) "
      "Tj ET BT /F 10 Tf 10 10 Td (Moved) Tj ET",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("moved.pdf", pdf.File()))));
  ASSERT_TRUE(run(Cmd::ObjectTool));
  QTest::qWait(50);
  // The text painted last is the one to be dragged. The cast is made before the kind is known, so
  // the next line has to confirm it before anything of a text is read.
  const auto* moved = static_cast<const DKText*>(dkPageGetContent(view().GetCurrentDKPage())->root->last);
  ASSERT_EQ(moved->kind, DKVisualKind::Text);
  // The drag has to work on a page whose texts have no layout yet, so this must hold before it
  // begins. Anything above that read the page's text would spoil the test.
  ASSERT_FALSE(moved->layout) << "nobody has read the page";
  const auto at = [&](double x, double y) { return view().DocToClient(view().column().FromPage(0, {x, y}).toPoint()); };
  QTest::mousePress(view().viewport(), Qt::LeftButton, {}, at(20, 13));
  QTest::mouseMove(view().viewport(), at(40, 30));
  // The text goes from (10, 10) by 100 and 55 to (110, 65). The second line has its baseline at 80
  // - 12 = 68 and ends near x = 133, so the two overlap.
  QTest::mouseRelease(view().viewport(), Qt::LeftButton, {}, at(120, 68));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(view().GetCurrentDKPage(), stories), 0);
  ASSERT_EQ(stories.size(), 2);
  std::size_t pushed = 0;
  for (const DKTLStory* story : stories) pushed += story->galleys[0].boxesOver;
  // The sum over both stories is 1 whichever of them comes first: one has a box over it, and the
  // other, which was moved, has none.
  EXPECT_EQ(pushed, 1);
}

// Each row is a single string with spaces between its cells, as many programs write tables. A
// click on a value has to take the column of values and leave the names, although name and value
// came in one text object.
TEST_F(Objects, CellsThatOneTextShowsGoWithTheirOwnColumn) {
  // Every row shows its string and then goes down by 12, which puts the baselines at 90, 78 and
  // 66.
  std::string rows = "BT /F 10 Tf 10 90 Td ";
  for (const char* row : {"(Name             Value)", "(Size             Large)", "(Kind             Small)"})
    rows += std::string(row) + " Tj 0 -12 Td ";
  const PdfBuilder pdf = PdfBuilder::Page(rows + "ET", "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("cells.pdf", pdf.File()))));
  ASSERT_TRUE(run(Cmd::ObjectTool));
  QTest::qWait(50);
  // A letter of Courier at 10 points is 6 wide, so the second column begins near x = 112. The
  // click at (125, 81) falls on Large in the second row.
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {},
                    view().DocToClient(view().column().FromPage(0, {125, 81}).toPoint()));
  DKPage* page = view().GetCurrentDKPage();
  const std::vector<DKVisual*> selected = dkPageFindAtPlaces(page, frame().GetActiveDocument().getSelection().places);
  // The whole column is taken, Value, Large and Small, and not just the cell that was clicked.
  ASSERT_EQ(selected.size(), 3U);
  // A text that still held both cells would begin at 10. A left edge beyond 100 shows that the
  // values have become objects of their own.
  for (const DKVisual* each : selected) EXPECT_GT(each->bbox.left, 100) << "and not the other cell of its text";
}

// As the address on an invoice, of which one line is to stand elsewhere.
TEST_F(Objects, AnotherClickTakesOneParagraphOfABox) {
  // Three numbered items on baselines at 85, 73 and 61. They make one box, but each of them is a
  // paragraph.
  const PdfBuilder pdf = PdfBuilder::Page(
      "BT /F 10 Tf 10 85 Td (1. The first one) Tj 0 -12 Td (2. The second one) Tj 0 -12 Td (3. The third) Tj ET",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("items.pdf", pdf.File()))));
  ASSERT_TRUE(run(Cmd::ObjectTool));
  QTest::qWait(50);
  // Three points above the baseline of the second item, so within its letters.
  const QPoint second = view().DocToClient(view().column().FromPage(0, {40, 76}).toPoint());
  // The first click takes all three lines, the second only the paragraph under the mouse. The
  // third shows that it does not go back to the box or on to something smaller.
  for (const std::size_t count : {3U, 1U, 1U}) {
    QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, second);
    EXPECT_EQ(document().getSelection().places.size(), count);
    // Waiting longer than the double click time keeps these three single clicks; a double click
    // means something else to the object tool.
    QTest::qWait(QApplication::doubleClickInterval() + 20);
  }
}

// Whatever pieces the file has, people take the whole box: with its links, and for good.
TEST_F(Objects, TextBoxesAreMovedAndResizedAsOne) {
  // Two boxes: the first has three lines and is written in four strings, two of them on the first
  // line, and the second is a single word far below. The file itself has nothing that joins the
  // four.
  PdfBuilder pdf = PdfBuilder::Page(
      "BT /F 10 Tf 10 85 Td (One two ) Tj (three four) Tj 0 -12 Td (five six seven) Tj 0 -12 Td (eight.) Tj ET "
      "BT /F 10 Tf 120 10 Td (Other) Tj ET",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>");
  // The page is written again to name its annotation, with the font repeated, since the new
  // dictionary takes the place of the whole old one.
  pdf.Replace(3,
              "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Font<</F<</Type/Font/Subtype/Type1"
              "/BaseFont/Helvetica>>>>>>/Annots[5 0 R]>>");
  // Becomes object 5, to which the page's Annots refer. The rectangle lies around the word five,
  // which begins at x = 10 on the line with its baseline at 73.
  pdf.Add("<</Type/Annot/Subtype/Link/Rect[10 71 28 83]/A<</S/URI/URI(http://a.example)>>>>");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("box.pdf", pdf.File()))));
  ASSERT_TRUE(run(Cmd::ObjectTool));
  view().SetZoom(2, CTalvekSevoView::Custom);
  QTest::qWait(50);
  const auto at = [&](double x, double y) { return view().DocToClient(view().column().FromPage(0, {x, y}).toPoint()); };
  // Goes through a place halfway and then to the end itself, so that the release comes where the
  // mouse already is.
  const auto drag = [&](QPoint from, QPoint to) {
    QTest::mousePress(view().viewport(), Qt::LeftButton, {}, from);
    QTest::mouseMove(view().viewport(), (from + to) / 2);
    QTest::mouseMove(view().viewport(), to);
    QTest::mouseRelease(view().viewport(), Qt::LeftButton, {}, to);
  };
  // Asks for the stories of the page as it is at that moment, so it can be called again after an
  // edit, an undo or a new opening of the file. The first of the two is the box that is tested.
  const auto story = [&]() -> const DKTLStory& {
    std::vector<DKTLStory*> stories;
    EXPECT_EQ(vnkPageBeginEdit(view().GetCurrentDKPage(), stories), 0);
    EXPECT_EQ(stories.size(), 2U);
    return *stories[0];
  };
  const auto selectedCount = [&] { return document().getSelection().places.size(); };
  // A copy of the box, since the comparisons come after it has moved.
  const Rect before = story().galleys[0].box;
  drag(at(30, 76), at(50, 66));
  // Checks the same state three times: after the drag, after a save and new opening, and after an
  // undo. It compares with the box as it first was, so each call expects the drag of (20, -10) to
  // be in force.
  const auto isMoved = [&] {
    const DKPage* page = view().GetCurrentDKPage();
    const DKTLGalley& galley = story().galleys[0];
    // The galley keeps its box upright and its turn apart, so the box has to be sent through the
    // turn before its edges can be compared with places on the page.
    const Quad frame = dkQuadTransform(quadFromRect(galley.box), galley.turn);
    EXPECT_NEAR(rectFromQuad(frame).left, before.left + 20, 0.1);
    EXPECT_NEAR(rectFromQuad(frame).top, before.top - 10, 0.1);
    EXPECT_EQ(story().lines.size(), 3U);
    // Read from the page's dictionary and not from the view: the left edge goes from 10 to 30, and
    // the top from 83 to 73.
    Rect link;
    EXPECT_TRUE(
        dkArrayToRect(dkDictGetArray(dkArrayGet(dkDictGetArray(page->dict, DKN.Annots), 0).asDict(), DKN.Rect), link));
    EXPECT_NEAR(link.left, 30, 0.1) << "the link goes with its word";
    EXPECT_NEAR(link.top, 73, 0.1);
  };
  isMoved();
  ASSERT_TRUE(document().DoSave());
  // Opening the saved file drops all that was held in memory, so what isMoved() finds next has
  // come from the file.
  ASSERT_TRUE(document().OnOpenDocument(document().GetPathName()));
  isMoved();

  // Deeper: a piece, and the box again.
  ASSERT_TRUE(run(Cmd::ObjectTool));
  // The second line of the moved box: its baseline is now at 73 - 10 = 63. A plain click takes all
  // pieces of the box, and one with Alt only the piece under the mouse.
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, at(40, 66));
  EXPECT_GT(selectedCount(), 2U);
  QTest::mouseClick(view().viewport(), Qt::LeftButton, Qt::AltModifier, at(40, 66));
  EXPECT_EQ(selectedCount(), 1U);
  // With nothing selected, the next click takes the whole box again and not a part of it.
  run(Cmd::SelectNone);

  // A handle makes the box narrower, and not its letters.
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, at(40, 66));
  const DKTLGalley& galley = story().galleys[0];
  const Rect box = rectFromQuad(dkQuadTransform(quadFromRect(galley.box), galley.turn));
  // Half way up the right edge is where the handle for the width is, so the drag moves this edge
  // alone, by 30 to the left.
  const double middle = (box.top + box.bottom) / 2;
  drag(at(box.right, middle), at(box.right - 30, middle));
  EXPECT_EQ(document().GetUndoName(), "Resize Text Box");
  // The words no longer fit and are broken into more lines. The size of the letters is still 10,
  // which shows that the box was laid out anew and not squeezed.
  EXPECT_GT(story().lines.size(), 3U);
  EXPECT_FLOAT_EQ(story().lines[0].size, 10);
  EXPECT_GT(selectedCount(), 3U) << "it stays selected";
  ASSERT_TRUE(run(Cmd::Undo));
  isMoved();

  // Turned about its middle by a quarter, its first word stands at the bottom.
  const auto link = [&] {
    // A rectangle that is read again at each call, so that the link can be compared before and
    // after the turn.
    Rect rect;
    dkArrayToRect(dkDictGetArray(dkPageGetAnnot(view().GetCurrentDKPage(), 0), DKN.Rect), rect);
    return rect;
  };
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, at(40, 66));
  // The link is 18 wide and 12 high. After a quarter turn its height has to be the former 18.
  const Rect upright = link();
  answering({[](QDialog& dialog) {
              dialog.findChild<QDoubleSpinBox*>("angle")->setValue(90);
              dialog.accept();
            }},
            [&] { EXPECT_TRUE(run(Cmd::Rotate)); });
  EXPECT_NEAR(link().height(), upright.width(), 0.1) << "the link was turned with it";
  const DKVisual* word = dkPageFindObjectAt(view().GetCurrentDKPage(), rectCentre(link()), 1);
  ASSERT_TRUE(word) << "and lies on its word";
  // The upright box is needed again, for the click below and for the count of its lines.
  ASSERT_TRUE(run(Cmd::Undo));

  // One border around all of it, within which people go on typing.
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, at(40, 66));
  ASSERT_TRUE(run(Cmd::Border1Pt));
  // Selected are not the several pieces of the box but one object, so the border was not drawn
  // around each piece. The text still makes one story of three lines.
  EXPECT_EQ(selectedCount(), 1U);
  EXPECT_EQ(story().lines.size(), 3U);
}

// Draws a rectangle with the mouse around two squares, at 20 to 60 and 120 to 160 across and both
// 20 to 60 high. An object is selected only if it lies in the rectangle whole.
TEST_F(Objects, WhatIsMarkedIsSelected) {
  const PdfBuilder pdf = PdfBuilder::Page("1 0 0 rg 20 20 40 40 re f 0 0 1 rg 120 20 40 40 re f");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("marked.pdf", pdf.File()))));
  ASSERT_TRUE(run(Cmd::ObjectTool));
  view().SetZoom(1, CTalvekSevoView::Custom);
  QTest::qWait(50);
  // What was selected is told from two commands: deleting needs at least one object, and grouping
  // at least two.
  const struct {
    QPointF from, to;
    bool one, several;
  } cases[] = {{{10, 80}, {70, 10}, true, false},
               {{190, 70}, {10, 68}, false, false},
               {{100, 90}, {230, -5}, true, false},  // ends beside the page
               {{10, 65}, {190, 10}, true, true},
               {{10, 65}, {190, 40}, false, false}};  // none lies in it whole
  // The second rectangle goes from right to left and is only a strip above both squares. The last
  // one covers them from y = 40 upwards, which is half of each and so not enough.
  for (const auto& each : cases) {
    const auto at = [&](QPointF point) { return view().DocToClient(view().column().FromPage(0, point).toPoint()); };
    QTest::mousePress(view().viewport(), Qt::LeftButton, {}, at(each.from));
    QTest::mouseMove(view().viewport(), at((each.from + each.to) / 2));
    QTest::mouseRelease(view().viewport(), Qt::LeftButton, {}, at(each.to));
    CommandRouter::get().UpdateAll();
    EXPECT_EQ(CommandRouter::get().IsEnabled(Cmd::DeleteSelection), each.one) << each.from.x();
    EXPECT_EQ(CommandRouter::get().IsEnabled(Cmd::Group), each.several) << each.from.x();
    // Each rectangle has to start without a selection, or the commands would still be enabled from
    // the one before.
    run(Cmd::SelectNone);
  }
}

// A chain in which every command works on what the one before has left selected. It makes six
// changes in all, which the undo at the end counts.
TEST_F(Objects, ObjectCommandsChangeTheSelection) {
  const PdfBuilder pdf = PdfBuilder::Page("1 0 0 rg 20 10 20 20 re f 60 20 20 40 re f 150 50 20 20 re f");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("commands.pdf", pdf.File()))));
  ASSERT_TRUE(run(Cmd::ObjectTool));
  QTest::qWait(50);
  // Only paths are listed, in the order of painting, so an index means the same object before,
  // within and after the group.
  const auto objects = [&] {
    std::vector<const DKVisual*> all;
    const DKGroup* root = dkPageGetContent(view().GetCurrentDKPage())->root;
    for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
      if (dkVisIsSelectable(each) && each->kind == DKVisualKind::Path) all.push_back(each);
    }
    return all;
  };
  ASSERT_TRUE(run(Cmd::SelectAll));
  ASSERT_TRUE(run(Cmd::AlignTopEdges));  // top
  // The tops were at 30, 60 and 70, and the highest decides.
  for (const DKVisual* each : objects()) EXPECT_NEAR(each->bbox.top, 70, 1);
  ASSERT_TRUE(run(Cmd::DistributeObjectsAcross));  // across
  // The objects reach from 20 to 170 and are 60 wide together. That leaves 90 for two gaps of 45,
  // so the second begins at 40 + 45 = 85.
  EXPECT_NEAR(objects()[1]->bbox.left, 85, 1);
  answering({[](QDialog& dialog) {
              dialog.findChild<QDoubleSpinBox*>("angle")->setValue(90);
              dialog.accept();
            }},
            [&] { EXPECT_TRUE(run(Cmd::Rotate)); });
  // The second object is 20 wide and 40 high, so a quarter turn makes it 40 wide.
  EXPECT_NEAR(objects()[1]->bbox.width(), 40, 1);
  answering({fill({{"opacity", 50}})}, [&] { EXPECT_TRUE(run(Cmd::Opacity)); });
  EXPECT_NEAR(dkVisGetOpacity(objects()[0]), 0.5, 0.01);
  ASSERT_TRUE(run(Cmd::Group));
  EXPECT_FALSE(run(Cmd::Group)) << "one object is no group";
  // Content that is not complete may not be changed, so ungrouping has to give a message here. The
  // mark is then taken back, to see that the refusal has left the selection alone.
  dkPageGetContent(view().GetCurrentDKPage())->complete = false;
  EXPECT_NE(messageOf([&] { run(Cmd::Ungroup); }), "");
  dkPageGetContent(view().GetCurrentDKPage())->complete = true;
  ASSERT_TRUE(run(Cmd::Ungroup)) << "what was refused stays selected as it was";
  EXPECT_EQ(objects().size(), 3);
  ASSERT_TRUE(document().DoSave());
  // The turned shape is still there after the save, measured on the page as it then is.
  EXPECT_NEAR(objects()[1]->bbox.width(), 40, 1);
  // Six steps: align, distribute, rotate, opacity, group and ungroup. The two commands that were
  // refused must not count, and the first object then has its top at 10 + 20 = 30 again.
  for (int steps = 0; steps < 6; ++steps) EXPECT_TRUE(run(Cmd::Undo));
  EXPECT_NEAR(objects()[0]->bbox.top, 30, 1);
}

// Traces one line width through three scalings. It begins at 4 and is 8 after 200 percent. At 50
// percent it stays 8 with lineWidth off, and halves to 4 with it on.
TEST_F(Objects, LinesAreScaledWithTheirObjectOrKeepTheirWidth) {
  ASSERT_TRUE(frame().OpenFile(
      QString::fromStdString(folder().write("lines.pdf", PdfBuilder::Page("4 w 40 20 m 80 20 l 80 60 l S").File()))));
  ASSERT_TRUE(run(Cmd::ObjectTool));
  ASSERT_TRUE(run(Cmd::SelectAll));
  // Asks the first object each time, so it does not matter whether a command changes the object or
  // puts another in its place.
  const auto width = [&] { return dkVisGetLineWidth(dkPageGetContent(view().GetCurrentDKPage())->root->first); };
  answering({fill({{"width", 200}})}, [&] { EXPECT_TRUE(run(Cmd::Scale)); });
  EXPECT_NEAR(width(), 8, 0.01);
  answering({fill({{"width", 50}, {"lineWidth", 0}})}, [&] { EXPECT_TRUE(run(Cmd::Scale)); });
  EXPECT_NEAR(width(), 8, 0.01);
  answering({fill({{"width", 50}, {"lineWidth", 1}})}, [&] { EXPECT_TRUE(run(Cmd::Scale)); });
  EXPECT_NEAR(width(), 4, 0.01) << "the choice was remembered";
}

// Two of the four squares have the same left edge, 60, so their places do not tell which goes
// first. The order has to come out the same each time, or a second run would exchange them.
TEST_F(Objects, ObjectsInOnePlaceAreDistributedToo) {
  const PdfBuilder pdf =
      PdfBuilder::Page("1 0 0 rg 0 10 10 10 re f 90 10 10 10 re f 60 10 10 10 re f 60 30 10 10 re f");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("distributed.pdf", pdf.File()))));
  ASSERT_TRUE(run(Cmd::ObjectTool));
  ASSERT_TRUE(run(Cmd::SelectAll));
  for (int times = 0; times < 2; ++times) {
    ASSERT_TRUE(run(Cmd::DistributeObjectsAcross));
    std::vector<int> lefts;
    // The edges are listed in the order of painting and not from left to right, which is why 90
    // stands second.
    for (const DKVisual* each = dkPageGetContent(view().GetCurrentDKPage())->root->first; each; each = each->next)
      lefts.push_back(qRound(each->bbox.left));
    // The squares fill 40 of the 100 points from 0 to 100, which leaves three gaps of 20 and the
    // places 0, 30, 60 and 90. Of the two at 60, the one painted first goes to 30.
    EXPECT_EQ(lefts, (std::vector{0, 90, 30, 60})) << "doing it again changes nothing";
  }
}

TEST_F(Objects, DistributedObjectsGetEqualGaps) {
  const PdfBuilder pdf = PdfBuilder::Page("1 0 0 rg 0 10 10 10 re f 20 10 60 10 re f 150 10 30 10 re f");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("gaps.pdf", pdf.File()))));
  ASSERT_TRUE(run(Cmd::ObjectTool));
  ASSERT_TRUE(run(Cmd::SelectAll));
  ASSERT_TRUE(run(Cmd::DistributeObjectsAcross));
  // The objects fill 100 of 180 points, so both gaps are 40 and the middle one begins at 10 + 40 =
  // 50. Equal distances between the centres would have put it at 55.
  EXPECT_NEAR(dkPageGetContent(view().GetCurrentDKPage())->root->first->next->bbox.left, 50, 0.1);
}

// A line with heads becomes a group of the line and its heads, and a plain path again when both
// are gone. Dashes are set on it in between.
TEST_F(Objects, LinesGetArrowHeadsAndDashes) {
  const PdfBuilder pdf = PdfBuilder::Page("4 w 20 50 m 120 50 l S");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("lines.pdf", pdf.File()))));
  ASSERT_TRUE(run(Cmd::ObjectTool));
  QTest::qWait(50);
  // The object is looked up at every use, since the commands put a group in the place of the path
  // and the other way round.
  const auto first = [&] { return dkPageGetContent(view().GetCurrentDKPage())->root->first; };
  ASSERT_TRUE(run(Cmd::SelectAll));
  ASSERT_TRUE(run(Cmd::LineStartTriangle));  // a triangle at the start
  ASSERT_TRUE(run(Cmd::LineEndSquare));      // a square at the end of what is still selected
  ASSERT_EQ(first()->kind, DKVisualKind::Group);
  // The line is the first in its group. The styles are asked of it, and not of the group or the
  // heads.
  const DKArrowStyles styles = dkPathGetArrowStyles(static_cast<DKGroup*>(first())->first);
  EXPECT_EQ(styles.start, 8);
  EXPECT_EQ(styles.end, 3);
  ASSERT_TRUE(run(Cmd::LineWithShortDashes));
  EXPECT_EQ(dkVisGetLineDash(first()), (std::vector<double>{2, 2}));
  answering({fill({{"gap1", 3}, {"dash2", 1}})}, [&] { EXPECT_TRUE(run(Cmd::LineDashCustom)); });
  // Only the first gap and the second dash were filled in. The 2 in front comes from the dashes
  // the line already had, so the dialog starts from those.
  EXPECT_EQ(dkVisGetLineDash(first()), (std::vector<double>{2, 3, 1}));
  ASSERT_TRUE(run(Cmd::LineStartNone));
  ASSERT_TRUE(run(Cmd::LineEndNone));
  ASSERT_EQ(first()->kind, DKVisualKind::Path) << "a line without heads is no group";
  // The end of the line is at 120 again, as in the file, once nothing has to be fitted to its end.
  EXPECT_NEAR(static_cast<DKPathObject*>(first())->path.points[1].x, 120, 0.01);
}

// Hiding and locking both keep an object from being clicked. What they mean for saving differs,
// and each has its own command to take it back for all objects.
TEST_F(Objects, ObjectsAreHiddenAndLocked) {
  const PdfBuilder pdf = PdfBuilder::Page("1 0 0 rg 20 20 40 40 re f 0 0 1 rg 120 20 40 40 re f");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("flags.pdf", pdf.File()))));
  ASSERT_TRUE(run(Cmd::ObjectTool));
  QTest::qWait(50);
  // Clicks at half the height of the squares and tells whether that has selected something. A
  // click that hits nothing leaves no selection from before, so the answer is for this click
  // alone.
  const auto click = [&](double x) {
    const QPoint place = view().DocToClient(view().column().FromPage(0, {x, 40}).toPoint());
    QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, place);
    CommandRouter::get().UpdateAll();
    return CommandRouter::get().IsEnabled(Cmd::DeleteSelection);  // only with something selected
  };
  EXPECT_FALSE(run(Cmd::ShowAll)) << "nothing is hidden";
  EXPECT_TRUE(click(40));
  ASSERT_TRUE(run(Cmd::Hide));
  EXPECT_FALSE(click(40));
  answering({press(QMessageBox::Cancel)}, [&] { EXPECT_FALSE(document().DoSave()) << "the file would show it"; });
  // The same question again, now answered with yes: the save goes through, and the object stays
  // hidden in the window.
  answering({press(QMessageBox::Save)}, [&] { ASSERT_TRUE(document().DoSave()); });
  EXPECT_FALSE(click(40)) << "a save changes nothing of what is seen";
  EXPECT_TRUE(click(140));
  ASSERT_TRUE(run(Cmd::LockObjects));
  EXPECT_FALSE(click(140));
  ASSERT_TRUE(document().DoSave());
  EXPECT_FALSE(click(140));
  dkDocSetLockingAllowed(document().GetDKDoc(), false);  // which holds for those who lack the password only
  ASSERT_TRUE(run(Cmd::UnlockAllObjects));
  // No click comes between unlocking and this command, so it depends on unlocking to select the
  // object. The blue square then goes behind the red one, and a second try has nowhere to go.
  EXPECT_TRUE(run(Cmd::SendToBack)) << "what was locked is selected";
  EXPECT_FALSE(run(Cmd::SendToBack)) << "it is at the back already";
  ASSERT_TRUE(run(Cmd::ShowAll));
  EXPECT_TRUE(click(40));
  // Goes on until nothing is left to undo, however many steps hiding, locking and the rest have
  // made.
  while (run(Cmd::Undo)) {
  }
  EXPECT_TRUE(click(40)) << "undone, hiding included";
}

// Names four squares a to d after their places, and writes the order of painting as a word.
// Squares a and b are selected and have to keep their order whichever way they go.
TEST_F(Objects, SelectedObjectsKeepTheirOrder) {
  // The fourth square stands within marked content. It must count as a neighbour like the others,
  // which the second step shows by going past it.
  const PdfBuilder pdf = PdfBuilder::Page("0 0 9 9 re f 10 0 9 9 re f 20 0 9 9 re f /P BMC 30 0 9 9 re f EMC");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("order.pdf", pdf.File()))));
  ASSERT_TRUE(run(Cmd::ObjectTool));
  QTest::qWait(50);
  const auto order = [&] {
    QString text;
    const DKGroup* root = dkPageGetContent(view().GetCurrentDKPage())->root;
    for (const DKVisual* each = root->first; each; each = each->next) {
      // A left edge of 0 gives a, 10 gives b, 20 gives c and 30 gives d.
      if (each->kind == DKVisualKind::Path) text += QChar('a' + qRound(each->bbox.left / 10));
    }
    return text;
  };
  const auto click = [&](double x, Qt::KeyboardModifiers keys) {
    const QPoint place = view().DocToClient(view().column().FromPage(0, {x, 4}).toPoint());
    QTest::mouseClick(view().viewport(), Qt::LeftButton, keys, place);
  };
  // Square b is clicked first and a is added to it. The order of clicking differs from the order
  // of painting, and only the latter may count.
  click(14, {});
  click(4, Qt::ShiftModifier);
  CommandRouter::get().UpdateAll();
  // From abcd, going forward passes c and then d, one at a time. At either end the next step in
  // that direction leaves the order as it is, while the last two commands go all the way at once.
  const std::pair<int, const char*> steps[] = {{Cmd::BringForward, "cabd"}, {Cmd::BringForward, "cdab"},
                                               {Cmd::BringForward, "cdab"}, {Cmd::SendBackward, "cabd"},
                                               {Cmd::SendBackward, "abcd"}, {Cmd::SendBackward, "abcd"},
                                               {Cmd::BringToFront, "cdab"}, {Cmd::SendToBack, "abcd"}};
  for (const auto& [command, expected] : steps) {
    EXPECT_TRUE(run(command));
    EXPECT_EQ(order(), expected) << command;
  }
}

// Follows one clipboard through pasting in place, pasting with a shift, a refused cut, a real cut
// and another document.
TEST_F(Objects, ObjectsAreCopiedCutAndPasted) {
  const std::string fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
  const PdfBuilder pdf = PdfBuilder::Page("1 0 0 rg 20 20 40 40 re f BT /F 10 Tf 100 50 Td (Copied) Tj ET", fonts);
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("paste.pdf", pdf.File()))));
  ASSERT_TRUE(run(Cmd::ObjectTool));
  QTest::qWait(50);
  // Lists only what stands directly on the page, in the order of painting, so pasted objects come
  // at the end.
  const auto lefts = [&] {
    std::vector<int> all;
    const DKGroup* root = dkPageGetContent(view().GetCurrentDKPage())->root;
    for (const DKVisual* each = root->first; each; each = each->next) all.push_back(qRound(each->bbox.left));
    return all;
  };
  ASSERT_TRUE(run(Cmd::SelectAll));
  ASSERT_TRUE(run(Cmd::Copy));
  // The path adds nothing to the text on the clipboard, so only the word is there for other
  // programs.
  EXPECT_EQ(QApplication::clipboard()->text(), "Copied");
  ASSERT_TRUE(run(Cmd::PasteInOriginalPosition));
  EXPECT_EQ(lefts(), (std::vector{20, 100, 20, 100}));
  ASSERT_TRUE(run(Cmd::Undo));
  ASSERT_TRUE(run(Cmd::Paste));
  // An ordinary paste over the originals is moved by 12 so that it can be seen: 20 and 100 become
  // 32 and 112.
  EXPECT_EQ(lefts(), (std::vector{20, 100, 32, 112}));
  dkPageGetContent(view().GetCurrentDKPage())->complete = false;
  // The refusal comes as a message, which messageOf() has to take care of before the test can go
  // on.
  messageOf([&] { run(Cmd::Cut); });
  dkPageGetContent(view().GetCurrentDKPage())->complete = true;
  EXPECT_EQ(lefts(), (std::vector{20, 100, 32, 112})) << "a damaged page is not changed";
  ASSERT_TRUE(run(Cmd::Cut)) << "what was pasted is selected, and stayed so when it was refused";
  EXPECT_EQ(lefts(), (std::vector{20, 100}));
  while (run(Cmd::Undo)) {
  }
  // From here on the objects can only come from the clipboard, as this is another document and an
  // empty page.
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("target.pdf", 1))));
  view().SetZoom(1, CTalvekSevoView::FitPage);
  ASSERT_TRUE(run(Cmd::Paste));
  EXPECT_EQ(lefts().size(), 2u);
  ASSERT_TRUE(document().DoSave());
  // The objects that were cut last lay at 32 and 112, and the clipboard has them so. On an empty
  // page no further 12 are added.
  EXPECT_EQ(lefts(), (std::vector{32, 112})) << "in their old place, where nothing lies there";
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_TRUE(lefts().empty());
}

// The page's own clip ends at 125, and three rectangles stand in it. The last one painted becomes
// a second clip around the other two, is taken away, and is then turned back into a path.
TEST_F(Objects, PathsClipOtherObjects) {
  const PdfBuilder pdf =
      PdfBuilder::Page("q 0 0 125 99 re W n 1 0 0 rg 20 20 40 40 re f 0 0 1 rg 120 20 40 40 re f 30 30 100 10 re f Q");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("clips.pdf", pdf.File()))));
  ASSERT_TRUE(run(Cmd::ObjectTool));
  QTest::qWait(50);
  // Both functions start from the page at each use, as every command here builds the groups anew.
  const auto root = [&] { return dkPageGetContent(view().GetCurrentDKPage())->root; };
  const auto first = [&] { return static_cast<const DKGroup*>(root()->first)->first; };  // in the page's own clip
  ASSERT_TRUE(run(Cmd::SelectAll));
  ASSERT_TRUE(run(Cmd::ConvertToClip));
  EXPECT_EQ(first()->kind, DKVisualKind::Group);
  // The clip is 10 high and begins at y = 30, so the group ends at 40 although the squares in it
  // reach up to 60.
  EXPECT_NEAR(first()->bbox.top, 40, 0.1);
  EXPECT_FALSE(run(Cmd::AddToClip)) << "both are in the clip already";
  ASSERT_TRUE(run(Cmd::RemoveFromClip));
  EXPECT_FALSE(run(Cmd::ConvertFromClip)) << "nothing is clipped";
  EXPECT_NEAR(root()->last->bbox.left, 120, 0.1) << "they keep their order";
  // Puts the two squares back into the inner clip, so that the other way of leaving it can be
  // tried.
  ASSERT_TRUE(run(Cmd::Undo));
  ASSERT_TRUE(run(Cmd::SelectAll));
  ASSERT_TRUE(run(Cmd::ConvertFromClip));
  // first() takes the page's first object for a group without asking, so its kind has to be tested
  // before the next line uses it.
  ASSERT_EQ(root()->first->kind, DKVisualKind::Group) << "only the innermost clip goes";
  EXPECT_EQ(first()->kind, DKVisualKind::Path);
}

// A click takes their whole group, but only one of them was meant.
TEST_F(Objects, AClickedPictureOfAGroupIsReplacedAndCropped) {
  // Two equal pictures, at 20 to 60 and 120 to 160, in one group.
  const PdfBuilder pdf = PdfBuilder::Page(
      "/VelnoGroup <<>> BDC q 40 0 0 40 20 20 cm BI /W 1 /H 1 /BPC 8 /CS /G ID x EI Q "
      "q 40 0 0 40 120 20 cm BI /W 1 /H 1 /BPC 8 /CS /G ID x EI Q EMC");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("pictures.pdf", pdf.File()))));
  ASSERT_TRUE(run(Cmd::ObjectTool));
  QTest::qWait(50);
  const auto at = [&](double x, double y) { return view().DocToClient(view().column().FromPage(0, {x, y}).toPoint()); };
  const auto images = [&] { return dkPageGetImageArray(view().GetCurrentDKPage(), true); };
  // The streams tell afterwards which picture was replaced. The boxes could not, since a new
  // picture goes into the place of the old one.
  const DKStream *first = images().at(0)->stream, *last = images().at(1)->stream;
  QImage image(4, 4, QImage::Format_RGB32);
  image.fill(Qt::red);
  const QString path = QString::fromStdString(folder().file("new.bmp"));
  ASSERT_TRUE(image.save(path));
  // Selects the group, but at a place within the second picture, and this is the one that has to
  // be replaced.
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, at(140, 40));
  answering({chooseFile(path)}, [&] { EXPECT_TRUE(run(Cmd::ReplaceExisting)); });
  EXPECT_EQ(images().at(0)->stream, first);
  EXPECT_NE(images().at(1)->stream, last);
  ASSERT_TRUE(run(Cmd::Ungroup));
  // A click on an empty place, because ungrouping leaves both pictures selected and only one is to
  // be cropped.
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, at(190, 90));
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, at(40, 40));
  // With a single picture selected there is nothing to take as the clip, so the rectangle drawn
  // next becomes it.
  ASSERT_TRUE(run(Cmd::ConvertToClip));
  QTest::mousePress(view().viewport(), Qt::LeftButton, {}, at(30, 10));
  QTest::mouseMove(view().viewport(), at(50, 30));
  QTest::mouseRelease(view().viewport(), Qt::LeftButton, {}, at(90, 70));
  Rect seen;
  ASSERT_TRUE(dkVisGetVisibleRect(view().GetCurrentDKPage(), images().at(0), seen));
  // The rectangle reaches from 30 to 90 and the picture from 20 to 60. What can be seen is what
  // they share, 30 to 60.
  EXPECT_NEAR(seen.left, 30, 1);
  EXPECT_NEAR(seen.right, 60, 1);
}

// Each square is 60 wide, but its clip shows only 40 of it. Grouping must take the clips along,
// and must treat a clip with its content as one object.
TEST_F(Objects, CroppedObjectsAreGroupedAndStaySelected) {
  const PdfBuilder pdf =
      PdfBuilder::Page("q 0 0 40 40 re W n 1 0 0 rg 0 0 60 60 re f Q q 100 0 40 40 re W n 0 0 1 rg 100 0 60 60 re f Q");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("cropped.pdf", pdf.File()))));
  ASSERT_TRUE(run(Cmd::ObjectTool));
  ASSERT_TRUE(run(Cmd::SelectAll));
  ASSERT_TRUE(run(Cmd::Group));
  const auto* group = static_cast<const DKGroup*>(dkPageGetContent(view().GetCurrentDKPage())->root->first);
  ASSERT_EQ(group->type, DKGroup::Type::Select);
  // Nothing follows the group, so both clipped objects went into it.
  EXPECT_FALSE(group->next);
  // The second clip ends at 100 + 40 = 140. With the squares counted whole it would be 160.
  EXPECT_NEAR(group->bbox.right, 140, 0.1);
  ASSERT_TRUE(run(Cmd::Ungroup));
  EXPECT_TRUE(run(Cmd::Group)) << "both are selected again";
}

// Two groups of two squares and one square alone are selected together. The single one must
// neither hinder the command nor drop out of the selection.
TEST_F(Objects, AllSelectedGroupsAreDissolvedAtOnce) {
  const PdfBuilder pdf = PdfBuilder::Page(
      "/VelnoGroup <<>> BDC 0 0 9 9 re f 20 0 9 9 re f EMC /VelnoGroup <<>> BDC 40 0 9 9 re f 60 0 9 9 re f EMC "
      "80 0 9 9 re f");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("groups.pdf", pdf.File()))));
  ASSERT_TRUE(run(Cmd::ObjectTool));
  ASSERT_TRUE(run(Cmd::SelectAll));
  ASSERT_TRUE(run(Cmd::Ungroup));
  int count = 0;
  // Counts only paths that stand directly on the page: 2 + 2 + 1. A group that was left would hide
  // its two from this count.
  for (const DKVisual* each = dkPageGetContent(view().GetCurrentDKPage())->root->first; each; each = each->next)
    count += each->kind == DKVisualKind::Path;
  EXPECT_EQ(count, 5);
  ASSERT_TRUE(run(Cmd::DeleteSelection)) << "all of them are selected";
  EXPECT_FALSE(dkPageGetContent(view().GetCurrentDKPage())->root->first);
}

// The pipette takes red for areas, blue for lines and a width of 3 from the square. What is drawn
// afterwards with the other tools has to show these.
TEST_F(Objects, ShapesAreDrawnInTheChosenColours) {
  const PdfBuilder pdf = PdfBuilder::Page("1 0 0 rg 0 0 1 RG 3 w 20 20 40 40 re B");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("shapes.pdf", pdf.File()))));
  QTest::qWait(50);
  QWidget* window = view().viewport();
  const auto at = [&](double x, double y) { return view().DocToClient(view().column().FromPage(0, {x, y}).toPoint()); };
  // The cast holds only while the last object is a path, which is so for all that this test draws.
  const auto last = [&] {
    return static_cast<const DKPathObject*>(dkPageGetContent(view().GetCurrentDKPage())->root->last);
  };
  ASSERT_TRUE(run(Cmd::PipetteTool));  // the pipette
  QTest::mouseClick(window, Qt::LeftButton, {}, at(40, 40));
  for (const int tool : {Cmd::RectangleTool, Cmd::EllipseTool, Cmd::LineTool, Cmd::PencilTool}) {
    ASSERT_TRUE(run(tool)) << tool;
    QTest::mousePress(window, Qt::LeftButton, {}, at(100, 30));
    QTest::mouseMove(window, at(120, 50));
    QTest::mouseMove(window, at(160, 70));
    QTest::mouseRelease(window, Qt::LeftButton, {}, at(160, 70));
    // Rectangles and ellipses get a fill as well as a line. A line and a pencil stroke enclose
    // nothing and get the line alone.
    const bool area = tool == Cmd::RectangleTool || tool == Cmd::EllipseTool;
    // The box of the path itself, from 100 to 160. One that counted the line, 3 wide, would lie
    // beyond the tolerance.
    EXPECT_NEAR(dkPathComputeBBoxes(last()->path).at(0).width(), 60, 1) << tool;
    EXPECT_EQ(last()->fill, area) << tool;
    EXPECT_TRUE(last()->stroke) << tool;
    EXPECT_EQ(last()->gstate->stroke.rgb().b, 1) << tool;
    EXPECT_EQ(last()->gstate->lineWidth, 3) << tool;
  }
  ASSERT_TRUE(run(Cmd::PenTool));  // the pen: a triangle, closed at its first corner
  // Four clicks make three points, since the one on the first corner closes the path and adds
  // none.
  for (const QPoint corner : {at(20, 80), at(60, 80), at(40, 95), at(20, 80)})
    QTest::mouseClick(window, Qt::LeftButton, {}, corner);
  EXPECT_TRUE(last()->fill);
  EXPECT_EQ(last()->path.pointCount, 3U);
  // Also makes the pencil's line the last object again, which the checks below need.
  ASSERT_TRUE(run(Cmd::DeleteSelection)) << "what was drawn is selected";
  ASSERT_TRUE(run(Cmd::PenTool));
  QTest::mouseClick(window, Qt::LeftButton, {}, at(20, 80));
  // Escape throws away a path with only one point, so nothing new may stand on the page.
  QTest::keyClick(&view(), Qt::Key_Escape);
  EXPECT_FALSE(last()->fill) << "given up: the pencil's line is still the last";
  QTest::mouseClick(window, Qt::LeftButton, {}, at(20, 80));
  ASSERT_TRUE(run(Cmd::RectangleTool)) << "so is what another tool finds";
  QTest::mousePress(window, Qt::LeftButton, {}, at(100, 30));
  QTest::mouseMove(window, at(110, 40));
  QTest::mouseRelease(window, Qt::LeftButton, {}, at(120, 50));
  // From 100 to 120, so this is the new rectangle, and the point begun with the pen has not become
  // part of it.
  EXPECT_NEAR(dkPathComputeBBoxes(last()->path).at(0).width(), 20, 1);
}

// The bar with the line settings comes up by itself the first time a drawing tool is chosen. Once
// it has been shown, hiding it is respected.
TEST_F(Objects, WhoDrawsForTheFirstTimeSeesWhatLinesCanHave) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("drawing.pdf", 1))));
  QToolBar* bar = frame().Bar("DrawBar");
  bar->hide();
  // Without this entry the program takes the user for one who has never drawn. Another test or run
  // may have left it, so it is removed first.
  profile().remove("DovraPrefs/DrawingBarShown");
  ASSERT_TRUE(run(Cmd::LineTool));
  EXPECT_FALSE(bar->isHidden());
  bar->hide();
  ASSERT_TRUE(run(Cmd::RectangleTool));
  EXPECT_TRUE(bar->isHidden()) << "as he wants it";
}

// The colour dialog shows fill, line and width together, but only what was changed in it may reach
// the object. An ink must not turn into a mixed colour just because OK was pressed.
TEST_F(Objects, ColoursThatWereNotChosenAnewStay) {
  const std::string inks =
      "/ColorSpace<</S[/Separation/Gold/DeviceRGB<</FunctionType 2/Domain[0 1]/N 1/C0[1 1 1]/C1[1 .8 0]>>]>>";
  const PdfBuilder pdf = PdfBuilder::Page("/S cs 1 scn 0 0 1 RG 3 w 20 20 40 40 re B", inks);
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("inks.pdf", pdf.File()))));
  view().SetToolMode(CTalvekSevoView::ObjectTool);
  ASSERT_TRUE(run(Cmd::SelectAll));
  answering({fill({{"width", 5}})}, [&] { EXPECT_TRUE(run(Cmd::ColourOfObjects)); });
  const auto* object = static_cast<const DKPathObject*>(dkPageGetContent(view().GetCurrentDKPage())->root->last);
  EXPECT_EQ(object->gstate->lineWidth, 5);
  // Only the width was given, so the fill is still the Gold ink and not the colour on the screen
  // that stands for it.
  EXPECT_EQ(object->gstate->fill.space->family, DKColourSpace::Family::Separation);
  answering({[](QDialog& dialog) {
              dialog.findChild<QPushButton*>("none")->click();
              dialog.accept();
            }},
            [&] { EXPECT_TRUE(run(Cmd::ColourOfObjects)); });
  // The fill may go because the square still has its blue line and remains visible.
  EXPECT_FALSE(object->fill);
}

// Two lines are drawn under the words, at 68.8 for a baseline of 70: a black one under One, like
// the text, and a red one under two. Colouring the text takes along only the line that had its
// colour.
TEST_F(Objects, LinesUnderWordsAreColouredWithThem) {
  const PdfBuilder pdf = PdfBuilder::Page(
      "BT /F 10 Tf 10 70 Td (One two three) Tj ET 0.5 w 10 68.8 m 27 68.8 l S 1 0 0 RG 31 68.8 m 47 68.8 l S",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("underlined.pdf", pdf.File()))));
  view().SetToolMode(CTalvekSevoView::ObjectTool);
  ASSERT_TRUE(run(Cmd::SelectAll));
  answering({[](QDialog& dialog) {
              auto* tabs = dialog.findChild<QTabBar*>("model");
              tabs->setCurrentIndex(2);
              auto* blue = dialog.findChild<QDoubleSpinBox*>("number3");
              // 200 of 255 is about 0.78, which is well above the 0.5 that is asked for below.
              blue->setValue(200);
              dialog.accept();
            }},
            [&] { EXPECT_TRUE(run(Cmd::ColourOfObjects)); });
  std::vector<DKRGB> lines;
  const DKGroup* root = dkPageGetContent(view().GetCurrentDKPage())->root;
  // The lines are found in the order of the file, the black one first. The text between them may
  // be split or grouped, which this walk does not mind.
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
    if (each->kind == DKVisualKind::Path) lines.push_back(each->gstate->stroke.rgb());
  ASSERT_EQ(lines.size(), 2);
  EXPECT_GT(lines[0].b, 0.5F);
  EXPECT_EQ(lines[1].b, 0) << "this one had a colour of its own";
}

// The page with the swatches is left open when the dialog closes the first time. The second dialog
// must not take over any height from it.
TEST_F(Objects, TheColourDialogIsOnlyAsHighAsItsPage) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("blank.pdf", 1))));
  std::vector<int> heights;
  for (int i = 0; i < 2; ++i) {
    answering({[&](QDialog& dialog) {
                // Measured before the page is changed, so both values are for the dialog as it
                // comes up.
                heights.push_back(dialog.height());
                dialog.findChild<QTabBar*>("model")->setCurrentIndex(4);  // the swatches
                dialog.reject();
              }},
              [&] { EXPECT_TRUE(run(Cmd::ColourOfObjects)); });
  }
  ASSERT_EQ(heights.size(), 2);
  EXPECT_EQ(heights[1], heights[0]);
}

// One square has the ink Gold and the other is plain magenta in CMYK. Mixing a colour keeps the
// space the object had, while choosing a swatch brings the ink's own space.
TEST_F(Objects, SwatchesAreTakenWithTheirInkAndMixedColoursKeepTheSpace) {
  const std::string inks =
      "/ColorSpace<</S[/Separation/Gold/DeviceRGB<</FunctionType 2/Domain[0 1]/N 1/C0[1 1 1]/C1[1 .8 0]>>]>>";
  const PdfBuilder pdf = PdfBuilder::Page("/S cs 1 scn 20 20 40 40 re f 0 1 0 0 k 80 20 40 40 re f", inks);
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("swatches.pdf", pdf.File()))));
  view().SetToolMode(CTalvekSevoView::ObjectTool);
  QTest::qWait(50);
  const QPoint second = view().DocToClient(view().column().FromPage(0, {100, 40}).toPoint());
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, second);
  // Gives the fill of the last object at the time of the call: first the magenta square, and in
  // the end the rectangle that is drawn.
  const auto fill = [&]() -> const DKColour& {
    return dkPageGetContent(view().GetCurrentDKPage())->root->last->gstate->fill;
  };
  answering({[](QDialog& dialog) {
              dialog.findChild<QTabBar*>("model")->setCurrentIndex(2);
              // Magenta without its red share is close to blue. The value was typed as light and
              // still has to be stored as CMYK.
              dialog.findChild<QDoubleSpinBox*>("number1")->setValue(0);
              dialog.accept();
            }},
            [&] { EXPECT_TRUE(run(Cmd::ColourOfObjects)); });
  EXPECT_EQ(fill().space->family, DKColourSpace::Family::CMYK) << "mixed of light, and printed with inks";
  EXPECT_LT(fill().rgb().r, 0.3);
  const auto chooseGold = [](QDialog& dialog) {
    dialog.findChild<QTabBar*>("model")->setCurrentIndex(4);
    auto* list = dialog.findChild<QTreeWidget*>("swatches");
    EXPECT_EQ(dialog.findChild<QLabel*>("count")->text(), QString("No of Colours : %1").arg(list->topLevelItemCount()));
    // Choosing a row in code does not emit itemClicked, so the signal is sent by hand, as a click
    // would.
    Q_EMIT list->itemClicked(list->findItems("Gold=100", Qt::MatchExactly).at(0), 0);
    dialog.accept();
  };
  answering({chooseGold}, [&] { EXPECT_TRUE(run(Cmd::ColourOfObjects)); });
  EXPECT_EQ(fill().space->family, DKColourSpace::Family::Separation);
  // What is drawn next has it too, whatever became of the document in between.
  ASSERT_TRUE(run(Cmd::SelectNone));
  answering({chooseGold}, [&] { EXPECT_TRUE(run(Cmd::ColourOfObjects)); });
  ASSERT_TRUE(document().DoSave());
  EXPECT_EQ(fill().space->family, DKColourSpace::Family::Separation);
  ASSERT_TRUE(run(Cmd::RectangleTool));
  QTest::mousePress(view().viewport(), Qt::LeftButton, {}, second);
  QTest::mouseMove(view().viewport(), second + QPoint(20, 20));
  QTest::mouseRelease(view().viewport(), Qt::LeftButton, {}, second + QPoint(40, 30));
  // The magenta square begins at 80, outside the tolerance, so a left edge near 100 proves that
  // the rectangle was drawn and is the one asked about.
  EXPECT_NEAR(dkPageGetContent(view().GetCurrentDKPage())->root->last->bbox.left, 100, 10) << "the new one";
  EXPECT_EQ(fill().space->family, DKColourSpace::Family::Separation);
}

TEST_F(Objects, AColourIsReplacedOnAllPagesInOneStep) {
  PdfBuilder pdf = PdfBuilder::Page("1 0 0 rg 0 0 50 50 re f 0 1 0 rg 60 0 20 20 re f");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 200 100]>>");
  // The second page uses the same content stream as the first. The colour has to change on both,
  // and one undo has to bring it back on both.
  pdf.Add("<</Type/Page/Parent 2 0 R/Contents 4 0 R>>");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("recoloured.pdf", pdf.File()))));
  const auto fill = [&](int page) {
    const DKRGB rgb = dkPageGetContent(view().GetDKPage(page))->root->first->gstate->fill.rgb();
    // Rounded to whole numbers, as pure colours are 0 or 1 and only their pattern matters.
    return std::tuple(qRound(rgb.r), qRound(rgb.g), qRound(rgb.b));
  };
  const auto choose = [](QDialog& dialog) {
    // Both boxes are set by the text of their entries, so the test does not depend on the order of
    // the colours in the lists.
    for (const auto& [name, text] : {std::pair("find", "R=255 G=0 B=0"), std::pair("replacement", "R=0 G=255 B=0")}) {
      auto* box = dialog.findChild<QComboBox*>(name);
      box->setCurrentIndex(box->findText(text));
    }
    dialog.accept();
  };
  QString result;
  answering({choose,
             [&](QDialog& dialog) {
               result = static_cast<QMessageBox&>(dialog).text();
               dialog.accept();
             }},
            [&] { EXPECT_TRUE(run(Cmd::FindColours)); });
  // One red square on each of the two pages makes 2.
  EXPECT_TRUE(result.contains("2")) << result.toStdString();
  for (const int page : {0, 1}) EXPECT_EQ(fill(page), std::tuple(0, 1, 0)) << page;
  ASSERT_TRUE(run(Cmd::Undo));
  for (const int page : {0, 1}) EXPECT_EQ(fill(page), std::tuple(1, 0, 0)) << page;
}

// The object of the first page is copied to the other two. The third is turned, so the program
// asks first, and all copies together are one step.
TEST_F(Objects, ObjectsGoAcrossPagesInOneStep) {
  PdfBuilder pdf = PdfBuilder::Page("0 0 50 50 re f");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R 6 0 R]/Count 3/MediaBox[0 0 200 100]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Rotate 90>>");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("across.pdf", pdf.File()))));
  view().SetToolMode(CTalvekSevoView::ObjectTool);
  ASSERT_TRUE(run(Cmd::SelectAll));
  const auto counts = [&] {
    std::vector<std::size_t> all;
    for (int i = 0; i < 3; ++i) all.push_back(dkPageGetPickable(view().GetDKPage(i)).size());
    return all;
  };
  using Counts = std::vector<std::size_t>;
  const auto confirm = [](QDialog& dialog) {
    // The question has to name page 3 alone at its start: page 2 has the same size and no
    // rotation.
    EXPECT_TRUE(static_cast<QMessageBox&>(dialog).text().startsWith("Page 3 has a different size or rotation"));
    // The button itself is pressed, because a message box tells its answer by the button that was
    // clicked.
    static_cast<QMessageBox&>(dialog).button(QMessageBox::Yes)->click();
  };
  answering({fill({}), confirm}, [&] { EXPECT_TRUE(run(Cmd::CopyAcrossPages)); });
  EXPECT_EQ(counts(), (Counts{1, 1, 1}));
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(counts(), (Counts{1, 0, 0}));
}

// One square has only a fill and the other only a line. The dialogs have to leave alone what
// differs between them, and a command must not make an object vanish.
TEST_F(Objects, ObjectsThatDifferKeepWhatNobodyChose) {
  const PdfBuilder pdf = PdfBuilder::Page("1 0 0 rg 20 20 40 40 re f 0 0 1 RG 3 w 80 20 40 40 re S");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("mixed.pdf", pdf.File()))));
  view().SetToolMode(CTalvekSevoView::ObjectTool);
  ASSERT_TRUE(run(Cmd::SelectAll));
  // Both dialogs are closed with OK and nothing filled in, which may not count as a change of the
  // document.
  for (const int command : {Cmd::ColourOfObjects, Cmd::Opacity})
    answering({fill({})}, [&] { EXPECT_TRUE(run(command)); });
  EXPECT_FALSE(document().IsModified()) << "OK without a choice";
  const DKGroup* root = dkPageGetContent(view().GetCurrentDKPage())->root;
  const auto* filled = static_cast<const DKPathObject*>(root->first);
  const auto* drawn = static_cast<const DKPathObject*>(root->last);
  EXPECT_TRUE(run(Cmd::NoFill)) << "no fill";
  // The first square has no line, so its fill is all that shows. The command skips it and still
  // counts as carried out.
  EXPECT_TRUE(filled->fill) << "it would be invisible, and gone after a save";
  EXPECT_TRUE(drawn->stroke && !drawn->fill);
}

// One square is solid and the other half transparent. The box starts empty, so entering 100 is a
// real choice, even though one object has that value already.
TEST_F(Objects, WhatDiffersInOpacityCanAllBeSolid) {
  const PdfBuilder pdf = PdfBuilder::Page("20 20 40 40 re f /G gs 80 20 40 40 re f", "/ExtGState<</G<</ca 0.5>>>>");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("half.pdf", pdf.File()))));
  view().SetToolMode(CTalvekSevoView::ObjectTool);
  ASSERT_TRUE(run(Cmd::SelectAll));
  const auto solid = [](QDialog& dialog) {
    auto* opacity = dialog.findChild<QDoubleSpinBox*>("opacity");
    EXPECT_EQ(opacity->text().trimmed(), "");
    opacity->setValue(100);
    dialog.accept();
  };
  answering({solid}, [&] { EXPECT_TRUE(run(Cmd::Opacity)); });
  EXPECT_TRUE(document().IsModified());
  // The last square is the one that came with 0.5 from its graphics state.
  EXPECT_EQ(dkVisGetOpacity(dkPageGetContent(view().GetCurrentDKPage())->root->last), 1);
}

// Needs no document, only the frame as the parent of the dialogs. The desktop's dialog has no
// choice for none by itself, so a check box in it offers that, and a box for the width when a line
// is coloured.
TEST_F(Objects, TheDesktopsColoursCanBeNoneToo) {
  UseDesktopColourDialog(true);
  const auto choose = [](bool none) {
    // The flag is captured by value, because the function that is returned is called after
    // choose() has ended.
    return [none](QDialog& dialog) {
      EXPECT_EQ(dialog.windowTitle(), "Fill Colour");
      // The cast to a reference throws if another kind of dialog came up, so this also proves that
      // the desktop's one is in use.
      dynamic_cast<QColorDialog&>(dialog).setCurrentColor(Qt::red);
      if (none) dialog.findChild<QCheckBox*>("none")->click();
      dialog.accept();
    };
  };
  ColourValue value;
  answering({choose(false)}, [&] { EXPECT_TRUE(ChooseColourOrNone(value, Painted::Fill, &frame())); });
  EXPECT_EQ(toQColor(value), QColor(Qt::red));
  // Red is set here as well, and the check box has to win over it.
  answering({choose(true)}, [&] { EXPECT_TRUE(ChooseColourOrNone(value, Painted::Fill, &frame())); });
  EXPECT_EQ(value.state(), ColourValue::State::None);
  double width = 0;
  const auto widen = [](QDialog& dialog) {
    dialog.findChild<QDoubleSpinBox*>("width")->setValue(2.5);
    dialog.accept();
  };
  // The width is written through the pointer. The two calls above pass none.
  answering({widen}, [&] { EXPECT_TRUE(ChooseColourOrNone(value, Painted::Line, &frame(), &width)); });
  EXPECT_EQ(width, 2.5);
  // The setting holds for the whole program, so it is put back for the tests that follow.
  UseDesktopColourDialog(false);
}

// The rectangle is 80 by 20 with its centre at (100, 50). The selection has to last through the
// change of tool, since no click is made in the rotate tool before the drag.
TEST_F(Objects, TheRotateToolTurnsWhatTheObjectToolSelected) {
  const PdfBuilder pdf = PdfBuilder::Page("60 40 80 20 re f");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("turned.pdf", pdf.File()))));
  ASSERT_TRUE(run(Cmd::ObjectTool));
  QTest::qWait(50);
  const auto at = [&](double x, double y) { return view().DocToClient(view().column().FromPage(0, {x, y}).toPoint()); };
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, at(100, 50));
  ASSERT_TRUE(run(Cmd::RotateTool));
  QTest::mousePress(view().viewport(), Qt::LeftButton, {}, at(140, 60));
  QTest::mouseMove(view().viewport(), at(100, 90));
  // From the centre, the drag starts in the direction (40, 10), at 14 degrees, and ends in (-10,
  // 40), at 104. The difference is a quarter turn.
  QTest::mouseRelease(view().viewport(), Qt::LeftButton, {}, at(90, 90));  // a quarter
  const Rect box = dkPageGetContent(view().GetCurrentDKPage())->root->last->bbox;
  EXPECT_NEAR(box.width(), 20, 1.5);
  EXPECT_NEAR(box.height(), 80, 1.5);
  // The object turns about its own centre, so that stays at 100 while width and height are
  // exchanged.
  EXPECT_NEAR((box.left + box.right) / 2, 100, 1);
}

// The first one has an object.
static PdfBuilder twoPages() {
  // The second page becomes object 5 and has no content at all. Both pages get their size from the
  // page tree.
  PdfBuilder pdf = PdfBuilder::Page("0 0 50 50 re f");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 200 100]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R>>");
  return pdf;
}

// What the object tool holds of a page must not outlive the page.
TEST_F(Objects, SelectedObjectsGoWithTheirPage) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("selected.pdf", twoPages().File()))));
  view().SetToolMode(CTalvekSevoView::ObjectTool);
  ASSERT_TRUE(run(Cmd::SelectAll));
  // Deletes the page on which the selected object lies, while the object tool is still at work.
  answering({fill({{"from", 1}, {"to", 1}})}, [&] { EXPECT_TRUE(run(Cmd::DeletePages)); });
  EXPECT_EQ(dkDocGetPageCount(document().GetDKDoc()), 1);
  EXPECT_FALSE(run(Cmd::DeleteSelection)) << "nothing is selected any more";
}

// At zoom 8 only a part of one page fits the window. The selection on the first page can be
// deleted while it is in view, and no longer when the second page has taken its place.
TEST_F(Objects, KeysLeaveAloneWhatIsOutOfSight) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("unseen.pdf", twoPages().File()))));
  view().SetToolMode(CTalvekSevoView::ObjectTool);
  view().SetZoom(8, CTalvekSevoView::Custom);
  view().GoToPageIndex(0);
  ASSERT_TRUE(run(Cmd::SelectAll));
  QTest::qWait(200);
  CommandRouter::get().UpdateAll();
  EXPECT_TRUE(CommandRouter::get().Action(Cmd::DeleteSelection)->isEnabled()) << "it can still be seen";
  view().GoToPageIndex(1);
  // Nothing calls UpdateAll() here, so the command has to be disabled by the program itself within
  // three seconds.
  EXPECT_TRUE(QTest::qWaitFor([] { return !CommandRouter::get().Action(Cmd::DeleteSelection)->isEnabled(); }, 3000));
}

// The pipette takes the colours at the place clicked and gives them to what is selected. The
// second part does the same to a group that holds a line with a head and a text.
TEST_F(Objects, ThePipetteGivesColoursToTheSelectedObjects) {
  const PdfBuilder pdf = PdfBuilder::Page("1 0 0 rg 20 20 40 40 re f 0 0 1 rg 120 20 40 40 re f");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("pipette.pdf", pdf.File()))));
  QTest::qWait(50);
  const auto click = [&](int tool, double x) {
    ASSERT_TRUE(run(tool));
    const QPoint place = view().DocToClient(view().column().FromPage(0, {x, 40}).toPoint());
    QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, place);
  };
  // The red share of the last object's fill: 0 for the blue square as it is in the file, and 1
  // once it has the colour of the other.
  const auto red = [&] { return dkPageGetContent(view().GetCurrentDKPage())->root->last->gstate->fill.rgb().r; };
  click(Cmd::ObjectTool, 140);
  click(Cmd::PipetteTool, 40);
  EXPECT_EQ(red(), 1);
  EXPECT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(red(), 0);
  // Going to the hand tool drops the selection, so the pipette then finds nothing to give its
  // colour to.
  ASSERT_TRUE(run(Cmd::HandTool));
  click(Cmd::PipetteTool, 40);
  EXPECT_EQ(red(), 0) << "nothing is selected any more";

  const PdfBuilder group =
      PdfBuilder::Page("1 0 0 rg 20 20 40 40 re f 0 g 4 w 120 40 m 160 40 l S BT /F 20 Tf 120 60 Td (MMM) Tj ET",
                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("group.pdf", group.File()))));
  QTest::qWait(50);
  click(Cmd::ObjectTool, 140);
  ASSERT_TRUE(run(Cmd::LineStartTriangle));
  // Within the letters, which stand on y = 60 and reach from 120 to about 170. Shift adds them to
  // the line that is already selected.
  const QPoint text = view().DocToClient(view().column().FromPage(0, {145, 67}).toPoint());
  QTest::mouseClick(view().viewport(), Qt::LeftButton, Qt::ShiftModifier, text);
  ASSERT_TRUE(run(Cmd::Group));
  click(Cmd::PipetteTool, 40);
  auto* both = static_cast<DKGroup*>(dkPageGetContent(view().GetCurrentDKPage())->root->last);
  ASSERT_EQ(both->kind, DKVisualKind::Group);
  const std::vector<DKPathObject*> lines = dkVisGetLines(both);
  // The group holds a line and its head, but only the line is counted here.
  ASSERT_EQ(lines.size(), 1u) << "a line that is only filled could not be seen";
  // The red square has a fill and no line of its own. On the line the colour must still become
  // that of the stroke.
  EXPECT_EQ(lines[0]->gstate->stroke.rgb().r, 1);
  ASSERT_EQ(both->last->kind, DKVisualKind::Text);
  // Text is painted by its fill, so the red goes there and no outline may be added.
  EXPECT_TRUE(dkVisIsFilled(both->last) && !dkVisIsStroked(both->last));
  EXPECT_EQ(both->last->gstate->fill.rgb().r, 1);
}

// Without a clip it has no end.
TEST_F(Objects, AGradientIsAsLargeAsItsPage) {
  // The operator sh paints everything within the current clip, and none is set here. The frame
  // around the selection therefore has to stop at the page, which is 200 by 100.
  const PdfBuilder pdf =
      PdfBuilder::Page("/S sh",
                       "/Shading<</S<</ShadingType 2/ColorSpace/DeviceGray/Coords[0 0 200 0]/Extend[true true]"
                       "/Function<</FunctionType 2/Domain[0 1]/N 1/C0[0]/C1[1]>>>>>>");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("gradient.pdf", pdf.File()))));
  // With the whole page in view, the frame can be compared with the page's own rectangle on the
  // screen.
  view().SetZoom(0, CTalvekSevoView::FitPage);
  ASSERT_TRUE(run(Cmd::ObjectTool));
  ASSERT_TRUE(run(Cmd::SelectAll));
  EXPECT_NEAR(view().GetSubject().width(), view().PageRectToClient(0, {0, 0, 200, 100}).width(), 12);
}
