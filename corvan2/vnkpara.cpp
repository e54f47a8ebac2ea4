// Paragraphs: where the text of a frame begins anew, and how it was set.
//
// Whoever set a paragraph filled each line but the last one. So a line after which the next word would still have
// fitted ends a paragraph; so does more space than usual, another size, an indented first line and the label of a list
// item.
#include <algorithm>
#include <cmath>

#include "corvan2/vnkdoc.h"

namespace {

constexpr double kAligned = 0.15;    // ems between edges that are meant to be the same
constexpr double kSameEdge = 0.5;    // points
constexpr double kMostBeyond = 1;    // times its width that the edge of a frame can lie beyond its text
constexpr double kMostLeft = 0.15;   // of its width that a line leaves free in the middle of a sentence
constexpr double kMoreSpace = 1.18;  // times the usual leading

class ParaFinder {
 public:
  ParaFinder(VNKPage& page, const VNKSurroundings& around) : page_(page), around_(around) {}

  void Run() {
    for (VNKGalley& galley : page_.galleys) {
      galley_ = &galley;
      edge_ = findEdge();
      split();
      for (VNKPara& para : galley.paras) describe(para);
    }
  }

 private:
  const VNKLine& line(std::size_t i) const { return page_.lines[galley_->lines[i]]; }
  std::size_t count() const { return galley_->lines.size(); }

  // ---- The edge at which lines break

  // Justified lines show it. A line can run over it where nothing could be parted.
  double findEdge() const {
    std::vector<double> ends;
    for (const std::uint32_t i : galley_->lines) ends.push_back(page_.lines[i].right);
    std::sort(ends.begin(), ends.end(), std::greater());
    if (const double own = sharedEdge(ends); own > 0) return own;
    std::vector<double> others;
    for (const VNKSurroundings::Extent& extent : around_.extents) {
      const double left = static_cast<double>(extent.left), right = static_cast<double>(extent.right);
      if (left > galley_->box.left - 1 && left < galley_->box.right && right > ends[0] - kSameEdge)
        others.push_back(right);
    }
    std::sort(others.begin(), others.end());
    const double shared = sharedEdge(others);
    return shared > 0 && shared < ends[0] + kMostBeyond * galley_->box.width() ? shared : ends[0];
  }
  // The first of the sorted ends that many lines share; 0 when there is none.
  static double sharedEdge(const std::vector<double>& ends) {
    const std::size_t enough = std::max<std::size_t>(3, ends.size() / 6);
    for (std::size_t i = 0; i + enough <= ends.size(); ++i)
      if (std::abs(ends[i + enough - 1] - ends[i]) < kSameEdge) return std::max(ends[i], ends[i + enough - 1]);
    return 0;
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
    if (above.base - next.base > kMoreSpace * around_.Leading(size)) return true;
    if (above.fixed && next.fixed) return false;
    if (above.bold != next.bold && !above.hyphen) return true;
    if (endsEarly(above, next)) return true;
    const VNKLine& head = line(first);
    const bool hangs = head.textLeft > head.left;
    if (next.label && (hangs ? next.left < head.textLeft - aligned : next.left > above.left + aligned)) return true;
    if (above.tab && !(hangs && at - 1 == first && std::abs(next.left - head.textLeft) < aligned)) return true;
    if (isCentred(above, next)) return false;
    if (std::abs(next.left - above.left) < aligned) return false;
    if (at - 1 > first) return true;
    // The first line of a paragraph: the others may begin farther left, or farther right behind a label.
    if (next.left < above.left) return hangs;
    if (hangs && std::abs(next.left - head.textLeft) < aligned) return false;
    return !(at + 1 < count() && std::abs(line(at + 1).left - next.left) < aligned);
  }
  bool endsEarly(const VNKLine& above, const VNKLine& next) const {
    if (above.hyphen) return false;
    const double room =
        isCentred(above, next) ? edge_ - galley_->box.left - (above.right - above.left) : edge_ - above.right;
    // Long words that can't be parted leave more room than it seems: a rule may be one of their letters.
    const bool goesOn = next.lower && !above.sentenceEnd;
    return room > above.blank + next.firstWord + (goesOn ? kMostLeft * (edge_ - above.left) : 0.1 * above.size);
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
    else if (evenRight && (lines > 2 || edge_ - right < aligned))
      props.align = DKTLAlign::Justify;
    else if (lines == 1 && standsInMiddle(head))
      props.align = DKTLAlign::Centre;
    props.start = left - galley_->box.left;
    props.first = head.left - galley_->box.left;
    if (props.align == DKTLAlign::Centre || props.align == DKTLAlign::Right) props.start = props.first = 0;
    props.leading =
        lines > 1 ? (head.base - line(para.end - 1).base) / static_cast<double>(lines - 1) : around_.Leading(head.size);
    if (para.end < count())
      props.spaceAfter =
          std::max(0.0, line(para.end - 1).base - line(para.end).base - around_.Leading(line(para.end).size));
  }
  bool standsInMiddle(const VNKLine& each) const {
    const double left = each.left - galley_->box.left, right = edge_ - each.right;
    return left > 2 * each.size && std::abs(left - right) < 0.5 * each.size;
  }

  VNKPage& page_;
  const VNKSurroundings& around_;
  VNKGalley* galley_ = nullptr;
  double edge_ = 0;
};

}  // namespace

void vnkPageFindParas(VNKPage& page, const VNKSurroundings& around) {
  ParaFinder(page, around).Run();
}
