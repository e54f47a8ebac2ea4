// An addition is objects, a table that has each of them, and the place of that table; there can be several behind each
// other. It is read from the first byte to the last, as programs do that rebuild the tables of a file.
#include "dkd/file/dkaddition.h"

#include <algorithm>
#include <array>
#include <map>
#include <optional>
#include <set>
#include <string_view>
#include <utility>

#include "dkd/document/dkdoc.h"
#include "dkd/document/dkdocwalk.h"
#include "dkd/file/dkplainfile.h"
#include "dkd/file/dkscan.h"
#include "dkd/file/dkstream.h"
#include "dkd/file/dkxrefrepair.h"
#include "dkd/object/dknames.h"
#include "global/vnkchain.h"
#include "global/vnkfile.h"

namespace {

bool isBlank(std::string_view text) {
  return std::ranges::all_of(text, [](char c) { return static_cast<unsigned char>(c) <= ' '; });
}

std::string_view textOf(VNKSource& source, std::uint64_t from = 0) {
  const auto* bytes = reinterpret_cast<const char*>(source.Data(from, source.size() - from));
  return {bytes, bytes ? source.size() - from : 0};
}

// Programs that miss an object look for all of them by themselves, and take the last one of each number. In some files
// that is another one than the table names.
bool hasNewerTwin(const DKDoc* doc) {
  const std::string_view text = textOf(*doc->source);
  for (std::size_t at = dkFindObject(text, 0); at != text.npos; at = dkFindObject(text, text.find("obj", at) + 3))
    if (dkIsNewerTwin(doc, text, at)) return true;
  return false;
}

// Whether each object stands where the table says.
bool isTableSound(const DKDoc* doc) {
  const std::vector<DKXRefEntry>& entries = doc->xref.entries;
  for (std::uint32_t i = 0; i < entries.size(); ++i)
    if (entries[i].kind == DKXRefEntry::InFile && !dkIsObjectAt(doc, entries[i].place + doc->headerOffset, i))
      return false;
  return true;
}

// Whether some programs begin with another table than this one: files of a length that they name themselves are read
// from the front. The first object says so, the table stands behind it, and some show at once the page that it names.
bool hasOtherBeginning(DKDoc* file) {
  constexpr std::uint64_t kMost = 4096;
  const std::uint64_t size = std::min(file->source->size() - file->headerOffset, kMost);
  const auto* bytes = reinterpret_cast<const char*>(file->source->Data(file->headerOffset, size));
  DKScanner scanner(std::string_view(bytes, bytes ? size : 0));
  VNKChain scratch;
  scanner.SetTarget(nullptr, scratch);
  std::uint64_t number = 0, generation = 0;
  DKObj value;
  if (!scanner.Unsigned(number) || !scanner.Unsigned(generation) || !scanner.Accept("obj") || !scanner.Value(value) ||
      !dkDictFind(value.asDict(), DKN.Linearized) ||
      std::cmp_not_equal(dkDictGetInt(value.dict, DKN.L), file->source->size()))
    return false;
  scanner.Accept("endobj");
  scanner.SkipSpace();
  const auto isOther = [](const DKDictEntry& each) { return !each.value.isNumber() && !each.value.asArray(); };
  if (std::any_of(value.dict->begin(), value.dict->end(), isOther)) return true;  // a table may stand in it
  const DKObj* first = dkDictFind(value.dict, DKN.O);
  return file->xref.start != scanner.position() || file->pages.empty() || !first ||
         std::cmp_not_equal(first->asInt(), dkRefNumber(file->pages.front().ref)) ||
         std::cmp_not_equal(dkDictGetInt(value.dict, DKN.N), file->pages.size());
}

// Each object is known to be written soundly, see dkDocGetReading.
class Addition {
 public:
  Addition(DKDoc* old, DKDoc* now, std::uint64_t from)
      : old_(old),
        now_(now),
        from_(from),
        text_(textOf(*now->source, from)),
        scanner_(text_),
        table_(old->xref.start) {}

  bool IsPlain() {
    while (scanner_.SkipSpace()) {
      const std::size_t begin = scanner_.position();
      if (!(accept("xref") ? readTable(begin) : readObject(begin))) return false;
    }
    return !scanner_.forgave() && table_ == now_->xref.start && hasAllObjects() && !leadsNowhere();
  }

 private:
  struct Place {
    std::size_t begin;            // of the object, or of the stream that has it
    std::uint32_t index = 0;      // within that
    std::uint32_t container = 0;  // its number
    std::uint64_t generation = 0;
  };

