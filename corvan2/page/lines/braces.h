// Braces beside several lines, as forms have them: they belong to none of these, and part what stands at their sides.
#pragma once

#include <vector>

#include "global/ichar.h"

struct VNKLine;
struct VNKPage;
struct VNKWord;

class VNKBraces {
 public:
  /// The page has its words.
  explicit VNKBraces(const VNKPage& page);

  /// Whether a word is one of these signs, and much larger than the lines beside it.
  bool IsAround(const VNKWord& word, double size, istrview signs = u"{}") const;
  /// Whether one stands between a line and what comes next, or is the last word of the first, or the first word of the
  /// second. What leads from a brace to a number stays with it.
  bool ArePartedBefore(const VNKLine& line, const VNKWord& next) const;
  bool ArePartedBefore(const VNKLine& line, const VNKLine& next) const;

 private:
  const VNKPage& page_;
  std::vector<const VNKWord*> words_;  ///< braces of any size
};
