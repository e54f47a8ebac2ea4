#include "corvan2/flow/rows/rowgrowth.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <limits>
#include <map>
#include <memory>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "corvan2/flow/rows/besiderow.h"
#include "corvan2/flow/rows/closedrow.h"
#include "corvan2/flow/rows/pagefooter.h"
#include "corvan2/flow/rows/rowlook.h"
#include "corvan2/flow/state/knownstories.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/listsbeside.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/lines/storedgalleys.h"
#include "corvan2/page/readpage.h"
#include "corvan2/page/sheet/lookaround.h"
#include "corvan2/page/sheet/watermarks.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpathshape.h"
#include "dkd/visual/dktreeedit.h"
#include "global/ichartype.h"

namespace {

constexpr double kNear = 3;       // points between lines that are one
constexpr double kAround = 4;     // points between the last text and the lines below it
constexpr double kAsTight = 0.3;  // ems of white in a row beyond the least of the table
constexpr double kFar = 30;       // points of white above what stands by itself
constexpr double kApart = 8;      // and those that it keeps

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
      const int cell = vnkTurnIsUpright(turn) ? vnkGridFindCell(grid, dkPointTransform(place, turn)) : -1;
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
    row_.text = vnkStoryGetFoot(story_);
    own_ = dkTLGetTexts(story_);
    const VNKSurroundings around = vnkPageLookAround(*reading_, kPagesAround);
    watermarks_ = vnkPageFindWatermarks(*reading_, around.size);
    findWhite();
    rules_ = vnkPageFindRules(page_);
    findLines();
    row_.footer = vnkPageFindFooter(*reading_, watermarks_, row_.first);
    findReach();
    findObjects(dkPageGetContent(page_)->root);
    growCardsBeside();
    findDots();
    findSides();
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
      return box.height() < kVNKRuleThin && above > -kVNKOnEdge && above <= kNear && rectOverlapX(box, row);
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

