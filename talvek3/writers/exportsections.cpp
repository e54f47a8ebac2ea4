/*
 * Splits the pages of a document into sections that share size, margins, heads and a style of
 * numbers, and measures the white that an export should keep on them. exportFindSections comes
 * first: exportFindWhite, exportLevelsColumns and the places of header and footer read the margins
 * that it settled. Boxes are measured upwards from the lower edge of the page, so a bottom margin
 * compares directly with the bottom of a box. Items and heads must be in the order of their pages,
 * since they are searched by bisection. Sections and the map of white point into the content,
 * which has to stay in place while they are used.
 */
#include "talvek3/writers/exportsections.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <map>
#include <utility>

#include "corvan2/doc/content/pageheads.h"

namespace {

constexpr double kLeast = 18;  // points, of a margin

// `part`: of the pages, that may have less.
double usualMargin(std::vector<double> margins, double otherwise, double part) {
  if (margins.empty()) return otherwise;
  // The index rounds down: of eight margins, a part of 0.25 takes the third smallest and 0.1 the
  // smallest. The part must stay below 1, or the index would reach the end.
  const auto usual = margins.begin() + static_cast<std::ptrdiff_t>(part * static_cast<double>(margins.size()));
  std::ranges::nth_element(margins, usual);
  return std::max(*usual, kLeast);
}

// Whether a picture is all that it shows, as scans among letters are.
bool fillsPage(const VNKContent& content, const VNKPageLook& page) {
  constexpr double kMost = 0.8;  // of its height
  const auto items = std::ranges::equal_range(content.items, page.page, {}, &DItem::page);
  return items.size() == 1 && std::holds_alternative<PictureInfo>(items.front().what) &&
         items.front().box.height() > kMost * page.height;
}

}  // namespace

std::vector<ExportSection> exportFindSections(const VNKContent& content) {
  constexpr double kSame = 2, kFull = 0.1, kEdge = 9;  // points; of the pages; points around scans
  const auto isPlaced = [&content](const VNKPageLook& page) { return page.designed && !content.placed.empty(); };
  std::vector<std::vector<const VNKPageLook*>> alike;
  bool wasScan = false;
  for (const VNKPageLook& page : content.pages) {
    // The exchange stands outside the condition below, so that it happens for each page even where
    // an earlier test there already decides.
    const bool isScan = fillsPage(content, page), isOther = std::exchange(wasScan, isScan) != isScan;
    // Sizes are compared with the first page of the group, not the previous one, so small
    // differences can't add up: widths of 595, 596.5 and 598 start a new group at the third. A
    // placed page always stays alone, as it parts from both neighbours.
    if (alike.empty() || isOther || isPlaced(page) || isPlaced(*alike.back()[0]) ||
        std::fabs(alike.back()[0]->width - page.width) > kSame ||
        std::fabs(alike.back()[0]->height - page.height) > kSame)
      alike.emplace_back();
    alike.back().push_back(&page);
  }
  std::vector<ExportSection> sections;
  for (const auto& pages : alike) {
    ExportSection section{pages[0]->width, pages[0]->height};
    section.placed = isPlaced(*pages[0]);
    const auto usual = [&](double VNKPageLook::*side, double otherwise, double part = 0.25) {
      std::vector<double> margins;
      for (const VNKPageLook* page : pages)
        if (page->left + page->right > 0) margins.push_back(page->*side);
      return usualMargin(std::move(margins), otherwise, part);
    };
    // These limits keep at least a third of the width for text, however wide the margins were
    // measured.
    if (const auto [left, right] = vnkFindSideMargins(pages); left + right > 0) {
      section.left = std::clamp(left, kLeast, section.width / 3);
      section.right = std::clamp(right, kLeast, section.width / 3);
    }
    section.top = std::min(usual(&VNKPageLook::top, section.top), section.height / 3);
    section.bottom = std::min(usual(&VNKPageLook::bottom, section.bottom, kFull), section.height / 3);
    if (section.placed || fillsPage(content, *pages[0]))
      section.left = section.right = section.top = section.bottom = kEdge;
    // Pages that end early, as slides do, don't tell how far down their text may reach: as near to the edge as it
    // begins, or to its foot.
    constexpr double kAboveFoot = 9, kEarly = 0.2;  // points; of the page
    double least = section.top;
    for (const DItem& item : content.footer) least = std::max(least, item.box.top + kAboveFoot);
    // For a page 800 high with a bottom margin of 200, a top margin of 70 and no footer, 200 is
    // more than a fifth of the height, so the margin drops to 70. The slack below then leaves
    // 52.5.
    if (pages.size() == 1 || section.width > section.height || section.bottom > kEarly * section.height)
      section.bottom = std::min(section.bottom, least);
    // Other fonts may set lines a little farther apart, and a page should still hold what it held.
    constexpr double kSlack = 18;
    section.bottom -= std::min(kSlack, section.bottom / 4);
    for (const VNKPageLook* page : pages) {
      // Pages lie in one array, so this is the previous page of the document, even if it belongs
      // to another group. It is null only for the very first page, where the test for the front of
      // the group keeps it from being read.
      const VNKPageLook* before = page == &content.pages.front() ? nullptr : page - 1;
      // The last heads that begin on this page or before it apply; pages ahead of the first heads
      // have none.
      const auto behind = std::ranges::upper_bound(content.heads, page->page, {}, &VNKHeads::page);
      const VNKHeads* heads = behind == content.heads.begin() ? nullptr : &*std::prev(behind);
      if (page == pages.front() || before->numbers != page->numbers || section.heads != heads) {
        const bool wasCounted = !before || before->number > 0;
        // Counting goes on only if the previous page was counted, has the same style and a number
        // one lower. The first page of the document is measured against 1 in style 'D', so a plain
        // start needs no new count.
        section.countsAnew = !wasCounted || page->numbers != (before ? before->numbers : 'D') ||
                             page->number != (before ? before->number + 1 : 1);
        section.heads = heads;
        section.number = page->number;
        section.numbers = page->numbers;
        sections.push_back(section);
      }
      sections.back().pages.push_back(page->page);
    }
  }
  // A document without pages still gets one section with default values.
  if (sections.empty()) sections.emplace_back();
  return sections;
}

