#include "corvan2/doc/content/framedtexts.h"

#include <algorithm>

#include "corvan2/doc/items/grounds.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/basics/walls.h"
#include "dkd/document/dkpage.h"
#include "dkd/visual/dkpathshape.h"
#include "global/ichartype.h"

namespace {

struct FramedText {
  Rect box;
  bool line;  // that people see around it; else it may have a ground of its own, or only white paper
};

constexpr double kLeast = 60;  // points: lower boxes have a line or two

// Browsers fill what lies between the two edges of a line with round corners.
bool hasLine(const DKPathObject& path) {
  const DKGState& state = *path.gstate;
  if (path.stroke && !state.stroke.isPattern() && !vnkIsWhite(state.stroke.rgb())) return true;
  if (!path.fill || state.fill.isPattern() || vnkIsWhite(state.fill.rgb())) return false;
  const std::vector<Rect> edges = dkPathComputeBBoxes(path.path);
  return edges.size() == 2 &&
         (rectInsideTol(edges[0], edges[1], kVNKNear) || rectInsideTol(edges[1], edges[0], kVNKNear));
}

// A card may have parts, such as a head of its own colour.
std::vector<FramedText> keepOutermost(const std::vector<FramedText>& boxes) {
  std::vector<FramedText> whole;
  for (const FramedText& each : boxes) {
    const auto isAround = [&each](const FramedText& other) {
      return rectArea(other.box) > rectArea(each.box) + 1 && rectInsideTol(each.box, other.box, kVNKSameWall);
    };
    const auto same = std::ranges::find_if(
        whole, [&each](const FramedText& other) { return rectInsideTol(each.box, other.box, kVNKSameWall); });
    if (same != whole.end())
      same->line |= each.line && rectInsideTol(same->box, each.box, kVNKSameWall);
    else if (std::ranges::none_of(boxes, isAround))
      whole.push_back(each);
  }
  return whole;
}

// Lines of several colours are drawn one by one, and so are thick ones above a box with thin ones. Those of a table
// make one box.
std::vector<FramedText> findWalled(const VNKPage& page) {
  constexpr std::size_t kMost = 100;  // upright lines; tables and drawings have more
  const VNKWalls walls = vnkPageFindWalls(page, page.mainTurn);
  if (walls.upright.size() > kMost) return {};
  const auto isClosed = [&walls](double at, const VNKWall& left, const VNKWall& right) {
    return std::ranges::any_of(walls.across, [&](const VNKWall& wall) {
      return vnkIsSameWall(wall.at, at) && wall.from < left.at + kVNKSameWall && wall.to > right.at - kVNKSameWall;
    });
  };
  std::vector<FramedText> boxes;
  for (const VNKWall& left : walls.upright)
    for (const VNKWall& right : walls.upright)
      if (right.at > left.at + kLeast && left.to > left.from + kLeast && vnkIsSameWall(left.from, right.from) &&
          vnkIsSameWall(left.to, right.to) && isClosed(left.to, left, right) && isClosed(left.from, left, right))
        boxes.push_back({{left.to, left.at, left.from, right.at}, true});
  boxes = keepOutermost(boxes);
  if (boxes.empty()) return boxes;
  // Coloured areas have edges, too, but no line along them.
  const VNKGrounds grounds(page.page);
  const DKMatrix shown = dkMatrixConcat(page.turns[page.mainTurn], dkPageGetMatrix(page.page));
  for (FramedText& each : boxes) {
    const Rect box = dkRectTransform(each.box, shown);
    each.line = grounds.AlongLine({box.left, box.bottom}, {box.left, box.top}) &&
                grounds.AlongLine({box.right, box.bottom}, {box.right, box.top});
  }
  return boxes;
}

std::vector<FramedText> findBoxes(const VNKPage& page, const DKMatrix& upright) {
  constexpr double kMostOfPage = 0.9;  // more is its ground
  constexpr std::size_t kMost = 3000;  // objects; maps and drawings have more
  std::vector<FramedText> boxes = findWalled(page);
  for (const auto& [visual, seen, said] : vnkPageFindDrawn(page.page, kLeast, kMost)) {
    if (visual->kind != DKVisualKind::Path || visual->gstate->softMask) continue;  // the latter: a shadow
    const Rect box = dkRectTransform(seen, upright);
    if (box.width() > kLeast && box.height() > kLeast)
      boxes.push_back({box, hasLine(static_cast<const DKPathObject&>(*visual))});
  }
  const double sheet = dkPageGetShownWidth(page.page) * dkPageGetShownHeight(page.page);
  std::erase_if(boxes, [=](const FramedText& each) { return !each.line || rectArea(each.box) > kMostOfPage * sheet; });
  return keepOutermost(boxes);
}

// Whether each line that begins in a box ends there, and there are some. Charts have figures, for the most part.
bool hasOwnText(const VNKPage& page, const Rect& box) {
  constexpr int kFewest = 3;
  int lines = 0, figures = 0;
  for (const VNKWord& word : page.words) {
    if (word.turn != page.mainTurn || word.blank || !rectHasPoint(box, vnkWordGetMiddle(word))) continue;
    if (word.left < box.left - 1 || word.right > box.right + 1) return false;
  }
  for (const VNKLine& line : page.lines) {
    if (line.turn != page.mainTurn || line.left < box.left - 1 || line.left > box.right || line.base > box.top ||
        line.base < box.bottom)
      continue;
    ++(vnkHasLetter(vnkLineText(page, line)) ? lines : figures);
  }
  return lines >= kFewest && lines > figures;
}

}  // namespace

std::vector<Rect> vnkPageFindFramedTexts(const VNKPage& page) {
  DKMatrix upright;
  if (page.turns.empty() || !calcInverseMatrix(upright, page.turns[page.mainTurn])) return {};
  std::vector<Rect> boxes;
  for (const FramedText& each : findBoxes(page, upright))
    if (hasOwnText(page, each.box)) boxes.push_back(each.box);
  return boxes;
}
