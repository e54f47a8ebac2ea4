#include "talvek3/writers/exportsections.h"

#include <algorithm>
#include <cmath>

namespace {

// `part`: of the pages, that may have less.
double usualMargin(std::vector<double> margins, double otherwise, double part) {
  constexpr double kLeast = 18;
  if (margins.empty()) return otherwise;
  const auto usual = margins.begin() + static_cast<std::ptrdiff_t>(part * static_cast<double>(margins.size()));
  std::ranges::nth_element(margins, usual);
  return std::max(*usual, kLeast);
}

}  // namespace

std::vector<ExportSection> exportFindSections(const VNKContent& content) {
  constexpr double kSame = 2, kFull = 0.1;
  std::vector<std::vector<const VNKPageLook*>> alike;
  for (const VNKPageLook& page : content.pages) {
    if (alike.empty() || std::fabs(alike.back()[0]->width - page.width) > kSame ||
        std::fabs(alike.back()[0]->height - page.height) > kSame)
      alike.emplace_back();
    alike.back().push_back(&page);
  }
  std::vector<ExportSection> sections;
  for (const auto& pages : alike) {
    ExportSection section{pages[0]->width, pages[0]->height};
    const auto usual = [&](double VNKPageLook::*side, double otherwise, double part = 0.25) {
      std::vector<double> margins;
      for (const VNKPageLook* page : pages)
        if (page->left + page->right > 0) margins.push_back(page->*side);
      return usualMargin(std::move(margins), otherwise, part);
    };
    section.left = std::min(usual(&VNKPageLook::left, section.left), section.width / 3);
    section.right = std::min(usual(&VNKPageLook::right, section.right), section.width / 3);
    section.top = std::min(usual(&VNKPageLook::top, section.top), section.height / 3);
    section.bottom = std::min(usual(&VNKPageLook::bottom, section.bottom, kFull), section.height / 3);
    // A single page doesn't tell how far down its text may reach: as near to the edge as it begins, or to its foot.
    constexpr double kAboveFoot = 9;
    double least = section.top;
    for (const DItem& item : content.footer) least = std::max(least, item.box.top + kAboveFoot);
    if (pages.size() == 1) section.bottom = std::min(section.bottom, least);
    // Other fonts may set lines a little farther apart, and a page should still hold what it held.
    constexpr double kSlack = 18;
    section.bottom -= std::min(kSlack, section.bottom / 4);
    for (const VNKPageLook* page : pages) {
      const bool first = sections.empty();
      if (page == pages.front() || sections.back().numbers != page->numbers) {
        section.countsAnew =
            first ? page->number != 1 || page->numbers != 'D' : sections.back().numbers != page->numbers;
        section.number = page->number;
        section.numbers = page->numbers;
        sections.push_back(section);
      }
      sections.back().pages.push_back(page->page);
    }
  }
  if (sections.empty()) sections.emplace_back();
  return sections;
}
