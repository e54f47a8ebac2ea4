#include "dkd/save/dkredactfonts.h"

#include <algorithm>
#include <map>
#include <set>
#include <string>
#include <unordered_map>
#include <unordered_set>

#include "dkd/document/dkpage.h"
#include "dkd/file/dkstream.h"
#include "dkd/font/dkfontcodes.h"
#include "dkd/font/dkfontembed.h"
#include "dkd/font/dkfontempty.h"
#include "dkd/font/dkfontencoding.h"
#include "dkd/font/dkfontface.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dkkept.h"
#include "dkd/save/dkredact.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextchars.h"
#include "global/vnkerror.h"
#include "global/vnkprogress.h"
#include "global/vnkutils.h"

namespace {

using Codes = std::set<std::uint32_t>;

// Goes through all that the document draws, until every code was met or nothing is left to look at.
class Search {
 public:
  Search(DKDoc* doc, std::map<DKRef, Codes> missing) : doc_(doc), missing_(std::move(missing)) {}

  int Run(VNKProgress* progress) {
    // Fields get new looks in the fonts of the form.
    const DKDict* form = dkDictGetDict(doc_->catalog, DKN.AcroForm);
    const DKDict* fonts = dkDictGetDict(dkDictGetDict(form, DKN.DR), DKN.Font);
    for (std::uint32_t i = 0; fonts && i < fonts->count; ++i) {
      if (const DKDict* font = dkDictGetDict(fonts, fonts->entries[i].key)) missing_.erase(font->ref);
    }
    for (int i = 0; i < dkDocGetPageCount(doc_) && !missing_.empty(); ++i) {
      if (progress && progress->Poll()) return VNK_CANCEL;
      const bool read = doc_->pages[static_cast<std::size_t>(i)].page == nullptr;
      DKPage* page = dkDocGetPage(doc_, i);
      look(dkPageGetContent(page)->root);
      const DKArray* annots = dkDictGetArray(page->dict, DKN.Annots);
      for (std::uint32_t k = 0; k < dkArrayGetCount(annots); ++k)
        lookInto(dkDictGet(dkArrayGet(annots, k).asDict(), DKN.AP), 0);
      if (read) dkPageRelease(doc_, i);
    }
    return 0;
  }

  /// What nothing shows.
  const std::map<DKRef, Codes>& missing() const { return missing_; }
  /// All that is shown in one of these fonts.
  const Codes& GetUsed(DKRef font) { return used_[font]; }

 private:
  void look(const DKGroup* root) {
    for (const DKVisual* each = root; each; each = dkVisGetNextInTree(each, root)) {
      if (each->kind == DKVisualKind::Text) look(static_cast<const DKText*>(each));
      if (each->gstate && each->gstate != lastState_) look(*(lastState_ = each->gstate));
      if (each->kind != DKVisualKind::Group) continue;
      for (const DKVisual* clip = static_cast<const DKGroup*>(each)->clipTexts; clip; clip = clip->next)
        look(static_cast<const DKText*>(clip));
    }
  }

  void look(const DKText* text) {
    const bool pages = text->font->kind() == DKFont::Kind::Type3;
    const auto found = missing_.find(text->font->dict()->ref);
    if (found == missing_.end() && !pages) return;
    dkTextForEachChar(text, [&](const DKPlacedChar& c) {
      if (found != missing_.end()) {
        found->second.erase(c.code);
        used_[found->first].insert(c.code);
      }
      if (pages) lookInto(DKObj(text->font->CharProc(c.code)), 0, text->font->resources());
    });
    if (found != missing_.end() && found->second.empty()) missing_.erase(found);
  }

  void look(const DKGState& state) {
    if (state.softMask) lookInto(dkDictGet(state.softMask, DKN.G), 0);
    for (const DKColour* colour : {&state.fill, &state.stroke})
      if (colour->isPattern()) lookInto(dkDocResolve(doc_, colour->pattern), 0);
  }

