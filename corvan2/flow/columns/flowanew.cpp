/*
 * Breaks lines again when they go to a column of another width, and on a later edit replaces them
 * with lines counted and placed as at first. vnkFlowBreakAnew passes runs of rows to Breaker,
 * which works on a small copy of the story; its results go to the caller's deque, and the new rows
 * point into that. vnkFlowFindRuns gathers where the same characters stood at home. vnkFlowUnbreak
 * reads lists of such home lines from the notes on the pages and rebuilds the story's lines, which
 * then still have to be broken.
 */
#include "corvan2/flow/columns/flowanew.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <span>
#include <utility>

#include "corvan2/flow/state/flowstate.h"
#include "corvan2/flow/state/flowtext.h"
#include "corvan2/page/basics/alike.h"
#include "dkd/layout/dkparalines.h"
#include "dkd/layout/dktlbefore.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlshow.h"

// Shares are parts of all lines of a column. An edge with 0.6 of them that meets one with 0.3 adds
// 0.3, for no more than the smaller part can be common to both.
double vnkFlowGetShared(const VNKFlowColumn& from, const VNKFlowColumn& to, double by) {
  double same = 0;
  for (const VNKFlowEdge& a : from.begins)
    for (const VNKFlowEdge& b : to.begins)
      if (std::fabs(a.at + by - b.at) < kFlowSameLeft) same += std::min(a.share, b.share);
  return same;
}

// Where most lines begin tells little of pages that are full of lists: they have their other edges in common.
static bool sharesEdges(const VNKFlowColumn& from, const VNKFlowColumn& to) {
  constexpr double kLeast = 0.15;  // of all lines
  // Both right edges are read unchecked, so whoever calls this must have found them set. Left
  // edges in common count for nothing when the right ones differ.
  if (std::fabs(*from.right - *to.right) > kFlowSameLeft) return false;
  return vnkFlowGetShared(from, to, 0) >= kLeast;
}

// Both measures have to differ: the box, and the way from the usual left edge to the right one.
// Text from 72 to 272 is 200 wide, from 300 to 520 it is 220, so these may count as different.
// sharesEdges comes last since it needs both right edges.
bool vnkFlowHasOtherWidth(const VNKFlowColumn& from, const VNKFlowColumn& to) {
  constexpr double kSeen = 2;  // points; where most lines are items of a list, these begin farther right
  return from.right && to.right && !from.end && !to.end && std::fabs(from.box.width() - to.box.width()) > kSeen &&
         std::fabs((*from.right - from.left) - (*to.right - to.left)) > kSeen && !sharesEdges(from, to);
}

namespace {

struct Edges {
  double left, right;
};

// Keeps references only, so the story and both columns must outlive it. Run needs the right edge
// of the new column in any case, and that of the old one where the new one has no frames.
class Breaker {
 public:
  Breaker(const DKTLStory& story, const VNKFlowColumn& from, const VNKFlowColumn& to)
      : story_(story), from_(from), to_(to) {}

  /// Lines that follow each other.
  std::vector<VNKFlowAnew> Run(std::span<const VNKFlowRow> rows) const {
    const DKTLLine& line = vnkFlowGetLine(story_, rows.front());
    // The copy begins with the paragraph, not with the first row, so that the lines are broken as
    // parts of that paragraph.
    const std::uint32_t end = vnkFlowGetLine(story_, rows.back()).end,
                        start = dkTLParaStart(story_, dkTLParaOf(story_, line.first));
    const Edges edges = edgesIn(rows.front());
    DKTLStory part = partOf(start, end);
    // The new frame goes behind copies of all the others, so the numbers of those stay as they
    // are. It differs from the old frame in its edges and in having nothing around it.
    DKTLGalley& frame = part.galleys.emplace_back(story_.galleys[line.galley]);
    frame.box.left = edges.left;
    frame.box.right = edges.right;
    frame.around.clear();
    // One line stands for all that stays. With a paragraph from 100 and a first row from 140, it
    // ends at 40 in the copy, and the rows begin there.
    if (start < line.first) {  // something of its paragraph stays
      DKTLLine& above = part.lines.emplace_back();
      above.end = line.first - start;
      above.flags = DKTL_LINE_CHANGED | DKTL_LINE_FIRST;
    }
    const std::size_t kept = part.lines.size();
    for (const VNKFlowRow& row : rows) {
      DKTLLine& each = part.lines.emplace_back(vnkFlowGetLine(story_, row));
      each.first -= start;
      each.end -= start;
      // The indent is kept: a line at 62 in a frame from 50 comes to 312 in one from 300.
      each.x += edges.left - edgesOf(row).left;
      each.y = row.base;
      each.galley = static_cast<std::uint32_t>(part.galleys.size() - 1);
      each.texts.clear();
      each.flags |= DKTL_LINE_CHANGED;
    }
    dkTLBreakLines(part, kept, end - start);
    // Only lines from `kept` on are handed out, as the one for the staying text is no result.
    // Their count may differ from that of the rows. Adding `start` makes their numbers those of
    // the whole story again.
    std::vector<VNKFlowAnew> made;
    for (std::size_t i = kept; i < part.lines.size(); ++i) {
      DKTLLine& each = made.emplace_back(std::move(part.lines[i]), edges.left, edges.right).line;
      each.first += start;
      each.end += start;
      each.galley = line.galley;
    }
    return made;
  }

