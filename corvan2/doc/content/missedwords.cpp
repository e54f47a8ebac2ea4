/*
 * Each line of the page is compared with the words that the items have, and lines that share none
 * become paragraphs of their own. The words are gathered in lower case from this page, the one
 * before and the running texts, watermarks, numbers and signs. One pass over the lines marks the
 * places of those that are there; a second inserts the others by height. The items must be
 * complete before, since whatever comes later would count as missing and stand there twice.
 */
#include "corvan2/doc/content/missedwords.h"

#include <algorithm>
#include <cmath>
#include <set>
#include <unordered_set>
#include <utility>

#include "corvan2/doc/items/pageitems.h"
#include "corvan2/page/basics/covered.h"
#include "corvan2/page/basics/vnkpage.h"
#include "global/icharcase.h"
#include "global/ichartype.h"

namespace {

using Words = std::unordered_set<istr>;

// Lines may have accents by themselves, before their letters.
void addWords(istrview text, Words& words) {
  istr word;
  // The blank at the end closes the last word, which would be lost otherwise.
  const istr lower = istrLower(text) + u' ';
  for (std::size_t i = 0; i < lower.size(); ++i) {
    const ichar c = lower[i];
    const char32_t both = i + 1 < lower.size() ? vnkAddAccent(char32_t{c}, char32_t{lower[i + 1]}) : 0;
    // An accent and the letter behind it count as one letter, and both are passed. What doesn't
    // fit into one unit is read by itself.
    if (both > 0 && both < 0x10000) {
      word += static_cast<ichar>(both);
      ++i;
    } else if (vnkIsAlnum(char32_t{c})) {
      word += c;
    } else if (!word.empty()) {
      words.insert(std::exchange(word, {}));
    }
  }
}

// Cells of tables hold items again, so the two call each other.
void addWords(const std::vector<DItem>& items, Words& words);
void addWords(const DItem& item, Words& words) {
  if (const auto* para = std::get_if<ParaInfo>(&item.what)) {
    // The blank keeps the label apart from the first word. Runs are joined without one, as a word
    // may change its style in the middle.
    istr text = para->label + u' ';
    for (const TextRun& run : para->runs) text += run.text;
    addWords(text, words);
  } else if (const auto* picture = std::get_if<PictureInfo>(&item.what)) {
    addWords(picture->words, words);
    addWords(picture->captions, words);
  } else {
    for (const auto& row : std::get<VNKTable>(item.what).rows)
      for (const VNKTableCell& cell : row) addWords(cell.items, words);
  }
}
void addWords(const std::vector<DItem>& items, Words& words) {
  for (const DItem& item : items) addWords(item, words);
}

// Of a word that the line before has begun only its end stands there, and an accent by itself belongs to a letter now.
// Where no blanks part words, all lines of a text are one.
bool isKnown(const istr& word, const Words& known) {
  constexpr ichar kEastAsia = 0x2E80;
  if (known.contains(word)) return true;
  // Needs two letters at least, which the caller's limit of four ensures. The first one is left
  // out of the search, so "ment" is known from "document", which ends in "ent".
  const bool within = word[1] >= kEastAsia;
  return std::ranges::any_of(known, [within, rest = istrview(word).substr(1)](const istr& each) {
    return within ? each.find(rest) != istr::npos : each.ends_with(rest);
  });
}

}  // namespace

void vnkItemsAddMissedLines(VNKPageItems& items, const VNKPage& page) {
  constexpr std::size_t kLeast = 4;  // letters of a word that tells; formulas have shorter ones, in any order
  if (!items.crops.empty() || !items.images.empty()) return;  // people have said what they want
  const auto covered = vnkPageFindCoveredTexts(items.page);
  Words known;
  // Goes back through the items of the page before and stops at the first older one, for texts
  // that began there and go on here.
  for (std::size_t i = items.before; i-- > 0 && items[i].page + 1 >= items.index;) addWords(items[i], known);
  for (std::size_t i = items.before; i < items.size(); ++i) addWords(items[i], known);
  for (const std::vector<DItem>* each : {&items.running, &items.watermarks, &items.numbers, &items.content.signs})
    addWords(*each, known);
  const auto isSaid = [&known](istrview text) {
    Words own;
    addWords(text, own);
    std::erase_if(own, [](const istr& word) { return word.size() < kLeast; });
    // One known word is enough. A line with only short words, such as "see the map", counts as
    // said and is never added.
    return own.empty() || std::ranges::any_of(own, [&known](const istr& word) { return isKnown(word, known); });
  };
  // "fi eld" has lost its blank there.
  const auto isThere = [&](const VNKLine& line) {
    const istr text = vnkLineText(page, line);
    bool said = isSaid(text);
    // Takes out one blank at a time, each from the whole line, until a word is known.
    for (std::size_t at = text.find(u' '); !said && at != istr::npos; at = text.find(u' ', at + 1))
      said = isSaid(istr(text).erase(at, 1));
    return said;
  };
  // Pages in two directions have lines that were read from either side.
  const auto placeOf = [&page](std::uint32_t word) { return std::pair(page.words[word].text, page.words[word].first); };
  // A text and a position in it name the same letters in whichever direction they were read. If
  // one reading is found, the other is not added either.
  std::set<std::pair<const DKText*, std::uint32_t>> there;
  for (const VNKLine& line : page.lines)
    if (isThere(line))
      for (const std::uint32_t word : line.words) there.insert(placeOf(word));
  for (const VNKLine& line : page.lines) {
    const std::uint32_t first = line.words.front();
    // The first word speaks for its line, both for being covered and for being there.
    if (line.turn != page.mainTurn || line.running || line.countsLines || line.size < items.options.limits.size ||
        covered.contains(page.words[first].text) || there.contains(placeOf(first)))
      continue;
    const istr text = vnkLineText(page, line);
    DItem item{.page = items.index, .box = items.GetShownBox(page, {line.top, line.left, line.bottom, line.right})};
    const DItem* near = nullptr;  // the text whose looks it gets
    bool pictured = false;
    for (std::size_t i = items.before; i < items.size(); ++i) {
      const auto away = [&item](const DItem& each) {
        return std::fabs(rectCentre(each.box).y - rectCentre(item.box).y);
      };
      // A picture around the middle of the line shows it already.
      pictured |=
          std::holds_alternative<PictureInfo>(items[i].what) && rectHasPoint(items[i].box, rectCentre(item.box));
      const ParaInfo* para = items.GetPara(i);
      // Only the height counts, and of equally near ones the first stays.
      if (para && !para->runs.empty() && (!near || away(items[i]) < away(*near))) near = &items[i];
    }
    if (pictured || !near) continue;
    ParaInfo para;
    // The style is copied before anything is inserted, as the pointer leads into the items.
    para.runs = {{text, std::get<ParaInfo>(near->what).runs.front().style}};
    para.props.leading = line.top - line.bottom;
    para.props.start = para.props.first = std::max(item.box.left - items.text.left, 0.0);
    item.frame = items.frameCount++;
    item.what = std::move(para);
    std::size_t place = items.before;
    while (place < items.size() && rectCentre(items[place].box).y > rectCentre(item.box).y) ++place;
    items.Insert(place, std::move(item), dkPointTransform({line.left, line.base}, page.turns[page.mainTurn]));
  }
}
