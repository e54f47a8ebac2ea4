// Compares two files in the window and scrolls through both: tells how far apart the line that leads is on both sides,
// and how long the window takes for a turn of the wheel. Keeps pictures of what people see.
//
//     comparelook FILE OTHER FOLDER [appearance]
#include <QDialogButtonBox>
#include <QPushButton>
#include <QRadioButton>
#include <QTest>
#include <QTreeWidget>
#include <QWheelEvent>
#include <algorithm>
#include <array>
#include <cstdio>
#include <ctime>

#include "corvan2/doc/compare/comparedpages.h"
#include "corvan2/doc/compare/vnkcompare.h"
#include "dkd/document/dkdoc.h"
#include "dkd/document/dkpage.h"
#include "editor/compare/comparisonview.h"
#include "editor/compare/dropfileedit.h"
#include "platform/style.h"
#include "tests/driver/editorlook.h"

namespace {

// Processor time of the calling thread, so waiting and the work of other threads do not count. A
// single value says nothing; take the difference of two from the same thread.
double milliseconds() {
  timespec time{};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return static_cast<double>(time.tv_sec) * 1e3 + static_cast<double>(time.tv_nsec) / 1e6;
}

// The height in the window of a line that both versions have, on each side, for the one nearest to where people read.
struct Step {
  int apart = 0, page = 0;
  double time = 0;
  std::array<int, 4> line = {};  ///< both pages, and both heights
};

// Sends one turn of the wheel to the canvas that leads, then looks for the common line nearest to
// where people read and measures its height on both sides. The canvas must be one of the two views
// themselves, as comparing addresses tells which side leads.
Step turnWheel(PageCanvas& canvas, const CComparisonView& other, const CTalvekSevoView& open,
               const std::vector<VNKAnchor>& anchors, DKDoc* otherDoc, DKDoc* openDoc) {
  const QPointF middle = canvas.viewport()->rect().center();
  // Qt counts 120 for a notch, so -360 is three notches downwards.
  QWheelEvent wheel(middle, canvas.viewport()->mapToGlobal(middle), {}, {0, -360}, Qt::NoButton, Qt::NoModifier,
                    Qt::NoScrollPhase, false);
  const double start = milliseconds();
  // sendEvent returns when the event has been handled, so the time covers the handling itself.
  // Painting that the view puts off until later falls outside.
  QApplication::sendEvent(canvas.viewport(), &wheel);
  Step step;
  step.time = milliseconds() - start;
  step.page = open.GetCurrentPage();
  // Takes a point of the page through the page's own matrix first, as PageRectToClient expects it
  // that way, and keeps the height alone.
  const auto heightOf = [](const PageCanvas& on, DKDoc* doc, int page, const Point& top) {
    const Point shown = dkPointTransform(top, dkPageGetMatrix(dkDocGetPage(doc, page)));
    return on.PageRectToClient(page, {shown.x, shown.y, 0, 0}).top();
  };
  // People are taken to read a third of the way down: at 600 pixels of height that is 200.
  const int read = canvas.viewport()->height() / 3;
  // An anchor must lie less than 30 pixels from the reading height on the side that leads. If none
  // does, the step keeps its zeros and so counts as 0 apart.
  int nearest = 30;  // else neither of both has a line there
  for (const VNKAnchor& each : anchors) {
    // The current page is that of the open document, so anchors far from it can be skipped when
    // that side leads. When the other side leads all are looked at.
    if (std::abs(each.page[1] - step.page) > 1 && &canvas == &open) continue;
    const int a = heightOf(other, otherDoc, each.page[0], each.top[0]);
    const int b = heightOf(open, openDoc, each.page[1], each.top[1]);
    const int off = std::abs((&canvas == &open ? b : a) - read);
    if (off >= nearest) continue;
    nearest = off;
    step.line = {each.page[0], each.page[1], a, b};
    step.apart = std::abs(a - b);
  }
  return step;
}

void scroll(PageCanvas& canvas, const CComparisonView& other, const CTalvekSevoView& open, DKDoc* otherDoc,
            const char* name) {
  DKDoc* openDoc = GetActiveDKDoc();
  // Index 0 is the other document and 1 the open one. The anchors carry pages and heights in the
  // same order, and turnWheel relies on it.
  VNKComparedPages pages[2];
  pages[0].Read(otherDoc, nullptr);
  pages[1].Read(openDoc, nullptr);
  const VNKComparison result = vnkCompareText(pages[0].GetPages(), pages[1].GetPages(), false);
  std::vector<Step> steps;
  canvas.SetScrollPosition({0, 0});
  // Turns until the position no longer changes. With stops at 0, 300 and an end at 500 there are
  // three turns, the last of which moves nothing. Starting from -1 makes the first turn happen, so
  // the list is not empty when its maximum is taken below.
  for (int place = -1; place != canvas.GetScrollPosition().y();) {
    place = canvas.GetScrollPosition().y();
    steps.push_back(turnWheel(canvas, other, open, result.anchors, otherDoc, openDoc));
  }
  // Largest distance first, so that the eight printed below are the worst.
  std::ranges::sort(steps, std::greater(), &Step::apart);
  const auto off = std::ranges::count_if(steps, [](const Step& step) { return step.apart > 3; });
  std::printf("%s leads: %zu stops, %td with the line more than 3 pixels apart:", name, steps.size(), off);
  for (std::size_t i = 0; i < std::min<std::size_t>(steps.size(), 8); ++i)
    std::printf(" %d (pages %d and %d)", steps[i].apart, steps[i].line[0] + 1, steps[i].line[1] + 1);
  std::printf("; longest turn %.1f ms\n", std::ranges::max(steps, {}, &Step::time).time);
}

}  // namespace

