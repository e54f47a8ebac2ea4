#include "corvan2/flow/rows/rowflow.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <map>
#include <memory>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "corvan2/flow/columns/columnflow.h"
#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/rows/mergedcells.h"
#include "corvan2/flow/rows/pagefooter.h"
#include "corvan2/flow/rows/rowlook.h"
#include "corvan2/flow/state/closedrow.h"
#include "corvan2/flow/state/flowstate.h"
#include "corvan2/flow/state/groundholes.h"
#include "corvan2/flow/state/knownstories.h"
#include "corvan2/flow/state/pagekinds.h"
#include "corvan2/flow/state/rowparts.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/listsbeside.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/lines/storedgalleys.h"
#include "corvan2/page/readpage.h"
#include "corvan2/page/sheet/lookaround.h"
#include "corvan2/page/sheet/watermarks.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkannotfollow.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkplaces.h"
#include "dkd/layout/dkautofit.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dkgalleyio.h"
#include "dkd/layout/dkreflow.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpathgeom.h"
#include "dkd/visual/dkpathshape.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvistransform.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"

static constexpr double kOnEdge = 2;  // points; half of a thick line

// All in page space, for text that stands upright there, whichever side it is read from.
struct VNKRowGrowth {
  std::uint32_t changeCount = 0;  ///< of the page when this was last true
  std::weak_ptr<const void> life;
  bool cell = false;  ///< else the text stands in none, and all that follows says nothing

  double first = 0;                         ///< the lower edge of the row before the first edit
  double edge = 0;                          ///< and now
  double lines = kOnEdge;                   ///< so far above it there are lines that belong to it
  double white = 0;                         ///< between the text and that edge
  bool tight = false;                       ///< this text decides how high its row is
  double others = 1e9;                      ///< the lowest text of the row's other cells
  double text = 0;                          ///< the lower end of the text before the edit that is going on
  double lowest = 1e9;                      ///< of all that moves
  double foot = -1e9;                       ///< so far down it may go
  double top = 0;                           ///< of the cell
  double footer = -1e9;                     ///< the top of what stays at the foot of the page
  double more = 0;                          ///< room for another row below its texts
  bool goes = false;                        ///< the row is taken out
  bool beginsGroup = false;                 ///< a cell begins with it that goes on below
  bool last = false;                        ///< what is below it closes the table
  double pitch = 0;                         ///< from the texts of the row above to its own, as far as that can be told
  Rect table;                               ///< with its outermost lines
  std::vector<DKVisual*> inCell;            ///< texts below this one in the same cell
  std::vector<DKVisual*> below;             ///< what goes down as it is
  std::unordered_set<const void*> beneath;  ///< of that and of `annots`, what stands below the table
  std::unordered_set<const void*> feet;     ///< of these, what stands by itself at the foot of the page: it never does
  double rises = 1e9;                       ///< so far may the others come up: texts beside the table end there
  std::unordered_map<const void*, VNKMergedCell> merged;  ///< what stands in cells that get higher with it
  std::vector<DKVisual*> across;                          ///< lines and boxes of the table that become longer
  std::vector<DKVisual*> above;                           ///< lines between it and the row above
  std::vector<DKDict*> annots;

  double closes = 0;              ///< so far come others up when this text is emptied, the last one of its row
  std::vector<DKVisual*> ground;  ///< the stripe and the bullet of the row, which go then
  bool closed = false;            ///< that has happened
  std::vector<std::pair<DKPathObject*, const Point*>> shapes;  ///< of `across`, until then

  /// Where the texts of the row end when this one ends at `text`.
  double GetLowest(double end) const {
    double least = std::min(end, others);
    for (const DKVisual* each : inCell) least = std::min(least, each->bbox.bottom - text + end);
    return least;
  }
};

namespace {

constexpr double kNear = 3;       // points between lines that are one
constexpr double kAround = 4;     // points between the last text and the lines below it
constexpr double kAsTight = 0.3;  // ems of white in a row beyond the least of the table
constexpr double kFar = 30;       // points of white above what stands by itself
constexpr double kApart = 8;      // and those that it keeps

double lowestOf(const DKTLStory& story) {
  double lowest = story.lines.front().y + static_cast<double>(story.lines.front().descent);  // perhaps none is seen
  for (const DKTLLine& line : story.lines)
    if (!(line.flags & DKTL_LINE_OVERSET)) lowest = std::min(lowest, line.y + static_cast<double>(line.descent));
  return lowest;
}

bool isUpright(const DKMatrix& turn) {
  const auto same = [](double a, double b) { return std::fabs(a - b) < 1e-3; };
  return same(std::fabs(turn.a), 1) && same(turn.b, 0) && same(turn.c, 0) && same(turn.d, 1) && same(turn.e, 0) &&
         same(turn.f, 0);
}

// What moves when a row changes its height.
class RowReader {
 public:
  RowReader(const DKTLStory& story, VNKRowGrowth& row)
      : story_(story), page_(story.galleys.front().page), reading_(vnkPageRead(page_)), row_(row) {}

