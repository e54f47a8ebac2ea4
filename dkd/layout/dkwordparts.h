// Where words of a story may be parted at a line end that are whole so far.
#pragma once

#include <map>
#include <memory>

#include "dkd/layout/dktlstory.h"

struct DKHyphenDict;

/// By the patterns that dkSettings() names; nowhere without them, or when the document or a paragraph wants none.
class DKTLWordParter {
 public:
  explicit DKTLWordParter(const DKTLStory& story);

  /// The width of the hyphen behind each character of a paragraph that may have one.
  std::map<std::uint32_t, float> Find(std::uint32_t para) const;

 private:
  void addHyphen(std::uint32_t at, std::map<std::uint32_t, float>& hyphens) const;

  const DKTLStory& story_;
  std::shared_ptr<const DKHyphenDict> dict_;
  mutable std::map<std::uint16_t, float> widths_;  ///< of hyphens, by style
};
