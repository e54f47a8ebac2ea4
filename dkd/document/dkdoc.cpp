#include "dkd/document/dkdoc.h"

#include <algorithm>
#include <atomic>

#include "dkd/document/dkdocpages.h"
#include "dkd/document/dkdocsecurity.h"
#include "dkd/document/dkpage.h"
#include "dkd/document/dkpagetree.h"
#include "dkd/document/dksettings.h"
#include "dkd/file/dkxrefrepair.h"
#include "dkd/object/dknames.h"
#include "dkd/object/dknumtree.h"
#include "dkd/security/dksecurity.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkprogress.h"
#include "global/vnkutils.h"

namespace {

constexpr std::uint64_t kHeaderWindow = 8192;  // "%PDF-" stands in the first bytes, though not always first

int findHeader(DKDoc* doc) {
  const std::uint64_t length = std::min(doc->source->size(), kHeaderWindow);
  const unsigned char* data = doc->source->Data(0, length);
  if (!data) return vnkErrorSet(VNK_READ_FAILED, "Cannot read the file");
  const std::string_view text(reinterpret_cast<const char*>(data), length);
  const std::size_t found = text.find("%PDF-");
  if (found == std::string_view::npos) {
    // Files without a header open when they hold objects; anything else is no PDF file.
    return text.find(" obj") == std::string_view::npos
               ? vnkErrorSet(VNK_UNEXPECTED_FORMAT, "The file is empty, or is not a PDF document")
               : 0;
  }
  doc->headerOffset = found;
  if (found + 8 <= text.size() && vnkIsDigit(text[found + 5]) && vnkIsDigit(text[found + 7]))
    doc->version = (text[found + 5] - '0') * 10 + (text[found + 7] - '0');
  return 0;
}

int load(DKDoc* doc, bool rebuild) {
  if (const int error = findHeader(doc)) return error;
  if (const int error = rebuild ? dkXRefRepair(doc) : dkXRefRead(doc)) return error;
  const auto catalogue = [&] { return doc->catalog = dkDictGet(doc->xref.trailer, DKN.Root).asDict(); };
  const auto usable = [&] { return catalogue() && dkDocLoadPages(doc) == 0 && dkDocGetPage(doc, 0)->dict->count > 0; };
  const bool repaired = doc->xref.repaired;
  if (!usable() && !doc->xref.repaired) {
    if (const int error = dkXRefRepair(doc)) return error;
  }
  if (doc->xref.repaired != repaired) usable();  // another catalogue may have been found meanwhile
  const auto isCatalogue = [](const DKDict* dict) {
    return dkDictFind(dict, DKN.Pages) || dkDictGet(dict, DKN.Type).isName(DKN.Catalog);
  };
  // Where damage has put another object into its place, that one must not become the catalogue.
  if (!catalogue() || !isCatalogue(doc->catalog)) {
    doc->catalog = dkDictCreate(doc, doc->pool);
    dkDictPut(doc->catalog, DKN.Type, DKObj(DKN.Catalog));
    dkDictPut(doc->xref.trailer, DKN.Root, DKObj::Ref(dkDocAddObj(doc, DKObj(doc->catalog))));
  } else if (dkDictGetName(doc->catalog, DKN.Type) != DKN.Catalog) {
    dkDictPut(doc->catalog, DKN.Type, DKObj(DKN.Catalog));  // as a page it would be left out of saved files
  }
  if (const DKName version = dkDictGetName(doc->catalog, DKN.Version); version && version->length >= 3)
    doc->version = std::max(doc->version, (version->text[0] - '0') * 10 + (version->text[2] - '0'));
  if (doc->pages.empty()) {
    if (const int error = dkDocLoadPages(doc)) return error;
  }
  dkDocSetUnmodified(doc);
  doc->loaded = true;
  return 0;
}

}  // namespace

static std::uint64_t nextSerial() {
  static std::atomic<std::uint64_t> last{0};
  return ++last;
}

