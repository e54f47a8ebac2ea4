#include "global/prefs.h"

#include <algorithm>
#include <charconv>
#include <filesystem>

#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkscramble.h"
#include "global/vnkutils.h"

namespace {

constexpr std::string_view kMark = "VELNO PREFS", kOwner = "OWNER:", kVersion = "VERSION:";
constexpr std::string_view kSectionEnd = "[-- END --]", kInclude = "#include", kRepeating = "FILTER:";
constexpr std::string_view kBlanks = " \t\r\n\v\f", kLineEnds = "\r\n";
constexpr std::size_t kLongestName = 59;  // longer texts in brackets are remarks
constexpr std::size_t kLineLength = 77;
constexpr std::size_t kDeepestInclude = 20, kMostIncludes = 1000;

bool isControl(char c) {
  return static_cast<unsigned char>(c) < 0x20;
}

std::string_view withoutLastBlanks(std::string_view text) {
  return text.substr(0, text.find_last_not_of(kBlanks) + 1);
}

// ---- Values

// Long lines are broken between characters, never inside one or inside an escape.
void appendValue(std::string& out, istrview value) {
  std::size_t line = 0;
  for (std::size_t at = 0; at < value.size();) {
    const std::size_t start = at;
    const char32_t c = istrNext(value, at);
    if (c == 0) return;
    if (c == '\n') {
      out += '\n';
      line = 0;
      continue;
    }
    const std::string written = c == '\\'   ? "\\\\"
                                : c == ';'  ? "\\;"
                                : c == '\r' ? "\\r"
                                : c == 1    ? "\\x0001"
                                            : istrtoUTF8(value.substr(start, at - start));
    if (line + written.size() > kLineLength) {
      out += "\\\n";
      line = 0;
    }
    out += written;
    line += written.size();
  }
}

// ---- Reading

class Reader {
 public:
  explicit Reader(Prefs& prefs) : prefs_(prefs) {}

  // Sections of included files come first, so that the including file's values win.
  int Text(std::string_view text, const std::string& path) {
    std::list<PrefsSection> sections;
    std::vector<std::string> includes;
    if (const int error = Split(text, sections, includes)) return error;
    for (const std::string& name : includes) {
      if (const int error = Include(name, path)) return error;
    }
    for (const PrefsSection& section : sections) {
      PrefsSection& target = FindOrAdd(prefs_, section.name());
      for (const PrefsEntry& entry : section.entries()) target.Set(entry.key, entry.value);
    }
    return 0;
  }

  static PrefsSection& FindOrAdd(Prefs& prefs, std::string_view name) {
    for (PrefsSection& section : prefs.sections) {
      if (section.name() == name) return section;
    }
    return prefs.sections.emplace_front(std::string(name));
  }

 private:
  // Include lines count only outside sections: a value may hold any text.
  int Split(std::string_view text, std::list<PrefsSection>& sections, std::vector<std::string>& includes) {
    for (std::size_t at = 0; at < text.size();) {
      const std::size_t end = std::min(text.find_first_of(kLineEnds, at), text.size());
      const std::string_view line = text.substr(at, end - at);
      const std::size_t bracket = line.find(']');
      if (at > 0 && line.starts_with(kInclude) && line.size() > kInclude.size() + 1) {
        std::string_view name = line.substr(kInclude.size() + 1);
        name.remove_prefix(std::min(name.find_first_not_of(" \t"), name.size()));
        includes.emplace_back(withoutLastBlanks(name));
      }
      at = end;
      if (line.starts_with('[') && bracket != std::string_view::npos && bracket <= kLongestName + 1 &&
          !line.starts_with(kSectionEnd)) {
        PrefsSection& section = sections.emplace_back(std::string(line.substr(1, bracket - 1)));
        if (const int error = Entries(text, at, section)) return error;
      }
      while (at < text.size() && isControl(text[at])) ++at;
    }
    return 0;
  }

  static int Entries(std::string_view text, std::size_t& at, PrefsSection& section) {
    while (true) {
      at = std::min(text.find_first_not_of(kBlanks, at), text.size());
      if (text.substr(at).starts_with(kSectionEnd)) {
        at += kSectionEnd.size();
        return 0;
      }
      const std::size_t equals = text.find_first_of("=\r\n", at);
      if (equals != std::string_view::npos && text[equals] != '=' && text[at] != '[') {
        at = equals;  // a remark
        continue;
      }
      if (equals == std::string_view::npos || text[equals] != '=')
        return vnkErrorSet(VNK_SYNTAX, "Missing '=' in config");
      std::size_t end = equals + 1;
      while (end < text.size() && text[end] != ';') end += text[end] == '\\' ? 2 : 1;
      if (end >= text.size()) return vnkErrorSet(VNK_SYNTAX, "Missing ';' in config");
      section.Set(withoutLastBlanks(text.substr(at, equals - at)),
                  istrUnescape(utf8toistr(text.substr(equals + 1, end - equals - 1))));
      at = std::min(text.find_first_of(kLineEnds, end), text.size());
    }
  }

