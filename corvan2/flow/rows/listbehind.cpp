#include "corvan2/flow/rows/listbehind.h"

#include <algorithm>
#include <functional>
#include <optional>

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/page/basics/alike.h"
#include "dkd/edit/dkclauses.h"
#include "dkd/edit/dklabels.h"
#include "dkd/layout/dklists.h"
#include "dkd/layout/dkparachange.h"
#include "dkd/layout/dkreflow.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/visual/dkpagecontent.h"
#include "global/vnkerror.h"

static double findLeft(const DKTLStory& story, std::uint32_t para) {
  const std::uint32_t line = dkTLLineOf(story, {dkTLParaStart(story, para), false});
  return story.galleys[story.lines[line].galley].box.left;
}

VNKOpenItems::VNKOpenItems(const DKTLStory& story) : clause_(FindClause(story)), paras_(story.paras.size()) {
  constexpr std::size_t kFarthest = 40;  // paragraphs from the end of the text
  int level = INT_MAX;
  const std::size_t end = story.paras.size();
  for (std::size_t i = clause_.number.empty() ? end : end - std::min(end, kFarthest); i < end; ++i)
    numbers_ += !dkTLReadClause(story, static_cast<std::uint32_t>(i)).empty();
  for (std::size_t i = end; i-- > end - std::min(end, kFarthest) && level > 1;) {
    const DKTLParaProps& props = story.paras[i].props;
    if (props.list == DKTLList::None || props.level >= level) continue;
    level = props.level;
    if (props.list != DKTLList::Numbers) continue;
    const auto para = static_cast<std::uint32_t>(i);
    const int before = dkTLItemBefore(story, para);
    const istr second = before < 0 ? istr() : dkTLLabelGetStr(story, static_cast<std::uint32_t>(before));
    const istr label = dkTLLabelGetStr(story, para);
    if (label.empty()) continue;  // it was taken out, and nothing counts on from there
    items_.push_back({level, dkTLLabelGetNext(label, second), findLeft(story, para) + props.start, props.start,
                      dkTLParaGetSize(story, para)});
  }
}

namespace {

// The label of a paragraph, and where its text begins in the frame.
struct Start {
  istr label;
  double text = 0;
};

// A single item of one line wasn't found to be one, for nothing tells but the list before it.
Start findStart(const DKTLStory& story, std::uint32_t para) {
  constexpr std::uint16_t kWhite = DKTL_GAP | DKTL_BLANK | DKTL_TAB;
  const DKTLParaProps& props = story.paras[para].props;
  if (props.list == DKTLList::Numbers) return {dkTLLabelGetStr(story, para), props.start};
  if (props.list != DKTLList::None) return {};
  Start start{{}, props.first};
  bool white = false;
  for (std::uint32_t i = dkTLParaStart(story, para); i + 1 < story.paras[para].end; ++i) {
    const DKTLChar& c = story.chars[i];
    if (white && !(c.flags & kWhite)) return start;
    white |= (c.flags & kWhite) != 0;
    if (!white) start.label += dkTLCharGetStr(story, i);
    start.text += dkTLCharWidth(story, c);
  }
  return {};
}

// What goes on from a list is an item, though it is the only one of its text.
void makeItem(DKTLStory& story, std::uint32_t para) {
  DKTLParaProps props = story.paras[para].props;
  if (props.list != DKTLList::None) return;
  props.start = findStart(story, para).text;
  props.list = DKTLList::Numbers;
  props.level = 1;
  dkTLParaSetProps(story, para, props);
  dkTLTakeLabel(story, para);
}

int setNumber(DKTLStory& story, std::uint32_t para, istrview label) {
  const std::vector<bool> own = dkTLOwnNumbers(story, para + 1);
  const std::uint32_t at = dkTLLabelEnd(story, para);
  DKTLSelection range{&story, at, at};
  if (const int error = dkTLSetLabel(range, para, label)) return error;
  std::uint32_t end = para + 1;
  if (const int error = dkTLUpdateLabels(range, end, end, own)) return error;
  return dkTLReflow(story, dkTLParaStart(story, para), end);
}

struct Place {
  DKTLStory* story = nullptr;
  std::uint32_t para = 0;
};

// Whether a paragraph is what goes on from a text, on its own page or the next; nothing where it doesn't tell.
using Judge = std::function<std::optional<bool>(const DKTLStory& other, std::uint32_t para, bool onNextPage)>;

// The first paragraph behind a text that tells decides.
Place findBehind(const DKTLStory& story, const Judge& judge) {
  DKPage* last = story.galleys[story.lines.back().galley].page;
  const int number = dkDocFindPage(last->doc, last->ref);
  bool behind = false;
  for (int i = number; i <= number + 1 && i < dkDocGetPageCount(last->doc); ++i, behind = true) {
    DKPage* page = dkDocGetPage(last->doc, i);
    std::vector<DKTLStory*> stories;
    if (!page || !dkPageIsEditable(page) || vnkPageBeginEdit(page, stories)) return {};
    for (DKTLStory* other : stories) {
      for (std::uint32_t para = 0; behind && other != &story && para < other->paras.size(); ++para)
        if (const std::optional<bool> found = judge(*other, para, i > number))
          return *found ? Place{other, para} : Place{};
      behind |= other == &story;
    }
  }
  return {};
}

// What may go on behind "6.2": "6.3" has as many parts, "7.1" isn't meant, and "6.2.1" has one more.
std::vector<int> nextOf(std::vector<int> number, std::size_t parts) {
  if (parts > number.size() + 1) return {};
  number.resize(parts);  // a new part begins with 1
  ++number.back();
  return number;
}

}  // namespace

