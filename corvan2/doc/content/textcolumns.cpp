#include "corvan2/doc/content/textcolumns.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "corvan2/doc/items/itemtexts.h"
#include "corvan2/doc/items/pageitems.h"
#include "corvan2/doc/items/paratext.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/listsbeside.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "dkd/document/dkpage.h"
#include "global/ichartype.h"

namespace {

constexpr double kAlike = 0.12;       // of its width, by which a column may differ from those beside it
constexpr std::size_t kProse = 4;     // lines of a text that runs on, at least
constexpr double kOver = 10;          // points that a line may be too long for its list
constexpr double kWholeWidth = 0.75;  // of the text area that columns fill together

struct Column {
  Rect box;
  bool prose = false;
  std::vector<Rect> row = {};  ///< with those beside it, from left to right; none where it stands alone
};

bool areAlike(const Rect& one, const Rect& other) {
  return std::fabs(one.width() - other.width()) < kAlike * std::max(one.width(), other.width());
}

// A line between columns goes with one of them, but their white reaches from text to text.
Rect boxWithoutWall(const VNKPage& page, const VNKColumn& column) {
  Rect text, seen;
  bool wall = false;
  for (const std::uint32_t i : column.blocks) {
    const VNKBlock& block = page.blocks[i];
    for (const DKVisual* drawn : block.drawn)
      wall |= vnkGetSeenBox(page.page, drawn, seen) && seen.width() < kVNKRuleThin &&
              seen.height() > column.box.height() / 2;
    for (const std::uint32_t line : block.lines) {
      const VNKLine& each = page.lines[line];
      text = rectAddRect(text, {each.top, each.left, each.bottom, each.right});
    }
  }
  return wall && text.right > text.left ? Rect{column.box.top, text.left, column.box.bottom, text.right} : column.box;
}

// Lines may run over the edge at which most of the others end.
double rightEdge(const VNKPage& page, const VNKColumn& column, double farthest) {
  constexpr double kMany = 0.3;  // of its lines
  std::vector<double> ends;
  for (const std::uint32_t block : column.blocks)
    for (const std::uint32_t line : page.blocks[block].lines) ends.push_back(page.lines[line].right);
  std::ranges::sort(ends);
  const auto many = static_cast<std::size_t>(std::ceil(kMany * static_cast<double>(ends.size())));
  for (std::size_t i = ends.size(); i > many && many >= kProse; --i)
    if (vnkIsNear(ends[i - 1], ends[i - many])) return ends[i - 1];
  return farthest;
}

// Whether a table has a text and what stands in the next column: a song and its translation.
bool isBesideInTable(const VNKPageItems& items, const Rect& column, const Rect& text) {
  return std::ranges::any_of(items.tables, [&](const VNKTableArea& table) {
    return rectHasPoint(table.box, rectCentre(text)) &&
           (table.box.left < column.left - column.width() / 2 || table.box.right > column.right + column.width() / 2);
  });
}

std::vector<Column> readColumns(const VNKPageItems& items, const VNKPage& page) {
  std::vector<Column> columns;
  for (const VNKColumn& each : page.columns) {
    Rect box = boxWithoutWall(page, each);
    box.right = std::min(box.right, rightEdge(page, each, box.right));
    Column column{items.GetShownBox(page, box)};
    for (const std::uint32_t block : each.blocks)
      column.prose |= page.blocks[block].kind == VNKBlockKind::Text && page.blocks[block].lines.size() >= kProse &&
                      !isBesideInTable(items, column.box, items.GetShownBox(page, page.blocks[block].box));
    columns.push_back(column);
  }
  return columns;
}

// Labels beside their texts, and notes in the margin, are narrower than these.
void findRows(const VNKPageItems& items, std::vector<Column>& columns) {
  for (Column& column : columns) {
    std::vector<const Column*> row{&column};
    for (const Column& other : columns) {
      const bool beside = rectOverlapY(other.box, column.box) && areAlike(other.box, column.box);
      // Of two that stand below each other beside this one, one is of its row.
      if (beside && std::ranges::none_of(row, [&](const Column* each) { return rectOverlapX(each->box, other.box); }))
        row.push_back(&other);
    }
    double width = 0;
    for (const Column* each : row) width += each->box.width();
    if (std::ranges::count(row, true, &Column::prose) < 2 || width < kWholeWidth * items.text.width()) continue;
    for (const Column* each : row) column.row.push_back(each->box);
    std::ranges::sort(column.row, {}, &Rect::left);
  }
}

// Formulas and lists may part a column: what lies between its edges, and not above all columns, belongs to it.
void joinParts(std::vector<Column>& columns) {
  constexpr double kOver = 3;  // points
  for (Column& column : columns) {
    if (!column.row.empty()) continue;
    const auto isIn = [&](const Rect& each) {
      return column.box.left > each.left - kOver && column.box.right < each.right + kOver;
    };
    const auto whole = std::ranges::find_if(columns, [&](const Column& each) {
      return std::ranges::any_of(each.row, isIn) && each.box.top > column.box.bottom;
    });
    if (whole != columns.end()) column.row = whole->row;
  }
}

VNKTextColumn placeIn(const Column& column) {
  const std::vector<Rect>& row = column.row;
  if (row.size() < 2) return {};
  const auto number = std::ranges::count_if(row, [&](const Rect& each) { return each.left < column.box.left - 1; });
  double gap = HUGE_VAL;
  for (std::size_t i = 1; i < row.size(); ++i) gap = std::min(gap, row[i].left - row[i - 1].right);
  return {static_cast<int>(row.size()), static_cast<int>(number), column.box.left, std::max(gap, 0.0)};
}

std::vector<Column> findColumns(const VNKPageItems& items, const VNKPage& page) {
  std::vector<Column> columns = readColumns(items, page);
  findRows(items, columns);
  joinParts(columns);
  return columns;
}

// Indents are counted from the list, not from the edge of the page.
void putInLists(VNKPageItems& items, const std::vector<Rect>& lists) {
  for (std::size_t i = items.before; i < items.size(); ++i) {
    const auto list =
        std::ranges::find_if(lists, [&](const Rect& each) { return rectHasPoint(each, rectCentre(items[i].box)); });
    if (list == lists.end()) continue;
    items[i].column = placeIn({*list, true, lists});
    items[i].column.list = true;
    ParaInfo* para = items.GetPara(i);
    if (!para) continue;
    DKTLParaProps& props = para->props;
    const bool left = props.align != DKTLAlign::Centre && props.align != DKTLAlign::Right;
    const double more =
        left ? std::max(items[i].box.left - list->left, 0.0) - std::min(props.start, props.first) : -props.start;
    props.start += more;
    props.first = left ? props.first + more : 0;
    props.end = 0;
    for (std::size_t tab = 0; props.tabs && tab < props.tabs->size(); ++tab) (*props.tabs)[tab].at += more;
  }
}

}  // namespace

