/*
 * Offers the encodings for export and converts UTF-8 text into the chosen one. A setting is an
 * index into the table, for the list that exportGetEncodings returns as well as for exportEncode.
 * The order of the rows is therefore part of what a setting means.
 */
#include "talvek3/writers/exportencodings.h"

#include <iterator>

#include "global/icharencode.h"

namespace {

// A row put in before others shifts their numbers: 3 is ASCII now. `converter` and `charset` may
// differ, as for Korean, but both have to fit the same bytes, or readers would decode them
// wrongly.
constexpr ExportEncoding kEncodings[] = {
    {"Arabic (ASMO 708)", "ASMO-708", "ASMO-708"},
    {"Arabic (ISO)", "ISO-8859-6", "iso-8859-6"},
    {"Arabic (Windows)", "WINDOWS-1256", "windows-1256"},
    {"ASCII", "US-ASCII", "us-ascii"},
    {"Baltic (ISO)", "IBM-914", "iso-8859-4"},
    {"Baltic (Windows)", "WINDOWS-1257", "windows-1257"},
    {"Central European (ISO)", "ISO-8859-2", "iso-8859-2"},
    {"Central European (Mac)", "x-mac-centraleurroman", "x-mac-ce"},
    {"Central European (Windows)", "WINDOWS-1250", "windows-1250"},
    {"Chinese Simplified (GB2312)", "GB2312", "gb2312"},
    {"Chinese Simplified (HZ)", "HZ-GB2312", "hz-gb-2312"},
    {"Chinese Traditional", "BIG5", "big5"},
    {"Cyrillic (DOS)", "IBM-866", "cp866"},
    {"Cyrillic (ISO)", "ISO-8859-5", "iso-8859-5"},
    {"Cyrillic (KOI8-R)", "ibm-878", "koi8-r"},
    {"Cyrillic (Mac)", "x-mac-cyrillic", "x-mac-cyrillic"},
    {"Cyrillic (Windows)", "WINDOWS-1251", "windows-1251"},
    {"Greek (ISO)", "ISO-8859-7", "iso-8859-7"},
    {"Greek (Mac)", "x-mac-greek", "x-mac-greek"},
    {"Greek (Windows)", "WINDOWS-1253", "windows-1253"},
    {"Hebrew (DOS)", "IBM-862", "DOS-862"},
    {"Hebrew (ISO-Logical)", "IBM-867", "iso-8859-8-i"},
    {"Hebrew (ISO-Visual)", "ISO-8859-8", "iso-8859-8"},
    {"Hebrew (Windows)", "IBM-5351", "windows-1255"},
    {"Icelandic (DOS)", "IBM-861", "ibm861"},
    {"Japanese (EUC)", "EUC-JP", "euc-jp"},
    {"Japanese (JIS)", "ISO-2022-JP-1", "iso-2022-jp"},
    {"Japanese (Shift-JIS)", "SHIFT_JIS", "shift_jis"},
    {"Korean", "windows-949", "ks_c_5601-1987"},
    {"Thai (Windows)", "WINDOWS-874", "windows-874"},
    {"Turkish (ISO)", "ISO-8859-9", "iso-8859-9"},
    {"Turkish (Mac)", "x-mac-turkish", "x-mac-turkish"},
    {"Turkish (Windows)", "WINDOWS-1254", "windows-1254"},
    {"Unicode (UTF-8)", "UTF-8", "utf-8"},
    {"Vietnamese (Windows)", "WINDOWS-1258", "windows-1258"},
    {"Western European (ISO)", "ISO-8859-1", "iso-8859-1"},
    {"Western European (Mac)", "MACINTOSH", "macintosh"},
    {"Western European (Windows)", "Windows-1252", "Windows-1252"},
};

}  // namespace

// Refers to the constant table itself, so the span stays valid as long as the program runs.
std::span<const ExportEncoding> exportGetEncodings() {
  return kEncodings;
}

std::string exportEncode(const std::string& utf8, int setting, const char* usual) {
  // A negative setting, or one past the end, counts as none chosen. std::ssize is signed, so the
  // comparison with an int holds.
  const bool chosen = setting >= 0 && setting < std::ssize(kEncodings);
  const char* encoding = chosen ? kEncodings[setting].converter : usual;
  // Neither a choice nor a usual encoding: the text stays UTF-8 and needs no conversion.
  if (!encoding) return utf8;
  std::string bytes;
  // Called for a character that the encoding lacks: with setting 3, "é" becomes "?".
  istrToEncoding(
      utf8, encoding, [](char32_t) { return std::string("?"); }, bytes);
  return bytes;
}
