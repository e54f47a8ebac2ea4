#include "corvan2/flow/begunline.h"

#include <algorithm>
#include <cmath>

#include "corvan2/flow/newrows.h"
#include "corvan2/flow/rows/listrows.h"
#include "corvan2/flow/state/pagekinds.h"
#include "corvan2/flow/stories.h"
#include "corvan2/flow/treerow.h"
#include "corvan2/page/basics/textbands.h"
#include "dkd/edit/dkselformat.h"
#include "dkd/edit/dktledit.h"
#include "dkd/layout/dklists.h"
#include "global/ichartype.h"

namespace {

struct Line {
  std::uint32_t first, end;  // of its words
  istr above;
};

// None in the first paragraph.
std::optional<Line> findLine(const DKTLSelection& caret) {
  const DKTLStory& story = *caret.story;
  const std::uint32_t para = dkTLParaOf(story, caret.last);
  if (para == 0) return {};
  const std::uint32_t first = dkTLParaStart(story, para), above = dkTLParaStart(story, para - 1);
  std::uint32_t end = story.paras[para].end - 1;
  // Return behind a label leaves the mark of its note in the new line, and the dots that lead to its figures.
  const auto isOfLabel = [&story](std::uint32_t at) {
    const DKTLChar& c = story.chars[at];
    return c.flags & (DKTL_BLANK | DKTL_GAP | DKTL_TAB) || c.unit == u'.' || dkTLIsScript(story, at);
  };
  while (end > caret.last && isOfLabel(end - 1)) --end;
  return Line{first, end, dkTLGetStr(story, above, first - 1)};
}

// Whether tabs lead from text to text within a line: the next one goes on in the same way. Behind its number there may
// be one in any case.
bool hasTabs(const DKTLStory& story, std::uint32_t first, std::uint32_t end) {
  const auto isText = [](const DKTLChar& c) { return !(c.flags & (DKTL_BLANK | DKTL_GAP | DKTL_TAB)); };
  const auto isTab = [](const DKTLChar& c) { return (c.flags & DKTL_TAB) != 0; };
  const auto begin = story.chars.begin();
  const auto text = std::find_if(begin + first, begin + end, isText);
  auto tab = std::find_if(text, begin + end, isTab);
  const istr label =
      dkTLGetStr(story, static_cast<std::uint32_t>(text - begin), static_cast<std::uint32_t>(tab - begin));
  if (tab != begin + end && dkTLLabelGetKind(label) != DKTLList::None) tab = std::find_if(tab + 1, begin + end, isTab);
  return std::any_of(tab, begin + end, isText);
}

}  // namespace

void VNKBegunLine::Begin(const DKTLSelection& caret) {
  page_ = nullptr;
  const std::optional<Line> line = findLine(caret);
  if (!line || line->above.empty()) return;
  const DKTLStory& story = *caret.story;
  const std::uint32_t para = dkTLParaOf(story, line->first - 1);
  if (story.paras[para].props.keepLines) return;  // tabs part the words of a program's line
  if (hasTabs(story, dkTLParaStart(story, para), line->first - 1)) return;
  const bool isItem = dkTLLabelEnd(story, para) > dkTLParaStart(story, para);
  DKPage* page = story.galleys.front().page;
  const Point at = vnkGetCaretPlace({caret.story, line->first - 1, line->first - 1});
  // Texts may be read anew for it: then the story is no more.
  const std::optional<VNKTreeRow> row = vnkPageKeepsPlaces(page) ? std::nullopt : vnkPageFindNextRow(page, at);
  if (!row) return;
  const std::vector<VNKRowPlace>& places = row->places;
  if (places.size() == 1 && isItem) return;  // an item of a known list
  const auto own = std::ranges::find_if(places, [at](const VNKRowPlace& place) { return place.to > at.x; });
  const bool last = own == places.end() || own + 1 == places.end();
  const bool several = own != places.end() && at.y < own->base - 1 && at.y > row->above;
  // Where texts of a table have several lines, people may want another one, and go on to the next cell then.
  if (several && !last) return;
  page_ = page;
  above_ = line->above;
  room_ = several ? std::optional(row->columns[1] - row->columns[0]) : std::nullopt;
  dated_ = places.size() == 2 && own != places.begin() && places.front().number;
  // Who begins a row beside its name wants all of it; numbers may be left out.
  const bool counted = own != places.begin() && !last && std::ranges::all_of(places.begin(), own, &VNKRowPlace::number);
  between_ = counted ? std::optional(at.x) : std::nullopt;
}

bool VNKBegunLine::IsRow(const DKTLSelection& caret) const {
  if (!page_ || !caret.empty() || caret.story->galleys.front().page != page_) return false;
  const std::optional<Line> line = findLine(caret);
  if (!line || line->above != above_ || caret.last != line->end || line->first >= line->end) return false;
  const DKTLStory& story = *caret.story;
  if (dated_ && !vnkHasDigit(dkTLGetStr(story, line->first, line->end))) return false;
  const std::size_t own = dkTLLineOf(story, {line->first, false});
  return !room_ || (own == dkTLLineOf(story, caret.caret()) && story.lines[own].width < *room_);
}

int VNKBegunLine::MakeRow(const DKTLSelection& caret, VNKNewRow& made, istr& words) {
  const std::optional<Line> line = findLine(caret);
  words = dkTLGetStr(*caret.story, line->first, line->end);
  if (vnkIsNumber(words)) between_.reset();
  page_ = nullptr;
  // Its lines go as they came, one by one: then all that has made room for them stands where it stood.
  DKTLSelection range{caret.story, line->end, line->end};
  const auto take = [&range](DKTLStory&) { return dkTLSelectionDelete(range); };
  while (range.last >= line->first) {
    const std::size_t last = dkTLLineOf(*range.story, {range.last - 1, false});
    range.first = std::max(range.story->lines[last].first, line->first);
    if (range.first == line->first) --range.first;
    if (const int error = vnkChangeStory(*range.story, take)) return error;
  }
  if (const int error = vnkPageAddRow(range.story->galleys.front().page, vnkGetCaretPlace(range), made)) return error;
  const auto column = std::ranges::upper_bound(made.columns, between_.value_or(-HUGE_VAL)) - made.columns.begin();
  const std::ptrdiff_t first = made.number.empty() ? 0 : 1;
  made.begin = static_cast<std::size_t>(std::clamp<std::ptrdiff_t>(column - 1, first, std::ssize(made.columns) - 2));
  return 0;
}
