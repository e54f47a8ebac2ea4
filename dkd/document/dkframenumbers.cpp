/*
 * Moves the frame numbers of copied pages above those that the document has taken. A first pass
 * over all pages finds the greatest number, a second adds one common shift, so links between the
 * pages still match. Each page also keeps the sum of its shifts for its content, and the range
 * used is reserved at the end.
 */
#include "dkd/document/dkframenumbers.h"

#include <algorithm>
#include <initializer_list>

#include "dkd/document/dkchanges.h"
#include "dkd/document/dkdoc.h"
#include "dkd/document/dklayoutinfo.h"
#include "dkd/object/dknames.h"

namespace {

constexpr std::int64_t kMost = 1'000'000'000;  // numbers keep 32 bits, whatever a file says

const DKName kShift = dkNameCreate("GIDShift"), kNumbers = dkNameCreate("GIDArray"),
             kEmptyFrames = dkNameCreate("EmptyFrames"), kStory = dkNameCreate("Story"), kNext = dkNameCreate("NextID"),
             kGreatest = dkNameCreate("MaxGID");

bool isSound(const DKObj& number) {
  return number.type == DKType::Int && number.integer >= -kMost && number.integer <= kMost;
}

// Calls `each(DKObj&)` for all numbers in the dictionary of a page.
template <class Each>
void forEachNumber(DKDict* page, const Each& each) {
  if (DKArray* numbers = dkDictGetArray(page, kNumbers)) {
    for (std::uint32_t i = 0; i < numbers->count; ++i)
      if (isSound(numbers->items[i])) each(numbers->items[i]);
  }
  DKArray* frames = dkDictGetArray(page, kEmptyFrames);
  for (std::uint32_t i = 0; i < dkArrayGetCount(frames); ++i) {
    DKDict* frame = dkArrayGet(frames, i).asDict();
    for (const DKName key : {DKN.ID, kStory, kNext}) {
      DKObj number = dkDictGet(frame, key);
      if (!isSound(number)) continue;
      // The number is a copy here, unlike the array items above, so it has to be put back.
      each(number);
      dkDictPut(frame, key, number);
    }
  }
}

}  // namespace

void dkDocRenumberFrames(DKDoc* doc, DKDoc* source, std::span<const DKRef> pages) {
  std::int64_t greatest = dkDictGetInt(dkDocGetPrivateDict(source, false), kGreatest);
  bool any = false;
  for (const DKRef page : pages) {
    forEachNumber(dkDocGetObj(doc, page).asDict(), [&](const DKObj& number) {
      greatest = std::max(greatest, std::abs(number.integer));
      any = true;
    });
  }
  if (!any) return;
  // If the next free number is 41, the shift is 40: 1 becomes 41 and -3 becomes -43, as the sign
  // is kept. With 5 as the greatest, numbers up to 45 are reserved.
  const std::int64_t shift = dkDocNextGID(doc) - 1;
  greatest = std::clamp<std::int64_t>(greatest, 0, kMost);
  if (shift + greatest > kMost) return;  // pages that are read later tell by themselves what is taken
  for (const DKRef ref : pages) {
    DKDict* page = dkDocGetObj(doc, ref).asDict();
    forEachNumber(page, [shift](DKObj& number) { number.integer += number.integer < 0 ? -shift : shift; });
    // Adds to an earlier shift, as the content may still have its first numbers: 10 and then 40
    // give 50.
    if (shift > 0 && dkPageHasFrames(page)) dkDictPut(page, kShift, DKObj(dkPageGetFrameShift(page) + shift));
  }
  dkDocReserveGID(doc, shift + greatest);
  dkDocKeepGIDs(doc);
}

std::int64_t dkPageGetFrameShift(const DKDict* page) {
  return std::clamp<std::int64_t>(dkDictGetInt(page, kShift), 0, kMost);
}

void dkPageForgetFrameShift(DKDict* page) {
  dkDictRemove(page, kShift);
}
