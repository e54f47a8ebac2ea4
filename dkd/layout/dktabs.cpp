#include "dkd/layout/dktabs.h"

#include <algorithm>
#include <cmath>

#include "global/ichartype.h"

namespace {

constexpr double kBeyond = 0.05;      // points from which on a stop lies behind a place
constexpr double kStandard = 72;      // points between the stops of paragraphs without own ones
constexpr double kSameWidth = 0.05;   // points
constexpr double kLeastWidth = 0.25;  // ems between two texts that have no room for their stop
constexpr std::uint16_t kEnd = DKTL_PARA_END | DKTL_LINE_BREAK;

double unitOf(const DKTLStory& story, const DKTLChar& c) {
  const DKTLStyle& style = story.styles[c.style];
  return style.size * style.scale * std::hypot(style.shape.a, style.shape.b);
}

bool isDecimalSign(const DKTLStory& story, std::uint32_t at, std::uint32_t end) {
  const ichar sign = story.chars[at].unit;
  return (sign == u'.' || sign == u',') && at + 1 < end && vnkIsDigit(story.chars[at + 1].unit);
}

// What stands before the stop of the text behind a tab, which reaches to the next tab or to the line's end.
double widthBeforeStop(const DKTLStory& story, DKTLTabKind kind, std::uint32_t first, std::uint32_t end) {
  if (kind == DKTLTabKind::Start) return 0;
  double width = 0, visible = 0;
  for (std::uint32_t i = first; i < end && !(story.chars[i].flags & (DKTL_TAB | kEnd)); ++i) {
    const DKTLChar& c = story.chars[i];
    if (kind == DKTLTabKind::Decimal && isDecimalSign(story, i, end)) return width;
    if (c.flags & DKTL_SOFT_HYPHEN && i + 1 < end) continue;
    width += dkTLCharWidth(story, c);
    if (!(c.flags & (DKTL_GAP | DKTL_BLANK))) visible = width;
  }
  return kind == DKTLTabKind::Centre ? visible / 2 : visible;
}

}  // namespace

std::optional<DKTLTab> dkTLTabNext(const DKTLParaProps& props, double x) {
  std::optional<DKTLTab> next;
  const auto offer = [&](const DKTLTab& tab) {
    if (tab.at > x + kBeyond && (!next || tab.at < next->at)) next = tab;
  };
  if (props.tabs) {
    for (const DKTLTab& tab : *props.tabs) offer(tab);
  } else {
    offer({kStandard * (std::floor((x + kBeyond) / kStandard) + 1)});
  }
  offer({props.start});
  return next;
}

bool dkTLSetTabs(DKTLStory& story, const DKTLParaProps& props, std::uint32_t first, std::uint32_t end, double x) {
  bool changed = false;
  for (std::uint32_t i = first; i < end; ++i) {
    DKTLChar& c = story.chars[i];
    const std::optional<DKTLTab> stop = c.flags & DKTL_TAB ? dkTLTabNext(props, x) : std::nullopt;
    if (const double unit = unitOf(story, c); stop && unit > 0) {
      const double width =
          std::max(stop->at - x - widthBeforeStop(story, stop->kind, i + 1, end), kLeastWidth * std::abs(unit));
      if (std::abs(width - dkTLCharWidth(story, c)) > kSameWidth) {
        c.adjust = (static_cast<double>(c.advance) - width) / unit * 1000;
        changed = true;
      }
    }
    if (!(c.flags & DKTL_SOFT_HYPHEN) || i + 1 == end) x += dkTLCharWidth(story, c);
  }
  return changed;
}
