// The text is inserted as if it had been typed, which settles paragraphs, hyphens and letters that a font lacks. Then
// its letters take the looks that they had.

#include "dkd/edit/dkselcopy.h"

#include <algorithm>

#include "dkd/document/dkpage.h"
#include "dkd/edit/dktledit.h"
#include "dkd/font/dkfont.h"
#include "dkd/layout/dkreflow.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/layout/dktlstyle.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkvispaint.h"

namespace {

constexpr std::uint16_t kSigns = DKTL_PARA_END | DKTL_LINE_BREAK | DKTL_TAB;

// The styles of a copy as the story at a place can use them.
class Styles {
 public:
  Styles(DKTLStory& story, std::uint32_t at, const DKTLCopy& copy) : story_(story), copy_(copy) {
    const DKTLLine& line = story.lines[dkTLLineOf(story, {at})];
    page_ = story.galleys[line.galley].page;
    around_ = story.chars[at].style;
    const std::shared_ptr<const void> life = dkPageGetContent(page_)->life;
    isOwn_ = copy.lives.size() == 1 && copy.lives[0].lock() == life;
  }

  std::uint16_t Get(std::uint16_t style) {
    const auto [known, fresh] = known_.try_emplace(style, around_);
    if (fresh) known->second = find(copy_.styles[style]);
    return known->second;
  }

 private:
  std::uint16_t find(DKTLStyle style) {
    if (!isOwn_) takeOver(style);
    return dkTLStyleAdd(story_, style, around_);
  }

  // What lies in the memory of another page. Blending and the like stay as they are around the place.
  void takeOver(DKTLStyle& style) {
    const DKDict* font = style.font->dict();
    style.fontObject = font->ref ? DKObj::Ref(font->ref) : DKObj(style.font->dict());
    auto* state = dkPageGetContent(page_)->pool.New<DKGState>(*story_.styles[around_].gstate);
    state->fill = dkPageCopyColour(page_, style.gstate->fill);
    state->stroke = dkPageCopyColour(page_, style.gstate->stroke);
    state->lineWidth = style.gstate->lineWidth;
    style.gstate = state;
    style.layer = story_.styles[around_].layer;
    for (DKTLLineStyle* line : {&style.underline, &style.strike}) {
      if (line->colour) line->colour = dkPageCopyColour(page_, *line->colour);
    }
  }

  DKTLStory& story_;
  const DKTLCopy& copy_;
  DKPage* page_;
  std::uint16_t around_;
  bool isOwn_;
  std::unordered_map<std::uint16_t, std::uint16_t> known_;
};

}  // namespace

DKTLCopy dkTLCopy(const DKTLSelection& selection) {
  DKTLCopy copy;
  if (!selection.story) return copy;
  const DKTLStory& story = *selection.story;
  copy.text = dkTLSelectionGetText(selection);
  copy.styles = story.styles;
  for (std::uint32_t at = selection.begin(); at < selection.end(); ++at) {
    if (!(story.chars[at].flags & DKTL_SOFT_HYPHEN)) copy.chars.push_back(story.chars[at]);
  }
  for (const DKTLPageSeen& seen : story.pages) copy.lives.push_back(seen.life);
  return copy;
}

int dkTLPaste(DKTLSelection& at, const DKTLCopy& copy) {
  if (const int error = dkTLInsertText(at, copy.text)) return error;
  DKTLStory& story = *at.story;
  const auto count = static_cast<std::uint32_t>(copy.chars.size());
  const bool alive =
      std::none_of(copy.lives.begin(), copy.lives.end(), [](const auto& life) { return life.expired(); });
  if (!alive || count == 0 || at.last < count) return 0;
  // A ligature was inserted as its letters: then the looks can't be told letter by letter.
  const std::uint32_t first = at.last - count;
  const bool same = std::equal(copy.chars.begin(), copy.chars.end(), story.chars.begin() + first,
                               [](const DKTLChar& a, const DKTLChar& b) { return a.unit == b.unit; });
  if (!same) return 0;

  Styles styles(story, first, copy);
  for (std::uint32_t i = 0; i < count; ++i) {
    DKTLChar& c = story.chars[first + i];
    const DKTLChar& before = copy.chars[i];
    if (c.flags & kSigns || before.code == kNoCode) continue;
    c.style = styles.Get(before.style);
    c.code = before.code;
    c.length = before.length;
    c.advance = before.advance;
    c.adjust = i + 1 < count ? before.adjust : 0;
    c.flags = before.flags & (DKTL_BLANK | DKTL_MAY_END);
    c.flags |= DKTL_TYPED;
  }
  for (DKTLLine& line : story.lines) {
    if (line.first < at.last && line.end > first) dkTLLineTouch(story, line);
  }
  return dkTLReflow(story, first);
}
