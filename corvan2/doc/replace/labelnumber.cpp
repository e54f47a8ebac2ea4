/*
 * Reads the number that a line begins with and writes other numbers in the same manner.
 * vnkReadLabelNumbers takes off a leading word and bracket, then leaves the rest to readDigits or
 * readLetters, which fill one VNKLabelNumber. A result keeps the signs around the number apart
 * from its value, so that IsLike can compare the form of two labels and Write can give the digits
 * of another.
 */
#include "corvan2/doc/replace/labelnumber.h"

#include <algorithm>
#include <iterator>
#include <string>

#include "dkd/layout/dklists.h"
#include "global/icharcase.h"
#include "global/roman.h"

namespace {

constexpr istrview kNames[] = {u"\u00a7", u"Article", u"Artikel", u"Art.", u"Section", u"Clause"};

bool isDigit(ichar c) {
  return c >= u'0' && c <= u'9';
}
bool isLetter(ichar c) {
  return (c >= u'a' && c <= u'z') || (c >= u'A' && c <= u'Z');
}

// Up to five parts of three digits: more are amounts.
bool readDigits(istrview line, VNKLabelNumber& number) {
  // A dot is passed only when digits follow, so "4.1." has the parts 4 and 1, `end` behind the 1,
  // and its last dot left for `after`. A fourth digit, as in "2024", refuses the whole line.
  constexpr std::size_t kMostDigits = 3, kMostParts = 5;
  const auto has = [&line](std::size_t at) { return at < line.size() && isDigit(line[at]); };
  for (std::size_t at = number.first; has(at); ++at) {
    const std::size_t first = at;
    int value = 0;
    for (; has(at); ++at) {
      if (at - first == kMostDigits) return false;
      value = 10 * value + (line[at] - u'0');
    }
    // "04" sets `least` to 2. Such zeros are accepted in a number of one part only: "1.05" is
    // refused below.
    if (line[first] == u'0') number.least = at - first;
    number.parts.push_back(value);
    number.end = at;
    if (at >= line.size() || line[at] != u'.') break;
  }
  return !number.parts.empty() && number.parts.size() <= kMostParts && (number.least == 0 || number.parts.size() == 1);
}

std::vector<VNKLabelNumber> readLetters(istrview line, VNKLabelNumber number, bool named) {
  number.end = number.first;
  while (number.end < line.size() && isLetter(line[number.end])) ++number.end;
  const istr digits(line.substr(number.first, number.end - number.first));
  number.after = line.substr(number.end, line.find(u' ', number.end) - number.end);
  // "b)" and "b." will do by themselves, and "Section b" because of its name; the "A" of "A house"
  // will not.
  const bool signs = number.after == u")" || (number.after == u"." && number.before.empty());
  if (digits.empty() || !(signs || (named && (number.after.empty() || number.after == u":")))) return {};
  number.capital = istrLower(digits) != digits;
  std::vector<VNKLabelNumber> found;
  const auto add = [&](VNKLabelNumber::Kind kind, int value) {
    number.kind = kind;
    number.parts = {value};
    // Writing the value back proves the reading: "Iv)" would come back as "IV" and is dropped.
    if (number.Write(number.parts) == digits) found.push_back(number);
  };
  if (digits.size() == 1) add(VNKLabelNumber::Letter, istrLower(digits)[0] - u'a' + 1);
  // Behind no letter it is a numeral where it can be one.
  const DKTLLabel numeral = dkTLLabelParse(digits + u'.', u"-");
  if (numeral.kind == DKTLLabel::Roman) add(VNKLabelNumber::Roman, numeral.value);
  return found;
}

}  // namespace

// The values do not matter: "4.1" is like "4.7", but not like "4" or "4.1.1".
bool VNKLabelNumber::IsLike(const VNKLabelNumber& other) const {
  return kind == other.kind && capital == other.capital && before == other.before && after == other.after &&
         parts.size() == other.parts.size();
}

// Gives the digits without `before` and `after`. A letter needs a value from 1 to 26, and `number`
// must not be empty. With `least` 2, 5 becomes "05" and 12 stays.
istr VNKLabelNumber::Write(const std::vector<int>& number) const {
  istr text;
  if (kind == Letter)
    text = static_cast<ichar>(u'a' + number.front() - 1);
  else if (kind == Roman)
    text = istrLower(utf8toistr(romanNumeral(number.front())));
  else
    for (const int part : number) text += (text.empty() ? u"" : u".") + utf8toistr(std::to_string(part));
  if (text.size() < least) text.insert(0, least - text.size(), u'0');
  return capital ? istrUpper(text) : text;
}

std::vector<VNKLabelNumber> vnkReadLabelNumbers(istrview line) {
  constexpr istrview kBehind[] = {u"", u".", u")", u".)", u":"};
  VNKLabelNumber number;
  for (const istrview name : kNames)
    if (line.starts_with(name) && line.substr(name.size()).starts_with(u' ')) number.first = name.size() + 1;
  const bool named = number.first > 0;
  if (line.substr(number.first).starts_with(u'(')) ++number.first;
  number.before = line.substr(0, number.first);
  if (number.first < line.size() && isLetter(line[number.first])) return readLetters(line, number, named);
  if (!readDigits(line, number)) return {};
  // Without a blank, find() gives npos, and the length is cut to the end of the line. "4%" leaves
  // "%", which is not in kBehind, so it is no label.
  number.after = line.substr(number.end, line.find(u' ', number.end) - number.end);
  if (std::ranges::find(kBehind, number.after) == std::end(kBehind)) return {};
  return {number};
}
