#include "corvan2/flow/tree/stripthings.h"

#include "corvan2/flow/tree/paperrules.h"
#include "corvan2/flow/tree/stripfields.h"
#include "corvan2/flow/tree/stripparagraphs.h"
#include "corvan2/page/basics/pagetags.h"
#include "corvan2/page/basics/rules.h"
#include "dkd/visual/dkpathgeom.h"
#include "dkd/visual/dktextchars.h"

namespace {

// Whether a shape would get another one when its height changes, as ticks and logos would.
bool bends(const DKVisual* visual, const Rect& box) {
  if (visual->kind != DKVisualKind::Path) return false;
  const DKPath& path = static_cast<const DKPathObject*>(visual)->path;
  return dkPathBendsAt(path, path.points, dkPathGetLengthenHeight(path, path.points, rectCentre(box).y));
}

// Pictures, signs and level rules stay whole, and so do drawings without anything on them, unless a browser made them.
bool isCut(const DKVisual* visual, const Rect& box, bool isGround) {
  constexpr double kLeast = 20;  // points
  const bool upright = box.width() < kVNKNodeThin && box.height() > 2 * box.width();
  return visual->kind != DKVisualKind::Image && (upright || (isGround && box.height() > kLeast && !bends(visual, box)));
}

// What stands on one line in an office program or a formula.
const VNKNode* findRow(const VNKReadStrip& strip, const VNKNode& node) {
  const VNKNode* up = node.up;
  while (up && up->kind == VNKNodeKind::Heap) up = up->up;
  return up && up->kind == VNKNodeKind::Row && !strip.pages.browser ? up : nullptr;
}

void addGround(VNKReadStrip& strip, const VNKNode& node, DKVisual* visual, int page, const VNKPageTags& tags) {
  constexpr double kSeen = 0.1;  // points
  Rect box;
  if (!vnkGetDrawnBox(strip.pages[page].page, visual, box)) box = node.box;
  if (strip.pages.browser && box.height() < kSeen) return;  // a box that ended right where its page did
  const bool cut = isCut(visual, box, strip.pages.browser || node.kind != VNKNodeKind::Drawn);
  const double left = strip.pages.LeftOf(page);
  strip.things.push_back(
      {cut ? VNKStripKind::Ground : VNKStripKind::Whole, box.left - left, box.right - left, -box.top, -box.bottom});
  strip.things.back().row = cut ? nullptr : findRow(strip, node);
  strip.items.push_back({page, 0, &node, {{page, visual, box}}});
  if (const auto own = tags.find(visual); own != tags.end()) strip.items.back().drawnFor = own->second.back();
}

void readTags(VNKStripItem& item, const VNKPageTags& tags) {
  double left = HUGE_VAL, right = -HUGE_VAL;
  for (const DKVisual* each : item.node->visuals) {
    const auto found = tags.find(each);
    if (found == tags.end()) continue;
    if (each->bbox.left < left) left = each->bbox.left, item.begins = found->second.back();
    if (each->bbox.right > right) right = each->bbox.right, item.ends = found->second.back();
  }
}

void readNode(VNKReadStrip& strip, const VNKNode& node, int page, const VNKPageTags& tags) {
  if (node.kind == VNKNodeKind::Text) {
    const double left = strip.pages.LeftOf(page);
    strip.things.push_back(
        {VNKStripKind::Line, node.box.left - left, node.box.right - left, -node.base, -node.base, node.size});
    strip.things.back().row = findRow(strip, node);
    strip.items.push_back({page, 0, &node});
    readTags(strip.items.back(), tags);
  } else if (node.up) {
    for (DKVisual* each : node.visuals) addGround(strip, node, each, page, tags);
  }
  for (const auto& kid : node.kids) readNode(strip, *kid, page, tags);
}

// Typesetters make all white themselves, also that between words, and draw no blanks. Chinese text has none anyway.
bool isTypeset(const VNKReadStrip& strip) {
  constexpr double kWide = 10;        // ems; what is shorter may be a word
  constexpr int kMany = 10;           // letters for each blank; sentences have half as many
  constexpr ichar kChinese = 0x2E80;  // and all behind it
  int letters = 0, others = 0, blanks = 0;
  for (const VNKStripItem& item : strip.items) {
    if (item.node->kind != VNKNodeKind::Text || item.node->box.width() < kWide * item.node->size) continue;
    blanks += static_cast<int>(item.node->blanks.size());
    for (const DKVisual* each : item.node->visuals) {
      if (each->kind != DKVisualKind::Text) continue;
      const auto* text = static_cast<const DKText*>(each);
      dkTextForEachChar(text, [&](const DKPlacedChar& c) {
        const istr said = dkTextOfCode(text->font, c.code, c.length);
        ++(said == u" " ? blanks : !said.empty() && said[0] >= kChinese ? others : letters);
      });
    }
  }
  return letters > others && letters > kMany * blanks;
}

}  // namespace

bool vnkStripFindThings(VNKReadStrip& strip) {
  for (int i = 0; i < std::ssize(strip.pages.all); ++i)
    readNode(strip, *strip.pages[i].tree.root, i,
             strip.pages.browser ? vnkPageReadTags(strip.pages[i].page) : VNKPageTags());
  if (strip.things.empty()) return false;
  strip.typeset = !strip.pages.browser && isTypeset(strip);
  vnkStripFindParagraphs(strip);
  if (strip.pages.browser) vnkStripFindFields(strip), vnkStripFollowPaperRules(strip);
  return true;
}
