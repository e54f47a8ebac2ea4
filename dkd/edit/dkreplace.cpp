#include "dkd/edit/dkreplace.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

#include "dkd/document/dkpage.h"
#include "dkd/edit/dktledit.h"
#include "dkd/layout/dklists.h"
#include "dkd/layout/dkreflow.h"
#include "dkd/layout/dktlstyle.h"
#include "global/icharcase.h"
#include "global/vnkerror.h"

namespace {

constexpr double kLeastBlank = 0.6;    // of its width, in a line that closes up
constexpr double kSpare = 0.5;         // points that letters may come too near
constexpr double kSmallLetters = 0.4;  // of the size
constexpr istrview kLineEnds = u"\n\r\v\u2028\u2029";

std::uint32_t lineOf(const DKTLSelection& range) {
  return dkTLLineOf(*range.story, {range.begin()});
}

// Text over a line's end has no place of its own, and a line can't stay without any.
bool isInLine(const DKTLSelection& range, istrview text) {
  const DKTLLine& line = range.story->lines[lineOf(range)];
  const bool leavesNone = text.empty() && range.begin() == line.first && range.end() == line.end;
  return !range.empty() && range.end() <= line.end && !leavesNone && text.find_first_of(kLineEnds) == istrview::npos &&
         !(range.story->chars[range.end() - 1].flags & (DKTL_PARA_END | DKTL_LINE_BREAK));
}

double placeIn(const DKTLStory& story, const DKTLLine& line, std::uint32_t at) {
  double x = line.x;
  for (std::uint32_t i = line.first; i < at; ++i) x += dkTLCharGetWidth(story, line, i);
  return x;
}

bool isWhite(const DKTLChar& c) {
  return c.flags & (DKTL_BLANK | DKTL_GAP | DKTL_PARA_END | DKTL_LINE_BREAK);
}

// The least width in a line whose blanks have this part of theirs.
double leastWidth(const DKTLStory& story, std::span<const DKTLChar> chars, double blank) {
  double width = 0;
  for (const DKTLChar& c : chars) width += (isWhite(c) ? blank : 1) * dkTLCharWidth(story, c);
  return width;
}

// Of text that isn't there yet.
double widthOf(const DKTLSelection& range, istrview text, const DKReplaceInfo& info, double blank) {
  DKTLStory& story = *range.story;
  const DKTLChar& model = story.chars[dkTLFindModel(story, range.begin() + 1)];
  std::vector<DKTLChar> made;
  if (dkTLMakeChars(story, range.begin(), model, text, made)) return vnkErrorClear(), 0;
  const double width = leastWidth(story, made, blank), size = dkTLStyleGetSize(story.styles[model.style]);
  return info.format.size && size > 0 ? width * *info.format.size / size : width;
}

double shiftFor(std::optional<DKTLAlign> align, double free) {
  if (align == DKTLAlign::Centre) return free / 2;
  return align == DKTLAlign::Right ? free : 0;
}

// Between its indents, when its blanks close up.
bool fitsInLine(const DKTLSelection& range, istrview text, const DKReplaceInfo& info) {
  const DKTLStory& story = *range.story;
  const DKTLLine& line = story.lines[lineOf(range)];
  const DKTLParaProps& props = story.paras[dkTLParaOf(story, line.first)].props;
  const Rect& box = story.galleys[line.galley].box;
  const bool fromEdge = props.align == DKTLAlign::Left || props.align == DKTLAlign::Justify;
  const double left = fromEdge ? line.x : box.left + props.start + line.push.left;
  std::uint32_t end = line.end;
  while (end > range.end() && isWhite(story.chars[end - 1])) --end;
  const auto least = [&](std::uint32_t from, std::uint32_t to) {
    return leastWidth(story, std::span(story.chars).subspan(from, to - from), kLeastBlank);
  };
  const double needed =
      least(line.first, range.begin()) + widthOf(range, text, info, kLeastBlank) + least(range.end(), end);
  return needed <= box.right - props.end - line.push.right - left + kSpare;
}

constexpr double kSame = 0.08;  // of the size; others read more white as a blank

// Such text moves nothing, whatever its paragraph looks like: a year in the place of another.
bool isAsWide(const DKTLSelection& range, istrview text, const DKReplaceInfo& info) {
  if (info.keepLetters || info.fit || !dkTLFormatIsEmpty(info.format)) return false;
  const DKTLStory& story = *range.story;
  const DKTLLine& line = story.lines[lineOf(range)];
  // Blanks of justified lines are as wide as these need, so each new one must have an old one's place.
  double letters = 0;
  std::ptrdiff_t blanks = 0;
  for (std::uint32_t at = range.begin(); at < range.end(); ++at) {
    if (isWhite(story.chars[at]))
      ++blanks;
    else
      letters += dkTLCharGetWidth(story, line, at);
  }
  return std::ranges::count(text, u' ') == blanks &&
         std::fabs(widthOf(range, text, info, 0) - letters) < kSame * static_cast<double>(line.size);
}

// Moves what stands behind a place of a line, or all of the line.
void moveFrom(DKTLStory& story, DKTLLine& line, std::uint32_t at, double by) {
  if (at == line.first) return void(line.x += by);
  DKTLChar& before = story.chars[at - 1];
  const double unit = dkTLStyleUnit(story.styles[before.style]);
  if (unit != 0) before.adjust -= 1000 * by / unit;
}

// A field knows better what becomes of the text that is put into it.
void dkReplaceInfoFromSelection(const DKTLSelection& range, DKReplaceInfo& info, istr& text) {
  const DKDict* field = dkDocFindField(range.story->pages.front().page->doc, dkTLSelectGetField(range));
  if (!field) return;
  const DKFieldAttribs attribs = dkFieldGetAttribs(field);
  if (attribs.reflow) {
    info.reflow = *attribs.reflow;
    info.align = attribs.align;
  }
  info.deletePara = attribs.deletePara;
  if (attribs.letterSpace) info.format.letterSpace = *attribs.letterSpace / 1000.0;
  if (attribs.textCase == DKFieldCase::Upper) text = istrUpper(text);
  if (attribs.textCase == DKFieldCase::Lower) text = istrLower(text);
  if (!attribs.multiLine) {
    std::replace_if(
        text.begin(), text.end(), [](ichar unit) { return kLineEnds.find(unit) != istrview::npos; }, u' ');
  }
}

// The sign that ends the paragraph goes, or the one before it where the text ends there.
int deleteEmptyPara(DKTLSelection& range) {
  const DKTLStory& story = *range.story;
  const std::uint32_t para = dkTLParaOf(story, range.first);
  const std::uint32_t first = dkTLParaStart(story, para), end = story.paras[para].end;
  const bool empty = std::all_of(story.chars.begin() + first, story.chars.begin() + end, isWhite);
  const bool last = para + 1 == story.paras.size();
  if (!empty || (last && para == 0)) return 0;
  DKTLSelection whole{range.story, last ? first - 1 : first, last ? end - 1 : end};
  const int error = dkTLSelectionDelete(whole);
  range.first = range.last = whole.last;
  return error;
}

// While it lives, new text stays in its line.
class Hold {
 public:
  Hold(const DKTLSelection& range, const DKReplaceInfo& info) : story_(*range.story) {
    story_.held = {dkTLParaOf(story_, range.begin()), info.reflow == DKReflowMode::Text, info.align};
  }
  ~Hold() { story_.held.reset(); }
  Hold(const Hold&) = delete;
  Hold& operator=(const Hold&) = delete;

