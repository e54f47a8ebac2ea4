/*
 * Turns the bytes of texts into codes, and codes into CIDs and Unicode, by means of CMap programs.
 * Parse gathers code spaces, spans of CIDs and spans of texts; finish then puts the spans in order
 * and builds the tables by which NextCode cuts a text into codes, and Cid and Unicode look these
 * up. So finish has to run after spaces or CIDs change and before lookups. Installed maps are
 * loaded by name and shared between threads from a cache behind a lock. A second cache turns the
 * CIDs of known collections into characters.
 */
#include "dkd/font/dkcmap.h"

#include <algorithm>
#include <charconv>
#include <filesystem>
#include <mutex>
#include <span>
#include <unordered_map>

#include "dkd/file/dkscan.h"
#include "dkd/font/dkglyphnames.h"
#include "global/vnkfile.h"

namespace {

constexpr char kDataFolder[] = "/usr/share/poppler";
constexpr std::size_t kLongestTarget = 512;     // bytes of the text that one code may stand for
constexpr std::size_t kMostOperands = 3 << 16;  // some programs write a whole map as one block
// Ends the recursion when maps use each other in a circle, since a map enters the cache only after
// it is parsed.
constexpr int kDeepestUse = 8;
constexpr std::string_view kCollections[] = {"Adobe-CNS1",   "Adobe-GB1",    "Adobe-Japan1",
                                             "Adobe-Japan2", "Adobe-Korea1", "Adobe-KR"};

// The length is part of the key, so the one-byte code 41 and the two-byte code 0041 stay apart:
// 0x100000041 and 0x200000041.
constexpr std::uint64_t keyOf(std::uint32_t code, std::size_t length) {
  return static_cast<std::uint64_t>(length) << 32 | code;
}

// The first byte is the highest, and bytes after the fourth are ignored. An empty string gives 0.
std::uint32_t codeOf(std::string_view bytes) {
  std::uint32_t code = 0;
  for (const char c : bytes.substr(0, 4)) code = code << 8 | static_cast<unsigned char>(c);
  return code;
}

// A target is a glyph's name or a string of UTF-16 with the high byte first. A single byte is
// taken as a character by itself, and an odd byte at the end is dropped.
istr textOf(const DKObj& target) {
  if (target.asName()) return dkGlyphNameToUnicode(target.name->view());
  const std::string_view bytes = target.asString().substr(0, kLongestTarget);
  if (bytes.size() == 1) return {static_cast<unsigned char>(bytes[0])};
  istr text;
  for (std::size_t i = 0; i + 1 < bytes.size(); i += 2)
    text += static_cast<ichar>(static_cast<unsigned char>(bytes[i]) << 8 | static_cast<unsigned char>(bytes[i + 1]));
  return text;
}

// Every CMap that is installed, by name. Names from files are only looked up here and never become a path.
const std::unordered_map<std::string, std::string>& installedCMaps() {
  // Built at the first call; C++ makes other threads wait for it. If two folders hold a file of
  // the same name, the one found first stays. An error while walking ends the search with what was
  // found so far.
  static const auto paths = [] {
    std::unordered_map<std::string, std::string> map;
    std::error_code failed;
    for (auto at = std::filesystem::recursive_directory_iterator(std::string(kDataFolder) + "/cMap", failed);
         !failed && at != std::filesystem::recursive_directory_iterator(); at.increment(failed)) {
      if (at->is_regular_file(failed)) map.emplace(at->path().filename().string(), at->path().string());
    }
    if (map.empty()) vnkLog("No CMaps are installed: texts in East Asian encodings cannot be read");
    return map;
  }();
  return paths;
}

std::shared_ptr<const DKCMap> loadPredefined(std::string_view name, int depth) {
  // These two are made in memory, so they work without installed files.
  if (name == "Identity-H" || name == "Identity-V") return DKCMap::Identity(name.ends_with('V'));
  static std::mutex mutex;
  static std::unordered_map<std::string, std::shared_ptr<const DKCMap>> loaded;
  const std::string key(name);
  {
    // The lock is let go before parsing, because Parse comes back here for the map that a program
    // uses, and a std::mutex must not be locked twice by one thread.
    const std::scoped_lock lock(mutex);
    if (const auto found = loaded.find(key); found != loaded.end()) return found->second;
  }
  const auto path = installedCMaps().find(key);
  std::string program;
  if (path == installedCMaps().end() || vnkReadFile(path->second, program) != 0) return nullptr;
  auto map = std::make_shared<DKCMap>();
  map->Parse(program, depth);
  const std::scoped_lock lock(mutex);
  // Two threads may have parsed the same map meanwhile. The first one stored stays, and both get
  // that one.
  return loaded.emplace(key, std::move(map)).first->second;
}

// A collection has a map that tells what people read, and an older list that tells how each sign looks: wide digits, or
// the form of a bracket in lines from top to bottom. Texts of several characters are left to the map.
void preferTexts(const DKCMap& map, std::vector<char32_t>& characters) {
  constexpr std::size_t kMostCids = 0x10000;
  constexpr char32_t kUnknown = 0xFFFD, kHalfBlank = 0x2002;  // the second: what stands between Latin words
  const auto isVariation = [](char32_t c) { return (c >= 0xFE00 && c <= 0xFE0F) || (c >= 0xE0100 && c <= 0xE01EF); };
  map.ForEachText(kMostCids, [&](std::uint32_t cid, const istr& text) {
    std::size_t at = 0;
    const char32_t first = text.empty() ? kUnknown : istrNext(text, at);
    // Control characters and unknown signs leave the entry of the older list as it is.
    if (cid >= kMostCids || first < U' ' || first == kUnknown) return;
    if (cid >= characters.size()) characters.resize(cid + 1);
    // A character with a variation selector behind it still counts as one, and the selector is
    // dropped. The order matters: istrNext moves the position that is compared afterwards.
    const bool isOne = at == text.size() || (isVariation(istrNext(text, at)) && at == text.size());
    characters[cid] = !isOne ? 0 : first == kHalfBlank ? U' ' : first;
  });
}

// Of the texts that a block gives to one code the last one holds: some programs write a range that reaches far into
// what comes behind it. Of several blocks the first one holds.
void preferLast(std::span<DKSpan> block) {
  // If no neighbours meet, the block ascends and no two of its spans overlap. With 10 to 50
  // followed by 30, 30 is not above 50, so the block is turned round: the span of 30 now comes
  // first and wins in MakeDisjoint, and the rest of the range remains.
  const auto meet = [](const DKSpan& a, const DKSpan& b) { return b.low <= a.high; };
  if (std::ranges::adjacent_find(block, meet) != block.end()) std::ranges::reverse(block);
}

}  // namespace

