#include "corvan2/flow/rows/rowsigns.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <unordered_set>

#include "corvan2/flow/state/knownstories.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/textbands.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/layout/dklists.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextreplace.h"
#include "dkd/visual/dktextsplit.h"
#include "dkd/visual/dktreeedit.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"

namespace {

// What has gone with the texts of a document.
struct GoneSigns {
  struct Of {
    std::weak_ptr<const void> story, page;  ///< their lives
    std::vector<DKVisual*> signs;           ///< in drawing order
  };
  std::vector<Of> all;
};

constexpr double kMiddle = 0.3;  // of the size over the baseline

// A letter, number or tick. "No." and "$" say what is to be written behind them, and stay for that.
bool isSign(istr sign) {
  constexpr char16_t kSymbols = 0x2190;  // arrows, boxes, ticks; and what fonts have for themselves
  std::erase_if(sign, [](ichar c) { return vnkIsSpace(char32_t{c}); });
  return sign.empty() || dkTLIsLabel(sign) ||
         (sign.size() == 1 && (vnkIsAlpha(char32_t{sign[0]}) || sign[0] >= kSymbols));
}

// Some programs draw each letter by itself: a sign is one only where it stands apart from all others. `from`: what ends
// before that is no neighbour.
bool areSigns(std::vector<const DKText*> texts, double size, double from) {
  constexpr double kTouches = 0.4;  // ems
  std::ranges::sort(texts, {}, [](const DKText* text) { return text->bbox.left; });
  istr word;
  double end = -HUGE_VAL;
  const auto isOther = [&] { return end >= from && !isSign(word); };
  for (const DKText* text : texts) {
    if (text->bbox.left > end + kTouches * size) {
      if (isOther()) return false;
      word.clear();
    }
    word += dkTextGetString(text);
    end = text->bbox.right;
  }
  return !isOther();
}

}  // namespace

VNKRowSigns::VNKRowSigns(const DKTLStory& story)
    : written_(dkTLStoryEnd(story) > 0 && story.galleys.size() == 1 && dkMatrixIsIdentity(story.galleys.front().turn)) {
  if (!written_) return;
  const DKTLLine& first = story.lines.front();
  number_ = story.lines.size() == 1 && vnkIsNumber(dkTLGetStr(story, 0, dkTLStoryEnd(story)));
  begin_ = {first.x, first.y};
  size_ = static_cast<double>(first.size);
}

// All that stands close before the text, as long as it is small. None where its row goes on with fields or other text,
// and in the next cell of a table: figures before others are no signs of these.
std::vector<DKVisual*> VNKRowSigns::find(const DKTLStory& story) const {
  constexpr double kOff = 0.4, kApart = 4, kWidest = 2, kHighest = 1.6;  // ems
  const double middle = begin_.y + kMiddle * size_, from = begin_.x - kApart * size_;
  const auto isOnRow = [&](const Rect& box) {
    return std::abs((box.top + box.bottom) / 2 - middle) < kOff * size_ && box.height() < kHighest * size_;
  };
  DKPage* page = story.galleys.front().page;
  for (int i = 0; i < dkPageGetAnnotCount(page); ++i) {
    Rect field;
    if (dkAnnotGetRect(dkPageGetAnnot(page, i), field) && field.bottom < middle && field.top > middle) return {};
  }
  const std::unordered_set<const DKText*> own = dkTLGetTexts(story);
  std::vector<DKVisual*> found;
  std::vector<const DKText*> texts;
  const DKGroup* root = dkPageGetContent(page)->root;
  for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    const bool text = each->kind == DKVisualKind::Text;
    if (each->kind == DKVisualKind::Group || each->kind == DKVisualKind::Mark || !isOnRow(each->bbox)) continue;
    if (text && (own.contains(static_cast<DKText*>(each)) || dkTextGetCodeCount(static_cast<DKText*>(each)) == 0))
      continue;
    if (each->bbox.left > begin_.x && text) return {};
    if (each->bbox.right > begin_.x + 1) continue;
    if (text) texts.push_back(static_cast<DKText*>(each));
    if (each->bbox.right < from) continue;
    if (each->bbox.width() > kWidest * size_) return {};
    found.push_back(each);
  }
  if (found.empty() || !areSigns(std::move(texts), size_, from)) return {};
  const std::vector<Rect> rules = vnkPageFindRules(page);
  std::erase_if(found, [&](const DKVisual* each) {
    const bool figures =
        number_ && each->kind == DKVisualKind::Text && vnkIsNumber(dkTextGetString(static_cast<const DKText*>(each)));
    return figures || vnkRulesPart(rules, begin_.y, each->bbox.right, begin_.x);
  });
  return found;
}

void VNKRowSigns::Find(const DKTLStory& story) {
  signs_.clear();
  if (written_ && dkTLStoryEnd(story) == 0) signs_ = find(story);
}

bool VNKRowSigns::Follow(DKTLStory& story) const {
  GoneSigns& gone = dkDocCache<GoneSigns>(story.pages.front().page->doc);
  const bool empties = written_ && dkTLStoryEnd(story) == 0;
  if (!empties && gone.all.empty()) return false;
  DKPage* page = story.galleys.front().page;
  if (empties) {
    std::vector<DKVisual*> signs;  // others have gone with their row
    const DKGroup* root = dkPageGetContent(page)->root;
    for (DKVisual* each = signs_.empty() ? nullptr : root->first; each; each = dkVisGetNextInTree(each, root))
      if (std::ranges::find(signs_, each) != signs_.end()) signs.push_back(each);
    if (signs.empty()) return false;
    for (DKVisual* sign : signs) {
      dkTLAddDamageOf(story, page, sign);
      dkVisSetChanged(page, sign);
      dkVisRemove(sign);
    }
    gone.all.push_back({story.life, dkPageGetContent(page)->life, signs});
    vnkStoriesFollow(story, {}, {signs.begin(), signs.end()});
    return true;
  }
  std::erase_if(gone.all, [](const GoneSigns::Of& each) { return each.story.expired() || each.page.expired(); });
  const auto own =
      std::ranges::find_if(gone.all, [&story](const GoneSigns::Of& each) { return each.story.lock() == story.life; });
  if (own == gone.all.end() || dkTLStoryEnd(story) == 0) return false;
  DKGroup* root = dkPageGetContent(page)->root;  // what they stood behind may be gone
  for (DKVisual* sign : own->signs) {
    if (dkVisInsertAfter(page, root, root->last, sign)) vnkErrorClear();
    dkTLAddDamageOf(story, page, sign);
  }
  gone.all.erase(own);
  dkDocCache<VNKKnownStories>(page->doc).pages[page->ref].moreTexts = true;
  return true;
}
