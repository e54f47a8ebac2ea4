#include "corvan2/flow/frames/textshadows.h"

#include <algorithm>
#include <cmath>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/lines/boldcopies.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dksoftcopy.h"
#include "dkd/visual/dktextreplace.h"
#include "dkd/visual/dktextsplit.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvispaint.h"
#include "dkd/visual/dkvistransform.h"
#include "global/vnkerror.h"

namespace {

double sizeOf(const DKText* text) {
  return text->size * std::hypot(text->matrix.c, text->matrix.d);
}

// Below all of its line, for letters may be texts of their own. Without layout: it belongs to the words above it.
DKText* castShadow(DKPage* page, DKText* text, const DKText* line, const DKColour& colour, double opacity,
                   const Point& by) {
  auto* shadow = static_cast<DKText*>(dkVisCopy(page, text));
  shadow->layout = nullptr;
  if (dkVisInsertAfter(page, line->parent, line->prev, shadow) ||
      dkVisualTransform(page, shadow, dkMatrixTranslation(by.x, by.y))) {
    vnkErrorClear();
    return nullptr;
  }
  dkVisSetFillColour(page, shadow, colour);
  dkVisSetOpacity(page, shadow, opacity);
  return shadow;
}

bool isUnseen(const DKText* text) {
  return text->gstate && text->gstate->fillAlpha == 0;
}

bool isSameBelow(const DKText* below, const DKText* text) {
  return below->font == text->font && std::fabs(sizeOf(below) - sizeOf(text)) < kVNKRounding &&
         vnkTextIsShadow(below, text) && dkTextGetString(below) == dkTextGetString(text);
}

// What the story knows of its pages still holds.
void noteChanges(DKTLStory& story) {
  for (DKTLPageSeen& seen : story.pages) seen.changeCount = seen.page->changeCount;
}

// Whether a soft one still shows its words.
bool follow(DKTLStory& story, const VNKTextShadows::Shadow& shadow) {
  const DKGroup* root = dkPageGetContent(shadow.page)->root;
  bool known = false, whole = false;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    known |= each == shadow.visual;
    whole |= each == shadow.text;
  }
  if (!known) return false;
  const Rect& now = shadow.text->bbox;
  whole = whole && dkTextGetCodeCount(shadow.text) == shadow.letters && vnkIsExactly(now.width(), shadow.place.width());
  const Point by{now.left - shadow.place.left, now.top - shadow.place.top};
  if (whole && std::hypot(by.x, by.y) < kVNKExactly) return true;
  dkTLAddDamage(story, shadow.page, shadow.visual->bbox);
  const int error = whole ? dkVisualTransform(shadow.page, shadow.visual, dkMatrixTranslation(by.x, by.y))
                          : dkPageRemoveVisObject(shadow.page, shadow.visual);
  if (error) vnkErrorClear();  // it stays
  if (whole) dkTLAddDamage(story, shadow.page, shadow.visual->bbox);
  return whole;
}

}  // namespace

std::unordered_map<const DKText*, DKVisual*> vnkPageFindShadows(DKPage* page) {
  std::unordered_map<const DKText*, DKVisual*> shadows;
  const DKGroup* root = dkPageGetContent(page)->root;
  for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    if (const DKText* text = vnkGetTextOfShadow(page, each)) shadows.emplace(text, each);
    if (each->kind != DKVisualKind::Text || !each->prev || each->prev->kind != DKVisualKind::Text) continue;
    if (const auto* text = static_cast<const DKText*>(each); isSameBelow(static_cast<const DKText*>(each->prev), text))
      shadows.emplace(text, each->prev);
  }
  return shadows;
}

VNKTextShadows::VNKTextShadows(DKTLStory& story) {
  constexpr std::size_t kMostLines = 12;  // of a title
  const std::unordered_set<const DKText*> own = dkTLGetTexts(story);
  plain_ = own;
  findSoft(story, own);
  if (story.lines.size() <= kMostLines || !looks_.empty()) takeOff(story, own);
}

void VNKTextShadows::findSoft(const DKTLStory& story, const std::unordered_set<const DKText*>& own) {
  for (const DKTLPageSeen& seen : story.pages) {
    const DKGroup* root = dkPageGetContent(seen.page)->root;
    for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
      const DKText* text = vnkGetTextOfShadow(seen.page, each);
      if (!text || text->excluded || !own.contains(text)) continue;
      soft_.push_back({seen.page, each, text, text->bbox, dkTextGetCodeCount(text)});
      plain_.erase(text);
      if (isUnseen(text))
        addPlain(*each, text, own);
      else if (const auto look = findLook(text) ? std::nullopt
                                                : dkSoftCopyGetLook(seen.page, static_cast<const DKImage*>(each), text))
        looks_.push_back({look->colour, look->opacity, look->by, text->gstate, sizeOf(text)});
    }
  }
}

