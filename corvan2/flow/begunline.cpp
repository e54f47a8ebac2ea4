#include "corvan2/flow/begunline.h"

#include <algorithm>
#include <cmath>

#include "corvan2/flow/newrows.h"
#include "corvan2/flow/rowbelow.h"
#include "corvan2/flow/rows/listrows.h"
#include "corvan2/flow/rows/ownrow.h"
#include "corvan2/flow/state/pagekinds.h"
#include "corvan2/flow/stories.h"
#include "corvan2/flow/treerow.h"
#include "corvan2/flow/treerow.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/textbands.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/readpage.h"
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

// The first line of a cell, or elsewhere of a paragraph, is the one that stands in its row; but where no table says so,
// its last line may have texts beside it, too: then each is a row.
Point findPlaceInRow(DKTLStory* story, std::uint32_t end) {
  const std::shared_ptr<const VNKPage> read = vnkPageRead(story->galleys.front().page);
  const auto placeOf = [story](std::uint32_t para) {
    const std::uint32_t first = dkTLParaStart(*story, para);
    return vnkGetCaretPlace({story, first, first});
  };
  std::uint32_t para = dkTLParaOf(*story, end);
  const Point begins = placeOf(para), ends = vnkGetCaretPlace({story, end, end});
  if (const VNKCellPlace cell = vnkPageFindCell(*read, 0, begins); cell.grid >= 0) {
    const bool lines = read->grids[static_cast<std::size_t>(cell.grid)].ruled;  // else a cell may have several rows
    while (lines && para > 0 && vnkPageFindCell(*read, 0, placeOf(para - 1)) == cell) --para;
    return placeOf(para);
  }
  if (ends.y > begins.y - 1) return begins;
  const std::optional<VNKOwnRow> row = vnkPageFindOwnRow(*read, ends);
  return row && row->rows > 2 ? ends : begins;
}

istr textAt(const VNKPage& page, const VNKRowPlace& place, double size) {
  istr text;
  for (const VNKWord* word :
       vnkPageFindWordsIn(page, 0, {place.base + size, place.left - 1, place.base - 1, place.right + 1}))
    text += vnkWordText(page, *word);
  return text;
}

// Notes in two lists beside each other, such as the places of events, stand at one height, too. But each name above
// them has its own label, and the note before it is none.
bool isNoteBesideOther(const VNKPage& read, Point at) {
  constexpr double kNear = 2.2;  // ems from a note up to its name
  const std::optional<VNKOwnRow> row = vnkPageFindOwnRow(read, at);
  const int column = row ? row->Find(at.x) : -1;
  if (column < 1) return false;
  const VNKRowPlace &own = row->places[static_cast<std::size_t>(column)], &before = (&own)[-1];
  const auto isName = [&](const VNKLine& line) {
    return line.base > row->base + 1 && line.base < row->base + kNear * row->size && vnkIsNear(line.left, own.left);
  };
  const auto name = std::ranges::find_if(read.lines, isName);
  if (name == read.lines.end()) return false;
  const std::optional<VNKOwnRow> names = vnkPageFindOwnRow(read, {name->left + 1, name->base + 1});
  return names && names->places.front().left < before.left - row->size &&
         std::ranges::any_of(names->places, [&](const VNKRowPlace& label) {
           return label.left > before.left + row->size && label.right < own.left;
         });
}

}  // namespace

std::optional<VNKBegunLine::Dated> VNKBegunLine::findDated(const DKTLSelection& caret) {
  constexpr std::uint32_t kMost = 8;  // paragraphs that are said of one row
  const DKTLStory& story = *caret.story;
  const std::shared_ptr<const VNKPage> read = vnkPageRead(story.galleys.front().page);
  const std::uint32_t own = dkTLParaOf(story, caret.last);
  for (std::uint32_t para = own; para-- > own - std::min(own, kMost);) {
    const std::uint32_t first = dkTLParaStart(story, para);
    const Point at = vnkGetCaretPlace({caret.story, first, first});
    const std::optional<VNKOwnRow> row = vnkPageFindOwnRow(*read, at);
    if (!row || row->ruled || row->rows < 2 || row->places.size() != 2 || row->Find(at.x) != 1) continue;
    if (vnkHasDigit(textAt(*read, row->places.front(), row->size))) return Dated{*row, para};
    break;
  }
  return {};
}