 private:
  DKTLStory& story_;
};

int putText(DKTLSelection& range, const istr& text, const DKReplaceInfo& info) {
  const std::uint32_t first = range.begin();
  if (!info.keepLetters) {
    if (const int error = dkTLInsertText(range, text)) return error;
    range.first = first;
  }
  return dkTLFormatIsEmpty(info.format) ? 0 : dkTLSelectSetFormat(range, info.format);
}

int putInLine(DKTLSelection& range, const istr& text, const DKReplaceInfo& info) {
  const Hold hold(range, info);
  return putText(range, text, info);
}

// The new text stands where the old one did, and so does all that is behind it. `asWide`: only while it has the width
// of the old one.
int putInPlace(DKTLSelection& range, const istr& text, const DKReplaceInfo& info, bool asWide) {
  DKTLStory& story = *range.story;
  std::optional<Hold> hold(std::in_place, range, info);
  // Its line stays the one it is, but paragraphs around may get more lines, beside a text box that was put over them.
  const bool begins = range.begin() == story.lines[lineOf(range)].first;
  const auto line = [&]() -> DKTLLine& { return story.lines[dkTLLineOf(story, {range.begin(), !begins})]; };
  dkTLLineKeepBlanks(story, line());
  const auto placeOf = [&](std::uint32_t at) { return placeIn(story, line(), at); };
  const double left = placeOf(range.begin()), right = placeOf(range.end());
  if (const int error = putText(range, text, info)) return error;
  const double width = placeOf(range.end()) - placeOf(range.begin());
  // Words may have got another font, where theirs lacks a letter.
  if (asWide && width > right - left + kSame * static_cast<double>(line().size)) {
    hold.reset();
    return dkTLReflow(story, line().first);
  }
  moveFrom(story, line(), range.begin(), left + shiftFor(info.align, right - left - width) - placeOf(range.begin()));
  moveFrom(story, line(), range.end(), right - placeOf(range.end()));
  return dkTLReflow(story, line().first);
}

// The old text, if its letters look different: then those that the new one has, too, stay, and what changes looks like
// what it replaces.
istr getMixedText(const DKTLSelection& range, istrview text, const DKReplaceInfo& info) {
  const DKTLStory& story = *range.story;
  const std::span<const DKTLChar> chars = std::span(story.chars).subspan(range.begin(), range.end() - range.begin());
  if (info.keepLetters || !dkTLFormatIsEmpty(info.format) || chars.empty() || text.empty()) return {};
  const auto isOfFirst = [&chars](const DKTLChar& c) { return c.style == chars.front().style; };
  istr old = dkTLGetStr(story, range.begin(), range.end());
  if (old.size() != chars.size() || std::ranges::all_of(chars, isOfFirst)) old.clear();
  return old;
}

struct NewWord {
  std::uint32_t first, end;  ///< of the old one, in the old text
  istr text;
};
// Of "54 percent, n = 148" only the figures become others. Empty where words come or go.
std::vector<NewWord> findNewWords(istrview old, istrview text) {
  std::vector<NewWord> found;
  if (std::ranges::count(old, u' ') != std::ranges::count(text, u' ')) return found;
  for (std::size_t at = 0, from = 0; at <= old.size();) {
    const std::size_t end = std::min(old.find(u' ', at), old.size()), to = std::min(text.find(u' ', from), text.size());
    const istrview word = text.substr(from, to - from);
    if (old.substr(at, end - at) != word)
      found.push_back({static_cast<std::uint32_t>(at), static_cast<std::uint32_t>(end), istr(word)});
    at = end + 1;
    from = to + 1;
  }
  return found;
}

// As the letters of a year that is half outlined.
struct SameEnds {
  std::uint32_t before = 0, behind = 0;
};
SameEnds findSameEnds(const DKTLSelection& range, istrview text, const DKReplaceInfo& info) {
  const istr old = getMixedText(range, text, info);
  if (old.empty()) return {};
  const std::size_t most = std::min(old.size(), text.size()) - 1;  // something is always replaced
  SameEnds same;
  while (same.before < most && old[same.before] == text[same.before]) ++same.before;
  while (same.before + same.behind < most && old[old.size() - 1 - same.behind] == text[text.size() - 1 - same.behind])
    ++same.behind;
  return same;
}

}  // namespace

