/*
 * Remembers how a story's lines and frames were before its first edit, and fits the frames to the
 * lines afterwards. vnkFlowBegin creates the record in story.flow, which the functions for staying
 * and going on and vnkFlowFitGalleys then use without checking for it. The number of frames noted
 * there divides the story's own, which are kept, from later ones on other pages, which can be
 * dropped.
 */
#include "corvan2/flow/state/flowtext.h"

#include <algorithm>

#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dklists.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlshow.h"
#include "global/vnkerror.h"

void vnkFlowBegin(DKTLStory& story) {
  if (dkTLCheckEditable(story)) return vnkErrorClear();  // the edit tells why
  story.freeFoot = false;
  // Later edits leave the record alone, so `first` still describes the lines before the first one.
  if (story.flow) return;
  story.flow = std::make_shared<VNKStoryFlow>();
  story.flow->galleys = story.galleys.size();
  story.flow->first = vnkFlowGetMarks(story);
}

void vnkFlowStay(DKTLStory& story) {
  // The limit is the present length: if set at 120 characters, the text moves nothing at 120 or
  // more, but does again at 119.
  story.flow->staysFrom = story.chars.size();
}

void vnkFlowGoOn(DKTLStory& story) {
  story.flow->staysFrom = SIZE_MAX;
}

bool vnkFlowStays(const DKTLStory& story) {
  return story.flow && story.chars.size() >= story.flow->staysFrom;
}

// The author's last paragraph, without any text now: nothing keeps room for it until somebody types there again.
static bool isGone(const DKTLStory& story, const DKTLLine& line) {
  return &line == &story.lines.back() && line.end - line.first <= 1 && story.paras.size() > 1 &&
         dkTLParaStart(story, static_cast<std::uint32_t>(story.paras.size() - 1)) == line.first &&
         story.chars.back().flags & DKTL_BESIDE && story.paras.back().before.letters > 0;
}

std::vector<VNKFlowMark> vnkFlowGetMarks(const DKTLStory& story) {
  std::vector<VNKFlowMark> marks;
  for (const DKTLLine& line : story.lines) {
    if (isGone(story, line)) continue;
    const bool begins = line.flags & DKTL_LINE_FIRST;
    // A label that runs past the line is cut at its end. For a line from 40 to 90, a label that
    // ends at 43 gives 3 signs, and one that ends at 95 gives 50. Lines that don't begin a
    // paragraph get 0.
    const std::uint32_t text = begins ? std::min(dkTLLabelEnd(story, dkTLParaOf(story, line.first)), line.end) : 0;
    const std::uint32_t signs = text > line.first ? text - line.first : 0;
    const DKTLExtent extent = signs > 0 ? dkTLLineGetExtent(story, line, line.first, text) : DKTLExtent{};
    marks.push_back({line.galley, line.end - line.first, line.y, static_cast<double>(line.size), line.width,
                     line.texts.empty() ? nullptr : line.texts.front(), begins, signs, extent.right - extent.left});
  }
  return marks;
}

void vnkFlowBeginAt(DKTLStory& story, std::uint32_t number, const DKTLLine& line) {
  DKTLGalley& galley = story.galleys[number];
  // Taken before `top` changes, so that all three heights move by the same distance and the frame
  // keeps its height.
  const double by = line.y - galley.top;
  galley.topSize = line.size;
  galley.top += by;
  galley.filled += by;
  galley.foot += by;
}

// Keeps the first `count` frames.
static void dropGalleys(DKTLStory& story, std::size_t count) {
  // Marks in dropped frames go to the first kept frame on the same page, or to frame 0 without
  // one. This must precede the erasing, as it reads the page of the dropped frame.
  for (DKTLMark& mark : story.marks) {
    if (mark.galley < count) continue;
    const auto end = story.galleys.begin() + static_cast<std::ptrdiff_t>(count);
    const auto same =
        std::find_if(story.galleys.begin(), end,
                     [page = story.galleys[mark.galley].page](const DKTLGalley& each) { return each.page == page; });
    mark.galley = same == end ? 0 : static_cast<std::uint32_t>(same - story.galleys.begin());
  }
  story.galleys.erase(story.galleys.begin() + static_cast<std::ptrdiff_t>(count), story.galleys.end());
}

void vnkFlowFitGalleys(DKTLStory& story) {
  const std::size_t own = story.flow->galleys;
  std::vector<bool> used(story.galleys.size());
  for (const DKTLLine& line : story.lines) {
    if (isGone(story, line)) continue;
    DKTLGalley& galley = story.galleys[line.galley];
    const double top = line.y + static_cast<double>(line.ascent), bottom = line.y + static_cast<double>(line.descent);
    const bool first = !used[line.galley];
    used[line.galley] = true;
    if (first && line.galley >= own) galley.box.top = top;
    // White above a text may have given way to it.
    if (first && line.galley < own)
      galley.box.top = std::max(story.flow->tops.try_emplace(line.galley, galley.box.top).first->second, top);
    // The first line sets the bottom anew, so that a frame can shrink after an edit. One that
    // keeps its height starts from its foot, yet still grows if a line goes lower: with a foot at
    // 100 and a line ending at 92, it ends at 92.
    if (first) galley.box.bottom = line.galley < own && dkTLGalleyKeepsHeight(galley) ? galley.foot : bottom;
    galley.box.bottom = std::min(galley.box.bottom, bottom);
  }
  // Drops unused frames from the end alone, as lines refer to frames by number. An empty one
  // before a used one stays, and so do the story's own.
  std::size_t count = story.galleys.size();
  while (count > own && !used[count - 1]) --count;
  dropGalleys(story, count);
}
