/*
 * Pairs the column that a story stands in with one beside it, as labels and values, and describes
 * both as a shared table. The constructor of ListReader collects the simple texts, lines and drawn
 * things of the page, then Run grows columns from single texts and hands pairs of them to
 * makeTable. That one gives up with nullptr when the rows don't match, when no white is left
 * before the list, when it doesn't end at an edge, or when it is the end of a wider table.
 * Distances are mostly in ems of the story's first line, and y goes up, so a top is greater than
 * its bottom.
 */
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
#include "corvan2/page/tree/pagetree.h"
#include "dkd/document/dkpage.h"

namespace {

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

  // Sorted, because findColumn takes entries in the order in which it reaches them, while
  // makeTable compares the bases of two columns pair by pair.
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
  // The story must have a galley and a line, which give the page and the em. Where the page isn't
  // known, or add turned the story down, own_ stays null and Run finds nothing.
  explicit ListReader(const DKTLStory& story)
      : page_(story.galleys.front().page), size_(static_cast<double>(story.lines.front().size)) {
    const VNKKnownStories& known = dkDocCache<VNKKnownStories>(page_->doc);
    const auto found = known.pages.find(page_->ref);
    if (found == known.pages.end()) return;
    for (const std::shared_ptr<DKTLStory>& each : found->second.stories) add(each);
    // The story is found by its address, so a copy of it wouldn't do. own_ and the columns point
    // into entries_, which therefore must not grow from here on.
    const auto own = std::ranges::find(entries_, &story, [](const Entry& each) { return each.story.get(); });
    if (own == entries_.end()) return;
    own_ = &*own;
    const std::shared_ptr<const VNKPage> reading = vnkPageRead(page_);
    for (const VNKLine& line : reading->lines)
      if (!line.running && dkMatrixIsIdentity(reading->turns[line.turn]))
        lines_.push_back({line.top, line.left, line.bottom, line.right});
    drawn_ = vnkPageFindDrawn(page_);
  }

