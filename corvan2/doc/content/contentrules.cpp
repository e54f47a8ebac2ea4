#include "corvan2/doc/content/contentrules.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <optional>
#include <vector>

#include "corvan2/doc/items/grounds.h"
#include "corvan2/doc/items/pageitems.h"
#include "corvan2/doc/items/paratext.h"
#include "dkd/document/dkpage.h"
#include "global/ichartype.h"

namespace {

constexpr double kFar = 31;   // points: office programs allow no more between a text and its line
constexpr double kSlack = 3;  // points by which letters reach over a line, and by which it may be shorter than these

// What stands nearest to a line on one of its sides.
struct Neighbour {
  double distance = kFar;
  DItem* item = nullptr;  ///< nullptr when it can't have the line
};

bool canHave(const DItem& item, const Rect& line) {
  if (const auto* table = std::get_if<VNKTable>(&item.what)) return !table->ruled;
  return std::holds_alternative<ParaInfo>(item.what) && item.turn == 0 && item.box.left > line.left - kSlack &&
         item.box.right < line.right + kSlack;
}

void look(DItem& item, const Rect& line, Neighbour& above, Neighbour& below) {
  if (!rectOverlapX(item.box, line)) return;
  const double at = rectCentre(line).y;
  const bool higher = rectCentre(item.box).y > at;
  const double distance = higher ? item.box.bottom - at : at - item.box.top;
  Neighbour& side = higher ? above : below;
  if (distance < side.distance) side = {distance, canHave(item, line) ? &item : nullptr};
}

// The white between two texts is parted by the line.
void takeFrom(double& white, double distance) {
  white = std::max(white - distance, 0.0);
}

// Behind "Name:" there is a line to write on, as long as it was.
bool takeBehindLabel(DItem& item, const Rect& line, double left) {
  constexpr double kOneLine = 1.6, kNear = 15;  // of its leading; points from the label
  auto* para = std::get_if<ParaInfo>(&item.what);
  const Rect& box = item.box;
  const double height = rectCentre(line).y - box.bottom;
  if (!para || para->runs.empty() || para->runs.back().text.ends_with(u'\t') || item.turn != 0 || para->fromRight ||
      box.height() > kOneLine * para->props.leading || line.left < box.right - kSlack ||
      line.left > box.right + kNear || height < -kSlack || height > box.height() / 2)
    return false;
  DKTLParaProps& props = para->props;
  if (props.align == DKTLAlign::Centre || props.align == DKTLAlign::Right) {
    props.align = DKTLAlign::Left;
    props.start = props.first = box.left - left;
  }
  props.end = 0;
  props.tabs = {{.at = line.right - left, .kind = DKTLTabKind::End, .leader = U'_'}};
  para->runs.back().text += u" \t";
  return true;
}

// Lines to sign on stand beside each other, with names or "Place, date" below them: each keeps its length.
void takeIntoCells(VNKTable& table, const VNKGroundLine& line) {
  Neighbour above, below;
  const auto forEachItem = [&table](const auto& visit) {
    for (auto& row : table.rows)
      for (VNKTableCell& cell : row)
        for (DItem& item : cell.items) visit(item, cell);
  };
  forEachItem([&](DItem& item, const VNKTableCell&) { look(item, line.box, above, below); });
  bool behind = false;
  forEachItem([&](DItem& item, const VNKTableCell& cell) {
    behind = behind || takeBehindLabel(item, line.box, cell.box.left);
  });
  if (behind) return;
  const Neighbour& next = below.item ? below : above;
  const ParaRule rule{line.height, std::max(next.distance, 0.0), line.colour, line.dashed};
  forEachItem([&](DItem& item, const VNKTableCell& cell) {
    const bool inMiddle = std::fabs(rectCentre(item.box).x - rectCentre(line.box).x) < kSlack &&
                          item.box.left > line.box.left + 2 * kSlack;
    // "Head of Centre" below the name of who signs stands in the middle of the same line.
    const bool goesAlong = below.item && inMiddle && std::holds_alternative<ParaInfo>(item.what) &&
                           rectHasPoint(cell.box, rectCentre(below.item->box)) && item.box.top < below.item->box.top;
    if (&item != next.item && !goesAlong) return;
    auto& para = std::get<ParaInfo>(item.what);
    if (&item == next.item) (below.item ? para.ruleAbove : para.ruleBelow) = rule;
    para.props.end = std::max(cell.box.width() - line.box.width(), 0.0);
    if (inMiddle) para.props.align = DKTLAlign::Centre;
  });
}

// What stands beside each other below a line, or above it.
VNKTable* findPlaced(VNKPageItems& items, const Rect& line) {
  constexpr double kNear = 12;  // points
  for (std::size_t i = items.before; i < items.size(); ++i) {
    auto* table = std::get_if<VNKTable>(&items[i].what);
    Rect near = items[i].box;
    rectGrow(near, 0, kNear);
    if (table && table->placed && rectHasPoint(near, rectCentre(line))) return table;
  }
  return nullptr;
}

// The edges of boxes are no lines to write on, and belong to what stands in these. `above`: it lies above its line.
struct Box {
  bool above = false, below = false;
};
Box boxOf(const VNKGrounds& grounds, const Rect& line) {
  constexpr double kUp = 8;  // points
  const double y = rectCentre(line).y;
  const auto hasSide = [&](double up) {
    return grounds.AlongLine({line.left, y}, {line.left, y + up}) ||
           grounds.AlongLine({line.right, y}, {line.right, y + up});
  };
  return {hasSide(kUp), hasSide(-kUp)};
}

// Where that stands which is filled in.
Rect placeOn(const Rect& line) {
  constexpr double kWritten = 6;  // points
  return {line.top + kWritten, line.left + kSlack, line.top + 1, line.right - kSlack};
}

bool takeBehindLabels(VNKPageItems& items, const Rect& line) {
  const Rect on = placeOn(line);
  const auto first = items.content.items.begin() + static_cast<std::ptrdiff_t>(items.before);
  if (std::any_of(first, items.content.items.end(), [&on](const DItem& item) { return rectOverlap(item.box, on); }))
    return false;
  return std::any_of(first, items.content.items.end(), [&](DItem& item) {
    const Rect column = items.GetColumn(item.box);
    return column.width() > 0 && takeBehindLabel(item, line, column.left);
  });
}

// Else the line is that of a fraction.
bool mayBeginText(ichar c) {
  return vnkIsAlnum(char32_t{c}) || istrview(u"\"'‘’“”„«(,.;").find(c) != istrview::npos;
}

// "____ is the capital of France": texts may have the line before them, to fill it in or to mark them there.
bool takeBeforeText(const VNKContent& content, DItem& item, const Rect& line) {
  constexpr double kNear = 15, kLowest = 1.05, kHighest = 0.6;  // points to the text; ems below its top
  auto* para = std::get_if<ParaInfo>(&item.what);
  if (!para || para->runs.empty() || item.turn != 0 || para->fromRight) return false;
  TextRun& first = para->runs.front();
  DKTLParaProps& props = para->props;
  const std::size_t text = first.text.find(u'\t') + 1;  // behind its number
  if (text == first.text.size() || !mayBeginText(first.text[text])) return false;
  const double left = item.box.left + (text > 0 ? std::max(props.start - props.first, 0.0) : 0);
  const double size = content.styles[static_cast<std::size_t>(first.style)].size;
  const double down = item.box.top - rectCentre(line).y;
  if (line.right > left + kSlack || line.right < left - kNear || down < kHighest * size || down > kLowest * size)
    return false;
  first.text.insert(text, vnkGetLineToWriteOn(line.width(), size) + u' ');
  props.start = std::max(props.start - left + line.left, 0.0);
  if (text == 0) props.first = std::max(props.first - left + line.left, 0.0);
  return true;
}

void takeBeforeTexts(VNKPageItems& items, const Rect& line) {
  const auto findText = [&](const auto& isWanted) {
    return std::any_of(items.content.items.begin() + static_cast<std::ptrdiff_t>(items.before),
                       items.content.items.end(), [&](DItem& item) {
                         const auto isInCell = [&](VNKTableCell& cell) {
                           return std::ranges::any_of(cell.items, isWanted);
                         };
                         const auto isInRow = [&](auto& row) { return std::ranges::any_of(row, isInCell); };
                         auto* table = std::get_if<VNKTable>(&item.what);
                         return table ? std::ranges::any_of(table->rows, isInRow) : isWanted(item);
                       });
  };
  const Rect on = placeOn(line);
  if (findText([&](const DItem& item) { return rectOverlap(item.box, on); })) return;
  findText([&](DItem& item) { return takeBeforeText(items.content, item, line); });
}

// The box around all texts of a row.
Rect findTexts(const std::vector<VNKTableCell>& row) {
  Rect box;
  for (const VNKTableCell& cell : row)
    for (const DItem& item : cell.items) box = rectAddRect(box, item.box);
  return box;
}

// A table with lines at some of its rows only has them in the cells below, or in those of its last row. Returns how
// much of the white above or below the table they take.
double takeAlongRow(VNKTable& table, const VNKGroundLine& line) {
  constexpr double kMost = 0.6;  // of a cell
  const double at = rectCentre(line.box).y;
  const auto below = std::ranges::find_if(table.rows, [&](const auto& row) {
    const Rect texts = findTexts(row);
    return texts.height() > 0 && texts.top < at + kSlack;
  });
  const bool isLast = below == table.rows.end();
  std::vector<VNKTableCell>& row = isLast ? table.rows.back() : *below;
  const Rect texts = findTexts(row);
  const double distance = std::max(isLast ? texts.bottom - at : at - texts.top, 0.0);
  if (distance > kFar) return 0;
  for (VNKTableCell& cell : row) {
    const double along = std::min(cell.box.right, line.box.right) - std::max(cell.box.left, line.box.left);
    std::optional<ParaRule>& rule = isLast ? cell.ruleBelow : cell.ruleAbove;
    if (along > kMost * cell.box.width() && !rule) rule = {line.height, distance, line.colour, line.dashed};
  }
  const auto number = static_cast<std::size_t>(&row - table.rows.data());
  if (number < table.heights.size()) table.heights[number] += distance;
  if (isLast || number == 0) return distance;
  if (number <= table.heights.size()) takeFrom(table.heights[number - 1], distance);
  return 0;
}

// Returns how much of the white beside it the text or table takes with its line.
double takeNext(const Neighbour& next, const VNKGroundLine& line, bool isBelow) {
  if (auto* table = std::get_if<VNKTable>(&next.item->what)) return takeAlongRow(*table, line);
  auto& para = std::get<ParaInfo>(next.item->what);
  std::optional<ParaRule>& rule = isBelow ? para.ruleBelow : para.ruleAbove;
  if (rule || next.distance < -kSlack) return 0;  // a thin one beside a thick one
  const double distance = std::max(next.distance, 0.0);
  rule = {line.height, distance, line.colour, line.dashed};
  return distance;
}

// A line that parts sections or pages, with white on both sides: a paragraph of nothing else.
void addAlone(VNKPageItems& items, const VNKGroundLine& line) {
  constexpr double kEdge = 0.12, kShortest = 100, kHigh = 2;  // of the page; points
  const double page = dkPageGetShownHeight(items.page), y = rectCentre(line.box).y;
  Rect own = line.box;
  rectGrow(own, 0, kHigh);
  const auto isOnPage = [&items](const DItem& item) { return item.page == items.index; };
  const auto crosses = [&](const DItem& item) { return isOnPage(item) && rectOverlap(item.box, own); };
  if (!items.options.grounds || items.columns.size() > 1 || line.box.width() < kShortest ||
      items.content.styles.empty() || std::ranges::any_of(items.content.items, crosses))
    return;
  DItem item{.page = items.index, .box = own};
  ParaInfo& para = item.what.emplace<ParaInfo>();
  para.runs.push_back({});
  para.props.leading = kHigh;
  para.props.start = para.props.first = std::max(line.box.left - items.text.left, 0.0);
  para.props.end = std::max(items.text.right - line.box.right, 0.0);
  para.ruleBelow = {line.height, 0, line.colour, line.dashed};
  const bool isOuter = std::ranges::none_of(items.content.items, [&](const DItem& other) {
    return isOnPage(other) && (y < page / 2 ? other.box.bottom < y : other.box.top > y);
  });
  if (isOuter && std::min(y, page - y) < kEdge * page)
    items.running.push_back(std::move(item));
  else
    items.InsertByHeight(std::move(item));
}

void takeAcross(VNKPageItems& items, const VNKGroundLine& line, const Box& box) {
  constexpr double kHead = 0.5;  // of its distance counts: the line of a head is its own, though a text may come nearer
  Neighbour above, below;
  for (std::size_t i = items.before; i < items.size(); ++i) look(items[i], line.box, above, below);
  for (DItem& head : items.running)
    if (head.page == items.index) look(head, line.box, above, below);
  const auto far = [&items](const Neighbour& side) {
    const bool head = std::ranges::any_of(items.running, [&side](const DItem& each) { return &each == side.item; });
    return head ? kHead * side.distance : side.distance;
  };
  const bool isBelow = box.above == box.below ? far(above) <= far(below) : box.above;
  const Neighbour& next = isBelow ? above : below;
  const bool isFar = std::min(above.distance, below.distance) >= kFar;
  if (isFar && !box.above && !box.below) addAlone(items, line);
  if (!next.item) return;
  const double distance = takeNext(next, line, isBelow);
  const auto takeBelow = [distance](DItem& item) {
    if (auto* text = std::get_if<ParaInfo>(&item.what)) takeFrom(text->props.spaceAfter, distance);
    if (auto* table = std::get_if<VNKTable>(&item.what)) takeFrom(table->spaceAfter, distance);
  };
  const auto first = items.content.items.begin() + static_cast<std::ptrdiff_t>(items.before);
  const auto item =
      std::find_if(first, items.content.items.end(), [&](const DItem& each) { return &each == next.item; });
  if (item == items.content.items.end()) return;
  if (isBelow)
    takeBelow(*item);
  else if (item != first)
    takeBelow(*std::prev(item));
}

// Dots from a dish to its price are nothing to write on, nor do they part texts.
bool leadsOn(VNKPageItems& items, const Rect& line) {
  constexpr double kNear = 15;  // points
  const double y = rectCentre(line).y;
  bool from = false, to = false;
  vnkForEachItem(items.content.items, [&](const DItem& item) {
    if (item.page != items.index || !std::holds_alternative<ParaInfo>(item.what) || item.box.top < y ||
        item.box.bottom > y)
      return;
    from |= item.box.right < line.left + kSlack && item.box.right > line.left - kNear;
    to |= item.box.left > line.right - kSlack && item.box.left < line.right + kNear;
  });
  return from && to;
}

// Texts with underlined letters, which are all that their lines belong to.
std::vector<Rect> findUnderlined(VNKPageItems& items) {
  std::vector<Rect> texts;
  vnkForEachItem(items.content.items, [&](const DItem& item) {
    const auto* para = std::get_if<ParaInfo>(&item.what);
    if (para && item.page == items.index && std::ranges::any_of(para->runs, [&items](const TextRun& run) {
          return items.content.styles[static_cast<std::size_t>(run.style)].underline;
        }))
      texts.push_back(item.box);
  });
  return texts;
}

}  // namespace

