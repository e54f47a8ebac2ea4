// Frames of pages become a story: lines as they stand, and what ends each of them.
#pragma once

#include <deque>
#include <memory>

#include "corvan2/page/basics/vnkpage.h"
#include "dkd/layout/dkgalleyio.h"
#include "dkd/layout/dktlstory.h"

/// A frame on its page.
struct VNKStoryPart {
  std::shared_ptr<const VNKPage> page;
  std::uint32_t galley;
  bool continues = false;  ///< its first paragraph began in the part before
  const VNKGalley& get() const { return page->galleys[galley]; }
  const DKTextFrame* frame() const { return get().frame; }
  /// The frame behind it or before it, where the file names one; else 0.
  std::int64_t link(bool behind) const { return !frame() ? 0 : behind ? frame()->next : frame()->previous; }
};
/// In the order in which text flows through them.
using VNKStoryChain = std::deque<VNKStoryPart>;

/// Where the text of a chain goes on though the story ends.
struct VNKStoryEnds {
  bool before = true, behind = true;  ///< text may go on there, though it doesn't belong to the story
  bool para = false;                  ///< its last paragraph does
};

/// Notes the frames with the texts: who has read their pages tells that by vnkPageKeepReading. Returns 0 or an error
/// code.
int vnkChainMakeStory(const VNKStoryChain& chain, const VNKStoryEnds& open, DKTLStory& story);