DKDoc::DKDoc() : serial(nextSerial()) {}
DKDoc::~DKDoc() {
  caches.clear();
  pages.clear();
}

// A copy of a value with the objects that it names in their places. `left` limits how much that can become.
static DKObj inlined(DKDoc* doc, const DKObj& value, int depth, int& left) {
  const DKObj found = dkDocResolve(doc, value);
  if (--left < 0 || depth > 8 || found.type == DKType::Stream) return {};
  if (found.type == DKType::Array) {
    DKArray* copy = dkArrayCreate(doc, doc->pool, found.array->count);
    for (const DKObj& item : *found.array) dkArrayAppend(copy, inlined(doc, item, depth + 1, left));
    return DKObj(copy);
  }
  if (found.type != DKType::Dict) return found;
  DKDict* copy = dkDictCreate(doc, doc->pool);
  for (const DKDictEntry& entry : *found.dict) dkDictPut(copy, entry.key, inlined(doc, entry.value, depth + 1, left));
  return DKObj(copy);
}

int dkDocLoadSecurity(DKDoc* doc) {
  const DKArray* id = dkDictGetArray(doc->xref.trailer, DKN.ID);
  for (std::size_t i = 0; i < 2; ++i) doc->id[i] = dkArrayGet(id, i).asString();
  const DKObj* entry = dkDictFind(doc->xref.trailer, DKN.Encrypt);
  if (!entry) return 0;
  if (entry->type == DKType::Ref) doc->encryptRef = entry->ref;
  DKDict* encrypt = dkDocResolve(doc, *entry).asDict();
  if (!encrypt) return 0;
  // It has to be complete by itself: a save writes it apart from all other objects, and what it names would be
  // decrypted when it is read again.
  int left = 10000;
  for (std::uint32_t i = 0; i < encrypt->count; ++i)
    encrypt->entries[i].value = inlined(doc, encrypt->entries[i].value, 1, left);
  if (const int error = dkSecurityLoad(encrypt, doc->id[0], doc->password, doc->security)) return error;
  // What was read before the key was known has to be read again.
  for (DKXRefEntry& each : doc->xref.entries) {
    if (each.kind != DKXRefEntry::Made && &each != &doc->xref.entries[dkRefNumber(doc->encryptRef)]) {
      each.state = DKXRefEntry::Unloaded;
      each.value = {};
    }
  }
  return 0;
}

static int openSource(std::shared_ptr<VNKSource> source, istrview password, bool rebuild, std::unique_ptr<DKDoc>& out) {
  auto doc = std::make_unique<DKDoc>();
  doc->source = std::move(source);
  doc->password = password;
  const int error = load(doc.get(), rebuild);
  // A repair can begin with any object that is read. When it was stopped, only a part of the document is there.
  const VNKProgress* progress = dkSettings().openProgress;
  if (progress && progress->cancelled()) return vnkErrorSet(VNK_CANCEL);
  if (error) return error;
  out = std::move(doc);
  return 0;
}

int dkDocOpenSource(std::shared_ptr<VNKSource> source, istrview password, std::unique_ptr<DKDoc>& doc) {
  return openSource(std::move(source), password, false, doc);
}

int dkDocOpenRebuilt(std::shared_ptr<VNKSource> source, istrview password, std::unique_ptr<DKDoc>& doc) {
  return openSource(std::move(source), password, true, doc);
}

int dkDocOpen(const std::string& path, istrview password, std::unique_ptr<DKDoc>& out) {
  vnkRemoveLeftovers(path);  // of a save that was killed
  std::shared_ptr<VNKSource> source;
  if (const int error = VNKSource::Open(path, source)) return error;
  if (const int error = dkDocOpenSource(std::move(source), password, out)) return error;
  out->path = path;
  return 0;
}

