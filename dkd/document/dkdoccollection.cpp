// The members are the document's embedded files. Which of their fields sort the list, the Sort entry of the Collection
// says; values that are alike leave it to the next field, and in the end to the name.
#include "dkd/document/dkdoccollection.h"

#include <algorithm>
#include <optional>

#include "dkd/document/dkdocpages.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/object/dknumtree.h"
#include "dkd/save/dkkept.h"
#include "dkd/save/dksave.h"
#include "global/icharcase.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkutils.h"

namespace {

using Files = std::vector<DKCollectionFile>;

const DKName kSort = dkNameCreate("Sort"), kCI = dkNameCreate("CI"), kUF = dkNameCreate("UF"),
             kCheckSum = dkNameCreate("CheckSum"), kEmbeddedFiles = dkNameCreate("EmbeddedFiles");

// PDF files hardly shrink when they are packed, so those that are open together never get this large in a sound
// portfolio.
constexpr std::uint64_t kMembersFree = std::uint64_t{256} << 20, kMembersPerByte = 20;

// Kept in the document's cache. `read` tells a list that is empty from one that was not read yet,
// so a document without members is looked through once. `initial` is an index into the sorted
// `files`, and it goes stale when that list is reordered.
struct Collection {
  bool read = false;
  Files files;
  int initial = -1;
};

// Hangs on a member and points back to its portfolio. The portfolio owns the member through
// DKCollectionFile::doc, so this pointer owns nothing, and it holds only as long as the portfolio
// lives.
struct Parent {
  DKDoc* portfolio = nullptr;
};

DKCollectionFile::Kind kindOf(std::string_view name) {
  using Kind = DKCollectionFile::Kind;
  static constexpr std::pair<std::string_view, Kind> kKinds[] = {
      {"", Kind::NoExtension}, {"pdf", Kind::PDF},   {"png", Kind::Image},  {"tif", Kind::Image},
      {"tiff", Kind::Image},   {"jpg", Kind::Image}, {"jpeg", Kind::Image}, {"bmp", Kind::Image},
      {"mp3", Kind::Media},    {"avi", Kind::Media}, {"3gp", Kind::Media},  {"m4v", Kind::Media}};
  // The extension is compared in lower case and without its dot: "Scan.TIFF" gives "tiff" and so
  // Image, a name without an extension matches the empty entry, and "notes.txt" is in no entry and
  // becomes Other.
  std::string stem, extension;
  splitExtension(name, stem, extension);
  const std::string lower = vnkStrLower(extension);
  const auto found = std::ranges::find(kKinds, lower, [](const auto& each) { return each.first; });
  return found == std::end(kKinds) ? Kind::Other : found->second;
}

// Members can be filed in folders, whose number then stands before the name: "<2>report.pdf".
std::string nameOf(std::string_view key) {
  const std::string text = istrtoUTF8(dkString2ichar(key));
  // What follows the first '>' becomes the name when it is longer than 4 bytes. "<2>report.pdf"
  // leaves 10 bytes and becomes "report.pdf"; "<2>a.b" leaves 3 and stays whole, its folder number
  // included.
  const std::size_t end = text.find('>');
  std::string name = end != text.npos && text.size() - end - 1 > 4 ? text.substr(end + 1) : text;
  // It may come to be the name of a file; a hidden one could be run at the next login.
  for (char& c : name) {
    if (c == '/' || c == '\\' || static_cast<unsigned char>(c) < 32) c = '_';
  }
  // Comes after the separators are replaced: "../x" is first ".._x" and then "_._x".
  if (name.starts_with('.')) name[0] = '_';
  return name;
}

DKStream* dataOf(const DKCollectionFile& file) {
  // The stream under F goes before the one under UF. The result is nullptr when neither is a
  // stream; collectionOf leaves such entries out, which is why the functions that work on listed
  // members use the result without a check.
  const DKDict* streams = dkDictGetDict(file.fileSpec, DKN.EF);
  DKStream* data = dkDictGet(streams, DKN.F).asStream();
  return data ? data : dkDictGet(streams, kUF).asStream();
}

// Less than, equal to or greater than 0. Values of different types follow the order of the types.
int compareValues(const DKObj& a, const DKObj& b) {
  const auto order = [](const auto& x, const auto& y) { return x < y ? -1 : y < x ? 1 : 0; };
  // Whole and real numbers are compared by value before the types are looked at, so 2 stands
  // before 2.5 although their types may differ.
  if (a.isNumber() && b.isNumber()) return order(a.asReal(), b.asReal());
  if (a.type != b.type) return order(a.type, b.type);
  if (a.type == DKType::Name) return order(a.name->view(), b.name->view());
  if (a.type == DKType::String) return order(dkString2ichar(a.asString()), dkString2ichar(b.asString()));
  return 0;
}

struct SortField {
  DKName name;
  bool ascending;
};

std::vector<SortField> sortFields(const DKDict* sort) {
  std::vector<SortField> fields;
  // S is one name or an array of names, and A one flag or an array of flags. A single flag holds
  // for every field: with S [X Y] and A false both descend, with A [true false] X ascends and Y
  // descends.
  const DKObj names = dkDictGet(sort, DKN.S), ascending = dkDictGet(sort, DKN.A);
  if (names.type == DKType::Name) fields.push_back({names.name, ascending.asBool(true)});
  for (std::uint32_t i = 0; i < dkArrayGetCount(names.asArray()); ++i) {
    const bool up =
        ascending.type == DKType::Array ? dkArrayGet(ascending.array, i).asBool(true) : ascending.asBool(true);
    // An entry that is no name is skipped, but `i` goes on counting, so the later names keep the
    // flags at their own places.
    if (const DKName name = dkArrayGet(names.array, i).asName()) fields.push_back({name, up});
  }
  return fields;
}

void sortFiles(Files& files, const std::vector<SortField>& fields) {
  // A value can stand in a dictionary, together with a text to be shown before it.
  const auto value = [](const DKCollectionFile& file, DKName field) {
    const DKObj found = dkDictGet(file.fields, field);
    return found.type == DKType::Dict ? dkDictGet(found.dict, DKN.D) : found;
  };
  std::ranges::stable_sort(files, [&](const DKCollectionFile& a, const DKCollectionFile& b) {
    for (const SortField& field : fields) {
      const DKObj x = value(a, field.name), y = value(b, field.name);
      // Decided before the direction is looked at, so files without the value come last in a
      // descending list too. When both lack it, compareValues finds them alike and the next field
      // decides.
      if (x.isNull() != y.isNull()) return y.isNull();  // files without the value come last
      if (const int order = compareValues(x, y)) return field.ascending ? order < 0 : order > 0;
    }
    // Without regard to case. Files that are alike even here keep the order of the name tree,
    // because the sort is stable.
    return vnkStrLower(a.name) < vnkStrLower(b.name);
  });
}

Collection& collectionOf(DKDoc* doc) {
  Collection& collection = dkDocCache<Collection>(doc);
  if (collection.read) return collection;
  // Set before the reading, so that a document without a Collection entry returns at the check
  // above from now on.
  collection.read = true;
  const DKDict* dict = dkDictGetDict(doc->catalog, DKN.Collection);
  if (!dict) return collection;
  for (const DKNameTreeEntry& entry :
       dkNameTreeRead(dkDictGetDict(dkDictGetDict(doc->catalog, DKN.Names), kEmbeddedFiles))) {
    DKCollectionFile file;
    file.fileSpec = dkDocResolve(doc, entry.value).asDict();
    file.name = nameOf(entry.key);
    file.kind = kindOf(file.name);
    file.fields = dkDictGetDict(file.fileSpec, kCI);
    // An entry without data is no member. From here on every file in the list has a stream, which
    // opening, reading and replacing its data rely on.
    if (dataOf(file)) collection.files.push_back(std::move(file));
  }
  const DKDict* sort = dkDictGetDict(dict, kSort);
  const DKObj by = dkDictGet(sort, DKN.S);
  // Without a Sort entry the field list is empty and the files are sorted by name. With a Sort
  // entry whose S is neither a name nor an array, the order of the name tree stays.
  if (!sort || by.type == DKType::Name || by.type == DKType::Array) sortFiles(collection.files, sortFields(sort));
  if (const DKObj initial = dkDictGet(dict, DKN.D); initial.type == DKType::String) {
    // Looked up after the sort, since the result is a place in the sorted list. The key passes
    // through nameOf like those of the files, so a folder number does not keep them from matching.
    // Of several files with one name the first is taken.
    const auto found = std::ranges::find(collection.files, nameOf(initial.asString()), &DKCollectionFile::name);
    if (found != collection.files.end()) collection.initial = static_cast<int>(found - collection.files.begin());
  }
  return collection;
}

// The new bytes become an object of their own: the old one may serve elsewhere.
void replaceData(DKDoc* doc, const DKCollectionFile& file, const std::string& bytes, DKKeptObjects* kept) {
  VNKChain& pool = kept ? kept->pool : doc->pool;
  // The dictionary and its Params are both copied before they are changed, so that the old stream
  // keeps its own size and date. With `kept` the copies live in its pool instead of the
  // document's.
  DKDict* dict = dkDictCopy(doc, pool, dataOf(file)->dict);
  DKDict* parameters = dkDictCopy(doc, pool, dkDictGetDict(dict, DKN.Params));
  dkDictPut(parameters, DKN.Size, DKObj(static_cast<std::int64_t>(bytes.size())));
  dkDictPut(parameters, DKN.ModDate, DKObj(dkStringCreate(pool, pdDateNow())));
  // The sum belongs to the old bytes and would contradict the new ones.
  dkDictRemove(parameters, kCheckSum);
  dkDictPut(dict, DKN.Params, DKObj(parameters));
  const DKObj data(dkStreamCreate(doc, pool, dict, bytes));
  const DKObj ref = DKObj::Ref(kept ? kept->Add(doc, data) : dkDocAddObj(doc, data));
  DKDict* streams = dkDictGetDict(file.fileSpec, DKN.EF);
  // Has to come before the entries below are put, because `kept` needs the dictionary as it was to
  // bring it back after the copy is written.
  if (kept) kept->Keep(streams);
  dkDictPut(streams, DKN.F, ref);
  // Both entries must name the new stream, or a reader that prefers UF would still find the old
  // data. A file specification without UF gets none.
  if (dkDictFind(streams, kUF)) dkDictPut(streams, kUF, ref);
}

}  // namespace

