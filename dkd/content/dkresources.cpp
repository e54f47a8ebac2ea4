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

// Finds all names in the content of streams that have no resources.
class NamesInContent {
 public:
  explicit NamesInContent(DKDoc* doc) : doc_(doc) {}

  bool Has(DKName name) const { return names_.count(name) != 0; }

  void Look(const DKDict* resources) {
    for (const DKName category : {DKN.XObject, DKN.Pattern}) {
      const DKDict* entries = dkDictGetDict(resources, category);
      if (!entries) continue;
      for (const DKDictEntry& entry : *entries) LookIn(dkDocResolve(doc_, entry.value), category);
    }
    const DKDict* fonts = dkDictGetDict(resources, DKN.Font);
    if (!fonts) return;
    for (const DKDictEntry& entry : *fonts) {
      const DKDict* font = dkDocResolve(doc_, entry.value).asDict();
      const DKDict* glyphs = dkDictGetDict(font, DKN.CharProcs);
      if (!glyphs || dkDictGetDict(font, DKN.Resources)) continue;
      for (const DKDictEntry& glyph : *glyphs) LookIn(dkDocResolve(doc_, glyph.value), DKN.Font);
    }
  }

 private:
  void LookIn(const DKObj& value, DKName category) {
    const DKStream* stream = value.asStream();
    if (!stream || dkDictGetDict(stream->dict, DKN.Resources) || !seen_.insert(stream).second) return;
    if (category == DKN.XObject && !dkDictGet(stream->dict, DKN.Subtype).isName(DKN.Form)) return;
    DKStreamData data;
    const VNKErrorGuard guard;
    if (dkStreamDecode(stream, data) != 0) return;
    VNKChain pool;
    DKScanner scanner(data.bytes);
    scanner.SetTarget(doc_, pool);
    std::string_view word;
    DKObj token;
    while (scanner.SkipSpace()) {
      if (scanner.Keyword(word)) continue;
      if (!scanner.Value(token, false)) break;
      if (token.type == DKType::Name) names_.insert(token.name);
    }
  }

  DKDoc* doc_;
  std::unordered_set<DKName> names_;
  std::unordered_set<const DKStream*> seen_;
};

}  // namespace

void dkPageCheckResources(DKDict* page) {
  DKDict* resources = dkDictGetDict(page, DKN.Resources);
  for (const DKName category : {DKN.ExtGState, DKN.Font, DKN.XObject, DKN.ColorSpace}) {
    DKDict* entries = dkDictGetDict(resources, category);
    if (!entries) continue;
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
  NamesInContent names(doc);
  // What comes over may name more.
  for (bool more = true; more;) {
    more = false;
    names.Look(resources);
    for (const DKDictEntry& category : *old) {
      const DKDict* entries = dkDictGetDict(old, category.key);
      if (!entries) continue;
      for (const DKDictEntry& entry : *entries) {
        if (!names.Has(entry.key) || dkDictFind(dkDictGetDict(resources, category.key), entry.key)) continue;
        dkDictPut(dkDictMakeDict(resources, category.key), entry.key, entry.value);
        more = true;
      }
    }
  }
}
