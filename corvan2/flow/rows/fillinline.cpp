/*
 * Shifts the near end of an empty form field, and of the rule drawn under it, when the text beside
 * them changes its width. Find measures the page before the edit: the gap, the width that fits
 * without a move, and the farthest move allowed. MakeRoom runs after the edit and compares the
 * text with those first values, so it can be called again and takes a move back when the text
 * shrinks. The field and the rule are held as plain pointers and have to outlive the object.
 */
#include "corvan2/flow/rows/fillinline.h"

#include <algorithm>
#include <cmath>

#include "corvan2/flow/rows/sharedtable.h"
#include "corvan2/flow/rows/sidemoves.h"
#include "corvan2/flow/state/pagekinds.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/rules.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkfield.h"
#include "dkd/form/dkfieldlook.h"
#include "dkd/layout/dktlmarks.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/object/dknames.h"
#include "global/ichartype.h"

namespace {

constexpr double kApart = 0.3;  // ems between a text and the line

// Of the only paragraph of a text, or of a line of several, without the blanks that some programs have behind it.
double widthOf(const DKTLStory& story, std::size_t number) {
  // An edit can break this one paragraph into several lines, so the sum over a single line would
  // be too small.
  if (story.paras.size() == 1) return vnkStoryGetNeeds(story).most;
  double width = 0, reached = 0;
  for (std::uint32_t i = story.lines[number].first; i < story.lines[number].end; ++i) {
    const DKTLChar& c = story.chars[i];
    if (c.flags & DKTL_PARA_END) break;
    width += dkTLCharWidth(story, c);
    // Blanks count only once something visible follows: letters of 5 and 5 with a blank of 3
    // behind them give 10, with the blank between them 13.
    if (!(c.flags & (DKTL_GAP | DKTL_BLANK))) reached = width;
  }
  return reached;
}

// What an arrow behind the label takes: it goes where the label ends.
double widthOfSign(const DKTLStory& story, const DKTLLine& line, double width) {
  double most = 0;
  for (const DKTLMark& mark : story.marks)
    if (mark.path->kind == DKVisualKind::Text && mark.at >= line.first && mark.at < line.end)
      most = std::max(most, dkTLMarkGetInk(mark.path).right - line.x - width);
  // A label that ends at 100 with an arrow inked up to 108 gives 8. Starting at 0 keeps ink that
  // ends earlier from narrowing the label.
  return most;
}

istr textOf(const DKTLStory& story, std::size_t para) {
  istr text = dkTLGetStr(story, dkTLParaStart(story, static_cast<std::uint32_t>(para)), story.paras[para].end);
  while (!text.empty() && vnkIsSpace(char32_t{text.back()})) text.pop_back();
  // The first label and the later text are both trimmed here, so blanks at the end don't count
  // when isWrittenOn compares them.
  return text;
}

bool isRule(const VNKDrawn& drawn) {
  return drawn.box.height() < kVNKRuleThin && drawn.visual->kind == DKVisualKind::Path;
}

}  // namespace

