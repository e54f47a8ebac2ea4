#include "dkd/edit/dkwordfonts.h"

#include <algorithm>
#include <cmath>
#include <set>

#include "dkd/document/dkpage.h"
#include "dkd/font/dkfamilywidths.h"
#include "dkd/font/dkfontextend.h"
#include "dkd/font/dkfontlooks.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/layout/dklists.h"
#include "dkd/layout/dktlbefore.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/layout/dktlstyle.h"
#include "dkd/visual/dkpagecontent.h"

namespace {

// Of a word, a number or a price. A box or an arrow is a sign of its own, whatever font it comes from.
bool isLetter(const DKTLChar& c) {
  constexpr char16_t kArrows = 0x2190, kBehindSigns = 0x2C00;
  return c.code != kNoCode && !(c.flags & (DKTL_GAP | DKTL_BLANK | DKTL_PARA_END | DKTL_LABEL)) &&
         (c.unit < kArrows || c.unit >= kBehindSigns);
}

class Dresser {
 public:
  explicit Dresser(DKTLStory& story) : story_(story) {}

  /// Whether letters have their own font again.
  bool Dress(std::uint32_t first, std::uint32_t end) {
    const std::uint32_t last = static_cast<std::uint32_t>(story_.chars.size()) - 1;
    while (first > 0 && isLetter(story_.chars[first - 1])) --first;
    while (end < last && isLetter(story_.chars[end])) ++end;
    for (std::uint32_t at = first; at < end; ++at) {
      if (!isLetter(story_.chars[at])) continue;
      std::uint32_t behind = at;
      while (behind < last && isLetter(story_.chars[behind])) ++behind;
      const auto [from, to] = widen(at, behind);
      dressAlike(from, to);
      at = std::max(to, behind);
    }
    return own_;
  }

 private:
  // Letters that came from another font belong to the text around them.
  std::uint16_t ownStyle(const DKTLChar& c) const {
    return c.flags & DKTL_OTHER_FONT ? dkTLStyleAround(story_, c.style) : c.style;
  }

  // Whether all letters around some have another font already: a sentence that gets longer stays as it is.
  bool isDressed(std::uint32_t begin, std::uint32_t first, std::uint32_t end, std::uint32_t behind) const {
    bool any = false;
    for (std::uint32_t i = begin; i < behind; ++i) {
      if ((i >= first && i < end) || !isLetter(story_.chars[i])) continue;
      if (!isForeign(story_.chars[i])) return false;
      any = true;
    }
    return any;
  }

  // To all of a title, a name or a price, but not over the tab before that.
  std::pair<std::uint32_t, std::uint32_t> widen(std::uint32_t first, std::uint32_t end) const {
    constexpr std::uint32_t kLongestName = 40, kLongestTitle = 100;  // characters
    constexpr double kTitle = 14;                                    // points
    const std::uint32_t para = dkTLParaOf(story_, first), begin = dkTLLabelEnd(story_, para),
                        behind = story_.paras[para].end - 1;
    const bool title = dkTLParaGetSize(story_, para) > kTitle;
    if (behind - begin > (title ? kLongestTitle : kLongestName) && !isDressed(begin, first, end, behind))
      return {first, end};
    const auto isApart = [this](std::uint32_t i) { return dkTLIsTab(story_.chars[i]); };
    while (first > begin && !isApart(first - 1)) --first;
    while (end < behind && !isApart(end)) ++end;
    return {first, end};
  }

  // Bold words have another font than those beside them, and get another one in its place.
  void dressAlike(std::uint32_t first, std::uint32_t end) {
    std::set<std::uint16_t> styles;
    for (std::uint32_t i = first; i < end; ++i)
      if (isForeign(story_.chars[i])) styles.insert(ownStyle(story_.chars[i]));
    for (const std::uint16_t style : styles) {
      std::vector<std::uint32_t> letters;
      istr text;
      bool mixed = false;
      for (std::uint32_t i = first; i < end; ++i) {
        const DKTLChar& c = story_.chars[i];
        if (!isLetter(c) || ownStyle(c) != style) continue;
        // Signs of their own have no like in another font, and other scripts have their fonts for each.
        if (c.flags & (DKTL_LIGATURE | DKTL_PART | DKTL_SAID) || !isWestern(c.unit)) return;
        letters.push_back(i);
        text += dkTLCharGetStr(story_, i);
        mixed |= c.style == style;
      }
      if (const std::optional<std::uint16_t> look = findLook(style, text); look && (mixed || *look == style))
        for (const std::uint32_t i : letters) dress(i, *look, *look != style);
    }
  }
  // From an installed font. What the file itself has elsewhere was its author's choice.
  bool isForeign(const DKTLChar& c) const {
    return c.flags & DKTL_OTHER_FONT && isLetter(c) && dkFontIsFromFile(story_.styles[c.style].font);
  }
  static bool isWestern(char16_t c) {
    constexpr char16_t kHebrew = 0x590, kMoreLatin = 0x1E00, kEastern = 0x2E80;
    return c < kHebrew || (c >= kMoreLatin && c < kEastern);
  }

