// The files stand in the document's tree of embedded files, which is written as one array in the order of its keys.
// What order people see says the number VelnoSort in each file's fields.
#include "dkd/document/dkportfolio.h"

#include <algorithm>
#include <filesystem>
#include <set>

#include "dkd/document/dkpage.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/object/dknumtree.h"
#include "global/icharcase.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkprogress.h"
#include "global/vnkutils.h"

namespace {

const DKName kSort = dkNameCreate("Sort"), kSchema = dkNameCreate("Schema"), kVelnoSort = dkNameCreate("VelnoSort"),
             kCI = dkNameCreate("CI"), kUF = dkNameCreate("UF"), kEmbeddedFiles = dkNameCreate("EmbeddedFiles");

constexpr std::pair<std::string_view, std::string_view> kTypes[] = {
    {"pdf", "application/pdf"},
    {"png", "image/png"},
    {"tif", "image/tiff"},
    {"tiff", "image/tiff"},
    {"jpg", "image/jpeg"},
    {"jpeg", "image/jpeg"},
    {"bmp", "image/bmp"},
    {"mp3", "audio/mpeg"},
    {"avi", "video/avi"},
    {"3gp", "video/3gpp"},
    {"m4v", "video/x-m4v"},
    {"txt", "text/plain"},
    {"xls", "application/vnd.ms-excel"},
    {"odt", "application/vnd.oasis.opendocument.text"},
    {"ods", "application/vnd.oasis.opendocument.spreadsheet"},
    {"doc", "application/msword"},
    {"ppt", "application/vnd.ms-powerpoint"},
    {"docx", "application/vnd.openxmlformats-officedocument.wordprocessingml.document"},
};

// What other programs show in place of the list.
constexpr std::string_view kCover =
    "BT /F1 14 Tf 72 700 Td (This document is a portfolio of several files.) Tj "
    "0 -22 Td /F1 11 Tf (To see them, open it in a program that lists attachments.) Tj ET\n";

void putCover(DKDoc* doc) {
  DKPage* page = dkDocGetPage(doc, 0);
  DKDict* font = dkDictCreate(doc, doc->pool);
  dkDictPut(font, DKN.Type, DKObj(DKN.Font));
  dkDictPut(font, DKN.Subtype, DKObj(DKN.Type1));
  dkDictPut(font, DKN.BaseFont, DKObj(dkNameCreate("Helvetica")));
  dkDictPut(dkDictMakeDict(dkDictMakeDict(page->dict, DKN.Resources), DKN.Font), dkNameCreate("F1"), DKObj(font));
  const DKRef content = dkDocAddObj(doc, DKObj(dkStreamCreate(doc, doc->pool, nullptr, kCover)));
  dkDictPut(page->dict, DKN.Contents, DKObj::Ref(content));
  doc->pages[0].page.reset();
}

// ---- Files to be taken in

struct Item {
  std::string name, type;
  std::string bytes;
};

int readItems(const std::string& path, std::vector<Item>& items) {
  std::unique_ptr<DKDoc> doc;
  {
    const VNKErrorGuard guard;
    if (dkDocOpen(path, {}, doc) != 0) doc.reset();  // it may be none, damaged or locked: its bytes go in all the same
  }
  if (!doc || !dkDocHasCollectionFiles(doc.get())) {
    const std::string_view type = doc ? "application/pdf" : collectionPathMimeType(path);
    if (type.empty()) return vnkErrorSet(VNK_UNEXPECTED_FORMAT, "Portfolios can't hold files like '%s'", path.c_str());
    items.push_back({std::filesystem::path(path).filename(), std::string(type), {}});
    return vnkReadFile(path, items.back().bytes);
  }
  const std::size_t count = dkDocGetCollectionFiles(doc.get()).size();
  for (std::size_t i = 0; i < count; ++i) {
    Item item{dkDocGetCollectionFiles(doc.get())[i].name, {}, {}};
    item.type = collectionPathMimeType(item.name);
    if (const int error = dkDocReadCollectionFile(doc.get(), i, item.bytes)) return error;
    items.push_back(std::move(item));
  }
  return 0;
}

int readAll(const std::vector<std::string>& paths, VNKProgress* progress, std::vector<Item>& items) {
  for (std::size_t i = 0; i < paths.size(); ++i) {
    if (progress) {
      progress->Status(0, "Adding sub-file %zu of %zu", i + 1, paths.size());
      if (progress->CheckCancel()) return VNK_CANCEL;
    }
    if (const int error = readItems(paths[i], items)) return error;
    if (progress) progress->Add(progress->total() / static_cast<double>(paths.size()));
  }
  return 0;
}

// ---- The tree of names

std::vector<DKNameTreeEntry> readTree(DKDoc* doc) {
  return dkNameTreeRead(dkDictGetDict(dkDictGetDict(doc->catalog, DKN.Names), kEmbeddedFiles));
}

// Readers search by halves, so the order is that of the keys' bytes.
void writeTree(DKDoc* doc, std::vector<DKNameTreeEntry> entries) {
  std::ranges::stable_sort(entries, {}, &DKNameTreeEntry::key);
  DKArray* names = dkArrayCreate(doc, doc->pool, static_cast<std::uint32_t>(2 * entries.size()));
  for (const DKNameTreeEntry& entry : entries) {
    dkArrayAppend(names, DKObj(dkStringCreate(doc->pool, entry.key)));
    dkArrayAppend(names, entry.value);
  }
  DKDict* tree = dkDictCreate(doc, doc->pool);
  dkDictPut(tree, DKN.Names, DKObj::Ref(dkDocAddObj(doc, DKObj(names))));
  dkDictPut(dkDictMakeDict(doc->catalog, DKN.Names), kEmbeddedFiles, DKObj::Ref(dkDocAddObj(doc, DKObj(tree))));
}

std::string withMark(const std::string& name) {
  std::string bytes = "\xFE\xFF";
  for (const ichar unit : utf8toistr(name)) {
    bytes += static_cast<char>(unit >> 8);
    bytes += static_cast<char>(unit & 0xFF);
  }
  return bytes;
}

DKObj makeFileSpec(DKDoc* doc, const Item& item) {
  VNKChain& pool = doc->pool;
  DKDict* parameters = dkDictCreate(doc, pool);
  dkDictPut(parameters, DKN.Size, DKObj(static_cast<std::int64_t>(item.bytes.size())));
  DKDict* dict = dkDictCreate(doc, pool);
  dkDictPut(dict, DKN.Type, DKObj(dkNameCreate("EmbeddedFile")));
  if (!item.type.empty()) dkDictPut(dict, DKN.Subtype, DKObj(dkNameCreate(item.type)));
  dkDictPut(dict, DKN.Params, DKObj(parameters));
  const DKRef data = dkDocAddObj(doc, DKObj(dkStreamCreate(doc, pool, dict, item.bytes)));

  DKDict* fileSpec = dkDictCreate(doc, pool);
  const DKObj name(dkStringCreateText(pool, utf8toistr(item.name)));
  dkDictPut(fileSpec, DKN.Type, DKObj(dkNameCreate("Filespec")));
  dkDictPut(fileSpec, dkNameCreate("Desc"), DKObj(dkStringCreate(pool, "")));
  dkDictPut(fileSpec, DKN.F, name);
  dkDictPut(fileSpec, kUF, name);
  dkDictPut(dkDictMakeDict(fileSpec, DKN.EF), DKN.F, DKObj::Ref(data));
  return DKObj::Ref(dkDocAddObj(doc, DKObj(fileSpec)));
}

// ---- The order that people see

void putSchema(DKDoc* doc) {
  DKDict* collection = dkDictGetDict(doc->catalog, DKN.Collection);
  DKDict* schema = dkDictMakeDict(collection, kSchema);
  if (!dkDictFind(schema, kVelnoSort)) {
    DKDict* field = dkDictCreate(doc, doc->pool);
    dkDictPut(field, DKN.Subtype, DKObj(DKN.N));
    dkDictPut(field, DKN.N, DKObj(dkStringCreate(doc->pool, kVelnoSort->view())));
    dkDictPut(field, dkNameCreate("V"), DKObj(false));  // no column of its own elsewhere
    dkDictPut(field, dkNameCreate("E"), DKObj(true));
    dkDictPut(schema, kVelnoSort, DKObj(field));
  }
  DKDict* sort = dkDictCreate(doc, doc->pool);
  dkDictPut(sort, DKN.S, DKObj(kVelnoSort));
  dkDictPut(collection, kSort, DKObj(sort));
}

// The fields may be shared, so each file gets its own.
void setSortIndex(DKDict* fileSpec, std::size_t index) {
  DKDict* fields = dkDictCopy(fileSpec->doc, fileSpec->doc->pool, dkDictGetDict(fileSpec, kCI));
  dkDictPut(fields, kVelnoSort, DKObj(static_cast<std::int64_t>(index)));
  dkDictPut(fileSpec, kCI, DKObj(fields));
}

void setOrder(DKDoc* doc, const std::vector<DKDict*>& fileSpecs) {
  putSchema(doc);
  for (std::size_t i = 0; i < fileSpecs.size(); ++i) setSortIndex(fileSpecs[i], i);
}

std::vector<DKDict*> orderOf(DKDoc* doc) {
  std::vector<DKDict*> fileSpecs;
  for (const DKCollectionFile& file : dkDocGetCollectionFiles(doc)) fileSpecs.push_back(file.fileSpec);
  return fileSpecs;
}

void addItems(DKDoc* doc, std::vector<Item>& items) {
  std::vector<DKDict*> order = orderOf(doc);
  std::set<std::string> taken;
  for (const DKCollectionFile& file : dkDocGetCollectionFiles(doc)) taken.insert(vnkStrLower(file.name));
  std::vector<DKNameTreeEntry> tree = readTree(doc);
  for (Item& item : items) {
    item.name = collectionFreeName(item.name, taken);
    const DKObj fileSpec = makeFileSpec(doc, item);
    tree.push_back({dkStringCreate(doc->pool, withMark(item.name))->view(), fileSpec});
    order.push_back(dkDocResolve(doc, fileSpec).asDict());
  }
  writeTree(doc, std::move(tree));
  setOrder(doc, order);
  dkDocSetModified(doc);
  dkDocReadCollectionAnew(doc);
}

int checkIndex(DKDoc* portfolio, std::size_t index) {
  return index < dkDocGetCollectionFiles(portfolio).size()
             ? 0
             : vnkErrorSet(VNK_OUT_OF_RANGE, "The portfolio has no such file");
}

}  // namespace

