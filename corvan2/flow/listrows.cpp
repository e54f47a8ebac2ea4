#include "corvan2/flow/listrows.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "corvan2/flow/beginedit.h"
#include "corvan2/page/rules.h"
#include "dkd/edit/dkparaformat.h"
#include "dkd/edit/dktledit.h"
#include "dkd/layout/dktlplace.h"
#include "global/vnkerror.h"

namespace {

const DKTLLine& lineOf(const DKTLSelection& caret) {
  return caret.story->lines[dkTLLineOf(*caret.story, caret.caret())];
}

bool isCell(const DKTLStory& story, const DKPage* page) {
  return story.galleys.size() == 1 && story.galleys.front().cell && story.galleys.front().page == page &&
         dkMatrixIsIdentity(story.galleys.front().turn) && !story.lines.empty();
}

// The texts that begin at one height, from left to right. Empty when lines part them: in such tables both keys stay in
// their cell.
std::vector<DKTLStory*> findRow(const DKTLStory& story) {
  DKPage* page = story.galleys.front().page;
  if (!isCell(story, page)) return {};
  std::vector<DKTLStory*> stories;
  if (vnkPageBeginEdit(page, stories)) return vnkErrorClear(), std::vector<DKTLStory*>();
  const DKTLLine& first = story.lines.front();
  const double same = 0.3 * static_cast<double>(first.size);
  std::erase_if(stories, [&](const DKTLStory* each) {
    return !isCell(*each, page) || std::fabs(each->lines.front().y - first.y) > same;
  });
  std::ranges::sort(stories, {}, [](const DKTLStory* each) { return each->lines.front().x; });
  if (stories.size() < 2) return {};
  const double left = stories.front()->lines.front().x, right = stories.back()->lines.front().x;
  const auto partsColumns = [&](const Rect& rule) {
    return rule.width() < kVNKRuleThin && rule.top > first.y + same && rule.bottom < first.y && rule.left > left &&
           rule.right < right;
  };
  if (std::ranges::any_of(vnkPageFindRules(page), partsColumns)) return {};
  return stories;
}

DKTLSelection endOf(DKTLStory* story) {
  return {story, dkTLStoryEnd(*story), dkTLStoryEnd(*story), false};
}

}  // namespace

int VNKListPlace::BeginLine(DKTLSelection& caret) const {
  if (const int error = dkTLInsertText(caret, u"\n")) return error;
  const double more = base ? lineOf(caret).y - *base : lower;
  if (more < 0.1) return 0;
  DKTLSelection above{caret.story, caret.last - 1, caret.last - 1};
  const double after = dkTLSelectGetParaFormat(above).spaceAfter.value_or(0);
  return dkTLSelectSetParaFormat(above, {.spaceAfter = after + more});
}

std::optional<VNKListPlace> vnkFindNewRow(const DKTLSelection& caret) {
  if (!caret.empty() || caret.last != dkTLStoryEnd(*caret.story) || caret.last == 0) return {};
  const std::vector<DKTLStory*> row = findRow(*caret.story);
  if (row.empty() || row.back() != caret.story) return {};
  const double end = row.front()->lines.back().y;
  double lowest = end;
  for (const DKTLStory* each : row) lowest = std::min(lowest, each->lines.back().y);
  return VNKListPlace{endOf(row.front()), true, end - lowest};
}

std::optional<VNKListPlace> vnkFindNextColumn(const DKTLSelection& caret) {
  if (!caret.empty() || caret.last != dkTLStoryEnd(*caret.story)) return {};
  const std::vector<DKTLStory*> row = findRow(*caret.story);
  const auto own = std::ranges::find(row, caret.story);
  if (own == row.end() || own + 1 == row.end()) return {};
  const DKTLLine& line = lineOf(caret);
  const DKTLSelection next = endOf(own[1]);
  return VNKListPlace{next, lineOf(next).y > line.y + static_cast<double>(line.size) / 2, 0, line.y};
}
