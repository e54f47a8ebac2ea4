// The file is read from the first byte to the last: objects with nothing between them but comments and tables.
#include "dkd/file/dkplainfile.h"

#include <algorithm>
#include <map>
#include <optional>
#include <set>
#include <utility>
#include <vector>

#include "dkd/document/dkdoc.h"
#include "dkd/document/dkdocwalk.h"
#include "dkd/document/dkpage.h"
#include "dkd/document/dksettings.h"
#include "dkd/file/dkplainfilters.h"
#include "dkd/file/dkscan.h"
#include "dkd/file/dkserialiser.h"
#include "dkd/file/dkstream.h"
#include "dkd/file/dkxrefrepair.h"
#include "dkd/object/dknames.h"
#include "dkd/security/dksecurity.h"
#include "dkd/visual/dkplainpicture.h"
#include "global/vnkchain.h"
#include "global/vnkfile.h"
#include "global/vnkprogress.h"

namespace {

class PlainFile {
 public:
  explicit PlainFile(DKDoc* file) : file_(file), kept_(dkDictGetDict(file->catalog, dkNameCreate("Perms"))) {
    const auto* bytes = reinterpret_cast<const char*>(file->source->Data(0, file->source->size()));
    text_ = {bytes, bytes ? file->source->size() : 0};
  }

  /// Behind the last stream that packs something else than the file has now for those who look for objects there.
  std::uint64_t behindUnpacked() const { return behindUnpacked_; }

  DKFileReading Get() {
    std::size_t behind = file_->headerOffset;
    // A program for a printer could stand before it.
    if (DKScanner(text_.substr(0, behind)).SkipSpace() || !text_.substr(behind).starts_with("%PDF-") ||
        (file_->security && file_->security->forgave))
      return DKFileReading::Unclear;
    // Some programs count from there, and others from the first byte.
    if (behind > 0 && beginsTable(file_->xref.start) && beginsTable(file_->xref.start + behind))
      return DKFileReading::Unclear;
    for (std::size_t at = dkFindObject(text_, behind); at != text_.npos; at = dkFindObject(text_, behind)) {
      if (!isBetweenObjects(text_.substr(behind, at - behind)) || !readObject(at, behind))
        return DKFileReading::Unclear;
    }
    if (!isBetweenObjects(text_.substr(behind)) || !arePackedPlain() || !leadsAsNamed() ||
        countPages(dkDictFind(file_->catalog, DKN.Pages), 0, 0) < 0)
      return DKFileReading::Unclear;
    // Only now all objects were asked for, and the table was rebuilt if one wasn't where it says.
    if (file_->xref.repaired) return file_->xref.forgave ? DKFileReading::Unclear : DKFileReading::Alike;
    const auto isBack = [this](std::uint32_t number) { return last_.contains(number); };
    if (std::ranges::any_of(missed_, isBack)) return DKFileReading::Unclear;
    const bool rebuilt = hasTableBelow(false);
    // Some programs find only what isn't packed then.
    const auto isPacked = [this](const auto& each) {
      return each.first < file_->xref.entries.size() && file_->xref.entries[each.first].kind == DKXRefEntry::InStream;
    };
    if (!areAllBegun() || (hasTableBelow(true) && std::ranges::any_of(last_, isPacked))) return DKFileReading::Unclear;
    if (rebuilt) findUnpacked();
    const auto isTwin = [this](const auto& each) { return dkIsNewerTwin(file_, text_, each.second); };
    if (std::ranges::none_of(last_, isTwin)) return DKFileReading::Alike;
    return rebuilt ? DKFileReading::Rebuilt : DKFileReading::Twins;
  }

 private:
  bool beginsTable(std::uint64_t at) const {
    DKScanner scanner(text_.substr(std::min<std::uint64_t>(at, text_.size())));
    std::uint64_t number = 0;
    return scanner.Accept("xref") || (scanner.Unsigned(number) && scanner.Unsigned(number) && scanner.Accept("obj"));
  }

  // Comments and tables.
  static bool isBetweenObjects(std::string_view text) {
    DKScanner scanner(text);
    VNKChain scratch;
    scanner.SetTarget(nullptr, scratch);
    while (scanner.SkipSpace()) {
      std::uint64_t number = 0;
      DKObj trailer;
      if (scanner.Accept("trailer") ? !scanner.Value(trailer) || trailer.type != DKType::Dict || scanner.forgave()
                                    : !scanner.Unsigned(number) && !scanner.Accept("xref") && !scanner.Accept("n") &&
                                          !scanner.Accept("f") && !scanner.Accept("startxref"))
        return false;
    }
    return true;
  }

