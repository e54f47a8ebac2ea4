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

/// The pages that a search keeps to, counted from 0.
struct VNKFindPages {
  int first = 0, last = -1;                               ///< -1: to the end of the document
  enum Restriction { Any, Even, Odd } restriction = Any;  ///< as people count them, from 1
  bool Has(int page) const;
};

/// Whether it is the invisible text of a scan, whose picture shows the words.
bool vnkTextIsOfScan(const DKPage* page, const DKPageText& text, const DKTextRange& range);

struct VNKReplaceWhat {
  DKTextSearch search;
  istr text;  ///< takes on the capitals of what it replaces, when the search does not tell them apart
  VNKFindAreas areas = {};
  VNKFindPages pages = {};
  DKReplaceInfo how = {};
};

/// All matches of a page, or one of them, by its number. Returns 0 or an error code.
int vnkPageReplaceText(DKPage* page, const VNKReplaceWhat& what, DKReplaceCount& count, int match = -1);

struct VNKFileMatches {
  DKReplaceCount count;  ///< for a mere search those that were found
  std::string unread;    ///< members of a portfolio that could not be opened
  int lostPages = 0;     ///< which a damaged file has no longer
};

/// Calls `each` for the document and for those that a portfolio holds, whose place there is `member`; -1 for the
/// document itself. Ends with the first error, which it returns.
int vnkForEachDocument(DKDoc* doc, VNKFileMatches& matches, const std::function<int(DKDoc* one, int member)>& each);

/// Calls `each` for the matches on these pages, and counts them. Lets pages go that nobody needs. Returns 0 or an error
/// code.
int vnkDocFindText(DKDoc* doc, const DKTextSearch& search, const VNKFindPages& pages, VNKProgress* progress,
                   VNKFileMatches& matches,
                   const std::function<void(int page, const DKPageText& text, const DKTextRange& range)>& each);

/// Changes a file and saves it under `target`, which may be the same path. `change` is called for the document and for
/// those that a portfolio holds, and counts what it replaced in `matches`. A file without a match is not written; after
/// an error the file and the target are as they were. Signed files are refused, for a change breaks signatures. Returns
/// 0 or an error code.
int vnkFileChange(const std::string& path, const std::string& target, VNKProgress* progress, VNKFileMatches& matches,
                  const std::function<int(DKDoc* doc)>& change);

/// Replaces a text on all these pages of a document that nobody shows. One that does not have all pages of a range is
/// refused, but for portfolios. Returns 0 or an error code.
int vnkDocReplaceText(DKDoc* doc, const VNKReplaceWhat& what, VNKProgress* progress, DKReplaceCount& count);
