// What a browser tells about the lines of its pages. It draws all lines of one text under one element of the document's
// structure, and parts them only where the next word has no room.
#pragma once

#include <limits>
#include <optional>
#include <span>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "corvan2/page/basics/lineheights.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/frames/linesaround.h"

class VNKTaggedLines {
 public:
  explicit VNKTaggedLines(const VNKPage& page);

  bool isTold() const { return !elements_.empty(); }
  /// Whether a line goes on with the text of the one above it; nothing where nobody knows.
  std::optional<bool> GoesOn(const VNKLine& above, const VNKLine& next) const;
  /// Whether it stands in a table, as far as anybody knows.
  bool IsInTable(const VNKLine& line) const;
  /// Whether it is an item of a list, as far as anybody knows: other text doesn't hang beside its number.
  bool IsItem(const VNKLine& line) const;
  /// From one baseline to the next in a paragraph like this line; `around`: what other pages tell.
  double GetLeading(const VNKLine& line, const VNKSurroundings& around) const;
  /// How several lines of one paragraph are set.
  DKTLAlign GetAlign(std::span<const std::uint32_t> lines) const;
  /// Where the lines of a paragraph break; of centred ones how wide their box is. `edge` is a guess, and `most` what is
  /// free there.
  double FindEdge(std::span<const std::uint32_t> lines, const VNKLinesAround& around, bool centred, double edge,
                  double most) const;

 private:
  /// Lines as long as `least` have room, and their next words would need `most`.
  struct Room {
    double least = 0, most = std::numeric_limits<double>::infinity();
    bool Has(double width) const;
  };
  struct Break {
    double left, middle, width, next;
  };

  bool isStretched(const VNKLine& line) const;
  double widthWithNext(const VNKLine& above, const VNKLine& next) const;
  const DKDict* elementOf(const VNKLine& line, bool last) const;
  bool areNeighbours(const DKDict* own, const DKDict* other) const;
  void findBreaks();
  void compareItems();
  std::optional<VNKLineHeights::Style> styleOf(const VNKLine& line) const;
  std::vector<Rect> findBoxes(const Rect& box, std::uint16_t turn) const;

  const VNKPage& page_;
  std::unordered_map<const DKVisual*, const DKDict*> elements_;  ///< of texts
  std::unordered_set<const DKDict*> kept_;                       ///< texts whose lines their author has ended
  std::vector<Break> breaks_;                                    ///< of all others
  VNKLineHeights heights_;
  bool hasHeights_ = false;  ///< some text has several lines
};
