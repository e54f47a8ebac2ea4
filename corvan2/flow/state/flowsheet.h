// Reads what stands in the columns of a page, for text that grows or shrinks there.
#pragma once

#include "corvan2/flow/state/flowcolumns.h"

struct DKPage;
struct DKTLStory;

/// Reads a page for a story whose state is known. All measures are upright in the direction of the story's lines.
VNKFlowSheet vnkFlowReadSheet(const DKTLStory& story, DKPage* page);
