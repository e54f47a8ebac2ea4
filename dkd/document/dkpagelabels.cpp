/*
 * Turns the ranges of the catalogue's PageLabels into label texts, and keeps them right while
 * pages come, go and move. For a label, the range at or before the page is looked up,
 * labelFromEntry reads it, and dkPageLabelGetStr counts on from its first number. For page
 * changes, rangesOf copies the tree into a list, deletePages and insertPages shift the starts, and
 * storeRanges writes a new tree; a move is a deletion followed by an insertion. Deletions and
 * moves use the page count, so the pages must have changed before.
 */
#include "dkd/document/dkpagelabels.h"

#include <algorithm>

#include "dkd/document/dkdoc.h"
#include "dkd/document/dkpage.h"
#include "dkd/object/dknames.h"
#include "dkd/object/dknumtree.h"
#include "global/roman.h"
#include "global/vnkutils.h"

namespace {

const DKName kSt = dkNameCreate("St");
// Fits an int; sums that could go beyond it are made in 64 bits and cut to this.
constexpr std::int64_t kLargestNumber = 1'000'000'000;
// Without this limit, the number 1,000,000,000 would take over 38 million letters.
constexpr std::size_t kLongestNumber = 99;

DKPageLabel labelFromEntry(DKDoc* doc, const DKNumTreeEntry& entry) {
  const DKDict* dict = dkDocResolve(doc, entry.value).asDict();
  DKPageLabel label;
  label.start = static_cast<int>(std::clamp<std::int64_t>(entry.key, 0, kLargestNumber));
  label.first = static_cast<int>(std::clamp<std::int64_t>(dkDictGetInt(dict, kSt, 1), 1, kLargestNumber));
  label.prefix = dkString2ichar(dkDictGet(dict, DKN.P).asString());
  if (const DKName style = dkDictGetName(dict, DKN.S)) {
    const bool known = style->length == 1 && std::string_view("DRrAa").find(style->text[0]) != std::string_view::npos;
    label.style = known ? style->text[0] : 'D';
  }
  return label;
}

// A to Z, then AA to ZZ, AAA to ZZZ.
std::string alphaIndexStr(int number) {
  // 26 gives one letter, Z; 27 gives two, AA; 53 gives three, AAA. `number` has to be at least 1.
  const std::size_t letters = static_cast<std::size_t>(number - 1) / 26 + 1;
  return std::string(std::min(letters, kLongestNumber), static_cast<char>('A' + (number - 1) % 26));
}

// Larger numerals have letters of both cases, which would say something else in one.
istr romanStr(int number) {
  constexpr int kThousand = 1000;
  return istr(std::min(static_cast<std::size_t>(number / kThousand), kLongestNumber), u'm') +
         vnkRomanLabel(number % kThousand);
}

istr upperCase(istr text) {
  for (ichar& c : text) c = c < 128 ? static_cast<ichar>(vnkToUpper(static_cast<char>(c))) : c;
  return text;
}
istr lowerCase(istr text) {
  for (ichar& c : text) c = c < 128 ? static_cast<ichar>(vnkToLower(static_cast<char>(c))) : c;
  return text;
}

std::vector<DKNumTreeEntry> rangesOf(DKDoc* doc) {
  std::vector<DKNumTreeEntry> ranges = dkNumTreeRead(dkDictGetDict(doc->catalog, DKN.PageLabels));
  // dkDocLabelsMoved knows its range again by the address of the dictionary, which needs the
  // values resolved.
  for (DKNumTreeEntry& each : ranges) each.value = dkDocResolve(doc, each.value);
  return ranges;
}

// The first one has to begin with the first page.
void storeRanges(DKDoc* doc, std::vector<DKNumTreeEntry>& ranges) {
  dkDocSetModified(doc);
  if (ranges.empty()) return dkDictRemove(doc->catalog, DKN.PageLabels), void();
  ranges.front().key = 0;
  // Built anew, since starts that have moved would leave their old keys in the tree.
  DKDict* tree = dkDictCreate(doc, doc->pool);
  for (const DKNumTreeEntry& each : ranges) dkNumTreePut(tree, each.key, each.value);
  dkDictPut(doc->catalog, DKN.PageLabels, DKObj(tree));
}

// A range without pages goes; `left` pages remain.
void deletePages(std::vector<DKNumTreeEntry>& ranges, int first, int last, int left) {
  for (DKNumTreeEntry& each : ranges) {
    // Deleting pages 3 to 5 moves a start at 8 to 5, and one at 4 to 3; a start at 3 stays.
    if (each.key > first) each.key = std::max<std::int64_t>(first, each.key - (last - first + 1));
  }
  for (std::size_t i = 0; i < ranges.size();) {
    // Where several starts have met at one page, the last of them stays, as the earlier ones end
    // where they begin. A single range stays even without pages.
    const std::int64_t end = i + 1 < ranges.size() ? ranges[i + 1].key : left;
    if (ranges[i].key >= end && ranges.size() > 1)
      ranges.erase(ranges.begin() + static_cast<std::ptrdiff_t>(i));
    else
      ++i;
  }
}

// Where one range ends and the next one begins, pages belong to the first of them, or to `own` if that is one of them.
void insertPages(std::vector<DKNumTreeEntry>& ranges, int index, int count, const DKDict* own) {
  for (DKNumTreeEntry& each : ranges) {
    // With ranges at 0 and 5, two pages inserted at 5 move the second range to 7 and join the
    // first. If `own` is the second, it stays at 5 and takes them in. At 0 there is no range
    // before, so the first one takes them.
    if (each.key > index || (each.key == index && index > 0 && !(own && each.value.asDict() == own))) each.key += count;
  }
}

}  // namespace