  bool readObject(std::size_t at, std::size_t& behind) {
    DKScanner scanner(text_.substr(at));
    VNKChain scratch;
    scanner.SetTarget(nullptr, scratch);
    std::uint64_t number = 0, generation = 0;
    DKObj value;
    if (!scanner.Unsigned(number, 9) || !scanner.Unsigned(generation) || !scanner.Accept("obj") ||
        !scanner.Value(value) || scanner.forgave())
      return false;
    last_[static_cast<std::uint32_t>(number)] = at;
    begins_.insert(at);
    const DKDict* dict = value.asDict();
    if (!areStringsPlain(at, dkRefMake(static_cast<std::uint32_t>(number), static_cast<std::uint32_t>(generation)),
                         dict))
      return false;
    if (dict && scanner.Accept("stream")) {
      if (const DKObj* type = dkDictFind(dict, DKN.Type); type && type->isName(DKN.ObjStm)) containers_.push_back(at);
      if (!passStream(at, dict, scanner)) return false;
    }
    if (!scanner.Accept("endobj")) return false;
    behind = at + scanner.position();
    return true;
  }

  // Those of tables aren't encrypted.
  bool areStringsPlain(std::size_t at, DKRef ref, const DKDict* dict) const {
    const DKObj* type = dkDictFind(dict, DKN.Type);
    if (!file_->security || ref == file_->encryptRef || (type && type->isName(DKN.XRef))) return true;
    DKScanner scanner(text_.substr(at));
    VNKChain scratch;
    std::uint64_t number = 0, generation = 0;
    DKObj value;
    scanner.SetTarget(nullptr, scratch, file_->security.get(), ref);
    return scanner.Unsigned(number) && scanner.Unsigned(generation) && scanner.Accept("obj") && scanner.Value(value) &&
           !scanner.forgave();
  }

  // Its data begin in the next line and end where it says.
  bool passStream(std::size_t at, const DKDict* dict, DKScanner& scanner) {
    static const DKName kOwnLength = dkNameCreate("VelnoLength2");  // see dkReadIndirect
    const DKObj* stated = dkDictFind(dict, DKN.Length);
    const DKObj length = stated ? dkDocResolve(file_, *stated) : DKObj();
    const std::string_view line = text_.substr(at + scanner.position(), 2);
    const std::size_t begin = at + dkStreamDataPosition(scanner);
    if (length.type != DKType::Int || !dkIsStreamEnd(file_, begin, length.integer) ||
        !(line == "\r\n" || line.starts_with('\n')) || dkDictFind(dict, kOwnLength))
      return false;
    const std::string_view data = text_.substr(begin, static_cast<std::size_t>(length.integer));
    if (!isDecodedAlike(at, dict, data)) return false;
    scanner.Seek(begin - at + data.size());
    return scanner.Accept("endstream");
  }

  // Some programs take the data of a stream from another file when it names one, and others end it too early.
  bool isDecodedAlike(std::size_t at, const DKDict* dict, std::string_view data) {
    static const DKName kEmbeddedFile = dkNameCreate("EmbeddedFile");
    const DKObj* type = dkDictFind(dict, DKN.Type);
    const auto is = [type](DKName name) { return type && type->isName(name); };
    DKObj value;
    DKRef ref = 0;
    if (dkDictFind(dict, DKN.F) || !dkReadIndirect(file_, at, !is(DKN.XRef), value, ref) || !value.asStream())
      return false;
    // Attached files can be documents themselves, and have a password of their own.
    if (is(kEmbeddedFile) || dkDictFind(dict, DKN.Params)) return dkFiltersArePlain(value.stream->dict);
    VNKProgress* progress = dkSettings().openProgress;
    DKStreamData all, begin;
    if (dkStreamDecode(value.stream, all, progress) != 0 || all.damaged || all.forgave ||
        !dkPictureIsWhole(value.stream, all))
      return false;
    const std::size_t end = data.find("endstream");
    if (end == data.npos) return true;
    // Packed data can tell by themselves where they end.
    DKStream shorter = *value.stream;
    shorter.length = end;
    return dkStreamDecode(&shorter, begin, progress) == 0 && all.bytes == begin.bytes;
  }

