// Texts as they are compared. Programs store the same letters in many ways: as ligatures, in full width, with accents
// by themselves, between typographic quotation marks, with signs that nobody sees, with vowels over Hebrew and Arabic
// letters or without. Who looks for a word knows none of that.
#pragma once

#include <vector>

#include "global/icharfind.h"

class IstrFolded {
 public:
  explicit IstrFolded(istrview original);

  const istr& text() const { return text_; }  ///< white space is one blank each

  /// The part of the original that a part of the text stands for; an empty match when that begins or ends within a
  /// character.
  IstrMatch GetOriginal(const IstrMatch& match) const;

 private:
  bool isBorder(std::size_t at) const;
  void add(char32_t c, std::size_t place);

  istr text_;
  std::vector<std::size_t> places_;  ///< where each unit comes from, and the length of the original
};