std::shared_ptr<const DKCMap> dkCMapGetPredefined(std::string_view name) {
  return loadPredefined(name, 0);
}

std::shared_ptr<const DKCMap> DKCMap::Identity(bool vertical) {
  static const auto make = [](bool down) {
    auto map = std::make_shared<DKCMap>();
    map->identity_ = true;
    map->vertical = down;
    map->addSpace({2, 0, 0xFFFF});
    map->finish();
    return map;
  };
  // Both maps are made once and shared, so they are handed out as const.
  static const std::shared_ptr<const DKCMap> maps[] = {make(false), make(true)};
  return maps[vertical];
}

// Takes over spaces, CIDs and direction, but not the texts: Parse has to put these behind its own.
// Marking the use keeps a second usecmap from being followed.
void DKCMap::use(const DKCMap& base) {
  for (const CodeSpace& space : base.spaces_) addSpace(space);
  cids_.all.insert(cids_.all.end(), base.cids_.all.begin(), base.cids_.all.end());
  identity_ |= base.identity_;
  vertical |= base.vertical;
  usesOther_ = true;
}

void DKCMap::addSpace(const CodeSpace& space) {
  // The position of a space in this list is its bit in the sets that finish fills, so their number
  // is limited and repeated ones are left out.
  if (spaces_.size() < kMostSpaces && std::find(spaces_.begin(), spaces_.end(), space) == spaces_.end())
    spaces_.push_back(space);
}

