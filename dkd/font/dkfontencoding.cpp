/*
 * Turns changes to the codes of a font into entries of its dictionaries. dkFontWriteChanges hands
 * each filled part of a DKFontChanges to its writer: glyph map, widths, Differences and last the
 * ToUnicode map, whose program dkToUnicodeProgram builds as text. The writers merge the changes
 * with what the font has now, and ask the loaded font for old widths and texts, so it is reloaded
 * only after the last of them.
 */
#include "dkd/font/dkfontencoding.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <vector>

#include "dkd/document/dkdoc.h"
#include "dkd/document/dkobjectids.h"
#include "dkd/file/dkstream.h"
#include "dkd/font/dkfontcodes.h"
#include "dkd/font/dkfontdict.h"
#include "dkd/object/dknames.h"

namespace {

constexpr std::size_t kMostTexts = 1 << 17;
constexpr std::size_t kBlock = 100;  // entries that a block of a CMap may have
constexpr double kEm = 1000;

// `length` counts bytes, each of two digits: code 0x41 gives <41> for one byte and <0041> for two.
// Four bytes make ten characters, which the buffer holds.
std::string hexCode(std::uint32_t code, int length) {
  char text[16];
  std::snprintf(text, sizeof text, "<%0*X>", length * 2, code);
  return text;
}

// Four digits for each unit with nothing between them: the two letters "fi" give <00660069>.
std::string hexText(istrview text) {
  std::string hex = "<";
  char unit[8];
  for (const ichar c : text) {
    std::snprintf(unit, sizeof unit, "%04X", static_cast<unsigned>(c));
    hex += unit;
  }
  return hex + ">";
}

// Codes in a row whose texts are single characters in a row. In both only the last byte may change.
std::size_t runLength(DKCodeTexts::const_iterator at, const DKCodeTexts& texts) {
  std::size_t length = 1;
  const auto first = at;
  if (first->second.size() != 1) return 1;
  for (++at; at != texts.end() && at->second.size() == 1; ++at, ++length) {
    const std::uint32_t code = first->first + static_cast<std::uint32_t>(length);
    const std::uint32_t unit = first->second[0] + static_cast<std::uint32_t>(length);
    // A range must not carry into the next higher byte. With the texts A, B and C for the codes
    // 0xFE, 0xFF and 0x100 the length is 2, and 0x100 begins anew.
    if (at->first != code || at->second[0] != unit || (code & 255) == 0 || (unit & 255) == 0) break;
  }
  return length;
}

// 250 lines make blocks of 100, 100 and 50, each with its own count in front. Without lines
// nothing is written, not even an empty block.
void addBlocks(std::string& program, const char* kind, const std::vector<std::string>& lines) {
  for (std::size_t at = 0; at < lines.size(); at += kBlock) {
    const std::size_t count = std::min(kBlock, lines.size() - at);
    program += std::to_string(count) + " begin" + kind + "\n";
    for (std::size_t i = at; i < at + count; ++i) program += lines[i];
    program += std::string("end") + kind + "\n";
  }
}

void writeSimpleWidths(DKFont* font, const std::map<std::uint32_t, double>& widths) {
  DKDict* dict = font->dict();
  // Widths come in parts of the font's size, but the array holds units of glyph space: 0.5 becomes
  // 500 where a unit is a thousandth. A Type 3 font sets its unit by its own matrix.
  const double unit = font->kind() == DKFont::Kind::Type3 ? font->matrix().a : 1 / kEm;
  std::int64_t first = 255, last = 0;
  if (dkDictGetArray(dict, DKN.Widths)) {
    first = std::clamp<std::int64_t>(dkDictGetInt(dict, DKN.FirstChar), 0, 255);
    last = std::min<std::int64_t>(first + dkDictGetArray(dict, DKN.Widths)->count - 1, 255);
  } else {
    first = 0;  // the font had the widths of its program, which now all have to be written
    last = 255;
  }
  // The range only grows. FirstChar 65 with ten widths covers 65 to 74; a change for code 80
  // stretches that to 80, and the loop below has to fill 75 to 79 too.
  for (const auto& [code, width] : widths) {
    first = std::min<std::int64_t>(first, code);
    last = std::max<std::int64_t>(last, code);
  }
  DKArray* array = dkArrayCreate(dict->doc, dict->doc->pool);
  for (std::int64_t code = first; code <= last; ++code) {
    const auto changed = widths.find(static_cast<std::uint32_t>(code));
    const char byte = static_cast<char>(code);
    std::size_t at = 0;
    // Codes without a change get the width that the loaded font still reports, so that text which
    // is there already does not move.
    const double width = changed != widths.end() ? changed->second : font->Next({&byte, 1}, at).width;
    dkArrayAppend(array, DKObj(unit != 0 ? std::round(width / unit * 1000) / 1000 : 0));
  }
  // These three describe one another: the array has LastChar - FirstChar + 1 widths, so none may
  // be written alone.
  dkDictPut(dict, DKN.FirstChar, DKObj(first));
  dkDictPut(dict, DKN.LastChar, DKObj(last));
  dkDictPut(dict, DKN.Widths, DKObj(array));
}

}  // namespace

