#include "corvan2/doc/content/worksheets.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <utility>

#include "corvan2/doc/content/formlabels.h"
#include "corvan2/page/basics/textbands.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/basics/walls.h"
#include "dkd/document/dkpage.h"

namespace {

constexpr double kBelow = 0.35;  // ems that a line reaches below its baseline

struct Label {
  int number;
  const VNKWord* word;
};
using Labels = std::vector<Label>;  // one below the other

std::vector<Labels> findColumns(const VNKPage& page) {
  constexpr double kSame = 1.5;  // points
  std::vector<const VNKWord*> words;
  for (const VNKWord& word : page.words)
    if (!word.blank && word.turn == page.mainTurn && word.size > 0 && vnkReadWhole(vnkWordText(page, word)) > 0)
      words.push_back(&word);
  std::ranges::stable_sort(words, std::greater(), &VNKWord::base);
  std::vector<Labels> columns;
  for (const VNKWord* word : words) {
    const Label label{vnkReadWhole(vnkWordText(page, *word)), word};
    const auto column = std::ranges::find_if(columns, [&](const Labels& each) {
      const VNKWord& last = *each.back().word;
      return each.back().number + 1 == label.number && last.base > word->base + word->size / 2 &&
             (std::fabs(last.left - word->left) < kSame || std::fabs(last.right - word->right) < kSame);
    });
    column == columns.end() ? columns.push_back({label}) : column->push_back(label);
  }
  std::erase_if(columns, [](const Labels& each) { return each.size() < 3; });
  return columns;
}

// Whether each line has its number at its end, too.
bool areEnds(const Labels& begins, const Labels& ends) {
  if (begins.size() != ends.size() || begins.front().number != ends.front().number ||
      begins.front().word->right + 10 * begins.front().word->size > ends.front().word->left)
    return false;
  for (std::size_t i = 0; i < begins.size(); ++i) {
    const double base = ends[i].word->base, off = begins[i].word->size / 2;
    if (base > begins[i].word->base + off || (i + 1 < begins.size() && base < begins[i + 1].word->base + off))
      return false;
  }
  return true;
}

VNKGrid gridOf(const VNKPage& page, const VNKWalls& walls, const Labels& begins, const Labels& ends) {
  constexpr double kMargin = 2, kAmount = 80;  // points
  constexpr int kColumns = 4;
  const std::vector<const VNKWord*> words = vnkPageFindWordsIn(
      page, page.mainTurn,
      {begins.front().word->base, begins.front().word->left, ends.back().word->base, ends.front().word->right});
  VNKGrid grid;
  grid.turn = page.mainTurn;
  grid.ruled = true;  // lines of a text stay in their row
  double left = HUGE_VAL, text = 0, number = HUGE_VAL, amount = 0;
  VNKFormLine above{};
  for (std::size_t i = 0; i < begins.size(); ++i) {
    const VNKFormLine line{begins[i].word, ends[i].word};
    left = std::min(left, line.label->left - kMargin);
    text = std::max(text, line.label->right + kMargin / 2);
    number = std::min(number, line.again->left - kMargin);
    amount = std::max(amount, line.again->right + kMargin / 2);
    if (const double title = i > 0 ? vnkFormFindTitle(walls, words, above, line) : 0; title > 0) {
      grid.cells.push_back({static_cast<int>(grid.rows.size()), 0, 1, kColumns, {}});
      grid.rows.push_back(title);
    }
    for (int column = 0; column < kColumns; ++column)
      grid.cells.push_back({static_cast<int>(grid.rows.size()), column, 1, 1, {}});
    grid.rows.push_back(vnkFormLineGetTop(line));
    above = line;
  }
  grid.columns = {left, text, number, amount, amount + kAmount};
  grid.rows.push_back(ends.back().word->base - kBelow * ends.back().word->size);
  grid.box = {grid.rows.front(), grid.columns.front(), grid.rows.back(), grid.columns.back()};
  vnkGridFinish(grid);
  return grid;
}

}  // namespace

void vnkPageFindWorksheets(const VNKPage& page, std::vector<VNKTableArea>& tables) {
  if (page.turns.empty()) return;
  const DKMatrix shown = dkMatrixConcat(page.turns[page.mainTurn], dkPageGetMatrix(page.page));
  const std::vector<Labels> columns = findColumns(page);
  if (columns.empty()) return;
  const VNKWalls walls = vnkPageFindWalls(page, page.mainTurn);
  for (const Labels& begins : columns) {
    const auto ends = std::ranges::find_if(columns, [&](const Labels& each) { return areEnds(begins, each); });
    if (ends == columns.end()) continue;
    VNKGrid grid = gridOf(page, walls, begins, *ends);
    const Rect box = dkRectTransform(grid.box, shown);
    // White alone tells but some of the lines.
    const auto isPiece = [&](const VNKTableArea& table) {
      return table.why >= VNKTableArea::Aligned && rectOverlap(table.box, box) &&
             table.grid.rows.size() <= grid.rows.size();
    };
    const auto isOther = [&](const VNKTableArea& table) { return rectOverlap(table.box, box) && !isPiece(table); };
    if (std::ranges::any_of(tables, isOther)) continue;
    std::erase_if(tables, isPiece);
    tables.push_back({box, VNKTableArea::Aligned, nullptr, std::move(grid)});
  }
  std::ranges::stable_sort(tables, std::greater(), [](const VNKTableArea& area) { return area.box.top; });
}
