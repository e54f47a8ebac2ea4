#include <algorithm>

#include "corvan2/flow/net/waysathome.h"
#include "corvan2/flow/state/drawnboxes.h"
#include "corvan2/flow/state/flowtext.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dkreflow.h"
#include "dkd/layout/dktlplace.h"

// The white of the box, between the sides that the text may reach without leaving its place.
static DKTLPush fillWhite(const DKTLStory& story, const Rect& white) {
  const Rect& frame = story.galleys.front().box;
  const double left = std::max(frame.left - white.left, 0.0), right = std::max(white.right - frame.right, 0.0);
  const DKTLAlign align = story.paras.front().props.align;
  if (align == DKTLAlign::Centre) return {std::min(left, right), std::min(left, right)};
  return align == DKTLAlign::Right ? DKTLPush{left, 0} : DKTLPush{0, right};
}

static double findFoot(const DKTLStory& story) {
  return dkTLLineGetBox(story.lines.back()).bottom;
}

int VNKWaysAtHome::fitInBox() {
  constexpr double kOneLine = 0.75, kLeast = 0.55;  // times the size
  if (story_.galleys.size() > 1 || vnkGalleyIsGiven(story_, story_.galleys.front()) || !story_.flow ||
      (!harm_.Any() && story_.lines.size() <= story_.flow->first.size()))
    return 0;
  std::optional<Rect> box = vnkStoryFindTiedBox(story_, others().texts);
  if (!box) return 0;
  const VNKHarm before = harm_;
  const bool flows = story_.freeFoot;
  if (flows) {  // it has grown, and has moved others
    vnkFlowStay(story_);
    if (const int error = vnkStoryBring(story_, dkTLReflowFrames)) return error;
    others_.reset();
    box = vnkStoryFindTiedBox(story_, others().texts).value_or(*box);
  }
  const std::vector<VNKFlowMark> first = story_.flow->first;
  const double size = story_.lines.front().size, pad = kVNKPad / 2 * size;
  const Rect white{box->top - pad, box->left + pad, box->bottom + pad, box->right - pad};
  const auto fill = [&](DKTLStory& story) {
    vnkStoryTakeWaysBack(story);
    if (const int error = vnkStoryWiden(story, fillWhite(story, white))) return error;
    if (const int error = vnkStoryBreakAnew(story)) return error;
    // Lines that are nearly short enough stay on one line; others get more of them, around the same middle.
    DKTLGalley& galley = story.galleys.front();
    const bool single =
        first.size() == 1 && story.paras.size() == 1 && galley.box.width() > kOneLine * vnkParaFindWidth(story, 0);
    const double ground = single ? vnkStoryFindFoot(story, first.back()) : white.bottom;
    if (!story.flow->lowest) story.flow->lowest = galley.lowest;
    galley.lowest = ground;
    if (const int error = dkTLReflowFrames(story)) return error;
    if (story.lines.size() <= first.size()) return 0;
    const double up = std::max(white.top - vnkGalleyGetCapitals(story, galley), 0.0);
    if (!single)
      if (const int error = vnkStoryRaise(story, up)) return error;
    galley.lowest = galley.box.bottom = ground;
    if (const int error = fit_.ShrinkOnly(kLeast, ground)) return error;
    galley.lowest = ground;
    const double down = single ? 0 : std::min((findFoot(story) - ground) / 2, up);
    if (down <= 0) return 0;
    dkTLGalleyNoteRaised(galley, up - down);
    return dkTLGalleyMoveDown(story, 0, down);
  };
  if (const int error = vnkStoryBring(story_, fill)) return error;
  others_.reset();
  harm_ = look();
  if (!harm_.Any() || harm_.Sum() < before.Sum()) return 0;
  if (const int error = fit_.TakeBack()) return error;
  if (flows) vnkFlowGoOn(story_);
  const int error = vnkStoryBring(story_, vnkStoryBeginAnew);
  others_.reset();
  harm_ = look();
  return error;
}
