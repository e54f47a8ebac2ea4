/*
 * Keeps the known stories of a document usable while one of them changes. VNKOtherStories notes at
 * its start which of them match their pages, and at its end gives these the new change counts of
 * the pages. When objects have moved, vnkStoriesFollow shifts the stories they belong to and
 * stores them, but forgets those that were torn apart; vnkFramesFollow then corrects the frames of
 * the texts that weren't stored. The state they share lies in caches of the document.
 */
#include "corvan2/flow/state/knownstories.h"

#include <algorithm>
#include <cmath>
#include <set>
#include <utility>

#include "dkd/document/dkpage.h"
#include "dkd/layout/dkgalleyio.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/layout/dktlstore.h"

// An expired life is the sign by which the code below passes over a story, neither shifting it nor
// giving it new counts.
void vnkStoryForget(DKTLStory& story) {
  for (DKTLPageSeen& page : story.pages) page.life.reset();
}

// Stories that were made for distant pages can have frames in common.
static bool overlap(const DKTLStory& a, const DKTLStory& b) {
  // A galley without a stored frame has none in common with another, or two nulls would count as
  // the same frame.
  return std::any_of(a.galleys.begin(), a.galleys.end(), [&b](const DKTLGalley& galley) {
    return std::any_of(b.galleys.begin(), b.galleys.end(),
                       [&galley](const DKTLGalley& other) { return galley.stored && galley.stored == other.stored; });
  });
}

namespace {

// Maps have ten thousand texts, and nobody asks all of them several times for each key: whoever shows a story again
// while it changes takes the others over from who began.
struct ManyOthers {
  const DKTLStory* changing = nullptr;
  // Borrowed from the block that began, whose destructor clears it before its list goes.
  const std::vector<std::shared_ptr<DKTLStory>>* stories = nullptr;
  std::uint64_t seen = 0;  ///< the document's changes when they last held
};

std::uint64_t countChanges(const DKDoc* doc) {
  std::uint64_t count = 0;
  for (const DKPageSlot& slot : doc->pages) count += dkPageSlotGetChangeCount(slot);
  return count;
}

}  // namespace

VNKOtherStories::VNKOtherStories(DKDoc* doc, const DKTLStory* changing) : doc_(doc) {
  constexpr std::size_t kMany = 1000;
  VNKKnownStories& known = dkDocCache<VNKKnownStories>(doc);
  ManyOthers& many = dkDocCache<ManyOthers>(doc);
  // A block within another for the same story gathers nothing: its list stays empty, and its
  // destructor borrows the shared one. The count still goes up, since the destructor lowers it in
  // any case.
  if (changing && many.changing == changing) {
    ++known.changing;
    return;
  }
  // Long jobs let pages go, and needn't keep their stories.
  if (known.changing++ == 0)
    std::erase_if(known.pages, [changing](const auto& each) {
      // An entry that holds the changing story stays even when its page has expired, for erasing
      // it would drop a reference to that story.
      const VNKKnownStories::OfPage& of = each.second;
      return of.life.expired() &&
             std::ranges::find(of.stories, changing, &std::shared_ptr<DKTLStory>::get) == of.stories.end();
    });
  for (const auto& [ref, of] : known.pages) {
    if (of.life.expired()) continue;
    // A story over two pages gets into the list twice, which does no harm: giving it the same
    // counts again changes nothing.
    for (const auto& each : of.stories)
      if (each.get() != changing && dkTLStoryIsCurrent(*each) && !(changing && overlap(*each, *changing)))
        others_.push_back(each);
  }
  if (changing && !many.changing && others_.size() > kMany) many = {changing, &others_, countChanges(doc)};
}

