/*
 * Collects what somebody should look at in a document, or in the files of a portfolio: frames
 * whose text has no room or was resized, colours that do not suit a press, and coarse pictures.
 * Before a save only the texts of changed pages are checked. Items hold no pointers to objects,
 * but a text or a number; dkFlightCheckItemObjects finds the objects again by walking the page
 * with the same forEachProblem. So both walks must meet the same problems in the same order.
 */
#include "corvan2/dkflightcheck.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <set>
#include <string>

#include "corvan2/beginedit.h"
#include "dkd/content/dkimageinfo.h"
#include "dkd/document/dkdoccollection.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dkautofit.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/visual/dkcolourarray.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkvisflags.h"
#include "dkd/visual/dkvisquery.h"
#include "global/vnkprogress.h"

namespace {

constexpr int kWords = 6;      // that tell a box from others
constexpr double kSeen = 0.1;  // of the size
constexpr int kCoarse = 300;   // dots an inch

// The text of a frame that is seen.
struct Seen {
  std::uint32_t first = 0, end = 0;
};
// Overset lines are passed over. An `end` of 0 means that no text of the frame is seen, and
// itemFor relies on that.
Seen seenIn(const DKTLStory& story, std::uint32_t galley) {
  Seen seen;
  for (const DKTLLine& line : story.lines) {
    if (line.galley != galley || line.flags & DKTL_LINE_OVERSET) continue;
    if (seen.end == 0) seen.first = line.first;
    seen.end = line.end;
  }
  return seen;
}

// Stops at the sixth blank, so single blanks let six words through. Each blank counts, so two in a
// row use up two of the six. Control characters and line separators become plain blanks.
istr firstWords(const istr& text) {
  istr words;
  int blanks = 0;
  for (const char16_t unit : text) {
    const bool blank = unit <= u' ' || unit == u'\u2028';
    if (blank && ++blanks == kWords) break;
    words += blank ? u' ' : unit;
  }
  return words;
}

DKFlightCheckItem itemFor(const DKTLStory& story, std::uint32_t number, int page) {
  const DKTLGalley& galley = story.galleys[number];
  const Seen seen = seenIn(story, number);
  DKFlightCheckItem item;
  item.page = page;
  item.text = firstWords(dkTLGetStr(story, seen.first, seen.end));
  // The corner of the frame, for when no text is seen or the caret has no page. Otherwise the
  // middle of the caret replaces it: a foot at height 100 and a head at 112 give 106.
  item.end = dkPointTransform({galley.box.left, galley.box.top}, galley.turn);
  if (seen.end == 0) return item;
  const DKTLPlace last = dkTLLineEnd(story, dkTLLineOf(story, {seen.end, true}));
  const DKTLCaret caret = dkTLGetCaret(story, last);
  item.length = last.at - seen.first;
  if (caret.page) item.end = {(caret.foot.x + caret.head.x) / 2, (caret.foot.y + caret.head.y) / 2};
  return item;
}

// By how many percent fitting has changed its letters, either way; 0 when hardly anybody sees it.
int resizedBy(const DKTLStory& story) {
  const double part = std::fabs(dkTLStoryGetTextScale(story) - 1);
  // Scales of 0.85 and 1.15 both give 15; 0.95 gives 0, which checkTexts takes as nothing to
  // report.
  return part > kSeen ? static_cast<int>(std::lround(100 * part)) : 0;
}

int checkTexts(DKPage* page, int index, std::vector<DKFlightCheckItem>& items) {
  std::vector<DKTLStory*> stories;
  if (const int error = vnkPageBeginEdit(page, stories)) return error;
  for (const DKTLStory* story : stories) {
    for (std::uint32_t i = 0; i < story->galleys.size(); ++i) {
      const DKTLGalley& galley = story->galleys[i];
      const int percent = galley.overset ? 0 : resizedBy(*story);
      // A story may run on through frames of other pages; those are left to the check of their own
      // page, or they would be reported twice. A frame without room is reported as that alone,
      // whatever the scale of its text.
      if (galley.page != page || (!galley.overset && percent == 0)) continue;
      items.push_back(itemFor(*story, i, index));
      items.back().kind = galley.overset ? DKFlightCheckItem::Overset : DKFlightCheckItem::TextSize;
      items.back().value = percent;
    }
  }
  return 0;
}

// ---- Colours and pictures

// Greys are black ink, and inks that the page names itself are those of its press.
bool isForPress(const DKColourSpace* space) {
  using Family = DKColourSpace::Family;
  // A palette is judged by the space of its colours. An index is a single number, so it would pass
  // as a grey below.
  if (space && space->family == Family::Indexed) space = space->base();
  if (!space) return true;  // nothing says what it is
  return space->family == Family::Separation || space->family == Family::DeviceN || space->components == 1 ||
         space->components == 4;
}

// Calls `visit` with each object that has a problem, which as an item tells as much as the object does.
template <class Visit>
void forEachProblem(DKPage* page, const Visit& visit) {
  using Item = DKFlightCheckItem;
  // Many objects share a colour space, so the answer for each one is kept during the walk.
  std::map<const DKColourSpace*, bool> suits;
  const auto suitsPress = [&](const DKColourSpace* space) {
    const auto [known, fresh] = suits.try_emplace(space, true);
    if (fresh) known->second = isForPress(space);
    return known->second;
  };
  const auto look = [&](DKVisual* visual, const DKColour& colour) {
    // The colour goes along so that the item can name it. Patterns are left out, as they are no
    // single colour.
    if (!colour.isPattern() && !suitsPress(colour.space)) visit(visual, Item::ColourSpace, 0, &colour);
  };
  const DKGroup* root = dkPageGetContent(page)->root;
  // The order of the tree gives the pictures their numbers: the third coarse one is number 2 in
  // the item and when it is looked for again.
  for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    Rect seen;
    if (each->kind == DKVisualKind::Group || dkVisIsHidden(page, each) || !dkVisGetVisibleRect(page, each, seen))
      continue;
    if (dkVisIsFilled(each)) look(each, each->gstate->fill);
    if (dkVisIsStroked(each)) look(each, each->gstate->stroke);
    DKImageInfo info;
    if (each->kind != DKVisualKind::Image || !dkImageGetInfo(page->doc, static_cast<DKImage*>(each), info)) continue;
    // No colour is passed here, so the text of the item stays empty, and all such pictures of a
    // page share one item.
    if (!suitsPress(info.space)) visit(each, Item::ColourSpace, 0, nullptr);
    // One row of pixels is a plain colour, or fades into another.
    const int dpi = static_cast<int>(std::lround(std::min(info.dpiX, info.dpiY)));
    // The poorer direction counts: 400 by 250 dots an inch are 250, and are reported.
    if (dpi < kCoarse && std::min(info.columns, info.rows) > 1) visit(each, Item::Resolution, dpi, nullptr);
  }
}

