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
  // Browsers draw each dot by itself. Those that a longer label covers lie on the first one behind it, unseen, and come
  // back from there.
  struct Row {
    std::vector<DKPathObject*> dots;  ///< from right to left
    double period;
  };
  void findRows(const DKTLStory& story);
  static void follow(DKTLStory& story, const Row& row);

  std::vector<Dots> dots_;
  std::vector<Row> rows_;
};
