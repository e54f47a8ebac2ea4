// Office programs draw a text box, a column or a cell as a whole before the next one. So lists beside each other can be
// told from a table there, but for rows whose cells have several lines: these are drawn in the same order.
#pragma once

#include <cstddef>
#include <span>

struct VNKPage;
struct VNKWord;

/// Whether a page comes from such a program.
bool vnkPageHasWholeCells(const VNKPage& page);
/// Whether two texts beside each other, drawn from `first` to `next` and from there to `end`, are cells of a row: their
/// lines break where the cells end, and the same columns go on right above or below.
bool vnkAreCellsOfRow(const VNKPage& page, std::span<const VNKWord* const> words, std::size_t first, std::size_t next,
                      std::size_t end);
