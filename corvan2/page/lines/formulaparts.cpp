#include "corvan2/page/lines/formulaparts.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "dkd/document/dkpage.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dktextsplit.h"
#include "global/ichartype.h"

namespace {

// In ems of the text.
constexpr double kBlank = 0.6;        // at most, between a part and the words beside it
constexpr double kTouches = 0.12;     // that letters may reach over each other
constexpr double kAxis = 0.25;        // from the baseline up to the bars of fractions
constexpr double kOffAxis = 0.08;     // that programs differ in
constexpr double kSmall = 0.85;       // times the size of the text: raised and lowered letters
constexpr std::size_t kText = 3;      // words of running text
constexpr std::size_t kMost = 5'000;  // objects; drawings have no fractions

class PartJoiner {
 public:
  explicit PartJoiner(VNKPage& page) : page_(page) {}

  void Run() {
    for (VNKLine& line : page_.lines) {
      if (!isHanging(line)) continue;
      lower(line);
      joinHanging(line);
    }
    joinOver();
    for (VNKLine& line : page_.lines)
      if (isOpen(line) && line.words.size() == 1) joinAccent(line);
    if (std::ranges::none_of(page_.lines, [this](const VNKLine& line) { return isText(line); })) return;
    constexpr double kShortest = 2;  // points
    const std::vector<VNKDrawn> drawn = vnkPageFindDrawn(page_.page, kShortest, kMost + 1);
    if (drawn.size() > kMost) return;
    for (std::uint16_t turn = 0; turn < page_.turns.size(); ++turn) {
      DKMatrix upright;
      if (!calcInverseMatrix(upright, page_.turns[turn])) continue;
      for (const VNKDrawn& each : drawn) joinFraction(dkRectTransform(each.box, upright), turn);
    }
  }

 private:
  const VNKWord& word(std::uint32_t i) const { return page_.words[i]; }
  static bool isOpen(const VNKLine& line) { return !line.words.empty() && !line.stored; }
  bool isSmallIn(const VNKLine& line, std::uint32_t i) const { return word(i).size < kSmall * line.size; }

  // Whether the ink of all its large signs hangs from the baseline, as roots, sums and brackets do in the fonts of
  // formulas.
  bool isHanging(const VNKLine& line) const {
    constexpr std::size_t kFew = 6;
    if (!isOpen(line) || line.words.size() > kFew) return false;
    return std::ranges::all_of(line.words,
                               [&](std::uint32_t i) { return isSmallIn(line, i) || isHangingSign(word(i)); });
  }
  std::optional<Rect> inkOf(const VNKWord& sign) const {
    Rect ink;
    DKMatrix upright;
    if (!dkTextGetInk(sign.text, ink) || !calcInverseMatrix(upright, page_.turns[sign.turn])) return {};
    return dkRectTransform(ink, upright);
  }
  bool isHangingSign(const VNKWord& sign) const {
    constexpr double kUp = 0.15, kDown = 0.5;                                  // ems
    if (sign.length != 1 || dkTextGetCodeCount(sign.text) != 1) return false;  // fonts may call a bracket "Å"
    const std::optional<Rect> ink = inkOf(sign);
    return ink && ink->top < sign.base + kUp * sign.size && ink->bottom < sign.base - kDown * sign.size;
  }

  // Large signs have no ink above their baseline, whatever their font says: the text above them has room there.
  void lower(const VNKLine& line) {
    for (const std::uint32_t i : line.words) {
      VNKWord& sign = page_.words[i];
      if (isSmallIn(line, i)) continue;
      if (const std::optional<Rect> ink = inkOf(sign))
        sign.ascent = std::min(sign.ascent, static_cast<float>(ink->top - sign.base));
    }
  }

