#include "corvan2/page/lines/partedtexts.h"

#include <algorithm>

#include "corvan2/page/basics/vnkpage.h"
#include "dkd/layout/dkfigures.h"
#include "global/ichartype.h"

namespace {

// Up to the next blank, from the end of a text or from its beginning.
istrview takeLast(istrview& text) {
  const std::size_t blank = text.rfind(u' ');
  const istrview word = text.substr(blank == istrview::npos ? 0 : blank + 1);
  text = text.substr(0, blank == istrview::npos ? 0 : blank);
  return word;
}
istrview takeFirst(istrview& text) {
  const istrview word = text.substr(0, text.find(u' '));
  text.remove_prefix(std::min(word.size() + 1, text.size()));
  return word;
}

bool isYear(istrview word) {
  constexpr std::size_t kDigits = 4;
  return word.size() >= kDigits && vnkAreDigits(word.substr(0, kDigits)) && !vnkHasDigit(word.substr(kDigits));
}

// "23 September" before "2026", "Wednesday, 23" before "September 2026". Below "4 May" another date may stand, and
// below "EUR" any number.
bool partDate(istrview above, istrview next) {
  const istrview last = takeLast(above), before = takeLast(above), first = takeFirst(next), behind = takeFirst(next);
  if (before.empty() || !dkTLIsWithinFigure(before, last, first, behind)) return false;
  if (isYear(first)) return vnkHasDigit(before) && !vnkHasDigit(last) && !dkTLIsCurrency(last);
  return !vnkHasDigit(first) && isYear(behind);
}

// Small words of three letters or less; those behind a figure are units.
bool endsWithSmallWord(istrview text) {
  constexpr std::size_t kLongest = 3;
  const istrview last = takeLast(text);
  return !text.empty() && !last.empty() && last.size() <= kLongest && std::ranges::all_of(last, vnkIsLower) &&
         !vnkHasDigit(takeLast(text));
}

}  // namespace

bool vnkLineWaitsFor(const VNKPage& page, const VNKLine& above, const VNKLine& next) {
  const istr text = vnkLineText(page, above);
  return partDate(text, vnkLineText(page, next)) || endsWithSmallWord(text);
}
