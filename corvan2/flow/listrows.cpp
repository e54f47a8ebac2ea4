#include "corvan2/flow/listrows.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <vector>

#include "corvan2/flow/beginedit.h"
#include "corvan2/flow/pagekinds.h"
#include "corvan2/page/rules.h"
#include "dkd/edit/dkparaformat.h"
#include "dkd/edit/dktledit.h"
#include "dkd/layout/dktlplace.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"

namespace {

const DKTLLine& lineOf(const DKTLSelection& caret) {
  return caret.story->lines[dkTLLineOf(*caret.story, caret.caret())];
}

bool isCell(const DKTLStory& story, const DKPage* page) {
  return story.galleys.size() == 1 && story.galleys.front().cell && story.galleys.front().page == page &&
         dkMatrixIsIdentity(story.galleys.front().turn) && !story.lines.empty();
}

using Row = std::vector<DKTLStory*>;  // from left to right

// What begins at the height of a line.
Row findRowAt(const std::vector<DKTLStory*>& cells, const DKTLLine& line) {
  constexpr double kSame = 0.3;  // ems
  Row row;
  std::ranges::copy_if(cells, std::back_inserter(row), [&](const DKTLStory* each) {
    return std::fabs(each->lines.front().y - line.y) < kSame * static_cast<double>(line.size);
  });
  std::ranges::sort(row, {}, [](const DKTLStory* each) { return each->lines.front().x; });
  return row;
}

bool beginTogether(const DKTLStory& a, const DKTLStory& b) {
  constexpr double kSame = 1;  // point
  return std::fabs(a.lines.front().x - b.lines.front().x) < kSame;
}

// An address beside the date of a letter, signatures beside each other, or labels and what is filled in behind them
// stand in rows as well, but nobody adds one to them. What a list begins its rows with is of one kind: days, times,
// names. And what ends them has one line, else people want another one there.
bool isList(const std::vector<DKTLStory*>& cells, const Row& row) {
  constexpr std::size_t kLeastRows = 3;
  constexpr double kMost = 0.75;
  std::size_t rows = 0, numbers = 0, labels = 0, lines = 0;
  for (const DKTLStory* each : cells) {
    if (!beginTogether(*each, *row.front())) continue;
    const Row other = findRowAt(cells, each->lines.front());
    if (other.size() != row.size()) continue;
    const istr text = dkTLGetStr(*each, 0, each->paras.front().end - 1);
    ++rows;
    numbers += vnkHasDigit(text);
    labels += text.ends_with(u':');
    lines += other.back()->lines.size() <= other.back()->paras.size();
  }
  const double most = kMost * static_cast<double>(rows);
  const auto areMost = [most](std::size_t count) { return static_cast<double>(count) > most; };
  return rows >= kLeastRows && (areMost(numbers) || areMost(rows - numbers)) && !areMost(labels) && 2 * lines > rows;
}

// From the last line of a row to the next row, as it is above or below this one.
double findPitch(const std::vector<DKTLStory*>& cells, const Row& row) {
  double pitch = HUGE_VAL;
  const auto add = [&pitch](const Row& above, const Row& below) {
    double end = HUGE_VAL;
    for (const DKTLStory* each : above) end = std::min(end, each->lines.back().y);
    if (const double distance = end - below.front()->lines.front().y; distance > 0) pitch = std::min(pitch, distance);
  };
  for (const DKTLStory* each : cells) {
    if (!beginTogether(*each, *row.front()) || each == row.front()) continue;
    const Row other = findRowAt(cells, each->lines.front());
    add(row, other);
    add(other, row);
  }
  return pitch;
}

// The texts beside a text of a list. Empty when lines part them: in such tables both keys stay in their cell.
Row findRow(const DKTLStory& story, double* pitch = nullptr) {
  DKPage* page = story.galleys.front().page;
  if (!isCell(story, page) || vnkPageKeepsPlaces(page)) return {};
  std::vector<DKTLStory*> cells;
  if (vnkPageBeginEdit(page, cells)) return vnkErrorClear(), Row();
  std::erase_if(cells, [page](const DKTLStory* each) { return !isCell(*each, page); });
  const DKTLLine& first = story.lines.front();
  Row row = findRowAt(cells, first);
  if (row.size() < 2 || !isList(cells, row)) return {};
  const double left = row.front()->lines.front().x, right = row.back()->lines.front().x;
  if (vnkRulesPart(vnkPageFindRules(page), first.y, left, right)) return {};
  if (pitch) *pitch = findPitch(cells, row);
  return row;
}

DKTLSelection endOf(DKTLStory* story) {
  return {story, dkTLStoryEnd(*story), dkTLStoryEnd(*story), false};
}

}  // namespace

int VNKListPlace::BeginLine(DKTLSelection& caret) const {
  const double before = lineOf(caret).y;
  if (const int error = dkTLInsertText(caret, u"\n")) return error;
  const DKTLLine& line = lineOf(caret);
  const double more = base ? line.y - *base : lower - (before - line.y);
  if (more < 0.1) return 0;
  DKTLSelection above{caret.story, caret.last - 1, caret.last - 1};
  const double after = dkTLSelectGetParaFormat(above).spaceAfter.value_or(0);
  return dkTLSelectSetParaFormat(above, {.spaceAfter = after + more});
}

bool vnkIsBehindText(const DKTLSelection& caret) {
  std::uint32_t end = dkTLStoryEnd(*caret.story);
  while (end > caret.last && caret.story->chars[end - 1].flags & (DKTL_BLANK | DKTL_GAP)) --end;
  return caret.empty() && caret.last >= end;
}

std::optional<VNKListPlace> vnkFindNewRow(const DKTLSelection& caret) {
  if (!vnkIsBehindText(caret) || caret.last == 0) return {};
  double pitch = 0;
  const Row row = findRow(*caret.story, &pitch);
  if (row.empty() || row.back() != caret.story) return {};
  const double end = row.front()->lines.back().y;
  double lowest = end;
  for (const DKTLStory* each : row) lowest = std::min(lowest, each->lines.back().y);
  return VNKListPlace{endOf(row.front()), true, end - lowest + pitch};
}

std::optional<VNKListPlace> vnkFindNextColumn(const DKTLSelection& caret) {
  if (!vnkIsBehindText(caret)) return {};
  const Row row = findRow(*caret.story);
  const auto own = std::ranges::find(row, caret.story);
  if (own == row.end() || own + 1 == row.end()) return {};
  const DKTLLine& line = lineOf(caret);
  const DKTLSelection next = endOf(own[1]);
  return VNKListPlace{next, lineOf(next).y > line.y + static_cast<double>(line.size) / 2, 0, line.y};
}
