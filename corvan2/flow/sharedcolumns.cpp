#include "corvan2/flow/sharedcolumns.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <unordered_map>
#include <utility>

#include "corvan2/flow/columnneeds.h"
#include "corvan2/flow/pageguard.h"
#include "corvan2/flow/pagekinds.h"
#include "corvan2/flow/stories.h"
#include "corvan2/page/rules.h"
#include "corvan2/page/vnkpage.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkplaces.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/layout/dktlstore.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpathgeom.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvistransform.h"
#include "global/vnkerror.h"

namespace {

constexpr double kSame = 0.7;  // points; browsers draw lines and grounds at whole pixels, but not their texts
constexpr double kMoves = 0.01;
constexpr std::uint16_t kBlank = DKTL_GAP | DKTL_BLANK, kEnd = DKTL_PARA_END | DKTL_LINE_BREAK;

enum class Side : std::uint8_t { Left, Centre, Right };

struct Cell {
  std::shared_ptr<DKTLStory> story;  ///< nullptr for the edited one
  int first, end;                    ///< columns
  VNKColumnNeeds needs;              ///< of its text alone
  double left, right;                ///< of its lines, when the table was read
  Side side = Side::Left;
  double off = 0;  ///< so far right of where the rule puts it
};

double placeOf(Side side, double left, double right) {
  return side == Side::Left ? left : side == Side::Right ? right : (left + right) / 2;
}

VNKColumnNeeds measure(const DKTLStory& story) {
  VNKColumnNeeds needs;
  double line = 0, word = 0;
  for (const DKTLChar& c : story.chars) {
    if (c.flags & kEnd) {
      line = word = 0;
      continue;
    }
    if (c.flags & DKTL_SOFT_HYPHEN) continue;
    const double width = dkTLCharWidth(story, c);
    line += width;
    word = c.flags & kBlank ? 0 : word + width;
    if (!(c.flags & kBlank)) needs.Join({word, line});
    if (c.flags & DKTL_MAY_END) word = 0;
  }
  return needs;
}

bool isUpright(const DKMatrix& turn) {
  return pointsNear({turn.a, turn.b}, {1, 0}, 1e-3) && pointsNear({turn.c, turn.d}, {0, 1}, 1e-3) &&
         pointsNear({turn.e, turn.f}, {0, 0}, 1e-3);
}

}  // namespace

struct VNKSharedTable {
  DKPage* page = nullptr;
  Rect box;                       ///< with its lines
  double before = 0, behind = 0;  ///< white between the edges of a column and its texts
  std::vector<double> edges;      ///< of its columns
  std::vector<char> whole;        ///< columns whose texts are never broken
  std::optional<double> most;     ///< how wide it may become, when it is as wide as its texts are
  std::vector<Cell> cells;
  std::size_t own = 0;

  std::size_t CountColumns() const { return whole.size(); }
  std::vector<double> ShareOut(double width) const {
    std::vector<VNKColumnNeeds> needs(CountColumns());
    for (const Cell& cell : cells) {
      const auto column = static_cast<std::size_t>(cell.first);
      if (cell.end == cell.first + 1)
        needs[column].Join({whole[column] ? cell.needs.most : cell.needs.least, cell.needs.most});
    }
    for (VNKColumnNeeds& each : needs) {
      each.least += before + behind;
      each.most += before + behind;
    }
    if (most) {
      double all = 0;
      for (const VNKColumnNeeds& each : needs) all += each.most;
      width = std::min(all, *most);
    }
    return vnkShareOutWidth(box.left, width, needs);
  }
  /// Where the text of a cell may begin and has to end.
  std::pair<double, double> GetRoom(const Cell& cell, const std::vector<double>& columns) const {
    return {columns[static_cast<std::size_t>(cell.first)] + before,
            columns[static_cast<std::size_t>(cell.end)] - behind};
  }
};

namespace {

class TableReader {
 public:
  TableReader(const DKTLStory& story, VNKSharedTable& table)
      : story_(story), page_(story.galleys.front().page), table_(table) {}

