// A text of one page gets higher or lower, and the tree of the page is laid out anew.
#pragma once

#include <cstdint>
#include <optional>
#include <unordered_set>
#include <vector>

#include "corvan2/flow/state/flowtext.h"
#include "corvan2/flow/tree/carriedpictures.h"
#include "corvan2/flow/tree/stripflow.h"
#include "corvan2/flow/tree/treemoves.h"

struct DKTLStory;

/// Stands around an edit, behind what takes a story back to its places.
class VNKTreeFlow {
 public:
  explicit VNKTreeFlow(DKTLStory& story);
  /// Brings the edited text to its page, with all that makes room for it. False, with nothing changed, where somebody
  /// else has to: the text goes on elsewhere, or the page has no room for it.
  bool Show(int& error);

 private:
  /// One that only makes room for the edited ones: what it was like, and its place in the story.
  struct Line {
    const VNKFlowMark* was;
    std::size_t place;
  };
  struct Change {
    std::uint32_t galley = 0;
    std::optional<std::size_t> begun;  ///< the line of a paragraph that was just begun
    double white = 0;                  ///< more of it above that
    double by = 0;                     ///< so much higher is the text
    const VNKNode* text = nullptr;     ///< the last one that was edited
    std::vector<Line> others;
  };
  struct Layout {
    VNKTreeMoves moves;
    std::vector<double> down;  ///< the other lines of the text
    double raised = 0;         ///< how far the edited ones go up
    bool isBack = false;       ///< all goes back to where it was before
  };

  bool canFlow() const;
  bool leave();
  bool hasRoomInFrames() const;
  bool isUnchanged(const std::vector<VNKFlowMark>& now) const;
  std::optional<std::uint32_t> findGrown(const std::vector<VNKFlowMark>& now) const;
  VNKPageTree readPage(std::uint32_t galley) const;
  std::optional<Change> findChange(const VNKPageTree& tree, std::uint32_t grown,
                                   const std::vector<VNKFlowMark>& all) const;
  std::optional<std::size_t> findBegun(const std::vector<VNKFlowMark>& now, const std::vector<VNKFlowMark>& own,
                                       std::size_t same) const;
  double findWhiteAbove(const VNKPageTree& tree, std::size_t begun) const;
  std::unordered_set<const DKVisual*> getOwn(const Change& change, bool all) const;
  /// A text that gets so much higher.
  struct Grown {
    const VNKNode* text;
    double by;
  };
  std::vector<Grown> findParts(const VNKPageTree& tree, const Change& change) const;
  bool findRoom(const VNKPageTree& tree, const Change& change, const std::vector<Grown>& grown,
                VNKTreeMoves& moves) const;
  double downOf(const Line& line, const VNKPageTree& tree, const VNKTreeMoves& moves) const;
  /// `head`: other pages say the same in its place. `squeezes`: white gives way, for its page is full.
  std::optional<Layout> lay(const VNKPageTree& tree, Change change, std::optional<double> cut = {}, bool head = false,
                            bool squeezes = false) const;
  int apply(const Change& change, const Layout& layout);
  bool fillColumns(const std::vector<VNKFlowMark>& now, int& error);
  VNKStripFlow flowOnPages(const Change& change, const std::vector<VNKFlowMark>& now) const;
  int showOnPages(const Change& change, VNKStripFlow& pages);
  bool makeRoom(const std::vector<VNKFlowMark>& now, int& error);
  bool makeRoomOnPage(const VNKPageTree& tree, const Change& change, VNKStripFlow& pages, bool found, int& error);
  void widenWhiteAbove(const Change& change);
  void moveLines(const Change& change, const Layout& layout);

  DKTLStory& story_;
  std::vector<VNKFlowMark> before_;
  VNKCarriedPictures pictures_;
  bool flows_ = false, free_ = false;
};
