/*
 * Words that belong to no line, count as blank and have no length are looked at once more for what
 * their glyphs show. Their signs go before the text that begins right behind them at the same
 * height, or else into a paragraph of their own beside the nearest text, whose style they take.
 * The paragraphs of the page must be there already, as both searches go through them.
 */
#include "corvan2/doc/content/lonesigns.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "corvan2/doc/items/contentruns.h"
#include "corvan2/doc/items/pageitems.h"
#include "corvan2/page/basics/vnkpage.h"
#include "dkd/visual/dktextchars.h"
#include "global/ichartype.h"

namespace {

constexpr int kInvisible = 3;  // mode of texts

// Letters by themselves are parts of logos, which are drawn.
istr readSigns(const VNKWord& word, const VNKRunReader& runs) {
  istr signs;
  std::uint32_t at = 0;
  dkTextForEachChar(word.text, [&](const DKPlacedChar& c) {
    // A text may hold several words, so characters are counted from its beginning and those
    // outside this word are passed over.
    if (const std::uint32_t code = at++; code < word.first || code >= word.end) return;
    const istr& sign = runs.ReadSign(word.text->font, c.code, c.length);
    if (!sign.empty() && !vnkIsAlnum(char32_t{sign[0]})) signs += sign;
  });
  return signs;
}

// The text that begins right behind a sign, on its line; the end where there is none.
std::size_t findBehind(const VNKPageItems& items, const Rect& sign) {
  constexpr double kNear = 1.2, kLevel = 0.3;  // times its size
  const double size = sign.height();
  std::size_t found = items.size();
  double least = kNear * size;
  for (std::size_t i = items.before; i < items.size(); ++i) {
    if (!std::holds_alternative<ParaInfo>(items[i].what) || items.starts[i].x == VNKPageItems::kNowhere.x) continue;
    // Starts are kept in the space of the page, the sign's box in the one shown.
    const Point start = dkPointTransform(items.starts[i], items.shown);
    const double off = start.x - sign.right;
    // For a sign 10 high, the text may begin from 3 before to 12 behind its right edge, with
    // baselines at most 3 apart. The limit shrinks with each find, so the nearest one stays.
    if (std::fabs(start.y - sign.bottom) > kLevel * size || off < -kLevel * size || off > least) continue;
    least = off;
    found = i;
  }
  return found;
}

// The text nearest to it; the end for none.
std::size_t findNearest(const VNKPageItems& items, const Rect& sign) {
  std::size_t found = items.size();
  double least = HUGE_VAL;
  for (std::size_t i = items.before; i < items.size(); ++i) {
    const auto* para = std::get_if<ParaInfo>(&items[i].what);
    // The caller takes the style of the first run, so there must be one.
    if (!para || para->runs.empty()) continue;
    const Rect& box = items[i].box;
    // The way between the edges, 0 in a direction in which the two overlap.
    const double off = std::hypot(std::max({box.left - sign.right, sign.left - box.right, 0.0}),
                                  std::max({box.bottom - sign.top, sign.bottom - box.top, 0.0}));
    if (off < least) least = off, found = i;
  }
  return found;
}

}  // namespace

void vnkItemsAddLoneSigns(VNKPageItems& items, const VNKPage& page, const VNKRunReader& runs) {
  std::vector<bool> inLine(page.words.size());
  for (const VNKLine& line : page.lines)
    for (const std::uint32_t word : line.words) inLine[word] = true;
  for (std::size_t i = 0; i < page.words.size(); ++i) {
    const VNKWord& word = page.words[i];
    // Words in lines are read with their texts and would come twice.
    if (inLine[i] || !word.blank || word.length > 0 || word.turn != page.mainTurn || word.text->mode == kInvisible)
      continue;
    const istr signs = readSigns(word, runs);
    if (signs.empty()) continue;
    const Rect box = items.GetShownBox(page, {word.base + word.size, word.left, word.base, word.right});
    if (const std::size_t behind = findBehind(items, box); behind < items.size()) {
      std::vector<TextRun>& text = items.GetPara(behind)->runs;
      if (!text.empty()) text.front().text = signs + u' ' + text.front().text;
      continue;
    }
    const std::size_t near = findNearest(items, box);
    // Without a text there is neither a style nor a place for the sign, and it is left out.
    if (near == items.size()) continue;
    DItem item;
    item.page = items.index;
    item.box = box;
    item.frame = items.frameCount++;
    ParaInfo para;
    para.runs = {{signs, items.GetPara(near)->runs.front().style}};
    item.what = std::move(para);
    const Rect& text = items[near].box;
    // Heights grow upwards: the sign comes first if it is wholly above the text, or left of it and
    // not wholly below.
    const bool before = box.bottom >= text.top || (box.right <= text.left && box.top > text.bottom);
    items.Insert(before ? near : near + 1, std::move(item),
                 dkPointTransform({word.left, word.base}, page.turns[page.mainTurn]));
  }
}
