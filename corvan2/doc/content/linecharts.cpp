#include "corvan2/doc/content/linecharts.h"

#include <algorithm>
#include <set>
#include <vector>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/vnkpage.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktreeedit.h"
#include "global/ichartype.h"

namespace {

// Finds a line that goes from left to right, up and down, as one path or as one for each of its pieces.
class CurveFinder {
 public:
  /// `least`: how wide and high it is.
  explicit CurveFinder(Point least) : least_(least) {}

  /// In the order in which things were drawn.
  bool IsAmong(const VNKPage& page, const std::vector<DKVisual*>& drawn) {
    const std::set<const DKVisual*> own(drawn.begin(), drawn.end());
    const DKGroup* root = dkPageGetContent(page.page)->root;
    for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
      if (each->kind != DKVisualKind::Path) continue;
      const DKVisual* part = each;
      while (part && !own.contains(part)) part = part->parent;
      if (part && follow(static_cast<const DKPathObject*>(each))) return true;
    }
    return false;
  }

 private:
  bool follow(const DKPathObject* path) {
    if (!path->stroke) return false;
    const Point* next = path->path.points;
    for (std::uint32_t i = 0; i < path->path.opCount; ++i) {
      const std::uint8_t op = path->path.ops[i];
      if (op == DKPath::Close) continue;
      if (op == DKPath::Curve) next += 2;
      // The marks along an axis stand apart.
      if (op == DKPath::Move && !(vnkIsNear(next->x, last_.x) && vnkIsNear(next->y, last_.y))) places_ = 0;
      if (pass(*next++)) return true;
    }
    return false;
  }

  bool pass(Point at) {
    constexpr std::size_t kFewest = 10;  // places; signatures and ornaments go back, too
    constexpr double kLongest = 0.5;     // of the way; the frame of a card has round corners and a long side
    if (places_ == 0 || at.x < last_.x) places_ = 0, longest_ = 0, reach_ = {at.y, at.x, at.y, at.x};
    if (places_ > 0) longest_ = std::max(longest_, at.x - last_.x);
    places_ += places_ == 0 || at.x > last_.x;
    last_ = at;
    reach_ = {std::max(reach_.top, at.y), reach_.left, std::min(reach_.bottom, at.y), at.x};
    return places_ >= kFewest && reach_.width() > least_.x && reach_.height() > least_.y &&
           longest_ < kLongest * reach_.width();
  }

  const Point least_;
  std::size_t places_ = 0;  ///< beside each other that the line has passed
  Point last_;
  double longest_ = 0;  ///< way from one place to the next
  Rect reach_;
};

}  // namespace

bool vnkBlockIsLineChart(const VNKPage& page, const VNKBlock& block) {
  constexpr std::ptrdiff_t kFewestFigures = 4;  // at its axes
  constexpr std::size_t kLongest = 100;         // letters of a note
  constexpr std::size_t kMostRows = 8;          // of figures beside and below the axes
  constexpr double kWide = 0.4, kHigh = 0.15;   // of the chart with all that is written around it
  const auto isLong = [&page](std::uint32_t i) { return vnkLineText(page, page.lines[i]).size() > kLongest; };
  const auto isFigure = [&page](std::uint32_t i) {
    const istr text = vnkLineText(page, page.lines[i]);
    return vnkHasDigit(text) && !vnkHasLetter(text);
  };
  if (std::ranges::any_of(block.lines, isLong) || std::ranges::count_if(block.lines, isFigure) < kFewestFigures)
    return false;
  // A table with a small chart below it stays one.
  const auto isTable = [&block](const VNKTableArea& table) {
    return table.grid.rows.size() > kMostRows && rectHasPoint(block.box, rectCentre(table.grid.box));
  };
  if (std::ranges::any_of(page.tables, isTable)) return false;
  return CurveFinder({kWide * block.box.width(), kHigh * block.box.height()}).IsAmong(page, block.drawn);
}
