#include "corvan2/flow/rows/listatedge.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "corvan2/flow/state/knownstories.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/readpage.h"
#include "dkd/document/dkpage.h"

namespace {

constexpr double kPixel = 0.8;  // points
constexpr VNKSide kSides[] = {VNKSide::Left, VNKSide::Right};

// One text of the page, with the lines that it has.
struct Entry {
  std::shared_ptr<DKTLStory> story;
  Rect box;
};
// Texts below each other that begin, or end, at one edge.
struct Column {
  std::vector<const Entry*> entries;
  Rect box;
  VNKSide side = VNKSide::Left;

  std::vector<double> GetBases() const {
    std::vector<double> bases;
    for (const Entry* each : entries)
      for (const DKTLLine& line : each->story->lines) bases.push_back(line.y);
    std::ranges::sort(bases);
    return bases;
  }
};

class ListReader {
 public:
  explicit ListReader(const DKTLStory& story)
      : page_(story.galleys.front().page), size_(static_cast<double>(story.lines.front().size)) {
    const VNKKnownStories& known = dkDocCache<VNKKnownStories>(page_->doc);
    const auto found = known.pages.find(page_->ref);
    if (found == known.pages.end()) return;
    for (const std::shared_ptr<DKTLStory>& each : found->second.stories) add(each);
    const auto own = std::ranges::find(entries_, &story, [](const Entry& each) { return each.story.get(); });
    if (own != entries_.end()) own_ = &*own;
  }

  std::shared_ptr<VNKSharedTable> Run() {
    if (!own_) return nullptr;
    for (const VNKSide side : kSides) {
      const Column own = findColumn(*own_, side);
      for (const Entry& beside : entries_) {
        if (!rectOverlapY(beside.box, own_->box)) continue;
        const bool before = beside.box.right < own.box.left;
        if (!before && beside.box.left < own.box.right) continue;
        for (const VNKSide other : kSides) {
          const Column column = findColumn(beside, other);
          if (const auto table = before ? makeTable(column, own) : makeTable(own, column)) return table;
        }
      }
    }
    return nullptr;
  }

 private:
  // Each of its paragraphs has one line.
  void add(const std::shared_ptr<DKTLStory>& story) {
    if (story->galleys.size() > 1 || story->lines.empty() || story->lines.size() != story->paras.size()) return;
    const DKTLGalley& galley = story->galleys.front();
    if (galley.page != page_ || galley.running || !dkMatrixIsIdentity(galley.turn)) return;
    Rect box{-HUGE_VAL, HUGE_VAL, HUGE_VAL, -HUGE_VAL};
    for (const DKTLLine& line : story->lines)
      box = {std::max(box.top, line.y + static_cast<double>(line.ascent)), std::min(box.left, line.x),
             std::min(box.bottom, line.y + static_cast<double>(line.descent)),
             std::max(box.right, line.x + line.width)};
    entries_.push_back({story, box});
  }

  Column findColumn(const Entry& from, VNKSide side) const {
    constexpr double kApart = 0.8;  // ems between its lines
    const auto edgeOf = [side](const Entry& each) { return side == VNKSide::Left ? each.box.left : each.box.right; };
    Column column{{&from}, from.box, side};
    for (bool more = true; more;) {
      more = false;
      for (const Entry& each : entries_) {
        if (!vnkIsSamePlace(edgeOf(each), edgeOf(from)) ||
            std::ranges::find(column.entries, &each) != column.entries.end() ||
            each.box.bottom > column.box.top + kApart * size_ || each.box.top < column.box.bottom - kApart * size_)
          continue;
        column.entries.push_back(&each);
        column.box = rectUnion(column.box, each.box);
        more = true;
      }
    }
    return column;
  }

  std::shared_ptr<VNKSharedTable> makeTable(const Column& labels, const Column& values) const {
    constexpr double kWidest = 2.5, kWhite = 1.5;  // ems between both, and at least before them
    const double gap = values.box.left - labels.box.right;
    const std::vector<double> bases = labels.GetBases();
    const auto areOneRow = [this](double a, double b) { return vnkIsInRow(a, b, size_); };
    if (gap < 0 || gap > kWidest * size_ || bases.size() < 2 || !endsAtEdge(values.box.right) ||
        !std::ranges::equal(bases, values.GetBases(), areOneRow))
      return nullptr;
    const double white = labels.box.left - findBefore(rectUnion(labels.box, values.box)) - kWhite * size_;
    if (white <= 0) return nullptr;
    auto table = std::make_shared<VNKSharedTable>();
    table->page = page_;
    table->box = rectUnion(labels.box, values.box);
    table->box.right += gap;
    table->behind = gap;
    table->edges = {labels.box.left, values.box.left, table->box.right};
    table->whole = {true, false};
    table->free = {table->box.width() + white, VNKSide::Right};
    for (const Column* column : {&labels, &values})
      for (const Entry* each : column->entries) {
        if (each == own_) table->own = table->cells.size();
        const int number = column == &values;
        table->cells.push_back({.story = each == own_ ? nullptr : each->story,
                                .first = number,
                                .end = number + 1,
                                .needs = vnkStoryGetNeeds(*each->story),
                                .left = each->box.left,
                                .right = each->box.right,
                                .side = column->side});
      }
    return table;
  }

  // Where a wide rule or ground ends, or as far from the paper's edge as other texts begin at the left.
  bool endsAtEdge(double right) const {
    constexpr double kWide = 0.4;  // of the page
    const Rect& paper = page_->cropBox;
    double margin = HUGE_VAL;
    const std::shared_ptr<const VNKPage> reading = vnkPageRead(page_);
    for (const VNKLine& line : reading->lines)
      if (!line.running && dkMatrixIsIdentity(reading->turns[line.turn]))
        margin = std::min(margin, line.left - paper.left);
    if (std::fabs(paper.right - margin - right) < kPixel) return true;
    return std::ranges::any_of(vnkPageFindDrawn(page_), [&](const VNKDrawn& each) {
      return each.box.width() > kWide * paper.width() && std::fabs(each.box.right - right) < kPixel;
    });
  }

  // The end of what stands at the left of the list.
  double findBefore(const Rect& list) const {
    double end = page_->cropBox.left;
    const auto take = [&](const Rect& box) {
      if (rectOverlapY(box, list) && box.left < list.left - kVNKNear)
        end = std::max(end, std::min(box.right, list.left));
    };
    const std::shared_ptr<const VNKPage> reading = vnkPageRead(page_);
    for (const VNKLine& line : reading->lines)
      if (dkMatrixIsIdentity(reading->turns[line.turn])) take({line.top, line.left, line.bottom, line.right});
    for (const VNKDrawn& each : vnkPageFindDrawn(page_))
      if (!rectInsideTol(list, each.box, kVNKNear)) take(each.box);
    return end;
  }

  DKPage* page_;
  double size_;
  std::vector<Entry> entries_;
  const Entry* own_ = nullptr;
};

}  // namespace

std::shared_ptr<VNKSharedTable> vnkStoryFindListAtEdge(const DKTLStory& story) {
  return ListReader(story).Run();
}
