// The colours that a document uses, and the exchange of one for another.
//
// Colours that look the same and are told the same way are one, whatever objects of the file say so. The list grows
// with the pages that are read; nothing of it is written. A file can bring a list along, which then comes first.
#pragma once

#include <string>
#include <vector>

#include "dkd/visual/dkvisual.h"

class VNKProgress;
struct DKPage;

struct DKSwatch {
  int number;  ///< by which translators name it; ascending
  DKColour colour;
  bool text;  ///< some text has it
};

/// Reads the first 100 pages when it is first asked for, and afterwards those that were read or changed since. What was
/// read stays when the user stops; `progress` may be nullptr. The list holds as long as the document, until the next
/// call.
const std::vector<DKSwatch>& dkDocGetColourCatalogue(DKDoc* doc, VNKProgress* progress);

/// What is seen of a colour: patterns without colours of their own are painted in one that stands with them.
DKColour dkColourGetInk(const DKColour& colour);

/// How a colour is told: "C=100 M=50 Y=0 K=0", "Gold=80". Names of inks come from the file.
std::string dkColourGetText(DKDoc* doc, const DKColour& colour);

struct DKReplaceColours {
  DKColour from, to;
  bool fills = true, lines = true, texts = true, shapes = true;
  bool convert = false;  ///< into the space of the colour that goes
};
/// Gives all objects that look like `from`, or nearly so, the other colour, those in groups, forms and clips too.
/// Pictures, patterns, frames and grounds keep theirs. `count` grows by the objects. Returns 0 or an error code: a page
/// that could not be read to its end stays as it is.
int dkPageReplaceColours(DKPage* page, const DKReplaceColours& request, std::size_t& count);
