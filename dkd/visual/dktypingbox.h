// Flat forms have no fields, only drawings: the box, cell, rule or row of underscores in which people are to write.
#pragma once

#include <optional>
#include <vector>

#include "dkd/document/dkpage.h"

struct DKTypingBox {
  Rect box;            ///< in page space, without the lines around it
  bool rule = false;   ///< text stands on a rule or on underscores
  bool cross = false;  ///< it is so small that only a cross goes into it
  Rect typed = {};     ///< what was filled in there before; empty where nothing was
};

/// Where text of this size goes that is typed at a point; nothing where there is no such place, or text that belongs to
/// the form. A small label leaves the rest of its box to write in, and means it too. Changes nothing.
std::optional<DKTypingBox> dkPageFindTypingBox(DKPage* page, Point point, double size);

/// All such places of a page in the order in which forms are filled in: row by row.
std::vector<DKTypingBox> dkPageGetTypingBoxes(DKPage* page, double size);
