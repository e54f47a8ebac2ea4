/*
 * Makes a font fit for an archived document: it keeps the embedded program if that agrees with the
 * dictionaries, and otherwise builds a compact font from the outlines of the codes in use.
 * Archiver::Run finds the dictionary with the descriptor, tests the program, and goes on to
 * keepProgram or replaceProgram. The latter collects glyphs by name for simple fonts and by CID
 * for composite ones, then writes program, descriptor, widths and encoding to match. New CIDs
 * given on the way are remembered in moved_, from which embedCMap later writes the code map. Texts
 * come last, if the rules ask for them, because they are read through the font and replace its
 * ToUnicode.
 */
#include "dkd/font/dkfontarchive.h"

#include <algorithm>
#include <cmath>
#include <set>

#include "dkd/document/dkdoc.h"
#include "dkd/file/dkstream.h"
#include "dkd/font/dkcff.h"
#include "dkd/font/dkfontbytes.h"
#include "dkd/font/dkfontcodes.h"
#include "dkd/font/dkfontdict.h"
#include "dkd/font/dkfontembed.h"
#include "dkd/font/dkfontencoding.h"
#include "dkd/font/dkfontface.h"
#include "dkd/font/dkglyphnames.h"
#include "dkd/object/dknames.h"
#include "global/icharexpand.h"
#include "global/vnkutils.h"

namespace {

constexpr double kSameWidth = 0.001;  // of the size
constexpr std::int64_t kSymbolic = 4, kNonsymbolic = 32;

// Works on one font, for a single Run. It keeps references to the use and the rules, so both have
// to outlive it.
class Archiver {
 public:
  Archiver(DKFont* font, const DKFontUse& use, const DKFontArchiveRules& rules)
      : font_(font), doc_(font->doc()), dict_(font->dict()), use_(use), rules_(rules) {}

  DKFontArchived Run() {
    // Type 3 fonts and fonts without any used code have no program to test or build; they go
    // straight to the texts.
    if (font_->kind() != DKFont::Kind::Type3 && !(use_.visible.empty() && use_.hidden.empty())) {
      composite_ = font_->kind() == DKFont::Kind::Composite;
      // Must be set before anything asks for the descriptor or for CID widths, since both are read
      // from here.
      owner_ = composite_ ? dkFontGetDescendant(dict_) : dict_;
      if (!owner_) return {DKFontArchived::NoLetters};
      if (composite_) readCidWidths();
      if (!font_->baseFont()) dkDictPut(dict_, DKN.BaseFont, DKObj(dkNameCreate("Font")));
      if (isSound()) {
        keepProgram();
      } else {
        result_.what = font_->embedded() ? DKFontArchived::Mended : DKFontArchived::Replaced;
        // Replacing fails before the encoding, the widths or the descriptor are touched, so the
        // font keeps its old program. The texts are not written then either.
        if (!replaceProgram()) return {DKFontArchived::NoLetters};
      }
    }
    if (rules_.unicode) tellTexts();
    return result_;
  }

 private:
  const DKDict* descriptor() const { return dkDictGetDict(owner_, DKN.FontDescriptor); }

  // ---- Widths, as the font's dictionary has them

  void readCidWidths() {
    dkFontForEachCidWidth(dkDictGetArray(owner_, DKN.W), 1,
                          [this](auto first, auto last, const DKArray* from, auto at) {
                            // Widths are kept in ems: 500 in the list becomes 0.5. For a CID that
                            // is listed twice emplace keeps the first width.
                            const double width = dkArrayGet(from, at).asReal() / 1000;
                            for (std::uint32_t cid = first; cid <= last; ++cid) cidWidths_.emplace(cid, width);
                          });
    defaultWidth_ = dkDictGetReal(owner_, DKN.DW, 1000) / 1000;
  }

  // Gives the width that the file promises, not that of the program. isSound compares the two, and
  // glyphFor hands this one to the new program.
  double widthOf(std::uint32_t code, int length) const {
    if (composite_) {
      const auto found = cidWidths_.find(font_->encoding()->Cid(code, length));
      return found == cidWidths_.end() ? defaultWidth_ : found->second;
    }
    const char byte = static_cast<char>(code);
    std::size_t at = 0;
    return font_->Next(std::string_view(&byte, 1), at).width;
  }

  // ---- Whether the program will do

