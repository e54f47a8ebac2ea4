/*
 * Finds the code with which a font shows a character, and turns text into the bytes of such codes.
 * A request goes from dkFontTextToString to dkFontGetGlyphIndex, which keeps answers with the
 * font, and on to findCode, which tries the font's own codes, then its embedded program, then
 * characters that look alike. The sorted table and the answers lie together in font->codes() and
 * are made anew when the version of the encoding map changes. The other functions list the codes
 * that can be shown, count them and name their glyphs.
 */
#include "dkd/font/dkfontcodes.h"

#include <algorithm>

#include "dkd/document/dksettings.h"
#include "dkd/font/dkfontembed.h"
#include "dkd/font/dkfontextend.h"
#include "dkd/font/dkfontface.h"
#include "dkd/font/dkfontremap.h"

namespace {

constexpr std::size_t kMostTexts = 1 << 16;

struct Ligature {
  istrview letters;
  char32_t character;
};
// Lets a code that reads as several letters be found by one character: the text "ffi" is entered
// as U+FB03.
constexpr Ligature kLigatures[] = {{u"ff", 0xFB00},  {u"fi", 0xFB01}, {u"fl", 0xFB02}, {u"ffi", 0xFB03},
                                   {u"ffl", 0xFB04}, {u"st", 0xFB06}, {u"IJ", 0x132},  {u"ij", 0x133}};

// Characters that look alike, where a font often has only the second. It serves when the program lacks the first.
constexpr char32_t kAlike[][2] = {
    {0xA0, ' '},     {0x202F, ' '},   {0xAD, '-'},     {0x2010, '-'}, {0x2011, '-'},  {0x2212, 0x2013}, {0x2215, '/'},
    {0x2044, '/'},   {0x2219, 0xB7},  {0x22C5, 0xB7},  {0xB5, 0x3BC}, {0x3BC, 0xB5},  {0x2126, 0x3A9},  {0x3A9, 0x2126},
    {0x2206, 0x394}, {0x394, 0x2206}, {0x2BC, 0x2019}, {0x212A, 'K'}, {0x212B, 0xC5},
};

// Returns 0 for an empty text and for several characters that are no ligature from the table;
// add() in codesOf then makes no entry.
char32_t singleCharacter(const istr& text) {
  for (const Ligature& ligature : kLigatures) {
    if (text == ligature.letters) return ligature.character;
  }
  std::size_t at = 0;
  const char32_t first = text.empty() ? 0 : istrNext(text, at);
  return at == text.size() ? first : 0;
}

DKFontCodes& codesOf(DKFont* font) {
  const DKFontEncodingMap* map = dkSettings().fontEncodingMap.get();
  const std::uint64_t version = map ? map->version() : 0;
  // Without a map the version is 0. A new version replaces the whole object, answers too, so
  // references from an earlier call end there.
  if (font->codes() && font->codes()->remapVersion == version) return *font->codes();
  const bool grows = dkFontIsFromFile(font);  // finding that out may give the font other codes
  font->codes() = std::make_unique<DKFontCodes>();
  font->codes()->remapVersion = version;
  auto& entries = font->codes()->byCharacter;
  const auto add = [&](const DKFontCode& code) {
    if (const char32_t character = singleCharacter(font->Unicode(code.code, code.length)))
      entries.push_back({character, code});
  };
  // Of fonts that grow while text is typed the map has all codes, which are few among those they could have.
  if (grows)
    font->toUnicode().ForEachText(kMostTexts, [&](std::uint32_t code, const istr&) { add({code, 2}); });
  else
    dkFontForEachCode(font, add);
  // A code that is the character itself is the best one: others may be there for another look.
  std::stable_sort(entries.begin(), entries.end(), [](const auto& a, const auto& b) {
    if (a.character != b.character) return a.character < b.character;
    return a.code.code == a.character && b.code.code != b.character;
  });
  return *font->codes();
}

// Do the bytes of a code read back as this code? Hostile maps have codes outside their own code spaces.
bool readsBack(const DKFont* font, const DKFontCode& code) {
  std::string bytes;
  dkFontAppendCode(bytes, code);
  std::size_t at = 0;
  const DKFontChar found = font->Next(bytes, at);
  return found.code == code.code && found.length == code.length;
}

std::optional<DKFontCode> findExactly(DKFont* font, char32_t character) {
  const auto& entries = codesOf(font).byCharacter;
  auto entry = std::lower_bound(entries.begin(), entries.end(), character,
                                [](const auto& each, char32_t wanted) { return each.character < wanted; });
  // Goes on past codes that show nothing or don't read back, since a later one for the same
  // character may serve.
  for (; entry != entries.end() && entry->character == character; ++entry) {
    if (font->CanShow(entry->code.code, entry->code.length) && readsBack(font, entry->code)) return entry->code;
  }
  return {};
}

std::optional<DKFontCode> findCode(DKFont* font, char32_t character) {
  // While the font needs one that is missing, just the space may still get a code.
  if (font->needsMissingFont() && character != U' ') return {};
  if (const auto code = findExactly(font, character)) return code;
  if (const auto code = dkFontGetEmbeddedCode(font, character)) return DKFontCode{*code, 2};
  for (const auto& [wanted, alike] : kAlike) {
    // No look-alike is taken where the font can still get the real character. The search is
    // findExactly and not findCode, because pairs such as 0xB5 and 0x3BC point at each other and
    // would never end.
    if (wanted != character || dkFontCanAddCharacter(font, character)) continue;
    if (const auto code = findExactly(font, alike)) return code;
  }
  return {};
}

}  // namespace

