/*
 * Turns special characters into plain text and HTML names into characters, and tidies controls,
 * quotation marks and line ends. Two constant tables feed ligatureText and htmlEntityCode through
 * one search by halves, lookUp, so each table has to stay sorted by its key. htmlDecodeEntities
 * cuts the references out of UTF-8 text and gets their characters from htmlEntityCode. istrQuoted
 * has istrRemoveControls run before it judges and cuts a text. Nothing is kept between calls.
 */
#include "global/icharexpand.h"

#include <unicode/utf16.h>
#include <unicode/utf8.h>
#include <algorithm>

#include "global/ichartype.h"

namespace {

// The key is one UTF-16 unit, so only characters below 0x10000 can have a row. The text refers to
// a literal, which stays for the whole run, so ligatureText can hand it out without a copy.
struct Expansion {
  char16_t character;
  istrview text;
};
// Has to ascend by character: lookUp halves the table, and a row out of order could be missed or
// hide others. A text may itself go beyond ASCII, like the degree sign in that of 0x2103.
constexpr Expansion kExpansions[] = {
    {0x0132, u"IJ"},   {0x0133, u"ij"},      {0x01C4, u"DZ"},  {0x01C7, u"LJ"},  {0x01C8, u"Lj"},      {0x01C9, u"lj"},
    {0x01CA, u"NJ"},   {0x01CB, u"Nj"},      {0x01CC, u"nj"},  {0x01F1, u"DZ"},  {0x01F2, u"Dz"},      {0x01F3, u"dz"},
    {0x02BB, u"'"},    {0x02BC, u"'"},       {0x02BD, u"`"},   {0x02C4, u"^"},   {0x2024, u"."},       {0x2025, u".."},
    {0x2026, u"..."},  {0x203C, u"!!"},      {0x203D, u"?!"},  {0x203E, u"-"},   {0x2070, u"0"},       {0x2071, u"i"},
    {0x2074, u"4"},    {0x2075, u"5"},       {0x2076, u"6"},   {0x2077, u"7"},   {0x2078, u"8"},       {0x2079, u"9"},
    {0x2080, u"0"},    {0x2081, u"1"},       {0x2082, u"2"},   {0x2083, u"3"},   {0x2084, u"4"},       {0x2085, u"5"},
    {0x2086, u"6"},    {0x2087, u"7"},       {0x2088, u"8"},   {0x2089, u"9"},   {0x2100, u"a/c"},     {0x2101, u"a/s"},
    {0x2102, u"C"},    {0x2103, u"\u00B0C"}, {0x2105, u"c/o"}, {0x2106, u"c/u"}, {0x2109, u"\u00B0F"}, {0x2114, u"lb"},
    {0x2115, u"'N'"},  {0x2116, u"No"},      {0x2117, u"(p)"}, {0x2120, u"SM"},  {0x2121, u"TEL"},     {0x2153, u"1/3"},
    {0x2154, u"2/3"},  {0x2155, u"1/5"},     {0x2156, u"2/5"}, {0x2157, u"3/5"}, {0x2158, u"4/5"},     {0x2159, u"1/6"},
    {0x215A, u"5/6"},  {0x215B, u"1/8"},     {0x215C, u"3/8"}, {0x215D, u"5/8"}, {0x215E, u"7/8"},     {0x215F, u"1/"},
    {0x2160, u"I"},    {0x2161, u"II"},      {0x2162, u"III"}, {0x2163, u"IV"},  {0x2164, u"V"},       {0x2165, u"VI"},
    {0x2166, u"VII"},  {0x2167, u"VIII"},    {0x2168, u"IX"},  {0x2169, u"X"},   {0x216A, u"XI"},      {0x216B, u"XII"},
    {0x2171, u"ii"},   {0x2172, u"iii"},     {0x2173, u"iv"},  {0x2174, u"v"},   {0x2175, u"vi"},      {0x2176, u"vii"},
    {0x2177, u"viii"}, {0x2178, u"ix"},      {0x2179, u"x"},   {0x217A, u"xi"},  {0x217B, u"xii"},     {0x2212, u"-"},
    {0xFB00, u"ff"},   {0xFB01, u"fi"},      {0xFB02, u"fl"},  {0xFB03, u"ffi"}, {0xFB04, u"ffl"},     {0xFB05, u"ft"},
    {0xFB06, u"st"}};

// The name stands without its & and semicolon, just as htmlDecodeEntities cuts it out.
struct Entity {
  std::string_view name;
  char16_t character;
};
// Has to ascend by the bytes of the names: capitals come before small letters ("Zeta" before
// "aacute") and digits before letters ("sup3" before "supe"). Case matters, as "Dagger" is 0x2021
// and "dagger" 0x2020. With rows for the signs of markup, htmlDecodeEntities would turn escaped
// text into markup.
constexpr Entity kEntities[] = {
    {"AElig", 0x00C6},    {"Aacute", 0x00C1},  {"Acirc", 0x00C2},   {"Agrave", 0x00C0},  {"Alpha", 0x0391},
    {"Aring", 0x00C5},    {"Atilde", 0x00C3},  {"Auml", 0x00C4},    {"Beta", 0x0392},    {"Ccedil", 0x00C7},
    {"Chi", 0x03A7},      {"Dagger", 0x2021},  {"Delta", 0x0394},   {"ETH", 0x00D0},     {"Eacute", 0x00C9},
    {"Ecirc", 0x00CA},    {"Egrave", 0x00C8},  {"Epsilon", 0x0395}, {"Eta", 0x0397},     {"Euml", 0x00CB},
    {"Gamma", 0x0393},    {"Iacute", 0x00CD},  {"Icirc", 0x00CE},   {"Igrave", 0x00CC},  {"Iota", 0x0399},
    {"Iuml", 0x00CF},     {"Kappa", 0x039A},   {"Lambda", 0x039B},  {"Mu", 0x039C},      {"Ntilde", 0x00D1},
    {"Nu", 0x039D},       {"OElig", 0x0152},   {"Oacute", 0x00D3},  {"Ocirc", 0x00D4},   {"Ograve", 0x00D2},
    {"Omega", 0x03A9},    {"Omicron", 0x039F}, {"Oslash", 0x00D8},  {"Otilde", 0x00D5},  {"Ouml", 0x00D6},
    {"Phi", 0x03A6},      {"Pi", 0x03A0},      {"Prime", 0x2033},   {"Psi", 0x03A8},     {"Rho", 0x03A1},
    {"Scaron", 0x0160},   {"Sigma", 0x03A3},   {"THORN", 0x00DE},   {"Tau", 0x03A4},     {"Theta", 0x0398},
    {"Uacute", 0x00DA},   {"Ucirc", 0x00DB},   {"Ugrave", 0x00D9},  {"Upsilon", 0x03A5}, {"Uuml", 0x00DC},
    {"Xi", 0x039E},       {"Yacute", 0x00DD},  {"Yuml", 0x0178},    {"Zeta", 0x0396},    {"aacute", 0x00E1},
    {"acirc", 0x00E2},    {"acute", 0x00B4},   {"aelig", 0x00E6},   {"agrave", 0x00E0},  {"alefsym", 0x2135},
    {"alpha", 0x03B1},    {"and", 0x2227},     {"ang", 0x2220},     {"aring", 0x00E5},   {"asymp", 0x2248},
    {"atilde", 0x00E3},   {"auml", 0x00E4},    {"bdquo", 0x201E},   {"beta", 0x03B2},    {"brvbar", 0x00A6},
    {"bull", 0x2022},     {"cap", 0x2229},     {"ccedil", 0x00E7},  {"cedil", 0x00B8},   {"cent", 0x00A2},
    {"chi", 0x03C7},      {"circ", 0x02C6},    {"clubs", 0x2663},   {"cong", 0x2245},    {"copy", 0x00A9},
    {"crarr", 0x21B5},    {"cup", 0x222A},     {"curren", 0x00A4},  {"dArr", 0x21D3},    {"dagger", 0x2020},
    {"darr", 0x2193},     {"deg", 0x00B0},     {"delta", 0x03B4},   {"diams", 0x2666},   {"divide", 0x00F7},
    {"eacute", 0x00E9},   {"ecirc", 0x00EA},   {"egrave", 0x00E8},  {"empty", 0x2205},   {"emsp", 0x2003},
    {"ensp", 0x2002},     {"epsilon", 0x03B5}, {"equiv", 0x2261},   {"eta", 0x03B7},     {"eth", 0x00F0},
    {"euml", 0x00EB},     {"euro", 0x20AC},    {"exist", 0x2203},   {"fnof", 0x0192},    {"forall", 0x2200},
    {"frac12", 0x00BD},   {"frac14", 0x00BC},  {"frac34", 0x00BE},  {"frasl", 0x2044},   {"gamma", 0x03B3},
    {"ge", 0x2265},       {"hArr", 0x21D4},    {"harr", 0x2194},    {"hearts", 0x2665},  {"hellip", 0x2026},
    {"iacute", 0x00ED},   {"icirc", 0x00EE},   {"iexcl", 0x00A1},   {"igrave", 0x00EC},  {"image", 0x2111},
    {"infin", 0x221E},    {"int", 0x222B},     {"iota", 0x03B9},    {"iquest", 0x00BF},  {"isin", 0x2208},
    {"iuml", 0x00EF},     {"kappa", 0x03BA},   {"lArr", 0x21D0},    {"lambda", 0x03BB},  {"lang", 0x2329},
    {"laquo", 0x00AB},    {"larr", 0x2190},    {"lceil", 0x2308},   {"ldquo", 0x201C},   {"le", 0x2264},
    {"lfloor", 0x230A},   {"lowast", 0x2217},  {"loz", 0x25CA},     {"lrm", 0x200E},     {"lsaquo", 0x2039},
    {"lsquo", 0x2018},    {"macr", 0x00AF},    {"mdash", 0x2014},   {"micro", 0x00B5},   {"middot", 0x00B7},
    {"minus", 0x2212},    {"mu", 0x03BC},      {"nabla", 0x2207},   {"nbsp", 0x00A0},    {"ndash", 0x2013},
    {"ne", 0x2260},       {"ni", 0x220B},      {"not", 0x00AC},     {"notin", 0x2209},   {"nsub", 0x2284},
    {"ntilde", 0x00F1},   {"nu", 0x03BD},      {"oacute", 0x00F3},  {"ocirc", 0x00F4},   {"oelig", 0x0153},
    {"ograve", 0x00F2},   {"oline", 0x203E},   {"omega", 0x03C9},   {"omicron", 0x03BF}, {"oplus", 0x2295},
    {"or", 0x2228},       {"ordf", 0x00AA},    {"ordm", 0x00BA},    {"oslash", 0x00F8},  {"otilde", 0x00F5},
    {"otimes", 0x2297},   {"ouml", 0x00F6},    {"para", 0x00B6},    {"part", 0x2202},    {"permil", 0x2030},
    {"perp", 0x22A5},     {"phi", 0x03C6},     {"pi", 0x03C0},      {"piv", 0x03D6},     {"plusmn", 0x00B1},
    {"pound", 0x00A3},    {"prime", 0x2032},   {"prod", 0x220F},    {"prop", 0x221D},    {"psi", 0x03C8},
    {"rArr", 0x21D2},     {"radic", 0x221A},   {"rang", 0x232A},    {"raquo", 0x00BB},   {"rarr", 0x2192},
    {"rceil", 0x2309},    {"rdquo", 0x201D},   {"real", 0x211C},    {"reg", 0x00AE},     {"rfloor", 0x230B},
    {"rho", 0x03C1},      {"rlm", 0x200F},     {"rsaquo", 0x203A},  {"rsquo", 0x2019},   {"sbquo", 0x201A},
    {"scaron", 0x0161},   {"sdot", 0x22C5},    {"sect", 0x00A7},    {"shy", 0x00AD},     {"sigma", 0x03C3},
    {"sigmaf", 0x03C2},   {"sim", 0x223C},     {"spades", 0x2660},  {"sub", 0x2282},     {"sube", 0x2286},
    {"sum", 0x2211},      {"sup", 0x2283},     {"sup1", 0x00B9},    {"sup2", 0x00B2},    {"sup3", 0x00B3},
    {"supe", 0x2287},     {"szlig", 0x00DF},   {"tau", 0x03C4},     {"there4", 0x2234},  {"theta", 0x03B8},
    {"thetasym", 0x03D1}, {"thinsp", 0x2009},  {"thorn", 0x00FE},   {"tilde", 0x02DC},   {"times", 0x00D7},
    {"trade", 0x2122},    {"uArr", 0x21D1},    {"uacute", 0x00FA},  {"uarr", 0x2191},    {"ucirc", 0x00FB},
    {"ugrave", 0x00F9},   {"uml", 0x00A8},     {"upsih", 0x03D2},   {"upsilon", 0x03C5}, {"uuml", 0x00FC},
    {"weierp", 0x2118},   {"xi", 0x03BE},      {"yacute", 0x00FD},  {"yen", 0x00A5},     {"yuml", 0x00FF},
    {"zeta", 0x03B6},     {"zwj", 0x200D},     {"zwnj", 0x200C}};

// Gives the row with the key, or nullptr. The pointer to a member picks the field to compare, so
// one function serves both the table by character and the one by name.
template <class Entry, std::size_t size, class Key, class Member>
const Entry* lookUp(const Entry (&table)[size], const Key& key, Member Entry::*member) {
  const Entry* found = std::lower_bound(std::begin(table), std::end(table), key,
                                        [member](const Entry& entry, const Key& k) { return entry.*member < k; });
  // lower_bound gives the first row that is not below the key, which need not be equal: 0x0134
  // ends at the row of 0x01C4 and counts as not found. The end has to be ruled out before a row is
  // read.
  return found != std::end(table) && found->*member == key ? found : nullptr;
}

// Bytes from 0x80 up, which make up the other characters in UTF-8, fall outside these ranges
// whether char is signed or not, so they end a name.
bool isAsciiAlnum(char c) {
  return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}

}  // namespace

