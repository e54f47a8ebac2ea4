// Marks in page content that say something of the objects behind them, and are no objects themselves.
//
// The file remembers by them what a user locked, which texts were edited, and what was grouped. Whatever else is to be
// remembered of an object gets its mark here too: the interpreter and the writer know no tag.
#pragma once

#include <map>
#include <string>

#include "dkd/layout/dkgalleyio.h"

/// What the marks met so far say of the objects behind them.
struct DKMarked {
  bool locked = false;                 ///< until the end of its mark
  std::uint16_t change = 0;            ///< the change log's entry for texts; until the next such point
  std::uint32_t field = 0;             ///< of the texts; likewise
  DKName attribs = nullptr;            ///< likewise
  DKTextLayout text;                   ///< frame, paragraph and line of the texts
  const DKTextLines* lines = nullptr;  ///< of the texts; until the next such point
  const char* lineUid = nullptr;       ///< of the next object, when it is a path
  const DKMatrix* axes = nullptr;      ///< of paths and groups; until the next such point
};

enum class DKMarkMeaning : std::uint8_t { Object, Field, Group };

/// Reads a mark into `marked`. For `Object` it says nothing there and stands in the tree as all others do; for `Group`
/// it opens one of the user's groups. `properties` are as in a DKMark, or those of the resources that they name.
DKMarkMeaning dkMarkRead(DKMarked& marked, DKMark::Type type, DKName tag, const DKObj& properties, VNKChain& pool);

/// The dictionary of a text field that a mark brings along, or nullptr.
const DKDict* dkMarkGetField(const DKMark* mark);

/// The operators that have to stand before `next` after what was `said`; nullptr is the end of its group. They part
/// text objects.
std::string dkMarkObject(DKMarked& said, const DKVisual* next);
/// The same for a text as a whole; `nameOf` puts the properties of a paragraph into the resources. These and the next
/// ones may stand within a text object.
std::string dkMarkText(DKMarked& said, DKDoc* doc, const DKText* next,
                       const std::function<DKName(const DKDict*)>& nameOf);
/// The same for a part of a text.
std::string dkMarkTextPiece(DKMarked& said, const DKTextPiece& next);

/// The tag of the marks around the objects that a user grouped.
extern const DKName kGroupTag;
/// Where the resources keep properties that marks name by themselves.
extern const DKName kParaCategory;
/// The properties of such a mark, with the entry by which all of them are known.
DKObj dkMarkNewGroup(DKDoc* doc, VNKChain& pool);

/// Takes the points out of a content stream that tell which texts were edited, and how they were laid out. False when
/// there are none.
bool dkContentDropPoints(std::string& content);
/// Gives the texts of a content stream other field numbers. False when it has none.
bool dkContentRenumberFields(std::string& content, const std::map<std::uint32_t, std::uint32_t>& numbers);
