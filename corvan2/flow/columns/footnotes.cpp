#include "corvan2/flow/columns/footnotes.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <ranges>
#include <utility>

#include "corvan2/flow/columns/columnhead.h"
#include "corvan2/flow/columns/levelcolumns.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dktlstory.h"

namespace {

constexpr double kSameFoot = 5;  // lines: columns that end no farther above the notes end there for their sake

/// Where a sign stands, and where the text above its line ends.
struct Sign {
  VNKFlowSpot spot;
  double above;
};

struct Note {
  std::vector<VNKFlowItem*> items;  ///< from top to bottom
  Rect box;
  const DKText* sign;  ///< nullptr: it stays where it is
  VNKFlowSpot home, at;
  std::vector<VNKFlowSpot> been = {};  ///< and tried
  std::optional<Sign> found = {};
  std::optional<Sign> limit = {};  ///< there is room for its sign, but not for the note as well
  bool held = false;
};

/// What stands at the foot of a column, or of all columns of a page.
struct Foot {
  std::vector<VNKFlowItem*> rules = {};  ///< above its notes
  double above = 0;                      ///< so much white at least is above it
  double rule = 0;                       ///< how far that stands above the first one
  double top = 0, bottom = 0;            ///< at first; without any notes both are where the text may end
  double end = 0;                        ///< down to there the text had room at first
  double now = 0;                        ///< its top
  bool across = false;                   ///< below all columns of the page
  bool fixed = false;                    ///< its notes stay, and no others come
  std::vector<VNKFlowItem*> come = {};   ///< rules that have come here with their notes
  std::vector<Note*> notes = {};         ///< that stand there now
  double white = 0;                      ///< between notes
  double free = 0;                       ///< so far they may go down before the text, for pages end where they do
};

class Footnotes {
 public:
  explicit Footnotes(DKTLStory& story) : story_(story), state_(*story.flow) {}

  // Whether some have to move, for their signs stand elsewhere.
  bool Follow(const VNKFlowRoom& room) {
    readSheets();
    if (notes_.empty()) return false;
    findSigns(room);
    // One after the other, as their text comes: where the first ones stand decides about the next.
    std::vector<Note*> order;
    for (Note& note : notes_) order.push_back(&note);
    sortNotes(order);
    return std::ranges::any_of(order, [this](Note* note) { return follow(*note); });
  }

  void Place() {
    vnkFlowTakeNotesHome(state_);
    for (auto& [spot, foot] : feet_) foot.notes.clear(), foot.now = foot.top, foot.come.clear();
    for (Note& note : notes_) footAt(note.at, note).notes.push_back(&note);
    for (auto& [spot, foot] : feet_) sortNotes(foot.notes);
    for (auto& [spot, foot] : feet_)
      if (hasChanged(spot, foot)) arrange(spot, foot);
    placeRules();
  }

  // Lets notes follow the end of their text as closely as they did, where nothing keeps them at the foot of the page.
  void Settle(const VNKFlowRoom& room) {
    for (auto& [spot, foot] : feet_) {
      const auto rows = room.rows.find(spot);
      if (foot.free == 0 || foot.fixed || rows == room.rows.end() || rows->second.empty()) continue;
      const VNKFlowColumn& column = columnAt(spot);
      const double white = column.reached - column.followed - foot.top;
      const double end = vnkFlowFindBands(rows->second).back().lowest;
      const double low = foot.now == foot.top ? foot.top - foot.free : foot.now;
      const double up = std::max(end - white, low) - foot.now;
      if (std::fabs(up) < kFlowSame) continue;
      for (const Note* note : foot.notes)
        for (VNKFlowItem* item : note->items) goUp(*item, spot, up);
      if (!foot.notes.empty())  // otherwise its rules have gone with them
        for (VNKFlowItem* rule : foot.rules) goUp(*rule, spot, up);
      for (VNKFlowItem* rule : foot.come) goUp(*rule, spot, up);
    }
  }

