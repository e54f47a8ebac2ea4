// Words as tables see them: pieces that blanks keep together, and bands of them with white above and below.
#pragma once

#include <cmath>
#include <cstdint>
#include <span>
#include <vector>

#include "global/ichar.h"
#include "global/quad.h"

struct DKTextFrame;
struct VNKPage;
struct VNKWord;

/// Words on a baseline with blanks between them.
struct VNKPiece {
  double left, right, top, bottom, base, size;
  double firstWord;  ///< the width of what has to stand on one line
  int words;
  bool number;               ///< digits and signs
  const DKTextFrame* frame;  ///< where the file tells what the first word belongs to
  bool rule;                 ///< see vnkWordIsRule
  bool lower;                ///< it begins with a small letter
  bool bold;                 ///< all its words are
  double dots = -HUGE_VAL;   ///< where dots behind it end, which lead to its figures
  bool apart = false;        ///< it is drawn by itself, with no blank between it and what stands before it
  bool leads() const { return dots > left; }
  double end() const { return dots > right ? dots : right; }
};
/// Pieces with no white above or below that runs over all of them.
struct VNKBand {
  double top, bottom;
  std::vector<VNKPiece> pieces;
};
/// Between two columns; `begin` is where the text of the second one begins.
struct VNKColumnEdge {
  double at, begin;
};

/// From top to bottom. Words that are nearer than `blank` ems to each other are one piece, but where the second one
/// begins a column.
std::vector<VNKBand> vnkFindBands(const VNKPage& page, std::span<const VNKWord* const> words, double blank,
                                  std::span<const VNKColumnEdge> edges = {});
/// The size of most words; there are some.
double vnkGetUsualSize(std::span<const VNKWord* const> words);

/// Words in a box of the space that a turn makes upright, without blanks.
std::vector<const VNKWord*> vnkPageFindWordsIn(const VNKPage& page, std::uint16_t turn, const Rect& box);

/// Whether underscores part rows, as lines do that are drawn.
bool vnkWordIsRule(const VNKPage& page, const VNKWord& word);
/// Whether a word is digits and signs.
bool vnkIsNumber(istrview word);
/// Prices, times and dates: figures with signs between them, and short words such as "EUR", "h" and "to".
bool vnkIsValue(istrview text);
/// "12" or "12."; -1 for anything else.
int vnkReadWhole(istrview word);
/// Whether a line says a number: more digits than letters.
bool vnkIsFigure(istrview text);
/// Names with numbers below them, as cards and badges have: so many of these lines are numbers. Columns of a table have
/// none, or little else.
constexpr bool vnkIsCard(std::size_t figures, std::size_t lines) {
  return figures > 0 && 2 * figures <= lines && lines > 2;
}
