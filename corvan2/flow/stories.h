// The one road from an edit to the pages.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "dkd/layout/dktlstory.h"

class VNKProgress;
struct DKDoc;

/// Edits a story of a page (vnkPageBeginEdit) and brings it to its pages, where what stands below makes room for it.
/// Other stories that are known still hold afterwards, but those whose lines went on to another page: so whoever
/// changes several of a page begins with the last one. After an error, of the edit or of the pages, these are as
/// they were, and the story is made anew for whoever asks next. `damage` gets what has to be drawn anew.
int vnkChangeStory(DKTLStory& story, const std::function<int(DKTLStory&)>& edit,
                   std::vector<DKTLDamage>* damage = nullptr);

/// The same for an edit that can be done without: when the pages have no room for all of the text, they stay as they
/// are. Returns VNK_NOT_IN_SCOPE then.
int vnkChangeStoryInRoom(DKTLStory& story, const std::function<int(DKTLStory&)>& edit);

/// The same for an edit that undoes the last one: what had moved for that goes back, also where text would stay now.
int vnkUndoChange(DKTLStory& story, const std::function<int(DKTLStory&)>& edit);

/// Calls `each` for all stories of a page, from the last one on, while their edits may have others made anew. Ends with
/// the first error, which it returns.
int vnkPageChangeStories(DKPage* page, const std::function<int(DKTLStory& story)>& each);
/// The same for all pages of a document. Pages that can't be edited are passed over. Ends with the first error, which
/// it returns, or with VNK_CANCEL. `progress` may be nullptr.
int vnkDocChangeStories(DKDoc* doc, VNKProgress* progress, const std::function<int(DKTLStory& story)>& each);

// ---- Those that are known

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

/// Objects of the pages were moved by so much while a story changed, or have gone to other pages. All other stories
/// that are known go with theirs, but those that have lost some are made anew for whoever asks next.
void vnkStoriesFollow(const DKTLStory& changing, const std::unordered_map<const DKVisual*, Point>& moved,
                      const std::unordered_set<const DKVisual*>& gone);
