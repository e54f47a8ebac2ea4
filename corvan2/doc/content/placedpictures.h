// Pictures that stand beside each other.
#pragma once

struct VNKPageItems;

/// Makes a table without lines of each row of them, with what stands below each picture in its cell: text that flows
/// would put them below each other. A photograph becomes a column before the texts beside it.
void vnkItemsPlacePictures(VNKPageItems& items);
