#include "dkd/layout/dkreadfigure.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <chrono>
#include <cmath>
#include <cstdlib>
#include <map>

#include "dkd/layout/dkfigures.h"
#include "global/icharencode.h"
#include "global/ichartype.h"

namespace {

constexpr istrview kDigits = u"0123456789", kMinus = u"-\u2212\u2013";  // many type a dash
constexpr istrview kTriangles = u"\u25B3\u25B2";  // in accounts of Japan, before what is less than nothing

bool isBlank(ichar c) {
  return c == u' ' || c == u'\u00A0' || c == u'\u202F' || c == u'\u2009';
}
bool isDigit(ichar c) {
  return c >= u'0' && c <= u'9';
}
istrview trimmed(istrview text) {
  while (!text.empty() && isBlank(text.back())) text.remove_suffix(1);
  while (!text.empty() && isBlank(text.front())) text.remove_prefix(1);
  return text;
}

// ---- Numbers

bool isMark(ichar c) {
  return c == u'.' || c == u',';
}

// Spreadsheets part groups as the user's country does, or with signs of the format.
std::string formatOfGroups(ichar sign, int parted) {
  if (parted == 0) return "0";
  if (sign == u'.' || sign == u',') return "#,##0";
  const char between = isBlank(sign) ? ' ' : '\'';
  std::string format = "#";
  for (; parted > 1; --parted) format += between + std::string("###");
  return format + between + "##0";
}

constexpr std::size_t kMostDigits = 15;  // that spreadsheets count with

// Digits with groups of three, all parted by one sign, and their decimals. Without a sign for these there are none.
bool readDigits(istrview text, ichar decimalSign, DKTLFigure& figure) {
  const std::size_t point = std::min(text.find(decimalSign), text.size());
  std::string digits;
  DKTLNumber& number = figure.number;
  std::size_t sinceGroup = 0;
  int parted = 0;
  ichar sign = 0;
  for (std::size_t i = 0; i < point; ++i) {
    if (isDigit(text[i])) {
      digits += static_cast<char>(text[i]);
      ++sinceGroup;
      continue;
    }
    const bool isGroup = isMark(text[i]) || isBlank(text[i]) || text[i] == u'\'' || text[i] == u'\u2019';
    if (!isGroup || i == 0 || (parted > 0 ? sinceGroup != 3 || text[i] != sign : sinceGroup > 3)) return false;
    sign = text[i];
    ++parted;
    sinceGroup = 0;
    if (isMark(text[i]) && i + 1 < point && isBlank(text[i + 1])) ++i;  // "1, 034", as formulas have it
  }
  if ((parted > 0 && sinceGroup != 3) || (digits.size() > 1 && digits[0] == '0')) return false;
  figure.grouped = parted > 0;
  figure.sure = isMark(sign);
  if (!digits.empty()) number.format = formatOfGroups(sign, parted);
  if (point < text.size()) {
    digits += '.';
    number.format += '.';
    for (const ichar c : text.substr(point + 1)) {
      if (!isDigit(c)) return false;
      digits += static_cast<char>(c);
      number.format += '0';
      ++number.decimals;
    }
    if (number.decimals == 0) return false;
  }
  if (digits.size() > kMostDigits + (number.decimals > 0)) return false;
  std::from_chars(digits.data(), digits.data() + digits.size(), number.value);
  return true;
}

// "5.39E-05". Without decimals or a sign of its power it may be a code.
bool readPower(istrview text, ichar decimalSign, DKTLFigure& figure) {
  constexpr int kMost = 15;
  const std::size_t at = std::min(text.find_first_of(u"Ee"), text.size());
  if (!readDigits(text.substr(0, at), decimalSign, figure)) return false;
  if (at == text.size()) return true;
  std::string power = istrtoUTF8(text.substr(at + 1));
  for (const char* minus : {"\u2212", "\u2013"})
    if (power.starts_with(minus)) power.replace(0, std::string_view(minus).size(), "-");
  DKTLNumber& number = figure.number;
  if (figure.grouped || (number.decimals == 0 && !power.starts_with('-') && !power.starts_with('+'))) return false;
  if (power.starts_with('+')) power.erase(0, 1);
  int tens = 0;
  const auto [end, error] = std::from_chars(power.data(), power.data() + power.size(), tens);
  if (error != std::errc() || end != power.data() + power.size() || std::abs(tens) > kMost) return false;
  number.value *= std::pow(10, tens);
  number.decimals = std::max(number.decimals - tens, 0);
  number.format += "E+00";
  figure.sure = true;
  return true;
}

// Takes a sign off the front of a text, or off its end.
bool takeSign(istrview& text, istrview signs) {
  if (text.empty()) return false;
  const bool first = signs.find(text.front()) != istrview::npos;
  if (!first && signs.find(text.back()) == istrview::npos) return false;
  first ? text.remove_prefix(1) : text.remove_suffix(1);
  return true;
}

std::string quoted(istrview text) {
  return text.empty() ? "" : '"' + istrtoUTF8(text) + '"';
}

// "*2,247": what they mean stands below the table.
bool areStars(istrview text) {
  return !text.empty() && text.find_first_not_of(u'*') == istrview::npos;
}

// ---- Dates

// Three numbers, and the sign between them.
struct DateParts {
  std::array<istrview, 3> parts;
  ichar sign;
};
std::optional<DateParts> partDate(istrview text) {
  constexpr std::size_t kLongest = 10;
  text = trimmed(text);
  const std::size_t first = text.find_first_of(u"./-"), second = text.find_last_of(u"./-");
  if (text.size() > kLongest || first == second || text[first] != text[second]) return {};
  const DateParts date{{text.substr(0, first), text.substr(first + 1, second - first - 1), text.substr(second + 1)},
                       text[first]};
  const auto isNumber = [](istrview part) { return !part.empty() && std::ranges::all_of(part, isDigit); };
  return std::ranges::all_of(date.parts, isNumber) ? std::optional(date) : std::nullopt;
}

unsigned valueOf(istrview digits) {
  unsigned value = 0;
  for (const ichar c : digits) value = 10 * value + (c - u'0');
  return value;
}

}  // namespace

