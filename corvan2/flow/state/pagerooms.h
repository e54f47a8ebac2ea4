// The rooms of a page, as it was read: places whose texts keep to themselves. Who wants to know what an edit may move
// asks this list; a new kind of place is one more entry in it.
#pragma once

#include <cmath>
#include <cstdint>
#include <vector>

#include "global/quad.h"

struct DKMatrix;
struct DKVisual;
struct VNKFlowColumn;
struct VNKFlowItem;
struct VNKFlowSheet;

enum class VNKRoomKind : std::uint8_t {
  Ground,   ///< a card, a box, a banner, a line: its foot goes down with what stands in it
  Picture,  ///< that texts stand on, or a ground as high as the page: nothing makes it longer
  Drawing,  ///< a diagram with its labels: nothing in it moves for them
  Cards,    ///< a drawing whose boxes make room for their texts
};

struct VNKPageRoom {
  VNKRoomKind kind;
  const VNKFlowColumn* column;             ///< that it goes along with; nullptr for what belongs to the paper
  Rect box;                                ///< at first
  std::vector<const VNKFlowItem*> pieces;  ///< that draw it, from top to bottom; none on the paper
  bool soft = false;                       ///< it is a shadow, which reaches beyond its card
  double end = HUGE_VAL;                   ///< of the texts in it, but for the edited one; HUGE_VAL without any
  std::uint32_t drawing = UINT32_MAX;      ///< see VNKFlowItem
};

/// All that stands on the sheet is where it belongs. `upright`: from the page to its columns.
std::vector<VNKPageRoom> vnkFlowListRooms(const DKMatrix& upright, const VNKFlowSheet& sheet);
/// Where a text of the story stands among the labels; nullptr for none.
const VNKPageRoom* vnkFlowFindDrawing(const VNKFlowSheet& sheet, const DKVisual* label);

/// Whether something is drawn under or around texts, and can get longer.
bool vnkFlowIsGround(const VNKFlowItem& item);
/// Whether a path has lines and right angles only, but for round corners: boxes, and all lines of a form.
bool vnkVisualIsRuled(const DKVisual* visual);
/// Whether it is one ground or border, which can get longer: such a path, a gradient, or both in a clip of their own.
bool vnkVisualIsGround(const DKVisual* visual);