std::vector<DKCollectionFile>& dkDocGetCollectionFiles(DKDoc* doc) {
  return collectionOf(doc).files;
}
bool dkDocHasCollectionFiles(DKDoc* doc) {
  return !collectionOf(doc).files.empty();
}
int dkDocGetCollectionInitial(DKDoc* doc) {
  return collectionOf(doc).initial;
}

void dkDocReadCollectionAnew(DKDoc* doc) {
  Collection& collection = dkDocCache<Collection>(doc);
  Files before = std::exchange(collection.files, {});
  // Without this, collectionOf would return at once with the emptied list.
  collection.read = false;
  collection.initial = -1;
  for (DKCollectionFile& file : collectionOf(doc).files) {
    // A member is recognised by the address of its file specification, so it keeps its opened
    // document even when its name or place in the list changed. Documents whose entry is gone are
    // let go with `before`, together with their changes unless someone else holds them.
    const auto known = std::ranges::find(before, file.fileSpec, &DKCollectionFile::fileSpec);
    if (known != before.end()) file.doc = std::move(known->doc);
  }
}

int dkDocOpenCollectionFile(DKDoc* portfolio, std::size_t index, istrview password, DKDoc*& member) {
  Files& files = dkDocGetCollectionFiles(portfolio);
  if (index >= files.size()) return vnkErrorSet(VNK_OUT_OF_RANGE, "The portfolio has no such file");
  DKCollectionFile& file = files[index];
  // A member that is open is handed out as it is, with its changes, and the password is not looked
  // at again.
  if (!file.doc) {
    DKStreamData data;
    if (const int error = dkStreamDecode(dataOf(file), data)) return error;
    const std::uint64_t size = data.bytes.size();
    std::uint64_t opened = 0;
    for (const DKCollectionFile& each : files) opened += each.doc ? each.doc->source->size() : 0;
    // Sizes are those of the unpacked files. A portfolio of 10 MiB may have 256 + 20 * 10 = 456
    // MiB of members open at a time; with 400 MiB open, one of 60 MiB is refused.
    if (opened + size > kMembersFree + kMembersPerByte * portfolio->source->size())
      return vnkErrorSet(VNK_LIMIT, "The files of this portfolio are too large together");
    std::unique_ptr<DKDoc> doc;
    if (const int error = dkDocOpenSource(VNKSource::FromMemory(std::move(data.bytes)), password, doc)) return error;
    dkDocSetCollectionMember(portfolio, index, std::move(doc));
  }
  member = file.doc.get();
  return 0;
}