// "1,234.5" has a point before its decimals, "1.234,5" a comma. Where one sign stands alone, three digits behind it can
// be either, but for "0.125". 0: the text doesn't tell.
static ichar findSign(istrview text) {
  const std::size_t last = text.find_last_of(u".,");
  if (last == istrview::npos || last == 0 || !isDigit(text[last - 1])) return 0;
  const auto digits = std::ranges::find_if_not(text.substr(last + 1), isDigit) - text.substr(last + 1).begin();
  const ichar other = text[last] == u'.' ? u',' : u'.';
  if (text.find(other) != istrview::npos) return text.find(text[last]) == last ? text[last] : 0;
  if (text.find(text[last]) != last) return digits == 3 ? other : 0;  // else a date
  const bool belowOne = text[last - 1] == u'0' && (last == 1 || !isDigit(text[last - 2]));
  return digits > 0 && (digits != 3 || belowOne) ? text[last] : 0;
}

ichar dkTLFindDecimalSign(istrview text) {
  const ichar sign = findSign(text);
  const std::size_t first = text.find_first_of(kDigits);
  DKTLFigure figure;
  return sign != 0 && readDigits(text.substr(first, text.find_last_of(kDigits) + 1 - first), sign, figure) ? sign
                                                                                                           : ichar(0);
}

// A number with a sign and its unit.
std::optional<DKTLFigure> dkTLReadFigure(istrview text, ichar decimalSign) {
  text = trimmed(text);
  std::size_t first = text.find_first_of(kDigits);
  if (first == istrview::npos) return {};
  const std::size_t end = text.find_last_of(kDigits) + 1;
  if (first > 0 && text[first - 1] == decimalSign) --first;  // ".5"
  DKTLFigure figure;
  DKTLNumber& number = figure.number;
  if (!readPower(text.substr(first, end - first), decimalSign, figure)) return {};

  istrview before = text.substr(0, first), behind = text.substr(end);
  if (before.starts_with(u'(') && behind.ends_with(u')')) {
    figure.bracketed = true;
    before.remove_prefix(1);
    behind.remove_suffix(1);
  }
  const istr triangle =
      before.empty() || kTriangles.find(before.front()) == istrview::npos ? istr() : istr(1, before[0]);
  before.remove_prefix(triangle.size());
  const bool plus = takeSign(before, u"+");
  constexpr double kPhone = 1e9;  // such numbers begin with that of a country
  if (plus && !figure.grouped && number.decimals == 0 && number.value > kPhone) return {};
  // Behind a number a dash can also mean that something goes on: "1998-".
  const bool minus = takeSign(before, kMinus) ||
                     (number.decimals > 0 && behind.find_first_of(kMinus) == 0 && takeSign(behind, kMinus));
  figure.apart = minus && before.size() > 0 && isBlank(before.front());
  const istrview money = trimmed(before), unit = trimmed(behind);
  if (money.empty()) before = {};
  if (unit.empty()) behind = {};
  figure.money = dkTLIsCurrency(money) || dkTLIsCurrency(unit);
  const bool letter = unit.size() == 1 && vnkIsAlpha(unit[0]) && behind.size() == 1;  // "5a" has a neighbour "5g"
  if ((!money.empty() && !dkTLIsCurrency(money) && !areStars(money)) || letter ||
      (!unit.empty() && !dkTLIsCurrency(unit) && !dkTLIsUnit(unit) && !areStars(unit)))
    return {};
  const bool percent = unit == u"%";
  if (percent) {
    number.value /= 100;
    number.decimals += 2;
    behind = behind.substr(0, behind.find(u'%'));
  }
  number.plain = money.empty() && unit.empty();
  figure.sure |= figure.money || percent || !triangle.empty();
  if (!percent && !dkTLIsCurrency(unit) && !areStars(unit)) figure.measure = unit;
  std::string& format = number.format;
  format = quoted(before) + format + quoted(behind) + (percent ? "%" : "");
  if (figure.bracketed) format += ";(" + format + ")";
  if (plus) format = "+" + format + ";-" + format;
  if (!triangle.empty()) format += ";" + quoted(triangle) + format;
  if ((minus || figure.bracketed || !triangle.empty()) && number.value != 0) number.value = -number.value;
  return figure;
}

