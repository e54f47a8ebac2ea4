#include "corvan2/flow/flowstate.h"

#include <cmath>
#include <iterator>
#include <optional>
#include <set>

#include "corvan2/flow/flowanew.h"
#include "corvan2/flow/flownotes.h"
#include "corvan2/flow/flowpages.h"
#include "corvan2/flow/flowpictures.h"
#include "corvan2/flow/flowrows.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/layout/dktlstory.h"
#include "global/vnkerror.h"

static Rect lineBox(const DKTLLine& line) {
  return vnkFlowGetLineBox(line.y, line.x, line.x + line.width, static_cast<double>(line.size));
}

namespace {

// Notes a column if something stands in it that belongs to a later one.
void noteFilled(const VNKFlowSheet& sheet, VNKFlowColumn& column, const VNKFlowSheet& home, const VNKFlowColumn& to) {
  DKDoc* doc = sheet.page->doc;
  column.filled |= sheet.page == home.page ? &to > &column
                                           : dkDocFindPage(doc, home.page->ref) > dkDocFindPage(doc, sheet.page->ref);
}

// Something that a note speaks of, on its way back.
struct Moving {
  DKPage* page;
  VNKFlowColumn* from;
  std::size_t item;
  const VNKMoved* note;
  VNKFlowColumn* to;
  bool settled;  ///< it has kept its place far below another text, and so has the edited one
};

// What notes of one page speak of, and the boxes of what stands in their places now.
class Noted {
 public:
  explicit Noted(const std::vector<VNKMoved>& notes) : notes_(notes), seen_(notes.size()), any_(notes.size()) {}

  const VNKMoved* Find(const Rect& box) {
    const VNKMoved* found = nullptr;
    for (std::size_t i = 0; i < notes_.size(); ++i) {
      const VNKMoved& each = notes_[i];
      if (!each.Has(box)) continue;
      seen_[i] = any_[i] ? rectUnion(seen_[i], box) : box;
      any_[i] = true;
      if (!found || rectArea(each.box) < rectArea(found->box)) found = &each;
    }
    return found;
  }

  /// False when other things stand there now.
  bool Holds() const {
    constexpr double kNear = 2;  // points
    for (std::size_t i = 0; i < notes_.size(); ++i) {
      const Rect &was = notes_[i].box, &is = seen_[i];
      if (!any_[i] && was.height() < kFlowThin) continue;  // the line under a word, which goes with it
      if (!any_[i] || std::fabs(was.top - is.top) > kNear || std::fabs(was.bottom - is.bottom) > kNear) return false;
    }
    return true;
  }

