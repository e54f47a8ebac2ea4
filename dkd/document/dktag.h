// The structure of tagged documents: a tree of elements (paragraphs, tables, cells) whose leaves are pieces of marked
// content on the pages.
//
// An element is a dictionary with a tag S, a parent P and kids K. Content finds its element through the number of its
// page or form (StructParents) and its own number there (MCID). Tags of the author's own mean what the RoleMap says.
#pragma once

#include <vector>

#include "dkd/object/dkobj.h"

struct DKDoc;
struct DKPage;

/// All tags that the document uses, each once, in the order of their names.
std::vector<DKName> dkDocGetTagNames(DKDoc* doc);

/// The tag of an element, nullptr for anything else.
DKName dkTagGetName(const DKDict* element);

/// What the RoleMap makes of a tag, nullptr when it says nothing.
DKName dkTagGetRole(DKDoc* doc, DKName tag);

/// Whether an element has this tag, by itself, by the RoleMap or by one of its classes.
bool dkTagIs(DKDoc* doc, const DKDict* element, DKName tag);

/// The kids of an element or of the tree's root (for nullptr), resolved: elements, MCIDs, references to content.
std::vector<DKObj> dkTagGetKids(DKDoc* doc, const DKDict* element);

/// The MCID of a kid, -1 when it is an element.
int dkTagLeafGetMCID(const DKObj& kid);

/// The element that a piece of marked content belongs to; nullptr when the tree does not say. `structParents` is the
/// number of the innermost form that has one, else of the page.
const DKDict* dkDocFindTagElem(DKDoc* doc, int structParents, int mcid);

/// Gives an element further marked content on a page, which is to have the MCID returned; -1 where the document has no
/// structure.
int dkTagAddContent(DKDoc* doc, DKDict* page, const DKDict* element);

/// The first element with this tag, from the element itself up.
const DKDict* dkTagFindAncestor(DKDoc* doc, const DKDict* element, DKName tag);

struct DKTagTable {
  const DKDict *table = nullptr, *row = nullptr, *cell = nullptr;
};
/// The cell around an element, with its row and table. False when it lies in none.
bool dkTagFindTable(DKDoc* doc, const DKDict* element, DKTagTable& found);

/// An attribute that `owner` ("Layout", "Table", ...) defines: the element's own, else that of its classes.
DKObj dkTagElemGetAttribute(DKDoc* doc, const DKDict* element, DKName owner, DKName key);
