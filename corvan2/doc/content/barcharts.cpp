#include "corvan2/doc/content/barcharts.h"

#include <algorithm>
#include <cmath>
#include <set>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "global/ichartype.h"

namespace {

constexpr std::size_t kFewestBars = 6, kFewestLengths = 4;

// One with its bars upright is turned, so that they begin at the left.
Rect turned(const Rect& box, bool upright) {
  return upright ? Rect{box.right, box.bottom, box.left, box.top} : box;
}

struct Bars {
  Rect box;
  double thickness = 0;
  std::size_t count = 0;
};

// Bars that begin at one line, in rows of their own, and are as long as what they tell.
Bars findBars(const std::vector<Rect>& shapes) {
  Bars best;
  for (const Rect& first : shapes) {
    std::set<long> rows, lengths;
    Rect all;
    for (const Rect& bar : shapes) {
      if (!vnkIsNear(bar.left, first.left) || !vnkIsNear(bar.height(), first.height())) continue;
      rows.insert(std::lround(bar.top));
      lengths.insert(std::lround(bar.width()));
      all = rectAddRect(all, bar);
    }
    if (lengths.size() >= kFewestLengths && rows.size() >= kFewestBars && rows.size() > best.count)
      best = {all, first.height(), rows.size()};
  }
  return best;
}

class ChartFinder {
 public:
  ChartFinder(const VNKPage& page, const DKMatrix& shown) : page_(page), shown_(shown) {}

  // Empty when the column has none.
  Rect Find(const VNKColumn& column, bool upright) const {
    constexpr double kThin = 1;                // points
    constexpr std::size_t kMostShapes = 1000;  // more are a map or an ornament
    std::vector<Rect> shapes;
    for (const std::uint32_t i : column.blocks) {
      if (page_.blocks[i].kind == VNKBlockKind::Picture) continue;
      for (const DKVisual* visual : page_.blocks[i].drawn) {
        Rect box;
        if (visual->kind != DKVisualKind::Path || !vnkGetSeenBox(page_.page, visual, box)) continue;
        box = turned(dkRectTransform(box, shown_), upright);
        if (std::min(box.width(), box.height()) > kThin) shapes.push_back(box);
      }
    }
    const Bars bars = shapes.size() <= kMostShapes ? findBars(shapes) : Bars();
    if (bars.count == 0) return {};
    Rect chart = withLegend(bars, shapes);
    return takeLabels(chart, bars.count, column, upright) ? turned(chart, upright) : Rect{};
  }

 private:
  // Its signs are no higher than the bars, and stand near them.
  static Rect withLegend(const Bars& bars, const std::vector<Rect>& shapes) {
    constexpr double kHigher = 1.2, kNear = 2;  // bars
    Rect chart = bars.box;
    for (bool more = true; more;) {
      more = false;
      Rect near = chart;
      rectGrow(near, kNear * bars.thickness, kNear * bars.thickness);
      for (const Rect& shape : shapes) {
        if (shape.height() > kHigher * bars.thickness || !rectHasPoint(near, rectCentre(shape)) ||
            rectInsideTol(shape, chart, 0))
          continue;
        chart = rectUnion(chart, shape);
        more = true;
      }
    }
    return chart;
  }

  // Names stand before the bars, figures behind them. Bars without figures adorn a text, such as the skills of a CV;
  // those with many are a column of a table.
  bool takeLabels(Rect& chart, std::size_t bars, const VNKColumn& column, bool upright) const {
    constexpr std::size_t kLongest = 40;  // letters
    const Rect inner = chart;
    std::size_t figures = 0;
    for (const std::uint32_t block : column.blocks) {
      for (const std::uint32_t i : page_.blocks[block].lines) {
        const VNKLine& line = page_.lines[i];
        const DKMatrix turn = dkMatrixConcat(page_.turns[line.turn], shown_);
        const Rect box = turned(dkRectTransform({line.top, line.left, line.bottom, line.right}, turn), upright);
        const double middle = rectCentre(box).y;
        if (middle < inner.bottom || middle > inner.top) continue;
        const istr text = vnkLineText(page_, line);
        if (text.size() > kLongest) return false;
        figures += vnkHasDigit(text);
        chart = rectAddRect(chart, box);
      }
    }
    return 2 * figures > bars && figures <= 2 * bars;
  }

  const VNKPage& page_;
  const DKMatrix& shown_;
};

// Cells that are coloured for what they say, such as the duties of a week, have the lines of their table around them.
bool isTable(const VNKPage& page, const Rect& chart) {
  constexpr std::size_t kRows = 5, kColumns = 4;  // edges of these
  return std::ranges::any_of(page.tables, [&chart](const VNKTableArea& table) {
    return table.why == VNKTableArea::Ruled && table.grid.rows.size() >= kRows &&
           table.grid.columns.size() >= kColumns && rectHasPoint(table.box, rectCentre(chart));
  });
}

}  // namespace

std::vector<Rect> vnkPageFindBarCharts(const VNKPage& page, const DKMatrix& shown) {
  std::vector<Rect> charts;
  const ChartFinder finder(page, shown);
  for (const VNKColumn& column : page.columns) {
    for (const bool upright : {false, true}) {
      const Rect chart = finder.Find(column, upright);
      if (chart.width() <= 0 || isTable(page, chart)) continue;
      charts.push_back(chart);
      break;
    }
  }
  return charts;
}
