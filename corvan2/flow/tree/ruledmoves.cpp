// How ruled tables are laid out anew: their lines say where a row ends, and all that stands lower goes along, whatever
// it belongs to. What reaches over the foot of the row, such as a merged cell, gets longer.
#include <algorithm>
#include <cmath>
#include <map>
#include <optional>

#include "corvan2/flow/tree/treemoves.h"
#include "corvan2/page/tree/nodeslike.h"
#include "corvan2/page/tree/treelists.h"

namespace {

constexpr double kSame = 1.5;  // points

bool areLevel(const VNKNode& text, const VNKNode& other) {
  return std::fabs(text.base - other.base) < kSame;
}

struct Cell {
  const VNKNode* text;
  Rect box, words;  ///< the latter: of the text itself; a bullet stands where those behind it do
};

class Row {
 public:
  Row(const VNKNode& table, const VNKNode& edited)
      : table_(*table.table), edited_(edited), own_(table_.FindCell(edited.box)) {
    vnkNodeForEach(table, [&](const VNKNode& node) {
      if (node.kind != VNKNodeKind::Text) return;
      const VNKNode* words = vnkSignFindWords(node);
      cells_.push_back({&node, table.table->FindCell(node.box), (words ? words : &node)->box});
    });
    if (hasOthers()) partRows(table);
    foot_ = findFoot();
  }

  double foot() const { return foot_; }
  const std::vector<Cell>& cells() const { return cells_; }

  bool IsBelow(const Rect& box) const {
    return box.top < edited_.box.bottom + kSame && isInColumn(box) && rectInsideTol(box, own_, kSame) &&
           box.bottom > foot_ - kSame;
  }

  // Whether something is drawn behind all of it, or some cells, where no lines part it from other rows.
  bool IsGround(const Rect& box) const {
    return isParted_ && box.top > edited_.box.top - kSame && box.bottom < edited_.box.bottom + kSame &&
           box.bottom > foot_ - kSame;
  }

  // How much higher it gets with its text.
  double Grow(double by) const {
    constexpr double kMore = 18;  // points; then its author gave it a height
    double own = edited_.box.bottom, others = HUGE_VAL, top = edited_.box.top;
    for (const Cell& cell : cells_)
      if (endsHere(cell)) top = std::max(top, cell.text->box.top);
    const double above = std::max(own_.top - top, 0.0);
    for (const Cell& cell : cells_) {
      if (!endsHere(cell) || cell.text == &edited_ || isAbove(cell)) continue;
      const bool isOwn = IsBelow(cell.words);
      double& lowest = isOwn ? own : others;
      lowest = std::min(lowest, isOwn ? cell.text->box.bottom : findLowest(cell, above));
    }
    const double before = std::min(own, others), now = std::min(own - by, others), below = before - foot_;
    return below - above > kMore ? foot_ - std::min(foot_, now - above) : before - now;
  }

  // How far a text goes down when the row gets so much higher.
  double MoveOf(const Cell& cell, double grown) const {
    if (cell.box.top < foot_ + kSame) return grown;
    if (cell.box.bottom > foot_ + kSame || isParted_) return 0;
    if (const std::optional<double> part = partAbove(cell)) return *part * grown;
    // Its cell reaches over the foot: texts beside it tell, or its own place.
    for (const Cell& beside : cells_)
      if (areLevel(*beside.text, *cell.text) && beside.box.top < foot_ + kSame) return grown;
    return 0;
  }

 private:
  bool endsHere(const Cell& cell) const { return std::fabs(cell.box.bottom - foot_) < kSame; }

  // Where a cell would end that begins as far below the line above it as the fullest one. Its text may be in the
  // middle.
  double findLowest(const Cell& cell, double above) const {
    constexpr double kMore = 6;  // points
    const auto [top, bottom] = findTexts(cell);
    const double white = cell.box.top - top;
    const bool isInMiddle = white > above + kMore && std::fabs(white - bottom + cell.box.bottom) < 2 * kSame;
    return isInMiddle ? cell.box.top - above - top + bottom : cell.text->box.bottom;
  }

