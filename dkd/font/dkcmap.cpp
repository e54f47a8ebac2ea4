#include "dkd/font/dkcmap.h"

#include <algorithm>
#include <charconv>
#include <filesystem>
#include <mutex>
#include <unordered_map>

#include "dkd/file/dkscan.h"
#include "global/vnkfile.h"

namespace {

constexpr char kDataFolder[] = "/usr/share/poppler";
constexpr std::size_t kMostTexts = 1 << 17;  // a hostile range may name billions of codes
constexpr int kDeepestUse = 8;
constexpr std::string_view kCollections[] = {"Adobe-CNS1",   "Adobe-GB1",    "Adobe-Japan1",
                                             "Adobe-Japan2", "Adobe-Korea1", "Adobe-KR"};

std::uint32_t codeOf(std::string_view bytes) {
  std::uint32_t code = 0;
  for (const char c : bytes.substr(0, 4)) code = code << 8 | static_cast<unsigned char>(c);
  return code;
}

istr textOf(std::string_view bytes) {
  if (bytes.size() == 1) return {static_cast<unsigned char>(bytes[0])};
  istr text;
  for (std::size_t i = 0; i + 1 < bytes.size(); i += 2)
    text += static_cast<ichar>(static_cast<unsigned char>(bytes[i]) << 8 | static_cast<unsigned char>(bytes[i + 1]));
  return text;
}

// Every CMap that is installed, by name. Names from files are only looked up here and never become a path.
const std::unordered_map<std::string, std::string>& installedCMaps() {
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
  if (name == "Identity-H" || name == "Identity-V") return DKCMap::Identity(name.ends_with('V'));
  static std::mutex mutex;
  static std::unordered_map<std::string, std::shared_ptr<const DKCMap>> loaded;
  const std::string key(name);
  {
    const std::scoped_lock lock(mutex);
    if (const auto found = loaded.find(key); found != loaded.end()) return found->second;
  }
  const auto path = installedCMaps().find(key);
  std::string program;
  if (path == installedCMaps().end() || vnkReadFile(path->second, program) != 0) return nullptr;
  auto map = std::make_shared<DKCMap>();
  map->Parse(program, depth);
  const std::scoped_lock lock(mutex);
  return loaded.emplace(key, std::move(map)).first->second;
}

}  // namespace

std::shared_ptr<const DKCMap> dkCMapGetPredefined(std::string_view name) {
  return loadPredefined(name, 0);
}

std::shared_ptr<const DKCMap> DKCMap::Identity(bool vertical) {
  auto map = std::make_shared<DKCMap>();
  map->identity_ = true;
  map->vertical = vertical;
  map->spaces_.push_back({2, 0, 0xFFFF});
  return map;
}

void DKCMap::use(const DKCMap& base) {
  spaces_.insert(spaces_.end(), base.spaces_.begin(), base.spaces_.end());
  cids_.insert(cids_.end(), base.cids_.begin(), base.cids_.end());
  identity_ |= base.identity_;
  vertical |= base.vertical;
}

void DKCMap::addTexts(std::uint32_t low, std::uint32_t high, const DKObj& target) {
  const DKArray* list = target.asArray();
  istr text = list ? istr() : textOf(target.asString());
  for (std::uint32_t code = low; code <= high && texts_.size() < kMostTexts; ++code) {
    if (list) {
      if (code - low >= list->count) break;
      text = textOf(list->items[code - low].asString());
    }
    texts_.push_back({code, text});
    if (!list && !text.empty()) ++text.back();
    if (code == 0xFFFFFFFF) break;
  }
}

void DKCMap::Parse(std::string_view program, int depth) {
  VNKChain pool;
  DKScanner scanner(program);
  scanner.SetTarget(nullptr, pool);
  std::vector<DKObj> operands;
  DKObj value;
  while (scanner.Value(value, false)) {
    if (value.type != DKType::Word) {
      if (operands.size() < 100000) operands.push_back(value);
      continue;
    }
    const std::string_view word = value.name->view();
    const std::size_t count = operands.size();
    const auto bytes = [&](std::size_t i) { return operands[i].asString(); };
    if (word == "usecmap" && count && depth < kDeepestUse && operands.back().asName()) {
      if (const auto base = loadPredefined(operands.back().name->view(), depth + 1)) use(*base);
    } else if (word == "def" && count >= 2 && operands[count - 2].asName()) {
      if (operands[count - 2].name->view() == "WMode") vertical = operands.back().asInt() == 1;
    } else if (word == "endcodespacerange") {
      for (std::size_t i = 0; i + 1 < count; i += 2) {
        const auto length = static_cast<int>(std::clamp<std::size_t>(bytes(i).size(), 1, 4));
        spaces_.push_back({length, codeOf(bytes(i)), codeOf(bytes(i + 1))});
      }
    } else if (word == "endcidrange") {
      for (std::size_t i = 0; i + 2 < count; i += 3)
        cids_.push_back({static_cast<int>(bytes(i).size()), codeOf(bytes(i)), codeOf(bytes(i + 1)),
                         static_cast<std::uint32_t>(operands[i + 2].asInt())});
    } else if (word == "endcidchar") {
      for (std::size_t i = 0; i + 1 < count; i += 2)
        cids_.push_back({static_cast<int>(bytes(i).size()), codeOf(bytes(i)), codeOf(bytes(i)),
                         static_cast<std::uint32_t>(operands[i + 1].asInt())});
    } else if (word == "endbfrange") {
      for (std::size_t i = 0; i + 2 < count; i += 3) addTexts(codeOf(bytes(i)), codeOf(bytes(i + 1)), operands[i + 2]);
    } else if (word == "endbfchar") {
      for (std::size_t i = 0; i + 1 < count; i += 2) addTexts(codeOf(bytes(i)), codeOf(bytes(i)), operands[i + 1]);
    }
    operands.clear();
  }
  finish();
}

