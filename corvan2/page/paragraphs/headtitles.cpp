#include "corvan2/page/paragraphs/headtitles.h"

#include <algorithm>
#include <cmath>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/paragraphs/linebegins.h"

// Signs that its font lacks, and blanks at its ends, bring it a little out of the middle. The lines beside it may begin
// a little below it, where the head gets narrower.
std::optional<std::pair<double, double>> vnkLineFindHead(const VNKPage& page, const VNKLine& each, double textSize) {
  constexpr double kTitle = 1.2, kLeast = 2, kNearly = 1, kBelow = 1;  // times the size of the text; ems
  if (each.size < kTitle * std::max(textSize, page.mainSize) || each.label || each.tab || each.leader) return {};
  const double middle = each.base + each.size / 3;
  for (const double lowest : {middle, each.base - kBelow * each.size}) {
    double left = -HUGE_VAL, right = HUGE_VAL;
    for (const Rect& wall : vnkPageGetObstacles(page, each.turn).walls) {
      if (wall.bottom > middle || wall.top < lowest) continue;
      if (wall.right < each.left + kVNKSamePlace) left = std::max(left, wall.right);
      if (wall.left > each.right - kVNKSamePlace) right = std::min(right, wall.left);
    }
    const double before = each.left - left, behind = right - each.right;
    const auto isBeside = [&](const VNKLine& other) {
      return &other != &each && other.turn == each.turn && other.bottom < middle && other.top > middle &&
             other.left > left && other.right < right;
    };
    if (std::max(before, behind) < HUGE_VAL && before > kLeast * each.size &&
        std::abs(before - behind) < kNearly * each.size && std::ranges::none_of(page.lines, isBeside)) {
      const double white = std::min(before, behind) - each.size / 2;
      return std::pair(each.left - white, each.right + white);
    }
  }
  return {};
}

// A title and what stands right above or below it, one narrower than the other at both sides. Their authors often put
// them there by eye.
bool vnkLineIsInMiddleOfTitle(const VNKPage& page, const VNKLine& each, double textSize) {
  constexpr double kTitle = 1.2, kNear = 2.5, kNearly = 0.5, kNarrower = 1;  // times the size of the text; ems
  if (each.label || each.tab || each.leader) return false;
  const double text = std::max(textSize, page.mainSize);
  const auto isSuch = [&](const VNKLine& other) {
    const double size = std::max(each.size, other.size), left = other.left - each.left,
                 right = each.right - other.right;
    return &other != &each && other.turn == each.turn && size > kTitle * text && !other.label && !other.tab &&
           !other.leader && std::abs(other.base - each.base) > size / 2 &&
           std::abs(other.base - each.base) < kNear * size && std::abs(left - right) < 2 * kNearly * size &&
           std::min(std::abs(left), std::abs(right)) > kNarrower * size && (left > 0) == (right > 0) &&
           !vnkLineBeginsWhereOthersDo(page, other);
  };
  return std::ranges::any_of(page.lines, isSuch) && !vnkLineBeginsWhereOthersDo(page, each);
}

void vnkGalleyCentreTitle(const VNKPage& page, VNKGalley& galley) {
  constexpr std::size_t kFewest = 3;  // paragraphs
  constexpr double kNearly = 0.5;     // ems
  const auto isCentred = [](const VNKPara& para) { return para.props.align == DKTLAlign::Centre; };
  const auto found = std::ranges::find_if_not(galley.paras, isCentred);
  if (galley.paras.size() < kFewest || found == galley.paras.end() ||
      !std::all_of(found + 1, galley.paras.end(), isCentred) || found->end - found->first > 1)
    return;
  const VNKLine& only = page.lines[galley.lines[found->first]];
  const auto isInMiddle = [&](std::uint32_t i) {
    const VNKLine& other = page.lines[i];
    const double before = other.left - only.left, behind = only.right - other.right;
    return &other == &only || std::fabs(before - behind) < 2 * kNearly * only.size;
  };
  // Lines as long as each other have one edge, too.
  const auto beginsThere = [&](std::uint32_t i) {
    const VNKLine& other = page.lines[i];
    return &other != &only && vnkIsAligned(other.left, only.left, only.size);
  };
  if (only.label || only.tab || only.leader || !std::ranges::all_of(galley.lines, isInMiddle) ||
      std::ranges::any_of(galley.lines, beginsThere))
    return;
  found->props.align = DKTLAlign::Centre;
  found->props.start = found->props.first = found->props.end = 0;
}
