/*
 * Picks the pages of a flowing content whose texts should keep their places, and puts a second,
 * laid-out reading of them into it. exportFindPlaced weighs how each page looks against how the
 * document looks as a whole. exportPlacePages shifts the numbers in the new items past those
 * already in use, passes link targets on to them, and only then removes what flowed on the same
 * pages.
 */
#include "talvek3/writers/exportplaced.h"

#include <algorithm>
#include <iterator>

#include "corvan2/doc/items/itemtexts.h"

namespace {

// The last lines of a page of cards may have gone over to another one, which isn't designed by itself.
bool isMostlyDesigned(const VNKContent& content) {
  // Doubled, so that nothing is halved: 3 designed pages of 5 give 6 against 5. Only an exact tie
  // goes on to count letters.
  const auto designed = 2 * std::ranges::count_if(content.pages, &VNKPageLook::designed);
  if (designed != std::ssize(content.pages)) return designed > std::ssize(content.pages);
  std::size_t most = 0, all = 0;
  // equal_range needs the items in the order of their pages.
  for (const VNKPageLook& page : content.pages)
    for (const DItem& item : std::ranges::equal_range(content.items, page.page, {}, &DItem::page)) {
      const std::size_t letters = vnkItemsGetText({item}).size();
      all += letters;
      if (page.designed) most += letters;
    }
  return 2 * most > all;
}

void countOn(int& number, std::size_t before) {
  if (number >= 0) number += static_cast<int>(before);
}

// Office programs count notes in their order, also those that no text refers to.
template <class IsPlaced>
void dropNotes(VNKContent& content, const IsPlaced& isPlaced) {
  std::vector<std::vector<DItem>> notes;
  std::vector<int> numbers;
  for (std::vector<DItem>& note : content.notes) {
    // The number a note will have if it stays: with the second of three dropped, these are 0, 1,
    // 1.
    numbers.push_back(static_cast<int>(notes.size()));
    if (note.empty() || !isPlaced(note.front().page)) notes.push_back(std::move(note));
  }
  content.notes = std::move(notes);
  vnkForEachItem(content.items, [&numbers](DItem& item) {
    if (auto* para = std::get_if<ParaInfo>(&item.what))
      for (TextRun& run : para->runs)
        if (run.note >= 0) run.note = numbers[static_cast<std::size_t>(run.note)];
  });
}

}  // namespace

std::vector<int> exportFindPlaced(const VNKContent& content) {
  const bool mostly = isMostlyDesigned(content);
  std::vector<int> pages;
  // In a mostly designed document one of the two signs is enough, `designed` or no `runs`;
  // elsewhere a page must show both.
  for (const VNKPageLook& page : content.pages)
    if (mostly ? page.designed || !page.runs : page.designed && !page.runs) pages.push_back(page.page);
  return pages;
}

void exportPlacePages(VNKContent placed, VNKContent& content) {
  // Taken before anything is appended: with 5 styles here, style 2 of `placed` becomes 7.
  const std::size_t styles = content.styles.size(), links = content.links.size();
  const auto targets = static_cast<std::size_t>(content.targets);
  vnkForEachItem(placed.items, [&](DItem& item) {
    for (int& target : item.targets) countOn(target, targets);
    auto* para = std::get_if<ParaInfo>(&item.what);
    if (!para) return;
    countOn(para->labelStyle, styles);
    for (TextRun& run : para->runs) {
      countOn(run.style, styles);
      countOn(run.link, links);
    }
  });
  for (VNKContentLink& link : placed.links) countOn(link.target, targets);
  std::ranges::move(placed.styles, std::back_inserter(content.styles));
  std::ranges::move(placed.links, std::back_inserter(content.links));
  content.targets += placed.targets;
  const auto isPlaced = [&placed](int page) {
    return std::ranges::find(placed.pages, page, &VNKPageLook::page) != placed.pages.end();
  };
  for (VNKPageLook& page : content.pages) page.designed = isPlaced(page.page);
  // Links from other pages lead to the first text of theirs.
  for (const DItem& item : content.items) {
    // Needs both sets of items still in place, so it comes before the move and the erasing below.
    const auto first = std::ranges::find(placed.items, item.page, &DItem::page);
    if (first != placed.items.end())
      first->targets.insert(first->targets.end(), item.targets.begin(), item.targets.end());
  }
  content.placed = std::move(placed.items);
  for (std::vector<DItem>* items : {&content.items, &content.backdrops})
    std::erase_if(*items, [&isPlaced](const DItem& item) { return isPlaced(item.page); });
  dropNotes(content, isPlaced);
}
