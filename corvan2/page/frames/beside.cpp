#include "corvan2/page/frames/beside.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/rules.h"

// Strips that touch each other are a gradient.
static std::vector<Rect> withoutStrips(std::vector<Rect> sides) {
  std::ranges::sort(sides, {}, &Rect::left);
  std::vector<bool> strip(sides.size());
  for (std::size_t i = 0; i < sides.size(); ++i)
    for (std::size_t k = i + 1; k < sides.size() && sides[k].left < sides[i].right + kVNKExactly; ++k)
      if (sides[i].width() > kVNKExactly && vnkIsExactly(sides[k].left, sides[i].right) &&
          vnkIsExactly(sides[k].top, sides[i].top) && vnkIsExactly(sides[k].bottom, sides[i].bottom))
        strip[i] = strip[k] = true;
  std::vector<Rect> kept;
  for (std::size_t i = 0; i < sides.size(); ++i)
    if (!strip[i]) kept.push_back(sides[i]);
  return kept;
}

// A cell has room for a line of text at least. Maps have too many.
static std::vector<VNKBeside::Ink> findSides(const VNKPage& page) {
  constexpr double kLowest = 12;       // points
  constexpr std::size_t kMost = 4000;  // lines
  std::vector<VNKBeside::Ink> found;
  const std::vector<Rect> rules = vnkPageFindRules(page.page);
  for (std::uint16_t turn = 0; turn < page.turns.size() && rules.size() < kMost; ++turn) {
    DKMatrix upright;
    if (!calcInverseMatrix(upright, page.turns[turn])) continue;
    std::vector<Rect> sides;
    for (const Rect& rule : rules)
      if (const Rect side = dkRectTransform(rule, upright); side.width() < kVNKRuleThin && side.height() > kLowest)
        sides.push_back(side);
    for (const Rect& side : withoutStrips(std::move(sides))) found.push_back({side, turn});
  }
  return found;
}

// The drawn bullets and ticks before texts, which begin with these.
static std::vector<VNKBeside::Ink> findBullets(const VNKPage& page) {
  constexpr double kLarge = 12, kNarrow = 0.6, kApart = 2;  // points; of its longer side; ems before its text
  constexpr std::size_t kMost = 1000;                       // drawings have more
  std::vector<VNKBeside::Ink> found;
  const std::vector<VNKDrawn> all = vnkPageFindDrawn(page.page, 0, kMost);
  if (all.size() == kMost) return found;
  for (std::uint16_t turn = 0; turn < page.turns.size(); ++turn) {
    DKMatrix upright;
    if (!calcInverseMatrix(upright, page.turns[turn])) continue;
    for (const VNKDrawn& drawn : all) {
      const Rect box = dkRectTransform(drawn.box, upright);
      const double longer = std::max(box.width(), box.height()), middle = rectCentre(box).y;
      if (longer > kLarge || std::min(box.width(), box.height()) < kNarrow * longer) continue;
      const auto isBefore = [&](const VNKLine& line) {
        return line.turn == turn && longer < line.size && line.left > box.right &&
               line.left < box.right + kApart * line.size && middle > line.base && middle < line.base + line.size;
      };
      if (std::ranges::any_of(page.lines, isBefore)) found.push_back({box, turn});
    }
  }
  return found;
}

VNKBeside::VNKBeside(const VNKPage& page) : page_(page), sides_(findSides(page)) {
  for (const VNKGalley& galley : page.galleys) inks_.push_back({galley.box, galley.turn});
  for (const auto& [turn, obstacles] : page.obstacles)
    for (const Rect& wall : obstacles.walls) inks_.push_back({wall, turn});
  inks_.insert(inks_.end(), sides_.begin(), sides_.end());
  const std::vector<Ink> bullets = findBullets(page);
  inks_.insert(inks_.end(), bullets.begin(), bullets.end());
  // A coloured box ends farther out than the text on it.
  for (const VNKGalley& galley : page.galleys)
    for (const Rect& ground : page.obstacles.at(galley.turn).pictures)
      if (rectInside(galley.box, ground)) inks_.push_back({ground, galley.turn});
  for (std::uint16_t turn = 0; turn < page.turns.size(); ++turn) {
    DKMatrix upright;
    if (!calcInverseMatrix(upright, page.turns[turn])) continue;
    for (const Rect& field : page.fields) inks_.push_back({dkRectTransform(field, upright), turn});
  }
  std::vector<Rect> boxes;
  for (const Ink& ink : inks_) boxes.push_back(ink.box);
  nearby_.emplace(boxes);
}

