/*
 * Keeps the bars and rules of list items, and the badges drawn behind ends of lines, in step with
 * an edit of their text. The constructor must run before the edit: it notes which paragraph owns
 * which drawing, the distance between items and a copy of the characters. Follow runs after it,
 * finds the changed range by comparing that copy with the story, then stretches badges and
 * removes, copies or re-anchors the item marks. The notes are not renewed by Follow, so an object
 * serves one edit; a second call would add the copies again.
 */
#include "corvan2/flow/rows/itemparts.h"

#include <algorithm>
#include <cmath>

#include "corvan2/flow/rows/sidemoves.h"
#include "corvan2/page/basics/alike.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dkparaformat.h"
#include "dkd/layout/dkitembars.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/visual/dktreeedit.h"
#include "global/vnkerror.h"

namespace {

// Paragraph ends get one common unit, so that findChange can compare them and stop at them.
char16_t unitOf(const DKTLChar& c) {
  return c.flags & DKTL_PARA_END ? u'\n' : c.unit;
}

DKTLMark* findMark(DKTLStory& story, const DKVisual* path) {
  const auto mark = std::ranges::find(story.marks, path, &DKTLMark::path);
  return mark == story.marks.end() ? nullptr : &*mark;
}

// From its first character to the end of the line.
double widthFrom(const DKTLStory& story, std::uint32_t at) {
  const DKTLLine& line = story.lines[dkTLLineOf(story, {at, false})];
  return line.x + line.width - dkTLLineGetExtent(story, line, at, std::min(at + 1, line.end)).left;
}

// The shape must reach beyond the end of the line and be higher than the letters, which leaves out
// underlines and the like.
bool isBadge(const DKTLStory& story, const DKTLMark& mark) {
  if (mark.whole || mark.away || mark.path->kind != DKVisualKind::Path || mark.path->bbox.top < mark.place.y)
    return false;
  const DKTLLine& line = story.lines[dkTLLineOf(story, {mark.at, false})];
  return mark.path->bbox.right > line.x + line.width && mark.path->bbox.height() > static_cast<double>(line.size);
}

// Where the one above was the only item of its text, that doesn't know how far the next one stands below it.
int keepPitch(DKTLStory& story, std::uint32_t para, double pitch) {
  // The paragraph can't be the first one, as `first - 1` is the end of the one above. followItems
  // keeps to this, since an item ends before each paragraph it passes.
  const std::uint32_t first = dkTLParaStart(story, para);
  const auto baseOf = [&story](std::uint32_t at) { return story.lines[dkTLLineOf(story, {at, false})].y; };
  // With a pitch of 20 and baselines at 700 and 688, 8 are lacking and go to the space after the
  // paragraph above. Space is only added, never taken away.
  const double lacks = pitch - baseOf(first - 1) + baseOf(first);
  if (lacks < kVNKSamePlace) return 0;
  DKTLSelection above{&story, first - 1, first - 1};
  return dkTLSelectSetParaFormat(above, {.spaceAfter = story.paras[para - 1].props.spaceAfter + lacks});
}

}  // namespace

VNKItemParts::VNKItemParts(DKTLStory& story) {
  // text_ stays empty then, which makes Follow do nothing.
  if (dkTLCheckEditable(story)) {  // the edit tells it
    vnkErrorClear();
    return;
  }
  for (const DKTLMark& mark : story.marks) {
    if (dkTLIsItemBar(mark) || dkTLIsItemRule(mark)) {
      // Several drawings of one paragraph share an item, known by the paragraph's first character.
      // Each item therefore has at least one bar, which followItems relies on.
      const std::uint32_t para = dkTLParaOf(story, mark.at), first = dkTLParaStart(story, para);
      auto item = std::ranges::find(items_, first, &Item::first);
      if (item == items_.end()) item = items_.insert(item, {first, story.paras[para].end, {}});
      item->bars.push_back(mark.path);
    } else if (isBadge(story, mark)) {
      badges_.push_back({mark.path, mark.at, widthFrom(story, mark.at)});
    }
  }
  std::ranges::sort(items_, {}, &Item::first);
  const auto baseOf = [&story](std::uint32_t at) { return story.lines[dkTLLineOf(story, {at, false})].y; };
  // Only items that directly follow each other count. It runs from the last line of one to the
  // first line of the next, so wrapped lines don't widen it, and the smallest distance wins.
  for (std::size_t i = 1; i < items_.size(); ++i)
    if (items_[i - 1].end == items_[i].first)
      pitch_ = std::min(pitch_, baseOf(items_[i].first - 1) - baseOf(items_[i].first));
  if (!items_.empty() || !badges_.empty()) std::ranges::transform(story.chars, std::back_inserter(text_), unitOf);
}

