#include "corvan2/doc/replace/deletetrial.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <memory>
#include <optional>
#include <tuple>
#include <vector>

#include "corvan2/doc/replace/markedplaces.h"
#include "corvan2/flow/net/pageguard.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/textbands.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/markedtext.h"
#include "corvan2/page/readpage.h"
#include "corvan2/page/vnkpagetext.h"
#include "dkd/document/dkdocstates.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"

namespace {

struct Entry {
  istr text;
  double left, right, base, size;
  bool value;
  bool marked;
};

// What a page says line by line.
struct PageRest {
  std::vector<Entry> entries;
  std::map<ichar, int> letters;  ///< that aren't marked
  bool partly = false;           ///< something of a line is marked

  explicit PageRest(DKPage* page, const VNKMarkedPlaces* marked = nullptr) {
    const std::shared_ptr<const VNKPage> read = vnkPageRead(page);
    const std::vector<DKPageText> texts = vnkPageGetLineTexts(*read);
    for (std::size_t i = 0; i < texts.size(); ++i) {
      const DKPageText& text = texts[i];
      std::size_t in = 0, out = 0;
      for (std::size_t at = 0; at < text.text.size(); ++at) {
        if (text.text[at] == u' ' || !text.owners[at]) continue;
        const bool goes = marked && marked->Have(text.boxes[at]);
        ++(goes ? in : out);
        if (!goes && vnkIsAlpha(char32_t{text.text[at]})) ++letters[text.text[at]];
      }
      partly |= in > 0 && out > 0;
      const VNKLine& line = read->lines[i];
      if (in + out == 0 || !dkMatrixIsIdentity(read->turns[line.turn])) continue;
      entries.push_back({text.text, line.left, line.right, line.base, line.size,
                         vnkIsNumber(text.text) || vnkIsValue(text.text), in > 0});
    }
  }

  // Texts beside each other and nothing above or below them.
  bool IsRowMarked() const {
    const Entry* first = nullptr;
    int count = 0;
    for (const Entry& each : entries) {
      if (!each.marked) continue;
      if (!first) first = &each;
      if (!vnkIsAligned(each.base, first->base, first->size)) return false;
      ++count;
    }
    return count > 1;
  }

  const Entry* FindBelow(const Entry& entry) const {
    const Entry* below = nullptr;
    for (const Entry& each : entries)
      if (each.base < entry.base - kVNKInRow * entry.size && each.left < entry.right && each.right > entry.left &&
          (!below || each.base > below->base))
        below = &each;
    return below;
  }

