#include "corvan2/flow/whitearound.h"

#include <algorithm>
#include <cmath>
#include <memory>

#include "corvan2/flow/flowrows.h"
#include "corvan2/page/surroundings.h"
#include "corvan2/page/vnkpage.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/document/dkpage.h"
#include "global/vnkerror.h"

namespace {

constexpr double kSameSize = 0.1;  // points
constexpr double kMost = 6;        // lines of white; then they belong to different things

template <class One, class Other>
bool isAlike(const One& one, const Other& other) {
  return one.bold == other.bold && std::fabs(one.size - other.size) < kSameSize;
}

const VNKLine* findLineAbove(const VNKPage& page, const VNKLine& line) {
  const VNKLine* next = nullptr;
  for (const VNKLine& each : page.lines)
    if (each.base > line.base + kSameSize && each.turn == line.turn && each.left < line.right &&
        each.right > line.left && (!next || each.base < next->base))
      next = &each;
  return next;
}

void addWhites(const VNKPage& page, const VNKFlowBand& above, const VNKFlowBand& below, std::vector<double>& whites) {
  for (const VNKGalley& galley : page.galleys) {
    for (const VNKPara& para : galley.paras) {
      const VNKLine& first = page.lines[galley.lines[para.first]];
      if (first.running || first.turn != page.mainTurn || !isAlike(first, below)) continue;
      const VNKLine* next = findLineAbove(page, first);
      if (next && !next->running && isAlike(*next, above))
        whites.push_back(next->base - kFlowDown * next->size - first.base - kFlowUp * first.size);
    }
  }
}

}  // namespace

const std::vector<double>& vnkFlowGetWhiteAround(VNKColumnFlow& flow, const VNKFlowBand& above,
                                                 const VNKFlowBand& below) {
  const auto keyOf = [](double size) { return std::lround(size / kSameSize); };
  const auto [known, fresh] = flow.whites.try_emplace({above.bold, keyOf(above.size), below.bold, keyOf(below.size)});
  std::vector<double>& whites = known->second;
  if (!fresh) return whites;
  DKDoc* doc = flow.sheets.front().page->doc;
  const int number = dkDocFindPage(doc, flow.sheets.front().page->ref);
  for (int i = std::max(number - kPagesAround, 0); i <= number + kPagesAround && i < dkDocGetPageCount(doc); ++i)
    if (DKPage* page = dkDocGetPage(doc, i)) addWhites(*vnkPageRead(page), above, below, whites);
  vnkErrorClear();
  std::erase_if(whites, [&flow](double white) { return white >= kMost * flow.leading; });
  std::ranges::sort(whites);
  return whites;
}
