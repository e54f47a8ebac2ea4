#include "tests/support/pageharms.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <tuple>
#include <unordered_map>

namespace {

constexpr double kSame = 1;  // point: so far apart two things stand at one place

// A flaw of a page, and what it looks like wherever it stands.
struct Flaw {
  std::tuple<std::uint32_t, std::uint32_t, long, long> look;
  Rect place;
};

// In half points, for the two move together.
std::tuple<std::uint32_t, std::uint32_t, long, long> lookOf(std::uint32_t one, std::uint32_t other, const Rect& a,
                                                            const Rect& b) {
  return {one, other, std::lround(2 * (b.left - a.left)), std::lround(2 * (b.bottom - a.bottom))};
}

bool isShadow(const SeenLetter& a, const SeenLetter& b) {
  constexpr double kOff = 0.8;  // points
  return a.code == b.code && a.font == b.font && std::fabs(a.body.left - b.body.left) < kOff &&
         std::fabs(a.body.bottom - b.body.bottom) < kOff;
}

std::vector<Flaw> findLying(const SeenPage& page) {
  constexpr double kCovers = 0.2;  // of the smaller letter
  std::vector<Flaw> flaws;
  for (auto one = page.letters.begin(); one != page.letters.end(); ++one)
    for (auto other = one + 1; other != page.letters.end() && other->body.bottom < one->body.top; ++other) {
      Rect both;
      if (rectIntersect(both, one->body, other->body) &&
          rectArea(both) > kCovers * std::min(rectArea(one->body), rectArea(other->body)) && !isShadow(*one, *other))
        flaws.push_back({lookOf(one->code, other->code, one->body, other->body), rectUnion(one->body, other->body)});
    }
  return flaws;
}

std::vector<Flaw> findCrossed(const SeenPage& page) {
  constexpr double kInner = 0.2;  // of a letter, at each side: there lines touch it only
  std::vector<Flaw> flaws;
  for (const SeenLetter& letter : page.letters) {
    Rect inner = letter.body;
    rectGrow(inner, -kInner * inner.width(), -kInner * inner.height());
    for (const Rect& rule : page.rules) {
      if (rule.bottom > inner.top) break;
      if (!rectOverlapX(rule, inner) || !rectOverlapY(rule, inner)) continue;
      flaws.push_back({lookOf(letter.code, 0, letter.body, rule), letter.body});
      break;
    }
  }
  return flaws;
}

using FindFlaws = std::vector<Flaw> (*)(const SeenPage&);

// Those that there are more of than before, with the places of such as weren't there.
void compareFlaws(Harm harm, FindFlaws find, std::span<const SeenPage> before, std::span<const SeenPage> after,
                  std::vector<FoundHarm>& harms) {
  constexpr int kMost = 1;  // that new accents and signs have by themselves
  std::map<decltype(Flaw::look), int> known;
  std::ptrdiff_t more = 0;
  for (const SeenPage& page : before)
    for (const Flaw& flaw : find(page)) ++known[flaw.look], --more;
  std::vector<FoundHarm> fresh;
  for (const SeenPage& page : after) {
    fresh.push_back({harm, 0, page.page, {}});
    for (const Flaw& flaw : find(page)) {
      ++more;
      if (--known[flaw.look] < 0) fresh.back().places.push_back(flaw.place);
    }
  }
  if (more <= kMost) return;
  const auto worst = std::ranges::max_element(fresh, {}, [](const FoundHarm& each) { return each.places.size(); });
  worst->count = static_cast<int>(more);
  harms.push_back(*worst);
}

void compareLetters(std::span<const SeenPage> before, std::span<const SeenPage> after, int typed,
                    std::vector<FoundHarm>& harms) {
  constexpr int kMost = 2;  // hyphens at line ends
  std::ptrdiff_t lost = typed;
  for (const SeenPage& page : before) lost += std::ssize(page.letters);
  for (const SeenPage& page : after) lost -= std::ssize(page.letters);
  if (lost > kMost) harms.push_back({Harm::Lost, static_cast<int>(lost), before.front().page, {}});
}

void compareDrawings(const SeenPage& before, const SeenPage& after, std::vector<FoundHarm>& harms) {
  constexpr std::size_t kMost = 2;
  std::unordered_map<const DKVisual*, Rect> places;
  for (const SeenDrawing& each : before.drawings) places[each.visual] = each.box;
  FoundHarm aside{Harm::Aside, 0, after.page, {}};
  for (const SeenDrawing& each : after.drawings) {
    const auto was = places.find(each.visual);
    if (was != places.end() && std::fabs(was->second.left - each.box.left) > kSame &&
        std::fabs(was->second.right - each.box.right) > kSame)
      aside.places.push_back(each.box);
  }
  aside.count = static_cast<int>(aside.places.size());
  if (aside.places.size() > kMost) harms.push_back(aside);
}

}  // namespace

const char* nameOf(Harm harm) {
  constexpr const char* kNames[] = {"lost", "lying", "crossed", "aside"};
  return kNames[static_cast<std::size_t>(harm)];
}

std::vector<FoundHarm> findHarms(std::span<const SeenPage> before, std::span<const SeenPage> after, int typed) {
  std::vector<FoundHarm> harms;
  if (before.empty() || after.empty()) return harms;
  compareLetters(before, after, typed, harms);
  compareFlaws(Harm::Lying, findLying, before, after, harms);
  compareFlaws(Harm::Crossed, findCrossed, before, after, harms);
  for (const SeenPage& page : after)
    if (const auto was = std::ranges::find(before, page.page, &SeenPage::page); was != before.end())
      compareDrawings(*was, page, harms);
  return harms;
}

std::string describe(std::span<const FoundHarm> harms) {
  std::string text;
  for (const FoundHarm& each : harms)
    text += (text.empty() ? "" : ", ") + std::string(nameOf(each.harm)) + ' ' + std::to_string(each.count);
  return text;
}