  // A form, pattern or glyph, or the looks of an annotation.
  void lookInto(const DKObj& value, int depth, const DKDict* resources = nullptr) {
    constexpr int kDeepest = 3;
    if (value.type == DKType::Stream) {
      if (!seen_.insert(value.stream).second) return;
      look(dkContentFromStream(doc_, value.stream, resources, {})->root);
    } else if (value.type == DKType::Dict && depth < kDeepest) {
      for (std::uint32_t i = 0; i < value.dict->count; ++i)
        lookInto(dkDictGet(value.dict, value.dict->entries[i].key), depth + 1);
    }
  }

  DKDoc* doc_;
  std::map<DKRef, Codes> missing_, used_;
  std::unordered_set<const DKStream*> seen_;
  const DKGState* lastState_ = nullptr;
};

// ---- The parts of a font

// Whether a font has anything for a code: those of a subset have a width, or a text.
bool isGiven(const DKFont* font, const DKFontCode& code) {
  if (font->kind() != DKFont::Kind::Composite) {
    const DKArray* widths = dkDictGetArray(font->dict(), DKN.Widths);
    const std::int64_t at = code.code - dkDictGetInt(font->dict(), DKN.FirstChar);
    return !widths || (at >= 0 && dkArrayGet(widths, static_cast<std::size_t>(at)).asReal() != 0);
  }
  return !font->toUnicode().hasTexts() || !font->toUnicode().Unicode(code.code).empty();
}

// Other letters that nothing shows go too: alone, those that were redacted would be missed. A font that has many of
// them was never made for this text, and would only lose by it. False for such a one.
bool addUnused(DKFont* font, const Codes& used, Codes& gone) {
  constexpr std::size_t kMany = 20;
  Codes unused;
  dkFontForEachCode(font, [&](const DKFontCode& code) {
    if (unused.size() > kMany || used.contains(code.code) || gone.contains(code.code) || !isGiven(font, code)) return;
    const DKFontGlyph glyph = font->Glyph(code.code, code.length);
    if (!font->embedded() || (glyph.face && glyph.face->HasInk(glyph.glyph))) unused.insert(code.code);
  });
  gone.insert(unused.begin(), unused.end());
  return unused.size() <= kMany;
}

class Cleaner {
 public:
  Cleaner(DKDoc* doc, DKKeptObjects& kept) : doc_(doc), kept_(kept) {}

  void Clean(DKFont* font, const Codes& gone) {
    const bool composite = font->kind() == DKFont::Kind::Composite;
    DKDict* owner = composite ? dkFontGetDescendant(font->dict()) : font->dict();
    DKDict* descriptor = dkDictGetDict(owner, DKN.FontDescriptor);
    if (!owner) return;
    if (font->baseFont() && !tagOf(font->baseFont()).empty())
      tags_.try_emplace(tagOf(font->baseFont()), dkFontNewSubsetTag());
    if (!composite) {
      cleanWidths(owner, gone);
      cleanDifferences(dkDictGetDict(owner, DKN.Encoding), gone);
    } else if (!isShared(owner)) {
      cleanCidWidths(font, owner, gone);
      cleanCidMap(font, dkDictGet(owner, DKN.CIDToGIDMap).asStream(), gone);
    }
    cleanToUnicode(font, gone);
    if (font->kind() == DKFont::Kind::Type3) cleanDrawings(font, gone);
    if (!descriptor || !font->embedded() || font->kind() == DKFont::Kind::Type3) return;
    kept_.Keep(descriptor);
    dkDictRemove(descriptor, DKN.CharSet);  // lists of what the subset has; no reader needs them
    dkDictRemove(descriptor, DKN.CIDSet);
    for (const DKName key : {DKN.FontFile, DKN.FontFile2, DKN.FontFile3}) {
      if (DKStream* program = dkDictGet(descriptor, key).asStream()) programs_[program].push_back({font, gone});
    }
  }

