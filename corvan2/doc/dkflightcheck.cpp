/*
 * Finds text that doesn't fit its frame or was resized a lot, and objects whose colours or
 * resolution don't suit a press. Texts are checked through their stories, frame by frame; objects
 * through `ProblemFinder`, which walks the page and its patterns and hands each problem to a
 * visitor. One visitor makes the list for the report, and another walks the page again later to
 * find the objects of one item, so both depend on the same order of the walk. In a portfolio the
 * PDF files are checked in turn.
 */
#include "corvan2/doc/dkflightcheck.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <map>
#include <set>

#include "corvan2/flow/frames/beginedit.h"
#include "dkd/content/dkimageinfo.h"
#include "dkd/document/dkdoccollection.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dkfind.h"
#include "dkd/layout/dkautofit.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkcolourarray.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dksheets.h"
#include "dkd/visual/dkvisflags.h"
#include "dkd/visual/dkvisquery.h"
#include "global/vnkerror.h"
#include "global/vnkprogress.h"

namespace {

constexpr int kWords = 6;      // that tell a box from others
constexpr double kSeen = 0.1;  // of the size
constexpr int kCoarse = 300;   // dots an inch

// The text of a frame that is seen.
struct Seen {
  // Positions in the story, with `end` behind the last character; an `end` of 0 says that nothing
  // is seen.
  std::uint32_t first = 0, end = 0;
};
Seen seenIn(const DKTLStory& story, std::uint32_t galley) {
  Seen seen;
  for (const DKTLLine& line : story.lines) {
    if (line.galley != galley || line.flags & DKTL_LINE_OVERSET) continue;
    if (seen.end == 0) seen.first = line.first;
    seen.end = line.end;
  }
  return seen;
}

istr firstWords(const istr& text) {
  istr words;
  int blanks = 0;
  // Counts blanks and not words, so two in a row use up two of the six. "a b c d e f g" stops at
  // the blank behind f. Control characters and the line separator come out as spaces.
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
  // A scale of 0.85 gives 15 and one of 1.25 gives 25, while 0.95 stays below `kSeen` and gives 0.
  const double part = std::fabs(dkTLStoryGetTextScale(story) - 1);
  return part > kSeen ? static_cast<int>(std::lround(100 * part)) : 0;
}

int checkTexts(DKPage* page, int index, std::vector<DKFlightCheckItem>& items) {
  std::vector<DKTLStory*> stories;
  if (const int error = vnkPageBeginEdit(page, stories)) return error;
  for (const DKTLStory* story : stories) {
    for (std::uint32_t i = 0; i < story->galleys.size(); ++i) {
      const DKTLGalley& galley = story->galleys[i];
      // Overset comes first: such a frame isn't listed for its text size too. A story in several
      // frames gets an item for each that qualifies, but only for those on this page.
      const int percent = galley.overset ? 0 : resizedBy(*story);
      if (galley.page != page || (!galley.overset && percent == 0)) continue;
      items.push_back(itemFor(*story, i, index));
      items.back().kind = galley.overset ? DKFlightCheckItem::Overset : DKFlightCheckItem::TextSize;
      items.back().value = percent;
    }
  }
  return 0;
}

}  // namespace

bool dkFlightCheckFindOverset(DKPage* page, const DKPageText& text, const DKTextRange& range, DKFlightCheckItem& item,
                              Rect& place) {
  std::vector<DKTLStory*> stories;
  // A page whose stories can't be had counts as one without overset text, and the error is
  // dropped.
  if (vnkPageBeginEdit(page, stories) != 0) return vnkErrorClear(), false;
  const DKTLSelection found = dkFindInStories(stories, page, text, range);
  if (!found.story) return false;
  const DKTLLine& line = found.story->lines[dkTLLineOf(*found.story, {found.begin(), false})];
  if (!(line.flags & DKTL_LINE_OVERSET)) return false;
  // The line may belong to a frame where nothing is seen. Going back finds the nearest one before
  // it that shows text, or ends at the first frame, and then `place` can stay empty.
  std::uint32_t galley = line.galley;
  while (galley > 0 && seenIn(*found.story, galley).end == 0) --galley;
  const DKTLGalley& box = found.story->galleys[galley];
  item = itemFor(*found.story, galley, dkDocFindPage(page->doc, box.page->ref));
  place = {};
  for (const DKTLLine& each : found.story->lines) {
    if (each.galley != galley || each.flags & DKTL_LINE_OVERSET) continue;
    for (const DKText* letters : each.texts) place = rectAddRect(place, letters->bbox);
  }
  return true;
}

