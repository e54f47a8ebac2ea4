// How a page is laid out anew when nodes of it get higher, come or go: with the pages behind it where their cut is
// known, and else by itself.
#pragma once

#include <memory>
#include <unordered_set>
#include <vector>

#include "corvan2/flow/tree/pagestrip.h"

class VNKPageLayout {
 public:
  explicit VNKPageLayout(DKPage* page);
  const VNKPageTree& tree() const { return strip_ ? strip_->pages().front().tree : tree_; }
  /// To be told what changes.
  VNKTreeMoves& moves() { return moves_; }
  const VNKTreeMoves& moves() const { return moves_; }

  /// Whether all has room then, without what is `gone` and with new lines. These stay on their page.
  bool IsSound(const std::unordered_set<const DKVisual*>& gone, const std::vector<VNKStripLine>& lines);
  /// Brings all to its place, but for what is gone.
  void Apply();

 private:
  static std::unique_ptr<VNKPageStrip> readStrip(DKPage* page);

  DKPage* page_;
  std::unique_ptr<VNKPageStrip> strip_;  ///< nullptr where nobody knows how its pages are cut
  VNKPageTree tree_;
  VNKTreeMoves moves_;
  std::unordered_set<const DKVisual*> gone_;
};
