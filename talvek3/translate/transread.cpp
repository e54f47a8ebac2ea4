// What nobody sees in the text doesn't make a stretch: white space goes with the letters around it, and sizes that
// differ by rounding are one.
#include "talvek3/translate/transread.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "corvan2/flow/frames/beginedit.h"
#include "dkd/content/dkcolour.h"
#include "dkd/edit/dkfields.h"
#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/font/dkfontnames.h"
#include "dkd/form/dklink.h"
#include "dkd/layout/dklists.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlstyle.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkvisual.h"
#include "global/ichartype.h"
#include "global/vnkutils.h"

namespace {

// The size is compared in points, the rise as a part of the size: at 10 points, 0.05 lets two
// rises differ by half a point.
constexpr double kSameSize = 0.5, kSameRise = 0.05;  // points; parts of the size
constexpr double kSameScale = 0.1;
constexpr std::uint32_t kLooks = 999'983;  // short numbers are less in a translator's way

bool isWhite(const DKTLChar& c) {
  return c.flags & (DKTL_GAP | DKTL_BLANK | DKTL_TAB | DKTL_LINE_BREAK);
}

bool isBlank(ichar c) {
  return vnkIsSpace(char32_t{c});
}
// Accents without a letter serve as quotation marks.
ichar standalone(ichar accent) {
  // Both strings run in parallel: the place of an accent in the first picks the sign in the
  // second, so they must keep the same length and order. U+0301 is at 1 and gives U+00B4.
  constexpr istrview kAccents = u"\u0300\u0301\u0302\u0303\u0308", kSigns = u"`\u00B4^~\u00A8";
  const std::size_t at = kAccents.find(accent);
  return at == istrview::npos ? accent : kSigns[at];
}

// How wide letters are against their height, whatever their size. With a = 8, d = 10, b = c = 0
// and a scale of 1 it is 0.8. A shape without height gives 1 instead of a division by 0.
double widthOf(const DKTLStyle& style) {
  const double up = std::hypot(style.shape.c, style.shape.d);
  return up > 0 ? style.scale * std::hypot(style.shape.a, style.shape.b) / up : 1;
}
// In parts of the size, with the offset of the shape counted in: a rise of 3 at size 10, with d =
// 1 and f = 0, is 0.3. See multiplies by the size to get points again.
double riseOf(const DKTLStyle& style) {
  const double size = dkTLStyleGetSize(style);
  return size > 0 ? (style.rise * std::hypot(style.shape.c, style.shape.d) + style.shape.f) / size : 0;
}
// The subset tag goes, so that two subsets of one font compare as equal. A font without a base
// name is told by its count of widths and its first character code; two such fonts with the same
// numbers pass for one.
std::string nameOf(const DKFont* font) {
  const DKName name = font->baseFont();
  if (name) return std::string(stripSubsetTag(name->view()));
  return "Type3 " + std::to_string(dkArrayGetCount(dkDictGetArray(font->dict(), DKN.Widths))) + ' ' +
         std::to_string(dkDictGetInt(font->dict(), DKN.FirstChar));
}

// Likeness doesn't carry over: 10 and 10.4 points are alike, 10.4 and 10.8 too, but not 10 and
// 10.8. Read compares with the first style of each look, so the order of the letters can decide
// where one belongs.
bool looksAlike(const DKTLStyle& a, const DKTLStyle& b) {
  if (a.field != b.field || a.underline.on != b.underline.on || a.strike.on != b.strike.on ||
      std::fabs(dkTLStyleGetSize(a) - dkTLStyleGetSize(b)) > kSameSize ||
      std::fabs(widthOf(a) - widthOf(b)) > kSameScale || std::fabs(riseOf(a) - riseOf(b)) > kSameRise)
    return false;
  const DKRGB one = a.gstate->fill.rgb(), other = b.gstate->fill.rgb();
  // Half a step of a channel with values from 0 to 255, about 0.00196: 0.2 and 0.201 are alike,
  // 0.2 and 0.203 aren't.
  constexpr float kSame = 0.5F / 255;
  return std::fabs(one.r - other.r) < kSame && std::fabs(one.g - other.g) < kSame &&
         std::fabs(one.b - other.b) < kSame && (a.font == b.font || nameOf(a.font) == nameOf(b.font));
}

}  // namespace

istr TransPara::GetText() const {
  istr text;
  for (const TransRun& run : runs) text += run.text;
  return text;
}

istr TransRead::GetText() const {
  istr text;
  for (const TransStretch& each : stretches) text += each.text;
  return text;
}

// True without any text as well, so transForEachPara passes over the empty result that Read gives
// for a paragraph of white space.
bool TransRead::IsBlank() const {
  return std::ranges::all_of(GetText(), isBlank);
}

