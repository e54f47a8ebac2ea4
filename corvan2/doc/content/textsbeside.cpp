#include "corvan2/doc/content/textsbeside.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <numeric>
#include <span>
#include <utility>
#include <vector>

#include "corvan2/doc/items/pageitems.h"
#include "corvan2/page/tree/pagetree.h"

namespace {

constexpr double kBefore = 2;                        // points from the edge of a cell to its text
constexpr double kTouch = 2;                         // points that things beside or below each other may have in common
constexpr double kMostTouch = 8, kTouchPart = 0.05;  // where these are large; of the smaller one
constexpr double kMostTight = 4, kTightPart = 0.25;  // letters of lines that are set close reach into the next one

using Numbers = std::vector<std::size_t>;  // of items, as people read them

/// Items that lie in one kid of a node, or in several that they hold together: then there is none to ask.
struct Part {
  Numbers items = {};
  const VNKNode* node = nullptr;
  Rect box = {};
};

struct Cell {
  Rect box;
  std::vector<DItem> items;
};
using Row = std::vector<Cell>;

/// An item with its place on the page, or rows that become one.
struct Placed {
  std::size_t number = 0;
  Rect box = {};
  std::vector<Row> rows = {};
};

struct Column {
  double left, right;
};

class Arranger {
 public:
  Arranger(std::span<const DItem> items, double right) : items_(items), right_(right) {}
  Arranger(std::span<const DItem> items, double right, const VNKPageTree& tree, const DKMatrix& shown)
      : items_(items), right_(right), root_(tree.root.get()), toShown_(dkMatrixConcat(tree.turn, shown)) {}

  /// `places`: of each item that stays one, by its number; else the number of all.
  std::vector<DItem> Run(Numbers& places) const {
    std::vector<Placed> arranged;
    for (std::size_t first = 0, end; first < items_.size(); first = end) {
      // Columns of running text are sections of their own.
      const bool flows = items_[first].column.count > 1;
      for (end = first + 1; end < items_.size() && (items_[end].column.count > 1) == flows;) ++end;
      Numbers own(end - first);
      std::iota(own.begin(), own.end(), first);
      if (flows)
        for (const std::size_t i : own) arranged.push_back({i, items_[i].box});
      else
        std::ranges::move(arrange(root_, own), std::back_inserter(arranged));
    }
    arranged = joinRows(std::move(arranged));
    for (const Placed& each : arranged) places.push_back(each.rows.empty() ? each.number : items_.size());
    return finish(arranged, right_);
  }

 private:
  // ---- What stands beside and below each other

  std::vector<Placed> arrange(const VNKNode* node, const Numbers& items) const {
    bool row = node && node->kind == VNKNodeKind::Row;
    std::vector<Part> parts;
    if (items.size() > 1 && node && node->kind != VNKNodeKind::Heap) parts = partsOf(*node, items);
    if (parts.size() == 1 && parts[0].node) return arrange(parts[0].node, items);
    if (parts.size() < 2 && items.size() > 1) parts = cut(items, row);
    std::vector<Placed> arranged;
    if (parts.size() < 2) {
      for (const std::size_t i : items) arranged.push_back({i, items_[i].box});
      return arranged;
    }
    if (row && isPlaced(parts)) {
      arranged.push_back({0, {}, {{}}});
      for (std::size_t i = 0; i < parts.size(); ++i) {
        const double right = i + 1 < parts.size() ? parts[i + 1].box.left - kBefore : parts[i].box.right;
        arranged[0].rows[0].push_back({parts[i].box, finish(joinRows(arrange(parts[i].node, parts[i].items)), right)});
        arranged[0].box = rectAddRect(arranged[0].box, parts[i].box);
      }
      return arranged;
    }
    for (const Part& part : parts) std::ranges::move(arrange(part.node, part.items), std::back_inserter(arranged));
    return arranged;
  }

