/*
 * Finds ruled frames on the pages of a strip and gives all in one, with its caption, a common
 * number, so that it can be kept together. vnkStripFindCaptions collects the first text of each
 * caption line, and vnkStripFindFrames looks these up in strip.captions while it goes through the
 * things page by page. Frames that go on from one page to the next are left without a number.
 * Places in the strip count downwards, so `from` is the upper edge.
 */
#include "corvan2/flow/tree/stripframes.h"

#include <algorithm>
#include <span>

#include "corvan2/page/basics/labels.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/readpage.h"

namespace {

bool isUpright(const VNKStripThing& thing) {
  return thing.kind == VNKStripKind::Ground && thing.right - thing.left < kVNKNodeThin;
}

bool areAsWide(const VNKStripThing& a, const VNKStripThing& b) {
  return vnkStripIsNear(a.left, b.left) && vnkStripIsNear(a.right, b.right);
}

struct Frame {
  VNKStripThing *head, *foot;  ///< its first line and its last one
  bool rows;                   ///< it is a table
};

// The frames of a page, from its first things on.
std::vector<Frame> findFrames(std::span<VNKStripThing> things) {
  // Rules and thin uprights are sorted from the top down, which lets one pass join the pieces of a
  // side, and makes the first rule of a frame its head.
  std::vector<VNKStripThing*> levels, uprights;
  for (VNKStripThing& each : things)
    if (vnkStripIsRule(each) || isUpright(each)) (vnkStripIsRule(each) ? levels : uprights).push_back(&each);
  std::ranges::stable_sort(levels, {}, &VNKStripThing::from);
  std::ranges::stable_sort(uprights, {}, &VNKStripThing::from);
  std::vector<Frame> frames;
  for (VNKStripThing* head : levels) {
    // A rule above the end of the last frame lies within that, so frames never overlap or nest.
    if (!frames.empty() && head->from < frames.back().foot->to + kVNKStripSame) continue;
    Frame frame{head, nullptr, false};
    for (const VNKStripThing* side : uprights) {
      if (!vnkStripIsNear(side->from, head->to) || side->left < head->left - kVNKStripSame ||
          side->right > head->right + kVNKStripSame)
        continue;
      double end = side->to;  // each row may have its own piece of it
      // Pieces from 10 to 30, 30 to 50 and 50 to 70 at the same left side bring the end to 70, and
      // a rule as wide as the head must begin there.
      for (const VNKStripThing* next : uprights)
        if (vnkStripIsNear(next->left, side->left) && next->from < end + kVNKStripSame) end = std::max(end, next->to);
      for (VNKStripThing* foot : levels)
        if (foot->from > head->to + kVNKNodeThin && vnkStripIsNear(foot->from, end) && areAsWide(*head, *foot))
          frame.foot = foot, frame.rows = !vnkStripIsNear(side->to, end);
    }
    if (frame.foot) frames.push_back(frame);
  }
  return frames;
}

// Gives all in a frame, and its caption, one number. False where nothing tells that its program keeps them together.
bool numberFrame(const Frame& frame, std::span<VNKStripThing> things, std::span<const std::size_t> captions,
                 bool typeset, int number) {
  constexpr double kNear = 2;  // ems
  const auto isCaption = [&](std::size_t i) {
    // The gap between caption and frame, on whichever side the caption stands; it is negative
    // where they overlap. At size 10 it must stay below 20.
    const double white =
        things[i].from > frame.foot->from ? things[i].from - frame.foot->to : frame.head->from - things[i].to;
    return white > -kVNKStripSame && white < kNear * things[i].size && (typeset || things[i].from > frame.foot->from);
  };
  const auto caption = std::ranges::find_if(captions, isCaption);
  // Without a typesetter only a frame in one piece with a caption below it is numbered.
  if (!typeset && (frame.rows || caption == captions.end())) return false;
  for (VNKStripThing& each : things)
    if ((each.from > frame.head->from - kVNKStripSame && each.to < frame.foot->to + kVNKStripSame) ||
        (caption != captions.end() && each.para >= 0 && each.para == things[*caption].para))
      each.frame = number;
  return true;
}

}  // namespace

std::unordered_set<const DKVisual*> vnkStripFindCaptions(const VNKStripPages& pages) {
  std::unordered_set<const DKVisual*> captions;
  for (const VNKStripPage& page : pages.all) {
    const std::shared_ptr<const VNKPage> read = vnkPageRead(page.page);
    // Only the text of the first word is kept, since a line of the strip is looked up by its first
    // visual.
    for (const VNKLine& line : read->lines)
      if (vnkGetCaptionLabel(vnkLineText(*read, line)) > 0) captions.insert(read->words[line.words.front()].text);
  }
  return captions;
}

void vnkStripFindFrames(VNKReadStrip& strip) {
  constexpr double kMost = 0.4;  // of a page; higher ones with text are mostly listings, which go on
  int number = 0;
  std::optional<Frame> last;  // that ends the page before
  // Expects the things of a page to stand in one run; `own` counts from the start of that run.
  for (std::size_t begin = 0, end = 0; begin < strip.things.size(); begin = end) {
    const int page = strip.items[begin].page;
    std::vector<std::size_t> own;  // captions
    for (; end < strip.things.size() && strip.items[end].page == page; ++end)
      if (strip.things[end].kind == VNKStripKind::Line &&
          strip.captions.contains(strip.items[end].node->visuals.front()))
        own.push_back(end - begin);
    const std::span<VNKStripThing> things = std::span(strip.things).subspan(begin, end - begin);
    std::vector<Frame> frames = findFrames(things);
    const auto isFirst = [&things](const Frame& frame) {
      return std::ranges::none_of(
          things, [&frame](const VNKStripThing& each) { return each.to < frame.head->from - kVNKStripSame; });
    };
    const auto isLast = [&things](const Frame& frame) {
      return std::ranges::none_of(
          things, [&frame](const VNKStripThing& each) { return each.from > frame.foot->to + kVNKStripSame; });
    };
    // What goes on from page to page may be cut anywhere.
    const bool goesOn =
        last && !frames.empty() && areAsWide(*last->head, *frames.front().head) && isFirst(frames.front());
    // The part on the page before may have its number already, so it is taken away again. That
    // number isn't given to another frame.
    const int before = goesOn ? last->head->frame : -1;
    for (VNKStripThing& each : strip.things)
      if (before >= 0 && each.frame == before) each.frame = -1;
    const auto hasText = [&things](const Frame& frame) {
      return std::ranges::any_of(things, [&frame](const VNKStripThing& each) {
        return each.kind == VNKStripKind::Line && each.from > frame.head->from && each.to < frame.foot->to;
      });
    };
    // On a page 800 high, a frame below 320 is tried in any case, and a higher one only if no line
    // of text stands in it. The part that goes on from the page before is passed over.
    for (const Frame& frame : std::span(frames).subspan(goesOn ? 1 : 0))
      if (frame.foot->to - frame.head->from < kMost * strip.pages.HeightOf(page) || !hasText(frame))
        number += numberFrame(frame, things, own, strip.typeset, number);
    // Holds pointers into strip.things, so that must not grow or shrink during the loop.
    last = frames.empty() || !isLast(frames.back()) ? std::nullopt : std::optional(frames.back());
  }
}
