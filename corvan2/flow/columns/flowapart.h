// What stands in a column apart from its text, and doesn't simply follow that up and down.
#pragma once

#include <vector>

#include "corvan2/flow/state/flowrows.h"

struct VNKColumnFlow;

/// How much of the white between lines counts below a band.
double vnkFlowGetShareOfLine(const VNKColumnFlow& flow, const VNKFlowBand& above);
/// What comes up below pictures and notes beside the text. Returns whether some has stopped there.
bool vnkFlowHoldBelow(const VNKColumnFlow& flow, std::vector<VNKFlowRow>& rows, const VNKFlowColumn& column);
/// Where the lowest of the bands ends, but for drawn ones that stand where the file has them: these have room there,
/// such as the ground of a footer that reaches into the margin.
double vnkFlowFindLowestMoved(const std::vector<VNKFlowRow>& rows, const std::vector<VNKFlowBand>& bands);
