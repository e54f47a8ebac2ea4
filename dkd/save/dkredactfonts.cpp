#include "dkd/save/dkredactfonts.h"

#include <algorithm>
#include <array>
#include <map>
#include <set>
#include <string>
#include <unordered_map>
#include <unordered_set>

#include "dkd/document/dkdocwalk.h"
#include "dkd/document/dkpage.h"
#include "dkd/document/dkrespages.h"
#include "dkd/file/dkstream.h"
#include "dkd/font/dkfontcodes.h"
#include "dkd/font/dkfontdict.h"
#include "dkd/font/dkfontembed.h"
#include "dkd/font/dkfontempty.h"
#include "dkd/font/dkfontencoding.h"
#include "dkd/font/dkfontface.h"
#include "dkd/font/dkspans.h"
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
using FontCodes = std::unordered_map<const DKDict*, Codes>;

// Goes through all that the document draws, until every code was met or nothing is left to look at.
class Search {
 public:
  Search(DKDoc* doc, FontCodes missing) : doc_(doc), missing_(std::move(missing)) {}

  int Run(VNKProgress* progress) {
    // Fields get new looks in the fonts of the form, and new text may have to be set in those of resource pages.
    spareFonts(dkDictGetDict(dkDictGetDict(doc_->catalog, DKN.AcroForm), DKN.DR));
    for (const DKRef page : dkDocGetResourcePages(doc_))
      spareFonts(dkDictGetDict(dkDocGetObj(doc_, page).asDict(), DKN.Resources));
    const auto lookAt = [&](DKPage* page, int) {
      if (missing_.empty() || !leadsToMissing(page)) return 0;
      look(dkPageGetContent(page)->root);
      const DKArray* annots = dkDictGetArray(page->dict, DKN.Annots);
      for (std::uint32_t k = 0; k < dkArrayGetCount(annots); ++k)
        lookInto(dkDictGet(dkArrayGet(annots, k).asDict(), DKN.AP), 0);
      return 0;
    };
    return dkDocForEachPage(doc_, dkDocGetAllPages(doc_), progress, lookAt, 0);
  }

  /// What nothing shows.
  const FontCodes& missing() const { return missing_; }
  /// All that is shown in one of these fonts.
  const Codes& GetUsed(const DKDict* font) { return used_[font]; }

 private:
  void spareFonts(const DKDict* resources) {
    const DKDict* fonts = dkDictGetDict(resources, DKN.Font);
    for (std::uint32_t i = 0; fonts && i < fonts->count; ++i) {
      missing_.erase(dkDictGetDict(fonts, fonts->entries[i].key));
    }
  }

  // Most pages have other fonts, and needn't be read.
  bool leadsToMissing(const DKPage* page) {
    bool found = leadsToMissing(page->resources, 0);
    const DKArray* annots = dkDictGetArray(page->dict, DKN.Annots);
    for (std::uint32_t i = 0; i < dkArrayGetCount(annots); ++i)
      found |= leadsToMissing(dkDictGetDict(dkArrayGet(annots, i).asDict(), DKN.AP), 0);
    return found;
  }
  // Resources, what they name, and that one's resources.
  bool leadsToMissing(const DKDict* dict, int depth) {
    constexpr int kDeepest = 20;
    if (!dict || depth > kDeepest) return false;
    if (missing_.contains(dict)) return true;
    const auto [place, fresh] = leads_.try_emplace(dict, false);
    if (!fresh) return place->second;
    bool found = false;
    for (std::uint32_t i = 0; i < dict->count && !found; ++i) {
      const DKName key = dict->entries[i].key;
      if (key == DKN.Parent || key == DKN.P || key == DKN.Properties || key == DKN.FontDescriptor) continue;
      const DKObj value = dkDictGet(dict, key);
      found = leadsToMissing(value.asDict(), depth + 1) ||
              leadsToMissing(dkArrayGet(value.asArray(), 0).asDict(), depth + 1);  // a graphics state names its font so
    }
    return leads_[dict] = found;
  }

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
    const auto found = missing_.find(text->font->dict());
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
  FontCodes missing_, used_;
  std::unordered_set<const DKStream*> seen_;
  std::unordered_map<const DKDict*, bool> leads_;
  const DKGState* lastState_ = nullptr;
};

// ---- Fonts that have parts in common

// All fonts, also those that stand within the resources of something.
std::vector<DKDict*> findFonts(DKDoc* doc) {
  std::vector<DKDict*> fonts;
  dkDocForEachContainer(doc, [&fonts](const DKObj& container) {
    DKDict* dict = container.asDict();
    const DKName subtype = dkDictGetName(dict, DKN.Subtype);
    const bool font = dkDictGet(dict, DKN.Type).isName(DKN.Font) || dkDictFind(dict, DKN.FontDescriptor) ||
                      dkDictFind(dict, DKN.DescendantFonts) || dkDictFind(dict, DKN.ToUnicode);
    if (font && subtype != DKN.CIDFontType0 && subtype != DKN.CIDFontType2) fonts.push_back(dict);
  });
  return fonts;
}