void vnkItemsTakeRules(VNKPageItems& items, const VNKGrounds& grounds) {
  constexpr double kLeast = 0.5;                   // of the text's width; shorter ones part notes from it
  constexpr double kToWriteOn = 60, kToMark = 18;  // points
  const std::vector<VNKGroundLine> across = grounds.GetAcross(kToMark);
  const std::vector<Rect> underlined = findUnderlined(items);
  // Those of diagrams stand before their labels, too, but hardly below each other.
  const auto isOneOfSeveral = [&across](const Rect& line) {
    return std::ranges::count_if(across, [&line](const VNKGroundLine& other) {
             return std::fabs(other.box.left - line.left) < kSlack && std::fabs(other.box.right - line.right) < kSlack;
           }) > 1;
  };
  for (const VNKGroundLine& line : across) {
    if (line.dashed && leadsOn(items, line.box)) continue;
    if (std::ranges::any_of(underlined, [&line](const Rect& text) { return rectInsideTol(line.box, text, kSlack); }))
      continue;
    const Box box = boxOf(grounds, line.box);
    const bool toWriteOn = !box.above && !box.below;
    if (line.box.width() < kToWriteOn) {
      if (toWriteOn && isOneOfSeveral(line.box)) takeBeforeTexts(items, line.box);
      continue;
    }
    if (toWriteOn && takeBehindLabels(items, line.box)) continue;
    if (line.box.width() >= kLeast * items.text.width())
      takeAcross(items, line, box);
    else if (VNKTable* table = toWriteOn ? findPlaced(items, line.box) : nullptr)
      takeIntoCells(*table, line);
    else if (toWriteOn && std::fabs(rectCentre(line.box).x - rectCentre(items.text).x) < kSlack)
      addAlone(items, line);
  }
}
