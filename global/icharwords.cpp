#include "global/icharwords.h"

#include <unicode/ubrk.h>
#include <unicode/uchar.h>

#include <algorithm>
#include <memory>

#include "global/ichartype.h"

namespace {

using Words = std::unique_ptr<UBreakIterator, decltype(&ubrk_close)>;

Words wordsOf(istrview text, UErrorCode& status, UBreakIteratorType kind = UBRK_WORD) {
  return {ubrk_open(kind, "", text.data(), static_cast<std::int32_t>(text.size()), &status), ubrk_close};
}

}  // namespace

std::size_t istrCountWords(istrview text) {
  UErrorCode status = U_ZERO_ERROR;
  const Words words = wordsOf(text, status);
  std::size_t count = 0;
  while (U_SUCCESS(status) && ubrk_next(words.get()) != UBRK_DONE)
    count += ubrk_getRuleStatus(words.get()) >= UBRK_WORD_NONE_LIMIT;
  return count;
}

bool vnkIsUnspacedWord(char32_t c) {
  return c >= 0xE00 && u_getIntPropertyValue(static_cast<UChar32>(c), UCHAR_LINE_BREAK) == U_LB_COMPLEX_CONTEXT;
}

bool vnkIsMarkOnLetter(char32_t c) {
  return vnkIsUnspacedWord(c) && (U_GET_GC_MASK(static_cast<UChar32>(c)) & U_GC_MN_MASK) != 0;
}

std::vector<std::uint32_t> istrFindWordEnds(istrview text) {
  std::vector<std::uint32_t> ends;
  const auto isUnspaced = [](ichar c) { return vnkIsUnspacedWord(char32_t{c}); };
  if (std::ranges::none_of(text, isUnspaced)) return ends;
  UErrorCode status = U_ZERO_ERROR;
  const Words lines = wordsOf(text, status, UBRK_LINE);
  if (U_FAILURE(status)) return ends;
  for (std::int32_t at = ubrk_next(lines.get()); at != UBRK_DONE; at = ubrk_next(lines.get())) {
    const auto end = static_cast<std::uint32_t>(at);
    if (end < text.size() && isUnspaced(text[end - 1]) && isUnspaced(text[end])) ends.push_back(end);
  }
  return ends;
}

bool istrWordsMeetAt(istrview text, std::size_t at) {
  UErrorCode status = U_ZERO_ERROR;
  const Words words = wordsOf(text, status);
  return U_SUCCESS(status) && ubrk_isBoundary(words.get(), static_cast<std::int32_t>(at));
}