  std::vector<Part> partsOf(const VNKNode& node, const Numbers& items) const {
    std::vector<Part> parts;
    for (const auto& kid : node.kids) parts.push_back({{}, kid.get(), dkRectTransform(kid->box, toShown_)});
    return give(items, std::move(parts), node.kind == VNKNodeKind::Row);
  }

  // By white that runs through. Texts beside each other have some of that between their paragraphs, too, but only by
  // chance where these aren't level.
  std::vector<Part> cut(const Numbers& items, bool& row) const {
    std::vector<Part> below = give(items, {}, false), beside = give(items, {}, true);
    row = beside.size() > 1 && (below.size() < 2 || !areLevel(beside));
    return row ? beside : below;
  }

  bool areLevel(const std::vector<Part>& parts) const {
    std::size_t level = 0, all = 0;
    for (std::size_t i = 1; i < parts.size(); ++i)
      for (const std::size_t item : parts[i].items) {
        ++all;
        level += std::ranges::any_of(parts[i - 1].items, [&](std::size_t other) {
          return std::fabs(items_[item].box.top - items_[other].box.top) < kTouch ||
                 std::fabs(items_[item].box.bottom - items_[other].box.bottom) < kTouch;
        });
      }
    return 5 * level >= 3 * all;
  }

  std::vector<Part> give(const Numbers& items, std::vector<Part> parts, bool row) const {
    const auto apart = [row](const Rect& a, const Rect& b) {
      return row ? std::max(a.left - b.right, b.left - a.right) : std::max(a.bottom - b.top, b.bottom - a.top);
    };
    for (const std::size_t i : items) {
      Part own{{i}, nullptr, items_[i].box};
      const auto touches = [&](const Part& part) {
        const double least =
            row ? std::min(part.box.width(), own.box.width()) : std::min(part.box.height(), own.box.height());
        const double tight = row ? 0 : std::min(kTightPart * least, kMostTight);
        return apart(part.box, own.box) < -std::max(std::clamp(kTouchPart * least, kTouch, kMostTouch), tight);
      };
      if (const auto count = std::ranges::count_if(parts, touches); count == 1) {
        Part& part = *std::ranges::find_if(parts, touches);
        part.items.push_back(i);
        part.box = rectUnion(part.box, own.box);
        continue;
      }
      int texts = 0;
      for (const Part& part : parts) {
        if (!touches(part)) continue;
        if (!part.node || part.node->HasText()) own.node = texts++ == 0 ? part.node : nullptr;
        own.items.insert(own.items.end(), part.items.begin(), part.items.end());
        own.box = rectUnion(own.box, part.box);
      }
      std::erase_if(parts, touches);
      parts.push_back(std::move(own));
    }
    std::erase_if(parts, [](const Part& part) { return part.items.empty(); });
    for (Part& part : parts) {
      std::ranges::sort(part.items);
      part.box = items_[part.items[0]].box;
      for (const std::size_t i : part.items) part.box = rectUnion(part.box, items_[i].box);
    }
    std::ranges::sort(parts, {}, [row](const Part& part) { return row ? part.box.left : -part.box.top; });
    return parts;
  }

  bool isPlaced(const std::vector<Part>& parts) const {
    for (const Part& part : parts)
      for (const std::size_t i : part.items)
        if (items_[i].turn != 0) return false;
    return std::ranges::adjacent_find(parts, [](const Part& one, const Part& next) {
             return next.box.left < one.box.right - kTouch;
           }) == parts.end();
  }

  // ---- Rows below each other whose cells make the same columns are one table

  static std::vector<Column> columnsOf(const std::vector<Row>& rows) {
    std::vector<Column> all, columns;
    for (const Row& row : rows)
      for (const Cell& cell : row) all.push_back({cell.box.left, cell.box.right});
    std::ranges::sort(all, {}, &Column::left);
    for (const Column& each : all) {
      if (columns.empty() || each.left > columns.back().right - kTouch)
        columns.push_back(each);
      else
        columns.back().right = std::max(columns.back().right, each.right);
    }
    return columns;
  }

