// Cells: in a table, lines below each other do not belong together, but those beside each other are a row.
//
// Columns of prose have long paragraphs, and only now and then one begins beside another. In a table short ones do so
// row after row.
#pragma once

struct VNKPage;

void vnkPageFindCells(VNKPage& page);
