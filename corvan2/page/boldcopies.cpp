// Many programs print bold letters by printing the usual ones twice or more, each a little beside the last. For people
// who edit them they are one text.
#include <algorithm>
#include <cmath>
#include <functional>
#include <map>

#include "corvan2/page/vnkpage.h"
#include "dkd/document/dkpage.h"
#include "dkd/document/dksettings.h"
#include "dkd/layout/dkgalleyio.h"
#include "dkd/visual/dkpagecontent.h"

namespace {

constexpr double kBeside = 0.08, kSeen = 0.004;  // parts of the size: the most that copies are apart, and the least
constexpr double kSameSize = 5e-4;
constexpr int kMostBetween = 200;  // objects from one copy to the next

bool samePaint(const DKText* a, const DKText* b) {
  if (a == b || a->gstate == b->gstate) return a->mode == b->mode;
  return a->mode == b->mode && a->gstate && b->gstate && dkColourEqual(a->gstate->fill, b->gstate->fill) &&
         dkColourEqual(a->gstate->stroke, b->gstate->stroke);
}

bool isBefore(const VNKCopy& a, const VNKCopy& b) {
  return a.of != b.of ? std::less<>()(a.of, b.of) : a.ofFirst < b.ofFirst;
}

class CopyFinder {
 public:
  explicit CopyFinder(VNKPage& page) : page_(page), root_(dkPageGetContent(page.page)->root) {}

  void Run() {
    // Words that may lie on each other, by what they read.
    std::map<istrview, std::vector<std::uint32_t>> known;
    std::vector<bool> isCopy(page_.words.size());
    for (std::uint32_t i = 0; i < page_.words.size(); ++i) {
      const VNKWord& word = page_.words[i];
      if (word.blank || word.length == 0) continue;
      std::vector<std::uint32_t>& alike = known[vnkWordText(page_, word)];
      const auto below =
          std::find_if(alike.begin(), alike.end(), [&](std::uint32_t k) { return liesOn(word, page_.words[k]); });
      if (below == alike.end()) {
        alike.push_back(i);
        continue;
      }
      const VNKWord& first = page_.words[*below];
      const double apart = std::hypot(word.left - first.left, word.base - first.base);
      page_.copies.push_back({word.text, word.first, word.end, first.text, first.first, apart > kSeen * word.size});
      isCopy[i] = true;
    }
    if (page_.copies.empty()) return;
    std::stable_sort(page_.copies.begin(), page_.copies.end(), isBefore);
    std::size_t i = 0;
    std::erase_if(page_.words, [&](const VNKWord&) { return isCopy[i++]; });
  }

 private:
  // Two texts may have become alike by what was typed into them.
  static bool areTwoTexts(const DKText* a, const DKText* b) {
    return a->layout && b->layout && a->layout->frame != b->layout->frame;
  }
  bool liesOn(const VNKWord& word, const VNKWord& below) const {
    return !areTwoTexts(word.text, below.text) && word.turn == below.turn && word.text->font == below.text->font &&
           std::fabs(word.size - below.size) < kSameSize && std::fabs(word.left - below.left) < kBeside * word.size &&
           std::fabs(word.right - below.right) < kBeside * word.size &&
           std::fabs(word.base - below.base) < kBeside * word.size && samePaint(word.text, below.text) &&
           !isParted(below.text, word.text);
  }

  // Whether a picture or a shape lies between them.
  bool isParted(const DKText* below, const DKText* above) const {
    const DKVisual* each = below;
    for (int i = 0; each && each != above; ++i, each = dkVisGetNextInTree(each, root_)) {
      const bool paints =
          each->kind != DKVisualKind::Text && each->kind != DKVisualKind::Mark && each->kind != DKVisualKind::Group;
      if (i == kMostBetween || (paints && rectOverlap(each->bbox, above->bbox))) return true;
    }
    return !each;
  }

  VNKPage& page_;
  const DKGroup* root_;
};

}  // namespace

std::span<const VNKCopy> vnkWordGetCopies(const VNKPage& page, const VNKWord& word) {
  const VNKCopy like{nullptr, 0, 0, word.text, word.first, false};
  const auto [first, last] = std::equal_range(page.copies.begin(), page.copies.end(), like, isBefore);
  return {first, last};
}

void vnkPageDropCopies(VNKPage& page) {
  if (dkSettings().detectBold) CopyFinder(page).Run();
}
