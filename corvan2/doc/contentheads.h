// Headers and footers.
#pragma once

#include <vector>

#include "corvan2/doc/ditem.h"

struct DKDoc;

/// Makes headers and footers of what stands at the heads and feet of the pages, with a number that counts on.
void vnkContentFindHeads(DKDoc* doc, std::vector<DItem>& running, VNKContent& content);

/// Of a paragraph.
istr vnkItemGetText(const DItem& item);
/// Where something stands in an area that is wider.
DKTLAlign vnkAlignIn(const Rect& area, const Rect& box);
