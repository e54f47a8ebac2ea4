/*
 * Judges whether the readers of a document would draw the same letters from a font, once for the
 * font as a whole and once for a single code. dkFontIsAlike looks at the form of the code map and
 * of the embedded program, then, for an embedded simple font, compares the outlines that several
 * lookups give for each of 256 codes. dkFontShowsAlike takes one code through its text, its width,
 * its form and, by kind of font, its way to a glyph. The two complement each other: the first
 * passes a code that no lookup finds, and the second does not test the program again. The helpers
 * work from the font's dictionary and its face, and keep no state between calls.
 */
#include "dkd/font/dkfontalike.h"

#include <algorithm>
#include <set>
#include <string>

#include "dkd/file/dkscan.h"
#include "dkd/file/dkstream.h"
#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontaliases.h"
#include "dkd/font/dkfontdict.h"
#include "dkd/font/dkfontencoding.h"
#include "dkd/font/dkfontface.h"
#include "dkd/font/dkfontfind.h"
#include "dkd/font/dkfontnames.h"
#include "dkd/font/dkglyphnames.h"
#include "dkd/font/dkknownfonts.h"
#include "dkd/font/dkletterforms.h"
#include "dkd/object/dknames.h"
#include "global/icharfold.h"
#include "global/ichartype.h"
#include "global/vnkchain.h"
#include "global/vnkutils.h"

namespace {

constexpr std::int64_t kSymbolic = 4;

// The glyphs that readers may find for one code.
class Glyphs {
 public:
  explicit Glyphs(DKFontFace& face) : face_(face) {}

  // Glyph 0 means that a lookup found nothing, so it does not count as a disagreement. Later
  // glyphs are compared with the first one: after 0, 7, 7 and 9 there has been one comparison, of
  // 9 with 7.
  void Add(unsigned glyph) {
    if (glyph == 0 || glyph == first_) return;
    if (first_ == 0)
      first_ = glyph;
    else
      alike_ &= looksLike(face_.Outline(first_), face_.Outline(glyph));
  }
  // Also true when no glyph or just one was added, so a code that nothing leads to does not count
  // against the font.
  bool alike() const { return alike_; }

 private:
  // Two glyph numbers pass as one letter if their drawing steps and points are exactly equal; a
  // copy of a glyph under another number does no harm. Widths are not compared here.
  static bool looksLike(const DKGlyphOutline& a, const DKGlyphOutline& b) {
    return a.ops == b.ops && std::ranges::equal(a.points, b.points, [](const Point& p, const Point& q) {
             return p.x == q.x && p.y == q.y;
           });
  }