 private:
  const std::vector<VNKMoved>& notes_;
  std::vector<Rect> seen_;
  std::vector<bool> any_;
};

bool findMoving(const DKTLStory& story, DKPage* page, const std::vector<VNKMoved>& notes, std::vector<Moving>& moving) {
  VNKColumnFlow& state = *story.flow;
  Noted noted(notes);
  for (const auto& [on, box] : state.seen)
    if (on == page) noted.Find(box);
  for (VNKFlowColumn& column : state.FindSheet(page)->columns) {
    for (std::size_t i = 0; i < column.items.size(); ++i) {
      const VNKFlowItem& item = column.items[i];
      const VNKMoved* note = item.placed != VNKFlowPlaced::Foot ? noted.Find(item.box) : nullptr;
      if (!note) continue;
      if (note->anew) return false;  // another text has come there
      const bool stays = note->home == page && std::fabs(note->by.x) < kFlowSameLeft;
      VNKFlowSheet* home = state.FindSheet(note->home);
      if (!stays && !home) return false;
      const Point middle = rectCentre(item.box);
      VNKFlowColumn* to = stays ? &column
                                : vnkFlowHomeAt(*home, {middle.x + note->by.x, middle.y + note->by.y},
                                                note->home == page ? &column : nullptr);
      if (!to) return false;
      noteFilled(*state.FindSheet(page), column, stays ? *state.FindSheet(page) : *home, *to);
      const auto has = [&](const auto& line) { return line.first == page && note->Has(line.second); };
      moving.push_back({page, &column, i, note, to, note->kept != 0 && std::ranges::any_of(state.seen, has)});
    }
  }
  return noted.Holds();
}

// White above a caption may have given a little, but not that above its picture, which is placed in the column. No text
// comes between them.
bool isWithPlaced(const Moving& caption, const std::vector<Moving>& moving) {
  const std::deque<VNKFlowItem>& items = caption.from->items;
  const int together = items[caption.item].together;
  const auto hasMoved = [&](std::size_t item) {
    return std::ranges::any_of(moving,
                               [&](const Moving& each) { return each.from == caption.from && each.item == item; });
  };
  for (std::size_t i = 0; together >= 0 && i < items.size(); ++i)
    if (items[i].together == together && items[i].placed == VNKFlowPlaced::Head && !hasMoved(i)) return true;
  return false;
}

void carry(const std::vector<Moving>& moving, std::vector<VNKFlowSheet*>& sheets) {
  for (const Moving& each : moving)
    if (!isWithPlaced(each, moving)) each.from->items[each.item].placed = VNKFlowPlaced::Nowhere;
  std::unordered_map<VNKFlowColumn*, std::deque<VNKFlowItem>> stay;
  for (VNKFlowSheet* sheet : sheets)
    for (VNKFlowColumn& column : sheet->columns) stay[&column] = std::exchange(column.items, {});
  for (const Moving& each : moving) {
    VNKFlowItem& item = stay[each.from][each.item];
    item.off = each.note->by;
    if (!each.settled) {  // the text above still pushes it
      item.off.y += each.note->down - each.note->kept;
      item.down = each.note->down;
    }
    item.from = each.note->home;
    item.box = {item.box.top + item.off.y, item.box.left + item.off.x, item.box.bottom + item.off.y,
                item.box.right + item.off.x};
    item.base += item.off.y;
    each.to->items.push_back(std::move(item));
    item.objects.clear();
  }
  for (auto& [column, items] : stay)
    for (VNKFlowItem& item : items)
      if (!item.objects.empty() || !item.annots.empty()) column->items.push_back(std::move(item));
}

// False when other things stand there now.
bool bringHome(const DKTLStory& story, const std::vector<DKPage*>& pages) {
  VNKColumnFlow& state = *story.flow;
  std::deque<std::vector<VNKMoved>> notes;
  std::vector<Moving> moving;
  std::vector<VNKFlowSheet*> sheets;
  for (DKPage* page : pages) {
    sheets.push_back(state.FindSheet(page));
    if (!findMoving(story, page, notes.emplace_back(vnkPageGetMoved(page)), moving)) return false;
  }
  carry(moving, sheets);
  for (VNKFlowSheet* sheet : sheets) {
    const auto isNote = [](const VNKFlowItem& item) { return item.placed == VNKFlowPlaced::Foot; };
    const auto isEmpty = [&isNote](const VNKFlowColumn& column) {
      return std::ranges::all_of(column.items, isNote) && column.placed.empty();
    };
    sheet->brought = true;
    sheet->added = vnkPageIsAdded(sheet->page) && std::ranges::all_of(sheet->columns, isEmpty);
    const auto arrived = std::ranges::find(moving, sheet->page, &Moving::page);
    if (sheet->added && arrived != moving.end())
      vnkFlowLayOut(*sheet, *state.FindSheet(arrived->note->home), *arrived->to);
  }
  return true;
}

}  // namespace

bool vnkFlowStays(const DKTLStory& story) {
  return story.flow && story.chars.size() >= story.flow->staysFrom;
}

