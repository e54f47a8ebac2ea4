/*
 * Finds and replaces plain text, wildcard patterns and regular expressions. istrFind hands the
 * last to icharregex and otherwise lets findAny look for candidates, which isWord then accepts or
 * rejects when whole words are wanted. istrReplaceAll repeats istrFind from the end of the last
 * match and builds a new text, so replacements are not searched again.
 */
#include "global/icharfind.h"

#include <algorithm>

#include "global/icharregex.h"
#include "global/ichartype.h"

namespace {

bool equal(ichar a, ichar b, bool matchCase) {
  return a == b || (!matchCase && istricmp({&a, 1}, {&b, 1}) == 0);
}

enum class Wild { Found, NotHere, Nowhere };

// Matches a pattern at a place. Each * first takes as little as it can; when what follows does not match, only the last
// * has to take more. Once one was met, running out of text means that no later place matches either.
Wild wildMatch(istrview text, std::size_t from, istrview pattern, bool matchCase, std::size_t& end) {
  std::size_t at = from, p = 0, afterStar = istrview::npos, retry = 0;
  while (p < pattern.size()) {
    if (pattern[p] == u'*' || pattern[p] == u'+') {
      // A + takes one character at once and then goes on like a *.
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
      // Lets the last star take one more character and starts again behind it. For "a*bc" in
      // "abbc" the first try fails at the second b; from there "bc" fits, and `end` is 4.
      at = ++retry;
      p = afterStar;
    }
  }
  end = at;
  return Wild::Found;
}

IstrMatch findAny(istrview text, istrview part, const IstrFindOptions& options, std::size_t from) {
  if (!options.wildcards) {
    // Without a match `at` is npos while the length is still set, so only `at` tells whether
    // anything was found.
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
  // In "can't" with `end` at 3 the n, the apostrophe and the t are all there, so isWord rejects
  // "can".
  return end > 0 && end + 1 < text.size() && vnkIsAlnum(char32_t{text[end - 1]}) &&
         (text[end] == u'\'' || text[end] == u'\u2019') && (text[end + 1] == u't' || text[end + 1] == u'T');
}

IstrMatch istrFind(istrview text, istrview part, const IstrFindOptions& options, std::size_t from) {
  if (part.empty()) return {};
  if (options.regex) return istrRegexFind(text, part, options.matchCase, from);
  while (from <= text.size()) {
    const IstrMatch match = findAny(text, part, options, from);
    if (!match || !options.wholeWords || isWord(text, match)) return match;
    // Goes on behind the rejected match, by at least one unit, or an empty match would be found
    // again for ever.
    from = match.at + std::max<std::size_t>(match.length, 1);
  }
  return {};
}

std::size_t istrReplaceAll(istr& text, istrview part, istrview replacement, const IstrFindOptions& options) {
  if (options.regex) return part.empty() ? 0 : istrRegexReplace(text, part, replacement, options.matchCase);
  istr out;
  std::size_t count = 0, done = 0;
  while (const IstrMatch match = istrFind(text, part, options, done)) {
    // An empty match would not move `done`. A * replaces all of "abc" at first and then matches
    // nothing at its end, which stops here with a count of 1.
    if (match.length == 0) break;
    out.append(text, done, match.at - done).append(replacement);
    done = match.at + match.length;
    ++count;
  }
  if (count) text = out.append(text, done);
  return count;
}
