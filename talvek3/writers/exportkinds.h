// The files that pages can be exported to, and who writes them. A new writer is a line in the table.
#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "corvan2/doc/content/readcontent.h"
#include "talvek3/writers/export.h"

struct ExportKind {
  const char* name;    ///< as lists show it and settings keep it
  const char* suffix;  ///< without the point; empty for many files in a folder
  VNKReadOptions read;
  ExportWriter write;
  int number = -1;        ///< under "Output Format" in preferences; exportrules goes by it. Office formats have none
  bool inPieces = false;  ///< people can have a file for each page, or for each article

  bool IsFolder() const { return !*suffix; }
};

/// In the order of lists.
std::span<const ExportKind> exportGetKinds();
/// Those for a table alone.
std::span<const ExportKind> exportGetTableKinds();
/// By a name or a suffix, in any case; nullptr for none. Also what lists don't offer: "Quorvel", "Palm Doc" and
/// "SYLK".
const ExportKind* exportFindKind(std::string_view name);

struct ExportCount {
  int pages = 0, scans = 0;        ///< scans: pages of pictures without text
  int backdrops = 0;               ///< what was drawn behind texts, and the format has no place for
  std::vector<istr> figures = {};  ///< that stand in no table, where the format has nothing else
  std::vector<istr> names = {};    ///< likewise, of columns and rows
  int placed = 0;                  ///< pages whose texts stand in boxes at their places, though nobody asked for that
};
ExportCount exportCount(const std::vector<int>& pages, const VNKContent& content, const ExportKind& kind);

/// Reads pages, counted from 0, and writes them into one file. Where none of them has text nothing is written, but
/// for layouts, which show pictures too, and the error is VNK_NOT_AVAILABLE. Returns 0 or an error code.
int exportWritePages(DKDoc* doc, const std::vector<int>& pages, const ExportKind& kind, const ExportSettings& settings,
                     const std::string& path, VNKProgress& progress, ExportCount& count);

/// The table in a box that marks one, over all pages of the box.
int exportWriteTable(DKDoc* doc, const DKDict* box, const ExportKind& kind, const ExportSettings& settings,
                     const std::string& path, VNKProgress& progress);
