#include "dkd/save/dkredactnames.h"

#include <algorithm>
#include <map>
#include <set>
#include <string>
#include <unordered_map>
#include <unordered_set>

#include "dkd/document/dkdoc.h"
#include "dkd/document/dkdocwalk.h"
#include "dkd/file/dkstream.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dkkept.h"
#include "dkd/save/dkredact.h"
#include "dkd/save/dkredactcontent.h"
#include "global/vnkerror.h"
#include "global/vnkprogress.h"

namespace {

constexpr int kDeepest = 100;

// What readers know by these names: marks and parts of a text's structure, facts about the document, and the state of
// a button that is off.
constexpr std::string_view kKnown =
    " Document DocumentFragment Part Art Sect Div Aside Caption BlockQuote TOC TOCI Index NonStruct Private P H H1 "
    "H2 H3 H4 H5 H6 Title FENote Sub L LI Lbl LBody Table TR TH TD THead TBody TFoot Span Quote Note Reference "
    "BibEntry Code Link Annot Ruby RB RT RP Warichu WT WP Figure Formula Form Em Strong Artifact OC Tx Clip "
    "ReversedChars Redact Author Subject Keywords Creator Producer CreationDate ModDate Trapped Off ";

bool isKnown(DKName name) {
  return kKnown.find(' ' + std::string(name->view()) + ' ') != std::string_view::npos;
}

class Cleaner {
 public:
  Cleaner(DKDoc* doc, DKKeptObjects& kept) : doc_(doc), kept_(kept), hasWords_(dkDocHasRedactedWords(doc)) {}

  int Run(VNKProgress* progress) {
    const VNKErrorGuard guard;
    renameFields(dkDictGetArray(dkDictGetDict(doc_->catalog, DKN.AcroForm), DKN.Fields), {}, {}, 0);
    renameKeys(dkDocGetInfoDict(doc_, false));
    renamePlaces(dkDictGetDict(doc_->catalog, DKN.Dests));
    const auto clean = [this](const DKObj& container) {
      if (DKDict* dict = container.asDict()) cleanDict(dict);
      if (DKStream* stream = container.asStream(); stream && hasWords_) cleanStream(stream);
    };
    return dkDocForEachContainer(doc_, clean, progress);
  }

 private:
  void cleanDict(DKDict* dict) {
    static const DKName kPrivate[] = {DKN.PieceInfo, dkNameCreate("Thumb"),
                                      dkNameCreate("DSS")};  // which proves signatures of the old bytes
    static const DKName kNaming[] = {DKN.Properties,         DKN.XObject,       DKN.RoleMap, dkNameCreate("ClassMap"),
                                     dkNameCreate("Schema"), dkNameCreate("CI")};
    for (const DKName key : kPrivate) {
      if (!dkDictFind(dict, key)) continue;
      kept_.Keep(dict);
      dkDictRemove(dict, key);
    }
    if (!hasWords_) return;
    for (const DKName key : kNaming) renameKeys(dkDictGetDict(dict, key));
    cleanButton(dict);
    cleanReferences(dict);
    cleanSignature(dict);
    cleanContents(dkDictGet(dict, DKN.Contents));
    const DKDict* glyphs = dkDictGetDict(dict, DKN.CharProcs);
    for (std::uint32_t i = 0; glyphs && i < glyphs->count; ++i)
      cleanContents(dkDocResolve(doc_, glyphs->entries[i].value));
  }

  // ---- Names

  DKName rename(DKName name) {
    if (!name) return nullptr;
    const auto [place, fresh] = renamed_.try_emplace(name, name);
    istr text = utf8toistr(name->view());
    if (!fresh || isKnown(name) || !dkTextRedact(doc_, text)) return place->second;
    if (taken_.empty()) dkDocForEachContainer(doc_, [this](const DKObj& container) { noteNames(container); });
    const std::string plain = istrtoUTF8(text);
    DKName result = dkNameCreate(plain);
    for (int number = 2; !taken_.insert(result).second; ++number) result = dkNameCreate(plain + std::to_string(number));
    renamed_[result] = result;
    return renamed_[name] = result;
  }

  void noteNames(const DKObj& container) {
    const auto note = [this](const DKObj& value) {
      if (value.type == DKType::Name) taken_.insert(value.name);
    };
    for (std::uint32_t i = 0; i < dkArrayGetCount(container.asArray()); ++i) note(container.array->items[i]);
    const DKDict* dict = container.asDict();
    for (std::uint32_t i = 0; dict && i < dict->count; ++i) {
      taken_.insert(dict->entries[i].key);
      note(dict->entries[i].value);
    }
  }