  bool isText(const VNKLine& line) const {
    const auto isWord = [this](std::uint32_t i) {
      const istrview text = vnkWordText(page_, word(i));
      return text.size() > 1 && vnkIsAlpha(char32_t{text[0]}) && vnkIsAlpha(char32_t{text[1]});
    };
    return isOpen(line) && static_cast<std::size_t>(std::ranges::count_if(line.words, isWord)) >= kText;
  }
  // Signs part a line of text into pieces, of which some are no text.
  bool isOfText(const VNKLine& piece) const {
    constexpr double kNear = 6;  // ems
    return std::ranges::any_of(page_.lines, [&](const VNKLine& other) {
      const double size = std::min(piece.size, other.size);  // a brace may be much larger
      return other.turn == piece.turn && std::abs(other.base - piece.base) < kTouches * size &&
             std::max(other.left - piece.right, piece.left - other.right) < kNear * size && isText(other);
    });
  }

  // How far a part stands beside the words of a line, or 0 for a gap between them; nothing when it lies on a word.
  std::optional<double> findGap(const VNKLine& line, double left, double right) const {
    const double touches = kTouches * line.size;
    for (const std::uint32_t i : line.words) {
      const VNKWord& each = word(i);
      if (!each.blank && each.size > kSmall * line.size &&
          std::min(each.right, right) - std::max(each.left, left) > touches)
        return {};
    }
    return std::max({left - line.right, line.left - right, 0.0});
  }
  template <class Fits>
  VNKLine* findLine(std::uint16_t turn, double left, double right, const Fits& fits) const {
    VNKLine* found = nullptr;
    double nearest = HUGE_VAL;
    for (VNKLine& line : page_.lines) {
      if (line.turn != turn || !isOpen(line) || !fits(line)) continue;
      const std::optional<double> gap = findGap(line, left, right);
      if (gap && *gap < std::min(nearest, kBlank * line.size) && isOfText(line)) found = &line, nearest = *gap;
    }
    return found;
  }

  static void join(VNKLine& line, VNKLine& part) {
    line.words.insert(line.words.end(), part.words.begin(), part.words.end());
    line.left = std::min(line.left, part.left);
    line.right = std::max(line.right, part.right);
    part.words.clear();
  }

  void joinHanging(VNKLine& sign) {
    constexpr double kLowest = 0.3, kHighest = 1.6;  // ems
    VNKLine* line = findLine(sign.turn, sign.left, sign.right, [&](const VNKLine& each) {
      const double up = (sign.base - each.base) / each.size;
      return up > kLowest && up < kHighest && each.size > kSmall * sign.size / kHighest && !isHanging(each);
    });
    if (!line) return;
    const VNKWord& large = word(*std::ranges::max_element(sign.words, {}, [this](auto i) { return word(i).size; }));
    const Rect ink = inkOf(large).value_or(Rect{});
    join(*line, sign);
    for (VNKLine& limit : page_.lines)
      if (isLimit(limit, ink, *line)) join(*line, limit);
  }
  // What stands above a sign and below it, or right behind these ends.
  bool isLimit(const VNKLine& limit, const Rect& sign, const VNKLine& line) const {
    constexpr double kBeside = 0.8, kAbove = 0.6, kBelow = 1, kWidest = 4;  // ems
    const double size = line.size;
    return &limit != &line && limit.turn == line.turn && isOpen(limit) && limit.size < kSmall * size &&
           limit.right - limit.left < kWidest * size && limit.left > sign.left - kBeside * size &&
           limit.left < sign.right + kBeside * size && limit.base < sign.top + kAbove * size &&
           limit.base > sign.bottom - kBelow * size;
  }

  // "lim" over small letters, which were drawn with the signs behind them.
  void joinOver() {
    constexpr std::size_t kFew = 2;  // words, such as "lim sup"
    std::vector<VNKLine*> withSmall;
    for (VNKLine& line : page_.lines)
      if (isOpen(line) && line.words.size() > 1 &&
          std::ranges::any_of(line.words, [&](std::uint32_t i) { return isSmallIn(line, i); }))
        withSmall.push_back(&line);
    for (VNKLine& name : page_.lines) {
      if (!isOpen(name) || name.words.size() > kFew) continue;
      const auto line = std::ranges::find_if(withSmall, [&](const VNKLine* each) { return isOver(name, *each); });
      if (line != withSmall.end()) join(**line, name);
    }
  }
  bool isOver(const VNKLine& name, const VNKLine& line) const {
    if (&line == &name || line.turn != name.turn || !isOpen(line) ||
        std::abs(line.base - name.base) > kTouches / 2 * line.size || name.size < kSmall * line.size ||
        name.left > line.right || name.right < line.left || !findGap(line, name.left, name.right))
      return false;
    const double middle = (name.left + name.right) / 2;
    return std::ranges::any_of(line.words, [&](std::uint32_t i) {
      return isSmallIn(line, i) && word(i).left < middle && word(i).right > middle;
    });
  }

