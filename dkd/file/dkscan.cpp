#include "dkd/file/dkscan.h"

#include <algorithm>
#include <charconv>
#include <climits>
#include <cstring>
#include <utility>

#include "dkd/document/dkdoc.h"
#include "dkd/file/dkxref.h"
#include "dkd/object/dknames.h"
#include "dkd/security/dksecurity.h"
#include "global/vnkutils.h"

#define S DK_SPACE
#define D DK_DELIMITER
// clang-format off
const std::uint8_t kDKClass[256] = {
  S,0,0,0,0,0,0,0,0,S,S,0,S,S,0,0, 0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,
  S,0,0,0,0,D,0,0,D,D,0,0,0,0,0,D, 0,0,0,0,0,0,0,0,0,0,0,0,D,0,D,0,
  0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0, 0,0,0,0,0,0,0,0,0,0,0,D,0,D,0,0,
  0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0, 0,0,0,0,0,0,0,0,0,0,0,D,0,D,0,0};
// clang-format on
#undef S
#undef D

namespace {

constexpr int kDeepest = 500;  // nested arrays and dictionaries

// Where other programs end: of nested values, of names, of numbers, and of integers.
constexpr int kDeepestForAll = 50;
constexpr std::size_t kLongestName = 127;
constexpr std::ptrdiff_t kLongestNumber = 100;
constexpr std::int64_t kLargestInteger = INT32_MAX;

constexpr bool isDigit(unsigned char c) {
  return c >= '0' && c <= '9';
}

// Names write such characters as "#80". Standing there themselves, they end the name for some programs.
constexpr bool isOddInName(unsigned char c) {
  return c <= ' ' || c == 0x80 || c == 0xFF;
}

// Some programs end comments at a line feed only.
bool isOddComment(const unsigned char* begin, const unsigned char* end) {
  const unsigned char* comment = std::find(begin, end, '%');
  return comment != end && std::find(comment, end, '\n') == end;
}

}  // namespace

bool DKScanner::SkipSpace() {
  while (at_ != end_) {
    if (dkIsSpace(*at_)) {
      ++at_;
    } else if (*at_ == '%') {
      while (at_ != end_ && *at_ != '\n' && *at_ != '\r') ++at_;
    } else {
      return true;
    }
  }
  return false;
}

bool DKScanner::Accept(std::string_view word) {
  const unsigned char* start = at_;
  if (SkipSpace() && static_cast<std::size_t>(end_ - at_) >= word.size() &&
      std::memcmp(at_, word.data(), word.size()) == 0) {
    at_ += word.size();
    return true;
  }
  at_ = start;
  return false;
}