  bool arePackedPlain() const {
    std::set<std::uint64_t> containers;
    for (const DKXRefEntry& entry : file_->xref.entries)
      if (entry.kind == DKXRefEntry::InStream) containers.insert(entry.place);
    return std::ranges::all_of(containers, [this](std::uint64_t container) {
      const DKObj stream = dkDocGetObj(file_, dkRefMake(static_cast<std::uint32_t>(container), 0));
      std::set<std::uint32_t> own;
      return dkReadPacked(stream.asStream(),
                          [&own](std::uint32_t number, const DKObj&) { return own.insert(number).second; });
    });
  }

  // Some programs find nothing where a reference names another generation than the table. Old tags have some. What a
  // signature has in its dictionary isn't signed, so nothing may show it.
  bool leadsAsNamed() {
    static const DKName kTags = dkNameCreate("StructTreeRoot"), kOtherPages = dkNameCreate("NeedsRendering");
    // Some programs show those of its form instead, or at once a document that is attached.
    if (dkDictGet(file_->catalog, kOtherPages).asBool() || dkDictFind(file_->catalog, DKN.Collection)) return false;
    std::vector<DKObj> open;
    for (const DKDictEntry& entry : *file_->catalog)
      if (entry.key != kTags) open.push_back(entry.value);
    const std::vector<DKXRefEntry>& entries = file_->xref.entries;
    return dkDocFollow(file_, std::move(open), [&](const DKObj& each) {
      if (leadsToSignature(each) || (file_->security && leadsToOpenData(each))) return DKWay::Out;
      if (each.type != DKType::Ref) return DKWay::Into;
      const std::uint32_t number = dkRefNumber(each.ref);
      if (number >= entries.size() || entries[number].kind == DKXRefEntry::Free)
        missed_.insert(number);
      else if (entries[number].generation != dkRefGeneration(each.ref))
        return DKWay::Out;
      return DKWay::Into;
    });
  }

  // As anything but the value of a field, which some repeat as its usual one, or what the document keeps for all.
  bool leadsToSignature(const DKObj& value) const {
    const auto isSignature = [this](const DKObj& each) {
      return each.type == DKType::Ref && dkDictFind(dkDocResolve(file_, each).asDict(), DKN.ByteRange);
    };
    if (const DKArray* array = value.asArray()) return std::any_of(array->begin(), array->end(), isSignature);
    const DKDict* dict = value.asDict();
    const DKObj* own = dkDictFind(dict, DKN.V);
    const auto isValue = [own](const DKDictEntry& entry) {
      return entry.key == DKN.V ||
             (entry.key == DKN.DV && own && own->type == DKType::Ref && own->ref == entry.value.ref);
    };
    return dict && dict != kept_ && std::any_of(dict->begin(), dict->end(), [&](const DKDictEntry& entry) {
             return isSignature(entry.value) && !isValue(entry);
           });
  }

  // To a stream that calls itself a table or metadata, which some programs don't decrypt then, wherever it is used.
  bool leadsToOpenData(const DKObj& value) const {
    const auto isOpen = [this](const DKObj& each, DKName key) {
      const DKObj type = each.type == DKType::Ref ? dkDictGet(dkDocResolve(file_, each).asDict(), DKN.Type) : DKObj();
      return type.isName(DKN.XRef) ||
             (type.isName(DKN.Metadata) && key != DKN.Metadata && !file_->security->encryptMetadata);
    };
    if (const DKArray* array = value.asArray())
      return std::any_of(array->begin(), array->end(), [&](const DKObj& each) { return isOpen(each, nullptr); });
    const DKDict* dict = value.asDict();
    return dict && std::any_of(dict->begin(), dict->end(),
                               [&](const DKDictEntry& entry) { return isOpen(entry.value, entry.key); });
  }

  // Where it stands, which way up and how large.
  bool isPlainSheet(const DKDict* page) const {
    const auto isBox = [&](DKName key) {
      const DKArray* box = dkDictGetArray(page, key);
      Rect rect;
      return !dkDictFind(page, key) || (dkArrayGetCount(box) == 4 && dkArrayToRect(box, rect) && rectArea(rect) > 0);
    };
    const DKObj turn = dkDictGet(page, DKN.Rotate), unit = dkDictGet(page, DKN.UserUnit);
    Rect sheet, shown;
    const bool apart = dkArrayToRect(dkDictGetArray(page, DKN.MediaBox), sheet) &&
                       dkArrayToRect(dkDictGetArray(page, DKN.CropBox), shown) && !rectOverlap(sheet, shown);
    return isBox(DKN.MediaBox) && isBox(DKN.CropBox) && !apart &&
           (turn.isNull() || (turn.type == DKType::Int && turn.integer % 90 == 0)) &&
           (unit.isNull() || (unit.isNumber() && unit.asReal() > 0));
  }

