// Where somebody who writes into a page would click.
#pragma once

#include <QPointF>
#include <algorithm>
#include <vector>

#include "corvan2/flow/frames/beginedit.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dktlplace.h"

/// In the middle of the longest story's fifth line on the page, in points of the page as it is shown; null without
/// text.
inline QPointF findWritingPlace(DKPage* page) {
  std::vector<DKTLStory*> stories;
  if (vnkPageBeginEdit(page, stories) || stories.empty()) return {};
  const DKTLStory& longest = **std::max_element(
      stories.begin(), stories.end(), [](const auto* a, const auto* b) { return a->chars.size() < b->chars.size(); });
  std::uint32_t at = 0;
  int lines = 0;
  for (const DKTLLine& line : longest.lines) {
    if (longest.galleys[line.galley].page != page || lines++ > 4) continue;
    at = (line.first + line.end) / 2;
  }
  const DKTLCaret caret = dkTLGetCaret(longest, {at});
  const Point shown =
      dkPointTransform({(caret.foot.x + caret.head.x) / 2, (caret.foot.y + caret.head.y) / 2}, dkPageGetMatrix(page));
  return {shown.x, shown.y};
}
