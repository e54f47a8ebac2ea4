// Asks the pages around one what they tell about it. Each is read once, and again when it has changed.
#pragma once

#include "corvan2/page/sheet/surroundings.h"

constexpr int kPagesAround = 3;  // before and behind

/// `page` has its lines already. The pages beside it are read where they were not, and let go again.
VNKSurroundings vnkPageLookAround(const VNKPage& page, int pagesAround);
/// Its words, when they were found for another page before its turn, and nobody has taken them yet.
bool vnkPageTakeWords(VNKPage& page);

/// Within its block only stories change, and what goes with them: pages tell about each other what they told before. So
/// a new font or size meets the same margins on the last page as on the first one.
class VNKTextsFlow {
 public:
  explicit VNKTextsFlow(DKDoc* doc);
  ~VNKTextsFlow();
  VNKTextsFlow(const VNKTextsFlow&) = delete;
  VNKTextsFlow& operator=(const VNKTextsFlow&) = delete;

 private:
  DKDoc* doc_;
};
