/*
 * Keeps the editor's private dictionary in the catalogue, and in it a log with one entry for each
 * session that saved. The session's number is taken from the length of the log and then stays
 * fixed. The first save appends the entry; later ones find it through the document's cache and add
 * to its pages. These are stored as text counted from 1, and are read into numbers from 0, joined
 * and written back.
 */
#include "dkd/document/dkchanges.h"

#include <algorithm>
#include <charconv>
#include <set>

#include "dkd/document/dkpage.h"
#include "dkd/document/dksettings.h"
#include "dkd/object/dknames.h"
#include "global/vnkutils.h"

namespace {

const DKName kDovra = dkNameCreate("Dovra"), kChanges = dkNameCreate("Changes"), kUser = dkNameCreate("User"),
             kLimitLocking = dkNameCreate("LimitLocking");

constexpr std::size_t kLongestList = 103, kShownOfList = 96;
// Bounds what dkChangePagesRead makes of a text from a file: "1-999999999" would otherwise fill
// memory.
constexpr int kLargestPage = 1'000'000;

// The entry that this session of the document writes to, from its first save on.
struct ChangeEntry {
  DKRef ref = 0;
  std::uint16_t number = 0;
};

DKDict* sessionEntry(DKDoc* doc) {
  DKRef& ref = dkDocCache<ChangeEntry>(doc).ref;
  if (DKDict* entry = dkDocGetObj(doc, ref).asDict()) return entry;
  // The number has to be fixed before the entry is appended, or it would count itself: after two
  // entries this session is 3, not 4.
  dkDocGetChangeNumber(doc);
  DKArray* changes = dkDictMakeArray(dkDocGetPrivateDict(doc, true), kChanges);

  DKDict* entry = dkDictCreate(doc, doc->pool);
  // Later saves return above, so date and user stay those of the session's first save.
  dkDictPut(entry, DKN.ModDate, DKObj(dkStringCreate(doc->pool, pdDateNow())));
  dkDictPut(entry, kUser, DKObj(dkStringCreateText(doc->pool, utf8toistr(dkSettings().userName))));
  ref = dkDocAddObj(doc, DKObj(entry));
  dkArrayAppend(changes, DKObj::Ref(ref));
  return entry;
}

}  // namespace

DKDict* dkDocGetPrivateDict(DKDoc* doc, bool create) {
  return create ? dkDictMakeDict(doc->catalog, kDovra) : dkDictGetDict(doc->catalog, kDovra);
}

bool dkDocLockingAllowed(DKDoc* doc) {
  return !dkDictGet(dkDocGetPrivateDict(doc, false), kLimitLocking).asBool();
}

void dkDocSetLockingAllowed(DKDoc* doc, bool allowed) {
  // The key holds the opposite of the argument: allowing writes false.
  dkDictPut(dkDocGetPrivateDict(doc, true), kLimitLocking, DKObj(!allowed));
  dkDocSetModified(doc);
}

std::vector<DKChange> dkDocGetChanges(DKDoc* doc) {
  std::vector<DKChange> changes;
  const DKArray* entries = dkDictGetArray(dkDocGetPrivateDict(doc, false), kChanges);
  for (std::uint32_t i = 0; i < dkArrayGetCount(entries); ++i) {
    const DKDict* entry = dkArrayGet(entries, i).asDict();
    // Such an item is left out here but counted by dkDocGetChangeNumber, so a place in this list
    // need not match a session's number.
    if (!entry) continue;
    DKChange change;
    change.date = dkDictGet(entry, DKN.ModDate).asString();
    change.user = dkString2ichar(dkDictGet(entry, kUser).asString());
    if (change.user.empty()) change.user = u"(unknown)";
    change.pages = dkDictGet(entry, DKN.Pages).asString();
    changes.push_back(std::move(change));
  }
  return changes;
}

std::string dkChangeGetPages(const DKChange& change) {
  // A list of 103 characters is shown whole; one of 104 becomes 96 and the dots.
  return change.pages.size() > kLongestList ? change.pages.substr(0, kShownOfList) + "..." : change.pages;
}

std::uint16_t dkDocGetChangeNumber(DKDoc* doc) {
  std::uint16_t& number = dkDocCache<ChangeEntry>(doc).number;
  const DKArray* changes = dkDictGetArray(dkDocGetPrivateDict(doc, false), kChanges);
  // 0 means not yet set. The cap keeps the sum within 16 bits: 70000 entries give 65535, where a
  // plain cast would wrap round.
  if (!number) number = static_cast<std::uint16_t>(std::min<std::uint32_t>(dkArrayGetCount(changes), 0xFFFE) + 1);
  return number;
}

void dkDocAddChangeInfo(DKDoc* doc) {
  DKDict* entry = sessionEntry(doc);
  // Pages noted by earlier saves of this session are joined with the new ones, as the text is
  // replaced as a whole.
  const std::vector<int> earlier = dkChangePagesRead(dkDictGet(entry, DKN.Pages).asString());
  std::set<int> pages(earlier.begin(), earlier.end());
  for (std::size_t i = 0; i < doc->pages.size(); ++i) {
    if (dkPageSlotIsChanged(doc->pages[i])) pages.insert(static_cast<int>(i));
  }
  if (!pages.empty())
    dkDictPut(entry, DKN.Pages, DKObj(dkStringCreate(doc->pool, dkChangePagesWrite({pages.begin(), pages.end()}))));
}

// Whatever is no digit is skipped, so odd text does no more than yield fewer pages. "1,3-5,9"
// gives the ranges 1-1, 3-5 and 9-9, and so 0, 2, 3, 4, 8.
std::vector<int> dkChangePagesRead(std::string_view text) {
  std::vector<std::pair<int, int>> ranges;
  const char *at = text.data(), *const end = at + text.size();
  const auto number = [&](int otherwise) {
    int value = otherwise;
    // On overflow from_chars passes the digits but leaves the value alone, so `otherwise` stands:
    // a start too large yields no page, an end too large means up to the limit.
    at = std::from_chars(at, end, value).ptr;
    return value;
  };
  while (at != end) {
    if (!vnkIsDigit(*at)) {
      ++at;
      continue;
    }
    const int first = number(kLargestPage + 1);
    const bool isRange = at + 1 < end && *at == '-' && vnkIsDigit(at[1]);
    // Left in place, the dash would be read as a minus sign.
    if (isRange) ++at;
    ranges.emplace_back(first, isRange ? number(kLargestPage) : first);
  }
  std::sort(ranges.begin(), ranges.end());
  std::vector<int> pages;
  int next = 1;  // every page once, however often the text names it
  for (const auto& [first, last] : ranges) {
    // `next` doesn't go back, which needs the sorting above: for "3-5,4-6" the second range starts
    // at 6. Page 0 and a reversed range like "5-3" add nothing.
    for (next = std::max(next, first); next <= std::min(last, kLargestPage); ++next) pages.push_back(next - 1);
  }
  return pages;
}

// Joins neighbours into runs, which needs ascending numbers without repeats: 0, 2, 3, 4, 8 become
// "1,3-5,9", and 0, 1 become "1-2".
std::string dkChangePagesWrite(const std::vector<int>& pages) {
  std::string text;
  for (std::size_t i = 0; i < pages.size();) {
    std::size_t end = i + 1;
    while (end < pages.size() && pages[end] == pages[end - 1] + 1) ++end;
    if (!text.empty()) text += ',';
    text += std::to_string(pages[i] + 1);
    if (end - i > 1) text += "-" + std::to_string(pages[end - 1] + 1);
    i = end;
  }
  return text;
}
