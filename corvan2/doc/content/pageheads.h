// Which heads and feet each page of a copy gets.
//
// Office programs repeat them on all pages of a section, which can only begin where a page does. So pages are taken
// together up to the next one that begins by itself, and these as far as they have the same.
#pragma once

#include <utility>
#include <vector>

#include "corvan2/doc/items/ditem.h"

/// `running`: what stands at the edges of all pages, with U+FFFC for their numbers.
std::vector<VNKHeads> vnkFindPageHeads(const std::vector<DItem>& running, const VNKContent& content);

/// Texts of one head or foot, from top to bottom. What stands on one line stays one, with tabs; what stands on its side
/// has its own place.
std::vector<DItem> vnkJoinHeadLines(std::vector<DItem> items, const VNKPageLook& look);

/// Left and right margins that most of the pages keep free.
std::pair<double, double> vnkFindSideMargins(const std::vector<const VNKPageLook*>& pages);
