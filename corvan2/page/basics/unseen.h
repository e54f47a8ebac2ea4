// Which drawn things nobody sees, and which hide what is below them.
#pragma once

#include <optional>
#include <vector>

#include "corvan2/page/basics/rules.h"

/// Whether it is clear, or white on the paper: browsers and office programs draw such grounds under their lines. `all`
/// are those of its page.
bool vnkIsUnseen(const VNKDrawn& drawn, const std::vector<VNKDrawn>& all);

/// Whether a filled box hides what it lies on.
bool vnkVisualHides(const DKVisual* visual);

/// A level line that is too thick to be written on, by its edges: no words may begin beside it and go on over it.
/// `seen`: its middle.
std::optional<Rect> vnkFindBar(const DKVisual* visual, const Rect& seen);
