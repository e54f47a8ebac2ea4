#include "corvan2/page/tree/pagetree.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <optional>
#include <ranges>
#include <set>
#include <span>
#include <utility>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/pagestate.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/unseen.h"
#include "corvan2/page/tree/drawnlists.h"
#include "corvan2/page/tree/elementparts.h"
#include "corvan2/page/tree/textpieces.h"
#include "dkd/content/dkcolour.h"
#include "dkd/document/dkdoc.h"
#include "dkd/document/dkpage.h"
#include "dkd/visual/dkpathgeom.h"

namespace {

using Node = std::unique_ptr<VNKNode>;
using Nodes = std::vector<Node>;

constexpr double kHair = 1, kOver = 1.5;  // points that neighbours may overlap, and that things may stick out of a box
constexpr double kStrip = 2;              // points of white between columns

Node makeNode(VNKNodeKind kind, const Rect& box) {
  Node node = std::make_unique<VNKNode>();
  node->kind = kind;
  node->box = box;
  return node;
}

void add(VNKNode& node, Node kid) {
  node.box = node.kids.empty() && node.kind != VNKNodeKind::Card ? kid->box : rectUnion(node.box, kid->box);
  vnkElementsMeet(node.elements, kid->elements);
  node.first = std::min(node.first, kid->first);
  node.last = std::max(node.last, kid->last);
  kid->up = &node;
  node.kids.push_back(std::move(kid));
}

// ---- White parts what stands in a box

using Groups = std::vector<Nodes>;

bool isRule(const VNKNode& node) {
  return node.kind == VNKNodeKind::Drawn && node.box.height() < kVNKRuleThin && node.box.width() > 2 * kVNKRuleThin;
}

// `over`: the part of its height that a node may reach into the one before.
Groups part(Nodes& nodes, bool bands, double over = 0) {
  const auto begin = [bands](const Node& node) { return bands ? -node->box.top : node->box.left; };
  const auto end = [bands](const Node& node) { return bands ? -node->box.bottom : node->box.right; };
  std::ranges::stable_sort(nodes, {}, begin);
  Groups groups;
  double first = 0, last = 0;
  for (Node& node : nodes) {
    const double high = node->box.height(), hair = isRule(*node) ? kHair : std::min(kHair, high / 2);
    // Borders may be thinner than that, and touch in the corner of their box.
    const double thin = std::min({kHair, node->box.width() / 2, (last - first) / 2});
    const double white = bands ? -std::max(hair, over * high) : node->kind == VNKNodeKind::Text ? kStrip : -thin;
    // Lines go on from cell to cell, also those that are drawn with dots at their ends.
    const bool isLevel = !groups.empty() && isRule(*groups.back().back()) &&
                         std::fabs(node->box.top - groups.back().back()->box.top) < high;
    const bool goesOn = bands && isRule(*node) && (isLevel || (last - first < kHair && begin(node) <= last));
    if (groups.empty() || (begin(node) >= last + white && !goesOn)) {
      first = begin(node), last = end(node);
      groups.emplace_back();
    }
    last = std::max(last, end(node));
    groups.back().push_back(std::move(node));
  }
  return groups;
}

struct Span {
  int first = INT_MAX, last = -1;
  bool Holds(const Span& other) const { return first <= other.first && other.last <= last; }
  bool Crosses(const Span& other) const {
    return last >= 0 && other.last >= 0 && first <= other.last && other.first <= last;
  }
};
Span spanOf(const Nodes& nodes) {
  Span span;
  for (const Node& node : nodes) span = {std::min(span.first, node->first), std::max(span.last, node->last)};
  return span;
}

// Whether the drawing goes from one group to the other, back, and there again, as it does for columns. Each text comes
// with the group that it is in.
bool takeTurns(std::vector<std::pair<int, bool>> drawn) {
  std::ranges::sort(drawn);
  int turns = 0;
  for (std::size_t i = 1; i < drawn.size(); ++i) turns += drawn[i].second != drawn[i - 1].second;
  return turns > 2;
}

bool takeTurns(const Nodes& one, const Nodes& other) {
  std::vector<std::pair<int, bool>> drawn;
  for (const Node& node : one)
    if (node->HasText()) drawn.emplace_back(node->first, false);
  for (const Node& node : other)
    if (node->HasText()) drawn.emplace_back(node->first, true);
  return takeTurns(std::move(drawn));
}

// Whether a line between two groups runs along both.
bool isRuledOff(const Groups& groups, std::size_t above, std::size_t below) {
  const auto runsAlong = [&](const Node& rule) {
    return !rule->HasText() && std::ranges::all_of(std::array{above, below}, [&](std::size_t i) {
      return std::ranges::all_of(groups[i], [&rule](const Node& node) {
        return node->box.left > rule->box.left - kOver && node->box.right < rule->box.right + kOver;
      });
    });
  };
  for (std::size_t i = above + 1; i < below; ++i)
    if (groups[i].size() == 1 && runsAlong(groups[i].front())) return true;
  return false;
}

// Whether something runs over the white between columns, as a title above them does, whenever it was drawn.
bool runsAcross(const Nodes& others, const Nodes& columns) {
  std::vector<std::pair<double, double>> sides;
  for (const Node& node : columns) sides.emplace_back(node->box.left, node->box.right);
  std::ranges::sort(sides);
  double end = HUGE_VAL;
  for (const auto& [left, right] : sides) {
    const auto isAcross = [&, from = end, to = left](const Node& node) {
      return node->box.left < from && node->box.right > to;
    };
    if (left > end + kStrip && std::ranges::any_of(others, isAcross)) return true;
    end = end == HUGE_VAL ? right : std::max(end, right);
  }
  return false;
}

// Whether a line follows another one in its paragraph.
bool isNextLine(const VNKNode& line, const VNKNode& next) {
  constexpr double kLeast = 0.7, kMost = 1.8, kIndent = 2, kSame = 0.05;  // ems
  const double pitch = line.base - next.base, size = next.size;
  return line.kind == VNKNodeKind::Text && next.kind == VNKNodeKind::Text && next.first == line.last + 1 &&
         std::fabs(line.size - size) < kSame * size && pitch > kLeast * size && pitch < kMost * size &&
         (std::fabs(line.box.left - next.box.left) < kIndent * size ||
          std::fabs(line.box.right - next.box.right) < kOver);
}

// The boxes of a browser's page whose texts stand in each group, of those in the smallest one around all.
std::vector<std::set<const DKDict*>> findBoxes(const Groups& groups) {
  std::vector<const DKDict*> around;
  for (const Nodes& group : groups)
    for (const Node& node : group) vnkElementsMeet(around, node->elements);
  std::vector<std::set<const DKDict*>> boxes(groups.size());
  for (std::size_t i = 0; i < groups.size(); ++i)
    for (const Node& node : groups[i])
      if (node->elements.size() > around.size()) boxes[i].insert(node->elements[around.size()]);
  return boxes;
}

// Groups that weren't drawn one behind the other belong together, with what is between them. `turns`: only those that
// were drawn in turns, with what was drawn in between: some programs draw what has a place of its own later.
void joinAsDrawn(Groups& groups, bool turns) {
  std::vector<Span> spans;
  std::vector<bool> joined(groups.size());
  std::vector<std::set<const DKDict*>> boxes = findBoxes(groups);
  for (const Nodes& group : groups) spans.push_back(spanOf(group));
  const auto hasLineAcross = [&](std::size_t text, std::size_t columns) {  // also above it in its paragraph
    while (!runsAcross(groups[text], groups[columns])) {
      if (text == 0 || groups[text - 1].size() > 1 || !isNextLine(*groups[text - 1].front(), *groups[text].front()))
        return false;
      --text;
    }
    return true;
  };
  // White runs through a box by chance where others stand beside it.
  const auto isBoxCut = [&](std::size_t i, std::size_t j) {
    return std::max(boxes[i].size(), boxes[j].size()) > 1 &&
           std::ranges::any_of(boxes[i], [&](const DKDict* box) { return boxes[j].contains(box); });
  };
  const auto belong = [&](std::size_t i, std::size_t j) {
    if (!turns && isBoxCut(i, j)) return true;
    if (!spans[i].Crosses(spans[j])) return false;
    if (!turns || takeTurns(groups[i], groups[j])) return true;
    const auto isWithin = [&](std::size_t one, std::size_t columns) {
      return joined[columns] && spans[columns].Holds(spans[one]) && !hasLineAcross(one, columns);
    };
    return (isWithin(i, j) || isWithin(j, i)) && !isRuledOff(groups, i, j);
  };
  const auto join = [&](std::size_t i, std::size_t j) {
    for (std::size_t k = i + 1; k <= j; ++k) {
      std::ranges::move(groups[k], std::back_inserter(groups[i]));
      spans[i] = {std::min(spans[i].first, spans[k].first), std::max(spans[i].last, spans[k].last)};
      boxes[i].merge(boxes[k]);
    }
    const auto from = static_cast<std::ptrdiff_t>(i) + 1, to = static_cast<std::ptrdiff_t>(j) + 1;
    groups.erase(groups.begin() + from, groups.begin() + to);
    spans.erase(spans.begin() + from, spans.begin() + to);
    boxes.erase(boxes.begin() + from, boxes.begin() + to);
    joined.erase(joined.begin() + from, joined.begin() + to);
    joined[i] = true;
  };
  for (std::size_t i = 0; i < groups.size(); ++i)
    for (std::size_t j = groups.size(); --j > i;)
      if (belong(i, j)) {
        join(i, j);
        i = SIZE_MAX;  // from the first one again
        break;
      }
}

// White may run through beside the lines of a paragraph. Then these belong together, with what stands beside them.
void joinParagraphs(Groups& bands) {
  constexpr std::ptrdiff_t kCells = 3;
  constexpr double kHigh = 2;                                   // lines
  const auto isHigh = [](const Node& node, const Node& text) {  // such as a photo
    return node->HasText() || node->box.height() > kHigh * text->box.height();
  };
  const auto hasColumns = [&](const Nodes& band) {
    return std::ranges::any_of(band, [&](const Node& node) {
      return node->HasText() && std::ranges::any_of(band, [&](const Node& other) {
               return isHigh(other, node) && (node->box.right < other->box.left || node->box.left > other->box.right);
             });
    });
  };
  // A label with its value below a line that has nothing beside it is a row, and no next line.
  const auto beginsRow = [](const Node& text, const Nodes& band) {
    return std::ranges::any_of(band, [&text](const Node& other) {
      return other->kind == VNKNodeKind::Text && other->first == text->last + 1 &&
             vnkIsSamePlace(other->base, text->base);
    });
  };
  const auto isBelowLike = [](const Node& line, const Node& above) {
    return line->kind == VNKNodeKind::Text && above->kind == VNKNodeKind::Text &&
           vnkIsSamePlace(above->box.left, line->box.left) && vnkIsSamePlace(above->size, line->size);
  };
  // The lines of a cell stand no farther apart than the rows of its table.
  const auto isFarther = [&](const Node& line, const Node& next, const Nodes& row, const Nodes& above) {
    const auto like = [&](const Node& text) {
      return std::ranges::find_if(above, [&](const Node& other) { return isBelowLike(text, other); });
    };
    const auto isCell = [&](const Node& text) { return like(text) != above.end(); };
    const auto own = like(line);
    return own != above.end() && (*own)->base - line->base < line->base - next->base - kHair &&
           std::ranges::count_if(row, isCell) >= kCells;
  };
  const auto goesOn = [&](std::size_t i) {
    const Nodes &band = bands[i], &next = bands[i + 1];
    return std::ranges::any_of(band, [&](const Node& line) {
      const bool isAlone = std::ranges::none_of(band, [&line](const Node& other) {  // but for its bullet
        return other != line && (other->box.left > line->box.left || other->box.width() > line->size);
      });
      return std::ranges::any_of(next, [&](const Node& each) {
        return isNextLine(*line, *each) && !(isAlone && beginsRow(each, next)) &&
               !(i > 0 && isFarther(line, each, band, bands[i - 1]));
      });
    });
  };
  for (std::size_t i = 0; i + 1 < bands.size();) {
    if ((hasColumns(bands[i]) || hasColumns(bands[i + 1])) && goesOn(i)) {
      std::ranges::move(bands[i + 1], std::back_inserter(bands[i]));
      bands.erase(bands.begin() + static_cast<std::ptrdiff_t>(i) + 1);
      if (i > 0) --i;  // it may have columns now
    } else {
      ++i;
    }
  }
}

struct Column {
  double right = 0, foot = HUGE_VAL;  ///< of what stands in the upper band
  Span drawn{}, next{};               ///< the texts of both bands
  int texts = 0;                      ///< in the upper one
  bool above = false, below = false;
};

// Of two bands below each other.
std::vector<Column> findColumns(const Nodes& band, const Nodes& next) {
  constexpr double kWide = 12;  // points
  std::vector<std::pair<const VNKNode*, bool>> all;
  for (const Node& node : band) all.emplace_back(node.get(), false);
  for (const Node& node : next) all.emplace_back(node.get(), true);
  std::ranges::sort(all, {}, [](const auto& each) { return each.first->box.left; });
  std::vector<Column> columns;
  for (const auto& [node, isNext] : all) {
    if (columns.empty() || node->box.left > columns.back().right + kWide)
      columns.emplace_back().right = node->box.right;
    Column& column = columns.back();
    column.right = std::max(column.right, node->box.right);
    Span& drawn = isNext ? column.next : column.drawn;
    drawn = {std::min(drawn.first, node->first), std::max(drawn.last, node->last)};
    (isNext ? column.below : column.above) = true;
    if (isNext) continue;
    column.foot = std::min(column.foot, node->box.bottom);
    column.texts += node->HasText();
  }
  return columns;
}

// Whether two bands are columns that stand far apart: they have a gap at one height by chance, or the last one goes on
// right below itself.
bool areSameColumns(const Nodes& band, const Nodes& next) {
  constexpr double kThin = 2, kNear = 18;  // points
  constexpr int kSeveral = 3;              // lines
  const std::vector<Column> columns = findColumns(band, next);
  const auto isAlone = [&columns](const Column& column) {
    const Span all{std::min(column.drawn.first, column.next.first), std::max(column.drawn.last, column.next.last)};
    return std::ranges::none_of(columns, [&](const Column& other) {
      return &other != &column && (other.drawn.Crosses(all) || other.next.Crosses(all));
    });
  };
  if (columns.size() < 2 || !std::ranges::all_of(columns, isAlone)) return false;
  double foot = HUGE_VAL, top = -HUGE_VAL;
  for (const Node& node : band) foot = std::min(foot, node->box.bottom);
  for (const Node& node : next) top = std::max(top, node->box.top);
  const auto hasText = [](const Column& each) { return each.drawn.last >= 0 || each.next.last >= 0; };
  const auto goesOn = [&](const Column& each) { return each.above && each.below && hasText(each); };
  if (foot - top <= kThin && std::ranges::count_if(columns, goesOn) > 1) return true;
  const auto last = std::ranges::find_if(columns, &Column::below);
  return std::ranges::count_if(columns, &Column::below) == 1 && last->next.first == last->drawn.last + 1 &&
         last->foot - top < kNear &&
         std::ranges::all_of(columns, [](const Column& each) { return each.texts >= kSeveral; });
}

void joinColumns(Groups& bands) {
  for (std::size_t i = 0; i + 1 < bands.size();) {
    if (!areSameColumns(bands[i], bands[i + 1])) {
      ++i;
      continue;
    }
    std::ranges::move(bands[i + 1], std::back_inserter(bands[i]));
    bands.erase(bands.begin() + static_cast<std::ptrdiff_t>(i) + 1);
  }
}

Nodes gather(Groups groups) {
  Nodes nodes;
  for (Nodes& group : groups) std::ranges::move(group, std::back_inserter(nodes));
  return nodes;
}

// How often the drawing goes to another group and comes back.
std::size_t countReturns(const Groups& groups) {
  std::vector<std::pair<int, std::size_t>> drawn;
  for (std::size_t i = 0; i < groups.size(); ++i)
    for (const Node& node : groups[i])
      if (node->HasText()) drawn.emplace_back(node->first, i);
  std::ranges::sort(drawn);
  std::size_t changes = 0;
  std::vector<bool> seen(groups.size());
  for (std::size_t i = 0; i < drawn.size(); ++i) {
    if (i == 0 || drawn[i].second != drawn[i - 1].second) changes += seen[drawn[i].second];
    seen[drawn[i].second] = true;
  }
  return changes;
}

// The lines between all columns of a table, which cross those between its rows.
Nodes takeUprights(Nodes& nodes, double least) {
  Rect all = nodes.front()->box;
  for (const Node& node : nodes) all = rectUnion(all, node->box);
  const auto rest = std::ranges::stable_partition(nodes, [&all, least](const Node& node) {
    return node->kind != VNKNodeKind::Drawn || node->box.width() > kVNKRuleThin ||
           node->box.height() < least * all.height();
  });
  Nodes uprights(std::make_move_iterator(rest.begin()), std::make_move_iterator(rest.end()));
  nodes.erase(rest.begin(), rest.end());
  if (nodes.empty()) std::swap(nodes, uprights);
  return uprights;
}

// Other lines between columns run through some of its rows, such as those above its sums. They are in none of them.
void takeShortUprights(VNKNode& table, Nodes& nodes) {
  std::vector<Rect> rules;
  for (const Node& node : nodes)
    if (node->kind == VNKNodeKind::Drawn && vnkIsLevelLine(node->box)) rules.push_back(node->box);
  std::erase_if(nodes, [&](const Node& node) {
    const Rect& line = node->box;
    const bool runsAcross = std::ranges::any_of(rules, [&line](const Rect& rule) {
      return rule.left < line.left && rule.right > line.right && rule.top < line.top - kOver &&
             rule.bottom > line.bottom + kOver;
    });
    if (node->kind != VNKNodeKind::Drawn || line.width() > kVNKRuleThin || !runsAcross) return false;
    std::ranges::copy(node->visuals, std::back_inserter(table.visuals));
    return true;
  });
}

// A border at one side of a box.
bool isEdge(const VNKNode& thing, const Rect& box) {
  constexpr double kAll = 0.95, kThin = 0.2;
  const Rect& own = thing.box;
  if (thing.kind != VNKNodeKind::Drawn) return false;
  const auto near = [](double a, double b) { return std::fabs(a - b) < 2; };
  const bool side = own.height() > kAll * box.height() && own.width() < kThin * box.width() && own.width() < 12 &&
                    (near(own.left, box.left) || near(own.right, box.right));
  return side || (own.width() > kAll * box.width() && own.height() < kThin * box.height() && own.height() < 12 &&
                  (near(own.top, box.top) || near(own.bottom, box.bottom)));
}

// The sides of a border may be drawn by themselves, one behind the other, as browsers do where their colours differ.
// Those of cells part the rows of their table.
void joinBorders(Nodes& drawn, const std::vector<VNKRuledTable>& tables) {
  constexpr std::size_t kSides = 4;
  for (std::size_t i = 0; i + kSides <= drawn.size(); ++i) {
    const std::span sides = std::span(drawn).subspan(i, kSides);
    Rect box = sides.front()->box;
    for (const Node& side : sides) box = rectUnion(box, side->box);
    const auto isLevel = [](const Node& side) { return side->box.width() > side->box.height(); };
    const auto isSide = [&box](const Node& side) { return isEdge(*side, box); };
    const auto isAround = [&box](const VNKRuledTable& table) { return rectInsideTol(box, table.box, kOver); };
    const auto isOnce = [&sides](const Node& side) {
      return std::ranges::none_of(
          sides, [&side](const Node& other) { return side != other && rectInsideTol(side->box, other->box, kHair); });
    };
    if (std::ranges::count_if(sides, isLevel) != kSides / 2 || !std::ranges::all_of(sides, isSide) ||
        !std::ranges::all_of(sides, isOnce) || std::ranges::any_of(tables, isAround))
      continue;
    for (Node& side : sides.subspan(1)) std::ranges::copy(side->visuals, std::back_inserter(sides.front()->visuals));
    sides.front()->box = box;
    const auto next = drawn.begin() + static_cast<std::ptrdiff_t>(i) + 1;
    drawn.erase(next, next + kSides - 1);
  }
}

// Word processors draw the frame around a text in pieces: at both sides of each line, and in its corners.
void joinFrame(Nodes& drawn, const Rect& frame) {
  const auto isPiece = [&frame](const Node& thing) {
    const Rect& box = thing->box;
    const auto isNear = [](double a, double b) { return std::fabs(a - b) < kOver; };
    const bool isSide = box.width() < kVNKRuleThin && (isNear(box.left, frame.left) || isNear(box.right, frame.right));
    const bool isLevel =
        box.height() < kVNKRuleThin && (isNear(box.top, frame.top) || isNear(box.bottom, frame.bottom));
    return (isSide || isLevel) && rectInsideTol(box, frame, kHair);
  };
  std::vector<Node*> pieces;
  Rect all;
  for (Node& each : drawn)
    if (isPiece(each)) {
      all = pieces.empty() ? each->box : rectUnion(all, each->box);
      pieces.push_back(&each);
    }
  if (pieces.size() < 2 || !rectInsideTol(frame, all, kHair)) return;  // a line near its edge
  VNKNode& border = **pieces.front();
  border.box = frame;
  for (Node* each : std::span(pieces).subspan(1))
    std::ranges::copy(std::exchange(*each, nullptr)->visuals, std::back_inserter(border.visuals));
  std::erase(drawn, nullptr);
}

// Whether nothing of what lies under a thing is seen. Lines of a table may be one path.
bool hides(const VNKNode& thing) {
  return std::ranges::any_of(thing.visuals, [](const DKVisual* each) {
    return each->kind == DKVisualKind::Image ||
           (each->kind == DKVisualKind::Path && static_cast<const DKPathObject*>(each)->fill);
  });
}

// Whether a thing stands partly on a box, as no content of it does.
bool isPartlyOn(const VNKNode& thing, const Rect& box) {
  constexpr double kPart = 0.25, kMost = 8, kWide = 0.5;  // of a thing; points; of the box
  constexpr double kPanel = 0.4, kStrip = 200;            // of the box, for columns of tables are narrower; points
  const Rect& own = thing.box;
  const bool across = own.top > box.top + kMost && own.bottom < box.bottom - kMost && rectOverlapX(own, box);
  if (across && hides(thing) && box.width() > kStrip && own.width() > kPanel * box.width()) return true;
  if (thing.kind != VNKNodeKind::Text && (isRule(thing) || own.width() < kWide * box.width())) return false;
  const double wide = std::min(kPart * own.width(), kMost), high = std::min(kPart * own.height(), kMost);
  const double in = std::min(own.right, box.right) - std::max(own.left, box.left);
  const bool over = own.top - high > box.top && own.bottom < box.top - high && own.bottom > box.bottom;
  const bool under = own.bottom + high < box.bottom && own.top > box.bottom + high && own.top < box.top;
  return in > wide && (over || under);
}

// Whether a picture reaches from the head of a box to its foot at one side, as those behind its text do.
bool isBackdrop(const VNKNode& thing, const Rect& box) {
  const auto near = [](double a, double b) { return std::fabs(a - b) < 2; };
  return thing.kind == VNKNodeKind::Drawn && near(thing.box.top, box.top) && near(thing.box.bottom, box.bottom) &&
         (near(thing.box.left, box.left) || near(thing.box.right, box.right));
}

bool canHold(const VNKNode& node) {
  return node.kind == VNKNodeKind::Drawn && std::min(node.box.width(), node.box.height()) > 2 * kVNKRuleThin;
}

// Whether the ground behind one column of a table begins or ends where another one does. A single one beside a list is
// a box, also below the head of its page, with cards as wide as itself, and where the whole sheet has a ground.
bool isBesideGround(const VNKNode& ground, const Nodes& things, const Rect& sheet) {
  const auto meet = [](double a, double b) { return std::fabs(a - b) < kOver; };
  return std::ranges::any_of(things, [&](const Node& thing) {
    const Rect &own = ground.box, &other = thing->box;
    const bool begins = meet(own.left, other.left), ends = meet(own.right, other.right);
    return canHold(*thing) && std::min(own.top, other.top) - std::max(own.bottom, other.bottom) > kOver &&
           !rectInsideTol(sheet, other, kOver) &&
           (begins != ends || meet(own.left, other.right) || meet(own.right, other.left));
  });
}

// Such a ground belongs to all the rows, whose texts are drawn in turns there and beside it. Nothing where none are, or
// most of its texts stand alone on their lines.
std::optional<Rect> findRows(const Rect& column, const Nodes& texts) {
  const auto isIn = [&column](const Node& text) { return rectInsideTol(text->box, column, kOver); };
  Span own;
  for (const Node& text : texts)
    if (isIn(text)) own = {std::min(own.first, text->first), std::max(own.last, text->last)};
  std::vector<std::pair<int, bool>> drawn;
  std::vector<double> ownBases, bases;
  Rect rows = column;
  for (const Node& text : texts) {
    const double middle = rectCentre(text->box).y;
    if (!own.Holds({text->first, text->last}) || middle > column.top || middle < column.bottom) continue;
    drawn.emplace_back(text->first, isIn(text));
    bases.push_back(text->base);
    if (drawn.back().second) ownBases.push_back(text->base);
    rows.left = std::min(rows.left, text->box.left), rows.right = std::max(rows.right, text->box.right);
  }
  const auto isAlone = [&bases](double base) {
    return std::ranges::count_if(bases, [base](double other) { return vnkIsSamePlace(base, other); }) == 1;
  };
  const bool inRows =
      takeTurns(std::move(drawn)) && 2 * std::ranges::count_if(ownBases, isAlone) < std::ssize(ownBases);
  return inRows ? std::optional(rows) : std::nullopt;
}

void widenColumns(const Nodes& things, const Nodes& texts, const Rect& sheet) {
  std::vector<std::pair<VNKNode*, Rect>> columns;
  for (const Node& thing : things) {
    const std::optional<Rect> rows = canHold(*thing) && !thing->table ? findRows(thing->box, texts) : std::nullopt;
    if (rows && isBesideGround(*thing, things, sheet)) columns.emplace_back(thing.get(), *rows);
  }
  for (const auto& [ground, rows] : columns) ground->box = rows;
}

// Lines around a box are its own, and so are pictures behind all of it.
void takeEdges(VNKNode& box, Nodes& things) {
  const Rect around = box.box;
  for (Node& thing : things)
    if (isEdge(*thing, around) || (things.size() > 1 && isBackdrop(*thing, around)))
      std::ranges::copy(std::exchange(thing, nullptr)->visuals, std::back_inserter(box.visuals));
  std::erase(things, nullptr);
}

Node lay(Nodes nodes, const std::vector<Rect>& rules);

// Columns that were drawn in turns hold several rows, without lines between all their cells.
Groups joinTurns(std::map<std::ptrdiff_t, Nodes> columns) {
  Groups cells;
  for (auto& [column, cell] : columns) {
    Groups both;
    if (!cells.empty()) both.push_back(std::move(cells.back())), cells.pop_back();
    both.push_back(std::move(cell));
    if (countReturns(both) > 0)
      cells.push_back(gather(std::move(both)));
    else
      std::ranges::move(both, std::back_inserter(cells));
  }
  return cells;
}

// The rows of a table whose cells lines part on all sides.
Node layCells(Nodes nodes, const std::vector<double>& uprights, const std::vector<Rect>& lines) {
  constexpr double kAll = 0.9;
  Rect all = nodes.front()->box;
  for (const Node& node : nodes) all = rectUnion(all, node->box);
  const auto rest = std::ranges::stable_partition(nodes, [&all](const Node& node) {
    return node->kind != VNKNodeKind::Drawn || node->box.height() > kVNKRuleThin ||
           node->box.width() < kAll * all.width();
  });
  Nodes rules(std::make_move_iterator(rest.begin()), std::make_move_iterator(rest.end()));
  nodes.erase(rest.begin(), rest.end());
  if (rules.empty() || nodes.empty()) {
    std::ranges::move(rules, std::back_inserter(nodes));
    return lay(std::move(nodes), lines);
  }
  std::ranges::sort(rules, std::greater<>(), [](const Node& rule) { return rule->box.top; });
  std::vector<std::map<std::ptrdiff_t, Nodes>> rows(rules.size() + 1);  // by column
  for (Node& node : nodes) {
    const Point middle = rectCentre(node->box);
    const auto row = std::ranges::count_if(rules, [&](const Node& rule) { return rule->box.top > middle.y; });
    const auto column = std::ranges::count_if(uprights, [&](double line) { return line < middle.x; });
    rows[static_cast<std::size_t>(row)][column].push_back(std::move(node));
  }
  Node table = makeNode(VNKNodeKind::Stack, {});
  for (std::size_t i = 0; i < rows.size(); ++i) {
    Node row = makeNode(VNKNodeKind::Row, {});
    for (Nodes& cell : joinTurns(std::move(rows[i]))) add(*row, lay(std::move(cell), lines));
    if (row->kids.size() == 1)
      add(*table, std::move(row->kids.front()));
    else if (!row->kids.empty())
      add(*table, std::move(row));
    if (i < rules.size()) add(*table, std::move(rules[i]));
  }
  return table;
}

// Lists beside each other may be drawn line by line, as the rows of a table are: where white parts them then.
std::vector<double> findLists(std::span<const Nodes> bands, const std::vector<Rect>& rules) {
  std::vector<VNKBand> all(bands.size());
  for (std::size_t i = 0; i < bands.size(); ++i)
    for (const Node& node : bands[i]) {
      if (!node->HasText() && std::min(node->box.width(), node->box.height()) > kVNKRuleThin) return {};
      all[i].push_back(node.get());
    }
  return vnkBandsFindLists(all, rules);
}

Groups partLists(Groups& bands, const std::vector<Rect>& rules) {
  const std::vector<double> cuts = findLists(bands, rules);
  if (cuts.empty()) return {};
  Groups lists(cuts.size() + 1);
  for (Nodes& band : bands)
    for (Node& node : band) {
      const auto list = std::ranges::upper_bound(cuts, rectCentre(node->box).x) - cuts.begin();
      lists[static_cast<std::size_t>(list)].push_back(std::move(node));
    }
  return lists;
}

// Other things may stand above and below such lists.
void joinLists(Groups& bands, const std::vector<Rect>& rules) {
  constexpr std::ptrdiff_t kTexts = 4;  // two names with their values
  constexpr std::size_t kLeast = 4;     // rows
  const auto hasLists = [](const Nodes& band) {
    return std::ranges::count_if(band, [](const Node& node) { return node->HasText(); }) >= kTexts;
  };
  for (std::size_t first = 0; first < bands.size(); ++first) {
    std::size_t end = first;
    while (end < bands.size() && hasLists(bands[end])) ++end;
    if (end < first + kLeast || findLists(std::span(bands).subspan(first, end - first), rules).empty()) {
      first = end;
      continue;
    }
    for (std::size_t i = first + 1; i < end; ++i) std::ranges::move(bands[i], std::back_inserter(bands[first]));
    bands.erase(bands.begin() + static_cast<std::ptrdiff_t>(first) + 1,
                bands.begin() + static_cast<std::ptrdiff_t>(end));
  }
}

// ---- Nodes

void put(VNKNode& stack, Node node) {
  if (node->kind != VNKNodeKind::Stack) return add(stack, std::move(node));
  for (Node& kid : node->kids) add(stack, std::move(kid));
}

// nullptr where elements don't tell.
Node layElements(Nodes& nodes, const std::vector<Rect>& rules) {
  std::vector<Groups> rows = vnkNodesPartByElements(nodes);
  if (rows.empty()) return nullptr;
  Node stack = makeNode(VNKNodeKind::Stack, {});
  for (Groups& row : rows) {
    Node laid = makeNode(VNKNodeKind::Row, {});
    for (Nodes& part : row) add(*laid, lay(std::move(part), rules));
    if (laid->kids.size() == 1) laid = std::move(laid->kids.front());
    put(*stack, std::move(laid));
  }
  return stack->kids.size() == 1 ? std::move(stack->kids.front()) : std::move(stack);
}

// Grounds that touch each other may run through several bands, with the same edges and nothing beside them: from the
// first to the last of these bands are rows, though some programs draw their table column by column. What is above and
// below them becomes one band each, which may have columns of its own. Returns whether there are any.
bool partStripes(Groups& bands) {
  constexpr std::size_t kFewest = 3;                 // columns
  std::map<std::vector<long>, std::size_t> stripes;  // the first band with grounds of these edges
  std::size_t first = bands.size(), last = 0;
  for (std::size_t i = 0; i < bands.size(); ++i) {
    const Nodes& band = bands[i];
    std::vector<Rect> grounds;
    for (const Node& node : band)
      if (node->kind == VNKNodeKind::Card || canHold(*node)) grounds.push_back(node->box);
    std::ranges::sort(grounds, {}, &Rect::left);
    const auto isApart = [](const Rect& one, const Rect& next) {
      return std::fabs(one.right - next.left) > kOver || std::fabs(one.top - next.top) > kOver ||
             std::fabs(one.bottom - next.bottom) > kOver;
    };
    const auto isBeside = [&grounds](const Node& node) {
      return node->box.left < grounds.front().left - kOver || node->box.right > grounds.back().right + kOver;
    };
    if (grounds.size() < kFewest || std::ranges::adjacent_find(grounds, isApart) != grounds.end() ||
        std::ranges::any_of(band, isBeside))
      continue;
    std::vector<long> edges;
    for (const Rect& ground : grounds) edges.push_back(std::lround(ground.left));
    const auto [known, fresh] = stripes.try_emplace(std::move(edges), i);
    if (!fresh) first = std::min(first, known->second), last = i;
  }
  if (last == 0) return false;
  const auto join = [&bands](std::size_t from, std::size_t end) {
    for (std::size_t i = from + 1; i < end; ++i) std::ranges::move(bands[i], std::back_inserter(bands[from]));
    if (from + 1 < end)
      bands.erase(bands.begin() + static_cast<std::ptrdiff_t>(from) + 1,
                  bands.begin() + static_cast<std::ptrdiff_t>(end));
  };
  join(last + 1, bands.size());
  join(0, first);
  return true;
}

Node lay(Nodes nodes, const std::vector<Rect>& rules) {
  if (nodes.size() == 1) return std::move(nodes.front());
  if (Node laid = layElements(nodes, rules)) return laid;
  const auto make = [&rules](VNKNodeKind kind, Groups& groups) {
    Node node = makeNode(kind, {});
    for (Nodes& group : groups) add(*node, lay(std::move(group), rules));
    return node;
  };
  for (const bool turns : {false, true}) {
    for (const bool bands : {true, false}) {
      Groups groups = part(nodes, bands);
      if (bands && !turns && partStripes(groups)) {
        // The first and the last row of a table may have no ground, and are found among what is above and below it.
        Node stack = makeNode(VNKNodeKind::Stack, {});
        for (Nodes& group : groups) put(*stack, lay(std::move(group), rules));
        return stack;
      }
      joinAsDrawn(groups, turns);
      if (bands) joinParagraphs(groups), joinColumns(groups);
      if (groups.size() == 1 && groups.front().size() == 1) return std::move(groups.front().front());
      if (groups.size() > 1 && bands) {
        Groups lists = partLists(groups, rules);
        if (lists.size() > 1) return make(VNKNodeKind::Row, lists);
        joinLists(groups, rules);
      }
      if (groups.size() > 1) return make(bands ? VNKNodeKind::Stack : VNKNodeKind::Row, groups);
      nodes = gather(std::move(groups));
    }
  }
  for (const double least : {0.9, 0.3}) {  // of its height; some rows may have fewer columns
    Nodes uprights = takeUprights(nodes, least);
    if (uprights.empty()) continue;
    std::vector<double> between;
    for (const Node& each : uprights) between.push_back(rectCentre(each->box).x);
    Node table = std::move(uprights.front());
    for (const Node& each : uprights)
      if (each) table->box = rectUnion(table->box, each->box), table->visuals.push_back(each->visuals.front());
    if (between.size() == 2) takeEdges(*table, nodes);  // it is a box with a border
    if (nodes.empty()) return table;
    table->kind = VNKNodeKind::Card;
    takeShortUprights(*table, nodes);
    add(*table, layCells(std::move(nodes), between, rules));
    return table;
  }
  // The order tells nothing.
  Groups bands = part(nodes, true);
  const std::size_t backToBands = countReturns(bands), bandCount = bands.size();
  nodes = gather(std::move(bands));
  Groups strips = part(nodes, false);
  if (strips.size() > 1 && (bandCount == 1 || countReturns(strips) < backToBands))
    return make(VNKNodeKind::Row, strips);
  nodes = gather(std::move(strips));
  for (const double over : {0.0, 0.15, 0.3}) {
    bands = part(nodes, true, over);
    if (bands.size() > 1) return make(VNKNodeKind::Stack, bands);
    nodes = gather(std::move(bands));
  }
  Node heap = makeNode(VNKNodeKind::Heap, {});
  for (Node& node : nodes) add(*heap, std::move(node));
  return heap;
}

// Lines from side to side part the rows of a table, however their texts stand: those above and below each one, and what
// is drawn along it. None where something runs across such a line.
Groups partRows(const VNKRuledTable& table, Nodes& things) {
  const std::vector<double> levels = table.FindLevels();
  const auto isOn = [](const Node& thing, double level) {
    return thing->box.top < level + kVNKRuleThin && thing->box.bottom > level - kVNKRuleThin;
  };
  const auto isAcross = [&](const Node& thing) {
    return std::ranges::any_of(levels, [&](double level) {
      return thing->box.top > level + kOver && thing->box.bottom < level - kOver && !isOn(thing, level);
    });
  };
  if (std::ranges::any_of(things, isAcross)) return {};
  Groups rows(2 * levels.size() + 1);
  for (Node& thing : things) {
    std::size_t row = 0;
    for (std::size_t i = 0; i < levels.size(); ++i) {
      if (!thing->HasText() && isOn(thing, levels[i])) {
        row = 2 * i + 1;
        break;
      }
      if (rectCentre(thing->box).y < levels[i]) row = 2 * i + 2;
    }
    rows[row].push_back(std::move(thing));
  }
  std::erase_if(rows, [](const Nodes& row) { return row.empty(); });
  return rows;
}

// Several rows may have no lines between them. Cells with another line than those beside them are still one row.
Node stackRows(Groups rows, const std::vector<Rect>& rules) {
  if (rows.size() == 1) return lay(std::move(rows.front()), rules);
  const auto isRow = [](const Node& node) {
    return node->kind == VNKNodeKind::Row &&
           std::ranges::count_if(node->kids, [](const Node& kid) { return kid->HasText(); }) > 1;
  };
  Node stack = makeNode(VNKNodeKind::Stack, {});
  for (Nodes& each : rows) {
    Node row = lay(std::move(each), rules);
    if (row->kind == VNKNodeKind::Stack && std::ranges::count_if(row->kids, isRow) > 1)
      for (Node& kid : row->kids) add(*stack, std::move(kid));
    else
      add(*stack, std::move(row));
  }
  return stack;
}

// ---- Boxes

// A badge may stick out at the head of its card.
bool isOn(const Rect& thing, const Rect& box) {
  constexpr double kMost = 0.5, kSmall = 0.25;
  if (rectInsideTol(thing, box, kOver)) return true;
  return thing.left > box.left - kOver && thing.right < box.right + kOver && thing.top > box.top &&
         thing.height() < kSmall * box.height() && thing.height() > 2 * kVNKRuleThin &&
         box.top - thing.bottom > kMost * thing.height();
}

bool isSameBox(const Rect& a, const Rect& b) {
  return rectInsideTol(a, b, 2) && rectInsideTol(b, a, 2);
}

// Whether upright lines lead down from both ends: words that fill the cell above it are not underlined by it.
bool isHeadOfCells(const Rect& line, const std::vector<Rect>& rules) {
  constexpr double kDeep = 4;  // points; a frame around words ends with its lower line
  const auto leadsDown = [&](double x) {
    return std::ranges::any_of(rules, [&](const Rect& rule) {
      return rule.height() > rule.width() && std::fabs(rectCentre(rule).x - x) < kOver &&
             rule.top > line.bottom - kOver && rule.bottom < line.bottom - kDeep;
    });
  };
  return leadsDown(line.left) && leadsDown(line.right);
}

// Lines under words and grounds behind some of them go where their text goes.
bool giveToText(const VNKNode& thing, const Nodes& texts, const std::vector<Rect>& rules) {
  constexpr double kDeep = 0.35, kHigh = 1.1, kWhole = 0.98, kBlank = 0.4;  // ems; the third: of its width
  if (thing.table) return false;
  for (const Node& text : texts) {
    const Rect& box = text->box;
    const double over = isRule(thing) ? std::max(kOver, kBlank * text->size) : kOver;  // blanks are underlined, too
    const bool within = thing.box.left > box.left - kOver && thing.box.right < box.right + over &&
                        thing.box.bottom > text->base - kDeep * text->size &&
                        thing.box.top < text->base + kHigh * text->size;
    if (!within || (!isRule(thing) && thing.box.width() > kWhole * box.width())) continue;
    if (isRule(thing) && isHeadOfCells(thing.box, rules)) return false;
    std::ranges::copy(thing.visuals, std::back_inserter(text->visuals));
    return true;
  }
  return false;
}

// Office programs draw the white ground of a paragraph, also line by line. That is no higher than its lines, and no
// box: it goes with the first text that it touches.
bool giveToFirst(const VNKNode& ground, const Nodes& texts) {
  constexpr double kMore = 0.3;  // ems
  VNKNode* first = nullptr;
  Rect lines;
  for (const Node& text : texts) {
    const double middle = rectCentre(text->box).y;
    if (middle > ground.box.top || middle < ground.box.bottom || text->box.right < ground.box.left - kOver ||
        text->box.left > ground.box.right + kOver)
      continue;
    lines = first ? rectUnion(lines, text->box) : text->box;
    if (!first) first = text.get();
  }
  if (!first || ground.box.top > lines.top + kMore * first->size ||
      ground.box.bottom < lines.bottom - kMore * first->size)
    return false;
  std::ranges::copy(ground.visuals, std::back_inserter(first->visuals));
  return true;
}

// Browsers draw each dot and dash of a line by itself, one behind the other. The one in its corner is longer.
bool isNextDash(const Rect& last, const Rect& dash) {
  constexpr double kMost = 8, kApart = 3, kCorner = 2, kSame = 0.3;  // points; times its length, also the next; points
  return dash.width() < kMost && dash.height() < kVNKNodeThin && last.width() > dash.width() - kSame &&
         last.width() < kCorner * dash.width() + kSame && std::fabs(dash.top - last.top) < kSame &&
         std::fabs(dash.bottom - last.bottom) < kSame && dash.left > last.left &&
         dash.left - last.right < kApart * dash.width();
}

// Browsers draw the soft shadow of a box right before its ground. It is larger, and lies below what is around that.
bool isShadowOf(const DKVisual* shadow, const Rect& soft, const Rect& ground) {
  constexpr double kWide = 60, kSame = 2;  // points
  const double left = ground.left - soft.left, right = soft.right - ground.right;
  return shadow->kind == DKVisualKind::Path && shadow->gstate->softMask && left > -kSame && left < kWide &&
         std::fabs(left - right) < kSame && std::fabs(soft.top - ground.top) < kWide &&
         soft.bottom < ground.bottom + kSame && soft.bottom > ground.bottom - kWide;
}

// Word processors fill a cell in parts of one colour: both sides, what is below its text, and behind that. Returns how
// many make one ground from a thing on; 1 for all others.
std::size_t countParts(std::span<const VNKDrawn> drawn) {
  constexpr std::size_t kLeast = 3, kMost = 12;
  constexpr double kHole = 0.01;  // of it
  const auto fillOf = [](const VNKDrawn& each) -> const DKPathObject* {
    const auto* path = each.visual->kind == DKVisualKind::Path ? static_cast<DKPathObject*>(each.visual) : nullptr;
    return path && path->fill && dkPathIsRectangle(path->path) ? path : nullptr;
  };
  const DKPathObject* first = fillOf(drawn.front());
  if (!first || drawn.size() < kLeast || vnkIsLevelLine(drawn.front().box)) return 1;
  Rect all = drawn.front().box;
  double filled = rectArea(all);
  for (std::size_t i = 1; i < std::min(drawn.size(), kMost); ++i) {
    const Rect& box = drawn[i].box;
    const DKPathObject* path = fillOf(drawn[i]);
    if (!path || !dkColourEqual(path->gstate->fill, first->gstate->fill)) return 1;
    const bool areSides = i > 1 || (box.left > all.right + kOver && std::fabs(box.top - all.top) < kHair &&
                                    std::fabs(box.bottom - all.bottom) < kHair);
    if (!areSides) return 1;
    all = rectUnion(all, box);
    filled += rectArea(box);
    if (all.height() < kVNKNodeThin) return 1;  // pieces of a line
    if (i + 1 >= kLeast && std::fabs(filled - rectArea(all)) < kHole * rectArea(all)) return i + 1;
  }
  return 1;
}

class Builder {
 public:
  Builder(DKPage* page, const std::unordered_set<const DKVisual*>& without, const DKMatrix& turn)
      : page_(page), without_(without) {
    calcInverseMatrix(upright_, turn);
  }

