// What stands beside each other in pages that have no columns of running text: the parts of a CV, a card beside a list.
#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "corvan2/page/columns/blockitems.h"

struct VNKPage;

/// Parts `numbers`, which are from top to bottom, so that each part can be read whole before the next one. Rows of
/// tables, and labels with what they name, stay together. `size`: of the text.
std::vector<std::vector<std::size_t>> vnkPartBeside(const VNKPage& page, std::span<const VNKBlockItem> items,
                                                    const std::vector<std::size_t>& numbers, double size);
