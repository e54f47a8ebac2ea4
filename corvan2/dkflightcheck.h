// The Problem Report: text boxes that somebody should look at before a document goes out.
#pragma once

#include <cstdint>
#include <vector>

#include "global/ichar.h"
#include "global/quad.h"

class VNKProgress;
struct DKDoc;

struct DKFlightCheckItem {
  int page = 0;              ///< that has the box
  int percent = 0;           ///< by which fitting has changed the size of its text; 0: it has no room
  istr text;                 ///< the first words in it
  Point end;                 ///< of the text that is seen there, in page space
  std::uint32_t length = 0;  ///< of that text
};

/// Looks through all pages, or only through those that were changed since the document was opened or saved. What was
/// found until an error or a cancel is in `items`. Returns 0 or an error code.
int dkFlightCheckRun(DKDoc* doc, bool changedOnly, VNKProgress* progress, std::vector<DKFlightCheckItem>& items);
