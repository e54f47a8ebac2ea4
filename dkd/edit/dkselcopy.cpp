// The text is inserted as if it had been typed, which settles paragraphs, hyphens and letters that a font lacks. Then
// its letters take the looks that they had.

#include "dkd/edit/dkselcopy.h"

#include <algorithm>
#include <cmath>

#include "dkd/document/dkpage.h"
#include "dkd/edit/dktledit.h"
#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontcodes.h"
#include "dkd/font/dkfontextend.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/layout/dklists.h"
#include "dkd/layout/dkreflow.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/layout/dktlstyle.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkvispaint.h"
#include "global/ichartype.h"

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
  copy.styles = story.styles;
  std::uint32_t end = selection.begin();
  for (std::uint32_t para = dkTLParaOf(story, end); end < selection.end(); ++para) {
    const std::uint32_t first = std::max(end, dkTLLabelEnd(story, para));
    end = std::min(selection.end(), story.paras[para].end);
    if (end == story.paras[para].end) {
      copy.paras.push_back(dkTLSelectGetParaFormat({selection.story, first, first}));
      copy.paras.back().leading = copy.paras.back().spaceAfter = std::nullopt;  // as around the new place
    }
    for (std::uint32_t at = first; at < end; ++at) {
      if (!(story.chars[at].flags & DKTL_SOFT_HYPHEN)) copy.chars.push_back(story.chars[at]);
    }
    if (first < end) copy.text += dkTLGetStr(story, first, end);
  }
  for (const DKTLPageSeen& seen : story.pages) copy.lives.push_back(seen.life);
  return copy;
}

// Paragraphs that came as a whole are set as they were; what went into another one is like that.
static int setParas(DKTLSelection& at, std::uint32_t first, const DKTLCopy& copy) {
  DKTLStory& story = *at.story;
  const std::size_t behind = story.chars.size() - at.last;
  const std::uint32_t para = dkTLParaOf(story, first), joined = first > dkTLLabelEnd(story, para);
  for (auto i = static_cast<std::uint32_t>(copy.paras.size()); i-- > joined;) {
    const std::uint32_t start = dkTLLabelEnd(story, para + i);
    DKTLSelection range{&story, start, start};
    if (const int error = dkTLSelectSetParaFormat(range, copy.paras[i])) return error;
  }
  at.first = at.last = static_cast<std::uint32_t>(story.chars.size() - behind);
  return 0;
}

// Where the characters of a copy stand that was just inserted before `end`. A list has given labels to its paragraphs.
static std::vector<std::uint32_t> findPasted(const DKTLStory& story, std::uint32_t end, const DKTLCopy& copy) {
  std::vector<std::uint32_t> places;
  for (std::uint32_t at = end; at-- > 0 && places.size() < copy.chars.size();)
    if (!(story.chars[at].flags & DKTL_LABEL)) places.push_back(at);
  std::reverse(places.begin(), places.end());
  // A ligature was inserted as its letters: then the looks can't be told letter by letter.
  const bool same = std::equal(copy.chars.begin(), copy.chars.end(), places.begin(), places.end(),
                               [&](const DKTLChar& c, std::uint32_t at) { return c.unit == story.chars[at].unit; });
  return same ? places : std::vector<std::uint32_t>();
}

int dkTLPaste(DKTLSelection& at, const DKTLCopy& copy) {
  if (const int error = dkTLInsertText(at, copy.text)) return error;
  DKTLStory& story = *at.story;
  const bool alive =
      std::none_of(copy.lives.begin(), copy.lives.end(), [](const auto& life) { return life.expired(); });
  const std::vector<std::uint32_t> places = findPasted(story, at.last, copy);
  if (places.empty()) return 0;
  const std::uint32_t first = places.front();
  if (!alive) return setParas(at, first, copy);

  Styles styles(story, first, copy);
  for (std::size_t i = 0; i < places.size(); ++i) {
    DKTLChar& c = story.chars[places[i]];
    const DKTLChar& before = copy.chars[i];
    if (c.flags & kSigns || before.code == kNoCode) continue;
    c.style = styles.Get(before.style);
    c.code = before.code;
    c.length = before.length;
    c.advance = before.advance;
    c.adjust = i + 1 < places.size() ? before.adjust : 0;
    c.flags = before.flags & (DKTL_BLANK | DKTL_MAY_END);
    c.flags |= DKTL_TYPED;
  }
  for (DKTLLine& line : story.lines) {
    if (line.first < at.last && line.end > first) dkTLLineTouch(story, line);
  }
  if (const int error = dkTLReflow(story, first)) return error;
  return setParas(at, first, copy);
}

