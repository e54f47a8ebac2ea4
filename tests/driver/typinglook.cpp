// Types into the middle of a page as users do, with real events: tells how long each key takes until it is painted, and
// keeps pictures of the window with the caret, behind what was typed, with marked text, and with a narrower frame.
//
//     typinglook FILE PAGE FOLDER
#include <QElapsedTimer>
#include <QLineEdit>
#include <QTest>
#include <algorithm>
#include <cstdio>

#include "corvan2/beginedit.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dktlplace.h"
#include "editor/text/texttool.h"
#include "tests/windows/editorwindow.h"

namespace {

class Look : public EditorWindow {
 public:
  Look() {
    SetUpTestSuite();
    SetUp();
  }
  ~Look() override { TearDown(); }
  void TestBody() override {}
  using EditorWindow::frame;
  using EditorWindow::run;
  using EditorWindow::view;
};

// In the middle of the longest story's fifth line on the page.
QPointF findPlace(DKPage* page) {
  std::vector<DKTLStory*> stories;
  if (vnkPageBeginEdit(page, stories) || stories.empty()) return {};
  const DKTLStory& longest = **std::max_element(
      stories.begin(), stories.end(), [](const auto* a, const auto* b) { return a->chars.size() < b->chars.size(); });
  std::uint32_t at = 0;
  int lines = 0;
  for (const DKTLLine& line : longest.lines) {
    if (longest.galleys[line.galley].page != page || lines++ > 4) continue;
    at = (line.first + line.end) / 2;
  }
  const DKTLCaret caret = dkTLGetCaret(longest, {at});
  const Point shown =
      dkPointTransform({(caret.foot.x + caret.head.x) / 2, (caret.foot.y + caret.head.y) / 2}, dkPageGetMatrix(page));
  return {shown.x, shown.y};
}

// The right edge of the text's frame, to the left.
void dragEdge(CTalvekSevoView& view) {
  const TextEditor& editor = dynamic_cast<TextTool&>(*view.GetTool(CTalvekSevoView::TextTool)).GetEditor();
  const TextEditor::Area& frame = editor.GetFrames()[static_cast<std::size_t>(editor.GetFrame())];
  const Quad quad = dkQuadTransform(frame.quad, dkPageGetMatrix(view.GetDKPage(frame.page)));
  const QPolygonF corners = CSevoSelectRect::ToClient(view, frame.page, quad);
  const QPoint edge(static_cast<int>(corners[2].x()), view.viewport()->height() / 2);
  QTest::mousePress(view.viewport(), Qt::LeftButton, {}, edge);
  for (int step = 0; step <= 10; ++step) QTest::mouseMove(view.viewport(), edge - QPoint(20 * step, 0));
  QTest::mouseRelease(view.viewport(), Qt::LeftButton, {}, edge - QPoint(200, 0));
}

int look(const QString& file, int index, const QString& folder) {
  Look window;
  CTalvekSevoView& view = window.view();
  window.frame().resize(1100, 1000);
  if (!window.frame().OpenFile(file)) return 1;
  window.run(3166);
  view.SetZoom(1.6, CTalvekSevoView::Custom);
  view.GoToPageIndex(index);
  const QPointF place = findPlace(view.GetCurrentDKPage());
  if (place.isNull()) return 1;
  view.EnsureRectVisible(index, QRectF(place, QSizeF(1, 1)));
  QTest::qWait(700);
  const auto keep = [&](const char* name) { window.frame().grab().save(folder + u'/' + name + ".png"); };
  QTest::mouseClick(view.viewport(), Qt::LeftButton, {},
                    view.DocToClient(view.column().FromPage(index, place).toPoint()));
  keep("caret");
  std::vector<double> times;
  for (const QChar letter : QStringLiteral("Some words that are typed into the middle of this paragraph ")) {
    QElapsedTimer timer;
    timer.start();
    QTest::keyClicks(&view, letter);
    view.viewport()->repaint();
    times.push_back(static_cast<double>(timer.nsecsElapsed()) / 1e6);
  }
  QTest::qWait(800);
  keep("typed");
  for (int i = 0; i < 3; ++i) QTest::keyClick(&view, Qt::Key_Down, Qt::ShiftModifier);
  QTest::qWait(50);
  keep("marked");
  QElapsedTimer timer;
  timer.start();
  window.run(1665);
  view.viewport()->repaint();
  std::printf("bold: %.1f ms\n", static_cast<double>(timer.nsecsElapsed()) / 1e6);
  QTest::qWait(800);
  keep("bold");
  dragEdge(view);
  QTest::qWait(800);
  keep("narrowed");
  std::sort(times.begin(), times.end());
  std::printf("%zu keys: median %.1f, worst %.1f ms\n", times.size(), times[times.size() / 2], times.back());
  return 0;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 4) return std::fputs("usage: typinglook FILE PAGE FOLDER\n", stderr), 2;
  return look(QString::fromLocal8Bit(argv[1]), std::atoi(argv[2]) - 1, QString::fromLocal8Bit(argv[3]));
}
