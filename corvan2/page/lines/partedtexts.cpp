#include "corvan2/page/lines/partedtexts.h"

#include <algorithm>
#include <array>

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

// "Maximilian von der" before "Heide", "House of" before "Commons". Small letters below them may be the next line of a
// poem, or of a list.
bool partName(istrview text, istrview next) {
  static constexpr std::array kWaiting{u"of",  u"the", u"and",   u"for", u"&",   u"von", u"vom",
                                       u"zu",  u"zum", u"zur",   u"der", u"den", u"und", u"f\u00FCr",
                                       u"de",  u"du",  u"des",   u"la",  u"le",  u"les", u"et",
                                       u"del", u"da",  u"della", u"di",  u"y",   u"van", u"het"};
  if (next.empty() || !vnkIsAlpha(char32_t{next.front()}) || vnkIsLower(char32_t{next.front()})) return false;
  const istrview last = takeLast(text);
  return !text.empty() && std::ranges::find(kWaiting, last) != kWaiting.end();
}

}  // namespace

bool vnkLineWaitsFor(const VNKPage& page, const VNKLine& above, const VNKLine& next) {
  const istr text = vnkLineText(page, above), below = vnkLineText(page, next);
  return partDate(text, below) || partName(text, below);
}
