// Numbers that stand below each other at their decimal points, or end there, do so again when one of them was changed.
#pragma once

#include <optional>

struct DKTLStory;

/// Stands around an edit of any text.
class VNKDecimalColumn {
 public:
  explicit VNKDecimalColumn(DKTLStory& story);
  /// Behind the edit, before it is brought to the page.
  void Align();

 private:
  DKTLStory& story_;
  std::optional<double> point_;  ///< where those of its column stand; none when it isn't one of them
  std::optional<double> end_;    ///< or where they end
  char16_t sign_ = 0;            ///< a full stop or a comma
};