  // A keyword with nothing else in it.
  bool accept(std::string_view word) {
    return scanner_.Accept(word) && (scanner_.atEnd() || !dkIsRegular(*scanner_.at()));
  }

  bool readObject(std::size_t begin) {
    std::uint64_t number = 0, generation = 0;
    VNKChain scratch;
    scanner_.SetTarget(nullptr, scratch);
    DKObj value;
    if (!scanner_.Unsigned(number) || !scanner_.Unsigned(generation) || !accept("obj")) return false;
    const std::size_t inside = scanner_.position();
    // Another one of its number in the same revision is what some programs show instead.
    if (!isHead(text_.substr(begin, inside - begin)) || !isAtLineBegin(begin) || !hasGeneration(number, generation) ||
        !own_.insert(number).second || !scanner_.Value(value) || !isValue(number, value))
      return false;
    const DKDict* dict = value.asDict();
    const bool stream = dict && scanner_.Accept("stream");
    if (stream) {
      const std::int64_t length = dkDocResolve(now_, *dkDictFind(dict, DKN.Length)).asInt();
      scanner_.Seek(dkStreamDataPosition(scanner_) + static_cast<std::size_t>(length));
    }
    if ((stream && !accept("endstream")) || !accept("endobj")) return false;
    const std::size_t end = scanner_.position();
    if (hidesObject(text_.substr(inside, end - inside))) return false;
    const DKObj* stated = dkDictFind(dict, DKN.Type);
    if (stream && stated && stated->type == DKType::Ref) return false;
    const DKObj type = dkDictGet(dict, DKN.Type);
    if (!stream || !type.isName(DKN.XRef)) {
      places_[static_cast<std::uint32_t>(number)] = {begin, 0, 0, generation};
      if (!stream || !type.isName(DKN.ObjStm)) return true;
      containers_.insert(static_cast<std::uint32_t>(number));
      return readPacked(begin, static_cast<std::uint32_t>(number));
    }
    if (!isPlainTable(dict, from_ + begin)) return false;
    // A table may follow that tells the rest to older programs.
    tables_.push_back(from_ + begin - now_->headerOffset);
    const bool beside = accept("xref");
    scanner_.Seek(end);
    return beside || endTable(begin, dict);
  }

  // "12 0 obj", and nothing else between and around that than people see.
  static bool isHead(std::string_view head) {
    int blanks = 0;
    for (const char c : head.substr(0, head.find('o'))) {
      if (c == ' ')
        ++blanks;
      else if (c < '0' || c > '9')
        return false;
    }
    return blanks == 2 && head.ends_with(" obj");
  }
  bool isAtLineBegin(std::size_t begin) const {
    return begin == 0 || text_[begin - 1] == '\n' || text_[begin - 1] == '\r';
  }

  // New objects begin with 0, and others keep theirs. Some programs leave what they have taken out under the next one,
  // to which nothing leads.
  bool hasGeneration(std::uint64_t number, std::uint64_t generation) const {
    if (number >= old_->xref.entries.size() || old_->xref.entries[number].kind == DKXRefEntry::Free) return true;
    const std::uint64_t before = old_->xref.entries[number].generation;
    return generation == before || generation == before + 1;
  }

  // Where others can't read the table of a stream, they look for all objects by themselves.
  bool isPlainTable(const DKDict* dict, std::uint64_t place) const {
    constexpr std::array<std::int64_t, 3> kMost{2, 8, 4};  // bytes
    const DKArray* widths = dkDictGetArray(dict, DKN.W);
    if (dkArrayGetCount(widths) != kMost.size()) return false;
    for (std::uint32_t i = 0; i < kMost.size(); ++i)
      if (const DKObj width = dkArrayGet(widths, i);
          width.type != DKType::Int || width.integer < 0 || width.integer > kMost[i])
        return false;
    const DKObj *filter = dkDictFind(dict, DKN.Filter), *parms = dkDictFind(dict, DKN.DecodeParms);
    if ((filter && !filter->isName(DKN.FlateDecode)) || (parms && parms->type != DKType::Dict)) return false;
    DKObj value;
    DKRef ref = 0;
    DKStreamData data;
    return dkReadIndirect(now_, place, false, value, ref) && value.asStream() &&
           dkStreamDecode(value.stream, data) == 0 && !data.damaged;
  }

