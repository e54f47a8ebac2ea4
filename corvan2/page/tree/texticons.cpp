#include "corvan2/page/tree/texticons.h"

#include <algorithm>
#include <vector>

#include "corvan2/page/tree/nodeslike.h"
#include "global/ichartype.h"

// Figures count or name what stands beside them.
static bool hasWordsOfIcon(const VNKNode& node) {
  constexpr std::size_t kMost = 12;  // letters of all
  std::size_t letters = 0;
  for (const VNKNode* text : vnkNodeGetTexts(node)) {
    const istr said = vnkTextGetLetters(*text);
    if (vnkHasDigit(said)) return false;
    letters += said.size();
  }
  return letters <= kMost;
}

static bool isDrawn(const VNKNode& node) {
  return node.kind == VNKNodeKind::Drawn || node.kind == VNKNodeKind::Card ||
         std::ranges::any_of(node.kids, [](const auto& kid) { return isDrawn(*kid); });
}

const VNKNode* vnkTextFindIcon(const VNKNode& text) {
  constexpr double kMost = 5, kApart = 2, kLine = 8;  // ems of the text: of the icon, from there, and a line of it
  constexpr double kFlat = 1.5;                       // times as wide as high
  constexpr std::size_t kEnough = 3;                  // lines; fewer are a label, unless they go on below the icon
  const VNKNode* icon = &text;
  while (icon->up && icon->up->kind != VNKNodeKind::Row) icon = icon->up;
  const VNKNode* row = icon->up;
  if (!row || row->kids.size() != 2 || icon != row->kids.front().get() || !isDrawn(*icon) || !hasWordsOfIcon(*icon))
    return nullptr;
  const std::vector<const VNKNode*> lines = vnkNodeGetTexts(*row->kids.back());
  if (lines.empty()) return nullptr;
  const Rect& line = lines.front()->box;
  const double size = lines.front()->size;
  const auto goesOn = [&] {
    if (!row->up || row->up->kind != VNKNodeKind::Stack || row->PlaceInUp() + 1 == row->up->kids.size()) return false;
    const VNKNode& next = *row->up->kids[row->PlaceInUp() + 1];
    return next.kind == VNKNodeKind::Text && next.box.left < icon->box.right && row->box.bottom - next.box.top < size;
  };
  const double width = icon->box.width(), height = icon->box.height();  // flat ones are labels of what is beside them
  const bool small = std::max(width, height) < kMost * size && width < kFlat * height;
  const bool beside = line.left - icon->box.right < kApart * size && line.width() > kLine * size;
  return small && beside && (lines.size() >= kEnough || (lines.size() > 1 && goesOn())) ? icon : nullptr;
}
