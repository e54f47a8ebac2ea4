// What can be done to the frames of a text so that it harms nothing, and how that is taken back.
#pragma once

#include <functional>
#include <vector>

#include "corvan2/flow/net/framewhite.h"
#include "corvan2/flow/state/flowtext.h"

/// A place that a line is to leave free, as far from where it stands.
struct VNKLineStop {
  std::uint32_t first;  ///< character of the line, which may have another number when its text is brought back
  Point from;
  Rect place;
};

/// Edits a text that is as it was written; columns, rows or frames make room for it then. Returns 0 or an error code.
int vnkStoryBring(DKTLStory& story, const std::function<int(DKTLStory&)>& edit);
/// Brings it to its page and moves nothing else.
int vnkStoryShowInPlace(DKTLStory& story);
/// Its lines end where they did before they left places free, too.
int vnkStoryBreakAnew(DKTLStory& story);
/// Its frame is as it was before anything below was done to it.
void vnkStoryTakeWaysBack(DKTLStory& story);
/// Both.
int vnkStoryBeginAnew(DKTLStory& story);
/// What went down for its row comes back, see whitebelow.h. False when nothing did.
bool vnkStoryLowerRow(DKTLStory& story);

// ---- Its lines

/// What they lie on or run into.
std::vector<VNKLineStop> vnkStoryFindStops(const DKTLStory& story);
int vnkStoryLeaveFree(DKTLStory& story, const std::vector<VNKLineStop>& beside);
void vnkStoryForgetFree(DKTLStory& story);
/// The characters behind which its author's lines end within paragraphs.
std::vector<std::uint32_t> vnkStoryFindEnds(const DKTLStory& story);
/// Of a paragraph on one line.
double vnkParaFindWidth(const DKTLStory& story, std::uint32_t para);
/// Whether it begins where the text right above or below it does, as the items of a list do.
bool vnkStoryBeginsWithOthers(const DKTLStory& story, const std::vector<Rect>& texts);
/// Where the last line that its author gave it ends. Fonts reach down more or less far.
double vnkStoryFindFoot(const DKTLStory& story, const VNKFlowMark& last);
/// The baseline of the last line that its author gave the paragraph where somebody types.
double vnkStoryFindEditedBase(const DKTLStory& story);

// ---- Its frame

/// Whose edges people have drawn or dragged. Those of cells are lines, which end the white around them.
bool vnkGalleyIsGiven(const DKTLStory& story, const DKTLGalley& galley);
/// Whether its lines run along an edge of the paper.
bool vnkGalleyIsSquare(const DKTLGalley& galley);
/// As much wider at each side than it was at first.
int vnkStoryWiden(DKTLStory& story, const DKTLPush& wider);
bool vnkStoryIsWider(const DKTLStory& story);
/// A name, date or title, whose frame ends where its text did: it takes the white beside it before it breaks. The lines
/// that its author had stay. `others` gets what stands around it, if that had to be looked at.
int vnkStoryWidenEntry(DKTLStory& story, std::optional<VNKNeighbours>& others);
/// Text in the middle of its cell, or at its foot, has room above itself, too.
int vnkStoryRaise(DKTLStory& story, double by);
int vnkStoryComeDown(DKTLStory& story);
