#include "corvan2/page/paragraphs/cellrooms.h"

#include <algorithm>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/lines/storedgalleys.h"

namespace {

constexpr double kAnywhere = 2;  // ems from both edges of a cell

bool isCentred(const VNKInset& inset, double same) {
  return inset.offMiddle < same &&
         (inset.lines == 1 || inset.mostLeft - inset.left > 2 * same || inset.left > 4 * same);
}

}  // namespace

bool VNKInset::HaveOneMiddle(double same) const {
  return lines > 1 && mostMiddle - leastMiddle < same && mostLeft - left > 2 * same && mostRight - right > 2 * same;
}

VNKCellRooms::VNKCellRooms(const VNKPage& page) : page_(page) {
  for (const VNKLine& line : page.lines) {
    if (line.place.grid < 0 || line.running || vnkLineIsOverset(page, line)) continue;
    const Rect& box = vnkPageGetCell(page, line.place).box;
    VNKInset& inset = insets_[vnkPageGetCellColumn(page, line.place)];
    const double left = line.left - box.left, right = box.right - line.right;
    inset.left = std::min(inset.left, left);
    inset.right = std::min(inset.right, right);
    inset.mostLeft = std::max(inset.mostLeft, left);
    inset.mostRight = std::max(inset.mostRight, right);
    inset.offMiddle = std::max(inset.offMiddle, std::abs(left - right) / 2);
    inset.leastMiddle = std::min(inset.leastMiddle, left - right);
    inset.mostMiddle = std::max(inset.mostMiddle, left - right);
    ++inset.lines;
  }
}

// Text has as much white at one side of a cell as at the other.
std::optional<VNKCellRoom> VNKCellRooms::Get(const VNKGalley& galley) const {
  if (galley.place.grid < 0) return {};
  const auto found = insets_.find(vnkPageGetCellColumn(page_, galley.place));
  if (found == insets_.end()) return {};
  const VNKInset& inset = found->second;
  double white = std::max(std::min(inset.left, inset.right), 0.0);
  // What is centred, or stands anywhere by itself, doesn't show how near it may come to the lines.
  const double size = page_.lines[galley.lines[0]].size;
  if (isCentred(inset, kVNKAligned * size) || (inset.lines == 1 && white > kAnywhere * size))
    white = std::min(white, size / 2);
  const Rect& box = vnkPageGetCell(page_, galley.place).box;
  // Without lines nobody sees how wide the cells of a centred column are, but where its middle is.
  const double off = inset.mostMiddle;
  if (!page_.grids[static_cast<std::size_t>(galley.place.grid)].ruled && inset.HaveOneMiddle(kVNKAligned * size))
    return VNKCellRoom{box.left + std::max(off, 0.0), box.right + std::min(off, 0.0), &inset};
  return VNKCellRoom{box.left + white, box.right - white, &inset};
}
