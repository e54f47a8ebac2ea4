#include "corvan2/flow/treerow.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <vector>

#include "corvan2/flow/newrow.h"
#include "corvan2/flow/rows/listrows.h"
#include "corvan2/flow/rows/stripes.h"
#include "corvan2/flow/state/pagekinds.h"
#include "corvan2/flow/tree/moveobjects.h"
#include "corvan2/flow/tree/treemoves.h"
#include "corvan2/page/tree/nodeslike.h"
#include "dkd/document/dkpage.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvistransform.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"

namespace {

struct Cell {
  Rect box;
  double base, size;
  const VNKNode* text;  ///< its first one
};

// From left to right. Some may have several lines.
std::vector<Cell> readCells(const VNKNode& row) {
  constexpr double kWhite = 0.6, kLevel = 0.35;  // ems
  std::vector<const VNKNode*> texts = vnkNodeGetTexts(row);
  std::ranges::sort(texts, {}, [](const VNKNode* text) { return text->box.left; });
  std::vector<Cell> cells;
  for (const VNKNode* text : texts) {
    const double size = std::max(text->size, texts.front()->size);
    if (cells.empty() || text->box.left - cells.back().box.right >= kWhite * size) {
      cells.push_back({text->box, text->base, text->size, text});
      continue;
    }
    Cell& cell = cells.back();
    cell.box = rectUnion(cell.box, text->box);
    if (text->base > cell.base + kLevel * size) cell.base = text->base, cell.text = text;
  }
  return cells;
}

bool isRule(const VNKNode& node) {
  return !node.HasText() && node.box.height() < 6 && node.box.width() > 12;
}

bool hasOneLine(const VNKNode& row) {
  return vnkNodeGetBase(row, true) - vnkNodeGetBase(row, false) < 0.35 * vnkNodeGetTexts(row).front()->size;
}

// From a row to one below it with one line; none where no row tells.
std::optional<double> findPitch(const VNKNode& row) {
  if (hasOneLine(row)) return vnkNodeGetPitch(row);
  for (const bool below : {true, false})
    for (const VNKNode* like = vnkNodeFindLike(row, below); like; like = vnkNodeFindLike(*like, below))
      if (hasOneLine(*like)) return vnkNodeGetPitch(*like);
  return {};
}

// The smallest node around a text that is one of several rows.
const VNKNode* findRow(const VNKNode& text) {
  for (const VNKNode* node = &text; node->up; node = node->up) {
    const std::size_t cells = node->up->kind == VNKNodeKind::Stack ? readCells(*node).size() : 0;
    if (cells < 2) continue;
    if (cells < 3 && !hasOneLine(*node)) return nullptr;  // perhaps texts beside each other
    for (const bool below : {true, false})
      if (const VNKNode* like = vnkNodeFindLike(*node, below)) {
        const std::size_t others = readCells(*like).size();
        if (others == cells || (cells > 3 && others + 1 >= cells && others <= cells + 1)) return node;  // a badge more
      }
    return nullptr;
  }
  return nullptr;
}

const VNKNode* findText(const VNKPageTree& tree, Point at) {
  const VNKNode* found = nullptr;
  vnkNodeForEach(*tree.root, [&](const VNKNode& node) {
    if (node.kind == VNKNodeKind::Text && rectHasPointTol(node.box, at, 1)) found = &node;
  });
  return found;
}

bool isNumber(const VNKNode& text) {
  int digits = 0, letters = 0;
  for (const DKVisual* each : text.visuals) {
    if (each->kind != DKVisualKind::Text) continue;
    dkTextForEachChar(static_cast<const DKText*>(each), [&](const DKPlacedChar& c) {
      for (const ichar letter : dkTextOfCode(static_cast<const DKText*>(each)->font, c.code, c.length))
        (vnkIsDigit(letter) ? digits : letters) += vnkIsAlnum(letter);
    });
  }
  return digits > letters;
}

// The rows of its list, from top to bottom.
std::vector<std::vector<Cell>> findRowsLike(const VNKNode& row) {
  std::vector<std::vector<Cell>> rows{readCells(row)};
  for (const bool below : {true, false})
    for (const VNKNode* like = vnkNodeFindLike(row, below); like; like = vnkNodeFindLike(*like, below))
      if (std::vector<Cell> cells = readCells(*like); cells.size() == rows.front().size())
        rows.push_back(std::move(cells));
  return rows;
}

// At which edge most texts of a column stand.
DKTLAlign findAlign(const std::vector<std::vector<Cell>>& rows, std::size_t column) {
  constexpr double kNear = 1;  // point
  std::array<int, 3> same{};
  const Rect& own = rows.front()[column].box;
  for (const std::vector<Cell>& row : rows) {
    const Rect& box = row[column].box;
    same[0] += std::fabs(box.left - own.left) < kNear;
    same[1] += std::fabs(box.right - own.right) < kNear;
    same[2] += std::fabs(box.left + box.right - own.left - own.right) < kNear;
  }
  if (same[0] >= same[1] && same[0] >= same[2]) {
    const bool ends = same[0] == same[1] && column > 0 && isNumber(*rows.front()[column].text);
    return ends ? DKTLAlign::Right : DKTLAlign::Left;
  }
  return same[1] >= same[2] ? DKTLAlign::Right : DKTLAlign::Centre;
}

// The lines that part its cells.
std::vector<double> findUprights(const VNKNode& row) {
  std::vector<double> uprights;
  vnkNodeForEach(row, [&uprights](const VNKNode& node) {
    if (node.kind == VNKNodeKind::Drawn && node.box.width() < 3 && node.box.height() > 6)
      uprights.push_back(rectCentre(node.box).x);
  });
  return uprights;
}

void describe(const VNKNode& row, double pitch, VNKNewRow& made) {
  const std::vector<double> uprights = findUprights(row);
  constexpr double kOnLine = 3, kDeep = 0.25;  // points; ems below the baseline
  const std::vector<std::vector<Cell>> rows = findRowsLike(row);
  const std::vector<Cell>& own = rows.front();
  const double size = std::ranges::max(own, {}, &Cell::size).size;
  made.base = vnkNodeGetBase(row, false) - pitch;
  made.top = made.base + size;
  made.bottom = made.base - kDeep * size;
  made.table = row.up->box;
  made.table.bottom = std::min(made.table.bottom - pitch, made.bottom);
  for (std::size_t i = 0; i < own.size(); ++i) {
    VNKRowPlace place{own[i].box.left, own[i].box.right, own[i].base, made.table.left, made.table.right};
    for (const std::vector<Cell>& each : rows) {
      if (i > 0) place.from = std::max(place.from, each[i - 1].box.right);
      if (i + 1 < own.size()) place.to = std::min(place.to, each[i + 1].box.left);
    }
    for (const double line : uprights) {
      if (line < place.left) place.from = std::max(place.from, line);
      if (line > place.right) place.to = std::min(place.to, line);
    }
    place.align = findAlign(rows, i);
    place.number = isNumber(*own[i].text);
    made.places.push_back(place);
    made.columns.push_back(i == 0 ? made.table.left - kOnLine : (place.from + made.places[i - 1].to) / 2);
  }
  made.columns.push_back(made.table.right + kOnLine);
  made.exact = true;
}

int copyDrawn(DKPage* page, const VNKNode& node, double down) {
  std::vector<DKVisual*> drawn;
  vnkNodeForEach(node, [&drawn](const VNKNode& each) {
    for (DKVisual* visual : each.visuals)
      if (visual->kind == DKVisualKind::Path) drawn.push_back(visual);
  });
  for (DKVisual* each : drawn) {
    DKVisual* copy = nullptr;
    if (const int error = dkVisDuplicate(page, each, copy)) return error;
    if (const int error = dkVisualTransform(page, copy, dkMatrixTranslation(0, -down))) return error;
  }
  return 0;
}

}  // namespace

