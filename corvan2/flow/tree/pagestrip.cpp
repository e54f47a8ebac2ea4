/*
 * Joins pages into one strip, measured downwards, and cuts it again after its edited page changed.
 * Learn fills `read_` with what was there, and Cut builds `things_` and `items_` from it: two
 * lists in step, where a thing holds its new place and its item the old one. Cut first shifts what
 * follows the change, then divides the strip into pages until the footnotes agree with their
 * signs. The questions below compare both lists, so they have a meaning only after Cut. Pages are
 * counted by columns here, so several numbers may share one DKPage.
 */
#include "corvan2/flow/tree/pagestrip.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <span>
#include <unordered_map>

#include "corvan2/flow/tree/cuthabits.h"
#include "corvan2/flow/tree/strippush.h"
#include "corvan2/page/tree/nodeslike.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpathgeom.h"

// Cut starts from `read_` each time and leaves its things as they were, so one Learn serves many
// tries with other changes.
bool VNKPageStrip::Learn() {
  return vnkStripLearn(read_, vnkStripFindCutHabits(read_.pages));
}

// The node that a page has of a ground.
const VNKNode* VNKPageStrip::findNode(const VNKStripItem::Piece& piece) const {
  return pages()[piece.page].tree.Find(piece.visual);
}

// Nobody knows how much more room something needs that had too little for another reason than its height. Where notes
// stand on its page, these were the reason.
void VNKPageStrip::forgetNeeds(std::size_t i) {
  // HUGE_VAL stays as it is. A finite need becomes HUGE_VAL on a page without notes, and 0 on one
  // with notes.
  double& needs = things_[i].needs;
  needs = needs == HUGE_VAL || (needs > 0 && !pages().notes.TopAtFirst(pages().NotesOf(items_[i].page))) ? HUGE_VAL : 0;
}

// What stands on the pages behind follows the first one.
void VNKPageStrip::pushPages(VNKStripPush& push) {
  // Nodes that go on from an earlier page: all pieces but the first of each item.
  std::unordered_set<const VNKNode*> cut;
  for (const VNKStripItem& item : items_)
    for (std::size_t i = 1; i < item.pieces.size(); ++i) cut.insert(findNode(item.pieces[i]));
  // Has to be done for all pages before push.Of and push.OfFoot are asked below.
  for (std::size_t i = 1; i < pages().all.size(); ++i)
    push.Push(*pages().all[i].tree.root, pages().all[i].begin + pages().TopOf(static_cast<int>(i)), cut);
  // A line between the rows of a cut table goes with the row below it, and the shadow of a card with its text.
  const auto downOf = [&](const VNKStripItem& item) {
    // A single piece that is clearly lower than its node is only a part of it, such as a line
    // between rows.
    const bool isPart =
        item.pieces.size() == 1 && item.pieces.front().box.height() < item.node->box.height() - 2 * kVNKStripSame;
    if (!isPart || !cut.contains(item.node)) return push.Of(*item.node);
    const double level = item.pieces.front().box.top;
    const VNKNode* next = nullptr;
    // Looks for the highest text whose base is below the piece. If none is, the piece goes with
    // the foot of the node.
    for (const VNKNode* text : vnkNodeGetTexts(*item.node))
      if (text->base < level && (!next || text->base > next->base)) next = text;
    return next ? push.Of(*next) : push.OfFoot(*item.node);
  };
  for (std::size_t i = 0; i < things_.size(); ++i) {
    VNKStripThing& thing = things_[i];
    const VNKStripItem& item = items_[i];
    // Things that begin on the first page were shifted by Cut already. New lines may have no node
    // and stay where they were put.
    const double down = item.page > 0 && item.node ? downOf(item) : 0;
    thing.from += down;
    // A thing in several pieces ends where its last piece does, so its foot may move farther than
    // its head and it gets higher or lower.
    thing.to += item.pieces.size() > 1 ? push.OfFoot(*findNode(item.pieces.back())) : down;
    // What moves up may find room on a page that it didn't fit on before, so its old need tells
    // nothing any more.
    if (down < 0) forgetNeeds(i);
  }
}