  bool Run() {
    const DKTLGalley& galley = story_.galleys.front();
    const DKTLLine& line = story_.lines.front();
    const Point place = dkPointTransform(
        {std::min(line.x + line.width / 2, galley.box.right), line.y + static_cast<double>(line.size) / 4},
        galley.turn);
    for (const VNKGrid& grid : reading_->grids) {
      // These turns are their own inverse.
      const DKMatrix& turn = reading_->turns[grid.turn];
      const int cell = isUpright(turn) ? vnkGridFindCell(grid, dkPointTransform(place, turn)) : -1;
      if (cell < 0) continue;
      grid_ = &grid;
      cell_ = &grid.cells[static_cast<std::size_t>(cell)];
      cellBox_ = dkRectTransform(cell_->box, turn);
      break;
    }
    if (!cell_) return false;
    row_.first = row_.edge = cell_->box.bottom;
    row_.top = cell_->box.top;
    row_.last = cell_->row > 0 && cell_->row + cell_->rowSpan + 1 == std::ssize(grid_->rows);
    row_.text = lowestOf(story_);
    own_ = dkTLGetTexts(story_);
    merged_ = VNKMergedCells(*reading_, *grid_, *cell_);
    row_.beginsGroup = merged_.BeginHere();
    const VNKSurroundings around = vnkPageLookAround(*reading_, kPagesAround);
    watermarks_ = vnkPageFindWatermarks(*reading_, around.size);
    findWhite();
    rules_ = vnkPageFindRules(page_);
    findLines();
    row_.footer = vnkPageFindFooter(*reading_, watermarks_, row_.first);
    findReach();
    findObjects(dkPageGetContent(page_)->root);
    findSides();
    findBars();
    findAnnots();
    findRise();
    findClosing();
    // At first the row is as high as it is.
    const double own = row_.GetLowest(row_.text) - row_.first;
    row_.white = row_.tight ? own : std::min(row_.white, own);
    row_.foot = std::min(std::max(around.lowest, row_.footer + kApart), row_.lowest);
    takeBefore();
    row_.changeCount = page_->changeCount;
    return true;
  }

 private:
  bool isOwn(const VNKLine& line) const { return own_.contains(reading_->words[line.words.front()].text); }

  bool isWatermark(std::uint32_t line) const { return std::ranges::binary_search(watermarks_, line); }
  Rect boxOf(const VNKLine& line) const {
    return dkRectTransform({line.top, line.left, line.bottom, line.right}, reading_->turns[line.turn]);
  }

  Rect boxOf(const VNKGrid& grid) const { return dkRectTransform(grid.box, reading_->turns[grid.turn]); }

  // Between the texts of a row and its lower edge.
  void findWhite() {
    std::map<int, double> whites;  // of the rows, by what is below them
    for (const VNKLine& line : reading_->lines) {
      if (line.place.grid < 0 || vnkLineIsOverset(*reading_, line) ||
          &reading_->grids[static_cast<std::size_t>(line.place.grid)] != grid_)
        continue;
      const VNKGridCell& cell = grid_->cells[static_cast<std::size_t>(line.place.cell)];
      const int end = cell.row + cell.rowSpan;
      // Without lines a table ends with its text.
      if (grid_->ruled || end + 1 < std::ssize(grid_->rows)) {
        const double white = line.bottom - cell.box.bottom;
        double& least = whites.try_emplace(end, white).first->second;
        least = std::min(least, white);
      }
      if (end == cell_->row + cell_->rowSpan && !isOwn(line)) row_.others = std::min(row_.others, line.bottom);
    }
    const auto above = whites.find(cell_->row), own = whites.find(cell_->row + cell_->rowSpan);
    if (above != whites.end() && own != whites.end()) row_.pitch = row_.top - row_.first + above->second - own->second;
    const double least = findUsualWhite(whites), more = kAsTight * static_cast<double>(story_.lines.front().size);
    row_.tight = row_.text - row_.first < least + more;
    row_.white = std::max(least, 0.0);
  }
  // Where most rows of any height have the same, that is what the author wanted, else the least of the table: rows may
  // be higher than their texts. All of them are on a sheet of cards or labels, which have one height.
  double findUsualWhite(const std::map<int, double>& whites) const {
    constexpr double kHigher = 4;                      // points
    constexpr double kMuch = 1.8, kBelowOnCard = 0.5;  // ems
    double least = std::numeric_limits<double>::max();
    for (const auto& [end, white] : whites) least = std::min(least, white);
    const double size = static_cast<double>(story_.lines.front().size);
    if (whites.size() > 1 && least > kMuch * size && haveOneHeight()) return kBelowOnCard * size;
    for (const auto& [end, white] : whites) {
      std::ptrdiff_t count = 0;
      double lowest = std::numeric_limits<double>::max(), highest = 0;
      for (const auto& [other, its] : whites) {
        if (!vnkIsSamePlace(its, white)) continue;
        const double height =
            grid_->rows[static_cast<std::size_t>(other) - 1] - grid_->rows[static_cast<std::size_t>(other)];
        lowest = std::min(lowest, height);
        highest = std::max(highest, height);
        ++count;
      }
      if (2 * count > std::ssize(whites) && highest > lowest + kHigher) return white;
    }
    return least;
  }

  bool haveOneHeight() const {
    const std::vector<double>& edges = grid_->rows;
    const double height = edges[0] - edges[1];
    for (std::size_t i = 2; i < edges.size(); ++i)
      if (!vnkIsSamePlace(edges[i - 1] - edges[i], height)) return false;
    return true;
  }