  /// False when the rule isn't that of its table.
  bool Run() {
    table_.page = page_;
    reading_ = vnkPageRead(page_);
    for (const VNKGrid& grid : reading_->grids)
      if (isUpright(reading_->turns[grid.turn]) && findCell(grid, story_.lines.front()) >= 0) grid_ = &grid;
    return grid_ && std::ssize(grid_->columns) > 2 && findCells() && findEdges() && obeys();
  }

 private:
  static int findCell(const VNKGrid& grid, const DKTLLine& line) {
    return vnkGridFindCell(grid, {line.x + line.width / 2, line.y + static_cast<double>(line.size) / 4});
  }

  bool findCells() {
    const VNKKnownStories& known = dkDocCache<VNKKnownStories>(page_->doc);
    const auto found = known.pages.find(page_->ref);
    if (found == known.pages.end()) return false;
    for (const std::shared_ptr<DKTLStory>& story : found->second.stories)
      if (!addCell(story)) return false;
    return std::ranges::any_of(table_.cells, [](const Cell& cell) { return !cell.story; });
  }
  // False when a text lies in several columns, or goes on elsewhere.
  bool addCell(const std::shared_ptr<DKTLStory>& story) {
    const bool own = story.get() == &story_;
    std::optional<Cell> cell;
    for (const DKTLLine& line : story->lines) {
      const DKTLGalley& galley = story->galleys[line.galley];
      const int number = galley.page == page_ && isUpright(galley.turn) ? findCell(*grid_, line) : -1;
      if (number < 0 && !cell) continue;
      if (number < 0 || story->galleys.size() > 1) return false;
      const VNKGridCell& place = grid_->cells[static_cast<std::size_t>(number)];
      if (!cell)
        cell = Cell{own ? nullptr : story, place.column, place.column + place.columnSpan,
                    measure(*story),       line.x,       line.x + line.width};
      if (cell->first != place.column) return false;
      cell->left = std::min(cell->left, line.x);
      cell->right = std::max(cell->right, line.x + line.width);
    }
    if (!cell || cell->needs.most == 0) return !own;
    if (own) table_.own = table_.cells.size();
    table_.cells.push_back(std::move(*cell));
    return true;
  }

  // The lines and grounds of its rows end where it does.
  bool findEdges() {
    double left = HUGE_VAL, right = -HUGE_VAL;
    for (const Cell& cell : table_.cells) {
      left = std::min(left, cell.left);
      right = std::max(right, cell.right);
    }
    Rect& box = table_.box;
    box = {grid_->box.top, -HUGE_VAL, grid_->box.bottom, HUGE_VAL};
    for (const VNKDrawn& each : vnkPageFindDrawn(page_)) {
      const double middle = rectCentre(each.box).y;
      if (each.visual->kind != DKVisualKind::Path || middle > grid_->box.top + kAround ||
          middle < grid_->box.bottom - kAround || each.box.height() > grid_->box.height() + 2 * kAround)
        continue;
      if (each.box.left < left + kSame) box.left = std::max(box.left, each.box.left);
      if (each.box.right > right - kSame) box.right = std::min(box.right, each.box.right);
      box.top = std::max(box.top, each.box.top);
      box.bottom = std::min(box.bottom, each.box.bottom);
    }
    left_ = left;
    right_ = right;
    const double before = left - box.left, behind = box.right - right;
    return std::min(before, behind) < kMostWhite && box.width() < page_->cropBox.width();
  }

  // The white of each cell, by what is seen at both edges of the table. Texts that don't reach an edge tell nothing of
  // it there, and lines stand at whole pixels: where both whites are nearly the same, they are.
  bool obeys() {
    const Rect box = table_.box;
    const double before = std::max(left_ - box.left, 0.0), behind = std::max(box.right - right_, 0.0);
    if (std::fabs(before - behind) > kPixel)
      return obeys(box.left, box.right, std::min(before, behind), std::min(before, behind)) ||
             obeys(box.left, box.right, before, behind);
    return obeys(left_ - before, right_ + before, before, before) ||
           obeys(left_ - behind, right_ + behind, behind, behind);
  }

