#include "corvan2/page/basics/vnkpage.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <utility>

Rect vnkGalleyGetZone(const VNKPage& page, const VNKGalley& galley) {
  DKMatrix upright;
  if (!calcInverseMatrix(upright, page.turns[galley.turn])) return galley.box;
  return dkRectTransform(page.zones[static_cast<std::size_t>(galley.place.cell)], upright);
}

void vnkPageAppend(VNKPage& page, VNKPage&& more) {
  const auto turns = static_cast<std::uint16_t>(page.turns.size());
  const auto letters = static_cast<std::uint32_t>(page.letters.size()),
             words = static_cast<std::uint32_t>(page.words.size()),
             lines = static_cast<std::uint32_t>(page.lines.size());
  const auto movePlace = [grids = static_cast<int>(page.grids.size())](VNKCellPlace& place) {
    if (place.grid >= 0) place.grid += grids;
  };
  for (VNKWord& word : more.words) {
    word.letters += letters;
    word.turn = static_cast<std::uint16_t>(word.turn + turns);
  }
  for (VNKLine& line : more.lines) {
    line.turn = static_cast<std::uint16_t>(line.turn + turns);
    movePlace(line.place);
    for (std::uint32_t& word : line.words) word += words;
  }
  for (VNKGalley& galley : more.galleys) {
    galley.turn = static_cast<std::uint16_t>(galley.turn + turns);
    movePlace(galley.place);
    for (std::uint32_t& line : galley.lines) line += lines;
  }
  for (VNKGrid& grid : more.grids) grid.turn = static_cast<std::uint16_t>(grid.turn + turns);
  const auto add = [](auto& all, auto& others) {
    all.insert(all.end(), std::make_move_iterator(others.begin()), std::make_move_iterator(others.end()));
  };
  for (auto& [turn, obstacles] : more.obstacles)
    page.obstacles[static_cast<std::uint16_t>(turn + turns)] = std::move(obstacles);
  page.letters += more.letters;
  add(page.turns, more.turns);
  add(page.words, more.words);
  add(page.lines, more.lines);
  add(page.galleys, more.galleys);
  add(page.grids, more.grids);
  for (VNKTableArea& table : more.tables) {
    table.grid.turn = static_cast<std::uint16_t>(table.grid.turn + turns);
    if (std::ranges::none_of(page.tables, [&](const auto& known) { return rectOverlap(known.box, table.box); }))
      page.tables.push_back(std::move(table));
  }
}

bool vnkIsSameTurn(const VNKPage& page, std::uint16_t turn, const VNKPage& other, std::uint16_t otherTurn) {
  const DKMatrix &a = page.turns[turn], &b = other.turns[otherTurn];
  const auto same = [](double one, double two) { return std::abs(one - two) < 1e-3; };
  return same(a.a, b.a) && same(a.b, b.b) && same(a.c, b.c) && same(a.d, b.d);
}

istr vnkLineText(const VNKPage& page, const VNKLine& line) {
  istr text;
  bool white = false;
  for (const std::uint32_t i : line.words) {
    const VNKWord& word = page.words[i];
    if ((white || word.gap) && !word.blank && !text.empty()) text += word.tab ? u'\t' : u' ';
    white = word.blankBehind || (white && word.blank);
    text += vnkWordText(page, word);
  }
  return text;
}

VNKCellPlace vnkPageFindCell(const VNKPage& page, std::uint16_t turn, Point point) {
  for (std::size_t i = 0; i < page.grids.size(); ++i) {
    if (page.grids[i].turn != turn) continue;
    const int cell = vnkGridFindCell(page.grids[i], point);
    if (cell >= 0) return {static_cast<int>(i), cell};
  }
  const Point place = page.zones.empty() ? point : dkPointTransform(point, page.turns[turn]);
  for (std::size_t i = page.zones.size(); i-- > 0;)
    if (rectHasPoint(page.zones[i], place)) return {-1, static_cast<int>(i)};
  return {};
}

const VNKGridCell& vnkPageGetCell(const VNKPage& page, VNKCellPlace place) {
  return page.grids[static_cast<std::size_t>(place.grid)].cells[static_cast<std::size_t>(place.cell)];
}

VNKCellColumn vnkPageGetCellColumn(const VNKPage& page, VNKCellPlace place) {
  const VNKGridCell& cell = vnkPageGetCell(page, place);
  return {place.grid, cell.column, cell.columnSpan};
}

VNKPageWords vnkPageReadWords(const VNKPage& page, std::span<const VNKLine* const> lines) {
  VNKPageWords found;
  for (std::size_t i = 0; i < lines.size(); ++i) {
    const VNKLine& line = *lines[i];
    const auto above = std::find_if(lines.rend() - static_cast<std::ptrdiff_t>(i), lines.rend(), [&](const auto* each) {
      return each->left < line.right && line.left < each->right;
    });
    found.Add(vnkLineText(page, line), above != lines.rend() && (*above)->hyphen);
  }
  return found;
}
