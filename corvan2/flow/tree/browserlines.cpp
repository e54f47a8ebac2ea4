/*
 * Estimates how far each line of a strip reaches above and below its base line, from the fonts and
 * line distances found in it. The constructor picks a main style for each paragraph, gathers
 * distances from paragraphs and then from list items, and settles the heights; Find only reads the
 * result. All distances have to be added before Settle, as the paragraphs take their heights right
 * after it.
 */
#include "corvan2/flow/tree/browserlines.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "corvan2/page/basics/pagetags.h"
#include "dkd/document/dkpage.h"
#include "dkd/object/dknames.h"

static std::vector<const DKVisual*> getVisuals(const VNKReadStrip& strip) {
  std::vector<const DKVisual*> all;
  for (const VNKStripItem& item : strip.items)
    all.insert(all.end(), item.node->visuals.begin(), item.node->visuals.end());
  return all;
}

VNKBrowserLines::VNKBrowserLines(const VNKReadStrip& strip) : strip_(strip), heights_(getVisuals(strip)) {
  // No paragraphs are entered then, so Find gives nothing for any line.
  if (heights_.pixel() <= 0) return;
  std::map<int, std::map<Style, double>> widths;
  // Styles are weighed by the width of their words: 300 points of regular text outweigh 80 of
  // bold. An entry exists only where a style was found, so the search for the widest never meets
  // an empty map.
  for (std::size_t i = 0; i < strip.things.size(); ++i)
    for (const DKVisual* each : strip.items[i].node->visuals)
      if (const auto style = strip.things[i].para < 0 ? std::nullopt : heights_.FindStyle(each))
        widths[strip.things[i].para][*style] += each->bbox.width();
  for (const auto& [para, styles] : widths)
    paragraphs_.emplace(
        para, Paragraph{std::ranges::max_element(styles, {}, [](const auto& each) { return each.second; })->first});
  findPitches();
  compareItems();
  heights_.Settle();
  for (auto& [para, own] : paragraphs_) own.height = heights_.Find(own.style, own.pitch);
}

void VNKBrowserLines::findPitches() {
  constexpr double kMost = 2.5;  // times the size
  std::optional<std::size_t> above;
  for (std::size_t i = 0; i < strip_.things.size(); ++i) {
    const VNKStripThing& line = strip_.things[i];
    if (line.kind != VNKStripKind::Line) continue;
    // Moves on even when the pair is skipped below, so that a line is compared with its direct
    // neighbour only.
    const std::optional<std::size_t> last = std::exchange(above, i);
    const auto own = paragraphs_.find(line.para);
    if (!last || strip_.things[*last].para != line.para || strip_.items[*last].page != strip_.items[i].page ||
        own == paragraphs_.end())
      continue;
    const double pitch = (strip_.items[*last].node->base - strip_.items[i].node->base) / heights_.pixel();
    // Drops steps upwards, as into a next column, and wide gaps: at a size of 12 points, anything
    // over 30.
    if (pitch <= 0 || pitch > kMost * line.size / heights_.pixel()) continue;
    heights_.Add(own->second.style, pitch);
    // The smallest distance counts, as higher words can only push lines further apart.
    own->second.pitch = std::min(own->second.pitch.value_or(HUGE_VAL), pitch);
  }
}

// Single lines of items tell how high lines are where nothing else does.
void VNKBrowserLines::compareItems() {
  constexpr double kMost = 2.5;  // times the size
  DKDoc* doc = strip_.pages.all.front().page->doc;
  std::map<const DKDict*, const VNKNode*> last;  // words of each list
  std::vector<std::pair<Style, double>> pitches;
  int page = -1;
  for (std::size_t i = 0; i < strip_.things.size(); ++i) {
    const VNKStripItem& words = strip_.items[i];
    // Base lines on different pages can't be compared.
    if (std::exchange(page, words.page) != words.page) last.clear();
    const DKDict* item = words.ends ? vnkTagFindItem(doc, words.ends) : nullptr;
    const auto own = item ? paragraphs_.find(strip_.things[i].para) : paragraphs_.end();
    if (own == paragraphs_.end()) continue;
    // Keyed by the parent of the item, so items of a nested list aren't measured against those of
    // the outer one.
    const VNKNode* above = std::exchange(last[dkDictGetDict(item, DKN.P)], words.node);
    const double pitch = above ? above->base - words.node->base : 0;
    if (pitch > words.node->size && pitch < kMost * words.node->size && !heights_.Knows(own->second.style))
      pitches.emplace_back(own->second.style, pitch / heights_.pixel());
  }
  // Added only after the loop: otherwise the first distance of a style would make it known and
  // shut out its others.
  for (const auto& [style, pitch] : pitches) heights_.Add(style, pitch);
}

// Words in another font or size make their line higher where they reach beyond the rest.
std::optional<VNKLineHeights::Reach> VNKBrowserLines::Find(std::size_t line) const {
  constexpr double kSame = 0.6;  // pixels
  const auto own = paragraphs_.find(strip_.things[line].para);
  if (own == paragraphs_.end()) return {};
  const Style& most = own->second.style;
  const double height = own->second.height;
  const bool usual = std::fabs(height - VNKLineHeights::GetUsual(most)) < kSame;
  VNKLineHeights::Reach reach = VNKLineHeights::GetReach(most, height);
  for (const DKVisual* each : strip_.items[line].node->visuals)
    if (const auto style = heights_.FindStyle(each); style && *style != most) {
      const double part = static_cast<double>(style->size) / static_cast<double>(most.size);
      // In a paragraph of usual height, other words get the usual height of their own style.
      // Otherwise the height grows with the size: 30 pixels at size 16 make 45 at size 24.
      const VNKLineHeights::Reach more =
          VNKLineHeights::GetReach(*style, usual ? VNKLineHeights::GetUsual(*style) : height * part);
      reach = {std::max(reach.up, more.up), std::max(reach.down, more.down)};
    }
  return VNKLineHeights::Reach{reach.up * heights_.pixel(), reach.down * heights_.pixel()};
}
