// People comment on pages, and find their comments in the pane.
#include <QClipboard>
#include <QComboBox>
#include <QContextMenuEvent>
#include <QLineEdit>
#include <QMimeData>
#include <QPlainTextEdit>
#include <QTest>
#include <QToolBar>
#include <QToolButton>
#include <QTreeWidget>
#include <filesystem>

#include "commandnames.h"
#include "dkd/form/dkannot.h"
#include "dkd/form/dkannotdraw.h"
#include "dkd/form/dkannotitem.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "global/vnkfile.h"
#include "global/vnkutils.h"
#include "sevo/document/restrictions.h"
#include "tests/support/pdfbuilder.h"
#include "tests/windows/editorwindow.h"

namespace {

// A fixture that plays the user: it opens a small page in the main window, sends mouse and keys to
// the view in page coordinates, and reads the outcome back from the annotations of page 0. The
// tests go by what the page holds, and look at the pane or the windows on the page where these
// matter.
class Comments : public EditorWindow {
 protected:
  void SetUp() override {
    EditorWindow::SetUp();
    // This becomes the author of what is drawn or answered here; the polygon's title and the line
    // "Zoë: Because" are checked against it.
    setUserName("Zoë");
    // textBox() asks isVisible(), which Qt answers with false for every child of a window that is
    // not shown.
    frame().show();
  }
  // A page of 200 by 100 points, twice as large on the screen.
  void openPage(const std::string& annots = "") {
    // The baseline lies at y = 50 with letters of 20 points, so tests that aim at (50, 55) hit the
    // word itself. Object 3 of the built file is the page and object 4 its contents.
    PdfBuilder pdf = PdfBuilder::Page("BT /F 20 Tf 20 50 Td (Heading) Tj ET",
                                      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>");
    // The page dictionary is replaced as a whole, so it has to name its parent and contents again.
    // Its resources are empty then: the text operators are still there, but the font F is not.
    if (!annots.empty())
      pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<>>/Annots[" + annots + "]>>");
    document().OnCloseDocument();
    // A failed assertion in here leaves only openPage, not the test that called it.
    ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("page.pdf", pdf.File()))));
    // With this zoom one point is two pixels: a drag by QPoint(20, 0) is 10 points wide. Tests
    // that open a file on their own have to set it themselves if they rely on that.
    view().SetZoom(2, CTalvekSevoView::Custom);
    QTest::qWait(20);
  }
  // Takes points of page 0, y upwards from the bottom, through the column of pages to pixels of
  // the viewport. It is worked out at each call, so a place should be asked for again once the
  // view may have scrolled or zoomed.
  QPoint at(double x, double y) { return view().DocToClient(view().column().FromPage(0, {x, y}).toPoint()); }
  // The pointer goes by way of the middle, so the view gets two moves with the button down, the
  // last of them at the target, before the release.
  void drag(QPoint from, QPoint to) {
    QWidget* window = view().viewport();
    QTest::mousePress(window, Qt::LeftButton, {}, from);
    QTest::mouseMove(window, (from + to) / 2);
    QTest::mouseMove(window, to);
    QTest::mouseRelease(window, Qt::LeftButton, {}, to);
  }
  void click(QPoint place) { QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, place); }
  // In the order of the page's annotation list, which is also the order in which new ones are
  // added. The list is made anew at each call; after a change or an undo, ask again instead of
  // keeping a pointer.
  std::vector<DKDict*> comments() {
    std::vector<DKDict*> all;
    const DKPage* page = view().GetDKPage(0);
    for (int i = 0; i < dkPageGetAnnotCount(page); ++i) {
      if (dkAnnotIsComment(dkPageGetAnnot(page, i))) all.push_back(dkPageGetAnnot(page, i));
    }
    return all;
  }
  // A space follows each name, the last one too: two squares give "Square Square ", and a page
  // without comments gives "".
  std::string kinds() {
    std::string all;
    for (const DKDict* each : comments()) all += std::string(dkDictGetName(each, DKN.Subtype)->view()) + ' ';
    return all;
  }
  /// What types into a text box on the page; nullptr when nobody does.
  QPlainTextEdit* textBox() {
    // The widget of this name has to exist even when nobody types, as it is asked without a check;
    // hidden means unused. A note differs: its window is missing altogether when it is closed.
    const auto* editor = view().viewport()->findChild<QWidget*>("textBox");
    return editor->isVisible() ? editor->findChild<QPlainTextEdit*>() : nullptr;
  }
  // A note's window can hold several text fields. findChild gives the first, which is the
  // comment's own text and not the answers below it.
  QPlainTextEdit* note() {
    const auto* window = view().viewport()->findChild<QWidget*>("note");
    return window ? window->findChild<QPlainTextEdit*>() : nullptr;
  }
};

// Writes a text in the place of that of the selected row.
void typeInto(QTreeWidget* tree, const char* text) {
  // The tree makes its line editor only when a row is edited, so the editor has to be looked up
  // after this call and a row has to be current before it.
  tree->editItem(tree->currentItem());
  const QPointer<QLineEdit> editor = tree->findChild<QLineEdit*>();
  ASSERT_TRUE(editor);
  editor->selectAll();
  QTest::keyClicks(editor, text);
  QTest::keyClick(editor, Qt::Key_Return);
  // The tree deletes its editor some time after Return. The QPointer turns null at that moment, so
  // the wait ends when the editor is really gone and the next search cannot find the old one.
  EXPECT_TRUE(QTest::qWaitFor([&] { return !editor; }, 3000));
}

}  // namespace

TEST_F(Comments, CommentsAreListedChangedAndDeleted) {
  PdfBuilder pdf = PdfBuilder::Page("");
  // Both pages inherit their size from here. What is added next is numbered from 5 on: the second
  // page is 5, its annotations are 6 to 10.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 200 100]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Annots[6 0 R 7 0 R 8 0 R 9 0 R 10 0 R]>>");
  pdf.Add("<</Type/Annot/Subtype/Text/Rect[10 10 30 30]/T(Ada)/Contents(First)/Popup 7 0 R>>");
  pdf.Add("<</Type/Annot/Subtype/Popup/Rect[40 10 90 30]/Parent 6 0 R>>");
  pdf.Add("<</Type/Annot/Subtype/Link/Rect[10 50 30 60]>>");
  pdf.Add("<</Type/Annot/Subtype/Square/Rect[100 10 130 30]/Contents(Second)>>");
  pdf.Add("<</Type/Annot/Subtype/Watermark/Rect[0 0 200 100]/NM(DovraApproval)>>");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("comments.pdf", pdf.File()))));
  ASSERT_TRUE(run(Cmd::Comments));
  auto* tree = frame().GetPane(Cmd::Comments)->findChild<QTreeWidget*>();
  const auto texts = [&] {
    QStringList all;
    for (QTreeWidgetItemIterator row(tree); *row; ++row) all << (*row)->text(0);
    return all.join('|');
  };
  // Each comment appears once by page and once by type, but only the first has an author, so
  // "Second" is missing under Authors. Popup, link and watermark have no row. Under an author the
  // type stands before the text.
  EXPECT_EQ(texts(), "Pages|Page 2|First|Second|Types|Note|First|Rectangle|Second|Authors|Ada|Note: First");
  // Pages, then Page 2, then its first comment. The view was on page 0 and has to follow the row
  // to page 1.
  tree->setCurrentItem(tree->topLevelItem(0)->child(0)->child(0));
  EXPECT_EQ(view().GetCurrentPage(), 1);
  typeInto(tree, "Changed");
  EXPECT_TRUE(texts().endsWith("Ada|Note: Changed"));
  // With the row of a page selected, the command is about all comments below it, and asks first.
  tree->setCurrentItem(tree->topLevelItem(0)->child(0));
  answering({press(QMessageBox::Yes)}, [&] { EXPECT_TRUE(run(Cmd::DeleteComment)); });
  EXPECT_EQ(texts(), "");
  // Of five annotations the note, its popup and the square go, which leaves two.
  EXPECT_EQ(dkPageGetAnnotCount(view().GetCurrentDKPage()), 2) << "the link and the watermark";
  // The deletion comes back as one step and still has the changed text; the second undo takes back
  // the change of the text.
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_TRUE(texts().startsWith("Pages|Page 2|Changed|Second"));
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_TRUE(texts().startsWith("Pages|Page 2|First|Second"));
  frame().GetPane(Cmd::Comments)->hide();
}

