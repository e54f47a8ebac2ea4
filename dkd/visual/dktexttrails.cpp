/*
 * Reads letters that stand scattered on a page back into text, in two ways. A walk over the tree
 * turns the characters of horizontal texts into records with base line, direction and height, in
 * drawing order. One reading links the end of a letter to the nearest start of another; the other
 * cuts the drawing order wherever the distance grows too large. Both give trails, which are lists
 * of indexes into the same vector of letters, and one template makes text with boxes and owners of
 * them, measuring gaps by the rule of that reading.
 */
#include "dkd/visual/dktexttrails.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dkvisual.h"
#include "global/ichartype.h"

namespace {

constexpr double kFarthest = 0.9;  // heights between letters of one text
constexpr double kInRow = 0.5;     // heights that the next one may stand higher or lower, as they were drawn
constexpr double kSize = 2;        // times as large
// 0.3 is a turn of about 72 degrees, so letters around a small ring still link, while those that
// run back do not.
constexpr double kTurn = 0.3;      // cosine of the sharpest bend
constexpr double kEven = 0.1;      // of a step: others are as long

struct Letter {
  istr text;
  Rect box;
  DKText* owner;
  Point start, end;  // on the base line
  Point middle, way;
  double height;
  bool apart = false;  // a blank was drawn before it

  double width() const { return std::hypot(end.x - start.x, end.y - start.y); }
};

Point between(Point a, Point b, double share) {
  return {a.x + (b.x - a.x) * share, a.y + (b.y - a.y) * share};
}
double distance(Point a, Point b) {
  return std::hypot(a.x - b.x, a.y - b.y);
}

// The flag for a blank outlives each text object, so that a blank at the end of one still parts
// the first letter of the next.
std::vector<Letter> lettersOf(const DKGroup* root) {
  std::vector<Letter> letters;
  bool apart = false;
  for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    auto* text = each->kind == DKVisualKind::Text ? static_cast<DKText*>(each) : nullptr;
    if (!text || text->font->vertical()) continue;
    // The share of the cell's height at which the base line lies: an ascent of 0.8 and a descent
    // of -0.2 give 0.2. A font without a rise gets 0.
    const double rise = text->font->ascent() - text->font->descent(),
                 base = rise > 0 ? std::clamp(-text->font->descent() / rise, 0.0, 1.0) : 0;
    dkTextForEachChar(text, [&](const DKPlacedChar& c) {
      const Quad cell = dkTextCell(text, c);
      Letter letter{dkTextOfCode(text->font, c.code, c.length),
                    rectFromQuad(cell),
                    text,
                    between(cell.p[0], cell.p[1], base),
                    between(cell.p[3], cell.p[2], base),
                    between(cell.p[0], cell.p[2], 0.5),
                    {},
                    distance(cell.p[0], cell.p[1])};
      const double width = letter.width();
      // This also holds for an empty string, so a code without text counts as a blank, too.
      const bool blank = std::ranges::all_of(letter.text, [](ichar unit) { return vnkIsSpace(char32_t{unit}); });
      letter.apart = std::exchange(apart, blank);
      // Blanks leave only the flag behind. Letters without width or height are dropped because
      // directions and gaps are divided by these.
      if (blank || !(width > 0) || !(letter.height > 0)) return;
      letter.way = {(letter.end.x - letter.start.x) / width, (letter.end.y - letter.start.y) / width};
      letters.push_back(std::move(letter));
    });
  }
  return letters;
}

// Letters that follow each other, by their numbers.
using Trail = std::vector<std::size_t>;

// In heights of the first one.
double gapAsTheyLead(const Letter& last, const Letter& letter) {
  return distance(last.end, letter.start) / last.height;
}
// Mirrored letters end where the next one ends, and others stand on their heads.
double gapAsDrawn(const Letter& last, const Letter& letter) {
  // Only the distance along the last letter counts, whichever way it runs, less half of both
  // widths. Middles 8 apart in the row, widths of 6 and 4 and a height of 10 give (8 - 5) / 10 =
  // 0.3.
  const Point step{letter.middle.x - last.middle.x, letter.middle.y - last.middle.y};
  const double along = std::abs(step.x * last.way.x + step.y * last.way.y),
               across = std::abs(step.x * last.way.y - step.y * last.way.x);
  // Too far off the row: 1.8 is beyond kFarthest, so that findAsDrawn begins a new trail here.
  if (across > kInRow * last.height) return 2 * kFarthest;
  return (along - (last.width() + letter.width()) / 2) / last.height;
}

// Letters with even steps stand apart where they are narrow: there is no blank.
bool isEvenStep(const std::vector<Letter>& letters, const Trail& trail, std::size_t to) {
  const auto stepTo = [&](std::size_t i) { return distance(letters[trail[i - 1]].start, letters[trail[i]].start); };
  int even = 0;
  // Compares up to two steps on either side, where step i leads from letter i - 1 to letter i. For
  // `to` = 5 these are 3, 4, 6 and 7, for `to` = 1 only 2 and 3. At least two must differ by less
  // than a tenth.
  for (std::size_t i = std::max<std::size_t>(to, 3) - 2; i < std::min(to + 3, trail.size()); ++i)
    even += i != to && std::abs(stepTo(i) - stepTo(to)) < kEven * stepTo(to);
  return even > 1;
}

