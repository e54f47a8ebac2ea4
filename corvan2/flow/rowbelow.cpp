#include "corvan2/flow/rowbelow.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/rows/listrows.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/tree/nodeslike.h"
#include "corvan2/page/tree/treelists.h"
#include "dkd/edit/dkselformat.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/layout/dktlplace.h"
#include "global/ichartype.h"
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

// The text of its page that a line shows; none for an empty one.
const VNKNode* findNode(const VNKPageTree& tree, const DKTLLine& line) {
  return line.texts.empty() ? nullptr : tree.Find(line.texts.front());
}

// What the nearest one of the other rows has right below it, where the first one has nothing.
const VNKNode* findNoteOfOthers(const std::vector<const VNKNode*>& rows, double& lower) {
  const auto hasNote = [](const VNKNode* row) { return &vnkRowGetEnd(*row) != row; };
  if (rows.front()->up->kind != VNKNodeKind::Stack || hasNote(rows.front())) return nullptr;
  const auto next = std::ranges::find_if(rows, hasNote);
  if (next == rows.end()) return nullptr;
  const VNKNode& note = *(*next)->up->kids[(*next)->PlaceInUp() + 1];
  lower = vnkNodeGetBase(**next, true) - note.base;
  return note.kind == VNKNodeKind::Text ? &note : nullptr;
}

}  // namespace

std::optional<VNKListPlace> vnkFindLineBelow(DKPage* page, const VNKRowPlace& place, double base) {
  const DKTLSelection end = findEndOf(page, place);
  return end.story ? std::optional(VNKListPlace{end, 0, base}) : std::nullopt;
}

std::optional<VNKLackingNote> vnkFindLackingNote(const DKTLSelection& caret) {
  const DKTLLine& line = caret.story->lines[dkTLLineOf(*caret.story, caret.caret())];
  DKPage* page = caret.story->galleys[line.galley].page;
  const VNKPageTree tree = vnkPageMakeTree(page);
  const VNKNode* text = findNode(tree, line);
  const VNKNode* row = text ? vnkNodeFindRow(*text, true) : nullptr;
  if (!row || vnkNodeFindTable(*row)) return {};
  VNKLackingNote lacking;
  const auto [rows, columns] = vnkRowGetList(*row);
  const VNKNode* note = findNoteOfOthers(rows, lacking.lower);
  if (!note || columns.size() != 2 || text->box.right < columns.back().left) return {};
  const VNKTreeCell& name = columns.front().cells.front();
  lacking.name = findEndOf(page, {name.box.left, name.box.right, name.base});
  lacking.row = row->box;
  forEachLine(page, [&](const DKTLStory& story, const DKTLLine& each) {
    if (findNode(tree, each) == note) lacking.letters = story.styles[story.chars[each.first].style];
  });
  return lacking.name.story ? std::optional(lacking) : std::nullopt;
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
    // Signs before a word may come from fonts of their own.
    const auto isLetter = [&story](std::uint32_t i) { return vnkIsAlnum(char32_t{story.chars[i].unit}); };
    std::uint32_t letter = at;
    while (letter + 1 < line.end && !isLetter(letter) &&
           !(story.chars[letter].flags & (DKTL_GAP | DKTL_BLANK | DKTL_TAB)))
      ++letter;
    if (isLetter(letter)) at = letter;
    DKTLFormat format = dkTLSelectGetFormat({&story, at, at + 1});
    std::uint32_t last = at + 1;  // other cells may have been read as one line with it
    for (double x = place.left; last + 1 < line.end && x < place.right; ++last)
      x += dkTLCharGetWidth(story, line, last);
    while (last > at && story.chars[last].flags & (DKTL_PARA_END | DKTL_BLANK | DKTL_GAP)) --last;
    const DKTLFormat end = dkTLSelectGetFormat({&story, last, last + 1});
    const auto isCode = [](const DKTLFormat& each) { return each.font && dkFontIsFixedPitch(*each.font); };
    // Only its first words stand out.
    if ((format.bold == true && end.bold == false) || (isCode(format) && !isCode(end))) format = end;
    format.script = 0, format.rise = 0;  // nothing stands beside it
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
