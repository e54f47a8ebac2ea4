#include "dkd/edit/dklabels.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <optional>
#include <ranges>

#include "dkd/document/dkpage.h"
#include "dkd/edit/dkclauses.h"
#include "dkd/edit/dktledit.h"
#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontface.h"
#include "dkd/font/dkstrokes.h"
#include "dkd/layout/dkdrawnbullets.h"
#include "dkd/layout/dklists.h"
#include "dkd/layout/dkliststyles.h"
#include "dkd/layout/dkparachange.h"
#include "dkd/layout/dkreflow.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/visual/dkcolourlike.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpathgeom.h"
#include "dkd/visual/dkvispaint.h"
#include "dkd/visual/dkvisquery.h"
#include "global/vnkerror.h"

namespace {

constexpr istrview kBullet = u"\u2022", kFirstNumber = u"1.";

// Of the document's other lists, for the first item of its level in a story.
const DKListStyle* styleFor(const DKTLStory& story, std::uint32_t para) {
  return dkDocGetListStyle(story.pages.front().page->doc, story.paras[para].props.level);
}

// The label that an item should have.
istr labelFor(const DKTLStory& story, std::uint32_t para) {
  const DKTLList list = story.paras[para].props.list;
  if (list == DKTLList::None) return {};
  const istr own = dkTLLabelGetStr(story, para);
  const int before = dkTLItemBefore(story, para);
  const bool fits = dkTLLabelGetKind(own) == list || (list == DKTLList::Bullets && own == u"o");  // as offices have it
  if (before < 0 && !fits && list == DKTLList::Bullets) {
    const DKListStyle* known = styleFor(story, para);
    return known ? known->sign : istr(kBullet);
  }
  if (before < 0) return fits ? own : istr(kFirstNumber);
  const istr label = dkTLLabelGetStr(story, static_cast<std::uint32_t>(before));
  if (list == DKTLList::Bullets) return fits ? own : label;
  const int second = dkTLItemBefore(story, static_cast<std::uint32_t>(before));
  return dkTLLabelGetNext(label, second < 0 ? istr() : dkTLLabelGetStr(story, static_cast<std::uint32_t>(second)));
}

// The item whose label looks like that of a paragraph: of its list and level, the one before it first.
std::optional<std::uint32_t> findLike(const DKTLStory& story, std::uint32_t para) {
  const DKTLParaProps& props = story.paras[para].props;
  const auto isLike = [&](std::uint32_t i) {
    const DKTLParaProps& other = story.paras[i].props;
    return i != para && other.list == props.list && other.level == props.level &&
           story.chars[dkTLParaStart(story, i)].flags & DKTL_LABEL;
  };
  for (std::uint32_t i = para; i-- > 0;)
    if (isLike(i)) return i;
  for (std::uint32_t i = para + 1; i < story.paras.size(); ++i)
    if (isLike(i)) return i;
  return {};
}

const DKGState* paintedWith(const DKTLStory& story, std::uint32_t para, const DKGState& like, const DKColour& colour) {
  DKPage* page = story.homePages[story.chars[dkTLParaStart(story, para)].home];
  auto* state = dkPageGetContent(page)->pool.New<DKGState>(like);
  state->fill = dkColourConvertLike(page, state->fill, colour, colour);
  return state;
}

// The letters around a sign that was drawn may be struck through; it was not, and it has a colour of its own. All items
// whose signs look the same have one style.
DKTLChar modelForDrawn(DKTLStory& story, std::uint32_t para, const DKVisual* drawn) {
  const DKColour& colour = dkTLDrawnBulletGetColour(drawn);
  if (const std::optional<std::uint32_t> like = findLike(story, para)) {
    const DKTLChar& label = story.chars[dkTLParaStart(story, *like)];
    const DKGState* state = story.styles[label.style].gstate;
    if (!state || !colour.space || colour.isPattern() || state->fill.isPattern() || state->fill.rgb() == colour.rgb())
      return label;
  }
  DKTLChar model = story.chars[dkTLParaStart(story, para)];
  if (story.styles.size() >= 0xFFFF) return model;
  DKTLStyle style = story.styles[model.style];
  style.underline = style.strike = {};
  if (colour.space && style.gstate) style.gstate = paintedWith(story, para, *style.gstate, colour);
  model.style = static_cast<std::uint16_t>(story.styles.size());
  story.styles.push_back(style);
  return model;
}

// What a new label looks like: the number that it takes the place of, that of such an item, else the text.
DKTLChar modelFor(DKTLStory& story, std::uint32_t para) {
  const DKTLParaProps& props = story.paras[para].props;
  if (props.list == DKTLList::Numbers && dkTLLabelGetKind(dkTLLabelGetStr(story, para)) == DKTLList::Numbers)
    return story.chars[dkTLParaStart(story, para)];
  const std::optional<std::uint32_t> like = findLike(story, para);
  DKTLChar model = story.chars[dkTLParaStart(story, like.value_or(para))];
  if (like) return model;
  const DKListStyle* known = props.list == DKTLList::Bullets ? styleFor(story, para) : nullptr;
  if (!known || model.style >= story.styles.size() || story.styles.size() >= 0xFFFF) return model;
  DKTLStyle style = story.styles[model.style];
  if (known->font) {
    style.font = known->font;
    style.fontObject = known->fontObject;
    style.size *= known->size;
  }
  const DKColour colour{known->space, known->colour.data(), {}};
  if (colour.space && style.gstate) style.gstate = paintedWith(story, para, *style.gstate, colour);
  model.style = static_cast<std::uint16_t>(story.styles.size());
  story.styles.push_back(style);
  return model;
}

// Items that were copied or typed elsewhere bring their labels as text: before a tab, or before a blank, where only the
// label that the item ought to have is none of its words.
bool hasTypedLabel(const DKTLStory& story, std::uint32_t para) {
  const std::uint32_t start = dkTLParaStart(story, para);
  if (story.paras[para].props.list == DKTLList::None || story.chars[start].flags & DKTL_LABEL) return false;
  std::uint32_t end = start;
  while (!(story.chars[end].flags & (DKTL_TAB | DKTL_BLANK | DKTL_PARA_END))) ++end;
  const istr label = dkTLGetStr(story, start, end);
  if (dkTLLabelGetKind(label) == DKTLList::None || story.chars[end].flags & DKTL_PARA_END) return false;
  return story.chars[end].flags & DKTL_TAB || label == labelFor(story, para);
}

// Signs of an icon font, such as ticks, are no characters that anybody could type: a new item gets those of another
// one.
bool copyLabel(const DKTLStory& story, std::uint32_t para, istrview label, std::vector<DKTLChar>& made) {
  const std::optional<std::uint32_t> like = findLike(story, para);
  if (!like || dkTLLabelGetStr(story, *like) != label) return false;
  const auto from = story.chars.begin();
  made.assign(from + dkTLParaStart(story, *like), from + dkTLLabelEnd(story, *like));
  for (DKTLChar& c : made) c.flags |= DKTL_TYPED;
  return true;
}

// A letter that would be much smaller or larger than the sign that was drawn gets as high as that, and stands there.
void fitDrawn(DKTLStory& story, std::uint32_t para, const DKVisual* drawn, std::vector<DKTLChar>& label) {
  constexpr double kLeast = 0.5, kMost = 2;  // times as large
  constexpr double kSame = 0.25;             // less is hardly seen, and larger letters make their lines higher
  constexpr double kSameOutline = 0.05;      // of boxes to tick it is
  const DKTLChar& sign = label.front();
  DKTLStyle style = story.styles[sign.style];
  const DKFontGlyph glyph = style.font ? style.font->Glyph(sign.code, sign.length) : DKFontGlyph();
  const double em = std::abs(style.size) * std::hypot(style.shape.c, style.shape.d);
  DKMatrix upright;
  const DKTLLine& line = story.lines[dkTLLineOf(story, {dkTLParaStart(story, para), false})];
  if (!glyph.face || em == 0 || !calcInverseMatrix(upright, story.galleys[line.galley].turn) ||
      story.styles.size() >= 0xFFFF)
    return;
  double bottom = HUGE_VAL, top = -HUGE_VAL;
  for (const Point& each : glyph.face->Outline(glyph.glyph).points)
    bottom = std::min(bottom, each.y), top = std::max(top, each.y);
  const auto* path = drawn->kind == DKVisualKind::Path ? static_cast<const DKPathObject*>(drawn) : nullptr;
  // The corners of an outline reach farther than anybody sees.
  const Rect box = dkRectTransform(path && !path->fill ? dkPathGetBounds(path->path) : drawn->bbox, upright);
  const double larger = box.height() / ((top - bottom) * em), same = path && !path->fill ? kSameOutline : kSame;
  if (!(larger > kLeast && larger < kMost) || std::fabs(larger - 1) < same) return;
  style.size *= larger;
  style.rise +=
      ((box.top + box.bottom) / 2 - line.y - larger * em * (top + bottom) / 2) / em * std::abs(style.size) / larger;
  label.front().style = static_cast<std::uint16_t>(story.styles.size());
  label.front().advance *= static_cast<float>(larger);
  story.styles.push_back(style);
}

// The lines of rings that browsers draw are thicker than those of letters, which get a line around them then.
void thickenRing(DKTLStory& story, std::uint32_t para, const DKVisual* drawn, DKTLChar& sign) {
  constexpr double kLeast = 0.1;  // points
  const auto* path = drawn->kind == DKVisualKind::Path ? static_cast<const DKPathObject*>(drawn) : nullptr;
  DKTLStyle style = story.styles[sign.style];
  if (!path || path->fill || !style.font || !style.gstate || style.mode != 0 || story.styles.size() >= 0xFFFF) return;
  const DKFontGlyph glyph = style.font->Glyph(sign.code, sign.length);
  if (!glyph.face) return;
  const DKGlyphOutline& outline = glyph.face->Outline(glyph.glyph);
  double bottom = HUGE_VAL, top = -HUGE_VAL;
  for (const Point& each : outline.points) bottom = std::min(bottom, each.y), top = std::max(top, each.y);
  const std::vector<DKStroke> sides = dkOutlineFindStrokes(outline, (bottom + top) / 2);
  const double em = std::abs(style.size) * std::hypot(style.shape.c, style.shape.d);
  const double wanted = dkVisGetLineWidth(path);
  const double more = sides.size() == 2 ? wanted - sides.front().width() * em : 0;
  if (more < kLeast) return;
  DKPage* page = story.homePages[story.chars[dkTLParaStart(story, para)].home];
  auto* state = dkPageGetContent(page)->pool.New<DKGState>(*style.gstate);
  state->stroke = dkPageCopyColour(page, state->fill);
  state->lineWidth = more;
  style.gstate = state;
  style.pen = {};
  style.mode = 2;
  sign.style = static_cast<std::uint16_t>(story.styles.size());
  story.styles.push_back(style);
}

int setLabel(DKTLSelection& range, std::uint32_t para, istrview label, const DKVisual* drawn = nullptr) {
  DKTLStory& story = *range.story;
  const std::uint32_t start = dkTLParaStart(story, para), end = dkTLLabelEnd(story, para);
  std::vector<DKTLChar> made;
  if (!label.empty()) {
    const DKTLChar model = drawn ? modelForDrawn(story, para, drawn) : modelFor(story, para);
    if (const int error = dkTLMakeChars(story, start, model, istr(label) + u"\t", made)) {
      if (error != VNK_NOT_AVAILABLE || !copyLabel(story, para, label, made)) return error;
      vnkErrorClear();
    }
    if (drawn && !made.empty()) {
      fitDrawn(story, para, drawn, made);
      thickenRing(story, para, drawn, made.front());
    }
    for (DKTLChar& c : made) {
      c.home = story.chars[end].home;  // the model may stand on another page
      c.flags |= DKTL_LABEL;
      c.flags &= static_cast<std::uint16_t>(~DKTL_MAY_END);
    }
  }
  dkTLReplaceChars(range, start, end, made);
  return 0;
}

// In many lists the numbers end below each other: an item begins where another one does whose number is as long, and
// moves out when it has no room.
void fitIndent(DKTLStory& story, std::uint32_t para) {
  constexpr double kRoom = 0.3;  // ems between the number and its text
  DKTLParaProps props = story.paras[para].props;
  if (props.list != DKTLList::Numbers) return;
  const std::size_t length = dkTLLabelGetStr(story, para).size();
  double needed = 0;
  for (std::uint32_t i = dkTLParaStart(story, para); i + 1 < dkTLLabelEnd(story, para); ++i) {
    const DKTLStyle& style = story.styles[story.chars[i].style];
    if (needed == 0) needed = kRoom * std::abs(style.size) * std::hypot(style.shape.c, style.shape.d);
    needed += dkTLCharWidth(story, story.chars[i]);
  }
  const auto like = std::find_if(story.paras.begin(), story.paras.end(), [&](const DKTLPara& other) {
    const auto i = static_cast<std::uint32_t>(&other - story.paras.data());
    return i != para && other.props.list == props.list && other.props.level == props.level &&
           dkTLLabelGetStr(story, i).size() == length;
  });
  if (like != story.paras.end())  // perhaps in a frame that begins elsewhere
    props.first = props.start + like->props.first - like->props.start;
  else
    props.first = std::max(std::min(props.first, props.start - needed), 0.0);
  if (props != story.paras[para].props) dkTLParaSetProps(story, para, props);
}

// The white that a letter has before what is seen of it.
double whiteBefore(const DKTLStory& story, const DKTLChar& sign) {
  const DKTLStyle& style = story.styles[sign.style];
  const DKFontGlyph glyph = style.font ? style.font->Glyph(sign.code, sign.length) : DKFontGlyph();
  if (!glyph.face) return 0;
  const std::vector<Point>& points = glyph.face->Outline(glyph.glyph).points;
  return points.empty() ? 0 : std::ranges::min(points, {}, &Point::x).x * std::abs(style.size) * style.shape.a;
}

}  // namespace

