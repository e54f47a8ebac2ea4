#include "corvan2/flow/rows/listrows.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <vector>

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/state/pagekinds.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/listsbeside.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/textbands.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/readpage.h"
#include "dkd/edit/dkparaformat.h"
#include "dkd/edit/dktledit.h"
#include "dkd/layout/dkdrawnbullets.h"
#include "dkd/layout/dkgalley.h"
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

bool isValue(const DKTLStory* story) {
  return vnkIsValue(dkTLGetStr(*story, 0, story->paras.front().end - 1));
}

// What begins at the height of a text, in its own one of several lists beside each other.
Row findRowAt(const std::vector<DKTLStory*>& cells, const DKTLStory& own) {
  const DKTLLine& line = own.lines.front();
  const std::shared_ptr<const VNKPage> page = vnkPageRead(own.galleys.front().page);
  const VNKListsBeside lists(*page, 0);
  const auto listOf = [&lists](const DKTLLine& each) { return lists.Find({each.x, each.y}); };
  Row row;
  std::ranges::copy_if(cells, std::back_inserter(row), [&](const DKTLStory* each) {
    return vnkIsInRow(each->lines.front().y, line.y, static_cast<double>(line.size)) &&
           listOf(each->lines.front()) == listOf(line);
  });
  std::ranges::sort(row, {}, [](const DKTLStory* each) { return each->lines.front().x; });
  return row;
}

bool beginTogether(const DKTLStory& a, const DKTLStory& b) {
  return vnkIsNear(a.lines.front().x, b.lines.front().x);
}

struct Begin {
  double height;
  bool number;  // what begins the row has one
};

// One page may have lists of years and others of names in the same columns, as those of a person's life: titles with
// white around them stand between these.
bool areKindsApart(std::vector<Begin> rows) {
  constexpr double kApart = 1.5;  // times the distance of rows
  std::ranges::sort(rows, std::ranges::greater(), &Begin::height);
  double pitch = HUGE_VAL;
  for (std::size_t i = 1; i < rows.size(); ++i) pitch = std::min(pitch, rows[i - 1].height - rows[i].height);
  const auto isMixed = [pitch](const Begin& above, const Begin& below) {
    return above.number != below.number && above.height - below.height < kApart * pitch;
  };
  return std::ranges::adjacent_find(rows, isMixed) == rows.end();
}

// An address beside the date of a letter, signatures beside each other, or labels and what is filled in behind them
// stand in rows as well, but nobody adds one to them. What a list begins its rows with is of one kind: days, times,
// names. And what ends them has one line, else people want another one there.
bool isList(const std::vector<DKTLStory*>& cells, const Row& row) {
  constexpr std::size_t kLeastRows = 3;
  constexpr double kMost = 0.75;
  std::size_t rows = 0, numbers = 0, labels = 0, lines = 0, prices = 0;
  std::vector<Begin> begins;
  for (const DKTLStory* each : cells) {
    if (!beginTogether(*each, *row.front())) continue;
    const Row other = findRowAt(cells, *each);
    if (other.size() != row.size()) continue;
    const istr text = dkTLGetStr(*each, 0, each->paras.front().end - 1);
    ++rows;
    numbers += vnkHasDigit(text);
    begins.push_back({each->lines.front().y, vnkHasDigit(text)});
    labels += text.ends_with(u':');
    lines += other.back()->lines.size() == 1;
    prices += isValue(other.back());
  }
  const double most = kMost * static_cast<double>(rows);
  const auto areMost = [most](std::size_t count) { return static_cast<double>(count) > most; };
  const bool oneKind = areMost(numbers) || areMost(rows - numbers) || areMost(prices) || areKindsApart(begins);
  return rows >= kLeastRows && oneKind && !areMost(labels) && 2 * lines > rows;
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
    const Row other = findRowAt(cells, *each);
    add(row, other);
    add(other, row);
  }
  return pitch;
}

std::vector<DKTLStory*> findCells(DKPage* page) {
  std::vector<DKTLStory*> cells;
  if (vnkPageBeginEdit(page, cells)) return vnkErrorClear(), std::vector<DKTLStory*>();
  std::erase_if(cells, [page](const DKTLStory* each) { return !isCell(*each, page); });
  return cells;
}