  Node Run() {
    std::vector<Rect> rules = vnkPageFindRules(page_);
    for (Rect& rule : rules) rule = dkRectTransform(rule, upright_);
    Nodes things = readDrawn(rules);
    Nodes texts = vnkPageReadPieces(page_, rules, upright_, vnkDocIsFromBrowser(page_->doc));
    std::erase_if(texts, [this](const Node& text) { return without_.contains(text->visuals.front()); });
    const auto isCell = [&things](const VNKNode& ground) {
      return std::ranges::any_of(
          things, [&](const Node& each) { return each && each->table && rectInsideTol(ground.box, each->box, kOver); });
    };
    for (Node& thing : things)
      if (unseen_.contains(thing.get()) && !isCell(*thing) && giveToFirst(*thing, texts)) thing = nullptr;
    std::erase_if(things, [&](const Node& thing) { return !thing || giveToText(*thing, texts, rules); });
    const Rect sheet = dkRectTransform(page_->cropBox, upright_);
    widenColumns(things, texts, sheet);
    // The largest ones first, and what was drawn first of those of one size.
    std::ranges::stable_sort(things, std::greater<>(), [](const Node& node) { return rectArea(node->box); });
    Nodes boxes;
    std::vector<std::size_t> holders;  // few of the thousands of marks that a chart may have
    for (Node& thing : things) {
      const bool holds = canHold(*thing);
      const auto same =
          std::ranges::find_if(holders, [&](std::size_t i) { return holds && isSameBox(boxes[i]->box, thing->box); });
      if (!holds || same == holders.end()) {
        if (holds) holders.push_back(boxes.size());
        boxes.push_back(std::move(thing));
      } else {
        VNKNode& box = *boxes[*same];
        std::ranges::copy(thing->visuals, std::back_inserter(box.visuals));
        if (thing->table) box.table = std::move(thing->table);
      }
    }
    // A picture behind the head of a page and the like is a ground of what is around it.
    std::vector<bool> behind(boxes.size());
    for (std::size_t i = 0; i < boxes.size(); ++i) {
      const auto isPartlyThere = [&](const Node& thing) {
        return isPartlyOn(*thing, boxes[i]->box) && (thing->HasText() || isAbove(*thing, *boxes[i]));
      };
      behind[i] = canHold(*boxes[i]) && !boxes[i]->table &&
                  (std::ranges::any_of(texts, isPartlyThere) || std::ranges::any_of(boxes, isPartlyThere));
    }
    std::erase_if(holders, [&behind](std::size_t i) { return behind[i]; });
    std::vector<Nodes> in(boxes.size() + 1);  // the last one is the paper
    const auto holder = [&](const VNKNode& thing, std::size_t end) {
      for (const std::size_t i : holders | std::views::reverse)
        if (i < end && isOn(thing.box, boxes[i]->box)) return i;
      return boxes.size();
    };
    Node paper = makeNode(VNKNodeKind::Card, sheet);
    for (Node& text : texts) in[holder(*text, boxes.size())].push_back(std::move(text));
    for (std::size_t i = boxes.size(); i-- > 0;) {
      if (in[i].empty() && boxes[i]->visuals.empty()) continue;
      const std::size_t up = holder(*boxes[i], i);
      VNKNode& around = up < boxes.size() ? *boxes[up] : *paper;
      if (behind[i]) {
        std::ranges::copy(boxes[i]->visuals, std::back_inserter(around.visuals));
        continue;
      }
      in[up].push_back(hold(std::move(boxes[i]), std::move(in[i]), rules));
    }
    if (!in.back().empty()) add(*paper, lay(std::move(in.back()), rules));
    paper->box = sheet;
    return paper;
  }

