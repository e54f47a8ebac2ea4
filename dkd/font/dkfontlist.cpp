#include "dkd/font/dkfontlist.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>
#include <unordered_set>

#include "dkd/document/dkobjectids.h"
#include "dkd/document/dkpage.h"
#include "dkd/document/dkrespages.h"
#include "dkd/font/dkfontaliases.h"
#include "dkd/font/dkfontdict.h"
#include "dkd/font/dkfontface.h"
#include "dkd/font/dkfontnames.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dktreeedit.h"
#include "global/vnkprogress.h"
#include "global/vnkutils.h"

namespace {

constexpr std::size_t kMostFonts = 250;

struct FontList {
  std::vector<DKFontListEntry> entries;
  std::unordered_map<const DKDict*, std::string> names;  ///< of fonts that are not called by the file's names
  bool complete = false;
  std::vector<DKRef> pages;    ///< whose fonts they are, with the resource pages
  std::uint64_t changes = 0;   ///< of the document, when that was last looked at
  std::vector<DKDict*> added;  ///< fonts that came by themselves, and may be on no page yet
  struct Known {
    DKRef ref;
    std::string name;  ///< in the file
    DKFontListEntry entry;
  };
  std::vector<Known> gone;  ///< fonts of other states of the document
};

const DKDict* descriptorOf(const DKDict* font) {
  const DKDict* descendant = dkFontGetDescendant(font);
  return dkDictGetDict(descendant ? descendant : font, DKN.FontDescriptor);
}

// Walks resources and all that has resources of its own. What was seen is not looked at again.
class Recorder {
 public:
  explicit Recorder(std::vector<DKFontListEntry>& entries) : entries_(entries) {}

  void Add(const DKObj& resources, int page) {
    waiting_.push_back(resources.asDict());
    while (!waiting_.empty()) {
      const DKDict* next = waiting_.back();
      waiting_.pop_back();
      if (next && seen_.insert(next).second) record(next, page);
    }
  }

  void AddAnnotations(const DKArray* annots, int page) {
    for (std::size_t i = 0; i < dkArrayGetCount(annots); ++i) {
      if (!hasLooks(annots, i)) continue;
      const DKDict* states = dkDictGetDict(dkArrayGet(annots, i).asDict(), DKN.AP);
      const DKObj normal = dkDictGet(states, DKN.N);
      if (normal.asStream()) {
        Add(dkDictGet(normal.asDict(), DKN.Resources), page);
      } else if (const DKDict* each = normal.asDict()) {
        for (const DKDictEntry& state : *each)
          Add(dkDictGet(dkDocResolve(each->doc, state.value).asDict(), DKN.Resources), page);
      }
    }
  }

  void AddFont(DKDict* font, int page) {
    if (!font || !seen_.insert(font).second) return;
    DKFontListEntry& entry = entries_.emplace_back();
    entry.name = dkFontGetNameInFile(font);
    if (entry.name.empty()) entry.name = "type3Font" + std::to_string(nameless_++);
    entry.dict = font;
    entry.page = page;
    waiting_.push_back(dkDictGetDict(font, DKN.Resources));
  }

 private:
  // Documents have thousands of links, which have none.
  static bool hasLooks(const DKArray* annots, std::size_t i) {
    const DKLookScope look(annots->doc->xref);
    return dkDictGetDict(dkArrayGet(annots, i).asDict(), DKN.AP) != nullptr;
  }

  void record(const DKDict* resources, int page) {
    const auto each = [](const DKDict* dict, const auto& take) {
      for (std::uint32_t i = 0; dict && i < dict->count; ++i) take(dkDocResolve(dict->doc, dict->entries[i].value));
    };
    each(dkDictGetDict(resources, DKN.Font), [&](const DKObj& font) { AddFont(font.asDict(), page); });
    for (const DKName kind : {DKN.XObject, DKN.Pattern}) {
      each(dkDictGetDict(resources, kind),
           [&](const DKObj& content) { waiting_.push_back(dkDictGetDict(content.asDict(), DKN.Resources)); });
    }
    each(dkDictGetDict(resources, DKN.ExtGState),
         [&](const DKObj& state) { AddFont(dkArrayGet(dkDictGetArray(state.asDict(), DKN.Font), 0).asDict(), page); });
  }