istrview ligatureText(char32_t c) {
  // Without the bound the cast would drop the upper bits, and 0x1FB00 would be found as 0xFB00,
  // "ff".
  const Expansion* found = c < 0x10000 ? lookUp(kExpansions, static_cast<ichar>(c), &Expansion::character) : nullptr;
  return found ? found->text : istrview();
}

char32_t htmlEntityCode(std::string_view name) {
  const Entity* found = lookUp(kEntities, name, &Entity::name);
  // No row holds 0, so it can stand for an unknown name.
  return found ? found->character : 0;
}

void htmlDecodeEntities(std::string& utf8) {
  std::size_t start = utf8.find('&');
  if (start == std::string::npos) return;
  std::string out(utf8, 0, start);
  // At the top of each round `start` is at an &, and `out` holds the result for everything before
  // it. What was decoded is not looked at again.
  while (start < utf8.size()) {
    std::size_t end = start + 1;
    while (end < utf8.size() && isAsciiAlnum(utf8[end])) ++end;
    // Refers to the bytes of `utf8`, which therefore has to stay unchanged until the loop is over.
    const std::string_view name(utf8.data() + start + 1, end - start - 1);
    // Only a name with a semicolon right behind it counts. In "&eacute;" `end` stops at 7, the
    // name is "eacute" and `c` becomes 0xE9. In "&#233;" it stops at the #, so the reference stays
    // as it is.
    const char32_t c = end < utf8.size() && utf8[end] == ';' ? htmlEntityCode(name) : 0;
    if (c) {
      out += istrtoUTF8(istr(1, static_cast<ichar>(c)));
      start = end + 1;
    } else {
      // Only the & itself is passed, so the next one is still found: in "&x&eacute;" the second
      // reference is decoded.
      out += '&';
      ++start;
    }
    // Without another & find gives npos; the size in its place makes this copy the last and ends
    // the loop.
    const std::size_t next = std::min(utf8.find('&', start), utf8.size());
    out.append(utf8, start, next - start);
    start = next;
  }
  utf8 = std::move(out);
}

