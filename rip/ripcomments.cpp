// Comments are judged by pictures with and without them, so it doesn't matter how their looks were written.
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <map>
#include <memory>

#include "dkd/form/dkcovered.h"
#include "dkd/visual/dkpagecontent.h"
#include "global/vnkprogress.h"
#include "rip/rip.h"

namespace {

constexpr double kScale = 4;                    // pixels a point: a decimal point needs some
constexpr double kAbove = 0.25, kBeside = 0.5;  // heights of a line: as far as its mark may reach

using Colour = std::array<int, 3>;
constexpr Colour kSeen = {20, 20, 60};  // differences that one sees

// The largest difference of a channel in units of kSeen, so that 1 is just visible. White against
// {235, 255, 225} gives 1, from red; white against black gives 12.75, the highest there is.
double distanceOf(const Colour& a, const Colour& b) {
  double most = 0;
  for (std::size_t i = 0; i < a.size(); ++i) most = std::max(most, std::abs(a[i] - b[i]) / double(kSeen[i]));
  return most;
}
// One channel is enough, so of two colours each can be more than the other.
bool isMore(const Colour& a, const Colour& b) {
  return a[0] > b[0] + kSeen[0] || a[1] > b[1] + kSeen[1] || a[2] > b[2] + kSeen[2];
}
Colour operator-(const Colour& a, const Colour& b) {
  return {a[0] - b[0], a[1] - b[1], a[2] - b[2]};
}

// A part of a page in its own columns and rows, which count upward, however the page is turned.
class Picture {
 public:
  // Draws `place` at kScale, or coarser where that would take more than mostPixels. A page of 595
  // by 842 points keeps scale 4 with 16 million pixels, but gets about 0.77 with 300000.
  Picture(const RipParams& wanted, const Rect& place, double mostPixels)
      : scale_(std::min(kScale, std::sqrt(mostPixels / std::max(rectArea(place), 1.0)))) {
    RipParams params = wanted;
    const DKPage* page = params.page;
    toPicture_ = dkMatrixConcat(dkPageGetMatrix(page), {scale_, 0, 0, -scale_, 0, dkPageGetShownHeight(page) * scale_});
    params.scaleX = params.scaleY = scale_;
    const Rect seen = dkRectTransform(place, toPicture_);
    // Rows of the surface count downward, so the edge with the smaller y is now the upper one and
    // the two change places.
    params.area = ripBoxAround({seen.bottom, seen.left, seen.top, seen.right}, ripPageBox(page, scale_, scale_));
    // ripRender would take an empty area for the whole page. After an error or a cancelled drawing
    // the picture is false, and At must not be called.
    if (!params.area.empty() && ripRender(params, surface_) != 0) surface_ = nullptr;
  }
  explicit operator bool() const { return surface_ != nullptr; }

  // Scales only and doesn't turn, so rows count upward here and `top` is the lower edge of the
  // place. The clamp keeps wild coordinates within the range of an int.
  RipBox BoxOf(const Rect& place) const {
    const auto round = [this](double at) { return static_cast<int>(std::lround(std::clamp(at, -1e5, 1e5) * scale_)); };
    return {round(place.left), round(place.bottom), round(place.right), round(place.top)};
  }
  /// White beside the picture.
  Colour At(int x, int y) const {
    // The centre of the pixel goes back to points and then through the page's own matrix, which is
    // how a turned page can be read in upright rows.
    const Point at = dkPointTransform({(x + 0.5) / scale_, (y + 0.5) / scale_}, toPicture_);
    const int column = static_cast<int>(std::floor(at.x)), row = static_cast<int>(std::floor(at.y));
    if (ripBoxIntersect(surface_->box(), {column, row, column + 1, row + 1}).empty()) return {255, 255, 255};
    const std::uint8_t* pixel = surface_->at(column, row);
    return {pixel[0], pixel[1], pixel[2]};
  }

