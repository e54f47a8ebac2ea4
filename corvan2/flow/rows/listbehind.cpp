#include "corvan2/flow/rows/listbehind.h"

#include <algorithm>
#include <cmath>

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/page/basics/alike.h"
#include "dkd/document/dkdocpages.h"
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

VNKOpenItems::VNKOpenItems(const DKTLStory& story) {
  constexpr std::size_t kFarthest = 40;  // paragraphs from the end of the text
  int level = INT_MAX;
  const std::size_t end = story.paras.size();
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

int setNumber(DKTLStory& story, std::uint32_t para, istrview label) {
  DKTLParaProps props = story.paras[para].props;
  if (props.list == DKTLList::None) {
    props.start = findStart(story, para).text;
    props.list = DKTLList::Numbers;
    props.level = 1;
    dkTLParaSetProps(story, para, props);
    dkTLTakeLabel(story, para);
  }
  const std::vector<bool> own = dkTLOwnNumbers(story, para + 1);
  const std::uint32_t at = dkTLLabelEnd(story, para);
  DKTLSelection range{&story, at, at};
  if (const int error = dkTLSetLabel(range, para, label)) return error;
  std::uint32_t end = para + 1;
  if (const int error = dkTLUpdateLabels(range, end, end, own)) return error;
  return dkTLReflow(story, dkTLParaStart(story, para), end);
}

}  // namespace

// The first item that stands as the list does tells whether that goes on.
VNKOpenItems::Place VNKOpenItems::FindNext(const DKTLStory& story, const Item& item) {
  const auto isSame = [&item](double a, double b) { return vnkIsAligned(a, b, item.size); };
  DKPage* last = story.galleys[story.lines.back().galley].page;
  const int number = dkDocFindPage(last->doc, last->ref);
  int i = number;
  const auto standsAlike = [&](const DKTLStory& other, std::uint32_t para, const Start& start) {
    return dkTLLabelGetKind(start.label) == DKTLList::Numbers && isSame(dkTLParaGetSize(other, para), item.size) &&
           (isSame(findLeft(other, para) + start.text, item.text) || (i > number && isSame(start.text, item.inFrame)));
  };
  bool behind = false;
  for (; i <= number + 1 && i < dkDocGetPageCount(last->doc); ++i, behind = true) {
    DKPage* page = dkDocGetPage(last->doc, i);
    std::vector<DKTLStory*> stories;
    if (!page || !dkPageIsEditable(page) || vnkPageBeginEdit(page, stories)) return {};
    for (DKTLStory* other : stories) {
      for (std::uint32_t para = 0; behind && other != &story && para < other->paras.size(); ++para) {
        const Start start = findStart(*other, para);
        if (standsAlike(*other, para, start)) return start.label == item.next ? Place{other, para} : Place{};
      }
      behind |= other == &story;
    }
  }
  return {};
}

void VNKOpenItems::CountOn(DKTLStory& story, std::vector<DKTLDamage>& damage, VNKChangeStory change) const {
  if (items_.empty()) return;
  const VNKErrorGuard guard;
  const VNKOpenItems now(story);
  for (const Item& item : items_) {
    const auto same = std::ranges::find(now.items_, item.level, &Item::level);
    if (same == now.items_.end() || same->next == item.next) continue;
    const Place place = FindNext(story, item);
    if (!place.story) continue;
    std::vector<DKTLDamage> more;
    change(
        *place.story, [&](DKTLStory& text) { return setNumber(text, place.para, same->next); }, &more);
    damage.insert(damage.end(), more.begin(), more.end());
  }
}
