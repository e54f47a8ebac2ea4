// Compact fonts: lists of data, and dictionaries that tell where these lie.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

struct DKGlyphOutline;

/// A glyph of a new program, in units of the font's size. It goes by its name, or by its CID.
struct DKCompactGlyph {
  std::string name;
  std::uint32_t cid = 0;
  const DKGlyphOutline* outline = nullptr;  ///< nullptr: nothing is to be seen
  double stretch = 1, width = 0;
};

class DKCompactFont {
 public:
  /// A program with these glyphs, behind one that stands for all that it lacks. With a `collection`, such as
  /// "Adobe-Japan1", they go by their CIDs, which ascend.
  void Create(const std::string& name, const std::vector<DKCompactGlyph>& glyphs, const std::string& collection = {},
              int supplement = 0);
  /// False for other programs, and for damaged ones. The program has to last as long as this.
  bool Read(std::string_view program);
  /// The CIDs of all glyphs, or their numbers where they go by names.
  std::vector<std::uint32_t> GetCids() const;
  /// Whether all readers understand it: the program itself says which glyph has which name or CID, and which code, or
  /// leaves it to the usual encoding; and all its numbers have digits.
  bool isPlain() const;
  /// Takes out outlines, names and codes. All other glyphs keep their numbers. They are given as FreeType counts them:
  /// by their CIDs where they have some.
  void Empty(const std::set<unsigned>& gone);
  std::string Write();

 private:
  using Items = std::vector<std::string>;
  // By operator; the operands as they stand.
  using Dict = std::map<int, std::string>;
  enum Operator {
    kBox = 5,
    kCharset = 15,
    kEncoding = 16,
    kCharStrings = 17,
    kPrivate = 18,
    kSubrs = 19,
    kRos = 0xC00 + 30,
    kCidCount = 0xC00 + 34,
    kFonts = 0xC00 + 36,
    kSelect = 0xC00 + 37
  };
  static constexpr int kNoCode = -1;
  struct Private {
    Dict dict;
    bool hasSubrs = false;
    Items subrs;
  };

  bool readIndex(std::size_t& at, Items& items) const;
  static void addIndex(std::string& file, const Items& items);
  static Dict readDict(std::string_view bytes);
  static std::string writeDict(const Dict& dict);
  static void put(Dict& dict, int key, std::initializer_list<std::size_t> values);
  static std::vector<std::size_t> numbersOf(const Dict& dict, int key);
  static std::size_t offsetOf(const Dict& dict, int key);
  bool readCharset();
  bool readEncoding();
  std::string writeEncoding() const;
  bool readPrivate(const Dict& owner);
  bool readPrivates();

  std::string_view program_;
  std::string head_, select_;
  Items names_, strings_, shared_, glyphs_;
  Dict top_;
  std::vector<Dict> fonts_;
  std::vector<Private> privates_;
  std::vector<std::uint32_t> charset_;  ///< the name or CID of each glyph
  std::vector<int> codes_;
  std::vector<std::pair<std::uint32_t, std::uint32_t>> supplement_;  ///< codes and names
  bool isCid_ = false, hasCodes_ = false;
};