// An array gives one text to a code. Any other target is shared by the whole range, and Unicode
// counts its last character up from the start of the span. A range that runs backwards is ignored.
void DKCMap::addTexts(std::uint32_t low, std::uint32_t high, const DKObj& target) {
  if (low > high) return;
  const auto add = [&](std::uint64_t first, std::uint64_t last, const DKObj& text) {
    // The index is taken before the text is added, so it points at the text of the next line.
    texts_.all.push_back({first, last, first, static_cast<std::uint32_t>(targets_.size())});
    targets_.push_back(textOf(text));
  };
  const DKArray* list = target.asArray();
  if (!list) return add(low, high, target);
  // Counted in 64 bits, because a range from 0 to 0xFFFFFFFF has one code more than 32 bits can
  // hold. Codes beyond the end of the array get no text.
  const std::uint64_t codes = std::min<std::uint64_t>(list->count, std::uint64_t{high} - low + 1);
  for (std::uint32_t i = 0; i < codes; ++i) add(std::uint64_t{low} + i, std::uint64_t{low} + i, list->items[i]);
}

void DKCMap::Parse(std::string_view program, int depth) {
  VNKChain pool;
  DKScanner scanner(program);
  scanner.SetTarget(nullptr, pool);
  std::vector<DKObj> operands;
  const auto addCids = [this](std::string_view low, std::string_view high, const DKObj& cid) {
    // Both ends take the length of the low one, so a span never reaches from codes of one length
    // into those of another.
    const std::uint64_t first = keyOf(codeOf(low), low.size()), last = keyOf(codeOf(high), low.size());
    if (first <= last) cids_.all.push_back({first, last, first, static_cast<std::uint32_t>(cid.asInt())});
  };
  std::shared_ptr<const DKCMap> other;
  DKObj value;
  // Operands stand before their operator, so values are gathered until a word comes; it uses what
  // it knows and the list is emptied, also after unknown words.
  while (scanner.Value(value, false)) {
    if (value.type != DKType::Word) {
      if (operands.size() < kMostOperands) operands.push_back(value);
      continue;
    }
    const std::string_view word = value.name->view();
    const std::size_t count = operands.size();
    const auto bytes = [&](std::size_t i) { return operands[i].asString(); };
    if (word == "usecmap" && count && !usesOther_ && depth < kDeepestUse && operands.back().asName()) {
      // Kept until the end of the function, as its texts are added after the last operator.
      other = loadPredefined(operands.back().name->view(), depth + 1);
      if (other) use(*other);
    } else if (word == "def" && count >= 2 && operands[count - 2].asName()) {
      if (operands[count - 2].name->view() == "WMode") vertical = operands.back().asInt() == 1;
    } else if (word == "endcodespacerange") {
      for (std::size_t i = 0; i + 1 < count; i += 2) {
        // The spaces index tables for four bytes, so the length has to be from 1 to 4 even for an
        // empty or overlong string.
        const auto length = static_cast<int>(std::clamp<std::size_t>(bytes(i).size(), 1, 4));
        addSpace({length, codeOf(bytes(i)), codeOf(bytes(i + 1))});
      }
    } else if (word == "endcidrange") {
      for (std::size_t i = 0; i + 2 < count; i += 3) addCids(bytes(i), bytes(i + 1), operands[i + 2]);
    } else if (word == "endcidchar") {
      for (std::size_t i = 0; i + 1 < count; i += 2) addCids(bytes(i), bytes(i), operands[i + 1]);
    } else if (word == "endbfrange") {
      // Remembers where this block begins, so that preferLast turns round only its spans and
      // earlier blocks still come first. Texts go by the code alone, without the length that CIDs
      // have in their keys.
      const std::size_t first = texts_.all.size();
      for (std::size_t i = 0; i + 2 < count; i += 3) addTexts(codeOf(bytes(i)), codeOf(bytes(i + 1)), operands[i + 2]);
      preferLast(std::span(texts_.all).subspan(first));
    } else if (word == "endbfchar") {
      const std::size_t first = texts_.all.size();
      for (std::size_t i = 0; i + 1 < count; i += 2) addTexts(codeOf(bytes(i)), codeOf(bytes(i)), operands[i + 1]);
      preferLast(std::span(texts_.all).subspan(first));
    }
    operands.clear();
  }
  // The first text of a code holds, so those of the other map come last.
  for (const DKSpan& span : other ? other->texts_.all : std::vector<DKSpan>()) {
    // The value is an index into the targets of the other map, so the text is copied and gets a
    // new index here.
    texts_.all.push_back({span.low, span.high, span.start, static_cast<std::uint32_t>(targets_.size())});
    targets_.push_back(other->targets_[span.value]);
  }
  finish();
}

