/*
 * Finds the numbers that follow words such as "clause" or "sections", and leaves out those that
 * belong to another text. The text is split into words that remember their offsets;
 * vnkFindNumberReferences then looks for a name, collects the numbers behind it, and has
 * isOfOthers judge the words after the last one. The verdict holds for the whole group.
 */
#include "corvan2/doc/replace/numberreferences.h"

#include <algorithm>
#include <iterator>
#include <optional>

#include "global/ichartype.h"

namespace {

// In lower case. "Paragraph 2" mostly is a part of the clause that says so.
constexpr istrview kNames[] = {
    u"\u00a7",    u"\u00a7\u00a7", u"clause",    u"clauses", u"section",  u"sections",  u"article",
    u"articles",  u"question",     u"questions", u"step",    u"steps",    u"item",      u"items",
    u"point",     u"points",       u"ziffer",    u"ziffern", u"ziff",     u"punkt",     u"punkte",
    u"abschnitt", u"klausel",      u"klauseln",  u"artikel", u"frage",    u"fragen",    u"schritt",
    u"schritte",  u"position",     u"étape",     u"étapes",  u"cláusula", u"cláusulas", u"artículo",
    u"artículos", u"pregunta",     u"preguntas", u"paso",    u"pasos",    u"articolo",  u"articoli",
    u"domanda",   u"domande",      u"clausola",  u"vraag",   u"vragen",   u"stap",      u"stappen",
};
constexpr istrview kAnd[] = {u"and", u"or", u"to", u"und", u"oder", u"bis", u"et", u"ou", u"à",
                             u"y",   u"o",  u"a",  u"e",   u"en",   u"tot", u"–",  u"-"};
constexpr istrview kOf[] = {u"of", u"des", u"der", u"vom", u"du", u"de", u"del", u"della", u"dello", u"van", u"in"};
// These may stand between a number and the law that it belongs to, as "Abs. 2" does in "§ 4 Abs. 2
// BGB".
constexpr istrview kParts[] = {u"abs", u"absatz", u"satz", u"nr", u"para", u"paragraph", u"lit", u"al", u"no"};

template <std::size_t N>
bool has(const istrview (&words)[N], istrview word) {
  return std::find(std::begin(words), std::end(words), word) != std::end(words);
}

struct Word {
  std::size_t first, end;
  istrview text;

  istr Name() const {  // without the signs around it
    istr name;
    for (const ichar c : text)
      if (vnkIsAlnum(char32_t{c}) || c == u'\u00a7' || c == u'–' || c == u'-') name += vnkToLower(c);
    return name;
  }
  // A full stop does not count, as "Ziff." has to go on to its number.
  bool Ends() const { return text.find_first_of(u",;:") != istrview::npos; }
};

std::vector<Word> wordsOf(istrview text) {
  std::vector<Word> words;
  for (std::size_t at = 0; at < text.size();) {
    const std::size_t first = at;
    while (at < text.size() && !vnkIsSpace(char32_t{text[at]})) ++at;
    if (at > first) words.push_back({first, at, text.substr(first, at - first)});
    // Steps over a blank only when no word was read. The words are views, so `text` has to outlive
    // them.
    at += at == first;
  }
  return words;
}

// "4", "4.1", and "4" of "4(2)"
std::optional<DKTextRange> numberIn(const Word& word) {
  std::size_t end = 0;
  const auto isDigit = [&word](std::size_t at) { return at < word.text.size() && vnkIsDigit(word.text[at]); };
  while (isDigit(end) || (end > 0 && isDigit(end - 1) && word.text[end] == u'.' && isDigit(end + 1))) ++end;
  // "4a" is refused, and so is "(4)", which does not begin with a digit. `end` is also the length,
  // since the number starts with the word.
  if (end == 0 || (end < word.text.size() && vnkIsAlnum(char32_t{word.text[end]}))) return std::nullopt;
  return DKTextRange{word.first, end};
}

// Whether the words behind a number name another text that has it: a law, mostly.
bool isOfOthers(const std::vector<Word>& words, std::size_t at) {
  // `at` is the word behind the last number. A comma there cuts the link: in "clause 4, BGB" the
  // number stays a reference.
  if (at == 0 || words[at - 1].Ends()) return false;
  const auto isPart = [](const Word& word) {
    return has(kParts, word.Name()) || word.Name().size() == 1 || !vnkHasLetter(word.text);
  };
  while (at < words.size() && isPart(words[at])) ++at;
  if (at == words.size()) return false;
  const auto isCapital = [](ichar c) { return vnkIsAlpha(char32_t{c}) && !vnkIsLower(char32_t{c}); };
  if (std::ranges::count_if(words[at].text, isCapital) > 1) return true;  // "BGB", "UStG"
  // "of the Housing Act" passes "of" and "the" and finds a capital; "of this contract" does not.
  if (!has(kOf, words[at].Name())) return false;
  if (++at < words.size() && words[at].Name() == u"the") ++at;
  return at < words.size() && isCapital(words[at].text[0]);
}

}  // namespace

std::vector<DKTextRange> vnkFindNumberReferences(istrview text) {
  const std::vector<Word> words = wordsOf(text);
  std::vector<DKTextRange> found;
  for (std::size_t i = 0; i + 1 < words.size(); ++i) {
    if (!has(kNames, words[i].Name()) || words[i].Ends() || (i > 0 && numberIn(words[i - 1]))) continue;  // "12 items"
    std::vector<DKTextRange> numbers;
    std::size_t at = i + 1;
    for (; at < words.size(); ++at) {
      if (const auto number = numberIn(words[at]))
        numbers.push_back(*number);
      else if (numbers.empty() || !has(kAnd, words[at].Name()) || at + 1 == words.size() || !numberIn(words[at + 1]))
        break;
    }
    if (!isOfOthers(words, at)) found.insert(found.end(), numbers.begin(), numbers.end());
    // The loop's own step then lands on the word that ended the group, which may be a name itself.
    i = std::max(i, at - 1);
  }
  return found;
}
