/*
 * Reads and changes the properties of the paragraphs that a selection touches: alignment, indents,
 * leading, tabs, list level. Reading turns each paragraph's props into a format and keeps what all
 * of them share, so an unset field means that they differ. The setters hand a small edit to
 * change(), which runs it on a copy of each paragraph's props, stores what differs, brings the
 * list labels up to date and reflows the text once. Where lists are concerned, bullets that are
 * merely drawn are made into items before that, as the edits look at the paragraphs' list and
 * level.
 */
#include "dkd/edit/dkparaformat.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <tuple>
#include <utility>

#include "dkd/document/dkpage.h"
#include "dkd/edit/dklabels.h"
#include "dkd/edit/dktledit.h"
#include "dkd/layout/dkbidi.h"
#include "dkd/layout/dkdrawnbullets.h"
#include "dkd/layout/dklists.h"
#include "dkd/layout/dkliststyles.h"
#include "dkd/layout/dkparachange.h"
#include "dkd/layout/dkreflow.h"
#include "dkd/layout/dktlshow.h"
#include "global/vnkerror.h"

namespace {

constexpr double kSame = 0.01;  // points
// Bounds the measures that a format may bring, and is the width from which dkTLSelectSetLinesFixed
// narrows down.
constexpr double kMost = 10000;
constexpr double kLevelStep = 18;  // points between the texts of two levels, and from a label to its text
constexpr int kMostLevels = 30;
constexpr double kUsualLeading = 1.2;  // times the size of the letters

struct ParaRange {
  std::uint32_t first, end;
};

// The end of a selection is exclusive, so the paragraph is looked up from the last character in
// it: a selection of 5 to 12 doesn't touch a paragraph that starts at 12. An empty one touches the
// paragraph of its caret.
ParaRange parasOf(const DKTLSelection& range) {
  const std::uint32_t last = range.empty() ? range.begin() : range.end() - 1;
  return {dkTLParaOf(*range.story, range.begin()), dkTLParaOf(*range.story, last) + 1};
}

// Frames of text that is read from the right are mirrored, but people call its sides what they see.
std::optional<DKTLAlign> mirrored(const DKTLStory& story, std::optional<DKTLAlign> align) {
  // The swap undoes itself, so the same call serves for reading and for setting. The first galley
  // decides for the whole story.
  if (!dkTLGalleyIsFromRight(story.galleys.front())) return align;
  return align == DKTLAlign::Left ? DKTLAlign::Right : align == DKTLAlign::Right ? DKTLAlign::Left : align;
}

// ---- Lists

const DKListStyle* styleOf(const DKTLStory& story, const DKTLParaProps& props) {
  return props.list == DKTLList::Bullets ? dkDocGetListStyle(story.pages.front().page->doc, props.level) : nullptr;
}

// Those of the same list and level, whose paragraphs are no items yet.
std::vector<DKTLDrawnBullet> drawnOf(const DKTLStory& story, const DKTLParaProps& props) {
  std::vector<DKTLDrawnBullet> drawn;
  if (props.list == DKTLList::Bullets) drawn = dkTLFindDrawnBullets(story);
  std::erase_if(drawn, [&](const DKTLDrawnBullet& each) { return each.level != props.level; });
  return drawn;
}

// Sees the paragraphs as they are now, so while change() runs, those before the current one count
// with their new level.
bool hasItem(const DKTLStory& story, DKTLList list, int level) {
  return std::ranges::any_of(
      story.paras, [&](const DKTLPara& para) { return para.props.list == list && para.props.level == level; });
}

// Gives a paragraph the indents that items of its list and level have in this story. A level that nobody has made yet
// begins where the text of the one above it does.
void takeLevel(const DKTLStory& story, DKTLList list, int level, DKTLParaProps& props) {
  // No list means level 0 and no indents. Otherwise the level is held within 1 to 30 and gets
  // default indents first, which stay if nothing below finds better ones: level 2 has its label at
  // 36 and its text at 54.
  props.list = list;
  props.level = static_cast<std::uint8_t>(list == DKTLList::None ? 0 : std::clamp(level, 1, kMostLevels));
  props.first = kLevelStep * props.level;
  props.start = props.list == DKTLList::None ? 0 : props.first + kLevelStep;
  if (props.list == DKTLList::None) return;
  if (props.align != DKTLAlign::Justify) props.align = DKTLAlign::Left;
  const auto findItem = [&](int wanted) {
    return std::ranges::find_if(
        story.paras, [&](const DKTLPara& para) { return para.props.list == props.list && para.props.level == wanted; });
  };
  // The nearest example wins: real items of this list and level, then drawn bullets, then the
  // document's list style, then the level above. With that one's label at 18 and text at 36 the
  // hang is 18, so the new level has 36 and 54.
  if (const auto item = findItem(props.level); item != story.paras.end()) {
    props.start = item->props.start;
    props.first = item->props.first;
  } else if (const std::vector<DKTLDrawnBullet> drawn = drawnOf(story, props); !drawn.empty()) {
    props.start = drawn.front().start;
    props.first = drawn.front().first;
  } else if (const DKListStyle* style = styleOf(story, props)) {
    props.start = style->start;
    props.first = style->first;
  } else if (const auto above = findItem(props.level - 1); above != story.paras.end()) {
    const double hang = above->props.start - above->props.first;
    // Without a real hang above, label and text would fall together, so the defaults stay.
    if (hang < 1) return;
    props.first = above->props.start;
    props.start = props.first + hang;
  }
}

// `by` is 1 for a level farther in and -1 for one farther out. Level 0 or less ends the list for
// this paragraph.
void changeLevel(const DKTLStory& story, int by, DKTLParaProps& props) {
  const DKTLParaProps before = props;
  // At the edge an item can't go farther out, unless there are others that it counts with.
  const bool ends = by < 0 && before.first < 1 && !hasItem(story, before.list, before.level + by);
  // An item at the very edge leaves its list even from a deeper level, unless the level it would
  // go to has items.
  const int level = ends ? 0 : props.level + by;
  takeLevel(story, level > 0 ? props.list : DKTLList::None, level, props);
  // Among found items a level without any other one lies beside the next.
  if (props.list == DKTLList::None || std::abs(props.start - before.start) > 1) return;
  // The new level gave the same text indent as before, so the step would not be seen. It is then
  // made by hand: 18 and 36 become 36 and 54 on the way in. On the way out the text stops at 18
  // and the label at 0.
  props.start = std::max(before.start + by * kLevelStep, kLevelStep);
  props.first = std::max(before.first + by * kLevelStep, 0.0);
}

// ---- Changing

using Change = std::function<void(DKTLParaProps&, std::uint32_t para)>;

// All setters end here. `edit` changes a copy of the props and must not touch the story itself.
// Returns 0 also when nothing had to change, and then neither marks the story as edited nor
// reflows it.
int change(DKTLSelection& range, const Change& edit) {
  DKTLStory& story = *range.story;
  if (const int error = dkTLCheckEditable(story)) return error;
  const ParaRange paras = parasOf(range);
  // Has to be asked before the loop, while lists and levels are still the old ones;
  // dkTLUpdateLabels needs it afterwards.
  const std::vector<bool> own = dkTLOwnNumbers(story, paras.end);
  bool changed = false, labels = false;
  for (std::uint32_t i = paras.first; i < paras.end; ++i) {
    const DKTLParaProps before = story.paras[i].props;
    DKTLParaProps props = before;
    edit(props, i);
    // The lower bound is 0, or the old value if that was below 0: a first line at -12 may stay
    // there but go no farther out, one at 10 may go back to 0 at most.
    props.first = std::max(props.first, std::min(before.first, 0.0));  // bullets may stand before their frame
    if (props == before) continue;
    // Of a level that nobody has made yet the signs are those of the level that it came from.
    const bool keepsSign = props.list == DKTLList::Bullets && before.list == DKTLList::Bullets &&
                           !hasItem(story, props.list, props.level) && !styleOf(story, props);
    // Comes after the check for the sign, since with its new level the paragraph would find itself
    // as an item there.
    dkTLParaSetProps(story, i, props);
    changed = true;
    // Labels depend on list and level alone, so a change of indents or leading leaves them as they
    // are.
    if (props.list == before.list && props.level == before.level) continue;
    labels = true;
    if (before.list == DKTLList::None)
      dkTLTakeLabel(story, i);
    else if (!keepsSign)  // it counts anew
      dkTLReplaceChars(range, dkTLParaStart(story, i), dkTLLabelEnd(story, i), {});
  }
  if (!changed) return 0;
  // Set before the labels and the reflow, as either can still fail when the props have already
  // changed.
  story.edited = true;
  std::uint32_t end = paras.end;
  if (labels) {
    if (const int error = dkTLUpdateLabels(range, paras.first, end, own)) return error;
    dkDocStoreListStyle(story, paras.first);
  }
  return dkTLReflow(story, dkTLParaStart(story, paras.first), end);
}

// Drawn ones stay where they are, whatever becomes of their items.
int takeDrawnBullets(DKTLSelection& range, bool joins = false) {
  // Taking drawn bullets changes the story before change() makes its own check, so the check is
  // needed here too.
  const int error = dkTLCheckEditable(*range.story);
  return error ? error : dkTLTakeDrawnBullets(range, joins);
}

// Unset fields pass. `first` may be negative because a format counts it from `start`, which gives
// hanging lines.
bool isSound(const DKTLParaFormat& format) {
  const auto within = [](const std::optional<double>& value, double least) {
    return !value || (*value >= least && *value <= kMost);  // false for what is no number too
  };
  const auto sound = [&](const DKTLTab& tab) { return within(tab.at, 0); };
  return within(format.start, 0) && within(format.first, -kMost) && within(format.end, 0) &&
         within(format.leading, 0.1) && within(format.lines, 0.01) && within(format.spaceAfter, 0) &&
         (!format.level || (*format.level >= 0 && *format.level <= kMostLevels)) &&
         (!format.tabs || std::all_of(format.tabs->begin(), format.tabs->end(), sound));
}

// Without any stop of its own a paragraph has the usual ones.
void setTabs(DKTLParaProps& props, std::vector<DKTLTab> tabs) {
  // The stops are kept in order of their place; those at the same place keep the order in which
  // they came.
  std::stable_sort(tabs.begin(), tabs.end(), [](const DKTLTab& a, const DKTLTab& b) { return a.at < b.at; });
  props.tabs.reset();
  if (!tabs.empty()) props.tabs = std::move(tabs);
}

bool isAt(const DKTLTab& tab, double place) {
  return std::abs(tab.at - place) < kSame;
}

}  // namespace

