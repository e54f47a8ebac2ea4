// The page view, without a display: where pages lie, what zooming keeps in place, and drawing that never is in the way.
#include <gtest/gtest.h>

#include <QApplication>
#include <QScrollBar>
#include <QTest>

#include "commandnames.h"
#include "platform/busy.h"
#include "sevo/document/document.h"
#include "sevo/view/selectrect.h"
#include "sevo/view/view.h"
#include "tests/support/pdfbuilder.h"
#include "tests/support/qtapplication.h"

namespace {

// Three pages of 200 by 100 points: red, green, blue. The first has a link to the last.
PdfBuilder threePages() {
  // Objects take their numbers from the order of the Add calls: the catalogue is 1, the page tree
  // 2, the pages 3 to 5 and their contents 6 to 8. The references are written out by hand, so an
  // object put in between shifts the later ones. The pages have no MediaBox of their own and
  // inherit the one of the tree.
  PdfBuilder pdf;
  pdf.Add("<</Type/Catalog/Pages 2 0 R>>");
  pdf.Add("<</Type/Pages/Kids[3 0 R 4 0 R 5 0 R]/Count 3/MediaBox[0 0 200 100]>>");
  pdf.Add(
      "<</Type/Page/Parent 2 0 R/Contents 6 0 R/Annots[<</Type/Annot/Subtype/Link/Rect[10 10 60 40]/Dest[5 0 R/Fit]>>"
      "]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Contents 7 0 R>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Contents 8 0 R>>");
  pdf.AddStream("", "1 0 0 rg 0 0 200 100 re f");
  pdf.AddStream("", "0 1 0 rg 0 0 200 100 re f");
  pdf.AddStream("", "0 0 1 rg 0 0 200 100 re f");
  return pdf;
}

// Opens the three pages in a real view within a shown window. The members are destroyed in reverse
// order, so the view goes before the document it refers to, and both go before the window.
class ViewTest : public testing::Test {
 protected:
  static void SetUpTestSuite() { startApplication(); }

  void SetUp() override {
    window.resize(500, 400);
    view.resize(500, 400);
    // Connected before the first document is opened, so that this one too sets up the view. When a
    // test opens another document, the view drops what it holds of the old pages before it is set
    // up for the new ones.
    QObject::connect(&document, &CTalvekSevoDoc::ContentGoing, &view, [this] { view.FreePageState(); });
    QObject::connect(&document, &CTalvekSevoDoc::ContentLoaded, &view, [this] { view.SetUpDocument(-1, 0); });
    window.show();
    // A failed ASSERT in SetUp keeps the body of the test from running, so the tests can rely on
    // an open document.
    ASSERT_TRUE(document.OnOpenDocument(QString::fromStdString(folder.write("three.pdf", threePages().File()))));
  }

  // Takes a point of the page, counted from its lower left corner, through the column to the
  // viewport and reads the pixel there. The grab paints the viewport anew, so a caller that polls
  // this also asks for the drawing it waits for. The place is in widget pixels, which are those of
  // the picture at a device pixel ratio of one.
  QColor colourAt(int page, QPointF point) {
    const QPoint place = view.DocToClient(view.column().FromPage(page, point).toPoint());
    return view.viewport()->grab().toImage().pixelColor(place);
  }

  TempFolder folder;
  QWidget window;
  CTalvekSevoDoc document{&window};
  CTalvekSevoView view{document, &window};
};

}  // namespace

TEST_F(ViewTest, DrawsWhatIsVisible) {
  view.SetZoom(1, CTalvekSevoView::Custom);
  // The picture need not be there at the first paint. qWaitFor lets events run between its
  // attempts and gives up after three seconds.
  EXPECT_TRUE(QTest::qWaitFor([&] { return colourAt(0, {100, 50}) == QColor(Qt::red); }, 3000));
  view.GoToPageIndex(2);
  EXPECT_TRUE(QTest::qWaitFor([&] { return colourAt(2, {100, 50}) == QColor(Qt::blue); }, 3000));
  // At another zoom the old picture stands in at once.
  view.SetZoom(1.5, CTalvekSevoView::Custom);
  EXPECT_EQ(colourAt(2, {100, 50}), QColor(Qt::blue));
}

