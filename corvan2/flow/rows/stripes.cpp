#include "corvan2/flow/rows/stripes.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <utility>
#include <vector>

#include "corvan2/flow/rows/rowlook.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/readpage.h"
#include "dkd/content/dkcolour.h"
#include "dkd/document/dkpage.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpathgeom.h"
#include "dkd/visual/dkpathshape.h"
#include "dkd/visual/dktreeedit.h"

namespace {

constexpr double kOnEdge = 3;  // points
constexpr double kThin = 4;    // what is lower is a line
constexpr double kMostOfRow = 0.8;
constexpr double kNearMade = 0.4;     // times its height, around a row without text
constexpr double kLeastGround = 0.6;  // of the width of a row: names before it may have none

struct Band {
  double top, bottom;
  std::vector<DKPathObject*> boxes = {};  // its ground, with the frames of that behind it

  bool IsLike(const Band& other) const {
    if (boxes.empty() || other.boxes.empty()) return boxes.empty() == other.boxes.empty();
    return dkColourEqual(boxes.front()->gstate->fill, other.boxes.front()->gstate->fill);
  }
};

// An item with others below it may have one ground with them.
void dropEdgesOnGrounds(const std::vector<VNKDrawn>& drawn, const VNKGrid& grid, std::vector<double>& edges) {
  for (const VNKDrawn& each : drawn) {
    const Rect& box = each.box;
    if (each.visual->kind != DKVisualKind::Path || !static_cast<const DKPathObject*>(each.visual)->fill ||
        std::min(box.right, grid.box.right) - std::max(box.left, grid.box.left) < kMostOfRow * grid.box.width() ||
        2 * box.height() > grid.box.height())
      continue;
    const auto isOn = [&edges](double y) {
      return std::ranges::any_of(edges, [y](double edge) { return std::fabs(edge - y) < kOnEdge; });
    };
    if (isOn(box.top) && isOn(box.bottom))
      std::erase_if(edges, [&box](double edge) { return edge < box.top - kOnEdge && edge > box.bottom + kOnEdge; });
  }
}

// A heading may have several rows, which some of its names reach over. Above these may stand a title.
void joinHeading(const VNKGrid& grid, std::vector<double>& edges) {
  const int names = std::ranges::count(grid.cells, 0, &VNKGridCell::row) == 1 ? 2 : 1;
  int end = 1;
  for (const VNKGridCell& cell : grid.cells)
    if (cell.rowSpan > 1 && cell.row < std::max(end, names)) end = std::max(end, cell.row + cell.rowSpan);
  if (end + 1 >= std::ssize(grid.rows)) return;
  const double top = grid.rows.front(), foot = grid.rows[static_cast<std::size_t>(end)];
  std::erase_if(edges, [top, foot](double edge) { return edge < top - kOnEdge && edge > foot + kOnEdge; });
}

bool isOfGrid(const VNKPage& read, const VNKGrid& grid, const VNKLine& line) {
  return line.place.grid >= 0 && &read.grids[static_cast<std::size_t>(line.place.grid)] == &grid;
}

// What a row that was taken out has left above the next line belongs to the row above it. It is lower than most rows,
// which may be empty, too.
void dropRests(const VNKPage& read, const VNKGrid& grid, std::vector<double>& edges) {
  constexpr double kLow = 0.6;
  std::vector<double> heights;
  for (std::size_t i = 1; i < edges.size(); ++i) heights.push_back(edges[i - 1] - edges[i]);
  const auto middle = heights.begin() + std::ssize(heights) / 2;
  std::ranges::nth_element(heights, middle);
  for (std::size_t i = 2; i < edges.size();) {
    const auto isThere = [&](const VNKLine& line) {
      return isOfGrid(read, grid, line) && line.base < edges[i - 1] && line.base > edges[i];
    };
    if (edges[i - 1] - edges[i] > kLow * *middle || std::ranges::any_of(read.lines, isThere))
      ++i;
    else
      edges.erase(edges.begin() + static_cast<std::ptrdiff_t>(i) - 1);
  }
}

// Some programs draw the grounds of all rows as one path, often cell by cell: each row gets its own.
int partGrounds(DKPage* page, const VNKGrid& grid) {
  for (const VNKDrawn& each : vnkPageFindDrawn(page)) {
    if (each.visual->kind != DKVisualKind::Path || !rectOverlapX(each.box, grid.box) ||
        each.box.top > grid.box.top + kOnEdge || each.box.bottom < grid.box.bottom - kOnEdge)
      continue;
    auto* path = static_cast<DKPathObject*>(each.visual);
    if (!path->fill || pathSegmentStats(path->path).curved()) continue;
    std::map<long, std::vector<Rect>, std::greater<>> rows;  // by their upper edge
    bool grounds = true;
    for (const Rect& box : dkPathComputeBBoxes(path->path)) {
      if (box.height() < 1) continue;  // of a row that was taken out
      grounds &= box.height() > kThin && box.width() > kThin;
      rows[std::lround(box.top)].push_back(box);
    }
    if (!grounds || rows.size() < 2) continue;
    for (const auto& [top, boxes] : rows) {
      std::vector<std::uint8_t> ops;
      std::vector<Point> points;
      for (const Rect& box : boxes) {
        ops.insert(ops.end(), {DKPath::Move, DKPath::Line, DKPath::Line, DKPath::Line, DKPath::Close});
        points.insert(points.end(),
                      {{box.left, box.bottom}, {box.right, box.bottom}, {box.right, box.top}, {box.left, box.top}});
      }
      DKVisual* copy = nullptr;
      if (const int error = dkVisDuplicate(page, path, copy)) return error;
      static_cast<DKPathObject*>(copy)->path = dkPathCreate(dkPageGetContent(page)->pool, ops, points);
      dkVisUpdateBounds(copy);
    }
    if (const int error = dkPageRemoveVisObject(page, path)) return error;
  }
  return 0;
}

// Some programs paint the ground of each paragraph once more, in the same colour.
void addInner(const std::vector<VNKDrawn>& drawn, Band& band) {
  const std::vector<DKPathObject*> grounds = band.boxes;
  for (const VNKDrawn& each : drawn) {
    if (each.visual->kind != DKVisualKind::Path || each.box.height() < kThin) continue;
    auto* path = static_cast<DKPathObject*>(each.visual);
    const auto isOn = [path, &each](const DKPathObject* ground) {
      return rectInsideTol(each.box, ground->bbox, kVNKNear) && dkColourEqual(path->gstate->fill, ground->gstate->fill);
    };
    if (path->fill && std::ranges::find(grounds, path) == grounds.end() && std::ranges::any_of(grounds, isOn))
      band.boxes.push_back(path);
  }
}

// Word processors fill the cells of a row in parts of one colour: behind the text, and around that. Nothing where these
// leave too much of it free.
std::vector<DKPathObject*> findParts(const std::vector<VNKDrawn>& drawn, const VNKGrid& grid, const Band& band) {
  std::vector<std::vector<DKPathObject*>> colours;
  for (const VNKDrawn& each : drawn) {
    const Rect& box = each.box;
    if (each.visual->kind != DKVisualKind::Path || !rectOverlapX(box, grid.box) || box.top > band.top + kOnEdge ||
        box.bottom < band.bottom - kOnEdge)
      continue;
    auto* path = static_cast<DKPathObject*>(each.visual);
    if (!path->fill || std::min(box.width(), box.height()) < 1) continue;
    const auto isLike = [path](const std::vector<DKPathObject*>& others) {
      return dkColourEqual(others.front()->gstate->fill, path->gstate->fill);
    };
    const auto colour = std::ranges::find_if(colours, isLike);
    (colour == colours.end() ? colours.emplace_back() : *colour).push_back(path);
  }
  for (const std::vector<DKPathObject*>& parts : colours) {
    double area = 0;
    for (const DKPathObject* part : parts) area += rectArea(part->bbox);
    if (area > kLeastGround * grid.box.width() * (band.top - band.bottom)) return parts;
  }
  return {};
}

// Without the heading.
std::vector<Band> findBands(const DKPage* page, const VNKPage& read, const VNKGrid& grid,
                            std::span<const double> made) {
  std::vector<Band> bands;
  std::vector<double> edges = grid.rows;
  edges.back() = vnkTableFindFoot(page, grid.box, edges[edges.size() - 2], edges.back());
  const std::vector<VNKDrawn> drawn = vnkPageFindDrawn(page);
  dropEdgesOnGrounds(drawn, grid, edges);
  dropRests(read, grid, edges);
  joinHeading(grid, edges);
  if (made.size() > 1) {  // the texts around an empty row don't tell where exactly it begins and ends
    const double near = std::max(kOnEdge, kNearMade * (made.front() - made.back()));
    for (const double edge : made) {
      std::erase_if(edges, [edge, near](double known) { return std::fabs(known - edge) < near; });
      edges.insert(std::ranges::upper_bound(edges, edge, std::greater()), edge);
    }
  }
  for (std::size_t i = 2; i < edges.size(); ++i)
    if (edges[i - 1] - edges[i] > kThin) bands.push_back({edges[i - 1], edges[i]});  // else a row was taken out there
  for (std::size_t i = 0; i < drawn.size(); ++i) {
    const VNKDrawn& each = drawn[i];
    if (each.visual->kind != DKVisualKind::Path || each.box.height() < kThin || !rectOverlapX(each.box, grid.box))
      continue;
    auto* path = static_cast<DKPathObject*>(each.visual);
    const auto band = std::ranges::find_if(bands, [&box = each.box](const Band& one) {
      return std::fabs(one.top - box.top) < kOnEdge && std::fabs(one.bottom - box.bottom) < kOnEdge;
    });
    if ((path->fill || vnkFramesGround(drawn, i)) && each.box.width() > kThin && band != bands.end())
      band->boxes.push_back(path);
  }
  // Single cells may have grounds for what they say.
  for (Band& band : bands) {
    double covered = 0;
    for (const DKPathObject* box : band.boxes) {
      const auto isOver = [box](const DKPathObject* other) {
        return other != box && other->bbox.width() > box->bbox.width() &&
               rectInsideTol(box->bbox, other->bbox, kVNKNear);
      };
      if (std::ranges::none_of(band.boxes, isOver)) covered += box->bbox.width();
    }
    if (covered < kLeastGround * grid.box.width()) band.boxes = findParts(drawn, grid, band);
    addInner(drawn, band);
  }
  return bands;
}

// Rows on a ground with a single text, where most have more: these name a group of rows.
std::vector<bool> findTitles(const VNKPage& read, const VNKGrid& grid, const std::vector<Band>& bands) {
  std::vector<std::set<int>> columns(bands.size());  // that have text
  for (const VNKLine& line : read.lines) {
    if (!isOfGrid(read, grid, line)) continue;
    for (std::size_t i = 0; i < bands.size(); ++i)
      if (line.base < bands[i].top && line.base > bands[i].bottom)
        columns[i].insert(vnkPageGetCell(read, line.place).column);
  }
  const auto single = [](const std::set<int>& texts) { return texts.size() == 1; };
  std::vector<bool> titles(bands.size());
  if (2 * std::ranges::count_if(columns, single) >= std::ssize(columns)) return titles;
  for (std::size_t i = 0; i < bands.size(); ++i) titles[i] = single(columns[i]) && !bands[i].boxes.empty();
  return titles;
}

struct Mending {
  std::span<const Band> rows;  // the first of them has the same ground as the row above
  const Band* other;           // a row with the ground that it is to have
};

// Titles of groups and sums have grounds of their own, which take no turns: rows do so between them.
std::optional<Mending> findMending(const std::vector<Band>& bands, const std::vector<bool>& titles) {
  constexpr int kLeastTurns = 2;
  constexpr std::size_t kNone = SIZE_MAX;
  std::vector<std::size_t> looks(bands.size(), kNone);  // the first row with the same ground
  std::map<std::pair<std::size_t, std::size_t>, int> turns;
  for (std::size_t i = 0; i < bands.size(); ++i) {
    if (titles[i]) continue;
    looks[i] = 0;
    while (looks[i] < i && (titles[looks[i]] || !bands[i].IsLike(bands[looks[i]]))) ++looks[i];
    if (i > 0 && looks[i - 1] != kNone && looks[i - 1] != looks[i]) ++turns[std::minmax({looks[i - 1], looks[i]})];
  }
  const auto usual = std::ranges::max_element(turns, {}, [](const auto& each) { return each.second; });
  if (usual == turns.end() || usual->second < kLeastTurns) return {};
  const auto [one, next] = usual->first;
  const auto isStripe = [&looks, one, next](std::size_t row) { return looks[row] == one || looks[row] == next; };
  std::size_t first = 0;
  for (std::size_t i = 1; i < bands.size(); ++i) {
    if (!isStripe(i) || looks[i] != looks[i - 1]) continue;
    if (first > 0) return {};  // then they aren't meant to take turns
    first = i;
  }
  if (first == 0) return {};
  std::size_t end = first, other = first;
  while (end < bands.size() && isStripe(end)) ++end;
  const auto isOther = [&](std::size_t row) { return isStripe(row) && looks[row] != looks[first]; };
  while (other > 0 && !isOther(other)) --other;  // the nearest one above, else below
  while (!isOther(other)) ++other;
  return Mending{std::span(bands).subspan(first, end - first), &bands[other]};
}

// The text or line of a row that is drawn first.
DKVisual* findFirstOf(DKPage* page, const VNKGrid& grid, const Band& band) {
  const DKGroup* root = dkPageGetContent(page)->root;
  for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    const Rect& box = each->bbox;
    if (!rectOverlapX(box, grid.box) || box.bottom > band.top || box.top < band.bottom) continue;
    if (each->kind == DKVisualKind::Text
            ? rectCentre(box).y < band.top && rectCentre(box).y > band.bottom
            : each->kind == DKVisualKind::Path && std::min(box.width(), box.height()) < kThin)
      return each;
  }
  return nullptr;
}

