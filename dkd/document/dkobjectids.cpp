#include "dkd/document/dkobjectids.h"

#include <algorithm>
#include <unordered_map>

#include "dkd/document/dkdocoptions.h"
#include "dkd/document/dkpage.h"
#include "dkd/document/dksettings.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkprogress.h"
#include "global/vnkutils.h"

namespace {

const DKName kVKUID = dkNameCreate("VKUID"), kVKUIDProtect = dkNameCreate("VKUIDProtect");

constexpr std::size_t kUidLength = 19;
constexpr std::uint64_t kWorthwhile = 1024;  // bytes of a stream that is looked for without an identity
constexpr int kDeepest = 100;
constexpr std::int64_t kBytesPerValue = 64;  // comparing so many bytes takes as long as one value

// Where the document has what may be looked for. An entry may be out of date: the object itself is asked in the end.
struct ObjIndex {
  std::unordered_multimap<std::string, DKRef> byUid;
  std::unordered_multimap<std::uint64_t, DKRef> byLook;
};

bool isPlaceInStructure(DKName key) {
  return key == DKN.StructParent || key == DKN.StructParents;
}

// What tells objects apart quickest: the plain values of their dictionaries. 0 for those that are not worth a search.
std::uint64_t lookOf(const DKObj& value) {
  const DKDict* dict = value.asDict();
  const bool isFont = value.type == DKType::Dict && dkDictFind(dict, DKN.BaseFont);
  const bool isData = value.type == DKType::Stream && value.stream->length >= kWorthwhile;
  if (!isFont && !isData) return 0;
  std::uint64_t look = isFont ? 1 : 2;
  const auto add = [&look](std::uint64_t part) {
    look = (look ^ part) * 0x9E3779B97F4A7C15u;
    look ^= look >> 32;
  };
  for (const DKDictEntry& entry : *dict) {
    const bool isPlain = entry.value.type == DKType::Name || entry.value.type == DKType::Int;
    if (!isPlain || entry.key == DKN.Length || isPlaceInStructure(entry.key)) continue;
    add(reinterpret_cast<std::uintptr_t>(entry.key));
    add(static_cast<std::uint64_t>(entry.value.integer));
  }
  return look;
}

void addTo(ObjIndex& index, DKRef ref, const DKObj& value) {
  if (const std::string uid = dkDictGetVKUID(value.asDict()); !uid.empty()) index.byUid.emplace(uid, ref);
  if (const std::uint64_t look = lookOf(value)) index.byLook.emplace(look, ref);
}

ObjIndex* findIndex(DKDoc* doc) {
  const auto found = doc->caches.find(std::type_index(typeid(ObjIndex)));
  return found == doc->caches.end() ? nullptr : static_cast<ObjIndex*>(found->second.get());
}

ObjIndex& indexOf(DKDoc* doc) {
  dkDocIndexObjs(doc, nullptr);
  return *findIndex(doc);
}

// The bytes behind the encryption, which take a copy only where there is one.
bool getBytes(const DKStream* stream, std::string& copy, std::string_view& bytes) {
  const char* data = stream->bytes;
  if (stream->cryptRef) {
    if (dkStreamGetRaw(stream, copy) != 0) return false;
    bytes = copy;
    return true;
  }
  if (!data) data = reinterpret_cast<const char*>(stream->doc->source->Data(stream->offset, stream->length));
  bytes = {data, data ? stream->length : 0};
  return data;
}

bool takesUid(const DKDict* dict) {
  static const DKName kTypes[] = {DKN.Font, DKN.FontDescriptor, DKN.Encoding, DKN.Metadata, DKN.XObject};
  const DKName type = dkDictGetName(dict, DKN.Type);
  return type && std::find(std::begin(kTypes), std::end(kTypes), type) != std::end(kTypes);
}

}  // namespace

// ---- Identities

std::string dkDictGetVKUID(const DKDict* dict) {
  const DKObj uid = dict && dict->ref ? dkDictGet(dict, kVKUID) : DKObj();
  return uid.type == DKType::Int ? std::to_string(uid.integer) : std::string(uid.asString());
}

void dkDictProtectUid(DKDict* dict) {
  DKObj mark(kVKUIDProtect);
  mark.type = DKType::Word;  // which no file has as a value
  dkDictPut(dict, kVKUIDProtect, mark);
}

DKDict* dkDocFindObjectByUid(DKDoc* doc, std::string_view uid) {
  if (uid.empty()) return nullptr;
  const auto [first, last] = indexOf(doc).byUid.equal_range(std::string(uid));
  for (auto each = first; each != last; ++each) {
    DKDict* dict = dkDocGetObj(doc, each->second).asDict();
    if (dkDictGetVKUID(dict) == uid) return dict;
  }
  return nullptr;
}

std::string dkPageGetOID(const DKPage* page) {
  static const DKName kVKOID = dkNameCreate("VKOID");
  const std::string_view known = dkDictGet(page->dict, kVKOID).asString();
  if (!known.empty()) return std::string(known.substr(0, kUidLength));
  // Signed pages have to stay as they are, and keep their numbers.
  if (dkDocIsSigned(page->doc)) return std::to_string(dkRefNumber(page->ref));
  std::string made = vnkRandomString(kUidLength);
  dkDictPut(page->dict, kVKOID, DKObj(dkStringCreate(*page->dict->pool, made)));
  return made;
}

