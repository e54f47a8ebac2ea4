// Objects that are dragged: by their handles, with keys held, and over the ground of a page.
#include <QComboBox>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QTest>

#include "commandnames.h"
#include "dkd/document/dkpage.h"
#include "dkd/visual/dkarrows.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkvispaint.h"
#include "dkd/visual/dkvisquery.h"
#include "editor/objects/transformpane.h"
#include "tests/support/pdfbuilder.h"
#include "tests/windows/editorwindow.h"
#include "utils/prefs.h"
#include "utils/valueedit.h"

namespace {

// Sends mouse and key events to a page and compares where its objects lie afterwards. A test opens
// a one-page file made from a few drawing operators, clicks or drags at places given in page
// points, and reads the boxes back from the page's content, so operators, places and results share
// one scale with y running upwards. Order matters: a handle can be pulled only once its object is
// selected, and each drag starts from where the last one left things.
class Drags : public EditorWindow {
 protected:
  void open(const char* content, int tool = CTalvekSevoView::ObjectTool) {
    document().OnCloseDocument();
    ASSERT_TRUE(
        frame().OpenFile(QString::fromStdString(folder().write("drags.pdf", PdfBuilder::Page(content).File()))));
    view().SetZoom(4, CTalvekSevoView::Custom);
    view().SetToolMode(tool);
    // Lets pending events run at the new zoom and tool before places are turned into pixels.
    QTest::qWait(50);
  }
  QPoint at(Point place) { return view().DocToClient(view().column().FromPage(0, {place.x, place.y}).toPoint()); }
  void drag(Point from, Point to, Qt::KeyboardModifiers keys = {}) {
    QTest::mousePress(view().viewport(), Qt::LeftButton, keys, at(from));
    // The only move goes half way, so the view learns the end of the drag from the release alone.
    QTest::mouseMove(view().viewport(), at({(from.x + to.x) / 2, (from.y + to.y) / 2}));
    QTest::mouseRelease(view().viewport(), Qt::LeftButton, keys, at(to));
  }
  void click(Point place, Qt::KeyboardModifiers keys = {}) {
    QTest::mouseClick(view().viewport(), Qt::LeftButton, keys, at(place));
  }
  DKGroup* root() { return dkPageGetContent(view().GetCurrentDKPage())->root; }
  /// Left, bottom, right and top of all objects, in whole points.
  std::vector<std::vector<int>> boxes() {
    std::vector<std::vector<int>> all;
    for (const DKVisual* each = root()->first; each; each = each->next) {
      const Rect& box = each->bbox;
      all.push_back({qRound(box.left), qRound(box.bottom), qRound(box.right), qRound(box.top)});
    }
    return all;
  }
  using Boxes = std::vector<std::vector<int>>;
};

}  // namespace

TEST_F(Drags, HandlesStretchAndMirror) {
  open("20 20 40 20 re f");
  click({40, 30});
  // The handle is at the middle of the right side, (20 + 40) / 2 = 30. The side goes from 60 to
  // 100, and the 5 points upwards are ignored.
  drag({60, 30}, {100, 35});
  EXPECT_EQ(boxes(), (Boxes{{20, 20, 100, 40}})) << "a side pulls one way";
  drag({100, 40}, {60, 60});
  EXPECT_EQ(boxes(), (Boxes{{20, 20, 60, 60}}));
  // Pulled from 60 to 0, the side passes the fixed one at 20, which then becomes the right edge of
  // a box from 0 to 20.
  drag({60, 40}, {0, 40});
  EXPECT_EQ(boxes(), (Boxes{{0, 20, 20, 60}})) << "past the other side";
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(boxes(), (Boxes{{20, 20, 60, 60}}));
  drag({60, 60}, {70, 70});
  EXPECT_EQ(boxes(), (Boxes{{20, 20, 70, 70}})) << "what came back is selected";
}

TEST_F(Drags, RulesStayThinWhenTheirTableIsPulledSideways) {
  open("2 w 20 20 40 20 re S");
  click({20, 30});
  // Half the line's width belongs to the box, so the handle lies at 61. The box grows from 42 to
  // 82 wide, nearly double, yet the line must stay 2 wide.
  drag({61, 30}, {101, 30});
  EXPECT_NEAR(dkVisGetLineWidth(root()->first), 2, 0.01);
}

TEST_F(Drags, SidesSlantWithTheRotateTool) {
  open("20 20 40 20 re f", CTalvekSevoView::RotateTool);
  click({40, 30});
  // The top side slides 20 to the right while the bottom stays, and the 5 upwards are dropped.
  // Point 2, the upper right corner, goes from (60, 40) to (80, 40).
  drag({40, 40}, {60, 45});
  const DKPath& path = static_cast<const DKPathObject*>(root()->first)->path;
  EXPECT_TRUE(pointsNear(path.points[0], {20, 20}, 0.01));
  EXPECT_TRUE(pointsNear(path.points[2], {80, 40}, 0.01));
}

