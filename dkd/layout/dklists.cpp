// A paragraph is an item when it begins with a bullet, when its lines hang behind the label, or when the next label
// goes on from it and their texts align. So neither a dialogue with dashes nor a sentence that begins with a year is a
// list.

#include "dkd/layout/dklists.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dkliststyles.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <utility>

#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlstyle.h"
#include "global/icharcase.h"
#include "global/ichartype.h"
#include "global/roman.h"

namespace {

constexpr double kAligned = 0.2;  // ems between texts that are meant to align
constexpr double kWideGap = 0.5;  // ems that are more than a blank
constexpr double kWidest = 3.5;   // ems from a label to its text
constexpr std::uint32_t kLongest = 8;
constexpr std::size_t kFarthest = 20;  // paragraphs between two items
constexpr int kMostLevels = 30;
constexpr std::size_t kMostDigits = 6, kYear = 4;  // of a number; so many may as well be a year
constexpr std::uint16_t kWhite = DKTL_GAP | DKTL_BLANK | DKTL_TAB, kEnd = DKTL_PARA_END | DKTL_LINE_BREAK;

// ---- Labels

// What marks items in some lists and is something else elsewhere: only the next item tells.
bool isPlainSign(istrview label) {
  constexpr istrview kSigns = u"*>\u00bb\u203a\u2192\u2212";
  return label.size() == 1 && (vnkIsHyphen(char32_t{label[0]}) || kSigns.find(label[0]) != istr::npos);
}

// Asked of the first word of each line.
int romanValue(istrview digits) {
  constexpr int kMostRoman = 99;  // "c." is a letter
  static const std::vector<istr> kNumerals = [] {
    std::vector<istr> numerals;
    for (int i = 1; i <= kMostRoman; ++i) numerals.push_back(istrLower(utf8toistr(romanNumeral(i))));
    return numerals;
  }();
  if (digits.find_first_not_of(u"ivxlcIVXLC") != istr::npos) return 0;
  const auto found = std::find(kNumerals.begin(), kNumerals.end(), istrLower(digits));
  return found == kNumerals.end() ? 0 : static_cast<int>(found - kNumerals.begin()) + 1;
}

DKTLLabel parse(istrview label, bool roman) {
  DKTLLabel number;
  const bool bracket = label.starts_with(u'(');
  if (bracket) label.remove_prefix(1);
  if (label.size() < 2 || !(label.back() == u')' || (label.back() == u'.' && !bracket))) return {};
  number.before = bracket ? u"(" : u"";
  number.after = label.back();
  label.remove_suffix(1);
  number.digits = label;
  if (std::all_of(label.begin(), label.end(), [](ichar c) { return c >= u'0' && c <= u'9'; })) {
    if (label.size() > kMostDigits) return {};
    for (const ichar c : label) number.value = 10 * number.value + (c - u'0');
    number.kind = DKTLLabel::Digits;
  } else if (const int value = romanValue(label); value > 0 && (roman || label.size() > 1)) {
    number.value = value;
    number.kind = DKTLLabel::Roman;
  } else if (label.size() == 1 && ((label[0] >= u'a' && label[0] <= u'z') || (label[0] >= u'A' && label[0] <= u'Z'))) {
    number.value = istrLower(label)[0] - u'a' + 1;
    number.kind = DKTLLabel::Letter;
  }
  return number;
}

istr write(const DKTLLabel& number) {
  const bool large = vnkToLower(char32_t{number.digits[0]}) != char32_t{number.digits[0]};
  istr digits;
  if (number.kind == DKTLLabel::Digits)
    digits = utf8toistr(std::to_string(number.value));
  else if (number.kind == DKTLLabel::Letter)
    digits = static_cast<ichar>(u'a' + (number.value - 1) % 26);
  else
    digits = istrLower(utf8toistr(romanNumeral(number.value)));
  return number.before + (large ? istrUpper(digits) : digits) + number.after;
}

// ---- Finding

// The first word of a paragraph, when it could be a label.
struct Candidate {
  DKTLList kind = DKTLList::None;
  istr label;
  std::uint32_t first = 0, end = 0;  ///< the white space behind it
  double start = 0;                  ///< where the paragraph begins, and
  double text = 0, labelEnd = 0;     ///< where the text behind it begins, and where the label ends
  double aside = 0;                  ///< so much farther to the left its frame begins than that of its list
  double size = 0;
  bool hangs = false;  ///< the other lines stand below the text,
  bool flush = false;  ///< or below the label, as in contracts
  bool tight = false;  ///< no more than a blank parts them
  bool item = false;   ///< it was found to be one
};

double sizeOf(const DKTLStory& story, const DKTLChar& c) {
  const DKTLStyle& style = story.styles[c.style];
  return std::abs(style.size) * std::hypot(style.shape.c, style.shape.d);
}

// Whether letters of a text are as wide as each other, as in programs, though files round them.
bool isFixed(const DKTLStory& story, std::uint32_t one, std::uint32_t other) {
  constexpr double kSame = 0.03;
  const double width = dkTLCharWidth(story, story.chars[one]);
  return std::abs(dkTLCharWidth(story, story.chars[other]) - width) < kSame * width;
}

// Office programs have a letter of another font as the bullet of their second level.
bool isRoundLetter(const DKTLStory& story, const Candidate& item, std::uint32_t start) {
  return item.label == u"o" && !item.tight &&
         story.styles[story.chars[start].style].font != story.styles[story.chars[item.end].style].font;
}

Candidate candidateOf(const DKTLStory& story, std::uint32_t para) {
  const std::uint32_t start = dkTLParaStart(story, para), end = story.paras[para].end;
  const std::size_t number = dkTLLineOf(story, {start, false});
  const DKTLLine& line = story.lines[number];
  Candidate found;
  found.start = line.x - story.galleys[line.galley].box.left;
  const Candidate none = found;
  std::uint32_t at = start;
  double x = line.x;
  for (; at < end && !(story.chars[at].flags & (kWhite | kEnd)); ++at) {
    if (at - start >= kLongest) return none;
    found.label += dkTLCharGetStr(story, at);
    x += dkTLCharWidth(story, story.chars[at]);
  }
  found.first = at;
  const double behind = x;
  for (; at < end && story.chars[at].flags & kWhite; ++at) x += dkTLCharWidth(story, story.chars[at]);
  if (at == found.first && at + 1 == end) return found;  // nothing but a label, perhaps
  if (at == found.first || at >= line.end || story.chars[at].flags & kEnd || story.styles.empty()) return none;
  found.end = at;
  found.text = x - story.galleys[line.galley].box.left;
  found.labelEnd = behind - story.galleys[line.galley].box.left;
  found.size = sizeOf(story, story.chars[at]);
  if (x - behind < kWidest * found.size) found.kind = dkTLLabelGetKind(found.label);
  found.tight = x - behind < kWideGap * found.size;
  if (isRoundLetter(story, found, start)) found.kind = DKTLList::Bullets;
  if (number + 1 < story.lines.size() && story.lines[number + 1].first < end) {
    const DKTLLine& next = story.lines[number + 1];
    found.hangs = line.x < next.x - kAligned * found.size &&
                  std::abs(next.x - story.galleys[next.galley].box.left - found.text) < kAligned * found.size;
    found.flush = found.kind == DKTLList::Numbers && next.galley == line.galley &&
                  std::abs(next.x - line.x) < kAligned * found.size;
    // Somebody speaks: lists with dashes hang.
    if (isPlainSign(found.label) && next.x < line.x + kAligned * found.size) found.kind = DKTLList::None;
  }
  // "> print(x)": a program asks for input.
  if (found.label == u">" && isFixed(story, start, at)) found.kind = DKTLList::None;
  return found;
}

bool areAlike(istrview a, istrview b) {
  const DKTLLabel one = parse(a, true), other = parse(b, true);
  return one.before == other.before && one.after == other.after &&
         (one.kind == DKTLLabel::Digits) == (other.kind == DKTLLabel::Digits);
}

// Justified lines have blanks of any width behind their labels, so that only those align. What is within such an item
// may begin there, too.
bool alignWith(const Candidate& a, const Candidate& b) {
  if (a.kind == DKTLList::None || a.kind != b.kind) return false;
  const bool flush = a.flush || b.flush;
  if (flush && (a.hangs || b.hangs || !areAlike(a.label, b.label))) return false;
  const double between = flush ? a.start - b.start : a.text - b.text;
  return std::abs(between - a.aside + b.aside) < kAligned * a.size;
}
bool goOn(const Candidate& a, const Candidate& b) {
  return a.kind == DKTLList::Numbers ? dkTLLabelGetNext(a.label, {}) == b.label : a.label == b.label && !a.tight;
}

void putTabBehind(DKTLStory& story, std::uint32_t para) {
  const std::uint32_t at = story.paras[para].end - 1;
  DKTLChar tab = story.chars[at];
  tab.unit = u'\t';
  tab.flags = DKTL_TAB;
  story.chars.insert(story.chars.begin() + at, tab);
  for (std::size_t i = para; i < story.paras.size(); ++i) ++story.paras[i].end;
  for (DKTLLine& line : story.lines) line.first += line.first > at, line.end += line.end > at;
}

// A label without any text is an item that nobody has written yet, where it goes on with those of the next paragraph.
void findEmptyItems(DKTLStory& story, std::vector<Candidate>& candidates) {
  for (std::uint32_t i = 0; i < candidates.size(); ++i) {
    Candidate own = candidates[i];
    own.kind = dkTLLabelGetKind(own.label);
    const std::uint32_t end = story.paras[i].end - 1;
    if (own.first != end || own.kind == DKTLList::None) continue;
    const auto isLike = [&own](const Candidate& item, bool above) {
      return item.kind == own.kind && std::abs(item.start - own.start) < kAligned * item.size &&
             (above ? goOn(item, own) : goOn(own, item));
    };
    const Candidate* like = i > 0 && isLike(candidates[i - 1], true) ? &candidates[i - 1] : nullptr;
    if (!like && i + 1 < candidates.size() && isLike(candidates[i + 1], false)) like = &candidates[i + 1];
    if (!like) continue;
    putTabBehind(story, i);
    own.text = like->text, own.size = like->size, own.hangs = like->hangs, own.flush = like->flush;
    own.end = own.first + 1;
    candidates[i] = own;
    for (std::size_t behind = i + 1; behind < candidates.size(); ++behind)
      ++candidates[behind].first, ++candidates[behind].end;
  }
}

// An item of one line is as the next one of its list that has several.
void findFlush(std::vector<Candidate>& candidates) {
  std::vector<std::size_t> found;
  const auto tells = [&](const Candidate& item, std::size_t at) {
    const Candidate& other = candidates[at];
    return other.kind == DKTLList::Numbers && (other.flush || other.hangs) && areAlike(item.label, other.label) &&
           std::abs(item.start - item.aside - other.start + other.aside) < kAligned * item.size;
  };
  for (std::size_t i = 0; i < candidates.size(); ++i) {
    const Candidate& item = candidates[i];
    if (item.kind != DKTLList::Numbers || item.hangs || item.flush) continue;
    for (std::size_t way = 1; way <= kFarthest; ++way) {
      const bool above = way <= i && tells(item, i - way), below = i + way < candidates.size() && tells(item, i + way);
      if (!above && !below) continue;
      if (candidates[above ? i - way : i + way].flush) found.push_back(i);
      break;
    }
  }
  for (const std::size_t i : found) candidates[i].flush = true;
}

// The next page may have something in its margin, so that its frame begins there: a list that goes on is known by its
// place on the sheet then.
void findAside(const DKTLStory& story, std::vector<Candidate>& candidates) {
  const auto frameOf = [&story](std::size_t para) -> const DKTLGalley& {
    return story.galleys[story.lines[dkTLLineOf(story, {dkTLParaStart(story, static_cast<std::uint32_t>(para)), false})]
                             .galley];
  };
  std::size_t last = candidates.size();  // the last number
  for (std::size_t i = 0; i < candidates.size(); ++i) {
    const DKTLGalley& frame = frameOf(i);
    if (i > 0 && &frame == &frameOf(i - 1)) candidates[i].aside = candidates[i - 1].aside;
    if (candidates[i].kind != DKTLList::Numbers) continue;
    const std::size_t before = std::exchange(last, i);
    if (before == candidates.size() || &frame == &frameOf(before) || !goOn(candidates[before], candidates[i])) continue;
    const double aside = frameOf(before).box.left - frame.box.left + candidates[before].aside;
    Candidate moved = candidates[i];
    moved.aside = aside;
    if (alignWith(candidates[before], candidates[i]) || !alignWith(candidates[before], moved)) continue;
    for (std::size_t own = i + 1; own-- > 0 && &frameOf(own) == &frame;) candidates[own].aside = aside;
  }
}

// A dash to the right of an item's text begins a list within that item.
bool isWithinItem(const std::vector<Candidate>& candidates, std::size_t at) {
  const Candidate& item = candidates[at];
  const double start = item.start + kAligned * item.size;
  for (std::size_t i = at; i-- > at - std::min(at, kFarthest);) {
    if (candidates[i].item && candidates[i].text < start) return true;
    if (!candidates[i].item && candidates[i].start < start) return false;
  }
  return false;
}

// "1.", and below its text "a)" or "i)": the first items of lists within each other, which may have no others yet.
bool beginsListWithin(const std::vector<Candidate>& candidates, std::size_t at) {
  const auto isFirst = [](const Candidate& item) {
    return item.kind == DKTLList::Numbers && !item.tight && parse(item.label, true).value == 1;
  };
  const auto holds = [&](const Candidate& outer, const Candidate& inner) {
    return isFirst(outer) && isFirst(inner) && std::abs(inner.start - outer.text) < kAligned * outer.size;
  };
  return (at > 0 && holds(candidates[at - 1], candidates[at])) ||
         (at + 1 < candidates.size() && holds(candidates[at], candidates[at + 1]));
}

// To be asked of one after the other.
bool isItem(const std::vector<Candidate>& candidates, std::size_t at) {
  const Candidate& item = candidates[at];
  if (item.kind == DKTLList::None) return false;
  const bool year = parse(item.label, false).digits.size() >= kYear;  // only lists that have come so far have these
  if (!year && (item.hangs || (item.kind == DKTLList::Bullets && !isPlainSign(item.label)))) return true;
  if (item.kind == DKTLList::Bullets && isWithinItem(candidates, at)) return true;
  if (beginsListWithin(candidates, at)) return true;
  // Text without a label, and lists within the item, may stand between it and the next.
  const std::size_t first = at - std::min(at, kFarthest), end = std::min(at + kFarthest, candidates.size());
  std::size_t before = at, behind = at + 1;
  while (before > first && !alignWith(candidates[before - 1], item)) --before;
  while (behind < end && !alignWith(item, candidates[behind])) ++behind;
  if (before > first && goOn(candidates[before - 1], item)) return !year || candidates[before - 1].item;
  return !year && behind < end && goOn(item, candidates[behind]);
}

// The white space behind a label becomes one tab.
void markLabel(DKTLStory& story, std::uint32_t start, const Candidate& item) {
  for (std::uint32_t i = start; i < item.end; ++i) {
    story.chars[i].flags |= DKTL_LABEL;
    story.chars[i].flags &= static_cast<std::uint16_t>(~DKTL_MAY_END);
  }
  DKTLChar& tab = story.chars[item.end - 1];
  const double unit = dkTLStyleUnit(story.styles[tab.style]);
  if (unit != 0) tab.adjust = -dkTLCharWidth(story, tab) / unit * 1000;
  tab.advance = 0;
  tab.code = kNoCode;
  tab.length = 0;
  tab.unit = u'\t';
  tab.flags = DKTL_TAB | DKTL_LABEL;
}

// An item belongs to the level whose text begins where its own does.
void findLevels(DKTLStory& story, const std::vector<Candidate>& candidates) {
  struct Level {
    double start;  ///< of its texts
    istrview label;
    bool flush;
  };
  std::vector<Level> open;
  for (DKTLPara& para : story.paras) {
    const Candidate& item = candidates[static_cast<std::size_t>(&para - story.paras.data())];
    const double start = para.props.start - item.aside;
    const double same = std::max(1.0, kAligned * item.size);  // there is a little white before a fraction
    if (para.props.list == DKTLList::None) {
      if (!open.empty() && (open.front().flush || start < open.front().start - same)) open.clear();
      continue;
    }
    while (!open.empty() && start < open.back().start - same) open.pop_back();
    const auto known = std::ranges::find_if(
        open, [&](const Level& level) { return start <= level.start + same && areAlike(level.label, item.label); });
    if (item.flush && known != open.end())
      open.erase(std::next(known), open.end());
    else if (item.flush || open.empty() || start > open.back().start + same)
      open.push_back({start, item.label, item.flush});
    para.props.level = static_cast<std::uint8_t>(std::min<std::size_t>(open.size(), kMostLevels));
  }
}

}  // namespace

