#include "corvan2/flow/frames/whitebehind.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/vnkpage.h"

namespace {

class WhiteBehind {
 public:
  WhiteBehind(const VNKPage& page, const VNKGalley& galley) : page_(page), galley_(galley) {}

  double Get() const {
    const VNKPara& last = galley_.paras.back();
    if (!isProse(galley_, last)) return 0;
    std::vector<double> whites = whitesWithin(galley_);
    if (whites.empty()) whites = whitesOnPage();
    if (!whites.empty()) return middleOf(whites);
    return whiteAround(last);
  }

 private:
  static constexpr double kMost = 1.5;  // lines of white between paragraphs of one text

  const VNKLine& lineOf(const VNKGalley& galley, std::uint32_t at) const { return page_.lines[galley.lines[at]]; }

  // A title and the line of an address are no sentences. On badges and posters short lines stand in the middle, and end
  // with signs of sentences, too.
  bool isProse(const VNKGalley& galley, const VNKPara& para) const {
    constexpr double kShort = 12;  // ems
    const VNKLine &first = lineOf(galley, para.first), &last = lineOf(galley, para.end - 1);
    if (para.props.align == DKTLAlign::Centre || para.props.keepLines || first.label || first.tab || first.leader ||
        first.running)
      return false;
    return last.sentenceEnd && first.right - first.left > kShort * first.size;
  }
  bool isLikeLast(const VNKGalley& galley, const VNKPara& para) const {
    const VNKLine &own = lineOf(galley_, galley_.paras.back().first), &other = lineOf(galley, para.first);
    return isProse(galley, para) && other.turn == own.turn && vnkIsSameSize(other.size, own.size) &&
           other.bold == own.bold;
  }

  std::vector<double> whitesWithin(const VNKGalley& galley) const {
    std::vector<double> whites;
    for (std::size_t i = 0; i + 1 < galley.paras.size(); ++i) {
      const VNKPara &above = galley.paras[i], &below = galley.paras[i + 1];
      if (isLikeLast(galley, above) && isLikeLast(galley, below)) keep(above.props.spaceAfter, below, whites);
    }
    return whites;
  }
  std::vector<double> whitesOnPage() const {
    std::vector<double> whites;
    for (const VNKGalley& galley : page_.galleys) {
      if (galley.running || galley.cell || galley.lines.empty()) continue;
      for (const double white : whitesWithin(galley)) whites.push_back(white);
      const VNKPara& first = galley.paras.front();
      if (!isLikeLast(galley, first)) continue;
      const VNKGalley* above = findAbove(galley);
      if (above && isLikeLast(*above, above->paras.back())) keep(whiteAbove(galley, first, *above), first, whites);
    }
    return whites;
  }
  static void keep(double white, const VNKPara& below, std::vector<double>& whites) {
    if (white < kMost * below.props.leading) whites.push_back(std::max(white, 0.0));
  }
  static double middleOf(std::vector<double>& whites) {
    const auto middle = whites.begin() + (std::ssize(whites) - 1) / 2;
    std::nth_element(whites.begin(), middle, whites.end());
    return *middle;
  }

  double topOf(const VNKGalley& galley) const { return page_.lines[galley.lines.front()].base; }
  double lowestOf(const VNKGalley& galley) const { return page_.lines[galley.lines.back()].base; }
  double whiteAbove(const VNKGalley& galley, const VNKPara& first, const VNKGalley& above) const {
    return lowestOf(above) - lineOf(galley, first.first).base - first.props.leading;
  }
  bool isInColumn(const VNKGalley& galley, const VNKGalley& other) const {
    return &other != &galley && !other.running && !other.lines.empty() && other.turn == galley.turn &&
           rectOverlapX(other.box, galley.box);
  }
  const VNKGalley* findAbove(const VNKGalley& galley) const {
    const VNKGalley* next = nullptr;
    const double top = topOf(galley);
    for (const VNKGalley& each : page_.galleys)
      if (isInColumn(galley, each) && lowestOf(each) > top && (!next || lowestOf(each) < lowestOf(*next))) next = &each;
    return next;
  }

  // The only text of its kind stands as far from one like it as from the nearest thing, though not farther than
  // people leave between paragraphs.
  double whiteAround(const VNKPara& last) const {
    constexpr double kLeast = 0.2, kUsual = 0.6;  // lines
    const double leading = last.props.leading, foot = lowestOf(galley_);
    double white = HUGE_VAL;
    if (galley_.paras.size() > 1)
      white = galley_.paras[galley_.paras.size() - 2].props.spaceAfter;
    else if (const VNKGalley* above = findAbove(galley_))
      white = whiteAbove(galley_, last, *above);
    for (const VNKGalley& each : page_.galleys)
      if (isInColumn(galley_, each) && topOf(each) < foot) white = std::min(white, foot - topOf(each) - leading);
    return white < kLeast * leading || white == HUGE_VAL ? 0 : std::min(white, kUsual * leading);
  }

  const VNKPage& page_;
  const VNKGalley& galley_;
};

}  // namespace

double vnkGalleyGetWhiteBehind(const VNKPage& page, const VNKGalley& galley) {
  const bool isOfTable = galley.cell || galley.place.cell >= 0;
  return galley.running || isOfTable || galley.lines.empty() ? 0 : WhiteBehind(page, galley).Get();
}