TEST_F(Drags, AFrameIsDrawnOverTheGroundOfAPage) {
  open("1 1 0 rg 0 0 200 100 re f 0 g 20 20 20 20 re f");
  // The drag begins on the large rectangle but draws a frame from 10 to 60 both ways instead of
  // moving it. The square from 20 to 40 lies wholly inside.
  drag({60, 60}, {10, 10});
  EXPECT_EQ(boxes(), (Boxes{{0, 0, 200, 100}, {20, 20, 40, 40}})) << "the ground stays";
  ASSERT_TRUE(run(Cmd::DeleteSelection));
  EXPECT_EQ(boxes(), (Boxes{{0, 0, 200, 100}})) << "only what lies in the frame is selected";
  click({60, 60});
  ASSERT_TRUE(run(Cmd::DeleteSelection)) << "a click means the ground";
  EXPECT_EQ(boxes(), Boxes{});
}

TEST_F(Drags, CtrlLeavesTheOriginalAndShiftKeepsTheDirection) {
  open("20 20 20 20 re f");
  drag({30, 30}, {60, 50}, Qt::ControlModifier);
  EXPECT_EQ(boxes(), (Boxes{{20, 20, 40, 40}, {50, 40, 70, 60}}));
  // The mouse goes 30 across and 5 up, and Shift keeps only the way across: the copy moves from 50
  // to 80 and stays at 40 in height.
  drag({60, 50}, {90, 55}, Qt::ShiftModifier);
  EXPECT_EQ(boxes(), (Boxes{{20, 20, 40, 40}, {80, 40, 100, 60}})) << "the copy is selected, and goes straight";
  ASSERT_TRUE(run(Cmd::Undo));
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(boxes(), (Boxes{{20, 20, 40, 40}}));
}

// Browsers draw the border of a picture line by line.
TEST_F(Drags, APictureTakesItsBorderAlong) {
  open(
      "q 40 0 0 40 20 20 cm BI /W 1 /H 1 /BPC 8 /CS /G ID x EI Q 19 19 42 1 re f 19 60 42 1 re f 19 20 1 40 re f "
      "60 20 1 40 re f 100 20 5 5 re f");
  // The picture moves by 20 and 10, and the four thin rectangles along its edges go with it, the
  // first from (19, 19) to (39, 29). The small square at 100 stands apart and stays.
  drag({40, 40}, {60, 50});
  EXPECT_EQ(boxes(), (Boxes{{40, 30, 80, 70},
                            {39, 29, 81, 30},
                            {39, 70, 81, 71},
                            {39, 30, 40, 70},
                            {80, 30, 81, 70},
                            {100, 20, 105, 25}}));
}

TEST_F(Drags, AltTakesWhatLiesBeneath) {
  open("10 10 80 80 re f 20 20 60 60 re f 30 30 40 40 re f");
  click({50, 50});
  // The plain click takes the top object, number 2. Each Alt click goes one lower, and from the
  // lowest back to the top. Deleting only shows which object was selected, and Undo brings it back
  // for the next round.
  for (const std::size_t expected : {1, 0, 2}) {
    click({50, 50}, Qt::AltModifier);
    const Boxes before = boxes();
    ASSERT_TRUE(run(Cmd::DeleteSelection));
    Boxes left = before;
    left.erase(left.begin() + static_cast<std::ptrdiff_t>(expected));
    EXPECT_EQ(boxes(), left) << expected;
    ASSERT_TRUE(run(Cmd::Undo));
  }
}

TEST_F(Drags, ALineHasGripsAtItsEnds) {
  open("4 w 20 50 m 120 50 l S");
  click({70, 50});
  ASSERT_TRUE(run(Cmd::LineStartTriangle));  // a triangle at the start
  drag({20, 50}, {20, 90});
  // The kind is checked before the cast below, which relies on a group whose first member is the
  // line.
  ASSERT_EQ(root()->first->kind, DKVisualKind::Group) << "the head stays";
  Point from, to;
  ASSERT_TRUE(dkVisGetLineEnds(root()->first, from, to));
  EXPECT_TRUE(pointsNear(from, {20, 90}, 0.01));
  EXPECT_TRUE(pointsNear(to, {120, 50}, 0.01));
  EXPECT_NEAR(dkVisGetLineWidth(static_cast<DKGroup*>(root()->first)->first), 4, 0.01);
}