 private:
  static Node hold(Node box, Nodes things, const std::vector<Rect>& rules) {
    takeEdges(*box, things);
    if (things.empty()) return box;
    box->kind = VNKNodeKind::Card;
    const Rect own = box->box;
    Groups rows = box->table ? partRows(*box->table, things) : Groups();
    add(*box, rows.empty() ? lay(std::move(things), rules) : stackRows(std::move(rows), rules));
    box->box = box->table ? box->table->box : own;
    return box;
  }

  // Whether a drawn thing covers another one where both are.
  bool isAbove(const VNKNode& thing, const VNKNode& other) const {
    const auto orderOf = [this](const VNKNode& node) {
      return node.visuals.empty() ? 0 : order_.at(node.visuals.front());
    };
    return orderOf(thing) > orderOf(other);
  }

  Nodes readDrawn(const std::vector<Rect>& rules) {
    constexpr double kDot = 0.1;  // points
    Nodes drawn;
    Rect last;
    const std::vector<VNKDrawn> all = vnkPageFindDrawn(page_);
    const bool browser = vnkDocIsFromBrowser(page_->doc);
    std::size_t parts = 0;  // that still belong to the last one
    for (std::size_t i = 0; i < all.size(); ++i) {
      const VNKDrawn& each = all[i];
      if ((each.box.width() < kDot && each.box.height() < kDot) || without_.contains(each.visual)) {
        parts = 0;
        continue;
      }
      const Rect box = dkRectTransform(each.box, upright_);
      if (parts > 0 || (!drawn.empty() && isNextDash(last, box))) {
        drawn.back()->box = rectUnion(drawn.back()->box, box);
        parts -= parts > 0;
      } else if (!drawn.empty() && isShadowOf(drawn.back()->visuals.back(), last, box)) {
        drawn.back()->box = box;
      } else {
        drawn.push_back(makeNode(VNKNodeKind::Drawn, box));
        parts = browser ? 0 : countParts(std::span(all).subspan(i)) - 1;
      }
      last = box;
      drawn.back()->visuals.push_back(each.visual);
      if (!browser && !isRule(*drawn.back()) && vnkIsUnseen(each, all)) unseen_.insert(drawn.back().get());
      order_.emplace(each.visual, order_.size());
    }
    VNKRuledBoxes boxes = vnkRulesFindBoxes(rules);
    joinBorders(drawn, boxes.tables);
    for (const Rect& frame : boxes.frames) joinFrame(drawn, frame);
    for (VNKRuledTable& table : boxes.tables) {
      drawn.push_back(makeNode(VNKNodeKind::Drawn, table.box));
      rectGrow(drawn.back()->box, kHair / 2, kHair / 2);  // lines at its sides lie on it, too
      drawn.back()->table = std::make_unique<VNKRuledTable>(std::move(table));
    }
    return drawn;
  }