  // From the first line of a cell to its last one.
  std::pair<double, double> findTexts(const Cell& cell) const {
    double top = -HUGE_VAL, bottom = HUGE_VAL;
    for (const Cell& each : cells_)
      if (rectInsideTol(each.box, cell.box, kSame) && rectInsideTol(cell.box, each.box, kSame))
        top = std::max(top, each.text->box.top), bottom = std::min(bottom, each.text->box.bottom);
    return {top, bottom};
  }

  // Of the white that a cell gets, so much comes above its text: half of it in the middle, all of it at the foot. None
  // where too little white tells.
  std::optional<double> partAbove(const Cell& cell) const {
    const auto [top, bottom] = findTexts(cell);
    const double above = cell.box.top - top, below = bottom - cell.box.bottom;
    if (above < cell.text->size) return {};
    if (std::fabs(above - below) < 2 * kSame) return 0.5;
    return below < cell.text->size ? std::optional(1.0) : std::nullopt;
  }

  // A badge at the side of the page may reach into it.
  bool isInColumn(const Rect& box) const {
    const double middle = rectCentre(box).x, own = rectCentre(edited_.box).x;
    return (middle > edited_.box.left && middle < edited_.box.right) || (own > box.left && own < box.right);
  }

  bool isBeside(const Cell& cell) const {
    return std::fabs(cell.box.top - own_.top) < kSame && std::fabs(cell.box.bottom - own_.bottom) < kSame;
  }

  // Lines above the last one of its text may go with that.
  bool isAbove(const Cell& cell) const {
    return isBeside(cell) && isInColumn(cell.words) && cell.text->box.bottom > edited_.box.top - kSame;
  }

  // Whether other rows stand between the same lines: they are drawn in turns with this one.
  bool hasOthers() const {
    std::vector<std::pair<int, bool>> drawn;
    for (const Cell& cell : cells_)
      if (isBeside(cell)) drawn.emplace_back(cell.text->first, rectOverlapX(cell.words, edited_.box));
    std::ranges::sort(drawn);
    int turns = 0;
    for (std::size_t i = 1; i < drawn.size(); ++i) turns += drawn[i].second && !drawn[i - 1].second;
    return turns > 1;
  }

  // The row ends above the next text of other columns, where a ground begins if any does.
  void partRows(const VNKNode& table) {
    double next = own_.bottom;
    for (const Cell& cell : cells_)
      if (isBeside(cell) && !rectOverlapX(cell.words, edited_.box) && cell.text->box.top < edited_.box.bottom + kSame)
        next = std::max(next, cell.text->box.top);
    if (next < own_.bottom + kSame) return;
    double foot = next;
    vnkNodeForEach(table, [&](const VNKNode& node) {
      if (node.kind != VNKNodeKind::Text && !node.visuals.empty() && node.box.top < edited_.box.bottom + kSame)
        foot = std::max(foot, node.box.top);
    });
    isParted_ = true;
    const Rect band = own_;
    own_.bottom = foot;
    for (Cell& cell : cells_) {
      if (std::fabs(cell.box.top - band.top) > kSame || std::fabs(cell.box.bottom - band.bottom) > kSame) continue;
      (rectCentre(cell.text->box).y < foot ? cell.box.top : cell.box.bottom) = foot;
    }
  }

  // Lines may be missing below some of its cells: then texts there are level with those of other rows.
  double findFoot() const {
    double foot = own_.bottom;
    for (const Cell& other : cells_) {
      // The cell beside the text may be empty.
      const Rect beside =
          table_.FindCell({edited_.box.top, other.text->box.left, edited_.box.bottom, other.text->box.right});
      if (beside.bottom < foot + kSame || beside.bottom > edited_.base) continue;
      const bool goesOn = std::ranges::any_of(cells_, [&](const Cell& below) {
        if (below.text->box.top > edited_.box.bottom + kSame || !rectOverlapX(below.text->box, edited_.box) ||
            !rectInsideTol(below.text->box, own_, kSame))
          return false;
        return std::ranges::any_of(cells_, [&](const Cell& next) {
          return areLevel(*next.text, *below.text) && next.box.top < beside.bottom + kSame;
        });
      });
      if (goesOn) foot = beside.bottom;
    }
    return foot;
  }

