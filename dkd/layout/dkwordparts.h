// Where words of a story may be parted at a line end that are whole so far.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <utility>

#include "dkd/layout/dktlstory.h"

struct DKHyphenDict;

/// Whether letters may stand apart from each other: those of many scripts join, or carry signs that have no width.
bool dkTLMayBeSpaced(char16_t unit);

/// Of the web or of a person, or the path of a file. Whoever copies one takes a hyphen in it for a part of it.
bool dkTLIsAddress(istrview word);

/// Whether the address at the end of a line, if there is one, goes on in the next line.
bool dkTLAddressGoesOn(istrview line, istrview next);

/// Behind a character.
struct DKTLWordEnd {
  float hyphen = 0;  ///< its width
  DKTLPartEnd kind = DKTLPartEnd::Usual;
};
using DKTLWordEnds = std::map<std::uint32_t, DKTLWordEnd>;

/// By the patterns that dkSettings() names; nowhere without them, or when the document, a paragraph or the author of
/// the text around wants none.
class DKTLWordParter {
 public:
  explicit DKTLWordParter(const DKTLStory& story);

  /// The places in a paragraph. Words that are wider than `room` may be parted anywhere; 0: none of them are.
  DKTLWordEnds Find(std::uint32_t para, double room) const;

 private:
  void addHyphen(std::uint32_t at, bool needed, DKTLWordEnds& ends) const;
  bool partsWords(std::uint32_t para) const;
  float hyphenOf(std::uint16_t style, bool needed) const;
  void addAnywhere(std::uint32_t first, std::uint32_t end, DKTLWordEnds& ends) const;

  const DKTLStory& story_;
  std::shared_ptr<const DKHyphenDict> dict_;
  mutable std::map<std::pair<std::uint16_t, bool>, float> widths_;  ///< of hyphens, by style and need
  mutable std::optional<bool> partsWords_;                          ///< whether the author of the text around does
};
