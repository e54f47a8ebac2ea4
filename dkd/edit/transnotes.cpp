/*
 * Keeps notes on a translation in three dictionaries of the document's private data. One leads
 * from the number of a text to paragraph numbers, the other two from a paragraph number to its
 * original text and to its looks. A text gets its number by dropping blanks and hyphens and
 * hashing the rest, so a paragraph that lost its own number can be found again by what it says.
 * Forgetting a paragraph goes through all three.
 */
#include "dkd/edit/transnotes.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <string>

#include "dkd/document/dkchanges.h"
#include "dkd/object/dkobj.h"
#include "global/ichartype.h"

namespace {

const DKName kTexts = dkNameCreate("TranslatedTexts"), kOriginals = dkNameCreate("Originals"),
             kLooks = dkNameCreate("TranslatedLooks");

DKName keyOf(std::int32_t number) {
  return dkNameCreate(std::to_string(number));
}

std::vector<std::int32_t> readNumbers(const DKDict* dict, std::int32_t key) {
  std::vector<std::int32_t> numbers;
  const DKArray* array = dict ? dkDictGetArray(dict, keyOf(key)) : nullptr;
  for (std::uint32_t i = 0; i < dkArrayGetCount(array); ++i)
    numbers.push_back(static_cast<std::int32_t>(dkArrayGet(array, i).asInt()));
  return numbers;
}
void writeNumbers(DKDict* dict, std::int32_t key, const std::vector<std::int32_t>& numbers) {
  // An empty list leaves no entry, which reads back as empty too.
  if (numbers.empty()) return void(dkDictRemove(dict, keyOf(key)));
  DKArray* array = dkArrayCreate(dict->doc, *dict->pool, static_cast<std::uint32_t>(numbers.size()));
  for (const std::int32_t each : numbers) dkArrayAppend(array, DKObj(each));
  dkDictPut(dict, keyOf(key), DKObj(array));
}

}  // namespace

istr transKeyOf(istrview text) {
  istr key;
  for (const ichar c : text)
    if (!vnkIsSpace(char32_t{c}) && !vnkIsHyphen(char32_t{c})) key += c;
  return key;
}

std::uint32_t transHashOf(std::string_view text, std::uint32_t before) {
  // FNV-1a with 32 bits, where overflow wraps. Passing the result on as `before` continues the
  // hash: "b" after "a" gives the same as "ab".
  for (const char each : text) before = (before ^ static_cast<unsigned char>(each)) * 16'777'619U;
  return before;
}

std::int32_t transNumberOf(istrview text) {
  std::uint32_t hash = transHashOf({});
  for (const ichar c : transKeyOf(text)) {
    std::array<char, 8> digits;
    char* end = std::to_chars(digits.begin(), digits.end(), std::uint32_t{c}).ptr;
    *end++ = ' ';
    hash = transHashOf({digits.begin(), end}, hash);
  }
  return static_cast<std::int32_t>(hash & INT32_MAX);
}

TransNotes::TransNotes(DKDoc* doc, bool create) {
  // Without `create` the dictionaries can be null. Reading copes with that, but SetOriginal needs
  // them to exist.
  DKDict* own = dkDocGetPrivateDict(doc, create);
  const auto find = [&](DKName key) { return create ? dkDictMakeDict(own, key) : dkDictGetDict(own, key); };
  texts_ = find(kTexts);
  originals_ = find(kOriginals);
  looks_ = find(kLooks);
}

std::vector<std::int32_t> TransNotes::GetParagraphs(std::int32_t text) const {
  return readNumbers(texts_, text);
}
void TransNotes::SetParagraphs(std::int32_t text, const std::vector<std::int32_t>& paragraphs) {
  writeNumbers(texts_, text, paragraphs);
}

std::int32_t TransNotes::FindParagraph(const DKTLParaProps& props, istrview text) const {
  if (props.translation > 0 || !texts_) return props.translation;
  const std::vector<std::int32_t> known = GetParagraphs(transNumberOf(text));
  // A list such as 4, 9 is ambiguous and gives 0.
  return known.size() == 1 ? known.front() : 0;
}

istr TransNotes::GetOriginal(std::int32_t paragraph) const {
  return paragraph > 0 ? dkString2ichar(dkDictGet(originals_, keyOf(paragraph)).asString()) : istr();
}
void TransNotes::SetOriginal(std::int32_t paragraph, istrview text) {
  dkDictPut(originals_, keyOf(paragraph), DKObj(dkStringCreateText(*originals_->pool, text)));
}

std::vector<std::int32_t> TransNotes::GetLooks(std::int32_t paragraph) const {
  return paragraph > 0 ? readNumbers(looks_, paragraph) : std::vector<std::int32_t>();
}
void TransNotes::SetLooks(std::int32_t paragraph, const std::vector<std::int32_t>& looks) {
  writeNumbers(looks_, paragraph, looks);
}

// The numbers of texts are made of their letters, so whoever guesses a text could find out that it stood there.
void TransNotes::Forget(const std::set<std::int32_t>& paragraphs) {
  if (IsEmpty() || paragraphs.empty()) return;
  const bool all = paragraphs.contains(0);
  for (DKDict* dict : {texts_, originals_, looks_}) {
    // A copy, because entries are removed from the dictionary during the loop.
    const std::vector<DKDictEntry> entries =
        dict ? std::vector(dict->begin(), dict->end()) : std::vector<DKDictEntry>();
    for (const DKDictEntry& entry : entries) {
      std::int32_t number = 0;
      const std::string_view key = entry.key->view();
      std::from_chars(key.data(), key.data() + key.size(), number);
      // Only the first dictionary has paragraphs as values; in the others the key is the
      // paragraph. A text shared by 4 and 9 goes as a whole when just 4 is forgotten, so 9 is no
      // longer found by its text either.
      const std::vector<std::int32_t> named = dict == texts_ ? readNumbers(dict, number) : std::vector{number};
      const auto goes = [&](std::int32_t each) { return paragraphs.contains(each); };
      if (all || std::ranges::any_of(named, goes)) dkDictRemove(dict, entry.key);
    }
  }
}