VNKFlowSheet& vnkFlowGetSheet(DKTLStory& story, DKPage* page) {
  VNKColumnFlow& state = *story.flow;
  if (VNKFlowSheet* known = state.FindSheet(page)) return *known;
  std::vector<DKPage*> pages = vnkPageFindMovedTogether(page);
  const bool any = !pages.empty() && std::ranges::none_of(pages, [&](auto* each) { return state.FindSheet(each); });
  if (!any) pages = {page};
  for (DKPage* each : pages) state.sheets.push_back(vnkFlowReadSheet(story, each));
  if (!any || !bringHome(story, pages)) vnkPageForgetMoved(page);
  return *state.FindSheet(page);
}

std::deque<VNKFlowSheet>& vnkFlowGetExamples(const DKTLStory& story) {
  constexpr std::size_t kMost = 3;
  VNKColumnFlow& state = *story.flow;
  if (state.examples) return *state.examples;
  std::deque<VNKFlowSheet>& examples = state.examples.emplace();
  DKDoc* doc = story.galleys.front().page->doc;
  const auto isOfText = [&](const DKPage* page) {
    return state.FindSheet(page) || std::ranges::find(story.galleys, page, &DKTLGalley::page) != story.galleys.end();
  };
  for (int i = dkDocFindPage(doc, story.galleys.front().page->ref) - 1; i >= 0 && examples.size() < kMost; --i) {
    DKPage* page = dkDocGetPage(doc, i);
    if (!page) return vnkErrorClear(), examples;
    if (!isOfText(page)) examples.push_back(vnkFlowReadExample(story, page));
  }
  return examples;
}

static bool isEmptyEnd(const DKTLStory& story, const DKTLLine& line) {
  return &line == &story.lines.back() && line.end - line.first <= 1 && story.paras.size() > 1 &&
         dkTLParaStart(story, static_cast<std::uint32_t>(story.paras.size() - 1)) == line.first &&
         story.chars.back().flags & DKTL_BESIDE && story.paras.back().before.letters > 0;
}

bool vnkFlowIsGone(const DKTLStory& story, const DKTLLine& line) {
  return (story.flow && story.flow->closed > 0) || isEmptyEnd(story, line);
}

std::vector<VNKFlowMark> vnkFlowGetMarks(const DKTLStory& story) {
  std::vector<VNKFlowMark> marks;
  for (const DKTLLine& line : story.lines)
    if (!isEmptyEnd(story, line))
      marks.push_back({line.galley, line.end - line.first, line.y, static_cast<double>(line.size), line.width,
                       line.texts.empty() ? nullptr : line.texts.front(), (line.flags & DKTL_LINE_FIRST) != 0});
  return marks;
}

void vnkFlowNoteSeen(DKTLStory& story) {
  VNKColumnFlow& state = *story.flow;
  state.seen.clear();
  for (const DKTLLine& line : story.lines) {
    for (const DKText* text : line.texts) state.own[text] = line.galley;
    if (!(line.flags & DKTL_LINE_OVERSET)) state.seen.emplace_back(story.galleys[line.galley].page, lineBox(line));
  }
}

void vnkFlowKeepTogether(VNKColumnFlow& flow, const DKVisual* text, DKVisual* part) {
  for (VNKFlowSheet& sheet : flow.sheets)
    for (VNKFlowColumn& column : sheet.columns)
      for (VNKFlowItem& item : column.items)
        for (std::vector<DKVisual*>* objects : {&item.objects, &item.away.copies})
          if (std::ranges::find(*objects, text) != objects->end()) objects->push_back(part);
}

// The frame there that lines of another one belong to; none when their text is all on this page.
static std::optional<std::uint32_t> findGalley(const DKTLStory& story, const DKPage* page, std::uint32_t from,
                                               Point by) {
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
    DKTLLine& line = story.lines[i];
    VNKFlowSheet* sheet = story.flow->FindSheet(story.galleys[line.galley].page);
    if (!sheet || std::ranges::find(moved, &line) != moved.end()) continue;
    const VNKFlowColumn* column = vnkFlowColumnAt(*sheet, {line.x + line.width / 2, line.y});
    if (!column || line.y >= column->foot) continue;
    const auto grown = column->grown.find(line.galley);
    if (grown != column->grown.end()) places[i].y -= grown->second;
  }
}

