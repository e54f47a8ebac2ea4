#include "corvan2/page/paragraphs/pushedlines.h"

#include <ranges>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/lines/linefacts.h"
#include "dkd/layout/dkrunaround.h"

VNKUnpushed::VNKUnpushed(VNKPage& page, const VNKGalley& galley) : page_(page) {
  unpushFromInitials(galley);
  if (galley.around.empty()) return;
  DKTLGalley frame;
  frame.box = galley.box;
  frame.around = galley.around;
  for (const std::uint32_t i : galley.lines) {
    VNKLine& line = page.lines[i];
    const DKTLPush push = dkTLGalleyGetPush(frame, line.base, line.size);
    before_.push_back({i, line.left, line.right, line.textLeft});
    line.left -= push.left;
    line.textLeft -= push.left;
    line.right += push.right;
  }
}

VNKUnpushed::~VNKUnpushed() {
  for (const Before& each : std::views::reverse(before_)) {
    VNKLine& line = page_.lines[each.line];
    line.left = each.left;
    line.right = each.right;
    line.textLeft = each.textLeft;
  }
}

void VNKUnpushed::unpushFromInitials(const VNKGalley& galley) {
  const VNKWord* initial = nullptr;
  double left = 0;
  for (const std::uint32_t i : galley.lines) {
    VNKLine& line = page_.lines[i];
    if (const VNKWord* own = vnkLineGetInitial(page_, line)) {
      initial = own;
      left = line.left;
    } else if (initial && line.base > initial->base - kVNKAligned * line.size && line.left > left) {
      before_.push_back({i, line.left, line.right, line.textLeft});
      line.textLeft -= line.left - left;
      line.left = left;
    }
  }
}