// What the lines of two paragraphs take of the white between them.
static double findRoomForRules(const DItem& above, const DItem& below) {
  const auto *first = std::get_if<ParaInfo>(&above.what), *next = std::get_if<ParaInfo>(&below.what);
  return (first && first->ruleBelow ? first->ruleBelow->distance : 0) +
         (next && next->ruleAbove ? next->ruleAbove->distance : 0);
}

std::map<const DItem*, double> exportFindWhite(const VNKContent& content, const std::vector<ExportSection>& sections) {
  constexpr double kWide = 36, kMuch = 0.15;   // points; of a page
  constexpr double kKept = 0.85, kSlack = 30;  // of it; points: other fonts and white around pictures need more room
  constexpr double kFree = 0.1;                // of a page, below its last text: there is room for all of its white
  std::map<const DItem*, double> found;
  for (const VNKPageLook& look : content.pages) {
    const auto items = std::ranges::equal_range(content.items, look.page, {}, &DItem::page);
    std::vector<std::pair<const DItem*, double>> wide;
    double total = 0, foot = look.height;
    for (const DItem& item : items) {
      foot = std::min(foot, item.box.bottom);
      if (&item == &items.back()) break;
      // The upper and lower edge of the gap. The next item exists, because the loop has stopped at
      // the last one, which still counted for the foot.
      const double top = item.box.bottom, bottom = (&item)[1].box.top;
      // Something beside the gap that reaches into it by more than a point means that it isn't
      // white across the page. The two neighbours themselves never match.
      const auto isIn = [&](const DItem& other) { return other.box.top > bottom + 1 && other.box.bottom < top - 1; };
      const auto* picture = std::get_if<PictureInfo>(&item.what);
      if (top - bottom < kWide || item.column.count > 1 || (picture && !picture->captions.empty()) ||
          std::ranges::any_of(items, isIn))
        continue;
      wide.emplace_back(&item, top - bottom - findRoomForRules(item, (&item)[1]));
      total += top - bottom;
    }
    const auto section = std::ranges::find_if(sections, [&](const ExportSection& each) {
      return std::ranges::find(each.pages, look.page) != each.pages.end();
    });
    const double free = section == sections.end() ? 0 : foot - section->bottom;  // less than 0: has to come up
    const bool hasNotes = std::ranges::any_of(content.notes, [&look](const std::vector<DItem>& note) {
      return !note.empty() && note.front().page == look.page;
    });
    const bool fits = free > kFree * look.height && !hasNotes;
    if (!fits && total < kMuch * look.height) continue;
    // With 200 points of white and text that ends 20 below the margin, 0.85 - (20 + 30) / 200
    // keeps 0.6, so a gap of 80 becomes 48. A share of 0 still enters the items, with no white.
    const double kept = fits ? 1 : std::max(kKept - (std::max(-free, 0.0) + kSlack) / total, 0.0);
    for (const auto& [item, white] : wide) found.emplace(item, kept * white);
  }
  return found;
}

bool exportBeginsList(const DItem& before, const DItem& item) {
  // Two list items in a row belong to different lists if their column number differs, or if a page
  // ends between them.
  return before.column.list && item.column.list &&
         (before.column.number != item.column.number || before.page != item.page);
}

bool exportLevelsColumns(const std::vector<DItem>& items, const ExportSection& section) {
  constexpr double kLines = 36;  // points
  if (items.empty() || items.back().column.count < 2) return false;
  double lowest = section.height;
  // Only the last page counts, and on it only items in columns. With a bottom margin of 54, they
  // must all end above 90.
  for (const DItem& item : std::ranges::equal_range(items, items.back().page, {}, &DItem::page))
    if (item.column.count > 1) lowest = std::min(lowest, item.box.bottom);
  return lowest > section.bottom + kLines;
}

static Rect boxOf(const std::vector<DItem>& items) {
  Rect box;
  for (const DItem& item : items) box = rectAddRect(box, item.box);
  return box;
}

double exportFindHeaderPlace(const ExportSection& section) {
  const Rect head = section.heads ? boxOf(section.heads->header.all) : Rect();
  constexpr double kTaller = 1.25;  // lines of other fonts may be, and would push the text away
  if (head.height() <= 0) return section.top / 2;
  // The header keeps its distance from the upper edge unless it would come too near the text. With
  // a top margin of 72 and a header 40 high, 72 - 50 leaves 22, even if it stood at 36.
  const double place = std::min(section.height - head.top, section.top - kTaller * head.height());
  return std::clamp(place, 0.0, section.top / 2);
}

double exportFindFooterPlace(const ExportSection& section) {
  const Rect foot = section.heads ? boxOf(section.heads->footer.all) : Rect();
  if (foot.height() <= 0) return section.bottom / 2;
  // The footer ends up no higher than it stood, and lower if the margin is too small for it: a
  // margin of 36 and a height of 12 give at most 24. The inner maximum keeps the limits in order
  // for a box that reaches below the page.
  return std::clamp(section.bottom - foot.height(), 0.0, std::max(foot.bottom, 0.0));
}
