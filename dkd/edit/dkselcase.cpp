// Only letters that change are typed anew, the last ones first, so that those before them keep their places.

#include "dkd/edit/dkselcase.h"

#include <algorithm>

#include "dkd/edit/dktledit.h"

namespace {

struct Change {
  std::uint32_t first, end;
  istr text;
};

// The letters of a word that change and have one look. A word that gets longer is typed as a whole.
void addChanges(const DKTLStory& story, std::uint32_t first, const std::vector<istr>& before, const istr& after,
                std::vector<Change>& changes) {
  istr old;
  for (const istr& each : before) old += each;
  if (old == after) return;
  const auto end = first + static_cast<std::uint32_t>(before.size());
  if (old.size() != after.size()) return changes.push_back({first, end, after});
  std::size_t unit = 0;
  for (std::uint32_t at = first; at < end; unit += before[at++ - first].size()) {
    const istr& letter = before[at - first];
    const istr wanted = after.substr(unit, letter.size());
    if (letter == wanted || story.chars[at].flags & DKTL_LABEL) continue;  // labels of items belong to their list
    const bool goesOn =
        !changes.empty() && changes.back().end == at && story.chars[at - 1].style == story.chars[at].style;
    if (!goesOn) changes.push_back({at, at, {}});
    changes.back().end = at + 1;
    changes.back().text += wanted;
  }
}

// Nobody else has these letters.
bool isTurkish(const DKTLStory& story) {
  return std::ranges::any_of(story.chars, [](const DKTLChar& c) { return c.unit == u'\u0131' || c.unit == u'\u0130'; });
}

}  // namespace

int dkTLSelectChangeCase(DKTLSelection& range, IstrCase mode) {
  if (const int error = dkTLSelectionCheck(range)) return error;
  const DKTLStory& story = *range.story;
  const istr changed = istrChangeCase(dkTLSelectionGetText(range), mode, isTurkish(story));
  // White space stays as it is, so words are found again by their number.
  std::vector<Change> changes;
  std::size_t from = 0;
  const auto isWhite = [](ichar c) { return c == u' ' || c == u'\n' || c == u'\t' || c == u'\u2028'; };
  for (std::uint32_t at = range.begin(); at < range.end();) {
    std::vector<istr> word;
    std::uint32_t end = at;
    for (; end < range.end(); ++end) {
      istr read = dkTLCharGetStr(story, end);
      if (!read.empty() && isWhite(read[0])) break;
      word.push_back(std::move(read));
    }
    const auto begin = changed.begin() + static_cast<std::ptrdiff_t>(from);
    const auto behind = std::find_if(begin, changed.end(), isWhite);
    if (!word.empty()) addChanges(story, at, word, istr(begin, behind), changes);
    from = static_cast<std::size_t>(behind - changed.begin()) + 1;
    at = end + 1;
    if (from > changed.size()) break;
  }
  std::int64_t longer = 0;
  for (auto change = changes.rbegin(); change != changes.rend(); ++change) {
    DKTLSelection letters{range.story, change->first, change->end};
    if (const int error = dkTLInsertText(letters, change->text)) return error;
    longer += static_cast<std::int64_t>(letters.last) - change->end;
  }
  std::uint32_t& last = range.first < range.last ? range.last : range.first;
  last = static_cast<std::uint32_t>(last + longer);
  return 0;
}