TEST_F(Comments, MarksAreListedWithTheirWords) {
  openPage();
  ASSERT_TRUE(run(Cmd::Comments));
  ASSERT_TRUE(run(Cmd::TextEditTool));
  // A double click marks the word below it, which is what the highlight is made from.
  QTest::mouseDClick(view().viewport(), Qt::LeftButton, {}, at(50, 55));
  ASSERT_TRUE(run(Cmd::HighlightText));
  const auto* tree = frame().GetPane(Cmd::Comments)->findChild<QTreeWidget*>();
  // The words arrive after the row does, hence the wait. The row is fetched once and read
  // repeatedly, so the words have to be filled into this same item; a tree that was rebuilt
  // meanwhile would leave the pointer dangling.
  const QTreeWidgetItem* row = tree->topLevelItem(0)->child(0)->child(0);
  EXPECT_TRUE(QTest::qWaitFor([&] { return row->text(0) == "Highlighted text: Heading"; }, 3000))
      << qPrintable(row->text(0));
  frame().GetPane(Cmd::Comments)->hide();
}

TEST_F(Comments, TheListStaysWhereTheUserIs) {
  PdfBuilder pdf = PdfBuilder::Page("");
  // Only object 5 is a page now; object 3 is still in the file but no longer in the page tree.
  pdf.Replace(2, "<</Type/Pages/Kids[5 0 R]/Count 1/MediaBox[0 0 200 100]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Annots[6 0 R 7 0 R 8 0 R]>>");
  for (const char* text : {"One", "Two", "Three"})
    pdf.Add("<</Type/Annot/Subtype/Text/Rect[10 10 30 30]/Contents(" + std::string(text) + ")>>");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("place.pdf", pdf.File()))));
  ASSERT_TRUE(run(Cmd::Comments));
  auto* tree = frame().GetPane(Cmd::Comments)->findChild<QTreeWidget*>();
  // The state to be kept: Pages closed, Types open, and the second of three notes current under
  // Types. Each deletion and undo changes the list, and none may reset this.
  tree->topLevelItem(0)->setExpanded(false);
  tree->topLevelItem(1)->setExpanded(true);
  tree->setCurrentItem(tree->topLevelItem(1)->child(0)->child(1));
  ASSERT_TRUE(run(Cmd::DeleteComment));
  ASSERT_TRUE(tree->currentItem());
  EXPECT_EQ(tree->currentItem()->text(0), "Three") << "the next one";
  // The row that moved up is current, so this deletes "Three" without selecting anything. Two
  // undos then bring back both.
  ASSERT_TRUE(run(Cmd::DeleteComment));
  ASSERT_TRUE(run(Cmd::Undo));
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(tree->topLevelItem(1)->child(0)->childCount(), 3);
  EXPECT_FALSE(tree->topLevelItem(0)->isExpanded());
  EXPECT_TRUE(tree->topLevelItem(1)->isExpanded());
  frame().GetPane(Cmd::Comments)->hide();
}

TEST_F(Comments, AnEditedCommentKeepsItsLines) {
  PdfBuilder pdf = PdfBuilder::Page("");
  pdf.Replace(2, "<</Type/Pages/Kids[5 0 R]/Count 1/MediaBox[0 0 200 100]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Annots[6 0 R]>>");
  // The doubled backslash leaves an escape for the PDF reader, so the contents hold a real line
  // feed. RC is the same text in rich form.
  pdf.Add("<</Type/Annot/Subtype/Text/Rect[10 10 30 30]/Contents(One\\nTwo)/RC(<p>One</p><p>Two</p>)>>");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("lines.pdf", pdf.File()))));
  ASSERT_TRUE(run(Cmd::Comments));
  auto* tree = frame().GetPane(Cmd::Comments)->findChild<QTreeWidget*>();
  // Unlike typeInto this adds to the text: end(false) puts the caret behind it without marking
  // anything. The row is looked up each time, since the list may have been filled anew after the
  // last change.
  const auto type = [&](const char* text) {
    QTreeWidgetItem* row = tree->topLevelItem(0)->child(0)->child(0);
    tree->setCurrentItem(row);
    tree->editItem(row);
    const QPointer<QLineEdit> editor = tree->findChild<QLineEdit*>();
    ASSERT_TRUE(editor);
    editor->end(false);
    QTest::keyClicks(editor, text);
    QTest::keyClick(editor, Qt::Key_Return);
    EXPECT_TRUE(QTest::qWaitFor([&] { return !editor; }, 3000));
  };
  const auto annot = [&] { return dkPageGetAnnot(view().GetCurrentDKPage(), 0); };
  GetRestrictions().SetWorkMode(WorkMode::Commenting);
  type(" more");
  // The line editor has a single line, yet the break between the two lines has to survive the
  // edit.
  EXPECT_EQ(dkAnnotGetContents(annot()), u"One\nTwo more");
  EXPECT_FALSE(dkDictFind(annot(), DKN.RC)) << "where others would find the old text";
  const auto writeLines = [](QDialog& dialog) {
    auto* text = dialog.findChild<QPlainTextEdit*>("contents");
    EXPECT_EQ(text->toPlainText(), "One\nTwo more");
    text->setPlainText("One\nThree");
    dialog.accept();
  };
  const auto openText = [&] { Q_EMIT tree->itemDoubleClicked(tree->currentItem(), 0); };
  // Accepting the dialog unchanged must not write. It would show: what the dialog writes has \r
  // between its lines, as the next step proves, while here the \n is still there.
  answering({[](QDialog& dialog) { dialog.accept(); }}, openText);
  EXPECT_EQ(dkAnnotGetContents(annot()), u"One\nTwo more") << "nothing was written";
  answering({writeLines}, openText);
  EXPECT_EQ(dkAnnotGetContents(annot()), u"One\rThree");
  ASSERT_TRUE(run(Cmd::Undo));
  GetRestrictions().SetWorkMode(WorkMode::Viewing);
  // While only viewing is allowed the user gets a message and the text stays as the undo has left
  // it.
  EXPECT_NE(messageOf([&] { type(" still"); }), "");
  EXPECT_EQ(dkAnnotGetContents(annot()), u"One\nTwo more");
  GetRestrictions().SetWorkMode(WorkMode::Editing);
  frame().GetPane(Cmd::Comments)->hide();
}

