#include "corvan2/flow/columns/levelcolumns.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <tuple>
#include <unordered_set>
#include <utility>

#include "corvan2/flow/state/flowtext.h"
#include "corvan2/flow/state/pagerooms.h"
#include "corvan2/page/basics/alike.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dktlstory.h"

namespace {

/// Columns beside each other that end at one height, and not for want of room. The last one has what is left, and may
/// lack a line for each of the others. Or texts that end in their own columns: one and its translation, one beside a
/// box, or several of which each has its picture or title.
struct Section {
  bool parallel = false;
  std::vector<std::size_t> level;
  std::vector<std::size_t> below;  ///< what stands under them, from a title or a text across all of them on
};

// On the page as it is now.
bool isUnder(const VNKFlowColumn& column, const VNKFlowColumn& other) {
  return column.box.top < other.box.bottom + kFlowSpare;
}

// Where they may end at most: above the notes of the page. What else stands below them goes down.
double findLowest(const VNKFlowSheet& sheet, const Section& section) {
  double lowest = section.below.empty() ? sheet.foot : sheet.paper.bottom;
  for (std::size_t i = 0; i < sheet.columns.size(); ++i)
    if (isUnder(sheet.columns[i], sheet.columns[section.level.front()]) &&
        std::ranges::find(section.below, i) == section.below.end())
      lowest = std::max(lowest, sheet.columns[i].box.top);
  return lowest;
}

// Parallel texts stand beside each other paragraph by paragraph, with white below the shorter ones. None goes on in the
// other's column.
bool hasHole(const VNKFlowColumn& column, const VNKColumnFlow& flow) {
  constexpr double kHole = 2.5;  // lines
  struct Line {
    double base, size;  // the second: 0 for a title or a picture
  };
  std::vector<Line> lines;
  for (const VNKFlowItem& item : column.items)
    if (column.Moves(item)) lines.push_back({item.text ? item.base : item.box.top, item.bold ? 0 : item.size});
  for (const VNKFlowMark& line : flow.before)
    if (std::ranges::find(column.galleys, line.galley) != column.galleys.end()) lines.push_back({line.y, line.size});
  std::ranges::sort(lines, std::greater<>(), &Line::base);
  const auto isHole = [&](const Line& above, const Line& below) {
    return below.size > 0 && vnkIsSameSize(above.size, below.size) && above.base - below.base > kHole * flow.leading;
  };
  return std::ranges::adjacent_find(lines, isHole) != lines.end();
}

// What a column begins with, but for the line that ends the section above it.
struct Head {
  double top = -HUGE_VAL, height = 0;  ///< the second: of a picture, or of the letters of a title
  bool drawn = false, title = false;
  bool IsLike(const Head& other) const {
    return (drawn || title) && drawn == other.drawn && title == other.title && vnkIsNear(top, other.top) &&
           vnkIsNear(height, other.height);
  }
};

Head findHead(const VNKFlowColumn& column, const VNKColumnFlow& flow) {
  Head head;
  for (const VNKFlowItem& item : column.items) {
    const bool rule = !item.text && item.box.height() < kFlowThin;
    if (!column.Moves(item) || item.box.top <= head.top || rule) continue;
    const bool drawn = !item.text && item.box.height() > flow.leading;
    const bool title = item.text && (item.bold || item.size > flow.size + kVNKSameSize);
    head = {item.box.top, item.text ? item.size : item.box.height(), drawn, title};
  }
  for (const VNKFlowMark& line : flow.first)
    if (std::ranges::find(column.galleys, line.galley) != column.galleys.end() &&
        line.y + kFlowUp * line.size > head.top + 1)
      head = {line.y + kFlowUp * line.size, line.size, false, line.size > flow.size + kVNKSameSize};
  return head;
}

// Whether all that stands in a column stands on one ground.
bool isBox(const VNKFlowColumn& column) {
  return std::ranges::any_of(column.items, [&column](const VNKFlowItem& ground) {
    return vnkFlowIsGround(ground) && std::ranges::all_of(column.items, [&ground](const VNKFlowItem& item) {
             return rectInsideTol(item.box, ground.box, kFlowSpare);
           });
  });
}

class SectionFinder {
 public:
  SectionFinder(const VNKFlowSheet& sheet, const VNKColumnFlow& flow) : sheet_(sheet), flow_(flow) {}

