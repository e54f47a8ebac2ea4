/*
 * Finds and replaces by regular expression with ICU. A Regex is compiled for each call, gets its
 * text in Begin, moves from match to match with Next and tells the places of the groups through
 * Get. Begin has to come before Next, and Get is for after a Next that succeeded. A pattern that
 * does not compile finds nothing and replaces nothing.
 */
#include "global/icharregex.h"

#include <unicode/uregex.h>

#include <memory>

#include "global/ichartype.h"

namespace {

// People type the expressions, files have the texts: some pairs would take years.
constexpr std::int32_t kLongest = 100;  // milliseconds, or about that

class Regex {
 public:
  Regex(istrview pattern, bool matchCase) {
    UErrorCode error = U_ZERO_ERROR;
    regex_.reset(uregex_open(pattern.data(), static_cast<std::int32_t>(pattern.size()),
                             matchCase ? 0 : UREGEX_CASE_INSENSITIVE, nullptr, &error));
    // An expression that failed is dropped, so a null pointer is the one sign of it, which
    // operator bool reads.
    if (U_SUCCESS(error))
      uregex_setTimeLimit(regex_.get(), kLongest, &error);
    else
      regex_.reset();
  }
  explicit operator bool() const { return regex_ != nullptr; }

  /// The text has to stay.
  bool Begin(istrview text, std::size_t from) {
    UErrorCode error = U_ZERO_ERROR;
    uregex_setText(regex_.get(), text.data(), static_cast<std::int32_t>(text.size()), &error);
    uregex_reset(regex_.get(), static_cast<std::int32_t>(from), &error);
    return U_SUCCESS(error);
  }
  bool Next() {
    UErrorCode error = U_ZERO_ERROR;
    // A search that the time limit stops reports an error and so counts as no further match.
    return uregex_findNext(regex_.get(), &error) && U_SUCCESS(error);
  }
  /// Nothing for a group that took no part.
  IstrMatch Get(int group) const {
    UErrorCode error = U_ZERO_ERROR;
    const std::int32_t at = uregex_start(regex_.get(), group, &error), end = uregex_end(regex_.get(), group, &error);
    // A group that the pattern does not have gives an error, one that took no part gives -1; both
    // come out as an empty match.
    if (U_FAILURE(error) || at < 0) return {};
    return {static_cast<std::size_t>(at), static_cast<std::size_t>(end - at)};
  }

 private:
  struct Close {
    void operator()(URegularExpression* regex) const { uregex_close(regex); }
  };
  std::unique_ptr<URegularExpression, Close> regex_;
};

void appendReplacement(istr& out, istrview replacement, istrview text, const Regex& regex) {
  for (std::size_t i = 0; i < replacement.size(); ++i) {
    // A backslash and a digit stand for a group, \0 for the whole match; only one digit counts, so
    // \12 is group 1 and a 2. Before other characters the backslash goes, and at the very end it
    // stays.
    const bool escaped = replacement[i] == u'\\' && i + 1 < replacement.size();
    if (escaped) ++i;
    if (!escaped || !vnkIsDigit(replacement[i])) {
      out += replacement[i];
    } else if (const IstrMatch group = regex.Get(replacement[i] - u'0')) {
      out += text.substr(group.at, group.length);
    }
  }
}

}  // namespace

bool istrIsRegex(istrview pattern) {
  return static_cast<bool>(Regex(pattern, true));
}

IstrMatch istrRegexFind(istrview text, istrview pattern, bool matchCase, std::size_t from) {
  Regex regex(pattern, matchCase);
  return regex && regex.Begin(text, from) && regex.Next() ? regex.Get(0) : IstrMatch();
}

std::size_t istrRegexReplace(istr& text, istrview pattern, istrview replacement, bool matchCase) {
  Regex regex(pattern, matchCase);
  if (!regex || !regex.Begin(text, 0)) return 0;
  istr out;
  std::size_t count = 0, done = 0;
  // ICU moves on behind empty matches by itself, so they need no check: "x*" replaced by "-" in
  // "ab" gives "-a-b-" and 3. `text` must not change in here, as the expression still refers to
  // it.
  while (regex.Next()) {
    const IstrMatch match = regex.Get(0);
    out.append(text, done, match.at - done);
    appendReplacement(out, replacement, text, regex);
    done = match.at + match.length;
    ++count;
  }
  if (count) text = out.append(text, done);
  return count;
}