// The tools stay in the hand; what was drawn last is selected.
TEST_F(Comments, ShapesAreDrawnOnePerGesture) {
  openPage();
  const std::pair<int, const char*> tools[] = {{Cmd::NoteRectangleTool, "Square"},
                                               {Cmd::NoteEllipseTool, "Circle"},
                                               {Cmd::NoteScribbleTool, "Ink"},
                                               {Cmd::NoteLineTool, "Line"}};
  std::string expected;
  // Each shape is 25 wide and the next starts 40 further on, at 10, 50, 90 and 130. The last ends
  // at 155, so the click at (180, 90) touches none of them.
  double left = 10;
  for (const auto& [tool, kind] : tools) {
    ASSERT_TRUE(run(tool));
    drag(at(left, 20), at(left + 25, 60));
    left += 40;
    expected += std::string(kind) + ' ';
    EXPECT_EQ(kinds(), expected);
    // Only the beginning is compared, because the rest of the name depends on the tool.
    EXPECT_EQ(document().GetUndoName().left(4), "Add ");
    click(at(180, 90));
    EXPECT_EQ(kinds(), expected) << "a click draws nothing";
  }
  ASSERT_TRUE(run(Cmd::NotePolygonTool));
  // A polygon takes a click for each corner, and Return ends it.
  for (const QPoint& corner : {at(20, 70), at(100, 70), at(60, 95)}) click(corner);
  QTest::keyClick(&view(), Qt::Key_Return);
  EXPECT_EQ(kinds(), expected + "Polygon ");
  const DKDict* polygon = comments().back();
  // Three corners, three points: the first is not repeated at the end.
  EXPECT_EQ(dkAnnotGetStrokes(polygon)[0].size(), 3u);
  EXPECT_EQ(dkAnnotGetTitle(polygon), u"Zoë");
  // Four dragged shapes and the polygon: its three clicks and the Return make one step, like each
  // drag.
  for (int i = 0; i < 5; ++i) ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(kinds(), "");
}

TEST_F(Comments, LinesGetArrowHeads) {
  openPage();
  ASSERT_TRUE(run(Cmd::NoteRectangleTool));
  drag(at(20, 20), at(40, 40));
  // What was drawn last is selected, so the command is about the rectangle here and about the line
  // below.
  EXPECT_FALSE(run(Cmd::LineEndArrow)) << "a rectangle has no ends";
  ASSERT_TRUE(run(Cmd::NoteLineTool));
  drag(at(60, 20), at(160, 20));
  const auto heightOf = [&](int index) {
    Rect rect;
    dkAnnotGetRect(comments().at(static_cast<std::size_t>(index)), rect);
    return rect.height();
  };
  // The line is level, so its rectangle is low to begin with, and a head that sticks out above and
  // below has to make it higher.
  const double before = heightOf(1);
  ASSERT_TRUE(run(Cmd::LineEndArrow));
  EXPECT_GT(heightOf(1), before + 5) << "it has room for its head";
  ASSERT_TRUE(run(Cmd::LineStartFilledCircle));
  const DKArray* ends = dkDictGetArray(comments()[1], dkNameCreate("LE"));
  // The first entry belongs to the start of the line and the second to its end. Setting the start
  // has to leave the arrow at the end alone.
  EXPECT_TRUE(dkArrayGet(ends, 0).isName(dkNameCreate("Circle")));
  EXPECT_TRUE(dkArrayGet(ends, 1).isName(dkNameCreate("OpenArrow")));
  // Each ending is a step of its own; with both undone the height has to be exactly the old one.
  for (int i = 0; i < 2; ++i) document().Undo();
  EXPECT_EQ(heightOf(1), before);
}

TEST_F(Comments, StrokesBeginOnThoseThatAreThere) {
  openPage();
  ASSERT_TRUE(run(Cmd::NoteScribbleTool));
  drag(at(20, 20), at(60, 60));
  // The last point of the first stroke on the page. It tells whether that stroke was moved, and
  // later whether another one has taken its place.
  const auto first = [&] { return dkAnnotGetStrokes(comments().at(0))[0].back(); };
  const Point end = first();
  drag(at(60, 60), at(90, 30));  // where the frame of the first one has its corner
  // This one starts in the middle of the first stroke. Had either drag taken hold of it, there
  // would be fewer than three strokes, or its end would have moved.
  drag(at(40, 40), at(20, 60));
  EXPECT_EQ(kinds(), "Ink Ink Ink ");
  EXPECT_TRUE(pointsEqual(first(), end));
  click(at(30, 30));
  QTest::keyClick(&view(), Qt::Key_Delete);
  EXPECT_EQ(kinds(), "Ink Ink ");
  // With the first stroke deleted, comments().at(0) is the second one, which ends elsewhere.
  EXPECT_FALSE(pointsEqual(first(), end)) << "a click has selected it";
}

TEST_F(Comments, TheHandMovesResizesAndDeletesThem) {
  openPage("<</Type/Annot/Subtype/Square/C[1 0 0]/BS<</W 2>>/Rect[40 30 100 70]/Contents(Old)>>");
  const auto rect = [&] {
    Rect box;
    dkAnnotGetRect(comments().at(0), box);
    return dkAnnotGetInnerRect(comments().at(0), box);
  };
  ASSERT_TRUE(run(Cmd::HandTool));
  // The middle of a square without a fill colour. A click there goes through it, so Delete has
  // nothing to delete.
  click(at(70, 50));
  QTest::keyClick(&view(), Qt::Key_Delete);
  EXPECT_EQ(kinds(), "Square ") << "it is empty there, and was not selected";
  // Taken by its lower edge and moved by (20, 10): left goes from 40 to 60, bottom from 30 to 40.
  drag(at(70, 30), at(90, 40));
  EXPECT_NEAR(rect().left, 60, 0.5);
  EXPECT_NEAR(rect().bottom, 40, 0.5);
  // An arrow key moves by 1 point, with Shift by 10: 60 + 10 + 1 = 71.
  QTest::keyClick(&view(), Qt::Key_Right, Qt::ShiftModifier);
  QTest::keyClick(&view(), Qt::Key_Right);
  EXPECT_NEAR(rect().left, 71, 0.5);
  // The handle is reached a little outside the corner. 20 pixels are 10 points at this zoom, so
  // the width grows from 60 to 70.
  const QPoint corner = at(rect().right + 2, rect().top + 2);
  drag(corner, corner + QPoint(20, 0));
  EXPECT_NEAR(rect().width(), 70, 1.5);
  EXPECT_EQ(dkAnnotGetContents(comments()[0]), u"Old");
  ASSERT_TRUE(run(Cmd::Undo));
  // The first undo took back the resizing, this one both keys together: left is 60 again, not 70.
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_NEAR(rect().left, 60, 0.5) << "both steps of the keys are one";
  QTest::keyClick(&view(), Qt::Key_Delete);
  EXPECT_EQ(kinds(), "") << "Undo leaves it selected";
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(kinds(), "Square ");
}

TEST_F(Comments, WhatIsDraggedOffThePageStaysAtItsEdge) {
  openPage("<</Type/Annot/Subtype/Square/Rect[50 40 90 60]/C[1 0 0]/BS<</W 2>>>>");
  ASSERT_TRUE(run(Cmd::HandTool));
  // Far beyond the upper left corner. The square is stopped where its left edge is at 0 and its
  // top at 100, the height of the page.
  drag(at(51, 50), at(-150, 300));
  Rect rect;
  ASSERT_TRUE(dkAnnotGetRect(comments()[0], rect));
  EXPECT_NEAR(rect.left, 0, 0.01);
  EXPECT_NEAR(rect.top, 100, 0.01);
  // At the edge a key cannot push it further out, but Down still moves it inwards, from 100 to 99.
  QTest::keyClick(&view(), Qt::Key_Left, Qt::ShiftModifier);
  QTest::keyClick(&view(), Qt::Key_Down);
  ASSERT_TRUE(dkAnnotGetRect(comments()[0], rect));
  EXPECT_NEAR(rect.left, 0, 0.01);
  EXPECT_NEAR(rect.top, 99, 0.01);
}