  // Some programs don't go on when an object is only the name of another one, and look for a catalogue where the one
  // that is named doesn't call itself so.
  bool isValue(std::uint64_t number, const DKObj& value) const {
    return value.type != DKType::Word && value.type != DKType::Ref &&
           (number != dkRefNumber(now_->catalog->ref) || dkDictGet(value.asDict(), DKN.Type).isName(DKN.Catalog));
  }

  // Who looks for objects by himself may find some within the data and the strings of others.
  static bool hidesObject(std::string_view text) {
    if (dkFindObject(text, 0) != text.npos) return true;
    for (std::size_t found = text.find("trailer"); found != text.npos; found = text.find("trailer", found + 1)) {
      const std::size_t next = text.find_first_not_of(" \t\r\n\f\0", found + 7);
      if (next != text.npos && text.substr(next).starts_with("<<")) return true;
    }
    return false;
  }

  // An addition must not make anybody miss an object that nobody has missed before: many programs look for all of them
  // then by themselves, and some give up.
  bool leadsNowhere() const {
    std::vector<DKObj> open = readByAll(now_);
    for (const auto& [number, place] : places_)
      open.push_back(DKObj::Ref(dkRefMake(number, static_cast<std::uint32_t>(place.generation))));
    const std::set<DKRef> missed = findMissed(now_, std::move(open));
    return !missed.empty() && !std::ranges::includes(findMissed(old_, readByAll(old_)), missed);
  }
  // Some trailers have keys that only one program knows.
  static std::vector<DKObj> readByAll(const DKDoc* doc) {
    std::vector<DKObj> values;
    for (const DKName key : {DKN.Root, DKN.Info, DKN.Encrypt})
      if (const DKObj* value = dkDictFind(doc->xref.trailer, key)) values.push_back(*value);
    return values;
  }
  static std::set<DKRef> findMissed(DKDoc* doc, std::vector<DKObj> open) {
    std::set<DKRef> missed;
    dkDocFollow(doc, std::move(open), [&](const DKObj& each) {
      if (each.type == DKType::Ref && !isThere(doc, each.ref)) missed.insert(each.ref);
      return DKWay::Into;
    });
    return missed;
  }

  static bool isThere(DKDoc* doc, DKRef ref) {
    const std::vector<DKXRefEntry>& entries = doc->xref.entries;
    if (dkRefNumber(ref) >= entries.size() || !entries[dkRefNumber(ref)].known) return false;
    const DKXRefEntry entry = entries[dkRefNumber(ref)];
    DKObj value;
    DKRef found = 0;
    return entry.kind == DKXRefEntry::Free ||
           (entry.generation == dkRefGeneration(ref) &&
            (entry.kind == DKXRefEntry::InStream ||
             (dkReadIndirect(doc, entry.place + doc->headerOffset, false, value, found) && found == ref)));
  }

  bool readPacked(std::size_t begin, std::uint32_t container) {
    DKObj value;
    DKRef ref = 0;
    if (!dkReadIndirect(now_, from_ + begin, true, value, ref)) return false;
    std::uint32_t index = 0;
    return dkReadPacked(value.asStream(), [&](std::uint32_t number, const DKObj& packed) {
      places_[number] = {begin, index++, container};
      return own_.insert(number).second && isValue(number, packed);
    });
  }

