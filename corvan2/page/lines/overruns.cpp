#include "corvan2/page/lines/overruns.h"

#include <algorithm>
#include <cmath>

#include "corvan2/page/basics/vnkpage.h"

namespace {

constexpr double kWider = 0.25;  // of the words, that they reach over the next ones

// Where the last words of a line in one font begin.
auto runBehind(const VNKPage& page, const VNKLine& line) {
  const DKFont* font = page.words[line.words.back()].text->font;
  return std::find_if(line.words.rbegin(), line.words.rend(),
                      [&](std::uint32_t i) { return page.words[i].text->font != font; })
      .base();
}

bool reachesOver(const VNKPage& page, const VNKLine& line, const VNKWord& next, double over, double otherSize,
                 double off) {
  const VNKWord& last = page.words[line.words.back()];
  return last.text->font != next.text->font && std::abs(last.size - next.size) < otherSize * next.size &&
         std::abs(next.base - last.base) < off * next.size &&
         over < kWider * (last.right - page.words[*runBehind(page, line)].left);
}

}  // namespace

bool vnkLineRunsOver(const VNKPage& page, const VNKLine& line, const VNKWord& next) {
  constexpr double kOtherSize = 0.05, kOff = 0.05;  // of the size
  return reachesOver(page, line, next, line.right - next.left, kOtherSize, kOff);
}

bool vnkLineRunsOver(const VNKPage& page, const VNKLine& line, const VNKLine& next) {
  constexpr double kOtherSize = 0.1, kOff = 0.18, kTouches = 0.03;  // of the size
  const double over = line.right - next.left;
  return line.turn == next.turn && next.left > line.left && next.right > line.right && over > -kTouches * next.size &&
         reachesOver(page, line, page.words[next.words.front()], over, kOtherSize, kOff);
}

void vnkLineEndBefore(VNKPage& page, VNKLine& line, double right) {
  const auto first = runBehind(page, line);
  const double left = page.words[*first].left, factor = (right - left) / (line.right - left);
  for (auto at = first; at != line.words.end(); ++at) {
    VNKWord& wide = page.words[*at];
    wide.left = left + factor * (wide.left - left);
    wide.right = left + factor * (wide.right - left);
  }
  line.right = right;
}

void vnkLineEndBefore(VNKPage& page, VNKLine& line, const VNKLine& next) {
  constexpr double kBlank = 0.3;  // ems
  constexpr istrview kCling = u",.;:!?)]%\u2019\u2122\u00AE\u00B0";
  const istrview before = vnkWordText(page, page.words[line.words.back()]),
                 behind = vnkWordText(page, page.words[next.words.front()]);
  // Letters that were set one by one are a word.
  const bool parted =
      before.size() + behind.size() > 2 && !behind.empty() && kCling.find(behind.front()) == istrview::npos;
  vnkLineEndBefore(page, line, next.left - (parted ? kBlank * next.size : 0));
}
