// An edit changes characters, and moves the ends of lines and paragraphs by as much; dkTLReflow puts the lines right.
//
// A typed letter looks like the one before it. When its font lacks it, only this letter comes from another font.

#include "dkd/edit/dktledit.h"

#include <unicode/uchar.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <optional>
#include <utility>

#include "dkd/document/dkchanges.h"
#include "dkd/document/dklayoutinfo.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dkclauses.h"
#include "dkd/edit/dkcorrect.h"
#include "dkd/edit/dkfields.h"
#include "dkd/edit/dkfillblank.h"
#include "dkd/edit/dkkerning.h"
#include "dkd/edit/dklabels.h"
#include "dkd/edit/dkparaformat.h"
#include "dkd/edit/dkprogramline.h"
#include "dkd/edit/dkselformat.h"
#include "dkd/edit/dkshapewords.h"
#include "dkd/edit/dkwordfonts.h"
#include "dkd/font/dkfontextend.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/font/dkfontnames.h"
#include "dkd/font/dkfontshape.h"
#include "dkd/form/dkannotfollow.h"
#include "dkd/form/dklink.h"
#include "dkd/layout/dkbidi.h"
#include "dkd/layout/dkcolumns.h"
#include "dkd/layout/dkframelines.h"
#include "dkd/layout/dklists.h"
#include "dkd/layout/dkparachange.h"
#include "dkd/layout/dkreflow.h"
#include "dkd/layout/dktlbefore.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/layout/dktlstyle.h"
#include "dkd/visual/dktextchars.h"
#include "global/icharorder.h"
#include "global/ichartype.h"
#include "global/icharwords.h"
#include "global/vnkerror.h"

namespace {

constexpr std::uint16_t kBlank = DKTL_GAP | DKTL_BLANK, kEnd = DKTL_PARA_END | DKTL_LINE_BREAK;
constexpr char32_t kLineBreak = 0x2028, kParaBreak = 0x2029;
constexpr char16_t kUnknown = 0xFFFD;
constexpr double kWidestGap = 2;      // times that
constexpr double kMostSpace = 0.5;    // of the leading, between paragraphs where none show it
constexpr int kTabBlanks = 4;         // as wide is a tab
constexpr double kSameLeading = 0.5;  // points
constexpr double kSameIndent = 1;
constexpr std::uint32_t kLongestNumber = 4;  // of a row: "12", "4a", "1 a", "b."

bool isLetter(const DKTLChar& c) {
  return !(c.flags & (kBlank | kEnd | DKTL_TAB | DKTL_LABEL)) && c.code != kNoCode;
}

bool isWestern(char32_t c) {
  return vnkIsAlpha(c) && (c < 0x590 || (c >= 0x1E00 && c < 0x2000));
}

// Digits, full stops, brackets, dashes and quotes. Every western font has them, though a file may leave them out.
bool isUsualSign(char32_t c) {
  return !vnkIsAlpha(c) && (c < 0x7F || (c >= 0x2010 && c < 0x2020));
}

// In lines that run down. Others lie on their side there.
bool standsUpright(char32_t c) {
  const int way = u_getIntPropertyValue(static_cast<UChar32>(c), UCHAR_VERTICAL_ORIENTATION);
  return way == U_VO_UPRIGHT || way == U_VO_TRANSFORMED_UPRIGHT;
}

class Edit {
 public:
  explicit Edit(DKTLStory& story) : story_(story), doc_(story.pages.front().page->doc) {}

  // ---- Characters

  /// Returns 0, or an error code when no font has a character.
  int Make(std::uint32_t place, const DKTLChar& model, istrview text, std::vector<DKTLChar>& made) {
    fromRight_ = isFromRight(place);
    place_ = place;
    for (std::size_t at = 0; at < text.size();) {
      const char32_t character = istrNext(text, at);
      if (character == U'\r') {
        if (at < text.size() && text[at] == u'\n') continue;
        made.push_back(sign(model, DKTL_PARA_END, u'\n'));
      } else if (character == U'\n' || character == kParaBreak) {
        made.push_back(sign(model, DKTL_PARA_END, u'\n'));
      } else if (character == kLineBreak || character == U'\v') {
        made.push_back(sign(model, DKTL_LINE_BREAK, static_cast<char16_t>(kLineBreak)));
      } else if (character == U'\t') {
        DKTLChar tab = sign(model, DKTL_TAB, u'\t');
        tab.adjust = kTabBlanks * gapOf(model);
        made.push_back(tab);
      } else if (character >= U' ') {
        DKTLChar like = model;
        like.style = styleStanding(model.style, character);
        if (const int error = addLetter(like, character, made)) return error;
      }
    }
    return 0;
  }

  DKTLChar MakeSign(const DKTLChar& model, const DKFontCharUse& use) {
    const istr text = use.font->Unicode(use.code.code, use.code.length);
    const std::uint16_t style =
        story_.styles[model.style].font == use.font ? model.style : styleWith(model.style, use.font);
    return letter(model, use.code, style, text.empty() ? kUnknown : text[0]);
  }

  void Insert(std::uint32_t at, bool atLineEnd, const std::vector<DKTLChar>& made) {
    const auto count = static_cast<std::uint32_t>(made.size());
    const std::uint32_t para = dkTLParaOf(story_, at);
    const bool onGround = count > 0 && at > 0 && goesOnWith(at, made.front());
    const bool parts = std::ranges::any_of(made, [](const DKTLChar& c) { return (c.flags & DKTL_PARA_END) != 0; });
    const bool whole = at <= dkTLLabelEnd(story_, para);  // it only goes down
    const std::uint32_t line = dkTLLineOf(story_, {at, atLineEnd});
    const std::optional<double> program = dkTLProgramIndent(story_, para, line);
    const double space = parts && !program ? spaceWithin(para) : 0,
                 indent = parts && !whole ? program.value_or(indentWithin(para)) : story_.paras[para].props.first;
    dkTLParaTouch(story_, para);
    if (std::ranges::any_of(made, dkTLIsTab)) {
      if (isNumberOfRow(para, at)) {
        DKTLParaProps props = story_.paras[para].props;
        props.first = story_.paras[para - 1].props.first;
        dkTLParaSetProps(story_, para, props);
      }
      setStops(para, line);
    }
    dkTLLineTouch(story_, story_.lines[line]);
    story_.lines[line].end += count;
    for (std::size_t i = line + 1; i < story_.lines.size(); ++i) {
      story_.lines[i].first += count;
      story_.lines[i].end += count;
    }
    for (std::size_t i = para; i < story_.paras.size(); ++i) story_.paras[i].end += count;
    std::vector<DKTLPara> more;
    for (std::uint32_t i = 0; i < count; ++i) {
      if (!(made[i].flags & DKTL_PARA_END)) continue;
      more.push_back(story_.paras[para]);
      more.back().end = at + i + 1;
      more.back().props.spaceAfter = space;
      story_.paras[para].props.first = indent;
    }
    story_.paras.insert(story_.paras.begin() + para, more.begin(), more.end());
    story_.chars.insert(story_.chars.begin() + at, made.begin(), made.end());
    if (count > 0 && made.back().flags & DKTL_PARA_END) dressEmptyPara(at + count, plainLetter(at, made.back()));
    const double white = at > 0 ? story_.chars[at - 1].adjust : 0;
    bool endsGround = false;
    for (DKTLMark& mark : story_.marks) {
      endsGround |= mark.end == at && onGround;
      if (mark.end > at || (mark.end == at && onGround)) mark.end += count;
      if (mark.at >= at) mark.at += count;
    }
    const DKTLChar* gone = dkTLFindGone(story_, at);
    const double wide = gone ? gone->adjust : 0;
    dkTLForgetGone(story_);
    dkTLFollowInsert(story_, at, count);
    dkTLKernTyped(story_, at, at + count, wide);
    if (!endsGround) return;  // behind the last word a colour goes on a little
    if (story_.chars[at - 1].adjust == white) story_.chars[at - 1].adjust = 0;
    story_.chars[at + count - 1].adjust = white;
  }

