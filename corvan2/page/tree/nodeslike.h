// Nodes of a stack that look alike: rows of a list, paragraphs of a text, cards below each other.
#pragma once

#include <optional>
#include <vector>

#include "corvan2/page/tree/pagenode.h"
#include "global/ichar.h"

/// All texts of a node from top to bottom and from left to right.
std::vector<const VNKNode*> vnkNodeGetTexts(const VNKNode& node);

/// The part of a stack that a text stands in: itself, or its row.
const VNKNode& vnkTextGetRow(const VNKNode& text);

/// Whether a text has letters or digits. Others are signs, such as bullets and arrows.
bool vnkVisualSays(const DKVisual* visual);
bool vnkTextSays(const VNKNode& text);

/// The baseline of its first or last text. Signs beside words have their own.
double vnkNodeGetBase(const VNKNode& node, bool first);

/// Whether two nodes of a stack are of one kind.
bool vnkNodeIsLike(const VNKNode& node, const VNKNode& other);

/// The nearest one of its kind below a node in its stack, or above it; nullptr without any.
const VNKNode* vnkNodeFindLike(const VNKNode& node, bool below);

bool vnkTextIsBold(const VNKNode& text);
/// The words behind the bullet or number of an item; nullptr for other texts.
const VNKNode* vnkSignFindWords(const VNKNode& sign);
/// All that it says, without blanks; nothing for what is no text.
istr vnkTextGetLetters(const VNKNode& text);
istr vnkVisualGetLetters(const DKVisual* visual);
/// Whether it has more digits than letters.
bool vnkTextIsNumber(const VNKNode& text);

/// How far below a paragraph, which has these lines, others like it begin. None where nothing beside it is.
std::optional<double> vnkNodeGetPitch(const VNKNode& first, const VNKNode& last);
/// The same by all others in the stack of a text, whose own lines stand `leading` apart.
std::optional<double> vnkTextGetUsualPitch(const VNKNode& text, double leading);
