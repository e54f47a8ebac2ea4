/*
 * Derives the footnote settings from the numbers that the marks in the text show. The marks are
 * first gathered in the order of the items, then tested for one unbroken count, and only if that
 * fails for a count that restarts on each page.
 */
#include "talvek3/writers/docxnotes.h"

#include <algorithm>
#include <cstdint>
#include <vector>

#include "corvan2/doc/items/ditem.h"
#include "global/ichartype.h"

namespace {

struct Mark {
  int page;
  std::int64_t number;
};

// Those that count, in the order of the text.
std::vector<Mark> findMarks(const VNKContent& content) {
  constexpr std::size_t kDigits = 5;
  std::vector<Mark> marks;
  for (const DItem& item : content.items) {
    const auto* para = std::get_if<ParaInfo>(&item.what);
    for (std::size_t i = 0; para && i < para->runs.size(); ++i) {
      const TextRun& run = para->runs[i];
      // Marks that aren't plain numbers, such as stars, are left out, so the numbers around them
      // count as neighbours.
      if (run.note < 0 || run.text.size() > kDigits || !vnkAreDigits(run.text)) continue;
      std::int64_t number = 0;
      for (const ichar digit : run.text) number = 10 * number + (digit - u'0');
      marks.push_back({item.page, number});
    }
  }
  return marks;
}

}  // namespace

std::string docxWriteNoteNumbers(const VNKContent& content) {
  const std::vector<Mark> marks = findMarks(content);
  if (marks.empty()) return {};
  const auto goesOn = [](const Mark& mark, const Mark& next) { return next.number == mark.number + 1; };
  const auto breaks = std::ranges::adjacent_find(marks, [&](const Mark& a, const Mark& b) { return !goesOn(a, b); });
  const std::int64_t first = marks.front().number;
  if (breaks == marks.end())  // a chapter goes on with the numbers of those before it
    return first > 1 ? "<w:footnotePr><w:numStart w:val=\"" + std::to_string(first) + "\"/></w:footnotePr>"
                     : std::string();
  // 1, 2 on one page and 1 on the next restart; 1, 2, 4 on one page fit neither pattern and get no
  // setting.
  const bool anew = first == 1 && std::ranges::adjacent_find(marks, [&](const Mark& a, const Mark& b) {
                                    return a.page == b.page ? !goesOn(a, b) : b.number != 1;
                                  }) == marks.end();
  return anew ? "<w:footnotePr><w:numRestart w:val=\"eachPage\"/></w:footnotePr>" : "";
}