  /// `only`: nothing comes in its place.
  void Remove(std::uint32_t first, std::uint32_t end, bool only = false) {
    const std::uint32_t count = end - first;
    dkTLFollowRemove(story_, first, end);
    const std::uint32_t para = dkTLParaOf(story_, first), last = dkTLParaOf(story_, end);
    const std::size_t head = dkTLLineOf(story_, {first, false}), next = dkTLLineOf(story_, {end, false});
    for (std::uint32_t i = para; i <= last; ++i) dkTLParaTouch(story_, i);
    const bool items = first == dkTLLabelEnd(story_, para) && end == dkTLLabelEnd(story_, last);
    const bool whole =
        last > para && (items || (first == dkTLParaStart(story_, para) && end == dkTLParaStart(story_, last)));
    // Without its beginning the last paragraph stays what it is, too, unless it goes on behind another one's text.
    const bool leavesRest =
        only && !whole && last > para && first <= dkTLLabelEnd(story_, para) && end + 1 < story_.paras[last].end;
    const std::uint32_t like = whole ? findPairWithoutHeading(para, last) : 0;
    if (like > 0) {
      DKTLParaProps props = story_.paras[last].props;
      props.first = story_.paras[like].props.first;
      if (!dkTLHaveSameEdges(props, story_.paras[last].props)) dkTLParaSetProps(story_, last, props);
    }
    for (DKTLLine& line : story_.lines) {
      if (line.first < end && line.end > first) dkTLLineTouch(story_, line);
      const auto moved = [&](std::uint32_t at) { return at <= first ? at : at >= end ? at - count : first; };
      line.first = moved(line.first);
      line.end = moved(line.end);
    }
    // What is joined to a paragraph becomes like it, but for the space behind its end.
    const std::uint32_t behind = story_.paras[last].end;
    const double white = last > para ? story_.paras[last - 1].props.spaceAfter : 0,
                 usual = like > 0 ? story_.paras[like - 1].props.spaceAfter : 0;
    story_.paras[para].props.spaceAfter = story_.paras[last].props.spaceAfter;
    if (leavesRest) becomeLike(story_.paras[last].props, para, head, next);
    // Where whole paragraphs go, the next one stays what it is.
    if (whole) {
      const double reach = reachAbove(next, last, white);
      story_.paras[para].props = story_.paras[last].props;
      // A heading or a formula behind them keeps its white and its own height.
      double lower = 0;
      if (para > 0 && head > 0 && story_.lines[head - 1].galley == story_.lines[head].galley) {
        double& above = story_.paras[para - 1].props.spaceAfter;
        above = like > 0 ? usual : std::max(white, above);
        lower = above + reach - (story_.lines[head - 1].y - story_.lines[head].y);
      }
      moveUp(head, next, lower);
    }
    story_.paras.erase(story_.paras.begin() + para + 1, story_.paras.begin() + last + 1);
    story_.paras[para].end = behind;
    for (std::size_t i = para; i < story_.paras.size(); ++i) story_.paras[i].end -= count;
    const DKTLChar& removed = story_.chars[end - 1];
    const double adjust = isLetter(removed) && removed.flags & DKTL_TYPED ? removed.adjust : 0;
    const auto begin = story_.chars.begin() + first, behindLast = story_.chars.begin() + end;
    const auto letter = std::find_if(begin, behindLast, isLetter);
    std::optional<DKTLChar> looks = letter == behindLast ? std::nullopt : std::optional(*letter);
    if (looks) looks->adjust = dkTLFindUsualAdjust(story_, first, end, false).value_or(0);
    if (looks) dkTLNoteGone(story_, first, *looks);
    story_.chars.erase(begin, behindLast);
    if (first > 0) dkTLKernJoined(story_, first - 1, adjust);
    if (looks) dressEmptyPara(first, *looks);
    const auto moved = [&](std::uint32_t at) { return at >= end ? at - count : std::min(at, first); };
    for (DKTLMark& mark : story_.marks) {
      mark.at = moved(mark.at);
      mark.end = moved(mark.end);
    }
    if (first > 0) story_.chars[first - 1].flags |= DKTL_BESIDE;
    story_.chars[first].flags |= DKTL_BESIDE;
  }

  // Words that take the place of others stand on their ground.
  void Replace(std::uint32_t first, std::uint32_t end, const std::vector<DKTLChar>& made) {
    const auto isOnThem = [&](const DKTLMark& mark) { return mark.end > 0 && mark.at >= first && mark.at < end; };
    std::vector<std::size_t> begun;
    for (std::size_t i = 0; i < story_.marks.size(); ++i)
      if (isOnThem(story_.marks[i])) begun.push_back(i);
    Remove(first, end);
    Insert(first, false, made);
    for (const std::size_t i : begun) {
      story_.marks[i].at = first;
      story_.marks[i].end = std::max(story_.marks[i].end, first + static_cast<std::uint32_t>(made.size()));
    }
  }

  // A soft hyphen whose word was parted by the edit is none any more.
  void DropLooseHyphens(std::uint32_t& at) {
    const std::uint32_t from = at > 0 ? at - 1 : 0;
    for (std::uint32_t i = std::min<std::uint32_t>(at + 1, end()); i-- > from;) {
      if (!(story_.chars[i].flags & DKTL_SOFT_HYPHEN)) continue;
      if (i > 0 && isLetter(story_.chars[i - 1]) && i < end() && isLetter(story_.chars[i + 1])) continue;
      Remove(i, i + 1);
      if (i < at) --at;
    }
  }

