#include "dkd/document/dkcopy.h"

#include <algorithm>
#include <deque>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "dkd/content/dkresources.h"
#include "dkd/document/dkdocsettle.h"
#include "dkd/document/dkframenumbers.h"
#include "dkd/document/dklayoutinfo.h"
#include "dkd/document/dkobjectids.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dkfieldpages.h"
#include "dkd/file/dkstream.h"
#include "dkd/font/dkfontembed.h"
#include "dkd/form/dkfieldnames.h"
#include "dkd/form/dkthread.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dkredact.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkprogress.h"

namespace {

constexpr int kDeepest = 600;  // containers within containers of one object

// What the target got from each source document so far, by the source's serial number.
struct ImportLists {
  struct List {
    std::unordered_map<DKRef, DKRef> objects;
    std::shared_ptr<VNKSource> file;  // copied streams read from it
  };
  std::unordered_map<std::uint64_t, List> lists;
};

class Importer {
 public:
  Importer(DKDoc* target, DKDoc* source)
      : target_(target),
        source_(source),
        list_(dkDocCache<ImportLists>(target).lists[source->serial]),
        matcher_(target) {
    list_.file = source->source;
  }

  /// Reserves the page's place; its content follows with Finish. A page that is copied again gets annotations of its
  /// own.
  DKRef Page(const DKPage* page) {
    const DKRef ref = Reserve(page->ref);
    const DKArray* annots = dkDictGetArray(page->dict, DKN.Annots);
    if (annots) list_.objects.erase(annots->ref);
    for (std::uint32_t i = 0; i < dkArrayGetCount(annots); ++i) {
      const DKDict* annot = dkArrayGet(annots, i).asDict();
      if (!annot) continue;
      list_.objects.erase(annot->ref);
      if (const DKDict* popup = dkDictGetDict(annot, DKN.Popup)) list_.objects.erase(popup->ref);
      for (int depth = 0; annot && depth < 64; ++depth, annot = dkDictGetDict(annot, DKN.Parent)) fields_.insert(annot);
    }
    pages_.emplace_back(page, ref);
    return ref;
  }

  DKObj Value(const DKObj& value, int depth = 0) {
    switch (value.type) {
      case DKType::Ref:
        return Reference(value.ref);
      case DKType::String:
        return DKObj(dkStringCreate(target_->pool, value.string->view(), value.string->hex));
      case DKType::Array:
        return depth && value.array->ref ? Reference(value.array->ref) : Array(value.array, depth);
      case DKType::Dict:
        return depth && value.dict->ref ? Reference(value.dict->ref) : Dict(value.dict, depth);
      case DKType::Stream:
        return Reference(value.stream->dict->ref);
      default:
        return value;
    }
  }

  /// Copies what the copies refer to, and what that refers to.
  int Finish(VNKProgress* progress) {
    for (const auto& [page, ref] : pages_) dkDocSetObj(target_, ref, PageDict(page));
    while (!open_.empty()) {
      const auto [from, to] = open_.front();
      open_.pop_front();
      const DKObj value = dkDocGetObj(source_, from);
      partial_ = false;
      const DKObj copy = value.type == DKType::Stream ? Stream(value.stream) : Value(value);
      dropWrongIdentity(copy.asDict());
      dkDocSetObj(target_, to, copy);
      if (progress && progress->Poll()) {
        Forget();
        return VNK_CANCEL;
      }
    }
    return source_->source->failed() ? vnkErrorSet(VNK_READ_FAILED, "Cannot read '%s'", source_->path.c_str()) : 0;
  }

  /// What an object has become; 0 when it stayed behind.
  DKRef GetCopy(DKRef from) const {
    const auto copy = list_.objects.find(from);
    return copy == list_.objects.end() ? 0 : copy->second;
  }

  const std::vector<DKRef>& layers() const { return layers_; }