  /// Programs that make subsets take the tags of their names from the letters that they have.
  void RenameSubsets() {
    for (std::uint32_t number = 1; number < doc_->xref.entries.size() && !tags_.empty(); ++number) {
      DKDict* dict = dkDocGetObj(doc_, dkRefMake(number, doc_->xref.entries[number].generation)).asDict();
      for (const DKName key : {DKN.BaseFont, DKN.FontName}) {
        const DKName name = dkDictGetName(dict, key);
        const auto found = name ? tags_.find(tagOf(name)) : tags_.end();
        if (found == tags_.end()) continue;
        kept_.Keep(dict);
        dkDictPut(dict, key, DKObj(dkNameCreate(found->second + std::string(stripSubsetTag(name->view())))));
      }
    }
  }

  /// Several fonts can share a program: a glyph goes when none of them needs it.
  void CleanPrograms() {
    std::unordered_map<const DKStream*, std::vector<DKFont*>> users = findUsers();
    for (const auto& [stream, parts] : programs_) {
      std::set<unsigned> glyphs;
      for (const auto& [font, gone] : parts) {
        for (const std::uint32_t code : gone) glyphs.insert(glyphOf(font, code));
      }
      // Among the names and widths of glyphs that were empty before, those that are missing now would stand out.
      DKFontFace& face = *parts[0].first->face();
      for (unsigned glyph = 1; glyph < face.glyphCount(); ++glyph) {
        if (!face.HasInk(glyph)) glyphs.insert(glyph);
      }
      for (DKFont* font : users[stream]) {
        const auto part =
            std::find_if(parts.begin(), parts.end(), [&](const auto& each) { return each.first == font; });
        dkFontForEachCode(font, [&](const DKFontCode& code) {
          if ((part == parts.end() || !part->second.contains(code.code)) && !glyphs.empty() && isGiven(font, code))
            glyphs.erase(font->Glyph(code.code, code.length).glyph);
        });
      }
      DKStreamData data;
      const bool any = std::any_of(glyphs.begin(), glyphs.end(), [&](unsigned glyph) { return face.HasInk(glyph); });
      if (!any || dkStreamDecode(stream, data) != 0) continue;
      const std::string before = data.bytes;
      if (!dkFontProgramEmpty(face, data.bytes, glyphs)) continue;
      for (const auto& [old, tag] : tags_) {  // of the same length
        for (std::size_t at = data.bytes.find(old); at != std::string::npos; at = data.bytes.find(old, at + 1))
          data.bytes.replace(at, old.size(), tag);
      }
      putProgram(stream, before, data.bytes);
    }
  }

 private:
  static std::string tagOf(DKName name) {
    return std::string(name->view().substr(0, name->view().size() - stripSubsetTag(name->view()).size()));
  }
  static int lengthOf(const DKFont* font) { return font->kind() == DKFont::Kind::Composite ? 2 : 1; }
  static unsigned glyphOf(DKFont* font, std::uint32_t code) { return font->Glyph(code, lengthOf(font)).glyph; }

  std::unordered_map<const DKStream*, std::vector<DKFont*>> findUsers() {
    std::unordered_map<const DKStream*, std::vector<DKFont*>> users;
    for (std::uint32_t number = 1; number < doc_->xref.entries.size() && !programs_.empty(); ++number) {
      const DKObj value = dkDocGetObj(doc_, dkRefMake(number, doc_->xref.entries[number].generation));
      if (value.type != DKType::Dict || !dkDictGet(value.dict, DKN.Type).isName(DKN.Font)) continue;
      const DKDict* owner = dkFontGetDescendant(value.dict) ? dkFontGetDescendant(value.dict) : value.dict;
      const DKDict* descriptor = dkDictGetDict(owner, DKN.FontDescriptor);
      const DKName subtype = dkDictGetName(value.dict, DKN.Subtype);
      if (!descriptor || subtype == DKN.CIDFontType0 || subtype == DKN.CIDFontType2) continue;
      for (const DKName key : {DKN.FontFile, DKN.FontFile2, DKN.FontFile3}) {
        const DKStream* program = dkDictGet(descriptor, key).asStream();
        if (!program || !programs_.contains(const_cast<DKStream*>(program))) continue;
        if (DKFont* font = dkDocGetFont(doc_, value)) users[program].push_back(font);
      }
    }
    return users;
  }

