#include "talvek3/translate/transmarks.h"

#include <algorithm>

#include "dkd/layout/dkdecor.h"
#include "dkd/layout/dktlstyle.h"
#include "global/ichartype.h"

static bool isLetter(ichar c) {
  return vnkIsAlnum(char32_t{c});
}

// Where the word before a place begins.
static std::size_t wordBefore(istrview text, std::size_t at) {
  while (at > 0 && !isLetter(text[at - 1])) --at;
  while (at > 0 && isLetter(text[at - 1])) --at;
  return at;
}

// The whole word, the nearest one to a place; istr::npos without any.
static std::size_t findWord(istrview text, istrview word, std::size_t near) {
  const auto off = [near](std::size_t at) { return at > near ? at - near : near - at; };
  std::size_t best = istr::npos;
  for (std::size_t at = text.find(word); at != istr::npos; at = text.find(word, at + 1)) {
    const std::size_t behind = at + word.size();
    const bool whole = (at == 0 || !isLetter(text[at - 1])) && (behind == text.size() || !isLetter(text[behind]));
    if (whole && (best == istr::npos || off(at) < off(best))) best = at;
  }
  return best;
}

// The place of the same word, or as many words before the next one that is there again. Without any it is as far from
// the beginning as before.
static std::size_t findAgain(istrview old, std::size_t at, istrview now) {
  constexpr int kWords = 3;
  const std::size_t near = at * now.size() / old.size();
  std::size_t word = at;
  while (word > 0 && isLetter(old[at]) && isLetter(old[word - 1])) --word;
  const std::size_t within = at - word;
  std::size_t ahead = 0;  // of the next word, for what stands in the white before it
  while (!isLetter(old[at]) && at + ahead < old.size() && !isLetter(old[at + ahead])) ++ahead;
  const auto before = [ahead](std::size_t found) { return found - std::min(found, ahead); };
  for (int passed = 0; passed < kWords; ++passed) {
    while (word < old.size() && !isLetter(old[word])) ++word;
    std::size_t end = word;
    while (end < old.size() && isLetter(old[end])) ++end;
    if (end == word) break;
    std::size_t found = findWord(now, old.substr(word, end - word), near);
    if (found != istr::npos) {
      if (passed == 0) return before(found + within);
      for (int i = 0; i < passed; ++i) found = wordBefore(now, found);
      return before(found);
    }
    word = end;
  }
  return before(wordBefore(now, std::min(near + 1, now.size())));
}

TransMarks::TransMarks(const DKTLStory& story, std::span<const std::uint32_t> places, istrview old, istrview now,
                       std::uint32_t first, std::uint32_t end) {
  if (now.empty()) return;
  for (const DKTLMark& mark : story.marks) {
    if (mark.at < first || mark.at >= end || dkTLIsRule(story, mark.path)) continue;
    const auto at = static_cast<std::size_t>(std::ranges::find(places, mark.at) - places.begin());
    if (at >= old.size()) continue;
    // A sign may begin below the last letter of the word before it.
    const bool behind =
        at > 0 && at + 1 < old.size() && isLetter(old[at - 1]) && isLetter(old[at]) && !isLetter(old[at + 1]);
    const std::size_t from = behind ? at + 1 : at, to = findAgain(old, from, now);
    const DKTLChar& c = story.chars[places[from]];
    const double width = c.flags & DKTL_GAP ? dkTLCharWidth(story, c) : 0;
    marks_.push_back({mark.path, behind && to > 0 ? to - 1 : to, to, width});
  }
}

void TransMarks::KeepGaps(const DKTLStory& story, std::size_t from, std::vector<DKTLChar>& made) const {
  for (const Mark& mark : marks_) {
    if (mark.width == 0 || mark.white < from || mark.white >= from + made.size()) continue;
    DKTLChar& c = made[mark.white - from];
    const double unit = dkTLStyleUnit(story.styles[c.style]);
    if (unit != 0 && c.flags & (DKTL_GAP | DKTL_BLANK))
      c.adjust = (static_cast<double>(c.advance) - mark.width) / unit * 1000;
  }
}

void TransMarks::Put(DKTLStory& story, std::span<const std::uint32_t> places) const {
  for (const Mark& each : marks_) {
    const auto mark = std::ranges::find(story.marks, each.path, &DKTLMark::path);
    if (mark != story.marks.end() && each.unit < places.size()) mark->at = places[each.unit];
  }
}