  // A stream that ends in a comment takes more with it in some programs.
  static bool endsWithinLine(std::string_view part) {
    if (part.find('%', part.find_last_of("\r\n") + 1) == part.npos) return false;
    DKScanner scanner(part);
    VNKChain scratch;
    scanner.SetTarget(nullptr, scratch);
    DKObj value;
    std::size_t behind = 0;
    while (scanner.Value(value, false)) behind = scanner.position();
    return part.find('%', behind) != part.npos;
  }

  // What draws a page is text for all programs.
  bool isPlainContent(const DKObj& value, bool last) const {
    const DKObj content = dkDocResolve(file_, value);
    if (!content.asStream()) return content.isNull();
    const auto isImage = [](const DKFilterStep& step) { return dkIsImageFilter(step.name); };
    if (std::ranges::any_of(dkStreamFilters(content.stream->dict), isImage)) return false;
    DKStreamData data;
    return last || (dkStreamDecode(content.stream, data) == 0 && !endsWithinLine(data.bytes));
  }

  // The pages below a node of their tree; -1 where some programs find others, or other content.
  std::int64_t countPages(const DKObj* node, DKRef parent, int depth) {
    constexpr int kDeepest = 50;
    const DKDict* dict = node && node->type == DKType::Ref ? dkDocResolve(file_, *node).asDict() : nullptr;
    const DKObj* above = dkDictFind(dict, DKN.Parent);
    if (!dict || depth > kDeepest || !isPlainSheet(dict) || !nodes_.insert(node->ref).second ||
        (parent && (!above || above->type != DKType::Ref || above->ref != parent)))
      return -1;
    const DKArray* kids = dkDictGetArray(dict, DKN.Kids);
    if (!kids) {
      if (!dkDictGet(dict, DKN.Type).isName(DKN.Page)) return -1;
      const DKObj content = dkDictGet(dict, DKN.Contents);
      const DKArray* parts = content.asArray();
      if (!parts) return isPlainContent(content, true) ? 1 : -1;
      const auto isPlain = [&](const DKObj& each) { return isPlainContent(each, &each + 1 == parts->end()); };
      return std::all_of(parts->begin(), parts->end(), isPlain) ? 1 : -1;
    }
    std::int64_t count = 0;
    for (const DKObj& kid : *kids) {
      const std::int64_t below = countPages(&kid, node->ref, depth + 1);
      if (below < 0) return -1;
      count += below;
    }
    return dkDictGetInt(dict, DKN.Count) == count ? count : -1;
  }

  // Some programs can't go on from a table in a stream to a plain one, or from a plain one to a stream, and look for
  // the objects by themselves.
  bool hasTableBelow(bool plainOne) const {
    std::set<std::uint64_t> seen;
    std::optional<bool> above;
    for (std::uint64_t at = file_->xref.start; at > 0 && seen.insert(at).second;) {
      const std::uint64_t begin = std::min<std::uint64_t>(at + file_->headerOffset, text_.size());
      DKScanner scanner(text_.substr(begin));
      const bool plain = scanner.Accept("xref");
      if (above == plainOne && plain != plainOne) return true;
      above = plain;
      const std::string_view word = plain ? "trailer" : "obj";
      scanner.Seek(text_.find(word, begin) - begin + word.size());
      VNKChain scratch;
      scanner.SetTarget(nullptr, scratch);
      DKObj trailer;
      scanner.Value(trailer);
      at = static_cast<std::uint64_t>(std::max<std::int64_t>(0, dkDictGetInt(trailer.asDict(), DKN.Prev)));
    }
    return false;
  }

  // None stands within the text of another one, where it would be both.
  bool areAllBegun() const {
    return std::ranges::all_of(file_->xref.entries, [this](const DKXRefEntry& entry) {
      const std::size_t place = entry.place + file_->headerOffset;
      const auto begin = begins_.lower_bound(place);
      return entry.kind != DKXRefEntry::InFile ||
             (begin != begins_.end() && !DKScanner(text_.substr(place, *begin - place)).SkipSpace());
    });
  }

  // They may take an object from the stream that had it once.
  void findUnpacked() {
    const std::vector<DKXRefEntry>& entries = file_->xref.entries;
    const auto isStill = [&](std::uint32_t number, const DKObj& packed) {
      if (number >= entries.size() || entries[number].kind != DKXRefEntry::InFile) return true;
      std::string before, now;
      DKValueWriter().Append(before, packed);
      DKValueWriter().Append(now, dkDocGetObj(file_, dkRefMake(number, entries[number].generation)));
      return before == now;
    };
    for (const std::size_t begin : containers_) {
      DKObj value;
      DKRef ref = 0;
      if (!dkReadIndirect(file_, begin, true, value, ref) || !dkReadPacked(value.asStream(), isStill))
        behindUnpacked_ = begin + 1;
    }
  }