VNKOtherStories::~VNKOtherStories() {
  --dkDocCache<VNKKnownStories>(doc_).changing;
  ManyOthers& many = dkDocCache<ManyOthers>(doc_);
  const std::vector<std::shared_ptr<DKTLStory>>& others = others_.empty() && many.stories ? *many.stories : others_;
  // Both must be known before the pointers are cleared, and these are cleared before the early
  // return, or they would outlive the list.
  const bool ends = many.stories == &others_, shared = &others == many.stories;
  const std::uint64_t changes = shared ? countChanges(doc_) : 0;
  if (ends) many.changing = nullptr, many.stories = nullptr;
  // If the count was 40 and an inner block ends at 43, that block goes through the list and notes
  // 43. An outer one that also ends at 43 has nothing left to do.
  if (shared && std::exchange(many.seen, changes) == changes) return;
  const auto isWhole = [](const DKTLLine& line) {
    return std::none_of(line.texts.begin(), line.texts.end(), [](const DKText* text) { return text->excluded; });
  };
  for (const auto& each : others) {
    const bool gone =
        std::any_of(each->pages.begin(), each->pages.end(), [](auto& seen) { return seen.life.expired(); });
    // A story with an excluded text gets no new counts, so it stays out of date and isn't taken
    // for whole.
    if (gone || dkTLStoryIsCurrent(*each) || !std::all_of(each->lines.begin(), each->lines.end(), isWhole)) continue;
    // This holds because the story matched its pages when the block began and shares no stored
    // frame with the changing one.
    for (DKTLPageSeen& seen : each->pages) seen.changeCount = seen.page->changeCount;
  }
}

namespace {

using Ways = std::unordered_map<const DKVisual*, Point>;

// The first text speaks for its line. A line without texts, or whose first text stayed, has not
// moved.
Point wayOf(const DKTLLine& line, const Ways& moved) {
  const auto found = line.texts.empty() ? moved.end() : moved.find(line.texts.front());
  return found == moved.end() ? Point() : found->second;
}

using Visuals = std::unordered_set<const DKVisual*>;

// Frames that some of their lines have left for another column or page.
std::set<std::uint32_t> findParted(const DKTLStory& story, const Ways& moved, const Visuals& gone) {
  constexpr double kAside = 1;  // point
  std::unordered_map<std::uint32_t, double> aside;
  std::set<std::uint32_t> parted;
  for (const DKTLLine& line : story.lines) {
    const DKMatrix& turn = story.galleys[line.galley].turn;
    const Point by = wayOf(line, moved);
    // Only the way along the lines counts: for upright text, where a is 1 and b is 0, that is
    // by.x. Lines moved aside by 0, 0 and 200 part their frame, but one that only went 300 down
    // doesn't.
    const double along = by.x * turn.a + by.y * turn.b;
    if (std::fabs(aside.try_emplace(line.galley, along).first->second - along) > kAside ||
        std::ranges::any_of(line.texts, [&gone](const DKText* text) { return gone.contains(text); }))
      parted.insert(line.galley);
  }
  return parted;
}

// Such lines stand at the edge of the frame beside theirs now. A paragraph that ran through both is only whole when
// they are read together. What people have typed there stays as it is.
void forgetBeside(const DKTLStory& story, const std::set<std::uint32_t>& parted) {
  for (std::size_t i = 1; i < story.lines.size() && !story.edited; ++i) {
    const std::uint32_t above = story.lines[i - 1].galley, own = story.lines[i].galley;
    // A first line begins a paragraph, so none runs across the border before it.
    if (above == own || story.lines[i].flags & DKTL_LINE_FIRST) continue;
    if (!parted.contains(above) && !parted.contains(own)) continue;
    for (const DKTLGalley& galley : {story.galleys[above], story.galleys[own]})
      dkPageForgetFrames(galley.page, {galley.stored});
  }
}

// A story whose objects were moved by somebody else.
void followObjects(DKTLStory& story, const Ways& moved) {
  std::unordered_set<std::uint32_t> known;
  for (DKTLLine& line : story.lines) {
    const Point by = wayOf(line, moved);
    DKTLGalley& galley = story.galleys[line.galley];
    DKMatrix upright;
    if (!calcInverseMatrix(upright, galley.turn)) continue;
    // The difference of two points drops the offset of the matrix: if that is (50, 700) and the
    // way (0, -12), the points are (-50, -700) and (-50, -712), which leaves (0, -12).
    const Point from = dkPointTransform({0, 0}, upright), to = dkPointTransform(by, upright);
    const double dx = to.x - from.x, dy = to.y - from.y;
    // The frame goes once, the way of its first line, while each line goes its own.
    if (known.insert(line.galley).second) {  // its first line
      galley.top += dy;
      galley.box = {galley.box.top + dy, galley.box.left + dx, galley.box.bottom + dy, galley.box.right + dx};
      for (Rect& place : galley.around) place = {place.top + dy, place.left + dx, place.bottom + dy, place.right + dx};
      galley.foot += dy;
      galley.lowest += dy;
      galley.filled += dy;
      dkTLMoveOriginals(story, line.galley, dx);
    }
    line.x += dx;
    line.y += dy;
    line.shown = {line.shown.x + dx, line.shown.y + dy};
  }
  for (DKTLMark& mark : story.marks) {
    const auto found = moved.find(mark.path);
    if (found != moved.end()) mark.place = {mark.place.x + found->second.x, mark.place.y + found->second.y};
  }
  dkTLOriginalsFollow(story, moved);
  story.followers = nullptr;
  story.flow = nullptr;
}

}  // namespace

