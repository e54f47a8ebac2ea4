// Paragraphs: where the text of a frame begins anew, and how it was set.
//
// Whoever set a paragraph filled each line but the last one. So a line after which the next word would still have
// fitted ends a paragraph; so does more space than usual, another size, an indented first line and the label of a list
// item.
#pragma once

struct VNKPage;
struct VNKSurroundings;

void vnkPageFindParas(VNKPage& page, const VNKSurroundings& around);
