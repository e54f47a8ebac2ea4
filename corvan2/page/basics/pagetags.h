// What the structure of a tagged document says about the texts and images of a page.
#pragma once

#include <unordered_map>
#include <vector>

#include "dkd/object/dkobj.h"

struct DKDoc;
struct DKPage;
struct DKTagTable;
struct DKVisual;

/// The elements of each of them, from the outer one to that which it belongs to. Nothing for documents without tags.
using VNKPageTags = std::unordered_map<const DKVisual*, std::vector<const DKDict*>>;
VNKPageTags vnkPageReadTags(DKPage* page);
/// The places of all elements in the order in which people read them.
using VNKTagOrder = std::unordered_map<const DKDict*, int>;
const VNKTagOrder& vnkDocGetTagOrder(DKDoc* doc);
/// Whether elements with a tag only look otherwise than the text around them.
bool vnkTagIsWithinLines(DKName tag);
/// The element around that of words and all that are within its lines; nullptr without any.
const DKDict* vnkTagFindBox(const DKDict* words);
/// The innermost element around a text that begins a line of its own, as text within a sentence never does: a
/// paragraph, a title, an item, a cell. nullptr without any.
const DKDict* vnkTagFindBlock(DKDoc* doc, const DKDict* element);
/// The item of a list around its words, where it has a bullet or a number; nullptr for others. Such items have no white
/// between them, as those of menus do.
const DKDict* vnkTagFindItem(DKDoc* doc, const DKDict* words);
/// Whether two texts that a browser has put on one line stand beside each other in boxes of their own. The sign of an
/// item stands before its first paragraph, and items may follow each other in a line.
bool vnkTagsAreBeside(DKDoc* doc, const DKDict* text, const DKDict* next);
/// The cell of a table around an element. A browser names no tables that only lay out a page, but these have rows with
/// as many boxes as each other, too.
bool vnkTagFindCell(DKDoc* doc, const DKDict* element, DKTagTable& found);
