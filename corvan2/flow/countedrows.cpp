/*
 * Keeps a column of row numbers counting when a row is added. The numbers are read anew from the
 * page at each call, as short texts at the column's left or right edge, sorted downwards. One
 * function derives the next number from that list, one writes it into a new cell, and one raises
 * the numbers further down until the sequence breaks.
 */
#include "corvan2/flow/countedrows.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/stories.h"
#include "corvan2/flow/textboxes.h"
#include "corvan2/page/basics/alike.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dkreplace.h"
#include "dkd/edit/dktledit.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/layout/dklists.h"
#include "dkd/layout/dktlplace.h"
#include "global/vnkerror.h"

namespace {

struct Number {
  DKTLStory* story;
  double base;
  istr text;
};

// From top to bottom. Numbers begin or end below each other.
std::vector<Number> findNumbers(DKPage* page, const VNKRowPlace& column) {
  std::vector<DKTLStory*> stories;
  // A page that can't be edited counts as one without numbers: the error is cleared, and callers
  // change nothing.
  if (vnkPageBeginEdit(page, stories)) return vnkErrorClear(), std::vector<Number>();
  std::vector<Number> numbers;
  for (DKTLStory* story : stories) {
    if (story->paras.size() != 1 || story->lines.size() != 1 || story->galleys.front().page != page ||
        !dkMatrixIsIdentity(story->galleys.front().turn))
      continue;
    const DKTLLine& line = story->lines.front();
    // Numbers set flush right, such as "9." above "10.", share only their right edge.
    if (!vnkIsNear(line.x, column.left) && !vnkIsNear(line.x + line.width, column.right)) continue;
    istr text = dkTLGetStr(*story, 0, dkTLStoryEnd(*story));
    // With nothing but spaces, find_last_not_of gives npos, and npos + 1 is 0, so the whole text
    // goes.
    text.erase(text.find_last_not_of(u' ') + 1);
    if (dkTLLabelGetKind(text) == DKTLList::Numbers) numbers.push_back({story, line.y, std::move(text)});
  }
  std::ranges::sort(numbers, std::ranges::greater(), &Number::base);
  return numbers;
}

}  // namespace

istr vnkFindNextNumber(DKPage* page, const std::vector<VNKRowPlace>& row) {
  constexpr double kSame = 2;  // points
  if (row.size() < 3 || !row.front().number) return {};
  const std::vector<Number> numbers = findNumbers(page, row.front());
  const auto own = std::ranges::find_if(
      numbers, [&row](const Number& each) { return std::fabs(each.base - row.front().base) < kSame; });
  if (own == numbers.end()) return {};
  istr next = dkTLLabelGetNext(own->text, {});
  // A number alone proves no counting. "2." needs "1." right above it or "3." right below it in
  // the list; else the result is empty.
  const bool counts = (own != numbers.begin() && dkTLLabelGetNext(std::prev(own)->text, {}) == own->text) ||
                      (std::next(own) != numbers.end() && std::next(own)->text == next);
  return counts ? next : istr();
}

int vnkWriteNumber(DKPage* page, const VNKEmptyCell& cell, istrview number) {
  const Rect room = dkRectTransform(cell.room, dkPageGetMatrix(page));
  DKTLSelection at;
  const double size = cell.letters.size.value_or(10);
  // `number` must not be empty, as substr(1) would be out of range below. The box is made with the
  // first character alone, and the rest follows once vnkBeginInCell has prepared the cell: "12."
  // goes in as "1", then "2.".
  if (const int error = vnkPageNewTextBox(page, room, dkDocGetDefaultFont(page->doc), size, number.substr(0, 1), at))
    return error;
  if (const int error = vnkBeginInCell(cell, at)) return error;
  return vnkChangeStory(*at.story, [&](DKTLStory&) { return dkTLInsertText(at, number.substr(1)); });
}

int vnkCountRowsOn(DKPage* page, const VNKRowPlace& column, double below, istrview number) {
  istr last(number);
  for (const Number& each : findNumbers(page, column)) {
    // Heights grow upwards, so this skips what stands above `below` or less than a point under it.
    // A new number already written lower than that would be raised too.
    if (each.base > below - 1) continue;
    // `each.text` was read before any change. From "3.", rows "3.", "4.", "6." become "4.", "5.",
    // "6.": the last isn't "5.", so counting ends there.
    if (each.text != last) break;
    last = dkTLLabelGetNext(last, {});
    DKTLSelection all{each.story, 0, dkTLStoryEnd(*each.story)};
    const auto write = [&](DKTLStory&) { return dkTLReplaceSelection(all, last, {.reflow = DKReflowMode::Text}); };
    if (const int error = vnkChangeStory(*each.story, write)) return error;
  }
  return 0;
}
