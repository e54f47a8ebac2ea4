#include "corvan2/page/tree/drawnlists.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "corvan2/page/basics/rules.h"
#include "corvan2/page/tree/nodeslike.h"

namespace {

struct Strip {
  double left, right;
  double middle() const { return (left + right) / 2; }
  double width() const { return right - left; }
};

// Where white runs through all bands from top to bottom.
std::vector<Strip> findStrips(const std::vector<VNKBand>& bands) {
  constexpr double kLeast = 2;  // points
  std::vector<Strip> all, strips;
  for (const VNKBand& band : bands)
    for (const VNKNode* node : band)
      if (node->HasText()) all.push_back({node->box.left, node->box.right});
  std::ranges::sort(all, {}, &Strip::left);
  double right = HUGE_VAL;
  for (const auto& [from, to] : all) {
    if (from > right + kLeast) strips.push_back({right, from});
    right = right == HUGE_VAL ? to : std::max(right, to);
  }
  return strips;
}

// The texts that a band has between two sides, from left to right.
VNKBand textsBetween(const VNKBand& band, double left, double right) {
  VNKBand texts;
  std::ranges::copy_if(band, std::back_inserter(texts), [=](const VNKNode* node) {
    return node->HasText() && node->box.left > left && node->box.right < right;
  });
  std::ranges::sort(texts, {}, [](const VNKNode* text) { return text->box.left; });
  return texts;
}

bool isText(const VNKNode* node) {
  return node->kind == VNKNodeKind::Text;
}

// Whether the lines on both sides of a strip stand apart by other distances: rows have theirs at one height, but for
// the names of columns, which may have several lines, and the name of a sum.
bool areUneven(const std::vector<VNKBand>& bands, double strip) {
  constexpr std::size_t kLeast = 4;
  constexpr double kMore = 1.5, kRows = 0.8;  // points; of all lines
  std::vector<double> off;
  for (const VNKBand& band : bands) {
    const VNKBand before = textsBetween(band, -HUGE_VAL, strip), behind = textsBetween(band, strip, HUGE_VAL);
    const bool hasLines = std::ranges::any_of(band, [&band](const VNKNode* node) {
      return std::ranges::any_of(
          band, [node](const VNKNode* other) { return node != other && rectOverlapX(node->box, other->box); });
    });
    if (before.empty() || behind.empty() || hasLines) continue;
    if (!isText(before.back()) || !isText(behind.front())) return false;
    off.push_back(before.back()->base - behind.front()->base);
  }
  if (off.size() < kLeast) return false;
  std::ptrdiff_t level = 0;
  for (const double one : off)
    level = std::max(level, std::ranges::count_if(off, [&](double each) { return std::fabs(each - one) < kMore; }));
  return level + 1 < std::ssize(off) && static_cast<double>(level) < kRows * static_cast<double>(off.size());
}

// Whether what stands between two sides is a list by itself: names with their values.
bool isList(const std::vector<VNKBand>& bands, double left, double right) {
  std::ptrdiff_t rows = 0, numbers = 0;
  for (const VNKBand& band : bands) {
    const VNKBand texts = textsBetween(band, left, right);
    if (texts.size() < 2) continue;
    ++rows;
    numbers += isText(texts.front()) && vnkTextIsNumber(*texts.front());
  }
  return rows > 1 && 2 * numbers < rows;
}

// Whether most texts between two sides are numbers or times.
bool hasNumbers(const std::vector<VNKBand>& bands, double left, double right) {
  std::ptrdiff_t all = 0, numbers = 0;
  for (const VNKBand& band : bands)
    for (const VNKNode* text : textsBetween(band, left, right))
      ++all, numbers += isText(text) && vnkTextIsNumber(*text);
  return 2 * numbers > all;
}

// The strip between two lists with the same columns, such as times with their events: it is by far the widest one.
std::optional<double> findMiddle(const std::vector<VNKBand>& bands, const std::vector<Strip>& strips) {
  constexpr double kWider = 2;
  const std::size_t middle = strips.size() / 2;
  if (strips.size() < 3 || strips.size() % 2 == 0) return {};
  for (std::size_t i = 0; i < strips.size(); ++i)
    if (i != middle && strips[middle].width() < kWider * strips[i].width()) return {};
  std::vector<bool> numbers;
  for (std::size_t i = 0; i <= strips.size(); ++i)
    numbers.push_back(hasNumbers(bands, i == 0 ? -HUGE_VAL : strips[i - 1].middle(),
                                 i == strips.size() ? HUGE_VAL : strips[i].middle()));
  const auto half = numbers.begin() + static_cast<std::ptrdiff_t>(middle) + 1;
  const bool mixed = std::find(numbers.begin(), half, true) != half && std::find(numbers.begin(), half, false) != half;
  return mixed && std::equal(numbers.begin(), half, half) ? std::optional(strips[middle].middle()) : std::nullopt;
}

// Whether a sign of their own stands before the texts behind a strip, as before the items of a list.
bool haveSigns(const std::vector<VNKBand>& bands, const Strip& strip) {
  constexpr std::ptrdiff_t kLeast = 3;
  constexpr double kSmall = 1.5, kNear = 2;  // ems
  std::ptrdiff_t rows = 0, signs = 0;
  for (const VNKBand& band : bands) {
    const VNKBand texts = textsBetween(band, strip.middle(), HUGE_VAL);
    const auto text =
        std::ranges::find_if(texts, [](const VNKNode* each) { return isText(each) && vnkTextSays(*each); });
    if (texts.empty()) continue;
    ++rows;
    signs += text != texts.end() && std::ranges::any_of(band, [&](const VNKNode* each) {
               const double white = (*text)->box.left - each->box.right, size = (*text)->size;
               const bool isSide = each->box.height() > 2 * each->box.width();  // of a cell, drawn anew for each row
               return ((!each->HasText() && !isSide) || (isText(each) && !vnkTextSays(*each))) &&
                      each->box.left > strip.left && white > 0 && white < kNear * size &&
                      each->box.width() < kSmall * size && each->box.height() < kSmall * size;
             });
  }
  return rows >= kLeast && signs == rows;
}

// Whether a line runs along a strip. Some programs draw it anew for each row.
bool isRuled(const std::vector<VNKBand>& bands, const std::vector<Rect>& rules, double strip) {
  constexpr double kNear = 6, kAll = 0.95;  // points; of the height
  double top = -HUGE_VAL, bottom = HUGE_VAL, ruled = 0;
  for (const VNKBand& band : bands)
    for (const VNKNode* node : band) top = std::max(top, node->box.top), bottom = std::min(bottom, node->box.bottom);
  for (const Rect& rule : rules)
    if (std::fabs(rectCentre(rule).x - strip) < kNear && rule.width() < kVNKRuleThin && rule.height() > rule.width())
      ruled += std::max(std::min(rule.top, top) - std::max(rule.bottom, bottom), 0.0);
  return ruled > kAll * (top - bottom);
}

}  // namespace

// Lines between columns part the cells of a table; between groups of columns that each begin with names they part
// lists.
std::vector<double> vnkBandsFindLists(const std::vector<VNKBand>& bands, const std::vector<Rect>& rules) {
  const std::vector<Strip> strips = findStrips(bands);
  std::vector<double> sides{-HUGE_VAL}, cuts;
  for (const Strip& strip : strips)
    if (isRuled(bands, rules, strip.middle())) sides.push_back(strip.middle());
  sides.push_back(HUGE_VAL);
  bool lists = sides.size() > 2;
  for (std::size_t i = 1; i < sides.size(); ++i) lists = lists && isList(bands, sides[i - 1], sides[i]);
  if (lists) return {sides.begin() + 1, sides.end() - 1};
  for (const Strip& strip : strips)
    if (areUneven(bands, strip.middle()) || haveSigns(bands, strip)) cuts.push_back(strip.middle());
  if (!cuts.empty()) return cuts;
  const std::optional<double> middle = findMiddle(bands, strips);
  return middle ? std::vector{*middle} : cuts;
}
