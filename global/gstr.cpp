#include "global/gstr.h"

#include <mutex>
#include <shared_mutex>
#include <string_view>
#include <unordered_map>

#include "global/vnkerror.h"
#include "global/vnkfile.h"

namespace {

std::string lowerAscii(std::string_view text) {
  std::string lower(text);
  for (char& c : lower) {
    if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
  }
  return lower;
}

struct Table {
  std::shared_mutex mutex;
  std::unordered_map<std::string, std::string> texts;  // keys in lower case
};
Table& table() {
  static Table theTable;
  return theTable;
}

// The letters that end the printf conversions of a text, in order; a translation must ask for the same arguments.
std::string conversions(std::string_view text) {
  std::string found;
  for (std::size_t i = 0; i + 1 < text.size(); ++i) {
    if (text[i] != '%') continue;
    if (text[++i] == '%') continue;
    const std::size_t end = text.find_first_of("diouxXeEfFgGaAcspn", i);
    if (end == std::string_view::npos) return found + '?';
    found.append(text.substr(i, end - i + 1));
    found += '|';
    i = end;
  }
  return found;
}

std::string unescape(std::string_view text) {
  std::string plain;
  for (std::size_t i = 0; i < text.size(); ++i) {
    if (text[i] != '\\' || i + 1 == text.size()) {
      plain += text[i];
      continue;
    }
    const char next = text[++i];
    plain += next == 'n' ? '\n' : next == 'r' ? '\r' : next == 't' ? '\t' : next;
  }
  return plain;
}

}  // namespace

int dkGStrInit(const std::string& path) {
  std::string text;
  if (const int error = vnkReadFile(path, text)) return error;
  if (text.empty()) return vnkErrorSet(VNK_OPEN_FAILED, "Cannot load '%s'", path.c_str());
  std::unordered_map<std::string, std::string> texts;
  bool reported = false;
  for (std::size_t at = 0; at < text.size();) {
    std::size_t end = at;
    while (end < text.size() && !((text[end] == '\n' || text[end] == '\r') && (end == at || text[end - 1] != '\\')))
      ++end;
    const std::string_view line = std::string_view(text).substr(at, end - at);
    at = end + 1;
    if (line.empty()) continue;
    const std::size_t tab = line.find('\t', 1);
    if (tab == std::string_view::npos) {
      if (!reported) vnkLog("Missing tab in gstr file - %s", std::string(line).c_str());
      reported = true;
      continue;
    }
    std::string local = unescape(line.substr(tab + 1));
    if (conversions(line.substr(0, tab)) == conversions(local))
      texts.emplace(lowerAscii(unescape(line.substr(0, tab))), std::move(local));
  }
  const std::unique_lock lock(table().mutex);
  table().texts = std::move(texts);
  return 0;
}

void dkGStrFree() {
  const std::unique_lock lock(table().mutex);
  table().texts.clear();
}

const char* dkGStrLookup(const char* english) {
  const std::shared_lock lock(table().mutex);
  if (table().texts.empty()) return english;
  const auto found = table().texts.find(lowerAscii(english));
  return found == table().texts.end() ? english : found->second.c_str();
}
