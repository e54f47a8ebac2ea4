// Frames: lines below each other with nothing beside them that belongs to the same text.
//
// Lines are taken from top to bottom. A line goes on the one frame that it can see above itself; where it sees several
// of them (a title over columns, seen from below) or shares one with a line at its side (the columns below that title),
// another frame begins.
#pragma once

struct VNKGalley;
struct VNKLine;
struct VNKPage;
struct VNKSurroundings;

/// Whether it is a column of contents or of an index: page numbers end its lines.
bool vnkGalleyHasEntries(const VNKPage& page, const VNKGalley& galley);
/// Whether a few words say what to put into the form field behind them.
bool vnkLineNamesField(const VNKPage& page, const VNKLine& line);

void vnkPageFindGalleys(VNKPage& page, const VNKSurroundings& around);
/// How far down frames may grow, in the width that they have got.
void vnkPageFindRoom(VNKPage& page, const VNKSurroundings& around);
