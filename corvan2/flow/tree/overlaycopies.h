// What has its place in the window of a browser is one thing, though each page shows it: who changes a menu on one page
// changes it on all of them.
#pragma once

#include <unordered_set>
#include <utility>
#include <vector>

#include "global/ichar.h"
#include "global/quad.h"

struct DKDict;
struct DKPage;
struct DKTLDamage;
struct DKVisual;

class VNKOverlayCopies {
 public:
  /// Asked before something changes at a text. Others than those have no copies, nor have new entries of a menu.
  VNKOverlayCopies(DKPage* page, Point at);
  bool Any() const { return !copies_.empty(); }
  /// The other pages get what the page has now. Returns 0 or an error code. `damage`: where they are to be drawn anew.
  int Follow(std::vector<DKTLDamage>* damage = nullptr) const;

 private:
  struct Twin {
    const DKVisual* own;
    DKVisual* copy;
    Rect box;  ///< as it was, and what it said
    istr letters;
  };
  struct Copy {
    DKPage* page;
    std::vector<Twin> twins;                      ///< in the order in which they are drawn
    std::unordered_set<const DKVisual*> remains;  ///< of the changed page: what has no place there
    Rect box;                                     ///< around all others
  };
  int follow(const Copy& copy) const;
  int followLinks(DKPage* page) const;

  DKPage* page_;
  std::vector<Copy> copies_;
  std::vector<std::pair<const DKDict*, Rect>> links_;
};
