/*
 * Lists the signs of a font and turns a chosen one into text, a name, an outline or a code for a
 * document. One constructor reads an installed font's file, the other the codes of a document's
 * fonts; afterwards the `font` pointer of a sign tells the two kinds apart. The text of a glyph
 * without a character may need the font's substitution rules, which are read at the first such
 * question and kept. Take brings an installed font into the document together with the glyph and
 * its text.
 */
#include "dkd/font/dkfontsigns.h"

#include <hb-ot.h>
#include <algorithm>

#include "dkd/font/dkfontextend.h"
#include "dkd/font/dkfontface.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/font/dkglyphnames.h"
#include "dkd/font/dkinstalledfonts.h"
#include "dkd/object/dkrelease.h"

namespace {

constexpr char32_t kUnknown = 0xFFFD;
constexpr unsigned kMostGlyphs = 0x10000;  // that files can name

using Blob = std::unique_ptr<hb_blob_t, DKRelease<hb_blob_destroy>>;
using Set = std::unique_ptr<hb_set_t, DKRelease<hb_set_destroy>>;
using Face = std::unique_ptr<hb_face_t, DKRelease<hb_face_destroy>>;

istr textOf(char32_t character) {
  istr text;
  istrAppend(text, character);
  return text;
}

// Tables of symbols hold their characters in a private range, where the usual look-up doesn't come.
unsigned glyphOf(const DKFontFace& face, char32_t character) {
  // Glyph 0 means none, so the symbol table is asked only after the usual look-up has failed.
  const unsigned glyph = face.GlyphByUnicode(character);
  return glyph || !face.HasTable(3, 0) ? glyph : face.GlyphByTable(3, 0, character);
}

// Small capitals, old figures and the like: the font tells which glyph takes the place of which. What such a glyph is
// made into stands for the same letter.
std::unordered_map<unsigned, char32_t> readSources(const DKFontFace& face, const std::vector<DKFontSign>& signs) {
  const std::string_view program = face.program();
  const Blob blob(
      hb_blob_create(program.data(), static_cast<unsigned>(program.size()), HB_MEMORY_MODE_READONLY, nullptr, nullptr));
  const Face table(hb_face_create(blob.get(), static_cast<unsigned>(face.index())));
  const unsigned lookups = hb_ot_layout_table_get_lookup_count(table.get(), HB_OT_TAG_GSUB);
  std::unordered_map<unsigned, char32_t> sources;
  // A glyph comes in here once, when it first gets a letter. So the walk ends even where rules
  // lead in a circle, and the first letter to reach a glyph keeps it.
  std::vector<unsigned> waiting;
  for (const DKFontSign& sign : signs) {
    if (sign.character && sources.emplace(sign.glyph, sign.character).second) waiting.push_back(sign.glyph);
  }
  std::vector<Set> changed(lookups);  // the glyphs that each of the font's rules is about
  for (unsigned lookup = 0; lookup < lookups; ++lookup) {
    changed[lookup].reset(hb_set_create());
    // Only the glyphs that a rule takes in are collected, so that the costlier closure below can
    // be left out for rules that don't concern a glyph.
    hb_ot_layout_lookup_collect_glyphs(table.get(), HB_OT_TAG_GSUB, lookup, nullptr, changed[lookup].get(), nullptr,
                                       nullptr);
  }
  const Set made(hb_set_create());
  // By index, since the list grows during the walk: what one rule makes is then tried with the
  // rules itself.
  for (std::size_t i = 0; i < waiting.size(); ++i) {
    const char32_t character = sources[waiting[i]];
    for (unsigned lookup = 0; lookup < lookups; ++lookup) {
      if (!hb_set_has(changed[lookup].get(), waiting[i])) continue;
      // The set starts with this glyph alone, so what is added comes from it. A ligature of f and
      // i needs both and isn't reached from f.
      hb_set_clear(made.get());
      hb_set_add(made.get(), waiting[i]);
      hb_ot_layout_lookup_substitute_closure(table.get(), lookup, made.get());
      for (hb_codepoint_t glyph = HB_SET_VALUE_INVALID; hb_set_next(made.get(), &glyph);) {
        if (sources.emplace(glyph, character).second) waiting.push_back(glyph);
      }
    }
  }
  return sources;
}

}  // namespace

DKFontSigns::DKFontSigns(const DKInstalledFont& font)
    : installed_(&font), face_(DKFontFace::FromFile(font.path, font.index)) {
  if (!face_) return;
  const unsigned count = std::min(face_->glyphCount(), kMostGlyphs);
  std::vector<bool> taken(count);
  list_.reserve(count);
  for (const char32_t character : dkInstalledFontGetCharacters(font)) {
    const unsigned glyph = glyphOf(*face_, character);
    // Characters that share a glyph each get a sign of their own.
    if (character < U' ' || glyph >= count) continue;
    list_.push_back({.character = character, .glyph = glyph});
    taken[glyph] = true;
  }
  // Glyph 0 is the one for missing characters and is left out, as are glyphs without ink.
  for (unsigned glyph = 1; glyph < count; ++glyph) {
    if (!taken[glyph] && face_->HasInk(glyph)) list_.push_back({.glyph = glyph});
  }
}

DKFontSigns::DKFontSigns(DKDoc* doc, std::string_view name) {
  const std::vector<DKFont*> fonts = dkDocGetMatchingFontsArray(doc, name);
  for (DKFont* font : fonts) {
    for (const DKFontCode& code : dkFontGetMappableChars(font)) list_.push_back({.font = font, .code = code});
  }
}

istr DKFontSigns::GetText(const DKFontSign& sign) const {
  // Signs of a document have to end here: their constructor sets no face_, which the lines below
  // use.
  if (sign.font) return sign.font->Unicode(sign.code.code, sign.code.length);
  if (sign.character) return textOf(sign.character);
  if (const istr named = dkGlyphNameToUnicode(face_->GlyphName(sign.glyph)); !named.empty()) return named;
  // A flag of its own, since the map may rightly be empty after reading. This const method writes
  // both, so threads sharing an object must take turns.
  if (!sourcesRead_) sources_ = readSources(*face_, list_);
  sourcesRead_ = true;
  const auto source = sources_.find(sign.glyph);
  return textOf(source == sources_.end() ? kUnknown : source->second);
}

std::string DKFontSigns::GetGlyphName(const DKFontSign& sign) const {
  return sign.font ? dkFontGetGlyphName(sign.font, sign.code) : face_->GlyphName(sign.glyph);
}

DKFontGlyph DKFontSigns::GetGlyph(const DKFontSign& sign) const {
  // The face is only lent; it must be kept alive as long as the result is used.
  return sign.font ? sign.font->Glyph(sign.code.code, sign.code.length) : DKFontGlyph{face_.get(), sign.glyph};
}

std::optional<DKFontCharUse> DKFontSigns::Take(DKDoc* doc, const DKFontSign& sign, bool vertical) const {
  // This sign is in the document already, so nothing is added and `vertical` has no effect.
  if (sign.font) return DKFontCharUse{sign.code, sign.font};
  DKFont* font = dkLoadFontFileFont(doc, *installed_, vertical);
  if (!font) return {};
  const auto codes = dkFontAddGlyphs(font, {{sign.glyph, GetText(sign)}});
  // One glyph went in, so one entry comes back, empty when the glyph got no code.
  return codes[0] ? std::optional(DKFontCharUse{*codes[0], font}) : std::nullopt;
}
