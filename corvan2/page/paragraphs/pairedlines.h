// Names at the left and what belongs to them at the right: opening hours, fees, dates. Each line is a row of its own,
// however short it is and whatever letter it begins with.
#pragma once

#include <optional>
#include <vector>

#include "global/quad.h"

struct VNKGalley;
struct VNKPage;

class VNKPairedLines {
 public:
  explicit VNKPairedLines(const VNKPage& page) : page_(page) {}
  /// For each line of a frame, whether it is such a name or value. The frames before it know their paragraphs.
  std::vector<bool> Find(const VNKGalley& galley);
  /// Whether the lines of the last one name marks at their left, as those of a legend do.
  bool BeginAtMarks() const { return beginAtMarks_; }

 private:
  bool nameMarks(const VNKGalley& galley);

  const VNKPage& page_;
  std::optional<std::vector<Rect>> drawn_;  ///< in page space; found for the first labels
  bool beginAtMarks_ = false;
};
