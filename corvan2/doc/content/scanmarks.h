// What a scan shows beside its recognised words: a signature, a stamp, the sign of a company. No letter stands for it,
// so copies would lose it.
#pragma once

#include <vector>

#include "global/ichar.h"
#include "global/quad.h"

struct DKPage;
struct VNKPage;

/// Whether words were recognised on it: they lie invisibly over its picture, which shows them, at least those in doubt.
bool vnkPageIsScan(const DKPage* page);

/// Where such marks stand on the shown page; `shown` leads there from page space. None on pages that are no scans, and
/// none where there are so many that its words weren't read well.
std::vector<Rect> vnkPageFindScanMarks(const VNKPage& page, const DKMatrix& shown);

/// Whether a text says nothing: signatures are read as a few strokes.
bool vnkIsMisreadMark(istrview text);
