// What has changed between two versions of a document.
#include <cstdio>

#include "corvan2/doc/compare/vnkcomparelooks.h"
#include "dkd/document/dkdoc.h"
#include "tests/driver/commands.h"

namespace {

// Looked up by row.kind, so the order has to follow the enum in VNKDifference.
constexpr const char* kKinds[] = {"changed", "moved", "look", "header", "contents", "pages", "appearance"};

// Puts brackets around the changed part, given by its beginning and length: "abcdef" with 2 and 3
// becomes "ab[cde]f". A length of 0 leaves "[]" at the place where the other side has more.
std::string describe(const VNKDifference::Side& side) {
  const istrview text = side.text;
  const auto [first, length] = side.changed;
  return std::to_string(side.page + 1) + '\t' +
         oneLine(istrtoUTF8(istr(text.substr(0, first)) + u'[' + istr(text.substr(first, length)) + u']' +
                            istr(text.substr(first + length))));
}

// FILE is the newer version and OTHER the older one. The older is read into pages[0] and so is the
// first side of every row; swapping them would turn new text into lost text.
int compare(DKDoc* doc, const Options&, const Words& words) {
  std::unique_ptr<DKDoc> other;
  if (const int error = dkDocOpen(words[1], {}, other)) return error;
  VNKComparedPages pages[2];
  pages[0].Read(other.get(), nullptr);
  pages[1].Read(doc, nullptr);
  // Looks through all words, so the options after OTHER may come in any order.
  const auto has = [&words](std::string_view word) {
    return std::find(words.begin(), words.end(), word) != words.end();
  };
  VNKComparison result;
  // Looks and text are two ways to fill the same result. Images and text both count for the looks
  // unless a word switches them off, and "nostyle" matters only to the other way.
  if (has("look")) {
    VNKDocLooks looks({!has("noimages"), !has("notext")});
    if (const int error = looks.Compare(other.get(), doc, pages, nullptr, 1, result)) return error;
    std::printf("average\t%.2f%%\n", looks.GetAverage());
  } else {
    result = vnkCompareText(pages[0].GetPages(), pages[1].GetPages(), !has("nostyle"));
  }
  for (const VNKDifference& row : result.differences) {
    // Rows about looks carry a share and areas in place of text, so they are not given to
    // describe().
    if (row.kind == VNKDifference::Appearance)
      std::printf("appearance\t%d\t%d\t%.2f%%\t%zu\n", row.sides[0].page + 1, row.sides[1].page + 1, row.percent,
                  row.sides[1].places.size());
    else
      std::printf("%s\t%s\t%s\n", kKinds[row.kind], describe(row.sides[0]).c_str(), describe(row.sides[1]).c_str());
  }
  return 0;
}

const DriverCommand kCompare(
    "compare FILE OTHER [look [noimages] [notext] | nostyle]\n"
    "         what is new in FILE: kind, and page and text of both; or how much pages differ, and in how many areas",
    2, 5, compare);

}  // namespace
