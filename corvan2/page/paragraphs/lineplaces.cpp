#include "corvan2/page/paragraphs/lineplaces.h"

#include <algorithm>
#include <cmath>
#include <cstddef>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/labels.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/textbands.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/paragraphs/linebegins.h"
#include "corvan2/page/paragraphs/parafacts.h"
#include "corvan2/page/sheet/surroundings.h"
#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontface.h"

namespace {

// The label of a cell, behind its upright line: where that ends is chance.
bool beginsInCell(const VNKParaFacts& facts, const VNKLine& each) {
  constexpr double kBehind = 0.9;  // ems
  return facts.beside.FindSidesOfCell(each).first > each.left - kBehind * each.size;
}

}  // namespace

bool vnkLineIsIndented(const VNKPage& page, const VNKGalley& galley, const VNKLine& each, double edge) {
  constexpr double kMostIndent = 3;  // ems
  const double indent = (each.left - galley.box.left) / each.size;
  if (each.label || each.tab || indent < 1 || indent > kMostIndent) return false;
  const auto goesOn = [&](std::uint32_t first, std::uint32_t second) {
    const VNKLine &above = page.lines[first], &below = page.lines[second];
    return above.font == each.font && vnkIsSameSize(above.size, each.size) && vnkIsExactly(above.left, each.left) &&
           vnkIsSamePlace(above.right, edge) && vnkIsSamePlace(below.left, galley.box.left);
  };
  return std::ranges::any_of(page.galleys, [&](const VNKGalley& other) {
    return other.turn == galley.turn && std::ranges::adjacent_find(other.lines, goesOn) != other.lines.end();
  });
}

// Headers, footers and dates: they end where other text does, but begin later. Those of other pages end there, too, so
// two that begin below each other are no such ones.
bool vnkLineIsAtEnd(const VNKParaFacts& facts, const VNKLine& each) {
  constexpr double kLater = 4;           // ems
  constexpr std::ptrdiff_t kShare = 20;  // one in so many lines ends there, even where few are justified
  const auto endsThere = [&](const VNKSurroundings::Extent& extent) {
    return vnkIsSamePlace(static_cast<double>(extent.right), each.right);
  };
  const auto beginsBefore = [&](const VNKSurroundings::Extent& extent) {
    return static_cast<double>(extent.left) < each.left - kLater * each.size;
  };
  const auto lines = static_cast<std::ptrdiff_t>(facts.around.extents.size());
  return std::ranges::any_of(facts.around.extents, beginsBefore) &&
         std::ranges::count_if(facts.around.extents, endsThere) > std::max<std::ptrdiff_t>(2, lines / kShare) &&
         !vnkLineBeginsWhereOthersDo(facts.page, each, false);
}

// The point of a slide that ends at its number, which stands on a badge, and begins anywhere.
bool vnkLineIsBeforeBadge(const VNKParaFacts& facts, const VNKLine& each) {
  const auto isBadge = [&each](const Rect& shape) {
    return shape.left > each.right && shape.left < each.right + each.size && vnkIsBadge(shape, each.base, each.size);
  };
  return std::ranges::any_of(vnkPageGetObstacles(facts.page, each.turn).pictures, isBadge) &&
         std::ranges::none_of(facts.page.lines, [&each](const VNKLine& other) {
           return &other != &each && other.turn == each.turn && vnkIsSamePlace(other.left, each.left);
         });
}

// Dates and senders of letters end there, or so near to it that they could hardly go on. Captions end anywhere.
bool vnkLineIsAtMargin(const VNKParaFacts& facts, const VNKLine& each) {
  constexpr double kLater = 4, kNear = 3, kCell = 5;  // ems; the last: of figures and words in a column
  const VNKMargins& margins = facts.margins[each.turn];
  const bool isNear = each.left > (margins.left + margins.right) / 2 && each.right > margins.right - kNear * each.size;
  const bool endsThere = margins.HasAtEnd(each) || vnkLineIsAtEnd(facts, each);
  // Longer texts that end at the margin may be as wide as others there.
  const bool mayBeAlike = isNear && endsThere && !each.fixed && each.right - each.left > kCell * each.size;
  return !each.tab && !each.leader && each.left > margins.left + kLater * each.size && (isNear || endsThere) &&
         !vnkLineBeginsWhereOthersDo(facts.page, each, !mayBeAlike) && !beginsInCell(facts, each) &&
         vnkGetCaptionLabel(vnkLineText(facts.page, each)) == 0;
}

// As the captions of a paper do, which may nearly fill it.
bool vnkLineIsInMiddleOfColumn(const VNKParaFacts& facts, const VNKLine& each) {
  constexpr double kCaption = 0.3;  // ems of white at each side, where others have one
  const VNKLinesAround::Column* column = facts.linesAround.FindColumn(each.left, each.right);
  const double least = vnkGetCaptionLabel(vnkLineText(facts.page, each)) > 0 ? kCaption : 1;
  return column && each.left > column->left + least * each.size && !each.tab && !each.leader &&
         !vnkLineBeginsWhereOthersDo(facts.page, each) &&
         std::abs(each.left - column->left - column->right + each.right) < 2 * kVNKSamePlace;
}