// Labels in drawings, numbers and signs mean the same in all languages.
bool TransRead::HasWords() const {
  const istr text = GetText();
  // Two letters in a row make a word: "5 m" has none, "5 cm" has one. A mark behind a letter
  // leaves this set, so a letter with a combining accent still counts as the neighbour of the next
  // letter.
  bool letter = false;
  for (std::size_t at = 0; at < text.size();) {
    const char32_t c = istrNext(text, at);
    if (vnkIsUnspaced(c)) return true;
    const bool isLetter = vnkIsAlpha(c);
    if (letter && isLetter) return true;
    letter = isLetter || (letter && vnkIsMark(c));
  }
  return false;
}

// Just the first character is measured, and the flag for tabs alone isn't enough. At size 10 the
// white has to be wider than 8 points.
bool transIsApart(const DKTLStory& story, const TransStretch& stretch) {
  constexpr double kWide = 0.8;  // ems
  if (stretch.places.empty()) return false;
  const DKTLChar& c = story.chars[stretch.places.front()];
  return c.flags & (DKTL_GAP | DKTL_BLANK) && dkTLCharWidth(story, c) > kWide * dkTLStyleGetSize(story.styles[c.style]);
}

// Every character starts in set 0, the empty one, and moves on to a larger set for each object
// that lies on it. With characters 0 to 4 under object 0 and 3 to 7 under object 1, 0 to 2 end in
// set 1 {0}, 3 and 4 in set 2 {0, 1}, 5 to 7 in set 3 {1}. The story must have a page, as the
// document is taken from its first one.
TransReader::TransReader(DKTLStory& story)
    : story_(story), notes_(story.pages.front().page->doc), over_(story.chars.size()) {
  dkTLFindRules(story);
  // From a set and the object that joins it to the set that results, so that characters under the
  // same objects share one index.
  std::map<std::pair<std::uint32_t, std::uint32_t>, std::uint32_t> grown;
  const std::vector<DKTLUnder> under = dkTLGetUnder(story);
  for (std::uint32_t i = 0; i < under.size(); ++i) {
    const DKName subtype = dkDictGetName(under[i].annot, DKN.Subtype);
    // Comes before the `continue`, so that links_ has an entry for each object and the indexes in
    // the sets fit it.
    links_.push_back(subtype == DKN.Link ? dkRefNumber(under[i].annot->ref) : 0);
    if (subtype == DKN.Text || subtype == DKN.Caret) continue;
    for (const DKTLUnder::Chars& chars : under[i].chars) {
      for (std::uint32_t at = chars.first; at < std::min<std::size_t>(chars.end, over_.size()); ++at) {
        const auto [known, fresh] = grown.try_emplace({over_[at], i}, static_cast<std::uint32_t>(sets_.size()));
        if (fresh) {
          sets_.push_back(sets_[over_[at]]);
          sets_.back().push_back(i);
        }
        over_[at] = known->second;
      }
    }
  }
  // Sets whose objects read the same, such as two links to one address, get equal names. Read then
  // gives their letters one look, though they remain separate stretches. The name of set 0 is
  // empty.
  for (const std::vector<std::uint32_t>& set : sets_) {
    std::string& name = setNames_.emplace_back();
    for (const std::uint32_t each : set) name += describe(under[each]);
  }
}

// Numbers of objects and pages change when a file is written anew or gets other pages.
std::string TransReader::describe(const DKTLUnder& under) const {
  const DKLink link = dkDictReadLink(under.annot->doc, under.annot);
  const auto number = [](double value) { return std::to_string(std::lround(value)); };
  std::string text(dkDictGetName(under.annot, DKN.Subtype)->view());
  text += link.target;
  if (link.kind == DKLink::Place)
    text += number(link.dest.page) + '/' + number(link.dest.left) + '/' + number(link.dest.top);
  return text + '\n';
}

// Values are rounded because the text is hashed: 10.1 and 10.2 points both give 20 half points and
// thus the same number.
std::string TransReader::describe(const DKTLStyle& style) const {
  const DKRGB colour = style.gstate->fill.rgb();
  const auto number = [](double value, double unit) { return std::to_string(std::lround(value * unit)) + ' '; };
  return nameOf(style.font) + ' ' + number(dkTLStyleGetSize(style), 2) + number(riseOf(style), 10) +
         number(widthOf(style), 5) + number(static_cast<double>(colour.r), 255) +
         number(static_cast<double>(colour.g), 255) + number(static_cast<double>(colour.b), 255) +
         (style.underline.on ? "u" : "") + (style.strike.on ? "s" : "") + std::to_string(style.field);
}

