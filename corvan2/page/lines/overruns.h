// Some programs measured bold or italic words by the letters of another font: what follows begins within them.
#pragma once

#include <cstdint>
#include <vector>

struct VNKLine;
struct VNKPage;
struct VNKWord;

/// Whether the next word begins so far within the last words of a line, and still follows them.
bool vnkLineRunsOver(const VNKPage& page, const VNKLine& line, const VNKWord& next);
/// The same where such programs draw all bold words behind the others, each by itself and a little higher or lower. The
/// next line may also begin right where this one ends.
bool vnkLineRunsOver(const VNKPage& page, const VNKLine& line, const VNKLine& next);

/// Such words are read where they were meant to stand.
void vnkLineEndBefore(VNKPage& page, VNKLine& line, double right);
/// The same with the blank that parts them from the next line.
void vnkLineEndBefore(VNKPage& page, VNKLine& line, const VNKLine& next);