namespace {

// ---- Colours and pictures

// Greys are black ink, and inks that the page names itself are those of its press.
bool isForPress(const DKColourSpace* space) {
  using Family = DKColourSpace::Family;
  // An indexed space is judged by its base, so a palette of RGB colours fails with its three
  // components, and one of CMYK passes with four.
  if (space && space->family == Family::Indexed) space = space->base();
  if (!space) return true;  // nothing says what it is
  return space->family == Family::Separation || space->family == Family::DeviceN || space->components == 1 ||
         space->components == 4;
}

// What is wrong with an object.
struct Problem {
  DKFlightCheckItem::Kind kind;
  int value = 0;
  // `&ink` in `lookAt` is the address of a local, so visitors have to read the colour before they
  // return.
  const DKColour* colour = nullptr;  ///< nullptr for pictures and gradients
  bool gradient = false;
};

// Objects in patterns stand for those of the page that are painted with them.
class ProblemFinder {
 public:
  using Visit = std::function<void(DKVisual* visual, const Problem& problem)>;
  ProblemFinder(DKPage* page, const Visit& visit) : page_(page), visit_(visit) {}

  void Run() {
    lookThrough(page_, nullptr);
    const auto lookAt = [this](DKSheet& sheet) {
      // With a pattern inside a pattern, only the outermost one is painted by an object of the
      // page, and that object is what gets reported.
      const DKSheet* outermost = &sheet;
      while (outermost->outer) outermost = outermost->outer;
      const bool seen = !rectIsEmpty(sheet.area) && !dkVisIsHidden(page_, outermost->painted);
      if (seen && dkSheetHasColours(sheet)) lookThrough(&sheet.page, outermost->painted);
      return 0;
    };
    // Patterns that are nested without end have been looked at as deep as anybody sees them.
    if (dkPageForEachSheet(page_, lookAt, DKSheets::Patterns)) vnkErrorClear();
  }

 private:
  // `painted`: with these objects; nullptr for those of the page.
  void lookThrough(DKPage* page, DKVisual* painted) {
    const DKGroup* root = dkPageGetContent(page)->root;
    for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
      Rect seen;
      if (each->kind == DKVisualKind::Group || dkVisIsHidden(page, each) || !dkVisGetVisibleRect(page, each, seen))
        continue;
      lookAt(each, painted ? painted : each);
    }
  }

  // One object can give several problems: for its fill, its stroke, its shading, and as a picture
  // for both space and resolution.
  void lookAt(const DKVisual* visual, DKVisual* shown) {
    if (dkVisIsFilled(visual)) lookAt(visual->gstate->fill, shown);
    if (dkVisIsStroked(visual)) lookAt(visual->gstate->stroke, shown);
    if (visual->kind == DKVisualKind::Shading)
      lookAtGradient(static_cast<const DKShadingObject*>(visual)->shading, shown);
    DKImageInfo info;
    if (visual->kind != DKVisualKind::Image || !dkImageGetInfo(page_->doc, static_cast<const DKImage*>(visual), info))
      return;
    if (!suitsPress(info.space)) visit_(shown, {DKFlightCheckItem::ColourSpace});
    // One row of pixels is a plain colour, or fades into another.
    const int dpi = static_cast<int>(std::lround(std::min(info.dpiX, info.dpiY)));
    if (dpi < kCoarse && std::min(info.columns, info.rows) > 1) visit_(shown, {DKFlightCheckItem::Resolution, dpi});
  }

  void lookAt(const DKColour& colour, DKVisual* shown) {
    const DKColour ink = dkColourGetInk(colour);
    if (!ink.isPattern()) {
      if (!suitsPress(ink.space)) visit_(shown, {DKFlightCheckItem::ColourSpace, 0, &ink});
      return;
    }
    const DKObj pattern = dkDocResolve(page_->doc, ink.pattern);
    // Shading patterns carry their gradient in this entry. Tiling patterns have none, and what
    // they draw is looked at as a sheet in `Run`.
    if (const DKObj* shading = dkDictFind(pattern.asDict(), DKN.Shading)) lookAtGradient(*shading, shown);
  }

  void lookAtGradient(const DKObj& shading, DKVisual* shown) {
    const DKDict* dict = dkDocResolve(page_->doc, shading).asDict();
    const auto [known, fresh] = gradients_.try_emplace(dict, true);
    if (fresh)
      known->second = isForPress(dkColourLoadSpace(page_->doc, dkDictGet(dict, DKN.ColorSpace), page_->resources));
    if (!known->second) visit_(shown, {DKFlightCheckItem::ColourSpace, 0, nullptr, true});
  }

  bool suitsPress(const DKColourSpace* space) {
    const auto [known, fresh] = spaces_.try_emplace(space, true);
    if (fresh) known->second = isForPress(space);
    return known->second;
  }

  DKPage* page_;
  // Only a reference: a lambda given to the constructor becomes a temporary function that lives
  // until the end of the full expression. So a finder has to be made and run in one expression, as
  // both callers do.
  const Visit& visit_;
  std::map<const DKColourSpace*, bool> spaces_;  ///< whether a press takes them
  std::map<const DKDict*, bool> gradients_;      ///< likewise
};

