#include "corvan2/page/columns/columnranges.h"

#include <cmath>
#include <functional>
#include <unordered_map>
#include <utility>

#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/lines/marginnotes.h"
#include "corvan2/page/sheet/surroundings.h"

namespace {

constexpr double kNarrowest = 8;       // ems of a column
constexpr std::size_t kManyLines = 8;  // that no cell has
constexpr double kSmallest = 0.75;     // times the text: references have small letters
constexpr double kSameRange = 1.5;     // points; with less two short columns below a text are a table
constexpr double kSameWidth = 0.9;     // of two columns: notes in the margin are narrower

using Item = VNKBlockItem;
using Range = VNKColumnRange;

class RangeFinder {
 public:
  RangeFinder(const VNKPage& page, const VNKSurroundings& around, std::span<const Item> items, VNKTextSizes sizes)
      : page_(page), around_(around), items_(items), size_(sizes.text), own_(sizes.own) {
    for (const VNKGalley& galley : page.galleys)
      for (const std::uint32_t i : galley.lines) galleyOf_[i] = &galley;
  }

  std::vector<Range> Run() {
    for (const Body& body : findBeside()) add(body.range);
    std::ranges::sort(ranges_, {}, &Range::left);
    if (ranges_.size() > 1 && areRows()) ranges_.clear();
    addSideColumn(1, 0);
    addSideColumn(kSmallest, kSameWidth);
    if (ranges_.size() < 2) takeRangesAround();
    takeFrames();
    if (ranges_.size() < 2) findPictureBeside();
    if (ranges_.size() < 2) ranges_.assign(1, {-1e9, 1e9});
    return std::move(ranges_);
  }

 private:
  // The running text of a frame; `weight` is how much there is.
  struct Body {
    Range range;
    double top, bottom, weight;
  };

  const VNKLine& line(const Item& item) const { return page_.lines[static_cast<std::size_t>(item.line)]; }
  const VNKGalley& galleyOf(const Item& item) const { return *galleyOf_.at(static_cast<std::uint32_t>(item.line)); }

  std::vector<Body> findBodies() const {
    std::vector<Body> bodies;
    const VNKMarginNotes notes(page_);
    for (const VNKGalley& galley : page_.galleys) {
      if (galley.running || galley.turn != page_.mainTurn || page_.lines[galley.lines.front()].inset > 0 ||
          notes.AreNames(galley))
        continue;
      Body body{{1e9, -1e9}, galley.box.top, galley.box.bottom, 0};
      std::size_t count = 0;
      for (const std::uint32_t i : galley.lines) {
        const VNKLine& each = page_.lines[i];
        body.range = {std::min(body.range.left, each.left), std::max(body.range.right, each.right)};
        const double off = std::min(std::abs(each.size - size_), std::abs(each.size - own_));
        if (off > 0.1 * size_ || each.right - each.left < kNarrowest * size_) continue;
        body.weight += each.right - each.left;
        ++count;
      }
      // Short paragraphs beside each other look like cells.
      if (count >= (galley.cell ? kManyLines : kVNKFewLines)) bodies.push_back(body);
    }
    return bodies;
  }

  // Those that have another one beside them for some lines, from the one with most text on.
  std::vector<Body> findBeside() const {
    const std::vector<Body> bodies = findBodies();
    std::vector<Body> beside;
    for (const Body& body : bodies) {
      const auto isBeside = [&](const Body& other) {
        return !body.range.Overlaps(other.range.left, other.range.right, 0) &&
               std::min(body.top, other.top) - std::max(body.bottom, other.bottom) > kVNKFewLines * size_;
      };
      if (std::ranges::any_of(bodies, isBeside)) beside.push_back(body);
    }
    std::ranges::stable_sort(beside, std::greater(), &Body::weight);
    return beside;
  }

  // Text in a column that is known makes it wider, as far as no other one is there.
  void add(const Range& text) {
    Range* same = nullptr;
    int count = 0;
    for (Range& range : ranges_)
      if (range.Overlaps(text.left, text.right, kVNKCrosses)) same = &range, ++count;
    if (count == 0) ranges_.push_back(text);
    if (count != 1) return;
    const Range both{std::min(same->left, text.left), std::max(same->right, text.right)};
    const bool free = std::ranges::none_of(
        ranges_, [&](const Range& other) { return &other != same && other.Overlaps(both.left, both.right, 0); });
    if (free) *same = both;
  }

  // An index or the like beside the columns may have larger letters than these, and what is as wide as they are,
  // smaller ones: rules behind their reasons.
  void addSideColumn(double smallest, double width) {
    constexpr double kLargest = 1.3;  // times the text; titles are larger
    if (ranges_.size() < 2) return;
    const Range text{ranges_.front().left, ranges_.back().right};
    Range side{1e9, -1e9};
    std::size_t lines = 0;
    for (const Item& item : items_) {
      const bool beside = item.box.left > text.right || item.box.right < text.left;
      if (item.line < 0 || !beside || line(item).running || item.size < smallest * size_ ||
          item.size > kLargest * size_)
        continue;
      side = {std::min(side.left, item.box.left), std::max(side.right, item.box.right)};
      ++lines;
    }
    const double least = std::max(kNarrowest * size_, width * (ranges_.front().right - ranges_.front().left));
    if (lines < kManyLines || side.right - side.left < least || side.Overlaps(text.left, text.right, 0)) return;
    ranges_.insert(side.left < text.left ? ranges_.begin() : ranges_.end(), side);
  }

