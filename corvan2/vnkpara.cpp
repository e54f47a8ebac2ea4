// Paragraphs: where the text of a frame begins anew, and how it was set.
//
// Whoever set a paragraph filled each line but the last one. So a line after which the next word would still have
// fitted ends a paragraph; so does more space than usual, another size, an indented first line and the label of a list
// item.
#include <algorithm>
#include <cmath>
#include <map>

#include "corvan2/vnkpage.h"

namespace {

constexpr double kAligned = 0.15;    // ems between edges that are meant to be the same
constexpr double kMoreSpace = 1.18;  // times the usual leading

class ParaFinder {
 public:
  explicit ParaFinder(VNKPage& page) : page_(page) {}

  void Run() {
    for (const VNKGalley& galley : page_.galleys) countLeading(galley);
    for (VNKGalley& galley : page_.galleys) {
      galley_ = &galley;
      split();
      for (VNKPara& para : galley.paras) describe(para);
    }
  }

 private:
  const VNKLine& line(std::size_t i) const { return page_.lines[galley_->lines[i]]; }
  std::size_t count() const { return galley_->lines.size(); }

  // ---- The usual leading of each size: the smallest that is frequent, for space between paragraphs only adds to it

  static int sizeKey(double size) { return static_cast<int>(std::lround(size * 4)); }
  void countLeading(const VNKGalley& galley) {
    for (std::size_t i = 1; i < galley.lines.size(); ++i) {
      const VNKLine &above = page_.lines[galley.lines[i - 1]], &below = page_.lines[galley.lines[i]];
      if (sizeKey(above.size) == sizeKey(below.size))
        ++leadings_[sizeKey(above.size)][static_cast<int>(std::lround((above.base - below.base) * 10))];
    }
  }
  double usualLeading(double size) const {
    const auto found = leadings_.find(sizeKey(size));
    if (found == leadings_.end()) return 1.2 * size;
    int most = 0;
    for (const auto& [distance, times] : found->second) most = std::max(most, times);
    for (const auto& [distance, times] : found->second)
      if (times * 4 > most && distance > 8 * size) return std::min(distance / 10.0, 2.2 * size);
    return 1.2 * size;
  }

  // ---- Where paragraphs begin

  void split() {
    galley_->paras.clear();
    std::uint32_t first = 0;
    for (std::uint32_t i = 1; i < count(); ++i) {
      if (!beginsAt(first, i)) continue;
      galley_->paras.push_back({first, i, {}});
      first = i;
    }
    galley_->paras.push_back({first, static_cast<std::uint32_t>(count()), {}});
  }

  bool beginsAt(std::size_t first, std::size_t at) const {
    const VNKLine &above = line(at - 1), &next = line(at);
    const double size = std::max(above.size, next.size), aligned = kAligned * size;
    if (std::abs(above.size - next.size) > 0.08 * size) return true;
    if (above.base - next.base > kMoreSpace * usualLeading(size)) return true;
    if (above.fixed && next.fixed) return false;
    if (above.bold != next.bold && !above.hyphen) return true;
    if (endsEarly(above, next)) return true;
    const VNKLine& head = line(first);
    if (next.label && (head.label ? next.left < head.textLeft - aligned : next.left > above.left + aligned))
      return true;
    if (isCentred(above, next)) return false;
    if (std::abs(next.left - above.left) < aligned) return false;
    if (at - 1 > first) return true;
    // The first line of a paragraph: the others may begin farther left, or farther right behind a label.
    if (next.left < above.left) return head.label;
    if (head.label && std::abs(next.left - head.textLeft) < aligned) return false;
    return !(at + 1 < count() && std::abs(line(at + 1).left - next.left) < aligned);
  }
  bool endsEarly(const VNKLine& above, const VNKLine& next) const {
    if (above.hyphen) return false;
    const double room =
        isCentred(above, next) ? galley_->box.width() - (above.right - above.left) : galley_->box.right - above.right;
    return room > above.blank + next.firstWord + 0.1 * above.size;
  }
  bool isCentred(const VNKLine& a, const VNKLine& b) const {
    const double left = b.left - a.left, right = a.right - b.right, aligned = kAligned * a.size;
    return std::abs(left) > aligned && std::abs(left - right) < 2 * aligned;
  }

  // ---- How a paragraph was set

  void describe(VNKPara& para) const {
    const VNKLine& head = line(para.first);
    const std::size_t lines = para.end - para.first;
    DKTLParaProps& props = para.props;
    double left = lines > 1 ? line(para.first + 1).left : head.textLeft, right = head.right;
    double least = head.left, most = head.left, shortest = head.right;
    for (std::size_t i = para.first; i < para.end; ++i) {
      const VNKLine& each = line(i);
      props.keepLines |= each.fixed && lines > 1;
      right = std::max(right, each.right);
      if (i + 1 < para.end) shortest = std::min(shortest, each.right);
      if (i > para.first) {
        left = std::min(left, each.left);
        least = i == para.first + 1 ? each.left : std::min(least, each.left);
        most = i == para.first + 1 ? each.left : std::max(most, each.left);
      }
    }
    const double aligned = kAligned * head.size;
    const bool evenLeft = most - least<aligned, evenRight = lines> 1 && right - shortest < aligned;
    if (lines > 1 && !evenLeft)
      props.align = right - line(para.end - 1).right < aligned && evenRight ? DKTLAlign::Right : DKTLAlign::Centre;
    else if (evenRight && (lines > 2 || galley_->box.right - right < aligned))
      props.align = DKTLAlign::Justify;
    else if (lines == 1 && standsInMiddle(head))
      props.align = DKTLAlign::Centre;
    props.start = left - galley_->box.left;
    props.first = head.left - galley_->box.left;
    if (props.align == DKTLAlign::Centre || props.align == DKTLAlign::Right) props.start = props.first = 0;
    props.leading =
        lines > 1 ? (head.base - line(para.end - 1).base) / static_cast<double>(lines - 1) : usualLeading(head.size);
    if (para.end < count())
      props.spaceAfter =
          std::max(0.0, line(para.end - 1).base - line(para.end).base - usualLeading(line(para.end).size));
  }
  bool standsInMiddle(const VNKLine& each) const {
    const double left = each.left - galley_->box.left, right = galley_->box.right - each.right;
    return left > 2 * each.size && std::abs(left - right) < 0.5 * each.size;
  }

  VNKPage& page_;
  VNKGalley* galley_ = nullptr;
  std::map<int, std::map<int, int>> leadings_;  ///< by size: how often each distance comes, in tenths of points
};

}  // namespace

void vnkPageFindParas(VNKPage& page) {
  ParaFinder(page).Run();
}
