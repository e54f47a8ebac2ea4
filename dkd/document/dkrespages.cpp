#include "dkd/document/dkrespages.h"

#include "dkd/document/dkchanges.h"
#include "dkd/document/dkcopy.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/object/dknames.h"
#include "global/vnkerror.h"
#include "global/vnkutils.h"

namespace {

const DKName kResourcePage = dkNameCreate("ResourcePage"), kNumResPages = dkNameCreate("NumResPages"),
             kUserRestrictions = dkNameCreate("UserRestrictions"), kTemplate = dkNameCreate("Template");

DKDict* restrictions(DKDoc* doc) {
  return dkDictGetDict(dkDocGetPrivateDict(doc, false), kUserRestrictions);
}

}  // namespace

std::vector<DKRef> dkDocGetResourcePages(DKDoc* doc) {
  // Older files have a single page instead of the array.
  const DKObj* entry = dkDictFind(dkDocGetPrivateDict(doc, false), kResourcePage);
  const DKObj value = entry ? dkDocResolve(doc, *entry) : DKObj();
  std::vector<DKRef> pages;
  const auto add = [&](const DKObj& page) {
    const DKDict* dict = dkDocResolve(doc, page).asDict();
    if (dict && dict->ref) pages.push_back(dict->ref);
  };
  if (value.type == DKType::Dict) add(value);
  for (std::uint32_t i = 0; i < dkArrayGetCount(value.asArray()); ++i) add(value.array->items[i]);
  return pages;
}

int dkDocAddResourcePage(DKDoc* doc, const std::string& path) {
  std::unique_ptr<DKDoc> source;
  if (const int error = dkDocOpen(path, {}, source)) return error;
  std::vector<DKPage*> pages;
  for (int i = 0; i < dkDocGetPageCount(source.get()); ++i) pages.push_back(dkDocGetPage(source.get(), i));
  std::vector<DKRef> copies;
  if (const int error = dkDocImportPagesApart(doc, pages, copies)) return error;
  DKArray* list = dkArrayCreate(doc, doc->pool, static_cast<std::uint32_t>(copies.size()));
  for (const DKRef copy : copies) dkArrayAppend(list, DKObj::Ref(copy));
  DKDict* dict = dkDocGetPrivateDict(doc, true);
  dkDictPut(dict, kResourcePage, DKObj(list));
  dkDictPut(dict, kNumResPages, DKObj(static_cast<std::int64_t>(copies.size())));
  dkDocSetModified(doc);
  return 0;
}

void dkDocRemoveResourcePage(DKDoc* doc) {
  // What only these pages use is left out by the next save.
  DKDict* dict = dkDocGetPrivateDict(doc, false);
  dkDictRemove(dict, kNumResPages);
  if (dkDictRemove(dict, kResourcePage)) dkDocSetModified(doc);
}

int dkDocExtractResourcePage(DKDoc* doc, const std::string& path) {
  std::vector<std::unique_ptr<DKPage>> records;
  std::vector<DKPage*> pages;
  for (const DKRef ref : dkDocGetResourcePages(doc)) {
    records.push_back(dkPageLoad(doc, ref, 0));
    pages.push_back(records.back().get());
  }
  if (pages.empty()) return vnkErrorSet(VNK_TYPE_CHECK, "No resource page in document");
  return dkPagesWriteFile(pages, path);
}

DKDict* dkDocFindResourceFont(DKDoc* doc, std::string_view name) {
  for (const DKRef ref : dkDocGetResourcePages(doc)) {
    const DKDict* resources = dkDictGetDict(dkDocGetObj(doc, ref).asDict(), DKN.Resources);
    const DKDict* fonts = dkDictGetDict(resources, DKN.Font);
    for (std::uint32_t i = 0; fonts && i < fonts->count; ++i) {
      DKDict* font = dkDocResolve(doc, fonts->entries[i].value).asDict();
      const DKName found = dkDictGetName(font, DKN.BaseFont);
      if (found && stripSubsetTag(found->view()) == stripSubsetTag(name)) return font;
    }
  }
  return nullptr;
}

bool dkDocFontAvailable(DKDoc* doc, const DKDict* font) {
  static const DKName kOffDisc = dkNameCreate("OffDisc");
  if (dkDictGet(font, kOffDisc).type == DKType::Int || dkDocGetResourcePages(doc).empty()) return true;
  const DKName name = dkDictGetName(font, DKN.BaseFont);
  return name && dkDocFindResourceFont(doc, name->view());
}

bool dkDocGetUserRestriction(DKDoc* doc, std::string_view name) {
  return dkDictGet(restrictions(doc), dkNameCreate(name)).asBool();
}

void dkDocSetUserRestriction(DKDoc* doc, std::string_view name, bool value) {
  if (dkDocGetUserRestriction(doc, name) == value) return;
  DKDict* dict = restrictions(doc);
  if (!dict) {
    dict = dkDictCreate(doc, doc->pool);
    dkDictPut(dkDocGetPrivateDict(doc, true), kUserRestrictions, DKObj::Ref(dkDocAddObj(doc, DKObj(dict))));
  }
  dkDictPut(dict, dkNameCreate(name), DKObj(value));
  dkDocSetModified(doc);
}

bool dkDocHasUserRestrictions(DKDoc* doc) {
  const DKDict* dict = restrictions(doc);
  for (std::uint32_t i = 0; dict && i < dict->count; ++i) {
    if (dict->entries[i].key != kTemplate && dkDocResolve(doc, dict->entries[i].value).asBool()) return true;
  }
  return false;
}

bool dkDocIsTemplate(DKDoc* doc) {
  return dkDictGet(restrictions(doc), kTemplate).type == DKType::Bool;
}

void dkDocClearTemplate(DKDoc* doc) {
  if (dkDictRemove(restrictions(doc), kTemplate)) dkDocSetModified(doc);
}