 private:
  double scale_;
  DKMatrix toPicture_;
  std::unique_ptr<RipSurface> surface_;
};

// What pixels in a row lose of their light, when that rises and falls once.
class Hill {
 public:
  // Returns false once a channel rises visibly after it has fallen. Red losses of 0, 40, 60, 10
  // and 50 fail at the last one: 10 is more than 20 below 60 and counts as a fall, and 50 is more
  // than 20 above 10. Smaller wavering passes. least_ stays at 255 until the fall, so that the
  // first rise is free.
  bool Add(const Colour& lost) {
    for (std::size_t i = 0; i < lost.size(); ++i) {
      if (lost[i] > least_[i] + kSeen[i] && falls_[i]) return false;
      most_[i] = std::max(most_[i], lost[i]);
      if (lost[i] < most_[i] - kSeen[i]) falls_[i] = true;
      least_[i] = falls_[i] ? std::min(least_[i], lost[i]) : 255;
    }
    return true;
  }

 private:
  Colour most_{}, least_{255, 255, 255};
  std::array<bool, 3> falls_{};
};

// Compares the pictures before and after around the marked lines. Every line has to be added
// before FindOthers or IsPlain is asked, as both read what AddLine noted for each pixel. The
// pictures are only referred to and must outlive this.
class Marks {
 public:
  Marks(const Picture& before, const Picture& after, const Rect& place)
      : before_(before),
        after_(after),
        box_(before.BoxOf(place)),
        lines_(static_cast<std::size_t>(box_.width()) * static_cast<std::size_t>(box_.height())) {}

  // The high bit says that a pixel is near a line, the lower bits count the lines whose place
  // holds it. The bit is set first, so a pixel of one line reads 129 and of two 130; counting ends
  // at 228, before the byte could overflow.
  void AddLine(const DKMarkedLine& line) {
    forEach(around(line), [&](int x, int y) { at(x, y) |= kNear; });
    forEach(before_.BoxOf(line.place), [&](int x, int y) { at(x, y) += at(x, y) < kMost ? 1 : 0; });
  }
  /// What is drawn beside all lines, in small cells.
  std::vector<RipBox> FindOthers() {
    constexpr int kCell = 16;
    std::set<std::pair<int, int>> cells;
    forEach(box_, [&](int x, int y) {
      // Changes near a line are left to IsPlain. The set keeps one entry for a cell, however many
      // of its pixels differ.
      if (!(at(x, y) & kNear) && distanceOf(before_.At(x, y), after_.At(x, y)) >= 1)
        cells.emplace((x - box_.left) / kCell, (y - box_.top) / kCell);
    });
    std::vector<RipBox> boxes;
    for (const auto& [column, row] : cells) {
      const int x = box_.left + column * kCell, y = box_.top + row * kCell;
      boxes.push_back({x, y, x + kCell, y + kCell});
    }
    return boxes;
  }
  /// Whether a line only has a ground under letters that stay legible, or a line of its own below them.
  bool IsPlain(const DKMarkedLine& line);

 private:
  static constexpr std::uint8_t kNear = 128, kMost = kNear + 100;

  RipBox around(const DKMarkedLine& line) const {
    Rect near = line.place;
    rectGrow(near, kBeside * line.place.height(), kAbove * line.place.height());
    return before_.BoxOf(near);
  }
  template <class Visit>
  void forEach(const RipBox& wanted, const Visit& visit) {
    const RipBox box = ripBoxIntersect(wanted, box_);
    for (int y = box.top; y < box.bottom; ++y)
      for (int x = box.left; x < box.right; ++x) visit(x, y);
  }
  std::uint8_t& at(int x, int y) {
    return lines_[static_cast<std::size_t>(y - box_.top) * static_cast<std::size_t>(box_.width()) +
                  static_cast<std::size_t>(x - box_.left)];
  }
  // The most frequent colour in the box. With `ground` only those pixels count that had about this
  // colour before, which leaves out the letters. Black when no pixel counts.
  Colour usual(const Picture& picture, const RipBox& box, const Colour* ground) {
    std::map<Colour, int> counts;
    forEach(box, [&](int x, int y) {
      if (!ground || distanceOf(before_.At(x, y), *ground) < 1) ++counts[picture.At(x, y)];
    });
    const auto most = std::ranges::max_element(counts, {}, [](const auto& each) { return each.second; });
    return most == counts.end() ? Colour() : most->first;
  }

