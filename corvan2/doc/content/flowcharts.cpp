/*
 * Finds groups of boxes with words that are connected by lines, and returns the area of each group
 * that is large enough and no table. findShapes sorts the paths of the page into lines, boxes and
 * arrow heads by their size, all on the shown page. Run then asks boxesAt which two boxes a line
 * connects, and merges their groups. Since groups are kept as indexes into `boxes_`, that list has
 * to be final before the first line is looked at.
 */
#include "corvan2/doc/content/flowcharts.h"

#include <algorithm>
#include <map>
#include <numeric>
#include <utility>

#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/tables/gridtexts.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpathgeom.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvisquery.h"

namespace {

constexpr std::size_t kMostShapes = 1000;  // more are a map or an ornament
constexpr std::size_t kFewestBoxes = 4, kFewestLines = 3;

class ChartFinder {
 public:
  ChartFinder(const VNKPage& page, const DKMatrix& shown) : page_(page), shown_(shown) {}

  std::vector<Rect> Run() {
    if (!findShapes() || boxes_.size() < kFewestBoxes || lines_.size() < kFewestLines) return {};
    std::vector<std::size_t> owners(boxes_.size());
    std::iota(owners.begin(), owners.end(), std::size_t{0});
    std::vector<std::pair<std::size_t, Rect>> joined;  // a box, and the line from it to another one
    for (const Rect& line : lines_) {
      const auto [one, other] = boxesAt(line);
      if (one == other) continue;
      joined.emplace_back(one, line);
      // Copies, since replace takes its values by reference: a reference into `owners` would
      // change while it is still compared with.
      const std::size_t from = owners[other], to = owners[one];
      std::ranges::replace(owners, from, to);
    }
    struct Chart {
      std::size_t boxes = 0, lines = 0;
      Rect box;
    };
    std::map<std::size_t, Chart> charts;
    for (std::size_t i = 0; i < boxes_.size(); ++i) {
      Chart& chart = charts[owners[i]];
      ++chart.boxes;
      chart.box = rectAddRect(chart.box, boxes_[i]);
    }
    // Counted after all merging, as the group of a box may have changed since its line was added.
    for (const auto& [box, line] : joined) {
      Chart& chart = charts[owners[box]];
      ++chart.lines;
      chart.box = rectAddRect(chart.box, line);
    }
    std::vector<Rect> found;
    for (const auto& [owner, chart] : charts)
      if (chart.boxes >= kFewestBoxes && chart.lines >= kFewestLines && !isTable(chart.box))
        found.push_back(withDrawing(chart.box));
    return found;
  }

 private:
  // Lines with corners lead to the rest of a chart, which was drawn as one picture with it.
  Rect withDrawing(const Rect& chart) const {
    // Blocks are stored in the page's main turn, so they need that turn before `shown_` to be
    // comparable with the chart.
    const DKMatrix shown = dkMatrixConcat(page_.turns[page_.mainTurn], shown_);
    for (const VNKBlock& block : page_.blocks) {
      const Rect box = dkRectTransform(block.box, shown);
      if (block.kind == VNKBlockKind::Picture && rectInsideTol(chart, box, 1)) return box;
    }
    return chart;
  }

  // Some tables draw their lines only where no ground is.
  bool isTable(const Rect& chart) const {
    return std::ranges::any_of(page_.tables, [&](const VNKTableArea& table) {
      // Five edges make four rows, four edges three columns. Smaller grids count as tables only by
      // their texts.
      constexpr std::size_t kRows = 5, kColumns = 4;  // edges of these
      const bool here = rectHasPoint(chart, rectCentre(table.box)) || rectHasPoint(table.box, rectCentre(chart));
      const bool large = table.grid.rows.size() >= kRows && table.grid.columns.size() >= kColumns;
      return here && (large || VNKGridTexts(page_, table.grid).HasNamedFigures());
    });
  }

