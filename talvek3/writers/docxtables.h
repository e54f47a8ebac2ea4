// Tables of Word files.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "corvan2/doc/items/ditem.h"

class ExportLetterWidths;
struct ExportSection;

/// Where a table is written.
struct DocxTablePlace {
  const ExportSection& section;
  double width = 0;  ///< of the column or the cell that it stands in, in points
  bool inCell = false;
  std::optional<double> edge = {};             ///< on the page, from which the texts of that cell count their indents
  const ExportLetterWidths* widths = nullptr;  ///< of the letters that columns have to hold
  double white = 1;                            ///< as DocxFit::white
};

/// Writes what stands in a cell, which is so wide, with `white` beside its text. `cell` is nullptr for one that only
/// fills its row; the table begins with the `first` one.
using DocxWriteCell =
    std::function<void(std::string& xml, const VNKTableCell* cell, double width, double white, bool first)>;

/// `item` holds the table.
void docxWriteTable(std::string& xml, const DItem& item, const DocxTablePlace& place, const DocxWriteCell& write);
/// Beside the text of cells, in twips: so little that what stood on one line still does.
int docxFindCellMargin(const VNKTable& table);
/// Whether the text of a cell stands on its side: names of narrow columns.
bool docxIsTurned(const VNKTableCell& cell);
/// From where on the page the texts of a cell count their indents; nothing where they don't tell it.
std::optional<double> docxFindTextEdge(const VNKTableCell& cell);
