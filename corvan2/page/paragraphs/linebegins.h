// Lines that begin where others do grow to the right, whatever has its middle where they have theirs.
#pragma once

struct VNKGalley;
struct VNKLine;
struct VNKPage;

/// Whether another line of the page begins where this does and ends elsewhere, so that not both are centred; or, if
/// such as end alike are counted, several of them.
bool vnkLineBeginsWhereOthersDo(const VNKPage& page, const VNKLine& each, bool countsAlike = true);

/// Whether the line of its frame right above or below it begins there, too, and ends elsewhere.
bool vnkLineBeginsWithNext(const VNKPage& page, const VNKGalley& galley, const VNKLine& each);
/// Whether several others of its frame begin there and go on at the edge of the frame, as paragraphs with an indent do.
bool vnkLineBeginsLikeParagraphs(const VNKPage& page, const VNKGalley& galley, const VNKLine& each);
/// Whether it stands behind two texts of its size, as far from the last of them as these from each other, and nothing
/// behind it: such a row begins at the left, wherever it ends.
bool vnkLineGoesOnWithRow(const VNKPage& page, const VNKLine& each);