std::string dkToUnicodeProgram(std::string_view fontName, const DKCodeTexts& texts, int codeLength) {
  // A name must not end early, and needs no character that a name would have to escape.
  std::string name;
  for (const char c : fontName) name += c > ' ' && c < 0x7F && !std::strchr("()<>[]{}/%#", c) ? c : '-';
  std::string program =
      "/CIDInit /ProcSet findresource begin\n12 dict begin\nbegincmap\n"
      "/CIDSystemInfo 3 dict dup begin\n  /Registry (Adobe) def\n  /Ordering (UCS) def\n  /Supplement 0 def\nend def\n"
      "/CMapName /" +
      name + "-UCS def\n/CMapType 2 def\n";
  const std::uint32_t largest = codeLength == 1 ? 0xFF : 0xFFFF;
  const auto lengthOf = [&](std::uint32_t code) { return code <= largest ? codeLength : 4; };
  // The texts are ordered by code, so the last key tells whether any code needs four bytes.
  const bool longCodes = !texts.empty() && texts.rbegin()->first > largest;
  program += std::string(longCodes ? "2" : "1") + " begincodespacerange\n" + hexCode(0, codeLength) + " " +
             hexCode(largest, codeLength) + "\n";
  if (longCodes) program += hexCode(largest + 1, 4) + " <FFFFFFFF>\n";
  program += "endcodespacerange\n";

  std::vector<std::string> single, ranges;
  for (auto at = texts.begin(); at != texts.end();) {
    // A text of several characters, or of none, counts as a run of one. The empty one is then
    // written nowhere.
    const std::size_t length = runLength(at, texts);
    const std::string code = hexCode(at->first, lengthOf(at->first)), text = hexText(at->second);
    if (length > 1) {
      // Both ends of a range have equally many bytes, since a run never passes from 0xFF to 0x100
      // or from 0xFFFF to 0x10000.
      const auto last = at->first + static_cast<std::uint32_t>(length - 1);
      ranges.push_back(code + " " + hexCode(last, lengthOf(last)) + " " + text + "\n");
    } else if (!at->second.empty()) {
      single.push_back(code + " " + text + "\n");
    }
    std::advance(at, length);
  }
  addBlocks(program, "bfchar", single);
  addBlocks(program, "bfrange", ranges);
  return program + "endcmap\nCMapName currentdict /CMap defineresource pop\nend\nend\n";
}

// What the codes stand for now, whoever tells it.
static DKCodeTexts textsNow(const DKFont* font) {
  DKCodeTexts texts;
  dkFontForEachCode(font, [&](const DKFontCode& code) {
    istr text = font->Unicode(code.code, code.length);
    if (!text.empty() && font->CanShow(code.code, code.length)) texts.emplace(code.code, std::move(text));
  });
  return texts;
}

static void writeToUnicode(DKFont* font, const DKCodeTexts& changes) {
  // Many programs ask nothing else once there is a map: a new one has to have all codes.
  DKCodeTexts texts = font->toUnicode().hasTexts() ? DKCodeTexts() : textsNow(font);
  font->toUnicode().ForEachText(kMostTexts, [&](std::uint32_t code, const istr& text) { texts.emplace(code, text); });
  // The changes come after the old map so that they win over it. An empty text replaces the old
  // one here and is erased on the next line, which takes its code out of the map.
  for (const auto& [code, text] : changes) texts[code] = text;
  std::erase_if(texts, [](const auto& each) { return each.second.empty(); });
  DKDoc* doc = font->doc();
  const std::string name(font->baseFont() ? font->baseFont()->view() : "Font");
  const std::string program = dkToUnicodeProgram(name, texts, font->kind() == DKFont::Kind::Composite ? 2 : 1);
  DKStream* stream = dkStreamCreate(doc, doc->pool, dkDictCreate(doc, doc->pool), program);
  // It shows the same glyphs, whatever text they stand for.
  dkDictProtectUid(font->dict());
  // Always a new object: other fonts may share the old map.
  dkDictPut(font->dict(), DKN.ToUnicode, DKObj::Ref(dkDocAddObj(doc, DKObj(stream))));
}

