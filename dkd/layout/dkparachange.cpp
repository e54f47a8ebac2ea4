#include "dkd/layout/dkparachange.h"

#include <algorithm>

#include "dkd/layout/dktlbefore.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlshow.h"

namespace {

// Whether all lines begin at its indents.
bool isFromLeft(const DKTLParaProps& props) {
  return props.align == DKTLAlign::Left || (props.align == DKTLAlign::Justify && props.lastLine != DKTLLastLine::Right);
}

// Moves what stands in a line's frame from this line on.
void moveDown(DKTLStory& story, std::size_t from, double by) {
  const std::uint32_t galley = story.lines[from].galley;
  for (std::size_t i = from; i < story.lines.size() && story.lines[i].galley == galley; ++i) {
    story.lines[i].y -= by;
    story.lines[i].flags |= DKTL_LINE_MOVED;
  }
}

}  // namespace

void dkTLParaSetProps(DKTLStory& story, std::uint32_t number, const DKTLParaProps& props) {
  dkTLParaTouch(story, number);
  DKTLPara& para = story.paras[number];
  const std::uint32_t start = dkTLParaStart(story, number);
  std::size_t first = dkTLLineOf(story, {start, false});
  if (story.lines[first].first < start) ++first;  // the paragraph was just parted from the one before
  std::size_t end = first;
  for (; end < story.lines.size() && story.lines[end].first < para.end; ++end) dkTLLineTouch(story, story.lines[end]);

  const bool wasFromLeft = isFromLeft(para.props);
  for (std::size_t i = first; i < end && isFromLeft(props); ++i) {
    DKTLLine& line = story.lines[i];
    const bool head = line.flags & DKTL_LINE_FIRST;
    const double indent = head ? props.first : props.start;
    if (wasFromLeft)
      line.x += indent - (head ? para.props.first : para.props.start);
    else
      line.x = story.galleys[line.galley].box.left + indent;
  }
  const auto leadingOf = [&](const DKTLParaProps& each) { return dkTLParaGetLeading(story, number, each); };
  if (const double more = leadingOf(props) - leadingOf(para.props); more != 0) {
    for (std::size_t i = std::max<std::size_t>(first, 1); i < end; ++i)
      if (story.lines[i - 1].galley == story.lines[i].galley) moveDown(story, i, more);
  }
  const double more = props.spaceAfter - para.props.spaceAfter;
  if (more != 0 && end > first && end < story.lines.size() && story.lines[end].galley == story.lines[end - 1].galley)
    moveDown(story, end, more);
  para.props = props;
}

void dkTLParaResize(DKTLStory& story, std::uint32_t number, double before) {
  DKTLPara& para = story.paras[number];
  para.resized = true;
  if (before > 0 && para.props.leadingMode == DKTLLeading::Multiple)
    para.props.leading *= dkTLParaGetSize(story, number) / before;
}