DKTLList dkTLLabelGetKind(istrview label) {
  if (isPlainSign(label) || (label.size() == 1 && vnkIsBullet(char32_t{label[0]}))) return DKTLList::Bullets;
  return parse(label, true).kind != DKTLLabel::None ? DKTLList::Numbers : DKTLList::None;
}

bool dkTLIsLabel(istrview text) {
  constexpr std::size_t kMost = 3;  // digits; more are a year or a sum
  if (text.empty() || text.size() > kLongest) return false;
  if (dkTLLabelGetKind(text) == DKTLList::Bullets) return true;
  istr label(text);
  if (text.front() == u'[' && text.back() == u']') {
    label.front() = u'(';
    label.back() = u')';
  }
  const DKTLLabel number = parse(label, true);
  if (number.kind == DKTLLabel::Digits) return number.digits.size() <= kMost;
  if (number.kind != DKTLLabel::None) return true;
  if (label.back() == u')' && label.front() != u'(') label.pop_back();
  return vnkIsDigit(label[0]) && label.find(u'.') != istr::npos &&
         std::all_of(label.begin(), label.end(), [](ichar c) { return c == u'.' || (c >= u'0' && c <= u'9'); });
}

// "i." begins with numerals, and goes on with them where the one before did.
DKTLLabel dkTLLabelParse(istrview label, istrview before) {
  const DKTLLabel letter = parse(label, false), roman = parse(label, true);
  if (letter.kind != DKTLLabel::Letter || roman.kind != DKTLLabel::Roman) return letter.kind ? letter : roman;
  if (before.empty()) return roman.value == 1 ? roman : letter;
  return parse(before, false).value + 1 == letter.value ? letter : roman;
}

