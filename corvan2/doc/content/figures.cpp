#include "corvan2/doc/content/figures.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <iterator>
#include <map>
#include <set>
#include <utility>

#include "corvan2/doc/items/grounds.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/labels.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/tables/gridtexts.h"
#include "dkd/visual/dkpathgeom.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvisual.h"
#include "global/ichartype.h"

namespace {

// What the paths of a block show, in page space.
struct Shapes {
  std::size_t solid = 0;                      ///< neither thin nor white
  std::vector<Rect> heads;                    ///< that may be those of arrows
  std::vector<Point> ends;                    ///< of lines
  std::vector<Rect> courses;                  ///< lines that bend or lean on their way
  std::vector<Rect> bars;                     ///< filled boxes
  std::vector<std::array<float, 3>> colours;  ///< of each of these
  std::vector<Rect> frames, links;            ///< boxes of any shape, and straight lines
};

bool isWhite(const DKPathObject& path) {
  return path.fill && !path.stroke && !path.gstate->fill.isPattern() && vnkIsWhite(path.gstate->fill.rgb());
}

// Where its lines begin and end. Those that are closed lead nowhere. Returns whether one of them leans.
bool addEnds(const DKPath& path, std::vector<Point>& ends) {
  const Point* next = path.points;
  Point first, last;
  bool open = false, leans = false;
  const auto end = [&] {
    if (open && (std::fabs(first.x - last.x) > 1 || std::fabs(first.y - last.y) > 1)) {
      ends.push_back(first);
      ends.push_back(last);
    }
    open = false;
  };
  for (std::uint32_t i = 0; i < path.opCount; ++i) {
    if (path.ops[i] == DKPath::Close) {
      open = false;
      continue;
    }
    if (path.ops[i] == DKPath::Curve) next += 2;
    const Point at = *next++;
    if (path.ops[i] == DKPath::Move) {
      end();
      first = at;
    } else {
      open = true;
      leans |= std::fabs(at.x - last.x) > 1 && std::fabs(at.y - last.y) > 1;
    }
    last = at;
  }
  end();
  return leans;
}

class FigureFinder {
 public:
  FigureFinder(const VNKPage& page, const DKMatrix& shown) : page_(page), shown_(shown) {}

  std::vector<Rect> Run() const {
    std::vector<Rect> figures;
    for (const VNKColumn& column : page_.columns) {
      for (std::size_t at = 0; at < column.blocks.size(); ++at) {
        const bool parts = isInParts(column, at);
        if (!parts && !isFigure(page_.blocks[column.blocks[at]])) continue;
        Rect box = boxOf(page_.blocks[column.blocks[at]]);
        if (parts) box = rectAddRect(box, boxOf(page_.blocks[column.blocks[++at]]));
        const bool axes = IsChart(page_.blocks[column.blocks[at]]);
        const auto isOfIt = [&](std::size_t i) {
          const VNKBlock& next = page_.blocks[column.blocks[i]];
          return goesOn(box, next) || (axes && isAxisName(box, next));
        };
        std::size_t first = at;
        while (first > 0 && isOfIt(first - 1)) box = rectAddRect(box, boxOf(page_.blocks[column.blocks[--first]]));
        while (at + 1 < column.blocks.size() && isOfIt(at + 1))
          box = rectAddRect(box, boxOf(page_.blocks[column.blocks[++at]]));
        figures.push_back(vnkPageGetWithFrames(page_, shown_, box));
      }
    }
    if (const Rect all = findWhole(figures); all.width() > 0) return {all};
    return figures;
  }

  bool IsChart(const VNKBlock& block) const {
    return hasAxis(block) && hasLabelsOnly(block) && hasMarkedAxes(look(block));
  }

 private:
  Rect boxOf(const VNKBlock& block) const {
    return dkRectTransform(block.box, dkMatrixConcat(page_.turns[page_.mainTurn], shown_));
  }