// `number` serves as index of the line and of its paragraph, so both must run in step. A field is
// looked for first; without one, a rule alone will do if it passes stricter tests.
std::optional<VNKFillInLine> VNKFillInLine::Find(const DKTLStory& story, std::size_t number,
                                                 const std::vector<VNKDrawn>& drawn, const std::vector<Rect>& texts) {
  const DKTLLine& line = story.lines[number];
  const DKTLGalley& galley = story.galleys.front();
  const DKTLAlign align = story.paras[number].props.align;
  // Only one side is ever moved, but a centred line grows towards both.
  if (align == DKTLAlign::Centre) return {};
  VNKFillInLine found;
  const double width = widthOf(story, number);
  found.line_ = number;
  found.lines_ = story.lines.size();
  found.label_ = textOf(story, number);
  found.size_ = line.size;
  found.before_ = align == DKTLAlign::Right;
  const double sign = found.before_ ? 0 : widthOfSign(story, line, width);
  found.text_ = {line.y + found.size_, line.x, line.y, line.x + width + sign};
  Rect field;
  const bool hasField = found.findField(story, field);
  if (!hasField && vnkPageIsForm(galley.page)) return {};  // its other lines are sides of cells
  const Rect rule = found.findRule(drawn, hasField ? &field : nullptr);
  const auto isOn = [&](const Rect& text) {
    return rectOverlapX(text, rule) && text.top > rule.top && text.bottom < rule.top + found.size_ / 2;
  };
  // `texts` lacks the label, so one other text on the rule is still accepted, and a second one
  // rules it out.
  if (!hasField && (!found.rule_ || std::ranges::count_if(texts, isOn) > 1)) return {};  // or it runs below a row
  if (!hasField) field = rule;
  // Where field and rule begin at different places, the nearer one decides. Without a rule its box
  // is empty and must not be measured.
  const double white = found.rule_ ? std::min(found.whiteTo(field), found.whiteTo(rule)) : found.whiteTo(field);
  found.most_ = field.width() / 2;
  found.limit(drawn, texts);
  found.frame_ = found.before_ ? galley.box.left : galley.box.right;
  // At size 10 and a gap of 8, the text may grow by 8 - 3 = 5 before anything moves. A gap below 3
  // adds nothing.
  found.fits_ = width + std::max(white - kApart * found.size_, 0.0);
  return found.most_ > 0 ? std::optional(found) : std::nullopt;
}

// At size 10 the near edge may lie from 5 inside the text to 15 away from it, and the box must be
// wider than 60.
bool VNKFillInLine::isBeside(const Rect& box) const {
  constexpr double kOver = 0.5, kNear = 1.5, kLeast = 6;  // ems
  return whiteTo(box) > -kOver * size_ && whiteTo(box) < kNear * size_ && box.width() > kLeast * size_;
}

// `field` is written for each annotation tried, so it means something only when the result is
// true.
bool VNKFillInLine::findField(const DKTLStory& story, Rect& field) {
  constexpr double kHighest = 3;  // ems
  DKPage* page = story.galleys.front().page;
  for (int i = 0; i < dkPageGetAnnotCount(page); ++i) {
    DKDict* annot = dkPageGetAnnot(page, i);
    if (!annot || dkAcroFormGetKind(annot) != DKFieldKind::Text || !dkAnnotGetRect(annot, field) || !isBeside(field) ||
        field.bottom > middle() || field.top < middle() || field.height() > kHighest * size_)
      continue;
    const auto isFilled = [](const istr& value) { return !value.empty(); };
    // The first field that fits ends the search. If it has a value, field_ stays null and the
    // result is false.
    if (std::ranges::none_of(dkFieldGetValues(annot, DKN.V), isFilled)) field_ = annot;
    return field_;
  }
  return false;
}

// Without a field the line begins by itself: what touches others is the side of a cell.
Rect VNKFillInLine::findRule(const std::vector<VNKDrawn>& drawn, const Rect* field) {
  constexpr double kLowest = 0.6, kHighest = 0.1;  // ems from the baseline
  Rect found;
  for (const VNKDrawn& each : drawn) {
    const Rect& box = each.box;
    if (!isRule(each) || !isBeside(box)) continue;
    const double up = rectCentre(box).y - text_.bottom;
    const Rect around{box.top + kVNKNear, box.left - kVNKNear, box.bottom - kVNKNear, box.right + kVNKNear};
    const auto touches = [&](const VNKDrawn& other) {
      return other.visual != each.visual && rectOverlap(other.box, around) && !rectInside(box, other.box);
    };
    // With a field, the rule has to lie within half an em of its lower edge. Without one, at size
    // 10, its centre lies between 6 below the baseline and 1 above it. Of several matches the last
    // one wins.
    if (field ? std::fabs(box.bottom - field->bottom) < size_ / 2
              : up > -kLowest * size_ && up < kHighest * size_ && std::ranges::none_of(drawn, touches))
      rule_ = static_cast<DKPathObject*>(each.visual), found = box;
  }
  return found;
}