  bool isSound() {
    // A font without a program will do if its codes are all hidden and no lists of glyphs are
    // wanted; nothing of it is drawn then.
    if (!font_->embedded() || !font_->face()) return use_.visible.empty() && !rules_.lists;
    if (!isReadable() || (!composite_ && !hasWidths())) return false;
    DKFontFace* face = font_->face();
    // Hidden codes are left out, as nobody sees which glyph they lead to.
    for (const auto& [code, length] : use_.visible) {
      const DKFontGlyph glyph = font_->Glyph(code, length);
      // Refuses a missing glyph, one borrowed from another face, and one that has to be stretched
      // to fit: the embedded program alone would not give that picture.
      if (!glyph.glyph || glyph.face != face || glyph.stretch != 1) return false;
      // An advance of 0.5005 em agrees with a width of 0.5; one of 0.502 does not, and the program
      // is replaced.
      if (std::abs(face->Advance(glyph.glyph) - widthOf(code, length)) > kSameWidth) return false;
      if (!composite_ && !isNamed(code, glyph.glyph)) return false;
      // CID 0 stands for what is missing. A visible code there needs a CID of its own, which
      // collectCids gives it.
      if (composite_ && font_->encoding()->Cid(code, length) == 0) return false;
    }
    return composite_ || !face->isTrueType() || isPlainTrueType();
  }

  // The kind of program has to be the one that its key and the font promise.
  bool isReadable() const {
    DKStreamData data;
    const DKStream* old = dkDictGet(descriptor(), DKN.FontFile).asStream();
    const DKStream* trueType = dkDictGet(descriptor(), DKN.FontFile2).asStream();
    const DKStream* compact = dkDictGet(descriptor(), DKN.FontFile3).asStream();
    const DKName kind = dkDictGetName(owner_, DKN.Subtype);
    // Exactly one of the three keys may be there. The comparisons count as 0 or 1, so none gives 0
    // and two give 2, and both fail.
    if ((old != nullptr) + (trueType != nullptr) + (compact != nullptr) != 1) return false;
    if (dkStreamDecode(old ? old : trueType ? trueType : compact, data) != 0 || data.damaged) return false;
    const std::string_view start = std::string_view(data.bytes).substr(0, 4);
    if (old) return start.starts_with("%!") && (kind == DKN.Type1 || kind == dkNameCreate("MMType1"));
    const bool isTrueType = start == std::string_view("\0\1\0\0", 4) || start == "true";
    if (trueType) return isTrueType && hasWholeTables(data.bytes) && (kind == DKN.TrueType || kind == DKN.CIDFontType2);
    const DKName subtype = dkDictGetName(compact->dict, DKN.Subtype);
    // A whole OpenType file passes only where no lists of glyphs are asked for; otherwise a
    // compact font is made from it.
    if (subtype == DKN.OpenType) return !rules_.lists && (start == "OTTO" || isTrueType);
    DKCompactFont program;
    return kind != DKN.TrueType && kind != DKN.CIDFontType2 &&
           subtype == (composite_ ? DKN.CIDFontType0C : DKN.Type1C) && program.Read(data.bytes) && program.isPlain();
  }

  // The lists of widths and names have to be as long as the program says; FreeType reads others too.
  static bool hasWholeTables(std::string_view program) {
    // The views point into the program and copy nothing, so they hold only as long as it does.
    std::map<std::string_view, std::string_view> tables;
    const std::uint32_t count = dkFontReadNumber(program, 4, 2);
    // A list of tables that is cut short just ends the loop; whatever is missing through that is
    // noticed below.
    for (std::size_t i = 0, at = 12; i < count && at + 16 <= program.size(); ++i, at += 16) {
      const std::size_t start = dkFontReadNumber(program, at + 8, 4), length = dkFontReadNumber(program, at + 12, 4);
      if (start > program.size() || length > program.size() - start) return false;
      tables[program.substr(at, 4)] = program.substr(start, length);
    }
    for (const char* needed : {"head", "hhea", "hmtx", "maxp", "loca", "glyf"}) {
      if (!tables.contains(needed)) return false;
    }
    if (tables["head"].size() != 54) return false;
    const std::size_t glyphs = dkFontReadNumber(tables["maxp"], 4, 2), wide = dkFontReadNumber(tables["hhea"], 34, 2);
    // The first glyphs have 4 bytes each in hmtx, the rest 2. For 100 glyphs, 40 of them with an
    // advance, that is 160 + 120 = 280 bytes. The count is tested first, or the subtraction could
    // wrap around.
    if (wide == 0 || wide > glyphs || tables["hmtx"].size() < 4 * wide + 2 * (glyphs - wide)) return false;
    const std::string_view names = tables["post"];
    // Only this version of the table lists names for the glyphs: 34 bytes in front, then 2 for
    // each glyph, so 100 glyphs need at least 234.
    return dkFontReadNumber(names, 0, 4) != 0x20000 ||
           (dkFontReadNumber(names, 32, 2) == glyphs && names.size() >= 34 + 2 * glyphs);
  }

