// The parts of a page that its elements tell: a browser's print has the tree of them in its tags.
#pragma once

#include <memory>
#include <vector>

#include "corvan2/page/tree/pagenode.h"

/// Parts the nodes of a box by the elements that hold them: into rows below each other, and each row into what stands
/// beside each other in it. Nothing, with all nodes as they were, where the elements don't tell, as in a sentence or
/// beside something that text runs around.
std::vector<std::vector<std::vector<std::unique_ptr<VNKNode>>>> vnkNodesPartByElements(
    std::vector<std::unique_ptr<VNKNode>>& nodes);