// By the next side of a cell, and by what is written there.
void VNKFillInLine::limit(const std::vector<VNKDrawn>& drawn, const std::vector<Rect>& texts) {
  // Boxes count only if they cross the height a quarter em above the baseline and begin beyond the
  // text. A side 40 away at size 10 limits the move to 37.
  const auto endBefore = [this](const Rect& box) {
    if (box.bottom < middle() && box.top > middle() && whiteTo(box) > 0)
      most_ = std::min(most_, whiteTo(box) - kApart * size_);
  };
  for (const VNKDrawn& each : drawn)
    if (each.box.height() > kVNKRuleThin) endBefore(each.box);
  std::ranges::for_each(texts, endBefore);
}

// For the label "Name", "Name Ada" counts as written on the line, but "Names" and "Name of" count
// as a longer label. After a colon, whatever follows counts.
bool VNKFillInLine::isWrittenOn(const DKTLStory& story) const {
  const istr text = textOf(story, line_);
  if (field_ || text.size() <= label_.size() || !text.starts_with(label_)) return false;
  const std::size_t first = text.find_first_not_of(u" \u00A0", label_.size());
  return label_.ends_with(u':') || (first > label_.size() && !vnkIsLower(char32_t{text[first]})) ||
         text.find(u'@', first) != istr::npos;
}

// Gives 0 or an error code. It does nothing once paragraphs were added or removed, or once a line
// of several has wrapped, since line_ would then no longer point at the label.
int VNKFillInLine::MakeRoom(DKTLStory& story) {
  if (lines_ != story.paras.size() || (lines_ > 1 && lines_ != story.lines.size())) return 0;
  // `by` is the difference to what has moved already. With fits_ 65 and a width of 72 the end
  // moves by 7; at 75 by 3 more. Beyond most_ `wanted` is 0, and the end returns to its first
  // place.
  const double width = widthOf(story, line_), needed = isWrittenOn(story) ? 0 : std::max(width - fits_, 0.0),
               wanted = needed > most_ ? 0 : needed, by = wanted - moved_;
  if (by == 0) return 0;
  DKPage* page = story.galleys.front().page;
  if (rule_) {
    VNKSideMoves moves(story, page);
    const double half = rectCentre(rule_->bbox).x;
    // Points on the far half get 0, so that end stays and the rule is stretched or shortened, not
    // shifted.
    moves.Reshape(rule_, [=, this](double x) { return (x < half) == before_ ? 0 : before_ ? -by : by; });
  }
  moved_ = wanted;
  if (field_) {
    Rect field;
    if (!dkAnnotGetRect(field_, field)) return 0;
    // The old place has to be marked for redrawing before the rectangle changes.
    dkTLAddDamage(story, page, field, true);
    (before_ ? field.right : field.left) += before_ ? -by : by;
    dkAnnotSetRect(field_, field);
    if (const int error = dkAcroFormUpdateAppearanceStream(page->doc, field_)) return error;
  }
  if (lines_ > 1) return 0;
  Rect frame = story.galleys.front().box;
  const double needs = width + kVNKNear;
  if (before_) {
    // The frame grows away from the fixed right edge and never gets narrower than at first; with
    // nothing moved it gets its first edge back.
    frame.left = wanted > 0 ? std::min(frame_, frame.right - needs) : frame_;
    return vnkStoryFitTo(story, VNKSide::Right, frame);
  }
  const double indent = story.lines.front().x - frame.left;
  frame.right = wanted > 0 ? std::max(frame_, frame.left + indent + needs) : frame_;
  return vnkStoryFitTo(story, VNKSide::Left, frame);
}
