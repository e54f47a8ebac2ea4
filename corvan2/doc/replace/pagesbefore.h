// What pages were before an edit that may be refused: then nothing of it stays on them.
#pragma once

#include <utility>
#include <vector>

#include "global/quad.h"

struct DKDict;
struct DKPage;

class VNKPagesBefore {
 public:
  /// Of a page and of the next one, where its text may go on.
  explicit VNKPagesBefore(DKPage* page);
  /// Their objects are read anew where the edit has changed any, and links and notes stand where they did.
  void PutBack() const;

 private:
  struct Known {
    DKPage* page;
    bool written;  ///< its content stream says what it was
    unsigned changeCount;
    std::vector<std::pair<DKDict*, Rect>> annots;
  };
  std::vector<Known> pages_;
};
