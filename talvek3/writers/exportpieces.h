// Exports in pieces: a file for each page, or the articles of a document, together or each in its own file.
#pragma once

#include <string>
#include <vector>

#include "talvek3/writers/exportkinds.h"

/// What becomes one file. A paragraph that goes on in the next piece stays whole where it begins.
struct ExportPiece {
  istr title;
  std::string name;  ///< of its file, without folder and ending
  std::vector<DItem> items;
  int page = -1;       ///< that keeps its layout
  int thread = -1;     ///< an article
  bool aside = false;  ///< it has no neighbours: a list of bookmarks
};

/// Writes each piece into a file of its own in `folder`. Links from one to another lead to its file; web pages also
/// have links to their neighbours, where people want them, and to `first`, a file beside them, else to the first piece.
/// Returns 0 or an error code; nothing that is new is left after one.
int exportWritePieces(DKDoc* doc, const VNKContent& content, const std::vector<ExportPiece>& pieces,
                      const ExportKind& kind, const ExportSettings& settings, const std::string& folder,
                      const std::string& first, VNKProgress& progress);

/// Web pages for the whole of a content, with their bookmarks before the text, or beside it in a frame.
int exportWriteWeb(DKDoc* doc, VNKContent& content, const ExportKind& kind, const ExportSettings& settings,
                   const std::string& path, VNKProgress& progress);

/// The file of a page, counted from 0, without its ending.
std::string exportGetPageName(const std::string& name, int page);
/// The pages that `exportWritePages` takes, each in a file of its own.
int exportWriteEachPage(DKDoc* doc, const std::vector<int>& pages, const ExportKind& kind,
                        const ExportSettings& settings, const std::string& folder, const std::string& name,
                        VNKProgress& progress, ExportCount& count);

std::string exportGetArticleName(const std::string& name, int thread);
/// Articles by their places in the document. Into one file, with a table of contents before them where there are
/// several; or, for a `path` that is a folder, each into a file of its own, with an index beside them.
int exportWriteArticles(DKDoc* doc, const std::vector<int>& threads, const ExportKind& kind,
                        const ExportSettings& settings, const std::string& path, const std::string& name,
                        VNKProgress& progress);
/// Those that begin on a page, counted from 0; all for -1.
std::vector<int> exportFindArticles(DKDoc* doc, int page);
