/*
 * Restacks the footnotes of a strip when their signs change pages. Add measures what stands at the
 * foot of a page: nodes with text go to their notes, the others are rules. Begin sets the notes
 * back to their first pages, Follow sends them after their signs, and TopOf and GetWays work out
 * the new places from that. Heights grow upwards, so a top is the greater number.
 */
#include "corvan2/flow/tree/stripnotes.h"

#include <algorithm>
#include <cmath>
#include <ranges>

void VNKStripNotes::Add(DKPage* page, int number, const std::vector<const VNKFootnote*>& notes) {
  if (notes.empty()) return;
  std::unordered_set<const DKVisual*> others;
  for (const auto& each : vnkPageMakeTree(page).nodes)
    if (std::ranges::none_of(notes, [&](const VNKFootnote* note) { return note->things.contains(each.first); }))
      others.insert(each.first);
  // Notes and rules point into this tree, so feet_ has to keep it.
  Foot foot{vnkPageMakeTree(page, others), {}, -HUGE_VAL, HUGE_VAL, 0};
  const std::size_t first = notes_.size();
  for (const VNKFootnote* each : notes) {
    Note note{*each, number, number, {}, -HUGE_VAL, HUGE_VAL};
    vnkNodeForEach(*foot.tree.root, [&](const VNKNode& node) {
      if (node.visuals.empty() || !each->things.contains(node.visuals.front())) return;
      foot.top = std::max(foot.top, node.box.top);
      foot.bottom = std::min(foot.bottom, node.box.bottom);
      if (!node.HasText()) return foot.rules.push_back(&node);
      note.nodes.push_back(&node);
      note.top = std::max(note.top, node.box.top);
      note.bottom = std::min(note.bottom, node.box.bottom);
    });
    if (note.nodes.empty()) continue;
    // Takes notes to come from top to bottom: a bottom of 120 above a top of 112 gives 8. The last
    // pair measured counts for all pages.
    if (notes_.size() > first) white_ = notes_.back().bottom - note.top;
    notes_.push_back(std::move(note));
  }
  if (notes_.size() == first) return;
  foot.head = foot.top - notes_[first].top;
  bottom_ = feet_.empty() ? foot.bottom : std::min(bottom_, foot.bottom);
  feet_.emplace(number, std::move(foot));
}

std::optional<double> VNKStripNotes::TopAtFirst(int page) const {
  const auto foot = feet_.find(page);
  return foot == feet_.end() ? std::nullopt : std::optional(foot->second.top);
}

bool VNKStripNotes::isUnchanged(int page) const {
  return std::ranges::all_of(notes_, [page](const Note& note) {
    return (note.home == page) == (note.at == page) && (note.at != page || note.more == 0);
  });
}

bool VNKStripNotes::Grow(const DKVisual* text, double by) {
  const auto holds = [text](const Note& note) { return note.note.things.contains(text); };
  const auto found = std::ranges::find_if(notes_, holds);
  if (found != notes_.end()) found->more = by;
  return found != notes_.end();
}

bool VNKStripNotes::GrownStays() const {
  return std::ranges::all_of(notes_, [](const Note& note) { return note.more == 0 || note.at == note.home; });
}

std::optional<VNKStripNotes::Place> VNKStripNotes::place(int page) const {
  const auto own = feet_.find(page);
  const Foot& like = own == feet_.end() ? feet_.begin()->second : own->second;
  Place found{own == feet_.end() ? bottom_ : like.bottom, {}};
  // Stacks from the foot up. With a bottom of 50, white_ of 8 and a last note 20 high, the one
  // before gets its bottom at 78; if that was at 85, it goes up by -7.
  for (const Note& note : notes_ | std::views::reverse) {
    if (note.at != page) continue;
    if (!found.notes.empty()) found.top += white_;
    found.notes.emplace_back(&note, found.top - note.bottom);
    found.top += note.top - note.bottom + note.more;
  }
  if (found.notes.empty()) return {};
  found.top += like.head;
  return found;
}

std::optional<double> VNKStripNotes::TopOf(int page) const {
  if (feet_.empty()) return {};
  // The measured top is kept here, for place() would set each gap to white_.
  if (isUnchanged(page)) return TopAtFirst(page);
  const std::optional<Place> now = place(page);
  return now ? std::optional(now->top) : std::nullopt;
}

void VNKStripNotes::Begin() {
  // What Grow has set stays.
  for (Note& note : notes_) note.at = note.home, note.moves = 0;
}

bool VNKStripNotes::Follow(const std::function<int(const VNKFootnote& note, int home)>& find,
                           const std::function<void(const VNKFootnote& note, int home)>& hold) {
  constexpr int kMost = 2;  // times that one goes to and fro
  bool moved = false;
  for (Note& note : notes_) {
    const int at = find(note.note, note.home);
    if (at < 0 || at == note.at) continue;
    // Only ways back to an earlier page count. The third one calls hold, and the note still goes
    // there.
    if (at < note.at && ++note.moves > kMost) hold(note.note, note.home);
    note.at = at;
    moved = true;
  }
  return moved;
}

std::vector<VNKStripNotes::Way> VNKStripNotes::GetWays() const {
  std::vector<Way> ways;
  int last = 0;
  // Homes count, too, so that a last page without notes any more still loses its rule.
  for (const Note& note : notes_) last = std::max({last, note.home, note.at});
  for (int page = 0; page <= last; ++page) {
    if (isUnchanged(page)) continue;
    const std::optional<Place> now = place(page);
    if (now)
      for (const auto& [note, up] : now->notes)
        for (const VNKNode* node : note->nodes) ways.push_back({node, note->home, page, up});
    const auto own = feet_.find(page);
    // A page without its own foot gets here only when notes have come to it, and takes copies of
    // the first foot's rules.
    const auto& [from, foot] = own == feet_.end() ? *feet_.begin() : *own;
    for (const VNKNode* rule : foot.rules)
      ways.push_back({rule, from, now ? page : -1, now ? now->top - foot.top : 0, from != page});
  }
  return ways;
}
