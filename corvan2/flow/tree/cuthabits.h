// How the program of a document ends its pages, as most of them tell. A page alone hardly does: it may end with a
// chapter, or have room for half a line.
#pragma once

#include <optional>

#include "corvan2/flow/tree/readstrip.h"

/// Learnt from all parts of the document when somebody first asks, and kept. None where too few pages end alike, on
/// other paper, and for browsers and text in columns.
std::optional<VNKCutHabits> vnkStripFindCutHabits(const VNKStripPages& pages);
