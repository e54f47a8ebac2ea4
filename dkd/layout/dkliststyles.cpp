/*
 * Keeps, for each document, how the bullets of each list level look: sign, font, size, colour and
 * indents. One source is the document's private dictionary, read once on first need; the other is
 * the stories in which lists were found, handed in by dkTLFindLists. Both end in one cache per
 * document, where a stored style goes before a seen one. Storing takes the look of an existing
 * item and writes it to cache and dictionary alike.
 */
#include "dkd/layout/dkliststyles.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <optional>
#include <utility>

#include "dkd/document/dkchanges.h"
#include "dkd/document/dkpage.h"
#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontlist.h"
#include "dkd/layout/dklists.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkgstate.h"

namespace {

constexpr std::uint32_t kMostLevels = 30;
constexpr double kFarthest = 2000;  // points that an indent may have

const DKName kNamedStyles = dkNameCreate("NamedStyles"), kBullet = dkNameCreate("Bullet"),
             kStartIndent = dkNameCreate("StartIndent"), kTextIndent = dkNameCreate("TextIndent"),
             kTabPos = dkNameCreate("TabPos"), kFontSize = dkNameCreate("FontSize"), kChar = dkNameCreate("Char"),
             kColour = dkNameCreate("Col");

struct ListStyles {
  std::map<int, DKListStyle> stored, seen;  ///< by level
  bool read = false;
};

// Leaves object untouched unless the name is in the document's font list; a listed font with a
// reference is passed on by that, not by its dictionary.
DKFont* fontNamed(DKDoc* doc, const DKName name, DKObj& object) {
  if (!name) return nullptr;
  for (const DKFontListEntry& entry : dkDocGetFontList(doc)) {
    if (entry.name != name->view()) continue;
    object = entry.dict->ref ? DKObj::Ref(entry.dict->ref) : DKObj(entry.dict);
    return dkDocGetFont(doc, object);
  }
  return nullptr;
}

// One byte for each part, red highest: (1, 0.5, 0) gives 0xFF8000. Parts out of range are clamped
// first, so none spills into its neighbour.
std::int64_t pack(const DKRGB& colour) {
  const auto part = [](float value) { return std::lround(std::clamp(value, 0.0F, 1.0F) * 255); };
  return part(colour.r) << 16 | part(colour.g) << 8 | part(colour.b);
}

std::optional<DKListStyle> readStyle(DKDoc* doc, const DKDict* dict) {
  const std::int64_t character = dkDictGetInt(dict, kChar);
  // Blanks, control characters, surrogates and what lies beyond Unicode make no bullet.
  if (character <= ' ' || character > 0x10FFFF || (character >= 0xD800 && character < 0xE000)) return {};
  DKListStyle style;
  istrAppend(style.sign, static_cast<char32_t>(character));
  style.start = dkDictGetReal(dict, kStartIndent);
  // The first line is stored relative to the text: a start of 36 and a text indent of -18 put the
  // label at 18.
  style.first = style.start + dkDictGetReal(dict, kTextIndent);
  style.size = dkDictGetReal(dict, kFontSize, 1);
  if (const DKObj colour = dkDictGet(dict, kColour); colour.isNumber()) {
    style.space = dkColourDevice(DKColourSpace::Family::RGB);
    for (const int shift : {16, 8, 0})
      style.colour.push_back(static_cast<double>(colour.asInt() >> shift & 0xFF) / 255);
  }
  // Written as a negation so that NaN, which fails every comparison, is refused too.
  if (!(style.start >= 0 && style.start < kFarthest && style.first >= 0 && style.first < kFarthest)) return {};
  if (!(style.size > 0.1 && style.size < 10)) style.size = 1;
  style.font = fontNamed(doc, dkDictGetName(dict, DKN.FontName), style.fontObject);
  return style;
}

ListStyles& stylesOf(DKDoc* doc) {
  ListStyles& styles = dkDocCache<ListStyles>(doc);
  // The flag is set before reading, so a document without such styles is not searched again.
  if (std::exchange(styles.read, true)) return styles;
  const DKArray* levels = dkDictGetArray(dkDictGetDict(dkDocGetPrivateDict(doc, false), kNamedStyles), kBullet);
  for (std::uint32_t i = 0; i < std::min(dkArrayGetCount(levels), kMostLevels); ++i) {
    // An unreadable entry leaves its level out, and dkDocGetListStyle then falls back to what was
    // seen.
    if (const auto style = readStyle(doc, dkArrayGet(levels, i).asDict()))
      styles.stored[static_cast<int>(i) + 1] = *style;
  }
  return styles;
}

DKDoc* docOf(const DKTLStory& story) {
  return story.pages.empty() ? nullptr : story.pages.front().page->doc;
}

std::optional<DKListStyle> styleOf(const DKTLStory& story, std::uint32_t para) {
  const DKTLParaProps& props = story.paras[para].props;
  const std::uint32_t start = dkTLParaStart(story, para), text = dkTLLabelEnd(story, para);
  if (props.list != DKTLList::Bullets || text == start || story.chars[start].style >= story.styles.size()) return {};
  const DKTLStyle& look = story.styles[story.chars[start].style];
  DKListStyle style{dkTLLabelGetStr(story, para), look.font, look.fontObject, 1, props.start, props.first};
  // Without words behind the label there is nothing to compare with: size stays 1 and the colour
  // empty.
  if (story.chars[text].flags & DKTL_PARA_END) return style;
  const DKTLStyle& words = story.styles[story.chars[text].style];
  const auto sizeOf = [](const DKTLStyle& each) {
    return std::abs(each.size) * std::hypot(each.shape.c, each.shape.d);
  };
  // Relative to the words: a sign of 9 points before text of 12 gives 0.75.
  if (sizeOf(words) > 0) style.size = sizeOf(look) / sizeOf(words);
  if (!look.gstate || !words.gstate) return style;
  const DKColour& colour = look.gstate->fill;
  // Compared as packed bytes, so that rounding makes no difference; an empty space means the
  // colour of the words.
  if (colour.isPattern() || !colour.space || pack(colour.rgb()) == pack(words.gstate->fill.rgb())) return style;
  style.space = colour.space;
  style.colour.assign(colour.values, colour.values + colour.space->components);
  return style;
}

}  // namespace