  std::vector<Section> Run() const {
    std::vector<Section> sections;
    if (flow_.row) return sections;
    std::vector<bool> known(sheet_.columns.size());
    for (std::size_t i = 0; i < sheet_.columns.size(); ++i) {
      if (!sheet_.columns[i].running || known[i]) continue;
      Section section = findBeside(i);
      for (const std::size_t each : section.level) known[each] = true;
      if (section.level.size() > 1 && isSection(section)) sections.push_back(std::move(section));
    }
    return sections;
  }

 private:
  const VNKFlowColumn& at(std::size_t i) const { return sheet_.columns[i]; }

  Section findBeside(std::size_t first) const {
    Section section;
    const Rect& own = at(first).box;
    const auto isBeside = [&own](const Rect& box) {  // one that begins where another ends may touch it
      return std::min(box.top, own.top) - std::max(box.bottom, own.bottom) > kFlowSpare;
    };
    for (std::size_t i = first; i < sheet_.columns.size(); ++i)
      if (at(i).running && (i == first || isBeside(at(i).box))) section.level.push_back(i);
    return section;
  }

  bool standsAcross(const VNKFlowColumn& column, const Section& section) const {
    return column.across ||
           std::ranges::all_of(section.level, [&](std::size_t i) { return rectOverlapX(column.box, at(i).box); });
  }

  // Then its text is no section by itself.
  bool haveOneFrame(const Section& section) const {
    return std::ranges::any_of(section.level, [&](std::size_t i) {
      return std::ranges::any_of(section.below, [&](std::size_t other) {
        return std::ranges::find_first_of(at(i).galleys, at(other).galleys) != at(i).galleys.end();
      });
    });
  }

  bool isLastPage() const {
    DKDoc* doc = sheet_.page->doc;
    return dkDocFindPage(doc, sheet_.page->ref) + 1 == dkDocGetPageCount(doc);
  }

  // Whether no text goes on from one to the other.
  bool areApart(const VNKFlowColumn& column, const VNKFlowColumn& next) const {
    return !runsOn(column) && (isBox(next) || isBox(column) || findHead(column, flow_).IsLike(findHead(next, flow_)));
  }

  // The entries of a list end without a full stop, but most of them before the edge.
  bool runsOn(const VNKFlowColumn& column) const {
    constexpr double kFull = 0.85;  // of the width
    return column.goesOn && column.lastEnd > column.box.left + kFull * column.box.width() && !endsOwnPara(column);
  }

  // Somebody may be typing a sentence at its end, which the story knows to end before the next frame.
  bool endsOwnPara(const VNKFlowColumn& column) const {
    if (column.galleys.empty()) return false;
    const std::uint32_t own = std::ranges::max(column.galleys);
    double end = HUGE_VAL;
    bool goesOn = false;
    for (const VNKFlowMark& line : flow_.before) {
      if (line.galley == own) end = std::min(end, line.y);
      if (line.galley == own + 1 && !std::exchange(goesOn, true) && !line.begins) return false;
    }
    return goesOn && std::ranges::none_of(column.items, [&](const VNKFlowItem& item) {
             return item.text && column.Moves(item) && item.base < end;
           });
  }

