// A page as its author's program laid it out: one tree of cards, stacks and rows.
//
// Each thing goes into the smallest box that holds it. In a box, white bands part a stack and white strips part a row.
// White may run through by chance, such as between two lists beside each other: programs draw a page in the order of
// their own tree, so a group is a node only when its texts are drawn one behind the other. Browsers write that tree
// into the file, and then it is asked first.
#pragma once

#include <memory>
#include <unordered_map>
#include <unordered_set>

#include "corvan2/page/tree/pagenode.h"

struct DKDoc;
struct DKPage;

struct VNKPageTree {
  std::shared_ptr<const VNKNode> root;  ///< a card that is the paper; no kids on an empty page
  std::unordered_map<const DKVisual*, const VNKNode*> nodes;
  std::vector<Rect> fixed = {};  ///< what was left out of it
  DKMatrix turn = {};    ///< from the space in which people read the page, and in which its nodes are, to page space
  bool endless = false;  ///< what reaches beyond the foot of the page is cut there
  bool browser = false;  ///< its program is one
  bool goesOn = false;   ///< a browser has cut its page there: what begins at its head may have begun before
  const VNKNode* Find(const DKVisual* visual) const {
    const auto found = nodes.find(visual);
    return found == nodes.end() ? nullptr : found->second;
  }
};

/// From the space in which people read a page to page space.
DKMatrix vnkPageGetReadingTurn(const DKPage* page);
bool vnkIsTurnedAlike(const DKMatrix& a, const DKMatrix& b);
/// Browsers give boxes their white, let no text leave its box, and print no heads and feet. In other programs people
/// also make white of blank lines.
bool vnkDocIsFromBrowser(DKDoc* doc);
/// Whether it is a sheet of paper, if only a business card. White tells other things on stickers and tickets.
bool vnkPageIsSheet(const DKPage* page);

/// `without`: what has its place on the paper, whatever the text does.
VNKPageTree vnkPageMakeTree(DKPage* page, const std::unordered_set<const DKVisual*>& without = {});
