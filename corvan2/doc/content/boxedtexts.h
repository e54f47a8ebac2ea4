// Notes, warnings and titles on a coloured ground.
#pragma once

#include <vector>

#include "corvan2/doc/items/ditem.h"
#include "corvan2/doc/items/pageitems.h"

class VNKGrounds;
struct VNKPageItems;

/// Those of the page that is read.
void vnkItemsFindTextGrounds(VNKPageItems& items, const VNKGrounds& grounds);
/// What stands on them becomes a table of one cell, which keeps the colour, and boxes below each other one of one
/// column.
void vnkContentBoxTexts(const std::vector<VNKTextGround>& grounds, VNKContent& content);