  // The words that the edit reached count as changed in this session.
  void MarkWords(std::uint32_t first, std::uint32_t end) {
    const std::uint16_t number = dkDocGetChangeNumber(doc_);
    while (first > 0 && isLetter(story_.chars[first - 1])) --first;
    while (end < story_.chars.size() && isLetter(story_.chars[end])) ++end;
    for (std::uint32_t i = first; i < end; ++i) story_.chars[i].change = number;
    story_.edited = true;
  }

  std::uint32_t end() const { return static_cast<std::uint32_t>(story_.chars.size() - 1); }

 private:
  // Where a paragraph has none, a tab leads to the columns around it.
  void setStops(std::uint32_t para, std::uint32_t line) {
    DKTLParaProps& props = story_.paras[para].props;
    if (props.tabs) return;
    std::vector<DKTLTab> columns = dkTLFindColumns(story_, line);
    if (!columns.empty()) props.tabs = std::move(columns);
  }

  // Its lines are left for the rest of another one, which begins where it did before.
  void becomeLike(const DKTLParaProps& props, std::uint32_t para, std::size_t head, std::size_t behind) {
    if (!dkTLHaveSameEdges(story_.paras[para].props, props))
      for (std::size_t i = head; i < behind; ++i) {
        DKTLLine& line = story_.lines[i];
        line.x = story_.galleys[line.galley].box.left + line.push.left + (i == head ? props.first : props.start);
      }
    story_.paras[para].props = props;
  }

  // The lines of a paragraph come to where others stood that are gone, as far as they are in the same frame.
  void moveUp(std::size_t gone, std::size_t first, double lower) {
    std::vector<DKTLLine>& lines = story_.lines;
    const DKTLLine& was = lines[gone];
    if (gone == first) return;
    lines[first].first = was.first;  // a label may have stayed
    const double by = was.galley == lines[first].galley ? was.y - lower - lines[first].y : 0;
    lines.erase(lines.begin() + static_cast<std::ptrdiff_t>(gone), lines.begin() + static_cast<std::ptrdiff_t>(first));
    dkTLShiftBelow(story_, gone, by, lines[gone].galley);
  }

  // From the first baseline of a paragraph to the white above it. That of a formula may be lower than its leading says.
  double reachAbove(std::size_t line, std::uint32_t para, double white) const {
    const std::vector<DKTLLine>& lines = story_.lines;
    const bool shown = line > 0 && lines[line - 1].galley == lines[line].galley;
    return shown ? lines[line - 1].y - lines[line].y - white : dkTLParaFindLeading(story_, para);
  }

  // What is typed into an empty paragraph looks like its end.
  void dressEmptyPara(std::uint32_t at, const DKTLChar& looks) {
    DKTLChar& sign = story_.chars[at];
    if (!(sign.flags & DKTL_PARA_END) || at != dkTLLabelEnd(story_, dkTLParaOf(story_, at))) return;
    sign.style = looks.style;
    sign.home = looks.home;
  }

  // The last one of the paragraph that stands on its line: behind the number of a footnote the text goes on as before.
  DKTLChar plainLetter(std::uint32_t at, const DKTLChar& otherwise) const {
    constexpr double kLevel = 0.05;  // of the size; what was set piece by piece may be a little off
    for (std::uint32_t i = at; i-- > 0 && !(story_.chars[i].flags & (DKTL_PARA_END | DKTL_LABEL));) {
      const DKTLStyle& style = story_.styles[story_.chars[i].style];
      const double off = std::fabs(style.rise) * std::hypot(style.shape.c, style.shape.d) + std::fabs(style.shape.f);
      if (isLetter(story_.chars[i]) && off < kLevel * dkTLStyleGetSize(style)) return story_.chars[i];
    }
    return otherwise;
  }

  std::uint32_t galleyAt(std::uint32_t at) const { return story_.lines[dkTLLineOf(story_, {at, false})].galley; }

  bool areAlike(std::uint32_t i, std::uint32_t para) const {
    const std::vector<DKTLPara>& paras = story_.paras;
    // A heading has letters of its own, and a paragraph may begin with a large one.
    const auto fontOf = [&](std::uint32_t each) -> const DKFont* {
      std::map<const DKFont*, int> letters;
      const DKFont* most = nullptr;
      for (std::uint32_t at = dkTLLabelEnd(story_, each); at < paras[each].end; ++at)
        if (const std::uint16_t style = story_.chars[at].style; style < story_.styles.size())
          if (const DKFont* font = story_.styles[style].font; ++letters[font] > letters[most]) most = font;
      return most;
    };
    return i < paras.size() && std::fabs(paras[i].props.leading - paras[para].props.leading) < kSameLeading &&
           paras[i].props.list == paras[para].props.list && fontOf(i) == fontOf(para);
  }

  // Where a heading goes, the text below it stands as other text behind the same kind of paragraph: the second of two
  // that do, or 0. White or an indent parts them, and most books have one, though not behind everything.
  std::uint32_t findPairWithoutHeading(std::uint32_t heading, std::uint32_t below) const {
    constexpr double kNearer = 1.25;  // times farther from the text above; a quotation is as far from both
    const std::vector<DKTLPara>& paras = story_.paras;
    const auto areTogether = [this](std::uint32_t i) {
      return galleyAt(dkTLParaStart(story_, i - 1)) == galleyAt(dkTLParaStart(story_, i));
    };
    const auto isLike = [&](std::uint32_t i, std::uint32_t para) {
      const DKTLParaProps &its = paras[i].props, &own = paras[para].props;
      return areAlike(i, para) && std::fabs(its.start - own.start) < kSameIndent &&
             (its.align == DKTLAlign::Centre) == (own.align == DKTLAlign::Centre);
    };
    const auto indentOf = [&](std::uint32_t i) { return paras[i].props.first - paras[i].props.start; };
    if (heading == 0 || !areTogether(heading) || areAlike(below, heading) ||
        kNearer * paras[below - 1].props.spaceAfter >= paras[heading - 1].props.spaceAfter)
      return 0;
    std::uint32_t found = 0;
    for (std::uint32_t i = 1; i < paras.size(); ++i)
      if ((i < heading || i > below) && isLike(i - 1, heading - 1) && isLike(i, below) && areTogether(i) &&
          std::max(indentOf(i), paras[i - 1].props.spaceAfter) > kSameIndent &&
          (found == 0 || indentOf(i) > indentOf(found) + kSameIndent))
        found = i;
    return found;
  }

