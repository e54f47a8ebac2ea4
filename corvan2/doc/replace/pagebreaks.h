// Words that begin on one page and end on the next.
//
// Between the edges of two pages stand headers and page numbers, so each paragraph may be the one that goes on. So it
// is with columns; there only a hyphen tells that a text goes on.
#pragma once

#include <functional>
#include <vector>

#include "dkd/visual/dkpagetext.h"

struct DKPage;

struct VNKPartedMatch {
  DKTextRange begin, rest;  ///< the second one in the text that goes on
};

class VNKPageBreak {
 public:
  VNKPageBreak(const DKPageText& before, const DKTextSearch& search);

  /// `behind` gives the text that goes on. It is asked for only when some of the words end a paragraph.
  std::vector<VNKPartedMatch> Find(const std::function<const DKPageText&()>& behind) const;
  /// The same between the columns of the page itself.
  std::vector<VNKPartedMatch> FindInColumns() const;
  /// Whether some of the words end a paragraph.
  bool MayGoOn() const;

 private:
  void findBehind(std::size_t end, const std::function<const DKPageText&()>& behind, bool columns,
                  std::vector<VNKPartedMatch>& found) const;
  bool findGoingOn(const DKPageText& behind, istrview rest, DKTextRange& range) const;
  bool equal(istrview a, istrview b) const;
  bool hasFormat(const DKPageText& page, const DKTextRange& range) const;
  std::size_t reach() const { return 2 * wanted_.size(); }

  const DKPageText& before_;
  bool matchCase_;
  const DKTextFormat& format_;
  istr wanted_;
};

/// The matches that begin on a page and end on the next one.
std::vector<VNKPartedMatch> vnkPageFindParted(const DKPage* page, const DKPageText& text, const DKTextSearch& search);
