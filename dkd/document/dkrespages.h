// Pages that a document holds outside its page tree, so that their fonts serve its text; and restrictions that the
// editor sets on a document.
#pragma once

#include <string>
#include <vector>

#include "dkd/object/dkobj.h"

struct DKDoc;

// ---- Resource pages

std::vector<DKRef> dkDocGetResourcePages(DKDoc* doc);

/// Replaces the resource pages by all pages of a file. Returns 0 or an error code; then they are as they were.
int dkDocAddResourcePage(DKDoc* doc, const std::string& path);
void dkDocRemoveResourcePage(DKDoc* doc);

/// Writes them as a file of their own. Returns 0 or an error code.
int dkDocExtractResourcePage(DKDoc* doc, const std::string& path);

/// The dictionary of a resource page's font with this name, whatever its subset; nullptr when there is none.
DKDict* dkDocFindResourceFont(DKDoc* doc, std::string_view name);
/// Whether text may be set in a font: where a document has resource pages, only in theirs and in installed ones.
bool dkDocFontAvailable(DKDoc* doc, const DKDict* font);

// ---- User restrictions

/// Restrictions by name. "Template" marks a document that new ones are made from, and restricts nothing.
bool dkDocGetUserRestriction(DKDoc* doc, std::string_view name);
void dkDocSetUserRestriction(DKDoc* doc, std::string_view name, bool value);
bool dkDocHasUserRestrictions(DKDoc* doc);
bool dkDocIsTemplate(DKDoc* doc);
void dkDocClearTemplate(DKDoc* doc);
