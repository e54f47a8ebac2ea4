// Of all boxes and rules at the point the smallest one counts. Vertical rules cut it into cells, and a label in a cell
// leaves the rest of it to write in.
#include "dkd/visual/dktypingbox.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "dkd/layout/dkgalleyio.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpathshape.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dktextreplace.h"
#include "dkd/visual/dkvisflags.h"
#include "dkd/visual/dkvisquery.h"
#include "global/ichartype.h"

namespace {

constexpr double kShortestRule = 35, kThickestRule = 2;  // points
constexpr double kShortestSide = 4;                      // of a line between cells
constexpr double kVertical = 0.0005, kSquare = 2;
constexpr double kLeastRoom = 1 / 1.7, kLargestCheck = 1.2;  // of the size of text
constexpr double kBackground = 0.5;                          // of the page
constexpr double kCovered = 0.4;                             // of a text, for it to stand in a box
constexpr double kLeastFree = 0.4;                           // of a box; else it holds text, not a label
constexpr double kAboveUnderscores = 4, kLineGap = 1;
constexpr double kInside = 1;  // from the lines of a box to its text

bool isWithin(double value, double from, double to) {
  return value >= from && value <= to;
}
Rect common(const Rect& a, const Rect& b) {
  return {std::min(a.top, b.top), std::max(a.left, b.left), std::max(a.bottom, b.bottom), std::min(a.right, b.right)};
}
bool isEmpty(const Rect& rect) {
  return rect.left >= rect.right || rect.bottom >= rect.top;
}

class Finder {
 public:
  Finder(DKPage* page, Point point, double size) : page_(page), point_(point), size_(size) {}

  std::optional<DKTypingBox> Run() {
    collect();
    if (!holder_) return findSigns();
    Rect box = cell(holderBox_);
    if (const std::vector<Rect> labels = findTexts(box); !labels.empty()) {
      const std::optional<DKTypingBox> signs = findSigns();
      if (signs || !cutOff(labels, box)) return signs;
    }
    if (box.width() < size_ * kLeastRoom || box.height() < size_ * kLeastRoom) return {};
    const auto* path = holder_->kind == DKVisualKind::Path ? static_cast<const DKPathObject*>(holder_) : nullptr;
    if (path && (dkPathIsStraight(path->path) || isRule(holderBox_))) return DKTypingBox{inside(box), true};
    if (isCheck(box)) return DKTypingBox{box, false, true};
    return DKTypingBox{inside(box)};
  }

 private:
  static bool isRule(const Rect& rect) { return rect.width() > kShortestRule && rect.height() < kThickestRule; }
  bool isCheck(const Rect& rect) const {
    return std::fabs(rect.width() - rect.height()) < kSquare && rect.width() < size_ * kLargestCheck;
  }
  static Rect inside(Rect rect) {
    rectGrow(rect, -kInside, -kInside);
    return rect;
  }
  // Text stands on a rule.
  Rect raised(Rect rect) const {
    if (isRule(rect)) rect.top = rect.bottom + size_;
    return rect;
  }
  bool isHit(const Rect& rect) const {
    return isWithin(point_.x, rect.left, rect.right) && isWithin(point_.y, rect.bottom, rect.top);
  }

  void collect() {
    const DKGroup* root = dkPageGetContent(page_)->root;
    for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
      if (each->excluded || dkVisIsHidden(page_, each)) continue;
      if (each->kind == DKVisualKind::Text) texts_.push_back(static_cast<const DKText*>(each));
      if (each->kind == DKVisualKind::Image) hold(each, each->bbox);  // squares and scanned forms are pictures, too
      if (each->kind != DKVisualKind::Path) continue;
      const auto* path = static_cast<const DKPathObject*>(each);
      if (!path->fill && !path->stroke) continue;
      paths_.push_back(path);
      for (const Rect& part : dkPathComputeBBoxes(path->path)) hold(path, part);
    }
  }
  void hold(const DKVisual* visual, const Rect& part) {
    const Rect box = raised(part);
    const double area = rectArea(box);
    if (!isHit(box) || area >= kBackground * rectArea(page_->cropBox) || (holder_ && area >= smallest_)) return;
    holder_ = visual;
    holderBox_ = part;
    smallest_ = area;
  }

  // The part of a box between the vertical lines on both sides of the point.
  Rect cell(const Rect& part) const {
    Rect box = raised(part);
    const double height = box.height();
    for (const DKPathObject* path : paths_) {
      const Rect bounds = dkPathGetBounds(path->path);
      if (std::min(bounds.top, box.top) - std::max(bounds.bottom, box.bottom) < height / 3) continue;
      dkPathForEachRule(path->path, [&](Point from, Point to) {
        const double length = std::fabs(from.y - to.y);
        if (std::fabs(from.x - to.x) > kVertical || length < kShortestSide || length < height / 2 ||
            std::max(from.y, to.y) <= box.bottom || std::min(from.y, to.y) >= box.top)
          return;
        if (from.x <= box.left || from.x >= box.right) return;
        (point_.x < from.x ? box.right : box.left) = from.x;
      });
    }
    return box;
  }

