#include "corvan2/doc/content/boxedtexts.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <ranges>
#include <utility>

#include "corvan2/doc/items/grounds.h"
#include "corvan2/doc/items/itemtexts.h"
#include "corvan2/doc/items/pageitems.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/rules.h"
#include "dkd/document/dkpage.h"

namespace {

constexpr double kOver = 3;  // points that a text may reach out of its ground

// That runs along the head of a box.
std::optional<ParaRule> findLine(const VNKGrounds& grounds, const Rect& box) {
  constexpr double kMost = 0.9;  // of its width
  for (const VNKGroundLine& line : grounds.GetAcross(kMost * box.width()))
    if (rectOverlapX(line.box, box) &&
        (vnkIsSameWall(line.box.top, box.top) || vnkIsSameWall(line.box.bottom, box.top)))
      return ParaRule{.height = line.height, .colour = line.colour};
  return {};
}

// Lines around texts as wide as their column, as program text has them. Narrower ones are cards, which designs place.
std::vector<VNKTextGround> findFrames(const VNKPageItems& items, const VNKGrounds& grounds) {
  constexpr double kWide = 0.9;  // of the texts of the page
  constexpr double kLeast = 14;  // points from line to line
  std::vector<VNKTextGround> frames;
  const std::vector<VNKGroundLine> across = grounds.GetAcross(kWide * items.text.width());
  for (const VNKGroundLine& head : across) {
    const double top = rectCentre(head.box).y;
    double bottom = -HUGE_VAL;  // the next line
    for (const VNKGroundLine& line : across)
      if (const double y = rectCentre(line.box).y; y < top - kLeast) bottom = std::max(bottom, y);
    const Rect box{top, head.box.left, bottom, head.box.right};
    if (bottom > 0 && grounds.AlongLine({box.left, bottom}, {box.left, top}) &&
        grounds.AlongLine({box.right, bottom}, {box.right, top}))
      frames.push_back({.page = items.index, .box = box});
  }
  return frames;
}

}  // namespace

void vnkItemsFindTextGrounds(VNKPageItems& items, const VNKGrounds& grounds) {
  constexpr double kLeastWidth = 40, kLeastHeight = 14;  // points
  constexpr double kMost = 0.5;                          // of the page; larger ones without a line are its ground
  constexpr double kHighest = 0.9;                       // likewise: a bar at its side, which is a column
  const double high = dkPageGetShownHeight(items.page), page = dkPageGetShownWidth(items.page) * high;
  std::vector<VNKTextGround> found = findFrames(items, grounds);
  for (const VNKGroundLine& area : grounds.GetAreas())
    if (grounds.At(area.box, true) == area.colour)  // else something else lies on it
      found.push_back({.page = items.index, .box = area.box, .colour = area.colour, .round = area.round});
  for (VNKTextGround& ground : found) {
    const Rect& box = ground.box;
    if (box.width() < kLeastWidth || box.height() < kLeastHeight || box.height() > kHighest * high ||
        (ground.colour && rectArea(box) > kMost * page))
      continue;
    // Texts that only stand beside each other may share a ground, such as a note with a sign before it.
    if (std::ranges::any_of(items.tables, [&](const VNKTableArea& table) {
          const bool within =
              table.why == VNKTableArea::Placed && !table.grid.ruled && rectInsideTol(table.box, box, kOver);
          return rectOverlap(table.box, box) && !within;
        }))
      continue;
    const auto column =
        std::ranges::find_if(items.columns, [&](const Rect& each) { return rectHasPoint(each, rectCentre(box)); });
    ground.left = column == items.columns.end() ? items.text.left : std::max(column->left, items.text.left);
    ground.frame = grounds.AlongLine({box.left, box.top}, {box.right, box.top});
    if (ground.frame && !grounds.AlongLine({box.left, box.bottom}, {box.right, box.bottom})) {
      ground.frame.reset();
      ground.above = findLine(grounds, box);
    }
    items.grounds.push_back(std::move(ground));
  }
}

