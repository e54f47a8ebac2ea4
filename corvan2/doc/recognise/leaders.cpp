// Dots are small pieces of ink with paper all around. Many of them at equal distances on a line are a leader; what ends
// a sentence or makes up a grey ground is not.
#include "corvan2/doc/recognise/leaders.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <vector>

namespace {

constexpr double kInch = 72;                     // points
constexpr double kLargest = 2.5, kFarthest = 9;  // points: a dot, and the way to the next one
constexpr std::size_t kFewest = 8;
constexpr std::size_t kMostDots = 50000;                   // more are a picture
constexpr int kInk = 160;                                  // is darker, of 255
// Pieces above these sizes are neither dots nor parts of numbers, and are forgotten.
constexpr double kHighest = 16, kWidest = 50, kBlank = 5;  // points: a number, and what parts it from its title

struct Dot {
  int left, top, right, end;  // pixels; `right` and `end` are behind the last ones
  bool used = false;

  // Distances are measured between middles, so dots of slightly different sizes still stand at
  // equal steps.
  double x() const { return (left + right) / 2.0; }
  double y() const { return (top + end) / 2.0; }
};

class Leaders {
 public:
  // Sizes in points become pixels: at 150 dots per inch a dot has at most 5.2 pixels and the next
  // one is at most 18.75 away. The least of 2 pixels keeps dots findable in coarse pictures.
  Leaders(VNKImage& picture, double dotsPerInch)
      : picture_(picture),
        point_(dotsPerInch / kInch),
        largest_(std::max(kLargest * dotsPerInch / kInch, 2.0)),
        farthest_(kFarthest * dotsPerInch / kInch) {}

  // Finds every piece of ink first and then changes the picture, so erasing and moving don't
  // disturb the search. rowFrom needs the dots sorted by their middles, and moveNumber needs the
  // letters sorted by their left edges.
  bool Erase(std::vector<VNKMovedPrint>& moved) {
    findDots();
    if (dots_.size() < kFewest || dots_.size() > kMostDots) return false;
    std::ranges::sort(dots_, {}, &Dot::x);
    std::ranges::sort(letters_, {}, &Dot::left);
    bool erased = false;
    for (std::size_t i = 0; i < dots_.size(); ++i) {
      const std::vector<std::size_t> row = rowFrom(i);
      if (row.size() < kFewest) continue;
      erased = true;
      for (const std::size_t each : row) erase(dots_[each]);
      // A number that can't be moved stays where it is; its dots are gone all the same.
      moveNumber(dots_[row.front()], dots_[row.back()], moved);
    }
    return erased;
  }

 private:
  std::size_t at(int x, int y) const {
    return static_cast<std::size_t>(y) * static_cast<std::size_t>(picture_.width) + static_cast<std::size_t>(x);
  }
  bool isInk(int x, int y) const {
    const auto channels = static_cast<std::size_t>(picture_.channels);
    // One channel is enough to tell ink: the only one of grey, the middle one of RGB.
    return static_cast<std::uint8_t>(picture_.rows[at(x, y) * channels + channels / 2]) < kInk;
  }

  void findDots() {
    seen_.assign(at(0, picture_.height), 0);
    for (int y = 0; y < picture_.height; ++y)
      for (int x = 0; x < picture_.width; ++x)
        if (!seen_[at(x, y)] && isInk(x, y)) follow(x, y);
  }

  // All ink that hangs together, so that the rest of a letter is no dot.
  void follow(int x, int y) {
    Dot dot{x, y, x + 1, y + 1};
    // A list of open pixels instead of recursion, which a large black area would drive too deep.
    open_.assign(1, {x, y});
    seen_[at(x, y)] = 1;
    while (!open_.empty()) {
      const auto [column, row] = open_.back();
      open_.pop_back();
      dot = {std::min(dot.left, column), std::min(dot.top, row), std::max(dot.right, column + 1),
             std::max(dot.end, row + 1)};
      // Corners count as touching, so thin slanting strokes stay in one piece.
      for (int j = std::max(row - 1, 0); j < std::min(row + 2, picture_.height); ++j) {
        for (int i = std::max(column - 1, 0); i < std::min(column + 2, picture_.width); ++i) {
          if (seen_[at(i, j)] || !isInk(i, j)) continue;
          // Marked when it is put on the list, not when it is taken off, so no pixel is listed
          // twice.
          seen_[at(i, j)] = 1;
          open_.emplace_back(i, j);
        }
      }
    }
    const int width = dot.right - dot.left, height = dot.end - dot.top;
    // At 150 dots per inch 5 by 4 pixels are a dot. 5 by 2 are too flat and go to the letters,
    // which may be 33 high and 104 wide.
    if (std::max(width, height) <= largest_ && std::abs(width - height) <= 2)
      dots_.push_back(dot);
    else if (height <= kHighest * point_ && width <= kWidest * point_)
      letters_.push_back(dot);
  }