// A font and what tells of its letters; nullptr for what it doesn't have. The descendant of one can stand for it.
std::vector<const DKDict*> partsOf(const DKDict* font) {
  const DKDict* descendant = dkFontGetDescendant(font);
  const DKDict* owner = descendant ? descendant : font;
  const auto streamOf = [](const DKDict* dict, DKName key) -> const DKDict* {
    const DKStream* stream = dkDictGet(dict, key).asStream();
    return stream ? stream->dict : nullptr;
  };
  std::vector<const DKDict*> parts = {font, descendant, streamOf(font, DKN.ToUnicode),
                                      streamOf(owner, DKN.CIDToGIDMap)};
  for (const DKStream* program : dkFontGetPrograms(dkDictGetDict(owner, DKN.FontDescriptor)))
    parts.push_back(program->dict);
  return parts;
}

// What a part says of one font's letters, it says for all that have it. So each loses those that it doesn't show.
FontCodes addSharing(DKDoc* doc, const std::vector<DKDict*>& fonts, const std::map<DKRef, Codes>& redacted) {
  FontCodes byPart, all;
  const auto add = [](Codes& codes, const Codes& more) { codes.insert(more.begin(), more.end()); };
  for (const auto& [ref, codes] : redacted) {
    for (const DKDict* part : partsOf(dkDocGetObj(doc, ref).asDict())) add(byPart[part], codes);
  }
  byPart.erase(nullptr);
  for (const DKDict* font : fonts) {
    for (const DKDict* part : partsOf(font)) {
      const auto found = byPart.find(part);
      if (found != byPart.end()) add(all[font], found->second);
    }
  }
  return all;
}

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
  Cleaner(DKDoc* doc, DKKeptObjects& kept, const std::vector<DKDict*>& fonts) : doc_(doc), kept_(kept), fonts_(fonts) {}

  /// Lists keep what is shown only: a gap among letters that the font never had would tell of those that are gone.
  void Clean(DKFont* font, const Codes& gone, const Codes& used) {
    const bool composite = font->kind() == DKFont::Kind::Composite;
    DKDict* owner = composite ? getOwnDescendant(font->dict()) : font->dict();
    DKDict* descriptor = dkDictGetDict(owner, DKN.FontDescriptor);
    if (!owner) return;
    if (font->baseFont() && !tagOf(font->baseFont()).empty())
      tags_.try_emplace(tagOf(font->baseFont()), dkFontNewSubsetTag());
    if (!composite) {
      cleanWidths(owner, used);
      cleanDifferences(owner, used);
    } else {
      cleanCidWidths(font, owner, DKN.W, 1, used);
      cleanCidWidths(font, owner, DKN.W2, 3, used);
      cleanCidMap(font, owner, gone);
    }
    cleanToUnicode(font, used);
    if (font->kind() == DKFont::Kind::Type3) cleanDrawings(font, gone);
    if (!descriptor || !font->embedded() || font->kind() == DKFont::Kind::Type3) return;
    kept_.Keep(descriptor);
    dkDictRemove(descriptor, DKN.CharSet);  // lists of what the subset has; no reader needs them
    dkDictRemove(descriptor, DKN.CIDSet);
    for (DKStream* program : dkFontGetPrograms(descriptor)) programs_[program].push_back({font, gone, used});
  }

  /// Programs that make subsets take the tags of their names from the letters that they have.
  void RenameSubsets() {
    if (tags_.empty()) return;
    dkDocForEachContainer(doc_, [this](const DKObj& container) {
      DKDict* dict = container.asDict();
      for (const DKName key : {DKN.BaseFont, DKN.FontName}) {
        const DKName name = dkDictGetName(dict, key);
        const auto found = name ? tags_.find(tagOf(name)) : tags_.end();
        if (found == tags_.end()) continue;
        kept_.Keep(dict);
        dkDictPut(dict, key, DKObj(dkNameCreate(found->second + std::string(stripSubsetTag(name->view())))));
      }
    });
  }

  /// Several fonts can share a program: a glyph goes when none of them needs it.
  void CleanPrograms() {
    std::unordered_map<const DKStream*, std::vector<DKFont*>> users = findUsers();
    for (const auto& [stream, parts] : programs_) {
      std::set<unsigned> glyphs;
      for (const auto& [font, gone, used] : parts) {
        for (const std::uint32_t code : gone) glyphs.insert(glyphOf(font, code));
      }
      glyphs.erase(0);  // stands for all that the font lacks
      // Fonts that grow are drawn with all that is installed; here only what the file has counts.
      DKStreamData data;
      if (dkStreamDecode(stream, data) != 0) continue;
      const std::shared_ptr<DKFontFace> own =
          dkFontIsFromFile(parts[0].font) ? DKFontFace::FromMemory(data.bytes, 0) : nullptr;
      DKFontFace& face = own ? *own : *parts[0].font->face();
      // Among the names and widths of glyphs that were empty before, those that are missing now would stand out.
      for (unsigned glyph = 1; glyph < face.glyphCount(); ++glyph) {
        if (!face.HasInk(glyph)) glyphs.insert(glyph);
      }
      for (DKFont* font : users[stream]) {
        const auto part = std::find_if(parts.begin(), parts.end(), [&](const auto& each) { return each.font == font; });
        dkFontForEachCode(font, [&](const DKFontCode& code) {
          // Raised marks have no text of their own.
          const bool used = part != parts.end() && part->used.contains(code.code);
          const bool left = part == parts.end() || !part->gone.contains(code.code);
          if (!glyphs.empty() && (used || (left && isGiven(font, code))))
            glyphs.erase(font->Glyph(code.code, code.length).glyph);
        });
      }
      const bool any = std::any_of(glyphs.begin(), glyphs.end(), [&](unsigned glyph) { return face.HasInk(glyph); });
      if (!any) continue;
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
    for (DKDict* dict : fonts_) {
      const DKDict* descendant = dkFontGetDescendant(dict);
      const DKDict* descriptor = dkDictGetDict(descendant ? descendant : dict, DKN.FontDescriptor);
      for (DKStream* program : dkFontGetPrograms(descriptor)) {
        if (programs_.contains(program)) users[program].push_back(dkDocGetFont(doc_, DKObj(dict)));
      }
    }
    return users;
  }

  // Other fonts can have the same lists, and still need what this one loses: it gets its own.
  void putOwn(DKDict* dict, DKName key, const DKObj& value) {
    kept_.Keep(dict);
    dkDictPut(dict, key, value);
  }
  void putOwnStream(DKDict* dict, DKName key, std::string_view content) {
    putOwn(dict, key, DKObj::Ref(kept_.Add(doc_, DKObj(dkStreamCreate(doc_, doc_->pool, nullptr, content)))));
  }
  DKDict* getOwnDescendant(DKDict* font) {
    const DKDict* shared = dkFontGetDescendant(font);
    if (!shared) return nullptr;
    DKDict* own = dkDictCopy(doc_, doc_->pool, shared);
    DKArray* list = dkArrayCreate(doc_, doc_->pool);
    dkArrayAppend(list, DKObj::Ref(kept_.Add(doc_, DKObj(own))));
    putOwn(font, DKN.DescendantFonts, DKObj(list));
    return own;
  }

  void cleanWidths(DKDict* font, const Codes& used) {
    const DKArray* shared = dkDictGetArray(font, DKN.Widths);
    if (!shared) return;
    DKArray* widths = dkArrayCreate(doc_, doc_->pool, shared->count);
    for (const DKObj& width : *shared) dkArrayAppend(widths, width);
    const std::int64_t first = dkDictGetInt(font, DKN.FirstChar);
    for (std::uint32_t i = 0; i < widths->count; ++i) {
      if (!used.contains(static_cast<std::uint32_t>(first + i))) widths->items[i] = DKObj(0);
    }
    // Where the list begins and ends would tell the letter at its edge.
    std::uint32_t zeros = 0;
    while (widths->count > 1 && dkArrayGet(widths, widths->count - 1).asReal() == 0) --widths->count;
    while (zeros + 1 < widths->count && dkArrayGet(widths, zeros).asReal() == 0) ++zeros;
    kept_.Keep(font);
    for (std::uint32_t i = 0; i < zeros; ++i) dkArrayDelete(widths, 0);
    dkDictPut(font, DKN.Widths, DKObj(widths));
    dkDictPut(font, DKN.FirstChar, DKObj(first + zeros));
    dkDictPut(font, DKN.LastChar, DKObj(first + zeros + widths->count - 1));
  }

  void cleanDifferences(DKDict* font, const Codes& used) {
    DKDict* encoding = dkDictGetDict(font, DKN.Encoding);
    if (!dkDictGetArray(encoding, DKN.Differences)) return;
    std::map<std::uint32_t, DKName> names = dkFontReadDifferences(encoding);
    std::erase_if(names, [&used](const auto& each) { return !used.contains(each.first); });
    encoding = dkDictCopy(doc_, doc_->pool, encoding);
    dkDictPut(encoding, DKN.Differences, DKObj(dkFontMakeDifferences(doc_, names)));
    putOwn(font, DKN.Encoding, DKObj(encoding));
  }

  // The widths of letters, or with `size` 3 what they need in lines from top to bottom.
  void cleanCidWidths(const DKFont* font, DKDict* descendant, DKName key, std::uint32_t size, const Codes& used) {
    const DKArray* shared = dkDictGetArray(descendant, key);
    if (!shared) return;
    DKSpans spans;
    std::vector<std::pair<const DKArray*, std::size_t>> values;  // where each begins
    dkFontForEachCidWidth(shared, size, [&](auto first, auto last, const DKArray* from, std::size_t at) {
      spans.all.push_back({first, last, first, static_cast<std::uint32_t>(values.size())});
      values.emplace_back(from, at);
    });
    spans.MakeDisjoint(false);
    std::map<std::uint32_t, const DKSpan*> kept;
    const auto keep = [&](std::uint32_t cid) {
      if (const DKSpan* span = spans.Find(cid)) kept.emplace(cid, span);
    };
    keep(0);  // stands for all that the font lacks
    dkFontForEachCode(font, [&](const DKFontCode& code) {
      if (used.contains(code.code)) keep(font->encoding()->Cid(code.code, code.length));
    });
    DKArray* list = dkArrayCreate(doc_, doc_->pool);
    DKArray* run = nullptr;
    std::int64_t next = -1;
    for (const auto& [cid, span] : kept) {
      if (cid != next) {
        run = dkArrayCreate(doc_, doc_->pool);
        dkArrayAppend(list, DKObj(std::int64_t{cid}));
        dkArrayAppend(list, DKObj(run));
      }
      const auto& [from, at] = values[span->value];
      for (std::uint32_t i = 0; i < size; ++i) dkArrayAppend(run, dkArrayGet(from, at + i));
      next = std::int64_t{cid} + 1;
    }
    putOwn(descendant, key, DKObj(list));
  }

  void cleanCidMap(const DKFont* font, DKDict* descendant, const Codes& gone) {
    std::string map = dkFontReadCidToGlyph(descendant);
    if (map.empty()) return;
    for (const std::uint32_t code : gone) {
      const std::size_t at = std::size_t{2} * font->encoding()->Cid(code, 2);
      if (at + 2 <= map.size()) map.replace(at, 2, 2, '\0');
    }
    putOwnStream(descendant, DKN.CIDToGIDMap, map);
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

  void cleanToUnicode(const DKFont* font, const Codes& used) {
    constexpr std::size_t kMost = 1 << 17;
    if (!dkDictGet(font->dict(), DKN.ToUnicode).asStream() || !font->toUnicode().hasTexts()) return;
    DKCodeTexts texts;
    font->toUnicode().ForEachText(kMost, [&](std::uint32_t code, const istr& text) {
      if (used.contains(code)) texts.emplace(code, text);
    });
    const std::string_view name = font->baseFont() ? stripSubsetTag(font->baseFont()->view()) : "Font";
    putOwnStream(font->dict(), DKN.ToUnicode, dkToUnicodeProgram(name, texts, lengthOf(font)));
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
  const std::vector<DKDict*>& fonts_;
  std::map<std::string, std::string> tags_;  ///< new ones by old ones
  struct Part {
    DKFont* font;
    Codes gone, used;
  };
  std::unordered_map<DKStream*, std::vector<Part>> programs_;
};

}  // namespace

DKRef dkFontGetPartRef(const DKDict* font) {
  for (const DKDict* part : partsOf(font)) {
    if (part && part->ref) return part->ref;
  }
  return 0;
}

int dkDocCleanFonts(DKDoc* doc, DKKeptObjects& kept, VNKProgress* progress) {
  const std::vector<DKFont*> grown = dkDocGetFileFonts(doc);
  if (dkDocGetRedactedCodes(doc).empty() && grown.empty()) return 0;
  const std::vector<DKDict*> fonts = findFonts(doc);
  FontCodes doubtful = addSharing(doc, fonts, dkDocGetRedactedCodes(doc));
  for (const DKFont* font : grown) {  // what was typed and deleted again
    Codes codes = dkFontGetEmbeddedCodes(font);
    codes.erase(0);
    if (!codes.empty()) doubtful[font->dict()].merge(codes);
  }
  Search search(doc, std::move(doubtful));
  if (const int error = search.Run(progress)) return error;
  Cleaner cleaner(doc, kept, fonts);
  for (DKDict* dict : fonts) {
    const auto found = search.missing().find(dict);
    if (found == search.missing().end()) continue;
    Codes gone = found->second;
    DKFont* font = dkDocGetFont(doc, DKObj(dict));
    const Codes& used = search.GetUsed(dict);
    if (std::ranges::find(grown, font) != grown.end() || addUnused(font, used, gone)) cleaner.Clean(font, gone, used);
  }
  cleaner.CleanPrograms();
  cleaner.RenameSubsets();
  return 0;
}