  DKFontFace& face_;
  unsigned first_ = 0;
  // Once false it stays so, whatever is added later.
  bool alike_ = true;
};

// Whether the tables are there that each font has, as a whole.
bool hasAllTables(std::string_view program) {
  constexpr std::size_t kHead = 12, kEntry = 16;
  const auto* bytes = reinterpret_cast<const unsigned char*>(program.data());
  // A program of less than 12 bytes gets a count of 0, and the next line then turns it away, as 12
  // is still more than it has.
  const std::size_t count = program.size() < kHead ? 0 : vnkReadU16BE(bytes + 4);
  if (program.size() < kHead + kEntry * count) return false;
  // Puts two big-endian halves together: the bytes 00 01 00 02 give 0x10002, or 65538.
  const auto number = [bytes](std::size_t at) {
    return std::size_t{vnkReadU16BE(bytes + at)} << 16 | vnkReadU16BE(bytes + at + 2);
  };
  std::set<std::string_view> tables;
  for (std::size_t at = kHead; at < kHead + kEntry * count; at += kEntry) {
    const std::size_t begin = number(at + 8), length = number(at + 12);
    // The length is held against what remains after the start. Adding both numbers could wrap
    // around where size_t is narrow; the subtraction can't, because the start is tested first.
    if (begin > program.size() || length > program.size() - begin) return false;
    if (!tables.insert(program.substr(at, 4)).second) return false;  // some programs take the first, some the last
  }
  // These give the sizes and the widths. Tables of codes or outlines are not asked for here, so a
  // font without them still passes this test.
  return std::ranges::all_of(std::initializer_list<std::string_view>{"head", "hhea", "hmtx", "maxp"},
                             [&tables](std::string_view each) { return tables.contains(each); });
}

// For a name that two letters have, some programs take the first of them, and others the last.
bool hasEachNameOnce(const DKFontFace& face) {
  std::set<std::string> names;
  // Starts at 1, as glyph 0 stands for what is missing. Fonts keyed by CID skip the loop and pass,
  // and glyphs without a name may be many.
  for (unsigned glyph = 1; !face.isCidKeyed() && glyph < face.glyphCount(); ++glyph)
    if (const std::string name = face.GlyphName(glyph);
        !name.empty() && name != ".notdef" && !names.insert(name).second)
      return false;
  return true;
}

// A Type 1 program is written in a language. Few readers know more of it than the words that all such fonts have.
bool isPlainType1(std::string_view program) {
  constexpr std::string_view kEncoding = "/Encoding";
  // Only the part before the encrypted one can be read as words. Without "eexec" the search gives
  // npos, and substr then takes the whole program.
  const std::string_view clear = program.substr(0, program.find("eexec"));
  const std::size_t first = clear.find(kEncoding);
  if (clear.find("/PaintType 2") != clear.npos) return false;  // outlines of letters
  if (first == clear.npos) return true;
  // With a second mention it would depend on the reader which of them counts.
  if (clear.find(kEncoding, first + 1) != clear.npos) return false;
  DKScanner scanner(clear.substr(first + kEncoding.size()));
  VNKChain scratch;
  scanner.SetTarget(nullptr, scratch);
  std::string_view word;
  std::uint64_t code = 0;
  // What follows the key is either the size of an array or the name of a ready encoding. Of the
  // names just StandardEncoding passes, and then there are no entries to look at.
  if (!scanner.Unsigned(code)) return scanner.Keyword(word) && word == "StandardEncoding";
  // The piece begins with the key itself, which is why the loop below starts behind it. If no "
  // def" follows, the piece reaches to the end of the clear part.
  const std::string_view codes = clear.substr(first, clear.find(" def", first) - first);
  constexpr std::string_view kWords[] = {"dup",   "put",  "array", "for",  "{",       "{1",
                                         "index", "exch", "}",     "put}", "readonly"};
  for (std::size_t begin = kEncoding.size(), end = 0; begin < codes.size(); begin = end + 1) {
    end = std::min(codes.find_first_of(" \t\r\n", begin), codes.size());
    const std::string_view each = codes.substr(begin, end - begin);
    // Passes empty pieces, pieces with a slash, plain numbers and the listed words. In "dup 65 /A
    // put" each piece passes; a number written as 8#101 does not, because of its "#".
    if (!each.empty() && each.find('/') == each.npos && each.find_first_not_of("0123456789") != each.npos &&
        std::ranges::find(kWords, each) == std::end(kWords))
      return false;
  }
  std::size_t at = codes.find("dup");
  // The words alone don't prove the order, so what follows each "dup" is read once more as a code,
  // a name and "put".
  for (; at != codes.npos; at = codes.find("dup", at + 3)) {
    DKScanner entry(codes.substr(at + 3));
    DKObj name;
    entry.SetTarget(nullptr, scratch);
    if (!entry.Unsigned(code) || !entry.Value(name, false) || name.type != DKType::Name || !entry.Keyword(word) ||
        word != "put")
      return false;
  }
  return true;
}

// Programs repair fonts, or take others in their place, each as it can.
bool isSoundProgram(const DKFont& font) {
  // The length is given because the text begins with a zero byte, at which a plain C string would
  // end.
  constexpr std::string_view kTrueType("\0\1\0\0", 4), kApple = "true", kOpenType = "OTTO";
  // A composite font has its descriptor in the descendant, a simple one in its own dictionary.
  const DKDict* dict = font.kind() == DKFont::Kind::Composite ? dkFontGetDescendant(font.dict()) : font.dict();
  const DKDict* descriptor = dkDictGetDict(dict, DKN.FontDescriptor);
  // Without a program in the file there is nothing to repair; dkFontIsAlike judges such fonts by
  // other means.
  if (dkFontGetPrograms(descriptor).empty()) return true;
  if (!font.embedded()) return false;
  const std::string_view program = font.face()->program();
  const bool outlines = program.starts_with(kTrueType) || program.starts_with(kApple);
  // The key promises TrueType outlines. The program has to begin like one, and the font must not
  // call itself Type1 or MMType1, which the test of the ending covers together.
  if (dkDictFind(descriptor, DKN.FontFile2))
    return outlines && !dkDictGetName(dict, DKN.Subtype)->view().ends_with("Type1") && hasAllTables(program);
  if (outlines || program.starts_with(kOpenType)) return hasAllTables(program);
  // From here on the program is no TrueType or OpenType file, so a dictionary that says TrueType
  // contradicts it.
  if (dkDictGet(dict, DKN.Subtype).isName(DKN.TrueType)) return false;
  // A compact font begins with its major version, 1. The TrueType mark has a zero byte there and
  // was dealt with above.
  if (program.starts_with('\1')) return hasEachNameOnce(*font.face());
  return (program.starts_with("%!") || program.starts_with('\x80')) && isPlainType1(program);
}

// Calls `each(bytes)` for the codes in the sections of a kind; false where one is not written in whole bytes.
template <class Each>
bool readCodes(std::string_view program, const std::string& kind, const Each& each) {
  const std::string begin = "begin" + kind, end = "end" + kind;
  for (std::size_t at = program.find(begin); at != std::string_view::npos; at = program.find(begin, at)) {
    // A section that is not closed fails the whole map. The search for the next one goes on from
    // the closing word, so no section is read twice.
    const std::size_t last = program.find(end, at);
    if (last == std::string_view::npos) return false;
    std::string_view section = program.substr(at, last - at);
    // A comment could hide codes or show some that don't count, and the simple search below can't
    // tell them apart.
    if (section.find('%') != std::string_view::npos) return false;
    for (std::size_t open = section.find('<'); open != std::string_view::npos; open = section.find('<')) {
      section.remove_prefix(open + 1);
      const std::size_t digits = section.find_first_not_of("0123456789abcdefABCDEF");
      // Refuses an empty code, half a byte, and anything but ">" after the digits, spaces too.
      // "<0041>" has 4 digits and reports 2 bytes; "<041>" fails.
      if (digits == 0 || digits % 2 != 0 || digits >= section.size() || section[digits] != '>') return false;
      each(digits / 2);
    }
    at = last;
  }
  return true;
}

// Programs differ in what they know of the language in which a font's own map is written.
bool isPlainMap(const DKStream* map) {
  DKStreamData data;
  if (dkDictFind(map->dict, dkNameCreate("UseCMap")) || dkStreamDecode(map, data) != 0) return false;
  const std::string_view program = data.bytes;
  const auto has = [program](std::string_view word) { return program.find(word) != std::string_view::npos; };
  // A map that builds on another one, has texts or substitutes in it, or is vertical by its
  // dictionary but not by its program, is read differently from reader to reader.
  if (has("usecmap") || has("beginbf") || has("beginnotdef") ||
      (dkDictGetInt(map->dict, DKN.WMode) == 1 && !has("/WMode 1")))
    return false;
  std::set<std::size_t> lengths, used;
  const auto use = [&used](std::size_t bytes) { used.insert(bytes); };
  // The code lengths that are declared have to be just those that are used. With <0000> <FFFF> as
  // the space and an entry for <20>, the sets are {2} and {1}, and the map is not plain. A map
  // without entries fails as well.
  return readCodes(program, "codespacerange", [&lengths](std::size_t bytes) { lengths.insert(bytes); }) &&
         readCodes(program, "cidrange", use) && readCodes(program, "cidchar", use) && !used.empty() && lengths == used;
}

// An encoding that is neither a stream nor the name of a known map gives false, also when there is
// none at all.
bool hasKnownCodes(const DKFont& font) {
  const DKObj encoding = dkDictGet(font.dict(), DKN.Encoding);
  return encoding.asStream() ? isPlainMap(encoding.asStream())
                             : encoding.asName() && dkCMapGetPredefined(encoding.name->view());
}

bool isBlank(const istr& text) {
  return text == u" " || text == u"\u00A0";
}

// All programs know the letters of the two usual encodings, and how wide they are. Of other names each knows some, but
// most have those of alphabets, and the widths of Latin ones.
bool isKnownLetter(const DKFont& font, const std::string& glyph) {
  constexpr ichar kBehindLatin = 0x180;
  // A name in either of the two tables will do, without a look at its text or at Widths.
  const bool usual =
      std::ranges::any_of(std::initializer_list<DKName>{DKN.StandardEncoding, DKN.WinAnsiEncoding}, [&](DKName each) {
        const char* const* names = dkEncodingGlyphNames(each);
        return std::find(names, names + 256, glyph) != names + 256;
      });
  const istr text = dkGlyphNameToUnicode(glyph);
  const bool plain = !glyph.starts_with("uni") && glyph.find_first_of("._") == glyph.npos;
  // "Abreve" is U+0102 and passes as Latin. "alpha" is U+03B1, beyond that border, so the file has
  // to give Widths for it. Names such as "uni0416", "a.alt" or "f_i" are not plain and pass only
  // if a usual table has them.
  return !glyph.empty() && (usual || (plain && text.size() == 1 && vnkIsAlpha(text[0]) &&
                                      (text[0] < kBehindLatin || dkDictFind(font.dict(), DKN.Widths))));
}

// Tells whether the file itself names this code in Differences, so that the base encoding doesn't
// decide it.
bool isRenamed(const DKFont& font, std::uint32_t code) {
  return dkFontReadDifferences(dkDictGetDict(font.dict(), DKN.Encoding)).contains(code);
}

// Of a font that each program replaces by one of its own.
bool isReplacedAlike(const DKFont& font, std::uint32_t code) {
  constexpr std::int64_t kNonsymbolic = 32;
  const std::string_view name = font.baseFont() ? font.baseFont()->view() : std::string_view();
  const DKObj encoding = dkDictGet(font.dict(), DKN.Encoding);
  const DKName base = encoding.asName() ? encoding.asName() : dkDictGetName(encoding.asDict(), DKN.BaseEncoding);
  // Stays null for a missing base and for one without a table. The tests below keep the two apart
  // by asking for base as well.
  const char* const* names = base ? dkEncodingGlyphNames(base) : nullptr;
  const std::string& glyph = font.glyphName(code);
  const bool renamed = isRenamed(font, code);
  if (name == "ZapfDingbats")
    return renamed ? glyph.find_first_not_of("a0123456789") == glyph.npos && !dkGlyphNameToUnicode(glyph, true).empty()
                   : !base && ((code >= ' ' && code < 0x7F) || (code > 0xA0 && code < 0xFF));
  // It has signs such as the plus where texts have them. Not all copies of it have the euro.
  if (name.starts_with("Symbol")) {
    const char* const* own = dkEncodingGlyphNames(dkNameCreate("Symbol"));
    return !glyph.empty() && glyph != "Euro" && std::find(own, own + 256, glyph) != own + 256 &&
           (!base || renamed || (names && glyph == names[code & 255]));
  }
  // One sign of an ordinary text font is enough: a known encoding, a family to stand in for it, a
  // known other name, or the flag.
  const bool letters = names || !dkFontStandInFamilies(name).empty() || dkECNameIsAlias(font.wish().name) ||
                       (dkDictGetInt(dkDictGetDict(font.dict(), DKN.FontDescriptor), DKN.Flags) & kNonsymbolic);
  return letters && (names || !base) && isKnownLetter(font, glyph) && !dkKnownFontHasNoLetters(name) &&
         name.find("ingbats") == std::string_view::npos && stripSubsetTag(name) == name;
}

// A font in its place is pressed or left as it is, where the file has other widths.
bool isAboutAsWide(const DKFont& font, std::uint32_t code) {
  constexpr double kNarrowest = 0.5, kWidest = 1.5;  // the first: of the letter, the second: ems
  const std::string byte(1, static_cast<char>(code));
  std::size_t at = 0;
  const double width = font.Next(byte, at).width;
  const istr text = font.Unicode(code, 1);
  at = 0;
  // Only the first character of the text is measured. Without a face or a text the glyph is 0, and
  // just the upper limit counts.
  const unsigned glyph = font.face() && !text.empty() ? font.face()->GlyphByUnicode(istrNext(text, at)) : 0;
  return width <= kWidest &&
         (!glyph || !font.face()->HasInk(glyph) || width >= kNarrowest * font.face()->Advance(glyph));
}

// Where a file lacks a width, or has one that can't be meant, programs take others, and the next letters stand
// elsewhere.
bool hasOwnWidth(DKFont& font, std::uint32_t code) {
  constexpr double kEm = 1000, kSame = 0.02;
  const DKArray* widths = dkDictGetArray(font.dict(), DKN.Widths);
  // Without a list the widths come from the font itself, so it must be one that readers have.
  if (!widths) return dkFontIsEverywhere(font);
  // Place in the list: with FirstChar 32, code 65 is at 33. It is signed, so that a code before
  // the first gives a negative number and not a huge one.
  const std::int64_t place = code - dkDictGetInt(font.dict(), DKN.FirstChar);
  const DKFontGlyph glyph = font.Glyph(code, 1);
  const bool given = place >= 0 && place < widths->count;
  // Outside the list the advance in the program takes the place of the file's width, or 0 where
  // there is no glyph to ask.
  const double width = given        ? dkArrayGet(widths, static_cast<std::size_t>(place)).asReal() / kEm
                       : glyph.face ? glyph.face->Advance(glyph.glyph)
                                    : 0;
  std::size_t at = 0;
  // The width found here is held against the one by which texts are laid out. 722 in the list is
  // 0.722 em; a difference of 0.02 em or more fails.
  return std::fabs(width - font.Next(std::string(1, static_cast<char>(code)), at).width) < kSame;
}

bool hasKnownTable(const DKFontFace& face) {
  return face.HasTable(3, 0) || face.HasTable(3, 1) || face.HasTable(1, 0);
}

// Whether one of the ways leads to a glyph that all programs try.
bool isFoundAlike(const DKFont& font, std::uint32_t code) {
  // Symbol fonts often have their codes in a private area: code 0x41 is then at 0xF041.
  constexpr std::uint32_t kSymbols = 0xF000;
  DKFontFace& face = *font.face();
  const bool symbolic = dkDictGetInt(dkDictGetDict(font.dict(), DKN.FontDescriptor), DKN.Flags) & kSymbolic;
  const std::string& name = font.glyphName(code);
  const istr text = dkGlyphNameToUnicode(name);
  std::size_t at = 0;
  if (!text.empty() && face.GlyphByTable(3, 1, istrNext(text, at))) return true;
  const char* const* mac = dkEncodingGlyphNames(DKN.MacRomanEncoding);
  const char* const* inMac = name.empty() ? mac + 256 : std::find(mac, mac + 256, name);
  // The place of a name in the Mac table is its code in the (1,0) table: "A" stands at 65, so 65
  // is looked up. A font without a name for the code skips this.
  if (inMac != mac + 256 && face.GlyphByTable(1, 0, static_cast<std::uint32_t>(inMac - mac))) return true;
  const bool renamed = isRenamed(font, code);
  // The code is used directly only where its meaning is settled: by the symbolic flag, or because
  // Differences doesn't rename it. The glyph's name comes last.
  return (symbolic && (face.GlyphByTable(3, 0, code) || face.GlyphByTable(3, 0, kSymbols + code))) ||
         ((symbolic || !renamed) && face.GlyphByTable(1, 0, code)) || (!renamed && face.GlyphByTable(3, 1, code)) ||
         (!name.empty() && (!symbolic || hasKnownTable(face)) && face.GlyphByName(name));
}

// A Type 1 program has an encoding of its own. Some programs go by it where others take the usual one.
bool isEncodedAlike(const DKFont& font, std::uint32_t code) {
  const DKObj encoding = dkDictGet(font.dict(), DKN.Encoding);
  const DKName base = encoding.asName() ? encoding.asName() : dkDictGetName(encoding.asDict(), DKN.BaseEncoding);
  const bool symbolic = dkDictGetInt(dkDictGetDict(font.dict(), DKN.FontDescriptor), DKN.Flags) & kSymbolic;
  const bool known = base == DKN.WinAnsiEncoding || base == DKN.MacRomanEncoding;
  // Here the dictionary settles the matter: it names the code, or it leaves a symbolic font to its
  // own encoding, or it gives a usual base to another font.
  if (isRenamed(font, code) || (symbolic ? !base : known)) return true;
  const std::string& name = font.glyphName(code);
  Glyphs glyphs(*font.face());
  glyphs.Add(font.face()->GlyphByOwnCode(code));
  // In the remaining cases readers may go by the program or by the name, so both glyphs have to
  // look the same. A code without a name borrows the one that StandardEncoding has there.
  glyphs.Add(font.face()->GlyphByName(name.empty() ? dkEncodingGlyphNames(DKN.StandardEncoding)[code & 255] : name));
  return glyphs.alike();
}

// Keeps the digits of a text in their order: "a1b2" gives "12", and a text without digits gives an
// empty one.
istr digitsOf(const istr& text) {
  istr digits = IstrFolded(text).text();
  std::erase_if(digits, [](ichar c) { return !vnkIsDigit(c); });
  return digits;
}

// Who copies an account or has a sum read aloud gets what the font says.
bool saysOtherDigits(DKFont& font, std::uint32_t code, int length) {
  constexpr std::size_t kMost = 1024;  // codes of a map
  // Without a map the text comes from names or codes. It matters here only if it has a digit and
  // the file has the letter to compare it with.
  if (!dkDictFind(font.dict(), DKN.ToUnicode))
    return font.embedded() && vnkHasDigit(font.Unicode(code, length)) && !dkFontDrawsWhatItSays(font, code, length);
  const istr said = font.toUnicode().Unicode(code);
  if (font.kind() == DKFont::Kind::Simple) {
    // What a map leaves out has a name there.
    bool told = !font.toUnicode().hasTexts();
    // Looks for the code itself among the entries, since an answer for it need not come from the
    // map.
    font.toUnicode().ForEachText(kMost, [&](std::uint32_t each, const istr&) { told |= each == code; });
    if (!told) return false;
    // There is no outline to compare, so the digits of the map are held against those of the name:
    // "7" agrees with "seven", but not with "one".
    if (!font.embedded()) return digitsOf(said) != digitsOf(dkGlyphNameToUnicode(font.glyphName(code)));
  } else if (said.empty()) {
    return false;
  }
  const bool letter = said.size() == 1 && said[0] < 0x80 && !vnkIsDigit(said[0]) && vnkIsAlnum(said[0]);
  // A single ASCII letter is not compared with its drawing. A text of several characters with a
  // digit in it, such as "10", counts as different at once.
  return !letter && ((said.size() > 1 && vnkHasDigit(said)) || !dkFontDrawsWhatItSays(font, code, length));
}

}  // namespace