// The only text at its height in a cell, with white at both sides.
bool vnkLineIsInMiddleOfCell(const VNKParaFacts& facts, const VNKLine& each) {
  constexpr double kWhite = 0.9;  // ems
  const auto [left, right] = facts.beside.FindSidesOfCell(each);
  const double before = each.left - left, behind = right - each.right;
  if (each.tab || each.leader || before < kWhite * each.size || !vnkIsAligned(before, behind, each.size)) return false;
  return std::ranges::none_of(facts.page.lines, [&, left = left, right = right](const VNKLine& other) {
    return &other != &each && other.turn == each.turn && other.left > left - kVNKSamePlace &&
           other.right < right + kVNKSamePlace && std::abs(other.base - each.base) < each.size / 2;
  });
}

// Such as the question that ends a talk. The boxes of a slide tell nobody their edges, so its middle is a little off.
static bool isAloneOnSlide(const VNKParaFacts& facts, const VNKLine& each) {
  constexpr double kOff = 0.4, kWhite = 6, kApart = 1.8;  // ems: from the middle, at each side, above and below
  const Rect sheet = vnkPageGetSheet(facts.page, each.turn);
  return sheet.width() > sheet.height() && !each.tab && !each.leader && !each.label &&
         std::abs(rectCentre(sheet).x - (each.left + each.right) / 2) < kOff * each.size &&
         each.left > sheet.left + kWhite * each.size && each.right < sheet.right - kWhite * each.size &&
         !vnkLineBeginsWhereOthersDo(facts.page, each) &&
         std::ranges::none_of(facts.page.lines, [&each](const VNKLine& other) {
           return &other != &each && other.turn == each.turn && std::abs(other.base - each.base) < kApart * each.size;
         });
}

// As titles do, while other text begins at the left, or in the middle, too.
bool vnkLineIsInMiddleOfSheet(const VNKParaFacts& facts, const VNKLine& each) {
  const auto fills = [&](const VNKLine& other) {
    return &other != &each && other.turn == each.turn && vnkIsSamePlace(other.left, each.left);
  };
  if (isAloneOnSlide(facts, each)) return true;
  if (!facts.margins[each.turn].HasInMiddle(each) || each.tab || each.leader ||
      vnkLineBeginsWhereOthersDo(facts.page, each) ||
      (each.left < facts.margins[each.turn].left + kVNKSamePlace && std::ranges::any_of(facts.page.lines, fills)))
    return false;
  // A long title nearly fills the page.
  constexpr double kTitle = 1.3;  // times the size of the text
  const double least = each.size > kTitle * facts.around.size ? 0.2 : 2;
  return std::ranges::any_of(facts.page.lines, [&](const VNKLine& other) {
    return other.turn == each.turn &&
           (other.left < each.left - least * std::min(each.size, other.size) ||
            (other.left > each.left + each.size && facts.margins[each.turn].HasInMiddle(other)));
  });
}

// Names, places and dates below the short lines that people sign on, or on them.
bool vnkLineIsInMiddleOfRule(const VNKParaFacts& facts, const VNKLine& each) {
  constexpr double kWhite = 0.6, kBelow = 2, kOn = 0.6, kLongest = 0.5;  // ems; the last: of the sheet
  const double longest = kLongest * vnkPageGetSheet(facts.page, each.turn).width(),
               same = std::max(2 * kVNKSamePlace, vnkLineGetSlack(each));
  const auto hasMiddleThere = [&](const Rect& rule) {
    const double left = each.left - rule.left, right = rule.right - each.right;
    return rule.width() < longest && rule.bottom > each.base - kOn * each.size &&
           rule.top < each.base + kBelow * each.size && left > kWhite * each.size && std::abs(left - right) < same;
  };
  // But not the first of a list below its title.
  return std::ranges::any_of(vnkPageGetObstacles(facts.page, each.turn).rules, hasMiddleThere) &&
         !vnkLineBeginsWhereOthersDo(facts.page, each);
}

// The label of a box in a drawing. In a high one it stands in the middle of its height, too.
bool vnkLineIsInMiddleOfShape(const VNKParaFacts& facts, const VNKLine& each) {
  constexpr double kWhite = 0.3, kFar = 3, kNearly = 0.3;     // ems; in a long bar a blank more makes no difference
  constexpr double kHigh = 4, kHighest = 12, kMiddle = 0.35;  // likewise; the last: of letters, over their baseline
  return std::ranges::any_of(vnkPageGetObstacles(facts.page, each.turn).pictures, [&](const Rect& shape) {
    const double left = each.left - shape.left, right = shape.right - each.right;
    const double off = (shape.top + shape.bottom) / 2 - each.base - kMiddle * each.size;
    const double highest = std::abs(off) < kWhite * each.size ? kHighest : kHigh;
    return shape.top > each.base + each.size && shape.bottom < each.base - kWhite * each.size &&
           shape.height() < highest * each.size && left > kWhite * each.size &&
           std::abs(left - right) < (left > kFar * each.size ? kNearly : kVNKAligned) * each.size;
  });
}

