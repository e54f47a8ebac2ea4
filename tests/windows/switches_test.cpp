// What the View menu paints over the pages, and what snaps to it.
#include <QAbstractButton>
#include <QDoubleSpinBox>
#include <QTest>

#include "commandnames.h"
#include "dkd/document/dkdocoptions.h"
#include "dkd/document/dkguides.h"
#include "dkd/save/dksave.h"
#include "dkd/visual/dkpagecontent.h"
#include "tests/support/pdfbuilder.h"
#include "tests/windows/editorwindow.h"
#include "utils/prefs.h"

// Switches the grid, guides, outlines and other aids on and off and checks them by the colour of
// single pixels, or by the guides and boxes kept in the document. SetUp opens a page with shapes
// at known places and waits for its first picture. Tests name places in page points, which client
// turns into viewport pixels, and at reads a fresh grab there. Some pictures are redrawn with a
// delay, so those checks wait. TearDown resets preferences that would otherwise reach the next
// test.
class Switches : public EditorWindow {
 protected:
  // 200 by 100 points: a black square, a black image, a text and a form field.
  void SetUp() override {
    EditorWindow::SetUp();
    PdfBuilder pdf = PdfBuilder::Page(
        "20 20 20 20 re f q 20 0 0 20 60 20 cm BI /W 1 /H 1 /BPC 8 /CS /G /F /AHx ID 00> EI Q BT /F 12 Tf 100 60 Td "
        "(Text) Tj ET",
        "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>");
    // Object 3 is the page; it is written anew to add the form field at 120 to 180 by 10 to 30.
    pdf.Replace(3,
                "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Contents 4 0 R/Resources<</Font<</F<</Type/Font"
                "/Subtype/Type1/BaseFont/Helvetica>>>>>>/Annots[<</Subtype/Widget/FT/Tx/Rect[120 10 180 30]>>]>>");
    ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("switches.pdf", pdf.File()))));
    view().SetZoom(3, CTalvekSevoView::Custom);
    ASSERT_TRUE(QTest::qWaitFor([&] { return at(30, 30) == QColor(Qt::black); }, 3000));
  }
  void TearDown() override {
    GetTalvekPreferences().showFields = GetTalvekPreferences().showTextBoxes = false;
    // The command is a toggle, so it is run only while the outlines are still on.
    if (GetTalvekPreferences().showOutlines) run(Cmd::Outlines);
    EditorWindow::TearDown();
  }

  QPoint client(double x, double y) { return view().DocToClient(view().column().FromPage(0, {x, y}).toPoint()); }
  QColor at(double x, double y) { return view().viewport()->grab().toImage().pixelColor(client(x, y)); }
  QString caption(int command) {
    // The captions follow the state when the router updates them, so this has to come before the
    // text is read.
    CommandRouter::get().UpdateAll();
    return CommandRouter::get().Action(command)->text();
  }
  DKPage* page() { return dkDocGetPage(document().GetDKDoc(), 0); }
};

TEST_F(Switches, TheGridIsTheDocumentsAndLiesUnderItsObjects) {
  EXPECT_EQ(caption(Cmd::ShowGrid), "Show &Grid");
  ASSERT_TRUE(run(Cmd::ShowGrid));
  EXPECT_EQ(caption(Cmd::ShowGrid), "Hide &Grid");
  // Main lines are darker than the divisions between them: 72 has a main line, 81 a paler one 9
  // points on, and 76 lies between two lines. At 27 there is a line too, but the black square
  // covers it.
  EXPECT_EQ(at(72, 50), QColor(230, 230, 230));
  EXPECT_EQ(at(81, 50), QColor(242, 242, 242));
  EXPECT_EQ(at(76, 50), QColor(Qt::white));
  EXPECT_EQ(at(27, 30), QColor(Qt::black));
  ASSERT_TRUE(run(Cmd::ShowGrid));
  EXPECT_EQ(at(72, 50), QColor(Qt::white));
  EXPECT_FALSE(document().IsModified());

  // The spacing is entered in ruler units, so points are set before 50 is typed.
  GetTalvekPreferences().rulerUnits = "Points";
  const auto refuseThenSet = [&](QDialog& dialog) {
    dialog.findChild<QDoubleSpinBox*>("divisions")->setValue(0);
    dialog.accept();
    EXPECT_TRUE(dialog.isVisible()) << "no divisions";
    dialog.findChild<QDoubleSpinBox*>("spacing")->setValue(50);
    dialog.findChild<QDoubleSpinBox*>("divisions")->setValue(2);
    dialog.accept();
  };
  answering({refuseThenSet, press(QMessageBox::Ok)}, [&] { ASSERT_TRUE(run(Cmd::GridSpacing)); });
  // A spacing of 50 with 2 divisions puts a main line at 50 and a paler one at 75. The row is 45
  // now, because y 50 would itself lie on a line.
  EXPECT_EQ(at(50, 45), QColor(230, 230, 230));
  EXPECT_EQ(at(75, 45), QColor(242, 242, 242));
}

