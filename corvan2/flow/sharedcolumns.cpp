/*
 * Lets the columns of a table change their widths while the text in one of its cells is edited.
 * The constructor finds the table or takes it from a cache in the document. Share moves the column
 * edges with the drawings, annotations and texts between them, TakeBack returns them to where the
 * constructor found them, and FitOthers breaks the other cells' texts anew where their width
 * matters. The `edges` of the table are where its columns stand now. The destructor notes the
 * page's new change count, so that the next edit finds the cached table valid.
 */
#include "corvan2/flow/sharedcolumns.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "corvan2/flow/pageguard.h"
#include "corvan2/flow/pagekinds.h"
#include "corvan2/flow/sharedtable.h"
#include "corvan2/flow/sidemoves.h"
#include "corvan2/flow/stories.h"
#include "corvan2/page/rules.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dktlstore.h"
#include "dkd/visual/dkpagecontent.h"

namespace {

using Edges = std::vector<double>;

// Brings the columns of a table to other places.
class ColumnMover {
 public:
  ColumnMover(DKTLStory& story, VNKSharedTable& table, Edges edges)
      : story_(story), table_(table), edges_(std::move(edges)), moves_(story, table.page) {}

  // All moves are measured from the edges in the table, so these are replaced only when everything
  // has moved. A cell without a story is the edited one, which isn't moved here: in Share, fitOwn
  // sets its frame afterwards.
  void Run() {
    for (const VNKDrawn& each : vnkPageFindDrawn(table_.page))
      if (rectInsideTol(each.box, table_.box, kOnEdge)) moveDrawn(each);
    moves_.MoveAnnots(table_.box, [this](Point place) { return moveAt(place); });
    for (const VNKSharedCell& cell : table_.cells)
      if (cell.story) moves_.MoveText(*cell.story, moveOf(cell));
    moves_.Tell();
    table_.edges = edges_;
    table_.box.left = edges_.front();
    table_.box.right = edges_.back();
  }

 private:
  double moveOf(const VNKSharedCell& cell) const {
    const auto [left, right] = table_.GetRoom(cell, edges_);
    const auto [leftNow, rightNow] = table_.GetRoom(cell, table_.edges);
    return vnkSideOf(cell.side, left, right) - vnkSideOf(cell.side, leftNow, rightNow);
  }

  // Lines and grounds go with the edges on which they stand, and what lies in a cell with its text.
  void moveDrawn(const VNKDrawn& drawn) {
    // A path that reaches from one edge to another, or from an edge into a cell, is stretched.
    // What begins and ends at the same edge, such as an upright rule, moves with it whole, and
    // what touches none goes with the cell at its centre.
    const int left = edgeAt(drawn.box.left), right = edgeAt(drawn.box.right);
    if (drawn.visual->kind == DKVisualKind::Path && left != right)
      moves_.Reshape(drawn.visual, [this](double x) { return moveBetween(x); });
    else
      moves_.Move(drawn.visual, left >= 0 ? moveOfEdge(left) : moveAt(rectCentre(drawn.box)));
  }
  int edgeAt(double x) const {
    // One index serves both lists, so the new edges must be as many as the old ones.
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
    const Edges& now = table_.edges;
    // Between two edges the move is shared in proportion: if those at 100 and 200 move by 0 and
    // 30, a point at 150 moves by 15. Outside the table nothing moves.
    const auto behind = static_cast<std::size_t>(std::ranges::upper_bound(now, x) - now.begin());
    if (behind == 0 || behind == now.size()) return 0;
    const double part = (x - now[behind - 1]) / (now[behind] - now[behind - 1]);
    return std::lerp(moveOfEdge(static_cast<int>(behind) - 1), moveOfEdge(static_cast<int>(behind)), part);
  }
  // Of something in a cell.
  double moveAt(Point place) const {
    const VNKSharedCell* nearest = nullptr;
    double least = HUGE_VAL;
    for (const VNKSharedCell& cell : table_.cells) {
      if (place.x < table_.edges[static_cast<std::size_t>(cell.first)] ||
          place.x > table_.edges[static_cast<std::size_t>(cell.end)])
        continue;
      const double far = std::fabs((cell.story ? *cell.story : story_).lines.front().y - place.y);
      if (far < least) nearest = &cell, least = far;
    }
    return nearest ? moveOf(*nearest) : 0;
  }

