/*
 * Splits blocks made mostly of images wherever a line of text stands below an image with nothing
 * drawn beside it. Each column's list of blocks is built anew: a block that is not split passes
 * through, and one that is becomes the upper picture, the line as a text block, and what was
 * lower. All boxes are first turned upright, so that they compare with the base lines of the text.
 */
#include "corvan2/page/columns/captionsbetween.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "dkd/visual/dkvisual.h"

namespace {

class PictureParter {
 public:
  PictureParter(VNKPage& page, const DKMatrix& upright) : page_(page), upright_(upright) {}

  void Run() {
    for (VNKColumn& column : page_.columns) {
      std::vector<std::uint32_t> blocks;
      for (const std::uint32_t number : column.blocks) part(number, blocks);
      column.blocks = std::move(blocks);
    }
  }

 private:
  const VNKLine& line(std::uint32_t i) const { return page_.lines[i]; }

  Rect boxOf(const DKVisual* visual) const {
    Rect box;
    return vnkGetSeenBox(page_.page, visual, box) ? dkRectTransform(box, upright_) : Rect();
  }

  // Charts are drawn, and have labels anywhere.
  bool isOfImages(const VNKBlock& block) const {
    // Areas are summed as seen on the page, and exactly half is not enough: images of 5000 in a
    // block of 10000 leave it whole, 5001 let it be split.
    double images = 0;
    for (const DKVisual* visual : block.drawn)
      if (visual->kind == DKVisualKind::Image) images += rectArea(boxOf(visual));
    constexpr double kMost = 0.5;
    return images > kMost * rectArea(block.box);
  }

  // The lowest line with images above and below it, and none beside it.
  std::optional<std::uint32_t> findBetween(const VNKBlock& block) const {
    std::optional<std::uint32_t> found;
    for (const std::uint32_t i : block.lines) {
      constexpr double kLow = 0.2, kHigh = 0.5;  // of its size: letters may touch an image
      // A line of size 10 with its base at 100 reaches from 98 to 105 here. An image whose bottom
      // is at 98 or higher is above it; a drawing from 90 to 120 is beside it, wherever it stands
      // from left to right, and so rules the line out. Turned lines are ruled out from the start.
      const double top = line(i).base + kHigh * line(i).size, bottom = line(i).base - kLow * line(i).size;
      bool above = false, below = false, beside = line(i).turn != page_.mainTurn;
      for (const DKVisual* visual : block.drawn) {
        const Rect box = boxOf(visual);
        const bool image = visual->kind == DKVisualKind::Image;
        above |= image && box.bottom >= bottom;
        below |= image && box.top <= top;
        beside |= box.height() > 0 && box.bottom < bottom && box.top > top;
      }
      if (above && !beside && (!found || line(i).base < line(*found).base)) found = i;
    }
    return found;
  }

  // From below upwards: each time the lowest line and what is below it leave the block.
  void part(std::uint32_t number, std::vector<std::uint32_t>& blocks) {
    // An index, since an iterator would not outlast the vector's growth.
    const auto place = static_cast<std::ptrdiff_t>(blocks.size());
    blocks.push_back(number);
    const VNKBlock& whole = page_.blocks[number];
    if (whole.kind != VNKBlockKind::Picture || !whole.parts.empty() || !isOfImages(whole)) return;
    while (const std::optional<std::uint32_t> between = findBetween(page_.blocks[number])) {
      const double edge = line(*between).base;
      // Whole copies, so both keep the picture's column. They must be taken before the upper block
      // is cut down.
      VNKBlock below = page_.blocks[number], text = below;
      VNKBlock& above = page_.blocks[number];
      const auto isLower = [&](std::uint32_t i) { return line(i).base < edge; };
      const auto isDrawnLower = [&](const DKVisual* visual) { return rectCentre(boxOf(visual)).y < edge; };
      std::erase_if(above.lines, [&](std::uint32_t i) { return i == *between || isLower(i); });
      std::erase_if(above.drawn, isDrawnLower);
      std::erase_if(below.lines, [&](std::uint32_t i) { return i == *between || !isLower(i); });
      std::erase_if(below.drawn, [&](const DKVisual* visual) { return !isDrawnLower(visual); });
      text.lines = {*between};
      text.drawn.clear();
      text.kind = VNKBlockKind::Text;
      text.captions.clear();
      below.captions.clear();
      const double up = line(*between).size;
      text.box.top = above.box.bottom = edge + up / 2;
      text.box.bottom = below.box.top = edge - up / 4;
      // Both go in right behind the upper block, the lower one first, which gives picture, text,
      // lower part. A later round finds a higher line, and its blocks rightly push these further
      // back. The push may move all blocks, so no reference to one is used after it.
      for (VNKBlock* each : {&below, &text}) {
        if (each->lines.empty() && each->drawn.empty()) continue;
        blocks.insert(blocks.begin() + place + 1, static_cast<std::uint32_t>(page_.blocks.size()));
        page_.blocks.push_back(std::move(*each));
      }
      if (page_.blocks[number].drawn.empty()) return;
    }
  }

  VNKPage& page_;
  const DKMatrix& upright_;
};

}  // namespace

void vnkPagePartPictures(VNKPage& page) {
  DKMatrix upright;
  if (page.mainTurn < page.turns.size() && calcInverseMatrix(upright, page.turns[page.mainTurn]))
    PictureParter(page, upright).Run();
}