  bool hasWidths() const {
    const DKArray* widths = dkDictGetArray(dict_, DKN.Widths);
    const DKObj first = dkDictGet(dict_, DKN.FirstChar), last = dkDictGet(dict_, DKN.LastChar);
    // The list must match its ends exactly: 32 to 126 needs 95 entries.
    return widths && first.isNumber() && last.isNumber() && widths->count == last.asInt() - first.asInt() + 1;
  }

  // Whether other programs find the same glyph for a code of a simple font, by the rules of the standard alone.
  bool isNamed(std::uint32_t code, unsigned glyph) const {
    const DKFontFace* face = font_->face();
    const std::string& name = font_->glyphName(code);
    if (!face->isTrueType())
      return !name.empty() ? face->GlyphByName(name) == glyph : face->GlyphByOwnCode(code) == glyph;
    if (dkDictGetInt(descriptor(), DKN.Flags) & kSymbolic) {
      for (const std::uint32_t base : {0u, 0xF000u, 0xF100u, 0xF200u}) {
        // The first area that has any glyph for the code decides, even if it is the wrong one,
        // because a reader would stop there too.
        if (const unsigned found = face->GlyphByTable(3, 0, base + code)) return found == glyph;
      }
      // Reached when no area of the (3,0) table knows the code.
      return face->GlyphByTable(1, 0, code) == glyph;
    }
    const istr text = dkGlyphNameToUnicode(name);
    std::size_t at = 0;
    // Other fonts go from the name to its character and from there to the table. A code whose name
    // has no text fails.
    return !text.empty() && face->GlyphByTable(3, 1, istrNext(text, at)) == glyph;
  }

  // Symbolic fonts have one table and no encoding, all others one of two encodings.
  bool isPlainTrueType() const {
    const DKObj encoding = dkDictGet(dict_, DKN.Encoding);
    if (!(dkDictGetInt(descriptor(), DKN.Flags) & kSymbolic)) {
      const DKName base = encoding.asName() ? encoding.asName() : dkDictGetName(encoding.asDict(), DKN.BaseEncoding);
      return base == DKN.WinAnsiEncoding || base == DKN.MacRomanEncoding;
    }
    int tables = 0;
    for (const int platform : {0, 1, 3}) {
      for (int kind = 0; kind < 11; ++kind) tables += font_->face()->HasTable(platform, kind);
    }
    // With two tables, readers could choose differently. All kinds from 0 to 10 of the three
    // platforms are counted, and the sum must be 1.
    return encoding.isNull() && tables == 1;
  }

  // What else the dictionaries say of a program that stays.
  void keepProgram() {
    DKDict* descriptor = dkDictGetDict(owner_, DKN.FontDescriptor);
    if (!descriptor || !font_->face()) return;
    // Puts into words what a missing map means: the CID is the number of the glyph.
    if (dkDictGet(owner_, DKN.Subtype).isName(DKN.CIDFontType2) && !dkDictFind(owner_, DKN.CIDToGIDMap))
      dkDictPut(owner_, DKN.CIDToGIDMap, DKObj(DKN.Identity));
    dkDictPut(descriptor, DKN.Type, DKObj(DKN.FontDescriptor));
    // Old lists may not fit the program. They go in any case, and listGlyphs writes new ones where
    // the rules want them.
    dkDictRemove(descriptor, DKN.CharSet);
    dkDictRemove(descriptor, DKN.CIDSet);
    if (rules_.lists) listGlyphs(descriptor);
    // Comes after listGlyphs and may still change CIDSystemInfo in the descendant; the program
    // itself stays as it is.
    if (composite_) embedCMap();
  }