void vnkFlowBeginAt(DKTLStory& story, std::uint32_t number, const VNKFlowBegin& line) {
  DKTLGalley& galley = story.galleys[number];
  const double by = line.base - galley.top;
  if (std::fabs(by) < kFlowSame && line.size == galley.topSize) return;
  story.flow->begins.try_emplace(number, VNKFlowBegin{galley.top, galley.topSize});
  galley.topSize = line.size;
  galley.top += by;
  galley.filled += by;
  galley.foot += by;
}

const VNKMoved* vnkFlowFindNote(const std::vector<VNKMoved>& notes, const DKTLLine& line) {
  const VNKMoved* found = nullptr;
  for (const VNKMoved& each : notes)
    if (each.Has(lineBox(line)) && (!found || rectArea(each.box) < rectArea(found->box))) found = &each;
  return found;
}

bool vnkFlowStandsTogether(const DKTLStory& story) {
  if (story.galleys.size() != 1) return false;
  const std::vector<VNKMoved> notes = vnkPageGetMoved(story.galleys.front().page);
  const VNKMoved* first = vnkFlowFindNote(notes, story.lines.front());
  return first && !first->anew && std::ranges::all_of(story.lines, [&](const DKTLLine& line) {
           const VNKMoved* note = vnkFlowFindNote(notes, line);
           return note && note->home == story.galleys.front().page && std::fabs(note->by.x) < kFlowSameLeft &&
                  pointsNear(note->by, first->by, kFlowSame);
         });
}

// The frame that a line belongs to which was broken anew for the one that it stands in.
static std::optional<std::uint32_t> findGalley(const DKTLStory& story, const VNKHomeLine& home, std::uint32_t from) {
  constexpr double kIndent = 20;  // points
  for (std::uint32_t i = from + 1; i-- > 0;) {
    const DKTLGalley& each = story.galleys[i];
    if (each.page == home.page && home.at.x > each.box.left - kIndent && home.at.x < each.box.right) return i;
  }
  return {};
}