std::string_view collectionPathMimeType(std::string_view path) {
  std::string stem, extension;
  splitExtension(path, stem, extension);
  const std::string lower = vnkStrLower(extension);
  const auto* found = std::ranges::find(kTypes, lower, [](const auto& each) { return each.first; });
  return found == std::end(kTypes) ? std::string_view() : found->second;
}

std::string collectionFreeName(const std::string& name, std::set<std::string>& taken) {
  const std::filesystem::path path(name);
  std::string result = name;
  for (int i = 2; !taken.insert(vnkStrLower(result)).second; ++i)
    result = path.stem().string() + "-" + std::to_string(i) + path.extension().string();
  return result;
}

int dkDocCreatePortfolio(const std::vector<std::string>& paths, VNKProgress* progress, std::unique_ptr<DKDoc>& doc) {
  std::vector<Item> items;
  if (const int error = readAll(paths, progress, items)) return error;
  if (items.empty()) return vnkErrorSet(VNK_OUT_OF_RANGE, "A portfolio needs a file");
  std::unique_ptr<DKDoc> made = dkDocCreate(612, 792);
  putCover(made.get());
  DKDict* collection = dkDictCreate(made.get(), made->pool);
  dkDictPut(collection, DKN.Type, DKObj(DKN.Collection));
  dkDictPut(collection, DKN.D, DKObj(dkStringCreate(made->pool, withMark(items[0].name))));
  dkDictPut(collection, dkNameCreate("View"), DKObj(dkNameCreate("T")));
  dkDictPut(made->catalog, DKN.Collection, DKObj::Ref(dkDocAddObj(made.get(), DKObj(collection))));
  addItems(made.get(), items);
  doc = std::move(made);
  return 0;
}