  // Tries which columns are never broken, for only where words have no room one can see it.
  bool obeys(double left, double right, double before, double behind) {
    table_.box.left = left;
    table_.box.right = right;
    table_.before = before;
    table_.behind = behind;
    const auto count = grid_->columns.size() - 1;
    std::vector<std::size_t> open;
    for (std::size_t column = 0; column < count; ++column) {
      const auto isOpen = [column](const Cell& cell) {
        return cell.first == static_cast<int>(column) && cell.end == cell.first + 1 &&
               cell.needs.least < cell.needs.most;
      };
      const auto isBroken = [&](const Cell& cell) {
        return isOpen(cell) && cell.right - cell.left < cell.needs.most - kSame;
      };
      if (std::ranges::any_of(table_.cells, isOpen) && std::ranges::none_of(table_.cells, isBroken))
        open.push_back(column);
    }
    constexpr std::size_t kMostOpen = 5;
    open.resize(std::min(open.size(), kMostOpen));
    // Words of figures stay together as long as nobody knows better.
    for (std::uint32_t broken = 0; broken < 1U << open.size(); ++broken) {
      table_.whole.assign(count, false);
      for (std::size_t i = 0; i < open.size(); ++i) table_.whole[open[i]] = !(broken >> i & 1);
      if (standsSo()) return true;
    }
    return false;
  }

  bool standsSo() {
    table_.edges = table_.ShareOut(table_.box.width());
    bool tells = false;
    // Columns as wide as each other are what any program makes.
    const double usual = table_.box.width() / static_cast<double>(table_.CountColumns());
    if (std::ranges::adjacent_find(table_.edges, [usual](double a, double b) {
          return std::fabs(b - a - usual) > kPixel;
        }) == table_.edges.end())
      return false;
    for (Cell& cell : table_.cells) {
      const auto [left, right] = table_.GetRoom(cell, table_.edges);
      cell.off = HUGE_VAL;
      for (const Side side : {Side::Left, Side::Right, Side::Centre}) {
        const double off = placeOf(side, cell.left, cell.right) - placeOf(side, left, right);
        if (std::fabs(off) < std::fabs(cell.off) - kAsNear) cell.off = off, cell.side = side;
      }
      if (std::fabs(cell.off) > kSame) return false;
      // What stands at the edges of the table would do so in any.
      tells |= !(cell.first == 0 && cell.side == Side::Left) &&
               !(cell.end == std::ssize(table_.whole) && cell.side == Side::Right);
    }
    return tells;
  }

  static constexpr double kAround = 4, kMostWhite = 30;  // points
  static constexpr double kAsNear = 0.05, kPixel = 0.8;  // points
  const DKTLStory& story_;
  DKPage* page_;
  VNKSharedTable& table_;
  std::shared_ptr<const VNKPage> reading_;
  const VNKGrid* grid_ = nullptr;
  double left_ = 0, right_ = 0;  ///< of all its texts
};

// Brings the columns of a table to other places.
class ColumnMover {
 public:
  ColumnMover(DKTLStory& story, VNKSharedTable& table, std::vector<double> edges)
      : story_(story), table_(table), edges_(std::move(edges)) {}

  void Run() {
    const VNKErrorGuard guard;
    dkTLAddDamage(story_, table_.page, table_.box);
    for (const VNKDrawn& each : vnkPageFindDrawn(table_.page)) moveDrawn(each);
    moveAnnots();
    for (const Cell& cell : table_.cells)
      if (cell.story)
        for (DKText* text : textsOf(*cell.story)) move(text, moveOf(cell));
    vnkStoriesFollow(story_, moved_, {});
    for (const Cell& cell : table_.cells)
      if (cell.story) fit(cell);
    table_.edges = edges_;
  }

 private:
  static std::vector<DKText*> textsOf(const DKTLStory& story) {
    std::vector<DKText*> texts;
    for (const DKTLLine& line : story.lines) texts.insert(texts.end(), line.texts.begin(), line.texts.end());
    std::ranges::sort(texts);
    texts.erase(std::ranges::unique(texts).begin(), texts.end());
    return texts;
  }

  double moveOf(const Cell& cell) const {
    const auto [left, right] = table_.GetRoom(cell, edges_);
    const auto [leftNow, rightNow] = table_.GetRoom(cell, table_.edges);
    return placeOf(cell.side, left, right) - placeOf(cell.side, leftNow, rightNow);
  }

