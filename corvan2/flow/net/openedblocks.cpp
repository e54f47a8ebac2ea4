#include "corvan2/flow/net/openedblocks.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <numeric>
#include <unordered_map>
#include <utility>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/rules.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextreplace.h"
#include "dkd/visual/dkvisquery.h"
#include "global/ichartype.h"

namespace {

struct Line {
  const VNKTextPiece* first;
  double right;
  bool own;     ///< some of it is edited
  bool digits;  ///< it has some
  Point begin() const { return first->words.begin; }
  double size() const { return first->words.size; }
};

std::vector<Line> findLines(const std::vector<VNKTextPiece>& pieces) {
  constexpr double kBlank = 0.6;  // ems between words of one line
  std::vector<Line> lines;
  std::vector<const VNKTextPiece*> row;
  for (auto piece = pieces.rbegin(); piece != pieces.rend();) {
    row.clear();
    const double base = piece->words.begin.y;
    for (; piece != pieces.rend() && vnkIsSamePlace(piece->words.begin.y, base); ++piece) row.push_back(&*piece);
    std::ranges::sort(row, {}, [](const VNKTextPiece* each) { return each->words.begin.x; });
    const std::size_t before = lines.size();
    for (const VNKTextPiece* each : row) {
      const bool own = !each->words.text, digits = vnkHasDigit(dkTextGetString(each->text));
      if (lines.size() > before && each->words.begin.x - lines.back().right < kBlank * each->words.size) {
        lines.back().right = std::max(lines.back().right, each->right);
        lines.back().own |= own;
        lines.back().digits |= digits;
      } else {
        lines.push_back({each, each->right, own, digits});
      }
    }
  }
  return lines;
}

// Whether people see both as lines of one text or list: they have the same letters and one edge, or one middle.
bool areAlike(const Line& upper, const Line& lower) {
  const Point a = upper.begin(), b = lower.begin();
  return upper.first->text->font == lower.first->text->font && vnkIsSameSize(upper.size(), lower.size()) &&
         (vnkIsNear(a.x, b.x) || vnkIsNear(upper.right, lower.right) ||
          vnkIsNear((a.x + upper.right) / 2, (b.x + lower.right) / 2));
}

bool areLevel(const Line& one, const Line& other) {
  return vnkIsSamePlace(one.begin().y, other.begin().y);
}

// Lines that people see as one text or list.
struct Block {
  std::vector<const Line*> lines;
  double left = HUGE_VAL, right = -HUGE_VAL;
  bool own = false;  ///< it is edited

  void Add(const Line& line) {
    lines.push_back(&line);
    left = std::min(left, line.begin().x), right = std::max(right, line.right);
    own |= line.own;
  }

  bool HasValues() const {
    const auto values =
        std::ranges::count_if(lines, [](const Line* line) { return vnkTextIsValue(line->first->text); });
    return 2 * values > std::ssize(lines);
  }

  // Short names before longer texts. Addresses have numbers, and are about as wide as each other.
  bool IsNamesOf(const Block& text) const {
    constexpr double kWider = 1.8;
    return lines.size() > 2 && left < text.left && text.right - text.left > kWider * (right - left) &&
           std::ranges::none_of(lines, &Line::digits);
  }

  // Most of its lines stand in rows of three texts or more.
  bool IsOfTable(const std::vector<Line>& all) const {
    constexpr double kSign = 1.2;  // ems that bullets are wide
    const auto isInRow = [&](const Line* line) {
      return std::ranges::count_if(all, [&](const Line& other) {
               return areLevel(*line, other) && other.right - other.begin().x > kSign * other.size();
             }) > 2;
    };
    return 2 * std::ranges::count_if(lines, isInRow) >= std::ssize(lines);
  }

  // A name, and below it streets and towns with their numbers.
  bool IsAddress() const {
    constexpr std::size_t kMost = 7;  // lines
    return lines.size() > 2 && lines.size() <= kMost && !lines.front()->digits && !HasValues() &&
           std::ranges::any_of(lines, &Line::digits);
  }

  // Programs draw a row of a table or list before the next one, but a text of several lines before the one beside it.
  // Only addresses may have been typed in rows, and are none.
  bool IsDrawnInRowsWith(const Block& text) const {
    constexpr std::size_t kFewest = 2;  // lines in each
    if (std::min(lines.size(), text.lines.size()) < kFewest || (IsAddress() && text.IsAddress())) return false;
    std::vector<std::pair<std::size_t, bool>> turns;
    for (const Line* line : lines) turns.emplace_back(line->first->turn, false);
    for (const Line* line : text.lines) turns.emplace_back(line->first->turn, true);
    std::ranges::sort(turns);
    const auto isOther = [](const auto& one, const auto& next) { return one.second != next.second; };
    std::size_t changes = 0;
    for (std::size_t i = 1; i < turns.size(); ++i) changes += isOther(turns[i - 1], turns[i]);
    return changes > std::min(lines.size(), text.lines.size());
  }