void dkDocSetCollectionMember(DKDoc* portfolio, std::size_t index, std::shared_ptr<DKDoc> member) {
  // The index is not checked here and has to be in range. The path becomes the bare name of the
  // member, since it has no place on the disk, and the document that was there before is released.
  DKCollectionFile& file = dkDocGetCollectionFiles(portfolio)[index];
  member->path = file.name;
  dkDocCache<Parent>(member.get()).portfolio = portfolio;
  file.doc = std::move(member);
}

DKDoc* dkDocGetCollectionParent(const DKDoc* member) {
  // Searched by hand instead of through dkDocCache, which would hang an empty record on every
  // document that is asked, and needs one that can be changed.
  const auto found = member->caches.find(std::type_index(typeid(Parent)));
  return found == member->caches.end() ? nullptr : static_cast<const Parent*>(found->second.get())->portfolio;
}

int dkDocReadCollectionFile(DKDoc* portfolio, std::size_t index, std::string& bytes) {
  const Files& files = dkDocGetCollectionFiles(portfolio);
  if (index >= files.size()) return vnkErrorSet(VNK_OUT_OF_RANGE, "The portfolio has no such file");
  DKStreamData data;
  if (const int error = dkStreamDecode(dataOf(files[index]), data)) return error;
  // Handed over before the damage is reported, so that the caller can use the part that was read
  // although it gets an error.
  bytes = std::move(data.bytes);
  const std::string& name = files[index].name;
  return data.damaged ? vnkErrorSet(VNK_INVALID_DATA, "'%s' is damaged, and its end may be missing", name.c_str()) : 0;
}

