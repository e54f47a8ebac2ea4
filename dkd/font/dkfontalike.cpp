#include "dkd/font/dkfontalike.h"

#include <algorithm>
#include <string>

#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontdict.h"
#include "dkd/font/dkfontencoding.h"
#include "dkd/font/dkfontface.h"
#include "dkd/font/dkglyphnames.h"
#include "dkd/object/dknames.h"

namespace {

// The glyphs that readers may find for one code.
class Glyphs {
 public:
  explicit Glyphs(DKFontFace& face) : face_(face) {}

  void Add(unsigned glyph) {
    if (glyph == 0 || glyph == first_) return;
    if (first_ == 0)
      first_ = glyph;
    else
      alike_ &= looksLike(face_.Outline(first_), face_.Outline(glyph));
  }
  bool alike() const { return alike_; }

 private:
  static bool looksLike(const DKGlyphOutline& a, const DKGlyphOutline& b) {
    return a.ops == b.ops && std::ranges::equal(a.points, b.points, [](const Point& p, const Point& q) {
             return p.x == q.x && p.y == q.y;
           });
  }

  DKFontFace& face_;
  unsigned first_ = 0;
  bool alike_ = true;
};

// Each program takes another font in its place, and goes by the names of the letters.
bool isKnownElsewhere(const DKFont& font) {
  if (font.needsMissingFont()) return false;
  const DKDict* encoding = dkDictGetDict(font.dict(), DKN.Encoding);
  return std::ranges::all_of(dkFontReadDifferences(encoding), [](const auto& each) {
    const std::string_view name = each.second->view();
    return name == ".notdef" || !dkGlyphNameToUnicode(name).empty();
  });
}

}  // namespace

bool dkFontIsAlike(const DKFont& font) {
  constexpr std::string_view kEuro = "currency";  // it took that place of the table
  constexpr std::uint32_t kBehindASCII = 0x80, kSymbols = 0xF000;
  if (!font.embedded() && font.kind() != DKFont::Kind::Type3) return isKnownElsewhere(font);
  DKFontFace* face = font.embedded() && font.kind() == DKFont::Kind::Simple ? font.face() : nullptr;
  if (!face) return true;
  constexpr std::int64_t kSymbolic = 4;
  const bool symbolic = dkDictGetInt(dkDictGetDict(font.dict(), DKN.FontDescriptor), DKN.Flags) & kSymbolic;
  const bool encoded = dkDictFind(font.dict(), DKN.Encoding);
  const bool named = dkDictGet(font.dict(), DKN.Encoding).asName();
  const char* const* mac = dkEncodingGlyphNames(DKN.MacRomanEncoding);
  for (std::uint32_t code = 0; code < 256; ++code) {
    Glyphs glyphs(*face);
    const std::string& name = font.glyphName(code);
    if (face->isTrueType()) {
      const istr text = dkGlyphNameToUnicode(name);
      std::size_t at = 0;
      const unsigned glyph = text.empty() ? 0 : face->GlyphByTable(3, 1, istrNext(text, at));
      if (glyph && named) continue;  // all begin with this table then
      glyphs.Add(glyph);
      if (const char* const* found = std::find(mac, mac + 256, name);
          !name.empty() && found != mac + 256 && name != kEuro)
        glyphs.Add(face->GlyphByTable(1, 0, static_cast<std::uint32_t>(found - mac)));
      for (const std::uint32_t area : {0u, kSymbols}) glyphs.Add(face->GlyphByTable(3, 0, area + code));
      // Letters beyond these have other codes in each encoding.
      if (code < kBehindASCII || !encoded || symbolic) glyphs.Add(face->GlyphByTable(1, 0, code));
      if (code < kBehindASCII || !encoded) glyphs.Add(face->GlyphByTable(3, 1, code));
    }
    if (!name.empty()) glyphs.Add(face->GlyphByName(name));
    if (!glyphs.alike()) return false;
  }
  return true;
}