TEST_F(Comments, ACopyLiesBesideTheOther) {
  openPage("<</Type/Annot/Subtype/Square/C[1 0 0]/BS<</W 2>>/Rect[40 30 100 70]/Contents(Old)/T(Ann)>>");
  const auto left = [&](std::size_t number) {
    Rect box;
    dkAnnotGetRect(comments().at(number), box);
    return box.left;
  };
  ASSERT_TRUE(run(Cmd::HandTool));
  click(at(40, 50));
  ASSERT_TRUE(run(Cmd::Copy));
  ASSERT_TRUE(run(Cmd::Paste));
  ASSERT_EQ(kinds(), "Square Square ");
  // The copy starts 12 points to the right, at 52, so that it does not cover the one it was made
  // from.
  EXPECT_NEAR(left(1), left(0) + 12, 0.1);
  EXPECT_EQ(dkAnnotGetContents(comments()[1]), u"Old");
  EXPECT_EQ(dkAnnotGetTitle(comments()[1]), u"Ann");
  // The left edge of the first square. The copy begins further right, so it is the first that is
  // cut.
  click(at(40, 40));
  ASSERT_TRUE(run(Cmd::Cut));
  EXPECT_EQ(kinds(), "Square ");
  ASSERT_TRUE(run(Cmd::Paste)) << "nothing is selected then";
  EXPECT_EQ(kinds(), "Square Square ");
}

TEST_F(Comments, WhatIsDraggedWithCtrlIsACopyWithALookOfItsOwn) {
  openPage("<</Type/Annot/Subtype/Square/C[1 0 0]/BS<</W 2>>/Rect[40 30 100 70]/Contents(Old)/AP<</N 4 0 R>>>>");
  ASSERT_TRUE(run(Cmd::HandTool));
  QWidget* window = view().viewport();
  QTest::mousePress(window, Qt::LeftButton, {}, at(40, 50));
  QTest::mouseMove(window, at(60, 50));
  // Ctrl is down only at the release: that moment decides between moving and copying, not the
  // press.
  QTest::mouseRelease(window, Qt::LeftButton, Qt::ControlModifier, at(60, 50));
  ASSERT_EQ(kinds(), "Square Square ");
  Rect first, second;
  ASSERT_TRUE(dkAnnotGetRect(comments()[0], first) && dkAnnotGetRect(comments()[1], second));
  EXPECT_NEAR(first.left, 40, 0.1);
  EXPECT_NEAR(second.left, 60, 0.6);
  EXPECT_EQ(dkAnnotGetContents(comments()[1]), u"Old");
  // Compares the streams themselves and not what is in them. If both comments shared one stream,
  // redrawing the one would change the look of the other.
  const auto lookOf = [&](std::size_t number) {
    return dkDictGet(dkDictGetDict(comments().at(number), DKN.AP), DKN.N).asStream();
  };
  EXPECT_NE(lookOf(0), lookOf(1));
  // Copying and moving the copy are one step.
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(kinds(), "Square ");
}

TEST_F(Comments, PagesAreDraggedOverHighlights) {
  openPage("<</Type/Annot/Subtype/Highlight/C[1 1 0]/Rect[20 20 180 80]/QuadPoints[20 80 180 80 20 20 180 20]>>");
  ASSERT_TRUE(run(Cmd::HandTool));
  const auto left = [&] { return dkAnnotGetMarkedQuads(comments().at(0))[0].p[0].x; };
  // A highlight that is not selected does not follow the drag, so its left side is exactly where
  // it was. The places are worked out again for the second drag, which then moves it from 20 to
  // about 40.
  drag(at(50, 50), at(70, 50));
  EXPECT_EQ(left(), 20);
  drag(at(50, 50), at(70, 50));
  EXPECT_NEAR(left(), 40, 0.6) << "once it is selected it can be moved";
}

TEST_F(Comments, ADoubleClickOpensANoteUnlessItDrags) {
  openPage("<</Type/Annot/Subtype/Square/C[1 0 0]/IC[1 1 0]/Rect[40 30 60 50]/Contents(One)>>");
  ASSERT_TRUE(run(Cmd::HandTool));
  QWidget* window = view().viewport();
  QTest::mouseClick(window, Qt::LeftButton, {}, at(50, 40));
  QTest::mouseDClick(window, Qt::LeftButton, {}, at(50, 40));
  QTest::mouseRelease(window, Qt::LeftButton, {}, at(50, 40));
  ASSERT_TRUE(note());
  EXPECT_EQ(note()->toPlainText(), "One");
  // The first button on the viewport closes the note. Its window goes only once events are
  // handled, hence the short wait before it is looked for.
  view().viewport()->findChild<QToolButton*>()->click();
  QTest::qWait(10);
  EXPECT_FALSE(note());
  // Sent by hand as a bare event with the button held down, so that the moves that follow make a
  // drag of it. The square goes with it by 20 points, from 40 to 60, and no note opens at the
  // release.
  QMouseEvent press(QEvent::MouseButtonDblClick, at(50, 40), window->mapToGlobal(at(50, 40)), Qt::LeftButton,
                    Qt::LeftButton, Qt::NoModifier);
  QApplication::sendEvent(window, &press);
  QTest::mouseMove(window, at(60, 40));
  QTest::mouseMove(window, at(70, 40));
  QTest::mouseRelease(window, Qt::LeftButton, {}, at(70, 40));
  EXPECT_FALSE(note());
  Rect rect;
  dkAnnotGetRect(comments()[0], rect);
  EXPECT_NEAR(rect.left, 60, 1);
}

TEST_F(Comments, ANoteIsWrittenWhereItWasSet) {
  openPage();
  ASSERT_TRUE(run(Cmd::StickyNoteTool));
  click(at(50, 50));
  ASSERT_EQ(kinds(), "Text ");
  ASSERT_TRUE(note());
  // Without an active window the note could not get the keyboard focus.
  QApplication::setActiveWindow(&frame());
  note()->setFocus();
  QTest::keyClicks(note(), "First");
  // Pasting from a clipboard without any content has to add nothing; the text compared after the
  // save would show it.
  QApplication::clipboard()->setMimeData(new QMimeData);  // nothing was copied yet
  QTest::keyClick(note(), Qt::Key_V, Qt::ControlModifier);
  QTest::keyClick(note(), Qt::Key_Return);
  QTest::keyClicks(note(), "second");
  ASSERT_TRUE(document().DoSave());
  EXPECT_EQ(dkAnnotGetContents(comments().at(0)), u"First\rsecond") << "Ctrl+S takes what stands there";
  ASSERT_TRUE(note());
  // "First", the line break and "second" are 5 + 1 + 6 = 12 characters, so the caret is still at
  // the very end.
  EXPECT_EQ(note()->textCursor().position(), 12) << "and leaves the caret";
  // The text is stored after each of the two parts. Undo still has to take back " line" at once
  // and not only "ne".
  for (const char* more : {" li", "ne"}) {
    QTest::keyClicks(note(), more);
    EXPECT_TRUE(document().leaveEditingState());  // as after a rest
  }
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(note()->toPlainText(), "First\nsecond") << "what was typed in one go is one step";
  ASSERT_TRUE(run(Cmd::Redo));
  ASSERT_TRUE(document().DoSave());
  // The document is read again from what was just saved, so the comments and the note's window are
  // new objects. The window comes back only after events were handled.
  ASSERT_TRUE(document().Revert());
  QTest::qWait(20);
  ASSERT_TRUE(note()) << "it was open, so it is open again";
  EXPECT_EQ(note()->toPlainText(), "First\nsecond line");
  ASSERT_TRUE(run(Cmd::HandTool));
  click(at(50, 50));
  QTest::keyClick(&view(), Qt::Key_Delete);
  EXPECT_EQ(kinds(), "");
  QTest::qWait(20);
  // Deleting the comment closes its window too, which would otherwise show a text that is no
  // longer there.
  EXPECT_FALSE(note());
}