void DKCMap::finish() {
  texts_.MakeDisjoint(false);
  cids_.MakeDisjoint(true);  // a map's own CIDs replace those of the map that it uses
  // The length of a code when no spaces tell it: two bytes for a map that has only CIDs, otherwise
  // one.
  shortest_ = hasTexts() || !hasCids() ? 1 : 2;
  if (!hasCids() || spaces_.empty()) return;
  shortest_ = 4;
  // For a place and a byte value, the set of spaces that allow this byte there. Bytes are checked
  // one by one: 8140 to 9FFC allows 81 to 9F and then 40 to FC, so 8530 is outside although the
  // number lies between the ends.
  accepting_.assign(4 * 256, {});
  ending_ = {};
  for (std::size_t i = 0; i < spaces_.size(); ++i) {
    const CodeSpace& space = spaces_[i];
    shortest_ = std::min(shortest_, space.length);
    ending_[static_cast<std::size_t>(space.length - 1)].set(i);
    for (int place = 0; place < space.length; ++place) {
      const int shift = 8 * (space.length - 1 - place);
      for (std::uint32_t byte = space.low >> shift & 255; byte <= (space.high >> shift & 255); ++byte)
        accepting_[static_cast<std::size_t>(place) * 256 + byte].set(i);
    }
  }
  const auto isWhole = [](const CodeSpace& space) {
    return space.length == 2 && space.low == 0 && space.high == 0xFFFF;
  };
  // With no space of one byte and one that takes all pairs, a code is two bytes whatever they are,
  // so NextCode can skip the tables.
  pairs_ = shortest_ == 2 && std::ranges::any_of(spaces_, isWhole);
}

// The position must not lie behind the end of the text. At the end the length is 0 and the
// position stays, so a caller's loop has to stop there by itself.
std::uint32_t DKCMap::NextCode(std::string_view text, std::size_t& at, int& length) const {
  const std::size_t rest = std::min<std::size_t>(4, text.size() - at);
  if (pairs_ && rest >= 2) {
    length = 2;
    at += 2;
    return static_cast<std::uint32_t>(static_cast<unsigned char>(text[at - 2]) << 8 |
                                      static_cast<unsigned char>(text[at - 1]));
  }
  SpaceSet spaces;
  spaces.set();
  // Narrows the spaces byte by byte and takes the first length at which one is complete. With the
  // spaces 00 to 80 and 8140 to 9FFC, the byte 41 is a code by itself, while 85 fits only the
  // longer space and needs the next byte: 85 60 gives 8560.
  for (std::size_t place = 0; place < rest && !accepting_.empty(); ++place) {
    spaces &= accepting_[place * 256 + static_cast<unsigned char>(text[at + place])];
    if (spaces.none()) break;
    if ((spaces & ending_[place]).none()) continue;
    length = static_cast<int>(place + 1);
    at += place + 1;
    return codeOf(text.substr(at - place - 1, place + 1));
  }
  // No space fits: the shortest length is skipped so that reading goes on. In the example above,
  // 85 30 gives the code 85 of one byte.
  length = static_cast<int>(std::min<std::size_t>(static_cast<std::size_t>(shortest_), rest));
  at += static_cast<std::size_t>(length);
  return codeOf(text.substr(at - static_cast<std::size_t>(length), static_cast<std::size_t>(length)));
}

std::uint32_t DKCMap::Cid(std::uint32_t code, int length) const {
  const std::uint64_t key = keyOf(code, static_cast<std::size_t>(length));
  // CIDs count up along a span: if 20 to 7E begins with CID 1, code 41 is 33 steps on and has CID
  // 34.
  if (const DKSpan* span = cids_.Find(key)) return span->value + static_cast<std::uint32_t>(key - span->start);
  return identity_ ? code : 0;
}

