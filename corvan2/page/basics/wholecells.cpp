#include "corvan2/page/basics/wholecells.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/vnkpage.h"
#include "dkd/document/dkdoc.h"
#include "dkd/document/dkpage.h"
#include "global/ichar.h"

namespace {

using Words = std::span<const VNKWord* const>;

struct Line {
  double base, left, right, size;
  double firstWord;  // its width
};

// In drawing order, which is from top to bottom within a cell. They end where more white follows than `most` ems.
std::vector<Line> findLines(Words words, double most = HUGE_VAL) {
  constexpr double kBlank = 0.15;  // ems; a word may be drawn in pieces
  std::vector<Line> lines;
  bool first = false;
  for (const VNKWord* word : words) {
    if (lines.empty() || !vnkIsInRow(lines.back().base, word->base, word->size) ||
        word->left > lines.back().right + most * word->size) {
      lines.push_back({word->base, word->left, word->right, word->size, word->right - word->left});
      first = true;
      continue;
    }
    Line& line = lines.back();
    first = first && word->left < line.right + kBlank * word->size;
    if (first) line.firstWord = word->right - line.left;
    line.left = std::min(line.left, word->left);
    line.right = std::max(line.right, word->right);
  }
  return lines;
}

// Whether each line ends where the first word of the next one had no room before `limit`.
bool breaksLines(const std::vector<Line>& lines, double limit) {
  constexpr double kBlank = 0.25;    // ems
  constexpr double kMostWhite = 16;  // points between the text of a cell and the next one
  return std::ranges::adjacent_find(lines, [limit](const Line& line, const Line& next) {
           return line.right + kBlank * line.size + next.firstWord < limit - kMostWhite;
         }) == lines.end();
}

bool isSameColumn(const Line& line, const Line& cell) {
  return vnkIsNear(line.left, cell.left) || vnkIsNear(line.right, cell.right) ||
         vnkIsNear(line.left + line.right, cell.left + cell.right);
}

}  // namespace

bool vnkPageHasWholeCells(const VNKPage& page) {
  return istristr(dkDocGetInfo(page.page->doc, "Producer"), u"office") != istr::npos;
}

bool vnkAreCellsOfRow(const VNKPage& page, Words words, std::size_t first, std::size_t next, std::size_t end) {
  constexpr double kApart = 0.7;              // ems between cells
  constexpr double kNext = 3, kLongest = 12;  // ems to the next row: from its longest cell, and from any
  const std::vector<Line> left = findLines(words.subspan(first, next - first)),
                          right = findLines(words.subspan(next, end - next));
  // The last cell reaches as far as the page's text may, which has as much white on either side.
  double begin = HUGE_VAL, edge = -HUGE_VAL;
  for (const VNKWord* word : words)
    begin = std::min<double>(begin, word->left), edge = std::max<double>(edge, word->right);
  edge = std::max(edge, page.page->cropBox.right + page.page->cropBox.left - begin);
  if (!breaksLines(left, right.front().left) && !breaksLines(right, edge)) return false;
  // How far above or below them the nearest line is that some others have in the column of a cell.
  const auto findWhite = [](const std::vector<Line>& others, const std::vector<Line>& cell, bool above) {
    double white = HUGE_VAL;
    for (const Line& line : others) {
      const double apart = above ? line.base - cell.front().base : cell.back().base - line.base;
      const auto isOwn = [&line](const Line& own) { return isSameColumn(line, own); };
      if (apart > 1 && apart < white && std::ranges::any_of(cell, isOwn)) white = apart;
    }
    return white;
  };
  const auto goesOn = [&](Words others, bool above) {
    const std::vector<Line> lines = findLines(others, kApart);
    const auto [nearest, other] = std::minmax({findWhite(lines, left, above), findWhite(lines, right, above)});
    return nearest < kNext * left.front().size && other < kLongest * left.front().size;
  };
  return goesOn(words.first(first), true) || goesOn(words.subspan(end), false);
}