// Text in columns goes on from one to the next.
void VNKPageStrip::pushColumns(double down) {
  // `down` is how much farther the edited column reaches. If it ended at 700 and now ends at 724,
  // all behind it moves by 24, and a thing that begins in it and ends in the next column keeps its
  // head and gets 24 higher.
  for (std::size_t i = 0; i < things_.size(); ++i) {
    VNKStripThing& thing = things_[i];
    const VNKStripItem& item = items_[i];
    if (item.page > pages().edited && item.node) thing.from += down;
    const int last = item.pieces.empty() ? item.page : item.pieces.back().page;
    if (last > pages().edited && item.node) thing.to += down;
    if (down < 0) forgetNeeds(i);
  }
}

void VNKPageStrip::Cut(const VNKTreeMoves& moves, const std::unordered_set<const DKVisual*>& gone,
                       const std::vector<VNKStripLine>& lines) {
  // Both lists are built anew, so indices and pointers into them from an earlier cut are void.
  things_.clear();
  items_.clear();
  VNKStripPush push(pages().all.front().tree.root->box);
  double before = 0, now = 0;  // where the first column ends
  std::unordered_map<const VNKNode*, std::size_t> known;
  int paras = 0;
  // The only way into both lists here, which keeps them in step. It also notes how far the edited
  // column reaches now, but not by things that go on behind it.
  const auto add = [&](const VNKStripThing& thing, const VNKStripItem& item) {
    things_.push_back(thing);
    items_.push_back(item);
    if (item.page != pages().edited || item.pieces.size() > 1) return;
    push.AddNow(thing.left, thing.right, thing.to);
    now = std::max(now, thing.to);
  };
  for (std::size_t i = 0; i < read_.things.size(); ++i) {
    VNKStripThing thing = read_.things[i];
    const VNKStripItem& item = read_.items[i];
    // Ends as one more than the greatest number in use, so new paragraphs can't join old ones.
    paras = std::max(paras, thing.para + 1);
    // Indices into `read_.things`, not into `things_`, whose numbers differ once something is gone
    // or split up.
    known[item.node] = i;
    if (item.page == pages().edited && item.pieces.size() < 2) {
      push.AddBefore(thing.left, thing.right, thing.to);
      before = std::max(before, thing.to);
    }
    const bool isOwn =
        std::ranges::any_of(item.node->visuals, [&gone](const DKVisual* each) { return gone.contains(each); });
    if (item.page == pages().edited) {
      const bool isDrawn = item.pieces.size() == 1, goesOn = item.pieces.size() > 1;  // then its foot follows later
      // What is drawn asks for its top and its bottom apart, as it may have to stretch around
      // something that grew within it. A line of text moves as a whole.
      thing.from += isDrawn ? moves.At(*item.node, item.pieces.front().box.top) : moves.Of(*item.node);
      if (!goesOn) thing.to += isDrawn ? moves.At(*item.node, item.pieces.front().box.bottom) : moves.Of(*item.node);
    }
    // A node with anything gone is not taken over as it was: its text comes back by `lines`, if at
    // all.
    if (!isOwn) {
      add(thing, item);
      continue;
    }
    // What stands on such a line goes by itself, and stays as high as it is.
    for (DKVisual* each : item.node->visuals)
      if (!gone.contains(each) && item.pieces.empty()) {
        // The base lies `up` below the head of the line. With a base of 500, `up` 10 and a top of
        // 512 this is -2, so the thing begins 2 above the line.
        const double below = item.node->base + thing.up - each->bbox.top;
        VNKStripThing own = thing;
        own.kind = VNKStripKind::Whole;
        own.from += below;
        own.to = own.from + each->bbox.height();
        add(own, {item.page, item.at + below, item.node, {{item.page, each, each->bbox}}});
      }
  }
  const VNKStripThing* last = nullptr;
  for (std::size_t i = 0; i < lines.size(); ++i) {
    const VNKStripLine& line = lines[i];
    const auto was = line.node ? known.find(line.node) : known.end();
    // A line that was there keeps its own height, and a new one takes that of the line before it.
    // Only without both is the height worked out from the size.
    const VNKStripThing* like = was != known.end() ? &read_.things[was->second] : last;
    const double height = like ? like->to - like->from : read_.leading * line.size;
    const double up = like ? like->up : kVNKMiddleOfLine * line.size + height / 2;
    // Page heights grow upwards and the strip downwards. On a page that begins at 0 with its top
    // at 760, a base of 700 and `up` 10 give 50. GetBase turns this round.
    const double from = pages()[line.page].begin + pages().TopOf(line.page) - line.base - up;
    const double left = pages().LeftOf(line.page);
    VNKStripThing thing{VNKStripKind::Line, 0, 0, 0, 0};
    if (was != known.end())
      thing = read_.things[was->second];  // with all that tells why its page was cut there
    else if (last)
      thing.footless = last->footless, thing.title = last->title, thing.spare = last->spare,
      thing.frame = last->frame;  // it looks as that does
    thing.left = line.left - left, thing.right = line.right - left;
    thing.from = from, thing.to = from + height;
    thing.size = line.size, thing.up = up;
    // A new line joins the paragraph of the line before it, unless it begins one or is the first
    // of all.
    if (was == known.end()) thing.para = last && !line.begins ? last->para : paras++;
    add(thing, {line.page, from - pages()[line.page].begin, line.node, {}, i});
    // Taken again after each line, as a growing vector moves its things.
    last = &things_.back();
  }
  // Both need the old and the new ends complete, so this waits until all things and lines are in.
  pages().HasColumns() ? pushColumns(now - before) : pushPages(push);
  constexpr int kMostTries = 12;
  read_.pages.notes.Begin();
  // Notes and cut depend on each other: a sign that changes its page takes its note along, which
  // changes the room for lines. So it is cut again until no note moves, and after the last try the
  // cut stays as it is.
  for (int tries = 0; tries < kMostTries; ++tries) {
    begins_ = vnkStripCut(things_, pages().GetHeights(), read_.habits);
    if (!followSigns(lines)) break;
  }
  // Only now, since notes put into `things_` earlier would be cut like text.
  moveNotes();
}

