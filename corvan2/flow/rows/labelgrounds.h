// Labels that have a ground of their own: skills in a CV, badges, buttons. The ground is as wide as its words need, and
// those beside it in the row make room. Labels in several rows run on like words. Texts without grounds go the same way
// where one gap is between all of them, as in a menu or in a bar with a date, a time and a place.
#pragma once

#include <memory>

#include "dkd/layout/dktlstory.h"

struct VNKLabel;

/// Stands around an edit of a story.
class VNKLabelGround {
 public:
  explicit VNKLabelGround(const DKTLStory& story);
  ~VNKLabelGround();
  VNKLabelGround(const VNKLabelGround&) = delete;
  VNKLabelGround& operator=(const VNKLabelGround&) = delete;

  /// Whether the text stands in such a row.
  bool Any() const { return label_ != nullptr; }
  /// Within the edit, behind it.
  int Fit(DKTLStory& story);

 private:
  int fitRun(DKTLStory& story, double width);
  int fitSpread(DKTLStory& story, double more);

  DKPage* page_ = nullptr;
  std::shared_ptr<VNKLabel> label_;
};