TEST_F(Drags, ThePaletteTakesNumbersInTheUsersUnit) {
  open("20 20 40 20 re f");
  ASSERT_TRUE(run(Cmd::Transform));
  ASSERT_TRUE(run(Cmd::SelectAll));
  QWidget* pane = frame().GetPane(Cmd::Transform);
  const auto enter = [&](const char* name, const QString& text) {
    auto* box = pane->findChild<QComboBox*>(name);
    auto* field = box ? box->lineEdit() : pane->findChild<QLineEdit*>(name);
    static_cast<TransformPane*>(pane)->Refresh();
    field->setFocus();
    field->selectAll();
    QTest::keyClicks(field, text);
    QTest::keyClick(field, Qt::Key_Return);
  };
  static_cast<COriginButton*>(pane->findChild<QWidget*>("reference"))->SetPoint(7);  // lower left
  for (const char* unit : {"Inches", "Centimeters", "Millimeters", "Points", "Picas"}) {
    GetTalvekPreferences().rulerUnits = unit;
    const double points = kUnitNames[GetTalvekPreferences().GetUnitIndex()].points;
    enter("x", QString::number(36 / points));
    // Here y counts from the top: 64 on a page 100 high puts the lower edge at 36. In inches,
    // 0.888889 is typed for it.
    enter("y", QString::number(64 / points));
    enter("width", QString::number(72 / points) + " ");  // both ways
    EXPECT_EQ(boxes(), (Boxes{{36, 36, 108, 72}})) << unit;
    // The other side follows in proportion. Width 72 made 40 by 20 into 72 by 36, and height 20
    // brings 40 by 20 back, so each unit starts from the same size.
    enter("height", QString::number(20 / points));
    EXPECT_EQ(boxes(), (Boxes{{36, 36, 76, 56}})) << unit;
  }
  // The centre (56, 46) stays although the reference point is a corner, and 40 by 20 becomes 20 by
  // 40.
  enter("angle", "90");
  EXPECT_EQ(boxes(), (Boxes{{46, 26, 66, 66}})) << "about the centre";
  const auto changes = document().GetDKDoc()->changes;
  auto* field = pane->findChild<QLineEdit*>("x");
  const QString shown = field->text();
  field->setFocus();
  QTest::keyClicks(field, "12");
  QTest::keyClick(field, Qt::Key_Escape);
  EXPECT_EQ(field->text(), shown);
  enter("width", "0");
  QTest::keyClick(field, Qt::Key_Return);
  EXPECT_EQ(document().GetDKDoc()->changes, changes) << "nothing was chosen, or nothing that can be";
}

TEST_F(Drags, ACopyIsTurnedWhileTheObjectStays) {
  open("20 20 40 20 re f");
  ASSERT_TRUE(run(Cmd::SelectAll));
  answering({[](QDialog& dialog) {
              dialog.findChild<QRadioButton*>("turn.left")->click();
              dialog.findChild<QPushButton*>("copy")->click();
            }},
            [&] { EXPECT_TRUE(run(Cmd::Rotate)); });
  // The copy comes after the original and shares its centre (40, 30), so its box is 30 to 50
  // across and 10 to 50 in height.
  EXPECT_EQ(boxes(), (Boxes{{20, 20, 60, 40}, {30, 10, 50, 50}}));
}

TEST_F(Drags, TheMenuTellsTheColourBehindATextBox) {
  open("BT /F 20 Tf 20 40 Td (Text) Tj ET");
  click({30, 46});
  const auto isChecked = [](int command) { return CommandRouter::get().Action(command)->isChecked(); };
  // Black is still set when white is chosen, so the second round also shows that one replaces the
  // other.
  for (const int command : {Cmd::BackgroundBlack, Cmd::BackgroundWhite}) {
    ASSERT_TRUE(run(command));
    CommandRouter::get().UpdateAll();
    EXPECT_EQ(isChecked(Cmd::BackgroundBlack), command == Cmd::BackgroundBlack);
    EXPECT_EQ(isChecked(Cmd::BackgroundWhite), command == Cmd::BackgroundWhite);
  }
  ASSERT_TRUE(run(Cmd::BackgroundNone));
  CommandRouter::get().UpdateAll();
  EXPECT_FALSE(isChecked(Cmd::BackgroundBlack) || isChecked(Cmd::BackgroundWhite));
}

TEST_F(Drags, BordersGoAlongAndComeOff) {
  open("q 40 0 0 20 20 20 cm BI /W 1 /H 1 /BPC 8 /CS /G ID x EI Q");
  click({40, 30});
  ASSERT_TRUE(run(Cmd::Border2Pt));
  CommandRouter::get().UpdateAll();
  EXPECT_TRUE(CommandRouter::get().Action(Cmd::Border2Pt)->isChecked());
  EXPECT_FALSE(run(Cmd::BackgroundWhite)) << "a picture needs no ground";
  drag({40, 30}, {60, 50});
  EXPECT_EQ(root()->first->kind, DKVisualKind::Group);
  // Taking the border off must give back the bare picture at its new place, with its own 40 by 20
  // box and no group around it.
  ASSERT_TRUE(run(Cmd::ToggleBorder));
  EXPECT_EQ(boxes(), (Boxes{{40, 40, 80, 60}}));
  EXPECT_EQ(root()->first->kind, DKVisualKind::Image);
  ASSERT_TRUE(run(Cmd::ToggleBorder)) << "the picture is still selected";
  CommandRouter::get().UpdateAll();
  EXPECT_TRUE(CommandRouter::get().Action(Cmd::Border2Pt)->isChecked()) << "as wide as before";
}
