// Bookmarks of a document as links in a text.
#pragma once

#include <vector>

#include "corvan2/doc/items/ditem.h"

/// A document without bookmarks has its headings in their place.
void exportLeadToHeadings(VNKContent& content);

/// A headline and a list of links, which go to `content`. Empty without bookmarks.
std::vector<DItem> exportListOutline(VNKContent& content);
