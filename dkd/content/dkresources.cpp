#include "dkd/content/dkresources.h"

#include <algorithm>
#include <deque>
#include <unordered_set>
#include <vector>

#include "dkd/document/dkdoc.h"
#include "dkd/file/dkscan.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "global/vnkerror.h"

namespace {

// A Type that is misspelled does no harm, but one that names something else does.
bool belongsElsewhere(const DKObj& value, DKName category) {
  const DKName type = value.type == DKType::Dict ? dkDictGetName(value.dict, DKN.Type) : nullptr;
  const DKName others[] = {DKN.Font, DKN.FontDescriptor, DKN.ExtGState, DKN.XObject, DKN.Page, DKN.Annot};
  return type && type != category && std::find(std::begin(others), std::end(others), type) != std::end(others);
}

// What an entry of resources draws that may have resources itself: a form, a tiling pattern, the glyphs of a font or
// the form of a soft mask.
struct Drawing {
  DKDict* owner = nullptr;  ///< has the resources
  std::vector<const DKStream*> contents;
};

Drawing drawingOf(DKDoc* doc, DKName category, const DKObj& entry) {
  Drawing drawing;
  DKObj value = dkDocResolve(doc, entry);
  if (category == DKN.Font) {
    const DKDict* glyphs = dkDictGetDict(value.asDict(), DKN.CharProcs);
    for (std::uint32_t i = 0; glyphs && i < glyphs->count; ++i) {
      if (const DKStream* glyph = dkDocResolve(doc, glyphs->entries[i].value).asStream())
        drawing.contents.push_back(glyph);
    }
  } else {
    if (category == DKN.ExtGState) value = dkDictGet(dkDictGetDict(value.asDict(), DKN.SMask), DKN.G);
    const DKStream* content = value.asStream();
    if (content && (category == DKN.Pattern || dkDictGet(content->dict, DKN.Subtype).isName(DKN.Form)))
      drawing.contents.push_back(content);
  }
  if (!drawing.contents.empty()) drawing.owner = value.asDict();
  return drawing;
}

// All names in some content, more than once where they are met more than once.
template <class Take>
void forEachName(DKDoc* doc, const DKStream* content, const Take& take) {
  DKStreamData data;
  const VNKErrorGuard guard;
  if (dkStreamDecode(content, data) != 0) return;
  VNKChain pool;
  DKScanner scanner(data.bytes);
  scanner.SetTarget(doc, pool);
  std::string_view word;
  DKObj token;
  while (scanner.SkipSpace()) {
    if (scanner.Keyword(word)) continue;
    if (!scanner.Value(token, false)) break;
    if (token.type == DKType::Name) take(token.name);
  }
}

// Takes over what `from` has under a name, in any category, unless `resources` have it there themselves.
template <class Taken>
void takeOver(DKDict* resources, const DKDict* from, DKName name, const Taken& taken) {
  for (const DKDictEntry& category : *from) {
    const DKObj* found = dkDictFind(dkDictGetDict(from, category.key), name);
    if (!found || dkDictFind(dkDictGetDict(resources, category.key), name)) continue;
    dkDictPut(dkDictMakeDict(resources, category.key), name, *found);
    taken(category.key, *found);
  }
}

// Follows the names in content that has no resources of its own: what they stand for may name more.
class Completion {
 public:
  Completion(DKDoc* doc, DKDict* resources, const DKDict* old) : doc_(doc), resources_(resources), old_(old) {}

  void Run() {
    for (const DKDictEntry& category : *resources_) {
      const DKDict* entries = dkDictGetDict(resources_, category.key);
      if (!entries) continue;
      for (const DKDictEntry& entry : *entries) Add(category.key, entry.value);
    }
    while (!open_.empty()) {
      const DKStream* content = open_.back();
      open_.pop_back();
      forEachName(doc_, content, [&](DKName name) {
        if (!names_.insert(name).second) return;
        takeOver(resources_, old_, name, [&](DKName category, const DKObj& entry) { Add(category, entry); });
      });
    }
  }

 private:
  void Add(DKName category, const DKObj& entry) {
    const Drawing drawing = drawingOf(doc_, category, entry);
    if (!drawing.owner || dkDictGetDict(drawing.owner, DKN.Resources)) return;
    for (const DKStream* content : drawing.contents) {
      if (seen_.insert(content).second) open_.push_back(content);
    }
  }

  DKDoc* doc_;
  DKDict* resources_;
  const DKDict* old_;
  std::vector<const DKStream*> open_;
  std::unordered_set<const DKStream*> seen_;
  std::unordered_set<DKName> names_;
};

// Resources and those around them.
struct Scope {
  DKDict* resources;
  const Scope* outer;
};

}  // namespace

void dkPageCheckResources(DKDict* page) {
  DKDict* resources = dkDictGetDict(page, DKN.Resources);
  for (const DKName category : {DKN.ExtGState, DKN.Font, DKN.XObject, DKN.ColorSpace}) {
    DKDict* entries = dkDictGetDict(resources, category);
    // Damaged files name dictionaries of other kinds here, the catalogue among them.
    if (!entries || dkDictGetName(entries, DKN.Type)) continue;
    std::vector<DKName> useless;
    for (const DKDictEntry& entry : *entries) {
      const DKObj value = dkDictGet(entries, entry.key);
      const bool right = category == DKN.ColorSpace ? !value.isNull()
                         : category == DKN.XObject  ? value.type == DKType::Stream
                                                    : value.type == DKType::Dict;
      if (!right || belongsElsewhere(value, category)) useless.push_back(entry.key);
    }
    for (const DKName key : useless) dkDictRemove(entries, key);
  }
}

void dkResDictComplete(DKDoc* doc, DKDict* resources, const DKDict* old) {
  Completion(doc, resources, old).Run();
}

void dkResDictDetach(DKDoc* doc, DKDict* resources) {
  std::deque<Scope> scopes{{resources, nullptr}};  // whose elements stay in their places
  std::unordered_set<const DKDict*> seen;
  const auto detach = [&](const Drawing& drawing, const Scope* around) {
    if (!drawing.owner || !seen.insert(drawing.owner).second) return;
    DKDict* own = dkDictGetDict(drawing.owner, DKN.Resources);
    const bool fresh = !own;
    if (fresh) own = dkDictCreate(doc, doc->pool);
    for (const DKStream* content : drawing.contents) {
      forEachName(doc, content, [&](DKName name) {
        for (const Scope* each = around; each; each = each->outer)
          takeOver(own, each->resources, name, [](DKName, const DKObj&) {});
      });
    }
    if (fresh && own->count) dkDictPut(drawing.owner, DKN.Resources, DKObj(own));
    scopes.push_back({own, around});
  };
  for (std::size_t i = 0; i < scopes.size(); ++i) {
    const Scope* scope = &scopes[i];
    for (const DKDictEntry& category : *scope->resources) {
      const DKDict* entries = dkDictGetDict(scope->resources, category.key);
      for (std::uint32_t k = 0; entries && k < entries->count; ++k)
        detach(drawingOf(doc, category.key, entries->entries[k].value), scope);
    }
  }
}