bool vnkEndsTreeRow(const DKTLSelection& caret) {
  DKPage* page = caret.story->galleys.front().page;
  if (!vnkIsBehindText(caret) || caret.last == 0 || vnkPageKeepsPlaces(page)) return false;
  const VNKPageTree tree = vnkPageMakeTree(page);
  const VNKNode* text = findText(tree, vnkGetCaretPlace(caret));
  const VNKNode* row = text ? findRow(*text) : nullptr;
  return row && rectHasPointTol(readCells(*row).back().box, rectCentre(text->box), 1);
}

void vnkTreeRowFollow(VNKNewRow& made) {
  const VNKRowPlace& first = made.places.front();
  const VNKPageTree tree = vnkPageMakeTree(made.page);
  const VNKNode* text = findText(tree, {first.left + 1, first.base + 1});
  const VNKNode* row = text ? findRow(*text) : nullptr;
  if (!row || readCells(*row).size() != made.places.size()) return;
  VNKNewRow now{made.page};
  describe(*row, vnkNodeGetBase(*row, false) - made.base, now);
  made.columns = now.columns;
  made.places = now.places;
}

int vnkPageAddTreeRow(DKPage* page, Point at, VNKNewRow& made) {
  const auto refuse = [] { return vnkErrorSet(VNK_NOT_IN_SCOPE, "This is no row"); };
  const VNKPageTree tree = vnkPageMakeTree(page);
  const VNKNode* text = findText(tree, at);
  const VNKNode* row = text ? findRow(*text) : nullptr;
  const std::optional<double> pitch = row ? findPitch(*row) : std::nullopt;
  if (!pitch || *pitch <= 0) return refuse();
  const auto& kids = row->up->kids;
  const std::size_t place = row->PlaceInUp();
  const VNKNode* below = place + 1 < kids.size() && isRule(*kids[place + 1]) ? kids[place + 1].get() : nullptr;
  const bool parted = !below && place > 1 && isRule(*kids[place - 1]) && vnkNodeIsLike(*row, *kids[place - 2]);
  VNKTreeMoves moves(tree);
  moves.Grow(below ? *below : *row, *pitch);
  if (!moves.Fits() || !moves.IsSound()) return refuse();
  made = {page};
  describe(*row, *pitch, made);
  vnkPageMoveNodes(page, moves, {}, [](const Rect&, bool) {});
  if (const int error = copyDrawn(page, *row, *pitch)) return error;
  if (below || parted)
    if (const int error = copyDrawn(page, below ? *below : *kids[place - 1], *pitch)) return error;
  const double edge = row->box.bottom;
  return vnkPageMendStripes(page, {rectCentre(row->box).x, rectCentre(row->box).y}, std::array{edge, edge - *pitch});
}
