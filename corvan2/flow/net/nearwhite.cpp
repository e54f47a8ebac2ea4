#include "corvan2/flow/net/nearwhite.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/rules.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dkselformat.h"
#include "dkd/layout/dkframelines.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dkgalleylinks.h"
#include "dkd/layout/dkreflow.h"
#include "dkd/layout/dktabs.h"
#include "dkd/layout/dktlbefore.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/visual/dkvispaint.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"

namespace {

const DKName kInWhite = dkNameCreate("InWhite"), kDarkened = dkNameCreate("Darkened");

// What stands in the last frame.
DKTLSelection restOf(DKTLStory& story) {
  const DKTLLineRange lines = dkTLGalleyGetLineRange(story, static_cast<std::uint32_t>(story.galleys.size() - 1));
  const std::uint32_t end = dkTLStoryEnd(story);
  return {&story, lines.first < lines.end ? std::min(story.lines[lines.first].first, end) : end, end};
}

// They look as the letter before them does.
void lightenAgain(DKTLStory& story) {
  DKTLSelection rest = restOf(story);
  if (rest.first == 0 || rest.first == rest.last) return;
  DKTLFormat format;
  format.fill = dkTLSelectGetFormat({&story, rest.first - 1, rest.first}).fill;
  if (format.fill && dkTLSelectSetFormat(rest, format)) vnkErrorClear();  // the edit tells why
}

// Points from the edge of the paper: what printers leave free, and how far frames around a whole page stand from it.
constexpr double kMargin = 12, kEdge = 20;

// A page in squares, some of which are taken.
class WhiteMap {
 public:
  WhiteMap(const Rect& paper, double step)
      : paper_(paper),
        step_(step),
        columns_(static_cast<int>(paper.width() / step) + 1),
        rows_(static_cast<int>(paper.height() / step) + 1),
        taken_(static_cast<std::size_t>(columns_) * static_cast<std::size_t>(rows_)) {}

  void Take(const Rect& box) {
    const int left = column(box.left), right = column(box.right), bottom = row(box.bottom), top = row(box.top);
    for (int y = std::max(bottom, 0); y <= std::min(top, rows_ - 1); ++y)
      for (int x = std::max(left, 0); x <= std::min(right, columns_ - 1); ++x) taken_[at(x, y)] = true;
  }

  /// What lines part from both the margin and the text, which is `own`, isn't free either. No more can be taken then.
  void Close(const std::vector<Rect>& own) {
    std::vector<bool> open(taken_.size());
    std::vector<std::pair<int, int>> next;
    const auto enter = [&](int x, int y) {
      if (x < 0 || y < 0 || x >= columns_ || y >= rows_ || taken_[at(x, y)] || open[at(x, y)]) return;
      open[at(x, y)] = true;
      next.emplace_back(x, y);
    };
    const int margin = marginOf(kEdge);
    for (int y = 0; y < rows_; ++y)
      for (int x = 0; x < columns_; ++x)
        if (std::min({x, y, columns_ - 1 - x, rows_ - 1 - y}) < margin) enter(x, y);
    for (const Rect& line : own) enter(column(rectCentre(line).x), row(rectCentre(line).y));
    while (!next.empty()) {
      const auto [x, y] = next.back();
      next.pop_back();
      enter(x - 1, y), enter(x + 1, y), enter(x, y - 1), enter(x, y + 1);
    }
    for (const Rect& line : own) Take(line);
    sums_.assign(static_cast<std::size_t>(columns_ + 1) * static_cast<std::size_t>(rows_ + 1), 0);
    for (int y = 0; y < rows_; ++y)
      for (int x = 0; x < columns_; ++x)
        sum(x + 1, y + 1) = sum(x, y + 1) + sum(x + 1, y) - sum(x, y) + (open[at(x, y)] && !taken_[at(x, y)] ? 0 : 1);
  }

  bool IsFree(const Rect& box) const {
    return isFree(column(box.left), row(box.bottom), column(box.right) + 1, row(box.top) + 1);
  }

