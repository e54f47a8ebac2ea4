/*
 * Keeps the columns of a table in step with one of its texts while that is edited. Share puts the
 * needs of the text into the table, has the widths shared out again and brings lines, grounds,
 * annotations and the other texts to the new edges; TakeBack undoes the moves. FitOthers comes
 * after Share and lays out the other cells, with new line breaks only where these would differ.
 * The table is cached by document from one edit to the next. Where rows are taken out, VNKRowsGo
 * chooses a text that stays, and later has it laid out again to set off the same steps.
 */
#include "corvan2/flow/rows/sharedcolumns.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/rows/sharedtable.h"
#include "corvan2/flow/rows/sidemoves.h"
#include "corvan2/flow/state/pagekinds.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/tree/pagetree.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dkreflow.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/layout/dktlstore.h"
#include "dkd/visual/dkpagecontent.h"
#include "global/vnkerror.h"

namespace {

using Edges = std::vector<double>;

constexpr double kOnEdge = kVNKOnSharedEdge;

// Brings the columns of a table to other places.
class ColumnMover {
 public:
  ColumnMover(DKTLStory& story, VNKSharedTable& table, Edges edges)
      : story_(story), table_(table), edges_(std::move(edges)) {}

  // The edges of the table stay the old ones until all pages are done, as each move is the
  // difference between `edges_` and them.
  void Run() {
    for (const VNKSharedTable::OnPage& each : table_.pages) movePage(each);
    table_.edges = edges_;
    table_.box.left = edges_.front();
    table_.box.right = edges_.back();
  }

 private:
  void movePage(const VNKSharedTable::OnPage& at) {
    VNKSideMoves moves(story_, at.page);
    // Of a drawing around the table only the points left of its middle move, as far as the first
    // edge does; its right half stays.
    for (const VNKDrawn& each : vnkPageFindDrawn(at.page))
      if (table_.drawn.contains(each.visual))
        moveDrawn(each, at.page, moves);
      else if (table_.around.contains(each.visual))
        moves.Reshape(each.visual,
                      [&, middle = rectCentre(each.box).x](double x) { return x < middle ? moveOfEdge(0) : 0; });
    moves.MoveAnnots({at.top, table_.box.left, at.bottom, table_.box.right},
                     [&](Point place) { return moveAt(place, at.page); });
    // A cell without a story is that of the edited text. It is left out here, since Share gives
    // this text its frame.
    for (const VNKSharedCell& cell : table_.cells)
      if (cell.story && cell.page == at.page) moves.MoveText(*cell.story, moveOf(cell));
    moves.Tell();
  }

  double moveOf(const VNKSharedCell& cell) const {
    const auto [left, right] = table_.GetRoom(cell, edges_);
    const auto [leftNow, rightNow] = table_.GetRoom(cell, table_.edges);
    return vnkSideOf(cell.side, left, right) - vnkSideOf(cell.side, leftNow, rightNow);
  }

