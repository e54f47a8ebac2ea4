/*
 * Groups the lines of a strip into paragraphs, finds how much height each line takes, and tells
 * whether one line goes on in another. `strip.things` and `strip.items` run side by side: one
 * index means the same line in both. Where lines have tags, these are asked first; elsewhere
 * sizes, indents and the room left at the end of a line decide. A first pass numbers the
 * paragraphs and collects distances between baselines. A second one turns these into heights and
 * finds titles, and corrections between neighbours follow once the edges of lines are known.
 */
#include "corvan2/flow/tree/stripparagraphs.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "corvan2/flow/tree/browserlines.h"
#include "corvan2/flow/tree/treemoves.h"
#include "corvan2/page/basics/pagetags.h"
#include "corvan2/page/tree/linereach.h"
#include "corvan2/page/tree/nodeslike.h"
#include "dkd/document/dktag.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dktextchars.h"

namespace {

// Measures from the left of the first character that is no blank to the end of the last one before
// a blank or a wide gap. A word may run through several visuals, and text without any word gives
// 0.
double widthOfFirstWord(const VNKNode& text) {
  std::optional<double> begin;
  double end = 0;
  bool over = false;
  for (const DKVisual* each : text.visuals) {
    if (each->kind != DKVisualKind::Text) continue;
    const auto* shown = static_cast<const DKText*>(each);
    dkTextForEachChar(shown, [&](const DKPlacedChar& c) {
      const double left = dkPointTransform({c.pen.x, 0}, c.matrix).x;
      const istr said = dkTextOfCode(shown->font, c.code, c.length);
      // A wide gap ends the word as a blank does. Blanks at the start end nothing, because `begin`
      // is still empty there.
      if (begin && (said == u" " || left > end + kDKLeastBlank * text.size)) over = true;
      // This leaves only the call for one character, so `over` has to stay set to keep out the
      // rest, also in later visuals.
      if (over || said == u" ") return;
      if (!begin) begin = left;
      end = dkPointTransform({c.next.x, 0}, c.matrix).x;
    });
  }
  return begin ? end - *begin : 0;
}

// Where the lines end that begin near a text, of its letters. They fill at least half of their column.
double findRight(const VNKNode& text) {
  constexpr double kNear = 8;  // ems
  if (!text.up) return text.box.right;
  // The middle between the left of the text and the right of its column is the least: a short line
  // from 100 in a column that ends at 500 counts as reaching 300, even without longer lines beside
  // it.
  double right = std::max(text.box.right, (text.box.left + text.up->box.right) / 2);
  for (const auto& kid : text.up->kids)
    if (kid->kind == VNKNodeKind::Text && std::fabs(kid->size - text.size) < 0.05 * text.size &&
        std::fabs(kid->box.left - text.box.left) < kNear * text.size)
      right = std::max(right, kid->box.right);
  return right;
}

// The line above a text in its stack, perhaps behind the number or bullet of its paragraph; nullptr without any.
const VNKNode* findLineAbove(const VNKNode& text) {
  constexpr double kNumber = 3;  // ems
  if (!text.up || text.up->kind != VNKNodeKind::Stack) return nullptr;
  const std::size_t place = text.PlaceInUp();
  const VNKNode* above = place > 0 ? text.up->kids[place - 1].get() : nullptr;
  // A row of two whose first part is narrower than 3 ems counts as a sign with its words, and the
  // words are the line above. Other rows, such as those of cells, give nullptr.
  if (above && above->kind == VNKNodeKind::Row && above->kids.size() == 2 &&
      above->kids.front()->box.width() < kNumber * text.size)
    above = above->kids.back().get();
  return above && above->kind == VNKNodeKind::Text ? above : nullptr;
}

// A line goes on if the first word of the next one had no room left in it. At 10 points, with
// `right` at 500 and a line ending at 460, 40 are free: a word of 38 needs 43 with its blank, so
// the text goes on; one of 30 needs 35 and would have fitted, so a paragraph ends. `aside` is how
// far the column of `next` stands to the right of that of `last`.
bool goesOn(const VNKNode& last, const VNKNode& next, double right, double aside = 0) {
  constexpr double kIndent = 3, kOutdent = 8;  // ems
  const double size = last.size;
  const double indent = next.box.left - aside - last.box.left;
  return std::fabs(next.size - size) < 0.05 * size && indent < kIndent * size && -indent < kOutdent * size &&
         right - last.box.right < widthOfFirstWord(next) + 0.5 * size;
}

// The paragraph, item, heading or cell around words of a tagged document.
const DKDict* findBlock(const VNKReadStrip& strip, const DKDict* element) {
  element = vnkTagFindBox(element);
  const DKDict* around = element ? dkDictGetDict(element, DKN.P) : nullptr;
  // Once elements have been joined into one line, the one around them stands for them all, so the
  // result depends on what `strip.lines` holds already.
  return strip.lines.contains(around) ? around : element;
}

// Words in colours have elements of their own, as boxes do, but stand beside each other.
void findLinesOfElements(VNKReadStrip& strip) {
  const VNKStripItem* last = nullptr;
  const auto compare = [&strip](const DKDict* one, const DKDict* other) {
    const DKDict *a = findBlock(strip, one), *b = findBlock(strip, other);
    const auto isPlain = [](const DKDict* element) {
      return element && dkTagGetName(element) && dkTagGetName(element)->view() == "NonStruct";
    };
    // Elements that are joined already are left alone; otherwise joining would climb from parent
    // to parent and take in more than a line.
    if (!isPlain(a) || !isPlain(b) || a == b || strip.lines.contains(a) || strip.lines.contains(b)) return;
    if (const DKDict* around = dkDictGetDict(a, DKN.P); around == dkDictGetDict(b, DKN.P)) strip.lines.insert(around);
  };
  for (const VNKStripItem& item : strip.items) {
    if (!item.begins) continue;
    compare(item.begins, item.ends);
    const double size = item.node->size;
    // Neighbours are one line if their baselines differ by less than a tenth of the size and less
    // than one size of white is between them; cells of a table mostly stand farther apart.
    if (last && last->page == item.page && std::fabs(last->node->base - item.node->base) < 0.1 * size &&
        std::fabs(item.node->box.left - last->node->box.right) < size)
      compare(last->ends, item.begins);
    last = &item;
  }
}

// Whether a line goes on in the next one. Browsers have no tags for some boxes: those in them look like one text.
bool isTaggedAsOne(const VNKReadStrip& strip, std::size_t last, std::size_t next) {
  constexpr double kNear = 3;  // ems
  const VNKStripItem &one = strip.items[last], &other = strip.items[next];
  if (one.ends == other.begins) return true;
  // From here on both lines are in one block, but in different elements of it, so place has to
  // tell whether they are one text.
  if (findBlock(strip, one.ends) != findBlock(strip, other.begins)) return false;
  if (vnkStripFindText(strip, one, true) == vnkStripFindText(strip, other, false)) return true;
  return std::fabs(strip.things[last].left - strip.things[next].left) < kNear * other.node->size ||
         std::fabs(one.node->base - other.node->base) < other.node->size / 2 ||
         goesOn(*one.node, *other.node, std::max(findRight(*one.node), findRight(*other.node)));
}

// How far lines of each size stand apart mostly, in quarters of points. More white parts paragraphs, though a line
// fills its column.
std::map<long, double> findLeadings(const VNKReadStrip& strip) {
  constexpr int kMany = 10;                    // lines; fewer tell nothing
  std::map<long, std::map<long, int>> counts;  // in tenths of points
  for (std::size_t i = 0; i < strip.things.size(); ++i) {
    if (strip.things[i].kind != VNKStripKind::Line) continue;
    const VNKNode& text = *strip.items[i].node;
    const VNKNode* above = findLineAbove(text);
    if (above && std::fabs(above->size - text.size) < 0.05 * text.size && above->base > text.base)
      ++counts[std::lround(4 * text.size)][std::lround(10 * (above->base - text.base))];
  }
  std::map<long, double> leadings;
  for (const auto& [size, own] : counts) {
    const auto less = [](const auto& a, const auto& b) { return a.second < b.second; };
    const auto most = std::ranges::max_element(own, less);
    // Sizes with too few lines get no entry, and then no distance counts as too wide for them.
    if (most->second >= kMany) leadings[size] = static_cast<double>(most->first) / 10;
  }
  return leadings;
}

// Whether a text is a bullet or a number with words behind it, or these words.
bool beginsItem(const VNKNode& text) {
  const VNKNode& sign = *vnkNodeGetTexts(vnkTextGetRow(text)).front();
  const VNKNode* words = vnkSignFindWords(sign);
  return words && (&text == &sign || &text == words);
}

// What stands on one baseline, such as a bullet and its text, is one line.
std::vector<std::optional<VNKLineReach>> findReaches(const VNKReadStrip& strip) {
  constexpr double kLevel = 0.1;  // points
  std::vector<std::optional<VNKLineReach>> reaches(strip.things.size());
  for (std::size_t i = 0; i < reaches.size() && !strip.pages.browser; ++i) {
    if (strip.things[i].kind != VNKStripKind::Line) continue;
    const VNKNode& text = *strip.items[i].node;
    reaches[i] = vnkTextGetReach(text);
    // Goes back over the lines before this one while they share its page and baseline. A bullet
    // reaching 9 up and 2 down beside text with 10 and 3 gets 10 and 3 as well, so both take the
    // same height.
    for (std::size_t j = i; reaches[i] && j-- > 0 && reaches[j];) {
      if (strip.items[j].page != strip.items[i].page || std::fabs(strip.items[j].node->base - text.base) > kLevel)
        break;
      reaches[i]->up = reaches[j]->up = std::max(reaches[i]->up, reaches[j]->up);
      reaches[i]->down = reaches[j]->down = std::max(reaches[i]->down, reaches[j]->down);
    }
  }
  return reaches;
}

// How much farther lines stand apart than their fonts reach, mostly.
double findSpread(const std::vector<double>& heights, const std::vector<std::optional<VNKLineReach>>& reaches) {
  std::vector<double> spreads;
  for (std::size_t i = 0; i < heights.size(); ++i)
    if (heights[i] > 0 && reaches[i]) spreads.push_back(heights[i] / (reaches[i]->up + reaches[i]->down));
  if (spreads.empty()) return 1;
  // The middle value is taken rather than the mean, so that a few very loose or tight lines don't
  // change it.
  const auto middle = spreads.begin() + static_cast<std::ptrdiff_t>(spreads.size() / 2);
  std::ranges::nth_element(spreads, middle);
  return *middle;
}

// How far lines by themselves stand apart is known only where others follow: they end above those.
void endAboveNext(VNKReadStrip& strip) {
  std::vector<VNKStripThing>& things = strip.things;
  for (std::size_t i = 0; i < things.size(); ++i) {
    VNKStripThing& line = things[i];
    if (line.kind != VNKStripKind::Line || line.spare <= 0) continue;
    for (std::size_t j = i + 1; j < things.size() && strip.items[j].page == strip.items[i].page; ++j) {
      const VNKStripThing& next = things[j];
      // `from` has been moved up by `up` already, so their sum is the baseline again. What begins
      // above it stands beside this line, and what doesn't overlap it sideways doesn't limit it.
      if (next.kind != VNKStripKind::Line || next.from < line.from + line.up || next.left > line.right ||
          next.right < line.left)
        continue;
      // Only spare white is given up, never the reach of the font: with `to` at 120, the next line
      // from 117 and 5 to spare, the line ends at 117 and keeps 2.
      const double over = std::clamp(line.to - next.from, 0.0, line.spare);
      line.to -= over, line.spare -= over;
      break;
    }
  }
}

// The number of a title is one with it.
void joinNumbers(VNKReadStrip& strip) {
  std::vector<VNKStripThing>& things = strip.things;
  // Going backwards lets the mark pass through several pieces on one level, from the last to the
  // first.
  for (std::size_t i = things.size(); i-- > 1;) {
    VNKStripThing& number = things[i - 1];
    const bool isLevel = strip.items[i].page == strip.items[i - 1].page && vnkStripIsNear(number.to, things[i].to);
    if (things[i].title && number.kind == VNKStripKind::Line && isLevel) number.title = true;
  }
}

}  // namespace