  // A row of a form, which stands by itself behind its number. More lines of it begin below its text.
  bool isCountedRow(std::uint32_t para) const {
    constexpr double kSameText = 0.3;  // ems
    const DKTLParaProps& own = story_.paras[para].props;
    if (para > 0 || own.list != DKTLList::None || own.first > own.start - kSameIndent) return false;
    const std::uint32_t end = story_.paras[para].end - 1;
    const auto isWhite = [this](std::uint32_t i) { return (story_.chars[i].flags & (kBlank | DKTL_TAB)) != 0; };
    const double gap = story_.lines.front().gap, same = kSameText * dkTLParaGetSize(story_, para);
    double x = own.first;
    std::uint32_t letters = 0;
    for (std::uint32_t i = 0; i < end && letters <= kLongestNumber; ++i) {
      if (letters > 0 && !isWhite(i) && isWhite(i - 1) && std::fabs(x - own.start) < same)
        return letters == 1 || vnkIsDigit(char32_t{story_.chars.front().unit});
      letters += !isWhite(i);
      if (story_.chars[i].flags & DKTL_TAB && x < own.start)
        x = own.start;
      else
        x += dkTLCharWidth(story_, story_.chars[i]) + (isWhite(i) ? gap : 0);
    }
    return false;
  }

  // Whether a line that stands below the text of a counted row has nothing but the next number before a place.
  bool isNumberOfRow(std::uint32_t para, std::uint32_t at) const {
    const std::uint32_t first = dkTLParaStart(story_, para);
    return para == 1 && at > first && at <= first + kLongestNumber && isCountedRow(0) &&
           story_.paras[para].props.first > story_.paras[0].props.first + kSameIndent &&
           vnkIsDigit(char32_t{story_.chars[first].unit}) &&
           std::all_of(story_.chars.begin() + first, story_.chars.begin() + at, isLetter);
  }

  // Of the second part of a paragraph: many books have no indent below a title, but for all that follow.
  double indentWithin(std::uint32_t para) const {
    const DKTLParaProps& own = story_.paras[para].props;
    if (isCountedRow(para)) return own.start;
    if (own.list != DKTLList::None || own.first > own.start + kSameIndent || !areAlike(para + 1, para))
      return own.first;
    const DKTLParaProps& next = story_.paras[para + 1].props;
    return std::fabs(next.start - own.start) < kSameIndent ? std::max(own.first, next.first) : own.first;
  }

  // Between the parts of a paragraph there is as much space as between others that are set like it. What stands behind
  // it may be more, before a title.
  double spaceWithin(std::uint32_t para) const {
    const std::vector<DKTLPara>& paras = story_.paras;
    // Numbered clauses hang, and the signatures below the last one don't.
    const auto hangs = [&paras](std::uint32_t i) { return paras[i].props.start > paras[i].props.first + kSameIndent; };
    const auto isAlike = [&](std::uint32_t i) { return areAlike(i, para) && hangs(i) == hangs(para); };
    // The last one of some lines that stand close, as those of addresses and imprints do, has more white behind it.
    const double own = paras[para].props.spaceAfter;
    // A postcode on the line between looks like the number of an item.
    const auto after = [&paras](std::uint32_t i) { return paras[i].props.spaceAfter; };
    const bool code = para > 1 && hangs(para - 1) > hangs(para) && std::fabs(after(para - 1) - after(para - 2)) < 1;
    const std::uint32_t above = code ? para - 2 : para - 1;
    if (para > 0 && isAlike(above) && after(above) < own &&
        galleyAt(dkTLParaStart(story_, above)) == galleyAt(dkTLParaStart(story_, para)))
      return after(above);
    if (isAlike(para + 1)) return own;
    for (std::uint32_t i = para; i-- > 0;)
      if (isAlike(i) && isAlike(i + 1)) return paras[i].props.spaceAfter;
    // Behind the last one it is there for a paragraph that is typed, but in cells for another row.
    const DKTLGalley& last = story_.galleys.back();
    if (para + 1 == paras.size() && !last.cell && !last.ruled) return own;
    return std::min(own, kMostSpace * paras[para].props.leading);
  }

  // Signs between words go with those before them.
  bool isFromRight(std::uint32_t place) const {
    for (std::uint32_t at = place; at-- > 0 && !(story_.chars[at].flags & DKTL_PARA_END);)
      if (vnkIsAlpha(char32_t{story_.chars[at].unit})) return vnkIsRtl(char32_t{story_.chars[at].unit});
    return dkTLGalleyIsFromRight(story_.galleys.front());
  }

  static DKTLChar sign(const DKTLChar& model, std::uint16_t flags, char16_t unit) {
    DKTLChar c;
    c.home = model.home;
    c.style = model.style;
    c.flags = flags | DKTL_TYPED;
    c.unit = unit;
    return c;
  }

  // A title of one word has no blank in its font, but another part of that may be in the file, or all of it installed.
  double usualBlankOf(const DKFont* font) const {
    const auto widthIn = [font](DKFont* other) -> std::optional<double> {
      constexpr double kWidest = 0.7;  // ems; see hasBlankWidth
      if (dkFontIsFromFile(other)) dkFontAddCharacters(other, u" ");
      const std::optional<DKFontCode> code = dkFontGetGlyphIndex(other, U' ');
      if (!code) return {};
      std::string bytes;
      dkFontAppendCode(bytes, *code);
      std::size_t at = 0;
      const double width = other->Next(bytes, at).width / other->em();
      return width > 0 && width < kWidest ? std::optional(1000 * width * font->em()) : std::nullopt;
    };
    const std::string& name = font->wish().name;
    const DKFontStyle style = dkFontGetStyleCode(font);
    for (const auto& find : {dkDocGetMatchingFontsArray, dkSystemFontGetMatchingFontsArray})
      for (DKFont* other : name.empty() ? std::vector<DKFont*>() : find(doc_, name, style))
        if (const std::optional<double> width = other == font ? std::nullopt : widthIn(other))
          return dkTextAdjustToGap(font, *width);
    return dkFontGetUsualBlank(font);
  }