VNKOpenItems::Clause VNKOpenItems::FindClause(const DKTLStory& story) {
  Clause clause;
  clause.number = dkTLFindLastClause(story, clause.para);
  if (clause.number.empty()) return clause;
  clause.inFrame = story.paras[clause.para].props.first;
  clause.left = findLeft(story, clause.para) + clause.inFrame;
  clause.size = dkTLParaGetSize(story, clause.para);
  return clause;
}

// Who writes another number by hand means that one only. Return behind the number of an empty clause takes it away:
// either that was the last one, or the last one isn't what has changed.
bool VNKOpenItems::WasTyped(const DKTLStory& story, const VNKOpenItems& now) const {
  const bool emptied = dkTLParaStart(story, clause_.para) + 1 == story.paras[clause_.para].end;
  const bool lacksOther = now.numbers_ < numbers_ && now.clause_.para == clause_.para;
  return now.paras_ == paras_ && !emptied && !lacksOther &&
         std::ranges::equal(items_, now.items_, {}, &Item::next, &Item::next);
}

void VNKOpenItems::CountClausesOn(const DKTLStory& story, const Clause& old, const Clause& now,
                                  std::vector<DKTLDamage>& damage, VNKChangeStory change) {
  if (old.number.empty() || now.number.empty() || old.number == now.number) return;
  std::vector<int> anew;
  const auto goesOn = [&](const DKTLStory& other, std::uint32_t para, bool onNextPage) -> std::optional<bool> {
    const std::vector<int> number = dkTLReadClause(other, para);
    const double first = other.paras[para].props.first;
    if (number.empty() || !vnkIsAligned(dkTLParaGetSize(other, para), old.size, old.size) ||
        !(vnkIsAligned(findLeft(other, para) + first, old.left, old.size) ||
          (onNextPage && vnkIsAligned(first, old.inFrame, old.size))))
      return {};
    anew = nextOf(now.number, number.size());
    return !anew.empty() && number == nextOf(old.number, number.size());
  };
  const Place place = findBehind(story, goesOn);
  if (!place.story) return;
  const Clause last = FindClause(*place.story);
  const auto countOn = [&](DKTLStory& text) {
    const std::uint32_t at = dkTLParaStart(text, place.para);
    DKTLSelection range{&text, at, at};
    return dkTLCountClausesOn(range, place.para, anew);
  };
  std::vector<DKTLDamage> more;
  if (change(*place.story, countOn, &more)) return;
  damage.insert(damage.end(), more.begin(), more.end());
  CountClausesOn(*place.story, last, FindClause(*place.story), damage, change);
}

void VNKOpenItems::CountOn(DKTLStory& story, std::vector<DKTLDamage>& damage, VNKChangeStory change) const {
  if (items_.empty() && clause_.number.empty()) return;
  const VNKErrorGuard guard;
  const VNKOpenItems now(story);
  if (!WasTyped(story, now)) CountClausesOn(story, clause_, now.clause_, damage, change);
  for (const Item& item : items_) {
    const auto same = std::ranges::find(now.items_, item.level, &Item::level);
    if (same == now.items_.end() || same->next == item.next) continue;
    const auto isSame = [&item](double a, double b) { return vnkIsAligned(a, b, item.size); };
    // The first item that stands as the list does tells whether that goes on.
    const auto goesOn = [&](const DKTLStory& other, std::uint32_t para, bool onNextPage) -> std::optional<bool> {
      const Start start = findStart(other, para);
      if (dkTLLabelGetKind(start.label) != DKTLList::Numbers || !isSame(dkTLParaGetSize(other, para), item.size) ||
          !(isSame(findLeft(other, para) + start.text, item.text) || (onNextPage && isSame(start.text, item.inFrame))))
        return {};
      return start.label == item.next;
    };
    const Place place = findBehind(story, goesOn);
    if (!place.story) continue;
    makeItem(*place.story, place.para);  // before the edit, so that what stands behind it counts on, too
    std::vector<DKTLDamage> more;
    const auto countOn = [&](DKTLStory& text) { return setNumber(text, place.para, same->next); };
    if (change(*place.story, countOn, &more)) continue;
    damage.insert(damage.end(), more.begin(), more.end());
  }
}