  // Whether each cell has a column of its own.
  static bool isParted(const Row& row, const std::vector<Column>& columns) {
    return std::ranges::adjacent_find(row, [&columns](const Cell& one, const Cell& next) {
             return std::ranges::none_of(columns, [&](const Column& column) {
               return column.left > one.box.left + kTouch && column.left < next.box.left + kTouch;
             });
           }) == row.end();
  }

  static std::vector<Placed> joinRows(std::vector<Placed> list) {
    std::vector<Placed> joined;
    for (Placed& each : list) {
      if (!joined.empty() && !each.rows.empty() && !joined.back().rows.empty() &&
          joined.back().box.bottom - each.box.top < kVNKMostWhite) {
        std::vector<Row> both = joined.back().rows;
        both.insert(both.end(), each.rows.begin(), each.rows.end());
        const std::vector<Column> columns = columnsOf(both);
        if (std::ranges::all_of(both, [&](const Row& row) { return isParted(row, columns); })) {
          joined.back().rows = std::move(both);
          joined.back().box = rectUnion(joined.back().box, each.box);
          continue;
        }
      }
      joined.push_back(std::move(each));
    }
    return joined;
  }

  // ---- Items of it all

  std::vector<DItem> finish(const std::vector<Placed>& list, double right) const {
    std::vector<DItem> done;
    for (std::size_t i = 0; i < list.size(); ++i) {
      const Placed& each = list[i];
      DItem item = each.rows.empty() ? items_[each.number] : makeTable(each, right);
      const bool isLast = i + 1 == list.size();
      const double white = isLast ? 0 : std::clamp(each.box.bottom - list[i + 1].box.top, 0.0, kVNKMostWhite);
      if (auto* table = std::get_if<VNKTable>(&item.what); table && !each.rows.empty())
        table->spaceAfter = white;
      else if (auto* para = std::get_if<ParaInfo>(&item.what);
               para && !isLast && (list[i + 1].number != each.number + 1 || !list[i + 1].rows.empty()))
        para->props.spaceAfter = white;
      done.push_back(std::move(item));
    }
    return done;
  }

  // Where a column ends below each other, as prices do, and doesn't begin so, or alone at the edge, far from all
  // others. Where tabs lead to the end of a line, that begins at its left.
  static bool endsLevel(const std::vector<Row>& rows, const Column& before, const Column& column, double right) {
    double first = HUGE_VAL, last = -HUGE_VAL;  // where its texts begin
    for (const Row& row : rows)
      for (const Cell& cell : row) {
        if (cell.box.left < column.left - kTouch || cell.box.left > column.right) continue;
        const auto* para = std::get_if<ParaInfo>(&cell.items[0].what);
        const bool leads = para && para->props.tabs && !para->props.tabs->empty();
        if (cell.items.size() > 1 || !para || leads || column.right - cell.box.right > kTouch) return false;
        first = std::min(first, cell.box.left);
        last = std::max(last, cell.box.left);
      }
    const bool alone = right - column.right < kTouch && column.left - before.right > column.right - column.left;
    return last - first > kTouch || (alone && rows.size() == 1);
  }

