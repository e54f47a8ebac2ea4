// Rebuilds a damaged object table: every "n g obj" in the file is an object, the last one of a number wins, and the
// object streams are looked into.
#include "dkd/file/dkxrefrepair.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "dkd/document/dkdoc.h"
#include "dkd/document/dkdocsecurity.h"
#include "dkd/document/dksettings.h"
#include "dkd/file/dkscan.h"
#include "dkd/file/dkstream.h"
#include "dkd/file/dkxref.h"
#include "dkd/object/dknames.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkprogress.h"
#include "global/vnkutils.h"

namespace {

constexpr std::uint64_t kLargestNumber = 1u << 23;
constexpr std::uint64_t kMostEndless = std::uint64_t{32} << 20;  // bytes

struct FoundStream {
  std::uint32_t number;
  std::uint64_t offset;
};

class Repair {
 public:
  explicit Repair(DKDoc* doc) : doc_(doc), table_(doc->xref) {}

  int Run() {
    if (const int error = ReadAll()) return error;
    NoteNamed();
    doc_->headerOffset = 0;
    KeepMadeObjects();
    // Trailers stand between objects. Those within one belong to a file that it holds.
    std::size_t behind = 0;
    for (std::size_t at = text_.find("obj"); at != std::string_view::npos; at = text_.find("obj", behind)) {
      FindTrailers(behind, at);
      behind = Object(at);
      if (Stops(behind)) return VNK_CANCEL;
    }
    FindTrailers(behind, text_.size());
    if (!table_.trailer) table_.trailer = dkDictCreate(doc_, doc_->pool);
    if (table_.entries.empty()) return vnkErrorSet(VNK_PARSING, "XREF Table not created");
    if (!doc_->security) {
      if (const int error = dkDocLoadSecurity(doc_)) return error;
    }
    for (const FoundStream& stream : streams_) IndexStream(stream);
    for (const auto& [number, place] : named_)
      if (table_.entries[number].kind != DKXRefEntry::InFile || table_.entries[number].place != place) ++table_.forgave;
    return FindRoot();
  }

 private:
  // Piece by piece: disks and networks can be slow.
  int ReadAll() {
    constexpr std::uint64_t kPiece = 16 << 20;
    const std::uint64_t size = doc_->source->size();
    for (std::uint64_t at = 0; at < size; at += kPiece) {
      if (!doc_->source->Data(at, std::min(kPiece, size - at)))
        return vnkErrorSet(VNK_READ_FAILED, "Cannot read the file");
      if (Stops(at)) return VNK_CANCEL;
    }
    text_ = {reinterpret_cast<const char*>(doc_->source->Data(0, size)), size};
    return 0;
  }

  bool Stops(std::uint64_t at) const {
    VNKProgress* progress = dkSettings().openProgress;
    if (!progress) return false;
    progress->Percent(0, "Repairing file ", static_cast<double>(doc_->source->size()), static_cast<double>(at));
    return progress->Poll();
  }

  // Other programs go by what is left of the table as long as they miss nothing.
  void NoteNamed() {
    for (std::uint32_t i = 0; i < table_.entries.size(); ++i) {
      const std::uint64_t place = table_.entries[i].place + doc_->headerOffset;
      if (table_.entries[i].kind == DKXRefEntry::InFile && dkIsObjectAt(doc_, place, i)) named_.emplace_back(i, place);
    }
  }

  // What the program made or changed since the file was opened stays.
  void KeepMadeObjects() {
    for (DKXRefEntry& entry : table_.entries) {
      if (entry.kind == DKXRefEntry::Made || entry.state == DKXRefEntry::Loaded) continue;
      entry = {};
    }
  }

  // Looks at the "obj" at `word`; gives the place where the search goes on.
  std::size_t Object(std::size_t word) {
    std::size_t at = word;
    std::uint64_t generation, number;
    if (!NumberBefore(at, generation) || !NumberBefore(at, number) || number >= kLargestNumber || generation > 65535)
      return word + 3;
    Set(static_cast<std::uint32_t>(number), DKXRefEntry::InFile, at, static_cast<std::uint32_t>(generation));
    // What a stream holds may look like objects: files in files do.
    VNKChain scratch;
    DKScanner scanner(text_.substr(word + 3));
    const DKDict* dict = Dictionary(scanner, scratch);
    if (!dict) return word + 3;
    Note(dict, static_cast<std::uint32_t>(number), at);
    if (scanner.cutShort()) return word + 3;  // it has no end, and others may lie in it
    std::size_t next = word + 3 + scanner.position();
    if (!scanner.Accept("stream")) return next;
    next = word + 3 + dkStreamDataPosition(scanner);
    const DKObj* length = dkDictFind(dict, DKN.Length);
    if (length && length->type == DKType::Int && dkIsStreamEnd(doc_, next, length->integer))
      return next + static_cast<std::size_t>(length->integer);
    const std::size_t end = dkFindStreamEnd(doc_, next);
    return end == text_.size() ? next : end;
  }

  // The dictionary that comes next. Damaged ones that go on to the end of the file are read only so often.
  const DKDict* Dictionary(DKScanner& scanner, VNKChain& scratch) {
    if (!scanner.Accept("<<") || endless_ > kMostEndless) return nullptr;
    scanner.Seek(0);
    scanner.SetTarget(nullptr, scratch);
    DKObj value;
    scanner.Value(value);
    if (scanner.cutShort()) endless_ += scanner.size();
    return value.asDict();
  }

