#include "corvan2/page/sheet/cardsheet.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <unordered_map>
#include <vector>

#include "corvan2/page/basics/alike.h"
#include "global/ichartype.h"

namespace {

constexpr std::size_t kLeastCards = 4, kLeastLines = 2;  // on a sheet; on a card
constexpr double kMost = 0.75;                           // of all lines are on each card; one or two may be edited
constexpr double kSameText = 0.5;                        // of all lines; names and seats differ
constexpr double kLeastHeight = 3;                       // lines: rows of a table may say the same, too
constexpr double kSame = 2;                              // points; edited texts have moved a little

// How far apart these lines stand from row to row, or 0 when they aren't in rows that are equally high, as cards are.
double findPitch(std::vector<const VNKLine*>& lines) {
  std::ranges::sort(lines, std::ranges::greater(), &VNKLine::base);
  double pitch = 0;
  for (std::size_t i = 1; i < lines.size(); ++i) {
    const double height = lines[i - 1]->base - lines[i]->base;
    if (height < kSame) continue;  // side by side
    if (height < kLeastHeight * lines[i]->size) return 0;
    if (pitch == 0) pitch = height;
    // Where a card lacks the line the next one is two rows below.
    if (std::fabs(height - std::round(height / pitch) * pitch) > kSame) return 0;
  }
  return pitch;
}

// Whether another card has a line in the same place, whatever it says.
bool hasLineInPlace(const VNKPage& page, const VNKLine& line, double pitch) {
  return std::ranges::any_of(page.lines, [&](const VNKLine& other) {
    return std::fabs(std::fabs(other.base - line.base) - pitch) < kSame && other.font == line.font &&
           vnkIsSameSize(other.size, line.size);
  });
}

// Whether white parts each row of cards from the next one. Text that repeats itself goes on without any.
bool hasWhiteBetween(const VNKPage& page, double pitch) {
  constexpr double kWhite = 1.5;  // times the least distance between lines
  std::vector<double> bases, ways;
  for (const VNKLine& line : page.lines) bases.push_back(line.base);
  std::ranges::sort(bases);
  for (std::size_t i = 1; i < bases.size(); ++i)
    if (bases[i] - bases[i - 1] > kSame) ways.push_back(bases[i] - bases[i - 1]);
  if (ways.empty()) return false;
  const double white = kWhite * std::ranges::min(ways);
  const auto parted = std::ranges::count_if(ways, [white](double way) { return way > white; });
  return static_cast<double>(parted) >= std::floor((bases.back() - bases.front()) / pitch);
}

// Lines below each other that begin at one place, without white between them.
struct Block {
  double top, bottom;  ///< baselines
  std::size_t lines = 1;
  bool named, numbered = false;  ///< whether it begins with words alone; whether other lines have figures
};

std::vector<Block> findBlocks(std::vector<const VNKLine*> column, const VNKPage& page) {
  constexpr double kApart = 2;  // times the size of the letters, from line to line
  std::ranges::sort(column, std::ranges::greater(), &VNKLine::base);
  std::vector<Block> blocks;
  for (const VNKLine* line : column) {
    const bool figures = vnkHasDigit(vnkLineText(page, *line));
    if (blocks.empty() || blocks.back().bottom - line->base > kApart * line->size) {
      blocks.push_back({line->base, line->base, 1, !figures});
      continue;
    }
    Block& block = blocks.back();
    block.bottom = line->base;
    ++block.lines;
    block.numbered |= figures;
  }
  return blocks;
}

// Address labels have nothing in common but their places: a name in each, with its street below, in even rows.
bool areAddressLabels(const VNKPage& page) {
  constexpr std::size_t kFewest = 6, kColumns = 2, kRows = 3;
  constexpr std::size_t kLeast = 2, kMostLines = 8;  // on a label
  std::map<long, std::vector<const VNKLine*>> columns;
  for (const VNKLine& line : page.lines) columns[std::lround(line.left / kSame)].push_back(&line);
  std::vector<double> tops;
  std::size_t labels = 0, labelled = 0, used = 0;
  for (const auto& [left, lines] : columns) {
    const std::size_t before = labels;
    for (const Block& block : findBlocks(lines, page)) {
      if (!block.named || !block.numbered || block.lines < kLeast || block.lines > kMostLines) continue;
      ++labels;
      labelled += block.lines;
      tops.push_back(block.top);
    }
    used += labels > before;
  }
  if (labels < kFewest || used < kColumns ||
      static_cast<double>(labelled) < kMost * static_cast<double>(page.lines.size()))
    return false;
  std::ranges::sort(tops, std::ranges::greater());
  // A page with a title above its cards is to be read, and not to be cut.
  if (std::ranges::any_of(page.lines, [&tops](const VNKLine& line) { return line.base > tops.front() + kSame; }))
    return false;
  tops.erase(std::ranges::unique(tops, [](double a, double b) { return std::fabs(a - b) < kSame; }).begin(),
             tops.end());
  for (std::size_t i = 2; i < tops.size(); ++i)
    if (std::fabs(tops[i - 1] - tops[i] - (tops[0] - tops[1])) > kSame) return false;
  return tops.size() >= kRows;
}

}  // namespace

bool vnkPageIsCardSheet(const VNKPage& page) {
  if (areAddressLabels(page)) return true;
  std::unordered_map<istr, std::vector<const VNKLine*>> texts;
  for (const VNKLine& line : page.lines) texts[vnkLineText(page, line)].push_back(&line);
  std::size_t repeated = 0, each = 0, inPlace = 0;
  double pitch = 0;
  std::vector<const VNKLine*> others;
  for (auto& [text, lines] : texts) {
    const double found = lines.size() < kLeastCards ? 0 : findPitch(lines);
    if (found == 0) {
      others.insert(others.end(), lines.begin(), lines.end());
      continue;
    }
    pitch = found;
    repeated += lines.size();
    ++each;
  }
  const double all = static_cast<double>(page.lines.size());
  if (each < kLeastLines || static_cast<double>(repeated) < kSameText * all || !hasWhiteBetween(page, pitch))
    return false;
  for (const VNKLine* line : others) inPlace += hasLineInPlace(page, *line, pitch);
  return static_cast<double>(repeated + inPlace) > kMost * all;
}