// ---- From other programs

namespace {

class RichCopy {
 public:
  explicit RichCopy(const DKTLSelection& at) : story_(*at.story), doc_(story_.pages.front().page->doc) {
    const std::uint32_t model = at.begin() > 0 ? at.begin() - 1 : 0;
    model_ = story_.styles[story_.chars[model].style];
    leading_ = story_.paras[dkTLParaOf(story_, at.begin())].props.leading;
  }

  void Add(const DKTLRich& run) {
    const auto style = static_cast<std::uint16_t>(copy_.styles.size());
    copy_.styles.push_back(styleFor(run));
    for (std::size_t at = 0; at < run.text.size();) {
      const std::size_t first = at;
      const char32_t character = istrNext(run.text, at);
      copy_.text.append(run.text, first, at - first);
      addChar(character, run.text[first], style);
    }
  }

  DKTLCopy Take() { return std::move(copy_); }

 private:
  DKTLStyle styleFor(const DKTLRich& run) const {
    constexpr double kHighest = 0.9;  // of the distance between lines
    DKTLStyle style = model_;
    const DKFontStyle looks = dkFontStyleMake(run.bold, run.italic);
    DKFont* font = run.family.empty() ? nullptr : dkDocFindFontByFamilyStyle(doc_, run.family, looks);
    if (!font) font = dkDocFindFamilyStyle(doc_, model_.font, looks);
    if (font && !font->vertical() && font->kind() != DKFont::Kind::Type3) {
      style.size *= model_.font->em() / font->em();
      style.font = font;
    }
    const double seen = std::fabs(style.size) * style.font->em() * std::hypot(style.shape.c, style.shape.d);
    const double wanted = leading_ > 0 ? std::min(run.size, std::max(kHighest * leading_, seen)) : run.size;
    if (wanted > 0 && seen > 0) style.size *= wanted / seen;
    return style;
  }

  // A letter that the font lacks has no code, and stays as it is when it is inserted.
  void addChar(char32_t character, ichar unit, std::uint16_t number) {
    const DKTLStyle& style = copy_.styles[number];
    DKTLChar c;
    c.unit = unit;
    c.style = number;
    istr text;
    istrAppend(text, character);
    std::optional<DKFontCode> code = dkFontGetGlyphIndex(style.font, character);
    if (!code && character > U' ' && dkFontAddCharacters(style.font, text).empty())
      code = dkFontGetGlyphIndex(style.font, character);
    if (code && character >= U' ') {
      std::string bytes;
      dkFontAppendCode(bytes, *code);
      std::size_t at = 0;
      c.code = code->code;
      c.length = static_cast<std::uint8_t>(code->length);
      c.advance = static_cast<float>(dkTLStyleAdvance(style, style.font->Next(bytes, at).width));
      if (vnkIsSpace(character)) c.flags |= DKTL_BLANK;
      if (dkTLMayEndBehind(character)) c.flags |= DKTL_MAY_END;
    }
    copy_.chars.push_back(c);
  }

  const DKTLStory& story_;
  DKDoc* doc_;
  DKTLStyle model_;
  double leading_;
  DKTLCopy copy_;
};

}  // namespace

DKTLCopy dkTLCopyRich(const DKTLSelection& at, std::span<const DKTLRich> runs) {
  RichCopy copy(at);
  for (const DKTLRich& run : runs) copy.Add(run);
  return copy.Take();
}
