// How its program cut a strip into pages. That is learnt from the pages as they are, and trusted only when the same cut
// gives these pages again.
#pragma once

#include "corvan2/flow/tree/readstrip.h"

/// Reads all that stands on its pages, and joins them. False where they are no strip. `known`: what other pages tell.
bool vnkStripRead(VNKReadStrip& strip, const std::optional<VNKCutHabits>& known = {});
/// Nothing that looks like these is a title.
void vnkStripTakeForText(VNKReadStrip& strip, const std::set<VNKTitleLook>& looks);
VNKTitleLook vnkStripGetLook(const VNKReadStrip& strip, std::size_t title);
/// The same, and finds out why each page ends where it does. False where that isn't known.
bool vnkStripLearn(VNKReadStrip& strip, const std::optional<VNKCutHabits>& known = {});