  // Names and what belongs to them are rows: figures, and what stands near its name or looks otherwise. Two addresses
  // or lists beside each other look alike, and have more white between them. But labels that have left their texts are
  // worse than a hole in a list.
  bool IsInRowsWith(const Block& text) const {
    constexpr double kMost = 0.65, kApart = 2.5;  // the second: ems
    const auto isLevel = [&text](const Line* line) {
      return std::ranges::any_of(text.lines, [line](const Line* other) { return areLevel(*line, *other); });
    };
    if (static_cast<double>(std::ranges::count_if(lines, isLevel)) <
        kMost * static_cast<double>(std::min(lines.size(), text.lines.size())))
      return false;
    const double white = std::max(text.left - right, left - text.right);
    const auto looksAlike = [this](const Line* other) {
      const Line& own = *lines.front();
      const DKText *one = own.first->text, *two = other->first->text;
      return one->font == two->font && vnkIsSameSize(own.size(), other->size()) &&
             dkColourEqual(one->gstate->fill, two->gstate->fill);
    };
    return IsDrawnInRowsWith(text) || IsNamesOf(text) || text.IsNamesOf(*this) || HasValues() || text.HasValues() ||
           white < kApart * lines.front()->size() || std::ranges::none_of(text.lines, looksAlike);
  }
};

}  // namespace

VNKBlocksBefore::VNKBlocksBefore(const std::vector<VNKTextPiece>& pieces, const std::vector<VNKDrawn>& drawn) {
  constexpr double kNearest = 0.7, kFarthest = 2.25;  // ems between their baselines; rows of tables are farther apart
  const std::vector<Line> lines = findLines(pieces);
  std::vector<std::size_t> blocks(lines.size());
  std::iota(blocks.begin(), blocks.end(), 0);
  std::vector<std::pair<std::size_t, std::size_t>> pairs;
  for (std::size_t i = 0; i < lines.size(); ++i) {
    const Line& upper = lines[i];
    for (std::size_t k = i + 1; k < lines.size(); ++k) {
      const Line& lower = lines[k];
      const double down = upper.begin().y - lower.begin().y;
      if (down > kFarthest * upper.size()) break;
      if (down < kNearest * upper.size() || lower.begin().x >= upper.right || lower.right <= upper.begin().x) continue;
      if (areAlike(upper, lower)) {
        pairs.emplace_back(i, k);
        blocks[k] = blocks[i];
      }
      break;
    }
  }
  std::unordered_map<std::size_t, Block> found;
  for (std::size_t i = 0; i < lines.size(); ++i) found[blocks[i]].Add(lines[i]);
  Block edited;
  for (std::size_t i = 0; i < lines.size(); ++i)
    if (found[blocks[i]].own) edited.Add(lines[i]);
  if (!edited.own || edited.IsOfTable(lines)) return;
  // A line, or the edge of a ground: those of a table's rows go apart when one of them grows.
  const auto isParted = [&drawn](const Line& upper, const Line& lower) {
    const auto isBetween = [&](double edge) { return edge < upper.begin().y && edge > lower.begin().y; };
    return std::ranges::any_of(drawn, [&](const VNKDrawn& each) {
      return (isBetween(each.box.top) || isBetween(each.box.bottom)) && each.box.left < upper.right &&
             each.box.right > upper.begin().x;
    });
  };
  for (const auto& [i, k] : pairs) {
    const Line &upper = lines[i], &lower = lines[k];
    const Block& block = found.at(blocks[i]);
    // The lower one may be nearest to two, and belongs to the block of the last.
    if (block.own || lower.own || block.IsInRowsWith(edited) || isParted(upper, lower)) continue;
    const Point a = upper.begin(), b = lower.begin();
    neighbours_.push_back(
        {upper.first->words.text, lower.first->words.text, {b.x - a.x, a.y - b.y}, std::max(upper.right, lower.right)});
  }
}

int VNKBlocksBefore::CountHoles(const DKPage* page) const {
  constexpr double kOpened = 0.25;  // ems
  const auto isFilled = [page](const VNKWords& upper, const VNKWords& lower, double right) {
    const DKGroup* root = dkPageGetContent(const_cast<DKPage*>(page))->root;
    for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
      if (each->kind != DKVisualKind::Text || each->excluded) continue;
      const std::optional<VNKWords> words = vnkTextGetWords(static_cast<const DKText*>(each));
      if (words && words->begin.y < upper.begin.y - kVNKNear && words->begin.y > lower.begin.y + kVNKNear &&
          each->bbox.left < right && each->bbox.right > std::min(upper.begin.x, lower.begin.x))
        return true;
    }
    return false;
  };
  return static_cast<int>(std::ranges::count_if(neighbours_, [&](const Neighbours& each) {
    if (!vnkVisualIsThere(each.upper) || !vnkVisualIsThere(each.lower)) return false;
    const std::optional<VNKWords> upper = vnkTextGetWords(each.upper), lower = vnkTextGetWords(each.lower);
    return upper && lower && vnkIsNear(lower->begin.x - upper->begin.x, each.apart.x) &&
           upper->begin.y - lower->begin.y > each.apart.y + kOpened * upper->size &&
           !isFilled(*upper, *lower, each.right);
  }));
}