const DKDict* vnkStripFindText(const VNKReadStrip& strip, const VNKStripItem& line, bool end) {
  const DKDict* element = end ? line.ends : line.begins;
  const DKDict* block = findBlock(strip, element);
  const DKName tag = block ? dkTagGetName(block) : nullptr;
  const auto isOfProgram = [](const DKVisual* each) {
    return each->kind == DKVisualKind::Text && dkFontIsFixedPitch(static_cast<const DKText*>(each)->font);
  };
  // In paragraphs, headings and text of fixed pitch the whole block is one text. Other blocks may
  // hold boxes without tags, so there the element itself is the answer.
  const bool holdsNoBoxes = (tag && (tag->view() == "P" || tag->view().starts_with("H"))) ||
                            std::ranges::all_of(line.node->visuals, isOfProgram);
  return holdsNoBoxes || strip.lines.contains(block) ? block : element;
}

void vnkStripFindParagraphs(VNKReadStrip& strip) {
  std::vector<VNKStripThing>& things = strip.things;
  constexpr double kMost = 2, kLevel = 0.3;  // ems
  std::map<const VNKNode*, std::size_t> places;
  std::map<const DKDict*, std::size_t> blocks;  // their last lines
  // This has to come before the first lookup in `blocks`, since it changes which element
  // `findBlock` gives as the key.
  findLinesOfElements(strip);
  std::vector<double> leadings;
  std::vector<double> heights(things.size());
  int paras = 0;
  constexpr double kMoreWhite = 0.25;  // ems
  const std::map<long, double> usual = strip.pages.browser ? std::map<long, double>() : findLeadings(strip);
  // With 10-point lines mostly 12 apart, a distance above 14.5 begins a new paragraph.
  const auto isApart = [&usual](const VNKNode& text, double leading) {
    const auto own = usual.find(std::lround(4 * text.size));
    return own != usual.end() && leading > own->second + kMoreWhite * text.size;
  };
  for (std::size_t i = 0; i < things.size(); ++i) {
    if (things[i].kind != VNKStripKind::Line) continue;
    const VNKNode& text = *strip.items[i].node;
    places[&text] = i;
    std::optional<std::size_t> last;
    if (strip.items[i].begins) {
      if (const auto known = blocks.find(findBlock(strip, strip.items[i].begins));
          known != blocks.end() && isTaggedAsOne(strip, known->second, i))
        last = known->second;
      // Noted only after the lookup, so that a line doesn't find itself. The block of its end is
      // the key, as that is where the next line may go on.
      blocks[findBlock(strip, strip.items[i].ends)] = i;
    } else if (const auto above = places.find(findLineAbove(text)); above != places.end()) {
      if (goesOn(*above->first, text, findRight(text))) last = above->second;
    }
    // Node baselines grow upwards, so a line further down gives a positive distance. It is 0
    // without a line before, which sends such lines to a new paragraph below.
    const double leading = last ? strip.items[*last].node->base - text.base : 0;
    // Pieces on nearly the same baseline share a paragraph but tell no height.
    if (last && std::fabs(leading) < kLevel * text.size) {
      things[i].para = things[*last].para;
    } else if (leading < kMost * text.size && leading > 0 && !isApart(text, leading)) {
      things[i].para = things[*last].para;
      heights[i] = leading;
      // The first line of a paragraph has none above to measure from, so it takes the distance of
      // the second.
      if (heights[*last] == 0) heights[*last] = leading;
      leadings.push_back(leading / text.size);
    } else {
      things[i].para = paras++;
    }
  }
  if (!leadings.empty()) {
    std::ranges::nth_element(leadings, leadings.begin() + static_cast<std::ptrdiff_t>(leadings.size() / 2));
    strip.leading = leadings[leadings.size() / 2];
  }
  const std::optional<VNKBrowserLines> browser =
      strip.pages.browser ? std::optional<VNKBrowserLines>(strip) : std::nullopt;
  const std::vector<std::optional<VNKLineReach>> reaches = findReaches(strip);
  const double spread = findSpread(heights, reaches);
  std::map<int, int> lines;
  std::map<long, double> widths;  // by size in quarters of points
  for (const VNKStripThing& thing : things) {
    // Pieces on one baseline count one by one here, which matters for the limit of titles below.
    if (thing.para >= 0) ++lines[thing.para];
    if (thing.kind == VNKStripKind::Line) widths[std::lround(4 * thing.size)] += thing.right - thing.left;
  }
  const auto most = std::ranges::max_element(widths, {}, [](const auto& size) { return size.second; });
  const double usualSize = most == widths.end() ? 0 : static_cast<double>(most->first) / 4;
  for (std::size_t i = 0; i < things.size(); ++i) {
    VNKStripThing& thing = things[i];
    if (thing.kind != VNKStripKind::Line) continue;
    const VNKNode& text = *strip.items[i].node;
    if (const auto reach = browser ? browser->Find(i) : std::nullopt) {
      thing.up = reach->up;
      thing.to += reach->down;
    } else if (reaches[i]) {
      // Office programs put all white that they want between lines below them.
      const double height = heights[i] > 0 ? heights[i] : spread * (reaches[i]->up + reaches[i]->down);
      // `up` gives way when lines are set tighter than their font reaches, so `spare` doesn't fall
      // below 0. With 9 up and 3 down, a height of 14 leaves 2 to spare; one of 11 cuts `up` to 8
      // and leaves none.
      thing.up = std::min(reaches[i]->up, height - reaches[i]->down);
      thing.spare = height - thing.up - reaches[i]->down;
      thing.to += height - thing.up;
    } else {
      const double height = heights[i] > 0 ? heights[i] : strip.leading * text.size;
      // Without a known reach, the height is spread evenly around the middle of the letters.
      thing.up = kVNKMiddleOfLine * text.size + height / 2;
      thing.to += height - thing.up;
    }
    thing.from -= thing.up;
    // A title is told by the line after it, so the last one gets no mark here. Plain 12-point text
    // above 10-point notes is none where 12 is usual, as it would need more than 13.2.
    if (i + 1 < things.size() && things[i + 1].kind == VNKStripKind::Line && !strip.pages.browser) {
      const VNKNode& below = *strip.items[i + 1].node;
      // Usual text stands above smaller one, too, such as that of programs.
      thing.title =
          lines[thing.para] < 3 && (vnkTextIsBold(text) ? !vnkTextIsBold(below) || text.size > 1.1 * below.size
                                                        : text.size > 1.1 * std::max(below.size, usualSize));
    }
  }
  // Both steps read the edges of other lines, so they wait until the loop has set them all.
  endAboveNext(strip);
  joinNumbers(strip);
}

