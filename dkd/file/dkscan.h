// Reads the tokens and values of PDF syntax from bytes in memory: files, object streams, page content, CMaps.
#pragma once

#include <cstdint>
#include <string>

#include "dkd/object/dkobj.h"

struct DKSecurity;

/// Character classes of PDF syntax.
enum : std::uint8_t { DK_REGULAR = 0, DK_SPACE = 1, DK_DELIMITER = 2 };
extern const std::uint8_t kDKClass[256];
inline bool dkIsSpace(unsigned char c) {
  return kDKClass[c] == DK_SPACE;
}
inline bool dkIsRegular(unsigned char c) {
  return kDKClass[c] == DK_REGULAR;
}

class DKScanner {
 public:
  DKScanner(const unsigned char* begin, const unsigned char* end) : at_(begin), begin_(begin), end_(end) {}
  explicit DKScanner(std::string_view bytes)
      : DKScanner(reinterpret_cast<const unsigned char*>(bytes.data()),
                  reinterpret_cast<const unsigned char*>(bytes.data()) + bytes.size()) {}

  /// Where new values go, and what decrypts the strings of object `ref`.
  void SetTarget(DKDoc* doc, VNKChain& pool, const DKSecurity* security = nullptr, DKRef ref = 0) {
    doc_ = doc;
    pool_ = &pool;
    security_ = security;
    ref_ = ref;
  }

  /// Reads the next value. With `references`, "12 0 R" is one value, as in files; page content has none. A keyword
  /// becomes a Word, and so does a closing bracket that nothing opened. False at the end of the bytes.
  bool Value(DKObj& value, bool references = true);

  /// Moves behind white space and comments; false at the end.
  bool SkipSpace();

  /// Moves behind `word` when it comes next (behind white space).
  bool Accept(std::string_view word);

  /// Reads a keyword that comes next and begins with a letter, "'" or '"'; its text stays in the source.
  bool Keyword(std::string_view& word);

  /// Reads an unsigned integer of at most `digits` digits that comes next; leaves the place when there is none.
  bool Unsigned(std::uint64_t& value, int digits = 19);

  const unsigned char* at() const { return at_; }
  const unsigned char* end() const { return end_; }
  std::size_t position() const { return static_cast<std::size_t>(at_ - begin_); }
  void Seek(std::size_t position) { at_ = position < size() ? begin_ + position : end_; }
  std::size_t size() const { return static_cast<std::size_t>(end_ - begin_); }
  bool atEnd() const { return at_ == end_; }
  /// Whether something ended with the bytes before it was complete: more bytes would have changed the value.
  bool cutShort() const { return cutShort_; }
  /// Whether anything was read that isn't as the format has it, such as a key without a value or twice, or a number
  /// with a sign in it. Other programs may find something else there.
  bool forgave() const { return forgave_; }

 private:
  bool value(DKObj& value, bool references, int depth);
  bool number(DKObj& value);
  DKObj name();
  DKObj literalString();
  DKObj hexString();
  DKObj word();
  DKObj array(bool references, int depth);
  DKObj dictionary(bool references, int depth);
  bool reference(DKObj& number);
  DKObj makeString(std::string& bytes, bool hex);

  const unsigned char* at_;
  const unsigned char* begin_;
  const unsigned char* end_;
  DKDoc* doc_ = nullptr;
  VNKChain* pool_ = nullptr;
  const DKSecurity* security_ = nullptr;
  DKRef ref_ = 0;
  bool cutShort_ = false, forgave_ = false;
};

/// A value of the document, references included, from its text.
DKObj dkDocReadValue(DKDoc* doc, std::string_view text);
