// Flat forms have no fields, only drawings: the box, cell, rule or row of underscores in which people are to write.
#pragma once

#include <optional>

#include "dkd/document/dkpage.h"

struct DKTypingBox {
  Rect box;            ///< in page space, without the lines around it
  bool rule = false;   ///< text stands on a rule or on underscores
  bool cross = false;  ///< it is so small that only a cross goes into it
};

/// Where text of this size goes that is typed at a point; nothing where there is no such place, or text already.
/// Changes nothing.
std::optional<DKTypingBox> dkPageFindTypingBox(DKPage* page, Point point, double size);
