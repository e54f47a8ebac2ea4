// How far the text of a frame may reach: short texts don't show it, but lines, cells, margins and what stands beside
// them do.
#pragma once

#include <optional>
#include <utility>
#include <vector>

#include "corvan2/page/paragraphs/parafacts.h"

class VNKFrameEdges {
 public:
  /// In a cell the frame begins where others of its column do.
  VNKFrameEdges(const VNKParaFacts& facts, VNKGalley& galley);

  /// The place at which lines break.
  double right() const { return edge_; }
  /// Once the frame's paragraphs are known: gives it the room that these have, and them their places in it.
  /// Verses are as long as their author wanted, whatever other text of their page is.
  void GiveRoom(bool verses);

 private:
  const VNKLine& line(std::size_t i) const { return facts_.page.lines[galley_.lines[i]]; }
  bool isOfRow(const VNKLine& head) const;
  void alignInCell();
  std::pair<double, double> findHeadingsAround() const;
  void takeWhiteBehind();
  double findEdge() const;
  bool runOn(double edge) const;
  static std::ptrdiff_t countBeyond(const std::vector<double>& ends, double edge);
  bool doTwoReach(double edge) const;
  void keepMiddle();
  void setIn();
  void widen();
  double findBreakOfLike() const;
  void widenVerses();
  void setAsBrowser();
  void moveLeft(double left);
  double findSharedHalf() const;
  bool isInMiddle(const Rect& sheet) const;
  Rect findSheet() const { return vnkPageGetSheet(facts_.page, galley_.turn); }
  std::vector<VNKSurroundings::Extent> findLike() const;
  bool endsByChance(double edge) const;
  double raggedEdge(double longest) const;
  bool areEntries() const;
  bool isBrokenByHand(double longest) const;
  double findNextWord(double longest) const;
  double findMostWidth() const;
  double findDrawnEdge(double longest, double next) const;

  const VNKParaFacts& facts_;
  VNKGalley& galley_;
  const std::optional<VNKCellRoom> room_;  ///< in a cell
  double edge_ = 0;
  double limit_ = HUGE_VAL;  ///< of the zone that somebody drew
};
