// Notes, warnings and titles on a coloured ground.
#pragma once

#include <vector>

#include "corvan2/doc/ditem.h"

class VNKGrounds;
struct VNKPageItems;

/// A coloured area of a page that may have text on it.
struct VNKTextGround {
  int page = 0;
  Rect box;
  DKRGB colour = {};
  std::optional<DKRGB> frame = {};  ///< the colour of the line around it
  double left = 0;                  ///< of the column in which it stands
};

/// Those of the page that is read.
void vnkItemsFindTextGrounds(VNKPageItems& items, const VNKGrounds& grounds);
/// What stands on them becomes a table of one cell, which keeps the colour.
void vnkContentBoxTexts(const std::vector<VNKTextGround>& grounds, VNKContent& content);
