// Signs that stand by themselves and whose font doesn't say what they are: the triangles before the lines of forms, the
// diamonds in the cells of a table. Nobody can type there, so no story has them, but people read them.
#pragma once

#include "global/ichar.h"

class VNKRunReader;
struct VNKPage;
struct VNKPageItems;

/// Puts those of a page before the text that they stand right before, or where they are as texts of their own.
void vnkItemsAddLoneSigns(VNKPageItems& items, const VNKPage& page, const VNKRunReader& runs);