  // As wide as the gaps between words that the text has already, or as its letters where they are all alike. Much wider
  // gaps part a number from its title.
  double gapOf(const DKTLChar& model) const {
    const DKTLStyle& style = story_.styles[model.style];
    const DKFont* font = style.font;
    if (dkFontIsFixedPitch(font) && model.advance > 0)
      return -1000 * static_cast<double>(model.advance) / dkTLStyleUnit(style);
    // Typesetting programs have blanks that read as such that no line ends at: nobody types these.
    for (const DKTLChar& c : story_.chars)
      if (c.flags & DKTL_BLANK && (c.unit == u' ' || c.unit == u'\u00a0') && c.code != kNoCode &&
          story_.styles[c.style].font == font && hasBlankWidth(story_.styles[c.style], {c.code, c.length}))
        return -1000 * static_cast<double>(c.advance) / dkTLStyleUnit(story_.styles[c.style]);
    const double usual = usualBlankOf(font);
    bool words = false;  // the gap behind a heading's number is none between words
    for (const DKTLChar& c : story_.chars) {
      words = !(c.flags & DKTL_PARA_END) && (words || (isLetter(c) && vnkIsAlpha(char32_t{c.unit})));
      if (words && c.flags & DKTL_GAP && c.code == kNoCode && c.adjust != 0 && story_.styles[c.style].font == font &&
          std::fabs(c.adjust) < kWidestGap * std::fabs(usual))
        return c.adjust;
    }
    return usual;
  }

  // Files leave the widths of signs out that they don't show: then a blank would be as wide as the widest letter.
  static bool hasBlankWidth(const DKTLStyle& style, const DKFontCode& code) {
    constexpr double kWidest = 0.7;  // ems
    return dkFontIsFixedPitch(style.font) || dkTLStyleGetAdvance(style, code) < kWidest * dkTLStyleUnit(style);
  }

  int addLetter(const DKTLChar& model, char32_t typed, std::vector<DKTLChar>& made) {
    if (vnkIsAlpha(typed)) fromRight_ = vnkIsRtl(typed);
    const char32_t character = fromRight_ ? dkTLMirror(typed) : typed;
    DKFont* font = story_.styles[model.style].font;
    istr text;
    istrAppend(text, character);
    std::optional<DKFontCode> code = dkFontGetGlyphIndex(font, character);
    if (!code) code = dkFontFindForm(font, character);
    if (code && character == U' ' && !hasBlankWidth(story_.styles[model.style], *code)) code.reset();
    if (!code && character == U' ' && !dkFontIsFromFile(font)) {  // text of files may have no blanks, only gaps
      made.push_back(sign(model, DKTL_GAP, u' '));
      made.back().adjust = gapOf(model);
      return 0;
    }
    if (!code && dkFontAddCharacters(font, text).empty()) code = dkFontGetGlyphIndex(font, character);
    std::uint16_t style = model.style;
    if (DKFont* own = code ? nullptr : fontOfScript(font, character)) {
      font = own;
      code = dkFontGetGlyphIndex(font, character);
      if (code) style = styleWith(model.style, font);
    }
    if (!code) {
      DKFont* known = fontOfLetter(font, character);
      font = known ? known : dkFontFindSubstitute(doc_, font, character);
      if (font) code = dkFontGetGlyphIndex(font, character);
      if (!code) return vnkErrorSet(VNK_NOT_AVAILABLE, "No font has the character '%s'", istrtoUTF8(text).c_str());
      style = styleWith(model.style, font);
    }
    if (isTone(character) && isOverVowel(made)) style = raised(style);
    DKTLChar c = letter(model, *code, style, text[0]);
    if (character != typed) c.unit = static_cast<char16_t>(typed);
    if (character != typed || vnkIsRtl(character)) c.level = 1;
    if (vnkIsSpace(character) && !dkCharIsShaped(character)) c.flags |= DKTL_BLANK;  // U+200D joins letters
    if (dkTLMayEndBehind(character)) c.flags |= DKTL_MAY_END;
    made.push_back(c);
    return 0;
  }

  // Of the nearest character that a test accepts; nullptr without any.
  template <class Test>
  DKFont* nearestFont(const Test& test) const {
    const std::vector<DKTLChar>& chars = story_.chars;
    const auto fontAt = [&](std::size_t i) -> DKFont* {
      return i < chars.size() && chars[i].code != kNoCode && test(chars[i]) ? story_.styles[chars[i].style].font
                                                                            : nullptr;
    };
    for (std::size_t far = 0; far < chars.size(); ++far) {
      if (DKFont* near = far < place_ ? fontAt(place_ - 1 - far) : nullptr) return near;
      if (DKFont* near = fontAt(place_ + far)) return near;
    }
    return nullptr;
  }

  // The Latin words and the figures of a Hebrew or Japanese text have a font of their own, and so do others that are
  // typed there: that of the nearest ones. A font that shows some itself only lacks this letter.
  DKFont* fontOfScript(DKFont* font, char32_t character) const {
    const auto isLike = isWestern(character) ? isWestern : isUsualSign;
    if (!isLike(character)) return nullptr;
    for (char32_t c = u'!'; c <= u'~'; ++c)
      if ((isWestern(c) || isLike(c)) && dkFontGetGlyphIndex(font, c)) return nullptr;
    // Browsers cut a typeface into several fonts, one for figures and one for letters. The bold ones above are another.
    const std::string& name = font->wish().name;
    const auto isOwn = [&](const DKTLChar& c) {
      const std::string& other = story_.styles[c.style].font->wish().name;
      return !name.empty() && dkFontFaceKey(other) == dkFontFaceKey(name);
    };
    const auto isLetterLike = [&](const DKTLChar& c) { return isLetter(c) && isLike(c.unit); };
    if (DKFont* own = nearestFont([&](const DKTLChar& c) { return isLetterLike(c) && isOwn(c); })) return own;
    DKFont* near = nearestFont(isLetterLike);
    const bool otherStyle = near && !name.empty() && dkFontFamilyKey(near->wish().name) == dkFontFamilyKey(name);
    return otherStyle ? nullptr : near;
  }

  // The author's program had the same letter to find for words in this font, and took it from there.
  DKFont* fontOfLetter(const DKFont* font, char32_t character) const {
    if (!vnkIsAlpha(character)) return nullptr;
    return nearestFont([&](const DKTLChar& c) {
      if (c.unit != character || !standsIn(c, font)) return false;
      DKFont* other = story_.styles[c.style].font;
      return dkFontGetStyleCode(other) == dkFontGetStyleCode(font) && dkFontGetGlyphIndex(other, character).has_value();
    });
  }
  // Whether other letters of its word have this font, and are as large.
  bool standsIn(const DKTLChar& c, const DKFont* font) const {
    const std::vector<DKTLChar>& chars = story_.chars;
    const auto isOwn = [&](const DKTLChar& other) {
      const DKTLStyle& style = story_.styles[other.style];
      return style.font == font && style.size == story_.styles[c.style].size;
    };
    const auto isWord = [](const DKTLChar& other) { return vnkIsAlpha(char32_t{other.unit}); };
    const auto at = chars.begin() + (&c - chars.data());
    const auto end = std::find_if_not(at, chars.end(), isWord);
    const auto begin = std::find_if_not(std::reverse_iterator(at), chars.rend(), isWord).base();
    return story_.styles[c.style].font != font && std::any_of(begin, end, isOwn);
  }

