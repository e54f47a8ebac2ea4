#include "corvan2/flow/manytexts.h"

#include <algorithm>
#include <cmath>
#include <unordered_set>
#include <utility>

#include "corvan2/flow/rows/decimals.h"
#include "corvan2/flow/state/knownstories.h"
#include "corvan2/page/basics/rules.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkannotfollow.h"
#include "dkd/layout/dktlshow.h"
#include "global/vnkerror.h"

namespace {

constexpr std::size_t kMostLines = 6;  // longer texts break otherwise nearly always

// Text that nobody has moved anything for, and that all has room.
bool mayStay(const DKTLStory& story) {
  return story.pages.size() == 1 && story.galleys.size() == 1 && story.lines.size() <= kMostLines &&
         std::ranges::none_of(story.lines, [](const DKTLLine& line) { return line.flags & DKTL_LINE_OVERSET; });
}

bool keepsLines(const DKTLStory& before, const DKTLStory& now) {
  constexpr double kMoved = 0.2;  // ems
  return std::ranges::equal(before.lines, now.lines, [](const DKTLLine& a, const DKTLLine& b) {
    return std::fabs(a.y - b.y) < kMoved * std::max(a.size, b.size) && !(b.flags & DKTL_LINE_OVERSET);
  });
}

// What a line covers, in page space. Above small letters there is white.
Rect bodyOf(const DKTLStory& story, const DKTLLine& line) {
  constexpr double kBody = 0.65, kBeside = 0.1;  // ems
  const double size = line.size;
  return dkRectTransform({line.y + kBody * size, line.x - kBeside * size, line.y, line.x + line.width + kBeside * size},
                         story.galleys[line.galley].turn);
}

class InPlace {
 public:
  explicit InPlace(DKPage* page) : page_(page) {}

  int Run(std::span<DKTLStory* const> stories, const std::function<bool(DKTLStory&)>& edit,
          std::vector<DKTLStory*>& changed) {
    for (DKTLStory* story : stories) change(*story, edit);
    if (!changes_.empty()) findClashes(stories);
    const VNKOtherStories others(page_->doc);
    for (Change& each : changes_) {
      if (clashing_.contains(each.story)) {
        *each.story = std::move(each.before);
        continue;
      }
      if (const int error = dkTLShow(*each.story)) return error;
      dkTLNoteFollowers(*each.story);
      each.story->flow = nullptr;
      changed.push_back(each.story);
    }
    return 0;
  }

 private:
  struct Change {
    DKTLStory* story;
    DKTLStory before;
  };

  void change(DKTLStory& story, const std::function<bool(DKTLStory&)>& edit) {
    if (!mayStay(story) || dkTLCheckEditable(story)) return vnkErrorClear();
    DKTLStory before = dkTLStoryCopy(story);
    VNKDecimalColumn decimals(story);
    if (edit(story) && keepsLines(before, story)) {
      decimals.Align();
      changes_.push_back({&story, std::move(before)});
    } else {
      story = std::move(before);
    }
    vnkErrorClear();
  }

  struct Line {
    Rect now, before;
    const DKTLStory* story;
    bool changed;
  };

  // New ones: accents and shadows lay on other text before.
  void findClashes(std::span<DKTLStory* const> stories) {
    std::vector<Line> lines;
    std::unordered_set<const DKTLStory*> changed;
    for (const auto& [story, before] : changes_) {
      changed.insert(story);
      for (std::size_t i = 0; i < story->lines.size(); ++i)
        lines.push_back({bodyOf(*story, story->lines[i]), bodyOf(before, before.lines[i]), story, true});
    }
    findCrossed(lines);
    for (const DKTLStory* story : stories)
      for (const DKTLLine& line : story->lines)
        if (!changed.contains(story) && story->galleys[line.galley].page == page_ && !(line.flags & DKTL_LINE_OVERSET))
          lines.push_back({bodyOf(*story, line), bodyOf(*story, line), story, false});
    std::ranges::sort(lines, {}, [](const Line& line) { return line.now.bottom; });
    for (auto lower = lines.begin(); lower != lines.end(); ++lower) {
      for (auto upper = lower + 1; upper != lines.end() && upper->now.bottom < lower->now.top; ++upper) {
        if (!(lower->changed || upper->changed) || lower->story == upper->story ||
            !rectOverlap(lower->now, upper->now) || rectOverlap(lower->before, upper->before))
          continue;
        clashing_.insert(lower->story);
        clashing_.insert(upper->story);
      }
    }
  }

  void findCrossed(const std::vector<Line>& lines) {
    const std::vector<Rect> rules = vnkPageFindRules(page_);
    for (const Line& line : lines)
      for (const Rect& rule : rules)
        if (rectOverlap(rule, line.now) && !rectOverlap(rule, line.before)) clashing_.insert(line.story);
  }

  DKPage* page_;
  std::vector<Change> changes_;
  std::unordered_set<const DKTLStory*> clashing_;
};

}  // namespace

int vnkPageChangeInPlace(DKPage* page, std::span<DKTLStory* const> stories,
                         const std::function<bool(DKTLStory& story)>& edit, std::vector<DKTLStory*>& changed) {
  return InPlace(page).Run(stories, edit, changed);
}