  // The dots that go on from this one at the distance of the first two. Scans put each a pixel beside its place.
  std::vector<std::size_t> rowFrom(std::size_t first) {
    std::vector<std::size_t> row;
    if (dots_[first].used) return row;
    row.push_back(first);
    double step = 0;
    // `last` moves along with the row, so small errors of place don't add up, while the step stays
    // that of the first two.
    for (std::size_t last = first, i = first + 1; i < dots_.size(); ++i) {
      const double along = dots_[i].x() - dots_[last].x();
      // With a step of 10 the next dot has to be 8 to 12 pixels on. Dots are sorted, so once one
      // lies further than that, none can follow.
      if (along > (step > 0 ? step + 2 : farthest_)) break;
      // Dots of other lines lie between these in the order; they are passed over and don't end the
      // row.
      if (dots_[i].used || along < 2 || std::abs(dots_[i].y() - dots_[last].y()) > 1.5) continue;
      if (step > 0 && along < step - 2) continue;
      if (step == 0) step = along;
      row.push_back(last = i);
    }
    // Shorter rows leave their dots free, to be tried again from another beginning.
    if (row.size() >= kFewest)
      for (const std::size_t each : row) dots_[each].used = true;
    return row;
  }

  // To the place of the first dots.
  void moveNumber(const Dot& first, const Dot& last, std::vector<VNKMovedPrint>& moved) {
    // An empty box turned inside out, which the first piece sets right. Only `right` starts at the
    // last dot, because the search for the next piece goes on from there; `end` stays 0 if there
    // is none.
    Dot number{picture_.width, picture_.height, last.right, 0};
    for (auto next = std::ranges::lower_bound(letters_, last.left, {}, &Dot::left);
         next != letters_.end() && next->left < number.right + farthest_; ++next) {
      // Takes pieces that reach the height of the last dot: not what begins below it, nor what
      // ends clearly above.
      if (next->top >= last.end || next->end <= last.top - largest_) continue;
      number = {std::min(number.left, next->left), std::min(number.top, next->top), std::max(number.right, next->right),
                std::max(number.end, next->end)};
    }
    const int width = number.right - number.left, by = number.left - first.left - static_cast<int>(kBlank * point_);
    // The way has to be longer than the number with its border of a pixel on both sides, or the
    // copy would overlap its source and be whitened with it.
    if (number.end == 0 || width > kWidest * point_ || by <= width + 2) return;
    // Scans slant, and it has to stand on the line of its title.
    const int down = static_cast<int>(std::lround(last.y() - first.y()));
    const int left = std::max(number.left - 1, 0), right = std::min(number.right + 1, picture_.width);
    // Limits the rows so that both `y` and `y - down` lie in the picture.
    const int top = std::max({number.top - 1, down, 0});
    const int end = std::min({number.end + 1, picture_.height, picture_.height + down});
    const auto channels = static_cast<std::size_t>(picture_.channels);
    for (int y = top; y < end; ++y) {
      const auto placeOf = [&](int x, int row) {
        return picture_.rows.begin() + static_cast<std::ptrdiff_t>(at(x, row) * channels);
      };
      const std::size_t bytes = static_cast<std::size_t>(right - left) * channels;
      std::copy_n(placeOf(left, y), bytes, placeOf(left - by, y - down));
      std::fill_n(placeOf(left, y), bytes, '\xFF');
    }
    // Turns rows into heights from the bottom and takes in the shift: in 1000 rows with `down` 3,
    // a top at row 503 now stands at row 500, so at height 500. The way back is 3 down, hence the
    // minus.
    const double paper = picture_.height + down;
    moved.push_back({{paper - number.top, static_cast<double>(number.left - by), paper - number.end,
                      static_cast<double>(number.right - by)},
                     {static_cast<double>(by), static_cast<double>(-down)}});
  }

  // With the grey around it.
  void erase(const Dot& dot) {
    // One pixel more on each side, as the edge of a dot can be too light to count as ink and would
    // still leave a speck.
    const auto channels = static_cast<std::size_t>(picture_.channels);
    const int left = std::max(dot.left - 1, 0), right = std::min(dot.right + 1, picture_.width);
    for (int y = std::max(dot.top - 1, 0); y < std::min(dot.end + 1, picture_.height); ++y)
      std::fill_n(picture_.rows.begin() + static_cast<std::ptrdiff_t>(at(left, y) * channels),
                  static_cast<std::size_t>(right - left) * channels, '\xFF');
  }

  VNKImage& picture_;
  const double point_, largest_, farthest_;  // pixels
  std::vector<std::uint8_t> seen_;
  std::vector<std::pair<int, int>> open_;
  std::vector<Dot> dots_, letters_;
};

}  // namespace

// Other formats stay as they are. What was moved is added to the list, which is not cleared first.
bool vnkImageEraseLeaders(VNKImage& picture, double dotsPerInch, std::vector<VNKMovedPrint>& moved) {
  const bool known = picture.bits == 8 && (picture.channels == 1 || picture.channels == 3);
  return known && Leaders(picture, dotsPerInch).Erase(moved);
}

void vnkLinesMoveBack(std::vector<VNKOCRLine>& lines, const std::vector<VNKMovedPrint>& moved) {
  for (VNKOCRLine& line : lines) {
    for (VNKOCRWord& word : line.words) {
      // The middle of a word decides, since a recogniser's box rarely fits the print exactly.
      // Words outside these places keep their boxes.
      const auto print = std::ranges::find_if(
          moved, [&](const VNKMovedPrint& each) { return rectHasPoint(each.box, rectCentre(word.box)); });
      if (print == moved.end()) continue;
      const Rect& box = word.box;
      // The new box is complete before it is assigned, so `box` may refer to the one that it
      // replaces.
      word.box = {box.top + print->by.y, box.left + print->by.x, box.bottom + print->by.y, box.right + print->by.x};
    }
  }
}
