// Exchanges a font or a size in a whole document. The text flows on as after any other edit.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "global/ichar.h"

class DKFont;
class VNKProgress;
struct DKDoc;
struct DKTLStory;

struct VNKFontExchange {
  std::string font;         ///< the old one by its name; empty for any
  bool wholeFamily = true;  ///< also its other styles: bold letters stay bold
  double size = 0;          ///< the old one as people read it: 12 is 11.955 too; 0 for any
  DKFont* newFont = nullptr;
  double newSize = 0;  ///< 0: sizes stay
};

struct VNKExchanged {
  int letters = 0;      ///< that were changed
  istr missing = {};    ///< those that the new font lacks, each once: they stay as they were
  int withoutRoom = 0;  ///< texts that had room before
  int kept = 0;         ///< texts that have room only in their old size, which they keep
};

/// Whether a page shows letters in the old font and size.
bool vnkDocHasExchanged(DKDoc* doc, const VNKFontExchange& what);

/// Does it in all text that flows, labels of lists with it. A text without room for a new size keeps its own. What was
/// done is counted also when the progress object stops it. Returns 0 or an error code.
int vnkDocExchangeFont(DKDoc* doc, const VNKFontExchange& what, VNKProgress* progress, VNKExchanged& done);

/// Characters of a story that are to look different; gaps between such letters belong to them.
struct VNKLookRun {
  std::uint32_t first, end;
};
std::vector<VNKLookRun> vnkStoryFindRuns(const DKTLStory& story, const std::function<bool(std::uint32_t at)>& isWanted);