istr DKCMap::Unicode(std::uint32_t code) const {
  const DKSpan* span = texts_.Find(code);
  if (!span || targets_[span->value].empty()) return {};
  istr text = targets_[span->value];
  const auto steps = static_cast<char32_t>(code - span->start);
  constexpr char32_t kFirstSurrogate = 0xD800;
  // Below the surrogates a character is one unit and can be counted up directly: if a range from
  // 10 stands for "A", code 12 gives "C".
  if (text.back() + steps < kFirstSurrogate) {
    text.back() = static_cast<ichar>(text.back() + steps);
  } else if (steps) {
    // Otherwise the last character is taken off whole, counted up and written anew, as it may be a
    // surrogate pair or become one. D83D DE00 is U+1F600, and one step on gives D83D DE01.
    const bool pair = text.size() > 1 && isLowSurrogate(text.back()) && isHighSurrogate(text[text.size() - 2]);
    std::size_t last = text.size() - (pair ? 2 : 1);
    const char32_t character = istrNext(istrview(text), last);
    text.resize(text.size() - (pair ? 2 : 1));
    istrAppend(text, character + steps);
  }
  return text;
}

// Reads targets of a single unit as numbers: a code whose text is U+0005 gets CID 5. Longer and
// empty texts are dropped. The start of the span is kept, so CIDs count up along it as the
// characters did.
void DKCMap::TakeTextsForCids() {
  const auto length = static_cast<std::size_t>(spaces_.empty() ? 2 : spaces_.front().length);
  const auto key = [&](std::uint64_t code) { return keyOf(static_cast<std::uint32_t>(code), length); };
  for (const DKSpan& span : texts_.all) {
    if (targets_[span.value].size() == 1)
      cids_.all.push_back({key(span.low), key(span.high), key(span.start), targets_[span.value][0]});
  }
  texts_ = {};
  // The tables depend on there being CIDs, so they are built again. The new CIDs stand last and
  // replace older ones for the same codes.
  finish();
}

void DKCMap::SetText(std::uint32_t code, istrview text) {
  texts_.all.insert(texts_.all.begin(),
                    {code, code, code, static_cast<std::uint32_t>(targets_.size())});  // the first one holds
  targets_.emplace_back(text);
  // Only the texts have changed, so the tables of finish stay valid.
  texts_.MakeDisjoint(false);
}

const std::vector<char32_t>& dkCMapCidToUnicode(std::string_view collection) {
  static std::mutex mutex;
  static std::unordered_map<std::string, std::vector<char32_t>> loaded;
  static const std::vector<char32_t> kNone;
  // The name becomes part of a path, so only names from the list get that far.
  const bool known = std::find(std::begin(kCollections), std::end(kCollections), collection) != std::end(kCollections);
  if (!known) return kNone;
  // Held while loading, so another thread waits instead of seeing a list half filled. The map is
  // fetched under a different lock, that of loadPredefined.
  const std::scoped_lock lock(mutex);
  // An entry is made even if the files are missing, so they are not looked for again. References
  // into an unordered_map stay valid when it grows, and a list does not change once it is loaded,
  // so it can be returned by reference.
  const auto [place, fresh] = loaded.try_emplace(std::string(collection));
  std::string lines;
  if (fresh && vnkReadFile(std::string(kDataFolder) + "/cidToUnicode/" + std::string(collection), lines) == 0) {
    // The number of a line, from 0, is the CID, and the line holds the character in hexadecimal. A
    // line that cannot be read adds 0 instead of being skipped, which would shift the CIDs behind
    // it.
    for (std::size_t at = 0; at < lines.size();) {
      const std::size_t end = std::min(lines.find('\n', at), lines.size());
      unsigned long value = 0;
      std::from_chars(lines.data() + at, lines.data() + end, value, 16);
      place->second.push_back(static_cast<char32_t>(value));
      at = end + 1;
    }
  }
  // Has to follow the list from the file, since its characters replace those already there. The
  // codes of this map are the CIDs of the collection.
  if (const auto texts = fresh ? dkCMapGetPredefined(std::string(collection) + "-UCS2") : nullptr)
    preferTexts(*texts, place->second);
  return place->second;
}
