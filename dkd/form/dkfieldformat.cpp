// Numbers are handled as their decimal digits, so that long amounts and halves are rounded as people do it.
#include "dkd/form/dkfieldformat.h"

#include <algorithm>
#include <charconv>
#include <vector>

#include "dkd/form/dkfield.h"
#include "dkd/form/dkselfchange.h"
#include "dkd/layout/dkfigures.h"
#include "dkd/object/dknames.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"
#include "global/vnkutils.h"

namespace {

constexpr int kMostDecimals = 20;
const DKName kAA = dkNameCreate("AA"), kFormat = dkNameCreate("F"), kKeystroke = dkNameCreate("K");

bool isDigit(char16_t c) {
  return c >= u'0' && c <= u'9';
}

// ---- What the field asks for

struct Call {
  istr function;
  std::vector<istr> arguments;  // texts without their quotes

  int Number(std::size_t i) const {
    int number = 0;
    const std::string text = i < arguments.size() ? istrtoUTF8(arguments[i]) : "";
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
  }
};

/// A script that is one call with plain arguments.
class CallReader {
 public:
  explicit CallReader(istrview script) : script_(script) {}

  std::optional<Call> Read() {
    Call call;
    call.function = Word();
    if (call.function.empty() || !Pass(u'(')) return {};
    while (!Pass(u')')) {
      if (!call.arguments.empty() && !Pass(u',')) return {};
      Blanks();
      const char16_t c = Next();
      std::optional<istr> argument = c == u'"' || c == u'\'' ? Text(c) : Word();
      if (!argument || (argument->empty() && c != u'"' && c != u'\'')) return {};
      call.arguments.push_back(std::move(*argument));
    }
    while (Pass(u';')) continue;
    return at_ == script_.size() ? std::optional(call) : std::nullopt;
  }

 private:
  char16_t Next() const { return at_ < script_.size() ? script_[at_] : u'\0'; }
  void Blanks() { at_ = std::min(script_.find_first_not_of(u" \t\r\n", at_), script_.size()); }
  bool Pass(char16_t c) {
    Blanks();
    const bool there = Next() == c && at_ < script_.size();
    at_ += there;
    return there;
  }
  istr Word() {
    Blanks();
    const std::size_t start = at_;
    const auto isPart = [](char16_t c) {
      return isDigit(c) || (c >= u'a' && c <= u'z') || (c >= u'A' && c <= u'Z') || c == u'_' || c == u'-';
    };
    while (isPart(Next())) ++at_;
    return istr(script_.substr(start, at_ - start));
  }
  std::optional<istr> Text(char16_t quote) {
    istr text;
    for (++at_; at_ < script_.size() && script_[at_] != quote; ++at_) {
      if (script_[at_] == u'\\' && ++at_ < script_.size() && script_[at_] == u'u') {
        const std::string digits = istrtoUTF8(script_.substr(at_ + 1, 4));
        unsigned code = 0;
        const auto read = std::from_chars(digits.data(), digits.data() + digits.size(), code, 16);
        if (digits.size() != 4 || read.ptr != digits.data() + 4) return {};
        text += static_cast<char16_t>(code);
        at_ += 4;
      } else if (at_ < script_.size()) {
        text += script_[at_];
      }
    }
    if (at_ >= script_.size()) return {};
    ++at_;
    return text;
  }

