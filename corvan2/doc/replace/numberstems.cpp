/*
 * Gives clause numbers a new stem by copying digits from numbers that have it already. findChanges
 * pairs each number with a donor before anything on the page is touched. vnkPageChangeStems then
 * looks up all letters concerned, copies and moves them, and removes the old digits last.
 */
#include "corvan2/doc/replace/numberstems.h"

#include <algorithm>
#include <vector>

#include "corvan2/doc/replace/markedplaces.h"
#include "corvan2/doc/replace/partletters.h"
#include "corvan2/page/basics/alike.h"
#include "dkd/document/dkpage.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvistransform.h"
#include "global/vnkerror.h"

namespace {

struct Change {
  // Both point into the caller's span, which has to stay as it is until the change is done.
  const DKPageText *number, *like;
  std::size_t old, anew;  ///< digits
};

bool beginsWith(const DKPageText& number, const istr& stem) {
  // "8" begins "8" and "8.1", but not "80.1".
  return number.text.starts_with(stem) && (number.text.size() == stem.size() || number.text[stem.size()] == u'.');
}

Rect boxOf(const DKPageText& number, std::size_t count) {
  Rect box = number.boxes.front();
  for (std::size_t i = 1; i < count; ++i) box = rectUnion(box, number.boxes[i]);
  return box;
}

// Only the first letters are compared, and both need an owner.
bool lookAlike(const DKPageText& a, const DKPageText& b) {
  return a.owners.front()->font == b.owners.front()->font &&
         vnkIsSameSize(a.boxes.front().height(), b.boxes.front().height());
}

// A line may also begin with a measure or a date: clauses count from 1.
int findChanges(std::span<const DKPageText> numbers, std::span<const VNKNumberStem> stems,
                std::vector<Change>& changes) {
  // "8.5" is taken for a clause only if some number of the page is "8.1" or begins with "8.1.".
  const auto hasClauses = [&numbers](const istr& stem) {
    return std::ranges::any_of(numbers, [&stem](const DKPageText& each) { return beginsWith(each, stem + u".1"); });
  };
  for (const DKPageText& number : numbers) {
    const auto stem = std::ranges::find_if(stems, [&](const VNKNumberStem& each) {
      // Something has to stand behind the dot: "8." itself is left alone.
      return number.text.size() > each.old.size() + 1 && beginsWith(number, each.old) && hasClauses(each.old);
    });
    if (stem == stems.end()) continue;
    const auto like = std::ranges::find_if(
        numbers, [&](const DKPageText& each) { return beginsWith(each, stem->anew) && lookAlike(each, number); });
    if (like == numbers.end()) return vnkErrorSet(VNK_NOT_IN_SCOPE, "The clauses have to count on, too");
    changes.push_back({&number, &*like, stem->old.size(), stem->anew.size()});
  }
  return 0;
}

}  // namespace

int vnkPageChangeStems(DKPage* page, std::span<const DKPageText> numbers, std::span<const VNKNumberStem> stems) {
  std::vector<Change> changes;
  if (const int error = findChanges(numbers, stems, changes)) return error;
  const auto part = [page](const DKPageText& number, std::size_t first, std::size_t end) {
    return vnkPagePartLetters(page, VNKMarkedPlaces(number, {first, end - first}));
  };
  std::vector<DKVisual*> gone;
  std::vector<std::vector<DKVisual*>> rests, digits;
  for (const Change& each : changes) {  // before there are copies at their places
    rests.push_back(part(*each.number, each.old, each.number->text.size()));
    digits.push_back(part(*each.like, 0, each.anew));
    for (DKVisual* old : part(*each.number, 0, each.old)) gone.push_back(old);
  }
  for (std::size_t i = 0; i < changes.size(); ++i) {
    const Change& change = changes[i];
    // Copies are laid with their lower left corner on that of the old digits.
    const Rect from = boxOf(*change.like, change.anew), to = boxOf(*change.number, change.old);
    std::vector<DKVisual*> copies;
    for (DKVisual* digit : digits[i])
      if (const int error = dkVisDuplicate(page, digit, copies.emplace_back())) return error;
    if (const int error =
            dkVisListTransform(page, copies, dkMatrixTranslation(to.left - from.left, to.bottom - from.bottom)))
      return error;
    // If "10" is 12 wide and "9" is 6, this is -6, and the rest of the number moves left to close
    // the gap.
    const double wider = from.width() - to.width();  // "10" becomes "9"
    if (vnkIsSamePlace(wider, 0)) continue;
    if (const int error = dkVisListTransform(page, rests[i], dkMatrixTranslation(wider, 0))) return error;
  }
  // Only now, as old digits may be donors, too: when 9 becomes 8 and 8 becomes 7, the "8" of "8.1"
  // is copied for "9.1" before it goes.
  for (DKVisual* each : gone)
    if (const int error = dkPageRemoveVisObject(page, each)) return error;
  return 0;
}