template <class Gap>
DKPageText textOf(const std::vector<Letter>& letters, const std::vector<Trail>& trails, const Gap& gap) {
  DKPageText text;
  // Text, boxes and owners grow together, so one index fits all three. Blanks that are put in here
  // have an empty box and no owner.
  const auto append = [&](ichar unit, const Rect& box, DKText* owner) {
    text.text += unit;
    text.boxes.push_back(box);
    text.owners.push_back(owner);
  };
  for (const Trail& trail : trails) {
    for (std::size_t i = 0; i < trail.size(); ++i) {
      const Letter& letter = letters[trail[i]];
      const bool wide = i > 0 && gap(letters[trail[i - 1]], letter) > kDKLeastBlank;
      if (i > 0 && (letter.apart || (wide && !isEvenStep(letters, trail, i)))) append(u' ', {}, nullptr);
      for (const ichar unit : letter.text) append(unit, letter.box, letter.owner);
    }
    append(u' ', {}, nullptr);
    text.paras.push_back(text.text.size());
  }
  return text;
}

// For each letter the one that begins where it ends; its own number when there is none.
std::vector<std::size_t> findNext(const std::vector<Letter>& letters) {
  // In `next` and `before` a letter's own number stands for none; `before` holds the letter that
  // leads to this one.
  std::vector<std::size_t> byStart(letters.size()), next(letters.size()), before(letters.size());
  std::iota(byStart.begin(), byStart.end(), std::size_t{0});
  next = before = byStart;
  std::ranges::sort(byStart, {}, [&](std::size_t i) { return letters[i].start.x; });
  const auto gap = [&](std::size_t i, std::size_t k) { return distance(letters[i].end, letters[k].start); };
  for (std::size_t i = 0; i < letters.size(); ++i) {
    const Letter& letter = letters[i];
    double least = kFarthest * letter.height;
    auto at =
        std::ranges::lower_bound(byStart, letter.end.x - least, {}, [&](std::size_t k) { return letters[k].start.x; });
    // The starts are sorted by x, so only a window around the end has to be searched. It narrows
    // as `least` falls with each better find.
    for (; at != byStart.end() && letters[*at].start.x < letter.end.x + least; ++at) {
      const Letter& other = letters[*at];
      const bool fits = *at != i && other.height < kSize * letter.height && letter.height < kSize * other.height &&
                        other.way.x * letter.way.x + other.way.y * letter.way.y > kTurn;
      if (!fits || gap(i, *at) >= least) continue;
      least = gap(i, *at);
      next[i] = *at;
    }
    const std::size_t found = next[i], rival = before[found];
    if (found == i) continue;
    // Two letters claim the same start: the nearer one keeps it, on a tie the earlier claim. The
    // loser gets no second choice and ends its trail. So at most one letter leads to another, and
    // trails cannot run into each other.
    if (rival != found && gap(rival, found) <= least) {
      next[i] = i;
    } else {
      if (rival != found) next[rival] = rival;
      before[found] = i;
    }
  }
  return next;
}

std::vector<Trail> findAsTheyLead(const std::vector<Letter>& letters) {
  const std::vector<std::size_t> next = findNext(letters);
  std::vector<bool> follows(letters.size()), read(letters.size());
  for (std::size_t i = 0; i < letters.size(); ++i)
    if (next[i] != i) follows[next[i]] = true;
  std::vector<Trail> trails;
  for (const bool inRing : {false, true})  // a ring begins with what was drawn first
    for (std::size_t first = 0; first < letters.size(); ++first) {
      if (read[first] || (follows[first] && !inRing)) continue;
      trails.emplace_back();
      // Ends at a letter whose next is itself, or in a ring at the first one, because both have
      // been read by then.
      for (std::size_t i = first; !read[i]; i = next[i]) {
        trails.back().push_back(i);
        read[i] = true;
      }
    }
  return trails;
}

std::vector<Trail> findAsDrawn(const std::vector<Letter>& letters) {
  std::vector<Trail> trails;
  for (std::size_t i = 0; i < letters.size(); ++i) {
    // Letters that overlap have a negative gap and stay in one trail.
    if (i == 0 || gapAsDrawn(letters[i - 1], letters[i]) > kFarthest) trails.emplace_back();
    trails.back().push_back(i);
  }
  return trails;
}

}  // namespace

std::vector<DKPageText> dkTextsReadTrails(const DKGroup* root) {
  const std::vector<Letter> letters = lettersOf(root);
  if (letters.empty()) return {};
  return {textOf(letters, findAsTheyLead(letters), gapAsTheyLead), textOf(letters, findAsDrawn(letters), gapAsDrawn)};
}
