// The words of a page as comparing wants them: in reading order, with their places and looks, and without ties to the
// document, so that the page can leave memory.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "dkd/content/dkcolour.h"
#include "global/ichar.h"
#include "global/quad.h"

struct DKPage;

struct VNKComparedLook {
  std::string family;
  int style = 0;
  double size = 0;
  bool filled = true, stroked = false;
  DKRGB fill, stroke;
};
/// Whether people see the same letters.
bool vnkIsSameLook(const VNKComparedLook& a, const VNKComparedLook& b);

/// A box in half of the memory: long documents have a million words.
struct VNKComparedPlace {
  VNKComparedPlace() = default;
  VNKComparedPlace(const Rect& box)
      : top(static_cast<float>(box.top)),
        left(static_cast<float>(box.left)),
        bottom(static_cast<float>(box.bottom)),
        right(static_cast<float>(box.right)) {}
  operator Rect() const { return {top, left, bottom, right}; }
  float top = 0, left = 0, bottom = 0, right = 0;
};

struct VNKComparedWord {
  std::uint64_t key = 0;                ///< equal for words that read alike, whatever their hyphens and ligatures
  std::uint32_t first = 0, length = 0;  ///< into VNKComparedPage::letters
  std::uint32_t line = 0, para = 0;     ///< numbers on their page
  std::uint32_t shape = 0;              ///< equal where the letters look alike; 0: unknown
  std::uint16_t look = 0;               ///< into VNKComparedPage::looks
  bool leader = false;                  ///< a dotted line leads through its line
  VNKComparedPlace place, rest;         ///< in page space; `rest` holds what stands on the next line
};

struct VNKComparedPage {
  istr letters;
  std::vector<VNKComparedLook> looks;
  std::vector<VNKComparedWord> words;
  /// Lines of headers and footers, which are compared apart. What stands on one page only was no header.
  struct Running {
    istr text;
    Rect place;
    std::uint32_t before;  ///< words of the page that come before it
    std::vector<VNKComparedWord> words;
  };
  std::vector<Running> running;
  bool complete = true;  ///< false where the page can't be read to its end
  bool scanned = false;  ///< shows something, but no words
};

VNKComparedPage vnkPageReadCompared(DKPage* page);
/// Of letters without white space, hyphens and ligatures.
std::uint64_t vnkComparedKey(istrview letters);
