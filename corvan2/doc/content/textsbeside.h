// What stands beside each other on a page, and is neither a table nor columns of running text: the parts of a letter's
// head, notes beside a text, cards, pictures with their words. Read one after the other they would come down as steps.
#pragma once

#include <span>
#include <vector>

#include "corvan2/doc/items/ditem.h"

struct VNKPageItems;

/// Puts each row that the tree of the page has into a table without lines, with all that stands in it.
void vnkItemsPlaceBeside(VNKPageItems& items);

/// The same for some items of a page, by the white between them. `right`: where their column ends.
std::vector<DItem> vnkArrangeBeside(std::span<const DItem> items, double right);