  void listGlyphs(DKDict* descriptor) {
    const DKFontFace* face = font_->face();
    if (composite_) {
      // CID 0 is in the list from the start, so the set is never empty, which putCidSet relies on.
      std::set<std::uint32_t> cids = {0};
      const std::string map = font_->cidToGlyph();
      // The map has two bytes for each CID, so its length is halved. With no map the count is 0,
      // and the loop below takes the glyph numbers as CIDs.
      const auto mapped = static_cast<std::uint32_t>(map.size() / 2);
      DKStreamData data;
      DKCompactFont program;
      const DKStream* compact = dkDictGet(descriptor, DKN.FontFile3).asStream();
      if (compact && dkStreamDecode(compact, data) == 0 && program.Read(data.bytes)) {
        for (const std::uint32_t cid : program.GetCids()) cids.insert(cid);
      } else {
        for (std::uint32_t cid = 1; cid < (mapped ? mapped : face->glyphCount()); ++cid) {
          // An entry with both bytes zero leads to glyph 0, so that CID is not listed.
          if (!mapped || map[2 * cid] || map[2 * cid + 1]) cids.insert(cid);
        }
      }
      putCidSet(descriptor, cids);
    } else if (!face->isTrueType()) {
      std::string names;
      // Joins the names without spaces, "/A/B/C". Simple TrueType fonts don't get such a list.
      for (unsigned glyph = 1; glyph < face->glyphCount(); ++glyph) names += "/" + face->GlyphName(glyph);
      dkDictPut(descriptor, DKN.CharSet, DKObj(dkStringCreate(doc_->pool, names)));
    }
  }

  void putCidSet(DKDict* descriptor, const std::set<std::uint32_t>& cids) {
    // One bit for each CID, the highest bit of a byte first. For the CIDs 0 and 10 there are 10 /
    // 8 + 1 = 2 bytes, 0x80 and 0x20. The set must not be empty, because its last element gives
    // the size.
    std::string bits(*cids.rbegin() / 8 + 1, '\0');
    for (const std::uint32_t cid : cids) bits[cid / 8] = static_cast<char>(bits[cid / 8] | 0x80 >> cid % 8);
    dkDictPut(descriptor, DKN.CIDSet, newStream(nullptr, bits));
  }

  // ---- Another program

  DKObj newStream(DKDict* dict, std::string_view content) {
    return DKObj::Ref(dkDocAddObj(doc_, DKObj(dkStreamCreate(doc_, doc_->pool, dict, content))));
  }

  bool replaceProgram() {
    std::vector<DKCompactGlyph> glyphs;
    // Both collectors can refuse for lack of letters, and do so before they change a dictionary.
    // Nothing below this line gives up any more.
    if (!(composite_ ? collectCids(glyphs) : collectNames(glyphs))) return false;
    const DKName base = font_->baseFont();
    // An old subset tag is replaced by a new one, as the selection of glyphs is another one now.
    // The same name goes into the program, FontName and BaseFont, which have to agree.
    const std::string name = dkFontNewSubsetTag() + std::string(base ? stripSubsetTag(base->view()) : "Font");
    DKCompactFont program;
    composite_ ? program.Create(name, glyphs, "Adobe-" + ordering(), supplement()) : program.Create(name, glyphs);

    // Works on a copy, since another font may share the old descriptor and still need its program.
    DKDict* descriptor = dkDictCopy(doc_, doc_->pool, this->descriptor());
    // All three program keys go, or the new program would stand beside the old one.
    for (const DKName key : {DKN.FontFile, DKN.FontFile2, DKN.FontFile3, DKN.CharSet, DKN.CIDSet})
      dkDictRemove(descriptor, key);
    completeDescriptor(descriptor);
    DKDict* stream = dkDictCreate(doc_, doc_->pool);
    dkDictPut(stream, DKN.Subtype, DKObj(composite_ ? DKN.CIDFontType0C : DKN.Type1C));
    dkDictPut(descriptor, DKN.FontFile3, newStream(stream, program.Write()));
    dkDictPut(descriptor, DKN.FontName, DKObj(dkNameCreate(name)));
    if (rules_.lists) {
      std::set<std::uint32_t> cids = {0};
      std::string names;
      for (const DKCompactGlyph& glyph : glyphs) {
        cids.insert(glyph.cid);
        names += "/" + glyph.name;
      }
      if (composite_)
        putCidSet(descriptor, cids);
      else
        dkDictPut(descriptor, DKN.CharSet, DKObj(dkStringCreate(doc_->pool, names)));
    }
    if (composite_) {  // others may have the same descendant
      owner_ = dkDictCopy(doc_, doc_->pool, owner_);
      dkDictPut(owner_, DKN.Subtype, DKObj(DKN.CIDFontType0));
      dkDictRemove(owner_, DKN.CIDToGIDMap);
      DKArray* list = dkArrayCreate(doc_, doc_->pool);
      dkArrayAppend(list, DKObj::Ref(dkDocAddObj(doc_, DKObj(owner_))));
      dkDictPut(dict_, DKN.DescendantFonts, DKObj(list));
      dkDictPut(owner_, DKN.BaseFont, DKObj(dkNameCreate(name)));
      embedCMap();
    }
    dkDictRemove(dict_, dkFontGrowsKey());
    dkDictPut(dict_, DKN.BaseFont, DKObj(dkNameCreate(name)));
    // Has to come after the descendant was copied, so that the new descriptor goes into the copy
    // and the shared one keeps its own.
    dkDictPut(owner_, DKN.FontDescriptor, DKObj::Ref(dkDocAddObj(doc_, DKObj(descriptor))));
    return true;
  }

