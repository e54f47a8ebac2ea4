// Footnotes stand at the foot of the page that has their sign, and in its column. When the line with the sign goes on
// to the next one, the note follows it, and it comes back with it. Text has so much more or less room there.
//
// A note follows the sign wherever that comes from: nothing has to be stored for the next session. Notes whose sign
// nobody finds stay, and so do those that the edited text itself contains.
#pragma once

#include "corvan2/flow/columns/flowroom.h"
#include "corvan2/flow/state/flowtext.h"

/// As vnkFlowFindLevelRoom does, for footnotes too.
bool vnkFlowFindRoomAndNotes(DKTLStory& story, const VNKFlowWays& ways, VNKFlowRoom& room);
/// Columns end where they did at first, and all notes belong there.
void vnkFlowTakeNotesHome(VNKColumnFlow& flow);
