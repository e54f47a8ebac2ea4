#include "corvan2/flow/rowbelow.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/rows/listbehind.h"
#include "corvan2/flow/rows/listrows.h"
#include "corvan2/flow/rows/ownrow.h"
#include "corvan2/flow/stories.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/readpage.h"
#include "corvan2/page/tree/pagetree.h"
#include "dkd/edit/dkparaformat.h"
#include "dkd/edit/dkselformat.h"
#include "dkd/edit/dktledit.h"
#include "dkd/layout/dktlplace.h"
#include "global/vnkerror.h"

namespace {

// Calls `see(story, line)` for all lines on the page that are turned as people read it.
template <typename See>
void forEachLine(DKPage* page, const See& see) {
  std::vector<DKTLStory*> stories;
  if (vnkPageBeginEdit(page, stories)) return vnkErrorClear();
  const DKMatrix turn = vnkPageGetReadingTurn(page);
  for (DKTLStory* story : stories)
    for (const DKTLLine& line : story->lines)
      if (const DKTLGalley& galley = story->galleys[line.galley];
          galley.page == page && !galley.running && vnkIsTurnedAlike(galley.turn, turn))
        see(*story, line);
}

// Behind the line of a text; no story where its paragraph goes on below.
DKTLSelection findEndOf(DKPage* page, const VNKRowPlace& place) {
  DKTLSelection end;
  forEachLine(page, [&](DKTLStory& story, const DKTLLine& line) {
    const auto size = static_cast<double>(line.size);
    const bool here = vnkIsInRow(line.y, place.base, size) && line.x < place.right && line.x > place.left - size;
    const std::uint32_t para = dkTLParaOf(story, line.first), sign = story.paras[para].end - 1;
    if (here && sign >= line.first && sign <= line.end) end = {&story, sign, sign};
  });
  return end;
}

// What is said of the first text of a row, in other letters right below it.
struct Note {
  DKTLSelection end;
  double base = 0, first = 0;  // of its last line and the first one
};
Note findNote(DKPage* page, const VNKOwnRow& row) {
  constexpr double kNear = 1.6, kSmaller = 0.95;  // ems; of the name
  const VNKRowPlace& name = row.places.front();
  const auto fontOf = [](const DKTLStory& story, const DKTLLine& line) {
    return story.styles[story.chars[line.first].style].font;
  };
  const DKFont* font = nullptr;  // of the name
  forEachLine(page, [&](const DKTLStory& story, const DKTLLine& line) {
    if (vnkIsNear(line.x, name.left) && vnkIsNear(line.y, name.base)) font = fontOf(story, line);
  });
  std::vector<VNKRowPlace> lines;  // from top to bottom
  forEachLine(page, [&](const DKTLStory& story, const DKTLLine& line) {
    const bool other = static_cast<double>(line.size) < kSmaller * row.size || (font && fontOf(story, line) != font);
    if (other && line.width > 0 && vnkIsNear(line.x, name.left) && line.y < name.base - 1 &&
        line.y > name.base - row.pitch + 1)
      lines.push_back({line.x, line.x + line.width, line.y});
  });
  std::ranges::sort(lines, std::ranges::greater(), &VNKRowPlace::base);
  Note note{{}, name.base};
  for (const VNKRowPlace& line : lines) {
    if (note.base - line.base > kNear * row.size) break;
    note = {findEndOf(page, line), line.base, note.end.story ? note.first : line.base};
  }
  return note;
}

// Prices, or the years of a job.
bool isPriced(const VNKOwnRow& row) {
  return row.rows > 1 && !row.ruled && row.places.size() == 2 &&
         (row.places.back().number || row.places.back().align == DKTLAlign::Right);
}

// Where the next row has one, this row lacks it: how far below its name that begins, and its letters.
std::optional<std::pair<double, DKTLStyle>> findLackingNote(DKPage* page, const VNKOwnRow& row) {
  if (!isPriced(row) || findNote(page, row).end.story) return {};
  for (const double way : {row.pitch, -row.pitch}) {
    const std::optional<VNKOwnRow> next =
        vnkPageFindOwnRow(*vnkPageRead(page), {row.places.front().left + 1, row.base + way + 1});
    if (!next || !isPriced(*next) || !vnkIsNear(next->base, row.base + way)) continue;
    const Note note = findNote(page, *next);
    if (!note.end.story) continue;
    const DKTLStory& story = *note.end.story;
    const std::uint32_t first = dkTLParaStart(story, dkTLParaOf(story, note.end.last));
    return std::pair(next->base - note.first, story.styles[story.chars[first].style]);
  }
  return {};
}

}  // namespace

