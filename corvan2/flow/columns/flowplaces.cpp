/*
 * Finds out where the lines of a story belong when earlier moves have left them elsewhere, and
 * writes such moves down. vnkFlowNoteMoved leaves notes on each page that say how far its rows are
 * from home; vnkFlowFindPlaces reads them back into `flow->places`, one entry for each line in the
 * same order. If the notes do not fit the frames and columns, they are given up as a whole and the
 * sheets cleared, rather than followed in part.
 */
#include "corvan2/flow/columns/flowplaces.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <map>
#include <optional>

#include "corvan2/flow/state/flownotes.h"
#include "corvan2/flow/state/flowrows.h"
#include "corvan2/flow/state/flowstate.h"
#include "corvan2/flow/state/flowtext.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/layout/dktlstory.h"

// The frame there that lines of another one belong to; none when their text is all on this page.
static std::optional<std::uint32_t> findGalley(const DKTLStory& story, const DKPage* page, std::uint32_t from,
                                               Point by) {
  // The nearest earlier frame is tried before later ones. For a line in a frame at 312 that is 200
  // wide, with a way of -240, a frame on that page fits if its left is within 100 of 72.
  const DKTLGalley& own = story.galleys[from];
  if (own.page == page && std::fabs(by.x) < kFlowSameLeft) return from;
  const auto isThere = [&](std::uint32_t i) {
    const DKTLGalley& each = story.galleys[i];
    return each.page == page && std::fabs(each.box.left - own.box.left - by.x) < std::fabs(own.box.width()) / 2;
  };
  for (std::uint32_t i = from; i-- > 0;)
    if (isThere(i)) return i;
  for (std::uint32_t i = from + 1; i < story.galleys.size(); ++i)
    if (isThere(i)) return i;
  return {};
}

// Notes at the foot that stand in one frame with text are below all of it, wherever that ends.
static void pushNotes(DKTLStory& story, const std::vector<DKTLLine*>& moved, std::vector<VNKFlowPlace>& places) {
  for (std::size_t i = 0; i < places.size(); ++i) {
    // `places` and the lines share their numbers. Lines that were moved are passed over, as their
    // places come from their notes.
    DKTLLine& line = story.lines[i];
    VNKFlowSheet* sheet = story.flow->FindSheet(story.galleys[line.galley].page);
    if (!sheet || std::ranges::find(moved, &line) != moved.end()) continue;
    const VNKFlowColumn* column = vnkFlowColumnAt(*sheet, {line.x + line.width / 2, line.y});
    if (!column || line.y >= column->foot) continue;
    const auto grown = column->grown.find(line.galley);
    // If text in the frame reaches 30 below the foot, spare included, a note at 60 belongs at 30.
    if (grown != column->grown.end()) places[i].y -= grown->second;
  }
}

void vnkFlowFindPlaces(DKTLStory& story) {
  VNKColumnFlow& state = *story.flow;
  std::vector<VNKFlowPlace> places;
  std::vector<DKTLLine*> moved;
  const auto leaveAll = [&](DKPage* page) {
    vnkPageForgetMoved(page);
    state.sheets.clear();
  };
  for (DKTLLine& line : story.lines) {
    // A line belongs where it stands unless a note says otherwise. The reference holds only until
    // the next entry is added.
    VNKFlowPlace& place = places.emplace_back(line.galley, line.x, line.y);
    DKPage* page = story.galleys[line.galley].page;
    if (line.flags & DKTL_LINE_OVERSET || vnkPageFindMovedTogether(page).empty()) continue;
    // This is a copy on purpose: asking for the sheet below may empty the page's notes, which is
    // tested right after.
    const std::vector<VNKMoved> notes = vnkPageGetMoved(page);
    const VNKMoved* found = vnkFlowFindNote(notes, line);
    if (!found) continue;
    vnkFlowGetSheet(story, page);
    if (vnkPageGetMoved(page).empty()) continue;  // other things stand there now
    const std::optional<std::uint32_t> galley = findGalley(story, found->home, line.galley, found->by);
    const Point middle{line.x + line.width / 2 + found->by.x, line.y + found->by.y};
    // Without a frame and a column at home for this one line, nothing is taken over for the others
    // either.
    if (!galley || !vnkFlowHomeAt(vnkFlowGetSheet(story, found->home), middle)) return leaveAll(page);
    place = {*galley, line.x + found->by.x, line.y + found->by.y};
    moved.push_back(&line);
  }
  // `flow->places` is left as it was when no line has moved.
  if (moved.empty()) return;
  // Text runs through its frames in their order.
  if (!std::ranges::is_sorted(places, {}, &VNKFlowPlace::galley)) return leaveAll(story.galleys.front().page);
  for (DKTLLine* line : moved) {
    DKPage* page = story.galleys[line->galley].page;
    for (VNKFlowColumn& column : vnkFlowGetSheet(story, page).columns)
      for (const DKText* text : line->texts) column.placed.erase(text);
    // The number of a line is worked out from its address, so the list of lines must not change
    // while `moved` is in use.
    const VNKFlowPlace& place = places[static_cast<std::size_t>(line - story.lines.data())];
    DKPage* home = story.galleys[place.galley].page;
    VNKFlowSheet& own = vnkFlowGetSheet(story, page);
    VNKFlowColumn* from = vnkFlowColumnAt(own, {line->x + line->width / 2, line->y});
    // The first loop went on only if there was a column at this same point of the home page.
    VNKFlowColumn* column = vnkFlowHomeAt(vnkFlowGetSheet(story, home), {place.x + line->width / 2, place.y},
                                          home == page ? from : nullptr);
    if (std::ranges::find(column->galleys, place.galley) == column->galleys.end())
      column->galleys.push_back(place.galley);
    if (from) vnkFlowNoteFilled(own, *from, vnkFlowGetSheet(story, home), *column);
    if (place.y < column->foot) {
      double& grown = column->grown[place.galley];
      // The lowest line decides: with a foot at 80, lines at 60 and 50 make it 30 and the spare.
      grown = std::max(grown, column->foot + kFlowSpare - place.y);
    }
    // What it shows there is known by that frame.
    if (home != page) dkTLLineLeave(story, *line);
  }
  // This needs the growth of all columns, so it comes after the loop over the moved lines.
  pushNotes(story, moved, places);
  // Text that is set anew begins where its frame does.
  for (std::uint32_t i = 0; i < story.galleys.size(); ++i) {
    const auto first = std::ranges::find(places, i, &VNKFlowPlace::galley);
    if (first == places.end()) continue;
    const DKTLLine& line = story.lines[static_cast<std::size_t>(first - places.begin())];
    vnkFlowBeginAt(story, i, {first->y, static_cast<double>(line.size)});
  }
  state.places = std::move(places);
}

