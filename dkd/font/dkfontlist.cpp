#include "dkd/font/dkfontlist.h"

#include <algorithm>
#include <unordered_set>

#include "dkd/document/dkpage.h"
#include "dkd/document/dkrespages.h"
#include "dkd/font/dkfontnames.h"
#include "dkd/object/dknames.h"
#include "global/vnkprogress.h"
#include "global/vnkutils.h"

namespace {

constexpr std::size_t kMostFonts = 250;

struct FontList {
  std::vector<DKFontListEntry> entries;
  bool complete = false;
};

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
    DKName name = dkDictGetName(font, DKN.BaseFont);
    if (!name) name = dkDictGetName(font, DKN.Name);
    entries_.push_back({name ? std::string(name->view()) : "type3Font" + std::to_string(nameless_++), font, page});
    waiting_.push_back(dkDictGetDict(font, DKN.Resources));
  }

 private:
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

void sortByName(std::vector<DKFontListEntry>& entries) {
  const auto key = [](const DKFontListEntry& entry) {
    const bool last = entry.name.empty() || entry.name[0] == '.';
    return std::pair(last, dkFontNameKey(entry.name));
  };
  std::vector<std::pair<decltype(key(entries[0])), DKFontListEntry>> keyed;
  for (DKFontListEntry& entry : entries) keyed.emplace_back(key(entry), std::move(entry));
  std::stable_sort(keyed.begin(), keyed.end(), [](const auto& a, const auto& b) { return a.first < b.first; });
  for (std::size_t i = 0; i < keyed.size(); ++i) entries[i] = std::move(keyed[i].second);
}

bool recordFonts(DKDoc* doc, std::vector<DKFontListEntry>& entries, VNKProgress* progress) {
  Recorder recorder(entries);
  for (const DKRef page : dkDocGetResourcePages(doc))
    recorder.Add(dkDictGet(dkDocGetObj(doc, page).asDict(), DKN.Resources), -1);
  recorder.Add(dkDictGet(dkDictGetDict(doc->catalog, DKN.AcroForm), DKN.DR), -1);
  for (int i = 0; i < dkDocGetPageCount(doc) && entries.size() <= kMostFonts; ++i) {
    if (progress && progress->CheckCancel()) return false;
    const bool inUse = doc->pages[static_cast<std::size_t>(i)].page != nullptr;
    const DKPage* page = dkDocGetPage(doc, i);
    if (!page) continue;
    recorder.Add(DKObj(page->resources), i);
    recorder.AddAnnotations(dkDictGetArray(page->dict, DKN.Annots), i);
    if (!inUse) dkPageRelease(doc, i);
  }
  return true;
}

const DKDict* descriptorOf(const DKDict* font) {
  const DKDict* descendant = dkArrayGet(dkDictGetArray(font, DKN.DescendantFonts), 0).asDict();
  return dkDictGetDict(descendant ? descendant : font, DKN.FontDescriptor);
}

}  // namespace

const std::vector<DKFontListEntry>& dkDocGetFontList(DKDoc* doc, VNKProgress* progress) {
  FontList& list = dkDocCache<FontList>(doc);
  if (list.complete) return list.entries;
  list.entries.clear();
  list.complete = recordFonts(doc, list.entries, progress);
  sortByName(list.entries);
  return list.entries;
}

void dkDocAddToFontList(DKDoc* doc, DKDict* font) {
  FontList& list = dkDocCache<FontList>(doc);
  const auto isFont = [&](const DKFontListEntry& entry) { return entry.dict == font; };
  if (!list.complete || std::any_of(list.entries.begin(), list.entries.end(), isFont)) return;
  Recorder(list.entries).AddFont(font, -1);
  sortByName(list.entries);
}

const char* dkFontListGetTypeText(const DKFontListEntry& entry) {
  const DKDict* descriptor = descriptorOf(entry.dict);
  DKName type = dkDictGetName(entry.dict, DKN.Subtype);
  if (type == DKN.Type0) {
    type = dkDictGetName(dkArrayGet(dkDictGetArray(entry.dict, DKN.DescendantFonts), 0).asDict(), DKN.Subtype);
    return type == DKN.CIDFontType0 ? "Type 1 (CID)" : type ? "Truetype (CID)" : "Unknown font type";
  }
  if (type == DKN.Type3 || dkDictGetDict(entry.dict, DKN.CharProcs)) return "Type 3";
  if (type == DKN.TrueType || dkDictGet(descriptor, DKN.FontFile2).asStream()) return "Truetype";
  if (dkDictGetName(dkDictGetDict(descriptor, DKN.FontFile3), DKN.Subtype) == DKN.Type1C) return "Type 1 compact";
  return type == DKN.Type1 || type == dkNameCreate("MMType1") ? "Type 1" : "Unknown font type";
}

bool dkFontListEntryIsEmbedded(const DKFontListEntry& entry) {
  const DKDict* descriptor = descriptorOf(entry.dict);
  return dkDictGet(descriptor, DKN.FontFile).asStream() || dkDictGet(descriptor, DKN.FontFile2).asStream() ||
         dkDictGet(descriptor, DKN.FontFile3).asStream() || dkDictGetDict(entry.dict, DKN.CharProcs);
}

bool dkFontListEntryHasToUnicode(const DKFontListEntry& entry) {
  return dkDictGet(entry.dict, DKN.ToUnicode).asStream() != nullptr;
}