// Now, for the words of the line may move the text above it out of its row: cells have their texts in the middle.
void VNKBegunLine::Begin(const DKTLSelection& caret) {
  page_ = nullptr;
  dated_.reset();
  const std::optional<Line> line = findLine(caret);
  if (!line || line->above.empty()) return;
  const std::uint32_t para = dkTLParaOf(*caret.story, line->first - 1);
  if (caret.story->paras[para].props.keepLines) return;  // tabs part the words of a program's line
  if (hasTabs(*caret.story, dkTLParaStart(*caret.story, para), line->first - 1)) return;
  DKPage* page = caret.story->galleys.front().page;
  const Point at = findPlaceInRow(caret.story, line->first - 1);
  // Asked now, for what comes next may read all texts anew.
  const bool several = vnkGetCaretPlace({caret.story, line->first - 1, line->first - 1}).y < at.y - 1;
  const std::optional<Dated> dated = vnkPageKeepsPlaces(page) ? std::nullopt : findDated(caret);
  const std::shared_ptr<const VNKPage> read = vnkPageRead(page);
  const bool inTable = vnkPageFindCell(*read, 0, at).grid >= 0;
  const auto beginDated = [&] {
    dated_ = dated;
    if (dated_) page_ = page, above_ = line->above;
  };
  if (dated && !inTable && dated->title < para) return beginDated();  // with what is said of it in between
  if (isNoteBesideOther(*read, vnkGetCaretPlace({caret.story, line->first - 1, line->first - 1}))) return;
  std::optional<VNKOwnRow> row = vnkFindRowWithNote(page, at);
  if (!row) row = vnkPageFindOwnRow(*read, at);
  room_ = several || !row ? vnkFindRoomOfNextRow(page, at) : std::nullopt;
  if (room_) {
    page_ = page;
    above_ = line->above;
    between_.reset();
    return;
  }
  // What is said of a job is no note in its cell.
  if (dated && !inTable && !vnkPageFindOwnRow(*read, at)) return beginDated();
  const bool taken = row && (row->rows > 1 ? vnkPageTakesRow(page, *row) : vnkPageTakesTreeRow(page, at));
  if (!taken) return beginDated();
  const int column = row->Find(at.x);
  // Where texts of a table have several lines, people may want another one, and go on to the next cell then. Elsewhere
  // these tell of no row, but in long lists of dates and the like.
  constexpr int kManyRows = 5;
  const bool list = !inTable && row->rows < kManyRows;
  if (several && (column + 1 < std::ssize(row->places) || list)) return beginDated();
  page_ = page;
  above_ = line->above;
  between_.reset();
  // Who begins a row beside its name wants all of it; numbers may be left out.
  const bool counted = std::all_of(row->places.begin(), row->places.begin() + std::max(column, 0),
                                   [](const VNKRowPlace& place) { return place.number; });
  if (column > 0 && column + 1 < std::ssize(row->places) && counted) between_ = at.x;
}

bool VNKBegunLine::IsRow(const DKTLSelection& caret) const {
  if (!page_ || !caret.empty() || caret.story->galleys.front().page != page_) return false;
  const std::optional<Line> line = findLine(caret);
  if (!line || line->above != above_ || caret.last != line->end || line->first >= line->end) return false;
  const DKTLStory& story = *caret.story;
  if (dated_) return vnkHasDigit(dkTLGetStr(story, line->first, line->end));
  const std::size_t own = dkTLLineOf(story, {line->first, false});
  return !room_ || (own == dkTLLineOf(story, caret.caret()) && story.lines[own].width < *room_);
}

// The line stays, and gets its date beside it.
int VNKBegunLine::makeDated(DKTLSelection words, VNKNewRow& made) {
  constexpr double kDeep = 0.25;  // ems below the baseline
  const VNKOwnRow& row = dated_->row;
  DKPage* page = words.story->galleys.front().page;
  if (const int error = vnkBeginRowInLine(page, row, dated_->title, words)) return error;
  const DKTLLine& line = words.story->lines[dkTLLineOf(*words.story, words.caret())];
  made = {words.story->galleys[line.galley].page, line.y + row.size, line.y - kDeep * row.size, {}, row.list, line.y};
  made.table.bottom = std::min(made.table.bottom, made.bottom);
  made.KeepTo(*vnkPageRead(page), row);
  return 0;
}

int VNKBegunLine::MakeRow(const DKTLSelection& caret, VNKNewRow& made, istr& words) {
  const std::optional<Line> line = findLine(caret);
  words = dkTLGetStr(*caret.story, line->first, line->end);
  if (vnkIsNumber(words)) between_.reset();
  page_ = nullptr;
  if (dated_) return makeDated({caret.story, line->first, line->end}, made);
  DKTLSelection range{caret.story, line->first - 1, line->end};
  const auto take = [&range](DKTLStory&) { return dkTLSelectionDelete(range); };
  if (const int error = vnkChangeStory(*caret.story, take)) return error;
  const Point at = findPlaceInRow(range.story, range.last);
  if (const int error = vnkPageAddRow(range.story->galleys.front().page, at, made)) return error;
  const auto column = std::ranges::upper_bound(made.columns, between_.value_or(-HUGE_VAL)) - made.columns.begin();
  const std::ptrdiff_t first = made.number.empty() ? 0 : 1;
  made.begin = static_cast<std::size_t>(std::clamp<std::ptrdiff_t>(column - 1, first, std::ssize(made.columns) - 2));
  return 0;
}