void vnkFlowNoteMoved(const DKTLStory& story, const VNKFlowRoom& room, const std::vector<DKPage*>& homes) {
  const VNKColumnFlow& state = *story.flow;
  constexpr double kStays = 0.005;
  bool anyMoved = false;
  for (std::size_t s = 0; s < state.sheets.size(); ++s) {
    const VNKFlowSheet& sheet = state.sheets[s];
    std::vector<VNKMoved> moved;
    bool any = false;
    for (const auto& [spot, rows] : room.rows) {
      if (spot.sheet != s) continue;
      std::vector<const VNKFlowRow*> order;
      for (const VNKFlowRow& row : rows) order.push_back(&row);
      std::ranges::stable_sort(order, std::greater<>(), [](const VNKFlowRow* row) { return row->box.top; });
      bool goesOn = false;
      for (const VNKFlowRow* row : order) {
        any = true;
        const double down = row->item ? row->item->down : 0;
        // A rise is kept only as far as the item had been carried down before: `up` 40 with `down`
        // 30 gives 30. An `up` below zero is kept whole.
        const double stays = row->up > 0 ? std::min(row->up, std::max(down, 0.0)) : row->up;
        // The way is noted backwards, from here to home. With `down` 30, `stays` 10 and a `by` of
        // -50, the height to go back is 10 - 30 + 50 = 30. `homes` is read by line number, so it
        // needs an entry for each line placed.
        VNKMoved note{row->box, {-row->by.x, stays - down - row->by.y}, row->item ? row->item->from : homes[row->line]};
        if (row->item && std::fabs(stays) > kStays) note.down = down, note.kept = stays;
        const bool moves = note.home != sheet.page || std::hypot(note.by.x, note.by.y) > kStays || note.kept != 0;
        const auto goesAlong = [&note](const VNKMoved& other) {
          return note.home == other.home && pointsNear(note.by, other.by, kStays) &&
                 std::fabs(note.down - other.down) < kStays && std::fabs(note.kept - other.kept) < kStays;
        };
        // Neighbours with the same way home share one note with a joined box. A row that stays
        // breaks the run, or the joined box would cover it as well. `goesOn` starts anew with each
        // column, so notes never join across columns.
        if (moves && goesOn && goesAlong(moved.back()))
          moved.back().box = rectUnion(moved.back().box, note.box);
        else if (moves)
          moved.push_back(note);
        goesOn = moves;
      }
    }
    vnkPageNoteMoved(sheet.page, moved, any && (sheet.added || vnkPageIsAdded(sheet.page)));
    anyMoved |= !moved.empty();
  }
  // A second loop is needed because feet are noted on all sheets as soon as anything moved on one
  // of them; otherwise the lists are empty.
  for (const VNKFlowSheet& sheet : state.sheets) {
    std::vector<VNKFoot> feet;
    for (const VNKFlowColumn& column : sheet.columns)
      if (anyMoved && column.running) feet.push_back({column.box.left, column.bottom, column.reached});
    vnkPageNoteFeet(sheet.page, feet);
  }
}
