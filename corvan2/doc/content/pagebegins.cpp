#include "corvan2/doc/content/pagebegins.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <vector>

#include "corvan2/doc/items/ditem.h"

// What the beginning of a page would have taken at the end of the one before, in points.
static double findRoomFor(const DItem& first) {
  constexpr double kLines = 3, kNextLines = 48;  // a paragraph may be parted behind two; what a title keeps with it
  const auto* para = std::get_if<ParaInfo>(&first.what);
  if (!para) return first.box.height();
  if (para->heading) return first.box.height() + kNextLines;
  return std::min(first.box.height(), kLines * std::max(para->props.leading, 1.0));
}

// Where the text of full pages ends. What reaches further down on one page alone isn't text, and pages with much white
// at their foot are full where several end alike.
static double findFoot(const VNKContent& content) {
  constexpr double kMost = 0.15, kMuch = 0.3, kNear = 12;  // of a page; points
  constexpr std::size_t kSeveral = 3;
  if (content.pages.empty()) return 0;
  const double high = content.pages.back().height;
  std::vector<double> ends;
  for (const VNKPageLook& look : content.pages) ends.push_back(look.bottom);
  std::ranges::sort(ends);
  const auto alike = [&](std::size_t first, std::size_t count) {
    return first + count <= ends.size() && ends[first + count - 1] - ends[first] < kNear;
  };
  for (std::size_t i = 0; i < ends.size() && ends[i] < kMuch * high; ++i)
    if (alike(i, ends[i] < kMost * high ? 2 : kSeveral)) return ends[i];
  return std::min(ends.front(), kMost * high);
}

// Where the footnotes of a page begin; 0 where it has none.
static double findNotes(const VNKContent& content, int page) {
  double top = 0;
  for (const std::vector<DItem>& note : content.notes)
    if (!note.empty() && note.front().page == page) top = std::max(top, note.front().box.top);
  return top;
}

// The letters of a text by their size, also of texts beside each other.
static void countSizes(const VNKContent& content, const DItem& item, std::map<double, std::size_t>& sizes) {
  if (const auto* para = std::get_if<ParaInfo>(&item.what))
    for (const TextRun& run : para->runs)
      sizes[content.styles[static_cast<std::size_t>(run.style)].size] += run.text.size();
  if (const auto* table = std::get_if<VNKTable>(&item.what))
    for (const auto& row : table->rows)
      for (const VNKTableCell& cell : row)
        for (const DItem& each : cell.items) countSizes(content, each, sizes);
}

// The size of a title that heads its page; 0 for other items.
static double findTitle(const VNKContent& content, const DItem& item, double usual) {
  constexpr double kLarger = 1.5;
  const auto* table = std::get_if<VNKTable>(&item.what);
  std::map<double, std::size_t> sizes;
  if (!table || (table->placed && table->rows.size() == 1)) countSizes(content, item, sizes);
  return !sizes.empty() && sizes.rbegin()->first > kLarger * usual ? sizes.rbegin()->first : 0;
}

std::set<const DItem*> vnkContentFindPageBegins(const VNKContent& content, const std::set<int>& white) {
  constexpr double kFree = 0.2;                  // of a page; text would have found room in more
  constexpr double kFirstLine = 18, kSure = 30;  // points; that are free beyond what would have found room
  struct Page {
    double end = 0;
    const DItem* first = nullptr;
  };
  std::map<int, Page> pages;
  for (const DItem& item : content.items) {
    const auto [page, fresh] = pages.try_emplace(item.page, Page{item.box.bottom, &item});
    page->second.end = std::min(page->second.end, item.box.bottom);
  }
  std::map<double, std::size_t> sizes;
  for (const DItem& item : content.items) countSizes(content, item, sizes);
  const double usual =
      sizes.empty() ? 0 : std::ranges::max_element(sizes, {}, [](const auto& each) { return each.second; })->first;
  const double foot = findFoot(content);
  std::set<const DItem*> begins;
  double before = 0;  // how much of the last page is free; blank ones don't count
  double title = 0;   // that heads it: the next page has one of its own
  for (const VNKPageLook& look : content.pages) {
    const auto page = pages.find(look.page);
    if (page == pages.end()) continue;
    const auto& [end, first] = page->second;
    // A paragraph from the page before may go on above it.
    const bool isAtTop = first->box.top > look.height - look.top - kFirstLine;
    const double needed = std::min(findRoomFor(*first) + kSure, kFree * look.height);
    const double own = findTitle(content, *first, usual);
    if ((before > needed || (own > 0 && own == title)) && isAtTop) begins.insert(first);
    title = own;
    const double notes = findNotes(content, look.page);
    before = white.contains(look.page) ? HUGE_VAL : notes > 0 ? end - notes : std::min(end, look.bottom) - foot;
  }
  return begins;
}
