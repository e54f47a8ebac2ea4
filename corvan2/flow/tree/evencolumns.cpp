#include "corvan2/flow/tree/evencolumns.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr double kSame = 0.6;  // points

// The lines below each other, as if they had one endless column.
struct Strip {
  std::vector<double> at;          ///< of their baselines
  std::vector<std::size_t> paras;  ///< where that of each line begins
  std::vector<std::size_t> ends;   ///< and ends
};

double middleOf(std::vector<double> values) {
  std::ranges::sort(values);
  return values.empty() ? 0 : values[values.size() / 2];
}

class Filler {
 public:
  // False where the lines before tell too little.
  bool Learn(const std::vector<VNKFlowMark>& before) {
    std::vector<double> lines, paras;
    bool goesOn = false;  // in the next column
    for (std::size_t i = 0; i < before.size(); ++i) {
      if (i == 0 || before[i].galley != before[i - 1].galley) {
        if (before[i].galley != columns_++) return false;
        if (i == 0) continue;
        top_ = std::max(top_, before[i].y);
        goesOn |= !before[i].begins;
      } else if (std::fabs(before[i].size - before[i - 1].size) < kSame) {
        (before[i].begins ? paras : lines).push_back(before[i - 1].y - before[i].y);
      }
    }
    leading_ = middleOf(lines);
    pitch_ = paras.empty() ? leading_ : middleOf(paras);
    if (columns_ < 2 || leading_ <= 0 || pitch_ <= 0) return false;
    while (before[above_].galley == 0 && before[above_].y > top_ + leading_ / 2)
      if (++above_ == before.size()) return false;
    white_ = top_ - before[above_].y;
    if (before[above_].galley != 0 || white_ > pitch_ || (!goesOn && white_ < kSame)) return false;
    if (explains(before)) return true;
    // A line that fills its column may have ended its paragraph.
    for (std::size_t i = above_ + 1; i < before.size(); ++i)
      if (before[i].galley != before[i - 1].galley) begun_.push_back(before[i]);
    return explains(before);
  }

  // None where another text than that above the columns was edited, or a title would begin one.
  std::optional<VNKEvenColumns> Place(const std::vector<VNKFlowMark>& before,
                                      const std::vector<VNKFlowMark>& now) const {
    VNKEvenColumns even;
    for (std::size_t i = 0; i < above_; ++i) {
      if (now.size() <= above_ || std::fabs(now[i].y - before[i].y) > kSame) return {};
      even.lines.push_back({0, now[i].y});
    }
    const Strip strip = read(now);
    const std::vector<std::size_t> begins = fillEvenly(strip);
    double foot = HUGE_VAL, lowest = HUGE_VAL;
    for (const VNKFlowMark& line : before) foot = std::min(foot, line.y);
    for (std::size_t i = above_, column = 0; i < now.size(); ++i) {
      if (column + 1 < begins.size() && begins[column + 1] == i) {
        ++column;
        if (std::fabs(now[i].size - now.back().size) > kSame) return {};
      }
      const double y = top_ - (column == 0 ? white_ : 0) - strip.at[i] + strip.at[begins[column]];
      even.lines.push_back({static_cast<std::uint32_t>(column), y});
      lowest = std::min(lowest, y);
    }
    even.higher = foot - lowest;
    return even;
  }

 private:
  bool explains(const std::vector<VNKFlowMark>& before) const {
    const std::vector<std::size_t> begins = fillEvenly(read(before));
    for (std::size_t i = above_, column = 0; i < before.size(); ++i) {
      if (column + 1 < begins.size() && begins[column + 1] == i) ++column;
      if (before[i].galley != column) return false;
    }
    return true;
  }

  bool beginsPara(const VNKFlowMark& line) const {
    return line.begins || std::ranges::any_of(begun_, [&line](const VNKFlowMark& each) {
             return each.length == line.length && std::fabs(each.width - line.width) < kSame;
           });
  }

  Strip read(const std::vector<VNKFlowMark>& lines) const {
    Strip strip;
    for (std::size_t i = 0; i < lines.size(); ++i) {
      const bool follows = i > 0 && lines[i].galley == lines[i - 1].galley;
      const double down = follows ? lines[i - 1].y - lines[i].y : beginsPara(lines[i]) ? pitch_ : leading_;
      strip.at.push_back(i > 0 ? strip.at.back() + down : 0);
      strip.paras.push_back(i > 0 && !beginsPara(lines[i]) ? strip.paras.back() : i);
    }
    strip.ends.assign(lines.size(), lines.size());
    for (std::size_t i = lines.size() - 1; i-- > 0;)
      strip.ends[i] = strip.paras[i + 1] == i + 1 ? i + 1 : strip.ends[i + 1];
    return strip;
  }

  // Where each column begins when it is so high. No line of a paragraph stands alone.
  std::vector<std::size_t> fill(const Strip& strip, double height) const {
    constexpr std::size_t kTogether = 2;
    std::vector<std::size_t> begins;
    for (std::size_t begin = above_; begin < strip.at.size();) {
      const double room = height - (begins.empty() ? white_ : 0);
      std::size_t end = begin + 1;
      while (end < strip.at.size() && strip.at[end] - strip.at[begin] + leading_ < room + kSame) ++end;
      begins.push_back(begin);
      if (end < strip.at.size() && strip.paras[end] < end) {
        const std::size_t first = strip.paras[end], last = strip.ends[end];
        std::size_t cut = std::min(end, last - std::min(kTogether, last - first));
        if (cut - std::min(first, cut) < kTogether) cut = first;
        if (cut > begin) end = cut;
      }
      begin = end;
    }
    return begins;
  }

  // As low as they can be.
  std::vector<std::size_t> fillEvenly(const Strip& strip) const {
    constexpr double kStep = 0.5;  // points
    double height =
        std::max(leading_, (strip.at.back() - strip.at[above_] + leading_ + white_) / static_cast<double>(columns_));
    std::vector<std::size_t> begins = fill(strip, height);
    while (begins.size() > columns_) begins = fill(strip, height += kStep);
    return begins;
  }

  std::size_t columns_ = 0;
  std::vector<VNKFlowMark> begun_;  ///< lines that begin a paragraph, though nothing tells it
  std::size_t above_ = 0;           ///< lines that stand above all columns
  double leading_ = 0, pitch_ = 0;  ///< of lines, and from a paragraph to the next
  double top_ = -HUGE_VAL;          ///< the first baseline of the second column, and of those behind it
  double white_ = 0;                ///< above that of the first one; it goes where a column begins
};

}  // namespace

std::optional<VNKEvenColumns> vnkColumnsFill(const std::vector<VNKFlowMark>& before,
                                             const std::vector<VNKFlowMark>& now) {
  Filler filler;
  if (before.empty() || now.empty() || !filler.Learn(before)) return {};
  return filler.Place(before, now);
}
