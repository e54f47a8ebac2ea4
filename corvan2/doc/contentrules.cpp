#include "corvan2/doc/contentrules.h"

#include <algorithm>
#include <iterator>
#include <optional>

#include "corvan2/doc/grounds.h"
#include "corvan2/doc/pageitems.h"

namespace {

constexpr double kFar = 31;   // points: office programs allow no more between a text and its line
constexpr double kSlack = 3;  // points by which letters reach over a line, and by which it may be shorter than these

// What stands nearest to a line on one of its sides.
struct Neighbour {
  double distance = kFar;
  DItem* item = nullptr;  ///< nullptr when it can't have the line
};

bool canHave(const DItem& item, const Rect& line) {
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

}  // namespace

void vnkItemsTakeRules(VNKPageItems& items, const VNKGrounds& grounds) {
  constexpr double kLeast = 0.5;  // of the text's width; shorter ones part notes from it
  for (const auto& [line, colour] : grounds.GetAcross(kLeast * items.text.width())) {
    Neighbour above, below;
    for (std::size_t i = items.before; i < items.size(); ++i) look(items[i], line, above, below);
    for (DItem& head : items.running)
      if (head.page == items.index) look(head, line, above, below);
    const bool isBelow = above.distance <= below.distance;
    const Neighbour& next = isBelow ? above : below;
    const auto first = items.content.items.begin() + static_cast<std::ptrdiff_t>(items.before);
    const auto item =
        std::find_if(first, items.content.items.end(), [&](const DItem& each) { return &each == next.item; });
    if (next.distance < -kSlack || item == items.content.items.end()) continue;
    const double distance = std::max(next.distance, 0.0);
    auto& para = std::get<ParaInfo>(item->what);
    std::optional<ParaRule>& rule = isBelow ? para.ruleBelow : para.ruleAbove;
    if (rule) continue;  // a thin one beside a thick one
    rule = {.height = line.height(), .distance = distance, .colour = colour};
    if (isBelow)
      takeFrom(para.props.spaceAfter, distance);
    else if (ParaInfo* before = item == first ? nullptr : std::get_if<ParaInfo>(&std::prev(item)->what))
      takeFrom(before->props.spaceAfter, distance);
  }
}
