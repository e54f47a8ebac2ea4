// Objects of one page on many others: copied to the same place, or taken away with whatever lies there.
#pragma once

#include <memory>
#include <vector>

#include "dkd/visual/dkvisual.h"

struct DKPage;

class DKAcrossPages {
 public:
  enum What {
    Copy,
    Replace,  ///< in place of what lies there
    Delete    ///< only what lies there goes
  };
  DKAcrossPages();
  ~DKAcrossPages();

  /// Notes the objects and where they lie. Returns 0 or an error code.
  int Begin(DKPage* source, const std::vector<DKVisual*>& objects, What what);
  /// The page that they are from keeps what it has, unless it is to be deleted.
  int Apply(DKPage* page);

  /// Whether a page has the size and the turn of another one, so that places mean the same there.
  static bool IsAlike(const DKPage* page, const DKPage* other);

 private:
  What what_ = Copy;
  DKRef source_ = 0;
  std::vector<Rect> areas_;
  std::unique_ptr<DKDoc> copied_;
};

/// Removes what lies wholly in one of the areas, and texts that are no higher than it and reach in. Backgrounds and
/// scanned pages stay. Returns 0 or an error code.
int dkPageDeleteObjectsInRects(DKPage* page, const std::vector<Rect>& areas);