bool DKScanner::Keyword(std::string_view& word) {
  if (!SkipSpace()) return false;
  const unsigned char c = *at_;
  if (!((c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '\'' || c == '"')) return false;
  const unsigned char* start = at_++;
  while (at_ != end_ && dkIsRegular(*at_)) ++at_;
  word = {reinterpret_cast<const char*>(start), static_cast<std::size_t>(at_ - start)};
  return true;
}

bool DKScanner::Unsigned(std::uint64_t& value, int digits) {
  const unsigned char* start = at_;
  if (!SkipSpace() || !isDigit(*at_)) {
    at_ = start;
    return false;
  }
  value = 0;
  for (int count = 0; at_ != end_ && isDigit(*at_); ++at_) {
    if (value != 0 || *at_ != '0') ++count;
    if (count > digits) {
      at_ = start;
      return false;
    }
    value = value * 10 + (*at_ - '0');
  }
  return true;
}

bool DKScanner::Value(DKObj& result, bool references) {
  return value(result, references, 0);
}

bool DKScanner::value(DKObj& result, bool references, int depth) {
  const unsigned char* start = at_;
  if (!SkipSpace()) return false;
  if (depth > 0 && at_ != start) forgave_ |= isOddComment(start, at_);
  const unsigned char c = *at_;
  switch (c) {
    case '/':
      ++at_;
      result = name();
      return true;
    case '(':
      ++at_;
      result = literalString();
      return true;
    case '<':
      ++at_;
      if (at_ != end_ && *at_ == '<') {
        ++at_;
        result = dictionary(references, depth + 1);
      } else {
        result = hexString();
      }
      return true;
    case '[':
      ++at_;
      result = array(references, depth + 1);
      return true;
    case '>': {
      // The word is what was read, for those who put it back.
      const std::size_t length = end_ - at_ > 1 && at_[1] == '>' ? 2 : 1;
      at_ += length;
      result = DKObj(dkNameCreate(std::string_view(">>").substr(0, length)));
      result.type = DKType::Word;
      return true;
    }
    case ']':
    case '{':
    case '}':
    case ')':
      ++at_;
      result = DKObj(dkNameCreate({reinterpret_cast<const char*>(&c), 1}));
      result.type = DKType::Word;
      return true;
    default:
      break;
  }
  if ((isDigit(c) || c == '-' || c == '+' || c == '.') && number(result)) {
    if (references && result.type == DKType::Int && result.integer >= 0 && reference(result)) forgave_ |= c == '0';
    return true;
  }
  result = word();
  return true;
}

// Numbers of real files: also "--5", "+.5", "4.", "1.2.3" (reads as 1.2), "12-34" (reads as 12), "1.5e-3", and "." or
// "-" for 0. False when the characters are no number at all.
bool DKScanner::number(DKObj& result) {
  const unsigned char* p = at_;
  bool negative = false;
  while (p != end_ && (*p == '-' || *p == '+')) negative |= *p++ == '-';
  const unsigned char* digits = p;
  forgave_ |= digits - at_ > 1;
  std::uint64_t integer = 0;
  while (p != end_ && isDigit(*p) && p - digits < 18) integer = integer * 10 + (*p++ - '0');
  const bool plain = p == end_ || !dkIsRegular(*p);
  if (plain) {
    cutShort_ |= p == end_;
    forgave_ |= p == digits || integer > kLargestInteger;
    at_ = p;
    result = DKObj(negative ? -static_cast<std::int64_t>(integer) : static_cast<std::int64_t>(integer));
    return true;
  }
  while (p != end_ && isDigit(*p)) ++p;
  const bool real = p != end_ && *p == '.';
  if (real) {
    ++p;
    // A sign inside the decimals ("0.-5") stands in files of some old writers and is passed over.
    while (p != end_ && isDigit(*p)) ++p;
  }
  if (p == digits) return false;
  forgave_ |= !real || p == digits + 1 || p - digits > kLongestNumber || (p != end_ && dkIsRegular(*p));
  const unsigned char* end = p;
  if (p != end_ && (*p == 'e' || *p == 'E')) {
    const unsigned char* q = p + 1;
    if (q != end_ && (*q == '-' || *q == '+')) ++q;
    if (q != end_ && isDigit(*q)) {
      while (q != end_ && isDigit(*q)) ++q;
      end = p = q;
    }
  }
  // What follows without a space belongs to the damaged number, unless it is a keyword ("0.5w").
  while (p != end_ && (isDigit(*p) || *p == '.' || *p == '-')) ++p;
  double value = 0;
  std::from_chars(reinterpret_cast<const char*>(digits), reinterpret_cast<const char*>(end), value);
  cutShort_ |= p == end_;
  at_ = p;
  if (!real && value < 9.2e18 && std::find_if(digits, end, [](unsigned char c) { return !isDigit(c); }) == end) {
    std::int64_t large = 0;
    std::from_chars(reinterpret_cast<const char*>(digits), reinterpret_cast<const char*>(end), large);
    result = DKObj(negative ? -large : large);
  } else {
    result = DKObj(negative ? -value : value);
  }
  return true;
}

// Turns the integer that was just read into a reference when "GENERATION R" follows.
bool DKScanner::reference(DKObj& number) {
  const unsigned char* start = at_;
  std::uint64_t generation;
  if (number.integer <= 0xFFFFFFFF && at_ != end_ && (dkIsSpace(*at_) || *at_ == '%') && Unsigned(generation, 5) &&
      SkipSpace() && *at_ == 'R' && (at_ + 1 == end_ || !dkIsRegular(at_[1]))) {
    while (dkIsSpace(*start)) ++start;
    forgave_ |= (*start == '0' && isDigit(start[1])) || std::find(start, at_, '%') != at_;
    ++at_;
    const DKRef ref = dkRefMake(static_cast<std::uint32_t>(number.integer), static_cast<std::uint32_t>(generation));
    number = doc_ ? dkXRefNoteNamed(doc_, ref) : DKObj::Ref(ref);
    return true;
  }
  at_ = start;
  return false;
}

DKObj DKScanner::name() {
  const unsigned char* start = at_;
  while (at_ != end_ && dkIsRegular(*at_)) ++at_;
  cutShort_ |= at_ == end_;
  const std::string_view text(reinterpret_cast<const char*>(start), static_cast<std::size_t>(at_ - start));
  forgave_ |= text.size() > kLongestName || std::any_of(start, at_, isOddInName);
  if (text.find('#') == std::string_view::npos) return DKObj(dkNameCreate(text));
  std::string plain;
  for (std::size_t i = 0; i < text.size(); ++i) {
    const int high =
        text[i] == '#' && i + 2 < text.size() ? hexDigitValue(static_cast<unsigned char>(text[i + 1])) : -1;
    const int low = high >= 0 ? hexDigitValue(static_cast<unsigned char>(text[i + 2])) : -1;
    if (low >= 0) {
      plain += static_cast<char>(high * 16 + low);
      forgave_ |= high + low == 0;
      i += 2;
    } else {
      forgave_ |= text[i] == '#';
      plain += text[i];
    }
  }
  return DKObj(dkNameCreate(plain));
}

DKObj DKScanner::makeString(std::string& bytes, bool hex) {
  if (security_) dkSecurityDecryptString(*security_, ref_, bytes, &forgave_);
  return pool_ ? DKObj(dkStringCreate(*pool_, bytes, hex)) : DKObj();
}

DKObj DKScanner::literalString() {
  // Most strings hold neither escapes nor brackets and are taken as they stand.
  const unsigned char* p = at_;
  while (p != end_ && *p != ')' && *p != '(' && *p != '\\' && *p != '\r') ++p;
  std::string bytes(reinterpret_cast<const char*>(at_), static_cast<std::size_t>(p - at_));
  at_ = p;
  int open = 1;
  while (at_ != end_) {
    unsigned char c = *at_++;
    if (c == '(') {
      ++open;
    } else if (c == ')') {
      if (--open == 0) return makeString(bytes, false);
    } else if (c == '\r') {
      if (at_ != end_ && *at_ == '\n') ++at_;
      c = '\n';
    } else if (c == '\\') {
      if (at_ == end_) break;
      c = *at_++;
      if (c == '\r' || c == '\n') {
        if (c == '\r' && at_ != end_ && *at_ == '\n') ++at_;
        continue;
      }
      if (c >= '0' && c <= '7') {
        int code = c - '0';
        for (int i = 0; i < 2 && at_ != end_ && *at_ >= '0' && *at_ <= '7'; ++i) code = code * 8 + (*at_++ - '0');
        forgave_ |= code > UCHAR_MAX;
        c = static_cast<unsigned char>(code);
      } else {
        constexpr char letters[] = "nrtbf", values[] = "\n\r\t\b\f";
        const char* found = std::strchr(letters, c);
        if (found && c) c = static_cast<unsigned char>(values[found - letters]);
      }
    }
    bytes += static_cast<char>(c);
  }
  cutShort_ = forgave_ = true;
  return makeString(bytes, false);
}

DKObj DKScanner::hexString() {
  std::string bytes;
  int high = -1;
  while (at_ != end_ && *at_ != '>') {
    const int digit = hexDigitValue(*at_++);
    if (digit < 0) {
      forgave_ |= !dkIsSpace(at_[-1]);
      continue;
    }
    if (high < 0) {
      high = digit;
    } else {
      bytes += static_cast<char>(high * 16 + digit);
      high = -1;
    }
  }
  if (high >= 0) bytes += static_cast<char>(high * 16);
  forgave_ |= high >= 0;  // some programs leave out half a letter
  if (at_ == end_)
    cutShort_ = forgave_ = true;
  else
    ++at_;
  return makeString(bytes, true);
}

DKObj DKScanner::word() {
  const unsigned char* start = at_;
  while (at_ != end_ && dkIsRegular(*at_)) ++at_;
  cutShort_ |= at_ == end_;
  const std::string_view text(reinterpret_cast<const char*>(start), static_cast<std::size_t>(at_ - start));
  if (text == "true") return DKObj(true);
  if (text == "false") return DKObj(false);
  if (text == "null") return {};
  DKObj result(dkNameCreate(text.substr(0, 255)));
  result.type = DKType::Word;
  return result;
}

static bool isWord(const DKObj& value, std::string_view text) {
  return value.type == DKType::Word && value.name->view() == text;
}

DKObj DKScanner::array(bool references, int depth) {
  // The items of nested arrays pile up on one stack for the thread, so that each array is allocated once.
  thread_local std::vector<DKObj> items;
  const std::size_t first = items.size();
  DKObj item;
  bool closed = false;
  while (depth < kDeepest && value(item, references, depth)) {
    if (isWord(item, "]")) {
      closed = true;
      break;
    }
    if (item.type == DKType::Word) {
      forgave_ = true;
      if (item.name->view() == "endobj" || item.name->view() == ">>") {
        at_ -= item.name->length;
        closed = true;
        break;
      }
      continue;  // a keyword has no place here
    }
    items.push_back(item);
  }
  cutShort_ |= !closed && at_ == end_;
  forgave_ |= !closed || depth > kDeepestForAll;
  DKArray* array = nullptr;
  if (pool_) {
    const std::size_t count = items.size() - first;
    array = dkArrayCreate(doc_, *pool_, static_cast<std::uint32_t>(count));
    array->count = static_cast<std::uint32_t>(count);
    if (count) std::memcpy(static_cast<void*>(array->items), items.data() + first, count * sizeof(DKObj));
  }
  items.resize(first);
  return DKObj(array);
}

DKObj DKScanner::dictionary(bool references, int depth) {
  thread_local std::vector<DKDictEntry> entries;
  const std::size_t first = entries.size();
  std::size_t contents = SIZE_MAX;
  DKObj key, item;
  bool closed = false;
  while (depth < kDeepest && value(key, references, depth)) {
    if (isWord(key, ">>")) {
      closed = true;
      break;
    }
    forgave_ |= key.type != DKType::Name;
    if (key.type == DKType::Word && (key.name->view() == "endobj" || key.name->view() == "stream")) {
      at_ -= key.name->length;  // the end of the dictionary is missing
      closed = true;
      break;
    }
    if (key.type != DKType::Name) continue;
    // A signature's bytes are not encrypted, and only the whole dictionary tells whether it is one.
    const bool maybeSignature = security_ && key.name == DKN.Contents;
    const DKSecurity* security = std::exchange(security_, maybeSignature ? nullptr : security_);
    const bool read = value(item, references, depth);
    security_ = security;
    if (!read) break;
    if (maybeSignature) contents = item.type == DKType::String ? entries.size() : SIZE_MAX;
    if (item.type == DKType::Word) {  // the value is missing
      forgave_ = true;
      if (item.name->view() == ">>" || item.name->view() == "endobj") at_ -= item.name->length;
      continue;
    }
    entries.push_back({key.name, item});
  }
  cutShort_ |= !closed && at_ == end_;
  forgave_ |= !closed || depth > kDeepestForAll;
  const auto begin = entries.begin() + static_cast<std::ptrdiff_t>(first);
  const auto has = [&](DKName wanted) { return std::ranges::count(begin, entries.end(), wanted, &DKDictEntry::key); };
  if (contents < entries.size() && pool_ && !has(DKN.ByteRange)) {
    const DKSTRING* sealed = entries[contents].value.string;
    std::string bytes(sealed->view());
    entries[contents].value = makeString(bytes, sealed->hex);
  }
  DKDict* dict = pool_ ? dkDictCreateFrom(doc_, *pool_, entries.data() + first, entries.size() - first) : nullptr;
  // Some programs write of what type a signature is, and then that it is one.
  const auto doubled = dict ? std::ssize(entries) - static_cast<std::ptrdiff_t>(first + dict->count) : 0;
  forgave_ |= doubled > 1 || (doubled == 1 && !(has(DKN.ByteRange) && has(DKN.Type) == 2));
  entries.resize(first);
  return DKObj(dict);
}

DKObj dkDocReadValue(DKDoc* doc, std::string_view text) {
  DKScanner scanner(text);
  scanner.SetTarget(doc, doc->pool);
  DKObj value;
  scanner.Value(value, true);
  return value;
}
