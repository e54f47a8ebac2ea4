/*
 * Numbers the things on a strip that must stay together, and makes what is drawn for them whole.
 * The first pass goes by the form tag around each thing, findLists then takes the next free
 * numbers for boxes that have no tagged text, and the last pass ties drawn parts to the paragraph
 * they stand in. things and items run in parallel, so one index serves both, and a frame below 0
 * means none.
 */
#include "corvan2/flow/tree/stripfields.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "dkd/document/dkpage.h"
#include "dkd/document/dktag.h"
#include "dkd/object/dknames.h"

namespace {

bool holds(const VNKStripThing& box, const VNKStripThing& thing) {
  return thing.from > box.from - kVNKStripSame && thing.to < box.to + kVNKStripSame &&
         thing.left > box.left - kVNKStripSame && thing.right < box.right + kVNKStripSame;
}

// Browsers have no tags for the texts in lists to choose from, and for no others.
void findLists(VNKReadStrip& strip, int number) {
  std::vector<VNKStripThing>& things = strip.things;
  std::unordered_set<const DKDict*> around;  // tagged texts
  // The walk up stops at the first tag already in the set, since all above that went in with it.
  for (const VNKStripItem& item : strip.items)
    for (const DKDict* each = item.begins; each && around.insert(each).second;) each = dkDictGetDict(each, DKN.P);
  for (std::size_t i = 0; i < things.size(); ++i) {
    const VNKStripItem& item = strip.items[i];
    if (!item.drawnFor || things[i].frame >= 0 || around.contains(item.drawnFor)) continue;
    const auto isIn = [&](std::size_t j) { return strip.items[j].page == item.page && holds(things[i], things[j]); };
    bool any = false;
    for (std::size_t j = 0; j < things.size() && !any; ++j)
      any = things[j].kind == VNKStripKind::Line && !strip.items[j].begins && isIn(j);
    for (std::size_t j = 0; j < things.size() && any; ++j) {
      if (isIn(j)) things[j].frame = number;
    }
    number += any;
  }
}

}  // namespace

void vnkStripFindFields(VNKReadStrip& strip) {
  static const DKName kField = dkNameCreate("Form"), kParagraph = dkNameCreate("P");
  DKDoc* doc = strip.pages.all.front().page->doc;
  std::unordered_map<const DKDict*, int> fields;
  std::unordered_map<const DKDict*, const VNKStripThing*> lines;  // the last one of each paragraph
  for (std::size_t i = 0; i < strip.things.size(); ++i) {
    const VNKStripItem& item = strip.items[i];
    // The size is read before the entry goes in, so the first field gets 0, the second 1, and
    // later things of a known field get its old number.
    if (const DKDict* field = dkTagFindAncestor(doc, item.begins ? item.begins : item.drawnFor, kField))
      strip.things[i].frame = fields.try_emplace(field, static_cast<int>(fields.size())).first->second;
  }
  findLists(strip, static_cast<int>(fields.size()));
  for (std::size_t i = 0; i < strip.things.size(); ++i) {
    VNKStripThing& thing = strip.things[i];
    const VNKStripItem& item = strip.items[i];
    const DKDict* para = dkTagFindAncestor(doc, item.begins ? item.begins : item.drawnFor, kParagraph);
    if (thing.frame < 0 && para && thing.kind == VNKStripKind::Line) lines[para] = &thing;
    if (thing.frame < 0 || thing.kind == VNKStripKind::Line) continue;
    thing.kind = VNKStripKind::Whole;
    const auto text = lines.find(para);
    // Below means from the middle of that line on: with a line from 100 to 112, a button that
    // begins at 107 joins its paragraph, and one at 105 keeps its own.
    const bool isBelow = text != lines.end() && 2 * thing.from > text->second->from + text->second->to;
    if (isBelow) thing.para = text->second->para;
  }
}