// What is said of a dish, below its name and clearly nearer to that than the next one: titles between groups of rows
// stand as far from both.
struct Note {
  DKTLStory* text = nullptr;  ///< nullptr without any
  double pitch = HUGE_VAL;    ///< from its last line to the next name
};
Note findNote(const std::vector<DKTLStory*>& cells, const Row& row) {
  constexpr double kNearer = 0.9;
  const auto topOf = [](const DKTLStory* each) { return each->lines.front().y; };
  std::vector<DKTLStory*> column;  // from top to bottom
  std::ranges::copy_if(cells, std::back_inserter(column),
                       [&row](const DKTLStory* each) { return beginTogether(*each, *row.front()); });
  std::ranges::sort(column, std::ranges::greater(), topOf);
  const auto isNote = [&](std::size_t i) { return findRowAt(cells, *column[i]).size() == 1; };
  Note note;
  for (std::size_t i = 1; i < column.size(); ++i) {
    if (column[i - 1] == row.front() && isNote(i)) note.text = column[i];
    if (isNote(i - 1) && !isNote(i))
      note.pitch = std::min(note.pitch, column[i - 1]->lines.back().y - topOf(column[i]));
  }
  const bool near = note.text && topOf(row.front()) - topOf(note.text) < kNearer * note.pitch;
  return near && note.pitch < HUGE_VAL ? note : Note{};
}

// The texts beside a text of a list. Empty when lines part them: in such tables both keys stay in their cell.
Row findRow(const DKTLStory& story, double* pitch = nullptr) {
  DKPage* page = story.galleys.front().page;
  if (!isCell(story, page) || vnkPageKeepsPlaces(page)) return {};
  const std::vector<DKTLStory*> cells = findCells(page);
  const DKTLLine& first = story.lines.front();
  Row row = findRowAt(cells, story);
  if (row.size() < 2 || row.back()->lines.size() > row.back()->paras.size() || !isList(cells, row)) return {};
  // Lists beside each other have bullets or ticks of their own.
  if (std::ranges::count_if(row, [](const DKTLStory* each) { return !dkTLFindDrawnBullets(*each).empty(); }) > 1)
    return {};
  const double left = row.front()->lines.front().x, right = row.back()->lines.front().x;
  if (vnkRulesPart(vnkPageFindRules(page), first.y, left, right)) return {};
  if (pitch) *pitch = findPitch(cells, row);
  return row;
}

DKTLSelection endOf(DKTLStory* story) {
  return {story, dkTLStoryEnd(*story), dkTLStoryEnd(*story), false};
}

// In an empty paragraph. The note above keeps its lines, though its frame gets wider.
int beginEntry(DKTLSelection& caret, const VNKListEntry& entry) {
  DKTLStory& story = *caret.story;
  story.chars[caret.last].style = static_cast<std::uint16_t>(story.styles.size());
  story.styles.push_back(entry.letters);
  for (DKTLChar& c : story.chars)
    if (c.flags & DKTL_ENDED_LINE && !(c.flags & DKTL_PARA_END)) c.flags |= DKTL_KEPT_END;
  Rect box = story.galleys.front().box;
  box.right = std::max(box.right, entry.end + 1);
  if (const int error = dkTLGalleyResize(story, 0, box)) return error;
  return dkTLSelectSetParaFormat(caret, {.tabs = std::vector<DKTLTab>{{entry.end - box.left, DKTLTabKind::End}}});
}

}  // namespace

int VNKListPlace::BeginLine(DKTLSelection& caret) const {
  const double before = lineOf(caret).y;
  if (const int error = dkTLInsertText(caret, u"\n")) return error;
  if (entry)
    if (const int error = beginEntry(caret, *entry)) return error;
  const DKTLLine& line = lineOf(caret);
  const double more = base ? line.y - *base : lower - (before - line.y);
  if (std::fabs(more) < 0.1) return 0;
  DKTLSelection above{caret.story, caret.last - 1, caret.last - 1};
  const double after = dkTLSelectGetParaFormat(above).spaceAfter.value_or(0);
  // Lines that were read may stand a trace nearer to each other than their size asks for.
  return dkTLSelectSetParaFormat(above, {.spaceAfter = std::max(after + more, 0.0)});
}

Point vnkGetCaretPlace(const DKTLSelection& caret) {
  const DKTLLine& line = caret.story->lines[dkTLLineOf(*caret.story, caret.caret())];
  return dkPointTransform(rectCentre(dkTLLineGetBox(line)), caret.story->galleys[line.galley].turn);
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
  if (const Note note = findNote(findCells(row.front()->galleys.front().page), row); note.text) {
    const DKTLLine& value = row.back()->lines.front();
    const DKTLStyle& letters = row.front()->styles[row.front()->chars.front().style];
    return VNKListPlace{endOf(note.text), true, note.pitch, {}, VNKListEntry{letters, value.x + value.width}};
  }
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

bool vnkIsInNewRow(const DKTLSelection& caret) {
  if (dkTLParaOf(*caret.story, caret.last) == 0) return false;
  const std::optional<VNKListPlace> next = vnkFindNextColumn(caret);
  return next && next->newLine;
}
