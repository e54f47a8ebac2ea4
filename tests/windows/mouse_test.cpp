// The mouse on pages as the desktop sends it: through the main window, with times, so that two quick presses are a
// double click.
#include <QClipboard>
#include <QLineEdit>
#include <QTest>

#include "commandnames.h"
#include "corvan2/page/vnkpagetext.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpagetext.h"
#include "tests/support/pdfbuilder.h"
#include "tests/windows/editorwindow.h"

// Sends presses, moves and releases to the main window instead of the viewport, so that Qt itself
// decides which of them make a double click. A test calls open() for a one-page file at zoom 2,
// chooses a tool and aims with at(), which turns page points into window places. The helpers share
// Qt Test's clock, so click() also decides how soon the next press() comes.
class Mouse : public EditorWindow {
 protected:
  void open(const char* content) {
    const PdfBuilder pdf = PdfBuilder::Page(content, "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>");
    // A test may open twice, both times as mouse.pdf, so the document shown is closed first.
    document().OnCloseDocument();
    ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("mouse.pdf", pdf.File()))));
    view().SetZoom(2, CTalvekSevoView::Custom);
    QTest::qWait(50);
  }
  QPoint at(double x, double y) {
    const QPoint place = view().DocToClient(view().column().FromPage(0, {x, y}).toPoint());
    return view().viewport()->mapTo(&frame(), place);
  }
  void press(QPoint place) { QTest::mousePress(frame().windowHandle(), Qt::LeftButton, {}, place); }
  void move(QPoint place) { QTest::mouseMove(frame().windowHandle(), place); }
  void release(QPoint place) { QTest::mouseRelease(frame().windowHandle(), Qt::LeftButton, {}, place); }
  /// The next press follows within a tenth of a second.
  void click(QPoint place) {
    press(place);
    release(place);
    // Qt Test moves its clock on by a whole double click interval after a release, to keep clicks
    // apart. Taking back all but 100 ms lets the next press pair with this one.
    QTest::lastMouseTimestamp -= QTest::mouseDoubleClickInterval - 100;
  }
  const DKVisual* last() { return dkPageGetContent(view().GetCurrentDKPage())->root->last; }
};

TEST_F(Mouse, WhatWasClickedIsDraggedAtOnce) {
  open("BT /F 20 Tf 20 50 Td (Heading) Tj ET");
  view().SetToolMode(CTalvekSevoView::ObjectTool);
  const double left = last()->bbox.left;
  click(at(50, 55));
  // Qt sees a double click here, yet going on to drag must move the text, by 80 - 50 = 30.
  press(at(50, 55));
  move(at(60, 55));
  release(at(80, 55));
  EXPECT_NEAR(last()->bbox.left, left + 30, 1);
  EXPECT_EQ(view().GetToolMode(), CTalvekSevoView::ObjectTool);
}

TEST_F(Mouse, ADoubleClickOpensATextAndTakesAWord) {
  open("BT /F 20 Tf 20 50 Td (Two words) Tj ET");
  view().SetToolMode(CTalvekSevoView::ObjectTool);
  click(at(80, 55));
  click(at(80, 55));
  ASSERT_EQ(view().GetToolMode(), CTalvekSevoView::TextTool);
  // In Helvetica at 20 points the second w ends near x = 78, so a click at 80 sets the caret
  // behind it. A selected word would have been replaced by the x.
  QTest::keyClicks(&view(), "x");
  EXPECT_TRUE(istrtoUTF8(vnkPageGetText(view().GetCurrentDKPage()).text).starts_with("Two wxords"));

  open("BT /F 20 Tf 20 50 Td (Two words) Tj ET");
  view().SetToolMode(CTalvekSevoView::TextTool);
  click(at(80, 55));
  click(at(80, 55));
  ASSERT_TRUE(run(Cmd::Copy));
  EXPECT_EQ(QApplication::clipboard()->text(), "words");
}

TEST_F(Mouse, QuickClicksZoomLikeSlowOnes) {
  open("");
  view().SetToolMode(CTalvekSevoView::ZoomTool);
  for (int i = 0; i < 4; ++i) click(at(100, 50));
  double zoom = 0;
  view().GetZoom(&zoom, nullptr);
  // Four clicks from zoom 2 give 2 * 1.5^4 = 10.125; a press swallowed by a double click would
  // leave less.
  EXPECT_NEAR(zoom, 2 * std::pow(1.5, 4), 0.01);
}

TEST_F(Mouse, ADoubleClickEndsThePath) {
  open("");
  ASSERT_TRUE(run(Cmd::PenTool));
  for (const QPoint corner : {at(20, 20), at(80, 20), at(80, 70), at(80, 70)}) click(corner);
  ASSERT_TRUE(last());
  ASSERT_EQ(last()->kind, DKVisualKind::Path);
  // The fourth press repeats the third place and ends the path without adding a point.
  EXPECT_EQ(static_cast<const DKPathObject*>(last())->path.pointCount, 3u);
}

TEST_F(Mouse, TheTextToolFollowsLinksWithCtrl) {
  PdfBuilder pdf = PdfBuilder::Page("BT /F 20 Tf 20 50 Td (Chapter) Tj ET");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 200 100]>>");
  pdf.Replace(3,
              "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont"
              "/Helvetica>>>>>>/Annots[<</Type/Annot/Subtype/Link/Rect[20 45 100 70]/Dest[5 0 R/Fit]>>]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R>>");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("links.pdf", pdf.File()))));
  view().SetZoom(2, CTalvekSevoView::Custom);
  QTest::qWait(50);
  view().SetToolMode(CTalvekSevoView::TextTool);
  const ViewTool* tool = view().GetTool(CTalvekSevoView::TextTool);
  // at() gives window places, but the tool is asked directly and takes those of the viewport.
  const QPoint place = view().viewport()->mapFrom(&frame(), at(50, 55));
  EXPECT_EQ(tool->GetCursor(place, Qt::NoModifier).shape(), Qt::IBeamCursor);
  EXPECT_EQ(tool->GetCursor(place, Qt::ControlModifier).shape(), Qt::PointingHandCursor);
  EXPECT_EQ(tool->GetTip(place), "Ctrl+click: page 2");
  QTest::mouseClick(frame().windowHandle(), Qt::LeftButton, Qt::ControlModifier, at(50, 55));
  EXPECT_EQ(view().GetCurrentPage(), 1);
  EXPECT_FALSE(view().viewport()->findChild<QLineEdit*>());
}