TEST_F(Comments, ADoubleClickOpensThemWhileTextIsEdited) {
  openPage("<</Type/Annot/Subtype/Text/Rect[20 40 40 60]/Contents(One)>>");
  ASSERT_TRUE(run(Cmd::TextEditTool));
  QTest::mouseDClick(view().viewport(), Qt::LeftButton, {}, at(30, 50));
  QTest::mouseRelease(view().viewport(), Qt::LeftButton, {}, at(30, 50));
  ASSERT_TRUE(note());
  EXPECT_EQ(note()->toPlainText(), "One");
}

TEST_F(Comments, TheTextToolSelectsNotesAndLeavesTheTextBelow) {
  openPage("<</Type/Annot/Subtype/Text/Rect[20 40 40 60]/Contents(One)>>");
  // Whether the page's contents still have anything in them; here that is the heading.
  const auto texts = [&] { return dkPageGetContent(view().GetDKPage(0))->root->first != nullptr; };
  ASSERT_TRUE(run(Cmd::TextEditTool));
  // The caret in the heading is what makes this worth a test: after the click on the note, Delete
  // has to take the note and not a letter or the text.
  click(at(70, 45));  // the caret is in the text before
  click(at(30, 50));
  QTest::keyClick(&view(), Qt::Key_Delete);
  EXPECT_EQ(kinds(), "");
  EXPECT_TRUE(texts());
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(kinds(), "Text ");
  click(at(30, 50));
  // An empty place on the page. The note loses its selection, so the Delete that follows has to
  // spare it.
  click(at(150, 10));
  QTest::keyClick(&view(), Qt::Key_Delete);
  EXPECT_EQ(kinds(), "Text ") << "a click elsewhere leaves it";
}

// A stamp that lies over text: the object tool takes what is seen.
TEST_F(Comments, TheObjectToolTakesCommentsBeforeWhatLiesBelow) {
  openPage("<</Type/Annot/Subtype/Square/Rect[10 40 120 80]/C[1 0 0]/IC[1 1 0]>>");
  ASSERT_TRUE(run(Cmd::ObjectTool));
  // Both the filled square and the heading lie under this point. Left moves the square from 10 to
  // 9, which shows that it was the one taken.
  click(at(30, 55));
  QTest::keyClick(&view(), Qt::Key_Left);
  Rect rect;
  dkAnnotGetRect(comments().at(0), rect);
  EXPECT_NEAR(rect.left, 9, 0.01);
  QTest::keyClick(&view(), Qt::Key_Delete);
  EXPECT_EQ(kinds(), "");
  const auto texts = [&] { return dkPageGetContent(view().GetDKPage(0))->root->first; };
  ASSERT_TRUE(texts());
  // The same point as before; with the square gone the click reaches the text.
  click(at(30, 55));
  QTest::keyClick(&view(), Qt::Key_Delete);
  EXPECT_FALSE(texts());
}

TEST_F(Comments, StampsAreChosenFromTheirMenu) {
  openPage();
  // Choosing a stamp also puts its tool in the hand, so the drag can follow at once. The stamp
  // takes the width and the top of what was dragged.
  ASSERT_TRUE(run(Cmd::Sold));
  drag(at(20, 80), at(120, 40));
  ASSERT_EQ(kinds(), "Stamp ");
  EXPECT_EQ(dkDictGetName(comments()[0], DKN.Name)->view(), "Sold");
  ASSERT_TRUE(run(Cmd::Comments));
  const auto* listed = frame().GetPane(Cmd::Comments)->findChild<QTreeWidget*>();
  EXPECT_EQ(listed->topLevelItem(0)->child(0)->child(0)->text(0), "Sold");
  frame().GetPane(Cmd::Comments)->hide();
  Rect rect;
  dkAnnotGetRect(comments()[0], rect);
  EXPECT_NEAR(rect.width(), 100, 1);
  EXPECT_NEAR(rect.top, 80, 1);
  // The dialog has to start with the stamp's present name; choosing another changes this stamp in
  // place instead of adding one.
  const auto choose = [](QDialog& dialog) {
    auto* list = dialog.findChild<QComboBox*>("name");
    EXPECT_EQ(list->currentText(), "Sold");
    list->setCurrentIndex(list->findText("Draft"));
    dialog.accept();
  };
  answering({choose}, [&] { EXPECT_TRUE(run(4)); });
  EXPECT_EQ(dkDictGetName(comments()[0], DKN.Name)->view(), "Draft");

  ASSERT_TRUE(run(Cmd::Sold));
  // Only 5 points high and close to the lower edge. The stamp comes out higher than 10 points all
  // the same and is moved up until its bottom is at 0.
  drag(at(130, 10), at(190, 5));
  ASSERT_EQ(kinds(), "Stamp Stamp ");
  dkAnnotGetRect(comments()[1], rect);
  EXPECT_GT(rect.height(), 10);
  EXPECT_NEAR(rect.bottom, 0, 0.01) << "it fits on the page";
}

TEST_F(Comments, WhoChoosesAFolderOfStampsBeginsWithItsFirst) {
  openPage();
  const std::string stamps = folder().file("stamps");
  std::filesystem::create_directories(stamps);
  // The only file in the folder, so it is also the first. The stamp is named after it without the
  // extension.
  ASSERT_EQ(vnkCopyFile(pagesFile("stamp.pdf", 1), vnkPathJoin(stamps, "Paid.pdf")), 0);
  const auto choose = [&](QDialog& dialog) {
    dialog.findChild<QLineEdit*>("stamps")->setText(QString::fromStdString(stamps));
    dialog.accept();
  };
  answering({choose}, [&] { EXPECT_TRUE(run(Cmd::SetSourceFolder)); });
  // No stamp was picked from a menu: accepting the dialog has to leave the tool ready with the
  // first one of the folder.
  drag(at(20, 80), at(60, 40));
  ASSERT_EQ(kinds(), "Stamp ");
  EXPECT_EQ(dkDictGetName(comments()[0], DKN.Name)->view(), "Paid");
}

