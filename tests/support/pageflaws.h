// What makes a page hard to read, by itself. Pages have such places from the beginning, so it is their number that
// tells of an edit.
#pragma once

#include <tuple>

#include "tests/support/pagelook.h"

struct Flaw {
  /// What it looks like wherever it stands: two codes, and the way from one to the other in half points.
  std::tuple<std::uint32_t, std::uint32_t, long, long> look;
  Rect place;
  const SeenLetter *letter, *other = nullptr;  ///< the second only where letters are too near to each other
};

/// Some are drawn twice, to look bold.
int countLetters(const SeenPage& page);

std::vector<Flaw> findLying(const SeenPage& page);    ///< letters on others
std::vector<Flaw> findCrossed(const SeenPage& page);  ///< letters with a line through them
std::vector<Flaw> findCovered(const SeenPage& page);  ///< letters under fields, pictures and grounds
std::vector<Flaw> findFaint(const SeenPage& page);    ///< letters of the colour that they stand on
std::vector<Flaw> findPressed(const SeenPage& page);  ///< letters that nearly touch those of the line above them

/// Whether nobody sees a letter because of what lies above or beneath it.
bool isUnseen(const SeenPage& page, const SeenLetter& letter);
