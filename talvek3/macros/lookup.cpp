#include "talvek3/macros/lookup.h"

#include <algorithm>

#include "global/ichartype.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"

namespace {

// How much a word looks like a title.
int capitalsOf(istrview word) {
  const auto isCapital = [&word](std::size_t at) { return at < word.size() && vnkToLower(word[at]) != word[at]; };
  return !isCapital(0) ? 0 : isCapital(1) ? 2 : 1;
}

}  // namespace

Lookup::Lookup(std::string_view utf8) {
  for (std::size_t at = 0; at < utf8.size();) {
    const std::size_t end = std::min(utf8.find_first_of("\r\n", at), utf8.size());
    const istr line = utf8toistr(utf8.substr(at, end - at));
    at = end + 1;
    if (line.empty()) continue;
    const std::size_t colon = std::min(line.find(u':'), line.size());
    entries_.push_back({line.substr(0, colon), colon < line.size() ? line.substr(colon + 1) : line});
    slashes_ |= entries_.back().source.find(u'/') != istr::npos;
  }
}

int Lookup::Load(const std::string& path) {
  std::string text;
  if (const int error = vnkReadFile(path, text)) return error;
  *this = Lookup(text);
  return 0;
}

bool Lookup::IsInWord(ichar c) const {
  return vnkIsAlnum(char32_t{c}) || (slashes_ && c == u'/');
}

bool Lookup::begins(istrview text, const istr& source) const {
  const auto ends = [&](std::size_t at) { return at >= text.size() || !IsInWord(text[at]); };
  std::size_t at = 0;
  while (at < source.size() && at < text.size() && vnkToLower(source[at]) == vnkToLower(text[at])) ++at;
  if (at == source.size()) return ends(at) || (vnkToLower(text[at]) == u's' && ends(at + 1));
  return ends(at) && at + 1 == source.size() && vnkToLower(source[at]) == u's';
}

std::optional<istr> Lookup::Find(istrview text, bool best, std::size_t* place) const {
  constexpr std::size_t kShortest = 2;
  if (text.size() < kShortest) return {};
  const Entry* taken = nullptr;
  int most = -1;
  for (std::size_t at = 0; at < text.size(); ++at) {
    if (at > 0 && text[at - 1] != u' ') continue;
    while (at < text.size() && (text[at] == u' ' || text[at] == u'(')) ++at;
    const istrview rest = text.substr(at);
    const auto found = std::ranges::find_if(entries_, [&](const Entry& entry) { return begins(rest, entry.source); });
    if (found == entries_.end() || capitalsOf(rest) <= most) continue;
    taken = &*found;
    most = capitalsOf(rest);
    if (place) *place = at;
    if (!best) break;
  }
  return taken ? std::optional(taken->value) : std::nullopt;
}