  DItem makeTable(const Placed& placed, double right) const {
    DItem item{.page = items_.front().page, .box = placed.box};
    VNKTable table;
    table.placed = true;
    const std::vector<Column> columns = columnsOf(placed.rows);
    std::vector<double> edges;
    std::vector<bool> atEnd;
    for (std::size_t i = 0; i < columns.size(); ++i) {
      atEnd.push_back(i > 0 && endsLevel(placed.rows, columns[i - 1], columns[i], right));
      // Other fonts may be wider.
      const double white = atEnd[i] ? (columns[i].left - columns[i - 1].right) / 2 : 0;
      edges.push_back(columns[i].left - std::max(white, kBefore));
    }
    edges.push_back(std::max(right, columns.back().right + kBefore));
    for (std::size_t i = 0; i < columns.size(); ++i) table.columns.push_back(edges[i + 1] - edges[i]);
    double top = placed.box.top;
    for (const Row& row : placed.rows) {
      std::vector<VNKTableCell>& cells = table.rows.emplace_back(columns.size());
      double bottom = HUGE_VAL;
      for (const Cell& cell : row) {
        std::size_t at = columns.size() - 1;
        while (at > 0 && columns[at].left > cell.box.left + kTouch) --at;
        cells[at].box = {cell.box.top, edges[at], cell.box.bottom, edges[at + 1]};
        for (const DItem& each : cell.items) {
          DItem& own = cells[at].items.emplace_back(each);
          if (auto* para = std::get_if<ParaInfo>(&own.what); para && atEnd[at]) para->props.align = DKTLAlign::Right;
          countFrom(edges[at], columns[at].right, edges[at + 1], own);
        }
        if (auto* last = std::get_if<ParaInfo>(&cells[at].items.back().what)) last->props.spaceAfter = 0;
        bottom = std::min(bottom, cell.box.bottom);
      }
      if (placed.rows.size() > 1) {
        const std::size_t next = table.rows.size();
        double below = bottom;
        if (next < placed.rows.size()) {
          below = -HUGE_VAL;
          for (const Cell& cell : placed.rows[next]) below = std::max(below, cell.box.top);
        }
        table.heights.push_back(std::max(top - below, 0.0));
        top = below;
      }
    }
    item.what = std::move(table);
    return item;
  }

  // Indents are counted from the column of the page. `text`: where the texts of the cell end; a line alone may go on to
  // its `right`.
  static void countFrom(double left, double text, double right, DItem& item) {
    constexpr double kLines = 1.6, kSlack = 1;  // of its leading; points
    const double own = std::max(item.box.left - left - kBefore, 0.0);
    if (auto* picture = std::get_if<PictureInfo>(&item.what)) {
      picture->align = DKTLAlign::Left;
      picture->start = own;
    }
    auto* para = std::get_if<ParaInfo>(&item.what);
    if (!para) return;
    DKTLParaProps& props = para->props;
    const double behind = std::max(right - item.box.right, 0.0);
    const bool wraps = item.box.height() > kLines * props.leading;
    props.end = props.align == DKTLAlign::Right ? behind : wraps ? std::max(right - text - kSlack, 0.0) : 0;
    if (props.align == DKTLAlign::Centre || props.align == DKTLAlign::Right) {
      props.start = props.first = 0;
      if (props.align == DKTLAlign::Centre) (own > behind ? props.start : props.end) = std::fabs(own - behind);
      return;
    }
    const double more = own - std::min(props.start, props.first);
    props.start += more;
    props.first += more;
    for (std::size_t i = 0; props.tabs && i < props.tabs->size(); ++i) (*props.tabs)[i].at += more;
  }

  std::span<const DItem> items_;
  double right_;
  const VNKNode* root_ = nullptr;
  DKMatrix toShown_ = {};
};

}  // namespace

std::vector<DItem> vnkArrangeBeside(std::span<const DItem> items, double right) {
  Numbers places;
  return Arranger(items, right).Run(places);
}

void vnkItemsPlaceBeside(VNKPageItems& items) {
  if (items.size() < items.before + 2) return;
  const VNKPageTree tree = vnkPageMakeTree(items.page);
  const auto first = items.content.items.begin() + static_cast<std::ptrdiff_t>(items.before);
  const std::vector<DItem> own(std::make_move_iterator(first), std::make_move_iterator(items.content.items.end()));
  const std::vector<Point> from(items.starts.begin() + static_cast<std::ptrdiff_t>(items.before), items.starts.end());
  items.content.items.resize(items.before);
  items.starts.resize(items.before);
  Numbers places;
  std::vector<DItem> arranged = Arranger(own, items.text.right, tree, items.shown).Run(places);
  for (std::size_t i = 0; i < arranged.size(); ++i)
    items.Add(std::move(arranged[i]), places[i] < own.size() ? from[places[i]] : VNKPageItems::kNowhere);
}
