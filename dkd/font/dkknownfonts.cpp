#include "dkd/font/dkknownfonts.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "dkd/document/dkdoc.h"
#include "dkd/font/dkglyphnames.h"
#include "dkd/object/dknames.h"
#include "global/ichar.h"
#include "global/vnkutils.h"

namespace {

// Glyph 3 is the space, and ASCII goes on from there. The next glyphs have the order of the Macintosh with two
// characters left out. The third row is that of Arial, Times New Roman and Courier New.
constexpr std::uint32_t kFirstAscii = 3, kFirstLatin = 98, kFirstWide = 258;
constexpr istrview kLatin =
    u"ÄÅÇÉÑÖÜáàâäãåçéèêëíìîïñóòôöõúùûü†°¢£§•¶ß®©™´¨≠ÆØ∞±≤≥¥µ∂∑∏π∫ªºΩæø¿¡¬√ƒ≈∆«»…ÀÃÕŒœ–—“”‘’÷◊ÿŸ⁄¤‹›ﬁﬂ‡·‚„‰ÂÊÁËÈÍÎÏÌÓÔÒÚ"
    u"ÛÙıˆ˜¯˘˙˚¸˝˛ˇ"
    u"ŁłŠšŽž¦ÐðÝýÞþ−×¹²³½¼¾₣ĞğİŞşĆćČčđ";
constexpr istrview kWide = u"ĂăĄąĎďĐĘęĚěĹĺĽľĿŀŃńŇňŐőŔŕŘřŚśŢţŤťŮůŰűŹźŻżΓΘΦαδεσ";
static_assert(kFirstLatin + kLatin.size() == 256);

// Calibri has an order of its own, with accented letters behind the plain ones.
constexpr std::uint16_t kCalibriCapitals[] = {4,  17, 18, 24, 28, 38, 39,  44,  47,  58,  60,  62,  68,
                                              69, 75, 87, 89, 90, 94, 100, 104, 115, 116, 121, 122, 127};
constexpr std::uint16_t kCalibriSmall[] = {258, 271, 272, 282, 286, 296, 336, 346, 349, 361, 364, 367, 373,
                                           374, 381, 393, 395, 396, 400, 410, 437, 448, 449, 454, 455, 460};
constexpr std::uint32_t kCalibriDigits = 1004;

// From 0x21 and from 0x80 on. Where Unicode has the very picture only among rare characters, a usual one that looks
// like it.
constexpr char32_t kWingdingsLow[] =
    U"✏✂✁👓🔔📖🕯☎✆✉✉📪📫📬📭📁📂📄📄📄🗄⌛⌨🖰🖲💻🖴💾💾✇✍✍✌👌👍👎☜☞☝☟✋☺😐☹💣☠⚐⚐✈☼💧❄✝✞✝✠✡"
    U"☪"
    U"☯"
    U"ॐ"
    U"☸"
    U"♈"
    U"♉"
    U"♊"
    U"♋"
    U"♌"
    U"♍"
    U"♎"
    U"♏"
    U"♐"
    U"♑"
    U"♒"
    U"♓"
    U"&"
    U"&"
    U"●❍■□□❑❒⧫⧫◆❖◆⌧⍓⌘❀✿❝❞";
constexpr char32_t kWingdingsHigh[] =
    U"⓪①②③④⑤⑥⑦⑧⑨⑩⓿❶❷❸❹❺❻❼❽❾❿❧❧❧❧❧❧❧❧·•▪○○○◉◎○▪◻✦✦★✶✴✹✵⌖⌖⟡⌑◆✪✰🕐🕑🕒🕓🕔🕕🕖🕗🕘🕙🕚🕛"
    U"↵↵↵↵↵↵↵↵❧❧❧❧❧❧❧❧❧❧⌫⌦◄➢▲▼◄➲▲▼←→↑↓↖↗↙↘⬅➔⬆⬇↖↗↙↘⇦⇨⇧⇩⬄⇳↖↗↙↘▭▫✗✓☒☑";
static_assert(std::size(kWingdingsLow) == 0x7F - 0x21 + 1);
static_assert(std::size(kWingdingsHigh) == 0xFF - 0x80 + 1);

// WordPerfect's typographic signs, from 0x21 on.
constexpr char32_t kTypographic[] = U"•○■•*¶§¡¿«»£¥₧ƒªº½¼¢²ⁿ®©¤¾³‛’‘‟”“–—‹›○□†‡™";

// Signs that TeX's own fonts leave out. Their glyphs are called by their codes, which are names of other signs
// elsewhere; two angles beside each other make Spanish and French quotation marks.
constexpr std::pair<std::uint32_t, char32_t> kLasySigns[] = {
    {0x01, U'⊲'}, {0x02, U'⊴'}, {0x03, U'⊳'}, {0x04, U'⊵'}, {0x28, U'‹'}, {0x29, U'›'}, {0x30, U'℧'},
    {0x31, U'⋈'}, {0x32, U'□'}, {0x33, U'◇'}, {0x3B, U'⇝'}, {0x3C, U'⊏'}, {0x3D, U'⊐'}};

// Parts of large brackets and the like, from U+F8E5 on.
constexpr istrview kBracketParts = u"‾⏐⎯®©™⎛⎜⎝⎡⎢⎣⎧⎨⎩⎪⎮⎞⎟⎠⎤⎥⎦⎫⎬⎭";
constexpr char32_t kFirstBracketPart = 0xF8E5;

bool startsWithAny(std::string_view name, std::initializer_list<std::string_view> starts) {
  constexpr int kCapital = 0x20;  // each letter of a page asks
  return !name.empty() && std::ranges::any_of(starts, [name](std::string_view start) {
    return (name[0] | kCapital) == (start[0] | kCapital) && strStartsNoCase(name, start);
  });
}

}  // namespace

