#include "talvek3/writers/exportframes.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr double kWider = 0.03;    // of the width
constexpr double kUnbroken = 0.2;  // where no line may be broken

Rect uprightBox(const Rect& box, double turn) {
  const Point middle = rectCentre(box);
  const bool upended = std::fabs(std::sin(degToRad(turn))) > 0.7;
  const double width = upended ? box.height() : box.width(), height = upended ? box.width() : box.height();
  return {middle.y + height / 2, middle.x - width / 2, middle.y - height / 2, middle.x + width / 2};
}

ExportFrame frameOf(std::span<const DItem> items) {
  ExportFrame frame;
  frame.items = items;
  frame.start = HUGE_VAL;
  bool fromLeft = true;
  double program = 0;  // of the widest line that may not be broken
  for (const DItem& item : items) {
    const ParaInfo* para = std::get_if<ParaInfo>(&item.what);
    if (!para) continue;
    frame.box = rectAddRect(frame.box, item.box);
    if (para->props.keepLines) program = std::max(program, item.box.width());
    frame.start = std::min({frame.start, para->props.start, para->props.first});
    frame.lines += std::max<std::size_t>(para->lines.size(), 1);
    fromLeft = fromLeft && para->props.align != DKTLAlign::Centre && para->props.align != DKTLAlign::Right;
  }
  if (frame.lines == 0) return frame;
  const auto& lines = std::get<ParaInfo>(items.front().what).lines;
  frame.base = lines.empty() ? frame.box.bottom : lines[0].start.y;
  frame.turn = std::round(items.front().turn * 10) / 10;
  if (frame.turn != 0) {
    frame.box = uprightBox(frame.box, frame.turn);
    return frame;
  }
  const double width = frame.box.width(), unbroken = frame.lines == 1 ? width : program;
  const double more = std::max((1 + kWider) * width, (1 + kUnbroken) * unbroken) - width + 1;
  if (!fromLeft) frame.box.left -= more / 2;
  frame.box.right += fromLeft ? more : more / 2;
  return frame;
}

}  // namespace

std::vector<ExportFrame> exportFindFrames(std::span<const DItem> page) {
  std::vector<ExportFrame> frames;
  for (std::size_t first = 0; first < page.size();) {
    std::size_t end = first + 1;
    const int number = page[first].frame;  // what has none stands alone
    while (number >= 0 && end < page.size() && page[end].frame == number) ++end;
    ExportFrame frame = frameOf(page.subspan(first, end - first));
    if (frame.lines > 0) frames.push_back(frame);
    first = end;
  }
  return frames;
}

double exportGetSize(const VNKContent& content, const ParaInfo& para) {
  constexpr double kUsual = 10;
  double size = 0;
  for (const TextRun& run : para.runs) size = std::max(size, content.styles[static_cast<std::size_t>(run.style)].size);
  return size > 0 ? size : kUsual;
}

double exportGetLeading(const VNKContent& content, const ParaInfo& para) {
  constexpr double kSingle = 1.2;  // of the size
  return para.props.leading > 0 ? para.props.leading : kSingle * exportGetSize(content, para);
}