  std::vector<Rect> findTexts(const Rect& box) const {
    std::vector<Rect> found;
    for (const DKText* text : texts_) {
      const Rect part = common(text->bbox, box);
      if (isEmpty(part) || rectArea(part) < kCovered * rectArea(text->bbox) || isBlank(text)) continue;
      found.push_back(isFilledIn(text) ? box : part);
    }
    return found;
  }
  // What labels leave of a box at the point: of the sides of each one that with the most room.
  bool cutOff(const std::vector<Rect>& labels, Rect& box) const {
    const double whole = rectArea(box);
    for (const Rect& label : labels) {
      const Rect part = common(label, box);
      if (isEmpty(part)) continue;
      Rect best;
      for (const Rect& side :
           {Rect{box.top, box.left, part.top, box.right}, Rect{part.bottom, box.left, box.bottom, box.right},
            Rect{box.top, box.left, box.bottom, part.left}, Rect{box.top, part.right, box.bottom, box.right}})
        if (isHit(side) && rectArea(side) > rectArea(best)) best = side;
      box = best;
    }
    return rectArea(box) > kLeastFree * whole;
  }
  // By somebody who will go on with that text.
  static bool isFilledIn(const DKText* text) {
    return text->layout && dkDictGetInt(text->layout->frame->others, dkNameCreate("TextPlus")) != 0;
  }
  static bool isBlank(const DKText* text) {
    const istr read = dkTextGetString(text);
    return std::all_of(read.begin(), read.end(), [](ichar c) { return vnkIsSpace(c); });
  }

  // ---- Signs

  // Underscores or dots below the point, in one text or in several that stand side by side; or a box that is a letter.
  std::optional<DKTypingBox> findSigns() const {
    constexpr istrview kBoxes = u"\u2610\u25A1\u25FB\u2751\uF06F\uF0A8";
    constexpr std::size_t kFewestDots = 5;
    std::vector<Rect> underscores, dots;
    Rect box;
    for (const DKText* text : texts_) {
      if (text->bbox.top < point_.y - size_ || text->bbox.bottom > point_.y + size_) continue;
      dkTextForEachChar(text, [&](const DKPlacedChar& c) {
        const istr sign = dkTextOfCode(text->font, c.code, c.length);
        const Rect cell = rectFromQuad(dkTextCell(text, c));
        if (sign == u"_") underscores.push_back(cell);
        if (sign == u".") dots.push_back(cell);
        if (sign.size() == 1 && kBoxes.find(sign[0]) != istrview::npos && isHit(cell)) box = cell;
      });
    }
    if (!isEmpty(box)) return isFilledIn(box) ? std::nullopt : std::optional(DKTypingBox{box, false, true});
    const std::optional<DKTypingBox> found = findRun(std::move(underscores), 1);
    return found ? found : findRun(std::move(dots), kFewestDots);
  }
  std::optional<DKTypingBox> findRun(std::vector<Rect> cells, std::size_t fewest) const {
    std::sort(cells.begin(), cells.end(), [](const Rect& a, const Rect& b) { return a.left < b.left; });
    for (std::size_t i = 0; i < cells.size(); ++i) {
      if (!isHit(cells[i])) continue;
      Rect run = cells[i];
      std::size_t count = 1;
      const auto join = [&run, &count](const Rect& next) {
        const bool beside = std::fabs(next.bottom - run.bottom) < kLineGap && next.left < run.right + kLineGap &&
                            next.right > run.left - kLineGap;
        if (beside) run = rectUnion(run, next), ++count;
      };
      for (std::size_t next = i + 1; next < cells.size(); ++next) join(cells[next]);
      for (std::size_t before = i; before-- > 0;) join(cells[before]);
      if (count < fewest || isFilledIn(run)) return {};
      run.top += kAboveUnderscores;
      run.bottom += kAboveUnderscores;
      return DKTypingBox{run, true};
    }
    return {};
  }
  bool isFilledIn(const Rect& place) const {
    return std::ranges::any_of(
        texts_, [&](const DKText* text) { return isFilledIn(text) && !isEmpty(common(text->bbox, place)); });
  }

  DKPage* page_;
  const Point point_;
  const double size_;
  std::vector<const DKText*> texts_;
  std::vector<const DKPathObject*> paths_;
  const DKVisual* holder_ = nullptr;  ///< the smallest box or rule at the point
  Rect holderBox_;
  double smallest_ = 0;  ///< its area
};

}  // namespace

std::optional<DKTypingBox> dkPageFindTypingBox(DKPage* page, Point point, double size) {
  const Rect& crop = page->cropBox;
  if (!isWithin(point.x, crop.left, crop.right) || !isWithin(point.y, crop.bottom, crop.top)) return {};
  return Finder(page, point, size > 0 ? size : 14).Run();
}
