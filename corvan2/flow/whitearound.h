// How much white the author's program leaves between lines of some looks: the pages around tell.
#pragma once

#include <vector>

struct VNKColumnFlow;
struct VNKFlowBand;

/// Above lines like `below`, under lines that are like `above`: from the least to the most, as it is on the nearest
/// pages before the first edit. Between the boxes of their letters.
const std::vector<double>& vnkFlowGetWhiteAround(VNKColumnFlow& flow, const VNKFlowBand& above,
                                                 const VNKFlowBand& below);
