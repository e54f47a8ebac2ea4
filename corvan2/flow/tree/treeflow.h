// A text of one page gets higher or lower, and the tree of the page is laid out anew.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "corvan2/flow/state/flowtext.h"

struct DKTLStory;
struct VNKPageTree;
class VNKPageStrip;

/// Stands around an edit, behind what takes a story back to its places.
class VNKTreeFlow {
 public:
  explicit VNKTreeFlow(DKTLStory& story);
  /// Brings the edited text to its page, with all that makes room for it. False, with nothing changed, where somebody
  /// else has to: the text goes on elsewhere, or the page has no room for it.
  bool Show(int& error);

 private:
  bool canFlow() const;
  bool leave();
  std::optional<std::uint32_t> findGrown(const std::vector<VNKFlowMark>& now) const;
  void spaceNew(const VNKPageTree& tree);
  bool showOnPages(std::uint32_t grown, int& error);
  void placeLines(const VNKPageStrip& strip, const std::vector<DKPage*>& pages,
                  const std::vector<std::optional<std::size_t>>& things);
  std::uint32_t galleyOn(DKPage* page, std::uint32_t from);

  DKTLStory& story_;
  std::vector<VNKFlowMark> before_;
  bool flows_ = false, free_ = false;
};