  /// The place of that size, away from the edges of the paper, that is nearest to a text. One below or beside it is
  /// better than one above.
  std::optional<Rect> FindNear(double width, double height, const Rect& text) const {
    constexpr double kAbove = 2;  // times as far
    const int wide = static_cast<int>(std::ceil(width / step_)), high = static_cast<int>(std::ceil(height / step_)),
              margin = marginOf(kMargin);
    double least = HUGE_VAL;
    std::optional<Rect> found;
    for (int y = margin; y + high < rows_ - margin; ++y)
      for (int x = margin; x + wide < columns_ - margin; ++x) {
        const double left = paper_.left + x * step_, bottom = paper_.bottom + y * step_;
        const Rect box{bottom + high * step_, left, bottom, left + wide * step_};
        const double aside = std::max({box.left - text.right, text.left - box.right, 0.0}),
                     below = std::max(text.bottom - box.top, 0.0),
                     above = kAbove * std::max(box.bottom - text.top, 0.0),
                     off = std::fabs(box.left - text.left) / 100;  // else it begins where the text does
        const double way = aside + below + above + off;
        if (way < least && isFree(x, y, x + wide, y + high)) least = way, found = box;
      }
    return found;
  }

 private:
  int marginOf(double points) const { return static_cast<int>(std::ceil(points / step_)); }
  int column(double x) const { return static_cast<int>(std::floor((x - paper_.left) / step_)); }
  int row(double y) const { return static_cast<int>(std::floor((y - paper_.bottom) / step_)); }
  std::size_t at(int x, int y) const {
    return static_cast<std::size_t>(y) * static_cast<std::size_t>(columns_) + static_cast<std::size_t>(x);
  }
  int& sum(int x, int y) {
    return sums_[static_cast<std::size_t>(y) * static_cast<std::size_t>(columns_ + 1) + static_cast<std::size_t>(x)];
  }
  int sum(int x, int y) const { return const_cast<WhiteMap*>(this)->sum(x, y); }
  bool isFree(int left, int bottom, int right, int top) const {
    return left >= 0 && bottom >= 0 && right <= columns_ && top <= rows_ &&
           sum(right, top) - sum(left, top) - sum(right, bottom) + sum(left, bottom) == 0;
  }

