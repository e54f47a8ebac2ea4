/*
 * Builds the helpers, and the margins and bullets of each turn, once for a page, then measures how
 * far apart the baselines of lines within sentences are. Both leading queries answer from these
 * distances, which stay as the lines were when the constructor ran. Comparing the letters of two
 * lines needs none of this state.
 */
#include "corvan2/page/paragraphs/parafacts.h"

#include <algorithm>

#include "corvan2/page/basics/alike.h"
#include "global/ichartype.h"
#include "global/vnkmiddle.h"

VNKParaFacts::VNKParaFacts(VNKPage& page, const VNKSurroundings& around)
    : page(page),
      around(around),
      linesAround(page, around),
      beside(page),
      cells(page),
      figures(page),
      tables(page),
      columns(page),
      rows(page),
      browser(page) {
  for (std::uint16_t turn = 0; turn < page.turns.size(); ++turn) {
    margins.emplace_back(page, turn);
    bullets.emplace_back(page.page, page.turns[turn]);
  }
  constexpr std::size_t kBeside = 6, kWords = 4;  // lines of other columns between two of one; of running text
  for (std::size_t i = 1; i < page.lines.size(); ++i) {
    const VNKLine& next = page.lines[i];
    // Goes back over at most six lines to the nearest one with the same left edge and size; below
    // zero `k` wraps round, and `k < i` ends the loop. That line ends the search even if it closes
    // a sentence or has under four words, and so adds no leading.
    for (std::size_t k = i - 1; next.lower && k < i && k + kBeside >= i; --k) {
      const VNKLine& above = page.lines[k];
      if (!vnkIsSamePlace(above.left, next.left) || !vnkIsSameSize(above.size, next.size)) continue;
      if (!above.sentenceEnd && above.words.size() >= kWords) leadings_.emplace_back(next.size, above.base - next.base);
      break;
    }
  }
}

bool VNKParaFacts::HasTextWithLeading(double size, double leading, std::ptrdiff_t times) const {
  return std::ranges::count_if(leadings_, [=](const std::pair<double, double>& each) {
           return vnkIsSameSize(each.first, size) && vnkIsSamePlace(each.second, leading);
         }) >= times;
}

std::optional<double> VNKParaFacts::FindLeading(double size) const {
  constexpr double kMost = 2;  // times the size; others stand in different columns
  std::vector<double> own;
  // For size 10, only leadings above 10 and below 20 count.
  for (const auto& [its, leading] : leadings_)
    if (vnkIsSameSize(its, size) && leading > size && leading < kMost * size) own.push_back(leading);
  return own.empty() ? std::nullopt : std::optional(vnkGetMiddle(std::move(own)));
}

bool vnkLinesHaveSameText(const VNKPage& page, const VNKLine& a, const VNKLine& b) {
  const auto& [smaller, larger] = std::minmax(a, b, [](const VNKLine& x, const VNKLine& y) { return x.size < y.size; });
  int alike = 0, all = 0;
  for (const std::uint32_t i : larger.words) {
    const VNKWord& word = page.words[i];
    if (word.blank || word.length == 0 || vnkIsDigit(vnkWordText(page, word).front())) continue;
    const bool same = word.text->font == smaller.font && vnkIsSameSize(word.size, smaller.size);
    alike += same ? word.length : 0;
    all += word.length;
  }
  // Of 12 letters counted in the larger line, five in the smaller one's font and size are enough,
  // four are not; with none counted it is false.
  return 3 * alike > all;
}