// Whether some footnote has to go to another page. Then there is room for other lines.
bool VNKPageStrip::followSigns(const std::vector<VNKStripLine>& lines) {
  // The same label may stand on several pages, so the sign nearest to the home of the note is
  // taken, and the first one of equals. New lines are asked by their labels, as they may have no
  // node.
  const auto findSign = [&](const VNKFootnote& note, int home) {
    std::optional<std::size_t> found;
    for (std::size_t i = 0; i < things_.size(); ++i) {
      const VNKStripItem& item = items_[i];
      const bool holds = item.line
                             ? std::ranges::find(lines[*item.line].signs, note.label) != lines[*item.line].signs.end()
                             : std::ranges::find(item.node->visuals, note.sign) != item.node->visuals.end();
      if (holds && (!found || std::abs(item.page - home) < std::abs(items_[*found].page - home))) found = i;
    }
    return note.sign ? found : std::nullopt;
  };
  return read_.pages.notes.Follow(
      [&](const VNKFootnote& note, int home) {
        const std::optional<std::size_t> sign = findSign(note, home);
        // The sign is gone, and its note goes with it.
        if (!sign) return -1;
        // One that stands in another column than its sign stays there, unless that goes farther.
        const int was = pages().NotesOf(items_[*sign].page), now = pages().NotesOf(things_[*sign].page);
        // With the sign in column 0 and its note in column 1, the note stays in 1 while the sign
        // moves to 1, and follows once the sign gets to 2.
        return was == home || now > std::max(was, home) ? now : home;
      },
      [&](const VNKFootnote& note, int home) {
        // The changed need stays for the next try of Cut, as the things are not built anew between
        // tries.
        if (const std::optional<std::size_t> sign = findSign(note, home)) things_[*sign].needs = HUGE_VAL;
      });
}

// Notes that come or go are kept in `rules_`, and those that only move become things behind all
// others.
void VNKPageStrip::moveNotes() {
  rules_.clear();
  for (const VNKStripNotes::Way& way : pages().notes.GetWays()) {
    if (way.copy || way.to < 0) {
      rules_.push_back(way);
      continue;
    }
    const Rect& box = way.node->box;
    const double from = pages().TopOf(way.from) - box.top, to = pages().TopOf(way.to) - box.top - way.up;
    VNKStripThing thing{VNKStripKind::Note, box.left, box.right, 0, 0};
    // `from` and `to` stay 0, since a note has no place in the strip: only its page and `at`
    // count. That is why Note leaves notes out.
    thing.page = thing.last = way.to;
    thing.at = to;
    things_.push_back(thing);
    items_.push_back({way.from, from, way.node});
  }
}

