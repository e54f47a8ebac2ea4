/*
 * Measures and pictures how typing into real files looks and feels. For each file named in LOOK it
 * opens a page, clicks into the middle of a line of the longest story, types a sentence and
 * selects some text. It prints the time per key and saves pictures to be looked at. Little is
 * checked beyond opening the file and beginning to edit.
 */
#include <QElapsedTimer>
#include <QTest>
#include "corvan2/beginedit.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dktlplace.h"
#include "tests/windows/editorwindow.h"
namespace {
class Look : public EditorWindow {};
}
TEST_F(Look, AtPages) {
  const char* files = std::getenv("LOOK");
  if (!files) GTEST_SKIP();
  frame().resize(1100, 1000);
  frame().show();
  int number = 0;
  // LOOK holds entries such as "a.pdf:2 b.pdf:0", so a path may have neither spaces nor colons.
  // Without a number the page is 0.
  for (const QString& each : QString(files).split(' ')) {
    const QString file = each.section(':', 0, 0);
    const int index = each.section(':', 1, 1).toInt();
    ASSERT_TRUE(frame().OpenFile(file));
    ASSERT_TRUE(run(3166));
    view().SetZoom(1.6, CTalvekSevoView::Custom);
    view().GoToPageIndex(index);
    QTest::qWait(700);
    std::vector<DKTLStory*> stories;
    ASSERT_EQ(vnkPageBeginEdit(view().GetCurrentDKPage(), stories), 0);
    DKTLStory* longest = nullptr;
    for (auto* s : stories) if (!longest || s->chars.size() > longest->chars.size()) longest = s;
    if (!longest) continue;
    // Takes the middle of a line on this page, preferably one after the fourth. If there is none
    // that far down, the last line found counts.
    std::uint32_t at = 0;
    for (std::uint32_t i = 0; i < longest->lines.size(); ++i) {
      const auto& line = longest->lines[i];
      if (longest->galleys[line.galley].page != view().GetCurrentDKPage()) continue;
      at = (line.first + line.end) / 2;
      if (i > 3) break;
    }
    const DKTLCaret caret = dkTLGetCaret(*longest, {at});
    const Point shown = dkPointTransform({(caret.foot.x + caret.head.x) / 2, (caret.foot.y + caret.head.y) / 2}, dkPageGetMatrix(caret.page));
    view().EnsureRectVisible(index, QRectF(shown.x, shown.y, 1, 1));
    QTest::qWait(700);
    const QPoint place = view().DocToClient(view().column().FromPage(index, {shown.x, shown.y}).toPoint());
    QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, place);
    frame().grab().save(QString("/tmp/look/%1-a.png").arg(number));
    std::vector<double> times;
    for (const QChar c : QString("Some words that are typed into the middle of this paragraph ")) {
      QElapsedTimer timer;
      timer.start();
      QTest::keyClicks(&view(), c);
      // Repaints at once, so that the time includes the drawing.
      view().viewport()->repaint();
      times.push_back(timer.nsecsElapsed() / 1e6);
    }
    // Taken before sorting, which loses the order.
    const double first = times.front();
    std::sort(times.begin(), times.end());
    std::printf("%s first %.1f median %.1f worst %.1f ms\n", qPrintable(each), first, times[times.size() / 2], times.back());
    frame().grab().save(QString("/tmp/look/%1-b.png").arg(number));
    QTest::keyClick(&view(), Qt::Key_Right, Qt::ControlModifier | Qt::ShiftModifier);
    for (int i = 0; i < 3; ++i) QTest::keyClick(&view(), Qt::Key_Down, Qt::ShiftModifier);
    QTest::qWait(800);
    frame().grab().save(QString("/tmp/look/%1-c.png").arg(number));
    ++number;
  }
}