  // Drawings beside each other with a label below each of them, and one caption below them all.
  bool isInParts(const VNKColumn& column, std::size_t at) const {
    if (at + 2 >= column.blocks.size()) return false;
    const VNKBlock &block = page_.blocks[column.blocks[at]], &below = page_.blocks[column.blocks[at + 2]];
    return block.kind == VNKBlockKind::Picture && !block.lines.empty() && block.parts.size() > 1 &&
           std::ranges::find(block.captions, column.blocks[at + 1]) != block.captions.end() && hasLabelsOnly(block) &&
           hasLabelsOnly(page_.blocks[column.blocks[at + 1]]) && isCaption(below);
  }

  bool isFigure(const VNKBlock& block) const {
    constexpr std::size_t kFewest = 4;                                                              // paths
    if (block.kind == VNKBlockKind::Picture && block.lines.empty()) return hasShades(look(block));  // to get its axis
    if ((block.kind == VNKBlockKind::Picture && !block.captions.empty()) || block.kind == VNKBlockKind::Running ||
        hasTable(block))
      return false;
    const Shapes shapes = look(block);
    if (joinsBoxes(shapes) && !hasRows(block)) return true;
    if ((block.drawn.size() < kFewest && !std::ranges::any_of(block.drawn, dkVisIsForm)) || !hasLabelsOnly(block) ||
        isFull(block))
      return false;
    return ((isNamed(block) || isPlaced(block)) && !isListing(block) && shapes.solid >= kFewest) || hasArrows(shapes) ||
           (hasAxis(block) &&
            (hasCurves(block, shapes) || hasBars(shapes) || hasShades(shapes) || hasMarkedAxes(shapes)));
  }

  // A drawing of another program, placed as a whole. Words on their side name its parts; letters and forms that are
  // placed so have none.
  bool isPlaced(const VNKBlock& block) const {
    return block.drawn.size() == 1 && dkVisIsForm(block.drawn.front()) &&
           std::ranges::any_of(block.lines, [this](std::uint32_t i) { return page_.lines[i].turn != page_.mainTurn; });
  }

  bool isFigures(std::uint32_t line) const {
    const istr text = vnkLineText(page_, page_.lines[line]);
    return vnkHasDigit(text) && !vnkHasLetter(text);
  }

  bool isNear(const Rect& figure, const VNKBlock& next) const {
    constexpr double kNear = 2;  // ems
    const Rect box = boxOf(next);
    return std::max(figure.bottom - box.top, box.bottom - figure.top) <= kNear * page_.mainSize;
  }

  // It is written as the figures at the axis are, which is seldom the font of the text.
  bool isAxisName(const Rect& figure, const VNKBlock& next) const {
    if (next.lines.size() != 1 || !next.drawn.empty() || !isNear(figure, next) || !hasLabelsOnly(next)) return false;
    const auto fontOf = [this](const VNKLine& line) {
      return line.words.empty() ? nullptr : page_.words[line.words.front()].text->font;
    };
    const VNKLine& name = page_.lines[next.lines.front()];
    for (std::uint32_t i = 0; i < page_.lines.size(); ++i) {
      const VNKLine& line = page_.lines[i];
      const Rect box = dkRectTransform({line.top, line.left, line.bottom, line.right},
                                       dkMatrixConcat(page_.turns[line.turn], shown_));
      if (isFigures(i) && fontOf(line) == fontOf(name) && rectHasPoint(figure, rectCentre(box))) return true;
    }
    return false;
  }

  // What is drawn right above or below a figure, with nothing but labels, is a part of it, and so are the figures of an
  // axis. The program that has drawn it isn't.
  bool goesOn(const Rect& figure, const VNKBlock& next) const {
    if (!isNear(figure, next) || next.kind == VNKBlockKind::Running || next.kind == VNKBlockKind::Listing ||
        !hasLabelsOnly(next) || hasTable(next))
      return false;
    const auto figures = std::ranges::count_if(next.lines, [this](std::uint32_t i) { return isFigures(i); });
    return look(next).solid > 0 || (figures > 0 && (!next.drawn.empty() || figures == std::ssize(next.lines)));
  }

