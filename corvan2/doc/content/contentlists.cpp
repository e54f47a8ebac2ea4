#include "corvan2/doc/content/contentlists.h"

#include <algorithm>
#include <cmath>

#include "corvan2/doc/items/ditem.h"
#include "dkd/layout/dklists.h"
#include "global/ichartype.h"

namespace {

constexpr std::size_t kFarthest = 20;  // paragraphs between two items
constexpr std::size_t kLongest = 8;    // letters of a label
constexpr double kAligned = 2;         // points

// A paragraph that is an item, or may be one.
struct Candidate {
  std::size_t index;
  istr label;
  double left;
  bool item;
};

// The first word of a paragraph, when it could label it.
istr labelOf(const ParaInfo& para) {
  if (para.runs.empty()) return {};
  const istr& text = para.runs[0].text;
  const std::size_t end = text.find_first_of(u" \t");
  if (end == istr::npos || end > kLongest || end + 1 >= text.size() + para.runs.size() - 1) return {};
  istr label = text.substr(0, end);
  return dkTLLabelGetKind(label) == DKTLList::None ? istr() : label;
}

// A dash alone may begin what somebody says, but where one is an item others are.
bool goesOn(const Candidate& before, const Candidate& candidate) {
  if (dkTLLabelGetKind(candidate.label) == DKTLList::Bullets) return before.item && before.label == candidate.label;
  return dkTLLabelGetNext(before.label, {}) == candidate.label;
}

// How far its text stands from where its label does: 0 where lines go on below the label, as in contracts.
double hangingOf(const ParaInfo& para) {
  return para.props.list == DKTLList::None ? 0 : std::max(para.props.start - para.props.first, 0.0);
}

void makeItem(ParaInfo& para, const Candidate& candidate, std::uint8_t level, bool first, double hanging) {
  if (candidate.item) return;
  istr& text = para.runs[0].text;
  text.erase(0, std::min(text.find_first_not_of(u" \t", candidate.label.size()), text.size()));
  para.label = candidate.label;
  para.labelStyle = para.runs[0].style;
  para.firstItem = first;
  para.props.list = dkTLLabelGetKind(candidate.label);
  para.props.level = level;
  if (hanging > 0 && para.props.start <= para.props.first) para.props.start = para.props.first + hanging;
}

// A single line doesn't tell where the next one would begin.
void hangAsBefore(DItem& item, const ParaInfo& before) {
  constexpr double kOneLine = 1.6;  // of its leading
  DKTLParaProps& props = std::get<ParaInfo>(item.what).props;
  if (item.box.height() < kOneLine * props.leading)
    props.start = std::max(props.start, props.first + hangingOf(before));
}

}  // namespace

void vnkContentFindLists(VNKContent& content) {
  std::vector<Candidate> before;
  for (std::size_t i = 0; i < content.items.size(); ++i) {
    ParaInfo* para = std::get_if<ParaInfo>(&content.items[i].what);
    if (!para || para->heading > 0) continue;
    const bool item = para->props.list != DKTLList::None;
    const Candidate found{i, item ? para->label : labelOf(*para), content.items[i].box.left, item};
    if (found.label.empty()) continue;
    const auto last = std::find_if(before.rbegin(), before.rend(), [&](const Candidate& each) {
      return i - each.index <= kFarthest && std::fabs(each.left - found.left) < kAligned && goesOn(each, found);
    });
    if (last != before.rend() && !(item && last->item)) {
      ParaInfo& one = std::get<ParaInfo>(content.items[last->index].what);
      const double hanging = std::max(hangingOf(one), hangingOf(*para));
      makeItem(one, *last, std::max<std::uint8_t>(para->props.level, 1), true, hanging);
      last->item = true;
      makeItem(*para, found, one.props.level, false, hanging);
      para->firstItem = false;
    }
    if (last != before.rend()) hangAsBefore(content.items[i], std::get<ParaInfo>(content.items[last->index].what));
    before.push_back(found);
    before.back().item = para->props.list != DKTLList::None;
    if (before.size() > kFarthest) before.erase(before.begin());
  }
}