istr dkTLLabelGetNext(istrview label, istrview before) {
  DKTLLabel number = dkTLLabelParse(label, before);
  if (number.kind == DKTLLabel::None) return istr(label);
  ++number.value;
  return write(number);
}

void dkTLFindLists(DKTLStory& story) {
  std::vector<Candidate> candidates;
  for (std::uint32_t i = 0; i < story.paras.size(); ++i) candidates.push_back(candidateOf(story, i));
  findEmptyItems(story, candidates);
  findAside(story, candidates);
  findFlush(candidates);
  bool any = false;
  for (std::uint32_t i = 0; i < candidates.size(); ++i) {
    DKTLParaProps& props = story.paras[i].props;
    const bool known = std::exchange(props.list, DKTLList::None) == candidates[i].kind;  // as the file says
    const bool stored = story.paras[i].dict != nullptr;                                  // then nobody has to guess
    if (candidates[i].kind == DKTLList::None || !(known || (!stored && isItem(candidates, i)))) continue;
    if (props.align == DKTLAlign::Centre || props.align == DKTLAlign::Right) continue;
    markLabel(story, dkTLParaStart(story, i), candidates[i]);
    candidates[i].item = true;
    props.list = candidates[i].kind;
    // A number that is longer than its indent pushes the text of its own first line only.
    if (candidates[i].flush && !known && props.list == DKTLList::Numbers)
      props.start = props.first;
    else if (!known || candidates[i].labelEnd < props.start)
      props.start = candidates[i].text;
    any = true;
  }
  if (!any) return;
  findLevels(story, candidates);
  dkDocSeeLists(story);
}

