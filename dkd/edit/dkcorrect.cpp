// The letters of a word share one measure that stretches or squeezes them. A word that was deleted leaves its room to
// what is typed there next.
#include "dkd/edit/dkcorrect.h"

#include <algorithm>

#include "dkd/edit/dktledit.h"
#include "dkd/layout/dkreflow.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlstyle.h"

namespace {

constexpr std::uint16_t kEnd = DKTL_PARA_END | DKTL_LINE_BREAK, kParts = kEnd | DKTL_GAP | DKTL_BLANK | DKTL_TAB;
constexpr double kBlank = 0.28;     // of the size, between words
constexpr double kLeastRoom = 0.5;  // of a word's usual width

class Correction {
 public:
  explicit Correction(DKTLSelection& at) : at_(at), story_(*at.story) {}

  int Run(const std::vector<DKTLChar>& made, const DKTLReplace& replace) {
    number_ = dkTLLineOf(story_, {at_.begin(), at_.atLineEnd && at_.empty()});
    dkTLLineKeepBlanks(story_, line());
    const std::uint32_t first = wordStart(at_.begin()), end = wordEnd(at_.end());
    const double left = placeOf(first), right = placeOf(end);
    const std::size_t before = story_.chars.size();
    story_.held = {dkTLParaOf(story_, at_.begin()), true, {}};
    int error = replace(at_, made);
    if (!error) {
      const auto now = static_cast<std::uint32_t>(end + story_.chars.size() - before);
      if (first == end)
        fillRoom(first, now, right);
      else
        fit(first, now, left, right);
      error = dkTLReflow(story_, line().first);
    }
    story_.held.reset();
    return error;
  }

 private:
  DKTLLine& line() { return story_.lines[number_]; }
  bool parts(std::uint32_t at) const { return story_.chars[at].flags & kParts; }
  std::uint32_t wordStart(std::uint32_t at) {
    while (at > line().first && !parts(at - 1)) --at;
    return at;
  }
  std::uint32_t wordEnd(std::uint32_t at) {
    while (at < line().end && !parts(at)) ++at;
    return at;
  }
  double placeOf(std::uint32_t at) {
    double x = line().x;
    for (std::uint32_t i = line().first; i < at; ++i) x += dkTLCharGetWidth(story_, line(), i);
    return x;
  }
  void move(std::uint32_t at, double to) {
    const double by = to - placeOf(at);
    if (at == line().first) return void(line().x += by);
    DKTLChar& before = story_.chars[at - 1];
    const double unit = dkTLStyleUnit(story_.styles[before.style]);
    if (unit != 0) before.adjust -= 1000 * by / unit;
  }

  void fit(std::uint32_t first, std::uint32_t end, double left, double right) {
    move(first, left);
    const double width = placeOf(end) - left;
    if (width > 0 && right > left) stretch(first, end, (right - left) / width);
    move(end, right);
  }

  /// The place of a word that is gone: between its neighbours, when there is more than a blank between them.
  void fillRoom(std::uint32_t first, std::uint32_t end, double right) {
    std::uint32_t before = first, behind = end;
    while (before > line().first && parts(before - 1)) --before;
    while (behind < line().end && parts(behind)) ++behind;
    if (first == end || before == line().first || behind == line().end) return move(end, right);
    const double blank = kBlank * dkTLStyleGetSize(story_.styles[story_.chars[first].style]),
                 from = placeOf(before) + blank, width = placeOf(end) - placeOf(first), shift = right - placeOf(end),
                 to = placeOf(behind) + shift - blank;
    if (to - from < kLeastRoom * width) return move(end, right);
    const double next = placeOf(behind) + shift;
    fit(first, end, from, to);
    move(behind, next);
  }

  void stretch(std::uint32_t first, std::uint32_t end, double factor) {
    for (std::uint32_t i = first; i < end; ++i) {
      DKTLChar& c = story_.chars[i];
      DKTLStyle style = story_.styles[c.style];
      style.scale *= factor;
      const std::uint16_t number = dkTLStyleAdd(story_, style, c.style);
      if (number == c.style) continue;
      c.style = number;
      c.advance *= static_cast<float>(factor);
    }
  }

  DKTLSelection& at_;
  DKTLStory& story_;
  std::uint32_t number_ = 0;
};

// Whether a line would be left without a letter: it was broken within a word, so nothing of it stays to part the text.
bool emptiesLine(const DKTLSelection& at, bool isReplaced) {
  return std::ranges::any_of(at.story->lines, [&](const DKTLLine& line) {
    const bool takesNew = isReplaced && line.first <= at.begin() && at.begin() < line.end;
    return !takesNew && line.first < line.end && line.first >= at.begin() && line.end <= at.end() &&
           !(at.story->chars[line.end - 1].flags & kParts);
  });
}

}  // namespace

int dkTLCorrect(DKTLSelection& at, const std::vector<DKTLChar>& made, const DKTLReplace& replace) {
  if (std::any_of(made.begin(), made.end(), [](const DKTLChar& c) { return (c.flags & kEnd) != 0; })) return 0;
  if (emptiesLine(at, !made.empty())) return replace(at, made);
  // A selection over several lines is deleted from the last one on, and what is typed stands on the first.
  const DKTLStory& story = *at.story;
  const std::uint32_t first = at.begin();
  if (!at.empty()) {
    std::uint32_t end = at.end();
    for (std::uint32_t line = dkTLLineOf(story, {end, true}); end > first; --line) {
      const std::uint32_t from = std::max(first, story.lines[line].first);
      std::uint32_t to = std::min(end, story.lines[line].end);
      // What ends a line goes on parting it from the next.
      while (to > from && to == story.lines[line].end && story.chars[to - 1].flags & kParts) --to;
      end = from;
      DKTLSelection part = at;
      part.first = from;
      part.last = to;
      const bool last = from == first;
      if (to > from || (last && !made.empty())) {
        if (const int error = Correction(part).Run(last ? made : std::vector<DKTLChar>(), replace)) return error;
      }
      if (last) at = part;
      if (line == 0) break;
    }
    return 0;
  }
  return Correction(at).Run(made, replace);
}
