// What a point in a cell of a table means: its text, or none yet. What is typed there looks like its neighbours then.
#pragma once

#include <optional>
#include <vector>

#include "dkd/edit/dkselformat.h"

struct VNKEmptyCell {
  Rect room;                                      ///< for its text, in page space; the first line stands at its head
  DKTLFormat letters;                             ///< of the text beside it in its row, else in its column
  double opacity = 1;                             ///< likewise
  std::optional<DKTLAlign> align = std::nullopt;  ///< of the text nearest to it in its column
  std::vector<DKTLTab> leaders = {};              ///< of a column whose names have dots behind them
  std::optional<double> leading = std::nullopt;   ///< of the text nearest to it in its column
};

/// A part of a line that stands in a column of its own, though it was read together with its neighbours.
struct VNKLinePart {
  std::uint32_t first, end;  ///< characters of the story
  double left, right;        ///< in its frame's space
};
std::vector<VNKLinePart> vnkLineFindParts(const DKTLStory& story, const DKTLLine& line);

/// The empty cell at a point of an upright table that lines part, if it has neighbours with text. Changes nothing.
std::optional<VNKEmptyCell> vnkPageFindEmptyCell(DKPage* page, Point point);
/// The same for a place of a table that nothing but white parts from the rows around it, so that no reading finds it.
std::optional<VNKEmptyCell> vnkPageGetEmptyCell(DKPage* page, const Rect& table, const Rect& cell);

/// Gives a text of one letter, that was just made there and is behind `at`, the looks that it has in this cell, and
/// shows it. Its row keeps its height then.
int vnkBeginInCell(const VNKEmptyCell& cell, DKTLSelection& at);

/// Leaves only the texts of the cell at a point, which all of it stands for: below a short text the next row can be
/// nearer. false when there are none, or when letters of another text are at the point.
bool vnkPageKeepCell(DKPage* page, Point point, std::vector<DKTLStory*>& stories);
