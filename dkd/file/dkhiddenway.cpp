// All programs need two numbers and an R. So these are looked for in the bytes, whatever stands around and between
// them, and then counted in the values that this program reads there.
#include "dkd/file/dkhiddenway.h"

#include <algorithm>
#include <map>
#include <set>
#include <string_view>
#include <utility>
#include <vector>

#include "dkd/document/dkdoc.h"
#include "dkd/document/dkdocwalk.h"
#include "dkd/file/dkscan.h"
#include "dkd/file/dkstream.h"
#include "dkd/file/dkxrefrepair.h"
#include "dkd/object/dknames.h"
#include "global/vnkchain.h"
#include "global/vnkfile.h"

namespace {

using Wanted = std::function<bool(std::uint32_t)>;
using Counts = std::map<std::uint32_t, int>;

class Finder {
 public:
  Finder(std::string_view text, const Wanted& isWanted) : text_(text), isWanted_(isWanted) {}

  /// How often the text may name each of the wanted objects.
  Counts Run() {
    Counts found;
    for (std::size_t at = 0; at < text_.size(); ++at) {
      const char c = text_[at];
      if (isDigit(c)) {
        at = readNumber(at);
      } else if (c == 'R') {
        for (const std::uint32_t number : number_) ++found[number];
        forget();
      } else if (c == '\r' || c == '\n') {
        endComment();
      } else if (c == '%' && !inComment_) {
        inComment_ = true;
        numberBefore_ = number_;
        generationBefore_ = generation_;
      } else if (static_cast<unsigned char>(c) > ' ' && !isInNumber(c)) {
        forget();
      }
      inToken_ = isDigit(c) || (inToken_ && isInNumber(c));
    }
    return found;
  }

 private:
  // The wanted ones of the numbers that stand in one token, such as "30.0". Nobody reads one behind many others.
  using Token = std::vector<std::uint32_t>;
  static void add(std::uint32_t number, Token& token) {
    constexpr std::size_t kMost = 8;
    if (token.size() < kMost && std::ranges::find(token, number) == token.end()) token.push_back(number);
  }

  static bool isDigit(char c) { return c >= '0' && c <= '9'; }
  static bool isInNumber(char c) { return c == '.' || c == '-' || c == '+'; }

  // Numbers that are too large begin anew for some programs. Returns the place of the last digit.
  std::size_t readNumber(std::size_t at) {
    std::uint32_t value = 0;
    const bool negative = at > 0 && text_[at - 1] == '-';
    for (; at < text_.size() && isDigit(text_[at]); ++at)
      value = value * 10 + static_cast<std::uint32_t>(text_[at] - '0');
    if (!inToken_) number_ = std::exchange(generation_, {});
    for (const std::uint32_t each : {value, negative ? 0 - value : value})
      if (isWanted_(each)) add(each, generation_);
    return at - 1;
  }

  void forget() {
    number_.clear();
    generation_.clear();
  }

  // What looks like a comment may stand in a string, so both what it says and what stood before it can go on.
  void endComment() {
    if (!std::exchange(inComment_, false)) return;
    for (const std::uint32_t each : std::exchange(number_, numberBefore_)) add(each, number_);
    for (const std::uint32_t each : std::exchange(generation_, generationBefore_)) add(each, generation_);
  }

