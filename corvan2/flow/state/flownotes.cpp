#include "corvan2/flow/state/flownotes.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <map>

#include "dkd/document/dklayoutinfo.h"
#include "dkd/document/dkpage.h"
#include "dkd/object/dknames.h"
#include "global/vnkerror.h"

namespace {

// `/VNKFlow <</ID 7 /Moved [left bottom right top x y ID ...] /Kept [number down kept ...] /Feet [left bottom ...]
// /Reached [...] /Added true>>`: pages name each other by numbers of their own, for they may be copied and moved.
// /Reached has a number for each foot. /Kept counts what has moved from 0 on. Earlier versions also broke lines anew
// for columns of another width, and noted that in /Anew.
const DKName kFlow = dkNameCreate("VNKFlow"), kMoved = dkNameCreate("Moved"), kKept = dkNameCreate("Kept"),
             kAnew = dkNameCreate("Anew"), kFeet = dkNameCreate("Feet"), kReached = dkNameCreate("Reached"),
             kAdded = dkNameCreate("Added");
constexpr std::uint32_t kNumbers = 7;
constexpr int kFarthest = 8;    // pages between a thing and its column
constexpr int kMostPages = 60;  // that hang together
constexpr double kDigits = 1e4;

DKDict* notesOf(DKDoc* doc, int index) {
  if (index < 0 || index >= dkDocGetPageCount(doc)) return nullptr;
  return dkDictGetDict(dkDocGetObj(doc, doc->pages[static_cast<std::size_t>(index)].ref).asDict(), kFlow);
}

// Mostly text has gone on, but it also comes back to pages before its own.
int findHome(DKDoc* doc, int index, std::int64_t id) {
  const auto is = [&](int i) {
    const DKDict* notes = notesOf(doc, i);
    return notes && dkDictGetInt(notes, DKN.ID) == id;
  };
  for (int i = index; i >= std::max(index - kFarthest, 0); --i)
    if (is(i)) return i;
  for (int i = index + 1; i <= index + kFarthest; ++i)
    if (is(i)) return i;
  return -1;
}

// Pages that hang together. `whole`: none of them is gone.
struct Span {
  int first, last;
  bool whole = true;
};

// The pages that something on this one belongs to.
Span findHomes(DKDoc* doc, int index) {
  Span span{index, index};
  const DKArray* moved = dkDictGetArray(notesOf(doc, index), kMoved);
  for (std::uint32_t i = kNumbers; i <= dkArrayGetCount(moved); i += kNumbers) {
    const int home = findHome(doc, index, dkArrayGet(moved, i - 1).asInt());
    span.whole &= home >= 0;
    if (home < 0) continue;
    span.first = std::min(span.first, home);
    span.last = std::max(span.last, home);
  }
  return span;
}

Span findTogether(DKDoc* doc, int own) {
  std::map<int, Span> known;
  Span span{own, own};
  for (bool grows = true; grows && span.last - span.first <= kMostPages;) {
    grows = false;
    const int end = std::min(span.last + kFarthest + 1, dkDocGetPageCount(doc));
    for (int i = std::max(span.first - kFarthest, 0); i < end; ++i) {
      auto homes = known.find(i);
      if (homes == known.end()) homes = known.emplace(i, findHomes(doc, i)).first;
      const Span& each = homes->second;
      if (each.last < span.first || each.first > span.last) continue;
      span.whole &= each.whole;
      grows |= each.first < span.first || each.last > span.last;
      span.first = std::min(span.first, each.first);
      span.last = std::max(span.last, each.last);
    }
  }
  return span;
}

std::int64_t idOf(DKPage* page) {
  DKDict* notes = dkDictGetDict(page->dict, kFlow);
  if (!notes) {
    notes = dkDictCreate(page->doc, page->doc->pool);
    dkDictPut(page->dict, kFlow, DKObj(notes));
  }
  if (!dkDictGetInt(notes, DKN.ID)) {
    dkDictPut(notes, DKN.ID, DKObj(dkDocNextGID(page->doc)));
    dkDocKeepGIDs(page->doc);
  }
  return dkDictGetInt(notes, DKN.ID);
}

}  // namespace

std::vector<DKPage*> vnkPageFindMovedTogether(DKPage* page) {
  DKDoc* doc = page->doc;
  const int own = dkDocFindPage(doc, page->ref);
  if (own < 0) return {};
  const Span span = findTogether(doc, own);
  if (!span.whole || span.last - span.first > kMostPages) return {};
  if (span.first == span.last && !dkDictGetArray(notesOf(doc, own), kMoved)) return {};
  std::vector<DKPage*> pages;
  for (int i = span.first; i <= span.last; ++i) pages.push_back(dkDocGetPage(doc, i));
  if (std::ranges::find(pages, nullptr) != pages.end()) return vnkErrorClear(), std::vector<DKPage*>();
  return pages;
}