  const Picture &before_, &after_;
  RipBox box_;
  std::vector<std::uint8_t> lines_;  // how many have a pixel, and whether it is near one
};

// Learns from the most frequent colours what light the mark takes from the paper, its wash, and
// then goes through the pixels around the line. Letters must keep enough contrast; elsewhere the
// loss may rise and fall once along a row and a column. Only near the base line may it be darker
// than the wash, and what is found there must look like one long, thin, even line. The first pixel
// that doesn't fit ends it with false.
bool Marks::IsPlain(const DKMarkedLine& line) {
  constexpr double kFoot = 0.15, kCapitals = 0.7, kBearing = 0.1, kNarrow = 0.4, kThick = 0.25;  // heights of letters
  constexpr double kLong = 0.7, kWaves = 0.25;  // of its width; less can be a decimal point
  constexpr double kLegible = 0.4, kEven = 2;
  const RipBox own = before_.BoxOf(line.place), area = ripBoxIntersect(around(line), box_);
  RipBox letters = before_.BoxOf(line.letters);
  letters.left = std::max(letters.left, own.left);  // people also mark parts of words
  letters.right = std::min(letters.right, own.right);
  // With letters 40 pixels high, less than 16 in width is too little to judge.
  if (letters.width() < kNarrow * letters.height()) return false;
  // `ground` is looked up where the paper showed before, so the ink of the letters can't win.
  const Colour paper = usual(before_, letters, nullptr), ground = usual(after_, letters, &paper), wash = paper - ground;
  const auto part = [&](double share) { return static_cast<int>(share * letters.height()); };
  // For letters 40 pixels high from row 100, these are rows 106 and 128. Between them a line would
  // strike the letters through, and the wash may not have gaps.
  const int foot = letters.top + part(kFoot), capitals = letters.top + part(kCapitals);
  letters.left += part(kBearing);
  letters.right -= part(kBearing);
  std::vector<Hill> columns(static_cast<std::size_t>(std::max(area.width(), 0)));
  std::vector<int> underlined(columns.size()),
      touched(columns.size());  // pixels below the base line, and a bit above it
  const auto isWithin = [](int at, int from, int to) { return at >= from && at < to; };
  for (int y = area.top; y < area.bottom; ++y) {
    Hill row;
    for (int x = area.left; x < area.right; ++x) {
      // A pixel inside counts this line itself, so it is shared from two on; outside, one is
      // enough.
      const bool inside = isWithin(x, own.left, own.right) && isWithin(y, own.top, own.bottom),
                 written = isWithin(y, foot, capitals), shared = (at(x, y) & ~kNear) > inside;
      if (shared && !inside) continue;  // the mark of another line
      const Colour was = before_.At(x, y), is = after_.At(x, y), lost = was - is;
      if (const double contrast = distanceOf(was, paper); contrast >= 1) {
        // Black on white has a contrast of 12.75 and must keep at least 4.1 against the new
        // ground. Faint letters, up to 2.5, can't fail here.
        if (inside && distanceOf(is, ground) < kLegible * contrast - 1) return false;
        // Letter pixels stay out of the hills, which would otherwise take each stroke for another
        // rise.
        continue;
      }
      const auto column = static_cast<std::size_t>(x - area.left);
      const bool darker = isMore(lost, wash), below = y < foot;
      if (shared && !written) {  // where two lines meet their marks are one upon the other
        if (!row.Add(lost)) return false;
        continue;
      }
      // Fails for something darker than the wash above the foot, for a second rise in the row or
      // column, or for a pixel among the letters that lost less than the wash. Rows below the foot
      // are not checked along the row, since a wavy or dotted line rises there many times.
      if ((!below && (darker || !row.Add(lost))) || !columns[column].Add(lost) ||
          (written && isWithin(x, letters.left, letters.right) && isMore(wash, lost)))
        return false;
      if (!darker) continue;
      // An underline may stick out by a tenth of the letters' height at either end.
      if (!isWithin(x, own.left - part(kBearing), own.right + part(kBearing))) return false;
      ++(y < letters.top ? underlined : touched)[column];
    }
  }
  const auto isNoneOr = [&](double share, const std::vector<int>& found) {
    std::vector<int> drawn;
    std::ranges::copy_if(found, std::back_inserter(drawn), [](int pixels) { return pixels > 0; });
    if (drawn.empty()) return true;
    std::ranges::sort(drawn);
    // Where it is thicker it can be a comma.
    return static_cast<double>(drawn.size()) >= share * own.width() && drawn.back() <= part(kThick) &&
           drawn.back() <= kEven * drawn[drawn.size() / 2] + 1;
  };
  // Above the base line a smaller share is enough, because the crests of a wavy line reach there
  // only here and there.
  return isNoneOr(kLong, underlined) && isNoneOr(kWaves, touched);
}

// What a comment draws on white. Grounds and frames have one colour within, and sides that change little by little.
class Shape {
 public:
  Shape(const Picture& picture, const Rect& place) : picture_(picture) {
    constexpr double kDeepest = 6;  // points
    const RipBox all = picture.BoxOf(place);
    // Starts inside out, so that the first visible pixel sets all four edges and the box stays
    // empty if there is none.
    box_ = {all.right, all.bottom, all.left, all.top};
    for (int y = all.top; y < all.bottom; ++y)
      for (int x = all.left; x < all.right; ++x)
        if (distanceOf(picture.At(x, y), {255, 255, 255}) >= 1)
          box_ = {std::min(box_.left, x), std::min(box_.top, y), std::max(box_.right, x + 1),
                  std::max(box_.bottom, y + 1)};
    middle_ = picture.At((box_.left + box_.right) / 2, (box_.top + box_.bottom) / 2);
    // How deep a side is examined: 6 points, but at most a quarter of the box, so that opposite
    // sides don't meet. At scale 4 a box of 80 by 40 pixels gets 10 rather than 24.
    depth_ = std::min({picture.BoxOf({0, 0, 0, kDeepest}).right, box_.width() / 4, box_.height() / 4});
  }

