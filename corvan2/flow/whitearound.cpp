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

void addWhites(const VNKPage& page, const VNKFlowBand& above, const VNKFlowBand& below, double most,
               std::vector<double>& whites) {
  for (const VNKGalley& galley : page.galleys) {
    for (const VNKPara& para : galley.paras) {
      const VNKLine& first = page.lines[galley.lines[para.first]];
      if (first.running || first.turn != page.mainTurn || !isAlike(first, below)) continue;
      const VNKLine* next = findLineAbove(page, first);
      if (!next || next->running || !isAlike(*next, above)) continue;
      const double white = next->base - kFlowDown * next->size - first.base - kFlowUp * first.size;
      if (white < most) whites.push_back(white);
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
  constexpr std::size_t kEnough = 12;  // places; pages are read until then, which takes time
  DKDoc* doc = flow.sheets.front().page->doc;
  const int number = dkDocFindPage(doc, flow.sheets.front().page->ref);
  const auto add = [&](int index) {
    DKPage* page = index >= 0 && index < dkDocGetPageCount(doc) ? dkDocGetPage(doc, index) : nullptr;
    if (page) addWhites(*vnkPageRead(page), above, below, kMost * flow.leading, whites);
  };
  add(number);
  for (int away = 1; away <= kPagesAround && whites.size() < kEnough; ++away) add(number - away), add(number + away);
  vnkErrorClear();
  std::ranges::sort(whites);
  return whites;
}