  // The edge is the lowest line where two or three stand close together.
  void findLines() {
    constexpr double kTouches = 1;   // likewise: upright lines end on it
    constexpr double kParted = 0.5;  // where rows part to go on, their grounds are cut so near to their ends
    if (row_.last) row_.first = row_.edge = vnkTableFindFoot(page_, boxOf(*grid_), row_.top, row_.first);
    if (!grid_->ruled) {  // rows end with their text there, or with a line under all of them
      row_.lines = kVNKRounding;
      if (const std::optional<VNKSeam> seam = vnkTableFindSeam(page_, boxOf(*grid_), row_.first)) {
        row_.first = row_.edge = seam->below;
        row_.lines = std::max(seam->above - seam->below, 0.0) + kParted;
      }
    }
    const Rect row = grid_->ruled ? cellBox_ : boxOf(*grid_);
    const auto isNear = [&](const Rect& box) {
      const double above = (box.top + box.bottom) / 2 - row_.first;
      return box.height() < kVNKRuleThin && above > -kOnEdge && above <= kNear && rectOverlapX(box, row);
    };
    std::vector<Rect> near;
    std::ranges::copy_if(rules_, std::back_inserter(near), isNear);
    // Each cell may have its own. Lines under words are shorter.
    for (const Rect& line : near) {
      double length = 0;
      for (const Rect& other : near)
        if (vnkIsSamePlace(other.top, line.top))
          length += std::min(other.right, row.right) - std::max(other.left, row.left);
      if (length > row.width() - 2 * kNear) row_.lines = std::max(row_.lines, line.top + kTouches - row_.first);
    }
  }

  // In an earlier session this text has made its row higher.
  void takeBefore() {
    const DKTLRowBefore before = dkTLFrameGetRowBefore(story_.galleys.front().dict);
    const double first = row_.top - before.height;
    if (before.height <= 0 || first < row_.edge) return;  // somebody has made it lower since
    row_.first = first;
    row_.white = before.white;
    row_.tight = before.tight;
  }

  // A single line in the left margin, at the height of one below the table. Another column has longer texts.
  bool isLabel(const VNKGalley& galley) const {
    constexpr double kWidest = 0.3;  // of what moves
    const VNKLine& label = reading_->lines[galley.lines.front()];
    if (galley.lines.size() > 1 || boxOf(label).right > left_ || label.right - label.left > kWidest * (right_ - left_))
      return false;
    const auto isColumn = [&](const VNKGalley& other) {
      const Rect box = dkRectTransform(other.box, reading_->turns[other.turn]);
      return other.lines.size() > 1 && box.right < left_ && rectOverlapX(box, boxOf(label));
    };
    if (std::ranges::any_of(reading_->galleys, isColumn)) return false;
    return std::ranges::any_of(reading_->lines, [&](const VNKLine& line) {
      return line.turn == label.turn && !line.running && vnkIsAligned(line.base, label.base, label.size) &&
             boxOf(line).left < right_ && boxOf(line).right > left_;
    });
  }

  // What stands below a table may be wider than it, and have labels beside it. Another table goes down as a whole.
  void findReach() {
    around_ = dkRectTransform(vnkGridGetDrawnBox(*grid_), reading_->turns[grid_->turn]);
    vnkTableWiden(page_, *grid_, around_);
    around_.bottom = std::min(around_.bottom, row_.first);
    for (const Rect& rule : rules_)  // right below the ground of the last row
      if (row_.last && vnkIsSamePlace(rule.top, row_.first) && rule.height() < kVNKRuleThin &&
          rectOverlapX(rule, around_))
        around_.bottom = std::min(around_.bottom, rule.bottom);
    row_.table = around_;
    if (grid_->stored) {
      const Rect table = boxOf(*grid_);
      underTexts_ = table.height();
      for (const VNKLine& line : reading_->lines)
        if (rectHasPoint(table, rectCentre(boxOf(line))))
          underTexts_ = std::clamp(boxOf(line).bottom - table.bottom, 0.0, underTexts_);
    }
    lists_.KeepOwn(lists_.Find({story_.lines.front().x, story_.lines.front().y}), row_.table);
    left_ = around_.left;
    right_ = around_.right;
    for (bool more = true; more;) {
      more = false;
      for (const VNKGrid& grid : reading_->grids) {
        const Rect box = vnkGridGetDrawnBox(grid);
        if (&grid == grid_ || !isUpright(reading_->turns[grid.turn]) || box.top > row_.first || box.right < left_ ||
            box.left > right_ || (box.left >= left_ && box.right <= right_))
          continue;
        left_ = std::min(left_, box.left);
        right_ = std::max(right_, box.right);
        more = true;
      }
      for (const VNKGalley& galley : reading_->galleys) {
        if (galley.running || galley.place.grid >= 0 ||
            dkRectTransform(galley.box, reading_->turns[galley.turn]).top > row_.first)
          continue;
        for (const std::uint32_t i : galley.lines) {
          const Rect line = boxOf(reading_->lines[i]);
          const bool beside = line.right < left_ || line.left > right_;
          if (isWatermark(i) || (beside && !isLabel(galley)) || (line.left >= left_ && line.right <= right_)) continue;
          left_ = std::min(left_, line.left);
          right_ = std::max(right_, line.right);
          more = true;
        }
      }
    }
    // Lines without room stand among those of other cells, but go with their frame.
    for (const VNKGalley& galley : reading_->galleys) {
      if (!isUpright(reading_->turns[galley.turn])) continue;
      const double base = reading_->lines[galley.lines.front()].base;
      for (const std::uint32_t line : galley.lines)
        for (const std::uint32_t word : reading_->lines[line].words) bases_.emplace(reading_->words[word].text, base);
    }
    for (std::uint32_t i = 0; i < reading_->lines.size(); ++i) {
      const VNKLine& line = reading_->lines[i];
      const bool stays = line.running || isWatermark(i);
      for (const std::uint32_t word : line.words)
        if (stays) staying_.insert(reading_->words[word].text);
      if (stays || vnkLineIsOverset(*reading_, line)) continue;
      const Rect box = boxOf(line);
      const double base = isUpright(reading_->turns[line.turn]) ? line.base : box.bottom;
      if (base > row_.first || box.top < row_.footer + kVNKRounding || box.right < left_ || box.left > right_) continue;
      row_.lowest = std::min(row_.lowest, box.bottom);
    }
    for (const VNKGrid& grid : reading_->grids)
      if (isUpright(reading_->turns[grid.turn]) && boxOf(grid).left < right_ && boxOf(grid).right > left_)
        row_.lowest = std::min(row_.lowest, grid.box.bottom);
  }

