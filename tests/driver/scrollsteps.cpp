// Scrolls through a document as a reader does, and tells for how long the window took no events.
//
//     scrollsteps FILE [PAGES [PERCENT ...]]
//
// For each zoom it lists the longest steps, with the page that was current. Counted is the processor time of the main
// thread, so that other work on the machine hardly matters.
#include <QAbstractEventDispatcher>
#include <QTest>
#include <QWheelEvent>
#include <algorithm>
#include <cstdio>
#include <ctime>
#include <string>

#include "sevo/document/document.h"
#include "sevo/view/view.h"
#include "tests/support/qtapplication.h"

namespace {

constexpr int kListed = 4;

double processorTime() {  // milliseconds
  timespec now;
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
  return static_cast<double>(now.tv_sec) * 1e3 + static_cast<double>(now.tv_nsec) / 1e6;
}

void turnWheel(CTalvekSevoView& view) {
  const QPointF middle = view.viewport()->rect().center();
  QApplication::postEvent(view.viewport(), new QWheelEvent(middle, view.viewport()->mapToGlobal(middle), {}, {0, -120},
                                                           Qt::NoButton, Qt::NoModifier, Qt::NoScrollPhase, false));
}

}  // namespace

int main(int argc, char** argv) {
  startApplication();
  QWidget window;
  window.resize(1180, 860);
  CTalvekSevoDoc document(&window);
  CTalvekSevoView view(document, &window);
  view.resize(window.size());
  QObject::connect(&document, &CTalvekSevoDoc::ContentGoing, &view, [&] { view.FreePageState(); });
  QObject::connect(&document, &CTalvekSevoDoc::ContentLoaded, &view, [&] { view.SetUpDocument(-1, 0); });
  window.show();
  if (argc < 2 || !document.OnOpenDocument(QString::fromLocal8Bit(argv[1]))) {
    std::fputs("usage: scrollsteps FILE [PAGES [PERCENT ...]]\n", stderr);
    return 1;
  }

  std::vector<std::pair<double, int>> steps;  // milliseconds and page
  double last = processorTime();
  QObject::connect(QAbstractEventDispatcher::instance(), &QAbstractEventDispatcher::awake, &view, [&] {
    const double now = processorTime();
    steps.emplace_back(now - last, view.GetCurrentPage() + 1);
    last = now;
  });
  const int pages = std::min(argc > 2 ? std::atoi(argv[2]) : 100, view.column().count());
  std::vector<int> zooms;
  for (int i = 3; i < argc; ++i) zooms.push_back(std::atoi(argv[i]));
  if (zooms.empty()) zooms = {50, 100, 200, 400};
  for (const int percent : zooms) {
    view.SetZoom(percent / 100.0 * view.logicalDpiX() / 72, CTalvekSevoView::Custom);
    view.GoToPageIndex(0);
    steps.clear();
    for (int place = -1; view.GetCurrentPage() < pages - 1 && place != view.GetScrollPosition().y();) {
      place = view.GetScrollPosition().y();
      for (int notch = 0; notch < 3; ++notch) {
        turnWheel(view);
        QTest::qWait(20);
      }
      QTest::qWait(60);  // to read
    }
    std::printf("%4d %%:", percent);
    std::sort(steps.rbegin(), steps.rend());
    for (std::size_t i = 0; i < std::min<std::size_t>(steps.size(), kListed); ++i)
      std::printf("  %.0f ms (page %d)", steps[i].first, steps[i].second);
    std::printf("\n");
    std::fflush(stdout);
  }
  document.OnCloseDocument();
}
