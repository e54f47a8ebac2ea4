// Finds and replaces text on pages, in whole documents and in files that nobody has open.
#pragma once

#include <functional>
#include <map>
#include <string>

#include "dkd/edit/dkfind.h"

class VNKProgress;

/// Areas of pages that a search is limited to, by page; empty for no limit.
using VNKFindAreas = std::map<int, std::vector<Quad>>;
/// The matches of a page within them.
std::vector<DKTextRange> vnkPageFindText(const DKPage* page, const DKPageText& text, const DKTextSearch& search,
                                         const VNKFindAreas& areas);

struct VNKReplaceWhat {
  DKTextSearch search;
  istr text;  ///< takes on the capitals of what it replaces, when the search does not tell them apart
  VNKFindAreas areas = {};
  DKReplaceInfo how = {};
};

/// All matches of a page, or one of them, by its number. Returns 0 or an error code.
int vnkPageReplaceText(DKPage* page, const VNKReplaceWhat& what, DKReplaceCount& count, int match = -1);

struct VNKFileMatches {
  DKReplaceCount count;  ///< for a mere search those that were found
  std::string unread;    ///< members of a portfolio that could not be opened
};

/// Counts the matches in a document and in the members of a portfolio, and calls `each` for those of its own pages.
/// Returns 0 or an error code.
int vnkDocFindText(DKDoc* doc, const DKTextSearch& search, VNKProgress* progress, VNKFileMatches& matches,
                   const std::function<void(int page, const DKPageText& text, const DKTextRange& range)>& each);

/// Replaces a text in the whole file and saves it under `target`, which may be the same path. A file without a match
/// is neither written nor copied; after an error the file and the target are as they were. Signed files are refused,
/// for they would not be any more. Returns 0 or an error code.
int vnkFileReplaceText(const std::string& path, const std::string& target, const VNKReplaceWhat& what,
                       VNKProgress* progress, VNKFileMatches& matches);
