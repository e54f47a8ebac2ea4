#include "corvan2/page/sheet/margins.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/lines/linefacts.h"

double vnkLineGetSlack(const VNKLine& line) {
  constexpr double kRounded = 0.0025;  // of its width
  return vnkLineGetSlant(line) + kRounded * (line.right - line.left);
}

VNKMargins::VNKMargins(const VNKPage& page, std::uint16_t turn) {
  constexpr double kUsual = 0.1, kOutdent = 36;  // of the width, where all is centred; points
  const Rect sheet = vnkPageGetSheet(page, turn);
  std::vector<std::pair<double, double>> lines;
  for (const VNKLine& line : page.lines)
    if (line.turn == turn && !line.running) lines.emplace_back(line.left, line.right);
  std::ranges::sort(lines);
  // Short lines in the middle, and some that are as wide as each other, do so by chance.
  const auto isTitle = [&sheet](const auto& line) {
    constexpr double kFull = 0.6;  // of the sheet
    return std::abs(line.first - sheet.left - sheet.right + line.second) < 2 * kVNKSamePlace &&
           line.second - line.first < kFull * sheet.width();
  };
  const auto beginAlike = [&](const auto& a, const auto& b) {
    return b.first - a.first < kVNKSamePlace && !vnkIsSamePlace(b.second, a.second) && !isTitle(a) && !isTitle(b);
  };
  const auto two = std::ranges::adjacent_find(lines, beginAlike);
  // Text that begins within a title, as verses do, has more room than it takes.
  const bool shown = two != lines.end() && two->first - lines.front().first < kOutdent && !isTitle(lines.front());
  left = sheet.left + kUsual * sheet.width();
  if (!lines.empty()) left = shown ? lines.front().first : std::min(left, lines.front().first);
  middle_ = (sheet.left + sheet.right) / 2;
  right = mirrored_ = sheet.right - std::max(left - sheet.left, 0.0);
  shown_ = findShown(page, turn);
  if (shown_) right = std::max(right, *shown_);
  findMiddles(page, turn);
}

// Margins may differ: then titles below each other show the middle between them.
void VNKMargins::findMiddles(const VNKPage& page, std::uint16_t turn) {
  constexpr double kMostOff = 36;  // points
  struct Centred {
    double middle, width;
  };
  std::vector<Centred> lines;
  for (const VNKLine& line : page.lines) {
    const double middle = (line.left + line.right) / 2;
    if (line.turn == turn && !line.running && line.left > left + line.size && std::abs(middle - middle_) < kMostOff)
      lines.push_back({middle, line.right - line.left});
  }
  std::ranges::sort(lines, {}, &Centred::middle);
  for (std::size_t i = 1; i < lines.size(); ++i)
    if (lines[i].middle - lines[i - 1].middle < kVNKExactly && std::abs(lines[i].width - lines[i - 1].width) > 1)
      middles_.push_back(lines[i].middle);
}

// Bars, rules and tables that begin with the text end with it, too. So do lines that begin at different places.
std::optional<double> VNKMargins::findShown(const VNKPage& page, std::uint16_t turn) const {
  constexpr double kInset = 8;  // points that a ground may reach beyond its text
  std::optional<double> shown;
  const auto add = [&](double end) {
    if (end > middle_ && (!shown || end > *shown)) shown = end;
  };
  const auto addDrawn = [&](const Rect& box) {
    const double inset = left - box.left;
    if (std::abs(inset) < kInset && box.right - inset > middle_) add(box.right - std::max(inset, 0.0));
  };
  for (const Rect& rule : vnkPageGetObstacles(page, turn).rules) addDrawn(rule);
  for (const Rect& ground : vnkPageGetObstacles(page, turn).pictures) addDrawn(ground);
  std::vector<const VNKLine*> lines;
  for (const VNKLine& line : page.lines)
    if (line.turn == turn && !line.running && !line.fixed) lines.push_back(&line);
  std::ranges::sort(lines, {}, &VNKLine::right);
  for (std::size_t i = 1; i < lines.size(); ++i)
    if (lines[i]->right - lines[i - 1]->right < kVNKSamePlace &&
        (std::abs(lines[i]->left - lines[i - 1]->left) > 1 || lines[i]->leader))
      add(lines[i]->right);
  return shown;
}

bool VNKMargins::HasInMiddle(const VNKLine& line) const {
  constexpr double kRounded = 0.04;  // ems
  const double middle = (line.left + line.right) / 2,
               same = std::max({kVNKSamePlace, kRounded * line.size, vnkLineGetSlack(line)}) / 2;
  const auto isThere = [&](double other) {
    return std::abs(middle - other) < same || (line.note > 0 && std::abs(middle - line.note / 2 - other) < same);
  };
  return isThere(middle_) || (shown_ && isThere((left + *shown_) / 2)) || std::ranges::any_of(middles_, isThere);
}

bool VNKMargins::HasAtEnd(const VNKLine& line) const {
  const double same = std::max(kVNKSamePlace, vnkLineGetSlack(line));
  return std::abs(line.right - mirrored_) < same || (shown_ && std::abs(line.right - *shown_) < same);
}