void dkTLTakeLabel(DKTLStory& story, std::uint32_t para) {
  const Candidate item = candidateOf(story, para);
  if (item.kind != DKTLList::None) markLabel(story, dkTLParaStart(story, para), item);
}

std::uint32_t dkTLLabelEnd(const DKTLStory& story, std::uint32_t para) {
  std::uint32_t at = dkTLParaStart(story, para);
  while (at < story.paras[para].end && story.chars[at].flags & DKTL_LABEL) ++at;
  return at;
}

istr dkTLLabelGetStr(const DKTLStory& story, std::uint32_t para) {
  istr label;
  for (std::uint32_t i = dkTLParaStart(story, para); i < dkTLLabelEnd(story, para); ++i)
    if (!(story.chars[i].flags & kWhite)) label += dkTLCharGetStr(story, i);
  return label;
}

// Text that begins below the number, as it does below a numbered heading, ends a list: the one behind it gets the same
// level, though it stands to the right of the heading's text.
static bool isSetIn(const DKTLStory& story, std::uint32_t para, std::uint32_t item) {
  constexpr double kSame = 1;  // points
  const auto leftOf = [&story](std::uint32_t each) {
    return story.galleys[story.lines[dkTLLineOf(story, {dkTLParaStart(story, each), false})].galley].box.left;
  };
  const DKTLParaProps &its = story.paras[item].props, &props = story.paras[para].props;
  const double text = its.start + (its.start > its.first + kSame ? -kSame : kSame);
  return props.first > text && props.first + leftOf(para) > text + leftOf(item);
}

