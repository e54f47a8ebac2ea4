/*
 * Adds a line behind a caret and moves it to the height that a row there should have, by changing
 * the space after the paragraph above. BeginLine inserts the break, gives a new entry its letters
 * and tab, and measures only then, since both can move the line. The two functions at the end only
 * look at a caret.
 */
#include "corvan2/flow/rows/listrows.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "dkd/edit/dkparaformat.h"
#include "dkd/edit/dktledit.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dktlplace.h"

namespace {

const DKTLLine& lineOf(const DKTLSelection& caret) {
  return caret.story->lines[dkTLLineOf(*caret.story, caret.caret())];
}

// In an empty paragraph. The note above keeps its lines, though its frame gets wider.
int beginEntry(DKTLSelection& caret, const VNKListEntry& entry) {
  DKTLStory& story = *caret.story;
  // An empty paragraph has just its end character, which carries the style for what is typed. The
  // index is taken before the style is added.
  story.chars[caret.last].style = static_cast<std::uint16_t>(story.styles.size());
  story.styles.push_back(entry.letters);
  // Must come before the resize: wrapped lines would otherwise fill the wider frame anew.
  for (DKTLChar& c : story.chars)
    if (c.flags & DKTL_ENDED_LINE && !(c.flags & DKTL_PARA_END)) c.flags |= DKTL_KEPT_END;
  Rect box = story.galleys.front().box;
  box.right = std::max(box.right, entry.end + 1);
  if (const int error = dkTLGalleyResize(story, 0, box)) return error;
  // Tabs count from the left of the frame: with that at 100 and values ending at 400, it is 300.
  return dkTLSelectSetParaFormat(caret, {.tabs = std::vector<DKTLTab>{{entry.end - box.left, DKTLTabKind::End}}});
}

}  // namespace

int VNKListPlace::BeginLine(DKTLSelection& caret) const {
  const double before = lineOf(caret).y;
  if (const int error = dkTLInsertText(caret, u"\n")) return error;
  if (entry)
    if (const int error = beginEntry(caret, *entry)) return error;
  const DKTLLine& line = lineOf(caret);
  // What is still lacking downwards. If rows are 20 apart and the new line came 14 below the old
  // one, 6 are added; a negative result takes space away, down to none.
  const double more = base ? line.y - *base : lower - (before - line.y);
  if (std::fabs(more) < 0.1) return 0;
  DKTLSelection above{caret.story, caret.last - 1, caret.last - 1};
  const double after = dkTLSelectGetParaFormat(above).spaceAfter.value_or(0);
  // Lines that were read may stand a trace nearer to each other than their size asks for.
  return dkTLSelectSetParaFormat(above, {.spaceAfter = std::max(after + more, 0.0)});
}

Point vnkGetCaretPlace(const DKTLSelection& caret) {
  const DKTLLine& line = lineOf(caret);
  return dkPointTransform(rectCentre(dkTLLineGetBox(line)), caret.story->galleys[line.galley].turn);
}

bool vnkIsBehindText(const DKTLSelection& caret) {
  // Goes back over blanks but stops at the caret, so reaching it means that nothing else is
  // behind.
  std::uint32_t end = dkTLStoryEnd(*caret.story);
  while (end > caret.last && caret.story->chars[end - 1].flags & (DKTL_BLANK | DKTL_GAP)) --end;
  return caret.empty() && caret.last >= end;
}