// In place of a soft one, which has its words below those that are seen.
void VNKTextShadows::addPlain(const DKVisual& soft, const DKText* below, const std::unordered_set<const DKText*>& own) {
  constexpr double kSoft = 0.5, kNear = 0.2;  // of its opacity; ems
  const auto apart = [below](const DKText* text) {
    return std::hypot(text->matrix.e - below->matrix.e, text->matrix.f - below->matrix.f);
  };
  const DKText* words = nullptr;
  for (const DKText* text : own)
    if (!isUnseen(text) && !text->excluded && text->gstate && std::fabs(sizeOf(text) - sizeOf(below)) < kVNKRounding &&
        apart(text) < kNear * sizeOf(text) && (!words || apart(text) < apart(words)))
      words = text;
  if (!words || apart(words) < kVNKRounding) return;  // a plain one would be hidden there
  const Point by{below->matrix.e - words->matrix.e, below->matrix.f - words->matrix.f};
  looks_.push_back({soft.gstate->fill, kSoft * soft.gstate->fillAlpha, by, words->gstate, sizeOf(below)});
}

// Those of the file are the story's own, and go with its lines.
void VNKTextShadows::takeOff(DKTLStory& story, const std::unordered_set<const DKText*>& own) {
  std::vector<std::pair<DKPage*, DKText*>> made;
  for (const DKTLPageSeen& seen : story.pages) {
    const DKGroup* root = dkPageGetContent(seen.page)->root;
    std::vector<DKText*> before;
    for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
      if (each->kind != DKVisualKind::Text || each->excluded) continue;
      auto* text = static_cast<DKText*>(each);
      DKText* shadow = own.contains(text) ? findBelow(before, text) : nullptr;
      if (shadow) plain_.erase(text);
      if (shadow && !own.contains(shadow)) made.emplace_back(seen.page, shadow);
      before.push_back(text);
    }
  }
  for (const auto& [page, shadow] : made) {
    dkTLAddDamage(story, page, shadow->bbox);
    if (dkPageRemoveVisObject(page, shadow)) vnkErrorClear();
  }
  if (!made.empty()) noteChanges(story);
}

// The shadow of a title may be drawn as a whole, before any of its words.
DKText* VNKTextShadows::findBelow(const std::vector<DKText*>& before, const DKText* text) {
  constexpr std::ptrdiff_t kFarthest = 200;  // texts
  const auto isBelow = [text](const DKText* other) { return isSameBelow(other, text); };
  const auto first = before.end() - std::min(kFarthest, std::ssize(before));
  const auto found = std::find_if(first, before.end(), isBelow);
  if (found == before.end()) return nullptr;
  const Point by{(*found)->matrix.e - text->matrix.e, (*found)->matrix.f - text->matrix.f};
  looks_.push_back({(*found)->gstate->fill, (*found)->gstate->fillAlpha, by, text->gstate, sizeOf(text)});
  return *found;
}

const VNKTextShadows::Look* VNKTextShadows::findLook(const DKText* text) const {
  const auto found = std::ranges::find_if(looks_, [text](const Look& look) {
    return std::fabs(look.size - sizeOf(text)) < kVNKRounding && dkColourEqual(look.words->fill, text->gstate->fill);
  });
  return found == looks_.end() ? nullptr : &*found;
}

void VNKTextShadows::Follow(DKTLStory& story) {
  std::erase_if(soft_, [&story](const Shadow& shadow) { return !follow(story, shadow); });
  Cast(story);
}

void VNKTextShadows::Cast(DKTLStory& story) const {
  if (looks_.empty()) return;
  for (const DKTLLine& line : story.lines) {
    if (line.flags & DKTL_LINE_OVERSET) continue;
    DKPage* page = story.galleys[line.galley].page;
    for (DKText* text : line.texts) {
      const Look* look = findLook(text);
      const auto isBelow = [text](const DKText* other) { return isUnseen(other) || vnkTextIsShadow(other, text); };
      const bool isSoft = std::ranges::find(soft_, text, &Shadow::text) != soft_.end();
      if (!look || isSoft || plain_.contains(text) || std::ranges::any_of(line.texts, isBelow))
        continue;  // as the file has it
      if (const DKText* shadow = castShadow(page, text, line.texts.front(), look->colour, look->opacity, look->by))
        dkTLAddDamage(story, page, shadow->bbox);
    }
  }
  noteChanges(story);
}