  // Lines and grounds go with the edges on which they stand, and what lies in a cell with its text.
  void moveDrawn(const VNKDrawn& drawn, const DKPage* page, VNKSideMoves& moves) {
    const bool upright = drawn.box.width() < kVNKRuleThin && drawn.box.height() > kVNKRuleThin;
    const double middle = rectCentre(drawn.box).x;
    // A thin upright line is looked up by its middle for both sides, so it moves as a whole and
    // keeps its thickness. A path whose ends stand on different edges, or with only one end on
    // any, is reshaped point by point. What stands on no edge goes with the nearest cell.
    const int left = edgeAt(upright ? middle : drawn.box.left), right = edgeAt(upright ? middle : drawn.box.right);
    if (drawn.visual->kind == DKVisualKind::Path && left != right)
      moves.Reshape(drawn.visual, [this](double x) { return moveBetween(x); });
    else
      moves.Move(drawn.visual, left >= 0 ? moveOfEdge(left) : moveAt(rectCentre(drawn.box), page));
  }
  int edgeAt(double x) const {
    // Both lists need the same number of edges in the same order, as one index serves for the two.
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
    // Points between two edges move in proportion: with edges at 100 and 200 that move by 0 and
    // 20, a point at 150 moves by 10. Points outside the table stay. The edges must ascend, which
    // also keeps the divisor above zero.
    const auto behind = static_cast<std::size_t>(std::ranges::upper_bound(now, x) - now.begin());
    if (behind == 0 || behind == now.size()) return 0;
    const double part = (x - now[behind - 1]) / (now[behind] - now[behind - 1]);
    return std::lerp(moveOfEdge(static_cast<int>(behind) - 1), moveOfEdge(static_cast<int>(behind)), part);
  }
  // Of something in a cell.
  double moveAt(Point place, const DKPage* page) const {
    const VNKSharedCell* nearest = nullptr;
    double least = HUGE_VAL;
    for (const VNKSharedCell& cell : table_.cells) {
      if (cell.page != page || place.x < table_.edges[static_cast<std::size_t>(cell.first)] ||
          place.x > table_.edges[static_cast<std::size_t>(cell.end)])
        continue;
      // Of the cells over the place, the one whose first baseline is nearest in height counts.
      const double far = std::fabs((cell.story ? *cell.story : story_).lines.front().y - place.y);
      if (far < least) nearest = &cell, least = far;
    }
    return nearest ? moveOf(*nearest) : 0;
  }

  DKTLStory& story_;
  VNKSharedTable& table_;
  Edges edges_;
};

// Of a cell. Text keeps to its side, with the indents that it has at the left, and what has just room doesn't break.
Rect findFrame(const VNKSharedTable& table, const VNKSharedCell& cell, const Rect& now) {
  constexpr double kSpare = 0.25;  // points
  const auto [left, right] = table.GetRoom(cell, table.edges);
  Rect frame = now;
  if (cell.side != VNKSide::Left) frame.left = left - kSpare;
  // Where the text keeps to neither side, both ends get the same spare, so its middle stays: room
  // from 100 to 200 becomes 99.75 to 200.25. A left one keeps the left end of `now`, to which
  // Share has to add the move of its column.
  frame.right = cell.side == VNKSide::Right ? right + cell.off : right + kSpare;
  return frame;
}

// Whether its lines would begin with other words in a frame of this width. A browser takes all that have room.
bool breaksElsewhere(const DKTLStory& story, double width) {
  constexpr double kSpare = 0.1;  // points
  constexpr std::uint16_t kBlank = DKTL_GAP | DKTL_BLANK, kEnd = DKTL_PARA_END | DKTL_LINE_BREAK;
  std::vector<std::uint32_t> begins{0};
  double line = 0, word = 0;
  std::uint32_t begin = 0;  // of the word
  for (std::uint32_t i = 0; i < story.chars.size(); ++i) {
    const DKTLChar& c = story.chars[i];
    if (!(c.flags & (kEnd | DKTL_SOFT_HYPHEN))) (c.flags & kBlank ? line : word) += dkTLCharWidth(story, c);
    if (!(c.flags & (kBlank | kEnd | DKTL_MAY_END))) continue;
    // The blank behind a word may hang over the end. In a width of 50, a line of 30 with a word of
    // 22 and a blank of 3 comes to 33 + 22 - 3 = 52, so the word begins a new line, which then is
    // 25 long.
    if (word > 0 && line + word - (c.flags & kBlank ? dkTLCharWidth(story, c) : 0) > width + kSpare && line > 0) {
      begins.push_back(begin);
      line = c.flags & kBlank ? dkTLCharWidth(story, c) : 0;
    }
    line += std::exchange(word, 0);
    begin = i + 1;
    // A line end that is the last character begins no further line.
    if (c.flags & kEnd && i + 1 < story.chars.size()) begins.push_back(i + 1), line = 0;
  }
  // A first word that is too wide by itself adds its own begin once more, because the blank behind
  // it already counts as `line`. Without this step such a text would always seem to break
  // elsewhere.
  begins.erase(std::ranges::unique(begins).begin(), begins.end());
  return !std::ranges::equal(story.lines, begins, {}, &DKTLLine::first);
}

// Of the text that was edited last: each key asks again.
struct LastTable {
  std::weak_ptr<const void> by, life;  ///< of the story and of the page's objects
  std::uint32_t changeCount = 0;       ///< of the page behind the last edit
  std::shared_ptr<VNKSharedTable> table;
  std::shared_ptr<const VNKSharedTable> seen = {};  ///< though it may not be shared
  bool breaking = false;                            ///< others of its texts, which leave its columns as they are

