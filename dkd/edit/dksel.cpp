#include "dkd/edit/dksel.h"

#include <unicode/uchar.h>

#include <algorithm>
#include <cmath>
#include <utility>

#include "dkd/edit/dkselformat.h"
#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontnames.h"
#include "dkd/font/dkinstalledfonts.h"
#include "dkd/layout/dktabs.h"
#include "dkd/layout/dktlstyle.h"
#include "dkd/visual/dktextchars.h"
#include "global/vnkutils.h"

namespace {

void set(DKTLSelection& selection, std::uint32_t first, std::uint32_t last) {
  selection.first = first;
  selection.last = last;
  selection.atLineEnd = false;
}

// Letters between tags, and values in quotes within them.
void appendEscaped(istr& out, istrview text) {
  for (const ichar c : text) {
    switch (c) {
      case u'&':
        out += u"&amp;";
        break;
      case u'<':
        out += u"&lt;";
        break;
      case u'>':
        out += u"&gt;";
        break;
      case u'"':
        out += u"&quot;";
        break;
      default:
        out += c;
    }
  }
}

// "Liberation Serif", as other programs know an installed family; files write it in one.
std::string familyOf(const DKFont* font) {
  const DKName name = font->baseFont();
  const std::string_view written = name ? name->view() : std::string_view();
  const auto& installed = dkInstalledFontsByFamily(dkFontFamilyKey(written));
  return installed.empty() ? dkFontGetFamilyAndStyle(written).family : installed.front()->family;
}

// The tags around letters that look like one.
struct Tags {
  std::string open, close;
};

// Names of fonts come from the file: what could end the value is left out. Small raised letters have the size of those
// around them, for other programs make them smaller.
Tags tagsFor(DKTLStory& story, std::uint32_t at) {
  const DKTLStyle& style = story.styles[story.chars[at].style];
  const DKTLFormat format = dkTLSelectGetFormat({&story, at, at + 1});
  std::string family;
  for (const char c : familyOf(style.font)) {
    const auto byte = static_cast<unsigned char>(c);
    if (byte >= 128 || std::isalnum(byte) || c == ' ' || c == '-' || c == '_') family += c;
  }
  const DKFontStyle looks = dkFontGetStyleCode(style.font);
  const double size = format.size.value_or(dkTLStyleGetSize(style));
  const bool strokeOnly = style.mode % 4 == 1;
  const DKRGB colour = style.gstate ? (strokeOnly ? style.gstate->stroke : style.gstate->fill).rgb() : DKRGB();
  char hex[8];
  const auto byte = [](float value) { return static_cast<int>(std::lround(std::clamp(value, 0.0F, 1.0F) * 255)); };
  std::snprintf(hex, sizeof hex, "#%.2X%.2X%.2X", byte(colour.r), byte(colour.g), byte(colour.b));

  Tags tags{"<span style = \"font-family: " + family, "</span>"};
  if (dkFontStyleIsBold(looks)) tags.open += ";font-weight: bold";
  if (dkFontStyleIsItalic(looks)) tags.open += ";font-style: italic";
  tags.open += ";font-size: " + vnkFtoa(std::clamp(size, 1.0, 9999.0), 1) + "pt;color: " + hex + ";\">";
  const auto add = [&tags](const std::string& name) {
    tags.open += '<' + name + '>';
    tags.close = "</" + name + '>' + tags.close;
  };
  if (const int script = format.script.value_or(0)) add(script > 0 ? "sup" : "sub");
  if (format.underline && format.underline->on) add("U");
  return tags;
}

bool isDigit(const DKTLStory& story, std::uint32_t at) {
  return at < story.chars.size() && u_isdigit(story.chars[at].unit);
}

// The hyphens of "2026-12-24"; in "2017-2019" and in phone numbers they part what people want to change by itself.
bool isDateHyphen(const DKTLStory& story, std::uint32_t at) {
  const auto isPart = [&](std::uint32_t i) {
    return isDigit(story, i) || (i < story.chars.size() && story.chars[i].unit == u'-');
  };
  std::uint32_t begin = at, end = at;
  while (begin > 0 && isPart(begin - 1)) --begin;
  while (isPart(end)) ++end;
  if (end - begin != 10) return false;
  for (std::uint32_t i = 0; i < 10; ++i) {
    if (isDigit(story, begin + i) == (i == 4 || i == 7)) return false;
  }
  return true;
}

bool isInNumber(const DKTLStory& story, std::uint32_t at) {
  if (at == 0 || !isDigit(story, at - 1) || !isDigit(story, at + 1)) return false;
  const ichar sign = story.chars[at].unit;
  return istrview(u".,:/'\u2019").find(sign) != istrview::npos || (sign == u'-' && isDateHyphen(story, at));
}

// The number of a footnote or of an author's university. In "H2O" it stands lower, and in years on the line.
bool isRaisedDigit(const DKTLStory& story, std::uint32_t at) {
  constexpr double kLeast = 1;  // points
  if (!isDigit(story, at) || story.chars[at].style >= story.styles.size()) return false;
  const DKTLStyle& style = story.styles[story.chars[at].style];
  return style.rise * std::hypot(style.shape.c, style.shape.d) + style.shape.f > kLeast;
}

template <class InWord>
void selectWord(DKTLSelection& selection, const InWord& inWord) {
  const DKTLStory& story = *selection.story;
  std::uint32_t begin = selection.begin(), end = selection.end();
  if (begin == end && !inWord(begin)) {
    // Behind a word its last letter was meant. White space goes with what is before it, and a sign stands for itself.
    constexpr std::uint16_t kWhite = DKTL_GAP | DKTL_BLANK | DKTL_TAB | DKTL_LINE_BREAK | DKTL_PARA_END;
    const std::uint32_t para = dkTLParaOf(story, begin), first = para ? story.paras[para - 1].end : 0;
    if (begin > first && inWord(begin - 1))
      --begin;
    else
      while (begin > first && story.chars[begin].flags & kWhite) --begin;
    end = begin;
    if (!inWord(begin)) {
      set(selection, begin, std::min(begin + 1, dkTLStoryEnd(story)));
      return;
    }
  }
  if (begin == end) ++end;
  const auto goesOn = [&](std::uint32_t at) { return inWord(at - 1) && inWord(at) && !dkTLWordsMeet(story, at); };
  while (begin > 0 && goesOn(begin)) --begin;
  while (goesOn(end)) ++end;
  set(selection, begin, std::min(end, dkTLStoryEnd(story)));
}

}  // namespace

