#include "dkd/layout/dkfigures.h"

#include <unicode/dtfmtsym.h>
#include <unicode/uchar.h>
#include <unicode/ucurr.h>

#include <algorithm>
#include <array>
#include <map>
#include <utility>

#include "global/ichartype.h"

namespace {

constexpr istrview kOpening = u"([{\"'\u00AB\u00BB\u2018\u201A\u201C\u201E",
                   kClosing = u".,;:!?)]}\"'\u00AB\u00BB\u2019\u201C\u201D";

bool isDigit(ichar c) {
  return vnkIsDigit(char32_t{c});
}
istrview withoutOpening(istrview word) {
  return word.substr(std::min(word.find_first_not_of(kOpening), word.size()));
}
istrview withoutClosing(istrview word) {
  return word.substr(0, word.find_last_not_of(kClosing) + 1);
}

// Digits with the signs that part their groups: "1.250,00", "+49", "(030)", "12/4", "-5".
bool isNumber(istrview word) {
  constexpr istrview kSigns = u"+-(),./:'\u2212\u2013\u2019\u00BC\u00BD\u00BE";
  return std::ranges::any_of(word, isDigit) &&
         std::ranges::all_of(word, [=](ichar c) { return isDigit(c) || kSigns.find(c) != istrview::npos; });
}
// Those of a year are four; with `most` two it may be a day.
bool isWhole(istrview word, std::size_t least, std::size_t most) {
  return word.size() >= least && word.size() <= most && std::ranges::all_of(word, isDigit);
}
// "24", "24.", "24th", "1er".
bool isDay(istrview word) {
  constexpr std::size_t kDigits = 2, kEnding = 2;
  const auto end =
      std::min(static_cast<std::size_t>(std::ranges::find_if_not(word, isDigit) - word.begin()), word.size());
  const istrview ending = word.substr(end);
  return end > 0 && end <= kDigits && ending.size() <= kEnding &&
         (ending.empty() || ending == u"." || ending == u"\u00BA" || std::ranges::all_of(ending, vnkIsLower));
}

// In the languages of text that is parted, as they stand in dates, each with the bits of its numbers: "listopad" is
// October here and November there. Short ones only where they look so: "out" is one, too.
const std::map<istr, unsigned, std::less<>>& months() {
  static const std::map<istr, unsigned, std::less<>> known = [] {
    using icu::DateFormatSymbols;
    std::map<istr, unsigned, std::less<>> names;
    for (const char* language : {"bg", "cs", "cy", "da", "de", "el", "en", "es", "et", "fi", "fr", "ga", "hr", "hu",
                                 "is", "it", "nb", "nl", "pl", "pt", "ro", "ru", "sk", "sl", "sr", "sv", "tr", "uk"}) {
      UErrorCode status = U_ZERO_ERROR;
      const DateFormatSymbols symbols(icu::Locale(language), status);
      if (U_FAILURE(status)) continue;
      for (const auto width : {DateFormatSymbols::WIDE, DateFormatSymbols::ABBREVIATED}) {
        int count = 0;
        const icu::UnicodeString* all = symbols.getMonths(count, DateFormatSymbols::FORMAT, width);
        for (int i = 0; i < count; ++i) {
          const istrview name(all[i].getBuffer(), static_cast<std::size_t>(all[i].length()));
          if (width == DateFormatSymbols::WIDE || name.ends_with(u'.') || !vnkIsLower(name.front()))
            names[istr(name)] |= 1U << (i + 1);
        }
      }
    }
    return names;
  }();
  return known;
}
bool isMonth(istrview word) {
  return months().contains(word) || months().contains(withoutClosing(word));
}

// "24 December", "December 24", "December 2026"; in others "de" stands between them.
bool isDate(istrview word, istrview next) {
  constexpr std::size_t kDay = 2, kYear = 4;
  const istrview first = withoutOpening(word), last = withoutClosing(next);
  return (isDay(first) && isMonth(next)) || ((isWhole(last, 1, kDay) || isWhole(last, kYear, kYear)) && isMonth(first));
}

}  // namespace

bool dkTLIsMonth(istrview word, int month) {
  const auto isNamed = [month](const istr& name) {
    const auto found = months().find(name);
    return month > 0 && month <= 12 && found != months().end() && (found->second >> month & 1);
  };
  return isNamed(istr(word)) || isNamed(istr(word) + u'.');
}

