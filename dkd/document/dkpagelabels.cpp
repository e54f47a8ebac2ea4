#include "dkd/document/dkpagelabels.h"

#include <algorithm>

#include "dkd/document/dkdoc.h"
#include "dkd/object/dknames.h"
#include "dkd/object/dknumtree.h"
#include "global/roman.h"
#include "global/vnkutils.h"

namespace {

const DKName kSt = dkNameCreate("St");
constexpr std::int64_t kLargestNumber = 1'000'000'000;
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
  const std::size_t letters = static_cast<std::size_t>(number - 1) / 26 + 1;
  return std::string(std::min(letters, kLongestNumber), static_cast<char>('A' + (number - 1) % 26));
}

istr upperCase(istr text) {
  for (ichar& c : text) c = c < 128 ? static_cast<ichar>(vnkToUpper(static_cast<char>(c))) : c;
  return text;
}
istr lowerCase(istr text) {
  for (ichar& c : text) c = c < 128 ? static_cast<ichar>(vnkToLower(static_cast<char>(c))) : c;
  return text;
}

}  // namespace

istr dkPageLabelGetStr(const DKPageLabel& label, int index) {
  const int number =
      static_cast<int>(std::min<std::int64_t>(std::int64_t{label.first} + index - label.start, kLargestNumber));
  if (number < 1) return label.prefix;
  switch (label.style) {
    case 0:
      return label.prefix;
    case 'R':
      return label.prefix + upperCase(vnkRomanLabel(number));
    case 'r':
      return label.prefix + lowerCase(vnkRomanLabel(number));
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
  if (!tree) {
    tree = dkDictCreate(doc, doc->pool);
    dkDictPut(doc->catalog, DKN.PageLabels, DKObj(tree));
    // The first range has to begin with the first page; those pages keep their plain numbers.
    DKDict* plain = dkDictCreate(doc, doc->pool);
    dkDictPut(plain, DKN.S, DKObj(DKN.D));
    dkNumTreePut(tree, 0, DKObj(plain));
  }
  DKDict* dict = dkDictCreate(doc, doc->pool);
  if (label.style) dkDictPut(dict, DKN.S, DKObj(dkNameCreate({&label.style, 1})));
  dkDictPut(dict, kSt, DKObj(std::max(label.first, 1)));
  if (!label.prefix.empty()) dkDictPut(dict, DKN.P, DKObj(dkStringCreateText(doc->pool, label.prefix)));
  dkNumTreePut(tree, label.start, DKObj(dict));
  dkDocSetModified(doc);
}

void dkDocRemovePageLabel(DKDoc* doc, int start) {
  DKDict* tree = dkDictGetDict(doc->catalog, DKN.PageLabels);
  if (!tree || !dkNumTreeRemove(tree, start)) return;
  if (dkNumTreeRead(tree).empty()) dkDictRemove(doc->catalog, DKN.PageLabels);
  dkDocSetModified(doc);
}