void dkTLSelectWord(DKTLSelection& selection) {
  selectWord(selection, [&](std::uint32_t at) { return dkTLCharIsInWord(*selection.story, at); });
}

void dkTLSelectWordOrNumber(DKTLSelection& selection) {
  const DKTLStory& story = *selection.story;
  const std::uint32_t at = selection.begin();
  const auto isPart = [&story](std::uint32_t i) { return dkTLCharIsInWord(story, i) || isInNumber(story, i); };
  // Between a word and its mark the word was meant.
  const bool behind = selection.empty() && at > 0 && isPart(at - 1) && (!isPart(at) || !isRaisedDigit(story, at - 1));
  const bool mark = isRaisedDigit(story, behind ? at - 1 : at);
  selectWord(selection, [&](std::uint32_t i) { return isPart(i) && isRaisedDigit(story, i) == mark; });
}

void dkTLSelectWordUnder(DKTLSelection& selection, const DKPage* page, Point point) {
  const DKTLStory& story = *selection.story;
  const std::uint32_t at = selection.last;
  const auto isUnder = [&](std::uint32_t i) {
    return std::ranges::any_of(dkTLSelectionGetBBoxes({selection.story, i, i + 1}), [&](const DKTLPageQuad& each) {
      return each.page == page && quadContainsPoint(each.quad, point);
    });
  };
  // On a blank to be filled in there is no word, and what is typed must not take the place of the one before it.
  for (const std::uint32_t i : {at, at - 1})
    if (dkTLIsBlankToFillIn(story, i) && isUnder(i)) return;
  // The nearest place lies behind a letter whose far half is meant. Where words meet that would be the next one.
  if (dkTLWordsMeet(story, at) && isUnder(at - 1)) selection = {selection.story, at - 1, at};
  dkTLSelectWordOrNumber(selection);
}

void dkTLSelectParagraph(DKTLSelection& selection) {
  const DKTLStory& story = *selection.story;
  if (story.paras.empty()) return;
  const std::uint32_t first = dkTLParaOf(story, selection.begin());
  const std::uint32_t last = dkTLParaOf(story, selection.empty() ? selection.begin() : selection.end() - 1);
  std::uint32_t begin = first ? story.paras[first - 1].end : 0;
  while (begin < dkTLStoryEnd(story) && story.chars[begin].flags & DKTL_LABEL) ++begin;
  std::uint32_t end = std::min(story.paras[last].end, dkTLStoryEnd(story));
  const auto isBreak = [&story](std::uint32_t i) { return (story.chars[i].flags & DKTL_LINE_BREAK) != 0; };
  if (first == last && story.paras[first].props.keepLines) {
    std::uint32_t from = selection.begin(), to = std::max(selection.end(), from + 1) - 1;
    while (from > begin && !isBreak(from - 1)) --from;
    while (to + 1 < end && !isBreak(to)) ++to;
    if (isBreak(to))
      end = to + 1;
    else if (from > begin && end < dkTLStoryEnd(story))
      --end;  // its end is that of all lines
    begin = from;
  }
  set(selection, begin, end);
}

