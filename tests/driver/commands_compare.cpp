// What has changed between two versions of a document.
#include <cstdio>

#include "corvan2/doc/comparedpages.h"
#include "corvan2/doc/vnkcompare.h"
#include "dkd/document/dkdoc.h"
#include "tests/driver/commands.h"

namespace {

constexpr const char* kKinds[] = {"changed", "moved", "look", "header", "contents", "pages", "appearance"};

std::string describe(const VNKDifference::Side& side) {
  const istrview text = side.text;
  const auto [first, length] = side.changed;
  return std::to_string(side.page + 1) + '\t' +
         oneLine(istrtoUTF8(istr(text.substr(0, first)) + u'[' + istr(text.substr(first, length)) + u']' +
                            istr(text.substr(first + length))));
}

int compare(DKDoc* doc, const Options&, const Words& words) {
  std::unique_ptr<DKDoc> other;
  if (const int error = dkDocOpen(words[1], {}, other)) return error;
  VNKComparedPages pages[2];
  pages[0].Read(other.get(), nullptr);
  pages[1].Read(doc, nullptr);
  const VNKComparison result =
      vnkCompareText(pages[0].GetPages(), pages[1].GetPages(), words.size() < 3 || words[2] != "nostyle");
  for (const VNKDifference& row : result.differences)
    std::printf("%s\t%s\t%s\n", kKinds[row.kind], describe(row.sides[0]).c_str(), describe(row.sides[1]).c_str());
  return 0;
}

const DriverCommand kCompare(
    "compare FILE OTHER [nostyle]\n"
    "         what is new in FILE: kind, and page and text of both",
    2, 3, compare);

}  // namespace