bool dkTLHasDrawnBullets(const DKTLSelection& range) {
  const DKTLStory& story = *range.story;
  const std::uint32_t begin = dkTLParaOf(story, range.begin());
  const std::uint32_t end = dkTLParaOf(story, range.empty() ? range.begin() : range.end() - 1);
  const auto isWithin = [&](const DKTLDrawnBullet& each) { return each.para >= begin && each.para <= end; };
  return std::ranges::count_if(dkTLFindDrawnBullets(story), isWithin) == end - begin + 1;
}

int dkTLTakeDrawnBullets(DKTLSelection& range, bool joins) {
  DKTLStory& story = *range.story;
  const std::vector<DKTLDrawnBullet> drawn = dkTLFindDrawnBullets(story);
  const std::uint32_t para = dkTLParaOf(story, range.begin()), end = dkTLParaOf(story, range.end());
  const std::uint32_t begin = joins && para > 0 ? para - 1 : para;
  auto first = std::ranges::find_if(drawn, [begin](const DKTLDrawnBullet& each) { return each.para >= begin; });
  if (first == drawn.end() || first->para > end) return 0;
  auto last = first;  // other lists stay as they are
  while (first != drawn.begin() && std::prev(first)->para + 1 == first->para) --first;
  while (std::next(last) != drawn.end() && (std::next(last)->para == last->para + 1 || std::next(last)->para <= end))
    ++last;
  for (const DKTLDrawnBullet& each : std::ranges::subrange(first, std::next(last))) {
    const DKTLParaProps before = story.paras[each.para].props;
    DKTLParaProps props = before;
    dkTLTakeDrawnBullet(each, props);
    dkTLParaSetProps(story, each.para, props);
    if (const int error = setLabel(range, each.para, each.sign, each.drawn)) {
      if (error != VNK_NOT_AVAILABLE) return error;
      vnkErrorClear();  // no font has such a box: they stay drawn
      dkTLParaSetProps(story, each.para, before);
      return 0;
    }
    props = story.paras[each.para].props;
    props.first -= whiteBefore(story, story.chars[dkTLParaStart(story, each.para)]);
    dkTLParaSetProps(story, each.para, props);
    const DKTLLine& line = story.lines[dkTLLineOf(story, {dkTLParaStart(story, each.para), false})];
    DKPage* page = story.galleys[line.galley].page;
    dkTLAddDamage(story, page, each.drawn->bbox);
    dkTLDrawnBulletHide(page, each.drawn);
  }
  return dkTLReflow(story, dkTLParaStart(story, first->para), last->para + 1);
}

