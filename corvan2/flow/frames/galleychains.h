// Where text goes on when a frame is full: from column to column and from page to page.
#pragma once

#include <functional>
#include <utility>

#include "corvan2/flow/frames/storysource.h"

/// The first or last frame of a page's main text, -1 for a page without: no headers, footnotes or notes at the side.
int vnkPageMainGalley(const VNKPage& page, bool last);

/// The frames of a page, those that text flows through on it together.
std::vector<VNKStoryChain> vnkPageFindChains(const std::shared_ptr<const VNKPage>& page);
/// The columns of a page that text flows through before and behind one of them, in their order.
std::pair<VNKStoryChain, VNKStoryChain> vnkPartGetColumns(const VNKStoryPart& part);

constexpr int kPagesFollowed = 8;  // in each direction, for the paragraphs of a story

/// Adds the frames of other pages that belong to the same story: paragraphs that began before, and text that goes on.
class VNKChainFollower {
 public:
  using Read = std::function<std::shared_ptr<const VNKPage>(DKPage*)>;
  VNKChainFollower(DKDoc* doc, Read read) : doc_(doc), read_(std::move(read)) {}

  VNKStoryEnds Find(VNKStoryChain& chain) const;
  void FindBehind(VNKStoryChain& chain, VNKStoryEnds& open) const;

 private:
  int pageOfLink(const VNKStoryPart& part, bool behind) const;
  bool findBeside(const VNKStoryChain& chain, bool behind, VNKStoryPart& part) const;
  bool addBefore(VNKStoryChain& chain, bool& open) const;
  bool addBehind(VNKStoryChain& chain, VNKStoryEnds& open, bool add) const;

  DKDoc* doc_;
  Read read_;
};
