#include "global/icharwords.h"

#include <unicode/ubrk.h>

#include <memory>

std::size_t istrCountWords(istrview text) {
  UErrorCode status = U_ZERO_ERROR;
  const std::unique_ptr<UBreakIterator, decltype(&ubrk_close)> words(
      ubrk_open(UBRK_WORD, "", text.data(), static_cast<std::int32_t>(text.size()), &status), ubrk_close);
  std::size_t count = 0;
  while (U_SUCCESS(status) && ubrk_next(words.get()) != UBRK_DONE)
    count += ubrk_getRuleStatus(words.get()) >= UBRK_WORD_NONE_LIMIT;
  return count;
}
