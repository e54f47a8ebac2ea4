// An addition is objects, a table that has each of them, and the place of that table; there can be several behind each
// other. It is read from the first byte to the last, as programs do that rebuild the tables of a file.
#include "dkd/file/dkaddition.h"

#include <algorithm>
#include <map>
#include <string_view>

#include "dkd/document/dkdoc.h"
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

// A new table can lead to objects among the old bytes that stood for nothing there, or for something else.
bool leadsBack(const DKDoc* old, const DKDoc* now, std::uint64_t length) {
  for (std::size_t i = 0; i < now->xref.entries.size(); ++i) {
    const DKXRefEntry& entry = now->xref.entries[i];
    const bool packed = entry.kind == DKXRefEntry::InStream && entry.place < now->xref.entries.size();
    const DKXRefEntry& object = packed ? now->xref.entries[entry.place] : entry;  // that the file has
    if (object.kind != DKXRefEntry::InFile || object.place + now->headerOffset >= length) continue;
    const DKXRefEntry* before = i < old->xref.entries.size() ? &old->xref.entries[i] : nullptr;
    // Some readers look for packed objects by their number, others by their index.
    if (!before || before->kind != entry.kind || before->place != entry.place || before->index != entry.index)
      return true;
  }
  return false;
}

class Addition {
 public:
  Addition(DKDoc* old, DKDoc* now, std::uint64_t from)
      : old_(old),
        now_(now),
        from_(from),
        text_(textOf(*now->source, from)),
        scanner_(text_),
        table_(old->xref.start),
        plain_(now->headerOffset == 0) {}

  DKAddition Read() {
    while (scanner_.SkipSpace() && plain_) {
      const std::size_t begin = scanner_.position();
      if (!(scanner_.Accept("xref") ? readTable(begin) : readObject(begin))) plain_ = false;
    }
    if (doubled_) return DKAddition::Unsound;
    const bool named = std::ranges::all_of(places_, [&](const auto& each) { return isWhereTheTableSays(each); });
    if (hidesObjects()) return DKAddition::Unsound;
    return plain_ && named && table_ == now_->xref.start ? DKAddition::Plain : DKAddition::Odd;
  }

 private:
  static std::string_view textOf(VNKSource& source, std::uint64_t from) {
    const auto* bytes = reinterpret_cast<const char*>(source.Data(from, source.size() - from));
    return {bytes, bytes ? source.size() - from : 0};
  }

  // Whether all went well; then the scanner stands behind it.
  bool passObject(std::uint64_t& number, DKObj& value) {
    std::uint64_t generation = 0;
    if (!scanner_.Unsigned(number) || !scanner_.Unsigned(generation) || !scanner_.Accept("obj")) return false;
    if (!scanner_.Value(value)) return false;
    doubled_ |= scanner_.doubled();
    if (!scanner_.Accept("stream")) return scanner_.Accept("endobj");
    const DKObj* stated = value.type == DKType::Dict ? dkDictFind(value.dict, DKN.Length) : nullptr;
    const DKObj length = stated ? dkDocResolve(now_, *stated) : DKObj();
    const std::size_t data = dkStreamDataPosition(scanner_);
    if (length.type != DKType::Int || !dkIsStreamEnd(now_, from_ + data, length.integer)) return false;
    scanner_.Seek(data + static_cast<std::size_t>(length.integer));
    return scanner_.Accept("endstream") && scanner_.Accept("endobj");
  }

  bool readObject(std::size_t begin) {
    std::uint64_t number = 0;
    VNKChain scratch;
    scanner_.SetTarget(nullptr, scratch);
    DKObj value;
    if (!passObject(number, value)) return false;
    places_[static_cast<std::uint32_t>(number)] = from_ + begin;
    const DKObj* type = value.type == DKType::Dict ? dkDictFind(value.dict, DKN.Type) : nullptr;
    if (type && type->isName(DKN.ObjStm)) readPacked(static_cast<std::uint32_t>(number));
    return !type || !type->isName(DKN.XRef) || endTable(begin, value.dict);
  }

  // Who looks for objects by himself may find some within the data and the strings of others.
  bool hidesObjects() {
    scanner_.Seek(0);
    while (scanner_.SkipSpace()) {
      const std::size_t begin = scanner_.position();
      std::uint64_t number = 0;
      VNKChain scratch;
      scanner_.SetTarget(nullptr, scratch);
      DKObj value;
      if (passObject(number, value)) {
        const std::string_view object = text_.substr(begin, scanner_.position() - begin);
        if (hasObject(object.substr(object.find("obj") + 3))) return true;
      } else {
        const std::size_t end = text_.find_first_of("\r\n", begin);
        if (end == text_.npos) return false;
        scanner_.Seek(end);
      }
    }
    return false;
  }
  static bool hasObject(std::string_view text) {
    const auto passBack = [&](std::size_t& at, const auto& is) {
      const std::size_t end = at;
      while (at > 0 && is(text[at - 1])) --at;
      return at < end;
    };
    const auto isSpace = [](char c) { return static_cast<unsigned char>(c) <= ' '; };
    const auto isDigit = [](char c) { return c >= '0' && c <= '9'; };
    for (std::size_t found = text.find("obj"); found != text.npos; found = text.find("obj", found + 1)) {
      std::size_t at = found;
      passBack(at, isSpace);
      if (passBack(at, isDigit) && passBack(at, isSpace) && passBack(at, isDigit)) return true;
    }
    for (std::size_t found = text.find("trailer"); found != text.npos; found = text.find("trailer", found + 1)) {
      const std::size_t next = text.find_first_not_of(" \t\r\n\f\0", found + 7);
      if (next != text.npos && text.substr(next).starts_with("<<")) return true;
    }
    return false;
  }

