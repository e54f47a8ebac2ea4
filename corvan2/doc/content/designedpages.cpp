#include "corvan2/doc/content/designedpages.h"

#include <algorithm>
#include <ranges>

#include "corvan2/doc/items/contentlooks.h"
#include "corvan2/doc/items/ditem.h"

namespace {

// Letters of a page, and how many of them suffer when its text flows.
struct Letters {
  std::size_t all = 0;
  std::size_t light = 0;  ///< that lose the dark ground behind them
  std::size_t torn = 0;   ///< that stood higher than the end of what is written before them
  double up = 0;          ///< by so much of the page, all together
};

// `grounded`: in a cell that keeps its ground.
void countLetters(const VNKContent& content, const DItem& item, bool grounded, Letters& letters) {
  if (const auto* table = std::get_if<VNKTable>(&item.what))
    for (const auto& row : table->rows)
      for (const VNKTableCell& cell : row)
        for (const DItem& each : cell.items) countLetters(content, each, grounded || cell.ground, letters);
  const auto* para = std::get_if<ParaInfo>(&item.what);
  for (std::size_t i = 0; para && i < para->runs.size(); ++i) {
    const TextRun& run = para->runs[i];
    letters.all += run.text.size();
    if (!grounded && vnkIsLight(content.styles[static_cast<std::size_t>(run.style)].colour))
      letters.light += run.text.size();
  }
}

// Columns of running text go on at the top of the page, and turned texts become upright.
Letters countLetters(const VNKContent& content, const VNKPageLook& page) {
  constexpr double kSame = 3;  // points
  Letters letters;
  double bottom = page.height;
  VNKTextColumn column;
  for (const DItem& item : std::ranges::equal_range(content.items, page.page, {}, &DItem::page)) {
    const std::size_t before = letters.all;
    countLetters(content, item, false, letters);
    if (item.turn != 0) continue;
    if (item.column.count != column.count || item.column.number != column.number) bottom = page.height;
    column = item.column;
    if (item.box.top > bottom + kSame) {
      letters.torn += letters.all - before;
      letters.up += (item.box.top - bottom) / page.height;
    }
    bottom = std::min(bottom, item.box.bottom);
  }
  return letters;
}

}  // namespace

void vnkContentFindDesigned(VNKContent& content) {
  constexpr std::size_t kMost = 2500;  // letters: more are there to be read
  constexpr double kLight = 0.01, kTorn = 0.1;
  constexpr double kUp = 0.2;  // of the page
  Letters heads;
  for (const std::vector<DItem>* items : {&content.header, &content.footer, &content.firstHeader, &content.firstFooter})
    for (const DItem& item : *items) countLetters(content, item, false, heads);
  for (VNKPageLook& page : content.pages) {
    Letters letters = countLetters(content, page);
    letters.light += heads.light;
    const auto areMore = [&letters](std::size_t count, double part) {
      return static_cast<double>(count) > part * static_cast<double>(letters.all);
    };
    page.designed =
        letters.all < kMost && (areMore(letters.light, kLight) || (areMore(letters.torn, kTorn) && letters.up > kUp));
  }
}
