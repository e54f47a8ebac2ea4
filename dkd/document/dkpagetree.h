// The page tree: a list of pages in memory, a balanced tree in files.
#pragma once

struct DKDoc;

/// Fills the document's list of pages. Returns 0, or an error code when there is no page at all.
int dkDocLoadPages(DKDoc* doc);

/// How many pages of a damaged file are white because what was on them is missing.
int dkDocCountLostPages(DKDoc* doc);

/// Writes the list back as a tree, when pages were inserted, deleted or moved.
void dkDocRebuildPageTree(DKDoc* doc);
