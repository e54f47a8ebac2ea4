// The objects of a page: a tree that follows the page's content, with all points in page space.
//
// Records lie in the pool of their page content. What the interpreter meets and does not turn into an object would be
// gone once the page is written anew, so everything has its object here, marks included.
#pragma once

#include <cstdint>

#include "dkd/visual/dkgstate.h"
#include "global/quad.h"

class DKFont;
struct DKGroup;
struct DKTextLayout;
struct DKTextLines;

enum class DKVisualKind : std::uint8_t { Text, Path, Image, Shading, Mark, Group };

/// The layers (optional content) around an object, innermost first.
struct DKLayerLink {
  DKObj layer;  ///< an OCG or OCMD dictionary
  const DKLayerLink* outer;
};

struct DKVisual {
  DKVisualKind kind;
  bool changed = false;
  bool hidden = false, locked = false, excluded = false;  ///< see dkd/visual/dkvisflags.h
  DKGroup* parent = nullptr;
  DKVisual* prev = nullptr;
  DKVisual* next = nullptr;
  const DKGState* gstate = nullptr;
  const DKLayerLink* layer = nullptr;
  Rect bbox;  ///< what it can paint on, in page space; empty for marks
  /// Where the edges of its frame point, once it was turned or slanted; see dkVisHasAxes and quadGetAxes.
  const DKMatrix* axes = nullptr;
};

// ---- Paths

struct DKPath {
  enum Op : std::uint8_t { Move, Line, Curve, Close };  ///< 1, 1, 3 and 0 points
  const std::uint8_t* ops = nullptr;
  const Point* points = nullptr;
  std::uint32_t opCount = 0, pointCount = 0;
};

struct DKPathObject : DKVisual {
  DKPath path;
  bool fill = false, stroke = false, evenOdd = false;
  DKMatrix pen;  ///< from the space in which the line width was given to page space
  /// The name of a line that was drawn under letters or through them, see dkd/layout/dklinesio.h.
  const char* lineUid = nullptr;
};

// ---- Text

/// Codes that are shown one after the other, and the adjustment behind them in thousandths of the font's size.
struct DKTextPiece {
  const char* bytes;
  std::uint32_t length;
  double adjust;
  std::uint16_t change = 0;  ///< the entry of the change log under which it was last edited; 0 when it never was
};

struct DKText : DKVisual {
  DKFont* font = nullptr;
  DKObj fontObject;  ///< as the resources name it
  double size = 1, charSpace = 0, wordSpace = 0, rise = 0;
  double scale = 1;         ///< horizontal
  int mode = 0;             ///< 0 fill, 1 stroke, 2 both, 3 invisible, 4 to 7 the same and clip
  DKMatrix matrix;          ///< from text space to page space
  DKMatrix pen;             ///< from the space in which the line width was given to page space
  std::uint32_t field = 0;  ///< number of the text field that it belongs to, see dkd/edit/dkfields.h; 0: none
  /// What else the file says of its letters, as it stands there, see dkd/content/dkmarks.h; nullptr: nothing.
  DKName attribs = nullptr;

  const DKTextPiece* pieces = nullptr;
  std::uint32_t pieceCount = 0;

  const DKTextLines* lines = nullptr;  ///< under its letters and through them, where they are stored
  DKTextLayout* layout = nullptr;  ///< its frame, line and paragraph, where they are known; see dkd/layout/dkgalleyio.h
};

// ---- Images and shadings

struct DKImage : DKVisual {
  DKMatrix matrix;  ///< from the unit square to page space
  DKStream* stream = nullptr;
  DKRef ref = 0;                         ///< 0 for an inline image
  const DKColourSpace* space = nullptr;  ///< of an inline image, whose names only its page knows
};

struct DKShadingObject : DKVisual {
  DKObj shading;
  DKMatrix matrix;
};

// ---- Marked content

struct DKMark : DKVisual {
  enum Type : std::uint8_t { Point, PointWithProperties, Begin, BeginWithProperties, End } type = Point;
  DKName tag = nullptr;
  DKObj properties;           ///< a dictionary, or a reference to it where the resources name it
  std::uint64_t letters = 0;  ///< a sum of those beneath it as they were read, see dkd/visual/dkspoken.h
};

// ---- Groups

/// Groups within groups; the tree is walked by recursion, also in threads with small stacks. Real pages have some 50.
constexpr int kDeepestGroup = 1000;

struct DKGroup : DKVisual {
  enum class Type : std::uint8_t { Page, Clip, Form, Select } type = Type::Page;
  DKVisual* first = nullptr;
  DKVisual* last = nullptr;
  int depth = 0;  ///< how many groups it lies in

  // Clip: the path, or the texts that clip (a chain by `next`)
  DKPath path;
  bool evenOdd = false;
  DKVisual* clipTexts = nullptr;

  // Form: a form XObject, drawn as a whole
  DKStream* form = nullptr;
  DKMatrix matrix;            ///< from form space (behind the form's own Matrix) to page space
  bool transparency = false;  ///< composed by itself first, then painted with the group's state
  bool isolated = false, knockout = false;
  const DKTextState* text = nullptr;  ///< that it begins with; the font only where it counts, nullptr for a new form
  bool damaged = false;               ///< not all of its content could be read: it is never written anew

  // Select: objects that the user grouped
  DKObj properties;                  ///< of the mark in the file
  const DKMatrix* turned = nullptr;  ///< see dkGroupTakeTransform
};

/// Calls `visit` with the object as what it is: a DKText, DKPathObject, ...
template <class Visit>
void dkVisVisit(const DKVisual* visual, const Visit& visit) {
  switch (visual->kind) {
    case DKVisualKind::Text:
      return visit(static_cast<const DKText*>(visual));
    case DKVisualKind::Path:
      return visit(static_cast<const DKPathObject*>(visual));
    case DKVisualKind::Image:
      return visit(static_cast<const DKImage*>(visual));
    case DKVisualKind::Shading:
      return visit(static_cast<const DKShadingObject*>(visual));
    case DKVisualKind::Mark:
      return visit(static_cast<const DKMark*>(visual));
    case DKVisualKind::Group:
      return visit(static_cast<const DKGroup*>(visual));
  }
}

/// The next object in drawing order, into groups and out of them; nullptr behind the last one below `root`.
DKVisual* dkVisGetNextInTree(const DKVisual* visual, const DKGroup* root);

/// Links an object behind the last one of a group.
void dkGroupAppend(DKGroup* group, DKVisual* visual);
/// Links it behind `after`, or before all others of the group for nullptr.
void dkVisLinkAfter(DKGroup* group, DKVisual* after, DKVisual* visual);
/// Takes an object out of its group; its own links stay.
void dkVisRemove(DKVisual* visual);

/// The box of all points, control points included.
Rect dkPathGetBounds(const DKPath& path);
/// Works out the box of an object whose shape, state or content has changed. Groups only ask their own objects.
void dkVisUpdateBounds(DKVisual* visual);