void DKCMap::finish() {
  std::stable_sort(texts_.begin(), texts_.end(), [](const Text& a, const Text& b) { return a.code < b.code; });
  std::stable_sort(cids_.begin(), cids_.end(), [](const CidRange& a, const CidRange& b) {
    return a.length != b.length ? a.length < b.length : a.low < b.low;
  });
}

std::uint32_t DKCMap::NextCode(std::string_view text, std::size_t& at, int& length) const {
  std::uint32_t code = 0;
  const std::size_t rest = std::min<std::size_t>(4, text.size() - at);
  int shortest = 4;
  for (const CodeSpace& space : spaces_) shortest = std::min(shortest, space.length);
  if (spaces_.empty()) shortest = hasTexts() || !hasCids() ? 1 : 2;
  for (std::size_t used = 1; used <= rest; ++used) {
    code = code << 8 | static_cast<unsigned char>(text[at + used - 1]);
    for (const CodeSpace& space : spaces_) {
      if (space.length != static_cast<int>(used)) continue;
      // Each byte has to lie in the range of its own place.
      bool inside = true;
      for (std::size_t byte = 0; byte < used; ++byte) {
        const std::uint32_t shift = static_cast<std::uint32_t>(8 * byte), part = code >> shift & 255;
        inside &= part >= (space.low >> shift & 255) && part <= (space.high >> shift & 255);
      }
      if (!inside) continue;
      at += used;
      length = space.length;
      return code;
    }
  }
  length = static_cast<int>(std::min<std::size_t>(static_cast<std::size_t>(shortest), rest));
  code = codeOf(text.substr(at, static_cast<std::size_t>(length)));
  at += static_cast<std::size_t>(length);
  return code;
}

std::uint32_t DKCMap::Cid(std::uint32_t code, int length) const {
  auto after = std::upper_bound(
      cids_.begin(), cids_.end(), std::pair(length, code), [](const auto& wanted, const CidRange& range) {
        return wanted.first != range.length ? wanted.first < range.length : wanted.second < range.low;
      });
  // A later range may lie inside an earlier one, so a few are looked at.
  for (int i = 0; i < 8 && after != cids_.begin(); ++i) {
    --after;
    if (after->length == length && code >= after->low && code <= after->high) return after->cid + (code - after->low);
  }
  return identity_ ? code : 0;
}

const istr* DKCMap::Unicode(std::uint32_t code) const {
  const auto found = std::lower_bound(texts_.begin(), texts_.end(), code,
                                      [](const Text& text, std::uint32_t wanted) { return text.code < wanted; });
  return found != texts_.end() && found->code == code ? &found->text : nullptr;
}

const std::vector<char32_t>& dkCMapCidToUnicode(std::string_view collection) {
  static std::mutex mutex;
  static std::unordered_map<std::string, std::vector<char32_t>> loaded;
  static const std::vector<char32_t> kNone;
  const bool known = std::find(std::begin(kCollections), std::end(kCollections), collection) != std::end(kCollections);
  if (!known) return kNone;
  const std::scoped_lock lock(mutex);
  const auto [place, fresh] = loaded.try_emplace(std::string(collection));
  std::string lines;
  if (fresh && vnkReadFile(std::string(kDataFolder) + "/cidToUnicode/" + std::string(collection), lines) == 0) {
    for (std::size_t at = 0; at < lines.size();) {
      const std::size_t end = std::min(lines.find('\n', at), lines.size());
      unsigned long value = 0;
      std::from_chars(lines.data() + at, lines.data() + end, value, 16);
      place->second.push_back(static_cast<char32_t>(value));
      at = end + 1;
    }
  }
  return place->second;
}