  const VNKRuledTable& table_;
  const VNKNode& edited_;
  Rect own_;
  std::vector<Cell> cells_;
  double foot_ = 0;
  bool isParted_ = false;  ///< from others between the same lines, whose white says nothing of a cell
};

}  // namespace

VNKCellRow vnkTextFindCellRow(const VNKPageTree& tree, const VNKNode& text) {
  static const DKName kTable = dkNameCreate("Table");
  if (!text.tagged.table || dkTagGetName(text.tagged.table) != kTable) return {};
  std::map<const DKDict*, std::map<const DKDict*, Rect>> rows;
  vnkNodeForEach(*tree.root, [&](const VNKNode& node) {
    if (node.kind != VNKNodeKind::Text || node.tagged.table != text.tagged.table) return;
    const auto [cell, isNew] = rows[node.tagged.row].try_emplace(node.tagged.cell, node.box);
    if (!isNew) cell->second = rectAddRect(cell->second, node.box);
  });
  int level = 0, middle = 0;  // lower texts that begin with the highest one of their row, and those beside its middle
  for (const auto& [row, cells] : rows) {
    const Rect& highest =
        std::ranges::max_element(cells, {}, [](const auto& each) { return each.second.height(); })->second;
    for (const auto& [cell, box] : cells) {
      if (highest.height() - box.height() < text.size / 2) continue;
      level += std::fabs(highest.top - box.top) < kSame;
      middle += std::fabs(rectCentre(highest).y - rectCentre(box).y) < kSame;
    }
  }
  VNKCellRow found{.inMiddle = middle >= level};
  for (const auto& [cell, box] : rows[text.tagged.row]) {
    double& high = cell == text.tagged.cell ? found.own : found.others;
    high = std::max(high, box.height());
  }
  return found;
}

// What a text of a table stands on, such as a badge; the table itself where that is nothing.
static const Rect& groundOf(const VNKNode& text, const VNKNode& table) {
  const VNKNode* card = text.up;
  while (card != &table && card->kind != VNKNodeKind::Card) card = card->up;
  return card->box;
}

