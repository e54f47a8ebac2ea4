#include "corvan2/doc/content/contentbackdrops.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <utility>

#include "corvan2/doc/content/contentpictures.h"
#include "corvan2/doc/content/scanmarks.h"
#include "corvan2/doc/items/contentlooks.h"
#include "corvan2/doc/items/grounds.h"
#include "corvan2/doc/items/pageitems.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/rules.h"
#include "dkd/document/dkpage.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvisual.h"

namespace {

constexpr std::size_t kMany = 3000;  // objects of a map
constexpr double kSmallest = 24;     // points; smaller ones are signs beside texts

bool isWhite(const DKVisual* visual) {
  if (visual->kind != DKVisualKind::Path) return false;
  const auto* path = static_cast<const DKPathObject*>(visual);
  const auto isUnseen = [](const DKColour& colour) { return !colour.isPattern() && vnkIsWhite(colour.rgb()); };
  return (!path->fill || isUnseen(path->gstate->fill)) && (!path->stroke || isUnseen(path->gstate->stroke));
}

}  // namespace

std::vector<DKVisual*> vnkPageListDrawn(DKPage* page) {
  std::vector<DKVisual*> drawn;
  const DKGroup* root = dkPageGetContent(page)->root;
  for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
    if (each->kind != DKVisualKind::Text && each->kind != DKVisualKind::Group && each->kind != DKVisualKind::Mark)
      drawn.push_back(each);
  return drawn;
}

void vnkItemsFindBackdrops(VNKPageItems& items) {
  const std::vector<DKVisual*> drawn = vnkPageListDrawn(items.page);
  if (drawn.size() > kMany || items.size() == items.before || vnkPageIsScan(items.page)) return;
  const Rect sheet{dkPageGetShownHeight(items.page), 0, 0, dkPageGetShownWidth(items.page)};
  const VNKPagePictures pictures(items);
  for (std::size_t i = 0; i < drawn.size(); ++i) {
    Rect box;
    if (!vnkGetSeenBox(items.page, drawn[i], box)) continue;
    if (!rectIntersect(box, dkRectTransform(box, items.shown), sheet)) continue;
    if (std::min(box.width(), box.height()) > kVNKRuleThin && !pictures.IsField(box))
      items.backdrops.push_back({items.index, static_cast<int>(i), box, isWhite(drawn[i]),
                                 vnkGetPlainBox(drawn[i], box), drawn[i]->kind == DKVisualKind::Image});
  }
}