namespace {

using Places = std::pair<std::size_t, std::size_t>;  // the first, and the one behind the last

bool hasGrounds(const VNKTable& table) {
  return std::ranges::any_of(table.rows, [](const auto& row) {
    return std::ranges::any_of(row, [](const VNKTableCell& cell) { return cell.ground.has_value(); });
  });
}

// Texts beside each other have no grounds of their own within a box.
bool canBeBoxed(const DItem& item) {
  const auto* table = std::get_if<VNKTable>(&item.what);
  return !table || (table->placed && !table->ruled && !hasGrounds(*table));
}

// The texts on a ground, which follow each other, with the pictures between them; none where something else lies there,
// too.
Places findTextsOn(const VNKTextGround& ground, const std::vector<DItem>& items) {
  std::size_t first = items.size(), end = 0, count = 0;
  bool texts = false;
  Rect inner = ground.box;  // others may touch it
  rectGrow(inner, -1, -1);
  const auto page = std::ranges::equal_range(items, ground.page, {}, &DItem::page);
  for (const DItem& item : page) {
    if (!rectHasPoint(ground.box, rectCentre(item.box)) && !rectOverlap(item.box, inner)) continue;
    if (!canBeBoxed(item) || !rectInsideTol(item.box, ground.box, kOver)) return {};
    const auto at = static_cast<std::size_t>(&item - items.data());
    first = std::min(first, at);
    end = at + 1;
    ++count;
    texts |= !std::holds_alternative<PictureInfo>(item.what);
  }
  return texts && end - first == count ? Places(first, end) : Places();
}

// Cells reach farther than their words.
Rect findWords(const DItem& item) {
  const auto* table = std::get_if<VNKTable>(&item.what);
  if (!table) return item.box;
  Rect words;
  for (const auto& row : table->rows)
    for (const VNKTableCell& cell : row)
      for (const DItem& each : cell.items) words = rectAddRect(words, findWords(each));
  return words;
}

// The lines around a box were taken for those of the texts in it.
void dropFrame(DItem& item) {
  if (auto* para = std::get_if<ParaInfo>(&item.what)) {
    if (para->ruleBelow) para->props.spaceAfter += para->ruleBelow->distance;
    para->ruleAbove.reset();
    para->ruleBelow.reset();
  } else if (auto* table = std::get_if<VNKTable>(&item.what)) {
    for (VNKTableCell& cell : table->rows.front()) cell.ruleAbove.reset();
    for (VNKTableCell& cell : table->rows.back()) cell.ruleBelow.reset();
  }
}

// White was measured between texts.
double takeSpaceAfter(DItem& item) {
  if (auto* para = std::get_if<ParaInfo>(&item.what)) return std::exchange(para->props.spaceAfter, 0);
  auto* table = std::get_if<VNKTable>(&item.what);
  return table ? std::exchange(table->spaceAfter, 0) : 0;
}

DItem makeBox(const VNKTextGround& ground, std::vector<DItem> texts) {
  Rect text;
  double start = HUGE_VAL;  // indents count from the leftmost text
  for (const DItem& item : texts) {
    text = rectAddRect(text, findWords(item));
    const auto* para = std::get_if<ParaInfo>(&item.what);
    if (para && (para->props.align == DKTLAlign::Left || para->props.align == DKTLAlign::Justify))
      start = std::min({start, para->props.start, para->props.first});
  }
  // Short lines in the middle or at an edge don't show how much stays white beside them.
  const double before = std::max(text.left - ground.box.left, 0.0),
               behind = std::max(ground.box.right - text.right, 0.0);
  // What is centred keeps its middle without them, and needs their room in wider fonts.
  constexpr double kBesideCentred = 9;
  const bool centred = std::ranges::all_of(texts, [](const DItem& item) {
    const auto* para = std::get_if<ParaInfo>(&item.what);
    return para && para->props.align == DKTLAlign::Centre;
  });
  const double inside = std::min({before, behind, centred ? kBesideCentred : HUGE_VAL}), more = before - inside;
  for (DItem& item : texts) {
    dropFrame(item);
    if (auto* beside = std::get_if<VNKTable>(&item.what)) {
      beside->heights.clear();  // the box has its own
      continue;
    }
    if (auto* picture = std::get_if<PictureInfo>(&item.what)) {  // it stood in the column of the page
      const Rect room{ground.box.top, ground.box.left + inside, ground.box.bottom, ground.box.right - inside};
      picture->align = vnkAlignIn(room, item.box);
      picture->start = picture->align == DKTLAlign::Left ? std::max(item.box.left - room.left, 0.0) : 0;
      continue;
    }
    auto& para = std::get<ParaInfo>(item.what);
    para.newPage = false;
    para.props.end = 0;
    if (para.props.align == DKTLAlign::Centre || para.props.align == DKTLAlign::Right) {
      para.props.start = para.props.first = 0;
    } else {
      para.props.start += more - start;
      para.props.first += more - start;
    }
  }
  DItem item{.page = ground.page, .box = ground.box, .column = texts.front().column};
  VNKTable table;
  table.placed = true;
  table.ruled = ground.frame.has_value();
  table.columns = {ground.box.width()};
  table.heights = {ground.box.height()};
  table.inside = inside;
  table.start = std::max(ground.box.left - ground.left, 0.0);
  table.spaceAfter = std::max(takeSpaceAfter(texts.back()) - (text.bottom - ground.box.bottom), 0.0);
  table.rows.resize(1);
  table.rows[0].push_back({.items = std::move(texts),
                           .ground = ground.colour,
                           .box = ground.box,
                           .ruleAbove = ground.frame ? ground.frame : ground.above,
                           .ruleBelow = ground.frame,
                           .ruleLeft = ground.frame,
                           .ruleRight = ground.frame,
                           .texts = VNKTableCell::Middle});
  // A frame drawn around a page has its texts at its head.
  constexpr double kFarther = 3;
  const double above = std::max(ground.box.top - text.top, 0.0), below = text.bottom - ground.box.bottom;
  if (VNKTableCell& cell = table.rows[0][0]; below > kFarther * above + kOver) {
    cell.texts = VNKTableCell::Top;
    cell.above = above;
  }
  item.what = std::move(table);
  return item;
}

void boxTexts(const VNKTextGround& ground, const Places& texts, std::vector<DItem>& items) {
  const auto from = items.begin() + static_cast<std::ptrdiff_t>(texts.first),
             to = items.begin() + static_cast<std::ptrdiff_t>(texts.second);
  if (texts.first > 0 && items[texts.first - 1].page == ground.page)
    if (auto* above = std::get_if<ParaInfo>(&items[texts.first - 1].what))
      above->props.spaceAfter = std::clamp(items[texts.first - 1].box.bottom - ground.box.top, 0.0, kVNKMostWhite);
  DItem box = makeBox(ground, {std::make_move_iterator(from), std::make_move_iterator(to)});
  *from = std::move(box);
  items.erase(from + 1, to);
}

// A box reaches out to the left of its texts, where the cell beside it ended.
void makeRoom(VNKTable& table, std::size_t cell, const Rect& ground) {
  constexpr double kWhite = 6;  // points between the two
  std::vector<double>& columns = table.columns;
  if (table.rows.size() != 1 || columns.size() != table.rows[0].size()) return;
  const double out = table.rows[0][cell].box.left - ground.left + kWhite;
  if (cell > 0 && out > 0 && out < columns[cell - 1] / 2) {
    columns[cell - 1] -= out;
    columns[cell] += out;
  }
  if (cell + 1 == columns.size()) columns[cell] = std::max(columns[cell], ground.width() + kWhite);
}

// A box beside other texts, such as a logo or the dates of a newsletter, stands in a cell already.
bool boxCell(const VNKTextGround& ground, DItem& item) {
  auto* table = std::get_if<VNKTable>(&item.what);
  if (!table || !table->placed || table->inside > 0 || item.page != ground.page || !rectOverlap(item.box, ground.box))
    return false;
  VNKTableCell* found = nullptr;
  std::size_t column = 0;
  for (auto& row : table->rows)
    for (VNKTableCell& cell : row) {
      if (std::ranges::none_of(cell.items, [&](const DItem& each) { return rectOverlap(each.box, ground.box); }))
        continue;
      if (std::exchange(found, &cell)) return false;
      column = static_cast<std::size_t>(&cell - row.data());
    }
  if (!found || found->ground) return false;
  const Places texts = findTextsOn(ground, found->items);
  if (texts.first == texts.second)
    return std::ranges::any_of(found->items, [&ground](DItem& each) { return boxCell(ground, each); });
  makeRoom(*table, column, ground.box);
  VNKTextGround own = ground;
  own.left = ground.box.left;
  boxTexts(own, texts, found->items);
  return true;
}

// Office programs have tables of one column, too: boxes right below each other.
bool isRowBelow(const DItem& above, const DItem& below) {
  const auto *first = std::get_if<VNKTable>(&above.what), *next = std::get_if<VNKTable>(&below.what);
  const auto isBox = [](const VNKTable* table) { return table && table->inside > 0 && table->ruled; };
  return isBox(first) && isBox(next) && above.page == below.page && vnkIsSameWall(above.box.bottom, below.box.top) &&
         vnkIsSameWall(above.box.left, below.box.left) && vnkIsSameWall(above.box.right, below.box.right);
}

void addRows(DItem& item, DItem& below) {
  auto &table = std::get<VNKTable>(item.what), &more = std::get<VNKTable>(below.what);
  const double inside = std::min(table.inside, more.inside);
  for (VNKTable* each : {&table, &more}) {
    const double start = std::exchange(each->inside, inside) - inside;
    for (auto& row : each->rows)
      for (DItem& text : row[0].items)
        if (auto* para = std::get_if<ParaInfo>(&text.what); para && para->props.align != DKTLAlign::Centre) {
          para->props.start += start;
          para->props.first += start;
        }
  }
  std::ranges::move(more.rows, std::back_inserter(table.rows));
  std::ranges::move(more.heights, std::back_inserter(table.heights));
  table.spaceAfter = more.spaceAfter;
  item.box.bottom = below.box.bottom;
}

void joinRows(std::vector<DItem>& items) {
  std::size_t last = 0;
  for (std::size_t i = 1; i < items.size(); ++i)
    if (isRowBelow(items[last], items[i]))
      addRows(items[last], items[i]);
    else if (++last != i)
      items[last] = std::move(items[i]);
  items.resize(std::min(items.size(), last + 1));
}

}  // namespace

void vnkContentBoxTexts(const std::vector<VNKTextGround>& grounds, VNKContent& content) {
  for (const VNKTextGround& ground : std::views::reverse(grounds)) {  // what was drawn last lies on top
    if (const Places texts = findTextsOn(ground, content.items); texts.first < texts.second)
      boxTexts(ground, texts, content.items);
    else
      std::ranges::any_of(content.items, [&ground](DItem& item) { return boxCell(ground, item); });
  }
  joinRows(content.items);
}