// Lines below each other may touch. A name that is set right stands between the lines of two paragraphs, not beside
// them.
bool VNKBeside::isBeside(const VNKGalley& galley, const Ink& ink) const {
  constexpr double kTouch = 0.25;  // of the lower one's height
  const auto isAtHeightOf = [&ink](double top, double bottom) {
    return std::min(ink.box.top, top) - std::max(ink.box.bottom, bottom) >
           kTouch * std::min(ink.box.height(), top - bottom);
  };
  return ink.turn == galley.turn && isAtHeightOf(galley.box.top, galley.box.bottom) &&
         std::ranges::any_of(galley.lines,
                             [&](std::uint32_t i) { return isAtHeightOf(page_.lines[i].top, page_.lines[i].bottom); });
}

// A title above the lines that stand beside a frame says nothing of how far these reach.
Rect VNKBeside::withoutTitle(const VNKGalley& galley, std::uint32_t ink) const {
  Rect box = inks_[ink].box;
  const std::vector<std::uint32_t>& lines = page_.galleys[ink].lines;
  const auto isOfTitle = [&, size = page_.lines[lines.back()].size](std::uint32_t i) {
    return page_.lines[i].size > size + kVNKSameSize;
  };
  const auto text = std::ranges::find_if_not(lines, isOfTitle);
  if (text == lines.begin() || std::any_of(text, lines.end(), isOfTitle)) return box;
  const VNKLine& title = page_.lines[*std::prev(text)];
  if (isBeside(galley, {{title.top, title.left, title.bottom, title.right}, title.turn})) return box;
  box.left = HUGE_VAL, box.right = -HUGE_VAL;
  for (auto i = text; i != lines.end(); ++i) {
    box.left = std::min(box.left, page_.lines[*i].left);
    box.right = std::max(box.right, page_.lines[*i].right);
  }
  return box;
}

// Lines that run around a picture stand beside its caption, though their frame reaches over that.
template <class Visit>
void VNKBeside::forEachBox(const VNKGalley& galley, const Visit& visit) const {
  ForEach(galley, [&](std::uint32_t i) {
    const VNKGalley* text = i < page_.galleys.size() ? &page_.galleys[i] : nullptr;
    if (!text || text == &galley) return visit(inks_[i].box);
    if (text->around.empty() || !rectOverlapX(text->box, galley.box)) return visit(withoutTitle(galley, i));
    for (const std::uint32_t number : text->lines) {
      const VNKLine& line = page_.lines[number];
      const Rect box{line.top, line.left, line.bottom, line.right};
      if (isBeside(galley, {box, line.turn})) visit(box);
    }
  });
}

std::pair<double, double> VNKBeside::FindSidesOfCell(const VNKLine& line) const {
  const double middle = line.base + line.size / 3;
  std::pair<double, double> found{-HUGE_VAL, HUGE_VAL};
  for (const auto& [side, turn] : sides_) {
    if (turn != line.turn || side.bottom > middle || side.top < middle) continue;
    if (side.right < line.left + kVNKSamePlace) found.first = std::max(found.first, side.right);
    if (side.left > line.right - kVNKSamePlace) found.second = std::min(found.second, side.left);
  }
  return found;
}

double VNKBeside::FindRight(const VNKGalley& galley) const {
  double nearest = 1e9;
  forEachBox(galley, [&](const Rect& other) {
    if (other.left > galley.box.right) nearest = std::min(nearest, other.left);
  });
  return std::max(std::min(nearest - halfSize(galley), findEndOfHead(galley)), galley.box.right);
}