TEST_F(ViewTest, PagesHaveAShadowToTheRightAndBelow) {
  view.SetZoom(1, CTalvekSevoView::Custom);
  // The page is 200 points wide and a point is a pixel here, so x = 215 lies 15 pixels to the
  // right of it, beyond the shadow. The next two places are 2 pixels to the right and 2 below,
  // where y is negative because points count upwards. On the left, 3 pixels away, there is bare
  // ground.
  const int ground = colourAt(0, {215, 50}).lightness();
  EXPECT_LT(colourAt(0, {202, 50}).lightness(), ground - 20);
  EXPECT_LT(colourAt(0, {100, -2}).lightness(), ground - 20);
  EXPECT_EQ(colourAt(0, {-3, 50}).lightness(), ground);
}

TEST_F(ViewTest, FitsPagesAndKeepsPlacesWhenZooming) {
  double zoom = 0;
  // With a fitting mode the view works out the zoom itself, and the 0 is no zoom to be used.
  // GetZoom below reads what came of it.
  view.SetZoom(0, CTalvekSevoView::FitWidth);
  QTest::qWait(0);  // the scroll bar takes its room
  view.GetZoom(&zoom, nullptr);
  // The pages are 200 points wide, so zoom * 200 is their width in pixels. It has to fill the
  // viewport but for a margin on either side.
  EXPECT_NEAR(zoom * 200, view.viewport()->width() - 2 * PageColumn::kMargin, 1);
  view.SetZoom(0, CTalvekSevoView::ActualSize);
  EXPECT_DOUBLE_EQ(view.GetZoomScale(), 1);

  view.SetZoom(0, CTalvekSevoView::FitPage);
  view.SetZoom(0, CTalvekSevoView::FitWidth);
  EXPECT_GE(view.PageRectToClient(0, QRectF(0, 0, 200, 1)).top(), 0) << "its title was seen, and still is";

  view.SetZoom(8, CTalvekSevoView::Custom);
  view.SetScrollPosition({300, 900});
  // The point under the mouse is noted in page coordinates before and after the wheel turns with
  // Ctrl held. If it stays the same, the zoom went around the mouse and not around a corner of the
  // window.
  const QPoint mouse(120, 77);
  QPointF before, after;
  const int page = view.PointToPage(mouse, before);
  // Without a page under the mouse there would be no point to compare.
  ASSERT_GE(page, 0);
  // 120 is one notch of an ordinary wheel.
  QWheelEvent wheel(mouse, view.viewport()->mapToGlobal(mouse), {}, {0, 120}, Qt::NoButton, Qt::ControlModifier,
                    Qt::NoScrollPhase, false);
  QApplication::sendEvent(view.viewport(), &wheel);
  EXPECT_EQ(view.PointToPage(mouse, after), page);
  // At zoom 8 a pixel is 0.125 points, so 0.2 points allow for rounding by a pixel, but not by
  // two.
  EXPECT_NEAR(after.x(), before.x(), 0.2);
  EXPECT_NEAR(after.y(), before.y(), 0.2);
}

// The wider ones need a scroll bar, and with that the zoom would fit without one.
TEST_F(ViewTest, ASmallPageAmongWiderOnesFitsAtOneZoom) {
  PdfBuilder pdf = threePages();
  // The first page gets a MediaBox of its own, 150 points wide, while the other two keep the 200
  // they inherit.
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 6 0 R/MediaBox[0 0 150 100]>>");
  ASSERT_TRUE(document.OnOpenDocument(QString::fromStdString(folder.write("sizes.pdf", pdf.File()))));
  // Counts how often the viewport is resized. It returns false, so the events still reach the
  // viewport.
  struct : QObject {
    int resized = 0;
    bool eventFilter(QObject*, QEvent* event) override {
      resized += event->type() == QEvent::Resize;
      return false;
    }
  } watcher;
  view.viewport()->installEventFilter(&watcher);
  view.SetZoom(0, CTalvekSevoView::FitPage);
  // Goes through a hundred widths, as only some of them may be critical. If the scroll bar came
  // and went in turn, each change would resize the viewport and call for another fit. Fewer than
  // eight resizes at a width show that it settles.
  for (int width = 400; width < 900; width += 5) {
    watcher.resized = 0;
    view.resize(width, 400);
    QTest::qWait(0);
    ASSERT_LT(watcher.resized, 8) << width;
  }
}