  int Include(const std::string& name, const std::string& includingPath) {
    std::string path, text;
    if (const int error = Locate(name, includingPath, path)) return error;
    if (depth_ >= kDeepestInclude || ++includes_ > kMostIncludes)
      return vnkErrorSet(VNK_SYNTAX, "Settings files include each other: '%s'", path.c_str());
    if (const int error = vnkReadFile(path, text)) return error;
    vnkUnscrambleText(text);
    ++depth_;
    const int error = Text(text, path);
    --depth_;
    return error;
  }

  // By its name as it stands or beside the including file, then in the same places without its folder.
  static int Locate(std::string name, const std::string& includingPath, std::string& path) {
    std::replace(name.begin(), name.end(), '\\', '/');
    const std::filesystem::path folder = std::filesystem::path(includingPath).parent_path(), full(name);
    for (const std::filesystem::path& each : {full, folder / full, full.filename(), folder / full.filename()}) {
      path = each.string();
      if (vnkFileExists(path) && !vnkIsDirectory(path)) return 0;
    }
    return vnkErrorSet(VNK_OPEN_FAILED, "Cannot open include file '%s'", name.c_str());
  }

  Prefs& prefs_;
  std::size_t depth_ = 0, includes_ = 0;
};

std::string asciiValue(const Prefs& prefs, std::string_view section, std::string_view key) {
  std::string text = prefsGetStr(prefs, section, key);
  text.erase(0, std::min(text.find_first_not_of(" \t"), text.size()));
  return text;
}

bool isStorable(std::string_view name, char separator) {
  return !name.empty() && name.find(separator) == std::string_view::npos &&
         std::none_of(name.begin(), name.end(), isControl) && name.front() != ' ' && name.back() != ' ';
}

}  // namespace

istr istrUnescape(istrview text) {
  istr out;
  out.reserve(text.size());
  for (std::size_t at = 0; at < text.size();) {
    ichar c = text[at++];
    if (c != u'\\' || at == text.size()) {
      out += c;
      continue;
    }
    c = text[at++];
    if (c == u'\r' || c == u'\n') {
      at = std::min(text.find_first_not_of(u"\r\n", at), text.size());
    } else if (c >= u'0' && c <= u'9') {
      unsigned code = 0;
      for (std::size_t i = at - 1; i < std::min(at + 2, text.size()) && text[i] >= u'0' && text[i] <= u'7'; ++i)
        code = code * 8 + (text[i] - u'0');
      at = std::min(at + 2, text.size());
      out += static_cast<ichar>(code & 0xFF);
    } else if (c == u'x') {
      unsigned code = 0;
      for (int i = 0, digit; i < 4 && at < text.size() && text[at] < 0x80 &&
                             (digit = hexDigitValue(static_cast<unsigned char>(text[at]))) >= 0;
           ++i, ++at)
        code = code * 16 + static_cast<unsigned>(digit);
      if (code == 0) break;  // ends the value
      out += static_cast<ichar>(code);
    } else {
      out += c == u'n' ? u'\n' : c == u'r' ? u'\r' : c == u't' ? u'\t' : c;
    }
  }
  return out;
}

const PrefsEntry* PrefsSection::Find(std::string_view key) const {
  const auto found = byKey_.find(vnkStrLower(key));
  return found == byKey_.end() ? nullptr : &*found->second;
}

void PrefsSection::Set(std::string_view key, istrview value) {
  const istr copy(value);  // which may be the one that is replaced
  const std::string lower = vnkStrLower(key);
  const auto found = byKey_.find(lower);
  const bool repeats = name_ == kRepeating;
  if (found != byKey_.end() && !repeats) {
    entries_.erase(found->second);
    byKey_.erase(found);
  }
  entries_.push_back({std::string(key), copy});
  byKey_.emplace(lower, std::prev(entries_.end()));
}

int prefsReadFile(Prefs& prefs, const std::string& path) {
  std::string text;
  if (const int error = vnkReadFile(path, text)) return error;
  vnkUnscrambleText(text);
  prefs.path = path;
  return prefsParse(prefs, text);
}

