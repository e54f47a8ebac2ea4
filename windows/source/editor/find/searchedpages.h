// What the pages of a document say that were searched before. Further searches take a fraction of the time, for they
// read only those pages again on which a match is to be shown.
#pragma once

#include <map>

#include "dkd/visual/dkpagetext.h"

class SearchedPages {
 public:
  /// Those of a document as it is now.
  static SearchedPages& Of(DKDoc* doc);

  /// The text of a page, in which the same is found as on the page itself, but for formats; letters have no places and
  /// no owners there. False when the page was not searched yet.
  bool Get(int page, DKPageText& text) const;
  /// False for a page that is known to have no match.
  bool MayHave(int page, const DKTextSearch& search) const;
  void Note(int page, const DKPageText& text);
  /// Something was changed, or is shown that was hidden.
  void Forget() { pages_.clear(); }

 private:
  struct Page {
    istr lines;  ///< with line feeds where lines end
    std::vector<std::size_t> paras;
  };
  std::map<int, Page> pages_;
  std::uint64_t changes_ = 0;
};
