// What all pages of a document say, kept for comparing: after an edit only those that have changed are read again.
#pragma once

#include <climits>
#include <vector>

#include "corvan2/doc/compare/comparedwords.h"
#include "dkd/object/dkobj.h"

struct DKDoc;
class VNKProgress;

class VNKComparedPages {
 public:
  /// Reads the pages that are not known. `share` is the part of the progress object's length that all pages take.
  /// Ends behind so many that it has read. Returns 0, or VNK_CANCEL; what was read until then is kept.
  int Read(DKDoc* doc, VNKProgress* progress, double share = 1, int most = INT_MAX);

  /// These have changed.
  void Forget(int first, int last);
  /// Pages were added, removed or moved: those that are still there keep what they say.
  void Follow(const DKDoc* doc);
  /// The document was written and read again, which may have given its pages other references.
  void Rename(const DKDoc* doc);

  bool IsComplete() const;
  const std::vector<VNKComparedPage>& GetPages() const { return pages_; }

 private:
  bool readTogether(DKDoc* doc, VNKProgress* progress, double share, int& error);

  std::vector<VNKComparedPage> pages_;
  std::vector<DKRef> refs_;
  std::vector<bool> known_;
};