bool dkTLIsCurrency(istrview word) {
  constexpr std::size_t kLongest = 4, kCode = 3;  // "NT$"
  static constexpr std::array kNames{u"kr", u"kr.", u"z\u0142", u"K\u010D", u"Ft", u"Fr", u"Fr.", u"Rs", u"Rs.", u"Rp"};
  const auto isCapital = [](ichar c) { return c >= u'A' && c <= u'Z'; };
  if (word.empty() || word.size() > kLongest) return false;
  if (u_charType(word.back()) == U_CURRENCY_SYMBOL) return std::all_of(word.begin(), word.end() - 1, isCapital);
  if (word.size() == kCode && std::ranges::all_of(word, isCapital))  // ISO 4217
    return ucurr_getNumericCode(istr(word).c_str()) > 0;
  return std::ranges::find(kNames, word) != kNames.end();
}
bool dkTLIsUnit(istrview word) {
  static constexpr std::array kUnits{
      u"%",   u"\u2030", u"\u00B0",  u"\u00B0C", u"\u00B0F",      u"km",       u"m",    u"cm",  u"mm",   u"\u00B5m",
      u"nm",  u"ft",     u"m\u00B2", u"m\u00B3", u"km\u00B2",     u"cm\u00B2", u"km/h", u"m/s", u"mph",  u"t",
      u"kg",  u"g",      u"mg",      u"lb",      u"oz",           u"l",        u"ml",   u"cl",  u"h",    u"min",
      u"s",   u"ms",     u"W",       u"kW",      u"kWh",          u"V",        u"Hz",   u"kHz", u"MHz",  u"GHz",
      u"kB",  u"MB",     u"GB",      u"TB",      u"px",           u"pt",       u"dpi",  u"bar", u"kcal", u"kJ",
      u"Uhr", u"a.m",    u"p.m",     u"pm",      u"o\u2019clock", u"o'clock"};
  return std::ranges::find(kUnits, word) != kUnits.end();
}

bool dkTLIsWithinFigure(istrview before, istrview word, istrview next, istrview behind) {
  if (word.empty() || next.empty()) return false;
  if (word == u"de") return isDate(before, next);
  if (next == u"de") return isDate(word, behind);
  if (word == u"." && (next.front() == u'.' || next == u","))
    return before != u"." || !behind.starts_with(u'.');  // those of a leader part
  const istrview first = withoutOpening(word), last = withoutClosing(next);
  const bool goesOn = isNumber(word) && (isDigit(word.back()) || word.back() == u')');
  if (isDigit(next.front()) && isNumber(last) && (goesOn || dkTLIsCurrency(first))) return true;
  if (isNumber(first) && isDigit(first.back()) && (dkTLIsUnit(last) || dkTLIsCurrency(last))) return true;
  constexpr std::size_t kYear = 4;  // behind "December 24,"
  return isDate(word, next) || (isWhole(last, kYear, kYear) && isDate(before, withoutClosing(word)));
}

bool dkTLIsMoney(istrview text) {
  constexpr istrview kAround = u" ()-\u2212\u2013\u00A0\u202F", kPoints = u".,";
  const auto first = static_cast<std::size_t>(std::ranges::find_if(text, isDigit) - text.begin());
  if (first == text.size()) return false;
  std::size_t end = text.size();
  while (!isDigit(text[end - 1])) --end;
  const auto strip = [=](istrview part) {
    while (!part.empty() && (kAround.find(part.front()) != istrview::npos)) part.remove_prefix(1);
    while (!part.empty() && (kAround.find(part.back()) != istrview::npos)) part.remove_suffix(1);
    return part;
  };
  const istrview number = text.substr(first, end - first), before = strip(text.substr(0, first));
  istrview behind = text.substr(end);
  if (behind.size() > 1 && kPoints.find(behind[0]) != istrview::npos && kAround.find(behind[1]) != istrview::npos)
    behind.remove_prefix(2);  // instead of cents
  behind = strip(behind);
  if (vnkHasLetter(number) || (!before.empty() && !dkTLIsCurrency(before))) return false;
  if (!before.empty() || dkTLIsCurrency(behind.substr(0, behind.find(u' ')))) return true;
  return behind.empty() && number.size() > 3 && kPoints.find(number[number.size() - 3]) != istrview::npos;
}