  DKPage* page_;
  const std::unordered_set<const DKVisual*>& without_;
  DKMatrix upright_;
  std::unordered_map<const DKVisual*, std::size_t> order_;  ///< in which things are drawn
  std::unordered_set<const VNKNode*> unseen_;               ///< grounds
};

}  // namespace

bool vnkDocIsFromBrowser(DKDoc* doc) {
  const istr producer = dkDocGetInfo(doc, "Producer");
  return istristr(producer, u"skia") != istr::npos && istristr(producer, u"docs") == istr::npos;  // a word processor
}

bool vnkPageIsSheet(const DKPage* page) {
  constexpr double kLeast = 140;  // points
  return std::min(page->cropBox.width(), page->cropBox.height()) >= kLeast;
}

DKMatrix vnkPageGetReadingTurn(const DKPage* page) {
  constexpr std::array<DKMatrix, 4> kTurns{{{1, 0, 0, 1}, {0, 1, -1, 0}, {-1, 0, 0, -1}, {0, -1, 1, 0}}};
  return kTurns[static_cast<std::size_t>(page->rotation & 3)];
}

bool vnkIsTurnedAlike(const DKMatrix& a, const DKMatrix& b) {
  constexpr double kSame = 0.001;
  return std::fabs(a.a - b.a) + std::fabs(a.b - b.b) + std::fabs(a.c - b.c) + std::fabs(a.d - b.d) < kSame;
}