  bool holdsOwn(const DKGroup* form) const {
    return std::ranges::any_of(own_, [form](const DKText* text) { return dkVisHasAncestor(text, form); });
  }
  // A form moves as a whole, unless the table stands in it.
  void findObjects(const DKGroup* group) {
    constexpr double kBeside = 8;  // points
    for (DKVisual* each = group->first; each; each = each->next) {
      if (std::ranges::find(backdrops_, each) != backdrops_.end()) continue;
      const auto* inner = each->kind == DKVisualKind::Group ? static_cast<const DKGroup*>(each) : nullptr;
      // The sides of a box stand beside its text.
      const double beside = each->kind == DKVisualKind::Path && each->bbox.width() < kBeside ? kBeside : 0;
      if (beside > 0) bars_.push_back(each);
      if (inner && (!dkVisIsForm(inner) || holdsOwn(inner)))
        findObjects(inner);
      else if (each->kind != DKVisualKind::Mark && each->bbox.right > left_ - beside &&
               each->bbox.left < right_ + beside)
        sort(each);
      else if (each->kind == DKVisualKind::Path)
        beyond_.push_back(each);
    }
  }
  // A bar along the side of a ground around the table is as high as that.
  void findBars() {
    std::vector<DKVisual*> bars;
    for (DKVisual* bar : bars_) {
      const Rect& side = bar->bbox;
      const auto isOn = [&side](const DKVisual* ground) {
        const Rect& box = ground->bbox;
        return box.width() > side.width() && vnkIsNear(box.top, side.top) && vnkIsNear(box.bottom, side.bottom) &&
               side.right > box.left - kVNKNear && side.left < box.right + kVNKNear;
      };
      if (std::ranges::find(row_.across, bar) == row_.across.end() && std::ranges::any_of(row_.across, isOn))
        bars.push_back(bar);
    }
    row_.across.insert(row_.across.end(), bars.begin(), bars.end());
  }
  // A box below the table may be wider than it: its other side goes along.
  void findSides() {
    constexpr double kOver = 3;  // points
    const std::size_t known = row_.below.size();
    for (DKVisual* side : beyond_) {
      const auto isOn = [side](const DKVisual* each) {
        return each->kind == DKVisualKind::Path && rectInsideTol(side->bbox, each->bbox, kOver);
      };
      if (std::any_of(row_.below.begin(), row_.below.begin() + static_cast<std::ptrdiff_t>(known), isOn))
        row_.below.push_back(side);
    }
  }
  void sort(DKVisual* each) {
    // That of a path has room for the corners of thick lines, and that of a form may be larger than all it shows.
    Rect box = each->bbox;
    if (each->kind == DKVisualKind::Path)
      box = dkPathGetBounds(static_cast<const DKPathObject*>(each)->path);
    else if (each->kind != DKVisualKind::Text && !vnkGetSeenBox(page_, each, box))
      box = each->bbox;
    const DKTLLine& own = story_.lines.front();
    if ((box.top + box.bottom) / 2 < row_.footer + kVNKRounding || lists_.AreApart({own.x, own.y}, box)) return;
    if (each->kind == DKVisualKind::Text) {
      const auto* text = static_cast<const DKText*>(each);
      if (own_.contains(text) || staying_.contains(text) || takeMerged(each, box)) return;
      const auto known = bases_.find(text);
      const double base = known == bases_.end() ? text->matrix.f : known->second;
      if (base < row_.first)
        row_.below.push_back(each);
      else if (base < row_.text && rectHasPoint(cellBox_, {(box.left + box.right) / 2, base}))
        row_.inCell.push_back(each);
      return;
    }
    if (takeMerged(each, box)) return;
    if ((each->kind == DKVisualKind::Path || vnkIsThinImage(each)) &&
        (rectInsideTol(box, around_, 0) || areLinesOfTables(each, box))) {
      if (box.bottom < row_.first + row_.lines)
        row_.across.push_back(each);
      else if (box.height() < kVNKRuleThin && std::fabs(box.top - row_.top) < kNear)
        row_.above.push_back(each);
      return;
    }
    if (holdsTable(each, box)) {
      row_.across.push_back(each);
      row_.lowest = std::min(row_.lowest, box.bottom);
      return;
    }
    // Below all text there are only the lines of a footer.
    if (box.top < row_.first + kOnEdge && (each->kind != DKVisualKind::Path || box.top > row_.lowest - kAround)) {
      row_.below.push_back(each);
      row_.lowest = std::min(row_.lowest, box.bottom);
    }
  }

  bool takeMerged(DKVisual* each, const Rect& box) {
    const VNKMergedCell* cell = merged_.Find(box);
    if (!cell) return false;
    row_.merged.emplace(each, *cell);
    if (cell->share > 0) row_.below.push_back(each);
    return true;
  }

  // A ground or a frame around the table and more ends as far below its texts as it did. That of the page stays. Cards
  // have about as much white at their foot as beside their texts.
  bool holdsTable(const DKVisual* each, const Rect& box) const {
    constexpr double kNearFoot = 12;  // points
    const double white = std::max(kNearFoot, 2 * (boxOf(*grid_).left - box.left)) - underTexts_;
    return each->kind == DKVisualKind::Path && rectInside(boxOf(*grid_), box) &&
           box.bottom > std::max(row_.footer, page_->cropBox.bottom + kFar) && box.bottom > row_.lowest - white;
  }