// Of what begins or ends alike on both sides, whole paragraphs count as changed.
VNKItemParts::Change VNKItemParts::findChange(const DKTLStory& story) const {
  // The common end may not reach into the common beginning, hence the limit `most - first`.
  const std::size_t old = text_.size(), now = story.chars.size(), most = std::min(old, now);
  std::size_t first = 0, same = 0;
  while (first < most && text_[first] == unitOf(story.chars[first])) ++first;
  while (same < most - first && text_[old - same - 1] == unitOf(story.chars[now - same - 1])) ++same;
  const auto unitBefore = [&](std::size_t end) { return now > old ? unitOf(story.chars[end - 1]) : text_[end - 1]; };
  // With "ax" put between the paragraphs "ab" and "ac", the plain comparison finds "x", a
  // paragraph end and "a" as new. Moving the range back by one makes it the whole paragraph "ax",
  // which followItems needs to see a new item.
  while (first > 0 && text_[first - 1] != u'\n' && text_[first - 1] == unitBefore(std::max(old, now) - same))
    --first, ++same;
  return {static_cast<std::uint32_t>(first), static_cast<std::uint32_t>(old - same),
          static_cast<std::uint32_t>(now - same)};
}

// `change.first` holds for both texts, `change.end` for the old one and `change.now` for the new
// one.
int VNKItemParts::Follow(DKTLStory& story) const {
  if (text_.empty()) return 0;
  const Change change = findChange(story);
  followBadges(story, change);
  return followItems(story, change);
}

int VNKItemParts::followItems(DKTLStory& story, const Change& change) const {
  // An item is gone only if all of it, with its paragraph end, lies in the replaced range. A mere
  // insertion has an empty old range and removes none.
  const auto isGone = [&change](const Item& item) { return item.first >= change.first && item.end <= change.end; };
  for (const Item& item : items_) {
    if (!isGone(item)) continue;
    for (DKVisual* bar : item.bars) {
      DKTLMark* mark = findMark(story, bar);
      if (!mark) continue;
      DKPage* page = story.galleys[mark->galley].page;
      // The page has to note the old place while the bar is still there.
      dkTLAddDamageOf(story, page, bar);
      if (const int error = dkPageRemoveVisObject(page, bar)) return error;
      story.marks.erase(story.marks.begin() + (mark - story.marks.data()));
    }
  }
  // New ones are like the one before them.
  for (std::uint32_t para = 0; para < story.paras.size(); ++para) {
    const std::uint32_t first = dkTLParaStart(story, para);
    // Only paragraphs that lie wholly in the new range get bars, and only if a surviving item
    // ended right where the change begins.
    if (first < change.first || story.paras[para].end > change.now) continue;
    const auto like =
        std::ranges::find_if(items_, [&](const Item& item) { return !isGone(item) && item.end == change.first; });
    if (like == items_.end()) continue;
    // Without two neighbouring items there was no distance to measure, so it is taken from the bar
    // itself.
    const double pitch =
        pitch_ < HUGE_VAL ? pitch_ : DKTLItemBars(story.galleys.front().page).GetPitch(like->bars.front());
    if (const int error = keepPitch(story, para, pitch)) return error;
    for (DKVisual* bar : like->bars) {
      const DKTLMark* known = findMark(story, bar);
      if (!known) continue;
      // A copy is needed, because push_back can move the marks and leave `known` dangling.
      DKTLMark mark = *known;
      if (const int error = dkVisDuplicate(story.galleys[mark.galley].page, bar, mark.path)) return error;
      mark.at = first;
      story.marks.push_back(mark);
    }
  }
  // Bars stand below the last line, and rules above the first one.
  for (DKTLMark& mark : story.marks) {
    const bool above = dkTLIsItemRule(mark);
    if (!above && !dkTLIsItemBar(mark)) continue;
    const std::uint32_t para = dkTLParaOf(story, mark.at), first = dkTLParaStart(story, para);
    // For characters 10 to 14 with the paragraph end at 14, a bar goes to 13, the last letter. An
    // empty paragraph at 10 gives 10, so the mark never leaves its paragraph.
    mark.at = above ? first : std::max(first + 1, story.paras[para].end - 1) - 1;
  }
  return 0;
}

void VNKItemParts::followBadges(DKTLStory& story, const Change& change) const {
  for (const Badge& badge : badges_) {
    DKTLMark* mark = findMark(story, badge.ground);
    if (!mark) continue;
    // With 3 letters put in at 2, a badge at 5 goes to 8. Letters put in right at its start leave
    // it there and so widen it; if its start was deleted, it goes to where the change begins.
    const std::uint32_t at = badge.at >= change.end && badge.at > change.first ? badge.at + change.now - change.end
                                                                               : std::min(badge.at, change.first);
    // Nothing is left on the line for the badge to stand behind, so it keeps its shape.
    if (at >= story.chars.size() || story.chars[at].flags & DKTL_PARA_END) continue;
    mark->at = at;
    const double more = widthFrom(story, at) - badge.width, middle = rectCentre(badge.ground->bbox).x;
    // Differences from rounding don't touch the path. Otherwise the left half stays and the right
    // half moves by the change in width, so the ends keep their form.
    if (std::fabs(more) > 0.01)
      VNKSideMoves(story, story.galleys[mark->galley].page).Reshape(badge.ground, [=](double x) {
        return x < middle ? 0 : more;
      });
  }
}
