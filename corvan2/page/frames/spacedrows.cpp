#include "corvan2/page/frames/spacedrows.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/vnkpage.h"

namespace {

constexpr std::size_t kFewest = 3;

bool areBeside(const Rect& a, const Rect& b) {
  const double common = std::min(a.top, b.top) - std::max(a.bottom, b.bottom);
  return 2 * common > std::min(a.height(), b.height());
}

constexpr int kCells = 2;

// How much tells that the texts of a row are cells: `kCells` for what stands between two of them, or begins below or
// above one. Once something may end there by chance.
int findCells(const std::vector<Rect>& texts, const VNKSpacedRow& row, double far, const Rect& other) {
  const Rect &head = texts[row.first], &tail = texts[row.end - 1];
  if (areBeside(head, other)) {
    for (std::size_t i = row.first + 1; i < row.end; ++i)
      if (other.left > texts[i - 1].right - kVNKNear && other.left < texts[i].left - kVNKNear) return kCells;
    return 0;
  }
  if (other.bottom > head.top + far || other.top < head.bottom - far) return 0;
  bool ends = false;
  for (std::size_t i = row.first; i < row.end; ++i) {
    if (i > row.first && vnkIsNear(other.left, texts[i].left)) return kCells;
    ends |= i + 1 < row.end && vnkIsNear(other.right, texts[i].right);
  }
  // A title may begin with the first one, and stands over the middle one.
  const auto isInMiddle = [&other](const Rect& text) {
    return vnkIsNear(rectCentre(other).x, rectCentre(text).x) && !vnkIsNear(other.left, text.left);
  };
  return ends || isInMiddle(head) || isInMiddle(tail) ? 1 : 0;
}

}  // namespace

std::optional<VNKSpacedRow> vnkFindSpacedRow(const std::vector<Rect>& texts, std::size_t own, double size,
                                             const std::vector<Rect>& others) {
  constexpr double kLeast = 0.8, kMost = 6, kFar = 4;  // ems: between two, and to what may be a cell
  if (texts.size() < kFewest) return {};
  const auto gapBehind = [&texts](std::size_t i) { return texts[i + 1].left - texts[i].right; };
  double gap = HUGE_VAL;
  if (own > 0) gap = gapBehind(own - 1);
  if (own + 1 < texts.size()) gap = std::min(gap, gapBehind(own));
  if (gap < kLeast * size || gap > kMost * size) return {};
  VNKSpacedRow row{own, own + 1, gap};
  while (row.first > 0 && vnkIsNear(gapBehind(row.first - 1), gap)) --row.first;
  while (row.end < texts.size() && vnkIsNear(gapBehind(row.end - 1), gap)) ++row.end;
  if (row.end - row.first < kFewest) return {};
  int cells = 0;
  for (const Rect& other : others)
    if (cells += findCells(texts, row, kFar * size, other); cells >= kCells) return {};
  return row;
}

std::vector<bool> vnkPageFindSpacedLines(const VNKPage& page) {
  std::vector<bool> found(page.lines.size());
  std::vector<std::uint32_t> order(page.lines.size());
  std::iota(order.begin(), order.end(), 0U);
  const auto isBeside = [&](std::uint32_t a, std::uint32_t b) {
    return page.lines[a].turn == page.lines[b].turn && vnkIsNear(page.lines[a].base, page.lines[b].base);
  };
  const auto boxOf = [&](std::uint32_t i) {
    const VNKLine& line = page.lines[i];
    return Rect{line.top, line.left, line.bottom, line.right};
  };
  std::ranges::stable_sort(order, [&](std::uint32_t a, std::uint32_t b) {
    const VNKLine &one = page.lines[a], &other = page.lines[b];
    return one.turn != other.turn ? one.turn < other.turn : one.base > other.base;
  });
  std::vector<Rect> others;
  int turn = -1;
  for (std::size_t begin = 0, end = 0; begin < order.size(); begin = end) {
    while (end < order.size() && isBeside(order[begin], order[end])) ++end;
    if (end - begin < kFewest || page.lines[order[begin]].place.cell >= 0) continue;
    std::sort(order.begin() + static_cast<std::ptrdiff_t>(begin), order.begin() + static_cast<std::ptrdiff_t>(end),
              [&](std::uint32_t a, std::uint32_t b) { return page.lines[a].left < page.lines[b].left; });
    std::vector<Rect> texts;
    for (std::size_t i = begin; i < end; ++i) texts.push_back(boxOf(order[i]));
    if (const int own = page.lines[order[begin]].turn; own != turn) {
      turn = own;
      others.clear();
      for (std::uint32_t i = 0; i < page.lines.size(); ++i)
        if (page.lines[i].turn == turn) others.push_back(boxOf(i));
    }
    for (std::size_t i = 0; i < texts.size(); ++i)
      if (const auto row = vnkFindSpacedRow(texts, i, page.lines[order[begin]].size, others)) {
        for (std::size_t k = row->first; k < row->end; ++k) found[order[begin + k]] = true;
        i = row->end - 1;
      }
  }
  return found;
}