  std::vector<DKFontListEntry>& entries_;
  std::vector<const DKDict*> waiting_;
  std::unordered_set<const DKDict*> seen_;
  int nameless_ = 0;
};

// By name, those without one and hidden ones last.
void sortByName(std::vector<DKFontListEntry>& entries) {
  for (DKFontListEntry& entry : entries) {
    if (entry.nameKey.empty()) entry.nameKey = dkFontNameKey(entry.name);
    if (entry.familyKey.empty()) entry.familyKey = dkFontFamilyKey(entry.name);
  }
  const auto isLast = [](const DKFontListEntry& entry) { return entry.name.empty() || entry.name[0] == '.'; };
  std::stable_sort(entries.begin(), entries.end(), [&](const DKFontListEntry& a, const DKFontListEntry& b) {
    return isLast(a) != isLast(b) ? isLast(b) : a.nameKey < b.nameKey;
  });
}

// What the font draws with: its program, or the glyphs of a Type 3 font; nullptr when it is not embedded.
const void* programOf(const DKDict* font) {
  const std::vector<DKStream*> programs = dkFontGetPrograms(descriptorOf(font));
  return programs.empty() ? static_cast<const void*>(dkDictGetDict(font, DKN.CharProcs)) : programs[0];
}

// A subset tag that a font has in every session, as long as the file stays the same.
std::string tagOf(const DKDict* font, std::uint64_t attempt) {
  std::uint64_t number = (font->ref ^ attempt << 40) * 0x9E3779B97F4A7C15u;
  std::string tag;
  for (int i = 0; i < 6; ++i, number /= 26) tag += static_cast<char>('A' + (number >> 20) % 26);
  return tag + '+';
}

// Names lead to fonts in menus and in exported texts, so different fonts need different ones.
void makeNamesUnique(FontList& list) {
  std::unordered_map<std::string, const void*> taken;
  for (DKFontListEntry& entry : list.entries) {
    const void* program = programOf(entry.dict);
    auto [place, fresh] = taken.try_emplace(entry.name, program);
    fresh |= place->second == program;
    const std::string base(entry.name.substr(entry.name.find('+') + 1));
    for (std::uint64_t attempt = 0; !fresh; ++attempt) {
      entry.name = tagOf(entry.dict, attempt) + base;
      fresh = taken.try_emplace(entry.name, program).second;
    }
    if (entry.name != dkFontGetNameInFile(entry.dict)) list.names[entry.dict] = entry.name;
  }
}

bool recordFonts(DKDoc* doc, std::vector<DKFontListEntry>& entries, VNKProgress* progress) {
  Recorder recorder(entries);
  for (const DKRef page : dkDocGetResourcePages(doc))
    recorder.Add(dkDictGet(dkDocGetObj(doc, page).asDict(), DKN.Resources), -1);
  recorder.Add(dkDictGet(dkDictGetDict(doc->catalog, DKN.AcroForm), DKN.DR), -1);
  const auto record = [&](const DKPage* page, int i) {
    if (entries.size() > kMostFonts) return 0;
    recorder.Add(DKObj(page->resources), i);
    recorder.AddAnnotations(dkDictGetArray(page->dict, DKN.Annots), i);
    return 0;
  };
  return dkDocForEachPage(doc, dkDocGetAllPages(doc), progress, record, 0) == 0;
}

// New fonts in old pages are reported by whoever brings them, so only other pages make another list.
bool holds(DKDoc* doc, FontList& list) {
  if (list.complete && list.changes == doc->changes) return true;
  std::vector<DKRef> pages = dkDocGetResourcePages(doc);
  for (const DKPageSlot& slot : doc->pages) pages.push_back(slot.ref);
  list.changes = doc->changes;
  const bool same = pages == list.pages;
  list.pages = std::move(pages);
  return list.complete && same;
}

}  // namespace

const std::vector<DKFontListEntry>& dkDocGetFontList(DKDoc* doc, VNKProgress* progress) {
  FontList& list = dkDocCache<FontList>(doc);
  if (holds(doc, list)) return list.entries;
  list.entries.clear();
  list.names.clear();
  list.complete = recordFonts(doc, list.entries, progress);
  for (DKDict* font : list.added) {
    const auto isFont = [&](const DKFontListEntry& entry) { return entry.dict == font; };
    if (std::none_of(list.entries.begin(), list.entries.end(), isFont)) Recorder(list.entries).AddFont(font, -1);
  }
  sortByName(list.entries);
  makeNamesUnique(list);
  return list.entries;
}