TEST_F(Switches, GuidesComeOutOfTheRulersAndStayInTheFile) {
  // The rulers are found by their place: one 5 pixels below the view's upper edge, the other 5
  // pixels in from its left edge.
  QWidget* across = view().childAt(view().viewport()->x() + 50, 5);
  QWidget* down = view().childAt(5, view().viewport()->y() + 50);
  ASSERT_TRUE(across && down && across != down);
  const auto drag = [&](QWidget* ruler, QPoint to) {
    // The ruler gets the whole drag, so the end is given in its own coordinates although it lies
    // over the viewport.
    const QPoint end = ruler->mapFromGlobal(view().viewport()->mapToGlobal(to));
    QTest::mousePress(ruler, Qt::LeftButton, {}, {10, 10});
    QTest::mouseMove(ruler, end);
    QTest::mouseRelease(ruler, Qt::LeftButton, {}, end);
  };
  drag(down, client(90, 50));
  EXPECT_TRUE(dkPageGetGuides(page()).x.empty()) << "guides are hidden";
  ASSERT_TRUE(run(Cmd::ShowGuides));
  EXPECT_EQ(caption(Cmd::ShowGuides), "Hide G&uides");
  drag(down, client(90, 50));
  drag(across, client(90, 80));
  EXPECT_EQ(at(90, 50), QColor(149, 200, 188));
  EXPECT_EQ(at(60, 80), QColor(149, 200, 188));
  EXPECT_TRUE(document().IsModified());

  // Also when the page's objects are written anew.
  dkPageSetChanged(page());
  const std::string path = folder().file("guides.pdf");
  ASSERT_EQ(dkDocSave(document().GetDKDoc(), path), 0);
  // The changes were saved to another path by dkDocSave; the document is marked unmodified so that
  // opening the next file does not meet unsaved changes.
  dkDocSetUnmodified(document().GetDKDoc());
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(path)));
  const DKGuides guides = dkPageGetGuides(page());
  ASSERT_TRUE(guides.x.size() == 1 && guides.y.size() == 1);
  // At zoom 3 a pixel is a third of a point, so rounding to whole pixels can shift a guide by
  // about 0.17.
  EXPECT_NEAR(guides.x[0], 90, 0.2);
  EXPECT_NEAR(guides.y[0], 80, 0.2);
  EXPECT_TRUE(dkDocReadOptions(document().GetDKDoc()).showGuides);
}

TEST_F(Switches, GuidesAreMovedAndDraggedOffWithTheObjectTool) {
  ASSERT_TRUE(run(Cmd::ShowGuides));
  dkPageAddGuide(page(), {90, 0}, true);
  view().SetToolMode(CTalvekSevoView::ObjectTool);
  const auto drag = [&](QPoint from, QPoint to) {
    QTest::mousePress(view().viewport(), Qt::LeftButton, {}, from);
    QTest::mouseMove(view().viewport(), to);
    QTest::mouseRelease(view().viewport(), Qt::LeftButton, {}, to);
  };
  drag(client(90, 50), client(30, 50));
  ASSERT_EQ(dkPageGetGuides(page()).x.size(), 1u);
  EXPECT_NEAR(dkPageGetGuides(page()).x[0], 30, 0.4);
  drag(client(30, 30), client(30, 30));  // a click goes to what lies under the guide
  // The click selected the black square, which is what gets deleted; the guide that runs over it
  // stays.
  EXPECT_TRUE(CommandRouter::get().Run(Cmd::DeleteSelection));
  EXPECT_EQ(dkPageGetGuides(page()).x.size(), 1u);
  drag(client(30, 50), client(-4, 50));
  EXPECT_TRUE(dkPageGetGuides(page()).x.empty());
  // This brings back the guide that was dragged off the page; the deleted square belongs to an
  // earlier step.
  document().Undo();
  EXPECT_EQ(dkPageGetGuides(page()).x.size(), 1u);
}