  // None where the letters may stay as they are: beside others of their own typeface.
  std::optional<std::uint16_t> findLook(std::uint16_t style, const istr& text) {
    constexpr double kNarrowest = 0.85, kWidest = 1.15;  // that nobody sees
    DKFont* own = story_.styles[style].font;
    if (dkFontFindMissing(own, text).empty()) return style;
    DKFont* other = dkFontFindSubstituteForText(story_.pages.front().page->doc, own, text);
    if (!other || isSameFace(own, other)) return {};
    DKTLStyle dressed = story_.styles[style];
    dkTLStyleSetFont(dressed, other);
    // As wide as its own letters would be: so the line stays as it was set.
    dressed.scale *= std::clamp(dkFontGetWidthBeside(own, other, text), kNarrowest, kWidest);
    thicken(dressed, style);
    const std::uint16_t look = dkTLStyleAdd(story_, dressed, style);
    if (look != style) dkTLNoteStandIn(story_, look, style);
    return look;
  }
  // Titles are often heavier than the bold fonts that are installed, and narrow letters have thin stems: an outline
  // makes up for that.
  void thicken(DKTLStyle& dressed, std::uint16_t of) const {
    constexpr double kLeast = 0.015, kMost = 0.07, kSame = 0.005;  // of their size
    const DKTLStyle& own = story_.styles[of];
    const DKFontLooks &looks = dkFontGetLooks(own.font), &others = dkFontGetLooks(dressed.font);
    const double line = std::min(looks.stem - others.stem * dressed.scale / own.scale, kMost);
    if ((dressed.mode & 3) != 0 || !dressed.gstate || !looks.known() || !others.known() || line < kLeast ||
        !dkFontStyleIsBold(dkFontGetStyleCode(own.font)))
      return;
    dressed.mode += 2;
    DKPage* page = story_.pages.front().page;
    DKGState state = *dressed.gstate;
    dkTLStyleOutline(page, dressed, state, line);
    for (std::uint16_t i = 0; i < story_.styles.size(); ++i) {
      const DKTLStyle& each = story_.styles[i];
      if (i == of || each.font != dressed.font || each.mode != dressed.mode || dkTLStyleAround(story_, i) != of ||
          std::fabs(each.gstate->lineWidth - state.lineWidth) > kSame / line * state.lineWidth)
        continue;
      dressed.gstate = each.gstate;
      return;
    }
    dressed.gstate = dkPageGetContent(page)->pool.New<DKGState>(state);
  }
  static bool isSameFace(const DKFont* own, const DKFont* other) {
    // Browsers make letters bolder than any font of their typeface, and a light one often has no like.
    constexpr double kMostHeavier = 1.2;
    const DKFontLooks &looks = dkFontGetLooks(own), &others = dkFontGetLooks(other);
    const auto [thin, thick] = std::minmax(looks.stem, others.stem);
    if (looks.known() && others.known() && thick > kMostHeavier * thin) return false;
    const std::string &name = own->wish().name, family = dkFontFamilyKey(other->wish().name);
    if (dkFontFaceKey(name) == dkFontFaceKey(other->wish().name)) return true;
    return std::ranges::any_of(dkFontStandInFamilies(name),
                               [&](const std::string& each) { return dkFontFamilyKey(each) == family; });
  }

  void dress(std::uint32_t at, std::uint16_t style, bool other) {
    DKTLChar& c = story_.chars[at];
    const istr letters = dkTLCharGetStr(story_, at);
    if (letters.empty()) return;
    std::size_t next = 0;
    const std::optional<DKFontCode> code = dkFontGetGlyphIndex(story_.styles[style].font, istrNext(letters, next));
    if (c.style == style || !code || next != letters.size()) return;
    own_ |= !other;
    dkTLLineTouch(story_, story_.lines[dkTLLineOf(story_, {at, false})]);
    c.code = code->code;
    c.length = static_cast<std::uint8_t>(code->length);
    c.style = style;
    c.advance = dkTLStyleGetAdvance(story_.styles[style], *code);
    c.flags = static_cast<std::uint16_t>(other ? c.flags | DKTL_OTHER_FONT : c.flags & ~DKTL_OTHER_FONT);
  }

  DKTLStory& story_;
  bool own_ = false;
};

}  // namespace

void dkTLDressWords(DKTLStory& story, std::uint32_t first, std::uint32_t end) {
  if (!Dresser(story).Dress(first, end)) return;
  const DKTLAlike same = [](std::uint16_t now, std::uint16_t before) { return now == before; };
  dkTLParaRestoreChars(story, dkTLParaOf(story, first), same);
}