std::unique_ptr<DKDoc> dkDocCreate(double width, double height) {
  auto doc = std::make_unique<DKDoc>();
  doc->source = VNKSource::FromMemory({});
  doc->version = 17;
  doc->xref.trailer = dkDictCreate(doc.get(), doc->pool);
  doc->catalog = dkDictCreate(doc.get(), doc->pool);
  dkDictPut(doc->catalog, DKN.Type, DKObj(DKN.Catalog));
  dkDictPut(doc->xref.trailer, DKN.Root, DKObj::Ref(dkDocAddObj(doc.get(), DKObj(doc->catalog))));
  dkDocSetInfo(doc.get(), "Producer", u"Dovra");
  dkDocSetInfo(doc.get(), "CreationDate", utf8toistr(pdDateNow()));
  dkDocInsertBlankPage(doc.get(), 0, width, height);
  dkDocSetUnmodified(doc.get());
  return doc;
}

DKDict* dkDocGetInfoDict(DKDoc* doc, bool create) {
  DKDict* info = dkDictGetDict(doc->xref.trailer, DKN.Info);
  if (!info && create) {
    info = dkDictCreate(doc, doc->pool);
    dkDictPut(doc->xref.trailer, DKN.Info, DKObj::Ref(dkDocAddObj(doc, DKObj(info))));
  }
  return info;
}

istr dkDocGetInfo(DKDoc* doc, std::string_view key) {
  return dkString2ichar(dkDictGet(dkDocGetInfoDict(doc, false), dkNameCreate(key)).asString());
}

struct RemovedInfo {
  std::set<std::string, std::less<>> keys;
};

const std::set<std::string, std::less<>>& dkDocGetRemovedInfo(DKDoc* doc) {
  return dkDocCache<RemovedInfo>(doc).keys;
}

void dkDocSetInfo(DKDoc* doc, std::string_view key, istrview text) {
  DKDict* info = dkDocGetInfoDict(doc, !text.empty());
  if (text.empty()) {
    dkDictRemove(info, dkNameCreate(key));
    dkDocCache<RemovedInfo>(doc).keys.emplace(key);
  } else {
    dkDictPut(info, dkNameCreate(key), DKObj(dkStringCreateText(doc->pool, text)));
  }
  dkDocSetModified(doc);
}

DKArray* dkDocFindDest(DKDoc* doc, const DKObj& dest) {
  DKObj value = dkDocResolve(doc, dest);
  if (value.type == DKType::String)
    value = dkNameTreeGet(dkDictGetDict(dkDictGetDict(doc->catalog, DKN.Names), DKN.Dests), value.asString());
  else if (value.type == DKType::Name)
    value = dkDictGet(dkDictGetDict(doc->catalog, DKN.Dests), value.name);
  if (value.type == DKType::Dict) value = dkDictGet(value.dict, DKN.D);
  DKArray* place = value.asArray();
  // Some writers give the number of the page, which means nothing in another document.
  const DKPage* page = place && place->count && place->items[0].type == DKType::Int
                           ? dkDocGetPage(doc, static_cast<int>(place->items[0].asInt()))
                           : nullptr;
  if (!page) return place;
  DKArray* named = dkArrayCreate(doc, doc->pool, place->count);
  dkArrayAppend(named, DKObj::Ref(page->ref));
  for (std::uint32_t i = 1; i < place->count; ++i) dkArrayAppend(named, place->items[i]);
  return named;
}

bool dkDocIsAllowed(const DKDoc* doc, std::int32_t permission) {
  if (!doc->security || doc->security->ownerAccess) return true;
  std::int32_t bits = doc->security->permissions;
  if (doc->security->revision == 2) {  // what it doesn't know goes with what it does
    constexpr std::int32_t later[][2] = {{DK_PERM_PRINT_WELL, DK_PERM_PRINT},
                                         {DK_PERM_FILL_FORMS, DK_PERM_ANNOTATE},
                                         {DK_PERM_EXTRACT, DK_PERM_COPY},
                                         {DK_PERM_ASSEMBLE, DK_PERM_MODIFY}};
    for (const auto& [bit, meaning] : later) bits = bits & meaning ? bits | bit : bits & ~bit;
  }
  return (bits & permission) == permission;
}