// Texts beside each other may each stand below a picture or a rule, all of one size: these are as wide as their
// columns. HUGE_VAL for others.
double VNKBeside::findEndOfHead(const VNKGalley& galley) const {
  constexpr double kFar = 5;  // ems from it to the text: there may be a title between them
  const VNKObstacles& obstacles = vnkPageGetObstacles(page_, galley.turn);
  const VNKLine& first = page_.lines[galley.lines.front()];
  const auto isOver = [&](const Rect& head) {
    return vnkIsNear(head.left, galley.box.left) && head.right > galley.box.right - kVNKNear &&
           head.bottom > first.base && head.bottom < first.base + kFar * first.size;
  };
  const auto hasOtherBeside = [](const auto& heads, const Rect& head) {
    return std::ranges::any_of(heads, [&head](const Rect& other) {
      return (other.left > head.right || other.right < head.left) && vnkIsNear(other.top, head.top) &&
             vnkIsNear(other.bottom, head.bottom) && vnkIsNear(other.width(), head.width());
    });
  };
  // What runs past its end stands across several columns.
  const auto isParted = [&](const Rect& head) {
    return std::ranges::any_of(page_.lines, [&](const VNKLine& line) {
      return line.turn == galley.turn && line.base < head.bottom && line.base > first.base - 1 &&
             line.left < head.right && line.right > head.right + kVNKNear;
    });
  };
  double end = HUGE_VAL;
  const auto take = [&](const auto& heads) {
    for (const Rect& head : heads)
      if (isOver(head) && hasOtherBeside(heads, head) && !isParted(head)) end = std::min(end, head.right);
  };
  take(obstacles.pictures);
  take(obstacles.rules);
  return end;
}

double VNKBeside::FindLeft(const VNKGalley& galley) const {
  double nearest = -1e9;
  forEachBox(galley, [&](const Rect& other) {
    if (other.right < galley.box.left) nearest = std::max(nearest, other.right);
  });
  return std::min(nearest + halfSize(galley), galley.box.left);
}

double VNKBeside::FindPicture(const VNKGalley& galley) const {
  double nearest = HUGE_VAL;
  for (const Rect& picture : vnkPageGetObstacles(page_, galley.turn).pictures)
    if (picture.left > galley.box.right && isBeside(galley, {picture, galley.turn}))
      nearest = std::min(nearest, picture.left);
  return nearest == HUGE_VAL ? nearest : std::max(nearest - halfSize(galley), galley.box.right);
}

double VNKBeside::FindInCell(const VNKGalley& galley) const {
  double nearest = HUGE_VAL;
  ForEach(galley, [&](std::uint32_t i) {
    const bool other = i < page_.galleys.size() && page_.galleys[i].place != galley.place;
    if (!other && inks_[i].box.left > galley.box.right - 1) nearest = std::min(nearest, inks_[i].box.left - 1);
  });
  return nearest;
}

bool VNKBeside::HasTextBeforeInCell(const VNKGalley& galley) const {
  bool found = false;
  ForEach(galley, [&](std::uint32_t i) {
    found |= i < page_.galleys.size() && page_.galleys[i].place == galley.place && &page_.galleys[i] != &galley &&
             inks_[i].box.right < galley.box.left + 1;
  });
  return found;
}

// Right above a line that is narrower, and has its middle where the picture has it.
const Rect* VNKBeside::findPictureOver(const VNKLine& line) const {
  constexpr double kNear = 1.5, kFar = 2.5;  // points; ems from a baseline to the picture
  const std::vector<VNKPicture>& pictures = vnkPageGetObstacles(page_, line.turn).pictures;
  const auto isOver = [&line](const Rect& picture) {
    const double white = picture.bottom - line.base;
    return white > line.size / 2 && white < kFar * line.size && picture.width() > line.right - line.left &&
           std::fabs(picture.left + picture.right - line.left - line.right) < 2 * kNear;
  };
  const auto found = std::ranges::find_if(pictures, isOver);
  return found == pictures.end() ? nullptr : &*found;
}