  void cleanWidths(DKDict* font, const Codes& gone) {
    DKArray* widths = dkDictGetArray(font, DKN.Widths);
    if (!widths) return;
    kept_.Keep(widths);
    const std::int64_t first = dkDictGetInt(font, DKN.FirstChar);
    for (const std::uint32_t code : gone) {
      const std::int64_t at = code - first;
      if (at >= 0 && at < widths->count) widths->items[at] = DKObj(0);
    }
    // Where the list begins and ends would tell the letter at its edge.
    std::uint32_t zeros = 0;
    while (widths->count > 1 && dkArrayGet(widths, widths->count - 1).asReal() == 0) --widths->count;
    while (zeros + 1 < widths->count && dkArrayGet(widths, zeros).asReal() == 0) ++zeros;
    kept_.Keep(font);
    for (std::uint32_t i = 0; i < zeros; ++i) dkArrayDelete(widths, 0);
    dkDictPut(font, DKN.FirstChar, DKObj(first + zeros));
    dkDictPut(font, DKN.LastChar, DKObj(first + zeros + widths->count - 1));
  }

  void cleanDifferences(DKDict* encoding, const Codes& gone) {
    DKArray* list = dkDictGetArray(encoding, DKN.Differences);
    if (!list) return;
    kept_.Keep(list);
    std::map<std::int64_t, DKObj> names;
    std::int64_t code = 0;
    for (std::uint32_t i = 0; i < list->count; ++i) {
      const DKObj item = dkArrayGet(list, i);
      if (item.isNumber())
        code = item.asInt();
      else
        names.emplace(code++, item);
    }
    list->count = 0;
    std::int64_t next = -1;
    for (const auto& [each, name] : names) {
      if (gone.contains(static_cast<std::uint32_t>(each))) continue;
      if (each != next) dkArrayAppend(list, DKObj(each));
      dkArrayAppend(list, name);
      next = each + 1;
    }
  }

  void cleanCidWidths(const DKFont* font, DKDict* descendant, const Codes& gone) {
    constexpr std::int64_t kMost = 0xFFFF;
    DKArray* list = dkDictGetArray(descendant, DKN.W);
    if (!list) return;
    std::map<std::int64_t, DKObj> widths;
    for (std::uint32_t i = 0; i + 1 < list->count;) {
      const std::int64_t first = std::clamp<std::int64_t>(dkArrayGet(list, i).asInt(), 0, kMost);
      const DKObj next = dkArrayGet(list, i + 1);
      if (next.type == DKType::Array) {
        for (std::uint32_t k = 0; k < next.array->count; ++k) widths.emplace(first + k, dkArrayGet(next.array, k));
        i += 2;
      } else {
        const std::int64_t last = std::clamp<std::int64_t>(next.asInt(), 0, kMost);
        for (std::int64_t cid = first; cid <= last; ++cid) widths.emplace(cid, dkArrayGet(list, i + 2));
        i += 3;
      }
    }
    for (const std::uint32_t code : gone) widths.erase(font->encoding()->Cid(code, 2));
    kept_.Keep(list);
    list->count = 0;
    DKArray* run = nullptr;
    std::int64_t next = -1;
    for (const auto& [cid, width] : widths) {
      if (cid != next) {
        run = dkArrayCreate(doc_, doc_->pool);
        dkArrayAppend(list, DKObj(cid));
        dkArrayAppend(list, DKObj(run));
      }
      dkArrayAppend(run, width);
      next = cid + 1;
    }
  }

  // Fonts for both directions of lines can have the same letters.
  bool isShared(const DKDict* descendant) const {
    int users = 0;
    for (std::uint32_t number = 1; number < doc_->xref.entries.size(); ++number) {
      const DKObj value = dkDocGetObj(doc_, dkRefMake(number, doc_->xref.entries[number].generation));
      users += value.type == DKType::Dict && dkFontGetDescendant(value.dict) == descendant;
    }
    return users > 1;
  }