  // Whether what is typed behind words on a colour belongs to them: it goes on with the last one, or would look as they
  // do on the paper.
  bool goesOnWith(std::uint32_t at, const DKTLChar& typed) const {
    const std::uint16_t style = story_.chars[at - 1].style;
    return typed.style == style && (isLetter(typed) || story_.chars[at].style != style);
  }

  DKTLChar letter(const DKTLChar& model, const DKFontCode& code, std::uint16_t style, char16_t unit) const {
    DKTLChar c = sign(model, style == model.style ? 0 : DKTL_OTHER_FONT, unit);
    c.code = code.code;
    c.length = static_cast<std::uint8_t>(code.length);
    c.style = style;
    c.advance = dkTLStyleGetAdvance(story_.styles[style], code);
    return c;
  }

  // Where Chinese letters stand upright in lines that run down, Latin ones and brackets lie on their side. Fonts of
  // such files may have brackets of their own for it.
  std::uint16_t styleStanding(std::uint16_t like, char32_t character) {
    const auto isUpright = [](const DKTLStyle& each) { return dkTLStandsUpright(each.font, each.shape); };
    DKTLStyle style = story_.styles[like];
    const bool upright = isUpright(style);
    const auto stands = [&](const DKTLChar& c) {
      const DKTLStyle& its = story_.styles[c.style];
      return c.unit == character && its.font == style.font && isUpright(its);
    };
    if (std::ranges::none_of(story_.styles, isUpright) ||
        upright == (standsUpright(character) || std::ranges::any_of(story_.chars, stands)))
      return like;
    style.shape = dkMatrixConcat(upright ? DKMatrix{0, -1, 1, 0, 0, 0} : DKMatrix{0, 1, -1, 0, 0, 0}, style.shape);
    return dkTLStyleAdd(story_, style, like);
  }

  // Thai letters have their tone over the vowel that stands over them.
  static bool isTone(char32_t c) { return c >= 0xE48 && c <= 0xE4C; }
  bool isOverVowel(const std::vector<DKTLChar>& made) const {
    const char16_t before = !made.empty() ? made.back().unit : place_ > 0 ? story_.chars[place_ - 1].unit : u'\0';
    return before == 0xE31 || (before >= 0xE34 && before <= 0xE37) || before == 0xE47 || before == 0xE4D;
  }
  std::uint16_t raised(std::uint16_t like) {
    constexpr double kHigher = 0.22;  // ems
    DKTLStyle style = story_.styles[like];
    style.rise += kHigher * style.size;
    return dkTLStyleAdd(story_, style, like);
  }

  std::uint16_t styleWith(std::uint16_t like, DKFont* font) {
    DKTLStyle style = story_.styles[like];
    dkTLStyleSetFont(style, font);
    const std::uint16_t made = dkTLStyleAdd(story_, style, like);
    if (made != like) dkTLNoteStandIn(story_, made, like);
    return made;
  }

  DKTLStory& story_;
  DKDoc* doc_;
  std::uint32_t place_ = 0;  ///< for which characters are made
  bool fromRight_ = false;   ///< they are read from there
};

bool endsPara(const DKTLChar& c) {
  return c.flags & DKTL_PARA_END;
}

// Whole paragraphs go with their labels. Between two items of a list the first label stays, for it counts on.
void widenToLabels(const DKTLStory& story, std::uint32_t& first, std::uint32_t& end) {
  const std::uint32_t para = dkTLParaOf(story, first), next = dkTLParaOf(story, end);
  if (next == para || end != dkTLParaStart(story, next)) return;
  const DKTLParaProps &props = story.paras[para].props, &others = story.paras[next].props;
  const bool whole = first <= dkTLLabelEnd(story, para);  // a mark over several texts begins before the label
  if (whole) first = dkTLLabelEnd(story, para);
  if (whole && (props.list != others.list || props.level != others.level || !dkTLCountAlike(story, para, next)))
    first = dkTLParaStart(story, para);
  else
    end = dkTLLabelEnd(story, next);
}

// Whether a paragraph loses all of its text, but stays.
bool emptiesPara(const DKTLSelection& at, const std::vector<DKTLChar>& made) {
  return made.empty() && !at.empty() && at.begin() == dkTLParaStart(*at.story, dkTLParaOf(*at.story, at.begin())) &&
         endsPara(at.story->chars[at.end()]);
}

int replaceFreely(DKTLSelection& at, const std::vector<DKTLChar>& made) {
  const bool otherParas =
      std::any_of(made.begin(), made.end(), endsPara) ||
      std::any_of(at.story->chars.begin() + at.begin(), at.story->chars.begin() + at.end(), endsPara);
  // Backspace takes the label of an item without text away, but nothing that is drawn.
  if (const int error = otherParas || emptiesPara(at, made) ? dkTLTakeDrawnBullets(at) : 0) return error;
  // What was on the page isn't written on a blank, nor is what takes its place.
  const bool written =
      !otherParas && std::all_of(at.story->chars.begin() + at.begin(), at.story->chars.begin() + at.end(),
                                 [](const DKTLChar& c) { return (c.flags & DKTL_TYPED) != 0; });
  if (written && !at.empty()) dkTLBlankGrow(at);
  Edit edit(*at.story);
  std::uint32_t first = at.begin(), end = at.end();
  const std::vector<bool> own =
      otherParas ? dkTLOwnNumbers(*at.story, dkTLParaOf(*at.story, end) + 1) : std::vector<bool>();
  const std::optional<DKTLFirstNumber> number =
      otherParas && made.empty() ? std::optional<DKTLFirstNumber>(at) : std::nullopt;
  const istr joined = made.empty() ? dkTLLabelGetStr(*at.story, dkTLParaOf(*at.story, end)) : istr();
  if (!at.empty()) {
    if (made.empty()) widenToLabels(*at.story, first, end);
    made.empty() ? edit.Remove(first, end, true) : edit.Replace(first, end, made);
  } else if (!made.empty()) {
    edit.Insert(first, at.atLineEnd, made);
  }
  const std::uint32_t changed = first;
  first += static_cast<std::uint32_t>(made.size());
  edit.DropLooseHyphens(first);
  edit.MarkWords(std::min(changed, first), first);
  dkTLJoinLetters(*at.story, std::min(changed, first), first);
  at.first = at.last = first;
  dkTLShapeWords(at, std::min(changed, first), first);
  first = at.last;
  dkTLDressWords(*at.story, std::min(changed, first), first);
  if (written && first > changed) dkTLBlankShrink(at, changed, first);
  at.atLineEnd = false;
  std::uint32_t endPara = dkTLParaOf(*at.story, first) + 1;
  if (otherParas) {
    const std::uint32_t para = dkTLParaOf(*at.story, std::min(changed, first));
    if (const int error = dkTLUpdateLabels(at, para, endPara, own)) return error;
    // An item may have got the number of the one before it.
    if (const int error = dkTLFollowNumber(at, dkTLParaOf(*at.story, at.last), joined, endPara)) return error;
    if (const int error = number ? number->Give(at, endPara, own) : 0) return error;
    first = at.last;
  }
  if (const int error = dkTLReflow(*at.story, std::min(changed, first), endPara)) return error;
  // The caret stays behind the letter that was typed, also where the line ends.
  at.atLineEnd = !made.empty() && first > 0 && !(made.back().flags & (kEnd | kBlank));
  return 0;
}

int replace(DKTLSelection& at, const std::vector<DKTLChar>& made) {
  const bool correcting = dkDocGetOCRCorrectionMode(at.story->pages.front().page->doc);
  return correcting ? dkTLCorrect(at, made, replaceFreely) : replaceFreely(at, made);
}

// Letters in place of the ligature that the caret stands in.
int openLigature(DKTLSelection& at) {
  const std::uint8_t within = std::exchange(at.within, std::uint8_t{0});
  if (within == 0 || !at.empty()) return 0;
  Edit edit(*at.story);
  std::vector<DKTLChar> made;
  const DKTLChar ligature = at.story->chars[at.last];
  if (const int error = edit.Make(at.last, ligature, dkTLCharGetLetters(*at.story, at.last), made)) return error;
  edit.Remove(at.last, at.last + 1);
  edit.Insert(at.last, false, made);
  at.first = at.last += within;
  return 0;
}

}  // namespace

