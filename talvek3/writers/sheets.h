// The tables of documents for spreadsheet programs. Pages without a table are an error, and nothing is written.
#pragma once

#include "talvek3/writers/export.h"

/// Excel: a sheet for each table with what stands at it, and one for all other text.
int exportWriteXlsx(DKDoc* doc, const VNKContent& content, const ExportSettings& settings, const std::string& path,
                    VNKProgress& progress);
/// Values parted by commas; an empty row parts the tables.
int exportWriteCsv(DKDoc* doc, const VNKContent& content, const ExportSettings& settings, const std::string& path,
                   VNKProgress& progress);
/// Symbolic links (.slk), which old programs read, too: all tables below each other in one sheet.
int exportWriteSylk(DKDoc* doc, const VNKContent& content, const ExportSettings& settings, const std::string& path,
                    VNKProgress& progress);