  // Some programs draw the lines of all tables on a page as one path.
  bool areLinesOfTables(const DKVisual* each, const Rect& box) const {
    if (each->kind != DKVisualKind::Path || box.top < row_.top || box.bottom > row_.first || box.left < left_ ||
        box.right > right_)
      return false;
    const DKPath& path = static_cast<const DKPathObject*>(each)->path;
    const auto isThin = [](const Rect& part) { return std::min(part.width(), part.height()) < kVNKRuleThin; };
    return !pathSegmentStats(path).curved() && std::ranges::all_of(dkPathComputeBBoxes(path), isThin);
  }

  void findAnnots() {
    for (const Rect& field : reading_->fields)
      if (field.bottom > row_.footer && field.left < right_ && field.right > left_)
        row_.lowest = std::min(row_.lowest, field.bottom);
    for (int i = 0; i < dkPageGetAnnotCount(page_); ++i) {
      DKDict* annot = dkPageGetAnnot(page_, i);
      Rect rect;
      if (!annot || !dkAnnotGetRect(annot, rect)) continue;
      const Point middle = rectCentre(rect);
      if (const VNKMergedCell* cell = merged_.Find(rect)) {
        row_.merged.emplace(annot, *cell);
        row_.annots.push_back(annot);
      } else if (middle.y > row_.footer && middle.y < row_.first && middle.y > row_.lowest && middle.x > left_ &&
                 middle.x < right_)
        row_.annots.push_back(annot);
    }
  }

  // What stands below a table and a text beside it stays below both. Of lists beside each other only the part of the
  // row closes up: the next titles go on beside each other, and what is below all lists keeps its white.
  void findRise() {
    const Point own{story_.lines.front().x, story_.lines.front().y};
    const double level = lists_.FindLevelTitles(row_.first);
    const auto isOfNext = [level](const DKVisual* each) { return each->bbox.top <= level; };
    std::ranges::copy_if(row_.across, std::back_inserter(row_.below), isOfNext);
    std::erase_if(row_.across, isOfNext);
    if (lists_.Find(own) > 0) row_.rises = level > -HUGE_VAL ? 0 : findRiseOfList(own);
    std::vector<Rect> beside;
    for (const VNKGalley& galley : reading_->galleys) {
      if (galley.running || reading_->lines[galley.lines.front()].base < row_.first) continue;
      const Rect last = boxOf(reading_->lines[galley.lines.back()]);
      if (last.bottom < row_.first && (last.right < around_.left || last.left > around_.right)) beside.push_back(last);
    }
    std::vector<std::pair<Rect, const void*>> beneath;
    for (const DKVisual* each : row_.below) beneath.emplace_back(each->bbox, each);
    Rect rect;
    for (const DKDict* annot : row_.annots)
      if (dkAnnotGetRect(annot, rect)) beneath.emplace_back(rect, annot);
    std::erase_if(beneath,
                  [&](const auto& each) { return each.first.top > std::max(around_.bottom, level) + kOnEdge; });
    for (const auto& [box, thing] : beneath) row_.beneath.insert(thing);
    for (const void* thing : findFeet(beneath)) row_.feet.insert(thing);
    for (const auto& [box, thing] : beneath)
      for (const Rect& text : beside)
        if (rectOverlapX(text, box) && box.bottom < text.bottom)
          row_.rises = std::min(row_.rises, std::max(text.bottom - box.top, 0.0));
  }
  double findRiseOfList(Point own) const {
    double lowest = row_.first, others = HUGE_VAL;
    for (const VNKLine& line : reading_->lines) {
      const Rect box = boxOf(line);
      if (line.running || lists_.Find({box.left, box.bottom}) == 0) continue;
      lowest = std::min(lowest, box.bottom);
      if (lists_.AreApart(own, box)) others = std::min(others, box.bottom);
    }
    return others < HUGE_VAL ? others - lowest : HUGE_VAL;
  }
  // What ends near the edge of the paper, with much white above it.
  std::vector<const void*> findFeet(std::vector<std::pair<Rect, const void*>>& beneath) const {
    constexpr double kLowest = 72, kMuch = 60;  // points
    std::ranges::sort(beneath, {}, [](const auto& each) { return each.first.bottom; });
    std::vector<const void*> feet;
    double top = std::max(page_->cropBox.bottom + kLowest, row_.footer + kMuch);
    if (beneath.empty() || beneath.front().first.bottom > top) return feet;
    top = beneath.front().first.top;
    for (const auto& [box, thing] : beneath) {
      if (box.bottom > top + kMuch) return feet;
      top = std::max(top, box.top);
      feet.push_back(thing);
    }
    return around_.bottom > top + kMuch ? feet : std::vector<const void*>();
  }