static VNKPageTree makeTree(DKPage* page, const std::unordered_set<const DKVisual*>& without) {
  const DKMatrix turn = vnkPageGetReadingTurn(page);
  const std::shared_ptr<VNKNode> root = Builder(page, without, turn).Run();
  VNKPageTree tree{root, {}, {}, turn};
  tree.browser = vnkDocIsFromBrowser(page->doc);
  tree.goesOn = tree.browser && dkDocFindPage(page->doc, page->ref) > 0;
  DKMatrix upright;
  calcInverseMatrix(upright, turn);
  for (const DKVisual* each : without) tree.fixed.push_back(dkRectTransform(each->bbox, upright));
  vnkNodeForEach(*root, [&tree](const VNKNode& node) {
    for (const DKVisual* each : node.visuals) tree.nodes[each] = &node;
    for (const DKVisual* each : node.blanks) tree.nodes[each] = &node;
  });
  return tree;
}

namespace {

// Each key may ask for the trees of several pages, and of some of them more than once.
struct KnownTrees {
  struct Known {
    VNKPageState state;
    std::vector<std::pair<std::unordered_set<const DKVisual*>, VNKPageTree>> trees;  ///< by what was left out
  };
  std::unordered_map<DKRef, Known> pages;
};

}  // namespace

VNKPageTree vnkPageMakeTree(DKPage* page, const std::unordered_set<const DKVisual*>& without) {
  constexpr std::size_t kMostPages = 32, kMostTrees = 4;
  auto& pages = dkDocCache<KnownTrees>(page->doc).pages;
  if (pages.size() >= kMostPages && !pages.contains(page->ref)) pages.clear();
  KnownTrees::Known& known = pages[page->ref];
  if (!known.state.Holds(page)) known = {VNKPageState(page), {}};
  const auto found = std::ranges::find(known.trees, without, [](const auto& each) { return each.first; });
  if (found != known.trees.end()) return found->second;
  if (known.trees.size() == kMostTrees) known.trees.erase(known.trees.begin());
  return known.trees.emplace_back(without, makeTree(page, without)).second;
}