DKTLDateOrder dkTLGetDateOrder(istrview text) {
  constexpr unsigned kMonths = 12;
  const std::optional<DateParts> date = partDate(text);
  if (!date || date->sign == u'.') return DKTLDateOrder::Unknown;
  const bool dayFirst = valueOf(date->parts[0]) > kMonths, monthFirst = valueOf(date->parts[1]) > kMonths;
  if (dayFirst == monthFirst) return DKTLDateOrder::Unknown;
  return dayFirst ? DKTLDateOrder::DayFirst : DKTLDateOrder::MonthFirst;
}

// Years have four digits; "2026-04-03" stands for itself, and so do points, which only those write who begin with the
// day.
std::optional<DKTLNumber> dkTLReadDate(istrview text, DKTLDateOrder order) {
  constexpr std::size_t kYear = 4;
  constexpr unsigned kFirstYear = 1901;  // that all spreadsheets count alike
  const std::optional<DateParts> date = partDate(text);
  if (!date) return {};
  std::array<char, 3> kinds = {'d', 'm', 'y'};
  if (date->parts[0].size() == kYear && date->sign == u'-')
    kinds = {'y', 'm', 'd'};
  else if (date->sign != u'.' && order == DKTLDateOrder::Unknown)
    return {};
  else if (date->sign != u'.' && order == DKTLDateOrder::MonthFirst)
    kinds = {'m', 'd', 'y'};
  std::map<char, unsigned> values;
  DKTLNumber number{.plain = false};
  for (std::size_t i = 0; i < kinds.size(); ++i) {
    const istrview part = date->parts[i];
    if (kinds[i] == 'y' ? part.size() != kYear : part.size() > 2) return {};
    values[kinds[i]] = valueOf(part);
    if (i > 0) number.format += {'\\', static_cast<char>(date->sign)};
    number.format.append(part.size(), kinds[i]);
  }
  using namespace std::chrono;
  const year_month_day day(year(static_cast<int>(values['y'])), month(values['m']), std::chrono::day(values['d']));
  if (!day.ok() || values['y'] < kFirstYear) return {};
  constexpr year_month_day kStart(year(1899), December, std::chrono::day(30));
  number.value = static_cast<double>((sys_days(day) - sys_days(kStart)).count());
  return number;
}

// ---- Others

// "007", "B17", "4711/2", "0621 555": its first word has digits, but is no number.
bool dkTLIsCode(istrview text) {
  text = trimmed(text);
  const istrview word = text.substr(0, std::ranges::find_if(text, isBlank) - text.begin());
  return word.find_first_of(kDigits) != istrview::npos && word.front() != u'(';
}
bool dkTLKeepsZeros(istrview text) {
  text = trimmed(text);
  return text.size() > 1 && text[0] == u'0' && isDigit(text[1]);
}

// "1.35 - 1.42", as prices have it. Without decimals it may be a code, or years.
bool dkTLIsRange(istrview text, ichar decimalSign) {
  const std::size_t dash = text.find_first_of(kMinus, text.find_first_of(kDigits));
  if (dash == istrview::npos) return false;
  const std::optional<DKTLFigure> from = dkTLReadFigure(text.substr(0, dash), decimalSign),
                                  to = dkTLReadFigure(text.substr(dash + 1), decimalSign);
  return from && to && from->number.decimals > 0 && from->number.decimals == to->number.decimals;
}

// "412,413,414,417,421,423" are the numbers of several things.
bool dkTLIsNumberList(istrview text) {
  return std::ranges::all_of(text, [](ichar c) { return isDigit(c) || isMark(c) || isBlank(c); }) &&
         std::ranges::count_if(text, isDigit) > static_cast<std::ptrdiff_t>(kMostDigits) &&
         std::ranges::count_if(text, isMark) > 1;
}

// "-", "0.25" and "6.08 -": two columns were read as one, where a dash stands for nothing.
bool dkTLHasFigures(istrview text, ichar decimalSign) {
  std::size_t parts = 0;
  for (text = trimmed(text); !text.empty(); ++parts) {
    const istrview part = text.substr(0, std::ranges::find_if(text, isBlank) - text.begin());
    if (kMinus.find(part) == istrview::npos && !dkTLReadFigure(part, decimalSign)) return false;
    text = trimmed(text.substr(part.size()));
  }
  return parts > 1;
}