  DKDoc* file_;
  const DKDict* kept_;  // signatures that the document names by itself
  std::string_view text_;
  std::map<std::uint32_t, std::size_t> last_;  // object of each number, but for those within the data of streams
  std::set<std::size_t> begins_;               // of all of these
  std::vector<std::size_t> containers_;        // of packed objects, also older ones
  std::uint64_t behindUnpacked_ = 0;
  std::set<DKRef> nodes_;           // of the page tree
  std::set<std::uint32_t> missed_;  // numbers that are named, and have no object
};

struct Reading {
  std::optional<DKFileReading> known;
  std::uint64_t behindUnpacked = 0;
};

}  // namespace

DKFileReading dkDocGetReading(DKDoc* file, std::uint64_t known) {
  Reading& reading = dkDocCache<Reading>(file);
  if (!reading.known) {
    PlainFile plain(file);
    reading.known = plain.Get();
    reading.behindUnpacked = plain.behindUnpacked();
  }
  return reading.behindUnpacked > known ? DKFileReading::Unclear : *reading.known;
}

// Some programs look for packed objects by their number, others by their index. Some read one behind the other,
// wherever they are said to begin.
bool dkReadPacked(const DKStream* stream, const std::function<bool(std::uint32_t number, const DKObj& value)>& visit) {
  DKStreamData data;
  if (!stream || dkStreamDecode(stream, data) != 0 || data.damaged) return false;
  const DKObj start = dkDictGet(stream->dict, DKN.First), objects = dkDictGet(stream->dict, DKN.N);
  const std::int64_t first = start.asInt(), count = objects.asInt();
  if (start.type != DKType::Int || objects.type != DKType::Int || first < 0 ||
      std::cmp_greater(first, data.bytes.size()))
    return false;
  const std::string_view bytes = data.bytes, text = bytes.substr(static_cast<std::size_t>(first));
  DKScanner header(bytes.substr(0, static_cast<std::size_t>(first)));
  DKScanner packed(text);
  std::uint64_t number = 0, offset = 0;
  for (std::int64_t i = 0; i < count; ++i) {
    const std::size_t behind = packed.position();
    VNKChain scratch;
    packed.SetTarget(nullptr, scratch);
    DKObj value;
    if (!header.Unsigned(number, 9) || !header.Unsigned(offset) || offset < behind || offset > text.size() ||
        DKScanner(text.substr(behind, offset - behind)).SkipSpace())
      return false;
    packed.Seek(static_cast<std::size_t>(offset));
    if (!packed.Value(value) || !visit(static_cast<std::uint32_t>(number), value)) return false;
  }
  return !packed.forgave() && !packed.SkipSpace() && !header.SkipSpace();
}

std::size_t dkFindObject(std::string_view text, std::size_t from) {
  std::size_t at = 0;
  const auto passBack = [&](const auto& is) {
    const std::size_t end = at;
    while (at > 0 && is(text[at - 1])) --at;
    return at < end;
  };
  const auto isSpace = [](char c) { return static_cast<unsigned char>(c) <= ' '; };
  const auto isDigit = [](char c) { return c >= '0' && c <= '9'; };
  for (std::size_t found = text.find("obj", from); found != text.npos; found = text.find("obj", found + 1)) {
    at = found;
    passBack(isSpace);
    if (passBack(isDigit) && passBack(isSpace) && passBack(isDigit)) return at;
  }
  return text.npos;
}

bool dkIsNewerTwin(const DKDoc* doc, std::string_view text, std::size_t begin) {
  const std::vector<DKXRefEntry>& entries = doc->xref.entries;
  std::uint64_t number = 0;
  if (!DKScanner(text.substr(begin, 20)).Unsigned(number, 9) || number >= entries.size()) return false;
  const DKXRefEntry* entry = &entries[number];
  if (entry->kind == DKXRefEntry::InStream && entry->place < entries.size()) entry = &entries[entry->place];
  const std::size_t place = entry->place + doc->headerOffset;
  return entry->kind == DKXRefEntry::InFile && begin > place &&
         text.substr(place, begin - place).find_first_not_of(std::string_view("\0\t\n\f\r ", 6)) != text.npos;
}