bool dkPortfolioTakes(const std::string& path) {
  if (!std::filesystem::is_regular_file(std::filesystem::path(path))) return false;
  if (!collectionPathMimeType(path).empty()) return true;
  const VNKErrorGuard guard;
  std::unique_ptr<DKDoc> doc;
  return dkDocOpen(path, {}, doc) == 0;
}

int dkDocAddToPortfolio(DKDoc* portfolio, const std::vector<std::string>& paths, VNKProgress* progress) {
  std::vector<Item> items;
  if (const int error = readAll(paths, progress, items)) return error;
  addItems(portfolio, items);
  return 0;
}

int dkDocDeletePortfolio(DKDoc* portfolio, std::size_t index) {
  if (const int error = checkIndex(portfolio, index)) return error;
  const std::vector<DKCollectionFile>& files = dkDocGetCollectionFiles(portfolio);
  if (files.size() == 1) return vnkErrorSet(VNK_NOT_AVAILABLE, "The last file of a portfolio can't be removed");
  const bool initial = dkDocGetCollectionInitial(portfolio) == static_cast<int>(index);
  const DKDict* fileSpec = files[index].fileSpec;
  std::vector<DKNameTreeEntry> tree = readTree(portfolio);
  std::erase_if(
      tree, [&](const DKNameTreeEntry& entry) { return dkDocResolve(portfolio, entry.value).asDict() == fileSpec; });
  if (initial) {
    const std::string next = files[index == 0 ? 1 : 0].name;
    dkDictPut(dkDictGetDict(portfolio->catalog, DKN.Collection), DKN.D,
              DKObj(dkStringCreate(portfolio->pool, withMark(next))));
  }
  writeTree(portfolio, std::move(tree));
  dkDocSetModified(portfolio);
  dkDocReadCollectionAnew(portfolio);
  return 0;
}

int dkDocMovePortfolioMember(DKDoc* portfolio, std::size_t index, std::size_t target, bool before) {
  if (const int error = checkIndex(portfolio, std::max(index, target))) return error;
  if (index == target) return 0;
  std::vector<DKDict*> order = orderOf(portfolio);
  DKDict* moved = order[index];
  DKDict* beside = order[target];
  std::erase(order, moved);
  order.insert(std::ranges::find(order, beside) + (before ? 0 : 1), moved);
  setOrder(portfolio, order);
  dkDocSetModified(portfolio);
  dkDocReadCollectionAnew(portfolio);
  return 0;
}
