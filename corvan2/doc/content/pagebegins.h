// Where pages begin because their author wanted it, and not because the one before was full.
#pragma once

#include <set>

struct DItem;
struct VNKContent;

/// Items that begin a page because the one before ended early, or had much white: behind titles, dedications and
/// chapters. `white`: the numbers of such pages.
std::set<const DItem*> vnkContentFindPageBegins(const VNKContent& content, const std::set<int>& white);
