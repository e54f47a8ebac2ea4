// How much white the author's program leaves between lines of some looks: the pages around tell.
#pragma once

#include <optional>
#include <vector>

struct DKPage;
struct VNKColumnFlow;
struct VNKFlowBand;
struct VNKPage;
struct VNKSurroundings;

/// Above lines like `below`, under lines that are like `above`: from the least to the most, as it is on the nearest
/// pages before the first edit. Between the boxes of their letters.
const std::vector<double>& vnkFlowGetWhiteAround(VNKColumnFlow& flow, const VNKFlowBand& above,
                                                 const VNKFlowBand& below);
/// Whether texts of one look have the same white above them wherever they stand there: word processors leave it as it
/// is, however much a page has to hold, and typesetters stretch it. Looks at the pages around the given one.
bool vnkFlowHasEvenWhite(VNKColumnFlow& flow, const DKPage* page);

/// How near the text of a page, which has this size, may come to the line over its footnotes; nothing without one.
std::optional<double> vnkPageGetWhiteAboveNotes(const VNKPage& page, const VNKSurroundings& around, double size);