 private:
  DKObj Reference(DKRef from) {
    const DKObj value = dkDocGetObj(source_, from);
    if (const DKRef copy = EarlierCopy(from, value)) return DKObj::Ref(copy);
    if (value.isNull()) return {};
    const DKName type = value.type == DKType::Dict ? dkDictGetName(value.dict, DKN.Type) : nullptr;
    if (type == DKN.Page || type == DKN.Pages) {
      partial_ = true;
      return {};
    }
    if (const DKRef same = Matcher().Find(value)) {
      list_.objects[from] = same;
      checked_.insert(from);
      return DKObj::Ref(same);
    }
    const DKRef to = Reserve(from);
    open_.emplace_back(from, to);
    if (type == DKN.OCG) layers_.push_back(from);
    return DKObj::Ref(to);
  }

  // What is still to be copied is no missing object: an image whose mask follows would look like one without a mask.
  DKRef Reserve(DKRef from) {
    DKObj pending;
    pending.type = DKType::Word;  // which nothing is equal to
    const DKRef to = dkDocAddObj(target_, pending);
    list_.objects[from] = to;
    checked_.insert(from);
    reserved_.emplace_back(from, to);
    return to;
  }

  // Layers that came with an earlier import are still the same for what stands on them.
  DKObjMatcher& Matcher() {
    if (std::exchange(layersKnown_, true)) return matcher_;
    const DKArray* layers = dkDictGetArray(dkDictGetDict(source_->catalog, DKN.OCProperties), DKN.OCGs);
    for (std::uint32_t i = 0; i < dkArrayGetCount(layers); ++i) {
      const DKDict* layer = dkArrayGet(layers, i).asDict();
      const auto known = layer ? list_.objects.find(layer->ref) : list_.objects.end();
      if (known == list_.objects.end()) continue;
      if (const DKDict* copy = dkDocGetObj(target_, known->second).asDict()) matcher_.Know(layer, copy);
    }
    return matcher_;
  }

  // Pages, layers, annotations, fields and bookmarks are themselves, however they look by now. Anything else, such as
  // resources, stands for what it says.
  static bool isItself(const DKDict* dict) {
    const DKName type = dkDictGetName(dict, DKN.Type);
    return type == DKN.Page || type == DKN.OCG || type == kTextField || dkDictFind(dict, DKN.Rect) ||
           dkDictFind(dict, DKN.Parent) || dkDictFind(dict, DKN.Kids);
  }

  // The object that this one became already, or 0. What an earlier import brought may have been deleted since, or
  // edited: then it does not stand for the one in the source any more.
  DKRef EarlierCopy(DKRef from, const DKObj& value) {
    const auto known = list_.objects.find(from);
    if (known == list_.objects.end()) return 0;
    if (!checked_.insert(from).second) return known->second;
    const DKObj copy = dkDocGetObj(target_, known->second);
    const bool isShared = value.type == DKType::Stream || !isItself(value.asDict());
    const bool holds = isShared ? Matcher().IsSame(value, copy) : !copy.isNull();
    return holds ? known->second : 0;
  }

  // An identity stands for one content. The copy may lack something that stayed behind, and the target may use the
  // same one for an object of its own.
  void dropWrongIdentity(DKDict* copy) {
    const DKObj* uid = dkDictFind(copy, kVKUID);
    if (uid && (partial_ || dkDocFindObjectByUid(target_, uid->asString()))) dkDictRemove(copy, kVKUID);
  }

  // What was copied may refer to what was not: none of it stays.
  void Forget() {
    for (const auto& [from, to] : reserved_) {
      list_.objects.erase(from);
      dkXRefDeleteObj(target_, to);
    }
  }

  DKObj KidsOnPages(const DKArray* kids) {
    DKArray* kept = dkArrayCreate(source_, scratch_);
    for (std::uint32_t i = 0; i < dkArrayGetCount(kids); ++i) {
      if (fields_.count(dkArrayGet(kids, i).asDict())) dkArrayAppend(kept, kids->items[i]);
    }
    return DKObj(kept);
  }

  DKObj Array(const DKArray* from, int depth) {
    if (depth > kDeepest) return {};
    DKArray* to = dkArrayCreate(target_, target_->pool, from->count);
    for (const DKObj& item : *from) dkArrayAppend(to, Value(item, depth + 1));
    return DKObj(to);
  }

