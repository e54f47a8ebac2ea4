// The stories of a document that are known, while one of them changes.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "dkd/layout/dktlstory.h"

struct DKDoc;
struct DKTLDamage;
struct DKTLStory;

/// How others are changed along with one: vnkChangeStory hands itself to those who do so.
using VNKChangeStory = int (*)(DKTLStory& story, const std::function<int(DKTLStory&)>& edit,
                               std::vector<DKTLDamage>* damage);

/// To be called when a story isn't as its pages are: all of them read it anew when somebody asks for it.
void vnkStoryForget(DKTLStory& story);

/// The stories of a document. One that runs over several pages belongs to each of them.
struct VNKKnownStories {
  struct OfPage {
    std::weak_ptr<const void> life;  ///< of the page's objects
    std::uint32_t changeCount = 0;
    std::vector<std::shared_ptr<DKTLStory>> stories;
    std::vector<Rect> zones = {};                 ///< that it had when they were made
    std::optional<std::uint32_t> boxesSeen = {};  ///< the page's count of changes when it was seen what lies over them
    bool moreTexts = false;                       ///< the page has got some that none of them shows
  };
  std::map<DKRef, OfPage> pages;
  int changing = 0;  ///< stories change just now, and who changes them knows others
  /// Those that were replaced meanwhile: whoever asked for them may still name them until he asks again.
  std::vector<std::shared_ptr<DKTLStory>> replaced;
};

/// Within its block one story changes pages, or a new one comes: all others that are known still hold afterwards,
/// unless they had objects in common with it.
class VNKOtherStories {
 public:
  explicit VNKOtherStories(DKDoc* doc, const DKTLStory* changing = nullptr);
  ~VNKOtherStories();
  VNKOtherStories(const VNKOtherStories&) = delete;
  VNKOtherStories& operator=(const VNKOtherStories&) = delete;

 private:
  DKDoc* doc_;
  std::vector<std::shared_ptr<DKTLStory>> others_;
};

/// The same for what texts say of their frames, but for those that are `stored` anew: else these count as put there by
/// hand, and others run around them.
void vnkFramesFollow(const std::unordered_map<const DKVisual*, Point>& moved,
                     const std::unordered_set<const DKVisual*>& stored);

/// Objects of the pages were moved by so much while a story changed, or have gone to other pages. All other stories
/// that are known go with theirs, but those that have lost some are made anew for whoever asks next.
void vnkStoriesFollow(const DKTLStory& changing, const std::unordered_map<const DKVisual*, Point>& moved,
                      const std::unordered_set<const DKVisual*>& gone);
