// Nodes of a stack that look alike: rows of a list, paragraphs of a text, cards below each other.
#pragma once

#include <optional>
#include <vector>

#include "corvan2/page/tree/pagetree.h"

/// All texts of a node from top to bottom and from left to right.
std::vector<const VNKNode*> vnkNodeGetTexts(const VNKNode& node);

/// The baseline of its first or last text.
double vnkNodeGetBase(const VNKNode& node, bool first);

/// Whether two nodes of a stack are of one kind.
bool vnkNodeIsLike(const VNKNode& node, const VNKNode& other);

/// The nearest one of its kind below a node in its stack, or above it; nullptr without any.
const VNKNode* vnkNodeFindLike(const VNKNode& node, bool below);

/// How far below a node the next one like it begins. None where nothing there is.
std::optional<double> vnkNodeGetPitch(const VNKNode& node);