  // Finds room while no column takes a line whose note has none there.
  bool FindRoom(const VNKFlowWays& ways, VNKFlowRoom& room) {
    std::vector<std::pair<VNKFlowColumn*, VNKFlowEnd>> before;
    for (const Note& note : notes_) {
      if (!note.limit) continue;
      VNKFlowColumn& column = columnAt(note.limit->spot);
      before.emplace_back(&column, column);
      column.reached = column.bottom;  // the white there was left for want of room for this note
      if (!note.held) continue;
      column.bottom = column.reached = std::max(column.bottom, note.limit->above);
      column.floor = std::max(column.floor, column.bottom);
      column.strict = true;
    }
    const bool found = vnkFlowFindLevelRoom(story_, ways, room);
    for (const auto& [column, end] : before | std::views::reverse) static_cast<VNKFlowEnd&>(*column) = end;
    return found;
  }

 private:
  VNKFlowColumn& columnAt(const VNKFlowSpot& spot) { return state_.sheets[spot.sheet].columns[spot.column]; }
  // In the order of the pages, whichever was read first.
  std::pair<int, std::size_t> orderOf(const VNKFlowSpot& spot) const { return {pages_[spot.sheet], spot.column}; }

  // Some were read before others, though their page stands behind.
  void sortNotes(std::vector<Note*>& notes) const {
    std::ranges::stable_sort(notes, {}, [this](const Note* note) { return orderOf(note->home); });
  }

  void goUp(VNKFlowItem& item, const VNKFlowSpot& spot, double up) {
    if (!item.followed) item.followed = {state_.sheets[spot.sheet].page, {}};
    item.followed->by.y += up;
  }
  void readSheets();
  void readFoot(const VNKFlowSpot& spot);
  bool isBelowSign(const VNKFlowItem& item, const VNKFlowColumn& column);
  bool isAcross(const VNKFlowSpot& spot, double top);
  void findSigns(const VNKFlowRoom& room);
  Note* findIntruder(const Note& note);
  bool follow(Note& note);
  std::size_t findLowest(const VNKFlowSpot& text);
  std::optional<VNKFlowSpot> footOf(const VNKFlowSpot& text, const Note& note);
  Foot& footAt(const VNKFlowSpot& spot, const Note& note);
  bool hasChanged(const VNKFlowSpot& spot, const Foot& foot) const;
  double leftOf(const VNKFlowSpot& from, const VNKFlowSpot& to);
  const VNKFlowColumn& firstColumn(const VNKFlowSpot& notes);
  void arrange(const VNKFlowSpot& spot, Foot& foot);
  void endAt(const VNKFlowSpot& spot, const Foot& foot, double up);
  void placeRules();

