#include "corvan2/makeroom.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "corvan2/beginedit.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dkautofit.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dkreflow.h"
#include "dkd/layout/dktlshow.h"
#include "global/vnkerror.h"

namespace {

constexpr double kSame = 0.01, kSpare = 1;  // points
constexpr int kDeepest = 8;                 // frames below each other

bool sameSpace(const DKMatrix& a, const DKMatrix& b) {
  const auto same = [](double one, double other) { return std::fabs(one - other) < 1e-6; };
  return same(a.a, b.a) && same(a.b, b.b) && same(a.c, b.c) && same(a.d, b.d) && same(a.e, b.e) && same(a.f, b.f);
}

class Room {
 public:
  explicit Room(DKTLStory& story) : story_(story) {}

  int Run() {
    if (mayMatter(story_)) {
      const VNKErrorGuard guard;
      settle(story_, 0);
    }
    if (const int error = dkTLShow(story_)) return error;
    for (DKTLStory* moved : moved_) {
      if (const int error = dkTLShow(*moved)) return error;
      for (const DKTLDamage& damage : dkTLTakeDamage(*moved))
        dkTLAddDamage(story_, damage.page, damage.area, damage.annots);
    }
    // None of them was changed by somebody else.
    moved_.push_back(&story_);
    for (DKTLStory* each : moved_)
      for (DKTLPageSeen& seen : each->pages) seen.changeCount = seen.page->changeCount;
    return 0;
  }

 private:
  // Text that is fitted to its box pushes nobody.
  static bool mayMatter(const DKTLStory& story) {
    const DKTLGalley& last = story.galleys.back();
    return (last.overset && !dkTLStoryIsFitted(story)) || last.pushed != 0;
  }

  struct Below {
    DKTLStory* story;
    std::uint32_t galley;
  };
  // The frames that stand in the way. Nothing when it is something else than text.
  std::vector<Below> findBelow(const DKTLStory& story, const DKTLGalley& galley) const {
    std::vector<DKTLStory*> stories;
    std::vector<Below> below;
    if (vnkPageBeginEdit(galley.page, stories)) return {};
    double highest = galley.lowest - kSpare;
    bool touches = false;
    for (DKTLStory* other : stories) {
      if (other == &story) continue;
      for (std::uint32_t i = 0; i < other->galleys.size(); ++i) {
        const DKTLGalley& each = other->galleys[i];
        if (each.page != galley.page || !sameSpace(each.turn, galley.turn) || each.box.top > galley.lowest + kSpare ||
            each.box.left >= galley.box.right || each.box.right <= galley.box.left)
          continue;
        touches |= each.box.top > highest;
        below.push_back({other, i});
      }
    }
    if (!touches) return {};
    // Only those in sight; they move the ones below themselves.
    std::erase_if(below, [&](const Below& each) {
      const Rect& box = each.story->galleys[each.galley].box;
      return std::any_of(below.begin(), below.end(), [&](const Below& other) {
        const Rect& upper = other.story->galleys[other.galley].box;
        return upper.bottom >= box.top - kSpare && upper.left < box.right && upper.right > box.left &&
               upper.top > box.top;
      });
    });
    return below;
  }

  // How far the last line stands below the place that the last one had at first.
  static double growthOf(const DKTLStory& story) {
    double last = story.galleys.back().filled;
    for (const DKTLLine& line : story.lines)
      if (line.galley + 1 == story.galleys.size()) last = std::min(last, line.y);
    return story.galleys.back().filled - last;
  }

  // Returns whether the story has all the room that it needs.
  bool settle(DKTLStory& story, int depth) {
    DKTLGalley& galley = story.galleys.back();
    if (!mayMatter(story)) return !galley.overset;
    const double growth = growthOf(story), gap = galley.filled + descentOf(story) - galley.lowest - galley.pushed;
    const double wanted = growth > gap + kSame ? growth : 0, by = wanted - galley.pushed;
    if (std::fabs(by) < kSame) return !galley.overset;
    const std::vector<Below> below = depth < kDeepest ? findBelow(story, galley) : std::vector<Below>();
    if (below.empty() || !move(below, by, depth)) return !galley.overset;
    galley.pushed += by;
    galley.lowest -= by;
    dkTLReflow(story, story.lines.back().first);
    return !galley.overset;
  }

  static double descentOf(const DKTLStory& story) { return static_cast<double>(story.lines.back().descent); }

  // All or none of them.
  bool move(const std::vector<Below>& below, double by, int depth) {
    for (std::size_t i = 0; i < below.size(); ++i) {
      DKTLStory& story = *below[i].story;
      const bool hadRoom = !story.galleys.back().overset;
      if (dkTLGalleyMoveDown(story, below[i].galley, by)) return moveBack(below, i, by, depth), false;
      if (std::find(moved_.begin(), moved_.end(), &story) == moved_.end()) moved_.push_back(&story);
      if (!settle(story, depth + 1) && hadRoom) return moveBack(below, i + 1, by, depth), false;
    }
    return true;
  }
  void moveBack(const std::vector<Below>& below, std::size_t count, double by, int depth) {
    for (std::size_t i = 0; i < count; ++i) {
      dkTLGalleyMoveDown(*below[i].story, below[i].galley, -by);
      settle(*below[i].story, depth + 1);
    }
  }

  DKTLStory& story_;
  std::vector<DKTLStory*> moved_;
};

}  // namespace

int vnkShowStory(DKTLStory& story) {
  const VNKOtherStories others(story.pages.front().page->doc, &story);
  return Room(story).Run();
}