  // What stands next to an entry at its height, at either side.
  std::vector<const Entry*> FindBeside(const Entry& entry) const {
    const Entry *left = nullptr, *right = nullptr;
    for (const Entry& each : entries) {
      if (&each == &entry || each.marked || !vnkIsAligned(each.base, entry.base, entry.size)) continue;
      if (each.left < entry.left && (!left || each.left > left->left)) left = &each;
      if (each.left > entry.left && (!right || each.left < right->left)) right = &each;
    }
    std::vector<const Entry*> beside;
    for (const Entry* each : {left, right})
      if (each) beside.push_back(each);
    return beside;
  }
};

// Lists beside each other may move apart, so one of the two sides is enough. `all`: so do other texts than values.
bool areValuesInPlace(const PageRest& before, const PageRest& after, bool all) {
  const auto hasPair = [&after](const Entry& value, const Entry& name) {
    return std::ranges::any_of(after.entries, [&](const Entry& each) {
      return each.text == value.text && std::ranges::any_of(after.FindBeside(each), [&name](const Entry* other) {
               return other->text == name.text;
             });
    });
  };
  return std::ranges::all_of(before.entries, [&](const Entry& each) {
    if (!(all || each.value) || each.marked) return true;
    const std::vector<const Entry*> beside = before.FindBeside(each);
    return beside.empty() || std::ranges::any_of(beside, [&](const Entry* name) { return hasPair(each, *name); });
  });
}

// Whether lines below each other have come nearer, as they do when only one of them goes up.
bool areLinesApart(const PageRest& before, const PageRest& after) {
  constexpr double kMostLines = 3;  // from one to the next; titles stand farther away
  constexpr double kNearer = 0.75;
  return std::ranges::all_of(before.entries, [&](const Entry& each) {
    const Entry* below = before.FindBelow(each);
    double way = below && !each.marked && !below->marked ? each.base - below->base : HUGE_VAL;
    if (way > kMostLines * each.size) return true;
    // A row between them goes, in which their column is empty.
    double above = HUGE_VAL, behind = HUGE_VAL;
    for (const Entry& gone : before.entries)
      if (gone.marked && gone.base < each.base && gone.base > below->base) {
        above = std::min(above, each.base - gone.base);
        behind = std::min(behind, gone.base - below->base);
      }
    if (above < HUGE_VAL) way = std::max(above, behind);
    bool known = false;
    for (const Entry& now : after.entries) {
      if (now.text != each.text) continue;
      const Entry* next = after.FindBelow(now);
      if (!next || next->text != below->text) continue;
      if (now.base - next->base > kNearer * way) return true;
      known = true;
    }
    return !known;
  });
}

// Whether something came up to where marked lines stood: the white there is no more than it was above or below them.
bool isClosedUp(const PageRest& before, const PageRest& after) {
  constexpr double kMore = 0.7;  // ems
  const auto isMarked = [](const Entry& each) { return each.marked; };
  const auto first = std::ranges::find_if(before.entries, isMarked);
  if (first == before.entries.end()) return true;
  Entry column = *first;  // all marked lines as one
  double last = first->base;
  for (const Entry& each : before.entries) {
    if (!each.marked) continue;
    column.base = std::max(column.base, each.base);
    column.left = std::min(column.left, each.left);
    column.right = std::max(column.right, each.right);
    last = std::min(last, each.base);
  }
  const Entry *above = nullptr, *below = nullptr;
  for (const Entry& each : before.entries) {
    if (each.marked || each.right < column.left || each.left > column.right) continue;
    if (each.base > column.base && (!above || each.base < above->base)) above = &each;
    if (each.base < last && (!below || each.base > below->base)) below = &each;
  }
  if (!above || !below) return true;
  const double white = std::max(above->base - column.base, last - below->base) + kMore * column.size;
  // Marks such as "V" stand at several lines.
  const auto findNow = [&after](const Entry& entry, double limit) {
    const Entry* found = nullptr;
    for (const Entry& each : after.entries)
      if (each.text == entry.text && each.base < limit && (!found || each.base > found->base)) found = &each;
    return found;
  };
  const Entry* upper = findNow(*above, above->base + kVNKNear);
  if (!upper || !findNow(*below, upper->base)) return true;
  // What came up may be that, or text from the next column or page, above a footnote that stayed.
  return std::ranges::any_of(after.entries, [&](const Entry& each) {
    const double way = upper->base - each.base;
    return way > kVNKInRow * upper->size && way < white && each.left < column.right && each.right > column.left;
  });
}

bool areLettersThere(const PageRest& before, const PageRest& after) {
  return std::ranges::all_of(before.letters, [&after](const auto& each) {
    const auto found = after.letters.find(each.first);
    return found != after.letters.end() && found->second >= each.second;
  });
}

// A text as a copy of its page has it: what was marked may be in another order than the one in which that is read.
// Nothing where the copy says something else.
std::optional<DKPageText> findInCopy(DKPage* copy, const DKPageText& text) {
  const auto getPlace = [](const DKPageText& of, std::size_t i) {
    return std::tuple(of.text[i], of.boxes[i].left, of.boxes[i].bottom);
  };
  const auto isSame = [&](const DKPageText& other) {  // cells may say the same
    if (other.text != text.text) return false;
    for (std::size_t i = 0; i < text.text.size(); ++i)
      if (text.owners[i] && getPlace(other, i) != getPlace(text, i)) return false;
    return true;
  };
  const DKPageText read = vnkPageGetMarkedText(copy);
  if (isSame(read)) return read;
  if (DKPageText found = vnkPageGetText(copy); isSame(found)) return found;
  std::multimap<std::tuple<ichar, double, double>, DKText*> owners;
  for (std::size_t i = 0; i < read.text.size(); ++i)
    if (read.owners[i]) owners.emplace(getPlace(read, i), read.owners[i]);
  DKPageText same = text;
  for (std::size_t i = 0; i < same.text.size(); ++i) {
    if (!same.owners[i]) continue;
    const auto found = owners.find(getPlace(same, i));
    if (found == owners.end()) return std::nullopt;
    same.owners[i] = found->second;
    owners.erase(found);
  }
  return same;
}

std::unique_ptr<DKDoc> copyDoc(DKDoc* doc) {
  DKDocStates states(doc);
  return states.Add(doc) ? nullptr : states.Take();
}

}  // namespace

VNKDeletion vnkTryDeletion(DKPage* page, const DKPageText& text, const DKTextRange& range, const VNKTakeText& take) {
  const VNKErrorGuard guard;
  const VNKMarkedPlaces marked(text, range);
  const PageRest before(page, &marked);
  if (before.partly) return VNKDeletion::Sound;
  const std::unique_ptr<DKDoc> copy = copyDoc(page->doc);
  DKPage* tried = copy ? dkDocGetPage(copy.get(), dkDocFindPage(page->doc, page->ref)) : nullptr;
  if (!tried) return VNKDeletion::Failed;
  const std::optional<DKPageText> same = findInCopy(tried, text);
  if (!same) return VNKDeletion::Failed;
  const VNKHarm harm = vnkPageCountHarm(tried);
  if (const int error = take(tried, *same, range))
    return error == VNK_NOT_IN_SCOPE ? VNKDeletion::Failed : VNKDeletion::Refused;
  const PageRest after(tried);
  const VNKHarm now = vnkPageCountHarm(tried);
  constexpr int kPressed = 3;  // letters that may come near others
  const bool apart = areValuesInPlace(before, after, before.IsRowMarked()) && areLinesApart(before, after);
  if (!areLettersThere(before, after) || !apart || now.lying > harm.lying + 1 || now.hidden > harm.hidden ||
      now.pressed > harm.pressed + kPressed || now.crossed > harm.crossed + 1 || now.unseen > harm.unseen + 1)
    return VNKDeletion::Harmful;
  return isClosedUp(before, after) ? VNKDeletion::Sound : VNKDeletion::LeavesHole;
}
