// Lines, colours and signs that are drawn with the words of a paragraph, such as the line in "size_t": when the text is
// translated they go where their words go.
#pragma once

#include <span>
#include <vector>

#include "dkd/layout/dktlstory.h"
#include "global/ichar.h"

class TransMarks {
 public:
  /// Before the characters from `first` to `end` are replaced. `places`: the character of each unit of the old text.
  TransMarks(const DKTLStory& story, std::span<const std::uint32_t> places, istrview old, istrview now,
             std::uint32_t first, std::uint32_t end);
  /// Signs keep their room. `made`: what stands for the new text from a unit on.
  void KeepGaps(const DKTLStory& story, std::size_t from, std::vector<DKTLChar>& made) const;
  /// Once the new text is there; `places` are its own.
  void Put(DKTLStory& story, std::span<const std::uint32_t> places) const;
  bool IsEmpty() const { return marks_.empty(); }

 private:
  struct Mark {
    const DKVisual* path;
    std::size_t unit;   ///< of the new text, where it belongs
    std::size_t white;  ///< what a sign stands in
    double width;       ///< of that; 0 for others
  };
  std::vector<Mark> marks_;
};