void dkDocAddToFontList(DKDoc* doc, DKDict* font) {
  FontList& list = dkDocCache<FontList>(doc);
  const auto isFont = [&](const DKFontListEntry& entry) { return entry.dict == font; };
  if (std::any_of(list.entries.begin(), list.entries.end(), isFont)) return;
  if (std::find(list.added.begin(), list.added.end(), font) == list.added.end()) list.added.push_back(font);
  if (!list.complete) return;
  Recorder(list.entries).AddFont(font, -1);
  sortByName(list.entries);
  makeNamesUnique(list);
}

void dkDocPassFontList(DKDoc* from, DKDoc* to) {
  const FontList& old = dkDocCache<FontList>(from);
  const auto isDirect = [](const DKFontListEntry& entry) { return !entry.dict->ref; };
  if (!old.complete || std::ranges::any_of(old.entries, isDirect)) return;
  std::vector<FontList::Known> known = old.gone;
  for (const DKFontListEntry& entry : old.entries)
    known.push_back({entry.dict->ref, dkFontGetNameInFile(entry.dict), entry});
  FontList& list = dkDocCache<FontList>(to);
  for (FontList::Known& font : known) {
    font.entry.dict = dkDocGetObj(to, font.ref).asDict();
    const bool isThere = font.entry.dict && dkFontGetNameInFile(font.entry.dict) == font.name;
    // A font that went with an Undo may have come again, as the same object.
    const auto isFont = [&](const DKFontListEntry& entry) { return entry.dict == font.entry.dict; };
    if (!isThere)
      list.gone.push_back(std::move(font));
    else if (std::ranges::none_of(list.entries, isFont))
      list.entries.push_back(std::move(font.entry));
  }
  list.pages = old.pages;
  list.changes = ~std::uint64_t{0};  // whether they are still the same is seen then
  list.complete = true;
  sortByName(list.entries);
  makeNamesUnique(list);
}

std::string dkFontGetName(const DKFont* font) {
  const auto& names = dkDocCache<FontList>(font->doc()).names;
  const auto found = names.find(font->dict());
  return found != names.end() ? found->second : dkFontGetNameInFile(font->dict());
}

// ---- Fonts of page objects

namespace {

template <class Visual, class Each>
void forEachText(Visual* first, bool forms, const Each& each) {
  constexpr bool kConst = std::is_const_v<Visual>;
  for (Visual* at = first; at; at = at->next) {
    if (at->kind == DKVisualKind::Text) each(static_cast<std::conditional_t<kConst, const DKText, DKText>*>(at));
    if (at->kind != DKVisualKind::Group) continue;
    auto* group = static_cast<std::conditional_t<kConst, const DKGroup, DKGroup>*>(at);
    if (forms || group->type != DKGroup::Type::Form) forEachText<Visual>(group->first, forms, each);
  }
}

template <class Each>
void forEachCode(const DKText* text, const Each& each) {
  for (std::uint32_t i = 0; i < text->pieceCount; ++i) {
    const std::string_view bytes(text->pieces[i].bytes, text->pieces[i].length);
    for (std::size_t at = 0; at < bytes.size();) each(text->font->Next(bytes, at));
  }
}

// ---- Fonts that show the same

bool sameOutlines(const DKFontGlyph& a, const DKFontGlyph& b) {
  if (!a.face || !b.face) return a.face == b.face;
  if (a.face == b.face) return a.glyph == b.glyph;
  const DKGlyphOutline &one = a.face->Outline(a.glyph), &other = b.face->Outline(b.glyph);
  return one.ops == other.ops && std::equal(one.points.begin(), one.points.end(), other.points.begin(),
                                            other.points.end(), [](const Point& p, const Point& q) {
                                              return std::fabs(p.x - q.x) < 0.002 && std::fabs(p.y - q.y) < 0.002;
                                            });
}

// Subsets of one font have other codes for its glyphs, and many programs give different fonts one name.
bool showsTheSame(DKFont* font, DKFont* other, const std::vector<DKFontCharUse>& uses) {
  if (DKObjMatcher(other->doc()).IsSame(DKObj(font->dict()), DKObj(other->dict()))) return true;
  if (font->kind() != other->kind() || font->kind() == DKFont::Kind::Type3 || font->vertical() != other->vertical() ||
      font->embedded() != other->embedded())
    return false;
  return std::all_of(uses.begin(), uses.end(), [&](const DKFontCharUse& use) {
    const auto [code, length] = use.code;
    std::string bytes;
    dkFontAppendCode(bytes, use.code);
    std::size_t at = 0, otherAt = 0;
    const DKFontChar one = font->Next(bytes, at), two = other->Next(bytes, otherAt);
    return one.code == two.code && one.length == two.length && std::fabs(one.width - two.width) < 0.001 &&
           font->Unicode(code, length) == other->Unicode(code, length) && font->CanShow(code, length) &&
           sameOutlines(font->Glyph(code, length), other->Glyph(code, length));
  });
}

// The document's own font that shows the same; the font itself when there is none.
DKFont* findOwn(DKDoc* doc, DKFont* font, const std::vector<DKFontCharUse>& uses) {
  const std::vector<DKFontListEntry>& fonts = dkDocGetFontList(doc);
  const auto isFont = [&](const DKFontListEntry& entry) { return entry.dict == font->dict(); };
  if (std::any_of(fonts.begin(), fonts.end(), isFont)) return font;
  const std::string name = dkFontGetNameInFile(font->dict());
  for (const DKFontListEntry& entry : fonts) {
    if (stripSubsetTag(dkFontGetNameInFile(entry.dict)) != stripSubsetTag(name)) continue;
    DKFont* own = dkDocGetFont(doc, DKObj(entry.dict));
    if (showsTheSame(own, font, uses)) return own;
  }
  return font;
}

}  // namespace