  // Lines between the columns of a table keep its empty rows, to be written in.
  void findClosing() {
    const double first = story_.lines.front().y, last = story_.lines.back().y;
    const Rect table = boxOf(*grid_);
    if (cell_->rowSpan > 1 || vnkRulesPart(rules_, first, table.left + kNear, table.right - kNear)) return;
    VNKClosingRow row(first, last, static_cast<double>(story_.lines.front().size));
    for (std::uint32_t i = 0; i < reading_->lines.size(); ++i) {
      const VNKLine& line = reading_->lines[i];
      const Rect box = boxOf(line);
      if (isOwn(line) || line.running || isWatermark(i) || !isUpright(reading_->turns[line.turn]) ||
          box.right < left_ || box.left > right_ || row.Add(line.base))
        continue;
      if (!isMark(line)) return;
      for (const std::uint32_t word : line.words) row_.ground.push_back(reading_->words[word].text);
    }
    row_.closes = row.GetHeight();
    const auto isStripe = [&](const DKVisual* each) {
      return each->kind == DKVisualKind::Path && each->bbox.top > first && each->bbox.bottom < last &&
             each->bbox.top < first + row_.closes + kOnEdge && each->bbox.bottom > last - row_.closes - kOnEdge;
    };
    std::ranges::copy_if(row_.across, std::back_inserter(row_.ground), isStripe);
    // Of the lines above and below it one goes, but not what closes the table.
    const auto isLineBelow = [&](const DKVisual* each) {
      return each->bbox.height() < kVNKRuleThin && each->bbox.top < row_.first + row_.lines + kOnEdge &&
             each->bbox.bottom > row_.first - kNear;
    };
    if (row_.last)
      row_.ground.insert(row_.ground.end(), row_.above.begin(), row_.above.end());
    else if (!row_.above.empty())
      std::ranges::copy_if(row_.across, std::back_inserter(row_.ground), isLineBelow);
  }
  // The bullet before the text, or the dots behind it.
  bool isMark(const VNKLine& line) const {
    const istr text = vnkLineText(*reading_, line);
    const bool before = boxOf(line).left < story_.lines.front().x;
    return std::ranges::all_of(
        text, [before](ichar c) { return c == u' ' || c == u'\n' || c == u'.' || (before && vnkIsBullet(c)); });
  }

  const DKTLStory& story_;
  DKPage* page_;
  std::shared_ptr<const VNKPage> reading_;
  VNKRowGrowth& row_;
  const VNKGrid* grid_ = nullptr;
  const VNKGridCell* cell_ = nullptr;
  Rect cellBox_;
  const VNKListsBeside lists_{*reading_, 0};  ///< rows of others stay
  VNKMergedCells merged_;
  std::vector<Rect> rules_;  ///< all thin lines of the page
  std::unordered_set<const DKText*> own_, staying_;
  std::vector<std::uint32_t> watermarks_;  ///< lines
  std::unordered_map<const DKText*, double> bases_;
  const std::vector<const DKVisual*> backdrops_ = vnkPageFindBackdrops(page_);
  std::vector<DKVisual*> beyond_;  ///< paths that nothing below the table reaches
  std::vector<DKVisual*> bars_;    ///< narrow paths
  Rect around_;                    ///< the table with its outermost lines
  double underTexts_ = 0;          ///< white of a table that has no cells by its lines, above the last of these
  double left_ = 0, right_ = 0;
};

// Brings the lower edge of a row to another place.
class RowMover {
 public:
  RowMover(DKTLStory& story, VNKRowGrowth& row) : story_(story), page_(story.galleys.front().page), row_(row) {}

  void Run(double textDown, double down) {
    // Of such parts of a point nothing is lost on the way down and up again.
    constexpr double kParts = 1024;
    for (double* way : {&textDown, &down}) *way = std::round(*way * kParts) / kParts;
    if (std::fabs(textDown) > kVNKRounding)
      for (DKVisual* each : row_.inCell) move(each, textDown);
    if (std::fabs(down) < kVNKRounding) return;
    for (DKVisual* each : row_.across) {
      if (each->kind == DKVisualKind::Path && !isShaded(static_cast<DKPathObject*>(each)))
        stretch(static_cast<DKPathObject*>(each), down);
      else
        stretchImage(each, down);
    }
    const double before = row_.first - row_.edge,
                 beneath = std::max(before + down, -row_.rises) - std::max(before, -row_.rises);
    const double feet = std::max(before + down, 0.0) - std::max(before, 0.0);
    const auto wayOf = [&](const void* thing) {
      if (const auto cell = row_.merged.find(thing); cell != row_.merged.end()) return cell->second.share * down;
      return row_.feet.contains(thing) ? feet : row_.beneath.contains(thing) ? beneath : down;
    };
    for (DKVisual* each : row_.below)
      if (wayOf(each) != 0) move(each, wayOf(each));
    for (DKDict* annot : row_.annots) {
      Rect rect;
      dkAnnotMove(annot, dkMatrixTranslation(0, -wayOf(annot)));
      if (dkAnnotGetRect(annot, rect)) dkTLAddDamage(story_, page_, rect, true);
    }
    row_.edge -= down;
    row_.lowest -= down;
  }

  /// Takes the row away, whose last text was emptied.
  void Close() {
    if (row_.closes <= 0 || row_.closed) return;
    row_.closed = true;
    row_.shapes.clear();
    for (DKVisual* each : row_.across)
      if (each->kind == DKVisualKind::Path) {
        auto* path = static_cast<DKPathObject*>(each);
        row_.shapes.emplace_back(path, path->path.points);
      }
    Run(0, -row_.closes);
    for (DKVisual* each : row_.ground) {
      damage(each);
      dkVisRemove(each);
      gone_.insert(each);
    }
  }
  /// Brings it back, for somebody types there again.
  void Open() {
    if (!row_.closed) return;
    row_.closed = false;
    for (auto each = row_.ground.rbegin(); each != row_.ground.rend(); ++each)
      dkVisLinkAfter((*each)->parent, (*each)->prev, *each);
    Run(0, row_.closes);
    for (const auto& [path, points] : row_.shapes) {
      dkPathReshape(page_, path, points);
      damage(path);
    }
  }

  const std::unordered_map<const DKVisual*, Point>& moved() const { return moved_; }
  const std::unordered_set<const DKVisual*>& gone() const { return gone_; }

 private:
  void damage(const DKVisual* visual) {
    Rect area = visual->bbox;
    rectGrow(area, 2, 2);
    dkTLAddDamage(story_, page_, area);
  }

