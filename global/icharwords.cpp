#include "global/icharwords.h"

#include <unicode/ubrk.h>

#include <memory>

namespace {

using Words = std::unique_ptr<UBreakIterator, decltype(&ubrk_close)>;

Words wordsOf(istrview text, UErrorCode& status) {
  return {ubrk_open(UBRK_WORD, "", text.data(), static_cast<std::int32_t>(text.size()), &status), ubrk_close};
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

bool istrWordsMeetAt(istrview text, std::size_t at) {
  UErrorCode status = U_ZERO_ERROR;
  const Words words = wordsOf(text, status);
  return U_SUCCESS(status) && ubrk_isBoundary(words.get(), static_cast<std::int32_t>(at));
}
