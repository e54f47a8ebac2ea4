// The boxes of diagrams: lines tie them to others, so each keeps its place and its width, whatever is written in it.
#pragma once

#include <optional>
#include <vector>

#include "global/quad.h"

struct DKTLStory;
struct VNKDrawn;

/// Whether lines end at the edges of a box.
bool vnkBoxIsTied(const Rect& box, const std::vector<VNKDrawn>& drawn);
/// What is within the border of such a box, if the lines that their author gave a text have it for themselves. `texts`:
/// all others.
std::optional<Rect> vnkStoryFindTiedBox(const DKTLStory& story, const std::vector<Rect>& texts);