TEST_F(ViewTest, FollowsKeysLinksAndTheHand) {
  view.SetZoom(3, CTalvekSevoView::Custom);
  QTest::keyClick(&view, Qt::Key_End);
  EXPECT_EQ(view.GetCurrentPage(), 2);
  // Left turns back a page even though the page, 600 pixels wide at this zoom, is wider than the
  // window.
  QTest::keyClick(&view, Qt::Key_Left);
  EXPECT_EQ(view.GetCurrentPage(), 1);

  // The hand pulls the page along: from y = 200 up to 150 is 50 pixels, and the scroll bar has to
  // grow by just as many.
  const int scroll = view.verticalScrollBar()->value();
  QTest::mousePress(view.viewport(), Qt::LeftButton, {}, {200, 200});
  QTest::mouseMove(view.viewport(), {200, 150});
  QTest::mouseRelease(view.viewport(), Qt::LeftButton, {}, {200, 150});
  EXPECT_EQ(view.verticalScrollBar()->value(), scroll + 50);

  view.GoToPageIndex(0);
  // The link covers 10 to 60 across and 10 to 40 up, so (30, 20) is inside. Its destination is
  // object 5, the page with index 2.
  const QPoint link = view.DocToClient(view.column().FromPage(0, {30, 20}).toPoint());
  QTest::mouseClick(view.viewport(), Qt::LeftButton, {}, link);
  EXPECT_EQ(view.GetCurrentPage(), 2);
  // Following the link must have left a step in the history. The ASSERT ends the test before the
  // next line would dereference a step that is not there.
  ASSERT_TRUE(document.GetHistory().CanGoBack());
  view.ShowPlace(*document.HistoryStep(true));
  EXPECT_EQ(view.GetCurrentPage(), 0);
}

// A key that is pressed while a page is being drawn is not lost, and the document may go right afterwards.
TEST_F(ViewTest, DrawingGivesWayToInput) {
  // Sixty thousand thin lines across the page keep the drawing busy long enough to be interrupted.
  // For i = 200 the line runs from (10, 0) to (0, 100), as 200 % 190 is 10 and 1400 % 200 is 0.
  std::string heavy = "0.1 w ";
  for (int i = 0; i < 60000; ++i)
    heavy += std::to_string(i % 190) + " 0 m " + std::to_string(i * 7 % 200) + " 100 l S ";
  PdfBuilder pdf = PdfBuilder::Page(heavy);
  // PdfBuilder::Page makes objects 1 to 4, with the page tree as 2 and the page as 3, so the next
  // one added is 5. That is the empty second page, which the End key leads to.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 200 100]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R>>");
  ASSERT_TRUE(document.OnOpenDocument(QString::fromStdString(folder.write("heavy.pdf", pdf.File()))));
  view.SetZoom(4, CTalvekSevoView::Custom);
  ASSERT_EQ(view.GetCurrentPage(), 0);
  bool whileDrawing = false;
  QTimer press;
  // Looks every 2 ms whether a drawing is going on. This can be seen only because drawing lets the
  // timer run in between, which is the point of the test.
  QObject::connect(&press, &QTimer::timeout, [&] {
    if (!CBusyScope::busy()) return;  // it has not begun yet
    press.stop();
    whileDrawing = true;
    // Posted and not sent, so that it waits in the queue as a real key would. The queue takes
    // ownership of the event, hence the new.
    QApplication::postEvent(&view, new QKeyEvent(QEvent::KeyPress, Qt::Key_End, Qt::NoModifier));
  });
  press.start(2);
  EXPECT_TRUE(QTest::qWaitFor([&] { return view.GetCurrentPage() == 1; }, 3000));
  // Guards against passing for nothing: without it, a key that came after the drawing would do as
  // well.
  EXPECT_TRUE(whileDrawing);
  // Closes right after the page was turned, when drawing may still be due. The wait gives what is
  // left over a chance to run without a document, and -1 says that there is no page.
  document.OnCloseDocument();
  QTest::qWait(50);
  EXPECT_EQ(view.GetCurrentPage(), -1);
}