  void completeDescriptor(DKDict* descriptor) {
    const auto put = [&](DKName key, double value) {
      // Fills in what is missing and leaves numbers that the file has, even if the metrics differ.
      if (!dkDictGet(descriptor, key).isNumber()) dkDictPut(descriptor, key, DKObj(std::round(value)));
    };
    static const DKName kStem = dkNameCreate("StemV");
    const DKFaceMetrics metrics = font_->face() ? font_->face()->metrics() : DKFaceMetrics{};
    dkDictPut(descriptor, DKN.Type, DKObj(DKN.FontDescriptor));
    put(DKN.Ascent, metrics.ascent * 1000);
    put(DKN.Descent, metrics.descent * 1000);
    put(DKN.CapHeight, metrics.capHeight * 1000);
    put(DKN.ItalicAngle, metrics.italicAngle);
    put(kStem, 80);
    if (dkArrayGetCount(dkDictGetArray(descriptor, DKN.FontBBox)) != 4) {
      DKArray* box = dkArrayCreate(doc_, doc_->pool);
      for (const double side : {metrics.box.left, metrics.box.bottom, metrics.box.right, metrics.box.top})
        dkArrayAppend(box, DKObj(std::round(side * 1000)));
      dkDictPut(descriptor, DKN.FontBBox, DKObj(box));
    }
    const std::int64_t flags = dkDictGetInt(descriptor, DKN.Flags);
    // The two flags exclude each other. Flags of 34 lose the 32 and gain the 4, which gives 6.
    dkDictPut(descriptor, DKN.Flags, DKObj((flags & ~kNonsymbolic) | kSymbolic));  // its codes are its own
  }

  DKCompactGlyph glyphFor(std::uint32_t code, int length, bool seen) {
    DKCompactGlyph glyph;
    glyph.width = widthOf(code, length);
    // A hidden code gets its width but no outline: it takes up its place in the line and draws
    // nothing.
    const DKFontGlyph drawn = seen ? font_->Glyph(code, length) : DKFontGlyph{};
    if (!drawn.face) return glyph;
    // A pointer into the face, not a copy; the face has to stay until the program is written.
    glyph.outline = &drawn.face->Outline(drawn.glyph);
    glyph.stretch = drawn.stretch;
    // Counts letters that even the installed fonts lack. With an embedded program glyph 0 is what
    // the file itself shows, and does not count.
    missing_ += !drawn.glyph && !font_->embedded();
    return glyph;
  }

  std::map<std::uint32_t, int> allCodes() const {
    std::map<std::uint32_t, int> codes = use_.visible;
    // insert leaves codes alone that are already there, so one that is both visible and hidden
    // keeps its visible entry. The result is in order of the codes.
    codes.insert(use_.hidden.begin(), use_.hidden.end());
    return codes;
  }

