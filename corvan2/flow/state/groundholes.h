// Grounds of cells that are painted around the grounds of their paragraphs.
#pragma once

struct DKPage;
struct DKPathObject;

/// Programs that paint the ground of each paragraph in a cell cut that out of the ground of the cell. Once one of them
/// moves, paper would be seen between them: fills such holes, as far as something is painted over them.
void vnkGroundFillHoles(DKPage* page, DKPathObject* ground);
