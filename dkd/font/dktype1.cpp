/*
 * Removes glyphs from a Type 1 program by name. dkType1Empty opens the sealed part, takes the
 * outlines out there and the codes out of the plain head, then seals the text again and puts the
 * three parts together. All of this happens on copies, and the program is replaced in the last
 * step only.
 */
#include "dkd/font/dktype1.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <cstdint>
#include <string_view>

namespace {

std::string unseal(std::string_view bytes, bool open) {
  std::uint32_t key = 55665;  // 16 bits of it
  std::string text;
  for (const char c : bytes) {
    const auto byte = static_cast<unsigned char>(c);
    const auto other = static_cast<unsigned char>(byte ^ (key >> 8));
    text += static_cast<char>(other);
    // The key goes on with the sealed byte in both directions: the one read when opening, the one
    // made when sealing. Each byte so depends on all before it, which is why a change in the
    // middle means sealing everything anew.
    key = (((open ? byte : other) + key) * 52845 + 22719) & 0xFFFF;
  }
  return text;
}

// "/R 42 RD " and as many bytes, up to the next name.
bool removeCharStrings(std::string& text, const std::set<std::string>& names) {
  const std::size_t list = text.find("/CharStrings");
  if (list == std::string::npos) return false;
  std::string kept = text.substr(0, list);
  std::size_t at = text.find('/', list + 1), number = 0;
  const std::string between = text.substr(list, std::min(at, text.size()) - list);
  std::string entries;
  while (at != std::string::npos && at < text.size() && text[at] == '/') {
    const std::size_t space = text.find(' ', at);
    std::size_t length = 0;
    const char* end = text.data() + text.size();
    if (space == std::string::npos) return false;
    const auto [behind, error] = std::from_chars(text.data() + space + 1, end, length);
    // The blank behind the word that follows the length; the bytes of the outline begin right
    // after it. In "/R 42 RD " this is the last character.
    const std::size_t mark = text.find(' ', static_cast<std::size_t>(behind - text.data()) + 1);
    if (error != std::errc() || mark == std::string::npos || length > text.size() - mark - 1) return false;
    // The outline is passed by its length, since its bytes may look like a slash or "end"
    // themselves. Only the few words behind it are searched.
    std::size_t next = mark + 1 + length;
    while (next < text.size() && text[next] != '/' && text.compare(next, 3, "end") != 0) ++next;
    if (!names.contains(text.substr(at + 1, space - at - 1))) {
      entries.append(text, at, next - at);
      ++number;
    }
    at = next;
  }
  // The first number behind "/CharStrings" is the size of the dictionary, and becomes the count of
  // the entries that are left.
  const std::size_t digit = between.find_first_of("0123456789");
  if (digit == std::string::npos || at == std::string::npos) return false;
  const std::size_t digits = between.find_first_not_of("0123456789", digit);
  kept += between.substr(0, digit) + std::to_string(number) + between.substr(std::min(digits, between.size()));
  text = kept + entries + text.substr(at);
  return true;
}

// "dup 82 /R put"
void removeEncoding(std::string& text, const std::set<std::string>& names) {
  for (std::size_t at = text.find("dup "); at != std::string::npos; at = text.find("dup ", at)) {
    // Only digits and blanks may stand between "dup " and the name; anything else there is no
    // entry of the encoding and stays.
    const std::size_t slash = text.find_first_not_of("0123456789 ", at + 4), end = text.find(" put", at);
    const bool isEntry = slash != std::string::npos && end != std::string::npos && text[slash] == '/' && end > slash;
    std::string name = isEntry ? text.substr(slash + 1, end - slash - 1) : std::string();
    while (!name.empty() && name.back() == ' ') name.pop_back();
    if (names.contains(name))
      text.erase(at, end + 4 - at);
    else
      at += 4;
  }
}

}  // namespace

bool dkType1Empty(std::string& program, const std::set<std::string>& names) {
  if (!program.starts_with("%!")) return false;
  std::size_t sealed = program.find("eexec");
  if (sealed == std::string::npos) return false;
  sealed += 5;
  while (sealed < program.size() &&
         (program[sealed] == ' ' || program[sealed] == '\t' || program[sealed] == '\r' || program[sealed] == '\n'))
    ++sealed;
  // Four hexadecimal digits at the start mark the sealed part as written in text form, which
  // unseal does not read.
  const bool hex = std::all_of(program.begin() + static_cast<std::ptrdiff_t>(sealed),
                               program.begin() + static_cast<std::ptrdiff_t>(std::min(sealed + 4, program.size())),
                               [](char c) { return std::isxdigit(static_cast<unsigned char>(c)); });
  if (hex) return false;
  std::string text = unseal(std::string_view(program).substr(sealed), true);
  // The program closes the sealed part itself; what stands behind is plain again.
  constexpr std::string_view kEnd = "closefile";
  const std::size_t close = text.find(kEnd, std::min(text.find("/CharStrings"), text.size()));
  if (close == std::string::npos) return false;
  // One character more, for the line end behind the word, if there is one.
  const std::size_t end = std::min(close + kEnd.size() + 1, text.size());
  text.resize(end);
  if (!removeCharStrings(text, names)) return false;
  std::string head = program.substr(0, sealed);
  removeEncoding(head, names);
  // Sealing keeps the length, so `end` also counts the sealed bytes of the old program, and its
  // plain rest begins at `sealed + end`.
  program = head + unseal(text, false) + program.substr(sealed + end);
  return true;
}