const Rect* VNKBeside::FindCaptioned(const VNKGalley& galley) const {
  const VNKLine& own = page_.lines[galley.lines.front()];
  const Rect* picture = galley.lines.size() == 1 && !galley.running ? findPictureOver(own) : nullptr;
  const auto isBesideOwn = [&](const VNKLine& line) {
    if (&line == &own || line.turn != own.turn || std::fabs(line.base - own.base) > 1) return false;
    const Rect* other = findPictureOver(line);
    return other && other != picture && !rectOverlapX(*other, *picture);
  };
  return picture && std::ranges::any_of(page_.lines, isBesideOwn) ? picture : nullptr;
}

const Rect* vnkGalleyFindShape(const VNKPage& page, const VNKGalley& galley) {
  const VNKObstacles& obstacles = vnkPageGetObstacles(page, galley.turn);
  const Rect* found = nullptr;
  const auto add = [&found](const Rect& shape, bool inside) {
    if (inside && (!found || rectArea(shape) < rectArea(*found))) found = &shape;
  };
  constexpr double kOut = 1.5;  // points; fonts say that their letters are higher than they are
  for (const Rect& shape : obstacles.pictures) add(shape, rectInside(galley.box, shape));
  for (const Rect& frame : obstacles.frames) add(frame, rectInsideTol(galley.box, frame, kOut));
  return found;
}

double VNKBeside::FindInShape(const VNKGalley& galley) const {
  constexpr double kMost = 0.25;  // of its width that the white at each side of a card has
  const Rect* shape = vnkGalleyFindShape(page_, galley);
  if (!shape) return HUGE_VAL;
  const auto beginsThere = [&](std::uint32_t i) { return page_.lines[i].left < galley.box.left + 1; };
  // Some may stand behind icons. Of centred ones only the longest begins there.
  const auto isShorter = [&](std::uint32_t i) {
    return beginsThere(i) && page_.lines[i].right < galley.box.right - page_.lines[i].size;
  };
  const double white = galley.box.left - shape->left;
  const bool told = galley.lines.size() > 1 &&
                    (std::ranges::all_of(galley.lines, beginsThere) || std::ranges::any_of(galley.lines, isShorter)) &&
                    white < kMost * shape->width() && galley.box.right < shape->right - white + 1;
  return std::max(galley.box.right, shape->right - (told ? white
                                                         : std::max(2 * kInShape * halfSize(galley),
                                                                    findWhiteOverIcon(*shape, galley.turn))));
}

// Cards that begin with an icon or a photo in their middle have as much white at their sides as above that. 0 for
// others.
double VNKBeside::findWhiteOverIcon(const Rect& shape, std::uint16_t turn) const {
  constexpr double kMost = 0.15, kNarrow = 0.7;  // of its width: the white, and pictures that don't fill it
  constexpr double kOff = 2;                     // points
  const auto isIn = [&shape](const Rect& box) { return box.top < shape.top && rectInside(box, shape); };
  double white = kMost * shape.width();
  const Rect* icon = nullptr;
  for (const Rect& picture : vnkPageGetObstacles(page_, turn).pictures)
    if (isIn(picture) && picture.width() < kNarrow * shape.width() && (!icon || picture.top > icon->top))
      icon = &picture;
  if (!icon) return 0;
  bool centred = false;
  for (const VNKLine& line : page_.lines) {
    if (line.turn != turn || !isIn({line.top, line.left, line.bottom, line.right})) continue;
    if (line.top > icon->top) return 0;
    centred |= std::fabs(line.left + line.right - 2 * rectCentre(*icon).x) < kOff;
    white = std::min({white, shape.right - line.right, line.left - shape.left});
  }
  if (!centred) return 0;
  return std::max(std::min(white, shape.top - icon->top), 0.0);
}