int dkTLSetLabel(DKTLSelection& range, std::uint32_t para, istrview label) {
  return setLabel(range, para, label);
}

std::vector<bool> dkTLOwnNumbers(const DKTLStory& story, std::uint32_t first) {
  std::vector<bool> own;
  for (auto i = static_cast<std::uint32_t>(story.paras.size()); i-- > first;)
    own.push_back(story.paras[i].props.list == DKTLList::Numbers && labelFor(story, i) != dkTLLabelGetStr(story, i));
  return own;
}

int dkTLUpdateLabels(DKTLSelection& range, std::uint32_t first, std::uint32_t& end, const std::vector<bool>& own) {
  DKTLStory& story = *range.story;
  const bool any = std::any_of(story.paras.begin(), story.paras.end(),
                               [](const DKTLPara& para) { return para.props.list != DKTLList::None; });
  std::vector<bool> changed(story.paras.size());
  const std::uint32_t given = end;
  for (std::uint32_t i = first; i < story.paras.size() && (any || i < given); ++i) {
    if (i >= given && story.paras[i].props.list == DKTLList::None) continue;
    const std::size_t behind = story.paras.size() - 1 - i;
    if (i >= given && behind < own.size() && own[behind]) continue;
    // Behind these paragraphs only those that count on from a changed one: others are as somebody wanted them.
    const int before = i < given ? 0 : dkTLItemBefore(story, i);
    const auto number = static_cast<std::uint32_t>(before);
    if (i >= given && (before < 0 || (number >= given && !changed[number]))) continue;
    if (hasTypedLabel(story, i)) dkTLTakeLabel(story, i);
    const istr label = labelFor(story, i), old = dkTLLabelGetStr(story, i);
    if (label == old) continue;
    if (const int error = setLabel(range, i, label)) return error;
    fitIndent(story, i);
    changed[i] = true;
    end = std::max(end, i + 1);
    if (const int error = dkTLFollowNumber(range, i, old, end)) return error;
  }
  return 0;
}

