// A simple font has 256 codes: a character takes one for which the program has no glyph, by a name in Differences.
// Texts that are there already must look as before, here and in other programs, so control codes stay as they are, and
// so do fonts that are not embedded, which every program replaces in its own way. In a composite font whose codes are
// CIDs there is room enough: the CID is the glyph's number, or a new one that CIDToGIDMap leads to it.

#include "dkd/font/dkfontextend.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <set>

#include "dkd/font/dkfontencoding.h"
#include "dkd/font/dkfontface.h"
#include "dkd/font/dkglyphnames.h"
#include "dkd/object/dknames.h"
#include "global/icharorder.h"

namespace {

constexpr double kSameWidth = 0.02;                                   // ems
constexpr std::uint32_t kFirstNewCid = 0xE003, kLastNewCid = 0xF8FF;  // the private area, where no other use is met

std::string nameOf(char32_t character) {
  const std::string_view name = dkGlyphNameFromUnicode(character);
  if (!name.empty()) return std::string(name);
  char text[16];
  std::snprintf(text, sizeof text, character > 0xFFFF ? "u%05X" : "uni%04X", static_cast<unsigned>(character));
  return text;
}

istr textOf(char32_t character) {
  istr text;
  istrAppend(text, character);
  return text;
}

// ---- Simple fonts

unsigned glyphForName(const DKFont* font, const std::string& name, char32_t character) {
  const DKFontFace* face = font->face();
  // How names lead to glyphs depends on the outlines.
  return face->isTrueType() ? face->GlyphByTable(3, 1, character) : face->GlyphByName(name);
}

// The code that the character has in the usual encoding, or the last one that nothing uses.
std::optional<std::uint32_t> freeCode(DKFont* font, const std::set<std::uint32_t>& taken, const std::string& name) {
  const auto isFree = [&](std::uint32_t code) {
    const char byte = static_cast<char>(code);
    std::size_t at = 0;
    const std::string& old = font->glyphName(code);
    const bool blank = code == 127 || code == 160 || code == 173 || old.find("space") != std::string::npos;
    return !blank && !taken.contains(code) && !font->Glyph(code, 1).glyph && font->toUnicode().Unicode(code).empty() &&
           (old.empty() || font->Next({&byte, 1}, at).width == 0);
  };
  const char* const* usual = dkEncodingGlyphNames(DKN.WinAnsiEncoding);
  for (std::uint32_t code = 33; code < 256; ++code) {
    if (usual[code] == name && isFree(code)) return code;
  }
  for (std::uint32_t code = 255; code > 32; --code) {
    if (isFree(code)) return code;
  }
  return {};
}

bool addSimple(DKFont* font, char32_t character, DKFontChanges& add, std::set<std::uint32_t>& taken) {
  const std::string name = nameOf(character);
  const unsigned glyph = glyphForName(font, name, character);
  if (!glyph || !font->face()->HasInk(glyph)) return false;
  const auto code = freeCode(font, taken, name);
  if (!code) return false;
  taken.insert(*code);
  add.names[*code] = name;
  add.widths[*code] = font->face()->Advance(glyph);
  add.texts[*code] = textOf(character);
  return true;
}

// ---- Composite fonts

// Are the codes CIDs of two bytes, and these the numbers of glyphs as far as no map says otherwise?
bool takesGlyphs(const DKFont* font) {
  return font->embedded() && !font->face()->isCidKeyed() && font->encoding()->Cid(0x1234, 2) == 0x1234 &&
         font->encoding()->Cid(0xE003, 2) == 0xE003;
}

std::uint32_t glyphOfCid(const std::string& map, std::uint32_t cid) {
  const std::size_t at = std::size_t{cid} * 2;
  if (at + 1 >= map.size()) return 0;
  return static_cast<std::uint32_t>(static_cast<unsigned char>(map[at]) << 8 | static_cast<unsigned char>(map[at + 1]));
}

void setGlyphOfCid(std::string& map, std::uint32_t cid, std::uint32_t glyph) {
  if (map.size() < std::size_t{cid} * 2 + 2) map.resize(std::size_t{cid} * 2 + 2);
  map[std::size_t{cid} * 2] = static_cast<char>(glyph >> 8);
  map[std::size_t{cid} * 2 + 1] = static_cast<char>(glyph);
}

double widthOf(const DKFont* font, std::uint32_t cid) {
  std::string bytes;
  dkFontAppendCode(bytes, {cid, 2});
  std::size_t at = 0;
  return font->Next(bytes, at).width;
}

// The CID that shows a glyph and stands for this text: one that is there already or a new one.
std::optional<std::uint32_t> addComposite(DKFont* font, unsigned glyph, const istr& text, DKFontChanges& add) {
  DKFontFace* face = font->face();
  if (!glyph || glyph > 0xFFFF) return {};
  const auto textOf = [&](std::uint32_t cid) {
    const auto added = add.texts.find(cid);
    return added != add.texts.end() ? added->second : font->toUnicode().Unicode(cid);
  };
  const std::string& map = add.cidToGlyph.empty() ? font->cidToGlyph() : add.cidToGlyph;
  const auto suits = [&](std::uint32_t cid) {
    if (textOf(cid).empty()) return true;
    // Letters that the file has at its default width would all move with a new one.
    const bool moves = face->isTrueType() && !add.widths.contains(cid) &&
                       std::fabs(widthOf(font, cid) - face->Advance(glyph)) > kSameWidth;
    return !moves && (textOf(cid) == text || textOf(cid) == istrSpellOut(text));
  };
  std::optional<std::uint32_t> cid;
  if (map.empty() ? suits(glyph) : glyphOfCid(map, glyph) == glyph && suits(glyph)) cid = glyph;
  for (std::uint32_t each = 1; !cid && each < map.size() / 2; ++each) {
    if (glyphOfCid(map, each) == glyph && suits(each)) cid = each;
  }
  if (!cid) {
    if (!face->isTrueType()) return {};  // only these have a map
    if (add.cidToGlyph.empty()) add.cidToGlyph = font->cidToGlyph();
    if (add.cidToGlyph.empty()) {
      for (std::uint32_t each = 0; each < std::min(face->glyphCount(), kFirstNewCid); ++each)
        setGlyphOfCid(add.cidToGlyph, each, each);
    }
    cid = kFirstNewCid;
    while (!textOf(*cid).empty() || glyphOfCid(add.cidToGlyph, *cid)) {
      if (++*cid > kLastNewCid) return {};
    }
    setGlyphOfCid(add.cidToGlyph, *cid, glyph);
  }
  add.widths[*cid] = face->Advance(glyph);
  if (!text.empty()) add.texts[*cid] = text;
  return cid;
}

void write(DKFont* font, DKFontChanges& add) {
  // Names tell the characters of a simple font, unless it has a map, which comes first.
  if (font->kind() != DKFont::Kind::Composite && !font->toUnicode().hasTexts()) add.texts.clear();
  if (!add.widths.empty() || !add.texts.empty()) dkFontWriteChanges(font, add);
}

// The map of a subset has the characters that the file shows. Other programs do not look further, into a font program
// that has more of them.
void addTextsToMap(DKFont* font, istrview text, DKFontChanges& add) {
  if (!font->toUnicode().hasTexts() || dkFontIsFromFile(font)) return;
  for (std::size_t at = 0; at < text.size();) {
    const auto code = dkFontGetGlyphIndex(font, istrNext(text, at));
    if (code && font->toUnicode().Unicode(code->code).empty())
      add.texts[code->code] = font->Unicode(code->code, code->length);
  }
}

// What the font lacks is added to the changes, as far as its program has it. Returns the rest.
istr collect(DKFont* font, istr missing, DKFontChanges& add) {
  const bool composite = font->kind() == DKFont::Kind::Composite;
  if (!font->embedded() || font->kind() == DKFont::Kind::Type3 || (composite && !takesGlyphs(font))) return missing;
  istr without;
  std::set<std::uint32_t> taken;
  for (std::size_t at = 0; at < missing.size();) {
    const char32_t character = istrNext(missing, at);
    const unsigned glyph = composite ? font->face()->GlyphByUnicode(character) : 0;
    const bool added = composite ? font->face()->HasInk(glyph) && addComposite(font, glyph, textOf(character), add)
                                 : addSimple(font, character, add, taken);
    if (!added) istrAppend(without, character);
  }
  return without;
}

}  // namespace