bool vnkLineIsBelowChart(const VNKParaFacts& facts, const VNKLine& each) {
  constexpr double kFar = 4;  // ems
  constexpr std::ptrdiff_t kFewest = 3;
  const VNKPage& page = facts.page;
  const auto isAbove = [&](const Rect& chart) {
    const double left = each.left - chart.left, right = chart.right - each.right;
    return chart.bottom > each.base && chart.bottom < each.base + kFar * each.size && left > each.size &&
           std::abs(left - right) < std::max(2 * kVNKSamePlace, vnkLineGetSlack(each)) &&
           std::ranges::count_if(page.lines, [&](const VNKLine& line) {
             return line.turn == each.turn && line.base > each.base && line.base < chart.bottom &&
                    vnkIsFigure(vnkLineText(page, line));
           }) >= kFewest;
  };
  return std::ranges::any_of(vnkPageGetObstacles(page, each.turn).pictures, isAbove);
}

bool vnkLineIsBehindPicture(const VNKParaFacts& facts, const VNKLine& each) {
  constexpr double kNear = 1.5, kSmallest = 1.5;  // ems; smaller ones are bullets
  return std::ranges::any_of(vnkPageGetObstacles(facts.page, each.turn).pictures, [&](const Rect& picture) {
    return picture.right < each.left && picture.right > each.left - kNear * each.size &&
           std::min(picture.width(), picture.height()) > kSmallest * each.size && picture.top > each.base + each.size &&
           picture.bottom < each.base + each.size / 2;
  });
}

double vnkLineGetFontHeight(const VNKLine& line) {
  const DKFontFace* face = line.font ? line.font->face() : nullptr;
  if (!face) return 0;
  const DKFaceMetrics metrics = face->metrics();
  return (metrics.ascent - metrics.descent) * line.size;
}

bool vnkLineHasRoom(double white, const VNKLine& above, const VNKLine& next) {
  return white > std::min(above.blank, above.size / 3) + next.firstWord + 0.1 * above.size;
}

// What stands beside other lines of their frame is not beside them. Narrow running text ends in white, too, but hardly
// all of its lines begin with capitals or figures.
bool vnkLinesAreInTheOpen(const VNKParaFacts& facts, const VNKGalley& galley, std::span<const std::uint32_t> lines) {
  constexpr std::size_t kFewest = 3;
  constexpr double kNarrowest = 12, kGutter = 4;  // ems of running text; of white that may part two columns of it
  if (lines.size() < kFewest || galley.running || facts.cells.Get(galley)) return false;
  const VNKLine &head = facts.page.lines[lines.front()], &last = facts.page.lines[lines.back()];
  VNKGalley part;
  part.turn = galley.turn;
  part.place = galley.place;
  part.lines.assign(lines.begin(), lines.end());
  part.box = {head.top, head.left, last.bottom, head.right};
  for (const std::uint32_t i : lines) part.box.right = std::max(part.box.right, facts.page.lines[i].right);
  const double end = std::min({facts.margins[galley.turn].right, facts.beside.FindRight(part),
                               facts.beside.FindPicture(part), facts.beside.FindInShape(part)});
  if (end - part.box.right < kGutter * head.size) return false;
  const auto isEntry = [&](std::uint32_t i) {
    const VNKLine& each = facts.page.lines[i];
    return !each.hyphen && !each.label && !each.leader && !each.fixed &&
           each.right - each.left < kNarrowest * each.size && vnkIsAligned(each.left, head.left, each.size);
  };
  const auto goesOn = [&](std::uint32_t first, std::uint32_t second) {
    const VNKLine &above = facts.page.lines[first], &next = facts.page.lines[second];
    return vnkIsSamePlace(above.right, next.right) ||  // at an edge of their own
           !vnkLineHasRoom((next.lower ? part.box.right : end) - above.right, above, next);
  };
  return std::ranges::all_of(lines, isEntry) && std::ranges::adjacent_find(lines, goesOn) == lines.end();
}

bool vnkLineLeadsToValue(const VNKPage& page, const VNKLine& each) {
  if (each.label || each.right - each.textLeft >= each.textLeft - each.left) return false;
  istrview before;
  for (const std::uint32_t i : each.words)
    if (const VNKWord& word = page.words[i]; !word.blank && word.left < each.textLeft) before = vnkWordText(page, word);
  return !before.ends_with(u':');
}
