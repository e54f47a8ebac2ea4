/*
 * Brings what stands on a page back to the places that its move notes give, and keeps the story's
 * record of its lines and frames. vnkFlowGetSheet reads a page, along with those whose things
 * moved together, into the sheets of story.flow. Then findMoving matches boxes to notes, carry
 * shifts the items between columns, and the rooms are listed last, from the result. The notes are
 * matched against the lines in state.seen too, so vnkFlowNoteSeen has to run before a page is
 * first read. Apart from vnkFlowStays, what uses story.flow here expects it to exist.
 */
#include "corvan2/flow/state/flowstate.h"

#include <cmath>
#include <iterator>
#include <optional>

#include "corvan2/flow/state/flownotes.h"
#include "corvan2/flow/state/flowpages.h"
#include "corvan2/flow/state/flowsheet.h"
#include "corvan2/flow/state/pagerooms.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlstory.h"
#include "global/vnkerror.h"

static Rect lineBox(const DKTLLine& line) {
  return vnkFlowGetLineBox(line.y, line.x, line.x + line.width, static_cast<double>(line.size));
}

namespace {

// Something that a note speaks of, on its way back.
struct Moving {
  DKPage* page;
  VNKFlowColumn* from;
  // An index into from->items, which holds until carry empties the columns, and after that in the
  // copy that carry takes of them.
  std::size_t item;
  // Points into the lists of notes that bringHome keeps until the items are home.
  const VNKMoved* note;
  VNKFlowColumn* to;
  bool settled;  ///< it has kept its place far below another text, and so has the edited one
};

// What notes of one page speak of, and the boxes of what stands in their places now.
class Noted {
 public:
  explicit Noted(const std::vector<VNKMoved>& notes) : notes_(notes), seen_(notes.size()), any_(notes.size()) {}