namespace {

// The properties that stand in both records as they are.
constexpr auto kSameInBoth = std::tuple(std::pair(&DKTLParaFormat::align, &DKTLParaProps::align),
                                        std::pair(&DKTLParaFormat::lastLine, &DKTLParaProps::lastLine),
                                        std::pair(&DKTLParaFormat::start, &DKTLParaProps::start),
                                        std::pair(&DKTLParaFormat::end, &DKTLParaProps::end),
                                        std::pair(&DKTLParaFormat::leading, &DKTLParaProps::leading),
                                        std::pair(&DKTLParaFormat::leadingMode, &DKTLParaProps::leadingMode),
                                        std::pair(&DKTLParaFormat::spaceAfter, &DKTLParaProps::spaceAfter),
                                        std::pair(&DKTLParaFormat::hyphenate, &DKTLParaProps::hyphenate));
// Those of a format alone.
constexpr auto kOthers = std::tuple(&DKTLParaFormat::first, &DKTLParaFormat::lines, &DKTLParaFormat::list,
                                    &DKTLParaFormat::level, &DKTLParaFormat::fixedWidth);

// Never less than 1, so it can be divided by. Letters of 10 points give 12.
double lineHeightOf(const DKTLStory& story, std::uint32_t para) {
  return std::max(kUsualLeading * dkTLParaGetSize(story, para), 1.0);
}

// Clears the value unless both agree; once cleared it stays so, whatever follows. Measures that
// differ by up to 0.01 points count as equal, and the first one is kept.
template <class T>
void keepCommon(std::optional<T>& value, const std::optional<T>& other) {
  if constexpr (std::is_same_v<T, double>) {
    if (value && other && std::abs(*value - *other) <= kSame) return;
  }
  if (value != other) value.reset();
}

}  // namespace