void checkObjects(DKPage* page, int index, std::vector<DKFlightCheckItem>& items) {
  std::set<istr> colours;
  std::uint32_t pictures = 0;
  forEachProblem(page, [&](const DKVisual*, DKFlightCheckItem::Kind kind, int value, const DKColour* colour) {
    DKFlightCheckItem item;
    item.kind = kind;
    item.page = index;
    item.value = value;
    if (colour) item.text = utf8toistr(dkColourGetText(page->doc, *colour));
    // Each coarse picture is an item of its own, but a colour is listed once for a page, however
    // many objects have it.
    if (kind == DKFlightCheckItem::Resolution)
      item.number = pictures++;
    else if (!colours.insert(item.text).second)
      return;
    items.push_back(item);
  });
}

// ---- Documents

// `share`: of the progress.
int checkDoc(DKDoc* doc, bool beforeSave, double share, VNKProgress* progress, std::vector<DKFlightCheckItem>& items) {
  const int count = dkDocGetPageCount(doc);
  const VNKPagesRead pages(doc);
  int error = 0;
  for (int i = 0; i < count && !error; ++i) {
    // Skipped pages move the progress on too, so that the whole share is used up at the end. A
    // cancel is kept as the error, which ends the loop.
    if (progress && progress->Add(share / count)) error = VNK_CANCEL;
    // The slot is asked before the page is fetched, so that unchanged pages need not be loaded.
    if (error || (beforeSave && !dkPageSlotIsChanged(doc->pages[static_cast<std::size_t>(i)]))) continue;
    if (progress) progress->Status(1, "Checking page " + std::to_string(i + 1) + "...");
    DKPage* page = dkDocGetPage(doc, i);
    error = checkTexts(page, i, items);
    // Also runs when the texts gave an error, so what is wrong with the objects of that page is
    // still listed before the loop ends.
    if (!beforeSave) checkObjects(page, i, items);
    pages.Leave(i);
  }
  return error;
}

