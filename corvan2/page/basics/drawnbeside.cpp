#include "corvan2/page/basics/drawnbeside.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/textbands.h"
#include "corvan2/page/basics/vnkpage.h"
#include "dkd/document/dkdoc.h"
#include "dkd/document/dkpage.h"
#include "global/ichartype.h"

namespace {

using Words = std::span<const VNKWord* const>;

struct Row {
  double base, left, right, size;
  std::size_t first;  // word that was drawn
  istr text;
};

// From top to bottom.
std::vector<Row> findRows(const VNKPage& page, Words words, std::size_t begin, std::size_t end) {
  std::vector<Row> rows;
  for (std::size_t i = begin; i < end; ++i) {
    const VNKWord& word = *words[i];
    const auto row = std::ranges::find_if(rows, [&word](const Row& each) { return vnkIsNear(each.base, word.base); });
    if (row == rows.end()) {
      rows.push_back({word.base, word.left, word.right, word.size, i, istr(vnkWordText(page, word))});
      continue;
    }
    constexpr double kBlank = 0.15;  // ems; browsers write letter by letter
    if (word.left > row->right + kBlank * word.size) row->text += u' ';
    row->text += vnkWordText(page, word);
    row->left = std::min(row->left, word.left);
    row->right = std::max(row->right, word.right);
  }
  std::ranges::sort(rows, std::ranges::greater(), &Row::base);
  return rows;
}

bool areMost(const std::vector<Row>& rows, auto is) {
  return 2 * std::ranges::count_if(rows, is) >= std::ssize(rows);
}

// Lines that go on in the next one are long.
bool isProse(const std::vector<Row>& rows) {
  constexpr std::size_t kLong = 32;
  return areMost(rows, [](const Row& row) { return row.text.size() > kLong; });
}

// Labels, and what is filled in behind them, or names and their prices: some programs write a table column by column.
bool areColumns(const std::vector<Row>& left, const std::vector<Row>& right) {
  return areMost(left, [](const Row& row) { return row.text.ends_with(u':') || !vnkHasLetter(row.text); }) ||
         areMost(right, [](const Row& row) { return vnkIsValue(row.text) || !vnkHasLetter(row.text); });
}

// One card of a row makes room for the others.
bool isOnCard(const VNKObstacles& drawn, const VNKWord& own, const VNKWord& other) {
  const auto isCard = [&](const Rect& box) {
    return rectHasPoint(box, vnkWordGetMiddle(own)) != rectHasPoint(box, vnkWordGetMiddle(other));
  };
  return std::ranges::any_of(drawn.pictures, isCard) || std::ranges::any_of(drawn.frames, isCard);
}

// The blocks on either side of a word that begins one beside what was drawn last. None where they are no such blocks.
std::optional<VNKDrawnBeside> findBefore(const VNKPage& page, Words words, std::size_t next,
                                         const VNKObstacles& drawn) {
  constexpr double kHigher = 0.8, kApart = 0.7;  // ems
  constexpr std::size_t kRows = 2;               // at one height
  constexpr double kDeep = 0.3;                  // ems below a baseline
  const VNKWord& first = *words[next];
  const auto isHigher = [](const VNKWord& word, const VNKWord& last) {
    return word.base > last.base + kHigher * word.size;
  };
  if (!isHigher(first, *words[next - 1]) || first.left < words[next - 1]->left + first.size) return {};
  const auto isBelow = [&first](const VNKWord& word) { return word.base < first.base + kVNKNear; };
  std::size_t begin = next, end = next + 1;
  double edge = -HUGE_VAL;
  for (; begin > 0 && isBelow(*words[begin - 1]) && words[begin - 1]->left < first.left - 1; --begin) {
    if (begin < next && isHigher(*words[begin], *words[begin - 1])) break;
    edge = std::max(edge, words[begin - 1]->right);
  }
  if (begin == next || edge > first.left - kApart * first.size) return {};  // the first: specks, smaller than a point
  while (end < words.size() && words[end]->left > edge && !isHigher(*words[end], *words[end - 1])) ++end;

  const std::vector<Row> left = findRows(page, words, begin, next), right = findRows(page, words, next, end);
  const auto isLevel = [&left](const Row& row) {
    return std::ranges::any_of(left, [&row](const Row& other) { return vnkIsNear(other.base, row.base); });
  };
  if (static_cast<std::size_t>(std::ranges::count_if(right, isLevel)) < kRows || (isProse(left) && isProse(right)) ||
      areColumns(left, right) || isOnCard(drawn, *words[begin], first))
    return {};
  const double from = std::ranges::min(right, {}, &Row::left).left;
  const double bottom = std::min(left.back().base, right.back().base) - kDeep * first.size;
  const auto crosses = [&](const Rect& rule) {
    return rule.bottom < first.base && rule.top > bottom && rule.left < edge - 1 && rule.right > from + 1;
  };
  if (std::ranges::any_of(drawn.rules, crosses)) return {};
  return VNKDrawnBeside{{std::ranges::min(left, {}, &Row::left).left, from}, first.base + first.size, bottom};
}

// Whether texts are drawn in the order in which their author wrote them. Others may write a table column by column.
bool isOfBrowser(const VNKPage& page) {
  return istristr(dkDocGetInfo(page.page->doc, "Producer"), u"skia") != istr::npos;
}

}  // namespace

std::vector<VNKDrawnBeside> vnkFindDrawnBeside(const VNKPage& page, Words words, const VNKObstacles& drawn) {
  std::vector<VNKDrawnBeside> found;
  if (!isOfBrowser(page)) return found;
  for (std::size_t next = 1; next < words.size(); ++next) {
    const std::optional<VNKDrawnBeside> blocks = findBefore(page, words, next, drawn);
    if (!blocks) continue;
    const auto overlaps = [&blocks](const VNKDrawnBeside& each) {
      return each.top > blocks->bottom && each.bottom < blocks->top;
    };
    // One of two columns may have lists beside each other.
    std::erase_if(found, [&](const VNKDrawnBeside& each) {
      return overlaps(each) && !vnkIsNear(each.top, blocks->top) &&
             each.top - each.bottom > blocks->top - blocks->bottom;
    });
    const auto same = std::ranges::find_if(found, overlaps);
    if (same == found.end()) {
      found.push_back(*blocks);
    } else if (vnkIsNear(same->top, blocks->top)) {  // three or more
      same->begins.insert(same->begins.end(), blocks->begins.begin(), blocks->begins.end());
      std::ranges::sort(same->begins);
      same->begins.erase(std::ranges::unique(same->begins, vnkIsNear).begin(), same->begins.end());
      same->bottom = std::min(same->bottom, blocks->bottom);
    }
  }
  return found;
}
