// Articles: rectangles that lead a reader through one text across pages.
//
// Files call an article a thread and its parts beads. The beads of a thread form a ring; each names its page, and a
// page lists its beads. In damaged files a ring may be broken, or lead into itself without coming back to its first
// bead: what can be reached is the thread then, and the next change of it closes the ring.
#pragma once

#include <vector>

#include "dkd/document/dkpage.h"

// ---- What a document has

int dkDocGetThreadCount(const DKDoc* doc);
/// nullptr for an entry that is no thread, and with an error for an index out of range.
DKDict* dkDocGetThread(const DKDoc* doc, int index);

/// In the order in which they are read.
std::vector<DKDict*> dkThreadGetBeads(const DKDict* thread);

/// A part of an article, and where it stands.
struct DKBeadPlace {
  DKDict *thread, *bead;
  int threadIndex, index;  ///< of the thread in the document, of the bead in the thread
  int page;
  Rect rect;
};
/// All beads that lie on a page, article after article.
std::vector<DKBeadPlace> dkDocGetBeads(DKDoc* doc);

/// What a thread says about itself: its Title, Subject, Author or Keywords.
istr dkThreadGetiInfo(const DKDict* thread, DKName key);
void dkThreadSetiInfo(DKDict* thread, DKName key, istrview text);

// ---- Changes

/// Adds a bead behind another one, or at the end. Without a thread it begins a new one, "Untitled". Its rectangle is in
/// the page's own space.
DKDict* dkThreadInsertBead(DKDict* thread, DKPage* page, const Rect& rect, const DKDict* after = nullptr);

/// Repeats a bead on the pages behind its own, up to `lastPage`. Returns 0 or an error code.
int dkThreadExtendToPages(DKDoc* doc, DKDict* thread, const DKDict* bead, int lastPage);

/// Deletes the beads from one place in the thread to another. A thread that has no others leaves the document.
/// Returns 0 or an error code.
int dkThreadDeleteBeads(DKDoc* doc, DKDict* thread, int first, int last);

/// The same for the beads on these pages. Returns how many these were.
int dkThreadDeleteBeadsOnPages(DKDoc* doc, DKDict* thread, int firstPage, int lastPage);
void dkDocDeleteBeadsOnPages(DKDoc* doc, int firstPage, int lastPage);

/// Gives pages that were copied from another document the articles of that document, as far as they lie on these pages.
/// `copies` are the new ones, which may not have their places in the document yet.
void dkDocImportThreads(DKDoc* doc, const std::vector<DKPage*>& pages, const std::vector<DKRef>& copies);