double VNKTreeMoves::growTable(const VNKNode& table, const VNKNode& edited, double by) {
  constexpr double kPad = 3;  // points; programs draw grounds within their cells
  const Row row(table, edited);
  const VNKCellRow beside = tree_->browser ? vnkTextFindCellRow(*tree_, edited) : VNKCellRow();
  const double grown = beside.Any() ? beside.Grow(by) : row.Grow(by), foot = row.foot();
  if (beside.Any()) raised_ += beside.Raise(by);
  std::map<const VNKNode*, double> texts;           // how far they go down
  std::map<const VNKNode*, const VNKNode*> firsts;  // texts of all that hold some
  for (const Cell& cell : row.cells()) {
    for (const VNKNode* up = cell.text->up; up != &table && firsts.try_emplace(up, cell.text).second;) up = up->up;
    if (beside.Any() && cell.text->tagged.row == edited.tagged.row) {
      const bool isOwn = cell.text->tagged.cell == edited.tagged.cell;
      down_[cell.text] += !isOwn ? beside.Lower(by) : (row.IsBelow(cell.words) ? by : 0) - beside.Raise(by);
      continue;
    }
    if (cell.text == &edited) continue;
    const Rect& ground = groundOf(*cell.text, table);
    const double down = row.IsBelow(cell.words) || (&ground != &table.box && row.IsBelow(ground)) ? by
                        : ground.top < foot + kSame                                               ? grown
                                                    : row.MoveOf(cell, grown);
    if (std::fabs(down) > kLeast) down_[cell.text] += texts[cell.text] = down;
  }
  // Word processors paint a ground behind each line of a cell. It would hide the lines above it if these went alone.
  const auto downWithText = [&](const VNKNode& node) {
    const VNKNode& holder = node.up && node.up->kind == VNKNodeKind::Heap ? *node.up : node;  // letters may stick out
    const auto first = firsts.find(&holder);
    const auto moved = first == firsts.end() ? texts.end() : texts.find(first->second);
    return moved != texts.end() && table.table->FindCell(first->second->box).top - node.box.top > kPad ? moved->second
                                                                                                       : 0;
  };
  vnkNodeForEach(table, [&](const VNKNode& node) {
    if (node.kind == VNKNodeKind::Text || (node.visuals.empty() && &node != &table)) return;
    const Rect& box = node.box;
    const double pad = box.height() > 2 * kPad ? kPad : kSame;
    const bool isLower = box.top < foot + kSame;
    const double with = isLower ? grown : downWithText(node);
    if (with != 0) down_[&node] += with;
    if (!isLower && box.bottom < foot + pad)
      longer_[&node].push_back({std::max(foot + kSame, box.bottom + kLeast), grown - with});
    else if (isLower || with != 0)
      return;
    else if (row.IsBelow(box))
      down_[&node] += by;
    else if (row.IsGround(box))
      longer_[&node].push_back({box.bottom + kLeast, grown});
    else if (rectInsideTol(edited.box, box, kSame))
      longer_[&node].push_back({box.bottom + kLeast, by});
  });
  return grown;
}

// A paragraph that begins below a text is a row of its own among rows of one line.
static const VNKNode& findAbove(const VNKNode& text, bool goes) {
  if (goes) return text.up->kind == VNKNodeKind::Stack && text.up->up->kind == VNKNodeKind::Row ? *text.up->up : text;
  const VNKNode& row = vnkTextGetRow(text);
  return &row != &text && vnkRowHasOneLine(row) && vnkNodeGetPitch(text, text) ? row : text;
}

// Whether a paragraph that begins below a text of a row stands in the next one, which somebody fills in cell by cell.
static bool hasCellBelow(const VNKNode& text, const VNKNode& row, double by) {
  constexpr std::size_t kLeast = 3;  // columns; beside a single name words go on in another line
  if (&row == &text || row.up->kind != VNKNodeKind::Stack || vnkNodeGetTexts(row).size() < kLeast) return false;
  const std::size_t below = row.PlaceInUp() + 1;
  if (below == row.up->kids.size() || !row.up->kids[below]->HasText()) return false;
  return std::ranges::all_of(vnkNodeGetTexts(*row.up->kids[below]), [&](const VNKNode* other) {
    return std::fabs(text.base - by - other->base) < kSame && !rectOverlapX(text.box, other->box);
  });
}

void VNKTreeMoves::AddRow(const VNKNode& table, const Rect& above, double by) {
  const double foot = above.bottom + kSame;
  vnkNodeForEach(table, [&](const VNKNode& node) {
    if (node.visuals.empty()) return;
    const bool isOfMore = node.box.top > above.top + kSame || node.box.bottom < above.bottom - kSame ||
                          rectInsideTol(table.table->box, node.box, 2 * kSame);
    if (node.box.top < foot)
      down_[&node] += by;
    else if (node.kind != VNKNodeKind::Text && node.box.bottom < foot && isOfMore)
      longer_[&node].push_back({foot, by});
  });
  GrowText(table, by);
}

bool VNKTreeMoves::GrowText(const VNKNode& text, double by, bool begins) {
  const VNKNode* node = &text;
  for (const VNKNode* up = text.up; up; up = up->up) {
    if (!up->table) continue;
    by = growTable(*up, *node, by);
    node = up;
  }
  const VNKNode& above = begins && node == &text ? findAbove(text, by < 0) : *node;
  if (!begins || node != &text || !hasCellBelow(text, above, by)) Grow(above, by);
  return &above != node;
}
