// CMaps: from the codes of a string to character identifiers (CIDs), or to Unicode.
#pragma once

#include <array>
#include <bitset>
#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

#include "dkd/font/dkspans.h"
#include "dkd/object/dkobj.h"
#include "global/ichar.h"

class DKCMap {
 public:
  /// Reads a CMap program. Only CMap operators mean anything in it; a name after usecmap is looked for among the
  /// installed CMaps.
  void Parse(std::string_view program, int depth = 0);

  /// Takes the next code of a string: its bytes and its value. Bytes outside every range go by the shortest length.
  std::uint32_t NextCode(std::string_view text, std::size_t& at, int& length) const;

  /// The CID of a code; 0 where the map has none.
  std::uint32_t Cid(std::uint32_t code, int length) const;

  /// The characters of a code in a ToUnicode map; empty when it has none.
  istr Unicode(std::uint32_t code) const;

  /// Some programs write the CIDs of an encoding as if they were Unicode: takes them for what they are meant.
  void TakeTextsForCids();

  /// Gives a code of a ToUnicode map another text.
  void SetText(std::uint32_t code, istrview text);

  /// Calls `each(code, length, cid)` for every code that has a CID, as far as `most` codes go.
  template <class Each>
  void ForEachCid(std::size_t most, const Each& each) const {
    if (identity_)
      for (std::uint32_t code = 0; code < 0x10000 && most; ++code, --most) each(code, 2, code);
    for (const DKSpan& span : cids_.all) {
      for (std::uint64_t key = span.low; key <= span.high && most; ++key, --most)
        each(static_cast<std::uint32_t>(key), static_cast<int>(key >> 32),
             span.value + static_cast<std::uint32_t>(key - span.start));
    }
  }

  /// Calls `each(code, text)` for every code of a ToUnicode map, as far as `most` codes go.
  template <class Each>
  void ForEachText(std::size_t most, const Each& each) const {
    for (const DKSpan& span : texts_.all) {
      for (std::uint64_t code = span.low; code <= span.high && most; ++code, --most)
        each(static_cast<std::uint32_t>(code), Unicode(static_cast<std::uint32_t>(code)));
    }
  }

  bool vertical = false;
  bool hasCids() const { return identity_ || !cids_.all.empty(); }
  bool hasTexts() const { return !texts_.all.empty(); }

  /// Two-byte codes that are their own CIDs.
  static std::shared_ptr<const DKCMap> Identity(bool vertical);

 private:
  static constexpr std::size_t kMostSpaces = 512;
  using SpaceSet = std::bitset<kMostSpaces>;

  struct CodeSpace {
    int length;
    std::uint32_t low, high;
    bool operator==(const CodeSpace&) const = default;
  };
  void use(const DKCMap& base);
  void addSpace(const CodeSpace& space);
  void addTexts(std::uint32_t low, std::uint32_t high, const DKObj& target);
  void finish();

  std::vector<CodeSpace> spaces_;
  std::vector<SpaceSet> accepting_;  ///< by place and byte: the spaces that allow this byte there
  std::array<SpaceSet, 4> ending_;   ///< the spaces whose codes have 1, 2, 3 or 4 bytes
  bool pairs_ = false;               ///< any two bytes are a code, as in most fonts
  int shortest_ = 1;                 ///< length of a code outside all spaces
  DKSpans cids_;                     ///< by code, above whose 32 bits stands its length
  DKSpans texts_;                    ///< the values are indexes of `targets_`
  std::vector<istr> targets_;        ///< the text of a span's start; later codes count its last character up
  bool identity_ = false, usesOther_ = false;
};

/// An installed CMap by its name ("UniJIS-UTF16-H"); nullptr when there is none. Read once for the whole process.
std::shared_ptr<const DKCMap> dkCMapGetPredefined(std::string_view name);

/// The characters of a collection's CIDs ("Adobe-Japan1"); an empty list when the data are not installed.
const std::vector<char32_t>& dkCMapCidToUnicode(std::string_view collection);