std::vector<VNKMoved> vnkPageGetMoved(DKPage* page) {
  const int own = dkDocFindPage(page->doc, page->ref);
  const DKArray* stored = dkDictGetArray(notesOf(page->doc, own), kMoved);
  std::vector<VNKMoved> moved;
  if (dkDictGetArray(notesOf(page->doc, own), kAnew)) return moved;  // nobody brings such lines back any more
  for (std::uint32_t i = 0; i + kNumbers <= dkArrayGetCount(stored); i += kNumbers) {
    const auto number = [&](std::uint32_t at) { return dkArrayGet(stored, i + at).asReal(); };
    const int home = findHome(page->doc, own, dkArrayGet(stored, i + 6).asInt());
    moved.push_back({{number(3), number(0), number(1), number(2)}, {number(4), number(5)}, nullptr});
    if (home >= 0) moved.back().home = dkDocGetPage(page->doc, home);
    if (!moved.back().home) return vnkErrorClear(), std::vector<VNKMoved>();
  }
  const DKArray* kept = dkDictGetArray(notesOf(page->doc, own), kKept);
  for (std::uint32_t i = 0; i + 3 <= dkArrayGetCount(kept); i += 3) {
    const std::int64_t number = dkArrayGet(kept, i).asInt();
    if (number < 0 || number >= std::ssize(moved)) continue;
    moved[static_cast<std::size_t>(number)].down = dkArrayGet(kept, i + 1).asReal();
    moved[static_cast<std::size_t>(number)].kept = dkArrayGet(kept, i + 2).asReal();
  }
  return moved;
}

void vnkPageForgetMoved(DKPage* page) {
  DKDoc* doc = page->doc;
  const int own = dkDocFindPage(doc, page->ref);
  if (own < 0) return;
  const Span span = findTogether(doc, own);
  for (int i = span.first; i <= span.last; ++i) {
    if (DKDict* notes = notesOf(doc, i))
      for (const DKName name : {kMoved, kKept, kAnew, kFeet, kReached}) dkDictRemove(notes, name);
  }
}

bool vnkPageIsAdded(const DKPage* page) {
  return dkDictGet(dkDictGetDict(page->dict, kFlow), kAdded).asBool();
}

// Numbers that are the same are left alone, for changes are saved.
static void putNumbers(DKPage* page, DKDict* notes, DKName key, const std::vector<double>& numbers) {
  const DKArray* old = dkDictGetArray(notes, key);
  bool same = dkArrayGetCount(old) == numbers.size();
  for (std::uint32_t i = 0; same && i < numbers.size(); ++i) same = dkArrayGet(old, i).asReal() == numbers[i];
  if (same) return;
  if (numbers.empty()) return void(dkDictRemove(notes, key));
  DKArray* array = dkArrayCreate(page->doc, page->doc->pool, static_cast<std::uint32_t>(numbers.size()));
  for (const double number : numbers) {
    const auto whole = static_cast<std::int64_t>(number);
    dkArrayAppend(array, static_cast<double>(whole) == number ? DKObj(whole) : DKObj(number));
  }
  dkDictPut(notes, key, DKObj(array));
}

static double rounded(double number) {
  return std::round(number * kDigits) / kDigits;
}

void vnkPageNoteMoved(DKPage* page, const std::vector<VNKMoved>& moved, bool added) {
  DKDict* notes = dkDictGetDict(page->dict, kFlow);
  if (!notes && moved.empty() && !added) return;
  if (!notes) idOf(page), notes = dkDictGetDict(page->dict, kFlow);
  std::vector<double> numbers, kept;
  for (const VNKMoved& each : moved) {
    if (each.kept != 0)
      kept.insert(kept.end(), {static_cast<double>(&each - moved.data()), rounded(each.down), rounded(each.kept)});
    const Rect& box = each.box;
    for (const double number : {box.left, box.bottom, box.right, box.top, each.by.x, each.by.y})
      numbers.push_back(rounded(number));
    numbers.push_back(static_cast<double>(idOf(each.home)));
  }
  putNumbers(page, notes, kMoved, numbers);
  putNumbers(page, notes, kKept, kept);
  if (added != dkDictGet(notes, kAdded).asBool())
    added ? dkDictPut(notes, kAdded, DKObj(true)) : void(dkDictRemove(notes, kAdded));
}

std::vector<VNKFoot> vnkPageGetFeet(const DKPage* page) {
  const DKDict* notes = dkDictGetDict(page->dict, kFlow);
  const DKArray *stored = dkDictGetArray(notes, kFeet), *reached = dkDictGetArray(notes, kReached);
  std::vector<VNKFoot> feet;
  for (std::uint32_t i = 0; i + 2 <= dkArrayGetCount(stored); i += 2) {
    feet.push_back({dkArrayGet(stored, i).asReal(), dkArrayGet(stored, i + 1).asReal()});
    if (i / 2 < dkArrayGetCount(reached)) feet.back().reached = dkArrayGet(reached, i / 2).asReal();
  }
  return feet;
}

void vnkPageNoteFeet(DKPage* page, const std::vector<VNKFoot>& feet) {
  DKDict* notes = dkDictGetDict(page->dict, kFlow);
  if (!notes) return;
  std::vector<double> numbers, reached;
  for (const VNKFoot& each : feet) {
    numbers.insert(numbers.end(), {rounded(each.left), rounded(each.bottom)});
    reached.push_back(rounded(each.reached));
  }
  putNumbers(page, notes, kFeet, numbers);
  putNumbers(page, notes, kReached, reached);
}