bool dkFontIsEverywhere(const DKFont& font) {
  constexpr std::string_view kCopies[] = {"Arial", "TimesNewRoman", "CourierNew"};  // of standard fonts
  // The beginning is enough for the copies, so that "ArialMT" and "Arial,Bold" count too.
  return font.embedded() || font.kind() == DKFont::Kind::Type3 || dkFontIsStandard(font.wish().name) ||
         std::ranges::any_of(kCopies, [&](std::string_view copy) { return font.wish().name.starts_with(copy); });
}

// The kinds of font part ways here. Type 3 needs just a procedure for the code; the others first
// pass the tests of digits, width and form. Later lines rely on this order: font.face() is used
// without a test only after embedded() has been asked.
bool dkFontShowsAlike(DKFont& font, std::uint32_t code, int length) {
  if (font.kind() == DKFont::Kind::Type3) return font.CharProc(code);
  if (saysOtherDigits(font, code, length) || (font.kind() == DKFont::Kind::Simple && !hasOwnWidth(font, code)))
    return false;
  if (const DKFontGlyph glyph = font.Glyph(code, length);
      font.embedded() && glyph.face == font.face() && glyph.face && !glyph.face->KeepsItsForm(glyph.glyph))
    return false;
  if (font.kind() == DKFont::Kind::Composite) {
    const DKName encoding = dkDictGet(font.dict(), DKN.Encoding).asName();
    const DKStream* glyphs = dkDictGet(dkFontGetDescendant(font.dict()), DKN.CIDToGIDMap).asStream();
    const bool outlines = dkDictGet(dkFontGetDescendant(font.dict()), DKN.Subtype).isName(dkNameCreate("CIDFontType2"));
    // Identity encodings have codes of two bytes. A map from CIDs to glyphs belongs to
    // CIDFontType2, and must have both bytes for this one: CID 10 needs bytes 20 and 21, so a size
    // of at least 22.
    return (length == 2 || !encoding || !encoding->view().starts_with("Identity")) && (outlines || !glyphs) &&
           (!glyphs || 2 * std::size_t{font.encoding()->Cid(code, length)} + 1 < font.cidToGlyph().size());
  }
  if (!font.embedded()) return isReplacedAlike(font, code) && isAboutAsWide(font, code);
  if (!font.face()->isTrueType()) return isEncodedAlike(font, code);
  if (isFoundAlike(font, code)) return true;
  // A space often has no glyph at all. That is no difference between readers as long as the font
  // has a usual table and its search by Unicode finds nothing for the code either.
  const bool blank = code <= ' ' || isBlank(dkGlyphNameToUnicode(font.glyphName(code)));
  return blank && hasKnownTable(*font.face()) && !font.face()->GlyphByUnicode(code);
}