// The ground of one row, for another one. What is copied is drawn where its model is, unless that is `before`
// something.
int copyGround(DKPage* page, const Band& from, const Band& to, DKVisual* before = nullptr) {
  while (before && before->parent && before->parent->parent && !dkVisIsForm(before->parent)) before = before->parent;
  for (DKPathObject* box : from.boxes) {
    DKVisual* copy = nullptr;
    if (const int error = dkVisDuplicate(page, box, copy)) return error;
    const double down = to.top - from.top;  // also of the lower edge of a part that ends above the foot of its row
    const bool ends = std::fabs(box->bbox.bottom - from.bottom) < kOnEdge;
    vnkGroundMoveEdges(page, static_cast<DKPathObject*>(copy), down, ends ? to.bottom - from.bottom : down);
    if (!before) continue;
    if (const int error = dkVisMoveChainAfter(page, before->parent, before->prev, copy, copy)) return error;
  }
  return 0;
}

}  // namespace

int vnkPageMendStripes(DKPage* page, Point at, std::span<const double> made) {
  const std::shared_ptr<const VNKPage> read = vnkPageRead(page);
  const auto grid = std::ranges::find_if(read->grids, [&](const VNKGrid& each) {
    return dkMatrixIsIdentity(read->turns[each.turn]) && rectHasPoint(each.box, at);
  });
  if (grid == read->grids.end()) return 0;
  if (const int error = partGrounds(page, *grid)) return error;
  const std::vector<Band> bands = findBands(page, *read, *grid, made);
  const std::optional<Mending> mending = findMending(bands, findTitles(*read, *grid, bands));
  if (!mending) return 0;
  const Band &first = mending->rows.front(), &same = *(&first - 1), &other = *mending->other;
  // From above nothing can cover a text.
  DKVisual* before = &other > &first ? findFirstOf(page, *grid, first) : nullptr;
  for (const Band& band : mending->rows) {
    const bool like = band.IsLike(same);
    if (const int error = copyGround(page, like ? other : same, band, like && &band == &first ? before : nullptr))
      return error;
  }
  for (const Band& band : mending->rows)
    for (DKPathObject* box : band.boxes)
      if (const int error = dkPageRemoveVisObject(page, dkVisWithOwnClip(box))) return error;
  return 0;
}
