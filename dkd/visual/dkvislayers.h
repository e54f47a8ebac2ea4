// The layers that page objects lie on.
//
// Marks tell which layers hold at a place. Images and forms may also lie on a layer by themselves. Objects keep all of
// them as a chain that they share, so a chain is only ever copied.
#pragma once

#include <unordered_map>
#include <vector>

#include "dkd/visual/dkvisual.h"
#include "global/vnkchain.h"

struct DKPage;

/// Puts objects onto a layer, or onto none for nullptr, in place of those that they were on; what is in a form or a
/// user's group goes with it. Other objects stay on their layers, and all stay in their order.
void dkVisListSetLayer(DKPage* page, const std::vector<DKVisual*>& objects, DKDict* layer);

/// Brings objects back onto their layers when it ends, wherever they were moved meanwhile. In a form they also lie on
/// those of the form.
class DKLayersKept {
 public:
  DKLayersKept(DKPage* page, const std::vector<DKVisual*>& objects);
  ~DKLayersKept();
  DKLayersKept(const DKLayersKept&) = delete;
  DKLayersKept& operator=(const DKLayersKept&) = delete;

 private:
  DKPage* page_;
  std::unordered_map<const DKVisual*, const DKLayerLink*> layers_;
};

// ---- For edits of the tree

/// Whether an image or a form lies on a layer by itself, which is then the first link of its chain.
bool dkVisHasOwnLayer(const DKVisual* visual);
/// The layers that hold where an object begins, and behind it.
const DKLayerLink* dkVisGetLayerBefore(DKDoc* doc, const DKVisual* visual);
const DKLayerLink* dkVisGetLayerBehind(const DKVisual* visual);

/// Replaces the outer part of chains.
class DKLayerMove {
 public:
  DKLayerMove(VNKChain& pool, const DKLayerLink* from, const DKLayerLink* to) : pool_(pool), to_(to) { Drop(from); }

  void Drop(const DKLayerLink* link) { moved_[link] = to_; }
  void Apply(DKVisual* visual);

 private:
  const DKLayerLink* get(const DKLayerLink* link);

  VNKChain& pool_;
  const DKLayerLink* to_;
  std::unordered_map<const DKLayerLink*, const DKLayerLink*> moved_;
};

/// A mark in the page's memory that is in no group yet.
DKMark* dkMarkCreate(DKPage* page, DKMark::Type type, const DKGState* gstate, const DKLayerLink* layer);