 private:
  // What breaking some characters needs, as if their author had none of these lines.
  DKTLStory partOf(std::uint32_t first, std::uint32_t end) const {
    DKTLStory part;
    part.chars.assign(story_.chars.begin() + first, story_.chars.begin() + end);
    part.styles = story_.styles;
    part.galleys = story_.galleys;
    part.pages = story_.pages;
    part.habits = story_.habits;
    part.patterns = story_.patterns;
    part.blanksAtEnds = story_.blanksAtEnds;
    for (std::uint32_t i = dkTLParaOf(story_, first); i < story_.paras.size(); ++i) {
      DKTLPara& para = part.paras.emplace_back(story_.paras[i]);
      // Ends count from `first` and are cut at `end`: a paragraph up to 250, in a part from 100 to
      // 230, ends at 130.
      para.end = std::min(para.end, end) - first;
      para.before = {};
      if (story_.paras[i].end >= end) break;
    }
    return part;
  }

  Edges edgesOf(const VNKFlowRow& row) const {
    // A row that was broken before no longer has the width of its frame, so the edges it was
    // broken for count.
    if (row.anew) return {row.anew->left, row.anew->right};
    const Rect& box = story_.galleys[story_.lines[row.line].galley].box;
    return {box.left, box.right};
  }
  // As far from the text of the column as they are in their own one. Frames may be wider than their text.
  Edges edgesIn(const VNKFlowRow& row) const {
    const Edges own = edgesOf(row);
    Edges edges{to_.left + own.left - from_.left, *to_.right};
    // Without frames in the new column, the text's own edges serve. A frame that reached 3 beyond
    // the old text then reaches 3 beyond the new one as well.
    if (to_.galleys.empty()) {
      if (vnkIsNear(own.right, *from_.right)) edges.right += own.right - *from_.right;
      return edges;
    }
    const Rect& box = story_.galleys[std::ranges::min(to_.galleys)].box;
    return {box.left, vnkIsNear(box.right, edges.right) ? box.right : edges.right};
  }

  const DKTLStory& story_;
  const VNKFlowColumn &from_, &to_;
};

// The line must have at least one character, as the one before its end is read.
bool endsPara(const DKTLStory& story, const DKTLLine& line) {
  return story.chars[line.end - 1].flags & DKTL_PARA_END;
}

// The rest of a paragraph that has already stood there.
std::vector<VNKFlowRow> takeRest(const DKTLStory& story, std::vector<VNKFlowRow>& there, const VNKFlowRow& last) {
  std::vector<VNKFlowRow> rest;
  // Goes from line to line by character numbers, not by place, and stops at the end of the
  // paragraph or where the next line is not in `there`. What is found leaves `there`, so it cannot
  // be placed twice.
  for (const DKTLLine* line = &vnkFlowGetLine(story, last); !endsPara(story, *line);
       line = &vnkFlowGetLine(story, rest.back())) {
    const auto next = std::ranges::find_if(
        there, [&](const VNKFlowRow& row) { return !row.item && vnkFlowGetLine(story, row).first == line->end; });
    if (next == there.end()) break;
    rest.push_back(*next);
    there.erase(next);
  }
  return rest;
}

}  // namespace