void vnkFlowFindPlaces(DKTLStory& story) {
  VNKColumnFlow& state = *story.flow;
  std::vector<VNKFlowPlace> places;
  std::vector<DKTLLine*> moved;
  const VNKFlowUnbroken unbroken = vnkFlowUnbreak(story);
  const auto leaveAll = [&](DKPage* page) {
    vnkPageForgetMoved(page);
    state.sheets.clear();
    state.breaks.clear();
    if (!unbroken.belong.empty()) story.lines = unbroken.seen;
  };
  for (DKTLLine& line : story.lines) {
    VNKFlowPlace& place = places.emplace_back(line.galley, line.x, line.y);
    DKPage* page = story.galleys[line.galley].page;
    if (const auto home = unbroken.belong.find(line.first); home != unbroken.belong.end()) {
      const std::optional<std::uint32_t> galley = findGalley(story, home->second, line.galley);
      if (!galley || !vnkFlowHomeAt(vnkFlowGetSheet(story, home->second.page), home->second.at)) return leaveAll(page);
      place.galley = *galley;
      moved.push_back(&line);
      continue;
    }
    if (line.flags & DKTL_LINE_OVERSET || vnkPageFindMovedTogether(page).empty()) continue;
    const std::vector<VNKMoved> notes = vnkPageGetMoved(page);
    const VNKMoved* found = vnkFlowFindNote(notes, line);
    if (!found) continue;
    vnkFlowGetSheet(story, page);
    if (vnkPageGetMoved(page).empty()) continue;  // other things stand there now
    const std::optional<std::uint32_t> galley = findGalley(story, found->home, line.galley, found->by);
    const Point middle{line.x + line.width / 2 + found->by.x, line.y + found->by.y};
    if (!galley || !vnkFlowHomeAt(vnkFlowGetSheet(story, found->home), middle)) return leaveAll(page);
    place = {*galley, line.x + found->by.x, line.y + found->by.y};
    moved.push_back(&line);
  }
  if (moved.empty()) return;
  // Text runs through its frames in their order.
  if (!std::ranges::is_sorted(places, {}, &VNKFlowPlace::galley)) return leaveAll(story.galleys.front().page);
  for (DKTLLine* line : moved) {
    DKPage* page = story.galleys[line->galley].page;
    for (VNKFlowColumn& column : vnkFlowGetSheet(story, page).columns)
      for (const DKText* text : line->texts) column.placed.erase(text);
    const VNKFlowPlace& place = places[static_cast<std::size_t>(line - story.lines.data())];
    DKPage* home = story.galleys[place.galley].page;
    VNKFlowSheet& own = vnkFlowGetSheet(story, page);
    VNKFlowColumn* from = vnkFlowColumnAt(own, {line->x + line->width / 2, line->y});
    VNKFlowColumn* column = vnkFlowHomeAt(vnkFlowGetSheet(story, home), {place.x + line->width / 2, place.y},
                                          home == page ? from : nullptr);
    if (std::ranges::find(column->galleys, place.galley) == column->galleys.end())
      column->galleys.push_back(place.galley);
    if (from) noteFilled(own, *from, vnkFlowGetSheet(story, home), *column);
    if (place.y < column->foot) {
      double& grown = column->grown[place.galley];
      grown = std::max(grown, column->foot + kFlowSpare - place.y);
    }
    // What it shows there is known by that frame.
    if (home != page) dkTLLineLeave(story, *line);
  }
  pushNotes(story, moved, places);
  // Text that is set anew begins where its frame does.
  for (std::uint32_t i = 0; i < story.galleys.size(); ++i) {
    const auto first = std::ranges::find(places, i, &VNKFlowPlace::galley);
    if (first == places.end()) continue;
    const DKTLLine& line = story.lines[static_cast<std::size_t>(first - places.begin())];
    vnkFlowBeginAt(story, i, {first->y, static_cast<double>(line.size)});
  }
  state.places = std::move(places);
  vnkFlowFindPictures(story);
}

void vnkFlowNoteMoved(const DKTLStory& story, const VNKFlowRoom& room, const std::vector<DKPage*>& homes) {
  const VNKColumnFlow& state = *story.flow;
  constexpr double kStays = 0.005;
  const std::map<std::uint32_t, std::vector<VNKHomeLine>> runs = vnkFlowFindRuns(story, room, homes);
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
        const double stays = row->up > 0 ? std::min(row->up, std::max(down, 0.0)) : row->up;
        VNKMoved note{row->box, {-row->by.x, stays - down - row->by.y}, row->item ? row->item->from : homes[row->line]};
        if (row->item && std::fabs(stays) > kStays) note.down = down, note.kept = stays;
        if (row->anew) {
          const VNKFlowPlace& place = state.places[row->line];
          note.by = {place.x - row->box.left, place.y - row->base};
          note.anew = true;
          const auto run = runs.find(row->anew->line.first);
          if (run != runs.end()) note.lines = run->second;
        }
        const bool moves = note.home != sheet.page || std::hypot(note.by.x, note.by.y) > kStays || note.kept != 0;
        const auto goesAlong = [&note](const VNKMoved& other) {
          if (note.anew || other.anew) return note.anew && other.anew && note.lines.empty();
          return note.home == other.home && pointsNear(note.by, other.by, kStays) &&
                 std::fabs(note.down - other.down) < kStays && std::fabs(note.kept - other.kept) < kStays;
        };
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
  for (const VNKFlowSheet& sheet : state.sheets) {
    std::vector<VNKFoot> feet;
    for (const VNKFlowColumn& column : sheet.columns)
      if (anyMoved && column.running) feet.push_back({column.box.left, column.bottom, column.reached});
    vnkPageNoteFeet(sheet.page, feet);
  }
}