// A text box of another program keeps its look when only its author changes.
TEST_F(Comments, PropertiesChangeWhatWasChosenOnly) {
  openPage(
      "<</Type/Annot/Subtype/FreeText/Rect[20 20 100 60]/DA(/Helv 10 Tf 0 g)/Contents(One\\rtwo)/RC(<p>One</p>)"
      "/AP<</N 4 0 R>>>>");
  ASSERT_TRUE(run(Cmd::HandTool));
  click(at(50, 40));
  const auto look = [&] { return *dkDictFind(dkDictGetDict(comments().at(0), DKN.AP), DKN.N); };
  // The appearance as it is before any change, to be compared by dkObjEqual later.
  const DKObj before = look();
  const auto rename = [](QDialog& dialog) {
    EXPECT_EQ(dialog.findChild<QPlainTextEdit*>()->toPlainText(), "One\ntwo");
    dialog.findChild<QLineEdit*>("author")->setText("Ada");
    dialog.accept();
  };
  answering({rename}, [&] { EXPECT_TRUE(run(4)); });
  EXPECT_EQ(dkAnnotGetTitle(comments()[0]), u"Ada");
  // The dialog shows the \r as a line break. Had the untouched text been written back, RC would be
  // gone as well, since a new text removes it.
  EXPECT_EQ(dkAnnotGetContents(comments()[0]), u"One\rtwo");
  EXPECT_TRUE(dkDictFind(comments()[0], DKN.RC));
  EXPECT_TRUE(dkObjEqual(look(), before));
  const auto type = [](QDialog& dialog) {
    dialog.findChild<QPlainTextEdit*>()->setPlainText("Three");
    dialog.accept();
  };
  answering({type}, [&] { EXPECT_TRUE(run(4)); });
  EXPECT_EQ(dkAnnotGetContents(comments()[0]), u"Three");
  // Once the text itself changes, the old look would show the wrong words, so it has to be made
  // anew.
  EXPECT_FALSE(dkObjEqual(look(), before));
}

TEST_F(Comments, TheRowAndTheCommentSelectEachOther) {
  openPage(
      "<</Type/Annot/Subtype/Square/C[1 0 0]/IC[1 1 0]/Rect[40 30 60 50]/T(Ada)/Contents(One)>>"
      "<</Type/Annot/Subtype/Square/C[1 0 0]/IC[1 1 0]/Rect[80 30 100 50]/T(Ada)/Contents(Two)>>");
  ASSERT_TRUE(run(Cmd::Comments));
  auto* tree = frame().GetPane(Cmd::Comments)->findChild<QTreeWidget*>();
  ASSERT_TRUE(run(Cmd::HandTool));
  click(at(90, 40));
  ASSERT_TRUE(tree->currentItem());
  EXPECT_EQ(tree->currentItem()->text(0), "Two");
  ASSERT_TRUE(run(Cmd::TextEditTool));
  // The third group is Authors; below Ada the first row is the first square. Selecting a row has
  // to select the comment on the page as well, for which the view changes from the text tool to
  // the hand.
  tree->setCurrentItem(tree->topLevelItem(2)->child(0)->child(0));
  EXPECT_EQ(view().GetToolMode(), CTalvekSevoView::HandTool);
  typeInto(tree, "Changed");
  // The row reads "Rectangle: " and then the text, but only the text may be edited and stored.
  EXPECT_EQ(dkAnnotGetContents(comments()[0]), u"Changed") << "without what stands before it in the row";
  EXPECT_EQ(tree->currentItem()->text(0), "Rectangle: Changed");
  view().setFocus();
  // Nothing was clicked on the page since the row was chosen, so this deletes what the row has
  // selected.
  QTest::keyClick(&view(), Qt::Key_Delete);
  EXPECT_EQ(kinds(), "Square ");
  EXPECT_EQ(dkAnnotGetContents(comments()[0]), u"Two");
  frame().GetPane(Cmd::Comments)->hide();
}

TEST_F(Comments, WhoMayNotCommentOnlyReads) {
  openPage("<</Type/Annot/Subtype/Square/C[1 0 0]/IC[1 1 0]/Rect[40 30 60 50]/Contents(One)>>");
  GetRestrictions().SetWorkMode(WorkMode::Viewing);
  EXPECT_FALSE(CommandRouter::get().IsEnabled(Cmd::StickyNoteTool));
  EXPECT_FALSE(run(4));
  ASSERT_TRUE(run(Cmd::HandTool));
  // Selecting is allowed even when only viewing is. The selection also outlives the change of mode
  // below, where the same key then deletes without another click.
  click(at(50, 40));
  EXPECT_NE(messageOf([&] { QTest::keyClick(&view(), Qt::Key_Delete); }), "");
  EXPECT_EQ(kinds(), "Square ");
  GetRestrictions().SetWorkMode(WorkMode::Commenting);
  QTest::keyClick(&view(), Qt::Key_Delete);
  EXPECT_EQ(kinds(), "");
  GetRestrictions().SetWorkMode(WorkMode::Editing);
}

TEST_F(Comments, MarkedTextIsHighlightedAndFreedAgain) {
  openPage();
  ASSERT_TRUE(run(Cmd::TextEditTool));
  QTest::mouseDClick(view().viewport(), Qt::LeftButton, {}, at(50, 55));
  QAction* highlight = CommandRouter::get().Action(Cmd::HighlightText);
  ASSERT_TRUE(run(Cmd::HighlightText));
  ASSERT_EQ(kinds(), "Highlight ");
  const std::vector<Quad> quads = dkAnnotGetMarkedQuads(comments()[0]);
  ASSERT_EQ(quads.size(), 1u);
  EXPECT_NEAR(quads[0].p[0].x, 20, 1);
  // In Helvetica the word is about 74 points wide at size 20, so the mark runs from 20 to roughly
  // 94. The tolerance is wide, as the end depends on the widths of the font.
  EXPECT_NEAR(quads[0].p[3].x, 93, 8);
  // The action's text is brought up to date here and not by the command itself. The same action is
  // checked twice, as its name follows what it would do to the marked text.
  CommandRouter::get().UpdateAll();
  EXPECT_EQ(highlight->text(), "Remove &Highlight");
  // The words are still marked after the first run, so the command finds its own highlight and
  // takes it away.
  ASSERT_TRUE(run(Cmd::HighlightText));
  EXPECT_EQ(kinds(), "");
  CommandRouter::get().UpdateAll();
  EXPECT_EQ(highlight->text(), "&Highlight Text");
}

TEST_F(Comments, AHighlightHasItsCommandsWhereTheCaretIsInIt) {
  openPage();
  ASSERT_TRUE(run(Cmd::TextEditTool));
  QTest::mouseDClick(view().viewport(), Qt::LeftButton, {}, at(50, 55));
  ASSERT_TRUE(run(Cmd::HighlightText));
  // Otherwise the click could count as a continuation of the double click and mark text, while the
  // test needs a bare caret within the highlight.
  QTest::qWait(QApplication::doubleClickInterval() + 50);
  click(at(50, 55));
  ASSERT_TRUE(view().GetMarkedText().places.empty());
  ASSERT_TRUE(run(Cmd::HighlightNotes));
  EXPECT_TRUE(note());
  // Puts the caret back on the page after the note was opened.
  click(at(50, 55));
  ASSERT_TRUE(run(Cmd::RemoveHighlight));
  EXPECT_EQ(kinds(), "");
}