bool dkTLCountAlike(const DKTLStory& story, std::uint32_t para, std::uint32_t other) {
  const DKTLLabel::Kind kind = parse(dkTLLabelGetStr(story, para), true).kind,
                        its = parse(dkTLLabelGetStr(story, other), true).kind;
  const bool known = kind != DKTLLabel::None && its != DKTLLabel::None;
  return !known || (kind == DKTLLabel::Digits) == (its == DKTLLabel::Digits);
}

int dkTLItemBefore(const DKTLStory& story, std::uint32_t para) {
  const DKTLParaProps& item = story.paras[para].props;
  for (std::uint32_t i = para; i-- > 0;) {
    const DKTLParaProps& props = story.paras[i].props;
    if (props.list == DKTLList::None || props.level > item.level) continue;
    if (props.level == item.level && isSetIn(story, i, para)) continue;
    if (props.level < item.level || props.list != item.list) return -1;
    if (!dkTLCountAlike(story, para, i)) continue;
    if (isSetIn(story, para, i)) return -1;
    const istr label = dkTLLabelGetStr(story, para);
    const bool begins = parse(label, true).value == 1 && dkTLLabelGetNext(dkTLLabelGetStr(story, i), {}) != label;
    return begins ? -1 : static_cast<int>(i);
  }
  return -1;
}
