#include "tests/support/pageflaws.h"

#include <algorithm>
#include <cmath>
#include <unordered_set>

namespace {

Flaw makeFlaw(const SeenLetter& letter, std::uint32_t other, const Rect& box, const Rect& place) {
  return {{letter.code, other, std::lround(2 * (box.left - letter.body.left)),
           std::lround(2 * (box.bottom - letter.body.bottom))},
          place,
          &letter};
}

Flaw makeFlaw(const SeenLetter& lower, const SeenLetter& upper) {
  Flaw flaw = makeFlaw(lower, upper.code, upper.body, rectUnion(lower.body, upper.body));
  flaw.other = &upper;
  return flaw;
}

bool isShadow(const SeenLetter& a, const SeenLetter& b) {
  constexpr double kOff = 0.8;  // points
  return a.code == b.code && a.font == b.font && std::fabs(a.body.left - b.body.left) < kOff &&
         std::fabs(a.body.bottom - b.body.bottom) < kOff;
}

bool liesOn(const SeenLetter& a, const SeenLetter& b) {
  // Of the smaller letter. "T" stands over the "A" before it, where a text is set a little closer than others.
  constexpr double kCovers = 0.2, kKerned = 0.35;
  constexpr double kSameTurn = 0.01;
  const double covers = a.text == b.text ? kKerned : kCovers;
  const auto lies = [covers](const Rect& one, const Rect& other) {
    Rect both;
    return rectIntersect(both, one, other) && rectArea(both) > covers * std::min(rectArea(one), rectArea(other));
  };
  return lies(a.body, b.body) && (std::fabs(a.turn - b.turn) > kSameTurn || lies(a.turned, b.turned)) &&
         !isShadow(a, b);
}

// The middle of a letter, which nothing but a fault reaches.
Rect innerOf(const SeenLetter& letter) {
  constexpr double kOff = 0.2;
  Rect inner = letter.body;
  rectGrow(inner, -kOff * inner.width(), -kOff * inner.height());
  return inner;
}

// Calls `each` for all pairs of letters the upper of which begins less than `reach(lower)` above the lower one.
template <class Reach, class Each>
void forEachPair(const SeenPage& page, const Reach& reach, const Each& each) {
  for (auto lower = page.letters.begin(); lower != page.letters.end(); ++lower) {
    const double top = lower->body.bottom + reach(*lower);
    for (auto upper = lower + 1; upper != page.letters.end() && upper->body.bottom < top; ++upper)
      if (upper->body.left < lower->body.right && upper->body.right > lower->body.left) each(*lower, *upper);
  }
}

// A field, picture or ground over a letter; nullptr without any.
const Rect* findCover(const SeenPage& page, const SeenLetter& letter) {
  const Point middle = rectCentre(letter.body);
  for (const Rect& field : page.fields)
    if (rectHasPoint(field, middle)) return &field;
  for (const SeenDrawing& each : page.drawings)
    if (each.opaque && each.order > letter.order && rectHasPoint(each.box, middle)) return &each.box;
  return nullptr;
}

// Whether it has the colour that it stands on.
bool isFaint(const SeenPage& page, const SeenLetter& letter) {
  if (!letter.colour) return false;
  const Point middle = rectCentre(letter.body);
  std::optional<DKRGB> ground = kPaper;
  for (const SeenDrawing& each : page.drawings) {
    if (each.order > letter.order) break;
    // What isn't one shape has holes, but there may be a ground in it.
    const bool fills = each.ground || each.picture || !each.closed;
    if (fills && each.box.height() > letter.size / 2 && rectHasPoint(each.box, middle)) ground = each.colour;
  }
  return ground && isAlike(*ground, *letter.colour);
}

}  // namespace

std::vector<Flaw> findLying(const SeenPage& page) {
  std::vector<Flaw> flaws;
  const auto height = [](const SeenLetter& lower) { return lower.body.height(); };
  forEachPair(page, height, [&](const SeenLetter& lower, const SeenLetter& upper) {
    if (liesOn(lower, upper) && !findCover(page, lower) && !findCover(page, upper))
      flaws.push_back(makeFlaw(lower, upper));
  });
  return flaws;
}

int countLetters(const SeenPage& page) {
  std::unordered_set<const SeenLetter*> copies;
  const auto height = [](const SeenLetter&) { return 1.0; };
  forEachPair(page, height, [&copies](const SeenLetter& lower, const SeenLetter& upper) {
    if (isShadow(lower, upper)) copies.insert(&upper);
  });
  return static_cast<int>(page.letters.size() - copies.size());
}

std::vector<Flaw> findCrossed(const SeenPage& page) {
  std::vector<Flaw> flaws;
  for (const SeenLetter& letter : page.letters) {
    const Rect inner = innerOf(letter);
    for (const Rect& rule : page.rules) {
      if (rule.bottom > inner.top) break;
      if (!rectOverlapX(rule, inner) || !rectOverlapY(rule, inner)) continue;
      flaws.push_back(makeFlaw(letter, 0, rule, letter.body));
      break;
    }
  }
  return flaws;
}

std::vector<Flaw> findCovered(const SeenPage& page) {
  std::vector<Flaw> flaws;
  for (const SeenLetter& letter : page.letters)
    if (const Rect* cover = findCover(page, letter)) flaws.push_back(makeFlaw(letter, 0, *cover, letter.body));
  return flaws;
}

std::vector<Flaw> findFaint(const SeenPage& page) {
  std::vector<Flaw> flaws;
  for (const SeenLetter& letter : page.letters)
    if (isFaint(page, letter))
      flaws.push_back({{letter.code, 0, std::lround(10 * letter.size), 0}, letter.body, &letter});
  return flaws;
}

bool isUnseen(const SeenPage& page, const SeenLetter& letter) {
  return isFaint(page, letter) || findCover(page, letter);
}

std::vector<Flaw> findPressed(const SeenPage& page) {
  constexpr double kNear = 0.88, kLying = 0.65;  // ems from baseline to baseline
  constexpr double kAlike = 0.6;                 // smaller ones are indices and accents
  std::vector<Flaw> flaws;
  const auto near = [](const SeenLetter& lower) { return kNear * lower.size; };
  forEachPair(page, near, [&flaws](const SeenLetter& lower, const SeenLetter& upper) {
    const double up = upper.body.bottom - lower.body.bottom;
    if (lower.upright && upper.upright && up > kLying * lower.size && upper.size > kAlike * lower.size &&
        lower.size > kAlike * upper.size)
      flaws.push_back(makeFlaw(lower, upper));
  });
  return flaws;
}