// A wider page elsewhere makes the column wider than the window.
TEST_F(ViewTest, WhatIsFittedIsInSight) {
  PdfBuilder pdf = PdfBuilder::Page("50 20 40 60 re f");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 200 100]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/MediaBox[0 0 900 100]>>");
  ASSERT_TRUE(document.OnOpenDocument(QString::fromStdString(folder.write("wide.pdf", pdf.File()))));
  // The operator re takes x, y, width and height just as QRectF does, so these numbers are the
  // ones in the page's content.
  const QRectF page(0, 0, 200, 100), drawn(50, 20, 40, 60);
  // The first pair names its type, and the braces after it take theirs from it.
  for (const auto& [mode, fitted] : {std::pair(CTalvekSevoView::FitPage, page),
                                     {CTalvekSevoView::FitWidth, page},
                                     {CTalvekSevoView::FitVisible, drawn}}) {
    for (const int width : {500, 300, 800}) {
      // The mode is set before the window changes its size, so the view has to fit again by itself
      // and still keep the page in sight. The widths go down and up again, so that both directions
      // are tried.
      view.SetZoom(0, mode);
      view.GoToPageIndex(0);
      view.resize(width, 400);
      const QRect place = view.PageRectToClient(0, fitted);
      EXPECT_GE(place.left(), 0) << mode << " at " << width;
      EXPECT_LE(place.right(), view.viewport()->width()) << mode << " at " << width;
    }
  }
}

TEST_F(ViewTest, PagesOfNearlyOneWidthNeedNoScrollBar) {
  PdfBuilder pdf = PdfBuilder::Page("");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 595 100]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/MediaBox[0 0 595.3 100]>>");
  ASSERT_TRUE(document.OnOpenDocument(QString::fromStdString(folder.write("near.pdf", pdf.File()))));
  view.SetZoom(0, CTalvekSevoView::FitWidth);
  // The second page is 0.3 points wider. Fitted into at most 500 pixels, 595 points have a zoom
  // below 0.85, so the difference is about a quarter of a pixel and must not call for a scroll
  // bar.
  EXPECT_EQ(view.horizontalScrollBar()->maximum(), 0);
}

// From a card to the largest sheet there is, and a page that only claims to be large.
TEST_F(ViewTest, EachPageIsFittedWhenItIsTurnedTo) {
  PdfBuilder pdf = PdfBuilder::Page("");
  // The four pages are a small one, a square of 14400 points, a strip of 30 by 3000 that is turned
  // to lie flat, and one of 1e12 points. The loop below checks the fit of the first three. The
  // last one is there to strain the layout.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R 6 0 R 7 0 R]/Count 4/MediaBox[0 0 200 100]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/MediaBox[0 0 14400 14400]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/MediaBox[0 0 30 3000]/Rotate 90>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/MediaBox[0 0 1e12 1e12]>>");
  ASSERT_TRUE(document.OnOpenDocument(QString::fromStdString(folder.write("sizes.pdf", pdf.File()))));
  view.SetZoom(0, CTalvekSevoView::FitPage);
  view.GoToPageIndex(0);
  for (int page = 0; page < 3; ++page) {
    EXPECT_EQ(view.GetCurrentPage(), page);
    const QRect place = view.PageRectToClient(page, QRectF({0, 0}, view.column().points(page)));
    EXPECT_TRUE(view.viewport()->rect().contains(place)) << page;
    // The longer side has to come to at least 369 pixels, which is 400 less 31. Without this a
    // page shrunk to a dot would pass, since it too is contained in the viewport.
    EXPECT_GE(std::max(place.width() + 31, place.height() + 31), 400) << "as large as it can be: " << page;
    // A page that is fitted whole leaves nothing to scroll, so Page Down turns to the next one,
    // and the loop checks that on its next round.
    QTest::keyClick(&view, Qt::Key_PageDown);
  }
  view.ZoomOut();
  // At zoom 32 a page of 1e12 points would be 3.2e13 pixels high, far more than a 32-bit integer
  // holds. The height of the column must not turn to zero or below.
  view.SetZoom(32, CTalvekSevoView::Custom);
  EXPECT_GT(view.column().size().height(), 0);

  // At a zoom of its own, a narrow page between wide ones is at least in sight.
  view.SetZoom(1, CTalvekSevoView::Custom);
  // Back to the corner first, so that it is GoToPageIndex that brings the page into sight,
  // sideways as well as up and down.
  view.SetScrollPosition({0, 0});
  view.GoToPageIndex(0);
  EXPECT_TRUE(view.viewport()->rect().contains(view.PageRectToClient(0, {0, 0, 200, 100})));
}