// `lines` stays unset, as it depends on the size of the letters, which props don't know;
// dkTLSelectGetParaFormat fills it in.
DKTLParaFormat dkTLParaPropsGetFormat(const DKTLParaProps& props) {
  DKTLParaFormat format;
  std::apply([&](const auto&... each) { ((format.*each.first = props.*each.second), ...); }, kSameInBoth);
  // Props count both indents from the same edge, a format counts the first line from the others:
  // 18 and 36 give -18.
  format.first = props.first - props.start;
  format.list = props.list;
  format.level = props.level;
  format.fixedWidth = props.width > 0;
  // An empty list stands for the usual stops, so that it differs from an unset one, which says
  // that there is nothing in common.
  format.tabs = props.tabs.value_or(std::vector<DKTLTab>());
  return format;
}

// Takes over what is set and leaves the rest. List, level, lines and fixed width are not looked at
// here: the first three are up to dkTLSelectSetParaFormat, the last to dkTLSelectSetLinesFixed.
void dkTLParaPropsTakeFormat(DKTLParaProps& props, const DKTLParaFormat& format) {
  // Has to be read before `start` is overwritten, so that the first line moves along: with 36 and
  // 18, a new start of 50 puts it at 32.
  const double hang = format.first.value_or(props.first - props.start);
  std::apply(
      [&](const auto&... each) { ((props.*each.second = (format.*each.first).value_or(props.*each.second)), ...); },
      kSameInBoth);
  // A new alignment alone also sets the last line back to the left; a last line that the format
  // names wins.
  if (format.align && !format.lastLine) props.lastLine = DKTLLastLine::Left;
  if (format.start || format.first) props.first = props.start + hang;
  if (format.tabs) setTabs(props, *format.tabs);
}

