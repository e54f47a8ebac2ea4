// Tabs: how wide they are is decided by the stops of their paragraph, once it is known where their line breaks.
#pragma once

#include "dkd/layout/dktlstory.h"

/// The stop that a tab leads to from a place, counted from the frame's edge. Where text hangs out of its paragraph the
/// indent is one too. Nothing when no stop is left.
std::optional<DKTLTab> dkTLTabNext(const DKTLParaProps& props, double x);

/// Gives the tabs among the characters of a line their widths; it begins `x` from the frame's edge. Returns whether any
/// has got another one.
bool dkTLSetTabs(DKTLStory& story, const DKTLParaProps& props, std::uint32_t first, std::uint32_t end, double x);