  void renameKeys(DKDict* dict) {
    if (!dict) return;
    std::vector<std::pair<DKName, DKName>> changes;
    for (const DKDictEntry& entry : *dict) {
      if (const DKName name = rename(entry.key); name != entry.key) changes.emplace_back(entry.key, name);
    }
    if (changes.empty()) return;
    kept_.Keep(dict);
    for (const auto& [old, name] : changes) {
      const DKObj value = *dkDictFind(dict, old);
      dkDictRemove(dict, old);
      dkDictPut(dict, name, value);
    }
  }

  // A name, or those in a list.
  void renameValue(DKDict* dict, DKName key) {
    const DKObj value = dkDictGet(dict, key);
    if (const DKName name = rename(value.asName()); name != value.asName()) {
      kept_.Keep(dict);
      dkDictPut(dict, key, DKObj(name));
    }
    for (std::uint32_t i = 0; i < dkArrayGetCount(value.asArray()); ++i) {
      const DKName name = rename(dkArrayGet(value.array, i).asName());
      if (name == dkArrayGet(value.array, i).asName()) continue;
      kept_.Keep(value.array);
      value.array->items[i] = DKObj(name);
    }
  }

  // The states of a button are the names of its looks.
  void cleanButton(DKDict* dict) {
    const DKDict* looks = dkDictGetDict(dict, DKN.AP);
    for (const DKName key : {DKN.N, DKN.R, DKN.D}) {
      const DKObj states = dkDictGet(looks, key);
      if (states.type == DKType::Dict) renameKeys(states.dict);
    }
    if (!dkDictFind(dict, DKN.FT) && !dkDictFind(dict, DKN.Parent) && !looks) return;
    for (const DKName key : {DKN.AS, DKN.V, DKN.DV}) {
      if (dkDictGetName(dict, key)) renameValue(dict, key);
    }
  }

  void cleanReferences(DKDict* dict) {
    static const DKName kSort = dkNameCreate("Sort"), kHide = dkNameCreate("Hide");
    DKDict* roles = dkDictGetDict(dict, DKN.RoleMap);
    for (std::uint32_t i = 0; roles && i < roles->count; ++i) renameValue(roles, roles->entries[i].key);
    if (DKDict* order = dkDictGetDict(dict, kSort)) renameValue(order, DKN.S);
    const DKName subtype = dkDictGetName(dict, DKN.Subtype);
    const bool isElement = dkDictGetDict(dict, DKN.P) && dkDictGetName(dict, DKN.S) && !subtype;
    for (const DKName key : {DKN.S, DKN.C}) {
      if (isElement) renameValue(dict, key);
    }
    // A stamp that only its name describes needs it.
    const bool drawn =
        subtype == DKN.Form || subtype == DKN.Image || (subtype == DKN.Stamp && dkDictFind(dict, DKN.AP));
    if (drawn) renameValue(dict, DKN.Name);
    for (const DKName key : {DKN.D, DKN.Dest}) renamePlace(dict, key);
    if (dkDictFind(dict, DKN.S)) renameFieldsIn(dict, DKN.Fields);
    if (dkDictGetName(dict, DKN.S) == kHide) renameFieldsIn(dict, DKN.T);
  }

  // ---- Destinations of older files, which have a dictionary of their own

  void renamePlaces(DKDict* places) {
    for (std::uint32_t i = 0; places && i < places->count; ++i) places_.insert(places->entries[i].key);
    renameKeys(places);
  }
  void renamePlace(DKDict* dict, DKName key) {
    if (places_.contains(dkDictGetName(dict, key))) renameValue(dict, key);
  }

  // ---- Fields: each has a name of its own among those beside it, and others name it with all above it

  void renameFields(const DKArray* fields, const istr& above, const istr& aboveNow, int depth) {
    if (depth > kDeepest || !fieldLists_.insert(fields).second) return;
    std::set<istr> taken;
    for (std::uint32_t i = 0; i < dkArrayGetCount(fields); ++i) {
      istr name = nameOf(dkArrayGet(fields, i).asDict());
      if (!dkTextRedact(doc_, name)) taken.insert(name);
    }
    for (std::uint32_t i = 0; i < dkArrayGetCount(fields); ++i) {
      DKDict* field = dkArrayGet(fields, i).asDict();
      const istr old = nameOf(field);
      if (old.empty()) continue;
      istr name = old;
      if (dkTextRedact(doc_, name)) {
        const istr plain = name;
        for (int number = 2; !taken.insert(name).second; ++number) name = plain + utf8toistr(std::to_string(number));
        kept_.Keep(field);
        dkDictSetText(field, DKN.T, name);
      }
      if (above + old != aboveNow + name) fields_[above + old] = aboveNow + name;
      renameFields(dkDictGetArray(field, DKN.Kids), above + old + u'.', aboveNow + name + u'.', depth + 1);
    }
  }
  static istr nameOf(const DKDict* field) { return dkString2ichar(dkDictGet(field, DKN.T).asString()); }

