#include "corvan2/page/tables/programmes.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <optional>
#include <span>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/grids.h"
#include "corvan2/page/basics/vnkpage.h"
#include "dkd/layout/dkfigures.h"
#include "global/ichartype.h"

namespace {

// Words that blanks keep together.
struct Piece {
  double left, right, base, size, top, bottom;
  istr text;
  bool IsBeside(const Piece& other) const { return vnkIsInRow(base, other.base, std::max(size, other.size)); }
};

// From top to bottom, and from left to right.
std::vector<Piece> findPieces(const VNKPage& page, std::vector<const VNKWord*> words) {
  constexpr double kApart = 0.5, kTouches = 0.1;  // ems; browsers place letters one by one
  std::ranges::stable_sort(words, std::ranges::greater(), &VNKWord::base);
  std::vector<Piece> pieces;
  for (auto first = words.begin(), end = first; first != words.end(); first = end) {
    end = std::find_if_not(first, words.end(),
                           [first](const VNKWord* word) { return vnkIsNear(word->base, (*first)->base); });
    std::sort(first, end, [](const VNKWord* a, const VNKWord* b) { return a->left < b->left; });
    for (auto word = first; word != end; ++word) {
      const VNKWord& own = **word;
      const double white = word == first ? HUGE_VAL : own.left - pieces.back().right;
      if (white > kApart * own.size)
        pieces.push_back({own.left,
                          own.right,
                          own.base,
                          own.size,
                          own.base + static_cast<double>(own.ascent),
                          own.base + static_cast<double>(own.descent),
                          {}});
      else if (white > kTouches * own.size)
        pieces.back().text += u' ';
      pieces.back().text += vnkWordText(page, own);
      pieces.back().right = std::max(pieces.back().right, own.right);
    }
  }
  return pieces;
}

struct Event {
  const Piece *time, *name;
  std::vector<const Piece*> notes = {};  ///< from top to bottom
  const Piece& last() const { return notes.empty() ? *name : *notes.back(); }
};
using Events = std::vector<Event>;

class ProgrammeFinder {
 public:
  explicit ProgrammeFinder(std::span<const Piece> pieces) : pieces_(pieces) {
    for (const Piece& piece : pieces)
      if (const Piece* name = dkTLIsTime(piece.text) ? findName(piece) : nullptr) events_.push_back({&piece, name});
  }

  void Run(std::vector<VNKGrid>& grids) const {
    std::map<std::pair<long, long>, Events> lists;  // by where times and names begin
    for (const Event& event : events_)
      lists[{std::lround(event.time->left), std::lround(event.name->left)}].push_back(event);
    for (auto& [begins, events] : lists)
      for (std::size_t first = 0, end; first < events.size(); first = end) {
        for (end = first + 1; end < events.size() && addNotes(events[end - 1], events[end].time); ++end) {
        }
        const std::span list = std::span(events).subspan(first, end - first);
        if (addLastNotes(list) && !hasOthers(list)) grids.push_back(makeGrid(list));
      }
  }

 private:
  const Piece* findName(const Piece& time) const {
    const Piece* name = nullptr;
    for (const Piece& piece : pieces_)
      if (piece.left > time.right && piece.IsBeside(time) && (!name || piece.left < name->left)) name = &piece;
    return name && vnkHasLetter(name->text) && !dkTLIsTime(name->text) ? name : nullptr;
  }

  // What stands below its name, down to the next time. False where something else does, such as a title.
  bool addNotes(Event& event, const Piece* next) const {
    constexpr double kFar = 1.8;  // ems between lines
    for (const Piece& piece : pieces_) {
      if (piece.base > event.name->base - 1 || piece.IsBeside(*next) || piece.base < next->base) continue;
      if (vnkIsNear(piece.left, event.name->left) && event.last().base - piece.base < kFar * event.name->size)
        event.notes.push_back(&piece);
      else if (piece.left < event.name->right && piece.right > event.time->left)
        return false;
    }
    return true;
  }

  // The last event has as many lines at most, and these are as far apart. False for few events, and for others than
  // those with notes: they are lists as any other.
  bool addLastNotes(std::span<Event> events) const {
    constexpr std::size_t kLeast = 3, kMostLines = 3;  // what was said in a meeting has more
    std::size_t most = 0;
    double apart = 0;
    for (const Event& event : events.first(events.size() - 1)) {
      most = std::max(most, event.notes.size());
      const Piece* above = event.name;
      for (const Piece* note : event.notes) apart = std::max(apart, above->base - note->base), above = note;
    }
    Event& last = events.back();
    for (const Piece& piece : pieces_)
      if (piece.base < last.name->base - 1 && last.notes.size() < most && vnkIsNear(piece.left, last.name->left) &&
          last.last().base - piece.base < apart + 1)
        last.notes.push_back(&piece);
    return events.size() >= kLeast && most > 0 && most <= kMostLines;
  }

  // Whether most events have more beside them, such as a day or a price: tables of several columns are known by these.
  bool hasOthers(std::span<const Event> events) const {
    const auto isOfList = [this](const Piece& piece) {
      return std::ranges::any_of(events_,
                                 [&piece](const Event& each) { return each.time == &piece || each.name == &piece; });
    };
    const auto hasOther = [&](const Event& event) {
      return std::ranges::any_of(pieces_,
                                 [&](const Piece& piece) { return piece.IsBeside(*event.time) && !isOfList(piece); });
    };
    return 2 * std::ranges::count_if(events, hasOther) > std::ssize(events);
  }

  VNKGrid makeGrid(std::span<const Event> events) const {
    constexpr double kBeside = 2;  // points before the names
    VNKGrid grid;
    double right = -HUGE_VAL, end = -HUGE_VAL;  // of names and notes; of times
    grid.rows = {std::max(events.front().time->top, events.front().name->top) + 1};
    for (std::size_t i = 0; i < events.size(); ++i) {
      const Event& event = events[i];
      if (i > 0) grid.rows.push_back((events[i - 1].last().bottom + event.name->top) / 2);
      end = std::max(end, event.time->right);
      right = std::max(right, event.name->right);
      for (const Piece* note : event.notes) right = std::max(right, note->right);
      for (const int column : {0, 1}) grid.cells.push_back({static_cast<int>(i), column, 1, 1, {}});
    }
    grid.rows.push_back(events.back().last().bottom - 1);
    const double name = events.front().name->left;
    grid.columns = {events.front().time->left - 1, std::max(name - kBeside, (name + end) / 2), right + 1};
    grid.box = {grid.rows.front(), grid.columns.front(), grid.rows.back(), grid.columns.back()};
    vnkGridFinish(grid);
    return grid;
  }

  const std::span<const Piece> pieces_;
  Events events_;  ///< of all lists, from top to bottom
};

}  // namespace

void vnkPageFindProgrammes(const VNKPage& page, std::uint16_t turn, const std::vector<Rect>& taken,
                           std::vector<VNKGrid>& grids) {
  constexpr std::size_t kMost = 5000;  // a map has more
  std::vector<const VNKWord*> words;
  for (const VNKWord& word : page.words) {
    const auto isIn = [&](const Rect& box) { return rectHasPoint(box, vnkWordGetMiddle(word)); };
    if (word.turn == turn && !word.blank && !word.countsLines && word.size > 0 && std::ranges::none_of(taken, isIn))
      words.push_back(&word);
  }
  if (words.size() > kMost) return;
  const std::vector<Piece> pieces = findPieces(page, std::move(words));
  const std::size_t first = grids.size();
  ProgrammeFinder(pieces).Run(grids);
  for (std::size_t i = first; i < grids.size(); ++i) grids[i].turn = turn;
}
