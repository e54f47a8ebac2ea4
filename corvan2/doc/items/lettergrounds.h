// Colours right behind some words of a line: badges, small buttons, what was marked with a pen.
#pragma once

#include <cstdint>
#include <optional>
#include <unordered_map>
#include <vector>

#include "dkd/content/dkcolour.h"
#include "dkd/layout/dktlstory.h"
#include "global/quad.h"

struct DKPage;

class VNKLetterGrounds {
 public:
  /// Before anything of a page is read.
  void Begin(DKPage* page, const std::vector<DKTLStory*>& stories);
  std::optional<DKRGB> At(const DKTLStory& story, std::uint32_t at) const;
  /// Where those with letters stand, in page space.
  const std::vector<Rect>& boxes() const { return boxes_; }

 private:
  struct Range {
    std::uint32_t first, end;
    DKRGB colour;
  };
  void place(const DKPage* page, const Rect& box, const DKRGB& colour, const std::vector<DKTLStory*>& stories);

  std::unordered_map<const DKTLStory*, std::vector<Range>> ranges_;  ///< what was drawn later is behind
  std::vector<Rect> boxes_;
};