TransSeen TransReader::See(const TransStretch& stretch) const {
  const DKTLStyle& style = story_.styles[stretch.style];
  const DKFontStyle looks = dkFontGetStyleCode(style.font);
  const double size = dkTLStyleGetSize(style);
  // If several links lie on the stretch, the last one in `over` counts.
  std::uint32_t link = 0;
  for (const std::uint32_t each : stretch.over)
    if (links_[each]) link = links_[each];
  return {.family = dkFontGetFamilyAndStyle(nameOf(style.font)).family,
          .size = size,
          .rise = riseOf(style) * size,
          .scale = widthOf(style),
          .bold = dkFontStyleIsBold(looks) || dkTLStyleIsOutlined(style),
          .italic = dkFontStyleIsItalic(looks),
          .underline = style.underline.on,
          .isRaw = isRaw(stretch),
          .colour = style.gstate->fill.rgb(),
          .link = link};
}

bool TransReader::isRaw(const TransStretch& stretch) const {
  const std::string family = vnkStrLower(nameOf(story_.styles[stretch.style].font));
  for (const char* signs : {"wingdings", "webdings", "symbol", "dingbats"})
    if (family.find(signs) != std::string::npos) return true;
  return std::ranges::any_of(stretch.text, [](ichar c) { return c >= 0xD800 && c < 0xE000; });
}

// Asked for each piece with letters, so the answer is kept for each font.
bool TransReader::isFixedPitch(const DKFont* font) {
  const auto [known, fresh] = fixedPitch_.try_emplace(font);
  if (fresh) known->second = dkFontIsFixedPitch(font);
  return known->second;
}

// First the characters become text and pieces of one look and set; then the looks get numbers and
// one of them becomes the base, written as 0; last, neighbouring pieces with the same number and
// objects are joined to stretches.
TransRead TransReader::Read(std::uint32_t para) {
  struct Look {
    const DKTLStyle* style;
    std::uint32_t set;
    std::uint32_t letters = 0;
    int number = 0;
  };
  std::vector<Look> looks;
  std::unordered_map<std::uint64_t, std::size_t> byStyle;  // and by set
  auto recent = byStyle.end();
  const auto lookOf = [&](const DKTLChar& c, std::uint32_t set) {
    const std::uint64_t key = std::uint64_t{c.style} << 32 | set;
    // Tries the entry of the character before first. An insertion may rehash the map and
    // invalidate `recent`, which is why it is set anew directly after each try_emplace.
    if (recent != byStyle.end() && recent->first == key) return recent->second;
    const auto [place, fresh] = byStyle.try_emplace(key);
    recent = place;
    if (!fresh) return place->second;
    const DKTLStyle& style = story_.styles[c.style];
    const auto same = std::find_if(looks.begin(), looks.end(), [&](const Look& each) {
      return setNames_[each.set] == setNames_[set] && looksAlike(*each.style, style);
    });
    // Taken before push_back, which can invalidate `same`. When no look matches, this is
    // looks.size(), just the place that the new one gets.
    place->second = static_cast<std::size_t>(same - looks.begin());
    if (same == looks.end()) looks.push_back({&style, set});
    return place->second;
  };
  constexpr std::size_t kNone = SIZE_MAX;
  struct Found {
    std::size_t begin;  // in `text`
    std::size_t look;
    std::uint32_t set;
    std::uint16_t style;
    std::uint32_t home;
  };
  std::vector<Found> found;
  istr text;
  std::vector<std::uint32_t> places;
  const std::uint32_t first = dkTLLabelEnd(story_, para), end = story_.paras[para].end - 1;
  text.reserve(end - first);
  places.reserve(end - first);
  for (std::uint32_t at = first; at < end; ++at) {
    const DKTLChar& c = story_.chars[at];
    // These leave nothing in `text` or `places`, so a word with a soft hyphen in it comes out
    // whole.
    if (c.flags & (DKTL_SOFT_HYPHEN | DKTL_LABEL)) continue;
    istr letters = dkTLCharGetStr(story_, at);
    if (letters.size() == 1 && (text.empty() || isBlank(text.back()))) letters[0] = standalone(letters[0]);
    const std::uint32_t set = over_[at];
    const std::size_t look = isWhite(c) ? kNone : lookOf(c, set);
    if (look != kNone) looks[look].letters += static_cast<std::uint32_t>(letters.size());
    if (found.empty() || found.back().look != look ||
        (found.back().set != set && sets_[found.back().set] != sets_[set]))
      found.push_back({text.size(), look, set, c.style, c.home});
    text += letters;
    // Keeps `places` as long as `text`: a character that stands for the two units "fi" is entered
    // twice. `finish` cuts both at the same bounds.
    places.resize(text.size(), at);
  }
  TransRead read;
  if (looks.empty()) return read;
  std::size_t base = 0;
  const DKTLParaProps& props = story_.paras[para].props;
  const std::vector<std::int32_t> numbers = notes_.GetLooks(notes_.FindParagraph(props, text));
  // Noted numbers are the base followed by one for each look, in the order in which the looks
  // appear. With any other count they can't be assigned, and the numbers are made from the looks
  // instead.
  const bool known = numbers.size() == looks.size() + 1;
  const int kept = known ? numbers.front() : props.translatedLook;
  for (std::size_t i = 0; i < looks.size(); ++i) {
    // The 1 is added because 0 is reserved for the base.
    looks[i].number =
        known ? numbers[i + 1]
              : static_cast<int>(transHashOf(describe(*looks[i].style) + setNames_[looks[i].set]) % kLooks) + 1;
    // The kept number wins over the count of letters. With 3, 40 and 12 letters and the third look
    // kept, the base goes from 0 to 1 to 2; without a kept one it stays at 1. Among equal counts
    // the earlier look remains.
    if (looks[base].number != kept && (looks[i].number == kept || looks[i].letters > looks[base].letters)) base = i;
  }
  read.base = looks[base].number;
  std::size_t begin = 0;  // of the last stretch
  // Stretches are begun without text; this fills in the last one as soon as its end is known.
  const auto finish = [&](std::size_t behind) {
    TransStretch& last = read.stretches.back();
    last.text = text.substr(begin, behind - begin);
    last.places.assign(places.begin() + static_cast<std::ptrdiff_t>(begin),
                       places.begin() + static_cast<std::ptrdiff_t>(behind));
    begin = behind;
  };
  for (std::size_t i = 0; i < found.size(); ++i) {
    const Found& each = found[i];
    const bool hasLetters = each.look != kNone;
    TransStretch* last = read.stretches.empty() ? nullptr : &read.stretches.back();
    // Where `last` exists, i is at least 1 and found[i - 1] is there. The blank in a bold "two
    // words" stays with the bold letters. White between unlike letters gets look 0 and no objects,
    // so around one bold word in plain text the blanks go to the plain stretches.
    const bool isBetween = !hasLetters && last && i + 1 < found.size() && found[i + 1].look == found[i - 1].look &&
                           found[i + 1].set == found[i - 1].set;  // letters that are alike
    const int look = isBetween ? last->look : hasLetters && each.look != base ? looks[each.look].number : 0;
    // This may refer to `over` of the last stretch, but then look and objects agree with it and
    // nothing is added to the vector below.
    const std::vector<std::uint32_t>& over = isBetween ? last->over : sets_[hasLetters ? each.set : 0];
    const bool fixedPitch = hasLetters && isFixedPitch(story_.styles[each.style].font);
    if (!last || last->look != look || last->over != over) {
      if (last) finish(each.begin);
      read.stretches.push_back({{}, {}, look, each.style, each.home, hasLetters, fixedPitch, over});
      continue;
    }
    // A stretch that began with white takes style and home from the first letters that join it.
    if (!last->hasLetters && hasLetters) last->style = each.style, last->home = each.home;
    last->fixedPitch |= fixedPitch;
    last->hasLetters |= hasLetters;
  }
  finish(text.size());
  return read;
}

