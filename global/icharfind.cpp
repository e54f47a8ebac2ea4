#include "global/icharfind.h"

#include <unicode/regex.h>

#include "global/ichartype.h"
#include "global/vnkerror.h"

namespace {

bool equal(ichar a, ichar b, bool matchCase) {
  return a == b || (!matchCase && vnkToLower(a) == vnkToLower(b));
}

enum class Wild { Found, NotHere, Nowhere };

// Matches a pattern at a place. Each * first takes as little as it can; when what follows does not match, only the last
// * has to take more. Once one was met, running out of text means that no later place matches either.
Wild wildMatch(istrview text, std::size_t from, istrview pattern, bool matchCase, std::size_t& end) {
  std::size_t at = from, p = 0, afterStar = istrview::npos, retry = 0;
  while (p < pattern.size()) {
    if (pattern[p] == u'*' || pattern[p] == u'+') {
      if (pattern[p] == u'+' && at++ == text.size()) return Wild::Nowhere;
      if (++p == pattern.size()) at = text.size();
      afterStar = p;
      retry = at;
    } else if (at < text.size() && (pattern[p] == u'?' || equal(text[at], pattern[p], matchCase))) {
      ++at;
      ++p;
    } else if (afterStar == istrview::npos) {
      return Wild::NotHere;
    } else if (at == text.size()) {
      return Wild::Nowhere;
    } else {
      at = ++retry;
      p = afterStar;
    }
  }
  end = at;
  return Wild::Found;
}

IstrMatch findAny(istrview text, istrview part, const IstrFindOptions& options, std::size_t from) {
  if (!options.wildcards) {
    const std::size_t at = options.matchCase ? text.find(part, from) : istristr(text, part, from);
    return {at, part.size()};
  }
  for (std::size_t at = from; at <= text.size(); ++at) {
    std::size_t end = 0;
    const Wild result = wildMatch(text, at, part, options.matchCase, end);
    if (result == Wild::Found) return {at, end - at};
    if (result == Wild::Nowhere) break;
  }
  return {};
}

bool isWord(istrview text, const IstrMatch& match) {
  const auto separates = [](ichar c) { return c == u' ' || vnkIsPunct(c); };
  const std::size_t end = match.at + match.length;
  return (match.at == 0 || separates(text[match.at - 1])) && (end >= text.size() || separates(text[end])) &&
         !istrIsContracted(text, end);
}

}  // namespace

bool istrIsContracted(istrview text, std::size_t end) {
  return end > 0 && end + 1 < text.size() && vnkIsAlnum(char32_t{text[end - 1]}) &&
         (text[end] == u'\'' || text[end] == u'\u2019') && (text[end + 1] == u't' || text[end + 1] == u'T');
}

IstrMatch istrFind(istrview text, istrview part, const IstrFindOptions& options, std::size_t from) {
  if (part.empty()) return {};
  while (from <= text.size()) {
    const IstrMatch match = findAny(text, part, options, from);
    if (!match || !options.wholeWords || isWord(text, match)) return match;
    from = match.at + std::max<std::size_t>(match.length, 1);
  }
  return {};
}

std::size_t istrReplaceAll(istr& text, istrview part, istrview replacement, const IstrFindOptions& options) {
  istr out;
  std::size_t count = 0, done = 0;
  while (const IstrMatch match = istrFind(text, part, options, done)) {
    if (match.length == 0) break;
    out.append(text, done, match.at - done).append(replacement);
    done = match.at + match.length;
    ++count;
  }
  if (count) text = out.append(text, done);
  return count;
}

// Appends the replacement of the match that was found last.
static void appendExpanded(istr& out, istrview replacement, const icu::RegexMatcher& match, istrview text,
                           UErrorCode& status) {
  for (std::size_t i = 0; i < replacement.size(); ++i) {
    if (replacement[i] != u'\\' || i + 1 == replacement.size()) {
      out += replacement[i];
      continue;
    }
    const ichar next = replacement[++i];
    if (next < u'0' || next > u'9') {
      out += next;
    } else if (const int group = next - u'0'; group <= match.groupCount()) {
      const std::int32_t start = match.start(group, status), end = match.end(group, status);
      if (start >= 0) out += text.substr(static_cast<std::size_t>(start), static_cast<std::size_t>(end - start));
    }
  }
}

std::size_t istrRegexReplace(istr& text, istrview pattern, istrview replacement) {
  constexpr std::int32_t kTimeLimit = 1000;  // about a second; some expressions would take years
  const auto view = [](istrview part) {
    return icu::UnicodeString(false, part.data(), static_cast<std::int32_t>(part.size()));
  };
  if (text.size() > INT32_MAX || pattern.size() > INT32_MAX) return 0;
  UErrorCode status = U_ZERO_ERROR;
  const icu::UnicodeString subject = view(text);
  icu::RegexMatcher match(view(pattern), 0, status);
  if (U_SUCCESS(status)) {
    match.reset(subject);
    match.setTimeLimit(kTimeLimit, status);
  }
  istr out;
  std::size_t count = 0, done = 0;
  while (U_SUCCESS(status) && match.find(status)) {
    out.append(text, done, static_cast<std::size_t>(match.start(status)) - done);
    appendExpanded(out, replacement, match, text, status);
    done = static_cast<std::size_t>(match.end(status));
    ++count;
  }
  if (U_FAILURE(status)) {
    vnkErrorSet(VNK_BAD_EXPRESSION, "The regular expression cannot be used: %s", u_errorName(status));
    return 0;
  }
  if (count) text = out.append(text, done);
  return count;
}
