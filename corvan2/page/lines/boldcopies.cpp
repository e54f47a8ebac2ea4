#include "corvan2/page/lines/boldcopies.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <map>
#include <optional>
#include <span>
#include <tuple>
#include <unordered_map>
#include <utility>
#include <vector>

#include "corvan2/page/basics/vnkpage.h"
#include "dkd/document/dkpage.h"
#include "dkd/document/dksettings.h"
#include "dkd/layout/dkgalleyio.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextsplit.h"
#include "dkd/visual/dkvisquery.h"

namespace {

constexpr double kBeside = 0.08, kSeen = 0.004;  // parts of the size: the most that copies are apart, and the least
constexpr double kSameSize = 5e-4;               // points: copies differ by what single precision loses
constexpr double kSamePlace = 0.01, kFarthest = 1e7;  // points, of the grid in which copies are looked for
constexpr int kMostBetween = 200;                     // objects from one copy to the next

bool samePaint(const DKText* a, const DKText* b) {
  if (a == b || a->gstate == b->gstate) return a->mode == b->mode;
  const bool strokes = a->mode % 4 == 1 || a->mode % 4 == 2;
  return a->mode == b->mode && a->gstate && b->gstate && a->gstate->fillAlpha == b->gstate->fillAlpha &&
         dkColourEqual(a->gstate->fill, b->gstate->fill) &&
         (!strokes || dkColourEqual(a->gstate->stroke, b->gstate->stroke));
}

// Browsers write words with a soft shadow once more, so that they can be marked there.
bool isUnseenCopy(const DKText* below, const DKText* above) {
  return below->gstate->fillAlpha == 0 && above->gstate->fillAlpha > 0;
}

bool isBelow(const DKText* below, const DKText* above) {
  return isUnseenCopy(below, above) || vnkTextIsShadow(below, above);
}

bool isBefore(const VNKCopy& a, const VNKCopy& b) {
  return a.of != b.of ? std::less<>()(a.of, b.of) : a.ofFirst < b.ofFirst;
}

class CopyFinder {
 public:
  explicit CopyFinder(VNKPage& page) : page_(page), root_(dkPageGetContent(page.page)->root) {}

  void Run() {
    std::vector<bool> isCopy(page_.words.size());
    findStrips(isCopy);
    for (std::uint32_t i = 0; i < page_.words.size(); ++i) {
      const VNKWord& word = page_.words[i];
      if (isCopy[i] || word.blank || word.length == 0 || !std::isfinite(word.left + word.right + word.base + word.size))
        continue;
      const std::size_t text = std::hash<istrview>()(vnkWordText(page_, word));
      const std::optional<std::uint32_t> below = findBelow(word, text);
      if (!below) {
        known_[placeOf(text, scaleOf(word.size), word.left, word.base)].push_back(i);
        continue;
      }
      const VNKWord& first = page_.words[*below];
      if (isBelow(first.text, word.text)) {
        for (VNKCopy& copy : page_.copies)
          if (copy.of == first.text && copy.ofFirst == first.first) copy.of = word.text, copy.ofFirst = word.first;
        page_.copies.push_back({first.text, first.first, first.end, word.text, word.first, false});
        isCopy[*below] = true;
        std::ranges::replace(known_[placeOf(text, scaleOf(first.size), first.left, first.base)], *below, i);
        continue;
      }
      const double apart = std::hypot(word.left - first.left, word.base - first.base);
      page_.copies.push_back({word.text, word.first, word.end, first.text, first.first, apart > kSeen * word.size});
      isCopy[i] = true;
    }
    findRims(isCopy);
    if (page_.copies.empty()) return;
    std::stable_sort(page_.copies.begin(), page_.copies.end(), isBefore);
    std::size_t i = 0;
    std::erase_if(page_.words, [&](const VNKWord&) { return isCopy[i++]; });
  }