void checkObjects(DKPage* page, int index, std::vector<DKFlightCheckItem>& items) {
  // Each colour comes once for a page, however many objects have it. Pictures and gradients have
  // no text, so all pictures in a wrong space share one item, and all gradients another.
  std::set<std::pair<bool, istr>> colours;
  std::uint32_t pictures = 0;
  const auto list = [&](const DKVisual*, const Problem& problem) {
    DKFlightCheckItem item;
    item.kind = problem.kind;
    item.page = index;
    item.value = problem.value;
    item.gradient = problem.gradient;
    if (problem.colour) item.text = utf8toistr(dkColourGetText(page->doc, *problem.colour));
    // Coarse pictures are numbered in the order of the walk, and `dkFlightCheckItemObjects` counts
    // them the same way; a filter on one side alone would pair items with other pictures.
    if (problem.kind == DKFlightCheckItem::Resolution)
      item.number = pictures++;
    else if (!colours.emplace(item.gradient, item.text).second)
      return;
    items.push_back(item);
  };
  ProblemFinder(page, list).Run();
}

// ---- Documents

// `share`: of the progress; 1 for all of it.
int checkDoc(DKDoc* doc, bool beforeSave, double share, VNKProgress* progress, std::vector<DKFlightCheckItem>& items) {
  std::vector<int> pages = dkDocGetAllPages(doc);
  if (beforeSave)
    std::erase_if(pages, [doc](int i) { return !dkPageSlotIsChanged(doc->pages[static_cast<std::size_t>(i)]); });
  const auto check = [&](DKPage* page, int i) {
    if (progress) progress->Status(1, "Checking page %d...", i + 1);
    // An error in the texts doesn't keep the objects from being checked; it is only returned
    // afterwards.
    const int error = checkTexts(page, i, items);
    if (!beforeSave) checkObjects(page, i, items);
    return error;
  };
  return dkDocForEachPage(doc, pages, progress, check, share, kPagesOfStory);
}

int checkMember(DKDoc* portfolio, std::size_t index, bool beforeSave, VNKProgress* progress,
                std::vector<DKFlightCheckItem>& items) {
  std::vector<DKCollectionFile>& files = dkDocGetCollectionFiles(portfolio);
  const double share = 1 / static_cast<double>(files.size());
  // Remembered so that only a file opened here is closed again at the end.
  const bool wasOpen = files[index].doc != nullptr;
  if (files[index].kind != DKCollectionFile::Kind::PDF || (beforeSave && !wasOpen)) return 0;
  DKDoc* member = nullptr;
  if (const int error = dkDocOpenCollectionFile(portfolio, index, portfolio->password, member)) return error;
  const std::size_t before = items.size();
  const int error = checkDoc(member, beforeSave, share, progress, items);
  // Also done after an error, so that what was found until then still names its file.
  for (std::size_t i = before; i < items.size(); ++i) items[i].member = static_cast<int>(index);
  if (!wasOpen) files[index].doc.reset();
  return error;
}

}  // namespace

int dkFlightCheckRun(DKDoc* doc, bool beforeSave, VNKProgress* progress, std::vector<DKFlightCheckItem>& items) {
  // From a file of a portfolio this goes up to the portfolio, so the other files are checked too.
  DKDoc* parent = dkDocGetCollectionParent(doc);
  DKDoc* portfolio = parent ? parent : doc;
  const std::size_t files = dkDocGetCollectionFiles(portfolio).size();
  if (files == 0) return checkDoc(doc, beforeSave, 1, progress, items);
  int failed = 0;
  for (std::size_t i = 0; i < files && failed != VNK_CANCEL; ++i) {
    // A later error replaces an earlier one, but a cancel ends the loop and is what comes back.
    if (const int error = checkMember(portfolio, i, beforeSave, progress, items)) failed = error;
  }
  return failed;
}

std::vector<DKVisual*> dkFlightCheckItemObjects(DKPage* page, const DKFlightCheckItem& item) {
  std::vector<DKVisual*> objects;
  // An object with the same colour in fill and stroke is visited twice but listed once.
  std::set<const DKVisual*> known;
  std::uint32_t pictures = 0;
  const auto compare = [&](DKVisual* visual, const Problem& problem) {
    if (problem.kind != item.kind || problem.gradient != item.gradient) return;
    const bool same =
        problem.kind == DKFlightCheckItem::Resolution
            ? pictures++ == item.number
            : item.text == (problem.colour ? utf8toistr(dkColourGetText(page->doc, *problem.colour)) : istr());
    if (same && known.insert(visual).second) objects.push_back(visual);
  };
  ProblemFinder(page, compare).Run();
  return objects;
}