  // Only what stands across all of them, such as a title, may be above them and below them.
  bool isSection(Section& section) const {
    constexpr double kFar = 8;         // lines of white, below which the foot of a letterhead stands
    constexpr double kSameTop = 0.75;  // lines; pictures have some white above them
    const VNKFlowColumn& first = at(section.level.front());
    const VNKFlowColumn *above = nullptr, *below = nullptr;
    double end = HUGE_VAL;
    for (const std::size_t i : section.level) end = std::min(end, at(i).reached);
    for (std::size_t i = 0; i < sheet_.columns.size(); ++i) {
      const VNKFlowColumn& column = at(i);
      if (std::ranges::find(section.level, i) != section.level.end()) continue;
      if (isUnder(column, first) && !column.notes) {
        if (end - column.box.top > kFar * flow_.leading) continue;  // it stays
        end = std::min(end, column.reached);
        section.below.push_back(i);
        if (!below || column.box.top > below->box.top) below = &column;
      } else if (column.running && (!above || column.box.bottom < above->box.bottom)) {
        above = &column;
      }
    }
    if ((above && !standsAcross(*above, section)) || (below && !standsAcross(*below, section))) return false;
    if (below && haveOneFrame(section)) return false;
    section.parallel = std::ranges::adjacent_find(section.level, [&](std::size_t i, std::size_t next) {
                         return !at(i).speech.IsUnlike(at(next).speech) && !areApart(at(i), at(next));
                       }) == section.level.end();
    if (section.parallel)
      return below && std::fabs(first.box.top - at(section.level.back()).box.top) < flow_.leading / 2;
    if (below && runsOn(at(section.level.back()))) return false;
    const double lowest = findLowest(sheet_, section);
    const auto haveBelow = [&](double lines) {
      return std::ranges::all_of(section.level,
                                 [&](std::size_t i) { return at(i).reached - lowest > lines * flow_.leading; });
    };
    constexpr double kTwoLines = 2.5;  // with the white above a paragraph, which would have begun there
    constexpr double kMuch = 5;
    // In lines: between their ends, and below them. On the last page a sentence that runs from one to the next tells
    // that they are one text, and so does much room below them. Lines that stay together make some of them longer.
    const bool last = isLastPage(), sure = last && runsOn(first);
    const double apart = sure || (last && !below && haveBelow(kMuch)) ? kTwoLines : 1.2;
    const double room = sure ? 1.5 : last ? kTwoLines : 3;
    if (!below && !haveBelow(room)) return false;
    return std::ranges::all_of(section.level, [&](std::size_t i) {
      const VNKFlowColumn& column = at(i);
      const double lower = (first.reached - column.reached) / flow_.leading;
      const double shorter = i == section.level.back() ? apart * static_cast<double>(section.level.size() - 1) : apart;
      return std::fabs(column.box.top - first.box.top) < kSameTop * flow_.leading &&
             std::fabs(column.box.width() - first.box.width()) < kFlowSameColumn * first.box.width() && lower < apart &&
             lower > -shorter && column.foot < -1e8 && !column.speech.IsUnlike(first.speech) && !hasHole(column, flow_);
    });
  }

  const VNKFlowSheet& sheet_;
  const VNKColumnFlow& flow_;
};

// Lets columns end elsewhere while room is looked for, and text neither leave their section nor come back to it.
class Ends {
 public:
  Ends(VNKColumnFlow& flow, std::size_t sheet, Section section)
      : number(sheet), section_(std::move(section)), flow_(flow) {
    for (const std::size_t i : section_.level) before_.emplace_back(at(i).bottom, at(i).filled);
    if (!section_.below.empty()) Open();
  }
  ~Ends() { Close(); }
  Ends(const Ends&) = delete;
  Ends& operator=(const Ends&) = delete;

  /// They have all the room of their page.
  void Open() {
    Close();
    for (const std::size_t i : section_.level) at(i).filled = at(i).strict = true;
    for (const std::size_t i : section_.below)
      if (!std::exchange(at(i).isLoose, true) &&
          std::ranges::count(at(i).items, VNKFlowPlaced::Head, &VNKFlowItem::placed) == 0)
        loose_.push_back(i);
    at(section_.level.back()).closed = true;
    if (section_.parallel)
      for (const std::size_t i : section_.level) at(i).closed = true;
    SetBottom(findLowest(flow_.sheets[number], section_));
    open_ = true;
  }
  /// They end as the page has them.
  void Close() {
    if (!std::exchange(open_, false)) return;
    lower(0);
    for (const std::size_t i : std::exchange(loose_, {})) at(i).isLoose = false;
    for (std::size_t i = 0; i < section_.level.size(); ++i) {
      VNKFlowColumn& column = at(section_.level[i]);
      std::tie(column.bottom, column.filled) = before_[i];
      if (!section_.below.empty()) column.bottom -= column.lowered;  // with the end of a section above
      column.strict = column.closed = false;
    }
  }
  bool IsOpen() const { return open_; }
  void SetBottom(double bottom) {
    for (const std::size_t i : section_.level) at(i).bottom = bottom;
  }
  /// What stands below them follows their end.
  void SetEnd(double end) { lower(findFirstEnd() - end); }
  bool EndAsAtFirst(double end) const {  // or no text has come there
    return end == HUGE_VAL || std::fabs(findFirstEnd() - end) < kFlowSpare;
  }
  const Section& Get() const { return section_; }
  const VNKFlowColumn& GetColumn(std::size_t i) const { return at(i); }

