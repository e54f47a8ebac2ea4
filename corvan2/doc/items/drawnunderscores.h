// Underscores that are drawn as short lines between letters, so that "file_name" would read as two words: typesetters
// for papers do so in all names of programs.
#pragma once

#include <cstdint>
#include <map>
#include <utility>
#include <vector>

#include "dkd/layout/dktlstory.h"
#include "global/ichar.h"

struct DKPage;

class VNKDrawnUnderscores {
 public:
  /// Before anything of a page is read.
  void Begin(DKPage* page, const std::vector<DKTLStory*>& stories);
  /// How the white at a place reads: "_" or "__", with the blank that may stand before or behind it; else " ".
  istr Read(const DKTLStory& story, std::uint32_t at) const;

 private:
  std::map<std::pair<const DKTLStory*, std::uint32_t>, istr> read_;
};