  DKObj Dict(const DKDict* from, int depth) {
    if (depth > kDeepest) return {};
    const bool goesTo = dkDictGet(from, DKN.S).isName(kGoTo);
    std::vector<DKDictEntry> entries;
    entries.reserve(from->count);
    for (const DKDictEntry& entry : *from) {
      // They are places in the structure tree of the source.
      if (entry.key == DKN.StructParent || entry.key == DKN.StructParents) {
        partial_ = true;
        continue;
      }
      DKObj value = entry.value;
      // A field may have widgets on other pages, and values that are theirs.
      if (entry.key == DKN.Kids && fields_.count(from)) value = KidsOnPages(dkDictGetArray(from, DKN.Kids));
      // The names of destinations stay behind, so links say themselves where they lead.
      if (entry.key == DKN.Dest || (goesTo && entry.key == DKN.D)) value = DKObj(dkDocFindDest(source_, value));
      const DKObj copy = Value(value, depth + 1);
      if (!copy.isNull()) entries.push_back({entry.key, copy});
    }
    return DKObj(dkDictCreateFrom(target_, target_->pool, entries.data(), entries.size()));
  }

  DKObj Stream(const DKStream* from) {
    DKDict* dict = Dict(from->dict, 0).asDict();
    DKStream* to = target_->pool.New<DKStream>(dict, target_, nullptr, std::uint64_t{0}, from->length, DKRef{0});
    if (from->bytes) {
      to->bytes = target_->pool.Strdup({from->bytes, from->length});
    } else if (!from->cryptRef) {
      to->bytes = reinterpret_cast<const char*>(source_->source->Data(from->offset, from->length));
    } else {
      std::string bytes;
      dkStreamGetRaw(from, bytes);
      to->bytes = target_->pool.Strdup(bytes);
      to->length = bytes.size();
    }
    if (!to->bytes) to->length = 0;
    return DKObj(to);
  }

  DKObj PageDict(const DKPage* page) {
    DKDict* dict = dkDictCreate(target_, target_->pool);
    for (const DKDictEntry& entry : *page->dict) {
      if (entry.key == DKN.Parent || entry.key == DKN.B || entry.key == DKN.StructParents || entry.key == DKN.Resources)
        continue;
      if (entry.key == kVKOID && source_ == target_) continue;  // two pages, two names
      const DKObj copy = Value(entry.value, 1);
      if (!copy.isNull()) dkDictPut(dict, entry.key, copy);
    }
    dkDictPut(dict, DKN.Resources, Value(DKObj(dkPageGetUsedResources(page, scratch_)), 1));
    for (const DKName key : {DKN.MediaBox, DKN.CropBox, DKN.Rotate}) {
      if (!dkDictFind(dict, key)) {
        const DKObj inherited = Value(dkPageGetInherited(page, key), 1);
        if (!inherited.isNull()) dkDictPut(dict, key, inherited);
      }
    }
    dkDictPut(dict, DKN.Type, DKObj(DKN.Page));
    return DKObj(dict);
  }

  inline static const DKName kGoTo = dkNameCreate("GoTo"), kVKUID = dkNameCreate("VKUID"),
                             kVKOID = dkNameCreate("VKOID"), kTextField = dkNameCreate("Field");
  DKDoc *target_, *source_;
  ImportLists::List& list_;
  std::vector<std::pair<const DKPage*, DKRef>> pages_;
  std::deque<std::pair<DKRef, DKRef>> open_;
  std::vector<DKRef> layers_;
  std::vector<std::pair<DKRef, DKRef>> reserved_;  // all that this import copies, and the copies
  std::unordered_set<DKRef> checked_;              // objects of the source whose copies are known to hold
  DKObjMatcher matcher_;
  bool layersKnown_ = false;                  // to the matcher
  bool partial_ = false;                      // something of the present object stayed behind
  std::unordered_set<const DKDict*> fields_;  // annotations of the pages, and the fields that they belong to
  VNKChain scratch_;
};

// References that an array holds, or that several do: long lists are looked through once.
class HeldRefs {
 public:
  explicit HeldRefs(const DKArray* array) {
    if (!array) return;
    for (const DKObj& item : *array) {
      if (item.type == DKType::Ref) refs_.insert(item.ref);
    }
  }
  bool Has(DKRef ref) const { return refs_.count(ref); }
  /// False when it was there.
  bool Add(DKRef ref) { return refs_.insert(ref).second; }