  void move(DKVisual* visual, double down) {
    damage(visual);
    if (dkVisualTransform(page_, visual, dkMatrixTranslation(0, -down))) return vnkErrorClear();
    damage(visual);
    moved_[visual].y -= down;
  }

  // Its points below the edge go down.
  void stretch(DKPathObject* path, double down) {
    vnkGroundFillHoles(page_, path);
    const DKPath& old = path->path;
    damage(path);
    Point* points = dkPageGetContent(page_)->pool.NewArray<Point>(old.pointCount);
    const double from = dkPathGetLengthenHeight(old, old.points, row_.edge + row_.lines);
    for (std::uint32_t i = 0; i < old.pointCount; ++i)
      points[i] = {old.points[i].x, old.points[i].y - (old.points[i].y < from ? down : 0)};
    const bool whole = dkPathGetBounds(old).top < row_.edge + row_.lines;
    dkPathReshape(page_, path, points);
    damage(path);
    if (whole) moved_[path].y -= down;
  }

  // Soft shadows of cards, and colours that run from edge to edge, end where their shape does.
  static bool isShaded(const DKPathObject* path) {
    return path->fill && (path->gstate->fill.isPattern() || path->gstate->softMask) && dkPathIsRectangle(path->path);
  }

  void stretchImage(DKVisual* line, double down) {
    const Rect box = line->bbox;
    if (box.top < row_.edge + row_.lines) return move(line, down);
    const double longer = (box.height() + down) / box.height();
    DKVisual* whole = dkVisWithOwnClip(line);
    damage(whole);
    if (dkVisualTransform(page_, whole, {1, 0, 0, longer, 0, box.top * (1 - longer)})) return vnkErrorClear();
    damage(whole);
  }

  DKTLStory& story_;
  DKPage* page_;
  VNKRowGrowth& row_;
  std::unordered_map<const DKVisual*, Point> moved_;
  std::unordered_set<const DKVisual*> gone_;
};

bool canGrow(const DKTLStory& story) {
  if (story.galleys.size() != 1 || story.lines.empty() || dkTLStoryIsFitted(story)) return false;
  const DKTLGalley& galley = story.galleys.front();
  return !galley.running && isUpright(galley.turn) && dkTLGalleyCanGrow(story, galley) &&
         !dkTLGalleyIsTextPlus(galley) && dkTLGalleyGetVAlign(galley) == DKTLVAlign::Top;
}

// Rows go on to the next page. False when there is no room either, and for tables that are read from the right, which
// stay whole.
bool flowOver(DKTLStory& story, int& error) {
  VNKRowGrowth& row = *story.row;
  if (story.galleys.front().turn.a < 0) return false;
  double inCell = 0;
  for (const DKVisual* each : row.inCell) inCell = std::min(inCell, each->bbox.bottom - row.text);
  const auto findEdge = [=, first = row.first, others = row.others, white = row.white, tight = row.tight,
                         more = row.more](double text) {
    const double edge = std::min(text + inCell, others) - white;
    return (tight ? edge : std::min(first, edge)) - more;
  };
  if (!vnkFlowRow(story, {row.edge, row.lines, row.text, findEdge, {row.inCell.begin(), row.inCell.end()}}, error))
    return false;
  story.row = nullptr;
  return true;
}

// Its page has no room for its row, or its column for the text. Read anew, lines without room would make one cell of
// several.
bool hasNoRoom(const DKTLStory& story) {
  return story.flow && story.flow->full;
}

bool isCurrent(const DKTLStory& story) {
  if (!story.row || story.row->life.expired()) return false;
  return story.row->cell ? story.row->changeCount == story.galleys.front().page->changeCount
                         : dkTLStoryIsCurrent(story);
}

// A text that found no room in its column stands in no table either, on a page without any. The page was read for the
// column, and has to be read anew as soon as the text is shown: so that is noted now.
void noteNoTables(DKTLStory& story) {
  DKPage* page = story.galleys.front().page;
  if (!vnkFlowStays(story) && !vnkPageRead(page)->grids.empty()) return;
  story.row = std::make_shared<VNKRowGrowth>();
  story.row->life = dkPageGetContent(page)->life;
}

}  // namespace

void vnkRowsTakeBack(DKTLStory& story) {
  if (story.freeFoot || !canGrow(story) || hasNoRoom(story)) return;
  if (!isCurrent(story)) {
    story.row = std::make_shared<VNKRowGrowth>();
    DKPage* page = story.galleys.front().page;
    const bool fixed = vnkPageGetMoves(page) != VNKPageMoves::Below || vnkPageRead(page)->grids.empty();
    story.row->life = dkPageGetContent(page)->life;
    story.row->cell = !fixed && RowReader(story, *story.row).Run();
  }
  if (!story.row->cell) return;
  story.row->text = lowestOf(story);
  story.freeFoot = true;
}

