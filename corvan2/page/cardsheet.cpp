#include "corvan2/page/cardsheet.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>
#include <vector>

namespace {

constexpr std::size_t kLeastCards = 4, kLeastLines = 2;  // on a sheet; on a card
constexpr double kMost = 0.75;                           // of all lines are on each card; one or two may be edited
constexpr double kLeastHeight = 3;                       // lines: rows of a table may say the same, too
constexpr double kSame = 2;                              // points; edited texts have moved a little

// Whether these lines stand in rows that are equally high and as far apart as cards are.
bool standInRows(std::vector<const VNKLine*>& lines) {
  std::ranges::sort(lines, std::ranges::greater(), &VNKLine::base);
  double pitch = 0;
  for (std::size_t i = 1; i < lines.size(); ++i) {
    const double height = lines[i - 1]->base - lines[i]->base;
    if (height < kSame) continue;  // side by side
    if (height < kLeastHeight * lines[i]->size) return false;
    if (pitch == 0) pitch = height;
    // Where a card lacks the line the next one is two rows below.
    if (std::fabs(height - std::round(height / pitch) * pitch) > kSame) return false;
  }
  return pitch > 0;
}

}  // namespace

bool vnkPageIsCardSheet(const VNKPage& page) {
  std::unordered_map<istr, std::vector<const VNKLine*>> texts;
  for (const VNKLine& line : page.lines) texts[vnkLineText(page, line)].push_back(&line);
  std::size_t repeated = 0, each = 0;
  for (auto& [text, lines] : texts) {
    if (lines.size() < kLeastCards || !standInRows(lines)) continue;
    repeated += lines.size();
    ++each;
  }
  return each >= kLeastLines && static_cast<double>(repeated) > kMost * static_cast<double>(page.lines.size());
}
