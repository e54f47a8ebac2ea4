#include "corvan2/flow/tree/browserlines.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontface.h"

namespace {

constexpr double kHundredth = 100, kSame = 0.6;  // pixels

const DKText* asText(const DKVisual* visual) {
  return visual->kind == DKVisualKind::Text ? static_cast<const DKText*>(visual) : nullptr;
}

double unitOf(const DKText* text) {
  return std::hypot(text->matrix.c, text->matrix.d);
}

}  // namespace

VNKBrowserLines::VNKBrowserLines(const VNKReadStrip& strip) : strip_(strip) {
  // Sizes are in pixels, and one matrix brings all to the paper. Edited texts have another one.
  std::map<long, int> units;
  for (const VNKStripItem& item : strip.items)
    for (const DKVisual* each : item.node->visuals)
      if (const DKText* text = asText(each)) ++units[std::lround(1e5 * unitOf(text))];
  if (units.empty()) return;
  pixel_ =
      static_cast<double>(std::ranges::max_element(units, {}, [](const auto& each) { return each.second; })->first) /
      1e5;
  if (pixel_ <= 0) return;
  std::map<int, std::map<Style, double>> widths;
  for (std::size_t i = 0; i < strip.things.size(); ++i)
    for (const DKVisual* each : strip.items[i].node->visuals)
      if (const auto style = strip.things[i].para < 0 ? std::nullopt : findStyle(each))
        widths[strip.things[i].para][*style] += each->bbox.width();
  for (const auto& [para, styles] : widths)
    paragraphs_.emplace(
        para, Paragraph{std::ranges::max_element(styles, {}, [](const auto& each) { return each.second; })->first});
  findPitches();
  findPart();
  for (auto& [para, own] : paragraphs_) own.height = heightOf(own.style, own.pitch);
}

std::optional<VNKBrowserLines::Style> VNKBrowserLines::findStyle(const DKVisual* visual) const {
  const DKText* text = asText(visual);
  if (!text || !text->font || text->font->kind() == DKFont::Kind::Type3) return {};
  return Style{text->font, std::lround(kHundredth * text->size * unitOf(text) / pixel_)};
}

VNKBrowserLines::Letters VNKBrowserLines::lettersOf(const Style& style) {
  const double size = static_cast<double>(style.size) / kHundredth;
  const DKFontFace* face = style.font->face();
  if (!style.font->embedded() || !face->isTrueType())
    return {std::round(style.font->ascent() * size), std::round(-style.font->descent() * size), 0};
  const DKFaceMetrics metrics = face->metrics();
  return {std::round(metrics.ascent * size), std::round(-metrics.descent * size), std::round(metrics.gap * size)};
}

double VNKBrowserLines::usualHeightOf(const Style& style) {
  const Letters letters = lettersOf(style);
  return letters.up + letters.down + letters.white;
}

void VNKBrowserLines::findPitches() {
  constexpr double kMost = 2.5;  // times the size
  std::optional<std::size_t> above;
  for (std::size_t i = 0; i < strip_.things.size(); ++i) {
    const VNKStripThing& line = strip_.things[i];
    if (line.kind != VNKStripKind::Line) continue;
    const std::optional<std::size_t> last = std::exchange(above, i);
    const auto own = paragraphs_.find(line.para);
    if (!last || strip_.things[*last].para != line.para || strip_.items[*last].page != strip_.items[i].page ||
        own == paragraphs_.end())
      continue;
    const double pitch = (strip_.items[*last].node->base - strip_.items[i].node->base) / pixel_;
    if (pitch <= 0 || pitch > kMost * line.size / pixel_) continue;
    pitches_[own->second.style].push_back(pitch);
    own->second.pitch = std::min(own->second.pitch.value_or(HUGE_VAL), pitch);
  }
  for (auto& [style, own] : pitches_) std::ranges::sort(own);
}

// Style sheets give heights by the size of letters, and all text has those that it doesn't change.
void VNKBrowserLines::findPart() {
  std::map<long, std::size_t> parts;  // in hundredths
  std::size_t usual = 0;
  for (const auto& [style, own] : pitches_) {
    const double height = heightOf(style, {});
    if (std::fabs(height - usualHeightOf(style)) < kSame)
      usual += own.size();
    else
      parts[std::lround(kHundredth * kHundredth * height / static_cast<double>(style.size))] += own.size();
  }
  const auto most = std::ranges::max_element(parts, {}, [](const auto& each) { return each.second; });
  if (most != parts.end() && most->second > usual) part_ = static_cast<double>(most->first) / kHundredth;
}

// All lines that are as high to a pixel tell how high they are.
double VNKBrowserLines::heightOf(const Style& style, std::optional<double> pitch) const {
  constexpr double kPixel = 1.1;
  if (const auto found = pitches_.find(style); found != pitches_.end()) {
    const double near = pitch.value_or(found->second[found->second.size() / 2]);
    double sum = 0;
    int count = 0;
    for (const double each : found->second)
      if (std::fabs(each - near) < kPixel) sum += each, ++count;
    if (count > 0) return sum / count;
  }
  if (part_) return *part_ * static_cast<double>(style.size) / kHundredth;
  return usualHeightOf(style);
}

VNKBrowserLines::Reach VNKBrowserLines::reachOf(const Style& style, double height) {
  const Letters letters = lettersOf(style);
  const double up = letters.up + std::floor((height - letters.up - letters.down) / 2);
  return {up, height - up};
}

// Words in another font or size make their line higher where they reach beyond the rest.
std::optional<VNKBrowserLines::Reach> VNKBrowserLines::Find(std::size_t line) const {
  const auto own = paragraphs_.find(strip_.things[line].para);
  if (own == paragraphs_.end()) return {};
  const Style& most = own->second.style;
  const double height = own->second.height;
  const bool usual = std::fabs(height - usualHeightOf(most)) < kSame;
  Reach reach = reachOf(most, height);
  for (const DKVisual* each : strip_.items[line].node->visuals)
    if (const auto style = findStyle(each); style && *style != most) {
      const double part = static_cast<double>(style->size) / static_cast<double>(most.size);
      const Reach more = reachOf(*style, usual ? usualHeightOf(*style) : height * part);
      reach = {std::max(reach.up, more.up), std::max(reach.down, more.down)};
    }
  return Reach{reach.up * pixel_, reach.down * pixel_};
}
