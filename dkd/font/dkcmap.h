// CMaps: from the codes of a string to character identifiers (CIDs), or to Unicode.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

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

  /// The characters of a code in a ToUnicode map; nullptr when it has none.
  const istr* Unicode(std::uint32_t code) const;

  bool vertical = false;
  bool hasCids() const { return identity_ || !cids_.empty(); }
  bool hasTexts() const { return !texts_.empty(); }

  /// Two-byte codes that are their own CIDs.
  static std::shared_ptr<const DKCMap> Identity(bool vertical);

 private:
  struct CodeSpace {
    int length;
    std::uint32_t low, high;
  };
  struct CidRange {
    int length;
    std::uint32_t low, high, cid;
  };
  struct Text {
    std::uint32_t code;
    istr text;
  };
  void use(const DKCMap& base);
  void addTexts(std::uint32_t low, std::uint32_t high, const DKObj& target);
  void finish();

  std::vector<CodeSpace> spaces_;
  std::vector<CidRange> cids_;
  std::vector<Text> texts_;
  bool identity_ = false;
};

/// An installed CMap by its name ("UniJIS-UTF16-H"); nullptr when there is none. Read once for the whole process.
std::shared_ptr<const DKCMap> dkCMapGetPredefined(std::string_view name);

/// The characters of a collection's CIDs ("Adobe-Japan1"); an empty list when the data are not installed.
const std::vector<char32_t>& dkCMapCidToUnicode(std::string_view collection);