// `pages` has an entry for each column and has to reach as far as the last page of any thing, as
// these numbers are used as indices unasked.
void VNKPageStrip::Note(const std::vector<DKPage*>& pages) const {
  std::vector<double> first(pages.size(), HUGE_VAL), last(pages.size(), -HUGE_VAL);
  for (const VNKStripThing& thing : things_) {
    if (thing.kind == VNKStripKind::Note) continue;
    const auto begin = static_cast<std::size_t>(thing.page), end = static_cast<std::size_t>(thing.last);
    const bool ground = thing.kind == VNKStripKind::Ground;
    // A ground says nothing about where text begins, and it counts for the end only if it stops
    // before the foot of the page, not where it is merely cut.
    if (!ground) first[begin] = std::min(first[begin], thing.from - thing.inset);
    if (!ground || thing.end < read_.pages.HeightOf(thing.last) - kVNKStripSame)
      last[end] = std::max(last[end], thing.to);
  }
  std::vector<std::optional<double>> gaps(pages.size());
  gaps.front() = this->pages().all.front().gap;
  // A gap is known only between two pages that both have something. If one ends at 1500 and the
  // next begins at 1512, it is 12.
  for (std::size_t i = 1; i < pages.size(); ++i)
    if (first[i] < HUGE_VAL && last[i - 1] > -HUGE_VAL) gaps[i] = first[i] - last[i - 1];
  const auto columns = static_cast<std::size_t>(read_.pages.columns);
  for (std::size_t i = 0; i + columns <= pages.size(); i += columns)
    read_.pages.NoteCut(pages[i], read_.habits, std::span(gaps).subspan(i, columns));
}

double VNKPageStrip::GetEnd(int page) const {
  const auto next = static_cast<std::size_t>(page) + 1;
  const double height = pages().HeightOf(page);
  // With begins of 0 and 680 and a height of 700 the page ends at 680. The last page has no next
  // begin, so its whole height counts.
  return pages().browser || next >= begins_.size() ? height : std::min(height, begins_[next] - begins_[next - 1]);
}

bool VNKPageStrip::IsEmptied(const DKPage* page) const {
  // `had` marks where things began at first, `has` all pages that they touch now. Things may go
  // beyond the pages that were read, hence the bound.
  std::vector<bool> had(pages().all.size()), has(pages().all.size());
  for (const VNKStripItem& each : read_.items) had[static_cast<std::size_t>(each.page)] = true;
  for (const VNKStripThing& each : things_)
    for (int i = each.page; i <= each.last && i < std::ssize(pages().all); ++i) has[static_cast<std::size_t>(i)] = true;
  bool any = false;
  for (std::size_t i = 0; i < had.size(); ++i) {
    if (pages().all[i].page != page) continue;
    // One column in use is enough to keep the page.
    if (has[i]) return false;
    any |= had[i];
  }
  return any;
}

bool VNKPageStrip::Flows() const {
  // The things don't show a note that got higher, so this is asked apart.
  if (grown_) return true;
  // If all of the last page was deleted, no thing is left whose places could be compared.
  if (pages().all.back().page != pages().all.front().page && IsEmptied(pages().all.back().page)) return true;
  for (std::size_t i = 0; i < things_.size(); ++i)
    if (things_[i].page != items_[i].page ||
        (things_[i].page != pages().edited && !vnkStripIsNear(things_[i].at, items_[i].at)))
      return true;
  return false;
}

// What a browser shows its pages through cuts nothing that comes there, and holds grounds that it would lie under.
static bool isWindow(const DKPage* page, const DKGroup* group) {
  constexpr double kSame = 1;  // points
  // The clip has to be at least as large as the window, but for a point, so smaller clips within
  // the page are no window.
  const std::optional<Rect>& window = dkPageGetContent(const_cast<DKPage*>(page))->window;
  return window && group->type == DKGroup::Type::Clip && rectInsideTol(*window, dkPathGetBounds(group->path), kSame);
}

