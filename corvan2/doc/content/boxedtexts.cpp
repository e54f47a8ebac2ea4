#include "corvan2/doc/content/boxedtexts.h"

#include <algorithm>
#include <ranges>
#include <utility>

#include "corvan2/doc/items/grounds.h"
#include "corvan2/doc/items/pageitems.h"
#include "dkd/document/dkpage.h"

void vnkItemsFindTextGrounds(VNKPageItems& items, const VNKGrounds& grounds) {
  constexpr double kLeastWidth = 40, kLeastHeight = 14;  // points
  constexpr double kMost = 0.5;                          // of the page; larger ones are its ground
  const double page = dkPageGetShownWidth(items.page) * dkPageGetShownHeight(items.page);
  for (const auto& [box, colour] : grounds.GetAreas()) {
    if (box.width() < kLeastWidth || box.height() < kLeastHeight || rectArea(box) > kMost * page) continue;
    if (grounds.At(box) != colour) continue;  // something else lies on it
    if (std::ranges::any_of(items.tables, [&](const VNKTableArea& table) { return rectOverlap(table.box, box); }))
      continue;
    const auto column =
        std::ranges::find_if(items.columns, [&](const Rect& each) { return rectHasPoint(each, rectCentre(box)); });
    const double left = column == items.columns.end() ? items.text.left : std::max(column->left, items.text.left);
    items.grounds.push_back(
        {items.index, box, colour, grounds.AlongLine({box.left, box.top}, {box.right, box.top}), left});
  }
}

namespace {

// The paragraphs on a ground, which follow each other; none where something else lies there, too.
std::pair<std::size_t, std::size_t> findTextsOn(const VNKTextGround& ground, const std::vector<DItem>& items) {
  constexpr double kOver = 3;  // points
  std::size_t first = items.size(), end = 0, count = 0;
  const auto page = std::ranges::equal_range(items, ground.page, {}, &DItem::page);
  for (const DItem& item : page) {
    if (!rectOverlap(item.box, ground.box)) continue;
    if (!std::holds_alternative<ParaInfo>(item.what) || !rectInsideTol(item.box, ground.box, kOver)) return {};
    const auto at = static_cast<std::size_t>(&item - items.data());
    first = std::min(first, at);
    end = at + 1;
    ++count;
  }
  return count > 0 && end - first == count ? std::pair(first, end) : std::pair<std::size_t, std::size_t>();
}

DItem makeBox(const VNKTextGround& ground, std::vector<DItem> texts) {
  Rect text;
  double start = HUGE_VAL;  // indents count from the leftmost text
  for (const DItem& item : texts) {
    text = rectAddRect(text, item.box);
    const DKTLParaProps& props = std::get<ParaInfo>(item.what).props;
    if (props.align == DKTLAlign::Left || props.align == DKTLAlign::Justify)
      start = std::min({start, props.start, props.first});
  }
  // Short lines in the middle or at an edge don't show how much stays white beside them.
  const double before = std::max(text.left - ground.box.left, 0.0),
               behind = std::max(ground.box.right - text.right, 0.0);
  const double inside = std::min(before, behind), more = before - inside;
  for (DItem& item : texts) {
    auto& para = std::get<ParaInfo>(item.what);
    para.ruleAbove.reset();  // these were the lines around it
    para.ruleBelow.reset();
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
  if (ground.frame) table.lines = *ground.frame;
  table.columns = {ground.box.width()};
  table.heights = {ground.box.height()};
  table.middle = true;
  table.inside = inside;
  table.start = std::max(ground.box.left - ground.left, 0.0);
  // White was measured between texts.
  table.spaceAfter =
      std::max(std::get<ParaInfo>(texts.back().what).props.spaceAfter - (text.bottom - ground.box.bottom), 0.0);
  std::get<ParaInfo>(texts.back().what).props.spaceAfter = 0;
  table.rows.resize(1);
  table.rows[0].push_back({.items = std::move(texts), .ground = ground.colour, .box = ground.box});
  item.what = std::move(table);
  return item;
}

}  // namespace

void vnkContentBoxTexts(const std::vector<VNKTextGround>& grounds, VNKContent& content) {
  std::vector<DItem>& items = content.items;
  for (const VNKTextGround& ground : std::views::reverse(grounds)) {  // what was drawn last lies on top
    const auto [first, end] = findTextsOn(ground, items);
    if (first == end) continue;
    const auto from = items.begin() + static_cast<std::ptrdiff_t>(first),
               to = items.begin() + static_cast<std::ptrdiff_t>(end);
    if (first > 0 && items[first - 1].page == ground.page)
      if (auto* above = std::get_if<ParaInfo>(&items[first - 1].what))
        above->props.spaceAfter = std::clamp(items[first - 1].box.bottom - ground.box.top, 0.0, kVNKMostWhite);
    DItem box = makeBox(ground, {std::make_move_iterator(from), std::make_move_iterator(to)});
    *from = std::move(box);
    items.erase(from + 1, to);
  }
}
