// Several stories of a page change, one after the other: a new font, another size, a word everywhere.
//
// How the page was read before the first one tells for all of them what stands on it, so it isn't read again for each.
#pragma once

#include <memory>

struct DKDoc;
struct DKPage;
struct VNKPage;
struct VNKSurroundings;

/// They change within its block.
class VNKFlowTogether {
 public:
  explicit VNKFlowTogether(DKDoc* doc);
  ~VNKFlowTogether();
  VNKFlowTogether(const VNKFlowTogether&) = delete;
  VNKFlowTogether& operator=(const VNKFlowTogether&) = delete;

 private:
  DKDoc* doc_;
};

/// What stands on a page, and what it has in common with those around it: as it is, or was before the first story
/// changed.
std::shared_ptr<const VNKPage> vnkFlowReadPage(DKPage* page);
std::shared_ptr<const VNKSurroundings> vnkFlowLookAround(DKPage* page);