  const Rect paper_;
  const double step_;
  const int columns_, rows_;
  std::vector<bool> taken_;
  std::vector<int> sums_;  ///< how many are taken left of and below a corner
};

constexpr double kSpare = 1;  // point

// Dots that lead out of a line are as long as there is room for them.
double leaderOf(const DKTLStory& story, const DKTLLine& line) {
  std::uint32_t end = line.end;
  while (end > line.first && story.chars[end - 1].flags & (DKTL_PARA_END | DKTL_LINE_BREAK | DKTL_BLANK)) --end;
  if (end == line.first || !dkTLIsTab(story.chars[end - 1])) return 0;
  const std::optional<DKTLTab> stop = dkTLTabOf(story, end - 1);
  return stop && stop->leader ? dkTLCharGetWidth(story, line, end - 1) : 0;
}

// As part of a longer one: without the hyphen at its end, but with the blank.
double widthOf(const DKTLStory& story, const DKTLLine& line) {
  double width = -leaderOf(story, line);
  for (std::uint32_t i = line.first; i < line.end; ++i) {
    const DKTLChar& c = story.chars[i];
    if (dkTLIsTab(c))
      width += dkTLCharGetWidth(story, line, i);
    else if (!(c.flags & (DKTL_PARA_END | DKTL_LINE_BREAK)))
      width += dkTLCharWidth(story, c);
  }
  return width;
}

bool endsByReturn(const DKTLChar& c) {
  return c.flags & DKTL_TYPED && c.flags & (DKTL_PARA_END | DKTL_LINE_BREAK);
}

// What has no room, and where it would stand.
struct Rest {
  double width = 0;                          ///< on one line
  double size = 0, height = 0, leading = 0;  ///< of a line, without and with the white between two
  Rect text;                                 ///< what is seen before it
  double base = 0, end = 0;                  ///< where the last line of that ends
  double indent = 0, ascent = 0;             ///< of its own first line
  double inset = 0;                          ///< from the edges of its frame
  double before = 0;                         ///< part of the white on its lines that stands before them
  bool begins = false;                       ///< people have begun a new line with it, and look for it below
  bool typed = false;                        ///< more than the dots that Return has left in it
};
Rest measure(const DKTLStory& story) {
  constexpr double kBlank = 0.3;  // ems between two paragraphs that would be one line
  const auto endsPara = [&story](const DKTLLine& line) {
    return line.end > line.first && story.chars[line.end - 1].flags & (DKTL_PARA_END | DKTL_LINE_BREAK);
  };
  Rest rest;
  const auto last = static_cast<std::uint32_t>(story.galleys.size() - 1);
  bool any = false;
  for (const DKTLLine& line : dkTLGalleyGetLines(story, last)) {
    if (line.flags & DKTL_LINE_OVERSET) {
      if (rest.width == 0) {
        rest.indent = std::max(line.x - story.galleys.back().box.left, 0.0);
        rest.ascent = dkTLLineGetBox(line).top - line.y;
        rest.begins = line.first > 0 && endsByReturn(story.chars[line.first - 1]);
      }
      rest.size = std::max(rest.size, static_cast<double>(line.size));
      rest.height = std::max(rest.height, dkTLLineGetBox(line).height() + kSpare);
      rest.leading = std::max(rest.leading, dkTLParaFindLeading(story, dkTLParaOf(story, line.first)));
      rest.width += widthOf(story, line) + (endsPara(line) ? kBlank * rest.size : 0);
      rest.typed |= std::any_of(story.chars.begin() + line.first, story.chars.begin() + line.end,
                                [](const DKTLChar& c) { return vnkIsAlnum(char32_t{c.unit}); });
    } else {
      const Rect box = dkTLLineGetBox(line);
      rest.text = std::exchange(any, true) ? rectUnion(rest.text, box) : box;
      rest.base = line.y, rest.end = line.x + line.width;
    }
  }
  const DKTLParaProps& props = story.paras.back().props;
  const DKTLAlign align = props.align;
  rest.inset = props.start + props.end;
  rest.before = align == DKTLAlign::Centre ? 0.5 : align == DKTLAlign::Right ? 1 : 0;
  const Rect& home = story.galleys.back().box;
  if (!any) rest.text = {home.top, home.left, home.top - rest.size, home.right};
  return rest;
}

WhiteMap drawMap(const DKTLStory& story, const VNKNeighbours& others, const Rest& rest) {
  constexpr double kPad = 0.2;                     // ems
  constexpr double kStep = 2.5, kMostSteps = 400;  // points; along a side
  const double pad = kPad * rest.size;
  const DKTLGalley& galley = story.galleys.back();
  DKMatrix upright;
  const bool known = calcInverseMatrix(upright, galley.turn);
  const Rect paper = known ? dkRectTransform(galley.page->cropBox, upright) : galley.box;
  WhiteMap map(paper, std::max({kStep, paper.width() / kMostSteps, paper.height() / kMostSteps}));
  const auto take = [&](Rect box, double around) {
    rectGrow(box, around, around);
    map.Take(box);
  };
  for (const Rect& text : others.texts) take(text, pad);
  for (const Rect& drawn : others.drawn) take(drawn, 0);
  if (rest.begins && rest.end > 0) take({rest.base + rest.size / 2, rest.end, rest.text.bottom, galley.box.right}, pad);
  std::vector<Rect> own;
  for (const DKTLLine& line : story.lines) {
    if (line.flags & DKTL_LINE_OVERSET || story.galleys[line.galley].page != galley.page) continue;
    own.push_back(dkTLLineGetBox(line));
    rectGrow(own.back(), pad, pad);
  }
  map.Close(own);
  return map;
}

constexpr double kNear = 3.4;  // ems from a text to its rest, where people see it without looking for it

// The smallest box that holds it, in a few lines, where there is white for that. One with room for more text is better,
// for it stays there then, but not if that is far off, or no longer near.
std::optional<Rect> findPlace(const WhiteMap& map, const Rest& rest) {
  constexpr int kMostLines = 8;
  constexpr double kLines = 0.4, kLeast = 8, kMore = 20, kFar = 1.5;  // lines that are as far as one point; ems
  std::optional<Rect> best;
  double least = HUGE_VAL;
  bool near = false;
  for (const double more : {0.0, kMore / 4 * rest.size, kMore * rest.size}) {
    if (more > 0) least += kFar * rest.size;
    for (int lines = 1; lines <= kMostLines; ++lines) {
      // Lines that had no room for their indent would do without it elsewhere, too.
      const double width =
          (rest.width + more) / lines + (lines > 1 ? 3 : 1) * rest.size + (rest.begins ? rest.inset : 0);
      if (lines > 1 && width < kLeast * rest.size) break;
      const std::optional<Rect> place = map.FindNear(width, (lines - 1) * rest.leading + rest.height, rest.text);
      if (!place) continue;
      const double white = more / lines, left = place->left + rest.before * white,
                   right = place->right - (1 - rest.before) * white;
      const double apart = std::hypot(std::max({left - rest.text.right, rest.text.left - right, 0.0}),
                                      std::max({rest.text.bottom - place->top, place->bottom - rest.text.top, 0.0}));
      const double way = apart + kLines * lines * rest.leading;
      if (way >= least || (near && apart > kNear * rest.size)) continue;
      least = way, best = place, near = apart < kNear * rest.size;
    }
  }
  return best;
}

// Right behind the last word that is seen, within its own frame: a short line has white there.
std::optional<Rect> findBehind(const DKTLStory& story, const VNKNeighbours& others, const Rest& rest) {
  constexpr double kBelow = 0.35;  // ems that letters reach down; a line to write on is no white either
  const DKTLGalley& home = story.galleys.back();
  if (rest.end == 0) return {};
  const double left = rest.end + std::max(rest.size - rest.indent, 0.0);
  const Rect row{rest.base + rest.size / 2, left, rest.base - kBelow * rest.size, home.box.right};
  double right = row.right;
  for (const std::vector<Rect>* boxes : {&others.texts, &others.drawn})
    for (const Rect& box : *boxes)
      if (box.right > left && box.top > row.bottom && box.bottom < row.top)
        right = std::min(right, box.left - rest.size / 2);
  if (right - left < rest.indent + rest.width) return {};
  return Rect{rest.base + rest.height, left, rest.base - rest.height, right};
}

}  // namespace