int transForEachPara(DKPage* page, const std::function<bool(const DKTLStory&)>& wants, const TransEach& each,
                     const std::function<bool(const DKTLPara& para)>& passes) {
  std::vector<DKTLStory*> stories;
  if (const int error = vnkPageBeginEdit(page, stories)) return error;
  for (DKTLStory* story : stories) {
    if (wants && !wants(*story)) continue;
    std::optional<TransReader> reader;
    for (std::uint32_t para = 0; para < story->paras.size(); ++para) {
      const DKTLLine& line = story->lines[dkTLLineOf(*story, {dkTLParaStart(*story, para)})];
      // Without `passes`, a paragraph that runs on to another page belongs to the page of its
      // first line.
      if (passes ? passes(story->paras[para]) : story->galleys[line.galley].page != page) continue;
      // Built for the first paragraph that is wanted and kept for the rest of the story. Its table
      // of sets has the length that the story has now, so `each` mustn't add or remove characters.
      if (!reader) reader.emplace(*story);
      TransRead read = reader->Read(para);
      if (!read.IsBlank()) each(*story, para, read, *reader);
    }
  }
  return 0;
}

std::int32_t TransNumbers::Get(const DKTLParaProps& props, istrview text) {
  // A number is given out once: of two paragraphs that carry the same one, the first gets it and
  // the second goes on to the search by text.
  if (props.translation > 0 && used_.insert(props.translation).second) return props.translation;
  std::int32_t id = transNumberOf(text);
  for (const std::int32_t known : notes_.GetParagraphs(id))
    if (used_.insert(known).second) return known;
  do {
    // Starts again at 1, as adding to INT32_MAX would overflow.
    id = id == INT32_MAX ? 1 : id + 1;
  } while (!used_.insert(id).second);
  return id;
}