TEST_F(ViewTest, WhatTheEdgeOfTheWindowCutsIsSeenWholeAfterwards) {
  view.SetZoom(8, CTalvekSevoView::Custom);
  view.GoToPageIndex(0);
  QTest::keyClick(&view, Qt::Key_Space);
  // The scroll bar stands at 0 before the key, so its value is the step itself. The step has to be
  // more than half the height, but leave over 20 pixels of what was seen before. A line cut by the
  // lower edge is then whole at the top.
  const int step = view.verticalScrollBar()->value();
  EXPECT_GT(step, view.viewport()->height() / 2);
  EXPECT_LT(step, view.viewport()->height() - 20);
  QTest::keyClick(&view, Qt::Key_Space, Qt::ShiftModifier);
  EXPECT_EQ(view.verticalScrollBar()->value(), 0);
}

TEST_F(ViewTest, TheZoomToolShowsWhatIsMarked) {
  view.SetZoom(2, CTalvekSevoView::Custom);
  view.SetToolMode(CTalvekSevoView::ZoomTool);
  QPointF marked, shown;
  // (250, 130) is the middle of the rectangle drawn below, from (200, 110) to (300, 150). It is
  // noted in page coordinates, as it has to be in the middle of the window afterwards.
  ASSERT_EQ(view.PointToPage({250, 130}, marked), 0);
  QTest::mousePress(view.viewport(), Qt::LeftButton, {}, {200, 110});
  QTest::mouseMove(view.viewport(), {300, 150});
  QTest::mouseRelease(view.viewport(), Qt::LeftButton, {}, {300, 150});
  double zoom = 0;
  view.GetZoom(&zoom, nullptr);
  // With both ends counted, the marked area is 101 by 41 pixels. Its width is what limits the
  // zoom: a viewport 500 wide gives 2 * 500 / 101, about 9.9, whereas the height would allow
  // nearly twice that.
  EXPECT_NEAR(zoom, 2 * view.viewport()->width() / 101.0, 0.1);
  EXPECT_EQ(view.PointToPage(view.viewport()->rect().center(), shown), 0);
  EXPECT_LE((shown - marked).manhattanLength(), 1);
}