 private:
  // Texts of one line that lie on each other, of which clips show other parts. The one with most letters stays, and of
  // several the last, for the grounds of later strips lie on the others.
  void findStrips(std::vector<bool>& isCopy) {
    const auto placeOf = [](double at) { return std::lround(std::clamp(at, -kFarthest, kFarthest) / kSamePlace); };
    std::map<std::tuple<const DKFont*, std::uint16_t, long, long>, std::vector<std::pair<const DKText*, std::size_t>>>
        lines;
    for (std::size_t i = 0; i < page_.words.size(); ++i) {
      const VNKWord& word = page_.words[i];
      if (!word.text->layout && (i == 0 || word.text != page_.words[i - 1].text))
        lines[{word.text->font, word.turn, placeOf(word.base), placeOf(word.size)}].emplace_back(word.text, i);
    }
    std::map<const DKText*, const DKText*> wholes;
    for (auto& [place, texts] : lines) {
      std::ranges::sort(texts, {}, [](const auto& each) { return each.first->bbox.left; });
      for (auto one = texts.begin(); one != texts.end(); ++one) {
        for (auto other = one + 1; other != texts.end() && other->first->bbox.left < one->first->bbox.right; ++other) {
          if (!samePaint(one->first, other->first) || !areStrips(*one->first, *other->first)) continue;
          const auto rank = [](const auto& each) { return std::pair(dkTextGetCodeCount(each.first), each.second); };
          const auto [strip, whole] =
              std::minmax(*one, *other, [&](const auto& a, const auto& b) { return rank(a) < rank(b); });
          wholes[strip.first] = whole.first;
        }
      }
    }
    for (std::size_t i = 0; !wholes.empty() && i < page_.words.size(); ++i) {
      const VNKWord& word = page_.words[i];
      const DKText* whole = word.text;
      for (auto known = wholes.find(whole); known != wholes.end(); known = wholes.find(whole)) whole = known->second;
      const VNKWord* below = whole == word.text ? nullptr : findWordOf(whole, word);
      if (!below) continue;
      page_.copies.push_back({word.text, word.first, word.end, below->text, below->first, false});
      isCopy[i] = true;
    }
  }
  // Whether clips leave more of one text than of another one that is as high.
  bool areStrips(const DKText& one, const DKText& other) const {
    constexpr double kMore = 0.1;  // points
    const auto findSeen = [this](const DKText& text, Rect& seen) {
      Rect free;
      return dkVisGetVisibleRect(page_.page, &text, free) && rectIntersect(seen, free, text.bbox);
    };
    Rect a, b;
    return findSeen(one, a) && findSeen(other, b) &&
           std::max(std::fabs(a.top - b.top), std::fabs(a.bottom - b.bottom)) > kMore;
  }
  // The word of a text that stands where most of another one does. Where the strip lacks letters, its words may lie
  // over the ends of two.
  const VNKWord* findWordOf(const DKText* text, const VNKWord& like) const {
    const VNKWord* found = nullptr;
    double most = 0, all = 0;
    for (const VNKWord& word : page_.words) {
      const double common = std::min(word.right, like.right) - std::max(word.left, like.left);
      if (word.text != text || common <= 0) continue;
      all += common;
      if (common > most && !word.blank) most = common, found = &word;
    }
    return 2 * all > like.right - like.left ? found : nullptr;
  }

  // The rim of large letters may be drawn letter by letter, below or above the word itself.
  void findRims(std::vector<bool>& isCopy) {
    const auto isLetter = [&](std::size_t i) {
      const VNKWord& word = page_.words[i];
      return word.length == 1 && !word.blank && !isCopy[i] && word.text->mode % 4 != 0;
    };
    const auto goesOn = [&](const VNKWord& word, const VNKWord& next) {
      return word.letters + word.length == next.letters && word.text->font == next.text->font &&
             word.turn == next.turn && std::fabs(word.size - next.size) < kSameSize &&
             std::fabs(word.base - next.base) < kSameSize;
    };
    for (std::size_t first = 0, end; first < page_.words.size(); first = end) {
      end = first + 1;
      if (!isLetter(first)) continue;
      VNKWord all = page_.words[first];
      for (; end < page_.words.size() && isLetter(end) && goesOn(page_.words[end - 1], page_.words[end]); ++end) {
        ++all.length;
        all.right = page_.words[end].right;
      }
      const auto isWord = [&](const VNKWord& word) {
        return !isCopy[static_cast<std::size_t>(&word - page_.words.data())] && word.length == all.length &&
               word.text->mode % 4 == 0 && areAtOnePlace(word, all) &&
               vnkWordText(page_, word) == vnkWordText(page_, all);
      };
      const auto word = all.length > 1 ? std::ranges::find_if(page_.words, isWord) : page_.words.end();
      if (word == page_.words.end()) continue;
      for (std::size_t i = first; i < end; ++i) {
        const VNKWord& letter = page_.words[i];
        page_.copies.push_back({letter.text, letter.first, letter.end, word->text, word->first, false});
        isCopy[i] = true;
      }
    }
  }