  const std::size_t number;  ///< of the sheet

 private:
  VNKFlowColumn& at(std::size_t i) const { return flow_.sheets[number].columns[i]; }
  double findFirstEnd() const {
    double first = HUGE_VAL;
    for (const std::size_t i : section_.level) first = std::min(first, at(i).reached - at(i).lowered);
    return first;
  }
  void lower(double by) {
    const double more = by - std::exchange(lowered_, by);
    for (const std::size_t i : section_.below) {
      VNKFlowColumn& column = at(i);
      column.lowered += more;
      if (std::ranges::none_of(section_.below, [&](std::size_t other) { return isUnder(at(other), column); })) continue;
      column.bottom -= more;
      column.floor -= more;
    }
  }

  const Section section_;
  VNKColumnFlow& flow_;
  std::vector<std::pair<double, bool>> before_;
  std::vector<std::size_t> loose_;  ///< columns that are so only meanwhile
  double lowered_ = 0;
  bool open_ = false;
};

// Whether what belongs to a column ends where it did before earlier sessions have moved anything.
bool endsAsAtFirst(const DKTLStory& story, const VNKFlowColumn& column) {
  double end = HUGE_VAL;
  for (const VNKFlowItem& item : column.items)
    if (column.Moves(item)) end = std::min(end, item.box.bottom - item.down - item.longer.all());
  for (const DKTLLine& line : story.lines)
    if (std::ranges::find(column.galleys, line.galley) != column.galleys.end())
      end = std::min(end, line.y - kFlowDown * line.size);
  return std::fabs(end - column.reached) < kFlowSpare;
}

// Whether the same lines stand in them as at first, as far as their number tells.
bool holdsAsMany(const DKTLStory& story, const Ends& ends, const VNKFlowRoom& room) {
  const VNKColumnFlow& flow = *story.flow;
  std::ptrdiff_t before = 0, now = 0, own = 0;
  std::unordered_set<std::uint32_t> galleys;
  for (const std::size_t i : ends.Get().level) {
    const VNKFlowColumn& column = flow.sheets[ends.number].columns[i];
    const auto rows = room.rows.find({ends.number, i});
    if (rows == room.rows.end()) return true;  // text hasn't come there
    if (flow.sheets[ends.number].brought && !endsAsAtFirst(story, column)) return false;
    const auto isText = [&column](const VNKFlowItem& item) { return item.text && column.Moves(item); };
    before += std::ranges::count_if(column.items, isText);
    now += std::ranges::count_if(rows->second, &VNKFlowRow::text);
    galleys.insert(column.galleys.begin(), column.galleys.end());
  }
  for (const auto& [galley, lines] : flow.lines)
    if (galleys.contains(galley)) own += lines;
  return now == before + own && std::ranges::count_if(story.lines, [&galleys](const DKTLLine& line) {
                                  return galleys.contains(line.galley);
                                }) == own;
}

// Where the first of them begins, how high they are on average, and where the longest one ends.
struct Filled {
  double top = -HUGE_VAL, height = 0, end = HUGE_VAL;
};
Filled findFilled(const Ends& ends, const VNKFlowRoom& room) {
  Filled filled;
  for (const std::size_t i : ends.Get().level) {
    const auto rows = room.rows.find({ends.number, i});
    if (rows == room.rows.end() || rows->second.empty()) continue;
    const std::vector<VNKFlowBand> bands = vnkFlowFindBands(rows->second);
    const double top = bands.front().box.top, end = bands.back().lowest;
    filled.height += (top - end) / static_cast<double>(ends.Get().level.size());
    filled.top = std::max(filled.top, top);
    filled.end = std::min(filled.end, end);
  }
  return filled;
}

// Where they begin on average: a picture that stays at the head of one leaves less of it.
double findMeanTop(const Ends& ends, const VNKFlowRoom& room) {
  double sum = 0;
  for (const std::size_t i : ends.Get().level) {
    const auto rows = room.rows.find({ends.number, i});
    const bool isEmpty = rows == room.rows.end() || rows->second.empty();
    sum += isEmpty ? ends.GetColumn(i).box.top : vnkFlowFindBands(rows->second).front().box.top;
  }
  return sum / static_cast<double>(ends.Get().level.size());
}

// Whether a text above them has pushed them down.
bool arePushed(const VNKColumnFlow& flow, const Ends& ends, const Filled& filled) {
  const VNKFlowColumn& first = flow.sheets[ends.number].columns[ends.Get().level.front()];
  return first.box.top - first.lowered - filled.top > kFlowSpare;
}

// All sections of the pages that text has come to: each may grow, and those where nothing has changed stay as they are.
class Levels {
 public:
  Levels(DKTLStory& story, const VNKFlowWays& ways, VNKFlowRoom& room) : story_(story), ways_(ways), room_(room) {}

