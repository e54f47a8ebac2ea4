#include "corvan2/doc/contentbackdrops.h"

#include <algorithm>
#include <map>
#include <utility>

#include "corvan2/doc/contentlooks.h"
#include "corvan2/doc/contentpictures.h"
#include "corvan2/doc/grounds.h"
#include "corvan2/doc/pageitems.h"
#include "corvan2/page/rules.h"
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

// Its picture shows the words that were recognised in it.
bool isScan(const DKPage* page) {
  constexpr int kInvisible = 3;
  const DKGroup* root = page->content->root;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
    if (each->kind == DKVisualKind::Text && static_cast<const DKText*>(each)->mode % 4 == kInvisible) return true;
  return false;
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
  if (drawn.size() > kMany || items.size() == items.before || isScan(items.page)) return;
  const Rect sheet{dkPageGetShownHeight(items.page), 0, 0, dkPageGetShownWidth(items.page)};
  const VNKPagePictures pictures(items);
  for (std::size_t i = 0; i < drawn.size(); ++i) {
    Rect box;
    if (!vnkGetSeenBox(items.page, drawn[i], box)) continue;
    if (!rectIntersect(box, dkRectTransform(box, items.shown), sheet)) continue;
    if (std::min(box.width(), box.height()) > kVNKRuleThin && !pictures.IsField(box))
      items.backdrops.push_back({items.index, static_cast<int>(i), box, isWhite(drawn[i])});
  }
}

namespace {

using Boxes = std::map<int, std::vector<Rect>>;  // by page

// What items show of drawings: pictures all that is in them, and tables the grounds of their cells and lines between.
Boxes findShown(VNKContent& content) {
  Boxes boxes;
  const auto look = [&boxes](const DItem& item) {
    if (std::holds_alternative<ParaInfo>(item.what)) return;
    const auto* table = std::get_if<VNKTable>(&item.what);
    const auto hasGround = [](const auto& row) {
      return std::ranges::any_of(row, [](const VNKTableCell& cell) { return cell.ground.has_value(); });
    };
    if (!table || !table->placed || std::ranges::any_of(table->rows, hasGround)) boxes[item.page].push_back(item.box);
  };
  vnkForEachItem(content.items, look);
  for (std::vector<DItem>* heads : {&content.header, &content.footer, &content.evenHeader, &content.evenFooter})
    for (const DItem& head : *heads)
      if (std::holds_alternative<PictureInfo>(head.what))
        for (const VNKPageLook& page : content.pages) boxes[page.page].push_back(head.box);
  return boxes;
}

Boxes findTexts(VNKContent& content, bool onlyLight) {
  Boxes boxes;
  const auto isLight = [&content](const TextRun& run) {
    return vnkIsLight(content.styles[static_cast<std::size_t>(run.style)].colour);
  };
  vnkForEachItem(content.items, [&](const DItem& item) {
    const auto* para = std::get_if<ParaInfo>(&item.what);
    if (para && (!onlyLight || std::ranges::any_of(para->runs, isLight))) boxes[item.page].push_back(item.box);
  });
  return boxes;
}

using Group = std::vector<VNKBackdropPart>;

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

// Texts don't stay in boxes beside each other, as posters have them: what is left is the ground of these.
void dropBoxes(const VNKContent& content, const std::vector<Rect>& texts, Group& group) {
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
    std::erase_if(group, [&content](const VNKBackdropPart& part) {
      return !vnkIsAtPageEdge(content, {.page = part.page, .box = part.box});
    });
}

// The lines of a diagram mean nothing without the places of its labels. Adornments of the page run to its edge, and
// what lies behind a text fills its place.
bool isBackdrop(const VNKContent& content, const DItem& picture, const Group& group) {
  constexpr double kLeast = 0.5;  // of the picture
  if (std::ranges::all_of(group, &VNKBackdropPart::white) ||
      std::min(picture.box.width(), picture.box.height()) < kSmallest)
    return false;
  double filled = 0;
  for (const VNKBackdropPart& part : group) filled += rectArea(part.box);
  return vnkIsAtPageEdge(content, picture) || filled > kLeast * rectArea(picture.box);
}

}  // namespace

bool vnkIsAtPageEdge(const VNKContent& content, const DItem& item) {
  constexpr double kEdge = 2;  // points
  const auto page = std::ranges::find(content.pages, item.page, &VNKPageLook::page);
  const Rect& box = item.box;
  return page != content.pages.end() &&
         (box.left < kEdge || box.bottom < kEdge || box.right > page->width - kEdge || box.top > page->height - kEdge);
}

void vnkItemsTakeBackdrops(VNKPageItems& items) {
  constexpr double kAround = 3;  // points, of lines around cells
  if (items.backdrops.empty()) return;
  Boxes shown = findShown(items.content), texts = findTexts(items.content, false),
        light = findTexts(items.content, true);
  std::map<int, std::vector<Group>> groups;
  for (const VNKBackdropPart& part : items.backdrops)
    if (std::ranges::none_of(shown[part.page],
                             [&part](const Rect& box) { return rectInsideTol(part.box, box, kAround); }))
      addPart(groups[part.page], part);
  for (auto& [page, all] : groups) {
    for (Group& group : all) {
      dropBoxes(items.content, texts[page], group);
      DItem item{.page = page};
      PictureInfo picture{.withText = false, .captions = {}};
      for (const VNKBackdropPart& part : group) {
        item.box = rectAddRect(item.box, part.box);
        picture.parts.push_back(part.number);
      }
      if (!isBackdrop(items.content, item, group)) continue;
      std::ranges::sort(picture.parts);
      picture.pale = std::ranges::any_of(light[page], [&item](const Rect& box) { return rectOverlap(box, item.box); });
      item.what = std::move(picture);
      items.content.backdrops.push_back(std::move(item));
    }
  }
}