  istrview script_;
  std::size_t at_ = 0;
};

// Actions stand in the widget or in its field.
std::optional<Call> callOf(const DKDict* widget, DKName event) {
  for (const DKDict* dict : {widget, static_cast<const DKDict*>(dkFieldGetDict(const_cast<DKDict*>(widget)))}) {
    const DKDict* action = dkDictGetDict(dkDictGetDict(dict, kAA), event);
    if (!dkDictGet(action, DKN.S).isName(DKN.JavaScript)) continue;
    const VNKErrorGuard guard;
    return CallReader(dkActionGetScript(action)).Read();
  }
  return {};
}

struct Format {
  int decimals = 0;
  istrview point, group;
  bool brackets = false;  // around what is below zero; red ones keep their minus here
  bool percent = false;
  istr currency;
  bool currencyFirst = false;
};

// The second argument of all of the functions names the marks.
void setMarks(Format& format, int style) {
  constexpr istrview kMarks[][2] = {{u".", u","}, {u".", u""}, {u",", u"."}, {u",", u""}, {u".", u"'"}};
  const auto& marks = kMarks[style >= 0 && style < static_cast<int>(std::size(kMarks)) ? style : 0];
  format.point = marks[0];
  format.group = marks[1];
}

std::optional<Format> formatOf(const DKDict* widget, DKName event) {
  const bool shown = event == kFormat;
  const std::optional<Call> call = callOf(widget, event);
  if (!call) return {};
  Format format;
  format.percent = call->function == (shown ? u"AFPercent_Format" : u"AFPercent_Keystroke");
  if (!format.percent && call->function != (shown ? u"AFNumber_Format" : u"AFNumber_Keystroke")) return {};
  format.decimals = std::clamp(call->Number(0), 0, kMostDecimals);
  setMarks(format, call->Number(1));
  if (format.percent) return format;
  format.brackets = call->Number(2) >= 2;
  if (call->arguments.size() > 4) format.currency = call->arguments[4];
  format.currencyFirst = call->arguments.size() > 5 && call->arguments[5] == u"true";
  return format;
}

// ---- Numbers of people and places

constexpr istrview kBetween = u" -().";  // digits
constexpr char16_t kDigit = u'9';

// American codes of places, telephone numbers and numbers of insured people, by the argument of the functions.
istrview patternOf(const DKDict* widget, DKName event) {
  constexpr istrview kPatterns[] = {u"99999", u"99999-9999", u"(999) 999-9999", u"999-99-9999"};
  const std::optional<Call> call = callOf(widget, event);
  if (!call || call->arguments.size() != 1) return {};
  if (call->function != (event == kFormat ? u"AFSpecial_Format" : u"AFSpecial_Keystroke")) return {};
  const int kind = call->Number(0);
  return kind >= 0 && kind < static_cast<int>(std::size(kPatterns)) ? kPatterns[kind] : istrview();
}

/// Nothing where the text has other letters.
std::optional<istr> digitsOf(istrview text) {
  istr digits;
  for (const char16_t c : text) {
    if (isDigit(c))
      digits += c;
    else if (kBetween.find(c) == kBetween.npos)
      return {};
  }
  return digits;
}

istr fillPattern(istrview pattern, istrview value) {
  const std::optional<istr> digits = digitsOf(value);
  if (!digits || std::ranges::count(pattern, kDigit) != static_cast<std::ptrdiff_t>(digits->size())) return istr(value);
  istr text(pattern);
  auto next = digits->begin();
  for (char16_t& c : text) {
    if (c == kDigit) c = *next++;
  }
  return text;
}

// ---- Dates

// "mm/dd/yyyy": the parts of a date in their order, each with as many digits as it has letters, or more for a single
// one.
istr datePatternOf(const DKDict* widget) {
  const std::optional<Call> call = callOf(widget, kFormat);
  const bool known = call && call->function == u"AFDate_FormatEx" && call->arguments.size() == 1;
  return known ? call->arguments[0] : istr();
}

// Dates that aren't written as three numbers, or can't be, stay as they are.
istr fillDate(istrview pattern, istrview value) {
  constexpr istrview kMarks = u"/-. ";
  if (!std::ranges::all_of(value, [&](char16_t c) { return isDigit(c) || kMarks.find(c) != kMarks.npos; }))
    return istr(value);
  const std::vector<istr> numbers = dkTextGetParts(value, vnkIsDigit);
  istr text, seen;
  for (std::size_t at = 0; at < pattern.size();) {
    const char16_t part = pattern[at];
    const std::size_t letters = std::min(pattern.find_first_not_of(part, at), pattern.size()) - at;
    at += letters;
    if (kMarks.find(part) != kMarks.npos) {
      text.append(letters, part);
      continue;
    }
    const bool year = part == u'y';
    if ((!year && part != u'm' && part != u'd') || seen.find(part) != istr::npos || seen.size() >= numbers.size() ||
        (year ? letters != 2 && letters != 4 : letters > 2))
      return istr(value);
    const istr& number = numbers[seen.size()];
    seen += part;
    const int count = number.size() <= 4 ? std::stoi(istrtoUTF8(number)) : 0;
    if (year ? number.size() != letters : count < 1 || count > (part == u'm' ? 12 : 31)) return istr(value);
    const std::string digits = std::to_string(count);
    text += year ? number : istr(letters > digits.size() ? letters - digits.size() : 0, u'0') + utf8toistr(digits);
  }
  return seen.size() == numbers.size() ? text : istr(value);
}

// ---- Amounts

struct Decimal {
  bool negative = false;
  istr whole, fraction;
};

// Without the marks between thousands, if they stand where they belong: "1,234,567.8".
istr withoutGroups(istrview text, istrview group) {
  if (group.empty()) return istr(text);
  istr plain;
  for (std::size_t i = 0; i < text.size(); ++i) {
    const auto digitAt = [&](std::size_t at) { return at < text.size() && isDigit(text[at]); };
    const bool parts = text[i] == group[0] && i > 0 && digitAt(i - 1) && digitAt(i + 1) && digitAt(i + 2) &&
                       digitAt(i + 3) && !digitAt(i + 4);
    if (!parts) plain += text[i];
  }
  return plain;
}

// Also what is on its way to a number: "-", "12.".
std::optional<Decimal> readDecimal(istrview text, istrview points) {
  Decimal number;
  std::size_t at = 0;
  if (!text.empty() && (text[0] == u'-' || text[0] == u'+')) number.negative = text[at++] == u'-';
  for (; at < text.size() && isDigit(text[at]); ++at) number.whole += text[at];
  if (at < text.size() && points.find(text[at]) != points.npos) ++at;
  for (; at < text.size() && isDigit(text[at]); ++at) number.fraction += text[at];
  return at == text.size() ? std::optional(number) : std::nullopt;
}

void round(Decimal& number, std::size_t decimals) {
  const bool up = number.fraction.size() > decimals && number.fraction[decimals] >= u'5';
  number.fraction.resize(decimals, u'0');
  istr digits = u'0' + number.whole + number.fraction;
  if (up) {
    std::size_t at = digits.size() - 1;
    for (; digits[at] == u'9'; --at) digits[at] = u'0';
    ++digits[at];
  }
  number.fraction = digits.substr(digits.size() - decimals);
  digits.resize(digits.size() - decimals);
  number.whole = digits.substr(std::min(digits.find_first_not_of(u'0'), digits.size() - 1));
  if ((number.whole + number.fraction).find_first_not_of(u'0') == istr::npos) number.negative = false;
}

istr write(const Decimal& number, const Format& format) {
  istr text;
  for (std::size_t i = 0; i < number.whole.size(); ++i) {
    if (i > 0 && (number.whole.size() - i) % 3 == 0) text += format.group;
    text += number.whole[i];
  }
  if (!number.fraction.empty()) text.append(format.point).append(number.fraction);
  if (format.percent) text += u'%';
  text = format.currencyFirst ? format.currency + text : text + format.currency;
  if (!number.negative) return text;
  return format.brackets ? u'(' + text + u')' : u'-' + text;
}

istrview trimmed(istrview text) {
  const std::size_t first = std::min(text.find_first_not_of(u' '), text.size());
  return text.substr(first, text.find_last_not_of(u' ') + 1 - first);
}

}  // namespace