int dkTLSelectionCheck(const DKTLSelection& range) {
  if (!range.story || range.story->chars.empty() || range.end() >= range.story->chars.size())
    return vnkErrorSet(VNK_OUT_OF_RANGE, "There is no such place in the text");
  return dkTLCheckEditable(*range.story);
}

// The letter before a full stop that had to come from another font, for that of the words has none: it is no model.
static std::uint32_t passStandIns(const DKTLStory& story, std::uint32_t at) {
  const auto& chars = story.chars;
  const auto isAlpha = [&](std::uint32_t i) { return isLetter(chars[i]) && vnkIsAlpha(char32_t{chars[i].unit}); };
  const auto fontOf = [&](std::uint32_t i) { return story.styles[chars[i].style].font; };
  // Fonts of icons read as letters too: the telephone before a number stands alone.
  const auto endsWord = [&](std::uint32_t i) {
    return i > 0 && isAlpha(i) && isAlpha(i - 1) && fontOf(i) == fontOf(i - 1);
  };
  std::uint32_t word = at;
  // Behind a tab stands a text of its own, such as the price of what is named before it.
  while (word > 0 && !endsWord(word) && !(chars[word].flags & (DKTL_PARA_END | DKTL_LABEL | DKTL_TAB))) --word;
  if (word == at || !endsWord(word) || (isWestern(chars[word].unit) && isUsualSign(chars[at].unit))) return at;
  const DKTLStyle &sign = story.styles[chars[at].style], &own = story.styles[chars[word].style];
  const auto familyOf = [](const DKTLStyle& style) { return dkFontFamilyKey(style.font->wish().name); };
  const bool standsIn = sign.font != own.font && sign.size == own.size && familyOf(sign) != familyOf(own) &&
                        dkFontGetStyleCode(sign.font) == dkFontGetStyleCode(own.font) &&
                        !dkFontGetGlyphIndex(own.font, chars[at].unit);
  return standsIn ? word : at;
}

// Marks of footnotes, exponents and links end with their last letter: behind them the text goes on as it was around
// them. What somebody has typed so is meant.
static bool endsAside(const DKTLStory& story, std::uint32_t letter, std::uint32_t at) {
  const auto& chars = story.chars;
  const DKTLChar& c = chars[letter];
  const auto next = std::find_if(chars.begin() + at, chars.end(),
                                 [](const DKTLChar& each) { return isLetter(each) || each.flags & DKTL_PARA_END; });
  if (c.flags & DKTL_TYPED || (next != chars.end() && isLetter(*next) && next->style == c.style)) return false;
  if (dkTLIsScript(story, letter)) return true;
  const DKTLCaret begin = dkTLGetCaret(story, {letter}), end = dkTLGetCaret(story, {letter + 1, true});
  const Point middle{(begin.foot.x + end.head.x) / 2, (begin.foot.y + end.head.y) / 2};
  return begin.page && dkPageFindLink(begin.page, middle).kind != DKLink::None;
}

// Behind a Return that has just parted a paragraph, words go on like those before it: the next one may be a name in
// italics. Headings end there. Returns `at` where that isn't so.
static std::uint32_t findBeforeReturn(const DKTLStory& story, std::uint32_t at) {
  const auto& chars = story.chars;
  constexpr std::uint16_t kReturn = DKTL_PARA_END | DKTL_TYPED;
  if (at < 2 || at >= chars.size() || (chars[at - 1].flags & kReturn) != kReturn) return at;
  std::uint32_t last = at - 2, next = at;
  while (last > 0 && !isLetter(chars[last]) && !(chars[last].flags & DKTL_PARA_END)) --last;
  while (!isLetter(chars[next]) && !(chars[next].flags & DKTL_PARA_END)) ++next;
  if (!isLetter(chars[last]) || chars[last].flags & (DKTL_LABEL | DKTL_OTHER_FONT) || !isLetter(chars[next]) ||
      chars[next].flags & DKTL_TYPED)
    return at;
  const DKTLStyle &before = story.styles[chars[last].style], &behind = story.styles[chars[next].style];
  const auto isBold = [](const DKTLStyle& style) { return dkFontStyleIsBold(dkFontGetStyleCode(style.font)); };
  return before.size == behind.size && isBold(before) == isBold(behind) && !dkTLIsScript(story, last) ? last : at;
}