  // Words that may lie on each other read the same and stand in the same square or beside its edge. Squares grow with
  // the size of the letters, by powers of two. A place is known by one number of all that.
  static std::size_t placeOf(std::size_t text, int scale, double x, double y) {
    std::size_t place = text;
    for (const std::int64_t part : {std::int64_t{scale}, squareOf(x, scale), squareOf(y, scale)})
      place = place * 1'000'003 + static_cast<std::size_t>(part);
    return place;
  }
  static int scaleOf(double size) { return std::ilogb(std::max(size, kSameSize)); }
  static std::int64_t squareOf(double at, int scale) {
    constexpr double kFarthest = 1e15;
    return static_cast<std::int64_t>(std::clamp(std::floor(std::ldexp(at, -scale)), -kFarthest, kFarthest));
  }

  // The first one; each of several copies counts as one of that.
  std::optional<std::uint32_t> findBelow(const VNKWord& word, std::size_t text) const {
    const double reach = kBeside * word.size;
    std::array<std::size_t, 8> places;
    auto end = places.begin();
    const int small = scaleOf(word.size - kSameSize), large = scaleOf(word.size + kSameSize);
    for (int scale = small; scale <= large; ++scale) {
      const auto isOne = [&](double at) { return squareOf(at - reach, scale) == squareOf(at + reach, scale); };
      const bool oneColumn = isOne(word.left), oneRow = isOne(word.base);
      for (const double right : {-reach, reach}) {
        for (const double up : {-reach, reach}) {
          if ((right > 0 && oneColumn) || (up > 0 && oneRow)) continue;
          *end++ = placeOf(text, scale, word.left + right, word.base + up);
        }
      }
    }
    std::optional<std::uint32_t> below;
    for (const std::size_t place : std::span(places.begin(), end)) {
      const auto found = known_.find(place);
      if (found == known_.end()) continue;
      // Of those that were parted from it one by one, the last ones tell enough.
      const std::vector<std::uint32_t>& alike = found->second;
      const auto first = alike.end() - std::min<std::ptrdiff_t>(kMostBetween, std::ssize(alike));
      const auto lies = std::find_if(first, alike.end(), [&](std::uint32_t k) { return liesOn(word, page_.words[k]); });
      if (lies != alike.end()) below = std::min(below.value_or(*lies), *lies);
    }
    return below;
  }

  // Two texts may have become alike by what was typed into them.
  static bool areTwoTexts(const DKText* a, const DKText* b) {
    return a->layout && b->layout && a->layout->frame != b->layout->frame;
  }
  static bool areAtOnePlace(const VNKWord& word, const VNKWord& below) {
    return !areTwoTexts(word.text, below.text) && word.turn == below.turn &&
           (word.text->font == below.text->font || isUnseenCopy(below.text, word.text)) &&
           std::fabs(word.size - below.size) < kSameSize && std::fabs(word.left - below.left) < kBeside * word.size &&
           std::fabs(word.right - below.right) < kBeside * word.size &&
           std::fabs(word.base - below.base) < kBeside * word.size;
  }
  bool liesOn(const VNKWord& word, const VNKWord& below) const {
    return areAtOnePlace(word, below) && (samePaint(word.text, below.text) || isBelow(below.text, word.text)) &&
           vnkWordText(page_, word) == vnkWordText(page_, below) && !isParted(below.text, word.text);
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
  std::unordered_map<std::size_t, std::vector<std::uint32_t>> known_;
};

}  // namespace

bool vnkTextIsShadow(const DKText* below, const DKText* above) {
  const double size = above->size * std::hypot(above->matrix.c, above->matrix.d);
  const double apart = std::hypot(above->matrix.e - below->matrix.e, above->matrix.f - below->matrix.f);
  const auto fills = [](const DKText* text) { return text->mode == 0 && text->gstate && text->gstate->fillAlpha > 0; };
  return apart > kSeen * size && apart < 2 * kBeside * size && fills(below) && fills(above) &&
         (below->gstate->fillAlpha < above->gstate->fillAlpha ||
          !dkColourEqual(below->gstate->fill, above->gstate->fill));
}

std::span<const VNKCopy> vnkWordGetCopies(const VNKPage& page, const VNKWord& word) {
  const VNKCopy like{nullptr, 0, 0, word.text, word.first, false};
  const auto [first, last] = std::equal_range(page.copies.begin(), page.copies.end(), like, isBefore);
  return {first, last};
}

void vnkPageDropCopies(VNKPage& page) {
  if (dkSettings().detectBold) CopyFinder(page).Run();
}