void dkTLSelectStory(DKTLSelection& selection) {
  set(selection, 0, dkTLStoryEnd(*selection.story));
}

DKTLSelection dkTLSelectText(std::span<DKTLStory* const> stories, const DKText* text) {
  for (DKTLStory* story : stories) {
    for (const DKTLLine& line : story->lines) {
      DKMatrix upright;
      if (std::find(line.texts.begin(), line.texts.end(), text) == line.texts.end() ||
          !calcInverseMatrix(upright, story->galleys[line.galley].turn))
        continue;
      // By their places, for an object may be shared with other lines.
      const DKMatrix toFrame = dkMatrixConcat(text->matrix, upright);
      // The pen may have been moved back behind its last letter.
      double begin = toFrame.e, end = begin;
      dkTextForEachChar(text, [&](const DKPlacedChar& c) {
        end = std::max(end, dkPointTransform(c.next, dkMatrixConcat(c.matrix, upright)).x);
      });
      DKTLSelection range{story, line.end, line.first};
      double x = line.x;
      for (std::uint32_t at = line.first; at < line.end; ++at) {
        const double width = dkTLCharGetWidth(*story, line, at), middle = x + width / 2;
        x += width;
        if (story->chars[at].length == 0 || middle < begin || middle > end) continue;
        range.first = std::min(range.first, at);
        range.last = at + 1;
      }
      if (range.first < range.last) return range;
    }
  }
  return {};
}

std::vector<DKTLPageQuad> dkTLSelectionGetBBoxes(const DKTLSelection& selection) {
  std::vector<DKTLPageQuad> quads;
  if (!selection.story || selection.empty()) return quads;
  const DKTLStory& story = *selection.story;
  const std::uint32_t begin = selection.begin(), end = selection.end();
  const DKTLLine* above = nullptr;
  for (std::uint32_t i = dkTLLineOf(story, {begin, false}); i < story.lines.size(); ++i) {
    DKTLLine line = story.lines[i];
    if (line.first >= end) break;
    if (line.flags & DKTL_LINE_OVERSET) continue;
    const std::uint32_t from = std::max(line.first, begin), to = std::min(line.end, end);
    if (from >= to) continue;
    if (above && above->galley == line.galley && above->y > line.y)
      line.ascent = std::max(0.0F, std::min(line.ascent, static_cast<float>(above->y + above->descent - line.y)));
    above = &story.lines[i];
    Quad quad = dkTLLineGetQuad(story, line, from, to);
    if (story.chars[to - 1].flags & (DKTL_PARA_END | DKTL_LINE_BREAK)) {
      constexpr double kEndWidth = 0.3;  // of the line's height
      const Point wider =
          dkVectorTransform({kEndWidth * (line.ascent - line.descent), 0}, story.galleys[line.galley].turn);
      for (const int corner : {2, 3}) quad.p[corner].x += wider.x, quad.p[corner].y += wider.y;
    }
    quads.push_back({story.galleys[line.galley].page, quad});
  }
  return quads;
}

istr dkTLSelectionGetText(const DKTLSelection& selection) {
  return selection.story ? dkTLGetStr(*selection.story, selection.begin(), selection.end()) : istr();
}

istr dkTLSelectionGetRichText(const DKTLSelection& selection) {
  istr out;
  if (!selection.story) return out;
  DKTLStory& story = *selection.story;
  dkTLFindRules(story);
  bool inPara = false;
  Tags open, tags;  // those that hold, and those of the last letter
  const auto close = [&] {
    out += utf8toistr(open.close);
    open = {};
  };
  std::uint32_t known = 0xFFFFFFFF;
  for (std::uint32_t at = selection.begin(); at < selection.end(); ++at) {
    const DKTLChar& c = story.chars[at];
    if (!std::exchange(inPara, true)) out += u"<p>";
    if (c.flags & DKTL_PARA_END) {
      close();
      out += u"</p>\n";
      inPara = false;
    } else if (c.flags & DKTL_LINE_BREAK) {
      out += u"<br>";
    } else {
      if (c.style != known && c.style < story.styles.size() && story.styles[c.style].font) {
        known = c.style;
        tags = tagsFor(story, at);
      }
      if (tags.open != open.open) {
        close();
        out += utf8toistr(tags.open);
        open = tags;
      }
      appendEscaped(out, dkTLCharGetStr(story, at));
    }
  }
  close();
  if (inPara) out += u"</p>";
  return out;
}
