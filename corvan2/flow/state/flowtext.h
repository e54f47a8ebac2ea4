// What is known of a text that runs through columns, between its edits.
#pragma once

#include <algorithm>
#include <array>

#include "corvan2/flow/state/flowcolumns.h"
#include "dkd/layout/dktlstory.h"

struct VNKFlowPlace {
  std::uint32_t galley = 0;
  double x = 0, y = 0;
};
/// Where the first line of a frame stands, and the size of its letters.
struct VNKFlowBegin {
  double base, size;
};
struct VNKFlowMark {
  std::uint32_t galley, length;
  double y, size, width;
  const DKText* text;  ///< that begins it; nullptr without any
  bool begins;         ///< its paragraph
};

/// What a text is like. It is found out once, before the first edit.
struct VNKFlowText {
  DKMatrix turn, upright;          ///< from the space of its columns to that of pages, and back
  bool cells = false;              ///< it stands in a table
  bool prose = false;              ///< it has paragraphs of several lines
  double size = 0;                 ///< of most of it
  double leading = 0;              ///< likewise, when a page was read
  std::size_t galleys = 0;         ///< its own frames; the others are on pages that its lines have come to
  std::vector<VNKFlowMark> first;  ///< its lines
  double WhiteBetweenLines() const { return leading - (kFlowUp + kFlowDown) * size; }
};

/// The cell that it stands in, where lines part that and its row may grow over pages.
struct VNKFlowCell {
  std::optional<VNKRowEdge> row;
  bool partsRows = false;  ///< of tables that are long, or that it stands in
  int tableRow = -1;       ///< its number, see VNKPartedRows
};

/// What had been tried when it did harm, so that longer texts aren't tried again: in characters of the text. See
/// modestways.h.
struct VNKFlowTried {
  std::size_t staysFrom = SIZE_MAX;       ///< from there on the text moves nothing
  std::size_t tooLongFrom = SIZE_MAX;     ///< the smallest letters have no room there either
  std::size_t noOwnLinesFrom = SIZE_MAX;  ///< it was no better to keep to its author's lines
  std::optional<double> lowest;           ///< of its frame, before its lines were to end above something
};

/// What stood where before the last edit, to tell what that has changed.
struct VNKFlowBefore {
  std::vector<VNKFlowMark> before;                         ///< its lines, where they belong
  std::map<std::uint32_t, std::ptrdiff_t> lines;           ///< how many belonged to each of its frames at first
  std::vector<DKTLLine> standing;                          ///< instead, where all were moved together
  std::unordered_map<const DKVisual*, std::uint32_t> own;  ///< its objects, with their frames
  std::vector<std::pair<const DKPage*, Rect>> seen;        ///< its lines on their pages
};

/// Where its lines are seen, and what has to be put back when they go home.
struct VNKFlowShown {
  std::vector<VNKFlowPlace> places;                    ///< of its lines, where these are seen elsewhere
  std::map<std::uint32_t, VNKFlowBegin> begins;        ///< of frames that begin elsewhere now, when they were read
  std::map<std::uint32_t, double> tops;                ///< of its frames, when they were read
  std::vector<std::pair<DKPage*, DKVisual*>> closing;  ///< lines above rows that have come to another page
};

/// The pages that it runs through.
struct VNKFlowPages {
  std::deque<VNKFlowSheet> sheets;                            ///< that were needed so far
  int together = 0;                                           ///< how many VNKFlowItem::together they have
  std::map<std::array<long, 4>, std::vector<double>> whites;  ///< see whitearound.h
  std::optional<bool> evenWhite;                              ///< likewise
  VNKFlowSheet* FindSheet(const DKPage* page) {
    const auto found = std::ranges::find(sheets, page, &VNKFlowSheet::page);
    return found == sheets.end() ? nullptr : &*found;
  }
};

struct VNKTreeSteps;  // see treemoves.h
struct VNKColumnFlow : VNKFlowText, VNKFlowCell, VNKFlowTried, VNKFlowBefore, VNKFlowShown, VNKFlowPages {
  bool runs = false;                    ///< this text goes through columns
  bool full = false;                    ///< it did, until there was no room any more: never both
  bool again = false;                   ///< now it does so after all, from where things stood at first
  std::shared_ptr<VNKTreeSteps> steps;  ///< in which its page was laid out anew for it
};
