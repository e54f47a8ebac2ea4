#include "dkd/font/dkknownfonts.h"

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

// From 0x21 and from 0x80 on. Where Unicode has the very picture only among rare characters, a usual one that looks
// like it.
constexpr char32_t kWingdingsLow[] =
    U"✏✂✁👓🔔📖🕯☎✆✉✉📪📫📬📭📁📂📄📄📄🗄⌛⌨🖰🖲💻🖴💾💾✇✍✍✌👌👍👎☜☞☝☟✋☺😐☹💣☠⚐⚐✈☼💧❄✝✞✝✠✡☪☯ॐ☸♈♉♊♋♌♍♎♏♐♑♒♓"
    U"&"
    U"&"
    U"●❍■□□❑❒⧫⧫◆❖◆⌧⍓⌘❀✿❝❞";
constexpr char32_t kWingdingsHigh[] =
    U"⓪①②③④⑤⑥⑦⑧⑨⑩⓿❶❷❸❹❺❻❼❽❾❿❧❧❧❧❧❧❧❧·•▪○○○◉◎○▪◻✦✦★✶✴✹✵⌖⌖⟡⌑◆✪✰🕐🕑🕒🕓🕔🕕🕖🕗🕘🕙🕚🕛"
    U"↵↵↵↵↵↵↵↵❧❧❧❧❧❧❧❧❧❧⌫⌦◄➢▲▼◄➲▲▼←→↑↓↖↗↙↘⬅➔⬆⬇↖↗↙↘⇦⇨⇧⇩⬄⇳↖↗↙↘▭▫✗✓☒☑";
static_assert(std::size(kWingdingsLow) == 0x7F - 0x21 + 1);
static_assert(std::size(kWingdingsHigh) == 0xFF - 0x80 + 1);

bool startsWithAny(std::string_view name, std::initializer_list<std::string_view> starts) {
  for (const std::string_view start : starts) {
    if (strStartsNoCase(name, start)) return true;
  }
  return false;
}

}  // namespace

char32_t dkKnownFontGlyphToUnicode(std::string_view name, std::uint32_t glyph) {
  // The fonts that came with newer versions have an order of their own.
  if (startsWithAny(name, {"Aptos", "Calibri", "Cambria", "Candara", "Consolas", "Constantia", "Corbel", "Segoe"}))
    return 0;
  if (glyph >= kFirstAscii && glyph < kFirstLatin) return U' ' + glyph - kFirstAscii;
  if (glyph >= kFirstLatin && glyph < kFirstLatin + kLatin.size()) return kLatin[glyph - kFirstLatin];
  const bool wide =
      startsWithAny(name, {"Arial", "Times", "Courier"}) && !startsWithAny(name, {"ArialBlack", "Arial-Black"});
  return wide && glyph >= kFirstWide && glyph < kFirstWide + kWide.size() ? kWide[glyph - kFirstWide] : 0;
}

char32_t dkKnownFontSymbol(std::string_view name, std::uint32_t code) {
  code &= 0xFF;  // some files have them in the private area
  if (!startsWithAny(name, {"Wingdings"}) ||
      startsWithAny(name, {"Wingdings2", "Wingdings3", "Wingdings-2", "Wingdings-3"}))
    return 0;
  return code > 0x20 && code < 0x7F    ? kWingdingsLow[code - 0x21]
         : code >= 0x80 && code < 0xFF ? kWingdingsHigh[code - 0x80]
                                       : 0;
}
