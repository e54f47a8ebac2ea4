// What looks otherwise on the pages of two versions of a document. Slightly different edges of letters, as another
// program leaves them, are no change.
#pragma once

#include <climits>
#include <map>
#include <span>

#include "corvan2/doc/compare/comparedpages.h"
#include "corvan2/doc/compare/vnkcompare.h"

struct VNKComparedLooks {
  bool images = true, texts = true;  ///< false: leaves them out
};

/// Which pages belong together: of the other document and the open one, -1 where only one of them has the page.
struct VNKPagePair {
  int page[2];
};
/// By the lines that pages have in common, and by small pictures of those without text (`scanned`, for each page).
/// Returns 0 or VNK_CANCEL.
int vnkPairPages(DKDoc* other, DKDoc* open, std::span<const VNKAnchor> anchors, const std::vector<bool> (&scanned)[2],
                 VNKProgress* progress, std::vector<VNKPagePair>& pairs);

/// Compares two pages: `percent` is the mean difference of their pixels, and `places` has the areas that people would
/// see a change in, none for pages that look alike. Returns 0 or an error code.
int vnkPagesCompareLooks(DKDoc* other, DKDoc* open, const VNKPagePair& pair, const VNKComparedLooks& what,
                         VNKProgress* progress, VNKDifference& difference);

/// The same for whole documents. What was found is kept, so that after an edit only its pages are drawn again.
class VNKDocLooks {
 public:
  explicit VNKDocLooks(const VNKComparedLooks& what = {}) : what_(what) {}

  /// `words` are those of both documents, `share` the part of the progress object's length that this takes. Ends behind
  /// so many pairs of pages that it has drawn; `complete` then says whether there are more. Returns 0 or an error code.
  int Compare(DKDoc* other, DKDoc* open, const VNKComparedPages (&words)[2], VNKProgress* progress, double share,
              VNKComparison& result, int most = INT_MAX, bool* complete = nullptr);
  /// These pages of the open document have changed.
  void Forget(const DKDoc* open, int first, int last);

  /// The mean difference of all pairs of pages, in percent.
  double GetAverage() const;

 private:
  bool compareTogether(DKDoc* other, DKDoc* open, const std::vector<VNKPagePair>& pairs, VNKProgress* progress,
                       double& share, int& error);

  VNKComparedLooks what_;
  std::map<std::pair<int, DKRef>, VNKDifference>
      pairs_;  ///< by the page of the other document and that of the open one
};
