// Pictures that an edited text runs around: those further down go along with the lines beside them.
#pragma once

#include <vector>

#include "corvan2/flow/state/flowtext.h"

struct DKTLStory;
class VNKTreeMoves;

class VNKCarriedPictures {
 public:
  /// `before`: the lines of the text until it was edited.
  VNKCarriedPictures(DKTLStory& story, const std::vector<VNKFlowMark>& before);
  /// Lines below the edited paragraph break as they did.
  void Carry();
  /// All pictures are where the tree of their page has brought them.
  void Settle(const VNKTreeMoves& moves);
  /// Returns false when none was carried.
  bool PutBack();
  /// Whether lines of a frame stand beside one, or below.
  bool Has(std::uint32_t galley) const;

 private:
  DKTLStory& story_;
  const std::vector<VNKFlowMark>& before_;
  std::vector<std::vector<Rect>> places_;  ///< at first, by frame
  bool carried_ = false;
};