istr dkPageLabelGetStr(const DKPageLabel& label, int index) {
  // A range that starts at index 4 with number 1 gives index 6 the number 3. An index before the
  // range can fall below 1, and gets the prefix alone.
  const int number =
      static_cast<int>(std::min<std::int64_t>(std::int64_t{label.first} + index - label.start, kLargestNumber));
  if (number < 1) return label.prefix;
  switch (label.style) {
    case 0:
      return label.prefix;
    case 'R':
      return label.prefix + upperCase(romanStr(number));
    case 'r':
      return label.prefix + romanStr(number);
    case 'A':
      return label.prefix + istrFromLatin1(alphaIndexStr(number));
    case 'a':
      return label.prefix + lowerCase(istrFromLatin1(alphaIndexStr(number)));
    default:
      return label.prefix + istrFromLatin1(std::to_string(number));
  }
}

istr dkDocGetPageLabel(DKDoc* doc, int index) {
  DKNumTreeEntry entry;
  if (!dkNumTreeFindLower(dkDictGetDict(doc->catalog, DKN.PageLabels), index, entry))
    return istrFromLatin1(std::to_string(index + 1));
  return dkPageLabelGetStr(labelFromEntry(doc, entry), index);
}

istr dkPageLabelAddPageNumber(istrview label, int pageNumber) {
  // Page 7 leaves "7a" as it is but turns "70" into "70 (7)", since another digit follows.
  const std::string number = std::to_string(pageNumber);
  // "7a" counts as 7.
  const bool same = label.starts_with(istrFromLatin1(number)) &&
                    (label.size() == number.size() || label[number.size()] < '0' || label[number.size()] > '9');
  return same ? istr(label) : istr(label) + u" (" + istrFromLatin1(number) + u")";
}

std::vector<DKPageLabel> dkDocGetPageLabels(DKDoc* doc) {
  std::vector<DKPageLabel> labels;
  for (const DKNumTreeEntry& entry : dkNumTreeRead(dkDictGetDict(doc->catalog, DKN.PageLabels)))
    labels.push_back(labelFromEntry(doc, entry));
  return labels;
}

