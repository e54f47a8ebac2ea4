#include "corvan2/page/sheet/surroundings.h"

#include <algorithm>
#include <cmath>

#include "corvan2/page/basics/alike.h"
#include "dkd/file/dkstream.h"

std::optional<double> VNKSurroundings::FindLeading(double size) const {
  const auto found = leadings.find(vnkGetSizeKey(size));
  if (found == leadings.end()) return {};
  int most = 0;
  for (const auto& [distance, times] : found->second) most = std::max(most, times);
  // The smallest that is frequent: space between paragraphs only adds to it. Few lines that are far apart are no text.
  constexpr int kEnough = 3;
  for (const auto& [distance, times] : found->second)
    if (times * 4 > most && distance > 8 * size && distance < (times < kEnough ? 16 : 22) * size)
      return distance / 10.0;
  return {};
}

double VNKSurroundings::Leading(double size, double height) const {
  constexpr double kUsual = 1.2, kHigh = 1.5, kHighest = 2;  // times the size; Latin fonts tell more than they need
  const double usual = height > kHigh * size && height < kHighest * size ? height : kUsual * size;
  return FindLeading(size).value_or(usual);
}

std::optional<double> VNKSurroundings::FindLeadingOfBrowser(double size) const {
  constexpr double kTitle = 1.3;  // times the size of that text; titles have lines of their own
  if (const std::optional<double> own = FindLeading(size)) return own;
  int most = 0;
  double part = 0, text = size;
  for (const auto& [key, distances] : leadings) {
    int lines = 0;
    for (const auto& [distance, times] : distances) lines += times;
    const double other = key / 4.0;
    const std::optional<double> leading = lines > most ? FindLeading(other) : std::nullopt;
    if (leading) most = lines, part = *leading / other, text = other;
  }
  if (part <= 0) return {};
  return size < kTitle * text ? part * size : Leading(size);
}

bool VNKSurroundings::IsRunning(const VNKLine& line) const {
  return line.base < foot || std::ranges::any_of(running, [&line](const Running& head) {
           return vnkIsNear(head.base, line.base) && vnkIsAsLarge(line.size, head);
         });
}

bool VNKSurroundings::IsDrawnAgain(const DKVisual* visual, const Rect& box) const {
  return std::ranges::any_of(drawn, [&, bytes = vnkVisualGetBytes(visual)](const Drawn& other) {
    return vnkIsNear(box.left, other.box.left) && vnkIsNear(box.bottom, other.box.bottom) &&
           vnkIsNear(box.right, other.box.right) && vnkIsNear(box.top, other.box.top) && bytes == other.bytes;
  });
}

int vnkGetSizeKey(double size) {
  return static_cast<int>(std::lround(size * 4));
}

std::uint64_t vnkVisualGetBytes(const DKVisual* visual) {
  const auto* image = visual->kind == DKVisualKind::Image ? static_cast<const DKImage*>(visual) : nullptr;
  return image && image->stream ? image->stream->length : 0;
}

bool vnkIsAsLarge(double size, const VNKSurroundings::Running& head) {
  constexpr double kLarger = 1.15;  // times that size: headings below are larger still
  return size < kLarger * head.size;
}
