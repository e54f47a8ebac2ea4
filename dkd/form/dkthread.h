// Article threads: rectangles, called beads, that lead a reader through one article across pages.
//
// The beads of a thread form a ring; each names its page, and a page lists its beads.
#pragma once

#include "dkd/document/dkdoc.h"

/// Takes the beads on these pages out of a thread, before the pages go. A thread that has no other beads leaves the
/// document.
void dkThreadDeleteBeadsOnPages(DKDoc* doc, DKDict* thread, int firstPage, int lastPage);

/// The same for all threads.
void dkDocDeleteBeadsOnPages(DKDoc* doc, int firstPage, int lastPage);
