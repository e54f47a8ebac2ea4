// The Problem Report: what somebody should look at before a document goes out, or to a press.
#pragma once

#include <cstdint>
#include <vector>

#include "global/ichar.h"
#include "global/quad.h"

class VNKProgress;
struct DKDoc;
struct DKPage;
struct DKPageText;
struct DKTextRange;
struct DKVisual;

struct DKFlightCheckItem {
  enum Kind : std::uint8_t {
    ColourSpace,  ///< objects of a page with the same colour, which is no ink of a press, or all such pictures
    Resolution,   ///< a picture that a press would show coarse
    Overset,      ///< text without room in its box
    TextSize,     ///< text that fitting has made much smaller or larger
  } kind = Overset;
  int member = -1;           ///< the file of a portfolio that has it
  int page = 0;              ///< that has it
  int value = 0;             ///< dots an inch of the picture; percent by which text was resized
  istr text;                 ///< the first words in the box; the colour, nothing for pictures and gradients
  bool gradient = false;     ///< its colours fade into each other
  std::uint32_t number = 0;  ///< among the pictures of the page that are like this

  // Of text only.
  Point end;                 ///< of what is seen of it, in page space
  std::uint32_t length = 0;  ///< likewise
};

/// Whether a range of a page's text flows off its box, so that nobody sees it. Then `item` tells what is seen of the
/// box, and where that is.
bool dkFlightCheckFindOverset(DKPage* page, const DKPageText& text, const DKTextRange& range, DKFlightCheckItem& item,
                              Rect& place);

/// Looks through all pages of a document, and through all files of a portfolio, also when `doc` is one of them.
/// `beforeSave`: only for text, on the pages that were changed since the document was opened or saved. What was found
/// until an error or a cancel is in `items`, and a file that doesn't open keeps no other one from being looked at.
/// Returns 0 or an error code.
int dkFlightCheckRun(DKDoc* doc, bool beforeSave, VNKProgress* progress, std::vector<DKFlightCheckItem>& items);

/// The objects that a problem with colours or pictures is about, as far as they are still there.
std::vector<DKVisual*> dkFlightCheckItemObjects(DKPage* page, const DKFlightCheckItem& item);
