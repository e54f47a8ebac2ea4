// A numbered list may go on in another text: below a picture or a listing, or on the next page. When an edit changes
// its last number, those behind it count on from there. So do the clauses of contracts, "6.3" behind "6.2".
#pragma once

#include <cstdint>
#include <vector>

#include "corvan2/flow/state/knownstories.h"
#include "dkd/edit/dksel.h"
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
  struct Clause {
    std::vector<int> number;  ///< as dkTLFindLastClause tells it
    std::uint32_t para = 0;
    double left = 0, inFrame = 0;  ///< where it begins
    double size = 0;
  };
  static Clause FindClause(const DKTLStory& story);
  static void CountClausesOn(const DKTLStory& story, const Clause& old, const Clause& now,
                             std::vector<DKTLDamage>& damage, VNKChangeStory change);
  bool WasTyped(const DKTLStory& story, const VNKOpenItems& now) const;

  std::vector<Item> items_;  ///< the last one of each level, the innermost first
  Clause clause_;
  std::size_t paras_, numbers_ = 0;  ///< so many paragraphs had the text, and so many of the last ones were clauses
};