  DKTLStory& story_;
  VNKColumnFlow& state_;
  std::vector<int> pages_;  ///< numbers of the sheets that were read
  std::deque<Note> notes_;
  std::map<VNKFlowSpot, Foot> feet_;
  std::unordered_map<const DKVisual*, Note*> signs_;
  std::vector<Note*> bySign_;  ///< for each home of the story's characters
};

void Footnotes::readSheets() {
  const std::size_t known = notes_.size();
  for (std::size_t sheet = pages_.size(); sheet < state_.sheets.size(); ++sheet) {
    DKPage* page = state_.sheets[sheet].page;
    pages_.push_back(dkDocFindPage(page->doc, page->ref));
    for (std::size_t column = 0; column < state_.sheets[sheet].columns.size(); ++column) readFoot({sheet, column});
  }
  if (notes_.size() == known) return;
  for (Note& note : notes_)
    if (note.sign) signs_.emplace(note.sign, &note);
  bySign_.assign(story_.homes.size(), nullptr);
  for (std::size_t i = 0; i < story_.homes.size(); ++i)
    if (const auto sign = signs_.find(story_.homes[i]); sign != signs_.end()) bySign_[i] = sign->second;
}

void Footnotes::readFoot(const VNKFlowSpot& spot) {
  VNKFlowColumn& column = columnAt(spot);
  std::vector<VNKFlowItem*> items;
  for (VNKFlowItem& item : column.items)
    if (item.placed == VNKFlowPlaced::Foot) items.push_back(&item);
  if (items.empty()) return;
  std::ranges::stable_sort(items, std::greater<>(), [](const VNKFlowItem* item) { return item->box.top; });
  Foot foot;
  foot.top = items.front()->box.top;
  foot.bottom = std::ranges::min(items, {}, [](const VNKFlowItem* item) { return item->box.bottom; })->box.bottom;
  foot.fixed = !column.HasLooseNotes();
  foot.across = isAcross(spot, foot.top);
  const std::size_t first = notes_.size();
  for (VNKFlowItem* item : items) {
    if (!item->text && notes_.size() == first) {
      foot.rules.push_back(item);
    } else if (item->sign || notes_.size() == first) {
      notes_.push_back(
          {{item}, item->box, foot.across || isBelowSign(*item, column) ? item->sign : nullptr, spot, spot});
    } else {
      notes_.back().items.push_back(item);
      notes_.back().box = rectUnion(notes_.back().box, item->box);
    }
  }
  if (notes_.size() == first) return;
  foot.rule = foot.top - notes_[first].box.top;
  foot.end = column.notes ? HUGE_VAL : column.bottom;
  for (const VNKFlowColumn& above : state_.sheets[spot.sheet].columns)
    if (column.IsUnder(above)) foot.end = std::min(foot.end, above.bottom);
  foot.fixed |= foot.end == HUGE_VAL;
  if (foot.end < foot.top - kFlowSpare) foot.free = foot.bottom - state_.sheets[spot.sheet].foot;
  foot.above = std::max(foot.end + foot.free - foot.top, 0.0);
  const std::vector<VNKFlowItem*>& lines = notes_[first].items;
  if (first + 1 < notes_.size())
    foot.white = notes_[first].box.bottom - notes_[first + 1].box.top;
  else if (lines.size() > 1)
    foot.white = lines[0]->box.bottom - lines[1]->box.top;
  foot.now = foot.top;
  for (std::size_t i = first; i < notes_.size(); ++i) foot.notes.push_back(&notes_[i]);
  feet_.emplace(spot, foot);
}

// Some programs leave a note in the column where its sign stood before they had set the page, or put all notes of the
// last page into its first column. There they stay.
bool Footnotes::isBelowSign(const VNKFlowItem& item, const VNKFlowColumn& column) {
  if (!item.sign) return true;
  const std::vector<VNKFlowColumn>& columns = state_.FindSheet(item.home)->columns;
  return item.signColumn >= columns.size() || rectOverlapX(columns[item.signColumn].box, column.box);
}

// Whether all columns of the page end above the notes of one.
bool Footnotes::isAcross(const VNKFlowSpot& spot, double top) {
  const std::vector<VNKFlowColumn>& columns = state_.sheets[spot.sheet].columns;
  const VNKFlowColumn& own = columns[spot.column];
  if (own.notes) return true;
  return std::ranges::all_of(columns, [&](const VNKFlowColumn& other) {
    return &other == &own || !other.running ||
           (other.foot < -1e8 && other.reached > top - kFlowSpare && other.reached < top + kSameFoot * state_.leading);
  });
}

// Where what stands above a line ends.
double findEndAbove(const std::vector<VNKFlowRow>& rows, const VNKFlowRow& line) {
  double end = HUGE_VAL;
  for (const VNKFlowRow& row : rows)
    if (rectCentre(row.box).y > line.box.top) end = std::min(end, row.box.bottom);
  return end < HUGE_VAL ? end : line.box.top;
}

void Footnotes::findSigns(const VNKFlowRoom& room) {
  for (Note& note : notes_) note.found.reset();
  for (const auto& [spot, rows] : room.rows) {
    for (const VNKFlowRow& row : rows) {
      if (row.item) {
        for (const DKVisual* object : row.item->objects)
          if (const auto sign = signs_.find(object); sign != signs_.end())
            sign->second->found = Sign{spot, findEndAbove(rows, row)};
        continue;
      }
      const DKTLLine& line = vnkFlowGetLine(story_, row);
      for (std::uint32_t i = line.first; i < line.end; ++i) {
        const std::uint32_t home = story_.chars[i].home;
        if (home < bySign_.size() && bySign_[home]) bySign_[home]->found = Sign{spot, findEndAbove(rows, row)};
      }
    }
  }
}

// Of the columns that stand below each other, as beside boxes and titles.
std::size_t Footnotes::findLowest(const VNKFlowSpot& text) {
  const std::vector<VNKFlowColumn>& columns = state_.sheets[text.sheet].columns;
  std::size_t lowest = text.column;
  for (std::size_t i = 0; i < columns.size(); ++i)
    if (rectOverlapX(columns[i].box, columns[text.column].box) && columns[i].box.bottom < columns[lowest].box.bottom)
      lowest = i;
  return lowest;
}

// The foot where the notes of a text stand; nothing when this one can't stand there.
std::optional<VNKFlowSpot> Footnotes::footOf(const VNKFlowSpot& text, const Note& note) {
  const std::vector<VNKFlowColumn>& columns = state_.sheets[text.sheet].columns;
  const Foot& home = feet_.at(note.home);
  if (home.fixed) return {};
  const std::size_t lowest = findLowest(text);
  std::optional<VNKFlowSpot> found;
  for (const auto& [spot, foot] : feet_)
    if (spot.sheet == text.sheet && (foot.across || spot.column == lowest)) found = spot;
  const auto endsPage = [&columns](const VNKFlowColumn& column) {
    return column.running && std::ranges::none_of(columns, [&column](const VNKFlowColumn& other) {
             return other.running && other.box.top < column.box.bottom + kFlowSpare;
           });
  };
  if (!found && home.across)
    if (const auto first = std::ranges::find_if(columns, endsPage); first != columns.end())
      found = VNKFlowSpot{text.sheet, static_cast<std::size_t>(first - columns.begin())};
  if (!found) found = VNKFlowSpot{text.sheet, lowest};
  const auto foot = feet_.find(*found);
  const double width = columns[found->column].box.width(), own = columnAt(note.home).box.width();
  const bool fits = (home.across && columns.size() > 1) || std::fabs(width - own) < kFlowSameColumn * own;
  return fits && !(foot != feet_.end() && foot->second.fixed) ? found : std::nullopt;
}

// One that has come back from a later column to where another one is at home, and has taken the room of its text.
Note* Footnotes::findIntruder(const Note& note) {
  if (note.at != note.home) return nullptr;
  const auto isOne = [&](const Note& other) {
    return other.at == note.at && other.limit && !other.held && orderOf(other.home) > orderOf(note.home);
  };
  const auto found = std::ranges::find_if(notes_, isOne);
  return found == notes_.end() ? nullptr : &*found;
}

// There may be room for a line when its note is gone, but not when that comes along: then both go on.
bool Footnotes::follow(Note& note) {
  if (!note.found) return false;
  const std::optional<VNKFlowSpot> foot = footOf(note.found->spot, note);
  if (!foot || *foot == note.at) return false;
  const bool back = orderOf(*foot) < orderOf(note.at);
  if (Note* other = back ? nullptr : findIntruder(note)) {
    other->held = true;
    other->at = other->home;
    return true;
  }
  if (back) note.limit = note.found;
  const bool again = std::ranges::find(note.been, *foot) != note.been.end() || *foot == note.home;
  note.held |= again && note.limit;
  note.been.push_back(note.at);
  if (!note.held || !back) note.at = *foot;
  return true;
}

Foot& Footnotes::footAt(const VNKFlowSpot& spot, const Note& note) {
  const auto [place, fresh] = feet_.try_emplace(spot);
  Foot& foot = place->second;
  if (!fresh) return foot;
  const Foot& like = feet_.at(note.home);
  foot.top = foot.bottom = foot.end = columnAt(spot).bottom;
  if (std::fabs(like.bottom - foot.bottom) < state_.leading) foot.bottom = like.bottom;  // lines end somewhere above it
  foot.across = like.across;
  foot.above = like.above;
  foot.rule = like.rule;
  foot.white = like.white;
  return foot;
}

bool Footnotes::hasChanged(const VNKFlowSpot& spot, const Foot& foot) const {
  const auto isHome = [&](const Note& note) { return note.home == spot; };
  return std::ranges::count_if(notes_, isHome) != std::ssize(foot.notes) ||
         !std::ranges::all_of(foot.notes, [&](const Note* note) { return isHome(*note); });
}

// How far a note goes aside to stand in another column, or below those of another page.
double Footnotes::leftOf(const VNKFlowSpot& from, const VNKFlowSpot& to) {
  const bool across = feet_.at(from).across;
  return vnkFlowFindAside(across ? firstColumn(from) : columnAt(from), across ? firstColumn(to) : columnAt(to),
                          state_.sheets[to.sheet].paper);
}

// The leftmost one with running text on its page, or that of the notes themselves.
const VNKFlowColumn& Footnotes::firstColumn(const VNKFlowSpot& notes) {
  const VNKFlowColumn* first = nullptr;
  for (const VNKFlowColumn& column : state_.sheets[notes.sheet].columns)
    if (column.running && (!first || column.box.left < first->box.left)) first = &column;
  return first ? *first : columnAt(notes);
}

void Footnotes::arrange(const VNKFlowSpot& spot, Foot& foot) {
  double top = foot.bottom - foot.free, above = foot.above, white = foot.white;
  // Some page shows how near text may come to notes, and these to each other.
  for (const auto& [other, known] : feet_) {
    above = std::min(above, known.above);
    if (white <= 0) white = known.white;
  }
  for (auto note = foot.notes.rbegin(); note != foot.notes.rend(); ++note) {
    const Rect& box = (*note)->box;
    if (note != foot.notes.rbegin()) top += white;
    const Point by{leftOf((*note)->home, spot), top - box.bottom};
    for (VNKFlowItem* item : (*note)->items) item->followed = {state_.sheets[spot.sheet].page, by};
    top += box.height();
  }
  if (foot.notes.empty()) return endAt(spot, foot, foot.bottom - foot.free - foot.end);
  foot.now = top + foot.rule;
  endAt(spot, foot, foot.now + above - foot.end);
}

// Lets the text above notes end higher up.
void Footnotes::endAt(const VNKFlowSpot& spot, const Foot& foot, double up) {
  std::vector<VNKFlowColumn>& columns = state_.sheets[spot.sheet].columns;
  for (VNKFlowColumn& column : columns) {
    const bool ends = &column == &columns[spot.column] || (foot.across && column.running && column.below.empty() &&
                                                           column.bottom < foot.top + kSameFoot * state_.leading);
    if (ends) column.EndHigher(up);
  }
}

// A line whose notes have all gone lies on the one above them there, and comes back with the first one.
void Footnotes::placeRules() {
  const auto place = [this](const VNKFlowSpot& from, const VNKFlowSpot& to) {
    return VNKFlowFollowed{state_.sheets[to.sheet].page, {leftOf(from, to), feet_.at(to).now - feet_.at(from).top}};
  };
  for (auto& [spot, foot] : feet_) {
    VNKFlowSpot to = spot;
    for (const Note& note : notes_)
      if (foot.notes.empty() && note.home == spot) to = note.at;
    if (foot.rules.empty() || (to == spot && foot.now == foot.top)) continue;
    for (VNKFlowItem* rule : foot.rules) rule->followed = place(spot, to);
    std::vector<VNKFlowItem*>& come = feet_.at(to).come;
    if (to != spot) come.insert(come.end(), foot.rules.begin(), foot.rules.end());
  }
  for (const auto& [spot, foot] : feet_) {
    if (foot.notes.empty() || !foot.come.empty() || !foot.rules.empty()) continue;
    const VNKFlowSpot& from = foot.notes.front()->home;
    for (const VNKFlowItem* rule : feet_.at(from).rules) state_.noteRules.emplace_back(rule, place(from, spot));
  }
}

}  // namespace

void vnkFlowTakeNotesHome(VNKColumnFlow& flow) {
  flow.noteRules.clear();
  for (VNKFlowSheet& sheet : flow.sheets) {
    for (VNKFlowColumn& column : sheet.columns) {
      column.TakeNotesHome();
      for (VNKFlowItem& item : column.items) item.followed.reset();
    }
  }
}

bool vnkFlowFindRoomAndNotes(DKTLStory& story, const VNKFlowWays& ways, VNKFlowRoom& room) {
  constexpr int kMostSteps = 12;
  vnkFlowTakeNotesHome(*story.flow);
  if (!vnkFlowFindLevelRoom(story, ways, room)) return false;
  Footnotes notes(story);
  for (int step = 0; notes.Follow(room); ++step) {
    notes.Place();
    if (step < kMostSteps && notes.FindRoom(ways, room)) continue;
    vnkFlowTakeNotesHome(*story.flow);
    return vnkFlowFindLevelRoom(story, ways, room);
  }
  notes.Settle(room);
  return true;
}
