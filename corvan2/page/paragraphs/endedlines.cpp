#include "corvan2/page/paragraphs/endedlines.h"

#include <algorithm>
#include <cmath>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/paragraphs/entrylines.h"
#include "corvan2/page/paragraphs/lineplaces.h"
#include "global/ichartype.h"

namespace {

constexpr double kWidest = 12;  // ems; longer lines are running text

// What begins with a small letter goes on with the line above.
bool mayBegin(const VNKLine& each) {
  return !each.lower && !each.hyphen && !each.label && !each.leader && !each.fixed && !each.tab && !each.sentenceEnd;
}
bool isShort(const VNKLine& each) {
  return each.right - each.left < kWidest * each.size;
}

bool areLike(const VNKLine& above, const VNKLine& next) {
  return above.font == next.font && vnkIsSameSize(above.size, next.size);
}

bool isToSignOn(istrview text) {
  constexpr std::size_t kLeast = 8;  // underscores
  return text.size() >= kLeast && text.find_first_not_of(u"_ ") == istrview::npos;
}

}  // namespace

VNKEndedLines::VNKEndedLines(const VNKParaFacts& facts) : facts_(facts) {
  constexpr std::size_t kMost = 1000;  // frames; maps have more, and no cards
  if (facts.page.galleys.size() > kMost) return;
  for (const VNKGalley& galley : facts.page.galleys) {
    if (galley.running || galley.frame || facts.cells.Get(galley)) continue;
    for (std::size_t first = 0, end = 0; first < galley.lines.size(); first = end) {
      end = first + 1;
      while (end < galley.lines.size() && areLike(line(galley, first), line(galley, end))) ++end;
      if (end - first > 1) add(galley, first, end);
    }
  }
}

void VNKEndedLines::add(const VNKGalley& galley, std::size_t first, std::size_t end) {
  constexpr double kPad = 0.5, kTitle = 1.1;  // ems at each side of a banner; times the size of the text
  std::size_t few = 0;
  for (std::size_t i = first; i < end; ++i) {
    if (!mayBegin(line(galley, i))) return;
    few += isShort(line(galley, i));
  }
  const Rect* card = vnkGalleyFindShape(facts_.page, galley);
  // Titles and the labels of a diagram are broken anywhere.
  const double size = line(galley, first).size;
  if (few == 0 && card && size < kTitle * facts_.around.size && areInMiddle(galley, first, end, *card))
    runs_.push_back({&galley, first, end, *card, hasRoom(galley, first, end, card->width() - 2 * kPad * size)});
  if (const double width = card ? 0 : findRoomBesideLogo(galley, first, end); width > 0) {
    runs_.push_back({&galley, first, end, galley.box, hasRoom(galley, first, end, width)});
    return;
  }
  if (few < end - first) return;
  if (const Rect* rule = findRuleOver(galley, first, end)) {
    runs_.push_back({&galley, first, end, *rule, hasRoom(galley, first, end, rule->width())});
    return;
  }
  const VNKLine& head = line(galley, first);
  const auto beginsThere = [&](std::uint32_t i) { return vnkIsSamePlace(facts_.page.lines[i].left, head.left); };
  if (!card || !std::ranges::all_of(galley.lines, beginsThere)) return;
  const double width = card->width() - 2 * (head.left - card->left);
  runs_.push_back({&galley, first, end, *card, hasRoom(galley, first, end, width)});
}

bool VNKEndedLines::hasRoom(const VNKGalley& galley, std::size_t first, std::size_t end, double width) const {
  constexpr double kSure = 0.25;  // ems
  for (std::size_t i = first + 1; i < end; ++i) {
    const VNKLine &above = line(galley, i - 1), &next = line(galley, i);
    if (vnkLineHasRoom(width - (above.right - above.left) - kSure * above.size, above, next)) return true;
  }
  return false;
}

bool VNKEndedLines::areInMiddle(const VNKGalley& galley, std::size_t first, std::size_t end, const Rect& card) const {
  for (std::size_t i = first; i < end; ++i)
    if (std::abs((line(galley, i).left + line(galley, i).right - card.left - card.right) / 2) > kVNKNear) return false;
  return true;
}