  // Wide accents are drawn by themselves, over a letter amid the text. Marks below the line above may stand as high,
  // but over words.
  void joinAccent(VNKLine& accent) {
    constexpr double kLow = 0.4, kHigh = 1.2, kFlat = 0.4, kWider = 0.3;  // ems from the baseline below it; its height
    constexpr int kLetters = 2;
    const VNKWord& sign = word(accent.words.front());
    if (sign.length != 1 || dkTextGetCodeCount(sign.text) != 1) return;
    const std::optional<Rect> ink = inkOf(sign);
    if (!ink || ink->height() > kFlat * sign.size) return;
    const auto isOver = [&](std::uint32_t i) {
      const VNKWord& letter = word(i);
      const double wider = kWider * letter.size;
      return letter.length <= kLetters && !letter.blank && vnkIsAlpha(char32_t{vnkWordText(page_, letter)[0]}) &&
             ink->left > letter.left - wider && ink->right < letter.right + wider;
    };
    const auto isUnder = [&](const VNKLine& line) {
      return &line != &accent && line.turn == accent.turn && isOpen(line) &&
             ink->bottom > line.base + kLow * line.size && ink->top < line.base + kHigh * line.size &&
             std::ranges::any_of(line.words, isOver) && isOfText(line);
    };
    const auto line = std::ranges::find_if(page_.lines, isUnder);
    if (line != page_.lines.end()) join(*line, accent);
  }

  // Lines between cells are no bars of fractions beside the text of another cell.
  bool areInOneCell(const VNKLine& line, const VNKLine& part) const {
    const auto cellOf = [this](const VNKLine& each) {
      return vnkPageFindCell(page_, each.turn, {(each.left + each.right) / 2, each.base + kAxis * each.size});
    };
    return cellOf(line) == cellOf(part);
  }

  // What stands over its bar, and what stands under it, with their own raised and lowered letters.
  void joinFraction(const Rect& bar, std::uint16_t turn) {
    constexpr double kThick = 1.5, kInset = 1;                  // points
    constexpr double kWidest = 15;                              // ems
    constexpr double kHighest = 0.95, kLow = 0.2, kDown = 1.3;  // ems from the bar to their baselines
    if (bar.height() > kThick) return;
    const double middle = (bar.top + bar.bottom) / 2;
    VNKLine* line = findLine(turn, bar.left, bar.right, [&](const VNKLine& each) {
      return std::abs(each.base + kAxis * each.size - middle) < kOffAxis * each.size &&
             bar.width() < kWidest * each.size;
    });
    if (!line) return;
    std::vector<VNKLine*> over, under;
    for (VNKLine& part : page_.lines) {
      if (&part == line || part.turn != turn || !isOpen(part) || part.left < bar.left - kInset ||
          part.right > bar.right + kInset || part.size > line->size / kSmall || !areInOneCell(*line, part))
        continue;
      const double up = (part.base - middle) / line->size;
      if (up > 0 && up < kHighest) over.push_back(&part);
      if (up < -kLow && up > -kDown) under.push_back(&part);
    }
    if (over.empty() || under.empty()) return;
    for (VNKLine* part : over) join(*line, *part);
    for (VNKLine* part : under) join(*line, *part);
  }

  VNKPage& page_;
};

}  // namespace

void vnkPageJoinFormulaParts(VNKPage& page) {
  PartJoiner(page).Run();
}