bool dkTLReplacementFits(const DKTLSelection& range, istrview wanted, const DKReplaceInfo& wish,
                         const std::function<bool(const Quad&)>& isFree) {
  DKReplaceInfo info = wish;
  istr text(wanted);
  dkReplaceInfoFromSelection(range, info, text);
  if (info.reflow == DKReflowMode::Para || !isInLine(range, text)) return true;
  if (info.reflow == DKReflowMode::Line) return fitsInLine(range, text, info);
  const DKTLStory& story = *range.story;
  const DKTLLine& line = story.lines[lineOf(range)];
  const double left = placeIn(story, line, range.begin()), right = placeIn(story, line, range.end());
  const double width = widthOf(range, text, info, 1), longer = width - (right - left);
  const double start = left + shiftFor(info.align, -longer);
  // As high as small letters: other lines stay free.
  const Rect place{line.y + kSmallLetters * line.size, start + kSpare, line.y, start + width - kSpare};
  return longer <= kSpare || isFree(dkQuadTransform(quadFromRect(place), story.galleys[line.galley].turn));
}

static int replacePart(DKTLSelection& range, istr text, DKReplaceInfo info) {
  const auto [before, behind] = findSameEnds(range, text, info);
  range = {range.story, range.begin() + before, range.end() - behind};
  text = text.substr(before, text.size() - before - behind);
  const bool inLine = isInLine(range, text),
             asWide = inLine && info.reflow == DKReflowMode::Para && isAsWide(range, text, info);
  if (asWide) info.reflow = DKReflowMode::Text;
  const bool inPlace = inLine && info.reflow == DKReflowMode::Text,
             keepsLine = inLine && info.reflow == DKReflowMode::Line && fitsInLine(range, text, info);
  const int error = inPlace     ? putInPlace(range, text, info, asWide)
                    : keepsLine ? putInLine(range, text, info)
                                : putText(range, text, info);
  if (error) return error;
  range = {range.story, range.begin() - before, range.end() + behind};
  return 0;
}

int dkTLReplaceSelection(DKTLSelection& range, istrview wanted, const DKReplaceInfo& wish) {
  if (const int error = dkTLSelectionCheck(range)) return error;
  DKReplaceInfo info = wish;
  istr text(wanted);
  dkReplaceInfoFromSelection(range, info, text);
  const std::vector<NewWord> words =
      info.reflow == DKReflowMode::Para ? findNewWords(getMixedText(range, text, info), text) : std::vector<NewWord>();
  if (words.size() < 2) {
    if (const int error = replacePart(range, text, info)) return error;
  }
  // From the last one on, so that those before it keep their places.
  for (std::size_t i = words.size() < 2 ? 0 : words.size(); i-- > 0;) {
    const std::uint32_t first = range.begin(), length = range.end() - first;
    DKTLSelection word{range.story, first + words[i].first, first + words[i].end};
    if (const int error = replacePart(word, words[i].text, info)) return error;
    range = {range.story, first, word.end() + length - words[i].end};
  }
  return info.deletePara && text.empty() ? deleteEmptyPara(range) : 0;
}
