// How letters and paragraphs look where they are written, which isn't always how they looked on their page.
#pragma once

#include <vector>

struct DItem;
struct VNKContent;
struct VNKPageItems;

/// In layouts text that something covers must not show above the picture of the page.
void vnkItemsHideCovered(VNKPageItems& items);
void vnkContentDropSpaces(VNKContent& content);
/// Light letters stood on a ground that flowing text doesn't have, but cells do.
void vnkContentDarkenLetters(VNKContent& content);
