#include "dkd/font/dkfamilywidths.h"

#include <map>
#include <unordered_map>

#include "dkd/document/dkdoc.h"
#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontlist.h"
#include "dkd/font/dkfontlooks.h"
#include "dkd/font/dkfontnames.h"

namespace {

using Widths = std::map<char, double>;

// Letters of another weight are wider or narrower by about as much as those that both have.
void addScaled(Widths& widths, const Widths& other) {
  constexpr int kFewest = 5;  // letters that tell by how much
  double own = 0, its = 0;
  int both = 0;
  for (const auto& [letter, width] : other)
    if (const auto known = widths.find(letter); known != widths.end()) own += known->second, its += width, ++both;
  if (both < kFewest || its <= 0) return;
  for (const auto& [letter, width] : other) widths.emplace(letter, width * own / its);
}

Widths findWidths(const DKFont* font) {
  Widths widths = dkFontGetLooks(font).widths;
  const std::string& name = font->wish().name;
  if (name.empty()) return widths;
  const std::string key = dkFontNameKey(name), family = dkFontFamilyKey(name);
  const bool italic = dkFontStyleIsItalic(dkFontGetStyleCode(name));
  std::vector<const Widths*> others;
  for (const DKFontListEntry& entry : dkDocGetFontList(font->doc())) {
    if (entry.familyKey != family || entry.dict == font->dict()) continue;
    const Widths& its = dkFontGetLooks(dkDocGetFont(font->doc(), DKObj(entry.dict))).widths;
    if (entry.nameKey == key)
      widths.insert(its.begin(), its.end());
    else if (dkFontStyleIsItalic(dkFontGetStyleCode(entry.name)) == italic)
      others.push_back(&its);
  }
  const Widths own = widths;
  for (const Widths* its : others) {
    Widths scaled = own;
    addScaled(scaled, *its);
    widths.insert(scaled.begin(), scaled.end());
  }
  return widths;
}

struct KnownWidths {
  std::unordered_map<const DKDict*, Widths> of;
};

}  // namespace

double dkFontGetWidthBeside(const DKFont* font, const DKFont* other, istrview text) {
  const auto [known, fresh] = dkDocCache<KnownWidths>(font->doc()).of.try_emplace(font->dict());
  if (fresh) known->second = findWidths(font);
  const DKFontLooks& looks = dkFontGetLooks(other);
  double own = 0, its = 0;
  std::size_t unknown = 0;
  for (const ichar letter : text) {
    const auto mine = letter < 0x80 ? known->second.find(static_cast<char>(letter)) : known->second.end();
    const auto theirs = letter < 0x80 ? looks.widths.find(static_cast<char>(letter)) : looks.widths.end();
    if (mine == known->second.end() || theirs == looks.widths.end())
      ++unknown;
    else
      own += mine->second, its += theirs->second;
  }
  return 2 * unknown > text.size() || own <= 0 || its <= 0 ? dkFontGetLooks(font).WidthBeside(looks) : own / its;
}
