/*
 * Measures line heights in pixels from the distances between lines, and falls back on the font.
 * The constructor takes the commonest scale of the texts as the pixel; FindStyle measures letters
 * in it, and its styles are the keys for Add. Settle belongs after the last Add: it derives one
 * share of the letters' size, which Find uses where no pitch is near.
 */
#include "corvan2/page/basics/lineheights.h"

#include <algorithm>
#include <cmath>

#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontface.h"
#include "dkd/visual/dkvisual.h"

namespace {

constexpr double kHundredth = 100;

const DKText* asText(const DKVisual* visual) {
  return visual->kind == DKVisualKind::Text ? static_cast<const DKText*>(visual) : nullptr;
}

double unitOf(const DKText* text) {
  return std::hypot(text->matrix.c, text->matrix.d);
}

}  // namespace

VNKLineHeights::VNKLineHeights(const std::vector<const DKVisual*>& texts) {
  constexpr double kFine = 1e5;
  std::map<long, int> units;
  for (const DKVisual* each : texts)
    if (const DKText* text = asText(each)) ++units[std::lround(kFine * unitOf(text))];
  const auto most = std::ranges::max_element(units, {}, [](const auto& each) { return each.second; });
  // Without texts it stays 0, and FindStyle gives nothing rather than divide by it.
  if (most != units.end()) pixel_ = static_cast<double>(most->first) / kFine;
}

std::optional<VNKLineHeights::Style> VNKLineHeights::FindStyle(const DKVisual* visual) const {
  const DKText* text = asText(visual);
  if (!text || !text->font || text->font->kind() == DKFont::Kind::Type3 || pixel_ <= 0) return {};
  return Style{text->font, std::lround(kHundredth * text->size * unitOf(text) / pixel_)};
}

VNKLineHeights::Letters VNKLineHeights::lettersOf(const Style& style) {
  const double size = static_cast<double>(style.size) / kHundredth;
  const DKFontFace* face = style.font->face();
  // Each part is rounded by itself: 10.4 up and 3.4 down make 13 pixels, not 14.
  if (!style.font->embedded() || !face->isTrueType())
    return {std::round(style.font->ascent() * size), std::round(-style.font->descent() * size), 0};
  const DKFaceMetrics metrics = face->metrics();
  return {std::round(metrics.ascent * size), std::round(-metrics.descent * size), std::round(metrics.gap * size)};
}

double VNKLineHeights::GetUsual(const Style& style) {
  const Letters letters = lettersOf(style);
  return letters.up + letters.down + letters.white;
}

VNKLineHeights::Reach VNKLineHeights::GetReach(const Style& style, double height) {
  const Letters letters = lettersOf(style);
  // With 11 up and 3 down, a height of 17 puts 1 above and 2 below; at 13, the missing pixel is
  // taken from above.
  const double up = letters.up + std::floor((height - letters.up - letters.down) / 2);
  return {up, height - up};
}

void VNKLineHeights::Add(const Style& style, double pitch) {
  std::vector<double>& own = pitches_[style];
  // Stays sorted, because Find picks the middle one by its place.
  own.insert(std::ranges::upper_bound(own, pitch), pitch);
}

// Style sheets give heights by the size of letters, and all text has those that it doesn't change.
void VNKLineHeights::Settle() {
  constexpr double kSame = 0.6;
  std::map<long, std::size_t> parts;  // in hundredths
  std::size_t usual = 0;
  // Styles weigh as much as they have pitches. A height of 18 at size 1200 counts as 150, so 1.5
  // times the letters.
  for (const auto& [style, own] : pitches_) {
    const double height = Find(style);
    if (std::fabs(height - GetUsual(style)) < kSame)
      usual += own.size();
    else
      parts[std::lround(kHundredth * kHundredth * height / static_cast<double>(style.size))] += own.size();
  }
  const auto most = std::ranges::max_element(parts, {}, [](const auto& each) { return each.second; });
  if (most != parts.end() && most->second > usual) part_ = static_cast<double>(most->first) / kHundredth;
}

// All lines that are as high to a pixel tell how high they are.
double VNKLineHeights::Find(const Style& style, std::optional<double> pitch) const {
  constexpr double kPixel = 1.1;
  if (const auto found = pitches_.find(style); found != pitches_.end()) {
    // Of 17, 18, 18 and 25 the middle is 18, so 25 is left out and the mean is 17.67.
    const double near = pitch.value_or(found->second[found->second.size() / 2]);
    double sum = 0;
    int count = 0;
    for (const double each : found->second)
      if (std::fabs(each - near) < kPixel) sum += each, ++count;
    if (count > 0) return sum / count;
  }
  if (part_) return *part_ * static_cast<double>(style.size) / kHundredth;
  return GetUsual(style);
}