  // Gives the note with the smallest box around this one, so that a note for a single thing wins
  // over one for a larger area. The loop still goes through the rest, because a box counts as seen
  // for each note that contains it.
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

// Collects what the notes of one page speak of, without touching the items yet. It gives up when
// the home page has no sheet, when no column is found there, or when the notes no longer fit what
// stands on the page.
bool findMoving(const DKTLStory& story, DKPage* page, const std::vector<VNKMoved>& notes, std::vector<Moving>& moving) {
  VNKColumnFlow& state = *story.flow;
  Noted noted(notes);
  // The story's own lines count as seen as well. Without them a note about the edited text would
  // find nothing in its place and Holds would fail.
  for (const auto& [on, box] : state.seen)
    if (on == page) noted.Find(box);
  for (VNKFlowColumn& column : state.FindSheet(page)->columns) {
    for (std::size_t i = 0; i < column.items.size(); ++i) {
      const VNKFlowItem& item = column.items[i];
      const VNKMoved* note = item.placed != VNKFlowPlaced::Foot ? noted.Find(item.box) : nullptr;
      if (!note) continue;
      // A shift that is upright within the same page keeps its column, so no column has to be
      // looked up for it.
      const bool stays = note->home == page && std::fabs(note->by.x) < kFlowSameLeft;
      VNKFlowSheet* home = state.FindSheet(note->home);
      if (!stays && !home) return false;
      const Point middle = rectCentre(item.box);
      // The centre of the box, shifted by the note, picks the column at home. A box centred at
      // (300, 200) with a shift of (-250, 400) is looked up at (50, 600).
      VNKFlowColumn* to = stays ? &column
                                : vnkFlowHomeAt(*home, {middle.x + note->by.x, middle.y + note->by.y},
                                                note->home == page ? &column : nullptr);
      if (!to) return false;
      vnkFlowNoteFilled(*state.FindSheet(page), column, stays ? *state.FindSheet(page) : *home, *to);
      const auto has = [&](const auto& line) { return line.first == page && note->Has(line.second); };
      moving.push_back({page, &column, i, note, to, note->kept != 0 && std::ranges::any_of(state.seen, has)});
    }
  }
  return noted.Holds();
}

// White above a caption may have given a little, but not that above its picture, which is placed in the column. No text
// comes between them.
bool isWithPlaced(const Moving& caption, const std::vector<Moving>& moving) {
  // A negative `together` means that the item belongs to no group, and the loop ends at once. An
  // item that has moved itself is not counted as the one that stayed.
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
  // Has to come before the columns are emptied, since isWithPlaced looks through the items of the
  // column.
  for (const Moving& each : moving)
    if (!isWithPlaced(each, moving)) each.from->items[each.item].placed = VNKFlowPlaced::Nowhere;
  // The columns are emptied first and filled again from here. Nothing is erased from these lists
  // meanwhile, so the indices in `moving` stay right while items go from one column to another.
  std::unordered_map<VNKFlowColumn*, std::deque<VNKFlowItem>> stay;
  for (VNKFlowSheet* sheet : sheets)
    for (VNKFlowColumn& column : sheet->columns) stay[&column] = std::exchange(column.items, {});
  for (const Moving& each : moving) {
    VNKFlowItem& item = stay[each.from][each.item];
    item.off = each.note->by;
    // With a shift of 40 upright, `down` 10 and `kept` 4, an item that isn't settled goes 46, and
    // a settled one goes 40. Box and base move by the same amount, so they still fit each other.
    if (!each.settled) {  // the text above still pushes it
      item.off.y += each.note->down - each.note->kept;
      item.down = each.note->down;
    }
    item.from = each.note->home;
    item.box = {item.box.top + item.off.y, item.box.left + item.off.x, item.box.bottom + item.off.y,
                item.box.right + item.off.x};
    item.base += item.off.y;
    each.to->items.push_back(std::move(item));
    // Marks the item as taken, so that the loop below doesn't put it back into its old column.
    item.objects.clear();
  }
  // What stays is added behind what has arrived, so the order within a column is not from top to
  // bottom.
  for (auto& [column, items] : stay)
    for (VNKFlowItem& item : items)
      if (!item.objects.empty() || !item.annots.empty()) column->items.push_back(std::move(item));
}

// False when other things stand there now.
bool bringHome(const DKTLStory& story, const std::vector<DKPage*>& pages) {
  VNKColumnFlow& state = *story.flow;
  // A deque, because Moving points into these lists and adding another one at its end leaves the
  // earlier ones where they are.
  std::deque<std::vector<VNKMoved>> notes;
  std::vector<Moving> moving;
  std::vector<VNKFlowSheet*> sheets;
  for (DKPage* page : pages) {
    sheets.push_back(state.FindSheet(page));
    // Items are carried after the notes of all these pages have held, so a failure here leaves
    // them in their old columns.
    if (!findMoving(story, page, notes.emplace_back(vnkPageGetMoved(page)), moving)) return false;
  }
  carry(moving, sheets);
  for (VNKFlowSheet* sheet : sheets) {
    const auto isNote = [](const VNKFlowItem& item) { return item.placed == VNKFlowPlaced::Foot; };
    const auto isEmpty = [&isNote](const VNKFlowColumn& column) {
      return std::ranges::all_of(column.items, isNote) && column.placed.empty();
    };
    sheet->brought = true;
    // Tells whether an added page has become empty, so it has to follow carry. Notes at the foot
    // don't count as content.
    sheet->added = vnkPageIsAdded(sheet->page) && std::ranges::all_of(sheet->columns, isEmpty);
    // The first thing that left the page tells which home sheet and column its layout goes by.
    const auto arrived = std::ranges::find(moving, sheet->page, &Moving::page);
    if (sheet->added && arrived != moving.end())
      vnkFlowLayOut(*sheet, *state.FindSheet(arrived->note->home), *arrived->to);
  }
  return true;
}

}  // namespace

void vnkFlowNoteFilled(const VNKFlowSheet& sheet, VNKFlowColumn& column, const VNKFlowSheet& home,
                       const VNKFlowColumn& to) {
  DKDoc* doc = sheet.page->doc;
  // Within a page the addresses of the columns give their order, and between pages their places in
  // the document do. Once set, the mark stays, whatever later calls find.
  column.filled |= sheet.page == home.page ? &to > &column
                                           : dkDocFindPage(doc, home.page->ref) > dkDocFindPage(doc, sheet.page->ref);
}

bool vnkFlowStays(const DKTLStory& story) {
  return story.flow && story.chars.size() >= story.flow->staysFrom;
}

VNKFlowSheet& vnkFlowGetSheet(DKTLStory& story, DKPage* page) {
  VNKColumnFlow& state = *story.flow;
  if (VNKFlowSheet* known = state.FindSheet(page)) return *known;
  std::vector<DKPage*> pages = vnkPageFindMovedTogether(page);
  // If one of these pages has been read already, bringing things home together is no longer
  // possible. Then this page is read alone, as it stands, and its notes are forgotten.
  const bool any = !pages.empty() && std::ranges::none_of(pages, [&](auto* each) { return state.FindSheet(each); });
  if (!any) pages = {page};
  // All sheets are added before bringHome takes pointers to them and their columns.
  for (DKPage* each : pages) state.sheets.push_back(vnkFlowReadSheet(story, each));
  if (!any || !bringHome(story, pages)) vnkPageForgetMoved(page);
  for (DKPage* each : pages) vnkFlowListRooms(*state.FindSheet(each));
  return *state.FindSheet(page);
}

bool vnkFlowIsGone(const DKTLStory& story, const DKTLLine& line) {
  // Compares addresses, so `line` must be the element of story.lines itself and not a copy.
  return &line == &story.lines.back() && line.end - line.first <= 1 && story.paras.size() > 1 &&
         dkTLParaStart(story, static_cast<std::uint32_t>(story.paras.size() - 1)) == line.first &&
         story.chars.back().flags & DKTL_BESIDE && story.paras.back().before.letters > 0;
}

std::vector<VNKFlowMark> vnkFlowGetMarks(const DKTLStory& story) {
  std::vector<VNKFlowMark> marks;
  for (const DKTLLine& line : story.lines)
    if (!vnkFlowIsGone(story, line))
      marks.push_back({line.galley, line.end - line.first, line.y, static_cast<double>(line.size), line.width,
                       line.texts.empty() ? nullptr : line.texts.front(), (line.flags & DKTL_LINE_FIRST) != 0});
  return marks;
}

void vnkFlowNoteSeen(DKTLStory& story) {
  VNKColumnFlow& state = *story.flow;
  // `seen` starts anew with each call, while `own` keeps the texts of earlier ones. Lines that
  // don't fit their frame are left out of `seen`, but their texts still count as the story's own.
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

void vnkFlowBeginAt(DKTLStory& story, std::uint32_t number, const VNKFlowBegin& line) {
  DKTLGalley& galley = story.galleys[number];
  const double by = line.base - galley.top;
  if (std::fabs(by) < kFlowSame && line.size == galley.topSize) return;
  // Keeps the values from before the first change, so it has to come before the assignments, and
  // later calls don't replace them.
  story.flow->begins.try_emplace(number, VNKFlowBegin{galley.top, galley.topSize});
  galley.topSize = line.size;
  // From a top of 700 to a base of 688, `filled` and `foot` go down by 12 too, so the frame keeps
  // its height.
  galley.top += by;
  galley.filled += by;
  galley.foot += by;
}

// The result points into `notes`, which must outlive it. Of boxes with the same area the first one
// wins.
const VNKMoved* vnkFlowFindNote(const std::vector<VNKMoved>& notes, const DKTLLine& line) {
  const VNKMoved* found = nullptr;
  for (const VNKMoved& each : notes)
    if (each.Has(lineBox(line)) && (!found || rectArea(each.box) < rectArea(found->box))) found = &each;
  return found;
}

// Needs at least one line. Each line is compared with the first, so small differences can't add up
// from line to line.
bool vnkFlowStandsTogether(const DKTLStory& story) {
  if (story.galleys.size() != 1) return false;
  const std::vector<VNKMoved> notes = vnkPageGetMoved(story.galleys.front().page);
  const VNKMoved* first = vnkFlowFindNote(notes, story.lines.front());
  return first && std::ranges::all_of(story.lines, [&](const DKTLLine& line) {
           const VNKMoved* note = vnkFlowFindNote(notes, line);
           return note && note->home == story.galleys.front().page && std::fabs(note->by.x) < kFlowSameLeft &&
                  pointsNear(note->by, first->by, kFlowSame);
         });
}