TEST_F(ViewTest, FramesGrowByTheirHandles) {
  using Grip = CSevoSelectRect::Grip;
  view.SetZoom(2, CTalvekSevoView::Custom);
  view.GoToPageIndex(0);
  // A Rect is given as top, left, bottom, right, so this one is 40 wide and 20 high. The corners
  // of a quad go from the lower left by the upper left and upper right to the lower right. A side
  // has the number of the corner it begins at: 1 is the top and 2 the right.
  const Quad upright = quadFromRect({40, 20, 20, 60});
  const Quad turned{{{60, 20}, {20, 20}, {20, 40}, {60, 40}}};  // by a quarter: its bottom is on the right
  // Top and bottom are both 20. A frame without height cannot be scaled upwards, and trying must
  // not divide by zero.
  const Quad flat = quadFromRect({20, 20, 20, 60});
  // The movement is in points, with y upwards. In "proportion counts" the frame of 40 by 20 is
  // pulled 40 to the left only. Projected onto the diagonal that makes it 1.8 times as large, 72
  // by 36, so left becomes 60 - 72 = -12 and bottom 40 - 36 = 4. In "never turned over" the right
  // side stops at 20.8, a fiftieth of the width from the left one.
  const struct {
    const char* what;
    Quad quad;
    Grip grip;
    QPointF by;
    Qt::KeyboardModifiers keys;
    Rect after;
  } cases[] = {
      {"corner", upright, {Grip::Corner, 2}, {20, 10}, {}, {50, 20, 20, 80}},
      {"corner in proportion", upright, {Grip::Corner, 2}, {20, 10}, Qt::ShiftModifier, {50, 20, 20, 80}},
      {"proportion counts", upright, {Grip::Corner, 0}, {-40, 0}, Qt::ShiftModifier, {40, -12, 4, 60}},
      {"right side", upright, {Grip::Side, 2}, {10, 7}, {}, {40, 20, 20, 70}},
      {"top", upright, {Grip::Side, 1}, {10, 7}, {}, {47, 20, 20, 60}},
      {"never turned over", upright, {Grip::Side, 2}, {-90, 0}, {}, {40, 20, 20, 20.8}},
      {"turned", turned, {Grip::Side, 1}, {-10, 5}, {}, {40, 10, 20, 60}},
      {"without height", flat, {Grip::Corner, 2}, {20, 10}, {}, {20, 20, 20, 80}},
      {"moved", upright, {Grip::Inside}, {15, 5}, {}, {45, 35, 25, 75}},
      {"moved straight", upright, {Grip::Inside}, {15, 5}, Qt::ShiftModifier, {40, 35, 20, 75}},
  };
  for (const auto& each : cases) {
    CSevoSelectRect rect;
    rect.SetUp(0, each.quad, CSevoSelectRect::All);
    // The drag begins inside the frame and not at the handle, because it is the distance moved
    // that counts. Begin takes a place in the column, but Follow one in the window.
    const QPoint from = view.column().FromPage(0, {40, 30}).toPoint();
    rect.Begin(each.grip, from);
    // At zoom 2 a point is two pixels, and y changes its sign because pixels count downwards.
    const QPoint to = view.DocToClient(from + QPoint(qRound(each.by.x() * 2), qRound(-each.by.y() * 2)));
    // Follow gives a matrix and leaves the quad alone, so the outcome is seen by applying it to
    // the quad the case began with.
    const Rect after = rectFromQuad(dkQuadTransform(each.quad, rect.Follow(view, to, each.keys)));
    EXPECT_NEAR(after.left, each.after.left, 0.5) << each.what;
    EXPECT_NEAR(after.right, each.after.right, 0.5) << each.what;
    EXPECT_NEAR(after.bottom, each.after.bottom, 0.5) << each.what;
    EXPECT_NEAR(after.top, each.after.top, 0.5) << each.what;
  }
}

// The topmost is asked first, and what it leaves alone is for those beneath.
TEST_F(ViewTest, WhatLiesOnPagesAnswersTheHand) {
  PdfBuilder pdf = PdfBuilder::Page("");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 200 100]>>");
  pdf.Replace(3,
              "<</Type/Page/Parent 2 0 R/Annots[<</Type/Annot/Subtype/Link/Rect[10 10 90 40]/Dest[5 0 R/Fit]>>"
              "<</Type/Annot/Subtype/Square/C[1 0 0]/Rect[50 10 90 40]>>]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R>>");
  ASSERT_TRUE(document.OnOpenDocument(QString::fromStdString(folder.write("items.pdf", pdf.File()))));
  view.SetZoom(2, CTalvekSevoView::Custom);
  QTest::qWait(50);
  const auto at = [&](double x, double y) { return view.DocToClient(view.column().FromPage(0, {x, y}).toPoint()); };
  PageItems& items = view.GetItems();
  // At x = 30 there is the link alone. The square begins at 50, and at 120 there is nothing, so no
  // cursor is asked for there.
  EXPECT_EQ(items.GetCursor(at(30, 20)), Qt::PointingHandCursor);
  EXPECT_FALSE(items.GetCursor(at(120, 20)));

  struct Squares : PageItemKind {
    explicit Squares(int& counter) : clicks(counter) {}
    bool Hit(const PageItem& item) const override { return item.index == 0 && item.point.x > 50 && item.point.x < 90; }
    // Takes the first click and leaves later ones alone, so that one kind shows both answers.
    bool Click(const PageItem&) override { return ++clicks == 1; }
    int& clicks;
  };
  int clicks = 0;
  items.Add(std::make_unique<Squares>(clicks));
  QTest::mouseClick(view.viewport(), Qt::LeftButton, {}, at(70, 20));
  // The link covers this place too. That the page stays the same shows that a click which was
  // taken goes no further.
  EXPECT_EQ(clicks, 1);
  EXPECT_EQ(view.GetCurrentPage(), 0);
  view.GetItems().Click(at(70, 20));
  EXPECT_EQ(view.GetCurrentPage(), 1) << "the link lies beneath";
}

