// Cells of tables, as the items of a page have them.
#pragma once

#include <cstdint>
#include <vector>

class VNKGrounds;
class VNKRunReader;
struct DItem;
struct DKTLLine;
struct DKTLStory;
struct VNKPage;
struct VNKPageItems;
struct VNKTableArea;

/// Where no lines part a table, one line of text may run over several of its cells: each of them gets its part as an
/// item. `whole`: the paragraph, which tells how they are turned, and the frame of those that stay whole. False, and
/// nothing done, when its lines lie in no such table.
bool vnkItemsReadCells(VNKPageItems& items, VNKRunReader& runs, DKTLStory& story, std::uint32_t para,
                       const std::vector<const DKTLLine*>& lines, const DItem& whole);
/// All items in the area become a table, which stands where the first of them did.
void vnkItemsReadTable(VNKPageItems& items, const VNKPage& page, const VNKTableArea& area, const VNKGrounds& grounds);
