/*
 * Finds how far the lines of a label must shrink so that they end before a form field, or within
 * the button that they stand on, and applies that to the whole story. The boxes of the lines are
 * compared with those of the page's widgets, and the tightest line decides for all.
 */
#include "talvek3/translate/transfields.h"

#include <algorithm>
#include <vector>

#include "corvan2/flow/stories.h"
#include "dkd/edit/dksel.h"
#include "dkd/edit/dkselformat.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/object/dknames.h"
#include "global/ichartype.h"

namespace {

constexpr double kGap = 1;       // points between a label and its field, or the edge of the button that it stands on
constexpr double kLeast = 0.6;   // times their width: narrower letters can't be read
constexpr double kBefore = 0.3;  // of a label lies before its field at least

std::vector<Rect> fieldsOf(const DKPage* page) {
  std::vector<Rect> fields;
  for (int i = 0; i < dkPageGetAnnotCount(page); ++i) {
    const DKDict* annot = dkPageGetAnnot(page, i);
    Rect rect;
    if (dkDictGetName(annot, DKN.Subtype) == DKN.Widget && dkAnnotGetRect(annot, rect)) fields.push_back(rect);
  }
  return fields;
}

// Blanks at the end of a line take no visible room, so they don't count; a line of blanks alone
// gives its own start.
std::uint32_t endOfWords(const DKTLStory& story, const DKTLLine& line) {
  const auto isBlank = [](ichar unit) { return vnkIsSpace(char32_t{unit}); };
  std::uint32_t end = line.end;
  while (end > line.first && std::ranges::all_of(dkTLCharGetStr(story, end - 1), isBlank)) --end;
  return end;
}

}  // namespace

double transGetRoomBeforeFields(const DKTLStory& story) {
  const DKTLGalley& galley = story.galleys.front();
  if (story.galleys.size() != 1 || galley.turn.a <= 0 || galley.turn.b != 0) return 1;
  const std::vector<Rect> fields = fieldsOf(galley.page);
  if (fields.empty()) return 1;
  double room = 1;
  for (const DKTLLine& line : story.lines) {
    const Rect box = rectFromQuad(dkTLLineGetQuad(story, line, line.first, endOfWords(story, line)));
    const double middle = (box.top + box.bottom) / 2;
    for (const Rect& field : fields) {
      // For a label from 100 to 200, a field that begins at 180 lies behind it and allows (180 - 1
      // - 100) / 100 = 0.79. One from 90 to 190 begins before the label and is taken as its
      // button, so its right edge counts: 0.89.
      const double edge = field.left > box.left + kBefore * box.width() ? field.left : field.right;
      if (field.bottom < middle && field.top > middle && edge > box.left && edge < box.right)
        room = std::min(room, (edge - kGap - box.left) / box.width());
    }
  }
  return std::max(room, kLeast);
}

int transKeepOffFields(DKTLStory& story) {
  const double room = transGetRoomBeforeFields(story);
  if (room == 1) return 0;
  DKTLSelection all{&story, 0, dkTLStoryEnd(story)};
  // Multiplied, so that letters which are narrow already keep their own scale as the base.
  const double scale = dkTLSelectGetFormat(all).scale.value_or(1);
  return vnkChangeStory(story, [&](DKTLStory&) { return dkTLSelectSetFormat(all, {.scale = scale * room}); });
}