TEST_F(Comments, MarkedTextIsUnderlinedAndStruckOut) {
  openPage();
  ASSERT_TRUE(run(Cmd::TextEditTool));
  QTest::mouseDClick(view().viewport(), Qt::LeftButton, {}, at(50, 55));
  ASSERT_TRUE(run(Cmd::HighlightText));
  ASSERT_TRUE(run(Cmd::UnderlineAsComment));
  ASSERT_TRUE(run(Cmd::StrikeOutAsComment));
  EXPECT_EQ(kinds(), "Highlight Underline StrikeOut ");
  // Each mark has to bring its own appearance.
  for (const DKDict* each : comments()) EXPECT_TRUE(dkDictGetDict(each, DKN.AP)) << "other programs see it too";
  ASSERT_TRUE(run(Cmd::UnderlineAsComment));
  EXPECT_EQ(kinds(), "Highlight StrikeOut ") << "each command frees the text of its own mark";
  ASSERT_TRUE(run(Cmd::Undo));
  // The undone underline is back in its old place between the other two, not at the end.
  EXPECT_EQ(kinds(), "Highlight Underline StrikeOut ");
}

// The page's text stays out of reach there, but for marking it.
TEST_F(Comments, TextIsHighlightedInTheCommentingMode) {
  openPage();
  const QToolBar* tools = frame().Bar("AnnotBar");
  // isHidden() tells whether the bar itself was hidden, whatever the state of the windows around
  // it.
  EXPECT_TRUE(tools->isHidden());
  ASSERT_TRUE(run(Cmd::ModeCommenting));
  EXPECT_FALSE(tools->isHidden()) << "they come with the mode";
  EXPECT_TRUE(run(Cmd::TextEditTool));
  QTest::mouseDClick(view().viewport(), Qt::LeftButton, {}, at(50, 55));
  EXPECT_TRUE(run(Cmd::HighlightText));
  EXPECT_EQ(kinds(), "Highlight ");
  ASSERT_TRUE(run(Cmd::ModeEditing));
  EXPECT_TRUE(tools->isHidden());
}

TEST_F(Comments, ATipShowsWhatNoWindowDoes) {
  openPage("<</Type/Annot/Subtype/Square/C[1 0 0]/IC[1 1 0]/Rect[50 10 90 40]/Contents(Why <here>?)/T(Ada)>>");
  // Asked at a height of 20, where x = 30 is beside the square and x = 70 within it.
  const auto tip = [&](double x) { return view().GetItems().GetTip(at(x, 20)); };
  EXPECT_TRUE(tip(30).isEmpty());
  // The tip is rich text, so the angle brackets of the comment have to be escaped or they would
  // vanish as a tag.
  EXPECT_TRUE(tip(70).contains("Ada") && tip(70).contains("Why &lt;here&gt;?"));
  ASSERT_TRUE(run(Cmd::HandTool));
  click(at(70, 25));
  QTest::mouseDClick(view().viewport(), Qt::LeftButton, {}, at(70, 25));
  QTest::mouseRelease(view().viewport(), Qt::LeftButton, {}, at(70, 25));
  ASSERT_TRUE(note());
  // The open note shows the same text already.
  EXPECT_TRUE(tip(70).isEmpty());
}

TEST_F(Comments, TextBoxesAreWrittenOnThePageAndGrow) {
  openPage();
  ASSERT_TRUE(run(Cmd::TextBoxTool));
  // 100 points wide but only 10 high. The text wraps within that width, so the box keeps its top
  // at 90 and grows downwards while it is typed into.
  drag(at(20, 90), at(120, 80));
  ASSERT_EQ(kinds(), "FreeText ");
  ASSERT_TRUE(textBox());
  QTest::keyClicks(textBox(), "Please say where this comes from, and who has seen it");
  Rect rect;
  ASSERT_TRUE(dkAnnotGetRect(comments()[0], rect));
  EXPECT_NEAR(rect.top, 90, 1);
  EXPECT_NEAR(rect.width(), 100, 1);
  EXPECT_GT(rect.height(), 36);

  // A save leaves the caret where it is.
  QTest::keyClick(textBox(), Qt::Key_Home);
  ASSERT_TRUE(document().OnSaveDocument(QString::fromStdString(folder().file("typed.pdf"))));
  ASSERT_TRUE(textBox());
  QTest::keyClicks(textBox(), "now ");
  QTest::keyClick(textBox(), Qt::Key_Escape);
  EXPECT_FALSE(textBox());
  EXPECT_NE(dkAnnotGetContents(comments()[0]).find(u"now "), istr::npos);
  // The save has divided the typing: this takes back only what came after it, and the next undo
  // removes the box together with its first text.
  document().Undo();
  EXPECT_EQ(dkAnnotGetContents(comments()[0]), u"Please say where this comes from, and who has seen it");
  document().Undo();
  EXPECT_EQ(kinds(), "") << "the box and its text were one step";
}

TEST_F(Comments, ToolsForTextsTypeIntoTextBoxesToo) {
  openPage("<</Type/Annot/Subtype/FreeText/DA(/Helv 12 Tf 0 g)/Rect[20 10 120 40]/Contents(Old)>>");
  // With either tool a single click opens the box with the caret at the end, so the two rounds
  // make "Older" and then "Olderer".
  for (const int tool : {Cmd::TextEditTool, Cmd::TextBoxTool}) {
    ASSERT_TRUE(run(tool));
    click(at(70, 25));
    ASSERT_TRUE(textBox()) << tool;
    QTest::keyClicks(textBox(), "er");
    QTest::keyClick(textBox(), Qt::Key_Escape);
  }
  EXPECT_EQ(dkAnnotGetContents(comments()[0]), u"Olderer");
  ASSERT_TRUE(run(Cmd::HandTool));
  click(at(70, 25));
  EXPECT_FALSE(textBox()) << "the hand selects first";
  std::string menu;
  QObject::connect(&view(), &CTalvekSevoView::MenuWanted, [&menu](const char* name) { menu = name; });
  QContextMenuEvent event(QContextMenuEvent::Mouse, at(70, 25), view().viewport()->mapToGlobal(at(70, 25)));
  QApplication::sendEvent(view().viewport(), &event);
  // A menu that did open would keep the mouse and keys for itself, so it is closed before the test
  // goes on.
  if (QWidget* open = QApplication::activePopupWidget()) open->close();
  EXPECT_EQ(menu, "comment");
}

TEST_F(Comments, ATextBoxWithoutTextIsNone) {
  openPage("<</Type/Annot/Subtype/FreeText/DA(/Helv 12 Tf 0 g)/Rect[20 10 120 40]/Contents(Old)>>");
  ASSERT_TRUE(run(Cmd::TextBoxTool));
  click(at(20, 90));
  ASSERT_TRUE(textBox());
  // This click ends the first box, which goes because nothing was typed, and sets the next one.
  // With the one from the file that makes two again.
  click(at(150, 90));
  EXPECT_EQ(kinds(), "FreeText FreeText ") << "the first one went, the next one has come";
  QTest::keyClick(textBox(), Qt::Key_Escape);
  EXPECT_EQ(kinds(), "FreeText ");
  EXPECT_FALSE(document().IsModified());

  ASSERT_TRUE(run(Cmd::HandTool));
  click(at(70, 25));
  // Return opens the selected box for typing, which a single click of the hand does not.
  QTest::keyClick(&view(), Qt::Key_Return);
  ASSERT_TRUE(textBox());
  for (int i = 0; i < 3; ++i) QTest::keyClick(textBox(), Qt::Key_Backspace);
  // The empty text is in the comment while it is being typed. Leaving the box like this restores
  // "Old" and does not count as a change.
  EXPECT_EQ(dkAnnotGetContents(comments()[0]), u"");
  QTest::keyClick(textBox(), Qt::Key_Escape);
  EXPECT_EQ(dkAnnotGetContents(comments()[0]), u"Old");
  EXPECT_FALSE(document().IsModified());

  ASSERT_TRUE(run(Cmd::TextBoxTool));
  click(at(20, 90));
  ASSERT_TRUE(document().OnSaveDocument(QString::fromStdString(folder().file("empty.pdf"))));
  QTest::keyClick(textBox(), Qt::Key_Escape);
  EXPECT_EQ(kinds(), "FreeText ") << "a save in between changes nothing of that";

  ASSERT_TRUE(run(Cmd::HandTool));
  click(at(70, 25));
  QTest::keyClick(&view(), Qt::Key_Return);
  ASSERT_TRUE(textBox());
  for (int i = 0; i < 3; ++i) QTest::keyClick(textBox(), Qt::Key_Backspace);
  // The save happens while the text is empty, yet Escape still has to know the text from before
  // the typing began.
  ASSERT_TRUE(document().OnSaveDocument(QString::fromStdString(folder().file("emptied.pdf"))));
  QTest::keyClick(textBox(), Qt::Key_Escape);
  ASSERT_EQ(kinds(), "FreeText ");
  EXPECT_EQ(dkAnnotGetContents(comments()[0]), u"Old");
}