void dkFontListEntryAddChars(DKFontListEntry& entry, const DKText* text) {
  std::unordered_set<std::uint64_t> known;
  const auto key = [](std::uint32_t code, int length) { return static_cast<std::uint64_t>(length) << 32 | code; };
  for (const DKFontCharUse& use : entry.charUses) known.insert(key(use.code.code, use.code.length));
  forEachCode(text, [&](const DKFontChar& c) {
    if (known.insert(key(c.code, c.length)).second) entry.charUses.push_back({{c.code, c.length}, text->font});
  });
}

std::vector<DKFontListEntry> dkFontListRecordVisualFonts(const DKVisual* first) {
  std::vector<DKFontListEntry> entries;
  std::unordered_map<const DKFont*, std::size_t> places;
  forEachText(first, true, [&](const DKText* text) {
    const auto [place, fresh] = places.try_emplace(text->font, entries.size());
    if (fresh) {
      DKFontListEntry& entry = entries.emplace_back();
      entry.name = dkFontGetName(text->font);
      entry.dict = text->font->dict();
    }
    dkFontListEntryAddChars(entries[place->second], text);
  });
  sortByName(entries);
  return entries;
}

void dkDocAddVisualFonts(DKPage* page, const DKVisual* first) {
  for (const DKFontListEntry& entry : dkFontListRecordVisualFonts(first)) dkDocAddToFontList(page->doc, entry.dict);
}

void dkPageRebindFonts(DKPage* page, DKVisual* first) {
  std::unordered_map<const DKDict*, DKFont*> own;
  for (const DKFontListEntry& entry : dkFontListRecordVisualFonts(first))
    own[entry.dict] = findOwn(page->doc, dkDocGetFont(page->doc, DKObj(entry.dict)), entry.charUses);
  forEachText(first, false, [&](DKText* text) {
    DKFont* font = own[text->font->dict()];
    if (font == text->font) return;
    text->font = font;
    text->fontObject = font->dict()->ref ? DKObj::Ref(font->dict()->ref) : DKObj(font->dict());
    dkVisSetChanged(page, text);
  });
}

// ---- What a font is

const char* dkFontListGetTypeText(const DKFontListEntry& entry) {
  const DKDict* descriptor = descriptorOf(entry.dict);
  DKName type = dkDictGetName(entry.dict, DKN.Subtype);
  if (type == DKN.Type0) {
    type = dkDictGetName(dkFontGetDescendant(entry.dict), DKN.Subtype);
    return type == DKN.CIDFontType0 ? "Type 1 (CID)" : type ? "Truetype (CID)" : "Unknown font type";
  }
  if (type == DKN.Type3 || dkDictGetDict(entry.dict, DKN.CharProcs)) return "Type 3";
  if (type == DKN.TrueType || dkDictGet(descriptor, DKN.FontFile2).asStream()) return "Truetype";
  if (dkDictGetName(dkDictGetDict(descriptor, DKN.FontFile3), DKN.Subtype) == DKN.Type1C) return "Type 1 compact";
  return type == DKN.Type1 || type == dkNameCreate("MMType1") ? "Type 1" : "Unknown font type";
}

bool dkFontListEntryIsEmbedded(const DKFontListEntry& entry) {
  return programOf(entry.dict) != nullptr;
}

bool dkFontListEntryHasToUnicode(const DKFontListEntry& entry) {
  return dkDictGet(entry.dict, DKN.ToUnicode).asStream() != nullptr;
}
