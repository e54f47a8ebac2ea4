/*
 * Ties the lines drawn between columns to the text beside them. Once a page is read, each such
 * line is stored with its drawn pieces, its columns and the extent of their text. After rows have
 * been placed, the difference between that extent and the rows now on the sheet gives one shift
 * for the upper end and one for the lower, which the pieces share by height. Heights grow upwards,
 * and a positive shift goes down.
 */
#include "corvan2/flow/state/separatorflow.h"

#include <cmath>

#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "dkd/visual/dkvisual.h"

namespace {

VNKFlowExtent findText(const VNKPage& reading, const VNKColumn& column) {
  VNKFlowExtent text;
  for (const std::uint32_t i : column.blocks) {
    const VNKBlock& block = reading.blocks[i];
    if (block.placed) continue;
    for (const std::uint32_t number : block.lines) {
      const VNKLine& line = reading.lines[number];
      if (line.turn == reading.mainTurn) text.Add(vnkFlowGetLineBox(line.base, line.left, line.right, line.size));
    }
  }
  return text;
}

// How far the ends of a line go down.
struct Way {
  double top = 0, end = 0;
  double At(const VNKFlowSeparator& line, double y) const {
    // The shift changes evenly along the line: with a box from 700 down to 100, `top` 0 and `end`
    // 60, a point at 400 goes down by 30.
    return end + (top - end) * (y - line.box.bottom) / line.box.height();
  }
};

// So far down a line may reach: above the notes of its page.
double findLowest(const VNKFlowSheet& sheet, const VNKFlowSeparator& line) {
  double lowest = sheet.paper.bottom;
  for (const VNKFlowColumn& column : sheet.columns)
    if (const double notes = column.notes ? column.box.top : column.foot; notes < line.box.bottom)
      lowest = std::max(lowest, notes + kFlowSpare);
  // Not above where the line ends already, so this limit can stop it from growing but doesn't
  // shorten it.
  return std::min(lowest, line.box.bottom);
}

Way findWay(const VNKColumnFlow& flow, std::size_t sheet, const VNKFlowSeparator& line, const VNKFlowRoom& room) {
  VNKFlowExtent text;
  for (const std::size_t column : line.columns)
    if (const auto rows = room.rows.find({sheet, column}); rows != room.rows.end())
      for (const VNKFlowRow& row : rows->second)
        if (row.text) text.Add(row.box);
  if (text.top < text.end) return {};  // all of it has gone to another page
  Way way{line.text.top - text.top, line.text.end - text.end};
  // Full columns may end a line higher, and lines between them don't.
  const bool full = way.end < 0 && line.box.bottom < flow.sheets[sheet].foot + flow.leading;
  // The lower end stays where it was if it didn't go with the text from the start, or if the text
  // moved by less than half a line.
  if (!line.ends || full || std::fabs(way.end) < flow.leading / 2) way.end = 0;
  way.end = std::min(way.end, line.box.bottom - findLowest(flow.sheets[sheet], line));
  return way;
}

}  // namespace

void vnkFlowFindSeparators(const VNKColumnFlow& flow, const VNKPage& reading, VNKFlowSheet& sheet) {
  constexpr double kSameHead = 2;   // lines, for a title that begins a column may have white above it
  constexpr double kSameEnd = 1.5;  // lines, for a full column may end one higher than the line beside it
  for (const VNKBlock& block : reading.blocks) {
    if (!block.betweenColumns) continue;
    VNKFlowSeparator line{block.box};
    for (std::size_t i = 0; i < reading.columns.size(); ++i) {
      // One index serves both lists, so the sheet must have its columns in the order of the
      // reading.
      const VNKFlowColumn& column = sheet.columns[i];
      const VNKFlowExtent text = findText(reading, reading.columns[i]);
      if (!column.running || !column.placed.empty() || !rectOverlapY(column.box, block.box) ||
          std::fabs(text.top - block.box.top) > kSameHead * flow.leading ||
          std::ranges::count(column.items, VNKFlowPlaced::Head, &VNKFlowItem::placed) > 0)
        continue;
      line.columns.push_back(i);
      // The extent of all its columns together, so the one that goes down furthest decides where
      // the line ends.
      line.text = {std::max(line.text.top, text.top), std::min(line.text.end, text.end)};
    }
    line.ends = std::fabs(line.text.end - block.box.bottom) < kSameEnd * flow.leading;
    for (DKVisual* piece : block.drawn) {
      VNKFlowItem item;
      if (piece->kind != DKVisualKind::Path || !vnkGetSeenBox(sheet.page, piece, item.box)) continue;
      item.box = dkRectTransform(item.box, flow.upright);
      item.objects = {piece};
      item.ReadOn(sheet.page);
      line.pieces.push_back(std::move(item));
    }
    if (!line.columns.empty()) sheet.separators.push_back(std::move(line));
  }
}

void vnkFlowStretchSeparators(VNKColumnFlow& flow, const VNKFlowRoom& room) {
  for (std::size_t sheet = 0; sheet < flow.sheets.size(); ++sheet) {
    for (VNKFlowSeparator& line : flow.sheets[sheet].separators) {
      const Way way = findWay(flow, sheet, line, room);
      for (VNKFlowItem& piece : line.pieces) {
        // Worked out from the boxes as read, so a second call replaces the first. Pieces that meet
        // still do: of a line in two halves whose end goes down by 60, the upper gets 30 longer,
        // and the lower goes down 30 and gets 30 longer.
        piece.down = way.At(line, piece.box.top);
        piece.longer.Clear();
        piece.longer.Add(rectCentre(piece.box).y, way.At(line, piece.box.bottom) - piece.down);
      }
    }
  }
}
