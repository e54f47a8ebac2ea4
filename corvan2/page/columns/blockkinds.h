// What blocks are: headings, formulas, program text, notes at the foot, pictures and text in boxes.
#pragma once

struct VNKPage;

/// Says it of all blocks that are no tables or running heads. `size` is that of most text.
void vnkPageFindKinds(VNKPage& page, double size);
