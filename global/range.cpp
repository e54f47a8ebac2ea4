/*
 * Converts page ranges between text and parts, tests pages against them, and keeps the list of
 * visited places. rangeParse cuts the text at commas and parsePart reads each piece, turning page
 * numbers from 1 into indexes from 0, which rangeToStr reverses. kRangeEnd stays in the parts as a
 * marker until rangeContains gets the page count.
 */
#include "global/range.h"

#include <algorithm>

#include "global/vnkerror.h"
#include "global/vnkutils.h"

namespace {

constexpr std::size_t kMostWritten = 24, kLongestPart = 98, kLongestText = 12;
constexpr std::size_t kMostPlaces = 100;

int tooComplex() {
  return vnkErrorSet(VNK_BUFFER_TOO_SMALL, "Range too complex");
}

void skipSpace(std::string_view& text) {
  // Text of nothing but spaces gives npos, which the minimum turns into the whole length.
  text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n\v\f"), text.size()));
}

// The page number that the text begins with, counted from 0; -1 where there is none.
int takePage(std::string_view& text) {
  std::int64_t number = 0;
  for (; !text.empty() && vnkIsDigit(text.front()); text.remove_prefix(1))
    number = std::min<std::int64_t>(number * 10 + (text.front() - '0'), kRangeEnd);
  return static_cast<int>(number) - 1;
}

int parsePart(std::string_view text, PageRange::Part& part) {
  const std::string whole(text);
  skipSpace(text);
  if (text.starts_with('#')) {
    part = {kRangeEnd, kRangeEnd};
    return 0;
  }
  // Only a "-1" that no further digit follows means all pages; "-12" is read below as -1 to 11,
  // the first twelve pages.
  if (text.starts_with("-1") && (text.size() == 2 || !vnkIsDigit(text[2]))) {
    part = {0, kRangeEnd};
    return 0;
  }
  part.first = part.last = takePage(text);
  skipSpace(text);
  if (text.empty()) return 0;
  if (text.front() != '-') return vnkErrorSet(VNK_SYNTAX, "Invalid range component '%s'\n", whole.c_str());
  text.remove_prefix(1);
  skipSpace(text);
  part.last = text.starts_with('#') ? kRangeEnd : takePage(text);
  return 0;
}

}  // namespace

int rangeParse(PageRange& range, std::string_view text) {
  // After an error the parts read so far remain. Empty text gives one part, -1 to -1, which holds
  // no page.
  range.parts.clear();
  for (bool more = true; more;) {
    const std::size_t comma = text.find(',');
    const std::string_view component = text.substr(0, comma);
    if (component.size() > kLongestPart || range.parts.size() == kMostWritten) return tooComplex();
    PageRange::Part part;
    if (const int error = parsePart(component, part)) return error;
    range.parts.push_back(part);
    more = comma != std::string_view::npos;
    if (more) text.remove_prefix(comma + 1);
  }
  return 0;
}

int rangeToStr(std::string& text, const PageRange& range) {
  text.clear();
  for (const PageRange::Part& part : range.parts) {
    if (!text.empty()) text += ',';
    if (part.first != part.last) text += std::to_string(part.first + 1) + '-';
    text += part.last == kRangeEnd ? "#" : std::to_string(part.last + 1);
    if (text.size() > kLongestText) return tooComplex();
  }
  return 0;
}

bool rangeContains(const PageRange& range, int page, int pageCount) {
  return std::any_of(range.parts.begin(), range.parts.end(), [=](const PageRange::Part& part) {
    // As a start, "#" is the last index: 9 of 10 pages.
    return page >= (part.first == kRangeEnd ? pageCount - 1 : part.first) &&
           page <= (part.last >= kRangeEnd ? pageCount : part.last);
  });
}

void VNKHistory::AddPos(const VNKHistoryPos& pos) {
  // An empty list must stay empty here, or resize would add a blank place.
  if (!places_.empty()) places_.resize(current_ + 1);
  places_.push_back(pos);
  if (places_.size() > kMostPlaces) places_.pop_front();
  // Set last, because dropping the oldest place shifts the indexes.
  current_ = places_.size() - 1;
}