  // The left edge of the own column is tried before the right one, and the first pair that makes a
  // table wins. A neighbour must share some height with the own text, but stand clear of the whole
  // own column sideways. One at the left gives the labels, one at the right the values.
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
    // Only unturned texts of this page are taken, so that their boxes can be compared without a
    // transform.
    if (galley.page != page_ || galley.running || !dkMatrixIsIdentity(galley.turn)) return;
    // Begins inside out, so that the first line replaces all four sides.
    Rect box{-HUGE_VAL, HUGE_VAL, HUGE_VAL, -HUGE_VAL};
    for (const DKTLLine& line : story->lines)
      box = {std::max(box.top, line.y + static_cast<double>(line.ascent)), std::min(box.left, line.x),
             std::min(box.bottom, line.y + static_cast<double>(line.descent)),
             std::max(box.right, line.x + line.width)};
    entries_.push_back({story, box});
  }

  // Edges are compared with the text it began from, not with the last one added, so small
  // differences can't add up down the column. With an em of 10, a text up to 8 points above or
  // below the column still joins.
  Column findColumn(const Entry& from, VNKSide side) const {
    constexpr double kApart = 0.8;  // ems between its lines
    const auto edgeOf = [side](const Entry& each) { return side == VNKSide::Left ? each.box.left : each.box.right; };
    Column column{{&from}, from.box, side};
    // Each text that joins makes the box higher and may bring one into reach that was passed over
    // before, so the search repeats until a round adds nothing.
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
    // Labels and values need as many lines as each other, two or more, with each pair of bases in
    // one row. A value of two lines beside a label of one fails here.
    if (gap < 0 || gap > kWidest * size_ || bases.size() < 2 ||
        !std::ranges::equal(bases, values.GetBases(), areOneRow))
      return nullptr;
    const Rect list = rectUnion(labels.box, values.box);
    const std::vector<VNKDrawn> card = findCard(list);
    const Rect outer = card.empty() ? list : card.front().box;
    // With a card, it is the card that needs the white before it, not the texts within.
    const double white = outer.left - findBefore(outer) - kWhite * size_;
    if (white <= 0 || !endsAtEdge(outer) || endsTable(list)) return nullptr;
    auto table = std::make_shared<VNKSharedTable>();
    // Both columns get the same white before and behind their texts. Labels from 400 to 450 and
    // values from 470 to 550 in a card that begins at 394 have a gap of 20, so 6 before and 14
    // behind, and edges at 394, 464 and 564. Without a card nothing is before, and the whole gap
    // is behind.
    table->before = list.left - outer.left;
    table->behind = gap - table->before;
    table->box = outer;
    table->box.right = list.right + table->behind;
    table->pages = {{page_, table->box.top, table->box.bottom}};
    table->edges = {outer.left, values.box.left - table->before, table->box.right};
    table->whole = {true, false};
    // The widest it may become: its width now and the white at its left that nothing needs.
    table->free = {table->box.width() + white, VNKSide::Right};
    for (const VNKDrawn& each : card) table->around.insert(each.visual);
    for (const Column* column : {&labels, &values})
      for (const Entry* each : column->entries) {
        // Taken before the cell is added, so the size is its index. The own cell has no story in
        // the table, as the caller holds that one.
        if (each == own_) table->own = table->cells.size();
        const int number = column == &values;
        table->cells.push_back({.story = each == own_ ? nullptr : each->story,
                                .page = page_,
                                .first = number,
                                .end = number + 1,
                                .needs = vnkStoryGetNeeds(*each->story),
                                .left = each->box.left,
                                .right = each->box.right,
                                .side = column->side});
      }
    return table;
  }

  // What is drawn around the list alone, with about as much white at both sides of it.
  std::vector<VNKDrawn> findCard(const Rect& list) const {
    // With an em of 10, white of 12 and 15 points at the sides is a card, 12 and 17 is not.
    // Further paths count only if they begin where the first did, as a ground and its outline do;
    // the first one gives the box.
    constexpr double kWhite = 2.5, kSame = 0.4;  // ems at most, and between both sides
    std::vector<VNKDrawn> card;
    for (const VNKDrawn& each : drawn_) {
      const double before = list.left - each.box.left, behind = each.box.right - list.right;
      if (each.visual->kind == DKVisualKind::Path && rectInside(list, each.box) && before < kWhite * size_ &&
          std::fabs(before - behind) < kSame * size_ && (card.empty() || vnkIsNear(each.box.left, card[0].box.left)))
        card.push_back(each);
    }
    return card;
  }

  // As far from the edge of the paper, or of a ground, as other texts there begin at the left; or where a wide rule
  // ends. Cells have some white beside their texts.
  bool endsAtEdge(const Rect& list) const {
    constexpr double kWide = 0.4, kPadding = 0.7;  // of the page; ems
    const auto isEdge = [&](double edge) {
      return list.right < edge + kVNKNear && list.right > edge - kPadding * size_;
    };
    // Takes the left margin of the texts in a ground as its right margin, too. On a page from 0 to
    // 600 whose texts begin at 50, the edge is at 550. The list's own lines are among these, so
    // something else has to begin farther left; in a ground without lines, left stays infinite and
    // the test fails.
    const auto mirrors = [&](const Rect& ground) {
      double left = HUGE_VAL;
      for (const Rect& line : lines_)
        if (rectInsideTol(line, ground, kVNKNear)) left = std::min(left, line.left);
      return left < list.left && isEdge(ground.right - (left - ground.left));
    };
    return mirrors(page_->cropBox) || std::ranges::any_of(drawn_, [&](const VNKDrawn& each) {
             return each.box.width() > kWide * page_->cropBox.width() &&
                    (isEdge(each.box.right) || (rectInside(list, each.box) && mirrors(each.box)));
           });
  }

  // Whether all of its rows begin farther left: columns of a table stay where they are.
  bool endsTable(const Rect& list) const {
    const VNKPageTree tree = vnkPageMakeTree(page_);
    // Stays true if no text of the tree has its centre in the list, and then no table is made. One
    // text outside such a row is enough to make it false.
    bool ends = true;
    vnkNodeForEach(*tree.root, [&](const VNKNode& node) {
      if (node.kind == VNKNodeKind::Text && rectHasPoint(list, rectCentre(node.box)))
        ends &= node.up->kind == VNKNodeKind::Row && node.up->box.left < list.left - kVNKNear;
    });
    return ends;
  }

  // The end of what stands at the left of the list.
  double findBefore(const Rect& list) const {
    double end = page_->cropBox.left;
    const auto take = [&](const Rect& box) {
      // What reaches into the list counts up to the list's left edge only. That leaves no white,
      // so makeTable refuses. Drawn things that surround the list are passed over below, as they
      // don't stand in its way.
      if (rectOverlapY(box, list) && box.left < list.left - kVNKNear)
        end = std::max(end, std::min(box.right, list.left));
    };
    for (const Rect& line : lines_) take(line);
    for (const VNKDrawn& each : drawn_)
      if (!rectInsideTol(list, each.box, kVNKNear)) take(each.box);
    return end;
  }

  DKPage* page_;
  double size_;
  std::vector<Rect> lines_;  ///< of all texts but running heads
  std::vector<VNKDrawn> drawn_;
  std::vector<Entry> entries_;
  const Entry* own_ = nullptr;
};

}  // namespace

std::shared_ptr<VNKSharedTable> vnkStoryFindListAtEdge(const DKTLStory& story) {
  return ListReader(story).Run();
}