bool vnkStoryIsInWhite(const DKTLStory& story) {
  return story.galleys.size() > 1 && dkDictGet(story.galleys.back().dict, kInWhite).asBool();
}

bool vnkStoryIsNearWhite(const DKTLStory& story, const VNKNeighbours& others) {
  if (!vnkStoryIsInWhite(story)) return false;
  std::optional<Rect> home, there;
  for (const DKTLLine& line : story.lines) {
    std::optional<Rect>& part = line.galley + 1 == story.galleys.size() ? there : home;
    const Rect box = dkTLLineGetBox(line);
    part = part ? rectUnion(*part, box) : box;
  }
  if (!there || !home) return true;
  if (there->bottom > home->top - kSpare) return false;  // who reads on looks below
  const double aside = std::max({there->left - home->right, home->left - there->right, 0.0}),
               down = std::max({home->bottom - there->top, there->bottom - home->top, 0.0});
  if (std::hypot(aside, down) > kNear * static_cast<double>(story.lines.back().size)) return false;
  const auto span = [](double a, double b, double c, double d) { return std::pair(std::max(a, c), std::min(b, d)); };
  auto [left, right] = span(home->left, home->right, there->left, there->right);
  auto [bottom, top] = span(home->bottom, home->top, there->bottom, there->top);
  if (left > right) std::swap(left, right);
  if (bottom > top) std::swap(bottom, top);
  return std::ranges::none_of(others.texts, [between = Rect{top, left, bottom, right}](const Rect& text) {
    const double middle = rectCentre(text).y;
    return middle > between.bottom && middle < between.top && rectOverlapX(text, between);
  });
}

