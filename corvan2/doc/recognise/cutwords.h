// Words that the recogniser cut: it takes a narrow column for narrower than it is, reads "27." where "27.86" is
// printed, and is sure of it. Their print goes on behind their boxes, which tells them.
#pragma once

#include <vector>

#include "global/vnkimagein.h"
#include "global/vnkocr.h"

class VNKCutWords {
 public:
  /// Looks behind the last words of upright lines. `picture` is what they were read from, grey or RGB.
  void Find(const VNKImage& picture, const std::vector<VNKOCRLine>& lines);
  bool empty() const { return words_.empty(); }
  /// The whole words, one below the other on white, to be read as `VNKOCRLayout::Lines`.
  VNKImage Draw(const VNKImage& picture) const;
  /// Puts what was read there in the place of the cut words, where it has all their print.
  void Mend(const std::vector<VNKOCRLine>& read, std::vector<VNKOCRLine>& lines) const;

 private:
  struct Word {
    std::size_t line;           ///< whose last word it is
    int left, right, top, end;  ///< in pixels of the picture, rows counted from its top; `end` is behind the last one
    int drawn;                  ///< the row where it begins in the drawing
    double print;               ///< where its print ends
    int paper;                  ///< how light it is
  };

  std::vector<Word> words_;
  int height_ = 0;            ///< of the picture
  int width_ = 0, rows_ = 0;  ///< of the drawing
};