std::uint32_t dkTLFindModel(const DKTLStory& story, std::uint32_t at, bool apart) {
  const auto& chars = story.chars;
  // Marks over a letter have places of their own.
  const auto isLetter = [](const DKTLChar& c) { return ::isLetter(c) && !vnkIsMarkOnLetter(char32_t{c.unit}); };
  const auto count = static_cast<std::uint32_t>(chars.size());
  if (const std::uint32_t before = findBeforeReturn(story, at); before != at) return before;
  std::uint32_t model = count, aside = count;
  for (std::uint32_t i = at; i-- > 0 && !(chars[i].flags & DKTL_PARA_END);) {
    if (chars[i].flags & DKTL_LABEL) break;
    apart |= !isLetter(chars[i]);
    // One letter that came from another font doesn't take those behind it along.
    if (isLetter(chars[i]) && !(chars[i].flags & DKTL_OTHER_FONT)) {
      const bool more = aside < count && chars[i].style == chars[aside].style;
      if (!more && !(apart && endsAside(story, i, at))) return passStandIns(story, i);
      if (aside == count) aside = i;
      continue;
    }
    if (model == count || (isLetter(chars[i]) && !isLetter(chars[model]))) model = i;
  }
  for (std::uint32_t i = at; i < count && !(chars[i].flags & DKTL_PARA_END); ++i) {
    if (isLetter(chars[i])) return i;
  }
  if (aside < count) return aside;
  if (model < count) return model;
  if (at < count && chars[at].flags & DKTL_PARA_END && chars[at].style < story.styles.size()) return at;
  for (std::uint32_t i = at; i-- > 0;) {
    if (isLetter(chars[i])) return i;
  }
  return std::min(at, count - 1);
}

// Behind a letter that came from another font the text goes on as it was around that. Where nothing stands before what
// is typed, it looks like what was deleted there.
static DKTLChar findLooks(const DKTLSelection& at, istrview text) {
  constexpr istrview kApart = u" \t\n,.;:!?)";  // no mark or link goes on with these
  const DKTLStory& story = *at.story;
  const bool apart = at.empty() && !text.empty() && kApart.find(text.front()) != istrview::npos;
  const std::uint32_t place = at.empty() ? at.first : at.begin() + 1, model = dkTLFindModel(story, place, apart);
  DKTLChar looks = story.chars[model];
  if (place > 0 && story.chars[place - 1].flags & DKTL_OTHER_FONT && isLetter(story.chars[place - 1]))
    looks = story.chars[place - 1];
  else if (const DKTLChar* gone = at.empty() && model >= place ? dkTLFindGone(story, place) : nullptr)
    looks = *gone;
  if (!(looks.flags & DKTL_OTHER_FONT)) return looks;
  const std::uint16_t around = dkTLStyleAround(story, looks.style);
  if (around == looks.style) return story.chars[model];
  looks.style = around;
  return looks;
}

int dkTLInsertText(DKTLSelection& at, istrview text) {
  if (const int error = dkTLSelectionCheck(at)) return error;
  if (const int error = openLigature(at)) return error;
  if (text == u" " || text == u"\t")
    if (DKTLSelection twice = dkTLFindLabelTwice(at); !twice.empty()) return at = twice, dkTLSelectionDelete(at);
  Edit edit(*at.story);
  std::vector<DKTLChar> made;
  // A replaced text gives its looks to the new one.
  DKTLChar model = findLooks(at, text);
  dkTLTakeField(at, model);
  if (const int error = edit.Make(at.begin(), model, text, made)) return error;
  if (text == u"\n" && at.empty() && dkTLIsEmptyItem(at)) return dkTLSelectIndent(at, -1);  // it ends the list
  return made.empty() && at.empty() ? 0 : replace(at, made);
}

int dkTLInsertChar(DKTLSelection& at, char32_t character) {
  istr text;
  istrAppend(text, character);
  return dkTLInsertText(at, text);
}

int dkTLInsertChars(DKTLSelection& at, const std::vector<DKTLChar>& made) {
  if (const int error = dkTLSelectionCheck(at)) return error;
  if (const int error = openLigature(at)) return error;
  return made.empty() && at.empty() ? 0 : replace(at, made);
}

int dkTLInsertSign(DKTLSelection& at, const DKFontCharUse& sign) {
  if (const int error = dkTLSelectionCheck(at)) return error;
  if (const int error = openLigature(at)) return error;
  DKTLChar model = at.story->chars[dkTLFindModel(*at.story, at.empty() ? at.first : at.begin() + 1)];
  dkTLTakeField(at, model);
  return replace(at, {Edit(*at.story).MakeSign(model, sign)});
}

int dkTLSelectionDelete(DKTLSelection& range) {
  if (range.empty()) return 0;
  if (const int error = dkTLSelectionCheck(range)) return error;
  return replace(range, {});
}

int dkTLDeleteChar(DKTLSelection& at, bool before) {
  if (!at.empty()) return dkTLSelectionDelete(at);
  if (const int error = dkTLSelectionCheck(at)) return error;
  // One letter of a ligature goes, not all of them.
  const DKTLPlace next = before ? dkTLPlaceLeft(*at.story, at.caret()) : dkTLPlaceRight(*at.story, at.caret());
  const bool enters = at.within == 0 && next.within > 0;
  DKTLSelection range = at;
  if (enters) range = {at.story, next.at, next.at, false, next.within};
  if (const int error = openLigature(range)) return error;
  if (enters)
    range.first = before ? range.last + 1 : range.last - 1;
  else
    range.first = before ? dkTLStepLeft(*at.story, range.last) : dkTLStepRight(*at.story, range.last);
  // Letters of a syllable were typed one by one, and go so.
  if (const istr rest = before && at.within == 0 ? dkTLSyllableWithoutLast(at) : istr(); !rest.empty()) {
    at.first = dkTLStepLeft(*at.story, at.last);
    return dkTLInsertText(at, rest);
  }
  if (before && dkTLIsBehindLabel(at)) return dkTLSelectSetParaFormat(at, {.list = DKTLList::None});
  if (before && dkTLIsEmptyClause(at)) return dkTLEndClause(at);
  if (range.empty()) return 0;
  const int error = dkTLSelectionDelete(range);
  if (!error) at = range;
  return error;
}

int dkTLMakeChars(DKTLStory& story, std::uint32_t place, const DKTLChar& model, istrview text,
                  std::vector<DKTLChar>& made) {
  return Edit(story).Make(place, model, text, made);
}

void dkTLReplaceChars(DKTLSelection& range, std::uint32_t first, std::uint32_t end, const std::vector<DKTLChar>& made) {
  Edit edit(*range.story);
  const auto count = static_cast<std::uint32_t>(made.size());
  if (end > first) edit.Remove(first, end);
  if (count > 0) edit.Insert(first, false, made);
  for (std::uint32_t* at : {&range.first, &range.last}) {
    if (*at >= end)
      *at = *at - (end - first) + count;
    else if (*at > first)
      *at = first + count;
  }
}

void dkTLLineKeepBlanks(DKTLStory& story, DKTLLine& line) {
  const std::vector<float> uneven = std::exchange(line.uneven, {});
  for (std::size_t i = 0; i < uneven.size(); ++i) {
    DKTLChar& c = story.chars[line.first + i];
    const double unit = dkTLStyleUnit(story.styles[c.style]);
    if (uneven[i] != 0 && unit != 0) c.adjust -= 1000 * static_cast<double>(uneven[i]) / unit;
  }
}
