#include "global/icharfold.h"

#include <unicode/uchar.h>
#include <unicode/unorm2.h>
#include <unicode/utf16.h>

#include <algorithm>
#include <utility>

#include "global/ichartype.h"

namespace {

constexpr std::size_t kMostMarks = 30;  // of one letter; sorting the millions that a file can have would take for ever

const UNormalizer2* normalizer() {
  static const UNormalizer2* const form = [] {
    UErrorCode status = U_ZERO_ERROR;
    return unorm2_getNFKDInstance(&status);
  }();
  return form;
}

// Marks that people type with one key.
ichar plainMark(ichar unit) {
  if (unit == 0x2032 || (unit >= 0x2018 && unit <= 0x201B)) return u'\'';
  if (unit == 0x2033 || (unit >= 0x201C && unit <= 0x201F)) return u'"';
  return (unit >= 0x2010 && unit <= 0x2013) || unit == 0x2212 ? u'-' : unit;
}

// Hebrew and Arabic vowels, which people write or leave out. Signs that make another letter of one stay.
bool isVowelPoint(ichar unit) {
  return (unit >= 0x591 && unit <= 0x5C7 && vnkIsMark(char32_t{unit})) || (unit >= 0x64B && unit <= 0x652) ||
         unit == 0x670;
}

}  // namespace

IstrFolded::IstrFolded(istrview original) {
  text_.reserve(original.size());
  places_.reserve(original.size() + 1);
  for (std::size_t at = 0; at < original.size();) {
    const std::size_t place = at;
    UChar32 c;
    U16_NEXT(original.data(), at, original.size(), c);
    add(static_cast<char32_t>(c), place);
  }
  places_.push_back(original.size());
}

void IstrFolded::add(char32_t c, std::size_t place) {
  const auto append = [&](ichar unit) {
    text_ += unit;
    places_.push_back(place);
  };
  const auto code = static_cast<UChar32>(c);
  if (c > ' ' && c < 0x7F) return append(static_cast<ichar>(c));
  if (u_hasBinaryProperty(code, UCHAR_DEFAULT_IGNORABLE_CODE_POINT)) return;
  if (vnkIsSpace(c)) {
    if (text_.empty() || text_.back() != u' ') append(u' ');
    return;
  }
  ichar parts[32];
  UErrorCode status = U_ZERO_ERROR;
  std::int32_t length =
      normalizer() ? unorm2_getDecomposition(normalizer(), code, parts, std::size(parts), &status) : 0;
  if (length <= 0 || U_FAILURE(status)) {
    length = 0;
    U16_APPEND_UNSAFE(parts, length, code);
  }
  constexpr ichar kDot = 0x307, kDottedCapital = 0x130;
  for (std::int32_t i = 0; i < length; ++i) {
    if (isVowelPoint(parts[i])) continue;
    if (parts[i] == kDot && !text_.empty() && text_.back() == u'I') {  // a letter of its own, whose small one is i
      text_.back() = kDottedCapital;
      continue;
    }
    append(plainMark(parts[i]));
    // Several marks of one letter have an order of their own.
    const auto rank = [&](std::size_t unit) { return u_getCombiningClass(text_[unit]); };
    const std::size_t first = text_.size() - std::min(text_.size(), kMostMarks);
    for (std::size_t last = text_.size() - 1; last > first && rank(last) > 0 && rank(last - 1) > rank(last); --last) {
      std::swap(text_[last], text_[last - 1]);
      places_[last - 1] = places_[last] = std::min(places_[last - 1], places_[last]);
    }
  }
}

bool IstrFolded::isBorder(std::size_t at) const {
  return at == 0 || at >= text_.size() || (places_[at] != places_[at - 1] && u_getCombiningClass(text_[at]) == 0);
}

IstrMatch IstrFolded::GetOriginal(const IstrMatch& match) const {
  const std::size_t end = match.at + match.length;
  if (!match || !match.length || !isBorder(match.at) || !isBorder(end)) return {};
  return {places_[match.at], places_[end] - places_[match.at]};
}
