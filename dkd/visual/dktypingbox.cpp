// Of all boxes and rules at the point the smallest one counts. Vertical rules cut it into cells, and a label in a cell
// leaves the rest of it to write in.
#include "dkd/visual/dktypingbox.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <iterator>
#include <utility>

#include "dkd/layout/dkgalleyio.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpagequery.h"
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
constexpr double kLeastCheck = 5;                            // points; a cross is as small as its square
constexpr double kBackground = 0.5;                          // of the page
constexpr double kCovered = 0.4;                             // of a text, for it to stand in a box
constexpr double kLeastFree = 0.4;                           // of a box; else it holds text, not a label
constexpr double kAboveUnderscores = 4, kLineGap = 1;
constexpr std::size_t kFewestDots = 5;
constexpr int kUnseen = 3;                // the mode of such text
constexpr double kInside = 1;             // from the lines of a box to its text
constexpr double kFewLines = 3;           // sizes of text
constexpr double kSame = 0.5;             // of the smaller one of two places
constexpr std::size_t kMostParts = 4000;  // of a form; a page with more is a drawing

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
  Finder(DKPage* page, double size) : size_(size) { collect(page); }

  std::optional<DKTypingBox> At(Point point) {
    point_ = point;
    labelled_.reset();
    if (const DKText* typed = findTyped()) return DKTypingBox{typed->bbox, false, false, typed->bbox};
    auto [holder, lined, box] = findPlace();
    if (!holder && !lined) return findSigns();
    const Rect whole = box;
    if (const std::vector<Rect> labels = findLabels(box); !labels.empty()) {
      const std::optional<DKTypingBox> signs = findSigns();
      if (signs || !cutOff(labels, box)) return signs;
      labelled_ = whole;
    }
    const double least = isCheck(box) ? kLeastCheck : size_ * kLeastRoom;
    if (box.width() < least || box.height() < least) return {};
    const Rect typed = typedIn(box);
    const auto* path = !lined && holder->visual->kind == DKVisualKind::Path
                           ? static_cast<const DKPathObject*>(holder->visual)
                           : nullptr;
    if (path && (dkPathIsStraight(path->path) || isRule(holder->box)))
      return DKTypingBox{inside(box), true, false, typed};
    if (!isCheck(box)) return DKTypingBox{inside(box), false, false, typed};
    const Rect row = findRowOf(box);
    return isEmpty(row) ? DKTypingBox{box, false, true, typed} : DKTypingBox{inside(row), false, false, typedIn(row)};
  }

  std::vector<DKTypingBox> All() {
    struct Found {
      DKTypingBox place;
      std::optional<Rect> labelled;
    };
    std::vector<Found> found;
    const auto add = [&](Point point) -> const DKTypingBox* {
      std::optional<DKTypingBox> place = At(point);
      const Part* holder = findHolder();
      if (!place || (holder && isHeading(*holder))) return nullptr;
      // The same cell can be found by its outline and by the rule below it.
      const auto known = std::ranges::find_if(found, [&](const Found& each) {
        const Rect both = common(each.place.box, place->box);
        return !isEmpty(both) && rectArea(both) > kSame * std::min(rectArea(each.place.box), rectArea(place->box));
      });
      return known != found.end() ? &known->place : &found.emplace_back(*place, labelled_).place;
    };
    if (parts_.size() > kMostParts) return {};
    for (const Part& part : parts_) {
      const Rect box = raised(part.box);
      const double middle = (box.top + box.bottom) / 2;
      for (double x = box.left + kInside; x < box.right;) {
        const DKTypingBox* place = add({x, middle});
        x = std::max(place ? place->box.right : 0, x) + size_ / 2;
      }
    }
    for (const DKText* text : texts_) {
      double end = text->bbox.left - 1;
      dkTextForEachChar(text, [&](const DKPlacedChar& c) {
        const istr sign = dkTextOfCode(text->font, c.code, c.length);
        const Point middle = rectCentre(rectFromQuad(dkTextCell(text, c)));
        if (sign.size() != 1 || !isSign(sign[0]) || middle.x < end) return;
        if (const DKTypingBox* place = add(middle)) end = place->box.right;
      });
    }
    // A label whose cell ends where an empty one begins means that one.
    const auto leadsOn = [&](const Rect& cell) {
      return std::ranges::any_of(found, [&](const Found& next) {
        return !next.labelled && isWithin(next.place.box.left - cell.right, -kSquare, size_) &&
               isWithin(rectCentre(next.place.box).y, cell.bottom, cell.top);
      });
    };
    std::vector<DKTypingBox> places;
    for (const Found& each : found) {
      if (!each.labelled || !leadsOn(*each.labelled)) places.push_back(each.place);
    }
    sortByRows(places);
    return places;
  }

 private:
  struct Part {
    const DKVisual* visual;
    Rect box;
    double area;  ///< with the room over a rule
  };

  struct Line {
    double at, from, to;
  };
  struct Place {
    const Part* holder;
    bool lined;  ///< lines around it make the box
    Rect box;
  };

  Place findPlace() const {
    const Part* holder = findHolder();
    const Rect box = holder ? cell(holder->box) : Rect{};
    // Many tables are drawn line by line: then the rule below is only an edge of the cell.
    const Rect between = findBetweenLines();
    const bool lined =
        !isEmpty(between) && (!holder || isRule(holder->box) || rectArea(between) < rectArea(box) - kInside);
    return {holder, lined, lined ? between : box};
  }

  // Several squares that touch each other have a letter or a digit each, and are one place. Empty for others.
  Rect findRowOf(const Rect& square) {
    constexpr int kFewest = 3, kMost = 100;
    const Point point = point_;
    Rect row = square;
    int count = 1;
    for (const double way : {-1, 1}) {
      for (Rect last = square; count < kMost; ++count) {
        point_ = {rectCentre(last).x + way * last.width(), rectCentre(last).y};
        const Rect next = findPlace().box;
        const bool touches = std::fabs(rectCentre(next).x - point_.x) < kSquare && isCheck(next);
        if (!touches || std::fabs(next.bottom - square.bottom) > kSquare || !findLabels(next).empty()) break;
        row = rectUnion(row, last = next);
      }
    }
    point_ = point;
    return count < kFewest ? Rect{} : row;
  }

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

  void collect(DKPage* page) {
    most_ = kBackground * rectArea(page->cropBox);
    const auto hold = [&](const DKVisual* visual, const Rect& box) {
      const double area = rectArea(raised(box));
      if (area < most_) parts_.push_back({visual, box, area});
    };
    const DKGroup* root = dkPageGetContent(page)->root;
    for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
      if (each->excluded || dkVisIsHidden(page, each)) continue;
      const auto* text = each->kind == DKVisualKind::Text ? static_cast<const DKText*>(each) : nullptr;
      const bool noRoom = text && text->mode == kUnseen && isFilledIn(text);  // it stands nowhere
      if (text && !noRoom) texts_.push_back(text);
      if (each->kind == DKVisualKind::Image) hold(each, each->bbox);  // squares and scanned forms are pictures, too
      if (each->kind != DKVisualKind::Path) continue;
      const auto* path = static_cast<const DKPathObject*>(each);
      // The squares and cells of some forms are white, and their edges drawn by themselves. Larger white is only paper.
      const bool large = path->bbox.height() > kFewLines * size_;
      if ((!path->fill && !path->stroke) || (large && dkPageHidesInWhite(page, path))) continue;
      paths_.push_back(path);
      dkPathForEachRule(path->path, [this](Point a, Point b) {
        if (std::fabs(a.y - b.y) < kVertical) across_.push_back({a.y, std::min(a.x, b.x), std::max(a.x, b.x)});
        if (std::fabs(a.x - b.x) < kVertical) down_.push_back({a.x, std::min(a.y, b.y), std::max(a.y, b.y)});
      });
      for (const Rect& part : dkPathComputeBBoxes(path->path)) hold(path, part);
    }
    joinPieces(across_);
    joinPieces(down_);
  }
  // Browsers draw the edges of each cell by themselves, and one below two others has them in pieces.
  static void joinPieces(std::vector<Line>& lines) {
    constexpr double kSameLine = 0.05;
    std::ranges::sort(lines, {}, [](const Line& each) { return std::pair(each.at, each.from); });
    std::vector<Line> joined;
    for (const Line& each : lines) {
      if (!joined.empty() && each.at - joined.back().at < kSameLine && each.from < joined.back().to + kLineGap)
        joined.back().to = std::max(joined.back().to, each.to);
      else
        joined.push_back(each);
    }
    lines = std::move(joined);
  }
  const Part* findHolder() const {
    const Part* holder = nullptr;
    for (const Part& each : parts_) {
      if ((!holder || each.area < holder->area) && isHit(raised(each.box))) holder = &each;
    }
    return holder;
  }

  // The cell between the nearest lines on all sides of the point; empty when one is missing or ends before the corner.
  Rect findBetweenLines() const {
    const Line *left = nullptr, *right = nullptr, *above = nullptr, *below = nullptr;
    for (const Line& each : down_) {
      if (!isWithin(point_.y, each.from, each.to)) continue;
      if (each.at <= point_.x && (!left || each.at > left->at)) left = &each;
      if (each.at > point_.x && (!right || each.at < right->at)) right = &each;
    }
    if (!left || !right) return {};
    for (const Line& each : across_) {
      if (each.from > left->at + kSquare || each.to < right->at - kSquare) continue;
      if (each.at <= point_.y && (!below || each.at > below->at)) below = &each;
      if (each.at > point_.y && (!above || each.at < above->at)) above = &each;
    }
    const Rect found = above && below ? Rect{above->at, left->at, below->at, right->at} : Rect{};
    return rectArea(found) < most_ ? found : Rect{};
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

  // A coloured bar with a text on it. Who clicks beside the text may write there, but Tab passes it.
  bool isHeading(const Part& part) const {
    const auto* path =
        part.visual->kind == DKVisualKind::Path ? static_cast<const DKPathObject*>(part.visual) : nullptr;
    return path && path->fill && !path->stroke && !isRule(part.box) && part.box.height() < 2 * size_ &&
           !findLabels(part.box).empty();
  }

  // ---- Texts of the form, and those that were filled in

  static bool isFilledIn(const DKText* text) {
    static const DKName kTextPlus = dkNameCreate("TextPlus");  // asked of all texts for each line of a form
    return text->layout && dkDictGetInt(text->layout->frame->others, kTextPlus) != 0;
  }
  static bool isBlank(const DKText* text) {
    const istr read = dkTextGetString(text);
    return std::all_of(read.begin(), read.end(), [](ichar c) { return vnkIsSpace(c); });
  }
  static bool standsIn(const DKText* text, const Rect& box) {
    const Rect part = common(text->bbox, box);
    return !isEmpty(part) && rectArea(part) >= kCovered * rectArea(text->bbox) && !isBlank(text);
  }
  const DKText* findTyped() const {
    const auto typed = std::ranges::find_if(
        texts_, [this](const DKText* text) { return isHit(text->bbox) && isFilledIn(text) && !isBlank(text); });
    return typed == texts_.end() ? nullptr : *typed;
  }
  Rect typedIn(const Rect& box) const {
    Rect all;
    for (const DKText* text : texts_) {
      if (standsIn(text, box) && isFilledIn(text)) all = rectAddRect(all, text->bbox);
    }
    return all;
  }
  std::vector<Rect> findLabels(const Rect& box) const {
    std::vector<Rect> found;
    for (const DKText* text : texts_) {
      if (standsIn(text, box) && !isFilledIn(text)) found.push_back(common(text->bbox, box));
    }
    return found;
  }
  // Labels that stand far apart above a place have one each, from where they begin.
  void cutBeside(const std::vector<Rect>& labels, Rect& box) const {
    constexpr double kApart = 2;  // sizes of text
    for (const Rect& label : labels) {
      const auto isNear = [&](const Rect& each) {
        return each.left < label.left && each.right > label.left - kApart * size_;
      };
      if (label.bottom < box.top - kInside || std::ranges::any_of(labels, isNear)) continue;
      if (point_.x < label.left - kInside)
        box.right = std::min(box.right, label.left - kInside);
      else if (label.left > box.left + kApart * size_)
        box.left = label.left - kInside;
    }
  }
  // What labels leave of a box. In one that isn't much higher than a line all of it means the same place: below a small
  // label, else beside it. In others it is the side of each label with the most room at the point.
  bool cutOff(const std::vector<Rect>& labels, Rect& box) const {
    const double whole = rectArea(box);
    const bool small = box.height() < kFewLines * size_;
    for (const Rect& label : labels) {
      const Rect part = common(label, box);
      if (isEmpty(part)) continue;
      const Rect below{part.bottom, box.left, box.bottom, box.right};
      if (small && below.height() >= size_ * kLeastRoom) {
        box = below;
        continue;
      }
      Rect best, largest;
      for (const Rect& side :
           {Rect{box.top, box.left, part.top, box.right}, below, Rect{box.top, box.left, box.bottom, part.left},
            Rect{box.top, part.right, box.bottom, box.right}}) {
        if (rectArea(side) > rectArea(largest)) largest = side;
        if (isHit(side) && rectArea(side) > rectArea(best)) best = side;
      }
      box = isEmpty(best) && small ? largest : best;
    }
    const bool free = rectArea(box) > kLeastFree * whole;
    if (small) cutBeside(labels, box);
    return free;
  }

  // ---- Signs

  static bool isBoxSign(ichar sign) {
    constexpr istrview kBoxes = u"\u2610\u25A1\u25FB\u2751\uF06F\uF0A8";  // the last two of symbol fonts
    return kBoxes.find(sign) != istrview::npos;
  }
  static bool isSign(ichar sign) { return sign == u'_' || sign == u'.' || isBoxSign(sign); }

  // Underscores or dots below the point, in one text or in several that stand side by side; or a box that is a letter.
  std::optional<DKTypingBox> findSigns() const {
    std::vector<Rect> underscores, dots;
    for (const DKText* text : texts_) {
      if (text->bbox.top < point_.y - size_ || text->bbox.bottom > point_.y + size_) continue;
      std::optional<Rect> box;
      dkTextForEachChar(text, [&](const DKPlacedChar& c) {
        const istr sign = dkTextOfCode(text->font, c.code, c.length);
        if (sign.size() != 1 || !isSign(sign[0])) return;
        const Rect cell = rectFromQuad(dkTextCell(text, c));
        if (sign == u"_")
          underscores.push_back(cell);
        else if (sign == u".")
          dots.push_back(cell);
        else if (isHit(cell))
          box = cell;
      });
      if (box) return DKTypingBox{*box, false, true, typedIn(*box)};
    }
    const std::optional<DKTypingBox> found = findRun(std::move(underscores), 1);
    return found ? found : findRun(std::move(dots), kFewestDots);
  }
  std::optional<DKTypingBox> findRun(std::vector<Rect> cells, std::size_t fewest) const {
    std::sort(cells.begin(), cells.end(), [](const Rect& a, const Rect& b) { return a.left < b.left; });
    const auto hit = std::ranges::find_if(cells, [this](const Rect& cell) { return isHit(cell); });
    if (hit == cells.end()) return {};
    Rect run = *hit;
    std::size_t count = 1;
    const auto join = [&](const Rect& next) {
      const bool beside = std::fabs(next.bottom - run.bottom) < kLineGap && next.left < run.right + kLineGap &&
                          next.right > run.left - kLineGap;
      if (beside) run = rectUnion(run, next), ++count;
    };
    std::for_each(hit + 1, cells.end(), join);
    std::for_each(std::reverse_iterator(hit), cells.rend(), join);
    if (count < fewest) return {};
    run.top += kAboveUnderscores;
    run.bottom += kAboveUnderscores;
    return DKTypingBox{run, true, false, typedIn(run)};
  }

  // ---- The order of places

  void sortByRows(std::vector<DKTypingBox>& places) const {
    std::ranges::sort(places, std::greater(), [](const DKTypingBox& each) { return rectCentre(each.box).y; });
    for (auto row = places.begin(); row != places.end();) {
      const double middle = rectCentre(row->box).y;
      const auto next = std::find_if(
          row, places.end(), [&](const DKTypingBox& each) { return rectCentre(each.box).y < middle - size_ / 2; });
      std::sort(row, next, [](const DKTypingBox& a, const DKTypingBox& b) { return a.box.left < b.box.left; });
      row = next;
    }
  }

  const double size_;
  Point point_{};
  std::optional<Rect> labelled_;  ///< the cell that was found last, if it has a label
  std::vector<const DKText*> texts_;
  std::vector<const DKPathObject*> paths_;
  std::vector<Line> across_, down_;  ///< the straight lines that paths have
  double most_ = 0;                  ///< the area of what is no ground
  std::vector<Part> parts_;          ///< what can hold text: boxes, rules and pictures
};

constexpr double kUsualSize = 14;

}  // namespace

std::optional<DKTypingBox> dkPageFindTypingBox(DKPage* page, Point point, double size) {
  const Rect& crop = page->cropBox;
  if (!isWithin(point.x, crop.left, crop.right) || !isWithin(point.y, crop.bottom, crop.top)) return {};
  return Finder(page, size > 0 ? size : kUsualSize).At(point);
}

std::vector<DKTypingBox> dkPageGetTypingBoxes(DKPage* page, double size) {
  return Finder(page, size > 0 ? size : kUsualSize).All();
}