// `rows` is replaced by the new rows. Returns where the last line taken out of `there` stood, or
// nothing when none was taken. `anew` has to live as long as the rows do; as a deque it keeps its
// elements in place while it grows, so pointers to them stay good.
std::optional<double> vnkFlowBreakAnew(const DKTLStory& story, std::vector<VNKFlowRow>& rows,
                                       std::vector<VNKFlowRow>& there, const VNKFlowColumn& from,
                                       const VNKFlowColumn& to, double dx, std::deque<VNKFlowAnew>& anew) {
  const Breaker breaker(story, from, to);
  // Heights grow upwards, so the greatest base is the top line.
  std::ranges::stable_sort(rows, std::greater<>(), [](const VNKFlowRow& row) { return row.base; });
  std::vector<VNKFlowRow> result;
  std::optional<double> ended;
  double lower = 0;
  for (std::size_t i = 0; i < rows.size();) {
    // Pictures and other items are not broken, but go down as far as the text above them has
    // grown.
    if (rows[i].item) {
      result.push_back(rows[i++]);
      result.back().Move(0, -lower);
      continue;
    }
    std::vector<VNKFlowRow> run{rows[i]};
    while (++i < rows.size() && !rows[i].item &&
           vnkFlowGetLine(story, rows[i]).first == vnkFlowGetLine(story, run.back()).end)
      run.push_back(rows[i]);
    const double last = run.back().base;
    // Only the last run can go on in the new column. Its rest is lined up below it, one leading
    // apart, to be broken together with it.
    if (i == rows.size()) {
      for (VNKFlowRow& row : takeRest(story, there, run.back())) {
        ended = row.base;
        row.Move(0, run.back().base - story.flow->leading - row.base);
        run.push_back(row);
      }
    }
    for (VNKFlowAnew& made : breaker.Run(run)) {
      const VNKFlowAnew& each = anew.emplace_back(std::move(made));
      VNKFlowRow row = run.front();
      row.anew = &each;
      row.by = {};
      row.base = each.line.y;
      row.size = static_cast<double>(each.line.size);
      row.box = vnkFlowGetLineBox(row.base, each.line.x, each.line.x + each.line.width, row.size);
      row.begins = each.line.flags & DKTL_LINE_FIRST;
      row.ends = endsPara(story, each.line);
      // The line has its x in the new column already. With `dx` taken off, the row gets there when
      // it goes aside by `dx`.
      row.Move(-dx, -lower);
      result.push_back(row);
    }
    // Measured after the move, so it holds the growth of all runs so far. A run that ended at 500
    // and now ends at 476 gives 24; with fewer lines it is negative, and what follows goes up.
    lower = last - result.back().base;
  }
  rows = std::move(result);
  return ended;
}

// `homes`, the home lines and their places belong together by index. The key of each run is the
// first character of its first home line.
std::map<std::uint32_t, std::vector<VNKHomeLine>> vnkFlowFindRuns(const DKTLStory& story, const VNKFlowRoom& room,
                                                                  const std::vector<DKPage*>& homes) {
  const VNKColumnFlow& state = *story.flow;
  std::map<std::uint32_t, std::uint32_t> parts;  // of the text: where each ends
  for (const auto& [spot, rows] : room.rows)
    for (const VNKFlowRow& row : rows)
      if (row.anew) parts[row.anew->line.first] = row.anew->line.end;
  std::map<std::uint32_t, std::vector<VNKHomeLine>> runs;
  std::uint32_t end = 0;
  std::vector<VNKHomeLine>* run = nullptr;
  for (std::size_t i = 0; i < state.home.size() && !parts.empty(); ++i) {
    const DKTLLine& line = state.home[i];
    // Finds the last part that begins at or before this line. With a part from 100 to 140, a line
    // from 130 belongs to it, one from 140 does not. A line left out also ends the run, since the
    // next one no longer begins at `end`.
    const auto behind = parts.upper_bound(line.first);
    if (behind == parts.begin() || std::prev(behind)->second <= line.first) continue;
    if (!run || line.first != end) run = &runs[line.first];
    run->push_back({homes[i], {state.places[i].x, state.places[i].y}});
    end = line.end;
  }
  return runs;
}