  void cleanCidMap(const DKFont* font, DKStream* map, const Codes& gone) {
    DKStreamData data;
    if (!map || dkStreamDecode(map, data) != 0) return;
    for (const std::uint32_t code : gone) {
      const std::size_t at = std::size_t{2} * font->encoding()->Cid(code, 2);
      if (at + 2 <= data.bytes.size()) data.bytes.replace(at, 2, 2, '\0');
    }
    kept_.Keep(map);
    dkStreamSetContent(map, data.bytes);
  }

  void cleanDrawings(const DKFont* font, const Codes& gone) {
    DKDict* drawings = dkDictGetDict(font->dict(), dkNameCreate("CharProcs"));
    if (!drawings) return;
    std::set<std::string> others;
    for (std::uint32_t code = 0; code < 256; ++code) {
      if (!gone.contains(code)) others.insert(font->glyphName(code));
    }
    kept_.Keep(drawings);
    for (const std::uint32_t code : gone) {
      const std::string& name = font->glyphName(code);
      if (!others.contains(name)) dkDictRemove(drawings, dkNameCreate(name));
    }
  }

  void cleanToUnicode(const DKFont* font, const Codes& gone) {
    constexpr std::size_t kMost = 1 << 17;
    DKStream* stream = dkDictGet(font->dict(), DKN.ToUnicode).asStream();
    if (!stream || !font->toUnicode().hasTexts()) return;
    DKCodeTexts texts;
    font->toUnicode().ForEachText(kMost, [&](std::uint32_t code, const istr& text) {
      if (!gone.contains(code)) texts.emplace(code, text);
    });
    kept_.Keep(stream);
    dkStreamSetContent(stream, dkToUnicodeProgram(font->baseFont() ? stripSubsetTag(font->baseFont()->view()) : "Font",
                                                  texts, lengthOf(font)));
  }

  void putProgram(DKStream* stream, const std::string& before, const std::string& after) {
    kept_.Keep(stream);
    dkStreamSetContent(stream, after);
    // Programs in plain text tell where their sealed part begins.
    const auto size = [](const std::string& text) { return static_cast<std::int64_t>(text.size()); };
    const auto grown = static_cast<std::int64_t>(after.find("eexec")) - static_cast<std::int64_t>(before.find("eexec"));
    const bool sealed = dkDictGetInt(stream->dict, DKN.Length2) > 0;
    const std::int64_t head = sealed ? dkDictGetInt(stream->dict, DKN.Length1) + grown : size(after);
    if (dkDictFind(stream->dict, DKN.Length1)) dkDictPut(stream->dict, DKN.Length1, DKObj(head));
    if (sealed)
      dkDictPut(stream->dict, DKN.Length2,
                DKObj(dkDictGetInt(stream->dict, DKN.Length2) + size(after) - size(before) - grown));
  }

  DKDoc* doc_;
  DKKeptObjects& kept_;
  std::map<std::string, std::string> tags_;  ///< new ones by old ones
  std::unordered_map<DKStream*, std::vector<std::pair<DKFont*, Codes>>> programs_;
};

}  // namespace

int dkDocCleanFonts(DKDoc* doc, DKKeptObjects& kept, VNKProgress* progress) {
  if (dkDocGetRedactedCodes(doc).empty()) return 0;
  Search search(doc, dkDocGetRedactedCodes(doc));
  if (const int error = search.Run(progress)) return error;
  Cleaner cleaner(doc, kept);
  for (const auto& [ref, codes] : search.missing()) {
    const DKObj value = dkDocGetObj(doc, ref);
    Codes gone = codes;
    DKFont* font = value.type == DKType::Dict ? dkDocGetFont(doc, value) : nullptr;
    if (font && addUnused(font, search.GetUsed(ref), gone)) cleaner.Clean(font, gone);
  }
  cleaner.CleanPrograms();
  cleaner.RenameSubsets();
  return 0;
}
