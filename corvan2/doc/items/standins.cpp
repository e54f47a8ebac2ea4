#include "corvan2/doc/items/standins.h"

#include <algorithm>
#include <string>
#include <vector>

#include "dkd/font/dkfontface.h"
#include "dkd/font/dkfontnames.h"
#include "dkd/font/dkinstalledfonts.h"

static std::shared_ptr<DKFontFace> findFace(const CharStyle& style) {
  std::vector<std::string> families = dkFontStandInFamilies(style.family);
  families.insert(families.begin(), style.family);
  const DKFontStyle wanted = dkFontStyleMake(style.bold, style.italic);
  for (const std::string& family : families) {
    const auto& installed = dkInstalledFontsByFamily(dkFontFamilyKey(family));
    const auto font = std::ranges::find(installed, wanted, &DKInstalledFont::code);
    if (font != installed.end()) return DKFontFace::FromFile((*font)->path, (*font)->index);
  }
  return nullptr;
}

VNKStandIn::VNKStandIn(const CharStyle& style) : face_(findFace(style)) {
  wish_.name = style.family;
  wish_.bold = style.bold;
  wish_.italic = style.italic;
  wish_.fixed = style.fixed;
  wish_.serif = style.serif;
}

double VNKStandIn::GetAdvance(char32_t letter) {
  const auto [known, fresh] = advances_.try_emplace(letter, -1);
  if (!fresh || !face_) return known->second;
  unsigned glyph = face_->GlyphByUnicode(letter);
  const std::shared_ptr<DKFontFace> other = glyph ? nullptr : dkFontFindForCharacter(letter, wish_);  // as programs do
  if (other) glyph = other->GlyphByUnicode(letter);
  if (glyph) known->second = (other ? other : face_)->Advance(glyph);
  return known->second;
}