const DKVisual* VNKPageStrip::FindNext(const DKPage* page, const VNKStripThing* above) const {
  const VNKNode *next = nullptr, *below = nullptr;
  double at = HUGE_VAL, belowAt = HUGE_VAL;
  for (std::size_t i = 0; i < things_.size(); ++i) {
    const VNKStripThing& thing = things_[i];
    const VNKStripItem& item = items_[i];
    // New lines and lines from other pages are no anchors, as they weren't there before.
    if (thing.kind != VNKStripKind::Line || item.line || thing.page != item.page || pages()[item.page].page != page)
      continue;
    if (thing.from < at) next = item.node, at = thing.from;
    if (above && thing.from < belowAt && thing.left < above->right && thing.right > above->left)
      below = item.node, belowAt = thing.from;
  }
  // The highest line below `above` wins over the highest line of the page only if its `first` is
  // greater.
  if (below && below->first > next->first) next = below;
  const DKVisual* visual = next ? next->visuals.front() : nullptr;
  while (visual && visual->parent && visual->parent->parent && !isWindow(page, visual->parent)) visual = visual->parent;
  // Climbs until the parent is the root or the window, so that what is put there doesn't land
  // within a smaller group.
  return visual;
}

bool VNKPageStrip::LeavesCover() const {
  // A printed page with others before it is not the first one, so it can't be a cover.
  if (pages().browser && pages().before) return false;
  constexpr int kText = 3;       // lines of a paragraph
  constexpr double kWide = 15;   // ems
  constexpr double kFull = 0.5;  // of the page has lines
  constexpr double kLarge = 2;   // times a usual line
  // First, `read_` tells whether the page was a cover at all, then `things_` whether anything
  // crosses its end.
  std::map<int, int> lines;
  std::map<long, double> filled;  // by lines that begin at one place, as those of forms don't
  bool ends = pages().all.size() < 2, leaves = false;
  for (std::size_t i = 0; i < read_.things.size(); ++i) {
    const VNKStripThing& thing = read_.things[i];
    // With letters of 10 points a line has to be wider than 150 to count as running text. In
    // browsers any line of a paragraph does.
    const bool runs = thing.para >= 0 && (pages().browser || thing.right - thing.left > kWide * thing.size);
    if (read_.items[i].page == 0 && runs && ++lines[thing.para] >= kText) return false;
    const bool isTitle = thing.to - thing.from > kLarge * read_.line;
    // Rounded to whole points, so that lines with nearly the same left side add up.
    if (read_.items[i].page == 0 && thing.kind == VNKStripKind::Line && !isTitle)
      filled[std::lround(thing.left)] += thing.to - thing.from;
    ends |= read_.items[i].page == 1 && read_.things[i].needs == HUGE_VAL;
    ends |= read_.items[i].page == 0 && read_.things[i].parts && !pages().browser;
  }
  const double most = kFull * pages().HeightOf(0);
  if (std::ranges::any_of(filled, [most](const auto& lines) { return lines.second > most; })) return false;
  // For browsers only what leaves the page counts, and for others also what comes to it.
  for (std::size_t i = 0; i < things_.size(); ++i)
    leaves |= items_[i].page == 0 ? things_[i].last > 0 : things_[i].page == 0 && !pages().browser;
  return ends && leaves;
}

bool VNKPageStrip::ChangesLevelColumns() const {
  const DKPage* page = pages().all.back().page;
  // Asked only for text that ends early; otherwise the loop is never entered.
  for (std::size_t i = 0; i < things_.size() && read_.endsEarly; ++i) {
    const VNKStripItem& item = items_[i];
    // The first test guards the second: a thing may have gone beyond the last page that was read,
    // where there is nothing to look up.
    const bool there = things_[i].page >= std::ssize(pages().all) || pages()[things_[i].page].page == page ||
                       pages()[item.page].page == page;
    if (there && (things_[i].page != item.page || !vnkStripIsNear(things_[i].at, item.at))) return true;
  }
  return false;
}

// A change on the last page that was read may run on to the next, so it counts even if all still
// has room there. Old and new page are both asked, as a thing that left it makes room there.
bool VNKPageStrip::IsOpen() const {
  const int last = static_cast<int>(pages().all.size()) - 1;
  if (!pages().more) return false;
  for (std::size_t i = 0; i < things_.size(); ++i)
    if (std::max(things_[i].page, items_[i].page) >= last &&
        (things_[i].page != items_[i].page || !vnkStripIsNear(things_[i].at, items_[i].at)))
      return true;
  return false;
}

// With a top of 760, `at` 50 and `up` 10 the base is 700.
double VNKPageStrip::GetBase(std::size_t i) const {
  const VNKStripThing& line = things_[i];
  return pages().TopOf(line.page) - line.at - line.up;
}
