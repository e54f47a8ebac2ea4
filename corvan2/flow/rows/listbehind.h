// A numbered list may go on in another text: below a picture or a listing, or on the next page. When an edit changes
// its last number, those behind it count on from there.
#pragma once

#include <vector>

#include "corvan2/flow/state/knownstories.h"
#include "global/ichar.h"

struct DKTLDamage;
struct DKTLStory;

class VNKOpenItems {
 public:
  /// To be made before an edit.
  explicit VNKOpenItems(const DKTLStory& story);
  /// Behind it. Numbers stay where their page can't be edited. `damage` gets what has to be drawn anew.
  void CountOn(DKTLStory& story, std::vector<DKTLDamage>& damage, VNKChangeStory change) const;

 private:
  struct Item {
    int level;
    istr next;             ///< the label of the item behind it
    double text, inFrame;  ///< where its text begins
    double size;
  };
  struct Place {
    DKTLStory* story = nullptr;
    std::uint32_t para = 0;
  };
  static Place FindNext(const DKTLStory& story, const Item& item);

  std::vector<Item> items_;  ///< the last one of each level, the innermost first
};