namespace {

using Boxes = std::map<int, std::vector<Rect>>;  // by page

// Cells with a ground of their own.
void addGrounds(const DItem& item, Boxes& boxes) {
  const auto* table = std::get_if<VNKTable>(&item.what);
  for (std::size_t row = 0; table && row < table->rows.size(); ++row)
    for (const VNKTableCell& cell : table->rows[row])
      if (cell.ground) boxes[item.page].push_back(cell.box);
}

// What items show of drawings: pictures all that is in them, and tables the grounds of their cells and lines between.
// Texts that only stand beside each other show no lines.
Boxes findShown(VNKContent& content) {
  Boxes boxes;
  const auto look = [&boxes](const DItem& item) {
    if (std::holds_alternative<ParaInfo>(item.what)) return;
    const auto* table = std::get_if<VNKTable>(&item.what);
    if (table && table->placed)
      addGrounds(item, boxes);
    else
      boxes[item.page].push_back(item.box);
  };
  vnkForEachItem(content.items, look);
  for (const std::vector<DItem>* heads : {&content.header, &content.footer})
    for (const DItem& head : *heads)
      if (std::holds_alternative<PictureInfo>(head.what))
        for (const VNKPageLook& page : content.pages) boxes[page.page].push_back(head.box);
  return boxes;
}

// Light ones are those of heads and feet, too, which lie on the same bars on each page. In a cell with a ground they
// stay light.
Boxes findTexts(VNKContent& content, bool onlyLight) {
  Boxes boxes;
  const auto isLight = [&content](const TextRun& run) {
    return vnkIsLight(content.styles[static_cast<std::size_t>(run.style)].colour);
  };
  const auto counts = [&](const DItem& item) {
    const auto* para = std::get_if<ParaInfo>(&item.what);
    return para && (!onlyLight || std::ranges::any_of(para->runs, isLight));
  };
  Boxes grounds;
  if (onlyLight) vnkForEachItem(content.items, [&grounds](const DItem& item) { addGrounds(item, grounds); });
  vnkForEachItem(content.items, [&](const DItem& item) {
    const auto isBehind = [&item](const Rect& box) { return rectHasPoint(box, rectCentre(item.box)); };
    if (counts(item) && std::ranges::none_of(grounds[item.page], isBehind)) boxes[item.page].push_back(item.box);
  });
  if (!onlyLight) return boxes;
  for (std::vector<DItem>* heads : vnkContentListTexts(content))
    if (heads != &content.items)
      vnkForEachItem(*heads, [&](const DItem& item) {
        if (!counts(item)) return;
        for (const VNKPageLook& page : content.pages) boxes[page.page].push_back(item.box);
      });
  return boxes;
}

using Group = std::vector<VNKBackdropPart>;

constexpr double kTallest = 0.25;  // of the page: what is higher doesn't fit its texts any more in other fonts

bool isTall(const VNKPageLook& page, const Rect& box) {
  return box.height() > kTallest * page.height;
}

bool isAtEdge(const VNKPageLook& page, const Rect& box) {
  constexpr double kEdge = 2;  // points
  return box.left < kEdge || box.bottom < kEdge || box.right > page.width - kEdge || box.top > page.height - kEdge;
}

// What lies on each other is one picture, and what touches.
void addPart(std::vector<Group>& groups, const VNKBackdropPart& part) {
  constexpr double kTouch = 1;  // point
  Rect near = part.box;
  rectGrow(near, kTouch, kTouch);
  Group group;
  std::erase_if(groups, [&](const Group& other) {
    if (std::ranges::none_of(other, [&near](const VNKBackdropPart& each) { return rectOverlap(each.box, near); }))
      return false;
    group.insert(group.end(), other.begin(), other.end());
    return true;
  });
  group.push_back(part);
  groups.push_back(std::move(group));
}

// The ground of a line or a paragraph goes with it, also where it lies on an adornment of the page. A white one is seen
// only there.
std::vector<Group> findGroups(const VNKPageLook& page, const std::vector<VNKBackdropPart>& parts,
                              const std::vector<Rect>& texts) {
  std::vector<Group> small, groups;
  std::vector<const VNKBackdropPart*> others;
  for (const VNKBackdropPart& part : parts)
    if (isTall(page, part.box) || isAtEdge(page, part.box))
      others.push_back(&part);
    else
      addPart(small, part);
  const auto hasText = [&texts](const VNKBackdropPart& part) {
    return std::ranges::any_of(texts, [&part](const Rect& text) { return rectHasPoint(part.box, rectCentre(text)); });
  };
  const auto loose = std::ranges::partition(small, [&](const Group& group) {
    return !std::ranges::any_of(group, hasText) || std::ranges::all_of(group, &VNKBackdropPart::white);
  });
  for (const VNKBackdropPart* part : others) addPart(groups, *part);
  for (auto group = small.begin(); group != loose.begin(); ++group)
    for (const VNKBackdropPart& part : *group) addPart(groups, part);
  groups.insert(groups.end(), loose.begin(), loose.end());  // on top
  return groups;
}

// Texts don't stay in boxes beside each other, as posters have them: what is left is the ground of these.
void dropBoxes(const VNKPageLook& page, const std::vector<Rect>& texts, Group& group) {
  constexpr std::ptrdiff_t kSeveral = 2;
  std::vector<Rect> boxes;
  for (const VNKBackdropPart& part : group)
    if (std::ranges::count_if(texts, [&part](const Rect& text) { return rectInside(text, part.box); }) >= kSeveral)
      boxes.push_back(part.box);
  const auto isBeside = [&boxes](const Rect& box) {
    return std::ranges::any_of(
        boxes, [&box](const Rect& other) { return rectOverlapY(box, other) && !rectOverlapX(box, other); });
  };
  if (std::ranges::any_of(boxes, isBeside))
    std::erase_if(group, [&page](const VNKBackdropPart& part) { return !isAtEdge(page, part.box); });
}

// The lines of a diagram mean nothing without the places of its labels. Adornments of the page run to its edge, and
// what lies behind a text fills its place. Photographs are worth seeing wherever they are.
bool isBackdrop(const VNKPageLook& page, const Rect& box, const Group& group) {
  constexpr double kLeast = 0.5;       // of the picture
  constexpr double kNarrowest = 0.12;  // of the page; notes in its margin are narrower, and don't stay there
  if (std::ranges::all_of(group, &VNKBackdropPart::white) || std::min(box.width(), box.height()) < kSmallest)
    return false;
  double filled = 0;
  for (const VNKBackdropPart& part : group) filled += rectArea(part.box);
  return isAtEdge(page, box) || std::ranges::any_of(group, &VNKBackdropPart::image) ||
         (filled > kLeast * rectArea(box) && !isTall(page, box) && box.width() > kNarrowest * page.width);
}

std::vector<VNKPlainBox> findBoxes(const Group& group, bool pale) {
  std::vector<VNKPlainBox> boxes;
  for (const VNKBackdropPart& part : group) {
    if (!part.plain) return {};
    VNKPlainBox& box = boxes.emplace_back(*part.plain);
    if (pale) box.colour = vnkGetOnPaper(box.colour, kVNKPale);
  }
  return boxes;
}

// The edges of boxes were taken for lines above and below the texts in them.
void dropEdges(VNKContent& content, const Boxes& drawn) {
  vnkForEachItem(content.items, [&drawn](DItem& item) {
    auto* para = std::get_if<ParaInfo>(&item.what);
    const auto boxes = drawn.find(item.page);
    if (!para || boxes == drawn.end()) return;
    const auto isEdge = [&](double at) {
      return std::ranges::any_of(boxes->second, [&](const Rect& box) {
        return rectOverlapX(item.box, box) && (vnkIsSameWall(at, box.top) || vnkIsSameWall(at, box.bottom));
      });
    };
    if (para->ruleAbove && isEdge(item.box.top + para->ruleAbove->distance)) para->ruleAbove.reset();
    if (para->ruleBelow && isEdge(item.box.bottom - para->ruleBelow->distance)) para->ruleBelow.reset();
  });
}

constexpr double kAround = 3;  // points, of lines around cells

// Dots, icons and the like. Bullets of lists and boxes to tick are letters by now.
int countSigns(VNKContent& content, const Group& group) {
  constexpr double kLargest = 60, kBefore = 30;  // points; the latter from a bullet to its text
  int count = 0;
  for (const VNKBackdropPart& part : group) {
    if (part.white || std::max(part.box.width(), part.box.height()) > kLargest) continue;
    bool written = false;
    vnkForEachItem(content.items, [&](const DItem& item) {
      const auto* para = std::get_if<ParaInfo>(&item.what);
      if (!para || written || item.page != part.page || !rectOverlapY(item.box, part.box)) return;
      const bool label = para->props.list != DKTLList::None || !para->label.empty();
      const bool tick = std::ranges::any_of(para->runs, [](const TextRun& run) {
        return run.text.find_first_of(u"\u2610\u2611\u2612\u25A0") != istr::npos;
      });
      written = (label && item.box.left > part.box.left && item.box.left < part.box.right + kBefore) ||
                (tick && rectOverlapX(item.box, part.box));
    });
    count += !written;
  }
  return count;
}

// Tables that lie wholly on a box, and whose cells have no grounds of their own.
void markTables(VNKPageItems& items, Boxes& drawn) {
  vnkForEachItem(items.content.items, [&](DItem& item) {
    auto* table = std::get_if<VNKTable>(&item.what);
    if (!table) return;
    const auto isBehind = [&item](const Rect& box) { return rectInsideTol(item.box, box, kAround); };
    const auto isOfCell = [&item](const VNKBackdropPart& part) {
      return part.page == item.page && rectInsideTol(part.box, item.box, kAround);
    };
    table->onBackdrop =
        std::ranges::any_of(drawn[item.page], isBehind) && std::ranges::none_of(items.backdrops, isOfCell);
  });
}

}  // namespace