DKTLSelection vnkFindEndOfFirst(DKPage* page, const VNKOwnRow& row) {
  return findEndOf(page, row.places.front());
}

std::optional<VNKListPlace> vnkFindLineBelow(DKPage* page, const VNKRowPlace& place, double base) {
  const DKTLSelection end = findEndOf(page, place);
  return end.story ? std::optional(VNKListPlace{end, 0, base}) : std::nullopt;
}

bool vnkLacksNote(DKPage* page, const VNKOwnRow& row) {
  return findLackingNote(page, row).has_value();
}

int vnkBeginNoteBelow(DKPage* page, const VNKOwnRow& row, DKTLSelection& caret) {
  const auto note = findLackingNote(page, row);
  const DKTLSelection first = vnkFindEndOfFirst(page, row);
  if (!note || !first.story) return vnkErrorSet(VNK_NOT_IN_SCOPE, "This list takes no more rows");
  const VNKListPlace place{first, note->first, {}, VNKListEntry{note->second, row.places.back().right}};
  caret = first;
  return vnkChangeStory(*caret.story, [&](DKTLStory&) { return place.BeginLine(caret); });
}

std::optional<VNKTextLooks> vnkGetLooksAt(DKPage* page, const VNKRowPlace& place) {
  std::optional<VNKTextLooks> looks;
  double nearest = HUGE_VAL;  // numbers may stand a little higher than the words behind them
  forEachLine(page, [&](DKTLStory& story, const DKTLLine& line) {
    const double off = std::fabs(line.y - place.base);
    if (!vnkIsInRow(line.y, place.base, line.size) || off > nearest || line.x >= place.right ||
        line.x + line.width <= place.left)
      return;
    nearest = off;
    double words = line.x;  // behind the signs before them, which have looks of their own
    for (std::uint32_t sign = line.first; sign < line.end && story.chars[sign].flags & DKTL_LABEL; ++sign)
      words += dkTLCharGetWidth(story, line, sign);
    const std::uint32_t others = DKTL_GAP | DKTL_BLANK | (place.right > words ? DKTL_LABEL : 0);
    std::uint32_t at = line.first;
    for (double x = line.x; at + 1 < line.end; ++at) {
      const double width = dkTLCharGetWidth(story, line, at);
      if (!(story.chars[at].flags & others) && x + width / 2 > place.left) break;
      x += width;
    }
    DKTLFormat format = dkTLSelectGetFormat({&story, at, at + 1});
    std::uint32_t last = line.end - 1;
    while (last > at && story.chars[last].flags & (DKTL_PARA_END | DKTL_BLANK | DKTL_GAP)) --last;
    const DKTLFormat end = dkTLSelectGetFormat({&story, last, last + 1});
    if (format.bold == true && end.bold == false) format = end;              // only its first words stand out
    if (format.script.value_or(0) != 0) format.script = 0, format.rise = 0;  // nothing stands beside it
    looks = {format, story.paras[dkTLParaOf(story, at)].props.leading};
  });
  return looks;
}

DKTLSelection vnkFindBegunRow(DKPage* page, const Rect& cell, double base) {
  DKTLSelection begun;
  forEachLine(page, [&](DKTLStory& story, const DKTLLine& line) {
    std::uint32_t at = line.first;  // behind the bullet that the line may have got by itself
    while (at < line.end && story.chars[at].flags & DKTL_LABEL) ++at;
    const bool empty = at == line.end || story.chars[at].flags & DKTL_PARA_END;
    if (empty && vnkIsSamePlace(line.y, base) && line.x > cell.left - 1 && line.x < cell.right + 1)
      begun = {&story, at, at};
  });
  return begun;
}
