#include "corvan2/dkflightcheck.h"

#include <algorithm>
#include <cmath>
#include <string>

#include "corvan2/beginedit.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dkautofit.h"
#include "dkd/layout/dktlplace.h"
#include "global/vnkprogress.h"

namespace {

constexpr int kPagesKept = 9;  // that a story is followed over
constexpr int kWords = 6;      // that tell a box from others
constexpr double kSeen = 0.1;  // of the size

// The text of a frame that is seen.
struct Seen {
  std::uint32_t first = 0, end = 0;
};
Seen seenIn(const DKTLStory& story, std::uint32_t galley) {
  Seen seen;
  for (const DKTLLine& line : story.lines) {
    if (line.galley != galley || line.flags & DKTL_LINE_OVERSET) continue;
    if (seen.end == 0) seen.first = line.first;
    seen.end = line.end;
  }
  return seen;
}

istr firstWords(const istr& text) {
  istr words;
  int blanks = 0;
  for (const char16_t unit : text) {
    const bool blank = unit <= u' ' || unit == u'\u2028';
    if (blank && ++blanks == kWords) break;
    words += blank ? u' ' : unit;
  }
  return words;
}

DKFlightCheckItem itemFor(const DKTLStory& story, std::uint32_t number, int page) {
  const DKTLGalley& galley = story.galleys[number];
  const Seen seen = seenIn(story, number);
  DKFlightCheckItem item;
  item.page = page;
  item.text = firstWords(dkTLGetStr(story, seen.first, seen.end));
  item.end = dkPointTransform({galley.box.left, galley.box.top}, galley.turn);
  if (seen.end == 0) return item;
  const DKTLPlace last = dkTLLineEnd(story, dkTLLineOf(story, {seen.end, true}));
  const DKTLCaret caret = dkTLGetCaret(story, last);
  item.length = last.at - seen.first;
  if (caret.page) item.end = {(caret.foot.x + caret.head.x) / 2, (caret.foot.y + caret.head.y) / 2};
  return item;
}

// By how many percent fitting has changed its letters, either way; 0 when hardly anybody sees it.
int resizedBy(const DKTLStory& story) {
  const double part = std::fabs(dkTLStoryGetTextScale(story) - 1);
  return part > kSeen ? static_cast<int>(std::lround(100 * part)) : 0;
}

int checkPage(DKPage* page, int index, std::vector<DKFlightCheckItem>& items) {
  std::vector<DKTLStory*> stories;
  if (const int error = vnkPageBeginEdit(page, stories)) return error;
  for (const DKTLStory* story : stories) {
    for (std::uint32_t i = 0; i < story->galleys.size(); ++i) {
      const DKTLGalley& galley = story->galleys[i];
      const int percent = galley.overset ? 0 : resizedBy(*story);
      if (galley.page != page || (!galley.overset && percent == 0)) continue;
      items.push_back(itemFor(*story, i, index));
      items.back().percent = percent;
    }
  }
  return 0;
}

}  // namespace

int dkFlightCheckRun(DKDoc* doc, bool changedOnly, VNKProgress* progress, std::vector<DKFlightCheckItem>& items) {
  const int count = dkDocGetPageCount(doc);
  std::vector<bool> loaded;
  for (const DKPageSlot& slot : doc->pages) loaded.push_back(slot.page != nullptr);
  const auto release = [&](int index) {
    if (index >= 0 && index < count && !loaded[static_cast<std::size_t>(index)]) dkPageRelease(doc, index);
  };
  int error = 0;
  for (int i = 0; i < count && !error; ++i) {
    if (progress && progress->Add(100.0 / count)) error = VNK_CANCEL;
    if (error || (changedOnly && !dkPageSlotIsChanged(doc->pages[static_cast<std::size_t>(i)]))) continue;
    if (progress) progress->Status(1, "Checking page " + std::to_string(i + 1) + "...");
    error = checkPage(dkDocGetPage(doc, i), i, items);
    release(i - kPagesKept);
  }
  for (int i = 0; i < count; ++i) release(i);
  return error;
}
