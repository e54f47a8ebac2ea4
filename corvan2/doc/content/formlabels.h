// The lines of a form that say their number twice: before their text, and once more before the box that is filled in.
#pragma once

#include <vector>

#include "global/ichar.h"

struct VNKPage;
struct VNKWalls;
struct VNKWord;

struct VNKFormLine {
  const VNKWord* label;
  const VNKWord* again;            ///< before its box; null for a line whose box stands elsewhere, and for titles
  const VNKWord* total = nullptr;  ///< likewise, of a last line whose box stands farther right than all others
};
/// Lines that follow each other down the page, and whose boxes stand below each other.
struct VNKForm {
  std::vector<VNKFormLine> lines;
  std::vector<const VNKWord*> words;  ///< of its part of the page, from top to bottom
  double right;                       ///< where other lines stand beside it
};

/// "1", "2." or "10a", without the point; empty for other words.
istrview vnkGetLineNumber(istrview word);

/// Where lines stand in two columns, those at the left come first.
std::vector<VNKForm> vnkPageFindNumberedLines(const VNKPage& page);
double vnkFormLineGetTop(const VNKFormLine& line);
/// The line across a form below which a title stands between two of its lines; 0 for none.
double vnkFormFindTitle(const VNKWalls& walls, const std::vector<const VNKWord*>& words, const VNKFormLine& above,
                        const VNKFormLine& below);