  // True as soon as something doesn't fit a plain ground or frame: a second colour within the
  // sides, a side whose ink jumps, or sides that differ much in ink.
  bool IsDrawing() const {
    constexpr double kSameSide = 1.5, kPixel = 13;  // times another one; the ink of a black one
    if (box_.empty() || depth_ < 2) return false;   // a line, or nothing that one could read
    for (int y = box_.top + depth_; y < box_.bottom - depth_; ++y)
      for (int x = box_.left + depth_; x < box_.right - depth_; ++x)
        if (distanceOf(picture_.At(x, y), middle_) >= 1) return true;
    double sides[4];
    for (int i = 0; i < 4; ++i) {
      if (!isSmooth(i)) return true;
      sides[i] = inkAt(i, (i < 2 ? box_.height() : box_.width()) / 2);
    }
    const auto [least, most] = std::ranges::minmax(sides);
    // The fixed part keeps thin sides from failing over a pixel: if the least is 10, the most may
    // be 28.
    return most > kSameSide * least + kPixel;
  }

 private:
  static constexpr double kMostStep = 30;  // the ink of three black pixels

  // Of the left, right, lower and upper side, across all its depth.
  double inkAt(int side, int at) const {
    // Adds up how far the pixels from the edge inward differ from the middle. A side of the
    // middle's own colour gives 0, a thicker or darker border more. Side 2 is the lower one, as
    // rows count upward.
    double ink = 0;
    for (int i = 0; i < depth_; ++i) {
      const int x = side == 0   ? box_.left + i
                    : side == 1 ? box_.right - 1 - i
                                : box_.left + at,
                y = side == 2   ? box_.top + i
                    : side == 3 ? box_.bottom - 1 - i
                                : box_.top + at;
      ink += distanceOf(picture_.At(x, y), middle_);
    }
    return ink;
  }
  bool isSmooth(int side) const {
    const int length = side < 2 ? box_.height() : box_.width();
    // Leaves out the corners, where the neighbouring side would add its ink. Steps are taken over
    // two pixels.
    for (int i = depth_; i + 2 < length - depth_; ++i)
      if (std::fabs(inkAt(side, i + 2) - inkAt(side, i)) > kMostStep) return false;
    return true;
  }

  const Picture& picture_;
  RipBox box_;
  Colour middle_;
  int depth_;
};

}  // namespace

