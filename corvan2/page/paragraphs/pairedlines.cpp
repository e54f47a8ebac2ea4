// Columns of running text share their baselines, too. But only values end below each other and begin anywhere.
#include "corvan2/page/paragraphs/pairedlines.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/namedmarks.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"

namespace {

constexpr double kWhite = 1.5;  // ems between a name and its value, where headings of columns are nearer

// Lines that end at one place, of which no two begin at one. Text that is justified begins at one, but for its first
// line.
bool areSetRight(std::span<const VNKLine* const> lines) {
  constexpr double kOther = 0.5;  // ems
  for (std::size_t i = 1; i < lines.size(); ++i)
    if (!vnkIsSamePlace(lines[i]->right, lines[0]->right)) return false;
  return lines.size() > 1 && std::ranges::adjacent_find(lines, [](const VNKLine* a, const VNKLine* b) {
                               return std::fabs(a->left - b->left) < kOther * a->size;
                             }) == lines.end();
}

// As names do.
bool areNames(std::span<const VNKLine* const> lines) {
  return std::ranges::all_of(lines, [&](const VNKLine* each) { return vnkIsSamePlace(each->left, lines[0]->left); });
}

// Whether a list stands at the left, line beside line, and each of its lines begins anew: "Milk" and "Flour" before
// "two litres" and "one pound". Behind a wall begins something else.
bool hasNamesBeside(const VNKPage& page, const VNKGalley& galley) {
  const std::vector<Rect>& walls = vnkPageGetObstacles(page, galley.turn).walls;
  const auto hasWall = [&walls](const VNKLine& left, const VNKLine& right) {
    return std::ranges::any_of(walls, [&](const Rect& wall) {
      return wall.left > left.right && wall.right < right.left && wall.bottom < left.top && wall.top > left.bottom;
    });
  };
  const auto isBeside = [&](const VNKGalley& names) {
    if (names.paras.size() != galley.lines.size() || names.lines.size() != galley.lines.size() || names.cell ||
        names.running || names.turn != galley.turn || names.box.left > galley.box.left)
      return false;
    return std::ranges::equal(names.lines, galley.lines, [&](std::uint32_t name, std::uint32_t value) {
      const VNKLine &left = page.lines[name], &right = page.lines[value];
      return vnkIsSamePlace(left.base, right.base) && right.left - left.right > kWhite * left.size &&
             !hasWall(left, right);
    });
  };
  return !galley.cell && !galley.running && std::ranges::any_of(page.galleys, isBeside);
}

}  // namespace

// Whether each line names what is drawn beside it: a tick or bar of a chart, which has one for each label.
bool VNKPairedLines::nameMarks(const VNKGalley& galley) {
  constexpr double kLong = 15, kTick = 2;  // ems that labels have at most; points
  constexpr std::size_t kMost = 6000;      // a map has more
  DKMatrix upright;
  if (galley.running || !calcInverseMatrix(upright, page_.turns[galley.turn])) return false;
  std::vector<VNKLabelPlace> labels;
  for (const std::uint32_t i : galley.lines) {
    const VNKLine& line = page_.lines[i];
    if (line.right - line.left > kLong * line.size) return false;
    labels.push_back({line.left, line.right, line.base, line.size});
  }
  if (!drawn_) {
    drawn_.emplace();
    for (const VNKDrawn& each : vnkPageFindDrawn(page_.page, kTick, kMost)) drawn_->push_back(each.box);
  }
  std::vector<Rect> drawn;
  drawn.reserve(drawn_->size());
  for (const Rect& each : *drawn_) drawn.push_back(dkRectTransform(each, upright));
  if (!vnkFindNamedMarks(labels, drawn, true).empty()) return true;
  return beginAtMarks_ = !vnkFindNamedMarks(labels, drawn, false).empty();
}

std::vector<bool> VNKPairedLines::Find(const VNKGalley& galley) {
  std::vector<bool> paired(galley.lines.size());
  beginAtMarks_ = false;
  if (galley.lines.size() < 2) return paired;
  if (hasNamesBeside(page_, galley) || nameMarks(galley)) return std::vector<bool>(galley.lines.size(), true);
  const auto findBeside = [&](const VNKLine& line, bool right) {
    const VNKLine* nearest = nullptr;
    for (const VNKLine& each : page_.lines) {
      const double gap = right ? each.left - line.right : line.left - each.right;
      if (each.turn != line.turn || !vnkIsSamePlace(each.base, line.base) || gap <= 0) continue;
      if (!nearest || (right ? each.left < nearest->left : each.right > nearest->right)) nearest = &each;
    }
    return nearest;
  };
  for (const bool right : {true, false}) {
    std::vector<const VNKLine*> own, others;
    std::vector<std::size_t> places;
    for (std::size_t i = 0; i < galley.lines.size(); ++i) {
      const VNKLine& line = page_.lines[galley.lines[i]];
      const VNKLine* beside = findBeside(line, right);
      if (!beside || std::max(beside->left - line.right, line.left - beside->right) < kWhite * line.size) continue;
      own.push_back(&line);
      others.push_back(beside);
      places.push_back(i);
    }
    if (areSetRight(right ? others : own) && areNames(right ? own : others))
      for (const std::size_t i : places) paired[i] = true;
  }
  return paired;
}
