// The labels of list items follow their paragraphs: new items get one, numbers count on, and what is no item any more
// loses its own.
#pragma once

#include "dkd/edit/dksel.h"

/// Puts the labels of some paragraphs right, and those that count on from them. `end` is then behind the last one that
/// has changed, and the selection is where its characters are. Returns 0 or an error code.
int dkTLUpdateLabels(DKTLSelection& range, std::uint32_t first, std::uint32_t& end, const std::vector<bool>& own = {});
/// The drawn bullets of the list that is edited become letters, so that new items get one, too, and those that go take
/// theirs along. `joins`: a list that ends right above counts, too, as the selection is about to join it.
int dkTLTakeDrawnBullets(DKTLSelection& range, bool joins = false);
/// Whether its paragraphs are items of such a list.
bool dkTLHasDrawnBullets(const DKTLSelection& range);
/// Gives an item another label than its list would.
int dkTLSetLabel(DKTLSelection& range, std::uint32_t para, istrview label);
/// Which paragraphs from this one on have numbers that don't count on from the item before them, and so are to stay;
/// from the story's end on.
std::vector<bool> dkTLOwnNumbers(const DKTLStory& story, std::uint32_t first);

/// When the first items of a list go, the next one gets the number of the first.
class DKTLFirstNumber {
 public:
  /// Before the deletion.
  explicit DKTLFirstNumber(const DKTLSelection& going);
  /// Behind it. `end` is then behind the last paragraph that has changed, at least. Returns 0 or an error code.
  int Give(DKTLSelection& range, std::uint32_t& end, const std::vector<bool>& own) const;

 private:
  istr label_;
  std::size_t behind_ = 0;  ///< the next item and the paragraphs behind it
};

/// Whether the caret stands at the beginning of an item.
bool dkTLIsBehindLabel(const DKTLSelection& at);
/// Whether it stands in one that has only its label.
bool dkTLIsEmptyItem(const DKTLSelection& at);