void dkDocNoteObj(DKDoc* doc, DKRef ref, const DKObj& value) {
  DKDict* dict = value.asDict();
  if (!dict) return;
  if (dkSettings().assignObjectIds && takesUid(dict) && !dkDictFind(dict, kVKUID))
    dkDictPut(dict, kVKUID, DKObj(dkStringCreate(*dict->pool, vnkRandomString(kUidLength))));
  if (ObjIndex* index = findIndex(doc)) addTo(*index, ref, value);
}

int dkDocIndexObjs(DKDoc* doc, VNKProgress* progress) {
  if (findIndex(doc)) return 0;
  ObjIndex index;
  const VNKErrorGuard guard;
  // A document of its own reads the file: what this one has not needed yet takes no room in it and its undo steps.
  std::unique_ptr<DKDoc> file;
  if (doc->source->size() > 0 && dkDocOpenSource(doc->source, doc->password, file) == 0) {
    for (std::uint32_t number = 1; number < file->xref.entries.size(); ++number) {
      const DKRef ref = dkRefMake(number, file->xref.entries[number].generation);
      addTo(index, ref, dkDocGetObj(file.get(), ref));
      if (progress && progress->Poll()) return VNK_CANCEL;
    }
  }
  for (std::uint32_t number = 1; number < doc->xref.entries.size(); ++number) {
    const DKXRefEntry& entry = doc->xref.entries[number];
    if (entry.kind == DKXRefEntry::Made) addTo(index, dkRefMake(number, entry.generation), entry.value);
  }
  dkDocCache<ObjIndex>(doc) = std::move(index);
  return 0;
}

// ---- The same contents

DKRef DKObjMatcher::Find(const DKObj& foreign) {
  const std::uint64_t look = lookOf(foreign);
  // Annotations and fields are never shared, whatever they carry.
  const std::string uid = look || takesUid(foreign.asDict()) ? dkDictGetVKUID(foreign.asDict()) : std::string();
  if (!look && uid.empty()) return 0;
  const ObjIndex& index = indexOf(doc_);
  const auto among = [&](const auto& range) -> DKRef {
    for (auto each = range.first; each != range.second; ++each) {
      if (IsSame(foreign, dkDocGetObj(doc_, each->second))) return each->second;
    }
    return 0;
  };
  const DKRef known = uid.empty() ? 0 : among(index.byUid.equal_range(uid));
  return known || !look ? known : among(index.byLook.equal_range(look));
}

bool DKObjMatcher::IsSame(const DKObj& foreign, const DKObj& own) {
  assumed_.clear();
  if (same(foreign, own, 0)) return true;
  for (const Pair& pair : assumed_) equal_.erase(pair);
  return false;
}

bool DKObjMatcher::same(const DKObj& foreign, const DKObj& own, int depth) {
  if (foreign.type != own.type || --left_ < 0 || depth > kDeepest) return false;
  const DKDict *foreignDict = foreign.asDict(), *ownDict = own.asDict();
  if (ownDict && ownDict->ref && foreignDict->ref) {
    // Objects that lead back to themselves are the same when nothing else tells them apart.
    const Pair pair(foreignDict, ownDict);
    if (!equal_.insert(pair).second) return true;
    assumed_.push_back(pair);
  }
  switch (foreign.type) {
    case DKType::Stream:
      return sameDicts(foreignDict, ownDict, depth) && sameBytes(foreign.stream, own.stream);
    case DKType::Dict:
      return sameDicts(foreignDict, ownDict, depth);
    case DKType::Array:
      if (foreign.array->count != own.array->count) return false;
      for (std::uint32_t i = 0; i < own.array->count; ++i) {
        if (!same(dkArrayGet(foreign.array, i), dkArrayGet(own.array, i), depth + 1)) return false;
      }
      return true;
    case DKType::String:
      return foreign.asString() == own.asString();
    case DKType::Real:
      return foreign.real == own.real;
    case DKType::Bool:
      return foreign.boolean == own.boolean;
    case DKType::Null:
      return true;
    default:
      return foreign.integer == own.integer;  // numbers, and names by their records
  }
}

bool DKObjMatcher::sameDicts(const DKDict* foreign, const DKDict* own, int depth) {
  const DKName type = dkDictGetName(own, DKN.Type);
  if (type == DKN.Page || type == DKN.Pages || type == DKN.OCG) return false;  // each of them is itself
  const auto counts = [](const DKDict* dict, const DKDictEntry& entry) {
    return entry.key != kVKUID && entry.key != kVKUIDProtect && entry.key != DKN.Length &&
           !dkDocResolve(dict->doc, entry.value).isNull();
  };
  const DKDictEntry *a = foreign->begin(), *b = own->begin();
  for (;; ++a, ++b) {
    // Its place in the structure tree stays behind when an object is copied.
    while (a != foreign->end() && (isPlaceInStructure(a->key) || !counts(foreign, *a))) ++a;
    while (b != own->end() && !counts(own, *b)) ++b;
    if (a == foreign->end() || b == own->end()) return a == foreign->end() && b == own->end();
    if (a->key != b->key) return false;
    if (!same(dkDocResolve(foreign->doc, a->value), dkDocResolve(own->doc, b->value), depth + 1)) return false;
  }
}

bool DKObjMatcher::sameBytes(const DKStream* foreign, const DKStream* own) {
  if (!foreign->cryptRef && !own->cryptRef && foreign->length != own->length) return false;
  left_ -= static_cast<std::int64_t>(own->length) / kBytesPerValue;
  std::string copies[2];
  std::string_view bytes[2];
  return getBytes(foreign, copies[0], bytes[0]) && getBytes(own, copies[1], bytes[1]) && bytes[0] == bytes[1];
}
