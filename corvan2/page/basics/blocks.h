// What belongs together on a page: columns, and in each of them blocks from top to bottom.
//
// What stands between two gaps wider than those between lines is one block, whatever it is: a paragraph, a formula,
// program text on its ground, a picture. So things keep together when text above them grows, though nobody knows what
// they are. Kinds, captions and entities say more where a reader needs it.
//
// All measures are upright, in the direction in which most of the page's text runs (VNKPage::mainTurn).
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "global/quad.h"

struct DKVisual;

/// What letters take from their baseline in the boxes of blocks, of their size.
constexpr double kVNKBlockUp = 0.7, kVNKBlockDown = 0.2;

enum class VNKBlockKind : std::uint8_t { Text, Heading, Listing, Formula, Table, Picture, Box, Note, Running };

struct VNKBlock {
  VNKBlockKind kind = VNKBlockKind::Text;
  std::vector<std::uint32_t> lines;    ///< from top to bottom, into VNKPage::lines
  std::vector<std::uint32_t> galleys;  ///< that these belong to, into VNKPage::galleys; they may have other lines too
  /// Lines, grounds and pictures that go with them, and letters that nobody can read. A form stands for all that is in
  /// it, texts included.
  std::vector<DKVisual*> drawn;
  std::vector<std::uint32_t> captions;  ///< of a picture or table: blocks of their own
  /// Pictures side by side, and the captions below them, move as one but are several: blocks that no column lists, with
  /// lines and objects that this one has too.
  std::vector<std::uint32_t> parts;
  Rect box;                          ///< lines are as high as above
  std::int32_t column = -1;          ///< into VNKPage::columns; -1 beside them all, as running heads are
  bool placed = false;               ///< text passes it
  int heading = 0;                   ///< rank, 1 is the largest
  std::string_view entity = "Text";  ///< "Headline", "Byline" ...
};

/// In reading order. What stands across all columns of a page is in one of its own, above or below them.
struct VNKColumn {
  Rect box;                           ///< down to where text may end on this page
  std::vector<std::uint32_t> blocks;  ///< from top to bottom
};

/// An article: blocks of the page.
struct VNKStory {
  std::vector<std::uint32_t> headlines, body, bylines, breakOuts, pictures;
};
