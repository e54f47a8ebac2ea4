// M. F. Porter, "An algorithm for suffix stripping", 1980, with the two changes that its author made later: "bli"
// becomes "ble", and "logi" loses its last letter.
//
// A word is [C](VC)^m[V], with C and V for runs of consonants and vowels. The measure m of what stands before an ending
// decides whether that may go.
#include "corvan2/page/basics/stems.h"

#include <string_view>

namespace {

// Expects lower case. A "y" is a consonant at the start and after a vowel, as in "toy", but a
// vowel after a consonant, as in "by"; the recursion ends at the first letter at the latest.
bool isConsonant(std::string_view word, std::size_t at) {
  if (word[at] == 'y') return at == 0 || !isConsonant(word, at - 1);
  return std::string_view("aeiou").find(word[at]) == std::string_view::npos;
}

// Counts the steps from a vowel to a consonant, one for each VC: 0 for "tree", 1 for "trouble", 2
// for "oaten". An empty stem gives 0.
int measure(std::string_view stem) {
  int count = 0;
  for (std::size_t i = 1; i < stem.size(); ++i) count += isConsonant(stem, i) && !isConsonant(stem, i - 1);
  return count;
}

bool hasVowel(std::string_view stem) {
  for (std::size_t i = 0; i < stem.size(); ++i)
    if (!isConsonant(stem, i)) return true;
  return false;
}

bool endsDouble(std::string_view word) {
  const std::size_t size = word.size();
  return size > 1 && word[size - 1] == word[size - 2] && isConsonant(word, size - 1);
}

// "hop", but not "snow", "box" or "tray".
bool endsShort(std::string_view word) {
  const std::size_t size = word.size();
  return size > 2 && isConsonant(word, size - 1) && !isConsonant(word, size - 2) && isConsonant(word, size - 3) &&
         std::string_view("wxy").find(word.back()) == std::string_view::npos;
}

struct Ending {
  std::string_view from, to;
};

// Puts another ending in place of the first one that the word has, when its stem is long enough.
template <std::size_t N>
void replaceEnding(std::string& word, const Ending (&endings)[N], int least) {
  for (const Ending& each : endings) {
    if (!word.ends_with(each.from)) continue;
    const std::size_t stem = word.size() - each.from.size();
    if (measure(std::string_view(word).substr(0, stem)) >= least) word.replace(stem, std::string::npos, each.to);
    // The first ending that fits ends the search even if its stem is too short, so longer endings
    // must stand before those they contain. "organization" becomes "organize" by "ization"; with
    // "ation" first it would be "organizate".
    return;
  }
}

constexpr Ending kLong[] = {{"ational", "ate"}, {"tional", "tion"}, {"enci", "ence"},   {"anci", "ance"},
                            {"izer", "ize"},    {"bli", "ble"},     {"alli", "al"},     {"entli", "ent"},
                            {"eli", "e"},       {"ousli", "ous"},   {"ization", "ize"}, {"ation", "ate"},
                            {"ator", "ate"},    {"alism", "al"},    {"iveness", "ive"}, {"fulness", "ful"},
                            {"ousness", "ous"}, {"aliti", "al"},    {"iviti", "ive"},   {"biliti", "ble"},
                            {"logi", "log"}};
constexpr Ending kMiddle[] = {{"icate", "ic"}, {"ative", ""}, {"alize", "al"}, {"iciti", "ic"},
                              {"ical", "ic"},  {"ful", ""},   {"ness", ""}};
// Here too order matters: "ement" stands before "ment" and "ent", so "replacement" becomes
// "replac" and not "replacem".
constexpr std::string_view kShort[] = {"al",  "ance", "ence", "er",  "ic",  "able", "ible", "ant", "ement", "ment",
                                       "ent", "ion",  "ou",   "ism", "ate", "iti",  "ous",  "ive", "ize"};

void dropPlural(std::string& word) {
  // "caresses" becomes "caress" and "ponies" becomes "poni"; "caress" keeps its double s.
  if (word.ends_with("sses") || word.ends_with("ies"))
    word.resize(word.size() - 2);
  else if (word.ends_with('s') && !word.ends_with("ss"))
    word.pop_back();
}

void dropPast(std::string& word) {
  if (word.ends_with("eed")) {
    if (measure(std::string_view(word).substr(0, word.size() - 3)) > 0) word.pop_back();
    // Returns even when nothing was dropped, or "feed" would go on to lose its "ed". "agreed"
    // becomes "agree".
    return;
  }
  const std::size_t length = word.ends_with("ed") ? 2 : word.ends_with("ing") ? 3 : 0;
  // What remains needs a vowel, so "sing" and "bled" stay whole.
  if (length == 0 || !hasVowel(std::string_view(word).substr(0, word.size() - length))) return;
  word.resize(word.size() - length);
  // Mends the bare stem so that it meets its other forms: "conflat" becomes "conflate", "hopp"
  // becomes "hop" while "fall" keeps both letters, and "fil" becomes "file".
  if (word.ends_with("at") || word.ends_with("bl") || word.ends_with("iz"))
    word += 'e';
  else if (endsDouble(word) && std::string_view("lsz").find(word.back()) == std::string_view::npos)
    word.pop_back();
  else if (measure(word) == 1 && endsShort(word))
    word += 'e';
}

void dropShort(std::string& word) {
  for (const std::string_view ending : kShort) {
    if (!word.ends_with(ending)) continue;
    const std::string_view stem = std::string_view(word).substr(0, word.size() - ending.size());
    // "ion" goes only after s or t, as in "adoption", which leaves "adopt".
    const bool fits = ending != "ion" || stem.ends_with('s') || stem.ends_with('t');
    if (fits && measure(stem) > 1) word.resize(stem.size());
    return;
  }
}

}  // namespace

std::string vnkPorterStem(std::string word) {
  if (word.size() < 3) return word;
  dropPlural(word);
  dropPast(word);
  // Must come before the tables, whose endings such as "enci" and "biliti" are spelled with this
  // i: "valency" becomes "valenci", then "valence". "sky" has no other vowel and stays.
  if (word.ends_with('y') && hasVowel(std::string_view(word).substr(0, word.size() - 1))) word.back() = 'i';
  replaceEnding(word, kLong, 1);
  // Works on what the first table left: "hopefulness" becomes "hopeful" there and "hope" here.
  replaceEnding(word, kMiddle, 1);
  dropShort(word);
  if (word.ends_with('e')) {
    const std::string_view stem = std::string_view(word).substr(0, word.size() - 1);
    // With a measure of 1 the e stays behind a short ending: "rate" keeps it, "cease" loses it.
    if (measure(stem) > 1 || (measure(stem) == 1 && !endsShort(stem))) word.pop_back();
  }
  // "controll" becomes "control", but "roll", with a measure of 1, stays.
  if (word.ends_with("ll") && measure(word) > 1) word.pop_back();
  return word;
}
