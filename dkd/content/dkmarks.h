// Marks in page content that say something of the objects behind them, and are no objects themselves.
//
// The file remembers by them what a user locked, which texts were edited, and what was grouped. Whatever else is to be
// remembered of an object gets its mark here too: the interpreter and the writer know no tag.
#pragma once

#include <string>

#include "dkd/visual/dkvisual.h"

/// What the marks met so far say of the objects behind them.
struct DKMarked {
  bool locked = false;       ///< until the end of its mark
  std::uint16_t change = 0;  ///< the change log's entry for texts; until the next such point
  std::uint32_t field = 0;   ///< of the texts; likewise
};

enum class DKMarkMeaning : std::uint8_t { Object, Field, Group };

/// Reads a mark into `marked`. For `Object` it says nothing there and stands in the tree as all others do; for `Group`
/// it opens one of the user's groups. `properties` are as in a DKMark.
DKMarkMeaning dkMarkRead(DKMarked& marked, DKMark::Type type, DKName tag, const DKObj& properties);

/// The operators that have to stand before `next` after what was `said`; nullptr is the end of its group. They part
/// text objects.
std::string dkMarkObject(DKMarked& said, const DKVisual* next);
/// The same for a part of a text; these may stand within a text object.
std::string dkMarkTextPiece(DKMarked& said, const DKTextPiece& next);

/// The tag of the marks around the objects that a user grouped.
extern const DKName kGroupTag;
/// The properties of such a mark, with the entry by which all of them are known.
DKObj dkMarkNewGroup(DKDoc* doc, VNKChain& pool);

/// Takes the points out of a content stream that tell which texts were edited. False when there are none.
bool dkContentDropChanges(std::string& content);
