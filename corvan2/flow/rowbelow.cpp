#include "corvan2/flow/rowbelow.h"

#include <algorithm>
#include <vector>

#include "corvan2/flow/columns/columnflow.h"
#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/rows/listrows.h"
#include "corvan2/flow/rows/ownrow.h"
#include "corvan2/flow/stories.h"
#include "corvan2/page/basics/alike.h"
#include "dkd/edit/dkselformat.h"
#include "dkd/layout/dktlplace.h"
#include "global/vnkerror.h"

namespace {

// Calls `see(story, line)` for all lines of upright texts that stand on the page.
template <typename See>
void forEachLine(DKPage* page, const See& see) {
  std::vector<DKTLStory*> stories;
  if (vnkPageBeginEdit(page, stories)) return vnkErrorClear();
  for (DKTLStory* story : stories)
    for (const DKTLLine& line : story->lines)
      if (const DKTLGalley& galley = story->galleys[line.galley];
          galley.page == page && !galley.running && dkMatrixIsIdentity(galley.turn))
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

// What is said of the first text of a row, in smaller letters right below it.
struct Note {
  DKTLSelection end;
  double base = 0;  // of its last line
};
Note findNote(DKPage* page, const VNKOwnRow& row) {
  constexpr double kNear = 1.6, kSmaller = 0.95;  // ems; of the name
  const VNKRowPlace& name = row.places.front();
  std::vector<VNKRowPlace> lines;  // from top to bottom
  forEachLine(page, [&](DKTLStory&, const DKTLLine& line) {
    if (vnkIsNear(line.x, name.left) && line.y < name.base - 1 && line.y > name.base - row.pitch + 1 &&
        static_cast<double>(line.size) < kSmaller * row.size)
      lines.push_back({line.x, line.x + line.width, line.y});
  });
  std::ranges::sort(lines, std::ranges::greater(), &VNKRowPlace::base);
  Note note{{}, name.base};
  for (const VNKRowPlace& line : lines) {
    if (note.base - line.base > kNear * row.size) break;
    note = {findEndOf(page, line), line.base};
  }
  return note;
}

}  // namespace

DKTLSelection vnkFindEndOfFirst(DKPage* page, const VNKOwnRow& row) {
  const VNKRowPlace& first = row.places.front();
  return vnkIsInRow(first.base, row.base, row.size) ? findEndOf(page, first) : DKTLSelection();
}

std::optional<VNKListPlace> vnkFindLineBelow(DKPage* page, const VNKRowPlace& place, double base) {
  const DKTLSelection end = findEndOf(page, place);
  return end.story ? std::optional(VNKListPlace{end, true, 0, base}) : std::nullopt;
}

int vnkBeginRowBelow(DKPage* page, const VNKOwnRow& row, DKTLSelection& caret) {
  const DKTLSelection first = vnkFindEndOfFirst(page, row);
  if (!first.story) return vnkErrorSet(VNK_NOT_IN_SCOPE, "This list takes no more rows");
  VNKListPlace place{first, true, row.pitch};
  if (const Note note = findNote(page, row); note.end.story) {
    const std::uint32_t name = dkTLParaStart(*first.story, dkTLParaOf(*first.story, first.last));
    place.at = note.end;
    place.lower = row.pitch - (row.base - note.base);
    place.entry = VNKListEntry{first.story->styles[first.story->chars[name].style], row.places.front().right};
  }
  caret = place.at;
  return vnkChangeStory(*caret.story, [&](DKTLStory& text) {
    vnkFlowKeepRows(text);
    return place.BeginLine(caret);
  });
}

std::optional<DKTLFormat> vnkGetFormatAt(DKPage* page, const VNKRowPlace& place) {
  std::optional<DKTLFormat> format;
  forEachLine(page, [&](DKTLStory& story, const DKTLLine& line) {
    if (!vnkIsSamePlace(line.y, place.base) || line.x >= place.right || line.x + line.width <= place.left) return;
    std::uint32_t at = line.first;
    while (at + 1 < line.end && story.chars[at].flags & DKTL_LABEL) ++at;  // its looks are those of the list
    format = dkTLSelectGetFormat({&story, at, at + 1});
  });
  return format;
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
