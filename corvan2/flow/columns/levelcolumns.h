// Word processors let the columns of a section end at one height, the longer ones first. Text that gets longer or
// shorter there, or on a page before it, fills them so again. The next section, or what else stands across the page
// below them, goes down and up with their end.
#pragma once

#include "corvan2/flow/columns/flowroom.h"

/// As vnkFlowFindRoom does, with such columns level again.
bool vnkFlowFindLevelRoom(DKTLStory& story, const VNKFlowWays& ways, VNKFlowRoom& room);
