// The judge: what an edit has done to its pages that nobody wanted, by how they looked before it and behind it.
//
// What a page had before is no harm, wherever it stands now: letters that lie on others count when there are more of
// them than before.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "tests/support/pagelook.h"

enum class Harm {
  Lost,     ///< letters that nobody sees any more
  Lying,    ///< letters on others
  Crossed,  ///< letters with a line through them
  Aside,    ///< drawings that went to the left or right
};
const char* nameOf(Harm harm);

struct FoundHarm {
  Harm harm;
  int count;
  DKRef page;
  std::vector<Rect> places;
};

/// The pages that an edit has changed, as they were and as they are; it may have added some. `typed`: how many letters
/// there should be more.
std::vector<FoundHarm> findHarms(std::span<const SeenPage> before, std::span<const SeenPage> after, int typed);

/// "lost 12, crossed 3"
std::string describe(std::span<const FoundHarm> harms);