istr dkFontAddCharacters(DKFont* font, istrview text) {
  istr missing;
  dkFontTextToString(font, text, &missing);
  if (!missing.empty() && dkFontIsFromFile(font)) return dkFontEmbedCharacters(font, missing);
  DKFontChanges add;
  addTextsToMap(font, text, add);
  const istr without = collect(font, std::move(missing), add);
  write(font, add);
  return without;
}

bool dkFontCanAddCharacter(DKFont* font, char32_t character) {
  if (dkFontIsFromFile(font)) return font->face()->GlyphByUnicode(character) != 0;
  DKFontChanges add;
  return collect(font, textOf(character), add).empty();
}

istr dkFontFindMissing(DKFont* font, istrview text) {
  istr missing;
  dkFontTextToString(font, text, &missing);
  if (missing.empty()) return missing;
  if (!dkFontIsFromFile(font)) {
    DKFontChanges add;
    return collect(font, std::move(missing), add);
  }
  istr without;
  for (std::size_t at = 0; at < missing.size();) {
    const char32_t character = istrNext(missing, at);
    if (!dkFontCanAddCharacter(font, character)) istrAppend(without, character);
  }
  return without;
}

std::vector<std::optional<DKFontCode>> dkFontAddGlyphs(DKFont* font, const std::vector<DKShapedGlyph>& glyphs) {
  std::vector<std::optional<DKFontCode>> codes(glyphs.size());
  if (font->kind() != DKFont::Kind::Composite || !font->face()) return codes;
  if (dkFontIsFromFile(font)) {
    const std::vector<std::uint32_t> cids = dkFontEmbedGlyphs(font, glyphs);
    for (std::size_t i = 0; i < cids.size(); ++i) codes[i] = DKFontCode{cids[i], 2};
  } else if (takesGlyphs(font)) {
    DKFontChanges add;
    for (std::size_t i = 0; i < glyphs.size(); ++i) {
      if (const auto cid = addComposite(font, glyphs[i].glyph, glyphs[i].text, add)) codes[i] = DKFontCode{*cid, 2};
    }
    write(font, add);
  }
  return codes;
}