  static constexpr double kOnEdge = 1.2;  // points
  DKTLStory& story_;
  VNKSharedTable& table_;
  Edges edges_;
  VNKSideMoves moves_;
};

// Of a cell. Text keeps to its side, with the indents that it has there, and what has just room doesn't break.
Rect findFrame(const VNKSharedTable& table, const VNKSharedCell& cell, const Rect& now) {
  constexpr double kSpare = 0.25;  // points
  const auto [left, right] = table.GetRoom(cell, table.edges);
  Rect frame = now;
  // In a room from 100 to 200, text at the left keeps its left edge and ends at 200.25, text at
  // the right begins at 99.75 and keeps its right edge, and centred text gets both.
  if (cell.side != VNKSide::Left) frame.left = left - kSpare;
  if (cell.side != VNKSide::Right) frame.right = right + kSpare;
  return frame;
}

// The frame of the edited text gets the width of its cell.
int fitOwn(DKTLStory& story, VNKSharedTable& table, const Edges& before) {
  const VNKSharedCell& own = table.GetOwn();
  const auto [left, right] = table.GetRoom(own, table.edges);
  Rect box = findFrame(table, own, story.galleys.front().box);
  // The table has its new edges already, but this frame still stands where it was, so its left
  // edge takes the step that the room has made.
  if (own.side == VNKSide::Left) box.left += left - table.GetRoom(own, before).first;
  if (own.side == VNKSide::Right) box.right = right + own.off;
  for (DKTLPara& para : story.paras) {
    DKTLParaProps& props = para.props;
    if (own.side == VNKSide::Left) {
      if (props.align != DKTLAlign::Justify) props.align = DKTLAlign::Left;
      continue;
    }
    props.align = own.side == VNKSide::Right ? DKTLAlign::Right : DKTLAlign::Centre;
    props.start = props.first = props.end = 0;
  }
  return dkTLGalleyResize(story, 0, box);
}

// Of the text that was edited last: each key asks again.
struct LastTable {
  std::weak_ptr<const void> by, life;  ///< of the story and of the page's objects
  std::uint32_t changeCount = 0;       ///< of the page behind the last edit
  std::shared_ptr<VNKSharedTable> table;
  bool breaking = false;  ///< others of its texts, which leave its columns as they are

  // A missing table counts as an answer too: the search isn't repeated until the story, the page's
  // objects or the change count differ.
  bool Holds(const DKTLStory& story) const {
    const DKPage* page = story.galleys.front().page;
    const auto isCurrent = [](const VNKSharedCell& cell) { return !cell.story || dkTLStoryIsCurrent(*cell.story); };
    return by.lock() == story.life && life.lock() == page->content->life && changeCount == page->changeCount &&
           (!table || std::ranges::all_of(table->cells, isCurrent));
  }
};

}  // namespace

VNKSharedColumns::VNKSharedColumns(const DKTLStory& story) {
  const DKTLGalley& galley = story.galleys.front();
  const bool isGone = std::ranges::any_of(story.pages, [](const DKTLPageSeen& seen) { return seen.life.expired(); });
  if (isGone || story.galleys.size() > 1 || story.lines.empty() || galley.running || !dkMatrixIsIdentity(galley.turn))
    return;
  page_ = galley.page;
  LastTable& last = dkDocCache<LastTable>(page_->doc);
  // An object made while FitOthers runs gets no table, or it would overwrite the cache and this
  // mark with it.
  if (last.breaking) return;
  if (!last.Holds(story)) {
    last = {story.life, page_->content->life, page_->changeCount, nullptr};
    if (!vnkPageIsMap(page_) && !vnkPageKeepsPlaces(page_)) last.table = vnkStoryFindSharedTable(story);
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
  table_->GetOwn().needs = vnkStoryGetNeeds(story);
  Edges edges = table_->ShareOut();
  // A copy, since Run overwrites the table's edges and fitOwn needs the old ones.
  const Edges now = table_->edges;
  if (std::ranges::equal(edges, now, [](double a, double b) { return std::fabs(a - b) < 0.01; })) return 0;
  ColumnMover(story, *table_, std::move(edges)).Run();
  return fitOwn(story, *table_, now);
}

void VNKSharedColumns::TakeBack(DKTLStory& story) {
  if (table_ && table_->edges != before_) ColumnMover(story, *table_, before_).Run();
}

int VNKSharedColumns::FitOthers(std::vector<DKTLDamage>& damage) {
  constexpr double kSame = 0.7;  // points
  if (!table_ || table_->edges == before_) return 0;
  bool& breaking = dkDocCache<LastTable>(page_->doc).breaking;
  breaking = true;
  int error = 0;
  for (const VNKSharedCell& cell : table_->cells) {
    // An error skips the remaining cells but doesn't return from here, so that `breaking` is
    // cleared below; left set, it would keep later edits from finding a table.
    if (error || !cell.story || !dkTLStoryIsCurrent(*cell.story)) continue;
    const auto [left, right] = table_->GetRoom(cell, table_->edges);
    const auto [leftBefore, rightBefore] = table_->GetRoom(cell, before_);
    Rect& box = cell.story->galleys.front().box;
    const Rect frame = findFrame(*table_, cell, box);
    // The smaller of both widths counts: a text that needs 80 keeps its lines when its room goes
    // from 100 to 90, but is broken again when it goes from 60 to 90, for its lines may now join.
    if (cell.needs.most < std::min(right - left, rightBefore - leftBefore) + kSame) {  // its lines stay as they are
      box = frame;
      dkTLStoreLayout(*cell.story, true);
      continue;
    }
    std::vector<DKTLDamage> more;
    error = vnkChangeStory(
        *cell.story, [&frame](DKTLStory& text) { return dkTLGalleyResize(text, 0, frame); }, &more);
    damage.insert(damage.end(), more.begin(), more.end());
  }
  breaking = false;
  return error;
}
