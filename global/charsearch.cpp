#include "global/charsearch.h"

#include <unicode/uchar.h>

#include <algorithm>
#include <charconv>

#include "global/ichartype.h"

namespace {

constexpr std::size_t kShortestWord = 2;  // a single letter is itself
constexpr std::size_t kPart = 8;  // by so many letters a name seems longer when its word goes on behind the typed one

// "U+20AC", or four digits and more; 0 for anything else.
char32_t readCode(std::string_view word) {
  const bool marked = word.starts_with("U+");
  if (marked) word.remove_prefix(2);
  std::uint32_t code = 0;
  const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), code, 16);
  const bool whole = error == std::errc() && end == word.data() + word.size();
  return whole && code <= 0x10FFFF && (marked || word.size() >= 4) ? code : 0;
}

}  // namespace

VNKCharSearch::VNKCharSearch(istrview typed) {
  std::string word;
  std::size_t count = 0;
  const auto end = [&] {
    if (!word.empty()) words_.push_back(std::move(word));
    word.clear();
  };
  for (std::size_t at = 0; at < typed.size();) {
    const char32_t character = istrNext(typed, at);
    if (vnkIsSpace(character)) {
      end();
      continue;
    }
    ++count;
    if (std::ranges::find(exact_, character) == exact_.end()) exact_.push_back(character);
    word += character < 0x80 ? static_cast<char>(vnkToUpper(character)) : '?';
  }
  end();
  const bool isName = std::ranges::all_of(words_, [](const std::string& each) { return each.find('?') == each.npos; });
  if (count >= kShortestWord && isName)
    exact_.clear();
  else
    words_.clear();
  if (const char32_t code = words_.size() == 1 ? readCode(words_[0]) : 0) exact_.push_back(code);
}

int VNKCharSearch::rateName(std::string_view name) const {
  if (words_.empty()) return -1;
  std::size_t rate = name.size();
  const bool leads = name.starts_with(words_.front());  // "right arrow" is none that also points to the left
  if (!leads) ++rate;
  for (const std::string& word : words_) {
    std::size_t at = name.find(word);
    while (at != name.npos && at > 0 && name[at - 1] != ' ' && name[at - 1] != '-') at = name.find(word, at + 1);
    if (at == name.npos) return -1;
    const std::size_t end = at + word.size();
    if (&word == &words_.back() && end < name.size() && name[end] != ' ') rate += kPart;
  }
  return static_cast<int>(rate);
}

int VNKCharSearch::Rate(char32_t character) const {
  const auto exact = std::ranges::find(exact_, character);
  return exact != exact_.end() ? 0 : words_.empty() ? -1 : rateName(vnkCharName(character));
}

std::vector<char32_t> VNKCharSearch::FindAll() const {
  struct Found {
    int rate;
    char32_t character;
  };
  struct Search {
    const VNKCharSearch& wanted;
    std::vector<Found> found;
  } search{*this, {}};
  for (const char32_t character : exact_) search.found.push_back({0, character});
  UErrorCode status = U_ZERO_ERROR;
  if (!words_.empty()) {
    u_enumCharNames(
        0, 0x110000,
        [](void* context, UChar32 code, UCharNameChoice, const char* name, int32_t length) -> UBool {
          auto& all = *static_cast<Search*>(context);
          const int rate = all.wanted.rateName({name, static_cast<std::size_t>(length)});
          if (rate >= 0) all.found.push_back({rate, static_cast<char32_t>(code)});
          return true;
        },
        &search, U_UNICODE_CHAR_NAME, &status);
  }
  std::ranges::stable_sort(search.found, {}, &Found::rate);
  std::vector<char32_t> characters;
  for (const Found& each : search.found) characters.push_back(each.character);
  return characters;
}