  // The table may stand on one of several cards that are as high as each other: what is below it is below all of them.
  void findCardsBeside() {
    constexpr double kHigh = 24;  // points; lower grounds are those of a word or a row
    const std::vector<VNKDrawn> drawn = vnkPageFindDrawn(page_, kHigh);
    const Rect table = boxOf(*grid_);
    for (const VNKDrawn& card : drawn) {
      if (!rectInside(table, card.box)) continue;
      for (const VNKDrawn& other : drawn) {
        const bool apart = other.box.left > card.box.right + kNear || other.box.right < card.box.left - kNear;
        if (!apart || other.visual->kind != DKVisualKind::Path || !vnkIsNear(other.box.top, card.box.top) ||
            !vnkIsNear(other.box.bottom, card.box.bottom))
          continue;
        cardsBeside_.emplace_back(card.visual, other.visual);
        cardFoot_ = std::min(cardFoot_.value_or(HUGE_VAL), card.box.bottom);
        left_ = std::min(left_, other.box.left);
        right_ = std::max(right_, other.box.right);
      }
    }
  }
  void growCardsBeside() {
    const auto grows = [this](const DKVisual* each) {
      return std::ranges::find(row_.across, each) != row_.across.end();
    };
    for (const auto& [card, other] : cardsBeside_)
      if (grows(card) && !grows(other)) row_.across.push_back(other);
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
    // The columns of a table that lines part are no lists beside each other, however much white is between them.
    one_ = grid_->ruled && std::ranges::any_of(reading_->lines, [this](const VNKLine& line) {
             const DKTLLine& own = story_.lines.front();
             const Rect box = boxOf(line);
             return rectHasPoint(around_, rectCentre(box)) && lists_.AreApart({own.x, own.y}, box);
           });
    if (grid_->stored) {
      const Rect table = boxOf(*grid_);
      underTexts_ = table.height();
      for (const VNKLine& line : reading_->lines)
        if (rectHasPoint(table, rectCentre(boxOf(line))))
          underTexts_ = std::clamp(boxOf(line).bottom - table.bottom, 0.0, underTexts_);
    }
    if (!grid_->ruled) lists_.KeepOwn(lists_.Find({story_.lines.front().x, story_.lines.front().y}), row_.table);
    findBeside();
    left_ = around_.left;
    right_ = around_.right;
    findCardsBeside();
    for (bool more = true; more;) {
      more = false;
      for (const VNKGrid& grid : reading_->grids) {
        const Rect box = vnkGridGetDrawnBox(grid);
        if (&grid == grid_ || !vnkTurnIsUpright(reading_->turns[grid.turn]) || box.top > row_.first ||
            box.right < left_ || box.left > right_ || (box.left >= left_ && box.right <= right_))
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
      if (!vnkTurnIsUpright(reading_->turns[galley.turn])) continue;
      const double base = reading_->lines[galley.lines.front()].base;
      for (const std::uint32_t line : galley.lines)
        for (const std::uint32_t word : reading_->lines[line].words) bases_.emplace(reading_->words[word].text, base);
    }
    for (std::uint32_t i = 0; i < reading_->lines.size(); ++i) {
      const VNKLine& line = reading_->lines[i];
      const bool ofSheet = line.running || isWatermark(i);
      for (const std::uint32_t word : line.words)
        if (ofSheet) staying_.insert(reading_->words[word].text);
      if (ofSheet || vnkLineIsOverset(*reading_, line)) continue;
      const Rect box = boxOf(line);
      const double base = vnkTurnIsUpright(reading_->turns[line.turn]) ? line.base : box.bottom;
      if (base > row_.first || box.top < row_.footer + kVNKRounding || box.right < left_ || box.left > right_ ||
          stays(box))
        continue;
      row_.lowest = std::min(row_.lowest, box.bottom);
    }
    for (const VNKGrid& grid : reading_->grids)
      if (vnkTurnIsUpright(reading_->turns[grid.turn]) && boxOf(grid).left < right_ && boxOf(grid).right > left_)
        row_.lowest = std::min(row_.lowest, grid.box.bottom);
  }

  void findBeside() {
    if (!dkMatrixIsIdentity(reading_->turns[grid_->turn])) return;
    const Point own{story_.lines.front().x, story_.lines.front().y};
    beside_ = VNKBesideRow(*reading_, grid_->turn, vnkRowFindList(*reading_, around_, own), row_.first);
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
      if (inner && (!dkVisIsForm(inner) || holdsOwn(inner)))
        findObjects(inner);
      else if (each->kind != DKVisualKind::Mark && each->bbox.right > left_ - beside &&
               each->bbox.left < right_ + beside)
        sort(each);
      else if (each->kind == DKVisualKind::Path)
        beyond_.push_back(each);
    }
  }
  // Nor do the dots of a line; a few small squares join the sides of a table where its rows meet, and get longer.
  void findDots() {
    constexpr std::ptrdiff_t kFewest = 30;
    const auto isDot = [edge = row_.first + row_.lines](const DKVisual* each) {
      return std::max(each->bbox.width(), each->bbox.height()) < kVNKRuleThin && each->bbox.top > edge;
    };
    if (std::ranges::count_if(row_.across, isDot) < kFewest) return;
    std::ranges::copy_if(row_.across, std::back_inserter(row_.below), isDot);
    std::erase_if(row_.across, isDot);
  }
  // A box below the table may be wider than it: its other side goes along.
  void findSides() {
    constexpr double kOver = 3;  // points
    const std::size_t known = row_.below.size();
    for (DKVisual* side : beyond_) {
      const auto isOn = [side](const DKVisual* each) {
        const Rect &own = side->bbox, &box = each->bbox;
        // Browsers draw each edge by itself, where these have their own colours.
        const bool corner = own.width() < kOver && own.height() > own.width() && std::fabs(own.top - box.top) < kOver &&
                            (std::fabs(own.left - box.left) < kOver || std::fabs(own.right - box.right) < kOver);
        return each->kind == DKVisualKind::Path && (corner || rectInsideTol(own, box, kOver));
      };
      if (std::any_of(row_.below.begin(), row_.below.begin() + static_cast<std::ptrdiff_t>(known), isOn))
        row_.below.push_back(side);
    }
    // So does its lower edge, though it may be the last thing on the page.
    for (DKVisual* edge : lowest_) {
      const auto endsThere = [edge](const DKVisual* each) {
        return each->kind == DKVisualKind::Path && each->bbox.height() > kOver + edge->bbox.height() &&
               std::fabs(each->bbox.bottom - edge->bbox.bottom) < kOver && rectOverlapX(each->bbox, edge->bbox);
      };
      if (std::ranges::any_of(row_.below, endsThere)) row_.below.push_back(edge);
    }
  }
  bool stays(const Rect& box) const { return beside_.Stays(box) && (!cardFoot_ || box.top > *cardFoot_ + kVNKNear); }
  bool areApart(const DKTLLine& own, const Rect& box) const {
    return stays(box) || (!one_ && lists_.AreApart({own.x, own.y}, box));
  }
  void sort(DKVisual* each) {
    // That of a path has room for the corners of thick lines, and that of a form may be larger than all it shows.
    Rect box = each->bbox;
    if (each->kind == DKVisualKind::Path)
      box = dkPathGetBounds(static_cast<const DKPathObject*>(each)->path);
    else if (each->kind != DKVisualKind::Text && !vnkGetSeenBox(page_, each, box))
      box = each->bbox;
    const DKTLLine& own = story_.lines.front();
    if ((box.top + box.bottom) / 2 < row_.footer + kVNKRounding || areApart(own, box)) return;
    if (each->kind == DKVisualKind::Text) {
      const auto* text = static_cast<const DKText*>(each);
      if (own_.contains(text) || staying_.contains(text)) return;
      const auto known = bases_.find(text);
      const double base = known == bases_.end() ? text->matrix.f : known->second;
      if (base < row_.first)
        row_.below.push_back(each);
      else if (base < row_.text && rectHasPoint(cellBox_, {(box.left + box.right) / 2, base}))
        row_.inCell.push_back(each);
      return;
    }
    if ((each->kind == DKVisualKind::Path || vnkIsThinImage(each)) &&
        (rectInsideTol(box, around_, 0) || areLinesOfTables(each, box))) {
      // A thick line may stand across the edge of the row, and gets no thicker.
      const double edge = row_.first + row_.lines;
      if (box.bottom < edge)
        (vnkIsRule(box) && box.top > edge ? row_.below : row_.across).push_back(each);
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
    if (box.top < row_.first + kVNKOnEdge && (each->kind != DKVisualKind::Path || box.top > row_.lowest - kAround)) {
      row_.below.push_back(each);
      row_.lowest = std::min(row_.lowest, box.bottom);
    } else if (box.top < row_.first) {
      lowest_.push_back(each);
    }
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
      if (middle.y > row_.footer && middle.y < row_.first && middle.y > row_.lowest && middle.x > left_ &&
          middle.x < right_)
        row_.annots.push_back(annot);
    }
  }