  // Many drawings for papers and slides are a page of their own, whose lowest labels look like its foot. A title above
  // them stays text.
  Rect findWhole(const std::vector<Rect>& figures) const {
    constexpr std::size_t kText = 60;  // letters of a line that is none of the drawing
    constexpr double kMost = 0.5;      // of all that is on the page
    constexpr double kLarger = 1.2;    // times the labels
    Rect all;
    double drawn = 0;
    for (const Rect& each : figures) all = rectAddRect(all, each), drawn += rectArea(each);
    for (const VNKBlock& block : page_.blocks) {
      const auto isText = [this](std::uint32_t i) { return vnkLineText(page_, page_.lines[i]).size() > kText; };
      if (figures.empty() || !hasLabelsOnly(block) || hasTable(block) ||
          (block.drawn.empty() && std::ranges::any_of(block.lines, isText)))
        return {};
      const Rect box = boxOf(block);
      const bool title = block.drawn.empty() && !block.lines.empty() && box.bottom > figures.front().top &&
                         page_.lines[block.lines.front()].size > kLarger * page_.mainSize;
      if (!title) all = rectAddRect(all, box);
    }
    return drawn > kMost * rectArea(all) ? all : Rect{};
  }

  bool hasLabelsOnly(const VNKBlock& block) const {
    constexpr std::size_t kLongest = 100, kWords = 5;  // letters of a label; blanks of a sentence
    constexpr std::size_t kManyLines = 4, kFull = 25;  // of a paragraph; letters of each
    std::size_t full = 0;
    for (const std::uint32_t i : block.lines) {
      const VNKLine& line = page_.lines[i];
      const istr text = vnkLineText(page_, line);
      const bool sentence =
          (text.ends_with(u'.') || text.ends_with(u':')) && std::ranges::count(text, u' ') >= static_cast<long>(kWords);
      if ((text.size() > kLongest && !isFigures(i)) || sentence || vnkGetCaptionLabel(text) > 0) return false;
      full = text.size() >= kFull ? full + 1 : 0;
      if (full >= kManyLines) return false;
    }
    const auto isInside = [&](const Rect& field) {
      return rectHasPoint(boxOf(block), rectCentre(dkRectTransform(field, shown_)));
    };
    return std::ranges::none_of(page_.fields, isInside);
  }

  // Its texts leave little room for drawings.
  bool isFull(const VNKBlock& block) const {
    constexpr double kMost = 0.35;
    double area = 0;
    for (const std::uint32_t i : block.lines)
      area += page_.lines[i].size * (page_.lines[i].right - page_.lines[i].left);
    return area > kMost * rectArea(block.box);
  }

  bool hasTable(const VNKBlock& block) const {
    constexpr double kMost = 0.3;  // of the block
    const Rect box = boxOf(block);
    return std::ranges::any_of(page_.tables, [&](const VNKTableArea& table) {
      if (!rectHasPoint(box, rectCentre(table.box)) && !rectHasPoint(table.box, rectCentre(box))) return false;
      const VNKGridTexts texts(page_, table.grid);
      return texts.HasNamedMoney() || (texts.HasNamedFigures() && rectArea(table.box) > kMost * rectArea(box));
    });
  }

  // Three, at least, of a table with lines: these may end at its cells as those of flow charts do at their boxes.
  bool hasRows(const VNKBlock& block) const {
    return std::ranges::any_of(page_.tables, [box = boxOf(block)](const VNKTableArea& table) {
      return table.grid.ruled && table.grid.rows.size() > 3 && rectHasPoint(box, rectCentre(table.box));
    });
  }

  // Program text on its ground, which has a caption as well.
  bool isListing(const VNKBlock& block) const {
    const auto fixed = std::ranges::count_if(block.lines, [this](std::uint32_t i) { return page_.lines[i].fixed; });
    return 2 * fixed > std::ssize(block.lines);
  }