  // A name can stand for one glyph of one width only.
  bool collectNames(std::vector<DKCompactGlyph>& glyphs) {
    std::map<std::uint32_t, DKName> names;
    std::map<std::string, std::pair<const DKGlyphOutline*, double>> taken;
    std::map<std::uint32_t, double> widths;
    for (const auto& [code, length] : allCodes()) {
      DKCompactGlyph glyph = glyphFor(code, length, use_.visible.contains(code));
      glyph.name = nameOf(code);
      const std::pair<const DKGlyphOutline*, double> looks{glyph.outline, glyph.width};
      const auto [place, fresh] = taken.try_emplace(glyph.name, looks);
      // If "A" is taken by a glyph with another outline or width, code 97 gets "A.c97". The code
      // in the name keeps several such glyphs apart.
      if (!fresh && place->second != looks) {
        glyph.name += ".c" + std::to_string(code);
        taken.try_emplace(glyph.name, looks);
      }
      names[code] = dkNameCreate(glyph.name);
      widths[code] = glyph.width;
      // A code with the same name, outline and width as an earlier one shares its glyph, and none
      // is added.
      if (fresh || place->second != looks) glyphs.push_back(std::move(glyph));
    }
    // Gives up when more than half of the visible codes have no letter: 5 of 10 will do, 6 will
    // not. Nothing in the dictionary has changed up to here.
    if (missing_ * 2 > static_cast<int>(use_.visible.size())) return false;
    DKDict* encoding = dkDictCreate(doc_, doc_->pool);
    dkDictPut(encoding, DKN.Type, DKObj(DKN.Encoding));
    dkDictPut(encoding, DKN.Differences, DKObj(dkFontMakeDifferences(doc_, names)));
    // The names may have told what the codes mean, or an encoding that goes now.
    if (!font_->toUnicode().hasTexts()) {
      for (const auto& [code, name] : names) {
        const istr text = font_->Unicode(code, 1);
        // With no map of texts a reader would go by the names. If a new name says something else
        // than the font did, the texts have to be written down.
        if (!text.empty() && text != dkGlyphNameToUnicode(name->view())) renamed_ = true;
      }
    }
    DKArray* list = dkArrayCreate(doc_, doc_->pool);
    // Runs through the gaps too, as the list needs an entry for each code between its ends. Run
    // makes sure that there is at least one code, so begin and rbegin exist.
    for (std::uint32_t code = widths.begin()->first; code <= widths.rbegin()->first; ++code)
      dkArrayAppend(list, DKObj(std::round(widthOf(code, 1) * 1e6) / 1000));
    // The texts are taken before the next lines replace the encoding from which they may come.
    if (renamed_) writeTexts(textsNow());
    dkDictPut(dict_, DKN.Subtype, DKObj(DKN.Type1));
    dkDictPut(dict_, DKN.Encoding, DKObj(encoding));
    dkDictPut(dict_, DKN.FirstChar, DKObj(std::int64_t{widths.begin()->first}));
    dkDictPut(dict_, DKN.LastChar, DKObj(std::int64_t{widths.rbegin()->first}));
    dkDictPut(dict_, DKN.Widths, DKObj(list));
    return true;
  }

  std::string nameOf(std::uint32_t code) const {
    const auto isUsable = [](std::string_view name) {
      return !name.empty() && name != ".notdef" && name.size() < 64 && std::ranges::all_of(name, [](char c) {
        // Allows printable ASCII without the signs that end a name or begin something else in the
        // file.
        return c > ' ' && c < 0x7F && std::string_view("()<>[]{}/%#").find(c) == std::string_view::npos;
      });
    };
    std::string name = dkFontGetGlyphName(font_, {code, 1});
    if (isUsable(name)) return name;
    const istr text = font_->Unicode(code, 1);
    std::size_t at = 0;
    if (!text.empty()) name = dkGlyphNameFromUnicode(istrNext(text, at));
    // A name from the text is taken only if the text is that one character; at then stands at its
    // end. In other cases code 200 becomes "g200", which no other code gets from here.
    return isUsable(name) && at == text.size() ? name : "g" + std::to_string(code);
  }

  // A code without a letter of its own gets one that no other code has: the first one stands for all that is missing.
  bool collectCids(std::vector<DKCompactGlyph>& glyphs) {
    std::map<std::uint32_t, DKCompactGlyph> byCid;
    for (const auto& [code, length] : allCodes()) {
      const std::uint32_t cid = font_->encoding()->Cid(code, length);
      if (cid == 0) continue;
      DKCompactGlyph glyph = glyphFor(code, length, use_.visible.contains(code));
      glyph.cid = cid;
      // Several codes may lead to one CID. The first of them provides the glyph and its width.
      byCid.emplace(cid, glyph);
    }
    // New CIDs begin behind the highest one in use: if that is 120, the codes without one get 121,
    // 122 and so on.
    std::uint32_t next = byCid.empty() ? 1 : byCid.rbegin()->first + 1;
    for (const auto& [code, length] : allCodes()) {
      // CIDs have two bytes, so codes beyond 0xFFFF are left without a new one.
      if (font_->encoding()->Cid(code, length) != 0 || next > 0xFFFF) continue;
      DKCompactGlyph glyph = glyphFor(code, length, use_.visible.contains(code));
      glyph.cid = moved_[code] = next++;
      byCid.emplace(glyph.cid, glyph);
    }
    if (missing_ * 2 > static_cast<int>(use_.visible.size())) return false;
    for (const auto& [cid, glyph] : byCid) glyphs.push_back(glyph);
    // If no code was moved, the old widths still fit and the descendant needs no change here.
    if (moved_.empty()) return true;
    // The new widths go into a copy, because other fonts may use the same descendant.
    owner_ = dkDictCopy(doc_, doc_->pool, owner_);
    DKArray* widths = dkArrayCreate(doc_, doc_->pool);
    for (const auto& [cid, glyph] : byCid) {
      DKArray* one = dkArrayCreate(doc_, doc_->pool);
      dkArrayAppend(one, DKObj(std::round(glyph.width * 1e6) / 1000));
      // Writes a CID and a list with its one width, such as 121 [500], so that gaps between the
      // CIDs need no care.
      dkArrayAppend(widths, DKObj(std::int64_t{cid}));
      dkArrayAppend(widths, DKObj(one));
    }
    dkDictPut(owner_, DKN.W, DKObj(widths));
    return true;
  }