bool vnkRowsFlowOn(DKTLStory& story, int& error) {
  if (!story.row && story.flow && canGrow(story)) noteNoTables(story);
  if (!story.row || !story.row->cell || !story.freeFoot) return false;
  VNKRowGrowth& row = *story.row;
  const VNKErrorGuard guard;
  RowMover mover(story, row);
  mover.Open();
  const auto edgeFor = [&](double text) {
    if (row.goes) return row.edge;  // as it is
    const double edge = row.GetLowest(text) - row.white;
    return (row.tight ? edge : std::min(row.first, edge)) - row.more;
  };
  double edge = edgeFor(lowestOf(story));
  const bool stays = vnkFlowStays(story) && row.more == 0;
  const double least = stays ? row.first : row.edge - std::max(row.lowest - row.foot, 0.0);
  if (edge < (stays ? row.first : std::min(least, row.edge)) - kOnEdge) {  // the page has no room for all lines
    // What stands below goes on to the next page, but not the row itself: it is to be parted where it is.
    const bool fits = !stays && (row.more == 0 || edge > row.foot - kOnEdge);
    if (fits && flowOver(story, error)) return true;
    if (row.more > 0) return error = vnkErrorSet(VNK_NOT_IN_SCOPE, "The page has no room for another row"), true;
    if (story.onlyWithRoom) return error = vnkErrorSet(VNK_NOT_IN_SCOPE, "The page has no room for this text"), true;
    story.freeFoot = false;
    story.galleys.front().lowest = least + row.white;
    if ((error = dkTLReflowFrames(story))) return true;
    edge = std::max(edgeFor(lowestOf(story)), least);
  }
  const double textDown = row.text - lowestOf(story), down = row.edge - edge;
  mover.Run(textDown, down);
  if (dkTLStoryEnd(story) == 0) mover.Close();
  dkTLOriginalsFollow(story, mover.moved());
  const bool higher = row.first - row.edge > kVNKRounding;
  if (row.more == 0 && !row.goes)
    dkTLGalleyNoteRowBefore(
        story.galleys.front(),
        higher ? DKTLRowBefore{row.top - row.first, row.white, row.tight, row.footer} : DKTLRowBefore());
  error = dkTLShow(story);
  if (error) return true;
  if (!mover.moved().empty() || !mover.gone().empty()) vnkStoriesFollow(story, mover.moved(), mover.gone());
  dkTLNoteFollowers(story);
  for (DKTLPageSeen& seen : story.pages) seen.changeCount = seen.page->changeCount;
  row.changeCount = story.galleys.front().page->changeCount;
  if (row.more > 0 || row.goes) story.row = nullptr;  // there is another row now, or none
  return true;
}

void vnkRowsNoteShown(DKTLStory& story) {
  if (story.row) story.row->changeCount = story.galleys.front().page->changeCount;
}

int vnkRowMakeHigher(DKTLStory& story, double more) {
  if (!story.row || !story.row->cell || !story.freeFoot)
    return vnkErrorSet(VNK_NOT_IN_SCOPE, "Rows of this table cannot be added");
  story.row->more = more;
  return 0;
}

// Its texts, lines from cell to cell, and ground. `below`: the line below it, too.
static bool isOfRow(const VNKRowGrowth& row, const DKVisual* visual, bool below) {
  constexpr double kHigh = 4;  // points; of more than a line
  if (row.merged.contains(visual)) return false;
  Rect box = visual->bbox;
  if (visual->kind == DKVisualKind::Text) {
    const DKText* text = static_cast<const DKText*>(visual);
    return text->matrix.f < row.top && text->matrix.f > row.edge && box.right > row.table.left &&
           box.left < row.table.right;
  }
  if (visual->kind != DKVisualKind::Path) return false;
  box = dkPathGetBounds(static_cast<const DKPathObject*>(visual)->path);
  if (!rectInsideTol(box, row.table, kNear) || box.top > row.top + kNear || box.bottom < row.edge - kNear) return false;
  const bool within = box.top < row.top - kNear && box.bottom > row.edge + row.lines + kNear;  // dots before a price
  return box.height() > kHigh || within || (below && box.top < row.edge + row.lines);
}

// How far what is below a row comes up. Lines from cell to cell may be a bit longer than the rows that are read between
// their texts, and end a bit lower where a line closes the table: that one stands as far below the row above then, and
// leaves as much of them.
static void findClosing(VNKRowGrowth& row, bool closed) {
  constexpr double kLeft = 0.5;  // points
  const double height = row.top - row.edge;
  const auto heightOf = [&row](const DKVisual* each) {
    if (each->kind != DKVisualKind::Path) return 0.0;
    const Rect box = dkPathGetBounds(static_cast<const DKPathObject*>(each)->path);
    return box.width() < kVNKRuleThin && vnkIsNear(box.height(), row.top - row.edge) ? box.height() : 0;
  };
  const auto line = std::ranges::find_if(row.ground, [&](const DKVisual* each) { return heightOf(each) > 0; });
  row.closes = line == row.ground.end() ? height : std::max(height, heightOf(*line));
  if (!closed || row.pitch <= 0 || !vnkIsNear(row.pitch, height)) return;
  row.closes = row.pitch;
  std::erase_if(row.ground, [&](const DKVisual* each) { return heightOf(each) > row.closes + kLeft; });
}

bool vnkRowTakeOut(DKTLStory& story, VNKRowLine line) {
  if (!story.row || !story.row->cell || !story.freeFoot) return false;
  VNKRowGrowth& row = *story.row;
  const std::unordered_set<const DKText*> own = dkTLGetTexts(story);
  const DKGroup* root = dkPageGetContent(story.galleys.front().page)->root;
  row.ground.clear();
  if (row.last && line == VNKRowLine::Below) line = VNKRowLine::Above;  // the other one closes the table
  if (row.beginsGroup && line == VNKRowLine::Above) line = VNKRowLine::Below;
  if (line == VNKRowLine::Above) row.ground = row.above;
  for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
    if (isOfRow(row, each, line == VNKRowLine::Below) &&
        !(each->kind == DKVisualKind::Text && own.contains(static_cast<DKText*>(each))))
      row.ground.push_back(each);
  row.inCell.clear();
  row.others = std::numeric_limits<double>::max();
  findClosing(row, line != VNKRowLine::Below);
  for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
    if (const auto cell = row.merged.find(each); cell != row.merged.end() && each->kind == DKVisualKind::Path &&
                                                 cell->second.HasNoRoomFor(each->bbox, row.closes))
      row.ground.push_back(each);
  row.goes = true;
  return true;
}