  void move(DKVisual* visual, double by) {
    if (by == 0) return;
    if (dkVisualTransform(table_.page, visual, dkMatrixTranslation(by, 0))) return vnkErrorClear();
    moved_[visual].x += by;
  }

  // Lines and grounds go with the edges on which they stand, and what lies in a cell with its text.
  void moveDrawn(const VNKDrawn& drawn) {
    const Rect& box = drawn.box;
    if (!rectInsideTol(box, table_.box, kOnEdge)) return;
    const int left = edgeAt(box.left), right = edgeAt(box.right);
    if (drawn.visual->kind != DKVisualKind::Path || (left < 0 && right < 0) || left == right)
      return move(drawn.visual, left >= 0 ? moveOfEdge(left) : moveAt(rectCentre(box)));
    auto* path = static_cast<DKPathObject*>(drawn.visual);
    const DKPath& old = path->path;
    Point* points = dkPageGetContent(table_.page)->pool.NewArray<Point>(old.pointCount);
    std::transform(old.points, old.points + old.pointCount, points, [this](const Point& p) {
      return Point{p.x + moveBetween(p.x), p.y};
    });
    dkPathReshape(table_.page, path, points);
  }
  int edgeAt(double x) const {
    for (std::size_t i = 0; i < edges_.size(); ++i)
      if (std::fabs(table_.edges[i] - x) < kOnEdge) return static_cast<int>(i);
    return -1;
  }
  double moveOfEdge(int edge) const {
    const auto i = static_cast<std::size_t>(edge);
    return edges_[i] - table_.edges[i];
  }
  double moveBetween(double x) const {
    if (const int edge = edgeAt(x); edge >= 0) return moveOfEdge(edge);
    const auto behind = std::ranges::upper_bound(table_.edges, x) - table_.edges.begin();
    if (behind == 0 || behind == std::ssize(table_.edges)) return 0;
    const auto i = static_cast<std::size_t>(behind);
    const double part = (x - table_.edges[i - 1]) / (table_.edges[i] - table_.edges[i - 1]);
    return (1 - part) * moveOfEdge(static_cast<int>(i) - 1) + part * moveOfEdge(static_cast<int>(i));
  }
  // Of something in a cell.
  double moveAt(Point place) const {
    const Cell* nearest = nullptr;
    double least = HUGE_VAL;
    for (const Cell& cell : table_.cells) {
      if (place.x < table_.edges[static_cast<std::size_t>(cell.first)] ||
          place.x > table_.edges[static_cast<std::size_t>(cell.end)])
        continue;
      const double far = std::fabs((cell.story ? *cell.story : story_).lines.front().y - place.y);
      if (far < least) nearest = &cell, least = far;
    }
    return nearest ? moveOf(*nearest) : 0;
  }

  void moveAnnots() {
    for (int i = 0; i < dkPageGetAnnotCount(table_.page); ++i) {
      DKDict* annot = dkPageGetAnnot(table_.page, i);
      Rect rect;
      if (!annot || !dkAnnotGetRect(annot, rect) || !rectInside(rect, table_.box)) continue;
      dkAnnotMove(annot, dkMatrixTranslation(moveAt(rectCentre(rect)), 0));
      dkTLAddDamage(story_, table_.page, rect, true);
    }
  }

  // The frame of a text is as wide as its cell.
  void fit(const Cell& cell) {
    DKTLStory& story = *cell.story;
    const auto [left, right] = table_.GetRoom(cell, edges_);
    Rect& box = story.galleys.front().box;
    box.left = left + (cell.side == Side::Left ? cell.off : 0);
    box.right = right + (cell.side == Side::Right ? cell.off : 0);
    dkTLStoreLayout(story, true);
  }

  static constexpr double kOnEdge = 1.2;  // points
  DKTLStory& story_;
  VNKSharedTable& table_;
  std::vector<double> edges_;
  std::unordered_map<const DKVisual*, Point> moved_;
};

}  // namespace