void dkTLParaFormatKeepCommon(DKTLParaFormat& format, const DKTLParaFormat& other) {
  std::apply([&](const auto&... each) { (keepCommon(format.*each.first, other.*each.first), ...); }, kSameInBoth);
  std::apply([&](const auto&... each) { (keepCommon(format.*each, other.*each), ...); }, kOthers);
  // Stops are compared by place alone, and those that the other lacks are dropped: 36 and 72
  // against 72 and 100 leaves 72.
  if (!format.tabs || !other.tabs) return format.tabs.reset();
  std::erase_if(*format.tabs, [&](const DKTLTab& tab) {
    return std::none_of(other.tabs->begin(), other.tabs->end(), [&](const DKTLTab& its) { return isAt(its, tab.at); });
  });
}

DKTLParaFormat dkTLSelectGetParaFormat(const DKTLSelection& range) {
  const ParaRange touched = parasOf(range);
  const auto formatOf = [&story = *range.story](std::uint32_t para) {
    const DKTLParaProps& props = story.paras[para].props;
    DKTLParaFormat format = dkTLParaPropsGetFormat(props);
    // With letters of 10 points a leading of 18 gives 1.5 lines.
    format.lines = props.leading / lineHeightOf(story, para);
    return format;
  };
  DKTLParaFormat format = formatOf(touched.first);
  for (std::uint32_t i = touched.first + 1; i < touched.end; ++i) dkTLParaFormatKeepCommon(format, formatOf(i));
  format.align = mirrored(*range.story, format.align);
  return format;
}