  // Each line of it has 20 bytes: programs go by that.
  bool readTable(std::size_t begin) {
    constexpr std::size_t kRow = 20;
    std::uint64_t first = 0, count = 0;
    std::size_t behind = scanner_.position();
    if (accept("trailer")) return false;  // some programs take an empty one for damaged
    while (scanner_.Unsigned(first)) {
      if (!scanner_.Unsigned(count) || !scanner_.SkipSpace()) return false;
      const std::size_t at = scanner_.position();
      if (!isTableHead(text_.substr(behind, at - behind))) return false;
      behind = at + count * kRow;
      if (count > (text_.size() - at) / kRow) return false;
      for (std::size_t i = 0; i < count; ++i)
        if (!isRow(text_.substr(at + i * kRow, kRow))) return false;
      // Longer rows; but one program leaves a line empty before the trailer.
      const std::string_view rest = text_.substr(std::min(behind, text_.size()));
      if (count > 0 && !rest.empty() && isBlank(rest.substr(0, 1)) && !rest.starts_with("\ntrailer")) return false;
      scanner_.Seek(behind);
    }
    VNKChain scratch;
    scanner_.SetTarget(nullptr, scratch);
    DKObj trailer;
    return accept("trailer") && scanner_.Value(trailer) && trailer.type == DKType::Dict &&
           endTable(begin, trailer.dict);
  }
  // Two numbers on a line.
  static bool isTableHead(std::string_view head) {
    const std::size_t begin = head.find_first_not_of(" \r\n"), blank = head.find(' ', begin);
    if (begin == head.npos || blank == head.npos) return false;
    const std::size_t next = head.find_first_not_of("0123456789", blank + 1);
    return next != head.npos && (begin == 0 || head[begin - 1] != ' ') &&
           head.find_first_of("\r\n", next) != head.npos && head.find_first_not_of("0123456789", begin) == blank &&
           head.find_first_not_of(" \r\n", next) == head.npos;
  }
  static bool isRow(std::string_view row) {
    const auto isNumber = [](std::string_view text) {
      return std::ranges::all_of(text, [](char c) { return c >= '0' && c <= '9'; });
    };
    return isNumber(row.substr(0, 10)) && row[10] == ' ' && isNumber(row.substr(11, 5)) && row[16] == ' ' &&
           (row[17] == 'n' || row[17] == 'f') &&
           (row.ends_with(" \n") || row.ends_with(" \r") || row.ends_with("\r\n"));
  }

  // It has to name the catalogue, the stream beside it, and the table before it, unless it tells all of that anew. Some
  // programs know no objects from its Size on, and look for keys in no older table.
  bool endTable(std::size_t begin, const DKDict* trailer) {
    const auto find = [&](DKName key) { return dkDictFind(trailer, key); };
    const auto leadsTo = [](const DKObj* value, std::uint64_t place) {
      return value->type == DKType::Int && std::cmp_equal(value->integer, place);
    };
    constexpr std::int64_t kMostUnused = 1000;  // numbers; some programs refuse tables for many more
    own_.clear();
    const DKObj *previous = find(DKN.Prev), *beside = find(DKN.XRefStm), *root = find(DKN.Root), *size = find(DKN.Size);
    std::int64_t least = dkDictGetInt(old_->xref.trailer, DKN.Size);  // which can be far too large
    while (least > 0 && !isUsed(least - 1)) --least;
    if (!places_.empty()) least = std::max<std::int64_t>(least, places_.rbegin()->first + std::int64_t{1});
    if (!root || root->type != DKType::Ref || !isThere(now_, root->ref) ||
        !isAsBefore(DKN.Encrypt, find(DKN.Encrypt)) ||
        (find(DKN.Encrypt) && dkDictFind(old_->xref.trailer, DKN.ID) && !find(DKN.ID)) || !size ||
        size->type != DKType::Int || size->integer < least ||
        size->integer > std::max(least, dkDictGetInt(old_->xref.trailer, DKN.Size)) + kMostUnused ||
        (previous ? !leadsTo(previous, table_) : old_->xref.forgave > 0) ||
        (beside && (tables_.empty() || !leadsTo(beside, tables_.back()))))
      return false;
    if (!accept("startxref")) return false;
    const std::size_t behind = scanner_.position();
    return scanner_.Unsigned(table_) && text_.substr(behind, scanner_.position() - behind).find('\0') == text_.npos &&
           (scanner_.atEnd() || *scanner_.at() == '\r' || *scanner_.at() == '\n' || *scanner_.at() == ' ') &&
           standsAt(begin, table_);
  }

  bool isUsed(std::int64_t number) const {
    return std::cmp_less(number, old_->xref.entries.size()) &&
           old_->xref.entries[static_cast<std::size_t>(number)].kind != DKXRefEntry::Free;
  }

  bool isAsBefore(DKName key, const DKObj* value) const {
    const DKObj* before = dkDictFind(old_->xref.trailer, key);
    return value && before ? dkObjEqual(*value, *before) : !value && !before;
  }

  // Some programs count the end of the line before.
  bool standsAt(std::size_t begin, std::uint64_t place) const {
    const std::uint64_t at = place + now_->headerOffset;
    return at >= from_ && at <= from_ + begin && isBlank(text_.substr(at - from_, from_ + begin - at));
  }