static void rewriteDifferences(DKFont* font, const std::map<std::uint32_t, std::string>& names) {
  DKDoc* doc = font->doc();
  const DKObj old = dkDictGet(font->dict(), DKN.Encoding);
  const DKDict* oldDict = old.type == DKType::Dict ? old.dict : nullptr;
  std::map<std::uint32_t, DKName> all = dkFontReadDifferences(oldDict);
  for (const auto& [code, name] : names) {
    // Codes of a simple font are single bytes, so names for higher ones are dropped.
    if (code < 256) all[code] = dkNameCreate(name);
  }
  DKDict* encoding = dkDictCreate(doc, doc->pool);
  dkDictPut(encoding, DKN.Type, DKObj(DKN.Encoding));
  // Encoding can be a dictionary or a mere name. A name such as WinAnsiEncoding becomes the
  // BaseEncoding of the new dictionary, so that codes without a difference keep their glyphs.
  const DKName base = oldDict ? dkDictGetName(oldDict, DKN.BaseEncoding) : old.asName();
  if (base) dkDictPut(encoding, DKN.BaseEncoding, DKObj(base));
  dkDictPut(encoding, DKN.Differences, DKObj(dkFontMakeDifferences(doc, all)));
  dkDictPut(font->dict(), DKN.Encoding, DKObj::Ref(dkDocAddObj(doc, DKObj(encoding))));
}

static void writeCidWidths(DKFont* font, DKDict* descendant, const std::map<std::uint32_t, double>& widths) {
  // A new array, since other fonts may share the old one. Of two groups that name a CID the first one holds.
  DKArray* array = dkArrayCreate(font->doc(), font->doc()->pool);
  // Each change is a group of first CID, last CID and width in thousandths: 0.5 for CID 7 becomes
  // 7 7 500.
  for (const auto& [cid, width] : widths) {
    dkArrayAppend(array, DKObj(static_cast<std::int64_t>(cid)));
    dkArrayAppend(array, DKObj(static_cast<std::int64_t>(cid)));
    dkArrayAppend(array, DKObj(std::round(width * kEm * 1000) / 1000));
  }
  if (const DKArray* old = dkDictGetArray(descendant, DKN.W)) {
    for (const DKObj& item : *old) dkArrayAppend(array, item);
  }
  dkDictPut(descendant, DKN.W, DKObj(array));
}

// Codes that the font cannot show are not among these texts, but what an old map says of them
// stays, because writeToUnicode merges the two.
void dkFontRefreshToUnicode(DKFont* font) {
  dkFontWriteToUnicode(font, textsNow(font));
}

void dkFontWriteChanges(DKFont* font, const DKFontChanges& changes) {
  DKDoc* doc = font->doc();
  const bool composite = font->kind() == DKFont::Kind::Composite;
  // The glyph map and the widths of a composite font belong to its descendant. Without one both
  // are skipped, while texts still go to the font itself.
  DKDict* descendant = composite ? dkFontGetDescendant(font->dict()) : nullptr;
  if (descendant && !changes.cidToGlyph.empty()) {
    DKStream* map = dkStreamCreate(doc, doc->pool, dkDictCreate(doc, doc->pool), changes.cidToGlyph);
    dkDictPut(descendant, DKN.CIDToGIDMap, DKObj::Ref(dkDocAddObj(doc, DKObj(map))));
  }
  if (descendant && !changes.widths.empty()) writeCidWidths(font, descendant, changes.widths);
  if (!composite && !changes.widths.empty()) writeSimpleWidths(font, changes.widths);
  if (!composite && !changes.names.empty()) rewriteDifferences(font, changes.names);
  if (!changes.texts.empty()) writeToUnicode(font, changes.texts);
  // Not earlier, since the writers above read old widths and texts from the loaded font.
  font->Reload();
  dkDocSetModified(doc);
}
