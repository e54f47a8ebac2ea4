// What stands in a column, from top to bottom, while room is looked for.
#pragma once

#include "corvan2/flow/state/flowcolumns.h"
#include "corvan2/page/basics/blocks.h"
#include "dkd/layout/dktlstory.h"

/// On its way through the columns: an item, or a line of the story.
struct VNKFlowRow {
  Rect box;
  double base = 0, size = 0;
  bool text = false, plain = false;
  bool begins = false, ends = false;  ///< its paragraph
  bool bold = false;                  ///< all of it
  bool program = false;               ///< likewise, see VNKFlowItem
  bool noted = false;                 ///< the sign of a footnote is in it
  VNKBlockKind kind = VNKBlockKind::Text;
  VNKFlowItem* item = nullptr;
  std::uint32_t line = 0;
  int tableRow = -1;
  int together = -1;
  Point by;
  double up = 0;  ///< so much it stays behind the text above it
  void Move(double x, double y) {
    box = {box.top + y, box.left + x, box.bottom + y, box.right + x};
    base += y;
    by = {by.x + x, by.y + y};
  }
};

/// What overlaps in height; a line of text, or more.
struct VNKFlowBand {
  Rect box;
  double base = 0, size = 0;
  bool plain = true;                       ///< one line of readable text
  VNKBlockKind kind = VNKBlockKind::Text;  ///< of what else there is
  bool noted = false;                      ///< it has the sign of a footnote
  bool drawn = false;                      ///< a picture or table
  bool begins = false, ends = false;       ///< a line of text: its paragraph
  bool goesOn = false;   ///< the paragraph of its widest line; a sign before an item is one of its own
  bool bold = false;     ///< a line of text: all of it
  bool program = false;  ///< likewise
  int tableRow = -1;
  int together = -1;
  double lowest = 0;  ///< where it ends with those above it: the rows of a table may stand beside other lines
  std::vector<std::size_t> rows;

  double WhiteTo(const VNKFlowBand& below) const { return lowest - below.box.top; }
};

struct VNKFlowSpot {
  std::size_t sheet, column;
  auto operator<=>(const VNKFlowSpot&) const = default;
};

/// Where everything has found its place.
struct VNKFlowRoom {
  std::map<VNKFlowSpot, std::vector<VNKFlowRow>> rows;
  std::vector<std::pair<std::uint32_t, double>> fixed;  ///< lines of the story that stay at their baselines
};

/// Whether an edit has left one line of a paragraph alone, at the foot of a frame or at the head of the next one.
bool vnkFlowLeavesOne(const DKTLStory& story, std::uint32_t line);
std::vector<VNKFlowBand> vnkFlowFindBands(const std::vector<VNKFlowRow>& rows);
/// Where the lowest of them ends; HUGE_VAL without any.
double vnkFlowFindLowest(const std::vector<VNKFlowRow>& rows);
/// Behind each block, which is what more white parts than lines.
std::vector<std::size_t> vnkFlowFindBlockEnds(const std::vector<VNKFlowBand>& bands, double whiteBetweenLines);
/// Whether a column does, whose first block ends behind so many bands: the text may follow as closely as lines do.
bool vnkFlowBeginsWithHeading(const DKTLStory& story, const std::vector<VNKFlowRow>& rows,
                              const std::vector<VNKFlowBand>& bands, std::size_t block, double width);
bool vnkFlowEndsSentence(const DKTLStory& story, const std::vector<VNKFlowRow>& rows, const VNKFlowBand& band);
/// Two letters beside each other tell. Notes of music are letters by themselves.
bool vnkFlowHasWords(const DKTLStory& story, const std::vector<VNKFlowRow>& rows, const VNKFlowBand& band);
bool vnkFlowHasNumber(const DKTLStory& story, const std::vector<VNKFlowRow>& rows, const VNKFlowBand& band);
bool vnkFlowIsCaption(const DKTLStory& story, const std::vector<VNKFlowRow>& rows, const VNKFlowBand& band);
/// What the first row of a table says, for one of the others, and rows above it that may be headings as well.
std::vector<istr> vnkFlowGetTableHeadings(const DKTLStory& story, const VNKFlowSheet& sheet,
                                          const std::vector<VNKFlowRow>& rows, const std::vector<VNKFlowBand>& bands,
                                          std::size_t row);
/// Whether a band says one of them too.
bool vnkFlowIsTableHeading(const DKTLStory& story, const std::vector<VNKFlowRow>& rows, const VNKFlowBand& band,
                           const std::vector<istr>& headings);

/// Rows of a table come to the rest of it in another column: what closes the table stays under the last row that does,
/// and the line between that one and the next goes along.
void vnkFlowKeepClosing(std::vector<VNKFlowRow>& staying, std::vector<VNKFlowRow>& going);

/// What would be parted where a band and all behind it go to another column.
enum class VNKFlowCut {
  None,          ///< a picture, lines beside each other: it can't be done
  InHeading,     ///< a title, or it and its text
  BelowHeading,  ///< likewise, with white between them
  LeavesOne,     ///< a paragraph, of which one line would stand alone
  Sound
};
VNKFlowCut vnkFlowJudgeCut(const DKTLStory& story, const std::vector<VNKFlowRow>& rows,
                           const std::vector<VNKFlowBand>& bands, const std::vector<std::size_t>& blockEnds,
                           std::size_t at, double width);