int dkTLSelectSetParaFormat(DKTLSelection& range, const DKTLParaFormat& format) {
  if (!isSound(format)) return vnkErrorSet(VNK_INVALID_ARGUMENT, "A paragraph can't have such a format");
  DKTLParaFormat wanted = format;
  wanted.align = mirrored(*range.story, format.align);
  const bool joins = format.list == DKTLList::Bullets;
  // Done before the edit, which reads list and level from the props and would otherwise meet plain
  // paragraphs.
  if (const int error = format.list || format.level ? takeDrawnBullets(range, joins) : 0) return error;
  return change(range, [&](DKTLParaProps& props, std::uint32_t para) {
    const DKTLList list = format.list.value_or(props.list);
    // A paragraph that is in no list has level 0, so a list without a level begins at 1.
    const int level = format.level.value_or(std::max<int>(props.level, 1));
    // An item that is counted from now on, or no longer, stays where it is.
    if (list != DKTLList::None && props.list != DKTLList::None && level == props.level)
      props.list = list;
    else if (list != props.list || (format.level && level != props.level))
      takeLevel(*range.story, list, level, props);
    // Comes after the level's indents, so that indents and alignment in the format win over them.
    dkTLParaPropsTakeFormat(props, wanted);
    // A leading in points goes before one in lines.
    if (format.lines && !format.leading) props.leading = *format.lines * lineHeightOf(*range.story, para);
  });
}

// A width above 0 is what marks fixed lines, and 0 lets them follow the frame again.
int dkTLSelectSetLinesFixed(DKTLSelection& range, bool on) {
  return change(range, [&](DKTLParaProps& props, std::uint32_t para) {
    if (on == (props.width > 0)) return;
    double width = on ? kMost : 0;
    const std::uint32_t start = dkTLParaStart(*range.story, para), end = range.story->paras[para].end;
    for (const DKTLLine& line : range.story->lines) {
      // A line belongs to the paragraph in which it begins. When switching off, the loop has
      // nothing to find and the width stays 0.
      if (!on || line.first < start || line.first >= end) continue;
      const DKTLGalley& galley = range.story->galleys[line.galley];
      // The narrowest line decides, measured from the left of its own galley: a right edge at 500,
      // pushed in by 20, in a galley that begins at 100 gives 380. It is gathered aside, so the
      // right edge is asked with the old props for each line.
      width = std::min(width, dkTLParaGetRight(galley, props) - line.push.right - galley.box.left);
    }
    props.width = width;
  });
}

int dkTLSelectIndent(DKTLSelection& range, double by) {
  if (const int error = takeDrawnBullets(range)) return error;
  return change(range, [&](DKTLParaProps& props, std::uint32_t) {
    // Items move by whole levels, so only the sign of `by` counts for them.
    if (props.list != DKTLList::None) return changeLevel(*range.story, by > 0 ? 1 : -1, props);
    // A step outwards ends when the outer of the two indents reaches the edge: with 36 and 18, a
    // step of -30 becomes -18. Both then move equally, which keeps the hang, and the stops go
    // along to keep their distance from the text.
    const double step = std::max(by, -std::min(props.start, props.first));
    props.start += step;
    props.first += step;
    for (std::size_t i = 0; props.tabs && i < props.tabs->size(); ++i) (*props.tabs)[i].at += step;
  });
}

int dkTLSelectStepLeading(DKTLSelection& range, bool more) {
  constexpr double kLeast = 1;  // points
  return change(range, [&](DKTLParaProps& props, std::uint32_t para) {
    // Without a leading of its own the paragraph starts from the usual line height.
    const double now = props.leading > 0 ? props.leading : lineHeightOf(*range.story, para);
    const bool multiple = props.leadingMode == DKTLLeading::Multiple;
    // A multiple changes by a tenth, so 12 becomes 13.2 or 10.8; other modes change by one point.
    props.leading = std::max(multiple ? now * (more ? 1.1 : 0.9) : now + (more ? 1 : -1), kLeast);
  });
}

// Without `old` a stop is added, without `now` one is taken away, with both it is moved.
// Paragraphs that don't have `old` get `now` all the same.
int dkTLSelectChangeTab(DKTLSelection& range, const DKTLTab* old, const DKTLTab* now) {
  return change(range, [&](DKTLParaProps& props, std::uint32_t) {
    std::vector<DKTLTab> tabs = props.tabs.value_or(std::vector<DKTLTab>());
    // A stop that already lies at the new place goes too, so no two share a place there.
    std::erase_if(tabs, [&](const DKTLTab& tab) { return (old && isAt(tab, old->at)) || (now && isAt(tab, now->at)); });
    if (now) tabs.push_back(*now);
    setTabs(props, std::move(tabs));
  });
}
