#include "dkd/content/dkresources.h"

#include <algorithm>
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
      const DKStream* stream = open_.back();
      open_.pop_back();
      Read(stream);
    }
  }

 private:
  // Notes the content that an entry may draw.
  void Add(DKName category, const DKObj& entry) {
    if (category != DKN.XObject && category != DKN.Pattern && category != DKN.Font) return;
    const DKObj value = dkDocResolve(doc_, entry);
    const DKDict* dict = value.asDict();
    if (!dict || dkDictGetDict(dict, DKN.Resources)) return;
    if (const DKDict* glyphs = category == DKN.Font ? dkDictGetDict(dict, DKN.CharProcs) : nullptr) {
      for (const DKDictEntry& glyph : *glyphs) Add(dkDocResolve(doc_, glyph.value).asStream());
    } else if (category == DKN.Pattern || dkDictGet(dict, DKN.Subtype).isName(DKN.Form)) {
      Add(value.asStream());
    }
  }
  void Add(const DKStream* content) {
    if (content && seen_.insert(content).second) open_.push_back(content);
  }

  void Read(const DKStream* content) {
    DKStreamData data;
    const VNKErrorGuard guard;
    if (dkStreamDecode(content, data) != 0) return;
    VNKChain pool;
    DKScanner scanner(data.bytes);
    scanner.SetTarget(doc_, pool);
    std::string_view word;
    DKObj token;
    while (scanner.SkipSpace()) {
      if (scanner.Keyword(word)) continue;
      if (!scanner.Value(token, false)) break;
      if (token.type == DKType::Name && names_.insert(token.name).second) Keep(token.name);
    }
  }

  void Keep(DKName name) {
    for (const DKDictEntry& category : *old_) {
      const DKObj* found = dkDictFind(dkDictGetDict(old_, category.key), name);
      if (!found || dkDictFind(dkDictGetDict(resources_, category.key), name)) continue;
      dkDictPut(dkDictMakeDict(resources_, category.key), name, *found);
      Add(category.key, *found);
    }
  }

  DKDoc* doc_;
  DKDict* resources_;
  const DKDict* old_;
  std::vector<const DKStream*> open_;
  std::unordered_set<const DKStream*> seen_;
  std::unordered_set<DKName> names_;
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