static char32_t calibriCharacter(std::uint32_t glyph) {
  const auto letter = [&](const auto& glyphs, char32_t first) {
    const auto* found = std::find(std::begin(glyphs), std::end(glyphs), glyph);
    return found == std::end(glyphs) ? 0 : first + static_cast<char32_t>(found - std::begin(glyphs));
  };
  if (const char32_t small = letter(kCalibriSmall, U'a')) return small;
  if (const char32_t capital = letter(kCalibriCapitals, U'A')) return capital;
  if (glyph >= kCalibriDigits && glyph < kCalibriDigits + 10) return U'0' + glyph - kCalibriDigits;
  return glyph == 3 ? U' ' : glyph == 853 ? U',' : glyph == 856 ? U'.' : glyph == 940 ? U'£' : 0;
}

char32_t dkKnownFontGlyphToUnicode(std::string_view name, std::uint32_t glyph) {
  if (startsWithAny(name, {"Calibri"})) return calibriCharacter(glyph);
  // So have others that came with newer versions.
  if (startsWithAny(name, {"Aptos", "Cambria", "Candara", "Consolas", "Constantia", "Corbel", "Segoe"})) return 0;
  if (glyph >= kFirstAscii && glyph < kFirstLatin) return U' ' + glyph - kFirstAscii;
  if (glyph >= kFirstLatin && glyph < kFirstLatin + kLatin.size()) return kLatin[glyph - kFirstLatin];
  const bool wide =
      startsWithAny(name, {"Arial", "Times", "Courier"}) && !startsWithAny(name, {"ArialBlack", "Arial-Black"});
  return wide && glyph >= kFirstWide && glyph < kFirstWide + kWide.size() ? kWide[glyph - kFirstWide] : 0;
}

bool dkKnownFontHasWindowsGlyphs(std::string_view name) {
  return startsWithAny(name, {"Arial", "Times", "Courier", "Georgia", "Verdana", "Tahoma", "Trebuchet"});
}

char32_t dkKnownFontSymbol(std::string_view name, std::uint32_t code) {
  code &= 0xFF;  // some files have them in the private area
  if (startsWithAny(name, {"WPTypographicSymbols", "WP TypographicSymbols"}))
    return code > 0x20 && code - 0x21 < std::size(kTypographic) - 1 ? kTypographic[code - 0x21] : 0;
  if (startsWithAny(name, {"lasy"})) {
    const auto* found = std::ranges::find(kLasySigns, code, &std::pair<std::uint32_t, char32_t>::first);
    return found == std::end(kLasySigns) ? 0 : found->second;
  }
  if (!startsWithAny(name, {"Wingdings"}) ||
      startsWithAny(name, {"Wingdings2", "Wingdings3", "Wingdings-2", "Wingdings-3", "Wingdings 2", "Wingdings 3"}))
    return 0;
  return code > 0x20 && code < 0x7F    ? kWingdingsLow[code - 0x21]
         : code >= 0x80 && code < 0xFF ? kWingdingsHigh[code - 0x80]
                                       : 0;
}

bool dkKnownFontHasNoLetters(std::string_view name) {
  return startsWithAny(name, {"Wingdings", "Webdings"});
}

bool dkKnownFontDraws(std::string_view name) {
  return startsWithAny(name,
                       {"line10", "linew10", "lcircle", "lasy6", "xydash", "xyatip", "xybtip", "xybsql", "xycirc"});
}

char32_t dkKnownFontPublicSign(std::string_view name, char32_t c) {
  constexpr char32_t kFirstCode = 0xF020, kLastCode = 0xF0FF;
  if (c >= kFirstCode && c <= kLastCode) {
    if (const char32_t sign = dkKnownFontSymbol(name, c)) return sign;
    if (!startsWithAny(name, {"Symbol"})) return c;
    const istr sign = dkGlyphNameToUnicode(dkEncodingGlyphNames(dkNameCreate("Symbol"))[c & 0xFF]);
    if (sign.size() != 1) return c;
    c = sign[0];
  }
  const bool part = c >= kFirstBracketPart && c < kFirstBracketPart + kBracketParts.size();
  return part ? kBracketParts[c - kFirstBracketPart] : c;
}

DKDict* dkFontCreateStandard(DKDoc* doc, DKName name) {
  DKDict* font = dkDictCreate(doc, doc->pool);
  dkDictPut(font, DKN.Type, DKObj(DKN.Font));
  dkDictPut(font, DKN.Subtype, DKObj(DKN.Type1));
  dkDictPut(font, DKN.BaseFont, DKObj(name));
  return font;
}

bool dkFontIsStandard(std::string_view name) {
  constexpr std::string_view kFamilies[] = {"Courier",      "Helvetica",  "Times",         "Symbol",
                                            "ZapfDingbats", "NimbusSanL", "NimbusRomNo9L", "NimbusMonL"};
  return std::find(std::begin(kFamilies), std::end(kFamilies), name.substr(0, name.find_first_of(",-"))) !=
         std::end(kFamilies);
}