  // ---- What the codes of a composite font lead to

  std::string ordering() const {
    const std::string_view name =
        dkDictGet(dkDictGetDict(owner_, DKN.CIDSystemInfo), dkNameCreate("Ordering")).asString();
    // A font that names no ordering is treated as Identity. The new program and the CMap both ask
    // here, so they agree.
    return name.empty() ? "Identity" : std::string(name);
  }
  int supplement() const {
    return static_cast<int>(dkDictGetInt(dkDictGetDict(owner_, DKN.CIDSystemInfo), dkNameCreate("Supplement")));
  }

  // Names of CMaps mean something only where these are installed.
  void embedCMap() {
    const DKObj encoding = dkDictGet(dict_, DKN.Encoding);
    const DKObj* letters = dkDictFind(encoding.asDict(), DKN.CIDSystemInfo);
    if (letters && moved_.empty())
      dkDictPut(owner_, DKN.CIDSystemInfo, *letters);  // both have to name the same letters
    const DKName name = encoding.asName();
    const bool identity = name && name->view().starts_with("Identity-");
    // The encoding can stay if no CID was moved and it is an identity, is embedded already, or is
    // a name that the rules let pass. Moved codes make a new map necessary in any case, as the old
    // one still leads them to CID 0.
    if (moved_.empty() && (identity || encoding.type == DKType::Stream || (name && !rules_.lists))) return;
    const std::string own = "Dovra-" + std::string(font_->vertical() ? "V" : "H");
    const std::string info =
        "/Registry (Adobe) def /Ordering (" + ordering() + ") def /Supplement " + std::to_string(supplement()) + " def";
    std::map<int, std::vector<std::string>> lines;
    const auto hex = [](std::uint32_t code, int length) {
      std::string text = "<";
      // Takes four bits at a time from the top: code 0x41 with a length of 2 gives <0041>. Higher
      // bits than the length has room for are cut off.
      for (int i = 2 * length; i-- > 0;) text += "0123456789ABCDEF"[code >> 4 * i & 15];
      return text + ">";
    };
    std::vector<std::string> codes;
    std::set<int> lengths;
    for (const auto& [code, length] : allCodes()) {
      const auto moved = moved_.find(code);
      // A moved code must lead to its new CID, under which collectCids has put its glyph.
      const std::uint32_t cid = moved == moved_.end() ? font_->encoding()->Cid(code, length) : moved->second;
      codes.push_back(hex(code, length) + " " + std::to_string(cid) + "\n");
      lengths.insert(length);
    }
    std::string program =
        "%!PS-Adobe-3.0 Resource-CMap\n/CIDInit /ProcSet findresource begin\n12 dict begin\nbegincmap\n"
        "/CIDSystemInfo 3 dict dup begin " +
        info + " end def\n/CMapName /" + own + " def\n/CMapType 1 def\n/WMode " + (font_->vertical() ? "1" : "0") +
        " def\n";
    // Each code is a range of its own, since codes of several lengths may begin with the same byte.
    if (lengths.size() == 1) {
      // The upper end is cut to the length by hex: for 2 bytes the range is <0000> to <FFFF>.
      program += "1 begincodespacerange\n" + hex(0, *lengths.begin()) + " " + hex(0xFFFFFFFF, *lengths.begin()) +
                 "\nendcodespacerange\n";
    } else {
      std::vector<std::string> ranges;
      for (const auto& [code, length] : allCodes())
        ranges.push_back(hex(code, length) + " " + hex(code, length) + "\n");
      addBlocks(program, "codespacerange", ranges);
    }
    addBlocks(program, "cidchar", codes);
    program += "endcmap\nCMapName currentdict /CMap defineresource pop\nend\nend\n";
    DKDict* dict = dkDictCreate(doc_, doc_->pool);
    dkDictPut(dict, DKN.Type, DKObj(dkNameCreate("CMap")));
    dkDictPut(dict, DKN.CMapName, DKObj(dkNameCreate(own)));
    dkDictPut(dict, DKN.WMode, DKObj(font_->vertical() ? 1 : 0));
    DKDict* system = dkDictMakeDict(dict, DKN.CIDSystemInfo);
    dkDictPut(system, DKN.Registry, DKObj(dkStringCreate(doc_->pool, "Adobe")));
    dkDictPut(system, DKN.Ordering, DKObj(dkStringCreate(doc_->pool, ordering())));
    dkDictPut(system, DKN.Supplement, DKObj(supplement()));
    // The descendant and the CMap get the same description, as they have to name the same letters.
    dkDictPut(owner_, DKN.CIDSystemInfo, DKObj(system));
    if (!font_->toUnicode().hasTexts()) writeTexts(textsNow());  // the old name told it
    dkDictPut(dict_, DKN.Encoding, newStream(dict, program));
  }