std::vector<Rect> vnkItemsFindLists(const VNKPageItems& items, const VNKPage& page) {
  constexpr double kHigh = 0.25;  // of the page; shorter ones are cells beside each other
  if (page.turns.empty() ||
      !std::ranges::all_of(findColumns(items, page), [](const Column& each) { return each.row.empty(); }))
    return {};
  Rect text;
  for (const VNKLine& line : page.lines)
    if (line.turn == page.mainTurn && !line.running)
      text = rectAddRect(text, {line.top, line.left, line.bottom, line.right});
  std::vector<Rect> lists =
      VNKListsBeside(page, page.mainTurn).FindAreas(text, kHigh * dkPageGetShownHeight(page.page));
  for (Rect& list : lists) list = items.GetShownBox(page, list);
  const auto isOver = [&lists](const Rect& box) {
    return std::ranges::count_if(lists, [&box](const Rect& list) {
             return std::min(list.right, box.right) - std::max(list.left, box.left) > kOver &&
                    rectOverlapY(list, box) && !rectInside(list, box);  // a ground may be behind them all
           }) > 1;
  };
  const auto isPicture = [&](const VNKBlock& block) {
    return block.kind == VNKBlockKind::Picture && isOver(items.GetShownBox(page, block.box));
  };
  if (lists.empty() || !std::ranges::all_of(lists, [&](const Rect& list) { return areAlike(list, lists[0]); }) ||
      std::ranges::any_of(items.tables, isOver, &VNKTableArea::box) || std::ranges::any_of(page.blocks, isPicture))
    return {};
  return lists;
}

