// Whole nodes come to a page, or go: it is laid out anew, with the pages behind it where text goes on there.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <unordered_set>
#include <vector>

#include "corvan2/flow/tree/fixedplaces.h"
#include "corvan2/flow/tree/pagestrip.h"
#include "corvan2/flow/tree/treemoves.h"

struct DKPage;

class VNKNodeChange {
 public:
  struct Nodes {
    VNKTreeMoves& moves;                       ///< what gets higher or lower
    std::unordered_set<const DKVisual*> gone;  ///< what goes
    std::optional<VNKStripLine> line;          ///< a text that is to come
  };
  /// Asked for the tree of the page, perhaps more than once. False where nothing can change.
  using Find = std::function<bool(const VNKPageTree& tree, Nodes& nodes)>;

  /// Finds places for all, and changes nothing. `at`: where it changes. `text`: one that goes there. `tight`: see
  /// VNKTreeMoves::Fits.
  VNKNodeChange(DKPage* page, Point at, const DKVisual* text, bool tight, const Find& find);
  bool IsSound() const { return sound_; }
  /// Whether there is something to change, even where this finds no place for all.
  bool IsFound() const { return sound_ || found_; }
  /// Brings all there, but for what goes.
  void Move() const;

 private:
  VNKStripFound findOnPages(const Find& find, int pages);
  bool findOnPage(const Find& find, bool tight);
  bool findOnTree(const Find& find, bool tight);

  DKPage* page_;
  Point at_;
  const DKVisual* text_;
  std::unique_ptr<VNKPageStrip> strip_;
  std::unique_ptr<VNKLonePage> alone_;  ///< of a document with one page
  std::optional<VNKTreeMoves> moves_;
  std::unordered_set<const DKVisual*> gone_;
  bool flows_ = false;  ///< on the pages of the strip
  bool sound_ = false, found_ = false;
};
