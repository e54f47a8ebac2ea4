// What has its place on the paper, whatever the text does: heads, feet, and what lies behind all of it.
#pragma once

#include <optional>
#include <span>
#include <unordered_set>

#include "corvan2/page/tree/pagetree.h"

struct DKPage;

/// Whether a text says the same on two pages, at one place. Numbers may differ.
bool vnkTextIsOnBothPages(const VNKNode& text, const VNKNode& other);
/// What stands at one place on two pages: heads, feet, and what lies behind all text. `edited`: the lines of a frame
/// that may say more on its page than on the other one.
std::unordered_set<const DKVisual*> vnkTreeFindSame(const VNKPageTree& page, const VNKPageTree& other,
                                                    const std::unordered_set<const DKVisual*>& edited = {});
/// The same by all that tells it. `others`: the pages before and behind it.
std::unordered_set<const DKVisual*> vnkPageFindFixed(DKPage* page, const VNKPageTree& tree,
                                                     std::span<const VNKPageTree* const> others,
                                                     const std::unordered_set<const DKVisual*>& edited = {});
/// Adds what has its place on the page before, and stands there here, too. Pages that were made for text that goes on
/// have the whole head of that one, whose number may be the same.
void vnkTreeAddKnown(const VNKPageTree& page, std::unordered_set<const DKVisual*>& fixed, const VNKPageTree& before,
                     const std::unordered_set<const DKVisual*>& known);
/// Adds the rest of the first row where some of it is a head: a logo and a name beside the title that each page has.
void vnkTreeAddFirstRow(const VNKPageTree& page, std::unordered_set<const DKVisual*>& fixed);
/// Adds the head of a table that goes on there, when the page has it again. Returns where it ends then.
std::optional<double> vnkTreeAddTableHead(DKPage* page, const VNKPageTree& tree,
                                          std::unordered_set<const DKVisual*>& fixed, const VNKPageTree& before);
/// How high what stands at the foot of a page reaches.
double vnkTreeFindFeetTop(const VNKPageTree& tree, const std::unordered_set<const DKVisual*>& fixed);

/// The tree of a page by itself, without that.
struct VNKLonePage {
  VNKPageTree tree;
  double feetTop;
};
VNKLonePage vnkPageReadAlone(DKPage* page);