int checkMember(DKDoc* portfolio, std::size_t index, bool beforeSave, VNKProgress* progress,
                std::vector<DKFlightCheckItem>& items) {
  std::vector<DKCollectionFile>& files = dkDocGetCollectionFiles(portfolio);
  const double share = 100 / static_cast<double>(files.size());
  const bool wasOpen = files[index].doc != nullptr;
  // Before a save, a file that is not open has no changes to check, so it is not opened for that.
  if (files[index].kind != DKCollectionFile::Kind::PDF || (beforeSave && !wasOpen)) return 0;
  DKDoc* member = nullptr;
  if (const int error = dkDocOpenCollectionFile(portfolio, index, portfolio->password, member)) return error;
  const std::size_t before = items.size();
  const int error = checkDoc(member, beforeSave, share, progress, items);
  // Marks just the items that this file has added, also those found before an error.
  for (std::size_t i = before; i < items.size(); ++i) items[i].member = static_cast<int>(index);
  // A file that was opened for the check alone is closed again. One that was open before stays,
  // since others may be using it.
  if (!wasOpen) files[index].doc.reset();
  return error;
}

}  // namespace

// For a file of a portfolio the whole portfolio is checked, not that file alone.
int dkFlightCheckRun(DKDoc* doc, bool beforeSave, VNKProgress* progress, std::vector<DKFlightCheckItem>& items) {
  DKDoc* parent = dkDocGetCollectionParent(doc);
  DKDoc* portfolio = parent ? parent : doc;
  const std::size_t files = dkDocGetCollectionFiles(portfolio).size();
  if (files == 0) return checkDoc(doc, beforeSave, 100, progress, items);
  int failed = 0;
  for (std::size_t i = 0; i < files && failed != VNK_CANCEL; ++i) {
    // An error in one file does not keep the others from being checked; the last error is
    // returned. A cancel ends the loop.
    if (const int error = checkMember(portfolio, i, beforeSave, progress, items)) failed = error;
  }
  return failed;
}

std::vector<DKVisual*> dkFlightCheckItemObjects(DKPage* page, const DKFlightCheckItem& item) {
  std::vector<DKVisual*> objects;
  std::uint32_t pictures = 0;
  forEachProblem(page, [&](DKVisual* visual, DKFlightCheckItem::Kind kind, int, const DKColour* colour) {
    if (kind != item.kind) return;
    // The counter may move on only for coarse pictures, as in checkObjects, or the numbers would
    // no longer agree.
    const bool same = kind == DKFlightCheckItem::Resolution
                          ? pictures++ == item.number
                          : item.text == (colour ? utf8toistr(dkColourGetText(page->doc, *colour)) : istr());
    // An object whose fill and stroke have the same colour is visited twice in a row, but is
    // wanted once.
    if (same && (objects.empty() || objects.back() != visual)) objects.push_back(visual);
  });
  return objects;
}