int main(int argc, char** argv) {
  if (argc < 4) {
    std::fputs("usage: comparelook FILE OTHER FOLDER [appearance]\n", stderr);
    return 1;
  }
  testing::InitGoogleTest();
  const QString folder = QString::fromLocal8Bit(argv[3]);
  EditorLook look;
  if (qgetenv("DOVRA_LOOKS") == "dark") applyLooks(Looks::Dark);
  look.frame().resize(1400, 900);
  if (!look.frame().OpenFile(QString::fromLocal8Bit(argv[1]))) return 1;
  const auto keep = [&](const char* name) {
    // Waiting this way runs the event loop, so that painting and other pending work can finish
    // before the picture is taken.
    QTest::qWait(600);
    look.frame().grab().save(folder + u'/' + name + ".png");
  };
  // Fills in the dialog as a user would: the second file, the kind of comparison, a picture of the
  // dialog, then OK. The picture has to come before the click that closes it.
  const auto choose = [&](QDialog& dialog) {
    dialog.findChild<CDropFileEdit*>("second")->SetPath(QString::fromLocal8Bit(argv[2]));
    dialog.findChild<QRadioButton*>(argc > 4 ? "kind.appearance" : "kind.text")->click();
    dialog.grab().save(folder + "/dialog.png");
    dialog.findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Ok)->click();
  };
  const double start = milliseconds();
  // The dialog is answered from within the command that opens it, so the answer has to be handed
  // over beforehand.
  look.answering({choose}, [&] { look.run(40419); });
  std::printf("compared in %.0f ms\n", milliseconds() - start);
  keep("compared");
  auto* other = look.frame().findChild<CComparisonView*>();
  auto* list = look.frame().GetPane(40426)->findChild<QTreeWidget*>();
  if (!other) return 1;
  // Takes the entries 3, 6 and 9 of the list as far as they exist: with 8 entries the third round
  // does not happen.
  for (int i = 1; i <= 3 && list->topLevelItemCount() > i * 3; ++i) {
    list->setCurrentItem(list->topLevelItem(i * 3)->child(0));
    keep(("change" + std::to_string(i)).c_str());
  }
  look.run(4808);
  keep("above");
  look.run(4807);
  // A copy of the other file, opened apart from the window's, for its text and page matrices. It
  // has to outlive both calls of scroll.
  std::unique_ptr<DKDoc> read;
  if (dkDocOpen(argv[2], {}, read)) return 1;
  scroll(look.view(), *other, look.view(), read.get(), "the open document");
  // The canvas alone decides who leads; both views keep their places in the call, so distances
  // mean the same in both rounds.
  scroll(*other, *other, look.view(), read.get(), "the other one");
  return 0;
}