void vnkItemsFindColumns(VNKPageItems& items, const VNKPage& page) {
  if (const std::vector<Rect> lists = vnkItemsFindLists(items, page); !lists.empty()) return putInLists(items, lists);
  std::vector<Column> columns = findColumns(items, page);
  // The last page may fill only one of them.
  for (Column& column : columns) {
    if (!column.row.empty())
      items.lastColumns = column.row;
    else if (column.prose && !items.lastColumns.empty() && areAlike(column.box, items.lastColumns[0]))
      column.row = items.lastColumns;
  }
  for (std::size_t i = items.before; i < items.size(); ++i) {
    const Point start = items.GetPara(i) ? dkPointTransform(items.starts[i], items.shown) : rectCentre(items[i].box);
    const auto column =
        std::ranges::find_if(columns, [&](const Column& each) { return rectHasPoint(each.box, start); });
    if (column != columns.end()) items[i].column = placeIn(*column);
  }
}

static bool isInColumn(const DItem& item) {
  return item.column.count > 1 && !item.column.list;
}

static void moveItem(VNKPageItems& items, std::size_t from, std::size_t to) {
  DItem item = std::move(items[from]);
  const Point start = items.starts[from];
  items.Erase(from);
  items.Insert(to, std::move(item), start);
}

// Pictures took their places by height.
static void sortColumns(VNKPageItems& items, std::size_t first, std::size_t end) {
  for (std::size_t i = first; i < end; ++i) {
    std::size_t to = first;
    while (to < i && !(isInColumn(items[to]) && items[to].column.number > items[i].column.number)) ++to;
    if (to < i && isInColumn(items[i])) moveItem(items, i, to);
  }
}

// Texts on both sides of what stands in no column would be columns by themselves, each with half of its lines in
// either. What stands above or below the columns is read before or behind them all.
void vnkItemsReadColumns(VNKPageItems& items) {
  for (std::size_t first = items.before; first < items.size(); ++first) {
    if (!isInColumn(items[first])) continue;
    Rect row = items[first].box;
    std::vector<std::size_t> alone;
    std::size_t end = first + 1;  // of the columns beside each other
    for (std::size_t i = end; i < items.size(); ++i) {
      const VNKTextColumn& column = items[i].column;
      if (!isInColumn(items[i])) continue;
      const bool next = column.number < items[end - 1].column.number && items[i].box.top < row.bottom + 1;
      if (column.count != items[first].column.count || next) break;
      for (; end < i; ++end) alone.push_back(end);
      row = rectAddRect(row, items[end++].box);
    }
    std::size_t above = first, below = end;
    for (std::size_t i : alone) {
      i -= end - below;
      const double middle = rectCentre(items[i].box).y;
      if (middle > row.top) moveItem(items, i, above++);
      if (middle < row.bottom) moveItem(items, i, end - 1), --below;
    }
    sortColumns(items, above, below);
    first = end - 1;
  }
}

void vnkItemsJoinColumns(VNKPageItems& items) {
  constexpr double kLines = 1.5;  // that both have, at least
  const auto isText = [&](std::size_t i) {
    const ParaInfo* para = items.GetPara(i);
    return para && !para->runs.empty() && para->heading == 0 && para->props.list == DKTLList::None &&
           !para->props.keepLines && items[i].box.height() > kLines * para->props.leading;
  };
  for (std::size_t i = items.before + 1; i < items.size(); ++i) {
    const VNKTextColumn &before = items[i - 1].column, &column = items[i].column;
    if (column.count < 2 || column.number != before.number + 1 || !isText(i - 1) || !isText(i)) continue;
    ParaInfo &para = *items.GetPara(i - 1), &rest = *items.GetPara(i);
    const istr text = vnkItemGetText(items[i - 1]), behind = vnkItemGetText(items[i]);
    if (!vnkIsAlpha(text.back()) || !vnkIsLower(behind[0]) || !vnkIsSameSize(items.GetSize(para), items.GetSize(rest)))
      continue;
    vnkParaAppend(para, rest);
    if (para.props.start > rest.props.start) para.props = rest.props;  // its first lines stood beside a picture
    items.Erase(i--);
  }
}