int dkDocExtractCollectionFile(DKDoc* portfolio, std::size_t index, const std::string& path) {
  std::string bytes;
  const int damage = dkDocReadCollectionFile(portfolio, index, bytes);
  // Nothing is written when nothing could be read. An empty member without damage still becomes an
  // empty file, and a damaged one is written as far as it goes. If writing fails, that error goes
  // before the damage.
  if (damage && bytes.empty()) return damage;
  const int error = vnkWriteFile(path, bytes);
  return error ? error : damage;
}

// A member can be a portfolio itself.
bool dkCollectionFileIsModified(const DKCollectionFile& file) {
  return file.doc && (dkDocIsModified(file.doc.get()) ||
                      std::ranges::any_of(dkDocGetCollectionFiles(file.doc.get()), dkCollectionFileIsModified));
}

bool dkDocCollectionIsModified(DKDoc* doc) {
  DKDoc* parent = dkDocGetCollectionParent(doc);
  // A member asks through its portfolio, so a change in one of its siblings counts as well.
  return std::ranges::any_of(dkDocGetCollectionFiles(parent ? parent : doc), dkCollectionFileIsModified);
}

int dkDocCollectionPageCount(DKDoc* doc) {
  if (!dkDocHasCollectionFiles(doc)) return dkDocGetPageCount(doc);
  const VNKErrorGuard guard;
  int count = 0;
  for (std::size_t i = 0; i < dkDocGetCollectionFiles(doc).size(); ++i) {
    DKDoc* member;
    // Opened with an empty password; a member that fails adds nothing. One that was opened before
    // with its password is counted, since it is not opened again. The members stay open
    // afterwards.
    if (dkDocGetCollectionFiles(doc)[i].kind == DKCollectionFile::Kind::PDF &&
        dkDocOpenCollectionFile(doc, i, {}, member) == 0)
      count += dkDocGetPageCount(member);
  }
  return count;
}

int dkDocJoinCollection(std::unique_ptr<DKDoc>& doc) {
  DKDoc* portfolio = doc.get();
  const auto isPDF = [](const DKCollectionFile& file) { return file.kind == DKCollectionFile::Kind::PDF; };
  if (std::ranges::none_of(dkDocGetCollectionFiles(portfolio), isPDF)) return 0;
  std::unique_ptr<DKDoc> made = dkDocCreate(1, 1);
  for (std::size_t i = 0; i < dkDocGetCollectionFiles(portfolio).size(); ++i) {
    if (!isPDF(dkDocGetCollectionFiles(portfolio)[i])) continue;
    DKDoc* member;
    if (const int error = dkDocOpenCollectionFile(portfolio, i, portfolio->password, member)) return error;
    const int last = dkDocGetPageCount(member) - 1;
    if (const int error = dkDocInsertPages(made.get(), dkDocGetPageCount(made.get()), member, 0, last)) return error;
  }
  // The blank page that dkDocCreate made can go only now: dkDocDeletePages refuses to take the
  // last page of a document.
  if (const int error = dkDocDeletePages(made.get(), 0, 0)) return error;
  dkDocSetUnmodified(made.get());
  made->path = portfolio->path;
  made->password = portfolio->password;
  // This destroys the portfolio and lets go of its opened members, so pointers to them end here.
  // Any error above returns earlier and leaves `doc` as it was.
  doc = std::move(made);
  return 0;
}

int dkDocStoreCollection(DKDoc* portfolio, VNKProgress* progress, const DKSaveOptions& options, DKKeptObjects* kept) {
  for (const DKCollectionFile& file : dkDocGetCollectionFiles(portfolio)) {
    if (!file.selected || !dkCollectionFileIsModified(file)) continue;
    std::optional<DKModifyLock> copy;
    // While a copy is written, nothing counts as a change of the member. The lock ends with this
    // round of the loop.
    if (kept) copy.emplace(file.doc.get());
    VNKMemoryOutput out;
    if (const int error = dkDocWrite(file.doc.get(), out, progress, options)) return error;
    const std::string bytes = out.Take();
    if (out.error()) return out.error();
    replaceData(portfolio, file, bytes, kept);
  }
  return 0;
}
