// Lists of words to look for in texts: a line for each, with what stands for it behind a colon.
//
//   By
//   Written by:author
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "global/ichar.h"

class Lookup {
 public:
  explicit Lookup(std::string_view utf8 = {});
  /// Returns 0 or an error code.
  int Load(const std::string& path);

  struct Entry {
    istr source, value;
  };
  const std::vector<Entry>& entries() const { return entries_; }
  bool empty() const { return entries_.empty(); }
  /// Letters and digits, and a "/" where an entry has one.
  bool IsInWord(ichar c) const;

  /// What stands for the first entry that begins a word of the text, in any case and also as a plural. `best`: rather
  /// for one that is written with capitals. `place`: where it stands.
  std::optional<istr> Find(istrview text, bool best = false, std::size_t* place = nullptr) const;

 private:
  bool begins(istrview text, const istr& source) const;

  std::vector<Entry> entries_;
  bool slashes_ = false;  ///< a "/" is a part of words
};