// Draws the page twice, without any of the added comments and with just those that `marks` names,
// and judges each mark by the difference. Looks start as Other and stay so when there is nothing
// to compare, too much work or a failed drawing; after a cancel, the marks not reached keep it.
std::vector<DKMarkLook> dkPageSeeMarks(DKPage* page, const std::set<DKRef>& added, const std::vector<DKWordMark>& marks,
                                       VNKProgress* progress) {
  constexpr double kMargin = 20, kMostPixels = 16e6, kMostWork = 1e8;  // points; of a picture; of all lines
  std::vector<DKMarkLook> looks(marks.size(), DKMarkLook::Other);
  if (marks.empty()) return looks;
  std::set<DKRef> rest = added;
  Rect place = marks[0].reach;
  double work = 0;
  for (const DKWordMark& mark : marks) {
    // What remains are the added comments that aren't judged; they are hidden in both pictures and
    // so make no difference.
    rest.erase(mark.annot->ref);
    place = rectUnion(place, mark.reach);
    for (const DKMarkedLine& line : mark.lines) work += rectArea(line.place);
  }
  rectGrow(place, kMargin, kMargin);
  // The work is reckoned at full scale: 1e8 pixels are 6.25 million square points of lines.
  // Overlapping lines count each time, as IsPlain goes through each of them.
  if (!rectIntersect(place, place, page->cropBox) || work * kScale * kScale > kMostWork) return looks;
  RipParams params;
  params.page = page;
  params.progress = progress;
  params.annotView.asWritten = true;
  params.annotView.without = &added;
  const Picture before(params, place, kMostPixels);
  params.annotView.without = &rest;
  const Picture after(params, place, kMostPixels);
  if (!before || !after) return looks;

  Marks seen(before, after, place);
  for (const DKWordMark& mark : marks)
    for (const DKMarkedLine& line : mark.lines) seen.AddLine(line);
  const std::vector<RipBox> others = seen.FindOthers();
  const auto isPlain = [&](const DKMarkedLine& line) { return seen.IsPlain(line); };
  for (std::size_t i = 0; i < marks.size(); ++i) {
    if (progress && progress->PollStep()) return looks;
    const RipBox reach = before.BoxOf(marks[i].reach);
    const auto isIn = [&](const RipBox& each) { return !ripBoxIntersect(each, reach).empty(); };
    // A mark within whose reach something is drawn away from the lines stays Other. One without
    // lines would be Plain, as no line speaks against it.
    if (std::ranges::none_of(others, isIn))
      looks[i] = std::ranges::all_of(marks[i].lines, isPlain) ? DKMarkLook::Plain : DKMarkLook::OnWords;
  }
  return looks;
}

// Draws the look with and without its texts. A word counts as seen when at least one pixel in its
// box differs clearly between the two, so text in the colour of its ground doesn't. Off the page,
// or if a drawing fails, no word is seen and there is no drawing.
DKSeenLook dkPageSeeLook(DKPage* page, const DKPageContent& look, const std::vector<Rect>& words) {
  constexpr double kLegible = 3, kMostPixels = 3e5;  // times what one sees; there can be many comments
  DKSeenLook seen{std::vector<bool>(words.size()), false};
  Rect place = look.root->bbox;
  if (!rectIntersect(place, place, page->cropBox)) return seen;
  RipParams params;
  params.page = page;
  params.content = &look;
  const Picture whole(params, place, kMostPixels);
  params.texts = false;
  const Picture wordless(params, place, kMostPixels);
  if (!whole || !wordless) return seen;
  for (std::size_t i = 0; i < words.size(); ++i) {
    const RipBox box = whole.BoxOf(words[i]);
    // Both loops end at the first pixel that shows the word.
    for (int y = box.top; y < box.bottom && !seen.words[i]; ++y)
      for (int x = box.left; x < box.right && !seen.words[i]; ++x)
        seen.words[i] = distanceOf(whole.At(x, y), wordless.At(x, y)) >= kLegible;
  }

  // Judged without the texts, whose letters would pass for a second colour within the ground.
  seen.drawing = Shape(wordless, place).IsDrawing();
  return seen;
}
