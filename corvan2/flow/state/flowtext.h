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

/// A place that lines leave to a picture, see DKTLGalley::around.
struct VNKFlowAround {
  std::uint32_t galley;
  std::size_t place;
  const VNKFlowItem* picture;
  double up = 0;  ///< from where it belongs to where it is seen
};

struct VNKColumnFlow {
  bool runs = false;                      ///< this text goes through columns
  DKMatrix turn, upright;                 ///< from the space of these to that of pages, and back
  bool cells = false;                     ///< it stands in a table
  bool full = false;                      ///< it did, until there was no room any more
  std::size_t staysFrom = SIZE_MAX;       ///< with so many characters or more the text moves nothing: that did harm
  std::size_t tooLongFrom = SIZE_MAX;     ///< and with so many the smallest letters have no room there either
  std::size_t noOwnLinesFrom = SIZE_MAX;  ///< and with so many it was no better to keep to its author's lines
  std::optional<double> lowest;           ///< of its frame, before its lines were to end above something
  bool again = false;                     ///< now it does so after all, from where things stood at first
  bool prose = false;                     ///< it has paragraphs of several lines
  std::optional<VNKRowEdge> row;          ///< it stands in a cell that lines part
  bool partsRows = false;                 ///< of tables that are long, or that it stands in
  int tableRow = -1;                      ///< then its number, see VNKPartedRows
  double closed = 0, closedBefore = 0;    ///< so far up came what stands below its emptied row; before the last edit
  int together = 0;                       ///< how many VNKFlowItem::together there are
  std::vector<std::pair<DKPage*, DKVisual*>> closing;  ///< lines above rows that have come to another page
  std::vector<std::pair<const VNKFlowItem*, VNKFlowFollowed>> noteRules;  ///< see footnotes.h
  std::map<std::array<long, 4>, std::vector<double>> whites;              ///< see whitearound.h
  std::optional<bool> evenWhite;                                          ///< likewise
  double size = 0, leading = 0;                            ///< of most of it; the second when a page was read
  std::unordered_map<const DKVisual*, std::uint32_t> own;  ///< its objects before the last edit, with their frames
  std::vector<std::pair<const DKPage*, Rect>> seen;        ///< and its lines on their pages
  std::deque<VNKFlowSheet> sheets;                         ///< that were needed so far
  std::optional<std::deque<VNKFlowSheet>> examples;        ///< see vnkFlowGetExamples
  std::vector<VNKFlowPlace> places;                        ///< of the story's lines, where these are seen elsewhere
  std::vector<DKTLLine> home;                              ///< those lines, where some were broken anew
  std::unordered_set<std::uint32_t> anew;                  ///< where these begin
  /// Characters of earlier sessions' ones, whose lines are to be broken again where they belong.
  std::vector<std::pair<std::uint32_t, std::uint32_t>> breaks;
  std::vector<VNKFlowMark> before;                ///< the last edit
  std::vector<DKTLLine> standing;                 ///< likewise, where all were moved together: see below
  std::vector<VNKFlowMark> first;                 ///< its lines then
  std::map<std::uint32_t, std::ptrdiff_t> lines;  ///< how many belonged to each of its frames then
  std::size_t galleys = 0;  ///< of the story itself; the others are on pages that its lines have come to
  std::map<std::uint32_t, VNKFlowBegin>
      begins;                             ///< frames that begin elsewhere now: where they did when they were read
  std::map<std::uint32_t, double> tops;   ///< of its frames, when they were read
  std::vector<std::vector<Rect>> around;  ///< likewise: places of pictures
  std::vector<VNKFlowAround> pictures;    ///< those places since the last edit

  VNKFlowSheet* FindSheet(const DKPage* page) {
    const auto found = std::ranges::find(sheets, page, &VNKFlowSheet::page);
    return found == sheets.end() ? nullptr : &*found;
  }
  double WhiteBetweenLines() const { return leading - (kFlowUp + kFlowDown) * size; }
};
