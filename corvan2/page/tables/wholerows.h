// Rows as people see them: what stands on one line is one row, and rows whose figures stand below each other are one
// table, whatever is drawn around them. Tables are held against that before they count.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "global/quad.h"

struct VNKFigureLine;
struct VNKPage;
struct VNKTableArea;
struct VNKWalls;

/// Lines below each other that are alike: those from `head` on name their columns.
struct VNKRows {
  std::size_t head, first, end;
};
std::vector<VNKRows> vnkFindRows(const std::vector<VNKFigureLine>& lines);
Rect vnkGetBoxOf(std::span<const VNKFigureLine> lines);

/// Where tables leave some texts of their rows out, or have several figures in a cell, all that stands there is read
/// once more, as one table, and takes their place if it is better.
void vnkPageTakeWholeRows(const VNKPage& page, std::uint16_t turn, const VNKWalls& walls,
                          std::vector<VNKTableArea>& tables);
/// Adds what stands in rows with its amounts though nobody takes it for a table, such as the sums of a bill, as texts
/// beside each other: spreadsheets have a place for it.
void vnkPageAddRows(const VNKPage& page, std::vector<VNKTableArea>& tables);

/// Whether a box with letters of a size is that of a chart, whose labels stand below each other, too. Grounds of rows
/// and cells are no drawing.
bool vnkBoxIsDrawing(const VNKPage& page, std::uint16_t turn, const Rect& box, double size);
