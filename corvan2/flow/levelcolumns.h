// Word processors let the columns of a section end at one height, the longer ones first. Text that gets longer or
// shorter there fills them so again.
#pragma once

#include "corvan2/flow/flowrows.h"

/// Finds room for a story that ends with such columns and has another number of lines now. False for all others.
bool vnkFlowLevelColumns(DKTLStory& story, VNKFlowRoom& room);