bool dkFontIsForeignLetter(const DKFont& font, std::uint32_t code, int length) {
  constexpr ichar kBehindASCII = 0x80;
  const istr letter = font.Unicode(code, length);
  // "é" is such a letter. A code that stands for two characters is not, nor is one without a text.
  return letter.size() == 1 && letter[0] >= kBehindASCII && vnkIsAlpha(letter[0]);
}

bool dkFontIsAlike(const DKFont& font) {
  constexpr std::string_view kEuro = "currency";  // it took that place of the table
  constexpr std::uint32_t kBehindASCII = 0x80, kSymbols = 0xF000;
  if (font.kind() == DKFont::Kind::Composite && !hasKnownCodes(font)) return false;
  if (font.kind() != DKFont::Kind::Type3 && !isSoundProgram(font)) return false;
  // Without a program there are no tables to compare; what remains is whether a font has to be
  // found for it.
  if (!font.embedded() && font.kind() != DKFont::Kind::Type3) return !font.needsMissingFont();
  DKFontFace* face = font.embedded() && font.kind() == DKFont::Kind::Simple ? font.face() : nullptr;
  // Composite and Type 3 fonts end here, as the loop below is made for codes of one byte.
  if (!face) return true;
  const bool symbolic = dkDictGetInt(dkDictGetDict(font.dict(), DKN.FontDescriptor), DKN.Flags) & kSymbolic;
  const bool encoded = dkDictFind(font.dict(), DKN.Encoding);
  const bool named = dkDictGet(font.dict(), DKN.Encoding).asName();
  const char* const* mac = dkEncodingGlyphNames(DKN.MacRomanEncoding);
  // Each code starts with an empty collection, so different codes are not compared with each
  // other. One code with two looks is enough to refuse the font.
  for (std::uint32_t code = 0; code < 256; ++code) {
    Glyphs glyphs(*face);
    const std::string& name = font.glyphName(code);
    if (face->isTrueType()) {
      const istr text = dkGlyphNameToUnicode(name);
      std::size_t at = 0;
      const unsigned glyph = text.empty() ? 0 : face->GlyphByTable(3, 1, istrNext(text, at));
      if (glyph && named && !symbolic) continue;  // all begin with this table then
      glyphs.Add(glyph);
      at = 0;
      if (!text.empty()) glyphs.Add(face->GlyphByTable(0, 3, istrNext(text, at)));
      if (const char* const* found = std::find(mac, mac + 256, name);
          !name.empty() && found != mac + 256 && name != kEuro)
        glyphs.Add(face->GlyphByTable(1, 0, static_cast<std::uint32_t>(found - mac)));
      for (const std::uint32_t area : {0u, kSymbols}) glyphs.Add(face->GlyphByTable(3, 0, area + code));
      // Letters beyond these have other codes in each encoding.
      if (code < kBehindASCII || !encoded || symbolic) glyphs.Add(face->GlyphByTable(1, 0, code));
      if (code < kBehindASCII || !encoded) glyphs.Add(face->GlyphByTable(3, 1, code));
      if (!encoded) {
        glyphs.Add(face->GlyphByTable(0, 3, code));
        glyphs.Add(face->GlyphByTable(3, 10, code));
      }
    }
    // For a program that isn't TrueType this is the one glyph added, so the loop can't refuse it;
    // isEncodedAlike judges its codes one by one.
    if (!name.empty()) glyphs.Add(face->GlyphByName(name));
    if (!glyphs.alike()) return false;
  }
  return true;
}
