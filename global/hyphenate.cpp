#include "global/hyphenate.h"

#include <algorithm>
#include <charconv>
#include <cstdint>
#include <functional>
#include <map>
#include <set>
#include <string_view>
#include <unordered_map>

#include "global/icharcase.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkutils.h"

namespace {

constexpr std::size_t kMostLetters = 255;  // of a word or a pattern

struct Hash {
  using is_transparent = void;
  std::size_t operator()(istrview text) const { return std::hash<istrview>()(text); }
};
/// By letters, the number before each of them and the one at the end.
using Patterns = std::unordered_map<istr, std::vector<std::uint8_t>, Hash, std::equal_to<>>;

// How old files write letters beyond ASCII.
constexpr struct {
  istrview written;
  char16_t letter;  // 0: none
} kLetters[] = {{u"\\n{", 0},     {u"}", 0},        {u"\\`a", 0xE0},  {u"\\^a", 0xE2},    {u"\\c{c}", 0xE7},
                {u"\\`e", 0xE8},  {u"\\'e", 0xE9},  {u"\\^e", 0xEA},  {u"\\\"e", 0xEB},   {u"\\^i", 0xEE},
                {u"\\\"i", 0xEF}, {u"\\^o", 0xF4},  {u"\\oe", 0x153}, {u"\\oeOT", 0x153}, {u"\\`u", 0xF9},
                {u"\\^u", 0xFB},  {u"\\\"u", 0xFC}, {u"\\\"y", 0xFF}, {u"\"a", 0xE4},     {u"\"o", 0xF6},
                {u"\"u", 0xFC}};

}  // namespace

struct DKHyphenDict {
  Patterns patterns, exceptions;    ///< words stand between full stops
  std::size_t longest = 0;          ///< pattern
  std::size_t left = 1, right = 1;  ///< letters that stay together at the ends of a word
};

namespace {

class Reader {
 public:
  explicit Reader(DKHyphenDict& dict) : dict_(dict) {}

  int Read(const std::string& path) {
    if (!seen_.insert(path).second) return 0;  // files that include each other
    std::string content;
    if (vnkReadFile(path, content)) return vnkErrorSet(VNK_OPEN_FAILED, "Hyphenation dictionary '%s'", path.c_str());
    std::string folder, name;
    splitPath(path, folder, name);
    std::replace(content.begin(), content.end(), '\r', '\n');
    Section section = Section::None;
    for (std::size_t at = 0; at < content.size();) {
      const std::size_t end = std::min(content.find('\n', at), content.size());
      const int error = readLine(std::string_view(content).substr(at, end - at), folder, section);
      if (error) return error;
      at = end + 1;
    }
    return 0;
  }

 private:
  enum class Section { None, Patterns, Exceptions };

  int readLine(std::string_view line, const std::string& folder, Section& section) {
    const std::size_t comment = std::min(line.find('%'), line.size());
    readMinima(line.substr(comment));
    line = line.substr(0, comment);
    if (section == Section::None) {
      constexpr std::string_view kInput = "\\input", kPatterns = "\\patterns{", kHyphenation = "\\hyphenation{";
      if (const std::size_t at = line.find(kInput); at != line.npos)
        return readInput(line.substr(at + kInput.size()), folder);
      const std::size_t patterns = line.find(kPatterns), words = line.find(kHyphenation);
      if (patterns != line.npos) {
        section = Section::Patterns;
        line = line.substr(patterns + kPatterns.size());
      } else if (words != line.npos) {
        section = Section::Exceptions;
        line = line.substr(words + kHyphenation.size());
      } else {
        return 0;
      }
    }
    const std::size_t end = line.find('{') == line.npos ? line.find('}') : line.npos;
    addWords(line.substr(0, end), section);
    if (end != line.npos) section = Section::None;
    return 0;
  }

  // "hyphenmins: typesetting: left: 2, right: 3", in a comment and on a line each. What patterns were made with
  // ("generation") doesn't count.
  void readMinima(std::string_view comment) {
    const auto value = [comment](std::string_view key, std::size_t& minimum) {
      const std::size_t at = comment.find(key);
      if (at == comment.npos) return;
      const std::size_t digit = std::min(comment.find_first_of("0123456789", at), comment.size());
      std::from_chars(comment.data() + digit, comment.data() + comment.size(), minimum);
      minimum = std::min(minimum, kMostLetters);
    };
    if (comment.find("hyphenmins:") != comment.npos) hasMinima_ = true;
    if (comment.find("generation:") != comment.npos) counts_ = false;
    if (comment.find("typesetting:") != comment.npos) counts_ = true;
    if (!hasMinima_ || !counts_) return;
    value(" left:", dict_.left);
    value(" right:", dict_.right);
    if (comment.find(" right:") != comment.npos) hasMinima_ = false;
  }

