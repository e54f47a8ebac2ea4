// Links, and areas that are marked for exports: what the user sets up, and how a document holds it.
//
// Both are link annotations. A link has an action that leads somewhere. The action of an area names what it marks, and
// for how many pages from its own on.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "dkd/form/dklink.h"

enum class VNKAnnotKind {
  Link,
  Crop,   ///< exports leave out what lies outside
  Image,  ///< becomes a picture
  Table,
  Area,
  Zone,
  Order
};

/// How an area is called in files; nullptr for a link.
const char* vnkAnnotKindName(VNKAnnotKind kind);

/// What the user chooses for a link or an area.
struct VNKAnnotSetup {
  VNKAnnotKind kind = VNKAnnotKind::Link;
  bool visible = false;  ///< always, with a border
  // A link:
  DKLink link;                    ///< what it leads to; the box doesn't count
  std::optional<bool> newWindow;  ///< for a file; nothing when that is left to the reader
  // An area:
  static constexpr int kToEnd = 2147483647;  ///< pages that are added later count, too
  int pages = 1;                             ///< that it holds for, its own and those behind it
  std::string label;
  bool ignoresBorders = false;  ///< when a table is worked out
};

/// The kind of an annotation; nothing when it is neither.
std::optional<VNKAnnotKind> vnkAnnotGetKind(const DKDict* annot);
VNKAnnotSetup vnkAnnotGetSetup(const DKDict* annot);
/// Whether people can set it up anew. Links into other documents lead to a place there, which nobody can choose here,
/// as do those that turn the page or run a script; some areas are only known to those who read them.
bool vnkAnnotIsActive(const DKDict* annot);

/// Changes what differs and leaves all else as it is. Returns 0 or an error code.
int vnkAnnotAlter(DKDict* annot, const VNKAnnotSetup& setup);
/// Puts a new one on a page; nullptr with an error when that cannot be, and the page is then as it was.
DKDict* vnkAnnotCreate(DKPage* page, const Rect& rect, const VNKAnnotSetup& setup);

/// An area, and where it holds.
struct VNKAnnot {
  DKDict* annot;
  int first, last;  ///< pages; it stands on the first one
  Rect rect;
};
/// All areas of a document, in the order of their pages.
std::vector<VNKAnnot> vnkDocReadAnnots(DKDoc* doc);
/// Those that hold for a page. Only asks pages that have some for several pages, and so can be called for each key.
std::vector<VNKAnnot> vnkPageReadAnnots(DKDoc* doc, int page);