// Rings, a comment that is listed twice and on two pages, windows without a place, rectangles of nothing and of all.
TEST_F(Comments, DamagedOnesAreSelectedMovedAndDeletedLikeOthers) {
  PdfBuilder pdf = PdfBuilder::Page("");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 200 100]>>");
  // Object 6 is listed twice, 3 is the page itself and 99 does not exist. The popup 8 is no
  // comment, so the five that count are Text, Square, Text, Circle and Line.
  const std::string annots = "/Annots[6 0 R 7 0 R 8 0 R 6 0 R 9 0 R 3 0 R 99 0 R 10 0 R]";
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R" + annots + ">>");
  pdf.Add("<</Type/Page/Parent 2 0 R" + annots + ">>");
  // 6 and 7 answer each other, 6 is its own popup and parent, and 7 and 8 name each other as
  // popup. Whoever follows these links without a limit never comes to an end.
  pdf.Add("<</Subtype/Text/Rect[20 20 40 40]/IRT 7 0 R/Popup 6 0 R/Parent 6 0 R/Open true/Contents(Ring)>>");
  pdf.Add("<</Subtype/Square/C[1 0 0]/IC[1 0 0]/Rect[60 20 80 40]/IRT 6 0 R/Popup 8 0 R>>");
  pdf.Add("<</Subtype/Popup/Parent 8 0 R/Popup 7 0 R/Rect[0 0 0 0]/Open true>>");
  pdf.Add("<</Subtype/Circle/C[1 0 0]/IC[1 0 0]/Rect[100 40 100 40]>>");
  pdf.Add(
      "<</Subtype/Line/C[1 0 0]/L[-1e9 50 1e9 50]/Rect[-1e9 -1e9 1e9 1e9]/Popup<</Rect[1e9 1e9 2e9 2e9]/Open true>>>>");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("rings.pdf", pdf.File()))));
  view().SetZoom(2, CTalvekSevoView::Custom);
  ASSERT_TRUE(run(Cmd::Comments));
  auto* tree = frame().GetPane(Cmd::Comments)->findChild<QTreeWidget*>();
  ASSERT_TRUE(run(Cmd::HandTool));
  // One place for each kind: in the note, in the square, on the circle that has no size, and on
  // the line that runs far beyond the page.
  for (const QPoint& place : {at(25, 35), at(70, 30), at(100, 40), at(150, 50)}) {
    drag(place, place + QPoint(10, 10));
    QTest::keyClick(&view(), Qt::Key_Up);
    QTest::qWait(10);
  }
  // The first row is taken anew each time, as the list changes with each deletion. The limit of
  // ten ends the loop even if a deletion removes nothing.
  for (int i = 0; i < 10 && tree->topLevelItemCount(); ++i) {
    tree->setCurrentItem(tree->topLevelItem(0)->child(0)->child(0));
    ASSERT_TRUE(run(Cmd::DeleteComment));
  }
  EXPECT_EQ(kinds(), "");
  while (document().CanUndo()) run(Cmd::Undo);
  // After all undos the comments are back in the order of the file, the one listed twice included.
  EXPECT_EQ(kinds(), "Text Square Text Circle Line ");
  frame().GetPane(Cmd::Comments)->hide();
}

TEST_F(Comments, AnswersAreReadWithWhatTheyAnswer) {
  PdfBuilder pdf = PdfBuilder::Page("");
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Annots[5 0 R 6 0 R]>>");
  pdf.Add("<</Type/Annot/Subtype/Text/Rect[50 10 70 30]/T(Ada)/Contents(Why?)>>");
  pdf.Add("<</Type/Annot/Subtype/Text/Rect[50 10 70 30]/T(Ben)/Contents(Because)/IRT 5 0 R>>");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("answers.pdf", pdf.File()))));
  DKPage* page = dkDocGetPage(document().GetDKDoc(), 0);
  // An answer is not drawn on its own, though it has the same rectangle; of the two notes only the
  // first gives an appearance.
  EXPECT_EQ(dkPageGetAppearances(page).size(), 1U);
  const QString tip = view().GetItems().GetTip(at(60, 20));
  EXPECT_TRUE(tip.contains("Why?") && tip.contains("Ben") && tip.contains("Because")) << tip.toStdString();
  ASSERT_TRUE(run(Cmd::Comments));
  const auto* tree = frame().GetPane(Cmd::Comments)->findChild<QTreeWidget*>();
  // The search goes through all levels, so it does not matter in which group the row stands.
  EXPECT_FALSE(tree->findItems("Answer: Because", Qt::MatchExactly | Qt::MatchRecursive).isEmpty());
}

TEST_F(Comments, AreAnsweredUnderTheirText) {
  openPage("<</Type/Annot/Subtype/Text/Rect[50 10 70 30]/T(Ada)/Contents(Why?)>>");
  ASSERT_TRUE(run(Cmd::HandTool));
  click(at(53, 27));
  ASSERT_TRUE(run(Cmd::ReplyToComment));
  ASSERT_TRUE(note());
  EXPECT_EQ(note()->toPlainText(), "Why?");
  // In this order: the comment's text, the answers given so far, and the field for a new one. The
  // second stays hidden while there are none.
  const QList<QPlainTextEdit*> fields = note()->parentWidget()->findChildren<QPlainTextEdit*>();
  ASSERT_EQ(fields.size(), 3);
  QPlainTextEdit *answers = fields[1], *answer = fields[2];
  EXPECT_TRUE(answers->isHidden());
  answer->setFocus();
  QTest::keyClicks(answer, "Becau");
  QTest::qWait(10);
  // The save comes in the middle of a word. What is typed after it has to continue the same
  // answer, so there are two comments in the end and not three.
  ASSERT_TRUE(run(Cmd::Save)) << "while it is being written";
  QTest::keyClicks(answer, "se");
  QTest::keyClick(answer, Qt::Key_Return);
  EXPECT_EQ(answers->toPlainText(), QString::fromUtf8("Zoë: Because"));
  EXPECT_EQ(answer->toPlainText(), "");
  ASSERT_EQ(comments().size(), 2U);
  EXPECT_TRUE(dkAnnotIsAnswer(comments()[1]));
  EXPECT_EQ(dkAnnotGetContents(comments()[0]), u"Why?");
  // The save divides the answer into two steps, so it takes two undos until only the question is
  // left.
  ASSERT_TRUE(run(Cmd::Undo));
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(comments().size(), 1U);
}