// Programs store numbers with a point, whatever marks the field shows; so a single one is never between thousands.
istr dkFieldFormatValue(const DKDict* widget, istrview value) {
  const istrview text = trimmed(value), pattern = patternOf(widget, kFormat);
  if (!pattern.empty()) return fillPattern(pattern, value);
  if (const istr date = datePatternOf(widget); !date.empty()) return fillDate(date, value);
  const std::optional<Format> format = text.empty() ? std::nullopt : formatOf(widget, kFormat);
  if (!format) return istr(value);
  std::optional<Decimal> number = readDecimal(text, u".");
  if (!number) number = readDecimal(withoutGroups(text, format->group), u".,");
  if (!number || (number->whole.empty() && number->fraction.empty())) return istr(value);
  if (format->percent) {
    number->fraction.resize(std::max<std::size_t>(number->fraction.size(), 2), u'0');
    number->whole += number->fraction.substr(0, 2);
    number->fraction.erase(0, 2);
  }
  round(*number, static_cast<std::size_t>(format->decimals));
  return write(*number, *format);
}

bool dkFieldHasKnownFormat(const DKDict* widget) {
  const istr value = dkAcroFormGetValue(widget);
  const DKDict* actions = dkFieldGetInherited(widget, DKN.AA).asDict();
  if (value.empty() || !(dkDictFind(actions, kFormat) || dkDictFind(dkDictGetDict(widget, DKN.AA), kFormat)))
    return true;
  const std::optional<Call> call = callOf(widget, kFormat);
  if (!call || !call->function.starts_with(u"AF") || call->function.find(u"_Format") == istr::npos) return false;
  // Where it is no date, today's is shown.
  if (call->function.starts_with(u"AFDate")) return dkTextGetParts(value, vnkIsDigit).size() > 1;
  const std::vector<istr> words = dkTextGetParts(call->arguments.size() > 4 ? call->arguments[4] : istr(), vnkIsAlpha);
  return std::ranges::all_of(words, [](const istr& word) { return dkTLIsCurrency(word) || dkTLIsUnit(word); });
}

// Other programs take any mark for the decimal point. So those between thousands aren't let in, but a value that came
// with one can be changed as it stands.
std::optional<istr> dkFieldTakeTyped(const DKDict* widget, istrview text, std::size_t from, std::size_t to,
                                     istrview typed) {
  if (typed.empty()) return istr();
  if (const istrview pattern = patternOf(widget, kKeystroke); !pattern.empty()) {
    const std::optional<istr> digits = digitsOf(istr(text.substr(0, from)) + istr(typed) + istr(text.substr(to)));
    const bool fits = digits && std::ranges::count(pattern, kDigit) >= static_cast<std::ptrdiff_t>(digits->size());
    return fits ? std::optional(istr(typed)) : std::nullopt;
  }
  const std::optional<Format> format = formatOf(widget, kKeystroke);
  if (!format) return istr(typed);
  istr plain = withoutGroups(trimmed(typed), format->group);
  if (!format->group.empty() && plain.find(format->group) != istr::npos) return {};
  const istr whole = istr(text.substr(0, from)) + plain + istr(text.substr(to));
  const bool number = readDecimal(withoutGroups(whole, format->group), format->point) || readDecimal(whole, u".");
  return number ? std::optional(std::move(plain)) : std::nullopt;
}

std::vector<istr> dkTextGetParts(istrview text, bool (*isPart)(char32_t)) {
  std::vector<istr> parts;
  bool within = false;
  for (const ichar c : text) {
    if (isPart(c) && !within) parts.emplace_back();
    within = isPart(c);
    if (within) parts.back() += c;
  }
  return parts;
}
