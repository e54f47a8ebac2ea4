// What the words of some pages tell of each other: whether a word that a line end parts has its hyphen anywhere, and in
// which language they are. No dictionary knows the words of a subject as well as the text itself.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <unordered_set>
#include <vector>

#include "global/ichar.h"

constexpr std::size_t kVNKMostLanguages = 32;

/// The words of a page that stand within its lines.
struct VNKPageWords {
  std::vector<std::uint64_t> words;  ///< hashes of their small letters; "low-level" is one, and two more
  /// How many belong to the most frequent ones of each language.
  std::array<std::uint16_t, kVNKMostLanguages> frequent = {};
  std::uint32_t count = 0;
  std::uint32_t lines = 0, hyphens = 0;  ///< long ones, and how many of them end with one

  /// Those of a line; `parted`: it begins within a word.
  void Add(istrview line, bool parted);
};

using VNKWordSet = std::unordered_set<std::uint64_t>;

struct VNKVocabulary {
  std::vector<std::shared_ptr<const VNKPageWords>> pages;  ///< around the one that is read: they tell its language
  std::shared_ptr<const VNKWordSet> words;                 ///< of all pages of the document that anybody has read
};

/// Whether the hyphen that ends a line goes when the line goes on. `before` is the text up to it, `behind` the next
/// line.
bool vnkHyphenJoin(const VNKVocabulary& known, istrview before, istrview behind);

/// Whether a blank follows a hyphen that stays: "Tief- und Hochbau".
bool vnkHyphenHasBlank(const VNKVocabulary& known, istrview before, istrview behind);

/// The patterns by which its words are parted, as files of them are named ("de-1996"); "en" when its English may be
/// British or American, and empty when the text doesn't tell.
std::string_view vnkVocabularyGetPatterns(const VNKVocabulary& known);