// The last or the first text of a line, which formulas part.
static const VNKNode& findEndOfLine(const VNKReadStrip& strip, std::size_t line, bool last) {
  constexpr double kLevel = 0.6;  // ems; signs in formulas stand higher or lower
  // The size of the larger text sets the limit, so a small index 3 points below 10-point text
  // still belongs to the line.
  const VNKNode* end = strip.items[line].node;
  for (const VNKNode* each : vnkNodeGetTexts(vnkTextGetRow(*end)))
    if (std::fabs(each->base - strip.items[line].node->base) < kLevel * std::max(each->size, end->size) &&
        (last ? each->box.right > end->box.right : each->box.left < end->box.left))
      end = each;
  return *end;
}

bool vnkStripIsOneText(const VNKReadStrip& strip, std::size_t last, std::size_t next) {
  if (strip.things[last].kind != VNKStripKind::Line || strip.things[next].kind != VNKStripKind::Line) return false;
  // Tags count only if both lines have them; otherwise their places decide.
  if (strip.items[last].ends && strip.items[next].begins) return isTaggedAsOne(strip, last, next);
  const VNKNode &text = findEndOfLine(strip, last, true), &goes = findEndOfLine(strip, next, false);
  // A new item begins a paragraph even if the line before it is full.
  if (vnkTextFindBullet(goes) || beginsItem(goes)) return false;
  // With columns at 50 and 300 this is 250: a line at 300 in the second one has no indent against
  // one at 50 in the first, and its right edge is moved back by as much before the two are
  // compared.
  const double aside = strip.pages.LeftOf(strip.items[next].page) - strip.pages.LeftOf(strip.items[last].page);
  return goesOn(text, goes, std::max(findRight(text), findRight(goes) - aside), aside);
}