static int addFrame(DKTLStory& story, const Rect& place) {
  DKTLGalley galley;
  galley.page = story.galleys.back().page;
  galley.turn = story.galleys.back().turn;
  galley.box = place;
  galley.lowest = place.bottom;
  dkTLPutGalley(story, galley);
  dkDictPut(dkTLGalleyOwnDict(story.galleys.back()), kInWhite, DKObj(true));
  return dkTLReflowFrames(story);
}

// On the same baseline.
static int goOnBehind(DKTLStory& story, const Rect& place, const Rest& rest) {
  if (const int error = addFrame(story, place)) return error;
  const auto number = static_cast<std::uint32_t>(story.galleys.size() - 1);
  const auto lines = dkTLGalleyGetLines(story, number);
  return lines.empty() ? 0 : dkTLGalleyMoveDown(story, number, lines.front().y - rest.base);
}

bool vnkStoryBeginsLine(const DKTLStory& story) {
  const Rest rest = measure(story);
  return rest.begins && rest.typed;
}

int vnkStoryGoOnBehind(DKTLStory& story, const VNKNeighbours& others) {
  const Rest rest = measure(story);
  if (rest.width == 0 || vnkStoryIsInWhite(story)) return 0;
  const std::optional<Rect> behind = findBehind(story, others, rest);
  if (!behind) return 0;
  if (const int error = goOnBehind(story, *behind, rest)) return error;
  if (story.galleys.back().overset) vnkStoryLeaveWhite(story);
  return 0;
}

int vnkStoryGoOnInWhite(DKTLStory& story, const VNKNeighbours& others, std::optional<Rect>& place) {
  constexpr double kWidths[] = {1, 1.5, 2.25};  // times: dots up to a number, and indents, may take more in new lines
  Rest rest = measure(story);
  if (rest.width == 0 || vnkStoryIsInWhite(story)) return 0;
  const WhiteMap map = drawMap(story, others, rest);
  const auto hasRoom = [&rest](const Rect& box) {
    const double lines = std::floor((box.height() - rest.height) / rest.leading + 1.01);
    return lines * box.width() > rest.width + (lines - 1) * 2 * rest.size;
  };
  const double width = rest.width;
  for (const double times : kWidths) {
    rest.width = times * width;
    if (!place || !hasRoom(*place) || !map.IsFree(*place)) place = findPlace(map, rest);
    if (!place) return 0;
    if (const int error = addFrame(story, *place)) return error;
    if (!story.galleys.back().overset || times == kWidths[std::size(kWidths) - 1]) return 0;
    vnkStoryLeaveWhite(story);
  }
  return 0;
}

// Tables may have the sides of each cell by themselves: this one with those that go on above and below it.
static Rect joinSides(const std::vector<Rect>& drawn, const Rect& side) {
  Rect joined = side;
  for (const Rect& other : drawn)
    if (other.width() < kVNKRuleThin && vnkIsSamePlace(other.left, side.left) &&
        (vnkIsSamePlace(other.top, side.bottom) || vnkIsSamePlace(other.bottom, side.top)))
      joined = rectUnion(joined, other);
  return joined;
}