namespace {

struct Run {
  std::size_t first, end;  ///< lines of the story
  std::vector<VNKHomeLine> lines;
};

// All or nothing: one line that fits no run gives an empty result, and then nothing is put back.
// The notes are copied once for each page, so pointers to them hold even when the page loses its
// own.
std::vector<Run> findRuns(DKTLStory& story) {
  std::vector<Run> runs;
  std::map<DKPage*, std::vector<VNKMoved>> notes;
  const VNKMoved* last = nullptr;
  for (std::size_t i = 0; i < story.lines.size(); ++i) {
    const DKTLLine& line = story.lines[i];
    DKPage* page = story.galleys[line.galley].page;
    const auto [known, fresh] = notes.try_emplace(page);
    if (fresh) known->second = vnkPageGetMoved(page);
    const VNKMoved* note = line.flags & DKTL_LINE_OVERSET ? nullptr : vnkFlowFindNote(known->second, line);
    if (!note || !note->anew) continue;
    vnkFlowGetSheet(story, page);
    if (vnkPageGetMoved(page).empty()) return {};  // other things stand there now
    // A note with home lines opens a run. The same note again, or one without such lines, only
    // makes the run longer, and only directly behind it.
    if (note != last && !note->lines.empty())
      runs.push_back({i, i + 1, note->lines});
    else if (!runs.empty() && runs.back().end == i)
      ++runs.back().end;
    else
      return {};
    last = note;
  }
  return runs;
}

// Where lines ended that were as many: where the author's did, as far as nobody has changed the text.
std::vector<std::uint32_t> findEnds(const DKTLStory& story, std::uint32_t first, std::uint32_t end, std::size_t count) {
  constexpr std::uint16_t kFirm = DKTL_PARA_END | DKTL_LINE_BREAK;
  std::vector<std::uint32_t> ends;
  for (std::uint32_t i = first; i < end; ++i) {
    // What follows an ended line and carries one of these marks still belongs to that line, so
    // that none begins with it.
    const bool ended = story.chars[i].flags & DKTL_ENDED_LINE;
    while (ended && i + 1 < end && story.chars[i + 1].flags & (kFirm | DKTL_GAP | DKTL_BLANK)) ++i;
    if (ended || i + 1 == end || story.chars[i].flags & kFirm) ends.push_back(i + 1);
  }
  // Too many: ends that nothing forces are dropped, the last ones first. Forced ones and the very
  // end stay, so more than `count` may remain.
  while (ends.size() > count) {
    const auto loose = std::find_if(ends.rbegin(), ends.rend(),
                                    [&](std::uint32_t at) { return at < end && !(story.chars[at - 1].flags & kFirm); });
    if (loose == ends.rend()) break;
    ends.erase(std::next(loose).base());
  }
  // Too few: the longest line is halved. Ends at 40 and 100 with a count of 3 give 40, 70 and 100.
  // There are never more lines than characters, so the longest always has two or more and no line
  // gets empty.
  while (ends.size() < std::min<std::size_t>(count, end - first)) {
    std::size_t longest = 0;
    std::uint32_t most = 0;
    for (std::size_t i = 0; i < ends.size(); ++i)
      if (const std::uint32_t length = ends[i] - (i ? ends[i - 1] : first); length > most) most = length, longest = i;
    ends.insert(ends.begin() + static_cast<std::ptrdiff_t>(longest), ends[longest] - most / 2);
  }
  return ends;
}

}  // namespace

// Without runs the story stays as it is and the result is empty. Otherwise `seen` keeps the lines
// as they were, and `belong` tells the home of each new line by its first character.
VNKFlowUnbroken vnkFlowUnbreak(DKTLStory& story) {
  VNKFlowUnbroken result;
  const std::vector<Run> runs = findRuns(story);
  if (runs.empty()) return result;
  for (const Run& run : runs)
    for (std::size_t i = run.first; i < run.end; ++i)
      dkTLParaTouch(story, dkTLParaOf(story, story.lines[i].first));  // they may come back
  for (const Run& run : runs)
    for (std::size_t i = run.first; i < run.end; ++i) dkTLLineTouch(story, story.lines[i]);
  result.seen = story.lines;
  std::vector<DKTLLine> lines;
  std::size_t from = 0;
  for (const Run& run : runs) {
    const auto at = [&](std::size_t i) { return result.seen.begin() + static_cast<std::ptrdiff_t>(i); };
    lines.insert(lines.end(), at(from), at(run.first));
    from = run.end;
    std::uint32_t first = result.seen[run.first].first;
    const std::uint32_t end = result.seen[run.end - 1].end;
    story.flow->breaks.emplace_back(first, end);
    VNKHomeLine home = run.lines.front();
    std::size_t number = 0;
    // Home places are given out in order. When forced ends make more lines than there were, each
    // further one stands one leading below the line before, on the same page.
    for (const std::uint32_t lineEnd : findEnds(story, first, end, run.lines.size())) {
      if (number < run.lines.size())
        home = run.lines[number++];
      else
        home.at.y -= story.flow->leading;
      DKTLLine line = result.seen[run.first];
      line.galley = result.seen[run.end - 1].galley;
      line.first = first;
      line.end = lineEnd;
      line.x = home.at.x;
      line.y = home.at.y;
      line.width = 0;  // nobody knows it before it is broken
      line.flags = DKTL_LINE_CHANGED;
      if (first == dkTLParaStart(story, dkTLParaOf(story, first))) line.flags |= DKTL_LINE_FIRST;
      result.belong[first] = home;
      first = lineEnd;
      lines.push_back(std::move(line));
    }
  }
  // The lines behind the last run follow unchanged. Only now is the list replaced, as all runs
  // count by the old one.
  lines.insert(lines.end(), result.seen.begin() + static_cast<std::ptrdiff_t>(from), result.seen.end());
  story.lines = std::move(lines);
  return result;
}