  static void addBlocks(std::string& program, const std::string& kind, const std::vector<std::string>& lines) {
    constexpr std::size_t kMost = 100;
    // A block of a CMap may have at most 100 entries, so 250 lines become blocks of 100, 100 and
    // 50.
    for (std::size_t at = 0; at < lines.size(); at += kMost) {
      const std::size_t count = std::min(kMost, lines.size() - at);
      program += std::to_string(count) + " begin" + kind + "\n";
      for (std::size_t i = 0; i < count; ++i) program += lines[at + i];
      program += "end" + kind + "\n";
    }
  }

  // ---- Texts

  DKCodeTexts textsNow() const {
    DKCodeTexts texts;
    for (const auto& [code, length] : allCodes()) {
      // Codes without a text are left out here; tellTexts is the one that invents something for
      // them.
      if (istr text = font_->Unicode(code, length); !text.empty()) texts.emplace(code, std::move(text));
    }
    return texts;
  }

  void writeTexts(const DKCodeTexts& texts) {
    // One byte per code is written only if all codes in use have that length; a single longer one
    // makes it 2.
    const bool single = std::ranges::all_of(allCodes(), [](const auto& code) { return code.second == 1; });
    const std::string_view name = font_->baseFont() ? stripSubsetTag(font_->baseFont()->view()) : "Font";
    dkDictPut(dict_, DKN.ToUnicode, newStream(nullptr, dkToUnicodeProgram(name, texts, single ? 1 : 2)));
  }

  // Codes that nobody knows a text for get characters that mean nothing to anybody.
  void tellTexts() {
    constexpr ichar kPrivate = 0xE000, kLastPrivate = 0xF8FF;
    DKCodeTexts texts;
    ichar unknown = kPrivate;
    for (const auto& [code, length] : allCodes()) {
      // The map in the file comes first, and the font's other ways to a text are asked only if it
      // says nothing of use.
      istr text = font_->toUnicode().Unicode(code);
      const auto isNothing = [](const istr& each) {
        // A zero or a byte order mark in front counts as no text, also if more characters follow.
        return each.empty() || each[0] == 0 || each[0] == 0xFEFF || each[0] == 0xFFFE;
      };
      if (isNothing(text)) text = font_->Unicode(code, length);
      if (isNothing(text)) {
        text = istr(1, unknown);
        // Unknown codes get U+E000, U+E001 and so on, so that they can be told apart. At the end
        // of the area the number stays, and further codes share U+F8FF.
        if (unknown < kLastPrivate) ++unknown;
        // Hidden codes get such a character too, but only visible ones are reported.
        result_.untold += use_.visible.contains(code);
      }
      // "fi" is found by whoever looks for it, its sign for both letters isn't.
      if (const istrview parts = text.size() == 1 ? ligatureText(char32_t{text[0]}) : istrview(); !parts.empty())
        text = parts;
      texts.emplace(code, std::move(text));
    }
    if (!texts.empty()) writeTexts(texts);
  }

  DKFont* font_;
  DKDoc* doc_;
  DKDict* dict_;
  DKDict* owner_ = nullptr;  ///< the dictionary with the descriptor
  const DKFontUse& use_;
  const DKFontArchiveRules& rules_;
  DKFontArchived result_;
  // renamed_ is set by collectNames when a new glyph name no longer tells the text of its code.
  bool composite_ = false, renamed_ = false;
  int missing_ = 0;  ///< letters that no installed font has
  // Widths by CID in ems, filled once by readCidWidths; a CID that isn't here has defaultWidth_.
  std::map<std::uint32_t, double> cidWidths_;
  double defaultWidth_ = 1;
  std::map<std::uint32_t, std::uint32_t> moved_;  ///< new CIDs of codes that had none
};

}  // namespace

DKFontArchived dkFontArchive(DKFont* font, const DKFontUse& use, const DKFontArchiveRules& rules) {
  // The archiver lives for this call only, so the use and the rules need not be kept afterwards.
  // What changes is the font's dictionaries and the objects of its document.
  return Archiver(font, use, rules).Run();
}
