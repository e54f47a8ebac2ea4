// Finds characters as people look for them: by the character itself, by its code ("20AC", "U+20AC") or by words of its
// name.
#pragma once

#include <string>
#include <vector>

#include "global/ichar.h"

class VNKCharSearch {
 public:
  explicit VNKCharSearch(istrview typed);

  /// 0 for the best; -1 for a character that isn't meant. Each typed word begins one of the name's, and short names
  /// come first.
  int Rate(char32_t character) const;
  /// All characters that are meant, the best first.
  std::vector<char32_t> FindAll() const;

 private:
  int rateName(std::string_view name) const;

  std::vector<char32_t> exact_;     ///< those that were typed themselves, or by their code
  std::vector<std::string> words_;  ///< in capitals
};
