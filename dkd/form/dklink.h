// Links: what a click on a page leads to.
#pragma once

#include <string>

#include "dkd/document/dkpage.h"

/// A place in the document. Positions are in the page's own space.
struct DKDest {
  enum Fit { Page, Position, Rectangle, VisibleWidth, Width };
  int page = -1;
  Fit fit = Page;
  Rect view;  ///< for Rectangle
  bool hasLeft = false, hasTop = false;
  double left = 0, top = 0;  ///< for Position and the widths, where given
  double zoom = 0;           ///< for Position; 0 keeps the window's
};

struct DKLink {
  enum Kind { None, Place, File, URI } kind = None;
  Rect box;  ///< on the page
  DKDest dest;
  std::string target;      ///< of a file or URI
  bool newWindow = false;  ///< a file is to be opened beside this one
};

/// Reads a destination: an array, or the name of one. False when it leads nowhere.
bool dkDocReadDest(DKDoc* doc, const DKObj& value, DKDest& dest);

/// The array that stands for a destination in files; nullptr with an error when the document has no such page.
DKArray* dkDestToArray(DKDoc* doc, const DKDest& dest);

/// The name in a file spec, which is a text or a dictionary.
std::string dkFileSpecGetName(const DKObj& file);

/// What the Dest or action of an annotation or a bookmark leads to. Its box stays empty. The arrows on slides lead to
/// the next or the last page: these are links for whoever says on which page `from` they were met.
DKLink dkDictReadLink(DKDoc* doc, const DKDict* dict, int from = -1);

/// The link that an annotation is, when it lies under a point of the page's space; else its kind is None.
DKLink dkAnnotGetLinkAt(DKDoc* doc, const DKDict* annot, Point point, int from = -1);

/// The topmost link under a point.
DKLink dkPageFindLink(DKPage* page, Point point, int from = -1);