  // The table leads to all that was added, of several objects with one number to the last one, and else to what it led
  // to before.
  bool hasAllObjects() const {
    const std::vector<DKXRefEntry>& entries = now_->xref.entries;
    std::set<std::uint32_t> gone;
    for (std::uint32_t i = 0; i < entries.size(); ++i) {
      // Some programs unpack what others have packed. Then nothing leads to the stream any more.
      if (entries[i].kind == DKXRefEntry::Free && containers_.contains(i)) continue;
      const auto added = places_.find(i);
      if (added != places_.end() && entries[i].kind == DKXRefEntry::Free) {
        gone.insert(i);
        continue;
      }
      if (added == places_.end() ? !isAsBefore(i) : !isAt(entries[i], added->second)) return false;
    }
    return (places_.empty() || places_.rbegin()->first < entries.size()) && (gone.empty() || !leadsToAny(gone));
  }
  // What was added and taken away again, such as a comment.
  bool leadsToAny(const std::set<std::uint32_t>& gone) const {
    return !dkDocFollow(now_, readByAll(now_), [&](const DKObj& each) {
      return each.type == DKType::Ref && gone.contains(dkRefNumber(each.ref)) ? DKWay::Out : DKWay::Into;
    });
  }
  bool isAt(const DKXRefEntry& entry, const Place& place) const {
    return place.container > 0
               ? entry.kind == DKXRefEntry::InStream && entry.place == place.container && entry.index == place.index
               : entry.kind == DKXRefEntry::InFile && entry.generation == place.generation &&
                     standsAt(place.begin, entry.place);
  }
  bool isAsBefore(std::uint32_t number) const {
    const DKXRefEntry& entry = now_->xref.entries[number];
    if (entry.kind == DKXRefEntry::Free || entry.kind == DKXRefEntry::Made) return true;
    const bool packed = entry.kind == DKXRefEntry::InStream;
    if (!packed && std::ranges::find(tables_, entry.place) != tables_.end()) return true;
    if (number >= old_->xref.entries.size() || (packed && places_.contains(static_cast<std::uint32_t>(entry.place))))
      return false;
    const DKXRefEntry& before = old_->xref.entries[number];
    return before.kind == entry.kind && before.place == entry.place && before.index == entry.index &&
           before.generation == entry.generation;
  }

  DKDoc* old_;
  DKDoc* now_;
  const std::uint64_t from_;
  const std::string_view text_;
  DKScanner scanner_;
  std::uint64_t table_;                    // where the last one stands
  std::vector<std::uint64_t> tables_;      // those that are streams
  std::map<std::uint32_t, Place> places_;  // of objects
  std::set<std::uint32_t> containers_;     // those of packed objects
  std::set<std::uint64_t> own_;            // numbers of the objects in the revision that is read
};

}  // namespace

bool dkIsRevision(VNKSource& source, std::uint64_t length) {
  constexpr std::uint64_t kTail = 1024;
  const std::uint64_t size = std::min(length, kTail);
  const auto* bytes = reinterpret_cast<const char*>(source.Data(length - size, size));
  if (!bytes) return false;
  std::string_view tail(bytes, size);
  constexpr std::string_view kBegin = "startxref", kEnd = "%%EOF";
  const std::size_t begin = tail.rfind(kBegin);
  if (begin == tail.npos) return false;
  tail.remove_prefix(begin + kBegin.size());
  const std::size_t end = tail.find(kEnd);
  if (end == tail.npos) return false;
  const auto isBlankOrDigit = [](char c) { return static_cast<unsigned char>(c) <= ' ' || (c >= '0' && c <= '9'); };
  return std::ranges::all_of(tail.substr(0, end), isBlankOrDigit) && isBlank(tail.substr(end + kEnd.size()));
}

bool dkHasAddition(VNKSource& source, std::uint64_t length) {
  const auto* bytes = reinterpret_cast<const char*>(source.Data(length, source.size() - length));
  return !bytes || !isBlank({bytes, source.size() - length});
}

bool dkDocHasOneTable(DKDoc* file) {
  return dkIsRevision(*file->source, file->source->size()) && !hasOtherBeginning(file) &&
         (isTableSound(file) || !hasNewerTwin(file));
}

// What was added has to bring its table: other readers may find objects that this one passes over. And each rebuilds a
// damaged table in his own way, or not any more behind an addition; that can turn out to be needed while objects are
// read.
bool dkDocIsPlainAddition(DKDoc* old, DKDoc* now, std::uint64_t length) {
  return isTableSound(old) && now->xref.start + now->headerOffset >= length &&
         (now->xref.forgave == 0 || now->xref.forgave == old->xref.forgave) && Addition(old, now, length).IsPlain() &&
         !old->xref.repaired && !now->xref.repaired;
}