DKTLFirstNumber::DKTLFirstNumber(const DKTLSelection& going) {
  const DKTLStory& story = *going.story;
  const std::uint32_t last = dkTLParaOf(story, going.end());
  std::uint32_t first = dkTLParaOf(story, going.begin()) + 1;
  while (first <= last && story.paras[first].props.list != DKTLList::Numbers) ++first;
  if (first > last || dkTLItemBefore(story, first) >= 0) return;
  for (std::uint32_t next = last + 1; next < story.paras.size(); ++next) {
    const DKTLParaProps &props = story.paras[next].props, &its = story.paras[first].props;
    if (props.list != its.list || props.level != its.level) continue;
    const int before = dkTLItemBefore(story, next);
    if (before < static_cast<int>(first) || labelFor(story, next) != dkTLLabelGetStr(story, next)) return;
    label_ = dkTLLabelGetStr(story, first);
    behind_ = story.paras.size() - next;
    return;
  }
}

int DKTLFirstNumber::Give(DKTLSelection& range, std::uint32_t& end, const std::vector<bool>& own) const {
  if (label_.empty()) return 0;
  const auto para = static_cast<std::uint32_t>(range.story->paras.size() - behind_);
  if (dkTLItemBefore(*range.story, para) >= 0) return 0;  // it counts on from there
  const istr old = dkTLLabelGetStr(*range.story, para);
  if (const int error = setLabel(range, para, label_)) return error;
  std::uint32_t changed = para + 1;
  if (const int error = dkTLFollowNumber(range, para, old, changed)) return error;
  std::uint32_t next = para + 1;
  if (const int error = dkTLUpdateLabels(range, next, next, own)) return error;
  end = std::max({end, changed, next});
  return 0;
}

bool dkTLIsBehindLabel(const DKTLSelection& at) {
  const std::uint32_t para = dkTLParaOf(*at.story, at.last);
  return at.story->paras[para].props.list != DKTLList::None && at.last == dkTLLabelEnd(*at.story, para);
}

bool dkTLIsEmptyItem(const DKTLSelection& at) {
  if (!dkTLIsBehindLabel(at)) return false;
  std::uint32_t end = at.last;  // Return before the blank that ends a text leaves that in the new item
  while (end < dkTLStoryEnd(*at.story) && at.story->chars[end].flags & (DKTL_BLANK | DKTL_GAP)) ++end;
  return (at.story->chars[end].flags & DKTL_PARA_END) != 0;
}