  std::string_view text_;
  const Wanted& isWanted_;
  Token number_, generation_, numberBefore_, generationBefore_;
  bool inToken_ = false, inComment_ = false;
};

// Adds how often a value names each object.
void countIn(const DKObj& value, Counts& counts) {
  dkDocFollow(nullptr, {value}, [&counts](const DKObj& each) {
    if (each.type != DKType::Ref) return DKWay::Into;
    ++counts[dkRefNumber(each.ref)];
    return DKWay::Past;
  });
}

bool hasMore(const Counts& possible, const Counts& read) {
  return std::ranges::any_of(possible, [&read](const auto& each) {
    const auto found = read.find(each.first);
    return found == read.end() || found->second < each.second;
  });
}

// Counts what the value names that comes next. Returns where others may see its end at the latest.
std::size_t readValue(DKScanner& scanner, Counts& read) {
  VNKChain scratch;
  scanner.SetTarget(nullptr, scratch);
  DKObj value;
  if (scanner.Value(value)) countIn(value, read);
  return scanner.forgave() ? scanner.size() : scanner.position();
}

// The tables of a file stand between its objects.
void addTables(const DKDoc* doc, std::string_view text, std::map<std::size_t, std::uint32_t>& begins) {
  std::set<std::size_t> seen;
  std::size_t at = doc->xref.start + doc->headerOffset;
  while (at < text.size() && seen.insert(at).second) {
    DKScanner scanner(text.substr(at));
    VNKChain scratch;
    scanner.SetTarget(nullptr, scratch);
    std::uint64_t number = 0;
    DKObj trailer;
    if (scanner.Accept("xref"))
      scanner.Seek(std::min(text.find("trailer", at), text.size()) - at + std::string_view("trailer").size());
    else if (!scanner.Unsigned(number) || !scanner.Unsigned(number) || !scanner.Accept("obj"))
      break;
    scanner.Value(trailer);
    at = static_cast<std::size_t>(dkDictGetInt(trailer.asDict(), DKN.Prev)) + doc->headerOffset;
  }
  for (const std::size_t each : seen) begins.try_emplace(each, 0);
}

// The number of the object that begins there; 0 when it is none.
std::uint32_t numberAt(std::string_view text, std::size_t begin) {
  constexpr std::size_t kLongest = 20;
  std::uint64_t number = 0;
  const bool read = begin < text.size() && DKScanner(text.substr(begin, kLongest)).Unsigned(number, 9);
  return read ? static_cast<std::uint32_t>(number) : 0;
}

class Search {
 public:
  Search(DKDoc* doc, const Wanted& isNew) : doc_(doc), isNew_(isNew) {
    const std::uint64_t size = doc->source->size();
    const auto* bytes = reinterpret_cast<const char*>(doc->source->Data(0, size));
    text_ = {bytes, bytes ? size : 0};
    begins_ = {{0, 0}, {text_.size(), 0}};
    const std::vector<DKXRefEntry>& entries = doc->xref.entries;
    for (std::uint32_t i = 0; i < entries.size(); ++i)
      if (entries[i].kind == DKXRefEntry::InFile) begins_[entries[i].place + doc->headerOffset] = i;
    addTables(doc, text_, begins_);
    // From here on the table may be another one: it is rebuilt when an object isn't where it says.
    dkDocFollow(doc, {DKObj(doc->xref.trailer)}, [this](const DKObj& value) {
      if (value.type == DKType::Ref) reached_.insert(dkRefNumber(value.ref));
      return DKWay::Into;
    });
    const auto note = [this](std::uint32_t number) {
      if (!reached_.contains(number)) lost_.insert(number);
    };
    for (std::size_t at = dkFindObject(text_, 0); at != text_.npos; at = dkFindObject(text_, text_.find("obj", at) + 3))
      note(numberAt(text_, at));
    for (std::uint32_t i = 0; i < entries.size(); ++i) {
      if (entries[i].kind != DKXRefEntry::InStream) continue;
      note(i);
      containers_.insert(static_cast<std::uint32_t>(entries[i].place));
    }
  }

  bool Run() const {
    return hidesInFile() ||
           std::ranges::any_of(containers_, [this](std::uint32_t each) { return hidesInStream(each); });
  }

 private:
  bool hidesInFile() const {
    for (auto next = std::next(begins_.begin()); next != begins_.end(); ++next) {
      const auto [begin, number] = *std::prev(next);
      const std::string_view text = text_.substr(begin, next->first - begin);
      Counts read;
      const std::size_t end = number ? readObject(text, read) : readTrailer(text, read);
      Counts possible = Finder(text.substr(0, end), isWanted_).Run();
      if (number && !reached_.contains(number))
        for (auto& each : possible) each.second = 0;
      if (hasMore(possible, read) || hidesBehind(text, end, begin, number)) return true;
    }
    return false;
  }

