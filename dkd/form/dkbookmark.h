// Bookmarks: the tree of the catalogue's Outlines, read for a list and edited in place.
//
// A bookmark is the dictionary of its outline item; it belongs to the document. Broken and circular trees are read as
// far as they are sound. Every edit marks the document as changed and keeps the counts of the levels above right;
// levels that a reader shows closed stay closed.
#pragma once

#include <vector>

#include "dkd/form/dklink.h"

struct DKBookmark {
  DKDict* item;
  int level;  ///< 0 for those at the top
  istr title;
  bool open;  ///< what is below it is shown
};

/// All bookmarks in the order of the list, each before those below it.
std::vector<DKBookmark> dkDocGetBookmarks(DKDoc* doc);

/// What a click on it leads to.
DKLink dkBookmarkGetLink(DKDoc* doc, const DKDict* item);

/// Adds a bookmark for a place in the document behind `after`, at its level; at the end of the top level without one.
DKDict* dkBookmarkAdd(DKDoc* doc, DKDict* after, istrview title, const DKDest& dest);
/// Adds a whole list at the end of the top level; its levels count from 0.
struct DKNewBookmark {
  int level;
  istr title;
  DKDest dest;
};
void dkDocAddBookmarks(DKDoc* doc, const std::vector<DKNewBookmark>& bookmarks);
void dkBookmarkSetTitle(DKDoc* doc, DKDict* item, istrview title);
/// Removes it with all below it.
void dkBookmarkDelete(DKDoc* doc, DKDict* item);
enum class DKBookmarkPlace {
  Before,
  Behind,
  Below,  ///< as the last one
};
/// Moves it with all below it to a place at `target`. Returns 0, or an error code when the target lies in what is
/// moved.
int dkBookmarkMove(DKDoc* doc, DKDict* item, DKDict* target, DKBookmarkPlace place);

/// Copies the bookmarks of another document that lead to `pages`, or to somewhere outside documents, below a new closed
/// one with this title, which leads to the first page, behind the own ones. Those above them come along. The pages must
/// have been copied before.
void dkDocCopyBookmarks(DKDoc* doc, DKDoc* source, const std::vector<DKPage*>& pages, istrview title);
