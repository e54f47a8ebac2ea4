// The rooms of a column: cards, boxes, banners, rows and drawings, whose texts keep to themselves.
//
// A text that grows moves what stands below it in its own room. The room gives the white at its foot first; then its
// borders go down, and what stands below it makes room in turn. In other rooms nothing moves: one that stands below
// goes down as a whole, and one beside the text stays.
#pragma once

#include <algorithm>
#include <cmath>
#include <optional>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "corvan2/flow/columns/goesalong.h"

/// One that the edited text stands in.
struct VNKRoom {
  Rect box;                 ///< at first
  double gives = 0;         ///< how far its text may go down before its foot does
  double keeps = HUGE_VAL;  ///< how far its foot may come up

  /// How far its foot has gone down when its text has gone so far.
  double Follow(double down) const { return down > 0 ? std::max(down - gives, 0.0) : std::max(down, -keeps); }
};

/// What an edit does to the rooms of a column.
class VNKRooms {
 public:
  /// `grown`: how far the text has grown since it was read.
  VNKRooms(const DKTLStory& story, const VNKFlowSheet& sheet, const VNKFlowColumn& column, const VNKGrowth& growth,
           const VNKGoesAlong& along, double grown);

  /// Whether something stays, for it stands in another room, beside that of the text, or at the foot of a page that
  /// ends there.
  bool Keep(const VNKFlowItem& item) const;
  /// How far something goes that stands below the text.
  double MoveOf(const VNKFlowItem& item) const;
  /// How far the foot of something goes that is drawn around the text, or goes on from that; nullptr for all else.
  /// What of it stands above the edited line gets longer.
  const double* MoveOfFoot(const VNKFlowItem& border) const;
  /// Whether a ground ends at the foot of its page, whatever room the text above it takes: only its head goes down.
  bool EndsWithPage(const VNKFlowItem& item) const;

 private:
  void findOthers();
  bool isAround(const Rect& drawn, double top, double bottom) const;
  void findAround(double grown);
  VNKRoom measure(const Rect& border) const;
  std::optional<VNKRoom> findWhite();
  std::optional<VNKRoom> findWhiteOfForm() const;
  VNKRoom findWhiteBeside() const;
  void findOwnDrawing();
  template <class Is>
  std::vector<std::pair<double, double>> findTaken(const Is& is) const;
  double findFootOnGround() const;
  void findFoot(double grown);

  const DKTLStory& story_;
  const VNKColumnFlow& state_;
  const VNKFlowSheet& sheet_;
  const VNKFlowColumn& column_;
  const VNKGrowth& growth_;
  const VNKGoesAlong& along_;
  const DKTLGalley& galley_;
  Rect text_;                                               ///< the lines of the edited frame at first, as wide as that
  std::vector<VNKRoom> around_;                             ///< the text, from the inner ones to the outer ones
  std::vector<double> moves_;                               ///< of what stands in each of them, and below the last one
  std::unordered_map<const VNKFlowItem*, double> borders_;  ///< of these, with the way of their feet
  Rect own_{1e9, -1e9, -1e9, 1e9};                          ///< the narrowest ground that the text stands on
  Rect card_;                                               ///< the same at first, with its shadow
  std::vector<Rect> others_;                                ///< now
  double head_ = 0;                                         ///< rooms that begin above this stand beside the text
  std::unordered_set<const VNKFlowItem*> drawing_;          ///< that stands beside its label
  double foot_ = -HUGE_VAL;                                 ///< what stood below this at first stays
};
