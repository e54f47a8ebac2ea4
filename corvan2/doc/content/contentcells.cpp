#include "corvan2/doc/content/contentcells.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "corvan2/doc/content/readtable.h"
#include "corvan2/doc/items/contentlooks.h"
#include "corvan2/doc/items/contentruns.h"
#include "corvan2/doc/items/pageitems.h"
#include "corvan2/doc/items/paratext.h"
#include "dkd/layout/dkbidi.h"
#include "dkd/layout/dklists.h"
#include "dkd/layout/dktabs.h"
#include "dkd/layout/dktlplace.h"

namespace {

constexpr std::uint16_t kBlank = DKTL_GAP | DKTL_BLANK | DKTL_TAB | DKTL_LINE_BREAK | DKTL_PARA_END;

// Where no lines part a table, one line of text may run over several of its cells.
struct InCell {
  const VNKTableArea* table = nullptr;
  int cell = -1;
  bool operator==(const InCell&) const = default;
};

InCell cellAt(const VNKPageItems& items, Point shown) {
  for (const VNKTableArea& area : items.tables) {
    if (!rectHasPoint(area.box, shown)) continue;
    DKMatrix toGrid;
    if (!calcInverseMatrix(toGrid, dkMatrixConcat(items.turns[area.grid.turn], items.shown))) return {};
    const int cell = vnkGridFindCell(area.grid, dkPointTransform(shown, toGrid));
    return cell < 0 ? InCell{} : InCell{&area, cell};
  }
  return {};
}

// Whether a line could go on to there within its cell.
bool hasRoom(const VNKPageItems& items, const InCell& in, double right, const DKMatrix& turn) {
  constexpr double kGap = 3;  // points
  if (!in.table || in.table->why != VNKTableArea::Placed) return false;
  const VNKGridCell& cell = in.table->grid.cells[static_cast<std::size_t>(in.cell)];
  const Rect box = dkRectTransform(cell.box, dkMatrixConcat(items.turns[in.table->grid.turn], items.shown));
  return dkPointTransform({right + kGap, 0}, turn).x < box.right;
}

// What a cell has of the lines.
struct Part {
  InCell in;
  std::vector<std::pair<std::uint32_t, std::uint32_t>> chars;
  std::vector<std::size_t> breaks;  // into `chars`: where its lines begin
  const DKTLLine* line;
  bool ended;  // by the author: there was room for the next word each time
  Rect box;
  Point start;
  double last = 0;  // where its last word ends
};

std::vector<Part> partLines(const VNKPageItems& items, const DKTLStory& story,
                            const std::vector<const DKTLLine*>& lines) {
  std::vector<Part> parts;
  std::size_t last = 0;
  for (const DKTLLine* line : lines) {
    if (story.galleys[line->galley].page != items.page) {  // the text of the last cell goes on there
      if (!parts.empty()) parts[last].chars.emplace_back(line->first, line->end);
      continue;
    }
    const DKMatrix turn = dkMatrixConcat(story.galleys[line->galley].turn, items.shown);
    const std::vector<DKTLCell> cells = dkTLLineGetCells(story, *line);
    double x = line->x;
    for (std::uint32_t at = line->first; at < line->end;) {
      // A word, and the white behind it.
      double left = HUGE_VAL, right = -HUGE_VAL;
      const std::uint32_t first = at;
      for (bool white = false; at < line->end; ++at) {
        const bool blank = (story.chars[at].flags & kBlank) != 0;
        if (white && !blank) break;
        const double width = dkTLCharGetWidth(story, *line, at);
        const DKTLCell cell = cells.empty() ? DKTLCell{x, x + width, false} : cells[at - line->first];
        x += width;
        white = blank;
        if (blank) continue;
        left = std::min(left, cell.left);
        right = std::max(right, cell.right);
      }
      if (left > right) continue;
      constexpr double kMiddle = 0.4;  // of what rises above the baseline
      // What is too long for its frame may reach into the next cell, where a clip hides it.
      const double middle = std::min((left + right) / 2, story.galleys[line->galley].box.right);
      const InCell in = cellAt(items, dkPointTransform({middle, line->y + kMiddle * line->ascent}, turn));
      auto part = std::ranges::find(parts, in, &Part::in);
      if (part == parts.end()) part = parts.insert(part, {in, {}, {}, line, true, {}, {left, line->y}});
      if (std::exchange(part->line, line) != line) {
        part->breaks.push_back(part->chars.size());
        part->ended &= hasRoom(items, in, part->last + (right - left), turn);
      }
      last = static_cast<std::size_t>(part - parts.begin());
      part->last = right;
      part->chars.emplace_back(first, at);
      part->box = rectAddRect(part->box, dkRectTransform({line->y + static_cast<double>(line->ascent), left,
                                                          line->y + static_cast<double>(line->descent), right},
                                                         turn));
    }
  }
  return parts;
}

// Behind a label it is a line to write on, or the dots that lead to what stands beside it.
void keepLeader(const DKTLStory& story, const Part& part, ParaInfo& info) {
  const auto [first, end] = part.chars.back();
  for (std::uint32_t at = end; at-- > first && story.chars[at].flags & kBlank;) {
    std::optional<DKTLTab> stop;
    if (story.chars[at].flags & DKTL_TAB) stop = dkTLTabOf(story, at);
    if (!stop || !stop->leader) continue;
    stop->at -= part.start.x - story.galleys[part.line->galley].box.left;
    info.props.tabs = {*stop};
    info.runs.back().text += u" \t";
    return;
  }
}

// Behind a number or a name there is a tab, which leads to where the other lines of the text begin.
void keepIndent(const DKTLStory& story, std::uint32_t para, const Part& part, ParaInfo& info) {
  const bool hasTab =
      std::ranges::any_of(info.runs, [](const TextRun& run) { return run.text.find(u'\t') != istr::npos; });
  const double start = story.galleys[part.line->galley].box.left + story.paras[para].props.start - part.start.x;
  if (hasTab && start > 0) info.props.start = start;
}

}  // namespace

