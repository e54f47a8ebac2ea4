/*
 * Gives centred texts that stand beside each other one common width. Frames that qualify are
 * gathered once, split into rows by the baseline of their first lines, and each row of two or more
 * gets a width worked out from its line breaks, the usual width of its frames and the distance
 * between their middles. Only the left and right of the boxes change.
 */
#include "corvan2/page/paragraphs/evencards.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/vnkpage.h"

namespace {

class EvenCards {
 public:
  explicit EvenCards(VNKPage& page) : page_(page) {
    for (VNKGalley& galley : page.galleys)
      if (isCard(galley)) cards_.push_back(&galley);
  }

  void Run() {
    while (!cards_.empty()) {
      std::vector<VNKGalley*> row;
      const VNKGalley& first = *cards_.front();
      // Those beside the first card, itself among them, go to the end and are then cut off, so the
      // list shrinks with each turn.
      const auto end = std::ranges::partition(cards_, [&](const VNKGalley* card) { return !isBeside(first, *card); });
      row.assign(end.begin(), end.end());
      cards_.erase(end.begin(), cards_.end());
      if (row.size() > 1) even(row);
    }
  }

 private:
  const VNKLine& line(const VNKGalley& galley, std::size_t i) const { return page_.lines[galley.lines[i]]; }
  static double widthOf(const VNKLine& line) { return line.right - line.left; }
  double middleOf(const VNKGalley& galley) const { return (line(galley, 0).left + line(galley, 0).right) / 2; }

  bool isCard(const VNKGalley& galley) const {
    const auto isCentred = [](const VNKPara& para) { return para.props.align == DKTLAlign::Centre; };
    return !galley.running && !galley.frame && !galley.cell && galley.place.grid < 0 && galley.around.empty() &&
           galley.lines.size() > 1 && std::ranges::all_of(galley.paras, isCentred);
  }
  bool isBeside(const VNKGalley& a, const VNKGalley& b) const {
    const VNKLine &one = line(a, 0), &other = line(b, 0);
    return a.turn == b.turn && vnkIsAligned(one.base, other.base, one.size) && vnkIsSameSize(one.size, other.size);
  }

  // What had no room: the first word of a line, behind the one above.
  double findFirstTooWide(const std::vector<VNKGalley*>& row, double widest) const {
    double least = HUGE_VAL;
    for (const VNKGalley* card : row)
      for (const VNKPara& para : card->paras)
        for (std::size_t i = para.first + 1; i < para.end; ++i) {
          const VNKLine& above = line(*card, i - 1);
          const double width = widthOf(above) + above.blank + line(*card, i).firstWord;
          // A word that would have fitted within the widest line was moved down by hand and tells
          // nothing. HUGE_VAL remains if no line tells.
          if (width > widest) least = std::min(least, width);
        }
    return least;
  }

  void even(const std::vector<VNKGalley*>& row) {
    constexpr double kApart = 6;  // points between two cards at least
    std::vector<double> widths, middles;
    double widest = 0;
    for (const VNKGalley* card : row) {
      widths.push_back(card->box.width());
      middles.push_back(middleOf(*card));
      for (const std::uint32_t i : card->lines) widest = std::max(widest, widthOf(page_.lines[i]));
    }
    // Partitioning doesn't keep the order, and the gaps below are between neighbours.
    std::ranges::sort(middles);
    double most = HUGE_VAL;
    for (std::size_t i = 1; i < middles.size(); ++i) most = std::min(most, middles[i] - middles[i - 1] - kApart);
    std::ranges::nth_element(widths, widths.begin() + std::ssize(widths) / 2);
    const double tooWide = findFirstTooWide(row, widest), usual = std::min(widths[widths.size() / 2], most);
    if (most < widest) return;
    // With a widest line of 100 and a first misfit at 120, a usual width of 105 stays, but 130
    // would undo that break and becomes 110. The margin is what the box gains below.
    const double width = usual + 2 * kVNKSamePlace < tooWide ? std::max(usual, widest) : (widest + tooWide) / 2;
    for (VNKGalley* card : row) {
      // Without a line that was broken nobody knows how narrow they are.
      if (tooWide == HUGE_VAL && card->box.width() > width && card->box.width() < most) continue;
      const double middle = middleOf(*card);
      card->box.left = middle - width / 2 - kVNKSamePlace;
      card->box.right = middle + width / 2 + kVNKSamePlace;
    }
  }

  VNKPage& page_;
  std::vector<VNKGalley*> cards_;
};

}  // namespace

void vnkPageEvenCards(VNKPage& page) {
  EvenCards(page).Run();
}
