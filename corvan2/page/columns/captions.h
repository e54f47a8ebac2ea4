// Which text tells what a picture or a table shows, and what is placed on a page: text passes it.
#pragma once

struct VNKPage;

/// The blocks have their kinds already; `size` is that of most text. Captions get this entity, pictures and tables name
/// theirs.
void vnkPageFindCaptions(VNKPage& page, double size);