void dkDocSetPageLabel(DKDoc* doc, const DKPageLabel& label) {
  DKDict* tree = dkDictGetDict(doc->catalog, DKN.PageLabels);
  // When the new label itself starts at 0, it takes the place of the plain range again below.
  if (!tree) {
    tree = dkDictCreate(doc, doc->pool);
    dkDictPut(doc->catalog, DKN.PageLabels, DKObj(tree));
    // The first range has to begin with the first page; those pages keep their plain numbers.
    DKDict* plain = dkDictCreate(doc, doc->pool);
    dkDictPut(plain, DKN.S, DKObj(DKN.D));
    dkNumTreePut(tree, 0, DKObj(plain));
  }
  DKDict* dict = dkDictCreate(doc, doc->pool);
  // Style 0 is stored by leaving S out, which labelFromEntry reads as prefix only.
  if (label.style) dkDictPut(dict, DKN.S, DKObj(dkNameCreate({&label.style, 1})));
  dkDictPut(dict, kSt, DKObj(std::max(label.first, 1)));
  if (!label.prefix.empty()) dkDictPut(dict, DKN.P, DKObj(dkStringCreateText(doc->pool, label.prefix)));
  dkNumTreePut(tree, label.start, DKObj(dict));
  dkDocSetModified(doc);
}

// Before another range the first pages get their plain numbers, so that the other one stays as it is.
void dkDocRemovePageLabel(DKDoc* doc, int start) {
  std::vector<DKNumTreeEntry> ranges = rangesOf(doc);
  // A single range may go even from page 0: the list is empty then, and storeRanges removes
  // PageLabels.
  if (start == 0 && ranges.size() > 1) return dkDocSetPageLabel(doc, {0, 'D', 1, {}});
  if (std::erase_if(ranges, [start](const DKNumTreeEntry& each) { return each.key == start; }))
    storeRanges(doc, ranges);
}

void dkDocLabelsInserted(DKDoc* doc, int index, int count) {
  std::vector<DKNumTreeEntry> ranges = rangesOf(doc);
  if (ranges.empty()) return;
  insertPages(ranges, index, count, nullptr);
  storeRanges(doc, ranges);
}

void dkDocLabelsDeleted(DKDoc* doc, int first, int last) {
  std::vector<DKNumTreeEntry> ranges = rangesOf(doc);
  if (ranges.empty()) return;
  deletePages(ranges, first, last, dkDocGetPageCount(doc));
  storeRanges(doc, ranges);
}

void dkDocLabelsMoved(DKDoc* doc, int first, int last, int target) {
  std::vector<DKNumTreeEntry> ranges = rangesOf(doc);
  if (ranges.empty()) return;
  const int count = last - first + 1;
  // Searched from the end, this is the range that the first moved page belongs to. Its dictionary
  // is remembered, not its place, as deletePages may erase entries of the list.
  const auto own = std::find_if(ranges.rbegin(), ranges.rend(), [=](const auto& each) { return each.key <= first; });
  const DKDict* range = own == ranges.rend() ? nullptr : own->value.asDict();
  deletePages(ranges, first, last, dkDocGetPageCount(doc) - count);
  // The index counts without the moved pages: moving pages 2 and 3 to target 6 inserts them at 4.
  insertPages(ranges, target > last ? target - count : target, count, range);
  storeRanges(doc, ranges);
}

void dkDocCopyPageLabels(DKDoc* doc, int index, const std::vector<DKPage*>& pages) {
  if (pages.empty()) return;
  DKDoc* source = pages[0]->doc;
  const std::vector<DKPageLabel> labels = dkDocGetPageLabels(source);
  if (labels.empty() && rangesOf(doc).empty()) return;
  const DKPageLabel plain{0, 'D', 1, {}};
  const DKPageLabel* last = nullptr;
  int before = -1;
  for (DKPage* page : pages) {
    const int number = dkDocFindPage(source, page->ref);
    const DKPageLabel* label = &plain;
    for (const DKPageLabel& each : labels)
      if (each.start <= number) label = &each;
    // From a source with plain numbers, the pages with indexes 4, 5 and 8 need two ranges,
    // beginning with 5 and 9. The first page starts one in any case, as `last` is nullptr.
    if (label != last || number != before + 1) {
      const int first =
          static_cast<int>(std::min<std::int64_t>(std::int64_t{label->first} + number - label->start, kLargestNumber));
      dkDocSetPageLabel(doc, {index, label->style, first, label->prefix});
    }
    last = label;
    before = number;
    ++index;
  }
}
