#include "corvan2/page/basics/namedentries.h"

#include <algorithm>
#include <cstddef>

#include "corvan2/page/basics/alike.h"

namespace {

// A name and what it names. Below the names of columns stand figures.
bool isEntry(const std::vector<VNKEntryLine>& lines) {
  constexpr std::size_t kLeast = 2, kMost = 6;  // lines
  constexpr double kFarthest = 1.4;             // ems between them
  if (lines.size() < kLeast || lines.size() > kMost || lines[0].number) return false;
  const auto isApart = [](const VNKEntryLine& above, const VNKEntryLine& next) {
    return above.base - next.base > kFarthest * std::max(above.size, next.size);
  };
  return (lines[0].bold != lines[1].bold || !vnkIsSameSize(lines[0].size, lines[1].size)) &&
         std::ranges::adjacent_find(lines, isApart) == lines.end() &&
         !std::all_of(lines.begin() + 1, lines.end(), [](const VNKEntryLine& line) { return line.number; });
}

}  // namespace

bool vnkAreNamedEntries(std::span<const std::vector<VNKEntryLine>> columns) {
  if (columns.size() < 2 || !std::ranges::all_of(columns, isEntry)) return false;
  const auto beginsWithFirst = [&](const auto& lines) {
    return vnkIsAligned(lines[0].base, columns[0][0].base, lines[0].size);
  };
  const auto endsWithFirst = [&](const auto& lines) { return lines.size() == columns[0].size(); };
  return std::ranges::all_of(columns, beginsWithFirst) && !std::ranges::all_of(columns, endsWithFirst);
}