void vnkFramesFollow(const std::unordered_map<const DKVisual*, Point>& moved,
                     const std::unordered_set<const DKVisual*>& stored) {
  struct Moved {
    Point by, most;  // the least and the most of its texts
    std::uint32_t texts = 0;
    bool together = false;
  };
  std::map<DKTextFrame*, Moved> frames;
  std::vector<std::pair<DKTextLayout*, Point>> texts;
  for (const auto& [visual, by] : moved) {
    const bool isText = visual->kind == DKVisualKind::Text && !stored.contains(visual);
    DKTextLayout* layout = isText ? static_cast<const DKText*>(visual)->layout : nullptr;
    if (!layout) continue;
    texts.emplace_back(layout, by);
    Moved& frame = frames[layout->frame];
    if (frame.texts++ == 0) frame.by = frame.most = by;
    frame.by = {std::min(frame.by.x, by.x), std::min(frame.by.y, by.y)};
    frame.most = {std::max(frame.most.x, by.x), std::max(frame.most.y, by.y)};
  }
  for (auto& [frame, each] : frames) {
    // A frame of 3 texts that all went by (0, -12) moves along. If only 2 of them went, or their
    // ways differ by more than the tolerance, it counts as pushed.
    each.together = each.texts == frame->texts && pointsNear(each.by, each.most, 0.01);
    if (each.together)
      for (Point& p : frame->quad.p) p = {p.x + each.by.x, p.y + each.by.y};
    else
      frame->pushed = true;  // dkPageCheckFrames forgets them, unless they come together
  }
  // A second pass, since only after all texts are counted is it known whether their frame moved as
  // one.
  for (const auto& [layout, by] : texts)
    if (frames.at(layout->frame).together) layout->place = {layout->place.x + by.x, layout->place.y + by.y};
}

void vnkStoriesFollow(const DKTLStory& changing, const std::unordered_map<const DKVisual*, Point>& moved,
                      const std::unordered_set<const DKVisual*>& gone) {
  // The changing story must have at least one page.
  DKDoc* doc = changing.pages.front().page->doc;
  std::set<DKTLStory*> seen;
  std::unordered_set<const DKVisual*> stored;
  for (const auto& [ref, of] : dkDocCache<VNKKnownStories>(doc).pages) {
    for (const auto& story : of.stories) {
      const auto isGone = [](const DKTLPageSeen& page) { return page.life.expired(); };
      // A story over several pages is met once for each, and must not be shifted twice.
      if (story.get() == &changing || !seen.insert(story.get()).second || std::ranges::any_of(story->pages, isGone) ||
          dkTLStoryIsCurrent(*story))  // nothing has moved on its pages
        continue;
      // This comes before the test for moved texts, since a story may have lost texts to another
      // page while none of its own moved.
      if (const std::set<std::uint32_t> parted = findParted(*story, moved, gone); !parted.empty()) {
        vnkStoryForget(*story);
        forgetBeside(*story, parted);
        continue;
      }
      const auto isMoved = [&moved](const DKText* text) { return moved.contains(text); };
      if (std::ranges::none_of(story->lines,
                               [&](const DKTLLine& line) { return std::ranges::any_of(line.texts, isMoved); }))
        continue;
      followObjects(*story, moved);
      dkTLStoreLayout(*story, true);
      // These already have their new places, and vnkFramesFollow would shift them a second time.
      for (const DKTLLine& line : story->lines) stored.insert(line.texts.begin(), line.texts.end());
    }
  }
  vnkFramesFollow(moved, stored);
}
