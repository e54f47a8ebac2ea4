// What stands for single characters in a file, as the section "CHAR MAP" of a style says, and the case of its letters.
//
//   [CHAR MAP]
//   'A' =&Alpha\;;                a character by itself, or its number: d65, x41, or 101 in octal digits
//   Dbl Byte Esc Start =&#x;      around the number of a character that the encoding of the file lacks
#pragma once

#include <map>
#include <string>
#include <utility>
#include <vector>

#include "global/icharcase.h"
#include "talvek3/macros/markuptext.h"

class OutputMap {
 public:
  using Entries = std::vector<std::pair<std::string, std::string>>;  ///< keys and their values

  /// Returns 0 or an error code, when a character stands there twice.
  int Load(const Entries& section);
  /// Of all letters from now on; 0 leaves them as they are.
  int SetCase(int mode);
  int GetCase() const { return case_; }

  /// Appends a text. What the map has for a character is markup already.
  void Append(std::string& out, istrview text, MarkupForm form);

  /// What stands for a character that an encoding lacks; empty when the style doesn't say it.
  std::string Escape(char32_t c) const;
  const std::string& encoding() const { return encoding_; }

 private:
  std::map<ichar, std::string> texts_ = {{u'\uE001', " "}};
  std::string escapeStart_, escapeEnd_, encoding_;
  bool escapes_ = false, decimal_ = false;
  int case_ = 0;
  IstrCaseState state_;
};
