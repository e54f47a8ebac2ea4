/*
 * Takes an edit of a story through to the pages and has whatever depends on that text follow it.
 * vnkChangeStory looks for copies of the text on other pages and hands over to changeWithOthers,
 * which lets changeStory do the edit and then passes the damage on to stories that share columns
 * or continue a numbering. Those are changed through changeWithOthers again, so they get the same
 * treatment. Steps return 0 or an error code, and the first error keeps the later ones from
 * running.
 */
#include "corvan2/flow/stories.h"

#include <algorithm>
#include <utility>

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/frames/textshadows.h"
#include "corvan2/flow/net/modestways.h"
#include "corvan2/flow/rows/decimals.h"
#include "corvan2/flow/rows/dottedlines.h"
#include "corvan2/flow/rows/itemparts.h"
#include "corvan2/flow/rows/labelgrounds.h"
#include "corvan2/flow/rows/listbehind.h"
#include "corvan2/flow/rows/sharedcolumns.h"
#include "corvan2/flow/tree/overlaycopies.h"
#include "corvan2/flow/tree/treemoves.h"
#include "corvan2/page/sheet/lookaround.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dkbidi.h"
#include "dkd/layout/dkreflow.h"
#include "dkd/visual/dkpagecontent.h"
#include "global/vnkerror.h"
#include "global/vnkprogress.h"

// The helpers are made before the edit because they have to see the story as it stood then. What
// they adjust afterwards happens inside the callback given to Bring, so the text is already
// aligned and fitted when it is brought to the pages.
static int changeStory(DKTLStory& story, const std::function<int(DKTLStory&)>& edit, VNKSharedColumns& columns,
                       std::vector<DKTLDamage>& damage) {
  // An expired life means that the content the story was read from is gone, so the edit is refused
  // before anything is touched.
  const auto isGone = [](const DKTLPageSeen& seen) { return seen.life.expired(); };
  if (std::any_of(story.pages.begin(), story.pages.end(), isGone))
    return vnkErrorSet(VNK_NO_SUCH_OBJECT, "The page has changed");
  const VNKOtherStories others(story.pages.front().page->doc, &story);
  VNKTextShadows shadows(story);
  VNKModestWays ways(story);
  VNKDecimalColumn decimals(story);
  const VNKDottedLines dots(story);
  VNKLabelGround label(story);
  const auto editAndShare = [&](DKTLStory& text) {
    const VNKItemParts parts(text);
    if (const int failed = edit(text)) return failed;
    if (const int failed = parts.Follow(text)) return failed;
    decimals.Align();
    if (const int failed = columns.Share(text)) return failed;
    if (const int failed = label.Fit(text)) return failed;
    dots.Follow(text);
    return 0;
  };
  const int error = ways.Bring(editAndShare, columns.GiveWidth() || label.Any());
  if (error) {
    columns.TakeBack(story);
    shadows.Cast(story);
    ++story.pages.front().changeCount;
  } else {
    shadows.Follow(story);
  }
  // Kept for the next edit it would name pages that may be gone by then. Those that were added for text go with it.
  damage = dkTLTakeDamage(story);
  std::erase_if(damage, [](const DKTLDamage& each) { return dkDocFindPage(each.page->doc, each.page->ref) < 0; });
  return error;
}

// Hands itself to FitOthers and CountOn as the way to change further stories. `damage` is filled
// after an error too.
static int changeWithOthers(DKTLStory& story, const std::function<int(DKTLStory&)>& edit,
                            std::vector<DKTLDamage>* damage) {
  const VNKOpenItems items(story);
  bool sameFrames = false;  // else another story gets paragraphs with theirs, and these keep their numbers
  const auto editText = [&](DKTLStory& text) {
    const std::size_t frames = text.galleys.size();
    const int error = edit(text);
    sameFrames = text.galleys.size() == frames;
    return error;
  };
  std::vector<DKTLDamage> taken;
  VNKSharedColumns columns(story);
  int error = changeStory(story, editText, columns, taken);
  if (!error) error = columns.FitOthers(story, taken, changeWithOthers);
  if (!error && sameFrames) items.CountOn(story, taken, changeWithOthers);
  if (damage) *damage = std::move(taken);
  return error;
}

// Where its first line stands.
static Point placeOf(const DKTLStory& story) {
  const DKTLLine& line = story.lines.front();
  // Both sides of the rectangle lie at x, so its left one is the place of the line whichever way
  // the frame is read.
  return {dkTLGalleyFromLeft(story.galleys[line.galley], {0, line.x, 0, line.x}).left, line.y};
}

// The text that was changed last, where no other page shows it, too: each key asks again.
struct ShownOnce {
  std::weak_ptr<const void> story;
};

// A story without lines or pages has no place to compare with other pages and skips the search for
// copies. The search has to come before the edit, which may move the first line.
int vnkChangeStory(DKTLStory& story, const std::function<int(DKTLStory&)>& edit, std::vector<DKTLDamage>* damage) {
  if (story.lines.empty() || story.pages.empty()) return changeWithOthers(story, edit, damage);
  DKPage* page = story.galleys[story.lines.front().galley].page;
  ShownOnce& once = dkDocCache<ShownOnce>(page->doc);
  // A null life would equal an expired weak pointer, hence the first test.
  if (story.life && once.story.lock() == story.life) return changeWithOthers(story, edit, damage);
  const VNKOverlayCopies copies(page, placeOf(story));
  if (!copies.Any()) once.story = story.life;
  const int error = changeWithOthers(story, edit, damage);
  return error ? error : copies.Follow(damage);
}

// The flag holds for this one call and is cleared on success and failure alike.
int vnkChangeStoryInRoom(DKTLStory& story, const std::function<int(DKTLStory&)>& edit) {
  story.onlyWithRoom = true;
  const int error = vnkChangeStory(story, edit);
  story.onlyWithRoom = false;
  if (error) vnkStoryForget(story);
  return error;
}

int vnkUndoChange(DKTLStory& story, const std::function<int(DKTLStory&)>& edit) {
  return vnkChangeStory(story, [&edit](DKTLStory& text) {
    if (text.flow && text.flow->steps && !text.flow->steps->steps.empty()) return edit(text);  // the tree knows the way
    text.flow = nullptr;
    return edit(text);
  });
}

int vnkPageChangeStories(DKPage* page, const std::function<int(DKTLStory& story)>& each) {
  const VNKTextsFlow flow(page->doc);
  std::vector<DKTLStory*> stories;
  if (const int error = vnkPageBeginEdit(page, stories)) return error;
  for (std::size_t i = stories.size(); i-- > 0;) {
    if (const int error = each(*stories[i])) return error;
    if (const int error = vnkPageBeginEdit(page, stories)) return error;
    // With three stories the first call gets index 2. Should the new list have only one left, i
    // drops from 2 to 1 and the next call gets index 0, not a place behind the end.
    i = std::min(i, stories.size());
  }
  return 0;
}

int vnkDocChangeStories(DKDoc* doc, VNKProgress* progress, const std::function<int(DKTLStory& story)>& each) {
  const auto change = [&each](DKPage* page, int) {
    // Returning 0 for a page that can't be edited lets the walk go on.
    return dkPageIsEditable(page) ? vnkPageChangeStories(page, each) : 0;
  };
  const VNKTextsFlow flow(doc);
  return dkDocForEachPage(doc, dkDocGetAllPages(doc), progress, change, 1, kPagesOfStory);
}
