/*
 * Keeps the list of items while pages are read, and answers where things stand on the page whose
 * turn it is. `starts` runs parallel to `content.items`, so items should be added and removed
 * through the methods here, which change both. Begin marks with `before` where the page's items
 * start; boxes are brought to the shown page before they are compared. Headers, grounds and the
 * like are kept from page to page, while columns, tables and crops are not.
 */
#include "corvan2/doc/items/pageitems.h"

#include <algorithm>
#include <utility>

#include "corvan2/page/basics/vnkpage.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dktlplace.h"

void VNKPageItems::Begin(DKPage* next, int number) {
  page = next;
  index = number;
  // Has to be taken before any item of the new page is added, since Take moves nothing that is in
  // front of it.
  before = size();
  shown = dkPageGetMatrix(page);
  text = {};
  columns.clear();
  listings.clear();
  crops.clear();
  images.clear();
  charts.clear();
  tables.clear();
  turns.clear();
  goesOn = false;
}

void VNKPageItems::Add(DItem item, Point start) {
  content.items.push_back(std::move(item));
  starts.push_back(start);
}

void VNKPageItems::Insert(std::size_t place, DItem item, Point start) {
  // `place` may be the size, which puts the item at the end.
  const auto at = static_cast<std::ptrdiff_t>(place);
  content.items.insert(content.items.begin() + at, std::move(item));
  starts.insert(starts.begin() + at, start);
}

void VNKPageItems::InsertByHeight(DItem item) {
  // The binary search needs the items sorted by page.
  const auto first = std::ranges::lower_bound(content.items, item.page, {}, &DItem::page);
  const auto place = std::find_if(first, content.items.end(), [&item](const DItem& each) {
    return each.page != item.page || rectCentre(each.box).y <= rectCentre(item.box).y;
  });
  // What began the page stands below it now.
  if (auto* para = std::get_if<ParaInfo>(&item.what); para && place != content.items.end() && place->page == item.page)
    if (auto* below = std::get_if<ParaInfo>(&place->what)) para->newPage |= std::exchange(below->newPage, false);
  const auto look = std::ranges::find(content.pages, item.page, &VNKPageLook::page);
  if (look != content.pages.end()) {
    // Margins can shrink here but not grow: on a page 800 high with a top margin of 60, an item
    // whose top is at 770 leaves 30. One that reaches over the edge leaves 0.
    look->top = std::clamp(look->height - item.box.top, 0.0, look->top);
    look->bottom = std::clamp(item.box.bottom, 0.0, look->bottom);
  }
  // Kept as a number, because inserting makes the iterator invalid.
  const auto at = static_cast<std::size_t>(place - content.items.begin());
  Insert(at, std::move(item));
  // Visits the item above the new one and the new one itself, as the white below just these two
  // has changed. At place 0 there is none above.
  for (std::size_t i = std::max<std::size_t>(at, 1) - 1; i <= at && i + 1 < size(); ++i) {
    ParaInfo* para = GetPara(i);
    if (!para || content.items[i].page != content.items[i + 1].page) continue;
    const double white =
        content.items[i].box.bottom - content.items[i + 1].box.top - (para->ruleBelow ? para->ruleBelow->distance : 0);
    para->props.spaceAfter = std::clamp(white, 0.0, kVNKMostWhite);
  }
}

void VNKPageItems::Erase(std::size_t i) {
  const auto at = static_cast<std::ptrdiff_t>(i);
  content.items.erase(content.items.begin() + at);
  starts.erase(starts.begin() + at);
}

// A paragraph without runs has size 0.
double VNKPageItems::GetSize(const ParaInfo& para) const {
  return para.runs.empty() ? 0 : content.styles[static_cast<std::size_t>(para.runs[0].style)].size;
}

Rect VNKPageItems::GetShownBox(const VNKPage& analysed, const Rect& box) const {
  if (analysed.turns.empty()) return dkRectTransform(box, shown);  // it has no text
  // Analysed boxes are in the space of the main turn, so that turn comes first and the page's own
  // matrix after it.
  return dkRectTransform(box, dkMatrixConcat(analysed.turns[analysed.mainTurn], shown));
}

Rect VNKPageItems::GetShownBox(const DKTLStory& story, const DKTLLine& line) const {
  return dkRectTransform(dkTLLineGetBox(line), dkMatrixConcat(story.galleys[line.galley].turn, shown));
}

Rect VNKPageItems::GetColumn(const Rect& box) const {
  const auto found =
      std::ranges::find_if(columns, [&](const Rect& each) { return rectHasPoint(each, rectCentre(box)); });
  if (found == columns.end()) return {};
  // The margins narrow the column at its sides; top and bottom stay as they were found.
  return {found->top, std::max(found->left, text.left), found->bottom, std::min(found->right, text.right)};
}

bool VNKPageItems::IsInTable(const Rect& box) const {
  return std::ranges::any_of(tables, [&](const VNKTableArea& area) { return rectHasPoint(area.box, rectCentre(box)); });
}

double vnkItemGetWhiteAbove(const DItem& item) {
  double white = HUGE_VAL;
  if (const auto* table = std::get_if<VNKTable>(&item.what)) {
    if (!table->placed) return 0;
    // The first row decides, so a placed table needs at least one. A cell whose texts don't stand
    // at the top makes the white 0, otherwise the smallest of the cells counts, and empty cells
    // are passed over.
    for (const VNKTableCell& cell : table->rows.front())
      if (cell.texts != VNKTableCell::Top)
        white = 0;
      else if (!cell.items.empty())
        white = std::min(white, vnkItemGetWhiteAbove(cell.items.front()));
    return white == HUGE_VAL ? 0 : white;
  }
  const auto* para = std::get_if<ParaInfo>(&item.what);
  if (!para || para->props.leading <= 0) return 0;
  // The number of lines is guessed from the height: 22 points with a leading of 12 are two lines,
  // 24 points, which leaves 2 above. A box higher than its lines gives 0.
  const double lines = std::max(std::round(item.box.height() / para->props.leading), 1.0);
  return std::max(lines * para->props.leading - item.box.height(), 0.0);
}
