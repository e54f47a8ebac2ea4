// Writes in the middle of a page as users do, with real events: typing, formats, paragraphs, lists, tabs, pasting, a
// narrower frame and a new text box. Tells how long each step takes until it is painted, and keeps pictures of the
// window.
//
//     typinglook FILE PAGE FOLDER
#include <QLineEdit>
#include <QTest>
#include <algorithm>
#include <cstdio>
#include <ctime>
#include <functional>

#include "dkd/document/dkpage.h"
#include "editor/text/texttool.h"
#include "platform/profile.h"
#include "tests/driver/editorlook.h"
#include "tests/driver/writingplace.h"

namespace {

// The right edge of the text's frame, to the left.
void dragEdge(CTalvekSevoView& view) {
  const TextEditor& editor = dynamic_cast<TextTool&>(*view.GetTool(CTalvekSevoView::TextTool)).GetEditor();
  const TextEditor::Area& frame = editor.GetFrames()[static_cast<std::size_t>(editor.GetFrame())];
  const Quad quad = dkQuadTransform(frame.quad, dkPageGetMatrix(view.GetDKPage(frame.page)));
  const QPolygonF corners = CSevoSelectRect::ToClient(view, frame.page, quad);
  const QPoint edge = ((corners[2] + corners[3]) / 2).toPoint();
  QTest::mousePress(view.viewport(), Qt::LeftButton, {}, edge);
  for (int step = 0; step <= 10; ++step) QTest::mouseMove(view.viewport(), edge - QPoint(20 * step, 0));
  QTest::mouseRelease(view.viewport(), Qt::LeftButton, {}, edge - QPoint(200, 0));
}

// Of this thread on the processor, so that others who are at work there don't count.
double milliseconds() {
  timespec time{};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return static_cast<double>(time.tv_sec) * 1e3 + static_cast<double>(time.tv_nsec) / 1e6;
}

double timed(CTalvekSevoView& view, const std::function<void()>& step) {
  const double start = milliseconds();
  step();
  view.viewport()->repaint();
  return milliseconds() - start;
}

// In the page's right margin.
void dragNewBox(CTalvekSevoView& view, int page) {
  const DKPage* dkPage = view.GetDKPage(page);
  const QPointF edge = view.column().FromPage(page, {dkPageGetShownWidth(dkPage), dkPageGetShownHeight(dkPage) / 2});
  const QPoint from = view.DocToClient(edge.toPoint()) - QPoint(75, 0), to = from + QPoint(70, 90);
  QTest::mousePress(view.viewport(), Qt::LeftButton, {}, from);
  QTest::mouseMove(view.viewport(), (from + to) / 2);
  QTest::mouseMove(view.viewport(), to);
  QTest::mouseRelease(view.viewport(), Qt::LeftButton, {}, to);
}

int look(const QString& file, int index, const QString& folder) {
  EditorLook window;
  profile().setValue("OversetWarning/DontAskAgain", 1);  // it would wait for an answer
  CTalvekSevoView& view = window.view();
  window.frame().resize(1100, 1000);
  if (!window.frame().OpenFile(file)) return 1;
  window.run(3166);
  view.SetZoom(1.2, CTalvekSevoView::Custom);
  view.GoToPageIndex(index);
  const QPointF place = findWritingPlace(view.GetCurrentDKPage());
  if (place.isNull()) return 1;
  view.EnsureRectVisible(index, QRectF(place, QSizeF(1, 1)));
  QTest::qWait(700);
  const auto step = [&](const char* name, const std::function<void()>& act) {
    std::printf("%s: %.1f ms\n", name, timed(view, act));
    QTest::qWait(800);
    window.frame().grab().save(folder + u'/' + name + ".png");
  };
  const auto type = [&](const char* text) { QTest::keyClicks(&view, text); };
  const auto key = [&](Qt::Key key, Qt::KeyboardModifiers held = {}) { QTest::keyClick(&view, key, held); };

  step("caret", [&] {
    QTest::mouseClick(view.viewport(), Qt::LeftButton, {},
                      view.DocToClient(view.column().FromPage(index, place).toPoint()));
  });
  step("key", [&] { type("S"); });
  std::vector<double> times;
  for (const QChar letter : QStringLiteral("ome words that are typed into the middle of this paragraph "))
    times.push_back(timed(view, [&] { QTest::keyClicks(&view, letter); }));
  std::sort(times.begin(), times.end());
  std::printf("%zu more keys: median %.1f, worst %.1f ms\n", times.size(), times[times.size() / 2], times.back());
  step("typed", [] {});
  for (int i = 0; i < 3; ++i) key(Qt::Key_Down, Qt::ShiftModifier);
  step("bold", [&] { window.run(1665); });
  step("undone", [&] { window.run(57643); });
  key(Qt::Key_Left);
  step("return", [&] { key(Qt::Key_Return); });
  step("list", [&] {
    window.run(40041);
    type("First item");
    key(Qt::Key_Return);
    type("Second item");
  });
  key(Qt::Key_Return);
  key(Qt::Key_Return);
  step("tabs", [&] {
    type("One");
    key(Qt::Key_Tab);
    type("two");
    key(Qt::Key_Tab);
    type("three");
  });
  for (int i = 0; i < 3; ++i) key(Qt::Key_Up, Qt::ShiftModifier);
  window.run(57634);
  key(Qt::Key_Right);
  step("pasted", [&] { window.run(57637); });
  step("narrowed", [&] { dragEdge(view); });
  step("box", [&] {
    dragNewBox(view, index);
    type("A new box that is long enough for several lines");
  });
  step("full", [&] {  // more than the page has room for
    for (int i = 0; i < 60; ++i) type(" and some more");
  });
  return 0;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 4) return std::fputs("usage: typinglook FILE PAGE FOLDER\n", stderr), 2;
  return look(QString::fromLocal8Bit(argv[1]), std::atoi(argv[2]) - 1, QString::fromLocal8Bit(argv[3]));
}
