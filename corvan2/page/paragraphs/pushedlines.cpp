/*
 * Moves the edges of a frame's lines in the page itself, first for initials, then for what the
 * frame runs around, and keeps the former edges until the destructor puts them back. Whoever reads
 * the page meanwhile sees the moved edges, and its lines must keep their indices for that time.
 */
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

// A line moved for both an initial and a picture is saved twice, the second time with edges
// already moved; going backwards restores the oldest last.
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
  double left = 0, pushed = 0;
  // False past the last line, so a set-in line that ends the frame can still be the one below the
  // letter.
  const auto beginsAtPushed = [&](std::size_t i) {
    return i < galley.lines.size() && vnkIsSamePlace(page_.lines[galley.lines[i]].left, pushed);
  };
  for (std::size_t i = 0; i < galley.lines.size(); ++i) {
    VNKLine& line = page_.lines[galley.lines[i]];
    if (const VNKWord* own = vnkLineGetInitial(page_, line)) {
      initial = own;
      left = pushed = line.left;
      continue;
    }
    if (!initial) continue;
    const bool beside = line.base > initial->base - kVNKAligned * line.size;
    // Browsers set one line more in when the box of the letter is higher than itself.
    const bool below = !beside && pushed > left && beginsAtPushed(i) && !beginsAtPushed(i + 1);
    if ((beside || below) && line.left > left) {
      pushed = line.left;
      before_.push_back({galley.lines[i], line.left, line.right, line.textLeft});
      line.textLeft -= line.left - left;
      line.left = left;
    }
    // The first line that is not beside the letter ends its reach, moved or not.
    if (!beside) initial = nullptr;
  }
}