std::optional<VNKPlaceBelow> vnkStoryFindPlaceBelow(const DKTLStory& story, const VNKNeighbours& others, double base) {
  constexpr int kMostLines = 3;
  constexpr double kDown = 0.2, kPad = 0.3, kFar = 2.5;  // ems: of letters below their line; around the text; aside
  constexpr double kRow = 1.2, kTall = 2.5;              // ems of the sides of cells, which get longer; of pictures
  constexpr double kMostLeading = 1.25;                  // ems
  const Rest rest = measure(story);
  DKMatrix upright;
  if (rest.width == 0 || (rest.begins && !rest.typed) || !calcInverseMatrix(upright, story.galleys.back().turn))
    return {};
  // A new line stands as far below the one above it as other lines do.
  const double size = rest.size, pad = kPad * size, lower = std::min(rest.leading, kMostLeading * size) - rest.ascent,
               top = base - (rest.begins ? std::max(lower, kDown * size) : kDown * size);
  const Rect paper = dkRectTransform(story.galleys.back().page->cropBox, upright);

  std::vector<std::pair<double, double>> walls{{paper.left, paper.left + kMargin},
                                               {paper.right - kMargin, paper.right}};
  for (const Rect& box : others.drawn) {
    if (box.top < top || box.bottom > top + pad) continue;
    const bool side = box.width() < kVNKRuleThin;
    const Rect wall = side ? joinSides(others.drawn, box) : box;
    if (wall.top > top + pad && wall.bottom < top && wall.height() > (side ? kRow : kTall) * size)
      walls.emplace_back(box.left, box.right);
  }
  std::ranges::sort(walls);

  std::optional<Rect> best;
  double least = HUGE_VAL, from = paper.left;
  for (const auto& [left, right] : walls) {
    const double begin = from + pad, room = left - pad - begin;
    from = std::max(from, right);
    for (int lines = 1; lines <= kMostLines; ++lines) {
      const double width = rest.width / lines + (lines > 1 ? 3 : 1) * size + rest.inset;
      if (width > room) continue;
      // A new line has the indent of its own frame.
      const double like = rest.begins ? story.galleys.back().box.left : rest.text.left,
                   x = std::clamp(like, begin, begin + room - width);
      const double aside = std::max({x - rest.text.right, rest.text.left - x - width, 0.0}),
                   way = aside + (lines - 1) * rest.leading;
      if (aside > kFar * size || way >= least) continue;
      least = way;
      // A new line has the room of the one above it, where dots may lead to a number.
      const double right = rest.begins && lines == 1 ? std::min(begin + room, story.galleys.back().box.right) : 0;
      best = {top, x, top - (lines - 1) * rest.leading - rest.height, std::max(x + width, right)};
    }
  }
  if (!best) return {};
  // Boxes to tick reach down farther than letters.
  for (const std::vector<Rect>* boxes : {&others.texts, &others.drawn})
    for (const Rect& box : *boxes)
      if (box.left < best->right && box.right > best->left && rectCentre(box).y > top && box.bottom < best->top)
        best = {box.bottom, best->left, best->bottom + box.bottom - best->top, best->right};
  return VNKPlaceBelow{*best, vnkFindFloor(others, top, best->left, best->right) + pad / 2 - best->bottom};
}

int vnkStoryGoOnAt(DKTLStory& story, const Rect& place) {
  if (const int error = addFrame(story, place)) return error;
  if (story.galleys.back().overset) vnkStoryLeaveWhite(story);
  return 0;
}

int vnkStoryDarkenInWhite(DKTLStory& story) {
  constexpr double kBlack[] = {0};
  DKTLSelection rest = restOf(story);
  DKTLFormat format;
  format.fill = DKTLPaint{true, dkPageMakeColour(story.galleys.back().page, DKColourSpace::Family::Gray, kBlack)};
  if (!vnkStoryIsInWhite(story) || rest.first == rest.last) return 0;
  dkDictPut(dkTLGalleyOwnDict(story.galleys.back()), kDarkened, DKObj(true));
  return dkTLSelectSetFormat(rest, format);
}

std::optional<Rect> vnkStoryLeaveWhite(DKTLStory& story) {
  if (!vnkStoryIsInWhite(story) || dkTLCheckEditable(story)) return vnkErrorClear(), std::nullopt;
  const Rect place = story.galleys.back().box;
  if (dkDictGet(story.galleys.back().dict, kDarkened).asBool()) lightenAgain(story);
  DKTLGalley& home = story.galleys[story.galleys.size() - 2];
  const double filled = std::exchange(home.filled, -HUGE_VAL), lowest = std::exchange(home.lowest, -HUGE_VAL);
  if (dkTLReflowFrames(story)) vnkErrorClear();  // the edit tells why
  home.filled = filled, home.lowest = lowest;
  const auto left = static_cast<std::uint32_t>(story.galleys.size() - 1);
  for (DKTLMark& mark : story.marks) mark.galley = std::min(mark.galley, left - 1);
  for (DKTLLine& line : story.lines) line.galley = std::min(line.galley, left - 1);
  story.galleys.pop_back();
  if (dkTLReflowFrames(story)) vnkErrorClear();
  return place;
}