  // No table is an answer too: it holds until the page changes otherwise, so that a text outside
  // of shared tables isn't searched for again at each key.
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
  if (isGone || story.onlyWithRoom || story.galleys.size() > 1 || story.lines.empty() || galley.running ||
      !dkMatrixIsIdentity(galley.turn))
    return;
  page_ = galley.page;
  LastTable& last = dkDocCache<LastTable>(page_->doc);
  // Set while fitOthers changes the text of another cell. An edit that begins then gets no table,
  // so its Share returns at once and the columns stay.
  given_ = last.breaking;
  if (given_) return;
  if (!last.Holds(story)) {
    // The table seen before is kept through the reset and handed to the search, even where it
    // wasn't shared.
    last = {story.life, page_->content->life, page_->changeCount, nullptr, last.seen};
    if (!vnkPageIsMap(page_) && !vnkPageKeepsPlaces(page_)) {
      const std::shared_ptr<VNKSharedTable> found = vnkStoryFindSharedTable(story, last.seen.get());
      last.seen = found;
      if (found && found->shared) last.table = found;
    }
  }
  table_ = last.table;
  if (table_) before_ = table_->edges, given_ = true;
}

VNKSharedColumns::~VNKSharedColumns() {
  if (!page_) return;
  LastTable& last = dkDocCache<LastTable>(page_->doc);
  // Takes over the count as it is behind this edit; otherwise Holds would fail at the next key
  // because of the edit itself.
  if (!last.breaking && last.table == table_) last.changeCount = page_->changeCount;
}

int VNKSharedColumns::Share(DKTLStory& story) {
  if (!table_) return 0;
  table_->GetOwn().needs = vnkStoryGetNeeds(story);
  Edges edges = table_->ShareOut();
  // A copy, since Run replaces the edges of the table, and the old ones are needed below for the
  // move of the frame.
  const Edges now = table_->edges;
  if (!std::ranges::equal(edges, now, [](double a, double b) { return std::fabs(a - b) < 0.01; }))
    ColumnMover(story, *table_, std::move(edges)).Run();
  const VNKSharedCell& own = table_->GetOwn();
  // The box is still the one from before the move. If the left end of the room goes from 100 to
  // 112, a left text gets 12 added and keeps its indent.
  Rect frame = findFrame(*table_, own, story.galleys.front().box);
  if (own.side == VNKSide::Left)
    frame.left += table_->GetRoom(own, table_->edges).first - table_->GetRoom(own, now).first;
  return vnkStoryFitTo(story, own.side, frame);
}

void VNKSharedColumns::TakeBack(DKTLStory& story) {
  if (table_ && table_->edges != before_) ColumnMover(story, *table_, before_).Run();
}

int VNKSharedColumns::FitOthers(DKTLStory& story, std::vector<DKTLDamage>& damage, VNKChangeStory change) {
  constexpr int kMostTimes = 20;
  if (!table_ || table_->edges == before_) return 0;
  int error = 0;
  // Another round is needed only when a change has made stories of the table outdated. The table
  // is then found anew, and the work goes on only if its edges are still the same; `before_`
  // stays, so the comparison of widths does too.
  for (int i = 0; i < kMostTimes && !error && !fitOthers(damage, change, error); ++i) {
    LastTable& last = dkDocCache<LastTable>(page_->doc);
    const std::shared_ptr<VNKSharedTable> now = vnkStoryFindSharedTable(story, table_.get());
    if (!now || !now->shared || now->edges != table_->edges) break;
    last.seen = table_ = last.table = now;
  }
  return error;
}

// False when rows have gone to other pages, and their texts are others now.
bool VNKSharedColumns::fitOthers(std::vector<DKTLDamage>& damage, VNKChangeStory change, int& error) {
  std::vector<const VNKSharedCell*> broken;
  std::vector<DKTLStory*> fitted;
  const auto frameOf = [this](const VNKSharedCell& cell) {
    return findFrame(*table_, cell, cell.story->galleys.front().box);
  };
  {
    const VNKOtherStories others(page_->doc);  // they all still hold
    for (const VNKSharedCell& cell : table_->cells) {
      if (!cell.story || !dkTLStoryIsCurrent(*cell.story)) continue;
      const auto [left, right] = table_->GetRoom(cell, table_->edges);
      const auto [leftBefore, rightBefore] = table_->GetRoom(cell, before_);
      // A text that had room for its widest need before and has it now can't break otherwise,
      // which spares measuring it. With a need of 80, rooms of 100 and 90 settle it; with 95 the
      // lines are worked out for 90.
      if (cell.needs.most > std::min(right - left, rightBefore - leftBefore) - kVNKNear &&
          breaksElsewhere(*cell.story, right - left))
        broken.push_back(&cell);
      else
        cell.story->galleys.front().box = frameOf(cell), fitted.push_back(cell.story.get());
    }
    // These keep their lines, so storing the layout is enough. It comes before the changes below,
    // which may send rows to other pages and outdate the stories.
    for (DKTLStory* story : fitted) dkTLStoreLayout(*story, true);
  }
  bool& breaking = dkDocCache<LastTable>(page_->doc).breaking;
  breaking = true;
  bool all = true;
  for (const VNKSharedCell* cell : broken) {
    // The change of an earlier cell may have outdated this one. Leaving the loop still reaches the
    // line that resets `breaking`, without which no later edit in the document would get a table.
    all = dkTLStoryIsCurrent(*cell->story);
    if (error || !all) break;
    std::vector<DKTLDamage> more;
    const Rect frame = frameOf(*cell);  // rows above may have pushed it
    error = change(
        *cell->story, [&](DKTLStory& text) { return vnkStoryFitTo(text, cell->side, frame); }, &more);
    damage.insert(damage.end(), more.begin(), more.end());
  }
  breaking = false;
  return all;
}

// Has to run while the texts that go are still on the page, as the table is found through one of
// them.
VNKRowsGo::VNKRowsGo(DKPage* page, const std::unordered_set<const DKVisual*>& texts) {
  std::vector<DKTLStory*> stories;
  if (!vnkDocIsFromBrowser(page->doc)) return;
  if (vnkPageBeginEdit(page, stories)) vnkErrorClear();
  const auto goes = [&texts](const DKTLStory& story) {
    return std::ranges::any_of(dkTLGetTexts(story), [&texts](const DKText* each) { return texts.contains(each); });
  };
  const auto going = std::ranges::find_if(stories, [&](const DKTLStory* each) { return goes(*each); });
  if (going != stories.end()) table_ = vnkStoryFindSharedTable(**going, nullptr);
  if (!table_ || !table_->shared) return;
  // The last cell that fits is taken: with text, kept to the left, and not going itself. A text
  // object is remembered instead of its story, because Share collects the stories of the page
  // anew.
  for (const VNKSharedCell& cell : table_->cells)
    if (cell.story && cell.needs.most > 0 && cell.side == VNKSide::Left && !goes(*cell.story))
      page_ = cell.page, staying_ = *dkTLGetTexts(*cell.story).begin();
}

int VNKRowsGo::Share(VNKChangeStory change) const {
  std::vector<DKTLStory*> stories;
  if (!staying_) return 0;
  if (const int error = vnkPageBeginEdit(page_, stories)) return error;
  for (DKTLStory* story : stories) {
    if (!dkTLGetTexts(*story).contains(staying_)) continue;
    // With no story noted as its owner the cached table doesn't hold, so the next edit searches
    // again, with the old table as the one seen before. The change itself only lays out the whole
    // text again.
    dkDocCache<LastTable>(page_->doc) = {.by = {}, .life = {}, .table = nullptr, .seen = table_};
    return change(
        *story, [](DKTLStory& text) { return dkTLReflow(text, 0, dkTLStoryEnd(text)); }, nullptr);
  }
  return 0;
}
