// Pages of a Word file that keep the places of their texts, while the others flow.
//
// Who makes a Word file of a cover, a poster or a form wants to change words there, not to set it anew; running text is
// there to be written on.
#pragma once

#include <vector>

#include "corvan2/doc/items/ditem.h"

/// The numbers of these pages, of a content that was read to flow.
std::vector<int> exportFindPlaced(const VNKContent& content);

/// Gives these pages the texts of `placed`, which were read with VNKReadOptions::layout, as VNKContent::placed.
/// VNKPageLook::designed tells from then on which ones they are.
void exportPlacePages(VNKContent placed, VNKContent& content);