// Names and places in the head of a letter or a report: nothing but the logo stands beside them. 0 for others.
double VNKEndedLines::findRoomBesideLogo(const VNKGalley& galley, std::size_t first, std::size_t end) const {
  constexpr double kNear = 3, kLongest = 20, kFree = 2;  // ems from it; ems; times their width
  const VNKLine &head = line(galley, first), &last = line(galley, end - 1);
  double longest = 0;
  for (std::size_t i = first; i < end; ++i) {
    if (!vnkIsSamePlace(line(galley, i).left, head.left)) return 0;
    longest = std::max(longest, line(galley, i).right - head.left);
  }
  const double room = std::min(facts_.margins[galley.turn].right, facts_.beside.FindRight(galley)) - head.left;
  const auto isLogo = [&](const VNKPicture& picture) {
    return picture.visual->kind == DKVisualKind::Image && picture.right < head.left &&
           picture.right > head.left - kNear * head.size && picture.top > head.base && picture.bottom < last.base;
  };
  const bool stands = longest < kLongest * head.size && room > kFree * longest &&
                      std::ranges::any_of(vnkPageGetObstacles(facts_.page, galley.turn).pictures, isLogo);
  return stands ? room : 0;
}

// A line to sign on is as wide as the text below it may get, which begins where it does or has its middle there.
const Rect* VNKEndedLines::findRuleOver(const VNKGalley& galley, std::size_t first, std::size_t end) const {
  constexpr double kFar = 2.2, kLongest = 0.5;  // ems from the first baseline; of the sheet
  const VNKLine& head = line(galley, first);
  const double longest = kLongest * vnkPageGetSheet(facts_.page, galley.turn).width();
  const auto isOver = [&](const Rect& rule) {
    if (rule.width() > longest || rule.bottom < head.base + head.size / 2 || rule.top > head.base + kFar * head.size)
      return false;
    const auto all = [&](const auto& placeOf) {
      for (std::size_t i = first; i < end; ++i)
        if (std::abs(placeOf(line(galley, i))) > kVNKSamePlace) return false;
      return true;
    };
    return all([&](const VNKLine& each) { return each.left - rule.left; }) ||
           all([&](const VNKLine& each) { return (each.left + each.right - rule.left - rule.right) / 2; });
  };
  const std::vector<Rect>& rules = vnkPageGetObstacles(facts_.page, galley.turn).rules;
  const auto found = std::ranges::find_if(rules, isOver);
  return found == rules.end() ? nullptr : &*found;
}

// Cards in a row, or lines that two people sign on.
bool VNKEndedLines::areAlike(const Run& one, const Run& other) const {
  return one.galley->turn == other.galley->turn &&
         vnkIsSameSize(line(*one.galley, one.first).size, line(*other.galley, other.first).size) &&
         vnkIsSamePlace(one.drawn.width(), other.drawn.width()) && vnkIsSamePlace(one.drawn.top, other.drawn.top) &&
         !rectOverlapX(one.drawn, other.drawn);
}

// Where one of them ended early they all did: the others fill their room by chance.
// "spheres, 15"; four digits would be a year.
static bool endsWithPage(istrview text) {
  constexpr std::size_t kLongest = 3;
  const std::size_t comma = text.rfind(u", ");
  return comma != istr::npos && comma + 2 < text.size() && comma + 2 + kLongest >= text.size() &&
         vnkAreDigits(text.substr(comma + 2));
}

std::vector<bool> VNKEndedLines::Find(const VNKGalley& galley) const {
  std::vector<bool> lines(galley.lines.size());
  for (const Run& run : runs_) {
    if (run.galley != &galley) continue;
    const auto tells = [&](const Run& other) { return other.ended && (&other == &run || areAlike(run, other)); };
    if (std::ranges::any_of(runs_, tells))
      for (std::size_t i = run.first + 1; i < run.end; ++i) lines[i] = true;
  }
  const auto textOf = [&](std::size_t i) { return vnkLineText(facts_.page, line(galley, i)); };
  for (std::size_t i = 1; i < lines.size(); ++i)
    if (!line(galley, i).lower && isToSignOn(textOf(i - 1)) && !isToSignOn(textOf(i))) lines[i] = true;
  const bool index = vnkGalleyIsIndex(facts_.page, galley);
  for (std::size_t i = 1; index && i < lines.size(); ++i)
    if (endsWithPage(textOf(i - 1)) && !vnkIsDigit(char32_t{textOf(i).front()})) lines[i] = true;
  return lines;
}