  // What stands below a table and a text beside it stays below both. Of lists beside each other only the part of the
  // row closes up: the next titles go on beside each other, and what is below all lists keeps its white.
  void findRise() {
    const Point own{story_.lines.front().x, story_.lines.front().y};
    const double level = one_ ? -HUGE_VAL : lists_.FindLevelTitles(row_.first);
    const auto isOfNext = [level](const DKVisual* each) { return each->bbox.top <= level; };
    std::ranges::copy_if(row_.across, std::back_inserter(row_.below), isOfNext);
    std::erase_if(row_.across, isOfNext);
    if (!one_ && lists_.Find(own) > 0) row_.rises = level > -HUGE_VAL ? 0 : findRiseOfList(own);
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
                  [&](const auto& each) { return each.first.top > std::max(around_.bottom, level) + kVNKOnEdge; });
    for (const auto& [box, thing] : beneath) row_.beneath.insert(thing);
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
  // Lines between the columns of a table keep its empty rows, to be written in.
  void findClosing() {
    const double first = story_.lines.front().y, last = story_.lines.back().y;
    const Rect table = boxOf(*grid_);
    if (cell_->rowSpan > 1 || vnkRulesPart(rules_, first, table.left + kNear, table.right - kNear)) return;
    VNKClosingRow row(first, last, static_cast<double>(story_.lines.front().size));
    for (std::uint32_t i = 0; i < reading_->lines.size(); ++i) {
      const VNKLine& line = reading_->lines[i];
      const Rect box = boxOf(line);
      if (isOwn(line) || line.running || isWatermark(i) || !vnkTurnIsUpright(reading_->turns[line.turn]) ||
          box.right < left_ || box.left > right_ || row.Add(line.base))
        continue;
      if (!isMark(line)) return;
      for (const std::uint32_t word : line.words) row_.ground.push_back(reading_->words[word].text);
    }
    row_.closes = row.GetHeight();
    const auto isStripe = [&](const DKVisual* each) {
      return each->kind == DKVisualKind::Path && each->bbox.top > first && each->bbox.bottom < last &&
             each->bbox.top < first + row_.closes + kVNKOnEdge && each->bbox.bottom > last - row_.closes - kVNKOnEdge;
    };
    std::ranges::copy_if(row_.across, std::back_inserter(row_.ground), isStripe);
    // Of the lines above and below it one goes, but not what closes the table.
    const auto isLineBelow = [&](const DKVisual* each) {
      return each->bbox.height() < kVNKRuleThin && each->bbox.top < row_.first + row_.lines + kVNKOnEdge &&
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
  std::vector<std::pair<DKVisual*, DKVisual*>> cardsBeside_;  ///< that of the table, and one as high as that
  std::optional<double> cardFoot_;                            ///< of these
  const VNKListsBeside lists_{*reading_, 0};                  ///< rows of others stay
  VNKBesideRow beside_;
  std::vector<Rect> rules_;  ///< all thin lines of the page
  std::unordered_set<const DKText*> own_, staying_;
  std::vector<std::uint32_t> watermarks_;  ///< lines
  std::unordered_map<const DKText*, double> bases_;
  const std::vector<const DKVisual*> backdrops_ = vnkPageFindBackdrops(page_);
  std::vector<DKVisual*> beyond_;  ///< paths that nothing below the table reaches
  std::vector<DKVisual*> lowest_;  ///< paths below all text
  Rect around_;                    ///< the table with its outermost lines
  bool one_ = false;               ///< its columns would read as lists beside each other, but it is a table
  double underTexts_ = 0;          ///< white of a table that has no cells by its lines, above the last of these
  double left_ = 0, right_ = 0;
};

}  // namespace

double vnkStoryGetFoot(const DKTLStory& story) {
  double lowest = story.lines.front().y + static_cast<double>(story.lines.front().descent);  // perhaps none is seen
  for (const DKTLLine& line : story.lines)
    if (!(line.flags & DKTL_LINE_OVERSET)) lowest = std::min(lowest, line.y + static_cast<double>(line.descent));
  return lowest;
}

bool vnkTurnIsUpright(const DKMatrix& turn) {
  const auto same = [](double a, double b) { return std::fabs(a - b) < 1e-3; };
  return same(std::fabs(turn.a), 1) && same(turn.b, 0) && same(turn.c, 0) && same(turn.d, 1) && same(turn.e, 0) &&
         same(turn.f, 0);
}

bool vnkRowFindGrowth(const DKTLStory& story, VNKRowGrowth& row) {
  return RowReader(story, row).Run();
}