void dkFontAppendCode(std::string& bytes, const DKFontCode& code) {
  // The highest byte goes first: code 0x141 with length 2 becomes 01 41.
  for (int i = code.length - 1; i >= 0; --i) bytes += static_cast<char>(code.code >> 8 * i);
}

std::optional<DKFontCode> dkFontGetGlyphIndex(DKFont* font, char32_t character) {
  // A character without a code is remembered too, so the search isn't repeated. `answer` points
  // into the cache, which therefore mustn't be replaced while findCode runs.
  const auto [answer, fresh] = codesOf(font).answers.try_emplace(character);
  if (fresh) answer->second = findCode(font, character);
  return answer->second;
}

std::string dkFontTextToString(DKFont* font, istrview text, istr* missing) {
  std::string bytes;
  for (std::size_t at = 0; at < text.size();) {
    const std::size_t start = at;
    const char32_t character = istrNext(text, at);
    // A character without a code leaves no bytes. It is noted once in `missing`, or dropped
    // silently when that is null.
    if (const auto code = dkFontGetGlyphIndex(font, character))
      dkFontAppendCode(bytes, *code);
    else if (missing && missing->find(text.substr(start, at - start)) == istr::npos)
      missing->append(text.substr(start, at - start));
  }
  return bytes;
}

std::vector<DKFontCode> dkFontGetMappableChars(DKFont* font) {
  std::vector<DKFontCode> codes;
  dkFontForEachCode(font, [&](const DKFontCode& code) {
    if (font->CanShow(code.code, code.length)) codes.push_back(code);
  });
  return codes;
}

std::size_t dkFontGetMappableCount(DKFont* font) {
  const DKFontFace* face = font->face();
  // TrueType programs count all their glyphs, with or without codes. Others count codes that can
  // be shown, and fall back on the glyphs of the program when there are none; without a program
  // the count may be 0.
  if (face && face->isTrueType()) return face->glyphCount();
  const std::size_t count = dkFontGetMappableChars(font).size();
  return count || !face ? count : face->glyphCount();
}

std::vector<DKFontCharUse> dkFontArrayGetMappedCharArray(const std::vector<DKFont*>& fonts) {
  std::vector<DKFontCharUse> uses;
  for (DKFont* font : fonts) {
    for (const DKFontCode& code : dkFontGetMappableChars(font)) uses.push_back({code, font});
  }
  // std::unique removes neighbours only, so equal codes must be brought together first. As the
  // sort is stable, the font that comes first in `fonts` keeps the code. Lengths aren't compared:
  // 0x41 with one byte and with two count as the same.
  std::stable_sort(uses.begin(), uses.end(),
                   [](const DKFontCharUse& a, const DKFontCharUse& b) { return a.code.code < b.code.code; });
  const auto same = [](const DKFontCharUse& a, const DKFontCharUse& b) { return a.code.code == b.code.code; };
  uses.erase(std::unique(uses.begin(), uses.end(), same), uses.end());
  return uses;
}

std::string dkFontGetGlyphName(DKFont* font, const DKFontCode& code) {
  // Names from the font itself go before those in the program; composite fonts go straight to the
  // program. Glyph 0 or no program gives ".notdef".
  if (font->kind() != DKFont::Kind::Composite && !font->glyphName(code.code).empty()) return font->glyphName(code.code);
  const DKFontGlyph glyph = font->Glyph(code.code, code.length);
  return glyph.face && glyph.glyph ? glyph.face->GlyphName(glyph.glyph) : ".notdef";
}
