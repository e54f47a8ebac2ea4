#include "corvan2/flow/galleychains.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "corvan2/page/labels.h"
#include "dkd/document/dkpage.h"

namespace {

constexpr double kNarrowest = 10;  // ems; text in less is a label
constexpr double kTitle = 1.5;     // times the size of the text before it
constexpr std::uint32_t kLabelLines = 2;

// The size of most of a page's letters.
double mainSize(const VNKPage& page) {
  std::map<int, double> widths;  // by size in quarters of points
  for (const VNKLine& line : page.lines)
    if (!line.running) widths[static_cast<int>(std::lround(line.size * 4))] += line.right - line.left;
  const auto more = [](const auto& a, const auto& b) { return a.second < b.second; };
  const auto most = std::max_element(widths.begin(), widths.end(), more);
  return most == widths.end() ? 0 : most->first / 4.0;
}

// "Figure 3: ..." was placed there, and belongs to no text before it.
bool beginsWithCaption(const VNKPage& page, const VNKGalley& galley) {
  istr text;
  for (std::uint32_t i = galley.paras.front().first; i < std::min(galley.paras.front().end, kLabelLines); ++i)
    text += vnkLineText(page, page.lines[galley.lines[i]]) + u' ';
  return vnkGetCaptionLabel(text) > 0;
}

bool isMain(const VNKPage& page, const VNKGalley& galley, double size) {
  if (galley.running || (galley.paras.size() == 1 && beginsWithCaption(page, galley)) ||
      page.turns[galley.turn].d < 0.999)
    return false;
  double width = 0;
  for (const std::uint32_t i : galley.lines)
    if (std::abs(page.lines[i].size - size) < 0.06 * size) width += page.lines[i].right - page.lines[i].left;
  return width > galley.box.width() * 0.9;
}

}  // namespace

int vnkPageMainGalley(const VNKPage& page, bool last) {
  const double size = mainSize(page);
  int found = -1;
  for (std::size_t i = 0; i < page.galleys.size(); ++i) {
    if (!isMain(page, page.galleys[i], size)) continue;
    found = static_cast<int>(i);
    if (!last) break;
  }
  return found;
}

VNKFlow vnkGalleyFlow(const VNKPage& page, const VNKGalley& from, const VNKPage& next, const VNKGalley& to) {
  if (from.running || to.running || from.cell || to.cell || !vnkIsSameTurn(page, from.turn, next, to.turn)) return {};
  if (beginsWithCaption(next, to) || (from.paras.size() == 1 && beginsWithCaption(page, from))) return {};
  if (from.place.isZone() || to.place.isZone()) return {};
  if (&page == &next && from.order > 0 && from.order == to.order) return {true, false};
  const VNKLine &above = page.lines[from.lines.back()], &below = next.lines[to.lines.front()];
  const double size = above.size, width = from.box.width();
  if (width < kNarrowest * size) return {};
  const bool alike = std::abs(to.box.width() - width) < 0.06 * width;
  // Pages begin and end with headings and program text too, but no text goes on before the title of a chapter.
  if (std::abs(below.size - size) > 0.06 * size || above.fixed != below.fixed)
    return {&page != &next && alike && below.size < kTitle * size, false};
  // A frame below the other one is no column: something stands between them.
  if (&page == &next && (!alike || to.box.left < from.box.right || to.box.top < from.box.bottom)) return {};
  const VNKPara& last = from.paras.back();
  const double left = above.left - from.box.left, right = from.box.right - above.right;
  const bool runsOn = below.lower && !above.sentenceEnd, centred = runsOn && std::abs(left - right) < 0.3 * size;
  const bool full = above.hyphen || (centred ? left + right : right) < size / 3 + below.firstWord;
  // A first line doesn't tell where the others begin.
  const bool aligned = centred || (runsOn && last.end - last.first == 1) ||
                       std::abs(below.left - to.box.left - last.props.start) < 0.3 * size;
  // A sentence can end with a full line; then the next paragraph shows only by its indent.
  const bool para = full && aligned && !below.label && above.bold == below.bold && !last.props.keepLines &&
                    (below.lower || !above.sentenceEnd || last.end - last.first > 1);
  return {para || alike, para};
}