  void renameFieldsIn(DKDict* dict, DKName key) {
    const auto change = [&](const DKObj& value, const auto& put) {
      const auto found = fields_.find(dkString2ichar(value.asString()));
      if (value.type == DKType::String && found != fields_.end())
        put(DKObj(dkStringCreateText(doc_->pool, found->second)));
    };
    const DKObj value = dkDictGet(dict, key);
    change(value, [&](const DKObj& name) {
      kept_.Keep(dict);
      dkDictPut(dict, key, name);
    });
    for (std::uint32_t i = 0; i < dkArrayGetCount(value.asArray()); ++i) {
      change(dkArrayGet(value.array, i), [&](const DKObj& name) {
        kept_.Keep(value.array);
        value.array->items[i] = name;
      });
    }
  }

  // ---- Bytes

  // Certificates name people. What signed the old bytes proves nothing of the new ones.
  void cleanSignature(DKDict* dict) {
    const std::string_view seal = dkDictGet(dict, DKN.Contents).asString();
    if (!dkDictFind(dict, DKN.ByteRange) || !dkBytesHaveRedacted(doc_, seal)) return;
    kept_.Keep(dict);
    dkDictPut(dict, DKN.Contents, DKObj(dkStringCreate(doc_->pool, std::string(seal.size(), '\0'), true)));
  }

  void cleanStream(DKStream* stream) {
    if (dkDictGetName(stream->dict, DKN.Subtype) == DKN.Form || dkDictFind(stream->dict, DKN.PatternType))
      cleanContents(DKObj(stream));
    const std::vector<DKFilterStep> filters = dkStreamFilters(stream->dict);
    const DKName codec = filters.empty() ? nullptr : filters.back().name;
    const auto redactNotes = codec == DKN.DCTDecode   ? dkJPEGRedactNotes
                             : codec == DKN.JPXDecode ? dkJPXRedactNotes
                                                      : nullptr;
    DKStreamData data;
    if (!redactNotes || dkStreamDecode(stream, data) != 0 || !redactNotes(doc_, data.bytes)) return;
    kept_.Keep(stream);
    dkStreamSetContent(stream, data.bytes, false);
    dkDictPut(stream->dict, DKN.Filter, DKObj(codec));
    if (data.imageParameters)
      dkDictPut(stream->dict, DKN.DecodeParms, DKObj(const_cast<DKDict*>(data.imageParameters)));
  }

  // Several streams are one program.
  void cleanContents(const DKObj& value) {
    std::vector<DKStream*> parts;
    if (value.type == DKType::Stream) parts.push_back(value.stream);
    for (std::uint32_t i = 0; i < dkArrayGetCount(value.asArray()); ++i) {
      if (DKStream* part = dkArrayGet(value.array, i).asStream()) parts.push_back(part);
    }
    std::string program;
    std::vector<std::string> texts;
    for (const DKStream* part : parts) {
      DKStreamData data;
      if (dkStreamDecode(part, data) != 0 || data.imageFilter) data.bytes.clear();
      program += data.bytes + '\n';
      texts.push_back(std::move(data.bytes));
    }
    const std::size_t seen = program.empty() ? 0 : dkContentGetSeenLength(program);
    std::size_t begin = 0;
    for (std::size_t i = 0; i < parts.size(); ++i) {
      std::string& text = texts[i];
      const std::size_t length = text.size() + 1;
      std::string unseen = text.substr(std::min(text.size(), std::max(seen, begin) - begin));
      text.resize(text.size() - unseen.size());
      begin += length;
      if (!contents_.insert(parts[i]).second) continue;
      const bool changed = dkContentRedact(doc_, text, [this](DKName name) { return rename(name); });
      if (!dkUTF8Redact(doc_, unseen) && !changed) continue;
      kept_.Keep(parts[i]);
      dkStreamSetContent(parts[i], text + unseen);
    }
  }

  DKDoc* doc_;
  DKKeptObjects& kept_;
  const bool hasWords_;                         ///< else only private copies go
  std::unordered_map<DKName, DKName> renamed_;  ///< with those that stay
  std::unordered_set<DKName> taken_;            ///< all names in the document, once one has to be new
  std::unordered_set<DKName> places_;
  std::map<istr, istr> fields_;  ///< new whole names by old ones
  std::unordered_set<const DKArray*> fieldLists_;
  std::unordered_set<const DKStream*> contents_;
};

}  // namespace

int dkDocCleanNames(DKDoc* doc, DKKeptObjects& kept, VNKProgress* progress) {
  const int error = Cleaner(doc, kept).Run(progress);
  return error ? vnkErrorSet(error) : 0;
}