  // False when there are too many.
  bool findShapes() {
    constexpr double kThin = 8, kShortest = 8, kNarrowest = 20;  // points: an arrow's head; lines; boxes
    constexpr double kSmallest = 2;                              // points, of an arrow's head by itself
    std::vector<Rect> words;
    for (const VNKWord& word : page_.words)
      if (!word.blank)
        words.push_back(dkRectTransform({word.base + word.size, word.left, word.base, word.right},
                                        dkMatrixConcat(page_.turns[word.turn], shown_)));
    const DKGroup* root = dkPageGetContent(page_.page)->root;
    for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
      Rect box;
      if (each->kind != DKVisualKind::Path || each->hidden || !vnkGetSeenBox(page_.page, each, box)) continue;
      box = dkRectTransform(box, shown_);
      const double low = std::min(box.width(), box.height()), high = std::max(box.width(), box.height());
      const auto isIn = [&box](const Rect& word) { return rectHasPoint(box, rectCentre(word)); };
      // A stroke of 100 by 1 is a line, and so is an arrow of 100 by 6 drawn in one piece with its
      // head. A frame of 80 by 30 is a box if the middle of a word lies in it. A triangle of 5 by
      // 6 is a head, but a square of 4 by 4 is nothing, as it may be a bullet.
      if (low < kThin && high > kShortest)
        lines_.push_back(box);
      else if (low > kThin && high > kNarrowest && std::ranges::any_of(words, isIn))
        boxes_.push_back(box);
      else if (low > kSmallest && high < kThin && !dkPathIsRectangle(static_cast<const DKPathObject*>(each)->path))
        heads_.push_back(box);
      if (lines_.size() + boxes_.size() > kMostShapes) return false;
    }
    // A frame around others is none of them, and one that is filled and then drawn is one.
    std::vector<Rect> inner;
    for (std::size_t i = 0; i < boxes_.size(); ++i) {
      // Whether box i gives way to another one that lies within it. Where two are the same within
      // a point, each lies in the other, and the lower index stays; without that test both would
      // go.
      const auto takes = [&](std::size_t other) {
        return other != i && rectInsideTol(boxes_[other], boxes_[i], 1) &&
               (other < i || !rectInsideTol(boxes_[i], boxes_[other], 1));
      };
      bool outer = false;
      for (std::size_t other = 0; other < boxes_.size() && !outer; ++other) outer = takes(other);
      if (!outer) inner.push_back(boxes_[i]);
    }
    boxes_ = std::move(inner);
    return true;
  }

  // The boxes at both ends of a line. The same one twice where it leads to none. Lines between the cells of a table run
  // on from their edges.
  std::pair<std::size_t, std::size_t> boxesAt(const Rect& line) const {
    constexpr double kTouch = 3;  // points
    constexpr std::pair<std::size_t, std::size_t> kNone{0, 0};
    const Point middle = rectCentre(line);
    const bool across = line.width() > line.height();
    const Point ends[] = {across ? Point{line.left, middle.y} : Point{middle.x, line.bottom},
                          across ? Point{line.right, middle.y} : Point{middle.x, line.top}};
    std::size_t at[] = {boxes_.size(), boxes_.size()};
    for (std::size_t i = 0; i < boxes_.size(); ++i) {
      // Grown along the line, so that a gap of up to 3 points still touches, and shrunk across it,
      // so that a line level with the box's edge misses it.
      Rect near = boxes_[i];
      if (across)
        rectGrow(near, kTouch, -kTouch);
      else
        rectGrow(near, -kTouch, kTouch);
      const bool begins = rectHasPoint(near, ends[0]), stops = rectHasPoint(near, ends[1]);
      if (begins && stops) return kNone;  // its own edge, or a line below its words
      for (const int end : {0, 1}) {
        if (!(end == 0 ? begins : stops)) continue;
        // Two boxes at one end: it can't be told which is meant, so the line is dropped.
        if (at[end] != boxes_.size()) return kNone;
        at[end] = i;
      }
    }
    // An end that touches no box may still have an arrow head between it and one, which can be
    // longer than the 3 points allowed above. This needs a box at the other end. A head that
    // reaches both ends of a short line would not tell where it points, so it doesn't count.
    for (const int end : {0, 1}) {
      const auto leadsTo = [&](const Rect& box) {
        return std::ranges::any_of(heads_, [&](Rect head) {
          rectGrow(head, kTouch, kTouch);
          return rectHasPoint(head, ends[end]) && rectOverlap(head, box) && !rectHasPoint(head, ends[1 - end]);
        });
      };
      if (at[end] == boxes_.size() && at[1 - end] < boxes_.size())
        at[end] = static_cast<std::size_t>(std::ranges::find_if(boxes_, leadsTo) - boxes_.begin());
    }
    return std::max(at[0], at[1]) == boxes_.size() ? kNone : std::pair(at[0], at[1]);
  }

  const VNKPage& page_;
  const DKMatrix& shown_;
  // On the shown page. findShapes fills them; the order of `boxes_` gives the indexes used
  // elsewhere.
  std::vector<Rect> boxes_, lines_, heads_;
};

}  // namespace

std::vector<Rect> vnkPageFindFlowCharts(const VNKPage& page, const DKMatrix& shown) {
  return ChartFinder(page, shown).Run();
}