  // The number that ends before `at`, behind at least one blank; moves `at` to its first digit.
  bool NumberBefore(std::size_t& at, std::uint64_t& number) const {
    std::size_t end = at;
    while (end > 0 && dkIsSpace(static_cast<unsigned char>(text_[end - 1]))) --end;
    if (end == at && end != 0 && !vnkIsDigit(text_[end - 1])) return false;
    std::size_t start = end;
    while (start > 0 && vnkIsDigit(text_[start - 1]) && end - start < 10) --start;
    if (start == end) return false;
    number = 0;
    for (std::size_t i = start; i < end; ++i) number = number * 10 + static_cast<std::uint64_t>(text_[i] - '0');
    at = start;
    return true;
  }

  void Set(std::uint32_t number, DKXRefEntry::Kind kind, std::uint64_t place, std::uint32_t generation) {
    if (number >= table_.entries.size()) table_.entries.resize(number + 1);
    DKXRefEntry& entry = table_.entries[number];
    if (entry.kind == DKXRefEntry::Made || entry.state == DKXRefEntry::Loaded) return;
    entry.known = true;
    entry.kind = kind;
    entry.place = place;
    entry.generation = generation;
  }

  void Note(const DKDict* dict, std::uint32_t number, std::uint64_t offset) {
    const DKObj* type = dkDictFind(dict, DKN.Type);
    if (!type) return;
    if (type->isName(DKN.ObjStm)) streams_.push_back({number, offset});
    if (type->isName(DKN.XRef)) Merge(dict);
    if (type->isName(DKN.Catalog)) catalog_ = number;
  }

  // Later trailers win over earlier ones.
  void Merge(const DKDict* trailer) {
    if (doc_->loaded) return;
    if (!table_.trailer) table_.trailer = dkDictCreate(doc_, doc_->pool);
    for (const DKName key : {DKN.Root, DKN.Info, DKN.ID, DKN.Encrypt}) {
      const DKObj* value = dkDictFind(trailer, key);
      if (value && (value->type == DKType::Ref || key == DKN.ID || key == DKN.Encrypt))
        dkDictPut(table_.trailer, key, Copy(*value));
    }
  }

  // The scratch pool of a found trailer goes away; its few direct values are copied.
  DKObj Copy(const DKObj& value) {
    if (value.type == DKType::String) return DKObj(dkStringCreate(doc_->pool, value.string->view(), value.string->hex));
    if (value.type == DKType::Array) {
      DKArray* array = dkArrayCreate(doc_, doc_->pool, value.array->count);
      for (const DKObj& item : *value.array) dkArrayAppend(array, Copy(item));
      return DKObj(array);
    }
    if (value.type == DKType::Dict) {
      DKDict* dict = dkDictCreate(doc_, doc_->pool);
      for (const DKDictEntry& entry : *value.dict) dkDictPut(dict, entry.key, Copy(entry.value));
      return DKObj(dict);
    }
    return value;
  }

  void FindTrailers(std::size_t begin, std::size_t end) {
    const std::string_view gap = text_.substr(0, end);
    for (std::size_t at = gap.find("trailer", begin); at != std::string_view::npos; at = gap.find("trailer", at)) {
      at += 7;
      VNKChain scratch;
      DKScanner scanner(text_.substr(at));
      const DKDict* trailer = Dictionary(scanner, scratch);
      if (!trailer) continue;
      Merge(trailer);
      if (!scanner.cutShort()) at += scanner.position();
    }
  }

  void IndexStream(const FoundStream& found) {
    const DKXRefEntry& container = table_.entries[found.number];
    if (container.kind == DKXRefEntry::InFile && container.place != found.offset) return;  // an older version
    const DKStream* stream = dkDocGetObj(doc_, dkRefMake(found.number, 0)).asStream();
    DKStreamData data;
    if (!stream || dkStreamDecode(stream, data) != 0) return;
    DKScanner header(data.bytes);
    for (std::int64_t i = 0, count = dkDictGetInt(stream->dict, DKN.N); i < count; ++i) {
      std::uint64_t number, offset;
      if (!header.Unsigned(number) || !header.Unsigned(offset) || number >= kLargestNumber) break;
      const bool newer = number >= table_.entries.size() || table_.entries[number].kind != DKXRefEntry::InFile ||
                         table_.entries[number].place < found.offset;
      if (newer) Set(static_cast<std::uint32_t>(number), DKXRefEntry::InStream, found.number, 0);
    }
  }

  int FindRoot() {
    if (doc_->loaded) return 0;
    const auto isCatalog = [](const DKObj& value) {
      return value.type == DKType::Dict && dkDictFind(value.dict, DKN.Pages) != nullptr;
    };
    if (isCatalog(dkDictGet(table_.trailer, DKN.Root))) return 0;
    if (catalog_ == 0) {
      for (std::size_t number = table_.entries.size(); number-- > 1 && catalog_ == 0;) {
        if (table_.entries[number].kind == DKXRefEntry::Free) continue;
        const DKObj value = dkDocGetObj(doc_, dkRefMake(static_cast<std::uint32_t>(number), 0));
        if (isCatalog(value) && dkDictGet(value.dict, DKN.Type).isName(DKN.Catalog))
          catalog_ = static_cast<std::uint32_t>(number);
      }
    }
    if (catalog_ == 0) return 0;  // the document looks for its pages without a catalogue
    dkDictPut(table_.trailer, DKN.Root, DKObj::Ref(dkRefMake(catalog_, table_.entries[catalog_].generation)));
    return 0;
  }

  DKDoc* doc_;
  DKXRef& table_;
  std::string_view text_;
  std::vector<FoundStream> streams_;
  std::vector<std::pair<std::uint32_t, std::uint64_t>> named_;  // objects that stood where the table says
  std::uint32_t catalog_ = 0;
  std::uint64_t endless_ = 0;
};

}  // namespace

int dkXRefRepair(DKDoc* doc) {
  doc->xref.repaired = true;
  return Repair(doc).Run();
}