  // Whether others may find an object behind the one that begins there, and in it a way to a new one.
  bool hidesBehind(std::string_view text, std::size_t end, std::size_t begin, std::uint32_t number) const {
    std::size_t other = dkFindObject(text, end);
    const std::size_t dataEnd = other != text.npos && number ? findDataEnd(begin) - begin : 0;
    for (std::size_t next; other != text.npos; other = next) {
      next = dkFindObject(text, text.find("obj", other) + 3);
      const std::size_t from = std::max(other, dataEnd);
      if (from < std::min(next, text.size()) && isFoundByOthers(begin + other) &&
          !Finder(text.substr(from, next - from), isNew_).Run().empty())
        return true;
    }
    return false;
  }

  // Returns the length of what others may take for the object.
  static std::size_t readObject(std::string_view text, Counts& read) {
    DKScanner scanner(text);
    std::uint64_t number = 0, generation = 0;
    if (!scanner.Unsigned(number) || !scanner.Unsigned(generation) || !scanner.Accept("obj")) return scanner.size();
    const std::size_t behind = readValue(scanner, read);
    return scanner.Accept("endobj") || scanner.Accept("stream") ? behind : scanner.size();
  }

  static std::size_t readTrailer(std::string_view text, Counts& read) {
    constexpr std::string_view kHead = "trailer";
    const std::size_t at = DKScanner(text).Accept("xref") ? text.find(kHead) : text.npos;
    if (at == text.npos) return 0;
    DKScanner scanner(text.substr(at + kHead.size()));
    return at + kHead.size() + readValue(scanner, read);
  }

  // Documents are attached to others, and have objects of their own.
  std::size_t findDataEnd(std::size_t begin) const {
    DKObj value;
    DKRef ref = 0;
    const bool isStream = dkReadIndirect(doc_, begin, false, value, ref) && value.asStream();
    return isStream ? value.stream->offset + value.stream->length : begin;
  }

  // For this program an object of that number lies elsewhere, or nowhere.
  bool isFoundByOthers(std::size_t begin) const {
    const std::uint32_t number = numberAt(text_, begin);
    const std::vector<DKXRefEntry>& entries = doc_->xref.entries;
    const bool isFree = number >= entries.size() || entries[number].kind == DKXRefEntry::Free;
    return isFree ? reached_.contains(number) : dkIsNewerTwin(doc_, text_, begin);
  }

  bool hidesInStream(std::uint32_t container) const {
    const DKXRef::Packed& packed = dkXRefGetPacked(doc_, container);
    if (packed.places.empty()) return true;  // for this program
    const Counts possible = Finder(packed.bytes, isWanted_).Run();
    if (possible.empty()) return false;
    Counts read;
    DKScanner objects(packed.bytes);
    for (std::size_t i = 0; i < packed.places.size(); ++i) {
      if (i > 0 && packed.places[i].first == packed.places[i - 1].first) continue;
      objects.Seek(packed.places[i].second);
      readValue(objects, read);
    }
    return hasMore(possible, read);
  }

  DKDoc* doc_;
  const Wanted& isNew_;
  const Wanted isWanted_ = [this](std::uint32_t number) { return isNew_(number) || lost_.contains(number); };
  std::string_view text_;
  std::set<std::uint32_t> reached_, lost_, containers_;  // `lost_` are there, be it for this program or for others
  std::map<std::size_t, std::uint32_t> begins_;          // of objects, by their numbers, and of tables
};

}  // namespace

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
  const std::uint32_t number = numberAt(text, begin);
  if (number >= entries.size()) return false;
  const DKXRefEntry* entry = &entries[number];
  if (entry->kind == DKXRefEntry::InStream && entry->place < entries.size()) entry = &entries[entry->place];
  const std::size_t place = entry->place + doc->headerOffset;
  return entry->kind == DKXRefEntry::InFile && begin > place &&
         text.substr(place, begin - place).find_first_not_of(std::string_view("\0\t\n\f\r ", 6)) != text.npos;
}

bool dkDocHidesWay(DKDoc* doc, const Wanted& isNew) {
  return Search(doc, isNew).Run();
}