  int readInput(std::string_view line, const std::string& folder) {
    const std::size_t first = std::min(line.find_first_not_of(" \t"), line.size());
    const std::string name(line.substr(first, line.find_first_of(" \t", first) - first));
    if (name.empty()) return vnkErrorSet(VNK_UNEXPECTED_FORMAT, "/input - parse error");
    // It lies beside this one.
    if (name.find_first_of("/\\") != name.npos)
      return vnkErrorSet(VNK_OPEN_FAILED, "Hyphenation dictionary '%s'", name.c_str());
    return Read(vnkPathJoin(folder, name + ".tex"));
  }

  void addWords(std::string_view line, Section section) {
    for (std::size_t at = 0; (at = line.find_first_not_of(" \t", at)) < line.size();) {
      const std::size_t end = std::min(line.find_first_of(" \t", at), line.size());
      istr word = utf8toistr(std::string(line.substr(at, end - at)));
      if (word.find_first_of(u"\\}\"") != istr::npos)
        for (const auto& each : kLetters) replaceAll(word, each.written, each.letter);
      section == Section::Patterns ? addPattern(word) : addException(word);
      at = end;
    }
  }
  static void replaceAll(istr& word, istrview written, char16_t letter) {
    for (std::size_t at = 0; (at = word.find(written, at)) != istr::npos; at += letter != 0)
      word.replace(at, written.size(), letter ? 1 : 0, letter);
  }

  void addPattern(const istr& word) {
    istr letters;
    std::vector<std::uint8_t> values(1);
    for (std::size_t i = 0; i < word.size(); ++i) {
      char16_t letter = word[i];
      if (letter >= u'0' && letter <= u'9') {
        values.back() = static_cast<std::uint8_t>(letter - u'0');
        continue;
      }
      if (istrview(word).substr(i).starts_with(u"^^") && i + 3 < word.size()) {
        const std::string digits{static_cast<char>(word[i + 2]), static_cast<char>(word[i + 3])};
        std::uint16_t code = 0;
        std::from_chars(digits.data(), digits.data() + digits.size(), code, 16);
        letter = code;
        i += 3;
      }
      letters += letter;
      values.push_back(0);
    }
    if (letters.empty() || letters.size() > kMostLetters) return;
    dict_.longest = std::max(dict_.longest, letters.size());
    dict_.patterns[letters] = std::move(values);
  }

  void addException(const istr& word) {
    istr letters = u".";
    std::vector<std::uint8_t> values(2);
    for (const char16_t letter : word) {
      if (letter == u'-') {
        values.back() = 1;
      } else if (vnkIsAlnum(letter) && letters.size() < kMostLetters) {
        letters += letter;
        values.push_back(0);
      } else if (letters.size() > 1) {
        break;
      }
    }
    values.push_back(0);
    dict_.exceptions[letters + u"."] = std::move(values);
  }

  DKHyphenDict& dict_;
  std::set<std::string> seen_;
  bool hasMinima_ = false, counts_ = true;  ///< while the lines with minima are read
};

}  // namespace

std::shared_ptr<const DKHyphenDict> vnkHyphenGet(const std::string& path) {
  thread_local std::map<std::string, std::shared_ptr<const DKHyphenDict>> known;  // texts of a document take turns
  if (const auto found = known.find(path); found != known.end()) return found->second;
  auto dict = std::make_shared<DKHyphenDict>();
  if (Reader(*dict).Read(path)) return nullptr;
  return known[path] = std::move(dict);
}

std::vector<std::uint32_t> vnkHyphenateWord(const DKHyphenDict& dict, istrview word) {
  const std::size_t end = std::min(word.find_first_of(u" .,;:-"), word.size());
  std::vector<std::uint32_t> places;
  if (end > kMostLetters || end < dict.left + dict.right) return places;
  const istr dotted = u"." + istrLower(word.substr(0, end)) + u".";
  if (dotted.size() != end + 2) return places;  // letters that become two

  std::vector<std::uint8_t> values(dotted.size() + 1);
  if (const auto exception = dict.exceptions.find(dotted); exception != dict.exceptions.end()) {
    values = exception->second;
  } else {
    for (std::size_t first = 0; first < dotted.size(); ++first) {
      for (std::size_t length = 1; length <= std::min(dict.longest, dotted.size() - first); ++length) {
        const auto pattern = dict.patterns.find(istrview(dotted).substr(first, length));
        if (pattern == dict.patterns.end()) continue;
        for (std::size_t i = 0; i <= length; ++i) values[first + i] = std::max(values[first + i], pattern->second[i]);
      }
    }
  }
  for (std::size_t letters = std::max<std::size_t>(dict.left, 1); letters + std::max<std::size_t>(dict.right, 1) <= end;
       ++letters)
    if (values[letters + 1] & 1) places.push_back(static_cast<std::uint32_t>(letters));
  return places;
}
