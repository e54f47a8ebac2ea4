// Dots or dashes that are drawn as a line, from the label of a row to its field. They begin behind the last word,
// however long the label is, and each dot stays below those of the rows above.
#pragma once

#include <vector>

#include "dkd/layout/dktlstory.h"

struct DKPathObject;

/// Stands around an edit.
class VNKDottedLines {
 public:
  explicit VNKDottedLines(const DKTLStory& story);
  /// When its lines are broken.
  void Follow(DKTLStory& story) const;

 private:
  struct Dots {
    DKPathObject* path;
    double period;  ///< from dot to dot
  };
  std::vector<Dots> dots_;
};