  // By a caption of its own that doesn't speak of a table.
  bool isNamed(const VNKBlock& block) const {
    return std::ranges::any_of(block.captions, [this](std::uint32_t i) { return isCaption(page_.blocks[i]); });
  }
  bool isCaption(const VNKBlock& block) const {
    if (block.lines.empty()) return false;
    const istr text = vnkLineText(page_, page_.lines[block.lines.front()]);
    const istr label = text.substr(0, 3);
    return vnkGetCaptionLabel(text) > 0 && label != u"Tab" && label != u"TAB" && label != u"Таб";
  }

  Shapes look(const VNKBlock& block) const {
    constexpr double kSmallest = 2, kLargest = 12;       // points, of arrows' heads
    constexpr double kShortest = 2;                      // ems, of a course
    constexpr std::uint32_t kCorners = 12;               // of a head at most, with those that bend its sides
    constexpr double kNarrowest = 8, kShortestLink = 8;  // points
    Shapes shapes;
    std::vector<Rect> courses;
    Point last;
    const auto add = [&](const DKVisual* visual) {
      Rect box;
      if (visual->kind != DKVisualKind::Path || visual->hidden || !vnkGetSeenBox(page_.page, visual, box)) return;
      const auto& path = *static_cast<const DKPathObject*>(visual);
      if (isWhite(path)) return;
      const double low = std::min(box.width(), box.height()), high = std::max(box.width(), box.height());
      shapes.solid += low > kVNKRuleThin;
      if (low > kNarrowest) shapes.frames.push_back(box);
      if (low < kVNKRuleThin && high > kShortestLink) shapes.links.push_back(box);
      if (path.fill && low > kSmallest && high < kLargest && path.path.pointCount <= kCorners &&
          !dkPathIsRectangle(path.path))
        shapes.heads.push_back(box);
      if (path.fill && low > kVNKRuleThin && dkPathIsRectangle(path.path)) {
        shapes.bars.push_back(box);
        const DKRGB colour = path.gstate->fill.rgb();
        shapes.colours.push_back({colour.r, colour.g, colour.b});
      }
      if (!path.stroke) return;
      const std::size_t before = shapes.ends.size();
      const bool leans = addEnds(path.path, shapes.ends);
      if (!leans || shapes.ends.size() == before) return;
      // Some programs draw each piece of a curve by itself.
      const bool goesOn =
          !courses.empty() && vnkIsNear(shapes.ends[before].x, last.x) && vnkIsNear(shapes.ends[before].y, last.y);
      if (goesOn)
        courses.back() = rectAddRect(courses.back(), box);
      else
        courses.push_back(box);
      last = shapes.ends.back();
    };
    for (const DKVisual* each : block.drawn) {
      add(each);
      if (each->kind != DKVisualKind::Group) continue;
      const auto* group = static_cast<const DKGroup*>(each);
      for (const DKVisual* inner = group->first; inner; inner = dkVisGetNextInTree(inner, group)) add(inner);
    }
    std::ranges::copy_if(courses, std::back_inserter(shapes.courses), [this](const Rect& course) {
      return std::max(course.width(), course.height()) > kShortest * page_.mainSize;
    });
    return shapes;
  }

  // Heads at the ends of lines; the triangles before the items of a list have none.
  static bool hasArrows(const Shapes& shapes) {
    constexpr std::ptrdiff_t kFewest = 3;
    constexpr double kTouch = 2;  // points
    return std::ranges::count_if(shapes.heads, [&](Rect head) {
             rectGrow(head, kTouch, kTouch);
             return std::ranges::any_of(shapes.ends, [&](Point end) { return rectHasPoint(head, end); });
           }) >= kFewest;
  }

