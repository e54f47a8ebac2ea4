// Which text tells what a picture or a table shows, and what is placed on a page: text passes it.
#pragma once

struct VNKBlock;
struct VNKPage;

/// The blocks have their kinds already; `size` is that of most text. Captions get this entity, pictures and tables name
/// theirs.
void vnkPageFindCaptions(VNKPage& page, double size);
/// Whether one of the captions of a picture says so ("Figure 3:"). Others may be a note below boxes full of text.
bool vnkBlockIsNamed(const VNKPage& page, const VNKBlock& block);