namespace {

// The frame of the edited text gets the width of its cell, and a single line stands at its side of that.
int fitOwn(DKTLStory& story, const VNKSharedTable& table) {
  const Cell& own = table.cells[table.own];
  const auto [left, right] = table.GetRoom(own, table.edges);
  Rect box = story.galleys.front().box;
  box.left = left + (own.side == Side::Left ? own.off : 0);
  box.right = right + (own.side == Side::Right ? own.off : 0);
  if (const int error = dkTLGalleyResize(story, 0, box)) return error;
  if (story.lines.size() > 1 || own.side == Side::Left) return 0;
  DKTLLine& line = story.lines.front();
  line.x += placeOf(own.side, box.left, box.right) - placeOf(own.side, line.x, line.x + line.width);
  line.flags |= DKTL_LINE_MOVED;
  return 0;
}

// Of the text that was edited last: each key asks again.
struct LastTable {
  std::weak_ptr<const void> by, life;  ///< of the story and of the page's objects
  std::uint32_t changeCount = 0;       ///< of the page behind the last edit
  std::shared_ptr<VNKSharedTable> table;
  bool breaking = false;  ///< others of its texts, which leave its columns as they are

  bool Holds(const DKTLStory& story) const {
    const DKPage* page = story.galleys.front().page;
    return by.lock() == story.life && life.lock() == page->content->life && changeCount == page->changeCount &&
           (!table || std::ranges::all_of(table->cells, [](const Cell& cell) {
             return !cell.story || dkTLStoryIsCurrent(*cell.story);
           }));
  }
};

}  // namespace

VNKSharedColumns::VNKSharedColumns(const DKTLStory& story) {
  const DKTLGalley& galley = story.galleys.front();
  const bool isGone = std::ranges::any_of(story.pages, [](const DKTLPageSeen& seen) { return seen.life.expired(); });
  if (isGone || story.galleys.size() > 1 || story.lines.empty() || galley.running || !isUpright(galley.turn)) return;
  page_ = galley.page;
  LastTable& last = dkDocCache<LastTable>(page_->doc);
  if (last.breaking) return;
  if (!last.Holds(story)) {
    last = {story.life, page_->content->life, page_->changeCount, nullptr};
    auto table = std::make_shared<VNKSharedTable>();
    if (!vnkPageIsMap(page_) && !vnkPageKeepsPlaces(page_) && TableReader(story, *table).Run())
      last.table = std::move(table);
  }
  table_ = last.table;
  if (table_) before_ = table_->edges;
}

VNKSharedColumns::~VNKSharedColumns() {
  if (!page_) return;
  LastTable& last = dkDocCache<LastTable>(page_->doc);
  if (!last.breaking && last.table == table_) last.changeCount = page_->changeCount;
}

int VNKSharedColumns::Share(DKTLStory& story) {
  if (!table_) return 0;
  Cell& own = table_->cells[table_->own];
  own.needs = measure(story);
  std::vector<double> edges = table_->ShareOut(table_->box.width());
  if (std::ranges::equal(edges, table_->edges, [](double a, double b) { return std::fabs(a - b) < kMoves; })) return 0;
  ColumnMover(story, *table_, std::move(edges)).Run();
  return fitOwn(story, *table_);
}

void VNKSharedColumns::TakeBack(DKTLStory& story) {
  if (table_ && table_->edges != before_) ColumnMover(story, *table_, before_).Run();
}

int VNKSharedColumns::BreakOthers(std::vector<DKTLDamage>& damage) {
  if (!table_ || table_->edges == before_) return 0;
  bool& breaking = dkDocCache<LastTable>(page_->doc).breaking;
  breaking = true;
  int error = 0;
  for (const Cell& cell : table_->cells) {
    if (error || !cell.story || !dkTLStoryIsCurrent(*cell.story)) continue;
    const auto [left, right] = table_->GetRoom(cell, table_->edges);
    const auto [leftBefore, rightBefore] = table_->GetRoom(cell, before_);
    // Where all of it has room on its lines, and had so before, nothing changes.
    if (cell.needs.most < std::min(right - left, rightBefore - leftBefore) + kSame) continue;
    std::vector<DKTLDamage> more;
    error = vnkChangeStory(
        *cell.story, [](DKTLStory& text) { return dkTLGalleyResize(text, 0, text.galleys.front().box); }, &more);
    damage.insert(damage.end(), more.begin(), more.end());
  }
  breaking = false;
  return error;
}