  // Flow charts: lines lead from one box with words to another. Those between the cells of a table run on from their
  // edges, and a frame around others is none of them.
  bool joinsBoxes(const Shapes& shapes) const {
    constexpr std::size_t kFewestBoxes = 4, kFewestLinks = 3, kMost = 1000;  // more are a map or an ornament
    constexpr double kTouch = 3, kHead = 6;                                  // points; the latter of an arrow
    if (shapes.links.size() < kFewestLinks || shapes.frames.size() > kMost) return false;
    std::vector<Rect> boxes;
    for (const Rect& box : shapes.frames) {
      const auto isIn = [&box](const Rect& other) {  // one may be filled and then drawn
        return &other != &box && rectInsideTol(other, box, 1) && (&other < &box || !rectInsideTol(box, other, 1));
      };
      const auto isWordIn = [&](const VNKWord& word) {
        return !word.blank &&
               rectHasPoint(box, dkPointTransform({(word.left + word.right) / 2, word.base + word.size / 3},
                                                  page_.turns[word.turn]));
      };
      if (std::ranges::none_of(shapes.frames, isIn) && std::ranges::any_of(page_.words, isWordIn)) boxes.push_back(box);
    }
    std::size_t links = 0;
    for (const Rect& line : shapes.links) {
      const bool across = line.width() > line.height();
      const Point middle = rectCentre(line);
      const auto findAt = [&](Point end) {
        return std::ranges::find_if(boxes, [&](Rect box) {
          across ? rectGrow(box, kHead, -kTouch) : rectGrow(box, -kTouch, kHead);
          return rectHasPoint(box, end);
        });
      };
      const auto one = findAt(across ? Point{line.left, middle.y} : Point{middle.x, line.bottom});
      const auto other = findAt(across ? Point{line.right, middle.y} : Point{middle.x, line.top});
      links += one != boxes.end() && other != boxes.end() && one != other;
    }
    return boxes.size() >= kFewestBoxes && links >= kFewestLinks;
  }

  // Short lines of one length along an upright line and along a level one. Fields for single letters have them below
  // only.
  static bool hasMarkedAxes(const Shapes& shapes) {
    constexpr double kLongest = 12, kStraight = 0.1;  // points
    constexpr std::size_t kFewest = 3;
    std::map<std::pair<long, long>, std::set<long>> level, upright;  // places of marks, by their ends
    for (std::size_t i = 1; i < shapes.ends.size(); i += 2) {
      const Point &one = shapes.ends[i - 1], &other = shapes.ends[i];
      const double wide = std::fabs(one.x - other.x), high = std::fabs(one.y - other.y);
      if (std::max(wide, high) > kLongest) continue;
      if (wide < kStraight) level[std::minmax(std::lround(one.y), std::lround(other.y))].insert(std::lround(one.x));
      if (high < kStraight) upright[std::minmax(std::lround(one.x), std::lround(other.x))].insert(std::lround(one.y));
    }
    const auto isAxis = [](const auto& marks) { return marks.second.size() >= kFewest; };
    return std::ranges::any_of(level, isAxis) && std::ranges::any_of(upright, isAxis);
  }

  bool hasAxis(const VNKBlock& block) const {
    constexpr std::size_t kFewest = 4;
    std::size_t figures = 0;
    for (const std::uint32_t i : block.lines)
      if (isFigures(i)) figures += std::max<std::size_t>(page_.lines[i].words.size(), 1);
    return figures >= kFewest;
  }

  // Several that reach over much of it. A signature stands in one place.
  bool hasCurves(const VNKBlock& block, const Shapes& shapes) const {
    constexpr std::size_t kFewest = 3;
    constexpr double kWide = 0.4, kHigh = 0.3;  // of the block
    if (shapes.courses.size() < kFewest) return false;
    Rect all;
    for (const Rect& each : shapes.courses) all = rectAddRect(all, each);
    all = dkRectTransform(all, shown_);
    const Rect box = boxOf(block);
    return all.width() > kWide * box.width() && all.height() > kHigh * box.height();
  }