// The pointer leads into the cache, where a later store or story may overwrite the style.
const DKListStyle* dkDocGetListStyle(DKDoc* doc, int level) {
  const ListStyles& styles = stylesOf(doc);
  for (const auto* levels : {&styles.stored, &styles.seen}) {
    if (const auto found = levels->find(level); found != levels->end()) return &found->second;
  }
  return nullptr;
}

void dkDocSeeLists(const DKTLStory& story) {
  DKDoc* doc = docOf(story);
  if (!doc) return;
  std::map<int, DKListStyle> levels;
  for (std::uint32_t i = 0; i < story.paras.size(); ++i) {
    const int level = story.paras[i].props.level;
    // The first bullet of a level speaks for its story; a later story replaces what earlier ones
    // left.
    if (levels.contains(level)) continue;
    if (const auto style = styleOf(story, i)) levels.emplace(level, *style);
  }
  for (auto& [level, style] : levels) dkDocCache<ListStyles>(doc).seen[level] = std::move(style);
}

void dkDocStoreListStyle(const DKTLStory& story, std::uint32_t para) {
  DKDoc* doc = docOf(story);
  const auto style = styleOf(story, para);
  const int level = story.paras[para].props.level;
  if (!doc || !style || level < 1 || level > static_cast<int>(kMostLevels)) return;
  // stylesOf reads the dictionary before this assignment; read afterwards, the old entry would
  // overwrite the new style.
  stylesOf(doc).stored[level] = *style;
  DKArray* levels = dkDictMakeArray(dkDictMakeDict(dkDocGetPrivateDict(doc, true), kNamedStyles), kBullet);
  // Level 3 with one entry present appends Bullet2 and Bullet3; only the last is filled in below.
  while (levels->count < static_cast<std::uint32_t>(level)) {  // those above it that nobody has made are as usual
    DKDict* dict = dkDictCreate(doc, doc->pool);
    dkDictPut(dict, DKN.Type, DKObj(kBullet));
    dkDictPut(dict, DKN.Name, DKObj(dkNameCreate("Bullet" + std::to_string(levels->count + 1))));
    dkArrayAppend(levels, DKObj(dict));
  }
  DKDict* dict = dkArrayGet(levels, static_cast<std::size_t>(level) - 1).asDict();
  if (!dict) return;
  const auto put = [dict](DKName key, double value) { dkDictPut(dict, key, DKObj(std::round(value * 1000) / 1000)); };
  put(kStartIndent, style->start);
  put(kTextIndent, style->first - style->start);
  put(kTabPos, std::round(style->start));
  put(kFontSize, style->size);
  std::size_t at = 0;
  // Only the first character of the sign goes into the dictionary.
  dkDictPut(dict, kChar, DKObj(static_cast<std::int64_t>(istrNext(style->sign, at))));
  // The dictionary gets RGB while the cache keeps the colour's own space. An entry may be reused,
  // so an old colour has to go.
  if (style->space)
    dkDictPut(dict, kColour, DKObj(pack(style->space->ToRGB(style->colour.data()))));
  else
    dkDictRemove(dict, kColour);
  if (style->font) dkDictPut(dict, DKN.FontName, DKObj(dkNameCreate(dkFontGetName(style->font))));
}