 private:
  std::unordered_set<DKRef> refs_;
};

// Layers are hidden and shown by the catalogue; one that it does not know would always show.
void linkLayers(DKDoc* target, DKDoc* source, const std::vector<DKRef>& layers) {
  if (layers.empty()) return;
  const DKDict* from = dkDictGetDict(dkDictGetDict(source->catalog, DKN.OCProperties), DKN.D);
  const bool allOff = dkDictGet(from, DKN.BaseState).isName(DKN.OFF);
  const HeldRefs others(dkDictGetArray(from, allOff ? DKN.ON : DKN.OFF));
  DKDict* properties = dkDictMakeDict(target->catalog, DKN.OCProperties);
  DKDict* state = dkDictMakeDict(properties, DKN.D);
  const bool hiddenAtFirst = dkDictGet(state, DKN.BaseState).isName(DKN.OFF);
  for (const DKRef layer : layers) {
    const DKObj copy = dkObjCopyToDoc(target, source, DKObj::Ref(layer));
    dkArrayAppend(dkDictMakeArray(properties, DKN.OCGs), copy);
    dkArrayAppend(dkDictMakeArray(state, DKN.Order), copy);
    const bool hidden = others.Has(layer) != allOff;
    if (hidden != hiddenAtFirst) dkArrayAppend(dkDictMakeArray(state, hidden ? DKN.OFF : DKN.ON), copy);
  }
}

// What the form says for all its fields: how their text looks, with which resources, and that it is still to be drawn.
void linkFieldDefaults(DKDoc* target, DKDoc* source, DKDict* form, const DKDict* from) {
  static const DKName kNeedAppearances = dkNameCreate("NeedAppearances");
  for (const DKName key : {DKN.DA, DKN.Q}) {
    if (const DKObj* value = dkDictFind(form, key) ? nullptr : dkDictFind(from, key))
      dkDictPut(form, key, dkObjCopyToDoc(target, source, *value));
  }
  if (dkDictGet(from, kNeedAppearances).asBool()) dkDictPut(form, kNeedAppearances, DKObj(true));
  const DKDict* resources = dkDictGetDict(from, DKN.DR);
  for (std::uint32_t i = 0; resources && i < resources->count; ++i) {
    const DKName category = resources->entries[i].key;
    const DKDict* entries = dkDictGetDict(resources, category);
    if (!entries) continue;
    DKDict* known = dkDictMakeDict(dkDictMakeDict(form, DKN.DR), category);
    for (const DKDictEntry& entry : *entries) {
      if (!dkDictFind(known, entry.key)) dkDictPut(known, entry.key, dkObjCopyToDoc(target, source, entry.value));
    }
  }
}

// Fields that are worked out from others are so in an order; those that it lacks keep what they say.
void linkCalculations(DKDoc* target, DKDoc* source, DKDict* form, const std::unordered_set<DKRef>& fields) {
  static const DKName kCO = dkNameCreate("CO");
  const DKArray* order = dkDictGetArray(dkDictGetDict(source->catalog, DKN.AcroForm), kCO);
  if (!order || target == source) return;
  const auto& copies = dkDocCache<ImportLists>(target).lists[source->serial].objects;
  for (const DKObj& field : *order) {
    const auto copy = field.type == DKType::Ref ? copies.find(field.ref) : copies.end();
    if (copy != copies.end() && fields.contains(copy->second))
      dkArrayAppend(dkDictMakeArray(form, kCO), DKObj::Ref(copy->second));
  }
}

// Fields are found through the catalogue; one that it does not know cannot be filled in.
void linkFields(DKDoc* target, DKDoc* source, const std::vector<DKRef>& pages) {
  std::vector<DKRef> fields;
  std::unordered_set<DKRef> all;  // with their parts and widgets
  std::unordered_map<const DKArray*, HeldRefs> kidsOf;
  for (const DKRef page : pages) {
    const DKArray* annots = dkDictGetArray(dkDocGetObj(target, page).asDict(), DKN.Annots);
    for (std::uint32_t i = 0; i < dkArrayGetCount(annots); ++i) {
      const DKDict* field = dkArrayGet(annots, i).asDict();
      if (!dkDictGet(field, DKN.Subtype).isName(DKN.Widget)) continue;
      for (int depth = 0; depth < 64; ++depth) {
        all.insert(field->ref);
        DKDict* parent = dkDictGetDict(field, DKN.Parent);
        if (!parent) break;
        if (field->ref) {
          DKArray* kids = dkDictMakeArray(parent, DKN.Kids);
          if (kidsOf.try_emplace(kids, kids).first->second.Add(field->ref)) dkArrayAppend(kids, DKObj::Ref(field->ref));
        }
        field = parent;
      }
      if (field->ref) fields.push_back(field->ref);
    }
  }
  if (fields.empty()) return;
  std::sort(fields.begin(), fields.end());
  fields.erase(std::unique(fields.begin(), fields.end()), fields.end());
  DKDict* form = dkDictMakeDict(target->catalog, DKN.AcroForm);
  DKArray* known = dkDictMakeArray(form, DKN.Fields);
  HeldRefs held(known);
  std::erase_if(fields, [&](DKRef field) { return !held.Add(field); });
  if (target != source) dkFormSetApart(target, fields, pages);
  for (const DKRef field : fields) dkArrayAppend(known, DKObj::Ref(field));
  linkFieldDefaults(target, source, form, dkDictGetDict(source->catalog, DKN.AcroForm));
  linkCalculations(target, source, form, all);
}

}  // namespace

