// Lines below each other that their author ended: names and titles below lines to sign on, acts and dates in cards,
// addresses in the middle of a banner or beside a logo. What is drawn around them shows how far they could have gone.
#pragma once

#include <cstdint>
#include <vector>

#include "corvan2/page/paragraphs/parafacts.h"

class VNKEndedLines {
 public:
  explicit VNKEndedLines(const VNKParaFacts& facts);

  /// Those lines of the frame that begin anew.
  std::vector<bool> Find(const VNKGalley& galley) const;

 private:
  // Lines of one frame in letters of one kind, and what is drawn around or over them.
  struct Run {
    const VNKGalley* galley;
    std::size_t first, end;
    Rect drawn;
    bool ended;  ///< one of them at least, though the next word would have fitted
  };
  void add(const VNKGalley& galley, std::size_t first, std::size_t end);
  bool hasRoom(const VNKGalley& galley, std::size_t first, std::size_t end, double width) const;
  bool areInMiddle(const VNKGalley& galley, std::size_t first, std::size_t end, const Rect& card) const;
  double findRoomBesideLogo(const VNKGalley& galley, std::size_t first, std::size_t end) const;
  const Rect* findRuleOver(const VNKGalley& galley, std::size_t first, std::size_t end) const;
  bool areAlike(const Run& one, const Run& other) const;
  const VNKLine& line(const VNKGalley& galley, std::size_t i) const { return facts_.page.lines[galley.lines[i]]; }

  const VNKParaFacts& facts_;
  std::vector<Run> runs_;
};
