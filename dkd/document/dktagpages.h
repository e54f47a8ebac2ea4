// The structure of tagged documents when pages go: readers would find other pages' texts in the place of theirs.
#pragma once

struct DKDoc;

/// Takes what stands on these pages out of the structure, with elements that are empty then. Called before the pages
/// go.
void dkDocDeleteTagsOnPages(DKDoc* doc, int first, int last);