DKObj dkObjCopyToDoc(DKDoc* target, DKDoc* source, const DKObj& value) {
  if (target == source) return value;
  if (dkDocWriteGrownFonts(source)) return {};  // the value can lead to one
  Importer importer(target, source);
  const DKObj copy = importer.Value(value);
  importer.Finish(nullptr);
  linkLayers(target, source, importer.layers());
  return copy;
}

// The pages with all that they refer to; the catalogue of the target knows nothing of them yet.
static int copyPages(Importer& importer, DKDoc* target, const std::vector<DKPage*>& pages, std::vector<DKRef>& copies,
                     VNKProgress* progress) {
  for (const DKPage* page : pages) copies.push_back(importer.Page(page));
  if (const int error = importer.Finish(progress)) return error;
  for (std::size_t i = 0; i < pages.size(); ++i) {
    DKDict* copy = dkDocGetObj(target, copies[i]).asDict();
    if (dkPageHasFrames(copy)) dkDocSetValidStructure(target, copy, dkPageHasValidStructure(pages[i]));
  }
  dkDocRenumberFrames(target, pages[0]->doc, copies);
  return 0;
}

// What was edited in the source stands in its objects then.
static int settlePages(const std::vector<DKPage*>& pages, VNKProgress* progress) {
  for (DKPage* page : pages) dkPageGetWholeResources(page);
  return dkDocSettle(pages[0]->doc, progress);
}

int dkDocImportPages(DKDoc* target, const std::vector<DKPage*>& pages, std::vector<DKRef>& copies,
                     VNKProgress* progress) {
  copies.clear();
  if (pages.empty()) return 0;
  DKDoc* source = pages[0]->doc;
  if (const int error = settlePages(pages, progress)) return error;
  const DKModifyLock lock(target);  // who puts the copies to use changes the document
  if (const int error = dkDocIndexObjs(target, progress)) return error;
  Importer importer(target, source);
  if (const int error = copyPages(importer, target, pages, copies, progress)) return error;
  linkLayers(target, source, importer.layers());
  linkFields(target, source, copies);
  dkDocImportFields(target, pages, copies);
  if (target != source) dkDocImportThreads(target, pages, copies);
  if (target != source) dkDocPassRedactions(source, target, [&](DKRef font) { return importer.GetCopy(font); });
  target->version = std::max(target->version, source->version);
  return 0;
}

int dkDocImportPagesApart(DKDoc* target, const std::vector<DKPage*>& pages, std::vector<DKRef>& copies) {
  copies.clear();
  if (pages.empty()) return 0;
  if (const int error = settlePages(pages, nullptr)) return error;
  const DKModifyLock lock(target);
  if (const int error = dkDocIndexObjs(target, nullptr)) return error;
  Importer importer(target, pages[0]->doc);
  return copyPages(importer, target, pages, copies, nullptr);
}
