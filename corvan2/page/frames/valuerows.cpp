/*
 * Parts the frames of a page where a value, such as a number, stands on the baseline of a line in
 * another frame, so that both begin frames of their own. Run first tells which frames are lists,
 * then marks cuts and cells by frame and line, and last builds the pieces that replace the frames
 * of the page. The marks count by the old frames, so these must stay as they are until the last
 * value is found.
 */
#include "corvan2/page/frames/valuerows.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/textbands.h"
#include "corvan2/page/basics/vnkpage.h"

namespace {

struct Place {
  std::size_t galley;
  std::uint32_t line;  ///< of it
};

class ValueRows {
 public:
  explicit ValueRows(VNKPage& page) : page_(page), cuts_(page.galleys.size()), cells_(page.galleys.size()) {}

  void Run() {
    // Each value is compared with the lines of all other lists, so the work grows fast; above this
    // limit the page stays unchanged.
    constexpr std::size_t kMost = 400;  // frames; a map has more
    if (page_.galleys.size() > kMost) return;
    for (std::size_t i = 0; i < page_.galleys.size(); ++i) {
      cuts_[i].resize(page_.galleys[i].lines.size());
      cells_[i].resize(page_.galleys[i].lines.size());
    }
    // Complete before the first search, since findValues also asks this of the frames behind its
    // own.
    for (const VNKGalley& galley : page_.galleys) lists_.push_back(isList(galley));
    for (std::size_t i = 0; i < page_.galleys.size(); ++i)
      if (lists_[i]) findValues(i);
    std::vector<VNKGalley> parted;
    for (std::size_t i = 0; i < page_.galleys.size(); ++i) part(i, parted);
    page_.galleys = std::move(parted);
  }

 private:
  const VNKLine& lineAt(Place place) const { return page_.lines[page_.galleys[place.galley].lines[place.line]]; }
  // Also a year or a price without a sign.
  bool isValue(const VNKLine& line) const {
    const istr text = vnkLineText(page_, line);
    return !line.countsLines && (vnkIsNumber(text) || vnkIsValue(text));
  }

  // Running text has figures, too, and these stand beside others by chance.
  bool isList(const VNKGalley& galley) const {
    constexpr std::uint32_t kProse = 3;  // lines of a paragraph
    return !galley.running && galley.place.grid < 0 && std::ranges::all_of(galley.paras, [&](const VNKPara& para) {
      return para.end - para.first < kProse || isBesideValues(galley, para);
    });
  }
  // Items that were taken for one paragraph, each with its price and perhaps a line below it, or prices that were.
  bool isBesideValues(const VNKGalley& galley, const VNKPara& para) const {
    // Here i is an index into the lines of the page, as galley.lines holds them, not a position in
    // the frame.
    const auto hasValue = [&](std::uint32_t i) {
      const VNKLine& line = page_.lines[i];
      return isValue(line) || std::ranges::any_of(page_.lines, [&](const VNKLine& other) {
               return isBeside(line, other) && isValue(other);
             });
    };
    // Half of the lines are enough: of four, two with values make 4 >= 4, but one makes 2 < 4 and
    // the paragraph counts as prose.
    return 2 * std::count_if(galley.lines.begin() + para.first, galley.lines.begin() + para.end, hasValue) >=
           para.end - para.first;
  }
  static bool isBeside(const VNKLine& line, const VNKLine& other) {
    // Baselines compare only between lines of the same turn; how far they may differ depends on
    // the size of the first line.
    return &line != &other && other.turn == line.turn && !other.running &&
           vnkIsAligned(other.base, line.base, line.size);
  }

  void findValues(std::size_t galley) {
    for (std::uint32_t i = 0; i < page_.galleys[galley].lines.size(); ++i) {
      const Place value{galley, i};
      if (!isValue(lineAt(value))) continue;
      for (std::size_t other = 0; other < page_.galleys.size(); ++other) {
        if (other == galley || !lists_[other]) continue;
        for (std::uint32_t k = 0; k < page_.galleys[other].lines.size(); ++k) {
          if (!isBeside(lineAt(value), lineAt({other, k}))) continue;
          cuts_[galley][i] = cuts_[other][k] = 1;
          cells_[galley][i] = cells_[other][k] = 1;
          // A value ends its piece at once, but its partner does not: a line below an item stays
          // with it until the next cut.
          if (i + 1 < cuts_[galley].size()) cuts_[galley][i + 1] = 1;
        }
      }
    }
  }

  void part(std::size_t number, std::vector<VNKGalley>& parted) {
    VNKGalley& galley = page_.galleys[number];
    const auto size = static_cast<std::uint32_t>(galley.lines.size());
    for (std::uint32_t first = 0, end; first < size; first = end) {
      for (end = first + 1; end < size && !cuts_[number][end];) ++end;
      if (first == 0 && end == size) {
        parted.push_back(std::move(galley));
        return;
      }
      VNKGalley& piece = parted.emplace_back(galley);
      piece.lines.assign(galley.lines.begin() + first, galley.lines.begin() + end);
      // A line marked as a cell also has a cut before it, so it can only be the first of its
      // piece.
      piece.cell = cells_[number][first] != 0;
      piece.paras.clear();
      for (VNKPara para : galley.paras) {
        if (para.end <= first || para.first >= end) continue;
        para.first = std::max(para.first, first) - first;
        para.end = std::min(para.end, end) - first;
        piece.paras.push_back(para);
      }
      piece.box.top = page_.lines[piece.lines.front()].top;
      piece.box.bottom = page_.lines[piece.lines.back()].bottom;
    }
  }

  VNKPage& page_;
  std::vector<char> lists_;                      ///< which frames are some
  std::vector<std::vector<char>> cuts_, cells_;  ///< before which lines of each frame one begins, and which are cells
};

}  // namespace

void vnkPagePartValues(VNKPage& page) {
  ValueRows(page).Run();
}