// A picture that never counts as complete would be drawn for ever.
TEST_F(ViewTest, PicturesAreCompleteWhenAllThatIsSeenIsThere) {
  PagePictures pictures;
  // Returning false lets the drawing run to its end, as the first Draw shows.
  const auto goOn = [](bool) { return false; };
  DKDoc* doc = document.GetDKDoc();
  // With two device pixels a pixel, the place of this page is rounded up by one of them.
  const PagePictures::Wish rounded{0, 1.003, QRect(0, 0, 202, 102)};
  // At 1.003 the page measures 200.6 by 100.3 pixels, which rounds up to 201 by 101. The 202 by
  // 102 asked for reach a pixel further, and that strip must not count as missing.
  EXPECT_TRUE(pictures.Draw(doc, rounded, goOn));
  EXPECT_TRUE(pictures.Has(rounded));
  EXPECT_FALSE(pictures.Has({0, 2, QRect(0, 0, 400, 200)}));
  EXPECT_TRUE(pictures.Has({0, 2, QRect()})) << "it lies beside the window";
  // The page changes while it is drawn.
  const auto change = [&](bool) {
    // Clears the pictures in the middle of the drawing and then answers as goOn does. So it is the
    // clearing alone that makes Draw fail, and the outdated picture must not be kept.
    pictures.Clear();
    return false;
  };
  const PagePictures::Wish changed{1, 1, QRect(0, 0, 200, 100)};
  EXPECT_FALSE(pictures.Draw(doc, changed, change));
  EXPECT_FALSE(pictures.Has(changed));
}

// Drawing ends once everything is there.
TEST_F(ViewTest, RestsWhenAllIsDrawn) {
  struct Counter : QObject {
    bool eventFilter(QObject*, QEvent* event) override {
      count += event->type() == QEvent::Paint;
      return false;
    }
    int count = 0;
  } paints;
  view.viewport()->installEventFilter(&paints);
  // Starts counting anew and lets events run for 200 ms. The view rests when no paint event came
  // in that time. qWaitFor repeats this for up to 20 seconds, since the first rounds may still see
  // the drawing.
  const auto rests = [&] {
    paints.count = 0;
    QTest::qWait(200);
    return paints.count == 0;
  };
  EXPECT_TRUE(QTest::qWaitFor(rests, 20'000));
}

// Screen readers and the desktop's own menu bar run commands without a key or a click. Closing the document at once
// would take the page away from its drawing.
TEST_F(ViewTest, CommandsWithoutInputWaitForTheDrawing) {
  struct Target : CCmdTarget {
    explicit Target(CTalvekSevoDoc& open) : document(open) { Command(Cmd::Close, &Target::OnClose); }
    void OnClose() {
      whileDrawing = CBusyScope::busy();
      document.OnCloseDocument();
    }
    CTalvekSevoDoc& document;
    // Begins as true, so the check at the end also fails if OnClose is never called.
    bool whileDrawing = true;
  } target(document);
  CommandRouter& router = CommandRouter::get();
  // The router is shared by the tests of this process, so the commands are loaded only if no one
  // did before. Gate and route are set anew for the same reason.
  if (router.Ids().isEmpty()) router.Load(":/commands.txt");
  router.SetGate({});
  router.SetRoute([&] { return std::vector<CCmdTarget*>{&target}; });
  router.UpdateAll();
  std::string heavy;
  for (int i = 0; i < Cmd::SetSourceFolder; ++i) heavy += "0 0 200 100 re 10 10 180 80 re f* ";
  ASSERT_TRUE(
      document.OnOpenDocument(QString::fromStdString(folder.write("heavy.pdf", PdfBuilder::Page(heavy).File()))));
  bool triggeredWhileDrawing = false;
  // Triggers the action from a timer that fires within the drawing, with no key or click on the
  // way that could be held back. The command itself has to wait.
  QTimer::singleShot(30, [&] {
    triggeredWhileDrawing = CBusyScope::busy();
    router.Action(Cmd::Close)->trigger();
  });
  EXPECT_TRUE(QTest::qWaitFor([&] { return !document.GetDKDoc(); }, 3000));
  // If the drawing had ended before the 30 ms were over, the test would have shown nothing.
  EXPECT_TRUE(triggeredWhileDrawing);
  EXPECT_FALSE(target.whileDrawing);
  // The route refers to the target, which ends with this test, while the router lives on.
  router.SetRoute({});
}