int prefsParse(Prefs& prefs, std::string_view text) {
  const std::size_t version = text.find(kVersion), owner = text.find(kOwner);
  if (!text.starts_with(kMark) || version == std::string_view::npos || owner == std::string_view::npos)
    return vnkErrorSet(VNK_UNEXPECTED_FORMAT, "'%s'", prefs.path.c_str());
  std::string_view number = text.substr(version + kVersion.size());
  number.remove_prefix(std::min(number.find_first_not_of(kBlanks), number.size()));
  prefs.version = 0;
  std::from_chars(number.data(), number.data() + number.size(), prefs.version);
  const std::string_view rest = text.substr(owner + kOwner.size());
  prefs.owner = rest.substr(0, rest.find_first_of("\r\n^"));
  return Reader(prefs).Text(text, prefs.path);
}

std::string prefsToText(const Prefs& prefs) {
  std::string out;
  out.append(kMark).append("\n").append(kOwner).append(prefs.owner).append("\n");
  out.append(kVersion).append(std::to_string(prefs.version)).append("\n\n");
  for (const PrefsSection& section : prefs.sections) {
    out.append("[").append(section.name()).append("]\n");
    for (const PrefsEntry& entry : section.entries()) {
      out.append(entry.key).append(" =");
      appendValue(out, entry.value);
      out.append(";\n");
    }
    out.append(kSectionEnd).append("\n\n");
  }
  return out;
}

int prefsWrite(const Prefs& prefs, const std::string& path) {
  return vnkWriteFile(path, prefsToText(prefs));
}

const PrefsSection* prefsFindSection(const Prefs& prefs, std::string_view name) {
  for (const PrefsSection& section : prefs.sections) {
    if (section.name() == name) return &section;
  }
  return nullptr;
}

const istr* prefsGetValue(const Prefs& prefs, std::string_view section, std::string_view key) {
  const PrefsSection* found = prefsFindSection(prefs, section);
  const PrefsEntry* entry = found ? found->Find(key) : nullptr;
  return entry ? &entry->value : nullptr;
}

istr prefsGetIStr(const Prefs& prefs, std::string_view section, std::string_view key) {
  const istr* value = prefsGetValue(prefs, section, key);
  return value ? *value : istr();
}

std::string prefsGetStr(const Prefs& prefs, std::string_view section, std::string_view key) {
  const istr* value = prefsGetValue(prefs, section, key);
  return value ? istrtoUTF8(*value) : std::string();
}

int prefsGetInt(const Prefs& prefs, std::string_view section, std::string_view key, int whenAbsent) {
  if (!prefsGetValue(prefs, section, key)) return whenAbsent;
  const std::string text = asciiValue(prefs, section, key);
  int value = 0;
  if (text.empty() || !vnkIsDigit(text.front())) return vnkStricmp(text, "true") == 0;
  std::from_chars(text.data(), text.data() + text.size(), value);
  return value;
}

int prefsGetNumber(const Prefs& prefs, std::string_view section, std::string_view key) {
  return static_cast<int>(std::strtol(asciiValue(prefs, section, key).c_str(), nullptr, 0));
}

int prefsSetIStr(Prefs& prefs, std::string_view section, std::string_view key, istrview value) {
  if (!isStorable(section, ']') || section.size() > kLongestName || !isStorable(key, '=') ||
      key.starts_with(kSectionEnd))
    return vnkErrorSet(VNK_INVALID_ARGUMENT, "No settings entry can be named '%s' '%s'", std::string(section).c_str(),
                       std::string(key).c_str());
  Reader::FindOrAdd(prefs, section).Set(key, value);
  return 0;
}

int prefsSetUTF8(Prefs& prefs, std::string_view section, std::string_view key, std::string_view value) {
  return prefsSetIStr(prefs, section, key, utf8toistr(value));
}
int prefsSetIntValue(Prefs& prefs, std::string_view section, std::string_view key, int value) {
  return prefsSetUTF8(prefs, section, key, std::to_string(value));
}
int prefsSetBool(Prefs& prefs, std::string_view section, std::string_view key, bool value) {
  return prefsSetUTF8(prefs, section, key, value ? "true" : "false");
}

bool prefsReadCode(const std::string& key, std::uint32_t& code) {
  if (key.size() > 1 && key[0] == '\'') return code = static_cast<unsigned char>(key[1]), true;
  const int base = key[0] == 'x' ? 16 : key[0] == 'd' ? 10 : 8;
  const char* digits = key.data() + (base == 8 ? 0 : 1);
  const auto [end, failed] = std::from_chars(digits, key.data() + key.size(), code, base);
  return failed == std::errc() && end == key.data() + key.size();
}