TEST_F(Switches, ObjectsSnapToTheGrid) {
  ASSERT_TRUE(run(Cmd::SnapToGrid));
  view().SetToolMode(CTalvekSevoView::ObjectTool);
  const QPoint from = client(30, 30);
  QTest::mousePress(view().viewport(), Qt::LeftButton, {}, from);
  QTest::mouseMove(view().viewport(), from + QPoint(45, 0));
  QTest::mouseRelease(view().viewport(), Qt::LeftButton, {}, from + QPoint(45, 0));
  // From 20..40 by 15 to 35..55; the right edge is near 54, and the lower one near 18: each finds its own line.
  const Rect box = dkPageGetContent(page())->root->first->bbox;
  EXPECT_NEAR(box.right, 54, 0.01);
  // The drag had no vertical part, so this move is snapping alone. The lower edge at 20 is 2 from
  // the line at 18, while the upper one at 40 is 4 from 36, and the nearer one decides.
  EXPECT_NEAR(box.bottom, 18, 0.01);
}

TEST_F(Switches, PagesSnapAsTheyLie) {
  dkPageSetRotation(page(), 1);
  dkPageAddGuide(page(), {30, 0}, true);  // upright on the page as it is shown
  // After the quarter turn, adding takes the page as shown but the guides are kept in its own
  // coordinates. The upright guide is therefore found among the y values, and is removed from
  // there below.
  EXPECT_TRUE(dkPageGetGuides(page()).x.empty());
  DKDocOptions options;
  options.showGuides = true;
  dkDocWriteOptions(document().GetDKDoc(), options);
  // The point is given as the page is shown: x 33 is within 5 of the guide at 30 and moves to it,
  // while y has no guide near and stays.
  Point point{33, 77};
  EXPECT_TRUE(dkPageSnapPoint(page(), point, 5));
  EXPECT_NEAR(point.x, 30, 1e-6);
  EXPECT_NEAR(point.y, 77, 1e-6);
  dkPageRemoveGuide(page(), dkPageGetGuides(page()).y.at(0), false);
  EXPECT_TRUE(dkPageGetGuides(page()).y.empty());
}

TEST_F(Switches, OutlinesFieldsAndBoundaries) {
  const QColor white(Qt::white);
  EXPECT_EQ(at(150, 20), white);
  ASSERT_TRUE(run(Cmd::FieldShading));
  EXPECT_EQ(at(150, 20), QColor(220, 220, 255));
  // Taken after the shading and before the boundaries, so that a difference can come from the
  // frames alone.
  const QImage before = view().viewport()->grab().toImage();
  ASSERT_TRUE(run(Cmd::Boundaries));
  const auto now = [&] { return view().viewport()->grab().toImage(); };
  EXPECT_TRUE(QTest::qWaitFor([&] { return now() != before; }, 3000)) << "texts have frames";
  const QImage framed = now();
  ASSERT_TRUE(run(Cmd::NonPrintingCharacters));
  EXPECT_NE(now(), framed) << "blanks and line ends have marks";
  CommandRouter::get().UpdateAll();
  for (const int command : {Cmd::FieldShading, Cmd::Boundaries, Cmd::NonPrintingCharacters})
    EXPECT_TRUE(CommandRouter::get().Action(command)->isChecked()) << command;
  ASSERT_TRUE(run(Cmd::Outlines));
  // The old picture stays until there is a new one, in which an image is a crossed box.
  EXPECT_NE(at(30, 30), white);
  EXPECT_TRUE(QTest::qWaitFor([&] { return at(30, 30) == white; }, 3000));
  EXPECT_NE(at(70, 30), white);
  EXPECT_GT(at(70, 30).red(), 170);
  // The image box reaches from 60 to 80 and from 20 to 40. Its diagonals meet at 70, 30, so 70, 24
  // lies between them and stays white.
  EXPECT_EQ(at(70, 24), white);
  ASSERT_TRUE(run(Cmd::Outlines));
  EXPECT_TRUE(QTest::qWaitFor([&] { return at(30, 30) == QColor(Qt::black); }, 3000));
}

TEST_F(Switches, ScannedPagesArePaleWhileTheirTextIsCorrected) {
  const auto becomes = [&](const QColor& colour) {
    return QTest::qWaitFor([&] { return at(70, 30) == colour; }, 3000);
  };
  // The answer 10 leaves the image black and nothing to finish. The answer 1 starts the
  // corrections, during which black is shown as 191, three quarters of the way to white.
  answering({choose(10)}, [&] { ASSERT_TRUE(run(Cmd::StartCorrections)); });
  ASSERT_TRUE(becomes(Qt::black));
  EXPECT_FALSE(CommandRouter::get().Action(Cmd::FinishCorrections)->isEnabled());
  answering({choose(1)}, [&] { ASSERT_TRUE(run(Cmd::StartCorrections)); });
  EXPECT_TRUE(becomes(QColor(191, 191, 191)));
  ASSERT_TRUE(run(Cmd::FinishCorrections));
  EXPECT_TRUE(becomes(Qt::black));
}