  void readPacked(std::uint32_t container) {
    const DKStream* stream = dkDocGetObj(now_, dkRefMake(container, 0)).asStream();
    DKStreamData data;
    if (!stream || dkStreamDecode(stream, data) != 0) {
      plain_ = false;
      return;
    }
    DKScanner header(data.bytes);
    const auto first = static_cast<std::uint64_t>(std::max<std::int64_t>(0, dkDictGetInt(stream->dict, DKN.First)));
    std::uint64_t number = 0, offset = 0;
    for (std::int64_t i = 0, count = dkDictGetInt(stream->dict, DKN.N); i < count; ++i) {
      if (!header.Unsigned(number) || !header.Unsigned(offset) || offset + first > data.bytes.size()) {
        plain_ = false;
        return;
      }
      VNKChain scratch;
      DKScanner scanner(std::string_view(data.bytes).substr(first + offset));
      scanner.SetTarget(nullptr, scratch);
      DKObj value;
      scanner.Value(value);
      doubled_ |= scanner.doubled();
      places_[static_cast<std::uint32_t>(number)] = container;
    }
  }

  // Each line of it has 20 bytes: programs go by that.
  bool readTable(std::size_t begin) {
    constexpr std::size_t kRow = 20;
    std::uint64_t first = 0, count = 0;
    while (scanner_.Unsigned(first)) {
      if (!scanner_.Unsigned(count) || !scanner_.SkipSpace()) return false;
      const std::size_t at = scanner_.position();
      if (count > (text_.size() - at) / kRow) return false;
      for (std::size_t i = 0; i < count; ++i) {
        const std::string_view row = text_.substr(at + i * kRow, kRow);
        const bool known =
            first + i < old_->xref.entries.size() || places_.contains(static_cast<std::uint32_t>(first + i));
        if (!isRow(row) || !known) return false;
      }
      scanner_.Seek(at + count * kRow);
    }
    VNKChain scratch;
    scanner_.SetTarget(nullptr, scratch);
    DKObj trailer;
    if (!scanner_.Accept("trailer") || !scanner_.Value(trailer) || trailer.type != DKType::Dict) return false;
    doubled_ |= scanner_.doubled();
    return endTable(begin, trailer.dict);
  }
  static bool isRow(std::string_view row) {
    const auto isNumber = [](std::string_view text) {
      return std::ranges::all_of(text, [](char c) { return c >= '0' && c <= '9'; });
    };
    return isNumber(row.substr(0, 10)) && row[10] == ' ' && isNumber(row.substr(11, 5)) && row[16] == ' ' &&
           (row[17] == 'n' || row[17] == 'f') && isBlank(row.substr(18));
  }

  // It has to name the table before it and the catalogue, and to know how many objects there are. Whatever else stands
  // there, or is larger than it needs to be, makes some programs doubt the table.
  bool endTable(std::size_t begin, const DKDict* trailer) {
    constexpr std::int64_t kSpare = 1000;  // numbers that nothing has
    const std::int64_t last = places_.empty() ? 0 : places_.rbegin()->first;
    const std::int64_t size = std::max(std::ssize(old_->xref.entries), last + 1);
    for (const auto& [key, value] : *trailer) {
      const DKObj* before = dkDictFind(old_->xref.trailer, key);
      if (key == DKN.Size   ? value.asInt() < size || value.asInt() > size + kSpare
          : key == DKN.Prev ? value.type != DKType::Int || static_cast<std::uint64_t>(value.integer) != table_
          : key == DKN.Root || key == DKN.Encrypt ? !before || !dkObjEqual(value, *before)
          : key == DKN.Info                       ? value.type != DKType::Ref
          : key == DKN.ID                         ? value.type != DKType::Array || value.array->count != 2
                                                  : !isOfStream(key, value))
        return false;
    }
    if (!dkDictFind(trailer, DKN.Size) || !dkDictFind(trailer, DKN.Prev) || !dkDictFind(trailer, DKN.Root))
      return false;
    table_ = from_ + begin;
    std::uint64_t place = 0;
    return scanner_.Accept("startxref") && scanner_.Unsigned(place) && place == table_;
  }
  static bool isOfStream(DKName key, const DKObj& value) {
    constexpr std::int64_t kWidest = 8;  // bytes
    if (key == DKN.W)
      return value.type == DKType::Array &&
             std::all_of(value.array->begin(), value.array->end(), [](const DKObj& each) {
               return each.type == DKType::Int && each.integer >= 0 && each.integer <= kWidest;
             });
    return key == DKN.Type || key == DKN.Index || key == DKN.Length || key == DKN.Filter || key == DKN.DecodeParms;
  }

  // Of several objects with one number the last one counts for those who look by themselves.
  bool isWhereTheTableSays(const std::pair<const std::uint32_t, std::uint64_t>& object) const {
    const auto& [number, place] = object;
    return number < now_->xref.entries.size() && now_->xref.entries[number].kind != DKXRefEntry::Free &&
           now_->xref.entries[number].place == place;
  }

  DKDoc *old_, *now_;
  const std::uint64_t from_;
  const std::string_view text_;
  DKScanner scanner_;
  std::uint64_t table_;                            // where the last one stands
  std::map<std::uint32_t, std::uint64_t> places_;  // of objects; for packed ones the number of their stream
  bool plain_, doubled_ = false;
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

DKAddition dkDocReadAddition(DKDoc* old, DKDoc* now, std::uint64_t length) {
  // What was added has to bring its table: other readers may find objects that this one passes over.
  if (!dkIsRevision(*now->source, now->source->size()) || now->xref.start + now->headerOffset < length ||
      now->xref.repaired != old->xref.repaired || leadsBack(old, now, length))
    return DKAddition::Unsound;
  return Addition(old, now, length).Read();
}
