#include "corvan2/page/basics/namedentries.h"

#include <algorithm>
#include <cstddef>

#include "corvan2/page/basics/alike.h"

namespace {

constexpr double kFarthest = 1.6;  // ems between the lines of an address

// A few close lines. Below the names of columns stand figures alone.
bool isText(const std::vector<VNKEntryLine>& lines, std::size_t least, double farthest) {
  constexpr std::size_t kMost = 6;  // lines
  if (lines.size() < least || lines.size() > kMost || lines[0].number) return false;
  const bool named = farthest == kFarthest && lines[0].bold && !lines[1].bold;
  const auto isApart = [&](const VNKEntryLine& above, const VNKEntryLine& next) {
    const double most = named && &above == lines.data() ? kVNKBelowName : farthest;
    return above.base - next.base > most * std::max(above.size, next.size);
  };
  return std::ranges::adjacent_find(lines, isApart) == lines.end() &&
         !std::all_of(lines.begin() + 1, lines.end(), [](const VNKEntryLine& line) { return line.number; });
}

bool isEntry(const std::vector<VNKEntryLine>& lines, double farthest) {
  return isText(lines, 2, farthest) && (lines[0].bold != lines[1].bold || !vnkIsSameSize(lines[0].size, lines[1].size));
}

bool isAddress(const std::vector<VNKEntryLine>& lines) {
  const auto figures = std::ranges::count_if(lines, &VNKEntryLine::digits);
  return isText(lines, 3, kFarthest) && figures > 0 && figures < std::ssize(lines);
}

bool beginTogether(std::span<const std::vector<VNKEntryLine>> columns) {
  return std::ranges::all_of(columns, [&columns](const auto& lines) {
    return vnkIsAligned(lines[0].base, columns[0][0].base, lines[0].size);
  });
}

}  // namespace

bool vnkAreNamedEntries(std::span<const std::vector<VNKEntryLine>> columns) {
  constexpr double kEntries = 1.4;  // ems between the lines of others: rows may stand farther apart
  const double farthest = std::ranges::any_of(columns, isAddress) ? kFarthest : kEntries;
  if (columns.size() < 2 || !std::ranges::all_of(columns, [=](const auto& lines) { return isEntry(lines, farthest); }))
    return false;
  const auto endsWithFirst = [&](const auto& lines) { return lines.size() == columns[0].size(); };
  return beginTogether(columns) && !std::ranges::all_of(columns, endsWithFirst);
}

bool vnkAreAddresses(std::span<const std::vector<VNKEntryLine>> columns) {
  constexpr std::size_t kMost = 3;
  return columns.size() > 1 && columns.size() <= kMost && std::ranges::all_of(columns, isAddress) &&
         beginTogether(columns);
}
