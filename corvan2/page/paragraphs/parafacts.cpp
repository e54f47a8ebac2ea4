#include "corvan2/page/paragraphs/parafacts.h"

#include <algorithm>

#include "corvan2/page/basics/alike.h"

VNKParaFacts::VNKParaFacts(VNKPage& page, const VNKSurroundings& around)
    : page(page),
      around(around),
      linesAround(page, around),
      beside(page),
      cells(page),
      figures(page),
      tables(page, beside),
      columns(page),
      rows(page) {
  for (std::uint16_t turn = 0; turn < page.turns.size(); ++turn) {
    margins.emplace_back(page, turn);
    bullets.emplace_back(page.page, page.turns[turn]);
  }
  constexpr std::size_t kBeside = 6, kWords = 4;  // lines of other columns between two of one; of running text
  for (std::size_t i = 1; i < page.lines.size(); ++i) {
    const VNKLine& next = page.lines[i];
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