  // Whether only a few lines stand beside each other, on a page of wide text: rows of a small table.
  bool areRows() const {
    std::size_t within = 0, across = 0;
    for (const Item& item : items_) {
      if (item.line < 0 || item.box.width() < kNarrowest * size_ || line(item).running ||
          galleyOf(item).place.grid >= 0)
        continue;
      ++(countAt(ranges_, item.box) > 1 ? across : within);
    }
    return within < kManyLines && across > kManyLines;
  }

  // Text that leaves room for a picture at its side is a column beside it.
  void findPictureBeside() {
    constexpr double kLeast = 4;  // ems
    for (const Item& picture : items_) {
      const Rect& box = picture.box;
      if (picture.line >= 0 || box.height() < kLeast * size_ || box.width() < kLeast * size_) continue;
      Range text{1e9, -1e9};
      std::size_t lines = 0;
      bool free = true;
      for (const Item& item : items_) {
        const double middle = (item.box.top + item.box.bottom) / 2;
        if (item.line < 0 || line(item).running || item.box.width() < kNarrowest * size_ || middle > box.top ||
            middle < box.bottom || galleyOf(item).cell)
          continue;
        free &= item.box.right < box.left || item.box.left > box.right;
        text = {std::min(text.left, item.box.left), std::max(text.right, item.box.right)};
        ++lines;
      }
      if (!free || lines < 2 * kVNKFewLines || text.Overlaps(box.left, box.right, 0)) continue;
      ranges_ = {text, {box.left, box.right}};
      if (text.left > box.left) std::swap(ranges_[0], ranges_[1]);
      return;
    }
  }

  // Those of the text on other pages, from the one with most lines on.
  std::vector<Range> findAround() const {
    struct Lines {
      Range range;
      int count;
    };
    constexpr int kEnough = 12;
    std::vector<Lines> known;
    for (const VNKSurroundings::Extent& extent : around_.extents) {
      const Range range{static_cast<double>(extent.left), static_cast<double>(extent.right)};
      if (range.right - range.left < kNarrowest * size_) continue;
      const auto same = std::ranges::find_if(known, [&range](const Lines& each) {
        return std::abs(each.range.left - range.left) < kSameRange &&
               std::abs(each.range.right - range.right) < kSameRange;
      });
      if (same == known.end())
        known.push_back({range, 1});
      else
        ++same->count;
    }
    std::ranges::stable_sort(known, std::greater(), &Lines::count);
    std::vector<Range> ranges;
    for (const Lines& each : known) {
      const bool free = std::ranges::none_of(
          ranges, [&each](const Range& other) { return other.Overlaps(each.range.left, each.range.right, 0); });
      if (free && each.count >= kEnough) ranges.push_back(each.range);
    }
    return ranges;
  }

  // A page may have nothing but pictures in one of its columns: then those around tell it, if its text stands in them.
  void takeRangesAround() {
    constexpr double kLargest = 1.1;  // times the text
    std::vector<Range> ranges = findAround();
    if (ranges.size() < 2) return;
    std::size_t within = 0, across = 0;  // lines of this page
    for (const Item& item : items_) {
      if (item.line < 0 || item.size < kSmallest * size_ || item.size > kLargest * size_ ||
          item.box.width() < kNarrowest * size_)
        continue;
      ++(countAt(ranges, item.box) > 1 ? across : within);
    }
    if (within < 2 * kVNKFewLines || 2 * across > within) return;
    std::ranges::sort(ranges, {}, &Range::left);
    ranges_ = std::move(ranges);
  }

  // The last page may have a few lines in each column: then their frames tell it, which are as wide as each other.
  void takeFrames() {
    constexpr double kFull = 0.8, kSetIn = 0.05;  // of the width; the second: one may begin with a list
    std::vector<Range> ranges;
    const VNKGalley* first = nullptr;
    for (const VNKGalley& galley : page_.galleys) {
      if (galley.running) continue;
      if (!first) first = &galley;
      const double width = galley.box.width();
      const auto isFull = [&](std::uint32_t i) { return page_.lines[i].right - page_.lines[i].left > kFull * width; };
      if (galley.cell || galley.turn != page_.mainTurn || width < kNarrowest * size_ ||
          std::abs(width - first->box.width()) > kSetIn * width ||
          std::abs(galley.box.top - first->box.top) > kSameRange || std::ranges::none_of(galley.lines, isFull))
        return;
      ranges.push_back({galley.box.left, galley.box.right});
    }
    std::ranges::sort(ranges, {}, &Range::left);
    const auto meets = [](const Range& range, const Range& next) { return range.right > next.left; };
    if (ranges.size() > ranges_.size() && std::ranges::adjacent_find(ranges, meets) == ranges.end())
      ranges_ = std::move(ranges);
  }

  static std::ptrdiff_t countAt(std::span<const Range> ranges, const Rect& box) {
    return std::ranges::count_if(
        ranges, [&box](const Range& range) { return range.Overlaps(box.left, box.right, kVNKCrosses); });
  }

  const VNKPage& page_;
  const VNKSurroundings& around_;
  const std::span<const Item> items_;
  const double size_, own_;                                       ///< see VNKTextSizes
  std::unordered_map<std::uint32_t, const VNKGalley*> galleyOf_;  ///< by line
  std::vector<Range> ranges_;
};

}  // namespace

std::vector<VNKColumnRange> vnkPageFindColumnRanges(const VNKPage& page, const VNKSurroundings& around,
                                                    std::span<const VNKBlockItem> items, VNKTextSizes sizes) {
  return RangeFinder(page, around, items, sizes).Run();
}
