// Tables beside each other, each with lines of its own. Words of one may stand level with those of the other, and then
// look like rows of a wider table; the tree of the page knows better.
#pragma once

#include <vector>

struct DKMatrix;
struct VNKPage;
struct VNKTableArea;

/// `shown`: from page space to the page as it is shown.
void vnkPagePartTablesBeside(const VNKPage& page, const DKMatrix& shown, std::vector<VNKTableArea>& tables);