bool vnkIsAtPageEdge(const VNKContent& content, const DItem& item) {
  const auto page = std::ranges::find(content.pages, item.page, &VNKPageLook::page);
  return page != content.pages.end() && isAtEdge(*page, item.box);
}

bool vnkHasTextOn(const DItem& item, const Rect& box) {
  const auto* table = std::get_if<VNKTable>(&item.what);
  if (!table) return std::holds_alternative<ParaInfo>(item.what) && rectHasPoint(box, rectCentre(item.box));
  if (!table->placed) return false;
  const auto isOn = [&box](const DItem& each) { return vnkHasTextOn(each, box); };
  return std::ranges::any_of(table->rows, [&isOn](const auto& row) {
    return std::ranges::any_of(row,
                               [&isOn](const VNKTableCell& cell) { return std::ranges::any_of(cell.items, isOn); });
  });
}

std::map<int, int> vnkItemsTakeBackdrops(VNKPageItems& items) {
  std::map<int, int> lost;
  if (items.backdrops.empty()) return lost;
  Boxes shown = findShown(items.content), texts = findTexts(items.content, false),
        light = findTexts(items.content, true);
  Boxes drawn;
  std::map<int, std::vector<VNKBackdropPart>> parts;
  for (const VNKBackdropPart& part : items.backdrops)
    if (std::ranges::none_of(shown[part.page],
                             [&part](const Rect& box) { return rectInsideTol(part.box, box, kAround); }))
      parts[part.page].push_back(part);
  for (const VNKPageLook& look : items.content.pages) {
    const int page = look.page;
    for (Group& group : findGroups(look, parts[page], texts[page])) {
      dropBoxes(look, texts[page], group);
      std::ranges::sort(group, {}, &VNKBackdropPart::number);
      DItem item{.page = page};
      PictureInfo picture{.withText = false, .captions = {}};
      for (const VNKBackdropPart& part : group) {
        item.box = rectAddRect(item.box, part.box);
        picture.parts.push_back(part.number);
      }
      if (!isBackdrop(look, item.box, group)) {
        lost[page] += countSigns(items.content, group);
        continue;
      }
      std::ranges::transform(group, std::back_inserter(drawn[page]), &VNKBackdropPart::box);
      picture.pale = std::ranges::any_of(light[page], [&item](const Rect& box) { return rectOverlap(box, item.box); });
      picture.boxes = findBoxes(group, picture.pale);
      item.what = std::move(picture);
      items.content.backdrops.push_back(std::move(item));
    }
  }
  dropEdges(items.content, drawn);
  markTables(items, drawn);
  return lost;
}