void istrRemoveControls(istr& text) {
  std::erase_if(text, [](ichar c) {
    // Tabs and line ends go too, and nothing takes their place: "a", a tab and "b" become "ab".
    // Beyond the old control codes these are the direction marks, the line and paragraph
    // separators, and the signs that embed, override or isolate a direction.
    return c < 0x20 || (c >= 0x7F && c < 0xA0) || (c >= 0x200E && c <= 0x200F) || (c >= 0x2028 && c <= 0x202E) ||
           (c >= 0x2066 && c <= 0x2069);
  });
}

// Controls go first, so that they neither count towards the length nor make an empty text look
// like one with content. `most` has to be at least 1, since the unit before the cut is read.
istr istrQuoted(istr text, std::size_t most) {
  istrRemoveControls(text);
  // Curly and angled quotation marks turn into apostrophes as well as the straight one, so that
  // none of them seems to close the quotation.
  for (ichar& c : text)
    if (c == u'"' || (c >= 0x201C && c <= 0x201F) || c == 0xAB || c == 0xBB) c = u'\'';
  // An empty text ends here too, as none_of is true for it. Halves of a pair count as visible,
  // because one unit alone does not tell which character it belongs to.
  if (std::ranges::none_of(text, [](ichar c) { return U16_IS_SURROGATE(c) || vnkIsSeen(c); })) return {};
  // The cut must not split a pair: if unit 59 of a longer text is a high surrogate, 59 units stay
  // instead of 60. The ellipsis and both quotation marks come on top, so the default gives 63
  // units at most.
  if (text.size() > most) text = text.substr(0, isHighSurrogate(text[most - 1]) ? most - 1 : most) + u"\u2026";
  return u'"' + text + u'"';
}

// Works in place, as `kept` never gets ahead of `at`. The CR of a CR LF is skipped and its LF
// becomes the CR, so "a\r\nb\nc" ends as "a\rb\rc"; a CR by itself stays.
void istrNormaliseNewlines(istr& text) {
  std::size_t kept = 0;
  for (std::size_t at = 0; at < text.size(); ++at) {
    if (text[at] == u'\r' && at + 1 < text.size() && text[at + 1] == u'\n') continue;
    text[kept++] = text[at] == u'\n' ? u'\r' : text[at];
  }
  text.resize(kept);
}

bool vnkUTF8Valid(std::string_view text) {
  for (std::size_t at = 0; at < text.size();) {
    UChar32 c;
    // Moves `at` on by itself, hence no step in the loop's head. A malformed sequence gives a
    // negative value; an empty text is valid.
    U8_NEXT(text.data(), at, text.size(), c);
    if (c < 0) return false;
  }
  return true;
}