bool vnkItemsReadCells(VNKPageItems& items, VNKRunReader& runs, DKTLStory& story, std::uint32_t para,
                       const std::vector<const DKTLLine*>& lines, const DItem& whole) {
  const std::vector<Part> parts = partLines(items, story, lines);
  if (std::ranges::none_of(parts, [](const Part& part) { return part.in.table; })) return false;
  // What stands wholly in a cell with lines around it is a text like others, with its tabs, unless one leads out of it.
  const VNKTableArea* table = parts.front().in.table;
  if (parts.size() == 1 && table->why == VNKTableArea::Ruled) return false;
  const auto [first, end] = parts.front().chars.back();
  const auto isWhite = [](const auto& each) { return (each.flags & kBlank & ~DKTL_PARA_END) != 0; };
  if (parts.size() == 1 && table->why == VNKTableArea::Aligned && table->grid.ruled &&
      std::none_of(story.chars.begin() + first, story.chars.begin() + end, isWhite))
    return false;
  const DKTLGalley& galley = story.galleys[lines.front()->galley];
  const std::pair label{dkTLParaStart(story, para), dkTLLabelEnd(story, para)};
  for (const Part& part : parts) {
    DItem item;
    ParaInfo info;
    item.page = items.index;
    item.frame = parts.size() == 1 ? whole.frame : items.frameCount++;
    item.turn = whole.turn;
    item.box = part.box;
    info.fromRight = items.options.fromRight || dkTLGalleyIsFromRight(galley);
    info.props.leading = dkTLParaGetLeading(story, para, story.paras[para].props);
    // One line may stand anywhere in its cell; what it is below others tells.
    if (parts.size() == 1 && !part.breaks.empty() && story.paras[para].props.align == DKTLAlign::Right)
      info.props.align = DKTLAlign::Right;
    constexpr double kShort = 15;  // ems; in lines of addresses and labels nothing goes on
    const bool isShort = part.in.table && part.in.table->why == VNKTableArea::Placed &&
                         part.box.width() < kShort * static_cast<double>(lines.front()->ascent);
    // An item begins with its label, wherever white parts the two.
    if (label.first < label.second && !items.options.HasLabelsInText() && part.chars.front().first == label.first)
      info.runs.push_back({dkTLLabelGetStr(story, para) + u' ', runs.GetStyle(story, label.first)});
    const bool program = parts.size() == 1 && story.paras[para].props.keepLines;
    for (std::size_t i = 0; program && i < lines.size(); ++i) {
      vnkParaEndLine(info);
      vnkParaIndentLine(info, lines, i);
      runs.Add(story, lines[i]->first, lines[i]->end, info);
    }
    for (std::size_t i = 0; !program && i < part.chars.size(); ++i) {
      if ((part.ended || isShort) && std::ranges::binary_search(part.breaks, i)) vnkParaEndLine(info);
      runs.Add(story, part.chars[i].first, part.chars[i].second, info);
    }
    vnkParaTrimEnd(info);
    if (info.runs.empty()) continue;
    const bool placed = part.in.table && part.in.table->why == VNKTableArea::Placed;
    if (placed && parts.size() == 1) info.props.spaceAfter = story.paras[para].props.spaceAfter;
    if (placed || (part.in.table && part.in.table->grid.ruled)) keepIndent(story, para, part, info);
    if (placed) keepLeader(story, part, info);
    item.what = std::move(info);
    items.Add(std::move(item), dkPointTransform(part.start, galley.turn));
  }
  return true;
}

void vnkItemsReadTable(VNKPageItems& items, const VNKPage& page, const VNKTableArea& area, const VNKGrounds& grounds) {
  const auto isInside = [&](std::size_t i) { return rectHasPoint(area.box, rectCentre(items[i].box)); };
  std::size_t textPlace = 0;  // of its largest text
  double most = 0;
  for (std::size_t i = items.before, kept = i; i < items.size(); ++i) {
    if (!isInside(i))
      ++kept;
    else if (const double size = rectArea(items[i].box); size > most)
      most = size, textPlace = kept;
  }
  auto [inside, place] = items.Take(isInside);
  vnkItemsDropWhite(items.content, grounds, inside);
  if (inside.empty()) return;
  // All names in a margin may be read before the text beside them, and what stands above that.
  for (std::size_t i = place; i < textPlace; ++i)
    if (rectCentre(items[i].box).y > area.box.top) place = i + 1;
  // One of its columns may begin above it.
  const auto isAbove = [&area](const Rect& box) {
    return box.bottom > area.box.top - 1 && box.left > area.box.left && box.right < area.box.right;
  };
  while (place < items.size() && isAbove(items[place].box)) ++place;
  DItem item;
  item.page = items.index;
  item.box = area.box;
  item.what = vnkPageReadTable(page, area, grounds, std::move(inside));
  items.Insert(place, std::move(item));
}
