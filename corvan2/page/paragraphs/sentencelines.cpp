#include "corvan2/page/paragraphs/sentencelines.h"

#include <algorithm>
#include <cstddef>
#include <ranges>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"

namespace {

class Finder {
 public:
  Finder(const VNKParaFacts& facts, const VNKGalley& galley) : facts_(facts), galley_(galley) {}

  std::vector<bool> Run() const {
    std::vector<bool> begins(galley_.lines.size());
    for (std::size_t first = 0, end = 0; first < galley_.lines.size(); first = end) {
      end = first + 1;
      while (end < galley_.lines.size() && goesOn(line(end - 1), line(end))) ++end;
      if (areSentences(first, end))
        std::fill(begins.begin() + static_cast<std::ptrdiff_t>(first) + 1,
                  begins.begin() + static_cast<std::ptrdiff_t>(end), true);
    }
    addGrounds(begins);
    return begins;
  }

 private:
  const VNKLine& line(std::size_t i) const { return facts_.page.lines[galley_.lines[i]]; }

  // Whether a ground as wide as the frame begins or ends between two of its lines, and a sentence, too.
  void addGrounds(std::vector<bool>& begins) const {
    const Rect& frame = galley_.box;
    for (const Rect& ground : vnkPageGetObstacles(facts_.page, galley_.turn).pictures) {
      if (ground.left > frame.left + kVNKSameWall || ground.right < frame.right - kVNKSameWall) continue;
      const auto isOn = [&ground](const VNKLine& each) {
        const double middle = each.base + 0.3 * each.size;
        return middle < ground.top && middle > ground.bottom;
      };
      for (std::size_t i = 1; i < begins.size(); ++i)
        if (line(i - 1).sentenceEnd && !line(i).lower && isOn(line(i - 1)) != isOn(line(i))) begins[i] = true;
    }
  }

  static bool goesOn(const VNKLine& above, const VNKLine& next) {
    constexpr double kFar = 1.7;  // ems
    return vnkIsSameSize(above.size, next.size) && above.base - next.base < kFar * next.size;
  }

  // Of running text hardly three lines end where a sentence does, but at the edge. Two may.
  bool areSentences(std::size_t first, std::size_t end) const {
    constexpr std::size_t kEnough = 3;
    for (std::size_t i = first; i < end; ++i) {
      const VNKLine& each = line(i);
      if (!each.sentenceEnd || each.hyphen || each.fixed || (i > first && each.lower)) return false;
      if (i > first && vnkIsSamePlace(each.right, line(i - 1).right)) return false;
      if (facts_.linesAround.edge() && vnkIsSamePlace(each.right, *facts_.linesAround.edge())) return false;
    }
    return end - first >= kEnough || (end - first == 2 && areTwo(line(first), line(first + 1)));
  }

  // They are set unlike each other, or on a page where no text goes on from line to line, and had room for more.
  bool areTwo(const VNKLine& above, const VNKLine& next) const {
    constexpr double kRoom = 4;  // ems behind the next word
    const double right = std::min(facts_.margins[galley_.turn].right, facts_.beside.FindRight(galley_));
    if (right - above.right < above.blank + next.firstWord + kRoom * above.size) return false;
    return vnkIsSamePlace(above.left, next.left) && (above.font != next.font || !hasRunningText());
  }

  bool hasRunningText() const {
    return std::ranges::any_of(facts_.page.galleys, [this](const VNKGalley& galley) {
      return !galley.running && std::ranges::any_of(galley.lines | std::views::drop(1),
                                                    [this](std::uint32_t i) { return facts_.page.lines[i].lower; });
    });
  }

  const VNKParaFacts& facts_;
  const VNKGalley& galley_;
};

}  // namespace

std::vector<bool> vnkFindSentenceLines(const VNKParaFacts& facts, const VNKGalley& galley) {
  return Finder(facts, galley).Run();
}
