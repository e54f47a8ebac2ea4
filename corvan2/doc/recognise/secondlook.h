// Words that are read once more, enlarged and by themselves, where nothing around them misleads the recogniser.
//
// Some it cut: it takes a narrow column for narrower than it is, reads "27." where "27.86" is printed, and is sure of
// it. Their print goes on behind their boxes, which tells them. Of others it isn't sure, and a figure that is wrong by
// one digit looks as right as any.
#pragma once

#include <vector>

#include "global/vnkimagein.h"
#include "global/vnkocr.h"

class VNKSecondLook {
 public:
  /// Looks at upright lines. `picture` is what they were read from, grey or RGB. Parts figures with a blank in them.
  void Find(const VNKImage& picture, std::vector<VNKOCRLine>& lines);
  bool empty() const { return words_.empty(); }
  /// The whole words, one below the other on white, to be read as `VNKOCRLayout::Lines`.
  VNKImage Draw(const VNKImage& picture) const;
  /// Puts what was read there in the place of cut words, where it has all their print, and of those that it reads with
  /// more confidence. Where the two readings differ, and neither is sure, the word's confidence becomes poor.
  void Mend(const std::vector<VNKOCRLine>& read, std::vector<VNKOCRLine>& lines) const;

 private:
  struct Word {
    std::size_t line, index;  ///< of the word in its line; the last one if it was cut
    bool cut;
    int left, right, top, end;  ///< in pixels of the picture, rows counted from its top; `end` is behind the last one
    int drawn;                  ///< the row where it begins in the drawing, which is `larger_` times as large
    double print;               ///< where its print ends
    int paper;                  ///< how light it is
  };
  void findCut(const VNKImage& picture, const std::vector<VNKOCRLine>& lines);
  void findDoubtful(const VNKImage& picture, const std::vector<VNKOCRLine>& lines);
  void add(const Word& word);

  std::vector<Word> words_;
  int height_ = 0;            ///< of the picture
  int width_ = 0, rows_ = 0;  ///< of the drawing, before it is enlarged
  int larger_ = 1;            ///< times: the recogniser knows neither tiny nor huge letters well
};