  bool Find() {
    bool found = findRoom(ways_), closed = false;
    for (std::size_t i = 0; i < sections_.size(); ++i) {
      Ends& ends = sections_[i];
      if (found && (ends.number >= ways_.staying || isAsAtFirst(ends))) {
        closed |= ends.IsOpen();
        ends.Close();
        continue;
      }
      found = makeLevel(ends);
      if (found) continue;
      if (ends.Get().parallel && !ways_.adds) return false;  // before any of it goes on below another title
      ends.Close();
      found = findRoom(ways_);
    }
    return closed ? findRoom(ways_) : found;
  }

 private:
  // Pages are read when text comes to them.
  bool findRoom(const VNKFlowWays& ways) {
    VNKColumnFlow& flow = *story_.flow;
    for (;;) {
      for (; known_ < flow.sheets.size(); ++known_)
        for (Section& section : SectionFinder(flow.sheets[known_], flow).Run())
          sections_.emplace_back(flow, known_, std::move(section));
      const bool found = vnkFlowFindRoom(story_, ways, room_);
      if (known_ == flow.sheets.size()) return found;
    }
  }

  bool isAsAtFirst(const Ends& ends) const {
    const Filled filled = findFilled(ends, room_);
    return ends.Get().parallel ? ends.EndAsAtFirst(filled.end)
                               : holdsAsMany(story_, ends, room_) && !arePushed(*story_.flow, ends, filled);
  }

  // On the last page no white gives way.
  VNKFlowWays ofPage() const { return {.staying = ways_.staying}; }

  // The shortest columns that have room for all of it.
  bool makeLevel(Ends& ends) {
    constexpr int kMostSteps = 16;  // for white between paragraphs and for lines that stay together
    constexpr int kFewSteps = 3;    // behind which it is asked whether the last one has room at all
    constexpr double kStep = 0.25;  // lines
    const bool last = ends.Get().below.empty();
    const double top = findMeanTop(ends, room_);  // before all of it may go to the first one
    ends.Open();
    if (!findRoom(ofPage())) return false;
    const Filled filled = findFilled(ends, room_);
    if (ends.Get().parallel) return ends.SetEnd(filled.end), findRoom(ways_);
    const auto endAt = [&](double end) {
      ends.SetBottom(end);
      if (!last) ends.SetEnd(end);
      return findRoom(last ? ofPage() : ways_);
    };
    const auto hasRoomAt = [&](int step) { return endAt(top - filled.height - step * kStep * story_.flow->leading); };
    for (int i = 0; i < kMostSteps; ++i) {
      if (i == kFewSteps && !hasRoomAt(kMostSteps - 1)) return false;
      if (hasRoomAt(i)) return endAt(findFilled(ends, room_).end);  // the first ones may end there, too
    }
    return false;
  }

  DKTLStory& story_;
  const VNKFlowWays& ways_;
  VNKFlowRoom& room_;
  std::deque<Ends> sections_;  ///< from top to bottom
  std::size_t known_ = 0;      ///< so many pages have told theirs
};

}  // namespace

bool vnkFlowFindLevelRoom(DKTLStory& story, const VNKFlowWays& ways, VNKFlowRoom& room) {
  return Levels(story, ways, room).Find();
}