  // They begin at one line, with white between them, and are as long as what they tell. The grounds of cells differ the
  // other way.
  static bool hasBars(const Shapes& shapes) {
    constexpr std::size_t kFewest = 4, kFewestLengths = 3;
    constexpr double kApart = 1.1, kSame = 0.1;  // of their thickness
    const auto areBars = [&](auto start, auto along, auto across, auto place) {
      return std::ranges::any_of(shapes.bars, [&](const Rect& first) {
        std::set<long> places, lengths;
        for (const Rect& bar : shapes.bars) {
          if (!vnkIsNear(start(bar), start(first)) || std::fabs(across(bar) - across(first)) > kSame * across(first))
            continue;
          places.insert(std::lround(place(bar)));
          lengths.insert(std::lround(along(bar)));
        }
        return places.size() >= kFewest && lengths.size() >= kFewestLengths &&
               static_cast<double>(*places.rbegin() - *places.begin()) >
                   kApart * across(first) * static_cast<double>(places.size() - 1);
      });
    };
    const auto left = [](const Rect& box) { return box.left; };
    const auto bottom = [](const Rect& box) { return box.bottom; };
    const auto width = [](const Rect& box) { return box.width(); };
    const auto height = [](const Rect& box) { return box.height(); };
    return areBars(left, width, height, bottom) || areBars(bottom, height, width, left);
  }

  // Heat maps: fields of one size that touch, and say by their colours what others say by figures. Tables have a ground
  // or two.
  static bool hasShades(const Shapes& shapes) {
    constexpr std::size_t kFewest = 8;  // colours
    constexpr double kTouch = 1;        // point
    std::set<std::array<float, 3>> colours;
    for (std::size_t i = 1; i < shapes.bars.size(); ++i) {
      const Rect &one = shapes.bars[i - 1], &next = shapes.bars[i];
      const bool same = vnkIsNear(one.width(), next.width()) && vnkIsNear(one.height(), next.height());
      const bool beside = std::fabs(one.bottom - next.bottom) < kTouch &&
                          std::min(std::fabs(one.right - next.left), std::fabs(next.right - one.left)) < kTouch;
      const bool below = std::fabs(one.left - next.left) < kTouch &&
                         std::min(std::fabs(one.bottom - next.top), std::fabs(next.bottom - one.top)) < kTouch;
      if (same && (beside || below)) colours.insert(shapes.colours[i]);
    }
    return colours.size() >= kFewest;
  }

  const VNKPage& page_;
  const DKMatrix& shown_;
};

}  // namespace

std::vector<Rect> vnkPageFindFigures(const VNKPage& page, const DKMatrix& shown) {
  return page.mainTurn < page.turns.size() ? FigureFinder(page, shown).Run() : std::vector<Rect>();
}

bool vnkBlockHasAxes(const VNKPage& page, const VNKBlock& block, const DKMatrix& shown) {
  return page.mainTurn < page.turns.size() && FigureFinder(page, shown).IsChart(block);
}

Rect vnkPageGetWithFrames(const VNKPage& page, const DKMatrix& shown, const Rect& figure) {
  constexpr double kMost = 0.5;  // of a frame that lies outside
  const auto isAround = [&](const Rect& frame, const VNKLine& line) {
    const Point middle = dkPointTransform({(line.left + line.right) / 2, line.base + line.size / 4},
                                          dkMatrixConcat(page.turns[line.turn], shown));
    return rectHasPoint(frame, middle) && !rectHasPoint(figure, middle);
  };
  Rect all = figure;
  for (const auto& [each, seen, said] : vnkPageFindDrawn(page.page)) {
    Rect box, inside;
    if (each->kind != DKVisualKind::Path || !vnkGetSeenBox(page.page, each, box) ||
        !static_cast<const DKPathObject*>(each)->stroke)
      continue;
    box = dkRectTransform(box, shown);
    if (rectIntersect(inside, box, figure) && rectArea(inside) > kMost * rectArea(box) &&
        std::ranges::none_of(page.lines, [&](const VNKLine& line) { return isAround(box, line); }))
      all = rectAddRect(all, box);
  }
  return all;
}
