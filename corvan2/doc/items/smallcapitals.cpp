#include "corvan2/doc/items/smallcapitals.h"

#include <algorithm>
#include <map>
#include <string_view>

#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontface.h"
#include "dkd/layout/dktlstory.h"

namespace {

// Of one word, in units of its font's size.
struct Heights {
  double middle = 0;               ///< of letters that neither rise nor hang, in any font
  double highest = 0, lowest = 0;  ///< of those that do, but not as capitals
  bool telling = false;
};

void addLetter(const DKTLStyle& style, const DKTLChar& c, Heights& word) {
  constexpr std::u16string_view kMiddle = u"acemnorsuvwxz", kTelling = u"bdfhiklgpy";
  const bool middle = kMiddle.find(c.unit) != kMiddle.npos;
  if ((!middle && kTelling.find(c.unit) == kTelling.npos) || !style.font || !style.font->embedded()) return;
  const DKFontGlyph glyph = style.font->Glyph(c.code, c.length);
  if (!glyph.face) return;
  const std::vector<Point>& points = glyph.face->Outline(glyph.glyph).points;
  if (points.empty()) return;
  const auto [low, high] = std::ranges::minmax_element(points, {}, &Point::y);
  if (middle) {
    word.middle = std::max(word.middle, high->y);
  } else {
    word.highest = std::max(word.highest, high->y);
    word.lowest = std::min(word.lowest, low->y);
    word.telling = true;
  }
}

enum class Kind { Unknown, Usual, Capitals };

Kind kindOf(const Heights& word) {
  constexpr double kRound = 0.08;  // of their height, by which round letters may be higher
  if (!word.telling || word.middle <= 0) return Kind::Unknown;
  return word.highest < (1 + kRound) * word.middle && word.lowest > -kRound * word.middle ? Kind::Capitals
                                                                                          : Kind::Usual;
}

}  // namespace

std::vector<bool> vnkFindSmallCapitals(const DKTLStory& story, std::uint32_t first, std::uint32_t end) {
  struct Word {
    std::uint32_t first, end;
    Kind kind;
  };
  std::map<std::uint16_t, std::vector<Word>> words;  // by their style
  for (std::uint32_t at = first, next; at < end; at = next) {
    const std::uint16_t style = story.chars[at].style;
    Heights heights;
    for (next = at; next < end && story.chars[next].style == style; ++next) {
      if (story.chars[next].flags & (DKTL_GAP | DKTL_BLANK)) break;
      addLetter(story.styles[style], story.chars[next], heights);
    }
    words[style].push_back({at, next, kindOf(heights)});
    next = std::max(next, at + 1);
  }
  std::vector<bool> found;
  for (const auto& [style, own] : words) {
    if (std::ranges::find(own, Kind::Capitals, &Word::kind) == own.end()) continue;
    // Some words have none of the letters that tell, but one font may have both kinds.
    const bool all = std::ranges::find(own, Kind::Usual, &Word::kind) == own.end();
    found.resize(end - first);
    for (const Word& word : own)
      if (all || word.kind == Kind::Capitals)
        std::fill(found.begin() + (word.first - first), found.begin() + (word.end - first), true);
  }
  return found;
}
